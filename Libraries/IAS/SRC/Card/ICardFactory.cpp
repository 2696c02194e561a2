/*
 * Passes requests for a card on to the one factory of the process; without one they give null.
 * Registering null changes nothing, so a real factory can still follow.
 */
#include "IAS/SRC/Card/ICardFactory.h"

#include <atomic>

namespace IAS {

namespace {

std::atomic<ICardFactory*> g_factory{nullptr};

} // namespace

void ICardFactory::registerFactory(ICardFactory* factory) {
    ICardFactory* none = nullptr;
    g_factory.compare_exchange_strong(none, factory);
}

ICard* ICardFactory::create(const std::string& reader) {
    ICardFactory* const factory = g_factory;
    return factory != nullptr ? factory->doCreate(reader) : nullptr;
}

ICard* ICardFactory::create(SCU::PCSCWrapper& pcsc) {
    ICardFactory* const factory = g_factory;
    return factory != nullptr ? factory->doCreate(pcsc) : nullptr;
}

} // namespace IAS
