// The content of EF.ATR, in which a card tells what it can do.
#pragma once

#include "IAS/SRC/Commands/BerTlv.h"

#include <vector>

namespace IAS {

// A list of data objects, empty at first. Failures are VC::CardFrameworkExceptions and leave it as
// it was.
class CEfAtr {
public:
    // Replaces the list by the objects of a file's content, between which bytes 00 may stand.
    // Throws what CBerTlv::getSubTlvs throws.
    void load(const VC::ByteVectorBase& content);
    operator VC::ByteVector() const;

    // Appends an object. Throws "Illegal parameter in function call." when there is one with that
    // tag.
    void setBerTlv(unsigned long tag, const VC::ByteVectorBase& value);
    // The value of the object with that tag, empty when there is none. Throws "The data format is
    // not supported." when there are several.
    VC::ByteVector getBerTlv(unsigned long tag) const;

private:
    std::vector<CBerTlv> m_objects;
};

} // namespace IAS
