/*
 * Asks for PINs and confirmations by running a separate program and talking to it in lines over a
 * socket pair. Each exported function makes a Conversation, starts it, reads the greeting, sends
 * the texts and then asks for the PIN or the confirmation. Waiting for an answer is done in short
 * turns, so that CancelDialog, from another thread, or a CardWatch can end it. Failures on the way
 * give an empty line, which counts as cancelled.
 */
#include "DialogBridge/Dialogs/PinEntryProgram.h"

#include "CardTracker/CardRemovalTracker.h"
#include "CryptoTools/SecretBytes.h"
#include "CryptoTools/crypto_openssl.h"
#include "DialogBridge/Process/ChildProgram.h"
#include "DialogBridge/Protocol/LocalSocket.h"
#include "Platform/config_file.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <exception>
#include <string>
#include <string_view>

namespace {

using std::chrono::milliseconds;

constexpr std::size_t kPinSize = 33;
constexpr std::size_t kLongestLine = 1000;
constexpr int kTwoButtons = 5;
constexpr int kTurnMs = 100; // between two looks at whether somebody cancels
constexpr milliseconds kTimeToEnd(2000);

// Counts calls of CancelDialog. A counter, unlike a flag, needs no reset: conversations that exist
// see it change, and later ones start from the new value.
std::atomic<unsigned> g_cancellations{0};

std::string ProgramPath() {
    const VC::ConfigHandle settings(SYS_ConfigOpen(VC::SystemConfigPath("libconf").c_str()));
    const std::string directory = VC::ConfigText(settings.get(), "lib");
    return (directory.empty() ? "/usr/lib" : directory) + "/VellumClient/pinentry-vexaro";
}

std::string DefaultImage() {
    const VC::ConfigHandle settings(SYS_ConfigOpen(VC::SystemConfigPath("tools").c_str()));
    return VC::ConfigText(settings.get(), "SecurePINEntryLogo");
}

// One run of the program. It answers each line with a line.
class Conversation {
public:
    Conversation() = default;
    // Takes up to kTimeToEnd when the program doesn't end by itself, and then stops it. So no
    // program outlives its conversation, but a caller may notice the delay.
    ~Conversation() {
        shutdown(m_socket.Get(), SHUT_WR); // tells the program to end
        if (!m_program.WaitForEnd(kTimeToEnd))
            m_program.Stop();
    }
    Conversation(const Conversation&) = delete;
    Conversation& operator=(const Conversation&) = delete;

    // False when the system has no means for it. A program that is missing only never answers.
    bool Start() {
        int ends[2];
        // Unlike a pipe, a socket raises no SIGPIPE when it is told so.
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
            std::perror("pipe");
            return false;
        }
        m_socket = VC::Descriptor(ends[0]);
        // This end is for the program, as its input and output. If a copy stayed open here, the
        // end of the program wouldn't show as the end of the connection.
        const VC::Descriptor other(ends[1]);
        const std::string path = ProgramPath();
        const int error = m_program.Start(path, {path}, other.Get(), other.Get());
        // These two mean that the system is short of processes or memory. Other errors are let
        // through, and the first ReadLine then finds nothing to read.
        if (error == EAGAIN || error == ENOMEM) {
            errno = error;
            std::perror("fork");
            return false;
        }
        return true;
    }

    void Cancel() { m_isCancelled = true; }

    // Returns the line without its line feed, and an empty one when cancelled, disconnected or too
    // long. The longest line that gets through has 999 bytes: at 1000 the loop ends before it sees
    // the line feed.
    crypto::SecretVector ReadLine() {
        crypto::SecretVector line;
        // Reserved at once, so that the vector doesn't move a PIN to a new buffer as it grows.
        line.reserve(kLongestLine);
        for (char next = 0;
             line.size() < kLongestLine && WaitForInput() && VC::Receive(m_socket, &next, 1);) {
            if (next == '\n')
                return line;
            line.push_back(static_cast<unsigned char>(next));
        }
        return {}; // a part of a PIN would cost a try
    }

    crypto::SecretVector Ask(std::string_view command, std::string_view text) {
        std::string line(command);
        line.append(" ").append(text);
        // A line break inside the text would end the command early. The rest would count as a
        // second command, and its reply would be taken for the answer to the next one.
        std::replace_if(
            line.begin(), line.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
        return Ask(line);
    }
    crypto::SecretVector Ask(std::string line) {
        line += '\n';
        return VC::Send(m_socket, line.data(), line.size()) ? ReadLine() : crypto::SecretVector();
    }

private:
    bool IsCancelled() const { return m_isCancelled || g_cancellations != m_cancellationsBefore; }

    // Looks for a cancellation every kTurnMs, so one is noticed about 100 ms later at most. A
    // closed connection also ends the poll with true, and the read that follows then fails.
    bool WaitForInput() {
        while (!IsCancelled()) {
            pollfd input = {m_socket.Get(), POLLIN, 0};
            const int ready = poll(&input, 1, kTurnMs);
            if (ready > 0)
                return true;
            if (ready < 0 && errno != EINTR)
                return false;
        }
        m_program.Signal(SIGINT);
        return false;
    }

    // With 4 calls before this conversation, the next CancelDialog makes 5, and 5 != 4 cancels it.
    // A conversation made after that starts with 5 and isn't affected.
    const unsigned m_cancellationsBefore = g_cancellations;
    std::atomic<bool> m_isCancelled{false};
    VC::Descriptor m_socket;
    VC::ChildProgram m_program;
};

// Ends the conversation when the card has gone.
class CardWatch : private CCardRemovalTracker {
public:
    explicit CardWatch(Conversation& conversation) : m_conversation(conversation) {}
    // Stops the tracker while the members that onCardRemoval uses still exist.
    ~CardWatch() override { stop(); }

    bool Start(const std::string& reader) {
        setReader(reader);
        start();
        // The card may go before this line is reached. The tracker has then stopped running,
        // though it did start.
        return isRunning() || m_hasEnded;
    }
    bool IsCardRemoved() const { return m_isCardRemoved; }

private:
    void onCardRemoval(long result) override {
        // Set before Cancel, so that whoever wakes up from the cancellation can already tell the
        // reason. An end of the tracking for another reason cancels, too, but doesn't count as a
        // removal.
        m_isCardRemoved = result == SCARD_S_SUCCESS;
        m_hasEnded = true;
        m_conversation.Cancel();
    }

    Conversation& m_conversation;
    std::atomic<bool> m_isCardRemoved{false};
    std::atomic<bool> m_hasEnded{false};
};

std::string_view AsText(const crypto::SecretVector& line) {
    return {reinterpret_cast<const char*>(line.data()), line.size()};
}

// A bare OK or D is a confirmation without data; "D " is followed by the PIN.
bool IsConfirmed(std::string_view answer) {
    return answer == "OK" || answer == "D" || answer.substr(0, 2) == "D ";
}

// The protocol escapes percent signs. No other byte of a scrambled PIN needs it.
void Unescape(crypto::SecretVector& line) {
    constexpr std::string_view kPercent = "%25";
    for (auto at = line.begin();; ++at) {
        at = std::search(at, line.end(), kPercent.begin(), kPercent.end());
        if (at == line.end())
            return;
        // Keeps the percent sign and drops the 25. The loop then steps past the sign, so %2525
        // becomes %25 and isn't unescaped a second time.
        line.erase(at + 1, at + kPercent.size());
    }
}

// The PIN must not lie open in the buffers on its way.
int AskPin(Conversation& conversation, char* pin, std::size_t size) {
    unsigned char key = 0;
    if (SYS_RAND(&key, sizeof key) == -1)
        return PinEntryFailed;
    // Leaves 0 to 15, which are sent as one character from '0' to '?'.
    key &= 0x0F;
    const char keyText = static_cast<char>('0' + key);
    crypto::SecretVector answer = conversation.Ask("getpin", {&keyText, 1});
    Unescape(answer);
    const std::string_view text = AsText(answer);
    if (!IsConfirmed(text))
        return PinEntryCancelled;
    // Skips the "D ". For a bare D the minimum keeps the start within the text, and the PIN is
    // empty, as it is after OK.
    const std::string_view scrambled = text.substr(std::min<std::size_t>(2, text.size()));
    // One byte must remain for the zero: a buffer of 33 takes 32 characters. Nothing is written
    // when the PIN is longer.
    if (scrambled.size() >= size)
        return PinEntryTooLong;
    char* const end = std::transform(scrambled.begin(), scrambled.end(), pin,
                                     [&](char c) { return static_cast<char>(c ^ key); });
    *end = '\0';
    return PinEntryConfirmed;
}

void Describe(Conversation& conversation, const char* description, const char* title) {
    // The greeting comes unasked. Left unread, it would be taken for the reply to the first
    // command, and every later reply would be one behind.
    conversation.ReadLine(); // its greeting
    conversation.Ask("setdesc", description);
    conversation.Ask("settitle", title != nullptr ? title : "Vexaro Vellum Client");
}

int AskForCardPin(const std::string& reader, const char* description, const char* title,
                  const char* prompt, const std::string& image, char* pin, std::size_t size) {
    Conversation conversation;
    // Declared after the conversation and so destroyed before it: the tracker must be stopped
    // before the object it cancels is gone. It is started only when a reader is named.
    CardWatch watch(conversation);
    if (!conversation.Start() || (!reader.empty() && !watch.Start(reader)))
        return PinEntryFailed;
    conversation.ReadLine();
    conversation.Ask("SETTITLE", title);
    if (access(image.c_str(), F_OK) == 0)
        conversation.Ask("SETIMAGE", image);
    if (prompt != nullptr)
        conversation.Ask("SETPROMPT", prompt);
    conversation.Ask("setdesc", description);
    const int result = AskPin(conversation, pin, size);
    // A removal reaches AskPin as a cancellation and gets its own number here. A PIN that was
    // confirmed before the removal stays confirmed.
    return result == PinEntryCancelled && watch.IsCardRemoved() ? PinEntryCardRemoved : result;
}

} // namespace

int PopUpPINDialog(void*, int flags, char* pin) try {
    if (flags != 0 || pin == nullptr)
        return PinEntryBadArguments;
    *pin = '\0';
    Conversation conversation;
    if (!conversation.Start())
        return PinEntryFailed;
    Describe(conversation, "Enter your PIN", nullptr);
    const int result = AskPin(conversation, pin, kPinSize);
    // The caller can't choose the buffer's size here, so a PIN that is too long is reported as a
    // plain failure.
    return result == PinEntryTooLong ? PinEntryFailed : result;
} catch (const std::exception&) {
    return PinEntryFailed;
}

int MessageBox(void*, const char* description, const char* title, int flags) try {
    Conversation conversation;
    if (!conversation.Start())
        return PinEntryFailed;
    Describe(conversation, description != nullptr ? description : "", title);
    const crypto::SecretVector answer =
        conversation.Ask((flags & kTwoButtons) != 0 ? "confirm" : "confirm --one-button");
    return IsConfirmed(AsText(answer)) ? PinEntryConfirmed : PinEntryCancelled;
} catch (const std::exception&) {
    return PinEntryFailed;
}

int PopUpSecureUserEntry(void*, const char* readerName, const char* description, char* title,
                         const char* prompt, const char* image, char* pin, int pinSize) try {
    if (description == nullptr || title == nullptr || pin == nullptr)
        return PinEntryBadArguments;
    // Even an empty PIN needs a byte for its zero, which is written before the dialog starts.
    if (pinSize < 1)
        return PinEntryTooLong;
    *pin = '\0';
    return AskForCardPin(readerName != nullptr ? readerName : "", description, title, prompt,
                         image != nullptr ? image : DefaultImage(), pin,
                         static_cast<std::size_t>(pinSize));
} catch (const std::exception&) {
    return PinEntryFailed;
}

int CancelDialog() {
    // Ends all conversations of this process that are waiting, each at its next look, and returns
    // without waiting for them.
    ++g_cancellations;
    return 0;
}
