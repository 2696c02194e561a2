// Opens the IAS cards that this installation supports.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Card/ICardFactory.h"
#include "IAS/SRC/Card/VlmCard.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace IAS {

// The settings say which cards those are, by their names over either interface, and which readers
// are left alone. Names are read until there are some, and then kept.
//
// With doCreate, cards that can't be opened give null, whatever the reason. Any thread may call the
// operations.
class VlmCardFactory : public ICardFactory {
public:
    enum Flags : int { UsesTransactions = 1 }; // keeps other programs from the card; see VlmCard

    VlmCardFactory(int flags, const CardServices& services)
        : m_flags(flags), m_services(services) {}

    ICard* doCreate(SCU::PCSCWrapper& pcsc) override;
    ICard* doCreate(const std::string& reader) override;
    // Null only for a card that isn't supported; throws what keeps a supported one from being
    // opened.
    std::unique_ptr<ICard> OpenIn(const std::string& reader);

private:
    SCU::StringList SupportedCards(bool isContactless);
    std::vector<VC::ByteVector> SupportedAids();
    template <typename NewCard>
    std::unique_ptr<ICard> Open(SCU::PCSCWrapper& pcsc, const std::string& reader, NewCard newCard);

    const int m_flags;
    const CardServices m_services;
    std::mutex m_mutex; // for what follows
    SCU::StringList m_cards[2];
    std::vector<VC::ByteVector> m_aids;
};

} // namespace IAS
