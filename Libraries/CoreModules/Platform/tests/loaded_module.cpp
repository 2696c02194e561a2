// The library that the tests load.

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED int plain() {
    return 1;
}

EXPORTED int both() {
    return 2;
}

EXPORTED int _both() {
    return 3;
}
