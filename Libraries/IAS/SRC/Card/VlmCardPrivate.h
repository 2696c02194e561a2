// What the parts of the card object share.
#pragma once

#include "IAS/SRC/Card/CardFacts.h"
#include "IAS/SRC/Card/Cia.h"
#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Card/KeyPairs.h"
#include "IAS/SRC/Card/ObjectLists.h"
#include "IAS/SRC/Card/SharedSession.h"
#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/Card/VlmSecurityHandler.h"

#include <memory>
#include <set>
#include <utility>
#include <vector>

namespace IAS {

class VlmCard::Private {
public:
    Private(VlmCard& owner, std::shared_ptr<VlmTerminal> terminal,
            const std::vector<VC::ByteVector>& aids, bool isContactless,
            const CardServices& services);

    // An application as it is known, with what it says of itself as a whole, or with everything.
    Cia& At(int cia) const { return *cias.at(static_cast<std::size_t>(cia)); }
    Cia& WithInfo(int cia);
    Cia& SetUp(int cia);
    int FindDefaultCia();
    // Forgets what was read, after another process has changed the card.
    void Reset();
    // Reads from the card which keys there are. May ask the user for what that takes.
    void RefreshKeyLists(Cia& cia);
    // For changes by others that nothing told of, and that one list has shown now: forgets what was
    // read from files, and which objects the other lists have if those were changed, too.
    void ForgetOutdated();
    void CheckLoadedList(Cia& cia, int file); // for ForgetOutdated

    // Tells everybody of a change of that kind, after it was made.
    void Mark(Cia& cia, MarkerCounter counter) noexcept;
    // Writes the record of the last change, with the condition of its file established. False when
    // that can't be done.
    bool WriteLastUpdate(Cia& cia, const VC::ByteVector& cardFlags);

    // What differs between the kinds of records is only their type.
    template <typename Record>
    class Records; // of VlmCardRecords.cpp
    template <typename Record>
    class Objects;   // of VlmCardLists.cpp
    class FileNames; // of VlmCardFiles.cpp

    VlmCard& owner;
    SharedSession session;
    std::vector<std::unique_ptr<Cia>> cias;
    ICardObjects& objects;

    VlmSecurityHandler defaultHandler;
    ISecurityHandler* handler = &defaultHandler;
    std::set<std::pair<int, CCioSecurityCondition>> pending; // for which the handler is at work
    bool useSignPin = false;
    bool mayAssumeVerified = false; // within establishAssumed
    bool hasAssumedVerified = false;
    bool autoUpdateCardCf = true;
    int defaultCia = -1; // until it is known

    // The lists go before the applications whose records they stand for.
    ObjectLists lists;
    KeyContainers keyContainers;
    KeyPairs keys;
    CardFacts facts{*session.cache()};
};

} // namespace IAS
