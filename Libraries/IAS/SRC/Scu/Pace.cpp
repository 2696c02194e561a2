/*
 * Does the terminal's arithmetic for PACE, the password-based key agreement of identity documents.
 * Object identifiers and parameter numbers from the card are looked up in tables, and kdf turns
 * secrets into keys. The two mapping methods replace the generator of the curve object they are
 * given by one that depends on the nonce, so the key agreement that follows must use that same
 * object. Only setMacKey and mac share state, and must be called in this order.
 */
#include "IAS/SRC/Scu/Pace.h"

#include "CoreLib/Digest.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Scu/CMac.h"
#include "IAS/SRC/Scu/Mac9797.h"
#include "IAS/SRC/Scu/OpenSsl.h"

#include <algorithm>
#include <iterator>

namespace SCU {

namespace {

using IASSCU::CSymmetricKey;
using VC::ByteVector;
using VC::CEcCrypto;
using VC::Require;

// Rows with NoCipher name just the mapping and the kind of key agreement. Their cipher can't be
// passed on to keySize, kdf or setMacKey, which throw for it.
constexpr struct {
    const char* oid;
    CPace::Mapping mapping;
    CPace::AsymCipher asymCipher;
    CPace::SymCipher symCipher;
} kProtocols[] = {
    {"0 4 0 127 0 7 2 2 4 1", CPace::GenericMapping, CPace::Dh, CPace::NoCipher},
    {"0 4 0 127 0 7 2 2 4 1 1", CPace::GenericMapping, CPace::Dh, CPace::TripleDes},
    {"0 4 0 127 0 7 2 2 4 1 2", CPace::GenericMapping, CPace::Dh, CPace::Aes128},
    {"0 4 0 127 0 7 2 2 4 1 3", CPace::GenericMapping, CPace::Dh, CPace::Aes192},
    {"0 4 0 127 0 7 2 2 4 1 4", CPace::GenericMapping, CPace::Dh, CPace::Aes256},
    {"0 4 0 127 0 7 2 2 4 2", CPace::GenericMapping, CPace::Ecdh, CPace::NoCipher},
    {"0 4 0 127 0 7 2 2 4 2 1", CPace::GenericMapping, CPace::Ecdh, CPace::TripleDes},
    {"0 4 0 127 0 7 2 2 4 2 2", CPace::GenericMapping, CPace::Ecdh, CPace::Aes128},
    {"0 4 0 127 0 7 2 2 4 2 3", CPace::GenericMapping, CPace::Ecdh, CPace::Aes192},
    {"0 4 0 127 0 7 2 2 4 2 4", CPace::GenericMapping, CPace::Ecdh, CPace::Aes256},
    {"0 4 0 127 0 7 2 2 4 3", CPace::IntegratedMapping, CPace::Dh, CPace::NoCipher},
    {"0 4 0 127 0 7 2 2 4 3 1", CPace::IntegratedMapping, CPace::Dh, CPace::TripleDes},
    {"0 4 0 127 0 7 2 2 4 3 2", CPace::IntegratedMapping, CPace::Dh, CPace::Aes128},
    {"0 4 0 127 0 7 2 2 4 3 3", CPace::IntegratedMapping, CPace::Dh, CPace::Aes192},
    {"0 4 0 127 0 7 2 2 4 3 4", CPace::IntegratedMapping, CPace::Dh, CPace::Aes256},
    {"0 4 0 127 0 7 2 2 4 4", CPace::IntegratedMapping, CPace::Ecdh, CPace::NoCipher},
    {"0 4 0 127 0 7 2 2 4 4 1", CPace::IntegratedMapping, CPace::Ecdh, CPace::TripleDes},
    {"0 4 0 127 0 7 2 2 4 4 2", CPace::IntegratedMapping, CPace::Ecdh, CPace::Aes128},
    {"0 4 0 127 0 7 2 2 4 4 3", CPace::IntegratedMapping, CPace::Ecdh, CPace::Aes192},
    {"0 4 0 127 0 7 2 2 4 4 4", CPace::IntegratedMapping, CPace::Ecdh, CPace::Aes256},
};

constexpr int kFirstCurve = 8; // the numbers before it are groups without curves
// The position gives the number, so the order must stay: 12 is the fifth entry, NIST P-256, and 18
// the last, P-521.
constexpr const char* kCurves[] = {
    "1 2 840 10045 3 1 1",   VC::OID_brainpoolP192r1, "1 3 132 0 33",
    VC::OID_brainpoolP224r1, "1 2 840 10045 3 1 7",   VC::OID_brainpoolP256r1,
    VC::OID_brainpoolP320r1, "1 3 132 0 34",          VC::OID_brainpoolP384r1,
    VC::OID_brainpoolP512r1, "1 3 132 0 35"};

// How a cipher makes a nonce into a field element for integrated mapping.
struct Expansion {
    int keySize;
    const char* nextKey; // the constants that are enciphered
    const char* output;
};

// Card and terminal must encipher the same constants, or they arrive at different generators.
constexpr char kNextKey128[] = "A668892A7C41E3CA739F40B057D85904";
constexpr char kOutput128[] = "A4E136AC725F738B01C1F60217C188AD";
constexpr char kNextKey256[] = "D463D65234124EF7897054986DCA0A174E28DF758CBAA03F240616414D5A1676";
constexpr char kOutput256[] = "54BD7255F0AAF831BEC3423FCF39D69B6CBF066677D0FAAE5AADD99DF8E53517";

// Triple DES shares the row of AES-128, as both have keys of 16 bytes. keySize and kdf take their
// sizes from here too.
Expansion ExpansionOf(CPace::SymCipher cipher) {
    switch (cipher) {
    case CPace::TripleDes:
    case CPace::Aes128:
        return {16, kNextKey128, kOutput128};
    case CPace::Aes192:
        return {24, kNextKey256, kOutput256};
    case CPace::Aes256:
        return {32, kNextKey256, kOutput256};
    default:
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    }
}

ByteVector Encipher(CPace::SymCipher cipher, const ByteVector& key, const ByteVector& data) {
    IASSCU::CDESKey des;
    IASSCU::CAESKey aes;
    CSymmetricKey& itsKey = cipher == CPace::TripleDes ? static_cast<CSymmetricKey&>(des) : aes;
    itsKey.SetKey(key);
    return itsKey.Encrypt(data, CSymmetricKey::Cbc, CSymmetricKey::NoPadding);
}

// Pseudo-random bytes, 64 bits more than the field has, so that the remainder is evenly spread.
ByteVector Expand(CPace::SymCipher cipher, const ByteVector& nonce, const ByteVector& terminalNonce,
                  int fieldBits) {
    const Expansion expansion = ExpansionOf(cipher);
    // The terminal's nonce serves as the first key, so it must have exactly that size.
    Require(terminalNonce.size() == expansion.keySize, VC::ExcIllegalParameter);
    const ByteVector nextKey(expansion.nextKey);
    const ByteVector output(expansion.output);
    const int roundBits = 8 * output.size();
    ByteVector key = Encipher(cipher, terminalNonce, nonce);
    ByteVector bytes;
    // A field of 256 bits needs 320: three rounds of 128 bits with AES-128, or two of 256 with
    // AES-256.
    for (int bits = 0; bits < fieldBits + 64; bits += roundBits) {
        // For AES-192 the enciphered block has 32 bytes, of which the first 24 make the key.
        key = key.substr(0, expansion.keySize);
        // The output comes from the key of this round, so it must be taken before the next line
        // replaces that key.
        bytes += Encipher(cipher, key, output);
        key = Encipher(cipher, key, nextKey);
    }
    return bytes;
}

// Numbers modulo a prime.
class PrimeField {
public:
    using Number = IASSCU::Number;

    explicit PrimeField(const ByteVector& p)
        : m_context(BN_CTX_new()), m_size(p.size()), m_p(ToNumber(p)) {
        Require(m_context != nullptr);
    }

    int Bits() const { return BN_num_bits(m_p.get()); }
    const BIGNUM* Prime() const { return m_p.get(); }

    // Brings a number of any length into the range from 0 to p - 1.
    Number Element(const ByteVector& bytes) const {
        const Number number = ToNumber(bytes);
        return Result(BN_nnmod, number.get(), m_p.get(), m_context.get());
    }
    // Keeps leading zeros, so that coordinates are as long as p.
    ByteVector Bytes(const Number& a) const {
        ByteVector bytes = ByteVector::Zeros(m_size);
        Require(BN_bn2binpad(a.get(), bytes.begin(), m_size) == m_size);
        return bytes;
    }

    Number Sum(const Number& a, const Number& b) const {
        return Result(BN_mod_add, a.get(), b.get(), m_p.get(), m_context.get());
    }
    Number Negative(const Number& a) const {
        const Number zero = ToNumber(ByteVector());
        return Result(BN_mod_sub, zero.get(), a.get(), m_p.get(), m_context.get());
    }
    Number Product(const Number& a, const Number& b) const {
        return Result(BN_mod_mul, a.get(), b.get(), m_p.get(), m_context.get());
    }
    Number Power(const Number& a, const Number& exponent) const {
        return Result(BN_mod_exp, a.get(), exponent.get(), m_p.get(), m_context.get());
    }
    // Throws for zero.
    Number Inverse(const Number& a) const {
        Number result = ToNumber(ByteVector());
        // BN_mod_inverse returns a pointer and not 1, so it can't go through Result.
        Require(BN_mod_inverse(result.get(), a.get(), m_p.get(), m_context.get()) != nullptr);
        return result;
    }

private:
    // Unlike ByteVector2BN this accepts zero, which is a proper field element. No bytes give zero
    // as well, which is how the results start.
    static Number ToNumber(const ByteVector& bytes) {
        Number number(BN_bin2bn(bytes.begin(), bytes.size(), nullptr));
        Require(number != nullptr);
        return number;
    }
    // Fits the OpenSSL functions that take the result first and return 1 for success.
    template <typename Operation, typename... Operands>
    static Number Result(Operation operation, Operands... operands) {
        Number result = ToNumber(ByteVector());
        Require(operation(result.get(), operands...) == 1);
        return result;
    }

    IASSCU::NumberContext m_context;
    int m_size;
    Number m_p;
};

// A copy of the curve's numbers, so that the generator can be replaced while the curve object
// still computes with the old one.
struct Curve {
    explicit Curve(const CEcCrypto& curve) : field(curve.GetField()) {
        curve.GetParameters(p, a, b, generator.first, generator.second, order, cofactor);
    }

    // OpenSSL computes with a curve of its own as if that had its usual generator. One without a
    // name is made from the numbers alone.
    void SetTo(CEcCrypto& curve) const {
        curve.SetNid("");
        curve.SetParameters(field, p, a, b, generator.first, generator.second, order, cofactor);
    }

    CEcCrypto::Field field;
    ByteVector p;
    ByteVector a;
    ByteVector b;
    CEcCrypto::Point generator;
    ByteVector order;
    unsigned long cofactor = 0;
};

// The point that belongs to a field element t: one of two candidates is always on the curve.
CEcCrypto::Point EncodePoint(const PrimeField& f, const Curve& curve, const ByteVector& element) {
    using Number = PrimeField::Number;
    const Number t = f.Element(element);
    const Number a = f.Element(curve.a);
    const Number b = f.Element(curve.b);
    const Number one = f.Element(ByteVector(1, 1));

    const Number tSquared = f.Product(t, t);
    const Number alpha = f.Negative(tSquared);
    const Number sum = f.Sum(alpha, f.Product(alpha, alpha));
    // Computes -b / a * (1 + 1 / (alpha + alpha^2)). It throws where there is no inverse: for a
    // curve with a = 0, and for t = 0, 1 or p - 1, which make the sum zero.
    const Number x2 = f.Product(f.Product(f.Negative(b), f.Inverse(a)), f.Sum(one, f.Inverse(sum)));
    const Number x3 = f.Product(alpha, x2);
    const Number h2 = f.Sum(f.Product(f.Sum(f.Product(x2, x2), a), x2), b);
    // The curve equation gives -u^2 / h2 at x3. As -1 is no square for such p, exactly one of the
    // two values is a square when they aren't zero.
    const Number u = f.Product(f.Product(tSquared, t), h2);

    // p - 1 - (p + 1) / 4, which is 3 * ((p + 1) / 4) - 2 as p is 3 modulo 4.
    const Number exponent(BN_dup(f.Prime()));
    // For p = 7: 8 shifted by two is 2, times 3 is 6, less 2 is 4.
    Require(exponent && BN_add_word(exponent.get(), 1) == 1 &&
            BN_rshift(exponent.get(), exponent.get(), 2) == 1 &&
            BN_mul_word(exponent.get(), 3) == 1 && BN_sub_word(exponent.get(), 2) == 1);
    const Number root = f.Power(h2, exponent);
    // If h2 is a square, root is the inverse of its square root, and the product is 1. With p = 7
    // and h2 = 2, root is 2^4 = 2, and 2 * 2 * 2 = 1; y is then 2 * 2 = 4, whose square is 2
    // again. Otherwise the same root times u gives y for x3, without a second power.
    if (BN_is_one(f.Product(f.Product(root, root), h2).get()))
        return {f.Bytes(x2), f.Bytes(f.Product(root, h2))};
    return {f.Bytes(x3), f.Bytes(f.Product(root, u))};
}

} // namespace

CPace::CPace() = default;
CPace::~CPace() = default;

bool CPace::getPaceParam(const std::string& oid, Mapping& mapping, AsymCipher& asymCipher,
                         SymCipher& symCipher) {
    const auto* protocol = std::find_if(std::begin(kProtocols), std::end(kProtocols),
                                        [&](const auto& p) { return oid == p.oid; });
    // The three results keep their old values for an unknown identifier.
    if (protocol == std::end(kProtocols))
        return false;
    mapping = protocol->mapping;
    asymCipher = protocol->asymCipher;
    symCipher = protocol->symCipher;
    return true;
}

std::string CPace::getEcOid(int parameterId) {
    const int last = kFirstCurve + static_cast<int>(std::size(kCurves)) - 1;
    // Numbers outside the table give an empty string, among them those of groups without curves.
    return parameterId >= kFirstCurve && parameterId <= last ? kCurves[parameterId - kFirstCurve]
                                                             : "";
}

int CPace::keySize(SymCipher cipher) {
    return ExpansionOf(cipher).keySize;
}

ByteVector CPace::kdf(SymCipher cipher, const ByteVector& secret, int use) {
    const int size = keySize(cipher);
    ByteVector input = ByteVector::WithRoom(secret.size() + 4);
    input += secret;
    // The cast chooses the Append that writes four bytes, the counter behind the secret.
    input.Append(static_cast<unsigned long>(use));
    // SHA-1 gives 20 bytes, enough for keys of 16; those of 24 and 32 need SHA-256. The rest is
    // cut off.
    const VC::CDigest digest(size == 16 ? VC::CDigest::SHA1 : VC::CDigest::SHA256, input);
    return ByteVector(digest).substr(0, size);
}

void CPace::doEcdhGenericMapping(CEcCrypto& curve, const ByteVector& nonce,
                                 const std::pair<ByteVector, ByteVector>& sharedPoint) {
    Curve mapped(curve);
    // The new generator is nonce * G + shared point. Both steps need the curve as it was, so it is
    // changed only afterwards, and a failure before that leaves it alone.
    mapped.generator = curve.Add(curve.Multiply(nonce, mapped.generator), sharedPoint);
    mapped.SetTo(curve);
}

void CPace::doEcdhIntegratedMapping(CEcCrypto& curve, SymCipher cipher, const ByteVector& nonce,
                                    const ByteVector& terminalNonce) {
    const IASSCU::OpenSslCall call;
    Curve mapped(curve);
    const PrimeField field(mapped.p);
    const ByteVector element = Expand(cipher, nonce, terminalNonce, field.Bits());
    // EncodePoint takes its root by a formula that holds just for these primes, so this must be
    // checked before. The last byte is enough, as 256 is a multiple of 4. P-224 ends in 01 and is
    // refused.
    Require(mapped.p[mapped.p.size() - 1] % 4 == 3, VC::ExcIllegalParameter);
    mapped.generator = EncodePoint(field, mapped, element);
    // The encoded point can lie outside the subgroup of the generator; multiplying by the cofactor
    // brings it in. With a cofactor of 1 there is nothing to do.
    if (mapped.cofactor > 1) {
        ByteVector cofactor;
        cofactor.Append(mapped.cofactor >> 32);
        cofactor.Append(mapped.cofactor);
        mapped.generator = curve.Multiply(cofactor, mapped.generator);
    }
    mapped.SetTo(curve);
}

void CPace::setMacKey(SymCipher cipher, const ByteVector& key) {
    // Relies on the order of the enumeration, with TripleDes first and Aes256 last among the
    // ciphers.
    Require(cipher >= TripleDes && cipher <= Aes256);
    if (cipher == TripleDes) {
        auto retailMac = std::make_unique<IASSCU::CMac9797>();
        retailMac->setKey(key);
        // The key is complete before it is stored, so one that is refused leaves the old key in
        // use. The other kind is dropped because mac looks for the retail MAC first and would go
        // on using it.
        m_retailMac = std::move(retailMac);
        m_aesKey.reset();
        return;
    }
    auto aesKey = std::make_unique<IASSCU::CAESKey>();
    aesKey->SetKey(key);
    m_aesKey = std::move(aesKey);
    m_retailMac.reset();
}

ByteVector CPace::mac(const ByteVector& data) const {
    constexpr int kMacSize = 8;
    if (m_retailMac)
        return m_retailMac->mac(ByteVector::Zeros(kMacSize), data);
    Require(m_aesKey != nullptr);
    // A CMAC with AES has 16 bytes, of which PACE sends the first 8. The retail MAC above has 8
    // from the start.
    return IASSCU::CMac(*m_aesKey, data).substr(0, kMacSize);
}

} // namespace SCU
