/*
 * Keeps the selected applet and decides, in status words, whether a name may be selected. Check
 * changes nothing itself: Select has to follow it, and doesn't ask again.
 */
#include "Applets.h"

namespace test {

const Bytes& Applets::Ias() {
    static const Bytes name = FromHex("f04941532d41504c4554");
    return name;
}

const Bytes& Applets::Other() {
    static const Bytes name = FromHex("f04f544845522d41504c");
    return name;
}

void Applets::Reset() {
    m_isCsdVerified = false;
    m_selected = m_isChannelNeeded || !m_csd.empty() ? Bytes() : Ias();
}

std::uint16_t Applets::Check(const Bytes& name, bool hasChannel) const {
    if (name.empty() || name == Other())
        return 0x9000;
    if (m_isChannelNeeded && !hasChannel)
        return 0x6982;
    return m_csd.empty() || m_isCsdVerified ? 0x9000 : 0x6985;
}

std::uint16_t Applets::VerifyCsd(const Bytes& csd) {
    if (m_csd.empty())
        return 0x6d00;
    // A wrong value also takes back an earlier success, and Check refuses the IAS applet again.
    m_isCsdVerified = csd == m_csd;
    return m_isCsdVerified ? 0x9000 : 0x6300;
}

void Applets::Select(const Bytes& name) {
    m_selected = name.empty() || name == Other() ? name : Ias();
}

} // namespace test
