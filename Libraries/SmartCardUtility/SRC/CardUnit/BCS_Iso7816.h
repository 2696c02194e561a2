// Builds the commands of ISO/IEC 7816 and sends them on their way to the card.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/BCS_Base.h"
#include "SmartCardUtility/SRC/CardUnit/Iso7816.h"

#include <string>

namespace SCU {

// The response gets the card's answer, whatever its status word. Of references, keys and lengths
// only the low byte is sent; a length with all bits set leaves the Le out. More than 255 bytes of
// data throw VC::CardServiceException, unless the operation sends them in pieces.
//
// What isn't implemented throws NotImplementedException and sends nothing.
class BCS_Iso7816 : public BCS_Base, public Iso7816_4, public Iso7816_8, public Iso7816_9 {
public:
    // With a short file identifier, which selects the file, an offset is below 256; else it is at
    // most 32767: beyond that VC::CardServiceException is thrown.

    // In pieces within one transaction, until one isn't a success: the response has the data of all
    // and the last status.
    void ReadBinary_(unsigned short offset, unsigned short length, ResponseApdu& response) override;
    virtual void ReadBinary_(unsigned char file, unsigned char offset, unsigned short length,
                             ResponseApdu& response);
    void WriteBinary_(unsigned short offset, const VC::ByteVector& data,
                      ResponseApdu& response) override; // not implemented
    // In such pieces, too. Without data nothing happens, not even to the response.
    void UpdateBinary_(unsigned short offset, const VC::ByteVector& data,
                       ResponseApdu& response) override;
    virtual void UpdateBinary_(unsigned char file, unsigned char offset, const VC::ByteVector& data,
                               ResponseApdu& response);
    // Length 0 erases up to the end of the file.
    void EraseBinary_(unsigned short offset, unsigned short length,
                      ResponseApdu& response) override;
    virtual void EraseBinary_(unsigned char file, unsigned char offset, unsigned short length,
                              ResponseApdu& response);

    // The mode is P2: the short file identifier in the upper five bits, and how the record is
    // named.
    void ReadRecord_(unsigned short mode, unsigned short record, unsigned long length,
                     ResponseApdu& response) override;
    // By its number.
    virtual void ReadRecord_(unsigned short record, unsigned char file, unsigned long length,
                             ResponseApdu& response);
    void WriteRecord_(unsigned short mode, unsigned short record, const VC::ByteVector& data,
                      ResponseApdu& response) override;
    void AppendRecord_(unsigned short file, const VC::ByteVector& data,
                       ResponseApdu& response) override;
    void UpdateRecord_(unsigned short mode, unsigned short record, const VC::ByteVector& data,
                       ResponseApdu& response) override;

    // Without an Le, whatever the length is.
    void GetData_(unsigned short tag, unsigned long length, ResponseApdu& response) override;
    void PutData_(unsigned short tag, const VC::ByteVector& data, ResponseApdu& response) override;

    void SelectFile_(SelectionControl control, SelectionOption option, const VC::ByteVector& file,
                     ResponseApdu& response) override;
    virtual void SelectMF_(ResponseApdu& response);
    // The path begins below the MF.
    virtual void SelectFileByPathFromRoot_(VC::ByteVector path, ResponseApdu& response);
    virtual void SelectFileByPathFromRootReplyFCI_(VC::ByteVector path, ResponseApdu& response);
    virtual void SelectDFByName_(std::string name, ResponseApdu& response);

    // Without a value only the state of the reference is asked for.
    void Verify_(unsigned short reference, const VC::ByteVector& value,
                 ResponseApdu& response) override;
    virtual void VerifyDO_(unsigned short reference, const VC::ByteVector& dataObject,
                           ResponseApdu& response);
    void ChangeReferenceData_(ChangeReferenceDataMode mode, unsigned short reference,
                              const VC::ByteVector& current, const VC::ByteVector& next,
                              ResponseApdu& response) override;
    virtual void ChangeReferenceData_(unsigned short reference, const VC::ByteVector& current,
                                      const VC::ByteVector& next, ResponseApdu& response);
    void ResetRetryCounter_(ResetRetryCounterMode mode, unsigned short reference,
                            const VC::ByteVector& code, const VC::ByteVector& next,
                            ResponseApdu& response) override;
    virtual void ResetRetryCounter_(unsigned short reference, const VC::ByteVector& code,
                                    ResponseApdu& response);

    void InternalAuthenticate_(unsigned short key, const VC::ByteVector& challenge,
                               unsigned long length, ResponseApdu& response) override;
    void ExternalAuthenticate_(unsigned short key, const VC::ByteVector& cryptogram,
                               ResponseApdu& response) override;
    void MutualAuthenticate_(const VC::ByteVector& data, ResponseApdu& response) override;
    void GetChallenge_(unsigned long length, ResponseApdu& response) override;
    void GetResponse_(unsigned long length, ResponseApdu& response) override;
    void ManageChannel_(CloseChannelMode mode, unsigned short channel,
                        ResponseApdu& response) override;

    void ManageSecurityEnvironment_(MSEFunction function, unsigned short templateOrNumber,
                                    const VC::ByteVector& data, ResponseApdu& response) override;
    virtual void MSE_Restore_(unsigned short environment, ResponseApdu& response);
    virtual void MSE_SetDigitalSignatureTemplate_(unsigned short algorithm, unsigned short key,
                                                  ResponseApdu& response);
    virtual void MSE_SetConfidentialityTemplate_(unsigned short algorithm, unsigned short key,
                                                 ResponseApdu& response);
    virtual void MSE_SetSymKeyAuthenticationTemplate_(unsigned short key, ResponseApdu& response);
    void PerformSecurityOperation_(PSODataObject output, PSODataObject input,
                                   const VC::ByteVector& data, unsigned long length,
                                   ResponseApdu& response) override;
    void GeneratePublicKeyPair_(unsigned short key, const VC::ByteVector& exponent,
                                ResponseApdu& response) override; // not implemented

    void CreateFile_(const VC::ByteVector& controlParameters, ResponseApdu& response) override;
    void DeactivateFile_(SelectionControl control, SelectionOption option,
                         const VC::ByteVector& file, ResponseApdu& response) override;
    void ActivateFile_(SelectionControl control, SelectionOption option, const VC::ByteVector& file,
                       ResponseApdu& response) override;
    // Not implemented.
    void DeleteFile_(unsigned short file, ResponseApdu& response) override;
    void TerminateDF_(ResponseApdu& response) override;
    void TerminateEF_(ResponseApdu& response) override;
    void TerminateCardUsage_(ResponseApdu& response) override;
    void SearchBinary_() override;
    void SearchRecord_() override;

    // The pieces of ReadBinary_ and UpdateBinary_: one command each.
    virtual void ReadBinaryOne(unsigned short offset, unsigned char length, ResponseApdu& response);
    virtual void UpdateBinaryOne(unsigned short offset, const VC::ByteVector& data,
                                 ResponseApdu& response);

protected:
    // The length that stands for no Le.
    static constexpr unsigned long kNoLength = ~0UL;

    // With the class byte of the builder, unless another one is given.
    void Send(unsigned char ins, unsigned p1, unsigned p2, const VC::ByteVectorBase& data,
              unsigned long length, ResponseApdu& response);
    void SendWithClass(unsigned char cla, unsigned char ins, unsigned p1, unsigned p2,
                       const VC::ByteVectorBase& data, unsigned long length,
                       ResponseApdu& response);
};

} // namespace SCU
