// The card unit for cards with the Kestrel V2 applet.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"

#include <string>

namespace SCU {

// The settings "SCU/SCUKestrelV2" name the applets and the card types. Key references are one byte.
class SCUKestrelV2Internal : public SCUBase {
public:
    SCUKestrelV2Internal();

    std::string GetSCUName_() override { return "SCUKestrelV2"; }
    SCUType GetSCUType_() override { return 2; }

    // The card types that the settings had when the process first asked.
    static void GetSupportedSmartCardList_(StringList& list);
    // Tells whether the card in the reader is one of them.
    static void LocateCards_(std::string readerName, PCSCStatus& status);

    bool SelectSupportedApplet_(AID& aid) override;
    // By the name that the settings have for this type of card.
    void SelectCardManager_(ResponseApdu& response) override;
    // Whether the card wants lengths of several bytes. It is tried out while no applet is selected.
    virtual bool CheckCorvaneCard();

    using SCUBase::GetAppletVersion_;
    void GetAppletVersion_(VC::ByteVector& version) override;
    virtual void GetEndPersonalisationData_(VC::ByteVector& data);

    // ---- Data objects ----

    void GetData_(unsigned short tag, unsigned long length, ResponseApdu& response) override;
    // The objects that the template in the data asks for; the tag counts for nothing.
    virtual void GetDataBer_(unsigned short tag, const VC::ByteVector& data,
                             ResponseApdu& response);
    // Always encrypted, and in pieces when the card needs that. The tag counts for nothing. When
    // the card has given up the channel, pieces are refused with 6982, and the next command opens a
    // new one.
    void PutData_(unsigned short tag, const VC::ByteVector& data, ResponseApdu& response) override;

    // ---- Keys ----

    // The response gets the modulus. A success without one throws VC::CardFrameworkException.
    void GeneratePublicKeyPair_(unsigned short keyRef, const VC::ByteVector& exponentData,
                                ResponseApdu& response) override;
    // Throws VC::CardFrameworkException when the card gives only a part of it.
    virtual void GetModulusPublicKey_(unsigned short keyNumber, ResponseApdu& response);

    // The number that PutDataPrivateKey... writes: a prime, or what belongs to one.
    enum KeyCRTElement : unsigned char {
        PrimeP = 0x92,
        PrimeQ = 0x93,
        CoefficientQInv = 0x94,
        ExponentDP = 0x95,
        ExponentDQ = 0x96,
    };

    // Write keys for authentication (AT) and for signatures (DST). Values that hold data objects
    // throw VC::CardFrameworkException when those can't be read.
    virtual void PutDataSecretKey_(unsigned short keyRef, const VC::ByteVector& keyValueEnc,
                                   const VC::ByteVector& keyValueMac, ResponseApdu& response);
    virtual void PutDataPrivateKeyAT_(unsigned short keyRef, KeyCRTElement keyElement,
                                      const VC::ByteVector& keyData, ResponseApdu& response);
    virtual void PutDataPrivateKeyDST_(unsigned short keyRef, KeyCRTElement keyElement,
                                       const VC::ByteVector& keyData, ResponseApdu& response);
    virtual void PutDataPublicKeyAT_(unsigned short keyRef, const VC::ByteVector& keyValue,
                                     ResponseApdu& response);
    virtual void PutDataPublicKeyDST_(unsigned short keyRef, const VC::ByteVector& keyValue,
                                      ResponseApdu& response);
    // An empty number is left out.
    virtual void PutDataPublicKeyDST_(unsigned short keyRef, const VC::ByteVector& modulus,
                                      const VC::ByteVector& exponent, ResponseApdu& response);
    virtual void PutDataDHKeyExchange_(unsigned short keyRef, const VC::ByteVector& DHParamValue,
                                       ResponseApdu& response); // not implemented

    // ---- Operations with keys ----
    //
    // The choice of a key and what is done with it are several commands: their caller holds a
    // PCSCTransaction over all of them.

    // Signs the hash that one of the next three has left in the card.
    virtual void PSO_ComputeDigitalSignature_(ResponseApdu& response);
    virtual void PSO_Hash_(const VC::ByteVector& dataToHash, ResponseApdu& response);
    // Finishes a hash that was begun elsewhere: its chaining value and the bits up to there.
    virtual void PSO_Hash_(const VC::ByteVector& finalDataToHash,
                           const VC::ByteVector& intermediateHash,
                           const VC::ByteVector& intermediateHashCounter, ResponseApdu& response);
    virtual void PSO_HashExtern_(const VC::ByteVector& hashedData, ResponseApdu& response);
    virtual void PSO_Decipher_(const VC::ByteVector& cryptogram, ResponseApdu& response);

    // Asks whether the PIN is verified: the status word tells.
    virtual void IsVerified_(unsigned short codeId, ResponseApdu& response);

protected:
    void InternalGetSerialNumbers(VC::ByteVector& cardSerialNumber,
                                  VC::ByteVector& chipSerialNumber,
                                  VC::ByteVector& cardIdentifier) override;
    void InternalReadCardIdentifier(VC::ByteVector& cardIdentifier, bool reselect) override;
    void GetSecureMessageKeys_(VC::ByteVector& keyEnc, VC::ByteVector& keyMac) override;
    unsigned char GetKeyReference_() const override { return m_SymKeyReference; }
    void SetAuthenticationTemplate_() override;
    bool TestAppletSelection_() override;
    bool TestAuthentication_(bool trace) override;

private:
    enum class Protection { Mac, Encryption };

    bool HasDataObject(unsigned short tag);
    VC::ByteVector ReadSerialFile();
    void PutKey(const VC::ByteVector& reference, unsigned short tag, const VC::ByteVector& value,
                ResponseApdu& response);
    void PSO_Decipher2048_(const VC::ByteVector& data, ResponseApdu& response);
    void SendInPieces(CommandApdu command, Protection protection, ResponseApdu& response);

    unsigned char m_SymKeyReference = 1; // of the key in the last authentication
};

} // namespace SCU
