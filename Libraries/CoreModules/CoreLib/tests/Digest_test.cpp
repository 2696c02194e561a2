/*
 * Holds CDigest against published vectors and against the SYS_Hash functions. The central test
 * feeds a message in pieces, exports the state and lets a plain SYS_Hash context finish the digest
 * from it. The others check that copies and digests taken early don't disturb a running
 * computation, and which algorithms are refused.
 */
#include "CoreLib/Digest.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptoTools/tests/published_vectors.h"

using test::FailureOf;
using VC::ByteVector;
using VC::CDigest;

namespace {

// Reads the word at this index, counted in words and not in bytes, with the highest byte first:
// 00000200 gives 512.
template <typename Word>
Word ReadWord(const ByteVector& bytes, int index) {
    Word word = 0;
    for (std::size_t i = 0; i < sizeof(Word); ++i)
        word = word << 8 | bytes.at(index * static_cast<int>(sizeof(Word)) + static_cast<int>(i));
    return word;
}

// What the card does: goes on from the exported state.
ByteVector Finish(CDigest::Algorithm algorithm, const ByteVector& bitCount,
                  const ByteVector& chainingValue, const ByteVector& remainder) {
    // Init chooses the algorithm and with it the digest length; its starting words are then
    // replaced by the chaining value. Nothing is buffered yet, which fits, because the exported
    // state ends on a block boundary.
    SYS_HashContext context{};
    SYS_Hash_Init(algorithm, &context);
    // The last parameter only passes the word type: 32 bits up to SHA-256 and 64 bits above. The
    // bit count consists of two such words, the high one first.
    const auto resume = [&](auto& state, auto* words, auto word) {
        using Word = decltype(word);
        for (int i = 0; i < chainingValue.size() / static_cast<int>(sizeof(Word)); ++i)
            words[i] = ReadWord<Word>(chainingValue, i);
        state.Nh = ReadWord<Word>(bitCount, 0);
        state.Nl = ReadWord<Word>(bitCount, 1);
    };
    if (algorithm == CDigest::SHA1)
        resume(context.state.sha1, &context.state.sha1.h0, std::uint32_t{});
    else if (algorithm <= CDigest::SHA256)
        resume(context.state.sha256, context.state.sha256.h, std::uint32_t{});
    else
        resume(context.state.sha512, context.state.sha512.h, std::uint64_t{});
    SYS_Hash_Update(&context, remainder.begin(), static_cast<std::size_t>(remainder.size()));
    unsigned char digest[64];
    SYS_Hash_Final(digest, &context);
    return ByteVector(digest, SYS_Hash_Algo_Length(algorithm));
}

} // namespace

TEST(Digest, PublishedDigestsAndMacs) {
    for (const vectors::Digest& v : vectors::digests) {
        const auto algorithm = static_cast<CDigest::Algorithm>(v.algorithm);
        const ByteVector digest = CDigest(algorithm, VC::AsByteVector(v.message));
        EXPECT_EQ(digest, ByteVector(v.digest)) << v.algorithm;
        EXPECT_EQ(CDigest::length(algorithm), digest.size());
    }
    for (const vectors::Hmac& v : vectors::hmacs)
        EXPECT_EQ(CDigest::hmac(static_cast<CDigest::Algorithm>(v.algorithm), ByteVector(v.key),
                                VC::AsByteVector(v.message)),
                  ByteVector(v.mac))
            << v.algorithm;
}

TEST(Digest, ACardCanFinishFromTheExportedState) {
    ByteVector message;
    for (int i = 0; i < 300; ++i)
        message.Append(static_cast<unsigned char>(i));

    for (const auto algorithm :
         {CDigest::SHA1, CDigest::SHA224, CDigest::SHA256, CDigest::SHA384, CDigest::SHA512}) {
        // The comparison relies on the order of the enumeration, as Finish does.
        const int blockSize = algorithm < CDigest::SHA384 ? 64 : 128;
        // The lengths lie at and just past the block boundaries, where it matters whether a full
        // block is hashed or held back.
        for (const int length : {0, 1, 64, 65, 128, 129, 256, 300}) {
            SCOPED_TRACE(testing::Message() << "algorithm " << algorithm << ", length " << length);
            unsigned char expected[64];
            SYS_Hash(algorithm, message.begin(), static_cast<std::size_t>(length), expected);
            const ByteVector digest(expected, CDigest::length(algorithm));

            for (const int piece : {1, 32, 64, 100, 300}) {
                CDigest running(algorithm);
                for (int done = 0; done < length; done += piece)
                    running.update(message.substr(done, std::min(piece, length - done)));
                // An empty piece must change nothing, even when the buffer is exactly full.
                running.update(ByteVector::EmptyByteVector);

                ByteVector bitCount, chainingValue, remainder;
                running.getState(bitCount, chainingValue, remainder);
                // The last block is held back even when it is full, so that there is something
                // left to finish. With blocks of 64, a length of 128 gives 127 / 64 * 64 = 64
                // bytes hashed and 64 remaining; 129 gives 128 and 1.
                const int hashed = length == 0 ? 0 : (length - 1) / blockSize * blockSize;
                EXPECT_EQ(bitCount.size(), blockSize / 8);
                // Looks only at the last 16 bits of the count. That is enough, as at most 256
                // bytes are hashed here, which makes 2048 bits.
                EXPECT_EQ(ReadWord<std::uint16_t>(bitCount, blockSize / 16 - 1), hashed * 8);
                EXPECT_EQ(remainder, message.substr(hashed, length - hashed));
                EXPECT_EQ(Finish(algorithm, bitCount, chainingValue, remainder), digest);
                // Exporting the state must not end the computation.
                EXPECT_EQ(ByteVector(running), digest);
            }
        }
    }
}

TEST(Digest, CopiesAndTakenDigestsLeaveTheMessageOpen) {
    // 70 bytes are one MD5 block of 64 and six more, so a copy has to take over both the chaining
    // value and the buffer.
    const ByteVector part(static_cast<const unsigned char&>('a'), 70);
    ByteVector whole(part);
    whole += part;

    CDigest running(CDigest::MD5, part);
    CDigest copy(running);
    const ByteVector early = running;
    EXPECT_EQ(early, ByteVector(CDigest(CDigest::MD5, part)));
    running.update(part);
    copy.update(part);
    EXPECT_EQ(ByteVector(running), ByteVector(CDigest(CDigest::MD5, whole)));
    EXPECT_EQ(ByteVector(copy), ByteVector(running));

    // Starts over with the same algorithm; anything left from before would change the digest.
    running.init();
    running.update(part);
    EXPECT_EQ(ByteVector(running), early);
}

TEST(Digest, RefusesWhatItCannotCompute) {
    const ByteVector none;
    // Neither number is a known algorithm. MD2, further down, is known and has a length, but can't
    // be computed, which gives other exceptions.
    for (const int unknown : {0, 8}) {
        const auto algorithm = static_cast<CDigest::Algorithm>(unknown);
        EXPECT_EQ(FailureOf([&] { CDigest{algorithm}; }), VC::ExcIllegalParameter);
        EXPECT_EQ(FailureOf([&] { CDigest::length(algorithm); }), VC::ExcIllegalParameter);
        EXPECT_EQ(FailureOf([&] { CDigest::hmac(algorithm, none, none); }),
                  VC::ExcIllegalParameter);
    }
    EXPECT_EQ(FailureOf([] { CDigest{CDigest::MD2}; }), VC::ExcNotImplemented);
    EXPECT_EQ(FailureOf([&] { CDigest::hmac(CDigest::MD2, none, none); }), VC::ExcFail);
    EXPECT_EQ(CDigest::length(CDigest::MD2), 16);
    ByteVector out;
    EXPECT_EQ(FailureOf([&] { CDigest(CDigest::MD5).getState(out, out, out); }), VC::ExcFail);
}
