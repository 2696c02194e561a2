// A program that uses the PKCS#15 test card through the PKCS#11 library and this module.
#pragma once

#include "P15Information.h"
#include "P15Installation.h"
#include "p11mux/tests/ProgramWithCard.h"

#include <memory>
#include <utility>

namespace test {

class P15ProgramTest : public ProgramWithCard<KestrelCard, P15Installation> {
protected:
    P15ProgramTest() : P15ProgramTest(IssuedCard()) {}
    explicit P15ProgramTest(std::shared_ptr<KestrelCard> card)
        : ProgramWithCard(std::move(card), P15_TOKEN_LIBRARY) {}

    static std::shared_ptr<KestrelCard> IssuedCard(const P15Information& information = {}) {
        auto card = KestrelCard::Issued();
        information.PutOn(*card);
        return card;
    }
};

} // namespace test
