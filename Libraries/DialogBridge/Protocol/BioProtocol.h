// What BioPrompter and the libraries that start it say to each other, over a SecureSocket.
//
// The program is started with the name of the socket, or with kWithoutSocket and the number of a
// warning that it shows by itself.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr std::size_t kBioUnits = 16;
constexpr std::size_t kBioUnitNameSize = 30;
constexpr std::size_t kFingers = 10;

namespace VC {

// Texts of the program, which has them in its Texts.h with those that no caller here needs.
enum BioText : std::uint32_t {
    BioNoSensor = 8059, // these four are warnings
    BioPinNotInitialized = 8054,
    BioPinBlocked = 7029,
    BioFingerBlocked = 8050,

    BioAuthentication = 8057, // titles
    BioCapture = 8063,

    BioPlaceFinger = 8119, // instructions
    BioSwipeFinger = 8120,
};

// From the left little finger to the right one.
constexpr std::uint32_t IDS_FINGER_[kFingers] = {8126, 8125, 8124, 8122, 8121,
                                                 8114, 8115, 8116, 8117, 8118};

} // namespace VC

// The window, as the callers of the library describe it. Texts are numbers; the pointers are for
// the caller alone.
struct BIODLG_DATA {
    const char* titleText;
    std::uint8_t flags[2]; // not sent: those given with the window's start are
    std::uint32_t title;
    const char* instructionText;
    std::uint32_t instruction; // to place the finger or to swipe it
    std::uint32_t fingerName;
    std::uint32_t parameters[3];
    const char* pinLabelText;
    std::uint32_t pinLabel;
    const char* pinStateText;
    std::uint32_t pinState;
    std::uint32_t warning; // shown at the start
    const char* combinationText;
    std::uint32_t combination; // of PIN and fingerprint: one of them or both
    std::uint32_t unitCount;
    std::uint32_t selectedUnit;
    char unitNames[kBioUnits][kBioUnitNameSize];
    std::uint32_t selectedFinger;
    struct {
        std::uint32_t state;
        std::uint32_t value;
    } fingers[kFingers];
    std::uint32_t lastParameter;
    const char* text;
};

namespace VC {

constexpr char kBioPrompter[] = "BioPrompter";
constexpr char kWithoutSocket[] = "empty";

enum BioMessage : unsigned char {
    BioInit = 0,           // to the program: a record
    BioUpdate = 1,         // to the program: a record
    BioClose = 2,          // to the program: a code
    BioPinEntered = 3,     // the PIN
    BioUnitSelected = 4,   // an index
    BioFingerSelected = 5, // an index
    BioExit = 6,           // the code of the closing, or kBioCancelled
};
constexpr unsigned char kLastBioMessage = BioExit;

// Codes and indexes are 32-bit numbers in the order of the machine; those in a record are
// big-endian.
constexpr int kBioCancelled = 2;

// In this order: title, both flags (choice of the unit, Cancel), instruction, name of the finger,
// warning, parameters, label and state of the PIN, combination, the units with their number and
// the selected one before them, the selected finger, value and state of each finger, the last
// parameter. Names end with a zero.
constexpr std::size_t kBioRecordSize = 618;

} // namespace VC
