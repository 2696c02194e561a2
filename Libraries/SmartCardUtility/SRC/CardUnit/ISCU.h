// A card unit as its users see it who don't know the kind of card.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"
#include "SmartCardUtility/SRC/Values/AID.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "SmartCardUtility/SRC/Values/SCUState.h"

#include <list>
#include <string>

namespace SCU {

// How the commands to a card are protected: not, with a MAC, or also encrypted. Some are protected
// at every level.
using SecurityLevel = int;

using SCUType = unsigned;

// SCUBase.h tells what the operations do.
class ISCU {
public:
    virtual ~ISCU() = default;

    virtual long ResetCardConnection_(bool force, bool noReattach) = 0;
    virtual void TakeCard_() = 0;
    virtual bool IsAsLeft_() { return false; }
    virtual std::string GetSCUName_() = 0;
    virtual SCUType GetSCUType_() = 0;
    virtual SCUState GetState_() = 0;
    virtual long GetCardHandle_() = 0;
    virtual long GetCardContext_() = 0;
    virtual void GetSupportedAIDList_(std::list<AID>& list) = 0;
    virtual bool IsAIDSupported_(const AID& aid) = 0;
    virtual unsigned short Open_(const std::string& readerName, long cardHandle,
                                 unsigned long shareMode, unsigned long protocol, bool owned,
                                 bool forbidReconnect) = 0;
    virtual bool IsOpen_(bool handleOnly) = 0;
    virtual std::string GetReaderName_() = 0;
    virtual VC::ByteVector GetCardSerialNumber_() = 0;
    virtual VC::ByteVector GetChipSerialNumber_() = 0;
    virtual void SelectApplet_(AID aid, ResponseApdu& response) = 0;
    virtual AID GetAID_() = 0;
    virtual void GetAppletVersion_(VC::ByteVector& version) = 0;
    virtual std::string GetAppletVersion_() = 0;
    virtual std::string GetSmartCardName_() = 0;
    virtual VC::ByteVector GetATR_() = 0;
    virtual void GetCardStatus_(PCSCWrapper::PCSCStatus& status) = 0;
    virtual void GetCardStatus_(PCSCWrapper::PCSCStatus& status, bool& hasBeenReset) = 0;
    virtual void Authenticate_(bool trace) = 0;
    virtual bool IsAuthenticate_() = 0;
    virtual void SetSecurityLevel_(SecurityLevel level) = 0;
    virtual SecurityLevel GetSecurityLevel_() = 0;
    virtual VC::ByteVector GetSessionKeyMac_() = 0;
    virtual VC::ByteVector GetSessionKeyEnc_() = 0;
    virtual VC::ByteVector GetSSC_() = 0;
    virtual void ComputeMACApdu_(CommandApdu& command) = 0;
    virtual void ComputeEncryptedMacApdu_(CommandApdu& command) = 0;
    virtual void ComputeEncryptedDataField_(CommandApdu& command) = 0;
    virtual void SendDirectPCSCAPDU_(CommandApdu& command, ResponseApdu& response) = 0;
    virtual void SendCommandAPDU_(CommandApdu& command, ResponseApdu& response) = 0;
    virtual void SendReaderCommand_(unsigned long controlCode, const CommandApdu& command,
                                    ResponseApdu& response) = 0;
    virtual void Close_() = 0;
    virtual bool SelectSupportedApplet_(AID& aid) = 0;
};

} // namespace SCU
