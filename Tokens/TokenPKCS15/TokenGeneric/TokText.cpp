/*
 * Turns the arguments and results of PKCS#11 calls into text for the log. Null pointers and
 * special cases are mostly handled here, and the rest is left to TraceText. Records go through
 * Describe, which hides flags without a name, and templates through AttributeLine, which puts
 * "(sensitive)" in place of secret values. For single values the caller chooses between get_value,
 * which shows bytes, and get_secret, which tells just their number.
 */
#include "TokenPKCS15/TokenGeneric/TokText.h"

#include "Platform/format_text.h"
#include "TraceText/TraceText.h"
#include "TraceText/names.h"

#include <algorithm>

using VC::FormatText;

namespace {

constexpr char kNoRecord[] = "    {\n      NULL_PTR\n   }";

// Flags that came with later versions of PKCS#11 have no names in this log.
constexpr CK_FLAGS kLaterMechanismFlags =
    CKF_EC_F_P | 1UL << 21 | 1UL << 22 | CKF_EC_NAMEDCURVE | CKF_EC_UNCOMPRESS | CKF_EC_COMPRESS;

// Works for records with a `flags` field. The bits are cleared in a copy, so the caller's record
// stays as it is.
template <typename Record>
std::string Describe(const Record* record, std::string (*describe)(const Record*),
                     CK_FLAGS withoutName) {
    if (record == nullptr)
        return kNoRecord;
    Record shown = *record;
    shown.flags &= ~withoutName;
    return describe(&shown);
}

std::string AttributeLine(const CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG index,
                          bool hasValues) {
    CK_ATTRIBUTE shown = attributes[index];
    // With the pointer cleared in the copy, nothing below reads the caller's buffer, while its
    // length is still logged.
    if (!hasValues)
        shown.pValue = nullptr;
    const trace::Attribute* const known = trace::FindAttribute(shown.type);
    if (known == nullptr)
        return FormatText("     Unknown Attribute type (0x%.8lX)\n", shown.type);
    const std::string start = FormatText("       %-21s = ", known->name);
    const bool isValue = shown.type == CKA_VALUE;
    // With values, the whole template is passed, so that the answer can depend on the other
    // attributes. Without them it is just the copy, because the others still have their pointers.
    const bool isSecret = hasValues ? TraceText::is_secret(attributes, count, index)
                                    : TraceText::is_secret(&shown, 1, 0);
    // CKA_VALUE is left to the next step, which hides it whether it is secret or not but keeps the
    // length: 16 bytes give "(sensitive) (16)". Other secrets are logged without their length.
    if (!isValue && isSecret)
        return start + "(sensitive)\n";
    const std::string value =
        isValue && shown.pValue != nullptr ? "(sensitive)" : TraceText::get_attribute_value(shown);
    // Signed, so that CK_UNAVAILABLE_INFORMATION shows as -1.
    return start + value + FormatText(" (%ld)\n", shown.ulValueLen);
}

} // namespace

std::string TokText::get_value(const void* data, CK_ULONG length) {
    constexpr CK_ULONG kLongest = 3000;
    constexpr CK_ULONG kEnd = 10;
    constexpr std::size_t kPrefix = 7; // which tells text from digits
    if (data == nullptr || length == 0)
        return "NULL_PTR";
    // CK_UNAVAILABLE_INFORMATION is the largest CK_ULONG and no real length. It must not get to
    // the shortening below, which would look for the last bytes far outside of the buffer.
    if (length <= kLongest || length == CK_UNAVAILABLE_INFORMATION)
        return TraceText::get_value(data, length);
    const auto* const bytes = static_cast<const CK_BYTE*>(data);
    CK_BYTE ends[2 * kEnd];
    // The inner copy takes the first ten bytes and returns the place behind them, where the outer
    // one puts the last ten.
    std::copy_n(bytes + length - kEnd, kEnd, std::copy_n(bytes, kEnd, ends));
    std::string text = TraceText::get_value(ends, sizeof ends);
    // The dots go into the middle of what follows the prefix, which is between the two halves if
    // all bytes take equally many characters: at 7 + 20 = 27 for 40 digits, at 7 + 10 = 17 for 20
    // letters.
    return text.insert(kPrefix + (text.size() - kPrefix) / 2, "...");
}

// Reads none of the bytes. An empty value with a pointer is "0 bytes" here, but "NULL_PTR" in
// get_value.
std::string TokText::get_secret(const void* data, CK_ULONG length) {
    return data == nullptr ? "NULL_PTR" : FormatText("%ld bytes", length);
}

// ---- Records ----

std::string TokText::get_version(const CK_VERSION* version) {
    return version == nullptr ? "NULL" : FormatText("%02d.%02d", version->major, version->minor);
}

std::string TokText::get_slot_info(const CK_SLOT_INFO* info) {
    return Describe(info, TraceText::get_slot_info, 0);
}

std::string TokText::get_token_info(const CK_TOKEN_INFO* info) {
    return Describe(info, TraceText::get_token_info, CKF_TOKEN_INITIALIZED);
}

std::string TokText::get_mechanism_info(const CK_MECHANISM_INFO* info) {
    return Describe(info, TraceText::get_mechanism_info, kLaterMechanismFlags);
}

std::string TokText::get_mechanism(const CK_MECHANISM* mechanism) {
    if (mechanism == nullptr)
        return kNoRecord;
    // Without a parameter the text is made here, so that a length given along with a null pointer
    // still shows.
    if (mechanism->pParameter != nullptr)
        return TraceText::get_mechanism(mechanism);
    return FormatText("   {\n"
                      "      mechanism      = %s\n"
                      "      pParameter     = NULL_PTR\n"
                      "      ulParameterLen = %ld\n"
                      "   }",
                      get_mechanism_list(&mechanism->mechanism, 1).c_str(),
                      mechanism->ulParameterLen);
}

std::string TokText::get_device_status(const DEVICE_STATUS* status) {
    if (status == nullptr)
        return "NULL_PTR";
    const auto text = [](CK_BBOOL value) { return TraceText::get_bool(value).data(); };
    return FormatText("   {\n"
                      "    LastEvent = 0x%.8lX (%lu)\n"
                      "    bTokenPresent = %s\n"
                      "    bUserLogged = %s\n"
                      "    bCacheRefreshed = %s\n"
                      "   }",
                      status->LastEvent, status->LastEvent, text(status->bTokenPresent),
                      text(status->bUserLogged), text(status->bCacheRefreshed));
}

std::string TokText::get_template(const CK_ATTRIBUTE* attributes, CK_ULONG count, bool hasValues) {
    constexpr std::size_t kLongest = 60000; // more would flood the log
    if (attributes == nullptr || count == 0)
        return "   {\n     NULL_PTR\n   }";
    std::string text = "   {\n";
    // The size is checked before each attribute, so the last line may go beyond the limit. Those
    // after it are left out, and the closing brace still follows.
    for (CK_ULONG i = 0; i < count && text.size() < kLongest; ++i)
        text += AttributeLine(attributes, count, i, hasValues);
    return text + "   }";
}

// ---- Lists and names ----

std::string TokText::get_mechanism_list(const CK_MECHANISM_TYPE* list, CK_ULONG count) {
    return list == nullptr ? kNoRecord : TraceText::get_mechanism_list(list, count);
}

std::string TokText::get_ID_list(const CK_SLOT_ID* slots, CK_ULONG count) {
    // The pointer is tested before the count: a null list is "NULL_PTR" even when the count is 0.
    if (slots == nullptr)
        return "NULL_PTR";
    return count == 0 ? "NO ID" : TraceText::get_object_list(slots, count);
}

std::string TokText::get_handle(const CK_OBJECT_HANDLE* handle) {
    return handle == nullptr ? "NULL_PTR" : FormatText("0x%08lX", *handle);
}

const char* TokText::get_object_class(const CK_OBJECT_CLASS* objectClass) {
    if (objectClass == nullptr)
        return "NULL";
    // Has to come before the comparison below, as its value is far above CKO_SECRET_KEY. Other
    // classes above that, such as CKO_HW_FEATURE, are logged as unknown.
    if (*objectClass == CKO_VENDOR_DEFINED)
        return "CKO_VENDOR_DEFINED";
    return *objectClass <= CKO_SECRET_KEY ? trace::ObjectClassName(*objectClass)
                                          : "Unknown CKA_CLASS";
}

const char* TokText::get_user_type(CK_USER_TYPE user) {
    // CKU_CONTEXT_SPECIFIC has no name here and gets the last text, too.
    return user == CKU_SO ? "CKU_SO" : user == CKU_USER ? "CKU_USER" : "Unknwon!";
}
