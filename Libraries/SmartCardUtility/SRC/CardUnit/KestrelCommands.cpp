// The commands of the Kestrel V2 applet for keys and data objects.
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2Internal.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <optional>

namespace SCU {

namespace {

constexpr unsigned char kChained = 0x10;

constexpr unsigned char kPutData = 0xDB;

constexpr int kMaxShortData = 255;
constexpr int kPiece = 200;
// With its wrapping it just fits into a short command.
constexpr int kMaxUnchainedData = 237;

constexpr unsigned short kAuthentication = 0xA4;
constexpr unsigned short kSignature = 0xB6;
constexpr unsigned short kPublicKey = 0x7F49;
constexpr unsigned short kPrivateKey = 0x7F48;
constexpr unsigned short kPublicReference = 0x83;
constexpr unsigned short kPrivateReference = 0x84;
constexpr unsigned short kModulus = 0x81;
constexpr unsigned short kExponent = 0x82;

VC::ByteVector Object(unsigned short tag, const VC::ByteVector& value) {
    return BerTLV(tag, value).ToByteVector();
}

VC::ByteVector OptionalObject(unsigned short tag, const VC::ByteVector& value) {
    return value.empty() ? VC::ByteVector() : Object(tag, value);
}

VC::ByteVector Reference(unsigned short tag, unsigned short reference) {
    return Object(tag, VC::ByteVector(static_cast<unsigned char>(reference), 1));
}

VC::ByteVector Template(unsigned short use, unsigned short tag, unsigned short reference) {
    return Object(use, Reference(tag, reference));
}

// The card wants one byte for the length, whatever it is.
VC::ByteVector HashObject(unsigned char tag, const VC::ByteVector& value) {
    VC::ByteVector object(tag, 1);
    object.Append(static_cast<unsigned char>(value.size()));
    return object += value;
}

// Until one isn't accepted. The last one may be longer than the others.
template <typename Send>
void ForEachPiece(const VC::ByteVector& data, Send send) {
    int done = 0;
    do {
        if (!send(kChained, data.substr(done, kPiece)))
            return;
        done += kPiece;
    } while (data.size() - done > kMaxShortData);
    send(0, data.substr(done, data.size()));
}

std::optional<VC::ByteVector> FindModulus(const VC::ByteVector& objects) {
    for (int pos = 0; pos < objects.size();) {
        const BerTLV object(objects, pos);
        if (object.getTag() == Tag(kModulus))
            return object.ValueAsByteVector();
        if (object.getTag().isConstructed())
            if (auto modulus = FindModulus(object.toBinaryContent()))
                return modulus;
    }
    return std::nullopt;
}

} // namespace

// ---- Data objects ----

void SCUKestrelV2Internal::GetData_(unsigned short tag, unsigned long length,
                                    ResponseApdu& response) {
    Send(Ins::GetData, tag >> 8, tag, {}, length, response);
    if (response.GetSw() == 0x6E00)
        BCS_Iso7816::GetData_(tag, length, response);
}

void SCUKestrelV2Internal::GetDataBer_(unsigned short, const VC::ByteVector& data,
                                       ResponseApdu& response) {
    Send(Ins::GetDataObjects, 0x00, 0xFF, data, kNoLength, response);
}

void SCUKestrelV2Internal::PutData_(unsigned short, const VC::ByteVector& data,
                                    ResponseApdu& response) {
    const unsigned char cla = m_cla | kSecureMessaging;
    const bool isExtended = GetSecureMessagingSSCFilter().IsExtendedLength();
    if (data.size() > kMaxUnchainedData && !isExtended) {
        SendInPieces(CommandApduExt(cla, kPutData, 0x00, 0xFF, data), Protection::Encryption,
                     response);
        response = ResponseApdu({}, response.GetSw());
        return;
    }
    CommandApdu command(cla, kPutData, 0x00, 0xFF);
    command.SetExtendedLength(data.size() > kMaxUnchainedData);
    command.SetData(data);
    GetSmartCardComm().SendCommandAPDU(command, response);
}

// Wraps the command as a whole, and sends that past the filters. The response gets the data without
// their wrapping.
void SCUKestrelV2Internal::SendInPieces(CommandApdu command, Protection protection,
                                        ResponseApdu& response) {
    SecureMessagingSSCFilter& filter = GetSecureMessagingSSCFilter();
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    response = ResponseApdu();
    if (!filter.CheckAuthenticated(command))
        return;
    if (protection == Protection::Encryption)
        ComputeEncryptedMacApdu_(command);
    else
        ComputeMACApdu_(command);

    ResponseApdu answer;
    ForEachPiece(command.GetData(), [&](unsigned char chaining, const VC::ByteVector& data) {
        CommandApdu piece(command.GetCla() | chaining, command.GetIns(), command.GetP1(),
                          command.GetP2(), data);
        SendDirectPCSCAPDU_(piece, answer);
        return answer.IsSuccess();
    });
    constexpr int kMaxRounds = 2;
    for (int round = 0; round < kMaxRounds && answer.GetSw1() == 0x61; ++round) {
        ResponseApdu rest;
        GetResponse_(answer.GetSw2(), rest);
        answer = ResponseApdu(answer.GetData() += rest.GetData(), rest.GetSw());
    }
    if (answer.GetSw() == 0x6982) // the card may have given up the channel
        GetContext().ChangeState(~State_Authenticated, 0);
    response = ResponseApdu(filter.ReadAnswer(command, answer), answer.GetSw());
}

// ---- Keys ----

void SCUKestrelV2Internal::GeneratePublicKeyPair_(unsigned short keyRef,
                                                  const VC::ByteVector& exponentData,
                                                  ResponseApdu& response) {
    ResponseApdu answer;
    SendWithClass(m_cla | kSecureMessaging, 0x46, 0x02, keyRef,
                  Object(kPublicKey, Object(kExponent, exponentData)), kNoLength, answer);
    VC::ByteVector modulus;
    if (answer.IsSuccess()) {
        const auto found = FindModulus(answer.GetData());
        VC::Require(found.has_value(),
                    "GeneratePublicKeyPair: No modulus tag found in card answer.");
        modulus = *found;
    }
    response = ResponseApdu(modulus, answer.GetSw());
}

void SCUKestrelV2Internal::GetModulusPublicKey_(unsigned short keyNumber, ResponseApdu& response) {
    constexpr int kUsualHeaders = 14;
    const VC::ByteVector request = Template(kSignature, kPublicReference, keyNumber) +=
        VC::ByteVector("7F49 02 81 00");
    ResponseApdu answer;
    GetDataBer_(0x00FF, request, answer);
    VC::ByteVector modulus;
    if (answer.IsSuccess()) {
        std::optional<VC::ByteVector> found;
        try {
            found = FindModulus(answer.GetData());
        } catch (const VC::CardFrameworkException&) {
            // Cards may write lengths that don't fit.
        }
        VC::Require(found.has_value() || answer.GetSw1() != 0x61,
                    "GetModulusPublicKey: The card's answer isn't complete.");
        modulus = found ? *found : answer.GetData().substr(kUsualHeaders, answer.GetDataLength());
    }
    response = ResponseApdu(modulus, answer.GetSw());
}

void SCUKestrelV2Internal::PutKey(const VC::ByteVector& reference, unsigned short tag,
                                  const VC::ByteVector& value, ResponseApdu& response) {
    PutData_(0x00FF, VC::ByteVector(reference) += Object(tag, value), response);
}

void SCUKestrelV2Internal::PutDataSecretKey_(unsigned short keyRef,
                                             const VC::ByteVector& keyValueEnc,
                                             const VC::ByteVector& keyValueMac,
                                             ResponseApdu& response) {
    PutKey(Reference(kPublicReference, keyRef) += Object(0xDF23, keyValueEnc), 0xDF24, keyValueMac,
           response);
}

void SCUKestrelV2Internal::PutDataPrivateKeyAT_(unsigned short keyRef, KeyCRTElement keyElement,
                                                const VC::ByteVector& keyData,
                                                ResponseApdu& response) {
    PutKey(Template(kAuthentication, kPrivateReference, keyRef), kPrivateKey,
           Object(keyElement, keyData), response);
}

void SCUKestrelV2Internal::PutDataPrivateKeyDST_(unsigned short keyRef, KeyCRTElement keyElement,
                                                 const VC::ByteVector& keyData,
                                                 ResponseApdu& response) {
    PutKey(Template(kSignature, kPrivateReference, keyRef), kPrivateKey,
           Object(keyElement, keyData), response);
}

void SCUKestrelV2Internal::PutDataPublicKeyAT_(unsigned short keyRef,
                                               const VC::ByteVector& keyValue,
                                               ResponseApdu& response) {
    PutKey(Template(kAuthentication, kPublicReference, keyRef), kPublicKey, keyValue, response);
}

void SCUKestrelV2Internal::PutDataPublicKeyDST_(unsigned short keyRef,
                                                const VC::ByteVector& keyValue,
                                                ResponseApdu& response) {
    PutKey(Template(kSignature, kPublicReference, keyRef), kPublicKey, keyValue, response);
}

void SCUKestrelV2Internal::PutDataPublicKeyDST_(unsigned short keyRef,
                                                const VC::ByteVector& modulus,
                                                const VC::ByteVector& exponent,
                                                ResponseApdu& response) {
    PutDataPublicKeyDST_(
        keyRef, OptionalObject(kExponent, exponent) += OptionalObject(kModulus, modulus), response);
}

void SCUKestrelV2Internal::PutDataDHKeyExchange_(unsigned short, const VC::ByteVector&,
                                                 ResponseApdu&) {
    throw NotImplementedException("PutDataDHKeyExchange_ method is not implemented.");
}

// ---- Operations with keys ----

void SCUKestrelV2Internal::PSO_ComputeDigitalSignature_(ResponseApdu& response) {
    PerformSecurityOperation_(DigitalSignature, DigitalSignatureInput, VC::ByteVector(), 0,
                              response);
}

void SCUKestrelV2Internal::PSO_Hash_(const VC::ByteVector& dataToHash, ResponseApdu& response) {
    const PCSCTransaction transaction(GetSmartCardComm()); // the card has one digest for all
    transaction.Require();
    constexpr int kBlock = 64;
    int done = 0;
    for (; dataToHash.size() - done > kBlock; done += kBlock) {
        PerformSecurityOperation_(HashCode, PlainValue, dataToHash.substr(done, kBlock), kNoLength,
                                  response);
        if (!response.IsSuccess())
            return;
    }
    PerformSecurityOperation_(HashCode, HashTemplate,
                              HashObject(PlainValue, dataToHash.substr(done, kBlock)), kNoLength,
                              response);
}

void SCUKestrelV2Internal::PSO_Hash_(const VC::ByteVector& finalDataToHash,
                                     const VC::ByteVector& intermediateHash,
                                     const VC::ByteVector& intermediateHashCounter,
                                     ResponseApdu& response) {
    const VC::ByteVector state = VC::ByteVector(intermediateHash) += intermediateHashCounter;
    PerformSecurityOperation_(HashCode, HashTemplate,
                              HashObject(HashCode, state) +=
                              HashObject(PlainValue, finalDataToHash),
                              kNoLength, response);
}

void SCUKestrelV2Internal::PSO_HashExtern_(const VC::ByteVector& hashedData,
                                           ResponseApdu& response) {
    PerformSecurityOperation_(HashCode, HashTemplate, HashObject(HashCode, hashedData), kNoLength,
                              response);
}

void SCUKestrelV2Internal::PSO_Decipher_(const VC::ByteVector& cryptogram, ResponseApdu& response) {
    constexpr unsigned char kPadded = 0x81;
    const VC::ByteVector data = VC::ByteVector(kPadded, 1) += cryptogram;
    if (data.size() <= kMaxShortData)
        PerformSecurityOperation_(PlainValue, PaddedCryptogram, data, 0, response);
    else
        PSO_Decipher2048_(data, response);
}

void SCUKestrelV2Internal::PSO_Decipher2048_(const VC::ByteVector& data, ResponseApdu& response) {
    if (GetSecurityLevel_() != 0) {
        SendInPieces(CommandApduExt(m_cla | kSecureMessaging, Ins::PerformSecurityOperation,
                                    PlainValue, PaddedCryptogram, data),
                     Protection::Mac, response);
        return;
    }
    ForEachPiece(data, [&](unsigned char cla, const VC::ByteVector& piece) {
        SendWithClass(cla, Ins::PerformSecurityOperation, PlainValue, PaddedCryptogram, piece,
                      kNoLength, response);
        return response.IsSuccess();
    });
}

void SCUKestrelV2Internal::IsVerified_(unsigned short codeId, ResponseApdu& response) {
    Send(Ins::Verify, 0, codeId, {}, kNoLength, response);
}

} // namespace SCU
