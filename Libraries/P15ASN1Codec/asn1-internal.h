// What the files of the codec share: templates bound to values, and the types of values that the
// engine leaves to others.
#pragma once

#include <cstdlib>
#include <new>
#include <type_traits>
#include <vector>

#include "P15ASN1Codec/pkcs15.h"

struct AlgorithmIdRecord;

using namespace asn;

// Content that is nested deeper is refused.
constexpr int kMaxAsnDepth = 24;

using Octets = std::vector<std::uint8_t>;

// A copy of a template table, whose entries get their values.
template <std::size_t N>
class BoundTemplate {
public:
    explicit BoundTemplate(const AsnTemplateEntry (&table)[N]) {
        cc_copy_asn1_entry(table, m_entries);
    }
    BoundTemplate(const BoundTemplate&) = delete;
    BoundTemplate& operator=(const BoundTemplate&) = delete;

    // Where the value is, and for encoding whether there is one.
    void Bind(std::size_t index, void* parm, void* arg = nullptr, bool present = false) {
        cc_format_asn1_entry(&m_entries[index], parm, arg, present);
    }
    // For entries of the type ASN1_BIT_FIELD.
    void BindBits(std::size_t index, unsigned& bits, bool present = false) {
        static constexpr std::size_t kSize = sizeof bits;
        Bind(index, &bits, const_cast<std::size_t*>(&kSize), present);
    }
    // An element as it stands, written when there is one.
    void Keep(std::size_t index, DerRecord& element) {
        Bind(index, &element, nullptr, element.length != 0);
    }
    bool Found(std::size_t index) const { return (m_entries[index].flags & ASN1_PRESENT) != 0; }
    AsnTemplateEntry* Entries() { return m_entries; }

private:
    AsnTemplateEntry m_entries[N];
};

// What an ASN1_PKCS15_OBJECT entry points at: the templates of the attributes, and the values.
struct P15ObjectBinding {
    cc_pkcs15_object* object;
    AsnTemplateEntry* classAttributes;
    AsnTemplateEntry* typeAttributes;
    KeptElements* kept;
};

struct Element {
    unsigned classOctet = 0;
    unsigned tag = 0;
    const std::uint8_t* content = nullptr;
    std::size_t length = 0;

    const std::uint8_t* End() const { return content + length; }
};
// False when there is no whole one.
bool ReadElement(const std::uint8_t* data, std::size_t left, Element& element);
// Moves behind the next element, whatever it is; false when there is no whole one.
bool SkipElement(const std::uint8_t*& data, std::size_t& left);

// Appends the content that a template tells. Throws std::bad_alloc.
int AppendEncoded(CodecContext* context, const AsnTemplateEntry* entries, Octets& out, int depth);

int DecodePath(CodecContext* context, const std::uint8_t* content, std::size_t length,
               P15Path& path, int depth);
int EncodePath(CodecContext* context, const P15Path& path, Octets& out, int depth);
int DecodeObject(CodecContext* context, const std::uint8_t* content, std::size_t length,
                 P15ObjectBinding& binding, int depth);
int EncodeObject(CodecContext* context, P15ObjectBinding& binding, Octets& out, int depth);
int EncodeAlgorithmId(CodecContext* context, const AlgorithmIdRecord& id, Octets& out, int depth);

// The record is the list's; null without memory.
DfRecord* AppendDf(P15CardRecord* card, int type, const P15Path& path);

// Hands the octets out as malloc memory.
int CopyOut(const Octets& octets, std::uint8_t** out, std::size_t* outLength);
// The same for the octets that `encode(Octets&)` writes, which may throw std::bad_alloc.
template <class Encode>
int HandOut(std::uint8_t** out, std::size_t* outLength, Encode encode) {
    *out = nullptr;
    *outLength = 0;
    try {
        Octets octets;
        const int result = encode(octets);
        return result < 0 ? result : CopyOut(octets, out, outLength);
    } catch (const std::bad_alloc&) {
        return CC_ERROR_OUT_OF_MEMORY;
    }
}

// A record with its default values in malloc memory, as callers free it; null without memory.
template <class Record>
Record* NewRecord() {
    static_assert(std::is_trivially_destructible_v<Record>);
    void* memory = std::malloc(sizeof(Record));
    return memory ? new (memory) Record() : nullptr;
}

// A copy with a terminator; null without memory.
char* CopyText(const void* text, std::size_t length);
