// The applet beside the PKCS#15 application that knows its user's fingers.
//
// The settings "Biometry/MOCAID/Client" name such applets. While one is asked it is selected on the
// card, which has its application back when the call returns. Operations come within a transaction,
// and answer as those of CTokInterface with the same names do.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <functional>
#include <vector>

class MatchOnCard {
public:
    // The card outlives it.
    explicit MatchOnCard(CardObject& card) : m_card(card) {}

    // The card's number of a finger; 0 when there is no such finger.
    static unsigned char GetBioFingerReference(int finger);

    int GetBioData(std::vector<FINGER_DATA>& fingers);
    CK_RV VerifyBioLib(const VC::ByteVectorBase& sample, unsigned char finger, CK_ULONG& triesLeft);
    CK_RV Unblock_Fingerprints(const VC::ByteVectorBase& code);
    void GetBITInfo(int& first, int& second);

private:
    // False when the card has none of the applets.
    bool WithApplet(const std::function<void()>& work);
    unsigned char Class() const { return static_cast<unsigned char>(m_card.GetLogicalChannel()); }
    SCU::ResponseApdu AskFinger(unsigned char reference);

    CardObject& m_card;
};
