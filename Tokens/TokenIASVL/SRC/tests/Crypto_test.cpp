// What programs sign, decipher and agree on with the keys of a card. OpenSSL is the other side.
#include "CardProgram.h"
#include "OpenSsl.h"
#include "TokenModule/token_module.h"

#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <winscard.h>

#include <atomic>
#include <chrono>
#include <set>
#include <thread>

namespace {

using test::Bytes;

// Checks signing, deciphering and key agreement with the card's RSA and EC key against results
// that are computed or checked outside the module. The table of hashes drives the loops, and small
// helpers build mechanism parameters, encoded digests and ciphertexts. One group of tests goes
// through the PKCS#11 library in a logged-in session, and a second does so while other processes
// use or change the card. The last group loads the module and calls its TOK_ functions directly,
// where it can see exact error codes, the end of a prepared operation and how many commands reach
// the card. There a TOK_SignInit or TOK_DecryptInit has to come before the data, and the handles
// of the private keys hold only while the user is logged in.
constexpr struct Hash {
    const EVP_MD* (*algorithm)();
    CK_MECHANISM_TYPE name;
    CK_RSA_PKCS_MGF_TYPE mask;
    CK_ULONG derivation;
    // These three mechanisms take the whole message and hash it in the course of signing. Their
    // plain counterparts, CKM_RSA_PKCS, CKM_RSA_PKCS_PSS and CKM_ECDSA, get a digest that the test
    // has computed.
    CK_MECHANISM_TYPE rsa;
    CK_MECHANISM_TYPE pss;
    CK_MECHANISM_TYPE ecdsa;
} kHashes[] = {
    {EVP_sha1, CKM_SHA_1, CKG_MGF1_SHA1, CKD_SHA1_KDF, CKM_SHA1_RSA_PKCS, CKM_SHA1_RSA_PKCS_PSS,
     CKM_ECDSA_SHA1},
    {EVP_sha224, CKM_SHA224, CKG_MGF1_SHA224, CKD_SHA224_KDF, CKM_SHA224_RSA_PKCS,
     CKM_SHA224_RSA_PKCS_PSS, CKM_ECDSA_SHA224},
    {EVP_sha256, CKM_SHA256, CKG_MGF1_SHA256, CKD_SHA256_KDF, CKM_SHA256_RSA_PKCS,
     CKM_SHA256_RSA_PKCS_PSS, CKM_ECDSA_SHA256},
    {EVP_sha384, CKM_SHA384, CKG_MGF1_SHA384, CKD_SHA384_KDF, CKM_SHA384_RSA_PKCS,
     CKM_SHA384_RSA_PKCS_PSS, CKM_ECDSA_SHA384},
    {EVP_sha512, CKM_SHA512, CKG_MGF1_SHA512, CKD_SHA512_KDF, CKM_SHA512_RSA_PKCS,
     CKM_SHA512_RSA_PKCS_PSS, CKM_ECDSA_SHA512},
};

// 200 bytes are longer than the input block of any hash in the table (at most 128 bytes), so
// hashing takes more than one block.
const Bytes kMessage(200, 'm');

// The salt is as long as the digest, 20 bytes for SHA-1 and 64 for SHA-512, and the mask uses the
// same hash. RefusesWhatDoesNotFitWithoutTheCard shows that the module turns down other
// combinations.
CK_RSA_PKCS_PSS_PARAMS PssParameters(const Hash& hash) {
    return {hash.name, hash.mask, static_cast<CK_ULONG>(EVP_MD_get_size(hash.algorithm()))};
}

// The mechanism only points to the parameters, so they must live until the call that reads them.
// Taking them by reference to non-const keeps a temporary from being passed by mistake.
template <typename Parameters>
CK_MECHANISM With(CK_MECHANISM_TYPE type, Parameters& parameters) {
    return {type, &parameters, sizeof parameters};
}

// CKM_RSA_PKCS pads what it is given and adds no name of the hash, so the caller must wrap the
// digest in this DER structure first. For SHA-256 that makes 51 bytes: 19 in front of the 32 of
// the digest.
Bytes DigestInfo(const EVP_MD* algorithm, const Bytes& digest) {
    const test::Handle<X509_SIG> info(X509_SIG_new(), X509_SIG_free);
    X509_ALGOR* name = nullptr;
    ASN1_OCTET_STRING* value = nullptr;
    // Both pointers lead into `info`, which keeps ownership, so they are filled in place and not
    // freed here.
    X509_SIG_getm(info.get(), &name, &value);
    // PKCS #1 wants an explicit NULL as the parameter of the hash algorithm. Without it the
    // encoding would be two bytes shorter and the signature would not match.
    X509_ALGOR_set0(name, OBJ_nid2obj(EVP_MD_get_type(algorithm)), V_ASN1_NULL, nullptr);
    ASN1_OCTET_STRING_set(value, digest.data(), static_cast<int>(digest.size()));
    // The first call only measures. The second writes and moves the pointer it gets to the end of
    // the output, hence the separate `start`.
    Bytes der(i2d_X509_SIG(info.get(), nullptr));
    unsigned char* start = der.data();
    i2d_X509_SIG(info.get(), &start);
    return der;
}

// `data` is the digest, not the message. A null algorithm is for a signature over bare data
// without a DigestInfo, as with the two joined digests in SignaturesAreGood.
bool IsRsaSignature(const EVP_MD* algorithm, const Bytes& data, const Bytes& signature,
                    int padding = RSA_PKCS1_PADDING) {
    return test::IsRsaSignature(test::TestRsaKey(), algorithm, data, signature, padding);
}

// The algorithm class of the test card does the check. It gets the finished digest, from 20 bytes
// with SHA-1 to 64 with SHA-512.
bool IsEcSignature(const Bytes& digest, const Bytes& signature) {
    constexpr std::uint8_t kEcdsa = 0x04;
    return test::CardAlgorithm(kEcdsa).Verify(test::TestEcKey(), digest, signature);
}

// Plays the sender, who needs only the public part of the card's RSA key. `hash` is for OAEP and
// null with PKCS #1 padding.
Bytes Encipher(const Bytes& data, int padding, const EVP_MD* hash) {
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(test::TestRsaKey().get(), nullptr),
                                             EVP_PKEY_CTX_free);
    EVP_PKEY_encrypt_init(context.get());
    // The padding comes first because the OAEP digest is a setting of that padding mode. OpenSSL
    // takes the same digest for the mask when none is set, which is what the `mask` column of the
    // table tells the module.
    EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
    if (hash != nullptr)
        EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), hash);
    // An RSA ciphertext is as long as the modulus, here 256 bytes for 2048 bits, so the block
    // needs no trimming afterwards.
    Bytes block(256);
    std::size_t length = block.size();
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), block.data(), &length, data.data(), data.size()), 1);
    return block;
}

// ---- Programs ----

class CryptoTest : public test::CardProgramTest {
protected:
    // The order matters: a session needs a started library, and private keys can be found only
    // after the login.
    void SetUp() override {
        m_library.Start();
        m_session = std::make_unique<test::Session>(m_library);
        m_session->LogIn(kPin);
        m_rsa = m_session->Find(CKO_PRIVATE_KEY, "RSA key");
        m_ec = m_session->Find(CKO_PRIVATE_KEY, "EC key");
    }

    // Asks the module what it offers for one kind of use, so that a test can compare it with what
    // it has tried.
    std::set<CK_MECHANISM_TYPE> Listed(CK_FLAGS usage) const {
        // With more than 100 mechanisms C_GetMechanismList would answer CKR_BUFFER_TOO_SMALL, and
        // the expectation below would fail.
        std::vector<CK_MECHANISM_TYPE> list(100);
        CK_ULONG count = list.size();
        EXPECT_EQ(m_library->C_GetMechanismList(1, list.data(), &count), CKR_OK);
        list.resize(count);
        std::set<CK_MECHANISM_TYPE> found;
        for (const CK_MECHANISM_TYPE mechanism : list) {
            CK_MECHANISM_INFO info = {};
            EXPECT_EQ(m_library->C_GetMechanismInfo(1, mechanism, &info), CKR_OK);
            if ((info.flags & usage) != 0)
                found.insert(mechanism);
        }
        return found;
    }

    std::unique_ptr<test::Session> m_session;
    CK_OBJECT_HANDLE m_rsa = 0;
    CK_OBJECT_HANDLE m_ec = 0;
};

// Each costs as much as a good part of what the library does for a signature.
TEST_F(CryptoTest, SignsWithFewLocks) {
    constexpr int kCalls = 2 * 2;       // the library's own, and whether anything has changed
    constexpr int kLook = 1;            // before C_SignInit
    constexpr int kTransaction = 1 + 1; // the program's turn, and what others have done
    // Counts as two library calls, C_SignInit and C_Sign, which is the first factor of kCalls.
    const auto sign = [this] { m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, m_rsa, Bytes(32)); };
    // The first signature may take locks for work that is done only once, so it stays out of the
    // count.
    sign();
    const int before = test::TakenLocks();
    sign();
    // At most 4 + 1 + 2 = 7 locks. Taking fewer is fine, but a change that adds one has to be
    // justified here.
    EXPECT_LE(test::TakenLocks() - before, kCalls + kLook + kTransaction);
}

TEST_F(CryptoTest, SignaturesAreGood) {
    // These don't depend on the table. The loop adds three for each hash, so the set ends with 4 +
    // 5 * 3 = 19 mechanisms.
    std::set<CK_MECHANISM_TYPE> mechanisms = {CKM_RSA_PKCS, CKM_MD5_RSA_PKCS, CKM_RSA_PKCS_PSS,
                                              CKM_ECDSA};
    for (const Hash& hash : kHashes) {
        SCOPED_TRACE(EVP_MD_get0_name(hash.algorithm()));
        const EVP_MD* const algorithm = hash.algorithm();
        const Bytes digest = test::Digest(algorithm, kMessage);
        CK_RSA_PKCS_PSS_PARAMS pss = PssParameters(hash);
        const auto sign = [&](CK_MECHANISM mechanism, const Bytes& data) {
            return m_session->Sign(mechanism, m_rsa, data);
        };
        EXPECT_TRUE(IsRsaSignature(algorithm, digest, sign({hash.rsa, nullptr, 0}, kMessage)));
        // The same signature as above, but hashed and wrapped by the program, so both ways must
        // pass the same check.
        EXPECT_TRUE(IsRsaSignature(
            algorithm, digest, sign({CKM_RSA_PKCS, nullptr, 0}, DigestInfo(algorithm, digest))));
        EXPECT_TRUE(IsRsaSignature(algorithm, digest, sign(With(hash.pss, pss), kMessage),
                                   RSA_PKCS1_PSS_PADDING));
        EXPECT_TRUE(IsRsaSignature(algorithm, digest, sign(With(CKM_RSA_PKCS_PSS, pss), digest),
                                   RSA_PKCS1_PSS_PADDING));
        EXPECT_TRUE(
            IsEcSignature(digest, m_session->Sign({hash.ecdsa, nullptr, 0}, m_ec, kMessage)));
        EXPECT_TRUE(IsEcSignature(digest, m_session->Sign({CKM_ECDSA, nullptr, 0}, m_ec, digest)));
        mechanisms.insert({hash.rsa, hash.pss, hash.ecdsa});
    }
    // Equality works in both directions: a mechanism that the module newly offers for signing
    // fails here until it is added to the set, and so does one that disappears.
    EXPECT_EQ(Listed(CKF_SIGN), mechanisms);
    const Bytes md5 = test::Digest(EVP_md5(), kMessage);
    EXPECT_TRUE(IsRsaSignature(EVP_md5(), md5,
                               m_session->Sign({CKM_MD5_RSA_PKCS, nullptr, 0}, m_rsa, kMessage)));
    const Bytes twoDigests(36, 'd'); // MD5 and SHA-1, as old TLS has them
    EXPECT_TRUE(IsRsaSignature(nullptr, twoDigests,
                               m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, m_rsa, twoDigests)));
}

TEST_F(CryptoTest, FindsPlaintexts) {
    // Both arguments are copies because the C functions take pointers to non-const. A failure
    // gives an empty text, which can't equal the secret, so the caller notices it as well.
    const auto decipher = [&](CK_MECHANISM mechanism, Bytes block) {
        Bytes text(256);
        CK_ULONG length = text.size();
        EXPECT_EQ(m_library->C_DecryptInit(*m_session, &mechanism, m_rsa), CKR_OK);
        const CK_RV rv =
            m_library->C_Decrypt(*m_session, block.data(), block.size(), text.data(), &length);
        text.resize(rv == CKR_OK ? length : 0);
        return text;
    };
    EXPECT_EQ(Listed(CKF_DECRYPT), (std::set<CK_MECHANISM_TYPE>{CKM_RSA_PKCS, CKM_RSA_PKCS_OAEP}));
    const Bytes secret(32, 's');
    EXPECT_EQ(decipher({CKM_RSA_PKCS, nullptr, 0}, Encipher(secret, RSA_PKCS1_PADDING, nullptr)),
              secret);
    for (const Hash& hash : kHashes) {
        // The label is empty, which matches Encipher, as that sets none. Both sides must agree on
        // hash, mask and label or the padding check fails.
        CK_RSA_PKCS_OAEP_PARAMS oaep = {hash.name, hash.mask, CKZ_DATA_SPECIFIED, nullptr, 0};
        EXPECT_EQ(decipher(With(CKM_RSA_PKCS_OAEP, oaep),
                           Encipher(secret, RSA_PKCS1_OAEP_PADDING, hash.algorithm())),
                  secret)
            << EVP_MD_get0_name(hash.algorithm());
    }
}

// ---- Beside other programs ----

class CryptoBesideOthersTest : public test::CardProgramTest {};

// The service resets the card of a program that dies, whoever uses it then.
TEST_F(CryptoBesideOthersTest, SignsWhileOthersDieWithTheCard) {
    // Runs in a child process and never returns: after the signal it takes and releases the card
    // until it is killed. It uses PC/SC directly, without the module.
    const auto useCard = [](const test::ChildProcess::Parent& parent) -> int {
        SCARDCONTEXT context;
        SCARDHANDLE card;
        DWORD protocol;
        SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context);
        SCardConnect(context, test::PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY,
                     &card, &protocol);
        // Reported only after the connection was asked for, so the parent that waits for 'c' knows
        // that this child has come so far.
        parent.Report('c');
        parent.Wait();
        for (;;) {
            SCardBeginTransaction(card);
            SCardEndTransaction(card, SCARD_LEAVE_CARD);
        }
    };
    std::vector<std::unique_ptr<test::ChildProcess>> others;
    for (int i = 0; i < 5; ++i) {
        others.push_back(std::make_unique<test::ChildProcess>(useCard));
        EXPECT_EQ(others.back()->Next(), 'c');
    }
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    // Only now: a program that starts doesn't wait long for a card that others never leave alone.
    for (const auto& other : others)
        other->Tell();
    std::atomic<bool> isOver = false;
    // Kills one child each 20 ms, so signing goes on for about 100 ms with ever fewer rivals.
    // Until the join only this thread uses `others`; the flag is atomic because the main thread
    // reads it meanwhile.
    std::thread killer([&] {
        for (const auto& other : others) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            other->Kill();
        }
        isOver = true;
    });
    const Bytes digest = test::Digest(EVP_sha256(), kMessage);
    // Each signature must succeed and be good, including one during which the card is reset
    // because its holder died.
    while (!isOver)
        EXPECT_TRUE(IsRsaSignature(EVP_sha256(), digest,
                                   session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, kMessage)));
    // A thread that is still joinable when it is destroyed ends the program, so this must come
    // before the end of the test.
    killer.join();
}

// A signature in parts has to survive that another process writes to the card between two parts.
TEST_F(CryptoBesideOthersTest, SignsAfterOneChangedTheObjects) {
    // The child is created before this process starts the library, and starts its own only after
    // the signal. By then the parent has an operation under way.
    test::ChildProcess other([this](const auto& parent) {
        parent.Wait();
        m_library.Start();
        const test::Session session(m_library);
        session.LogIn(kPin);
        // CKA_TOKEN makes it an object on the card. A session object would stay within the child
        // and change nothing for the parent.
        CK_OBJECT_CLASS objectClass = CKO_DATA;
        CK_BBOOL yes = CK_TRUE;
        CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                     {CKA_TOKEN, &yes, sizeof yes},
                                     {CKA_VALUE, &yes, sizeof yes}};
        CK_OBJECT_HANDLE object = 0;
        return static_cast<int>(
            m_library->C_CreateObject(session, attributes, std::size(attributes), &object));
    });
    m_library.Start();
    const test::Session session(m_library);
    session.LogIn(kPin);
    CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    Bytes message = kMessage, signature(256);
    CK_ULONG length = signature.size();
    EXPECT_EQ(m_library->C_SignInit(session, &mechanism, session.Find(CKO_PRIVATE_KEY, "RSA key")),
              CKR_OK);
    // The message is split into 99 and 101 bytes, neither a multiple of the 64-byte block of
    // SHA-256, so the state kept between the calls includes a partial block.
    EXPECT_EQ(m_library->C_SignUpdate(session, message.data(), 99), CKR_OK);
    other.Tell();
    // Join waits until the child has ended, so the object has been created before the second part
    // is passed. The result 0 is CKR_OK from C_CreateObject.
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(m_library->C_SignUpdate(session, message.data() + 99, message.size() - 99), CKR_OK);
    EXPECT_EQ(m_library->C_SignFinal(session, signature.data(), &length), CKR_OK);
    EXPECT_TRUE(IsRsaSignature(EVP_sha256(), test::Digest(EVP_sha256(), kMessage), signature));
}

// ---- The module itself ----

constexpr CK_SLOT_ID kSlot = 1;

// Without the PKCS#11 library, which answers some of this itself.
class CryptoModuleTest : public test::CardProgramTest {
protected:
    // Looks up both key handles and then clears the log, so that a test counts only the commands
    // it causes itself.
    void SetUp() override {
        Start();
        LogIn();
        CK_OBJECT_CLASS wanted = CKO_PRIVATE_KEY;
        CK_OBJECT_HANDLE key = 0;
        // Each call gets the last handle and replaces it with the next one. It starts from 0, and
        // 0 also marks the end, so `key` must not be reset within the loop.
        while (Function<decltype(TOK_FindObject)>("TOK_FindObject")(kSlot, &key, &wanted,
                                                                    nullptr) == CKR_OK &&
               key != 0) {
            CK_KEY_TYPE type = 0;
            CK_ATTRIBUTE attribute = {CKA_KEY_TYPE, &type, sizeof type};
            CK_ULONG count = 1;
            EXPECT_EQ(Function<decltype(TOK_ReadObject)>("TOK_ReadObject")(kSlot, key, &attribute,
                                                                           &count, 1),
                      CKR_OK);
            (type == CKK_RSA ? m_rsa : m_ec) = key;
        }
        m_inserted->ClearLog();
    }
    void TearDown() override {
        EXPECT_EQ(Function<decltype(TOK_Finalize)>("TOK_Finalize")(nullptr), CKR_OK);
    }

    // The type comes from the declaration in the header, so the compiler checks the arguments, but
    // nothing checks that the name in the string belongs to that type.
    template <typename Type>
    Type& Function(const char* name) const {
        return *m_module.Find<Type>(name);
    }
    void Start() const {
        EXPECT_EQ(Function<decltype(TOK_Initialize)>("TOK_Initialize")(nullptr), CKR_OK);
    }
    void LogIn() const {
        std::string pin = kPin;
        EXPECT_EQ(Function<decltype(TOK_Login)>("TOK_Login")(
                      kSlot, CKU_USER, reinterpret_cast<CK_UTF8CHAR*>(pin.data()), pin.size()),
                  CKR_OK);
    }
    // Any type but CKF_SIGN means deciphering. Both functions are called through the type of
    // TOK_SignInit, so their signatures must stay alike.
    CK_RV Init(CK_FLAGS type, CK_MECHANISM mechanism, CK_OBJECT_HANDLE key) const {
        const char* const name = type == CKF_SIGN ? "TOK_SignInit" : "TOK_DecryptInit";
        return Function<decltype(TOK_SignInit)>(name)(kSlot, &mechanism, key, nullptr, 0);
    }
    // A null `signature` only asks for the length. `length` is the room on entry and the size
    // needed or used on return.
    CK_RV Sign(Bytes data, CK_BYTE* signature, CK_ULONG* length) const {
        return Function<decltype(TOK_Sign)>("TOK_Sign")(kSlot, data.data(), data.size(), signature,
                                                        length);
    }
    CK_RV Decrypt(Bytes data, CK_BYTE* out, CK_ULONG* length) const {
        return Function<decltype(TOK_Decrypt)>("TOK_Decrypt")(kSlot, data.data(), data.size(), out,
                                                              length, CK_TRUE);
    }
    // The size of `value` on entry is the key length asked for. On return it is the length
    // delivered, or 0 after a failure.
    CK_RV Derive(CK_ECDH1_DERIVE_PARAMS parameters, Bytes* value) const {
        CK_MECHANISM mechanism = With(CKM_ECDH1_DERIVE, parameters);
        CK_ULONG length = value->size();
        const CK_RV rv = Function<decltype(TOK_DeriveKey)>("TOK_DeriveKey")(kSlot, &mechanism, m_ec,
                                                                            value->data(), &length);
        value->resize(rv == CKR_OK ? length : 0);
        return rv;
    }

    const test::LoadedLibrary m_module{IAS_TOKEN_LIBRARY};
    CK_OBJECT_HANDLE m_rsa = 0;
    CK_OBJECT_HANDLE m_ec = 0;
};

// Wrong parameters, keys and lengths must be found before anything is sent, which the count of
// commands at the end proves.
TEST_F(CryptoModuleTest, RefusesWhatDoesNotFitWithoutTheCard) {
    // The table must keep SHA-1 first. The row with CKM_SHA256_RSA_PKCS_PSS needs parameters of
    // another hash, and the PSS row with 32 bytes needs a digest length other than 32.
    const Hash& sha1 = kHashes[0];
    CK_RSA_PKCS_PSS_PARAMS pss = PssParameters(sha1), otherMask = pss, otherSalt = pss,
                           otherHash = pss;
    // Each copy differs from the good parameters in one field, so a refusal can only come from
    // that field. The salt length, for instance, goes from 20 to 0.
    otherMask.mgf = CKG_MGF1_SHA256;
    otherSalt.sLen = 0;
    otherHash.hashAlg = CKM_MD5;
    CK_RSA_PKCS_OAEP_PARAMS oaep = {sha1.name, sha1.mask, CKZ_DATA_SPECIFIED, nullptr, 0};
    CK_RSA_PKCS_OAEP_PARAMS noSource = oaep, label = oaep;
    noSource.source = 0;
    char text[] = "label";
    label.pSourceData = text;
    label.ulSourceDataLen = sizeof text;

    const struct {
        CK_FLAGS type;
        CK_MECHANISM mechanism;
        CK_OBJECT_HANDLE key;
        CK_RV rv;
    } cases[] = {
        {CKF_SIGN, With(CKM_SHA256_RSA_PKCS_PSS, pss), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, With(sha1.pss, otherMask), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, With(sha1.pss, otherSalt), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, With(CKM_RSA_PKCS_PSS, otherHash), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, {CKM_RSA_PKCS_PSS, &pss, 8}, m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, {CKM_RSA_PKCS_PSS, nullptr, 0}, m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_SIGN, With(CKM_RSA_PKCS_OAEP, oaep), m_rsa, CKR_MECHANISM_INVALID},
        {CKF_SIGN, {CKM_RSA_X_509, nullptr, 0}, m_rsa, CKR_MECHANISM_INVALID},
        {CKF_SIGN, {CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0}, m_rsa, CKR_MECHANISM_INVALID},
        {CKF_SIGN, {CKM_ECDSA, nullptr, 0}, m_rsa, CKR_MECHANISM_INVALID},
        {CKF_SIGN, {CKM_RSA_PKCS, nullptr, 0}, m_ec, CKR_MECHANISM_INVALID},
        {CKF_SIGN, {CKM_RSA_PKCS, nullptr, 0}, 0, CKR_KEY_HANDLE_INVALID},
        {CKF_DECRYPT, With(CKM_RSA_PKCS_OAEP, noSource), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_DECRYPT, With(CKM_RSA_PKCS_OAEP, label), m_rsa, CKR_MECHANISM_PARAM_INVALID},
        {CKF_DECRYPT, With(CKM_RSA_PKCS_PSS, pss), m_rsa, CKR_MECHANISM_INVALID},
        {CKF_DECRYPT, {CKM_RSA_PKCS, nullptr, 0}, m_ec, CKR_KEY_FUNCTION_NOT_PERMITTED},
    };
    // The number printed on failure is the row in the table, counted from 0.
    for (const auto& each : cases)
        EXPECT_EQ(Init(each.type, each.mechanism, each.key), each.rv) << &each - cases;

    // Here the preparation succeeds and only the data are wrong. 31 bytes are no digest length,
    // and SHA-1 parameters want 20 bytes, not 32. PKCS #1 padding takes at least 11 of the 256
    // bytes, so 245 fit and 246 don't. A ciphertext must fill the block, so 255 are one too few.
    const struct {
        CK_FLAGS type;
        CK_MECHANISM mechanism;
        CK_OBJECT_HANDLE key;
        Bytes data;
        CK_RV rv;
    } lengths[] = {
        {CKF_SIGN, {CKM_ECDSA, nullptr, 0}, m_ec, Bytes(31), CKR_DATA_LEN_RANGE},
        {CKF_SIGN, {CKM_ECDSA, nullptr, 0}, m_ec, {}, CKR_DATA_LEN_RANGE},
        {CKF_SIGN, With(CKM_RSA_PKCS_PSS, pss), m_rsa, Bytes(32), CKR_DATA_LEN_RANGE},
        {CKF_SIGN, {CKM_RSA_PKCS, nullptr, 0}, m_rsa, Bytes(246), CKR_DATA_LEN_RANGE},
        {CKF_DECRYPT, {CKM_RSA_PKCS, nullptr, 0}, m_rsa, Bytes(255), CKR_ENCRYPTED_DATA_LEN_RANGE},
    };
    for (const auto& each : lengths) {
        const auto use = [&] {
            Bytes out(256);
            CK_ULONG length = out.size();
            return each.type == CKF_SIGN ? Sign(each.data, out.data(), &length)
                                         : Decrypt(each.data, out.data(), &length);
        };
        EXPECT_EQ(Init(each.type, each.mechanism, each.key), CKR_OK);
        EXPECT_EQ(use(), each.rv) << &each - lengths;
        // A wrong length ends the operation, so the second try finds none. This differs from a
        // short buffer, after which the caller may try again.
        EXPECT_EQ(use(), CKR_OPERATION_NOT_INITIALIZED) << &each - lengths;
    }
    EXPECT_EQ(Commands(), 0);
}

// Counts the log entries that begin with `command`; what follows in an entry, such as its data,
// doesn't matter. An entry shorter than `command` never matches.
int CountUses(const std::vector<std::string>& log, const std::string& command) {
    return static_cast<int>(std::count_if(log.begin(), log.end(), [&](const std::string& each) {
        return each.compare(0, command.size(), command) == 0;
    }));
}

// Asking for a length or offering too little room must leave the operation prepared, and the card
// must do the work only once however often the program calls.
TEST_F(CryptoModuleTest, ShortBuffersCostTheCardNothing) {
    const Bytes digest = test::Digest(EVP_sha256(), kMessage);
    Bytes out(256);
    CK_ULONG length = 0;
    EXPECT_EQ(Init(CKF_SIGN, {CKM_SHA256_RSA_PKCS, nullptr, 0}, m_rsa), CKR_OK);
    // The length of an RSA signature follows from the key, so this and the try with 255 bytes are
    // answered without signing.
    EXPECT_EQ(Sign(kMessage, nullptr, &length), CKR_OK);
    EXPECT_EQ(length, 256U);
    length = 255;
    EXPECT_EQ(Sign(kMessage, out.data(), &length), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(length, 256U);
    EXPECT_EQ(Sign(kMessage, out.data(), &length), CKR_OK);
    EXPECT_TRUE(IsRsaSignature(EVP_sha256(), digest, out));
    EXPECT_EQ(Sign(kMessage, out.data(), &length), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(CountUses(m_inserted->Log(), "002a9e9a"), 1);

    EXPECT_EQ(Init(CKF_DECRYPT, {CKM_RSA_PKCS, nullptr, 0}, m_rsa), CKR_OK);
    // The block is long enough but doesn't hold a valid padding, which gives another error than a
    // wrong length. The log is cleared after it so that the next count starts from zero.
    EXPECT_EQ(Decrypt(Bytes(256, 1), out.data(), &length), CKR_ENCRYPTED_DATA_INVALID);
    m_inserted->ClearLog();

    // Only the card knows how long a plaintext is.
    const Bytes secret(32, 's');
    const Bytes block = Encipher(secret, RSA_PKCS1_PADDING, nullptr);
    EXPECT_EQ(Init(CKF_DECRYPT, {CKM_RSA_PKCS, nullptr, 0}, m_rsa), CKR_OK);
    EXPECT_EQ(Decrypt(block, nullptr, &length), CKR_OK);
    // The most that a 256-byte block can hold with PKCS #1 padding, 256 - 11. It is an upper
    // bound, as the real length is still unknown.
    EXPECT_EQ(length, 245U);
    length = 31;
    // With a buffer the block is deciphered, and the true length of 32 comes back. The plaintext
    // has to be kept for the next call, or the count below would be 2.
    EXPECT_EQ(Decrypt(block, out.data(), &length), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(length, 32U);
    EXPECT_EQ(Decrypt(block, out.data(), &length), CKR_OK);
    EXPECT_EQ(Bytes(out.begin(), out.begin() + 32), secret);
    EXPECT_EQ(CountUses(m_inserted->Log(), "002a8086"), 1);

    length = 99;
    // Called directly to pass a null pointer as the input. No new TOK_DecryptInit comes before it,
    // and yet the answer is CKR_OK with a length of 0 in place of the 99.
    EXPECT_EQ(Function<decltype(TOK_Decrypt)>("TOK_Decrypt")(kSlot, nullptr, 0, nullptr, &length,
                                                             CK_TRUE),
              CKR_OK);
    EXPECT_EQ(length, 0U);
}

// Computes with OpenSSL what the module should derive from the shared secret: the X9.63 function,
// with `shared` as its additional input.
Bytes Derived(const Bytes& secret, const EVP_MD* hash, const Bytes& shared, std::size_t length) {
    const test::Handle<EVP_KDF> kdf(EVP_KDF_fetch(nullptr, "X963KDF", nullptr), EVP_KDF_free);
    const test::Handle<EVP_KDF_CTX> context(EVP_KDF_CTX_new(kdf.get()), EVP_KDF_CTX_free);
    // The parameter only points to the bytes, so `secret` and `shared` must live until the
    // derivation. The const_cast serves the signature of the function; the derivation only reads
    // them.
    const auto octets = [](const char* name, const Bytes& value) {
        return OSSL_PARAM_construct_octet_string(name, const_cast<unsigned char*>(value.data()),
                                                 value.size());
    };
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST,
                                         const_cast<char*>(EVP_MD_get0_name(hash)), 0),
        octets(OSSL_KDF_PARAM_KEY, secret), octets(OSSL_KDF_PARAM_INFO, shared),
        OSSL_PARAM_construct_end()};
    Bytes value(length);
    EXPECT_EQ(EVP_KDF_derive(context.get(), value.data(), value.size(), parameters), 1);
    return value;
}

TEST_F(CryptoModuleTest, AgreesOnKeys) {
    const test::Key other = test::NewEcKey();
    Bytes point = test::PointOf(other), shared = {1, 2, 3};
    // The other side's private key with the card's public key gives the same secret as the
    // reverse, which is what the card computes.
    const Bytes secret = test::SharedSecret(other, test::TestEcKey());

    CK_ECDH1_DERIVE_PARAMS plain = {CKD_NULL, 0, nullptr, point.size(), point.data()};
    for (const std::size_t wanted : {16, 32, 48}) {
        Bytes value(wanted);
        EXPECT_EQ(Derive(plain, &value), CKR_OK);
        // Without a derivation function the key is the end of the 32-byte secret: the last 16
        // bytes for 16, all for 32. For 48 no more than 32 come back, and Derive shortens the
        // value to that.
        EXPECT_EQ(value, Bytes(secret.end() - std::min<long>(wanted, 32), secret.end()));
    }
    for (const Hash& hash : kHashes) {
        // 80 bytes exceed the output of each hash, so the function must run several rounds: four
        // with SHA-1 (20 bytes each) and two with SHA-512 (64).
        Bytes value(80), withoutData(16);
        EXPECT_EQ(Derive({hash.derivation, 3, shared.data(), point.size(), point.data()}, &value),
                  CKR_OK);
        EXPECT_EQ(value, Derived(secret, hash.algorithm(), shared, 80));
        EXPECT_EQ(Derive({hash.derivation, 0, nullptr, point.size(), point.data()}, &withoutData),
                  CKR_OK);
        EXPECT_EQ(withoutData, Derived(secret, hash.algorithm(), {}, 16));
    }

    m_inserted->ClearLog();
    // The format byte and the 32 bytes of the x coordinate. With 0x02 in front this is the
    // compressed form of a point, which the module refuses.
    Bytes compressed(point.begin(), point.begin() + 33);
    compressed[0] = 0x02;
    // In turn: additional data without a function to use them, a length without data, a derivation
    // function that isn't supported, no point, and a compressed point.
    const CK_ECDH1_DERIVE_PARAMS refused[] = {
        {CKD_NULL, 3, shared.data(), point.size(), point.data()},
        {CKD_SHA256_KDF, 3, nullptr, point.size(), point.data()},
        {CKD_SHA1_KDF_ASN1, 0, nullptr, point.size(), point.data()},
        {CKD_NULL, 0, nullptr, 0, nullptr},
        {CKD_NULL, 0, nullptr, compressed.size(), compressed.data()},
    };
    for (const auto& parameters : refused) {
        Bytes value(32);
        EXPECT_EQ(Derive(parameters, &value), CKR_MECHANISM_PARAM_INVALID) << &parameters - refused;
    }
    EXPECT_EQ(Commands(), 0);
}

// A prepared signature must not outlive a new preparation, the logout or the removal of the card.
TEST_F(CryptoModuleTest, PreparedOperationsEndWithTheLoginAndTheCard) {
    const auto sign = [&] {
        Bytes signature(256);
        CK_ULONG length = signature.size();
        return Sign(kMessage, signature.data(), &length);
    };
    const auto prepare = [&] {
        EXPECT_EQ(Init(CKF_SIGN, {CKM_SHA256_RSA_PKCS, nullptr, 0}, m_rsa), CKR_OK);
    };
    prepare();
    // Preparing to decipher replaces the prepared signature: there is one operation at a time, not
    // one of each kind.
    EXPECT_EQ(Init(CKF_DECRYPT, {CKM_RSA_PKCS, nullptr, 0}, m_rsa), CKR_OK);
    EXPECT_EQ(sign(), CKR_OPERATION_NOT_INITIALIZED);

    prepare();
    EXPECT_EQ(Function<decltype(TOK_Logout)>("TOK_Logout")(kSlot), CKR_OK);
    EXPECT_EQ(sign(), CKR_OPERATION_NOT_INITIALIZED);
    // After the logout the handle of the private key is refused too, so nothing can be prepared
    // with it until the next login.
    EXPECT_EQ(Init(CKF_SIGN, {CKM_SHA256_RSA_PKCS, nullptr, 0}, m_rsa), CKR_KEY_HANDLE_INVALID);

    LogIn();
    prepare();
    Pull();
    CK_RV rv = sign();
    // Either code will do, as it depends on how the removal is noticed. What matters is that no
    // signature is reported.
    EXPECT_TRUE(rv == CKR_DEVICE_REMOVED || rv == CKR_FUNCTION_FAILED) << rv;
    Insert();
    // The card is back, but the operation from before must not go on with it.
    rv = sign();
    EXPECT_TRUE(rv == CKR_OPERATION_NOT_INITIALIZED || rv == CKR_DEVICE_REMOVED) << rv;
}

} // namespace
