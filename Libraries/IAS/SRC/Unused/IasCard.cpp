#include "IAS/SRC/Unused/IasCard.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CiaCard.h"

namespace IAS {

using VC::ByteVector;

namespace {

constexpr unsigned long kHeaderList = 0x4D;
constexpr unsigned long kTemplate = 0x70;
constexpr unsigned char kWhole = 0x80; // in the place of an object's length

} // namespace

unsigned long CIasCard::sdoTag(int sdoClass, int reference) const {
    VC::Require(sdoClass >= 0 && sdoClass <= 127 && reference >= 1 && reference <= 31);
    const unsigned long first = m_iasVersion == 1 ? 0xBF : 0xFF;
    return first << 16 | static_cast<unsigned long>((sdoClass | 0x80) << 8 | reference);
}

ByteVector CIasCard::sdoTemplate(const ByteVector& sdo) const {
    return m_iasVersion == 1 ? CBerTlv(kTemplate, sdo).octet() : sdo;
}

ByteVector CIasCard::getCachedSDO(const CCiaPath& path, int sdoClass, int reference) {
    const Key key = KeyOf(path, sdoClass, reference);
    const auto known = m_cache.find(key);
    if (known != m_cache.end())
        return known->second;

    ByteVector request = CBerTlv(std::get<2>(key), 0).octet();
    request[request.size() - 1] = kWhole;
    m_card.selectDF(path.aid(), path.efidOrPath(), nullptr);
    const ByteVector answer =
        m_card.getData(0x3F, 0xFF, CBerTlv(kHeaderList, sdoTemplate(request)), true);
    const ByteVector sdo = m_iasVersion == 1 ? CBerTlv(answer).data() : answer;
    return m_cache[key] = sdo;
}

void CIasCard::clearCachedSDO(const CCiaPath& path, int sdoClass, int reference) {
    m_cache.erase(KeyOf(path, sdoClass, reference));
}

CIasCard::Key CIasCard::KeyOf(const CCiaPath& path, int sdoClass, int reference) const {
    return {path.aid(), path.efidOrPath(), sdoTag(sdoClass, reference)};
}

} // namespace IAS
