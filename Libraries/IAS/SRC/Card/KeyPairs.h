// The key pairs on a card: how they get there, and what their public keys are.
#pragma once

#include "IAS/SRC/Card/Cia.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <map>
#include <utility>
#include <vector>

namespace IAS {

// A key is named by its application and its reference there; one that can't be on a card throws
// what numeric_cast does. Used within card transactions. Card and session must outlive it.
//
// Writing and making a pair replaces the one that was there; callers establish the condition for
// that before. The public half is written last: after a failure the place has no pair with the new
// public key.
class KeyPairs {
public:
    KeyPairs(VlmCard& card, SharedSession& session) : m_card(card), m_session(session) {}

    void Reset();     // forgets what was read
    void ForgetAll(); // in all processes

    // Writes the halves that the blob has.
    void Store(Cia& cia, const RsaPrivateKeyBlob& key, int keyReference);
    // Throws "The curve is not supported by this token." With the curve alone the place is prepared
    // for GenerateEc, as far as the card wants that.
    void Store(Cia& cia, const EcPrivateKeyBlob& key, int keyReference);
    void GenerateRsa(Cia& cia, const VC::ByteVector& publicExponent, int keyReference);
    void GenerateEc(Cia& cia, int keyReference);

    // False for a key that the card doesn't have or doesn't give; the blob is empty then. Sees to
    // the condition for reading it, and throws what keeps that from being established.
    bool GetPublicKey(Cia& cia, const CCioKey& key, RsaPublicKeyBlob& publicKey);
    bool GetPublicKey(Cia& cia, const CCioKey& key, EcPublicKeyBlob& publicKey);

private:
    struct Place {
        int cia;
        unsigned char reference;

        bool operator<(const Place& other) const {
            return std::pair(cia, reference) < std::pair(other.cia, other.reference);
        }
    };
    // How the card is asked for a public key, and the objects that make one.
    struct Form {
        std::vector<const char*> requests;
        std::vector<unsigned long> parts;
    };

    template <typename Write>
    void Change(Cia& cia, int keyReference, Write write);
    void Forget(const Place& place);

    template <typename Blob>
    bool Get(std::map<Place, Blob>& known, Cia& cia, const CCioKey& key, Blob& publicKey,
             const Form& form);
    CBerTlv Find(Cia& cia, const Place& place, const CCioSecurityCondition& read, const Form& form);
    CBerTlv Ask(unsigned char reference, const Form& form);

    VlmCard& m_card;
    SharedSession& m_session;
    std::map<Place, RsaPublicKeyBlob> m_rsaKeys;
    std::map<Place, EcPublicKeyBlob> m_ecKeys;
};

} // namespace IAS
