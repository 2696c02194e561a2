#include "IAS/SRC/Channels/ChannelOpening.h"

#include "IAS/SRC/Commands/Card.h"

namespace IAS {

CChannelOpening::CChannelOpening(CCard& card, CIasSecureMessaging& channel, OnFailure onFailure)
    : m_card(card), m_channel(channel), m_before(card.secureMessageHandler()),
      m_onFailure(onFailure), m_isProprietary(card.proprietaryClass()),
      m_version(channel.iasVersion()), m_flags{{&channel, channel.flags()}} {
    if (m_before == &channel && !channel.active())
        card.smoff();
    // A channel made again in the middle would be one within this opening, and the card would have
    // forgotten what it began. One that protects nothing may not even exist any more: owners delete
    // those that failed.
    if (card.sm() && m_before != &channel) {
        m_flags.emplace_back(m_before, m_before->flags());
        m_before->setFlags(m_before->flags() & ~CSecureMessaging::Reestablish);
    }
    channel.setFlags((channel.flags() | CSecureMessaging::kProtection) &
                     ~CSecureMessaging::Reestablish);
    card.setProprietaryClass(false);
}

CChannelOpening::~CChannelOpening() {
    if (!m_isOpen)
        m_channel.resumeIasVersion(m_version);
    for (const auto& [channel, flags] : m_flags)
        channel->setFlags(flags);
    m_card.setProprietaryClass(m_isProprietary);
    if (m_isOpen)
        return;
    m_card.setSecureMessageHandler(m_before);
    if (m_onFailure == KeepProtection)
        return;
    m_card.smoff();
    m_channel.setActive(false);
}

void CChannelOpening::Serve() {
    m_card.setSecureMessageHandler(&m_channel);
    m_card.smon();
    m_channel.setActive(true);
    m_serves = true;
}

void CChannelOpening::Finish() {
    if (!m_serves)
        Serve();
    m_isOpen = true;
}

} // namespace IAS
