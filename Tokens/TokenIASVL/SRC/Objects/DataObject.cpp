/*
 * Maps the attributes of a PKCS#11 data object to a data object on the card and back. CObject
 * handles the common attributes and calls Read, ReadIdentity and Stage for the rest, within its
 * own error translation. The second constructor goes the other way: it gathers a whole template
 * first and only then has Create write the object.
 */
#include "TokenIASVL/SRC/Objects/DataObject.h"

#include "CoreLib/ByteVectorUtils.h"
#include "TokenIASVL/SRC/Errors/CkException.h"

#include <utility>

namespace TokenIAS {

// The base is initialised before m_data, so it gets its copy of the pointer before the move
// empties `data`. Both then refer to the same card object.
CDataObject::CDataObject(const std::shared_ptr<ObjectSlot>& slot,
                         std::shared_ptr<IAS::IDataObject> data)
    : CObject(slot, data), m_data(std::move(data)) {}

// The value takes the card's time, and may be a secret: it is for those who ask for it.
std::vector<CK_ATTRIBUTE_TYPE> CDataObject::OwnTypes() const {
    return {CKA_APPLICATION, CKA_OBJECT_ID};
}

void CDataObject::Read(CAttribute& attribute) const {
    switch (attribute.type()) {
    case CKA_APPLICATION:
        return attribute.setString(m_data->application());
    case CKA_OBJECT_ID:
        return attribute.setBytes(m_data->oid());
    case CKA_VALUE: {
        // Programs read the length of all they find: users would be asked for a PIN that isn't
        // theirs.
        const auto readers = m_data->protectionClass(IAS::CCioAccessControlRule::Read);
        // The check comes before value(), so a value that only the administrator may read is
        // refused without an attempt to read it.
        Check(readers != IAS::kAdministratorRole, CKR_ATTRIBUTE_SENSITIVE);
        return attribute.setBytes(m_data->value());
    }
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

CObject::Identity CDataObject::ReadIdentity() const {
    // All three parts can be empty; CObject::identity() then reports no identity at all.
    return {VC::AsByteVector(m_data->label()), VC::AsByteVector(m_data->application()),
            m_data->oid()};
}

// Runs between the card object's beginUpdate and endUpdate. An exception here makes CObject cancel
// the update, with whatever was staged before.
void CDataObject::Stage(const CK_ATTRIBUTE& attribute) {
    switch (attribute.type) {
    case CKA_APPLICATION:
        return m_data->application(AsString(attribute));
    case CKA_OBJECT_ID:
        return m_data->oid(AsBytes(attribute));
    case CKA_VALUE:
        return m_data->value(AsBytes(attribute));
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

CDataObject::CDataObject(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                         CK_ULONG count)
    : CObject(slot) {
    NewObject common;
    std::string application;
    VC::ByteVector objectId, value;
    // Nothing touches the card in this loop, so a template with an unsuitable attribute leaves no
    // trace there. If an attribute comes twice, the last one counts.
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count)) {
        if (TakeCommon(attribute, CKO_DATA, common))
            continue;
        switch (attribute.type) {
        case CKA_APPLICATION:
            application = AsString(attribute);
            break;
        case CKA_OBJECT_ID:
            objectId = AsBytes(attribute);
            break;
        case CKA_VALUE:
            value = AsBytes(attribute);
            break;
        default:
            throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
        }
    }
    // Attributes that the template left out are written as empty values. If Create throws, the
    // constructor does too.
    m_data = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            // A private object gets the user's role for reading and updating. One that isn't
            // private can be read freely, but still needs the user's role for updates where the
            // card's public area is read-only.
            return card.createDataObject(cia, ReadClassOf(common),
                                         UpdateClassOf(common, card, cia));
        },
        [&](IAS::IDataObject& data) {
            data.application(application);
            data.oid(objectId);
            data.value(value);
        });
}

} // namespace TokenIAS
