/*
 * Tests a cache that lives in a named block of shared memory, from two sides. The fixture changes
 * the block through a CCardCache and looks at the same block through a mapping of its own, where
 * it compares raw bytes at fixed offsets or damages them. Other CCardCache objects with the same
 * name, some of them in child processes, must see the same contents. A checksum covers the front
 * of the block, so tests that forge data renew it, and tests of damage leave it as it was.
 */
#include "IAS/SRC/SharedState/CardCache.h"

#include "CoreLib/Digest.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/SharedState/CiaFileCache.h"
#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <functional>
#include <random>

namespace {

using IAS::CBerTlv;
using IAS::CCardCache;
using test::FailureOf;
using VC::ByteVector;

// The data objects start here and may take up to kDataSize bytes, so the store ends at 192 + 65536
// = 65728, where the 4 bytes of the checksum follow.
constexpr int kData = 192;
constexpr int kDataSize = 65536;
// Behind the checksum come the PACE secret at 65732 and three numbers at 65832, 65836 and 65840,
// which makes 65840 + 4 = 65844.
constexpr int kSize = 65844;
constexpr IAS::MarkerCounter kAllMarkers[] = {IAS::AuthenticationsMarker, IAS::TriesMarker,
                                              IAS::ObjectsMarker};

// The cast picks the constructor that takes a byte and a count.
ByteVector Filled(int letter, int size) {
    return {static_cast<unsigned char>(letter), size};
}

// Wraps the bytes in an object with tag 04, which is how they show up inside a record: AA becomes
// 0401AA.
CBerTlv Value(const ByteVector& bytes) {
    return {0x04, bytes};
}

// The members are built in the order of their declaration: the name first, because the cache and
// the second mapping of its block are both found by it.
class CardCacheTest : public testing::Test {
protected:
    ByteVector Bytes(int offset, int size) const { return {m_block[offset], size}; }
    // Copied byte by byte, so in the byte order of the machine; the expected layouts below have
    // the low byte first.
    std::uint32_t Number(int offset) const {
        std::uint32_t number = 0;
        std::memcpy(&number, m_block[offset], sizeof number);
        return number;
    }
    // Leaves the checksum alone, so a change to a covered number looks like damage unless the
    // checksum is renewed.
    void SetNumber(int offset, std::uint32_t number) {
        std::memcpy(m_block[offset], &number, sizeof number);
    }
    // The number at offset 16 tells how much of the store is in use. It is taken as it stands, so
    // it has to be valid when this is called.
    ByteVector Data() const { return Bytes(kData, static_cast<int>(Number(16))); }
    // The first 4 bytes of an MD5 digest over the front of the block and the used part of the
    // store. With 10 bytes of data that is 192 + 10 = 202 bytes; the unused rest doesn't count.
    ByteVector Checksum() const {
        return ByteVector(
                   VC::CDigest(VC::CDigest::MD5, Bytes(0, kData + static_cast<int>(Number(16)))))
            .substr(0, 4);
    }
    // As another program would that knows the layout.
    void SetData(const ByteVector& data) {
        std::memcpy(m_block[kData], data.begin(), static_cast<std::size_t>(data.size()));
        // The length must be set before the checksum is made, as Checksum() reads it and covers it
        // too.
        SetNumber(16, static_cast<std::uint32_t>(data.size()));
        std::memcpy(m_block[65728], Checksum().begin(), 4);
    }

    // Gives a value to everything that ExpectCleared() wants to see gone. 95 bytes are the most
    // that setPace() takes.
    void Fill() {
        m_cache.setAid(ByteVector("A0000001"));
        m_cache.setLastUpdate(ByteVector("0102"));
        m_cache.setSmState(Filled('s', 16));
        m_cache.setPace(Filled('p', 95));
        m_cache.setPaceType(3);
        m_cache.setPaceActive(true);
        m_cache.setOffCardSessionPin(true);
        m_cache.setDataObject(CCardCache::FileData, ByteVector("01"), Value(ByteVector("AA")));
    }
    void ExpectCleared() const {
        EXPECT_EQ(Bytes(0, 80), Filled(0, 80));
        // The three markers are the exception: they get new values when the block is cleared, and
        // none of their bytes may be 0.
        EXPECT_GT(Bytes(80, 12).Min(), 0);
        EXPECT_EQ(Bytes(92, 65728 - 92), Filled(0, 65728 - 92));
        EXPECT_EQ(Bytes(65728, 4), Checksum());
        EXPECT_EQ(Bytes(65732, kSize - 65732), Filled(0, kSize - 65732));
        EXPECT_TRUE(m_cache.aid().empty() && m_cache.lastUpdate().empty());
        EXPECT_TRUE(m_cache.smState().empty() && m_cache.pace().empty());
    }

    // With the process id, so that test programs that run at the same time don't share a block.
    const std::string m_name = "test" + std::to_string(getpid());
    CCardCache m_cache{m_name};
    const SCU::SharedMemory m_block{"CARDCACHE_MAP_" + m_name, kSize};
};

TEST_F(CardCacheTest, LayoutThatOthersReadToo) {
    ExpectCleared();
    EXPECT_EQ(m_cache.uniqueName(), "CARDCACHE_MAP_" + m_name);
    Fill();
    // Six numbers: 4 bytes of AID, 2 of the last update, an unused-looking 0 here, 32 of state, 10
    // of data and 96 of PACE. The last two secrets are longer than what was set, 16 and 95 bytes,
    // because they are encrypted with padding.
    EXPECT_EQ(Bytes(0, 24), ByteVector("040000000200000000000000200000000A00000060000000"));
    EXPECT_EQ(Bytes(24, 16), ByteVector("A0000001000000000000000000000000"));
    EXPECT_EQ(Bytes(40, 4), ByteVector("01020000"));
    // Container E1 with 8 bytes, in it record 30 with 6 bytes, in that the key 01 under tag 80 and
    // the value object 0401AA.
    EXPECT_EQ(Data(), ByteVector("E10830068001010401AA"));
    EXPECT_EQ(Bytes(65728, 4), Checksum());
    // PACE type 3, PACE active, and the PIN flag, as numbers of 4 bytes.
    EXPECT_EQ(Bytes(65832, 12), ByteVector("030000000100000001000000"));
    ByteVector state = Bytes(92, 32);
    EXPECT_NE(state.substr(0, 16), Filled('s', 16));
    m_cache.decrypt(state);
    EXPECT_EQ(state, Filled('s', 16));

    m_cache.setPaceActive(false);
    m_cache.setAid(ByteVector("B0"));
    EXPECT_FALSE(m_cache.paceActive());
    // The shorter AID must not leave the end of the longer one behind it.
    EXPECT_EQ(Bytes(24, 16), ByteVector("B0000000000000000000000000000000"));
}

TEST_F(CardCacheTest, OtherProcessFindsEverything) {
    Fill();
    test::ChildProcess other([this](const test::ChildProcess::Parent&) {
        // Opened by name in the child, so what it finds comes from the block and not from memory
        // copied by the fork.
        CCardCache cache(m_name);
        const bool same =
            cache.aid() == ByteVector("A0000001") && cache.lastUpdate() == ByteVector("0102") &&
            cache.smState() == Filled('s', 16) && cache.pace() == Filled('p', 95) &&
            cache.paceType() == 3 && cache.paceActive() && cache.getOffCardSessionPin() &&
            cache.dataObject(CCardCache::FileData, ByteVector("01")).data() == ByteVector("AA");
        m_cache.setSmState(ByteVector()); // through what came with the fork
        return same ? 0 : 1;
    });
    EXPECT_EQ(other.Join(), 0);
    EXPECT_TRUE(m_cache.smState().empty());
    // Even an empty state is stored encrypted, as one block of padding, so its length is 16 and
    // not 0.
    EXPECT_EQ(Number(12), 16U);
}

TEST_F(CardCacheTest, RefusedArgumentsChangeNothing) {
    Fill();
    const ByteVector before = Bytes(0, kSize);
    const ByteVector none, key("01");
    const CCardCache::DataTypeTag type = CCardCache::FileData;
    // The limits from both sides: an AID has 1 to 16 bytes, a last update 1 to 40, a PACE secret 1
    // to 95, and a state up to 95 but may be empty. Keys and values of data objects must not be
    // empty either, though a value object may have no content.
    const std::function<void()> refused[] = {
        [&] { m_cache.setAid(none); },
        [&] { m_cache.setAid(Filled('a', 17)); },
        [&] { m_cache.setLastUpdate(none); },
        [&] { m_cache.setLastUpdate(Filled('a', 41)); },
        [&] { m_cache.setSmState(Filled('a', 96)); },
        [&] { m_cache.setPace(none); },
        [&] { m_cache.setPace(Filled('a', 96)); },
        [&] { m_cache.setPaceType(-1); },
        [&] { m_cache.marker(static_cast<IAS::MarkerCounter>(3)); },
        [&] { m_cache.updateMarker(static_cast<IAS::MarkerCounter>(-1)); },
        [&] { m_cache.dataObject(type, none); },
        [&] { m_cache.setDataObject(type, none, Value(key)); },
        [&] { m_cache.setDataObject(type, key, CBerTlv()); },
        [&] { m_cache.removeDataObject(type, none); },
    };
    for (std::size_t i = 0; i < std::size(refused); ++i)
        EXPECT_EQ(FailureOf(refused[i]), VC::ExcFail) << i;
    // Compares the whole block, so a refused call may not even touch a length, a marker or the
    // checksum.
    EXPECT_EQ(Bytes(0, kSize), before);
}

TEST_F(CardCacheTest, RecordsKeepTheirPlaces) {
    struct Case {
        std::function<void()> change;
        const char* data;
    };
    const auto set = [&](CCardCache::DataTypeTag type, const char* key, const char* value) {
        return [=] { m_cache.setDataObject(type, ByteVector(key), Value(ByteVector(value))); };
    };
    const auto remove = [&](CCardCache::DataTypeTag type, const char* key) {
        return [=] { m_cache.removeDataObject(type, ByteVector(key)); };
    };
    const CCardCache::DataTypeTag file = CCardCache::FileData, key = CCardCache::PublicKeyData;
    // Each row works on what the row before it left, so their order matters. A new record goes to
    // the end of its own container, even if another container follows, and a longer value moves
    // what stands behind it. Removing a key that isn't there changes nothing. Removing the last
    // record leaves the empty container E100, while removeDataObjects() takes the container away
    // too.
    const Case cases[] = {
        {set(key, "01", "AA"), "E308 30068001010401AA"},
        {set(file, "01", ""), "E308 30068001010401AA E107 30058001010400"},
        {set(key, "02", "BB"), "E310 30068001010401AA 30068001020401BB E107 30058001010400"},
        {set(key, "01", "CCDD"), "E311 30078001010402CCDD 30068001020401BB E107 30058001010400"},
        {remove(key, "03"), "E311 30078001010402CCDD 30068001020401BB E107 30058001010400"},
        {remove(key, "01"), "E308 30068001020401BB E107 30058001010400"},
        {remove(file, "01"), "E308 30068001020401BB E100"},
        {[&] { m_cache.removeDataObjects(key); }, "E100"},
        {set(file, "0102", "EE"), "E109 3007800201020401EE"},
    };
    for (const Case& c : cases) {
        c.change();
        EXPECT_EQ(Data(), ByteVector(c.data)) << c.data;
    }
    m_cache.check();
    EXPECT_EQ(m_cache.dataObject(file, ByteVector("0102")).data(), ByteVector("EE"));
    // The key 01 is the beginning of the stored key 0102 and still must not match it.
    EXPECT_TRUE(m_cache.dataObject(file, ByteVector("01")).isNull());
    EXPECT_TRUE(m_cache.dataObject(key, ByteVector("0102")).isNull());
}

TEST_F(CardCacheTest, MarkersNeverRepeat) {
    for (const IAS::MarkerCounter counter : kAllMarkers) {
        const unsigned before = m_cache.marker(counter);
        SetNumber(80 + 4 * counter, 0xFFFFFFFF);
        // The count goes on from 0xFFFFFFFF with 1 and leaves out 0.
        EXPECT_EQ(m_cache.updateMarker(counter), 1U);
        EXPECT_EQ(m_cache.updateMarker(counter), 2U);
        m_cache.clear();
        // Clearing must not start the count again: whoever remembers 1, 2 or the first value has
        // to notice that something happened.
        EXPECT_GT(m_cache.marker(counter), 2U);
        EXPECT_NE(m_cache.marker(counter), before);
    }
}

TEST_F(CardCacheTest, ProcessesCountTogether) {
    constexpr unsigned kCounts = 500;
    const unsigned before = m_cache.marker(IAS::TriesMarker);
    const auto count = [&](const test::ChildProcess::Parent&) {
        CCardCache cache(m_name);
        for (unsigned i = 0; i < kCounts; ++i)
            cache.updateMarker(IAS::TriesMarker);
        return 0;
    };
    test::ChildProcess first(count), second(count);
    // Others come and go meanwhile, and none of them takes a change for damage.
    for (unsigned i = 0; i < kCounts; ++i)
        CCardCache(m_name).check();
    EXPECT_EQ(first.Join() + second.Join(), 0);
    // 1000 counts from two children. One lost update, or a block cleared because a change under
    // way looked like damage, would give another number.
    EXPECT_EQ(m_cache.marker(IAS::TriesMarker) - before, 2 * kCounts);
}

TEST_F(CardCacheTest, AnyDamagedByteClears) {
    Fill();
    // 192 + 10 = 202, so the loop damages each byte that the checksum covers, one at a time.
    const int end = kData + Data().size();
    for (int offset = 0; offset < end; ++offset) {
        *m_block[offset] ^= 0x55;
        m_cache.check();
        EXPECT_EQ(Number(16), 0U) << offset;
        EXPECT_TRUE(m_cache.aid().empty()) << offset;
        // The block was cleared, so the next offset needs its contents again.
        Fill();
    }
    // The PACE secret and the three numbers lie behind the checksum, and a change there doesn't
    // clear the block.
    for (const int uncovered : {65732, 65832, 65836, 65840}) {
        *m_block[uncovered] ^= 0x55;
        m_cache.check();
        EXPECT_FALSE(m_cache.aid().empty()) << uncovered;
    }
    m_cache.clear();
    ExpectCleared();
}

TEST_F(CardCacheTest, FullStoreClearsEverything) {
    Fill();
    const ByteVector key("02");
    // Finds the largest value that fits by trying one byte less each time. A value that doesn't
    // fit clears the block, which shows as a data length of 0 and is why Fill() comes again in
    // each round. With length fields of 3 bytes for the long objects the headers take 4 + 4 + 3 +
    // 4 bytes and the first record 8, so 65536 - 23 = 65513 bytes fit.
    int size = kDataSize;
    do {
        Fill();
        m_cache.setDataObject(CCardCache::FileData, key, Value(Filled('a', --size)));
    } while (Number(16) == 0);
    EXPECT_EQ(Number(16), static_cast<std::uint32_t>(kDataSize));
    EXPECT_EQ(m_cache.dataObject(CCardCache::FileData, key).data(), Filled('a', size));
    // The store is full to the last byte, so even a record with an empty value is too much, and
    // everything goes.
    m_cache.setDataObject(CCardCache::PublicKeyData, key, Value(ByteVector()));
    ExpectCleared();
}

TEST_F(CardCacheTest, ForeignDataAreNeverTrusted) {
    const ByteVector one("01");
    struct Case {
        const char* data;
        bool isKept;
    };
    // SetData() gives each row a valid checksum, so just the structure of the data decides whether
    // they are kept.
    for (const Case& c : {Case{"E10830068001010401AA", true},
                          {"E10830068001010401AAE100", false}, // two containers
                          {"E1083006810101 0401AA", false},    // no key
                          {"E1023000", false},
                          {"E107 0401AA 3002 8000", true}, // something else beside records
                          {"E10830068001010401", false},
                          {"E184FFFFFFFF", false},
                          {"E1FF", false},
                          {"FF", false},
                          {"5F8101000000", true}}) {
        SetData(ByteVector(c.data));
        m_cache.check();
        m_cache.dataObject(CCardCache::FileData, one);
        EXPECT_EQ(Number(16) != 0, c.isKept) << c.data;
    }

    std::mt19937 random(1);
    Fill();
    // 130 bytes need a length field of two bytes, 8182. The headers and the first record then take
    // up the first 20 bytes of the data, so changes among the first 30 mostly hit tags, lengths
    // and keys.
    m_cache.setDataObject(CCardCache::FileData, ByteVector("02"), Value(Filled('a', 130)));
    const ByteVector good = Data();
    for (int round = 0; round < 5000; ++round) {
        ByteVector data(good);
        for (int i = 0; i < 2; ++i)
            data[static_cast<int>(random() % 30)] = static_cast<unsigned char>(random());
        SetData(data);
        // The lengths of AID, last update, state and PACE. They are changed after SetData() has
        // made the checksum, and may point far beyond their fields.
        for (const int length : {0, 4, 12, 20})
            if (random() % 8 == 0)
                SetNumber(length, random());
        m_cache.aid();
        m_cache.lastUpdate();
        // A state or secret that can't be decrypted may be refused, while aid() and lastUpdate()
        // above must return.
        FailureOf([&] { m_cache.smState(); });
        FailureOf([&] { m_cache.pace(); });
        m_cache.dataObject(CCardCache::FileData, one);
        m_cache.removeDataObject(CCardCache::FileData, one);
        m_cache.setDataObject(CCardCache::FileData, one, Value(one)); // may find damage and clear
        m_cache.removeDataObjects(CCardCache::PublicKeyData);
        // If the first attempt found damage and cleared the block, the second one must succeed on
        // the empty block.
        if (m_cache.dataObject(CCardCache::FileData, one).isNull())
            m_cache.setDataObject(CCardCache::FileData, one, Value(one));
        ASSERT_EQ(m_cache.dataObject(CCardCache::FileData, one).data(), one) << data;
    }
}

TEST_F(CardCacheTest, SecretsOfAnyLength) {
    for (const int size : {0, 1, 15, 16, 17, 95}) {
        ByteVector value = Filled(0, size); // zeros look like the padding
        m_cache.encrypt(value);
        // Always 1 to 16 bytes of padding: 15 bytes become 16, but 16 become 32.
        EXPECT_EQ(value.size(), size / 16 * 16 + 16);
        m_cache.decrypt(value);
        EXPECT_EQ(value, Filled(0, size));
    }
    ByteVector unpadded = Filled('a', 17);
    EXPECT_EQ(FailureOf([&] { m_cache.decrypt(unpadded); }), VC::ExcEncryptedDataInvalid);
    // The argument is decrypted in place, so a refusal must leave it as it was.
    EXPECT_EQ(unpadded, Filled('a', 17));
    m_cache.setPace(Filled('p', 20));
    *m_block[65732 + 4] ^= 1;
    // The checksum doesn't cover this secret, so the decryption itself has to notice the changed
    // bit.
    EXPECT_EQ(FailureOf([&] { m_cache.pace(); }), VC::ExcEncryptedDataInvalid);
}

TEST_F(CardCacheTest, GoesOnWithTheOthersAfterLogout) {
    Fill();
    // Takes the files away while m_cache still has the old block mapped. The next object with this
    // name then gets a new block.
    for (const std::string& file : test::SharedMemoryFiles())
        std::filesystem::remove(file);
    CCardCache other(m_name);
    // The old object must have moved to the new block, which is empty, instead of reading its own
    // old one.
    EXPECT_TRUE(m_cache.aid().empty());
    ByteVector secret = Filled('a', 5);
    m_cache.encrypt(secret);
    // Works if both objects use the same key, the one that belongs to the new block.
    other.decrypt(secret);
    EXPECT_EQ(secret, Filled('a', 5));
    m_cache.setAid(ByteVector("B0"));
    EXPECT_EQ(other.aid(), ByteVector("B0"));
}

// Nobody checks the block between the writer's end and the next use.
TEST_F(CardCacheTest, KilledWriterTakesNothingAway) {
    const ByteVector key("01");
    std::mt19937 random(1);
    int cutOff = 0; // in the middle of a change
    // At least 100 rounds, and more until one writer was killed in the middle of a change, since
    // otherwise the test would have shown nothing.
    for (int round = 0; round < 100 || cutOff == 0; ++round) {
        Fill();
        test::ChildProcess writer([&](const test::ChildProcess::Parent& parent) {
            CCardCache cache(m_name);
            for (char letter = 'a';; letter = letter == 'a' ? 'b' : 'a') {
                cache.setDataObject(CCardCache::PublicKeyData, key, Value(Filled(letter, 30000)));
                cache.setAid(Filled(letter, 16));
                parent.Report('s');
            }
            return 0;
        });
        // Waits until both values were written once. The AID from Fill() has different bytes and
        // would fail the comparison below.
        writer.Next();
        usleep(random() % 3000);
        writer.Kill();
        // A length that no store can have marks a change that was begun and not ended.
        cutOff += Number(16) > kDataSize ? 1 : 0;
        // The writer uses one letter for a whole value, so equal smallest and largest bytes mean
        // the old value or the new one, but no mixture.
        for (const ByteVector& written :
             {m_cache.aid(), m_cache.dataObject(CCardCache::PublicKeyData, key).data()})
            ASSERT_TRUE(!written.empty() && written.Min() == written.Max());
        // What the writer didn't touch must still be there, although it lies in the same block.
        ASSERT_EQ(m_cache.dataObject(CCardCache::FileData, key).data(), ByteVector("AA"));
        ASSERT_EQ(m_cache.pace(), Filled('p', 95));
        m_cache.check();
        ASSERT_FALSE(m_cache.aid().empty()) << "no damage is left";
    }
}

TEST_F(CardCacheTest, Files) {
    IAS::CCiaFileCache files(m_cache);
    CCardCache other(m_name);
    const IAS::CCiaFileCache otherFiles(other);
    const ByteVector key("3F002F00");
    IAS::CFileControlParameters fcp(IAS::CFileControlParameters::TransparentEF), found;
    fcp.setSize(300);
    ByteVector data;

    files.purge(key);
    // Content can't be stored before create() has stored the control parameters.
    EXPECT_FALSE(files.putData(key, key));
    EXPECT_FALSE(otherFiles.getData(key, data) || otherFiles.getFcp(key, found));
    files.create(key, fcp);
    EXPECT_FALSE(otherFiles.getData(key, data));
    EXPECT_TRUE(files.putData(key, Filled('a', 300)));
    EXPECT_TRUE(files.putData(key, Filled('b', 300)));
    EXPECT_TRUE(otherFiles.getFcp(key, found) && otherFiles.getData(key, data));
    EXPECT_EQ(found.size(), 300);
    EXPECT_EQ(data, Filled('b', 300));
    // Creating the file again drops its old content and keeps the parameters.
    files.create(key, fcp);
    EXPECT_TRUE(otherFiles.getFcp(key, found));
    EXPECT_FALSE(otherFiles.getData(key, data));
    files.purge(key);
    EXPECT_FALSE(otherFiles.getFcp(key, found));

    // Objects under the right key that aren't what the file cache writes: they are refused and not
    // taken for a missing file.
    for (const char* const foreign : {"0400", "3000", "3003810100"}) {
        m_cache.setDataObject(CCardCache::FileData, key, CBerTlv(ByteVector(foreign)));
        EXPECT_EQ(FailureOf([&] { files.getFcp(key, found); }), VC::ExcFail) << foreign;
        EXPECT_EQ(FailureOf([&] { files.putData(key, data); }), VC::ExcFail) << foreign;
    }
}

} // namespace
