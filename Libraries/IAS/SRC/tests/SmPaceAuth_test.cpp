/*
 * Checks PACE, which opens a secure channel from a password, in two ways. With a ScriptedTerminal
 * the answers are plain status words, and tests compare the exact commands that the terminal side
 * makes of them. With a PaceCard a simulated card does the real handshake, so channels are opened,
 * used, lost, handed to other objects and opened again. Both start with EF.CardAccess, which tells
 * what the card can do and is remembered for later handshakes. The card object keeps only a
 * pointer to the channel object, so tests watch which one is registered and how long it lives.
 */
#include "IAS/SRC/Channels/SmPaceAuth.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/tests/CardTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "PaceHandshake.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <string>
#include <vector>

namespace {

using IAS::CSmPaceAuth;
using test::Bytes;
using test::FailureOf;
using test::IasCard;
using test::PaceHandshake;
using test::ScriptedTerminal;
using test::StatusOf;
using VC::ByteVector;

// ECDH, generic mapping, AES-128 on brainpoolP256r1.
constexpr const char* kCardAccess = "31143012060A04007F0007020204020202010202010D9000";
// Selects EF.CardAccess by its identifier 011C, in the notation of ScriptedTerminal::Sent().
constexpr const char* kSelect = "00A4000C 011C 256";

// What the card says to the commands that read EF.CardAccess, and then.
std::deque<std::string> AfterCardAccess(const std::deque<std::string>& answers) {
    // Selection, first read, and the read behind the end. The content is 22 bytes long, so the
    // second read starts at offset 0x16 and gets 6B00.
    std::deque<std::string> all{"9000", kCardAccess, "6B00"};
    all.insert(all.end(), answers.begin(), answers.end());
    return all;
}

TEST(SmPaceAuthTest, FindsPasswordsThatTheCardTakes) {
    // 9000 adds 1 for the MRZ, 2 for the CAN and 4 for the PIN. A count of tries matters only for
    // the PIN: 63C3 still adds 4, 63C1 adds 8, as the last try needs more than the PIN, and 63C0
    // adds nothing. For MRZ and CAN, 63C3 adds nothing either.
    const struct {
        std::deque<std::string> answers; // to MRZ, CAN and PIN
        int support;
    } cases[] = {{{"9000", "9000", "9000"}, 1 + 2 + 4}, {{"9000", "9000", "63C1"}, 1 + 2 + 8},
                 {{"6A88", "6A88", "63C1"}, 0},         {{"6A88", "9000", "63C3"}, 2 + 4},
                 {{"6A88", "9000", "63C0"}, 2},         {{"63C3", "63C3", "6A88"}, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.support);
        ScriptedTerminal terminal;
        terminal.answers = AfterCardAccess(c.answers);
        IAS::CCard card(terminal);
        int support = 0;
        CSmPaceAuth().getPaceSupport(card, support);
        EXPECT_EQ(support, c.support);
        // Three commands for EF.CardAccess and one for each password.
        EXPECT_EQ(terminal.Sent().size(), 6U);
    }
}

TEST(SmPaceAuthTest, AsksAnewWhatTheCardCanDo) {
    // The choice of protocol and password has 18 bytes of data, few enough to be logged in full.
    // Its last byte, 0D, is the curve's number from kCardAccess.
    const std::string announce =
        "0022C1A4 800A04007F000702020402028301028401" + std::string("0D 0");
    // 6A88 is final. The other two lead to one new read of EF.CardAccess and one more attempt,
    // which is refused as well and ends it.
    const struct {
        const char* refusal;
        std::vector<std::string> sent;
    } cases[] = {
        {"6A88", {announce}},
        {"6999", {announce, kSelect, "00B00000 256", "00B00016 256", announce}},
        {"6D00", {announce, kSelect, "00B00000 256", "00B00016 256", announce}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.refusal);
        ScriptedTerminal terminal;
        terminal.answers = AfterCardAccess({});
        IAS::CCard card(terminal);
        CSmPaceAuth pace;
        pace.getPaceInfo(card);
        // Drops the commands of the first read, so that only those of setupPace() are compared.
        terminal.Sent();
        terminal.answers = AfterCardAccess({c.refusal});
        // The first refusal meets what was remembered and so comes before the answers for the new
        // read. In the case of 6A88 the rest of the script stays unused.
        terminal.answers.push_front(c.refusal);
        EXPECT_NE(StatusOf([&] { pace.setupPace(card, CSmPaceAuth::Can); }), 0x9000);
        EXPECT_EQ(terminal.Sent(), c.sent);
    }
}

TEST(SmPaceAuthTest, ResetsTheCardThatRefusesCardAccess) {
    ScriptedTerminal terminal;
    terminal.otherwise = "6A82";
    IAS::CCard card(terminal);
    // The selections below still start with 00 and not with a proprietary class, and afterwards
    // the setting is back.
    card.setProprietaryClass(true);
    CSmPaceAuth pace;
    EXPECT_EQ(StatusOf([&] { pace.getPaceInfo(card); }), 0x6A82);
    // The first refusal leads to a reset and a single second attempt, whose status word is the one
    // reported.
    EXPECT_EQ(terminal.Sent(), (std::vector<std::string>{kSelect, "reset", kSelect}));
    EXPECT_TRUE(card.proprietaryClass());
    EXPECT_EQ(pace.flags() & 0x1F, 0);

    // Of the file that isn't a warning about tries.
    terminal.otherwise = "63C1";
    pace.setPacePassword(CSmPaceAuth::Can, ByteVector("31"));
    EXPECT_EQ(StatusOf([&] { pace.establish(card); }), 0x63C1);
    EXPECT_EQ(terminal.Sent(), (std::vector<std::string>{kSelect, "reset", kSelect}));
    // Here 63C0 answers the choice of the password and is only a warning, so the handshake goes
    // on. What comes out is the 6983 of the command after it.
    terminal.answers = AfterCardAccess({"63C0", "6983"});
    EXPECT_EQ(StatusOf([&] { pace.establish(card); }), 0x6983);
}

TEST(SmPaceAuthTest, NeedsAPassword) {
    ScriptedTerminal terminal;
    IAS::CCard card(terminal);
    CSmPaceAuth pace;
    // Without a password the call fails before EF.CardAccess is read, and the setter refuses an
    // empty password or one without a type.
    EXPECT_EQ(FailureOf([&] { pace.establish(card); }), VC::ExcFunctionNotAllowed);
    EXPECT_EQ(FailureOf([&] { pace.setPacePassword(CSmPaceAuth::Can, ByteVector()); }),
              VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { pace.setPacePassword(CSmPaceAuth::NoPassword, ByteVector("31")); }),
              VC::ExcIllegalParameter);
    EXPECT_TRUE(terminal.Sent().empty());
}

// ---- With a card ----

using Mapping = PaceHandshake::Mapping;
using Cipher = PaceHandshake::Cipher;
using Fault = PaceHandshake::Fault;

// Refuses the next choice of a password, as cards do whose protocols have changed.
class Refusal : public test::Handshake {
public:
    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command& command) override {
        // The test of the instruction comes first, so other commands don't use up the refusal.
        if (command.ins != 0x22 || !std::exchange(isDue, false))
            return std::nullopt;
        return test::FileCard::Answer{0x6999};
    }

    // Set by a test and cleared when the refusal is given, so it also tells whether that has
    // happened.
    bool isDue = false;
};

// An issued card that does PACE, in a reader.
struct PaceCard {
    explicit PaceCard(const PaceHandshake::Protocol& protocol = {})
        : pace(std::make_shared<PaceHandshake>(std::vector{protocol})) {
        // These three have to agree with PasswordOf(), which gives the same bytes to the terminal.
        pace->SetPassword(PaceHandshake::kMrz, Bytes(20, 0x7E));
        pace->SetPassword(PaceHandshake::kCan, {'1', '2', '3', '4', '5', '6'});
        pace->SetPassword(PaceHandshake::kPin, {'4', '7', '1', '1'});
        pace->Publish(*inserted);
        // Before the real handshake, so that it can refuse a command which that one would accept.
        inserted->AddHandshake(refusal);
        inserted->AddHandshake(pace);
    }

    std::shared_ptr<IasCard> inserted = IasCard::Issued();
    std::shared_ptr<Refusal> refusal = std::make_shared<Refusal>();
    std::shared_ptr<PaceHandshake> pace;
    // Built from the card above and used by the card object below, so the order of the members
    // matters.
    test::CardTerminal terminal{inserted};
    IAS::CCard card{terminal};
};

// The bytes of the digits 123456 and 4711. ByteVector takes the value before the count, the other
// way round than the vector in PaceCard. Any other type gets the PIN.
ByteVector PasswordOf(CSmPaceAuth::PasswordType type) {
    return type == CSmPaceAuth::Mrz   ? ByteVector(0x7E, 20)
           : type == CSmPaceAuth::Can ? ByteVector("313233343536")
                                      : ByteVector("34373131");
}

// Asks for all of the protection from the start. Without a type it has no password and can only go
// on with a restored channel until one is set.
struct Channel : CSmPaceAuth {
    Channel() { setFlags(0x1F); }
    explicit Channel(PasswordType type) : Channel() { setPacePassword(type, PasswordOf(type)); }
};

// Reads through the channel, and nowhere else.
void ExpectProtected(PaceCard& c) {
    // Only the commands from here on count, so an unprotected handshake before it does no harm.
    c.terminal.log.clear();
    c.card.select(4, 0, ByteVector(IasCard::kApplication));
    c.card.select(0, 0, ByteVector("4401"));
    // More than the 256 bytes that a short answer holds.
    EXPECT_EQ(c.card.readBinary(0, 1000).size(), 1000);
    EXPECT_TRUE(c.card.sm());
    EXPECT_EQ(c.terminal.PlainCommands(), 0);
}

TEST(SmPaceAuthTest, OpensAChannelWithEveryProtocolAndPassword) {
    std::vector<PaceHandshake::Protocol> protocols;
    for (const Mapping mapping : {Mapping::Generic, Mapping::Integrated}) {
        for (const Cipher cipher :
             {Cipher::TripleDes, Cipher::Aes128, Cipher::Aes192, Cipher::Aes256})
            protocols.push_back({mapping, cipher});
        // Parameters that the card describes itself: a named curve under its own number 40, and
        // one given by its explicit parameters without a number.
        protocols.push_back({mapping, Cipher::Aes128, 40, "prime256v1"});
        protocols.push_back({mapping, Cipher::Aes256, std::nullopt, "brainpoolP384r1", true});
    }
    // Every standardized curve, too: P-224 has no integrated mapping.
    for (std::uint8_t curve = 8; curve <= 18; ++curve) {
        protocols.push_back({Mapping::Generic, Cipher::Aes128, curve});
        if (curve != 10)
            protocols.push_back({Mapping::Integrated, Cipher::Aes256, curve});
    }
    // 12 protocols from the first loop and 21 from the second, each with three passwords, make 99
    // channels.
    for (const PaceHandshake::Protocol& protocol : protocols) {
        PaceCard c(protocol);
        for (const auto type : {CSmPaceAuth::Mrz, CSmPaceAuth::Can, CSmPaceAuth::Pin}) {
            SCOPED_TRACE(std::to_string(int(protocol.mapping)) + " " +
                         std::to_string(int(protocol.cipher)) + " on " +
                         std::to_string(protocol.parameterId.value_or(0)) + " by " +
                         std::to_string(type));
            Channel channel(type);
            channel.establish(c.card);
            ExpectProtected(c);
            // The channel object ends with this round, and the card object must not keep a pointer
            // to it.
            c.card.setSecureMessageHandler(nullptr);
        }
    }
}

// Somebody in between could have put it into EF.CardAccess, to learn the PIN.
TEST(SmPaceAuthTest, RefusesACardsOwnWeakCurve) {
    // The curve is refused both by its name and by explicit parameters, before the password is of
    // use to anybody.
    for (const bool isExplicit : {false, true}) {
        PaceCard c({Mapping::Generic, Cipher::Aes128, 40, "secp160r1", isExplicit});
        Channel channel(CSmPaceAuth::Pin);
        EXPECT_EQ(FailureOf([&] { channel.establish(c.card); }), VC::ExcFail);
        EXPECT_FALSE(channel.active());
    }
}

TEST(SmPaceAuthTest, OpensTheNextChannelWithinTheFirst) {
    for (const Cipher cipher : {Cipher::TripleDes, Cipher::Aes256}) {
        PaceCard c({Mapping::Generic, cipher});
        Channel channel(CSmPaceAuth::Can);
        channel.establish(c.card);
        c.terminal.log.clear();
        channel.getPaceInfo(c.card);
        EXPECT_TRUE(c.card.sm());
        EXPECT_EQ(c.terminal.PlainCommands(), 0);
        // Kept to show below that the second handshake really led to new keys.
        const ByteVector first = channel.save();

        // A wrong PIN costs neither the channel nor its protection.
        channel.setPacePassword(CSmPaceAuth::Pin, ByteVector("30303030"));
        // With false the handshake runs within the open channel. The PIN has three tries, and 63C2
        // says that two are left.
        EXPECT_EQ(StatusOf([&] { channel.establish(c.card, false); }), 0x63C2);
        EXPECT_TRUE(channel.active());
        ExpectProtected(c);

        // What the card can do is read again through the channel.
        c.refusal->isDue = true;
        channel.setPacePassword(CSmPaceAuth::Pin, PasswordOf(CSmPaceAuth::Pin));
        channel.establish(c.card, false);
        // The refusal was given, and establish() succeeded nevertheless: it read EF.CardAccess
        // again and repeated the choice.
        EXPECT_FALSE(c.refusal->isDue);
        EXPECT_EQ(c.terminal.PlainCommands(), 0);
        // Starts with the opposite of what is expected, so the comparison itself has to clear it.
        bool hasSameKeys = true;
        bool isAhead = false;
        CSmPaceAuth::compareState(first, channel.save(), hasSameKeys, isAhead);
        EXPECT_FALSE(hasSameKeys);
        ExpectProtected(c);
    }
}

TEST(SmPaceAuthTest, LastTryOfThePinNeedsTheCan) {
    PaceCard c;
    Channel channel(CSmPaceAuth::Pin);
    channel.setPacePassword(CSmPaceAuth::Pin, ByteVector("30303030"));
    EXPECT_EQ(StatusOf([&] { channel.establish(c.card); }), 0x63C2);
    // Set again although it is the same, because a password that the card has refused isn't used a
    // second time.
    channel.setPacePassword(CSmPaceAuth::Pin, ByteVector("30303030"));
    EXPECT_EQ(StatusOf([&] { channel.establish(c.card); }), 0x63C1);
    int support = 0;
    channel.getPaceSupport(c.card, support);
    EXPECT_EQ(support, 1 + 2 + 8);

    channel.setPacePassword(CSmPaceAuth::Pin, PasswordOf(CSmPaceAuth::Pin));
    // Even the right PIN is refused now. The CAN has to open a channel first, and the PIN then
    // runs within it, which is what the false below is for.
    EXPECT_EQ(StatusOf([&] { channel.establish(c.card); }), 0x6985);
    channel.setPacePassword(CSmPaceAuth::Can, PasswordOf(CSmPaceAuth::Can));
    channel.establish(c.card);
    channel.setPacePassword(CSmPaceAuth::Pin, PasswordOf(CSmPaceAuth::Pin));
    channel.establish(c.card, false);
    ExpectProtected(c);
}

// Another program has changed it, and every command finds the channel lost.
TEST(SmPaceAuthTest, SpendsOneTryOfAPinThatIsWrongNow) {
    PaceCard c;
    Channel channel(CSmPaceAuth::Pin);
    channel.establish(c.card);
    // The channel object still remembers the old PIN, and the reset takes the channel from the
    // card. The next command thus opens it anew with a PIN that has become wrong.
    c.pace->SetPassword(PaceHandshake::kPin, {'9', '9', '9', '9'});
    c.inserted->Reset();
    const auto select = [&] { c.card.select(0, 0, ByteVector("3F00")); };
    EXPECT_EQ(StatusOf(select), 0x63C2);
    c.terminal.log.clear();
    c.card.smon();
    // The wrong PIN has been forgotten, so the command fails without a word to the card. Otherwise
    // each further command would cost a try until the PIN is blocked.
    EXPECT_EQ(FailureOf(select), VC::ExcNoAccess);
    EXPECT_FALSE(c.card.sm());
    EXPECT_EQ(c.terminal.log, std::vector<std::string>{});

    channel.setPacePassword(CSmPaceAuth::Pin, ByteVector("39393939"));
    channel.establish(c.card);
    ExpectProtected(c);
}

// Whoever asks for passwords makes a channel for each, and the card object keeps the last one.
TEST(SmPaceAuthTest, OpensAfterAFailedChannelIsGone) {
    PaceCard c;
    auto wrong = std::make_unique<Channel>(CSmPaceAuth::Can);
    wrong->setPacePassword(CSmPaceAuth::Can, ByteVector("30303030"));
    // Registers the object that is destroyed below while the next one is still to come. Its failed
    // establish() must leave nothing that makes the card object use it again.
    c.card.setSecureMessageHandler(wrong.get());
    // For the CAN the card tells no number of tries, unlike for the PIN.
    EXPECT_EQ(StatusOf([&] { wrong->establish(c.card); }), 0x6300);
    wrong.reset();
    Channel right(CSmPaceAuth::Can);
    right.establish(c.card);
    ExpectProtected(c);
}

TEST(SmPaceAuthTest, AnotherObjectGoesOnWithTheChannel) {
    for (const Cipher cipher : {Cipher::TripleDes, Cipher::Aes128, Cipher::Aes256}) {
        PaceCard c({Mapping::Integrated, cipher});
        Channel first(CSmPaceAuth::Can);
        first.establish(c.card);
        Channel second;
        // Only the saved state is handed over; the second object has no password and couldn't open
        // the channel by itself.
        second.restore(first.save());
        c.card.setSecureMessageHandler(&second);
        c.card.smon();
        ExpectProtected(c);
        // The first one opens it anew, with the cipher that it had before.
        first.restore(second.save());
        c.card.setSecureMessageHandler(&first);
        c.card.smon();
        // The card forgets the channel without the terminal's knowledge. The selection notices it
        // and opens a new one with the password that the first object still has.
        c.inserted->Reset();
        c.card.select(0, 0, ByteVector("3F00"));
        ExpectProtected(c);
        c.inserted->Reset();
        c.terminal.log.clear();
        first.establish(c.card);
        // The choice of the password and the four steps of the handshake. What EF.CardAccess said
        // is still known and isn't read again.
        EXPECT_EQ(c.terminal.log.size(), 5U);
        ExpectProtected(c);
    }
}

TEST(SmPaceAuthTest, FailureEndsWithTheLastCommandOfTheHandshake) {
    // The answer to a command with that data object is the terminal's own data.
    const auto echo = [](int tag) {
        return [tag](const IAS::CCardCommand& command, Bytes& answer) {
            // The data starts with the template's tag and length, so the tag of the object within
            // is at index 2.
            if (command.ins != 0x86 || command.data.size() < 3 || command.data[2] != tag)
                return;
            answer.assign(command.data.begin(), command.data.end());
            // The answer's tag is one higher than the command's, so 81 becomes 82 and 85 becomes
            // 86. Without this the answer would fail for its form and not for its content.
            ++answer[2];
            answer.insert(answer.end(), {0x90, 0x00});
        };
    };
    const auto compress = [](const IAS::CCardCommand& command, Bytes& answer) {
        // Byte 4 is the first of the card's point, which tells its form; 2 announces a compressed
        // one.
        if (command.ins == 0x86 && command.data.size() > 2 && command.data[2] == 0x83)
            answer.at(4) = 2;
    };
    const struct {
        const char* name;
        Fault fault;
        std::function<void(const IAS::CCardCommand&, Bytes&)> onAnswer;
        const char* password;
        const char* failure;
        // Shows the step at which it ends: 2 after the mapping, 3 after the exchange of keys, 4
        // after the tokens. No password is judged before the last step.
        std::size_t commands; // of GENERAL AUTHENTICATE
    } cases[] = {
        {"wrong password", Fault::None, {}, "313233343537", "IsoException", 4},
        {"mapping point off the curve",
         Fault::MappingPointOffCurve,
         {},
         "313233343536",
         VC::ExcFail,
         2},
        {"key off the curve", Fault::KeyOffCurve, {}, "313233343536", VC::ExcFail, 3},
        {"echo", Fault::Echo, {}, "313233343536", VC::ExcFail, 3},
        {"compressed key", Fault::None, compress, "313233343536", VC::ExcFail, 3},
        {"echoed mapping point", Fault::None, echo(0x81), "313233343536", VC::ExcFail, 2},
        {"echoed token", Fault::None, echo(0x85), "313233343536", VC::ExcMessageIntegrityError, 4},
        {"wrong token", Fault::WrongToken, {}, "313233343536", VC::ExcMessageIntegrityError, 4},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        PaceCard c;
        Channel channel;
        // Done before the log is cleared, so that it holds only the handshake itself.
        channel.getPaceInfo(c.card);
        c.terminal.log.clear();
        c.pace->Misbehave(test.fault);
        c.terminal.onAnswer = test.onAnswer;
        channel.setPacePassword(CSmPaceAuth::Can, ByteVector(test.password));
        c.card.setSecureMessageHandler(&channel);
        c.card.smon();
        // A command that needs the channel: it isn't sent.
        EXPECT_EQ(FailureOf([&] { c.card.select(0, 0, ByteVector("3F00")); }), test.failure);
        // One command for the choice of the password and those of the handshake. The selection
        // that asked for the channel isn't among them, so it never goes out unprotected.
        EXPECT_EQ(c.terminal.log.size(), 1 + test.commands);
        EXPECT_FALSE(channel.active());
        EXPECT_FALSE(c.card.sm());
        // The wish for protection outlives the failure, though the channel is inactive and the
        // card object no longer uses it.
        EXPECT_EQ(channel.flags() & 0x1F, 0x1F);
    }
}

} // namespace
