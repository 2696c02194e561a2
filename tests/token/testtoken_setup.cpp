// Makes a configuration with a test module and its card, for trying out the PKCS#11 library.
#include "TestModule.h"

#include <cstdio>
#include <exception>

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: %s <configuration root>\n", argv[0]);
        return 2;
    }
    try {
        const test::TestModule module(argv[1]);
        std::printf("A card is in %s. Its PIN is %s.\n", module.Directory().c_str(),
                    test::TestModule::kPin);
        return 0;
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
