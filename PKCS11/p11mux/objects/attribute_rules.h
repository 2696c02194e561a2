// The tables in which the object classes state the rules for their attributes.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstddef>
#include <optional>
#include <string_view>

namespace attribute {

constexpr std::string_view kEmpty = "";
constexpr std::string_view kTrue("\1", 1);
constexpr std::string_view kFalse("\0", 1);
constexpr std::string_view kUnavailable("\xff\xff\xff\xff\xff\xff\xff\xff", sizeof(CK_ULONG));

// What C_SetAttributeValue may do.
enum class Change { None, Any, NotBackToFalse, NotBackToTrue };

enum class Kind {
    Plain,
    Text,      // zeros at the end don't count in a search
    Integer,   // in DER; zeros at its start don't count in a search
    TokenOnly, // an application can't give it to a new object
    Secret,    // withheld from applications as the object decides
    Encrypted, // a secret that is encrypted in memory
};

struct Rule {
    CK_ATTRIBUTE_TYPE type;
    std::optional<std::string_view> absent; // the value of an attribute that was never given
    Change change;
    Kind kind = Kind::Plain;
};

struct Table {
    template <std::size_t Count>
    constexpr Table(const Rule (&rules)[Count], const Table* baseTable)
        : first(rules), last(rules + Count), base(baseTable) {}

    const Rule* first;
    const Rule* last;
    const Table* base; // asked for types that aren't here
};

extern const Table commonTable;

} // namespace attribute
