// One card session for many processes, and what disturbs it.
#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <winscard.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

using namespace test;

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;

// The tests read this file as 800 bytes, and compare them with Part(), which takes them from the
// model card.
constexpr char kFile[] = "50154401";
// Holds 01 02 03 04 05 at first. It is read and written here at security level 2.
constexpr char kChannelFile[] = "50154403";
constexpr uid_t kNobody = 65534;

// Asks for the PIN's status without sending the PIN, so a true answer means that it was already
// verified. Verify() would itself bring that about.
bool IsVerified(CardUnit& unit) {
    ResponseApdu response;
    unit.IsVerified_(KestrelCard::kPin, response);
    return response.GetSw() == 0x9000;
}

// Reads from whatever file is selected, so it shows whether a selection has survived. A bad status
// becomes a std::runtime_error, which can't pass for the SCardCommException that some tests
// expect.
Bytes ReadHere(CardUnit& unit, int offset, int length) {
    ResponseApdu response;
    unit.ReadBinary(offset, length, response);
    if (response.GetSw() != 0x9000)
        throw std::runtime_error("The card answers " + response.ToString());
    const ByteVector data = response.GetData();
    return {data.begin(), data.end()};
}

// Leaves the file selected, and a later ReadHere() can go on in it.
Bytes Read(CardUnit& unit, const char* path, int offset, int length) {
    ResponseApdu response;
    unit.SelectFileByPathFromRoot(ByteVector(path), response);
    return ReadHere(unit, offset, length);
}

// Gives back the status word, while failures of the connection come out as exceptions; the tests
// check the two separately.
int Verify(CardUnit& unit) {
    ResponseApdu response;
    unit.Verify(KestrelCard::kPin, ByteVector("31323334"), response);
    return response.GetSw();
}

// What a program does with a card that doesn't know of the others.
void InAnotherProcess(const std::function<void(SCU::PCSCWrapper&)>& use, uid_t user = 0) {
    // Uses the bare wrapper instead of a CardUnit, so the units learn of what happens here only
    // from the card or the service. The access is shared because the units stay connected
    // meanwhile.
    ChildProcess other(
        [&](const auto&) {
            SCU::PCSCWrapperMicrosoft card;
            card.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
            use(card);
            return 0;
        },
        user);
    // A fatal assertion returns from this helper only, and the calling test goes on.
    ASSERT_EQ(other.Join(), 0);
}

// The reset has to come from another connection: PC/SC reports it to the others, so the unit meets
// a reset that it didn't cause.
void ResetCard() {
    InAnotherProcess([](SCU::PCSCWrapper& card) { card.WarmReset(); });
}

// Has a file at the same path and of the same length as the first card, but filled with 0x77.
// Reading from the wrong card therefore succeeds and shows in the content.
std::shared_ptr<KestrelCard> AnotherCard() {
    auto card = KestrelCard::Issued();
    card->SetSerialNumber(FromHex("1112131415161718"));
    card->SetChipNumber(FromHex("6123 1a1b1c1d 4217"));
    card->AddFile(kFile, Bytes(800, 0x77));
    return card;
}

// One that the caller has made, and gives to a unit.
struct CallersConnection {
    // Fatal assertions return from the function and can't be used in a constructor, hence
    // EXPECT_EQ.
    CallersConnection() {
        EXPECT_EQ(SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context), 0);
        EXPECT_EQ(SCardConnect(context, PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1,
                               &card, &protocol),
                  0);
    }
    // Doesn't disconnect the card itself, since a unit that was made the owner may have closed the
    // handle already. What is still open goes with the context.
    ~CallersConnection() { SCardReleaseContext(context); }
    // A copy would release the same context a second time.
    CallersConnection(const CallersConnection&) = delete;
    CallersConnection& operator=(const CallersConnection&) = delete;

    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
    DWORD protocol = 0;
};

// Gets no answer when it asks who the card is.
class DeafUnit : public CardUnit {
public:
    // Switched by the test between two commands, so that one unit meets both the silence and the
    // answer.
    bool isDeaf = false;

protected:
    void InternalReadCardIdentifier(ByteVector& identifier, bool reselect) override {
        if (isDeaf)
            throw SCU::PCSCException(SCARD_F_COMM_ERROR);
        CardUnit::InternalReadCardIdentifier(identifier, reselect);
    }
};

// The tests use m_unit as already open, and a connection count of 1 stands for it alone.
class UnitSessionTest : public CardUnitTest {
protected:
    // Takes the content at the time of the call, so it follows writes to the card. The range isn't
    // checked: offset + length must stay within the file.
    Bytes Part(int offset, int length) const {
        const Bytes content = m_card->File(kFile);
        return {content.begin() + offset, content.begin() + offset + length};
    }

    // Whatever else has the card, its log shows no PIN that came to another applet.
    void ExpectPinsInTheirApplet() const {
        // Without this, a log that has no PIN command would pass the loop below. Only commands in
        // the clear are looked at; those in a channel begin with 0c20.
        EXPECT_GT(Count("0020"), 0);
        for (const auto& line : m_inserted.Log()) {
            // The search that is tied to position 0 asks whether the line starts with 0020. Such a
            // line counts as refused if it has no 9000 status.
            const bool isRefused = line.rfind("0020", 0) == 0 && line.rfind(" 9000") == line.npos;
            EXPECT_FALSE(isRefused) << line;
        }
    }

    // A program beside the test: opens the card, and uses it whenever it is told to.
    std::unique_ptr<ChildProcess> Neighbour(const std::function<bool(CardUnit&)>& use) const {
        // The callback is copied and runs in the child, so what it changes there doesn't reach the
        // test. Its result becomes the exit code, which Join() gives: 0 for true, 1 for false.
        auto process = std::make_unique<ChildProcess>([use](const auto& parent) {
            CardUnit unit;
            OpenUnit(unit);
            parent.Report('o');
            parent.Wait();
            return use(unit) ? 0 : 1;
        });
        // Returns only when the child's unit is open, so that callers can rely on its connection
        // being counted.
        EXPECT_EQ(process->Next(), 'o');
        return process;
    }
};

} // namespace

TEST_F(UnitSessionTest, StatesAddUpUntilAnAppletIsSelected) {
    using namespace SCU;
    // Selecting takes away just bit 0x04: 0x1F becomes 0x1B, and the update bits 0x18 stay.
    // Authentication adds that bit, 0x03 to 0x07, and the two update states add 0x18, 0x01 to
    // 0x19. Disconnecting leaves nothing.
    const struct {
        SCUState before;
        SCUState set;
        SCUState after;
    } kCases[] = {
        {0x1F, State_Selected, 0x1B},
        {0x03, State_Authenticated, 0x07},
        {0x01, State_LastUpdateVerified | State_LastUpdateIncremented, 0x19},
        {0x1F, State_Disconnected, 0x00},
    };
    for (const auto& step : kCases) {
        // Goes straight to the context, because SetState_() would combine the value with what the
        // previous case left.
        m_unit.GetContext().SetState(step.before);
        m_unit.SetState_(step.set);
        EXPECT_EQ(m_unit.GetState_(), step.after) << step.before;
    }
    // The state is 0 by now. Asking for no bits must not count as active, though a plain
    // comparison of masked bits would say so.
    EXPECT_FALSE(m_unit.IsStateActive_(0));
}

TEST_F(UnitSessionTest, ResetBetweenTwoCommandsIsInvisible) {
    // What the first step leaves behind, such as a selected file or a channel, the second relies
    // on without setting it up again. The cases share one unit and run in order, so the level 2 of
    // the channel case lasts until the next one sets 0.
    const struct {
        const char* name;
        std::function<void()> before;
        std::function<void()> after;
    } kCases[] = {
        {"reading a file", [&] { EXPECT_EQ(Read(m_unit, kFile, 0, 100), Part(0, 100)); },
         [&] { EXPECT_EQ(ReadHere(m_unit, 100, 700), Part(100, 700)); }},
        {"writing a file",
         [&] {
             ResponseApdu response;
             m_unit.SelectFileByPathFromRoot(ByteVector(kFile), response);
             m_unit.UpdateBinary(300, ByteVector("AABB"), response);
             EXPECT_EQ(response.GetSw(), 0x9000);
         },
         [&] {
             ResponseApdu response;
             m_unit.UpdateBinary(302, ByteVector("CCDD"), response);
             EXPECT_EQ(response.GetSw(), 0x9000);
             // AABB was written before the reset and CCDD after it. Finding both side by side
             // shows that the second write went to the same file.
             EXPECT_EQ(Part(300, 4), FromHex("aabbccdd"));
         }},
        {"with an open channel",
         [&] {
             m_unit.SetSecurityLevel(2);
             EXPECT_EQ(Read(m_unit, kChannelFile, 0, 2), FromHex("0102"));
         },
         [&] {
             ResponseApdu response;
             m_unit.UpdateBinary(0, ByteVector("0908"), response);
             EXPECT_EQ(response.GetSw(), 0x9000);
             EXPECT_EQ(m_card->File(kChannelFile), FromHex("0908030405"));
         }},
        {"before a PIN", [&] { m_unit.SetSecurityLevel(0); },
         [&] { EXPECT_EQ(Verify(m_unit), 0x9000); }},
        {"asking for the status", [] {},
         [&] {
             SCU::PCSCWrapper::PCSCStatus status;
             // The reset is told once: the first query reports it and the second doesn't.
             bool hasBeenReset = false;
             m_unit.GetCardStatus_(status, hasBeenReset);
             EXPECT_TRUE(hasBeenReset);
             m_unit.GetCardStatus_(status, hasBeenReset);
             EXPECT_FALSE(hasBeenReset);
         }},
    };
    for (const auto& step : kCases) {
        SCOPED_TRACE(step.name);
        step.before();
        ResetCard();
        EXPECT_NO_THROW(step.after());
        // Recovering must not count the same unit twice.
        EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
    }
    ExpectPinsInTheirApplet();
}

TEST_F(UnitSessionTest, AnotherCardIsAnErrorUntilOpen) {
    const struct {
        const char* name;
        bool isOpenedByAnother;
        bool isResetAgain; // which is what the service tells then, instead of the removal
    } kCases[] = {
        {"nobody noticed", false, false},
        {"another process has opened it", true, false},
        {"it was reset, too", false, true},
        {"both", true, true},
    };
    // Takes out the fixture's card, since each round below puts in its own.
    m_inserted.Pull();
    for (const auto& step : kCases) {
        SCOPED_TRACE(step.name);
        // The card is in the reader for as long as this object lives, so reset() pulls it and
        // emplace() inserts the next.
        std::optional<InsertedCard> inserted(m_card);
        OpenUnit(m_unit);
        ASSERT_EQ(Read(m_unit, kFile, 0, 800), Part(0, 800));
        inserted.reset();
        inserted.emplace(AnotherCard());
        std::unique_ptr<ChildProcess> neighbour;
        // Opens after the exchange, so the new card already has a session when m_unit, which still
        // expects the old card, sends its next command.
        if (step.isOpenedByAnother)
            neighbour = Neighbour([](CardUnit& unit) { return Verify(unit) == 0x9000; });
        if (step.isResetAgain)
            ResetCard();
        EXPECT_THROW(ReadHere(m_unit, 0, 100), SCU::SCardCommException);
        EXPECT_THROW(Verify(m_unit), SCU::SCardCommException);
        // Reconnecting doesn't throw, but it doesn't make the unit accept the other card either.
        // Only opening does that, as the next checks show.
        m_unit.Reconnect();
        EXPECT_THROW(Verify(m_unit), SCU::SCardCommException);
        EXPECT_THROW(Read(m_unit, kFile, 0, 100), SCU::SCardCommException);
        EXPECT_FALSE(m_unit.IsOpen(false));
        // Has to come before the neighbour is told to go on, because the neighbour sends this card
        // a PIN of its own.
        for (const auto& line : inserted->Log())
            EXPECT_NE(line.substr(0, 4), "0020") << "the first card's PIN";
        // Opening returns the number of connections, here 2 with the neighbour and 1 without.
        EXPECT_EQ(OpenUnit(m_unit), step.isOpenedByAnother ? 2 : 1);
        // Bytes of 0x77 show that nothing of the first card's file is served from memory.
        EXPECT_EQ(Read(m_unit, kFile, 0, 800), Bytes(800, 0x77));
        if (neighbour) {
            neighbour->Tell();
            EXPECT_EQ(neighbour->Join(), 0);
        }
        EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
    }
}

TEST_F(UnitSessionTest, AnotherCardGetsNoPinWhileNobodyKnowsWhichItIs) {
    DeafUnit unit;
    OpenUnit(unit);
    m_inserted.Pull();
    const InsertedCard inserted(AnotherCard());
    ResetCard();
    // Two attempts in a row can't learn who the card is, and neither may be taken for a match. The
    // third gets an answer, but it names another card, so the PIN is still held back.
    for (const bool isDeaf : {true, true, false}) {
        unit.isDeaf = isDeaf;
        EXPECT_THROW(Verify(unit), VC::CardFrameworkException);
    }
    EXPECT_FALSE(unit.IsOpen(true));
    const CallersConnection connection;
    // A handle from the caller is no way past the check of identity: this one is connected to the
    // other card, and is refused.
    EXPECT_THROW(unit.ResetCardHandle(connection.card, SCARD_SHARE_SHARED, connection.protocol,
                                      false, false),
                 SCU::SCardCommException);
    EXPECT_THROW(Verify(unit), SCU::SCardCommException);
    for (const auto& line : inserted.Log())
        EXPECT_NE(line.substr(0, 4), "0020") << "the first card's PIN";
}

TEST_F(UnitSessionTest, CardThatComesBackIsOpenedAgain) {
    m_inserted.Pull();
    m_unit.SetSecurityLevel(2);
    // Whether this process asks for the reader's state while the reader is empty, or finds the
    // same card there as if nothing had happened.
    for (const bool isNoticed : {false, true}) {
        SCOPED_TRACE(isNoticed);
        std::optional<InsertedCard> inserted(m_card);
        OpenUnit(m_unit);
        // Opens before the card is pulled but is told to go on only after m_unit has opened it
        // again. It thus meets a session newer than its own, and clearing its context must not
        // cost m_unit the verified PIN.
        const auto neighbour = Neighbour([&](CardUnit& unit) {
            EXPECT_THROW(Verify(unit), SCU::SCardCommException);
            unit.ClearContextAndCache();
            OpenUnit(unit);
            return Read(unit, kFile, 0, 800) == Part(0, 800) && unit.GetConnectionCount_() == 2;
        });
        EXPECT_EQ(Verify(m_unit), 0x9000);
        inserted.reset();
        if (isNoticed) {
            SCU::PCSCWrapper::PCSCStatus status;
            SCU::SCUFactory::GetReaderStatusChange(PcscService::kReader, status);
        }
        inserted.emplace(m_card);
        // Even the same card is an error until it is opened again.
        EXPECT_THROW(Verify(m_unit), SCU::SCardCommException);
        OpenUnit(m_unit);
        EXPECT_EQ(Verify(m_unit), 0x9000);
        EXPECT_TRUE(IsVerified(m_unit));
        neighbour->Tell();
        EXPECT_EQ(neighbour->Join(), 0);
        EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
        EXPECT_TRUE(IsVerified(m_unit)) << "the PIN is still known";
    }
}

TEST_F(UnitSessionTest, CardThatWasChangedElsewhereIsReadAnew) {
    const Bytes changed(800, 0x55);
    // Reads the old content first, so that there is something outdated which a later read could
    // wrongly return.
    ASSERT_EQ(Read(m_unit, kFile, 0, 800), Part(0, 800));
    m_inserted.Pull();
    m_card->AddFile(kFile, changed);
    m_card->AddFile("0002", Bytes(32, '2'));
    const InsertedCard back(m_card);
    CardUnit newer; // while the first one still holds what was its connection
    OpenUnit(newer);
    EXPECT_EQ(Read(newer, kFile, 0, 800), changed);
}

TEST_F(UnitSessionTest, ProgramsThatComeAndGoLeaveTheSessionAlone) {
    constexpr int kProcesses = 6;
    constexpr int kRounds = 10;
    m_unit.SetSecurityLevel(2);
    ASSERT_EQ(Verify(m_unit), 0x9000);
    std::vector<std::unique_ptr<ChildProcess>> processes;
    for (int i = 0; i < kProcesses; ++i)
        processes.push_back(std::make_unique<ChildProcess>([&](const auto&) {
            for (int round = 0; round < kRounds; ++round) {
                CardUnit unit;
                OpenUnit(unit);
                // Selects the applet that is already in use. The count of select commands at the
                // end shows that this sends nothing to the card.
                const SCU::AID applet = unit.GetAID();
                unit.CheckCorvaneCard();
                ResponseApdu response;
                unit.SelectApplet(applet, response);
                // Units with different levels share the session, and none may disturb the channel
                // of the others.
                unit.SetSecurityLevel(round % 3);
                if (Read(unit, kFile, 0, 800) != Part(0, 800))
                    return 1;
                // The children don't send a PIN. That it is verified comes from the call of
                // Verify() before they started.
                if (!IsVerified(unit))
                    return 2;
            }
            return 0;
        }));
    for (const auto& process : processes)
        EXPECT_EQ(process->Join(), 0);
    EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
    // Level 2 is asked for in rounds 2, 5 and 8 of six processes, so 18 times besides the test's
    // own, and the channel is still opened once.
    EXPECT_EQ(Count("8082"), 1) << "one channel for all";
    EXPECT_EQ(Count("00a4040"), 0) << "nobody had to select the applet";
}

TEST_F(UnitSessionTest, ProgramsThatOpenTheCardTogetherShareOneSession) {
    constexpr int kProcesses = 6;
    for (int round = 0; round < 2; ++round) {
        // Leaves no connection behind, so the children compete to begin the session.
        m_unit.Close();
        std::vector<std::unique_ptr<ChildProcess>> processes;
        for (int i = 0; i < kProcesses; ++i)
            processes.push_back(std::make_unique<ChildProcess>([](const auto& parent) {
                CardUnit unit;
                OpenUnit(unit);
                const bool isVerified = Verify(unit) == 0x9000;
                parent.Report(isVerified ? 'v' : 'f');
                parent.Wait();
                return IsVerified(unit) ? 0 : 1;
            }));
        // Each child keeps its unit open until it is told to go on. Waiting for all of them first
        // makes the count below exact: 6 and this one are 7.
        for (const auto& process : processes)
            EXPECT_EQ(process->Next(), 'v');
        EXPECT_EQ(OpenUnit(m_unit), kProcesses + 1);
        for (const auto& process : processes)
            process->Tell();
        for (const auto& process : processes)
            EXPECT_EQ(process->Join(), 0);
        EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
    }
}

// As when one of them has taken the card for gone.
TEST_F(UnitSessionTest, ProgramsBeginANewSessionWhenOneHasEndedIt) {
    constexpr int kRounds = 15;
    const auto work = [this](CardUnit& unit) {
        for (int round = 0; round < kRounds; ++round) {
            unit.SetSecurityLevel(round % 3);
            if (Verify(unit) != 0x9000 || Read(unit, kFile, 0, 800) != Part(0, 800))
                return false;
            // The others may be in the middle of a round when this happens, and must still get
            // right answers.
            unit.ClearContext();
        }
        return Verify(unit) == 0x9000;
    };
    std::vector<std::unique_ptr<ChildProcess>> neighbours;
    // All three are open before the first is told to start, so four units work at the same time.
    for (int i = 0; i < 3; ++i)
        neighbours.push_back(Neighbour(work));
    for (const auto& neighbour : neighbours)
        neighbour->Tell();
    EXPECT_TRUE(work(m_unit));
    for (const auto& neighbour : neighbours)
        EXPECT_EQ(neighbour->Join(), 0);
    EXPECT_EQ(Verify(m_unit), 0x9000);
    EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
    ExpectPinsInTheirApplet();
}

TEST_F(UnitSessionTest, SelectedFileOutlivesTheSession) {
    Read(m_unit, kFile, 0, 100);
    m_unit.ClearContext();
    // No file is selected here, so the unit must select the earlier one again in the new session.
    EXPECT_EQ(ReadHere(m_unit, 100, 100), Part(100, 100));
    m_unit.ClearContext();
    ResponseApdu response;
    m_unit.UpdateBinary(0, ByteVector("AABB"), response);
    EXPECT_EQ(response.GetSw(), 0x9000);
    EXPECT_EQ(Part(0, 2), FromHex("aabb"));

    // The selection of the MF has to be remembered too. If the unit went back to the last file
    // instead, the read would succeed; 0x6986 is the ISO 7816 status for having no current file to
    // read.
    m_unit.SelectMF(response);
    m_unit.ClearContext();
    m_unit.ReadBinary(0, 8, response);
    EXPECT_EQ(response.GetSw(), 0x6986) << "not the file that the new session began with";
}

TEST_F(UnitSessionTest, FileStaysSelectedThoughAnotherProgramSelectsItsOwn) {
    // Longer than the offsets used below, so a read from the wrong file would succeed and give
    // 0x77 instead of an error.
    m_card->AddFile("50154404", Bytes(4096, 0x77));
    const auto selectOther = [] {
        InAnotherProcess([](SCU::PCSCWrapper& card) {
            ByteVector answer;
            card.Transmit(ByteVector("00A4080C0450154404"), answer, 258);
        });
    };
    Read(m_unit, kFile, 0, 100);
    selectOther();
    EXPECT_EQ(ReadHere(m_unit, 600, 100), Part(600, 100));
    for (const char* const data : {"AABB", "CCDD"}) { // the first one also changes the marker
        selectOther();
        ResponseApdu response;
        m_unit.UpdateBinary(0, ByteVector(data), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
        // Looks into the model card's own copy of the file, which shows where the write went.
        EXPECT_EQ(Part(0, 2), FromHex(data));
    }
}

TEST_F(UnitSessionTest, PinOutlivesTheSessionWithinATransaction) {
    m_unit.SetSecurityLevel(1);
    // Holds the card over the end of the session, so no other program can come between; the PIN
    // needn't be sent again.
    m_unit.LockCardAccess();
    EXPECT_EQ(Verify(m_unit), 0x9000);
    m_unit.ClearContext();
    EXPECT_TRUE(IsVerified(m_unit));
    m_unit.UnlockCardAccess();
}

TEST_F(UnitSessionTest, ProcessesThatDieAnywhereHoldNobodyUp) {
    constexpr int kKilled = 25;
    const auto work = [this](CardUnit& unit) {
        if (Verify(unit) != 0x9000 || Read(unit, kFile, 0, 800) != Part(0, 800))
            throw std::logic_error("wrong answer");
    };
    std::mt19937 random(1); // the same moments each time
    for (int i = 0; i < kKilled; ++i) {
        // The levels here and in the child repeat after 2 and 3 rounds, so 25 rounds go through
        // all six pairs.
        m_unit.SetSecurityLevel(i % 2);
        ChildProcess killed([&](const auto& parent) {
            CardUnit unit;
            // Reports before opening, so that the kill can also fall into the opening.
            parent.Report('s');
            for (;;) {
                // Only errors of the framework are tried again. The std::logic_error for a wrong
                // answer isn't caught here.
                try {
                    OpenUnit(unit);
                    unit.SetSecurityLevel(i % 3);
                    work(unit);
                } catch (const VC::CardFrameworkException&) {
                }
            }
            return 0;
        });
        ASSERT_EQ(killed.Next(), 's');
        // Between 0 and 39 milliseconds. The loop below does its work at least once, even for 0.
        const auto end =
            std::chrono::steady_clock::now() + std::chrono::milliseconds(random() % 40);
        do
            ASSERT_NO_THROW(work(m_unit));
        while (std::chrono::steady_clock::now() < end);
        killed.Kill();
        // The child may have died while it held the card, and this must neither fail nor wait for
        // it.
        ASSERT_NO_THROW(work(m_unit));
    }
    ExpectPinsInTheirApplet();
}

// As for fingerprints, which another applet knows.
TEST_F(UnitSessionTest, AnotherAppletIsForOneTransaction) {
    const SCU::AID manager(KestrelCard::CardManager().c_str());
    const auto select = [&](CardUnit& unit) {
        ResponseApdu response;
        unit.SelectApplet(manager, response);
        return response.GetSw() == 0x9000;
    };
    m_unit.Authenticate();
    {
        const SCU::PCSCTransaction transaction(m_unit.GetSmartCardComm());
        // State and applet are saved before the selection, which changes both, and put back before
        // the context is restored.
        const SCU::SCUState state = m_unit.GetState();
        const SCU::AID applet = m_unit.GetAID();
        EXPECT_TRUE(select(m_unit));
        m_unit.SetState(state);
        m_unit.SetAID(applet);
        EXPECT_TRUE(m_unit.RestoreContext(true, false));
    }
    EXPECT_TRUE(m_unit.IsAuthenticate());
    EXPECT_EQ(Verify(m_unit), 0x9000);

    // The child dies with the other applet selected, either with or without the card locked. In
    // the last case the connection is repaired explicitly before the next command.
    const struct {
        bool isLocked, isRepaired;
    } cases[] = {{false, false}, {true, false}, {false, true}};
    for (const auto& [isLocked, isRepaired] : cases) {
        // A structured binding can't be captured by name in C++17, hence the copy under the same
        // name.
        const auto neighbour = Neighbour([&, isLocked = isLocked](CardUnit& unit) {
            if (isLocked)
                unit.LockCardAccess();
            // Ends the process without destructors, so the unit is neither closed nor unlocked.
            // The return below only serves the callback's type.
            _exit(select(unit) ? 0 : 1);
            return true;
        });
        neighbour->Tell();
        EXPECT_EQ(neighbour->Join(), 0);
        if (isRepaired) {
            EXPECT_EQ(m_unit.ResetCardConnection_(false, false), 0);
        }
        EXPECT_EQ(Verify(m_unit), 0x9000);
        EXPECT_EQ(Read(m_unit, kFile, 0, 800), Part(0, 800));
    }
    ExpectPinsInTheirApplet();
}

TEST_F(UnitSessionTest, PinNeverGoesToAnAppletThatAnotherProgramSelected) {
    for (const int level : {0, 2}) {
        m_unit.SetSecurityLevel(level);
        EXPECT_EQ(Verify(m_unit), 0x9000);
        InAnotherProcess([](SCU::PCSCWrapper& card) {
            ByteVector answer;
            card.Transmit(ByteVector("00A4040000"), answer, 258);
        });
        // Leaves just the next call in the log. Exactly one PIN command must follow, in the clear
        // at level 0 or in the channel at level 2; a PIN sent to the wrong applet and then
        // repeated would make two.
        m_inserted.ClearLog();
        EXPECT_EQ(Verify(m_unit), 0x9000);
        EXPECT_EQ(Count("0020") + Count("0c20"), 1);
    }
}

TEST_F(UnitSessionTest, PinNeverGoesToAnAppletThatAnotherUserSelected) {
    SKIP_WITHOUT_ROOT();
    const auto selectsManager = [](SCU::PCSCWrapper& card) {
        SCU::CardUse use(PcscService::kReader);
        card.BeginTransaction();
        use.Take();
        ByteVector answer;
        card.Transmit(ByteVector("00A4040000"), answer, 258);
        card.EndTransaction();
    };
    for (const int level : {0, 2}) {
        SCOPED_TRACE(level);
        m_unit.SetSecurityLevel(level);
        EXPECT_EQ(Read(m_unit, kFile, 0, 800), Part(0, 800));
        InAnotherProcess(selectsManager, kNobody);
        EXPECT_EQ(Verify(m_unit), 0x9000);
        // The second time a reset follows, so the unit meets a foreign selection and a reset
        // together.
        InAnotherProcess(selectsManager, kNobody);
        ResetCard();
        EXPECT_EQ(Verify(m_unit), 0x9000);
        // Stays open while m_unit verifies, so the other selection comes from within the same
        // process this time.
        CardUnit personalisation;
        personalisation.PERSO_Open(PcscService::kReader);
        ResponseApdu response;
        personalisation.SelectFile(SCU::SelectByName, SCU::ReturnFCI, ByteVector(), response);
        EXPECT_EQ(Verify(m_unit), 0x9000);
    }
    ExpectPinsInTheirApplet();
}

TEST_F(UnitSessionTest, GoesOnAfterARestartOfTheService) {
    EXPECT_EQ(Read(m_unit, kFile, 0, 800), Part(0, 800));
    // For the same card, reconnecting is enough after the restart, while m_unit is opened anew.
    // The neighbour goes on only after that, hence its count of 2.
    const auto neighbour = Neighbour([&](CardUnit& unit) {
        EXPECT_THROW(Verify(unit), SCU::SCardCommException);
        unit.Reconnect();
        return Verify(unit) == 0x9000 && unit.GetConnectionCount_() == 2;
    });
    m_service.Stop();
    EXPECT_THROW(Verify(m_unit), SCU::SCardCommException);
    EXPECT_FALSE(m_unit.IsOpen(false));
    EXPECT_THROW(OpenUnit(m_unit), SCU::SCardCommException);
    m_service.Start();
    OpenUnit(m_unit);
    EXPECT_EQ(Verify(m_unit), 0x9000);
    neighbour->Tell();
    EXPECT_EQ(neighbour->Join(), 0);
    EXPECT_EQ(Verify(m_unit), 0x9000);
    EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
}

TEST_F(UnitSessionTest, ForkedChildOpensItsOwn) {
    ASSERT_EQ(Verify(m_unit), 0x9000);
    // On the heap, so that the child can destroy its copy while the parent keeps its own.
    auto unit = std::make_unique<CardUnit>();
    OpenUnit(*unit);
    for (const bool opensItself : {true, false}) {
        if (!opensItself) // else it would wait for its parent
            unit->LockCardAccess();
        ChildProcess child([&](const auto&) {
            // The child inherits the object but not the use of its connection.
            EXPECT_FALSE(unit->IsOpen(true));
            EXPECT_THROW(Verify(*unit), SCU::SCardCommException);
            if (opensItself) {
                // The parent's two connections and the child's own.
                EXPECT_EQ(OpenUnit(*unit), 3);
                EXPECT_TRUE(IsVerified(*unit));
            }
            // Destroying the inherited copy must not close the parent's connection, which the
            // count of 2 after the child's end confirms.
            unit.reset();
            // Failed expectations are recorded in the child's memory only, so they have to travel
            // as the exit code.
            return testing::Test::HasFailure() ? 1 : 0;
        });
        EXPECT_EQ(child.Join(), 0);
        EXPECT_EQ(unit->GetConnectionCount_(), 2);
    }
    unit->UnlockCardAccess();
    EXPECT_TRUE(IsVerified(m_unit));
}

TEST_F(UnitSessionTest, CanBeDestroyedInEveryState) {
    // The last two must stay last: one pulls the card, and the other needs the empty reader.
    const std::function<void(CardUnit&)> kStates[] = {
        [](CardUnit&) {},
        [](CardUnit& unit) { OpenUnit(unit); },
        [](CardUnit& unit) { OpenUnit(unit), unit.Close(); },
        [](CardUnit& unit) { OpenUnit(unit), unit.LockCardAccess(); },
        [](CardUnit& unit) { unit.PERSO_Open(PcscService::kReader); },
        [](CardUnit& unit) { OpenUnit(unit), ResetCard(); },
        [](CardUnit& unit) { EXPECT_ANY_THROW(OpenUnit(unit, "No such reader")); },
        [](CardUnit& unit) { EXPECT_ANY_THROW(OpenUnit(unit, PcscService::kSecondReader)); },
        [this](CardUnit& unit) { OpenUnit(unit), m_inserted.Pull(); },
        [this](CardUnit& unit) { EXPECT_ANY_THROW(OpenUnit(unit)); },
    };
    for (const auto& reach : kStates) {
        {
            CardUnit unit;
            reach(unit);
        }
        // The address of the element gives its place in the array. The first eight of ten are
        // checked, since m_unit has no card after that.
        if (&reach < std::end(kStates) - 2) {
            EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
            EXPECT_EQ(Verify(m_unit), 0x9000);
        }
    }
}

TEST_F(UnitSessionTest, TakesOverAConnection) {
    CallersConnection connection;
    auto& [context, card, protocol] = connection;
    // The owning case has to come second, because closing the unit then ends the caller's handle.
    for (const bool isOwned : {false, true}) {
        CardUnit unit;
        EXPECT_EQ(
            unit.Open(PcscService::kReader, card, SCARD_SHARE_SHARED, protocol, isOwned, false), 2);
        EXPECT_EQ(unit.GetCardHandle(), card);
        EXPECT_EQ(Read(unit, kFile, 0, 800), Part(0, 800));
        ResetCard();
        EXPECT_EQ(Verify(unit), 0x9000);
        if (!isOwned) {
            ResetCard();
            // The caller deals with the reset on its own handle first, and then hands it to the
            // unit again with the protocol that was agreed anew.
            ASSERT_EQ(SCardReconnect(card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1, SCARD_LEAVE_CARD,
                                     &protocol),
                      0);
            unit.ResetCardHandle(card, SCARD_SHARE_SHARED, protocol, isOwned, false);
            EXPECT_EQ(Verify(unit), 0x9000);
        }
        unit.Close();
        EXPECT_EQ(m_unit.GetConnectionCount_(), 1);
        DWORD state = 0;
        // The handle still answers exactly when the unit didn't own it.
        EXPECT_EQ(SCardStatus(card, nullptr, nullptr, &state, &protocol, nullptr, nullptr) == 0,
                  !isOwned);
    }
    ExpectPinsInTheirApplet();
}
