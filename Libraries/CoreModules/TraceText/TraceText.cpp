/*
 * Turns the structures, templates and values of PKCS #11 calls into text for a log. Types and
 * attributes get their names from the trace tables, and the attribute's kind in those tables also
 * decides how its value is formatted. In a template each known attribute that has a value first
 * passes is_secret, which looks at the whole template, and only what may be shown reaches
 * DescribeValue. Lists, templates and single values are bounded by kLongestText. The functions
 * keep no state between calls, and a null structure gives empty text or "NULL_PTR".
 */
#include "TraceText/TraceText.h"

#include "CryptoTools/openssl_support.h"
#include "Platform/format_text.h"
#include "Platform/hex.h"
#include "Platform/log_output.h"
#include "TraceText/names.h"

#include <openssl/x509.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <optional>

namespace {

using VC::FormatText;

// Longer texts would flood the log.
constexpr std::size_t kLongestText = 6999;

// FlagNames writes the names in the order of these entries, whatever the order of the bits.
constexpr trace::Name kSlotFlags[] = {
    {NAME(CKF_TOKEN_PRESENT)},
    {NAME(CKF_REMOVABLE_DEVICE)},
    {NAME(CKF_HW_SLOT)},
};

constexpr trace::Name kTokenFlags[] = {
    {NAME(CKF_RNG)},
    {NAME(CKF_WRITE_PROTECTED)},
    {NAME(CKF_LOGIN_REQUIRED)},
    {NAME(CKF_USER_PIN_INITIALIZED)},
    {NAME(CKF_TOKEN_INITIALIZED)},
    {NAME(CKF_USER_PIN_FINAL_TRY)},
    {NAME(CKF_USER_PIN_LOCKED)},
    {NAME(CKF_SO_PIN_FINAL_TRY)},
    {NAME(CKF_SO_PIN_LOCKED)},
    {NAME(CKF_RESTORE_KEY_NOT_NEEDED)},
    {NAME(CKF_CLOCK_ON_TOKEN)},
    {NAME(CKF_PROTECTED_AUTHENTICATION_PATH)},
    {NAME(CKF_DUAL_CRYPTO_OPERATIONS)},
};

constexpr trace::Name kMechanismFlags[] = {
    {NAME(CKF_HW)},
    {NAME(CKF_ENCRYPT)},
    {NAME(CKF_DECRYPT)},
    {NAME(CKF_DIGEST)},
    {NAME(CKF_SIGN)},
    {NAME(CKF_SIGN_RECOVER)},
    {NAME(CKF_VERIFY)},
    {NAME(CKF_VERIFY_RECOVER)},
    {NAME(CKF_GENERATE)},
    {NAME(CKF_GENERATE_KEY_PAIR)},
    {NAME(CKF_WRAP)},
    {NAME(CKF_UNWRAP)},
    {NAME(CKF_DERIVE)},
    {NAME(CKF_EXTENSION)},
    {NAME(CKF_EC_F_P)},
    {1UL << 21, "CKF_EC_F_2M"}, // p11-kit lacks these two
    {1UL << 22, "CKF_EC_ECPARAMETERS"},
    {NAME(CKF_EC_NAMEDCURVE)},
    {NAME(CKF_EC_UNCOMPRESS)},
    {NAME(CKF_EC_COMPRESS)},
};

constexpr trace::Name kSessionFlags[] = {{NAME(CKF_RW_SESSION)}, {NAME(CKF_SERIAL_SESSION)}};

// Bits without an entry in the table leave no trace in the text, and flags without any known bit
// give an empty one. With kSlotFlags, 5 becomes "CKF_TOKEN_PRESENT + CKF_HW_SLOT".
template <std::size_t size>
std::string FlagNames(const trace::Name (&names)[size], CK_FLAGS flags) {
    std::string text;
    for (const trace::Name& flag : names) {
        if ((flags & flag.value) != 0)
            text.append(text.empty() ? "" : " + ").append(flag.name);
    }
    return text;
}

// Empty when the digits need more than the room.
std::string Hex(const void* data, std::size_t length, std::size_t room = kLongestText) {
    // Two digits a byte: with the default room, 3499 bytes still fit. Longer data is left out as a
    // whole and not cut, so that no part passes for the full value.
    return length > room / 2 ? "" : VC::HexText(static_cast<const unsigned char*>(data), length);
}

// Joins the descriptions with commas. The loop ends once the limit is reached, so a huge count
// costs no more than the text that is kept; the last entry may overshoot and is then cut in the
// middle.
template <typename Describe>
std::string List(const CK_ULONG* values, CK_ULONG count, Describe describe) {
    std::string text;
    // A count of CK_UNAVAILABLE_INFORMATION is the largest CK_ULONG and not a number of elements,
    // so the array must not be read by it.
    if (values == nullptr || count == CK_UNAVAILABLE_INFORMATION)
        return text;
    for (CK_ULONG i = 0; i < count && text.size() < kLongestText; ++i)
        text.append(i == 0 ? "" : ", ").append(describe(values[i]));
    return text.substr(0, kLongestText);
}

std::string DescribeMechanism(CK_MECHANISM_TYPE type) {
    const char* const name = trace::MechanismName(type);
    return name != nullptr ? name : FormatText("UNKNOWN MECHANISM (0x%08lX)", type);
}

// To be asked before pValue is read. A program that only wants to know the size passes a null
// pointer, and a module reports an attribute that it can't give with CK_UNAVAILABLE_INFORMATION as
// the length.
bool HasValue(const CK_ATTRIBUTE& attribute) {
    return attribute.pValue != nullptr && attribute.ulValueLen != 0 &&
           attribute.ulValueLen != CK_UNAVAILABLE_INFORMATION;
}

// The value need not be aligned. Nothing when it has another size.
template <typename T>
std::optional<T> Read(const CK_ATTRIBUTE& attribute) {
    T value;
    if (!HasValue(attribute) || attribute.ulValueLen != sizeof value)
        return std::nullopt;
    // Copied, because a cast pointer would need the alignment of T.
    std::memcpy(&value, attribute.pValue, sizeof value);
    return value;
}

// The value of the first attribute of this type; later duplicates are not looked at. One that is
// absent, empty or of the wrong size gives nothing, and the callers choose by value_or what that
// means.
template <typename T>
std::optional<T> ReadFrom(const CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ATTRIBUTE_TYPE type) {
    const CK_ATTRIBUTE* const end = attributes + count;
    const CK_ATTRIBUTE* const found = std::find_if(
        attributes, end, [&](const CK_ATTRIBUTE& attribute) { return attribute.type == type; });
    return found == end ? std::nullopt : Read<T>(*found);
}

// False also when something follows the certificate: that could be a key.
bool IsCertificate(const CK_ATTRIBUTE& attribute) {
    // d2i_X509 takes a signed long, so a greater length can't be passed on. Without OpenSSL
    // nothing counts as a certificate, and is_secret then hides a value whose class is unknown.
    if (!HasValue(attribute) || attribute.ulValueLen > LONG_MAX || !crypto::OpenSslAvailable())
        return false;
    // Bytes that aren't a certificate make d2i_X509 add to the thread's OpenSSL error queue, which
    // the host program may be using too.
    const crypto::ErrorQueueGuard guard;
    const auto* const begin = static_cast<const unsigned char*>(attribute.pValue);
    // d2i_X509 moves this pointer behind what it has parsed. The comparison below needs the
    // untouched begin: 800 bytes with a certificate of 790 are refused.
    const unsigned char* end = begin;
    const std::unique_ptr<X509, crypto::ReleaseWith<X509_free>> certificate(
        d2i_X509(nullptr, &end, static_cast<long>(attribute.ulValueLen)));
    return certificate != nullptr && end == begin + attribute.ulValueLen;
}

// Names the constants of three kinds and prints other kinds as plain numbers. An object class
// without a name, say 0x80000001, becomes "UNKNOWN OBJECT CLASS - 0x80000001".
std::string DescribeNumber(trace::Kind kind, CK_ULONG number) {
    const char* name = nullptr;
    const char* meaning = "";
    switch (kind) {
    case trace::Kind::ObjectClass:
        name = trace::ObjectClassName(number);
        meaning = "OBJECT CLASS";
        break;
    case trace::Kind::KeyType:
        name = trace::KeyTypeName(number);
        meaning = "KEY TYPE";
        break;
    case trace::Kind::CertificateType:
        name = number == CKC_X_509 ? "CKC_X_509" : nullptr;
        meaning = "CERTIFICATE TYPE";
        break;
    default:
        return FormatText("%ld", number);
    }
    return name != nullptr ? name : FormatText("UNKNOWN %s - 0x%08lX", meaning, number);
}

// The fields of CK_DATE are characters without terminators, hence the precisions in the format.
// Year "2024", month "01" and day "31" give "31012024".
std::string DescribeDate(const CK_ATTRIBUTE& attribute) {
    const auto date = Read<CK_DATE>(attribute);
    return date ? FormatText("%.2s%.2s%.4s", date->day, date->month, date->year) : "NULL_PTR";
}

// Formats without asking whether the value is secret, so that has to be settled before the call.
// The order of the checks matters: from the second one on, pValue can be read for at least one
// byte.
std::string DescribeValue(trace::Kind kind, const CK_ATTRIBUTE& attribute) {
    if (!HasValue(attribute))
        return "NULL_PTR";
    if (kind == trace::Kind::Date)
        return DescribeDate(attribute);
    const auto* const text = static_cast<const char*>(attribute.pValue);
    // Only the first byte counts, whatever the length says.
    if (kind == trace::Kind::Boolean)
        return *text != 0 ? "TRUE" : "FALSE";
    if (kind == trace::Kind::Text) {
        if (attribute.ulValueLen > kLongestText)
            return "NULL_PTR";
        return TraceText::get_text(text, attribute.ulValueLen);
    }
    const auto number = Read<CK_ULONG>(attribute);
    // A numeric kind whose length isn't that of a CK_ULONG can't be read as a number and is shown
    // as digits. Bytes stay digits even when they happen to have that length.
    if (kind == trace::Kind::Bytes || !number)
        return Hex(text, attribute.ulValueLen);
    return DescribeNumber(kind, *number);
}

// PKCS #11 pads these fields with blanks and doesn't terminate them, so the limit comes from the
// type of the array. A pointer wouldn't compile here.
template <std::size_t size>
std::string FieldText(const CK_UTF8CHAR (&field)[size]) {
    return TraceText::get_text(field, size);
}

// Numbers, booleans and dates don't count as content, nor do attributes that the table lacks.
bool IsContent(CK_ATTRIBUTE_TYPE type) {
    const trace::Attribute* const known = trace::FindAttribute(type);
    return known != nullptr &&
           (known->kind == trace::Kind::Text || known->kind == trace::Kind::Bytes);
}

// Cards tell everybody how their keys are called.
bool IsPrivateContent(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    // Without a class the template counts as data, so that CKA_PRIVATE alone is enough to hide its
    // contents. Without CKA_PRIVATE it counts as public here; is_secret decides the other way for
    // the CKA_VALUE of a data object.
    const CK_OBJECT_CLASS objectClass =
        ReadFrom<CK_OBJECT_CLASS>(attributes, count, CKA_CLASS).value_or(CKO_DATA);
    return (objectClass == CKO_DATA || objectClass == CKO_CERTIFICATE) &&
           ReadFrom<CK_BBOOL>(attributes, count, CKA_PRIVATE).value_or(CK_FALSE) != CK_FALSE;
}

} // namespace

// Judges one attribute by its neighbours, wherever they stand in the template, so callers must
// pass the whole array and an index below count. It looks at types and not at whether there is a
// value; get_template checks that itself.
bool TraceText::is_secret(const CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG index) {
    if (IsContent(attributes[index].type) && IsPrivateContent(attributes, count))
        return true;
    // The private parts of an RSA key are secret by their type alone, even if the class is missing
    // or says something else. Of the other types only CKA_VALUE needs a closer look, as it holds a
    // key in one object and a public certificate in another.
    switch (attributes[index].type) {
    case CKA_PRIVATE_EXPONENT:
    case CKA_PRIME_1:
    case CKA_PRIME_2:
    case CKA_EXPONENT_1:
    case CKA_EXPONENT_2:
    case CKA_COEFFICIENT:
        return true;
    case CKA_VALUE:
        break;
    default:
        return false;
    }
    // A template needn't name its class, for example when a program asks for CKA_VALUE alone. Then
    // only a value that is one complete certificate may be shown.
    const auto objectClass = ReadFrom<CK_OBJECT_CLASS>(attributes, count, CKA_CLASS);
    if (!objectClass)
        return !IsCertificate(attributes[index]);
    // A data object that doesn't say whether it is private is taken for private: its value is
    // hidden, though its label is shown.
    if (*objectClass == CKO_DATA)
        return ReadFrom<CK_BBOOL>(attributes, count, CKA_PRIVATE).value_or(CK_TRUE) != CK_FALSE;
    // Secret keys, private keys and classes unknown here all end up as secret.
    return *objectClass != CKO_CERTIFICATE && *objectClass != CKO_PUBLIC_KEY;
}

std::string TraceText::get_info(const CK_INFO* info) {
    if (info == nullptr)
        return {};
    // The texts behind c_str() are temporaries that last until the end of this statement, so they
    // must not be stored in pointers beforehand. Version 2.20 appears as "02.20".
    return FormatText("   {\n"
                      "      cryptokiVersion    =  %02d.%02d\n"
                      "      manufacturedID     = '%s'\n"
                      "      flags              =  %ld\n"
                      "      libraryDescription = '%s'\n"
                      "      libraryVersion     =  %02d.%02d\n"
                      "   }",
                      info->cryptokiVersion.major, info->cryptokiVersion.minor,
                      FieldText(info->manufacturerID).c_str(), info->flags,
                      FieldText(info->libraryDescription).c_str(), info->libraryVersion.major,
                      info->libraryVersion.minor);
}

std::string TraceText::get_slot_info(const CK_SLOT_INFO* info) {
    if (info == nullptr)
        return {};
    return FormatText(
        "   {\n"
        "      slotDescription = '%s'\n"
        "      manufacturedID  = '%s'\n"
        "      flags           =  %s\n"
        "      hardwareVersion =  %02d.%02d\n"
        "      firmwareVersion =  %02d.%02d\n"
        "   }",
        FieldText(info->slotDescription).c_str(), FieldText(info->manufacturerID).c_str(),
        FlagNames(kSlotFlags, info->flags).c_str(), info->hardwareVersion.major,
        info->hardwareVersion.minor, info->firmwareVersion.major, info->firmwareVersion.minor);
}

std::string TraceText::get_token_info(const CK_TOKEN_INFO* info) {
    if (info == nullptr)
        return {};
    return FormatText(
        "   {\n"
        "      label                = '%s'\n"
        "      manufacturedID       = '%s'\n"
        "      model                = '%s'\n"
        "      serialNumber         = '%s'\n"
        "      flags                =  %s\n"
        "      ulMaxSessionCount    =  %ld\n"
        "      ulSessionCount       =  %ld\n"
        "      ulMaxRwSessionCount  =  %ld\n"
        "      ulRwSessionCount     =  %ld\n"
        "      ulMaxPinLen          =  %ld\n"
        "      ulMinPinLen          =  %ld\n"
        "      ulTotalPublicMemory  =  %ld\n"
        "      ulFreePublicMemory   =  %ld\n"
        "      ulTotalPrivateMemory =  %ld\n"
        "      ulFreePrivateMemory  =  %ld\n"
        "      hardwareVersion      =  %02d.%02d\n"
        "      firmwareVersion      =  %02d.%02d\n"
        "      utcTime              = '%s'\n"
        "   }",
        FieldText(info->label).c_str(), FieldText(info->manufacturerID).c_str(),
        FieldText(info->model).c_str(), FieldText(info->serialNumber).c_str(),
        FlagNames(kTokenFlags, info->flags).c_str(), info->ulMaxSessionCount, info->ulSessionCount,
        info->ulMaxRwSessionCount, info->ulRwSessionCount, info->ulMaxPinLen, info->ulMinPinLen,
        info->ulTotalPublicMemory, info->ulFreePublicMemory, info->ulTotalPrivateMemory,
        info->ulFreePrivateMemory, info->hardwareVersion.major, info->hardwareVersion.minor,
        info->firmwareVersion.major, info->firmwareVersion.minor, FieldText(info->utcTime).c_str());
}

std::string TraceText::get_mechanism_info(const CK_MECHANISM_INFO* info) {
    if (info == nullptr)
        return {};
    return FormatText("   {\n"
                      "      ulMinKeySize = %ld\n"
                      "      ulMaxKeySize = %ld\n"
                      "      flags        = %s\n"
                      "   }",
                      info->ulMinKeySize, info->ulMaxKeySize,
                      FlagNames(kMechanismFlags, info->flags).c_str());
}

std::string TraceText::get_session_info(const CK_SESSION_INFO* info) {
    // Indexed by the state itself, so the order has to stay that of the CKS constants: 2 is
    // CKS_RW_PUBLIC_SESSION. Values from 5 on are caught by the size check below.
    constexpr const char* states[] = {"CKS_RO_PUBLIC_SESSION", "CKS_RO_USER_FUNCTIONS",
                                      "CKS_RW_PUBLIC_SESSION", "CKS_RW_USER_FUNCTIONS",
                                      "CKS_RW_SO_FUNCTIONS"};
    if (info == nullptr)
        return {};
    return FormatText(
        "   {\n"
        "      slotID        = %ld\n"
        "      state         = %s\n"
        "      flags         = %s\n"
        "      ulDeviceError = %ld (%08lX)\n"
        "   }",
        info->slotID, info->state < std::size(states) ? states[info->state] : "UNKNOWN",
        get_session_flags(info->flags).c_str(), info->ulDeviceError, info->ulDeviceError);
}

// The parameter is shown as it is, without a check for secrets such as is_secret makes for
// attributes.
std::string TraceText::get_mechanism(const CK_MECHANISM* mechanism) {
    if (mechanism == nullptr)
        return {};
    std::string text =
        "   {\n      mechanism      = " + DescribeMechanism(mechanism->mechanism) + "\n";
    if (mechanism->pParameter == nullptr) {
        return text + "      pParameter\n"
                      "      {\n"
                      "         NULL_PTR\n"
                      "      }\n"
                      "   }";
    }

    const auto* const parameter = static_cast<const char*>(mechanism->pParameter);
    const CK_ULONG length = mechanism->ulParameterLen;
    CK_ULONG effectiveBits = 0;
    // The parameters of these two begin with a CK_ULONG, the effective bits, which must be there
    // in full before it is read. The unavailable length has to be excluded by name, since as the
    // largest number it would pass the comparison. What fails here is shown as plain bytes below.
    const bool isRc2 =
        (mechanism->mechanism == CKM_RC2_ECB || mechanism->mechanism == CKM_RC2_CBC) &&
        length >= sizeof effectiveBits && length != CK_UNAVAILABLE_INFORMATION;
    if (isRc2) {
        std::memcpy(&effectiveBits, parameter, sizeof effectiveBits);
        text += FormatText("      pParameter\n"
                           "      {\n"
                           "         ulEffectiveBits = %ld\n",
                           effectiveBits);
        if (mechanism->mechanism == CKM_RC2_CBC) {
            // The initialization vector follows the number directly. With a CK_ULONG of 8 bytes
            // and a length of 16, the last 8 bytes are the vector; with a length of 8 there is
            // none and get_value gets a length of 0.
            const char* const iv = parameter + sizeof effectiveBits;
            text += FormatText("         iv              = %p (%s)\n", static_cast<const void*>(iv),
                               get_value(iv, length - sizeof effectiveBits).c_str());
        }
        text += "      }\n";
    } else {
        text += FormatText("      pParameter     = %p (%s)\n", mechanism->pParameter,
                           get_value(parameter, length).c_str());
    }
    return text + FormatText("      ulParameterLen = %ld\n   }", length);
}

// With isPrivate the caller says that the object is private, which the template itself may not
// tell: then all text and bytes are hidden, in addition to what is_secret finds.
std::string TraceText::get_template(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                    bool isPrivate) {
    if (attributes == nullptr || count == CK_UNAVAILABLE_INFORMATION)
        return {};
    std::string text = "   {\n";
    // Checked before each entry, so the last one may go beyond the limit. The cut at the end
    // brings the text back to it, and can take the closing brace away.
    for (CK_ULONG i = 0; i < count && text.size() < kLongestText; ++i) {
        const CK_ATTRIBUTE& attribute = attributes[i];
        text += "       ";
        const trace::Attribute* const known = trace::FindAttribute(attribute.type);
        if (known == nullptr)
            continue;
        text += FormatText("%-21s = ", known->name);
        const bool isContent = isPrivate && IsContent(attribute.type);
        // Without a value there is nothing to hide, so a query for the size of a key still shows
        // "NULL_PTR". The length is printed for hidden values, too.
        if (HasValue(attribute) && (isContent || is_secret(attributes, count, i)))
            text += kHidden;
        else
            text += DescribeValue(known->kind, attribute);
        if (known->kind != trace::Kind::Date)
            text += FormatText(" (%ld)", attribute.ulValueLen);
        else if (Read<CK_DATE>(attribute))
            text += FormatText(" (%ul)", static_cast<unsigned>(attribute.ulValueLen));
        text += "\n";
    }
    return (text + "   }").substr(0, kLongestText);
}

// A single attribute doesn't tell the class of its object, so nothing is hidden here: callers that
// have the template ask is_secret first. An attribute without an entry in the table is shown as
// bytes.
std::string TraceText::get_attribute_value(const CK_ATTRIBUTE& attribute) {
    const trace::Attribute* const known = trace::FindAttribute(attribute.type);
    return DescribeValue(known != nullptr ? known->kind : trace::Kind::Bytes, attribute);
}

std::string TraceText::get_mechanism_list(const CK_MECHANISM_TYPE* list, CK_ULONG count) {
    return List(list, count, DescribeMechanism);
}

std::string TraceText::get_object_list(const CK_OBJECT_HANDLE* handles, CK_ULONG count) {
    return List(handles, count, [](CK_OBJECT_HANDLE handle) { return FormatText("%ld", handle); });
}

// Programs may count a terminator, which would end the whole record in the log.
std::string TraceText::get_text(const void* text, std::size_t longest) {
    const auto* const characters = static_cast<const char*>(text);
    // strnlen reads no further than the given length, which fields without a terminator need. Text
    // behind a null character is dropped.
    return text == nullptr ? "" : VC::VisibleText({characters, strnlen(characters, longest)});
}

std::string TraceText::get_value(const void* data, CK_ULONG length) {
    if (data == nullptr || length == CK_UNAVAILABLE_INFORMATION)
        return {};
    // Whether it is text is told by the bytes that would be shown.
    constexpr std::size_t room = kLongestText - 7; // behind the prefix
    // The prefix has 7 characters in both forms, so 6992 remain for the value.
    const std::string_view shown(static_cast<const char*>(data), std::min(length, room));
    // One byte outside this range, such as a line feed, turns the whole value into digits. Empty
    // data isn't text either and leaves just the "HEXA:  " prefix.
    const bool isText =
        !shown.empty() && std::all_of(shown.begin(), shown.end(),
                                      [](unsigned char c) { return c >= 32 && c <= 159; });
    // The two forms treat long data differently: text is cut after 6992 characters, while more
    // than 3496 bytes of other data leave only the prefix.
    return isText ? "ASCII: " + std::string(shown) : "HEXA:  " + Hex(data, length, room);
}

// Tells only whether there was a pointer. Not even the length is taken, so nothing about the value
// can get into the text.
std::string_view TraceText::get_secret_value(const void* data) {
    return data != nullptr ? kHidden : std::string_view();
}

std::string TraceText::get_session_flags(CK_FLAGS flags) {
    return FlagNames(kSessionFlags, flags);
}

// Flags that are set but lack CKF_DONT_BLOCK give an empty text, so "0 (BLOCK)" stands for exactly
// 0.
std::string_view TraceText::get_event_flags(CK_FLAGS flags) {
    if (flags == 0)
        return "0 (BLOCK)";
    return (flags & CKF_DONT_BLOCK) != 0 ? "CKF_DONT_BLOCK" : "";
}

std::string_view TraceText::get_user_type(CK_USER_TYPE type) {
    switch (type) {
    case CKU_SO:
        return "CKU_SO";
    case CKU_USER:
        return "CKU_USER";
    case CKU_CONTEXT_SPECIFIC:
        return "CKU_CONTEXT_SPECIFIC";
    default:
        return "Unknown user type";
    }
}

std::string_view TraceText::get_bool(CK_BBOOL value) {
    return value != CK_FALSE ? "TRUE" : "FALSE";
}

std::string TraceText::get_initialize_args(const CK_C_INITIALIZE_ARGS* args) {
    if (args == nullptr)
        return "NULL_PTR";
    // The callbacks and pReserved are printed as addresses and never called or followed. Both
    // flags are always named, with "! " before one that isn't set, so that its absence can be seen
    // in the log.
    return FormatText(
        "CreateMutex=%p\n   DestroyMutex=%p\n   LockMutex=%p\n   UnlockMutex=%p\n"
        "   flags=%s | %s\n   pReserved=%p",
        reinterpret_cast<void*>(args->CreateMutex), reinterpret_cast<void*>(args->DestroyMutex),
        reinterpret_cast<void*>(args->LockMutex), reinterpret_cast<void*>(args->UnlockMutex),
        (args->flags & CKF_LIBRARY_CANT_CREATE_OS_THREADS) != 0
            ? "CKF_LIBRARY_CANT_CREATE_OS_THREADS"
            : "! CKF_LIBRARY_CANT_CREATE_OS_THREADS",
        (args->flags & CKF_OS_LOCKING_OK) != 0 ? "CKF_OS_LOCKING_OK" : "! CKF_OS_LOCKING_OK",
        args->pReserved);
}
