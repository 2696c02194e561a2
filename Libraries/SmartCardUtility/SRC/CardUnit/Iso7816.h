// The commands of ISO/IEC 7816-4, -8 and -9 that card units have, one by one.
#pragma once

#include "SmartCardUtility/SRC/Values/Apdu.h"

namespace SCU {

// Instruction bytes by which the elements of a chain know commands.
namespace Ins {
constexpr unsigned char EraseBinary = 0x0E;
constexpr unsigned char Verify = 0x20;
constexpr unsigned char PerformSecurityOperation = 0x2A;
constexpr unsigned char Select = 0xA4;
constexpr unsigned char ReadBinary = 0xB0;
constexpr unsigned char GetResponse = 0xC0;
constexpr unsigned char GetData = 0xCA;
constexpr unsigned char GetDataObjects = 0xCB;
constexpr unsigned char UpdateBinary = 0xD6;
} // namespace Ins

// The bits of the class byte that mark a protected command.
constexpr unsigned char kSecureMessaging = 0x0C;

// What SELECT, ACTIVATE and DEACTIVATE FILE are given, and what they answer.
enum SelectionControl : unsigned char {
    SelectByIdentifier = 0x00, // also the MF
    SelectByName = 0x04,
    SelectByPathFromMF = 0x08,
};
enum SelectionOption : unsigned char {
    ReturnFCI = 0x00,
    ReturnNothing = 0x0C,
};

// BCS_Iso7816.h tells what the operations do.
class Iso7816_4 {
public:
    enum CloseChannelMode : unsigned char { OpenChannel = 0x00, CloseChannel = 0x80 };

    virtual ~Iso7816_4() = default;

    virtual void ReadBinary_(unsigned short offset, unsigned short length,
                             ResponseApdu& response) = 0;
    virtual void WriteBinary_(unsigned short offset, const VC::ByteVector& data,
                              ResponseApdu& response) = 0;
    virtual void UpdateBinary_(unsigned short offset, const VC::ByteVector& data,
                               ResponseApdu& response) = 0;
    virtual void EraseBinary_(unsigned short offset, unsigned short length,
                              ResponseApdu& response) = 0;
    virtual void ReadRecord_(unsigned short mode, unsigned short record, unsigned long length,
                             ResponseApdu& response) = 0;
    virtual void WriteRecord_(unsigned short mode, unsigned short record,
                              const VC::ByteVector& data, ResponseApdu& response) = 0;
    virtual void AppendRecord_(unsigned short file, const VC::ByteVector& data,
                               ResponseApdu& response) = 0;
    virtual void UpdateRecord_(unsigned short mode, unsigned short record,
                               const VC::ByteVector& data, ResponseApdu& response) = 0;
    virtual void GetData_(unsigned short tag, unsigned long length, ResponseApdu& response) = 0;
    virtual void PutData_(unsigned short tag, const VC::ByteVector& data,
                          ResponseApdu& response) = 0;
    virtual void SelectFile_(SelectionControl control, SelectionOption option,
                             const VC::ByteVector& file, ResponseApdu& response) = 0;
    virtual void Verify_(unsigned short reference, const VC::ByteVector& value,
                         ResponseApdu& response) = 0;
    virtual void InternalAuthenticate_(unsigned short key, const VC::ByteVector& challenge,
                                       unsigned long length, ResponseApdu& response) = 0;
    virtual void ExternalAuthenticate_(unsigned short key, const VC::ByteVector& cryptogram,
                                       ResponseApdu& response) = 0;
    virtual void GetChallenge_(unsigned long length, ResponseApdu& response) = 0;
    virtual void GetResponse_(unsigned long length, ResponseApdu& response) = 0;
    virtual void ManageChannel_(CloseChannelMode mode, unsigned short channel,
                                ResponseApdu& response) = 0;
};

class Iso7816_8 {
public:
    enum MSEFunction : unsigned char { MSESet = 0x41, MSERestore = 0x73 };
    // What an operation gives, then what it takes.
    enum PSODataObject : unsigned char {
        PlainValue = 0x80,
        PaddedCryptogram = 0x86,
        HashCode = 0x90,
        DigitalSignatureInput = 0x9A,
        DigitalSignature = 0x9E,
        HashTemplate = 0xA0,
    };
    enum ChangeReferenceDataMode : unsigned char { OldAndNewValue = 0 };
    enum ResetRetryCounterMode : unsigned char { CodeAndNewValue = 0, OnlyCode = 1 };

    virtual ~Iso7816_8() = default;

    virtual void ManageSecurityEnvironment_(MSEFunction function, unsigned short templateOrNumber,
                                            const VC::ByteVector& data, ResponseApdu& response) = 0;
    virtual void PerformSecurityOperation_(PSODataObject output, PSODataObject input,
                                           const VC::ByteVector& data, unsigned long length,
                                           ResponseApdu& response) = 0;
    virtual void ChangeReferenceData_(ChangeReferenceDataMode mode, unsigned short reference,
                                      const VC::ByteVector& current, const VC::ByteVector& next,
                                      ResponseApdu& response) = 0;
    virtual void ResetRetryCounter_(ResetRetryCounterMode mode, unsigned short reference,
                                    const VC::ByteVector& code, const VC::ByteVector& next,
                                    ResponseApdu& response) = 0;
    virtual void GeneratePublicKeyPair_(unsigned short key, const VC::ByteVector& exponent,
                                        ResponseApdu& response) = 0;
    virtual void MutualAuthenticate_(const VC::ByteVector& data, ResponseApdu& response) = 0;
};

class Iso7816_9 {
public:
    virtual ~Iso7816_9() = default;

    virtual void CreateFile_(const VC::ByteVector& controlParameters, ResponseApdu& response) = 0;
    virtual void DeleteFile_(unsigned short file, ResponseApdu& response) = 0;
    virtual void DeactivateFile_(SelectionControl control, SelectionOption option,
                                 const VC::ByteVector& file, ResponseApdu& response) = 0;
    virtual void ActivateFile_(SelectionControl control, SelectionOption option,
                               const VC::ByteVector& file, ResponseApdu& response) = 0;
    virtual void TerminateDF_(ResponseApdu& response) = 0;
    virtual void TerminateEF_(ResponseApdu& response) = 0;
    virtual void TerminateCardUsage_(ResponseApdu& response) = 0;
    virtual void SearchBinary_() = 0;
    virtual void SearchRecord_() = 0;
};

} // namespace SCU
