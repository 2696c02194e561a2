// The entries of directory files: keys, certificates, data objects, PINs.

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>

#include "Der.h"
#include "P15ASN1Codec/dir.h"
#include "P15ASN1Codec/owners.h"
#include "RecordText.h"

namespace {

using test::Bytes;
using test::ToHex;

// Both members take their types from the private key functions, so another pair fits only if its
// signatures are the same. That lets one loop run keys, certificates, data objects and PINs.
struct Kind {
    decltype(&cc_pkcs15_decode_prkdf_entry) decode;
    decltype(&cc_pkcs15_encode_prkdf_entry) encode;
};
const Kind kPrivateKey{cc_pkcs15_decode_prkdf_entry, cc_pkcs15_encode_prkdf_entry};
const Kind kPublicKey{cc_pkcs15_decode_pukdf_entry, cc_pkcs15_encode_pukdf_entry};
const Kind kCertificate{cc_pkcs15_decode_cdf_entry, cc_pkcs15_encode_cdf_entry};
const Kind kData{cc_pkcs15_decode_dodf_entry, cc_pkcs15_encode_dodf_entry};
const Kind kPin{cc_pkcs15_decode_aodf_entry, cc_pkcs15_encode_aodf_entry};

// --- Records as texts ----------------------------------------------------------------------------

void Tell(std::ostream& out, const KeyInfoRecord& key) {
    // Paths read as value:type:index+count. In the samples a path of two octets has type 0, a
    // longer one 2, and one wrapped in A1 3; a path without a count shows -1. So 30(04(50154401)
    // 02(10) 80(010E)) comes out as 50154401:2:16+270.
    out << "id " << Text(key.id) << " usage " << key.usage << " access " << key.accessFlags
        << " native " << key.native << " ref " << key.keyReference << " bits " << key.modulusLength
        << " path " << Text(key.path);
}

void Tell(std::ostream& out, const CertInfoRecord& certificate) {
    // A certificate is either named by a path or carried in the entry itself. With A0(30(02(01)))
    // the path stays empty and the value is 3003020101, without the A0 around it.
    out << "id " << Text(certificate.id) << " authority " << certificate.authority << " path "
        << Text(certificate.path) << " value "
        << ToHex(certificate.value.value, certificate.value.length);
}

void Tell(std::ostream& out, const DataObjectInfoRecord& data) {
    out << "name '" << data.applicationName << "' oid";
    // Parts are read up to the first negative one, so the array needs such an end mark, and an
    // empty identifier prints nothing after "oid". The octets 2A8648 give 1 2 840: 2A is 42, or 40
    // * 1 + 2, and 86 48 is 6 * 128 + 72.
    for (const int* part = data.applicationId.value; *part >= 0; ++part)
        out << " " << *part;
    out << " path " << Text(data.path);
}

void Tell(std::ostream& out, const PinInfoRecord& pin) {
    // The pad character is widened to int because a stream would print an octet as a character; FF
    // then reads 255.
    out << "id " << Text(pin.authId) << " ref " << pin.reference << " flags " << pin.flags
        << " type " << pin.type << " length " << pin.minLength << "/" << pin.storedLength << "/"
        << pin.maxLength << " pad " << int{pin.padChar} << " path " << Text(pin.path);
    // Expected to be the same for every PIN, so they are checked here and not printed. Calling
    // Text on a PIN is therefore a test in itself.
    EXPECT_EQ(pin.triesLeft, -1);
    EXPECT_EQ(pin.magic, kPinMagic);
}

std::string Text(const cc_pkcs15_object& object) {
    std::ostringstream out;
    // Only the type is hexadecimal; without the switch back to decimal, the flags and all numbers
    // told later would change too.
    out << std::hex << object.type << std::dec << " '" << object.label << "' flags " << object.flags
        << " auth " << Text(object.authId) << " consent " << object.userConsent << "; ";
    // The class bits decide which record object.data is cast to, so data must be set and match the
    // type. Private and public keys share KeyInfoRecord and take the default branch, as would any
    // class not listed.
    switch (object.type & OBJECT_CLASS_MASK) {
    case OBJECT_CLASS_CERTIFICATE:
        Tell(out, *static_cast<CertInfoRecord*>(object.data));
        break;
    case OBJECT_CLASS_DATA:
        Tell(out, *static_cast<DataObjectInfoRecord*>(object.data));
        break;
    case OBJECT_CLASS_AUTH:
        Tell(out, *static_cast<PinInfoRecord*>(object.data));
        break;
    default:
        Tell(out, *static_cast<KeyInfoRecord*>(object.data));
    }
    return out.str();
}

// --- Entries -------------------------------------------------------------------------------------

struct EntryCase {
    const Kind& kind;
    const char* entry;
    const char* fields;
    const char* written = nullptr; // when it isn't the same
};

// The first octet of a BIT STRING counts unused bits, and bit 0 is the leftmost of the next octet.
// Usage 03(062040) has bits 2 and 9, so 4 + 512 = 516; access 03(04B0) has bits 0, 2 and 3, so 1 +
// 4 + 8 = 13. Keys that leave them out show native 1 and reference -1. Unless a row gives a fourth
// text, writing must return the very octets that were read, including elements without a field.
const EntryCase kEntries[] = {
    // With rules of access, dates, a reference to an algorithm, attributes of the subclass, and
    // information on the key, none of which has a field.
    {kPrivateKey,
     "30(30(0C('Signature') 03(06C0) 04(01) 02(01) 30(30(03(0520) 04(01))))"
     "   30(04(45) 03(062040) 01(00) 03(04B0) 02(02)"
     "      18('20260101000000Z') 80('20360101000000Z') A1(02(01)))"
     "   A0(30(30(31(30(06(550403) 0C('Ada'))))))"
     "   A1(30(30(04(3F0050154B01)) 02(0800) 02(05))))",
     "101 'Signature' flags 3 auth 01 consent 1; id 45 usage 516 access 13 native 0 ref 2 "
     "bits 2048 path 3f0050154b01:2:0+-1"},
    {kPrivateKey, "30(30() 30(04(45) 03(0520)) A1(30(30(04(4B01)) 02(0400))))",
     "101 '' flags 0 auth  consent 0; id 45 usage 4 access 0 native 1 ref -1 bits 1024 "
     "path 4b01:0:0+-1"},
    {kPrivateKey, "A2(30(0C('DSA')) 30(04(46) 03(0520) 02(00)) A1(30(30(04(4B02)))))",
     "102 'DSA' flags 0 auth  consent 0; id 46 usage 4 access 0 native 1 ref 0 bits 0 "
     "path 4b02:0:0+-1"},
    {kPrivateKey, "A2(30() 30(04() 03(0520)) A1(30(A1(30(04(4B02))))))",
     "102 '' flags 0 auth  consent 0; id  usage 4 access 0 native 1 ref -1 bits 0 "
     "path 4b02:3:0+-1"},

    {kPublicKey,
     "30(30(0C('Key') 03(0640)) 30(04(45) 03(0102) 03(0308) 02(0081))"
     "   A0(30(30())) A1(30(30(04(50154401) 02(10) 80(010E)) 02(0800) A0(05()))))",
     "201 'Key' flags 2 auth  consent 0; id 45 usage 64 access 16 native 1 ref 129 bits 2048 "
     "path 50154401:2:16+270"},
    {kPublicKey, "A2(30() 30(04(46) 03(0102)) A1(30(30(04(4402)) 02(0400))))",
     "202 '' flags 0 auth  consent 0; id 46 usage 64 access 0 native 1 ref -1 bits 0 "
     "path 4402:0:0+-1"},

    // With a credential identifier, hash and use of the certificate, and parts of its content.
    {kCertificate,
     "30(30(0C('CA')) 30(04(45) 01(FF) 30(02(03) 04(0102)) A0(30(30(06(2B0E03021A)) 03(00AABB)))"
     "                   A1(03(0780)))"
     "   A1(30(30(04(3F0050154301) 02(00) 80(0400)) 30(31(30(06(550403) 0C('Ada')))) 02(07))))",
     "401 'CA' flags 0 auth  consent 0; id 45 authority 1 path 3f0050154301:2:0+1024 value "},
    {kCertificate, "30(30() 30(04(45)) A1(30(A0(30(02(01))) 02(07))))",
     "401 '' flags 0 auth  consent 0; id 45 authority 0 path :0:0+0 value 3003020101"},

    {kData, "30(30(0C('Photo')) 30(0C('Album') 06(2A8648) 80(01)) A1(30(04(4701) 02(05) 80(0A))))",
     "500 'Photo' flags 0 auth  consent 0; name 'Album' oid 1 2 840 path 4701:0:5+10"},
    {kData, "30(30() 30() A1(30(04(4701) 02(05) 80(00))))", // nothing yet
     "500 '' flags 0 auth  consent 0; name '' oid path 4701:0:5+0"},
    {kData, "30(30() 30() A1(30(04(4701))))",
     "500 '' flags 0 auth  consent 0; name '' oid path 4701:0:0+-1"},

    {kPin,
     "30(30(0C('PIN') 03(0640)) 30(04(01) 80(01))"
     "   A1(30(03(040C10) 0A(01) 02(04) 02(08) 02(0C) 80(0081) 04(FF) 18('20260101000000Z')"
     "         30(04(3F005015)) A1(05()))))",
     "601 'PIN' flags 2 auth  consent 0; id 01 ref 129 flags 2096 type 1 length 4/8/12 pad 255 "
     "path 3f005015:2:0+-1"},
    // What isn't told is 0, and is written.
    {kPin, "30(30() 30(04(01)) A1(30(03(00) 0A(01) 02(04) 02(08))))",
     "601 '' flags 0 auth  consent 0; id 01 ref 0 flags 0 type 1 length 4/8/8 pad 0 path :0:0+0",
     "30(30() 30(04(01)) A1(30(03(00) 0A(01) 02(04) 02(08) 80(00) 04(00))))"},
    {kPin, "30(30() 30(04(01)) A1(30(03(0780) 0A(01) 02(04) 02(08) 02(08) 80(01) 04(2021))))",
     "601 '' flags 0 auth  consent 0; id 01 ref 1 flags 1 type 1 length 4/8/8 pad 32 path :0:0+0",
     "30(30() 30(04(01)) A1(30(03(0780) 0A(01) 02(04) 02(08) 80(01) 04(20))))"},
};

TEST(Entries, AreReadAndWritten) {
    for (const EntryCase& entry : kEntries) {
        SCOPED_TRACE(entry.entry);
        const Bytes octets = Der(entry.entry);
        const std::uint8_t* data = octets.data();
        std::size_t left = octets.size();
        OwnedObject object;
        // Ends the test on failure, because Text below follows object.data, which a failed read
        // leaves null.
        ASSERT_EQ(entry.kind.decode(nullptr, &object, &data, &left), 0);
        EXPECT_EQ(data, octets.data() + octets.size());
        EXPECT_EQ(left, 0u);
        EXPECT_EQ(Text(object), entry.fields);

        OwnedOctets written;
        ASSERT_EQ(entry.kind.encode(nullptr, &object, written.Out(), written.OutLength()), 0);
        // The last PIN sample comes back shorter: its longest length equals the stored 8 and is
        // dropped, and only the first octet of the padding 2021 was kept. The one before it gains
        // 80(00) and 04(00).
        EXPECT_EQ(ToHex(written.data(), written.size()),
                  ToHex(entry.written ? Der(entry.written) : octets));
        EXPECT_TRUE(IsReadByOpenSsl(written.data(), written.size()));
    }
}

TEST(Entries, OfUnknownKindsArePassedOver) {
    const std::string key = "30(30(0C('%')) 30(04(45) 03(0520)) A1(30(30(04(4B01)) 02(0400))))";
    const std::string ellipticKey = "A0(30() 30(04(47) 03(0520)) A1(30(30(04(4B03)))))";
    const std::string keyByUrl = "30(30() 30(04(48) 03(0520)) A1(30(13('http://k') 02(0400))))";
    const std::string keyWithoutUsage = "30(30() 30(04(48)) A1(30(30(04(4B01)) 02(0400))))";
    // Only the two copies of key can be returned. The others are a key found by URL instead of a
    // path, one without usage, and one under the tag A0.
    const std::string bothKeys = key + keyByUrl + ellipticKey + key + keyWithoutUsage + ellipticKey;
    const std::size_t keyLength = Der(key).size();

    // The reader stops in front of the two zero octets and reports the end without consuming them,
    // which is why 2 octets are left at last.
    const Bytes octets = Der(bothKeys + "0000");
    const std::uint8_t* data = octets.data();
    std::size_t left = octets.size();
    // Each text is what lies before the key returned in that round. The first call stops right
    // behind the first key; the second starts there and skips two entries, so skipping is done by
    // the next call and not by the one that found a key.
    for (const std::string& before : {std::string(), key + keyByUrl + ellipticKey}) {
        OwnedObject object;
        ASSERT_EQ(cc_pkcs15_decode_prkdf_entry(nullptr, &object, &data, &left), 0);
        // Covers the returned entry alone, without those skipped on the way to it.
        EXPECT_EQ(object.encodedLength, keyLength);
        EXPECT_EQ(data, octets.data() + Der(before).size() + keyLength);
        EXPECT_EQ(left, octets.size() - Der(before).size() - keyLength);
    }
    OwnedObject none;
    EXPECT_EQ(cc_pkcs15_decode_prkdf_entry(nullptr, &none, &data, &left),
              CC_ERROR_ASN1_END_OF_CONTENTS);
    EXPECT_EQ(none.data, nullptr);
    // The last two entries are passed over although no key follows them, so the position moves
    // even when the end is reported.
    EXPECT_EQ(data, octets.data() + Der(bothKeys).size());
    EXPECT_EQ(left, 2u);
}

TEST(Entries, WithAnIdentifierTooLargeArePassedOver) {
    // The first identifier has a part of 42 bits, six groups of 7, which an int of 32 bits can't
    // hold. The second has 15 parts, since its first octet alone gives two. Neither causes an
    // error; the path 4402 shows that the third entry was returned.
    const Bytes octets = Der("30(30() 30(06(69FFFFFFFFFF7F)) A1(30(04(4401))))"
                             "30(30() 30(06(0102030405060708090A0B0C0D0E)) A1(30(04(4401))))"
                             "30(30() 30(06(2A03)) A1(30(04(4402))))");
    const std::uint8_t* data = octets.data();
    std::size_t left = octets.size();
    OwnedObject object;
    ASSERT_EQ(cc_pkcs15_decode_dodf_entry(nullptr, &object, &data, &left), 0);
    EXPECT_EQ(Text(static_cast<DataObjectInfoRecord*>(object.data)->path), "4402:0:0+-1");
}

TEST(Entries, ThatAreDamagedChangeNothing) {
    // Marks both sides of the limit for a label: 256 characters are refused, while the 255 left by
    // substr(1) are read.
    const std::string longText(256, 'x');
    const std::string tail = " 30(04(45) 03(0520)) A1(30(30(04(4B01)) 02(0400))))";
    // The modulus length 0100000000 is 2^32, one more than 32 bits can hold. The PIN type
    // 0000000001 is refused although its value is 1, as it takes five octets. A lone 30 is a tag
    // without a length and counts as damage, whereas FFFF and empty input count as the end.
    const struct {
        const Kind& kind;
        Bytes entry;
        int result;
    } kCases[] = {
        {kPrivateKey, Der("30(30(0C('" + longText + "'))" + tail), CC_ERROR_BUFFER_TOO_SMALL},
        {kPrivateKey, Der("30(30(0C('" + longText.substr(1) + "'))" + tail), 0},
        {kPrivateKey, Der("30(30() 30(04(45) 03(0520)) A1(30(30(04(4B01)) 02(0100000000))))"),
         CC_ERROR_INVALID_ASN1_OBJECT},
        {kData, Der("30(30() 30(0C('" + longText + "')) A1(30(04(4701))))"),
         CC_ERROR_BUFFER_TOO_SMALL},
        {kPin, Der("30(30() 30(04(01)) A1(30(03(0100) 0A(0000000001) 02(04) 02(08))))"),
         CC_ERROR_INVALID_ASN1_OBJECT},
        {kCertificate, Der("30(30() 3005"), CC_ERROR_ASN1_OBJECT_NOT_FOUND},
        {kPin, Der("FFFF"), CC_ERROR_ASN1_END_OF_CONTENTS},
        {kPin, {}, CC_ERROR_ASN1_END_OF_CONTENTS},
        {kPin, Der("30"), CC_ERROR_ASN1_OBJECT_NOT_FOUND},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(ToHex(row.entry));
        OwnedObject object;
        // This mark shows whether a failed read touched the object. A decoder may fill in the
        // caller's object only once nothing in the entry can fail any more.
        std::strcpy(object.label, "before");
        const std::uint8_t* data = row.entry.data();
        std::size_t left = row.entry.size();
        EXPECT_EQ(row.kind.decode(nullptr, &object, &data, &left), row.result);
        if (row.result == 0)
            continue;
        EXPECT_STREQ(object.label, "before");
        EXPECT_EQ(object.data, nullptr);
        // Position and count stay put as well, so after an error the caller still stands at the
        // start of the entry that failed.
        EXPECT_EQ(data, row.entry.data());
        EXPECT_EQ(left, row.entry.size());
    }
}

// The longest PIN stays the same when the entry is written and read again.
TEST(Entries, TellTheLongestPin) {
    // A longest length in the entry wins, even over the card: 0C gives 12 although the card says
    // 6. Without one, the card's limit is taken if it isn't 0. Otherwise the length is worked out
    // from the entry: 8 stored octets of type 1 give 8, and 4 of type 0 give 8 as well.
    const struct {
        const char* lengths; // type, shortest, stored, longest
        int ofCard;
        std::size_t longest;
    } kCases[] = {
        {"0A(01) 02(04) 02(08)", 0, 8},         {"0A(00) 02(04) 02(04)", 0, 8},
        {"0A(01) 02(04) 02(00)", 0, 8},         {"0A(01) 02(04) 02(08)", 6, 6},
        {"0A(01) 02(04) 02(08) 02(0C)", 6, 12}, {"0A(00) 02(04) 02(08) 02(08)", 0, 8},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.lengths);
        cc_card card;
        card.maxPinLength = row.ofCard;
        P15CardRecord p15Card;
        p15Card.card = &card;
        Bytes octets = Der("30(30() 30(04(01)) A1(30(03(0100) " + std::string(row.lengths) + ")))");
        // The second round reads what the first one wrote, so a length that was worked out must
        // not turn into a different one when it is worked out or read again.
        for (int round = 0; round < 2; ++round) {
            const std::uint8_t* data = octets.data();
            std::size_t left = octets.size();
            OwnedObject object;
            ASSERT_EQ(cc_pkcs15_decode_aodf_entry(&p15Card, &object, &data, &left), 0);
            EXPECT_EQ(static_cast<PinInfoRecord*>(object.data)->maxLength, row.longest);
            OwnedOctets written;
            ASSERT_EQ(
                cc_pkcs15_encode_aodf_entry(nullptr, &object, written.Out(), written.OutLength()),
                0);
            // Copied because written ends with the round. This may move the octets, so data is set
            // anew at the top of the loop.
            octets.assign(written.data(), written.data() + written.size());
        }
    }
}

TEST(Entries, AreWrittenByTheirOwnKindOnly) {
    KeyInfoRecord key;
    // A plain object and not an OwnedObject, since its data will point to the local key, which
    // must not be freed.
    cc_pkcs15_object object;
    object.type = OBJECT_PRIVATE_RSA_KEY;
    OwnedOctets written;
    const auto write = [&](const Kind& kind) {
        return kind.encode(nullptr, &object, written.Out(), written.OutLength());
    };
    EXPECT_EQ(write(kPrivateKey), CC_ERROR_INVALID_ARGUMENTS); // there is no information record
    object.data = &key;
    EXPECT_EQ(write(kPrivateKey), 0);
    // A type of another kind gives a different error from a missing record, so the two cases can
    // be told apart.
    for (const Kind* kind : {&kPublicKey, &kCertificate, &kData, &kPin})
        EXPECT_EQ(write(*kind), CC_ERROR_INTERNAL);
    // The successful write had filled this, so null shows that none of its octets remain after the
    // refused calls.
    EXPECT_EQ(written.data(), nullptr);
}

} // namespace
