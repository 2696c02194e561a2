// Owners for what the codec hands out, so that no caller has to free it.
#pragma once

#include <cstdlib>
#include <memory>

#include "P15ASN1Codec/pkcs15.h"

// For a std::unique_ptr to a record that the codec allocated, with the function that frees it.
template <auto Free>
struct CodecDeleter {
    template <class Record>
    void operator()(Record* record) const {
        Free(record);
    }
};

// A record of the caller's, with what the codec hangs onto it.
template <class Record, void (*Clear)(Record*)>
struct OwnedRecord : Record {
    OwnedRecord() = default;
    OwnedRecord(const OwnedRecord&) = delete;
    OwnedRecord& operator=(const OwnedRecord&) = delete;
    ~OwnedRecord() { Clear(this); }
};

using OwnedObject = OwnedRecord<cc_pkcs15_object, cc_pkcs15_clear_object>;
using OwnedTokenInfo = OwnedRecord<TokenInfoRecord, cc_pkcs15_clear_tokeninfo>;
using OwnedP15Card = OwnedRecord<P15CardRecord, cc_pkcs15_clear_lists>;

// A buffer with its length. Encoders get its `Out()` and `OutLength()`.
class OwnedOctets {
public:
    OwnedOctets() = default;
    OwnedOctets(const OwnedOctets&) = delete;
    OwnedOctets& operator=(const OwnedOctets&) = delete;
    ~OwnedOctets() { std::free(m_octets.value); }

    // Each frees what was held.
    std::uint8_t** Out() {
        cc_der_clear(&m_octets);
        return &m_octets.value;
    }
    std::size_t* OutLength() { return &m_octets.length; }

    const std::uint8_t* data() const { return m_octets.value; }
    std::size_t size() const { return m_octets.length; }

private:
    DerRecord m_octets;
};
