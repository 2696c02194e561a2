// Elliptic-curve keys in software: signatures, key agreement and the point arithmetic of card
// protocols.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "CoreLib/ByteVector.h"
#include "CoreLib/Digest.h"

struct ec_key_st;

namespace VC {

// Curves by the text form of their object identifier, as CEcCrypto::SetParameters takes it.
inline constexpr char OID_brainpoolP192r1[] = "1 3 36 3 3 2 8 1 1 3";
inline constexpr char OID_brainpoolP192t1[] = "1 3 36 3 3 2 8 1 1 4";
inline constexpr char OID_brainpoolP224r1[] = "1 3 36 3 3 2 8 1 1 5";
inline constexpr char OID_brainpoolP224t1[] = "1 3 36 3 3 2 8 1 1 6";
inline constexpr char OID_brainpoolP256r1[] = "1 3 36 3 3 2 8 1 1 7";
inline constexpr char OID_brainpoolP256t1[] = "1 3 36 3 3 2 8 1 1 8";
inline constexpr char OID_brainpoolP320r1[] = "1 3 36 3 3 2 8 1 1 9";
inline constexpr char OID_brainpoolP320t1[] = "1 3 36 3 3 2 8 1 1 10";
inline constexpr char OID_brainpoolP384r1[] = "1 3 36 3 3 2 8 1 1 11";
inline constexpr char OID_brainpoolP384t1[] = "1 3 36 3 3 2 8 1 1 12";
inline constexpr char OID_brainpoolP512r1[] = "1 3 36 3 3 2 8 1 1 13";
inline constexpr char OID_brainpoolP512t1[] = "1 3 36 3 3 2 8 1 1 14";
inline constexpr char OID_FRP256v1[] = "1 2 250 1 223 101 256 1";

// What structures with keys and curves in them are marked with.
inline constexpr char OID_ecPublicKey[] = "1 2 840 10045 2 1";
inline constexpr char OID_primeField[] = "1 2 840 10045 1 1";

// One key, public, private or both, on one curve. Select a curve first, then make or set the key;
// selecting a curve drops the key.
//
// Numbers and coordinates are unsigned big-endian bytes. Results are padded with leading zeros to
// the length of a field element unless stated otherwise; inputs may have any length. Points that
// aren't on the curve are refused, so inputs may come straight from a card.
//
// Failures are CardFrameworkExceptions and leave the key as it was: ExcFunctionNotAllowed when the
// curve or the part of the key that an operation needs isn't there, ExcFail unless stated
// otherwise. An object needs a lock of its owner when threads share it.
class CEcCrypto {
public:
    enum Field : int { Prime = 0, Binary = 1 };
    using Point = std::pair<ByteVector, ByteVector>; // x, y

    CEcCrypto();
    virtual ~CEcCrypto();
    CEcCrypto(const CEcCrypto&) = delete;
    CEcCrypto& operator=(const CEcCrypto&) = delete;

    // Mixes the bytes into the random generator, which doesn't depend on them.
    void AddSeed(const ByteVector& seed);

    // ---- Curve ----

    // Selects a curve by OpenSSL's name for it or by its OID, the arcs separated by blanks or dots.
    // Throws ExcIllegalParameter for an unknown one.
    void SetParameters(const std::string& name);
    // Selects a curve by its numbers. Throws ExcIllegalParameter for an unknown field, an empty
    // number, a cofactor of 0, and sizes no real curve has.
    void SetParameters(Field field, const ByteVector& p, const ByteVector& a, const ByteVector& b,
                       const ByteVector& generatorX, const ByteVector& generatorY,
                       const ByteVector& order, unsigned long cofactor);
    // Names the curve whose numbers will follow: a known one is computed faster. Nothing else
    // changes, and a wrong name does no harm.
    void SetNid(const std::string& name);

    void GetParameters(ByteVector& p, ByteVector& a, ByteVector& b, ByteVector& generatorX,
                       ByteVector& generatorY, ByteVector& order, unsigned long& cofactor) const;
    Field GetField() const;
    // The name the curve was selected by, with blanks for dots; empty when selected by its numbers.
    std::string GetName() const;
    int GetFieldSize() const; // in bits; 0 without a curve
    int GetOrderSize() const; // in bits

    // ---- Key ----

    void GenerateKey();
    void SetPublicKey(const ByteVector& x, const ByteVector& y);
    void SetPublicKey(const ByteVector& x, int yBit); // from the compressed form; yBit is 0 or 1
    // Without computePublic the public key stays as it is.
    void SetPrivateKey(const ByteVector& scalar, bool computePublic);
    void GetPublicKey(ByteVector& x, ByteVector& y) const;
    ByteVector GetPrivateKey() const;
    // Takes curve and key from a PKCS#12 file, and its certificate in DER, empty when it has none.
    // Throws ExcIllegalParameter for empty data.
    void LoadP12(const ByteVector& p12, const std::string& password, ByteVector& certificate);

    // ---- ECDSA ----

    // The signature is in DER, or r and s, each as long as the order.
    ByteVector Sign(const ByteVector& hash) const;
    void Sign(const ByteVector& hash, ByteVector& r, ByteVector& s) const;
    // A malformed signature is just not valid, and without a public key none is.
    bool Verify(const ByteVector& hash, const ByteVector& signature) const;
    bool Verify(const ByteVector& hash, const ByteVector& r, const ByteVector& s) const;

    // ---- Key agreement and points ----

    // This private key times the other's public key, whose curve must be the same: the first bytes
    // of x, at most length, or the whole point without leading zeros.
    ByteVector ComputeKey(const CEcCrypto& other, int length) const;
    Point ComputeKey(const CEcCrypto& other) const;

    // Results have no leading zeros. The point at infinity can't be expressed and is a failure.
    Point Add(const Point& a, const Point& b) const;
    Point Multiply(const ByteVector& scalar, const Point& point) const;

    // Key derivation from a shared secret: KDF1 and KDF2 of ISO/IEC 18033-2, and Kdf3, which hashes
    // the counter before the secret. Throw ExcIllegalParameter for a negative length, and what
    // CDigest throws for the algorithm.
    static ByteVector Kdf1(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm);
    static ByteVector Kdf2(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm);
    static ByteVector Kdf3(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm);

private:
    struct ReleaseKey {
        void operator()(ec_key_st* key) const;
    };

    std::unique_ptr<ec_key_st, ReleaseKey> m_key; // null until a curve is selected
    int m_nid = 0;                                // OpenSSL's number of the curve named last
    std::string m_name;
};

} // namespace VC
