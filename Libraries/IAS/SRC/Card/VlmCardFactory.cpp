/*
 * Finds out whether the card in a reader is one that the settings name, and makes a VlmCard for
 * it. Both doCreate operations and OpenIn lead to Open, which differs between them just in the
 * function that constructs the card. Open compares the card with the names for contact cards and
 * then with those for contactless ones. The lists are read from the settings when first needed and
 * shared by all calls under one mutex.
 */
#include "IAS/SRC/Card/VlmCardFactory.h"

#include "CardTracker/ReaderList.h"
#include "IAS/SRC/Card/Switches.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"

namespace IAS {

namespace {

VC::ConfigHandle OpenSection(const char* name) {
    return VC::ConfigHandle(
        SYS_ConfigOpen((std::string(CardSwitches::kSection) + "/" + name).c_str()));
}

SCU::StringList ReadCardNames(const char* section) {
    SCU::StringList names;
    const VC::ConfigHandle settings = OpenSection(section);
    for (const std::string& name : VC::ConfigTexts(settings.get(), "Card"))
        names.AddString(name);
    return names;
}

std::vector<VC::ByteVector> ReadAids() {
    std::vector<VC::ByteVector> aids;
    const VC::ConfigHandle settings = OpenSection("SupportedAIDs");
    // The names of the section's children are themselves the AIDs.
    for (const std::string& name : VC::ConfigChildren(settings.get()))
        aids.emplace_back(name.c_str());
    return aids;
}

} // namespace

SCU::StringList VlmCardFactory::SupportedCards(bool isContactless) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    SCU::StringList& names = m_cards[isContactless ? 1 : 0];
    // An empty list counts as not yet read, so settings that are added later are still found. The
    // lock is held while reading, and callers get a copy that they can use without it.
    if (names.GetCount() == 0)
        names = ReadCardNames(isContactless ? "SupportedCardsCL" : "SupportedSmartCards");
    return names;
}

std::vector<VC::ByteVector> VlmCardFactory::SupportedAids() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (m_aids.empty())
        m_aids = ReadAids();
    return m_aids;
}

template <typename NewCard>
std::unique_ptr<ICard> VlmCardFactory::Open(SCU::PCSCWrapper& pcsc, const std::string& reader,
                                            NewCard newCard) {
    if (IsExcludedReader(reader))
        return nullptr;
    for (const bool isContactless : {false, true}) {
        // Made anew in each round, so that state bits from the search among contact cards can't
        // pass for a match among the contactless ones.
        SCU::PCSCWrapper::PCSCStatus status;
        status.strReader = reader;
        pcsc.LocateCards(SupportedCards(isContactless), status);
        constexpr unsigned long kMatch = SCARD_STATE_PRESENT | SCARD_STATE_ATRMATCH;
        // Both bits must be set: a card that is present but has none of the names is passed over.
        if ((status.dwState & kMatch) == kMatch)
            return newCard(SupportedAids(), isContactless, (m_flags & UsesTransactions) != 0);
    }
    return nullptr;
}

ICard* VlmCardFactory::doCreate(SCU::PCSCWrapper& pcsc) {
    try {
        SCU::PCSCWrapper::PCSCStatus status;
        pcsc.Status(status);
        // Open supplies the AIDs, the interface and the use of transactions, in the order in which
        // the constructor takes them.
        const auto newCard = [&](const auto&... how) {
            return std::make_unique<VlmCard>(pcsc, how..., m_services);
        };
        // The caller gets a plain pointer and must delete the card.
        return Open(pcsc, status.strReader, newCard).release();
    } catch (...) {
        return nullptr;
    }
}

std::unique_ptr<ICard> VlmCardFactory::OpenIn(const std::string& reader) {
    SCU::PCSCWrapperMicrosoft pcsc;
    return Open(pcsc, reader, [&](const auto&... how) {
        return std::make_unique<VlmCard>(reader, how..., m_services, &pcsc);
    });
}

ICard* VlmCardFactory::doCreate(const std::string& reader) {
    try {
        return OpenIn(reader).release();
    } catch (...) {
        return nullptr;
    }
}

} // namespace IAS
