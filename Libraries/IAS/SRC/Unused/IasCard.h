// A card as the older interface of card objects sees it: where the parts of its keys are.
#pragma once

#include "CoreLib/ByteVector.h"

#include <map>
#include <tuple>

namespace IAS {

class CCiaCard;
class CCiaPath;

// Keys lie in data objects, each of a class and with a reference; the card belongs to others and
// must outlive this one. Used by one thread at a time, within a card transaction of its caller.
class CIasCard {
public:
    enum SdoClass : int { PrivateKeySdo = 16, PublicKeySdo = 32 };

    CIasCard(CCiaCard& card, int iasVersion) : m_card(card), m_iasVersion(iasVersion) {}

    CCiaCard& ciaCard() const { return m_card; }
    int iasVersion() const { return m_iasVersion; }

    // The tag of a data object. Throws "An unknown error occurred." unless the class is 0 to 127
    // and the reference 1 to 31.
    unsigned long sdoTag(int sdoClass, int reference) const;
    // A data object, or a request for one, as commands carry it.
    VC::ByteVector sdoTemplate(const VC::ByteVector& sdo) const;

    // The data object in that folder, as the card gave it the first time since it was cleared.
    VC::ByteVector getCachedSDO(const CCiaPath& path, int sdoClass, int reference);
    void clearCachedSDO(const CCiaPath& path, int sdoClass, int reference);

private:
    using Key = std::tuple<VC::ByteVector, VC::ByteVector, unsigned long>; // application, path, tag
    Key KeyOf(const CCiaPath& path, int sdoClass, int reference) const;

    CCiaCard& m_card;
    int m_iasVersion;
    std::map<Key, VC::ByteVector> m_cache;
};

} // namespace IAS
