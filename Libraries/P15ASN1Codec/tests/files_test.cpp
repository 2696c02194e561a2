// The files that describe a card: EF.DIR, the object directory, TokenInfo, free space.

#include <gtest/gtest.h>

#include <cstring>

#include "Der.h"
#include "P15ASN1Codec/dir.h"
#include "P15ASN1Codec/owners.h"
#include "RecordText.h"

namespace {

using test::Bytes;
using test::ToHex;

std::string Hex(const OwnedOctets& octets) {
    EXPECT_TRUE(octets.size() == 0 || IsReadByOpenSsl(octets.data(), octets.size()));
    return ToHex(octets.data(), octets.size());
}

TEST(HexText, IsReadAndWritten) {
    const struct {
        const char* text;
        std::size_t room;
        int result;
        const char* octets;
    } kCases[] = {
        {"3F:00", 4, 0, "3f00"},
        {"3f0050155031", 6, 0, "3f0050155031"},
        {"1:2:AB", 4, 0, "0102ab"},
        {"", 4, 0, ""},
        {"3G", 4, CC_ERROR_INVALID_ARGUMENTS, ""},
        {"3F 00", 4, CC_ERROR_INVALID_ARGUMENTS, "3f"},
        {"3F0050", 2, CC_ERROR_BUFFER_TOO_SMALL, "3f00"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.text);
        Bytes octets(row.room);
        std::size_t length = octets.size();
        EXPECT_EQ(cc_hex_to_bin(row.text, octets.data(), &length), row.result);
        EXPECT_EQ(ToHex(octets.data(), length), row.octets);
    }

    const std::uint8_t octets[] = {0x3F, 0x00};
    char text[6];
    EXPECT_EQ(cc_bin_to_hex(octets, 2, text, 6, ':'), 0);
    EXPECT_STREQ(text, "3f:00");
    EXPECT_EQ(cc_bin_to_hex(octets, 2, text, 5, ':'), CC_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(cc_bin_to_hex(octets, 2, text, 5, 0), 0);
    EXPECT_STREQ(text, "3f00");
}

// --- EF.DIR --------------------------------------------------------------------------------------

using OwnedApplications = OwnedRecord<cc_card, cc_free_apps>;

int ReadApplication(cc_card& card, const Bytes& octets) {
    const std::uint8_t* data = octets.data();
    std::size_t left = octets.size();
    return cc_pkcs15_parse_dir_record(&card, &data, &left, -1);
}

const std::string kAid = "A0000000 63 'PKCS-15'";
const std::string kBelgianAid = "A0000001 77 'PKCS-15'";
const std::string kLongestAid = "A0000000 63 'PKCS-15' 01020304";

TEST(Applications, AreReadAndWritten) {
    const struct {
        std::string record;
        const char* label;
        const char* knownLabel;
        const char* path;
        const char* ddo;
    } kCases[] = {
        {"61(4F(" + kAid + "))", nullptr, "PKCS #15", "a000000063504b43532d3135:1:0+0", ""},
        {"61(4F(" + kBelgianAid + ") 50('eID') 51(3F005015) 73(06(2A03)) 5F50('http://a'))", "eID",
         "Belgian eID", "3f005015:2:0+0", "06022a03"},
        {"61(4F(" + kLongestAid + ") 53(01) 73(06(2A03)))", nullptr, nullptr, ":0:0+0", ""},
    };
    const auto text = [](const char* value) { return std::string(value ? value : "(none)"); };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.record);
        OwnedApplications card;
        card.applicationCount = -1;
        const Bytes octets = Der(row.record);
        ASSERT_EQ(ReadApplication(card, octets), 0);
        ASSERT_EQ(card.applicationCount, 1);
        const AppRecord& application = *card.applications[0];
        EXPECT_EQ(text(application.label), text(row.label));
        EXPECT_EQ(text(application.knownLabel), text(row.knownLabel));
        EXPECT_EQ(Text(application.path), row.path);
        EXPECT_EQ(ToHex(application.ddo.value, application.ddo.length), row.ddo);

        OwnedOctets written;
        ASSERT_EQ(
            cc_pkcs15_encode_dir_record(nullptr, &application, written.Out(), written.OutLength()),
            0);
        EXPECT_EQ(Hex(written), ToHex(octets));
    }
}

TEST(Applications, AreReadUpToThePadding) {
    // An identifier without an application hides none.
    const Bytes octets = Der("4F(A0) 61(4F(" + kAid + ")) 61(4F(" + kBelgianAid + ")) 0000");
    const std::uint8_t* data = octets.data();
    std::size_t left = octets.size();
    OwnedApplications card;
    EXPECT_EQ(cc_pkcs15_parse_dir_record(&card, &data, &left, 1), 0);
    EXPECT_EQ(cc_find_pkcs15_app(&card), card.applications[0]);
    EXPECT_EQ(cc_pkcs15_parse_dir_record(&card, &data, &left, 2), 0);
    EXPECT_EQ(cc_find_pkcs15_app(&card), card.applications[1]);
    EXPECT_EQ(card.applications[1]->recordNumber, 2);
    EXPECT_EQ(cc_pkcs15_parse_dir_record(&card, &data, &left, 3), CC_ERROR_ASN1_END_OF_CONTENTS);
    EXPECT_EQ(left, 2u);
    EXPECT_EQ(card.applicationCount, 2);

    const Bytes aid = Der(kAid);
    EXPECT_EQ(cc_find_app_by_aid(&card, aid.data(), aid.size()), card.applications[0]);
    EXPECT_EQ(cc_find_app_by_aid(&card, aid.data(), aid.size() - 1), nullptr);
}

TEST(Applications, ThatCannotBeListedChangeNothing) {
    const std::string tooLong(128, 'x');
    const std::pair<std::string, int> kCases[] = {
        {"61(50('eID'))", CC_ERROR_ASN1_END_OF_CONTENTS},
        {"614F", CC_ERROR_ASN1_OBJECT_NOT_FOUND},
        {"61(4F(" + kLongestAid + "05))", CC_ERROR_INVALID_ASN1_OBJECT},
        {"61(4F(" + kAid + ") 51(" + kLongestAid + "05))", CC_ERROR_INVALID_ASN1_OBJECT},
        {"61(4F(" + kAid + ") 50('" + tooLong + "') 73(05()))", CC_ERROR_BUFFER_TOO_SMALL},
    };
    OwnedApplications card;
    for (const auto& [record, result] : kCases)
        EXPECT_EQ(ReadApplication(card, Der(record)), result) << record;
    EXPECT_EQ(card.applicationCount, 0);

    const Bytes record = Der("61(4F(" + kAid + "))");
    for (int i = 0; i < kMaxApplications; ++i)
        EXPECT_EQ(ReadApplication(card, record), 0);
    EXPECT_EQ(ReadApplication(card, record), CC_ERROR_ASN1_END_OF_CONTENTS);
    EXPECT_EQ(card.applicationCount, kMaxApplications);
}

// --- Object directory and free space -------------------------------------------------------------

TEST(ObjectDirectory, IsReadAndWritten) {
    const struct {
        std::string odf;
        int result;
        const char* files;
        const char* written; // null: the same
    } kCases[] = {
        {"A0(30(04(4400))) A8(30(04(4401)))", 0, "0=4400:0:0+-1 8=4401:0:0+-1 ", nullptr},
        {"A1(30(04(3F0050154402) 02(00) 80(0080))) A2(30(04(4403))) A4(30(04(4404)))"
         "A5(30(04(4405))) A6(30(04(4406))) A7(30(04(4407)))",
         0,
         "1=3f0050154402:2:0+128 2=4403:0:0+-1 4=4404:0:0+-1 5=4405:0:0+-1 6=4406:0:0+-1 "
         "7=4407:0:0+-1 ",
         nullptr},
        // Secret keys, and keys that stand in the directory itself, hide nothing.
        {"A3(30(04(4400))) A0(A0(30())) A8(30(04(4401))) FFFF", 0, "8=4401:0:0+-1 ",
         "A8(30(04(4401)))"},
        {"A8(30(04(4401))) FF", 0, "8=4401:0:0+-1 ", "A8(30(04(4401)))"},
        {"A8(30(04(4401))) A0063004", CC_ERROR_ASN1_OBJECT_NOT_FOUND, "8=4401:0:0+-1 ",
         "A8(30(04(4401)))"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.odf);
        OwnedP15Card card;
        const Bytes octets = Der(row.odf);
        EXPECT_EQ(cc_pkcs15_parse_odf(octets.data(), octets.size(), &card), row.result);
        std::string files;
        for (const DfRecord* df = card.dfList; df; df = df->next)
            files += std::to_string(df->type) + "=" + Text(df->path) + " ";
        EXPECT_EQ(files, row.files);

        OwnedOctets written;
        ASSERT_EQ(cc_pkcs15_encode_odf(nullptr, &card, written.Out(), written.OutLength()), 0);
        EXPECT_EQ(Hex(written), ToHex(row.written ? Der(row.written) : octets));
    }
    OwnedP15Card empty;
    OwnedOctets written;
    EXPECT_EQ(cc_pkcs15_encode_odf(nullptr, &empty, written.Out(), written.OutLength()),
              CC_ERROR_REQUESTED_OBJECT_NOT_FOUND);
}

TEST(UnusedSpace, IsReadAndWritten) {
    const struct {
        std::string file;
        int result;
        const char* records;
        std::string written;
    } kCases[] = {
        {"30(30(04(3F0050005040) 02(00) 80(0200))) 30(30(04(5041) 02(10) 80(08)) 04(01) 02(03)) "
         "FFFF",
         0, "3f0050005040:2:0+512//0 5041:0:16+8/01/3 ",
         "30(30(04(3F0050005040) 02(00) 80(0200))) 30(30(04(5041) 02(10) 80(08)) 04(01) 02(03))"},
        // Free keys need no path; a record that frees nothing is left out.
        {"30(30(04()) 02(03)) 30(30(04(5040))) 30(30(04(5040) 02(00) 80(00)) 04())", 0,
         ":2:0+-1//3 ", "30(30(04()) 02(03))"},
        {"30(30(04(3F00)))", 0, "", "30(30(04(3F00)))"},
        {"", 0, "", "30(30(04(3F00)))"},
        {"30(30(04(5040)) 02(03)) 30(02(03))", CC_ERROR_ASN1_OBJECT_NOT_FOUND, "5040:0:0+-1//3 ",
         "30(30(04(5040)) 02(03))"},
    };
    OwnedP15Card card;
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.file);
        const Bytes octets = Der(row.file);
        EXPECT_EQ(cc_pkcs15_parse_unusedspace(octets.data(), octets.size(), &card), row.result);
        EXPECT_EQ(card.unusedSpaceRead, row.result == 0);
        std::string records;
        for (const UnusedSpaceRecord* space = card.unusedSpaceList; space; space = space->next)
            records += Text(space->path) + "/" + Text(space->authId) + "/" +
                       std::to_string(space->keyReference) + " ";
        EXPECT_EQ(records, row.records);

        OwnedOctets written;
        ASSERT_EQ(cc_pkcs15_encode_unusedspace(nullptr, &card, written.Out(), written.OutLength()),
                  0);
        EXPECT_EQ(Hex(written), ToHex(Der(row.written)));
    }
    P15Path withoutRange;
    withoutRange.count = -1;
    EXPECT_EQ(cc_pkcs15_add_unusedspace(&card, &withoutRange, nullptr, 0),
              CC_ERROR_INVALID_ARGUMENTS);
}

// --- TokenInfo -----------------------------------------------------------------------------------

std::string Text(const TokenInfoRecord& info) {
    std::string text = std::to_string(info.version) + " flags " + std::to_string(info.flags);
    for (const char* part : {info.serialNumber, info.manufacturerId, info.label, info.lastUpdate,
                             info.preferredLanguage})
        text += std::string("|") + (part ? part : "");
    return text;
}

int Read(TokenInfoRecord& info, const std::string& file) {
    const Bytes octets = Der(file);
    return cc_pkcs15_parse_tokeninfo(nullptr, &info, octets.data(), octets.size());
}

std::string Written(TokenInfoRecord& info) {
    OwnedOctets written;
    const int result =
        cc_pkcs15_encode_tokeninfo(nullptr, &info, written.Out(), written.OutLength());
    return result == 0 ? Hex(written) : std::to_string(result);
}

TEST(TokenInfo, IsReadAndWritten) {
    const struct {
        const char* file;
        const char* fields;
    } kCases[] = {
        {"30(02(00) 04(01020A) 0C('Maker') 80('Card') 03(0520)"
         "   30(30(02(01) 06(2A03) 04(3F00)))"               // security environments
         "   A1(80(01)) A2(30(02(01) 02(01) 05() 03(0640)))" // records, algorithms
         "   83('Issuer') 84('Holder') 85('20260101000000Z') 13('en-GB') A6(0C('x')))",
         "1 flags 4|01020A|Maker|Card|20260101000000Z|en"},
        {"30(02(00) 04(01020A) 03(0640))", "1 flags 2|01020A|(unknown)|(unknown)||"},
        // A date in the other form isn't understood, but kept with what follows.
        {"30(02(01) 04() 0C('M') 80('L') 03(00) A5(18('20260101000000Z')) 13('en'))",
         "2 flags 0||M|L||"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.file);
        OwnedTokenInfo info;
        ASSERT_EQ(Read(info, row.file), 0);
        EXPECT_EQ(Text(info), row.fields);
        EXPECT_EQ(Written(info), ToHex(Der(row.file)));
    }
}

TEST(TokenInfo, ThatIsDamagedChangesNothing) {
    const std::string longText(256, 'x');
    const std::pair<std::string, int> kCases[] = {
        {"30(02(00) 04(01))", CC_ERROR_ASN1_OBJECT_NOT_FOUND},
        {"30(02(00) 04(01) 80('" + longText + "') 03(00))", CC_ERROR_BUFFER_TOO_SMALL},
        {"30(02(7FFFFFFF) 04(01) 03(00))", CC_ERROR_INVALID_ASN1_OBJECT},
    };
    OwnedTokenInfo info;
    ASSERT_EQ(Read(info, "30(02(00) 04(01) 0C('M') 80('L') 03(00) 30())"), 0);
    const std::string before = Written(info);
    for (const auto& [file, result] : kCases)
        EXPECT_EQ(Read(info, file), result) << file;
    EXPECT_EQ(Written(info), before);

    // Another card's TokenInfo replaces all but the names.
    ASSERT_EQ(Read(info, "30(02(01) 04(02) 0C('N') 80('K') 03(0780))"), 0);
    EXPECT_EQ(Written(info), ToHex(Der("30(02(01) 04(02) 0C('M') 80('L') 03(0780))")));
}

TEST(TokenInfo, NeedsAReadableSerialNumber) {
    const std::pair<std::string, int> kCases[] = {
        {std::string(258, '0'), CC_ERROR_BUFFER_TOO_SMALL},
        {std::string(257, '0'), CC_ERROR_INVALID_ARGUMENTS},
        {"number", CC_ERROR_INVALID_ARGUMENTS},
    };
    for (const auto& [serialNumber, result] : kCases) {
        OwnedTokenInfo info;
        info.serialNumber = strdup(serialNumber.c_str());
        EXPECT_EQ(Written(info), std::to_string(result));
    }
}

} // namespace
