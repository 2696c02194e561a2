// The library that has started the program: it gives the texts and gets the user's answer.
#pragma once

#include "CryptoTools/SecretBytes.h"
#include "DialogBridge/Protocol/LocalSocket.h"

#include <QString>

#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

class QSocketNotifier;

namespace prompter {

// How long the program waits for a library that should come or speak.
constexpr std::chrono::seconds kPatience(20);

// So many texts, or none when nobody brings them.
std::vector<QString> ReceiveTexts(std::size_t count);

// One of the words that the library knows, or the first four bytes of what else it says. Empty when
// it has gone.
std::string ReceiveWord(const VC::Descriptor& caller, std::chrono::milliseconds limit);

struct Answer {
    std::string word;
    std::string request; // for secrets
    std::vector<crypto::SecretVector> secrets;
};

// Belongs to the main thread.
class Caller {
public:
    // Waits for the library beside the event loop, in which `onLoss` is called when it doesn't come
    // or leaves.
    explicit Caller(std::function<void()> onLoss);
    ~Caller();

    // Returns when the library needs no more; false when it didn't come or left before.
    bool Tell(const Answer& answer);

private:
    void Watch();
    void Listen();
    bool SendSecret(const Answer& answer, const std::string& request, bool isFirst);

    std::function<void()> m_onLoss;
    VC::Descriptor m_connection;
    std::unique_ptr<QSocketNotifier> m_notifier;
    std::thread m_arrival;
};

} // namespace prompter
