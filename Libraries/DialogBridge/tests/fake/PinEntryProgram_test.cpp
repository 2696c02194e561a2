/*
 * Runs a small shell script in the place of the pinentry program and checks what it is asked and
 * how its answers are understood. The fixture installs the script and points the environment to
 * it; a test chooses the answer with ANSWER, opens a dialog and reads the lines received with
 * TakeLog(). The results are 1 for an answer, 3 for none, 4 for a card that has gone and negative
 * numbers for a wrong call or a buffer that is too small.
 */
#include "DialogBridge/Dialogs/PinEntryProgram.h"

#include "FakeSCard.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstring>
#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

// Writes down the lines that it gets, but no keys. ANSWER is what it says to the last one; "pin"
// stands for a PIN.
constexpr char kProgram[] = R"script(#!/bin/bash
LC_ALL=C
PIN='0123456789 aZ~!-ü'
echo "OK at your service"
while IFS= read -r line; do
    case $line in
    getpin*|confirm*)
        echo "${line%% [0-?]}" >> "$LOG"
        case $ANSWER in
        pin)
            printf -v key %d "'${line#getpin }"
            printf 'D '
            for ((i = 0; i < ${#PIN}; ++i)); do
                printf -v code %d "'${PIN:i:1}"
                printf -v byte %x $(((code ^ (key - 48)) & 255))
                [ $byte = 25 ] && printf %%25 || printf "\\x$byte"
            done
            printf '\nOK\n' ;;
        die) printf 'D 12'; kill -9 $$ ;;
        wait) echo waiting >> "$LOG"; exec sleep 60 ;;
        *) printf "$ANSWER\n" ;;
        esac ;;
    *) echo "$line" >> "$LOG"; echo OK ;;
    esac
done
echo end >> "$LOG"
)script";
// The same letters as PIN in the script: 18 bytes, as the last letter takes two in UTF-8, and 19
// with the zero.
constexpr char kPin[] = "0123456789 aZ~!-\u00FC";

class PinEntryProgram : public testing::Test {
protected:
    PinEntryProgram() {
        const std::string program = m_root / "lib/VellumClient/pinentry-vexaro";
        test::WriteFile(program, kProgram);
        chmod(program.c_str(), 0700);
        test::WriteFile(m_root / "libconf", "lib: " + m_root / "lib" + "\n");
        test::WriteFile(m_root / "log", "");
    }

    std::string TakeLog() const {
        const std::string log = test::ReadFile(m_root / "log");
        // Emptied, so that the next call brings only what was written since.
        test::WriteFile(m_root / "log", "");
        return log;
    }
    void WaitForWindow() const {
        // Gives up after 500 times 10 milliseconds, about five seconds, without failing the test
        // itself.
        for (int i = 0;
             i < 500 && test::ReadFile(m_root / "log").find("waiting") == std::string::npos; ++i)
            std::this_thread::sleep_for(10ms);
    }

    // Comes first, as the members below are built from its path.
    const test::TempDir m_root;
    const test::ScopedEnv m_path{"VC_SYSTEM_PATH", m_root.Path()};
    const test::ScopedEnv m_log{"LOG", m_root / "log"};
};

int AskForCard(const char* reader, char* pin, int size) {
    // Line breaks would start a new command, so they have to arrive as blanks: "a\r\nconfirm" as
    // "a  confirm".
    char title[] = "a\r\nconfirm";
    return PopUpSecureUserEntry(nullptr, reader, "b\nc", title, "d\n", "/dev/null", pin, size);
}

} // namespace

TEST_F(PinEntryProgram, AsksForAPinUnderAnyKey) {
    const test::ScopedEnv answer("ANSWER", "pin");
    const auto before = std::signal(SIGPIPE, SIG_DFL);
    // The key is a character from "0" to "?", whose value of 0 to 15 the script mixes into each
    // byte with XOR, so several can come up in twenty rounds. Some turn a byte into 25 hex, which
    // travels as "%25": "!" is 21 hex and becomes that under key "4".
    for (int i = 0; i < 20; ++i) {
        char pin[33] = "before";
        EXPECT_EQ(PopUpPINDialog(nullptr, 0, pin), 1);
        EXPECT_STREQ(pin, kPin);
        EXPECT_EQ(TakeLog(),
                  "setdesc Enter your PIN\nsettitle Vexaro Vellum Client\ngetpin\nend\n");
    }
    // signal() returns the handler that was set, so this line both checks it and puts the old one
    // back.
    EXPECT_EQ(std::signal(SIGPIPE, before), SIG_DFL);
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
    char pin[33] = "before";
    EXPECT_EQ(PopUpPINDialog(nullptr, 1, pin), -3);
    EXPECT_EQ(PopUpPINDialog(nullptr, 0, nullptr), -3);
    EXPECT_STREQ(pin, "before");
    EXPECT_EQ(TakeLog(), "");
}

TEST_F(PinEntryProgram, TellsAnswersApart) {
    const std::string digits = std::string(33, '1');
    // A "D" line counts as an answer even without data or "OK". 33 digits and the zero don't fit
    // 33 bytes, which matters for the PIN alone; 2000 are refused by both. "Declined" and "OKAY"
    // merely begin like valid answers.
    const struct {
        std::string answer;
        int entry, box;
    } cases[] = {
        {"OK", 1, 1},
        {"D", 1, 1},
        {"D ", 1, 1},
        {"ERR 83886179 canceled", 3, 3},
        {"Declined", 3, 3},
        {"OKAY", 3, 3},
        {"", 3, 3},
        {"die", 3, 3},
        {"D " + digits, -1, 1},
        {"D " + std::string(2000, '1'), 3, 3},
    };
    for (const auto& [answer, entry, box] : cases) {
        SCOPED_TRACE(answer);
        const test::ScopedEnv environment("ANSWER", answer);
        char pin[33] = "before";
        EXPECT_EQ(PopUpPINDialog(nullptr, 0, pin), entry);
        EXPECT_STREQ(pin, "");
        EXPECT_EQ(MessageBox(nullptr, "text", "title", 0), box);
    }
    test::WriteFile(m_root / "libconf", "lib: /no/such/directory\n");
    char pin[33];
    EXPECT_EQ(PopUpPINDialog(nullptr, 0, pin), 3);
}

TEST_F(PinEntryProgram, ShowsOneButtonOrTwo) {
    const test::ScopedEnv answer("ANSWER", "OK");
    for (const int flags : {0, 1, 2, 4}) {
        EXPECT_EQ(MessageBox(nullptr, "text\nconfirm", "title", flags), 1);
        // Flags 1 and 4 share a bit with 5 and get two buttons; 2 & 5 is 0, so 2 gets one button
        // like 0.
        EXPECT_EQ(TakeLog(), std::string("setdesc text confirm\nsettitle title\nconfirm") +
                                 ((flags & 5) != 0 ? "\nend\n" : " --one-button\nend\n"));
    }
}

TEST_F(PinEntryProgram, KeepsToTheSizeOfTheBuffer) {
    const test::ScopedEnv answer("ANSWER", "pin");
    constexpr int kSize = sizeof kPin;
    // Size 0 forbids writing at all, so the signs stay; 1 and 18 leave an empty text, and 19 holds
    // the PIN with its zero.
    for (const int size : {0, 1, kSize - 1, kSize}) {
        char pin[] = "###################";
        static_assert(sizeof pin == kSize + 1);
        EXPECT_EQ(AskForCard(nullptr, pin, size), size == kSize ? 1 : -2);
        EXPECT_STREQ(pin, size == kSize ? kPin : size == 0 ? "###################" : "");
        EXPECT_EQ(pin[kSize - 1], size == kSize ? '\0' : '#');
    }
    EXPECT_EQ(TakeLog().substr(0, 70), "SETTITLE a  confirm\nSETIMAGE /dev/null\nSETPROMPT d \n"
                                       "setdesc b c\ngetpin");
}

TEST_F(PinEntryProgram, EndsWhenItIsCancelledOrTheCardHasGone) {
    const test::ScopedEnv answer("ANSWER", "wait");
    // Atomic, because the fake card service reads them outside the thread that changes them.
    std::atomic<DWORD> state{SCARD_STATE_PRESENT};
    std::atomic<long> result{SCARD_S_SUCCESS};
    test::g_scard.GetStatusChange = [&](SCARDCONTEXT, DWORD, SCARD_READERSTATE* reader, DWORD) {
        std::this_thread::sleep_for(10ms);
        EXPECT_STREQ(reader->szReader, "reader");
        const DWORD now = state;
        // A caller that passes no state yet matches nothing and is told the present one; one that
        // knows it already gets a timeout.
        const bool isSame = (reader->dwCurrentState & now) != 0;
        reader->dwEventState = now;
        return result != SCARD_S_SUCCESS ? result.load() : isSame ? SCARD_E_TIMEOUT : 0;
    };
    const struct {
        std::function<void()> event;
        int result;
    } cases[] = {
        {[] { CancelDialog(); }, 3},
        {[&] { result = SCARD_E_NO_SERVICE; }, 3},
        {[&] { state = SCARD_STATE_EMPTY; }, 4},
    };
    for (const auto& each : cases) {
        state = SCARD_STATE_PRESENT;
        result = SCARD_S_SUCCESS;
        // Removes the "waiting" of the case before, which WaitForWindow() would otherwise take for
        // the new window.
        TakeLog();
        char pin[33];
        auto entry = std::async(std::launch::async, [&] { return AskForCard("reader", pin, 33); });
        WaitForWindow();
        const auto start = std::chrono::steady_clock::now();
        each.event();
        EXPECT_EQ(entry.get(), each.result);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    }
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
}
