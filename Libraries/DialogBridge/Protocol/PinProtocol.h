// What PinPrompter and the libraries that start it say to each other.
//
// The program is told by its first argument, in the place of its name, what to show. It gets its
// texts at one path and answers at another one: texts in blocks of wide characters, words in blocks
// of their own size, secrets enciphered.
#pragma once

#include <cstddef>

namespace VC {

constexpr char kTextSocket[] = "/tmp/echo_socket3";
constexpr char kControlSocket[] = "/tmp/echo_socket"; // also for translations

// A text and its terminating zero, in units of 32 bits.
constexpr std::size_t kTextBlockSize = 1024;
constexpr std::size_t kLongestText = kTextBlockSize / sizeof(char32_t) - 1;
constexpr std::size_t kEntryTexts = 4;   // of a window in which something is entered
constexpr std::size_t kMessageTexts = 2; // of a message box

// The library's words. They travel without a terminating zero, in a translation with it.
constexpr char kClientReady[] = "client_ready";
constexpr char kFinished[] = "finished";

// The program's words, each in a block of zeros. In a translation there is only the first one, with
// nothing but its terminating zero.
constexpr std::size_t kWordBlockSize = 100;
constexpr char kServerReady[] = "server_ready";
constexpr char kCancelled[] = "canceled_user";
constexpr char kOkPressed[] = "ok_pressed";
constexpr char kRetryPressed[] = "retry_pressed";

// The program's answers to a request: "dat-" and the number of secrets, then for each request a
// tag, "-", the secret and "-"; only "-" for an empty one. The text and its terminating zero are
// enciphered and followed by zeros.
constexpr std::size_t kSecretBlockSize = 80;
constexpr std::size_t kLongestSecret = 73; // in bytes, of UTF-8
constexpr char kCountTag[] = "dat-";

// The kinds of windows: parts of the first argument. Behind those from kMrzEntry to kTransportEntry
// stand "_" and 1 for a window with a keyboard on the screen, 0 for one without.
constexpr char kSoftPinPad[] = "SOFT_PIN_ENTRY";
constexpr char kMrzEntry[] = "PACE_MRZ";
constexpr char kCanEntry[] = "PACE_CAN";
constexpr char kFirstPinEntry[] = "PACE_PIN1";
constexpr char kSecondPinEntry[] = "PACE_PIN2";
constexpr char kCsdEntry[] = "CSD";
constexpr char kTransportEntry[] = "TRANSPORT_PIN";
constexpr char kMessageBox[] = "MODALMSGPLAIN";
constexpr char kLabelledBox[] = "MODALMSGLABEL";
constexpr char kTranslation[] = "TRANSLATE";

// What is asked for a secret, and the tag of the answer. For the MRZ the first request ends in "x",
// the following ones in the number of the line, as their tags do.
constexpr std::size_t kRequestSize = 4;
constexpr char kCanRequest[] = "pcan"; // also that of the PIN pad
constexpr char kPinRequest[] = "ppin";
constexpr char kMrzRequest[] = "mrzx";
constexpr char kCsdRequest[] = "pcsd";
constexpr char kTransportRequest[] = "ptrp";

// The first argument after the kind is the style of a message box.
enum MessageStyle {
    InformationStyle = 0, // OK; nothing is answered
    WarningStyle = 3,     // OK; nothing is answered
    ConfirmStyle = 1,     // OK
    QuestionStyle = 4,    // OK and Cancel
    RetryStyle = 2,       // Retry and Cancel, as for all others
};

} // namespace VC
