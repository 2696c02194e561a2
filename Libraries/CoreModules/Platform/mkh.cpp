#include "Platform/mkh.h"

#include "CryptoTools/crypto_openssl.h"
#include "Platform/config_file.h"
#include "Platform/hex.h"
#include "Platform/key_record.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <string>

namespace {

// Whether the file belongs to the user and to nobody else.
bool IsPrivate(int file, uid_t user) {
    struct stat status;
    return fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == user &&
           (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

bool ReadWrappingKey(crypto::SecretBytes<32>& key) {
    const uid_t user = geteuid();
    const std::string path = VC::SystemConfigPath("keystore/" + std::to_string(user));
    // Opening a named pipe would wait for its writer.
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file == -1)
        return false;
    crypto::SecretBytes<4096> content;
    content.bytes[0] = '\n'; // so that one search finds the key in every line
    const ssize_t length =
        IsPrivate(file, user) ? read(file, content.bytes + 1, sizeof content.bytes - 1) : -1;
    close(file);
    if (length < 0)
        return false;

    constexpr std::string_view setting = "\nWrappingKey: ";
    std::string_view digits(reinterpret_cast<const char*>(content.bytes),
                            static_cast<std::size_t>(length) + 1);
    const std::size_t found = digits.find(setting);
    if (found == digits.npos)
        return false;
    digits.remove_prefix(found + setting.size());
    digits = digits.substr(0, digits.find_first_of("\r\n"));
    constexpr std::size_t half = sizeof key.bytes / 2;
    if (digits.size() != 2 * half || !VC::DecodeHex(digits, key.bytes))
        return false;
    std::reverse_copy(key.bytes, key.bytes + half, key.bytes + half);
    return true;
}

} // namespace

bool MKH_get_wrapping_key(crypto::SecretBytes<32>& key) {
    try {
        return ReadWrappingKey(key);
    } catch (const std::exception&) {
        return false;
    }
}

ini MKH_load_signed(const char* name) {
    ini store;
    return store.load(VC::KeyStorePath(name).c_str()) == 0 && VC::CheckKeyStore(store) == 0 ? store
                                                                                            : ini();
}

crypto::SecretVector MKH_find_key(const ini& store, const char* section) {
    using namespace VC::key_record;
    const auto record = VC::FindKeyRecord(store, section);
    crypto::SecretBytes<32> wrappingKey;
    if (!record || record->empty() || !MKH_get_wrapping_key(wrappingKey))
        return {};
    crypto::SecretVector bytes(kWrappedBytes);
    if (SYS_AES_cbc(record->data() + kWrapped, kWrappedBytes, bytes.data(), record->data() + kIv,
                    wrappingKey.bytes, sizeof wrappingKey.bytes, 0) != 0)
        return {};
    bytes.resize((*record)[kKeySize]);
    return bytes;
}
