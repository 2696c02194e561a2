/*
 * Enciphers and deciphers with DES, triple DES and AES behind one interface. The base class checks
 * keys, pads, and runs the blocks in place; the derived classes only supply the call for their
 * cipher and make keys. Enciphering pads first, and deciphering strips the padding last, so the
 * ciphers see whole blocks only. A key must be set before either.
 */
#include "IAS/SRC/Scu/SymmetricCrypto.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "IAS/SRC/Scu/Random.h"

#include <algorithm>

namespace IASSCU {

namespace {

constexpr unsigned char kMark = 0x80;

using VC::Require;

// Both ciphers have three sizes of keys, 8 bytes apart; the smallest is that of a block.
bool IsKeySize(unsigned long size, unsigned long blockLength) {
    // Blocks of 8 bytes allow keys of 8, 16 and 24 bytes, blocks of 16 allow 16, 24 and 32.
    return size % 8 == 0 && size >= blockLength && size <= blockLength + 16;
}

// FIPS PUB 74: weak and semi-weak keys.
bool IsWeakDESKey(const unsigned char* key) {
    // These are written with odd parity in each byte, so a weak key with other parity bits isn't
    // found.
    static constexpr unsigned long weakDESKeys[] = {
        0x0101010101010101, 0xFEFEFEFEFEFEFEFE, 0x1F1F1F1F0E0E0E0E, 0xE0E0E0E0F1F1F1F1,
        0x01FE01FE01FE01FE, 0xFE01FE01FE01FE01, 0x1FE01FE00EF10EF1, 0xE01FE01FF10EF10E,
        0x01E001E001F101F1, 0xE001E001F101F101, 0x1FFE1FFE0EFE0EFE, 0xFE1FFE1FFE0EFE0E,
        0x011F011F010E010E, 0x1F011F010E010E01, 0xE0FEE0FEF1FEF1FE, 0xFEE0FEE0FEF1FEF1};
    unsigned long number = 0;
    for (int i = 0; i < 8; ++i)
        number = number << 8 | key[i];
    return std::find(std::begin(weakDESKeys), std::end(weakDESKeys), number) !=
           std::end(weakDESKeys);
}

// Tests each 8 bytes as a DES key of its own; the size must be a multiple of 8.
bool HasWeakPart(const VC::ByteVector& key) {
    for (int i = 0; i < key.size(); i += 8)
        if (IsWeakDESKey(key.begin() + i))
            return true;
    return false;
}

// Adds at least one byte: with blocks of 8, a length of 5 becomes 8, and 8 becomes 16.
int PaddedLength(int length, int blockLength) {
    return (length / blockLength + 1) * blockLength;
}

// How many bytes at the end are padding; 0 when it isn't a valid one.
int PkcsPaddingLength(const VC::ByteVector& data, int blockLength) {
    const int n = data[data.size() - 1];
    const auto isN = [n](unsigned char byte) { return byte == n; };
    // The limit is tested first, which keeps the range within the last block. An n of 0 leaves an
    // empty range that passes, but the result is 0 all the same and means invalid.
    return n <= blockLength && std::all_of(data.end() - n, data.end(), isN) ? n : 0;
}

int Iso9797PaddingLength(const VC::ByteVector& data, int blockLength) {
    // Walks back over the zeros to the mark: 80 00 00 at the end gives 3. It stops after one
    // block, so a last block of zeros alone ends on a byte that isn't the mark and gives 0.
    int n = 1;
    while (n < blockLength && data[data.size() - n] == 0)
        ++n;
    return data[data.size() - n] == kMark ? n : 0;
}

} // namespace

// With blocks of 8, 5 bytes get 03 03 03 or 80 00 00. Data that already fills its blocks gets one
// more, since otherwise its own last bytes could be taken for padding when it is stripped.
VC::ByteVector AddPadding(const VC::ByteVector& data, CSymmetricKey::Padding padding,
                          int blockLength) {
    const int length = PaddedLength(data.size(), blockLength);
    VC::ByteVector padded = VC::ByteVector::WithRoom(length);
    padded += data;
    switch (padding) {
    case CSymmetricKey::NoPadding:
        Require(data.size() % blockLength == 0, VC::ExcWrongDataLength);
        return padded;
    case CSymmetricKey::PkcsPadding:
        padded.resize(length, static_cast<unsigned char>(length - data.size()));
        return padded;
    case CSymmetricKey::Iso9797Padding:
        padded.Append(kMark);
        padded.resize(length, 0);
        return padded;
    }
    throw VC::CardFrameworkException(VC::ExcFail);
}

VC::ByteVector StripPadding(const VC::ByteVector& data, CSymmetricKey::Padding padding,
                            int blockLength) {
    if (padding == CSymmetricKey::NoPadding)
        return data;
    Require(padding == CSymmetricKey::PkcsPadding || padding == CSymmetricKey::Iso9797Padding,
            VC::ExcFail);
    // Both functions below look at the last bytes without a test of their own, so there must be a
    // whole block.
    Require(data.size() >= blockLength, VC::ExcEncryptedDataInvalid);
    const int length = padding == CSymmetricKey::PkcsPadding
                           ? PkcsPaddingLength(data, blockLength)
                           : Iso9797PaddingLength(data, blockLength);
    Require(length > 0, VC::ExcEncryptedDataInvalid);
    return VC::ByteVectorBase(data.begin(), data.size() - length);
}

void CSymmetricKey::SetKey(const VC::ByteVector& key) {
    // Refuses an empty key too, which lets Key take a size of 0 to mean that none is set. A
    // refused key leaves the old one in place.
    Require(IsKeySize(key.size(), BlockLength()), VC::ExcFail);
    m_key.Set(key);
}

VC::ByteVector CSymmetricKey::Key() const {
    Require(KeySize() != 0, VC::ExcFail);
    return m_key.Get();
}

VC::ByteVector CSymmetricKey::Encrypt(const VC::ByteVector& data, CipherMode mode, Padding padding,
                                      const VC::ByteVector& iv) const {
    VC::ByteVector blocks = AddPadding(data, padding, BlockLength());
    Run(blocks, mode, iv, true);
    return blocks;
}

VC::ByteVector CSymmetricKey::Encrypt(const VC::ByteVector& data, CipherMode mode,
                                      Padding padding) const {
    return Encrypt(data, mode, padding, VC::ByteVector::Zeros(BlockLength()));
}

VC::ByteVector CSymmetricKey::Decrypt(const VC::ByteVector& data, CipherMode mode, Padding padding,
                                      const VC::ByteVector& iv) const {
    Require(data.size() % BlockLength() == 0, VC::ExcWrongEncryptedDataLength);
    // The cipher works in place, so it gets a copy and the caller's data stays as it was.
    VC::ByteVector blocks = data;
    Run(blocks, mode, iv, false);
    return StripPadding(blocks, padding, BlockLength());
}

VC::ByteVector CSymmetricKey::Decrypt(const VC::ByteVector& data, CipherMode mode,
                                      Padding padding) const {
    return Decrypt(data, mode, padding, VC::ByteVector::Zeros(BlockLength()));
}

void CSymmetricKey::Run(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
                        bool encrypt) const {
    // Must come before Cipher, which treats every mode other than Ecb as Cbc.
    Require(mode == Ecb || mode == Cbc, VC::ExcFail);
    Require(Cipher(blocks, mode, iv, encrypt) == 0, VC::ExcFail);
}

VC::ByteVector CDESKey::GenerateKey(unsigned long n) {
    Require(IsKeySize(n, 8), VC::ExcIllegalParameter);
    VC::ByteVector key;
    do {
        GenerateRandom(static_cast<int>(n), key);
        // Sets odd parity through the lowest bit, which DES ignores: 06 has two ones and becomes
        // 07, while 07 stays. This must precede the weak key test, whose table holds keys with odd
        // parity.
        for (unsigned char& byte : key)
            byte ^= __builtin_parity(byte) ^ 1;
    } while (HasWeakPart(key));
    return key;
}

int CDESKey::Cipher(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
                    bool encrypt) const {
    const VC::ByteVector key = Key();
    const unsigned char* const first = key.begin();
    // Three times the same key is single DES.
    const unsigned char* const second = key.size() > 8 ? first + 8 : first;
    // Two-key triple DES uses the first key again as the third. With a single key all three are
    // equal, and the first two steps of encipher, decipher, encipher cancel out. The pointers lead
    // into the local copy of the key, which must live until the call returns.
    const unsigned char* const third = key.size() > 16 ? first + 16 : first;
    if (mode == Ecb)
        return SYS_DES3_ecb(blocks.begin(), blocks.size(), blocks.begin(), first, second, third,
                            encrypt);
    // Reached in Cbc mode only; Ecb has no use for an initial vector and accepts any.
    Require(iv.size() == BlockLength(), VC::ExcFail);
    return SYS_DES3_cbc(blocks.begin(), blocks.size(), blocks.begin(), iv.begin(), first, second,
                        third, encrypt);
}

// Makes a CMAC over the data, not a ciphertext that could be deciphered. It needs no mode, vector
// or padding from the caller, because CMAC completes the last block itself.
VC::ByteVector CAESKey::Encrypt(const VC::ByteVector& data) const {
    const VC::ByteVector key = Key();
    VC::ByteVector mac = VC::ByteVector::Zeros(key.size());
    Require(SYS_CMAC_aes(data.begin(), data.size(), mac.begin(), key.begin(), key.size(), 1) == 0,
            VC::ExcFail);
    return mac;
}

// AES has neither parity bits nor a list of weak keys, so the first draw will do.
VC::ByteVector CAESKey::GenerateKey(unsigned long n) {
    Require(IsKeySize(n, 16), VC::ExcIllegalParameter);
    return GenerateRandom(static_cast<int>(n));
}

int CAESKey::Cipher(VC::ByteVector& blocks, CipherMode mode, const VC::ByteVector& iv,
                    bool encrypt) const {
    const VC::ByteVector key = Key();
    if (mode == Ecb)
        return SYS_AES_ecb(blocks.begin(), blocks.size(), blocks.begin(), key.begin(), key.size(),
                           encrypt);
    Require(iv.size() == BlockLength(), VC::ExcIllegalParameter);
    return SYS_AES_cbc(blocks.begin(), blocks.size(), blocks.begin(), iv.begin(), key.begin(),
                       key.size(), encrypt);
}

} // namespace IASSCU
