/*
 * Carries out what all objects on a card have in common: reading attributes, changing them,
 * creating and deleting. Calls to the card run inside OnCard, which locks the slot and turns the
 * card's failures into CkExceptions, and the derived class is asked only for what isn't common.
 * Changes and creation are bracketed by beginUpdate and endUpdate, and undone by cancelUpdate or
 * destroy when something throws. The flags are kept in m_flags and read again after each
 * successful update.
 */
#include "TokenIASVL/SRC/Objects/Object.h"

#include "TokenIASVL/SRC/Errors/CkException.h"

#include <algorithm>
#include <utility>

namespace TokenIAS {

namespace {

// The card demands a login for what its user may not write.
template <typename Work>
void Writing(Work work) {
    // Must be wrapped around OnCard, not put inside it: only there has the card's failure become a
    // CkException whose code can be compared.
    try {
        work();
    } catch (const CkException& failure) {
        if (failure.rv() == CKR_USER_NOT_LOGGED_IN)
            throw CkException(CKR_TOKEN_WRITE_PROTECTED);
        throw;
    }
}

} // namespace

CObject::CObject(const std::shared_ptr<ObjectSlot>& slot, std::shared_ptr<IAS::ICardObject> object)
    : m_slot(slot), m_object(std::move(object)) {
    // Read once, so that priv() and modifiable() need neither the card nor the slot afterwards.
    // OnCard already works here because m_slot and m_object are initialised by then.
    OnCard([&](ObjectSlot&) { m_flags = FlagsOf(*m_object); });
}

CObject::Flags CObject::FlagsOf(const IAS::ICardObject& object) {
    return {object.priv(), object.modifiable(), object.destroyable()};
}

std::shared_ptr<ObjectSlot> CObject::Slot() const {
    // The shared pointer that is returned keeps the slot alive for as long as the caller works
    // with it.
    std::shared_ptr<ObjectSlot> slot = m_slot.lock();
    Check(slot != nullptr, CKR_DEVICE_REMOVED);
    return slot;
}

void CObject::Rethrow(const ObjectSlot& slot, const VC::CardFrameworkException& failure) {
    throw CkException(slot.asCkError(failure));
}

// ---- Attributes ----

std::vector<CK_ATTRIBUTE_TYPE> CObject::types() const {
    std::vector<CK_ATTRIBUTE_TYPE> types = {CKA_CLASS,      CKA_TOKEN,    CKA_PRIVATE,
                                            CKA_MODIFIABLE, CKA_COPYABLE, CKA_DESTROYABLE,
                                            CKA_LABEL};
    const std::vector<CK_ATTRIBUTE_TYPE> own = OwnTypes();
    types.insert(types.end(), own.begin(), own.end());
    return types;
}

CAttribute CObject::getAttribute(CK_ATTRIBUTE_TYPE type) const {
    CAttribute attribute(type);
    // Even the constant answers go through OnCard, so every attribute fails with
    // CKR_DEVICE_REMOVED once the slot has gone.
    OnCard([&](ObjectSlot&) {
        switch (type) {
        case CKA_CLASS:
            return attribute.setULong(objClass());
        case CKA_TOKEN:
            return attribute.setBool(true);
        case CKA_PRIVATE:
            return attribute.setBool(priv());
        case CKA_MODIFIABLE:
            return attribute.setBool(modifiable());
        case CKA_COPYABLE:
            return attribute.setBool(false);
        case CKA_DESTROYABLE:
            return attribute.setBool(m_flags.destroyable);
        case CKA_LABEL:
            return attribute.setString(m_object->label());
        default:
            return Read(attribute);
        }
    });
    return attribute;
}

CK_OBJECT_HANDLE CObject::handle() const {
    return OnCard([&](ObjectSlot&) { return m_object->handle(); });
}

CObject::Identity CObject::identity() const {
    Identity identity = OnCard([&](ObjectSlot&) { return ReadIdentity(); });
    // One part that isn't empty is enough. Three empty parts become an Identity without parts, so
    // callers need only test whether it is empty.
    const bool isTold = std::any_of(identity.begin(), identity.end(),
                                    [](const VC::ByteVector& part) { return !part.empty(); });
    return isTold ? identity : Identity();
}

void CObject::changeAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    Writing([&] {
        OnCard([&](ObjectSlot&) {
            // Comes before beginUpdate, so a refusal has no update to cancel.
            Check(modifiable(), CKR_ACTION_PROHIBITED);
            m_object->beginUpdate();
            try {
                Change({attributes, count});
                m_object->endUpdate();
                // The update may have changed what the card says of the object, so the cached
                // flags are refreshed.
                m_flags = FlagsOf(*m_object);
            } catch (...) {
                m_object->cancelUpdate();
                throw;
            }
        });
    });
}

// Stages the template in its own order and leaves the undoing to changeAttributes. If a label is
// followed by CKA_TOKEN, the label has been staged already when this throws, and cancelUpdate has
// to drop it.
void CObject::Change(const Template& attributes) {
    BeginStaging();
    for (const CK_ATTRIBUTE& attribute : attributes) {
        switch (attribute.type) {
        case CKA_CLASS:
        case CKA_TOKEN:
        case CKA_PRIVATE:
        case CKA_MODIFIABLE:
        case CKA_COPYABLE:
        case CKA_DESTROYABLE:
            throw CkException(CKR_ATTRIBUTE_READ_ONLY);
        case CKA_LABEL:
            m_object->label(AsString(attribute));
            break;
        default:
            Stage(attribute);
        }
    }
    // Left until the whole template is known, since attributes that depend on each other may come
    // in any order.
    FinishStaging();
}

void CObject::deleteTokenObject() {
    Writing([&] { OnCard([&](ObjectSlot&) { m_object->destroy(); }); });
}

// ---- New objects ----

bool CObject::TakeCommon(const CK_ATTRIBUTE& attribute, CK_OBJECT_CLASS objectClass,
                         NewObject& common) {
    switch (attribute.type) {
    case CKA_CLASS:
        // A template may leave out the class, but if it names one it must be that of the object
        // being made.
        Check(AsULong(attribute) == objectClass, CKR_FUNCTION_FAILED);
        return true;
    case CKA_TOKEN:
        Check(AsBool(attribute), CKR_FUNCTION_FAILED);
        return true;
    case CKA_PRIVATE:
        common.isPrivate = AsBool(attribute);
        return true;
    case CKA_MODIFIABLE:
        common.isModifiable = AsBool(attribute);
        return true;
    case CKA_COPYABLE:
    case CKA_DESTROYABLE:
        // The value itself is dropped: CKA_COPYABLE always reads as false later, and
        // CKA_DESTROYABLE is what the card says.
        AsBool(attribute);
        return true;
    case CKA_LABEL:
        common.label = AsString(attribute);
        return true;
    default:
        return false;
    }
}

// Expects a card object that was just made. All steps, beginUpdate included, are inside the try,
// so a failure in any of them destroys the object again.
void CObject::Write(const std::shared_ptr<IAS::ICardObject>& object, const NewObject& common,
                    const std::function<void()>& set, const std::function<void()>& finish) {
    try {
        object->beginUpdate();
        object->label(common.label);
        set();
        object->modifiable(common.isModifiable);
        object->endUpdate();
        m_flags = FlagsOf(*object); // public keys are everybody's, whatever the template says
        // Runs after the update has ended, yet its failure still removes the object from the card.
        finish();
    } catch (...) {
        try {
            object->destroy();
        } catch (const VC::CardFrameworkException&) {
            // The first failure is the one to tell of.
        }
        // Throws the failure of the outer catch again, as the inner one has been dealt with by
        // now.
        throw;
    }
    // Set only after success, so m_object never refers to an object that was destroyed here.
    m_object = object;
}

bool CObject::validRsaKeySize(int bits) {
    // Only these exact sizes pass: 2048 does, 2047 and 2560 don't.
    constexpr int kSizes[] = {1024, 1536, 2048, 3072, 4096};
    return std::find(std::begin(kSizes), std::end(kSizes), bits) != std::end(kSizes);
}

} // namespace TokenIAS
