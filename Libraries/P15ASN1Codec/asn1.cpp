/*
 * Turns ASN.1 elements into values and back, led by templates: tables of entries, ended by one
 * without a name, that give an element's tag, type, flags and the place of its value. Decoding
 * goes from _cc_asn1_decode through DecodeEntry, which matches the tag, to DecodeValue, which
 * stores the value or descends into nested content; entries that were found get ASN1_PRESENT.
 * Encoding starts at AppendEncoded and relies on that same flag to know what to write, building
 * the content before the header that tells its length. Entries must be bound to their values
 * beforehand, and a depth is handed down so that nesting ends at kMaxAsnDepth.
 */
#include "P15ASN1Codec/asn1.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "P15ASN1Codec/asn1-algorithm.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

constexpr unsigned kClassBits = 0xC0;
constexpr unsigned kConstructedBit = 0x20;
// When the low five bits of an identifier are all set, the tag number stands in the octets that
// follow. Numbers from here on are read but not written, see AppendElement.
constexpr unsigned kLongTag = 0x1F;

// Object identifiers with more aren't read, nor written.
constexpr std::size_t kMaxComponents = 14;

// Neither octet is taken as an identifier: cc_asn1_read_tag reports no element there, and
// _cc_asn1_decode takes one at the start as the end of the data.
bool IsPadding(std::uint8_t octet) {
    return octet == 0x00 || octet == 0xFF;
}

// A template's tag holds the class in bits 28 and 29, a flag for constructed elements, and the
// number in the low 24 bits. This makes the upper three bits of the identifier octet from it:
// class 2 with ASN1_CONSTRUCTED gives 0x80 | 0x20 = 0xA0.
unsigned ClassOctet(std::uint32_t tag) {
    return (tag >> 28 & 0x3) << 6 | ((tag & ASN1_CONSTRUCTED) != 0 ? kConstructedBit : 0);
}

bool IsPresent(const AsnTemplateEntry& entry) {
    return (entry.flags & ASN1_PRESENT) != 0;
}
bool IsOptional(const AsnTemplateEntry& entry) {
    return (entry.flags & ASN1_OPTIONAL) != 0;
}

// Mirrors the bits of one octet, so 0x06 becomes 0x60. Applying it twice gives the octet back,
// which is why decoding and encoding share it.
std::uint8_t Reversed(std::uint8_t octet) {
    std::uint8_t result = 0;
    for (int bit = 0; bit < 8; ++bit)
        result = static_cast<std::uint8_t>(result | (octet >> bit & 1) << (7 - bit));
    return result;
}

// --- Decoding of values --------------------------------------------------------------------------

// How many bits the content of a BIT STRING has, or a negative number.
int BitCount(const std::uint8_t* content, std::size_t length) {
    // The first octet tells how many bits at the end are unused, so empty content is invalid. The
    // upper limit keeps the count of bits within an int.
    if (length == 0 || length > INT32_MAX / 8)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    // Content 04 F0 has 1 * 8 - 4 = 4 bits. A lone octet 03 would give -3, unused bits without an
    // octet to hold them, and is refused.
    const int bits = static_cast<int>(length - 1) * 8 - (content[0] & 0x07);
    return bits < 0 ? CC_ERROR_INVALID_ASN1_OBJECT : bits;
}

// Copies the octets behind the count of unused bits; the caller has checked with BitCount that the
// content is valid and that out has length - 1 octets. With reverse, the first bit of the string
// becomes the lowest bit of the first octet: 06 40 has two bits, 0 and 1, and gives 0x02.
void CopyBits(const std::uint8_t* content, std::size_t length, bool reverse, std::uint8_t* out) {
    if (length < 2)
        return;
    std::memcpy(out, content + 1, length - 1);
    if (!reverse)
        return;
    // Unused bits are cleared before the octets are mirrored, since they would otherwise turn up
    // as high bits of the last octet. With 6 unused bits the mask is 0xC0.
    const std::uint8_t significant = static_cast<std::uint8_t>(0xFF << (content[0] & 0x07));
    out[length - 2] &= significant;
    std::transform(out, out + length - 1, out, Reversed);
}

// Returns the number of bits, not octets. Room in out behind the copied octets keeps what it held,
// so callers who read all of it must clear it first, as DecodeBitField does.
int DecodeBits(const std::uint8_t* content, std::size_t length, bool reverse, void* out,
               std::size_t outSize) {
    const int bits = BitCount(content, length);
    if (bits < 0)
        return bits;
    if (outSize < length - 1)
        return CC_ERROR_BUFFER_TOO_SMALL;
    CopyBits(content, length, reverse, static_cast<std::uint8_t*>(out));
    return bits;
}

int DecodeBitField(const std::uint8_t* content, std::size_t length, unsigned& value) {
    // Zeroed because short content fills only the first octets. Content with more than four value
    // octets fails in DecodeBits, even when the further bits are zero.
    std::uint8_t octets[sizeof value] = {};
    const int bits = DecodeBits(content, length, true, octets, sizeof octets);
    if (bits < 0)
        return bits;
    // After the mirroring, bit n of the string is bit n of the number, whatever the byte order of
    // the machine. AppendBitField is the reverse.
    value = octets[0] | octets[1] << 8 | octets[2] << 16 | static_cast<unsigned>(octets[3]) << 24;
    return 0;
}

// Hands out a buffer when the entry asks for one; otherwise the caller's.
std::uint8_t* BufferFor(const AsnTemplateEntry& entry, std::size_t length) {
    if ((entry.flags & ASN1_ALLOC) == 0)
        return static_cast<std::uint8_t*>(entry.parm);
    // At least one octet is asked for, because malloc(0) may return null and the callers take null
    // as lack of memory. The buffer then belongs to whoever owns the pointer at entry.parm.
    auto* buffer = static_cast<std::uint8_t*>(std::malloc(std::max<std::size_t>(length, 1)));
    if (buffer)
        *static_cast<std::uint8_t**>(entry.parm) = buffer;
    return buffer;
}

int DecodeBitString(const AsnTemplateEntry& entry, const std::uint8_t* content,
                    std::size_t length) {
    if (!entry.arg)
        return CC_ERROR_INVALID_ARGUMENTS;
    // The size has two units: on entry it is the capacity of the caller's buffer in octets, on
    // return the length of the string in bits. It must be set again before the same variable
    // serves another decoding. With ASN1_ALLOC the value on entry isn't read.
    auto& size = *static_cast<std::size_t*>(entry.arg);
    const int bits = BitCount(content, length);
    if (bits < 0)
        return bits;
    if ((entry.flags & ASN1_ALLOC) == 0) {
        if (size < length - 1)
            return CC_ERROR_BUFFER_TOO_SMALL;
        // Clears the whole buffer while size still is its capacity, so that nothing old is left
        // behind a shorter string.
        std::memset(entry.parm, 0, size);
    }
    std::uint8_t* const buffer = BufferFor(entry, length - 1);
    if (!buffer)
        return CC_ERROR_OUT_OF_MEMORY;
    CopyBits(content, length, entry.type == ASN1_BIT_STRING, buffer);
    size = static_cast<std::size_t>(bits);
    return 0;
}

int DecodeOctets(const AsnTemplateEntry& entry, const std::uint8_t* content, std::size_t length) {
    if (!entry.arg)
        return CC_ERROR_INVALID_ARGUMENTS;
    auto& size = *static_cast<std::size_t*>(entry.arg);
    // An unsigned number whose top bit is set carries a zero octet in front so that it doesn't
    // read as negative. One such octet is dropped here, 00 80 becoming 80, and AppendOctets puts
    // it back. A single 00 stays, as it is the number zero.
    if ((entry.flags & ASN1_UNSIGNED) != 0 && length > 1 && content[0] == 0) {
        ++content;
        --length;
    }
    // Content that is longer than the caller's buffer is cut off without an error, unlike bit
    // strings and texts, which are refused. The size then tells the octets that were stored.
    if ((entry.flags & ASN1_ALLOC) == 0)
        length = std::min(length, size);
    std::uint8_t* const buffer = BufferFor(entry, length);
    if (!buffer)
        return CC_ERROR_OUT_OF_MEMORY;
    std::copy_n(content, length, buffer);
    size = length;
    return 0;
}

int DecodeText(const AsnTemplateEntry& entry, const std::uint8_t* content, std::size_t length) {
    if (!entry.arg)
        return CC_ERROR_INVALID_ARGUMENTS;
    auto& size = *static_cast<std::size_t*>(entry.arg);
    // Equal sizes aren't enough, because the terminator needs an octet too: a text of 5 octets
    // takes a buffer of 6, and the size becomes 6. ASN1_ALLOC has no effect on texts.
    if (size <= length)
        return CC_ERROR_BUFFER_TOO_SMALL;
    auto* const text = static_cast<std::uint8_t*>(entry.parm);
    std::copy_n(content, length, text);
    text[length] = 0;
    size = length + 1;
    return 0;
}

// Stores the content of one element, whose tag has already matched, at the place its entry points
// at. What entry.parm points at depends on the type, so a wrong pairing in a binding isn't noticed
// here.
int DecodeValue(CodecContext* context, const AsnTemplateEntry& entry, const std::uint8_t* content,
                std::size_t length, int depth) {
    // An entry without a place for its value only asks whether the element is there; its content
    // isn't checked.
    if (!entry.parm)
        return 0;
    switch (entry.type) {
    case ASN1_BOOLEAN:
        if (length != 1)
            return CC_ERROR_INVALID_ASN1_OBJECT;
        *static_cast<int*>(entry.parm) = content[0] != 0;
        return 0;
    case ASN1_INTEGER:
    case ASN1_ENUMERATED:
        return cc_asn1_decode_integer(content, length, static_cast<int*>(entry.parm));
    case ASN1_BIT_STRING:
    case ASN1_BIT_STRING_NI:
        return DecodeBitString(entry, content, length);
    case ASN1_BIT_FIELD:
        if (!entry.arg || *static_cast<std::size_t*>(entry.arg) != sizeof(unsigned))
            return CC_ERROR_BUFFER_TOO_SMALL;
        return DecodeBitField(content, length, *static_cast<unsigned*>(entry.parm));
    case ASN1_OCTET_STRING:
    case ASN1_GENERALIZEDTIME:
        return DecodeOctets(entry, content, length);
    case ASN1_NULL:
        return 0;
    case ASN1_OBJECT:
        return cc_asn1_decode_object_id(content, length, static_cast<ObjectIdRecord*>(entry.parm));
    case ASN1_UTF8STRING:
    case ASN1_PRINTABLESTRING:
        return DecodeText(entry, content, length);
    case ASN1_STRUCT:
        // No place for the rest is given, so elements behind those that the nested template knows
        // are passed over without an error.
        return _cc_asn1_decode(context, static_cast<AsnTemplateEntry*>(entry.parm), content, length,
                               nullptr, nullptr, 0, depth + 1);
    case ASN1_PATH:
        return DecodePath(context, content, length, *static_cast<P15Path*>(entry.parm), depth + 1);
    case ASN1_PKCS15_ID: {
        auto& id = *static_cast<P15Id*>(entry.parm);
        // Longer identifiers are cut to the room in the record, not refused.
        id.length = std::min(length, sizeof id.value);
        std::copy_n(content, id.length, id.value);
        return 0;
    }
    case ASN1_PKCS15_OBJECT:
        return DecodeObject(context, content, length, *static_cast<P15ObjectBinding*>(entry.parm),
                            depth + 1);
    case ASN1_ALGORITHM_ID:
        return cc_asn1_decode_algorithm_id(context, content, length,
                                           static_cast<AlgorithmIdRecord*>(entry.parm), depth + 1);
    case ASN1_CALLBACK:
        // For this type parm is the function itself and arg is what it gets; the other types have
        // a pointer to data in parm.
        return reinterpret_cast<AsnDecodeCallback>(entry.parm)(context, entry.arg, content, length,
                                                               depth + 1);
    default:
        return CC_ERROR_INVALID_ASN1_OBJECT;
    }
}

// Replaces the kept element by a copy, so the record outlives the data. What it held is freed
// first, so it must be empty or own malloc memory before the first decoding too.
int KeepElement(const AsnTemplateEntry& entry, const std::uint8_t* data, std::size_t length) {
    if (!entry.parm)
        return 0;
    auto& kept = *static_cast<DerRecord*>(entry.parm);
    cc_der_clear(&kept);
    DerRecord element{const_cast<std::uint8_t*>(data), length};
    cc_der_copy(&kept, &element);
    // cc_der_copy returns nothing, so a failed allocation shows only as a null value. For an empty
    // element null is right.
    return length != 0 && !kept.value ? CC_ERROR_OUT_OF_MEMORY : 0;
}

// --- Decoding of templates -----------------------------------------------------------------------

struct Position {
    const std::uint8_t* data;
    std::size_t left;
};

// 1 when the entry's element stood there; the position is then behind it.
int DecodeEntry(CodecContext* context, AsnTemplateEntry& entry, Position& position, int depth) {
    const Position start = position;
    // Without a tag, the entry takes everything that is left, header octets and all, however many
    // elements that is. It therefore only makes sense as the last entry; with nothing left it
    // counts as not found.
    if (entry.type == ASN1_AS_IT_STANDS && entry.tag == 0) {
        if (start.left == 0)
            return 0;
        position = {start.data + start.left, 0};
        const int result = KeepElement(entry, start.data, start.left);
        return result < 0 ? result : 1;
    }
    std::size_t length = 0;
    // When the tag differs or no whole element stands there, the position doesn't move, so the
    // next entry can be tried on the same data.
    const std::uint8_t* const content =
        cc_asn1_skip_tag(context, &position.data, &position.left, entry.tag, &length);
    if (!content)
        return 0;
    // Here the kept octets start at the identifier, not at the content: for 04 01 AA the two
    // positions are 3 octets apart, and all 3 are kept.
    const int result = entry.type == ASN1_AS_IT_STANDS
                           ? KeepElement(entry, start.data, start.left - position.left)
                           : DecodeValue(context, entry, content, length, depth);
    return result < 0 ? result : 1;
}

// Stops at the first entry that must be there. A template without entries counts as all optional.
bool AllOptional(const AsnTemplateEntry* entries) {
    while (entries->name && IsOptional(*entries))
        ++entries;
    return !entries->name;
}

void Report(const Position& position, const std::uint8_t** next, std::size_t* left) {
    if (next)
        *next = position.data;
    if (left)
        *left = position.left;
}

// --- Encoding ------------------------------------------------------------------------------------

void AppendInteger(int value, Octets& out) {
    const auto number = static_cast<std::uint32_t>(value);
    int octets = 1;
    // A number that isn't negative gets the fewest octets that leave the top bit clear: 127 is 7F,
    // but 128 >> 7 is 1, so it takes two, 00 80. Negative numbers take all four, because
    // cc_asn1_decode_integer doesn't extend the sign: FF FF FF FF reads as -1, a single FF as 255.
    while (octets < 4 && (value < 0 || number >> (8 * octets - 1) != 0))
        ++octets;
    for (int shift = 8 * (octets - 1); shift >= 0; shift -= 8)
        out.push_back(static_cast<std::uint8_t>(number >> shift));
}

int AppendBits(const std::uint8_t* bits, std::size_t count, bool reverse, Octets& out) {
    // Strings that aren't mirrored are written only in whole octets.
    if (!reverse && count % 8 != 0)
        return CC_ERROR_NOT_SUPPORTED;
    // The outer remainder turns 8 into 0 when the count fills its octets. With 10 bits, 6 are
    // unused in 2 octets, and the last one is masked with 0xC0 so that the unused bits are zero.
    const std::size_t unused = (8 - count % 8) % 8;
    out.push_back(static_cast<std::uint8_t>(unused));
    const std::size_t octets = (count + 7) / 8;
    for (std::size_t i = 0; i < octets; ++i)
        out.push_back(reverse ? Reversed(bits[i]) : bits[i]);
    if (octets != 0)
        out.back() = static_cast<std::uint8_t>(out.back() & 0xFF << unused);
    return 0;
}

int AppendBitField(unsigned value, Octets& out) {
    std::size_t count = 0;
    // Counts the bits up to the highest one that is set, as zeros at the end of such a string
    // aren't written. The value 2 has two bits and becomes 06 40; 0 has none and becomes a lone
    // 00. The limit of 32 comes first because shifting by the full width isn't defined.
    while (count < 32 && value >> count != 0)
        ++count;
    const std::uint8_t octets[] = {
        static_cast<std::uint8_t>(value), static_cast<std::uint8_t>(value >> 8),
        static_cast<std::uint8_t>(value >> 16), static_cast<std::uint8_t>(value >> 24)};
    return AppendBits(octets, count, true, out);
}

// Seven bits to an octet, highest first, with the top bit set on all but the last: 840 is 6 * 128
// + 72 and becomes 86 48. The first loop skips leading groups of zeros; the last octet is written
// even for 0.
void AppendComponent(std::uint32_t component, Octets& out) {
    int shift = 28;
    while (shift > 0 && component >> shift == 0)
        shift -= 7;
    for (; shift > 0; shift -= 7)
        out.push_back(static_cast<std::uint8_t>(0x80 | (component >> shift & 0x7F)));
    out.push_back(static_cast<std::uint8_t>(component & 0x7F));
}

int AppendObjectId(const ObjectIdRecord& id, Octets& out) {
    // The components end at the first negative one, or with the array.
    const int* const end =
        std::find_if(std::begin(id.value), std::end(id.value), [](int part) { return part < 0; });
    const auto count = static_cast<std::size_t>(end - id.value);
    // The first two components share one number, 40 * first + second, so 1.2 gives 42. Below a
    // first component of 2 the second must stay under 40, or the number would split differently
    // when it is read.
    if (count < 2 || id.value[0] > 2 || (id.value[0] < 2 && id.value[1] > 39))
        return CC_ERROR_INVALID_ARGUMENTS;
    if (count > kMaxComponents)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    AppendComponent(40u * static_cast<unsigned>(id.value[0]) + static_cast<unsigned>(id.value[1]),
                    out);
    for (const int* component = id.value + 2; component != end; ++component)
        AppendComponent(static_cast<std::uint32_t>(*component), out);
    return 0;
}

int AppendOctets(const AsnTemplateEntry& entry, Octets& out) {
    if (!entry.arg)
        return CC_ERROR_INVALID_ARGUMENTS;
    const auto* const octets = static_cast<const std::uint8_t*>(entry.parm);
    const std::size_t length = *static_cast<const std::size_t*>(entry.arg);
    // Needed so that a number with its top bit set isn't taken as negative; DecodeOctets removes
    // this octet again.
    if ((entry.flags & ASN1_UNSIGNED) != 0 && length != 0 && octets[0] >= 0x80)
        out.push_back(0);
    out.insert(out.end(), octets, octets + length);
    return 0;
}

int AppendFromCallback(CodecContext* context, const AsnTemplateEntry& entry, Octets& out,
                       int depth) {
    // The callback hands its content out through this object. It is appended only when the
    // callback succeeds, and a negative result goes on to the caller.
    OwnedOctets content;
    const int result = reinterpret_cast<AsnEncodeCallback>(entry.parm)(
        context, entry.arg, content.Out(), content.OutLength(), depth + 1);
    if (result >= 0)
        out.insert(out.end(), content.data(), content.data() + content.size());
    return result;
}

int AppendValue(CodecContext* context, const AsnTemplateEntry& entry, Octets& out, int depth) {
    // Comes before the check of parm because a NULL has no value to point at.
    if (entry.type == ASN1_NULL)
        return 0;
    if (!entry.parm)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    switch (entry.type) {
    case ASN1_BOOLEAN:
        out.push_back(*static_cast<const int*>(entry.parm) != 0 ? 0xFF : 0x00);
        return 0;
    case ASN1_INTEGER:
    case ASN1_ENUMERATED:
        AppendInteger(*static_cast<const int*>(entry.parm), out);
        return 0;
    case ASN1_BIT_STRING:
    case ASN1_BIT_STRING_NI:
        if (!entry.arg)
            return CC_ERROR_INVALID_ARGUMENTS;
        return AppendBits(static_cast<const std::uint8_t*>(entry.parm),
                          *static_cast<const std::size_t*>(entry.arg),
                          entry.type == ASN1_BIT_STRING, out);
    case ASN1_BIT_FIELD:
        if (!entry.arg || *static_cast<const std::size_t*>(entry.arg) != sizeof(unsigned))
            return CC_ERROR_BUFFER_TOO_SMALL;
        return AppendBitField(*static_cast<const unsigned*>(entry.parm), out);
    case ASN1_OCTET_STRING:
    case ASN1_UTF8STRING:
    case ASN1_PRINTABLESTRING:
    case ASN1_GENERALIZEDTIME:
        return AppendOctets(entry, out);
    case ASN1_OBJECT:
        return AppendObjectId(*static_cast<const ObjectIdRecord*>(entry.parm), out);
    case ASN1_STRUCT:
        return AppendEncoded(context, static_cast<const AsnTemplateEntry*>(entry.parm), out,
                             depth + 1);
    case ASN1_PATH:
        return EncodePath(context, *static_cast<const P15Path*>(entry.parm), out, depth + 1);
    case ASN1_PKCS15_ID: {
        const auto& id = *static_cast<const P15Id*>(entry.parm);
        // The length in the record isn't relied on to fit: no more than the array holds is read.
        out.insert(out.end(), id.value, id.value + std::min(id.length, sizeof id.value));
        return 0;
    }
    case ASN1_PKCS15_OBJECT:
        return EncodeObject(context, *static_cast<P15ObjectBinding*>(entry.parm), out, depth + 1);
    case ASN1_ALGORITHM_ID:
        return EncodeAlgorithmId(context, *static_cast<const AlgorithmIdRecord*>(entry.parm), out,
                                 depth + 1);
    case ASN1_CALLBACK:
        return AppendFromCallback(context, entry, out, depth);
    default:
        return CC_ERROR_INVALID_ASN1_OBJECT;
    }
}

// Puts the header in front of finished content, which must be complete because the length precedes
// it. When it fails, out may already hold part of the element; HandOut drops such octets.
int AppendElement(std::uint32_t tag, const Octets& content, Octets& out) {
    const std::uint32_t number = tag & 0xFFFFFF;
    if (number >= kLongTag)
        return CC_ERROR_INVALID_ARGUMENTS;
    out.push_back(static_cast<std::uint8_t>(ClassOctet(tag) | number));
    const std::size_t length = content.size();
    if (length > UINT32_MAX)
        return CC_ERROR_INVALID_ARGUMENTS;
    // Lengths below 128 take one octet. Longer ones have an octet with the count of length octets
    // before them: 200 is 81 C8, and 256 is 82 01 00. The limit above keeps the count at four, the
    // most that cc_asn1_read_tag accepts.
    if (length < 0x80) {
        out.push_back(static_cast<std::uint8_t>(length));
    } else {
        int octets = 1;
        while (length >> (8 * octets) != 0)
            ++octets;
        out.push_back(static_cast<std::uint8_t>(0x80 | octets));
        for (int shift = 8 * (octets - 1); shift >= 0; shift -= 8)
            out.push_back(static_cast<std::uint8_t>(length >> shift));
    }
    out.insert(out.end(), content.begin(), content.end());
    return 0;
}

// Tells the entries for which an element without content is valid. For others, empty content is an
// error, and so is leaving them out when they aren't optional.
bool MayBeEmpty(const AsnTemplateEntry& entry) {
    return entry.type == ASN1_OCTET_STRING || entry.type == ASN1_PKCS15_ID ||
           entry.type == ASN1_NULL || (entry.tag & ASN1_CONSTRUCTED) != 0;
}

// Declared ahead because AppendChoice and AppendEntry call each other.
int AppendEntry(CodecContext* context, const AsnTemplateEntry& entry, Octets& out, int depth);

// Exactly one alternative must be marked as present; none or a second one is an error. The choice
// has no header of its own, so only the chosen entry is written.
int AppendChoice(CodecContext* context, const AsnTemplateEntry& choice, Octets& out, int depth) {
    const AsnTemplateEntry* chosen = nullptr;
    for (auto* alternative = static_cast<const AsnTemplateEntry*>(choice.parm);
         alternative && alternative->name; ++alternative) {
        if (!IsPresent(*alternative))
            continue;
        if (chosen)
            return CC_ERROR_INVALID_ASN1_OBJECT;
        chosen = alternative;
    }
    return chosen ? AppendEntry(context, *chosen, out, depth) : CC_ERROR_INVALID_ASN1_OBJECT;
}

// Writes one entry according to its flags. One that isn't marked as present is left out when
// optional, written as an empty element when its type allows that, and refused otherwise.
int AppendEntry(CodecContext* context, const AsnTemplateEntry& entry, Octets& out, int depth) {
    if (!IsPresent(entry)) {
        if (IsOptional(entry))
            return 0;
        return MayBeEmpty(entry) ? AppendElement(entry.tag, {}, out) : CC_ERROR_INVALID_ASN1_OBJECT;
    }
    if (entry.type == ASN1_CHOICE)
        return AppendChoice(context, entry, out, depth);
    // A kept element has its own header, so it is copied without the entry's tag.
    if (entry.type == ASN1_AS_IT_STANDS && entry.parm) {
        const auto& element = *static_cast<const DerRecord*>(entry.parm);
        out.insert(out.end(), element.value, element.value + element.length);
        return 0;
    }
    Octets content;
    const int result = AppendValue(context, entry, content, depth);
    if (result < 0)
        return result;
    if (content.empty() && !MayBeEmpty(entry))
        return CC_ERROR_INVALID_ASN1_OBJECT;
    return AppendElement(entry.tag, content, out);
}

} // namespace

// Appends to what out already holds, so that nested templates can add to their parent's content.
// On an error the entries before the bad one remain in out.
int AppendEncoded(CodecContext* context, const AsnTemplateEntry* entries, Octets& out, int depth) {
    if (depth > kMaxAsnDepth)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    for (; entries->name; ++entries) {
        const int result = AppendEntry(context, *entries, out, depth);
        if (result < 0)
            return result;
    }
    return 0;
}

bool ReadElement(const std::uint8_t* data, std::size_t left, Element& element) {
    element.content = data;
    // Both checks are needed: cc_asn1_read_tag also returns 0 at padding, and then the null
    // pointer alone tells that there is no element.
    return cc_asn1_read_tag(&element.content, left, &element.classOctet, &element.tag,
                            &element.length) == 0 &&
           element.content;
}

bool SkipElement(const std::uint8_t*& data, std::size_t& left) {
    Element element;
    if (!ReadElement(data, left, element))
        return false;
    left -= static_cast<std::size_t>(element.End() - data);
    data = element.End();
    return true;
}

int CopyOut(const Octets& octets, std::uint8_t** out, std::size_t* outLength) {
    DerRecord copy;
    const DerRecord source{const_cast<std::uint8_t*>(octets.data()), octets.size()};
    cc_der_copy(&copy, &source);
    // Without octets there is nothing to allocate, so a null result is a success then.
    if (!octets.empty() && !copy.value)
        return CC_ERROR_OUT_OF_MEMORY;
    *out = copy.value;
    *outLength = copy.length;
    return 0;
}

char* CopyText(const void* text, std::size_t length) {
    auto* const copy = static_cast<char*>(std::malloc(length + 1));
    if (!copy)
        return nullptr;
    std::copy_n(static_cast<const char*>(text), length, copy);
    copy[length] = 0;
    return copy;
}

// --- Single elements -----------------------------------------------------------------------------

int cc_asn1_read_tag(const std::uint8_t** data, std::size_t available, unsigned* classOctet,
                     unsigned* tag, std::size_t* length) {
    if (available < 2)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    const std::uint8_t* position = *data;
    const std::uint8_t* const end = position + available;
    *data = nullptr;
    const std::uint8_t identifier = *position++;
    // Padding isn't an error: the result is 0 while *data stays null, and the other outputs aren't
    // written. Callers must check the pointer before they use them.
    if (IsPadding(identifier))
        return 0;

    unsigned number = identifier & kLongTag;
    // The following octets are appended whole, with their continuation bits, behind the 0x1F: 7F
    // 49 gives the number 0x1F49. More than three are refused, which keeps the number within 32
    // bits.
    if (number == kLongTag) {
        std::uint8_t octet;
        int octets = 0;
        do {
            if (position == end || ++octets > 3)
                return CC_ERROR_INVALID_ASN1_OBJECT;
            octet = *position++;
            number = number << 8 | octet;
        } while ((octet & 0x80) != 0);
    }

    if (position == end)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    std::size_t contentLength = *position++;
    if (contentLength >= 0x80) {
        std::size_t octets = contentLength & 0x7F;
        // A count of 0 would mean content without a stated length, which isn't supported. Up to
        // four octets are read, once it is sure that they are there.
        if (octets == 0 || octets > 4 || octets > static_cast<std::size_t>(end - position))
            return CC_ERROR_INVALID_ASN1_OBJECT;
        contentLength = 0;
        for (; octets != 0; --octets)
            contentLength = contentLength << 8 | *position++;
    }
    // Content that would reach beyond the data is refused, so an element that was read lies wholly
    // within it. Element::End and the subtractions of lengths rely on that.
    if (contentLength > static_cast<std::size_t>(end - position))
        return CC_ERROR_INVALID_ASN1_OBJECT;

    *classOctet = identifier & (kClassBits | kConstructedBit);
    *tag = number;
    *length = contentLength;
    *data = position;
    return 0;
}

// Looks only at the next element. On a match it moves data and left behind the element and returns
// the content; otherwise both stay as they were. The tag is in the form of the templates, not that
// of cc_asn1_find_tag.
const std::uint8_t* cc_asn1_skip_tag(CodecContext*, const std::uint8_t** data, std::size_t* left,
                                     std::uint32_t tag, std::size_t* length) {
    Element element;
    if (!ReadElement(*data, *left, element) || element.classOctet != ClassOctet(tag) ||
        element.tag != (tag & 0xFFFFFF))
        return nullptr;
    *left -= static_cast<std::size_t>(element.End() - *data);
    *data = element.End();
    *length = element.length;
    return element.content;
}

const std::uint8_t* cc_asn1_verify_tag(CodecContext* context, const std::uint8_t* data,
                                       std::size_t dataLength, std::uint32_t tag,
                                       std::size_t* length) {
    // Data and length are copies here, so the caller's position doesn't move.
    return cc_asn1_skip_tag(context, &data, &dataLength, tag, length);
}

const std::uint8_t* cc_asn1_find_tag(CodecContext*, const std::uint8_t* data,
                                     std::size_t dataLength, unsigned tag, std::size_t* length) {
    // Goes through the elements of one level without looking into them, and stops at padding, at a
    // broken element or at the end.
    for (Element element; ReadElement(data, dataLength, element); SkipElement(data, dataLength)) {
        int shift = 0;
        // The tag is given as its identifier octets read as one number, so the class bits must be
        // moved up to the first octet. For 7F 49 the number is 0x1F49, the shift 8, and 0x60 << 8
        // | 0x1F49 gives 0x7F49.
        while (element.tag >> shift > kLongTag)
            shift += 8;
        if ((element.classOctet << shift | element.tag) == tag) {
            *length = element.length;
            return element.content;
        }
    }
    return nullptr;
}

int cc_asn1_put_tag(unsigned identifier, const std::uint8_t* data, std::size_t length,
                    std::uint8_t* out, std::size_t outSize, std::uint8_t** next) {
    // Writes only one identifier octet and the short form of the length, so content ends at 127
    // octets. The size is checked against 2 first, since outSize - 2 would otherwise wrap around.
    if (outSize < 2 || length >= 0x80 || length > outSize - 2)
        return CC_ERROR_INVALID_ARGUMENTS;
    out[0] = static_cast<std::uint8_t>(identifier);
    out[1] = static_cast<std::uint8_t>(length);
    std::copy_n(data, length, out + 2);
    if (next)
        *next = out + 2 + length;
    return 0;
}

// --- Templates -----------------------------------------------------------------------------------

void cc_copy_asn1_entry(const AsnTemplateEntry* source, AsnTemplateEntry* destination) {
    for (; source->name; ++source)
        *destination++ = *source;
    // The terminator is written too, so the destination needs one entry more than those with
    // names.
    destination->name = nullptr;
}

void cc_format_asn1_entry(AsnTemplateEntry* entry, void* parm, void* arg, int setPresent) {
    entry->parm = parm;
    entry->arg = arg;
    // The flag is only ever set here, not cleared, and decoding doesn't clear it either. A table
    // that is used again would still show what was found before, so each use should start with a
    // fresh copy.
    if (setPresent)
        entry->flags |= ASN1_PRESENT;
}

// With choice set, the entries are alternatives: the first that matches ends the search, and its
// index is the result. Otherwise they are a sequence in order, and the result is 0. The outputs
// next and left are written only on success.
int _cc_asn1_decode(CodecContext* context, AsnTemplateEntry* entries, const std::uint8_t* data,
                    std::size_t length, const std::uint8_t** next, std::size_t* left, int choice,
                    int depth) {
    if (depth > kMaxAsnDepth)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    Position position{data, length};
    // Only the caller's own data can end; a nested value that is empty lacks something.
    const int ended = depth == 0 ? CC_ERROR_ASN1_END_OF_CONTENTS : CC_ERROR_ASN1_OBJECT_NOT_FOUND;
    // Fewer than two octets can't hold an element. A template that demands nothing accepts that,
    // and no entry gets marked.
    if (length < 2 && AllOptional(entries)) {
        Report(position, next, left);
        return 0;
    }
    if (length == 0 || IsPadding(data[0]))
        return ended;
    if (length == 1)
        return CC_ERROR_ASN1_OBJECT_NOT_FOUND;

    for (int index = 0; entries[index].name; ++index) {
        AsnTemplateEntry& entry = entries[index];
        if (entry.type == ASN1_CHOICE) {
            // The alternatives move this position directly through the outputs. The index isn't
            // kept, and the choice's own entry isn't marked: look at the flags of its alternatives
            // to see which one was there.
            const int chosen =
                _cc_asn1_decode(context, static_cast<AsnTemplateEntry*>(entry.parm), position.data,
                                position.left, &position.data, &position.left, 1, depth + 1);
            if (chosen < 0)
                return chosen;
        } else {
            const int found = DecodeEntry(context, entry, position, depth);
            if (found < 0)
                return found;
            if (found == 0) {
                // The position hasn't moved, so the next entry is tried on the same element.
                if (choice || IsOptional(entry))
                    continue;
                return CC_ERROR_ASN1_OBJECT_NOT_FOUND;
            }
            entry.flags |= ASN1_PRESENT;
        }
        if (choice) {
            Report(position, next, left);
            return index;
        }
    }
    if (choice)
        return CC_ERROR_ASN1_OBJECT_NOT_FOUND;
    // Data behind the last entry is no error; the caller learns about it through next and left.
    Report(position, next, left);
    return 0;
}

int cc_asn1_decode(CodecContext* context, AsnTemplateEntry* entries, const std::uint8_t* data,
                   std::size_t length, const std::uint8_t** next, std::size_t* left) {
    return _cc_asn1_decode(context, entries, data, length, next, left, 0, 0);
}

int cc_asn1_decode_choice(CodecContext* context, AsnTemplateEntry* entries,
                          const std::uint8_t* data, std::size_t length, const std::uint8_t** next,
                          std::size_t* left) {
    return _cc_asn1_decode(context, entries, data, length, next, left, 1, 0);
}

int _cc_asn1_encode(CodecContext* context, const AsnTemplateEntry* entries, std::uint8_t** out,
                    std::size_t* outLength, int depth) {
    return HandOut(out, outLength,
                   [&](Octets& octets) { return AppendEncoded(context, entries, octets, depth); });
}

int cc_asn1_encode(CodecContext* context, const AsnTemplateEntry* entries, std::uint8_t** out,
                   std::size_t* outLength) {
    return _cc_asn1_encode(context, entries, out, outLength, 0);
}

// --- Contents of elements ------------------------------------------------------------------------

int cc_asn1_decode_integer(const std::uint8_t* content, std::size_t length, int* value) {
    // Up to four octets fill the int as they stand, and empty content gives 0. A larger number is
    // refused, not cut.
    if (length > sizeof(std::uint32_t))
        return CC_ERROR_INVALID_ASN1_OBJECT;
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < length; ++i)
        number = number << 8 | content[i];
    *value = static_cast<int>(number);
    return 0;
}

int cc_asn1_decode_object_id(const std::uint8_t* content, std::size_t length, ObjectIdRecord* id) {
    if (!content || !id || length == 0)
        return CC_ERROR_INVALID_ARGUMENTS;
    *id = ObjectIdRecord();
    std::size_t count = 0;
    std::uint32_t component = 0;
    for (std::size_t i = 0; i < length; ++i) {
        // Checked before the shift, so that seven more bits still fit an int: the largest value
        // that passes, 0xFFFFFF, becomes at most 0x7FFFFFFF.
        if (component > INT32_MAX >> 7)
            return CC_ERROR_NOT_SUPPORTED;
        component = component << 7 | (content[i] & 0x7F);
        if ((content[i] & 0x80) != 0)
            continue;
        if (count == 0) {
            // The first octets hold two components.
            const std::uint32_t first = std::min(component / 40, std::uint32_t{2});
            id->value[count++] = static_cast<int>(first);
            component -= 40 * first;
        }
        if (count == kMaxComponents)
            return CC_ERROR_NOT_SUPPORTED;
        id->value[count++] = static_cast<int>(component);
        component = 0;
    }
    // A continuation bit on the last octet means that a component is cut short. The record then
    // holds the components before it, so its contents count only when the result is 0.
    return (content[length - 1] & 0x80) != 0 ? CC_ERROR_INVALID_ASN1_OBJECT : 0;
}

int cc_asn1_decode_bit_string(const std::uint8_t* content, std::size_t length, void* out,
                              std::size_t outSize) {
    return DecodeBits(content, length, true, out, outSize);
}

int cc_asn1_decode_bit_string_ni(const std::uint8_t* content, std::size_t length, void* out,
                                 std::size_t outSize) {
    return DecodeBits(content, length, false, out, outSize);
}

// Overwrites out without freeing what it held, so clear it first when it owns memory. The two must
// be different records, as out is reset before in is read. Without memory out stays empty, which
// callers detect by comparing with the source.
void cc_der_copy(DerRecord* out, const DerRecord* in) {
    *out = {};
    if (!in->value || in->length == 0)
        return;
    out->value = static_cast<std::uint8_t*>(std::malloc(in->length));
    if (!out->value)
        return;
    std::memcpy(out->value, in->value, in->length);
    out->length = in->length;
}

// The value must be null or come from malloc. The record is empty afterwards, so clearing it again
// does no harm.
void cc_der_clear(DerRecord* der) {
    std::free(der->value);
    *der = {};
}

void cc_asn1_print_tags(const std::uint8_t* data, std::size_t length) {
    std::printf("Printing tags for buffer of length %d\n", static_cast<int>(length));
    unsigned classOctet = 0;
    unsigned tag = 0;
    std::size_t contentLength = 0;
    if (cc_asn1_read_tag(&data, length, &classOctet, &tag, &contentLength) < 0)
        std::printf("Error in decoding.");
}
