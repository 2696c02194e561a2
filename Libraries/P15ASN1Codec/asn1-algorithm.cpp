/*
 * Turns algorithm identifiers, an object identifier with optional parameters, into records and
 * back. One table joins an algorithm's number and identifier with the functions that decode,
 * encode and free its parameters. Decoding reads the identifier and passes the rest of the input
 * to the function found there; encoding appends the identifier and then the parameters to the same
 * octets. PBKDF2 and PBES2 parameters hold algorithm identifiers themselves, so records nest, and
 * depth is handed down through the calls. A record owns its parameters until
 * cc_asn1_clear_algorithm_id releases them through the table.
 */
#include "P15ASN1Codec/asn1-algorithm.h"

#include <charconv>
#include <cstring>
#include <initializer_list>

#include "P15ASN1Codec/asn1-internal.h"

namespace {

// Places that are not filled keep the record's default, which is negative and marks the end. In
// the constexpr table below, too many components stop the build instead of writing past the array.
constexpr ObjectIdRecord Id(std::initializer_list<int> components) {
    ObjectIdRecord id;
    std::size_t index = 0;
    for (int component : components)
        id.value[index++] = component;
    return id;
}

// --- Parameters ----------------------------------------------------------------------------------

struct InitialVector {
    std::uint8_t octets[8] = {};
};

const AsnTemplateEntry kInitialVector[] = {{"iv", ASN1_OCTET_STRING, 4}, {}};

// The SEQUENCE around the PBKDF2 and PBES2 parameters. What it contains is bound for each call by
// DecodeSequence and EncodeSequence.
const AsnTemplateEntry kParameters[] = {{"parameters", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kPbkdf2Content[] = {
    {"salt", ASN1_OCTET_STRING, 4, ASN1_ALLOC},
    {"iterationCount", ASN1_INTEGER, 2},
    {"keyLength", ASN1_INTEGER, 2, ASN1_OPTIONAL},
    {"prf", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {}};

const AsnTemplateEntry kPbes2Content[] = {
    {"keyDerivationAlg", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
    {"keyEncryptionAlg", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
    {}};

// Accepts exactly eight octets. Seven leave size at 7 and nine use the spare octet, and both are
// refused. iv is written only after the check, so it is unchanged on failure.
int DecodeParameters(CodecContext* context, const std::uint8_t* data, std::size_t length,
                     InitialVector& iv, int depth) {
    // With room for one more, so that a longer one is noticed.
    std::uint8_t octets[sizeof iv.octets + 1];
    // Goes in as the room available and comes back as the length that was read.
    std::size_t size = sizeof octets;
    BoundTemplate entries(kInitialVector);
    entries.Bind(0, octets, &size);
    const int result =
        _cc_asn1_decode(context, entries.Entries(), data, length, nullptr, nullptr, 0, depth);
    if (result < 0 || size != sizeof iv.octets)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    std::memcpy(iv.octets, octets, sizeof iv.octets);
    return 0;
}

int EncodeParameters(CodecContext* context, InitialVector& iv, Octets& out, int depth) {
    std::size_t size = sizeof iv.octets;
    BoundTemplate entries(kInitialVector);
    entries.Bind(0, iv.octets, &size, true);
    return AppendEncoded(context, entries.Entries(), out, depth);
}

// Nothing in the vector is allocated separately, but Free calls this for every parameter type, so
// the overload has to exist.
void ClearParameters(InitialVector&) {}

// The content must already be bound to its variables, which are filled during this call.
int DecodeSequence(CodecContext* context, AsnTemplateEntry* content, const std::uint8_t* data,
                   std::size_t length, int depth) {
    BoundTemplate entries(kParameters);
    entries.Bind(0, content);
    return _cc_asn1_decode(context, entries.Entries(), data, length, nullptr, nullptr, 0, depth);
}

int EncodeSequence(CodecContext* context, AsnTemplateEntry* content, Octets& out, int depth) {
    BoundTemplate entries(kParameters);
    entries.Bind(0, content, nullptr, true);
    return AppendEncoded(context, entries.Entries(), out, depth);
}

// Binds the fields for writing, where the last argument tells whether a field is present. A key
// length of 0 and the function ALGORITHM_SHA1 stand for the defaults and are left out of the
// output.
struct Pbkdf2Template : BoundTemplate<5> {
    explicit Pbkdf2Template(Pbkdf2Params& parameters) : BoundTemplate(kPbkdf2Content) {
        Bind(0, parameters.salt.value, &parameters.salt.length, parameters.salt.length != 0);
        Bind(1, &parameters.iterations, nullptr, true);
        Bind(2, &parameters.keyLength, nullptr, parameters.keyLength != 0);
        Bind(3, &parameters.prf, nullptr, parameters.prf.algorithm != ALGORITHM_SHA1);
    }
};

int DecodeParameters(CodecContext* context, const std::uint8_t* data, std::size_t length,
                     Pbkdf2Params& parameters, int depth) {
    Pbkdf2Template content(parameters);
    // Replaces the binding of the salt: encoding needs the octets themselves, while decoding with
    // ASN1_ALLOC needs the address of the pointer, to store a new buffer there.
    content.Bind(0, &parameters.salt.value, &parameters.salt.length);
    return DecodeSequence(context, content.Entries(), data, length, depth);
}

int EncodeParameters(CodecContext* context, Pbkdf2Params& parameters, Octets& out, int depth) {
    // The temporary template lives until the call returns, so the entries stay valid while they
    // are used.
    return EncodeSequence(context, Pbkdf2Template(parameters).Entries(), out, depth);
}

// Both the salt and the parameters of the nested function are allocated, so they must go before
// the record that points to them.
void ClearParameters(Pbkdf2Params& parameters) {
    cc_der_clear(&parameters.salt);
    cc_asn1_clear_algorithm_id(&parameters.prf);
}

// Both algorithms are mandatory and bound by address, so the parameters must outlive the template.
struct Pbes2Template : BoundTemplate<3> {
    explicit Pbes2Template(Pbes2Params& parameters) : BoundTemplate(kPbes2Content) {
        Bind(0, &parameters.derivation, nullptr, true);
        Bind(1, &parameters.encryption, nullptr, true);
    }
};

int DecodeParameters(CodecContext* context, const std::uint8_t* data, std::size_t length,
                     Pbes2Params& parameters, int depth) {
    return DecodeSequence(context, Pbes2Template(parameters).Entries(), data, length, depth);
}

int EncodeParameters(CodecContext* context, Pbes2Params& parameters, Octets& out, int depth) {
    return EncodeSequence(context, Pbes2Template(parameters).Entries(), out, depth);
}

void ClearParameters(Pbes2Params& parameters) {
    cc_asn1_clear_algorithm_id(&parameters.derivation);
    cc_asn1_clear_algorithm_id(&parameters.encryption);
}

// --- The algorithms ------------------------------------------------------------------------------

struct AlgorithmEntry {
    // Not unique: ALGORITHM_SHA1 has three entries, one for each identifier it is known by.
    int number;
    ObjectIdRecord id;
    // Null for algorithms without parameters.
    int (*decode)(CodecContext*, const std::uint8_t*, std::size_t, void** parameters, int depth);
    int (*encode)(CodecContext*, void* parameters, Octets&, int depth);
    void (*free)(void* parameters);
};

// Clears what the parameters own before the record itself. The record must come from NewRecord
// with the same type, because the pointer carries none.
template <class Parameters>
void Free(void* parameters) {
    ClearParameters(*static_cast<Parameters*>(parameters));
    std::free(parameters);
}

// Passes ownership to the caller only on success. After a failure the partly filled record is
// freed and *parameters is left untouched.
template <class Parameters>
int Decode(CodecContext* context, const std::uint8_t* data, std::size_t length, void** parameters,
           int depth) {
    auto* const decoded = NewRecord<Parameters>();
    if (!decoded)
        return CC_ERROR_OUT_OF_MEMORY;
    const int result = DecodeParameters(context, data, length, *decoded, depth);
    if (result < 0)
        Free<Parameters>(decoded);
    else
        *parameters = decoded;
    return result;
}

template <class Parameters>
int Encode(CodecContext* context, void* parameters, Octets& out, int depth) {
    return EncodeParameters(context, *static_cast<Parameters*>(parameters), out, depth);
}

// Ties the number to one parameter type. The three functions cast from void*, so a record with
// this number must hold parameters of just that type.
template <class Parameters>
constexpr AlgorithmEntry WithParameters(int number, const ObjectIdRecord& id) {
    return {number, id, Decode<Parameters>, Encode<Parameters>, Free<Parameters>};
}

constexpr AlgorithmEntry WithoutParameters(int number, const ObjectIdRecord& id) {
    return {number, id, nullptr, nullptr, nullptr};
}

// Order matters where a number repeats, because a search by number stops at the first match. SHA-1
// set by number alone is written as 1.2.840.113549.2.7, while all three identifiers are understood
// when read.
constexpr AlgorithmEntry kAlgorithms[] = {
    WithoutParameters(ALGORITHM_SHA1, Id({1, 2, 840, 113549, 2, 7})),
    WithoutParameters(ALGORITHM_SHA1, Id({1, 3, 6, 1, 5, 5, 8, 1, 2})),
    WithoutParameters(ALGORITHM_SHA1, Id({1, 3, 14, 3, 2, 26})),
    WithoutParameters(ALGORITHM_MD5, Id({1, 2, 840, 113549, 2, 5})),
    WithoutParameters(ALGORITHM_DSA, Id({1, 2, 840, 10040, 4, 3})),
    WithoutParameters(ALGORITHM_RSA, Id({1, 2, 840, 113549, 1, 1, 1})),
    WithParameters<InitialVector>(ALGORITHM_DES, Id({1, 3, 14, 3, 2, 7})),
    WithParameters<InitialVector>(ALGORITHM_3DES, Id({1, 2, 840, 113549, 3, 7})),
    WithParameters<Pbkdf2Params>(ALGORITHM_PBKDF2, Id({1, 2, 840, 113549, 1, 5, 12})),
    WithParameters<Pbes2Params>(ALGORITHM_PBES2, Id({1, 2, 840, 113549, 1, 5, 13})),
};

const AlgorithmEntry* FindById(const ObjectIdRecord& id) {
    for (const AlgorithmEntry& entry : kAlgorithms)
        if (cc_compare_oid(&entry.id, &id))
            return &entry;
    return nullptr;
}

// A negative number means that the algorithm is known only by its identifier, so that is searched
// for instead. Null means that neither leads to an entry.
const AlgorithmEntry* Find(const AlgorithmIdRecord& id) {
    if (id.algorithm < 0)
        return FindById(id.id);
    for (const AlgorithmEntry& entry : kAlgorithms)
        if (entry.number == id.algorithm)
            return &entry;
    return nullptr;
}

const AsnTemplateEntry kAlgorithmId[] = {
    {"algorithm", ASN1_OBJECT, 6}, {"nullParam", ASN1_NULL, 5, ASN1_OPTIONAL}, {}};

} // namespace

// Reads dotted decimal text, so "1.2.840" gives 1, 2, 840. Empty text, a dot at the end as in
// "1.2.", other characters, or more components than the record holds are errors, and the record is
// then left empty.
int cc_format_oid(ObjectIdRecord* id, const char* text) {
    if (!id || !text)
        return CC_ERROR_INVALID_ARGUMENTS;
    *id = ObjectIdRecord();
    const char* const end = text + std::strlen(text);
    for (int& component : id->value) {
        const auto [next, error] = std::from_chars(text, end, component);
        // std::from_chars accepts a minus sign, but a negative component would be taken for the
        // end of the identifier.
        if (error != std::errc() || component < 0)
            break;
        if (next == end)
            return 0;
        if (*next != '.')
            break;
        text = next + 1;
    }
    *id = ObjectIdRecord();
    return CC_ERROR_INVALID_ARGUMENTS;
}

// Returns 1 for equal identifiers and 0 for others. 1.2 and 1.2.840 differ at the third place,
// where one has ended and the other has not. Two empty identifiers count as equal.
int cc_compare_oid(const ObjectIdRecord* a, const ObjectIdRecord* b) {
    for (std::size_t i = 0; i < std::size(a->value); ++i) {
        if (a->value[i] < 0 && b->value[i] < 0)
            return 1;
        if (a->value[i] != b->value[i])
            return 0;
    }
    return 1;
}

// Reads the content of an algorithm identifier, without its outer SEQUENCE. Parameters already in
// the record are overwritten and not freed, so it has to be empty or cleared beforehand.
int cc_asn1_decode_algorithm_id(CodecContext* context, const std::uint8_t* content,
                                std::size_t length, AlgorithmIdRecord* id, int depth) {
    BoundTemplate entries(kAlgorithmId);
    entries.Bind(0, &id->id);
    // content and length are passed again as outputs and then describe what follows the
    // identifier, which is where the parameters begin.
    int result =
        _cc_asn1_decode(context, entries.Entries(), content, length, &content, &length, 0, depth);
    // Set before the first return, so a record whose algorithm is unknown or could not be read
    // never keeps an old number.
    id->algorithm = -1;
    if (result == CC_ERROR_NOT_SUPPORTED) {
        // No known algorithm has an identifier that large.
        id->id = ObjectIdRecord();
        return 0;
    }
    if (result < 0)
        return result;
    const AlgorithmEntry* const entry = FindById(id->id);
    // An unknown algorithm is not an error: its identifier stays in the record, the number stays
    // -1 and its parameters are skipped.
    if (!entry)
        return 0;
    // A NULL where this algorithm needs real parameters is an error.
    if (entry->decode)
        result = entries.Found(1) ? CC_ERROR_INVALID_ASN1_OBJECT
                                  : entry->decode(context, content, length, &id->parameters, depth);
    // The number is given only once the parameters have been read too.
    if (result == 0)
        id->algorithm = entry->number;
    return result;
}

// Appends identifier and parameters to out without a SEQUENCE around them. If the parameters fail,
// out already holds the identifier.
int EncodeAlgorithmId(CodecContext* context, const AlgorithmIdRecord& id, Octets& out, int depth) {
    const AlgorithmEntry* const entry = Find(id);
    if (!entry)
        return CC_ERROR_INVALID_ARGUMENTS;
    const bool hasParameters = id.parameters && entry->encode;
    // An identifier in the record takes precedence over the table's. A SHA-1 record read as
    // 1.3.14.3.2.26 is therefore written with the same identifier, not with the first one listed.
    ObjectIdRecord written = id.id.value[0] < 0 ? entry->id : id.id;
    BoundTemplate entries(kAlgorithmId);
    entries.Bind(0, &written, nullptr, true);
    // NULL takes the place of the parameters, both for algorithms that have none, such as RSA, and
    // for records in which they are not set.
    entries.Bind(1, nullptr, nullptr, !hasParameters);
    const int result = AppendEncoded(context, entries.Entries(), out, depth);
    if (result < 0 || !hasParameters)
        return result;
    return entry->encode(context, id.parameters, out, depth);
}

int cc_asn1_encode_algorithm_id(CodecContext* context, std::uint8_t** out, std::size_t* outLength,
                                const AlgorithmIdRecord* id, int depth) {
    return HandOut(out, outLength,
                   [&](Octets& octets) { return EncodeAlgorithmId(context, *id, octets, depth); });
}

// The function that frees the parameters is found by the record's number or identifier, so these
// must not change while parameters are held. The pointer is reset, so clearing twice does no harm.
void cc_asn1_clear_algorithm_id(AlgorithmIdRecord* id) {
    const AlgorithmEntry* const entry = Find(*id);
    if (entry && entry->free && id->parameters)
        entry->free(id->parameters);
    id->parameters = nullptr;
}
