// Makes the card object for whatever card is in a reader.
#pragma once

#include <string>

namespace SCU {
class PCSCWrapper;
}

namespace IAS {

class ICard;

// `create` and `registerFactory` are for callers to come: nothing in the system uses them.
//
// The caller owns the cards that it is given; null when nobody knows the card.
class ICardFactory {
public:
    virtual ~ICardFactory() = default;

    // Only the first one counts. It isn't owned, and must outlive all calls of `create`.
    static void registerFactory(ICardFactory* factory);
    // Any thread may call them. The connection must outlive the card.
    static ICard* create(const std::string& reader);
    static ICard* create(SCU::PCSCWrapper& pcsc);

    virtual ICard* doCreate(SCU::PCSCWrapper& pcsc) = 0;
    virtual ICard* doCreate(const std::string& reader) = 0;
};

} // namespace IAS
