/*
 * Creates, changes and deletes objects on the card. CreateObject carries a NewObject through its
 * steps: a file, its protection, a value or key, and finally the entry that Append writes. Changes
 * and deletions reach their entry through OnEntry, which finds it anew in the file. A pair is
 * generated in two calls: CreatePublicKey writes an entry and notes the rest in m_pair, and
 * CreatePrivateKey lets the card make the key. Helpers throw RefusedTemplate, which CreateObject,
 * UpdateObject and DeleteObjectOnCard turn into their result. Objects whose place or entry has
 * changed are gathered in `moved`.
 */
#include "TokenPKCS15/Classes/ObjectWriter.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <bitset>
#include <utility>

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;
using VC::WithoutLeadingZeros;

namespace {

// Usages of a private key with that of the public key that goes with it.
struct Usage {
    CK_ATTRIBUTE_TYPE type;
    unsigned privateBit;
    unsigned publicBit;
};
constexpr Usage kUsages[] = {
    {CKA_DECRYPT, KEY_DECRYPTS, KEY_ENCRYPTS},
    {CKA_SIGN, KEY_SIGNS, KEY_VERIFIES},
    {CKA_SIGN_RECOVER, KEY_SIGNS_RECOVERABLY, KEY_VERIFIES_RECOVERABLY},
    {CKA_UNWRAP, KEY_UNWRAPS, KEY_WRAPS},
};
// What FillKey notes for a key that the card generates. FindHalfPairs later knows such keys by
// KEY_LOCAL.
constexpr unsigned kMadeHere = KEY_ALWAYS_SENSITIVE | KEY_NEVER_EXTRACTABLE | KEY_LOCAL;

// What the program wants the key for; 0 when it doesn't say.
unsigned WantedUsage(const ObjectTemplate& given) {
    unsigned usage = 0;
    // CKA_SIGN true with CKA_DECRYPT false gives KEY_SIGNS alone. False counts like a missing
    // attribute, so a template that denies all usages also gives 0, which means any.
    for (const Usage& each : kUsages)
        usage |= given.Flag(each.type, false) ? each.privateBit : 0;
    return usage;
}

unsigned PublicUsage(unsigned privateUsage) {
    unsigned usage = 0;
    // KEY_SIGNS with KEY_DECRYPTS becomes KEY_VERIFIES with KEY_ENCRYPTS. Bits that the table
    // doesn't have are dropped.
    for (const Usage& each : kUsages)
        usage |= (privateUsage & each.privateBit) != 0 ? each.publicBit : 0;
    return usage;
}

CObjKeyContainer PlaceOf(const CObjKeys_PKCS15& key) {
    // Describes the place of an existing private key as if it were a free one, so that FillKey can
    // take it for the public half. The usage stays that of the private key; FillKey translates it.
    // The other fields may keep their defaults, since FillKey looks at them for private keys only.
    CObjKeyContainer place;
    place.reference = key.getReference();
    place.modulusLength = static_cast<int>(key.Entry().Key().modulusLength);
    place.usage = key.Entry().Key().usage;
    return place;
}

// Without what only the creation of an object takes, and what the card tells by itself.
AttributeList ChangesOf(const ObjectTemplate& given, CK_OBJECT_CLASS objectClass) {
    const bool isData = objectClass == CKO_DATA;
    AttributeList changes;
    for (const CObjAttribute& attribute : given) {
        const CK_ATTRIBUTE_TYPE type = attribute.getType();
        // Other attributes are dropped, not refused: CKA_ID has no effect on a data object, nor
        // CKA_APPLICATION on a key.
        if (type == CKA_LABEL ||
            (isData ? type == CKA_APPLICATION || type == CKA_OBJECT_ID : type == CKA_ID))
            changes.push_back(attribute);
    }
    return changes;
}

} // namespace

// An object on its way to the card.
struct ObjectWriter::NewObject {
    NewObject(CK_OBJECT_CLASS itsClass, const ObjectTemplate& attributes,
              std::list<CTokObject*>& movedObjects)
        : objectClass(itsClass), given(attributes), moved(movedObjects), entry(itsClass) {}

    const CK_OBJECT_CLASS objectClass;
    // This and `moved` refer to what CreateObject works with, so a NewObject must not outlive that
    // call.
    const ObjectTemplate& given;
    std::list<CTokObject*>& moved;
    DirectoryEntry entry;
    CEFInfo* file = nullptr;      // for the entry
    CUnusedSpace place;           // for its value or its private key
    CTokObject* object = nullptr; // once it is there
};

struct ObjectWriter::PrivateNumbers {
    explicit PrivateNumbers(const ObjectTemplate& given)
        : p(Read(given, CKA_PRIME_1)), q(Read(given, CKA_PRIME_2)), dP(Read(given, CKA_EXPONENT_1)),
          dQ(Read(given, CKA_EXPONENT_2)), qInv(Read(given, CKA_COEFFICIENT)) {}

    static ByteVector Read(const ObjectTemplate& given, CK_ATTRIBUTE_TYPE type) {
        // Leading zeros go first, so that a number with a zero for its sign isn't taken for too
        // long.
        const ByteVector number = WithoutLeadingZeros(given.Bytes(type));
        // Each of the five numbers gets half the length of the modulus: with 256 bytes that is
        // 128, and a coefficient of 127 bytes gets one zero in front. One of 129 bytes is refused.
        const int length = WithoutLeadingZeros(given.Bytes(CKA_MODULUS)).size() / 2;
        Accept(!number.empty(), CKR_TEMPLATE_INCOMPLETE);
        Accept(number.size() <= length, CKR_ATTRIBUTE_VALUE_INVALID);
        auto padded = ByteVector::Zeros(length - number.size());
        return padded += number;
    }

    ByteVector p, q, dP, dQ, qInv;
};

// ---- New objects ----

CK_RV ObjectWriter::CreateObject(const AttributeList& attributes, CTokObject*& object,
                                 std::list<CTokObject*>& moved) try {
    const ObjectTemplate given(attributes);
    const CK_OBJECT_CLASS objectClass = given.Number(CKA_CLASS, CKO_VENDOR_DEFINED);
    // A template without a class gets CKO_VENDOR_DEFINED, which lies above CKO_PRIVATE_KEY, and so
    // is refused here like other classes that have no directory files.
    if (objectClass > CKO_PRIVATE_KEY)
        return TOK_RESULT(CKR_FUNCTION_NOT_SUPPORTED);
    NewObject next(objectClass, given, moved);
    const bool isKey = objectClass == CKO_PRIVATE_KEY || objectClass == CKO_PUBLIC_KEY;
    // A key without a type is taken for RSA; one that names another type is refused.
    Accept(!isKey || given.Number(CKA_KEY_TYPE, CKK_RSA) == CKK_RSA, CKR_FUNCTION_NOT_SUPPORTED);
    // Public keys are everybody's, whatever the template says.
    const bool isPrivate =
        given.Flag(CKA_PRIVATE, objectClass == CKO_PRIVATE_KEY) && objectClass != CKO_PUBLIC_KEY;
    next.file = &FileFor(objectClass, isPrivate);
    next.entry.Common().flags = given.Flag(CKA_MODIFIABLE, true) ? OBJECT_MODIFIABLE : 0u;
    if (isPrivate) {
        // Protect comes first: without a login it throws, and the PIN isn't checked at all.
        Protect(next.entry);
        m_pins.CheckPinValidation(false);
    }
    // Lives until the function ends, and so spans the value or key as well as the entry.
    const CardFiles::Unpaused change(m_files);
    const AttributeList changes = ChangesOf(given, objectClass);
    // Puts only label, ID and the like into the entry. Value, usage and key numbers are left to
    // the function for the class, which reads them from `given`.
    CTokObject_PKCS15::Change(next.entry, objectClass, ObjectTemplate(changes));
    const CK_RV rv = objectClass == CKO_PRIVATE_KEY  ? CreatePrivateKey(next)
                     : objectClass == CKO_PUBLIC_KEY ? CreatePublicKey(next)
                                                     : CreateValue(next);
    // Null after a failure. When a refusal is thrown instead, the caller's pointer isn't touched.
    object = next.object;
    return TOK_RESULT(rv);
} catch (const RefusedTemplate& refusal) {
    return TOK_RESULT(refusal.rv);
}

// CKR_FUNCTION_NOT_SUPPORTED when the card can't hold such an object.
CEFInfo& ObjectWriter::FileFor(CK_OBJECT_CLASS objectClass, bool isPrivate) {
    const CK_RV rv = m_directory.GetEFList();
    Accept(rv == CKR_OK, rv);
    for (CEFInfo& file : m_directory.Files(objectClass)) {
        // The result is kept for later: a file that is missing or unsuitable is passed over
        // whatever Select says, and only for one that would be taken does a failure become the
        // answer.
        const CK_RV selected = m_files.Select(file);
        // For a private certificate and a file open to all both sides of the comparison below are
        // true, and the file is skipped. So is a private file for a public object.
        const bool isOpenToAll = !file.getIsPrivate();
        // Everybody may read that there is a private key.
        if (file.getIsMissing() || file.getIsWriteProtected() ||
            (isOpenToAll == isPrivate && objectClass != CKO_PRIVATE_KEY))
            continue;
        Accept(selected == CKR_OK, selected);
        return file;
    }
    throw RefusedTemplate{CKR_FUNCTION_NOT_SUPPORTED};
}

// Only for who is logged in with this program: the card may know the PIN of another one.
void ObjectWriter::Protect(DirectoryEntry& entry) const {
    // Where the user's ID is no PIN reference, there is nothing to log in with, and no login is
    // asked for.
    const bool needsLogin = IsPinReference(m_pins.GetPinID(CKU_USER));
    Accept(!needsLogin || m_token.getIsLoggedElement(CKU_USER), CKR_USER_NOT_LOGGED_IN);
    entry.Common().flags |= OBJECT_PRIVATE;
    // ObjectDirectory::Place takes a private key with an authId for the user's, even when its
    // entry stands in a file that everybody may read.
    entry.Common().authId = IdOf(m_pins.UserAuthId());
}

unsigned char ObjectWriter::Protection(bool isPrivate) const {
    return isPrivate ? m_pins.GetPinID(CKU_USER) : 0;
}

CK_RV ObjectWriter::WriteValue(bool isPrivate, const ByteVectorBase& value, SFileReference& place) {
    // FindSpace fills in `place` before anything is written there. An empty value gets a place,
    // too, but no write command. Until an entry names the place, nobody sees these bytes.
    const CK_RV rv = m_room.FindSpace(isPrivate, value.size(), Protection(true), place);
    return rv == CKR_OK && !value.empty()
               ? m_files.UpdateEFPart(CEFInfo(place.path), place.offset, value)
               : rv;
}

CK_RV ObjectWriter::CreateValue(NewObject& next) {
    const ByteVectorBase value = next.given.Bytes(CKA_VALUE);
    if (next.objectClass == CKO_CERTIFICATE) {
        // A missing type counts as X.509. Data objects may be empty, but a certificate without a
        // value is refused.
        Accept(next.given.Number(CKA_CERTIFICATE_TYPE, CKC_X_509) == CKC_X_509,
               CKR_ATTRIBUTE_VALUE_INVALID);
        Accept(!value.empty(), CKR_TEMPLATE_INCOMPLETE);
    }
    const CK_RV rv = WriteValue(next.file->getIsPrivate(), value, next.place.area);
    if (rv != CKR_OK)
        return rv;
    // Has to be done before Append, which encodes the entry.
    next.entry.SetValuePlace(next.place.area);
    const CK_RV appended = Append(next);
    if (appended == CKR_OK && next.objectClass == CKO_CERTIFICATE)
        static_cast<CObjCertificates_PKCS15*>(next.object)->LearnValue(value);
    return appended;
}

// The entry makes it an object. What the list of free space says too much until then does no harm.
CK_RV ObjectWriter::Append(NewObject& next) {
    const ByteVector encoding = next.entry.Encode();
    int offset = 0;
    const CK_RV rv = m_directory.ChangeEntries(
        next.objectClass, *next.file,
        [&](EntryFile& entries) {
            const CK_RV appended = entries.Append(encoding);
            // The new entry stands at the end, so its offset is what is used now less its own
            // length: with 300 bytes used and an entry of 80 it is 220.
            offset = entries.Used() - encoding.size();
            return appended;
        },
        next.moved);
    if (rv != CKR_OK)
        return rv;
    // The object in memory comes only after the card has taken the entry, so a failure leaves none
    // behind.
    next.object = &m_directory.Add(next.objectClass, *next.file, offset, encoding);
    // A public key has nothing to note: CreatePublicKey doesn't fill in `place`, and the key's
    // place is noted with the private half.
    if (next.objectClass != CKO_PUBLIC_KEY)
        m_room.NoteUse(next.place);
    return CKR_OK;
}

// ---- Changes ----

CK_RV ObjectWriter::OnEntry(CTokObject_PKCS15& object,
                            const std::function<CK_RV(EntryFile&, int offset)>& work,
                            std::list<CTokObject*>& moved) {
    const CK_OBJECT_CLASS objectClass = object.getObjectClass();
    for (CEFInfo& file : m_directory.Files(objectClass)) {
        if (file.getPath() != object.getCurrentFileRef().path)
            continue;
        return m_directory.ChangeEntries(
            objectClass, file,
            [&](EntryFile& entries) {
                const auto* const entry = ObjectDirectory::FindEntry(entries, file, object);
                // Another program may have removed or replaced the entry since it was read. Then
                // `work` isn't called, so it can't hit the wrong entry.
                return entry != nullptr ? work(entries, entry->offset) : CKR_OBJECT_HANDLE_INVALID;
            },
            moved);
    }
    // The list of directory files no longer has the file in which the object was read.
    return CKR_FUNCTION_FAILED;
}

CK_RV ObjectWriter::UpdateObject(CTokObject_PKCS15& object, const AttributeList& attributes,
                                 std::list<CTokObject*>& moved) try {
    Accept(object.getIsModifiable(), CKR_ACTION_PROHIBITED);
    Accept(!object.getIsWriteProtected(), CKR_TOKEN_WRITE_PROTECTED);
    if (object.getIsPrivate())
        m_pins.CheckPinValidation(false);
    const CardFiles::Unpaused change(m_files);
    return TOK_RESULT(Change(object, ObjectTemplate(attributes), moved));
} catch (const RefusedTemplate& refusal) {
    return TOK_RESULT(refusal.rv);
}

// A new value gets a place of its own: until the entry has that, the old one counts.
CK_RV ObjectWriter::Change(CTokObject_PKCS15& object, const ObjectTemplate& changes,
                           std::list<CTokObject*>& moved) {
    const CK_OBJECT_CLASS objectClass = object.getObjectClass();
    // Encoding and decoding makes a copy. The object keeps its old entry until the card has the
    // new one; ObjectDirectory::ChangeEntries then hands that over.
    const auto entry = DirectoryEntry::Decode(objectClass, object.Entry().Encode());
    VC::Require(entry != nullptr);
    CTokObject_PKCS15::Change(*entry, objectClass, changes);
    const SFileReference oldValue = object.getValueFileRef();
    const bool hasNewValue = changes.Has(CKA_VALUE);
    SFileReference place;
    CK_RV rv = CKR_OK;
    if (hasNewValue) {
        // The old value isn't overwritten, so a write that fails halfway leaves the object as it
        // was.
        rv = WriteValue(object.getIsPrivate(), changes.Bytes(CKA_VALUE), place);
        entry->SetValuePlace(place);
    }
    // Both places are named, because until the entry is replaced it is open which of them will be
    // left over. An object that had no value before has nothing to give back.
    if (rv == CKR_OK && hasNewValue && !oldValue.path.empty())
        rv = m_room.ReleaseSpace({oldValue, place}, Protection(object.getIsPrivate()));
    if (rv != CKR_OK)
        return rv;
    const ByteVector encoding = entry->Encode();
    rv = OnEntry(
        object, [&](EntryFile& entries, int offset) { return entries.Replace(offset, encoding); },
        moved);
    // Wiping has to wait for the new entry: done earlier, a change broken off in between would
    // leave an entry whose value is gone.
    return rv == CKR_OK && hasNewValue ? m_room.WipeReleased() : rv;
}

CK_RV ObjectWriter::DeleteObjectOnCard(CTokObject_PKCS15& object,
                                       std::list<CTokObject*>& moved) try {
    Accept(!object.getIsWriteProtected(), CKR_FUNCTION_FAILED);
    if (object.getIsPrivate())
        m_pins.CheckPinValidation(false);
    const CardFiles::Unpaused change(m_files);
    const SFileReference value = object.getValueFileRef();
    const unsigned char protection = Protection(object.getIsPrivate());
    CK_RV rv = CKR_OK;
    // Objects with a value give back its area, and private keys their key place. A public key
    // gives nothing back, since its place belongs to the private half as well.
    if (!value.path.empty())
        rv = m_room.ReleaseSpace({value}, protection);
    else if (object.getObjectClass() == CKO_PRIVATE_KEY)
        rv = m_room.ReleaseKeyPlace(static_cast<CObjKeys_PKCS15&>(object).getReference(),
                                    protection);
    // The entry goes only after its space was released. Broken off between the two, the list of
    // free space says too much, which does no harm; the other way round the space would be lost.
    if (rv == CKR_OK)
        rv = OnEntry(
            object, [](EntryFile& entries, int offset) { return entries.Remove(offset); }, moved);
    // The entry may still be there, so the object stays in memory, too.
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // The entry is gone by now. If wiping fails, that is reported, but the object is removed
    // nevertheless.
    if (!value.path.empty())
        rv = m_room.WipeReleased();
    // Has to come before Remove, which destroys the object: `moved` would keep a dangling pointer.
    moved.remove(&object);
    m_directory.Remove(object);
    return TOK_RESULT(rv);
} catch (const RefusedTemplate& refusal) {
    return TOK_RESULT(refusal.rv);
}

CK_RV ObjectWriter::DestroyAllObjects() {
    m_pins.CheckPinValidation(false);
    const CardFiles::Unpaused change(m_files);
    // As in DeleteObjectOnCard, the space is released before the entries go and wiped after them.
    CK_RV rv = m_room.ReleaseAll(Protection(true));
    for (const CK_OBJECT_CLASS objectClass :
         {CKO_DATA, CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        for (CEFInfo& file : m_directory.Files(objectClass)) {
            // After the first failure the loops run on without touching a file, and nothing is
            // wiped.
            if (rv == CKR_OK)
                rv = Empty(objectClass, file);
        }
    }
    return TOK_RESULT(rv == CKR_OK ? m_room.WipeReleased() : rv);
}

// From the last entry, so that none has to move. What nobody here understands stays.
CK_RV ObjectWriter::Empty(CK_OBJECT_CLASS objectClass, CEFInfo& file) {
    const CK_RV selected = m_files.Select(file);
    if (file.getIsMissing())
        return CKR_OK;
    // A write-protected file is left as it is, and that is no failure if it could be selected.
    if (selected != CKR_OK || file.getIsWriteProtected())
        return selected;
    const auto removeAll = [&](EntryFile& entries) {
        const auto isKnown = [&](const EntryFile::Entry& entry) {
            return !entry.isGap &&
                   DirectoryEntry::Decode(objectClass, entries.At(entry)) != nullptr;
        };
        // Remove changes the list of entries, so each round searches it afresh from the end
        // instead of keeping an iterator.
        for (;;) {
            const std::vector<EntryFile::Entry>& all = entries.Entries();
            const auto last = std::find_if(all.rbegin(), all.rend(), isKnown);
            // Nothing known is left. Gaps are closed only in a file without damage.
            if (last == all.rend())
                return entries.IsDamaged() ? CKR_OK : entries.CloseGaps();
            const CK_RV rv = entries.Remove(last->offset);
            if (rv != CKR_OK)
                return rv;
        }
    };
    std::list<CTokObject*> moved;
    return m_directory.ChangeEntries(objectClass, file, removeAll, moved);
}

// ---- Keys ----

std::list<CObjKeyContainer> ObjectWriter::FindPlaces(unsigned usage, int bits,
                                                     unsigned char preferred) {
    std::list<CObjKeyContainer> places;
    const CK_RV rv = m_room.FreeKeyPlaces(preferred, places);
    Accept(rv == CKR_OK, rv);
    places.remove_if([&](const CObjKeyContainer& place) {
        // The size must fit exactly, but one common usage is enough: a place that only signs stays
        // in the list for a program that wants to sign and decrypt. A usage of 0 leaves all places
        // of that size.
        return place.modulusLength != bits || (usage != 0 && (place.usage & usage) == 0);
    });
    return places;
}

// Among those that are free the one that does most of what the program wants.
CObjKeyContainer ObjectWriter::ChoosePlace(unsigned usage, int bits, unsigned char preferred) {
    const std::list<CObjKeyContainer> places = FindPlaces(usage, bits, preferred);
    Accept(!places.empty(), CKR_DEVICE_MEMORY);
    return *std::max_element(places.begin(), places.end(), [&](const auto& a, const auto& b) {
        const auto rank = [&](const CObjKeyContainer& place) {
            // The number of wanted usages counts first, and the preferred place only breaks a tie.
            // If a program wants to sign and decrypt, a place for both, with the rank (2, false),
            // beats a preferred one that only signs, with (1, true). Without a wish all usages of
            // a place are counted.
            return std::pair(std::bitset<32>(place.usage & (usage != 0 ? usage : ~0u)).count(),
                             place.reference == preferred);
        };
        return rank(a) < rank(b);
    });
}

void ObjectWriter::FillKey(NewObject& next, const CObjKeyContainer& place, unsigned usage,
                           bool isLocal) {
    KeyInfoRecord& key = next.entry.Key();
    const bool isPrivate = next.objectClass == CKO_PRIVATE_KEY;
    // The entry promises no more than both sides have: if the program wants to sign and unwrap,
    // and the place signs and decrypts, only KEY_SIGNS remains. Without a wish it gets all that
    // the place can do.
    const unsigned privateUsage = usage != 0 ? place.usage & usage : place.usage;
    key.usage = isPrivate ? privateUsage : PublicUsage(privateUsage);
    key.accessFlags = (isPrivate ? KEY_SENSITIVE : 0u) | (isLocal ? kMadeHere : 0u);
    key.keyReference = place.reference;
    key.modulusLength = static_cast<std::size_t>(place.modulusLength);
    key.path = PathOf(CEFInfo(m_directory.Application()).getPath());
    next.entry.Common().userConsent = isPrivate && place.needsConsent;
    // May throw for want of a login. CreatePrivateKey calls this before it sends anything of the
    // key, so the card's key places are still untouched then.
    if (isPrivate && place.isPrivate) // whatever the program wants
        Protect(next.entry);
}

CK_RV ObjectWriter::CreatePublicKey(NewObject& next) {
    const RsaPublicKey key = {WithoutLeadingZeros(next.given.Bytes(CKA_MODULUS)),
                              WithoutLeadingZeros(next.given.Bytes(CKA_PUBLIC_EXPONENT))};
    // A template without a modulus asks for a new pair. The card doesn't make it yet, as the
    // usages of the private key aren't known: CreatePrivateKey does that.
    const bool isGenerated = key.modulus.empty();
    // The modulus has lost its leading zeros, so its length gives the size: 256 bytes are 2048
    // bits. Without a modulus the program must name the size itself.
    const CK_ULONG bits = isGenerated ? next.given.Number(CKA_MODULUS_BITS, 0)
                                      : static_cast<CK_ULONG>(key.modulus.size()) * 8;
    Accept(bits != 0 && !key.exponent.empty(), CKR_TEMPLATE_INCOMPLETE);
    // Keeps the number within the range of an int for the call of ChoosePlace below.
    Accept(bits <= 0xFFFF, CKR_ATTRIBUTE_VALUE_INVALID);
    const CObjKeys_PKCS15* const privateHalf =
        isGenerated ? nullptr : FindHalf(CKO_PRIVATE_KEY, key.modulus);
    // When the private half is already on the card, the public one shares its place. Otherwise a
    // free place of this size is taken, without any wish for usages.
    const CObjKeyContainer place =
        privateHalf != nullptr ? PlaceOf(*privateHalf) : ChoosePlace(0, static_cast<int>(bits), 0);
    FillKey(next, place, 0, isGenerated);
    // A second copy gives the object that is already there, and the card isn't changed.
    if (privateHalf != nullptr && FindSame(next))
        return CKR_OK;
    // The card needs the numbers only for a key that it neither has nor will generate. In the
    // other cases just the entry is written.
    const bool isThere = isGenerated || privateHalf != nullptr;
    CK_RV rv = isThere ? CKR_OK : SetCardObjectPublicKey(place.reference, key);
    if (rv == CKR_OK)
        rv = Append(next);
    // Only the public key that was generated last waits for its private half; an older pair is
    // given up here.
    m_pair.reset();
    // Noted only once the entry is on the card. Its encoding is kept so that IsThere can recognise
    // it there.
    if (rv == CKR_OK && isGenerated)
        m_pair = Pair{place.reference, place.modulusLength, key.exponent, next.entry.Encode()};
    return rv;
}

const ObjectDirectory::ObjectList& ObjectWriter::AllOf(CK_OBJECT_CLASS objectClass) {
    const CK_RV rv = m_directory.ReadAll(objectClass);
    // ReadAll also fails when a single file can't be read. Then this throws, because the callers
    // draw conclusions from a key that isn't there.
    Accept(rv == CKR_OK, rv);
    return m_directory.Objects(objectClass);
}

// Some programs write the public half of a pair twice, and delete it once: the other one would
// stay, and keep the place.
bool ObjectWriter::FindSame(NewObject& next) {
    const ByteVector encoding = next.entry.Encode();
    for (const auto& object : AllOf(next.objectClass)) {
        // CreateObject hands out next.object, so the program gets the object that exists rather
        // than a second one.
        if (object->IsDescribedBy(encoding))
            next.object = object.get();
    }
    return next.object != nullptr;
}

CK_RV ObjectWriter::CreatePrivateKey(NewObject& next) {
    const RsaPublicKey key = {WithoutLeadingZeros(next.given.Bytes(CKA_MODULUS)),
                              WithoutLeadingZeros(next.given.Bytes(CKA_PUBLIC_EXPONENT))};
    const bool isGenerated = key.modulus.empty();
    // The private half of a generated pair needs the note that CreatePublicKey left. A key that
    // the program brings along needs its public exponent.
    Accept(isGenerated ? m_pair.has_value() : !key.exponent.empty(), CKR_TEMPLATE_INCOMPLETE);
    // The note is used up here, whatever happens next: after a failure the program has to begin
    // with the public key again.
    const std::optional<Pair> pair = std::exchange(m_pair, std::nullopt);
    Accept(!isGenerated || IsThere(*pair), CKR_DEVICE_MEMORY);
    // Read before the first command, so a missing or overlong number is refused while the card is
    // still unchanged.
    const std::optional<PrivateNumbers> numbers =
        isGenerated ? std::nullopt : std::optional<PrivateNumbers>(next.given);

    // Both halves of a pair have the same place.
    const CObjKeys_PKCS15* const half =
        isGenerated ? nullptr : FindHalf(CKO_PUBLIC_KEY, key.modulus);
    // 0 when there is no public half; ChoosePlace then has no place to prefer, and no entry is
    // corrected below.
    const unsigned char publicHalf = isGenerated       ? pair->reference
                                     : half != nullptr ? half->getReference()
                                                       : 0;
    const unsigned usage = WantedUsage(next.given);
    const int bits = isGenerated ? pair->bits : key.modulus.size() * 8;
    // The place of the public half is only a preference: now that the usages are known, another
    // one may suit better.
    const CObjKeyContainer place = ChoosePlace(usage, bits, publicHalf);
    FillKey(next, place, usage, isGenerated);
    // Append passes this to NoteUse.
    next.place.keyReference = place.reference;

    // A stored key takes two steps: the public numbers here, the private ones after that. A
    // generated key needs only its exponent.
    CK_RV rv = isGenerated ? GenerateKeyPair(place.reference, pair->exponent)
                           : SetCardObjectPublicKey(place.reference, key);
    if (rv == CKR_OK && numbers)
        rv = SetCardObjectPrivateKey(place.reference, *numbers);
    // If the public half was entered for place 2 and the private key got 4, the public entry is
    // changed to 4. This comes before Append, so no private entry is written while its public half
    // still names another place.
    if (rv == CKR_OK && publicHalf != 0 && publicHalf != place.reference)
        rv = UpdatePublicKeyReference(publicHalf, place.reference, next.moved);
    return rv == CKR_OK ? Append(next) : rv;
}

// The key of that class with that modulus; null when there is none. A public one counts only while
// the card doesn't list its private half.
const CObjKeys_PKCS15* ObjectWriter::FindHalf(CK_OBJECT_CLASS half, const ByteVectorBase& modulus) {
    std::set<int> listed;
    const auto list = [&](const DirectoryEntry& entry) { listed.insert(entry.Key().keyReference); };
    // Read from the card and not taken from the objects, as another program may have added a
    // private key. When a private half is sought, the set stays empty and excludes nothing.
    const CK_RV rv =
        half == CKO_PUBLIC_KEY ? m_directory.ForEachEntry(CKO_PRIVATE_KEY, list) : CKR_OK;
    Accept(rv == CKR_OK, rv);
    for (const auto& object : AllOf(half)) {
        const auto& key = static_cast<const CObjKeys_PKCS15&>(*object);
        ByteVector its;
        // The set is asked first, because the modulus may have to come from the card. A key whose
        // modulus can't be had is passed over.
        if (listed.count(key.getReference()) == 0 &&
            object->GetAttributeValue(CKA_MODULUS, its) == CKR_OK && its == modulus)
            return &key;
    }
    return nullptr;
}

// ---- Pairs of which there is only one half ----

// Those that were made here, and that nothing goes with: they are of no use to anybody. Public keys
// that a program has stored are.
std::list<CObjKeys_PKCS15*> ObjectWriter::FindHalfPairs() {
    std::list<CObjKeys_PKCS15*> halves;
    // Begins with all generated public keys that can be deleted; each keepFor below then strikes
    // out those that something goes with.
    for (const auto& object : AllOf(CKO_PUBLIC_KEY)) {
        if ((object->Entry().Key().accessFlags & KEY_LOCAL) != 0 && !object->getIsWriteProtected())
            halves.push_back(static_cast<CObjKeys_PKCS15*>(object.get()));
    }
    const auto keepFor = [&](CK_OBJECT_CLASS objectClass, const auto& goesWith) {
        const CK_RV rv = m_directory.ForEachEntry(objectClass, [&](const DirectoryEntry& entry) {
            halves.remove_if([&](const CObjKeys_PKCS15* half) { return goesWith(entry, *half); });
        });
        // If only part of the entries could be read, something that goes with a half might be
        // missing. So the search ends here, and FindHalfPair answers null.
        Accept(rv == CKR_OK, rv);
    };
    const auto hasId = [](const P15Id& id, const CObjKeys_PKCS15& half) {
        // Two empty IDs are equal but connect nothing, so they don't count.
        return id.length != 0 && BytesOf(id) == BytesOf(half.Entry().Key().id);
    };
    keepFor(CKO_PRIVATE_KEY, [&](const DirectoryEntry& entry, const CObjKeys_PKCS15& half) {
        return entry.Key().keyReference == half.getReference() || hasId(entry.Key().id, half);
    });
    keepFor(CKO_CERTIFICATE, [&](const DirectoryEntry& entry, const CObjKeys_PKCS15& half) {
        return hasId(entry.Certificate().id, half);
    });
    keepFor(CKO_PUBLIC_KEY, [&](const DirectoryEntry& entry, const CObjKeys_PKCS15& half) {
        // The half meets its own entry here, too, and IsDescribedBy keeps it from striking itself
        // out. Only a different public key at the same place does that.
        return entry.Key().keyReference == half.getReference() &&
               !half.IsDescribedBy(entry.Encode());
    });
    return halves;
}

CTokObject_PKCS15* ObjectWriter::FindHalfPair(const AttributeList& attributes) try {
    const ObjectTemplate given(attributes);
    const int modulusLength = WithoutLeadingZeros(given.Bytes(CKA_MODULUS)).size();
    // As in CreatePublicKey, the modulus gives the size, and CKA_MODULUS_BITS counts only without
    // one.
    const CK_ULONG bits = modulusLength != 0 ? static_cast<CK_ULONG>(modulusLength) * 8
                                             : given.Number(CKA_MODULUS_BITS, 0);
    const bool isForKey = bits != 0 && bits <= 0xFFFF;
    // A private key or certificate that can't be seen might belong to the half. So the answer is
    // null while a login is missing or an entry can't be decoded. Data objects don't matter here,
    // hence the start at CKO_CERTIFICATE.
    if (!isForKey || m_files.NeedsLogin() || !m_directory.KnowsAllEntries(CKO_CERTIFICATE))
        return nullptr;
    for (CObjKeys_PKCS15* const half : FindHalfPairs()) {
        // A half is of interest only if its own place would suit the new key in size and usage, so
        // its reference is sought among the places that fit.
        for (const CObjKeyContainer& place :
             FindPlaces(WantedUsage(given), static_cast<int>(bits), half->getReference())) {
            if (place.reference == half->getReference())
                return half;
        }
    }
    return nullptr;
} catch (const RefusedTemplate&) {
    // This only looks for a half to make use of, so a template or card that refuses means that
    // there is none.
    return nullptr;
}

// Another program may have taken it for one that was never finished.
bool ObjectWriter::IsThere(const Pair& pair) {
    int count = 0;
    const CK_RV rv = m_directory.ForEachEntry(CKO_PUBLIC_KEY, [&](const DirectoryEntry& entry) {
        // Compares the whole encoding: another key at the same reference doesn't pass for this
        // one.
        count += entry.Encode() == pair.entry ? 1 : 0;
    });
    // A failure counts as not there, so CreatePrivateKey doesn't generate a key whose public entry
    // may be gone.
    return rv == CKR_OK && count != 0;
}

CK_RV ObjectWriter::UpdatePublicKeyReference(unsigned char from, unsigned char to,
                                             std::list<CTokObject*>& moved) {
    for (CEFInfo& file : m_directory.Files(CKO_PUBLIC_KEY)) {
        const CK_RV rv = m_directory.ChangeEntries(
            CKO_PUBLIC_KEY, file,
            [&](EntryFile& entries) -> CK_RV {
                // Goes through a copy, since Replace changes the list that Entries refers to.
                for (const EntryFile::Entry each : std::vector(entries.Entries())) {
                    const auto entry = DirectoryEntry::Decode(CKO_PUBLIC_KEY, entries.At(each));
                    if (!entries.IsCurrent(each) || entry == nullptr ||
                        entry->Key().keyReference != from)
                        continue;
                    entry->Key().keyReference = to;
                    // Ends with the first entry that fits, so at most one is changed in each file.
                    // In a file without any, `work` changes nothing and reports success.
                    return entries.Replace(each.offset, entry->Encode());
                }
                return CKR_OK;
            },
            moved);
        // The list may name files that the card doesn't have; these can't hold the entry.
        if (rv != CKR_OK && !file.getIsMissing())
            return rv;
    }
    return CKR_OK;
}

// Commands for keys always come through the channel. Some want the PIN, too.
CK_RV ObjectWriter::SendKeyPart(const std::function<void(ResponseApdu&)>& command) {
    ResponseApdu response;
    if (!m_files.MayWrite())
        return TOK_RESULT(CKR_DEVICE_ERROR);
    command(response);
    // `command` may run twice, so it must be repeatable. MayWrite is asked again because the PIN
    // check came in between. Without the PIN the first answer stays and becomes the result below.
    if (response.GetSw() == kNeedsPin && m_pins.CheckPinValidation(true) && m_files.MayWrite())
        command(response);
    return response.IsSuccess() ? CKR_OK : TOK_RESULT(m_files.RefusalOf(response));
}

// The card takes the modulus as a number with a sign.
CK_RV ObjectWriter::SetCardObjectPublicKey(unsigned char reference, const RsaPublicKey& key) {
    // A modulus that begins with C1 goes out as 00 C1; without the zero its top bit would make it
    // negative.
    auto modulus = ByteVector::Zeros(1);
    modulus += key.modulus;
    return SendKeyPart([&](ResponseApdu& response) {
        m_token.getSCU()->PutDataPublicKeyDST(reference, modulus, key.exponent, response);
    });
}

CK_RV ObjectWriter::SetCardObjectPrivateKey(unsigned char reference,
                                            const PrivateNumbers& numbers) {
    const std::pair<CardObject::KeyCRTElement, const ByteVector&> elements[] = {
        {CardObject::PrimeP, numbers.p},
        {CardObject::PrimeQ, numbers.q},
        {CardObject::ExponentDP, numbers.dP},
        {CardObject::ExponentDQ, numbers.dQ},
        {CardObject::CoefficientQInv, numbers.qInv},
    };
    // Each number has a command of its own. After a failure the key is incomplete on the card, but
    // CreatePrivateKey then writes no entry, so it doesn't become an object.
    for (const auto& element : elements) {
        const CK_RV rv = SendKeyPart([&](ResponseApdu& response) {
            m_token.getSCU()->PutDataPrivateKeyDST(reference, element.first, element.second,
                                                   response);
        });
        if (rv != CKR_OK)
            return rv;
    }
    return CKR_OK;
}

CK_RV ObjectWriter::GenerateKeyPair(unsigned char reference, const ByteVector& exponent) {
    const CK_RV rv = SendKeyPart([&](ResponseApdu& response) {
        // The new modulus isn't fetched here: ObjectDirectory asks the card for it when an object
        // needs it.
        m_token.getSCU()->GeneratePublicKeyPair(reference, exponent, response);
    });
    if (rv != CKR_OK)
        TOK_ERROR("SCU::GeneratePublicKeyPair failed.", rv);
    // Callers get CKR_FUNCTION_FAILED in place of CKR_DEVICE_ERROR, which SendKeyPart also gives
    // when MayWrite says no. Other results pass unchanged.
    return rv == CKR_DEVICE_ERROR ? CKR_FUNCTION_FAILED : rv;
}
