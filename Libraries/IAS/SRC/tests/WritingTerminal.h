// A card that stops taking what is written.
#pragma once

#include "IAS/SRC/tests/CardTerminal.h"

namespace test {

// Refuses commands to write from one on: that one only, or all.
class WritingTerminal : public CardTerminal {
public:
    using CardTerminal::CardTerminal;

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override {
        const int number = ins == 0xD6 ? writes++ : -1;
        if (number == refused || (isLast && number > refused)) {
            response.clear();
            sw = 0x6581;
            return;
        }
        CardTerminal::sendAPDU(cla, ins, p1, p2, data, le, response, sw);
    }

    int writes = 0;
    int refused = -2;
    bool isLast = false;
};

} // namespace test
