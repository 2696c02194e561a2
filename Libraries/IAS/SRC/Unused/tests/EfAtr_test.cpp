#include "IAS/SRC/Unused/EfAtr.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

namespace {

using IAS::CEfAtr;
using test::FailureOf;
using VC::ByteVector;

TEST(EfAtrTest, FindsObjectsByTag) {
    CEfAtr file;
    file.load(ByteVector("4703010203 0000 460105"));
    EXPECT_EQ(file.getBerTlv(0x47), ByteVector("010203"));
    EXPECT_TRUE(file.getBerTlv(0x48).empty());
    EXPECT_EQ(FailureOf([&] { file.setBerTlv(0x46, ByteVector("01")); }), VC::ExcIllegalParameter);
    file.setBerTlv(0x7F66, ByteVector("0202"));
    EXPECT_EQ(FailureOf([&] { file.load(ByteVector("46010547")); }), VC::ExcFormatDecodingError);
    EXPECT_EQ(ByteVector(file), ByteVector("4703010203 460105 7F66020202"));

    file.load(ByteVector("460105460106"));
    EXPECT_EQ(FailureOf([&] { file.getBerTlv(0x46); }), VC::ExcFormatNotSupported);
}

} // namespace
