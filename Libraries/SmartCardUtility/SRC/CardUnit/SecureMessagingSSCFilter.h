// Protects the commands that need it, on a secure channel that all processes share.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/ISCU.h"
#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"

#include <memory>

namespace SCU {

class SCUBase;

// Which commands are protected depends on the security level, and for some not even on that. The
// first of them opens the channel, unless an earlier attempt of any process failed with the key
// that is installed: then nothing more is sent that needs one, because the card may count the
// attempts, and the response stays empty. A channel that the card has given up is opened once more,
// and the command repeated. Not so with a PIN: before that is sent, the card is asked whether it
// still has the channel.
//
// Somebody between card and reader may answer in the card's place. Data without a MAC, and a wrong
// one, throw VC::CardFrameworkException "Message integrity check failed." and end the channel. So
// does a success without a MAC once the card has protected a status word in this channel. Until
// then cards may answer so, but a change counts only with a proof that the card has got it: another
// command asks for a protected answer. Which status word it was is proven only by cards that repeat
// it under the MAC.
class SecureMessagingSSCFilter : public SmartCardCommFilter {
public:
    // A data object that every card has, as GET DATA asks for it.
    static constexpr char kQuestion[] = "7B 03 80 01 01";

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
    // The same for a command that is protected next, and whose answer ReadAnswer gets.
    bool CheckAuthenticated(const CommandApdu& command);

    // Protect a command whose sender brings it to the card past the filter. Whoever calls one holds
    // a transaction until he has read the answer: the counter belongs to all processes. Without a
    // channel they throw VC::CardFrameworkException "There is no secure channel.".
    void ComputeMACApdu(CommandApdu& command);
    void ComputeEncryptedMacApdu(CommandApdu& command);
    // Only encrypts the data.
    void ComputeEncryptedDataField(CommandApdu& command);
    // The data of the answer to such a command, once it is known to be the card's.
    VC::ByteVector ReadAnswer(const CommandApdu& command, const ResponseApdu& answer);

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
    void CheckUnprotected(const CommandApdu& command, const ResponseApdu& answer);
    bool HasLastCommand();
    void EndChannel();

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
