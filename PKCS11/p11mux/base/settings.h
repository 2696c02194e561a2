// The settings of the PKCS#11 library: the file "p11mux/conf" of the configuration.
#pragma once

#include <p11-kit/pkcs11.h>

// What becomes of slots with which several token modules report one reader.
enum class MergeMode {
    NoMerge,      // each is a slot for the application
    RealMerge,    // one slot for each reader, or for each application of the card in it
    VirtualMerge, // the same, and the slot's description ends with the application's name
};

enum class CryptoPriority {
    Hardware, // what the card can do is done there
    Software, // what needs no card is done without it
};

struct Settings {
    MergeMode mergeMode = MergeMode::VirtualMerge;
    int checkSlotFrequency = 500; // milliseconds between two looks at the slots
    CryptoPriority cryptoPriority = CryptoPriority::Software;
    bool isEmptyTemplateCheckDisabled = false;
    int deviceStatusTimeout = 0; // milliseconds for which a slot's status is taken as known
};

// Changed between two calls only.
extern Settings g_settings;

// Takes the settings that the file has and leaves the others alone. CKR_FUNCTION_FAILED without the
// file.
CK_RV ReadOptionalSettings();
