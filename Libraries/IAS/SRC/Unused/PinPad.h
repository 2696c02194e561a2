// Lets a reader with a keypad ask for PINs and send them to the card itself.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace IASSCU {

// Works on a connection to a card (a PC/SC handle) that stays its owner's. The owner keeps other
// programs away from the card during a PIN entry, and calls from one thread at a time.
//
// A connection whose card was reset may be renewed when the reader is asked for its features or
// given texts, and its owner doesn't learn of the reset then: do both before selecting the
// application. A PIN entry is never repeated: the card may have counted the PIN, and after a reset
// it has forgotten the application that the PIN was meant for.
class CPinPad {
public:
    // A command to the card: CLA INS P1 P2 Lc and Lc bytes of data, at most 250, in which the
    // reader overwrites the places of the PINs. Offsets count from the start of the data, lengths
    // are those of a PIN in bytes.
    struct VerifyPinTemplate {
        unsigned char apdu[256];
        std::uint64_t pinOffset; // 0 to 15; higher bits are ignored
        unsigned char minLength;
        unsigned char maxLength;
    };
    // The user enters only the new PIN, twice.
    struct ChangePinTemplate {
        unsigned char apdu[256];
        std::uint64_t newPinOffset;
        unsigned char minLength;
        unsigned char maxLength;
    };
    // The user enters the old PIN, and the new one twice.
    struct ReplacePinTemplate {
        unsigned char apdu[256];
        std::uint64_t oldPinOffset;
        std::uint64_t newPinOffset;
        unsigned char minLength;
        unsigned char maxLength;
    };

    // The number of a text in the reader. PIN entries show the texts from 1 on, one for each PIN
    // that the user enters; a change starts with 2.
    enum MessageIndex : unsigned {};

    // Throws std::runtime_error "Not PC/SC PIN pad reader".
    explicit CPinPad(long card);
    virtual ~CPinPad();
    static bool isPinPad(long card);

    // What the reader can take.
    int minPinLength() const;
    int maxPinLength() const;

    // The Windows language id of the texts; at first 0x0409, US English.
    void setLocale(unsigned short langId);
    // Give the reader its texts, cut to its display. False when it doesn't take them. The place in
    // the list is the text's index; a reader may ignore the text at 0 and those above 10.
    bool loadStrings(const std::vector<std::string>& texts);
    bool loadString(MessageIndex index, const std::string& text);

    // Wait for the user and give the card's status word or the reader's: 6400 time-out, 6401
    // cancelled, 6402 new PINs differ, 6403 wrong length. FFFF when there is none: then
    // getSCardStatus tells how the connection is, and the card may have counted a wrong PIN. Throw
    // std::overflow_error, before anything is sent, for too much data or an offset above 255.
    unsigned short verifyPin(const VerifyPinTemplate& command);
    unsigned short changePin(const ChangePinTemplate& command);
    unsigned short replacePin(const ReplacePinTemplate& command);

    // The PC/SC code found after the last FFFF; 0 before.
    long getSCardStatus() const;

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IASSCU
