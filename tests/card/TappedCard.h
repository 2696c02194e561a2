// A card with somebody between it and its reader.
#pragma once

#include "CardType.h"

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace test {

class TappedCard : public CardType {
public:
    // Gives the reader an answer to its command, with or without the card's help.
    using Tap = std::function<Bytes(CardType& card, const Bytes& command)>;

    explicit TappedCard(std::shared_ptr<CardType> card) : m_card(std::move(card)) {}

    // Null: the card answers everything itself, as it does at first.
    void SetTap(Tap tap) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_tap = std::move(tap);
    }

    Bytes Atr() const override { return m_card->Atr(); }
    void Reset() override { m_card->Reset(); }
    Bytes Process(const Bytes& command) override {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_tap ? m_tap(*m_card, command) : m_card->Process(command);
    }

private:
    const std::shared_ptr<CardType> m_card;
    std::mutex m_mutex;
    Tap m_tap;
};

} // namespace test
