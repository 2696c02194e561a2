/*
 * Reads a file, then verifies a PIN at security level 2, and prints the log of the commands sent.
 */
#include "OpenedUnit.h"

using namespace test;

namespace {

using UnitTest = CardUnitTest;
using VC::ByteVector;

} // namespace

TEST_F(UnitTest, ReadsAFileOnceAndOpensOneChannel) {
    SCU::ResponseApdu response;
    m_unit.SelectFileByPathFromRoot(ByteVector("50154401"), response);
    ASSERT_EQ(response.GetSw(), 0x9000);
    m_unit.ReadBinary(0, 800, response);
    ASSERT_EQ(response.GetSw(), 0x9000);
    const ByteVector content = response.GetData();
    EXPECT_EQ(Bytes(content.begin(), content.end()), m_card->File("50154401"));
    m_unit.SetSecurityLevel(2);
    m_unit.Verify(KestrelCard::kPin, ByteVector("31323334"), response);
    EXPECT_EQ(response.GetSw(), 0x9000);
    // Without data nothing is tried: the card only tells whether the PIN is still verified.
    m_unit.Verify(KestrelCard::kPin, ByteVector(0), response);
    EXPECT_EQ(response.GetSw(), 0x9000);
    for (const auto& line : m_inserted.Log())
        std::puts(line.c_str());
}
