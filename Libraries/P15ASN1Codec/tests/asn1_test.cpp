#include "P15ASN1Codec/asn1.h"

#include <gtest/gtest.h>
#include <openssl/asn1.h>
#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/x509.h>

#include <climits>
#include <cstring>

#include "P15ASN1Codec/owners.h"
#include "TestSupport.h"

namespace {

using test::Bytes;
using test::FromHex;
using test::ToHex;

template <class Value, void (*Free)(Value*)>
using Owned = std::unique_ptr<Value, CodecDeleter<Free>>;

constexpr std::uint32_t kFirst = asn::ASN1_CONTEXT | 0;
constexpr std::uint32_t kSecond = asn::ASN1_CONTEXT | 1;

// What the encoder wrote, or the number of its error.
std::string Encoded(const AsnTemplateEntry* entries) {
    OwnedOctets out;
    const int result = cc_asn1_encode(nullptr, entries, out.Out(), out.OutLength());
    return result == 0 ? ToHex(out.data(), out.size()) : std::to_string(result);
}

std::string Encoded(std::uint32_t type, std::uint32_t tag, const void* parm, std::size_t length = 0,
                    std::uint32_t flags = 0) {
    const AsnTemplateEntry entries[] = {
        {"value", type, tag, flags | asn::ASN1_PRESENT, const_cast<void*>(parm), &length}, {}};
    return Encoded(entries);
}

int Decode(AsnTemplateEntry* entries, const std::string& hex, std::size_t* left = nullptr) {
    const Bytes der = FromHex(hex);
    return cc_asn1_decode(nullptr, entries, der.data(), der.size(), nullptr, left);
}

int Decode(std::uint32_t type, std::uint32_t tag, const std::string& hex, void* parm,
           std::size_t* length = nullptr, std::uint32_t flags = 0) {
    AsnTemplateEntry entries[] = {{"value", type, tag, flags, parm, length}, {}};
    return Decode(entries, hex);
}

template <class Value>
std::string WrittenByOpenSsl(const Value* value, int (*write)(const Value*, unsigned char**)) {
    unsigned char* out = nullptr;
    const int length = write(value, &out);
    const std::string hex = ToHex(out, static_cast<std::size_t>(length));
    OPENSSL_free(out);
    return hex;
}

// --- Values --------------------------------------------------------------------------------------

TEST(Asn1, IntegersAreThoseOfOpenSsl) {
    const Owned<ASN1_INTEGER, ASN1_INTEGER_free> peer(ASN1_INTEGER_new());
    for (const int value : {0, 1, 127, 128, 255, 256, 0x7FFF, 0x8000, 0x800000, INT_MAX}) {
        ASN1_INTEGER_set(peer.get(), value);
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_INTEGER);
        EXPECT_EQ(Encoded(asn::ASN1_INTEGER, 2, &value), hex);
        int read = -1;
        EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, hex, &read), 0);
        EXPECT_EQ(read, value);
    }
}

TEST(Asn1, NegativeIntegersHaveFourOctets) {
    for (const auto& [value, hex] : {std::pair(-1, "0204ffffffff"), {INT_MIN, "020480000000"}}) {
        EXPECT_EQ(Encoded(asn::ASN1_INTEGER, 2, &value), hex);
        int read = 0;
        EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, hex, &read), 0);
        EXPECT_EQ(read, value);
    }
    int read = 0;
    EXPECT_EQ(Decode(asn::ASN1_INTEGER, 2, "0201ff", &read), 0);
    EXPECT_EQ(read, 255) << "cards write unsigned numbers";
}

TEST(Asn1, BitFieldsAreThoseOfOpenSsl) {
    for (const unsigned value : {0u, 1u, 6u, 0x80u, 0x100u, 0x12345u, 0x80000000u, 0xFFFFFFFFu}) {
        const Owned<ASN1_BIT_STRING, ASN1_BIT_STRING_free> peer(ASN1_BIT_STRING_new());
        for (int bit = 0; bit < 32; ++bit)
            ASN1_BIT_STRING_set_bit(peer.get(), bit, value >> bit & 1);
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_BIT_STRING);
        EXPECT_EQ(Encoded(asn::ASN1_BIT_FIELD, 3, &value, sizeof value), hex);
        unsigned read = 7;
        std::size_t size = sizeof read;
        EXPECT_EQ(Decode(asn::ASN1_BIT_FIELD, 3, hex, &read, &size), 0);
        EXPECT_EQ(read, value);
    }
}

TEST(Asn1, ObjectIdentifiersAreThoseOfOpenSsl) {
    for (const char* text :
         {"1.2", "0.9.2342.19200300.100.1.1", "1.3.0.0.1", "1.2.840.113549.1.1.11", "2.5.4.3",
          "2.39.1", "2.40.1", "2.47.1", "2.48", "2.999.0", "2.16.840.2147483647.128.127",
          "1.2.3.4.5.6.7.8.9.10.11.12.13.14"}) {
        SCOPED_TRACE(text);
        const Owned<ASN1_OBJECT, ASN1_OBJECT_free> peer(OBJ_txt2obj(text, 1));
        const std::string hex = WrittenByOpenSsl(peer.get(), i2d_ASN1_OBJECT);
        ObjectIdRecord id;
        EXPECT_EQ(cc_format_oid(&id, text), 0);
        EXPECT_EQ(Encoded(asn::ASN1_OBJECT, 6, &id), hex);
        ObjectIdRecord read;
        EXPECT_EQ(Decode(asn::ASN1_OBJECT, 6, hex, &read), 0);
        EXPECT_TRUE(cc_compare_oid(&read, &id));
    }
}

TEST(Asn1, RefusesObjectIdentifiers) {
    for (const auto& [text, error] :
         {std::pair("1", CC_ERROR_INVALID_ARGUMENTS),
          {"1.40", CC_ERROR_INVALID_ARGUMENTS},
          {"3.1", CC_ERROR_INVALID_ARGUMENTS},
          {"1.2.3.4.5.6.7.8.9.10.11.12.13.14.15", CC_ERROR_INVALID_ASN1_OBJECT}}) {
        ObjectIdRecord id;
        EXPECT_EQ(cc_format_oid(&id, text), 0);
        EXPECT_EQ(Encoded(asn::ASN1_OBJECT, 6, &id), std::to_string(error)) << text;
    }
    for (const auto& [hex, error] :
         {std::pair("0600", CC_ERROR_INVALID_ARGUMENTS),
          {"060e2a030405060708090a0b0c0d0e0f", CC_ERROR_INVALID_ASN1_OBJECT}, // 15 components
          {"06022a86", CC_ERROR_INVALID_ASN1_OBJECT},                         // ends within one
          {"06062a8880808000", CC_ERROR_INVALID_ASN1_OBJECT}}) {              // 2^31
        ObjectIdRecord id;
        EXPECT_EQ(Decode(asn::ASN1_OBJECT, 6, hex, &id), error) << hex;
    }
}

TEST(Asn1, BitStringsAreTurnedRoundOrNot) {
    const struct {
        std::uint32_t type;
        const char* der;
        const char* octets;
        std::size_t bits;
        const char* written;
    } cases[] = {
        {asn::ASN1_BIT_STRING, "03030681ff", "8103", 10, "03030681c0"},
        {asn::ASN1_BIT_STRING, "03030001a0", "8005", 16, "03030001a0"},
        {asn::ASN1_BIT_STRING, "030100", "", 0, "030100"},
        {asn::ASN1_BIT_STRING_NI, "03030001a0", "01a0", 16, "03030001a0"},
        {asn::ASN1_BIT_STRING_NI, "03030681c0", "81c0", 10, "-1408"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.der);
        std::uint8_t* octets = nullptr;
        std::size_t bits = 0;
        ASSERT_EQ(Decode(row.type, 3, row.der, &octets, &bits, asn::ASN1_ALLOC), 0);
        EXPECT_EQ(bits, row.bits);
        EXPECT_EQ(ToHex(octets, (bits + 7) / 8), row.octets);
        EXPECT_EQ(Encoded(row.type, 3, octets, bits), row.written);
        std::free(octets);
    }
}

} // namespace
