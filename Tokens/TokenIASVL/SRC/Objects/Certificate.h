// A certificate on a card.
#pragma once

#include "TokenIASVL/SRC/Objects/Object.h"

#include <optional>

namespace TokenIAS {

// Fills in CObject's hooks for certificates: reading goes through Read and ReadIdentity, and a
// change runs BeginStaging, Stage for each attribute that CObject doesn't handle itself, then
// FinishStaging.
class CCertificate : public CObject {
public:
    CCertificate(const std::shared_ptr<ObjectSlot>& slot,
                 std::shared_ptr<IAS::ICertificate> certificate);
    // Writes a new one to the card.
    CCertificate(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                 CK_ULONG count);

    CK_OBJECT_CLASS objClass() const override { return CKO_CERTIFICATE; }

protected:
    std::vector<CK_ATTRIBUTE_TYPE> OwnTypes() const override;
    void Read(CAttribute& attribute) const override;
    Identity ReadIdentity() const override;
    // Drops dates left from an earlier change that failed, so they can't leak into this one.
    void BeginStaging() override { m_start = m_end = std::nullopt; }
    void Stage(const CK_ATTRIBUTE& attribute) override;
    void FinishStaging() override;

private:
    std::shared_ptr<IAS::ICertificate> m_certificate;
    std::optional<IAS::Date> m_start, m_end; // that are being changed
};

} // namespace TokenIAS
