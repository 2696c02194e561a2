#include "Platform/refused_keys.h"

#include "CryptoTools/crypto_openssl.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>
#include <string>

namespace VC {

namespace {

// Everybody can write there. The system keeps the first over restarts; some have it read-only, or
// full.
constexpr const char* kFolders[] = {"/var/tmp", "/dev/shm"};
constexpr char kPrefix[] = "VellumClient-refused-";

using Folder = std::unique_ptr<DIR, int (*)(DIR*)>;

Folder OpenFolder(const char* path) {
    return Folder(opendir(path), closedir);
}

CardKeyId Hmac(const unsigned char* key, std::size_t length, const std::string& text) {
    CardKeyId mac;
    if (SYS_HMAC(SYS_HASH_SHA256, key, static_cast<int>(length), text.data(), text.size(),
                 mac.data()) != 0)
        throw std::bad_alloc();
    return mac;
}

// Each user has another one, so that nobody can copy what he finds.
std::string RecordName(const CardKeyId& key, uid_t user) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string name = kPrefix;
    for (const unsigned char byte : Hmac(key.data(), key.size(), std::to_string(user))) {
        name += kDigits[byte >> 4];
        name += kDigits[byte & 0x0F];
    }
    return name;
}

bool IsRecord(int folder, const std::string& name, const CardKeyId& key) {
    struct stat status;
    return name.rfind(kPrefix, 0) == 0 &&
           fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
           S_ISREG(status.st_mode) && name == RecordName(key, status.st_uid);
}

// Makes this user's record, or renews its date. Systems may remove what nobody has touched for some
// weeks; systemd leaves files with the sticky bit alone. False when there is none afterwards.
bool KeepIn(int folder, const CardKeyId& key) {
    const std::string name = RecordName(key, geteuid());
    const int file =
        openat(folder, name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC,
               S_IRUSR | S_ISVTX);
    if (file != -1)
        return close(file) == 0;
    if (!IsRecord(folder, name, key)) // somebody may have put something else there
        return false;
    utimensat(folder, name.c_str(), nullptr, AT_SYMLINK_NOFOLLOW);
    return true;
}

void Keep(const CardKeyId& key) {
    for (const char* const path : kFolders) {
        const Folder folder = OpenFolder(path);
        if (folder && KeepIn(dirfd(folder.get()), key))
            return;
    }
}

bool HasRecord(const char* path, const CardKeyId& key) {
    const Folder folder = OpenFolder(path);
    while (const dirent* const entry = folder ? readdir(folder.get()) : nullptr) {
        if (IsRecord(dirfd(folder.get()), entry->d_name, key))
            return true;
    }
    return false;
}

// A card that has no try left compares nothing, and may say 63C0 or 6983 to the right key. Another
// status is about the command or the moment.
bool IsWrongKey(int status) {
    return status == 0x6300 || (status > 0x63C0 && status <= 0x63CF);
}

} // namespace

CardKeyId MakeCardKeyId(int reference, const unsigned char* key, std::size_t length) {
    return Hmac(key, length, "refused key " + std::to_string(reference));
}

bool WasKeyRefused(const CardKeyId& key) {
    const bool wasRefused = std::any_of(std::begin(kFolders), std::end(kFolders),
                                        [&](const char* folder) { return HasRecord(folder, key); });
    if (wasRefused)
        Keep(key);
    return wasRefused;
}

void RememberRefusal(const CardKeyId& key, int status) {
    if (IsWrongKey(status))
        Keep(key);
}

} // namespace VC
