// Cards that come and go while programs use them, what others do to them meanwhile, and what a
// token says of itself.
#include "CardInformation.h"
#include "Der.h"
#include "Halt.h"
#include "IasCard.h"
#include "OthersConnection.h"
#include "P15Program.h"
#include "Soon.h"
#include "Stop.h"

#include <signal.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using namespace test;
using namespace std::chrono_literals;

namespace {

// C_SignInit wants a pointer to a mechanism that isn't const, so BeginToSign passes a copy of it.
constexpr CK_MECHANISM kRsa = {CKM_SHA1_RSA_PKCS, nullptr, 0};

// The helpers take it that the card under test is in slot 1: Label, ExpectNoCard and ExpectNewCard
// name that slot outright. A test with a second card has to address that one itself.
class SessionTest : public P15ProgramTest {
protected:
    using P15ProgramTest::P15ProgramTest;

    // From here on events are told.
    void Start() const {
        m_library.Start();
        m_library.Slots();
        // The result is dropped on purpose. Events left over from the start would otherwise turn
        // up in ExpectNoCard, which wants exactly one, for slot 1.
        m_library.Events();
    }
    std::string Label() const {
        CK_TOKEN_INFO info = {};
        EXPECT_EQ(m_library->C_GetTokenInfo(1, &info), CKR_OK);
        const std::string text(std::begin(info.label), std::end(info.label));
        // PKCS #11 pads the label with blanks to 32 characters and ends it with no null, so it is
        // read by the array's bounds and cut after its last other character. If it is all blanks,
        // npos + 1 is 0 and the result is empty.
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }
    // Logs in, signs and closes its session. PKCS #11 shares a login among a program's sessions
    // with a token, so the first check fails if an earlier login in this slot is still alive. That
    // makes it a test that a login has ended, too.
    void Use(CK_SLOT_ID slot = 1) const {
        const Session session(m_library, slot);
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "Signing key"), 0U) << "nobody has logged in";
        session.LogIn(kPin);
        Sign(session);
        m_library->C_CloseSession(session);
    }
    void Sign(const Session& session) const {
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "Signing key");
        EXPECT_FALSE(session.Sign(kRsa, key, {1}).empty());
    }
    // C_SignInit runs on the caller's thread, so that the key is found and the operation begun
    // before this returns; just C_Sign may hang. The thread gets a copy of the handle, not a
    // reference to the session. The one byte to sign and the signature share a buffer. The future
    // comes from std::async, so destroying it waits until C_Sign is back.
    std::future<CK_RV> BeginToSign(const Session& session, const char* label) const {
        CK_MECHANISM mechanism = kRsa;
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, label);
        EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_OK);
        return std::async(std::launch::async, [this, handle = CK_SESSION_HANDLE(session)] {
            CK_BYTE data[256] = {};
            CK_ULONG length = sizeof data;
            return m_library->C_Sign(handle, data, 1, data, &length);
        });
    }
    // After a pull that the program may not have noticed yet.
    void ExpectNoCard() const {
        EXPECT_TRUE(Becomes([this] { return !m_library.HasToken(); }));
        // Compared as a whole list: a second event for the same pull fails as well as one for
        // another slot. Reading the events also uses them up, so ExpectNewCard starts from none.
        EXPECT_EQ(m_library.Events(), std::vector<CK_SLOT_ID>{1});
    }
    void ExpectNewCard() const {
        EXPECT_TRUE(Becomes([this] { return m_library.HasToken(); }));
        EXPECT_EQ(m_library.Events(), std::vector<CK_SLOT_ID>{1});
    }
    // Puts in another card, with this content of a file. Returns when the program has noticed.
    void ExchangeFile(const char* file, const Bytes& content) {
        const auto awaitEvent = [this] {
            // Each look takes the events it finds, so none is left for the next wait.
            EXPECT_TRUE(Becomes([this] { return !m_library.Events().empty(); }));
        };
        Pull();
        // Without this wait the event of the pull could pass for that of the insertion, and the
        // method would return before the new card is known.
        awaitEvent();
        m_card = IssuedCard();
        // The last byte is 1 for the first exchange, 2 for the second and so on. Anything
        // remembered under an earlier chip number can't stand in for the new file.
        m_card->SetChipNumber({1, 1, 1, 1, 1, 1, 1, ++m_cards});
        m_card->AddFile(file, content);
        m_card->DemandChannelForChanges(file);
        Insert();
        awaitEvent();
    }

private:
    std::uint8_t m_cards = 0;
};

// Starts from the defaults and applies one change. As a single expression it fits into a fixture's
// initializer list, where the card is made before the body of the constructor runs.
P15Information With(const std::function<void(P15Information&)>& change) {
    P15Information information;
    change(information);
    return information;
}

// The card has a consent key besides the signing key. A login covers one signature with it, and
// the next one asks the user.
class ConsentTest : public SessionTest {
protected:
    ConsentTest() : SessionTest(IssuedCard(With([](auto& each) { each.hasConsentKey = true; }))) {}
};

// Three applications on one card take three slots. With the second reader's that makes four, and
// two when the card is out, as an empty reader keeps one.
class ApplicationsTest : public SessionTest {
protected:
    ApplicationsTest() : SessionTest(IssuedCard(With([](auto& each) { each.applications = 3; }))) {}
};

} // namespace

// ---- The token's label ----

TEST_F(SessionTest, AnotherLabelLeavesAllElseAsItIs) {
    m_installation.Configure("DefaultUserPin: 123456\n");
    Start();
    // Start and end surround the fields under test. The whole file is compared afterwards, so a
    // change that spills over into its neighbours shows.
    const std::string start = "02(00) 04(0102030405060708)";
    const std::string end = "03(0560) 30(30(02(01))) a5('20240229120000Z') 13('en') 8f(00)";
    const std::string longMaker = "0c('" + std::string(176, 'M') + "') ";
    const struct {
        std::string before;
        std::string label;
        CK_RV rv;
        std::string after;
        std::size_t room = 0;
    } cases[] = {
        {"0c('Maker') 80('Test card')", "A longer one", CKR_DEVICE_MEMORY, ""},
        // Longer than a command reads
        {longMaker + "80('Card')", "A longer one", CKR_OK, longMaker + "80('A longer one')", 20},
        {"0c('Maker') 80('Test card')", "New", CKR_OK, "0c('Maker') 80('New      ')"},
        {"80('Test card')", "New", CKR_OK, "80('New      ')"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.before + c.label);
        const auto encode = [&](const std::string& middle) {
            return Der("30(" + start + middle + end + ")");
        };
        // The size always comes from the content before the change, also for the file expected
        // after it, since a file on the card doesn't grow. In the long case 236 bytes and 20 of
        // room make 256; the new content takes 244 and leaves 12 bytes of ff.
        const auto info = [&](const std::string& middle) {
            Bytes file = encode(middle);
            file.resize(encode(c.before).size() + c.room, 0xff);
            return file;
        };
        ExchangeFile(P15Information::kCardInfo, info(c.before));
        EXPECT_TRUE(m_library.HasToken());
        std::string pin = kAdministratorPin;
        std::string label = c.label;
        // C_InitToken is told no length for the label: it reads 32 characters, padded with blanks.
        label.resize(32, ' ');
        EXPECT_EQ(m_library->C_InitToken(1, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size(),
                                         reinterpret_cast<CK_BYTE*>(label.data())),
                  c.rv);
        const bool isChanged = c.rv == CKR_OK;
        EXPECT_EQ(ToHex(m_card->File(P15Information::kCardInfo)),
                  ToHex(info(isChanged ? c.after : c.before)));
        // Asked without another insertion, so the library must not go on telling the label it read
        // before the change.
        EXPECT_EQ(Label(), isChanged ? c.label : "Test card");
        if (!isChanged)
            Use();
    }
}

// ---- Cards that come and go ----

TEST_F(SessionTest, UsersGoWithTheirCard) {
    Start();
    // First the same card comes back, then another one with its own chip number and one more key.
    // The login must be gone both times.
    for (const bool isOther : {false, true}) {
        SCOPED_TRACE(isOther);
        const Session session(m_library);
        session.LogIn(kPin);
        Sign(session);
        Pull();
        ExpectNoCard();
        if (isOther) {
            m_card = IssuedCard(With([](auto& each) { each.hasConsentKey = true; }));
            m_card->SetChipNumber(FromHex("2122232425262728"));
        }
        Insert();
        ExpectNewCard();
        // The old session object is still in scope here. Use finds no private key before its own
        // login, which shows that the one made before the pull didn't come back with the card.
        Use();
        const Session next(m_library);
        // The consent key is on the second card alone, so it tells whether the objects were read
        // anew or kept from the card before.
        EXPECT_EQ(next.Find(CKO_PUBLIC_KEY, "Consent key") != 0, isOther);
        // Ends the logins of this round, or Use would find the key too early in the next.
        m_library->C_CloseAllSessions(1);
    }
}

TEST_F(SessionTest, ASignatureEndsWithItsCard) {
    const InsertedCard second(IssuedCard(), PcscService::kSecondReader);
    // The child works with the second card throughout and signs once before and once after the
    // first card is pulled, so it shows that the loss stays with one reader. Expectations that
    // fail in the child are recorded there, hence the exit code that Join checks.
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        m_library.Start();
        const Session session(m_library, 2);
        session.LogIn(kPin);
        for (const char word : {'a', 'b'}) {
            Sign(session);
            parent.Report(word);
            parent.Wait();
        }
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Next(), 'a');
    const auto halt = std::make_shared<Halt>();
    // Set after the child's first signature. The halt stops the first card in the middle of its
    // exchange, which keeps C_Sign waiting at a known point.
    m_card->AddHandshake(halt);
    Start();
    const Session session(m_library);
    session.LogIn(kPin);
    std::future<CK_RV> signature = BeginToSign(session, "Signing key");
    halt->Await();
    // Pulls on a thread of its own, because the card is still halted and this thread has to go on
    // and end the halt.
    const std::future<void> pull = std::async(std::launch::async, [this] { Pull(); });
    // Checked before halt->End(): C_Sign must come back because the card is gone, not because it
    // answered after all.
    EXPECT_EQ(signature.wait_for(test::kSoon), std::future_status::ready);
    halt->End();
    pull.wait();
    EXPECT_NE(signature.get(), CKR_OK);
    ExpectNoCard();
    other.Tell();
    EXPECT_EQ(other.Next(), 'b');
    Insert();
    ExpectNewCard();
    Use();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ConsentTest, ADialogEndsWithItsCard) {
    const std::string prompter = m_settings / "bin/PinPrompter";
    const std::string window = m_settings / "window";
    WriteFile(m_settings / "libconf", "usr: " + m_settings.Path() + "\n");
    // First it is asked for translations, and has none.
    WriteFile(prompter, "#!/bin/sh\nmkdir " + window + "s 2>/dev/null && exit\ntouch " + window +
                            "\nexec sleep 100\n");
    chmod(prompter.c_str(), 0755);
    Start();
    const Session session(m_library);
    session.LogIn(kPin);
    EXPECT_EQ(BeginToSign(session, "Consent key").get(), CKR_OK); // the login allows one
    const ScopedEnv system("VC_SYSTEM_PATH", m_settings.Path());
    std::future<CK_RV> signature = BeginToSign(session, "Consent key");
    EXPECT_TRUE(Becomes([&] { return std::filesystem::exists(window); }));
    Pull();
    // Nobody answers the dialog, so the pull must be what ends the call.
    EXPECT_EQ(signature.wait_for(test::kSoon), std::future_status::ready);
    EXPECT_NE(signature.get(), CKR_OK);
    ExpectNoCard();
    Insert();
    ExpectNewCard();
    Use();
}

// ---- Applications ----

TEST_F(ApplicationsTest, HaveSlotsAndUsersOfTheirOwn) {
    Start();
    // When the pull isn't waited for, the card is back at once and the program may see no empty
    // reader in between. Two such rounds follow each other, so the second starts from what the
    // first left behind.
    for (const bool isPullNoticed : {true, false, false}) {
        EXPECT_TRUE(Becomes([this] { return m_library.Slots().size() == 4; }));
        for (const CK_SLOT_ID slot : {1, 2, 3}) {
            CK_SLOT_INFO info = {};
            EXPECT_EQ(m_library->C_GetSlotInfo(slot, &info), CKR_OK);
            const std::string name(std::begin(info.slotDescription),
                                   std::end(info.slotDescription));
            EXPECT_NE(name.find(" - App " + std::to_string(slot) + " "), std::string::npos) << name;
        }
        const Session first(m_library, 1);
        const Session second(m_library, 2);
        first.LogIn(kPin);
        Use(3);
        EXPECT_EQ(second.Find(CKO_PRIVATE_KEY, "Signing key"), 0U);
        second.LogIn(kPin);
        // PKCS #11 has an error for a logout without a login. CKR_OK therefore also shows that the
        // logins in slots 2 and 3, and the session closed in slot 3, left the first one alone.
        EXPECT_EQ(m_library->C_Logout(first), CKR_OK);
        EXPECT_EQ(first.Find(CKO_PRIVATE_KEY, "Signing key"), 0U);
        Sign(second);
        // Clears what came before the pull, for the wait at the end of the round takes any event.
        m_library.Events();
        Pull();
        if (isPullNoticed) {
            EXPECT_TRUE(Becomes([this] { return m_library.Slots().size() == 2; }));
        }
        Insert();
        EXPECT_TRUE(Becomes([this] { return !m_library.Events().empty(); }));
    }
}

// Programs that listed the slots before the card came know no others.
TEST_F(ApplicationsTest, TheFirstIsInTheReadersOwnSlot) {
    m_library.Start();
    // The counts, starting from 4: the new reader makes 5, the pull turns three slots into one and
    // leaves 3, and the card in the new reader turns its one into three, which makes 5 again.
    const std::size_t before = m_library.Slots().size();
    m_service.PlugReader();
    EXPECT_TRUE(Becomes([&] { return m_library.Slots().size() == before + 1; }));
    // Taken while the new reader is empty. The same ID must lead to the first application once the
    // card is in.
    const CK_SLOT_ID slot = m_library.Slots().back();
    Pull();
    EXPECT_TRUE(Becomes([&] { return m_library.Slots().size() == before - 1; }));
    const InsertedCard inserted(m_card, PcscService::kPluggedReader);
    EXPECT_TRUE(Becomes([&] { return m_library.Slots().size() == before + 1; }));
    CK_SLOT_INFO info = {};
    EXPECT_EQ(m_library->C_GetSlotInfo(slot, &info), CKR_OK);
    const std::string name(std::begin(info.slotDescription), std::end(info.slotDescription));
    EXPECT_NE(name.find(" - App 1 "), std::string::npos) << name;
}

TEST_F(SessionTest, DamagedFilesHideWhatTheyDescribe) {
    const std::string ours = "61(4f(" + KestrelCard::Applet() + ") 51(3f005015))";
    const std::string pin =
        "30(30() 30(04(01)) a1(30(03(050c50) 0a(01) 02(04) 02(08) 02(08) 80(0081) 04(ff))))";
    const struct {
        const char* file;
        std::string content;
        bool hasToken;
    } cases[] = {
        {P15Information::kApplications, "", false},
        {P15Information::kApplications, "61(4f(a0000000031010) 51(3f007000))" + ours, true},
        {P15Information::kApplications, "61(4f(a0000000031010))" + ours, true},
        {P15Information::kApplications, ours + "61(4f())", true},
        {P15Information::kApplications, "61(4f(a0000000031010))", false},
        {P15Information::kCardInfo, "30(02(00))", false},
        {P15Information::kObjectDirectory, "", false},
        {P15Information::kAuthentication, "30(30())", false},
        {P15Information::kAuthentication, pin + "a0(30() 30(04(03)) a1(30()))", true}, // a finger
    };
    Start();
    for (const auto& c : cases) {
        // The parentheses make a string first; c.file + " " would add two pointers and not
        // compile.
        SCOPED_TRACE(c.file + (" " + c.content));
        Bytes content = Der(c.content);
        // Fills the file up with zeros to 200 bytes, so a reader has to find the end of the
        // entries itself.
        content.resize(200);
        ExchangeFile(c.file, content);
        EXPECT_EQ(m_library.HasToken(), c.hasToken);
    }
}

// ---- Others ----

TEST_F(SessionTest, UsersDontNoticeWhatOthersDoToTheCard) {
    m_library.Start();
    const Session session(m_library);
    session.LogIn(kPin);
    Sign(session);
    const OthersConnection other(SCARD_SHARE_SHARED);
    // After a reset or a loss of power the card has forgotten the PIN, and after the select below
    // another applet is chosen. The session must sign all the same, without a new LogIn.
    for (const DWORD how : {SCARD_LEAVE_CARD, SCARD_RESET_CARD, SCARD_UNPOWER_CARD}) {
        SCOPED_TRACE(how);
        DWORD protocol = 0;
        EXPECT_EQ(
            SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY, how, &protocol), 0);
        const Bytes select = FromHex("00a4040008" + KestrelCard::CardManager() + "00");
        BYTE answer[300];
        DWORD length = sizeof answer;
        EXPECT_EQ(SCardTransmit(other.card, SCARD_PCI_T1, select.data(), select.size(), nullptr,
                                answer, &length),
                  0);
        Sign(session);
        EXPECT_EQ(Label(), "Test card");
    }
}

// The service counts its cards anew, so the card looks the same as before.
TEST_F(SessionTest, ALoginStaysWhenAnotherProgramNoticesLateThatTheServiceIsNew) {
    ChildProcess late([this](const ChildProcess::Parent& parent) {
        m_library.Start();
        const Session session(m_library);
        session.LogIn(kPin);
        parent.Report('l');
        parent.Wait();
        EXPECT_TRUE(Becomes([this] { return !m_library.HasToken(); }));
        parent.Report('n');
        parent.Wait();
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(late.Next(), 'l');
    // Stopped before the service goes down, so the child can't notice until it is continued, long
    // after the parent has logged in on the new service.
    Stop(late);
    Start();
    m_service.Stop();
    EXPECT_TRUE(Becomes([this] { return !m_library.HasToken(); }));
    m_service.Start();
    EXPECT_TRUE(Becomes([this] { return m_library.HasToken(); }));
    const Session session(m_library);
    session.LogIn(kPin);
    kill(late.Pid(), SIGCONT);
    late.Tell();
    EXPECT_EQ(late.Next(), 'n');
    {
        // The reset makes the card forget the PIN, so the signature that follows works only if
        // this program still has its login. Had the child's late clean-up taken that away, Sign
        // would fail.
        const OthersConnection other(SCARD_SHARE_SHARED);
        DWORD protocol = 0;
        EXPECT_EQ(SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY,
                                 SCARD_RESET_CARD, &protocol),
                  0);
    }
    Sign(session);
    late.Tell();
    EXPECT_EQ(late.Join(), 0);
}

TEST_F(SessionTest, ProgramsCanAskForFilesAndApplets) {
    constexpr CK_ULONG kAnswer = 45;
    constexpr CK_ULONG kSelect = 46;
    const auto get =
        m_library.Find<CK_RV(CK_SLOT_ID, CK_ULONG, CK_ULONG*, CK_BYTE*)>("C_VEX_GetSpecificParam");
    const auto set =
        m_library.Find<CK_RV(CK_SLOT_ID, CK_ULONG, CK_ULONG, CK_BYTE*)>("C_VEX_SetSpecificParam");
    // The ISO 7816 status for a file or applet that isn't found. In the table it marks the cases
    // in which the selection has to fail as well.
    const std::string refusal = "6a82";
    // In the values 01 goes before the path of a file and 02 before the ID of an applet. What was
    // found answers with a template that begins with 6f.
    const std::pair<std::string, std::string> cases[] = {
        {"00", "6f"},
        {"013f00", "6f"},
        {"0150154411", "6f"},
        {"0150159999", refusal},
        {"02" + KestrelCard::Applet(), "6f"},
        {"02" + KestrelCard::CardManager(), "6f"},
        {"02a0000000031010", refusal},
    };
    m_library.Start();
    const Session session(m_library);
    session.LogIn(kPin);
    for (const auto& [what, start] : cases) {
        SCOPED_TRACE(what);
        Bytes value = FromHex(what);
        EXPECT_EQ(set(1, kSelect, value.size(), value.data()),
                  start == refusal ? CKR_FUNCTION_FAILED : CKR_OK);
        Bytes answer(300);
        CK_ULONG length = answer.size();
        // The answer can be fetched after a refusal too, and then holds the card's status. The
        // length goes in as the room, 300, and comes out as the bytes written.
        EXPECT_EQ(get(1, kAnswer, &length, answer.data()), CKR_OK);
        answer.resize(length);
        EXPECT_EQ(ToHex(answer).substr(0, start.size()), start);
        // The program has just moved the card to another file or applet, so the library has to
        // find its way back to the key and the private data.
        Sign(session);
        EXPECT_NE(session.Find(CKO_DATA, "Private data"), 0U);
    }
}

TEST_F(SessionTest, OpensACardWhenAnotherProgramGivesItBack) {
    {
        const OthersConnection other(SCARD_SHARE_EXCLUSIVE);
        m_library.Start();
        m_library.Slots();
        EXPECT_FALSE(m_library.HasToken());
    }
    // Asked once, without Becomes: the library must try the card again on this very call and not
    // stay with its earlier refusal.
    EXPECT_TRUE(m_library.HasToken());
    Use();
}

TEST_F(SessionTest, ProgramsGoOnWhenOneIsKilledAtWork) {
    const auto halt = std::make_shared<Halt>();
    m_card->AddHandshake(halt);
    ChildProcess child([this](const ChildProcess::Parent&) {
        m_library.Start();
        Use();
        return 0;
    });
    // Makes sure that the child is killed in the middle of an exchange with the card. Whatever it
    // held at that moment must not keep the programs after it waiting.
    halt->Await();
    child.Kill();
    halt->End();
    m_library.Start();
    const Session session(m_library);
    session.LogIn(kPin);
    Sign(session);
    // Begun while the parent has the library running and a user logged in. The child starts the
    // library for itself, and Use expects no login there; its C_Finalize must leave the parent's
    // session able to sign.
    ChildProcess forked([this](const ChildProcess::Parent&) {
        m_library.Start();
        Use();
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(forked.Join(), 0);
    Sign(session);
}

// ---- What it costs ----

TEST_F(SessionTest, ProgramsMayAskAgainAndAgain) {
    auto ias = IasCard::Issued();
    CardInformation().PutOn(*ias);
    const InsertedCard foreign(ias, PcscService::kSecondReader);
    WriteFile(m_settings / "SCU/SCUKestrelV2/SupportedSmartCards/conf", ""); // any card will do
    m_library.Start();
    const auto ask = [this] {
        EXPECT_EQ(m_library.Slots().size(), 2U);
        EXPECT_TRUE(m_library.HasToken(1));
        EXPECT_FALSE(m_library.HasToken(2));
        EXPECT_EQ(Label(), "Test card");
    };
    ask();
    // Looking at a card that isn't ours may cost two commands, once. Its log isn't cleared, so the
    // same count after three more rounds means that the refusal was remembered.
    const int looks = CommandsOf(foreign);
    EXPECT_LE(looks, 2);
    m_inserted->ClearLog();
    for (int i = 0; i < 3; ++i)
        ask();
    EXPECT_EQ(CommandsOf(foreign), looks);
    // The log was cleared after the first round, so slots, token and label must all have come from
    // memory.
    EXPECT_EQ(Commands(), 0);
}
