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

    const TempDir m_settings;
    const IasInstallation m_iasInstallation{m_settings.Path(), IAS_TOKEN_LIBRARY};
    const P15Installation m_p15Installation{m_settings.Path(), P15_TOKEN_LIBRARY};
    PcscService m_service;
    Card m_ias = Card::Ias();
    Card m_p15 = Card::P15();
    Library m_library;
};

} // namespace test
