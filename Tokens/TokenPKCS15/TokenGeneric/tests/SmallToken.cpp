/*
 * Turns the module's requests into card commands sent through getSCU(), and the status words that
 * come back into PKCS#11 return codes. NewTokFactory at the end gives the module a factory that
 * makes such tokens. Objects are records in one card file: ReadObjects parses them into m_objects,
 * and creating, updating or deleting an object writes the file first and changes the list only
 * once the card has accepted. Card insertion opens the session and then selects the application;
 * removal and closing drop the list, so that the next lookup reads the card again. PIN commands
 * get their tries left from Answer, and the first-PIN flag is kept both on the card and in the
 * module's PIN cache.
 */
#include "SmallToken.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/ModuleSettings.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace test {

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr char kObjects[] = "50154404";
constexpr char kFirstPin[] = "50154405";
// Room for 16 records of 32 bytes. ReadFullEF reads this much of whichever file it is given.
constexpr int kFileLength = 512;
// The most that one read or update command carries: the object file takes four of them.
constexpr int kBlockLength = 128;
constexpr unsigned char kUserPin = 0x81;
constexpr unsigned char kSoPin = 0x82;
// In bytes, for keys of 2048 bits. A signature is as long.
constexpr int kModulusLength = 256;
constexpr int kLabel = 4; // where it begins in a record

// Status 63C2 means a wrong PIN with 2 tries left, and 6983 means a blocked one with 0. Success
// and unrelated errors say nothing of the tries, so triesLeft is kUnknownTries for them.
CK_RV Answer(const ResponseApdu& response, CK_ULONG& triesLeft) {
    const int status = response.GetSw();
    triesLeft = kUnknownTries;
    if (status == 0x9000)
        return CKR_OK;
    // The mask drops the last digit, which holds the count: 63C2 becomes 63C0 and passes.
    if ((status & 0xFFF0) != 0x63C0 && status != 0x6983)
        return CKR_DEVICE_ERROR;
    // 63C0 also gives 0, so a PIN whose last try has just failed is reported as locked, not as
    // incorrect.
    triesLeft = status == 0x6983 ? 0 : status & 0xF;
    return triesLeft == 0 ? CKR_PIN_LOCKED : CKR_PIN_INCORRECT;
}

// The first CKA_LABEL counts, even when its value is empty; the fallback is only for a list
// without one.
ByteVector LabelOf(const AttributeList& attributes, const ByteVectorBase& otherwise) {
    for (const CObjAttribute& attribute : attributes) {
        if (attribute.getType() == CKA_LABEL)
            return attribute.getValue();
    }
    return otherwise;
}

// Cutting the record to its 4 header bytes removes the old label before the new one is appended.
// The last resize pads with zeros or cuts: "note" gives 4 + 4 bytes and 24 zeros, while a label of
// more than 28 bytes loses its end.
ByteVector Labelled(ByteVector record, const ByteVectorBase& label) {
    record.resize(kLabel, 0);
    record.AppendAtByteVector(label);
    record.resize(SmallObject::kLength, 0);
    return record;
}

} // namespace

// ---- Objects ----

SmallObject::SmallObject(const ByteVectorBase& record, int offset) {
    // The offset is the record's place in the file. UpdateObject and DeleteObjectFromHandle write
    // there, so it must follow when records move.
    setObjectClass(record[1]);
    setIsPrivate(record[2] != 0);
    setCurrentFileRef({ByteVector(kObjects), offset, kLength});
    setRecord(record);
}

// The checksum is computed anew with each change of the record, so that it belongs to the current
// bytes. Class, privacy and place stay as the constructor or a later setter left them.
void SmallObject::setRecord(const ByteVectorBase& record) {
    m_record = record;
    computeObjectChecksum(m_record);
}

CK_RV SmallObject::GetAttributeValue(CK_ATTRIBUTE_TYPE type, ByteVector& value) {
    CObjAttribute number;
    switch (type) {
    case CKA_CLASS:
        number.copyIntegerValue(getObjectClass(), sizeof(CK_OBJECT_CLASS));
        value = number.getValue();
        return CKR_OK;
    case CKA_KEY_TYPE:
        number.copyIntegerValue(CKK_RSA, sizeof(CK_KEY_TYPE));
        value = number.getValue();
        return CKR_OK;
    case CKA_TOKEN:
    case CKA_PRIVATE:
    case CKA_SIGN:
    case CKA_DECRYPT:
        // One byte, 0 or 1: for CKA_TOKEN, CKA_SIGN and CKA_DECRYPT the first comparison is true
        // and gives 1, for CKA_PRIVATE the object's own flag decides.
        value = ByteVector(static_cast<unsigned char>(type != CKA_PRIVATE || getIsPrivate()), 1);
        return CKR_OK;
    case CKA_LABEL: {
        // A label of the full 28 bytes has no zero behind it, hence the bounded length.
        const auto* text = reinterpret_cast<const char*>(m_record.begin() + kLabel);
        value.SetByteBuffer(text, static_cast<long>(strnlen(text, kLength - kLabel)));
        return CKR_OK;
    }
    case CKA_MODULUS: // only its length is used
        value = ByteVector(static_cast<unsigned char>(0xFF), kModulusLength);
        return CKR_OK;
    default:
        return CKR_ATTRIBUTE_TYPE_INVALID;
    }
}

// Lists the card's records once, until the flag is reset. Only a complete read sets the flag, so a
// failed one is tried again at the next lookup. Blocks that came before a failure are still
// parsed.
CK_RV SmallToken::ReadObjects() {
    if (m_areObjectsRead)
        return CKR_OK;
    ByteVector file;
    const CK_RV rv = ReadFullEF(ByteVector(kObjects), file);
    m_areObjectsRead = rv == CKR_OK;
    // The first record that does not begin with 30 ends the list, so records must stand without
    // gaps. Three records are taken at 0, 32 and 64, and the loop stops at 96.
    for (int offset = 0; offset + SmallObject::kLength <= file.size() && file[offset] == 0x30;
         offset += SmallObject::kLength) {
        const ByteVectorBase record(file.begin() + offset, SmallObject::kLength);
        auto object = std::make_unique<SmallObject>(record, offset);
        // The manager may return the handle of an object that is listed already. That object then
        // gets the new bytes in place, so pointers to it stay valid and it is not listed twice.
        // Objects with handle 0 are not listed.
        const CK_OBJECT_HANDLE handle =
            CTokFactory::getInstance().getTokObjectManager().getFreeHandle(*this, *object);
        object->setObjectHandle(handle);
        const auto known = Find(handle);
        if (known != m_objects.end())
            (*known)->setRecord(record);
        else if (handle != 0)
            m_objects.push_back(std::move(object));
    }
    return rv;
}

SmallToken::ObjectList::iterator SmallToken::Find(CK_OBJECT_HANDLE handle) {
    return std::find_if(m_objects.begin(), m_objects.end(),
                        [&](const auto& object) { return object->getObjectHandle() == handle; });
}

// Gives one object per call and marks it as returned, so repeated calls walk through the list. A
// null filter matches all objects, and private ones are passed over unless the user is logged in.
// When none is left the handle is 0, and only then does an error from reading reach the caller.
CK_RV SmallToken::FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                             const CK_BBOOL* isPrivate) {
    const CK_RV rv = ReadObjects();
    handle = 0;
    for (const auto& object : m_objects) {
        if (object->getHasBeenReturned() ||
            (objectClass != nullptr && *objectClass != object->getObjectClass()) ||
            (isPrivate != nullptr && (*isPrivate != 0) != object->getIsPrivate()) ||
            (object->getIsPrivate() && !getIsLoggedElement(CKU_USER)))
            continue;
        object->setHasBeenReturned(true);
        handle = object->getObjectHandle();
        return CKR_OK;
    }
    return rv;
}

// The pointer belongs to m_objects and dies when the object is erased or the cache is cleared. A
// failed read is ignored here: objects listed before are still found.
CTokObject* SmallToken::GetObjectFromHandle(CK_OBJECT_HANDLE handle) {
    ReadObjects();
    const auto found = Find(handle);
    return found != m_objects.end() ? found->get() : nullptr;
}

// Appends to the list, leaving out types for which the object has no value.
CK_RV SmallToken::RetrieveObjectAttributes(CTokObject& object, AttributeList& attributes) {
    for (const CK_ATTRIBUTE_TYPE type : {CKA_CLASS, CKA_TOKEN, CKA_PRIVATE, CKA_LABEL, CKA_KEY_TYPE,
                                         CKA_SIGN, CKA_DECRYPT, CKA_MODULUS}) {
        ByteVector value;
        if (object.GetAttributeValue(type, value) == CKR_OK)
            attributes.emplace_back(type, value);
    }
    return CKR_OK;
}

// The status of the last command steers the loop: a failed selection writes nothing, and a failed
// block stops the rest, with the blocks before it already on the card. 480 bytes go out as three
// blocks of 128 and one of 96.
CK_RV SmallToken::Write(int offset, const ByteVectorBase& data) {
    ResponseApdu response;
    getSCU()->SelectFileByPathFromRoot(ByteVector(kObjects), response);
    for (int done = 0; done < data.size() && response.GetSw() == 0x9000; done += kBlockLength) {
        const int length = std::min(kBlockLength, data.size() - done);
        getSCU()->UpdateBinary(static_cast<unsigned short>(offset + done),
                               ByteVector(data.begin() + done, length, 0), response);
    }
    return response.GetSw() == 0x9000 ? CKR_OK : CKR_DEVICE_ERROR;
}

CK_RV SmallToken::CreateObject(const AttributeList& attributes, CTokObject*& object,
                               std::list<CTokObject*>&) {
    ByteVector file;
    CK_RV rv = ReadFullEF(ByteVector(kObjects), file);
    int offset = 0;
    // Finds the first free place: 96 behind three records. With 16 records the offset reaches the
    // file's end, 512, and the card counts as full.
    while (offset < file.size() && file[offset] == 0x30)
        offset += SmallObject::kLength;
    if (rv != CKR_OK || offset == file.size())
        return rv != CKR_OK ? rv : CKR_DEVICE_MEMORY;
    // Header for a public object of class 0, with key reference 0, which no attribute changes.
    // Class and privacy come from the first byte of their values; on a little-endian machine that
    // is the low byte, so class 3 is stored as 03.
    ByteVector record("30000000", 0);
    for (const CObjAttribute& attribute : attributes) {
        if (attribute.getType() == CKA_CLASS)
            record[1] = attribute.getValue()[0];
        if (attribute.getType() == CKA_PRIVATE)
            record[2] = attribute.getValue()[0];
    }
    record = Labelled(record, LabelOf(attributes, {}));
    rv = Write(offset, record);
    // The list owns the new object; the caller gets a plain pointer to it.
    if (rv == CKR_OK)
        object = m_objects.emplace_back(std::make_unique<SmallObject>(record, offset)).get();
    return rv;
}

// Only the label can change: other attributes are ignored, and class, privacy and key reference
// are kept from the old header. Without a new label the old label's bytes are written back.
CK_RV SmallToken::UpdateObject(CTokObject& object, const AttributeList& attributes,
                               std::list<CTokObject*>&) {
    auto& small = static_cast<SmallObject&>(object);
    const ByteVector record =
        Labelled(small.record(), LabelOf(attributes, ByteVectorBase(kLabel, small.record())));
    const CK_RV rv = Write(object.getCurrentFileRef().offset, record);
    if (rv == CKR_OK)
        small.setRecord(record);
    return rv;
}

// Those behind it move up.
CK_RV SmallToken::DeleteObjectFromHandle(CK_OBJECT_HANDLE handle, std::list<CTokObject*>& moved) {
    // The handle must be that of a listed object. The offset is copied now because erasing the
    // object ends the iterator's life.
    const auto deleted = Find(handle);
    const int offset = (*deleted)->getCurrentFileRef().offset;
    ByteVector file;
    CK_RV rv = ReadFullEF(ByteVector(kObjects), file);
    if (rv != CKR_OK)
        return rv;
    // Everything behind the record, plus one record of zeros to clear the place freed at the end.
    // Deleting at 32 in a file of 512 takes the 448 bytes from 64 on, adds 32 zeros and writes 480
    // bytes at 32, exactly to the end.
    ByteVector rest(ByteVectorBase(offset + SmallObject::kLength, file));
    rest.resize(rest.size() + SmallObject::kLength, 0);
    rv = Write(offset, rest);
    if (rv != CKR_OK)
        return rv;
    m_objects.erase(deleted);
    // Objects in front keep their place. Those behind must follow the file, from 64 to 32 for
    // example, or later updates would hit the wrong record; they are reported in moved.
    for (const auto& object : m_objects) {
        SFileReference place = object->getCurrentFileRef();
        if (place.offset < offset)
            continue;
        place.offset -= SmallObject::kLength;
        object->setCurrentFileRef(place);
        moved.push_back(object.get());
    }
    return CKR_OK;
}

// With zeros everywhere no record begins with 30, so the next read finds none. m_objects itself is
// not touched here.
CK_RV SmallToken::DestroyAllObjects() {
    return Write(0, ByteVector::Zeros(kFileLength));
}

// Destroys the objects, so pointers from GetObjectFromHandle are invalid afterwards. The login
// ends as well.
void SmallToken::ClearLocalCache() {
    m_objects.clear();
    m_areObjectsRead = false;
    Logout();
}

// Drops objects that the entries no longer name and updates the others from their entry. Resetting
// the flag makes the next lookup read the card, which brings in objects not listed yet.
void SmallToken::SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) {
    for (auto next = m_objects.begin(); next != m_objects.end();) {
        // The iterator moves on before a possible erase, which invalidates only the erased
        // element's iterator.
        const auto object = next++;
        const auto entry =
            std::find_if(entries.begin(), entries.end(), [&](const SObjRefEntry& each) {
                return each.handle == (*object)->getObjectHandle();
            });
        if (entry == entries.end())
            m_objects.erase(object);
        else
            ::UpdateObject(*entry, **object);
    }
    m_areObjectsRead = false;
}

// ---- The session ----

bool SmallToken::OpenSession(CTokInterface* sharedWith) try {
    // A second call keeps the connection. Otherwise the token takes over that of sharedWith, or
    // opens its own to the reader.
    if (m_isOpen)
        return true;
    if (sharedWith != nullptr)
        setSCU(*sharedWith);
    else
        getSCU()->Open(getStatus().strReader, 0, 0, 0, true, false);
    m_isOpen = getSCU()->IsOpen(false);
    return m_isOpen;
} catch (const SCU::SCardCommException&) {
    // Handlers are tried in order, so this one stands first: communication errors reach the
    // caller, while other framework exceptions just mean that no session was opened.
    throw;
} catch (const VC::CardFrameworkException&) {
    return false;
}

bool SmallToken::CloseSession() {
    ClearLocalCache();
    // Another token may still use the connection of a shared card, so it is closed only when
    // nobody else does.
    if (getSCU() != nullptr && !CTokFactory::getInstance().IsCardShared(*this))
        getSCU()->Close();
    m_isOpen = false;
    return true;
}

CK_RV SmallToken::RestoreSession() {
    return CKR_OK;
}

// The tracker answers first, and the card itself is asked only when the tracker demands it. An
// exception marks the connection as broken.
bool SmallToken::IsCardConnectionValid() {
    CTokInterface::PCSCStatus status;
    bool mustCheck = false;
    try {
        g_cardTracker->GetReaderState(getStatus().strReader, status, mustCheck);
        if (mustCheck)
            getSCU()->GetCardStatus(status);
        return status.dwState != SCARD_ABSENT;
    } catch (const VC::CardFrameworkException&) {
        CTokFactory::getInstance().SetCardConnectionBroken(*this);
        return false;
    }
}

bool SmallToken::ProcessCardInsertEvent(CTokInterface* sharedWith) {
    ++m_events;
    // The connection object is replaced before OpenSession, which works on it. Without a known
    // applet only the session is opened.
    renewSCU();
    if (OpenSession(sharedWith) && !getApplet().empty())
        InitializeApplication();
    return true;
}

bool SmallToken::ProcessCardRemoveEvent() {
    ++m_events;
    ClearLocalCache();
    setIsApplicationInitialized(false);
    releaseSCU();
    // Tells whether a session was open, and marks it closed in the same step.
    return std::exchange(m_isOpen, false);
}

void SmallToken::GetSupportedApplets(std::list<SCU::AID>& applets) {
    getSCU()->GetSupportedAIDList(applets);
}

int SmallToken::Setting(const char* key, int otherwise) {
    const VC::ConfigHandle settings(SYS_ConfigOpen(kModuleSettings));
    return VC::ConfigInt(settings.get(), key, otherwise);
}

// Each application is named by the applet's AID plus its number: with "Applications" at 2 the
// names end in 01 and 02. GetSlotInfo reads that last byte again.
CK_RV SmallToken::GetSupportedApplications(const SCU::AID& applet, ApplicationList& list) {
    const int count = Setting("Applications", 1);
    for (int i = 1; i <= count; ++i) {
        list.push_back(std::make_unique<CApplicationInfo>());
        list.back()->aid = applet;
        list.back()->aid.Append(static_cast<unsigned char>(i));
    }
    return CKR_OK;
}

CK_RV SmallToken::InitializeApplication() {
    ResponseApdu response;
    getSCU()->SelectApplet(getApplet(), response);
    const bool isSelected = response.GetSw() == 0x9000;
    setIsApplicationInitialized(isSelected);
    if (!isSelected)
        return CKR_DEVICE_ERROR;
    // The file holds 00 once the user has a PIN of his own, so equality with 00 is what the cache
    // gets as "initialized". Any other content is noted as not initialized.
    getSCU()->SelectFileByPathFromRoot(ByteVector(kFirstPin), response);
    getSCU()->ReadBinary(0, 1, response);
    return NoteFirstPin(response.GetData() == ByteVector("00"));
}

// ---- What it says of itself ----

CK_RV SmallToken::GetSlotInfo(CK_SLOT_INFO& info, std::string& applicationName) {
    const std::string& reader = getStatus().strReader;
    // The field is padded with blanks and has no closing zero; a longer reader name is cut.
    std::fill(std::begin(info.slotDescription), std::end(info.slotDescription), ' ');
    std::copy_n(reader.begin(), std::min(reader.size(), sizeof info.slotDescription),
                info.slotDescription);
    info.flags = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | (m_isOpen ? CKF_TOKEN_PRESENT : 0);
    // An AID that ends in 02 gives "App 2". With a single application the name stays empty.
    applicationName = Setting("Applications", 1) > 1 && !getAID().empty()
                          ? "App " + std::to_string(getAID()[getAID().size() - 1])
                          : "";
    return CKR_OK;
}

std::string SmallToken::getSerialNumber() {
    std::string number = getSCU()->GetCardSerialNumber().ToString();
    number.erase(std::remove(number.begin(), number.end(), ' '), number.end());
    return number;
}

// The same limits as the PIN dialog gets in VerifyPin.
void SmallToken::getPinRange(CK_ULONG& min, CK_ULONG& max) {
    min = 4;
    max = 8;
}

CK_RV SmallToken::getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers) {
    // Forty equal containers, of which only the last gets another key code.
    containers.assign(40, CK_KEY_EXT_INFO{2048, 1, 1, 1, 1, {}});
    containers.back().bKeyCode = CK_KEY_EXT_INFO::RsaConsent;
    return CKR_OK;
}

CK_RV SmallToken::GetMechanismList(std::vector<CK_MECHANISM_TYPE>& list) {
    list = {CKM_RSA_PKCS, CKM_SHA256_RSA_PKCS};
    return CKR_OK;
}

// Accepts a new label without storing it: getLabel returns a fixed text.
CK_RV SmallToken::UpdateLabel(const unsigned char (&)[32]) {
    return CKR_OK;
}

// ---- PINs ----

CK_RV SmallToken::VerifyPin(const ByteVectorBase& pin, unsigned char pinRef, CK_ULONG& triesLeft) {
    // An empty PIN asks the user and then calls this method again with what he typed. The pause
    // spans the dialog and must end well before the PIN goes to the card; otherwise the card
    // counts as removed. In both early exits triesLeft is left as it was.
    if (pin.empty()) {
        char entered[74] = {};
        CTokPause pause(*this);
        if (SoftPinEntryForUnix(L"", L"", L"", L"", entered, 4, 8, "") != 1)
            return CKR_FUNCTION_CANCELED;
        if (!pause.End())
            return CKR_DEVICE_REMOVED;
        ByteVector typed;
        typed.SetByteBuffer(entered, static_cast<long>(std::strlen(entered)));
        return VerifyPin(typed, pinRef, triesLeft);
    }
    ResponseApdu response;
    getSCU()->Verify(pinRef, pin, response);
    return Answer(response, triesLeft);
}

CK_RV SmallToken::ChangePin(const ByteVectorBase& oldPin, const ByteVectorBase& newPin,
                            unsigned char pinRef, CK_ULONG& triesLeft) {
    ResponseApdu response;
    // Decided before a command goes out, so it costs no try, and triesLeft stays unset.
    if (newPin.empty())
        return CKR_FUNCTION_CANCELED;
    getSCU()->ChangeReferenceData(pinRef, oldPin, newPin, response);
    const CK_RV rv = Answer(response, triesLeft);
    // A user who has changed his PIN need not do so again, so the flag is written too. The result
    // is then that of writing the flag; the SO's PIN leaves it alone.
    return rv == CKR_OK && pinRef == kUserPin ? SetFirstPinFlag(1) : rv;
}

CK_RV SmallToken::UnblockPin(const ByteVectorBase& unblockingPin, const ByteVectorBase& newPin,
                             unsigned char pinRef, CK_ULONG& triesLeft) {
    ResponseApdu response;
    getSCU()->ResetRetryCounter(SCU::Iso7816_8::CodeAndNewValue, pinRef, unblockingPin, newPin,
                                response);
    const CK_RV rv = Answer(response, triesLeft);
    return rv == CKR_OK ? SetFirstPinFlag(1) : rv;
}

CK_RV SmallToken::GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) {
    ResponseApdu response;
    // A Verify without data asks for the state and uses up no try: 63C3 gives 3. When the card
    // answers 9000, the number is kUnknownTries. The return value tells nothing of the card's
    // answer.
    getSCU()->Verify(pinRef, ByteVector(), response);
    Answer(response, triesLeft);
    return CKR_OK;
}

unsigned char SmallToken::GetPinID(CK_USER_TYPE user) {
    return user == CKU_SO ? kSoPin : user == CKU_USER ? kUserPin : 0xFF;
}

void SmallToken::GetPINsInfo(SPin& user, SPin& so) {
    user.reference = kUserPin;
    so.reference = kSoPin;
    user.storedLength = so.storedLength = 8;
}

// The file has the opposite sense of the argument: 1 is written as 00, other values as 01. The
// cache follows only after the card has accepted, so the two do not drift apart on a failure.
CK_RV SmallToken::SetFirstPinFlag(unsigned char isInitialized) {
    ResponseApdu response;
    getSCU()->SelectFileByPathFromRoot(ByteVector(kFirstPin), response);
    getSCU()->UpdateBinary(0, ByteVector(isInitialized == 1 ? "00" : "01"), response);
    return response.GetSw() == 0x9000 ? NoteFirstPin(isInitialized == 1) : CKR_DEVICE_ERROR;
}

CK_RV SmallToken::NoteFirstPin(bool isInitialized) {
    return CTokFactory::getInstance().getTokAdmin().pinCache().StoreInitialized(
        identity(), kUserPin, isInitialized);
}

// Answers from the cache, which InitializeApplication fills, without asking the card. With no
// entry the PIN need not be changed.
CK_RV SmallToken::GetFirstPinFlag(unsigned char& mustBeChanged) {
    const auto known =
        CTokFactory::getInstance().getTokAdmin().pinCache().Get(identity(), kUserPin);
    mustBeChanged = known && known->isInitialized == false;
    return CKR_OK;
}

CK_RV SmallToken::VerifyBioLib(const ByteVectorBase&, unsigned char, CK_ULONG&) {
    return CKR_FUNCTION_NOT_SUPPORTED;
}

CK_RV SmallToken::Unblock_Fingerprints(const ByteVectorBase&) {
    return CKR_FUNCTION_NOT_SUPPORTED;
}

int SmallToken::GetBioData(std::vector<FINGER_DATA>& fingers) {
    if (Setting("Fingers", 0) == 0)
        return 0;
    // The index is the finger. The return value counts the three fingers that are set here, not
    // the ten entries.
    fingers.resize(10);
    fingers[0].status = fingers[4].status = FINGER_DATA::Usable;
    fingers[3].status = FINGER_DATA::Blocked;
    return 3;
}

// ---- Keys and files ----

CK_RV SmallToken::Sign(CTokObject& key, const SOperation& operation, const ByteVectorBase& data,
                       CK_BYTE* signature, CK_ULONG* length) {
    // A query for the length, or a buffer that is too short, is settled with zeros of the
    // signature's length. It stands before the login check, so it needs neither a login nor the
    // card.
    if (signature == nullptr || *length < kModulusLength)
        return Give(ByteVector::Zeros(kModulusLength), signature, length);
    if (!getIsLoggedElement(CKU_USER))
        return CKR_USER_NOT_LOGGED_IN;
    ResponseApdu response;
    const unsigned char reference = static_cast<SmallObject&>(key).keyReference();
    // Key selection, hash and signature are kept together because a repeat must begin with the
    // selection. Only the status of the last command is looked at afterwards.
    const auto sign = [&] {
        getSCU()->MSE_SetDigitalSignatureTemplate(static_cast<unsigned short>(operation.algorithm),
                                                  reference, response);
        getSCU()->PSO_Hash_(data, response);
        getSCU()->PSO_ComputeDigitalSignature_(response);
    };
    sign();
    // 6982 means that the card wants the PIN again although the module holds the user as logged
    // in. After a new login the whole sequence runs once more, and a second refusal is a device
    // error.
    if (response.GetSw() == 0x6982) {
        if (CTokFactory::getInstance().getTokAdmin().relog(*this) != CKR_OK)
            return CKR_USER_NOT_LOGGED_IN;
        sign();
    }
    return response.GetSw() == 0x9000 ? Give(response.GetData(), signature, length)
                                      : CKR_DEVICE_ERROR;
}

CK_RV SmallToken::Decrypt(CTokObject& key, const SOperation& operation, const ByteVectorBase& data,
                          CK_BYTE* plaintext, CK_ULONG* length) {
    // The plaintext's length is known only from the card's answer, so a query for the length
    // deciphers as well.
    ResponseApdu response;
    const unsigned char reference = static_cast<SmallObject&>(key).keyReference();
    getSCU()->MSE_SetConfidentialityTemplate(static_cast<unsigned short>(operation.algorithm),
                                             reference, response);
    getSCU()->PSO_Decipher(data, response);
    return response.GetSw() == 0x9000 ? Give(response.GetData(), plaintext, length)
                                      : CKR_DEVICE_ERROR;
}

CK_RV SmallToken::SelectFile(const ByteVector& path, const ByteVector& aid, ByteVector& answer) {
    ResponseApdu response;
    // The AID goes before the path, and with neither the master file is selected.
    if (!aid.empty())
        getSCU()->SelectApplet(SCU::AID(aid), response);
    else if (path.empty())
        getSCU()->SelectMF(response);
    else
        getSCU()->SelectFileByPathFromRootReplyFCI(path, response);
    const bool isSelected = response.GetSw() == 0x9000;
    answer = isSelected ? response.GetData() : response.GetBytes();
    return isSelected ? CKR_OK : CKR_FUNCTION_FAILED;
}

// Appends to content, so callers pass an empty vector. On an error the blocks read so far remain
// in it.
CK_RV SmallToken::ReadFullEF(const ByteVector& path, ByteVector& content) {
    ResponseApdu response;
    getSCU()->SelectFileByPathFromRoot(path, response);
    if (response.GetSw() != 0x9000)
        return CKR_DEVICE_ERROR;
    for (int offset = 0; offset < kFileLength; offset += kBlockLength) {
        getSCU()->ReadBinary(static_cast<unsigned short>(offset), kBlockLength, response);
        if (response.GetSw() != 0x9000)
            return CKR_DEVICE_ERROR;
        content.AppendAtByteVector(response.GetData());
    }
    return CKR_OK;
}

} // namespace test

// ---- The module ----

namespace {

// The one place where the module is tied to this kind of token: the factory makes each token as a
// SmallToken and passes its ownership on.
class SmallFactory : public CTokFactory {
    std::unique_ptr<CTokInterface> NewToken() override {
        return std::make_unique<test::SmallToken>();
    }
};

} // namespace

std::unique_ptr<CTokFactory> NewTokFactory() {
    return std::make_unique<SmallFactory>();
}
