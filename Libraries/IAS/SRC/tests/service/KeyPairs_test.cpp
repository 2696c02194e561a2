// Key pairs on their way to a card, the places for them, and their public keys.
#include "CompactAttributes.h"
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/Digest.h"
#include "CoreLib/tests/FailureOf.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/Scu/RsaCrypto.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "KeyNumbers.h"
#include "OpenedCard.h"
#include "TestSupport.h"
#include "Tlv.h"
#include "VectorOf.h"

namespace {

using IAS::CCioPrivateECKey;
using IAS::CCioPrivateKey;
using IAS::CCioPrivateRSAKey;
using IAS::CTransaction;
using IAS::EcPrivateKeyBlob;
using IAS::EcPublicKeyBlob;
using IAS::RsaPrivateKeyBlob;
using IAS::RsaPublicKeyBlob;
using IAS::VlmCard;
using test::IasCard;
using test::kCurve;
using VC::ByteVector;
using Info = test::CardInformation;
using Rule = IAS::CCioAccessControlRule;

constexpr int kRsaPlace = 3; // the free ones
constexpr int kEcPlace = 4;

RsaPrivateKeyBlob RsaBlob() {
    return test::RsaBlobOf(test::LoadKey("other-rsa.pem"));
}

// Names a curve but has no numbers, for storing just the curve at a place.
EcPrivateKeyBlob CurveBlob() {
    EcPrivateKeyBlob blob;
    blob.curve = VC::AsByteVector(kCurve);
    return blob;
}

EcPrivateKeyBlob EcBlob() {
    return test::EcBlobOf(test::LoadKey("other-ec.pem"));
}

// Without d only the public half remains, which storeEcKeyPair accepts as well.
EcPrivateKeyBlob PublicEcBlob() {
    EcPrivateKeyBlob blob = EcBlob();
    blob.d.clear();
    return blob;
}

// Made at the first call and never destroyed, so the reference stays valid until the process ends.
const ByteVector& Hash() {
    static const ByteVector& hash = *new ByteVector(0x5A, 32);
    return hash;
}

// Sends the commands itself instead of using the library's signing, so a test sees whether the
// card really holds a usable key at the place. The order is fixed: first algorithm and key (tags
// 80 and 84), then the hash, then the signature. The caller must have met the key's condition
// already.
ByteVector Signature(VlmCard& card, unsigned char algorithm, int place) {
    IAS::CCard& commands = card.ciaCard();
    const unsigned char environment[] = {0x80, 0x01, algorithm,
                                         0x84, 0x01, static_cast<unsigned char>(place)};
    commands.manageSecurityEnvironment(0x41, 0xB6, ByteVector(environment, sizeof environment));
    commands.performSecurityOperation(0x90, 0xA0, IAS::CBerTlv(0x90, Hash()));
    return commands.performSecurityOperation(0x9E, 0x9A, ByteVector(), 0);
}

// Opens the signature with the public key and compares the end of the recovered block, where the
// 32 bytes of the hash stand. What precedes them is not compared.
bool CanSign(VlmCard& card, const RsaPublicKeyBlob& key) {
    IASSCU::CRsaCrypto verifier;
    verifier.SetPublKey(key.modulus, key.publicExponent);
    const ByteVector info = verifier.PublicDecryptPKCS1(Signature(card, 0x42, kRsaPlace));
    return info.substr(info.size() - Hash().size(), Hash().size()) == Hash();
}

// The signature is two numbers of equal length one after the other, so 64 bytes split into 32 and
// 32.
bool CanSign(VlmCard& card, const EcPublicKeyBlob& key) {
    VC::CEcCrypto verifier;
    verifier.SetParameters(VC::AsString(key.curve));
    verifier.SetPublicKey(key.x, key.y);
    const ByteVector signature = Signature(card, 0x44, kEcPlace);
    const int length = signature.size() / 2;
    return verifier.Verify(Hash(), signature.substr(0, length), signature.substr(length, length));
}

// Both instructions appear again in lower case, "db" and "cb", where the tests count commands.
constexpr std::uint8_t kPutData = 0xDB;
constexpr std::uint8_t kGetData = 0xCB;

class KeyPairsTest : public test::OpenedCardTest {
protected:
    using OpenedCardTest::OpenedCardTest;

    // The type of the key chooses the overload, and with it the free place that is meant by
    // default. False means that no public key was found there.
    static bool Get(VlmCard& card, RsaPublicKeyBlob& key, int cia = 0, int place = kRsaPlace) {
        return card.getRsaPublicKey(cia, *card.getKeyContainer(cia, place), key);
    }
    static bool Get(VlmCard& card, EcPublicKeyBlob& key, int cia = 0, int place = kEcPlace) {
        return card.getEcPublicKey(cia, *card.getKeyContainer(cia, place), key);
    }

    // Meets the condition that the container itself sets for updating, which writing or making a
    // key there needs. It covers application 0 only.
    static void Establish(VlmCard& card, int place) {
        const CCioPrivateKey* const container = card.getKeyContainer(0, place);
        card.establishSC(0, VlmCard::scOfObject(*container, Rule::Update), false);
    }
};

// A place is first empty, then gets a written pair, then a generated one. The public key that is
// read must be the latest each time, or it would not verify the signature that the card makes.
TEST_F(KeyPairsTest, SignsWithWhatWasWrittenAndMade) {
    const auto card = Open();
    const CTransaction transaction(*card);
    Establish(*card, kRsaPlace);
    RsaPublicKeyBlob rsa;
    EXPECT_FALSE(Get(*card, rsa));
    // Leaves only the commands of the storing to be counted.
    m_inserted->ClearLog();
    card->storeRsaKeyPair(0, RsaBlob(), kRsaPlace);
    EXPECT_EQ(Commands("db"), 7);
    EXPECT_TRUE(Get(*card, rsa));
    EXPECT_EQ(rsa.modulus, RsaBlob().modulus);
    EXPECT_TRUE(CanSign(*card, rsa));
    // The exponent 010001 is 65537. A modulus unlike that of the written pair shows that the new
    // pair has replaced it.
    card->generateRsaKeyPair(0, ByteVector("010001"), kRsaPlace);
    EXPECT_TRUE(Get(*card, rsa));
    EXPECT_NE(rsa.modulus, RsaBlob().modulus);
    EXPECT_TRUE(CanSign(*card, rsa));

    EcPublicKeyBlob ec;
    EXPECT_FALSE(Get(*card, ec));
    card->storeEcKeyPair(0, EcBlob(), kEcPlace);
    EXPECT_TRUE(Get(*card, ec));
    EXPECT_EQ(VC::AsString(ec.curve), kCurve);
    EXPECT_EQ(ec.x, EcBlob().x);
    EXPECT_TRUE(CanSign(*card, ec));
    m_inserted->ClearLog();
    // Storing the curve alone takes 16 commands. It comes before the generation, whose call names
    // a place but no curve.
    card->storeEcKeyPair(0, CurveBlob(), kEcPlace);
    EXPECT_EQ(Commands("db"), 16);
    card->generateEcKeyPair(0, kEcPlace);
    EXPECT_TRUE(Get(*card, ec));
    EXPECT_NE(ec.x, EcBlob().x);
    EXPECT_TRUE(CanSign(*card, ec));
}

// A pair is written by several commands, and a failure at any of them must not leave a public key
// to be read, since it might not fit the private half.
TEST_F(KeyPairsTest, HalfWrittenPairsHaveNoPublicKey) {
    const auto card = Open();
    const CTransaction transaction(*card);
    Establish(*card, kRsaPlace);
    // Refuses the first PUT DATA, then the second, and so on, storing the pair afresh each time.
    // Once a run ends with nothing refused it was complete, and n is the number of commands: after
    // refusals at 0 to 6 the run with 7 succeeds.
    const auto refuseEach = [&](auto store, auto& key) {
        for (int n = 0;; ++n) {
            m_interference->Refuse({kPutData}, n);
            const int status = test::StatusOf(store);
            if (!m_interference->HasRefused())
                return n;
            EXPECT_EQ(status, 0x6581) << n;
            EXPECT_FALSE(Get(*card, key)) << n;
        }
    };
    RsaPublicKeyBlob rsa;
    EXPECT_EQ(refuseEach([&] { card->storeRsaKeyPair(0, RsaBlob(), kRsaPlace); }, rsa), 7);
    // The complete run must mend whatever the refused ones left at the place.
    EXPECT_TRUE(Get(*card, rsa) && CanSign(*card, rsa));
}

// The outcome depends on the part refused and on the status. 6A80, wrong data, is reported as a
// curve that is not supported. 6985, conditions not met, fails a pair in either half, but a public
// key only in its public half, and a curve alone not at all.
TEST_F(KeyPairsTest, ReportsWhatTheCardRefusesOfACurve) {
    const auto card = Open();
    const CTransaction transaction(*card);
    Establish(*card, kEcPlace);
    // Counted from 0, so 2 refuses the third PUT DATA and 10 the eleventh.
    constexpr int kPrivateHalf = 2; // a command for each
    constexpr int kPublicHalf = 10;
    const struct {
        const char* name;
        EcPrivateKeyBlob key;
        int command;
        std::uint16_t status;
        const char* failure;
    } kCases[] = {
        {"pair", EcBlob(), kPrivateHalf, 0x6985, "IsoException"},
        {"pair", EcBlob(), kPublicHalf, 0x6985, "IsoException"},
        {"pair", EcBlob(), kPublicHalf, 0x6A80, VC::ExcCurveNotSupported},
        {"public key", PublicEcBlob(), kPrivateHalf, 0x6985, ""},
        {"public key", PublicEcBlob(), kPublicHalf, 0x6985, "IsoException"},
        {"curve", CurveBlob(), kPrivateHalf, 0x6985, ""},
        {"curve", CurveBlob(), kPublicHalf, 0x6985, ""},
        {"curve", CurveBlob(), kPrivateHalf, 0x6A80, VC::ExcCurveNotSupported},
    };
    // The cases run on one place without clearing it, so each one writes over what the last one
    // left. An empty failure means that nothing was thrown.
    for (const auto& each : kCases) {
        m_interference->Refuse({kPutData}, each.command, each.status);
        EXPECT_EQ(test::FailureOf([&] { card->storeEcKeyPair(0, each.key, kEcPlace); }),
                  each.failure)
            << each.name << " " << each.command;
    }
}

// Two card objects on one card share what has been learned of a public key, including that there
// is none, until the marker of the objects changes.
TEST_F(KeyPairsTest, AsksOnceForAPublicKey) {
    const auto first = Open();
    const auto second = Open();
    // Returns how many GET DATA one reading takes. A refusal other than 0 is the status with which
    // the first of them is answered.
    const auto countAsking = [&](VlmCard& card, bool isThere, std::uint16_t refusal = 0) {
        const CTransaction transaction(card);
        const CCioPrivateKey* const place = card.getKeyContainer(0, kRsaPlace);
        m_inserted->ClearLog();
        if (refusal != 0)
            m_interference->Refuse({kGetData}, 0, refusal);
        RsaPublicKeyBlob key;
        EXPECT_EQ(card.getRsaPublicKey(0, *place, key), isThere);
        return Commands("cb");
    };
    // 6985 is not remembered, so the next reading asks again. 6A88, data not found, is: the second
    // card then knows without asking that there is no key.
    EXPECT_EQ(countAsking(*first, false, 0x6985), 1); // which may pass
    EXPECT_EQ(countAsking(*first, false, 0x6A88), 1);
    EXPECT_EQ(countAsking(*second, false), 0);
    {
        // Ends with this block, before the second card begins a transaction of its own.
        const CTransaction transaction(*first);
        Establish(*first, kRsaPlace);
        first->storeRsaKeyPair(0, RsaBlob(), kRsaPlace);
        first->updateMarker(IAS::ObjectsMarker); // as the record of the key does
    }
    // The changed marker makes the second card ask once more. Its answer then serves the first
    // card too, although that one has not read the new key itself.
    EXPECT_EQ(countAsking(*second, true), 1);
    EXPECT_EQ(countAsking(*second, true), 0);
    EXPECT_EQ(countAsking(*first, true), 0);
}

// ---- Places ----

class ContainersTest : public KeyPairsTest {
protected:
    using KeyPairsTest::KeyPairsTest;

    static IAS::CCioSecurityCondition User() {
        IAS::CCioSecurityCondition user;
        user.setAuthId(ByteVector("AD01"));
        return user;
    }

    // What RSA and EC containers have in common, filled by position. A userConsent of -1 stands
    // for none, while 1 becomes "each time" in the texts below.
    struct Content {
        int reference;
        int flags;
        int usage;
        int userConsent;
        std::vector<int> algorithms;
        std::vector<Rule> rules;
    };

    // Makes a list with this one container and returns its encoding, so that lists can be joined
    // into one file record by record.
    static test::Bytes Encoded(CCioPrivateKey& container, const Content& content) {
        container.setKeyReference(content.reference);
        container.setFlags(content.flags);
        container.setUsage(content.usage);
        container.setUserConsent(content.userConsent);
        container.setAlgReference(content.algorithms);
        container.setAccessControlRules(content.rules);
        IAS::CCryptoInfoObjectFile<CCioPrivateKey> list;
        list.append(container);
        return test::BytesOf(list);
    }
    static test::Bytes Rsa(int bits, const Content& content) {
        CCioPrivateRSAKey container;
        container.setModulusLength(bits);
        return Encoded(container, content);
    }
    static test::Bytes Ec(const char* curve, const Content& content) {
        IAS::CCioKeyInfo info;
        info.setParameters(VC::CObjectIdentifier(std::string(curve)).Octet());
        CCioPrivateECKey container;
        container.setKeyInfo(info);
        return Encoded(container, content);
    }

    // The file mixes good records with one that cannot be read and ends in 16 zero bytes. Reading
    // must skip the bad record and still find the ones after it. In the flags, 1 makes a container
    // private and 2 modifiable: 3 gives both, 0 neither.
    static void PutContainersOn(IasCard& card) {
        using Key = IAS::CCioKey;
        const Rule byUser(Rule::Update | Rule::Execute, User());
        const Rule free(Rule::Execute, IAS::scFree());
        card.AddFile(Info::kKeyContainers,
                     test::Joined({
                         Rsa(2048, {1, 3, Key::Sign | Key::Decrypt, -1, {1, 3, 99}, {byUser}}),
                         {0x30, 0x03, 0x02, 0x01, 0x00}, // nothing that can be read
                         Rsa(3072, {-127, 0, Key::Sign, -1, {2}, {free}}),
                         Ec("2 999 0 384", {4, 2, Key::Derive, 1, {6}, {free, byUser}}),
                         Ec(kCurve, {5, 1, Key::Sign, 0, {}, {}}),
                         test::Bytes(16),
                     }));
    }

    // Puts all fields in one line, so that a failed comparison shows the whole container. Flags
    // that are not set leave no trace, and without operations "for" is followed directly by the
    // comma.
    static std::string Text(const IAS::KeyPairInfo& info) {
        std::string text = info.keyType == IAS::RsaKeyType ? "RSA " : "EC ";
        text += std::to_string(info.keySize) + " in " + std::to_string(info.keyReference) + " for";
        for (const IAS::CryptoOperation operation : info.operations)
            text += " " + std::to_string(operation);
        text += ", class " + std::to_string(info.useProtection);
        text += info.inUse ? ", used" : "";
        text += info.notModifiable ? ", fixed" : "";
        text += info.alwaysAuthenticate ? ", each time" : "";
        return text + (info.isPrivate ? ", private" : "");
    }

    static std::vector<std::string> Texts(VlmCard& card) {
        const CTransaction transaction(card);
        std::vector<std::string> texts;
        for (const IAS::KeyPairInfo& info : card.enumKeyPairSDO(0))
            texts.push_back(Text(info));
        return texts;
    }
};

// The reference -127 is read as a byte, -127 + 256 = 129. The class is 1 for the rule of the user,
// 0 where a free rule exists, even beside one of the user, and -1 without rules.
TEST_F(ContainersTest, TellWhatTheyAreFor) {
    PutContainersOn(*m_card);
    const auto card = Open();
    EXPECT_EQ(Texts(*card), (std::vector<std::string>{
                                "RSA 2048 in 1 for 0 2 3 6, class 1, used, private",
                                "RSA 3072 in 129 for 1, class 0, fixed",
                                "EC 384 in 4 for 30, class 0, each time",
                                "EC 0 in 5 for, class -1, fixed, private",
                            }));
    const CTransaction transaction(*card);
    // Of the four places one is in use, the one with reference 1, so the two kinds count 3 and 1
    // and add up to 4.
    EXPECT_EQ(card->getKeyContainers(0, true, true).size(), 4U);
    EXPECT_EQ(card->getKeyContainers(0, true, false).size(), 3U);
    EXPECT_EQ(card->getKeyContainers(0, false, true).size(), 1U);
    EXPECT_EQ(card->getKeyContainer(0, 129), card->getKeyContainer(0, -127));
    using Lengths = std::pair<int, int>;
    // The shortest and the longest key among the places of the fitting type: 2048 and 3072 for
    // RSA, 0 and 384 for EC. An operation that none of them serves gives -1 twice.
    EXPECT_EQ(card->supportedKeyLengths(0, IAS::RsaPss), Lengths(2048, 3072));
    EXPECT_EQ(card->supportedKeyLengths(0, IAS::RsaGenerate), Lengths(2048, 3072));
    EXPECT_EQ(card->supportedKeyLengths(0, IAS::Ecdsa), Lengths(0, 384));
    EXPECT_EQ(card->supportedKeyLengths(0, IAS::RandomNumbers), Lengths(-1, -1));
}

TEST_F(ContainersTest, TellWhetherTheirListCanBeChanged) {
    for (const std::uint8_t update : {test::ConditionByte::Always, test::ConditionByte::Never}) {
        // The first byte says which kinds of access follow, then comes one condition for each,
        // updating before reading. The card is opened only afterwards, so it finds these
        // attributes.
        m_card->SetAttributes(Info::kKeyContainers, {test::Access::Update | test::Access::Read,
                                                     update, test::ConditionByte::Always});
        const auto card = Open();
        const CTransaction transaction(*card);
        EXPECT_EQ(card->isEfKeyContReadOnly(0), update == test::ConditionByte::Never);
    }
}

class ContactlessContainersTest : public ContainersTest {
protected:
    // The settings must be on disk before any code asks for one, as a process reads them once.
    ContactlessContainersTest() : ContainersTest(GuardedCard()) {
        PutContainersOn(*m_card);
        test::WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "PINProtectFreeKeysCTL: 1\n"
                                                                "EnforceAlwaysAuthenticate: 1\n"
                                                                "AllowLowerSizeKeyGen: 1\n");
    }

    // Points the library to the settings of this test for as long as the fixture lives.
    const test::ScopedEnv m_path{"VC_PATH", m_settings.Path()};
};

// The same containers as in TellWhatTheyAreFor, read under other settings. The free key 129 now
// has class 1 and is private and asked for each time, and the EC key 4 changes from class 0 to 1.
TEST_F(ContactlessContainersTest, CanBeProtectedByThePin) {
    // Stops here if another test in this process has had the settings read before, since every
    // later comparison would then fail.
    ASSERT_TRUE(VlmCard::getPINProtectFreeKeys()) << "A process reads its settings once: use ctest";
    const auto card = Open(true, true);
    EXPECT_EQ(Texts(*card), (std::vector<std::string>{
                                "RSA 2048 in 1 for 0 2 3 6, class 1, used, private",
                                "RSA 3072 in 129 for 1, class 1, fixed, each time, private",
                                "EC 384 in 4 for 30, class 1, each time",
                                "EC 0 in 5 for, class -1, fixed, each time, private",
                            }));
    const CTransaction transaction(*card);
    // The lower bound is now 1024, although no place is shorter than 2048.
    EXPECT_EQ(card->supportedKeyLengths(0, IAS::RsaGenerate), std::pair(1024, 3072));
}

// ---- Applications ----

class KeysOfTwoApplicationsTest : public KeyPairsTest {
protected:
    KeysOfTwoApplicationsTest() : KeyPairsTest(CardWithTwoApplications()) {}
};

// Their references are those of keys of the other kind.
TEST_F(KeysOfTwoApplicationsTest, AreKeptApart) {
    const auto first = Open();
    const auto second = Open();
    // The second card can answer from what the first has learned, so it would show keys that were
    // remembered by reference without the application.
    for (VlmCard* const card : {first.get(), second.get()}) {
        const CTransaction transaction(*card);
        RsaPublicKeyBlob rsa;
        EcPublicKeyBlob ec;
        // One reference stands for an RSA key in application 0 and an EC key in application 1; for
        // the other reference it is the reverse. Comparing the numbers shows that each key comes
        // from the right application.
        EXPECT_TRUE(Get(*card, rsa, 0, IasCard::kRsaKey));
        EXPECT_TRUE(Get(*card, ec, 1, IasCard::kRsaKey));
        EXPECT_EQ(rsa.modulus, test::NumberOf(test::TestRsaKey(), OSSL_PKEY_PARAM_RSA_N));
        EXPECT_EQ(ec.x, EcBlob().x);
        EXPECT_TRUE(Get(*card, ec, 0, IasCard::kEcKey));
        EXPECT_TRUE(Get(*card, rsa, 1, IasCard::kEcKey));
        EXPECT_EQ(rsa.modulus, RsaBlob().modulus);
    }
}

} // namespace
