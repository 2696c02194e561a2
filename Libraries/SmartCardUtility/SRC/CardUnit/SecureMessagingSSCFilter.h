// Protects the commands that need it, on a secure channel that all processes share.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/ISCU.h"
#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"

#include <memory>

namespace SCU {

class SCUBase;

// Which commands are protected depends on the security level, and for some not even on that. The
// first of them opens the channel, unless an earlier attempt of any process failed: then nothing
// more is sent that needs one, because the card may count the attempts, and the response stays
// empty. A channel that the card has given up is opened once more, and the command repeated.
//
// An answer with a wrong MAC throws VC::CardFrameworkException "Message integrity check failed."
// and ends the channel.
class SecureMessagingSSCFilter : public SmartCardCommFilter {
public:
    // The card unit has the channel's state and must outlive the filter.
    SecureMessagingSSCFilter(SCUBase& scu, std::unique_ptr<SmartCardComm> next);

    SecurityLevel GetSecurityLevel() const { return m_securityLevel; }
    void SetSecurityLevel(SecurityLevel level) { m_securityLevel = level; }

    VC::ByteVector GetSSC() const;
    void SetSSC(const VC::ByteVector& ssc);
    VC::ByteVector GetSessionKeyMac() const;
    VC::ByteVector GetSessionKeyEnc() const;

    // Begins a channel with what both sides have given for its keys, and its counter.
    void SetInitializeMode(const VC::ByteVector& seedA, const VC::ByteVector& seedB,
                           const VC::ByteVector& ssc);

    // Opens the channel if there is none. False when that failed before.
    bool CheckAuthenticated();

    // Protect a command whose sender brings it to the card past the filter. Whoever calls one holds
    // a transaction until he has checked the answer: the counter belongs to all processes. Without
    // a channel they throw VC::CardFrameworkException "There is no secure channel.".
    void ComputeMACApdu(CommandApdu& command);
    void ComputeEncryptedMacApdu(CommandApdu& command);
    // Only encrypts the data.
    void ComputeEncryptedDataField(CommandApdu& command);
    // The data of the answer to such a command, after a check of its MAC. Answers without one are
    // taken as they are.
    VC::ByteVector ReadAnswer(const ResponseApdu& answer);

protected:
    void SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) override;

private:
    enum class Protection { None, Mac, Encryption };

    Protection ProtectionFor(const CommandApdu& command) const;
    void SendAsNeeded(CommandApdu& command, ResponseApdu& response);
    void SendPlain(CommandApdu command, ResponseApdu& response);
    void SendProtected(Protection protection, CommandApdu& command, ResponseApdu& response);
    void AddMac(CommandApdu& command, const VC::ByteVector& dataObject, bool hasLe,
                int leDifference);
    VC::ByteVector NextMac(const VC::ByteVectorBase& data);

    SCUBase& m_rSCUBase;
    SecurityLevel m_securityLevel = 0;
    int m_nDepth = 0; // of commands within commands; only the outermost one is repeated
};

// Sets another security level for the lifetime of an object.
class SecurityLevelSwitch {
public:
    SecurityLevelSwitch(SecureMessagingSSCFilter& filter, SecurityLevel level)
        : m_filter(filter), m_level(filter.GetSecurityLevel()) {
        m_filter.SetSecurityLevel(level);
    }
    ~SecurityLevelSwitch() { m_filter.SetSecurityLevel(m_level); }
    SecurityLevelSwitch(const SecurityLevelSwitch&) = delete;
    SecurityLevelSwitch& operator=(const SecurityLevelSwitch&) = delete;

private:
    SecureMessagingSSCFilter& m_filter;
    const SecurityLevel m_level;
};

} // namespace SCU
