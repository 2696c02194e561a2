#include "Translations.h"

#include "Caller.h"
#include "Common/Process.h"
#include "DialogBridge/Protocol/PinProtocol.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

namespace prompter {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr std::chrono::seconds kExchange(1);
constexpr char32_t kLastCharacter = 0x10FFFF;

// The second counts from the moment at which the path is the program's own.
VC::Descriptor WaitForCaller() {
    const std::string greeting(VC::kServerReady, sizeof VC::kServerReady);
    const auto end = Clock::now() + kPatience;
    VC::LocalServer server(VC::kControlSocket);
    bool wasInUse = true;
    while (Clock::now() < end) {
        VC::Descriptor caller = server.Accept(Starter(), kExchange, greeting);
        const bool isInUse = !caller && errno == EADDRINUSE;
        if (caller || (!isInUse && !wasInUse))
            return caller;
        wasInUse = isInUse;
    }
    return VC::Descriptor();
}

milliseconds Until(Clock::time_point end) {
    return std::max(std::chrono::ceil<milliseconds>(end - Clock::now()), milliseconds(1));
}

bool SendText(const VC::Descriptor& caller, const QString& text) {
    const QVector<uint> characters = text.toUcs4();
    std::u32string answer(characters.begin(), characters.end());
    answer.resize(std::min(answer.size(), VC::kLongestText));
    return VC::Send(caller, answer.c_str(), (answer.size() + 1) * sizeof(char32_t));
}

} // namespace

bool ServeTranslations(const QTranslator& translator) {
    const VC::Descriptor caller = WaitForCaller();
    if (!caller) {
        std::perror(VC::kControlSocket);
        return false;
    }
    const auto end = Clock::now() + kExchange;
    std::u32string text;
    while (text.size() <= VC::kLongestText) {
        // A word's first four letters are no character.
        const std::string unit = ReceiveWord(caller, Until(end));
        char32_t character = 0;
        if (unit.empty())
            return false;
        std::memcpy(&character, unit.data(), sizeof character);
        if (character > kLastCharacter) {
            char terminator = 0;
            if (!VC::Receive(caller, &terminator, 1, Until(end)) || unit == VC::kFinished)
                return unit == VC::kFinished;
            if (!VC::Send(caller, VC::kServerReady, sizeof VC::kServerReady))
                return false;
        } else if (character != 0) {
            text += character;
        } else {
            const QString source = QString::fromStdU32String(text);
            const QString found = translator.translate("QMessageBox", source.toUtf8().constData());
            if (!SendText(caller, found.isEmpty() ? source : found))
                return false;
            text.clear();
        }
    }
    return false;
}

} // namespace prompter
