/*
 * Checks how the list of applications on a card is read from and written to its directory file.
 * The card is simulated: functions in CardOperations stand in for the hardware and reach the
 * test's own string or octets through driverData. One test writes the applications as numbered
 * records, the other reads and rewrites them as one transparent file.
 */
#include "P15ASN1Codec/Unused/dir-file.h"

#include <gtest/gtest.h>

#include "Der.h"
#include "P15ASN1Codec/owners.h"

#include <algorithm>

namespace {

using test::Bytes;
using test::ToHex;

// Joins a card record with the connection it needs. The record points into this very object, so it
// must stay where it is, and whatever driverData points to must outlive it.
struct ConnectedCard : OwnedRecord<cc_card, cc_free_apps> {
    ConnectedCard(const CardOperations& operations, void* driverData) {
        connection = &m_connection;
        m_connection.operations = operations;
        m_connection.driverData = driverData;
    }
    ~ConnectedCard() { cc_file_free(m_connection.efDir); }

private:
    CardConnection m_connection;
};

// The first record is given number 4. The other two are given 0 and take the next numbers, 5 and
// 6.
TEST(Applications, GetRecordsOfTheirOwn) {
    CardOperations operations;
    operations.select_file = [](cc_card*, const P15Path*, FileRecord** file) {
        *file = cc_file_new();
        (*file)->type = kWorkingEf;
        return 0;
    };
    // Logs each write as number and hex digits and returns the length, as a card that took all
    // octets would.
    operations.update_record = [](cc_card* card, unsigned number, const std::uint8_t* data,
                                  std::size_t length, unsigned long) {
        static_cast<std::string*>(card->connection->driverData)
            ->append(std::to_string(number) + "=" + ToHex(data, length) + " ");
        return static_cast<int>(length);
    };
    std::string written;
    ConnectedCard card(operations, &written);
    const Bytes records = Der("61(4F(01)) 61(4F(02)) 61(4F(03))");
    const std::uint8_t* data = records.data();
    std::size_t left = records.size();
    // Parsing moves data and left past the record it read, so the same two variables walk through
    // all three.
    for (const int number : {4, 0, 0})
        ASSERT_EQ(cc_pkcs15_parse_dir_record(&card, &data, &left, number), 0);
    EXPECT_EQ(cc_update_dir(&card, nullptr), 0);
    EXPECT_EQ(written, "4=61034f0101 5=61034f0102 6=61034f0103 ");
}

// In the second case the middle template has no 4F identifier, so only two of three are listed.
// Writing those two back would lose the third, so the update is refused and the file stays as it
// was.
TEST(Applications, AreOnlyReplacedWhenAllAreListed) {
    CardOperations operations;
    operations.select_file = [](cc_card* card, const P15Path*, FileRecord** file) {
        *file = cc_file_new();
        (*file)->type = kWorkingEf;
        (*file)->efStructure = kTransparentEf;
        (*file)->size = static_cast<Bytes*>(card->connection->driverData)->size();
        return 0;
    };
    operations.read_binary = [](cc_card* card, unsigned, std::uint8_t* out, std::size_t length,
                                unsigned long) {
        std::copy_n(static_cast<Bytes*>(card->connection->driverData)->data(), length, out);
        return static_cast<int>(length);
    };
    operations.update_binary = [](cc_card* card, unsigned, const std::uint8_t* data,
                                  std::size_t length, unsigned long) {
        // Replaces the whole content, so the file takes on the length of the write. The expected
        // 0000 thus shows that the update filled the file to its old size.
        static_cast<Bytes*>(card->connection->driverData)->assign(data, data + length);
        return static_cast<int>(length);
    };
    const struct {
        const char* before;
        int listed;
        int result;
        const char* after;
    } kCases[] = {
        {"61(4F(01)) 61(4F(02)) FFFF", 2, 0, "61(4F(01)) 61(4F(02)) 0000"},
        {"61(4F(01)) 61(50('x')) 61(4F(02))", 2, CC_ERROR_NOT_ALLOWED,
         "61(4F(01)) 61(50('x')) 61(4F(02))"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.before);
        Bytes file = Der(row.before);
        ConnectedCard card(operations, &file);
        card.applicationCount = -1;
        EXPECT_EQ(cc_update_dir(&card, nullptr), CC_ERROR_NOT_ALLOWED); // nothing was read yet
        EXPECT_EQ(cc_enum_apps(&card), row.listed);
        EXPECT_EQ(cc_update_dir(&card, nullptr), row.result);
        EXPECT_EQ(file, Der(row.after));
    }
}

} // namespace
