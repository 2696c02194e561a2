// Plain holders of public key values: big-endian numbers, and a curve by name.
#pragma once

#include "CoreLib/Unused/ByteBuffer.h"

#include <string>

// The values are split along the inheritance: the modulus or curve name sits in the base, the
// exponent or point in the derived class. Setters store what they get unchecked, so the parts fit
// together only if the caller takes them from one key.
class RSAKey {
public:
    virtual ~RSAKey() = default;

    ByteBuffer GetModulus() const { return m_modulus; }
    void SetModulus(const ByteBuffer& modulus) { m_modulus = modulus; }

private:
    ByteBuffer m_modulus;
};

class RSAPublicKey : public RSAKey {
public:
    ByteBuffer GetPublicExponent() const { return m_publicExponent; }
    void SetPublicExponent(const ByteBuffer& exponent) { m_publicExponent = exponent; }

private:
    ByteBuffer m_publicExponent;
};

class ECKey {
public:
    virtual ~ECKey() = default;

    // The object identifier with blanks, such as "1 2 840 10045 3 1 7".
    std::string GetCurveName() const { return m_curveName; }
    void SetCurveName(const std::string& name) { m_curveName = name; }

private:
    std::string m_curveName;
};

class ECPublicKey : public ECKey {
public:
    ByteBuffer GetQx() const { return m_qx; }
    void SetQx(const ByteBuffer& x) { m_qx = x; }
    ByteBuffer GetQy() const { return m_qy; }
    void SetQy(const ByteBuffer& y) { m_qy = y; }

private:
    // X509Certificate pads both to the field's size, so they are equally long: 32 bytes each on a
    // 256-bit curve.
    ByteBuffer m_qx;
    ByteBuffer m_qy;
};
