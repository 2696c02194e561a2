#include "Platform/key_record.h"

#include "Platform/config_file.h"
#include "Platform/hex.h"
#include "Platform/text_signature.h"
#include "keystore_signature_key.h"

namespace {

using namespace VC::key_record;

bool IsRecord(const std::vector<unsigned char>& bytes) {
    return bytes.size() >= kLength && bytes[0] == '1' && bytes[18] == '2' &&
           VC::IsKeySize(bytes[kKeySize]) && bytes[21] == '3' &&
           bytes[kWrappedLength] == kWrappedBytes;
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

} // namespace

bool VC::IsKeySize(int size) {
    return size == 16 || size == 24 || size == 32;
}

std::string VC::KeyStorePath(const char* name) {
    const std::string settings = SystemConfigPath("p11mux/PKCS11_v2.01_-_PKCS15_Module");
    const ConfigHandle config(SYS_ConfigOpen(settings.c_str()));
    if (!config)
        return {};
    std::string path = ConfigText(config.get(), "Name");
    path.resize(path.rfind('/') + 1);
    if (path.empty()) // the current directory must not count
        path = "/usr/lib/VellumClient/";
    return path + name;
}

int VC::CheckKeyStore(const ini& store) {
    return CheckTextSignature(WithCrLf(store.text()), store.value("Signature", "Signature"),
                              keystore_signature_key);
}

std::optional<std::vector<unsigned char>> VC::FindKeyRecord(const ini& store, const char* section) {
    const std::string_view digits = store.value(section, "key.value");
    if (digits.empty())
        return std::nullopt;
    std::vector<unsigned char> bytes(digits.size() / 2);
    if (!DecodeHex(digits, bytes.data()) || !IsRecord(bytes))
        bytes.clear();
    return bytes;
}
