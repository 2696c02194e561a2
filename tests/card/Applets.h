// Which applet of a card is selected, and what it wants before.
#pragma once

#include "TestSupport.h"

#include <cstdint>

namespace test {

// Names are those that SELECT gives. After a reset the IAS applet is selected, but where it wants
// something first. Without it a card lets nobody see more than EF.CardAccess.
class Applets {
public:
    static const Bytes& Ias();
    static const Bytes& Other();

    void DemandChannel() { m_isChannelNeeded = true; }
    void DemandCsd(const Bytes& csd) { m_csd = csd; }
    void Reset();

    const Bytes& Selected() const { return m_selected; } // empty for none
    bool IsIasSelected() const { return m_selected == Ias(); }

    // Status words. The first one tells what selecting that name would give.
    std::uint16_t Check(const Bytes& name, bool hasChannel) const;
    std::uint16_t VerifyCsd(const Bytes& csd);
    // All names but the other applet's lead into the IAS applet.
    void Select(const Bytes& name);

private:
    Bytes m_selected = Ias();
    bool m_isChannelNeeded = false;
    Bytes m_csd;
    bool m_isCsdVerified = false;
};

} // namespace test
