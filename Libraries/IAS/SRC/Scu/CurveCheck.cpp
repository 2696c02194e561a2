#include "IAS/SRC/Scu/CurveCheck.h"

#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Scu/OpenSsl.h"

namespace IASSCU {

namespace {

bool IsPrime(const Number& number, const NumberContext& context) {
    return BN_check_prime(number.get(), context.get(), nullptr) == 1;
}

// Whether pairings carry the curve's logarithms over to a field where they are easy.
bool HasSmallEmbeddingDegree(const Number& p, const Number& order, const NumberContext& context) {
    constexpr int kHighestWeakDegree = 100;
    const Number power(BN_new());
    Require(power && BN_one(power.get()) == 1);
    for (int degree = 1; degree <= kHighestWeakDegree; ++degree) {
        Require(BN_mod_mul(power.get(), power.get(), p.get(), order.get(), context.get()) == 1);
        if (BN_is_one(power.get()))
            return true;
    }
    return false;
}

} // namespace

// The conditions are those of SEC 1, 3.1.1.2. That the order is the generator's, and the curve not
// singular, the curve object has checked.
bool IsStrongCurve(const VC::CEcCrypto& curve) {
    constexpr int kLeastBits = 192; // of the standardized curves
    if (curve.GetField() != VC::CEcCrypto::Prime || curve.GetOrderSize() < kLeastBits)
        return false;
    VC::ByteVector p;
    VC::ByteVector order;
    VC::ByteVector other;
    unsigned long cofactor = 0;
    curve.GetParameters(p, other, other, other, other, order, cofactor);

    const OpenSslCall call;
    const NumberContext context(BN_CTX_new());
    Require(context != nullptr);
    const Number prime = ByteVector2BN(p);
    const Number itsOrder = ByteVector2BN(order);
    return IsPrime(prime, context) && IsPrime(itsOrder, context) &&
           BN_cmp(prime.get(), itsOrder.get()) != 0 &&
           !HasSmallEmbeddingDegree(prime, itsOrder, context);
}

} // namespace IASSCU
