// A user who enters his PIN on the keys of the reader, which sends it to the card.
#include "IAS/SRC/Objects/PinPadEntry.h"

#include "CoreLib/tests/FailureOf.h"
#include "FakePinPad.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/VectorOf.h"
#include "IAS/SRC/tests/service/OpenedCard.h"
#include "OwnMachine.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

using IAS::PinPadEntry;
using IAS::StoredPin;
using test::Bytes;
using test::FailureOf;
using test::IasCard;
using test::StatusOf;
using VC::ByteVector;
using Info = test::CardInformation;
using Texts = std::vector<std::string>;
using Record = IAS::CCioPasswordAuth;

constexpr char kReader[] = "Reader";
constexpr DWORD kVerifyPin = 6;
constexpr DWORD kModifyPin = 7;

const ByteVector kNothing(0);

std::string Padded(std::string pin, char padding = '\xff') {
    pin.resize(8, padding);
    return pin;
}

// The reader has PINs of 4 to 8 digits. What its user enters stands in m_entries, one text for each
// question; one who runs out of them cancels.
class PinPadEntryTest : public test::FakePinPad {
protected:
    PinPadEntryTest() {
        Info().PutOn(*m_chip);
        m_chip->AddHandshake(m_interference);
        m_chip->SetPin(IasCard::kPin, Padded("1234"), "12345678");
        m_chip->SetPin(Info::kUnblockingPin, "12345678", "87654321");
        SetReader(test::kDirect + test::kMessages + "120400000012");
        m_answers[0x12] = "060104070108";
        SetUpService();
        m_card = std::make_unique<IAS::VlmCard>(kReader,
                                                std::vector{ByteVector(IasCard::Applet().c_str())},
                                                false, true, IAS::CardServices{m_objects, m_user});
        m_transaction = std::make_unique<IAS::CTransaction>(*m_card);
        m_handle = m_card->authenticationFromId(0, ByteVector("AD01"));
        m_pin = std::make_unique<StoredPin>(*m_card, m_handle);
    }

    void SetUpService() {
        using test::g_scard;
        g_scard.Connect = [](SCARDCONTEXT, LPCSTR, DWORD, DWORD, SCARDHANDLE* card,
                             DWORD* protocol) -> LONG {
            *card = 1;
            *protocol = SCARD_PROTOCOL_T1;
            return 0;
        };
        g_scard.Disconnect = [](SCARDHANDLE, DWORD) -> LONG { return 0; };
        g_scard.BeginTransaction = [](SCARDHANDLE) -> LONG { return 0; };
        g_scard.EndTransaction = [](SCARDHANDLE, DWORD) -> LONG { return 0; };
        g_scard.GetStatusChange = [](SCARDCONTEXT, DWORD, SCARD_READERSTATE* state, DWORD) -> LONG {
            state->dwEventState = SCARD_STATE_PRESENT;
            return 0;
        };
        g_scard.Status = [this](SCARDHANDLE, LPSTR reader, DWORD* length, DWORD* state,
                                DWORD* protocol, BYTE* atr, DWORD* atrLength) -> LONG {
            std::strcpy(reader, kReader);
            *length = sizeof kReader;
            *state = SCARD_PRESENT;
            *protocol = SCARD_PROTOCOL_T1;
            const Bytes bytes = m_chip->Atr();
            std::copy(bytes.begin(), bytes.end(), atr);
            *atrLength = bytes.size();
            return 0;
        };
        g_scard.Transmit = [this](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE* command,
                                  DWORD length, SCARD_IO_REQUEST*, BYTE* out,
                                  DWORD* outLength) -> LONG {
            return Give(m_chip->Process({command, command + length}), out, outLength);
        };
        const auto control = g_scard.Control;
        g_scard.Control = [=](SCARDHANDLE card, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                              DWORD outLength, DWORD* returned) -> LONG {
            const bool isEntry = code == kVerifyPin || code == kModifyPin;
            if (isEntry && m_onEntry)
                m_onEntry();
            if (!isEntry || m_failures > 0)
                return control(card, code, in, length, out, outLength, returned);
            const auto* const bytes = static_cast<const BYTE*>(in);
            return Give(Enter(code, {bytes, bytes + length}), static_cast<BYTE*>(out), returned);
        };
    }

    static LONG Give(const Bytes& answer, BYTE* out, DWORD* length) {
        std::copy(answer.begin(), answer.end(), out);
        *length = answer.size();
        return 0;
    }

    // What a reader does with its orders.
    Bytes Enter(DWORD code, const Bytes& order) {
        const bool isChange = code == kModifyPin;
        const std::size_t fields = isChange ? 20 : 15;
        Bytes command(order.begin() + fields + 4, order.end());
        m_limits = {order[isChange ? 8 : 6], order[isChange ? 7 : 5]};
        const bool asksOld = isChange && (order[9] & 2) != 0;
        std::vector<std::size_t> places = {0};
        if (isChange)
            places = asksOld ? std::vector<std::size_t>{order[5], order[6]}
                             : std::vector<std::size_t>{order[6]};
        for (const std::size_t place : places) {
            if (m_entries.empty())
                return {0x64, 0x01};
            const std::string entry = m_entries.front();
            m_entries.erase(m_entries.begin());
            std::copy(entry.begin(), entry.end(), command.begin() + 5 + place);
        }
        return m_chip->Process(command);
    }

    void ChangeRecord(const std::function<void(Record&)>& change) {
        Record record = m_pin->Record();
        record.setPwdFlags(record.pwdFlags() | Record::NeedsPadding | Record::ExchangeRefData);
        change(record);
        m_card->updateAuthentication(m_handle, record);
    }

    class Objects : public test::RecordedObjects {
        std::shared_ptr<IAS::IAuth> pin(IAS::VlmCard& card,
                                        const IAS::ObjectHandle& handle) override {
            return std::make_shared<IAS::VlmPin>(card, handle);
        }
    };

    const test::OwnMachine m_machine;
    const test::TempDir m_settings;
    const test::ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    const std::shared_ptr<IasCard> m_chip = IasCard::Issued();
    const std::shared_ptr<test::Interference> m_interference =
        std::make_shared<test::Interference>();
    Objects m_objects;
    test::TestUser m_user;
    std::unique_ptr<IAS::VlmCard> m_card;
    std::unique_ptr<IAS::CTransaction> m_transaction;
    IAS::ObjectHandle m_handle;
    std::unique_ptr<StoredPin> m_pin;
    Texts m_entries;
    std::function<void()> m_onEntry;
    std::pair<int, int> m_limits; // of the PIN, as the reader was told them
};

// Whether the reader takes the place of the keyboard.
TEST_F(PinPadEntryTest, KnowsWhichPinsTheReaderTakes) {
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
    const Record before = m_pin->Record();
    PinPadEntry entry(*m_pin);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        m_card->updateAuthentication(m_handle, before);
        ChangeRecord(each.change);
        EXPECT_EQ(entry.speSupported(), each.isSupported);
    }
    EXPECT_EQ(FailureOf([&] { entry.verifySpe(); }), VC::ExcFunctionNotAllowed);
}

TEST_F(PinPadEntryTest, VerifiesThePin) {
    ChangeRecord([](Record&) {});
    PinPadEntry entry(*m_pin);
    m_entries = {"4321"};
    EXPECT_EQ(StatusOf([&] { entry.verifySpe(); }), 0x63c2);
    EXPECT_FALSE(m_pin->AskVerified(false));
    EXPECT_EQ(FailureOf([&] { entry.verifySpe(); }), VC::ExcCancelledByUser);
    EXPECT_EQ(m_pin->RemainingTries(), 2);
    m_entries = {"1234"};
    entry.verifySpe();
    EXPECT_TRUE(m_pin->AskVerified(false));
    EXPECT_EQ(m_pin->RemainingTries(), 3);
}

TEST_F(PinPadEntryTest, TellsThatTheReaderFailed) {
    ChangeRecord([](Record&) {});
    PinPadEntry entry(*m_pin);
    m_onEntry = [this] { m_failures = 1; };
    try {
        entry.verifySpe();
        FAIL();
    } catch (const SCU::OsException& failure) {
        EXPECT_EQ(failure.osError(), static_cast<unsigned long>(test::kBroken));
    }
}

TEST_F(PinPadEntryTest, GetsASessionPin) {
    ChangeRecord([](Record&) {});
    std::vector<test::Interference::Command> commands;
    m_interference->Set([&](const auto& command) -> std::optional<test::Interference::Answer> {
        if (command.ins >> 1 != 0x10 || command.p1 == 0)
            return std::nullopt;
        commands.push_back(command);
        return test::Interference::Answer{0x9000, command.p1 == 0xfd ? Bytes{7, 8} : Bytes()};
    });
    m_entries = {"1234"};
    EXPECT_EQ(PinPadEntry(*m_pin).getSessionPinSpe(), ByteVector("0708"));
    ASSERT_EQ(commands.size(), 3U);
    EXPECT_EQ(commands[0].p1, 0xfb);
    EXPECT_EQ(commands[1].p1, 0xfc);
    EXPECT_EQ(test::ToHex(commands[1].data), "31323334ffffffff");
    EXPECT_EQ(commands[0].data, commands[2].data);
}

TEST_F(PinPadEntryTest, ChangesThePin) {
    PinPadEntry entry(*m_pin);
    ChangeRecord([](Record& pin) { pin.setPwdFlags(Record::NeedsPadding); });
    EXPECT_EQ(FailureOf([&] { entry.changeSpe(kNothing); }), VC::ExcFail);

    // The padding may be a digit, with which the old PIN begins.
    for (const char padding : {'\xff', '1'}) {
        ChangeRecord([=](Record& pin) { pin.setPadChar(static_cast<unsigned char>(padding)); });
        m_chip->SetPin(IasCard::kPin, Padded("1234", padding), "12345678");
        m_entries = {"1234", "1357"};
        entry.changeSpe(kNothing);
        m_entries = {"2468"};
        entry.changeSpe(ByteVector("31333537"));
        m_entries = {"2468"};
        entry.verifySpe();
        EXPECT_TRUE(m_entries.empty());
    }
    EXPECT_NE(m_pin->Record().lastPasswordChange().substr(0, 4), "2024");
    EXPECT_EQ(FailureOf([&] { entry.changeSpe(ByteVector('1', 9)); }), VC::ExcPinLength);
}

TEST_F(PinPadEntryTest, UnblocksThePin) {
    ChangeRecord([](Record&) {});
    PinPadEntry entry(*m_pin);
    for (const bool isEntered : {true, false}) {
        m_entries = {"1111", "1111", "1111"};
        while (!m_entries.empty())
            EXPECT_ANY_THROW(entry.verifySpe());
        EXPECT_EQ(m_pin->RemainingTries(), 0);
        m_entries = {"2468"};
        if (isEntered)
            m_entries.insert(m_entries.begin(), "12345678");
        const ByteVector unblockingPin("3132333435363738");
        entry.unblockSpe(IAS::IAuth::NoUnblockOptions, isEntered ? kNothing : unblockingPin);
        m_entries = {"2468"};
        entry.verifySpe();
    }
    EXPECT_EQ(FailureOf([&] { entry.unblockSpe(IAS::IAuth::UnblockOptions(1), kNothing); }),
              VC::ExcFunctionNotAllowed);
}

// Where a driver of the reader is installed, it may have limits of its own.
TEST_F(PinPadEntryTest, RespectsTheReadersDriver) {
    ChangeRecord([](Record& pin) { pin.setMaxLength(6); });
    PinPadEntry entry(*m_pin);
    m_entries = {"1234", "13579"};
    entry.changeSpe(kNothing);
    EXPECT_EQ(m_limits, (std::pair{4, 6}));
    void* const driver = dlopen(PIN_PAD_DRIVER, RTLD_NOW); // found by its name from now on
    ASSERT_NE(driver, nullptr);
    m_entries = {"13579", "2468"};
    entry.changeSpe(kNothing);
    EXPECT_EQ(m_limits, (std::pair{5, 7}));
    dlclose(driver);
}

TEST_F(PinPadEntryTest, ServesThePadOnTheScreen) {
    const test::ScopedEnv settings("VC_PATH", m_settings.Path());
    PinPadEntry entry(*m_pin);
    EXPECT_FALSE(entry.SoftSpeSupported());
    test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "UseSoftPinEntry: 1\n");
    EXPECT_TRUE(entry.SoftSpeSupported());
    ChangeRecord([](Record& pin) { pin.setPwdType(Record::Utf8); });
    EXPECT_FALSE(entry.SoftSpeSupported());

    for (const std::size_t size : {10, 9, 0}) {
        m_interference->Set([=](const auto& command) {
            const bool isRight = command.cla == 0x80 && command.ins == 0x84 && command.p2 == 2;
            return isRight && size != 0
                       ? std::optional(test::Interference::Answer{0x9000, Bytes(size)})
                       : std::nullopt;
        });
        EXPECT_EQ(entry.genPermutations().size(), size == 10 ? 10 : 0);
        EXPECT_FALSE(m_card->ciaCard().proprietaryClass());
    }
}

} // namespace
