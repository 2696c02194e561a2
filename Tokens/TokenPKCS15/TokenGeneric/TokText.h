// Shows what goes through the module's calls as text for its log. Secrets are shown by their length
// at most.
#pragma once

#include "TokenModule/token_module.h"

#include <string>

// Null pointers are shown as such. Nothing else is read than what the pointers name.
struct TokText {
    // Text or hexadecimal digits. Of long data the first and the last bytes.
    static std::string get_value(const void* data, CK_ULONG length);
    static std::string get_secret(const void* data, CK_ULONG length);

    static std::string get_version(const CK_VERSION* version);
    static std::string get_slot_info(const CK_SLOT_INFO* info);
    static std::string get_token_info(const CK_TOKEN_INFO* info);
    static std::string get_mechanism_info(const CK_MECHANISM_INFO* info);
    static std::string get_mechanism(const CK_MECHANISM* mechanism);
    static std::string get_device_status(const DEVICE_STATUS* status);
    // Without their values for a template that nobody has filled yet.
    static std::string get_template(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                                    bool hasValues = true);

    static std::string get_mechanism_list(const CK_MECHANISM_TYPE* list, CK_ULONG count);
    static std::string get_ID_list(const CK_SLOT_ID* slots, CK_ULONG count);

    static std::string get_handle(const CK_OBJECT_HANDLE* handle);
    static const char* get_object_class(const CK_OBJECT_CLASS* objectClass);
    static const char* get_user_type(CK_USER_TYPE user);
};
