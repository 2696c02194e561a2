// The objects of a slot's card, and how new ones come to it.
#include "TokenIASVL/SRC/Objects/Certificate.h"
#include "TokenIASVL/SRC/Objects/DataObject.h"
#include "TokenIASVL/SRC/Objects/KeyAttributes.h"
#include "TokenIASVL/SRC/Objects/PrivateKey.h"
#include "TokenIASVL/SRC/Objects/PublicKey.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace TokenIAS {

namespace {

// What the user's data want shows whether the card still takes him for logged in. Others may be for
// somebody else, and their values may be lost.
bool IsUsers(const IAS::IDataObject& data) {
    const IAS::ProtectionClass readers = data.protectionClass(IAS::CCioAccessControlRule::Read);
    return data.priv() && (readers == IAS::kUserRole || readers == IAS::kUserOrAdministrator);
}

void CheckLogin(const IAS::IDataObject& data) {
    const int access = IAS::CCioAccessControlRule::Read;
    data.card().establishSC(data.cia(), data.securityCondition(access), false);
}

// What the card lists of one kind. A list that is damaged counts as an empty one here, so that the
// others can be used; those who write to the card are still refused.
template <typename List>
auto Listed(List list) -> decltype(list()) {
    try {
        return list();
    } catch (const VC::CardFrameworkException& failure) {
        const std::string text = failure.GetDebugMessage();
        for (const char* const damage :
             {VC::ExcFormatDecodingError, VC::ExcBERDataOverflow, VC::ExcBEREmptyOctet,
              VC::ExcBERIllegalClass, VC::ExcBERInconsistentDataLength, VC::ExcBERTagValueOverflow,
              VC::ExcBERUnexpectedEndOfOctet, VC::ExcBERUnexpectedIndefiniteLength})
            if (text == damage)
                return {};
        throw;
    }
}

// Whether it's the public key of the template, with the same names. One that the template lacks is
// an empty one.
bool IsSameKey(const CObject& object, const Template& given) {
    std::map<CK_ATTRIBUTE_TYPE, VC::ByteVector> wanted = {{CKA_ID, VC::ByteVector()},
                                                          {CKA_LABEL, VC::ByteVector()}};
    bool hasValue = false;
    for (const CK_ATTRIBUTE& attribute : given) {
        const bool isValue = attribute.type == CKA_MODULUS || attribute.type == CKA_EC_POINT;
        hasValue |= isValue;
        if (isValue || wanted.count(attribute.type) != 0)
            wanted[attribute.type] =
                attribute.type == CKA_MODULUS ? WithoutLeadingZeros(attribute) : AsBytes(attribute);
    }
    const auto isIts = [&](const auto& each) { return object.asBytes(each.first) == each.second; };
    try {
        return hasValue && std::all_of(wanted.begin(), wanted.end(), isIts);
    } catch (const CkException&) {
        return false; // it's of the other kind
    }
}

} // namespace

// ---- Reading them from the card ----

void CSlot::Private::clearObjects() {
    objects.clear();
    returnedHandles.clear();
    publicLoaded = privateLoaded = false;
}

void CSlot::Private::loadObjects(CSlot& slot, bool isPrivate) {
    const unsigned marker = Card().marker(IAS::ObjectsMarker);
    if (marker != objectMarker) {
        clearObjects();
        objectMarker = marker;
    }
    bool& isLoaded = isPrivate ? privateLoaded : publicLoaded;
    if (isLoaded || (isPrivate && loginState != UserLoggedIn))
        return;

    const auto self = slot.shared_from_this();
    const IAS::AccessClass access = isPrivate ? IAS::ACCESS_PRIVATE : IAS::ACCESS_PUBLIC;
    std::vector<std::shared_ptr<CObject>> found;
    const auto allData = Listed([&] { return Card().enumDataObjects(cia, access); });
    for (const auto& data : allData)
        found.push_back(std::make_shared<CDataObject>(self, data));
    const auto users = std::find_if(allData.begin(), allData.end(),
                                    [](const auto& data) { return IsUsers(*data); });
    if (isPrivate && users != allData.end())
        CheckLogin(**users);
    for (const auto& certificate : Listed([&] { return Card().enumCertificates(cia, access); }))
        found.push_back(std::make_shared<CCertificate>(self, certificate));
    for (const auto& key : Listed([&] { return Card().enumPublicKeys(cia, access); }))
        found.push_back(std::make_shared<CPublicKey>(self, key));
    for (const auto& key : Listed([&] { return Card().enumPrivateKeys(cia, access); }))
        found.push_back(std::make_shared<CPrivateKey>(self, key));
    for (std::shared_ptr<CObject>& object : found)
        objects[HandleOf(*object)] = std::move(object);
    isLoaded = true;
}

// ---- Their handles ----

CK_OBJECT_HANDLE CSlot::Private::HandleOf(const CObject& object) const {
    const CK_OBJECT_HANDLE number = object.handle();
    const auto same = std::find_if(programsKnow.begin(), programsKnow.end(),
                                   [&](const auto& each) { return each.second.number == number; });
    return same != programsKnow.end() ? same->first : number;
}

// Its identity is empty also when it can't be read.
CSlot::Private::Known CSlot::Private::KnownFrom(const CSlot& slot, const CObject& object) {
    Known known = {object.handle(), object.objClass(), object.priv(), {}};
    slot.PassOver([&] { known.identity = object.identity(); });
    return known;
}

// After a success, which a failure here doesn't undo: the handle then ends when others write to the
// card.
void CSlot::Remember(CK_OBJECT_HANDLE handle) const noexcept {
    Private& self = *m_private;
    try {
        const Private::Known described = Private::KnownFrom(*this, *self.objects.at(handle));
        // One that was the same has been deleted.
        for (auto each = self.programsKnow.begin(); each != self.programsKnow.end();) {
            const bool isGone = self.privateLoaded && self.objects.count(each->first) == 0 &&
                                each->second.IsSame(described);
            each = isGone ? self.programsKnow.erase(each) : std::next(each);
        }
        self.programsKnow[handle] = described;
    } catch (...) {
        self.deviceError = 0;
        self.lastCkError = CKR_OK;
    }
}

// When somebody has written to the card who shares nothing with this process, all objects come with
// other numbers. Gives those of the class the handles that programs have for them.
void CSlot::Recognise(CK_OBJECT_CLASS objectClass) const {
    auto& objects = m_private->objects;
    auto& known = m_private->programsKnow;
    const auto isMissing = [&](const auto& each) {
        return each.second.objectClass == objectClass && objects.count(each.first) == 0;
    };
    if (std::none_of(known.begin(), known.end(), isMissing))
        return;
    std::vector<CK_OBJECT_HANDLE> unknown;
    for (const auto& [number, object] : objects) {
        if (object->objClass() == objectClass && known.count(number) == 0)
            unknown.push_back(number);
    }
    for (const CK_OBJECT_HANDLE number : unknown) {
        const Private::Known described = Private::KnownFrom(*this, *objects.at(number));
        const auto isSame = [&](const auto& each) {
            return isMissing(each) && each.second.IsSame(described);
        };
        if (std::count_if(known.begin(), known.end(), isSame) != 1) // else it may be either
            continue;
        const auto same = std::find_if(known.begin(), known.end(), isSame);
        same->second.number = number;
        auto object = objects.extract(number);
        object.key() = same->first;
        objects.insert(std::move(object));
    }
}

// ---- Finding them ----

CObject& CSlot::getObject(CK_OBJECT_HANDLE handle, CK_RV missing) const {
    const auto known = m_private->programsKnow.find(handle);
    if (known != m_private->programsKnow.end())
        Recognise(known->second.objectClass);
    const auto found = m_private->objects.find(handle);
    // The login may have ended just now.
    const bool isWaiting = known != m_private->programsKnow.end() && known->second.isPrivate;
    Check(!isWaiting || loginState() == UserLoggedIn, CKR_USER_NOT_LOGGED_IN);
    Check(found != m_private->objects.end(), missing);
    Check(!found->second->priv() || loginState() == UserLoggedIn, missing);
    return *found->second;
}

CK_OBJECT_HANDLE CSlot::findObject(const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate) {
    return Private::Run(*this, [&]() -> CK_OBJECT_HANDLE {
        for (const CK_OBJECT_CLASS each :
             {CKO_DATA, CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
            if (objectClass == nullptr || *objectClass == each)
                Recognise(each);
        }
        for (const auto& [handle, object] : m_private->objects) {
            const bool isHidden = object->priv() && loginState() != UserLoggedIn;
            const bool isOther =
                (objectClass != nullptr && *objectClass != object->objClass()) ||
                (isPrivate != nullptr && (*isPrivate != CK_FALSE) != object->priv());
            if (!isHidden && !isOther && m_private->returnedHandles.insert(handle).second)
                return handle;
        }
        const bool isPublicSearch = isPrivate != nullptr && *isPrivate == CK_FALSE;
        Check(loginState() != UserMustChangePin || isPublicSearch, CKR_PIN_EXPIRED);
        return 0;
    });
}

void CSlot::readObject(CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes, CK_ULONG* count,
                       CK_ULONG maxCount) const {
    Private::Run(*this, [&] {
        const CObject& object = getObject(handle, CKR_OBJECT_HANDLE_INVALID);
        if (*count != 0) {
            // After a failure the caller's buffers still have their lengths, for another attempt.
            std::vector<CK_ATTRIBUTE> read(attributes, attributes + *count);
            if (read.size() == 1)
                ReadAlone(object, read.front());
            else
                std::for_each(read.begin(), read.end(),
                              [&](CK_ATTRIBUTE& attribute) { ReadAttribute(object, attribute); });
            std::copy(read.begin(), read.end(), attributes);
            return;
        }
        const std::vector<CK_ATTRIBUTE_TYPE> types = object.types();
        const CK_ULONG listed = std::min<CK_ULONG>(maxCount, types.size());
        for (CK_ULONG i = 0; i < listed; ++i) {
            CK_ATTRIBUTE length = {types[i], nullptr, 0};
            ReadAttribute(object, length);
            attributes[i].type = length.type;
            attributes[i].ulValueLen = length.ulValueLen;
        }
        Remember(handle);
        // Who has looked in vain gets the same question once more.
        Check(!wasLookInVain(), CKR_FUNCTION_FAILED);
        *count = listed;
    });
}

// What can't be read gets no length.
void CSlot::ReadAttribute(const CObject& object, CK_ATTRIBUTE& attribute) const {
    if (!PassOver([&] { object.getAttribute(attribute.type).getAttribute(attribute); }))
        attribute.ulValueLen = CK_UNAVAILABLE_INFORMATION;
}

// For who wants this one: that it can't be read now mustn't look like an empty value. What the card
// refuses is no failure of the card, and others can still be read.
void CSlot::ReadAlone(const CObject& object, CK_ATTRIBUTE& attribute) const {
    try {
        object.getAttribute(attribute.type).getAttribute(attribute);
    } catch (const CkException& failure) {
        const CK_RV rv = failure.rv();
        if (rv != CKR_ATTRIBUTE_TYPE_INVALID && rv != CKR_BUFFER_TOO_SMALL)
            throw CkException(rv == CKR_DEVICE_ERROR ? CKR_FUNCTION_FAILED : rv);
        m_private->lastCkError = CKR_OK;
        attribute.ulValueLen = CK_UNAVAILABLE_INFORMATION;
    }
}

// False for what can't be read. That is no failure of the call, unless nothing can be read, or all
// could be at the next attempt.
template <typename Read>
bool CSlot::PassOver(Read read) const {
    try {
        read();
        return true;
    } catch (const CkException& failure) {
        if (failure.rv() == CKR_DEVICE_REMOVED || wasCardReset() || wasLookInVain())
            throw;
        m_private->lastCkError = CKR_OK;
        return false;
    }
}

// ---- Changing them ----

// Programs log in and try again only if they are told that this is what is missing.
void CSlot::Private::CheckWritable() const {
    Check(!Card().isReadOnly(cia), CKR_TOKEN_WRITE_PROTECTED);
    Check(loginState != LoggedOut || !Card().isPublicReadOnly(cia), CKR_USER_NOT_LOGGED_IN);
    Check(loginState != UserMustChangePin, CKR_PIN_EXPIRED);
}

// Before each write: it replaces what the card tells of them.
bool CSlot::FindUntoldChanges() {
    const unsigned before = m_private->objectMarker;
    m_private->Card().findUntoldChanges();
    LoadObjects();
    return m_private->objectMarker != before;
}

// A program in a container may have put another object in the place of this one, and called it the
// same. What has nothing to be recognised by would be lost.
CObject& CSlot::GetToChange(CK_OBJECT_HANDLE handle) {
    m_private->CheckWritable();
    const auto known = m_private->programsKnow.find(handle);
    const bool isAnew = known != m_private->programsKnow.end() && !known->second.identity.empty() &&
                        FindUntoldChanges();
    CObject& object = getObject(handle, CKR_OBJECT_HANDLE_INVALID);
    // The other one may have the same record, and with it the same number.
    Check(!isAnew || Private::KnownFrom(*this, object).IsSame(known->second),
          CKR_OBJECT_HANDLE_INVALID);
    return object;
}

void CSlot::changeObject(CK_OBJECT_HANDLE handle, const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    Private::Run(*this, [&] {
        CObject& object = GetToChange(handle);
        object.changeAttributes(attributes, count);
        m_private->hasChangedCard = true;
        Remember(handle);
    });
}

void CSlot::destroyObject(CK_OBJECT_HANDLE handle) {
    Private::Run(*this, [&] {
        CObject& object = GetToChange(handle);
        object.deleteTokenObject();
        m_private->hasChangedCard = true;
        m_private->objects.erase(handle);
        m_private->programsKnow.erase(handle);
        m_private->returnedHandles.erase(handle);
    });
}

CK_OBJECT_HANDLE CSlot::createObject(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Private::Run(*this, [&] {
        m_private->CheckWritable();
        const CK_OBJECT_CLASS objectClass =
            AsULong(Template(attributes, count).find(CKA_CLASS, CKR_TEMPLATE_INCOMPLETE));
        const bool isSecondHalf =
            objectClass == CKO_PRIVATE_KEY && m_private->keyGenerationEnds > 0;
        if (!isSecondHalf)
            FindUntoldChanges();
        // Some programs write the public half of a pair twice, and delete it once: the other one
        // would stay, and keep the pair's place.
        for (const auto& [known, key] : m_private->objects) {
            if (objectClass == CKO_PUBLIC_KEY && key->objClass() == CKO_PUBLIC_KEY &&
                IsSameKey(*key, {attributes, count}))
                return known;
        }
        std::shared_ptr<CObject> object = MakeObject(objectClass, attributes, count);
        const CK_OBJECT_HANDLE handle = object->handle();
        m_private->objects[handle] = std::move(object);
        m_private->hasChangedCard = true;
        m_private->returnedHandles.insert(handle); // the caller knows it
        Remember(handle);
        return handle;
    });
}

std::shared_ptr<CObject> CSlot::MakeObject(CK_OBJECT_CLASS objectClass,
                                           const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    const auto self = shared_from_this();
    switch (objectClass) {
    case CKO_DATA:
        return std::make_shared<CDataObject>(self, attributes, count);
    case CKO_CERTIFICATE:
        return std::make_shared<CCertificate>(self, attributes, count);
    case CKO_PUBLIC_KEY: {
        m_private->keyGeneration.reset();
        auto key = std::make_shared<CPublicKey>(self, attributes, count);
        // The private key must come in the next transaction: any other call ends the generation.
        m_private->keyGeneration = key->generation();
        m_private->keyGenerationEnds = 2;
        return key;
    }
    case CKO_PRIVATE_KEY: {
        const bool isGenerated = m_private->keyGeneration && m_private->keyGenerationEnds > 0;
        m_private->keyGenerationEnds = 0;
        return std::make_shared<CPrivateKey>(self, attributes, count,
                                             isGenerated ? &*m_private->keyGeneration : nullptr);
    }
    default:
        throw CkException(CKR_ATTRIBUTE_VALUE_INVALID);
    }
}

void CSlot::generateKeyPair(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE publicKey,
                            CK_OBJECT_HANDLE privateKey) {
    Private::Run(*this, [&] {
        CObject& target = getObject(publicKey, CKR_KEY_HANDLE_INVALID);
        const CObject& source = getObject(privateKey, CKR_KEY_HANDLE_INVALID);
        Check(target.objClass() == CKO_PUBLIC_KEY && source.objClass() == CKO_PRIVATE_KEY,
              CKR_KEY_HANDLE_INVALID);
        Check(mechanism.mechanism == CKM_RSA_PKCS_KEY_PAIR_GEN ||
                  mechanism.mechanism == CKM_EC_KEY_PAIR_GEN,
              CKR_MECHANISM_INVALID);
        Check(m_private->keyGeneration.has_value(), CKR_FUNCTION_FAILED);
        const KeyGenParameters made = *m_private->keyGeneration;
        const bool isRsa = mechanism.mechanism == CKM_RSA_PKCS_KEY_PAIR_GEN;
        Check(made.keyType == (isRsa ? IAS::RsaKeyType : IAS::EcKeyType) &&
                  !(isRsa ? made.modulus : made.point).empty(),
              CKR_FUNCTION_FAILED);

        CAttribute first(isRsa ? CKA_MODULUS : CKA_EC_PARAMS);
        CAttribute second(isRsa ? CKA_PUBLIC_EXPONENT : CKA_EC_POINT);
        first.setBytes(isRsa ? made.modulus : CurveParameters(made.curve));
        second.setBytes(isRsa ? made.publicExponent : made.point);
        const CK_ATTRIBUTE value[] = {first.Pointer(), second.Pointer()};
        target.changeAttributes(value, std::size(value));
        m_private->hasChangedCard = true;
        Remember(publicKey);
    });
}

} // namespace TokenIAS
