// Signs as a mail program that stays open: nss-sign PROFILE CERTIFICATE. Each line that it reads is
// the PIN that its user types when he is asked, and he refuses with an empty one. For each it
// prints "signed", "refused", or "no card".
#include "NssKey.h"

#include <iostream>

int main(int count, char** arguments) {
    if (count != 3 || !StartNss(arguments[1]))
        return 2;
    for (std::string pin; std::getline(std::cin, pin);)
        std::cout << NssKey(arguments[2], [&] { return pin; }).Sign() << std::endl;
}
