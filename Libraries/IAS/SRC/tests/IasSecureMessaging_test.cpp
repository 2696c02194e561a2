/*
 * Tests the host's end of a protected channel against a card's end that is written out here.
 * Channel encodes a command, Card checks and opens it and wraps an answer, and Channel decodes
 * that. Both hold the same keys and a counter of their own, so the two must count in step or each
 * later message fails. Other tests compare with published messages, move the state between
 * channels by save and restore, and feed in forged or random bytes.
 */
#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <algorithm>
#include <functional>
#include <random>
#include <stdexcept>

namespace {

using IAS::CBerTlv;
using IAS::CCardCommand;
using IAS::CCardResponse;
using test::FailureOf;
using VC::ByteVector;
using VC::ByteVectorBase;

// Supplies what the base class leaves open, with nothing but a flag behind it. There is no
// handshake: the tests set keys and counter themselves, and reset touches neither.
class Channel : public IAS::CIasSecureMessaging {
public:
    bool active() const override { return m_active; }
    void reset() override { m_active = false; }
    void establish(IAS::CCard&) override {}
    void setActive(bool active) override { m_active = active; }

private:
    bool m_active = false;
};

// Copies at most length bytes and stops at the end, so a huge length means the rest. The start
// must not lie beyond the end.
ByteVector Part(const ByteVector& bytes, int start, int length) {
    return ByteVectorBase(bytes.begin() + start, std::min(length, bytes.size() - start));
}

// The left operand is a copy, so appending to it leaves the caller's bytes alone.
ByteVector operator+(ByteVector a, const ByteVectorBase& b) {
    return a += b;
}

// ---- A card's side of a channel ----

struct Dialect {
    Channel::IasVersion version;
    Channel::SymmetricAlgorithm algorithm;
    // In bytes, for each of the two keys.
    int keySize;
    // How much of the MAC is sent; the first bytes are kept.
    int macLength;
    // Whether a command that carries data also tells the length it wants back. If not, the card
    // sees 0.
    bool hasLeWithData;
    // Whether the header is padded to a block even when no object follows it.
    bool hasHeaderBlockAlways;
    // Whether an odd INS puts the cryptogram under 84 or 85, without the leading byte that 86 and
    // 87 have.
    bool hasPlainOddCryptogram;
    // Whether the enciphered counter is the initial vector, instead of zeros.
    bool hasCounterVector;
    // What the channel must show in its flags. Card doesn't look at it and puts the status into
    // any answer with a MAC.
    bool hasProtectedStatus;
};

constexpr auto kTripleDes = Channel::TripleDes;
constexpr auto kAes = Channel::Aes;
// Some tests take rows 4 and 7 by index, both triple DES, so new rows belong at the end.
constexpr Dialect kDialects[] = {
    {Channel::Version0, kTripleDes, 16, 8, true, false, false, false, false},
    {Channel::Version0, kAes, 16, 8, true, false, false, false, false},
    {Channel::Version1, kTripleDes, 16, 8, true, false, true, false, false},
    {Channel::Version1, kAes, 24, 8, true, false, true, false, false},
    {Channel::Version2, kTripleDes, 16, 8, false, true, false, false, true},
    {Channel::Version2, kAes, 16, 8, true, false, true, true, true},
    {Channel::Version2, kAes, 32, 16, true, false, true, true, true},
    {Channel::Version3, kTripleDes, 16, 8, true, false, true, false, true},
    {Channel::Version3, kAes, 32, 8, true, false, true, true, true},
};

// Handles whole blocks in one go and gives as many bytes as it got. The ECB ciphers ignore iv.
ByteVector Crypt(const EVP_CIPHER* cipher, ByteVector key, const ByteVector& iv,
                 const ByteVector& data, bool encrypt) {
    ByteVector result = data;
    int length = 0;
    EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
    EVP_CipherInit_ex(context, cipher, nullptr, key.begin(), iv.begin(), encrypt);
    // With padding on, decryption would hold back the last block until a final call, and the
    // length below would fall short.
    EVP_CIPHER_CTX_set_padding(context, 0);
    EVP_CipherUpdate(context, result.begin(), &length, data.begin(), data.size());
    EVP_CIPHER_CTX_free(context);
    EXPECT_EQ(length, data.size());
    return result;
}

// At least one byte is added, so the end can be found again: with blocks of 8, five bytes get 80
// 00 00 and eight bytes get a whole block more.
ByteVector Padded(ByteVector data, int block) {
    data.Append(static_cast<unsigned char>(0x80));
    while (data.size() % block != 0)
        data.Append(static_cast<unsigned char>(0));
    return data;
}

class Card {
public:
    // Bit 1 of flags asks for a MAC and bit 2 for enciphering, so 0x05 gives a MAC alone and 0x0A
    // a cipher alone.
    Card(const Dialect& dialect, int flags, const ByteVector& kenc, const ByteVector& kmac,
         const ByteVector& ssc)
        : m_dialect(dialect), m_hasMac((flags & 1) != 0), m_isCiphered((flags & 2) != 0),
          m_kenc(kenc), m_kmac(kmac), m_ssc(ssc) {}

    // The data of a protected command and what it says about the answer's length.
    CCardCommand Unwrap(const CCardCommand& command, unsigned long& le) {
        CCardCommand plain = command;
        plain.data = ByteVector();
        le = 0;
        // Tags are odd when the MAC covers the object and even without a MAC: 87 and 97 against 86
        // and 96.
        const int odd = m_hasMac ? 1 : 0;
        ByteVector covered;
        ByteVector mac;
        bool isCounted = m_hasMac;
        // With a MAC each command counts once, before anything is computed, since the counter goes
        // into the MAC.
        if (m_hasMac)
            Count();
        for (const CBerTlv& object : CBerTlv::getSubTlvs(command.data)) {
            const auto tag = static_cast<int>(object.tag());
            if (tag == 0x8E) {
                mac = object.data();
                continue;
            }
            EXPECT_EQ(tag % 2, odd);
            // The MAC covers the objects as they were sent, tag and length included, in their
            // order.
            covered += object.octet();
            if (tag - odd == 0x96) {
                const unsigned long value = object.asNumber();
                // Zero stands for the most that the field can mean: 00 is 256 and 0000 is 65536.
                le = value != 0 ? value : object.data().size() == 1 ? 256 : 65536;
                continue;
            }
            const bool isPlainCryptogram = command.ins % 2 != 0 && m_dialect.hasPlainOddCryptogram;
            EXPECT_EQ(tag - odd, !m_isCiphered ? 0x80 : isPlainCryptogram ? 0x84 : 0x86);
            // Without a MAC the counter moves only for data, and only where it makes the vector.
            // It must move before Decipher uses it.
            if (!isCounted && m_dialect.hasCounterVector)
                Count();
            // Under 86 and 87 a byte precedes the cryptogram and is skipped.
            plain.data = !m_isCiphered       ? object.data()
                         : isPlainCryptogram ? Decipher(object.data())
                                             : Decipher(Part(object.data(), 1, 0xFFFFFF));
        }
        if (m_hasMac) {
            ByteVector header = Part(ByteVector(command), 0, 4);
            // Where objects follow, the padding keeps header and objects apart. For triple DES a
            // bare header makes 8 + 4 bytes, which Mac pads to 16; with the block always there it
            // is 8 + 8, and Mac adds another 8.
            if (!covered.empty() || m_dialect.hasHeaderBlockAlways)
                header = Padded(header, Block());
            EXPECT_EQ(mac, Mac(header + covered));
        }
        return plain;
    }

    // Builds the answer as a card does: data, status, then the MAC over both. The counter moves
    // once at most, before the data is enciphered. An answer without data counts only if it has a
    // MAC.
    CCardResponse Wrap(unsigned short sw, const ByteVector& data) {
        ByteVector objects;
        bool isCounted = false;
        const int odd = m_hasMac ? 1 : 0;
        if (!data.empty()) {
            if (m_hasMac || (m_isCiphered && m_dialect.hasCounterVector))
                Count();
            isCounted = true;
            // Answers use 86 or 87 with the byte 01 in front, even after a command with an odd
            // INS.
            objects = m_isCiphered ? CBerTlv(0x86 + odd, ByteVector("01") + Encipher(data)).octet()
                                   : CBerTlv(0x80 + odd, data).octet();
        }
        // Without a MAC the status stands outside only, and an answer without data has no objects.
        if (!m_hasMac)
            return CCardResponse(sw, objects);
        if (!isCounted)
            Count();
        ByteVector status;
        status.Append(sw);
        objects += CBerTlv(0x99, status).octet();
        return CCardResponse(sw, objects + CBerTlv(0x8E, Mac(objects)).octet());
    }

private:
    int Block() const { return m_dialect.algorithm == kAes ? 16 : 8; }
    ByteVector Zeros() const { return ByteVector("00000000000000000000000000000000"); }

    // Adds one to a big-endian number: a byte that becomes 0 carries into the one before it, so
    // 12FF becomes 1300.
    void Count() {
        for (int i = Block() - 1; i >= 0; --i)
            if (++m_ssc[i] != 0)
                return;
    }

    const EVP_CIPHER* Cipher(bool cbc) const {
        if (m_dialect.algorithm == kTripleDes)
            return cbc ? EVP_des_ede_cbc() : EVP_des_ede_ecb();
        return m_dialect.keySize == 16   ? cbc ? EVP_aes_128_cbc() : EVP_aes_128_ecb()
                 : m_dialect.keySize == 24 ? cbc ? EVP_aes_192_cbc() : EVP_aes_192_ecb()
                 : cbc ? EVP_aes_256_cbc()
                                         : EVP_aes_256_ecb();
    }

    // Depends on the counter of the moment, so Count has to come before Encipher and Decipher.
    ByteVector Vector() const {
        return m_dialect.hasCounterVector ? Crypt(Cipher(false), m_kenc, Zeros(), m_ssc, true)
                                          : Zeros();
    }

    ByteVector Encipher(const ByteVector& data) const {
        return Crypt(Cipher(true), m_kenc, Vector(), Padded(data, Block()), true);
    }

    // Goes back over the zeros to the 80 that must precede them and cuts there. Zeros that belong
    // to the data are kept, as they stand before the 80.
    ByteVector Decipher(const ByteVector& data) const {
        const ByteVector plain = Crypt(Cipher(true), m_kenc, Vector(), data, false);
        int length = plain.size() - 1;
        while (length > 0 && plain[length] == 0)
            --length;
        EXPECT_EQ(plain[length], 0x80);
        return Part(plain, 0, length);
    }

    ByteVector Mac(const ByteVector& data) const {
        ByteVector mac;
        // The counter comes first, so the same data has another MAC in the next message. The input
        // is padded here for both algorithms, CMAC included.
        const ByteVector input = Padded(m_ssc + data, Block());
        if (m_dialect.algorithm == kAes) {
            mac = Zeros();
            std::size_t length = 0;
            const char* const name = m_dialect.keySize == 16   ? "AES-128-CBC"
                                     : m_dialect.keySize == 24 ? "AES-192-CBC"
                                                               : "AES-256-CBC";
            // CMAC is chosen by the name of the CBC cipher. It gives 16 bytes, of which macLength
            // are kept.
            EVP_Q_mac(nullptr, "CMAC", nullptr, name, nullptr, m_kmac.begin(), m_kmac.size(),
                      input.begin(), input.size(), mac.begin(), 16, &length);
        } else {
            // Single DES, which the library offers as triple DES with one key only.
            const ByteVector first = Part(m_kmac, 0, 8) + Part(m_kmac, 0, 8);
            const ByteVector second = Part(m_kmac, 8, 8) + Part(m_kmac, 8, 8);
            // CBC with the first half of the key runs over all blocks and the last one is kept. It
            // is then deciphered with the second half and enciphered with the first again.
            mac = Crypt(EVP_des_ede_cbc(), first, Zeros(), input, true);
            mac = Part(mac, mac.size() - 8, 8);
            mac = Crypt(EVP_des_ede_ecb(), second, Zeros(), mac, false);
            mac = Crypt(EVP_des_ede_ecb(), first, Zeros(), mac, true);
        }
        return Part(mac, 0, m_dialect.macLength);
    }

    Dialect m_dialect;
    bool m_hasMac;
    bool m_isCiphered;
    ByteVector m_kenc;
    ByteVector m_kmac;
    // Steps on with Count alone and must match the channel's counter before each message.
    ByteVector m_ssc;
};

// Neighbouring bytes differ and the values wrap at 256, so a shifted or cut copy shows up in a
// comparison.
ByteVector Numbers(int first, int n) {
    ByteVector bytes = ByteVector::WithRoom(n);
    for (int i = 0; i < n; ++i)
        bytes.Append(static_cast<unsigned char>(first + i));
    return bytes;
}

// A channel and the card at its other end.
struct Pair {
    explicit Pair(const Dialect& dialect, int flags = 0x0F)
        : card(dialect, flags, Numbers(1, dialect.keySize), Numbers(0x81, dialect.keySize),
               Ssc(dialect)) {
        // A bare channel refuses setSsc and version 2, and keys are checked against the size of
        // the algorithm. Flags and algorithm therefore come before the rest.
        channel.setFlags(flags);
        channel.setSessKeyAlgo(dialect.algorithm, dialect.keySize);
        channel.setIasVersion(dialect.version);
        channel.setMacLength(dialect.macLength);
        channel.setSessionKeys(Numbers(1, dialect.keySize), Numbers(0x81, dialect.keySize));
        channel.setSsc(Ssc(dialect));
        channel.setActive(true);
    }

    // The next count carries into all bytes.
    static ByteVector Ssc(const Dialect& dialect) {
        // The first count turns 12FF...FF into 1300...00. The 12 leaves room, so the number itself
        // doesn't overflow.
        ByteVector ssc(0xFF, dialect.algorithm == kAes ? 16 : 8);
        ssc[0] = 0x12;
        return ssc;
    }

    Channel channel;
    Card card;
};

// Sends commands back and forth on one pair without setting it up anew. A count that is missed at
// one end makes the following rounds fail, too.
void Exchange(Channel& channel, Card& card, const Dialect& dialect) {
    // One even and one odd INS, as the form of the cryptogram can depend on it.
    for (const unsigned char ins : {0xB0, 0xCB}) {
        // No data, less than a block, whole blocks that still get padding, and more than a
        // one-byte length can tell.
        for (const int size : {0, 5, 16, 300}) {
            // Zero wants no answer. 256 is the last length that fits one byte, as 00; 257 needs
            // two, and 65536 is 0000.
            for (const unsigned long le : {0, 4, 256, 257, 65536}) {
                SCOPED_TRACE(testing::Message()
                             << "ins " << int(ins) << " size " << size << " le " << le);
                const CCardCommand command(0x0C, ins, 1, 2, Numbers(7, size));
                unsigned long expected = 0;
                const CCardCommand seen = card.Unwrap(channel.encode(command, le), expected);
                EXPECT_EQ(ByteVector(seen), ByteVector(command));
                EXPECT_EQ(expected, size == 0 || dialect.hasLeWithData ? le : 0);

                // The answer doesn't keep to le: after 300 bytes of data 301 come back, even where
                // 4 were wanted.
                const ByteVector data = Numbers(9, le == 0 ? 0 : size + 1);
                const CCardResponse response = channel.decode(card.Wrap(0x9000, data));
                EXPECT_EQ(response.sw, 0x9000);
                EXPECT_EQ(response.data, data);
            }
        }
    }
}

std::string NameOf(const Dialect& dialect) {
    return "version " + std::to_string(dialect.version) + ", algorithm " +
           std::to_string(dialect.algorithm) + ", key size " + std::to_string(dialect.keySize);
}

// ---- Tests ----

// ICAO Doc 9303-11, worked example of secure messaging.
TEST(IasSecureMessagingTest, SpeaksAsPublished) {
    Channel channel;
    channel.setFlags(0x0F);
    channel.setSessKeyAlgo(kTripleDes, 16);
    channel.setIasVersion(Channel::Version3);
    channel.setSessionKeys(ByteVector("979EC13B1CBFE9DCD01AB0FED307EAE5"),
                           ByteVector("F1CB1F1FB5ADF208806B89DC579DC1F8"));
    channel.setSsc(ByteVector("887022120C06C226"));
    const struct {
        const char* command;
        unsigned long le;
        // In the first one 15 is the new length, 21 bytes: 8709 with the byte 01 and one block
        // makes 11, 8E08 with the MAC makes 10.
        const char* protectedCommand;
        const char* answer;
        const char* data;
    } steps[] = {
        {"0CA4020C02011E", 0, "0CA4020C158709016375432908C044F68E08BF8B92D635FF24F8",
         "990290008E08FA855A5D4C50A8ED9000", ""},
        {"0CB00000", 4, "0CB000000D9701048E08ED6705417E96BA55",
         "8709019FF0EC34F9922651990290008E08AD55CC17140B2DED9000", "60145F01"},
        {"0CB00004", 0x12, "0CB000040D9701128E082EA28A70F3C7B535",
         "871901FB9235F4E4037F2327DCC8964F1F9B8C30F42C8E2FFF224A990290008E08C8B2787EAEA07D749000",
         "04303130365F36063034303030305C026175"},
    };
    // The steps build on each other, since the counter runs on from one to the next.
    for (const auto& step : steps) {
        SCOPED_TRACE(step.command);
        EXPECT_EQ(ByteVector(channel.encode(CCardCommand(ByteVector(step.command)), step.le)),
                  ByteVector(step.protectedCommand));

        // Taken after the command was encoded and before its answer is decoded, so that each
        // forged answer and then the real one meet the same counter.
        const ByteVector record = channel.save();
        const ByteVector answer(step.answer);
        // Turns over one bit at a time, in tags, lengths, values and the status word alike. Bit 10
        // is mask 04 in byte 1.
        for (int bit = 0; bit < 8 * answer.size(); ++bit) {
            ByteVector forged = answer;
            forged[bit / 8] ^= 1 << bit % 8;
            channel.restore(record);
            EXPECT_NE(FailureOf([&] { channel.decode(CCardResponse(forged)); }), "") << bit;
        }
        channel.restore(record);
        EXPECT_EQ(channel.decode(CCardResponse(answer)).data, ByteVector(step.data));
    }
}

TEST(IasSecureMessagingTest, AgreesWithCardsOfAllKinds) {
    for (const Dialect& dialect : kDialects) {
        for (const int flags : {0x0F, 0x05, 0x0A}) { // both protections, and each alone
            SCOPED_TRACE(NameOf(dialect) + ", flags " + std::to_string(flags));
            Pair pair(dialect, flags);
            // The same flags go in for all dialects, so the channel must derive this one from
            // version and algorithm.
            EXPECT_EQ((pair.channel.flags() & Channel::ProtectedStatus) != 0,
                      dialect.hasProtectedStatus);
            Exchange(pair.channel, pair.card, dialect);
        }
    }
}

// A handshake that changes the algorithm puts back the flags from before.
TEST(IasSecureMessagingTest, KeepsItsDialectUnderTheFlagsOfAnother) {
    const int others = Pair(kDialects[4]).channel.flags(); // version 2 with triple DES
    for (const Dialect& dialect : kDialects) {
        SCOPED_TRACE(NameOf(dialect));
        Pair pair(dialect);
        // The flags of another dialect come in after the set-up. The exchange shows that the
        // channel still speaks its own.
        pair.channel.setFlags(others);
        Exchange(pair.channel, pair.card, dialect);
    }
}

TEST(IasSecureMessagingTest, GoesOnInAnotherHandler) {
    for (const Dialect& dialect : kDialects) {
        SCOPED_TRACE(NameOf(dialect));
        Pair pair(dialect);
        const ByteVector before = pair.channel.save();
        Exchange(pair.channel, pair.card, dialect);
        const ByteVector record = pair.channel.save();
        // The first byte holds the version, and its top bit tells of a MAC of 16 bytes.
        EXPECT_EQ(record[0], dialect.version | (dialect.macLength == 16 ? 0x80 : 0));
        // Three bytes, the counter and two keys: for triple DES 3 + 8 + 32 = 43.
        EXPECT_EQ(record.size(), 3 + (dialect.algorithm == kAes ? 16 : 8) + 2 * dialect.keySize);

        Channel fresh;
        fresh.setFlags(0x0F);
        Pair other(kDialects[4]);
        // One channel without keys and one with another dialect take over in turn. The card goes
        // on with its counter, so the state must come across whole, and it goes back to the first
        // channel before the next takes it.
        for (Channel* next : {&fresh, &other.channel}) {
            next->restore(pair.channel.save());
            EXPECT_TRUE(next->active());
            EXPECT_EQ(next->flags(), pair.channel.flags());
            Exchange(*next, pair.card, dialect);
            pair.channel.restore(next->save());
        }

        bool isSame = false;
        bool isAhead = false;
        // The record after the exchange has the same keys and a higher count than the one before
        // it. Swapped, it is still the same channel but not ahead.
        Channel::compareState(record, before, isSame, isAhead);
        EXPECT_TRUE(isSame && isAhead);
        Channel::compareState(before, record, isSame, isAhead);
        EXPECT_TRUE(isSame && !isAhead);
        ByteVector otherKey = record;
        // One bit in the last byte makes it another channel, and then neither of them is ahead.
        otherKey[record.size() - 1] ^= 1;
        Channel::compareState(otherKey, before, isSame, isAhead);
        EXPECT_TRUE(!isSame && !isAhead);
    }
}

TEST(IasSecureMessagingTest, ReplacesWhatItCannotRestore) {
    const ByteVector good = Pair(kDialects[4]).channel.save();
    ByteVector wholeMac = good; // which triple DES doesn't have
    wholeMac[0] |= 0x80;
    // Nothing at all, one byte less than the 43 of a whole record, and a MAC length that doesn't
    // suit the algorithm.
    for (const ByteVector& record : {ByteVector(), Part(good, 0, 42), wholeMac}) {
        Channel fresh;
        // A channel without algorithm and keys has nothing to fall back on, so it reports the
        // failure and stays inactive.
        EXPECT_EQ(FailureOf([&] { fresh.restore(record); }), VC::ExcFail);
        EXPECT_FALSE(fresh.active());

        Pair pair(kDialects[4]);
        // Switched off first, so that being active afterwards is the work of restore.
        pair.channel.setActive(false);
        pair.channel.restore(record);
        EXPECT_TRUE(pair.channel.active());
        // With keys that nobody can know.
        const ByteVector saved = pair.channel.save();
        EXPECT_EQ(saved.size(), good.size());
        // The same bad record must lead to other keys each time; fixed ones would make the two
        // records equal.
        pair.channel.restore(record);
        EXPECT_NE(pair.channel.save(), saved);
    }
}

TEST(IasSecureMessagingTest, RefusesForgedAnswers) {
    for (const Dialect& dialect : kDialects) {
        SCOPED_TRACE(NameOf(dialect));
        const ByteVector data = Numbers(9, 5);
        // Makes a new pair for each change, so that no case meets a counter moved by another. The
        // card can answer without a command, as both counters start alike.
        const auto failureOf = [&](const auto& change) {
            Pair pair(dialect);
            CCardResponse response = pair.card.Wrap(0x9000, data);
            change(response);
            return FailureOf([&] { pair.channel.decode(response); });
        };
        using Response = CCardResponse;
        const struct {
            const char* failure;
            std::function<void(Response&)> change;
        } cases[] = {
            {"", [](Response&) {}},
            {VC::ExcMessageIntegrityError, [](Response& r) { r.data.clear(); }},
            {VC::ExcMessageIntegrityError, [](Response& r) { r.sw = 0x6282; }},
            {VC::ExcMessageIntegrityError,
             [](Response& r) { r.data = ByteVector("8001AA") + r.data; }},
            {VC::ExcMessageIntegrityError,
             [](Response& r) { r.data = ByteVector("8408AABBCCDDEEFF0011") + r.data; }},
            {VC::ExcMessageIntegrityError,
             [](Response& r) { r.data = ByteVector("860901AABBCCDDEEFF0011") + r.data; }},
            {VC::ExcFormatDecodingError, [](Response& r) { r.data += ByteVector("99029000"); }},
            {VC::ExcFormatDecodingError,
             [](Response& r) { r.data = ByteVector("870801AABBCCDDEEFF") + r.data; }},
            {VC::ExcMessageIntegrityError, // what can't be deciphered, under no valid MAC
             [](Response& r) { r.data = ByteVector("8503AABBCC") + r.data; }},
            {VC::ExcMessageIntegrityError, // the beginning of the MAC
             [&](Response& r) {
                 // The place where the MAC begins; the byte before it is its length. One byte
                 // stays and the length says 1, so a comparison over the bytes present would
                 // succeed.
                 const int mac = r.data.size() - dialect.macLength;
                 r.data = Part(r.data, 0, mac + 1);
                 r.data[mac - 1] = 1;
             }},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(&c - cases);
            EXPECT_EQ(failureOf(c.change), c.failure);
        }
    }
}

TEST(IasSecureMessagingTest, RefusesWithItsTexts) {
    Channel channel;
    const ByteVector key(0x11, 16);
    const CCardCommand command(0x0C, 0xB0, 0, 0);
    // With nothing set up there is no state to write.
    EXPECT_THROW(channel.save(), std::underflow_error);
    EXPECT_EQ(channel.commandOverhead(), 0);
    // Refused on a bare channel, before flags and algorithm are set.
    const struct {
        const char* failure;
        std::function<void()> call;
    } before[] = {
        {VC::ExcFunctionNotAllowed, [&] { channel.encode(command, 0); }},
        {VC::ExcFunctionNotAllowed, [&] { channel.decode(CCardResponse(0x9000)); }},
        {VC::ExcFunctionNotAllowed, [&] { channel.setSsc(ByteVector(0x11, 8)); }},
        {VC::ExcIllegalParameter, [&] { channel.setIasVersion(Channel::Version2); }},
        {VC::ExcIllegalParameter, [&] { channel.setSessKeyAlgo(kTripleDes, 24); }},
        {VC::ExcIllegalParameter, [&] { channel.setSessKeyAlgo(Channel::NoAlgorithm, 16); }},
        {VC::ExcIllegalParameter, [&] { channel.setSnIcc(ByteVector(0x11, 7)); }},
        {VC::ExcIllegalParameter, [&] { channel.setKeyDerivationAlg(VC::CDigest::MD5); }},
    };
    for (const auto& c : before) {
        SCOPED_TRACE(&c - before);
        EXPECT_EQ(FailureOf(c.call), c.failure);
    }

    // From here the channel has flags and an algorithm, but no keys yet.
    channel.setFlags(0x0F);
    channel.setSessKeyAlgo(kAes, 24);
    // AES with 24 bytes wants a counter of 16 bytes and keys of 24. SHA1 gives 20 bytes, too few
    // for such a key, and 65536 is the largest length to ask for.
    const struct {
        const char* failure;
        std::function<void()> call;
    } after[] = {
        {VC::ExcIllegalParameter, [&] { channel.setSsc(ByteVector(0x11, 8)); }},
        {VC::ExcIllegalParameter, [&] { channel.setSessionKeys(key, key); }},
        {VC::ExcIllegalParameter, [&] { channel.deriveSessionKeys(key, VC::CDigest::SHA1); }},
        {VC::ExcIllegalParameter, [&] { channel.encode(command, 65537); }},
        {VC::ExcFail, [&] { channel.encode(command, 0); }}, // no keys
    };
    for (const auto& c : after) {
        SCOPED_TRACE(&c - after);
        EXPECT_EQ(FailureOf(c.call), c.failure);
    }
}

// ICAO Doc 9303-11, worked example of basic access control, but for the parity of the keys.
TEST(IasSecureMessagingTest, DerivesSessionKeys) {
    Channel channel;
    channel.setSessKeyAlgo(kTripleDes, 16);
    channel.deriveSessionKeys(ByteVector("0036D272F5C350ACAC50C3F572D23600"), VC::CDigest::SHA1);
    // No counter was set here, and the two keys of 16 bytes follow the first three bytes of the
    // record.
    ByteVector keys = Part(channel.save(), 3, 32);
    // DES doesn't use the lowest bit of a key byte. It is set on both sides, so that parity can't
    // make them differ.
    for (unsigned char& byte : keys)
        byte |= 1;
    ByteVector published("979EC13B1CBFE9DCD01AB0FED307EAE5F1CB1F1FB5ADF208806B89DC579DC1F8");
    for (unsigned char& byte : published)
        byte |= 1;
    EXPECT_EQ(keys, published);
}

TEST(IasSecureMessagingTest, TellsHowMuchItAdds) {
    const struct {
        int flags;
        int command;
        int response;
    } cases[] = {{0, 6, 7}, {0x05, 16, 17}, {0x0A, 15, 16}, {0x0F, 25, 26}};
    for (const auto& c : cases) {
        Pair pair(kDialects[7], c.flags);
        EXPECT_EQ(pair.channel.commandOverhead(), c.command);
        EXPECT_EQ(pair.channel.responseOverhead(), c.response);
        const CCardCommand command(0x0C, 0xD6, 0, 0, Numbers(0, 200));
        // With 0x0F the bound is reached: 200 bytes are padded to 208, 01 and 8781D1 make 212,
        // 970100 makes 215, and the MAC object 225.
        EXPECT_LE(pair.channel.encode(command, 256).data.size(), 200 + c.command);
    }
}

TEST(IasSecureMessagingTest, SurvivesAnyInput) {
    const ByteVector plain = Numbers(9, 20);
    // The fixed seed makes each run try the same bytes, so a failure can be repeated.
    std::mt19937 random(1);
    // Makes one to four changes to a copy: a byte replaced, a bit turned, a byte put in, or the
    // rest cut off. It stops early if nothing is left.
    const auto mutate = [&](ByteVector bytes) {
        for (int n = random() % 4; n >= 0 && !bytes.empty(); --n) {
            const int at = random() % bytes.size();
            switch (random() % 4) {
            case 0:
                bytes[at] = static_cast<unsigned char>(random());
                break;
            case 1:
                bytes[at] ^= 1 << random() % 8;
                break;
            case 2:
                bytes.insert(at, static_cast<unsigned char>(random()));
                break;
            default:
                bytes = Part(bytes, 0, at);
            }
        }
        return bytes;
    };
    // From 0 to 39 random bytes, with no structure to start from.
    const auto noise = [&] {
        ByteVector bytes = ByteVector::WithRoom(40);
        for (int n = random() % 40; n > 0; --n)
            bytes.Append(static_cast<unsigned char>(random()));
        return bytes;
    };
    for (const Dialect& dialect : kDialects) {
        for (const int flags : {0x0F, 0x0A}) { // with and without a MAC in the way
            Pair pair(dialect, flags);
            const ByteVector record = pair.channel.save();
            const ByteVector answer = pair.card.Wrap(0x9000, plain).data;
            for (int i = 0; i < 1000; ++i) {
                // Back to the count at which the card wrapped the answer, whatever the round
                // before did to the channel.
                pair.channel.restore(record);
                const ByteVector forged = i % 4 == 0 ? noise() : mutate(answer);
                ByteVector data;
                const std::string failure = FailureOf(
                    [&] { data = pair.channel.decode(CCardResponse(0x9000, forged)).data; });
                // Under a MAC a forged answer may get through only if it still gives the right
                // data, as a change can leave the bytes as they were. Without a MAC wrong data can
                // pass, and just the decoding is tried.
                EXPECT_TRUE(flags != 0x0F || failure != "" || data == plain) << forged;

                // A broken record must leave this channel with usable keys. The encoding after it
                // is not wrapped in FailureOf, so an exception would end the test.
                pair.channel.restore(i % 4 == 0 ? noise() : mutate(record));
                pair.channel.encode(CCardCommand(0x0C, 0xB0, 0, 0), 1);
            }
        }
    }
}

} // namespace
