// Data that a program keeps on a card.
#pragma once

#include "TokenIASVL/SRC/Objects/Object.h"

namespace TokenIAS {

class CDataObject : public CObject {
public:
    CDataObject(const std::shared_ptr<ObjectSlot>& slot, std::shared_ptr<IAS::IDataObject> data);
    // Writes a new one to the card.
    CDataObject(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                CK_ULONG count);

    CK_OBJECT_CLASS objClass() const override { return CKO_DATA; }

protected:
    std::vector<CK_ATTRIBUTE_TYPE> OwnTypes() const override;
    void Read(CAttribute& attribute) const override;
    Identity ReadIdentity() const override;
    void Stage(const CK_ATTRIBUTE& attribute) override;

private:
    std::shared_ptr<IAS::IDataObject> m_data;
};

} // namespace TokenIAS
