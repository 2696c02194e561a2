/*
 * Has the card compare fingers and eyes with its stored templates, unblocks those templates, and
 * reads from their records what they describe. Operations that send a value or reset the counter
 * first meet the conditions for it, then call BeginTry() and send the command last. The getters
 * work on the record alone, except getBITInfo(), which walks through the template's data object.
 */
#include "IAS/SRC/Objects/VlmBio.h"

#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/SentOnce.h"

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// The numbers of fingers in templates, by their places in dialogs.
constexpr unsigned char ISO_Finger[] = {0x16, 0x12, 0x0E, 0x0A, 0x06, 0x05, 0x09, 0x0D, 0x11, 0x15};

// Throws when there is no child at that place, so a walk through nested objects stops at the first
// gap.
CBerTlv ChildOf(const CBerTlv& object, std::size_t place) {
    const std::vector<CBerTlv> children = object.getSubTlvs();
    Require(place < children.size(), VC::ExcFormatDecodingError);
    return children[place];
}

} // namespace

void VlmBio::verify(const ByteVector& value) {
    Require(!value.empty(), VC::ExcIllegalParameter);
    const unsigned long tag = bioType() == OtherBio ? 0x82 : 0x81;
    // The value is wrapped twice: three bytes 01 02 03 of a finger become 81 03 01 02 03, and with
    // the outer object 7F2E 05 81 03 01 02 03.
    const ByteVector data = CBerTlv(0x7F2E, CBerTlv(tag, value).octet()).octet();
    m_record.Establish(CCioAccessControlRule::Execute);
    m_record.SecureAir();
    // Dropped before the command goes out, so that an exception from it leaves the object
    // unverified. m_isUsed likewise stays true unless the command succeeds.
    m_record.SetVerified(false);
    m_isUsed = true;
    m_record.BeginTry();
    Verifying([&] { m_record.card().ciaCard().verify(0x00, m_record.Reference(), data, true); });
    m_isUsed = false;
    m_record.SetVerified(true);
}

void VlmBio::change(const ByteVector&, const ByteVector&) {
    throw VC::CardFrameworkException(VC::ExcFunctionNotAllowed);
}

void VlmBio::unblock(const ByteVector& unblockingValue, const ByteVector&) {
    constexpr int kUnblockingId = 3;
    Require(unblockAllowed(), VC::ExcFunctionNotAllowed);
    Require(!unblockingValue.empty(), VC::ExcIllegalParameter);
    ByteVector authId("AD00");
    const ByteVector state = m_record.State();
    // The fourth byte of the state names the permission that unblocks: 0x83 puts 0x03 into
    // authId[1]. With a shorter state the identifier stays as it was set above.
    if (state.size() > kUnblockingId)
        authId[1] = static_cast<unsigned char>(state[kUnblockingId] - 0x80);
    const auto permission = m_record.card().getAuth(cia(), authId);
    const ByteVector data = UnblockingData(permission.get(), unblockingValue);
    m_record.SecureAir();
    const SentOnce once(m_record.card().ciaCard(), permission->type() == ExternalAuth);
    m_record.BeginTry();
    m_record.card().ciaCard().resetRetryCounter(WithValue, m_record.Reference(), data, true);
}

void VlmBio::unblock(const ByteVector& newValue) {
    Require(unblockAllowed(), VC::ExcFunctionNotAllowed);
    // Here the card only resets the counter and takes no data, so a new value is refused rather
    // than dropped silently.
    Require(newValue.empty(), VC::ExcIllegalParameter);
    m_record.Establish(kAttributeAccess);
    m_record.BeginTry();
    m_record.card().ciaCard().resetRetryCounter(WithNothing, m_record.Reference(), CCard::nodata,
                                                true);
}

void VlmBio::invalidate() {
    constexpr int kTemplateSize = 90;
    CCioBiometricAuth changed = m_record.Record();
    // Only this flag is cleared, the others keep their values. The record is written before
    // Block() gets its means to call verify().
    changed.setBioFlags(changed.bioFlags() & ~CCioAuthentication::Initialized);
    m_record.Write(changed);
    StoredTemplate::Block(kTemplateSize, [&](const ByteVector& value) { verify(value); });
}

int VlmBio::bioType() const {
    return m_record.Record().biometricType().choice();
}

int VlmBio::bioReference() const {
    return CardReference(m_record.Record().bioReference());
}

bool VlmBio::isLegacyBio() const {
    const int reference = bioReference();
    return reference >= 0x21 && reference <= 0x2A;
}

std::pair<Side, Finger> VlmBio::finger() const {
    return m_record.Record().biometricType().fingerPrint();
}

Side VlmBio::eye() const {
    return m_record.Record().biometricType().iris();
}

unsigned char VlmBio::GetBioFingerReference() const {
    const int index = fingerDialogIndex(finger());
    return index >= 0 ? ISO_Finger[index] : 0;
}

ByteVector VlmBio::GetBioReferencesFor1ToN() const {
    std::vector<int> indexes;
    GetFingerIndexesFor1ToN(indexes);
    ByteVector references;
    // No index is negative here, because GetFingerIndexesFor1ToN leaves out whatever has no place
    // in the dialogs.
    for (const int index : indexes)
        references.Append(ISO_Finger[index]);
    return references;
}

void VlmBio::GetFingerIndexesFor1ToN(std::vector<int>& indexes) const {
    for (const CCioBiometricType& each : m_record.Record().biometricType().chained()) {
        const bool isFinger = each.choice() == CCioBiometricType::FingerPrint;
        const int index = isFinger ? fingerDialogIndex(each.fingerPrint()) : -1;
        if (index >= 0)
            indexes.push_back(index);
    }
}

void VlmBio::getBITInfo(int& first, int& second) const {
    constexpr unsigned long kLongForm = 0x9C;
    const ByteVector object = m_record.DataObject();
    // The result of Succeeds is ignored: when the walk fails, `first` and `second` keep what the
    // caller put there. Both are set only after the length check, so never just one of them.
    Succeeds([&] {
        const CBerTlv whole(object);
        const bool isLong = ChildOf(whole, 2).tag() == kLongForm;
        // An object with the tag 0x9C in third place moves the one sought from the fifth place to
        // the sixth.
        CBerTlv place = ChildOf(whole, isLong ? 5 : 4);
        for (const std::size_t next : {1, 0, 4, 0})
            place = ChildOf(place, next);
        const ByteVector value = place.data();
        Require(value.size() >= 2, VC::ExcFormatDecodingError);
        first = value[0];
        second = value[1];
    });
}

Date VlmBio::timeOfLastChange() const {
    return Date().fromBER(m_record.Record().lastChange());
}

} // namespace IAS
