/*
 * Tests how CCryptoManager divides work between its own software cryptography and a PKCS#11
 * module, with FakeToken in the module's place. The fixture builds one slot with a token table and
 * a session table, and two managers on it play two sessions that compete for the one module. A
 * test puts objects into the tables, runs operations by handle, and compares return codes and
 * output with what the fake recorded: its calls, the input it got and the number of the key it
 * used. The fake and the settings are global, so the fixture resets both before a test.
 */
#include "p11mux/crypto/cryptomanager.h"

#include "CryptoTools/openssl_support.h"
#include "FakeToken.h"
#include "TestSupport.h"
#include "p11mux/base/settings.h"
#include "p11mux/objects/object_search.h"
#include "p11mux/objects/objects.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace {

using test::Bytes;
using test::FakeToken;
using Object = FakeToken::Object;
using Calls = std::vector<std::string>;

// Copies the object's bytes as they lie in memory, so a pointer inside it is copied as a pointer:
// for the OAEP parameter the label must stay alive as long as the result is used.
template <typename T>
std::string Raw(const T& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}
// Numeric attributes are passed as a CK_ULONG in the machine's own width and byte order, so a test
// mustn't write them as shorter integers.
std::string Number(CK_ULONG number) {
    return Raw(number);
}
// The explicit length matters for kFalse: built from the literal alone, the string would end at
// its zero byte and be empty, which is no CK_BBOOL.
const std::string kTrue("\1", 1);
const std::string kFalse("\0", 1);
// Holds no zero byte, so the plain literal is taken whole, ten bytes.
const std::string kP256 = "\x06\x08\x2a\x86\x48\xce\x3d\x03\x01\x07";

// Where both have an attribute, the one in more wins. With(kRsaKey, {{CKA_CLASS, ...}}) thus turns
// the private key into a public one, while the shared constant stays as it was, since object is a
// copy.
Object With(Object object, const Object& more) {
    for (const auto& [type, value] : more)
        object[type] = value;
    return object;
}

Object Key(CK_OBJECT_CLASS objectClass, CK_KEY_TYPE type, const Object& more = {}) {
    return With({{CKA_CLASS, Number(objectClass)}, {CKA_KEY_TYPE, Number(type)}}, more);
}

// No real key: the fake doesn't calculate with it, and the manager only needs the size of the
// modulus. 256 bytes mean 2048 bits, hence signatures of 256 bytes.
const Object kRsaKey = Key(CKO_PRIVATE_KEY, CKK_RSA, {{CKA_MODULUS, std::string(256, 'n')}});
const Object kEcKey = Key(CKO_PRIVATE_KEY, CKK_EC, {{CKA_EC_PARAMS, kP256}});
const Object kAesKey = Key(CKO_SECRET_KEY, CKK_AES, {{CKA_VALUE, "0123456789abcdef"}});
const Object kDesKey = Key(CKO_SECRET_KEY, CKK_DES, {{CKA_VALUE, "01234567"}});

// A CK_MECHANISM that owns the bytes of its parameter. pParameter points into the struct's own
// string, so a test can change or wipe the parameter after an Init to see whether the manager
// still depends on it.
struct Mechanism : CK_MECHANISM {
    // The base is initialised before the member, so the size is read while itsParameter is still
    // whole; the move comes afterwards.
    Mechanism(CK_MECHANISM_TYPE type, std::string itsParameter = "")
        : CK_MECHANISM{type, nullptr, itsParameter.size()}, parameter(std::move(itsParameter)) {
        // Without a parameter the pointer stays null and the length 0, the form that PKCS#11
        // expects for mechanisms that take none.
        if (!parameter.empty())
            pParameter = parameter.data();
    }
    // A copy would keep pointing into the string of the first object. That is why the tests hold
    // mechanisms by reference or pointer and build those in tables in place.
    Mechanism(const Mechanism&) = delete;
    Mechanism& operator=(const Mechanism&) = delete;
    std::string parameter;
};

Mechanism Pss(CK_MECHANISM_TYPE hash) {
    // The braces construct the result directly in the caller's object, which is what lets a type
    // that can't be copied be returned.
    return {CKM_RSA_PKCS_PSS, Raw(CK_RSA_PKCS_PSS_PARAMS{hash, CKG_MGF1_SHA256, 32})};
}

// Data that an application gives, and room for what it gets.
struct Buffer {
    // The dots make untouched room visible: a test that compares with a string of dots proves that
    // nothing was written. Length serves as the in and out argument of a call, so it may differ
    // from the size of bytes afterwards.
    explicit Buffer(std::size_t size) : bytes(size, '.'), length(size) {}
    Buffer(std::string text) : bytes(std::move(text)), length(bytes.size()) {}
    // Lets a literal be passed straight to Sign(); by way of std::string it would take two
    // user-defined conversions, which C++ doesn't chain implicitly.
    Buffer(const char* text) : Buffer(std::string(text)) {}
    CK_BYTE* Data() { return reinterpret_cast<CK_BYTE*>(bytes.data()); }
    // Cuts the room down to the length that the last call reported. After a module's six-byte
    // answer in 256 bytes of room this gives just those six.
    std::string Text() const { return bytes.substr(0, length); }
    std::string bytes;
    CK_ULONG length;
};

// Both managers refer to the same m_slot, so they share its tables, its login and its module,
// while each has an operation of its own. Tests use m_other to take the module away from
// m_manager.
class CryptoManagerTest : public testing::Test {
protected:
    CryptoManagerTest() {
        // Assigns through a reference to the one FakeToken instance, and so removes the objects,
        // calls and prepared answers that an earlier test left behind.
        m_token = {};
        g_settings = {};
        // The managers are members and exist before this body runs, so they see the slot's module
        // and tables only because they were given the slot itself.
        m_slot.slot = 7;
        m_slot.module = FakeToken::Module();
        m_slot.tokenObjects = std::make_unique<CObjectTable>(7, m_slot.module, nullptr);
        m_slot.sessionObjects = std::make_unique<CObjectTable>(7, nullptr, nullptr);
        m_slot.SetLogin(kUserLoggedIn);
    }

    // The fake gives no handle, so the table is searched with an empty template, which matches
    // whatever it holds, and the last handle found is returned. This relies on the newest object
    // coming last; 0 means that nothing was found.
    CK_OBJECT_HANDLE OnToken(const Object& object) {
        m_token.Add(With(object, {{CKA_TOKEN, kTrue}}));
        ObjectSearch search;
        CK_OBJECT_HANDLE next = 0, last = 0;
        EXPECT_EQ(m_slot.tokenObjects->SetFindTemplate(nullptr, 0, &search), CKR_OK);
        while (m_slot.tokenObjects->RetrieveObject(search, &next) == CKR_OK && next != 0)
            last = next;
        // Drops the calls made by the search, so that a test sees only what the manager causes.
        // Because of this, adding an object in the middle of a test also forgets the calls made
        // before it.
        m_token.calls.clear();
        return last;
    }

    // Makes an object as the session does.
    CK_OBJECT_HANDLE Make(Object object, CK_BYTE mode = CP11Object::kGenerate) {
        // The entries point into the strings of object, this function's own copy, so they hold
        // until it returns. The loop must go by reference, or they would point to a copy that dies
        // with each round.
        std::vector<CK_ATTRIBUTE> attributes;
        for (auto& [type, value] : object)
            attributes.push_back({type, value.data(), value.size()});
        // Without CKA_TOKEN the lookup adds an empty value, which isn't kTrue, and the session
        // table is chosen. The template is built already, so the empty entry doesn't get into it.
        CObjectTable& table =
            object[CKA_TOKEN] == kTrue ? *m_slot.tokenObjects : *m_slot.sessionObjects;
        CK_OBJECT_HANDLE handle = 0;
        // The check has to come first: InsertObject gets no attributes and works with what the
        // table kept from the checked template.
        EXPECT_EQ(table.CheckObjectTemplate(attributes.data(), attributes.size(), 0), CKR_OK);
        EXPECT_EQ(table.InsertObject(&handle, mode, true), CKR_OK);
        m_token.calls.clear();
        return handle;
    }
    // For objects that bring their value along. The default mode of Make is for keys whose value a
    // later GenerateKey, GenerateKeyPair or DeriveKey supplies.
    CK_OBJECT_HANDLE InSession(const Object& object) { return Make(object, CP11Object::kCreate); }

    // Gives an empty string when the table refuses the value or has none, which is how the tests
    // recognise a key that exists only on the token or was never filled. Keys longer than 100
    // bytes don't fit.
    std::string ValueOf(CK_OBJECT_HANDLE key) {
        CObjectTable* table = nullptr;
        EXPECT_EQ(m_slot.SelectKey(key, &table), CKR_OK);
        Buffer value(100);
        CK_ATTRIBUTE attribute{CKA_VALUE, value.Data(), value.length};
        const CK_RV rv = table->GetObjectAttributes(&attribute, 1, CP11Object::kInternalRead);
        return rv == CKR_OK ? value.bytes.substr(0, attribute.ulValueLen) : "";
    }

    // What the module was asked to do; it is asked for the objects' attributes all the time.
    Calls TakeCalls() {
        // The exchange leaves an empty list behind, so each use reports just the calls since the
        // one before.
        Calls calls = std::exchange(m_token.calls, {});
        calls.erase(std::remove(calls.begin(), calls.end(), "ReadObject"), calls.end());
        return calls;
    }

    // Signs in one call and keeps only the return code. Data is a copy, and 256 bytes are enough
    // for the 2048-bit test key.
    CK_RV Sign(CCryptoManager& manager, Buffer data) {
        Buffer signature(256);
        return manager.Sign(data.Data(), data.length, signature.Data(), &signature.length);
    }

    FakeToken& m_token = FakeToken::Instance();
    SlotState m_slot;
    CCryptoManager m_manager{m_slot};
    CCryptoManager m_other{m_slot};
};

// ---- Operations ----

TEST_F(CryptoManagerTest, OneOperationRunsFromInitToItsEnd) {
    const CK_OBJECT_HANDLE key = OnToken(kRsaKey);
    Mechanism mechanism(CKM_SHA256_RSA_PKCS), unexplained(CKM_RSA_PKCS_PSS);
    // Claims eight bytes of parameter while the pointer is null.
    unexplained.ulParameterLen = 8;
    EXPECT_EQ(m_manager.SignInit(nullptr, key), CKR_MECHANISM_INVALID);
    EXPECT_EQ(m_manager.SignInit(&unexplained, key), CKR_MECHANISM_PARAM_INVALID);
    EXPECT_EQ(m_manager.SignInit(&mechanism, 0), CKR_KEY_HANDLE_INVALID);
    // None of the three refused Inits may leave an operation behind.
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OPERATION_NOT_INITIALIZED);

    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    // This mechanism is no digest, yet the answer is that an operation is active: that check comes
    // before the one of the mechanism. The same goes for the missing data in the next call.
    // Neither disturbs the signature, as the Sign after them shows.
    EXPECT_EQ(m_manager.DigestInit(&mechanism), CKR_OPERATION_ACTIVE);
    EXPECT_EQ(m_manager.VerifyUpdate(nullptr, 0), CKR_OPERATION_ACTIVE);
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OK);
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OPERATION_NOT_INITIALIZED);

    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    // Bad arguments end the operation too, so the next call finds none.
    EXPECT_EQ(m_manager.Sign(nullptr, 0, nullptr, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_manager.SignUpdate(nullptr, 0), CKR_OPERATION_NOT_INITIALIZED);
}

TEST_F(CryptoManagerTest, OperationEndsWhenItsKeyCantBeUsedAnyMore) {
    const CK_OBJECT_HANDLE key = OnToken(kRsaKey);
    Mechanism mechanism(CKM_RSA_PKCS);
    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    ASSERT_EQ(m_other.SignInit(&mechanism, key), CKR_OK);
    // The logout must be noticed when the operation is used, not just at Init. It ends the
    // operation for good: after the new login Sign still finds nothing to go on with.
    m_slot.SetLogin(kNobodyLoggedIn);
    EXPECT_EQ(Sign(m_manager, "data"), CKR_USER_NOT_LOGGED_IN);
    m_slot.SetLogin(kUserLoggedIn);
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OPERATION_NOT_INITIALIZED);
    // Removes the key itself under the operation of m_other, which reports that instead of a
    // missing login.
    m_slot.tokenObjects->CleanTable();
    EXPECT_EQ(Sign(m_other, "data"), CKR_KEY_HANDLE_INVALID);
    // Only the two Inits got through; the failed Signs were stopped before they reached the
    // module.
    EXPECT_EQ(TakeCalls(), (Calls{"SignInit", "SignInit"}));
}

TEST_F(CryptoManagerTest, OperationDoesntGoOnWithTheNextKeyOfTheHandle) {
    Mechanism mechanism(CKM_AES_ECB);
    Buffer block(16);
    CK_OBJECT_HANDLE key = InSession(kAesKey);
    // CleanObject gets a pointer to key, so the old number is kept apart here. The loop below
    // creates and deletes keys until the table hands out this handle again; it ends only because
    // the table reuses its places.
    const CK_OBJECT_HANDLE handle = key;
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
    ASSERT_EQ(m_slot.sessionObjects->CleanObject(&key), CKR_OK);
    // Keys take turns in the places.
    for (key = InSession(kAesKey); key != handle; key = InSession(kAesKey))
        ASSERT_EQ(m_slot.sessionObjects->CleanObject(&key), CKR_OK);
    // The handle is valid again and the new key even has the same value, but the operation belongs
    // to the deleted object. Comparing handles alone wouldn't notice the change.
    EXPECT_EQ(m_manager.Encrypt(block.Data(), 16, block.Data(), &block.length),
              CKR_KEY_HANDLE_INVALID);
}

TEST_F(CryptoManagerTest, KeyMustSuitTheMechanism) {
    Mechanism rsa(CKM_RSA_PKCS), des3(CKM_DES3_ECB);
    EXPECT_EQ(m_manager.SignInit(&rsa, OnToken(kEcKey)), CKR_KEY_TYPE_INCONSISTENT);
    // The type fits, but verification wants a public key and this one is private.
    EXPECT_EQ(m_manager.VerifyInit(&rsa, OnToken(kRsaKey)), CKR_KEY_TYPE_INCONSISTENT);
    EXPECT_EQ(m_manager.SignInit(&rsa, OnToken(With(kRsaKey, {{CKA_SIGN, kFalse}}))),
              CKR_KEY_TYPE_INCONSISTENT);
    EXPECT_EQ(m_manager.SignInit(&rsa, OnToken(Key(CKO_PRIVATE_KEY, CKK_RSA))),
              CKR_FUNCTION_FAILED); // its modulus isn't known
    EXPECT_EQ(m_manager.EncryptInit(&des3, InSession(kAesKey)), CKR_KEY_TYPE_INCONSISTENT);
    // Triple DES also takes a key of two parts, so 16 bytes of CKK_DES2 are accepted where the AES
    // key of the same size was not.
    EXPECT_EQ(m_manager.EncryptInit(&des3, InSession(Key(CKO_SECRET_KEY, CKK_DES2,
                                                         {{CKA_VALUE, "sixteen byte key"}}))),
              CKR_OK);
    // InSession empties the list of calls, so this speaks of the last EncryptInit: a session key
    // is set up for the cipher in software.
    EXPECT_EQ(TakeCalls(), Calls());
}

TEST_F(CryptoManagerTest, ModuleGetsNoSessionKeys) {
    const CK_OBJECT_HANDLE rsaKey =
        InSession(With(kRsaKey, {{CKA_PRIVATE_EXPONENT, "d"}, {CKA_PUBLIC_EXPONENT, "e"}}));
    const CK_OBJECT_HANDLE aesKey = InSession(kAesKey);
    Mechanism rsa(CKM_RSA_PKCS), cmac(CKM_AES_CMAC);
    // In the first round the module doesn't offer the mechanisms. In the second it does, and the
    // refusal is then about the key, which exists only in the session and isn't handed over.
    for (const CK_RV expected : {CKR_MECHANISM_INVALID, CKR_KEY_FUNCTION_NOT_PERMITTED}) {
        EXPECT_EQ(m_manager.SignInit(&rsa, rsaKey), expected);
        EXPECT_EQ(m_manager.SignInit(&cmac, aesKey), expected);
        m_token.mechanisms = {{CKM_RSA_PKCS, {}}, {CKM_AES_CMAC, {}}}; // now it offers them
    }
    // Two keys in two rounds make four questions about the mechanism, and no SignInit among them.
    EXPECT_EQ(TakeCalls(), Calls(4, "GetMechanismInfo"));
}

TEST_F(CryptoManagerTest, SecretKeysOfTheTokenAreUsedWhereTheSettingsAndTheKeyAllowIt) {
    // With Hardware the module is tried first; if it doesn't know the mechanism or the function,
    // software takes over, but a device error is passed on. A sensitive or unextractable key goes
    // to the module even with Software, and its refusal is then final, because software can't get
    // at the value.
    const struct {
        CryptoPriority priority;
        Object attributes;
        CK_RV answer; // of the module's Init
        CK_RV expected;
        Calls calls;
    } cases[] = {
        {CryptoPriority::Software, {}, CKR_OK, CKR_OK, {}},
        {CryptoPriority::Hardware, {}, CKR_OK, CKR_OK, {"EncryptInit", "Encrypt(last)"}},
        {CryptoPriority::Hardware, {}, CKR_MECHANISM_INVALID, CKR_OK, {"EncryptInit"}},
        {CryptoPriority::Hardware, {}, CKR_FUNCTION_NOT_SUPPORTED, CKR_OK, {"EncryptInit"}},
        {CryptoPriority::Hardware, {}, CKR_DEVICE_ERROR, CKR_DEVICE_ERROR, {"EncryptInit"}},
        {CryptoPriority::Software,
         {{CKA_SENSITIVE, kTrue}},
         CKR_MECHANISM_INVALID,
         CKR_MECHANISM_INVALID,
         {"EncryptInit"}},
        {CryptoPriority::Software,
         {{CKA_EXTRACTABLE, kFalse}},
         CKR_OK,
         CKR_OK,
         {"EncryptInit", "Encrypt(last)"}},
    };
    Mechanism mechanism(CKM_AES_ECB);
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const CK_OBJECT_HANDLE key = OnToken(With(kAesKey, test.attributes));
        g_settings.cryptoPriority = test.priority;
        m_token.answers["EncryptInit"] = test.answer;
        // Holds the first failure of either step, so an Init that is refused and an Encrypt that
        // fails are compared with the same expected code.
        CK_RV rv = m_manager.EncryptInit(&mechanism, key);
        // Sixteen bytes, one AES block, since ECB adds no padding.
        Buffer data("one whole block."), output(16);
        if (rv == CKR_OK)
            rv = m_manager.Encrypt(data.Data(), data.length, output.Data(), &output.length);
        EXPECT_EQ(rv, test.expected);
        EXPECT_EQ(TakeCalls(), test.calls);
    }
}

// ---- One module, several sessions ----

TEST_F(CryptoManagerTest, SessionsThatTakeTurnsUseTheirOwnKeys) {
    // Equal in content; only their numbers on the token, 1 and 2, tell which one the module used.
    const CK_OBJECT_HANDLE first = OnToken(kRsaKey), second = OnToken(kRsaKey);
    Mechanism mechanism(CKM_RSA_PKCS), padded(CKM_AES_CBC_PAD, "iv");
    ASSERT_EQ(m_manager.SignInit(&mechanism, first), CKR_OK);
    ASSERT_EQ(m_other.SignInit(&mechanism, second), CKR_OK);
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OK);
    EXPECT_EQ(m_token.key, 1u);
    EXPECT_EQ(Sign(m_other, "data"), CKR_OK);
    EXPECT_EQ(m_token.key, 2u);
    // The module holds one operation, so the second Init displaces the first. Sign of m_manager
    // must repeat its Init with key 1, which displaces m_other, and that one repeats its own with
    // key 2: two Inits, then twice an Init with a Sign.
    EXPECT_EQ(TakeCalls(), (Calls{"SignInit", "SignInit", "SignInit", "Sign", "SignInit", "Sign"}));

    // A login for one use is for the operation of the session that asks.
    ASSERT_EQ(m_manager.SignInit(&mechanism, first), CKR_OK);
    ASSERT_EQ(m_other.SignInit(&mechanism, second), CKR_OK);
    // Puts the module back to this session's operation, which m_other had displaced, so that a
    // login goes to the right key. The Sign that follows then needs no further Init.
    EXPECT_EQ(m_manager.ReclaimModule(), CKR_OK);
    EXPECT_EQ(m_token.key, 1u);
    TakeCalls();
    EXPECT_EQ(Sign(m_manager, "data"), CKR_OK);
    EXPECT_EQ(m_manager.ReclaimModule(), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(TakeCalls(), Calls{"Sign"});

    // The module has lost the operation by itself.
    m_token.answers["Sign"] = CKR_OPERATION_NOT_INITIALIZED;
    // The operation of m_other was displaced and is prepared again, but then the module denies
    // having it. That answer goes to the caller as it is, without another attempt.
    EXPECT_EQ(Sign(m_other, "data"), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(TakeCalls(), (Calls{"SignInit", "Sign"}));
}

TEST_F(CryptoManagerTest, OperationThatCantBePreparedAgainFails) {
    const CK_OBJECT_HANDLE rsaKey = OnToken(kRsaKey), aesKey = OnToken(kAesKey);
    Mechanism sign(CKM_RSA_PKCS), plain(CKM_AES_CTS), withPointers(CKM_AES_GCM, "parameter");
    Buffer data("data"), output(100);

    ASSERT_EQ(m_manager.DecryptInit(&plain, aesKey), CKR_OK);
    // Once the module has taken data, a repeated Init would start from the beginning and lose
    // these four bytes. When m_other takes the module, the operation therefore fails instead of
    // giving a wrong result.
    ASSERT_EQ(m_manager.DecryptUpdate(data.Data(), 4, output.Data(), &output.length), CKR_OK);
    ASSERT_EQ(m_other.SignInit(&sign, rsaKey), CKR_OK);
    EXPECT_EQ(m_manager.DecryptUpdate(data.Data(), 4, output.Data(), &output.length),
              CKR_FUNCTION_FAILED);

    // No data has been given here, but a GCM parameter holds pointers to the caller's memory,
    // which may be gone by the time of a second Init. So this operation isn't prepared again
    // either.
    ASSERT_EQ(m_manager.DecryptInit(&withPointers, aesKey), CKR_OK);
    EXPECT_EQ(Sign(m_other, "data"), CKR_OK);
    EXPECT_EQ(m_manager.Decrypt(data.Data(), 4, output.Data(), &output.length),
              CKR_FUNCTION_FAILED);
}

// ---- Signatures ----

TEST_F(CryptoManagerTest, MessageMustHaveALengthThatTheMechanismSigns) {
    const CK_OBJECT_HANDLE rsaKey = OnToken(kRsaKey), ecKey = OnToken(kEcKey);
    // With a modulus of 256 bytes, PKCS #1 padding takes 11 and leaves 245, ISO 9796 signs half,
    // 128, and raw RSA takes up to 256. Mechanisms that hash take any length here. PSS with
    // SHA-256 wants exactly 32 bytes; without a parameter the hash is unknown, so 20 and 64 pass
    // but 21 doesn't.
    const struct {
        CK_OBJECT_HANDLE key;
        Mechanism mechanism;
        std::vector<std::size_t> accepted;
        std::vector<std::size_t> refused;
    } cases[] = {
        {rsaKey, {CKM_RSA_PKCS}, {0, 245}, {246, 1000}},
        {rsaKey, {CKM_RSA_9796}, {128}, {129}},
        {rsaKey, {CKM_RSA_X_509}, {256}, {257}},
        {rsaKey, {CKM_SHA256_RSA_PKCS}, {0, 1000}, {}},
        {rsaKey, Pss(CKM_SHA256), {32}, {20, 0}},
        {rsaKey, {CKM_RSA_PKCS_PSS}, {20, 64}, {21}},
        {ecKey, {CKM_ECDSA}, {20, 32, 64}, {0, 33}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.mechanism.mechanism);
        // SignInit wants a pointer to something not const. The copy has only the base, whose
        // pParameter still points into the case, which outlives the loop.
        CK_MECHANISM mechanism = test.mechanism;
        for (const std::size_t length : test.accepted) {
            ASSERT_EQ(m_manager.SignInit(&mechanism, test.key), CKR_OK);
            EXPECT_EQ(Sign(m_manager, Buffer(length)), CKR_OK) << length;
            EXPECT_EQ(m_token.input.size(), length);
        }
        for (const std::size_t length : test.refused) {
            ASSERT_EQ(m_manager.SignInit(&mechanism, test.key), CKR_OK);
            EXPECT_EQ(Sign(m_manager, Buffer(length)), CKR_DATA_LEN_RANGE) << length;
            // The refusal ended the operation, so a caller can't try again with a shorter message.
            EXPECT_EQ(Sign(m_manager, Buffer(length)), CKR_OPERATION_NOT_INITIALIZED);
        }
    }
}

TEST_F(CryptoManagerTest, SignatureLengthIsKnownWithoutTheModule) {
    // A leading zero byte of the modulus doesn't count: 257 bytes still give 256. ECDSA gives two
    // numbers of the curve's size, so 2 * 32 = 64 for P-256. For a curve that isn't recognised the
    // larger 132 is reported rather than an error.
    const struct {
        CK_OBJECT_HANDLE key;
        CK_MECHANISM_TYPE type;
        CK_ULONG length;
    } cases[] = {
        {OnToken(kRsaKey), CKM_SHA1_RSA_PKCS, 256},
        {OnToken(With(kRsaKey, {{CKA_MODULUS, '\0' + std::string(256, 'n')}})), CKM_RSA_PKCS, 256},
        {OnToken(kEcKey), CKM_ECDSA_SHA256, 64},
        {OnToken(With(kEcKey, {{CKA_EC_PARAMS, "unknown"}})), CKM_ECDSA_SHA256, 132},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.length);
        Mechanism mechanism(test.type);
        Buffer data("data"), signature(test.length);
        // A question for the length must be answered whatever length comes in, even 0.
        signature.length = 0;
        ASSERT_EQ(m_manager.SignInit(&mechanism, test.key), CKR_OK);
        ASSERT_EQ(m_manager.SignUpdate(data.Data(), 2), CKR_OK);
        ASSERT_EQ(m_manager.SignUpdate(data.Data() + 2, 2), CKR_OK);
        EXPECT_EQ(m_manager.SignFinal(nullptr, &signature.length), CKR_OK);
        // Compares first and then takes one off, so that the next call is one byte short. That
        // call must set the length right again, which the last SignFinal relies on.
        EXPECT_EQ(signature.length--, test.length);
        EXPECT_EQ(m_manager.SignFinal(signature.Data(), &signature.length), CKR_BUFFER_TOO_SMALL);
        EXPECT_EQ(signature.length, test.length);
        // Up to here the module has seen only the Init: the manager gathers both parts itself and
        // answers questions about the length without spending the module's operation.
        EXPECT_EQ(TakeCalls(), Calls{"SignInit"});
        EXPECT_EQ(m_manager.SignFinal(signature.Data(), &signature.length), CKR_OK);
        EXPECT_EQ(signature.Text(), "output");
        EXPECT_EQ(m_token.input, "data");
        TakeCalls();
    }
}

TEST_F(CryptoManagerTest, ModuleThatNeedsMoreRoomGetsTheMessageOnce) {
    const CK_OBJECT_HANDLE key = OnToken(kAesKey);
    Mechanism mechanism(CKM_AES_CMAC);
    Buffer data("data"), signature(6);
    // One byte less than the fake's answer, "output". The question below may change the length, so
    // it is set to 5 once more before the call that is to fail.
    signature.length = 5;
    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Sign(data.Data(), 4, nullptr, &signature.length), CKR_OK);
    signature.length = 5;
    EXPECT_EQ(m_manager.Sign(data.Data(), 4, signature.Data(), &signature.length),
              CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(m_manager.Sign(data.Data(), 4, signature.Data(), &signature.length), CKR_OK);
    // The same data came with three calls, but may enter the MAC only once.
    EXPECT_EQ(m_token.input, "data");
}

TEST_F(CryptoManagerTest, MacIsMadeAndCheckedInSoftware) {
    const CK_OBJECT_HANDLE key = InSession(kDesKey);
    Mechanism mechanism(CKM_DES_MAC), general(CKM_DES_MAC_GENERAL),
        cbc(CKM_DES_CBC, std::string(8, '\0'));
    Buffer data("two blocks here."), mac(4), blocks(16);
    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    ASSERT_EQ(m_manager.Sign(data.Data(), 16, mac.Data(), &mac.length), CKR_OK);
    ASSERT_EQ(m_manager.EncryptInit(&cbc, key), CKR_OK);
    ASSERT_EQ(m_manager.Encrypt(data.Data(), 16, blocks.Data(), &blocks.length), CKR_OK);
    // The MAC is the first half of the last CBC block made with a zero IV: of 16 bytes of
    // ciphertext, bytes 8 to 11.
    EXPECT_EQ(mac.Text(), blocks.bytes.substr(8, 4));

    ASSERT_EQ(m_manager.VerifyInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Verify(data.Data(), 16, mac.Data(), 4), CKR_OK);
    ++mac.bytes[3];
    ASSERT_EQ(m_manager.VerifyInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Verify(data.Data(), 16, mac.Data(), 4), CKR_SIGNATURE_INVALID);
    ASSERT_EQ(m_manager.SignInit(&mechanism, key), CKR_OK);
    // Four bytes are half a DES block, and this MAC doesn't pad. The refusal also ends the
    // operation, or the next Init would report an active one.
    EXPECT_EQ(Sign(m_manager, "part"), CKR_DATA_LEN_RANGE);
    // The general form takes the length of the MAC as its parameter, which is missing here.
    EXPECT_EQ(m_manager.SignInit(&general, key), CKR_MECHANISM_PARAM_INVALID);
}

TEST_F(CryptoManagerTest, RecoveryIsTheModulesWork) {
    const CK_OBJECT_HANDLE privateKey = OnToken(kRsaKey);
    const CK_OBJECT_HANDLE publicKey =
        OnToken(With(kRsaKey, {{CKA_CLASS, Number(CKO_PUBLIC_KEY)}}));
    Mechanism pkcs(CKM_RSA_PKCS), raw(CKM_RSA_X_509), hash(CKM_SHA256_RSA_PKCS), ecdsa(CKM_ECDSA);
    Buffer data("data"), signature(256), recovered(6);
    // The message can't be recovered from a signature over a hash, nor from an ECDSA signature, so
    // both are refused without the module.
    EXPECT_EQ(m_manager.SignRecoverInit(&hash, privateKey), CKR_MECHANISM_INVALID);
    EXPECT_EQ(m_manager.VerifyRecoverInit(&ecdsa, publicKey), CKR_MECHANISM_INVALID);

    ASSERT_EQ(m_manager.SignRecoverInit(&pkcs, privateKey), CKR_OK);
    EXPECT_EQ(m_manager.SignRecover(data.Data(), 4, signature.Data(), &signature.length), CKR_OK);
    EXPECT_EQ(m_token.input, "data");
    ASSERT_EQ(m_manager.VerifyRecoverInit(&pkcs, publicKey), CKR_OK);
    EXPECT_EQ(m_manager.VerifyRecover(signature.Data(), 256, nullptr, &recovered.length), CKR_OK);
    EXPECT_EQ(m_manager.VerifyRecover(signature.Data(), 256, recovered.Data(), &recovered.length),
              CKR_OK);
    EXPECT_EQ(recovered.Text(), "output");
    // Unlike a signature's length, that of a recovered message isn't known beforehand: the
    // question for it goes to the module, which is why VerifyRecover appears twice.
    EXPECT_EQ(TakeCalls(), (Calls{"SignRecoverInit", "SignRecover", "VerifyRecoverInit",
                                  "VerifyRecover", "VerifyRecover"}));

    ASSERT_EQ(m_manager.VerifyRecoverInit(&raw, publicKey), CKR_OK);
    EXPECT_EQ(m_manager.VerifyRecover(signature.Data(), 255, recovered.Data(), &recovered.length),
              CKR_SIGNATURE_LEN_RANGE);
    // The signature of 255 bytes was refused and ended the operation, so the next check needs a
    // new Init.
    ASSERT_EQ(m_manager.VerifyRecoverInit(&raw, publicKey), CKR_OK);
    EXPECT_EQ(m_manager.VerifyRecover(nullptr, 256, recovered.Data(), &recovered.length),
              CKR_ARGUMENTS_BAD);
}

// ---- Public keys in software ----

using Pkey = std::unique_ptr<EVP_PKEY, crypto::ReleaseWith<EVP_PKEY_free>>;
using PkeyContext = std::unique_ptr<EVP_PKEY_CTX, crypto::ReleaseWith<EVP_PKEY_CTX_free>>;

// With SHA-256.
std::string Signature(const Pkey& key, const std::string& message) {
    const std::unique_ptr<EVP_MD_CTX, crypto::ReleaseWith<EVP_MD_CTX_free>> context(
        EVP_MD_CTX_new());
    // 256 bytes are room enough; EVP_DigestSign sets the real length, 128 for a 1024-bit RSA key
    // and a varying one for the DER form of ECDSA. With RSA, OpenSSL pads by PKCS #1 v1.5 unless
    // told otherwise, which matches CKM_SHA256_RSA_PKCS.
    Buffer data(message), signature(256);
    EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
    EXPECT_EQ(EVP_DigestSign(context.get(), signature.Data(), &signature.length, data.Data(),
                             data.length),
              1);
    return signature.Text();
}

std::string NumberOf(const Pkey& key, const char* name) {
    // Starting from null makes OpenSSL allocate the number, which is why it is freed here. The
    // bytes come out most significant first and without leading zeros: the exponent 65537 gives
    // the three bytes 01 00 01.
    BIGNUM* number = nullptr;
    EVP_PKEY_get_bn_param(key.get(), name, &number);
    std::string bytes(static_cast<std::size_t>(BN_num_bytes(number)), '\0');
    BN_bn2bin(number, reinterpret_cast<unsigned char*>(bytes.data()));
    BN_free(number);
    return bytes;
}

Object PublicRsaKey(const Pkey& key) {
    return Key(CKO_PUBLIC_KEY, CKK_RSA,
               {{CKA_MODULUS, NumberOf(key, "n")}, {CKA_PUBLIC_EXPONENT, NumberOf(key, "e")}});
}

TEST_F(CryptoManagerTest, PublicRsaKeyVerifiesMessagesThatComeInParts) {
    const Pkey pair(EVP_RSA_gen(1024));
    const CK_OBJECT_HANDLE key = OnToken(PublicRsaKey(pair));
    Buffer data("the message"), signature(Signature(pair, data.bytes));

    Mechanism hash(CKM_SHA256_RSA_PKCS), bare(CKM_RSA_PKCS);
    // Runs a whole verification of its own each time, with the message split after five bytes, and
    // returns only the result of the last step; data and signature are read anew on each run.
    const auto verify = [&](std::size_t signatureLength) {
        EXPECT_EQ(m_manager.VerifyInit(&hash, key), CKR_OK);
        EXPECT_EQ(m_manager.VerifyUpdate(data.Data(), 5), CKR_OK);
        EXPECT_EQ(m_manager.VerifyUpdate(data.Data() + 5, data.length - 5), CKR_OK);
        return m_manager.VerifyFinal(signature.Data(), signatureLength);
    };
    EXPECT_EQ(verify(128), CKR_OK);
    EXPECT_EQ(verify(127), CKR_SIGNATURE_LEN_RANGE);
    ++data.bytes[0];
    EXPECT_EQ(verify(128), CKR_SIGNATURE_INVALID);

    ASSERT_EQ(m_manager.VerifyInit(&bare, key), CKR_OK);
    EXPECT_EQ(m_manager.VerifyUpdate(data.Data(), 5), CKR_OK);
    // Without a hash the padding covers the message itself, so software takes it in one part only
    // and refuses a second.
    EXPECT_EQ(m_manager.VerifyUpdate(data.Data(), 5), CKR_FUNCTION_FAILED);
    // Although the key lies on the token, a public key's work is done in software from the start.
    EXPECT_EQ(TakeCalls(), Calls());
}

TEST_F(CryptoManagerTest, OaepLabelOutlivesTheCallers) {
    const Pkey pair(EVP_RSA_gen(1024));
    const CK_OBJECT_HANDLE key = OnToken(PublicRsaKey(pair));
    std::string label = "label";
    // Holds a pointer to label, not the text. An Init that copied just this struct would still
    // depend on the caller's string.
    const CK_RSA_PKCS_OAEP_PARAMS parameter{CKM_SHA_1, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED,
                                            label.data(), label.size()};
    Mechanism mechanism(CKM_RSA_PKCS_OAEP, Raw(parameter));
    // OAEP with SHA-1 takes 2 * 20 + 2 = 42 bytes, so 86 of 128 are left for data. The buffer at
    // the end of the test is one byte longer and must be refused.
    Buffer data(128 - 42), output(128), plain(128);
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
    // Label and parameter are both overwritten between Init and Encrypt. Deciphering with the
    // first label below succeeds only if the manager took copies of both.
    label = "other";
    mechanism.parameter.assign(sizeof parameter, '\0');
    ASSERT_EQ(m_manager.Encrypt(data.Data(), data.length, output.Data(), &output.length), CKR_OK);

    const PkeyContext context(EVP_PKEY_CTX_new(pair.get(), nullptr));
    EVP_PKEY_decrypt_init(context.get());
    EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING);
    // The context takes ownership of the label and frees it, so it needs a copy from OpenSSL's
    // allocator rather than a literal.
    EVP_PKEY_CTX_set0_rsa_oaep_label(context.get(), OPENSSL_strdup("label"), 5);
    ASSERT_EQ(EVP_PKEY_decrypt(context.get(), plain.Data(), &plain.length, output.Data(), 128), 1);
    EXPECT_EQ(plain.Text(), data.Text());

    Mechanism tooLong(CKM_RSA_PKCS_OAEP, Raw(parameter));
    ASSERT_EQ(m_manager.EncryptInit(&tooLong, key), CKR_OK);
    Buffer more(128 - 41);
    EXPECT_EQ(m_manager.Encrypt(more.Data(), more.length, output.Data(), &output.length),
              CKR_DATA_LEN_RANGE);
}

TEST_F(CryptoManagerTest, KeyThatGrowsOnTheTokenDoesntOverrunTheOutput) {
    const Pkey before(EVP_RSA_gen(1024)), after(EVP_RSA_gen(2048));
    Mechanism mechanism(CKM_RSA_PKCS);
    Buffer data("data"), output(256);
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, OnToken(PublicRsaKey(before))), CKR_OK);
    // Changes the key behind the back of the table and the running operation. The caller's 128
    // bytes fitted the old key, but the new one would produce 256.
    m_token.objects[1] = PublicRsaKey(after);
    output.length = 128;
    EXPECT_EQ(m_manager.Encrypt(data.Data(), 4, output.Data(), &output.length),
              CKR_FUNCTION_FAILED);
    // The buffer really has 256 bytes, twice what the call was told, so an overrun would show up
    // here as missing dots instead of corrupting memory.
    EXPECT_EQ(output.bytes, std::string(256, '.'));
}

TEST_F(CryptoManagerTest, PublicEcKeyVerifies) {
    const Pkey pair(EVP_EC_gen("P-256"));
    // An uncompressed P-256 point is one leading byte and two coordinates of 32 bytes, 65 in all.
    // The signature in PKCS#11 form is two numbers of 32.
    Buffer point(65), data("the message"), der(Signature(pair, data.bytes)), signature(64);
    EVP_PKEY_get_octet_string_param(pair.get(), OSSL_PKEY_PARAM_PUB_KEY, point.Data(), 65,
                                    &point.length);
    const CK_OBJECT_HANDLE key =
        OnToken(Key(CKO_PUBLIC_KEY, CKK_EC, {{CKA_EC_PARAMS, kP256}, {CKA_EC_POINT, point.bytes}}));
    // d2i_ECDSA_SIG moves the pointer it is given, so it gets one of its own.
    const CK_BYTE* begin = der.Data();
    ECDSA_SIG* numbers = d2i_ECDSA_SIG(nullptr, &begin, static_cast<long>(der.length));
    // OpenSSL signs in DER, where numbers vary in length, while PKCS#11 wants r and s side by side
    // at fixed size. The padding puts zeros in front of a short number; otherwise s would begin at
    // the wrong place.
    BN_bn2binpad(ECDSA_SIG_get0_r(numbers), signature.Data(), 32);
    BN_bn2binpad(ECDSA_SIG_get0_s(numbers), signature.Data() + 32, 32);
    ECDSA_SIG_free(numbers);

    Mechanism mechanism(CKM_ECDSA_SHA256);
    for (const CK_RV expected : {CKR_OK, CKR_SIGNATURE_INVALID}) {
        ASSERT_EQ(m_manager.VerifyInit(&mechanism, key), CKR_OK);
        EXPECT_EQ(m_manager.Verify(data.Data(), data.length, signature.Data(), 64), expected);
        // Spoils the message for the second round, in which the same signature must fail.
        ++data.bytes[0];
    }
}

// ---- Ciphers ----

TEST_F(CryptoManagerTest, BlockCipherTakesPartsOfAnyLength) {
    const CK_OBJECT_HANDLE key = InSession(kDesKey);
    Mechanism mechanism(CKM_DES_CBC, "8 bytes."), withoutIv(CKM_DES_CBC);
    Buffer data("sixteen bytes..."), whole(16), output(16), plain(16);
    EXPECT_EQ(m_manager.EncryptInit(&withoutIv, key), CKR_MECHANISM_PARAM_INVALID);
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Encrypt(data.Data(), 16, nullptr, &whole.length), CKR_OK);
    ASSERT_EQ(m_manager.Encrypt(data.Data(), 16, whole.Data(), &whole.length), CKR_OK);

    // Neither a question for the length nor too little room takes the data.
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
    // Five bytes make no block yet, so they are kept and nothing comes out. With the 11 that
    // follow there are 16, two DES blocks, which leave in one go.
    EXPECT_EQ(m_manager.EncryptUpdate(data.Data(), 5, output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(output.length, 0u);
    EXPECT_EQ(m_manager.EncryptUpdate(data.Data() + 5, 11, nullptr, &output.length), CKR_OK);
    EXPECT_EQ(output.length--, 16u);
    EXPECT_EQ(m_manager.EncryptUpdate(data.Data() + 5, 11, output.Data(), &output.length),
              CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(output.length, 16u);
    EXPECT_EQ(output.bytes, std::string(16, '.'));
    // The same 11 bytes are offered for the third time. Had one of the earlier calls taken them,
    // the result would differ from the one-call encryption.
    EXPECT_EQ(m_manager.EncryptUpdate(data.Data() + 5, 11, output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(output.Text(), whole.Text());
    EXPECT_EQ(m_manager.EncryptFinal(nullptr, &output.length), CKR_OK);
    EXPECT_EQ(m_manager.EncryptFinal(output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(output.length, 0u);

    ASSERT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.DecryptUpdate(whole.Data(), 16, plain.Data(), &plain.length), CKR_OK);
    EXPECT_EQ(plain.Text(), data.Text());
    // Unlike the missing arguments of a Sign, this refusal doesn't end the operation: DecryptFinal
    // still works.
    EXPECT_EQ(m_manager.DecryptUpdate(whole.Data(), 0, plain.Data(), &plain.length),
              CKR_ARGUMENTS_BAD);
    // With nothing left, a program may be content with this.
    EXPECT_EQ(m_manager.DecryptFinal(nullptr, &plain.length), CKR_OK);
    EXPECT_EQ(plain.length, 0u);
    // The Final without a buffer had nothing to deliver, so it doesn't stand in the way of a new
    // Init. On the encrypting side above, a second Final was still accepted after the same
    // question.
    EXPECT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
}

TEST_F(CryptoManagerTest, DataOfABlockCipherMustBeWholeBlocksInTheEnd) {
    const CK_OBJECT_HANDLE key = InSession(kAesKey);
    Mechanism mechanism(CKM_AES_ECB);
    // One AES block and one byte more. Encrypt refuses at once, whereas in parts the odd byte is
    // held back and only the Final can tell that it stays incomplete, with the error code meant
    // for ciphertext.
    Buffer data(17), output(32);
    ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Encrypt(data.Data(), 17, output.Data(), &output.length),
              CKR_DATA_LEN_RANGE);
    ASSERT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.DecryptUpdate(data.Data(), 17, output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(m_manager.DecryptFinal(output.Data(), &output.length), CKR_ENCRYPTED_DATA_LEN_RANGE);
}

TEST_F(CryptoManagerTest, ModuleDeciphersOneRsaBlock) {
    const CK_OBJECT_HANDLE key = OnToken(kRsaKey);
    Mechanism mechanism(CKM_RSA_PKCS);
    Buffer block(256), output(6);
    ASSERT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Decrypt(block.Data(), 255, output.Data(), &output.length),
              CKR_DATA_LEN_RANGE);
    // 255 bytes can't be a block of a 256-byte key, so the module's Decrypt isn't called.
    EXPECT_EQ(TakeCalls(), Calls{"DecryptInit"});

    ASSERT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.Decrypt(block.Data(), 256, nullptr, &output.length), CKR_OK);
    EXPECT_EQ(output.length--, 6u);
    EXPECT_EQ(m_manager.Decrypt(block.Data(), 256, output.Data(), &output.length),
              CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(m_manager.Decrypt(block.Data(), 256, output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(output.Text(), "output");
    // The block was offered three times, for the length, with too little room and with enough, but
    // the module has it once.
    EXPECT_EQ(m_token.input, block.bytes);

    ASSERT_EQ(m_manager.DecryptInit(&mechanism, key), CKR_OK);
    EXPECT_EQ(m_manager.DecryptUpdate(block.Data(), 256, output.Data(), &output.length), CKR_OK);
    EXPECT_EQ(m_manager.DecryptFinal(output.Data(), &output.length), CKR_OK);
    // The update delivered the whole result, so nothing remains for the Final.
    EXPECT_EQ(output.length, 0u);
}

// ---- Digests ----

TEST_F(CryptoManagerTest, DigestTakesTheMessageOnce) {
    // SHA-256 is calculated in software, MD2 by the module; both have to keep the same rules about
    // lengths and repeated calls.
    Mechanism sha256(CKM_SHA256), onModule(CKM_MD2);
    // FIPS 180-2, B.1, and the empty message.
    const std::string abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    const std::string empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
    Buffer data("abc"), digest(32);

    ASSERT_EQ(m_manager.DigestInit(&sha256), CKR_OK);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, nullptr, &digest.length), CKR_OK);
    EXPECT_EQ(digest.length--, 32u);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, digest.Data(), &digest.length),
              CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, digest.Data(), &digest.length), CKR_OK);
    EXPECT_EQ(test::ToHex(digest.Data(), 32), abc);

    ASSERT_EQ(m_manager.DigestInit(&sha256), CKR_OK);
    EXPECT_EQ(m_manager.DigestUpdate(data.Data(), 1), CKR_OK);
    // An empty part may come without a pointer and must leave the hash as it is.
    EXPECT_EQ(m_manager.DigestUpdate(nullptr, 0), CKR_OK);
    EXPECT_EQ(m_manager.DigestUpdate(data.Data() + 1, 2), CKR_OK);
    EXPECT_EQ(m_manager.DigestFinal(nullptr, &digest.length), CKR_OK);
    EXPECT_EQ(m_manager.DigestFinal(digest.Data(), &digest.length), CKR_OK);
    EXPECT_EQ(test::ToHex(digest.Data(), 32), abc);

    ASSERT_EQ(m_manager.DigestInit(&sha256), CKR_OK);
    EXPECT_EQ(m_manager.Digest(nullptr, 0, digest.Data(), &digest.length), CKR_OK);
    EXPECT_EQ(test::ToHex(digest.Data(), 32), empty);
    EXPECT_EQ(TakeCalls(), Calls());

    ASSERT_EQ(m_manager.DigestInit(&onModule), CKR_OK);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, nullptr, &digest.length), CKR_OK);
    EXPECT_EQ(digest.length--, 6u);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, digest.Data(), &digest.length),
              CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(m_manager.Digest(data.Data(), 3, digest.Data(), &digest.length), CKR_OK);
    // Neither the question for the length nor the call with five bytes of room may have added
    // another "abc".
    EXPECT_EQ(m_token.input, "abc");
}

TEST_F(CryptoManagerTest, WhatBeganInPartsIsNotFinishedInOneCall) {
    // The same rule is checked for software and for the module: after a first part, the call that
    // does it in one step is refused, and the refusal ends the operation, so the Final fails as
    // well.
    const CK_OBJECT_HANDLE softKey = InSession(kAesKey), tokenKey = OnToken(kAesKey);
    Mechanism sha256(CKM_SHA256), onModule(CKM_MD2), ecb(CKM_AES_ECB), other(CKM_AES_CTS);
    Buffer data("one whole block."), output(32);
    for (Mechanism* mechanism : {&sha256, &onModule}) {
        ASSERT_EQ(m_manager.DigestInit(mechanism), CKR_OK);
        ASSERT_EQ(m_manager.DigestUpdate(data.Data(), 3), CKR_OK);
        EXPECT_EQ(m_manager.Digest(data.Data(), 3, output.Data(), &output.length),
                  CKR_OPERATION_NOT_INITIALIZED);
        EXPECT_EQ(m_manager.DigestFinal(output.Data(), &output.length),
                  CKR_OPERATION_NOT_INITIALIZED);
    }
    const struct {
        Mechanism& mechanism;
        CK_OBJECT_HANDLE key;
    } ciphers[] = {{ecb, softKey}, {other, tokenKey}};
    for (const auto& [mechanism, key] : ciphers) {
        // Earlier calls have overwritten the length, so it is set back to the real room before
        // each run.
        output.length = 32;
        ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
        // A question for the length is no part.
        ASSERT_EQ(m_manager.EncryptUpdate(data.Data(), 16, nullptr, &output.length), CKR_OK);
        EXPECT_EQ(m_manager.Encrypt(data.Data(), 16, output.Data(), &output.length), CKR_OK);

        output.length = 32;
        ASSERT_EQ(m_manager.EncryptInit(&mechanism, key), CKR_OK);
        ASSERT_EQ(m_manager.EncryptUpdate(data.Data(), 16, output.Data(), &output.length), CKR_OK);
        EXPECT_EQ(m_manager.Encrypt(data.Data(), 16, output.Data(), &output.length),
                  CKR_OPERATION_NOT_INITIALIZED);
        EXPECT_EQ(m_manager.EncryptFinal(output.Data(), &output.length),
                  CKR_OPERATION_NOT_INITIALIZED);
    }
}

// ---- New keys ----

TEST_F(CryptoManagerTest, SecretKeysAreMadeInSoftwareUnlessTheyMustStayOnTheToken) {
    const Object onToken = {{CKA_TOKEN, kTrue}};
    const Object sensitive = {{CKA_TOKEN, kTrue}, {CKA_SENSITIVE, kTrue}};
    const Object withLength = {{CKA_VALUE_LEN, Number(32)}};
    // Length is the size of the value that can be read back: 8, 16 and 24 for the DES family,
    // CKA_VALUE_LEN for AES, and 0 where the module made the key or nothing was made. An ordinary
    // token key is generated in software and then written; a sensitive one is generated on the
    // token itself.
    const struct {
        CK_MECHANISM_TYPE mechanism;
        CK_KEY_TYPE keyType;
        Object attributes;
        CK_RV expected;
        std::size_t length;
        Calls calls;
    } cases[] = {
        {CKM_DES_KEY_GEN, CKK_DES, {}, CKR_OK, 8, {}},
        {CKM_DES2_KEY_GEN, CKK_DES2, {}, CKR_OK, 16, {}},
        {CKM_DES3_KEY_GEN, CKK_DES3, onToken, CKR_OK, 24, {"WriteObject"}},
        {CKM_DES3_KEY_GEN, CKK_DES3, sensitive, CKR_OK, 0, {"GenerateKey"}},
        {CKM_AES_KEY_GEN, CKK_AES, withLength, CKR_OK, 32, {}},
        {CKM_DES_KEY_GEN, CKK_AES, withLength, CKR_TEMPLATE_INCONSISTENT, 0, {}},
        {CKM_EC_KEY_PAIR_GEN, CKK_DES, {}, CKR_MECHANISM_INVALID, 0, {}},
        {CKM_GENERIC_SECRET_KEY_GEN, CKK_GENERIC_SECRET, withLength, CKR_OK, 0, {"GenerateKey"}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const CK_OBJECT_HANDLE key = Make(Key(CKO_SECRET_KEY, test.keyType, test.attributes));
        Mechanism mechanism(test.mechanism);
        EXPECT_EQ(m_manager.GenerateKey(&mechanism, key), test.expected);
        EXPECT_EQ(TakeCalls(), test.calls);
        const std::string value = ValueOf(key);
        EXPECT_EQ(value.size(), test.length);
        // An empty value counts as nothing but zeros, so this holds for the cases without a value
        // and also catches a key of the right size that was never filled with random bytes.
        EXPECT_EQ(value.find_first_not_of('\0') == std::string::npos, test.length == 0);
    }
    // The DES3 key of the third case is the first object to reach the token and must have arrived
    // there with its full value.
    EXPECT_EQ(m_token.objects[1][CKA_VALUE].size(), 24u);
}

TEST_F(CryptoManagerTest, TokenMakesKeyPairsOfTheObjectsItWasGivenLast) {
    const Object publicKey =
        Key(CKO_PUBLIC_KEY, CKK_RSA,
            {{CKA_TOKEN, kTrue}, {CKA_MODULUS_BITS, Number(2048)}, {CKA_PUBLIC_EXPONENT, "\3"}});
    const Object privateKey = Key(CKO_PRIVATE_KEY, CKK_RSA, {{CKA_TOKEN, kTrue}});
    Mechanism rsa(CKM_RSA_PKCS_KEY_PAIR_GEN), ec(CKM_EC_KEY_PAIR_GEN), aes(CKM_AES_KEY_GEN);
    Mechanism sign(CKM_RSA_PKCS);
    const CK_OBJECT_HANDLE oldKey = OnToken(kRsaKey);
    const CK_OBJECT_HANDLE first = Make(publicKey), second = Make(privateKey);
    ASSERT_EQ(m_other.SignInit(&sign, oldKey), CKR_OK);
    // The list is read directly afterwards, not by TakeCalls, so even a ReadObject during the
    // generation would be noticed.
    m_token.calls.clear();
    EXPECT_EQ(m_manager.GenerateKeyPair(&rsa, first, second), CKR_OK);
    EXPECT_EQ(m_token.calls, Calls{"GenerateKeyPair"});
    EXPECT_EQ(m_token.key, 3u);
    EXPECT_EQ(Sign(m_other, "data"), CKR_OK);
    // The old key is number 1 and the new pair 2 and 3. Generating took the module away from
    // m_other, whose signature must return to key 1.
    EXPECT_EQ(m_token.key, 1u);

    EXPECT_EQ(m_manager.GenerateKeyPair(&ec, first, second), CKR_TEMPLATE_INCONSISTENT);
    EXPECT_EQ(m_manager.GenerateKeyPair(&aes, first, second), CKR_MECHANISM_INVALID);
    // Half on the token and half in the session is refused: the module makes both keys of a pair
    // on the token.
    EXPECT_EQ(m_manager.GenerateKeyPair(&rsa, first, Make(Key(CKO_PRIVATE_KEY, CKK_RSA))),
              CKR_KEY_FUNCTION_NOT_PERMITTED);
    EXPECT_EQ(m_manager.GenerateKeyPair(&rsa, first, 0), CKR_KEY_HANDLE_INVALID);
}

TEST_F(CryptoManagerTest, ModuleDerivesTheValueOfAKey) {
    const CK_OBJECT_HANDLE base = OnToken(With(kEcKey, {{CKA_DERIVE, kTrue}}));
    const Object aes = Key(CKO_SECRET_KEY, CKK_AES, {{CKA_VALUE_LEN, Number(16)}});
    const CK_OBJECT_HANDLE key = Make(aes);
    Mechanism mechanism(CKM_ECDH1_DERIVE);
    m_token.output = "the derived key.";
    EXPECT_EQ(m_manager.DeriveKey(&mechanism, base, key), CKR_OK);
    EXPECT_EQ(ValueOf(key), "the derived key.");
    EXPECT_EQ(m_token.key, 1u);
    m_token.output = "short";
    // Five bytes can't fill an AES key of 16. A generic secret may have the length 5, but asking
    // for 6 is blamed on the attribute instead.
    EXPECT_EQ(m_manager.DeriveKey(&mechanism, base, key), CKR_FUNCTION_FAILED);
    const auto deriveSecret = [&](CK_ULONG length) {
        const CK_OBJECT_HANDLE secret =
            Make(Key(CKO_SECRET_KEY, CKK_GENERIC_SECRET, {{CKA_VALUE_LEN, Number(length)}}));
        return m_manager.DeriveKey(&mechanism, base, secret);
    };
    EXPECT_EQ(deriveSecret(5), CKR_OK);
    EXPECT_EQ(deriveSecret(6), CKR_ATTRIBUTE_VALUE_INVALID);
    TakeCalls();
    EXPECT_EQ(deriveSecret(0), CKR_ATTRIBUTE_VALUE_INVALID);
    // A length that no key can have must be refused before the module is asked to derive.
    EXPECT_EQ(deriveSecret(1UL << 62), CKR_ATTRIBUTE_VALUE_INVALID);
    EXPECT_EQ(TakeCalls(), Calls());
    // This base key has no CKA_DERIVE at all, which counts as not allowed.
    EXPECT_EQ(m_manager.DeriveKey(&mechanism, OnToken(kEcKey), key),
              CKR_KEY_FUNCTION_NOT_PERMITTED);
    EXPECT_EQ(m_manager.DeriveKey(&mechanism, InSession(kAesKey), key), CKR_MECHANISM_INVALID);
}

// ---- Random numbers ----

TEST_F(CryptoManagerTest, RandomNumbersComeFromTheModuleUnlessItTakesNoSeed) {
    Buffer seed("seed"), random(16);
    // The fake fills the buffer with 0x42. That real random numbers give the same 16 bytes has a
    // chance of 1 in 2 to the power of 128.
    const auto isFromModule = [&] {
        EXPECT_EQ(m_manager.GenerateRandom(random.Data(), 16), CKR_OK);
        return random.bytes == std::string(16, '\x42');
    };
    EXPECT_FALSE(isFromModule());
    EXPECT_EQ(TakeCalls(), Calls());
    g_settings.cryptoPriority = CryptoPriority::Hardware;
    EXPECT_TRUE(isFromModule());
    m_token.answers["SeedRandom"] = CKR_FUNCTION_NOT_SUPPORTED;
    EXPECT_EQ(m_manager.SeedRandom(seed.Data(), 4), CKR_OK);
    EXPECT_TRUE(isFromModule());
    // The caller still gets CKR_OK for the seed, but from now on the numbers come from software.
    // If the function is merely not supported, as before, the module stays the source.
    m_token.answers["SeedRandom"] = CKR_RANDOM_SEED_NOT_SUPPORTED;
    EXPECT_EQ(m_manager.SeedRandom(seed.Data(), 4), CKR_OK);
    EXPECT_FALSE(isFromModule());
    EXPECT_EQ(m_manager.SeedRandom(nullptr, 4), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_manager.GenerateRandom(nullptr, 4), CKR_ARGUMENTS_BAD);
}

TEST_F(CryptoManagerTest, ModuleWithoutRandomNumbersLeavesThemToSoftware) {
    g_settings.cryptoPriority = CryptoPriority::Hardware;
    for (const CK_RV refusal :
         {CKR_FUNCTION_NOT_SUPPORTED, CKR_MECHANISM_INVALID, CKR_RANDOM_NO_RNG, CKR_DEVICE_ERROR}) {
        SCOPED_TRACE(refusal);
        m_token.answers["GenerateRandom"] = refusal;
        Buffer random(16);
        const bool isFailure = refusal == CKR_DEVICE_ERROR;
        EXPECT_EQ(m_manager.GenerateRandom(random.Data(), 16), isFailure ? refusal : CKR_OK);
        // The fake writes its bytes even when it answers with an error. They remain after a device
        // error, which is passed on; after the other refusals software has replaced them.
        EXPECT_EQ(random.bytes == std::string(16, '\x42'), isFailure);
    }
}

} // namespace
