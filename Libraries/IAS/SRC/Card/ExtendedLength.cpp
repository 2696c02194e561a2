#include "IAS/SRC/Card/ExtendedLength.h"

#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/Terminal.h"

#include <atomic>

namespace IAS {

namespace {

using VC::ByteVector;

// Some cards want to be asked for exactly as much as they have. Other cards of the process are
// likely to be of the same kind.
std::atomic<unsigned char> g_answerLength{0};

ByteVector AskLengths(CCard& card) {
    const auto ask = [&] { return card.getData(0x7F, 0x66, g_answerLength, false); };
    try {
        return ask();
    } catch (const SCU::IsoException& refusal) {
        const auto length = StatusWord::RightLength(refusal.sw12());
        if (!length)
            throw;
        g_answerLength = *length;
    }
    return ask();
}

void SetLimits(CTerminal& terminal, const ByteVector& lengths) {
    constexpr int kMostSent = 2;
    constexpr int kMostReceived = 6;
    constexpr int kIsSupported = 10;
    if (lengths.size() <= kIsSupported)
        return;
    const auto number = [&](int place) { return lengths[place] << 8 | lengths[place + 1]; };
    terminal.setExtendedLengthSupport(lengths[kIsSupported] != 0);
    try {
        terminal.setMaxSendSize(number(kMostSent));
        terminal.setMaxReceiveSize(number(kMostReceived));
    } catch (const VC::CardFrameworkException&) {
        terminal.setExtendedLengthSupport(false);
    }
}

// Cards take this one only in its short form, in whatever class it is sent.
void KeepChallengesShort(CTerminal& terminal) {
    constexpr int kGetChallenge = 0x84;
    constexpr int kProprietary = 0x80;
    constexpr int kChannels = 0x10; // logical and protected ones
    for (int channel = 0; channel < kChannels; ++channel) {
        for (const int cla : {channel, kProprietary | channel})
            terminal.addCommandFilter(static_cast<unsigned char>(cla), kGetChallenge);
    }
}

} // namespace

ByteVector SetUpExtendedLength(CCard& card, const std::function<void()>& firstUse,
                               const ByteVector& known) {
    CTerminal& terminal = card.terminal();
    ByteVector lengths(known);
    Succeeds([&] {
        if (lengths.empty())
            lengths = CBerTlv(AskLengths(card)).data();
        SetLimits(terminal, lengths);
    });
    if (!terminal.extendedLengthSupport())
        return lengths;
    try {
        if (known.empty())
            firstUse();
    } catch (const VC::CardFrameworkException&) {
        terminal.setExtendedLengthSupport(false);
        return ByteVector();
    }
    KeepChallengesShort(terminal);
    return lengths;
}

} // namespace IAS
