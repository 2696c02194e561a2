#include "P15ASN1Codec/Unused/path-text.h"

#include <algorithm>

int cc_format_path(const char* text, P15Path* path) {
    *path = P15Path();
    path->count = -1;
    const bool isFileId = *text == 'i' || *text == 'I';
    path->length = sizeof path->value;
    const int result = cc_hex_to_bin(isFileId ? text + 1 : text, path->value, &path->length);
    if (result == 0)
        path->type = isFileId ? PATH_FILE_ID : PATH;
    return result;
}

int cc_append_file_id(P15Path* path, unsigned fileId) {
    const std::uint8_t id[] = {static_cast<std::uint8_t>(fileId >> 8),
                               static_cast<std::uint8_t>(fileId)};
    return cc_append_path_id(path, id, sizeof id);
}

int cc_concatenate_path(P15Path* out, const P15Path* first, const P15Path* second) {
    if (!out || !first || !second)
        return CC_ERROR_INVALID_ARGUMENTS;
    P15Path whole = *first;
    const int result = cc_append_path_id(&whole, second->value, second->length);
    if (result < 0)
        return result;
    whole.type = PATH;
    whole.index = 0;
    whole.count = 0;
    *out = whole;
    return 0;
}

int cc_append_path(P15Path* path, const P15Path* second) {
    return cc_concatenate_path(path, path, second);
}

int cc_path_print(char* out, std::size_t size, const P15Path* path) {
    if (!out || !path)
        return CC_ERROR_INVALID_ARGUMENTS;
    return cc_bin_to_hex(path->value, std::min(path->length, sizeof path->value), out, size, 0);
}

const char* cc_print_path(const P15Path* path) {
    thread_local char text[2 * sizeof path->value + 1];
    if (cc_path_print(text, sizeof text, path) < 0)
        text[0] = 0;
    return text;
}

int cc_compare_path(const P15Path* a, const P15Path* b) {
    return a->length == b->length && cc_compare_path_prefix(a, b);
}

int cc_compare_path_prefix(const P15Path* prefix, const P15Path* path) {
    return prefix->length <= path->length &&
           std::equal(prefix->value, prefix->value + prefix->length, path->value);
}

// --- Identifiers ---------------------------------------------------------------------------------

int cc_pkcs15_compare_id(const P15Id* a, const P15Id* b) {
    return a->length == b->length && std::equal(a->value, a->value + a->length, b->value);
}

int cc_pkcs15_format_id(const char* text, P15Id* id) {
    std::size_t length = sizeof id->value;
    const int result = cc_hex_to_bin(text, id->value, &length);
    if (result == 0)
        id->length = length;
    return result;
}

int cc_pkcs15_hex_string_to_id(const char* text, P15Id* id) {
    id->length = sizeof id->value;
    return cc_hex_to_bin(text, id->value, &id->length);
}

const char* cc_pkcs15_print_id(const P15Id* id) {
    thread_local char text[2 * sizeof id->value + 1];
    cc_bin_to_hex(id->value, std::min(id->length, sizeof id->value), text, sizeof text, 0);
    return text;
}
