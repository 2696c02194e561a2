// What certificates and data objects have in common: a value in a file of its own.
#pragma once

#include "IAS/SRC/Objects/CardObject.h"
#include "IAS/SRC/Objects/ValueFile.h"

#include <cstring>
#include <memory>
#include <optional>
#include <utility>

namespace IAS {

// Type is the only type of the Kind that is supported, and the files of new values have identifiers
// that begin with FileNumbers.
template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
class ValueObject : public CardObject<Interface, Kind> {
    using Base = CardObject<Interface, Kind>;

public:
    void beginUpdate() override {
        m_value.reset();
        this->StageRecord(std::make_unique<Type>());
    }
    void cancelUpdate() override {
        m_value.reset();
        Base::cancelUpdate();
    }
    void destroy() override;

    using Base::modifiable;
    void modifiable(bool isModifiable) override {
        VC::Require(!m_record.IsOnCard(), VC::ExcAttributeReadOnly);
        Base::modifiable(isModifiable);
    }

protected:
    using Base::Base;
    using Base::m_record;
    using Rule = CCioAccessControlRule;

    const Type& Record() const override { return m_record.template CurrentAs<Type>(); }
    Type& Staged() { return static_cast<Type&>(m_record.Staged()); }
    void StageValue(const VC::ByteVector& value) {
        constexpr int kLongestFile = 0xFFFF;
        Staged();
        VC::Require(value.size() <= kLongestFile, VC::ExcCardFull);
        m_value = value;
    }
    // The value is only there if it was set.
    struct Changes {
        std::unique_ptr<Type> record;
        std::optional<VC::ByteVector> value;
    };
    Changes TakeStaged();

    void Establish(const CCioSecurityCondition& condition) const {
        m_record.card().establishSC(this->cia(), condition, false);
    }
    // What making a file for a value takes, after the file's own condition.
    CCioSecurityCondition CreationCondition() const {
        return m_record.card().scDfCia(this->cia(), kUpdateFile);
    }
    bool CanCreate() const { return CreationCondition().type() != CCioSecurityCondition::None; }
    void EstablishCreation() const { Establish(CreationCondition()); }

    // As it is on the card now. Sees to the condition for reading it, which may have ceased to hold
    // since the last time.
    VC::ByteVector ReadValue() const;
    ValueFile File() const {
        return ValueFile(m_record.card(), Record().value(), m_record.Folder());
    }
    ValueFile NewFile() const {
        return ValueFile(m_record.card(),
                         m_record.card().getFreeFilePath(this->cia(), FileNumbers));
    }
    ValueFile AnyFile() const {
        return ValueFile(m_record.card(),
                         m_record.card().iasPath(this->cia()) +
                             CCiaPath(VC::ByteVector(), VC::ByteVector(FileNumbers, 2)));
    }
    // With what that takes established, and the record's list prepared.
    void CreateFile(const ValueFile& file, const VC::ByteVector& content,
                    const CFileControlParameters& parameters) const;
    // The parameters of a new file for these classes, and what the record says of them.
    CFileControlParameters ParametersFor(Type& record) const;

    void Create(Type& record, const VC::ByteVector& value);

private:
    std::optional<VC::ByteVector> m_value;
};

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
void ValueObject<Interface, Kind, Type, FileNumbers>::destroy() {
    if (!m_record.IsOnCard())
        return;
    Establish(this->securityCondition(Rule::Delete));
    const ValueFile file = File();
    m_record.Delete(this->Self());
    file.Discard();
}

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
typename ValueObject<Interface, Kind, Type, FileNumbers>::Changes
ValueObject<Interface, Kind, Type, FileNumbers>::TakeStaged() {
    std::optional<VC::ByteVector> value = std::exchange(m_value, std::nullopt);
    std::unique_ptr<Type> record(static_cast<Type*>(m_record.TakeStaged().release()));
    return {std::move(record), std::move(value)};
}

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
VC::ByteVector ValueObject<Interface, Kind, Type, FileNumbers>::ReadValue() const {
    const CCioObjectValue value = Record().value();
    return m_record.card().getObjectValue(this->cia(), m_record.Folder(), value,
                                          this->securityCondition(Rule::Read));
}

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
CFileControlParameters
ValueObject<Interface, Kind, Type, FileNumbers>::ParametersFor(Type& record) const {
    CFileControlParameters parameters(CFileControlParameters::TransparentEF);
    const auto conditions = m_record.card().makeFileParams(this->cia(), this->m_read, false,
                                                           this->m_update, true, parameters);
    record.setAccessControlRules({{Rule::Read, conditions.read},
                                  {Rule::Update, conditions.update},
                                  {Rule::Delete, conditions.update}});
    return parameters;
}

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
void ValueObject<Interface, Kind, Type, FileNumbers>::CreateFile(
    const ValueFile& file, const VC::ByteVector& content,
    const CFileControlParameters& parameters) const {
    try {
        file.Create(content, parameters);
    } catch (const VC::CardFrameworkException& e) {
        const bool isFull = std::strcmp(e.GetDebugMessage(), VC::ExcCardFull) == 0;
        if (!isFull || m_record.card().deleteUnnamedFiles(this->cia()) == 0)
            throw;
        file.Create(content, parameters);
    }
}

template <typename Interface, typename Kind, typename Type, unsigned char FileNumbers>
void ValueObject<Interface, Kind, Type, FileNumbers>::Create(Type& record,
                                                             const VC::ByteVector& value) {
    VlmCard& card = m_record.card();
    const int list = m_record.FileForNew(this->m_read, this->m_update);
    const CCiaPath folder = card.cioFilePath(this->cia(), list).parent();
    const CFileControlParameters parameters = ParametersFor(record);
    const auto setFile = [&](const ValueFile& file) { record.setValue(file.Reference(folder)); };
    // Whether it fits doesn't depend on which file it will be.
    const ValueFile none(card, CCiaPath());
    setFile(value.empty() ? none : AnyFile());
    m_record.CheckNew(list, record);
    Establish(VlmCard::scOfObject(record, Rule::Update));
    EstablishCreation();
    m_record.Prepare(list, record);
    const ValueFile file = value.empty() ? none : NewFile();
    setFile(file);
    if (!value.empty())
        CreateFile(file, value, parameters);
    try {
        m_record.Create(list, record, this->Self());
    } catch (...) {
        file.Discard();
        throw;
    }
}

} // namespace IAS
