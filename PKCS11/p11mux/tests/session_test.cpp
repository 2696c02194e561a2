/*
 * Drives CSession against a fake token that records the calls reaching it and answers with return
 * codes set by the test. A read-only and a read-write session share one slot state, so a login,
 * logout or object made through one can be seen through the other. Token objects go through a
 * table tied to the fake module and shared memory, session objects through a table with neither.
 * Tests typically set an answer, call a session, and then compare the return code, the recorded
 * calls and the objects left on the token. The key tests build on the same fixture but start with
 * the user logged in.
 */
#include "p11mux/slots/session.h"

#include "FakeToken.h"
#include "p11mux/base/settings.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

using test::FakeToken;
using Handles = std::vector<CK_OBJECT_HANDLE>;
using Calls = std::vector<std::string>;

// A session is read-only when CKF_RW_SESSION is absent; PKCS#11 has no flag for it.
// CKF_SERIAL_SESSION has to be set in both cases.
constexpr CK_FLAGS kReadOnly = CKF_SERIAL_SESSION;
constexpr CK_FLAGS kReadWrite = CKF_SERIAL_SESSION | CKF_RW_SESSION;

// Attributes store pointers, not values, so what they point to must outlive each template. pValue
// is a plain void pointer, which is why these are not const.
CK_BBOOL g_true = CK_TRUE, g_false = CK_FALSE;
CK_OBJECT_CLASS g_data = CKO_DATA;
CK_UTF8CHAR g_pin[] = "1234";

const CK_ATTRIBUTE kToken{CKA_TOKEN, &g_true, 1};
const CK_ATTRIBUTE kNotToken{CKA_TOKEN, &g_false, 1};
const CK_ATTRIBUTE kPublic{CKA_PRIVATE, &g_false, 1};
const CK_ATTRIBUTE kData{CKA_CLASS, &g_data, sizeof g_data};

// Members are built in the order of their declaration and destroyed in reverse: the descriptor
// comes before the slot that uses it, and the slot outlives both sessions that refer to it.
class SessionTest : public testing::Test {
protected:
    using Template = std::vector<CK_ATTRIBUTE>;

    // Runs after both sessions were constructed on a slot that was still empty, so the tables must
    // be in place before a test makes its first call. The fake token is a single shared instance
    // and is reset here, or answers and objects of an earlier test would leak into this one.
    SessionTest() {
        m_token = {};
        m_slot.slot = 7;
        m_slot.module = FakeToken::Module();
        m_slot.shared = std::make_unique<CSharedMemory>(m_descriptor);
        m_slot.shared->InitializeTable();
        m_slot.tokenObjects = std::make_unique<CObjectTable>(7, m_slot.module, m_slot.shared.get());
        // Without a module or shared memory, session objects stay within the process and cause no
        // calls to the token.
        m_slot.sessionObjects = std::make_unique<CObjectTable>(7, nullptr, nullptr);
    }

    CK_STATE State(CSession& session) {
        CK_SESSION_INFO info{};
        EXPECT_EQ(session.GetSessionInfo(&info), CKR_OK);
        return info.state;
    }
    // Takes the template by value, so that a test can write a braced list and the session still
    // gets the non-const pointer it asks for.
    CK_RV Create(CSession& session, Template attributes, CK_OBJECT_HANDLE* handle) {
        return session.CreateObject(attributes.data(), attributes.size(), handle);
    }
    CK_RV StartFind(CSession& session, Template attributes) {
        return session.FindObjectsInit(attributes.data(), attributes.size());
    }
    // Checks the return code but hands back the handles even when an error is expected, so partial
    // results can be compared. The count starts at 99, so a call that fails to set it yields 99
    // entries and does not pass for an empty result.
    Handles Next(CSession& session, CK_ULONG maxCount, CK_RV answer = CKR_OK) {
        Handles found(maxCount);
        CK_ULONG count = 99;
        EXPECT_EQ(session.FindObjects(found.data(), maxCount, &count), answer);
        found.resize(count);
        return found;
    }
    // Empties the record while returning it, so each comparison covers only the calls made since
    // the last one.
    Calls TakeCalls() { return std::exchange(m_token.calls, {}); }

    FakeToken& m_token = FakeToken::Instance();
    // The process ID gives each running test process a descriptor of its own.
    SHARED_MEMORY_DESCRIPTOR m_descriptor{"session test", "", std::to_string(getpid()), ""};
    SlotState m_slot;
    CSession m_readOnly{m_slot, 0x10, kReadOnly};
    CSession m_session{m_slot, 0x20, kReadWrite};
};

// ---- PINs ----

TEST_F(SessionTest, TheCardDecidesWhoIsLoggedIn) {
    const auto login = [&](CK_USER_TYPE user) { return m_session.Login(user, g_pin, 4); };
    EXPECT_EQ(login(9), CKR_USER_TYPE_INVALID);
    EXPECT_EQ(m_session.Logout(), CKR_USER_NOT_LOGGED_IN);
    // The count in the slot decides, not the sessions that exist: m_readOnly is there throughout,
    // yet the same login gets as far as the token once the count is 0.
    m_slot.readOnlySessionCount = 1;
    EXPECT_EQ(login(CKU_SO), CKR_SESSION_READ_ONLY_EXISTS);
    m_slot.readOnlySessionCount = 0;
    // An unknown user type, a logout with nobody logged in and the refused SO login are all
    // settled before the token is asked.
    EXPECT_EQ(TakeCalls(), Calls());

    m_token.answers["Login"] = CKR_PIN_INCORRECT;
    EXPECT_EQ(login(CKU_SO), CKR_PIN_INCORRECT);
    EXPECT_EQ(State(m_session), CKS_RW_PUBLIC_SESSION);
    m_token.answers.clear();
    // A context-specific login belongs to an operation in progress. It is refused until the digest
    // has been started, and when it succeeds it leaves the login state as it was.
    EXPECT_EQ(login(CKU_CONTEXT_SPECIFIC), CKR_OPERATION_NOT_INITIALIZED);
    CK_MECHANISM digest{CKM_SHA256, nullptr, 0};
    ASSERT_EQ(m_session.Crypto().DigestInit(&digest), CKR_OK);
    EXPECT_EQ(login(CKU_CONTEXT_SPECIFIC), CKR_OK);
    EXPECT_EQ(State(m_session), CKS_RW_PUBLIC_SESSION);

    EXPECT_EQ(login(CKU_USER), CKR_OK);
    EXPECT_EQ(State(m_session), CKS_RW_USER_FUNCTIONS);
    // The login went through m_session, but the state belongs to the slot, so the read-only
    // session reports it too.
    EXPECT_EQ(State(m_readOnly), CKS_RO_USER_FUNCTIONS);
    EXPECT_EQ(login(CKU_USER), CKR_USER_ALREADY_LOGGED_IN);
    EXPECT_EQ(login(CKU_SO), CKR_USER_ANOTHER_ALREADY_LOGGED_IN);
    // A logout that fails on the token must not change the state, or the library would treat the
    // user as gone while the token does not.
    m_token.answers["Logout"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(m_session.Logout(), CKR_DEVICE_ERROR);
    EXPECT_EQ(State(m_session), CKS_RW_USER_FUNCTIONS);
    m_token.answers.clear();
    // Any session of the slot may log out, not just the one that logged in.
    EXPECT_EQ(m_readOnly.Logout(), CKR_OK);
    EXPECT_EQ(State(m_readOnly), CKS_RO_PUBLIC_SESSION);

    EXPECT_EQ(login(CKU_SO), CKR_OK);
    EXPECT_EQ(State(m_session), CKS_RW_SO_FUNCTIONS);
    EXPECT_EQ(login(CKU_SO), CKR_USER_ALREADY_LOGGED_IN);
    EXPECT_EQ(login(CKU_USER), CKR_USER_ANOTHER_ALREADY_LOGGED_IN);
}

TEST_F(SessionTest, ChangesPinsOfTheOneLoggedIn) {
    EXPECT_EQ(m_readOnly.SetPIN(g_pin, 4, g_pin, 4), CKR_SESSION_READ_ONLY);
    EXPECT_EQ(m_session.InitPIN(g_pin, 4), CKR_USER_NOT_LOGGED_IN);
    // SetPIN works with nobody logged in; the fake records it as "SetPIN", and as "SetPIN(SO)"
    // once the SO is logged in.
    EXPECT_EQ(m_session.SetPIN(g_pin, 4, g_pin, 4), CKR_OK);
    m_session.Login(CKU_SO, g_pin, 4);
    EXPECT_EQ(m_session.InitPIN(g_pin, 4), CKR_OK);
    EXPECT_EQ(m_session.SetPIN(g_pin, 4, g_pin, 4), CKR_OK);
    m_session.Logout();
    EXPECT_EQ(m_session.InitPIN(g_pin, 4), CKR_USER_NOT_LOGGED_IN);
    // Five calls for eight attempts: the read-only SetPIN and the two InitPIN calls without the SO
    // never reach the token.
    EXPECT_EQ(TakeCalls(), (Calls{"SetPIN", "Login", "InitPIN", "SetPIN(SO)", "Logout"}));
}

TEST_F(SessionTest, ANullPinNeedsAnotherWayToEnterIt) {
    // The elements of a braced list are evaluated from left to right, so the SO login comes before
    // InitPIN, which needs it in the second round. The last two calls pair a null pointer with a
    // length of 4: the pointer counts, not the length.
    const auto answers = [&] {
        return std::vector<CK_RV>{
            m_session.Login(CKU_SO, nullptr, 0), m_session.InitPIN(nullptr, 0),
            m_session.SetPIN(nullptr, 0, nullptr, 0), m_session.SetPIN(g_pin, 4, nullptr, 4),
            m_session.SetPIN(nullptr, 4, g_pin, 4)};
    };
    // InitPIN answers CKR_PIN_INCORRECT here although nobody is logged in, so the PIN is checked
    // before the login state. Each attempt asks the token once for its flags and goes no further.
    EXPECT_EQ(answers(), std::vector<CK_RV>(5, CKR_PIN_INCORRECT));
    EXPECT_EQ(TakeCalls(), Calls(5, "GetTokenInfo"));
    m_token.tokenFlags = CKF_PROTECTED_AUTHENTICATION_PATH;
    EXPECT_EQ(answers(), std::vector<CK_RV>(5, CKR_OK));
}

TEST_F(SessionTest, TellsWhatFailedLast) {
    CK_SESSION_INFO info{};
    // Starts at a value other than zero to show that the field is overwritten with 0 when the
    // token cannot tell its error.
    info.ulDeviceError = 5;
    m_token.answers["GetDeviceError"] = CKR_FUNCTION_FAILED;
    EXPECT_EQ(m_session.GetSessionInfo(&info), CKR_OK);
    EXPECT_EQ(info.ulDeviceError, 0u);
    EXPECT_EQ(info.flags, kReadWrite);
    // With the table gone, the shared memory has an error of its own to report. GetDeviceError
    // still fails as before, so kTableNotAttached cannot have come from the token.
    m_slot.shared->FreeTable();
    unsigned char state = 0;
    m_slot.shared->GetLoggedState(&state);
    EXPECT_EQ(m_session.GetSessionInfo(&info), CKR_OK);
    EXPECT_EQ(info.ulDeviceError, kTableNotAttached);
    EXPECT_EQ(m_session.GetSessionInfo(nullptr), CKR_OK);
}

// ---- Objects ----

TEST_F(SessionTest, PutsObjectsWhereTheyBelong) {
    CK_OBJECT_HANDLE own = 0, others = 0, token = 0;
    EXPECT_EQ(Create(m_readOnly, {kData, kToken}, &token), CKR_SESSION_READ_ONLY);
    // A session object may be made in a read-only session and leaves the token empty.
    EXPECT_EQ(Create(m_readOnly, {kData, kNotToken}, &others), CKR_OK);
    EXPECT_EQ(m_token.objects.size(), 0u);
    EXPECT_EQ(Create(m_session, {kData, kToken}, &token), CKR_OK);
    EXPECT_EQ(m_token.objects.size(), 1u);
    {
        // A template without CKA_TOKEN makes a session object, which lives as long as the session
        // that made it. While brief exists, m_session finds the handle and gets only "not
        // supported"; after the block the same handle is invalid.
        CSession brief(m_slot, 0x30, kReadOnly);
        EXPECT_EQ(Create(brief, {kData}, &own), CKR_OK);
        EXPECT_EQ(m_session.GetObjectSize(own, nullptr), CKR_FUNCTION_NOT_SUPPORTED);
    }
    EXPECT_EQ(m_session.GetObjectSize(own, nullptr), CKR_OBJECT_HANDLE_INVALID);

    // The read-only check comes first, since the same copy through the read-write session gets a
    // different refusal.
    EXPECT_EQ(m_readOnly.CopyObject(token, nullptr, 0, nullptr), CKR_SESSION_READ_ONLY);
    EXPECT_EQ(m_session.CopyObject(token, nullptr, 0, nullptr), CKR_ACTION_PROHIBITED);
    EXPECT_EQ(m_readOnly.DestroyObject(token), CKR_SESSION_READ_ONLY);
    EXPECT_EQ(m_session.DestroyObject(token), CKR_OK);
    // Made by m_readOnly and destroyed by m_session: session objects are shared within the slot.
    EXPECT_EQ(m_session.DestroyObject(others), CKR_OK);
    EXPECT_EQ(m_token.objects.size(), 0u);

    // Given twice, it must not end up in one place with the ways of the other.
    EXPECT_EQ(Create(m_session, {kData, kNotToken, kToken}, &token), CKR_OK);
    EXPECT_EQ(m_session.DestroyObject(token), CKR_OK);
    // Both orders are tried. Which value wins is left open; the handle that was returned must work
    // for destroying the object again.
    EXPECT_EQ(Create(m_session, {kData, kToken, kNotToken}, &own), CKR_OK);
    EXPECT_EQ(m_session.DestroyObject(own), CKR_OK);
}

TEST_F(SessionTest, RefusesTemplatesWithoutProperValues) {
    CK_OBJECT_HANDLE handle = 0;
    // Numbers must have the size of a CK_ULONG, so 4 bytes are too few where it has 8. Booleans
    // must be exactly one byte: lengths of 0, 2, 8 and 1 << 31 are refused. A null pointer with a
    // length other than zero is refused for any of the types tried.
    const CK_ATTRIBUTE refused[] = {
        {CKA_CLASS, &g_data, 4},
        {CKA_MODULUS_BITS, &g_data, 4},
        {CKA_TOKEN, nullptr, 1},
        {CKA_TOKEN, nullptr, 0},
        {CKA_VERIFY_RECOVER, &g_true, 0},
        {CKA_ALWAYS_SENSITIVE, &g_data, 8},
        {CKA_DESTROYABLE, &g_data, 2},
        {CKA_LABEL, nullptr, 3},
        {CKA_HAS_RESET, &g_true, 1ul << 31},
    };
    for (const CK_ATTRIBUTE& attribute : refused) {
        // Prints the index of the entry when a check fails.
        SCOPED_TRACE(&attribute - refused);
        EXPECT_EQ(Create(m_session, {kData, attribute}, &handle), CKR_ATTRIBUTE_VALUE_INVALID);
    }
    // Null with length 0 is a proper empty label, whereas for a boolean it means that the value is
    // missing.
    EXPECT_EQ(Create(m_session, {kData, {CKA_LABEL, nullptr, 0}}, &handle), CKR_OK);
    // With this setting, the empty CKA_TOKEN refused in the table above is accepted.
    g_settings.isEmptyTemplateCheckDisabled = true;
    EXPECT_EQ(Create(m_session, {kData, {CKA_TOKEN, nullptr, 0}}, &handle), CKR_OK);
}

TEST_F(SessionTest, SurvivesNullPointers) {
    CK_OBJECT_HANDLE handle = 0;
    CK_ULONG count = 0;
    CK_ATTRIBUTE data = kData;
    CK_MECHANISM mechanism{CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
    // Rules out CKR_USER_NOT_LOGGED_IN as the answer to the key generation calls below.
    m_session.Login(CKU_USER, g_pin, 4);
    EXPECT_EQ(m_session.CreateObject(nullptr, 1, &handle), CKR_TEMPLATE_INCONSISTENT);
    EXPECT_EQ(m_session.CreateObject(&data, 1, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.GetAttributeValue(handle, nullptr, 1), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.SetAttributeValue(handle, nullptr, 1), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.FindObjectsInit(nullptr, 1), CKR_TEMPLATE_INCONSISTENT);
    // Null with a count of 0 is an empty template. The search it starts must be running for the
    // next three calls, which would otherwise answer CKR_OPERATION_NOT_INITIALIZED.
    EXPECT_EQ(m_session.FindObjectsInit(nullptr, 0), CKR_OK);
    EXPECT_EQ(m_session.FindObjects(nullptr, 1, &count), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.FindObjects(&handle, 1, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.FindObjects(nullptr, 0, &count), CKR_OK);
    EXPECT_EQ(m_session.GenerateKey(&mechanism, nullptr, 1, &handle), CKR_TEMPLATE_INCONSISTENT);
    EXPECT_EQ(m_session.GenerateKey(&mechanism, nullptr, 0, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.DeriveKey(&mechanism, 0, nullptr, 0, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.GenerateKeyPair(&mechanism, nullptr, 0, nullptr, 0, &handle, nullptr),
              CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.GenerateKeyPair(&mechanism, nullptr, 0, nullptr, 0, nullptr, &handle),
              CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_session.GenerateKeyPair(nullptr, nullptr, 0, nullptr, 0, &handle, &handle),
              CKR_MECHANISM_INVALID);
}

// ---- Searches ----

TEST_F(SessionTest, FindsSessionObjectsFirst) {
    CK_OBJECT_HANDLE session = 0, token = 0;
    Create(m_session, {kData}, &session);
    Create(m_session, {kData, kToken}, &token);
    EXPECT_EQ(StartFind(m_session, {}), CKR_OK);
    // Room for one handle stops the search after the session object; the token object stays for a
    // later call.
    EXPECT_EQ(Next(m_session, 1), Handles{session});
    EXPECT_EQ(StartFind(m_readOnly, {kToken}), CKR_OK); // leaves the other search alone
    EXPECT_EQ(Next(m_readOnly, 9), Handles{token});
    // A refused template leaves the running search in place, so the next call goes on with the
    // token object.
    EXPECT_EQ(StartFind(m_session, {{CKA_CLASS, nullptr, 8}}), CKR_ATTRIBUTE_VALUE_INVALID);
    EXPECT_EQ(Next(m_session, 9), Handles{token});
    // A search that has run out answers CKR_OK with no handles, and remains open until it is
    // finished or replaced.
    EXPECT_EQ(Next(m_session, 9), Handles());

    TakeCalls();
    // Replaces the old search without FindObjectsFinal. As the template excludes token objects,
    // the token is not called at all.
    EXPECT_EQ(StartFind(m_session, {kNotToken}), CKR_OK);
    EXPECT_EQ(Next(m_session, 9), Handles{session});
    EXPECT_EQ(TakeCalls(), Calls());
    EXPECT_EQ(m_session.FindObjectsFinal(), CKR_OK);
    EXPECT_EQ(m_session.FindObjectsFinal(), CKR_OPERATION_NOT_INITIALIZED);
    CK_ULONG count = 0;
    EXPECT_EQ(m_session.FindObjects(&session, 1, &count), CKR_OPERATION_NOT_INITIALIZED);
}

TEST_F(SessionTest, AFailedSearchTellsWhatItFound) {
    CK_OBJECT_HANDLE session = 0, token = 0;
    Create(m_session, {kData}, &session);
    StartFind(m_session, {});
    m_token.answers["FindObject"] = CKR_DEVICE_ERROR;
    // The error is returned together with the count, so the session object found before the
    // failure is not lost.
    EXPECT_EQ(Next(m_session, 9, CKR_DEVICE_ERROR), Handles{session});
    m_token.answers.clear();
    Create(m_session, {kData, kToken}, &token);
    // The search goes on where it failed: the session object is not repeated, and a token object
    // made in the meantime is found.
    EXPECT_EQ(Next(m_session, 9), Handles{token});
}

// ---- Keys ----

class SessionKeyTest : public SessionTest {
protected:
    // Drops the recorded login, so that the tests compare only their own calls.
    SessionKeyTest() {
        m_session.Login(CKU_USER, g_pin, 4);
        TakeCalls();
    }

    // The public half is always a token object of 2048 bits with exponent 01 00 01, which is
    // 65537; only the private template varies. The handles go to members so that tests can see
    // whether a failed call touched them.
    CK_RV GeneratePair(Template privateKey) {
        CK_ULONG bits = 2048;
        CK_BYTE exponent[] = {1, 0, 1};
        Template publicKey{
            kToken, {CKA_MODULUS_BITS, &bits, sizeof bits}, {CKA_PUBLIC_EXPONENT, exponent, 3}};
        CK_MECHANISM mechanism{CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
        return m_session.GenerateKeyPair(&mechanism, publicKey.data(), publicKey.size(),
                                         privateKey.data(), privateKey.size(), &m_publicKey,
                                         &m_privateKey);
    }
    CK_RV Generate(CSession& session, Template attributes) {
        CK_MECHANISM mechanism{CKM_AES_KEY_GEN, nullptr, 0};
        return session.GenerateKey(&mechanism, attributes.data(), attributes.size(), &m_key);
    }
    // The key stays in m_key until the next Generate or Derive succeeds, so callers keep the
    // returned handle.
    CK_OBJECT_HANDLE MakeBaseKey() {
        const CK_ATTRIBUTE derives{CKA_DERIVE, &g_true, 1};
        EXPECT_EQ(Generate(m_session, {kToken, m_sensitive, m_valueLength, derives}), CKR_OK);
        return m_key;
    }
    // The mechanism needs no parameters, as the derived bytes come from the output set on the fake
    // token. The template names the place and type but no length.
    CK_RV Derive(CSession& session, CK_OBJECT_HANDLE baseKey, CK_ATTRIBUTE place = kToken,
                 CK_KEY_TYPE type = CKK_DES3) {
        CK_MECHANISM mechanism{CKM_ECDH1_DERIVE, nullptr, 0};
        Template attributes{place, {CKA_KEY_TYPE, &type, sizeof type}};
        return session.DeriveKey(&mechanism, baseKey, attributes.data(), attributes.size(), &m_key);
    }

    // Declared before m_valueLength, which points to it.
    CK_ULONG m_length = 32;
    const CK_ATTRIBUTE m_valueLength{CKA_VALUE_LEN, &m_length, sizeof m_length};
    const CK_ATTRIBUTE m_sensitive{CKA_SENSITIVE, &g_true, 1};
    CK_OBJECT_HANDLE m_publicKey = 0, m_privateKey = 0, m_key = 0;
};

TEST_F(SessionKeyTest, MakesBothKeysOfAPairOrNone) {
    // The private template is checked before the public key is written, so a bad one leaves
    // nothing behind.
    EXPECT_EQ(GeneratePair({kToken, {CKA_LABEL, nullptr, 1}}), CKR_ATTRIBUTE_VALUE_INVALID);
    EXPECT_TRUE(m_token.objects.empty());
    // By the time the token is asked to generate, both objects have been written, as the order of
    // calls below shows. An empty token therefore means that both were removed again.
    m_token.answers["GenerateKeyPair"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(GeneratePair({kToken}), CKR_DEVICE_ERROR);
    EXPECT_TRUE(m_token.objects.empty());
    EXPECT_EQ(m_publicKey, 0u);
    EXPECT_EQ(m_privateKey, 0u);

    m_token.answers.clear();
    TakeCalls();
    EXPECT_EQ(GeneratePair({kToken}), CKR_OK);
    EXPECT_EQ(TakeCalls(), (Calls{"WriteObject", "WriteObject", "GenerateKeyPair"}));
    // CKK_RSA is 0, hence the zero bytes. Neither template names a key type, so it was filled in
    // to suit the mechanism.
    EXPECT_EQ(m_token.objects[1][CKA_KEY_TYPE], std::string(sizeof(CK_KEY_TYPE), '\0'));
    EXPECT_EQ(m_token.objects[2][CKA_KEY_TYPE], std::string(sizeof(CK_KEY_TYPE), '\0'));
    StartFind(m_session, {});
    EXPECT_EQ(Next(m_session, 9), (Handles{m_publicKey, m_privateKey}));

    m_session.Logout();
    CK_ATTRIBUTE label{CKA_LABEL, nullptr, 0};
    // The private key counts as private although its template does not say so; the public key
    // stays readable after logout.
    EXPECT_EQ(m_session.GetAttributeValue(m_privateKey, &label, 1), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(m_session.GetAttributeValue(m_publicKey, &label, 1), CKR_OK);
    EXPECT_EQ(GeneratePair({kToken}), CKR_USER_NOT_LOGGED_IN);
}

TEST_F(SessionKeyTest, LeavesNoSecretKeyWithoutItsValue) {
    EXPECT_EQ(Generate(m_readOnly, {kToken, m_valueLength}), CKR_SESSION_READ_ONLY);
    EXPECT_EQ(Generate(m_readOnly, {m_valueLength}), CKR_OK);
    // Sets m_key back to 0, so the check after the failed generation can tell that no handle was
    // written.
    EXPECT_EQ(m_readOnly.DestroyObject(std::exchange(m_key, 0)), CKR_OK);
    m_token.answers["GenerateKey"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(Generate(m_session, {kToken, m_sensitive, m_valueLength}), CKR_DEVICE_ERROR);
    EXPECT_TRUE(m_token.objects.empty());
    EXPECT_EQ(m_key, 0u);
    m_token.answers.clear();
    m_session.Logout();
    EXPECT_EQ(Generate(m_session, {kToken, m_sensitive, m_valueLength}), CKR_USER_NOT_LOGGED_IN);
    // The one difference to the line above is CKA_PRIVATE set to false, and that is what makes the
    // login unnecessary.
    EXPECT_EQ(Generate(m_session, {kToken, m_sensitive, m_valueLength, kPublic}), CKR_OK);
    EXPECT_EQ(m_token.objects.size(), 1u);
}

TEST_F(SessionKeyTest, DerivesFromAKeyThatIsThere) {
    // An unknown base key is refused before the token is called.
    EXPECT_EQ(Derive(m_session, 0x10000), CKR_KEY_HANDLE_INVALID);
    EXPECT_EQ(TakeCalls(), Calls());
    const CK_OBJECT_HANDLE baseKey = MakeBaseKey();
    m_token.answers["DeriveKey"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(Derive(m_session, baseKey), CKR_DEVICE_ERROR);
    // Only the base key is left, so the object for the derived key was removed. m_key still holds
    // the base key because a failed call writes no handle.
    EXPECT_EQ(m_token.objects.size(), 1u);
    EXPECT_EQ(m_key, baseKey);
    m_token.answers.clear();
    // 24 bytes is the length of a CKK_DES3 key, the type Derive asks for by default.
    m_token.output.assign(24, 'k');
    EXPECT_EQ(Derive(m_session, baseKey), CKR_OK);
    EXPECT_NE(m_key, baseKey);
    EXPECT_EQ(m_token.objects.size(), 2u);
    EXPECT_EQ(Derive(m_readOnly, baseKey), CKR_SESSION_READ_ONLY);
    // The read-only session may derive a session object, which leaves the number of token objects
    // at 2.
    EXPECT_EQ(Derive(m_readOnly, baseKey, kNotToken), CKR_OK);
    EXPECT_EQ(m_token.objects.size(), 2u);
}

// Java names only the type of the key, and then reads the secret.
TEST_F(SessionKeyTest, DerivedKeysAreAsLongAsWhatWasAgreedOn) {
    const CK_OBJECT_HANDLE baseKey = MakeBaseKey();
    // The token's answer sets the length: 66 bytes make a generic secret of 66, but no AES key,
    // which has at most 32. An answer that fills all the room may have been cut off and is
    // refused, and an empty one is a failure.
    const struct {
        CK_KEY_TYPE type;
        std::size_t agreed;
        CK_RV expected;
    } cases[] = {
        {CKK_GENERIC_SECRET, 66, CKR_OK},
        {CKK_AES, 32, CKR_OK},
        {CKK_AES, 66, CKR_TEMPLATE_INCOMPLETE},
        {CKK_GENERIC_SECRET, 1024, CKR_TEMPLATE_INCOMPLETE}, // all that there was room for
        {CKK_GENERIC_SECRET, 0, CKR_FUNCTION_FAILED},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        m_token.output.assign(test.agreed, 'k');
        EXPECT_EQ(Derive(m_session, baseKey, kNotToken, test.type), test.expected);
        if (test.expected != CKR_OK)
            continue;
        // Larger than the longest accepted key, so ulValueLen has to shrink, for example from 100
        // to 66, for the comparison to hold.
        std::string value(100, '\0');
        CK_ULONG length = 0;
        CK_ATTRIBUTE wanted[] = {{CKA_VALUE, value.data(), value.size()},
                                 {CKA_VALUE_LEN, &length, sizeof length}};
        EXPECT_EQ(m_session.GetAttributeValue(m_key, wanted, 2), CKR_OK);
        EXPECT_EQ(value.substr(0, wanted[0].ulValueLen), m_token.output);
        // The template gave no CKA_VALUE_LEN, so the length read here was taken from the derived
        // bytes.
        EXPECT_EQ(length, test.agreed);
    }
}

} // namespace
