// A card in a reader, and card objects that have it open.
#pragma once

#include "AdministratorKey.h"
#include "CardInformation.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "IAS/SRC/Objects/VlmCardObjects.h"
#include "PaceHandshake.h"
#include "PcscService.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace test {

// A user who knows some passwords, enters each once when it is asked for, and then gives up.
class TestUser : public IAS::IPasswordEntry {
public:
    using Verifier = IAS::IPasswordVerifier;

    std::map<Verifier::Type, VC::ByteVector> passwords = {
        {Verifier::Can, VC::ByteVector("313233343536")}};
    int timesAsked = 0;

    void takeTurn(Verifier& verifier, const Use& use) override {
        use([&](Verifier::Type type) { Enter(verifier, type); });
    }

protected:
    virtual void Enter(Verifier& verifier, Verifier::Type type) {
        ++timesAsked;
        const auto password = passwords.find(type);
        if (password == passwords.end() || !verifier.verifyPassword(type, password->second))
            throw VC::CardFrameworkException(VC::ExcCancelledByUser);
    }
};

// Verifies the user's PIN for every condition, whatever it says.
class PinHandler : public IAS::ISecurityHandler {
public:
    bool establish(IAS::ICard& card, int, const IAS::CCioSecurityCondition&, bool) override {
        card.ciaCard().verify(IasCard::kPin, VC::ByteVector("31323334"));
        return true;
    }
};

// Answers in the card's place what the test wants it to.
class Interference : public Handshake {
public:
    using Answer = FileCard::Answer;
    using Command = FileCard::Command;
    using Reply = std::function<std::optional<Answer>(const Command&)>;

    void Set(const Reply& reply) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_reply = reply;
    }
    void Stop() { Set(nullptr); }

    // Only the n-th command from now on, from 0, of those with these instructions.
    void Refuse(const Bytes& instructions, int n, std::uint16_t status = 0x6581) {
        m_left = n;
        Set([=](const Command& command) {
            const bool isCounted =
                std::count(instructions.begin(), instructions.end(), command.ins) != 0;
            return isCounted && m_left-- == 0 ? std::optional(Answer{status}) : std::nullopt;
        });
    }
    // That one and all that follows, whatever it is.
    void RefuseAllFrom(const Bytes& instructions, int n) {
        m_left = n;
        Set([=](const Command& command) {
            if (m_left >= 0 &&
                std::count(instructions.begin(), instructions.end(), command.ins) != 0)
                --m_left;
            return m_left < 0 ? std::optional(Answer{0x6F00}) : std::nullopt;
        });
    }
    bool HasRefused() const { return m_left < 0; }

    void Reset() override {}
    std::optional<Answer> Execute(const Command& command) override {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_reply ? m_reply(command) : std::nullopt;
    }

private:
    std::mutex m_mutex;
    Reply m_reply;
    std::atomic<int> m_left{0};
};

// The machine's service with the issued card and all its information. Other processes are made by
// ChildProcess, before this one opens a card; they open it anew. Who has to wait for a lock that
// isn't given back waits for good, and the test runs into its time limit.
class OpenedCardTest : public testing::Test {
protected:
    OpenedCardTest() : OpenedCardTest(IssuedCard()) {}
    static constexpr const char* kAdministratorKey = "31323334353637384142434445464748";

    explicit OpenedCardTest(std::shared_ptr<IasCard> card)
        : m_card(std::move(card)), m_inserted(std::make_unique<InsertedCard>(m_card)) {
        m_card->AddHandshake(m_interference);
        m_card->AddHandshake(m_administrator);
        WriteFile(m_settings / "sem.cnf", "TimeOutDelay : 100000\n");
    }

    static std::shared_ptr<IasCard> IssuedCard(const CardInformation& information = {}) {
        auto card = IasCard::Issued();
        information.PutOn(*card);
        return card;
    }
    static std::shared_ptr<IasCard> CardWithTwoApplications() {
        CardInformation information;
        information.hasSecondApplication = true;
        return IssuedCard(information);
    }
    // Of the other interface; its application takes the password that the user knows.
    static std::shared_ptr<IasCard> GuardedCard(const CardInformation& information = {}) {
        auto card = IasCard::Issued(IasCard::Interface::Contactless);
        information.PutOn(*card);
        PaceHandshake::Guard(*card, {{PaceHandshake::kCan, "123456"}});
        return card;
    }

    // Pulls the card and puts that one into the reader.
    void Exchange(std::shared_ptr<IasCard> card) {
        m_inserted->Pull();
        m_card = std::move(card);
        m_inserted = std::make_unique<InsertedCard>(m_card);
    }

    // As this process sees it; with a PIN for all that needs one if `hasPin`.
    std::unique_ptr<IAS::VlmCard> Open(bool hasPin = true, bool isContactless = false) {
        auto card = std::make_unique<IAS::VlmCard>(
            PcscService::kReader, std::vector{VC::ByteVector(IasCard::Applet().c_str())},
            isContactless, true, IAS::CardServices{m_objects, m_user});
        if (hasPin)
            card->registerSecurityHandler(&m_handler);
        return card;
    }

    // How many commands of that instruction the card got since the log was cleared; of all without
    // one.
    int Commands(const std::string& ins = "") const {
        const std::vector<std::string> log = m_inserted->Log();
        return static_cast<int>(std::count_if(log.begin(), log.end(), [&](const auto& command) {
            return command != "reset" && (ins.empty() || command.substr(2, 2) == ins);
        }));
    }

    const TempDir m_settings;
    const ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    PcscService m_service;
    std::shared_ptr<IasCard> m_card;
    const std::shared_ptr<Interference> m_interference = std::make_shared<Interference>();
    const std::shared_ptr<AdministratorKey> m_administrator =
        std::make_shared<AdministratorKey>(FromHex(kAdministratorKey));
    std::unique_ptr<InsertedCard> m_inserted;
    IAS::VlmCardObjects m_objects;
    TestUser m_user;
    PinHandler m_handler;
};

} // namespace test
