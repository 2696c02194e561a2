// A program that uses the IAS test card through the PKCS#11 library and this module.
#pragma once

#include "CardInformation.h"
#include "IasInstallation.h"
#include "PcscService.h"
#include "p11mux/tests/Program.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

namespace test {

class CardProgramTest : public testing::Test {
protected:
    static constexpr const char* kPin = "1234";
    static constexpr const char* kAdministratorPin = "12345678"; // unblocks the other one

    CardProgramTest() : CardProgramTest(IssuedCard()) {}
    explicit CardProgramTest(std::shared_ptr<IasCard> card) : m_card(std::move(card)) { Insert(); }
    // Not every library can be unloaded, and at the exit the service has gone.
    ~CardProgramTest() override { m_library->C_Finalize(nullptr); }

    static std::shared_ptr<IasCard> IssuedCard(const CardInformation& information = {}) {
        auto card = IasCard::Issued();
        information.PutOn(*card);
        return card;
    }

    // Both return when the service has noticed; the program notices a moment later.
    void Insert() { m_inserted = std::make_unique<InsertedCard>(m_card); }
    void Pull() { m_inserted.reset(); }

    // How many commands the card got since the log was cleared.
    int Commands() const {
        const std::vector<std::string> log = m_inserted->Log();
        return static_cast<int>(log.size() - std::count(log.begin(), log.end(), "reset"));
    }

    const TempDir m_settings;
    const IasInstallation m_installation{m_settings.Path(), IAS_TOKEN_LIBRARY};
    PcscService m_service;
    std::shared_ptr<IasCard> m_card;
    std::unique_ptr<InsertedCard> m_inserted;
    Library m_library; // not started yet
};

} // namespace test
