#include "IAS/SRC/Applet/DeviceAuth.h"

#include "IAS/SRC/Applet/SmDualAuth.h"

namespace IAS {

namespace {

using VC::ByteVector;

// Of an installation without keys for the card: it can't open a channel, but go on with one.
class CNoDeviceAuth : public CIasSecureMessaging {
public:
    void establish(CCard&) override { throw VC::CardFrameworkException(VC::ExcNoAccess); }
    bool active() const override { return m_isActive; }
    void reset() override { m_isActive = false; }
    void setActive(bool active) override { m_isActive = active; }

    ByteVector save() const override {
        return m_isActive ? CIasSecureMessaging::save() : ByteVector(0);
    }
    void restore(const ByteVector& record) override {
        if (record.empty())
            reset();
        else
            CIasSecureMessaging::restore(record);
    }

private:
    bool m_isActive = false;
};

} // namespace

DeviceAuth MakeDeviceAuth(const DeviceAuthCard& card) {
    auto channel = std::make_unique<VlmSmDualAuth<CNoDeviceAuth>>(card.selector);
    channel->setFlags(CSecureMessaging::kProtection | CSecureMessaging::Reestablish);
    return {std::move(channel), CBerTlv()};
}

} // namespace IAS
