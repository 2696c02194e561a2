/*
 * Supplies what VlmPrivateKey needs to know of elliptic curve keys: their record, the size of
 * their signatures, and how a signature is checked. A new pair is only kept in m_pair, until
 * endUpdate of the base class puts it on the card.
 */
#include "IAS/SRC/Objects/VlmPrivateEcKey.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Objects/KeyPlaces.h"

namespace IAS {

VlmPrivateEcKey::VlmPrivateEcKey(VlmCard& card, int cia, ProtectionClass read,
                                 ProtectionClass update)
    : VlmPrivateKey(card, cia, read, update) {}

VlmPrivateEcKey::VlmPrivateEcKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPrivateKey(card, handle) {
    // Can't move to the base class's constructor: it calls Record(), which is virtual and reaches
    // this class only from here on.
    LearnProtection();
}

const CCioPrivateECKey& VlmPrivateEcKey::Record() const {
    return m_record.CurrentAs<CCioPrivateECKey>(VC::ExcFail);
}

std::unique_ptr<CCioPrivateKey> VlmPrivateEcKey::EmptyRecord() const {
    return std::make_unique<CCioPrivateECKey>();
}

int VlmPrivateEcKey::SignatureBits() const {
    const CCioPrivateECKey& record = Record();
    // Stays 0 when the curve can't be told, as Succeeds swallows the failure.
    int bits = 0;
    Succeeds([&] { bits = OrderSize(CurveOf(record)); });
    return bits;
}

std::string VlmPrivateEcKey::curve() const {
    return CurveOf(Record());
}

void VlmPrivateEcKey::generateKeyPair(const std::string& curve) {
    RequireNew();
    m_pair = NewKeyPair::MadeEc(curve);
}

void VlmPrivateEcKey::value(const EcPrivateKeyBlob& key) {
    RequireNew();
    m_pair = NewKeyPair::Given(key);
}

// Fills in the public half only; the private one isn't read from the card.
EcPrivateKeyBlob VlmPrivateEcKey::value() const {
    EcPrivateKeyBlob key;
    const CCioPrivateECKey record = Record();
    m_record.card().getEcPublicKey(cia(), record, key);
    return key;
}

VC::ByteVector VlmPrivateEcKey::PublicNumbers(const CCioPrivateKey& record) const {
    EcPublicKeyBlob key;
    m_record.card().getEcPublicKey(cia(), record, key);
    VC::ByteVector point = key.x;
    point += key.y;
    return point;
}

bool VlmPrivateEcKey::HasSigned(const CCioPrivateKey& record, CryptoOperation,
                                const VC::ByteVector& hash, const VC::ByteVector& signature) const {
    EcPublicKeyBlob key;
    m_record.card().getEcPublicKey(cia(), record, key);
    // Both numbers of the signature have the same length: 64 bytes are split into 32 and 32. A
    // failure in any step below counts as not signed.
    const int half = signature.size() / 2;
    return Succeeds([&] {
        VC::CEcCrypto ec;
        ec.SetParameters(VC::AsString(key.curve));
        ec.SetPublicKey(key.x, key.y);
        VC::Require(ec.Verify(hash, signature.substr(0, half), signature.substr(half, half)));
    });
}

} // namespace IAS
