// Keeps commands from being sent again for the lifetime of the object, also when the card has
// dropped the channel.
#pragma once

#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/SecureMessaging.h"

namespace IAS {

// For answers to a challenge: the card takes each only once, and counts the second as a wrong one.
// The card and its channel must outlive it. Does nothing for what isn't an answer.
class SentOnce {
public:
    explicit SentOnce(const CCard& card, bool isAnswer = true)
        : m_channel(isAnswer ? card.secureMessageHandler() : nullptr),
          m_flags(m_channel != nullptr ? m_channel->flags() : 0) {
        if (m_channel != nullptr)
            m_channel->setFlags(m_flags & ~CSecureMessaging::Reestablish);
    }
    ~SentOnce() {
        if (m_channel != nullptr)
            m_channel->setFlags(m_flags);
    }
    SentOnce(const SentOnce&) = delete;
    SentOnce& operator=(const SentOnce&) = delete;

private:
    CSecureMessaging* const m_channel;
    const int m_flags;
};

} // namespace IAS
