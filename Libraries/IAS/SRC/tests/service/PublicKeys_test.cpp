// Public keys come on a card, into the places for key pairs there, and go.
#include "IAS/SRC/Objects/VlmPublicKey.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/Objects/KeyPlaces.h"
#include "KeyNumbers.h"
#include "OpenedCard.h"
#include "WrittenKeys.h"

namespace {

using IAS::CCioKey;
using IAS::CTransaction;
using IAS::IPublicEcKey;
using IAS::IPublicKey;
using IAS::IPublicRsaKey;
using IAS::VlmCard;
using test::FailureOf;
using test::IasCard;
using VC::ByteVector;
using Info = test::CardInformation;

// keyReferenceExists tells whether a record points to a place: the tests expect false for these
// two until a key is created, and false again once its last record is gone.
constexpr int kRsaPlace = 3; // the free ones
constexpr int kEcPlace = 4;

// What differs between the two sorts of key, so that one loop body tests both. The usedPlace
// already holds the pair that TestRsaKey or TestEcKey gives; otherKey is on the card nowhere yet,
// so it has to go to the freePlace.
struct Kind {
    const char* name;
    IAS::AsymKeyType type;
    int usedPlace;
    int freePlace;
    const char* otherKey;

    bool IsRsa() const { return type == IAS::RsaKeyType; }
};
constexpr Kind kRsa = {"RSA", IAS::RsaKeyType, IasCard::kRsaKey, kRsaPlace, "other-rsa.pem"};
constexpr Kind kEc = {"EC", IAS::EcKeyType, IasCard::kEcKey, kEcPlace, "other-ec.pem"};

// The pointer cast only asks whether the key is RSA, while the reference cast throws if it is not
// EC either. The setter itself may fail, for instance with ExcCardFull, so some tests call this
// within FailureOf.
void SetValue(IPublicKey& key, const test::Key& value) {
    if (auto* const rsa = dynamic_cast<IPublicRsaKey*>(&key))
        rsa->value(test::RsaBlobOf(value));
    else
        dynamic_cast<IPublicEcKey&>(key).value(test::EcBlobOf(value));
}

// The number that tells keys apart.
ByteVector NumberOf(const test::Key& key) {
    // The modulus for RSA and the x coordinate for EC. A point and its negative share x, which is
    // enough to tell the test's own keys apart.
    const bool isRsa = EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA;
    return test::NumberOf(key, isRsa ? OSSL_PKEY_PARAM_RSA_N : OSSL_PKEY_PARAM_EC_PUB_X);
}
// The same number, as the key object gives it. It is empty as long as the key has only a size or a
// curve.
ByteVector NumberOf(const IPublicKey& key) {
    if (const auto* const rsa = dynamic_cast<const IPublicRsaKey*>(&key))
        return rsa->value().modulus;
    return dynamic_cast<const IPublicEcKey&>(key).value().x;
}

// A key comes in two steps: Staged opens an update and sets the attributes, then SetValue and
// endUpdate complete it. Created does all of this at once; tests that change the usage or delay
// the value start from Staged. Each test holds a CTransaction while it calls these helpers.
class PublicKeysTest : public test::OpenedCardTest {
protected:
    // Staged, with the usage that goes with the card's places.
    static std::shared_ptr<IPublicKey> Staged(VlmCard& card, const Kind& kind) {
        const auto key = card.createPublicKey(0, IAS::PROT_FREE, IAS::kUserRole, kind.type);
        // The update stays open on return, so that a test can still change the usage before the
        // value is set. It is for the caller to end or cancel it.
        key->beginUpdate();
        key->label(kind.name);
        key->iD(ByteVector("77"));
        key->verify(true);
        // The RSA place is for signing and decrypting, so its public key must both verify and
        // encrypt. With only one of the two, setting the value fails with ExcCardFull.
        key->encrypt(kind.IsRsa());
        return key;
    }
    static std::shared_ptr<IPublicKey> Created(VlmCard& card, const Kind& kind,
                                               const test::Key& value) {
        const auto key = Staged(card, kind);
        SetValue(*key, value);
        key->endUpdate();
        return key;
    }
    // The card starts with two keys, RSA at 0 and EC at 1. A new one comes last, so the tests find
    // it with back().
    static std::vector<std::shared_ptr<IPublicKey>> Keys(VlmCard& card) {
        return card.enumPublicKeys(0, IAS::ACCESS_PUBLIC);
    }
    // What the place has, whatever the records say.
    static ByteVector NumberIn(VlmCard& card, const Kind& kind, int place) {
        // This goes by way of the key container and has the card read the key, so it still works
        // when no public key record points to the place.
        const IAS::CCioPrivateKey& container = *card.getKeyContainer(0, place);
        IAS::RsaPublicKeyBlob rsa;
        IAS::EcPublicKeyBlob ec;
        if (kind.IsRsa())
            card.getRsaPublicKey(0, container, rsa);
        else
            card.getEcPublicKey(0, container, ec);
        return kind.IsRsa() ? rsa.modulus : ec.x;
    }
};

TEST_F(PublicKeysTest, ComeAndGo) {
    for (const Kind& kind : {kRsa, kEc}) {
        SCOPED_TRACE(kind.name);
        const test::Key value = test::LoadKey(kind.otherKey);
        const auto card = Open();
        // Optional, so that it can end before the other card object begins its own. Both talk to
        // the same inserted card, and the two transactions must not overlap.
        std::optional<CTransaction> transaction(*card);
        const auto key = Created(*card, kind, value);
        EXPECT_EQ(Keys(*card).size(), 3U);
        // Compares pointers: the enumeration gives the very object that was created, not a second
        // one for the same record.
        EXPECT_EQ(Keys(*card).back(), key);
        EXPECT_TRUE(card->keyReferenceExists(0, kind.freePlace));
        EXPECT_EQ(key->protectionClass(IAS::CCioAccessControlRule::Update), IAS::kUserRole);

        transaction.reset();
        // A second card object knows nothing of the first one's key objects, so what it tells must
        // have been written to the card.
        const auto other = Open();
        transaction.emplace(*other);
        const auto seen = Keys(*other).back();
        EXPECT_EQ(seen->label(), kind.name);
        EXPECT_EQ(NumberOf(*seen), NumberOf(value));
        EXPECT_TRUE(seen->verify() && seen->modifiable() && !seen->priv() && !seen->local());
        EXPECT_EQ(seen->protectionClass(IAS::CCioAccessControlRule::Update), IAS::kUserRole);

        transaction.reset();
        transaction.emplace(*card);
        // Cleared here so that only the second creation counts. 0xDB is PUT DATA, which brings a
        // key value to the card; none is sent, since a place with this value is there already.
        m_inserted->ClearLog();
        const auto same = Created(*card, kind, value);
        EXPECT_EQ(Commands("db"), 0);
        // Two records now share one place. Removing the first must leave the value for the second;
        // only when that goes too is the place free and its number replaced.
        key->destroy();
        EXPECT_EQ(NumberOf(*same), NumberOf(value));
        same->destroy();
        EXPECT_EQ(Keys(*card).size(), 2U);
        EXPECT_FALSE(card->keyReferenceExists(0, kind.freePlace));
        EXPECT_NE(NumberIn(*card, kind, kind.freePlace), NumberOf(value));
    }
}

// As it is when the card makes a pair: the public key is there first, without its value.
TEST_F(PublicKeysTest, GetTheirValueLater) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const Kind& kind : {kRsa, kEc}) {
        SCOPED_TRACE(kind.name);
        const test::Key value = kind.IsRsa() ? test::TestRsaKey() : test::TestEcKey();
        const auto key = Staged(*card, kind);
        // These overloads take a size or a curve instead of a value, and endUpdate accepts the key
        // like that.
        if (kind.IsRsa())
            dynamic_cast<IPublicRsaKey&>(*key).value(2048);
        else
            dynamic_cast<IPublicEcKey&>(*key).value(test::kCurve);
        key->endUpdate();
        EXPECT_TRUE(NumberOf(*key).empty());

        m_inserted->ClearLog();
        key->beginUpdate();
        SetValue(*key, value);
        key->endUpdate();
        // The value is that of the pair in the used place, so the record only has to be joined to
        // it and no PUT DATA is needed.
        EXPECT_EQ(Commands("db"), 0);
        EXPECT_EQ(NumberOf(*key), NumberOf(value));
        key->destroy();
        // Unlike the free place in ComeAndGo, this one keeps its number when the record goes,
        // because the pair was there before.
        EXPECT_EQ(NumberIn(*card, kind, kind.usedPlace), NumberOf(value));
    }
}

TEST_F(PublicKeysTest, AreThereOrNotWhateverTheCardRefuses) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const Kind& kind : {kRsa, kEc}) {
        const test::Key value = test::LoadKey(kind.otherKey);
        bool isDone = false;
        // Each round lets one more writing command through before the refusal. If creation took
        // four of them, rounds 0 to 3 would fail and round 4 would meet no refusal and end the
        // loop.
        for (int n = 0; !isDone; ++n) {
            SCOPED_TRACE(std::string(kind.name) + " " + std::to_string(n));
            m_interference->Refuse({0xDB, 0xD6}, n);
            isDone = FailureOf([&] { Created(*card, kind, value); }).empty();
            // Must come before the checks, so that nothing they or the next round's preparations
            // send is refused.
            m_interference->Stop();
            // A failed creation must leave neither a record nor a claim on the place. The next
            // round relies on that too, as it starts again from two keys.
            EXPECT_EQ(Keys(*card).size(), isDone ? 3U : 2U);
            EXPECT_EQ(card->keyReferenceExists(0, kind.freePlace), isDone);
        }
        EXPECT_EQ(NumberOf(*Keys(*card).back()), NumberOf(value));
        // 0xD6 is UPDATE BINARY. With the first one refused, destroy must fail and leave the key
        // whole, so that a second try can still remove it.
        m_interference->Refuse({0xD6}, 0);
        EXPECT_NE(FailureOf([&] { Keys(*card).back()->destroy(); }), "");
        m_interference->Stop();
        EXPECT_EQ(NumberOf(*Keys(*card).back()), NumberOf(value));
        Keys(*card).back()->destroy();
        EXPECT_EQ(Keys(*card).size(), 2U);
    }
}

TEST_F(PublicKeysTest, WantAPlaceThatFitsTheirUsage) {
    const auto card = Open();
    const CTransaction transaction(*card);
    // Each case alters the usage of a staged key. An empty failure means that a place was found.
    // Recovering verification can stand in for plain verification, and wrapping for encryption,
    // but neither side may be missing; an extra derive does no harm for EC.
    const struct {
        const Kind& kind;
        void (*change)(IPublicKey& key);
        const char* failure;
    } kCases[] = {
        {kRsa, [](IPublicKey& key) { key.encrypt(false); }, VC::ExcCardFull},
        {kRsa, [](IPublicKey& key) { key.verify(false); }, VC::ExcCardFull},
        {kRsa,
         [](IPublicKey& key) {
             key.verify(false);
             key.verifyRecover(true);
             key.encrypt(false);
             key.wrap(true);
         },
         ""},
        {kEc, [](IPublicKey& key) { key.verify(false); }, VC::ExcCardFull},
        {kEc, [](IPublicKey& key) { key.derive(true); }, ""},
    };
    for (const auto& each : kCases) {
        const auto key = Staged(*card, each.kind);
        each.change(*key);
        // The place is chosen when the value is set, so the failure shows here and not in
        // endUpdate.
        EXPECT_EQ(FailureOf([&] { SetValue(*key, test::LoadKey(each.kind.otherKey)); }),
                  each.failure)
            << &each - kCases;
    }
}

TEST_F(PublicKeysTest, TellAndChangeTheirRecords) {
    const auto card = Open();
    std::optional<CTransaction> transaction(*card);
    const auto rsa = std::dynamic_pointer_cast<IPublicRsaKey>(Keys(*card).at(0));
    const auto ec = std::dynamic_pointer_cast<IPublicEcKey>(Keys(*card).at(1));
    // The casts give null for a key of the other sort, so this also checks the order of the
    // records.
    ASSERT_TRUE(rsa != nullptr && ec != nullptr);
    EXPECT_EQ(rsa->keySizeBits(), 2048);
    EXPECT_EQ(ec->curve(), test::kCurve);
    EXPECT_TRUE(rsa->encrypt() && rsa->wrap() && rsa->verify() && rsa->destroyable());
    EXPECT_FALSE(rsa->verifyRecover() || rsa->derive() || rsa->local() || rsa->copyable());

    rsa->beginUpdate();
    EXPECT_EQ(FailureOf([&] { rsa->value(2048); }), VC::ExcAttributeReadOnly);
    EXPECT_EQ(FailureOf([&] { SetValue(*rsa, test::MakeRsaKey(1024, {3}, 0)); }),
              VC::ExcIllegalParameter);
    // Only the first is a whole DER sequence and nothing else: 0400 is an octet string, and 300000
    // has a byte too many. The later two are passed over without an exception, and 3000 stays.
    rsa->subject(ByteVector("3000"));
    rsa->subject(ByteVector("0400"));
    rsa->subject(ByteVector("300000"));
    rsa->local(true);
    rsa->wrap(false);
    rsa->startDate(IAS::Date().fromBER("20240229120000Z"));
    // This takes effect with endUpdate, so the other changes of the same update are still written.
    // After that, beginUpdate fails.
    rsa->modifiable(false);
    // Still the old value: wrap(false) is only staged and shows after endUpdate.
    EXPECT_TRUE(rsa->wrap());
    rsa->endUpdate();
    transaction.reset();
    const auto other = Open();
    transaction.emplace(*other);
    const auto changed = Keys(*other).at(0);
    EXPECT_EQ(changed->subject(), ByteVector("3000"));
    EXPECT_EQ(changed->startDate().toBER(), "20240229120000Z");
    EXPECT_TRUE(changed->local() && changed->encrypt() && !changed->wrap());

    transaction.reset();
    transaction.emplace(*card);
    EXPECT_EQ(FailureOf([&] { rsa->beginUpdate(); }), VC::ExcAttributeReadOnly);
    EXPECT_EQ(FailureOf([&] { rsa->subject(ByteVector("0400")); }), VC::ExcAttributeReadOnly);

    EXPECT_EQ(FailureOf([&] { card->createPublicKey(0, 1, 1, IAS::RsaKeyType); }),
              VC::ExcIllegalParameter);
    const auto fresh = std::dynamic_pointer_cast<IPublicEcKey>(Staged(*card, kEc));
    // A curve is named by its object identifier. This one is well formed but no curve that can be
    // used, while prime256v1 is no identifier at all, hence the different errors.
    EXPECT_EQ(FailureOf([&] { fresh->value("1 2 3"); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { fresh->value("prime256v1"); }), VC::ExcBERIllegalObjectIdentifier);
    fresh->cancelUpdate();
    // cancelUpdate has closed the update, so there is none left to end. The key can still be
    // destroyed.
    EXPECT_EQ(FailureOf([&] { fresh->endUpdate(); }), VC::ExcAttributeReadOnly);
    fresh->destroy();
}

// ---- Places ----

TEST_F(PublicKeysTest, GetTheSmallestPlaceThatFits) {
    IAS::CCryptoInfoObjectFile<IAS::CCioPrivateKey> list;
    int reference = 10;
    const auto add = [&](IAS::CCioPrivateKey& place) {
        // RSA places get 10 to 13 and EC places 14 to 16, in the order of the two loops below; the
        // expected results are these numbers.
        place.setKeyReference(reference++);
        place.setFlags(IAS::CCioObject::Modifiable);
        list.append(place);
    };
    for (const int bits : {1024, 3072, 2048, 2048}) {
        IAS::CCioPrivateRSAKey place;
        place.setModulusLength(bits);
        add(place);
    }
    for (const char* const size : {"2 999 0 384", "1 2 840 10045 3 1 7", "2 999 0 256"}) {
        IAS::CCioPrivateECKey place;
        SetCurve(place, size);
        add(place);
    }
    // Has to be there before Open, so that the card object finds this list.
    m_card->AddFile(Info::kKeyContainers, test::BytesOf(list));
    const auto card = Open();
    const CTransaction transaction(*card);
    // Gives either the reference or the failure, since text stays empty when TakeFree throws. The
    // predicate rules out 10, as if a key had it already.
    const auto found = [&](const auto& places, int bits) {
        std::string text;
        const std::string failure = FailureOf([&] {
            text = std::to_string(
                places.TakeFree(bits, [](const auto& place) { return place.keyReference() != 10; })
                    .keyReference());
        });
        return text + failure;
    };
    const IAS::KeyPlaces<IAS::CCioPrivateRSAKey> rsa(*card, 0);
    // 10 would fit exactly but is ruled out. Of the rest, 2048 bits is less than the 3072 of 11,
    // and 12 comes before its equal 13. From 2049 bits on only 11 is large enough, and for 4096
    // there is none.
    EXPECT_EQ(found(rsa, 1024), "12");
    EXPECT_EQ(found(rsa, 2048), "12");
    EXPECT_EQ(found(rsa, 2049), "11");
    EXPECT_EQ(found(rsa, 4096), VC::ExcCardFull);
    const IAS::KeyPlaces<IAS::CCioPrivateECKey> ec(*card, 0);
    // With 0 bits the smallest place will do. Although 15 also has a curve of 256 bits and comes
    // first, 16 is taken; 257 bits need the 384 of 14.
    EXPECT_EQ(found(ec, 0), "16");
    EXPECT_EQ(found(ec, 256), "16");
    EXPECT_EQ(found(ec, 257), "14");
}

} // namespace
