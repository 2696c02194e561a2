// A program that uses the IAS test card through the PKCS#11 library and this module.
#pragma once

#include "CardInformation.h"
#include "IasInstallation.h"
#include "p11mux/tests/ProgramWithCard.h"

#include <memory>
#include <utility>

namespace test {

class CardProgramTest : public ProgramWithCard<IasCard, IasInstallation> {
protected:
    CardProgramTest() : CardProgramTest(IssuedCard()) {}
    explicit CardProgramTest(std::shared_ptr<IasCard> card)
        : ProgramWithCard(std::move(card), IAS_TOKEN_LIBRARY) {}

    static std::shared_ptr<IasCard> IssuedCard(const CardInformation& information = {}) {
        auto card = IasCard::Issued();
        information.PutOn(*card);
        return card;
    }
};

} // namespace test
