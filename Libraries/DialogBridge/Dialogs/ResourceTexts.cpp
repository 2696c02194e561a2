#include "DialogBridge/Dialogs/ResourceTexts.h"

#include "DialogBridge/Dialogs/PrompterWindow.h"
#include "DialogBridge/Protocol/PinProtocol.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <codecvt>
#include <cstring>
#include <iterator>
#include <locale>
#include <mutex>
#include <new>
#include <stdexcept>

namespace VC {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kTimeToStart(6000);
constexpr milliseconds kTimeToAnswer(1000);

// Texts that the translation leaves as they are stay empty. No destructors: threads may read them
// while the process ends.
wchar_t g_translated[std::size(kStringTable)][kLongestText + 1];
std::atomic_bool g_isLoaded{false};
std::mutex g_loading;

// A forked process may have inherited the lock of a thread that it doesn't have.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_loading) std::mutex; });

// What stands behind each "%": enough, as the table has only plain conversions.
std::wstring ConversionsOf(std::wstring_view format) {
    std::wstring conversions;
    for (std::size_t i = 0; (i = format.find(L'%', i)) != format.npos; i += 2)
        conversions += i + 1 < format.size() ? format[i + 1] : L'\0';
    return conversions;
}

bool ReceiveGreeting(const Descriptor& socket) {
    char word[sizeof kServerReady];
    return Receive(socket, word, sizeof word, kTimeToAnswer) &&
           std::memcmp(word, kServerReady, sizeof word) == 0;
}

bool ReceiveText(const Descriptor& socket, std::wstring& text) {
    text.clear();
    while (text.size() <= kLongestText) {
        wchar_t next = 0;
        if (!Receive(socket, &next, sizeof next, kTimeToAnswer))
            return false;
        if (next == 0)
            return true;
        text += next;
    }
    return false;
}

void Translate(const Descriptor& socket, std::map<TextId, std::wstring>& translation) {
    // One greeting comes with the connection, one answers ours.
    if (!Send(socket, kClientReady, sizeof kClientReady) || !ReceiveGreeting(socket) ||
        !ReceiveGreeting(socket))
        return;
    std::wstring text;
    for (const ResourceText& row : kStringTable) {
        const std::wstring_view english = row.english;
        if (!Send(socket, row.english, (english.size() + 1) * sizeof(wchar_t)) ||
            !ReceiveText(socket, text))
            return;
        if (!text.empty() && text != english && ConversionsOf(text) == ConversionsOf(english))
            translation[row.id] = text;
    }
    Send(socket, kFinished, sizeof kFinished);
}

} // namespace

std::map<TextId, std::wstring> ReadTranslation() {
    std::map<TextId, std::wstring> translation;
    ChildProgram program;
    if (program.Start(PinPrompterPath(), {kTranslation}) != 0)
        return translation;
    if (const Descriptor socket =
            ConnectToProgram(program, program.Pid(), kControlSocket, kTimeToStart))
        Translate(socket, translation);
    if (!program.WaitForEnd(kTimeToAnswer))
        program.Stop();
    return translation;
}

void LoadTranslation() {
    const std::lock_guard<std::mutex> hold(g_loading);
    if (g_isLoaded)
        return;
    const std::map<TextId, std::wstring> translation = ReadTranslation();
    for (std::size_t i = 0; i < std::size(kStringTable); ++i) {
        const auto found = translation.find(kStringTable[i].id);
        if (found != translation.end())
            found->second.copy(g_translated[i], kLongestText);
    }
    g_isLoaded = true;
}

std::wstring_view TextOf(TextId id) {
    const auto* const row = std::find_if(std::begin(kStringTable), std::end(kStringTable),
                                         [&](const ResourceText& text) { return text.id == id; });
    if (row == std::end(kStringTable))
        return {};
    const wchar_t* const translated = g_translated[row - std::begin(kStringTable)];
    return g_isLoaded && *translated != 0 ? translated : row->english;
}

std::wstring TextWithName(TextId id, std::wstring_view name) {
    constexpr std::size_t kLongest = 64;
    const auto isControl = [](wchar_t c) {
        return c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0x2028 || c == 0x2029;
    };
    std::wstring shown(name.substr(0, kLongest));
    std::replace_if(shown.begin(), shown.end(), isControl, L' ');
    std::wstring text(TextOf(id));
    const std::size_t place = text.find(L"%s");
    return place == text.npos ? text : text.replace(place, 2, shown);
}

std::wstring Instructions(const PinSteps& steps) {
    const std::wstring indent(4, L' ');
    std::wstring text = indent + std::wstring(TextOf(TextId::FollowSteps)) + indent + L"\n";
    for (const TextId step : steps) {
        if (step != TextId::None)
            text += L"\n" + indent + std::wstring(TextOf(step)) + indent;
    }
    return text;
}

std::wstring FromUtf8(const std::string& text) {
    try {
        return std::wstring_convert<std::codecvt_utf8<wchar_t>>().from_bytes(text);
    } catch (const std::range_error&) {
        std::wstring wide;
        for (const char c : text)
            wide += static_cast<unsigned char>(c);
        return wide;
    }
}

} // namespace VC

int InitLocalization(void* /*handle*/, const char* /*component*/) {
    try {
        VC::LoadTranslation();
    } catch (...) { // the texts stay in English
    }
    return 1;
}

int TranslateResourceText(void* /*handle*/, int id, wchar_t* text) {
    const std::wstring_view found = VC::TextOf(static_cast<VC::TextId>(id));
    if (!found.empty() && text != nullptr)
        *std::copy(found.begin(), found.end(), text) = L'\0';
    return 1;
}

int EndLocalization(void* /*handle*/) {
    return 1;
}

void TranslateText() {}

void GetResourceText() {}
