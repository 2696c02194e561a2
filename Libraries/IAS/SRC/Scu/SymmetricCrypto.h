// Keys of the block ciphers that IAS cards use, and the paddings of the data.
#pragma once

#include "IAS/SRC/Scu/MaskedKey.h"

namespace IASSCU {

// One key, kept masked between its operations.
//
// All failures are VC::CardFrameworkExceptions and leave the key usable. Without a key, and for a
// mode or padding that doesn't exist, the text is "An unknown error occurred.".
class CSymmetricKey {
public:
    enum CipherMode : int { Ecb = 0, Cbc = 1 };
    enum Padding : int {
        NoPadding = 0,      // whole blocks only
        PkcsPadding = 1,    // n bytes of value n
        Iso9797Padding = 2, // a byte 80, then zeros
    };

    CSymmetricKey() = default;
    CSymmetricKey(const CSymmetricKey&) = delete;
    CSymmetricKey& operator=(const CSymmetricKey&) = delete;
    virtual ~CSymmetricKey() = default;

    virtual int BlockLength() const = 0;
    int KeySize() const { return m_key.Size(); } // in bytes; 0 before SetKey
    // Throws "An unknown error occurred." for a wrong length; the old key stays then.
    void SetKey(const VC::ByteVector& key);

    // The initial vector has the length of a block, and is zeros where it is left out; Ecb uses
    // none.
    VC::ByteVector Encrypt(const VC::ByteVector& data, CipherMode mode, Padding padding,
                           const VC::ByteVector& iv) const;
    VC::ByteVector Encrypt(const VC::ByteVector& data, CipherMode mode, Padding padding) const;
    VC::ByteVector Decrypt(const VC::ByteVector& data, CipherMode mode, Padding padding,
                           const VC::ByteVector& iv) const;
    VC::ByteVector Decrypt(const VC::ByteVector& data, CipherMode mode, Padding padding) const;

protected:
    VC::ByteVector Key() const; // throws without one

private:
    // In place; 0 on success.
    virtual int Cipher(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
                       bool encrypt) const = 0;
    void Run(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv, bool encrypt) const;

    CMaskedKey m_key;
};

// DES with 8 bytes, triple DES with 16 (the first half is also the third key) or 24.
class CDESKey : public CSymmetricKey {
public:
    int BlockLength() const override { return 8; }
    // A random key with odd parity and without weak parts.
    static VC::ByteVector GenerateKey(unsigned long n);

private:
    int Cipher(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
               bool encrypt) const override;
};

// AES with 16, 24 or 32 bytes.
class CAESKey : public CSymmetricKey {
public:
    using CSymmetricKey::Encrypt;

    int BlockLength() const override { return 16; }
    // The CMAC of the data, followed by zeros up to the length of the key: what card keys are
    // derived with.
    VC::ByteVector Encrypt(const VC::ByteVector& data) const;
    static VC::ByteVector GenerateKey(unsigned long n);

private:
    int Cipher(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
               bool encrypt) const override;
};

VC::ByteVector AddPadding(const VC::ByteVector& data, CSymmetricKey::Padding padding,
                          int blockLength);
// Throws "Encrypted data not valid." when the padding isn't there.
VC::ByteVector StripPadding(const VC::ByteVector& data, CSymmetricKey::Padding padding,
                            int blockLength);

} // namespace IASSCU
