// Runs a shell command for which the IAS test card is in the machine's reader, and the PKCS#11
// library finds it. The card's PIN is 1234. WithCard.h tells how the command moves it.
#include "CardInformation.h"
#include "IasInstallation.h"
#include "WithCard.h"

int main(int argc, char** argv) {
    return test::ProgramWithCard<test::IasInstallation>(argc, argv, [] {
        auto card = test::IasCard::Issued();
        test::CardInformation().PutOn(*card);
        return card;
    });
}
