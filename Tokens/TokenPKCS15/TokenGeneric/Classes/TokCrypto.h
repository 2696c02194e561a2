// Signing and deciphering with the keys on the cards. Everything else is left to the PKCS#11
// library.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

// All calls come under the module's lock, and answer as the TOK_ functions of the same names do.
// They may throw what the card unit throws.
class CTokCrypto {
public:
    CTokCrypto() = default;
    virtual ~CTokCrypto() = default;
    CTokCrypto(const CTokCrypto&) = delete;
    CTokCrypto& operator=(const CTokCrypto&) = delete;

    // What fails leaves nothing prepared.
    CK_RV SignInit(CTokInterface& token, const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key);
    CK_RV DecryptInit(CTokInterface& token, const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key);

    // A null output asks for the length.
    CK_RV Sign(CTokInterface& token, const VC::ByteVectorBase& data, CK_BYTE* signature,
               CK_ULONG* length);
    CK_RV Decrypt(CTokInterface& token, const VC::ByteVectorBase& data, CK_BYTE* plaintext,
                  CK_ULONG* length);

    // The card has made them when their objects were created.
    CK_RV GenerateKeyPair(CTokInterface& token, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey);

protected:
    // The card's number for what SignInit takes; 0 for other mechanisms.
    static CK_ULONG SigningAlgorithm(CK_MECHANISM_TYPE mechanism);

    // For the kind of card: the work of Sign, with the card in a transaction.
    virtual CK_RV SignWith(CTokInterface& token, CTokObject& key, const SOperation& operation,
                           const VC::ByteVectorBase& data, CK_BYTE* signature, CK_ULONG* length);

private:
    CK_RV CheckKey(CTokInterface& token, const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key);
};
