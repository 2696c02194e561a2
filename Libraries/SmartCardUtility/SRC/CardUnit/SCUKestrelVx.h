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
//
// What tokens use comes first. Nothing in the system calls the operations under "Unused".
template <typename T>
class SCUKestrelVx : public T {
public:
    using PCSCStatus = PCSCWrapper::PCSCStatus;

    // ---- Files ----

    virtual void ReadBinary(unsigned short offset, unsigned short lengthDataToRead,
                            ResponseApdu& response) {
        // The name is passed from here because __func__ inside the lambda would name the lambda's
        // own call operator. All operations below do it this way.
        Send(__func__, State_Selected, {{"offset", offset}, {"lengthDataToRead", lengthDataToRead}},
             response, [&] { T::ReadBinary_(offset, lengthDataToRead, response); });
    }
    virtual void UpdateBinary(unsigned short offset, const VC::ByteVector& updateData,
                              ResponseApdu& response) {
        // The response isn't in this list: Send adds it, and it is written after the call with
        // what the card answered.
        Send(__func__, State_Selected, {{"offset", offset}, {"updateData", updateData}}, response,
             [&] { T::UpdateBinary_(offset, updateData, response); });
    }
    virtual void SelectFile(SelectionControl selectionControl, SelectionOption selectionOptions,
                            const VC::ByteVector& entityToSelect, ResponseApdu& response) {
        // All three values are traced because the bytes of the entity mean nothing without the
        // control: the same two bytes can be a file identifier or a path.
        Send(__func__, State_Selected,
             {{"selectionControl", selectionControl},
              {"selectionOptions", selectionOptions},
              {"entityToSelect", entityToSelect}},
             response,
             [&] { T::SelectFile_(selectionControl, selectionOptions, entityToSelect, response); });
    }
    virtual void SelectFileByPathFromRoot(VC::ByteVector path, ResponseApdu& response) {
        // The path is the operation's own copy, so the caller's vector stays as it was whatever
        // the unit does with it.
        Send(__func__, State_Selected, {{"path", path}}, response,
             [&] { T::SelectFileByPathFromRoot_(path, response); });
    }
    virtual void SelectFileByPathFromRootReplyFCI(VC::ByteVector path, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"path", path}}, response,
             [&] { T::SelectFileByPathFromRootReplyFCI_(path, response); });
    }

    // ---- PINs and keys ----

    virtual void Verify(unsigned short codeId, const VC::ByteVector& codeValue,
                        ResponseApdu& response) {
        // Hidden gets only the label and not the value, so this trace can't contain the PIN.
        // Secret, as in VerifyDO, gets the value and leaves it to Traced what of it is shown.
        Send(__func__, State_Selected, {{"codeId", codeId}, Traced::Hidden("codeValue")}, response,
             [&] { T::Verify_(codeId, codeValue, response); });
    }
    virtual void VerifyDO(unsigned short codeId, const VC::ByteVector& codeDataObject,
                          ResponseApdu& response) {
        Send(__func__, State_Selected,
             {{"codeId", codeId}, Traced::Secret("codeDataObject", codeDataObject)}, response,
             [&] { T::VerifyDO_(codeId, codeDataObject, response); });
    }
    virtual void MSE_SetDigitalSignatureTemplate(unsigned short algoID, unsigned short keyRef,
                                                 ResponseApdu& response) {
        // Only chooses algorithm and key. The signature is made by a later command, which uses
        // whatever choice the card holds by then.
        Send(__func__, State_Selected, {{"algoID", algoID}, {"keyRef", keyRef}}, response,
             [&] { T::MSE_SetDigitalSignatureTemplate_(algoID, keyRef, response); });
    }
    virtual void MSE_SetConfidentialityTemplate(unsigned short algoID, unsigned short keyRef,
                                                ResponseApdu& response) {
        // Goes before PSO_Decipher in the same way: the key reference is given here, and the
        // decipher command has no parameter for it.
        Send(__func__, State_Selected, {{"algoID", algoID}, {"keyRef", keyRef}}, response,
             [&] { T::MSE_SetConfidentialityTemplate_(algoID, keyRef, response); });
    }
    virtual void PSO_Decipher(const VC::ByteVector& encryptedData, ResponseApdu& response) {
        // Goes through Call and not Send, because Send traces the response openly and here that is
        // the deciphered text. The cryptogram that goes in may be shown.
        Call(__func__, State_Selected, {{"encryptedData", encryptedData}},
             {Traced::SecretResponse("response", response)},
             [&] { T::PSO_Decipher_(encryptedData, response); });
    }
    virtual void ChangeReferenceData(unsigned short pinId, const VC::ByteVector& currentPinValue,
                                     const VC::ByteVector& newPinValue, ResponseApdu& response) {
        // Of the three values only the PIN's number is shown openly. A wrong current PIN isn't an
        // exception here: the caller has to look at the status word in the response.
        Send(__func__, State_Selected,
             {{"pinId", pinId},
              Traced::Secret("currentPinValue", currentPinValue),
              Traced::Secret("newPinValue", newPinValue)},
             response,
             [&] { T::ChangeReferenceData_(pinId, currentPinValue, newPinValue, response); });
    }
    virtual void ResetRetryCounter(Iso7816_8::ResetRetryCounterMode resetMode, unsigned short pinId,
                                   const VC::ByteVector& resettingCode,
                                   const VC::ByteVector& newPinValue, ResponseApdu& response) {
        // Both values are marked secret whatever the mode says, so the trace doesn't depend on
        // which of them the mode uses.
        Send(__func__, State_Selected,
             {{"resetMode", resetMode},
              {"pinId", pinId},
              Traced::Secret("resettingCode", resettingCode),
              Traced::Secret("newPinValue", newPinValue)},
             response, [&] {
                 T::ResetRetryCounter_(resetMode, pinId, resettingCode, newPinValue, response);
             });
    }
    virtual void GeneratePublicKeyPair(unsigned short privateKeyRef,
                                       const VC::ByteVector& exponentData, ResponseApdu& response) {
        // Exponent and modulus are public numbers, so both are traced openly; the private key
        // isn't part of the response.
        Send(__func__, State_Selected,
             {{"privateKeyRef", privateKeyRef}, {"exponentData", exponentData}}, response,
             [&] { T::GeneratePublicKeyPair_(privateKeyRef, exponentData, response); });
    }

    // ---- Connection ----

    virtual unsigned short Open(const std::string& readerName, long cardHandle,
                                unsigned long shareMode, unsigned long protocol, bool owned,
                                bool forbidReconnect) {
        // State_Disconnected is what a first Open expects. On a unit that is already connected the
        // trace notes an error, but the call is made all the same and its count returned. Only the
        // reader's name is traced, not the other five arguments.
        return Ask(__func__, State_Disconnected, {{"readerName", readerName}}, "connectionCount",
                   [&] {
                       return T::Open_(readerName, cardHandle, shareMode, protocol, owned,
                                       forbidReconnect);
                   });
    }
    virtual bool IsOpen(bool handleOnly) {
        // Asking makes sense in any state, so no state is checked. The trace doesn't tell whether
        // handleOnly was set.
        return Ask(__func__, kAnyState, {}, "isOpen", [&] { return T::IsOpen_(handleOnly); });
    }
    virtual void Close() {
        Call(__func__, State_Connected, {}, {}, [&] { T::Close_(); });
    }
    virtual void LockCardAccess() {
        // Nothing here releases the access again: the caller has to call UnlockCardAccess, also
        // when a command in between throws.
        Call(__func__, State_Connected, {}, {}, [&] { T::LockCardAccess_(); });
    }
    virtual void UnlockCardAccess() {
        Call(__func__, State_Connected, {}, {}, [&] { T::UnlockCardAccess_(); });
    }
    virtual long GetCardHandle() {
        // Poll neither checks the state nor traces the handle; it only notes that somebody asked.
        return Poll(__func__, [this] { return T::GetCardHandle_(); });
    }
    virtual long GetCardContext() {
        return Poll(__func__, [this] { return T::GetCardContext_(); });
    }
    virtual void GetCardStatus(PCSCStatus& cardStatus) {
        // The status is an output: it is listed before the call but written after it, so the log
        // shows what the unit filled in.
        Call(__func__, State_Connected, {}, {{"cardStatus", cardStatus}},
             [&] { T::GetCardStatus_(cardStatus); });
    }

    // ---- The card unit and its session ----

    SCUState GetState() {
        return Ask(__func__, kAnyState, {}, "state", [&] { return T::GetState_(); });
    }
    void SetState(SCUState newState) {
        // Any state is accepted as the current one, and the new one isn't judged either. It is up
        // to the caller that it fits what the card really has.
        Call(__func__, kAnyState, {{"newState", newState}}, {}, [&] { T::SetState_(newState); });
    }

    // ---- Applets and the card's identity ----

    // Answers 9000 by itself when that applet is selected.
    virtual void SelectApplet(AID appletId, ResponseApdu& response) {
        // Kept in a variable because the lambda below writes a trace line of its own and would
        // otherwise give its own name there.
        const char* const operation = __func__;
        // A connection is enough, since this is the call that gets an applet selected in the first
        // place.
        Send(operation, State_Connected, {{"appletId", appletId}}, response, [&] {
            // Selecting an applet again would cost its verified PINs and the secure channel, so no
            // command goes to the card when it is the current one.
            if (!IsSelected(appletId))
                return T::SelectApplet_(appletId, response);
            TracedCall::Write(Logger::LEVEL_INFO, operation, "Applet already selected.");
            // Replaces all that the response held before, so the caller sees an empty success.
            // Data that the card would have sent with a real selection aren't there.
            response = ResponseApdu({}, 0x9000);
        });
    }
    virtual AID GetAID() {
        return Ask(__func__, State_Selected, {}, "aid", [&] { return T::GetAID_(); });
    }
    virtual void SetAID(const AID& newAID) {
        Call(__func__, State_Selected, {{"newAID", newAID}}, {}, [&] { T::SetAID_(newAID); });
    }
    virtual void GetSupportedAIDList(std::list<AID>& supportedAIDs) {
        // No state is needed for the question which applets the unit supports; it is about the
        // unit, not about what is selected now.
        Call(__func__, kAnyState, {}, {{"supportedAIDs", supportedAIDs}},
             [&] { T::GetSupportedAIDList_(supportedAIDs); });
    }
    static void GetSupportedSmartCardList(StringList& supportedCardNames) {
        // A static operation has no unit whose state could be checked, so it can't use Call and
        // repeats its test of the log here. For the same reason the trace gets nullptr instead of
        // this.
        if (!IsLogActivated())
            return T::GetSupportedSmartCardList_(supportedCardNames);
        const TracedCall trace(Logger::LEVEL_INFO, __func__, nullptr, {});
        T::GetSupportedSmartCardList_(supportedCardNames);
        trace.End({{"supportedCardNames", supportedCardNames}});
    }
    virtual std::string GetAppletVersion() {
        std::string appletVersion{};
        // TextToNul shows the text up to its first zero byte, while the caller gets the whole
        // string. Ask would trace it in the general form for answers, so this goes through Call
        // with a variable of its own.
        Call(__func__, State_Selected, {}, {Traced::TextToNul("appletVersion", appletVersion)},
             [&] { appletVersion = T::GetAppletVersion_(); });
        return appletVersion;
    }
    virtual std::string GetSmartCardName() {
        return Ask(__func__, State_Connected, {}, "smartCardName",
                   [&] { return T::GetSmartCardName_(); });
    }
    virtual VC::ByteVector GetCardSerialNumber() {
        // A connection is enough: where the unit reads the number from the card, in
        // InternalGetSerialNumbers, it first selects an applet by itself.
        return Ask(__func__, State_Connected, {}, "cardSerialNumber",
                   [&] { return T::GetCardSerialNumber_(); });
    }

    // ---- Secure messaging ----

    virtual void Authenticate() {
        // The argument tells the unit whether to write trace lines of its own during the
        // authentication, so they appear exactly when this call is traced.
        Call(__func__, State_Selected, {}, {}, [&] { T::Authenticate_(IsLogActivated()); });
    }
    virtual bool IsAuthenticate() {
        return Ask(__func__, kAnyState, {}, "isAuthenticate", [&] { return T::IsAuthenticate_(); });
    }
    virtual void SetSecurityLevel(SecurityLevel level) {
        // The level is given as a decimal number instead of the form that Traced would choose for
        // its type.
        Call(__func__, kAnyState, {Traced::Decimal("level", level)}, {},
             [&] { T::SetSecurityLevel_(level); });
    }
    virtual SecurityLevel GetSecurityLevel() {
        return Ask(__func__, kAnyState, {}, "ret", [&] { return T::GetSecurityLevel_(); });
    }

    // ---- Commands of any kind ----

    virtual void SendCommandAPDU(CommandApdu& cmdApdu, ResponseApdu& respApdu) {
        // Ties the response to its command, so that the trace can treat an answer by what was
        // asked. For a free command nothing else tells what kind of data comes back.
        const Traced::Exchange exchange{cmdApdu, respApdu};
        Call(__func__, State_Connected, {Traced::Command("cmdApdu", cmdApdu)},
             {Traced::Response("respApdu", exchange)},
             [&] { T::SendCommandAPDU_(cmdApdu, respApdu); });
    }
    // What a reader with a keypad gets and gives may be secret.
    virtual void SendReaderCommand(unsigned long controlCode, const CommandApdu& cmdApdu,
                                   ResponseApdu& respApdu) {
        const auto send = [&] { T::SendReaderCommand_(controlCode, cmdApdu, respApdu); };
        // The whole command is marked secret, header included, because a command for a keypad
        // reader may carry the place for a PIN. The control code stays readable.
        Call(__func__, State_Connected,
             {{"controlCode", controlCode}, Traced::Secret("cmdApdu", cmdApdu.GetBytes())},
             {Traced::SecretResponse("respApdu", respApdu)}, send);
    }

    // ---- Unused: files, records and data objects ----

    virtual void ReadBinary(unsigned char shortEFId, unsigned char offset,
                            unsigned short lengthDataToRead, ResponseApdu& response) {
        // The overload is chosen by the number of arguments: four here, three for the one that
        // reads the selected file. The offset is a single byte, so reading can start at 255 at
        // most; the other form has two bytes for it.
        Send(__func__, State_Selected,
             {{"(Word16)shortEFId", shortEFId},
              {"(Word16)offset", offset},
              {"lengthDataToRead", lengthDataToRead}},
             response, [&] { T::ReadBinary_(shortEFId, offset, lengthDataToRead, response); });
    }
    virtual void WriteBinary(unsigned short offset, const VC::ByteVector& writeData,
                             ResponseApdu& response) {
        // By ISO 7816-4 the file decides what WRITE does to bytes that are already there, while
        // UPDATE replaces them. The two aren't interchangeable.
        Send(__func__, State_Selected, {{"offset", offset}, {"writeData", writeData}}, response,
             [&] { T::WriteBinary_(offset, writeData, response); });
    }
    virtual void UpdateBinary(unsigned char shortEFId, unsigned char offset,
                              const VC::ByteVector& updateData, ResponseApdu& response) {
        // Names the file by its short identifier, so no selection is needed before. The labels are
        // text of the log and needn't match the C++ names.
        Send(__func__, State_Selected,
             {{"(Word16)shortEFId", shortEFId},
              {"(Word16)offset", offset},
              {"updateData", updateData}},
             response, [&] { T::UpdateBinary_(shortEFId, offset, updateData, response); });
    }
    virtual void EraseBinary(unsigned short offset, unsigned short lengthDataToErase,
                             ResponseApdu& response) {
        // Takes the number of bytes to erase and not an end offset: offset 16 with length 8 means
        // the bytes 16 to 23.
        Send(__func__, State_Selected,
             {{"offset", offset}, {"lengthDataToErase", lengthDataToErase}}, response,
             [&] { T::EraseBinary_(offset, lengthDataToErase, response); });
    }
    virtual void EraseBinary(unsigned char shortEFId, unsigned char offset,
                             unsigned short lengthDataToErase, ResponseApdu& response) {
        Send(__func__, State_Selected,
             {{"shortEFId", shortEFId},
              {"offset", offset},
              {"lengthDataToErase", lengthDataToErase}},
             response, [&] { T::EraseBinary_(shortEFId, offset, lengthDataToErase, response); });
    }
    virtual void ReadRecord(unsigned short readMode, unsigned short recordNumber,
                            unsigned long lengthDataToRead, ResponseApdu& response) {
        // The length is an unsigned long here, wider than the unsigned short of ReadBinary, and is
        // passed on to the unit in full.
        Send(__func__, State_Selected,
             {{"readMode", readMode},
              {"recordNumber", recordNumber},
              {"lengthDataToRead", lengthDataToRead}},
             response, [&] { T::ReadRecord_(readMode, recordNumber, lengthDataToRead, response); });
    }
    virtual void WriteRecord(unsigned short writeMode, unsigned short recordNumber,
                             const VC::ByteVector& writeData, ResponseApdu& response) {
        Send(__func__, State_Selected,
             {{"writeMode", writeMode}, {"recordNumber", recordNumber}, {"writeData", writeData}},
             response, [&] { T::WriteRecord_(writeMode, recordNumber, writeData, response); });
    }
    virtual void AppendRecord(unsigned short shortFileId, const VC::ByteVector& appendData,
                              ResponseApdu& response) {
        // Has no record number, unlike the other record operations: the card itself decides on the
        // place of the new record.
        Send(__func__, State_Selected, {{"shortFileId", shortFileId}, {"appendData", appendData}},
             response, [&] { T::AppendRecord_(shortFileId, appendData, response); });
    }
    virtual void UpdateRecord(unsigned short updateMode, unsigned short recordNumber,
                              const VC::ByteVector& updateData, ResponseApdu& response) {
        Send(__func__, State_Selected,
             {{"updateMode", updateMode},
              {"recordNumber", recordNumber},
              {"updateData", updateData}},
             response, [&] { T::UpdateRecord_(updateMode, recordNumber, updateData, response); });
    }
    virtual void GetData(unsigned short dataType, unsigned long dataLength,
                         ResponseApdu& response) {
        // Connected is enough, as some objects can be read without an applet. The unit itself does
        // so for the production data when it must not select one.
        Send(__func__, State_Connected, {{"dataType", dataType}, {"dataLength", dataLength}},
             response, [&] { T::GetData_(dataType, dataLength, response); });
    }
    virtual void PutData(unsigned short dataType, const VC::ByteVector& data,
                         ResponseApdu& response) {
        // The this-> keeps the call virtual, where T:: would fix it to the unit's own version. A
        // derived class can therefore replace PutData_ and is still reached from here. The data
        // are marked secret because keys are also written as data objects.
        Send(__func__, State_Connected, {{"dataType", dataType}, Traced::Secret("data", data)},
             response, [&] { this->PutData_(dataType, data, response); });
    }
    virtual void SelectMF(ResponseApdu& response) {
        Send(__func__, State_Selected, {}, response, [&] { T::SelectMF_(response); });
    }
    virtual void SelectDFByName(std::string dfName, ResponseApdu& response) {
        // The name arrives as a string, while SelectFile takes bytes; turning it into what the
        // card expects is left to the unit.
        Send(__func__, State_Selected, {{"dfName", dfName}}, response,
             [&] { T::SelectDFByName_(dfName, response); });
    }
    virtual void CreateFile(const VC::ByteVector& FCPTemplate, ResponseApdu& response) {
        // From here to TerminateCardUsage the operations ask only for a connection, not for a
        // selected applet, as they manage the files themselves.
        Send(__func__, State_Connected, {{"FCPTemplate", FCPTemplate}}, response,
             [&] { T::CreateFile_(FCPTemplate, response); });
    }
    virtual void DeleteFile(unsigned short FileId, ResponseApdu& response) {
        Send(__func__, State_Connected, {{"FileId", FileId}}, response,
             [&] { T::DeleteFile_(FileId, response); });
    }
    virtual void DeactivateFile(SelectionControl deactivateControl,
                                SelectionOption deactivateOptions,
                                const VC::ByteVector& entityToDesactivate, ResponseApdu& response) {
        // Meant to be undone: ActivateFile takes the same kind of control, options and entity and
        // brings the file back.
        Send(__func__, State_Connected,
             {{"deactivateControl", deactivateControl},
              {"deactivateOptions", deactivateOptions},
              {"entityToDesactivate", entityToDesactivate}},
             response, [&] {
                 T::DeactivateFile_(deactivateControl, deactivateOptions, entityToDesactivate,
                                    response);
             });
    }
    virtual void ActivateFile(SelectionControl activateControl, SelectionOption activateOptions,
                              const VC::ByteVector& entityToActivate, ResponseApdu& response) {
        Send(__func__, State_Connected,
             {{"activateControl", activateControl},
              {"activateOptions", activateOptions},
              {"entityToActivate", entityToActivate}},
             response, [&] {
                 T::ActivateFile_(activateControl, activateOptions, entityToActivate, response);
             });
    }
    virtual void TerminateDF(ResponseApdu& response) {
        // By ISO 7816-9 there is no way back from termination, unlike deactivation. The call has
        // no parameter for a file either, so what is selected in the card at that moment decides
        // what is lost.
        Send(__func__, State_Connected, {}, response, [&] { T::TerminateDF_(response); });
    }
    virtual void TerminateEF(ResponseApdu& response) {
        Send(__func__, State_Connected, {}, response, [&] { T::TerminateEF_(response); });
    }
    virtual void TerminateCardUsage(ResponseApdu& response) {
        Send(__func__, State_Connected, {}, response, [&] { T::TerminateCardUsage_(response); });
    }
    virtual void SearchBinary() {
        // Has neither arguments nor a response, so it goes through Call and both lists are empty.
        Call(__func__, State_Selected, {}, {}, [&] { T::SearchBinary_(); });
    }
    virtual void SearchRecord() {
        Call(__func__, State_Selected, {}, {}, [&] { T::SearchRecord_(); });
    }

    // ---- Unused: PINs, keys and security environments ----

    virtual void InternalAuthenticate(unsigned short keyNumber, const VC::ByteVector& randomData,
                                      unsigned long respLength, ResponseApdu& response) {
        // Here the card proves itself: it works on the random data with the key, and the result
        // comes back in the response. The caller has to check it.
        Send(__func__, State_Selected,
             {{"keyNumber", keyNumber}, {"randomData", randomData}, {"respLength", respLength}},
             response,
             [&] { T::InternalAuthenticate_(keyNumber, randomData, respLength, response); });
    }
    virtual void ExternalAuthenticate(unsigned short keyNumber, const VC::ByteVector& signature,
                                      ResponseApdu& response) {
        // The other direction: the signature answers a challenge that the card gave before, so
        // GetChallenge has to come first and its value is what gets signed.
        Send(__func__, State_Selected, {{"keyNumber", keyNumber}, {"signature", signature}},
             response, [&] { T::ExternalAuthenticate_(keyNumber, signature, response); });
    }
    virtual void GetChallenge(unsigned long challengeLength, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"challengeLength", challengeLength}}, response,
             [&] { T::GetChallenge_(challengeLength, response); });
    }
    // May be the rest of a deciphered value.
    virtual void GetResponse(unsigned long responseLength, ResponseApdu& response) {
        Call(__func__, State_Connected, {{"responseLength", responseLength}},
             {Traced::SecretResponse("response", response)},
             [&] { T::GetResponse_(responseLength, response); });
    }
    virtual void ManageChannel(Iso7816_4::CloseChannelMode channelMode,
                               unsigned short channelNumber, ResponseApdu& response) {
        Send(__func__, State_Connected,
             {{"channelMode", channelMode}, {"channelNumber", channelNumber}}, response,
             [&] { T::ManageChannel_(channelMode, channelNumber, response); });
    }
    virtual void ManageSecurityEnvironment(Iso7816_8::MSEFunction function,
                                           unsigned short MSECrtOrSeId,
                                           const VC::ByteVector& MSEData, ResponseApdu& response) {
        // The meaning of the second value depends on the function: it is the tag of a control
        // reference template or the number of a security environment. The trace therefore shows
        // the function beside it.
        Send(__func__, State_Connected,
             {{"MSEFunction", function}, {"MSECrtOrSeId", MSECrtOrSeId}, {"MSEData", MSEData}},
             response,
             [&] { T::ManageSecurityEnvironment_(function, MSECrtOrSeId, MSEData, response); });
    }
    virtual void MSE_Restore(unsigned short securityEnvironmentId, ResponseApdu& response) {
        Send(__func__, State_Selected, {{"securityEnvironmentId", securityEnvironmentId}}, response,
             [&] { T::MSE_Restore_(securityEnvironmentId, response); });
    }
    virtual void PerformSecurityOperation(Iso7816_8::PSODataObject dataObjectTag1,
                                          Iso7816_8::PSODataObject dataObjectTag2,
                                          const VC::ByteVector& dataObject,
                                          unsigned long respLength, ResponseApdu& response) {
        // The first tag names what the card is to give back, the second what it gets. With
        // PlainValue first the card deciphers, and the response is marked secret as in
        // PSO_Decipher; with any other first tag it is traced openly. The choice is made before
        // the command runs and looks at that tag alone.
        Call(__func__, State_Connected,
             {{"dataObjectTag1", dataObjectTag1},
              {"dataObjectTag2", dataObjectTag2},
              {"dataObject", dataObject},
              {"respLength", respLength}},
             {dataObjectTag1 == Iso7816_8::PlainValue ? Traced::SecretResponse("response", response)
                                                      : Traced("response", response)},
             [&] {
                 T::PerformSecurityOperation_(dataObjectTag1, dataObjectTag2, dataObject,
                                              respLength, response);
             });
    }
    virtual void ChangeReferenceData(Iso7816_8::ChangeReferenceDataMode changeMode,
                                     unsigned short pinId, const VC::ByteVector& currentPinValue,
                                     const VC::ByteVector& newPinValue, ResponseApdu& response) {
        // Like the overload with four arguments, but the caller gives the mode himself. The mode
        // is traced, as it tells how the two values are to be understood.
        Send(__func__, State_Selected,
             {{"changeMode", changeMode},
              {"pinId", pinId},
              Traced::Secret("currentPinValue", currentPinValue),
              Traced::Secret("newPinValue", newPinValue)},
             response, [&] {
                 T::ChangeReferenceData_(changeMode, pinId, currentPinValue, newPinValue, response);
             });
    }
    virtual void ResetRetryCounter(unsigned short pinId, const VC::ByteVector& resettingCode,
                                   ResponseApdu& response) {
        // This form has no new PIN: the code only gives the old PIN its tries back.
        Send(__func__, State_Selected,
             {{"pinId", pinId}, Traced::Secret("resettingCode", resettingCode)}, response,
             [&] { T::ResetRetryCounter_(pinId, resettingCode, response); });
    }
    virtual void MutualAuthenticate(const VC::ByteVector& authenticateData,
                                    ResponseApdu& response) {
        Send(__func__, State_Selected, {{"authenticateData", authenticateData}}, response,
             [&] { T::MutualAuthenticate_(authenticateData, response); });
    }

    // ---- Unused: connection ----

    virtual void PERSO_Open(const std::string& readerName) {
        Call(__func__, State_Disconnected, {{"readerName", readerName}}, {},
             [&] { T::PERSO_Open_(readerName); });
    }
    virtual void Reconnect() {
        // Doesn't use Call, which looks at the state only before the operation, while this trace
        // looks at it a second time afterwards. Neither finding stops the call or reaches the
        // caller; both only go to the log.
        if (!IsLogActivated())
            return T::Reconnect_();
        const TracedCall trace(Logger::LEVEL_INFO, __func__, this, {});
        if (this->GetState_() != State_Disconnected)
            trace.Error("Invalid SCU state before Reconnect()...");
        T::Reconnect_();
        if (this->GetState_() != State_Disconnected)
            trace.Error("Invalid SCU state after Reconnect()!");
        trace.End({});
    }
    virtual void ResetCardHandle(long cardHandle, unsigned long shareMode, unsigned long protocol,
                                 bool owned, bool forbidReconnect) {
        // None of the five arguments is traced. Any state is accepted, since the handle may be
        // replaced on a connected unit as well as on one that isn't.
        Call(__func__, kAnyState, {}, {},
             [&] { T::ResetCardHandle_(cardHandle, shareMode, protocol, owned, forbidReconnect); });
    }
    virtual unsigned short GetConnectionCount() {
        return Ask(__func__, kAnyState, {}, "count", [&] { return T::GetConnectionCount_(); });
    }
    virtual bool GetTransmitCount(unsigned long& transmitCount) {
        bool fOK{};
        // Decimal shows the bool as a number. The count itself goes only to the caller, and the
        // trace doesn't have it.
        Call(__func__, kAnyState, {}, {Traced::Decimal("fOK", fOK)},
             [&] { fOK = T::GetTransmitCount_(transmitCount); });
        return fOK;
    }
    virtual std::string GetReaderName() {
        return Ask(__func__, State_Connected, {}, "readerName",
                   [&] { return T::GetReaderName_(); });
    }
    virtual void GetCardStatus(PCSCStatus& cardStatus, bool& bHasBeenReset) {
        // Adds to the form with one argument whether the card has been reset. After a reset the
        // selected applet and verified PINs are gone, so a caller who keeps such things in mind
        // needs to know.
        Call(__func__, State_Connected, {},
             {{"cardStatus", cardStatus}, Traced::UpperBool("bHasBeenReset", bHasBeenReset)},
             [&] { T::GetCardStatus_(cardStatus, bHasBeenReset); });
    }
    static void GetReaderStatusChange(const std::string& readerName, PCSCStatus& readerStatus) {
        // Static, as the question is about a reader and needs no unit. Query leaves the reader's
        // name out of the trace and shows only the status.
        Query(__func__, readerStatus, [&] { T::GetReaderStatusChange_(readerName, readerStatus); });
    }
    static void LocateCards(const std::string& readerName, PCSCStatus& readerStatus) {
        Query(__func__, readerStatus, [&] { T::LocateCards_(readerName, readerStatus); });
    }

    // ---- Unused: the card unit and its session ----

    virtual std::string GetSCUName() {
        return Ask(__func__, kAnyState, {}, "name", [&] { return T::GetSCUName_(); });
    }
    virtual SCUType GetSCUType() {
        return Ask(__func__, kAnyState, {}, "type", [&] { return T::GetSCUType_(); });
    }
    bool IsStateActive(SCUState state) {
        // Asks about one state, while GetState gives the whole value. The trace has both the state
        // asked for and the answer.
        return Ask(__func__, kAnyState, {{"state", state}}, "isActive",
                   [&] { return T::IsStateActive_(state); });
    }

    // ---- Unused: applets and the card's identity ----

    virtual bool SelectSupportedApplet(AID& aid) {
        // The trace shows only whether an applet was selected. Which one it is stands in aid,
        // which goes to the caller alone.
        return Ask(__func__, kAnyState, {}, "isSelected",
                   [&] { return T::SelectSupportedApplet_(aid); });
    }
    virtual bool IsAIDSupported(const AID& testedAID) {
        return Ask(__func__, kAnyState, {{"testedAID", testedAID}}, "isSupported",
                   [&] { return T::IsAIDSupported_(testedAID); });
    }
    virtual void GetAppletVersion(VC::ByteVector& appletVersion) {
        // Gives the version as the bytes in the card's data object, where the overload without
        // arguments gives text.
        Call(__func__, State_Selected, {}, {{"appletVersion", appletVersion}},
             [&] { T::GetAppletVersion_(appletVersion); });
    }
    virtual void GetEndPersonalisationData(VC::ByteVector& endPersoData) {
        Call(__func__, State_Selected, {}, {{"endPersoData", endPersoData}},
             [&] { T::GetEndPersonalisationData_(endPersoData); });
    }
    virtual VC::ByteVector GetChipSerialNumber() {
        // This is the number that the chip's maker wrote, taken from the production data.
        // GetCardSerialNumber gives the one in a file of the card, and the two need not be equal.
        return Ask(__func__, State_Connected, {}, "chipSerialNumber",
                   [&] { return T::GetChipSerialNumber_(); });
    }
    virtual VC::ByteVector GetATR() {
        // The card sends the ATR when it is powered or reset, before any applet is selected, so a
        // connection is enough.
        return Ask(__func__, State_Connected, {}, "atr", [&] { return T::GetATR_(); });
    }

    // ---- Unused: secure messaging ----

    virtual void SetAuthenticationTemplate() {
        Call(__func__, State_Selected, {}, {}, [&] { T::SetAuthenticationTemplate_(); });
    }
    virtual void GetSecureMessageKeys(VC::ByteVector& keyEnc, VC::ByteVector& keyMac) {
        // The only operation in this class that expects an authenticated state. Both outputs are
        // session keys and are marked secret.
        Call(__func__, State_Authenticated, {},
             {Traced::Secret("keyEnc", keyEnc), Traced::Secret("keyMac", keyMac)},
             [&] { T::GetSecureMessageKeys_(keyEnc, keyMac); });
    }

    // ---- Unused: commands of any kind ----

    virtual void SetLastUpdateParam(const VC::ByteVector& path, unsigned short offset,
                                    unsigned short length) {
        Call(__func__, kAnyState, {{"path", path}, {"offset", offset}, {"length", length}}, {},
             [&] { T::SetLastUpdateParam_(path, offset, length); });
    }
    virtual void Disable6D00Check() {
        // 6D00 is the status for an unknown instruction and 6E00, further down, the one for an
        // unknown class. Each has its own switch, so turning off one check leaves the other as it
        // was.
        Call(__func__, State_Connected, {}, {}, [&] { T::Disable6D00Check_(); });
    }
    virtual void Enable6D00Check() {
        Call(__func__, State_Connected, {}, {}, [&] { T::Enable6D00Check_(); });
    }
    virtual bool Is6D00CheckEnabled() {
        bool isEnabled{};
        // The answer goes only to the caller: the list of outputs is empty, so the trace shows
        // that the question was asked but not what came back.
        Call(__func__, State_Connected, {}, {}, [&] { isEnabled = T::Is6D00CheckEnabled_(); });
        return isEnabled;
    }
    virtual void Disable6E00Check() {
        Call(__func__, State_Connected, {}, {}, [&] { T::Disable6E00Check_(); });
    }
    virtual void Enable6E00Check() {
        Call(__func__, State_Connected, {}, {}, [&] { T::Enable6E00Check_(); });
    }
    virtual bool Is6E00CheckEnabled() {
        bool isEnabled{};
        Call(__func__, State_Connected, {}, {}, [&] { isEnabled = T::Is6E00CheckEnabled_(); });
        return isEnabled;
    }

protected:
    // A marker for operations that fit every state. HasState compares with it before it asks the
    // unit, so it isn't read as a set of states that would all have to be active.
    static constexpr SCUState kAnyState = ~State_Disconnected;

    // Both lists are built by the caller before the delegate runs, also when the log is off. The
    // entries in out therefore have to refer to the variables that the delegate fills; a copy
    // would show their old content.
    template <typename Delegate>
    void Call(const char* operation, SCUState needed, TracedCall::Values in, TracedCall::Values out,
              const Delegate& delegate) {
        // Without the log not even the state is looked at, so the check can't be relied on to hold
        // back a command.
        if (!IsLogActivated())
            return delegate();
        const TracedCall trace(Logger::LEVEL_INFO, operation, this, in);
        if (!HasState(needed))
            trace.Error("Invalid SCU state!");
        // An exception passes through to the caller and skips End, so outputs that were only half
        // filled aren't written to the log.
        delegate();
        trace.End(out);
    }

    // A command to the card.
    template <typename Delegate>
    void Send(const char* operation, SCUState needed, TracedCall::Values in,
              const ResponseApdu& response, const Delegate& delegate) {
        // Adds the response as the only output, always in its open form. An operation whose answer
        // may be secret has to use Call with SecretResponse instead.
        Call(operation, needed, in, {{"response", response}}, delegate);
    }

private:
    // Whether the state is the one that a command needs.
    bool HasState(SCUState needed) {
        if (needed == kAnyState)
            return true;
        // Disconnected is compared as a whole, because it means that no other state holds. The
        // others can hold together: a unit that is selected and authenticated still passes when
        // State_Selected is needed.
        return needed == State_Disconnected ? this->GetState_() == needed
                                            : this->IsStateActive_(needed);
    }

    // The session keeps the name of an applet that the card has lost.
    bool IsSelected(const AID& applet) {
        // Both parts are needed. The name alone could be left over from an applet that the card no
        // longer has, and the state alone doesn't tell which applet is selected.
        return (T::GetState_() & State_Selected) != 0 && T::GetAID_() == applet;
    }

    // A question, whose answer the trace shows under the label.
    template <typename Delegate>
    auto Ask(const char* operation, SCUState needed, TracedCall::Values in, const char* label,
             const Delegate& delegate) {
        // The type comes from the delegate, so one template serves bool, numbers, strings and
        // vectors alike. It must have an empty value and allow assignment. The variable exists
        // before the call because the trace entry refers to it.
        decltype(delegate()) answer{};
        Call(operation, needed, in, {Traced::Answer(label, answer)}, [&] { answer = delegate(); });
        return answer;
    }

    // What programs ask often appears only in the most detailed log.
    template <typename Delegate>
    static long Poll(const char* operation, const Delegate& delegate) {
        // The object has no name, so it is gone again before the delegate runs. The trace can thus
        // hold neither the answer nor an error of the call.
        if (IsLogActivated())
            TracedCall(Logger::LEVEL_VERBOSE, operation, nullptr, {});
        return delegate();
    }
    template <typename Delegate>
    static void Query(const char* operation, const PCSCStatus& readerStatus,
                      const Delegate& delegate) {
        // The counterpart of Call for static operations: it has no unit, so no state is checked
        // and the trace gets nullptr. The status is const here, but the delegate fills the
        // caller's variable behind it, which is why End comes after.
        if (!IsLogActivated())
            return delegate();
        const TracedCall trace(Logger::LEVEL_VERBOSE, operation, nullptr, {});
        delegate();
        trace.End({Traced::ReaderState("readerStatus", readerStatus)});
    }
};

extern template class SCUKestrelVx<SCUKestrelV2Internal>;

} // namespace SCU
