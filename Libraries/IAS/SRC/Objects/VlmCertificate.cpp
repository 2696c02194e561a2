/*
 * Keeps certificates in files of their own, with a short record that names the file. Setters only
 * stage changes; endUpdate() then creates the file and record of a new certificate, or rewrites
 * just the record of an existing one. Issuer, subject and serial number are removed from records
 * on writing, so their getters fall back on parsing the certificate.
 */
#include "IAS/SRC/Objects/VlmCertificate.h"

#include "CoreLib/Certificate.h"
#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/Commands/BerTlv.h"

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// What stands in the certificate itself.
struct Names {
    ByteVector serialNumber;
    ByteVector issuer;
    ByteVector subject;

    // Throws if the bytes can't be parsed as a certificate, so the members are set whenever the
    // object exists.
    explicit Names(const ByteVector& certificate) {
        const auto parsed = VC::Certificate::Read(certificate);
        Require(parsed.has_value());
        serialNumber = parsed->SerialNumber();
        issuer = parsed->Issuer();
        subject = parsed->Subject();
    }
};

// A record has both ends or none. Zeros in their places, as older records have them, keep other
// programs from reading the whole list.
void DropPartOfValidity(CCioX509Certificate& record) {
    const CCioObject::Validity validity = record.validity();
    for (const std::string& end : {validity.notBefore, validity.notAfter}) {
        // One missing end clears both: a record with a start but no end is written without any
        // validity.
        if (!Date().fromBER(end).isSet())
            record.setValidity({});
    }
}

} // namespace

VlmCertificate::VlmCertificate(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
    : ValueObject(card, cia, read, update) {}

VlmCertificate::VlmCertificate(VlmCard& card, const ObjectHandle& handle)
    : ValueObject(card, handle) {
    LearnClasses();
}

void VlmCertificate::endUpdate() {
    const Changes changes = TakeStaged();
    // An existing certificate is read back from its file, since its value can't be staged; a new
    // one must have been staged, or the empty vector fails the check below.
    const ByteVector certificate =
        m_record.IsOnCard() ? value() : changes.value.value_or(ByteVector());
    Require(!certificate.empty(), VC::ExcObjectNotFound);
    // They are in the certificate, and space for records is short.
    changes.record->setSubject(ByteVector());
    changes.record->setIssuer(ByteVector());
    changes.record->setSerialNumber(ByteVector());
    DropPartOfValidity(*changes.record);
    if (!m_record.IsOnCard())
        return Create(*changes.record, certificate);
    m_record.CheckChanged(*changes.record);
    m_record.Update(*changes.record);
}

void VlmCertificate::startDate(const Date& date) {
    // The staged validity is taken over first, so that setting one end keeps the other.
    CCioObject::Validity validity = Staged().validity();
    validity.notBefore = TimeOf(date);
    Staged().setValidity(validity);
}

void VlmCertificate::endDate(const Date& date) {
    CCioObject::Validity validity = Staged().validity();
    validity.notAfter = TimeOf(date);
    Staged().setValidity(validity);
}

void VlmCertificate::value(const ByteVector& certificate) {
    Require(!m_record.IsOnCard(), VC::ExcAttributeReadOnly);
    StageValue(certificate);
}

ByteVector VlmCertificate::issuer() const {
    const ByteVector known = Record().issuer();
    // The fallback reads the whole file, and so may need the condition for reading to be met.
    return known.empty() ? Names(value()).issuer : known;
}

ByteVector VlmCertificate::subject() const {
    const ByteVector known = Record().subject();
    return known.empty() ? Names(value()).subject : known;
}

// Some records lack the zero that tells a large number from a negative one.
ByteVector VlmCertificate::serialNumber() const {
    const ByteVector known = Record().serialNumber();
    if (known.empty())
        return Names(value()).serialNumber;
    VC::CInteger number{VC::CDerOctet(known)};
    const ByteVector digits = number.Data();
    const bool isNegative = !digits.empty() && digits[0] >= 0x80;
    // A record with 02 01 90 reads as negative. If the certificate has 02 02 00 90, the two differ
    // and the zero is put back; if it has 02 01 90 as well, the number really is negative and
    // stays.
    if (!isNegative || Names(value()).serialNumber == known)
        return known;
    number.UnsignedValue(digits);
    return number.Octet();
}

// Its file may be longer than the certificate.
ByteVector VlmCertificate::value() const {
    const ByteVector content = ReadValue();
    constexpr unsigned char kSequence = 0x30;
    const int size = CBerTlv::getBerTlvSize(content, 0);
    // With 1000 bytes in the file and a first object of 800, only those 800 are returned. The
    // content comes back whole when no size is found or nothing follows the object.
    const bool isWhole = size > 0 && size < content.size() && content[0] == kSequence;
    return isWhole ? content.substr(0, size) : content;
}

} // namespace IAS
