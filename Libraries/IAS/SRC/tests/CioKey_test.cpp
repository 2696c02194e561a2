// The records of keys: read, changed and written back without loss.
#include "IAS/SRC/CardInformation/CioPrivateKey.h"
#include "IAS/SRC/CardInformation/CioPublicKey.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"

#include "RecordText.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace {

using IAS::CCioCredentialIdentifier;
using IAS::CCioKey;
using IAS::CCioKeyInfo;
using IAS::CCioObjectValue;
using IAS::CCioPrivateECKey;
using IAS::CCioPrivateKey;
using IAS::CCioPrivateRSAKey;
using IAS::CCioPublicECKey;
using IAS::CCioPublicKey;
using IAS::CCioPublicRSAKey;
using IAS::CCioRSAPublicKey;
using IAS::CCioSecretKey;
using test::Hex;
using test::Outcome;
using test::Sequence;
using test::Text;
using test::Wrapped;

const std::string kPath = "300604043f005015";
const std::string kIdentifier = "300702010204020102";
const std::string kNewDate = "32303236313232353132303030305a";

// A record of these contents; without a group where there are none.
struct Record {
    std::string classGroup;
    std::string subClassGroup;
    std::string typeGroup;

    std::string Labelled(const std::string& label) const {
        std::string groups = Sequence(Wrapped("0c", label) + "03020780 040101");
        if (!classGroup.empty())
            groups += Sequence(classGroup);
        if (!subClassGroup.empty())
            groups += Wrapped("a0", Sequence(subClassGroup));
        return Sequence(groups + Wrapped("a1", Sequence(typeGroup)));
    }
};

template <typename Kind, int Choice>
std::unique_ptr<CCioKey> Read(const std::string& record) {
    return Kind::create(Choice, Hex(record));
}
using Reader = std::unique_ptr<CCioKey> (*)(const std::string& record);

const Reader kPrivateRsa = Read<CCioPrivateKey, -1>;
const Reader kPrivateEc = Read<CCioPrivateKey, 0>;
const Reader kPublicRsa = Read<CCioPublicKey, -1>;
const Reader kPublicEc = Read<CCioPublicKey, 0>;
const Reader kSecret = Read<CCioSecretKey, -1>;

struct ReadableRecord {
    Reader read;
    Record record;
};

// With everything that other programs may write: other encodings of the same values, unknown
// elements behind the known ones, and unknown forms.
std::vector<ReadableRecord> ReadableRecords() {
    const std::string key =
        "040145 03020020 010101 03020780 020201 01 1802 3230 800131 a1030201 01";
    const std::string more = "a9020500";
    return {
        {kPrivateRsa, {"040145 03020520 020101", "", kPath + "02020800"}},
        {kPrivateRsa,
         {key + more,
          "3000" + Wrapped("a0", "300902010204020102 0500") + "a1020500 a2080301000601 2a0500" +
              more,
          kPath + "0203000800 3004 0500 0500" + more}},
        {kPrivateEc, {"0400 030100", "", "3005 0401 01 0500 300906032b8104030206c0" + more}},
        {kPublicRsa,
         {key, "3000 a004 03020780 8101 61" + Wrapped("a2", kIdentifier) + more,
          "a1020500 02020800"}},
        {kPublicEc, {key, "", "c00101" + more + "0500"}},
        {kSecret, {key, "02020080" + more, "a1020500" + more}},
        {kSecret, {"", "", "a003040101"}},
    };
}

TEST(CioKeyTest, ChangeOnlyWhatIsSet) {
    for (const ReadableRecord& readable : ReadableRecords()) {
        const Record& record = readable.record;
        const std::unique_ptr<CCioKey> key = readable.read(record.Labelled("4b"));
        key->setLabel(Hex("4c4d"));
        // A key always has the attributes of one.
        Record written = record;
        if (record.classGroup.empty())
            written.classGroup = "0400030100";
        EXPECT_EQ(Text(key->encode()), written.Labelled("4c4d"));
    }
}

TEST(CioKeyTest, DamagedRecordsAreRefusedOrStayReadable) {
    for (const ReadableRecord& readable : ReadableRecords())
        test::ExpectRefusedOrRewritable(readable.record.Labelled("4b"), readable.read,
                                        [](auto& object) { object.setLabel(Hex("4c4d")); });
}

TEST(CioKeyTest, RefusesWrongRecords) {
    const std::string key = "040145 030100";
    const struct {
        Reader read;
        Record record;
        const char* failure;
    } cases[] = {
        {kPrivateRsa, {"040145", "", kPath + "020101"}, VC::ExcBERMandatoryDataMissing},
        {kPrivateRsa, {"2400030100", "", kPath + "020101"}, VC::ExcFormatDecodingError},
        {kPrivateRsa, {key + "02050101010101", "", kPath + "020101"}, VC::ExcBERDataOverflow},
        {kPrivateRsa, {key, "", kPath}, VC::ExcBERMandatoryDataMissing},
        {kPrivateRsa, {key, "", kPath + "02050101010101"}, VC::ExcBERDataOverflow},
        {kPrivateRsa, {key, "", kPath + "020101 020105"}, VC::ExcFormatDecodingError},
        {kPrivateRsa, {key, "800101", kPath + "020101"}, VC::ExcFormatDecodingError},
        {kPrivateEc, {key, "a20306012a", kPath}, VC::ExcBERMandatoryDataMissing},
        {kPrivateEc, {key, "", "a0020500"}, VC::ExcBERMandatoryDataMissing},
        {kPublicRsa, {key, "", "a1020500"}, VC::ExcBERMandatoryDataMissing},
        {kPublicEc, {key, "", "a000"}, VC::ExcFormatDecodingError},
        {kPublicEc, {key, "", "0000"}, VC::ExcBERMandatoryDataMissing},
        {kPublicEc, {key, "800101", kPath}, VC::ExcFormatDecodingError},
        {kSecret, {key, "02050101010101", kPath}, VC::ExcBERDataOverflow},
        {kSecret, {key, "", ""}, VC::ExcBERMandatoryDataMissing},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Outcome([&] { c.read(c.record.Labelled("4b")); }), c.failure)
            << c.record.Labelled("4b");
}

TEST(CioKeyTest, TypesAreFoundByTheirTags) {
    EXPECT_EQ(typeid(*CCioPrivateKey::create(-1)), typeid(CCioPrivateRSAKey));
    EXPECT_EQ(typeid(*CCioPrivateKey::create(0)), typeid(CCioPrivateECKey));
    EXPECT_EQ(typeid(*CCioPublicKey::create(-1)), typeid(CCioPublicRSAKey));
    EXPECT_EQ(typeid(*CCioPublicKey::create(0)), typeid(CCioPublicECKey));
    EXPECT_EQ(typeid(*CCioSecretKey::create(-1)), typeid(IAS::CCioAlgIndependentKey));
    EXPECT_EQ(CCioPrivateKey::create(1), nullptr);
    EXPECT_EQ(CCioPublicKey::create(1, Hex("3000")), nullptr);
    EXPECT_EQ(CCioSecretKey::create(0, Hex("3000")), nullptr);

    CCioPrivateECKey key;
    key.setLabel(Hex("4b"));
    const std::unique_ptr<CCioPrivateKey> copy = key.clone();
    EXPECT_EQ(copy->choice(), 0);
    EXPECT_EQ(Text(copy->encode()), Text(key.encode()));
    copy->setLabel(Hex("4c"));
    EXPECT_EQ(Text(key.label()), "4b");
}

TEST(CioKeyTest, KeyAttributes) {
    CCioPrivateECKey key;
    EXPECT_EQ(Text(key.classAttributes()), "30050400030100");
    key.setID(Hex("45"));
    key.setUsage(CCioKey::Sign | CCioKey::NonRepudiation);
    key.setNative(false);
    EXPECT_EQ(Text(key.classAttributes()), "300b0401450303062040010100");
    EXPECT_FALSE(key.accessFlagsDefined());
    key.setAccessFlags(0);
    key.setKeyReference(1);
    key.setStartDate("20261225120000Z");
    key.setEndDate("20261225120000Z");
    key.setAlgReference(std::vector<int>{1, 2});
    EXPECT_EQ(Text(key.classAttributes()),
              Wrapped("30", "040145 0303062040 010100 030100 020101 180f" + kNewDate + "800f" +
                                kNewDate + "a106020101020102"));

    const CCioPrivateECKey read(key.encode());
    EXPECT_EQ(Text(read.iD()), "45");
    EXPECT_EQ(read.usage(), 0x204);
    EXPECT_FALSE(read.native());
    EXPECT_TRUE(read.accessFlagsDefined());
    EXPECT_EQ(read.accessFlags(), 0);
    EXPECT_EQ(read.keyReference(), 1);
    EXPECT_EQ(read.startDate(), "20261225120000Z");
    EXPECT_EQ(read.endDate(), "20261225120000Z");
    EXPECT_EQ(read.algReference().at(1).getValue(), 2);

    key.setEndDate("2026");
    EXPECT_EQ(Outcome([&] { key.encode(); }), VC::ExcIllegalParameter);
}

TEST(CioKeyTest, PrivateKeys) {
    CCioPrivateRSAKey key;
    key.setLabel(Hex("4b"));
    key.setFlags(CCioKey::Private);
    key.setAuthIdReference(Hex("01"));
    key.setID(Hex("45"));
    key.setUsage(CCioKey::Sign);
    key.setKeyReference(1);
    key.setValue(IAS::CCiaPath(Hex(kPath)));
    EXPECT_EQ(Outcome([&] { key.encode(); }), VC::ExcBERMandatoryDataMissing);
    key.setModulusLength(2048);
    EXPECT_EQ(Text(key.encode()), Text(Hex("3028300a0c014b03020780040101300a04014503020520020101"
                                           "a10e300c300604043f00501502020800")));

    EXPECT_EQ(Text(key.subClassAttributes()), "3000");
    CCioPrivateKey::KeyUsageConstraints constraints;
    constraints.keyUsageConstraintsFlag = 0;
    key.setKeyUsageConstraints(constraints);
    EXPECT_EQ(Text(key.subClassAttributes()), "3005a203030100");
    constraints.refOID = "1 2 3";
    key.setKeyUsageConstraints(constraints);
    key.setName(Hex("3000"));
    key.setGeneralName(Hex("30020500"));
    key.setKeyIdentifiers({CCioCredentialIdentifier(Hex(kIdentifier))});
    key.setKeyInfo(CCioKeyInfo(Hex("30020500")));

    const CCioPrivateRSAKey read(key.encode());
    EXPECT_EQ(Text(read.subClassAttributes()),
              Wrapped("30", "3000a009" + kIdentifier + "a1020500a20703010006022a03"));
    EXPECT_EQ(Text(read.name()), "3000");
    EXPECT_EQ(Text(read.generalName()), "a1020500");
    EXPECT_EQ(read.keyIdentifiers().at(0).idType(), 2);
    EXPECT_EQ(*read.keyUsageConstraints().refOID, "1 2 3");
    EXPECT_EQ(Text(read.value().efidOrPath()), "3f005015");
    EXPECT_EQ(read.modulusLength(), 2048);
    EXPECT_EQ(Text(read.keyInfo().parameters()), "0500");

    CCioPrivateECKey withoutPath;
    withoutPath.setOptions(CCioKey::WriteEmptySubClass);
    EXPECT_EQ(Text(withoutPath.encode()), "3018300303010030050400030100a0023000a106300430020400");
}

TEST(CioKeyTest, PublicKeys) {
    CCioPublicRSAKey key;
    key.setModulusLength(2048);
    EXPECT_EQ(Outcome([&] { key.encode(); }), VC::ExcBEREmptyOctet);
    key.setValue(CCioObjectValue(Hex("a0020500")));
    IAS::CCioUsage usage;
    usage.setKeyUsage(1);
    key.setTrustedUsage(usage);
    key.setName(Hex("3000"));
    key.setGeneralName(Hex("30020500"));
    key.setKeyIdentifiers({CCioCredentialIdentifier(Hex(kIdentifier))});

    const CCioPublicRSAKey read(key.encode());
    EXPECT_EQ(Text(read.subClassAttributes()),
              Wrapped("30", "3000a00403020780a1020500a209" + kIdentifier));
    EXPECT_EQ(Text(read.typeAttributes()), "3008a002050002020800");
    EXPECT_EQ(read.trustedUsage().keyUsage(), 1);
    EXPECT_EQ(Text(read.value().value()), "0500");
    EXPECT_TRUE(read.keyInfo().isNull());
}

TEST(CioKeyTest, SecretKeys) {
    IAS::CCioAlgIndependentKey key;
    EXPECT_EQ(Outcome([&] { key.encode(); }), VC::ExcBEREmptyOctet);
    key.setValue(CCioObjectValue(Hex(kPath)));
    EXPECT_EQ(Text(key.typeAttributes()), "3008" + kPath);
    EXPECT_EQ(Text(key.subClassAttributes()), "3000");
    key.setKeyLen(0);
    EXPECT_EQ(Text(key.subClassAttributes()), "3003020100");
    key.setKeyLen(128);
    EXPECT_EQ(IAS::CCioAlgIndependentKey(key.encode()).keyLen(), 128);
}

TEST(CioKeyTest, RsaPublicKeysHoldNumbersWithoutSigns) {
    const struct {
        const char* modulus;
        const char* der;
        const char* read;
    } cases[] = {
        {"8000", "3008020300800002 0103", "8000"},
        {"000001", "3006020101020103", "01"},
        {"", VC::ExcIllegalParameter, nullptr},
    };
    for (const auto& c : cases) {
        CCioRSAPublicKey key;
        key.setModulus(Hex(c.modulus));
        key.setPublicExponent(Hex("03"));
        if (c.read == nullptr) {
            EXPECT_EQ(Outcome([&] { key.encode(); }), c.der);
            continue;
        }
        EXPECT_EQ(Text(key.encode()), Text(Hex(c.der)));
        EXPECT_EQ(Text(CCioRSAPublicKey(key.encode()).modulus()), c.read);
        EXPECT_EQ(Text(CCioRSAPublicKey(key.encode()).publicExponent()), "03");
    }
    EXPECT_EQ(Outcome([] { CCioRSAPublicKey(Hex("3003020103")); }), VC::ExcBERMandatoryDataMissing);
    EXPECT_EQ(Outcome([] { CCioRSAPublicKey(Hex("30050200020103")); }), VC::ExcFormatDecodingError);
}

} // namespace
