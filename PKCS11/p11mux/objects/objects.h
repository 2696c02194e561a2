// The attributes of PKCS#11 objects: one class for every kind of object, each with its rules for
// what an application may give, read, change and find.
//
// An object keeps copies of all values and wipes them when they go. The operations take attribute
// arrays, which may be null only when they are empty. Memory exhaustion is thrown as std::bad_alloc
// or std::length_error; the attribute at hand then keeps its value. An object takes one thread at a
// time.
#pragma once

#include "CryptoTools/SecretBytes.h"
#include "TokenModule/extensions.h"

#include <p11-kit/pkcs11.h>

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace attribute {
struct Table;
}

// What all objects have in common.
class CP11Object {
public:
    // Why attributes are set.
    static constexpr CK_BYTE kStore = 0;    // they come from a token or from the library itself
    static constexpr CK_BYTE kCreate = 1;   // C_CreateObject
    static constexpr CK_BYTE kGenerate = 2; // a key is generated
    static constexpr CK_BYTE kDerive = 4;   // C_DeriveKey
    static constexpr CK_BYTE kUnwrap = 8;   // C_UnwrapKey

    // Reads a secret key's value for the library's own use, whatever its sensitivity.
    static constexpr CK_ULONG kInternalRead = 1;

    struct Value {
        CK_ATTRIBUTE_TYPE type;
        crypto::SecretVector bytes;
    };
    using Values = std::vector<Value>;

    virtual ~CP11Object() = default;

    // Stores the attributes in order until one is refused; those before it stay. Any mode but
    // kStore then applies the rules for new objects; an object that they refuse is of no further
    // use. CKR_ATTRIBUTE_TYPE_INVALID: this object takes no such attribute.
    CK_RV SetObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count, CK_BYTE mode);

    // C_SetAttributeValue. Attributes before a refused one stay changed.
    CK_RV UpdateObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count);

    // C_GetAttributeValue: answers every attribute and returns the first failure. An attribute that
    // failed has the length CK_UNAVAILABLE_INFORMATION. Flags are 0 or kInternalRead.
    CK_RV GetObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG flags) const;

    // CKR_OK when the object has all these values, given or by default. Otherwise
    // CKR_ATTRIBUTE_VALUE_INVALID, and index, unless null, receives the position of the first
    // attribute that differs.
    CK_RV MatchObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                CK_ULONG* index) const;

    // For a private key that a token has taken, which never gives its secret numbers out again.
    void ForgetSecrets();

    // Whether a boolean attribute isn't CK_FALSE; its default counts when no single byte is stored.
    bool IsTrue(CK_ATTRIBUTE_TYPE type) const;

    // All stored values, to take back a change later.
    const Values& GetValues() const { return m_values; }
    void SetValues(Values values) { m_values = std::move(values); }

protected:
    // The rules of the class, which lead on to those of its base.
    virtual const attribute::Table& Rules() const;

    // CKR_OK when an attribute of this type may be stored now.
    virtual CK_RV CheckType(CK_ATTRIBUTE_TYPE type) const;

    // Checks a new object whose attributes are stored and adds those that follow from them. Every
    // class ends with the step of its base.
    virtual CK_RV CompleteNewObject(CK_BYTE mode);

    // Whether an application may not read the secret attributes.
    virtual bool WithholdsSecrets() const { return false; }

    const Value* Find(CK_ATTRIBUTE_TYPE type) const; // null when the attribute was never given
    bool HasAll(std::initializer_list<CK_ATTRIBUTE_TYPE> types) const;
    bool HasAny(std::initializer_list<CK_ATTRIBUTE_TYPE> types) const;

    // The stored bytes or the default; nothing for an attribute that has neither.
    std::optional<std::string_view> Get(CK_ATTRIBUTE_TYPE type) const;

    // A stored CK_ULONG; nothing when the value has another length.
    std::optional<CK_ULONG> GetNumber(CK_ATTRIBUTE_TYPE type) const;

    // C_GetAttributeValue for one attribute, but for the length after a failure.
    CK_RV Read(CK_ATTRIBUTE& wanted, CK_ULONG flags) const;

    // Stores the value as it is.
    void Put(CK_ATTRIBUTE_TYPE type, crypto::SecretVector bytes);

    // How many values are of types without a rule, either vendor-defined or not.
    std::size_t CountOthers(bool vendorDefined) const;

private:
    std::optional<std::string_view> Default(CK_ATTRIBUTE_TYPE type) const;
    CK_RV Store(const CK_ATTRIBUTE& given);
    CK_RV Set(const CK_ATTRIBUTE& given, CK_BYTE mode);
    CK_RV Update(const CK_ATTRIBUTE& given);
    bool Matches(const CK_ATTRIBUTE& wanted) const;

    Values m_values;
};

class CP11Data : public CP11Object {
protected:
    const attribute::Table& Rules() const override;
};

class CP11X509Certificate : public CP11Object {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
};

// Takes attributes of any type.
class CP11Vendor : public CP11Object {
protected:
    CK_RV CheckType(CK_ATTRIBUTE_TYPE type) const override;
};

class CP11Key : public CP11Object {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;

    // CK_UNAVAILABLE_INFORMATION when it isn't known.
    CK_KEY_TYPE KeyType() const;
};

// Its value is encrypted in memory.
class CP11SecretKey : public CP11Key {
public:
    // The length in bytes of all keys of a type; 0 when it varies or the type is unknown.
    static CK_ULONG KeySize(CK_KEY_TYPE type);

    static bool ValidKeySize(CK_KEY_TYPE type, CK_ULONG length);

protected:
    const attribute::Table& Rules() const override;
    CK_RV CheckType(CK_ATTRIBUTE_TYPE type) const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
    bool WithholdsSecrets() const override;

private:
    CK_RV CheckNewLength(CK_BYTE mode) const;
    CK_RV CompleteNewValue(CK_BYTE mode);
};

class CP11PublicKey : public CP11Key {
protected:
    const attribute::Table& Rules() const override;
};

class CP11RsaPublicKey : public CP11PublicKey {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
};

class CP11EcPublicKey : public CP11PublicKey {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
};

class CP11PrivateKey : public CP11Key {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
    bool WithholdsSecrets() const override;
};

class CP11RsaPrivateKey : public CP11PrivateKey {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
};

class CP11EcPrivateKey : public CP11PrivateKey {
protected:
    const attribute::Table& Rules() const override;
    CK_RV CompleteNewObject(CK_BYTE mode) override;
};
