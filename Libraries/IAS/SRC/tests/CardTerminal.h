// A test card without a reader in between, for what doesn't depend on one.
#pragma once

#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"
#include "IasCard.h"
#include "ScriptedTerminal.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace test {

class CardTerminal : public ScriptedTerminal {
public:
    explicit CardTerminal(std::shared_ptr<CardType> card) : m_card(std::move(card)) {}

    // Class and instruction of each command, but for those that fetch the rest of an answer.
    std::vector<std::string> log;
    // May change the answer on its way from the card, status word included.
    std::function<void(const IAS::CCardCommand& command, Bytes& answer)> onAnswer;

    void reset() override { m_card->Reset(); }

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override {
        const IAS::CCardCommand command(cla, ins, p1, p2, data);
        VC::ByteVector bytes = command;
        if (le != 0)
            bytes.Append(static_cast<unsigned char>(le));
        const unsigned char entry[] = {cla, ins};
        if (ins != 0xC0)
            log.push_back(Hex({entry, 2}));
        Bytes answer = m_card->Process({bytes.begin(), bytes.end()});
        if (onAnswer)
            onAnswer(command, answer);
        const IAS::CCardResponse parts(VectorOf(answer));
        response = parts.data;
        sw = parts.sw;
    }

    // How many of the commands in the log weren't protected.
    int PlainCommands() const {
        return static_cast<int>(std::count_if(log.begin(), log.end(), [](const auto& entry) {
            return entry[1] != 'C' && entry[1] != '8';
        }));
    }

private:
    std::shared_ptr<CardType> m_card;
};

// What only a channel allows, by the channel that was opened and by another object that goes on
// with it. The application must be selected.
inline void ExpectChannel(CardTerminal& terminal, IAS::CCard& card,
                          IAS::CIasSecureMessaging& channel, IAS::CIasSecureMessaging& other) {
    constexpr unsigned short kFile = 0x4403;
    const VC::ByteVector content("0102030405");
    terminal.log.clear();
    EXPECT_TRUE(channel.active());
    EXPECT_EQ(card.secureMessageHandler(), &channel);
    EXPECT_TRUE(card.sm());
    EXPECT_EQ(card.readBinary(kFile, 0, 5), content);
    other.restore(channel.save());
    card.setSecureMessageHandler(&other);
    EXPECT_EQ(card.readBinary(kFile, 0, 5), content);
    EXPECT_EQ(card.readBinary(kFile, 0, 5), content);
    EXPECT_EQ(terminal.PlainCommands(), 0);
}

// The terminal spoke up to the given command, and not at all after it.
inline void ExpectNoChannel(const CardTerminal& terminal, const IAS::CCard& card,
                            const IAS::CIasSecureMessaging& channel, const char* lastCommand) {
    EXPECT_EQ(terminal.log.back(), lastCommand);
    EXPECT_FALSE(channel.active());
    EXPECT_FALSE(card.sm());
    EXPECT_FALSE(card.proprietaryClass());
    EXPECT_EQ(card.secureMessageHandler(), nullptr);
}

// Of a channel with longer keys than device authentications make, and of another version.
inline VC::ByteVector OtherRecord() {
    VC::ByteVector record("030120");
    record += VC::ByteVector(0x5A, 16 + 2 * 32);
    return record;
}

} // namespace test
