// Data that an application keeps on a card.
#pragma once

#include "IAS/SRC/Objects/ValueObject.h"

#include <map>

namespace IAS {

// IDataObject tells what the operations do. The value may be empty, and may change.
//
// Cards come with containers of their own, whose files always have the same identifiers. What such
// a file demands counts, whatever the record says, only those that everybody may change can be
// changed, and a new value of the same length leaves the record alone: other attributes that were
// staged with it are lost.
class VlmDataObject : public ValueObject<IDataObject, CCioDataContainer, CCioOpaqueDO, kDataFiles> {
public:
    // One that isn't on the card yet, and one that is; see CardObject.
    VlmDataObject(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmDataObject(VlmCard& card, const ObjectHandle& handle);

    void endUpdate() override;

    void application(const std::string& name) override;
    void oid(const VC::ByteVector& der) override;
    void value(const VC::ByteVector& value) override { StageValue(value); }

    std::string application() const override;
    VC::ByteVector oid() const override;
    VC::ByteVector value() const override { return ReadValue(); }
    using ValueObject::modifiable;
    bool modifiable() const override;
    bool priv() const override;
    CCioSecurityCondition securityCondition(int accessMode) const override;

private:
    void LearnConditions();
    void WriteRecord(const CCioOpaqueDO& record);
    void RemoveValue(CCioOpaqueDO& record);
    void ReplaceValue(CCioOpaqueDO& record, const VC::ByteVector& value);
    void Prepare(const CCioOpaqueDO& record) const;
    void PutInto(const ValueFile& file, const VC::ByteVector& value,
                 const CFileControlParameters& parameters, CCioOpaqueDO& record);
    bool Move(const VC::ByteVector& value, const CFileControlParameters& parameters,
              CCioOpaqueDO record);
    void Overwrite(const VC::ByteVector& value, const CFileControlParameters& parameters,
                   const CCioOpaqueDO* record);
    void TellOthers() const;

    std::map<int, CCioSecurityCondition> m_fileConditions; // by access mode; of fixed files
};

} // namespace IAS
