#include "SmartCardUtility/SRC/CardUnit/BCS_Iso7816.h"

#include "CoreLib/ByteVectorUtils.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/SharedState/SharedCache.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <algorithm>

namespace SCU {

namespace {

constexpr unsigned kHasShortId = 0x80;
constexpr unsigned kShortId = 0x1F;
constexpr unsigned kRecordByNumber = 0x04;

VC::ByteVector Object(unsigned short tag, unsigned short value) {
    return BerTLV(tag, VC::ByteVector(static_cast<unsigned char>(value), 1)).ToByteVector();
}

VC::ByteVector KeyTemplate(unsigned short algorithm, unsigned short key) {
    return Object(0x80, algorithm) += Object(0x84, key);
}

// Further ones would read as short file identifiers.
void CheckOffset(int offset) {
    if (offset > 0x7FFF)
        throw VC::CardServiceException("Offset out of range.");
}

// The first byte behind those to erase.
VC::ByteVector EndOf(int offset, unsigned short length) {
    VC::ByteVector end;
    if (length != 0)
        end.Append(static_cast<unsigned short>(offset + length));
    return end;
}

VC::ByteVector Joined(const VC::ByteVector& first, const VC::ByteVector& second) {
    return VC::ByteVector(first) += second;
}

} // namespace

void BCS_Iso7816::Send(unsigned char ins, unsigned p1, unsigned p2, const VC::ByteVectorBase& data,
                       unsigned long length, ResponseApdu& response) {
    SendWithClass(m_cla, ins, p1, p2, data, length, response);
}

void BCS_Iso7816::SendWithClass(unsigned char cla, unsigned char ins, unsigned p1, unsigned p2,
                                const VC::ByteVectorBase& data, unsigned long length,
                                ResponseApdu& response) {
    const int le = length == kNoLength ? CommandApdu::kNoLe : static_cast<int>(length & 0xFF);
    CommandApdu command(cla, ins, static_cast<unsigned char>(p1), static_cast<unsigned char>(p2),
                        data, le);
    GetSmartCardComm().SendCommandAPDU(command, response);
}

void BCS_Iso7816::ReadBinary_(unsigned short offset, unsigned short length,
                              ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm()); // nobody writes between the pieces
    const int end = offset + length;
    VC::ByteVector content;
    int next = offset;
    int due = length;
    do {
        const int piece = std::min<int>(end - next, s_BlockSize);
        ReadBinaryOne(static_cast<unsigned short>(next), static_cast<unsigned char>(piece),
                      response);
        content += response.GetData();
        next += response.GetDataLength(); // which may be less than was asked for
        due -= s_BlockSize;
    } while (due > 0 && next < end && response.IsSuccess());
    response = ResponseApdu(content, response.GetSw());
}

void BCS_Iso7816::ReadBinaryOne(unsigned short offset, unsigned char length,
                                ResponseApdu& response) {
    CheckOffset(offset);
    Send(Ins::ReadBinary, offset >> 8, offset, {}, length, response);
}

void BCS_Iso7816::ReadBinary_(unsigned char file, unsigned char offset, unsigned short length,
                              ResponseApdu& response) {
    Send(Ins::ReadBinary, kHasShortId | (file & kShortId), offset, {}, length, response);
}

void BCS_Iso7816::WriteBinary_(unsigned short, const VC::ByteVector&, ResponseApdu&) {
    throw NotImplementedException("NotImplementedException");
}

void BCS_Iso7816::UpdateBinary_(unsigned short offset, const VC::ByteVector& data,
                                ResponseApdu& response) {
    if (data.empty())
        return;
    const int lastPiece = (data.size() - 1) / s_BlockSize * s_BlockSize;
    CheckOffset(offset + lastPiece);                       // before anything is written
    const PCSCTransaction transaction(GetSmartCardComm()); // nobody reads a half of it
    for (int done = 0; done <= lastPiece; done += s_BlockSize) {
        UpdateBinaryOne(static_cast<unsigned short>(offset + done), data.substr(done, s_BlockSize),
                        response);
        if (!response.IsSuccess())
            return;
    }
}

void BCS_Iso7816::UpdateBinaryOne(unsigned short offset, const VC::ByteVector& data,
                                  ResponseApdu& response) {
    CheckOffset(offset);
    Send(Ins::UpdateBinary, offset >> 8, offset, data, kNoLength, response);
}

void BCS_Iso7816::UpdateBinary_(unsigned char file, unsigned char offset,
                                const VC::ByteVector& data, ResponseApdu& response) {
    Send(Ins::UpdateBinary, kHasShortId | (file & kShortId), offset, data, kNoLength, response);
}

void BCS_Iso7816::EraseBinary_(unsigned short offset, unsigned short length,
                               ResponseApdu& response) {
    CheckOffset(offset);
    Send(Ins::EraseBinary, offset >> 8, offset, EndOf(offset, length), kNoLength, response);
}

void BCS_Iso7816::EraseBinary_(unsigned char file, unsigned char offset, unsigned short length,
                               ResponseApdu& response) {
    Send(Ins::EraseBinary, kHasShortId | (file & kShortId), offset, EndOf(offset, length),
         kNoLength, response);
}

void BCS_Iso7816::ReadRecord_(unsigned short mode, unsigned short record, unsigned long length,
                              ResponseApdu& response) {
    Send(0xB2, record, mode, {}, length, response);
}

void BCS_Iso7816::ReadRecord_(unsigned short record, unsigned char file, unsigned long length,
                              ResponseApdu& response) {
    const auto mode = static_cast<unsigned short>(file << 3 | kRecordByNumber);
    ReadRecord_(mode, record, length, response);
}

void BCS_Iso7816::WriteRecord_(unsigned short mode, unsigned short record,
                               const VC::ByteVector& data, ResponseApdu& response) {
    Send(0xD2, record, mode, data, kNoLength, response);
}

void BCS_Iso7816::AppendRecord_(unsigned short file, const VC::ByteVector& data,
                                ResponseApdu& response) {
    Send(0xE2, 0, file, data, kNoLength, response);
}

void BCS_Iso7816::UpdateRecord_(unsigned short mode, unsigned short record,
                                const VC::ByteVector& data, ResponseApdu& response) {
    Send(0xDC, record, mode, data, kNoLength, response);
}

void BCS_Iso7816::GetData_(unsigned short tag, unsigned long, ResponseApdu& response) {
    Send(Ins::GetData, tag >> 8, tag, {}, kNoLength, response);
}

void BCS_Iso7816::PutData_(unsigned short tag, const VC::ByteVector& data, ResponseApdu& response) {
    Send(0xDA, tag >> 8, tag, data, kNoLength, response);
}

void BCS_Iso7816::SelectFile_(SelectionControl control, SelectionOption option,
                              const VC::ByteVector& file, ResponseApdu& response) {
    Send(Ins::Select, control, option, file, kNoLength, response);
}

void BCS_Iso7816::SelectMF_(ResponseApdu& response) {
    SelectFile_(SelectByIdentifier, ReturnNothing, VC::ByteVector("3F00"), response);
}

void BCS_Iso7816::SelectFileByPathFromRoot_(VC::ByteVector path, ResponseApdu& response) {
    SelectFile_(SelectByPathFromMF, ReturnNothing, path, response);
}

void BCS_Iso7816::SelectFileByPathFromRootReplyFCI_(VC::ByteVector path, ResponseApdu& response) {
    SelectFile_(SelectByPathFromMF, ReturnFCI, path, response);
}

void BCS_Iso7816::SelectDFByName_(std::string name, ResponseApdu& response) {
    SelectFile_(SelectByName, ReturnNothing, VC::AsByteVector(name), response);
}

void BCS_Iso7816::Verify_(unsigned short reference, const VC::ByteVector& value,
                          ResponseApdu& response) {
    // Cards want a length also when there is no value.
    Send(Ins::Verify, 0, reference, value, value.empty() ? 0 : kNoLength, response);
}

void BCS_Iso7816::VerifyDO_(unsigned short reference, const VC::ByteVector& dataObject,
                            ResponseApdu& response) {
    Send(0x21, 0, reference, dataObject, dataObject.empty() ? 0 : kNoLength, response);
}

void BCS_Iso7816::ChangeReferenceData_(ChangeReferenceDataMode mode, unsigned short reference,
                                       const VC::ByteVector& current, const VC::ByteVector& next,
                                       ResponseApdu& response) {
    Send(0x24, mode, reference, Joined(current, next), kNoLength, response);
}

void BCS_Iso7816::ChangeReferenceData_(unsigned short reference, const VC::ByteVector& current,
                                       const VC::ByteVector& next, ResponseApdu& response) {
    ChangeReferenceData_(OldAndNewValue, reference, current, next, response);
}

void BCS_Iso7816::ResetRetryCounter_(ResetRetryCounterMode mode, unsigned short reference,
                                     const VC::ByteVector& code, const VC::ByteVector& next,
                                     ResponseApdu& response) {
    Send(0x2C, mode, reference, Joined(code, next), kNoLength, response);
}

void BCS_Iso7816::ResetRetryCounter_(unsigned short reference, const VC::ByteVector& code,
                                     ResponseApdu& response) {
    ResetRetryCounter_(OnlyCode, reference, code, VC::ByteVector(), response);
}

void BCS_Iso7816::InternalAuthenticate_(unsigned short key, const VC::ByteVector& challenge,
                                        unsigned long length, ResponseApdu& response) {
    Send(0x88, 0, key, challenge, length, response);
}

void BCS_Iso7816::ExternalAuthenticate_(unsigned short key, const VC::ByteVector& cryptogram,
                                        ResponseApdu& response) {
    const VC::ByteVector reference(static_cast<unsigned char>(key), 1);
    Send(0x82, 0, 0, Joined(reference, cryptogram), kNoLength, response);
}

void BCS_Iso7816::MutualAuthenticate_(const VC::ByteVector& data, ResponseApdu& response) {
    SendWithClass(0x80, 0x82, 0, 0, data, static_cast<unsigned long>(data.size()), response);
}

void BCS_Iso7816::GetChallenge_(unsigned long length, ResponseApdu& response) {
    SendWithClass(m_cla | 0x80, 0x84, 0, 0, {}, length, response);
}

void BCS_Iso7816::GetResponse_(unsigned long length, ResponseApdu& response) {
    Send(Ins::GetResponse, 0, 0, {}, length, response);
}

void BCS_Iso7816::ManageChannel_(CloseChannelMode mode, unsigned short channel,
                                 ResponseApdu& response) {
    Send(0x70, mode, channel, {}, kNoLength, response);
}

void BCS_Iso7816::ManageSecurityEnvironment_(MSEFunction function, unsigned short templateOrNumber,
                                             const VC::ByteVector& data, ResponseApdu& response) {
    Send(0x22, function, templateOrNumber, data, kNoLength, response);
}

void BCS_Iso7816::MSE_Restore_(unsigned short environment, ResponseApdu& response) {
    ManageSecurityEnvironment_(MSERestore, environment, VC::ByteVector(), response);
}

void BCS_Iso7816::MSE_SetDigitalSignatureTemplate_(unsigned short algorithm, unsigned short key,
                                                   ResponseApdu& response) {
    ManageSecurityEnvironment_(MSESet, 0xB6, KeyTemplate(algorithm, key), response);
}

void BCS_Iso7816::MSE_SetConfidentialityTemplate_(unsigned short algorithm, unsigned short key,
                                                  ResponseApdu& response) {
    ManageSecurityEnvironment_(MSESet, 0xB8, KeyTemplate(algorithm, key), response);
}

void BCS_Iso7816::MSE_SetSymKeyAuthenticationTemplate_(unsigned short key, ResponseApdu& response) {
    constexpr unsigned short kAuthentication = 0x80;
    ManageSecurityEnvironment_(MSESet, 0xA4, Object(0x83, key) += Object(0x95, kAuthentication),
                               response);
}

void BCS_Iso7816::PerformSecurityOperation_(PSODataObject output, PSODataObject input,
                                            const VC::ByteVector& data, unsigned long length,
                                            ResponseApdu& response) {
    Send(Ins::PerformSecurityOperation, output, input, data, length, response);
}

void BCS_Iso7816::GeneratePublicKeyPair_(unsigned short, const VC::ByteVector&, ResponseApdu&) {
    throw NotImplementedException("GeneratePublicKeyPair() is not implemented.");
}

void BCS_Iso7816::CreateFile_(const VC::ByteVector& controlParameters, ResponseApdu& response) {
    Send(0xE0, 0, 0, controlParameters, kNoLength, response);
}

void BCS_Iso7816::DeactivateFile_(SelectionControl control, SelectionOption option,
                                  const VC::ByteVector& file, ResponseApdu& response) {
    Send(0x04, control, option, file, kNoLength, response);
}

void BCS_Iso7816::ActivateFile_(SelectionControl control, SelectionOption option,
                                const VC::ByteVector& file, ResponseApdu& response) {
    Send(0x44, control, option, file, kNoLength, response);
}

void BCS_Iso7816::DeleteFile_(unsigned short, ResponseApdu&) {
    throw NotImplementedException("DeleteFile method is not implemented.");
}

void BCS_Iso7816::TerminateDF_(ResponseApdu&) {
    throw NotImplementedException("TerminateDf method is not implemented.");
}

void BCS_Iso7816::TerminateEF_(ResponseApdu&) {
    throw NotImplementedException("TerminateEf method is not implemented.");
}

void BCS_Iso7816::TerminateCardUsage_(ResponseApdu&) {
    throw NotImplementedException("TerminateCardUsage method is not implemented.");
}

void BCS_Iso7816::SearchBinary_() {
    throw NotImplementedException("SearchBinary method is not implemented.");
}

void BCS_Iso7816::SearchRecord_() {
    throw NotImplementedException("SearchRecord method is not implemented.");
}

} // namespace SCU
