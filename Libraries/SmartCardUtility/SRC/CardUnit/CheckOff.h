// Makes a status word that tells of a lost card an ordinary answer, for the lifetime of an object.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"

namespace SCU {

class CheckOff {
public:
    using Switch = void (SCUBase::*)();

    CheckOff(SCUBase& scu, bool isOn, Switch off, Switch on) : m_rSCU(scu), m_isOn(isOn), m_on(on) {
        if (m_isOn)
            (m_rSCU.*off)();
    }
    ~CheckOff() {
        if (m_isOn)
            (m_rSCU.*m_on)();
    }
    CheckOff(const CheckOff&) = delete;
    CheckOff& operator=(const CheckOff&) = delete;

private:
    SCUBase& m_rSCU;
    const bool m_isOn;
    const Switch m_on;
};

inline CheckOff No6D00Check(SCUBase& scu) {
    return {scu, scu.Is6D00CheckEnabled_(), &SCUBase::Disable6D00Check_,
            &SCUBase::Enable6D00Check_};
}

inline CheckOff No6E00Check(SCUBase& scu) {
    return {scu, scu.Is6E00CheckEnabled_(), &SCUBase::Disable6E00Check_,
            &SCUBase::Enable6E00Check_};
}

} // namespace SCU
