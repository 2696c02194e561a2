// Reads and writes EF.DIR on a card that has a driver.
#pragma once

#include "P15ASN1Codec/Unused/card.h"

extern "C" {

// Reads the file into the card's list; the number of applications listed.
int cc_enum_apps(cc_card* card);
// Writes the list, or in a file of records only the given application (may be null).
// Record number 0 stands for a new record. CC_ERROR_NOT_ALLOWED where applications would be lost
// that the list doesn't have.
int cc_update_dir(cc_card* card, AppRecord* application);
}
