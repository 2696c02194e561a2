/*
 * Builds the path that commands take to the card and answers what the base class asks about this
 * kind of card: whether its applet is selected, who the card is and which keys open the secure
 * channel. Commands enter at the shared data filter, go on to secure messaging and leave through
 * the PC/SC end; a few methods start further down on purpose. Identity comes first, because
 * GetSecureMessageKeys_ derives both session keys from the serial number. It also picks the key
 * reference that SetAuthenticationTemplate_ then sends. Selection state, path and length mode are
 * kept in a shared context, so steps that disturb the card update that too.
 */
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2Internal.h"

#include "Platform/config_file.h"
#include "Platform/ini.h"
#include "Platform/mkh.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessaging.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilterV2.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/ProcessCache.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <winscard.h>

#include <algorithm>
#include <list>
#include <memory>
#include <utility>

namespace SCU {

namespace {

// Serves three times: as settings section, as key in the process cache and as the start of the
// section name for one card type.
constexpr char kCardTypes[] = "SCU/SCUKestrelV2/SupportedSmartCards";

// TestAppletSelection_ takes the applet for selected only when the card has both this object and
// the next.
constexpr unsigned short kAppletVersion = 0xDF30;
constexpr unsigned short kEndOfPersonalisation = 0xDF31;
constexpr unsigned short kProductionData = 0x9F7F;
// 3 bytes of tag and length and 42 of data. ChipNumber counts on the same 42.
constexpr unsigned long kProductionLength = 45; // with tag and length

ProcessCache<StringList> s_cardNames;
const FreeAtUnload s_freeCardNames(s_cardNames);

VC::ByteVector FirstValue(const ResponseApdu& response) {
    return ResponseApduTLV(response.GetBytes()).GetBerTLVData().toBinaryContent();
}

// ---- What the chip's maker has written ----

VC::ByteVector ChipNumber(const ResponseApdu& productionData) {
    // The 42 data bytes and 2 of status word make 44, which means that the card left out tag and
    // length. The number then starts at byte 10, otherwise at 10 + 3 = 13. GetLength is compared
    // with the status word included, while the bytes are cut from GetData.
    constexpr int kBareLength = 44; // with the status word
    constexpr int kOffset = 10;
    constexpr int kHeader = 3;
    constexpr int kLength = 8;
    const int start = productionData.GetLength() == kBareLength ? kOffset : kOffset + kHeader;
    VC::ByteVector number = productionData.GetData().substr(start, kLength);
    // A shorter piece would pass for the identity of a card.
    if (number.size() != kLength)
        throw VC::CardServiceException("InternalGetSerialNumbers: get CPLC data failed.");
    return number;
}

// It has a date, a serial number and a batch, and all three must be there.
bool IsBlank(const VC::ByteVector& chipNumber) {
    // The three fields lie end to end and cover all 8 bytes of the number.
    constexpr struct {
        int start;
        int length;
    } kFields[] = {{0, 2}, {2, 4}, {6, 2}};
    return std::any_of(std::begin(kFields), std::end(kFields), [&](const auto& field) {
        const VC::ByteVector value = chipNumber.substr(field.start, field.length);
        // Max is 0 only if all bytes are 00, and Min is FF only if all are FF. So 00 00 in the
        // date makes the whole number blank, whatever follows, while a field 00 FF counts as
        // written.
        return value.Max() == 0x00 || value.Min() == 0xFF;
    });
}

} // namespace

SCUKestrelV2Internal::SCUKestrelV2Internal() {
    auto end = std::make_unique<PCSCSmartCardComm>(
        std::make_unique<PCSCWrapperMicrosoftRegulator>(), *this);
    // The next step gives the object away to the filter above it. Moving a unique_ptr leaves the
    // object where it is, so the plain address stays good for the setters below.
    auto* const endAddress = end.get();
    auto secure = std::make_unique<SecureMessagingSSCFilter>(*this, std::move(end));
    auto* const secureAddress = secure.get();
    auto sharedData = std::make_unique<SharedDataSCCFilterV2>(*this, std::move(secure));
    // Only now: a filter that can't be made takes those below it along.
    SetPCSCSmartCardComm(endAddress);
    SetSecureMessagingSSCFilter(secureAddress);
    // Has to come before the move in the last statement, after which sharedData is null.
    SetSharedDataSCCFilter(sharedData.get());
    SetSmartCardComm(std::move(sharedData));
}

// ---- Card types and applets ----

void SCUKestrelV2Internal::GetSupportedSmartCardList_(StringList& list) {
    if (const auto names = s_cardNames.Find(kCardTypes)) {
        list = *names;
        return;
    }
    // Names that the caller had in the list would otherwise get into the cache and so to later
    // callers.
    list.Clear();
    const VC::ConfigHandle config(SYS_ConfigOpen(kCardTypes));
    for (const std::string& name : VC::ConfigTexts(config.get(), "Card"))
        list.AddString(name);
    s_cardNames.Store(kCardTypes, list);
}

void SCUKestrelV2Internal::LocateCards_(std::string readerName, PCSCStatus& status) {
    StringList names;
    GetSupportedSmartCardList_(names);
    SCUBase::LocateCards_(readerName, names, status);
}

void SCUKestrelV2Internal::SelectCardManager_(ResponseApdu& response) {
    // Each card type has a section of its own below the list, named like the card: for a card X it
    // is "SCU/SCUKestrelV2/SupportedSmartCards/X".
    const std::string section = std::string(kCardTypes) + "/" + GetSmartCardName_();
    const VC::ConfigHandle config(SYS_ConfigOpen(section.c_str()));
    SelectApplet_(AID(VC::ConfigText(config.get(), "CardManagerAID").c_str()), response);
}

// Says yes only for a card on protocol T=1 that answers 9000 to both trial commands. The result is
// also stored, so callers may ignore what is returned; with an applet selected the stored answer
// is all they get.
bool SCUKestrelV2Internal::CheckCorvaneCard() {
    constexpr int kMaxLength = 300;
    // The trial would cost all processes their applet, with its PINs and the secure channel.
    if ((GetState_() & State_Selected) != 0)
        return GetContext().HasExtendedLength();
    bool isCorvane = false;
    try {
        PCSCWrapper& card = GetPCSCSmartCardComm().GetPCSCWrapper();
        const auto accepts = [&](const char* command) {
            VC::ByteVector answer;
            card.Transmit(VC::ByteVector(command), answer, kMaxLength);
            return ResponseApdu(answer).GetSw() == 0x9000;
        };
        if (card.GetActiveProtocol() == SCARD_PROTOCOL_T1) {
            SharedContext& context = GetContext();
            // The trial selects something else on the card, so path, applet and channel are given
            // up in the shared context first. If a command then throws, no process still relies on
            // them.
            context.SetSharedPath({});
            context.ChangeState(~(State_Selected | State_Authenticated), 0);
            // These go straight to the PC/SC wrapper, past both filters. The second is sent only
            // when the first was accepted.
            isCorvane = accepts("00A40000 0B A0000001444D554C544F53") && accepts("80000000 7F");
            SCU_TRACE(DEBUG, "\nCorvane1 = " << isCorvane);
            SetAID_(AID());
        }
    } catch (const VC::CardFrameworkException&) {
        isCorvane = false;
    }
    SCU_TRACE(DEBUG, "\nCorvaneFinal = " << isCorvane);
    // Written after a failure too, so that an earlier yes doesn't outlive the card it was for. The
    // filter needs the value for its own commands, the context for the early return above.
    GetSecureMessagingSSCFilter().SetExtendedLength(isCorvane);
    GetContext().SetExtendedLength(isCorvane);
    return isCorvane;
}

// The trial has to come before the selection: it takes the applet away, and once one is selected
// it isn't done at all. The base class then selects the applet.
bool SCUKestrelV2Internal::SelectSupportedApplet_(AID& aid) {
    // Nobody else may meet the card between its applets.
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    std::list<AID> applets;
    GetSupportedAIDList_(applets);
    // Else the card is of another kind, and others may be using it.
    if (!applets.empty())
        CheckCorvaneCard();
    return SCUBase::SelectSupportedApplet_(aid);
}

bool SCUKestrelV2Internal::HasDataObject(unsigned short tag) {
    // The tag is split over the two parameter bytes: DF30 goes out as DF and 30.
    CommandApdu command(m_cla, Ins::GetData, static_cast<unsigned char>(tag >> 8),
                        static_cast<unsigned char>(tag));
    ResponseApdu response;
    SendDirectPCSCAPDU_(command, response);
    // 6Cxx complains only of the expected length, so the object is there.
    return response.IsSuccess() || response.GetSw1() == 0x6C;
}

bool SCUKestrelV2Internal::TestAppletSelection_() {
    SCU_TRACE(DEBUG, "---> TestAppletSelection_: Testing Applet Selection state: BEGIN\n");
    bool isSelected = false;
    try {
        // Assigned only when both questions are answered, so an exception in the second leaves the
        // result false.
        isSelected = HasDataObject(kAppletVersion) && HasDataObject(kEndOfPersonalisation);
    } catch (const SCardCommException&) {
        // The card was reset.
    }
    SCU_TRACE(DEBUG, "<--- TestAppletSelection_: Testing Applet Selection state: END: "
                         << (isSelected ? "Currently Selected" : "Not Selected") << "\n");
    return isSelected;
}

// ---- What the card says of itself ----
//
// In plain: the channel needs to know who the card is, and another card may have come, which would
// count a failed authentication.

void SCUKestrelV2Internal::InternalGetSerialNumbers(VC::ByteVector& cardSerialNumber,
                                                    VC::ByteVector& chipSerialNumber,
                                                    VC::ByteVector& cardIdentifier) {
    const SecurityLevelSwitch plain(GetSecureMessagingSSCFilter(), 0);
    AID applet;
    // Whether an applet was found isn't asked here; the status of the next command decides.
    SelectSupportedApplet_(applet);
    ResponseApdu response;
    GetData_(kProductionData, kProductionLength, response);
    if (!response.IsSuccess())
        throw VC::CardServiceException("InternalGetSerialNumbers: get CPLC data failed.");
    chipSerialNumber = ChipNumber(response);
    cardSerialNumber = ReadSerialFile();
    // The number in the file stands in when the maker left the chip number blank. It is read in
    // either case, as the caller wants it too.
    cardIdentifier = IsBlank(chipSerialNumber) ? cardSerialNumber : chipSerialNumber;
}

void SCUKestrelV2Internal::InternalReadCardIdentifier(VC::ByteVector& cardIdentifier,
                                                      bool reselect) {
    const SecurityLevelSwitch plain(GetSecureMessagingSSCFilter(), 0);
    ResponseApdu response;
    GetData_(kProductionData, kProductionLength, response);
    // With reselect the applet is selected and the question put once more. Without it the
    // selection must stay as it is, so the second try only changes the class byte to 80.
    if (!response.IsSuccess() && reselect) {
        AID applet;
        SelectSupportedApplet_(applet);
        GetData_(kProductionData, kProductionLength, response);
        if (!response.IsSuccess())
            throw VC::CardServiceException("InternalReadCardIdentifier : get CPLC data failed "
                                           "after applet selection.");
    } else if (!response.IsSuccess()) {
        constexpr unsigned char kCardManager = 0x80;
        SendWithClass(kCardManager, Ins::GetData, kProductionData >> 8, kProductionData, {},
                      kProductionLength, response);
        if (!response.IsSuccess())
            throw VC::CardServiceException("InternalReadCardIdentifier: get CPLC data failed. (no "
                                           "applet re-selection)");
    }
    const VC::ByteVector chipNumber = ChipNumber(response);
    // The file is read only for a blank chip number, which saves two commands on other cards.
    cardIdentifier = IsBlank(chipNumber) ? ReadSerialFile() : chipNumber;
}

// Not through the cache: that asks who the card is.
VC::ByteVector SCUKestrelV2Internal::ReadSerialFile() {
    constexpr int kLength = 8;
    // Starts at the secure messaging filter, below the one for shared data.
    SmartCardComm& comm = GetSecureMessagingSSCFilter();
    ResponseApdu response;
    const VC::ByteVector path("0001");
    CommandApdu select(m_cla, Ins::Select, SelectByPathFromMF, ReturnNothing, path);
    comm.SendCommandAPDU(select, response);
    if (!response.IsSuccess())
        throw VC::CardServiceException("InternalGetSerialNumbers: SelectFile_ failed.");
    SetSharedPath_(path); // nobody may take it for a file that he has selected
    CommandApdu read(m_cla, Ins::ReadBinary, 0, 0, {}, kLength);
    comm.SendCommandAPDU(read, response);
    // With a part of the number authentications would fail, which the card counts.
    if (!response.IsSuccess() || response.GetDataLength() < kLength)
        throw VC::CardServiceException("InternalGetSerialNumbers: ReadBinary_ failed.");
    return response.GetData().substr(0, kLength);
}

void SCUKestrelV2Internal::GetAppletVersion_(VC::ByteVector& version) {
    ResponseApdu response;
    // The qualified name calls the plain ISO command and passes by this class's own GetData_.
    BCS_Iso7816::GetData_(kAppletVersion, 0, response);
    // 6E00 means that the class byte is unknown, which is how a card answers when another applet
    // is selected. One selection and one more try follow.
    if (response.GetSw() == 0x6E00) {
        AID applet;
        if (!SelectSupportedApplet_(applet))
            throw VC::CardServiceException(
                "GetData applet version failed: internal SelectApplet_ failed.");
        BCS_Iso7816::GetData_(kAppletVersion, 0, response);
        if (response.GetSw() != 0x9000)
            throw VC::CardServiceException("GetData applet version failed.");
    }
    version = FirstValue(response);
}

void SCUKestrelV2Internal::GetEndPersonalisationData_(VC::ByteVector& data) {
    ResponseApdu response;
    BCS_Iso7816::GetData_(kEndOfPersonalisation, 0, response);
    // Unlike the applet version, this doesn't select an applet by itself: the caller must have
    // done so.
    if (response.GetSw() != 0x9000)
        throw VC::CardServiceException("GetData End Personalization data failed");
    data = FirstValue(response);
}

// ---- The secure channel ----

void SCUKestrelV2Internal::GetSecureMessageKeys_(VC::ByteVector& keyEnc, VC::ByteVector& keyMac) {
    constexpr int kMaxReference = 254;
    constexpr int kHalf = 8;
    const ini store = MKH_load_signed("keys.conf");
    crypto::SecretVector master;
    int reference = 0;
    // Tries v3_3des_1, v3_3des_2 and so on up to v3_3des_254 and keeps the first that exists. The
    // limit also makes the number fit the single byte of a key reference.
    while (master.empty() && reference < kMaxReference)
        master = MKH_find_key(store, ("v3_3des_" + std::to_string(++reference)).c_str());
    // Catches both a store without any such key, where master is still empty, and a key of less
    // than 16 bytes, which the two halves below would overrun.
    VC::Require(master.size() >= 2 * kHalf, "Authentication aborted: no key for this card.");
    m_SymKeyReference = static_cast<unsigned char>(reference);

    const VC::ByteVectorBase keyA(master.data(), kHalf);
    const VC::ByteVectorBase keyB(master.data() + kHalf, kHalf);
    VC::ByteVector number = GetCardSerialNumber_();
    keyEnc = SecureMessaging::des3_16(number, keyA, keyB);
    // Reverses in place, so the encryption key has to be made before. The same master key thus
    // gives two different keys: from 01 02 ... 08 the one, from 08 ... 02 01 the other.
    number.reverse();
    keyMac = SecureMessaging::des3_16(number, keyA, keyB);
}

void SCUKestrelV2Internal::SetAuthenticationTemplate_() {
    ResponseApdu response;
    // Uses the reference that GetSecureMessageKeys_ found last; until that has run it is 1.
    MSE_SetSymKeyAuthenticationTemplate_(m_SymKeyReference, response);
    VC::Require(response.IsSuccess(),
                "Authentication aborted: MSE_SetSymKeyAuthenticationTemplate failed.");
}

bool SCUKestrelV2Internal::TestAuthentication_(bool trace) {
    if (trace)
        SCU_TRACE(DEBUG, "---> TestAuthentication_: Testing Authentication state: BEGIN\n");
    ResponseApdu response;
    try {
        GetDataBer_(0x00FF, VC::ByteVector(SecureMessagingSSCFilter::kQuestion), response);
    } catch (const VC::CardFrameworkException&) {
        // Drops whatever the failed command left in the response, so that it can't count as a
        // success.
        response = ResponseApdu();
    }
    if (trace)
        SCU_TRACE(DEBUG, "---> TestAuthentication_: Testing Authentication state: END: "
                         "Authentication "
                             << (response.IsSuccess() ? "Still Valid" : "No more Valid") << "\n");
    return response.IsSuccess();
}

} // namespace SCU
