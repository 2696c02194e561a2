/*
 * Presents a PKCS#15 card as a token: it keeps the session and passes work on objects, PINs, files
 * and free space to its helpers. After an insertion the old state is forgotten, the session is
 * opened, and the application is initialized by selecting the applet and reading the file list,
 * the PINs and the token's information, in this order. What was learnt of a card is kept in
 * members, which must be dropped when the session or the card goes. Several tokens can share one
 * connection, so closing a session doesn't always close the card.
 */
#include "TokenPKCS15/Classes/tokinterface_PKCS15.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "P15ASN1Codec/dir.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"
#include "TokenModule/texts.h"
#include "TokenPKCS15/Classes/CardLabel.h"
#include "TokenPKCS15/Classes/MatchOnCard.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <cstdio>
#include <utility>

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

namespace {

constexpr std::size_t kLabelLength = 32;

// A text of the card with the length that programs get.
std::string Cut(const char* text, std::size_t length) {
    // A missing text becomes an empty one, because making a std::string from a null pointer is
    // undefined.
    return std::string(text != nullptr ? text : "").substr(0, length);
}

// 3.0 isn't above 3, while 3.1 and 4.0 are. Both the model name and the offer of SHA-256 depend on
// this.
bool IsAbove3(const CK_VERSION& version) {
    return version.major > 3 || (version.major == 3 && version.minor != 0);
}

} // namespace

// ---- The session ----

void CTokenInterface_PKCS15::setApplet(const SCU::AID& applet) {
    CTokInterface::setApplet(applet);
    m_isPresent = true;
}

// A card of another kind answers in ways that nobody here understands.
bool CTokenInterface_PKCS15::Connect(CTokInterface* sharedWith) try {
    // With another token given, its connection is taken over and not opened again. Otherwise an
    // existing connection object is reused, or a new one made.
    if (sharedWith != nullptr)
        setSCU(*sharedWith);
    else if (getSCU() == nullptr)
        renewSCU();
    if (sharedWith == nullptr)
        getSCU()->Open(getStatus().strReader, 0, 0, 0, true, false);
    // Who notices only now that a card was pulled ends the session of all programs, also with the
    // next card. The next transaction joins it again.
    return getSCU() != nullptr && getSCU()->IsOpen(true);
} catch (const SCU::SCardCommException&) {
    // These two go on to the caller and must stay before the general handler, as the first one
    // that matches wins. Other card errors just mean that there is no session.
    throw;
} catch (const SCU::SharingException&) {
    throw;
} catch (const VC::CardFrameworkException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
    return false;
}

bool CTokenInterface_PKCS15::OpenSession(CTokInterface* sharedWith) {
    // Calling this again while the session is open changes nothing. If Connect throws, both flags
    // keep their values.
    if (!m_isOpen)
        m_isOpen = m_isPresent = Connect(sharedWith);
    return TOK_ANSWER(m_isOpen);
}

bool CTokenInterface_PKCS15::CloseSession() {
    if (!m_isOpen)
        return TOK_ANSWER(true);
    ClearLocalCache();
    m_usesFingers.reset();
    m_bioUnits.reset();
    m_isOpen = m_isPresent = false;
    // Another token may still work over the same connection, so it is closed only when nobody
    // shares it.
    if (getSCU() != nullptr && !CTokFactory::getInstance().IsCardShared(*this))
        getSCU()->Close();
    return TOK_ANSWER(true);
}

bool CTokenInterface_PKCS15::IsSessionBroken() {
    // Broken means that the token believes in a session which the connection no longer has. A
    // token that was never opened isn't broken.
    return TOK_ANSWER(m_isOpen && getSCU() != nullptr && !getSCU()->IsOpen(true));
}

CK_RV CTokenInterface_PKCS15::RestoreSession() {
    // Taken before GetTokenInfo overwrites it, to recognize the card afterwards.
    const std::string before = m_info.serialNumber;
    // Without this, OpenSession would believe that the session still stands and wouldn't connect.
    m_isOpen = false;
    if (!OpenSession(nullptr))
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    const CTokTransaction transaction(*this);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    const CK_RV rv = GetTokenInfo();
    // With no earlier serial number there is nothing to compare, and the card is accepted.
    const bool isOther = !before.empty() && before != m_info.serialNumber;
    if (rv == CKR_OK && !isOther)
        return CKR_OK;
    CloseSession(); // what is known isn't about this card
    // An error in reading is passed on as it is. Information that was read but belongs to another
    // card counts as a removed device.
    return TOK_RESULT(rv == CKR_OK ? CKR_DEVICE_REMOVED : rv);
}

// Without a list of cards any card will do.
bool CTokenInterface_PKCS15::IsATRValid() try {
    SCU::StringList names;
    GetSupportedSmartCards(names);
    PCSCStatus status;
    g_cardTracker->LocateCard(getStatus().strReader, status);
    return TOK_ANSWER(names.GetCount() == 0 || (status.dwState & SCARD_STATE_ATRMATCH) != 0);
} catch (const SCU::SCardCommException&) {
    return TOK_ANSWER(false);
}

bool CTokenInterface_PKCS15::IsCardConnectionValid() try {
    if (getSCU() == nullptr || !getSCU()->IsOpen(true))
        return TOK_ANSWER(false);
    PCSCStatus status;
    bool mustCheck = false;
    g_cardTracker->GetReaderState(getStatus().strReader, status, mustCheck);
    // The tracker's knowledge is enough unless it asks for a check. A busy card isn't disturbed,
    // and then the tracker's state stands.
    if (mustCheck && !isCardBusy())
        getSCU()->GetCardStatus(status);
    return TOK_ANSWER(status.dwState != SCARD_UNKNOWN && status.dwState != SCARD_ABSENT);
} catch (const VC::CardFrameworkException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
    // An exception also marks the connection as broken for the factory. A plain false from the
    // checks above doesn't.
    CTokFactory::getInstance().SetCardConnectionBroken(*this);
    return TOK_ANSWER(false);
}

// Goes further than CloseSession, which keeps the token's information, the firmware version and
// the connection object. The cache is cleared first, while the connection object still exists.
void CTokenInterface_PKCS15::ForgetCard() {
    ClearLocalCache();
    m_info = {};
    m_firmware.reset();
    m_isOpen = m_isPresent = false;
    m_usesFingers.reset();
    m_bioUnits.reset();
    setIsApplicationInitialized(false);
    releaseSCU();
}

bool CTokenInterface_PKCS15::ProcessCardInsertEvent(CTokInterface* sharedWith) {
    // A token that shares the connection of another one skips this, so it isn't repeated for the
    // same card.
    if (sharedWith == nullptr)
        doLogging();
    ++m_events;
    ForgetCard();
    // Returns true even for a card that can't be used, as the event itself has been dealt with.
    // The ATR is checked before a connection is opened.
    if (!IsATRValid() || !OpenSession(sharedWith))
        return true;
    // Without a chosen application there is nothing to read yet. The result isn't returned here
    // but can be seen from the initialized flag.
    if (!m_directory.Application().empty())
        InitializeApplication();
    return true;
}

bool CTokenInterface_PKCS15::ProcessCardRemoveEvent() {
    setGDPRComplianceState(0);
    ++m_events;
    // Must be read before ForgetCard clears it: the answer tells whether there was a card to lose.
    const bool wasPresent = m_isPresent;
    ForgetCard();
    return TOK_ANSWER(wasPresent);
}

// ---- Applications ----

void CTokenInterface_PKCS15::GetSupportedSmartCards(SCU::StringList& names) {
    CardObject::GetSupportedSmartCardList(names);
}

void CTokenInterface_PKCS15::GetSupportedApplets(std::list<SCU::AID>& applets) {
    if (getSCU() != nullptr)
        getSCU()->GetSupportedAIDList(applets);
}

CK_RV CTokenInterface_PKCS15::GetSupportedApplications(const SCU::AID& applet,
                                                       ApplicationList& list) {
    const CTokTransaction transaction(*this);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    getSCU()->CheckCorvaneCard();
    ResponseApdu response;
    getSCU()->SelectApplet(applet, response);
    // The directory is read only after the applet has been selected. Detailed errors go to the
    // log, while the caller gets CKR_FUNCTION_FAILED for any of them.
    if (!response.IsSuccess()) {
        TOK_ERROR("Unable to select specified applet", response.GetSw());
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    }
    const CK_RV rv = GetDIRInfo(list);
    if (rv != CKR_OK)
        TOK_ERROR("GetDIRInfo error", rv);
    return TOK_RESULT(rv == CKR_OK ? CKR_OK : CKR_FUNCTION_FAILED);
}

CK_RV CTokenInterface_PKCS15::GetDIRInfo(ApplicationList& list) {
    // ISO 7816 reserves this identifier for the directory that lists a card's applications.
    CEFInfo file(ByteVector("2F00"));
    ByteVector content;
    const CK_RV rv = m_files.ReadEntries(file, content);
    if (rv != CKR_OK)
        return rv;
    OwnedRecord<cc_card, cc_free_apps> card;
    const std::uint8_t* next = content.begin();
    auto left = static_cast<std::size_t>(content.size());
    int result = 0;
    // The parser moves `next` and lowers `left` with each record and collects the applications in
    // `card`. The loop ends when nothing is left or at the first error.
    while (left != 0 && result == 0)
        result = cc_pkcs15_parse_dir_record(&card, &next, &left, -1);
    // What stands before a damage is good.
    if (card.applicationCount <= 0 && result != CC_ERROR_ASN1_END_OF_CONTENTS)
        return CKR_FUNCTION_FAILED;
    // If the parser stopped at the end of contents without finding an application, this loop
    // doesn't run, and the caller gets CKR_OK with nothing added.
    for (int i = 0; i < card.applicationCount; ++i) {
        const AppRecord& record = *card.applications[i];
        auto application = std::make_unique<CApplicationInfo_PKCS15>();
        application->aid = SCU::AID(record.aid, static_cast<long>(record.aidLength));
        application->path = CEFInfo(BytesOf(record.path)).getShortPath();
        // A single application needs no name to tell it apart. Several become "App 1", "App 2" and
        // so on, in the order of the records.
        if (card.applicationCount > 1)
            application->label = "App " + std::to_string(i + 1);
        list.push_back(std::move(application));
    }
    return CKR_OK;
}

void CTokenInterface_PKCS15::setApplicationInfo(const CApplicationInfo& application) {
    m_directory.setApplication(application.path);
    // The known free space belonged to the application chosen before.
    m_room.Forget();
    // Information of another class carries no label, and the name then becomes empty.
    const auto* const named = dynamic_cast<const CApplicationInfo_PKCS15*>(&application);
    m_applicationName = named != nullptr ? named->label : "";
}

CK_RV CTokenInterface_PKCS15::InitializeApplication() {
    const CTokTransaction transaction(*this);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    ResponseApdu response;
    getSCU()->SelectApplet(getApplet(), response);
    // Each step needs the one before: the file list can be read only in the selected applet, and
    // it names the file from which the PINs are read.
    CK_RV rv = response.IsSuccess() ? m_directory.GetEFList() : CKR_DEVICE_ERROR;
    if (rv == CKR_OK)
        rv = m_pins.Read(m_directory.AuthenticationFile());
    if (rv == CKR_OK)
        rv = GetTokenInfo();
    // Set from the result, so a failed attempt also withdraws an earlier success.
    setIsApplicationInitialized(rv == CKR_OK);
    return TOK_RESULT(rv);
}

// ---- What it says of itself ----

CK_RV CTokenInterface_PKCS15::GetSlotInfo(CK_SLOT_INFO& info, std::string& applicationName) {
    const std::string& reader = getStatus().strReader;
    FillText(info.slotDescription, reader);
    // The first word of the reader's name serves as the manufacturer. Without a space, find
    // returns npos and the whole name is taken.
    FillText(info.manufacturerID, reader.substr(0, reader.find(' ')));
    const bool hasToken = IsSlotPresent();
    info.flags = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | (hasToken ? CKF_TOKEN_PRESENT : 0);
    // A virtual slot exists only together with its token. `info` is already filled at this point,
    // even though the call fails.
    if (getIsVirtualSlot() && !hasToken)
        return TOK_RESULT(CKR_SLOT_ID_INVALID);
    applicationName = hasToken ? m_applicationName : "";
    return CKR_OK;
}

// `file` and `content` stay with the caller, because UpdateLabel needs them to write into the same
// file. The parsed record is owned by the caller, too.
CK_RV CTokenInterface_PKCS15::ReadCIAInfo(CEFInfo& file, ByteVector& content,
                                          TokenInfoRecord& info) {
    const CK_RV rv = m_files.ReadEntries(file, content);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    const int result = cc_pkcs15_parse_tokeninfo(nullptr, &info, content.begin(),
                                                 static_cast<std::size_t>(content.size()));
    return result == 0 ? CKR_OK : TOK_RESULT(CKR_FUNCTION_FAILED);
}

CK_RV CTokenInterface_PKCS15::GetTokenInfo() {
    m_room.Forget(); // other programs use it, too
    CEFInfo file = m_directory.FileOf(kTokenInfoFile);
    ByteVector content;
    OwnedTokenInfo info;
    const CK_RV rv = ReadCIAInfo(file, content, info);
    if (rv != CKR_OK)
        return rv;
    // The lengths 32, 16 and 32 are those of the fields in CK_TOKEN_INFO. Until this point m_info
    // is untouched, so a failed reading keeps the old values.
    m_info = {Cut(info.label, kLabelLength),
              Cut(info.serialNumber, 16),
              Cut(info.manufacturerId, 32),
              (info.flags & TOKEN_READ_ONLY) != 0,
              (info.flags & TOKEN_LOGIN_REQUIRED) != 0,
              (info.flags & TOKEN_PRN_GENERATION) != 0};
    return CKR_OK;
}

// "v3.1", or the same without the letter.
void CTokenInterface_PKCS15::getFirmware(CK_VERSION& version) {
    // The card is asked once, and the version is kept until ForgetCard. Without an open connection
    // the result is 0.0 and isn't remembered, so a later call can still ask.
    if (!m_firmware && getSCU() != nullptr && getSCU()->IsOpen(true)) {
        const std::string text = getSCU()->GetAppletVersion();
        int major = 0;
        int minor = 0;
        // One number is enough: "v3" gives 3.0. A text that fits neither form gives 0.0, which is
        // then remembered as well.
        if (std::sscanf(text.c_str(), "v%d.%d", &major, &minor) < 1)
            std::sscanf(text.c_str(), "%d.%d", &major, &minor);
        m_firmware = {static_cast<CK_BYTE>(major), static_cast<CK_BYTE>(minor)};
    }
    version = m_firmware.value_or(CK_VERSION{});
}

std::string CTokenInterface_PKCS15::getModel() {
    CK_VERSION version{};
    getFirmware(version);
    // Version 3.0 still gets the older name, and so does a token whose version couldn't be read.
    return IsAbove3(version) ? "Vellum V3" : "Vellum V2";
}

void CTokenInterface_PKCS15::getHardwareOS(CK_VERSION& version) {
    const ByteVector& atr = getStatus().bufAtr;
    // The first two bytes of the ATR serve as major and minor number. A shorter ATR gives 0.0.
    version = atr.size() >= 2 ? CK_VERSION{atr[0], atr[1]} : CK_VERSION{};
}

CK_RV CTokenInterface_PKCS15::getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers) {
    return TOK_RESULT(m_room.getKeyContainers(containers));
}

CK_RV CTokenInterface_PKCS15::GetMechanismList(std::vector<CK_MECHANISM_TYPE>& list) {
    // The list is added to, not replaced. MD5 can be offered although the card doesn't put its
    // header there, because CTokCrypto_PKCS15 does so.
    list.insert(list.end(),
                {CKM_RSA_PKCS, CKM_RSA_PKCS_KEY_PAIR_GEN, CKM_MD5_RSA_PKCS, CKM_SHA1_RSA_PKCS});
    CK_VERSION version{};
    getFirmware(version);
    if (IsAbove3(version))
        list.push_back(CKM_SHA256_RSA_PKCS);
    return CKR_OK;
}

CK_RV CTokenInterface_PKCS15::UpdateLabel(const unsigned char (&label)[32]) {
    AnnounceChange();
    CEFInfo file = m_directory.FileOf(kTokenInfoFile);
    ByteVector content;
    OwnedTokenInfo info;
    CK_RV rv = ReadCIAInfo(file, content, info);
    if (rv != CKR_OK)
        return rv;
    if (SizeOfElement(content) == 0)
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    std::string text(label, label + sizeof label);
    // Programs pad labels with spaces up to 32 characters. For a label of spaces alone
    // find_last_not_of gives npos, which becomes 0 after adding 1, and the text ends up empty.
    text.erase(text.find_last_not_of(' ') + 1);
    // The steps are worked out completely before the first write, so a label that doesn't fit
    // leaves the file as it was.
    const auto steps = StepsToLabel(content, text, CardFiles::kLongestWrite);
    if (!steps)
        return TOK_RESULT(CKR_DEVICE_MEMORY);
    // After a write that failed, the remaining steps are skipped and its error is returned.
    for (const InfoStep& step : *steps) {
        if (rv == CKR_OK)
            rv = m_files.UpdateEFPart(file, step.offset, step.bytes);
    }
    return TOK_RESULT(rv);
}

// ---- Objects ----

CK_RV CTokenInterface_PKCS15::FindObject(CK_OBJECT_HANDLE& handle,
                                         const CK_OBJECT_CLASS* objectClass,
                                         const CK_BBOOL* isPrivate) {
    return m_directory.FindObject(handle, objectClass, isPrivate);
}

CTokObject* CTokenInterface_PKCS15::GetObjectFromHandle(CK_OBJECT_HANDLE handle) {
    return m_directory.GetObjectFromHandle(handle);
}

CK_RV CTokenInterface_PKCS15::RetrieveObjectAttributes(CTokObject& object,
                                                       AttributeList& attributes) {
    for (const CK_ATTRIBUTE_TYPE type : static_cast<CTokObject_PKCS15&>(object).Types()) {
        ByteVector value;
        const CK_RV rv = object.GetAttributeValue(type, value);
        // An attribute that the object doesn't have is left out. One that it has but can't give is
        // listed with CK_UNAVAILABLE_INFORMATION as its length, and the call still returns CKR_OK.
        if (rv != CKR_ATTRIBUTE_TYPE_INVALID)
            attributes.emplace_back(type, value);
        // back() is the attribute added just above. This condition must not become wider than the
        // one there, or an earlier attribute would be marked.
        if (rv != CKR_OK && rv != CKR_ATTRIBUTE_TYPE_INVALID)
            attributes.back().setLength(CK_UNAVAILABLE_INFORMATION);
    }
    if (object.getObjectClass() == CKO_PRIVATE_KEY)
        static_cast<CObjKeys_PKCS15&>(object).LearnPair();
    return CKR_OK;
}

template <typename Change>
CK_RV CTokenInterface_PKCS15::ChangeObjects(Change change) {
    m_room.DumpUnusedSpaces();
    // The result is that of the change alone. The second dump also follows a change that returned
    // an error.
    const CK_RV rv = change();
    m_room.DumpUnusedSpaces();
    return rv;
}

CK_RV CTokenInterface_PKCS15::CreateObject(const AttributeList& attributes, CTokObject*& object,
                                           std::list<CTokObject*>& moved) {
    return ChangeObjects([&] { return m_writer.CreateObject(attributes, object, moved); });
}

CK_RV CTokenInterface_PKCS15::UpdateObject(CTokObject& object, const AttributeList& attributes,
                                           std::list<CTokObject*>& moved) {
    return ChangeObjects([&] {
        return m_writer.UpdateObject(static_cast<CTokObject_PKCS15&>(object), attributes, moved);
    });
}

CK_RV CTokenInterface_PKCS15::DeleteObjectFromHandle(CK_OBJECT_HANDLE handle,
                                                     std::list<CTokObject*>& moved) {
    TOK_TRACE("DeleteObjectFromHandle: hObject: 0x%08lX", handle);
    CTokObject_PKCS15* const object = m_directory.GetObjectFromHandle(handle);
    // An unknown handle ends here, before the writer has done anything.
    if (object == nullptr)
        return TOK_RESULT(CKR_OBJECT_HANDLE_INVALID);
    return ChangeObjects([&] { return m_writer.DeleteObjectOnCard(*object, moved); });
}

CK_RV CTokenInterface_PKCS15::DestroyAllObjects() {
    AnnounceChange();
    return m_writer.DestroyAllObjects();
}

bool CTokenInterface_PKCS15::TakeCardChange() {
    if (getSCU() == nullptr)
        return false;
    // Stores the new edition and compares it with the old one. 0 stands for nothing known yet:
    // going from 0 to 5 is no change, from 5 to 6 is one, and asking again at 6 is none.
    const std::uint64_t before = std::exchange(m_edition, getSCU()->GetEdition());
    return before != 0 && before != m_edition;
}

void CTokenInterface_PKCS15::AnnounceChange() {
    m_files.Card().AnnounceChange();
}

void CTokenInterface_PKCS15::EndChange() {
    m_files.Card().EndChange();
}

void CTokenInterface_PKCS15::ClearLocalCache() {
    // Makes the next TakeCardChange take the card's edition as its starting point and not as a
    // change.
    m_edition = 0;
    m_directory.Forget();
    m_room.Forget();
    m_writer.ForgetPair();
    Logout();
}

void CTokenInterface_PKCS15::SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) {
    m_directory.SynchroniseLocalCache(entries);
    // The free space was worked out from the state before these entries, so it must be found anew.
    m_room.Forget();
}

bool CTokenInterface_PKCS15::FindChanged(const ByteVector& file, SObjRefEntry& entry) {
    return m_directory.FindChanged(file, entry);
}

bool CTokenInterface_PKCS15::IsReplaced(CK_OBJECT_HANDLE handle) {
    return m_directory.IsReplaced(handle);
}

// ---- PINs ----

bool CTokenInterface_PKCS15::GetSecurePinInfo(CK_SECURE_PIN_INFO& info) {
    if (IsAuthPathProtected(0, false))
        return m_pins.GetSecurePinInfo(info, getIsLoginRequired());
    // Asked once and then remembered. Closing the session, a change of card, and locking or
    // unblocking the fingers make the next call ask again.
    if (!m_usesFingers)
        m_usesFingers = UseBiometric();
    info = {};
    info.finger = *m_usesFingers;
    return TOK_ANSWER(true);
}

CK_RV CTokenInterface_PKCS15::VerifyPin(const ByteVectorBase& pin, unsigned char pinRef,
                                        CK_ULONG& triesLeft) {
    return m_pins.VerifyPin(pin, pinRef, triesLeft);
}

CK_RV CTokenInterface_PKCS15::ChangePin(const ByteVectorBase& oldPin, const ByteVectorBase& newPin,
                                        unsigned char pinRef, CK_ULONG& triesLeft) {
    return m_pins.ChangePin(oldPin, newPin, pinRef, triesLeft);
}

CK_RV CTokenInterface_PKCS15::UnblockPin(const ByteVectorBase& unblockingPin,
                                         const ByteVectorBase& newPin, unsigned char pinRef,
                                         CK_ULONG& triesLeft) {
    return m_pins.UnblockPin(unblockingPin, newPin, pinRef, triesLeft);
}

CK_RV CTokenInterface_PKCS15::GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) {
    return m_pins.GetPinTryLeft(pinRef, triesLeft);
}

void CTokenInterface_PKCS15::GetPINsInfo(SPin& user, SPin& so) {
    user = m_pins.User();
    so = m_pins.So();
}

CK_RV CTokenInterface_PKCS15::SetFirstPinFlag(unsigned char isInitialized) {
    // Exactly 1 counts as initialized; any other number counts as not.
    return m_pins.SetFirstPinFlag(isInitialized == 1);
}

CK_RV CTokenInterface_PKCS15::GetFirstPinFlag(unsigned char& mustBeChanged) {
    return m_pins.GetFirstPinFlag(mustBeChanged);
}

bool CTokenInterface_PKCS15::CanSetFirstPinFlag() {
    return m_pins.CanSetFirstPinFlag();
}

// ---- Fingers ----

CK_RV CTokenInterface_PKCS15::VerifyBioLib(const ByteVectorBase& sample, unsigned char finger,
                                           CK_ULONG& triesLeft) {
    const CTokTransaction transaction(*this);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    const CK_RV rv = MatchOnCard(*getSCU()).VerifyBioLib(sample, finger, triesLeft);
    // Locked fingers may change whether fingers can be used, so GetSecurePinInfo has to find out
    // again.
    if (rv == CKR_PIN_LOCKED)
        m_usesFingers.reset();
    return rv;
}

CK_RV CTokenInterface_PKCS15::Unblock_Fingerprints(const ByteVectorBase& code) {
    const CTokTransaction transaction(*this);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    const CK_RV rv = MatchOnCard(*getSCU()).Unblock_Fingerprints(code);
    // After a successful unblocking fingers may be usable again, so the remembered answer is
    // dropped here, too.
    if (rv == CKR_OK)
        m_usesFingers.reset();
    return rv;
}

// A card whose user has a PIN of its application alone knows no fingers.
int CTokenInterface_PKCS15::GetBioData(std::vector<FINGER_DATA>& fingers) {
    constexpr unsigned char kLocalPin = 0x80;
    const CTokTransaction transaction(*this);
    // A reference such as 0x81 has the bit set and yields 0 without a question to the card. A
    // failed transaction also gives 0, so callers can't tell it from a card without fingers.
    if ((GetPinID(CKU_USER) & kLocalPin) != 0 || !transaction)
        return 0;
    return MatchOnCard(*getSCU()).GetBioData(fingers);
}

void CTokenInterface_PKCS15::GetBioUnits(std::vector<std::shared_ptr<BioUnit>>& units) {
    // The units are listed once and kept until the session is closed or the card is forgotten. One
    // plugged in meanwhile shows up after that.
    if (!m_bioUnits)
        m_bioUnits = BioLib::enumBioUnits();
    units = *m_bioUnits;
}

unsigned char CTokenInterface_PKCS15::GetBioFingerReference(int finger) {
    return MatchOnCard::GetBioFingerReference(finger);
}

void CTokenInterface_PKCS15::GetBITInfo(int& first, int& second) {
    // Set before the transaction, so that callers get usable numbers even when the card can't be
    // reached.
    first = 1;
    second = 10000;
    const CTokTransaction transaction(*this);
    if (transaction)
        MatchOnCard(*getSCU()).GetBITInfo(first, second);
}

// ---- Files ----

CK_RV CTokenInterface_PKCS15::SelectFile(const ByteVector& path, const ByteVector& aid,
                                         ByteVector& answer) {
    if (getSCU() == nullptr)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    ResponseApdu response;
    const ByteVector file = CEFInfo(path).getShortPath();
    // A path goes before an applet's name. With neither, the master file 3F00 is selected, which
    // is the root of a card's files.
    if (!file.empty()) {
        getSCU()->SelectFileByPathFromRootReplyFCI(file, response);
    } else if (!aid.empty()) {
        const OtherApplet other(*getSCU());
        getSCU()->SelectFile(SCU::SelectByName, SCU::ReturnFCI, aid, response);
    } else {
        getSCU()->SelectFile(SCU::SelectByIdentifier, SCU::ReturnFCI, ByteVector("3F00"), response);
    }
    if (response.IsSuccess()) {
        answer = response.GetData();
        return CKR_OK;
    }
    TOK_ERROR("SCU::SelectFile() failed.", response.GetSw());
    // On failure the caller gets the raw bytes of the reply in place of the file's description, so
    // the result must be checked before `answer` is used.
    answer = response.GetBytes();
    return TOK_RESULT(CKR_FUNCTION_FAILED);
}

CK_RV CTokenInterface_PKCS15::ReadFullEF(const ByteVector& path, ByteVector& content) {
    CEFInfo file(path);
    return m_files.ReadFullEF(file, content);
}

CK_RV CTokenInterface_PKCS15::ReadDescriptions(const ByteVector& path, ByteVector& content) {
    CEFInfo file(path);
    const CK_RV rv = m_files.ReadEntries(file, content);
    // Unlike ReadFullEF, this reduces what was read to the entries that count at present. After a
    // failure the content isn't interpreted.
    if (rv == CKR_OK)
        content = EntryFile(content).CurrentContent();
    return rv;
}
