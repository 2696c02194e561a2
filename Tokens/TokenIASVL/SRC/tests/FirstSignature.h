// What a program does until its first signature, and what that costs the card.
#pragma once

#include "CardProgram.h"

#include <string>

namespace test {

struct CardTraffic {
    int commands = 0;
    int bytes = 0; // of commands and answers
};

inline CardTraffic TrafficOf(const InsertedCard& card) {
    constexpr std::size_t kArrow = 4; // between a command and its answer, both in digits
    CardTraffic traffic;
    for (const std::string& line : card.Log()) {
        if (line == "reset")
            continue;
        ++traffic.commands;
        traffic.bytes += static_cast<int>((line.size() - kArrow) / 2);
    }
    return traffic;
}

// Starts the library, logs in, finds a key and signs; false when the card doesn't.
inline bool SignFirst(const Library& library, const std::string& pin) {
    library.Start();
    const Session session(library, library.Slots().front());
    session.LogIn(pin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    return !session.Sign({CKM_RSA_PKCS, nullptr, 0}, key, Bytes(32, 0x5A)).empty();
}

} // namespace test
