// One object in an object table, and what the table keeps about it.
#pragma once

#include "p11mux/objects/objects.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <set>

struct CTableEntry {
    // The object starts without attributes. Its class and key type choose the rules it lives by,
    // for good, whatever its attributes say later. The class is one that CObjectTable has a place
    // for.
    CTableEntry(CK_OBJECT_CLASS itsClass, std::optional<CK_KEY_TYPE> keyType);

    CK_OBJECT_CLASS objectClass;
    std::unique_ptr<CP11Object> object;
    CK_OBJECT_HANDLE tokenObject = 0; // the module's handle; 0 for a session object
    CK_SESSION_HANDLE owner = 0;      // of a session object
    int sharedIndex = -1;             // in the table that processes share; -1 without a place there
    std::set<CK_ATTRIBUTE_TYPE> unread; // that the module couldn't read with the others
    bool isOutdated = false;            // must be read again before it is used
    std::uint64_t arrival = 0;          // rises with every entry of the table
};
