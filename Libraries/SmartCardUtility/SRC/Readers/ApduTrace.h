// What traces may show of the commands to a card and their answers: no PIN, no key, and neither
// deciphered data nor those that are signed as they stand.
#pragma once

#include "CoreLib/ByteVectorBase.h"

#include <string>

namespace SCU {

// While one exists, traces of its thread show nothing of what commands and answers carry. For files
// with secrets: the commands don't tell them from others.
class SecretExchange {
public:
    explicit SecretExchange(bool isSecret = true); // else it hides nothing
    ~SecretExchange();
    SecretExchange(const SecretExchange&) = delete;
    SecretExchange& operator=(const SecretExchange&) = delete;

    static bool IsGoingOn();

private:
    const bool m_isSecret;
};

class ApduTrace {
public:
    // To be called with every command, also with those that nobody traces: the answer to GET
    // RESPONSE belongs to the command before it.
    void Next(const VC::ByteVectorBase& command);

    // The command as hexadecimal digits; one that carries a secret as "00 20 00 81 XX ...".
    static std::string Command(const VC::ByteVectorBase& command);
    // The answer to the last command; one that carries a secret as "XX ... 90 00 ".
    std::string Response(const VC::ByteVectorBase& response) const;

private:
    bool m_isAnswerSecret = true; // of an unknown command
};

} // namespace SCU
