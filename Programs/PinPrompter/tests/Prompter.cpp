#include "Prompter.h"

#include "PeerCipher.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <stdexcept>
#include <thread>

Connection::Connection(const std::string& path, pid_t server) : m_socket(-1) {
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    for (int i = 0; i < 1000; ++i) {
        m_socket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        ucred peer = {};
        socklen_t length = sizeof peer;
        if (connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
            getsockopt(m_socket, SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 &&
            peer.pid == server)
            return;
        close(m_socket);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    throw std::runtime_error("nobody listens at " + path);
}

Connection::~Connection() {
    close(m_socket);
}

void Connection::Send(const std::string& bytes) const {
    if (send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) != ssize_t(bytes.size()))
        throw std::runtime_error("the program takes nothing");
}

std::string Connection::Receive(std::size_t length) const {
    std::string bytes;
    pollfd input = {m_socket, POLLIN, 0};
    while (bytes.size() < length && poll(&input, 1, 15000) == 1) {
        std::string part(length - bytes.size(), '\0');
        const ssize_t received = recv(m_socket, part.data(), part.size(), 0);
        if (received <= 0)
            return {};
        bytes.append(part, 0, static_cast<std::size_t>(received));
    }
    return bytes.size() == length ? bytes : std::string();
}

std::string Connection::ReceiveSecret() const {
    return test::PeerCipher(Receive(80), false).c_str();
}

Prompter::Prompter(const std::vector<std::string>& arguments) : m_pid(fork()) {
    if (m_pid != 0)
        return;
    std::vector<char*> pointers;
    for (const std::string& argument : arguments)
        pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    execv(PROMPTER, pointers.data());
    _exit(127);
}

Prompter::~Prompter() {
    if (m_pid == 0)
        return;
    kill(m_pid, SIGTERM);
    Join();
}

void Prompter::SendTexts(const std::vector<std::u32string>& texts) const {
    const Connection connection(kTexts, m_pid);
    for (const std::u32string& text : texts) {
        std::string block = AsBytes(text);
        block.resize(1024, '\0');
        connection.Send(block);
    }
}

void Prompter::Signal(int signal) const {
    kill(m_pid, signal);
}

int Prompter::Join() {
    int status = 0;
    waitpid(m_pid, &status, 0);
    m_pid = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

std::string AsBytes(const std::u32string& text) {
    return {reinterpret_cast<const char*>(text.c_str()), (text.size() + 1) * sizeof(char32_t)};
}

std::vector<std::string> Prompter::Fetch(const std::string& request) const {
    const Connection connection(kControl, m_pid);
    connection.Send("client_ready");
    std::vector<std::string> results;
    const std::string word = connection.ReceiveWord();
    if (word != "server_ready") {
        results.push_back(word);
    } else {
        connection.Send(request);
        const std::string count = connection.ReceiveSecret();
        if (count.size() != 5 || count.compare(0, 4, "dat-") != 0)
            throw std::runtime_error("no count but " + count);
        for (char line = '1'; line <= count[4]; ++line) {
            std::string tag = request;
            if (tag == "mrzx")
                tag.back() = line;
            connection.Send(tag);
            const std::string secret = connection.ReceiveSecret();
            if (secret.size() < 6 || secret.compare(0, 5, tag + "-") != 0 || secret.back() != '-')
                throw std::runtime_error("no secret but " + secret);
            results.push_back(secret.substr(5, secret.size() - 6));
        }
    }
    connection.Send("finished");
    return results;
}
