// An object on a card as PKCS#11 shows it: a class, a handle and attributes.
#pragma once

#include "IAS/SRC/Card/StoredObjects.h"
#include "TokenIASVL/SRC/Objects/Attribute.h"
#include "TokenIASVL/SRC/Objects/ObjectSlot.h"

#include <functional>
#include <memory>
#include <vector>

namespace TokenIAS {

// Used by one thread at a time, within transactions on the card. All failures are CkExceptions:
// those of the card as the slot translates them, and CKR_DEVICE_REMOVED once the slot has gone,
// which the object doesn't keep alive.
class CObject {
public:
    virtual ~CObject() = default;
    CObject(const CObject&) = delete;
    CObject& operator=(const CObject&) = delete;

    virtual CK_OBJECT_CLASS objClass() const = 0;
    // What a program that reads the whole object gets to see, in this order.
    std::vector<CK_ATTRIBUTE_TYPE> types() const;

    // Throws CKR_ATTRIBUTE_TYPE_INVALID for what the object doesn't have.
    CAttribute getAttribute(CK_ATTRIBUTE_TYPE type) const;
    bool asBool(CK_ATTRIBUTE_TYPE type) const { return getAttribute(type).asBool(); }
    VC::ByteVector asBytes(CK_ATTRIBUTE_TYPE type) const { return getAttribute(type).asBytes(); }

    // The card object's number for it: the same in all of the user's processes, and another one
    // when somebody has written to the card who shares nothing with them.
    CK_OBJECT_HANDLE handle() const;
    // What makes it this object and no other, wherever the card has it and whatever it is called: a
    // key's public half, a certificate. Data go by their names. Empty when the card doesn't tell.
    using Identity = std::vector<VC::ByteVector>;
    Identity identity() const;
    bool priv() const { return m_flags.priv; }
    bool modifiable() const { return m_flags.modifiable; }

    // All of the template is written to the card, or nothing. A card that wants a login is a
    // write-protected one here and in the next function.
    void changeAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count);
    // Deletes it from the card. Nothing else may be done with this object then.
    void deleteTokenObject();

    static bool validRsaKeySize(int bits);

protected:
    // One that is on the card. `object` is a shared pointer to the interface of its class.
    CObject(const std::shared_ptr<ObjectSlot>& slot, std::shared_ptr<IAS::ICardObject> object);
    // One that is to be created: the constructor of the class then calls Create.
    explicit CObject(const std::shared_ptr<ObjectSlot>& slot) : m_slot(slot) {}

    // What templates say of objects of any class.
    struct NewObject {
        bool isPrivate = false;
        bool isModifiable = true;
        std::string label;
    };
    // Takes in what belongs to NewObject; false for the attributes of the class itself. Throws
    // CKR_FUNCTION_FAILED for another class, or an object that isn't for the card.
    static bool TakeCommon(const CK_ATTRIBUTE& attribute, CK_OBJECT_CLASS objectClass,
                           NewObject& common);

    // Who may read and change a new certificate or data object.
    static IAS::ProtectionClass ReadClassOf(const NewObject& common) {
        return common.isPrivate ? IAS::kUserRole : IAS::PROT_FREE;
    }
    static IAS::ProtectionClass UpdateClassOf(const NewObject& common, const IAS::ICard& card,
                                              int cia) {
        return common.isPrivate || card.isPublicReadOnly(cia) ? IAS::kUserRole : IAS::PROT_FREE;
    }

    // Writes a new object to the card, which `make(card, application)` has the card object make:
    // the label, what `set(object)` sets, and whether it can be modified. Then calls
    // `finish(object)`. After a failure, of that too, nothing is left of it there.
    template <typename Make, typename Set, typename Finish>
    auto Create(const NewObject& common, Make make, Set set, Finish finish) {
        return OnCard([&](ObjectSlot& slot) {
            const auto object = make(*slot.iasCard(), slot.ciaId());
            Write(
                object, common, [&] { set(*object); }, [&] { finish(*object); });
            return object;
        });
    }
    template <typename Make, typename Set>
    auto Create(const NewObject& common, Make make, Set set) {
        return Create(common, make, set, [](const auto&) {});
    }

    // Calls `work(slot)`, and throws what it throws as a CkException.
    template <typename Work>
    decltype(auto) OnCard(Work work) const {
        const std::shared_ptr<ObjectSlot> slot = Slot();
        try {
            return work(*slot);
        } catch (const VC::CardFrameworkException& failure) {
            Rethrow(*slot, failure);
        }
    }

    // For what isn't common to all classes. Readings and Stage run as OnCard's `work` does.
    virtual std::vector<CK_ATTRIBUTE_TYPE> OwnTypes() const = 0;
    virtual void Read(CAttribute& attribute) const = 0; // sets the value for the type
    virtual Identity ReadIdentity() const = 0;          // with empty parts for what isn't told
    virtual void Stage(const CK_ATTRIBUTE& attribute) = 0;
    // Checks all that was staged together, and stages what takes more than one attribute.
    virtual void FinishStaging() {}
    // Before the first one, also after a change that failed.
    virtual void BeginStaging() {}

private:
    struct Flags {
        bool priv = false;
        bool modifiable = true;
        bool destroyable = true;
    };

    static Flags FlagsOf(const IAS::ICardObject& object);
    std::shared_ptr<ObjectSlot> Slot() const;
    [[noreturn]] static void Rethrow(const ObjectSlot& slot,
                                     const VC::CardFrameworkException& failure);
    void Write(const std::shared_ptr<IAS::ICardObject>& object, const NewObject& common,
               const std::function<void()>& set, const std::function<void()>& finish);
    void Change(const Template& attributes);

    const std::weak_ptr<ObjectSlot> m_slot;
    std::shared_ptr<IAS::ICardObject> m_object;
    Flags m_flags;
};

} // namespace TokenIAS
