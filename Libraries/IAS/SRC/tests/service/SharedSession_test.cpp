// Opening a card, and keeping in step with others that use it.
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Applet/DeviceAuthEntry.h"
#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/tests/Installation.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "OpenedCard.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/CardUse.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

using IAS::CTransaction;
using test::ChildProcess;
using test::FailureOf;
using test::IasCard;
using test::OpenedCardTest;
using test::PcscService;
using test::TestUser;
using test::VectorOf;
using VC::ByteVector;
using Info = test::CardInformation;

namespace {

// The three files differ in what they ask for: 4401 is read without a login, 4402 needs the PIN,
// and 4403 needs a channel. Tests that replace the first one on the card name it with its folder,
// as 50154401.
constexpr char kOpenFile[] = "4401";
constexpr char kPinFile[] = "4402";
constexpr char kChannelFile[] = "4403";

// In the application, with a transaction of its own.
ByteVector Read(IAS::VlmCard& card, const char* file) {
    // The transaction covers both finding the file and reading it, so that nobody selects
    // something else in between. Some callers hold one already, so transactions have to nest.
    const CTransaction transaction(card);
    const IAS::CCiaPath path{ByteVector(IasCard::kApplication), ByteVector(file)};
    // The PIN file is asked for with false, and the logout test depends on that read reaching the
    // card: it expects status 6982, which remembered content would hide.
    return card.getSharedFile(path, file != kPinFile)->read();
}

// The start of it, from the card itself, which nobody has to himself before the first command.
ByteVector Look(IAS::VlmCard& card, const char* file) {
    const CTransaction transaction(card, CTransaction::Look());
    // This goes past getSharedFile, so the answer shows what the card itself has selected and
    // gives out. Five bytes are the whole of 4403, whose content is 0102030405.
    card.selectEF({ByteVector(IasCard::kApplication), ByteVector(file)}, nullptr);
    return card.ciaCard().readBinary(0, 5);
}

// Beginning a transaction is enough to find out that the card was reset or exchanged. Where a test
// expects a failure, it is the constructor that throws.
void UseCard(const IAS::VlmCard& card) {
    const CTransaction transaction(card);
}

// A failed expectation counts in the process that runs it, so a child has to turn its own failures
// into its exit code.
void List(const IAS::VlmCard& card) {
    const CTransaction transaction(card);
    EXPECT_EQ(card.enumCertificates(0, IAS::ACCESS_PUBLIC).size(), 2U);
    EXPECT_EQ(card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE).size(), 2U);
    EXPECT_EQ(card.enumDataObjects(0, IAS::ACCESS_PUBLIC).size(), 2U);
}

// The cast gives null if AD01 isn't a PIN, and callers count on it being one. They hold a
// transaction while they use the result.
std::shared_ptr<IAS::IPin> PinOf(const IAS::VlmCard& card) {
    return std::dynamic_pointer_cast<IAS::IPin>(card.getAuth(0, ByteVector("AD01")));
}

// As any other program can.
void ResetCard() {
    // The terminal is a separate one, so the card objects under test aren't told of the reset and
    // have to notice it themselves.
    IAS::CScuTerminal(PcscService::kReader).reset();
}

class SharedSessionTest : public OpenedCardTest {
protected:
    using OpenedCardTest::OpenedCardTest;

    // A card of the same kind with another number and other content.
    static std::shared_ptr<IasCard> AnotherCard() {
        // The new files take the place of the issued ones: the serial number then reads
        // 0807060504030201, and 4401 holds 4096 bytes of EE. A test that still sees the old values
        // has been given what was remembered of the first card.
        auto card = IssuedCard();
        card->AddFile(Info::kSerialNumber, {8, 7, 6, 5, 4, 3, 2, 1});
        card->AddFile("50154401", test::Bytes(4096, 0xEE));
        return card;
    }
};

} // namespace

TEST_F(SharedSessionTest, ProcessesShareOneOpening) {
    // The child starts before the parent opens the card, so it inherits no opened card and has to
    // join through what the processes share.
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open();
        List(*card);
        parent.Report('o');
        parent.Wait();
        List(*card);
        return HasFailure() ? 1 : 0;
    });
    const auto card = Open();
    List(*card);
    // From here on the log holds only what the child causes. It may send commands to join, but no
    // READ BINARY (b0), as the parent has read the files already.
    m_inserted->ClearLog();
    other.Tell();
    ASSERT_EQ(other.Next(), 'o');
    EXPECT_EQ(Commands("b0"), 0);

    // In the second round both processes know everything, so neither listing may send a single
    // command.
    m_inserted->ClearLog();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    List(*card);
    EXPECT_EQ(Commands(), 0);
}

TEST_F(SharedSessionTest, LooksFindTheirFileAfterOthersHadTheCard) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open();
        // The first round includes opening the card, while the second is only the transaction and
        // the selection. The parent thus meets a newcomer once and a process that had already
        // joined once.
        for (;; parent.Wait()) {
            {
                // This transaction has to end before the report, or the parent would go on while
                // the card is still taken. The selection of the serial number stays behind on the
                // card and displaces the parent's file.
                const CTransaction transaction(*card);
                card->selectEF(IAS::CCiaPath::ofFile(Info::kSerialNumber), nullptr);
            }
            parent.Report('r');
        }
        return 0;
    });
    const auto card = Open();
    const ByteVector content = Look(*card, kOpenFile);
    for (int i = 0; i < 2; ++i) {
        other.Tell();
        ASSERT_EQ(other.Next(), 'r');
        EXPECT_EQ(Look(*card, kOpenFile), content);
    }
}

TEST_F(SharedSessionTest, GoesOnWithTheSameCardOnly) {
    const auto card = Open();
    const ByteVector content = Read(*card, kOpenFile);
    // A reset alone must not cost the opening: the card in the reader is still the same, and its
    // content is read as before.
    ResetCard();
    UseCard(*card);
    EXPECT_EQ(Read(*card, kOpenFile), content);

    Exchange(AnotherCard());
    // The first use after the exchange fails with the error of the reader. Once the new card has
    // been reset too, the failure is reported as a removed card.
    EXPECT_THROW(UseCard(*card), SCU::PCSCException);
    ResetCard();
    // The second turn shows that the failure lasts, so that a retry doesn't quietly go on with the
    // other card.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(FailureOf([&] { UseCard(*card); }), VC::ExcCardRemoved);

    // What was known of the first card is still in the memory that all share.
    const auto opened = Open();
    EXPECT_EQ(opened->serialNumber(), ByteVector("0807060504030201"));
    EXPECT_EQ(Read(*opened, kOpenFile), ByteVector(0xEE, 4096));
}

// The service begins to count cards anew.
TEST_F(SharedSessionTest, TellsCardsApartAfterTheServiceWasRestarted) {
    const auto card = Open();
    // This puts content of the first card into the shared memory, where the later opening could
    // mistake it for that of the second.
    Read(*card, kOpenFile);
    m_service.Stop();
    // The card is pulled while the service is stopped, so the service can't see the change. Only
    // the cards themselves can then tell that they differ.
    m_inserted->Pull();
    m_service.Start();
    m_inserted = std::make_unique<test::InsertedCard>(AnotherCard());
    const auto opened = Open();
    EXPECT_EQ(opened->serialNumber(), ByteVector("0807060504030201"));
    EXPECT_EQ(Read(*opened, kOpenFile), ByteVector(0xEE, 4096));
}

TEST_F(SharedSessionTest, NoticesWhatAnotherUserHasDone) {
    // The child runs as another user, and changing to that user takes root.
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    ChildProcess other(
        [](const auto& parent) {
            parent.Wait();
            // The child doesn't open the card but only takes its use. The result has to be other
            // than 0 and becomes exit code 0, which the parent expects from Join.
            return SCU::CardUse(PcscService::kReader).Take() != 0 ? 0 : 1;
        },
        kNobody);
    const auto card = Open();
    Read(*card, kOpenFile);
    // The marker is noted while the old content is still valid, to be compared after the other
    // user has had the card.
    const unsigned marker = card->marker(IAS::ObjectsMarker);
    // The value is tag 18, length 3 and the bytes 313233, with one byte 00 after it. That last
    // byte lies beyond the length, so the expected last update is 1803313233 without it.
    m_card->AddFile(Info::kLastUpdate, test::FromHex("18 03 313233 00"));
    m_card->AddFile("50154401", test::Bytes(4096, 0xEE));
    // The files were changed behind the back of the opened card. It is the other user's taking of
    // the card that makes the parent look again.
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Read(*card, kOpenFile), ByteVector(0xEE, 4096));
    EXPECT_EQ(card->cardCache()->lastUpdate(), ByteVector("1803313233"));
    EXPECT_NE(card->marker(IAS::ObjectsMarker), marker);
}

// Processes tell each other how many tries are left, until somebody may have used one.
TEST_F(SharedSessionTest, ShowsTheTriesThatAreLeft) {
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    ChildProcess other(
        [](const auto& parent) {
            parent.Wait();
            SCU::CardUse(PcscService::kReader).Take();
            return 0;
        },
        kNobody);
    // Unlike remainingTries, this may answer from what the processes have told each other, which
    // is why the test can demand an answer without commands.
    const auto shown = [&](const IAS::VlmCard& card) {
        const CTransaction transaction(card);
        return PinOf(card)->shownTries();
    };
    const auto useTry = [](IAS::VlmCard& card) { // without telling the others
        const CTransaction transaction(card);
        // The PIN belongs to the application, so that has to be selected before the command. Going
        // through ciaCard passes by the PIN object, which would pass on the new count.
        card.selectDF(card.iasPath(0), nullptr);
        EXPECT_ANY_THROW(card.ciaCard().verify(IasCard::kPin, ByteVector("39393939")));
    };
    const auto first = Open();
    ASSERT_EQ(shown(*first), 3);
    auto second = Open();
    // The first card object has learned the count of 3 already, so the second has to show it
    // without asking the card.
    m_inserted->ClearLog();
    EXPECT_EQ(shown(*second), 3);
    EXPECT_EQ(Commands(), 0);

    {
        const CTransaction transaction(*second);
        // This wrong PIN goes through the PIN object, so the count falls from 3 to 2 and the other
        // card object shows it at once.
        EXPECT_ANY_THROW(PinOf(*second)->verify(ByteVector("39393939")));
    }
    EXPECT_EQ(shown(*first), 2);

    useTry(*second);
    // The try just used leaves 1 on the card, but nobody was told. The reset is the sign that
    // somebody may have used one, so the count is asked for again.
    ResetCard();
    EXPECT_EQ(shown(*first), 1);

    // Another user has had the card, and the next to use it wasn't there before.
    useTry(*first);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    const auto third = Open();
    // The last try is gone, so the card says 0. Both the one that was there before and the
    // newcomer have to show it, rather than the 1 that was shown last.
    EXPECT_EQ(shown(*first), 0);
    EXPECT_EQ(shown(*third), 0);
}

// A process that joins others doesn't ask the card where it is.
TEST_F(SharedSessionTest, JoinsACardThatHasLeftItsApplication) {
    const auto first = Open();
    List(*first);
    // Opening must send nothing, wherever the card is. The question for the tries then has to find
    // the way into the application by itself, and a wrong application would show in the count.
    const auto join = [&] {
        m_inserted->ClearLog();
        const auto card = Open();
        EXPECT_EQ(Commands(), 0);
        const CTransaction transaction(*card);
        EXPECT_EQ(PinOf(*card)->remainingTries(), 3);
        return Commands();
    };
    // With the card untouched since the listing, two commands are enough. After a reset or a
    // foreign selection the number may differ, so it isn't checked there.
    EXPECT_EQ(join(), 2);
    ResetCard();
    join();
    IAS::CScuTerminal foreign(PcscService::kReader);
    // P1 04 selects an application by its name, which takes the card out of the application that
    // the first opening had left selected.
    IAS::CCard(foreign).select(0x04, 0x00, ByteVector(IasCard::OtherApplet().c_str()));
    join();
}

// Another program leaves the card in an application that has a PIN of the same number, and may have
// a folder of the same name, too.
TEST_F(SharedSessionTest, SendsPinsToItsApplicationOnly) {
    // The entry is 61 with length 12 (18 bytes): 4f with the 10 bytes of the application's name
    // makes 12 bytes, and 51 with the path 3f005015 makes 6. The lengths have to be changed along
    // with the content.
    m_card->AddFile(Info::kApplications, test::FromHex(std::string("61124f0a") +
                                                       IasCard::kApplication + "51043f005015"));
    bool hasFolder = false;
    bool isElsewhere = false;
    int strayPins = 0;
    // The function sees the commands before the card does. An answer takes the place of the
    // card's, and an empty result lets the command through.
    m_interference->Set([&](const auto& command) -> std::optional<test::FileCard::Answer> {
        // A selection by name decides where the card is. While it is elsewhere, other selections
        // succeed if the folder is meant to exist there, and a VERIFY (20) counts as stray only if
        // it carries data, since without data it just asks for the tries.
        if (command.ins == 0xa4 && command.p1 == 0x04)
            isElsewhere = test::ToHex(command.data) == IasCard::OtherApplet();
        else if (isElsewhere && command.ins == 0xa4 && hasFolder)
            return test::FileCard::Answer{0x9000};
        else if (isElsewhere && command.ins == 0x20 && !command.data.empty())
            ++strayPins;
        return {};
    });
    const auto card = Open(false);
    for (const bool has : {false, true}) {
        SCOPED_TRACE(has);
        hasFolder = has;
        IAS::CScuTerminal foreign(PcscService::kReader);
        // P2 0C asks for no answer data. The card is put into the other application anew in both
        // rounds, before the transaction of the test begins.
        IAS::CCard(foreign).select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str()));
        const CTransaction transaction(*card);
        // In the second round the tries aren't asked for, because that question might lead the
        // card back. The PIN is then the first thing wanted, and verify has to return to the
        // application itself instead of relying on a folder that answers.
        EXPECT_EQ(has ? 3 : PinOf(*card)->remainingTries(), 3);
        EXPECT_EQ(FailureOf([&] { PinOf(*card)->verify(ByteVector("31323334")); }), "");
        EXPECT_EQ(strayPins, 0);
    }
}

TEST_F(SharedSessionTest, DoesWithoutKeysWhatNeedsNoChannel) {
    const auto card = Open();
    const CTransaction transaction(*card);
    m_inserted->ClearLog();
    EXPECT_EQ(FailureOf([&] { card->secureMessaging(true); }), VC::ExcNoAccess);
    // Without keys there is nothing to authenticate with, so at most one command may be spent on
    // finding that out.
    EXPECT_LE(Commands(), 1);
    // The failed attempt must not spoil the open transaction: a file that needs no channel is
    // still read in it.
    EXPECT_EQ(Read(*card, kOpenFile), VectorOf(m_card->File("50154401")));
}

TEST_F(SharedSessionTest, KeepsToShortCommandsWhereTheReaderNeedsThem) {
    // Set before the card is opened, so opening has to cope with it as well. Commands with
    // extended lengths get status 6700, wrong length, and the rest pass.
    m_interference->Set([](const auto& command) {
        using Answer = test::Interference::Answer;
        return command.hasExtendedLengths ? std::optional(Answer{0x6700}) : std::nullopt;
    });
    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    EXPECT_EQ(card->enumCertificates(0, IAS::ACCESS_PUBLIC).size(), 2U);
    // A short command brings at most 256 bytes, so a longer certificate proves that it was put
    // together from several answers.
    EXPECT_EQ(card->enumCertificates(0, IAS::ACCESS_PUBLIC).front()->value().size() > 256, true);
}

TEST_F(SharedSessionTest, OpensAfterAnotherProcessDiedOpening) {
    using namespace std::chrono_literals;
    const ByteVector content = VectorOf(m_card->File("50154401"));
    for (int i = 0; i < 10; ++i) {
        SCOPED_TRACE(i);
        ChildProcess other([this](const auto& parent) {
            // The report comes before the first opening, so the delays of 0, 7, 14 up to 63 ms end
            // at different points of opening and reading.
            parent.Report('r');
            // The card object lives only until the end of the statement, so the child opens the
            // card again on each turn instead of opening it once.
            for (;;)
                Read(*Open(), kOpenFile);
            return 0;
        });
        EXPECT_EQ(other.Next(), 'r');
        std::this_thread::sleep_for(i * 7ms);
        other.Kill();
        // A fresh process must neither wait for something the killed one had taken nor believe
        // content that it had only half written.
        ChildProcess next([&](const auto&) { return Read(*Open(), kOpenFile) == content ? 0 : 1; });
        EXPECT_EQ(next.Join(), 0);
    }
}

// Such a card may have files all the same.
TEST_F(SharedSessionTest, AsksOnceForTheTransportPin) {
    m_user.passwords[TestUser::Verifier::TransportPin] = ByteVector("39383736");
    // The length of 8 has to be given, or the string would end at the first zero. The user enters
    // the four digits 9876 (39383736), while the card compares them filled up with zeros.
    m_card->SetTransportPin(std::string("9876\0\0\0\0", 8));
    const auto card = Open();
    EXPECT_EQ(m_user.timesAsked, 1);
    // The first opening still exists here, so the second one joins it and has no reason to ask.
    Open();
    EXPECT_EQ(m_user.timesAsked, 1);
}

namespace {

class ContactlessCardTest : public SharedSessionTest {
protected:
    // The card gives its files out only in a channel, which Open gets with a password when its
    // second argument is true.
    ContactlessCardTest() : SharedSessionTest(GuardedCard()) {}
};

} // namespace

TEST_F(ContactlessCardTest, AsksOnceForAllProcesses) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open(true, true);
        const bool isRight = Read(*card, kChannelFile) == ByteVector("0102030405");
        // The exit code is the number of times the child's user was asked, with 99 for wrong
        // content, so the expected 0 can't hide a failed read.
        return isRight ? m_user.timesAsked : 99;
    });
    const auto card = Open(true, true);
    EXPECT_EQ(Read(*card, kChannelFile), ByteVector("0102030405"));
    m_inserted->ClearLog();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Read(*card, kOpenFile), VectorOf(m_card->File("50154401")));
    // A General Authenticate (86) would mean that one of the two had opened the channel with the
    // password again.
    EXPECT_EQ(Commands("86"), 0);
    EXPECT_EQ(m_user.timesAsked, 1);

    // Look reads from the card itself, so this shows that the channel still works after the child
    // used it. The reset then ends the channel, and it has to come back without another question.
    EXPECT_EQ(Look(*card, kChannelFile), ByteVector("0102030405"));
    ResetCard();
    EXPECT_EQ(Read(*card, kChannelFile), ByteVector("0102030405"));
    EXPECT_EQ(m_user.timesAsked, 1);

    // No password for another card, also in the middle of a transaction.
    const CTransaction transaction(*card);
    // The exchange happens while the transaction is open, so no new transaction gets the chance to
    // notice it. The commands themselves have to fail.
    Exchange(GuardedCard());
    ResetCard();
    for (int i = 0; i < 2; ++i)
        EXPECT_ANY_THROW(card->ciaCard().getChallenge(0, 8));
    EXPECT_EQ(FailureOf([&] { card->ciaCard().getChallenge(0, 8); }), VC::ExcCardRemoved);
    // Not even an attempt to open a channel may have reached the new card, since the password was
    // entered for the other one.
    EXPECT_EQ(Commands(), 0);
}

TEST_F(ContactlessCardTest, LeavesTheNextCardsChannelAlone) {
    const auto card = Open(true, true);
    // Held by a pointer so that it can end at a chosen moment, after the next card has been
    // opened.
    auto transaction = std::make_unique<CTransaction>(*card);
    Exchange(GuardedCard());
    const auto next = Open(true, true);
    // Ending the old transaction may not touch the channel that now exists on the next card. If it
    // did, the read below would need a new handshake.
    transaction.reset();
    m_inserted->ClearLog();
    EXPECT_EQ(Read(*next, kChannelFile), ByteVector("0102030405"));
    EXPECT_EQ(Commands("86"), 0);
}

TEST_F(ContactlessCardTest, IsResetWhenNothingElseLogsOut) {
    // This PIN says that it couldn't log out, which leaves a reset as the way to take the login
    // from the card.
    class Pin : public IAS::VlmPin {
    public:
        using VlmPin::VlmPin;
        bool logout() override { return false; }
    };
    class Objects : public IAS::VlmCardObjects {
        std::shared_ptr<IAS::IAuth> pin(IAS::VlmCard& card,
                                        const IAS::ObjectHandle& handle) override {
            return std::make_shared<Pin>(card, handle);
        }
    };

    // Declared before the card, so that it is still there when the card is destroyed.
    Objects objects;
    IAS::VlmCard card(PcscService::kReader, {ByteVector(IasCard::Applet().c_str())}, true, true,
                      {objects, m_user});
    {
        const CTransaction transaction(card);
        EXPECT_FALSE(card.enumAuth(0).empty());
        // The PIN goes to the card directly, so the login is in place without the PIN object
        // having done it.
        card.ciaCard().verify(IasCard::kPin, ByteVector("31323334"));
    }
    card.cardCache()->updateMarker(IAS::ObjectsMarker); // another process has changed something
    const CTransaction transaction(card);
    EXPECT_NO_THROW(Read(card, kPinFile));
    card.logout();
    // Status 6982 says that the login is gone. The channel was lost along with it, yet the next
    // read opens it again without asking the user.
    EXPECT_EQ(test::StatusOf([&] { Read(card, kPinFile); }), 0x6982);
    EXPECT_EQ(Read(card, kChannelFile), ByteVector("0102030405"));
    EXPECT_EQ(m_user.timesAsked, 1);
}

// Another process must not wait for the user of this one.
TEST_F(ContactlessCardTest, OpensWhileAnotherProcessAsks) {
    class SlowUser : public TestUser {
    public:
        explicit SlowUser(const ChildProcess& other) : m_other(other) {}
        void Enter(Verifier& verifier, Verifier::Type type) override {
            // While the user thinks, the card has to be free. If the transaction went on, the
            // child couldn't open the card and the wait for its report would not end.
            verifier.stopTransaction();
            m_other.Tell();
            EXPECT_EQ(m_other.Next(), 'o');
            verifier.startTransaction();
            TestUser::Enter(verifier, type);
        }

    private:
        const ChildProcess& m_other;
    };

    const ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open(true, true);
        parent.Report('o');
        // The child stays with its card open while the parent goes on, so the parent returns to a
        // card that somebody else is using as well.
        parent.Wait();
        return 0;
    });
    SlowUser user(other);
    IAS::VlmCard card(PcscService::kReader, {ByteVector(IasCard::Applet().c_str())}, true, true,
                      {m_objects, user});
    EXPECT_EQ(Read(card, kChannelFile), ByteVector("0102030405"));
}

namespace {

// Cards that know this installation's key, which is an older or a newer one.
class KnownTerminalTest : public SharedSessionTest,
                          public testing::WithParamInterface<std::tuple<bool, bool>> {
protected:
    // Card() runs before the members exist, which is why it and what it calls are static. The test
    // parameters can be read by then.
    KnownTerminalTest() : SharedSessionTest(Card()) {}

    void SetUp() override {
        if (!test::CanSignStores())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_installation.AddKey(Section(), Key());
    }

    static bool IsContactless() { return std::get<0>(GetParam()); }
    static bool IsAes() { return std::get<1>(GetParam()); }
    // The section, the key reference and the key size belong together: 2 with 32 bytes for AES, 1
    // with 16 bytes for 3-DES. A change to one needs the same change in the others.
    static const char* Section() { return IsAes() ? "v4_aes256_2" : "v4_3des_1"; }
    static std::uint8_t KeyReference() { return IsAes() ? 2 : 1; }
    static test::Bytes Key() { return test::Bytes(IsAes() ? 32 : 16, 0x31); }

    static ByteVector Entry() {
        IAS::VlmDeviceAuth entry;
        entry.setAlgorithm("2 16 840 1 101 3 4 1 42");
        entry.setSymmetricRef(KeyReference());
        return entry.encode();
    }

    // The one with the newer key lists it, and without contacts it tells its last change only in a
    // channel.
    static std::shared_ptr<IasCard> Card() {
        Info information;
        if (IsAes()) {
            information.deviceAuthentication = test::BytesOf(Entry());
            if (IsContactless())
                information.lastUpdate = Info::LastUpdate::PinAndChannel;
        }
        const auto card = IsContactless() ? GuardedCard(information) : IssuedCard(information);
        // The key on the card is made from the installation's key, the serial number and the chip
        // number. The serial number is read from the card just issued, so the card has to exist
        // first.
        card->AddHandshake(test::CardKey(KeyReference(), Key(), card->File(Info::kSerialNumber),
                                         test::FromHex(Info::kChipNumber)));
        return card;
    }

    // Others may have the card before it is read.
    static bool ReadsSecret(IAS::VlmCard& card, const std::function<void()>& others = nullptr) {
        const CTransaction transaction(card);
        // This throws if there is no way to a channel, so the result is only about the content
        // that was read.
        card.secureMessaging(true);
        if (others)
            card.leaveDuring(others);
        const IAS::CCiaPath path{ByteVector(IasCard::kApplication), ByteVector(kChannelFile)};
        return card.getSharedFile(path, false)->read() == ByteVector("0102030405");
    }

    test::Installation m_installation;
};

} // namespace

// This gives four kinds of cards. The first value says whether the card is contactless and the
// second whether its key is AES, in the order in which the fixture takes them apart.
INSTANTIATE_TEST_SUITE_P(, KnownTerminalTest, testing::Combine(testing::Bool(), testing::Bool()));

TEST_P(KnownTerminalTest, AuthenticatesOnceForAllProcesses) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open(true, IsContactless());
        return ReadsSecret(*card) ? 0 : 1;
    });
    const auto card = Open(true, IsContactless());
    EXPECT_TRUE(ReadsSecret(*card));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_TRUE(ReadsSecret(*card));
    // The log wasn't cleared, so this counts from the start: one authentication (82) serves three
    // reads in two processes. After the reset below a new one is needed.
    EXPECT_EQ(Commands("82"), 1);

    ResetCard();
    EXPECT_TRUE(ReadsSecret(*card));
}

TEST_P(KnownTerminalTest, SpendsOneTryOfTheKeyForAllPrograms) {
    {
        // The block limits how long the wrong key is in force. After it, the right key of the
        // fixture has to work again.
        test::Installation wrong;
        wrong.AddKey(Section(), test::Bytes(Key().size(), 0x77));
        for (int program = 0; program < 3; ++program) {
            const auto card = Open(true, IsContactless());
            if (IsContactless()) // in the channel that the password has opened
                EXPECT_TRUE(ReadsSecret(*card));
            else
                EXPECT_THROW(ReadsSecret(*card), VC::CardFrameworkException);
        }
        // The three openings come one after the other, and yet the card saw one attempt. That the
        // key was refused has to be remembered beyond the program that tried it.
        EXPECT_EQ(Commands("82"), 1);
    }
    ResetCard();
    EXPECT_TRUE(ReadsSecret(*Open(true, IsContactless())));
    // The reset allows a new attempt, which is the second in the log and succeeds with the right
    // key.
    EXPECT_EQ(Commands("82"), 2);
}

// A card keeps its channel when nobody is left who knows it.
TEST_P(KnownTerminalTest, OpensWithTheChannelOfOthersOnTheCard) {
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    m_installation.AddUser(kNobody);
    ChildProcess other(
        [this](const auto& parent) {
            std::unique_ptr<IAS::VlmCard> card;
            for (int i = 0; i < 3; ++i) {
                parent.Wait();
                if (!card)
                    card = Open(true, IsContactless());
                parent.Report(ReadsSecret(*card) ? 'r' : 'f');
            }
            // The parent expects 1 without contacts and 0 otherwise: this user has to enter the
            // password once himself, since he doesn't share the channel of the other.
            return m_user.timesAsked;
        },
        kNobody);
    // These two openings end at once and leave a channel on the card that the next opening has to
    // replace.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(ReadsSecret(*Open(true, IsContactless())));
    const auto card = Open(true, IsContactless());
    const int timesAsked = m_user.timesAsked;
    // The two users take turns, and each time find the card in the channel of the other. Both have
    // to get back into their own without asking for the password again.
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        EXPECT_TRUE(ReadsSecret(*card));
        other.Tell();
        EXPECT_EQ(other.Next(), 'r');
    }
    EXPECT_EQ(other.Join(), IsContactless() ? 1 : 0);
    EXPECT_EQ(m_user.timesAsked, timesAsked);
}

TEST_P(KnownTerminalTest, GoesOnInItsChannelAfterOthersHadTheCard) {
    const auto card = Open(true, IsContactless());
    // The three calls go from harmless to hard: nobody uses the card, somebody opens it and reads
    // in a channel, and somebody resets it. The read afterwards takes place in the same
    // transaction.
    EXPECT_TRUE(ReadsSecret(*card, [] {}));
    EXPECT_TRUE(
        ReadsSecret(*card, [&] { EXPECT_TRUE(ReadsSecret(*Open(true, IsContactless()))); }));
    EXPECT_TRUE(ReadsSecret(*card, ResetCard));
}
