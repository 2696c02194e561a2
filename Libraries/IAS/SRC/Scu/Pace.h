// The arithmetic of PACE, with which a terminal and a card agree on keys by a common password
// (ICAO Doc 9303-11, BSI TR-03110).
#pragma once

#include "CoreLib/ByteVector.h"

#include <memory>
#include <string>
#include <utility>

namespace VC {
class CEcCrypto;
}

namespace IASSCU {
class CAESKey;
class CMac9797;
} // namespace IASSCU

namespace SCU {

// Object identifiers are texts like "0 4 0 127 0 7 2 2 4 2 2". An object holds the MAC key of one
// run; everything else needs none.
//
// Failures are VC::CardFrameworkExceptions: "Illegal parameter in function call." for a cipher that
// doesn't fit, "An unknown error occurred." otherwise and what VC::CEcCrypto throws.
class CPace {
public:
    enum Mapping : int { IntegratedMapping, GenericMapping };
    enum AsymCipher : int { Dh, Ecdh };
    enum SymCipher : int { NoCipher, TripleDes, Aes128, Aes192, Aes256 };

    CPace();
    virtual ~CPace();
    CPace(const CPace&) = delete;
    CPace& operator=(const CPace&) = delete;

    // What a protocol's identifier says; one of domain parameters has NoCipher. Gives false, and
    // nothing else, for one that isn't of PACE.
    static bool getPaceParam(const std::string& oid, Mapping& mapping, AsymCipher& asymCipher,
                             SymCipher& symCipher);
    // The curve that a standardized domain parameter number means; empty for others.
    static std::string getEcOid(int parameterId);

    static int keySize(SymCipher cipher); // in bytes
    // The key for one use of a secret: 1 enciphers in the channel, 2 makes its MACs, 3 deciphers
    // the nonce under a password.
    static VC::ByteVector kdf(SymCipher cipher, const VC::ByteVector& secret, int use);

    // Give the curve the generator that only those find who know the nonce. With generic mapping
    // they also have a point in common; with integrated mapping, bytes of the terminal, as long as
    // a key of the cipher. The curve loses its key and its name; after a failure it is as before.
    static void doEcdhGenericMapping(VC::CEcCrypto& curve, const VC::ByteVector& nonce,
                                     const std::pair<VC::ByteVector, VC::ByteVector>& sharedPoint);
    static void doEcdhIntegratedMapping(VC::CEcCrypto& curve, SymCipher cipher,
                                        const VC::ByteVector& nonce,
                                        const VC::ByteVector& terminalNonce);

    void setMacKey(SymCipher cipher, const VC::ByteVector& key);
    VC::ByteVector mac(const VC::ByteVector& data) const; // 8 bytes

private:
    // One of them is there once the key is set.
    std::unique_ptr<IASSCU::CMac9797> m_retailMac;
    std::unique_ptr<IASSCU::CAESKey> m_aesKey;
};

} // namespace SCU
