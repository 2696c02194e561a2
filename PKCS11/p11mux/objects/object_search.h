// Where a session's search in one object table stands.
#pragma once

#include "p11mux/objects/attribute_template.h"

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

// A session keeps one for each table; CObjectTable::SetFindTemplate starts it anew. What other
// sessions search for makes no difference to it.
class ObjectSearch {
    friend class CObjectTable;

    AttributeTemplate m_attributes;
    std::optional<CK_OBJECT_CLASS> m_class;
    std::optional<bool> m_isPrivate;
    CK_ULONG m_index = 0;                   // first the objects that are there, by their index
    std::uint64_t m_newest = 0;             // then those that came later, in the order they came
    std::vector<CK_OBJECT_HANDLE> m_unread; // then those that the module couldn't read before
    CK_ULONG m_changed = 0;     // one that the module has read anew meanwhile; 0 for none
    std::set<CK_ULONG> m_found; // by their index
};
