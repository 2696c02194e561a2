// Readers with keys of their own, which ask for a PIN and send it to the card themselves (PC/SC
// part 10).
#pragma once

#include "CoreLib/ByteVector.h"

#include <reader.h>
#include <winscard.h>

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace SCU {

enum class PinPadModel { Ordinary, OneLine, WithDisplay, XiSign };

// In what the users of this unit differ.
struct PinPadProfile {
    struct NamedModel {
        std::string_view nameStart;
        PinPadModel model;
    };
    std::string_view application;     // the owner of the texts in a reader, at most 32 characters
    unsigned firstText;               // the caller's index of a reader's first text
    std::array<NamedModel, 3> models; // that only the reader's name tells; may end with empty ones
};

// Two time-outs in seconds, before the first key and between keys; 0 is the reader's own.
using PinPadTimeouts = std::array<unsigned char, 2>;
PinPadTimeouts ReadPinPadTimeouts(); // the machine's settings

// What the reader shows while it asks: its own texts, the caller's first one for all questions, or
// one of the caller's for each.
enum class PinTexts { OfReader, First, Each };

// What ends the entry of a PIN, as bits.
constexpr unsigned char kEndsWithLongestPin = 0x01;
constexpr unsigned char kEndsWithValidationKey = 0x02;

// A command to the card, CLA INS P1 P2 Lc and data, in which the reader overwrites the places of
// the PINs, and how it asks for them. Offsets of PINs count from the start of the data.
struct PinEntry {
    VC::ByteVectorBase command; // that outlives it
    unsigned char minLength;
    unsigned char maxLength;
    unsigned short language; // a Windows language id
    PinPadTimeouts timeouts;
    PinTexts texts = PinTexts::Each;
    unsigned char placeLength = maxLength; // that a PIN has in the data
    unsigned char endsWith = kEndsWithValidationKey;
};

// The command in a buffer. Throws std::overflow_error for more than 250 bytes of data.
VC::ByteVectorBase CommandIn(const unsigned char (&apdu)[256]);

enum class PinQuestions { NewPin, OldAndNewPin }; // the new one twice

// What a reader is sent to verify or to modify a PIN. Throw std::overflow_error for an offset above
// 255; of the offset of a PIN to verify, only four bits count.
VC::ByteVector PinVerifyStructure(const PinEntry& entry, std::uint64_t offset);
VC::ByteVector PinModifyStructure(const PinEntry& entry, std::uint64_t oldOffset,
                                  std::uint64_t newOffset, PinQuestions questions);

// Works on a connection to a card (a PC/SC handle) that stays its owner's. One thread at a time.
//
// The connection is renewed when its card was reset before a question to the reader or a text for
// it, and the owner doesn't learn of the reset then. What belongs to a PIN entry is sent only once:
// the card may have counted the PIN, and after a reset it has forgotten the application that the
// PIN was meant for.
class PinPadReader {
public:
    struct Answer {
        long code;            // PC/SC
        VC::ByteVector bytes; // none after a failure
    };
    struct ReaderAttr {
        int minPinLength;
        int maxPinLength;
    };

    // Asks the reader what it can do.
    PinPadReader(long card, const PinPadProfile& profile);

    // Features are the tags FEATURE_... of PC/SC.
    bool Has(int feature) const { return m_features[feature] != 0; }
    // Whether it verifies and modifies PINs in one step each. Only then the model is known, and the
    // lengths of PINs that it usually takes.
    bool IsPinPad() const;
    PinPadModel Model() const { return m_model; }
    const ReaderAttr& PinLengths() const;

    Answer Ask(int feature);

    // Give the reader a text, cut to its display; false when it doesn't take it. LoadMessage is the
    // way of PC/SC, and refuses empty texts. The others write to the memory for ten texts that the
    // models OneLine and WithDisplay have: one text, or all together.
    bool LoadMessage(unsigned index, unsigned short language, std::string_view text);
    bool LoadSlot(unsigned index, std::string_view text);
    bool LoadSlots(const std::vector<std::string>& texts); // each at the place of its index

    // For the steps of a PIN entry. EnterPin gives the status word of the card or the reader, and
    // -1 when there is none.
    Answer Send(int feature, const VC::ByteVector& input);
    int EnterPin(int feature, const VC::ByteVector& input);

    // The PC/SC code of the connection: now, and after the last exchange with the reader if that
    // failed, else 0.
    long CardStatus() const { return ReadStatus(nullptr); }
    long LastStatus() const { return m_lastStatus; }

private:
    static const ReaderAttr _readerAttr[];

    bool WriteMemory(int offset, std::string_view bytes);
    void ReadFeatures();
    PinPadModel FindModel();
    std::size_t FindDisplayChars();
    long ReadStatus(std::string* reader) const;
    Answer ControlOnce(DWORD code, const VC::ByteVector& input);
    Answer Control(DWORD code, const VC::ByteVector& input);

    const SCARDHANDLE m_card;
    const PinPadProfile m_profile;
    std::array<DWORD, FEATURE_GET_TLV_PROPERTIES + 1> m_features{}; // control codes by tag
    PinPadModel m_model = PinPadModel::Ordinary;
    std::size_t m_displayChars = 0;
    long m_lastStatus = 0;
};

} // namespace SCU
