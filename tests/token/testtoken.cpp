// The functions that the PKCS#11 library finds by name. The files of the module are beside it.
#include "token_slot.h"

#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <new>
#include <thread>
#include <utility>

using namespace testtoken;

namespace {

std::string Directory() {
    // Its address lies within this library, so dladdr names the file that this code was loaded
    // from. A copy of the library in the same directory finds the same files.
    static const char inThisLibrary = 0;
    Dl_info library = {};
    Require(dladdr(&inThisLibrary, &library) != 0, CKR_GENERAL_ERROR);
    return std::filesystem::absolute(library.dli_fname).parent_path();
}

// What one process knows of the module: the orders of the test, and a TokenSlot for each slot in
// the control file. OnModule calls Update and Obey before the body it is given.
class Module {
public:
    // Slots that are there from the start report no plugged reader, hence the 0.
    Module() : m_files(Directory()) { Update(0); }

    // Takes notice of what other processes and the test have done since the last call.
    void Update() {
        if (m_version != m_files.Version())
            Update(CKF_EVENT_READER_PLUG);
    }

    // Does to a function what the test has ordered for it.
    void Obey(const char* function) const {
        // The delay comes before the answer, so a function can be made to fail late. Both are
        // looked up by the exported name, such as TOK_Sign.
        if (const auto delay = m_control.delays.find(function); delay != m_control.delays.end())
            std::this_thread::sleep_for(std::chrono::milliseconds(delay->second));
        // Throwing keeps the body from running, whatever the code is. Even CKR_OK would skip it.
        if (const auto answer = m_control.answers.find(function); answer != m_control.answers.end())
            throw Failure{answer->second};
    }

    std::vector<std::unique_ptr<TokenSlot>>& Slots() { return m_slots; }

private:
    void Update(CK_ULONG newSlotEvent) {
        // Taken before the read. A change that comes in between leaves an older number here, and
        // the next call updates once more. Taken afterwards, the number could hide such a change.
        const std::uint64_t version = m_files.Version();
        m_control = m_files.Read<Control>(Control::kFile);
        // Slots are matched by position. With three here and two in the file, the last one goes
        // and the other two are updated in place.
        m_slots.resize(std::min(m_slots.size(), m_control.slots.size()));
        for (std::size_t i = 0; i < m_control.slots.size(); ++i) {
            if (i < m_slots.size())
                m_slots[i]->Update(m_control.slots[i]);
            else
                m_slots.push_back(
                    std::make_unique<TokenSlot>(m_files, m_control.slots[i], newSlotEvent));
        }
        // Set last: if reading or updating throws, the next call tries again.
        m_version = version;
    }

    SharedFiles m_files;
    std::uint64_t m_version = 0;
    Control m_control;
    std::vector<std::unique_ptr<TokenSlot>> m_slots;
};

// Without a destructor of its own: programs call from their exit handlers too.
Module* g_module = nullptr;

// The border between exceptions and return codes. A Failure carries its own code, while errors of
// the file system end in the last branch as CKR_GENERAL_ERROR.
template <typename Body>
CK_RV Answer(const Body& body) {
    try {
        body();
        return CKR_OK;
    } catch (const Failure& failure) {
        return failure.rv;
    } catch (const std::bad_alloc&) {
        return CKR_HOST_MEMORY;
    } catch (...) {
        return CKR_GENERAL_ERROR;
    }
}

// Runs a body with the module up to date. The orders must be the newest before they are obeyed, so
// the update comes first. Callers pass __func__ from outside their lambdas, as inside it would be
// another name.
template <typename Body>
CK_RV OnModule(const char* function, const Body& body) {
    return Answer([&] {
        Require(g_module != nullptr, CKR_CRYPTOKI_NOT_INITIALIZED);
        g_module->Update();
        g_module->Obey(function);
        body(*g_module);
    });
}

// Slot numbers start at 1, so slot 1 is at index 0. The check comes after the update and the
// orders: a slot that has just gone is refused, and an ordered answer is given even for a wrong
// number.
template <typename Body>
CK_RV OnSlot(const char* function, CK_SLOT_ID slot, const Body& body) {
    return OnModule(function, [&](Module& module) {
        Require(slot > 0 && slot <= module.Slots().size(), CKR_SLOT_ID_INVALID);
        body(*module.Slots()[slot - 1]);
    });
}

template <typename T>
T& At(T* pointer) {
    Require(pointer != nullptr, CKR_ARGUMENTS_BAD);
    return *pointer;
}

// The module can't ask for a PIN itself.
std::string PinOf(const CK_UTF8CHAR* pin, CK_ULONG length) {
    return CopyOf(&At(pin), length);
}

// The count says first how many fit, then how many there are. A null list only asks for that.
template <typename T>
void CopyList(const std::vector<T>& from, T* list, CK_ULONG* count) {
    // The total is stored before the checks, so the caller learns it from a refusal too. For the
    // 14 mechanisms and a count of 10, the count becomes 14, nothing is copied and the result is
    // CKR_BUFFER_TOO_SMALL.
    const CK_ULONG capacity = std::exchange(At(count), from.size());
    if (list == nullptr)
        return;
    Require(capacity >= from.size(), CKR_BUFFER_TOO_SMALL);
    std::copy(from.begin(), from.end(), list);
}

Object ToObject(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    Object object;
    for (CK_ULONG i = 0; i < count; ++i)
        object.attributes[attributes[i].type] =
            CopyOf(attributes[i].pValue, attributes[i].ulValueLen);
    return object;
}

// Fills in types and lengths alone and leaves pValue as it is. Secret attributes are passed over,
// and what exceeds the capacity is dropped without an error. The result counts the entries
// written.
CK_ULONG ListAttributes(const Object& object, CK_ATTRIBUTE* list, CK_ULONG capacity) {
    CK_ULONG count = 0;
    for (const auto& [type, value] : object.attributes) {
        if (count < capacity && !object.IsSecret(type)) {
            list[count].type = type;
            list[count++].ulValueLen = value.size();
        }
    }
    return count;
}

void ReadAttribute(const Object& object, CK_ATTRIBUTE& wanted) {
    const auto found = object.attributes.find(wanted.type);
    // The early returns leave this mark for a type that is missing or secret, or whose buffer is
    // too small: a value of 65 bytes and a buffer of 64 give no bytes and no length. The call as a
    // whole still succeeds.
    const CK_ULONG capacity = std::exchange(wanted.ulValueLen, CK_UNAVAILABLE_INFORMATION);
    if (found == object.attributes.end() || object.IsSecret(wanted.type))
        return;
    const std::string& value = found->second;
    if (wanted.pValue != nullptr) {
        if (capacity < value.size())
            return;
        value.copy(static_cast<char*>(wanted.pValue), value.size());
    }
    wanted.ulValueLen = value.size();
}

} // namespace

// ---- Module and slots ----

CK_RV TOK_Initialize(CK_VERSION* version) {
    // The capture takes the name from out here, since __func__ within the lambda would not be
    // TOK_Initialize.
    return Answer([&, function = __func__] {
        // A forked process starts anew with what it has from its parent.
        delete std::exchange(g_module, nullptr);
        // Belongs to this scope until all has gone well. If the test orders a failure or the
        // version pointer is null, it is destroyed, and later calls find no module.
        auto module = std::make_unique<Module>();
        module->Obey(function);
        At(version) = TOKEN_API_VERSION;
        g_module = module.release();
    });
}

CK_RV TOK_Finalize(void*) {
    // Whatever the test has ordered for the function, the module ends.
    const CK_RV rv = OnModule(__func__, [](Module&) {});
    delete std::exchange(g_module, nullptr);
    return rv;
}

CK_RV TOK_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    return OnModule(__func__, [&](Module& module) {
        std::vector<CK_SLOT_ID> ids;
        for (std::size_t i = 0; i < module.Slots().size(); ++i) {
            // The number stays that of the position: if only the second of two slots has a card,
            // the list holds just 2.
            if (tokenPresent == CK_FALSE || module.Slots()[i]->HasCard())
                ids.push_back(i + 1);
        }
        CopyList(ids, slots, count);
    });
}

CK_RV TOK_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    return OnSlot(__func__, slot,
                  [&](TokenSlot& token) { token.GetSlotInfo(At(info), &At(applicationName)); });
}

CK_RV TOK_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    return OnSlot(__func__, slot,
                  [&](TokenSlot& token) { token.GetTokenInfo(At(info), &At(extraName)); });
}

CK_RV TOK_Open(CK_SLOT_ID slot) {
    // There is nothing to do for the slot, yet a wrong number is refused and orders are obeyed.
    return OnSlot(__func__, slot, [](TokenSlot&) {});
}

CK_RV TOK_Close(CK_SLOT_ID slot) {
    return OnSlot(__func__, slot, [](TokenSlot&) {});
}

CK_RV TOK_GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) { token.GetDeviceStatus(At(status)); });
}

CK_RV TOK_GetDeviceError(CK_SLOT_ID slot, CK_ULONG* error) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) { At(error) = token.GetDeviceError(); });
}

CK_RV TOK_GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    return OnSlot(__func__, slot, [&](TokenSlot&) {
        std::vector<CK_MECHANISM_TYPE> types;
        for (const Mechanism& mechanism : kMechanisms)
            types.push_back(mechanism.type);
        CopyList(types, list, count);
    });
}

CK_RV TOK_GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    return OnSlot(__func__, slot, [&](TokenSlot&) {
        const Mechanism* mechanism = FindMechanism(type);
        Require(mechanism != nullptr, CKR_MECHANISM_INVALID);
        // The sizes depend on the key type alone: CKM_ECDSA gives 256 to 384, CKM_RSA_PKCS gives
        // 1024 to 4096.
        const bool isRsa = mechanism->keyType == CKK_RSA;
        At(info) = {isRsa ? kMinRsaBits : kMinEcBits, isRsa ? kMaxRsaBits : kMaxEcBits,
                    CKF_HW | mechanism->uses};
    });
}

CK_RV TOK_GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        Require(id == test::TestModule::kParameter, CKR_FUNCTION_NOT_SUPPORTED);
        const std::string parameter = token.GetParam();
        CopyList(std::vector<CK_BYTE>(parameter.begin(), parameter.end()), value, length);
    });
}

CK_RV TOK_SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        Require(id == test::TestModule::kParameter, CKR_FUNCTION_NOT_SUPPORTED);
        token.SetParam(CopyOf(value, length));
    });
}

// ---- PINs ----

CK_RV TOK_InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        // The label comes without a length, as it has the fixed size of the field in
        // CK_TOKEN_INFO.
        token.InitToken(PinOf(pin, length), CopyOf(label, sizeof(CK_TOKEN_INFO::label)));
    });
}

CK_RV TOK_Login(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) { token.Login(user, PinOf(pin, length)); });
}

CK_RV TOK_Logout(CK_SLOT_ID slot) {
    return OnSlot(__func__, slot, [](TokenSlot& token) { token.Logout(); });
}

CK_RV TOK_InitPIN(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) { token.InitPIN(PinOf(pin, length)); });
}

CK_RV TOK_SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 CK_UTF8CHAR* newPin, CK_ULONG newLength) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        token.SetPIN(user, PinOf(oldPin, oldLength), PinOf(newPin, newLength));
    });
}

// ---- Objects ----

CK_RV TOK_FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate) {
    return OnSlot(__func__, slot,
                  [&](TokenSlot& token) { At(handle) = token.FindObject(objectClass, isPrivate); });
}

CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        const Object& object = token.ReadObject(handle);
        // A count of 0 asks which attributes there are, up to maxCount. Another count asks for the
        // values of that many. Null attributes pass only for a listing without room, which leaves
        // the count at 0.
        const bool isListing = At(count) == 0;
        Require(attributes != nullptr || (isListing && maxCount == 0), CKR_ARGUMENTS_BAD);
        if (isListing)
            *count = ListAttributes(object, attributes, maxCount);
        else
            std::for_each(attributes, attributes + *count,
                          [&](CK_ATTRIBUTE& wanted) { ReadAttribute(object, wanted); });
    });
}

CK_RV TOK_WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        const Object object = ToObject(attributes, count);
        // A handle of 0 asks for a new object, whose handle is written back. Another one names the
        // object to change.
        if (At(handle) == 0)
            *handle = token.CreateObject(object);
        else
            token.ChangeObject(*handle, object);
    });
}

CK_RV TOK_DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) { token.DestroyObject(handle); });
}

// ---- Crypto ----

CK_RV TOK_SignInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                   CK_ULONG) {
    // This only prepares: the slot keeps the operation for the calls of TOK_Sign that follow.
    return OnSlot(__func__, slot,
                  [&](TokenSlot& token) { token.Prepare(At(mechanism), CKF_SIGN, key); });
}

CK_RV TOK_Sign(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        token.Sign(CopyOf(data, length), signature, At(signatureLength));
    });
}

CK_RV TOK_DecryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                      CK_ULONG) {
    return OnSlot(__func__, slot,
                  [&](TokenSlot& token) { token.Prepare(At(mechanism), CKF_DECRYPT, key); });
}

CK_RV TOK_Decrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast) {
    // Parts before the last give no output. After CKR_BUFFER_TOO_SMALL the last call can be
    // repeated with more room.
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        token.Decrypt(CopyOf(data, length), output, At(outputLength), isLast != CK_FALSE);
    });
}

CK_RV TOK_GenerateKeyPair(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey) {
    // Both objects must be there already: TOK_WriteObject makes them, and the public one describes
    // the keys.
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        token.GenerateKeyPair(At(mechanism), publicKey, privateKey);
    });
}

CK_RV TOK_DeriveKey(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                    CK_BYTE* value, CK_ULONG* length) {
    return OnSlot(__func__, slot, [&](TokenSlot& token) {
        token.DeriveKey(At(mechanism), baseKey, value, At(length));
    });
}

// What the card can't do, the library does itself or refuses.

CK_RV TOK_SignRecoverInit(CK_SLOT_ID, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    // Answered without OnSlot, so it is the same before TOK_Initialize and for a wrong slot
    // number, and orders of the test have no effect.
    return CKR_MECHANISM_INVALID;
}

CK_RV TOK_VerifyInit(CK_SLOT_ID, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    return CKR_MECHANISM_INVALID;
}

CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    return CKR_MECHANISM_INVALID;
}

CK_RV TOK_EncryptInit(CK_SLOT_ID, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG) {
    return CKR_MECHANISM_INVALID;
}

CK_RV TOK_DigestInit(CK_SLOT_ID, CK_MECHANISM*) {
    return CKR_MECHANISM_INVALID;
}

CK_RV TOK_GenerateKey(CK_SLOT_ID, CK_MECHANISM*, CK_OBJECT_HANDLE) {
    return CKR_MECHANISM_INVALID;
}
