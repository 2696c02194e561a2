#include "CoreLib/Digest.h"

#include <cstdint>
#include <cstring>

#include "CoreLib/CardFrameworkException.h"

namespace VC {

namespace {

int DigestLength(CDigest::Algorithm a) {
    return a == CDigest::MD2 ? 16 : SYS_Hash_Algo_Length(a);
}

unsigned long BlockSize(CDigest::Algorithm a) {
    return a == CDigest::SHA384 || a == CDigest::SHA512 ? 128 : 64;
}

template <typename Word, int Count>
void SetBigEndian(ByteVector& out, const Word (&words)[Count]) {
    out.clear();
    for (const Word word : words)
        for (int shift = 8 * sizeof(Word) - 8; shift >= 0; shift -= 8)
            out.Append(static_cast<unsigned char>(word >> shift));
}

} // namespace

CDigest::CDigest(Algorithm a) : m_algorithm(a) {
    init();
}

CDigest::CDigest(Algorithm a, const ByteVector& data) : CDigest(a) {
    update(data);
}

CDigest::~CDigest() {
    SYS_CLEAN(&m_context, sizeof m_context);
    SYS_CLEAN(m_buffer, sizeof m_buffer);
}

int CDigest::length(Algorithm a) {
    const int length = DigestLength(a);
    if (length < 0)
        throw CardFrameworkException(ExcIllegalParameter);
    return length;
}

void CDigest::init() {
    length(); // refuses unknown algorithms
    if (SYS_Hash_Init(m_algorithm, &m_context) != 0)
        throw CardFrameworkException(ExcNotImplemented);
    m_buffered = 0;
}

void CDigest::update(const unsigned char* data, unsigned long n) {
    if (n == 0)
        return;
    const unsigned long blockSize = BlockSize(m_algorithm);
    const unsigned long space = blockSize - m_buffered;
    if (n > space) {
        // The last block stays behind even when it is whole.
        const unsigned long hashed = space + (n - space - 1) / blockSize * blockSize;
        SYS_Hash_Update(&m_context, m_buffer, m_buffered);
        SYS_Hash_Update(&m_context, data, hashed);
        m_buffered = 0;
        data += hashed;
        n -= hashed;
    }
    std::memcpy(m_buffer + m_buffered, data, n);
    m_buffered += n;
}

void CDigest::update(const ByteVector& data) {
    update(data.begin(), static_cast<unsigned long>(data.size()));
}

CDigest::operator ByteVector() const {
    CDigest last(*this);
    auto digest = ByteVector::Zeros(length());
    SYS_Hash_Update(&last.m_context, m_buffer, m_buffered);
    SYS_Hash_Final(digest.begin(), &last.m_context);
    return digest;
}

void CDigest::getState(ByteVector& bitCount, ByteVector& chainingValue,
                       ByteVector& remainder) const {
    switch (m_algorithm) {
    case SHA1: {
        std::uint32_t h[5], bits[2];
        SYS_SHA1_GetContext(&m_context.state.sha1, &h[0], &h[1], &h[2], &h[3], &h[4], &bits[1],
                            &bits[0]);
        SetBigEndian(bitCount, bits);
        SetBigEndian(chainingValue, h);
        break;
    }
    case SHA224:
    case SHA256: {
        std::uint32_t h[8], bits[2];
        SYS_SHA256_GetContext(&m_context.state.sha256, &h[0], &h[1], &h[2], &h[3], &h[4], &h[5],
                              &h[6], &h[7], &bits[1], &bits[0]);
        SetBigEndian(bitCount, bits);
        SetBigEndian(chainingValue, h);
        break;
    }
    case SHA384:
    case SHA512: {
        std::uint64_t h[8], bits[2];
        SYS_SHA512_GetContext(&m_context.state.sha512, &h[0], &h[1], &h[2], &h[3], &h[4], &h[5],
                              &h[6], &h[7], &bits[1], &bits[0]);
        SetBigEndian(bitCount, bits);
        SetBigEndian(chainingValue, h);
        break;
    }
    default:
        throw CardFrameworkException(ExcFail);
    }
    remainder.SetByteBuffer(m_buffer, static_cast<long>(m_buffered));
}

ByteVector CDigest::hmac(Algorithm a, const ByteVector& key, const ByteVector& data) {
    auto mac = ByteVector::Zeros(length(a));
    if (SYS_HMAC(a, key.begin(), key.size(), data.begin(), static_cast<std::size_t>(data.size()),
                 mac.begin()) != 0)
        throw CardFrameworkException(ExcFail);
    return mac;
}

} // namespace VC
