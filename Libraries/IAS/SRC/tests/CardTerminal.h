// A test card without a PC/SC service: for what readers have no part in.
#pragma once

#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "IasCard.h"

#include <functional>
#include <memory>
#include <utility>

namespace test {

class CardTerminal : public ScriptedTerminal {
public:
    explicit CardTerminal(std::shared_ptr<CardType> card) : m_card(std::move(card)) {}

    // May change what the card answers, status word included.
    std::function<void(const IAS::CCardCommand& command, Bytes& answer)> onAnswer;

    // How many commands went out since the last call: all, and those that no channel protected.
    struct Count {
        int all = 0;
        int plain = 0;
    };
    Count Counted() { return std::exchange(m_count, {}); }

    void reset() override { m_card->Reset(); }

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override {
        ++m_count.all;
        m_count.plain += (cla & 0x0C) == 0;
        const IAS::CCardCommand command(cla, ins, p1, p2, data);
        const VC::ByteVector apdu = command;
        Bytes bytes(apdu.begin(), apdu.end());
        if (le != 0)
            bytes.push_back(static_cast<unsigned char>(le));
        Bytes answer = m_card->Process(bytes);
        if (onAnswer)
            onAnswer(command, answer);
        const int length = static_cast<int>(answer.size()) - 2;
        response = VC::ByteVectorBase(answer.data(), length);
        sw = static_cast<unsigned short>(answer[length] << 8 | answer[length + 1]);
    }

private:
    std::shared_ptr<CardType> m_card;
    Count m_count;
};

} // namespace test
