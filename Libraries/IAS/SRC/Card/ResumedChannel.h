// A channel that somebody else has opened.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"

namespace IAS {

// Protects commands for as long as the card knows the channel; it can't be opened again.
class ResumedChannel : public CIasSecureMessaging {
public:
    // From what `save` gave; throws like `restore`.
    explicit ResumedChannel(const VC::ByteVector& record) {
        setFlags(kProtection);
        restore(record);
    }

    bool active() const override { return m_isActive; }
    void setActive(bool active) override { m_isActive = active; }
    void reset() override { m_isActive = false; }
    void establish(CCard&) override { throw VC::CardFrameworkException(VC::ExcFail); }

private:
    bool m_isActive = false;
};

} // namespace IAS
