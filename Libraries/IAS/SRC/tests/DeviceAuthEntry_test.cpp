/*
 * Decodes and encodes single entries of a card's list for device authentication. An entry is a
 * sequence of an algorithm and a key reference, which is a number for symmetric keys and a
 * sequence of three numbers and an issuer for certificates. KeyOf and KeysOf turn a decoded entry
 * or its failure into text, so that one table can hold both.
 */
#include "IAS/SRC/Applet/DeviceAuthEntry.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using IAS::VlmDeviceAuth;
using test::Hex;
using test::Text;

// The same identifier as 2 16 840 1 101 3 4 1 2, which the last test sets in words.
const std::string kAes = "0609608648016503040102";
const std::string kRsa = "06062b2407020102";

// Takes and returns hexadecimal digits: "020101" becomes "3003020101". The single length byte is
// enough for up to 127 bytes.
std::string Sequence(const std::string& contents) {
    return "30" + Text(VC::ByteVector(static_cast<unsigned char>(contents.size() / 2), 1)) +
           contents;
}

std::string KeyOf(const std::string& entry) {
    return test::Outcome([&] {
        try {
            // Both range errors carry the same message, so the word in front tells which end was
            // exceeded.
            return std::to_string(VlmDeviceAuth(Hex(entry)).symmetricRef());
        } catch (const std::underflow_error& e) {
            return std::string("below: ") + e.what();
        } catch (const std::overflow_error& e) {
            return std::string("above: ") + e.what();
        }
    });
}

std::string KeysOf(const std::string& entry) {
    return test::Outcome([&] {
        const auto keys = VlmDeviceAuth(Hex(entry)).asymmetricRef();
        const unsigned char numbers[] = {keys.refPrivateKey, keys.refIccKey, keys.refIfdCaKey};
        return Text(VC::ByteVectorBase(numbers, 3)) + " " + Text(keys.certAuth);
    });
}

TEST(DeviceAuthEntry, ReadsSymmetricKeys) {
    // A reference has to fit into one byte. 00ff is 255, while 0100 is 256 and ff is -1, as
    // integers are signed. Five bytes already fail in decoding, before the range is checked.
    const struct {
        std::string keyReference;
        std::string result;
    } cases[] = {
        {"020101", "1"},
        {"020200ff", "255"},
        {"02020100", "above: scu::numeric_cast failed"},
        {"0201ff", "below: scu::numeric_cast failed"},
        {"02050100000000", VC::ExcBERDataOverflow},
        {Sequence("020101"), VC::ExcFormatDecodingError},
        {"", VC::ExcBERMandatoryDataMissing},
    };
    for (const auto& [keyReference, result] : cases)
        EXPECT_EQ(KeyOf(Sequence(kAes + keyReference)), result) << keyReference;
    EXPECT_EQ(KeyOf(kAes), VC::ExcFormatDecodingError);
}

TEST(DeviceAuthEntry, ReadsKeysOfCertificates) {
    // The issuer may have the tag 04 or 80. A constructed string, 24, or another type of string,
    // 0c, is refused.
    const struct {
        std::string keyReference;
        std::string result;
    } cases[] = {
        {Sequence("02010102010202010304081122334455667788"), "010203 1122334455667788"},
        {Sequence("02010102010202010380021122"), "010203 1122"},
        {Sequence("020101020102020103240404021122"), VC::ExcFormatDecodingError},
        {Sequence("0201010201020201030c021122"), VC::ExcFormatDecodingError},
        {Sequence("020101020102020103"), VC::ExcBERMandatoryDataMissing},
        {"020101", VC::ExcFormatDecodingError},
    };
    for (const auto& [keyReference, result] : cases)
        EXPECT_EQ(KeysOf(Sequence(kRsa + keyReference)), result) << keyReference;
}

TEST(DeviceAuthEntry, WritesWhatItReads) {
    const std::string symmetric = Sequence(kAes + "020200c8");
    const std::string asymmetric =
        Sequence(kRsa + Sequence("02010102010202010304081122334455667788"));
    for (const std::string& entry : {symmetric, asymmetric})
        EXPECT_EQ(Text(VlmDeviceAuth(Hex(entry)).encode()), entry);

    // An empty entry can't be encoded, and neither can one that has an algorithm but no key
    // reference.
    VlmDeviceAuth entry;
    EXPECT_EQ(entry.algorithm(), "");
    EXPECT_NE(test::FailureOf([&] { entry.encode(); }), "");
    entry.setAlgorithm("2 16 840 1 101 3 4 1 2");
    EXPECT_EQ(test::FailureOf([&] { entry.encode(); }), VC::ExcBERMandatoryDataMissing);
    // 200 is c8, whose top bit would make it negative, hence the 00 in front.
    entry.setSymmetricRef(200);
    EXPECT_EQ(Text(entry.encode()), symmetric);
    // The same object changes from one kind to the other, and nothing of the reference 200 may be
    // left in the result.
    entry.setAlgorithm("1 3 36 7 2 1 2");
    entry.setAsymmetricRef({1, 2, 3, Hex("1122334455667788")});
    EXPECT_EQ(Text(entry.encode()), asymmetric);
}

} // namespace
