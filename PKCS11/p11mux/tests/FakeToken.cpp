/*
 * Answers the TOK_ calls of the library from one FakeToken per process, which tests fill
 * beforehand and inspect afterwards. Each call passes through Enter, which records its name and
 * looks up whether the test ordered a result for it; an ordered error mostly ends the call there.
 * Crypto operations come in pairs: Init keeps the mechanism and key and empties the input, then
 * Process collects input and hands out the output that the test has set. Objects are plain maps
 * from attribute type to bytes, shared by the find, read, write and destroy functions.
 */
#include "FakeToken.h"

#include <dlfcn.h>

#include <algorithm>

namespace test {

// Handles go up from the highest one in use: with objects 1 and 4 the next is 5. They start at 1
// because TOK_FindObject and TOK_WriteObject use 0 for "no object".
CK_OBJECT_HANDLE FakeToken::Add(Object object) {
    const CK_OBJECT_HANDLE handle = objects.empty() ? 1 : objects.rbegin()->first + 1;
    objects[handle] = std::move(object);
    return handle;
}

FakeToken& FakeToken::Instance() {
    // Made at the first call and kept until the program ends, so what one test leaves in it is
    // there for the next.
    static FakeToken token;
    return token;
}

void* FakeToken::Module() {
    // A null name gives the handle of the program itself. Looking up a TOK_ function through it
    // works only if the program exports its symbols.
    static void* const program = dlopen(nullptr, RTLD_NOW);
    return program;
}

} // namespace test

namespace {

using test::FakeToken;

// The result that the test ordered for this function, CKR_OK without one.
CK_RV Enter(const char* function) {
    FakeToken& token = FakeToken::Instance();
    // Recorded before the answer is looked up, so refused calls are in the list too.
    token.calls.emplace_back(function);
    const auto answer = token.answers.find(function);
    return answer == token.answers.end() ? CKR_OK : answer->second;
}

// A null filter matches everything. Otherwise the raw bytes have to be equal, including their
// number, so an attribute that is empty never matches a filter.
template <typename T>
bool IsAsked(const T* filter, const std::string& value) {
    return filter == nullptr ||
           value == std::string(reinterpret_cast<const char*>(filter), sizeof(T));
}

// Follows C_GetAttributeValue: a null buffer asks for the length only, and a buffer that is too
// short gets no bytes at all, just the mark that the value is unavailable. With a value of 4
// bytes, a buffer of 3 is left alone and one of 10 has its length set to 4.
void Read(const std::string& value, CK_ATTRIBUTE* attribute) {
    if (attribute->pValue != nullptr && attribute->ulValueLen < value.size()) {
        attribute->ulValueLen = CK_UNAVAILABLE_INFORMATION;
        return;
    }
    if (attribute->pValue != nullptr)
        std::copy(value.begin(), value.end(), static_cast<char*>(attribute->pValue));
    attribute->ulValueLen = value.size();
}

CK_RV Init(const char* function, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    FakeToken& token = FakeToken::Instance();
    // CKR_OK is 0, so any ordered error ends the call here, before the state of the last operation
    // is touched.
    if (const CK_RV rv = Enter(function))
        return rv;
    token.mechanism = mechanism->mechanism;
    token.key = key;
    // Without this, the input of the previous operation would stand before that of the new one.
    token.input.clear();
    return CKR_OK;
}

// Takes the input once it can give the output.
CK_RV Process(const char* function, const CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
              CK_ULONG* outputLength) {
    FakeToken& token = FakeToken::Instance();
    if (const CK_RV rv = Enter(function))
        return rv;
    // Compared before the next statement overwrites the caller's buffer size with the needed one.
    const bool isTooSmall = output != nullptr && *outputLength < token.output.size();
    *outputLength = token.output.size();
    // Leaves the input alone, so that a caller who repeats the call with a larger buffer doesn't
    // have the same data recorded twice. With the output "output", a buffer of 4 gives length 6
    // and this error.
    if (isTooSmall)
        return CKR_BUFFER_TOO_SMALL;
    // A question for the length, which also takes no input.
    if (output == nullptr)
        return CKR_OK;
    // TOK_DeriveKey passes a null pointer with length 0, from which no string may be built.
    if (length != 0)
        token.input.append(reinterpret_cast<const char*>(data), length);
    std::copy(token.output.begin(), token.output.end(), output);
    return CKR_OK;
}

// PKCS#11 texts are filled up with blanks and have no terminating zero. "Fake reader" takes 11 of
// the 64 characters of a slot description, and a longer text is cut at the field's size.
template <std::size_t Size>
void SetText(CK_UTF8CHAR (&field)[Size], const std::string& text) {
    std::fill(std::begin(field), std::end(field), ' ');
    std::copy_n(text.begin(), std::min(text.size(), Size), field);
}

} // namespace

CK_RV TOK_GetSlotInfo(CK_SLOT_ID, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    if (const CK_RV rv = Enter("GetSlotInfo"))
        return rv;
    SetText(info->slotDescription, "Fake reader");
    SetText(info->manufacturerID, "Fake maker");
    info->flags = FakeToken::Instance().status.bTokenPresent ? CKF_TOKEN_PRESENT : 0;
    *applicationName = 0;
    return CKR_OK;
}

// Sets just the serial number and the flags; the other fields stay as the caller passed them.
CK_RV TOK_GetTokenInfo(CK_SLOT_ID, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    if (const CK_RV rv = Enter("GetTokenInfo"))
        return rv;
    SetText(info->serialNumber, FakeToken::Instance().serialNumber);
    info->flags = FakeToken::Instance().tokenFlags;
    *extraName = 0;
    return CKR_OK;
}

// Gives the status even when an error is ordered.
CK_RV TOK_GetDeviceStatus(CK_SLOT_ID, DEVICE_STATUS* status) {
    const CK_RV rv = Enter("GetDeviceStatus");
    DEVICE_STATUS& current = FakeToken::Instance().status;
    *status = current;
    // An event and a refreshed cache are reported once: the caller has its copy by now, and the
    // next call sees neither until the test sets them again.
    current.LastEvent = 0;
    current.bCacheRefreshed = CK_FALSE;
    return rv;
}

CK_RV TOK_GetDeviceError(CK_SLOT_ID, CK_ULONG* error) {
    *error = 0;
    return Enter("GetDeviceError");
}

CK_RV TOK_GetMechanismList(CK_SLOT_ID, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    if (const CK_RV rv = Enter("GetMechanismList"))
        return rv;
    *count = 0;
    for (const auto& [type, info] : FakeToken::Instance().mechanisms) {
        // A null list only counts the mechanisms.
        if (list != nullptr)
            list[*count] = type;
        ++*count;
    }
    return CKR_OK;
}

CK_RV TOK_GetMechanismInfo(CK_SLOT_ID, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    if (const CK_RV rv = Enter("GetMechanismInfo"))
        return rv;
    const auto& mechanisms = FakeToken::Instance().mechanisms;
    const auto found = mechanisms.find(type);
    if (found == mechanisms.end())
        return CKR_MECHANISM_INVALID;
    *info = found->second;
    return CKR_OK;
}

CK_RV TOK_InitToken(CK_SLOT_ID, CK_UTF8CHAR*, CK_ULONG, CK_UTF8CHAR*) {
    return Enter("InitToken");
}

// The PIN isn't compared; a test that wants a wrong one orders the error for "Login". A
// context-specific login succeeds without changing the login state, while the security officer's
// sets it like the user's.
CK_RV TOK_Login(CK_SLOT_ID, CK_USER_TYPE user, CK_UTF8CHAR*, CK_ULONG) {
    const CK_RV rv = Enter("Login");
    if (rv == CKR_OK && user != CKU_CONTEXT_SPECIFIC)
        FakeToken::Instance().status.bUserLogged = CK_TRUE;
    return rv;
}

CK_RV TOK_Logout(CK_SLOT_ID) {
    // Comes before Enter, so the user is logged out even if the test orders an error.
    FakeToken::Instance().status.bUserLogged = CK_FALSE;
    return Enter("Logout");
}

CK_RV TOK_InitPIN(CK_SLOT_ID, CK_UTF8CHAR*, CK_ULONG) {
    return Enter("InitPIN");
}

CK_RV TOK_SetPIN(CK_SLOT_ID, CK_USER_TYPE user, CK_UTF8CHAR*, CK_ULONG, CK_UTF8CHAR*, CK_ULONG) {
    // Two names, so that a test can tell the security officer's change from the user's and order a
    // result for either.
    return Enter(user == CKU_SO ? "SetPIN(SO)" : "SetPIN");
}

CK_RV TOK_FindObject(CK_SLOT_ID, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate) {
    *handle = 0;
    if (const CK_RV rv = Enter("FindObject"))
        return rv;
    FakeToken& token = FakeToken::Instance();
    // Gives one object per call and handle 0, with CKR_OK, when no more match. If 1 and 3 of three
    // objects match, successive calls give 1, 3 and 0.
    for (auto& [candidate, object] : token.objects) {
        // The insertion must stay last: it marks the object as handed out, and it may do so only
        // when both filters match. It gives false for an object that was handed out before, which
        // is then passed over.
        if (IsAsked(objectClass, object[CKA_CLASS]) && IsAsked(isPrivate, object[CKA_PRIVATE]) &&
            token.handedOut.insert(candidate).second) {
            *handle = candidate;
            break;
        }
    }
    return CKR_OK;
}

CK_RV TOK_ReadObject(CK_SLOT_ID, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes, CK_ULONG* count,
                     CK_ULONG maxCount) {
    if (const CK_RV rv = Enter("ReadObject"))
        return rv;
    FakeToken& token = FakeToken::Instance();
    if (token.objects.count(handle) == 0)
        return CKR_OBJECT_HANDLE_INVALID;
    const FakeToken::Object& object = token.objects[handle];
    // A count of 0 asks which attributes there are, and gives types and lengths without values.
    // Any other count asks for the values of the types that the caller has filled in.
    if (*count == 0) {
        for (const auto& [type, value] : object) {
            // A list that is full ends quietly with the attributes that fit.
            if (*count == maxCount)
                break;
            attributes[*count].type = type;
            attributes[*count].ulValueLen = token.large.count(type) != 0 ? 0 : value.size();
            // Comes after the length is set, so an attribute that is both large and unreadable is
            // listed as unreadable.
            if (token.unreadable.count({handle, type}) != 0)
                attributes[*count].ulValueLen = CK_UNAVAILABLE_INFORMATION;
            ++*count;
        }
        return CKR_OK;
    }
    for (CK_ULONG i = 0; i < *count; ++i) {
        const auto value = object.find(attributes[i].type);
        const bool isRefused = token.unreadable.count({handle, attributes[i].type}) != 0;
        // A refused attribute fails the call only when it is asked for alone. Among others it is
        // just marked, and the rest are still read.
        if (isRefused && *count == 1)
            return CKR_FUNCTION_FAILED;
        if (value == object.end() || isRefused)
            attributes[i].ulValueLen = CK_UNAVAILABLE_INFORMATION;
        else
            Read(value->second, &attributes[i]);
    }
    return CKR_OK;
}

CK_RV TOK_WriteObject(CK_SLOT_ID, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count) {
    const CK_RV rv = Enter("WriteObject");
    if (rv != CKR_OK && rv != CKR_DEVICE_MEMORY) // a full card leaves half an object behind
        return rv;
    FakeToken& token = FakeToken::Instance();
    // Handle 0 asks for a new object, whose handle goes back to the caller. With another handle,
    // attributes of the same type are replaced and the rest stay.
    if (*handle == 0)
        *handle = token.Add({});
    for (CK_ULONG i = 0; i < count; ++i)
        token.objects[*handle][attributes[i].type] =
            std::string(static_cast<const char*>(attributes[i].pValue), attributes[i].ulValueLen);
    return rv;
}

CK_RV TOK_DestroyObject(CK_SLOT_ID, CK_OBJECT_HANDLE handle) {
    if (const CK_RV rv = Enter("DestroyObject"))
        return rv;
    // The number of erased objects is 0 when the handle was unknown.
    return FakeToken::Instance().objects.erase(handle) == 0 ? CKR_OBJECT_HANDLE_INVALID : CKR_OK;
}

CK_RV TOK_SignInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                   CK_ULONG) {
    return Init("SignInit", mechanism, key);
}

CK_RV TOK_Sign(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength) {
    return Process("Sign", data, length, signature, signatureLength);
}

CK_RV TOK_SignRecoverInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                          CK_ULONG) {
    return Init("SignRecoverInit", mechanism, key);
}

CK_RV TOK_SignRecover(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                      CK_ULONG* signatureLength) {
    return Process("SignRecover", data, length, signature, signatureLength);
}

CK_RV TOK_VerifyInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                     CK_ULONG) {
    return Init("VerifyInit", mechanism, key);
}

CK_RV TOK_Verify(CK_SLOT_ID, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG) {
    // Looks at neither data nor signature: the verdict is what the test ordered, and CKR_OK
    // otherwise.
    return Enter("Verify");
}

CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                            CK_ATTRIBUTE*, CK_ULONG) {
    return Init("VerifyRecoverInit", mechanism, key);
}

CK_RV TOK_VerifyRecover(CK_SLOT_ID, CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                        CK_ULONG* dataLength) {
    return Process("VerifyRecover", signature, length, data, dataLength);
}

CK_RV TOK_EncryptInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                      CK_ULONG) {
    return Init("EncryptInit", mechanism, key);
}

CK_RV TOK_Encrypt(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast) {
    // The last part has a name of its own, so the record shows where an operation ended. An answer
    // ordered for "Encrypt" doesn't apply to "Encrypt(last)".
    return Process(isLast ? "Encrypt(last)" : "Encrypt", data, length, output, outputLength);
}

CK_RV TOK_DecryptInit(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key, CK_ATTRIBUTE*,
                      CK_ULONG) {
    return Init("DecryptInit", mechanism, key);
}

CK_RV TOK_Decrypt(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast) {
    return Process(isLast ? "Decrypt(last)" : "Decrypt", data, length, output, outputLength);
}

CK_RV TOK_DigestInit(CK_SLOT_ID, CK_MECHANISM* mechanism) {
    // A digest has no key, so the one of an earlier operation is replaced by 0.
    return Init("DigestInit", mechanism, 0);
}

CK_RV TOK_Digest(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length, CK_BYTE* digest,
                 CK_ULONG* digestLength) {
    return Process("Digest", data, length, digest, digestLength);
}

CK_RV TOK_GenerateKey(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Init("GenerateKey", mechanism, key);
}

CK_RV TOK_GenerateKeyPair(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE,
                          CK_OBJECT_HANDLE privateKey) {
    // Of the two handles only the private key's is kept.
    return Init("GenerateKeyPair", mechanism, privateKey);
}

CK_RV TOK_DeriveKey(CK_SLOT_ID, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey, CK_BYTE* value,
                    CK_ULONG* length) {
    // Does both halves in one call, so a derivation that gets through stands twice in the record.
    // An ordered error stops it at the first half.
    const CK_RV rv = Init("DeriveKey", mechanism, baseKey);
    return rv != CKR_OK ? rv : Process("DeriveKey", nullptr, 0, value, length);
}

CK_RV TOK_SeedRandom(CK_SLOT_ID, CK_BYTE*, CK_ULONG) {
    return Enter("SeedRandom");
}

CK_RV TOK_GenerateRandom(CK_SLOT_ID, CK_BYTE* data, CK_ULONG length) {
    // Fills the buffer before the answer is looked up, so the bytes are there even with an ordered
    // error.
    std::fill_n(data, length, CK_BYTE{0x42});
    return Enter("GenerateRandom");
}
