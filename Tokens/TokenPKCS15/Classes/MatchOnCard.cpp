#include "TokenPKCS15/Classes/MatchOnCard.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"
#include "TokenPKCS15/Classes/CardFiles.h"
#include "TokenPKCS15/Classes/CardPins.h"
#include "TokenPKCS15/TokenGeneric/Classes/PinCache.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <iterator>

namespace {

using SCU::BerTLV;
using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

// From the left hand's little finger to the right hand's.
constexpr unsigned char ISO_Finger[] = {22, 18, 14, 10, 6, 5, 9, 13, 17, 21};

constexpr unsigned char kVerify = 0x20;
constexpr unsigned char kVerifyObject = 0x21;
constexpr unsigned char kGetData = 0xCB;

std::vector<SCU::AID> Applets() {
    std::vector<SCU::AID> applets;
    const VC::ConfigHandle settings(
        SYS_ConfigOpen(VC::SystemConfigPath("Biometry/MOCAID/Client").c_str()));
    if (settings == nullptr) {
        TOK_ERROR("MoC AID missing from registry!", 0);
        return applets;
    }
    for (const std::string& name : VC::ConfigChildren(settings.get()))
        applets.emplace_back(name.c_str());
    return applets;
}

} // namespace

unsigned char MatchOnCard::GetBioFingerReference(int finger) {
    return finger >= 0 && finger < static_cast<int>(std::size(ISO_Finger)) ? ISO_Finger[finger] : 0;
}

bool MatchOnCard::WithApplet(const std::function<void()>& work) {
    const std::vector<SCU::AID> applets = Applets();
    if (applets.empty())
        return false;
    const OtherApplet other(m_card);
    for (const SCU::AID& applet : applets) {
        ResponseApdu response;
        m_card.SelectApplet(applet, response);
        if (!response.IsSuccess())
            continue;
        work();
        return true;
    }
    return false;
}

ResponseApdu MatchOnCard::AskFinger(unsigned char reference) {
    SCU::CommandApdu command(Class(), kVerifyObject, 0, reference);
    ResponseApdu response;
    m_card.SendCommandAPDU(command, response);
    return response;
}

int MatchOnCard::GetBioData(std::vector<FINGER_DATA>& fingers) {
    int known = 0;
    bool isAnyUsable = false;
    WithApplet([&] {
        for (const unsigned char reference : ISO_Finger) {
            const int status = AskFinger(reference).GetSw();
            const bool isUsable =
                status == 0x9000 || ((status >> 8) == 0x63 && (status & 0x0F) != 0);
            const bool isBlocked = status == 0x6983;
            constexpr std::uint32_t kUnknown = 1;
            fingers.push_back({isUsable    ? std::uint32_t{FINGER_DATA::Usable}
                               : isBlocked ? std::uint32_t{FINGER_DATA::Blocked}
                                           : kUnknown,
                               isBlocked ? 2u : 1u});
            known += isUsable || isBlocked;
            isAnyUsable |= isUsable;
        }
    });
    TOK_TRACE("return %d", isAnyUsable ? known : 0);
    return isAnyUsable ? known : 0;
}

CK_RV MatchOnCard::VerifyBioLib(const ByteVectorBase& sample, unsigned char finger,
                                CK_ULONG& triesLeft) {
    constexpr unsigned short kTemplate = 0x7F2E;
    constexpr unsigned short kSample = 0x81;
    const ByteVector data = BerTLV(kTemplate, BerTLV(kSample, sample)).ToByteVector();
    CK_RV rv = CKR_FUNCTION_FAILED;
    triesLeft = kUnknownTries;
    WithApplet([&] {
        ResponseApdu response;
        m_card.VerifyDO(finger, data, response);
        rv = mapCkrvFromPinMgmtCardResponse(response, triesLeft);
    });
    return TOK_RESULT(rv);
}

CK_RV MatchOnCard::Unblock_Fingerprints(const ByteVectorBase& code) {
    constexpr unsigned char kUnblockingCode = 0xA2;
    CK_RV rv = CKR_FUNCTION_FAILED;
    WithApplet([&] {
        SCU::CommandApdu command(Class(), kVerify, 0, kUnblockingCode, ByteVector(code));
        ResponseApdu response;
        m_card.SendCommandAPDU(command, response);
        rv = response.IsSuccess() ? CKR_OK : CKR_FUNCTION_FAILED;
    });
    return TOK_RESULT(rv);
}

// The second finger's template tells them.
void MatchOnCard::GetBITInfo(int& first, int& second) {
    constexpr unsigned short kTemplate = 0x7F60;
    first = 1;
    second = 10000;
    if (Applets().empty()) {
        first = second = -1;
        return;
    }
    WithApplet([&] {
        SCU::CommandApdu command(Class(), kGetData, 0x3F, 0xFF, ByteVector("5C027F61"));
        ResponseApdu response;
        m_card.SendCommandAPDU(command, response);
        if (!response.IsSuccess())
            return;
        const BerTLV group(response.GetData());
        const BerTLV* each = group.findTag(kTemplate);
        each = each != nullptr ? group.findTag(kTemplate, each) : nullptr;
        for (const unsigned short tag : {0xA1, 0xB1, 0x81})
            each = each != nullptr ? each->findTag(tag) : nullptr;
        if (each == nullptr || each->ValueAsByteVector().size() != 2)
            return;
        first = each->ValueAsByteVector()[0];
        second = each->ValueAsByteVector()[1];
    });
}
