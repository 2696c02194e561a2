// Reads and rewrites the settings of the system: plain text files under one configuration root.
//
// The root is the directory named by the environment variable VC_PATH, else "/etc/VellumClient".
// For a library installed in "lib/VellumClient" of another prefix than /usr, that is below the
// prefix. A program that runs with more rights than its caller always has "/etc/VellumClient". A
// configuration name is a path below the root, or an absolute path. A directory is a section: its
// settings are in its file "conf", every other entry is a child section, opened as the section's
// name, "/" and the child's name.
//
// A settings file holds one setting per line: the key in the first column, ":", one blank, the
// value up to the end of the line. A line that starts with "#" is a comment. A line longer than
// 1,023 characters is read as several lines. A key may occur several times.
//
// Every function answers 0 for success and -1 for failure unless said otherwise, and -1 for a NULL
// handle. A handle is used by one thread at a time. It goes on reading the file it opened when
// somebody else updates that file; open it again to see the new settings.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct SYS_ConfigHandle;

struct SYS_ConfigEntry {
    char name[256];
    std::int32_t type; // always 2
};

extern "C" {

// Opens a settings file or a section; the caller ends the handle with SYS_ConfigClose. NULL when it
// doesn't exist or can't be read, when a section has no file "conf", or when the whole path, its
// terminator included, exceeds 4,096 bytes.
SYS_ConfigHandle* SYS_ConfigOpen(const char* name);

// The same for a caller that wants to update: NULL also when the settings file lacks its owner's
// write permission, even for the superuser.
SYS_ConfigHandle* SYS_ConfigOpenForWrite(const char* name);

// The same two for a section in which each user may have settings of his own: the file named by his
// effective user id. Without one the section's settings count for him. When he can't write those,
// the second function makes the file, and the section if needed; he must have the right to do that.
// Updates through its handle add keys that aren't there.
SYS_ConfigHandle* SYS_ConfigOpenUserSettings(const char* name);
SYS_ConfigHandle* SYS_ConfigOpenCreateUserSettings(const char* name);

int SYS_ConfigClose(SYS_ConfigHandle* handle);

// Finds a key and copies its value, cut to the buffer and always terminated. `length` brings the
// buffer's capacity and returns the length of the whole value, so a length not below the capacity
// means a cut value. Both are left alone when the key isn't found.
//
// SearchString looks through the whole file, starting behind the last line read. SearchFirstString
// finds the first occurrence, and SearchNextString the next one behind the last line read.
int SYS_ConfigSearchString(SYS_ConfigHandle* handle, const char* key, char* value, int* length);
int SYS_ConfigSearchFirstString(SYS_ConfigHandle* handle, const char* key, char* value,
                                int* length);
int SYS_ConfigSearchNextString(SYS_ConfigHandle* handle, const char* key, char* value, int* length);

// SearchString for the decimal number at the start of the value: 0 when there is none, and the
// nearest 32-bit number when it is out of range.
int SYS_ConfigSearchInt(SYS_ConfigHandle* handle, const char* key, std::int32_t* value);

// List the keys in the order of the file, repeated ones included; -1 at the end. A key longer than
// 255 characters is left out. Searches and the listing share one position in the file.
int SYS_ConfigSearchFirstValue(SYS_ConfigHandle* handle, SYS_ConfigEntry* entry);
int SYS_ConfigSearchNextValue(SYS_ConfigHandle* handle, SYS_ConfigEntry* entry);

// List the names of a section's children, sorted by their bytes; -1 at the end and for a handle
// that isn't a section. `length` brings the buffer's capacity and returns the bytes copied with the
// terminator; 256 bytes hold every name, a smaller buffer gets a cut one.
int SYS_ConfigSearchFirstChild(SYS_ConfigHandle* handle, char* name, int* length);
int SYS_ConfigSearchNextChild(SYS_ConfigHandle* handle, char* name, int* length);

// Replaces the value in every line with this key. The caller needs the right to write the file;
// nobody's rights to it change. Afterwards the handle reads the new file from its start.
//
// The file is exchanged as a whole, so that readers and a failure half-way see the old content or
// the new. Where the caller may not do that (the directory or the owner is another's), it is
// written over: a full disk still leaves the old content, but a reader or a crash at that very
// moment may meet a mixture.
//
// -1 and an untouched file when the key is absent (see above for users' settings), and for a value
// that would not read back: one with a line feed, with a carriage return at its end, or too long
// for a line. Two updates at the same time are not kept apart: the later one may undo the earlier,
// or fail.
int SYS_ConfigUpdateString(SYS_ConfigHandle* handle, const char* key, const char* value,
                           int /*unused*/ length);
int SYS_ConfigUpdateInt(SYS_ConfigHandle* handle, const char* key, std::int32_t value);

} // extern "C"

namespace VC {

struct ConfigCloser {
    void operator()(SYS_ConfigHandle* handle) const { SYS_ConfigClose(handle); }
};
using ConfigHandle = std::unique_ptr<SYS_ConfigHandle, ConfigCloser>;

// SYS_ConfigSearchString and SYS_ConfigSearchInt for settings that may be missing: an empty text
// and `otherwise` then, also for a NULL handle.
std::string ConfigText(SYS_ConfigHandle* handle, const char* key);
std::int32_t ConfigInt(SYS_ConfigHandle* handle, const char* key, std::int32_t otherwise = 0);

// All values of a key that may stand in several lines, and the names of all children of a section,
// in the order of the searches above. None for a NULL handle.
std::vector<std::string> ConfigTexts(SYS_ConfigHandle* handle, const char* key);
std::vector<std::string> ConfigChildren(SYS_ConfigHandle* section);

// SYS_ConfigOpen for a file that must pass a check first: null also when the check answers false.
// The settings are read from the very text that was checked, whatever happens to the file.
ConfigHandle OpenCheckedConfig(const char* name,
                               const std::function<bool(const std::string& text)>& check);

// The path of a file that belongs to the machine's installation and does not follow VC_PATH:
// "/etc/VellumClient/", or the same below the library's prefix, and the name. Every user of such a
// file gets its path here, because the environment variable VC_SYSTEM_PATH can name another
// directory for tests and trial installations (also ignored by programs that run with more rights
// than their caller).
std::string SystemConfigPath(const std::string& name);

} // namespace VC
