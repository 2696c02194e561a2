// A program that uses a test card in a reader, through the PKCS#11 library and a token module.
#pragma once

#include "PcscService.h"
#include "Program.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace test {

// The installation makes settings in a directory, for the token module at a path.
template <typename Card, typename Installation>
class ProgramWithCard : public testing::Test {
protected:
    static constexpr const char* kPin = "1234";
    static constexpr const char* kAdministratorPin = "12345678"; // unblocks the other one

    ProgramWithCard(std::shared_ptr<Card> card, const std::string& module)
        : m_installation(m_settings.Path(), module), m_card(std::move(card)) {
        Insert();
    }
    // Not every library can be unloaded, and at the exit the service has gone.
    ~ProgramWithCard() override { m_library->C_Finalize(nullptr); }

    // Both return when the service has noticed; the program notices a moment later.
    void Insert() { m_inserted = std::make_unique<InsertedCard>(m_card); }
    void Pull() { m_inserted.reset(); }

    // How many commands the card got since the log was cleared.
    int Commands() const { return CommandsOf(*m_inserted); }
    static int CommandsOf(const InsertedCard& card) {
        const std::vector<std::string> log = card.Log();
        return static_cast<int>(log.size() - std::count(log.begin(), log.end(), "reset"));
    }

    const TempDir m_settings;
    const Installation m_installation;
    PcscService m_service;
    std::shared_ptr<Card> m_card;
    std::unique_ptr<InsertedCard> m_inserted;
    Library m_library; // not started yet
};

} // namespace test
