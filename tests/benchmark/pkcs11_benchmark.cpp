// The PKCS#11 library as programs load it.
//
// What it adds to a signature is small beside the signature, whose time varies by more. So the card
// refuses to sign when everything else is done, and the token module's own functions are measured
// the same way: the difference is the library's.
#include "Benchmark.h"
#include "TestModule.h"
#include "TestSupport.h"
#include "TokenModule/token_module.h"
#include "card.h"
#include "shared_files.h"

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

// What the module is told to answer to TOK_Sign. The signing functions demand exactly this code,
// so a signature that succeeds, or fails for another reason, stops the benchmark.
constexpr CK_RV kRefused = CKR_FUNCTION_REJECTED;

void Check(CK_RV rv, const std::string& function, CK_RV expected = CKR_OK) {
    if (rv != expected)
        throw std::runtime_error(function + " answers " + std::to_string(rv));
}

// Adds data objects to the module's card until it has that many objects.
void FillCard(const std::string& moduleDirectory, std::size_t objectCount) {
    using testtoken::Card;
    // Takes the first entry of the directory, so the module must have made a card by now.
    const std::filesystem::directory_iterator card(moduleDirectory + "/cards");
    testtoken::SharedFiles(moduleDirectory)
        .Change<Card>(Card::File(card->path().filename()), [=](Card& content) {
            // Objects that the card has already count too. If it holds 6 and 10 are wanted, four
            // are added, in turn public and private; with an objectCount of 0 nothing changes.
            while (content.objects.size() < objectCount) {
                testtoken::Object data;
                data.SetNumber(CKA_CLASS, CKO_DATA);
                data.SetFlag(CKA_PRIVATE, content.objects.size() % 2 != 0);
                content.Add(data);
            }
        });
}

// A program that is logged in to a card.
class Program {
public:
    // The card's content and the refusal are set up before C_Initialize, so the library meets both
    // from its first look at the card. The login comes last, as it needs an open session.
    explicit Program(int sessionCount = 1, std::size_t objectCount = 0) {
        FillCard(m_module.Directory(), objectCount);
        m_module.Answer("TOK_Sign", kRefused);
        m_library.Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&m_pkcs11);
        Check(m_pkcs11->C_Initialize(nullptr), "C_Initialize");
        CK_SLOT_ID slot = 0;
        // Goes in as the room in the list, one slot. With more tokens present the library has to
        // answer that the buffer is too small, and Check throws.
        CK_ULONG count = 1;
        Check(m_pkcs11->C_GetSlotList(CK_TRUE, &slot, &count), "C_GetSlotList");
        // Each session replaces the handle of the one before, so the last one is used while the
        // others just stay open. There must be at least one for the login.
        for (int i = 0; i < sessionCount; ++i)
            Check(m_pkcs11->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &m_session),
                  "C_OpenSession");
        // C_Login takes a pointer to characters that aren't const, so it gets a copy of the PIN.
        // The login holds for all sessions of the program.
        std::string pin = test::TestModule::kPin;
        auto* const text = reinterpret_cast<CK_UTF8CHAR*>(pin.data());
        Check(m_pkcs11->C_Login(m_session, CKU_USER, text, pin.size()), "C_Login");
    }
    // Runs before the members are destroyed, while the library is still loaded.
    ~Program() { m_pkcs11->C_Finalize(nullptr); }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    void GetSessionInfo() {
        CK_SESSION_INFO info;
        Check(m_pkcs11->C_GetSessionInfo(m_session, &info), "C_GetSessionInfo");
    }

    std::vector<CK_OBJECT_HANDLE> Find(std::vector<CK_ATTRIBUTE> attributes) {
        // Room for 1000 handles, cut afterwards to the number found.
        std::vector<CK_OBJECT_HANDLE> objects(1000);
        CK_ULONG count = 0;
        Check(m_pkcs11->C_FindObjectsInit(m_session, attributes.data(), attributes.size()),
              "C_FindObjectsInit");
        Check(m_pkcs11->C_FindObjects(m_session, objects.data(), objects.size(), &count),
              "C_FindObjects");
        objects.resize(count);
        return objects;
    }

    void ReadObject(CK_OBJECT_HANDLE object) {
        CK_OBJECT_CLASS objectClass = 0;
        CK_ATTRIBUTE attribute{CKA_CLASS, &objectClass, sizeof objectClass};
        Check(m_pkcs11->C_GetAttributeValue(m_session, object, &attribute, 1),
              "C_GetAttributeValue");
    }

    // Both calls belong in each round: C_Sign ends the operation even when it fails, so the next
    // signature needs a new C_SignInit.
    void Sign(CK_MECHANISM_TYPE type, CK_OBJECT_HANDLE key) {
        CK_MECHANISM mechanism{type, nullptr, 0};
        CK_ULONG length = sizeof m_signature;
        Check(m_pkcs11->C_SignInit(m_session, &mechanism, key), "C_SignInit");
        Check(m_pkcs11->C_Sign(m_session, m_digest, sizeof m_digest, m_signature, &length),
              "C_Sign", kRefused);
    }

    // The module has handles of its own.
    CK_OBJECT_HANDLE FindInModule(CK_MECHANISM_TYPE type) {
        CK_MECHANISM mechanism{type, nullptr, 0};
        CK_OBJECT_HANDLE key = 1;
        // Tries the handles from 1 on until the module accepts one for this mechanism: if 1 and 2
        // are refused and 3 is accepted, the result is 3. If none is accepted the result is 10,
        // and the check in SignInModule throws.
        while (m_moduleSignInit(kModuleSlot, &mechanism, key, nullptr, 0) != CKR_OK && key < 10)
            ++key;
        return key;
    }

    void SignInModule(CK_MECHANISM_TYPE type, CK_OBJECT_HANDLE key) {
        CK_MECHANISM mechanism{type, nullptr, 0};
        CK_ULONG length = sizeof m_signature;
        Check(m_moduleSignInit(kModuleSlot, &mechanism, key, nullptr, 0), "TOK_SignInit");
        Check(m_moduleSign(kModuleSlot, m_digest, sizeof m_digest, m_signature, &length),
              "TOK_Sign", kRefused);
    }

private:
    static constexpr CK_SLOT_ID kModuleSlot = 1;

    // The order of these members matters: the directory and VC_PATH exist before the module is set
    // up and the library loaded, and they go last.
    const test::TempDir m_root;
    const test::ScopedEnv m_environment{"VC_PATH", m_root.Path()};
    test::TestModule m_module{m_root.Path()};
    const test::LoadedLibrary m_library{P11MUX_LIBRARY};
    // Gives direct access to the module's functions, past the library.
    const test::LoadedLibrary m_loadedModule{m_module.Directory() + "/libtesttoken.so"};
    decltype(TOK_SignInit)* const m_moduleSignInit =
        m_loadedModule.Find<decltype(TOK_SignInit)>("TOK_SignInit");
    decltype(TOK_Sign)* const m_moduleSign = m_loadedModule.Find<decltype(TOK_Sign)>("TOK_Sign");

    CK_FUNCTION_LIST* m_pkcs11 = nullptr;
    CK_SESSION_HANDLE m_session = 0;
    CK_BYTE m_digest[32] = {};
    CK_BYTE m_signature[256];
};

benchmark::Work SignInModule(CK_MECHANISM_TYPE type) {
    const auto program = std::make_shared<Program>();
    // The key is sought once, when the closure is made, and isn't part of the measured time.
    return [=, key = program->FindInModule(type)] { program->SignInModule(type, key); };
}

benchmark::Work Sign(CK_MECHANISM_TYPE type, CK_KEY_TYPE keyType) {
    const auto program = std::make_shared<Program>();
    CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
    // The attributes point to local variables, which is enough because they are read during this
    // call alone.
    const auto keys = program->Find(
        {{CKA_CLASS, &objectClass, sizeof objectClass}, {CKA_KEY_TYPE, &keyType, sizeof keyType}});
    // at throws if the card has no such key, before anything is measured.
    return [=, key = keys.at(0)] { program->Sign(type, key); };
}

benchmark::Work GetSessionInfo(int sessionCount) {
    return [program = std::make_shared<Program>(sessionCount)] { program->GetSessionInfo(); };
}

benchmark::Work ReadObject(std::size_t objectCount) {
    const auto program = std::make_shared<Program>(1, objectCount);
    // An empty template finds all objects. The one at index 9 of 10 or 499 of 500 is read, so the
    // two measurements show whether a read gets slower with the number of objects.
    return [=, last = program->Find({}).at(objectCount - 1)] { program->ReadObject(last); };
}

const benchmark::Measurement measurements[] = {
    {"RSA 2048 signature, refused by the card: token module alone",
     [] { return SignInModule(CKM_RSA_PKCS); }},
    {"RSA 2048 signature, refused by the card: C_SignInit and C_Sign",
     [] { return Sign(CKM_RSA_PKCS, CKK_RSA); }},
    {"EC P-256 signature, refused by the card: token module alone",
     [] { return SignInModule(CKM_ECDSA); }},
    {"EC P-256 signature, refused by the card: C_SignInit and C_Sign",
     [] { return Sign(CKM_ECDSA, CKK_EC); }},
    {"C_GetSessionInfo with 1 session", [] { return GetSessionInfo(1); }},
    {"C_GetSessionInfo with 4000 sessions", [] { return GetSessionInfo(4000); }},
    {"C_GetAttributeValue with 10 objects", [] { return ReadObject(10); }},
    {"C_GetAttributeValue with 500 objects", [] { return ReadObject(500); }},
};

} // namespace
