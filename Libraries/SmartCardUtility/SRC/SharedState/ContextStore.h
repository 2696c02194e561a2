// Binds this process to the card sessions that all processes share, one for each reader.
//
// The context of a reader is opened once per connection to its card and released once per
// connection. What it holds is in SharedContext.h.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedContext.h"

#include <cstdint>
#include <string>

namespace SCU {

// All operations may be called from any thread, but not by a thread that holds the cache of card
// files. Where they need the system's shared memory and don't get it they throw
// SharingException.
class ContextStore {
public:
    // The key under which the context of that reader goes, and back. Touch nothing.
    static std::string MakeUniqueId(const std::string& name);
    static std::string ReaderOf(const std::string& key);

    // Opens one connection of this process to the reader's context; gives its key.
    static std::string CreateContext(const std::string& name);

    // The context of a key, joined again when this process has left it, which opens no connection.
    // The reference holds until ReleaseAll; the context may become invalid meanwhile. An invalid
    // context for an empty key, and for a new key whose memory can't be had.
    static SharedContext& GetContext(const std::string& key);

    // Closes one connection. With the last one of all processes the context is wiped. Nothing
    // happens when the connection's session has ended before; 0 stands for the present one.
    static void ReleaseContext(const std::string& key, std::uint64_t session = 0);

    // Wipes the context for every process, because its card has gone. Nothing happens when this
    // process has no context of that key.
    static void InvalidateContext(const std::string& key);

    // Closes all connections of this process, unless the system refuses the lock. References still
    // hold.
    static void LeaveAll();
    // The same, and frees the contexts. To be called before the library is unloaded, when no other
    // thread uses them any more.
    static void ReleaseAll();

private:
    struct Entry;

    static SharedContext* Find(const std::string& key);
    static SharedContext& Open(const std::string& key);

    static Entry* s_first;
};

} // namespace SCU
