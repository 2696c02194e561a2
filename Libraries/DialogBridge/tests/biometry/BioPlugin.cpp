// Sensors for tests: as many as BIO_UNITS says, numbered from 10 on. Number 13 is broken.
#include <cstdlib>
#include <cstring>

// C linkage keeps the plain names that a lookup at run time needs, and the visibility exports them
// even where the build hides symbols by default.
#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

// Allocate raises it and VBioFree lowers it, so zero means that the user of the plugin has given
// everything back.
int g_allocated = 0;

void* Allocate(std::size_t size) {
    ++g_allocated;
    return std::malloc(size);
}

char* Text(const char* text) {
    return std::strcpy(static_cast<char*>(Allocate(std::strlen(text) + 1)), text);
}

} // namespace

struct Info {
    char* name;
    char* manufacturer;
    unsigned numbers[4];
};

EXPORT int Allocated() {
    return g_allocated;
}

EXPORT int VBioFree(void* memory) {
    // Counts a null pointer too, so the missing manufacturer of a "second" sensor must not be
    // passed here if the count is to come out even.
    --g_allocated;
    std::free(memory);
    return 0;
}

EXPORT int VBioEnumUnits(unsigned** units, unsigned* count) {
    *count = static_cast<unsigned>(std::atoi(std::getenv("BIO_UNITS")));
    *units = static_cast<unsigned*>(Allocate(*count * sizeof(unsigned)));
    for (unsigned i = 0; i < *count; ++i)
        (*units)[i] = 10 + i;
    // BIO_UNITS has to be set. With 2 the array holds 10 and 11, and the caller gives it back
    // through VBioFree.
    return 0;
}

EXPORT int VBioGetInfo(unsigned unit, Info* info) {
    // Fails before any text is allocated, so there is nothing to free for this unit.
    if (unit == 13)
        return 1;
    *info = {Text(unit == 10 ? "first" : "second"),
             unit == 10 ? Text("maker") : nullptr,
             {unit, 2, 3, 4}};
    return 0;
}

// The others answer a sum from which every argument can be told.
EXPORT int VBioConnect(unsigned unit, unsigned purpose, long handle, long context) {
    return static_cast<int>(unit * 1000 + purpose * 100 + handle * 10 + context);
}
EXPORT int _VBioDisconnect(unsigned unit) {
    return static_cast<int>(unit + 100);
}
#ifndef WITHOUT_CANCEL
// A build with WITHOUT_CANCEL lacks this symbol, which makes a plugin with an incomplete
// interface.
EXPORT int VBioCancel(unsigned unit) {
    return static_cast<int>(unit + 200);
}
#endif
EXPORT int VBioSensorCaptureSample(unsigned unit, unsigned purpose, unsigned format,
                                   unsigned char** sample, unsigned* length, unsigned* quality) {
    *sample = reinterpret_cast<unsigned char*>(Text("sample"));
    *length = 6;
    *quality = 99;
    // Text also stored a final zero that the length of 6 leaves out; VBioExtractSample relies on
    // it when it copies the sample as a string.
    return static_cast<int>(unit * 100 + purpose * 10 + format);
}
EXPORT int VBioExtractSample(unsigned unit, unsigned purpose, unsigned format,
                             unsigned char* sample, unsigned length, unsigned sampleFormat,
                             unsigned char** result, unsigned* resultLength, unsigned* quality) {
    *result = reinterpret_cast<unsigned char*>(Text(reinterpret_cast<const char*>(sample)));
    *resultLength = length;
    *quality = 98;
    return static_cast<int>(unit * 1000 + purpose * 100 + format * 10 + sampleFormat);
}
