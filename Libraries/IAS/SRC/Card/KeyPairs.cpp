/*
 * Writes, generates and reads key pairs on a card, each found by its application's index and a
 * reference of one byte. Storing and generating both go through Change, which forgets the old
 * public key around the write. Reading goes through Get, which looks in this object's maps and
 * then calls Find; that looks in the card cache before it lets Ask query the card. Find hands the
 * key on as a 7F49 template, which Decode turns into a blob. A null template means that nothing is
 * known for now, an empty one that there is no such key.
 */
#include "IAS/SRC/Card/KeyPairs.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/numeric_cast.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/Failures.h"

#include <vector>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

constexpr unsigned long kPublicKey = 0x7F49;
constexpr unsigned long kCurveName = 0x06;
constexpr unsigned long kPoint = 0x86;

// The tag that carries the key's reference in a command, and the tag of the template around the
// parts of that half.
struct Half {
    unsigned char name;
    unsigned long content;
};
constexpr Half kPrivateHalf = {0x84, 0x7F48};
constexpr Half kPublicHalf = {0x83, kPublicKey};

using Part = std::pair<unsigned long, ByteVector>;
using Parts = std::vector<Part>;

// Gives B6 03 83 01 05 for the public half of key 5. Writing and asking both begin their data with
// it.
ByteVector NameOf(const Half& half, unsigned char reference) {
    const unsigned char name[] = {0xB6, 0x03, half.name, 0x01, reference};
    return ByteVector(name, sizeof name);
}

// Sends one command for each part, in the order given. A refusal ends the loop by its exception,
// so the parts before it may already be on the card.
void Put(CCard& card, const Half& half, unsigned char reference, const Parts& parts) {
    for (const auto& [tag, value] : parts) {
        ByteVector data = NameOf(half, reference);
        data += CBerTlv(half.content, CBerTlv(tag, value).octet()).octet();
        card.putData(0x00, 0xFF, data, true);
    }
}

void Generate(CCard& card, unsigned char reference, const ByteVector& data) {
    constexpr unsigned char kWithoutAnswer = 0x02;
    card.generateAsymmetricKeyPair(kWithoutAnswer, reference, data, false);
}

// The halves of a pair on a curve, as the card takes them.
struct EcHalves {
    Parts privateParts;
    Parts publicParts;
};

// What the blob lacks is filled up, as a card may want whole pairs.
EcHalves HalvesOf(const EcPrivateKeyBlob& key) {
    const std::string curve = VC::AsString(key.curve);
    VC::CEcCrypto pair;
    pair.SetParameters(curve);
    ByteVector p, a, b, generatorX, generatorY, order;
    unsigned long cofactor = 0;
    pair.GetParameters(p, a, b, generatorX, generatorY, order, cofactor);
    const Parts common = {
        {kCurveName, VC::CObjectIdentifier(curve).Data()}, {0x81, p},    {0x82, a}, {0x83, b},
        {0x84, PointBytes(generatorX, generatorY)},        {0x85, order}};

    // Stands in for the private key when the blob has none: as many bytes 01 as p has.
    ByteVector scalar(0x01, p.size());
    if (key.privateKeySet()) {
        pair.SetPrivateKey(key.d, true);
        scalar = pair.GetPrivateKey();
    }
    // A public key in the blob goes before the one that follows from the private key. With the
    // curve alone, a throwaway pair gives the point, while the private half keeps its bytes 01.
    if (key.publicKeySet())
        pair.SetPublicKey(key.x, key.y);
    else if (!key.privateKeySet())
        pair.GenerateKey();
    ByteVector x, y;
    pair.GetPublicKey(x, y);

    // The cofactor has to fit into one byte, or numeric_cast throws.
    const Part last = {0x87, ByteVector(numeric_cast<unsigned char>(cofactor), 1)};
    EcHalves halves = {common, common};
    halves.privateParts.insert(halves.privateParts.end(), {last, {0x90, scalar}});
    halves.publicParts.insert(halves.publicParts.end(), {{kPoint, PointBytes(x, y)}, last});
    return halves;
}

// Some cards don't want a pair before they make one, so what stands in for it may be refused.
void PutOnCurve(CCard& card, const Half& half, unsigned char reference, const Parts& parts,
                bool isNeeded) {
    try {
        Put(card, half, reference, parts);
    } catch (const SCU::IsoException& refusal) {
        // This status is taken as a refusal of the curve itself, so it is reported even for a half
        // that isn't needed.
        Require(refusal.sw12() != StatusWord::WrongData, VC::ExcCurveNotSupported);
        if (isNeeded)
            throw;
    }
}

void Decode(const CBerTlv& content, RsaPublicKeyBlob& key) {
    key.modulus = content.getSubTlv(0x81).data();
    key.publicExponent = content.getSubTlv(0x82).data();
}

void Decode(const CBerTlv& content, EcPublicKeyBlob& key) {
    const std::string curve =
        VC::CObjectIdentifier(VC::CDerOctet(content.getSubTlv(kCurveName).octet()));
    const ByteVector point = content.getSubTlv(kPoint).data();
    Require(!point.empty() && point[0] == kUncompressed);
    // For a point of 65 bytes this gives 32: x is bytes 1 to 32, y is bytes 33 to 64.
    const int length = (point.size() - 1) / 2;
    key.curve = VC::AsByteVector(curve);
    key.x = point.substr(1, length);
    key.y = point.substr(1 + length, length);
}

// What is remembered of a key that isn't there.
CBerTlv Absent() {
    // Empty but not null, so that a key known to be missing differs from one never asked for.
    return CBerTlv(kPublicKey, ByteVector());
}

} // namespace

// Leaves the card cache alone, so the next Get may still be answered from there.
void KeyPairs::Reset() {
    m_rsaKeys.clear();
    m_ecKeys.clear();
}

void KeyPairs::ForgetAll() {
    Reset();
    m_session.cache()->removeDataObjects(CCardCache::PublicKeyData);
}

// ---- Writing ----

void KeyPairs::Store(Cia& cia, const RsaPrivateKeyBlob& key, int keyReference) {
    Change(cia, keyReference, [&](CCard& card, unsigned char reference) {
        if (key.privateKeySet())
            Put(card, kPrivateHalf, reference,
                {{0x92, key.p}, {0x93, key.q}, {0x94, key.qInv}, {0x95, key.dP}, {0x96, key.dQ}});
        if (key.publicKeySet())
            Put(card, kPublicHalf, reference, {{0x81, key.modulus}, {0x82, key.publicExponent}});
    });
}

void KeyPairs::Store(Cia& cia, const EcPrivateKeyBlob& key, int keyReference) {
    // Comes before Change, so that a failure here leaves the old pair and what is remembered of it
    // untouched.
    const EcHalves halves = HalvesOf(key);
    const bool hasPrivate = key.privateKeySet();
    const bool hasKey = hasPrivate || key.publicKeySet();
    Change(cia, keyReference, [&](CCard& card, unsigned char reference) {
        PutOnCurve(card, kPrivateHalf, reference, halves.privateParts, hasPrivate);
        PutOnCurve(card, kPublicHalf, reference, halves.publicParts, hasKey);
    });
}

void KeyPairs::GenerateRsa(Cia& cia, const ByteVector& publicExponent, int keyReference) {
    Change(cia, keyReference, [&](CCard& card, unsigned char reference) {
        // For the exponent 65537 the data is 7F 49 05 82 03 01 00 01.
        Generate(card, reference, CBerTlv(kPublicKey, CBerTlv(0x82, publicExponent).octet()));
    });
}

void KeyPairs::GenerateEc(Cia& cia, int keyReference) {
    Change(cia, keyReference,
           [](CCard& card, unsigned char reference) { Generate(card, reference, CCard::nodata); });
}

// Nobody may take the old public key for that of the new pair, even if this process is killed.
template <typename Write>
void KeyPairs::Change(Cia& cia, int keyReference, Write write) {
    // A reference that doesn't fit into a byte throws here, before anything is forgotten or
    // written.
    const Place place = {cia.index(), numeric_cast<unsigned char>(CardReference(keyReference))};
    Forget(place);
    CCiaCard& card = m_session.card();
    card.selectDF(cia.dfPath().aid(), cia.dfPath().efidOrPath(), nullptr);
    try {
        write(card, place.reference);
    } catch (...) {
        // A failed write may have changed part of the pair, so nothing remembered since the first
        // Forget may stay.
        Forget(place);
        throw;
    }
    Forget(place);
}

void KeyPairs::Forget(const Place& place) {
    // Both maps are cleared, since the new pair may be of another type than the old one.
    m_rsaKeys.erase(place);
    m_ecKeys.erase(place);
    m_session.cache()->removeDataObject(CCardCache::PublicKeyData,
                                        CCardCache::keyOf(place.cia, place.reference));
}

// ---- Public keys ----

bool KeyPairs::GetPublicKey(Cia& cia, const CCioKey& key, RsaPublicKeyBlob& publicKey) {
    return Get(m_rsaKeys, cia, key, publicKey, {{"7F4980"}, {0x81, 0x82}});
}

bool KeyPairs::GetPublicKey(Cia& cia, const CCioKey& key, EcPublicKeyBlob& publicKey) {
    // Curve name and point are requested one by one; Ask puts the answers together.
    return Get(m_ecKeys, cia, key, publicKey, {{"7F49020600", "7F49028600"}, {kCurveName, kPoint}});
}

template <typename Blob>
bool KeyPairs::Get(std::map<Place, Blob>& known, Cia& cia, const CCioKey& key, Blob& publicKey,
                   const Form& form) {
    const int reference = CardReference(key.keyReference());
    if (reference == -1)
        return false;
    Require(reference >= 1 && reference <= 0xFF);
    const Place place = {cia.index(), static_cast<unsigned char>(reference)};
    const auto found = known.find(place);
    if (found != known.end()) {
        publicKey = found->second;
        return publicKey.publicKeySet();
    }
    const CBerTlv content = Find(cia, place, ScOfObject(key, CCioAccessControlRule::Read), form);
    // From here on a result of false comes with an empty blob, not with what the caller passed in.
    publicKey = Blob();
    if (content.isNull())
        return false;
    if (!content.data().empty())
        Decode(content, publicKey);
    // An empty blob is remembered, too: a missing key is then answered from the map until Forget
    // or Reset.
    known[place] = publicKey;
    return publicKey.publicKeySet();
}

// Null when the card refuses it only for the moment.
CBerTlv KeyPairs::Find(Cia& cia, const Place& place, const CCioSecurityCondition& read,
                       const Form& form) {
    const CBerTlv known = m_session.cache()->dataObject(
        CCardCache::PublicKeyData, CCardCache::keyOf(place.cia, place.reference));
    if (!known.isNull())
        return known;
    // Stands outside the try block, so that a failure to establish the condition reaches the
    // caller and isn't taken for a missing key.
    m_card.establishSC(place.cia, read, false);
    CBerTlv content;
    try {
        m_session.card().selectDF(cia.dfPath().aid(), cia.dfPath().efidOrPath(), nullptr);
        content = Ask(place.reference, form);
    } catch (const SCU::SCardCommException&) {
        throw;
    } catch (const SCU::IsoException& refusal) {
        // A refusal that may pass gives null, which neither Get nor the cache remembers, so the
        // next call asks the card again.
        if (!IsLasting(refusal))
            return {};
        content = Absent();
    } catch (const VC::CardFrameworkException&) {
        return {};
    }
    // A key that takes a condition to read stays out of the card cache and is kept in this
    // object's maps only. That a key is missing is stored whatever the condition.
    if (IsAlways(read) || content.data().empty())
        m_session.cache()->setDataObject(CCardCache::PublicKeyData,
                                         CCardCache::keyOf(place.cia, place.reference), content);
    return content;
}

// Gathers the contents of the answers first and picks the parts afterwards, so it doesn't matter
// which request brought which. The first object with a tag counts, and a single missing part makes
// the whole key absent.
CBerTlv KeyPairs::Ask(unsigned char reference, const Form& form) {
    ByteVector answers;
    for (const char* const request : form.requests) {
        ByteVector data = NameOf(kPublicHalf, reference);
        data += ByteVector(request);
        const ByteVector answer = m_session.card().getData(0x00, 0xFF, data, true);
        const CBerTlv parts = CBerTlv::getSubTlv(kPublicKey, answer);
        if (!parts.isNull())
            answers += parts.data();
    }
    CBerTlv content = Absent();
    for (const unsigned long tag : form.parts) {
        const std::vector<CBerTlv> found = CBerTlv::getSubTlvs(tag, answers);
        if (found.empty())
            return Absent();
        content.addSubTlv(found.front());
    }
    return content;
}

} // namespace IAS
