#include "IAS/SRC/Unused/EfAtr.h"

#include "CoreLib/CardFrameworkException.h"

#include <algorithm>

namespace IAS {

namespace {

auto HasTag(unsigned long tag) {
    return [tag](const CBerTlv& object) { return object.tag() == tag; };
}

} // namespace

void CEfAtr::load(const VC::ByteVectorBase& content) {
    m_objects = CBerTlv::getSubTlvs(content);
}

CEfAtr::operator VC::ByteVector() const {
    VC::ByteVector content = VC::ByteVector::WithRoom(256);
    for (const CBerTlv& object : m_objects)
        content += object.octet();
    return content;
}

void CEfAtr::setBerTlv(unsigned long tag, const VC::ByteVectorBase& value) {
    if (std::any_of(m_objects.begin(), m_objects.end(), HasTag(tag)))
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    m_objects.emplace_back(tag, value);
}

VC::ByteVector CEfAtr::getBerTlv(unsigned long tag) const {
    const auto found = std::find_if(m_objects.begin(), m_objects.end(), HasTag(tag));
    if (found == m_objects.end())
        return VC::ByteVector();
    if (std::any_of(found + 1, m_objects.end(), HasTag(tag)))
        throw VC::CardFrameworkException(VC::ExcFormatNotSupported);
    return found->data();
}

} // namespace IAS
