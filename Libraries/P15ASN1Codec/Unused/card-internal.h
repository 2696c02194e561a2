// What the files of the card layer share: the way to the card's operations, and an owner of its
// lock.
#pragma once

#include <cstdlib>

#include "P15ASN1Codec/Unused/card.h"

// Hands a call to the card's operation of the same purpose.
template <class... Parameters, class... Arguments>
int Forward(int (*CardOperations::*operation)(cc_card*, Parameters...), cc_card* card,
            Arguments... arguments) {
    if (!card)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (!card->connection || !(card->connection->operations.*operation))
        return CC_ERROR_NOT_SUPPORTED;
    return (card->connection->operations.*operation)(card, arguments...);
}

// Keeps an empty record behind the last one. False without memory.
template <class Record>
bool AppendToArray(Record*& array, std::size_t& count, const Record& record) {
    auto* const grown = static_cast<Record*>(std::realloc(array, (count + 2) * sizeof(Record)));
    if (!grown)
        return false;
    array = grown;
    array[count] = record;
    array[++count] = Record();
    return true;
}

// Holds a lock while it lives, if the result is 0.
template <auto Lock, auto Unlock>
class ScopedLock {
public:
    explicit ScopedLock(cc_card* card) : m_card(card), m_result(Lock(card)) {}
    ScopedLock(const ScopedLock&) = delete;
    ScopedLock& operator=(const ScopedLock&) = delete;
    ~ScopedLock() {
        if (m_result == 0)
            Unlock(m_card);
    }
    int Result() const { return m_result; }

private:
    cc_card* m_card;
    int m_result;
};

using CardLock = ScopedLock<cc_lock, cc_unlock>;
