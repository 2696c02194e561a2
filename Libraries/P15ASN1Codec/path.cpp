// Paths, identifiers, and their hexadecimal texts.

#include <algorithm>
#include <cstring>

#include "P15ASN1Codec/asn1-internal.h"

namespace {

const AsnTemplateEntry kPath[] = {{"path", ASN1_OCTET_STRING, 4},
                                  {"index", ASN1_INTEGER, 2, ASN1_OPTIONAL},
                                  {"length", ASN1_INTEGER, ASN1_CONTEXT | 0, ASN1_OPTIONAL},
                                  {}};

int HexDigit(char digit) {
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    if (digit >= 'a' && digit <= 'f')
        return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F')
        return digit - 'A' + 10;
    return -1;
}

} // namespace

int DecodePath(CodecContext* context, const std::uint8_t* content, std::size_t length,
               P15Path& path, int depth) {
    P15Path decoded;
    decoded.length = sizeof decoded.value;
    BoundTemplate entries(kPath);
    entries.Bind(0, decoded.value, &decoded.length);
    entries.Bind(1, &decoded.index);
    entries.Bind(2, &decoded.count);
    const int result =
        _cc_asn1_decode(context, entries.Entries(), content, length, nullptr, nullptr, 0, depth);
    if (result < 0)
        return result;
    if (decoded.index < 0 || decoded.count < 0)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    if (!entries.Found(1) || !entries.Found(2)) {
        decoded.index = 0;
        decoded.count = -1;
    }
    decoded.type = decoded.length == 2 ? PATH_FILE_ID : PATH;
    path = decoded;
    return 0;
}

int EncodePath(CodecContext* context, const P15Path& path, Octets& out, int depth) {
    P15Path written = path;
    if (written.length > sizeof written.value)
        return CC_ERROR_INVALID_ARGUMENTS;
    // An empty part must not become the whole file.
    const bool hasRange = written.count > 0 || (written.count == 0 && written.index > 0);
    BoundTemplate entries(kPath);
    entries.Bind(0, written.value, &written.length, true);
    entries.Bind(1, &written.index, nullptr, hasRange);
    entries.Bind(2, &written.count, nullptr, hasRange);
    return AppendEncoded(context, entries.Entries(), out, depth);
}

// --- Paths ---------------------------------------------------------------------------------------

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

int cc_append_path_id(P15Path* path, const std::uint8_t* id, std::size_t length) {
    if (path->length > sizeof path->value || length > sizeof path->value - path->length)
        return CC_ERROR_INVALID_ARGUMENTS;
    std::copy_n(id, length, path->value + path->length);
    path->length += length;
    return 0;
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

const P15Path* cc_get_mf_path(void) {
    static constexpr P15Path kMasterFile{{0x3F, 0x00}, 2, 0, 0, PATH};
    return &kMasterFile;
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

// --- Hexadecimal texts ---------------------------------------------------------------------------

int cc_hex_to_bin(const char* text, std::uint8_t* out, std::size_t* length) {
    const std::size_t size = *length;
    *length = 0;
    while (*text != 0) {
        int octet = HexDigit(*text++);
        if (octet >= 0 && *text != 0 && *text != ':') {
            const int low = HexDigit(*text++);
            octet = low < 0 ? low : octet << 4 | low;
        }
        if (octet < 0)
            return CC_ERROR_INVALID_ARGUMENTS;
        if (*length == size)
            return CC_ERROR_BUFFER_TOO_SMALL;
        out[(*length)++] = static_cast<std::uint8_t>(octet);
        if (*text == ':')
            ++text;
    }
    return 0;
}

int cc_bin_to_hex(const std::uint8_t* data, std::size_t length, char* out, std::size_t size,
                  int separator) {
    static const char kDigits[] = "0123456789abcdef";
    if (size == 0)
        return CC_ERROR_BUFFER_TOO_SMALL;
    *out = 0;
    const char* const end = out + size;
    for (std::size_t i = 0; i < length; ++i) {
        const bool separated = separator > 0 && i != 0;
        if (end - out < (separated ? 4 : 3))
            return CC_ERROR_BUFFER_TOO_SMALL;
        if (separated)
            *out++ = static_cast<char>(separator);
        *out++ = kDigits[data[i] >> 4];
        *out++ = kDigits[data[i] & 0x0F];
        *out = 0;
    }
    return 0;
}
