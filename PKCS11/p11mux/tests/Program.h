// What a program does with the library: loads it, opens sessions and uses keys. Steps that a test
// takes for granted fail it when they go wrong.
#pragma once

#include "TestModule.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <p11-kit/pkcs11.h>

#include <optional>
#include <string>
#include <vector>

namespace test {

// Owns the loaded library and the function list it gave. Calls to PKCS#11 functions go through the
// arrow operator.
class Library {
public:
    Library() { Load(); }

    void Load() {
        // Drops a library that is still loaded before loading it again.
        m_file.emplace(P11MUX_LIBRARY);
        EXPECT_EQ(Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&m_functions), CKR_OK);
    }
    // The function list points into the library, so after this nothing may be called until the
    // next Load.
    void Unload() { m_file.reset(); }

    template <typename Function>
    Function* Find(const char* name) const {
        return m_file->Find<Function>(name);
    }

    CK_FUNCTION_LIST* operator->() const { return m_functions; }

    std::vector<CK_SLOT_ID> Slots() const {
        // Room for 15 slots; with more, the call reports a buffer that is too small and the test
        // fails.
        std::vector<CK_SLOT_ID> slots(15);
        CK_ULONG count = slots.size();
        EXPECT_EQ(m_functions->C_GetSlotList(CK_FALSE, slots.data(), &count), CKR_OK);
        slots.resize(count);
        return slots;
    }
    bool HasToken(CK_SLOT_ID slot = 1) const {
        CK_SLOT_INFO info = {};
        return m_functions->C_GetSlotInfo(slot, &info) == CKR_OK &&
               (info.flags & CKF_TOKEN_PRESENT) != 0;
    }
    // The slots where something has happened since the last time.
    std::vector<CK_SLOT_ID> Events() const {
        std::vector<CK_SLOT_ID> slots;
        // Each success takes one event away, and the first other result, such as CKR_NO_EVENT,
        // ends the loop without waiting.
        for (CK_SLOT_ID slot = 0;
             m_functions->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) == CKR_OK;)
            slots.push_back(slot);
        return slots;
    }

    void Start() const { EXPECT_EQ(m_functions->C_Initialize(nullptr), CKR_OK); }

private:
    std::optional<LoadedLibrary> m_file;
    CK_FUNCTION_LIST* m_functions = nullptr;
};

// Read-write, and open until somebody closes it.
class Session {
public:
    // Keeps a reference, so the library object has to outlive the session.
    explicit Session(const Library& library, CK_SLOT_ID slot = 1) : m_library(library) {
        constexpr CK_FLAGS flags = CKF_SERIAL_SESSION | CKF_RW_SESSION;
        EXPECT_EQ(m_library->C_OpenSession(slot, flags, nullptr, nullptr, &m_handle), CKR_OK);
    }

    operator CK_SESSION_HANDLE() const { return m_handle; }

    // The PIN is a copy because C_Login takes a pointer to bytes that aren't const.
    void LogIn(std::string pin = TestModule::kPin) const {
        EXPECT_EQ(m_library->C_Login(m_handle, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()),
                                     pin.size()),
                  CKR_OK);
    }

    // 0 when there is none.
    CK_OBJECT_HANDLE Find(CK_OBJECT_CLASS objectClass, std::string label) const {
        // The template points at the two parameters, which is why they are taken by value.
        CK_ATTRIBUTE wanted[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                 {CKA_LABEL, label.data(), label.size()}};
        CK_OBJECT_HANDLE object = 0;
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_FindObjectsInit(m_handle, wanted, 2), CKR_OK);
        // Asks for one object at most, so of several matches only the first is seen.
        EXPECT_EQ(m_library->C_FindObjects(m_handle, &object, 1, &count), CKR_OK);
        // Reached even when a step before it failed, since EXPECT_EQ goes on; a search left open
        // would block the session's next one.
        EXPECT_EQ(m_library->C_FindObjectsFinal(m_handle), CKR_OK);
        return object;
    }

    Bytes Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const {
        Bytes value(2000);
        CK_ATTRIBUTE attribute = {type, value.data(), value.size()};
        EXPECT_EQ(m_library->C_GetAttributeValue(m_handle, object, &attribute, 1), CKR_OK);
        // An unavailable value has the largest possible length, which would ask for an enormous
        // buffer; it gives an empty result instead.
        value.resize(attribute.ulValueLen <= value.size() ? attribute.ulValueLen : 0);
        return value;
    }

    // Empty after a failure.
    Bytes Sign(CK_MECHANISM mechanism, CK_OBJECT_HANDLE key, Bytes data) const {
        // Enough for RSA keys of up to 4096 bits.
        Bytes signature(512);
        CK_ULONG length = signature.size();
        EXPECT_EQ(m_library->C_SignInit(m_handle, &mechanism, key), CKR_OK);
        const CK_RV rv =
            m_library->C_Sign(m_handle, data.data(), data.size(), signature.data(), &length);
        EXPECT_EQ(rv, CKR_OK);
        signature.resize(rv == CKR_OK ? length : 0);
        return signature;
    }

private:
    const Library& m_library;
    CK_SESSION_HANDLE m_handle = 0;
};

// A program that has one card.
class ProgramTest : public testing::Test {
protected:
    void SetUp() override { m_library.Start(); }
    void TearDown() override { EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK); }

    // The order of these members matters: the directory, the environment and the module exist
    // before the library is loaded, and they go only after it.
    const TempDir m_root;
    const ScopedEnv m_environment{"VC_PATH", m_root.Path()};
    TestModule m_module{m_root.Path()};
    Library m_library;
};

} // namespace test
