#include "Platform/log_output.h"

#include "Platform/format_text.h"
#include "Platform/program.h"

#include <fcntl.h>
#include <openssl/asn1.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

namespace {

struct Range {
    unsigned long first;
    unsigned long last;
};
constexpr Range kHidden[] = {
    {0x00, 0x1F},
    {0x7F, 0x9F},
    {0x2028, 0x202E}, // line ends, and the direction of writing
    {0x2066, 0x2069}, // that direction, too
};

bool IsHidden(unsigned long character) {
    return std::any_of(std::begin(kHidden), std::end(kHidden), [&](const Range& range) {
        return character >= range.first && character <= range.last;
    });
}

std::string Visible(std::string_view text, std::string_view kept) {
    std::string visible;
    while (!text.empty()) {
        const auto* const bytes = reinterpret_cast<const unsigned char*>(text.data());
        const auto size = static_cast<int>(std::min<std::size_t>(text.size(), 4));
        unsigned long character = 0;
        int length = UTF8_getc(bytes, size, &character);
        if (length <= 0) { // some terminals take such a byte for a character of Latin-1
            character = bytes[0];
            length = 1;
        }
        const std::string_view taken = text.substr(0, static_cast<std::size_t>(length));
        text.remove_prefix(taken.size());
        if (!IsHidden(character) || kept.find(taken) != kept.npos) {
            visible += taken;
            continue;
        }
        for (const char byte : taken)
            visible += VC::FormatText("\\x%02X", static_cast<unsigned char>(byte));
    }
    return visible;
}

bool MayHoldFilesOfOthers(const std::string& folder) {
    struct stat status {};
    return stat(folder.c_str(), &status) != 0 || (status.st_mode & S_IWOTH) != 0 ||
           (status.st_uid != 0 && status.st_uid != geteuid());
}

int OpenLog(const std::string& path) {
    constexpr int kAppend = O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
    const mode_t mode = VC::HasMoreRightsThanCaller() ? 0644 : 0666; // the mask is the caller's
    if (!MayHoldFilesOfOthers(path.substr(0, path.rfind('/') + 1) + "."))
        return open(path.c_str(), kAppend, mode);
    const int file = open(path.c_str(), kAppend | O_NOFOLLOW, mode);
    struct stat status {};
    if (file == -1 ||
        (fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 1))
        return file;
    close(file);
    return -1;
}

} // namespace

std::string VC::VisibleText(std::string_view text) {
    return Visible(text, "");
}

std::string VC::VisibleLines(std::string_view text) {
    std::string lines = Visible(text, "\n\t");
    for (std::size_t end = 0; (end = lines.find('\n', end)) != lines.npos; ++end) {
        const std::size_t behindNumber = lines.find_first_not_of("0123456789", end + 1);
        if (behindNumber > end + 1 && behindNumber != lines.npos && lines[behindNumber] == ':')
            lines.replace(end, 1, "\\x0A");
    }
    return lines;
}

bool VC::AppendToLog(const std::string& path, std::string_view lines) {
    const int file = OpenLog(path);
    if (file == -1)
        return false;
    while (!lines.empty()) {
        const ssize_t written = write(file, lines.data(), lines.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            break;
        lines.remove_prefix(static_cast<std::size_t>(written));
    }
    close(file);
    return lines.empty();
}
