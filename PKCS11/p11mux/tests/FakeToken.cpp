#include "FakeToken.h"

#include <dlfcn.h>

#include <algorithm>

namespace test {

CK_OBJECT_HANDLE FakeToken::Add(Object object) {
    const CK_OBJECT_HANDLE handle = objects.empty() ? 1 : objects.rbegin()->first + 1;
    objects[handle] = std::move(object);
    return handle;
}

FakeToken& FakeToken::Instance() {
    static FakeToken token;
    return token;
}

void* FakeToken::Module() {
    static void* const program = dlopen(nullptr, RTLD_NOW);
    return program;
}

} // namespace test

namespace {

using test::FakeToken;

// The result that the test ordered for this function, CKR_OK without one.
CK_RV Enter(const char* function) {
    FakeToken& token = FakeToken::Instance();
    token.calls.emplace_back(function);
    const auto answer = token.answers.find(function);
    return answer == token.answers.end() ? CKR_OK : answer->second;
}

template <typename T>
bool IsAsked(const T* filter, const std::string& value) {
    return filter == nullptr ||
           value == std::string(reinterpret_cast<const char*>(filter), sizeof(T));
}

void Read(const std::string& value, CK_ATTRIBUTE* attribute) {
    if (attribute->pValue != nullptr && attribute->ulValueLen < value.size()) {
        attribute->ulValueLen = CK_UNAVAILABLE_INFORMATION;
        return;
    }
    if (attribute->pValue != nullptr)
        std::copy(value.begin(), value.end(), static_cast<char*>(attribute->pValue));
    attribute->ulValueLen = value.size();
}

} // namespace

CK_RV TOK_FindObject(CK_SLOT_ID, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate) {
    *handle = 0;
    if (const CK_RV rv = Enter("FindObject"))
        return rv;
    FakeToken& token = FakeToken::Instance();
    for (auto& [candidate, object] : token.objects) {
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
    if (*count == 0) {
        for (const auto& [type, value] : object) {
            if (*count == maxCount)
                break;
            attributes[*count].type = type;
            attributes[(*count)++].ulValueLen = token.large.count(type) != 0 ? 0 : value.size();
        }
        return CKR_OK;
    }
    for (CK_ULONG i = 0; i < *count; ++i) {
        const auto value = object.find(attributes[i].type);
        if (value == object.end())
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
    return FakeToken::Instance().objects.erase(handle) == 0 ? CKR_OBJECT_HANDLE_INVALID : CKR_OK;
}
