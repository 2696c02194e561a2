// The records of ways to authenticate: read, changed and written back without loss.
#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/CardInformation/CioDeviceAuth.h"

#include "RecordText.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace {

using IAS::CCioAuthentication;
using IAS::CCioBiometricAuth;
using IAS::CCioBiometricType;
using IAS::CCioExternalAuth;
using IAS::CCioInternalAuth;
using IAS::CCioPasswordAuth;
using test::Hex;
using test::Outcome;
using test::Sequence;
using test::Text;
using test::Wrapped;

const std::string kTime = "180f32303236313232353132303030305a";
const std::string kPath = "300604043f005015";
// Four unused bits and the byte 10 set bit 3, which is the value 8.
const std::string kFlags = "0302 0410";
// The password type 1, then the minimum length 4, the stored length 8 and the maximum length 8.
const std::string kLengths = "0a0101 020104 020108 020108";
// Two elements the records do not know. They must be kept when something else changes.
const std::string kMore = "a9020500 0500";
const std::string kTemplate = "0403 010203";

// Puts the type attributes into a whole record. The default class attributes are the identifier
// 01, the reference 2, the security environment 3 and an unknown element.
std::string Record(const std::string& type, const std::string& label = "4b",
                   const std::string& classGroup = "040101 020102 800103 0500") {
    return Sequence(Sequence(Wrapped("0c", label) + "03020780") + Sequence(classGroup) +
                    Wrapped("a1", type));
}

template <typename Type>
Type Read(const std::string& type) {
    return Type(Hex(Record(type)));
}

// The choice selects the class: -1 is a password, 0 biometrics, 2 external and 3 internal
// authentication. Records of choice 1 are kept without being understood.
struct TypeGroup {
    int choice;
    std::string der;
};

// With what other programs may write: absent and unknown elements, default values, and numbers that
// this one refuses to set.
std::vector<TypeGroup> ReadableTypes() {
    // The second password has a minimum of 9 but stores only 6 bytes, and the third has lengths of
    // -1. Biometric records come with a type, with only a reference in its place, or as a template
    // under 5f60, 5f61 or 7f60. The device records also spell out 0101ff, the default, which must
    // not vanish when it is merely read.
    return {
        {-1,
         Sequence(kFlags + kLengths + "800181 0401ff" + kTime + kPath + "810105 820106" + kMore)},
        {-1, Sequence("030100 0a0101 020109 020106 020108 800100 8101ff 8201ff")},
        {-1, Sequence("03020000 0a01ff 0201ff 0201ff")},
        {0, Sequence(kFlags + "06022a03 30060a01000a0104 020105" + kTime + kPath + kMore)},
        {0, Sequence(kFlags + "0400 a0030a01ff 020100")},
        {0, Sequence(kFlags + "0400 a10a a100 30060a01010a01ff")},
        {0, Sequence(kFlags + "040101 020105" + kTime)},
        {0, Sequence(kFlags + "040101 020100" + kPath)},
        {0, Sequence(kFlags + "040101 020105 020107")},
        {0, "5f6003010203"},
        {0, "5f6103010203"},
        {0, Wrapped("7f60", "020110" + kTemplate + kMore)},
        {0, Wrapped("7f60", "020100" + kTemplate)},
        {1, "0500"},
        {1, "bf8a05030201 05"},
        {2, Sequence("0101ff 040181" + kMore)},
        {2, Sequence("010100 040181")},
        {2, Wrapped("a0", "04020102 020105" + kMore)},
        {3, Sequence("020105" + Sequence("0101ff 040181" + kMore) + kMore)},
        {3, Sequence(Sequence("040181"))},
    };
}

TEST(CioAuthenticationTest, ChangeOnlyWhatIsSet) {
    for (const TypeGroup& type : ReadableTypes()) {
        const auto record = CCioAuthentication::create(type.choice, Hex(Record(type.der)));
        EXPECT_EQ(record->choice(), type.choice);
        record->setLabel(Hex("4c4d"));
        // Encoding a clone shows that it also takes over the parts of the record that are not
        // understood.
        EXPECT_EQ(Text(record->clone()->encode()), Record(type.der, "4c4d"));
    }
}

// So that as much as possible of it is written anew.
void Change(CCioAuthentication& record) {
    record.setLabel(Hex("4c4d"));
    if (auto* const password = dynamic_cast<CCioPasswordAuth*>(&record))
        password->setPwdFlags(1);
    auto* const finger = dynamic_cast<CCioBiometricAuth*>(&record);
    // Only a record made of attributes has a biometric type to set; one that holds a template has
    // none. Setting the type to its own value changes nothing in its meaning.
    if (finger != nullptr && finger->biometricAttributesChoice() == CCioBiometricAuth::ByAttributes)
        finger->setBiometricType(finger->biometricType());
}

TEST(CioAuthenticationTest, DamagedRecordsAreRefusedOrStayReadable) {
    for (const TypeGroup& type : ReadableTypes()) {
        const auto read = [&](const std::string& record) {
            return CCioAuthentication::create(type.choice, Hex(record));
        };
        // Unlike the test above, this one is about records that are no longer whole. They may be
        // refused, but what is accepted must stay readable after Change and encoding.
        test::ExpectRefusedOrRewritable(Record(type.der), read, Change);
    }
}

TEST(CioAuthenticationTest, RefusesWrongRecords) {
    // The innermost fingerprint counts as the first level, so chained(16) wraps it 15 times.
    // Levels up to 16 are read and 17 are refused, which keeps nested input from driving the
    // reading ever deeper.
    const auto chained = [](int depth) {
        std::string type = "30060a01000a0100";
        for (int i = 1; i < depth; ++i)
            type = Wrapped("a1", type);
        return Sequence(kFlags + "0400" + type);
    };
    // Among these are a pad character of two bytes or none, biometrics with neither type nor
    // reference, a fingerprint that names no finger, and a 7f60 template without its maximum
    // length. A missing mandatory element and an unexpected one give different failures.
    const struct {
        TypeGroup type;
        const char* failure;
    } cases[] = {
        {{-1, Sequence(kFlags + "0a0101 020104")}, VC::ExcBERMandatoryDataMissing},
        {{-1, Sequence(kFlags + kLengths + "0402ffff")}, VC::ExcFormatDecodingError},
        {{-1, Sequence(kFlags + kLengths + "0400")}, VC::ExcFormatDecodingError},
        {{0, Sequence(kFlags)}, VC::ExcBERMandatoryDataMissing},
        {{0, Sequence(kFlags + "0400")}, VC::ExcFormatDecodingError},
        {{0, Sequence(kFlags + "0400" + kTime)}, VC::ExcFormatDecodingError},
        {{0, Sequence(kFlags + "0c0161 020105")}, VC::ExcFormatDecodingError},
        {{0, Sequence(kFlags + "800161 020105")}, VC::ExcFormatDecodingError},
        {{0, Sequence(kFlags + "0400 30030a0100")}, VC::ExcBERMandatoryDataMissing},
        {{0, chained(16)}, "done"},
        {{0, chained(17)}, VC::ExcFormatDecodingError},
        {{0, Wrapped("7f60", kTemplate)}, VC::ExcFormatDecodingError},
        {{0, Wrapped("7f61", "020110" + kTemplate)}, VC::ExcFormatDecodingError},
        {{0, "5f6203010203"}, VC::ExcFormatDecodingError},
        {{0, "a0020500"}, VC::ExcFormatDecodingError},
        {{2, Sequence("0101ff")}, VC::ExcBERMandatoryDataMissing},
        {{2, Sequence("2400")}, VC::ExcFormatDecodingError},
        {{2, "a100"}, VC::ExcFormatDecodingError},
        {{2, "800101"}, VC::ExcFormatDecodingError},
        {{3, Sequence("020105")}, VC::ExcBERMandatoryDataMissing},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            Outcome([&] { CCioAuthentication::create(c.type.choice, Hex(Record(c.type.der))); }),
            c.failure)
            << c.type.der;
    // The empty identifier has the constructed tag 24 here, which is refused in the class
    // attributes just as in the key identifier of a device.
    EXPECT_EQ(Outcome([&] { CCioPasswordAuth(Hex(Record("0500", "4b", "2400"))); }),
              VC::ExcFormatDecodingError);
}

TEST(CioAuthenticationTest, TypesAreFoundByTheirTags) {
    // Sorted by choice, starting with -1, hence the index choice + 1 below.
    const std::type_info* const types[] = {&typeid(CCioPasswordAuth), &typeid(CCioBiometricAuth),
                                           &typeid(IAS::CCioDummy<1, CCioAuthentication>),
                                           &typeid(CCioExternalAuth), &typeid(CCioInternalAuth)};
    for (int choice = -1; choice <= 3; ++choice) {
        const auto record = CCioAuthentication::create(choice);
        EXPECT_EQ(typeid(*record), *types[choice + 1]);
        EXPECT_EQ(Text(record->classAttributes()), "3000");
        EXPECT_EQ(record->authReference(), -1);
    }
    // An unknown choice gives a null pointer and no exception, so callers must check the result.
    EXPECT_EQ(CCioAuthentication::create(4, Hex(Record("0500"))), nullptr);
}

TEST(CioAuthenticationTest, Passwords) {
    CCioPasswordAuth password;
    // A new password has no valid lengths yet and cannot be encoded before they are set.
    EXPECT_EQ(Outcome([&] { password.encode(); }), VC::ExcIllegalParameter);
    password.setAuthId(Hex("01"));
    password.setAuthReference(2);
    password.setSeIdentifier(3);
    EXPECT_EQ(Text(password.classAttributes()), "3009040101020102800103");
    password.setPwdFlags(CCioPasswordAuth::Initialized | CCioPasswordAuth::ExchangeRefData);
    password.setPwdType(CCioPasswordAuth::AsciiNumeric);
    password.setMinLength(4);
    password.setStoredLength(8);
    // A reference that was never set is -1, but after 0 is set it is left out as the default.
    // Reading a record without it gives 0.
    EXPECT_EQ(password.pwdReference(), -1);
    password.setPwdReference(0);
    // The flags are 0x810: bit 4 is 08 in the first byte and bit 11 is 10 in the second, with four
    // bits unused.
    EXPECT_EQ(Text(password.typeAttributes()), "300e03030408100a0101020104020108");
    password.setMaxLength(8);
    password.setPwdReference(0x11);
    // Zero is a real pad character and is written as 040100. It does not mean that there is none.
    password.setPadChar(0);
    password.setLastPasswordChange("20261225120000Z");
    password.setPath(IAS::CCiaPath(Hex(kPath)));
    password.setVerifDataHistoryLength(5);
    password.setCioSecurityId(6);
    EXPECT_EQ(Text(password.typeAttributes()), Sequence("0303040810" + kLengths + "800111 040100" +
                                                        kTime + kPath + "810105 820106"));

    const CCioPasswordAuth read(password.encode());
    EXPECT_EQ(Text(read.authId()), "01");
    EXPECT_EQ(read.authReference(), 2);
    EXPECT_EQ(read.seIdentifier(), 3);
    EXPECT_EQ(read.pwdFlags(), 0x810);
    EXPECT_EQ(read.pwdType(), CCioPasswordAuth::AsciiNumeric);
    EXPECT_EQ(read.minLength(), 4);
    EXPECT_EQ(read.storedLength(), 8);
    EXPECT_EQ(read.maxLength(), 8);
    EXPECT_EQ(read.pwdReference(), 0x11);
    EXPECT_TRUE(read.padCharDefined());
    EXPECT_EQ(read.padChar(), 0);
    EXPECT_EQ(read.lastPasswordChange(), "20261225120000Z");
    EXPECT_EQ(Text(read.path().efidOrPath()), "3f005015");
    EXPECT_EQ(read.verifDataHistoryLength(), 5);
    EXPECT_EQ(read.cioSecurityId(), 6);

    // Without a pad character the getter returns 0xFF, which may also be a real one. Only
    // padCharDefined tells them apart.
    const auto sparse = Read<CCioPasswordAuth>(Sequence(kFlags + "0a0101 020104 020108"));
    EXPECT_EQ(sparse.maxLength(), -1);
    EXPECT_EQ(sparse.pwdReference(), 0);
    EXPECT_FALSE(sparse.padCharDefined());
    EXPECT_EQ(sparse.padChar(), 0xFF);
    EXPECT_EQ(sparse.cioSecurityId(), -1);
}

TEST(CioAuthenticationTest, PasswordLengthsAreCheckedWhenTheyAreSet) {
    // The maximum must not exceed the stored length, unless that is 0, and the minimum must not
    // exceed the maximum. Without a maximum, the minimum is not compared with the stored length,
    // so 9 and 1 pass. A minimum or a stored length of -1 is refused.
    const struct {
        int minimum;
        int stored;
        int maximum;
        bool isValid;
    } cases[] = {{4, 8, 8, true},  {4, 6, 8, false},  {4, 0, 8, true},   {9, 8, 8, false},
                 {9, 1, -1, true}, {-1, 8, 8, false}, {4, -1, -1, false}};
    for (const auto& c : cases) {
        CCioPasswordAuth password;
        password.setPwdType(CCioPasswordAuth::Utf8);
        password.setMinLength(c.minimum);
        password.setStoredLength(c.stored);
        password.setMaxLength(c.maximum);
        EXPECT_EQ(Outcome([&] { password.encode(); }),
                  c.isValid ? "done" : VC::ExcIllegalParameter);
    }

    // The minimum 9 is larger than both the stored length 6 and the maximum 8, but the record was
    // read like that. It stays writable as long as only other members change.
    const std::string wrongLengths = "0a0101 020109 020106 020108";
    auto password = Read<CCioPasswordAuth>(Sequence("030100" + wrongLengths + kMore));
    password.setPwdFlags(CCioPasswordAuth::Initialized);
    password.setLastPasswordChange("20261225120000Z");
    EXPECT_EQ(Text(password.typeAttributes()), Sequence("03020308" + wrongLengths + kTime + kMore));
    // Setting one length brings back the check of them all, and the minimum is still too large.
    password.setMaxLength(7);
    EXPECT_EQ(Outcome([&] { password.encode(); }), VC::ExcIllegalParameter);
    auto unlimited = Read<CCioPasswordAuth>(Sequence("030100 0a0101 020109 020106"));
    unlimited.setMaxLength(8);
    EXPECT_EQ(Outcome([&] { unlimited.encode(); }), VC::ExcIllegalParameter);
}

TEST(CioAuthenticationTest, BiometricAttributes) {
    CCioBiometricAuth finger;
    EXPECT_EQ(finger.bioReference(), -1);
    // Unlike a password, a new biometric record can be encoded at once: no flags, an empty
    // template identifier and a fingerprint with the values 0 and 0.
    EXPECT_EQ(Text(finger.typeAttributes()), "300d030100040030060a01000a0100");
    finger.setBioFlags(CCioBiometricAuth::Initialized);
    finger.setTemplateIdentifierOid("1 2 3");
    CCioBiometricType type;
    type.setFingerPrint({IAS::Right, IAS::LittleFinger});
    finger.setBiometricType(type);
    finger.setBioReference(5);
    finger.setLastChange("20261225120000Z");
    finger.setPath(IAS::CCiaPath(Hex(kPath)));
    EXPECT_EQ(Text(finger.typeAttributes()),
              Sequence("03020308 06022a03 30060a01010a0104 020105" + kTime + kPath));

    const CCioBiometricAuth read(finger.encode());
    EXPECT_EQ(read.bioFlags(), CCioBiometricAuth::Initialized);
    EXPECT_EQ(read.templateIdentifierChoice(), CCioBiometricAuth::ByOid);
    EXPECT_EQ(read.templateIdentifierOid(), "1 2 3");
    // The template identifier has two forms, and asking for the one not in use fails instead of
    // returning something empty.
    EXPECT_EQ(Outcome([&] { read.templateIdentifierIssuerId(); }), VC::ExcFunctionNotAllowed);
    EXPECT_EQ(read.biometricType().fingerPrint(), std::pair(IAS::Right, IAS::LittleFinger));
    EXPECT_EQ(read.bioReference(), 5);
    EXPECT_EQ(read.lastChange(), "20261225120000Z");
    EXPECT_EQ(Text(read.path().efidOrPath()), "3f005015");
    EXPECT_EQ(Outcome([&] { read.bit(); }), VC::ExcFunctionNotAllowed);
}

TEST(CioAuthenticationTest, BiometricReferencesStandInThePlaceOfAMissingType) {
    const std::string start = "03020308 0400";
    const std::string type = "30060a01000a0100";
    // When the type is missing, the reference stands in its place and must be written even if it
    // is 0, or nothing would be left there. Next to a type, a reference of 0 is the default and is
    // left out: the type with 020105 set to 0 becomes the type alone.
    const struct {
        std::string elements;
        int reference;
        int newReference;
        std::string written;
    } cases[] = {
        {"020105", 5, 0, "020100"},    {"020100", 0, 7, "020107"},    {type, 0, 7, type + "020107"},
        {type + "020105", 5, 0, type}, {type + "020100", 0, 0, type},
    };
    for (const auto& c : cases) {
        auto record = Read<CCioBiometricAuth>(Sequence("030100 0400" + c.elements + kTime + kMore));
        EXPECT_EQ(record.bioReference(), c.reference);
        // Six hex digits are a single integer such as 020105, so these are the cases without a
        // type.
        EXPECT_EQ(record.biometricType().choice() == CCioBiometricType::None,
                  c.elements.size() == 6);
        record.setBioReference(c.newReference);
        record.setBioFlags(CCioBiometricAuth::Initialized);
        EXPECT_EQ(Text(record.typeAttributes()), Sequence(start + c.written + kTime + kMore));
    }

    CCioBiometricAuth record;
    // An integer read as a type gives a type of None. Its 5 does not become the reference, which
    // is written as 0.
    record.setBiometricType(CCioBiometricType(Hex("020105")));
    EXPECT_EQ(Text(record.typeAttributes()), "30080301000400020100");
    // A type made without bytes is not None but a fingerprint, so the integer disappears again.
    record.setBiometricType(CCioBiometricType());
    EXPECT_EQ(Text(record.typeAttributes()), Sequence("030100 0400" + type));
}

TEST(CioAuthenticationTest, BiometricTypes) {
    CCioBiometricType eye;
    eye.setIris(IAS::Right);
    EXPECT_EQ(Text(eye.encode()), "a0030a0101");
    EXPECT_EQ(Outcome([&] { eye.fingerPrint(); }), VC::ExcFunctionNotAllowed);
    CCioBiometricType both;
    // A chain needs more than one entry when it is set. The refusal leaves the former fingerprint
    // in place.
    EXPECT_EQ(Outcome([&] { both.setChained({eye}); }), VC::ExcIllegalParameter);
    EXPECT_EQ(both.choice(), CCioBiometricType::FingerPrint);
    // The list holds a copy of both as it was before the call, so the chain ends with that
    // fingerprint and does not contain itself.
    both.setChained({eye, both});
    EXPECT_EQ(Text(both.encode()), "a10da0030a010130060a01000a0100");
    EXPECT_EQ(CCioBiometricType(both.encode()).chained().at(0).iris(), IAS::Right);
    // Reading is more lenient than setting: the unknown integer in the chain is dropped, and the
    // single entry that is left is accepted.
    EXPECT_EQ(Text(CCioBiometricType(Hex("a108020105a0030a01ff")).encode()), "a105a0030a01ff");
}

TEST(CioAuthenticationTest, BiometricTemplates) {
    CCioBiometricAuth finger;
    // The maximum length alone does not turn the record into a template. It is remembered until a
    // template is set, which is then written under 7f60.
    finger.setMaxBITLength(16);
    EXPECT_EQ(finger.biometricAttributesChoice(), CCioBiometricAuth::ByAttributes);
    finger.setBit(Hex("010203"));
    EXPECT_EQ(Text(finger.typeAttributes()), "7f60080201100403010203");
    EXPECT_EQ(Read<CCioBiometricAuth>("7f60080201100403010203").maxBITLength(), 16);
    // With a maximum of 0 there is nothing to say about the length, and the template goes back to
    // the short form under 5f60.
    finger.setMaxBITLength(0);
    EXPECT_EQ(Text(finger.typeAttributes()), "5f6003010203");
    EXPECT_EQ(Text(Read<CCioBiometricAuth>("5f6003010203").bit()), "010203");
    finger.setBitGroup(Hex("0405"));
    EXPECT_EQ(Text(finger.typeAttributes()), "5f61020405");
    EXPECT_EQ(Text(Read<CCioBiometricAuth>("5f61020405").bitGroup()), "0405");
    EXPECT_EQ(Outcome([&] { finger.bit(); }), VC::ExcFunctionNotAllowed);
    // Once a template is set, the flags are no longer part of the record, and setting them fails.
    EXPECT_EQ(Outcome([&] { finger.setBioFlags(1); }), VC::ExcFunctionNotAllowed);
}

TEST(CioAuthenticationTest, Devices) {
    CCioExternalAuth external;
    external.setAuthKeyId(Hex("81"));
    // The security identifier belongs to the form with a certificate. It is neither written nor
    // returned while a key is used, but it is kept and appears as 020105 once setCha has changed
    // the form.
    external.setCioSecurityId(5);
    EXPECT_EQ(Text(external.typeAttributes()), "3003040181");
    EXPECT_EQ(Outcome([&] { external.cioSecurityId(); }), VC::ExcFunctionNotAllowed);
    // True is the default and is left out, so only false is written, as 010100.
    external.setDerivedKey(false);
    EXPECT_EQ(Text(external.typeAttributes()), "3006010100040181");
    external.setCha(Hex("0102"));
    EXPECT_EQ(Text(external.typeAttributes()), "a00704020102020105");
    EXPECT_EQ(Outcome([&] { external.authKeyId(); }), VC::ExcFunctionNotAllowed);

    auto byCertificate = Read<CCioExternalAuth>("a00404020102");
    EXPECT_EQ(byCertificate.externalAuthChoice(), CCioExternalAuth::ByCertificate);
    EXPECT_EQ(Text(byCertificate.cha()), "0102");
    EXPECT_EQ(byCertificate.cioSecurityId(), -1);
    byCertificate.setAuthKeyId(Hex("82"));
    // A change from certificate to key starts with the default for a derived key.
    EXPECT_TRUE(byCertificate.derivedKey());

    CCioInternalAuth internal;
    internal.setAuthKeyId(Hex("81"));
    // The attributes of the key have a sequence of their own inside the outer one, which is where
    // the security identifier goes.
    EXPECT_EQ(Text(internal.typeAttributes()), "30053003040181");
    auto read = Read<CCioInternalAuth>(Sequence("020105" + Sequence("010100 040181" + kMore)));
    EXPECT_EQ(read.cioSecurityId(), 5);
    EXPECT_FALSE(read.derivedKey());
    EXPECT_EQ(Text(read.authKeyId()), "81");
    // Setting the default removes 010100, while the unknown elements behind the key identifier
    // stay.
    read.setDerivedKey(true);
    EXPECT_EQ(Text(read.typeAttributes()), Sequence("020105" + Sequence("040181" + kMore)));
}

} // namespace
