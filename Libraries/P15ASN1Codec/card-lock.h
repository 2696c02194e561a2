// Holds a card's lock for a scope. Result() is negative when it couldn't be had.
#pragma once

#include "P15ASN1Codec/card.h"

class CardLock {
public:
    explicit CardLock(cc_card* card) : m_card(card), m_result(cc_lock(card)) {}
    CardLock(const CardLock&) = delete;
    CardLock& operator=(const CardLock&) = delete;
    ~CardLock() {
        if (m_result == 0)
            cc_unlock(m_card);
    }
    int Result() const { return m_result; }

private:
    cc_card* m_card;
    int m_result;
};
