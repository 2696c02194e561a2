// A card and the objects on it. Its keys and PINs lie open in a file: it protects nothing.
#pragma once

#include <p11-kit/pkcs11.h>

#include <map>
#include <string>
#include <string_view>

namespace testtoken {

// Thrown for a function of the module to answer.
struct Failure {
    CK_RV rv;
};

inline void Require(bool condition, CK_RV rv) {
    if (!condition)
        throw Failure{rv};
}

// Of a caller's memory. CKR_ARGUMENTS_BAD when it is null but not empty.
inline std::string CopyOf(const void* data, CK_ULONG length) {
    Require(data != nullptr || length == 0, CKR_ARGUMENTS_BAD);
    return std::string(static_cast<const char*>(data), length);
}

struct Object {
    std::map<CK_ATTRIBUTE_TYPE, std::string> attributes;

    // An attribute that is missing or of another kind is empty, 0 or false.
    std::string_view Get(CK_ATTRIBUTE_TYPE type) const;
    CK_ULONG Number(CK_ATTRIBUTE_TYPE type) const;
    bool IsTrue(CK_ATTRIBUTE_TYPE type) const;

    void SetNumber(CK_ATTRIBUTE_TYPE type, CK_ULONG number);
    void SetFlag(CK_ATTRIBUTE_TYPE type, bool isTrue);

    // Whether the attribute must not leave the card.
    bool IsSecret(CK_ATTRIBUTE_TYPE type) const;

    // Adds what the maker of a new object left out. Throws a Failure for an object that a card
    // can't hold, or whose parts make no sense.
    void Complete();

    template <typename Archive>
    void Exchange(Archive& archive) {
        archive(attributes);
    }
};

struct Pin {
    static constexpr int kMaxTries = 3;
    static constexpr std::size_t kMinLength = 4;
    static constexpr std::size_t kMaxLength = 16;

    std::string value; // empty until it is initialised
    int triesLeft = kMaxTries;

    // Counts wrong ones.
    CK_RV Verify(const std::string& given);

    // CKR_PIN_LEN_RANGE is thrown.
    void Set(const std::string& newValue);

    template <typename Archive>
    void Exchange(Archive& archive) {
        archive(value, triesLeft);
    }
};

struct Card {
    std::string label;
    Pin userPin;
    Pin soPin;
    std::string parameter;
    std::map<CK_OBJECT_HANDLE, Object> objects;
    CK_OBJECT_HANDLE lastHandle = 0; // none is ever used again
    unsigned objectChanges = 0;

    // The path among the module's files.
    static std::string File(const std::string& serialNumber) { return "cards/" + serialNumber; }

    // With the keys and certificates that a TestModule promises.
    static Card New();

    CK_OBJECT_HANDLE Add(Object object);

    template <typename Archive>
    void Exchange(Archive& archive) {
        archive(label, userPin, soPin, parameter, objects, lastHandle, objectChanges);
    }
};

} // namespace testtoken
