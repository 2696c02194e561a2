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

constexpr unsigned char kSecurityOperation = 0x2A;
constexpr unsigned char kPlainValue = 0x80;
constexpr unsigned char kPlainInputs[] = {kPlainValue, 0x9A, 0xA0}; // also what is signed or hashed

thread_local int t_secretExchanges = 0;

bool HasSecretInstruction(const VC::ByteVectorBase& command) {
    return command.size() >= kHeaderLength &&
           std::find(std::begin(kSecretInstructions), std::end(kSecretInstructions), command[1]) !=
               std::end(kSecretInstructions);
}

bool HasPlainInput(const VC::ByteVectorBase& command) {
    return command.size() >= kHeaderLength && command[1] == kSecurityOperation &&
           std::find(std::begin(kPlainInputs), std::end(kPlainInputs), command[3]) !=
               std::end(kPlainInputs);
}

// DECIPHER, also for a key agreement.
bool HasPlainResult(const VC::ByteVectorBase& command) {
    return command.size() >= kHeaderLength && command[1] == kSecurityOperation &&
           command[2] == kPlainValue;
}

} // namespace

SecretExchange::SecretExchange(bool isSecret) : m_isSecret(isSecret) {
    t_secretExchanges += m_isSecret;
}

SecretExchange::~SecretExchange() {
    t_secretExchanges -= m_isSecret;
}

bool SecretExchange::IsGoingOn() {
    return t_secretExchanges > 0;
}

void ApduTrace::Next(const VC::ByteVectorBase& command) {
    if (command.size() < kHeaderLength || command[1] != kGetResponse)
        m_isAnswerSecret =
            SecretExchange::IsGoingOn() || HasSecretInstruction(command) || HasPlainResult(command);
}

std::string ApduTrace::Command(const VC::ByteVectorBase& command) {
    const bool isSecret =
        SecretExchange::IsGoingOn() || HasSecretInstruction(command) || HasPlainInput(command);
    if (command.size() <= kHeaderLength + 1 || !isSecret)
        return command.ToString();
    return VC::ByteVectorBase(command.begin(), kHeaderLength).ToString() + "XX ...";
}

std::string ApduTrace::Response(const VC::ByteVectorBase& response) const {
    if (!m_isAnswerSecret || response.size() <= kStatusLength)
        return response.ToString();
    return "XX ... " + VC::ByteVectorBase(response.size() - kStatusLength, response).ToString();
}

} // namespace SCU
