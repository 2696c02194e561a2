/*
 * Opens dialogs through the BioDlg functions with the BioPrompter that PATH finds first.
 * BIO_ANSWERS tells that program what to answer, and BIO_LOG names the file where it writes what
 * it got, so both must be set before the dialog opens. Caller receives the callbacks and keeps
 * their results, while BigEndian, Name, ExampleRecord and RecordMessage build the expected bytes
 * apart from the library. Several tests end with a waitpid that must find no child left.
 */
#include "DialogBridge/Biometry/BioDialog.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <future>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

// The handle that the tests expect for the open dialog, for code that has no Caller at hand. With
// 2, which isn't open, the functions must return 0.
constexpr int kOpen = 1;

// Four bytes for each number, highest first: 618 becomes 0, 0, 2, 106.
std::string BigEndian(std::vector<unsigned> numbers) {
    std::string bytes;
    for (const unsigned number : numbers) {
        for (int shift = 24; shift >= 0; shift -= 8)
            bytes += static_cast<char>(number >> shift);
    }
    return bytes;
}

// The name may have 30 characters at most, as the difference would wrap around below zero.
std::string Name(const std::string& name) {
    return name + std::string(30 - name.size(), '\0');
}

// Every field has a value of its own.
BIODLG_DATA ExampleData() {
    BIODLG_DATA data = {};
    // Both are set, but the tests expect the two arguments of PopUp in the record, so flags merely
    // copied from here would be noticed.
    data.flags[0] = data.flags[1] = 1;
    data.title = 101;
    data.instruction = 102;
    data.fingerName = 103;
    data.warning = 104;
    data.parameters[0] = 105;
    data.parameters[1] = 106;
    data.parameters[2] = 107;
    data.pinLabel = 108;
    data.pinState = 109;
    data.combination = 110;
    data.unitCount = 2;
    data.selectedUnit = 1;
    std::strcpy(data.unitNames[0], "reader");
    std::memset(data.unitNames[1], 'n', sizeof data.unitNames[1]); // no room for a zero
    data.selectedFinger = 3;
    for (unsigned i = 0; i < 10; ++i)
        data.fingers[i] = {200 + i, 300 + i};
    data.lastParameter = 111;
    return data;
}

std::string ExampleRecord(const std::string& flags, unsigned finger = 3) {
    std::string record = BigEndian({101}) + flags +
                         BigEndian({102, 103, 104, 105, 106, 107, 108, 109, 110, 2, 1}) +
                         Name("reader") + Name(std::string(29, 'n'));
    // So far there are 4 + 2 + 44 + 60 = 110 bytes; zeros fill the space up to 530. The finger,
    // ten pairs and the last number add 88, which gives the 618 of RecordMessage.
    record.resize(530);
    record += BigEndian({finger});
    // The pairs leave in the opposite order to the structure: {200, 300} is sent as 300, 200.
    for (unsigned i = 0; i < 10; ++i)
        record += BigEndian({300 + i, 200 + i});
    return record + BigEndian({111});
}

// As the program gets it, with the zero that fills its last block.
std::string RecordMessage(char type, const std::string& record) {
    // 1 + 4 + 618 + 1 = 624 bytes, which is 78 whole blocks.
    return type + BigEndian({618}) + record + '\0';
}

// A caller that does in its callbacks what real ones do.
struct Caller {
    BIODLG_DATA data = ExampleData();
    int handle = 0;
    std::string pin;
    int updated = -1;
    int unitInCallback = 0;
    // Can be set once only; a second OnExit would throw in set_value.
    std::promise<int> exit;

    bool PopUp(bool showUnitChoice = false, bool showCancel = true) {
        return BioDlgPopUp(&data, OnPin, OnUnit, OnFinger, nullptr, OnExit, this, &handle,
                           showUnitChoice, showCancel);
    }
    // Good for one call per Caller, since a promise gives out its future once.
    int WaitForExit() { return exit.get_future().get(); }

private:
    static Caller& From(void* context) { return *static_cast<Caller*>(context); }
    static int OnPin(void* context, char* text, int length) {
        From(context).pin = text;
        return length;
    }
    static void OnUnit(void* context, int) {
        // Asks the library from within its own callback, which would hang if a lock needed here
        // were held during the call.
        GetSelectedBioUnit(kOpen, &From(context).unitInCallback);
    }
    static int OnFinger(void* context, int finger) {
        Caller& caller = From(context);
        caller.data.selectedFinger = static_cast<unsigned>(finger);
        // Sends a second record from the callback, with the finger just chosen. The data also
        // carries selectedUnit 1, which replaces the user's choice of unit.
        return caller.updated = BioDlgUpdate(caller.handle, &caller.data);
    }
    static void OnExit(void* context, int code) { From(context).exit.set_value(code); }
};

class BioDialog : public testing::Test {
protected:
    std::string Log() const { return test::ReadFile(m_directory / "log"); }

    // Has to come before the two settings, which are made from its path.
    const test::TempDir m_directory;
    const test::ScopedEnv m_log{"BIO_LOG", m_directory / "log"};
    const test::ScopedEnv m_path{"PATH", BIO_PROMPTER_DIRECTORY ":/usr/bin:/bin"};
};

} // namespace

// The unknown type 9 and the 6 with one byte instead of four must not end the dialog: the exit
// code has to be that of the last answer. Each number repeats one byte, so it reads the same in
// either byte order.
TEST_F(BioDialog, AsksAndTellsWhatTheUserChose) {
    // Numbers are four characters: "\7" and zeros can't stand in a setting.
    const test::ScopedEnv answers("BIO_ANSWERS",
                                  "9:???? 6:? 3:1234 4:\1\1\1\1 5:\2\2\2\2 6:\3\3\3\3");
    constexpr int kFinger = 0x02020202;
    Caller caller;
    ASSERT_TRUE(caller.PopUp());
    EXPECT_FALSE(Caller().PopUp());
    EXPECT_EQ(caller.WaitForExit(), 0x03030303);
    EXPECT_EQ(caller.pin, "1234");
    EXPECT_EQ(caller.unitInCallback, 0x01010101);
    EXPECT_EQ(caller.updated, 1);

    int value = -1;
    EXPECT_EQ(BioDlgGetSelectedFinger(2, &value) + GetSelectedBioUnit(2, &value), 0);
    EXPECT_EQ(BioDlgUpdate(2, &caller.data) + BioDlgClose(2, 4), 0);
    // The calls with a wrong handle have left it untouched.
    EXPECT_EQ(value, -1);
    EXPECT_EQ(BioDlgGetSelectedFinger(caller.handle, &value), 1);
    EXPECT_EQ(value, kFinger);
    EXPECT_EQ(GetSelectedBioUnit(caller.handle, &value), 1);
    EXPECT_EQ(value, 1); // of the update

    EXPECT_EQ(BioDlgClose(caller.handle, 4), 1);
    EXPECT_EQ(BioDlgClose(caller.handle, 4), 0);
    EXPECT_EQ(BioDlgGetSelectedFinger(caller.handle, &value), 0);
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
    // The update crossed the last answer, so a peer with one chaining value loses its first block.
    const std::string log = Log();
    const std::string init = RecordMessage(0, ExampleRecord(std::string("\0\1", 2)));
    EXPECT_EQ(log.substr(0, init.size()), init);
    // A wrong chaining value spoils only the first block in CBC, as later blocks depend on the
    // ciphertext before them. So the comparison skips 8 bytes and covers the other 616.
    EXPECT_EQ(log.substr(init.size() + 8, init.size() - 8),
              RecordMessage(1, ExampleRecord(std::string("\0\1", 2), kFinger)).substr(8));
}

TEST_F(BioDialog, TellsTheProgramToCloseUnlessTheUserDid) {
    for (const int code : {4, 2}) {
        SCOPED_TRACE(code);
        Caller caller;
        ASSERT_TRUE(caller.PopUp(true, false));
        EXPECT_EQ(BioDlgClose(caller.handle, code), 1);
        const std::string init = RecordMessage(0, ExampleRecord(std::string("\1\0", 2)));
        // The length is big-endian, but the code in the payload has its lowest byte first. Type,
        // length and code make 9 bytes, hence the seven zeros of padding below.
        const std::string close = '\2' + BigEndian({4}) + std::string("\4\0\0\0", 4);
        EXPECT_EQ(Log(), code == 2 ? init : init + close + std::string(7, '\0'));
    }
}

TEST_F(BioDialog, StopsAProgramThatHangs) {
    const test::ScopedEnv answers("BIO_ANSWERS", "hang");
    Caller caller;
    ASSERT_TRUE(caller.PopUp());
    EXPECT_EQ(BioDlgClose(caller.handle, 4), 1);
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
}

TEST_F(BioDialog, CanBeClosedByAnyThread) {
    // Enough answers to keep callbacks coming while the threads close the dialog.
    std::string fingers;
    for (int i = 0; i < 50; ++i)
        fingers += "5:\2\2\2\2 ";
    const test::ScopedEnv answers("BIO_ANSWERS", fingers);
    for (int round = 0; round < 5; ++round) {
        Caller caller; // gone when a callback comes too late
        ASSERT_TRUE(caller.PopUp());
        std::atomic<int> closed{0};
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; ++i)
            threads.emplace_back([&] {
                int finger = 0;
                // Whether the dialog is still open here depends on the other threads, so the
                // result isn't checked.
                BioDlgGetSelectedFinger(kOpen, &finger);
                closed += BioDlgClose(kOpen, 4);
            });
        for (std::thread& thread : threads)
            thread.join();
        // Just one of the three calls may report that it closed the dialog.
        EXPECT_EQ(closed, 1);
    }
}

TEST_F(BioDialog, CanBeClosedByItsCallbackButNotByAForkedProcess) {
    const test::ScopedEnv answers("BIO_ANSWERS", "6:\3\3\3\3");
    BIODLG_DATA data = {};
    std::promise<int> closed;
    int handle = 0;
    const auto close = [](void* context, int) {
        test::ChildProcess forked(
            [](const test::ChildProcess::Parent&) { return BioDlgClose(kOpen, 4); });
        // The tens tell what the forked process got and the units what the callback itself got: 1
        // is right, while 11 would mean that both had closed it.
        const int result = forked.Join() * 10 + BioDlgClose(kOpen, 4);
        static_cast<std::promise<int>*>(context)->set_value(result);
    };
    ASSERT_TRUE(BioDlgPopUp(&data, nullptr, nullptr, nullptr, nullptr, close, &closed, &handle,
                            false, false));
    EXPECT_EQ(closed.get_future().get(), 1);
    EXPECT_EQ(BioDlgUpdate(kOpen, &data), 0);
}

TEST_F(BioDialog, OpensInAProcessForkedWhileItOpens) {
    const test::ScopedEnv answers("BIO_ANSWERS", "late");
    Caller caller;
    auto isOpen = std::async(std::launch::async, [&] { return caller.PopUp(); });
    // The log shows that the program runs while PopUp may still be waiting in the other thread.
    // The process forked now copies the library in the middle of opening, including any lock held,
    // and must still be able to open its own dialog.
    EXPECT_TRUE(test::Becomes([this] { return std::filesystem::exists(m_directory / "log"); }));
    test::ChildProcess forked([](const test::ChildProcess::Parent&) {
        Caller own;
        return own.PopUp() ? BioDlgClose(own.handle, 4) : 0;
    });
    EXPECT_EQ(forked.Join(), 1);
    EXPECT_TRUE(isOpen.get());
    EXPECT_EQ(BioDlgClose(caller.handle, 4), 1);
}

TEST_F(BioDialog, FailsAtOnceWithoutTheProgram) {
    const auto start = std::chrono::steady_clock::now();
    {
        const test::ScopedEnv answers("BIO_ANSWERS", "none");
        EXPECT_FALSE(Caller().PopUp());
    }
    const test::ScopedEnv nowhere("PATH", m_directory.Path());
    testing::internal::CaptureStderr();
    EXPECT_FALSE(Caller().PopUp());
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "SYS_Spawn error in execvp starting BioPrompter\n");
    EXPECT_EQ(BioModelessMsg(VC::BioNoSensor), -1);
    // One limit for all the failures above, so none of them may sit out a long wait.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_F(BioDialog, ShowsWarningsWithoutWaiting) {
    const int pid = BioModelessMsg(VC::BioNoSensor);
    ASSERT_GT(pid, 0);
    // The caller collects this process itself; once it has ended, the log is complete.
    EXPECT_EQ(waitpid(pid, nullptr, 0), pid);
    EXPECT_EQ(Log(), "BioPrompter\nempty\n8059\n");
}
