#include "IAS/SRC/CardInformation/CioAuthentication.h"

#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/CardInformation/CioDeviceAuth.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
namespace As = IASSCU::As;

template <>
std::initializer_list<CCioObjectFactory<CCioAuthentication>>
CCioObjectFactory<CCioAuthentication>::objFactories() {
    static constexpr std::initializer_list<CCioObjectFactory> kTypes = {
        CActualCioObjectFactory<CCioPasswordAuth, CCioAuthentication>,
        CActualCioObjectFactory<CCioBiometricAuth, CCioAuthentication>,
        CActualCioObjectFactory<CCioDummy<1, CCioAuthentication>, CCioAuthentication>,
        CActualCioObjectFactory<CCioExternalAuth, CCioAuthentication>,
        CActualCioObjectFactory<CCioInternalAuth, CCioAuthentication>,
    };
    return kTypes;
}

template <typename Self, typename Visit>
void CCioAuthentication::ClassAttributes::Members(Self& self, Visit visit) {
    visit("authId", self.authId);
    visit("authReference", self.authReference);
    visit("seIdentifier", self.seIdentifier);
}

CCioAuthentication::CCioAuthentication(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_class, CCioObject::classAttributes(record));
}

ByteVector CCioAuthentication::classAttributes() const {
    return IASSCU::WriteMembers(m_class).Octet();
}

CCioPasswordAuth::PadChar::Value CCioPasswordAuth::PadChar::Read(const CDerOctet& element) {
    const ByteVector contents = As::Octets::Read(element);
    Require(contents.size() == 1, VC::ExcFormatDecodingError);
    return contents[0];
}

CDerOctet CCioPasswordAuth::PadChar::Write(Value value) {
    return value ? As::Octets::Write(ByteVector(*value, 1)) : CDerOctet::null;
}

template <typename Self, typename Visit>
void CCioPasswordAuth::TypeAttributes::Members(Self& self, Visit visit) {
    visit("pwdFlags", self.flags);
    visit("pwdType", self.format);
    visit("minLength", self.minLength);
    visit("storedLength", self.storedLength);
    visit("maxLength", self.maxLength);
    visit("pwdReference", self.reference);
    visit("padChar", self.padChar);
    visit("lastPasswordChange", self.lastChange);
    visit("path", self.path);
    visit("verifDataHistoryLength", self.historyLength);
    visit("cioSecurityId", self.securityId);
}

CCioPasswordAuth::CCioPasswordAuth(const ByteVector& record) : CCioType(record) {
    IASSCU::ReadMembers(m_type, CDerOctet(CCioObject::typeAttributes(record)));
}

ByteVector CCioPasswordAuth::typeAttributes() const {
    Require(AreLengthsOfCard() || AreLengthsValid(), VC::ExcIllegalParameter);
    return IASSCU::WriteMembers(m_type).Octet();
}

// Other programs have their own idea of what is valid, and their records can be changed, too.
bool CCioPasswordAuth::AreLengthsOfCard() const {
    return m_type.format.IsAsRead() && m_type.minLength.IsAsRead() &&
           m_type.storedLength.IsAsRead() && (m_type.maxLength.IsAsRead() || maxLength() == -1);
}

bool CCioPasswordAuth::AreLengthsValid() const {
    if (pwdType() == -1 || minLength() == -1 || storedLength() == -1)
        return false;
    return maxLength() == -1 ||
           (minLength() <= maxLength() && (storedLength() == 0 || storedLength() >= maxLength()));
}

} // namespace IAS
