// The records of certificates and data objects: read, changed and written back without loss.
#include "IAS/SRC/CardInformation/CioCertificate.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"

#include "RecordText.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

using IAS::CCioCertificate;
using IAS::CCioCredentialIdentifier;
using IAS::CCioDataContainer;
using IAS::CCioObject;
using IAS::CCioObjectValue;
using IAS::CCioOpaqueDO;
using IAS::CCioX509Certificate;
using test::Hex;
using test::Outcome;
using test::Text;
using test::Wrapped;

const std::string kPath = "300604043f005015";
const std::string kSubject = "300431023000";
const std::string kNotBefore = "170d3439303130323033303430355a";          // 490102030405Z
const std::string kNotAfter = "170d3530303130323033303430355a";           // 500102030405Z
const std::string kNotAfterInFull = "180f32303530303130323033303430355a"; // 20500102030405Z

template <typename Kind>
std::unique_ptr<CCioObject> Read(const std::string& record) {
    return Kind::create(-1, Hex(record));
}
using Reader = std::unique_ptr<CCioObject> (*)(const std::string& record);

struct Record {
    Reader read;
    std::string classContents;
    std::string typeGroup;

    std::string Labelled(const std::string& label) const {
        return Wrapped("30", Wrapped("30", Wrapped("0c", label) + "03020780") +
                                 Wrapped("30", classContents) + Wrapped("a1", typeGroup));
    }
};

const Reader kCertificate = Read<CCioCertificate>;
const Reader kData = Read<CCioDataContainer>;

// With everything that other programs may write: other encodings of the same values, unknown
// elements behind the known ones, and unknown forms.
std::vector<Record> ReadableRecords() {
    const std::string more = "a9020500";
    return {
        {kCertificate,
         "040145 010101 30020500 a0030401aa a10403020780 a209300702010204020102" +
             Wrapped("a4", kNotBefore + kNotAfter + more) + more,
         Wrapped("30", kPath + kSubject + "a00431023000 020180" + more)},
        {kCertificate, "0400 a100", "3002c500"},
        {kData, "0c03616263 06022a03 040145" + more, kPath},
        {kData, "1303616263 040145", "c50101"},
    };
}

TEST(CioCertificateTest, ChangeOnlyWhatIsSet) {
    for (const Record& record : ReadableRecords()) {
        const std::unique_ptr<CCioObject> object = record.read(record.Labelled("4b"));
        object->setLabel(Hex("4c4d"));
        EXPECT_EQ(Text(object->encode()), record.Labelled("4c4d"));
    }
}

TEST(CioCertificateTest, DamagedRecordsAreRefusedOrStayReadable) {
    for (const Record& readable : ReadableRecords())
        test::ExpectRefusedOrRewritable(readable.Labelled("4b"), readable.read,
                                        [](auto& object) { object.setLabel(Hex("4c4d")); });
}

TEST(CioCertificateTest, RefusesWrongRecords) {
    const std::string value = "a0020500";
    const std::string wrongTime = Wrapped("a4", kNotBefore + "0c0d3439303130323033303430355a");
    const std::string shortTime = Wrapped("a4", kNotBefore + "170b3439303130323033305a");
    const struct {
        Record record;
        const char* failure;
    } cases[] = {
        {{kCertificate, "0101ff", Wrapped("30", value)}, VC::ExcBERMandatoryDataMissing},
        {{kCertificate, "2400", Wrapped("30", value)}, VC::ExcFormatDecodingError},
        {{kCertificate, "040145 a209300702010b04020102", Wrapped("30", value)},
         VC::ExcFormatDecodingError},
        {{kCertificate, "040145" + wrongTime, Wrapped("30", value)}, VC::ExcFormatDecodingError},
        {{kCertificate, "040145" + shortTime, Wrapped("30", value)},
         VC::ExcBERInconsistentDataLength},
        {{kCertificate, "040145" + Wrapped("a4", kNotBefore), Wrapped("30", value)},
         VC::ExcBERMandatoryDataMissing},
        {{kCertificate, "040145", "3000"}, VC::ExcBERMandatoryDataMissing},
        {{kCertificate, "040145", Wrapped("30", value + "8000")}, VC::ExcFormatDecodingError},
        {{kCertificate, "040145", Wrapped("30", value + "0200")}, VC::ExcFormatDecodingError},
        {{kData, "2c00", value}, VC::ExcFormatDecodingError},
        {{kData, "2600", value}, VC::ExcFormatDecodingError},
        {{kData, "2400", value}, VC::ExcFormatDecodingError},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Outcome([&] { c.record.read(c.record.Labelled("4b")); }), c.failure)
            << c.record.Labelled("4b");
}

TEST(CioCertificateTest, CertificatesFromCards) {
    CCioX509Certificate certificate(Hex(ReadableRecords().front().Labelled("4b")));
    EXPECT_EQ(Text(certificate.iD()), "45");
    EXPECT_TRUE(certificate.authority());
    EXPECT_EQ(Text(certificate.certHash()), "a0030401aa");
    EXPECT_EQ(certificate.trustedUsage().keyUsage(), 1);
    EXPECT_EQ(certificate.identifiers().at(0).idType(), 2);
    EXPECT_EQ(certificate.validity().notBefore, "20490102030405");
    EXPECT_EQ(certificate.validity().notAfter, "19500102030405");
    EXPECT_EQ(certificate.value().type(), CCioObjectValue::Indirect);
    EXPECT_EQ(Text(certificate.subject()), kSubject);
    EXPECT_EQ(Text(certificate.issuer()), kSubject);
    EXPECT_EQ(Text(certificate.serialNumber()), "020180");

    const Record explicitIssuer = {kCertificate, "040145",
                                   Wrapped("30", kPath + Wrapped("a0", kSubject))};
    EXPECT_EQ(Text(CCioX509Certificate(Hex(explicitIssuer.Labelled("4b"))).issuer()), kSubject);

    certificate.setIssuer(certificate.issuer());
    certificate.setSubject(VC::ByteVector());
    certificate.setSerialNumber(VC::ByteVector());
    EXPECT_EQ(Text(certificate.typeAttributes()),
              Wrapped("30", kPath + "a00431023000" + "a9020500"));
}

TEST(CioCertificateTest, NewCertificates) {
    CCioX509Certificate certificate;
    certificate.setID(Hex("45"));
    EXPECT_EQ(Text(certificate.classAttributes()), "3003040145");
    certificate.setAuthority(true);
    EXPECT_EQ(Text(certificate.classAttributes()), "30060401450101ff");
    EXPECT_EQ(Outcome([&] { certificate.encode(); }), VC::ExcBEREmptyOctet);

    certificate.setAuthority(false);
    certificate.setCertHash(Hex("30030401aa"));
    CCioCredentialIdentifier identifier;
    certificate.setIdentifiers({identifier});
    EXPECT_EQ(Outcome([&] { certificate.classAttributes(); }), VC::ExcBEREmptyOctet);
    identifier.setIdType(2);
    identifier.setOctetStringIdValue(Hex("0102"));
    certificate.setIdentifiers({identifier});
    certificate.setValue(CCioObjectValue(Hex(kPath)));
    certificate.setSerialNumber(Hex("020101"));
    const std::unique_ptr<CCioCertificate> copy = certificate.clone();
    EXPECT_EQ(Text(copy->classAttributes()),
              Wrapped("30", "040145 a0030401aa a209300702010204020102"));
    EXPECT_EQ(Text(copy->typeAttributes()), Wrapped("30", kPath + "020101"));
}

TEST(CioCertificateTest, ValidityIsWrittenWhenItIsWhole) {
    const struct {
        CCioObject::Validity validity;
        std::string written;
    } cases[] = {
        {{"", ""}, "30020400"},
        {{"20500102030405", ""}, "30020400"},
        {{"20500102030405Z", "20500102030405"},
         Wrapped("30", "0400" + Wrapped("a4", kNotAfterInFull + kNotAfterInFull))},
        {{"20500102030405", "205001020304"}, VC::ExcIllegalParameter},
        {{"20500102030405", "2050-01-02 0304"}, VC::ExcIllegalParameter},
    };
    for (const auto& c : cases) {
        CCioX509Certificate certificate;
        certificate.setValidity(c.validity);
        EXPECT_EQ(certificate.validity().notBefore, c.validity.notBefore.substr(0, 14));
        EXPECT_EQ(Outcome([&] { return Text(certificate.classAttributes()); }), c.written);
    }
}

TEST(CioCertificateTest, DataObjects) {
    EXPECT_EQ(CCioCertificate::create(0), nullptr);
    EXPECT_EQ(CCioDataContainer::create(0), nullptr);
    const std::unique_ptr<CCioDataContainer> object = CCioDataContainer::create(-1);
    EXPECT_EQ(Text(object->classAttributes()), "3000");
    EXPECT_EQ(Text(object->typeAttributes()), "");
    EXPECT_EQ(Outcome([&] { object->encode(); }), VC::ExcBEREmptyOctet);
    object->setID(Hex("45"));
    object->setApplicationOID("1 2 3");
    object->setApplicationName(Hex("616263"));
    dynamic_cast<CCioOpaqueDO&>(*object).setValue(CCioObjectValue(Hex("a003040161")));

    const CCioOpaqueDO read(object->encode());
    EXPECT_EQ(Text(read.classAttributes()), Wrapped("30", "0c0361626306022a03040145"));
    EXPECT_EQ(Text(read.applicationName()), "616263");
    EXPECT_EQ(read.applicationOID(), "1 2 3");
    EXPECT_EQ(Text(read.iD()), "45");
    EXPECT_EQ(Text(read.value().value()), "040161");
}

} // namespace
