#include "FakeSCard.h"
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelVx.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"
#include "TestLog.h"

#include <cstring>
#include <limits>
#include <sstream>
#include <utility>

using namespace SCU;
using VC::ByteVector;

namespace {

constexpr char kPin[] = "A1A2A3A4";
constexpr char kNewPin[] = "B1B2B3B4";
constexpr char kAnswer[] = "8102ABCD9000"; // a modulus, an applet version, or just data

// What the card and the reader are asked, one after the other.
std::string s_sent;

LONG Answer(const char* kind, const void* command, std::size_t length, void* answer,
            DWORD* answerLength) {
    const auto* bytes = static_cast<const unsigned char*>(command);
    const std::string digits = test::ToHex({bytes, bytes + length});
    if (digits.rfind("00a40200", 0) != 0) // which overwrites a PIN in the card
        s_sent += kind + digits;
    const ByteVector text(kAnswer);
    std::memcpy(answer, text.begin(), static_cast<std::size_t>(text.size()));
    *answerLength = static_cast<DWORD>(text.size());
    return SCARD_S_SUCCESS;
}

// A card unit with a session of its own, whose filters hand everything on.
class Card : public SCUKestrelV2Internal {
public:
    Card() {
        GetSecureMessagingSSCFilter().SetTransparentMode(true);
        GetSharedDataSCCFilter().SetTransparentMode(true);
        GetPCSCSmartCardComm().GetPCSCWrapper().AttachByHandle(7, 0, SCARD_SHARE_SHARED,
                                                               SCARD_PROTOCOL_RAW, false, true);
    }

    void TakeCard_() override {}
    SCUState GetState_() override {
        ++m_stateQuestions;
        return m_state;
    }
    AID GetAID_() override { return AID("F001"); }
    unsigned short Open_(const std::string& reader, long handle, unsigned long share,
                         unsigned long protocol, bool owned, bool forbidReconnect) override {
        s_sent = reader;
        for (const unsigned long value :
             {static_cast<unsigned long>(handle), share, protocol,
              static_cast<unsigned long>(owned), static_cast<unsigned long>(forbidReconnect)})
            s_sent += " " + std::to_string(value);
        return 30;
    }
    void PERSO_Open_(const std::string& reader) override { s_sent = "perso " + reader; }
    bool IsOpen_(bool handleOnly) override { return handleOnly; }
    void Reconnect_() override { m_state = m_stateAfterReconnect; }
    void ResetCardHandle_(long handle, unsigned long share, unsigned long protocol, bool owned,
                          bool forbidReconnect) override {
        Open_("handle", handle, share, protocol, owned, forbidReconnect);
    }
    void Close_() override { s_sent = "close"; }
    void LockCardAccess_() override { s_sent = "begin"; }
    void UnlockCardAccess_() override { s_sent = "end"; }
    void Authenticate_(bool trace) override { s_sent = trace ? "traced" : "silent"; }
    void SetAuthenticationTemplate_() override { s_sent = "template"; }
    void GetSecureMessageKeys_(ByteVector& keyEnc, ByteVector& keyMac) override {
        keyEnc = ByteVector(kPin);
        keyMac = ByteVector(kNewPin);
    }
    unsigned short GetConnectionCount_() override { return 20; }
    std::string GetReaderName_() override { return "reader"; }
    std::string GetSmartCardName_() override { return "card"; }
    ByteVector GetCardSerialNumber_() override { return ByteVector("0A0B"); }
    ByteVector GetChipSerialNumber_() override { return ByteVector("0C0D"); }
    ByteVector GetATR_() override { return ByteVector("3B00"); }
    bool SelectSupportedApplet_(AID&) override { return true; }
    bool IsAIDSupported_(const AID&) override { return false; }
    void GetSupportedAIDList_(std::list<AID>& list) override { list = {AID("010203"), AID("04")}; }
    void GetCardStatus_(PCSCStatus& status) override { status.strReader = "reader"; }
    void GetCardStatus_(PCSCStatus& status, bool& hasBeenReset) override {
        GetCardStatus_(status);
        hasBeenReset = true;
    }
    static void GetSupportedSmartCardList_(StringList& list) { list = {"A", "B"}; }
    static void GetReaderStatusChange_(const std::string& reader, PCSCStatus& status) {
        status.strReader = reader;
    }
    static void LocateCards_(const std::string& reader, PCSCStatus& status) {
        status.strReader = reader;
    }

    int m_stateQuestions = 0;
    SCUState m_state = State_Disconnected;
    SCUState m_stateAfterReconnect = State_Disconnected;
};

using Unit = SCUKestrelVx<Card>;

struct Call {
    const char* operation;
    SCUState needed;
    const char* sent;
    std::string in;  // "label=value|label=value"
    std::string out; // or whole lines
    void (*run)(Unit& unit, ResponseApdu& response);
};

constexpr char kResponse[] = "response=81 02 AB CD 90 00 ";
constexpr char kHiddenResponse[] = "response=4 ** ** ** ** 90 00 ";
const std::string kStatus = "\tcardStatus [out]:\n"
                            "\t\tstrReader        = reader\n"
                            "\t\tdwActiveProtocol = 0\n"
                            "\t\tdwStatus          = (0x0) Unknown card state \n"
                            "\t\tbufAtr           = ";
constexpr SCUState kAny = ~State_Disconnected;
constexpr SCUState C = State_Connected;
constexpr SCUState S = State_Selected;

const ByteVector kData("AABB");
const ByteVector kPath("5015");

const Call kCalls[] = {
    {"ReadBinary", S, "00b00102ee", "offset=0x102|lengthDataToRead=0xee", kResponse,
     [](auto& u, auto& r) { u.ReadBinary(0x102, 0xEE, r); }},
    {"ReadBinary", S, "00b0810a05",
     "(Word16)shortEFId=0x1|(Word16)offset=0xa|lengthDataToRead=0x5", kResponse,
     [](auto& u, auto& r) { u.ReadBinary(1, 10, 5, r); }},
    {"UpdateBinary", S, "00d6010202aabb", "offset=0x102|updateData=AA BB ", kResponse,
     [](auto& u, auto& r) { u.UpdateBinary(0x102, kData, r); }},
    {"UpdateBinary", S, "00d6810a02aabb",
     "(Word16)shortEFId=0x1|(Word16)offset=0xa|updateData=AA BB ", kResponse,
     [](auto& u, auto& r) { u.UpdateBinary(1, 10, kData, r); }},
    {"EraseBinary", S, "000e0102020112", "offset=0x102|lengthDataToErase=0x10", kResponse,
     [](auto& u, auto& r) { u.EraseBinary(0x102, 16, r); }},
    {"EraseBinary", S, "000e810a02001a", "shortEFId=0x1|offset=0xa|lengthDataToErase=0x10",
     kResponse, [](auto& u, auto& r) { u.EraseBinary(1, 10, 16, r); }},
    {"ReadRecord", S, "00b2010405", "readMode=0x4|recordNumber=0x1|lengthDataToRead=0x5", kResponse,
     [](auto& u, auto& r) { u.ReadRecord(4, 1, 5, r); }},
    {"WriteRecord", S, "00d2010402aabb", "writeMode=0x4|recordNumber=0x1|writeData=AA BB ",
     kResponse, [](auto& u, auto& r) { u.WriteRecord(4, 1, kData, r); }},
    {"AppendRecord", S, "00e2000802aabb", "shortFileId=0x8|appendData=AA BB ", kResponse,
     [](auto& u, auto& r) { u.AppendRecord(8, kData, r); }},
    {"UpdateRecord", S, "00dc010402aabb", "updateMode=0x4|recordNumber=0x1|updateData=AA BB ",
     kResponse, [](auto& u, auto& r) { u.UpdateRecord(4, 1, kData, r); }},
    {"GetData", C, "00cadf3000", "dataType=0xdf30|dataLength=0x0", kResponse,
     [](auto& u, auto& r) { u.GetData(0xDF30, 0, r); }},
    {"PutData", C, "0cdb00ff04a1a2a3a4", "dataType=0xff|data=4 ** ** ** ** ", kResponse,
     [](auto& u, auto& r) { u.PutData(0xFF, ByteVector(kPin), r); }},
    {"SelectFile", S, "00a4080c025015",
     "selectionControl=0x8|selectionOptions=0xc|entityToSelect=50 15 ", kResponse,
     [](auto& u, auto& r) { u.SelectFile(SelectByPathFromMF, ReturnNothing, kPath, r); }},
    {"SelectMF", S, "00a4000c023f00", "", kResponse,
     [](auto& u, auto& r) { u.SelectMF(r); }},
    {"SelectFileByPathFromRoot", S, "00a4080c025015", "path=50 15 ", kResponse,
     [](auto& u, auto& r) { u.SelectFileByPathFromRoot(kPath, r); }},
    {"SelectFileByPathFromRootReplyFCI", S, "00a40800025015", "path=50 15 ", kResponse,
     [](auto& u, auto& r) { u.SelectFileByPathFromRootReplyFCI(kPath, r); }},
    {"SelectDFByName", S, "00a4040c024142", "dfName=AB", kResponse,
     [](auto& u, auto& r) { u.SelectDFByName("AB", r); }},
    {"CreateFile", C, "00e0000002aabb", "FCPTemplate=AA BB ", kResponse,
     [](auto& u, auto& r) { u.CreateFile(kData, r); }},
    {"DeactivateFile", C, "0004080c025015",
     "deactivateControl=0x8|deactivateOptions=0xc|entityToDesactivate=50 15 ", kResponse,
     [](auto& u, auto& r) {
         u.DeactivateFile(SelectByPathFromMF, ReturnNothing, kPath, r);
     }},
    {"ActivateFile", C, "0044080c025015",
     "activateControl=0x8|activateOptions=0xc|entityToActivate=50 15 ", kResponse,
     [](auto& u, auto& r) { u.ActivateFile(SelectByPathFromMF, ReturnNothing, kPath, r); }},

    {"Verify", S, "0020008104a1a2a3a4", "codeId=0x81|codeValue=XX XX ...", kResponse,
     [](auto& u, auto& r) { u.Verify(0x81, ByteVector(kPin), r); }},
    {"VerifyDO", S, "0021008104a1a2a3a4", "codeId=0x81|codeDataObject=4 ** ** ** ** ", kResponse,
     [](auto& u, auto& r) { u.VerifyDO(0x81, ByteVector(kPin), r); }},
    {"ChangeReferenceData", S, "0024008108a1a2a3a4b1b2b3b4",
     "changeMode=0x0|pinId=0x81|currentPinValue=4 ** ** ** ** |newPinValue=4 ** ** ** ** ",
     kResponse,
     [](auto& u, auto& r) {
         u.ChangeReferenceData(Iso7816_8::OldAndNewValue, 0x81, ByteVector(kPin),
                               ByteVector(kNewPin), r);
     }},
    {"ChangeReferenceData", S, "0024008108a1a2a3a4b1b2b3b4",
     "pinId=0x81|currentPinValue=4 ** ** ** ** |newPinValue=4 ** ** ** ** ", kResponse,
     [](auto& u, auto& r) {
         u.ChangeReferenceData(0x81, ByteVector(kPin), ByteVector(kNewPin), r);
     }},
    {"ResetRetryCounter", S, "002c008108a1a2a3a4b1b2b3b4",
     "resetMode=0x0|pinId=0x81|resettingCode=4 ** ** ** ** |newPinValue=4 ** ** ** ** ", kResponse,
     [](auto& u, auto& r) {
         u.ResetRetryCounter(Iso7816_8::CodeAndNewValue, 0x81, ByteVector(kPin),
                             ByteVector(kNewPin), r);
     }},
    {"ResetRetryCounter", S, "002c018104a1a2a3a4", "pinId=0x81|resettingCode=4 ** ** ** ** ",
     kResponse, [](auto& u, auto& r) { u.ResetRetryCounter(0x81, ByteVector(kPin), r); }},
    {"InternalAuthenticate", S, "0088000302aabb08",
     "keyNumber=0x3|randomData=AA BB |respLength=0x8", kResponse,
     [](auto& u, auto& r) { u.InternalAuthenticate(3, kData, 8, r); }},
    {"ExternalAuthenticate", S, "008200000303aabb", "keyNumber=0x3|signature=AA BB ", kResponse,
     [](auto& u, auto& r) { u.ExternalAuthenticate(3, kData, r); }},
    {"MutualAuthenticate", S, "8082000002aabb02", "authenticateData=AA BB ", kResponse,
     [](auto& u, auto& r) { u.MutualAuthenticate(kData, r); }},
    {"GetChallenge", S, "8084000008", "challengeLength=0x8", kResponse,
     [](auto& u, auto& r) { u.GetChallenge(8, r); }},
    {"GetResponse", C, "00c0000008", "responseLength=0x8", kHiddenResponse,
     [](auto& u, auto& r) { u.GetResponse(8, r); }},
    {"ManageChannel", C, "00708001", "channelMode=0x80|channelNumber=0x1", kResponse,
     [](auto& u, auto& r) { u.ManageChannel(Iso7816_4::CloseChannel, 1, r); }},
    {"ManageSecurityEnvironment", C, "002241b602aabb",
     "MSEFunction=0x41|MSECrtOrSeId=0xb6|MSEData=AA BB ", kResponse,
     [](auto& u, auto& r) {
         u.ManageSecurityEnvironment(Iso7816_8::MSESet, 0xB6, kData, r);
     }},
    {"MSE_Restore", S, "00227301", "securityEnvironmentId=0x1", kResponse,
     [](auto& u, auto& r) { u.MSE_Restore(1, r); }},
    {"MSE_SetDigitalSignatureTemplate", S, "002241b606800112840103", "algoID=0x12|keyRef=0x3",
     kResponse, [](auto& u, auto& r) { u.MSE_SetDigitalSignatureTemplate(0x12, 3, r); }},
    {"MSE_SetConfidentialityTemplate", S, "002241b806800112840103", "algoID=0x12|keyRef=0x3",
     kResponse, [](auto& u, auto& r) { u.MSE_SetConfidentialityTemplate(0x12, 3, r); }},
    {"PerformSecurityOperation", C, "002a9e9a02aabb",
     "dataObjectTag1=0x9e|dataObjectTag2=0x9a|dataObject=AA BB |respLength=0xffffffffffffffff",
     kResponse,
     [](auto& u, auto& r) {
         u.PerformSecurityOperation(Iso7816_8::DigitalSignature, Iso7816_8::DigitalSignatureInput,
                                    kData, std::numeric_limits<unsigned long>::max(), r);
     }},
    {"PerformSecurityOperation", C, "002a808602aabb00",
     "dataObjectTag1=0x80|dataObjectTag2=0x86|dataObject=AA BB |respLength=0x0", kHiddenResponse,
     [](auto& u, auto& r) {
         u.PerformSecurityOperation(Iso7816_8::PlainValue, Iso7816_8::PaddedCryptogram, kData, 0,
                                    r);
     }},
    {"PSO_Decipher", S, "002a80860381aabb00", "encryptedData=AA BB ", kHiddenResponse,
     [](auto& u, auto& r) { u.PSO_Decipher(kData, r); }},
    {"GeneratePublicKeyPair", S, "0c460201077f49048202aabb", "privateKeyRef=0x1|exponentData=AA BB ",
     "response=AB CD 90 00 ", [](auto& u, auto& r) { u.GeneratePublicKeyPair(1, kData, r); }},

    {"SendCommandAPDU", C, "00b0000002", "cmdApdu=00 B0 00 00 02 ", "respApdu=81 02 AB CD 90 00 ",
     [](auto& u, auto& r) {
         CommandApdu command(ByteVector("00B0000002"));
         u.SendCommandAPDU(command, r);
     }},
    {"SendCommandAPDU", C, "0020008104a1a2a3a4", "cmdApdu=00 20 00 81 XX ...",
     "respApdu=XX ... 90 00 ",
     [](auto& u, auto& r) {
         CommandApdu command(0, 0x20, 0, 0x81, ByteVector(kPin));
         u.SendCommandAPDU(command, r);
     }},
    {"SendCommandAPDU", C, "00c0000004", "cmdApdu=00 C0 00 00 04 ", "respApdu=XX ... 90 00 ",
     [](auto& u, auto& r) {
         CommandApdu command(0, 0xC0, 0, 0, {}, 4);
         u.SendCommandAPDU(command, r);
     }},
    {"SendReaderCommand", C, "reader 66:a1a2a3a4", "controlCode=0x42|cmdApdu=4 ** ** ** ** ",
     "respApdu=4 ** ** ** ** 90 00 ",
     [](auto& u, auto& r) {
         u.SendReaderCommand(0x42, CommandApdu(ByteVector(kPin)), r);
     }},

    {"Authenticate", S, "traced", "", "", [](auto& u, auto&) { u.Authenticate(); }},
    {"SetAuthenticationTemplate", S, "template", "", "",
     [](auto& u, auto&) { u.SetAuthenticationTemplate(); }},
    {"IsAuthenticate", kAny, "", "", "isAuthenticate=false",
     [](auto& u, auto&) { u.IsAuthenticate(); }},
    {"GetSecureMessageKeys", State_Authenticated, "", "",
     "keyEnc=4 ** ** ** ** |keyMac=4 ** ** ** ** ",
     [](auto& u, auto&) {
         ByteVector keyEnc;
         ByteVector keyMac;
         u.GetSecureMessageKeys(keyEnc, keyMac);
     }},
    {"SetSecurityLevel", kAny, "", "level=2", "", [](auto& u, auto&) { u.SetSecurityLevel(2); }},
    {"GetSecurityLevel", kAny, "", "", "ret=2", [](auto& u, auto&) { u.GetSecurityLevel(); }},

    {"Open", State_Disconnected, "R 7 2 1 1 0", "readerName=R", "connectionCount=30",
     [](auto& u, auto&) { u.Open("R", 7, 2, 1, true, false); }},
    {"PERSO_Open", State_Disconnected, "perso R", "readerName=R", "",
     [](auto& u, auto&) { u.PERSO_Open("R"); }},
    {"ResetCardHandle", kAny, "handle 7 2 1 1 0", "", "",
     [](auto& u, auto&) { u.ResetCardHandle(7, 2, 1, true, false); }},
    {"Close", C, "close", "", "", [](auto& u, auto&) { u.Close(); }},
    {"IsOpen", kAny, "", "", "isOpen=true", [](auto& u, auto&) { u.IsOpen(true); }},
    {"GetConnectionCount", kAny, "", "", "count=20",
     [](auto& u, auto&) { u.GetConnectionCount(); }},
    {"GetTransmitCount", kAny, "", "", "fOK=0",
     [](auto& u, auto&) {
         unsigned long count = 5;
         u.GetTransmitCount(count);
     }},
    {"GetReaderName", C, "", "", "readerName=reader", [](auto& u, auto&) { u.GetReaderName(); }},
    {"GetSmartCardName", C, "", "", "smartCardName=card",
     [](auto& u, auto&) { u.GetSmartCardName(); }},
    {"GetCardStatus", C, "", "", kStatus,
     [](auto& u, auto&) {
         PCSCWrapper::PCSCStatus status;
         u.GetCardStatus(status);
     }},
    {"GetCardStatus", C, "", "", kStatus + "|\tbHasBeenReset [out]: TRUE",
     [](auto& u, auto&) {
         PCSCWrapper::PCSCStatus status;
         bool hasBeenReset = false;
         u.GetCardStatus(status, hasBeenReset);
     }},
    {"LockCardAccess", C, "begin", "", "", [](auto& u, auto&) { u.LockCardAccess(); }},
    {"UnlockCardAccess", C, "end", "", "", [](auto& u, auto&) { u.UnlockCardAccess(); }},
    {"Disable6D00Check", C, "", "", "", [](auto& u, auto&) { u.Disable6D00Check(); }},
    {"Is6D00CheckEnabled", C, "", "", "",
     [](auto& u, auto&) { EXPECT_FALSE(u.Is6D00CheckEnabled()); }},
    {"Enable6D00Check", C, "", "", "", [](auto& u, auto&) { u.Enable6D00Check(); }},
    {"Disable6E00Check", C, "", "", "", [](auto& u, auto&) { u.Disable6E00Check(); }},
    {"Is6E00CheckEnabled", C, "", "", "",
     [](auto& u, auto&) { EXPECT_TRUE(!u.Is6E00CheckEnabled() && u.Is6D00CheckEnabled()); }},
    {"Enable6E00Check", C, "", "", "", [](auto& u, auto&) { u.Enable6E00Check(); }},

    {"GetSCUName", kAny, "", "", "name=SCUKestrelV2", [](auto& u, auto&) { u.GetSCUName(); }},
    {"GetSCUType", kAny, "", "", "type=2", [](auto& u, auto&) { u.GetSCUType(); }},
    {"SetState", kAny, "", "newState=0x10", "", [](auto& u, auto&) { u.SetState(16); }},
    {"IsStateActive", kAny, "", "state=0x1f", "isActive=false",
     [](auto& u, auto&) { u.IsStateActive(31); }},
    {"GetState", kAny, "", "", "state=0", [](auto& u, auto&) { u.GetState(); }},
    {"GetAID", S, "", "", "aid=F0 01 ", [](auto& u, auto&) { u.GetAID(); }},
    {"SetAID", S, "", "newAID=01 02 ", "", [](auto& u, auto&) { u.SetAID(AID("0102")); }},
    {"IsAIDSupported", kAny, "", "testedAID=01 02 ", "isSupported=false",
     [](auto& u, auto&) { u.IsAIDSupported(AID("0102")); }},
    {"SelectSupportedApplet", kAny, "", "", "isSelected=true",
     [](auto& u, auto&) {
         AID aid;
         u.SelectSupportedApplet(aid);
     }},
    {"GetAppletVersion", S, "00cadf30", "", "appletVersion=AB CD ",
     [](auto& u, auto&) {
         ByteVector version;
         u.GetAppletVersion(version);
     }},
    {"GetAppletVersion", S, "00cadf30", "", "\tappletVersion [out] = \xAB\xCD",
     [](auto& u, auto&) { u.GetAppletVersion(); }},
    {"GetSupportedAIDList", kAny, "", "",
     "\tsupportedAIDs [out] : {count = 2}\n\taid 1: 01 02 03 \n\taid 2: 04 ",
     [](auto& u, auto&) {
         std::list<AID> applets;
         u.GetSupportedAIDList(applets);
     }},
    {"GetEndPersonalisationData", S, "00cadf31", "", "endPersoData=AB CD ",
     [](auto& u, auto&) {
         ByteVector data;
         u.GetEndPersonalisationData(data);
     }},
    {"GetCardSerialNumber", C, "", "", "cardSerialNumber=0A 0B ",
     [](auto& u, auto&) { u.GetCardSerialNumber(); }},
    {"GetChipSerialNumber", C, "", "", "chipSerialNumber=0C 0D ",
     [](auto& u, auto&) { u.GetChipSerialNumber(); }},
    {"GetATR", C, "", "", "atr=3B 00 ", [](auto& u, auto&) { u.GetATR(); }},
    {"SetLastUpdateParam", kAny, "", "path=50 15 |offset=0x0|length=0x20", "",
     [](auto& u, auto&) { u.SetLastUpdateParam(kPath, 0, 32); }},
};

std::string Escaped(const std::string& text) {
    std::string escaped;
    for (const char c : text)
        escaped.append(std::strchr("[]*?\\", c) != nullptr ? 1 : 0, '\\') += c;
    return escaped;
}

// The lines of a trace for "label=value|label=value".
std::string Lines(const char* start, const std::string& values, const char* direction,
                  const char* end) {
    std::string lines;
    std::istringstream stream(values);
    for (std::string value; std::getline(stream, value, '|');) {
        if (value[0] == '\t') {
            lines += value + end;
            continue;
        }
        const std::size_t equals = value.find('=');
        lines += start + value.substr(0, equals) + direction + value.substr(equals + 1) + end;
    }
    return Escaped(lines);
}

class FacadeTest : public test::LogTest {
protected:
    FacadeTest() : LogTest("SCU") {
        test::g_scard.Transmit = [](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE* command,
                                    DWORD length, SCARD_IO_REQUEST*, BYTE* answer,
                                    DWORD* answered) {
            return Answer("", command, length, answer, answered);
        };
        test::g_scard.Control = [](SCARDHANDLE, DWORD code, LPCVOID command, DWORD length,
                                   LPVOID answer, DWORD, DWORD* answered) {
            const std::string reader = "reader " + std::to_string(code) + ":";
            return Answer(reader.c_str(), command, length, answer, answered);
        };
        test::g_scard.BeginTransaction = [](auto...) -> LONG { return SCARD_S_SUCCESS; };
        test::g_scard.EndTransaction = [](auto...) -> LONG { return SCARD_S_SUCCESS; };
    }

    // What is logged meanwhile.
    template <typename Action>
    std::string Logged(Action action) {
        const std::size_t before = m_log->Text().size();
        s_sent.clear();
        action();
        return m_log->Text().substr(before);
    }

    const test::OwnMachine m_machine;
};

// One message of the facade in the log.
std::string Message(const std::string& operation, const std::string& text) {
    return "*[[]TracedCall.cpp@*(" + operation + "())\\] \n" + text + "\n*";
}

constexpr char kEnd[] = "}\n(* ms, * s)";

} // namespace

TEST_F(FacadeTest, TracesEachCallAndHandsItOn) {
    Unit unit;
    for (const Call& call : kCalls) {
        SCOPED_TRACE(std::string(call.operation) + " " + call.in);
        const std::string start =
            Message(call.operation, " [[]*\\] 0x*::" + std::string(call.operation) + "\n{" +
                                        Lines("\n\t", call.in, " [in]\t= ", ""));
        const std::string end =
            Message(call.operation, Lines("\t", call.out, " [out]\t= ", "\n") + kEnd);
        const std::string error = Message(call.operation, "ERROR\t" + std::string(call.operation) +
                                                              ":\tInvalid SCU state!\n");
        const auto run = [&](SCUState state) {
            unit.m_state = state;
            ResponseApdu response;
            const std::string text = Logged([&] { call.run(unit, response); });
            EXPECT_EQ(s_sent, call.sent);
            return text;
        };
        const std::string text = run(call.needed == kAny ? State_Disconnected : call.needed);
        EXPECT_TRUE(test::Matches(text, start + end));
        EXPECT_EQ(text.find("Invalid SCU state!"), std::string::npos);
        if (call.needed != kAny) {
            EXPECT_TRUE(test::Matches(run(0x1F & ~call.needed), start + error + end));
        }
    }
}

TEST_F(FacadeTest, ShowsNoSecret) {
    Logger::GetLogger().SetLevel(Logger::LEVEL_VERBOSE);
    Unit unit;
    for (const Call& call : kCalls) {
        ResponseApdu response;
        call.run(unit, response);
    }
    for (const char* secret : {kPin, kNewPin}) {
        const ByteVector bytes(secret);
        EXPECT_FALSE(test::Shows(m_log->Text(), std::string(bytes.begin(), bytes.end())));
    }
}

TEST_F(FacadeTest, ACallThatThrowsHasNoEnd) {
    const struct {
        const char* operation;
        void (*run)(Unit& unit, ResponseApdu& response);
    } calls[] = {
        {"WriteBinary", [](auto& u, auto& r) { u.WriteBinary(1, kData, r); }},
        {"DeleteFile", [](auto& u, auto& r) { u.DeleteFile(1, r); }},
        {"TerminateDF", [](auto& u, auto& r) { u.TerminateDF(r); }},
        {"TerminateEF", [](auto& u, auto& r) { u.TerminateEF(r); }},
        {"TerminateCardUsage", [](auto& u, auto& r) { u.TerminateCardUsage(r); }},
        {"SearchBinary", [](auto& u, auto&) { u.SearchBinary(); }},
        {"SearchRecord", [](auto& u, auto&) { u.SearchRecord(); }},
    };
    Unit unit;
    for (const auto& [operation, run] : calls) {
        ResponseApdu response;
        const std::string text =
            Logged([&, run = run] { EXPECT_THROW(run(unit, response), NotImplementedException); });
        EXPECT_TRUE(test::Matches(text, "*::" + std::string(operation) + "\n{*"));
        EXPECT_EQ(text.find("}\n("), std::string::npos);
        EXPECT_EQ(s_sent, "");
    }
}

TEST_F(FacadeTest, SelectsAnAppletOnlyOnce) {
    const struct {
        SCUState state;
        const char* applet;
        const char* sent;
        const char* answer;
    } cases[] = {
        {C | S, "F001", "", "9000"},
        {C | S, "F00102", "00a4040003f00102", kAnswer},
        {C | S, "F0", "00a4040001f0", kAnswer},
        {C, "F001", "00a4040002f001", kAnswer}, // the card has lost it
    };
    Unit unit;
    for (const auto& [state, applet, sent, answer] : cases) {
        unit.m_state = state;
        ResponseApdu response(ByteVector("0102"), 0x6A82);
        const std::string text =
            Logged([&, applet = applet] { unit.SelectApplet(AID(applet), response); });
        EXPECT_EQ(s_sent, sent);
        EXPECT_EQ(response.GetBytes(), ByteVector(answer));
        const std::string isSelected = Message("SelectApplet", "Applet already selected.\n");
        const std::string end =
            Message("SelectApplet", "\tresponse [[]out\\]\t= " + response.ToString() + "\n" + kEnd);
        EXPECT_TRUE(test::Matches(text, (*sent == '\0' ? isSelected : "") + end));
    }
}

TEST_F(FacadeTest, TellsTheStateBeforeAndAfterAReconnection) {
    Unit unit;
    const auto errors = [&](SCUState before, SCUState after) {
        unit.m_state = before;
        unit.m_stateAfterReconnect = after;
        const std::string text = Logged([&] { unit.Reconnect(); });
        const auto has = [&](const char* error) { return text.find(error) != std::string::npos; };
        return std::pair(has("ERROR\tReconnect:\tInvalid SCU state before Reconnect()...\n"),
                         has("ERROR\tReconnect:\tInvalid SCU state after Reconnect()!\n"));
    };
    EXPECT_EQ(errors(0, 0), std::pair(false, false));
    EXPECT_EQ(errors(C, 0), std::pair(true, false));
    EXPECT_EQ(errors(0, C), std::pair(false, true));
}

// Without an object, and what programs ask all the time only at the most detailed level.
TEST_F(FacadeTest, TracesQuestionsAboutReaders) {
    Unit unit;
    PCSCWrapper::PCSCStatus status;
    const auto ask = [&] {
        EXPECT_EQ(unit.GetCardHandle(), 7);
        EXPECT_EQ(unit.GetCardContext(), 0);
        Unit::GetReaderStatusChange("R1", status);
        Unit::LocateCards("R2", status);
    };
    EXPECT_EQ(Logged(ask), "");
    Logger::GetLogger().SetLevel(Logger::LEVEL_VERBOSE);
    const std::string end = "*\treaderStatus [[]out\\]:\n*R?*\n}\n(* ms, * s)\n*";
    const std::string text = Logged(ask);
    EXPECT_TRUE(test::Matches(text, "*[[]* th:-1\\]GetCardHandle\n{\n*\\]GetCardContext\n{\n"
                                    "*\\]GetReaderStatusChange\n{\n" +
                                        end + "*\\]LocateCards\n{\n" + end));
    EXPECT_EQ(text.find("TracedCall.cpp"), std::string::npos);

    StringList names;
    EXPECT_TRUE(test::Matches(Logged([&] { Unit::GetSupportedSmartCardList(names); }),
                              "*\\]GetSupportedSmartCardList\n{\n"
                              "*\tsupportedCardNames [[]out\\] : {count = 2}\n"
                              "\tsmart card 1: A\n\tsmart card 2: B\n}\n(*"));
}

TEST_F(FacadeTest, IsAPlainCallWithoutTheLog) {
    Unit unit;
    Logger::Finalize();
    const std::string text = Logged([&] {
        for (const Call& call : kCalls) {
            ResponseApdu response;
            call.run(unit, response);
        }
        unit.Authenticate();
    });
    EXPECT_EQ(text, "");
    EXPECT_EQ(s_sent, "silent");
    unit.m_stateQuestions = 0;
    ResponseApdu response;
    unit.ReadBinary(0, 4, response);
    EXPECT_EQ(response.GetBytes(), ByteVector(kAnswer));
    EXPECT_EQ(unit.m_stateQuestions, 0);
}
