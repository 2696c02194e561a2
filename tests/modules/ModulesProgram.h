// A program that loads both token modules, and cards for it.
#pragma once

#include "CardInformation.h"
#include "IasInstallation.h"
#include "P15Information.h"
#include "P15Installation.h"
#include "PcscService.h"
#include "p11mux/tests/Program.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace test {

// One of either kind, with the labels of its RSA key and the certificate for that. Each has a
// number of its own from 1 to 9, and can have a PIN of its own.
struct Card {
    static Card Ias(std::uint8_t number = 1, const std::string& pin = "1234") {
        CardInformation information;
        information.serialNumber = SerialNumber(number);
        const auto card = IasCard::Issued();
        information.PutOn(*card);
        card->SetPin(IasCard::kPin, pin, "12345678");
        return {card, IasCard::Applet(),   "RSA key", "RSA key certificate", SerialNumber(number),
                pin,  PcscService::kReader};
    }
    static Card P15(std::uint8_t number = 2, const std::string& pin = "1234") {
        P15Information information;
        information.serialNumber = SerialNumber(number);
        const auto card = KestrelCard::Issued();
        information.PutOn(*card);
        card->SetChipNumber(information.serialNumber);
        card->SetPin(KestrelCard::kPin, pin + std::string(8 - pin.size(), '\xff'), "12345678");
        return {card,
                KestrelCard::Applet(),
                "Signing key",
                "Signing certificate",
                SerialNumber(number),
                pin,
                PcscService::kSecondReader};
    }

    void Insert() { inserted.emplace(type, reader); }
    void Insert(const char* other) {
        reader = other;
        Insert();
    }
    void Pull() { inserted.reset(); }

    // Since it is in the reader.
    bool WasAskedFor(const std::string& name) const {
        const std::vector<std::string> log = inserted->Log();
        return std::any_of(log.begin(), log.end(), [&](const std::string& line) {
            return line.find(name) < line.find(" -> ");
        });
    }

    std::shared_ptr<CryptoCard> type;
    std::string applet;
    const char* key;
    const char* certificate;
    Bytes serialNumber;
    std::string pin;
    const char* reader;
    std::optional<InsertedCard> inserted = std::nullopt;

private:
    static Bytes SerialNumber(std::uint8_t number) { return Bytes(8, number); }
};

// The library isn't started yet.
class ModulesProgram : public testing::Test {
protected:
    // More lines for the library's own settings.
    void Configure(const std::string& lines) { WriteFile(m_settings / "p11mux/conf", lines); }
    ~ModulesProgram() override { m_library->C_Finalize(nullptr); }

    // The slot among these through which the program sees the card, 0 when there is none.
    CK_SLOT_ID Find(const Card& card, const std::vector<CK_SLOT_ID>& slots) const {
        const auto found = std::find_if(slots.begin(), slots.end(), [&](CK_SLOT_ID slot) {
            CK_TOKEN_INFO info = {};
            return m_library.HasToken(slot) && m_library->C_GetTokenInfo(slot, &info) == CKR_OK &&
                   std::string(std::begin(info.serialNumber), std::end(info.serialNumber)) ==
                       ToHex(card.serialNumber);
        });
        return found != slots.end() ? *found : 0;
    }
    // Lists the slots until the card is there.
    CK_SLOT_ID SlotOf(const Card& card) const {
        CK_SLOT_ID slot = 0;
        EXPECT_TRUE(Becomes([&] { return (slot = Find(card, m_library.Slots())) != 0; }))
            << card.key;
        return slot;
    }

    CK_RV LogIn(CK_SESSION_HANDLE session, std::string pin) const {
        return m_library->C_Login(session, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()),
                                  pin.size());
    }
    CK_RV Sign(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE key) const {
        CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
        CK_BYTE signature[256] = {};
        CK_ULONG length = sizeof signature;
        const CK_RV rv = m_library->C_SignInit(session, &mechanism, key);
        return rv != CKR_OK ? rv : m_library->C_Sign(session, signature, 3, signature, &length);
    }
    // As a program does whose user is asked for the PIN of that card.
    void Use(const Card& card, CK_SLOT_ID slot) const {
        if (slot == 0) // which has failed the test
            return;
        const Session session(m_library, slot);
        session.LogIn(card.pin);
        EXPECT_EQ(Sign(session, session.Find(CKO_PRIVATE_KEY, card.key)), CKR_OK);
        EXPECT_EQ(m_library->C_CloseSession(session), CKR_OK);
    }

    const TempDir m_settings;
    const IasInstallation m_iasInstallation{m_settings.Path(), IAS_TOKEN_LIBRARY};
    const P15Installation m_p15Installation{m_settings.Path(), P15_TOKEN_LIBRARY};
    PcscService m_service;
    Library m_library;
};

} // namespace test
