#include "DialogBridge/PinPad/Spe.h"

#include "FakePinPad.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <thread>

using namespace test;

namespace {

constexpr int kStartVerify = 1, kFinishVerify = 2, kStartModify = 3, kFinishModify = 4;
constexpr int kKeyPressed = 5, kDirectVerify = 6, kDirectModify = 7, kAbort = 0x0B;
constexpr int kPinLengths = 0x12;

const std::string kSteps = "010400000001020400000002030400000003040400000004050400000005";
const std::string kAborts = "0b040000000b";
const std::string kLengths = "120400000012";

const std::string kTwelve = "ffffffffffffffffffffffff"; // bytes, room for the longest PIN
const std::string kFour = "ffffffff";

std::string Message(const std::string& index, const std::string& language, std::string text) {
    const char length = static_cast<char>(text.size());
    return Hex("Vexaro Atrium Client") + Zeros(12) + index + language + Hex(length + text);
}

SpeVerifyPinTemplate Verify(const std::string& apdu, unsigned offset) {
    auto command = Command<SpeVerifyPinTemplate>(apdu);
    command.pinOffset = offset;
    return command;
}

SpeChangePinTemplate Change(const std::string& apdu, unsigned offset) {
    auto command = Command<SpeChangePinTemplate>(apdu);
    command.newPinOffset = offset;
    return command;
}

SpeReplacePinTemplate Replace(const std::string& apdu, unsigned oldOffset, unsigned newOffset) {
    auto command = Command<SpeReplacePinTemplate>(apdu);
    command.oldPinOffset = oldOffset;
    command.newPinOffset = newOffset;
    return command;
}

class SpeTest : public FakePinPad {
protected:
    int Attach() {
        int handle = -1;
        EXPECT_EQ(SpeAttach(1, &handle), 1);
        EXPECT_NE(handle, 0);
        m_sent.clear();
        return handle;
    }

    void SetTimeouts(const std::string& settings) { WriteFile(m_root / "p11mux/conf", settings); }

    const TempDir m_root;
    const ScopedEnv m_system{"VC_SYSTEM_PATH", m_root.Path()};
};

} // namespace

TEST_F(SpeTest, KnowsWhatTheReaderCanDo) {
    const std::string all = kDirect + kMessages;
    const struct {
        int line;
        std::string features;
        std::string model;
        std::string name;
        std::string display;
        std::string lengths;
        unsigned minLength; // 0: no PIN pad
        unsigned maxLength;
        int hasSteps;
        int hasAbort;
        std::size_t shown; // of a long text
    } cases[] = {
        {__LINE__, all, "", "Reader", "", "", 1, 8, 0, 0, 200},
        {__LINE__, kVerify + kMessages, "", "Reader", "", "", 0, 0, 0, 0, 0},
        {__LINE__, all + kSteps + kAborts, "", "Reader", "", "", 1, 8, 1, 1, 200},
        {__LINE__, all + kSteps.substr(12), "", "Reader", "", "", 1, 8, 0, 0, 200},
        {__LINE__, all, kMemoryModel, "Reader", "", "", 4, 8, 0, 0, 16},
        {__LINE__, all + kDisplay, kMemoryModel, "Reader", "14000100", "", 1, 16, 0, 0, 20},
        {__LINE__, all + kDisplay, "", "Reader", "2c010100", "", 1, 8, 0, 0, 200},
        {__LINE__, all, "", kXiSign, "", "", 1, 12, 0, 0, 200},
        {__LINE__, all, "", "Pellmar VexPC Pinpad", "", "", 1, 16, 0, 0, 200},
        {__LINE__, all, "", "Vexaro Terminal NRX77000 00", "", "", 1, 16, 0, 0, 200},
        {__LINE__, all, "", "Vexaro Terminal NRX7700", "", "", 1, 8, 0, 0, 200},
        {__LINE__, all + kLengths, "", "Reader", "",
         "0a020102"
         "060105"
         "07010a",
         5, 10, 0, 0, 200},
        {__LINE__, all + kLengths, "", "Reader", "",
         "06020500"
         "07010a",
         1, 10, 0, 0, 200},
        {__LINE__, all + kLengths, "", "Reader", "",
         "060105"
         "0701",
         5, 8, 0, 0, 200},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        SetReader(each.features, each.model);
        m_answers[0x11] = each.display;
        m_answers[kPinLengths] = each.lengths;
        m_name = each.name;
        EXPECT_EQ(SpeIsSpe(1), each.minLength != 0);
        if (each.minLength == 0) {
            int handle = -1;
            EXPECT_EQ(SpeAttach(1, &handle), 0);
            EXPECT_EQ(handle, 0);
            continue;
        }
        const int handle = Attach();
        SpeCapabilities found;
        EXPECT_EQ(SpeGetCapabilities(handle, &found), 1);
        EXPECT_EQ(found.minPinLength, each.minLength);
        EXPECT_EQ(found.maxPinLength, each.maxLength);
        EXPECT_EQ(found.hasDirectEntry, 1);
        EXPECT_EQ(found.hasStartFinishEntry, each.hasSteps);
        EXPECT_EQ(found.hasAbort, each.hasAbort);
        EXPECT_EQ(SpeLoadString(handle, 0, std::string(1000, 'x').c_str()), 1);
        EXPECT_EQ(m_sent.back(), Message("00", "0409", std::string(each.shown, 'x')));
        EXPECT_EQ(SpeDetach(handle), 1);
    }
}

TEST_F(SpeTest, HandsTheCommandToTheReader) {
    SetReader(kDirect + kSteps);
    for (int feature = kStartVerify; feature <= kDirectModify; ++feature)
        m_answers[feature] = "9000";
    const int handle = Attach();

    const auto verify = Verify("002000810d00" + kTwelve, 1);
    const std::string verified = "8a0c000c0402010409"
                                 "00000000"
                                 "12000000"
                                 "002000810d00" +
                                 kTwelve;
    const auto change = Change("0024018104" + kFour, 3);
    const std::string changed = "820c0000030c040102020409"
                                "010200"
                                "000000"
                                "09000000"
                                "0024018104" +
                                kFour;
    const auto replace = Replace("0024008108" + kFour + kFour, 0, 4);
    const std::string replaced = "820c0000040c040302030409"
                                 "000102"
                                 "000000"
                                 "0d000000"
                                 "0024008108" +
                                 kFour + kFour;
    const auto replaceKnown = Replace("0024008108"
                                      "31323334" +
                                          kFour,
                                      0, 4);
    const std::string replacedKnown = "820c0000040c040102020409"
                                      "010200"
                                      "000000"
                                      "0d000000"
                                      "0024008108"
                                      "31323334" +
                                      kFour;
    const auto longest = Replace("00240081fa" + Zeros(250), 1, 249);
    const std::string replacedLongest = "820c0001f90c040302030409"
                                        "000102"
                                        "000000"
                                        "ff000000"
                                        "00240081fa" +
                                        Zeros(250);

    const auto expectEntry = [&](const std::string& structure, int direct, int start, int finish,
                                 auto enter, auto begin, const auto& command) {
        int sw = 0;
        m_sent.clear();
        EXPECT_EQ(enter(handle, &command, &sw), 1);
        EXPECT_EQ(sw, 0x9000);
        EXPECT_EQ(m_lastCode, DWORD(direct));
        EXPECT_EQ(begin(handle, &command), 1);
        EXPECT_EQ(m_lastCode, DWORD(start));
        EXPECT_EQ(SpeFinish(handle, &sw), 1);
        EXPECT_EQ(m_lastCode, DWORD(finish));
        EXPECT_EQ(m_sent, (std::vector<std::string>{structure, structure, ""}));
    };
    const struct {
        const char* settings;
        std::string timeouts;
    } cases[] = {
        {nullptr, "0000"},
        {"Timeout1: 30\n", "1e00"},
        {"Timeout1: 300\nTimeout2: 15\n", "2c0f"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.timeouts);
        if (each.settings)
            SetTimeouts(each.settings);
        expectEntry(each.timeouts + verified, kDirectVerify, kStartVerify, kFinishVerify,
                    SpeDirectVerifyPin, SpeStartVerifyPin, verify);
        expectEntry(each.timeouts + changed, kDirectModify, kStartModify, kFinishModify,
                    SpeDirectChangePin, SpeStartChangePin, change);
        for (const auto& [command, structure] : {std::pair(&replace, &replaced),
                                                 {&replaceKnown, &replacedKnown},
                                                 {&longest, &replacedLongest}})
            expectEntry(each.timeouts + *structure, kDirectModify, kStartModify, kFinishModify,
                        SpeDirectReplacePin, SpeStartReplacePin, *command);
    }
}

TEST_F(SpeTest, RefusesPinsOutsideTheCommand) {
    m_answers[kDirectVerify] = m_answers[kDirectModify] = "9000";
    const int handle = Attach();
    int sw = 1;
    for (const auto& command :
         {Verify("002000810c" + kTwelve, 1), Verify("0020008120" + kTwelve, 16),
          Verify("00200081fb", 0), Verify("00200081ff", 0), Verify("002000810c", 0xFFFFFFFF)})
        EXPECT_EQ(SpeDirectVerifyPin(handle, &command, &sw), 0);
    for (const auto& command :
         {Change("0024018104", 4), Change("00240181fb", 0), Change("0024018104", 0xFFFFFFFF)})
        EXPECT_EQ(SpeDirectChangePin(handle, &command, &sw), 0);
    for (const auto& command : {Replace("0024008108", 0, 8), Replace("0024008108", 8, 0),
                                Replace("00240081ff", 0, 254), Replace("0024008108", 1u << 31, 0)})
        EXPECT_EQ(SpeDirectReplacePin(handle, &command, &sw), 0);
    EXPECT_EQ(sw, 1);
    EXPECT_TRUE(m_sent.empty());
}

TEST_F(SpeTest, AsksForAPinOnceAndTellsHowItEnded) {
    const struct {
        int line;
        std::string name;
        LONG failure;
        std::string answer;
        LONG cardStatus;
        int verified; // -1: no status word
        int changed;
        LONG lastStatus;
    } cases[] = {
        {__LINE__, "Reader", 0, "01029000", kReset, 0x9000, 0x9000, 0},
        {__LINE__, "Reader", 0, "6402", 0, 0x6B80, 0x6402, 0},
        {__LINE__, "Reader", 0, "90", kReset, -1, -1, 0},
        {__LINE__, "Reader", 0, "", 0, -1, -1, 0},
        {__LINE__, "Reader", kBroken, "9000", kReset, -1, -1, kReset},
        {__LINE__, "Reader", -1, "9000", 0, -1, -1, 0},
        {__LINE__, kXiSign, -1, "9000", 0, 0x6400, 0x6400, 0},
    };
    const auto verify = Verify("002000810c" + kTwelve, 0);
    const auto change = Change("0024018104" + kFour, 0);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        SetReader(kDirect + kSteps);
        m_name = each.name;
        m_status = 0;
        const int handle = Attach();
        for (int feature = kStartVerify; feature <= kDirectModify; ++feature)
            m_answers[feature] = each.answer;
        m_status = each.cardStatus;
        m_failure = each.failure;
        const auto expect = [&](int expected, auto enter) {
            int sw = 0;
            m_failures = each.failure != 0;
            EXPECT_EQ(enter(&sw), 1);
            EXPECT_EQ(sw, expected);
            long status = 1;
            EXPECT_EQ(SpeGetSCardStatus(handle, &status), 1);
            EXPECT_EQ(status, each.lastStatus);
        };
        const auto finish = [&](int* sw) { return SpeFinish(handle, sw); };
        expect(each.verified & 0xFFFF,
               [&](int* sw) { return SpeDirectVerifyPin(handle, &verify, sw); });
        expect(each.changed & 0xFFFF,
               [&](int* sw) { return SpeDirectChangePin(handle, &change, sw); });
        EXPECT_EQ(SpeStartVerifyPin(handle, &verify), 1);
        expect(each.verified, finish);
        EXPECT_EQ(SpeStartChangePin(handle, &change), 1);
        expect(each.changed, finish);
        EXPECT_EQ(m_sent.size(), 6U);
        EXPECT_EQ(m_reconnects, 0);
    }
}

TEST_F(SpeTest, FollowsAnEntryInSteps) {
    const auto verify = Verify("002000810c" + kTwelve, 0);
    int value = 7;
    const int simple = Attach();
    EXPECT_EQ(SpeStartVerifyPin(simple, &verify), 0);
    EXPECT_EQ(SpeGetKeyPressed(simple, &value), 0);
    EXPECT_EQ(SpeAbort(simple, &value), 0);
    EXPECT_TRUE(m_sent.empty());

    SetReader(kDirect + kSteps + kAborts);
    m_answers[kStartVerify] = "";
    m_answers[kFinishVerify] = "6401";
    m_answers[kAbort] = "9000";
    const int handle = Attach();
    EXPECT_EQ(SpeFinish(handle, &value), 0);
    EXPECT_EQ(value, 7);
    EXPECT_EQ(SpeGetKeyPressed(handle, &value), 1);
    EXPECT_EQ(value, 0);
    EXPECT_TRUE(m_sent.empty());

    EXPECT_EQ(SpeStartVerifyPin(handle, &verify), 1);
    EXPECT_EQ(SpeGetKeyPressed(handle, &value), 0);
    m_answers[kKeyPressed] = "";
    EXPECT_EQ(SpeGetKeyPressed(handle, &value), 0);
    m_answers[kKeyPressed] = "002b";
    EXPECT_EQ(SpeGetKeyPressed(handle, &value), 1);
    EXPECT_EQ(value, 0x2B);
    EXPECT_EQ(SpeAbort(handle, &value), 1);
    EXPECT_EQ(value, 0x9000);
    EXPECT_EQ(SpeFinish(handle, &value), 1);
    EXPECT_EQ(value, 0x6401);
    EXPECT_EQ(SpeFinish(handle, &value), 0);

    EXPECT_EQ(SpeStartVerifyPin(handle, &verify), 1);
    m_failures = 1;
    EXPECT_EQ(SpeStartVerifyPin(handle, &verify), 0);
    EXPECT_EQ(SpeFinish(handle, &value), 0);
}

TEST_F(SpeTest, LoadsTextsAsTheReaderKeepsThem) {
    const int ordinary = Attach();
    SetReader(kDirect, kMemoryModel);
    const int withMemory = Attach();
    SetReader(kDirect);
    const int without = Attach();
    EXPECT_EQ(SpeSetLocale(without, 0x0C07), 1);

    const struct {
        int line;
        int handle;
        int index;
        std::string text;
        std::string sent; // empty: refused
    } cases[] = {
        {__LINE__, ordinary, 0, "zero", Message("00", "0c07", "zero")},
        {__LINE__, ordinary, 254, "last", Message("fe", "0c07", "last")},
        {__LINE__, ordinary, 255, "too many", ""},
        {__LINE__, ordinary, -1, "none", ""},
        {__LINE__, ordinary, 1, "", ""},
        {__LINE__, withMemory, 0, "zero", "b2a002" + Hex("zero            ")},
        {__LINE__, withMemory, 9, "a text of 18 chars", "b2a092" + Hex("a text of 18 cha")},
        {__LINE__, withMemory, 10, "too many", ""},
        {__LINE__, withMemory, -1, "none", ""},
        {__LINE__, without, 0, "zero", ""},
    };
    SetReader(kMessages);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        m_sent.clear();
        EXPECT_EQ(SpeLoadString(each.handle, each.index, each.text.c_str()), !each.sent.empty());
        EXPECT_EQ(m_sent, std::vector<std::string>(each.sent.empty() ? 0 : 1, each.sent));
    }

    m_failures = 1;
    m_status = kReset;
    EXPECT_EQ(SpeLoadString(ordinary, 0, "after a reset"), 1);
    EXPECT_EQ(m_reconnects, 1);
}

TEST_F(SpeTest, LetsARunningEntryEndAfterItsHandle) {
    m_answers[kDirectVerify] = "9000";
    const int handle = Attach();
    const int other = Attach();
    int detached = 0;
    const auto answer = g_scard.Control;
    g_scard.Control = [&](SCARDHANDLE card, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                          DWORD outLength, DWORD* returned) {
        std::thread([&] {
            detached = SpeDetach(handle);
            SpeCapabilities capabilities;
            EXPECT_EQ(SpeGetCapabilities(other, &capabilities), 1);
        }).join();
        return answer(card, code, in, length, out, outLength, returned);
    };
    const auto verify = Verify("002000810c" + kTwelve, 0);
    int sw = 0;
    EXPECT_EQ(SpeDirectVerifyPin(handle, &verify, &sw), 1);
    EXPECT_EQ(sw, 0x9000);
    EXPECT_EQ(detached, 1);
    EXPECT_EQ(SpeDirectVerifyPin(handle, &verify, &sw), 0);
    EXPECT_EQ(SpeDetach(handle), 0);
}

TEST_F(SpeTest, WorksInAProcessForkedDuringACall) {
    const int handle = Attach();
    std::atomic<bool> isDone = false;
    std::thread calls([&] {
        long status;
        while (!isDone)
            SpeGetSCardStatus(handle, &status);
    });
    for (int i = 0; i < 100; ++i) {
        ChildProcess child([&](const ChildProcess::Parent&) {
            alarm(10);
            return SpeDetach(handle);
        });
        const int result = child.Join();
        EXPECT_EQ(result, 1);
        if (result != 1)
            break;
    }
    isDone = true;
    calls.join();
}

TEST_F(SpeTest, DoesNothingWithoutItsPointersOrAfterTheEnd) {
    SetReader(kDirect + kMessages + kSteps + kAborts);
    for (int feature = kStartVerify; feature <= kDirectModify; ++feature)
        m_answers[feature] = "9000";
    const int handle = Attach();
    const auto verify = Verify("002000810c" + kTwelve, 0);
    EXPECT_EQ(SpeStartVerifyPin(handle, &verify), 1);
    m_sent.clear();
    int value = 7;
    EXPECT_EQ(SpeAttach(1, nullptr), 0);
    EXPECT_EQ(SpeGetSCardStatus(handle, nullptr), 0);
    EXPECT_EQ(SpeGetCapabilities(handle, nullptr), 0);
    EXPECT_EQ(SpeLoadString(handle, 0, nullptr), 0);
    EXPECT_EQ(SpeDirectVerifyPin(handle, &verify, nullptr), 0);
    EXPECT_EQ(SpeDirectVerifyPin(handle, nullptr, &value), 0);
    EXPECT_EQ(SpeStartVerifyPin(handle, nullptr), 0);
    EXPECT_EQ(SpeGetKeyPressed(handle, nullptr), 0);
    EXPECT_EQ(SpeFinish(handle, nullptr), 0);
    EXPECT_EQ(SpeAbort(handle, nullptr), 0);
    EXPECT_TRUE(m_sent.empty());

    _init();
    EXPECT_EQ(SpeFinish(handle, &value), 1);
    _fini();
    m_sent.clear();
    value = 7;
    EXPECT_EQ(SpeAttach(1, &value), 0);
    EXPECT_EQ(SpeIsSpe(1), 0);
    EXPECT_EQ(SpeSetLocale(handle, 0x0409), 0);
    EXPECT_EQ(SpeDirectVerifyPin(handle, &verify, &value), 0);
    EXPECT_EQ(SpeDetach(handle), 0);
    EXPECT_EQ(value, 7);
    EXPECT_TRUE(m_sent.empty());
}
