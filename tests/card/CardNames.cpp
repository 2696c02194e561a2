/*
 * Writes a file with one entry for each kind of test card, taking the ATRs from the card classes
 * and making each mask as long as its ATR.
 */
#include "CardNames.h"

#include "IasCard.h"
#include "KestrelCard.h"

namespace test {

void NameCards(const std::string& directory) {
    const auto card = [](const std::string& name, const std::string& atr) {
        return "Card: " + name + "\nATR: " + atr + "\nATRMASK: " + std::string(atr.size(), 'F') +
               "\n";
    };
    WriteFile(directory + "/atr.cnf", card("Contacts", IasCard::kContactAtr) +
                                          card("Contactless", IasCard::kContactlessAtr) +
                                          card("Kestrel", KestrelCard::kAtr));
}

} // namespace test
