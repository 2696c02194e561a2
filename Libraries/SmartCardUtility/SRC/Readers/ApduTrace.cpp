#include "SmartCardUtility/SRC/Readers/ApduTrace.h"

#include <algorithm>
#include <iterator>

namespace SCU {

namespace {

constexpr int kHeaderLength = 4;
constexpr int kStatusLength = 2;
constexpr unsigned char kGetResponse = 0xC0;

constexpr unsigned char kSecretInstructions[] = {
    0x20, 0x21, // VERIFY; some cards answer with a PIN for the session
    0x24, 0x25, // CHANGE REFERENCE DATA
    0x26, 0x28, // DISABLE and ENABLE VERIFICATION REQUIREMENT
    0x2C, 0x2D, // RESET RETRY COUNTER
    0x32,       // VERIFY of the data that opens the contactless interface
    0xD8,       // PUT KEY
    0xDA, 0xDB, // PUT DATA, which imports keys; a later piece of a chain doesn't tell what it is
};

bool HasSecretInstruction(const VC::ByteVectorBase& command) {
    return command.size() >= kHeaderLength &&
           std::find(std::begin(kSecretInstructions), std::end(kSecretInstructions), command[1]) !=
               std::end(kSecretInstructions);
}

// PERFORM SECURITY OPERATION with a plain value as its result: DECIPHER, also for a key agreement.
bool IsDecipher(const VC::ByteVectorBase& command) {
    return command.size() >= kHeaderLength && command[1] == 0x2A && command[2] == 0x80;
}

} // namespace

void ApduTrace::Next(const VC::ByteVectorBase& command) {
    if (command.size() < kHeaderLength || command[1] != kGetResponse)
        m_isAnswerSecret = HasSecretInstruction(command) || IsDecipher(command);
}

std::string ApduTrace::Command(const VC::ByteVectorBase& command) {
    if (command.size() <= kHeaderLength + 1 || !HasSecretInstruction(command))
        return command.ToString();
    return VC::ByteVectorBase(command.begin(), kHeaderLength).ToString() + "XX ...";
}

std::string ApduTrace::Response(const VC::ByteVectorBase& response) const {
    if (!m_isAnswerSecret || response.size() <= kStatusLength)
        return response.ToString();
    return "XX ... " + VC::ByteVectorBase(response.size() - kStatusLength, response).ToString();
}

} // namespace SCU
