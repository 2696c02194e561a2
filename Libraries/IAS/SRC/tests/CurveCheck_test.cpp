/*
 * Gives IsStrongCurve curves that it must take and curves that it must refuse. Known ones are set
 * by name or object identifier, the two weak ones by their full parameters, since their weakness
 * lies in how the order relates to the field.
 */
#include "IAS/SRC/Scu/CurveCheck.h"

#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Scu/Pace.h"

#include <gtest/gtest.h>

namespace {

using IASSCU::IsStrongCurve;
using VC::ByteVector;
using VC::CEcCrypto;

TEST(CurveCheckTest, TakesWhatIsStandardized) {
    // Among the numbers that PACE gives its standardized parameters, 8 to 18 are the elliptic
    // curves.
    for (int number = 8; number <= 18; ++number) {
        SCOPED_TRACE(number);
        CEcCrypto curve;
        curve.SetParameters(SCU::CPace::getEcOid(number));
        EXPECT_TRUE(IsStrongCurve(curve));
    }
}

TEST(CurveCheckTest, RefusesSmallAndBinaryCurves) {
    // The first two are too short. The third is longer than some that are taken, but lies over a
    // binary field.
    for (const char* name : {"secp160r1", "secp112r1", "sect283k1"}) {
        SCOPED_TRACE(name);
        CEcCrypto curve;
        curve.SetParameters(name);
        EXPECT_FALSE(IsStrongCurve(curve));
    }
}

// Long enough, but with logarithms that can be computed.
TEST(CurveCheckTest, RefusesCurvesOfWeakKinds) {
    const struct {
        const char* name;
        const char* p;
        const char* a;
        const char* b;
        const char* x;
        const char* y;
        // The first curve's order equals p. Four times the second one's is p + 1: AB times 4 ends
        // in AC.
        const char* order;
        unsigned long cofactor;
    } cases[] = {
        {"anomalous: as many points as the field has elements",
         "3A6CBD6DFC84F18116320AEB7087C57BED43893F87AF86615B",
         "377F83F863489D36B3B7D8FA3E3F6D39665D99A54FF7F31000",
         "387941CA410763FA29E0944AA4578AA4E8AA3ED8B7DFCED5C9", "03",
         "178004B313A14EE44878F5197F62E019C7E9E807DC81C6F6AC",
         "3A6CBD6DFC84F18116320AEB7087C57BED43893F87AF86615B", 1},
        {"supersingular: y^2 = x^3 + x", "03C6C3047F7B2E4738DD6F23EEF2F7970265059360E67DDA36AB",
         "01", "00", "039E0E3567F13971F24F5EB9A3D0A673D72BE1D798119815EB51",
         "0348E668BAD88863A31E8368B1F265AC2CE12892AB8CB9785254",
         "F1B0C11FDECB91CE375BC8FBBCBDE5C0994164D8399F768DAB", 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CEcCrypto curve;
        curve.SetParameters(CEcCrypto::Prime, ByteVector(c.p), ByteVector(c.a), ByteVector(c.b),
                            ByteVector(c.x), ByteVector(c.y), ByteVector(c.order), c.cofactor);
        // The orders have 198 and 200 bits, so the refusal can't be due to their size.
        EXPECT_GE(curve.GetOrderSize(), 192);
        EXPECT_FALSE(IsStrongCurve(curve));
    }
}

} // namespace
