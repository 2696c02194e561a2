// New keys and random numbers.
#include "p11mux/crypto/cryptomanager.h"

#include "p11mux/base/settings.h"
#include "p11mux/base/token_function.h"
#include "p11mux/crypto/crypto_operation.h"
#include "p11mux/crypto/key_attributes.h"

#include <algorithm>
#include <cstdint>

using crypto::SecretVector;

namespace {

// In bytes. Modules may give as much as they are asked for, but no protocol needs more.
constexpr CK_ULONG kLongestDerivedKey = 1024;

// An object that was made for the key a moment ago.
struct NewKey {
    // Borrowed from the slot. Reads and writes through it reach the table's current object, so the
    // new key must still be the current one at that time.
    CObjectTable* table = nullptr;
    CK_OBJECT_HANDLE tokenObject = 0; // the module's handle; 0 for a session object
};

// Makes the key current without a word to the module, which may make a pair of the objects that it
// was given last.
CK_RV SelectNewKey(const SlotState& slot, CK_OBJECT_HANDLE handle, NewKey* key) {
    // The module's handle goes into the NewKey at once, because selecting another key of the same
    // table would change the current object that GetCurrentObjectHandle asks about.
    key->table = slot.TableOf(handle);
    if (key->table == nullptr || key->table->SetCurrentObject(handle) != CKR_OK)
        return LOGGED(CKR_KEY_HANDLE_INVALID);
    return key->table->GetCurrentObjectHandle(&key->tokenObject);
}

// Gives the module's handle of a key that others may be derived from.
CK_RV SelectBaseKey(SlotState& slot, CK_OBJECT_HANDLE handle, CK_OBJECT_HANDLE* tokenObject) {
    CObjectTable* table = nullptr;
    CK_RV rv = slot.SelectKey(handle, &table);
    if (rv == CKR_OK)
        rv = table->GetCurrentObjectHandle(tokenObject);
    if (rv != CKR_OK)
        return rv;
    // A session object has no handle on the module, so the module can't derive from it.
    if (*tokenObject == 0)
        return LOGGED(CKR_MECHANISM_INVALID);
    // A base key without CKA_DERIVE counts as one that forbids derivation: value_or turns the
    // missing value into CK_FALSE.
    std::optional<CK_BBOOL> isAllowed;
    rv = ReadAttribute(*table, CKA_DERIVE, &isAllowed);
    if (rv == CKR_OK && isAllowed.value_or(CK_FALSE) == CK_FALSE)
        rv = CKR_KEY_FUNCTION_NOT_PERMITTED;
    return LOGGED(rv);
}

CK_RV CheckKeyType(const NewKey& key, CK_KEY_TYPE expected) {
    std::optional<CK_KEY_TYPE> type;
    const CK_RV rv = ReadAttribute(*key.table, CKA_KEY_TYPE, &type);
    if (rv != CKR_OK)
        return rv;
    // A key without a type fails here too, since an empty optional equals no value.
    return type == expected ? CKR_OK : LOGGED(CKR_TEMPLATE_INCONSISTENT);
}

// The token gets the value too: the key would be lost with this process.
CK_RV StoreValue(const SlotState& slot, const NewKey& key, SecretVector& value) {
    CK_ATTRIBUTE attribute{CKA_VALUE, value.data(), value.size()};
    // TOK_WriteObject takes the handle by address, so it gets a copy and key stays as it was.
    CK_OBJECT_HANDLE tokenObject = key.tokenObject;
    CK_RV rv = CKR_OK;
    // The module comes before the table: when it refuses the value, the table isn't touched. A
    // session object skips this step.
    if (tokenObject != 0)
        rv = TOKEN_FUNCTION(slot.module, TOK_WriteObject)(slot.slot, &tokenObject, &attribute, 1);
    if (rv == CKR_OK && key.table->SetObjectAttributes(&attribute, 1) != CKR_OK)
        rv = CKR_FUNCTION_FAILED;
    return LOGGED(rv);
}

// The length of the value that a new key is to have; nothing when it isn't stated.
CK_RV ReadValueLength(CObjectTable& table, CK_KEY_TYPE type, std::optional<CK_ULONG>* length) {
    *length = CP11SecretKey::KeySize(type);
    // KeySize gives 24 for CKK_DES3, which settles it, but 0 for CKK_AES, whose 16 to 32 bytes
    // have to be read from CKA_VALUE_LEN.
    return **length != 0 ? CKR_OK : ReadAttribute(table, CKA_VALUE_LEN, length);
}

// Whether the module, which had room for so many bytes, gave a key as it was wanted.
CK_RV CheckDerivedLength(CK_KEY_TYPE type, std::optional<CK_ULONG> wanted, CK_ULONG room,
                         CK_ULONG given) {
    // Without a wanted length the room is kLongestDerivedKey. For CKK_GENERIC_SECRET 32 bytes are
    // then accepted, while 1024 are a valid size too but fill the room and give
    // CKR_TEMPLATE_INCOMPLETE.
    const bool isValid = CP11SecretKey::ValidKeySize(type, given);
    if (given == 0 || given > room || (wanted && !isValid))
        return LOGGED(CKR_FUNCTION_FAILED);
    // With a wanted length the room is just that length. When 32 bytes of AES were wanted and 16
    // came, the test above lets them through, as 16 is a valid size, and they are refused here.
    if (wanted)
        return given == room ? CKR_OK : LOGGED(CKR_ATTRIBUTE_VALUE_INVALID);
    // What fills all the room has no length of its own.
    return isValid && given < room ? CKR_OK : LOGGED(CKR_TEMPLATE_INCOMPLETE);
}

CK_RV GenerateOnModule(SlotState& slot, CK_MECHANISM* mechanism, const NewKey& key) {
    // Cleared before the call, so it is gone even when the module refuses. GenerateKeyPair and
    // DeriveKey do the same.
    slot.moduleOperation = nullptr;
    return LOGGED(
        TOKEN_FUNCTION(slot.module, TOK_GenerateKey)(slot.slot, mechanism, key.tokenObject));
}

// Gives the data to a function that takes a limited number of bytes at a time.
template <typename Byte, typename Function>
CK_RV InParts(Byte* data, std::size_t length, Function function) {
    while (length != 0) {
        // The length goes over as a signed 32-bit number. 3,000,000,000 bytes become a part of
        // 2,147,483,647 and one of 852,516,353; a length of 0 succeeds without a call.
        const auto part = static_cast<std::int32_t>(std::min<std::size_t>(length, INT32_MAX));
        if (function(data, part) != 0)
            return LOGGED(CKR_FUNCTION_FAILED);
        data += part;
        length -= static_cast<std::size_t>(part);
    }
    return LOGGED(CKR_OK);
}

} // namespace

// ---- Keys ----

CK_RV CCryptoManager::GenerateKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    CK_RV rv = CheckStart(m_operation.get(), mechanism);
    NewKey object;
    if (rv == CKR_OK)
        rv = SelectNewKey(m_slot, key, &object);
    if (rv != CKR_OK)
        return rv;
    // A mechanism that isn't listed goes to the module without a look at the key's type or length.
    const KeyGeneration* generation = FindKeyGeneration(mechanism->mechanism);
    if (generation != nullptr && generation->isPair)
        return LOGGED(CKR_MECHANISM_INVALID);
    if (generation == nullptr || !generation->isInSoftware)
        return GenerateOnModule(m_slot, mechanism, object);

    std::optional<CK_ULONG> length;
    // Type and length are checked before the choice between module and software, so a bad template
    // gets the same answer on both ways.
    rv = CheckKeyType(object, generation->keyType);
    if (rv == CKR_OK)
        rv = ReadValueLength(*object.table, generation->keyType, &length);
    if (rv != CKR_OK)
        return rv;
    if (!length)
        return LOGGED(CKR_TEMPLATE_INCOMPLETE);

    // A token key that may not leave the token has to be made by the module. One that may leave is
    // tried there first when hardware has priority, and otherwise gets its value here. Session
    // keys skip the module.
    if (object.tokenObject != 0) {
        const bool isInSoftware = MayLeaveToken(*object.table);
        if (!isInSoftware || g_settings.cryptoPriority == CryptoPriority::Hardware) {
            rv = GenerateOnModule(m_slot, mechanism, object);
            // For a key bound to the token the module's answer is final, success or not. For the
            // others an answer that IsLeftToSoftware accepts leads on to the random bytes below.
            if (!isInSoftware || !IsLeftToSoftware(rv))
                return rv;
        }
    }
    SecretVector value(*length);
    rv = InParts(value.data(), value.size(), SYS_RAND);
    if (rv != CKR_OK)
        return rv;
    // From now on GenerateRandom passes the module by, until SeedRandom gets a seed accepted
    // there.
    m_usesOwnRandom = true;
    return StoreValue(m_slot, object, value);
}

CK_RV CCryptoManager::GenerateKeyPair(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                                      CK_OBJECT_HANDLE privateKey) {
    CK_RV rv = CheckStart(m_operation.get(), mechanism);
    NewKey publicObject, privateObject;
    if (rv == CKR_OK)
        rv = SelectNewKey(m_slot, publicKey, &publicObject);
    // The private key is selected last, so it is the current one when CheckKeyType reads its type,
    // even if both keys share a table.
    if (rv == CKR_OK)
        rv = SelectNewKey(m_slot, privateKey, &privateObject);
    if (rv != CKR_OK)
        return rv;
    if (const KeyGeneration* generation = FindKeyGeneration(mechanism->mechanism)) {
        if (!generation->isPair)
            return LOGGED(CKR_MECHANISM_INVALID);
        rv = CheckKeyType(privateObject, generation->keyType);
        if (rv != CKR_OK)
            return rv;
        // For the listed mechanisms the private key must be a token object; a session object is
        // refused before the module is asked.
        if (privateObject.tokenObject == 0)
            return LOGGED(CKR_KEY_FUNCTION_NOT_PERMITTED);
    }
    m_slot.moduleOperation = nullptr;
    return LOGGED(TOKEN_FUNCTION(m_slot.module, TOK_GenerateKeyPair)(
        m_slot.slot, mechanism, publicObject.tokenObject, privateObject.tokenObject));
}

// The module derives the bytes into a buffer of this process, and StoreValue then writes them to
// the new object. If no length was stated, the one that the module chose is recorded as
// CKA_VALUE_LEN at the end.
CK_RV CCryptoManager::DeriveKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                                CK_OBJECT_HANDLE key) {
    CK_OBJECT_HANDLE baseObject = 0;
    NewKey object;
    std::optional<CK_KEY_TYPE> type;
    std::optional<CK_ULONG> length;
    CK_RV rv = CheckMechanism(mechanism);
    // The base key is selected before the new one. If both are in the same table, the reads and
    // StoreValue below must find the new key current, or they would work on the base key.
    if (rv == CKR_OK)
        rv = SelectBaseKey(m_slot, baseKey, &baseObject);
    if (rv == CKR_OK)
        rv = SelectNewKey(m_slot, key, &object);
    if (rv == CKR_OK)
        rv = ReadAttribute(*object.table, CKA_KEY_TYPE, &type);
    if (rv == CKR_OK && type)
        rv = ReadValueLength(*object.table, *type, &length);
    if (rv != CKR_OK)
        return rv;
    // A length is present only if a type was found, so *type isn't read when it is empty.
    const bool isLengthValid = !length || (*length != 0 && *length <= kLongestDerivedKey &&
                                           CP11SecretKey::ValidKeySize(*type, *length));
    if (!type || !isLengthValid)
        return LOGGED(CKR_ATTRIBUTE_VALUE_INVALID);

    const auto derive = TOKEN_FUNCTION(m_slot.module, TOK_DeriveKey);
    if (!derive)
        return LOGGED(CKR_MECHANISM_INVALID);
    SecretVector value(length.value_or(kLongestDerivedKey));
    // Goes in as the room in the buffer and comes back as the number of bytes written.
    CK_ULONG given = value.size();
    m_slot.moduleOperation = nullptr;
    rv = derive(m_slot.slot, mechanism, baseObject, value.data(), &given);
    if (rv == CKR_OK)
        rv = CheckDerivedLength(*type, length, value.size(), given);
    if (rv != CKR_OK)
        return LOGGED(rv);
    // Cuts off the unused rest of the 1024 bytes when the length was left to the module, so that
    // it doesn't become part of the key.
    value.resize(given);
    rv = StoreValue(m_slot, object, value);
    // A length that was stated, or that follows from the type, needs no record.
    if (rv != CKR_OK || length)
        return rv;
    const CK_ATTRIBUTE agreed{CKA_VALUE_LEN, &given, sizeof given};
    return object.table->SetObjectAttributes(&agreed, 1);
}

// ---- Random numbers ----

CK_RV CCryptoManager::SeedRandom(CK_BYTE* seed, CK_ULONG length) {
    if (seed == nullptr && length != 0)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // An accepted seed makes the module the source for GenerateRandom. A module that takes no seed
    // or has no generator hands the seed to the software below. After another refusal the source
    // stays as it was.
    if (g_settings.cryptoPriority == CryptoPriority::Hardware) {
        const CK_RV rv = TOKEN_FUNCTION(m_slot.module, TOK_SeedRandom)(m_slot.slot, seed, length);
        if (rv == CKR_OK)
            m_usesOwnRandom = false;
        // A generator does without a seed: no other refusal is a failure of the call.
        if (rv != CKR_RANDOM_SEED_NOT_SUPPORTED && rv != CKR_RANDOM_NO_RNG)
            return LOGGED(CKR_OK);
    }
    m_usesOwnRandom = true;
    return InParts(seed, length, SYS_RAND_seed);
}

CK_RV CCryptoManager::GenerateRandom(CK_BYTE* data, CK_ULONG length) {
    if (data == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // The module is asked unless the software generator has taken over. A module without the
    // function is treated like one without a generator, and both end in the software below.
    if (g_settings.cryptoPriority == CryptoPriority::Hardware && !m_usesOwnRandom) {
        const auto generate = TOKEN_FUNCTION(m_slot.module, TOK_GenerateRandom);
        const CK_RV rv = generate ? generate(m_slot.slot, data, length) : CKR_RANDOM_NO_RNG;
        if (rv != CKR_RANDOM_NO_RNG && !IsLeftToSoftware(rv))
            return LOGGED(rv);
    }
    return InParts(data, length, SYS_RAND);
}
