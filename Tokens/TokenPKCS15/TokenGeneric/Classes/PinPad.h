// The keys and the display of a token's reader, on which PINs can be entered.
#pragma once

#include "SmartCardUtility/SRC/Readers/PinPadReader.h"
#include "TokenPKCS15/TokenGeneric/Classes/CardObject.h"

// Asks the reader once, through a connection to a card. Any thread, one at a time.
class PinPad {
public:
    // Of the readers that tell.
    enum class Version { Unknown, ShortPins, LongPins, Keyboard };

    // Control codes; 0 for what the reader doesn't have.
    struct Features {
        unsigned long verifyDirect = 0;
        unsigned long verifyStart = 0;
        unsigned long verifyFinish = 0;
        unsigned long modifyDirect = 0;
        unsigned long modifyStart = 0;
        unsigned long modifyFinish = 0;
        unsigned long getKeyPressed = 0;
        unsigned long setSpeMessage = 0;
        unsigned long ifdPinProperties = 0;
    };

    // False without a connection, too. The rest is known when it was true.
    bool IsThere(CardObject* card);
    // Whether the reader has room for PINs of so many bytes together.
    bool Takes(int pinLength) const;
    int BufferLength() const { return m_bufferLength; } // -1 when it isn't known
    Version GetVersion() const { return m_version; }
    const Features& GetFeatures() const { return m_features; }
    const SCU::PinPadTimeouts& Timeouts() const { return m_timeouts; }

    // What the user is about to do, and with whose PIN.
    enum class Action { VerifyUser, VerifySo, ChangeUser, ChangeSo, UnblockUser };
    // Gives the reader the texts for its display; false when it doesn't take them.
    bool setSpeMessage(CardObject& card, Action action) const;

private:
    enum class State { NotAsked, Present, Missing };

    bool Detect(CardObject& card);
    bool HasFeatures(CardObject& card);
    bool IsKeyboard(CardObject& card);

    State m_state = State::NotAsked;
    Version m_version = Version::Unknown;
    int m_bufferLength = -1;
    Features m_features;
    SCU::PinPadTimeouts m_timeouts{};
};
