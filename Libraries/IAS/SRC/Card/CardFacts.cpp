/*
 * Answers how much memory a card has free and whether a PIN has a session PIN, and keeps the
 * answers to spare the card further commands. The free memory is kept under the caller's
 * objectsMarker, so another marker makes it ask again.
 */
#include "IAS/SRC/Card/CardFacts.h"

#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Failures.h"

#include <atomic>

namespace IAS {

using VC::ByteVector;

namespace {

// The size stays -1 if asking fails, and FreeMemory keeps that like any other answer.
int AskFreeMemory(CCard& card) {
    constexpr int kAnswerSize = 5;
    int size = -1;
    Succeeds([&] { size = CBerTlv(card.getData(0xDF, 0x35, kAnswerSize, false)).asShort(); });
    return size;
}

// Some cards want to be asked for exactly what they have, and all of a user's are mostly alike.
ByteVector AskSessionPins(CCard& card) {
    static std::atomic<unsigned char> s_length{0};
    try {
        return card.getData(0xDF, 0xA5, s_length, false);
    } catch (const SCU::IsoException& refusal) {
        const auto length = StatusWord::RightLength(refusal.sw12());
        if (!length)
            return ByteVector();
        // The length is shared by all cards of the process, so the next one is asked with it at
        // once and needs no second command.
        s_length = *length;
        return card.getData(0xDF, 0xA5, *length, false);
    }
}

unsigned char SessionPinIn(const ByteVector& answer) {
    constexpr int kSessionPin = 0xDF2A;
    try {
        return CBerTlv(answer).getSubTlv(kSessionPin).asByte();
    } catch (const VC::CardFrameworkException&) {
        return 0;
    }
}

} // namespace

int CardFacts::FreeMemory(CCard& card, unsigned objectsMarker) {
    if (const std::optional<int> known = m_freeMemory.Get(objectsMarker))
        return *known;
    const int size = AskFreeMemory(card);
    m_freeMemory.Set(objectsMarker, size);
    return size;
}

bool CardFacts::HasSessionPin(CCard& card, unsigned char pinReference) {
    if (!m_sessionPin)
        m_sessionPin = SessionPinIn(AskSessionPins(card));
    // 0 stands for no session PIN; without the first test a pinReference of 0 would match it.
    return m_sessionPin != 0 && m_sessionPin == pinReference;
}

} // namespace IAS
