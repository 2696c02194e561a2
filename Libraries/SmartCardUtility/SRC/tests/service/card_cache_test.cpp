#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"

#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <vector>

using namespace test;
using VC::ByteVector;

namespace {

constexpr const char* kFile = "50154401";
constexpr const char* kMarkerFile = "0002";
constexpr const char* kRead = "00b0";

Bytes AsBytes(const ByteVector& bytes) {
    return {bytes.begin(), bytes.end()};
}

unsigned short Select(CardUnit& unit, const char* path) {
    SCU::ResponseApdu response;
    unit.SelectFileByPathFromRoot(ByteVector(path), response);
    return response.GetSw();
}

// Reads a file as long as the card says it is.
Bytes Read(CardUnit& unit, const char* path) {
    SCU::ResponseApdu response;
    unit.SelectFileByPathFromRootReplyFCI(ByteVector(path), response);
    EXPECT_EQ(response.GetSw(), 0x9000) << path;
    const unsigned short length = SCU::FCI(response.GetData()).GetFileSize();
    unit.ReadBinary(0, length, response);
    EXPECT_EQ(response.GetSw(), 0x9000) << path;
    return AsBytes(response.GetData());
}

unsigned short Write(CardUnit& unit, int offset, const ByteVector& data) {
    SCU::ResponseApdu response;
    unit.UpdateBinary(static_cast<unsigned short>(offset), data, response);
    return response.GetSw();
}

class CardCacheTest : public CardUnitTest {
protected:
    Bytes OnCard(const char* path = kFile) const { return m_card->File(path); }

    void OpenAgain() {
        m_unit.Close();
        ASSERT_EQ(OpenUnit(m_unit), 1);
        m_inserted.ClearLog();
    }

    // What a program on another machine does.
    void ChangeCard(const Bytes& content) {
        m_card->AddFile(kFile, content);
        m_card->AddFile(kMarkerFile, Bytes(32, ++m_changes));
    }

private:
    unsigned char m_changes = 0;
};

} // namespace

TEST_F(CardCacheTest, SecondProcessReadsNothingFromTheCard) {
    ASSERT_EQ(Read(m_unit, kFile), OnCard());
    m_inserted.ClearLog();
    ChildProcess other([this](const auto&) {
        CardUnit unit;
        EXPECT_EQ(OpenUnit(unit), 2);
        EXPECT_EQ(Read(unit, kFile), OnCard());
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Count(kRead), 0);
}

TEST_F(CardCacheTest, NextSessionKnowsWhatOthersHaveChanged) {
    Read(m_unit, kFile);
    OpenAgain();
    EXPECT_EQ(Read(m_unit, kFile), OnCard());
    EXPECT_EQ(Count(kRead), 1) << "only the marker";

    const Bytes longer(1000, 'l');
    ChangeCard(longer);
    OpenAgain();
    EXPECT_EQ(Read(m_unit, kFile), longer);

    Bytes other(900, 'o');
    ChangeCard(other);
    OpenAgain();
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    EXPECT_EQ(Write(m_unit, 0, ByteVector("77")), 0x9000);
    other[0] = 0x77;
    EXPECT_EQ(Read(m_unit, kFile), other) << "the new marker hides the change";
}
