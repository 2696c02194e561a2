/*
 * Checks that card paths and object identifiers are read from text, joined, compared and printed.
 * Two helpers turn text into a path and a path into text that shows all its fields, so one string
 * comparison covers them together.
 */
#include "P15ASN1Codec/Unused/path-text.h"

#include <gtest/gtest.h>

#include <string>

namespace {

P15Path Path(const char* text) {
    P15Path path;
    EXPECT_EQ(cc_format_path(text, &path), 0);
    return path;
}

// Gives value:type:index+count, so "5031:0:0+-1" is a path of type 0 with index 0 and count -1.
std::string Text(const P15Path& path) {
    return std::string(cc_print_path(&path)) + ":" + std::to_string(path.type) + ":" +
           std::to_string(path.index) + "+" + std::to_string(path.count);
}

TEST(Paths, AreMadeAndCompared) {
    EXPECT_EQ(Text(Path("i5031")), "5031:0:0+-1");
    P15Path path = Path("3F005015");
    EXPECT_EQ(Text(path), "3f005015:2:0+-1");

    const P15Path master = *cc_get_mf_path();
    EXPECT_EQ(Text(master), "3f00:2:0+0");
    EXPECT_EQ(cc_compare_path_prefix(&master, &path), 1);
    EXPECT_EQ(cc_compare_path_prefix(&path, &master), 0);
    EXPECT_EQ(cc_compare_path(&master, &path), 0);

    // The file identifier is appended to one path and the same two octets, as a path, to another;
    // both must end up equal.
    EXPECT_EQ(cc_append_file_id(&path, 0x5031), 0);
    const P15Path end = Path("i5031");
    P15Path whole = Path("3F005015");
    EXPECT_EQ(cc_append_path(&whole, &end), 0);
    EXPECT_EQ(Text(whole), "3f0050155031:2:0+0");
    EXPECT_EQ(cc_compare_path(&whole, &path), 1);

    const P15Path longest = Path("000102030405060708090A0B0C0D0E0F");
    // 16 octets and 2 more do not fit, and the refusal leaves the target unchanged.
    EXPECT_EQ(cc_concatenate_path(&whole, &longest, &end), CC_ERROR_INVALID_ARGUMENTS);
    EXPECT_EQ(Text(whole), "3f0050155031:2:0+0");
    // Six octets make 12 digits, and the terminator needs the thirteenth place.
    char text[13];
    EXPECT_EQ(cc_path_print(text, 12, &whole), CC_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(cc_path_print(text, 13, &whole), 0);
}

TEST(Identifiers, AreReadAndCompared) {
    P15Id id;
    P15Id other;
    EXPECT_EQ(cc_pkcs15_format_id("45:46", &id), 0);
    EXPECT_STREQ(cc_pkcs15_print_id(&id), "4546");
    EXPECT_EQ(cc_pkcs15_format_id("454G", &other), CC_ERROR_INVALID_ARGUMENTS);
    EXPECT_EQ(other.length, 0u);
    // Unlike cc_pkcs15_format_id, this keeps the octet 45 that it read before the bad digit, hence
    // the length 1.
    EXPECT_EQ(cc_pkcs15_hex_string_to_id("454G", &other), CC_ERROR_INVALID_ARGUMENTS);
    EXPECT_EQ(other.length, 1u);
    EXPECT_EQ(cc_pkcs15_compare_id(&id, &other), 0);
    EXPECT_EQ(cc_pkcs15_compare_id(&id, &id), 1);
}

} // namespace
