// The same as with-ias-card, with a PKCS #15 card.
#include "P15Information.h"
#include "P15Installation.h"
#include "WithCard.h"

int main(int argc, char** argv) {
    return test::ProgramWithCard<test::P15Installation>(argc, argv, [] {
        auto card = test::KestrelCard::Issued();
        test::P15Information().PutOn(*card);
        return card;
    });
}
