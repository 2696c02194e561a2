// Paths and hexadecimal texts.

#include <algorithm>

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

int cc_append_path_id(P15Path* path, const std::uint8_t* id, std::size_t length) {
    if (path->length > sizeof path->value || length > sizeof path->value - path->length)
        return CC_ERROR_INVALID_ARGUMENTS;
    std::copy_n(id, length, path->value + path->length);
    path->length += length;
    return 0;
}

const P15Path* cc_get_mf_path(void) {
    static constexpr P15Path kMasterFile{{0x3F, 0x00}, 2, 0, 0, PATH};
    return &kMasterFile;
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
