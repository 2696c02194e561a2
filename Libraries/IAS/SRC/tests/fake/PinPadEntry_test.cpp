// A user who enters his PIN on the keys of the reader, which sends it to the card.
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/service/OpenedCard.h"
#include "OwnMachine.h"
#include "PinPadWithCard.h"
#include "VectorOf.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

using test::Bytes;
using test::FailureOf;
using test::IasCard;
using test::StatusOf;
using VC::ByteVector;
using Info = test::CardInformation;
using Record = IAS::CCioPasswordAuth;

// Passed in place of a PIN, it means that the user enters this one on the reader as well.
const ByteVector kNothing;

std::string Padded(std::string pin, char padding = '\xff') {
    // Sets the length to 8 in either direction, so a longer text would be cut.
    pin.resize(8, padding);
    return pin;
}

// The reader has PINs of 4 to 8 digits.
class PinPadEntryTest : public test::PinPadWithCard {
protected:
    PinPadEntryTest() {
        Info information;
        information.hasPaddedPin = true;
        // The chip gets its files and its PIN record before it is put in, because the card object
        // below reads them when it is opened.
        information.PutOn(*m_chip);
        m_chip->SetAttributes(Info::kAuthentication, test::FromHex("03 00 00"));
        m_chip->AddHandshake(m_interference);
        SetReader(test::kDirect + test::kMessages + "120400000012");
        m_answers[0x12] = "060104070108";
        PutIn(m_chip);
        m_card = std::make_unique<IAS::VlmCard>(kReader,
                                                std::vector{ByteVector(IasCard::Applet().c_str())},
                                                false, true, IAS::CardServices{m_objects, m_user});
        // Held for the whole test. It is declared after the card and so ends before the card does.
        m_transaction = std::make_unique<IAS::CTransaction>(*m_card);
        m_handle = m_card->authenticationFromId(0, ByteVector("AD01"));
        m_pin = std::dynamic_pointer_cast<IAS::IPin>(m_card->getAuth(0, ByteVector("AD01")));
    }

    const Record& PinRecord() const {
        return dynamic_cast<const Record&>(*m_card->getRecord<IAS::CCioAuthentication>(m_handle));
    }
    void ChangeRecord(const std::function<void(Record&)>& change) {
        // Works on a copy, as the record can only be read in place; updateRecord then puts the
        // changed one in.
        Record record = PinRecord();
        change(record);
        m_card->updateRecord<IAS::CCioAuthentication>(m_handle, record);
    }

    const test::OwnMachine m_machine;
    const test::TempDir m_settings;
    // Set before the card is opened, and declared after the directory whose path it needs.
    const test::ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    const std::shared_ptr<IasCard> m_chip = IasCard::Issued();
    const std::shared_ptr<test::Interference> m_interference =
        std::make_shared<test::Interference>();
    IAS::VlmCardObjects m_objects;
    test::TestUser m_user;
    std::unique_ptr<IAS::VlmCard> m_card;
    std::unique_ptr<IAS::CTransaction> m_transaction;
    IAS::ObjectHandle m_handle;
    std::shared_ptr<IAS::IPin> m_pin;
};

// Whether the reader takes the place of the keyboard.
TEST_F(PinPadEntryTest, KnowsWhichPinsTheReaderTakes) {
    // Without the padding flag the length of the PIN would vary, which the reader can't do, unless
    // minimum and maximum are both 8. The lengths of the record must also lie within the reader's
    // 4 to 8, so 3 and 12 are refused.
    const struct {
        const char* name;
        std::function<void(Record&)> change;
        bool isSupported;
    } cases[] = {
        {"padded digits", [](Record&) {}, true},
        {"text", [](Record& pin) { pin.setPwdType(Record::Utf8); }, false},
        {"any length", [](Record& pin) { pin.setPwdFlags(0); }, false},
        {"one length",
         [](Record& pin) {
             pin.setPwdFlags(0);
             pin.setMinLength(8);
         },
         true},
        {"protected", [](Record& pin) { pin.setPwdFlags(Record::ConfidentialityProtected); },
         false},
        {"shorter than the reader's", [](Record& pin) { pin.setMinLength(3); }, false},
        {"longer than the reader's",
         [](Record& pin) {
             pin.setStoredLength(12);
             pin.setMaxLength(12);
         },
         false},
    };
    const Record before = PinRecord();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // Each case starts from the first record, or the changes would add up.
        m_card->updateRecord<IAS::CCioAuthentication>(m_handle, before);
        ChangeRecord(each.change);
        EXPECT_EQ(m_pin->speSupported(), each.isSupported);
    }
    // The last case left a record with 12 digits, so the reader is refused before anything is
    // entered.
    EXPECT_EQ(FailureOf([&] { m_pin->verifySpe(); }), VC::ExcFunctionNotAllowed);
}

TEST_F(PinPadEntryTest, VerifiesThePin) {
    m_entries = {"4321"};
    EXPECT_EQ(StatusOf([&] { m_pin->verifySpe(); }), 0x63c2);
    EXPECT_FALSE(m_pin->isVerified());
    // No entries are left, which cancels. That costs no try: after the one wrong PIN there are
    // still two.
    EXPECT_EQ(FailureOf([&] { m_pin->verifySpe(); }), VC::ExcCancelledByUser);
    EXPECT_EQ(m_pin->remainingTries(), 2);
    // The prompt goes to the reader as bytes, so it is looked for in hex.
    EXPECT_TRUE(std::any_of(m_sent.begin(), m_sent.end(), [](const std::string& sent) {
        return sent.find(test::Hex("Enter User PIN")) != std::string::npos;
    }));
    m_entries = {"1234"};
    m_pin->verifySpe();
    EXPECT_TRUE(m_pin->isVerified());
    EXPECT_EQ(m_pin->remainingTries(), 3);
}

// Elsewhere the PIN's number is another PIN.
TEST_F(PinPadEntryTest, FindsThePinAgainAfterAReset) {
    // Gives a second PIN the same number, but inside the directory 5015. Only there is 2468 right.
    m_chip->SetLocalPin("5015", IasCard::kPin, Padded("2468"), "12345678");
    EXPECT_EQ(m_pin->remainingTries(), 3);
    const auto control = test::g_scard.Control;
    test::g_scard.Control = [=](SCARDHANDLE card, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                                DWORD outLength, DWORD* returned) -> LONG {
        // Resets the card before each request to the reader except the one that verifies. The
        // directory must therefore be selected after the last of these requests, directly before
        // the PIN is entered.
        if (code != kVerifyPin)
            m_chip->Reset();
        return control(card, code, in, length, out, outLength, returned);
    };
    m_entries = {"2468"};
    EXPECT_NO_THROW(m_pin->verifySpe());
}

TEST_F(PinPadEntryTest, TellsThatTheReaderFailed) {
    m_onEntry = [this] {
        m_failures = 1;
        m_status = test::kBroken;
    };
    try {
        m_pin->verifySpe();
        FAIL();
    } catch (const SCU::OsException& failure) {
        // The code of the reader has to arrive unchanged, not as a wrong PIN or a cancellation.
        EXPECT_EQ(failure.osError(), static_cast<unsigned long>(test::kBroken));
    }
}

TEST_F(PinPadEntryTest, GetsASessionPin) {
    m_entries = {"1234"};
    const ByteVector sessionPin = m_pin->getSessionPinSpe();
    // Getting the session PIN doesn't count as a verification. The one entry is used up, so the
    // next step works with the session PIN alone.
    EXPECT_FALSE(m_pin->isVerified());
    m_pin->verifySessionPin(sessionPin);
    EXPECT_TRUE(m_pin->isVerified());
}

TEST_F(PinPadEntryTest, ChangesThePin) {
    // Without ExchangeRefData the record doesn't allow a change, even with the padding in place.
    ChangeRecord([](Record& pin) { pin.setPwdFlags(Record::NeedsPadding); });
    EXPECT_EQ(FailureOf([&] { m_pin->changeSpe(kNothing); }), VC::ExcFail);

    // The padding may be a digit, with which the old PIN begins.
    for (const char padding : {'\xff', '1'}) {
        ChangeRecord([=](Record& pin) {
            pin.setPwdFlags(Record::NeedsPadding | Record::ExchangeRefData);
            pin.setPadChar(static_cast<unsigned char>(padding));
        });
        // With the padding 1 the card holds 12341111, so the digits of the PIN can't be told from
        // the padding by their value.
        m_chip->SetPin(IasCard::kPin, Padded("1234", padding), "12345678");
        m_entries = {"1234", "1357"};
        // Both PINs are entered, the old one first.
        m_pin->changeSpe(kNothing);
        m_entries = {"2468"};
        // The old PIN 1357 is handed over as its characters, so the user enters just the new one.
        m_pin->changeSpe(ByteVector("31333537"));
        m_entries = {"2468"};
        m_pin->verifySpe();
        EXPECT_TRUE(m_entries.empty());
    }
    EXPECT_NE(PinRecord().lastPasswordChange().substr(0, 4), "2024");
    // Nine characters are more than the 8 bytes that the card stores.
    EXPECT_EQ(FailureOf([&] { m_pin->changeSpe(ByteVector('1', 9)); }), VC::ExcPinLength);
}

TEST_F(PinPadEntryTest, UnblocksThePin) {
    for (const bool isEntered : {true, false}) {
        m_entries = {"1111", "1111", "1111"};
        // Each attempt uses up one entry, so the loop ends after three wrong PINs, which block the
        // PIN. The second round can do the same because the verification at the end of the first
        // restored the tries.
        while (!m_entries.empty())
            EXPECT_ANY_THROW(m_pin->verifySpe());
        EXPECT_EQ(m_pin->remainingTries(), 0);
        m_entries = {"2468"};
        // The unblocking PIN is entered before the new one, or else handed over below as the same
        // eight characters.
        if (isEntered)
            m_entries.insert(m_entries.begin(), "12345678");
        const ByteVector unblockingPin("3132333435363738");
        m_pin->unblockSpe(IAS::IAuth::NoUnblockOptions, isEntered ? kNothing : unblockingPin);
        m_entries = {"2468"};
        m_pin->verifySpe();
    }
    EXPECT_EQ(FailureOf([&] { m_pin->unblockSpe(IAS::IAuth::UnblockOptions(1), kNothing); }),
              VC::ExcFunctionNotAllowed);
}

// Where a driver of the reader is installed, it may have limits of its own.
TEST_F(PinPadEntryTest, RespectsTheReadersDriver) {
    ChangeRecord([](Record& pin) { pin.setMaxLength(6); });
    m_entries = {"1234", "13579"};
    m_pin->changeSpe(kNothing);
    // The minimum is the reader's 4, and the maximum the record's 6, which is less than the
    // reader's 8.
    EXPECT_EQ(m_limits, (std::pair{4, 6}));
    void* const driver = dlopen(PIN_PAD_DRIVER, RTLD_NOW); // found by its name from now on
    ASSERT_NE(driver, nullptr);
    m_entries = {"13579", "2468"};
    m_pin->changeSpe(kNothing);
    // With the driver its own limits, 5 and 7, are used as they are, even though the record allows
    // only 6.
    EXPECT_EQ(m_limits, (std::pair{5, 7}));
    dlclose(driver);
}

TEST_F(PinPadEntryTest, ServesThePadOnTheScreen) {
    const test::ScopedEnv settings("VC_PATH", m_settings.Path());
    EXPECT_FALSE(m_pin->SoftSpeSupported());
    test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "UseSoftPinEntry: 1\n");
    // The new setting counts at once, without opening the card again.
    EXPECT_TRUE(m_pin->SoftSpeSupported());
    ChangeRecord([](Record& pin) { pin.setPwdType(Record::Utf8); });
    EXPECT_FALSE(m_pin->SoftSpeSupported());

    // Only a full answer of 10 bytes gives a permutation. With 9 bytes, or with the command left
    // to the card, the result is empty.
    for (const std::size_t size : {10, 9, 0}) {
        m_interference->Set([=](const auto& command) {
            const bool isRight = command.cla == 0x80 && command.ins == 0x84 && command.p2 == 2;
            return isRight && size != 0
                       ? std::optional(test::Interference::Answer{0x9000, Bytes(size)})
                       : std::nullopt;
        });
        EXPECT_EQ(m_pin->genPermutations().size(), size == 10 ? 10 : 0);
        // The command is sent with the proprietary class, which must be switched off again even
        // when it fails, or later commands would carry it too.
        EXPECT_FALSE(m_card->ciaCard().proprietaryClass());
    }
}

} // namespace
