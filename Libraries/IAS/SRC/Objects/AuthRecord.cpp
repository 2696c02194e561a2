#include "IAS/SRC/Objects/AuthRecord.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"

namespace IAS {

const CCioAuthentication& AuthRecord::Current() const {
    const CCioAuthentication* const record = m_card.getAuthentication(m_handle);
    VC::Require(record != nullptr, VC::ExcObjectNotFound);
    return *record;
}

CCioSecurityCondition AuthRecord::Condition(int accessMode) const {
    return VlmCard::scOfObject(Current(), accessMode);
}

void AuthRecord::Establish(int accessMode) const {
    m_card.establishSC(cia(), Condition(accessMode), false);
}

void AuthRecord::SelectFolder() const {
    m_card.selectDF(m_card.iasPath(cia()), nullptr);
}

void AuthRecord::BeginTry() const {
    m_card.updateMarker(TriesMarker);
    m_card.leaveOtherAid();
    SelectFolder();
}

bool AuthRecord::Write(const CCioAuthentication& changed) const {
    try {
        if (changed.encode() != Current().encode())
            m_card.updateAuthentication(m_handle, changed);
        return true;
    } catch (...) {
        SCU_TRACE(WARNING, "The record of an authentication can't be changed");
        return false;
    }
}

} // namespace IAS
