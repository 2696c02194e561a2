// A user who enters his PIN on the keys of the reader, which sends it to the card.
#include "IAS/SRC/Objects/PinPadEntry.h"

#include "CoreLib/tests/FailureOf.h"
#include "FakePinPad.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/VectorOf.h"
#include "IAS/SRC/tests/service/OpenedCard.h"
#include "OwnMachine.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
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

std::string Padded(std::string pin) {
    pin.resize(8, '\xff');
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
            if ((code != kVerifyPin && code != kModifyPin) || m_failures > 0)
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

    const test::OwnMachine m_machine;
    const test::TempDir m_settings;
    const test::ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    const std::shared_ptr<IasCard> m_chip = IasCard::Issued();
    const std::shared_ptr<test::Interference> m_interference =
        std::make_shared<test::Interference>();
    test::RecordedObjects m_objects;
    test::TestUser m_user;
    std::unique_ptr<IAS::VlmCard> m_card;
    std::unique_ptr<IAS::CTransaction> m_transaction;
    IAS::ObjectHandle m_handle;
    std::unique_ptr<StoredPin> m_pin;
    Texts m_entries;
};

TEST_F(PinPadEntryTest, Opens) {
    EXPECT_FALSE(PinPadEntry(*m_pin).speSupported());
}

} // namespace
