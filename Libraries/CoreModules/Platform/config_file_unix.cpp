#include "Platform/config_file.h"

#include "Platform/program.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace {

struct Closer {
    void operator()(FILE* stream) const { fclose(stream); }
    void operator()(DIR* directory) const { closedir(directory); }
    void operator()(char* text) const { free(text); }
};
using Stream = std::unique_ptr<FILE, Closer>;
using Directory = std::unique_ptr<DIR, Closer>;

constexpr std::size_t kLongestLine = 1023;
using Line = std::array<char, kLongestLine + 1>;

// A new file stands under such a name until it takes its place. Listings leave these names out: a
// child that comes and goes with an update, or stays after a crash, would be taken for a setting.
constexpr std::string_view kTemporaryPrefix = ".vcnew-";

constexpr std::string_view kSystemRoot = "/etc/VellumClient";

// The prefix under which this library is installed; empty for /usr, and where it isn't installed.
std::string InstallationPrefix() {
    constexpr std::string_view kLibraries = "/lib/VellumClient";
    static const char self = 0;
    Dl_info file;
    // With more rights than the caller, only the administrator's settings count.
    if (VC::HasMoreRightsThanCaller() || dladdr(&self, &file) == 0)
        return {};
    const std::unique_ptr<char, Closer> path(realpath(file.dli_fname, nullptr));
    const std::string_view whole = path ? path.get() : "";
    const std::string_view directory = whole.substr(0, whole.rfind('/'));
    if (directory.size() < kLibraries.size())
        return {};
    const std::string_view prefix = directory.substr(0, directory.size() - kLibraries.size());
    const bool isInstalled = directory.substr(prefix.size()) == kLibraries && prefix != "/usr";
    return std::string(isInstalled ? prefix : "");
}

// Is found when the library is loaded: later a relative path may lead elsewhere. It has no
// destructor, because threads read settings until the process ends.
struct InstalledRoot {
    char path[PATH_MAX + kSystemRoot.size() + 1] = {};

    InstalledRoot() { InstallationPrefix().append(kSystemRoot).copy(path, sizeof path - 1); }
};
// Before all objects whose construction could read settings.
[[gnu::init_priority(101)]] const InstalledRoot g_installedRoot;

std::string RootFrom(const char* variable) {
    const char* root = secure_getenv(variable);
    return root != nullptr ? root : g_installedRoot.path;
}

std::string FullPath(std::string_view name) {
    if (!name.empty() && name.front() == '/')
        return std::string(name);
    return RootFrom("VC_PATH").append("/").append(name);
}

// The next line that isn't a comment, without its line end; it lives in `line`, terminated.
std::optional<std::string_view> NextLine(FILE* stream, Line& line) {
    while (fgets(line.data(), static_cast<int>(line.size()), stream) != nullptr) {
        std::size_t length = strlen(line.data());
        for (const char lineEnd : {'\n', '\r'})
            if (length > 0 && line[length - 1] == lineEnd)
                line[--length] = '\0';
        if (line[0] != '#')
            return std::string_view(line.data(), length);
    }
    return std::nullopt;
}

// The value of the next line with this key, terminated.
std::optional<std::string_view> NextValueOf(std::string_view key, FILE* stream, Line& line) {
    while (const auto text = NextLine(stream, line))
        if (text->substr(0, key.size()) == key && text->substr(key.size(), 2) == ": ")
            return text->substr(key.size() + 2);
    return std::nullopt;
}

std::optional<std::string_view> AnyValueOf(std::string_view key, FILE* stream, Line& line) {
    if (const auto value = NextValueOf(key, stream, line))
        return value;
    rewind(stream);
    return NextValueOf(key, stream, line);
}

int CopyValue(std::optional<std::string_view> value, char* buffer, int* length) {
    if (!value || *length < 1)
        return -1;
    const std::size_t copied = value->copy(buffer, static_cast<std::size_t>(*length) - 1);
    buffer[copied] = '\0';
    *length = static_cast<int>(value->size());
    return 0;
}

bool ReadsBack(std::string_view key, std::string_view value) {
    return value.find('\n') == value.npos && (value.empty() || value.back() != '\r') &&
           key.size() + 2 + value.size() <= kLongestLine;
}

// The content with the value in every line of the key; nothing when there is no such line.
std::optional<std::string> WithValue(std::string_view content, std::string_view key,
                                     std::string_view value) {
    std::string result;
    bool found = false;
    while (!content.empty()) {
        const std::string_view line = content.substr(0, content.find('\n'));
        const std::size_t colon = line.find(':');
        const std::size_t taken = std::min(line.size() + 1, content.size());
        if (colon != line.npos && line.front() != '#' && line.substr(0, colon) == key) {
            result.append(key).append(": ").append(value).append("\n");
            found = true;
        } else {
            result.append(content.substr(0, taken));
        }
        content.remove_prefix(taken);
    }
    if (!found)
        return std::nullopt;
    return result;
}

std::optional<std::string> ReadAll(FILE* stream) {
    std::string content;
    std::array<char, 4096> piece;
    while (const std::size_t length = fread(piece.data(), 1, piece.size(), stream))
        content.append(piece.data(), length);
    if (ferror(stream))
        return std::nullopt;
    return content;
}

// Whether somebody has rights that the file's mode doesn't tell.
bool HasAccessList(int descriptor) {
    return fgetxattr(descriptor, "system.posix_acl_access", nullptr, 0) > 0;
}

// A file that takes the place of another one, or vanishes.
class Replacement {
public:
    explicit Replacement(const std::string& target) : m_target(target) {
        m_path = target.substr(0, target.rfind('/') + 1).append(kTemporaryPrefix).append("XXXXXX");
        const int descriptor = mkostemp(m_path.data(), O_CLOEXEC);
        if (descriptor == -1)
            return;
        m_stream.reset(fdopen(descriptor, "w+"));
        if (!m_stream) {
            close(descriptor);
            unlink(m_path.c_str());
        }
    }
    ~Replacement() {
        if (m_stream)
            unlink(m_path.c_str());
    }
    Replacement(const Replacement&) = delete;
    Replacement& operator=(const Replacement&) = delete;

    // Gives the new file the other's owner and mode. False when there is none or somebody's rights
    // would differ.
    bool TakeRightsOf(int other) {
        struct stat status;
        if (!m_stream || HasAccessList(other) || fstat(other, &status) != 0)
            return false;
        const int descriptor = fileno(m_stream.get());
        // The mode comes last: a change of owner can clear bits of it.
        return !HasAccessList(descriptor) &&
               fchown(descriptor, status.st_uid, status.st_gid) == 0 &&
               fchmod(descriptor, status.st_mode & 07777) == 0;
    }

    // The new file, opened at its start, when it stands in the other's place.
    Stream Commit(const std::string& content) {
        if (fwrite(content.data(), 1, content.size(), m_stream.get()) != content.size() ||
            fflush(m_stream.get()) != 0 || fsync(fileno(m_stream.get())) != 0 ||
            rename(m_path.c_str(), m_target.c_str()) != 0)
            return nullptr;
        rewind(m_stream.get());
        return std::move(m_stream);
    }

private:
    std::string m_target;
    std::string m_path;
    Stream m_stream;
};

bool WriteAt(std::size_t offset, const std::string& text, int descriptor) {
    return pwrite(descriptor, text.data(), text.size(), static_cast<off_t>(offset)) ==
           static_cast<ssize_t>(text.size());
}

bool Resize(int descriptor, std::size_t length) {
    return ftruncate(descriptor, static_cast<off_t>(length)) == 0;
}

// Writes the content over the old one. Blank lines mean nothing: they make room first, so that a
// full disk is noticed in time, and cover what the old content has more.
bool Overwrite(int descriptor, const std::string& old, std::string content) {
    const std::size_t length = content.size();
    if (length > old.size() &&
        !WriteAt(old.size(), std::string(length - old.size(), '\n'), descriptor)) {
        Resize(descriptor, old.size());
        return false;
    }
    content.resize(std::max(length, old.size()), '\n');
    if (!WriteAt(0, content, descriptor)) {
        WriteAt(0, old, descriptor);
        Resize(descriptor, old.size());
        return false;
    }
    return Resize(descriptor, length) && fsync(descriptor) == 0;
}

} // namespace

struct SYS_ConfigHandle {
    std::string path;      // of the settings file, also for a section
    bool addsKeys = false; // that an update doesn't find
    std::string text;      // what the stream reads, only for a checked file
    Stream stream;
    Directory directory; // only for a section
    // Still to be listed, the last one first.
    std::optional<std::vector<std::string>> children;
};

namespace {

std::unique_ptr<SYS_ConfigHandle> Open(const char* name) {
    auto handle = std::make_unique<SYS_ConfigHandle>();
    handle->path = FullPath(name);
    struct stat status;
    if (stat(handle->path.c_str(), &status) != 0)
        return nullptr;
    if (S_ISDIR(status.st_mode)) {
        handle->directory.reset(opendir(handle->path.c_str()));
        if (!handle->directory)
            return nullptr;
        handle->path += "/conf";
    }
    handle->stream.reset(fopen(handle->path.c_str(), "re"));
    return handle->stream ? std::move(handle) : nullptr;
}

// Where the user has settings of that name for himself.
std::string UsersPath(const char* name) {
    std::string path = FullPath(name);
    path.erase(path.find_last_not_of('/') + 1);
    return path + "/" + std::to_string(geteuid());
}

bool IsUsers(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
           status.st_uid == geteuid();
}

// Where everybody may make files, "conf" must be of who made the section: another user's could be a
// pipe, which keeps its reader waiting, or a link to a file that the user would then change.
bool HasTrustedSettings(const char* name) {
    const std::string path = FullPath(name);
    struct stat section;
    struct stat settings;
    if (stat(path.c_str(), &section) != 0)
        return false;
    if (!S_ISDIR(section.st_mode) || (section.st_mode & S_IWOTH) == 0)
        return true;
    return lstat((path + "/conf").c_str(), &settings) == 0 && settings.st_uid == section.st_uid;
}

bool MakeUsers(const std::string& path) {
    mkdir(path.substr(0, path.rfind('/')).c_str(), 0755);
    const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (descriptor != -1)
        close(descriptor);
    return IsUsers(path); // another process may have made it
}

SYS_ConfigHandle* OpenUsers(const char* name) {
    const std::string path = UsersPath(name);
    if (IsUsers(path))
        return SYS_ConfigOpen(path.c_str());
    return HasTrustedSettings(name) ? SYS_ConfigOpen(name) : nullptr;
}

SYS_ConfigHandle* OpenOrCreateUsers(const char* name) {
    const std::string path = UsersPath(name);
    VC::ConfigHandle settings(
        IsUsers(path) || !HasTrustedSettings(name) ? nullptr : SYS_ConfigOpenForWrite(name));
    const bool isShared =
        settings && faccessat(AT_FDCWD, settings->path.c_str(), W_OK, AT_EACCESS) == 0;
    if (!isShared && MakeUsers(path))
        settings.reset(SYS_ConfigOpenForWrite(path.c_str()));
    if (settings)
        settings->addsKeys = true;
    return settings.release();
}

// Disks list them in an order of their own, and much follows it, such as the slots of cards.
std::vector<std::string> ReadChildren(DIR* directory) {
    std::vector<std::string> names;
    rewinddir(directory);
    while (const dirent* entry = readdir(directory)) {
        const std::string_view name = entry->d_name;
        if (name != "conf" && name != "." && name != ".." &&
            name.substr(0, kTemporaryPrefix.size()) != kTemporaryPrefix)
            names.emplace_back(name);
    }
    std::sort(names.begin(), names.end(), std::greater<>());
    return names;
}

bool CanBeKey(std::string_view key) {
    return !key.empty() && key.front() != '#' && key.find_first_of(":\n") == key.npos;
}

std::string WithNewKey(std::string content, std::string_view key, std::string_view value) {
    if (!content.empty() && content.back() != '\n')
        content += '\n';
    return content.append(key).append(": ").append(value).append("\n");
}

bool Update(SYS_ConfigHandle& handle, std::string_view key, std::string_view value) {
    if (!ReadsBack(key, value))
        return false;
    const std::unique_ptr<char, Closer> target(realpath(handle.path.c_str(), nullptr));
    if (!target)
        return false;
    // Opened for writing too, because an exchange itself would not ask for that permission.
    const Stream old(fopen(target.get(), "r+e"));
    if (!old)
        return false;
    const int descriptor = fileno(old.get());
    Replacement replacement(target.get());
    const bool isExchanged = replacement.TakeRightsOf(descriptor);
    if (!isExchanged && flock(descriptor, LOCK_EX | LOCK_NB) != 0)
        return false; // two that write over each other would leave a mixture
    const auto content = ReadAll(old.get());
    if (!content)
        return false;
    auto updated = WithValue(*content, key, value);
    if (!updated && handle.addsKeys && CanBeKey(key))
        updated = WithNewKey(*content, key, value);
    if (!updated)
        return false;
    Stream stream;
    if (isExchanged)
        stream = replacement.Commit(*updated);
    else if (Overwrite(descriptor, *content, *updated))
        stream.reset(fopen(target.get(), "re"));
    if (!stream)
        return false;
    handle.stream = std::move(stream);
    return true;
}

// The exceptions are caught by their type, because a thread that is cancelled while it reads must
// be able to unwind through here and the functions below.
template <typename Function>
SYS_ConfigHandle* HandleOrNull(const char* name, const Function& open) {
    if (name == nullptr)
        return nullptr;
    try {
        return open(name);
    } catch (const std::exception&) {
        return nullptr;
    }
}

} // namespace

SYS_ConfigHandle* SYS_ConfigOpen(const char* name) {
    return HandleOrNull(name, [](const char* path) { return Open(path).release(); });
}

SYS_ConfigHandle* SYS_ConfigOpenUserSettings(const char* name) {
    return HandleOrNull(name, OpenUsers);
}

SYS_ConfigHandle* SYS_ConfigOpenForWrite(const char* name) {
    std::unique_ptr<SYS_ConfigHandle> handle(SYS_ConfigOpen(name));
    struct stat status;
    if (!handle || fstat(fileno(handle->stream.get()), &status) != 0 ||
        (status.st_mode & S_IWUSR) == 0)
        return nullptr;
    return handle.release();
}

SYS_ConfigHandle* SYS_ConfigOpenCreateUserSettings(const char* name) {
    return HandleOrNull(name, OpenOrCreateUsers);
}

int SYS_ConfigClose(SYS_ConfigHandle* handle) {
    if (handle == nullptr)
        return -1;
    const std::unique_ptr<SYS_ConfigHandle> owned(handle);
    return fclose(owned->stream.release());
}

int SYS_ConfigSearchString(SYS_ConfigHandle* handle, const char* key, char* value, int* length) {
    if (handle == nullptr)
        return -1;
    Line line;
    return CopyValue(AnyValueOf(key, handle->stream.get(), line), value, length);
}

int SYS_ConfigSearchFirstString(SYS_ConfigHandle* handle, const char* key, char* value,
                                int* length) {
    if (handle == nullptr)
        return -1;
    rewind(handle->stream.get());
    return SYS_ConfigSearchNextString(handle, key, value, length);
}

int SYS_ConfigSearchNextString(SYS_ConfigHandle* handle, const char* key, char* value,
                               int* length) {
    if (handle == nullptr)
        return -1;
    Line line;
    return CopyValue(NextValueOf(key, handle->stream.get(), line), value, length);
}

int SYS_ConfigSearchInt(SYS_ConfigHandle* handle, const char* key, std::int32_t* value) {
    if (handle == nullptr)
        return -1;
    Line line;
    const auto text = AnyValueOf(key, handle->stream.get(), line);
    if (!text)
        return -1;
    using Limits = std::numeric_limits<std::int32_t>;
    *value = static_cast<std::int32_t>(
        std::clamp<long long>(strtoll(text->data(), nullptr, 10), Limits::min(), Limits::max()));
    return 0;
}

int SYS_ConfigSearchFirstValue(SYS_ConfigHandle* handle, SYS_ConfigEntry* entry) {
    if (handle == nullptr)
        return -1;
    rewind(handle->stream.get());
    return SYS_ConfigSearchNextValue(handle, entry);
}

int SYS_ConfigSearchNextValue(SYS_ConfigHandle* handle, SYS_ConfigEntry* entry) {
    if (handle == nullptr)
        return -1;
    entry->type = 2;
    Line line;
    while (const auto text = NextLine(handle->stream.get(), line)) {
        const std::size_t colon = text->find(':');
        if (colon >= sizeof entry->name) // no colon, or a key that doesn't fit
            continue;
        text->copy(entry->name, colon);
        entry->name[colon] = '\0';
        return 0;
    }
    return -1;
}

int SYS_ConfigSearchFirstChild(SYS_ConfigHandle* handle, char* name, int* length) {
    if (handle == nullptr || !handle->directory)
        return -1;
    handle->children.reset();
    return SYS_ConfigSearchNextChild(handle, name, length);
}

int SYS_ConfigSearchNextChild(SYS_ConfigHandle* handle, char* name, int* length) try {
    if (handle == nullptr || !handle->directory || *length < 1)
        return -1;
    if (!handle->children)
        handle->children = ReadChildren(handle->directory.get());
    if (handle->children->empty())
        return -1;
    const std::size_t copied =
        handle->children->back().copy(name, static_cast<std::size_t>(*length) - 1);
    handle->children->pop_back();
    name[copied] = '\0';
    *length = static_cast<int>(copied) + 1;
    return 0;
} catch (const std::exception&) {
    return -1;
}

int SYS_ConfigUpdateString(SYS_ConfigHandle* handle, const char* key, const char* value, int) {
    if (handle == nullptr)
        return -1;
    try {
        return Update(*handle, key, value) ? 0 : -1;
    } catch (const std::exception&) {
        return -1;
    }
}

int SYS_ConfigUpdateInt(SYS_ConfigHandle* handle, const char* key, std::int32_t value) {
    std::array<char, 12> text;
    const int length = snprintf(text.data(), text.size(), "%d", value);
    return SYS_ConfigUpdateString(handle, key, text.data(), length);
}

std::string VC::ConfigText(SYS_ConfigHandle* handle, const char* key) {
    Line value;
    int length = static_cast<int>(value.size());
    return SYS_ConfigSearchString(handle, key, value.data(), &length) == 0 ? value.data() : "";
}

std::int32_t VC::ConfigInt(SYS_ConfigHandle* handle, const char* key, std::int32_t otherwise) {
    std::int32_t value = otherwise;
    SYS_ConfigSearchInt(handle, key, &value);
    return value;
}

std::vector<std::string> VC::ConfigTexts(SYS_ConfigHandle* handle, const char* key) {
    std::vector<std::string> values;
    Line value;
    int length = static_cast<int>(value.size());
    for (int result = SYS_ConfigSearchFirstString(handle, key, value.data(), &length); result == 0;
         result = SYS_ConfigSearchNextString(handle, key, value.data(), &length)) {
        values.emplace_back(value.data());
        length = static_cast<int>(value.size());
    }
    return values;
}

std::vector<std::string> VC::ConfigChildren(SYS_ConfigHandle* section) {
    std::vector<std::string> names;
    char name[256];
    int length = sizeof name;
    for (int result = SYS_ConfigSearchFirstChild(section, name, &length); result == 0;
         result = SYS_ConfigSearchNextChild(section, name, &length)) {
        names.emplace_back(name);
        length = sizeof name;
    }
    return names;
}

VC::ConfigHandle
VC::OpenCheckedConfig(const char* name,
                      const std::function<bool(const std::string& text)>& check) try {
    auto handle = Open(name);
    auto text = handle ? ReadAll(handle->stream.get()) : std::nullopt;
    if (!text || text->empty() || !check(*text))
        return nullptr;
    handle->text = std::move(*text);
    handle->stream.reset(fmemopen(handle->text.data(), handle->text.size(), "r"));
    return ConfigHandle(handle->stream ? handle.release() : nullptr);
} catch (const std::exception&) {
    return nullptr;
}

std::string VC::SystemConfigPath(const std::string& name) {
    return RootFrom("VC_SYSTEM_PATH") + "/" + name;
}
