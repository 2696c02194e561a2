/*
 * Tests the protected channel between a card unit and a simulated card, mostly by what the card's
 * log shows of it. AskForPin() is the usual probe: it needs a channel, changes nothing on the
 * card, and gives 63C3 when the channel works but 0 when the unit declines to open one. Units in
 * several processes share a channel, and the tests count authentications to see when it is used
 * again, replaced or withheld. A refused authentication may cost the card's key a try, so a
 * surplus one counts as an error even if the result is right.
 */
#include "Ciphers.h"
#include "CoreLib/CardFrameworkException.h"
#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "Tlv.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <functional>

using namespace test;
using SCU::ResponseApdu;
using VC::ByteVector;

namespace {

using Fault = SymmetricAuthentication::Fault;

// The lengths nest: 296 bytes (0128) with their four bytes of tag and length make 300 (012C), and
// with the nine before them 309 in all. That is too much for a short command. The repeated 33 is
// easy to find in a log if it travels in plain.
const ByteVector kLongObject = ByteVector("7B03800101 A482012C 81820128") +=
    ByteVector(static_cast<unsigned char>(0x33), 296);
const Bytes kMasterKey = FromHex(KestrelCard::kMasterKey);
// The answer to a VERIFY without data: the PIN isn't verified and three tries are left.
constexpr unsigned short kNotVerified = 0x63C3;
constexpr uid_t kNobody = 65534;

class SecureChannelTest : public CardUnitTest {
protected:
    // 80 82 is EXTERNAL AUTHENTICATE, the command that can cost a try. The count starts again
    // whenever a test clears the log.
    long Authentications() const { return Count("80820000"); }

    // Asks whether the PIN is verified, with a MAC.
    static unsigned short AskForPin(CardUnit& unit) {
        // The level stays set in the unit afterwards. The empty PIN makes the command a question,
        // so it can be repeated hundreds of times without using up tries.
        unit.SetSecurityLevel(1);
        ResponseApdu response;
        unit.Verify(KestrelCard::kPin, ByteVector(), response);
        return response.GetSw();
    }
    unsigned short AskForPin() { return AskForPin(m_unit); }

    // Whether another program can ask, which may be another user's.
    static bool CanAskElsewhere(uid_t user = 0) {
        ChildProcess other(
            [](const auto&) {
                CardUnit unit;
                OpenUnit(unit);
                // The result leaves the child as its exit code, so 0 stands for success.
                return AskForPin(unit) == kNotVerified ? 0 : 1;
            },
            user);
        return other.Join() == 0;
    }
};

// What a terminal makes of a command, for the published keys.
std::string Protected(const Bytes& command, const Bytes& objects, const Bytes& covered,
                      const std::string& le) {
    Bytes header = Slice(command, 0, 4);
    header[0] |= 0x0c;
    // The counter comes first in what the MAC covers. It is one higher than the start value that
    // protect() sets, ...C226, because it is raised before each command.
    Bytes text = Joined({FromHex("887022120c06c227"), header});
    // With objects behind it the header is padded to a block of its own. Without them the Pad()
    // below does that, from 8 + 4 bytes to 16, and padding here as well would add a block and
    // change the MAC.
    if (!covered.empty())
        Append(text, Joined({FromHex("80000000"), covered}));
    Pad(text, 8);
    const Bytes key = FromHex("f1cb1f1fb5adf208806b89dc579dc1f8");
    const Bytes data = Joined({objects, Encode(0x8e, Mac(Cipher::TripleDes, key, text))});
    // The length covers the objects and the ten bytes of the MAC object: 970110 gives 3 + 10 = 13,
    // or 0d. The cast leaves room for short commands only.
    return ToHex(Joined({header, {static_cast<std::uint8_t>(data.size())}, data})) + le;
}

} // namespace

TEST_F(SecureChannelTest, ProtectsCommands) {
    enum Form { WithMac, Encrypted };
    // "@" stands for the cryptogram of the data.
    const struct {
        Form form;
        const char* command;
        const char* objects;
        // Differs just for the encrypted 00cb commands, where the MAC covers a length that is 0c
        // higher than the one sent, cut to one byte: 20 becomes 2c, and f8 becomes 04.
        const char* covered; // null for the same
        // What follows the MAC object unprotected.
        const char* le;
    } cases[] = {
        {WithMac, "00220001", "", nullptr, ""},
        {WithMac, "00b0000010", "970110", nullptr, ""},
        {WithMac, "00d60000 03 010203", "8103010203", nullptr, ""},
        {WithMac, "00cb00ff 03 010203 20", "8103010203 970120", nullptr, ""},
        {WithMac, "00200081", "8100", nullptr, ""},
        {WithMac, "0020008100", "8100", nullptr, "00"},
        {WithMac, "002a9e9a00", "8100", nullptr, "00"},
        {WithMac, "002a8086 03 010203 00", "8103010203", nullptr, "00"},
        {WithMac, "000e0000", "8100", nullptr, ""},
        {Encrypted, "00b0000010", "970110", nullptr, ""},
        {Encrypted, "00d60000 03 010203", "@", nullptr, ""},
        {Encrypted, "00cb00ff 03 010203 20", "@970120", "@97012c", ""},
        {Encrypted, "00cb00ff 08 0102030405060708 f8", "@9701f8", "@970104", ""},
    };
    SCU::SecureMessagingSSCFilter& filter = m_unit.GetSecureMessagingSSCFilter();
    // From ICAO Doc 9303-11, D.3 and D.4.
    const auto protect = [&](Form form, const std::string& text) {
        // Starting afresh for each command puts the counter back, so that the cases don't depend
        // on their order and Protected() can use one fixed value. The session keys that come from
        // these two halves are those written out in Protected() and below.
        filter.SetInitializeMode(ByteVector("0B795240CB7049B01C19B33E32804F0B"),
                                 ByteVector("0B4F80323EB3191CB04970CB4052790B"),
                                 ByteVector("887022120C06C226"));
        SCU::CommandApdu command{ByteVector(text.c_str())};
        form == WithMac ? m_unit.ComputeMACApdu_(command)
                        : m_unit.ComputeEncryptedMacApdu_(command);
        const ByteVector& bytes = command.GetBytes();
        return ToHex({bytes.begin(), bytes.end()});
    };
    // A complete published command first, as a check that doesn't rest on Protected(). Its length
    // 15 is 21: eleven bytes for the cryptogram object and ten for the MAC.
    EXPECT_EQ(protect(Encrypted, "00a4020c 02 011e"),
              "0ca4020c158709016375432908c044f68e08bf8b92d635ff24f8");
    for (const auto& [form, text, objects, covered, le] : cases) {
        const Bytes command = FromHex(text);
        const auto fill = [&](std::string parts) {
            // An empty string is fine here, as its element 0 is the closing zero.
            if (parts[0] != '@')
                return FromHex(parts);
            // Takes the data of a short command, whose length is its fifth byte. It is padded even
            // when it fills whole blocks: the eight bytes in the last case become sixteen.
            Bytes data = Slice(command, 5, command[4]);
            Pad(data, 8);
            const Bytes key = FromHex("979ec13b1cbfe9dcd01ab0fed307eae5");
            const Bytes cryptogram = Encrypt(Cipher::TripleDes, key, Bytes(8), data);
            // The 01 before the cryptogram names the kind of padding and isn't encrypted.
            return Joined({Encode(0x87, Joined({{1}, cryptogram})), FromHex(parts.substr(1))});
        };
        EXPECT_EQ(protect(form, text), Protected(command, fill(objects),
                                                 fill(covered != nullptr ? covered : objects), le))
            << text;
    }
}

TEST_F(SecureChannelTest, BringsWhatMustNotTravelInPlain) {
    const ByteVector pin("31323334");
    const ByteVector object("7B03800101 A406950108830182");
    ResponseApdu response;
    const struct {
        int level;
        // How the command must begin in the log. The 0c in the class shows protection even where
        // the level is 0, and 1c adds the bit for a chained command.
        const char* header;
        std::function<void()> send;
    } cases[] = {
        {0, "0cdb00ff", [&] { m_unit.PutData(0, object, response); }},
        {1, "0c200081", [&] { m_unit.Verify(KestrelCard::kPin, pin, response); }},
        {0, "0c460202", [&] { m_unit.GeneratePublicKeyPair(2, ByteVector("010001"), response); }},
        {1, "0c240081", [&] { m_unit.ChangeReferenceData(KestrelCard::kPin, pin, pin, response); }},
        {2, "0c200081", [&] { m_unit.Verify(KestrelCard::kPin, pin, response); }},
        // Behind the PINs: before each of them the card is asked for this object.
        {0, "1cdb00ff", [&] { m_unit.PutData(0, kLongObject, response); }},
        {2, "0cb00000", [&] { m_unit.ReadBinary(0, 8, response); }},
    };
    // The read in the last case names no file, so one has to be selected beforehand.
    m_unit.SelectFileByPathFromRoot(ByteVector("50154403"), response);
    for (const auto& [level, header, send] : cases) {
        m_inserted.ClearLog();
        m_unit.SetSecurityLevel(level);
        send();
        EXPECT_EQ(response.GetSw(), 0x9000) << header;
        // More than one is allowed, because the long object goes out in pieces.
        EXPECT_GT(Count(header), 0) << header;
        for (const std::string& line : m_inserted.Log()) {
            // Neither the PIN nor the filling of the long object may be readable, also at level 1,
            // which would otherwise add just a MAC.
            EXPECT_EQ(line.find("31323334"), line.npos) << line;
            EXPECT_EQ(line.find("33333333"), line.npos) << line;
        }
    }
    // The answer of the last case, already decrypted. The file has five bytes although eight were
    // asked for.
    EXPECT_EQ(response.GetData(), ByteVector("0102030405"));
}

TEST_F(SecureChannelTest, HasRoomForLongCommands) {
    const auto card = KestrelCard::Issued(KestrelCard::Model::Corvane);
    const InsertedCard inserted(card, PcscService::kSecondReader);
    CardUnit unit;
    OpenUnit(unit, PcscService::kSecondReader);
    EXPECT_EQ(AskForPin(unit), kNotVerified);
    ResponseApdu response;
    unit.PutData(0, kLongObject, response);
    EXPECT_EQ(response.GetSw(), 0x9000);
    // An extended length, 0147 or 327. The 309 bytes are padded to 312, the padding indicator
    // makes 313, tag and length of the cryptogram object 317, and the MAC object adds ten.
    EXPECT_EQ(inserted.Log().back().substr(0, 14), "0cdb00ff000147");
}

TEST_F(SecureChannelTest, ProcessesShareIt) {
    constexpr int kOperations = 200;
    const auto work = [](CardUnit& unit) {
        int done = 0;
        // Stops at the first wrong answer, so the number tells how far a process came.
        while (done < kOperations && AskForPin(unit) == kNotVerified)
            ++done;
        return done;
    };
    ChildProcess other([&](const auto&) {
        CardUnit unit;
        OpenUnit(unit);
        return work(unit);
    });
    EXPECT_EQ(work(m_unit), kOperations);
    EXPECT_EQ(other.Join(), kOperations);
    // One authentication serves both processes, so they must agree on keys and counter at each
    // command. The exact number of VERIFY commands shows that none had to be repeated.
    EXPECT_EQ(Authentications(), 1);
    EXPECT_EQ(Count("0c200081"), 2 * kOperations);
}

TEST_F(SecureChannelTest, EndsWithAWrongMac) {
    EXPECT_EQ(AskForPin(), kNotVerified);
    m_card->SpoilNextAnswer();
    EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
    // A wrong MAC in an answer ends the channel at once, and the failed command isn't tried again:
    // the second authentication belongs to the next call.
    EXPECT_FALSE(m_unit.IsAuthenticate());
    EXPECT_EQ(Authentications(), 1);
    EXPECT_EQ(AskForPin(), kNotVerified);
    EXPECT_EQ(Authentications(), 2);
}

TEST_F(SecureChannelTest, OpensAgainWhenTheCardGaveItUp) {
    EXPECT_EQ(AskForPin(), kNotVerified);
    // Puts the unit's counter out of step with the card's, so the card rejects the next MAC.
    // Unlike a spoiled answer this is repaired within the call, and the caller sees only the right
    // result.
    m_unit.GetSecureMessagingSSCFilter().SetSSC(ByteVector("0102030405060708"));
    EXPECT_EQ(AskForPin(), kNotVerified);
    EXPECT_EQ(Authentications(), 2);
}

TEST_F(SecureChannelTest, IsNotAskedForAfterARefusal) {
    // What is remembered of a refusal: 63C2 leaves two tries, while 63C0 and 6982, which has no
    // number in it, both leave one.
    for (const auto& [status, tries] : {std::pair(0x63C0, 1), {0x6982, 1}, {0x63C2, 2}}) {
        m_card->RefuseAuthentication(static_cast<std::uint16_t>(status));
        EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
        EXPECT_EQ(m_unit.GetContext().GetMutualAuthTryLeft(), tries);
        EXPECT_EQ(m_unit.GetSecurityLevel(), 1);

        m_inserted.ClearLog();
        EXPECT_EQ(AskForPin(), 0);
        // Filled with a success beforehand, to show that a command which isn't sent clears it. At
        // 300 bytes it also covers the way that long commands take.
        ResponseApdu response(ByteVector("9000"));
        m_unit.PutData(0, ByteVector(static_cast<unsigned char>(1), 300), response);
        EXPECT_EQ(response.GetSw(), 0);
        // After a refusal nothing at all reaches the card. The caller gets status 0 in place of an
        // answer.
        EXPECT_EQ(m_inserted.Log(), std::vector<std::string>());

        m_card->RefuseAuthentication(0x9000);
        if (tries > 1) // it has found the key to be wrong
            continue;
        // With one try remembered, an explicit call may still authenticate, and its success lets
        // ordinary commands through again.
        m_unit.Authenticate();
        EXPECT_EQ(AskForPin(), kNotVerified);
        // Clears the flag for authentication alone, so that the next round has to open a channel
        // and meets its refusal.
        m_unit.GetContext().ChangeState(~SCU::State_Authenticated, 0);
    }
    // After 63C2 even the explicit call is held back, although the card would now accept it. The
    // count is 0 because the log was cleared after the refused attempt.
    EXPECT_THROW(m_unit.Authenticate(), VC::CardFrameworkException);
    EXPECT_EQ(Authentications(), 0);
}

TEST_F(SecureChannelTest, AWrongKeyCostsOneTry) {
    const Bytes cardsKey(16, 0x77);
    m_card->SetMasterKey(cardsKey);
    EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
    EXPECT_EQ(Authentications(), 1);

    m_inserted.Pull();
    // The same card comes back with a new log. What is known about the refused key must survive
    // that, and hold for other programs too.
    const InsertedCard again(m_card);
    for (int program = 0; program < 3; ++program)
        EXPECT_FALSE(CanAskElsewhere());
    // Only root can start the child as another user.
    if (geteuid() == 0) {
        m_installation.AddUser(kNobody);
        EXPECT_FALSE(CanAskElsewhere(kNobody));
    }
    OpenUnit(m_unit);
    // Opening the unit again doesn't bring a new attempt: the first question throws, later ones
    // give 0, and the card sees neither.
    EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
    EXPECT_EQ(AskForPin(), 0);
    EXPECT_EQ(Count(again, "8082"), 0);

    InstalledKeys keys;
    // The refusal applies to the key that was tried and not to the card as such, so a different
    // key under the same name gets its one attempt.
    keys.AddKey("v3_3des_1", cardsKey);
    EXPECT_EQ(AskForPin(), kNotVerified);
    EXPECT_EQ(Count(again, "8082"), 1);
}

// The card may block its key after some attempts.
TEST_F(SecureChannelTest, IsAskedForOnceInARepair) {
    ResponseApdu response;
    m_unit.SelectFileByPathFromRoot(ByteVector("50154401"), response);
    EXPECT_EQ(AskForPin(), kNotVerified);
    // The channel has to be broken first, or the reset would find it usable and the prepared
    // refusal would never be met.
    m_unit.GetSecureMessagingSSCFilter().SetSSC(ByteVector("0102030405060708"));
    m_card->RefuseAuthentication(0x63C2);
    m_inserted.ClearLog();
    EXPECT_EQ(m_unit.ResetCardConnection_(false, false), 0);
    // 0 and not an exception: the reset has already spent the attempt, and its refusal holds for
    // this question.
    EXPECT_EQ(AskForPin(), 0);
    EXPECT_EQ(Authentications(), 1);
}

TEST_F(SecureChannelTest, AnotherCardIsNotAskedForIt) {
    EXPECT_EQ(AskForPin(), kNotVerified);
    m_inserted.Pull();
    const auto card = KestrelCard::Issued();
    card->SetChipNumber(FromHex("6123 01020304 0506"));
    const InsertedCard inserted(card);
    EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
    // With position 0 rfind() matches only at the start of the line, so each command must be a GET
    // DATA (00ca). The new card may be asked who it is, but gets no authentication.
    for (const std::string& line : inserted.Log())
        EXPECT_EQ(line.rfind("00ca", 0), 0U) << line;
}

// Such cards tell who they are only in their applet.
TEST_F(SecureChannelTest, AnotherCardWithABlankChipIsNotAskedForIt) {
    m_inserted.Pull();
    const auto card = KestrelCard::Issued();
    card->SetChipNumber(Bytes(8));
    InsertedCard inserted(card);
    OpenUnit(m_unit);
    EXPECT_EQ(AskForPin(), kNotVerified);
    inserted.Pull();
    const auto other = KestrelCard::Issued();
    other->SetChipNumber(Bytes(8));
    // Both chips report zeros, so the serial number is all that tells the cards apart.
    other->SetSerialNumber(FromHex("1112131415161718"));
    const InsertedCard otherInserted(other);
    m_unit.Reconnect();
    // Having found another card, the unit has to stay closed instead of going on with it.
    EXPECT_FALSE(m_unit.IsOpen(false));
    EXPECT_EQ(Count(otherInserted, "8082"), 0);
}

TEST_F(SecureChannelTest, DoesNotOpenWithAForgedCard) {
    // The card must prove that it knows the key as well. A bad proof throws but doesn't count as a
    // refusal of the key, so the next question may authenticate at once.
    for (const Fault fault : {Fault::WrongMac, Fault::StaleChallenge, Fault::ShortAnswer}) {
        m_card->Misbehave(fault);
        EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
        EXPECT_FALSE(m_unit.IsAuthenticate());
        m_card->Misbehave(Fault::None);
        EXPECT_EQ(AskForPin(), kNotVerified);
        m_unit.GetContext().ChangeState(~SCU::State_Authenticated, 0);
    }
}

TEST_F(SecureChannelTest, NeedsAKeyForTheCard) {
    InstalledKeys keys;
    EXPECT_THROW(AskForPin(), VC::CardFrameworkException);
    EXPECT_EQ(m_inserted.Log(), std::vector<std::string>());
    keys.AddKey("v3_3des_3", kMasterKey);
    // The number at the end of the key's name has to agree with the one the card gives for its
    // key, here 3.
    m_card->SetMasterKey(kMasterKey, 3);
    EXPECT_EQ(AskForPin(), kNotVerified);
}

TEST_F(SecureChannelTest, NeedsRandomNumbers) {
    struct UnitWithoutRandom : CardUnit {
        // A result other than 0 reports failure. The unit has to stop then, before the first
        // command, since a challenge that isn't random would prove nothing about the card.
        int GetTerminalRandom(int, ByteVector&) override { return 1; }
    } unit;
    OpenUnit(unit);
    m_inserted.ClearLog();
    EXPECT_THROW(AskForPin(unit), VC::CardFrameworkException);
    EXPECT_EQ(m_inserted.Log(), std::vector<std::string>());
}

TEST_F(SecureChannelTest, OutlastsAProcessThatDiesWithIt) {
    for (const bool isSent : {false, true}) {
        EXPECT_EQ(AskForPin(), kNotVerified);
        ChildProcess other([&](const ChildProcess::Parent& parent) {
            CardUnit unit;
            OpenUnit(unit);
            // The child is killed while it holds this lock, so the parent must be able to get past
            // it.
            unit.LockCardAccess();
            SCU::CommandApdu command(ByteVector("0020008100"));
            ResponseApdu response;
            // Uses up a counter value. If the command isn't sent, the card never sees that value;
            // if it is, the child dies without passing anything on. Both must leave a channel that
            // works or can be replaced.
            unit.ComputeMACApdu_(command);
            if (isSent)
                unit.SendDirectPCSCAPDU_(command, response);
            // Reported after the work above, so that the kill always comes at this point.
            parent.Report('s');
            parent.Wait();
            return 0;
        });
        EXPECT_EQ(other.Next(), 's');
        other.Kill();
        EXPECT_EQ(AskForPin(), kNotVerified);
    }
}

TEST_F(SecureChannelTest, OpensWhenTheCardIsResetMeanwhile) {
    struct UnstableCard : KestrelCard {
        Answer Handle(const Command& command) override {
            if (command.ins == lastIns) {
                // Cleared before the command is handled, so that the session is lost just once and
                // the repeated attempt can succeed.
                lastIns = 0;
                ForgetSession();
            }
            return KestrelCard::Handle(command);
        }
        std::atomic<int> lastIns = 0;
    };
    const auto card = std::make_shared<UnstableCard>();
    card->SetPin(KestrelCard::kPin, "1234", "12345678");
    const InsertedCard inserted(card, PcscService::kSecondReader);
    CardUnit unit;
    OpenUnit(unit, PcscService::kSecondReader);
    // The session is lost before MSE (22), GET CHALLENGE (84) and EXTERNAL AUTHENTICATE (82) in
    // turn, the steps of opening a channel.
    for (const int ins : {0x22, 0x84, 0x82}) {
        card->lastIns = ins;
        EXPECT_NO_THROW(unit.Authenticate()) << ins;
        EXPECT_EQ(AskForPin(unit), kNotVerified) << ins;
    }
}

TEST_F(SecureChannelTest, OpensAgainAfterAnotherUsersProgram) {
    SKIP_WITHOUT_ROOT();
    EXPECT_EQ(AskForPin(), kNotVerified);
    m_installation.AddUser(kNobody);
    EXPECT_TRUE(CanAskElsewhere(kNobody));
    // Another user's program can't use the channel of the first and opens its own. That replaces
    // the old one on the card, so going back here costs a third authentication.
    EXPECT_EQ(Authentications(), 2);
    EXPECT_EQ(AskForPin(), kNotVerified);
    EXPECT_EQ(Authentications(), 3);
}
