/*
 * Describes the user's and the administrator's PIN of a token, and verifies, changes and unblocks
 * them on the card. Read fills both descriptions from the PIN file; the commands look them up by
 * reference, so it has to run first. PIN commands built here go through Send, which picks the
 * protection of the channel and turns the status into a PKCS #11 answer and a count of tries.
 * ChangePin and UnblockPin add SendNewPin, which settles whether the card took a PIN when its
 * answer is unclear, and FinishChange, which marks the user's first change. An empty PIN stands
 * for entry on the reader's pad.
 */
#include "TokenPKCS15/Classes/CardPins.h"

#include "CoreLib/CardFrameworkException.h"
#include "P15ASN1Codec/owners.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"
#include "TokenPKCS15/Classes/DirectoryEntry.h"
#include "TokenPKCS15/TokenGeneric/Classes/AfterChange.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/ModuleSettings.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <string_view>

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

// Null for an entry that is damaged.
const PinInfoRecord* DecodePin(const ByteVectorBase& encoding, OwnedObject& object) {
    const std::uint8_t* next = encoding.begin();
    auto left = static_cast<std::size_t>(encoding.size());
    if (cc_pkcs15_decode_aodf_entry(nullptr, &object, &next, &left) != 0)
        return nullptr;
    // The record is reached through `object`, so callers keep that alive for as long as they use
    // the record.
    return static_cast<const PinInfoRecord*>(object.data);
}

// The entry of a PIN with that flag. Flags are a bit string: how many bits of its last byte don't
// count, then the bits.
ByteVector Marked(const ByteVectorBase& entry, bool isInitialized) {
    constexpr int kBit = 0x08;
    constexpr int kUnusedBehind = 3;
    SCU::BerTLV pin(entry);
    SCU::BerTLV* field = &pin;
    for (const unsigned short tag : {0xA1, 0x30, 0x03}) {
        field = field->findTag(tag);
        VC::Require(field != nullptr);
    }
    ByteVector flags = field->ValueAsByteVector();
    if (flags.size() < 2)
        flags.resize(2, 0);
    // The count belongs to the last byte, so it is touched only where that is the byte with the
    // flag. 04 C0 becomes 03 C8: four bits didn't count, now three don't.
    if (isInitialized && flags.size() == 2 && flags[0] > kUnusedBehind)
        flags[0] = kUnusedBehind;
    flags[1] = static_cast<unsigned char>(isInitialized ? flags[1] | kBit : flags[1] & ~kBit);
    field->SetValue(flags);
    return pin.ToByteVector();
}

SPin DescriptionOf(const PinInfoRecord& record, const char* label) {
    const auto number = [](std::size_t value) { return static_cast<std::uint16_t>(value); };
    const auto is = [&](unsigned flags) { return (record.flags & flags) != 0; };
    SPin pin;
    pin.reference = static_cast<std::uint16_t>(record.reference);
    pin.minLength = number(record.minLength);
    pin.storedLength = number(record.storedLength);
    // The block holds no more than storedLength, so a limit of 12 with 8 stored becomes 8.
    pin.maxLength = number(std::min(record.maxLength, record.storedLength));
    pin.type = static_cast<int>(record.type);
    pin.padChar = record.padChar;
    // An unblocking PIN counts as the administrator's, too, and so takes that place in Read.
    pin.isSo = is(PIN_SO | PIN_UNBLOCKING);
    pin.isUnblocking = is(PIN_UNBLOCKING);
    pin.isInitialized = is(PIN_INITIALIZED);
    pin.isIntegrityProtected = is(PIN_INTEGRITY_PROTECTED);
    pin.isConfidentialityProtected = is(PIN_CONFIDENTIALITY_PROTECTED);
    pin.label = label;
    return pin;
}

PinCache& Cache() {
    return CTokFactory::getInstance().getTokAdmin().pinCache();
}

// True after FinishChange has noted that the user changed his PIN while the card's entry doesn't
// say so yet.
bool IsMarkMissing(const CardIdentity& card, const SPin& pin) {
    const auto known = Cache().Get(card, static_cast<unsigned char>(pin.reference));
    return known && known->isMarkMissing;
}

// The card's answer about a PIN that it has verified.
CK_ULONG TriesIn(const ByteVectorBase& answer) {
    constexpr unsigned short kState = 0xDF21; // begins with them
    const SCU::BerTLV pin(answer);
    const SCU::BerTLV* const state = pin.findTag(kState);
    return state != nullptr && !state->ValueAsByteVector().empty() ? state->ValueAsByteVector()[0]
                                                                   : kUnknownTries;
}

CK_RV CheckNewPin(const SPin& pin, const ByteVectorBase& newPin) {
    // Checked before a command is sent, so a new PIN that doesn't fit costs no try of the old one.
    if (newPin.size() < pin.minLength || newPin.size() > pin.maxLength)
        return TOK_RESULT(CKR_PIN_LEN_RANGE);
    return pin.Form().TakesCharactersOf(newPin) ? CKR_OK : TOK_RESULT(CKR_PIN_INVALID);
}

} // namespace

PinSettings::PinSettings() {
    const VC::ConfigHandle settings(SYS_ConfigOpen(kModuleSettings));
    const auto isOn = [&](const char* key, int otherwise) {
        return VC::ConfigInt(settings.get(), key, otherwise);
    };
    // A negative number turns these three off, but the two below on.
    showsTriesLeft = isOn("Display PIN Left", 1) > 0;
    asksAgain = isOn("RepeatCheckPIN", 1) > 0;
    showsErrors = isOn("PINGui", 1) > 0;
    verifiesChanges = isOn("VerifyAfterChange", 1) != 0;
    trustsChanges = isOn("IS_NPLX", 0) != 0;
}

CK_RV mapCkrvFromPinMgmtCardResponse(const ResponseApdu& response, CK_ULONG& triesLeft) {
    const int status = response.GetSw();
    if (response.IsSuccess())
        return CKR_OK;
    const bool isLocked =
        status == 0x6300 || status == 0x63C0 || status == 0x6983 || status == 0x6984;
    // 63C2 is a wrong PIN with two tries left. 63C0 fits this mask as well, so isLocked has to be
    // asked first below.
    const bool isWrong = (status & 0xFFF0) == 0x63C0;
    triesLeft = isLocked ? 0 : isWrong ? static_cast<CK_ULONG>(status & 0x0F) : kUnknownTries;
    return TOK_RESULT(isLocked ? CKR_PIN_LOCKED : isWrong ? CKR_PIN_INCORRECT : CKR_DEVICE_ERROR);
}

// ---- Descriptions ----

CK_RV CardPins::Read(const CEFInfo& file) {
    constexpr unsigned char kPin = 0x30;
    m_file = file;
    ByteVector content;
    const CK_RV rv = m_files.ReadEntries(m_file, content);
    if (rv != CKR_OK)
        return rv;
    // Collected here and taken over at the end, so a damaged entry leaves the earlier descriptions
    // as they were. Of several PINs of one kind the last counts.
    SPin user;
    SPin so;
    ByteVector userAuthId;
    const EntryFile entries(std::move(content));
    for (const EntryFile::Entry& entry : entries.Entries()) {
        if (entry.isGap || entries.At(entry)[0] != kPin) // fingers and keys may be listed, too
            continue;
        OwnedObject object;
        const PinInfoRecord* const record = DecodePin(entries.At(entry), object);
        if (record == nullptr) {
            TOK_ERROR("cc_pkcs15_decode_aodf_entry failed", entry.offset);
            return TOK_RESULT(CKR_FUNCTION_FAILED);
        }
        SPin pin = DescriptionOf(*record, object.label);
        // The user's change counts though the card's entry doesn't show it yet; otherwise the
        // cache takes what the entry says.
        if (!pin.isInitialized && IsMarkMissing(m_token.identity(), pin))
            pin.isInitialized = true;
        else
            Cache().StoreInitialized(m_token.identity(), static_cast<unsigned char>(pin.reference),
                                     pin.isInitialized);
        (pin.isSo ? so : user) = pin;
        if (!pin.isSo)
            userAuthId = BytesOf(record->authId);
    }
    m_user = user;
    m_so = so;
    m_userAuthId = userAuthId;
    // The answer belonged to what was read before, so CanSetFirstPinFlag has to find out again.
    m_canSetFirstPinFlag.reset();
    return CKR_OK;
}

// Nothing else in the entry changes.
CK_RV CardPins::SetFirstPinFlag(bool isInitialized) {
    m_token.AnnounceChange();
    const CK_RV rv = m_files.ChangeEntries(m_file, [&](EntryFile& entries) -> CK_RV {
        for (const EntryFile::Entry& entry : entries.Entries()) {
            OwnedObject object;
            const PinInfoRecord* const pin =
                entry.isGap ? nullptr : DecodePin(entries.At(entry), object);
            // Entries that can't be decoded are passed over here, while Read gives up on them:
            // what matters is the one with the user's reference.
            if (pin == nullptr || static_cast<std::uint16_t>(pin->reference) != m_user.reference)
                continue;
            const ByteVector marked = Marked(entries.At(entry), isInitialized);
            // An entry that already has the wanted flag isn't written again.
            return marked == entries.At(entry) ? CKR_OK : entries.Replace(entry.offset, marked);
        }
        return CKR_FUNCTION_FAILED;
    });
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // Only now that the card has taken the change do the description and the cache follow.
    m_user.isInitialized = isInitialized;
    Cache().StoreInitialized(m_token.identity(), GetPinID(CKU_USER), isInitialized);
    return CKR_OK;
}

// Asked once: the answer may take a handshake.
bool CardPins::CanSetFirstPinFlag() {
    if (m_canSetFirstPinFlag)
        return *m_canSetFirstPinFlag;
    bool can = false;
    try {
        if (!m_files.Card().IsAuthenticate())
            m_files.Card().Authenticate();
        can = true;
    } catch (const SCU::SCardCommException&) {
        // Nothing is remembered on this way out, so the next call tries again. Another failure is
        // kept as false until Read runs.
        throw;
    } catch (const VC::CardFrameworkException& failure) {
        TOK_ERROR(failure.GetDebugMessage(), 0);
    }
    m_canSetFirstPinFlag = can;
    return can;
}

bool CardPins::LacksMark() {
    unsigned char mustBeChanged = 0;
    GetFirstPinFlag(mustBeChanged);
    // Read sets isInitialized for a PIN whose mark is missing, so the flag alone wouldn't show
    // that the card's entry still has to be written.
    return mustBeChanged != 0 || IsMarkMissing(m_token.identity(), m_user);
}

// Another process may have changed it; the card knows when nobody remembers.
CK_RV CardPins::GetFirstPinFlag(unsigned char& mustBeChanged) {
    // Without a note in the cache the whole file is read again, which refreshes m_user, so the
    // last assignment is right on both ways.
    const auto known = Cache().Get(m_token.identity(), GetPinID(CKU_USER));
    if (known && known->isInitialized)
        m_user.isInitialized = *known->isInitialized;
    else if (const CK_RV rv = Read(CEFInfo(m_file)); rv != CKR_OK)
        return rv;
    mustBeChanged = !m_user.isInitialized;
    return CKR_OK;
}

const SPin* CardPins::GetPinInfo(unsigned char pinRef) const {
    // The answer points at the member itself, which lets ChangePin and UnblockPin compare it with
    // &m_user. If both PINs had the same reference, the user's would be found.
    for (const SPin* const pin : {&m_user, &m_so}) {
        // An empty block would only ask, and the answer might be yes.
        if (pin->storedLength != 0 && static_cast<unsigned char>(pin->reference) == pinRef)
            return pin;
    }
    return nullptr;
}

unsigned char CardPins::GetPinID(CK_USER_TYPE user) const {
    const SPin* const pin = user == CKU_SO ? &m_so : user == CKU_USER ? &m_user : nullptr;
    return static_cast<unsigned char>(pin != nullptr ? pin->reference : 0xFF);
}

void CardPins::getPinRange(CK_ULONG& min, CK_ULONG& max) const {
    min = max = CK_UNAVAILABLE_INFORMATION;
    if (m_user.reference == 0)
        return;
    min = m_user.minLength;
    max = m_user.maxLength;
    // The range spans both PINs: 4 to 8 and 6 to 12 give 4 to 12. CheckNewPin still holds a new
    // PIN to the limits of its own description.
    if (m_so.reference != 0) {
        min = std::min<CK_ULONG>(min, m_so.minLength);
        max = std::max<CK_ULONG>(max, m_so.maxLength);
    }
}

bool CardPins::GetSecurePinInfo(CK_SECURE_PIN_INFO& info, bool isLoginRequired) const {
    info = {};
    const PinPad::Features& features = m_pinPad.GetFeatures();
    const auto has = [&](unsigned long direct, unsigned long start, unsigned long finish,
                         int length) {
        // A reader does it in one step or with a start and a finish, of which one alone is no use.
        return (direct != 0 || (start != 0 && finish != 0)) && m_pinPad.Takes(length);
    };
    const auto canVerify = [&](int length) {
        return has(features.verifyDirect, features.verifyStart, features.verifyFinish, length);
    };
    const auto canModify = [&](int length) {
        return has(features.modifyDirect, features.modifyStart, features.modifyFinish, length);
    };
    if (isLoginRequired && !NeedsChannel(m_user)) {
        info.userLogin = canVerify(m_user.storedLength);
        // The old and the new PIN go together, so one stored in 8 bytes needs room for 16.
        // Unblocking adds the stored lengths of the two different PINs.
        info.userChange = canModify(2 * m_user.storedLength);
        info.unblocking = !NeedsChannel(m_so) && canModify(m_user.storedLength + m_so.storedLength);
    }
    if (m_so.reference != 0 && !NeedsChannel(m_so)) {
        info.administratorLogin = canVerify(m_so.storedLength);
        info.administratorChange = canModify(2 * m_so.storedLength);
    }
    return TOK_ANSWER((info.userLogin | info.userChange | info.unblocking |
                       info.administratorLogin | info.administratorChange) != 0);
}

// ---- Commands ----

CK_RV CardPins::Send(const SPin& protection, const std::function<void(ResponseApdu&)>& command,
                     CK_ULONG& triesLeft) {
    CardObject& card = *m_token.getSCU();
    // Encryption wins where both flags are set; with neither, the channel keeps the level it has.
    const SCU::SecurityLevel level = protection.isConfidentialityProtected ? kEncrypted
                                     : protection.isIntegrityProtected     ? kWithMac
                                                                       : card.GetSecurityLevel();
    const Protected channel(card, level);
    ResponseApdu response;
    try {
        command(response);
    } catch (const VC::CardFrameworkException& failure) {
        // Compared by its text, as this one failure becomes an answer and the others go on to the
        // caller. `triesLeft` stays as it was.
        if (std::string_view(failure.GetDebugMessage()) != VC::ExcMessageIntegrityError)
            throw;
        return TOK_RESULT(CKR_DEVICE_ERROR); // nobody knows what the card has done
    }
    return mapCkrvFromPinMgmtCardResponse(response, triesLeft);
}

CK_RV CardPins::VerifyPin(const ByteVectorBase& pin, unsigned char pinRef, CK_ULONG& triesLeft) {
    triesLeft = kUnknownTries;
    const SPin* const known = GetPinInfo(pinRef);
    if (known == nullptr) {
        TOK_ERROR("An incorrect scNumber has been given to VerifyPin", pinRef);
        return TOK_RESULT(CKR_PIN_INVALID);
    }
    // An empty PIN must not reach Send: the card would take it for the question that GetPinTryLeft
    // asks.
    if (pin.empty())
        return TOK_RESULT(VerifyOnPad(*known, triesLeft));
    return Send(
        *known,
        [&](ResponseApdu& response) {
            m_token.getSCU()->Verify(pinRef, PinBlock(pin, *known), response);
        },
        triesLeft);
}

// A question without a PIN changes nothing.
CK_RV CardPins::GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) try {
    triesLeft = kUnknownTries;
    const SPin* const known = GetPinInfo(pinRef);
    CardObject& card = *m_token.getSCU();
    bool isVerified = false;
    // For a PIN that isn't verified the status itself carries the count, as in 63C2 for two tries,
    // and Send puts it into `triesLeft`.
    const CK_RV rv = Send(
        known != nullptr ? *known : SPin(),
        [&](ResponseApdu& response) {
            card.Verify(pinRef, ByteVector(), response);
            isVerified = response.IsSuccess();
        },
        triesLeft);
    // Wrong or locked is a proper answer to the question, so just CKR_DEVICE_ERROR is passed on as
    // a failure.
    if (!isVerified)
        return rv == CKR_DEVICE_ERROR ? TOK_RESULT(CKR_FUNCTION_FAILED) : CKR_OK;

    // Success comes without a number, so that has to be requested separately. If the card refuses,
    // it stays kUnknownTries and the answer is still CKR_OK.
    ByteVector request("A00E8301FF8C80DF2180DF2780DF2880");
    // The FF at index 4 only keeps the place for the reference.
    request.Replace(4, pinRef);
    ResponseApdu response;
    card.GetDataBer(request, response);
    if (response.IsSuccess())
        triesLeft = TriesIn(response.GetData());
    return CKR_OK;
} catch (const SCU::SCardCommException&) {
    throw;
} catch (const VC::CardFrameworkException& e) {
    // Without the channel that this PIN needs the rest of the card can still be used.
    TOK_ERROR(e.GetDebugMessage(), 0);
    triesLeft = kUnknownTries;
    return CKR_OK;
}

// With the setting for that, the reader's answers aren't looked at during a change.
class CardPins::TrustedChange {
public:
    // m_bPinChangedOnToken is set before a command is sent and stays set, even if the change is
    // refused. The check of the pad's answers comes back with the destructor, on exceptions too.
    explicit TrustedChange(CardPins& pins) : m_pins(pins) {
        m_pins.m_bPinChangedOnToken = true;
        m_pins.m_bCheckPinPadAnswer = !m_pins.m_settings.trustsChanges;
    }
    ~TrustedChange() { m_pins.m_bCheckPinPadAnswer = true; }
    TrustedChange(const TrustedChange&) = delete;
    TrustedChange& operator=(const TrustedChange&) = delete;

private:
    CardPins& m_pins;
};

CK_RV CardPins::SendNewPin(const SPin& protection,
                           const std::function<void(ResponseApdu&)>& command,
                           const std::function<bool()>& hasTaken, CK_ULONG& triesLeft) {
    // False until a status has come: if the command throws, nobody knows whether the card has done
    // it, and isDone asks. That includes the integrity error that Send turns into an answer.
    bool isClear = false;
    const auto send = [&](ResponseApdu& response) {
        command(response);
        isClear = !SCU::MayBeDone(response.GetSw());
    };
    const auto isDone = [&] {
        bool isTaken = false;
        if (!isClear)
            AfterChange([&] { isTaken = hasTaken(); });
        return isTaken;
    };
    try {
        const CK_RV rv = Send(protection, send, triesLeft);
        return isDone() ? CKR_OK : rv;
    } catch (const SCU::SCardCommException&) {
        // The exchange failed, but the card may have the new PIN already. If `hasTaken` confirms
        // that, the change has succeeded; else the caller gets the exception.
        if (isDone())
            return CKR_OK;
        throw;
    }
}

// Whether one that is wrong twice still has a try left.
bool CardPins::HasSpareTries(unsigned char pinRef) {
    // From three tries a wrong new PIN leaves two and a wrong old one leaves one, so the check
    // can't lock the PIN.
    constexpr CK_ULONG kEnough = 3;
    CK_ULONG tries = kUnknownTries;
    // kUnknownTries is ruled out by itself, so that its value can't pass for enough.
    return GetPinTryLeft(pinRef, tries) == CKR_OK && tries != kUnknownTries && tries >= kEnough;
}

CK_RV CardPins::Replace(const SPin& pin, const ByteVectorBase& oldPin, const ByteVectorBase& newPin,
                        CK_ULONG& triesLeft) {
    const auto pinRef = static_cast<unsigned char>(pin.reference);
    const auto replace = [&](ResponseApdu& response) {
        m_token.getSCU()->ChangeReferenceData(pinRef, PinBlock(oldPin, pin), PinBlock(newPin, pin),
                                              response);
    };
    // A wrong guess costs a try, which the old PIN gives back.
    const auto isReplaced = [&] {
        // Counted apart from `triesLeft`, so the caller sees the tries from the change itself and
        // not from this check.
        CK_ULONG tries = kUnknownTries;
        const CK_RV rv =
            HasSpareTries(pinRef) ? VerifyPin(newPin, pinRef, tries) : CKR_FUNCTION_FAILED;
        if (rv == CKR_PIN_INCORRECT)
            VerifyPin(oldPin, pinRef, tries);
        return rv == CKR_OK;
    };
    return SendNewPin(pin, replace, isReplaced, triesLeft);
}

CK_RV CardPins::Unblock(const ByteVectorBase& unblockingPin, const ByteVectorBase& newPin,
                        CK_ULONG& triesLeft) {
    // The command carries both PINs.
    SPin both = m_user;
    // The stronger need of the two decides: if the administrator's PIN takes encryption and the
    // user's takes nothing, the command is encrypted.
    both.isIntegrityProtected |= m_so.isIntegrityProtected;
    both.isConfidentialityProtected |= m_so.isConfidentialityProtected;
    const auto unblock = [&](ResponseApdu& response) {
        // The reference is that of the PIN to be unblocked, but each block is padded by the
        // description of its own PIN.
        m_token.getSCU()->ResetRetryCounter(SCU::Iso7816_8::CodeAndNewValue, GetPinID(CKU_USER),
                                            PinBlock(unblockingPin, m_so), PinBlock(newPin, m_user),
                                            response);
    };
    // Twice does no harm, unless the unblocking PIN is wrong.
    const auto isUnblockedNow = [&] {
        // Success of the same command shows that the unblocking PIN is right and the new PIN is
        // set, whether or not the first attempt got through. It goes straight to Send, so it isn't
        // repeated further.
        CK_ULONG tries = kUnknownTries;
        return HasSpareTries(GetPinID(CKU_SO)) && Send(both, unblock, tries) == CKR_OK;
    };
    return SendNewPin(both, unblock, isUnblockedNow, triesLeft);
}

// `pin` is the one that the card needs for the mark.
void CardPins::FinishChange(bool isUsersOwn, bool isOnPad, const ByteVectorBase& pin,
                            unsigned char pinRef) {
    AfterChange([&] {
        // Asked before isInitialized is set below. UnblockPin passes whether m_so is an unblocking
        // PIN, so a reset with a plain administrator's PIN isn't taken for the user's first
        // change.
        const bool isFirst = isUsersOwn && LacksMark();
        if (isFirst) { // it holds even if the card can't be told: else its keys couldn't be used
            m_user.isInitialized = true;
            // Noted before the card is told: if that fails or is left out, Read and LacksMark
            // still know of it.
            Cache().StoreMarkMissing(m_token.identity(), GetPinID(CKU_USER));
        }
        // After ChangePin `pin` is empty here, and verifying would ask for it on the pad again. A
        // first change then keeps its note, and LacksMark finds it at the next one.
        if (isOnPad && !m_settings.verifiesChanges)
            return;
        CK_ULONG tries = kUnknownTries;
        // The entry is written only once the card has accepted this PIN. A failure isn't passed
        // on, since the PIN itself has been changed by now.
        if (VerifyPin(pin, pinRef, tries) == CKR_OK && isFirst)
            SetFirstPinFlag(true);
    });
}

CK_RV CardPins::ChangePin(const ByteVectorBase& oldPin, const ByteVectorBase& newPin,
                          unsigned char pinRef, CK_ULONG& triesLeft) {
    triesLeft = kUnknownTries;
    const TrustedChange change(*this);
    const SPin* const pin = GetPinInfo(pinRef);
    if (pin == nullptr)
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    const bool isOnPad = newPin.empty();
    // What is typed on the pad isn't known here, so length and characters can be checked only for
    // a PIN that was passed in.
    if (const CK_RV rv = isOnPad ? CKR_OK : CheckNewPin(*pin, newPin); rv != CKR_OK)
        return rv;
    const CK_RV rv =
        isOnPad ? ChangeOnPad(*pin, oldPin, triesLeft) : Replace(*pin, oldPin, newPin, triesLeft);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    FinishChange(pin == &m_user, isOnPad, newPin, pinRef);
    return CKR_OK;
}

CK_RV CardPins::UnblockPin(const ByteVectorBase& unblockingPin, const ByteVectorBase& newPin,
                           unsigned char pinRef, CK_ULONG& triesLeft) {
    triesLeft = kUnknownTries;
    const TrustedChange change(*this);
    // The reference must be the user's, and there must be a PIN to unblock with: a storedLength of
    // 0 means that Read found none.
    if (GetPinInfo(pinRef) != &m_user || m_so.storedLength == 0) {
        TOK_ERROR("An incorrect scNumber has been given to UnblockPin", pinRef);
        return TOK_RESULT(CKR_PIN_INVALID);
    }
    const bool isOnPad = newPin.empty();
    if (const CK_RV rv = isOnPad ? CKR_OK : CheckNewPin(m_user, newPin); rv != CKR_OK) {
        if (rv == CKR_PIN_LEN_RANGE)
            TOK_ERROR("An incorrect new User PIN length has been given to UnblockPin", 0);
        return rv;
    }
    const CK_RV rv = isOnPad ? UnblockOnPad(unblockingPin, triesLeft)
                             : Unblock(unblockingPin, newPin, triesLeft);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // The file of the PINs may be the administrator's.
    FinishChange(m_so.isUnblocking, isOnPad, unblockingPin, GetPinID(CKU_SO));
    return CKR_OK;
}
