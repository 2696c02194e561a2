// Shows PKCS#11 values as text for diagnostic logs, and never shows a secret there.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>
#include <string_view>

// The functions may be called from any thread. They read what the pointers name and nothing behind
// it, so a length or count must not exceed what really stands there: after a call that failed, that
// isn't what the call wrote back. A length of CK_UNAVAILABLE_INFORMATION counts as no value. A null
// pointer gives an empty text unless said otherwise.
struct TraceText {
    // What stands in the place of a secret.
    static constexpr std::string_view kHidden = "********";

    // Whether nobody but the card and the application may see the value of that attribute. The
    // other attributes of the template tell what kind of object it belongs to. Of private data and
    // certificates all texts and bytes are secret, of keys only their secret numbers.
    static bool is_secret(const CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG index);

    // Each gives a record with one line per field, in braces.
    static std::string get_info(const CK_INFO* info);
    static std::string get_slot_info(const CK_SLOT_INFO* info);
    static std::string get_token_info(const CK_TOKEN_INFO* info);
    static std::string get_mechanism_info(const CK_MECHANISM_INFO* info);
    static std::string get_session_info(const CK_SESSION_INFO* info);
    static std::string get_mechanism(const CK_MECHANISM* mechanism);
    // For attributes of private data, whose template may not tell that, `isPrivate` is true.
    static std::string get_template(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                    bool isPrivate = false);

    // Of one attribute, whether it is secret or not. "NULL_PTR" for none.
    static std::string get_attribute_value(const CK_ATTRIBUTE& attribute);

    // Lists, separated by commas.
    static std::string get_mechanism_list(const CK_MECHANISM_TYPE* list, CK_ULONG count);
    static std::string get_object_list(const CK_OBJECT_HANDLE* handles, CK_ULONG count);

    // What cards and programs have named, in one line and up to a zero.
    static std::string get_text(const void* text, std::size_t longest);

    // Bytes, as text when they look like text, else in hexadecimal. Data that must stay secret go
    // through get_secret_value instead.
    static std::string get_value(const void* data, CK_ULONG length);
    static std::string_view get_secret_value(const void* data);

    static std::string get_session_flags(CK_FLAGS flags);
    static std::string_view get_event_flags(CK_FLAGS flags);
    static std::string_view get_user_type(CK_USER_TYPE type);
    static std::string_view get_bool(CK_BBOOL value);
    static std::string get_initialize_args(const CK_C_INITIALIZE_ARGS* args); // "NULL_PTR" for null

    // The name of a result code and what it means.
    static std::string_view GetCryptokiErrorMsg(CK_RV rv);
};
