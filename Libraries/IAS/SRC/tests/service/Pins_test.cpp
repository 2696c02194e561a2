// Who verifies, changes and unblocks PINs and fingers on a card, and what that costs him.
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Applet/DeviceAuthEntry.h"
#include "IAS/SRC/Objects/VlmBio.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/tests/Installation.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "OpenedCard.h"
#include "Tlv.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace {

using IAS::IPin;
using IAS::PinPolicyData;
using test::Bytes;
using test::FailureOf;
using test::FromHex;
using test::IasCard;
using test::StatusOf;
using VC::ByteVector;
using Info = test::CardInformation;

// An empty value. verify() and change() refuse it, while unblock() takes it as a wish to give back
// the tries and leave the value as it is.
const ByteVector kNothing;

ByteVector Text(const std::string& text) {
    return VC::AsByteVector(text);
}

// The issued card, opened without a security handler and held in one transaction for the whole
// test. What fails here is therefore the card's or the PIN object's answer, not a handler's.
class PinTest : public test::OpenedCardTest {
protected:
    // The base class is built first, so the card with this information is already in the reader
    // when m_opened below opens it.
    explicit PinTest(const Info& information = {}) : OpenedCardTest(IssuedCard(information)) {
        m_opened->registerSecurityHandler(nullptr); // the card decides
    }

    // The cast gives null for an object that is not a PIN. In the tests AD01 names the user's PIN
    // and AD00 the one that unblocks it.
    std::shared_ptr<IPin> PinOf(int cia, const char* authId) const {
        return std::dynamic_pointer_cast<IPin>(m_opened->getAuth(cia, ByteVector(authId)));
    }

    // The order of these three matters. The transaction and PinOf() both need the opened card, and
    // as members go in reverse order, the transaction ends before its card is destroyed.
    const std::unique_ptr<IAS::VlmCard> m_opened = Open(false);
    const IAS::CTransaction m_transaction{*m_opened};
    const std::shared_ptr<IPin> m_pin = PinOf(0, "AD01");
};

// Takes the option as a pointer to a member, so that a one-line alias makes a fixture with a suite
// name of its own for a card that differs in this option alone.
template <bool Info::*Option>
class PinTestWith : public PinTest {
protected:
    PinTestWith() : PinTest(Information()) {}

private:
    // Static, because it runs before the base class exists: its result is the argument for the
    // base's constructor.
    static Info Information() {
        Info information;
        information.*Option = true;
        return information;
    }
};

TEST_F(PinTest, CostsOneTryForEachWrongPin) {
    EXPECT_FALSE(m_pin->isVerified());
    m_pin->verify(Text("1234"));
    EXPECT_TRUE(m_pin->isVerified());
    for (const int left : {2, 1, 0}) {
        // The low digit of the status is the number of tries left: 0x63C2 after the first wrong
        // PIN, then 0x63C1 and 0x63C0.
        EXPECT_EQ(StatusOf([&] { m_pin->verify(Text("9999")); }), 0x63C0 | left);
        // Two questions cost one command, so the number is kept after the first. The wrong PIN
        // just before must have made the older number stale, or it would still be one too high.
        m_inserted->ClearLog();
        EXPECT_EQ(m_pin->remainingTries(), left);
        EXPECT_EQ(m_pin->remainingTries(), left);
        EXPECT_EQ(Commands("cb"), 1);
        EXPECT_FALSE(m_pin->isVerified());
    }
    // Once the tries are used up, the right PIN doesn't help either, and the status no longer
    // carries a number.
    EXPECT_EQ(StatusOf([&] { m_pin->verify(Text("1234")); }), 0x6983);
}

TEST_F(PinTest, SendsNothingThatCannotBeRight) {
    m_inserted->ClearLog();
    EXPECT_EQ(FailureOf([&] { m_pin->verify(kNothing); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { m_pin->change(kNothing, Text("5678")); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { m_pin->change(Text("1234"), kNothing); }), VC::ExcIllegalParameter);
    EXPECT_EQ(Commands(), 0);
    // The unblocking PIN can be neither changed nor unblocked itself. The log isn't cleared again,
    // so the count below also shows that getting this object and its refusals sent nothing.
    const auto unblocking = PinOf(0, "AD00");
    EXPECT_EQ(FailureOf([&] { unblocking->change(Text("12345678"), Text("87654321")); }),
              VC::ExcFunctionNotAllowed);
    EXPECT_EQ(FailureOf([&] { unblocking->unblock(Text("87654321")); }), VC::ExcFunctionNotAllowed);
    EXPECT_EQ(Commands(), 0);
}

TEST_F(PinTest, ReportsWrongLengthsAsWrongPins) {
    m_interference->Set([](const auto& command) {
        // The same instruction without data carries no PIN. Such commands go on to the card, and
        // only those that bring a PIN get the status for a wrong length.
        const bool isPin = command.ins == 0x20 && !command.data.empty();
        return isPin ? std::optional(test::Interference::Answer{0x6700}) : std::nullopt;
    });
    // 0x6700 has to come out as 0x6300, a wrong PIN without a number of tries, whichever way
    // verify() is called.
    EXPECT_EQ(StatusOf([&] { m_pin->verify(Text("1234")); }), 0x6300);
    EXPECT_EQ(StatusOf([&] { m_pin->verify(Text("1234"), true); }), 0x6300);
    EXPECT_FALSE(m_opened->ciaCard().proprietaryClass());
}

TEST_F(PinTest, LogsOut) {
    m_pin->verify(Text("1234"));
    EXPECT_TRUE(m_pin->logout());
    EXPECT_FALSE(m_pin->isVerified());
    // Logging out uses the instruction 0x20 too. If the card refuses it, logout() tells so by its
    // result and doesn't throw.
    m_interference->Refuse({0x20}, 0);
    EXPECT_FALSE(m_pin->logout());
}

TEST_F(PinTest, IsChanged) {
    m_pin->change(Text("1234"), Text("567890"));
    // A change leaves the new PIN verified and sets the time of the last change, without a
    // separate verify().
    EXPECT_TRUE(m_pin->isVerified());
    EXPECT_TRUE(m_pin->isInitialized());
    EXPECT_GT(m_pin->timeOfLastChange().year, 2024);
    // The old PIN costs a try in verify() and another in change(), so the number goes from 2 to 1.
    // The right one must still get through after that.
    EXPECT_EQ(StatusOf([&] { m_pin->verify(Text("1234")); }), 0x63C2);
    EXPECT_EQ(StatusOf([&] { m_pin->change(Text("1234"), Text("5678")); }), 0x63C1);
    m_pin->verify(Text("567890"));

    // isInitialized() follows the time of the last change: without a time the PIN counts as not
    // initialized, though its value is unchanged.
    EXPECT_TRUE(m_pin->clearTimeOfLastChange());
    EXPECT_FALSE(m_pin->isInitialized());
    EXPECT_FALSE(m_pin->timeOfLastChange().isSet());
}

TEST_F(PinTest, RefusesBadPinsBeforeTheCardCounts) {
    // Without rules from the card a new PIN has digits only. Three characters are too few and nine
    // too many.
    const struct {
        const char* pin;
        const char* failure;
    } cases[] = {
        {"abcd", VC::ExcPinInvalid}, {"123", VC::ExcPinLength}, {"123456789", VC::ExcPinLength}};
    for (const auto& each : cases) {
        EXPECT_EQ(FailureOf([&] { m_pin->change(Text("1234"), Text(each.pin)); }), each.failure);
        EXPECT_EQ(FailureOf([&] { m_pin->unblock(Text("12345678"), Text(each.pin)); }),
                  each.failure);
    }
    // Neither the change nor the unblocking instruction went out, so the correct old PIN and
    // unblocking PIN given here were not used either.
    EXPECT_EQ(Commands("24") + Commands("2c"), 0);
}

// The card gets both values in one, and takes from the front as many bytes as the right one has.
TEST_F(PinTest, IsNotReplacedByPartOfWhatWasEntered) {
    m_pin->change(Text("1234"), Text("12345"));
    // Joined, these are 1234567890. The card would take 12345 as the old PIN and set 67890. The
    // entry is wrong and has to cost a try, not change the PIN.
    EXPECT_EQ(StatusOf([&] { m_pin->change(Text("123456"), Text("7890")); }), 0x63C2);
    // Here the old value is too short: 123456789 would again begin with the right 12345, and 6789
    // would become the PIN.
    EXPECT_EQ(StatusOf([&] { m_pin->change(Text("1234"), Text("56789")); }), 0x63C1);
    // The unblocking PIN is 12345678, so a joined 1234567895678 would set 95678. This refusal
    // costs no try, as the next line still leaves two.
    EXPECT_EQ(StatusOf([&] { m_pin->unblock(Text("123456789"), Text("5678")); }), 0x6300);
    // Joined, these are 1234567885678, which begins with the right 12345678 and would set 5678.
    EXPECT_EQ(StatusOf([&] { m_pin->unblock(Text("1234567"), Text("85678")); }), 0x63C2);
    m_pin->verify(Text("12345"));
}

// Another program may have set it, which asked nobody but the card.
TEST_F(PinTest, MayBeWhatTheCardsRulesLetIn) {
    // Fills the rules up with zeros to 20 bytes and puts them on the card while it is open. The
    // next verify() has to go by them.
    const auto setRules = [&](Bytes rules) {
        rules.resize(20);
        m_card->SetData("a003830101", test::Encode(0xDF3F, rules));
    };
    constexpr std::uint8_t kDigits = 0x01, kAnyCharacters = 0x1F;
    const auto verify = [&](const char* pin) {
        return StatusOf([&] { m_pin->verify(Text(pin)); });
    };
    // Set on the card directly, past the checks of change(). Until the card has rules of its own,
    // such a PIN is refused, though it is the right one.
    m_card->SetPin(IasCard::kPin, "abc", "12345678");
    EXPECT_EQ(verify("abc"), 0x6300);
    // Three characters are now long enough, but letters are still not let in. The next rules
    // differ in the kind of characters alone, and the same PIN passes.
    setRules({3, 3, 10, kDigits});
    EXPECT_EQ(verify("abc"), 0x6300);
    setRules({3, 3, 10, kAnyCharacters});
    m_pin->verify(Text("abc"));
    m_pin->change(Text("abc"), Text("abcdefghij"));
    m_pin->verify(Text("abcdefghij"));
    // The rules allow ten characters, so the PIN of ten passed above and this one of eleven is
    // refused as a wrong PIN.
    EXPECT_EQ(verify("abcdefghijk"), 0x6300);
    m_pin->change(Text("abcdefghij"), Text("efgh"));
}

TEST_F(PinTest, TellsWhichRuleTheCardRejectsAPinFor) {
    const struct {
        std::uint8_t rule;
        const char* failure;
    } cases[] = {{0, VC::ExcPinInvalid}, {1, VC::ExcPinLength},   {4, VC::ExcPinInvalid},
                 {6, VC::ExcPinTooWeak}, {10, VC::ExcPinTooWeak}, {11, VC::ExcPinInvalid}};
    const auto failure = [&] {
        // Refuses one change with 0x6A80, a status that doesn't name the rule. It has to be set
        // again for each attempt, since Refuse() counts down to a single command.
        m_interference->Refuse({0x24}, 0, 0x6A80);
        return FailureOf([&] { m_pin->change(Text("1234"), Text("1111")); });
    };
    EXPECT_EQ(failure(), VC::ExcPinInvalid); // the card doesn't tell
    EXPECT_EQ(FailureOf([&] { m_pin->lastError(); }), VC::ExcNotImplemented);
    for (const auto& each : cases) {
        // One byte under df40 names the broken rule, and change() turns it into the failure: 1 is
        // about the length, 6 and 10 mean too weak, and the others in the table mean invalid.
        m_card->SetData("df40", {each.rule});
        EXPECT_EQ(failure(), each.failure);
    }
    EXPECT_FALSE(m_pin->isVerified());
}

// The user would lose tries with the old PIN.
TEST_F(PinTest, IsNewWhateverFailsAfterwards) {
    // Refuses the n-th command, from 0, after the one with this instruction, and returns a flag
    // that tells whether it came to that. Both values are shared pointers because the function
    // object is copied and the test reads the flag later.
    const auto refuseAfter = [&](std::uint8_t instruction, int n) {
        // -1 means not counting. The command with the instruction sets it to n. With n = 2 the
        // next two commands pass, taking it to 0, and the third is refused, which brings it back
        // to -1.
        const auto left = std::make_shared<int>(-1);
        const auto isRefused = std::make_shared<bool>(false);
        m_interference->Set([=](const test::Interference::Command& command) {
            // Worked out before the counter is set below, so the change or unblocking itself is
            // never the one refused on its own account.
            const bool isThis = *left >= 0 && (*left)-- == 0;
            if (command.ins == instruction)
                *left = n;
            *isRefused = *isRefused || isThis;
            return isThis ? std::optional(test::Interference::Answer{0x6581}) : std::nullopt;
        });
        return isRefused;
    };
    std::string before = "1234";
    int refusals = 0;
    for (const bool isUnblocked : {false, true}) {
        std::shared_ptr<bool> isRefused;
        int n = 0;
        // Each round refuses a later command. The loop ends with the first round in which there
        // was none left to refuse; the limit of 100 only keeps it from running for ever.
        do {
            // 4001, 4002 and so on: a new value for each round, so that a PIN left over from an
            // earlier one can't pass for it.
            const std::string next = std::to_string(4000 + ++refusals);
            // Proves that the round before really set its PIN, although a command after that was
            // refused.
            m_pin->verify(Text(before));
            EXPECT_TRUE(m_pin->clearTimeOfLastChange()); // so that there is something to write
            isRefused = refuseAfter(isUnblocked ? 0x2C : 0x24, n++);
            if (isUnblocked)
                EXPECT_NO_THROW(m_pin->unblock(Text("12345678"), Text(next)));
            else
                EXPECT_NO_THROW(m_pin->change(Text(before), Text(next)));
            m_interference->Stop();
            before = next;
        } while (*isRefused && n < 100);
        // n has also counted the last round, which refused nothing. More than 3 therefore means
        // that at least three later commands were refused in turn.
        EXPECT_GT(n, 3);
    }
    m_pin->verify(Text(before));
}

TEST_F(PinTest, IsUnblockedByAnotherPin) {
    const auto unblocking = PinOf(0, "AD00");
    ASSERT_EQ(m_pin->unblockAuth().size(), 1U);
    // The very same object that getAuth() gives, not a second one for the same PIN.
    EXPECT_EQ(m_pin->unblockAuth()[0], unblocking);
    m_pin->invalidate();
    EXPECT_EQ(m_pin->remainingTries(), 0);

    // The two tries left are those of the unblocking PIN. The blocked one stays at 0.
    EXPECT_EQ(StatusOf([&] { m_pin->unblock(Text("87654321"), Text("5678")); }), 0x63C2);
    EXPECT_EQ(m_pin->remainingTries(), 0);
    m_pin->unblock(Text("12345678"), Text("5678"));
    EXPECT_EQ(m_pin->remainingTries(), 3);
    EXPECT_TRUE(m_pin->isInitialized());
    m_pin->verify(Text("5678"));

    m_pin->invalidate();
    // Without an unblocking PIN in the call, the card goes by whether that PIN is verified.
    // Logging out drops what the earlier calls may have left, hence 0x6982 until it is verified
    // again.
    unblocking->logout();
    EXPECT_EQ(StatusOf([&] { m_pin->unblock(Text("4321")); }), 0x6982);
    unblocking->verify(Text("12345678"));
    m_pin->unblock(Text("4321"));
    m_pin->verify(Text("4321"));
}

// Who unblocks it can't answer for its user, and changing its record takes the PIN.
TEST_F(PinTest, IsUnblockedWithoutItsUser) {
    struct NobodyToAsk : IAS::ISecurityHandler {
        // Grants what is free or already verified and never asks for a PIN, so an operation can't
        // count on getting one entered on the way.
        bool establish(IAS::ICard& card, int cia, const IAS::CCioSecurityCondition& condition,
                       bool) override {
            return condition.type() == IAS::CCioSecurityCondition::Always ||
                   card.getAuth(cia, condition.authId())->isVerified();
        }
    } nobody;
    m_pin->verify(Text("1234"));
    m_pin->invalidate();
    m_opened->registerSecurityHandler(&nobody);
    m_pin->unblock(Text("12345678"), Text("5678"));
    // The record got its time although that takes the PIN, and still the PIN isn't left verified
    // for the one who unblocked it.
    EXPECT_TRUE(m_pin->isInitialized());
    EXPECT_FALSE(m_pin->isVerified());
}

TEST_F(PinTest, KeepsItsValueWhenOnlyTriesAreGivenBack) {
    m_card->SetData("a003830101", test::Encode(0xDF3F, Bytes(20, 7))); // the card has rules
    const PinPolicyData policy = m_pin->getPinPolicyData();
    EXPECT_EQ(policy.source, PinPolicyData::FromCard);
    EXPECT_EQ(policy.rules[19], 7);
    m_pin->invalidate();
    m_pin->unblock(Text("12345678"), kNothing);
    m_pin->verify(Text("1234"));
    m_pin->invalidate();
    // No unblocking PIN is given this time. The call relies on the one that the unblocking before
    // has shown to the card.
    m_pin->unblock(kNothing);
    m_pin->verify(Text("1234"));
}

TEST_F(PinTest, MakesRulesOfItsRecord) {
    const PinPolicyData policy = m_pin->getPinPolicyData();
    EXPECT_EQ(policy.source, PinPolicyData::FromRecord);
    const ByteVector rules(policy.rules.data(), 20);
    EXPECT_EQ(rules, ByteVector("03040801AA00FFFF550055FFFFAAFF55AA000000"));
    // If the question for the card's rules fails, the source is Unknown. The record isn't used in
    // their place, as the card might have rules of its own.
    m_interference->Refuse({0xCB}, 0);
    EXPECT_EQ(m_pin->getPinPolicyData().source, PinPolicyData::Unknown);
    const ByteVector random = m_pin->genRandomPin();
    EXPECT_EQ(random.size(), 8);
    EXPECT_TRUE(m_pin->checkPin(kNothing, random));
}

TEST_F(PinTest, IsReplacedForASession) {
    EXPECT_EQ(StatusOf([&] { m_pin->getSessionPin(Text("9999")); }), 0x63C2);
    const ByteVector sessionPin = m_pin->getSessionPin(Text("1234"));
    // Getting a session PIN takes the real PIN but doesn't leave it verified. Only the session PIN
    // does that.
    EXPECT_FALSE(m_pin->isVerified());
    m_pin->verifySessionPin(sessionPin);
    EXPECT_TRUE(m_pin->isVerified());
    // A wrong session PIN gives a status without a number and costs the real PIN no try, which is
    // why three are left.
    EXPECT_EQ(StatusOf([&] { m_pin->verifySessionPin(Text("12345678")); }), 0x6300);
    EXPECT_EQ(m_pin->remainingTries(), 3);
    m_pin->invalidate();
    // Using up the tries of the PIN ends its session PIN as well: the same wrong value now gives
    // 0x6984 and no longer 0x6300.
    EXPECT_EQ(StatusOf([&] { m_pin->verifySessionPin(Text("12345678")); }), 0x6984);
}

// What a card says may have any length.
TEST_F(PinTest, DoesNotKnowWhatTheCardDoesNotTell) {
    // Nothing at all, a tag without a length, an object without the tries, tries of length 0, a
    // length of 3 with nothing behind it, and a lone zero. None may be read past its end.
    for (const char* const answer : {"", "A0", "A003830101", "A006830101DF2100", "DF2103", "00"}) {
        m_interference->Set([&](const auto& command) {
            return command.ins == 0xCB
                       ? std::optional(test::Interference::Answer{0x9000, FromHex(answer)})
                       : std::nullopt;
        });
        // Makes the number kept from the last answer stale. Otherwise the card wouldn't be asked
        // again and only the first answer would be tried.
        m_opened->updateMarker(IAS::TriesMarker);
        EXPECT_EQ(m_pin->remainingTries(), -1) << answer;
        EXPECT_EQ(m_pin->unblockAuth().size(), 1U) << answer;
    }
}

using PaddedPinTest = PinTestWith<&Info::hasPaddedPin>;

TEST_F(PaddedPinTest, IsFilledUp) {
    m_pin->verify(Text("1234"));
    m_pin->change(Text("1234"), Text("56789"));
    m_pin->verify(Text("56789"));
    // Its end would become part of the new PIN.
    const ByteVector filledUp("35363738FFFFFFFFFF");
    EXPECT_EQ(FailureOf([&] { m_pin->change(filledUp, Text("1234")); }), VC::ExcPinLength);
    m_pin->unblock(Text("12345678"), Text("1234"));
    m_pin->verify(Text("1234"));
}

using PinForKeyTest = PinTestWith<&Info::isUnblockedByKey>;

TEST_F(PinForKeyTest, IsUnblockedByTheAdministratorsKeyWithOneAnswer) {
    constexpr std::uint32_t kTemplate = 0x7F2E;
    std::string newPin;
    // Plays the card for the unblocking command alone: the data are a template with the key's
    // answer in 0x81, followed directly by the new PIN.
    m_interference->Set([&](const auto& command) -> std::optional<test::Interference::Answer> {
        if (command.ins != 0x2C)
            return std::nullopt;
        // A copy, because TakeTlv() takes the template off the front. What is left is the new PIN.
        Bytes data = command.data;
        const test::Tlv answer = test::TakeTlv(data);
        newPin.assign(data.begin(), data.end());
        EXPECT_EQ(answer.tag, kTemplate);
        return test::Interference::Answer{
            m_administrator->Check(test::ValueOf(0x81, answer.value))};
    });
    // What unblocks this PIN is a key that answers a challenge, not another PIN. The answer is for
    // this one challenge, so the challenge has to be fetched first.
    const auto key = std::dynamic_pointer_cast<IAS::IExtAuth>(m_pin->unblockAuth().at(0));
    const Bytes challenge = test::BytesOf(key->getChallenge());
    m_pin->unblock(
        test::VectorOf(test::AdministratorKey::Answer(FromHex(kAdministratorKey), challenge)),
        Text("5678"));
    EXPECT_EQ(newPin, "5678");
    EXPECT_EQ(m_administrator->TriesLeft(), test::AdministratorKey::kTries);
}

using PinsOfTwoApplicationsTest = PinTestWith<&Info::hasSecondApplication>;

TEST_F(PinsOfTwoApplicationsTest, AreNotConfused) {
    // Both applications have a PIN with the same reference, but with different values and tries. A
    // command sent in the wrong one would reach the wrong PIN and be noticed.
    m_card->SetLocalPin("5015", Info::kSecondPin, "9999", "12345678");
    m_card->SetLocalPin("5016", Info::kSecondPin, "4321", "12345678", 5);
    const auto second = PinOf(1, "AD01");
    // Leads away from the second application before the calls below, so that they have to select
    // it themselves and can't profit from the call before.
    const auto selectFirst = [&] { m_opened->selectDF(m_opened->iasPath(0), nullptr); };
    selectFirst();
    EXPECT_EQ(second->remainingTries(), 5);
    selectFirst();
    second->verify(Text("4321"));
    selectFirst();
    EXPECT_TRUE(second->isVerified());
    selectFirst();
    second->change(Text("4321"), Text("5678"));
    selectFirst();
    EXPECT_TRUE(second->logout());
    EXPECT_FALSE(second->isVerified());
}

class ContactlessPinTest : public test::OpenedCardTest {
protected:
    ContactlessPinTest() : OpenedCardTest(GuardedCard()) {}
};

TEST_F(ContactlessPinTest, IsNotToBeOverheard) {
    const auto card = Open(false, true);
    const IAS::CTransaction transaction(*card);
    const auto pin = card->getAuth(0, ByteVector("AD01"));
    EXPECT_EQ(StatusOf([&] { pin->verify(Text("9999")); }), 0x63C2);
    pin->verify(Text("1234"));
    EXPECT_TRUE(pin->isVerified());
    // The right PIN has given back the try that the wrong one cost.
    EXPECT_EQ(pin->remainingTries(), 3);
    // The log has the commands as the card got them, and 31323334 is "1234" in hexadecimal.
    // Finding it would mean that the PIN went over the air in the clear.
    for (const std::string& command : m_inserted->Log())
        EXPECT_EQ(command.find("31323334"), std::string::npos) << command;
}

// A card that leaves it to the terminal whether there is a channel.
class OpenAirPinTest : public test::OpenedCardTest {
protected:
    OpenAirPinTest() : OpenedCardTest(Card()) {
        test::WriteFile(m_installation / "SCU/SCUIasVellumV4/conf", "EnforceContactlessSM: 0\n");
    }

    static Bytes Key() { return Bytes(32, 0x31); }
    static std::shared_ptr<IasCard> Card() {
        // The entry tells the terminal which key the card has: an AES key of 256 bits with the
        // reference 2. The handshake below has to use the same reference and key, as does the key
        // added in the test.
        IAS::VlmDeviceAuth entry;
        entry.setAlgorithm("2 16 840 1 101 3 4 1 42");
        entry.setSymmetricRef(2);
        Info information;
        information.deviceAuthentication = test::BytesOf(entry.encode());
        auto card = IssuedCard(information);
        card->AddHandshake(
            test::CardKey(2, Key(), card->File(Info::kSerialNumber), FromHex(Info::kChipNumber)));
        return card;
    }

    test::Installation m_installation;
    // Declared after m_installation because it needs its path. Both exist before the constructor's
    // body writes the setting, and no card is opened until the test.
    const test::ScopedEnv m_path{"VC_PATH", m_installation / ""};
};

TEST_F(OpenAirPinTest, IsNotToBeOverheard) {
    if (!test::CanSignStores())
        GTEST_SKIP() << "the private key belongs to somebody else";
    m_installation.AddKey("v4_aes256_2", Key());
    const auto card = Open(false, true);
    const IAS::CTransaction transaction(*card);
    // Opening the card sets up no channel here. It has to come by the time the PIN is sent, which
    // the log shows below.
    EXPECT_FALSE(card->ciaCard().sm());
    card->getAuth(0, ByteVector("AD01"))->verify(Text("1234"));
    for (const std::string& command : m_inserted->Log())
        EXPECT_EQ(command.find("31323334"), std::string::npos) << command;
}

class FingerTest : public PinTest {
protected:
    static constexpr std::uint8_t kReference = 5;

    // The card compares the whole template: 7F2E with length 5, in it 81 with length 3 and "xyz".
    // The tests pass "xyz" alone, so verify() has to wrap it the same way.
    FingerTest() { m_card->SetPin(kReference, "\x7f\x2e\x05\x81\x03xyz", "12345678"); }

    const std::shared_ptr<IAS::IBio> m_finger =
        std::dynamic_pointer_cast<IAS::IBio>(m_opened->getAuth(0, ByteVector("AD02")));
};

TEST_F(FingerTest, IsComparedByTheCard) {
    EXPECT_EQ(m_finger->bioType(), IAS::IBio::OneFinger);
    EXPECT_EQ(m_finger->GetBioFingerReference(), 0x09);
    EXPECT_FALSE(m_finger->isLegacyBio());
    EXPECT_EQ(FailureOf([&] { m_finger->verify(kNothing); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { m_finger->change(kNothing, kNothing); }), VC::ExcFunctionNotAllowed);

    EXPECT_EQ(StatusOf([&] { m_finger->verify(Text("abc")); }), 0x63C2);
    // isUsed() tells of a failed attempt since the last success: it is set by the wrong finger and
    // gone after the right one.
    EXPECT_TRUE(m_finger->isUsed());
    EXPECT_FALSE(m_finger->isVerified());
    EXPECT_EQ(m_finger->remainingTries(), 2);
    m_finger->verify(Text("xyz"));
    EXPECT_FALSE(m_finger->isUsed());
    EXPECT_TRUE(m_finger->isVerified());
    EXPECT_TRUE(m_finger->logout());
    EXPECT_FALSE(m_finger->isVerified());
}

TEST_F(FingerTest, IsUnblocked) {
    m_card->SetData("a003830105", FromHex("df210400000080")); // by the PIN with AD00
    m_pin->verify(Text("1234"));
    m_finger->invalidate();
    EXPECT_EQ(m_finger->remainingTries(), 0);
    EXPECT_FALSE(m_finger->isInitialized());
    m_finger->unblock(Text("12345678"), kNothing);
    EXPECT_EQ(m_finger->remainingTries(), 3);

    // A single argument would be a new template, which is refused. An empty one below only gives
    // back the tries, once the PIN AD00 is verified.
    EXPECT_EQ(FailureOf([&] { m_finger->unblock(Text("xyz")); }), VC::ExcIllegalParameter);
    m_finger->invalidate();
    PinOf(0, "AD00")->verify(Text("12345678"));
    m_finger->unblock(kNothing);
    m_finger->verify(Text("xyz"));
}

TEST_F(FingerTest, TellsWhatTheCardSaysOfTemplates) {
    // The group with the numbers is found by its place. It comes fifth if the third element is
    // 8100 and sixth, after an 8200, if that is 9C00. In the last case an 8200 follows 8100, so
    // the group isn't where it is looked for.
    const struct {
        const char* third;
        const char* between;
        const char* numbers;
        std::pair<int, int> expected;
    } cases[] = {
        {"8100", "", "0708", {7, 8}},
        {"9C00", "8200", "0708", {7, 8}},
        {"8100", "", "07", {-1, -1}}, // too short
        {"8100", "8200", "0708", {-1, -1}},
    };
    for (const auto& each : cases) {
        // Built from the inside out: the two numbers are one byte each, so 0708 gives 7 and 8,
        // while 07 alone is one byte short.
        const Bytes inner = test::Encode(0xA1, test::Encode(0x81, FromHex(each.numbers)));
        const Bytes list = test::Encode(0xA1, test::Joined({FromHex("8000800080008000"), inner}));
        const Bytes group =
            test::Encode(0x7F2E, test::Joined({FromHex("8000"), test::Encode(0xA2, list)}));
        const Bytes object =
            test::Encode(0xA0, test::Joined({FromHex("830105 DF210103"), FromHex(each.third),
                                             FromHex("8000"), FromHex(each.between), group}));
        m_interference->Set([&](const auto& command) {
            return command.ins == 0xCB ? std::optional(test::Interference::Answer{0x9000, object})
                                       : std::nullopt;
        });
        m_opened->updateMarker(IAS::TriesMarker);
        std::pair<int, int> numbers(-1, -1);
        m_finger->getBITInfo(numbers.first, numbers.second);
        EXPECT_EQ(numbers, each.expected);
    }
}

} // namespace
