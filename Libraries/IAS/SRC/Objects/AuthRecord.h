// What all ways to authenticate have in common: an object that stands for a record in the card's
// list of them.
#pragma once

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/VlmCard.h"

#include <string>

namespace IAS {

// The record. Used within card transactions, for a card that outlives it.
class AuthRecord {
public:
    AuthRecord(VlmCard& card, const ObjectHandle& handle) : m_card(card), m_handle(handle) {}

    VlmCard& card() const { return m_card; }
    int cia() const { return m_handle.cia; }

    // As the card has it, whoever has changed it. The reference holds until the next call that may
    // ask the user or write to the card; those who need it for longer take a copy. Throws "A
    // required object was not found on the card." when it has gone, and "The data format is not
    // supported." for a record of another type.
    const CCioAuthentication& Current() const;
    template <typename Kind>
    const Kind& CurrentAs() const {
        const auto* const record = dynamic_cast<const Kind*>(&Current());
        VC::Require(record != nullptr, VC::ExcFormatNotSupported);
        return *record;
    }

    // What must hold for a way to use it (CCioAccessControlRule's and FurtherAccessMode), and see
    // to it, which may ask the user.
    CCioSecurityCondition Condition(int accessMode) const;
    void Establish(int accessMode) const;

    // Selects the folder in which commands find it: right before them, and after conditions were
    // established.
    void SelectFolder() const;
    // Tells all processes that tries may change with the next command, and selects the folder.
    void BeginTry() const;

    // Writes a changed copy of the record, if it differs. Never throws; what keeps it from being
    // written is logged, and false.
    bool Write(const CCioAuthentication& changed) const;

private:
    const CCioAuthentication* Find() const;

    VlmCard& m_card;
    mutable ObjectHandle m_handle;
    mutable VC::ByteVector m_authId; // once the record was read
};

// Interface is IPin or its like; Record is AuthRecord or derives from it. IAuth tells what the
// operations do.
template <typename Interface, typename Record = AuthRecord>
class AuthObject : public Interface {
public:
    AuthObject(const AuthObject&) = delete;
    AuthObject& operator=(const AuthObject&) = delete;

    ICard& card() const override { return m_record.card(); }
    int cia() const override { return m_record.cia(); }
    std::string label() const override { return VC::AsString(m_record.Current().label()); }
    VC::ByteVector authId() const override { return m_record.Current().authId(); }
    CCioSecurityCondition verifyProtection() const override {
        return m_record.Condition(CCioAccessControlRule::Execute);
    }
    bool isUsed() const override { return m_isUsed; }
    void setUsed(bool isUsed) override { m_isUsed = isUsed; }

protected:
    AuthObject(VlmCard& card, const ObjectHandle& handle) : m_record(card, handle) {}

    Record m_record;
    bool m_isUsed = false;
};

} // namespace IAS
