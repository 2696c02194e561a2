/*
 * Answers questions about an application on the card from its info file and changes its label. The
 * answers come through the application's Cia object, or from facts about the card as a whole.
 * Changing the label is the one operation here that writes: it gets the user's permission, reads
 * the file again, writes it and then tells other users of the card. The supported operations are
 * worked out from the algorithms listed for the application and from a few rules for those that
 * need more than a list entry.
 */
#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/CiaInfoRewriting.h"
#include "IAS/SRC/Values/Hex.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// Masks for cardflags(): a value of 6 has both flags, a value of 4 just RandomNumberGenerator.
enum CardFlag : int { AuthRequired = 1 << 1, RandomNumberGenerator = 1 << 2 };

bool HasFlag(const CCiaInfoFile& info, CardFlag flag) {
    return (info.cardflags() & flag) != 0;
}

std::string WithoutTrailingBlanks(const std::string& text) {
    // For text that is empty or all blanks the search gives npos, and npos + 1 is 0, so the result
    // is empty.
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// A label that takes no more bytes than the old one moves nothing, and is written by one command.
ByteVector InPlaceOf(const ByteVector& old, const std::string& text) {
    ByteVector label = VC::AsByteVector(WithoutTrailingBlanks(text));
    // With an old label of 10 bytes, "Card" is filled up with 6 blanks, which label() takes off
    // again when reading. A longer text keeps its own length, and the file grows.
    label.resize(std::max(label.size(), old.size()), ' ');
    return label;
}

// After a failure the old content is put back, as far as the card still takes commands.
void Write(const CCiaInfoFile& changed, const CCiaInfoFile& before) {
    try {
        RewriteInfo(changed, before, changed);
    } catch (...) {
        try {
            // Works on a copy, because update() can't be called on the constant original.
            CCiaInfoFile(before).update();
        } catch (...) { // the first failure tells more
        }
        throw;
    }
}

} // namespace

std::string VlmCard::manufacturer(int cia) const {
    return VC::AsString(m_private->WithInfo(cia).info().manufacturerID());
}

std::string VlmCard::label(int cia) const {
    return WithoutTrailingBlanks(VC::AsString(m_private->WithInfo(cia).info().label()));
}

void VlmCard::label(int cia, const std::string& text) {
    Require(!isReadOnly(cia), VC::ExcAttributeReadOnly);
    const CCiaInfoFile& known = m_private->SetUp(cia).info();
    establishSC(cia, fcpToSC(cia, known.fileControlParameters(), kUpdateFile), false);

    // While the user was asked others may have changed it.
    Cia& application = m_private->SetUp(cia);
    // A copy, so that the application keeps its present info until the card has taken the new one.
    // Without clearing its cache the copy could bring back what was known before the user was
    // asked.
    CCiaInfoFile before(application.info());
    before.clearCache();
    LoadInfo(before);
    auto changed = std::make_unique<CCiaInfoFile>(before);
    changed->setLabel(InPlaceOf(before.label(), text));
    // Checked before anything is announced or written, so a label that is too long leaves the card
    // as it was.
    Require(ByteVector(*changed).size() <= changed->path().length(), VC::ExcCardFull);
    // Should this process be killed now, the others still learn that there is something new.
    m_private->session.Announce(ObjectsMarker);
    Write(*changed, before);
    // Reached only if the write succeeded. Mark doesn't throw, so a failure to update the record
    // of changes doesn't make the new label look refused.
    application.SetInfo(std::move(changed));
    m_private->Mark(application, ObjectsMarker);
}

ByteVector VlmCard::serialNumber(int cia) const {
    return m_private->WithInfo(cia).info().serialNumber();
}

std::string VlmCard::serialNumberASCII(int cia) const {
    return ByteVectorToHex(serialNumber(cia));
}

int VlmCard::freeMemory() const {
    return m_private->facts.FreeMemory(m_private->session.card(),
                                       cardCache()->marker(ObjectsMarker));
}

bool VlmCard::sessionPinSupported(unsigned char pinReference) const {
    return m_private->facts.HasSessionPin(m_private->session.card(), pinReference);
}

bool VlmCard::isReadOnly(int cia) const {
    return m_private->WithInfo(cia).isReadOnly();
}

bool VlmCard::isPublicReadOnly(int cia) const {
    // True for every class but PROT_FREE, so also where a login would permit the update.
    return protFromSC(cia, scDfCia(cia, kUpdateFile)) != PROT_FREE;
}

bool VlmCard::isLoginRequired(int cia) const {
    return HasFlag(m_private->WithInfo(cia).info(), AuthRequired) ||
           (isContactless() && getPINProtectFreeKeys());
}

bool VlmCard::supportedCardFunction(int cia, CryptoOperation operation) const {
    const Cia& application = m_private->WithInfo(cia);
    switch (operation) {
    case RsaPkcsMd5:
        return supportedCardFunction(cia, RsaPkcsSign);
    case RsaPss:
    case AnyRsa:
        return application.hasRsa();
    case RsaGenerate:
        // A first length of 0 means that the card can't generate RSA keys, even if it can use
        // them.
        return application.hasRsa() && supportedKeyLengths(cia, RsaGenerate).first > 0;
    case EcGenerate:
    case Ecdsa:
    case AnyEc:
        return application.hasEc();
    case RandomNumbers:
        return HasFlag(m_private->At(cia).info(), RandomNumberGenerator);
    default:
        // A negative reference means that there is none; 0 is a valid one.
        return application.algReference(operation) >= 0;
    }
}

std::set<CryptoOperation> VlmCard::supportedCardFunctions(int cia) const {
    std::set<CryptoOperation> operations;
    for (const auto& [reference, operation] : m_private->WithInfo(cia).operations())
        operations.insert(operation);
    // These are decided by the rules above and may have no entry of their own in operations(). The
    // set takes care of those that do.
    for (const CryptoOperation operation : {RsaPkcsMd5, RsaGenerate, RsaPss, EcGenerate, Ecdsa}) {
        if (supportedCardFunction(cia, operation))
            operations.insert(operation);
    }
    return operations;
}

int VlmCard::defaultCia() const {
    int& known = m_private->defaultCia;
    // Negative means not yet known. If the search throws, the value stays negative and the next
    // call tries again.
    if (known < 0)
        known = m_private->FindDefaultCia();
    return known;
}

} // namespace IAS
