// Where applications keep their card information.
#include "IAS/SRC/CardInformation/DiscretionaryDO.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using IAS::CCiaPath;
using IAS::CCioDiscretionaryDO;
using test::Hex;
using test::Outcome;
using test::Text;

// Gives the text of the new encoding or, when decoding or encoding fails, the text of the failure.
// So one column of expectations serves both.
std::string Rewritten(const std::string& der) {
    return Outcome([&] { return Text(CCioDiscretionaryDO(Hex(der)).encode()); });
}

TEST(DiscretionaryDOTest, AreReadAndWritten) {
    const struct {
        const char* der;
        // Null means that the same bytes come back. Otherwise this is the changed encoding or the
        // failure: tag 73 is written as 30, the object with 61 moves before the one with 62, and
        // bytes behind the outer object are dropped.
        const char* written = nullptr;
    } cases[] = {
        {"3000"},
        {"300f300604043f0050314f05a000000001"},
        {"3006a00404025032"},
        {"7306a00404025032", "3006a00404025032"},
        {"300406022a03"},
        {"301f4f0101301a3018 0c01610302064030020400020105 06022a03800102810103"},
        {"30174f01013012 30070c016230020400 30070c016130020400",
         "30174f0101301230070c01613002040030070c016230020400"},
        {"3007040101 30020400", "3000"},
        {"30046f020500", VC::ExcFormatDecodingError},
        {"30044f020500 0500", "30044f020500"},
        {"300e4f01013009 300704016130020400", VC::ExcBERMandatoryDataMissing},
        {"30124f0101300d 300b3002040080050101010101", VC::ExcBERDataOverflow},
        {"0400", VC::ExcFormatDecodingError},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Rewritten(c.der), c.written != nullptr ? c.written : Text(Hex(c.der))) << c.der;
}

TEST(DiscretionaryDOTest, ArePutTogether) {
    CCioDiscretionaryDO application;
    EXPECT_EQ(Text(application.encode()), "3000");
    // The path alone is written, as 3006 0404 3f005031. With 4f05 and the five bytes of the AID
    // that makes 8 + 7 = 15 bytes, hence 300f.
    application.setOdfPath(CCiaPath(VC::ByteVector(), Hex("3f005031")));
    application.setAid(Hex("a000000001"));
    EXPECT_EQ(Text(application.encode()), "300f300604043f0050314f05a000000001");
    const CCioDiscretionaryDO read(application.encode());
    EXPECT_EQ(Text(read.odfPath().efidOrPath()), "3f005031");
    EXPECT_TRUE(read.ciaInfoPath().isNull());
    EXPECT_EQ(Text(read.aid()), "a000000001");

    // The setter takes an element without content; it is encode that refuses it.
    application.setSecurityFileOrObject(std::vector<CCioDiscretionaryDO::SecurityFileOrObject>(1));
    EXPECT_EQ(Outcome([&] { application.encode(); }), VC::ExcBEREmptyOctet);
    // The empty element has to go, or encode could fail because of it and not because of the
    // provider.
    application.setSecurityFileOrObject({});
    application.setProviderId("1.2.3");
    EXPECT_EQ(Outcome([&] { application.encode(); }), VC::ExcBERIllegalObjectIdentifier);
}

} // namespace
