// Secrets that processes of one user keep for the card in the reader.
#include "IAS/SRC/UserAuthentication/AuthCache.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "OpenedCard.h"
#include "VectorOf.h"

#include <chrono>
#include <thread>

namespace {

using IAS::CAuthCache;
using IAS::CCardCache;
using test::ChildProcess;
using test::FailureOf;
using VC::ByteVector;
using Data = CAuthCache::AuthData;

const char* const kNotConnected = VC::ExcFunctionNotAllowed;

ByteVector AuthId() {
    return ByteVector("AD01");
}

Data WithPin(const char* pin, CAuthCache::ShareOption option = CAuthCache::Shared) {
    return {option, "", VC::AsByteVector(pin)};
}

// "shared 1234/" with the session PIN behind the stroke.
std::string Text(const Data& data) {
    constexpr const char* kOptions[] = {"none ", "here ", "shared "};
    return kOptions[data.shareOption] + data.text + VC::AsString(data.pin) + "/" +
           VC::AsString(data.sessionPin);
}

class AuthCacheTest : public test::OpenedCardTest {
protected:
    static std::string Restored(const CAuthCache& cache, int cia = 0) {
        return Text(cache.restore(cia, AuthId()));
    }
    static bool EndsSoon(const CAuthCache& cache) {
        using namespace std::chrono_literals;
        for (int i = 0; i < 200 && cache.isConnected(); ++i)
            std::this_thread::sleep_for(10ms);
        return !cache.isConnected();
    }
};

TEST_F(AuthCacheTest, GivesBackWhatWasSaved) {
    const auto card = Open();
    CAuthCache cache(*card);
    ASSERT_TRUE(cache.isConnected());
    EXPECT_EQ(Restored(cache), "none /");
    const Data kCases[] = {
        WithPin("1234"),
        {CAuthCache::Shared, "text ", ByteVector(), VC::AsByteVector("session")},
        WithPin(""),
        {CAuthCache::OnlyHere, "text ", VC::AsByteVector("1234"), VC::AsByteVector("session")},
        WithPin("", CAuthCache::OnlyHere),
    };
    for (const Data& data : kCases) {
        cache.save(0, AuthId(), data);
        EXPECT_EQ(Restored(cache), Text(data));
    }
    cache.save(1, AuthId(), WithPin("4321"));
    cache.purgeLocal(0);
    EXPECT_EQ(Restored(cache), "none /");
    EXPECT_EQ(Restored(cache, 1), "shared 4321/");
    cache.purge(CAuthCache::Shared);
    EXPECT_EQ(Text(cache.readShared(1, AuthId())), "none /");

    EXPECT_EQ(FailureOf([&] { cache.save(0, AuthId(), {}); }), VC::ExcIllegalParameter);
    for (const int cia : {-1, 256})
        EXPECT_EQ(FailureOf([&] { cache.restore(cia, AuthId()); }), VC::ExcIllegalParameter);
}

TEST_F(AuthCacheTest, StoresSecretsEnciphered) {
    const auto card = Open();
    CAuthCache cache(*card);
    cache.save(1, AuthId(), WithPin("1234"));
    const IAS::CBerTlv record =
        card->cardCache()->dataObject(CCardCache::AuthenticationData, ByteVector("01AD01"));
    ASSERT_EQ(record.tag(), 0x30U);
    const std::vector<IAS::CBerTlv> elements = record.getSubTlvs();
    ASSERT_EQ(elements.size(), 1U);
    EXPECT_EQ(elements[0].tag(), 0x81U);
    ByteVector secret = elements[0].data();
    EXPECT_EQ(secret.size(), 16);
    EXPECT_NE(secret.substr(0, 4), VC::AsByteVector("1234"));
    card->cardCache()->decrypt(secret);
    EXPECT_EQ(secret, VC::AsByteVector("1234"));
}

TEST_F(AuthCacheTest, ProcessesShareWhatBothHaveSaved) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        const auto card = Open();
        CAuthCache cache(*card);
        const bool isUnknown = Restored(cache) == "none /" &&
                               Text(cache.readShared(0, AuthId())) == "shared 1234/" &&
                               !cache.compare(0, AuthId(), WithPin("4321"), CAuthCache::PinPart);
        const bool isEqual = cache.compare(0, AuthId(), WithPin("1234"), CAuthCache::PinPart) &&
                             Restored(cache) == "shared 1234/";
        cache.save(0, AuthId(), WithPin("5678"));
        parent.Report(isUnknown && isEqual ? 'y' : 'n');
        parent.Wait();
        cache.purgeLocal(0); // what it doesn't use itself any more is purged, too
        cache.purge(0, AuthId());
        return 0;
    });
    const auto card = Open();
    CAuthCache cache(*card);
    cache.save(0, AuthId(), WithPin("1234"));
    other.Tell();
    EXPECT_EQ(other.Next(), 'y');
    EXPECT_EQ(Restored(cache), "shared 5678/");
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Restored(cache), "none /");
}

TEST_F(AuthCacheTest, OtherUsersAndForkedProcessesGetNothing) {
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    ChildProcess other(
        [this](const auto& parent) {
            parent.Wait();
            CCardCache cache(IAS::SharedNameOf(test::PcscService::kReader));
            const bool isEmpty =
                cache.dataObject(CCardCache::AuthenticationData, ByteVector("00AD01")).isNull();
            return isEmpty ? 0 : 1;
        },
        kNobody);
    const auto card = Open();
    auto cache = std::make_unique<CAuthCache>(*card);
    cache->save(0, AuthId(), WithPin("1234"));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);

    ChildProcess child([&](const auto&) {
        const bool isRefused = FailureOf([&] { cache->restore(0, AuthId()); }) == kNotConnected;
        cache->purgeLocal(0);
        cache.reset();
        return isRefused ? 0 : 1;
    });
    EXPECT_EQ(child.Join(), 0);
    EXPECT_EQ(Restored(*cache), "shared 1234/");
}

TEST_F(AuthCacheTest, ForgetsEverythingWithTheCard) {
    const auto card = Open();
    CAuthCache cache(*card);
    cache.save(0, AuthId(), WithPin("1234"));
    cache.save(1, AuthId(), WithPin("1234", CAuthCache::OnlyHere));
    m_inserted->Pull();
    EXPECT_TRUE(EndsSoon(cache));
    EXPECT_TRUE(card->cardCache()
                    ->dataObject(CCardCache::AuthenticationData, ByteVector("00AD01"))
                    .isNull());
    EXPECT_EQ(FailureOf([&] { cache.restore(1, AuthId()); }), kNotConnected);
    EXPECT_EQ(FailureOf([&] { cache.save(0, AuthId(), WithPin("1234")); }), kNotConnected);
    EXPECT_EQ(FailureOf([&] { cache.purge(0, AuthId()); }), VC::ExcObjectNotFound);
}

// Whichever notices it first.
TEST_F(AuthCacheTest, SecretsOfOneCardNeverReachTheNext) {
    const auto first = Open();
    CAuthCache old(*first);
    old.save(0, AuthId(), WithPin("1234"));
    Exchange(IssuedCard());
    const auto second = Open();
    CAuthCache cache(*second);
    EXPECT_EQ(FailureOf([&] { old.save(0, AuthId(), WithPin("1234")); }), kNotConnected);
    EXPECT_EQ(Text(cache.readShared(0, AuthId())), "none /");
    cache.save(0, AuthId(), WithPin("5678"));
    EXPECT_TRUE(EndsSoon(old));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(Restored(cache), "shared 5678/");
}

} // namespace
