// Private keys come on a card, are changed there, and go.
#include "IAS/SRC/Objects/VlmPrivateKey.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/Commands/CardException.h"
#include "KeyNumbers.h"
#include "OpenedCard.h"
#include "Tlv.h"

#include <openssl/param_build.h>

namespace {

using IAS::CCioKey;
using IAS::CTransaction;
using IAS::IPrivateEcKey;
using IAS::IPrivateKey;
using IAS::IPrivateRsaKey;
using IAS::VlmCard;
using test::FailureOf;
using test::IasCard;
using VC::ByteVector;

constexpr int kRsaPlace = 3; // the free ones
constexpr int kEcPlace = 4;
// What the tests sign: 32 bytes, the length of a SHA-256 hash. The value doesn't matter, as long
// as signing and checking use the same.
const test::Bytes kMessageHash(32, 0x5A);

struct Signing {
    IAS::CryptoOperation operation;
    ByteVector data;
};

// Of the hash, as keys of that kind take it.
Signing SigningWith(bool isRsa) {
    // ECDSA takes the bare hash. For RSA with PKCS #1 padding the caller has to put the DigestInfo
    // for SHA-256 before it: 19 bytes and the hash make 51.
    if (!isRsa)
        return {IAS::Ecdsa, test::VectorOf(kMessageHash)};
    const test::Bytes info = test::FromHex("3031300d060960864801650304020105000420");
    return {IAS::RsaPkcsSign, test::VectorOf(test::Joined({info, kMessageHash}))};
}

// Makes an OpenSSL key from the numbers collected in the builder. The handle that it returns owns
// the key, and it is empty if OpenSSL refuses the numbers, which also fails the test.
test::Key PublicKey(const char* type, const test::Handle<OSSL_PARAM_BLD>& numbers) {
    const test::Handle<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(numbers.get()),
                                              OSSL_PARAM_free);
    const test::Handle<EVP_PKEY_CTX> maker(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr),
                                           EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(maker.get());
    EXPECT_EQ(EVP_PKEY_fromdata(maker.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get()), 1);
    return {key, EVP_PKEY_free};
}

test::Key KeyOf(const IAS::RsaPublicKeyBlob& blob) {
    // The builder only refers to these numbers until it is turned into parameters in PublicKey(),
    // so they have to live until that call returns. The same goes for the point of an EC key.
    const test::Number modulus = test::NumberFrom(test::BytesOf(blob.modulus));
    const test::Number exponent = test::NumberFrom(test::BytesOf(blob.publicExponent));
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_N, modulus.get());
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_RSA_E, exponent.get());
    return PublicKey("RSA", numbers);
}

test::Key KeyOf(const IAS::EcPublicKeyBlob& blob) {
    // The uncompressed form of a point: a byte 4, then x and y. On this curve both have 32 bytes,
    // which makes 65.
    const test::Bytes point = test::Joined({{4}, test::BytesOf(blob.x), test::BytesOf(blob.y)});
    const test::Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    OSSL_PARAM_BLD_push_utf8_string(numbers.get(), OSSL_PKEY_PARAM_GROUP_NAME, "prime256v1", 0);
    OSSL_PARAM_BLD_push_octet_string(numbers.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                     point.size());
    return PublicKey("EC", numbers);
}

// The public key as the key object tells it. Checking the card's signatures with it shows whether
// the object and the pair on the card belong together.
test::Key PublicHalf(const IPrivateKey& key) {
    if (const auto* const rsa = dynamic_cast<const IPrivateRsaKey*>(&key))
        return KeyOf(rsa->value());
    // A cast of a reference, which throws if the key is of neither kind. The pointer above gives
    // null for an EC key and so serves as the question.
    return KeyOf(dynamic_cast<const IPrivateEcKey&>(key).value());
}

bool IsSignature(const ByteVector& signature, const test::Key& key) {
    if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_EC)
        return test::CardAlgorithm(0x44).Verify(key, kMessageHash, test::BytesOf(signature));
    return test::IsRsaSignature(key, EVP_sha256(), kMessageHash, test::BytesOf(signature));
}

// How a key comes on the card.
struct Way {
    const char* name;
    IAS::AsymKeyType type;
    // Stages either a given key or the making of one. Nothing is on the card before endUpdate().
    // ComeAndGo also compares this pointer to tell made keys from taken ones.
    void (*stage)(IPrivateKey& key);

    bool IsRsa() const { return type == IAS::RsaKeyType; }
    // The only place that is free for a key of this type, so the tests know beforehand where it
    // has to go.
    int Place() const { return IsRsa() ? kRsaPlace : kEcPlace; }
};

void TakeRsa(IPrivateKey& key) {
    // The type in the Way has to fit its function, since the cast throws for a key of the other
    // kind.
    dynamic_cast<IPrivateRsaKey&>(key).value(test::RsaBlobOf(test::LoadKey("other-rsa.pem")));
}
void TakeEc(IPrivateKey& key) {
    dynamic_cast<IPrivateEcKey&>(key).value(test::EcBlobOf(test::LoadKey("other-ec.pem")));
}
void MakeRsa(IPrivateKey& key) {
    dynamic_cast<IPrivateRsaKey&>(key).generateKeyPair(2048, ByteVector("010001"));
}
void MakeEc(IPrivateKey& key) {
    dynamic_cast<IPrivateEcKey&>(key).generateKeyPair(test::kCurve);
}

constexpr Way kTakenRsa = {"taken RSA", IAS::RsaKeyType, TakeRsa};
constexpr Way kTakenEc = {"taken EC", IAS::EcKeyType, TakeEc};
constexpr Way kMadeRsa = {"made RSA", IAS::RsaKeyType, MakeRsa};
constexpr Way kMadeEc = {"made EC", IAS::EcKeyType, MakeEc};
constexpr Way kWays[] = {kTakenRsa, kTakenEc, kMadeRsa, kMadeEc};

class PrivateKeysTest : public test::OpenedCardTest {
protected:
    using OpenedCardTest::OpenedCardTest;

    // Staged, with the usage of the card's places.
    static std::shared_ptr<IPrivateKey> Staged(VlmCard& card, const Way& way) {
        const auto key = card.createPrivateKey(0, 1, 1, way.type);
        // Attributes can be set only between beginUpdate() and endUpdate().
        key->beginUpdate();
        key->label(way.name);
        key->sign(true);
        // The usage has to be that of the free place, decryption for RSA and derivation for EC.
        // Otherwise endUpdate() fails with ExcCardFull, as WantAPlaceThatFits shows.
        key->decrypt(way.IsRsa());
        key->derive(!way.IsRsa());
        way.stage(*key);
        return key;
    }
    static std::shared_ptr<IPrivateKey> Created(VlmCard& card, const Way& way) {
        const auto key = Staged(card, way);
        key->endUpdate();
        return key;
    }

    // The issued card has two keys. A new one comes last, so the tests find it with back().
    static std::vector<std::shared_ptr<IPrivateKey>> Keys(VlmCard& card) {
        return card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE);
    }
    static ByteVector Signature(IPrivateKey& key) {
        const auto [operation, data] = SigningWith(dynamic_cast<IPrivateRsaKey*>(&key) != nullptr);
        return key.signature(operation, nullptr, data);
    }
    // Whether the pair in the place signs for that public key, whatever the records say.
    static bool SignsFor(VlmCard& card, const Way& way, const test::Key& key) {
        // Describes the pair by its place alone and goes past the key objects. It thus notices a
        // pair that stayed on the card after its record had gone.
        const auto reference = static_cast<unsigned char>(way.Place());
        const IAS::KeyInUse pair = {
            card,  0, way.type, reference, EVP_PKEY_get_bits(key.get()), IAS::scForbidden(),
            false, 1};
        const auto [operation, data] = SigningWith(way.IsRsa());
        try {
            return IsSignature(Sign(pair, operation, nullptr, data), key);
        } catch (const SCU::IsoException&) {
            // No pair, or one that the card doesn't let sign, counts as not signing for the key.
            // Failures of other kinds still end the test.
            return false;
        }
    }
};

TEST_F(PrivateKeysTest, ComeAndGo) {
    const auto card = Open();
    // A second object for the same card. It has to notice what the first one creates and destroys.
    const auto other = Open();
    for (const Way& way : kWays) {
        SCOPED_TRACE(way.name);
        std::shared_ptr<IPrivateKey> key;
        test::Key publicHalf;
        {
            // Ends with its block, because the other card object starts a transaction of its own
            // next and would otherwise wait for this one.
            const CTransaction transaction(*card);
            key = Created(*card, way);
            EXPECT_EQ(Keys(*card).size(), 3U);
            EXPECT_EQ(Keys(*card).back(), key);
            EXPECT_TRUE(card->keyReferenceExists(0, way.Place()));
            // A key is local only if the card made the pair itself, not if it was brought from
            // outside.
            EXPECT_EQ(key->local(), way.stage == MakeRsa || way.stage == MakeEc);
            EXPECT_TRUE(key->priv() && key->sensitive() && key->modifiable());
            publicHalf = PublicHalf(*key);
            EXPECT_TRUE(IsSignature(Signature(*key), publicHalf));
        }
        {
            const CTransaction transaction(*other);
            const auto same = Keys(*other).back();
            EXPECT_EQ(same->label(), way.name);
            EXPECT_TRUE(IsSignature(Signature(*same), publicHalf));
        }
        const CTransaction transaction(*card);
        key->destroy();
        EXPECT_EQ(Keys(*card).size(), 2U);
        EXPECT_FALSE(card->keyReferenceExists(0, way.Place()));
        // The pair must have gone too, not just its record.
        EXPECT_FALSE(SignsFor(*card, way, publicHalf));
        // The object outlives its key on the card. Using it must fail and not reach whatever comes
        // into the place later.
        EXPECT_NE(FailureOf([&] { Signature(*key); }), "");
    }
}

TEST_F(PrivateKeysTest, RefusedOnesLeaveNothing) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const Way& way : {kTakenRsa, kTakenEc}) {
        const test::Key given = test::LoadKey(way.IsRsa() ? "other-rsa.pem" : "other-ec.pem");
        int n = 0;
        // Each round refuses a later one of the commands that write. The loop ends when
        // endUpdate() succeeds, that is, when it sends fewer than n + 1 of them.
        for (;; ++n) {
            SCOPED_TRACE(std::string(way.name) + " " + std::to_string(n));
            const auto key = Staged(*card, way);
            // Set after staging, so that the count begins with the commands of endUpdate(). Just
            // one is refused, and those that clean up afterwards get through.
            m_interference->Refuse({0xDB, 0xD6, 0xD7}, n);
            const std::string failure = FailureOf([&] { key->endUpdate(); });
            if (failure.empty())
                break;
            m_interference->Stop();
            EXPECT_EQ(Keys(*card).size(), 2U);
            EXPECT_FALSE(card->keyReferenceExists(0, way.Place()));
            EXPECT_FALSE(SignsFor(*card, way, given));
            // The failure has ended the update, so the object takes no more changes.
            EXPECT_EQ(FailureOf([&] { key->label("x"); }), VC::ExcAttributeReadOnly);
        }
        m_interference->Stop();
        // At least eight writes were refused one after the other, n = 0 to 7. A smaller number
        // would mean that steps were left out of the test.
        EXPECT_GT(n, 7);
        // Frees the place again for the next kind of key, which also expects two keys at the
        // start.
        Keys(*card).back()->destroy();
    }
}

// The place has the public key of a certificate, say, and keeps it.
TEST_F(PrivateKeysTest, RefusedOnesLeaveThePublicKeyAlone) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const Way& way : {kTakenRsa, kTakenEc}) {
        const test::Key given = test::LoadKey(way.IsRsa() ? "other-rsa.pem" : "other-ec.pem");
        // The public key is of the same pair as the private one staged below, so the private key
        // belongs in the place that this one already has.
        const auto publicKey = card->createPublicKey(0, 0, 1, way.type);
        publicKey->beginUpdate();
        publicKey->verify(true);
        publicKey->encrypt(way.IsRsa());
        if (auto* const rsa = dynamic_cast<IAS::IPublicRsaKey*>(publicKey.get()))
            rsa->value(test::RsaBlobOf(given));
        else
            dynamic_cast<IAS::IPublicEcKey&>(*publicKey).value(test::EcBlobOf(given));
        publicKey->endUpdate();
        for (int n = 0;; ++n) {
            SCOPED_TRACE(std::string(way.name) + " " + std::to_string(n));
            const auto key = Staged(*card, way);
            m_interference->Refuse({0xDB, 0xD6, 0xD7}, n);
            const std::string failure = FailureOf([&] { key->endUpdate(); });
            // Has to come before the checks, whose own commands must reach the card.
            m_interference->Stop();
            ASSERT_NE(failure, VC::ExcCardFull); // the public key would have gone
            // The place signs only if the private key came through whole. After a failure it has
            // the public key and nothing that signs.
            EXPECT_EQ(SignsFor(*card, way, given), failure.empty());
            EXPECT_EQ(Keys(*card).size(), failure.empty() ? 3U : 2U);
            if (failure.empty())
                break;
        }
        Keys(*card).back()->destroy();
    }
}

// Another user's process may have no way to tell of its key.
TEST_F(PrivateKeysTest, KeepOutOfThePlacesOfOthers) {
    const auto card = Open();
    const CTransaction transaction(*card);
    // Read before the file changes below, so that a list kept from here would lack the two new
    // records.
    EXPECT_EQ(Keys(*card).size(), 2U);
    IAS::CCryptoInfoObjectFile<IAS::CCioPrivateKey> list;
    list.load(test::VectorOf(m_card->File(test::CardInformation::kPrivateKeys)));
    std::size_t size = 0;
    for (const int place : {kRsaPlace, kEcPlace}) {
        // A copy of an existing record that differs in its place. Together the two copies claim
        // both free places.
        const auto other = list.object(0)->clone();
        other->setKeyReference(place);
        // The length before the record is added is the offset at which it starts. After the loop
        // this is the offset of the last one, for the EC place.
        size = test::BytesOf(ByteVector(list)).size();
        list.append(*other);
    }
    test::Bytes content = test::BytesOf(ByteVector(list));
    // Changes the tag of that last record. The RSA place is thus claimed by a record of a known
    // kind and the EC place by one of an unknown kind, and both have to be respected.
    content.at(size) = 0xA2; // of a kind that only others know
    // Fills the file up with zeros to its old length.
    content.resize(m_card->File(test::CardInformation::kPrivateKeys).size());
    m_card->AddFile(test::CardInformation::kPrivateKeys, content);
    m_inserted->ClearLog();
    for (const Way& way : kWays)
        EXPECT_EQ(FailureOf([&] { Created(*card, way); }), VC::ExcCardFull) << way.name;
    // The refusal has to come before the first command that writes a key, or the pair of somebody
    // else would already be damaged.
    EXPECT_EQ(Commands("db"), 0);
}

TEST_F(PrivateKeysTest, TheSameKeyStaysForItsOtherObject) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const Way& way : {kTakenRsa, kTakenEc}) {
        SCOPED_TRACE(way.name);
        const auto first = Created(*card, way);
        // The same key again must find the pair that is there and share it, so the second object
        // costs no 0xDB command. Made keys are left out, as each would be a new pair.
        m_inserted->ClearLog();
        const auto second = Created(*card, way);
        EXPECT_EQ(Commands("db"), 0);
        const test::Key publicHalf = PublicHalf(*first);
        // The pair stays as long as one object refers to it. Only the second destroy() below may
        // remove it.
        first->destroy();
        EXPECT_TRUE(IsSignature(Signature(*second), publicHalf));
        second->destroy();
        EXPECT_FALSE(SignsFor(*card, way, publicHalf));
    }
}

TEST_F(PrivateKeysTest, WantAPlaceThatFits) {
    const auto card = Open();
    const CTransaction transaction(*card);
    // Only endUpdate() is expected to fail. The change itself is made outside FailureOf(), so an
    // exception from it would fail the test.
    const auto failureWith = [&](const Way& way, const std::function<void(IPrivateKey&)>& change) {
        const auto key = Staged(*card, way);
        change(*key);
        return FailureOf([&] { key->endUpdate(); });
    };
    const struct {
        const char* name;
        const Way& way;
        void (*change)(IPrivateKey& key);
    } kCases[] = {
        {"shorter than the place", kMadeRsa,
         [](IPrivateKey& key) {
             // The free place is for 2048 bits, and a shorter key doesn't go there either.
             dynamic_cast<IPrivateRsaKey&>(key).generateKeyPair(1024, ByteVector("010001"));
         }},
        {"longer", kMadeEc,
         [](IPrivateKey& key) {
             // The curve secp384r1, whose keys are too long for a place of 256 bits.
             dynamic_cast<IPrivateEcKey&>(key).generateKeyPair("1 3 132 0 34");
         }},
        {"other usage", kMadeRsa, [](IPrivateKey& key) { key.decrypt(false); }},
        {"asks each time", kMadeEc, [](IPrivateKey& key) { key.alwaysAuthenticate(true); }},
        {"changed by others", kMadeEc, [](IPrivateKey& key) { key.protectionClass(2, 2); }},
        {"other algorithms", kMadeEc,
         [](IPrivateKey& key) { key.cryptoOperations({IAS::RsaPkcsSign}); }},
    };
    m_inserted->ClearLog();
    for (const auto& each : kCases)
        EXPECT_EQ(failureWith(each.way, each.change), VC::ExcCardFull) << each.name;
    // Refused by what is known of the places, before a key was written.
    EXPECT_EQ(Commands("db"), 0);
    EXPECT_EQ(failureWith(kMadeEc,
                          [](IPrivateKey& key) {
                              key.beginUpdate(); // forgets what was staged
                          }),
              VC::ExcFail);
    // The opposite of the cases above: these settings agree with what the place offers, so they
    // must not keep the key out.
    EXPECT_EQ(failureWith(kMadeEc,
                          [](IPrivateKey& key) {
                              key.protectionClass(4, IAS::kSignatureRole); // the user's will do
                              key.alwaysAuthenticate(false);
                              key.cryptoOperations({IAS::Ecdsa, IAS::EcdsaSha256});
                          }),
              "");
}

// The card lists others before, which no command can name.
TEST_F(PrivateKeysTest, GetAPlaceWithANumber) {
    constexpr auto kList = test::CardInformation::kKeyContainers;
    const test::Bytes places = m_card->File(kList);
    test::Bytes rest = places;
    test::Tlv place = {};
    // Takes one entry after the other off the front. After four rounds `place` has the fourth,
    // which is the EC one.
    for (int i = 0; i < kEcPlace; ++i)
        place = test::TakeTlv(rest);
    // The place's number as an INTEGER of one byte, with the tag that follows it. The longer
    // pattern keeps the search from stopping at a like number elsewhere.
    const test::Bytes number = {0x02, 0x01, kEcPlace, 0xA1};
    const auto found =
        std::search(place.value.begin(), place.value.end(), number.begin(), number.end());
    ASSERT_NE(found, place.value.end());
    test::Bytes all;
    for (const std::uint8_t other : {0xFF, 0x00}) {
        // `found` points into the entry itself, so 02 01 04 becomes 02 01 FF and then 02 01 00
        // before each copy. Apart from the number, the copies fit the key as well as the real
        // place does.
        found[2] = other;
        test::Append(all, test::Encode(place.tag, place.value));
    }
    // The real entries follow the two copies, so whoever takes the first that fits gets a number
    // of no use. The file keeps its length, and what no longer fits is cut off at the end.
    test::Append(all, places);
    all.resize(places.size());
    m_card->AddFile(kList, all);
    const auto card = Open();
    const CTransaction transaction(*card);
    EXPECT_EQ(FailureOf([&] { Staged(*card, kMadeEc)->endUpdate(); }), "");
}

TEST_F(PrivateKeysTest, TellAndChangeTheirRecords) {
    const auto card = Open();
    const auto other = Open();
    // Held by a pointer, so that it can be ended halfway through the test, when it is the other
    // card object's turn.
    auto transaction = std::make_unique<CTransaction>(*card);
    const auto key = std::dynamic_pointer_cast<IPrivateRsaKey>(Keys(*card).front());
    ASSERT_NE(key, nullptr);
    EXPECT_EQ(key->keySizeBits(), 2048);
    EXPECT_TRUE(key->sign() && key->decrypt() && key->unwrap() && key->alwaysSensitive());
    EXPECT_FALSE(key->signRecover() || key->extractable() || key->local() || key->copyable());
    EXPECT_FALSE(key->alwaysAuthenticate());
    EXPECT_EQ(key->protectionClass(1), 0);
    EXPECT_EQ(key->protectionClass(2), 1);
    EXPECT_EQ(key->protectionClass(4), 1);
    EXPECT_EQ(key->cryptoOperations().count(IAS::RsaPkcsMd5), 1U);

    // Outside an update nothing can be changed. Inside one, the value of an existing key still
    // can't be, as the next attempts show.
    EXPECT_EQ(FailureOf([&] { key->sign(true); }), VC::ExcAttributeReadOnly);
    EXPECT_EQ(FailureOf([&] { MakeRsa(*key); }), VC::ExcAttributeReadOnly);
    key->beginUpdate();
    EXPECT_EQ(FailureOf([&] { TakeRsa(*key); }), VC::ExcAttributeReadOnly);
    // These are refused one by one and don't end the update: what is set after them is still
    // written.
    EXPECT_EQ(FailureOf([&] { key->sensitive(false); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { key->extractable(true); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { key->protectionClass(3, 1); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { key->cryptoOperations({IAS::RandomNumbers}); }),
              VC::ExcIllegalParameter);
    key->iD(ByteVector("0102"));
    key->subject(ByteVector("3000"));
    // Not a SEQUENCE, as a subject must be. It is passed over without a failure, and the 3000 from
    // before is what the other object reads.
    key->subject(ByteVector("0400"));
    key->signRecover(true);
    key->alwaysAuthenticate(true);
    key->cryptoOperations({IAS::RsaPkcsMd5, IAS::RsaPss});
    // Until endUpdate() the getters tell the old values.
    EXPECT_FALSE(key->signRecover());
    key->endUpdate();
    // Needed before the next line, which makes the new transaction before it would let go of the
    // old one. The new one would then wait for good.
    transaction.reset();
    transaction = std::make_unique<CTransaction>(*other);
    const auto changed = Keys(*other).front();
    EXPECT_EQ(changed->iD(), ByteVector("0102"));
    EXPECT_EQ(changed->subject(), ByteVector("3000"));
    EXPECT_TRUE(changed->signRecover() && changed->alwaysAuthenticate());
    // Not quite what was asked for: RsaPss is dropped, and RsaPkcsSign is there though it wasn't
    // named.
    EXPECT_EQ(changed->cryptoOperations(), (std::set{IAS::RsaPkcsSign, IAS::RsaPkcsMd5}));

    changed->beginUpdate();
    // There is no way back. Once this is written, not even an update can be begun.
    changed->modifiable(false);
    changed->endUpdate();
    EXPECT_EQ(FailureOf([&] { changed->beginUpdate(); }), VC::ExcAttributeReadOnly);
}

TEST_F(PrivateKeysTest, OfTwoProcessesDoNotShareAPlace) {
    const auto create = [this](VlmCard& card) {
        const CTransaction transaction(card);
        return FailureOf([&] { Created(card, kMadeEc); });
    };
    // Has to come before this process opens a card. The child reads the keys, reports their
    // number, waits, and then tries to create one. Its exit code is 0 if it could.
    test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
        const auto card = Open();
        const std::size_t known = Keys(*card).size();
        parent.Report(static_cast<char>(known));
        parent.Wait();
        return create(*card).empty() ? 0 : 1;
    });
    ASSERT_EQ(other.Next(), 2);
    const auto card = Open();
    // Lets this process look at the places while the last one is still free, as the child has
    // done. Both then start from knowledge that the other's key makes wrong.
    card->getKeyContainers(0, true, false);
    // From here on both run at the same time, and either may be first. The test holds for both
    // outcomes.
    other.Tell();
    const bool isMine = create(*card).empty();
    // Exactly one of them gets the place: if it is this process, the child must have failed with
    // 1, and otherwise it ended with 0.
    EXPECT_EQ(other.Join(), isMine ? 1 : 0);
    const CTransaction transaction(*card);
    ASSERT_EQ(Keys(*card).size(), 3U);
    // Whoever made it, the last record has to belong to the pair that is in the place.
    EXPECT_TRUE(IsSignature(Signature(*Keys(*card).back()), PublicHalf(*Keys(*card).back())));
}

class ContactlessPrivateKeysTest : public PrivateKeysTest {
protected:
    ContactlessPrivateKeysTest() : PrivateKeysTest(GuardedCard()) {
        // A key that the card lets anybody use. Its record replaces the whole list, so it is the
        // only key that the test finds.
        IAS::CCioPrivateRSAKey free;
        free.setModulusLength(2048);
        free.setKeyReference(IasCard::kRsaKey);
        free.setUsage(CCioKey::Sign | CCioKey::Decrypt);
        free.setAccessControlRules(std::vector{
            IAS::CCioAccessControlRule(IAS::CCioAccessControlRule::Execute, IAS::scFree())});
        IAS::CCryptoInfoObjectFile<IAS::CCioPrivateKey> list;
        list.append(free);
        test::Bytes records = test::BytesOf(list);
        records.resize(1024);
        m_card->AddFile(test::CardInformation::kPrivateKeys, records);
        // Written before a card is opened. VC_PATH below already points to this directory, since
        // members are set up before the constructor's body runs.
        test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "PINProtectFreeKeysCTL: 1\n");
    }

    const test::ScopedEnv m_path{"VC_PATH", m_settings.Path()};
};

TEST_F(ContactlessPrivateKeysTest, CanBeProtectedByThePin) {
    ASSERT_TRUE(VlmCard::getPINProtectFreeKeys()) << "A process reads its settings once: use ctest";
    const auto card = Open(true, true);
    const CTransaction transaction(*card);
    const auto keys = card->enumPrivateKeys(0, IAS::ACCESS_PUBLIC);
    ASSERT_EQ(keys.size(), 1U);
    // The setting makes the free key look private and asks for the user's PIN before it is used,
    // although the card wouldn't.
    EXPECT_TRUE(keys.front()->priv());
    EXPECT_EQ(keys.front()->protectionClass(4), IAS::kUserRole);
    EXPECT_FALSE(IAS::IsAlways(keys.front()->securityCondition(4)));
    EXPECT_EQ(Keys(*card).size(), 0U); // listed once
    // The record has no flag set, so being private is added when the key is listed and doesn't
    // come from the card.
    EXPECT_EQ(card->getRecord<IAS::CCioPrivateKey>(keys.front()->objHandle())->flags(), 0);
}

} // namespace
