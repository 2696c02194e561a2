// Somebody between card and reader, who doesn't know the channel's keys.
#include "CoreLib/CardFrameworkException.h"
#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "TappedCard.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

using namespace test;
using SCU::ResponseApdu;
using VC::ByteVector;

namespace {

// The last digit is the number of tries left, here three.
constexpr unsigned short kNotVerified = 0x63C3;
constexpr std::uint8_t kVerify = 0x20;

const ByteVector kPin("31323334");
const ByteVector kUnblockingCode("3132333435363738");
const ByteVector kObject("7B03800101 A406950108830181");
// 0x0128 is the 296 bytes appended, and 0x012C is 300, these with their own header of 4. In all
// 309 bytes, more than one short command can carry.
const ByteVector kLongObject = ByteVector("7B03800101 A482012C 81820128") +=
    ByteVector(static_cast<unsigned char>(0x33), 296);

struct Change {
    // The second byte of the command, by which a tap recognises it.
    std::uint8_t instruction;
    std::function<void(CardUnit&, ResponseApdu&)> make;
};
// New PINs equal the old one, so the changes can be made again and again on the same card.
const Change kChanges[] = {
    {kVerify, [](auto& unit, auto& r) { unit.Verify(KestrelCard::kPin, kPin, r); }},
    {0x24, [](auto& unit, auto& r) { unit.ChangeReferenceData(KestrelCard::kPin, kPin, kPin, r); }},
    {0x2c,
     [](auto& unit, auto& r) {
         unit.ResetRetryCounter(SCU::Iso7816_8::CodeAndNewValue, KestrelCard::kPin, kUnblockingCode,
                                kPin, r);
     }},
    {0xd6, [](auto& unit, auto& r) { unit.UpdateBinary(0, ByteVector("0102"), r); }},
    {0xdb, [](auto& unit, auto& r) { unit.PutData(0, kObject, r); }},
    {0xdb, [](auto& unit, auto& r) { unit.PutData(0, kLongObject, r); }},
};

bool IsProtected(const Bytes& command) {
    // These bits of the class byte mark secure messaging: 0x0C counts as protected, 0x00 doesn't.
    return (command[0] & 0x0c) != 0;
}

// Keeps back what the card has protected, but for the status word.
Bytes KeepBack(CardType& card, const Bytes& command) {
    const Bytes answer = card.Process(command);
    // The card has carried out the command and counted its answer, but this side gets no proof of
    // it.
    return IsProtected(command) ? Bytes(answer.end() - 2, answer.end()) : answer;
}

class ForgedAnswersTest : public CardUnitTest {
protected:
    void SetUp() override {
        CardUnitTest::SetUp();
        // A skip in the base's SetUp returns only from there, so it has to be asked for here.
        if (IsSkipped())
            return;
        // The base has inserted the card directly. Now the same card goes in behind the tap and
        // the unit is opened anew, so tests count in the log of m_inTheMiddle, not of m_inserted.
        m_inserted.Pull();
        m_inTheMiddle.emplace(m_tapped);
        ASSERT_EQ(OpenUnit(m_unit), 1);
        m_unit.SetSecurityLevel(1);
        ResponseApdu response;
        m_unit.SelectFileByPathFromRoot(ByteVector("50154403"), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
    }
    // Whether the administrator has entered his.
    unsigned short AskForPin() {
        ResponseApdu response;
        // Empty data ask only for the state and use up no try.
        m_unit.Verify(KestrelCard::kAdministratorPin, ByteVector(), response);
        return response.GetSw();
    }
    ByteVector ReadObject() {
        ResponseApdu response;
        m_unit.GetDataBer_(0, ByteVector("7B03800101"), response);
        return response.GetData();
    }
    // Only this side forgets the channel; the card isn't told. The next protected command has to
    // open a new one.
    void EndChannel() { m_unit.GetContext().ChangeState(~SCU::State_Authenticated, 0); }

    const std::shared_ptr<TappedCard> m_tapped = std::make_shared<TappedCard>(m_card);
    std::optional<InsertedCard> m_inTheMiddle;
};

} // namespace

TEST_F(ForgedAnswersTest, NoChangeCountsThatTheCardDidNotGet) {
    // Each but the first makes the card count an answer that this side doesn't know of.
    const std::function<void()> preparations[] = {
        [] {},
        [&] {
            m_tapped->SetTap(KeepBack);
            EXPECT_EQ(AskForPin(), kNotVerified);
        },
        [&] {
            m_unit.Authenticate();
            SCU::CommandApdu lost(ByteVector("0020008200"));
            ResponseApdu response;
            // The command gets its MAC and reaches the card, but the protected answer is left
            // unchecked.
            m_unit.ComputeMACApdu_(lost);
            m_unit.SendDirectPCSCAPDU_(lost, response);
        },
    };
    for (const auto& prepare : preparations) {
        for (const Change& change : kChanges) {
            SCOPED_TRACE(std::to_string(&prepare - preparations) + " " +
                         std::to_string(change.instruction));
            // Gives each of the 18 pairs a fresh start. The tap that a preparation may set is
            // replaced right after it.
            m_tapped->SetTap(nullptr);
            EndChannel();
            prepare();
            m_tapped->SetTap([&](CardType& card, const Bytes& command) {
                // The command never reaches the card, yet a bare 9000 comes back. A unit that
                // believed it would report a new PIN or a written file that the card knows nothing
                // of.
                const bool isSwallowed = IsProtected(command) && command[1] == change.instruction;
                return isSwallowed ? FromHex("9000") : card.Process(command);
            });
            ResponseApdu response;
            EXPECT_THROW(change.make(m_unit, response), VC::CardFrameworkException);
            EXPECT_FALSE(m_unit.IsAuthenticate());
        }
    }
}

// It would count as another try, and after a change the old one is wrong.
TEST_F(ForgedAnswersTest, NoPinIsSentTwice) {
    for (const Change& change : kChanges) {
        if (change.instruction > 0x2c)
            continue;
        m_inTheMiddle->ClearLog();
        m_tapped->SetTap([&](CardType& card, const Bytes& command) {
            // The card does carry out the command, and only its answer is replaced. A unit that
            // took 6982 for a lost channel and repeated the command would show it twice in the
            // log.
            const Bytes answer = card.Process(command);
            return command[1] == change.instruction ? FromHex("6982") : answer;
        });
        ResponseApdu response;
        change.make(m_unit, response);
        EXPECT_EQ(response.GetSw(), 0x6982);
        EXPECT_EQ(Count(*m_inTheMiddle, "0c" + ToHex({change.instruction})), 1);
    }
}

TEST_F(ForgedAnswersTest, DataNeedAMac) {
    constexpr std::size_t kMacLength = 20; // of its digits and those of its header
    constexpr std::size_t kStatusLength = 4;
    const ByteVector content = ReadObject();
    // "D" and "M" stand for the card's data and their MAC, "X" for other data.
    for (const std::string forgery :
         {"D", "X", "M", "XM", "XDM", "DXM", "MD", "DMX", "DMM", "DM81"}) {
        SCOPED_TRACE(forgery);
        m_tapped->SetTap([&](CardType& card, const Bytes& command) {
            const Bytes answer = card.Process(command);
            if (!IsProtected(command))
                return answer;
            const std::string objects = ToHex(answer);
            // In hex digits the answer is data, MAC and status word. The MAC's 20 digits are 8E,
            // 08 and eight bytes.
            const std::size_t dataLength = objects.size() - kMacLength - kStatusLength;
            std::string forged;
            // "XDM" puts a foreign object before the genuine ones. In "DM81" the 8 and the 1 are
            // taken as they stand and leave a tag without a length.
            for (const char part : forgery)
                forged += part == 'D'   ? objects.substr(0, dataLength)
                          : part == 'M' ? objects.substr(dataLength, kMacLength)
                          : part == 'X' ? "81050000000000"
                                        : std::string(1, part);
            return FromHex(forged + "9000");
        });
        EXPECT_THROW(ReadObject(), VC::CardFrameworkException);
        EXPECT_FALSE(m_unit.IsAuthenticate());
        m_tapped->SetTap(nullptr);
        // With the tap gone, the next read opens a new channel and gets what was read before the
        // forgeries.
        EXPECT_EQ(ReadObject(), content);
    }
}

TEST_F(ForgedAnswersTest, ACardGoesOnProtectingStatusWords) {
    const auto prepare = [this] {
        ResponseApdu response;
        m_unit.MSE_SetDigitalSignatureTemplate(2, KestrelCard::kRsaKey, response);
        return response.GetSw();
    };
    // This answer arrives with its protected status word, which shows that the card protects them;
    // a bare one afterwards must be refused.
    EXPECT_EQ(prepare(), 0x9000);
    m_tapped->SetTap(KeepBack);
    EXPECT_THROW(prepare(), VC::CardFrameworkException);
}

// Others never protect them, or only those of a success.
TEST_F(ForgedAnswersTest, CardsMayLeaveStatusWordsBare) {
    // The number is how many protected GET DATA commands a round takes before its closing
    // ReadObject. With all status words bare it is six more, as many as kChanges has entries.
    const std::pair<KestrelCard::Bare, int> kinds[] = {{KestrelCard::Bare::None, 3},
                                                       {KestrelCard::Bare::Failures, 3},
                                                       {KestrelCard::Bare::All, 9}};
    for (const auto& [bare, questions] : kinds) {
        SCOPED_TRACE(questions);
        m_card->LeaveBare(bare);
        EndChannel();
        m_inTheMiddle->ClearLog();
        EXPECT_EQ(AskForPin(), kNotVerified);
        for (const Change& change : kChanges) {
            ResponseApdu response;
            change.make(m_unit, response);
            EXPECT_EQ(response.GetSw(), 0x9000) << +change.instruction;
        }
        EXPECT_GT(ReadObject().size(), 0);
        // One authentication for the whole round: bare status words, that of a failure included,
        // don't cost the channel.
        EXPECT_EQ(Count(*m_inTheMiddle, "8082"), 1);
        EXPECT_EQ(Count(*m_inTheMiddle, "0ccb"), questions + 1);
    }
}

// From ICAO Doc 9303-11, D.4.
TEST_F(ForgedAnswersTest, StatusWordIsThatOfTheMac) {
    SCU::SecureMessagingSSCFilter& filter = m_unit.GetSecureMessagingSSCFilter();
    const auto read = [&](const char* status) {
        // Set anew for each call. Otherwise the counter would have moved on, and the second answer
        // could fail for that reason instead of its status word.
        filter.SetInitializeMode(ByteVector("0B795240CB7049B01C19B33E32804F0B"),
                                 ByteVector("0B4F80323EB3191CB04970CB4052790B"),
                                 ByteVector("887022120C06C227"));
        // The MAC covers the object 99, which holds 9000, but not the bare status word at the end.
        // A bare 9000 agrees with it and yields empty data; 63C3 contradicts it and is refused.
        const ByteVector answer = ByteVector("99029000 8E08FA855A5D4C50A8ED") += ByteVector(status);
        return filter.ReadAnswer(SCU::CommandApdu(0x0C, 0xA4, 2, 0x0C), ResponseApdu(answer));
    };
    EXPECT_EQ(read("9000"), ByteVector());
    EXPECT_THROW(read("63C3"), VC::CardFrameworkException);
}
