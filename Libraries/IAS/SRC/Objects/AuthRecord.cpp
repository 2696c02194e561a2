/*
 * Reads the record through its handle at each use, so that changes by others are seen, and finds
 * it again by its identifier when the handle has ended. Current() remembers that identifier at the
 * first successful read; the other methods build on it.
 */
#include "IAS/SRC/Objects/AuthRecord.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <cstring>

namespace IAS {

// While the user is asked another user's program may change the card, which ends all handles.
const CCioAuthentication* AuthRecord::Find() const {
    try {
        return m_card.getRecord<CCioAuthentication>(m_handle);
    } catch (const VC::CardFrameworkException& failure) {
        // Before the first read there is no identifier to search by, and a failure other than
        // ExcFail isn't taken for an ended handle.
        if (m_authId.empty() || std::strcmp(failure.GetDebugMessage(), VC::ExcFail) != 0)
            throw;
    }
    m_handle = m_card.authenticationFromId(cia(), m_authId);
    return m_card.getRecord<CCioAuthentication>(m_handle);
}

const CCioAuthentication& AuthRecord::Current() const {
    const CCioAuthentication* const record = Find();
    VC::Require(record != nullptr, VC::ExcObjectNotFound);
    if (m_authId.empty())
        m_authId = record->authId();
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
        // Reading the present record may throw as well, so one that has gone gives false too.
        if (changed.encode() != Current().encode())
            m_card.updateRecord<CCioAuthentication>(m_handle, changed);
        return true;
    } catch (...) {
        SCU_TRACE(WARNING, "The record of an authentication can't be changed");
        return false;
    }
}

} // namespace IAS
