// Commands longer than 255 bytes, for the cards and readers that can take them.
#pragma once

namespace IAS {

class CCard;

// Asks the card how long commands and answers may be, and tries it. Terminals keep to short ones
// when it fails. Throws only what the reader fails with before that.
void SetUpExtendedLength(CCard& card);

} // namespace IAS
