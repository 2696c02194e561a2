#include "Caller.h"

#include "Common/Process.h"
#include "DialogBridge/Protocol/ChannelCipher.h"
#include "DialogBridge/Protocol/PinProtocol.h"

#include <QCoreApplication>
#include <QSocketNotifier>

#include <algorithm>
#include <array>
#include <cstdio>

namespace prompter {

namespace {

VC::Descriptor WaitAt(const char* path) {
    VC::Descriptor connection = VC::LocalServer(path).Accept(Starter(), kPatience);
    if (!connection)
        std::perror(path);
    return connection;
}

bool SendWord(const VC::Descriptor& caller, const std::string& word) {
    std::array<char, VC::kWordBlockSize> block = {};
    word.copy(block.data(), block.size() - 1);
    return VC::Send(caller, block.data(), block.size());
}

void Append(crypto::SecretVector& text, const std::string& part) {
    text.insert(text.end(), part.begin(), part.end());
}

bool SendEnciphered(const VC::Descriptor& caller, crypto::SecretVector text) {
    text.push_back('\0');
    crypto::SecretVector block =
        VC::EncryptForChannel(VC::kFirstChainingValue, text.data(), text.size());
    if (block.empty() || block.size() > VC::kSecretBlockSize)
        return false;
    block.resize(VC::kSecretBlockSize);
    return VC::Send(caller, block.data(), block.size());
}

} // namespace

std::vector<QString> ReceiveTexts(std::size_t count) {
    const VC::Descriptor caller = WaitAt(VC::kTextSocket);
    std::vector<QString> texts;
    while (caller && texts.size() < count) {
        std::array<char32_t, VC::kLongestText + 1> block;
        if (!VC::Receive(caller, block.data(), VC::kTextBlockSize, kPatience))
            return {};
        const auto* end = std::find(block.begin(), block.end() - 1, U'\0');
        texts.push_back(QString::fromUcs4(block.data(), static_cast<int>(end - block.data())));
    }
    return texts;
}

std::string ReceiveWord(const VC::Descriptor& caller, std::chrono::milliseconds limit) {
    std::string word(VC::kRequestSize, '\0');
    if (!VC::Receive(caller, word.data(), word.size(), limit))
        return {};
    for (const std::string known : {VC::kClientReady, VC::kFinished}) {
        if (known.compare(0, word.size(), word) != 0)
            continue;
        std::string rest(known.size() - word.size(), '\0');
        return VC::Receive(caller, rest.data(), rest.size(), limit) ? word + rest : std::string();
    }
    return word;
}

Caller::Caller(std::function<void()> onLoss) : m_onLoss(std::move(onLoss)) {
    m_arrival = std::thread([this] {
        m_connection = WaitAt(VC::kControlSocket);
        QMetaObject::invokeMethod(
            QCoreApplication::instance(), [this] { Watch(); }, Qt::QueuedConnection);
    });
}

Caller::~Caller() {
    if (m_arrival.joinable())
        m_arrival.join();
}

void Caller::Watch() {
    if (!m_arrival.joinable())
        return;
    m_arrival.join();
    if (!m_connection)
        return m_onLoss();
    m_notifier = std::make_unique<QSocketNotifier>(m_connection.Get(), QSocketNotifier::Read);
    QObject::connect(m_notifier.get(), &QSocketNotifier::activated, [this] { Listen(); });
}

// Whatever it asks for is not there yet.
void Caller::Listen() {
    const std::string word = ReceiveWord(m_connection, std::chrono::seconds(1));
    if (!word.empty() && word != VC::kFinished)
        return;
    m_notifier->setEnabled(false);
    m_onLoss();
}

bool Caller::Tell(const Answer& answer) {
    m_notifier.reset();
    if (m_arrival.joinable())
        m_arrival.join();
    if (!m_connection || !SendWord(m_connection, answer.word))
        return false;
    bool isFirst = true;
    for (;;) {
        const std::string word = ReceiveWord(m_connection, kPatience);
        if (word.empty() || word == VC::kFinished)
            return !word.empty();
        if (word == VC::kClientReady || answer.secrets.empty())
            continue;
        if (!SendSecret(answer, word, isFirst))
            return false;
        isFirst = false;
    }
}

bool Caller::SendSecret(const Answer& answer, const std::string& request, bool isFirst) {
    crypto::SecretVector text;
    text.reserve(VC::kSecretBlockSize);
    const bool hasLines = answer.request == VC::kMrzRequest;
    const std::size_t line = hasLines ? static_cast<std::size_t>(request.back() - '1') : 0;
    const std::size_t tagSize = answer.request.size() - (hasLines ? 1 : 0);
    if (isFirst) {
        Append(text, VC::kCountTag + std::to_string(answer.secrets.size()));
    } else if (request.compare(0, tagSize, answer.request, 0, tagSize) != 0 ||
               line >= answer.secrets.size()) {
        Append(text, "-");
    } else {
        Append(text, request + "-");
        text.insert(text.end(), answer.secrets[line].begin(), answer.secrets[line].end());
        Append(text, "-");
    }
    return SendEnciphered(m_connection, std::move(text));
}

} // namespace prompter
