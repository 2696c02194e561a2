/*
 * Loads the test module as a library and calls its functions directly, with OpenSSL as the other
 * side for signatures and encryption. The fixture gives each test a module and card in a temporary
 * directory, and Loaded initializes the module when it is made and finalizes it when it goes.
 * Searches keep their place in the module between calls, so the order in which a test asks for
 * objects matters.
 */
#include "OpenSslPeer.h"
#include "TestModule.h"
#include "TestSupport.h"

#include "TokenModule/token_module.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>
#include <openssl/x509.h>

#include <chrono>
#include <filesystem>

using test::Bytes;
using test::Handle;
using test::TestModule;
using test::ToDer;

namespace {

constexpr CK_SLOT_ID kSlot = 1;

// A module as one process has it loaded.
class Loaded {
public:
    explicit Loaded(const std::string& path) : m_library(path) {
        CK_VERSION version = {};
        EXPECT_EQ(CKR_OK, Initialize(&version));
    }
    ~Loaded() { EXPECT_EQ(CKR_OK, Finalize(nullptr)); }
    Loaded(const Loaded&) = delete;
    Loaded& operator=(const Loaded&) = delete;

// FUNCTION(Login) declares a pointer named Login and sets it to TOK_Login of the library, with the
// type that the header declares.
#define FUNCTION(name)                                                                             \
    decltype(TOK_##name)* const name = m_library.Find<decltype(TOK_##name)>("TOK_" #name)

private:
    // Declared before the pointers, since members are initialized in this order and each pointer
    // is looked up in the library.
    const test::LoadedLibrary m_library;
    FUNCTION(Initialize);
    FUNCTION(Finalize);

public:
    FUNCTION(GetTokenInfo);
    FUNCTION(GetDeviceStatus);
    FUNCTION(GetDeviceError);
    FUNCTION(InitToken);
    FUNCTION(Login);
    FUNCTION(InitPIN);
    FUNCTION(FindObject);
    FUNCTION(ReadObject);
    FUNCTION(WriteObject);
    FUNCTION(DestroyObject);
    FUNCTION(SignInit);
    FUNCTION(Sign);
    FUNCTION(DecryptInit);
    FUNCTION(Decrypt);
    FUNCTION(GenerateKeyPair);
    FUNCTION(DeriveKey);
#undef FUNCTION

    CK_RV LogIn(std::string pin = TestModule::kPin, CK_USER_TYPE user = CKU_USER) const {
        return Login(kSlot, user, reinterpret_cast<CK_UTF8CHAR*>(pin.data()), pin.size());
    }

    // The module keeps the place of the search, so each call gives another object of the class,
    // and 0 when there are no more.
    CK_OBJECT_HANDLE Next(CK_OBJECT_CLASS objectClass) const {
        CK_OBJECT_HANDLE handle = 0;
        EXPECT_EQ(CKR_OK, FindObject(kSlot, &handle, &objectClass, nullptr));
        return handle;
    }

    // The count of 1 asks for a value, where 0 would ask for a list. The length is the capacity on
    // the way in and the size on the way out. A secret, missing or too long attribute comes back
    // empty.
    Bytes Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const {
        Bytes value(2000);
        CK_ATTRIBUTE attribute = {type, value.data(), value.size()};
        CK_ULONG count = 1;
        EXPECT_EQ(CKR_OK, ReadObject(kSlot, object, &attribute, &count, 1));
        value.resize(attribute.ulValueLen == CK_UNAVAILABLE_INFORMATION ? 0 : attribute.ulValueLen);
        return value;
    }

    DEVICE_STATUS Status() const {
        DEVICE_STATUS status = {};
        EXPECT_EQ(CKR_OK, GetDeviceStatus(kSlot, &status));
        return status;
    }
};

class TestToken : public testing::Test {
protected:
    const test::TempDir m_root;
    TestModule m_module{m_root.Path()};
    const std::string m_library = m_module.Directory() + "/libtesttoken.so";
};

// For the public key of a certificate.
Handle<EVP_PKEY_CTX, EVP_PKEY_CTX_free> MakeContext(const Bytes& certificate) {
    const unsigned char* start = certificate.data();
    const Handle<X509, X509_free> x509(
        d2i_X509(nullptr, &start, static_cast<long>(certificate.size())));
    // The context takes a reference of its own to the key, so the certificate can be freed on
    // return.
    return Handle<EVP_PKEY_CTX, EVP_PKEY_CTX_free>(
        EVP_PKEY_CTX_new(X509_get0_pubkey(x509.get()), nullptr));
}

} // namespace

TEST_F(TestToken, SignsWhatItsCertificatesVerify) {
    CK_RSA_PKCS_PSS_PARAMS pss = {CKM_SHA256, CKG_MGF1_SHA256, 32};
    const struct {
        CK_MECHANISM mechanism;
        int padding; // 0 for an EC key
        bool isHashedByCard;
    } cases[] = {
        {{CKM_RSA_PKCS, nullptr, 0}, RSA_PKCS1_PADDING, false},
        {{CKM_SHA256_RSA_PKCS, nullptr, 0}, RSA_PKCS1_PADDING, true},
        {{CKM_RSA_PKCS_PSS, &pss, sizeof pss}, RSA_PKCS1_PSS_PADDING, false},
        {{CKM_SHA256_RSA_PKCS_PSS, &pss, sizeof pss}, RSA_PKCS1_PSS_PADDING, true},
        {{CKM_ECDSA, nullptr, 0}, 0, false},
        {{CKM_ECDSA_SHA256, nullptr, 0}, 0, true},
    };
    const Loaded token(m_library);
    EXPECT_EQ(0u, token.Next(CKO_PRIVATE_KEY)) << "without a login";
    ASSERT_EQ(CKR_OK, token.LogIn());
    // The order counts: the RSA key comes first and the EC key second, so isEc serves as the index
    // below, for the certificates too.
    const CK_OBJECT_HANDLE keys[] = {token.Next(CKO_PRIVATE_KEY), token.Next(CKO_PRIVATE_KEY)};
    const CK_OBJECT_HANDLE certificates[] = {token.Next(CKO_CERTIFICATE),
                                             token.Next(CKO_CERTIFICATE)};
    EXPECT_EQ(0u, token.Next(CKO_PRIVATE_KEY)) << "once each";

    for (const auto& [mechanism, padding, isHashedByCard] : cases) {
        SCOPED_TRACE(mechanism.mechanism);
        const bool isEc = padding == 0;
        EXPECT_EQ(token.Read(certificates[isEc], CKA_ID), token.Read(keys[isEc], CKA_ID));
        // A SHA-256 digest has 32 bytes as well, so the same message serves as a ready digest for
        // the mechanisms that don't hash.
        Bytes message(32, 'm'), signature(256);
        CK_ULONG length = 0;
        CK_MECHANISM copy = mechanism;
        ASSERT_EQ(CKR_OK, token.SignInit(kSlot, &copy, keys[isEc], nullptr, 0));
        // Without a buffer this asks for the length and leaves the operation open. An RSA key of
        // 2048 bits gives 256 bytes, P-256 two numbers of 32.
        ASSERT_EQ(CKR_OK, token.Sign(kSlot, message.data(), message.size(), nullptr, &length));
        ASSERT_EQ(isEc ? 64u : 256u, length);
        ASSERT_EQ(CKR_OK,
                  token.Sign(kSlot, message.data(), message.size(), signature.data(), &length));
        signature.resize(length);

        Bytes digest = message;
        if (isHashedByCard)
            SHA256(message.data(), message.size(), digest.data());
        // The card puts the two numbers of an ECDSA signature side by side, while OpenSSL wants
        // them in DER.
        const Bytes expected = isEc ? ToDer(signature) : signature;
        const auto context = MakeContext(token.Read(certificates[isEc], CKA_VALUE));
        EVP_PKEY_verify_init(context.get());
        if (!isEc)
            EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
        // PSS needs the digest for its padding even when the card doesn't hash. For CKM_RSA_PKCS
        // it must stay unset, or OpenSSL would expect the digest's identifier before the 32 bytes.
        if (isHashedByCard || padding == RSA_PKCS1_PSS_PADDING)
            EVP_PKEY_CTX_set_signature_md(context.get(), EVP_sha256());
        EXPECT_EQ(1, EVP_PKEY_verify(context.get(), expected.data(), expected.size(), digest.data(),
                                     digest.size()));
    }
}

TEST_F(TestToken, DecryptsInParts) {
    const Loaded token(m_library);
    ASSERT_EQ(CKR_OK, token.LogIn());
    const CK_OBJECT_HANDLE rsaKey = token.Next(CKO_PRIVATE_KEY);
    const Bytes message(20, 'm');
    Bytes data(256), output(1);

    const auto context = MakeContext(token.Read(token.Next(CKO_CERTIFICATE), CKA_VALUE));
    EVP_PKEY_encrypt_init(context.get());
    EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING);
    // Must agree with the parameters given to the card below. The digest of the mask follows this
    // one by default.
    EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256());
    std::size_t size = data.size();
    EXPECT_EQ(1,
              EVP_PKEY_encrypt(context.get(), data.data(), &size, message.data(), message.size()));

    CK_RSA_PKCS_OAEP_PARAMS oaep = {CKM_SHA256, CKG_MGF1_SHA256, CKZ_DATA_SPECIFIED, nullptr, 0};
    CK_MECHANISM mechanism = {CKM_RSA_PKCS_OAEP, &oaep, sizeof oaep};
    ASSERT_EQ(CKR_OK, token.DecryptInit(kSlot, &mechanism, rsaKey, nullptr, 0));
    CK_ULONG length = output.size();
    // The whole ciphertext goes in, but as it isn't marked as the last part there is no output
    // yet.
    EXPECT_EQ(CKR_OK, token.Decrypt(kSlot, data.data(), 256, output.data(), &length, CK_FALSE));
    EXPECT_EQ(0u, length);
    // The length is now 0 and the message has 20 bytes, so the call fails, reports 20 and leaves
    // the operation open for a repeat with enough room.
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL,
              token.Decrypt(kSlot, nullptr, 0, output.data(), &length, CK_TRUE));
    ASSERT_EQ(message.size(), length);
    output.resize(length);
    EXPECT_EQ(CKR_OK, token.Decrypt(kSlot, nullptr, 0, output.data(), &length, CK_TRUE));
    EXPECT_EQ(message, output);
}

TEST_F(TestToken, MakesKeysThatAgreeOnASecret) {
    const Loaded token(m_library);
    ASSERT_EQ(CKR_OK, token.LogIn());
    CK_OBJECT_CLASS publicClass = CKO_PUBLIC_KEY, privateClass = CKO_PRIVATE_KEY;
    CK_KEY_TYPE type = CKK_EC;
    Bytes p384 = test::FromHex("06052b81040022");
    CK_ATTRIBUTE publicTemplate[] = {{CKA_CLASS, &publicClass, sizeof publicClass},
                                     {CKA_KEY_TYPE, &type, sizeof type},
                                     {CKA_EC_PARAMS, p384.data(), p384.size()}};
    // No curve here: the generation takes it from the public key.
    CK_ATTRIBUTE privateTemplate[] = {{CKA_CLASS, &privateClass, sizeof privateClass},
                                      {CKA_KEY_TYPE, &type, sizeof type}};
    CK_OBJECT_HANDLE publicKeys[2] = {}, privateKeys[2] = {};
    Bytes secrets[2];
    for (int i = 0; i < 2; ++i) {
        CK_MECHANISM mechanism = {CKM_EC_KEY_PAIR_GEN, nullptr, 0};
        ASSERT_EQ(CKR_OK, token.WriteObject(kSlot, &publicKeys[i], publicTemplate, 3));
        ASSERT_EQ(CKR_OK, token.WriteObject(kSlot, &privateKeys[i], privateTemplate, 2));
        ASSERT_EQ(CKR_OK, token.GenerateKeyPair(kSlot, &mechanism, publicKeys[i], privateKeys[i]));
    }
    for (int i = 0; i < 2; ++i) {
        // Each side uses its own private key with the other's point: for i = 0 that is
        // publicKeys[1], for i = 1 it is publicKeys[0].
        Bytes point = token.Read(publicKeys[1 - i], CKA_EC_POINT);
        CK_ECDH1_DERIVE_PARAMS ecdh = {CKD_NULL, 0, nullptr, point.size(), point.data()};
        CK_MECHANISM mechanism = {CKM_ECDH1_DERIVE, &ecdh, sizeof ecdh};
        // Shorter than the 48 bytes of a P-384 secret, so both sides must shorten it in the same
        // way.
        CK_ULONG length = 32;
        secrets[i].resize(length);
        EXPECT_EQ(CKR_OK,
                  token.DeriveKey(kSlot, &mechanism, privateKeys[i], secrets[i].data(), &length));
    }
    EXPECT_EQ(secrets[0], secrets[1]);
    // Two buffers left at zero would be equal as well.
    EXPECT_NE(Bytes(32), secrets[0]);
}

TEST_F(TestToken, AsksForThePinAtEachUseOfAnImportedKey) {
    const Loaded token(m_library);
    ASSERT_EQ(CKR_OK, token.LogIn());
    CK_OBJECT_CLASS privateClass = CKO_PRIVATE_KEY;
    CK_KEY_TYPE type = CKK_EC;
    CK_BBOOL yes = CK_TRUE;
    Bytes p256 = test::FromHex("06082a8648ce3d030107"), value(32, 1), message(32), signature(64);
    CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &privateClass, sizeof privateClass},
                                 {CKA_KEY_TYPE, &type, sizeof type},
                                 {CKA_ALWAYS_AUTHENTICATE, &yes, sizeof yes},
                                 {CKA_EC_PARAMS, p256.data(), p256.size()},
                                 {CKA_VALUE, value.data(), value.size()}};
    CK_OBJECT_HANDLE key = 0;
    ASSERT_EQ(CKR_OK, token.WriteObject(kSlot, &key, attributes, 5));
    // The value went in but can't be read: ReadAttribute marks it unavailable, which Read turns
    // into an empty result.
    EXPECT_EQ(Bytes(), token.Read(key, CKA_VALUE));

    CK_MECHANISM mechanism = {CKM_ECDSA, nullptr, 0};
    CK_ULONG length = signature.size();
    const auto sign = [&] {
        return token.Sign(kSlot, message.data(), message.size(), signature.data(), &length);
    };
    ASSERT_EQ(CKR_OK, token.SignInit(kSlot, &mechanism, key, nullptr, 0));
    // The earlier login isn't enough for this key. The refusal leaves the operation open, so after
    // a login for this use the same call succeeds. That ends the operation, and another signature
    // would need a new TOK_SignInit.
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, sign());
    EXPECT_EQ(CKR_OK, token.LogIn(TestModule::kPin, CKU_CONTEXT_SPECIFIC));
    EXPECT_EQ(CKR_OK, sign());
    EXPECT_EQ(CKR_OPERATION_NOT_INITIALIZED, sign());
}

TEST_F(TestToken, LocksThePinUntilTheSecurityOfficerGivesAnother) {
    const Loaded token(m_library);
    const auto flags = [&] {
        CK_TOKEN_INFO info = {};
        CK_BYTE extraName[48];
        EXPECT_EQ(CKR_OK, token.GetTokenInfo(kSlot, &info, extraName));
        return info.flags;
    };
    // Three wrong PINs lock it. After two the flags warn of the last try, the third already
    // answers that it is locked, and then the right PIN is refused too.
    EXPECT_EQ(CKR_PIN_INCORRECT, token.LogIn("wrong"));
    EXPECT_EQ(CKR_PIN_INCORRECT, token.LogIn("wrong"));
    EXPECT_TRUE(flags() & CKF_USER_PIN_FINAL_TRY);
    EXPECT_EQ(CKR_PIN_LOCKED, token.LogIn("wrong"));
    EXPECT_EQ(CKR_PIN_LOCKED, token.LogIn());
    EXPECT_TRUE(flags() & CKF_USER_PIN_LOCKED);

    CK_UTF8CHAR newPin[] = {'4', '3', '2', '1'};
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, token.InitPIN(kSlot, newPin, 4));
    EXPECT_EQ(CKR_OK, token.LogIn(TestModule::kSoPin, CKU_SO));
    EXPECT_EQ(CKR_OK, token.InitPIN(kSlot, newPin, 4));
    EXPECT_EQ(CKR_OK, token.LogIn("4321"));

    std::string soPin = TestModule::kSoPin, label(32, ' ');
    EXPECT_EQ(CKR_OK, token.InitToken(kSlot, reinterpret_cast<CK_UTF8CHAR*>(soPin.data()),
                                      soPin.size(), reinterpret_cast<CK_UTF8CHAR*>(label.data())));
    // Initializing the card has taken away the user PIN and the objects.
    EXPECT_EQ(CKR_USER_PIN_NOT_INITIALIZED, token.LogIn("4321"));
    EXPECT_EQ(0u, token.Next(CKO_CERTIFICATE));
}

TEST_F(TestToken, TellsEachProcessWhatHappened) {
    // To the loader a copy is another module, as in another process.
    std::filesystem::copy_file(m_library, m_library + ".copy");
    // Both find the same directory, so they share the card's files but not their memory.
    const Loaded token(m_library), other(m_library + ".copy");
    ASSERT_EQ(CKR_OK, token.LogIn());
    EXPECT_TRUE(token.Status().bUserLogged);
    EXPECT_FALSE(other.Status().bUserLogged);

    const CK_OBJECT_HANDLE certificate = token.Next(CKO_CERTIFICATE);
    ASSERT_EQ(CKR_OK, other.DestroyObject(kSlot, other.Next(CKO_PUBLIC_KEY)));
    // A change by another module is told once, and not to the one that made it.
    EXPECT_TRUE(token.Status().bCacheRefreshed);
    EXPECT_FALSE(token.Status().bCacheRefreshed);
    EXPECT_FALSE(other.Status().bCacheRefreshed);
    // The change starts the search anew, so the first certificate comes again and not the second.
    EXPECT_EQ(certificate, token.Next(CKO_CERTIFICATE)) << "again";

    // No module is called between the two changes. Each reads just the last state, and must still
    // tell of the reader, the removal and the insertion.
    m_module.SetSlots({{"Reader", "", ""}});
    m_module.SetSlots({{"Reader", "", "1"}});
    for (const Loaded* each : {&token, &other}) {
        const DEVICE_STATUS status = each->Status();
        EXPECT_EQ(CKF_EVENT_READER_PLUG | CKF_EVENT_CARD_REMOVAL | CKF_EVENT_CARD_INSERTION,
                  status.LastEvent);
        EXPECT_FALSE(status.bUserLogged);
        EXPECT_EQ(0u, each->Status().LastEvent);
    }
}

TEST_F(TestToken, ObeysAndUnloads) {
    {
        // The inner scope ends the module and unloads it before the maps are read below.
        const Loaded token(m_library);
        CK_ULONG error = 0;
        m_module.Answer("TOK_GetDeviceError", CKR_DEVICE_ERROR);
        m_module.Delay("TOK_GetDeviceError", 20);
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(CKR_DEVICE_ERROR, token.GetDeviceError(kSlot, &error));
        // The delay holds though the answer is an error, as the module waits before it throws.
        EXPECT_LE(std::chrono::milliseconds(20), std::chrono::steady_clock::now() - start);
        m_module.Answer("TOK_GetDeviceError", CKR_OK);
        EXPECT_EQ(CKR_OK, token.GetDeviceError(kSlot, &error));
    }
    // Neither the library nor the mapped version file may remain. Both lie in this directory, and
    // TOK_Finalize leads to the unmapping of the latter.
    EXPECT_EQ(std::string::npos, test::ReadFile("/proc/self/maps").find(m_module.Directory()));
}
