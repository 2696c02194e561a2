#include "Platform/mkh.h"

#include "CryptoTools/crypto_openssl.h"
#include "Platform/config_file.h"
#include "Platform/ini.h"
#include "Platform/text_signature.h"
#include "keystore_signature_key.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <memory>
#include <new>
#include <string>
#include <vector>

namespace {

// Positions in a record and what stands there.
constexpr int kIv = 2;
constexpr int kIvLength = 16;
constexpr int kKeySize = 20;
constexpr int kWrappedLength = 22;
constexpr int kWrapped = 23;
constexpr int kWrappedBytes = 32;
constexpr int kRecordBytes = kWrapped + kWrappedBytes;

// Zeros that the caller of this unit ends with free().
unsigned char* Allocate(int length) {
    return static_cast<unsigned char*>(calloc(static_cast<std::size_t>(length), 1));
}

bool IsKeySize(int size) {
    return size == 16 || size == 24 || size == 32;
}

bool IsRecord(const std::vector<unsigned char>& bytes) {
    return bytes.size() >= kRecordBytes && bytes[0] == '1' && bytes[18] == '2' &&
           IsKeySize(bytes[kKeySize]) && bytes[21] == '3' && bytes[kWrappedLength] == kWrappedBytes;
}

// Signatures are made over the text with CR LF at every line end.
std::string WithCrLf(const std::string& text) {
    std::string result;
    for (const char c : text) {
        if (c == '\n' && (result.empty() || result.back() != '\r'))
            result += '\r';
        result += c;
    }
    return result;
}

int CheckSignature(const ini& store) {
    return VC::CheckTextSignature(WithCrLf(store.text()), store.value("Signature", "Signature"),
                                  VC::keystore_signature_key);
}

int FindRecord(const ini& store, const char* section, char** record, int* length) {
    const std::string_view digits = store.value(section, "key.value");
    if (digits.empty())
        return 0;
    std::vector<unsigned char> bytes(digits.size() / 2);
    if (!VC::DecodeHex(digits, bytes.data()) || !IsRecord(bytes))
        return 1;
    const int size = static_cast<int>(bytes.size());
    *record = reinterpret_cast<char*>(Allocate(size));
    if (*record == nullptr)
        return -1;
    std::copy(bytes.begin(), bytes.end(), *record);
    *length = size;
    return 1;
}

// The path of a file beside the configured token module. Empty when the module has no settings.
std::string StorePath(const char* name) {
    const std::string settings = VC::SystemConfigPath("p11mux/PKCS11_v2.01_-_PKCS15_Module");
    const VC::ConfigHandle config(SYS_ConfigOpen(settings.c_str()));
    if (!config)
        return {};
    std::string path = VC::ConfigText(config.get(), "Name");
    path.resize(path.rfind('/') + 1);
    if (path.empty()) // the current directory must not count
        path = "/usr/lib/VellumClient/";
    return path + name;
}

void ReleaseRecord(keyValueStruct& key) {
    if (key.record != nullptr)
        SYS_CLEAN(key.record, static_cast<std::size_t>(key.length));
    free(key.record);
    key = {};
}

// A byte of the record, 0 without one.
int At(const keyValueStruct& key, int position) {
    return position < key.length ? static_cast<unsigned char>(key.record[position]) : 0;
}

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

// Writes the record of a key, which is the first `keySize` of 32 bytes.
bool Wrap(const unsigned char* bytes, int keySize, unsigned char* record) {
    crypto::SecretBytes<32> wrappingKey;
    record[0] = '1';
    record[1] = kIvLength;
    record[18] = '2';
    record[19] = 1;
    record[kKeySize] = static_cast<unsigned char>(keySize);
    record[21] = '3';
    record[kWrappedLength] = kWrappedBytes;
    return MKH_get_wrapping_key(wrappingKey) && SYS_RAND(record + kIv, kIvLength) == 0 &&
           SYS_AES_cbc(bytes, kWrappedBytes, record + kWrapped, record + kIv, wrappingKey.bytes,
                       sizeof wrappingKey.bytes, 1) == 0;
}

} // namespace

int vericnf(const char* path) {
    try {
        ini store;
        return store.load(path) == 0 ? CheckSignature(store) : 1;
    } catch (const std::exception&) {
        return 1;
    }
}

int get_key(const char* path, const char* section, char** record, int* length, void*) {
    *record = nullptr;
    *length = 0;
    try {
        ini store;
        if (section == nullptr || store.load(path) != 0 || CheckSignature(store) != 0)
            return -1;
        return FindRecord(store, section, record, length);
    } catch (const std::exception&) {
        return -1;
    }
}

bool MKH_get_wrapping_key(crypto::SecretBytes<32>& key) {
    try {
        return ReadWrappingKey(key);
    } catch (const std::exception&) {
        return false;
    }
}

ini MKH_load_signed(const char* name) {
    ini store;
    return store.load(StorePath(name).c_str()) == 0 && CheckSignature(store) == 0 ? store : ini();
}

crypto::SecretVector MKH_find_key(const ini& store, const char* section) {
    const std::unique_ptr<keyValueStruct, void (*)(keyValueStruct*)> key(MKH_create_key_struct(),
                                                                         MKH_free);
    crypto::SecretBytes<32> wrappingKey;
    if (key == nullptr || FindRecord(store, section, &key->record, &key->length) != 1 ||
        !MKH_check_key_valid(*key) || !MKH_get_wrapping_key(wrappingKey))
        return {};
    const auto* const record = reinterpret_cast<const unsigned char*>(key->record);
    crypto::SecretVector bytes(kWrappedBytes);
    if (SYS_AES_cbc(record + kWrapped, kWrappedBytes, bytes.data(), record + kIv, wrappingKey.bytes,
                    sizeof wrappingKey.bytes, 0) != 0)
        return {};
    bytes.resize(static_cast<std::size_t>(MKH_get_key_size(*key)));
    return bytes;
}

int MKH_get_key_in_path(const char* path, const char* section, char** record, int* length,
                        void* unused) {
    return get_key(path, section, record, length, unused);
}

keyValueStruct* MKH_create_key_struct(void) {
    return new (std::nothrow) keyValueStruct;
}

void MKH_free(keyValueStruct* key) {
    if (key != nullptr)
        ReleaseRecord(*key);
    delete key;
}

int MKH_get_key(const char* section, keyValueStruct* key, int* length, void* unused) {
    ReleaseRecord(*key);
    *length = 0;
    try {
        const int result =
            get_key(StorePath("keys.conf").c_str(), section, &key->record, &key->length, unused);
        *length = key->length;
        return result;
    } catch (const std::exception&) {
        return -1;
    }
}

bool MKH_check_key_valid(const keyValueStruct& key) {
    return key.record != nullptr;
}

int MKH_get_key_size(const keyValueStruct& key) {
    return At(key, kKeySize);
}

int MKH_get_key_length(const keyValueStruct& key) {
    return At(key, kWrappedLength);
}

int MKH_update_variable(unsigned char** destination, const keyValueStruct& key, int position,
                        int length) {
    if (position < 0 || length < 0 || position > key.length || length > key.length - position)
        return -1;
    std::copy_n(key.record + position, length, *destination);
    return 0;
}

void MKH_encrypt_key(unsigned char** key, int* size) {
    const unsigned char* const bytes = *key;
    const int keySize = *size;
    *size = 0;
    if (!IsKeySize(keySize)) {
        *key = keySize > 0 ? Allocate(keySize) : nullptr;
        return;
    }
    *key = Allocate(kRecordBytes);
    if (*key != nullptr && Wrap(bytes, keySize, *key)) {
        *size = kRecordBytes;
        return;
    }
    free(*key);
    *key = nullptr;
}
