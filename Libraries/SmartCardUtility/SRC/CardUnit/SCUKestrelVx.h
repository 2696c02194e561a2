// The face of a card unit for its users: every operation of the unit, with a trace.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2Internal.h"
#include "SmartCardUtility/SRC/CardUnit/TracedCall.h"

#include <list>
#include <string>

namespace SCU {

// Each operation does what the card unit's operation with the same name and an underscore behind it
// does; see there. While the log is on it also traces the call, and tells when the unit's state
// isn't the one that the command needs. The call goes on then. With the log off it is a plain call.
//
// The operations with an underscore are called as the card unit T has them, whatever a derived
// class makes of them; only PutData calls what that has.
template <typename T>
class SCUKestrelVx : public T {
public:
    using PCSCStatus = PCSCWrapper::PCSCStatus;

    // ---- Files, records and data objects ----

    virtual void ReadBinary(unsigned short offset, unsigned short lengthDataToRead,
                            ResponseApdu& response) {
        Call("ReadBinary", State_Selected,
             [&] { T::ReadBinary_(offset, lengthDataToRead, response); },
             {Traced::Hex("offset", offset), Traced::Hex("lengthDataToRead", lengthDataToRead)},
             {Traced::Response(response)});
    }
    virtual void ReadBinary(unsigned char shortEFId, unsigned char offset,
                            unsigned short lengthDataToRead, ResponseApdu& response) {
        Call("ReadBinary", State_Selected,
             [&] { T::ReadBinary_(shortEFId, offset, lengthDataToRead, response); },
             {Traced::Hex("(Word16)shortEFId", shortEFId), Traced::Hex("(Word16)offset", offset),
              Traced::Hex("lengthDataToRead", lengthDataToRead)},
             {Traced::Response(response)});
    }
    virtual void WriteBinary(unsigned short offset, const VC::ByteVector& writeData,
                             ResponseApdu& response) {
        Call("WriteBinary", State_Selected, [&] { T::WriteBinary_(offset, writeData, response); },
             {Traced::Hex("offset", offset), Traced::Value("writeData", writeData)},
             {Traced::Response(response)});
    }
    virtual void UpdateBinary(unsigned short offset, const VC::ByteVector& updateData,
                              ResponseApdu& response) {
        Call("UpdateBinary", State_Selected,
             [&] { T::UpdateBinary_(offset, updateData, response); },
             {Traced::Hex("offset", offset), Traced::Value("updateData", updateData)},
             {Traced::Response(response)});
    }
    virtual void UpdateBinary(unsigned char shortEFId, unsigned char offset,
                              const VC::ByteVector& updateData, ResponseApdu& response) {
        Call("UpdateBinary", State_Selected,
             [&] { T::UpdateBinary_(shortEFId, offset, updateData, response); },
             {Traced::Hex("(Word16)shortEFId", shortEFId), Traced::Hex("(Word16)offset", offset),
              Traced::Value("updateData", updateData)},
             {Traced::Response(response)});
    }
    virtual void EraseBinary(unsigned short offset, unsigned short lengthDataToErase,
                             ResponseApdu& response) {
        Call("EraseBinary", State_Selected,
             [&] { T::EraseBinary_(offset, lengthDataToErase, response); },
             {Traced::Hex("offset", offset), Traced::Hex("lengthDataToErase", lengthDataToErase)},
             {Traced::Response(response)});
    }
    virtual void EraseBinary(unsigned char shortEFId, unsigned char offset,
                             unsigned short lengthDataToErase, ResponseApdu& response) {
        Call("EraseBinary", State_Selected,
             [&] { T::EraseBinary_(shortEFId, offset, lengthDataToErase, response); },
             {Traced::Hex("shortEFId", shortEFId), Traced::Hex("offset", offset),
              Traced::Hex("lengthDataToErase", lengthDataToErase)},
             {Traced::Response(response)});
    }
    virtual void ReadRecord(unsigned short readMode, unsigned short recordNumber,
                            unsigned long lengthDataToRead, ResponseApdu& response) {
        Call("ReadRecord", State_Selected,
             [&] { T::ReadRecord_(readMode, recordNumber, lengthDataToRead, response); },
             {Traced::Hex("readMode", readMode), Traced::Hex("recordNumber", recordNumber),
              Traced::Hex("lengthDataToRead", lengthDataToRead)},
             {Traced::Response(response)});
    }
    virtual void WriteRecord(unsigned short writeMode, unsigned short recordNumber,
                             const VC::ByteVector& writeData, ResponseApdu& response) {
        Call("WriteRecord", State_Selected,
             [&] { T::WriteRecord_(writeMode, recordNumber, writeData, response); },
             {Traced::Hex("writeMode", writeMode), Traced::Hex("recordNumber", recordNumber),
              Traced::Value("writeData", writeData)},
             {Traced::Response(response)});
    }
    virtual void AppendRecord(unsigned short shortFileId, const VC::ByteVector& appendData,
                              ResponseApdu& response) {
        Call("AppendRecord", State_Selected,
             [&] { T::AppendRecord_(shortFileId, appendData, response); },
             {Traced::Hex("shortFileId", shortFileId), Traced::Value("appendData", appendData)},
             {Traced::Response(response)});
    }
    virtual void UpdateRecord(unsigned short updateMode, unsigned short recordNumber,
                              const VC::ByteVector& updateData, ResponseApdu& response) {
        Call("UpdateRecord", State_Selected,
             [&] { T::UpdateRecord_(updateMode, recordNumber, updateData, response); },
             {Traced::Hex("updateMode", updateMode), Traced::Hex("recordNumber", recordNumber),
              Traced::Value("updateData", updateData)},
             {Traced::Response(response)});
    }
    virtual void GetData(unsigned short dataType, unsigned long dataLength,
                         ResponseApdu& response) {
        Call("GetData", State_Connected, [&] { T::GetData_(dataType, dataLength, response); },
             {Traced::Hex("dataType", dataType), Traced::Hex("dataLength", dataLength)},
             {Traced::Response(response)});
    }
    virtual void PutData(unsigned short dataType, const VC::ByteVector& data,
                         ResponseApdu& response) {
        Call("PutData", State_Connected, [&] { this->PutData_(dataType, data, response); },
             {Traced::Hex("dataType", dataType), Traced::Secret("data", data)},
             {Traced::Response(response)});
    }
    virtual void SelectFile(SelectionControl selectionControl, SelectionOption selectionOptions,
                            const VC::ByteVector& entityToSelect, ResponseApdu& response) {
        Call("SelectFile", State_Selected,
             [&] { T::SelectFile_(selectionControl, selectionOptions, entityToSelect, response); },
             {Traced::Hex("selectionControl", selectionControl),
              Traced::Hex("selectionOptions", selectionOptions),
              Traced::Value("entityToSelect", entityToSelect)},
             {Traced::Response(response)});
    }
    virtual void SelectMF(ResponseApdu& response) {
        Call("SelectMF", State_Selected, [&] { T::SelectMF_(response); }, {},
             {Traced::Response(response)});
    }
    virtual void SelectFileByPathFromRoot(VC::ByteVector path, ResponseApdu& response) {
        Call("SelectFileByPathFromRoot", State_Selected,
             [&] { T::SelectFileByPathFromRoot_(path, response); }, {Traced::Value("path", path)},
             {Traced::Response(response)});
    }
    virtual void SelectFileByPathFromRootReplyFCI(VC::ByteVector path, ResponseApdu& response) {
        Call("SelectFileByPathFromRootReplyFCI", State_Selected,
             [&] { T::SelectFileByPathFromRootReplyFCI_(path, response); },
             {Traced::Value("path", path)}, {Traced::Response(response)});
    }
    virtual void SelectDFByName(std::string dfName, ResponseApdu& response) {
        Call("SelectDFByName", State_Selected, [&] { T::SelectDFByName_(dfName, response); },
             {Traced::Value("dfName", dfName)}, {Traced::Response(response)});
    }
    virtual void CreateFile(const VC::ByteVector& FCPTemplate, ResponseApdu& response) {
        Call("CreateFile", State_Connected, [&] { T::CreateFile_(FCPTemplate, response); },
             {Traced::Value("FCPTemplate", FCPTemplate)}, {Traced::Response(response)});
    }
    virtual void DeleteFile(unsigned short FileId, ResponseApdu& response) {
        Call("DeleteFile", State_Connected, [&] { T::DeleteFile_(FileId, response); },
             {Traced::Hex("FileId", FileId)}, {Traced::Response(response)});
    }
    virtual void DeactivateFile(SelectionControl deactivateControl,
                                SelectionOption deactivateOptions,
                                const VC::ByteVector& entityToDesactivate, ResponseApdu& response) {
        Call("DeactivateFile", State_Connected,
             [&] {
                 T::DeactivateFile_(deactivateControl, deactivateOptions, entityToDesactivate,
                                    response);
             },
             {Traced::Hex("deactivateControl", deactivateControl),
              Traced::Hex("deactivateOptions", deactivateOptions),
              Traced::Value("entityToDesactivate", entityToDesactivate)},
             {Traced::Response(response)});
    }
    virtual void ActivateFile(SelectionControl activateControl, SelectionOption activateOptions,
                              const VC::ByteVector& entityToActivate, ResponseApdu& response) {
        Call(
            "ActivateFile", State_Connected,
            [&] { T::ActivateFile_(activateControl, activateOptions, entityToActivate, response); },
            {Traced::Hex("activateControl", activateControl),
             Traced::Hex("activateOptions", activateOptions),
             Traced::Value("entityToActivate", entityToActivate)},
            {Traced::Response(response)});
    }
    virtual void TerminateDF(ResponseApdu& response) {
        Call("TerminateDF", State_Connected, [&] { T::TerminateDF_(response); }, {},
             {Traced::Response(response)});
    }
    virtual void TerminateEF(ResponseApdu& response) {
        Call("TerminateEF", State_Connected, [&] { T::TerminateEF_(response); }, {},
             {Traced::Response(response)});
    }
    virtual void TerminateCardUsage(ResponseApdu& response) {
        Call("TerminateCardUsage", State_Connected, [&] { T::TerminateCardUsage_(response); }, {},
             {Traced::Response(response)});
    }
    virtual void SearchBinary() {
        Call("SearchBinary", State_Selected, [&] { T::SearchBinary_(); }, {}, {});
    }
    virtual void SearchRecord() {
        Call("SearchRecord", State_Selected, [&] { T::SearchRecord_(); }, {}, {});
    }

    // ---- PINs, keys and security environments ----

    virtual void Verify(unsigned short codeId, const VC::ByteVector& codeValue,
                        ResponseApdu& response) {
        Call("Verify", State_Selected, [&] { T::Verify_(codeId, codeValue, response); },
             {Traced::Hex("codeId", codeId), Traced::Hidden("codeValue")},
             {Traced::Response(response)});
    }
    virtual void VerifyDO(unsigned short codeId, const VC::ByteVector& codeDataObject,
                          ResponseApdu& response) {
        Call("VerifyDO", State_Selected, [&] { T::VerifyDO_(codeId, codeDataObject, response); },
             {Traced::Hex("codeId", codeId), Traced::Secret("codeDataObject", codeDataObject)},
             {Traced::Response(response)});
    }
    virtual void InternalAuthenticate(unsigned short keyNumber, const VC::ByteVector& randomData,
                                      unsigned long respLength, ResponseApdu& response) {
        Call("InternalAuthenticate", State_Selected,
             [&] { T::InternalAuthenticate_(keyNumber, randomData, respLength, response); },
             {Traced::Hex("keyNumber", keyNumber), Traced::Value("randomData", randomData),
              Traced::Hex("respLength", respLength)},
             {Traced::Response(response)});
    }
    virtual void ExternalAuthenticate(unsigned short keyNumber, const VC::ByteVector& signature,
                                      ResponseApdu& response) {
        Call("ExternalAuthenticate", State_Selected,
             [&] { T::ExternalAuthenticate_(keyNumber, signature, response); },
             {Traced::Hex("keyNumber", keyNumber), Traced::Value("signature", signature)},
             {Traced::Response(response)});
    }
    virtual void GetChallenge(unsigned long challengeLength, ResponseApdu& response) {
        Call("GetChallenge", State_Selected, [&] { T::GetChallenge_(challengeLength, response); },
             {Traced::Hex("challengeLength", challengeLength)}, {Traced::Response(response)});
    }
    virtual void GetResponse(unsigned long responseLength, ResponseApdu& response) {
        Call("GetResponse", State_Connected, [&] { T::GetResponse_(responseLength, response); },
             {Traced::Hex("responseLength", responseLength)}, {Traced::Response(response)});
    }
    virtual void ManageChannel(Iso7816_4::CloseChannelMode channelMode,
                               unsigned short channelNumber, ResponseApdu& response) {
        Call("ManageChannel", State_Connected,
             [&] { T::ManageChannel_(channelMode, channelNumber, response); },
             {Traced::Hex("channelMode", channelMode), Traced::Hex("channelNumber", channelNumber)},
             {Traced::Response(response)});
    }
    virtual void ManageSecurityEnvironment(Iso7816_8::MSEFunction function,
                                           unsigned short MSECrtOrSeId,
                                           const VC::ByteVector& MSEData, ResponseApdu& response) {
        Call("ManageSecurityEnvironment", State_Connected,
             [&] { T::ManageSecurityEnvironment_(function, MSECrtOrSeId, MSEData, response); },
             {Traced::Hex("MSEFunction", function), Traced::Hex("MSECrtOrSeId", MSECrtOrSeId),
              Traced::Value("MSEData", MSEData)},
             {Traced::Response(response)});
    }
    virtual void MSE_Restore(unsigned short securityEnvironmentId, ResponseApdu& response) {
        Call("MSE_Restore", State_Selected,
             [&] { T::MSE_Restore_(securityEnvironmentId, response); },
             {Traced::Hex("securityEnvironmentId", securityEnvironmentId)},
             {Traced::Response(response)});
    }
    virtual void MSE_SetDigitalSignatureTemplate(unsigned short algoID, unsigned short keyRef,
                                                 ResponseApdu& response) {
        Call("MSE_SetDigitalSignatureTemplate", State_Selected,
             [&] { T::MSE_SetDigitalSignatureTemplate_(algoID, keyRef, response); },
             {Traced::Hex("algoID", algoID), Traced::Hex("keyRef", keyRef)},
             {Traced::Response(response)});
    }
    virtual void MSE_SetConfidentialityTemplate(unsigned short algoID, unsigned short keyRef,
                                                ResponseApdu& response) {
        Call("MSE_SetConfidentialityTemplate", State_Selected,
             [&] { T::MSE_SetConfidentialityTemplate_(algoID, keyRef, response); },
             {Traced::Hex("algoID", algoID), Traced::Hex("keyRef", keyRef)},
             {Traced::Response(response)});
    }
    virtual void PerformSecurityOperation(Iso7816_8::PSODataObject dataObjectTag1,
                                          Iso7816_8::PSODataObject dataObjectTag2,
                                          const VC::ByteVector& dataObject,
                                          unsigned long respLength, ResponseApdu& response) {
        Call("PerformSecurityOperation", State_Connected,
             [&] {
                 T::PerformSecurityOperation_(dataObjectTag1, dataObjectTag2, dataObject,
                                              respLength, response);
             },
             {Traced::Hex("dataObjectTag1", dataObjectTag1),
              Traced::Hex("dataObjectTag2", dataObjectTag2),
              Traced::Value("dataObject", dataObject), Traced::Hex("respLength", respLength)},
             {dataObjectTag1 == Iso7816_8::PlainValue ? Traced::SecretAnswer("response", response)
                                                      : Traced::Response(response)});
    }
    virtual void PSO_Decipher(const VC::ByteVector& encryptedData, ResponseApdu& response) {
        Call("PSO_Decipher", State_Selected, [&] { T::PSO_Decipher_(encryptedData, response); },
             {Traced::Value("encryptedData", encryptedData)},
             {Traced::SecretAnswer("response", response)});
    }
    virtual void ChangeReferenceData(Iso7816_8::ChangeReferenceDataMode changeMode,
                                     unsigned short pinId, const VC::ByteVector& currentPinValue,
                                     const VC::ByteVector& newPinValue, ResponseApdu& response) {
        Call("ChangeReferenceData", State_Selected,
             [&] {
                 T::ChangeReferenceData_(changeMode, pinId, currentPinValue, newPinValue, response);
             },
             {Traced::Hex("changeMode", changeMode), Traced::Hex("pinId", pinId),
              Traced::Secret("currentPinValue", currentPinValue),
              Traced::Secret("newPinValue", newPinValue)},
             {Traced::Response(response)});
    }
    virtual void ChangeReferenceData(unsigned short pinId, const VC::ByteVector& currentPinValue,
                                     const VC::ByteVector& newPinValue, ResponseApdu& response) {
        Call("ChangeReferenceData", State_Selected,
             [&] { T::ChangeReferenceData_(pinId, currentPinValue, newPinValue, response); },
             {Traced::Hex("pinId", pinId), Traced::Secret("currentPinValue", currentPinValue),
              Traced::Secret("newPinValue", newPinValue)},
             {Traced::Response(response)});
    }
    virtual void ResetRetryCounter(Iso7816_8::ResetRetryCounterMode resetMode, unsigned short pinId,
                                   const VC::ByteVector& resettingCode,
                                   const VC::ByteVector& newPinValue, ResponseApdu& response) {
        Call("ResetRetryCounter", State_Selected,
             [&] { T::ResetRetryCounter_(resetMode, pinId, resettingCode, newPinValue, response); },
             {Traced::Hex("resetMode", resetMode), Traced::Hex("pinId", pinId),
              Traced::Secret("resettingCode", resettingCode),
              Traced::Secret("newPinValue", newPinValue)},
             {Traced::Response(response)});
    }
    virtual void ResetRetryCounter(unsigned short pinId, const VC::ByteVector& resettingCode,
                                   ResponseApdu& response) {
        Call("ResetRetryCounter", State_Selected,
             [&] { T::ResetRetryCounter_(pinId, resettingCode, response); },
             {Traced::Hex("pinId", pinId), Traced::Secret("resettingCode", resettingCode)},
             {Traced::Response(response)});
    }
    virtual void MutualAuthenticate(const VC::ByteVector& authenticateData,
                                    ResponseApdu& response) {
        Call("MutualAuthenticate", State_Selected,
             [&] { T::MutualAuthenticate_(authenticateData, response); },
             {Traced::Value("authenticateData", authenticateData)}, {Traced::Response(response)});
    }
    virtual void GeneratePublicKeyPair(unsigned short privateKeyRef,
                                       const VC::ByteVector& exponentData, ResponseApdu& response) {
        Call("GeneratePublicKeyPair", State_Selected,
             [&] { T::GeneratePublicKeyPair_(privateKeyRef, exponentData, response); },
             {Traced::Hex("privateKeyRef", privateKeyRef),
              Traced::Value("exponentData", exponentData)},
             {Traced::Response(response)});
    }

    // ---- Connection ----

    virtual unsigned short Open(const std::string& readerName, long cardHandle,
                                unsigned long shareMode, unsigned long protocol, bool owned,
                                bool forbidReconnect) {
        unsigned short connectionCount = 0;
        const auto open = [&] {
            connectionCount =
                T::Open_(readerName, cardHandle, shareMode, protocol, owned, forbidReconnect);
        };
        Call("Open", State_Disconnected, open, {Traced::Value("readerName", readerName)},
             {Traced::Value("connectionCount", connectionCount)});
        return connectionCount;
    }
    virtual void PERSO_Open(const std::string& readerName) {
        Call("PERSO_Open", State_Disconnected, [&] { T::PERSO_Open_(readerName); },
             {Traced::Value("readerName", readerName)}, {});
    }
    virtual bool IsOpen(bool handleOnly) {
        bool isOpen{};
        Call("IsOpen", kAnyState, [&] { isOpen = T::IsOpen_(handleOnly); }, {},
             {Traced::Bool("isOpen", isOpen)});
        return isOpen;
    }
    virtual void Reconnect() {
        if (!IsLogActivated())
            return T::Reconnect_();
        const TracedCall trace(Logger::LEVEL_INFO, "Reconnect", this, {});
        if (this->GetState_() != State_Disconnected)
            trace.Error("Invalid SCU state before Reconnect()...");
        T::Reconnect_();
        if (this->GetState_() != State_Disconnected)
            trace.Error("Invalid SCU state after Reconnect()!");
        trace.End({});
    }
    virtual void ResetCardHandle(long cardHandle, unsigned long shareMode, unsigned long protocol,
                                 bool owned, bool forbidReconnect) {
        const auto reset = [&] {
            T::ResetCardHandle_(cardHandle, shareMode, protocol, owned, forbidReconnect);
        };
        Call("ResetCardHandle", kAnyState, reset, {}, {});
    }
    virtual void Close() {
        Call("Close", State_Connected, [&] { T::Close_(); }, {}, {});
    }
    virtual void LockCardAccess() {
        Call("LockCardAccess", State_Connected, [&] { T::LockCardAccess_(); }, {}, {});
    }
    virtual void UnlockCardAccess() {
        Call("UnlockCardAccess", State_Connected, [&] { T::UnlockCardAccess_(); }, {}, {});
    }
    virtual unsigned short GetConnectionCount() {
        unsigned short count{};
        Call("GetConnectionCount", kAnyState, [&] { count = T::GetConnectionCount_(); }, {},
             {Traced::Value("count", count)});
        return count;
    }
    virtual bool GetTransmitCount(unsigned long& transmitCount) {
        bool fOK{};
        Call("GetTransmitCount", kAnyState, [&] { fOK = T::GetTransmitCount_(transmitCount); }, {},
             {Traced::Value("fOK", fOK)});
        return fOK;
    }
    virtual std::string GetReaderName() {
        std::string readerName{};
        Call("GetReaderName", State_Connected, [&] { readerName = T::GetReaderName_(); }, {},
             {Traced::Value("readerName", readerName)});
        return readerName;
    }
    virtual long GetCardHandle() {
        return Poll("GetCardHandle", [this] { return T::GetCardHandle_(); });
    }
    virtual long GetCardContext() {
        return Poll("GetCardContext", [this] { return T::GetCardContext_(); });
    }
    virtual void GetCardStatus(PCSCStatus& cardStatus) {
        Call("GetCardStatus", State_Connected, [&] { T::GetCardStatus_(cardStatus); }, {},
             {Traced::Status("cardStatus", cardStatus)});
    }
    virtual void GetCardStatus(PCSCStatus& cardStatus, bool& bHasBeenReset) {
        Call("GetCardStatus", State_Connected,
             [&] { T::GetCardStatus_(cardStatus, bHasBeenReset); }, {},
             {Traced::Status("cardStatus", cardStatus),
              Traced::UpperBool("bHasBeenReset", bHasBeenReset)});
    }
    static void GetReaderStatusChange(const std::string& readerName, PCSCStatus& readerStatus) {
        Query("GetReaderStatusChange", readerStatus,
              [&] { T::GetReaderStatusChange_(readerName, readerStatus); });
    }
    static void LocateCards(const std::string& readerName, PCSCStatus& readerStatus) {
        Query("LocateCards", readerStatus, [&] { T::LocateCards_(readerName, readerStatus); });
    }

    // ---- The card unit and its session ----

    virtual std::string GetSCUName() {
        std::string name{};
        Call("GetSCUName", kAnyState, [&] { name = T::GetSCUName_(); }, {},
             {Traced::Value("name", name)});
        return name;
    }
    virtual SCUType GetSCUType() {
        SCUType type{};
        Call("GetSCUType", kAnyState, [&] { type = T::GetSCUType_(); }, {},
             {Traced::Value("type", type)});
        return type;
    }
    SCUState GetState() {
        SCUState state{};
        Call("GetState", kAnyState, [&] { state = T::GetState_(); }, {},
             {Traced::Value("state", state)});
        return state;
    }
    void SetState(SCUState newState) {
        Call("SetState", kAnyState, [&] { T::SetState_(newState); },
             {Traced::Hex("newState", newState)}, {});
    }
    bool IsStateActive(SCUState state) {
        bool isActive{};
        Call("IsStateActive", kAnyState, [&] { isActive = T::IsStateActive_(state); },
             {Traced::Hex("state", state)}, {Traced::Bool("isActive", isActive)});
        return isActive;
    }

    // ---- Applets and the card's identity ----

    // Answers 9000 by itself when that applet is selected.
    virtual void SelectApplet(AID appletId, ResponseApdu& response) {
        const auto select = [&] {
            if (!(T::GetAID_() == appletId))
                return T::SelectApplet_(appletId, response);
            SCU_TRACE(INFO, "Applet already selected.");
            response = ResponseApdu({}, 0x9000);
        };
        Call("SelectApplet", State_Connected, select, {Traced::Value("appletId", appletId)},
             {Traced::Response(response)});
    }
    virtual bool SelectSupportedApplet(AID& aid) {
        bool isSelected{};
        Call("SelectSupportedApplet", kAnyState,
             [&] { isSelected = T::SelectSupportedApplet_(aid); }, {},
             {Traced::Bool("isSelected", isSelected)});
        return isSelected;
    }
    virtual AID GetAID() {
        AID aid{};
        Call("GetAID", State_Selected, [&] { aid = T::GetAID_(); }, {},
             {Traced::Value("aid", aid)});
        return aid;
    }
    virtual void SetAID(const AID& newAID) {
        Call("SetAID", State_Selected, [&] { T::SetAID_(newAID); },
             {Traced::Value("newAID", newAID)}, {});
    }
    virtual bool IsAIDSupported(const AID& testedAID) {
        bool isSupported{};
        Call("IsAIDSupported", kAnyState, [&] { isSupported = T::IsAIDSupported_(testedAID); },
             {Traced::Value("testedAID", testedAID)}, {Traced::Bool("isSupported", isSupported)});
        return isSupported;
    }
    virtual void GetSupportedAIDList(std::list<AID>& supportedAIDs) {
        Call("GetSupportedAIDList", kAnyState, [&] { T::GetSupportedAIDList_(supportedAIDs); }, {},
             {Traced::List("supportedAIDs", supportedAIDs)});
    }
    static void GetSupportedSmartCardList(StringList& supportedCardNames) {
        if (!IsLogActivated())
            return T::GetSupportedSmartCardList_(supportedCardNames);
        const TracedCall trace(Logger::LEVEL_INFO, "GetSupportedSmartCardList", nullptr, {});
        T::GetSupportedSmartCardList_(supportedCardNames);
        trace.End({Traced::List("supportedCardNames", supportedCardNames)});
    }
    virtual void GetAppletVersion(VC::ByteVector& appletVersion) {
        Call("GetAppletVersion", State_Selected, [&] { T::GetAppletVersion_(appletVersion); }, {},
             {Traced::Value("appletVersion", appletVersion)});
    }
    virtual std::string GetAppletVersion() {
        std::string appletVersion{};
        Call("GetAppletVersion", State_Selected, [&] { appletVersion = T::GetAppletVersion_(); },
             {}, {Traced::TextToNul("appletVersion", appletVersion)});
        return appletVersion;
    }
    virtual void GetEndPersonalisationData(VC::ByteVector& endPersoData) {
        Call("GetEndPersonalisationData", State_Selected,
             [&] { T::GetEndPersonalisationData_(endPersoData); }, {},
             {Traced::Value("endPersoData", endPersoData)});
    }
    virtual std::string GetSmartCardName() {
        std::string smartCardName{};
        Call("GetSmartCardName", State_Connected, [&] { smartCardName = T::GetSmartCardName_(); },
             {}, {Traced::Value("smartCardName", smartCardName)});
        return smartCardName;
    }
    virtual VC::ByteVector GetCardSerialNumber() {
        VC::ByteVector cardSerialNumber{};
        Call("GetCardSerialNumber", State_Connected,
             [&] { cardSerialNumber = T::GetCardSerialNumber_(); }, {},
             {Traced::Value("cardSerialNumber", cardSerialNumber)});
        return cardSerialNumber;
    }
    virtual VC::ByteVector GetChipSerialNumber() {
        VC::ByteVector chipSerialNumber{};
        Call("GetChipSerialNumber", State_Connected,
             [&] { chipSerialNumber = T::GetChipSerialNumber_(); }, {},
             {Traced::Value("chipSerialNumber", chipSerialNumber)});
        return chipSerialNumber;
    }
    virtual VC::ByteVector GetATR() {
        VC::ByteVector atr{};
        Call("GetATR", State_Connected, [&] { atr = T::GetATR_(); }, {},
             {Traced::Value("atr", atr)});
        return atr;
    }

    // ---- Secure messaging ----

    virtual void Authenticate() {
        Call("Authenticate", State_Selected, [&] { T::Authenticate_(IsLogActivated()); }, {}, {});
    }
    virtual bool IsAuthenticate() {
        bool isAuthenticate{};
        Call("IsAuthenticate", kAnyState, [&] { isAuthenticate = T::IsAuthenticate_(); }, {},
             {Traced::Bool("isAuthenticate", isAuthenticate)});
        return isAuthenticate;
    }
    virtual void SetAuthenticationTemplate() {
        Call("SetAuthenticationTemplate", State_Selected, [&] { T::SetAuthenticationTemplate_(); },
             {}, {});
    }
    virtual void GetSecureMessageKeys(VC::ByteVector& keyEnc, VC::ByteVector& keyMac) {
        Call("GetSecureMessageKeys", State_Authenticated,
             [&] { T::GetSecureMessageKeys_(keyEnc, keyMac); }, {},
             {Traced::Secret("keyEnc", keyEnc), Traced::Secret("keyMac", keyMac)});
    }
    virtual void SetSecurityLevel(SecurityLevel level) {
        Call("SetSecurityLevel", kAnyState, [&] { T::SetSecurityLevel_(level); },
             {Traced::Value("level", level)}, {});
    }
    virtual SecurityLevel GetSecurityLevel() {
        SecurityLevel ret{};
        Call("GetSecurityLevel", kAnyState, [&] { ret = T::GetSecurityLevel_(); }, {},
             {Traced::Value("ret", ret)});
        return ret;
    }

    // ---- Commands of any kind ----

    virtual void SendCommandAPDU(CommandApdu& cmdApdu, ResponseApdu& respApdu) {
        const Traced::Exchange exchange{cmdApdu, respApdu};
        Call("SendCommandAPDU", State_Connected, [&] { T::SendCommandAPDU_(cmdApdu, respApdu); },
             {Traced::Command("cmdApdu", cmdApdu)}, {Traced::Answer("respApdu", exchange)});
    }
    // What a reader with a keypad gets and gives may be secret.
    virtual void SendReaderCommand(unsigned long controlCode, const CommandApdu& cmdApdu,
                                   ResponseApdu& respApdu) {
        const auto send = [&] { T::SendReaderCommand_(controlCode, cmdApdu, respApdu); };
        Call("SendReaderCommand", State_Connected, send,
             {Traced::Hex("controlCode", controlCode),
              Traced::Secret("cmdApdu", cmdApdu.GetBytes())},
             {Traced::SecretAnswer("respApdu", respApdu)});
    }
    virtual void SetLastUpdateParam(const VC::ByteVector& path, unsigned short offset,
                                    unsigned short length) {
        Call("SetLastUpdateParam", kAnyState, [&] { T::SetLastUpdateParam_(path, offset, length); },
             {Traced::Value("path", path), Traced::Hex("offset", offset),
              Traced::Hex("length", length)},
             {});
    }
    virtual void Disable6D00Check() {
        Call("Disable6D00Check", State_Connected, [&] { T::Disable6D00Check_(); }, {}, {});
    }
    virtual void Enable6D00Check() {
        Call("Enable6D00Check", State_Connected, [&] { T::Enable6D00Check_(); }, {}, {});
    }
    virtual bool Is6D00CheckEnabled() {
        bool isEnabled{};
        Call("Is6D00CheckEnabled", State_Connected, [&] { isEnabled = T::Is6D00CheckEnabled_(); },
             {}, {});
        return isEnabled;
    }
    virtual void Disable6E00Check() {
        Call("Disable6E00Check", State_Connected, [&] { T::Disable6E00Check_(); }, {}, {});
    }
    virtual void Enable6E00Check() {
        Call("Enable6E00Check", State_Connected, [&] { T::Enable6E00Check_(); }, {}, {});
    }
    virtual bool Is6E00CheckEnabled() {
        bool isEnabled{};
        Call("Is6E00CheckEnabled", State_Connected, [&] { isEnabled = T::Is6E00CheckEnabled_(); },
             {}, {});
        return isEnabled;
    }

private:
    static constexpr SCUState kAnyState = ~State_Disconnected;

    // Whether the state is the one that a command needs.
    bool HasState(SCUState needed) {
        if (needed == kAnyState)
            return true;
        return needed == State_Disconnected ? this->GetState_() == needed
                                            : this->IsStateActive_(needed);
    }

    template <typename Delegate>
    void Call(const char* operation, SCUState needed, const Delegate& delegate,
              TracedCall::Values in, TracedCall::Values out) {
        if (!IsLogActivated())
            return delegate();
        const TracedCall trace(Logger::LEVEL_INFO, operation, this, in);
        if (!HasState(needed))
            trace.Error("Invalid SCU state!");
        delegate();
        trace.End(out);
    }

    // What programs ask often appears only in the most detailed log.
    template <typename Delegate>
    static long Poll(const char* operation, const Delegate& delegate) {
        if (IsLogActivated())
            TracedCall(Logger::LEVEL_VERBOSE, operation, nullptr, {});
        return delegate();
    }
    template <typename Delegate>
    static void Query(const char* operation, const PCSCStatus& readerStatus,
                      const Delegate& delegate) {
        if (!IsLogActivated())
            return delegate();
        const TracedCall trace(Logger::LEVEL_VERBOSE, operation, nullptr, {});
        delegate();
        trace.End({Traced::State("readerStatus", readerStatus)});
    }
};

extern template class SCUKestrelVx<SCUKestrelV2Internal>;

} // namespace SCU
