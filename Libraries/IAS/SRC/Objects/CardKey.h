// What public and private keys have in common.
#pragma once

#include "IAS/SRC/Objects/CardObject.h"

namespace IAS {

// Whether the bytes are one DER SEQUENCE, as the name of a key's owner is.
bool IsName(const VC::ByteVector& der);

// Interface is IPublicKey or IPrivateKey. ICardKey tells what the operations do.
template <typename Interface, typename Kind>
class CardKey : public CardObject<Interface, Kind> {
    using Base = CardObject<Interface, Kind>;

public:
    void iD(const VC::ByteVector& id) override { m_record.Staged().setID(id); }
    void startDate(const Date& date) override {
        m_record.Staged().setStartDate(Base::TimeOf(date));
    }
    void endDate(const Date& date) override { m_record.Staged().setEndDate(Base::TimeOf(date)); }
    void subject(const VC::ByteVector& name) override {
        Kind& record = m_record.Staged();
        if (IsName(name))
            record.setName(name);
    }
    void derive(bool canDerive) override { Set(CCioKey::Derive, canDerive); }
    void local(bool wasMadeOnCard) override { SetAccess(CCioKey::Local, wasMadeOnCard); }

    VC::ByteVector iD() const override { return this->Record().iD(); }
    Date startDate() const override { return Date().fromBER(this->Record().startDate()); }
    Date endDate() const override { return Date().fromBER(this->Record().endDate()); }
    VC::ByteVector subject() const override { return this->Record().name(); }
    bool derive() const override { return Has(CCioKey::Derive); }
    bool local() const override { return HasAccess(CCioKey::Local); }

protected:
    using Base::Base;
    using Base::m_record;

    // For what can only be staged before the key is on the card.
    void RequireNew() const {
        m_record.Staged();
        VC::Require(!m_record.IsOnCard(), VC::ExcAttributeReadOnly);
    }
    // The staged record as that of the key's type.
    template <typename Record>
    Record& StagedAs() const {
        return dynamic_cast<Record&>(m_record.Staged());
    }

    // The flags of CCioKey: what the key is for, and how it may be had.
    bool Has(int usage) const { return (this->Record().usage() & usage) != 0; }
    void Set(int usage, bool isSet) {
        Kind& record = m_record.Staged();
        record.setUsage(Base::WithFlag(record.usage(), usage, isSet));
    }
    bool HasAccess(int flag) const { return (this->Record().accessFlags() & flag) != 0; }
    void SetAccess(int flag, bool isSet) {
        Kind& record = m_record.Staged();
        record.setAccessFlags(Base::WithFlag(record.accessFlags(), flag, isSet));
    }
};

} // namespace IAS
