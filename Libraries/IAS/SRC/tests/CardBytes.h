// Bytes as a card may send them that somebody else has written, or that is broken.
#pragma once

#include "CoreLib/ByteVector.h"

#include <random>

namespace test {

// The same for every run, so that a failure comes again.
class CardBytes {
public:
    int Below(int limit) { return static_cast<int>(m_random() % static_cast<unsigned>(limit)); }

    VC::ByteVector Random() {
        VC::ByteVector bytes = VC::ByteVector::WithRoom(64);
        for (int i = Below(64); i > 0; --i)
            bytes.Append(AnyByte());
        return bytes;
    }

    VC::ByteVector Mutated(VC::ByteVector bytes) {
        for (int i = Below(4); i >= 0; --i) {
            const int position = Below(bytes.size() + 1);
            switch (Below(4)) {
            case 0:
                bytes.Replace(position, AnyByte());
                break;
            case 1:
                bytes.insert(position, AnyByte());
                break;
            case 2:
                bytes.erase(position, position + Below(3));
                break;
            default:
                bytes += bytes.substr(position, Below(8));
            }
        }
        return bytes;
    }

private:
    unsigned char AnyByte() {
        // Bytes at which tags and lengths change their meaning.
        static constexpr unsigned char kTelling[] = {0x00, 0x01, 0x02, 0x1F, 0x30, 0x62, 0x7F,
                                                     0x80, 0x81, 0x84, 0x8C, 0xA1, 0xFF};
        return Below(2) == 0 ? kTelling[Below(sizeof kTelling)]
                             : static_cast<unsigned char>(Below(256));
    }

    std::mt19937 m_random{1};
};

} // namespace test
