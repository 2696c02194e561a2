// A certificate on a card.
#pragma once

#include "IAS/SRC/Objects/ValueObject.h"

namespace IAS {

// ICertificate tells what the operations do. A new one needs a value, which never changes then.
class VlmCertificate
    : public ValueObject<ICertificate, CCioCertificate, CCioX509Certificate, kCertificateFiles> {
public:
    // One that isn't on the card yet, and one that is; see CardObject.
    VlmCertificate(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmCertificate(VlmCard& card, const ObjectHandle& handle);

    void endUpdate() override;

    void iD(const VC::ByteVector& id) override { Staged().setID(id); }
    void startDate(const Date& date) override;
    void endDate(const Date& date) override;
    void issuer(const VC::ByteVector& name) override { Staged().setIssuer(name); }
    void subject(const VC::ByteVector& name) override { Staged().setSubject(name); }
    void serialNumber(const VC::ByteVector& number) override { Staged().setSerialNumber(number); }
    void value(const VC::ByteVector& certificate) override;

    VC::ByteVector iD() const override { return Record().iD(); }
    Date startDate() const override { return Date().fromBER(Record().validity().notBefore); }
    Date endDate() const override { return Date().fromBER(Record().validity().notAfter); }
    VC::ByteVector issuer() const override;
    VC::ByteVector subject() const override;
    VC::ByteVector serialNumber() const override;
    VC::ByteVector value() const override;
};

} // namespace IAS
