#include "IAS/SRC/Unused/KeyStorage.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Unused/IasCard.h"
#include "IAS/SRC/Values/BigEndian.h"

#include <vector>

namespace IAS {

using VC::ByteVector;

namespace {

constexpr unsigned long kPrivateKey = 0x7F48;
constexpr unsigned long kPublicKey = 0x7F49;
constexpr unsigned long kModulus = 0x81;
constexpr unsigned long kExponent = 0x82;
constexpr unsigned long kUsage = 0x80;
constexpr unsigned long kUsualExponent = 65537;

using Elements = std::vector<CBerTlv>;

// The data object of one half of a key pair.
struct Half {
    unsigned long sdoTag;
    unsigned long keyTag;
};

void Put(CIasCard& card, const Half& half, const Elements& elements) {
    CBerTlv key(half.keyTag, 0);
    for (const CBerTlv& element : elements)
        key << element;
    card.ciaCard().putData(0x3F, 0xFF, card.sdoTemplate(CBerTlv(half.sdoTag, key.octet())), true);
}

void Store(CIasCard& card, const Half& half, const Elements& elements) {
    try {
        for (const CBerTlv& element : elements)
            Put(card, half, {element});
    } catch (const VC::CardFrameworkException&) {
        Put(card, half, elements);
    }
}

EnvironmentTemplate TemplateFor(const ByteVector& privateKeySdo) {
    unsigned char usage = 0;
    try {
        usage = CBerTlv(privateKeySdo).getSubTlv(kPrivateKey).getSubTlv(kUsage).asByte();
    } catch (const VC::CardFrameworkException&) {
        return kAuthentication;
    }
    switch (usage) {
    case 0x12:
        return kSignature;
    case 0x1A:
        return kConfidentiality;
    case 0x00:
    case 0x02:
        return kAuthentication;
    default:
        throw VC::CardFrameworkException(VC::ExcFail);
    }
}

} // namespace

int storeKeySDO(CIasCard& card, const CCiaPath& path, const RsaPrivateKeyBlob& key,
                int keyReference) {
    if (key.privateKeySet()) {
        Store(card, {card.sdoTag(CIasCard::PrivateKeySdo, keyReference), kPrivateKey},
              {{0x92, key.p}, {0x93, key.q}, {0x94, key.qInv}, {0x95, key.dP}, {0x96, key.dQ}});
    }
    if (key.publicKeySet()) {
        // First, as a failure may leave half of the new key.
        card.clearCachedSDO(path, CIasCard::PublicKeySdo, keyReference);
        Store(card, {card.sdoTag(CIasCard::PublicKeySdo, keyReference), kPublicKey},
              {{kModulus, key.modulus}, {kExponent, key.publicExponent}});
    }
    return 0;
}

void generateAKP(CIasCard& card, const CCiaPath& path, const ByteVector& publicExponent,
                 int keyReference) {
    card.clearCachedSDO(path, CIasCard::PublicKeySdo, keyReference);
    try {
        Put(card, {card.sdoTag(CIasCard::PublicKeySdo, keyReference), kPublicKey},
            {{kExponent, publicExponent}});
    } catch (const VC::CardFrameworkException&) {
        VC::Require(VC::BigEndianToInt<unsigned long>(publicExponent) == kUsualExponent,
                    VC::ExcIllegalParameter);
    }

    if (card.iasVersion() == 1) {
        ByteVector tag = CBerTlv(card.sdoTag(CIasCard::PrivateKeySdo, keyReference), 0).octet();
        tag.erase(tag.size() - 1, tag.size() - 1);
        card.ciaCard().generateAsymmetricKeyPair(0x00, 0x00, card.sdoTemplate(tag), true);
        return;
    }
    const EnvironmentTemplate usage =
        TemplateFor(card.getCachedSDO(path, CIasCard::PrivateKeySdo, keyReference));
    const auto reference = static_cast<unsigned char>(keyReference | 0x80);
    card.ciaCard().generateAsymmetricKeyPair(0x02, 0x00,
                                             CBerTlv(usage, ByteObject(0x84, reference)), false);
}

} // namespace IAS
