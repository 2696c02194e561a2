// What certificates, data and keys have in common: an object that stands for a record in one of the
// card's lists.
#pragma once

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Objects/StoredRecord.h"

#include <memory>
#include <string>

namespace IAS {

// Interface is ICertificate or its like, Kind the kind of its records. ICardObject and
// StoredObjects.h tell what the operations do.
//
// Held by shared pointers only.
template <typename Interface, typename Kind>
class CardObject : public virtual Interface,
                   public std::enable_shared_from_this<CardObject<Interface, Kind>> {
public:
    CardObject(const CardObject&) = delete;
    CardObject& operator=(const CardObject&) = delete;

    ICard& card() const override { return m_record.card(); }
    int cia() const override { return m_record.cia(); }
    ObjectHandle objHandle() const override { return m_record.handle(); }
    std::uint64_t handle() const override { return m_record.handle().handle(); }

    void cancelUpdate() override { m_record.Drop(); }

    void label(const std::string& text) override {
        m_record.Staged().setLabel(VC::AsByteVector(text));
    }
    void modifiable(bool isModifiable) override {
        Kind& record = m_record.Staged();
        record.setFlags(WithFlag(record.flags(), CCioObject::Modifiable, isModifiable));
    }

    std::string label() const override { return VC::AsString(Record().label()); }
    bool modifiable() const override { return (Record().flags() & CCioObject::Modifiable) != 0; }
    bool destroyable() const override { return (Record().flags() & CCioObject::Modifiable) != 0; }
    bool priv() const override { return (Record().flags() & CCioObject::Private) != 0; }
    CCioSecurityCondition securityCondition(int accessMode) const override {
        return VlmCard::scOfObject(Record(), accessMode);
    }
    ProtectionClass protectionClass(int accessMode) const override {
        VC::Require(accessMode == CCioAccessControlRule::Read ||
                        accessMode == CCioAccessControlRule::Update,
                    VC::ExcIllegalParameter);
        return accessMode == CCioAccessControlRule::Read ? m_read : m_update;
    }

protected:
    // One that isn't on the card yet. Throws "Illegal parameter in function call." for classes that
    // can't be had.
    CardObject(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
        : m_record(card, cia), m_read(read), m_update(update) {
        VlmCard::validateProt(read, CCioAccessControlRule::Read);
        VlmCard::validateProt(update, CCioAccessControlRule::Update);
    }
    // One for a record on the card. The constructor of the object's class calls LearnClasses.
    CardObject(VlmCard& card, const ObjectHandle& handle) : m_record(card, handle) {}

    // The card's record; throws for one of another type than the object's.
    virtual const Kind& Record() const = 0;

    void LearnClasses() {
        m_read = ClassFor(CCioAccessControlRule::Read);
        m_update = ClassFor(CCioAccessControlRule::Update);
    }
    ProtectionClass ClassFor(int accessMode) const {
        return m_record.card().protFromSC(cia(), securityCondition(accessMode));
    }

    // Begins the staging: with a copy of the card's record, or with that one for an object that
    // isn't on the card yet.
    void StageRecord(std::unique_ptr<Kind> fresh) {
        m_record.Drop();
        if (m_record.IsOnCard()) {
            VC::Require(modifiable(), VC::ExcAttributeReadOnly);
            m_record.Stage(Record().clone());
        } else {
            fresh->setFlags(FlagsFor(m_read, m_update));
            m_record.Stage(std::move(fresh));
        }
    }

    // As records have it: absent when there is none.
    static std::string TimeOf(const Date& date) { return date.isSet() ? date.toBER() : ""; }

    static int WithFlag(int flags, int flag, bool isSet) {
        return isSet ? flags | flag : flags & ~flag;
    }

    // The object as the card's lists have it.
    std::shared_ptr<Interface> Self() { return this->shared_from_this(); }

    StoredRecord<Kind> m_record;
    ProtectionClass m_read = PROT_ANY;
    ProtectionClass m_update = PROT_ANY;
};

} // namespace IAS
