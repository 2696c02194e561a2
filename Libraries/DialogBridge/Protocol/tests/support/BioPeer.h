// The other end of an enciphered connection, with one chaining value for both directions and
// nothing of the library in it.
#pragma once

#include "PeerCipher.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <string>

namespace test {

// Speaks one side of a connection on a Unix socket, either after Listen and Accept or after
// Connect. A frame is a four-byte length in host order, then ciphertext of whole 8-byte blocks.
// Send and Receive both put the last cipher block into m_chain, where the next message of either
// direction starts. So both ends must handle the messages in the same order, or the first block of
// one comes out garbled.
class BioPeer {
public:
    BioPeer() : m_socket(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {}
    ~BioPeer() {
        close(m_socket);
        unlink(m_path.c_str());
    }
    BioPeer(const BioPeer&) = delete;
    BioPeer& operator=(const BioPeer&) = delete;

    bool Listen(const std::string& name) {
        m_path = "/tmp/" + name;
        const sockaddr_un address = Address(m_path);
        const auto* any = reinterpret_cast<const sockaddr*>(&address);
        return bind(m_socket, any, sizeof address) == 0 && listen(m_socket, 5) == 0;
    }
    bool Accept() {
        // The connection takes the place of the listening socket, so there is one client per peer.
        // After a failure m_socket is -1.
        const int client = accept(m_socket, nullptr, nullptr);
        close(m_socket);
        unlink(m_path.c_str());
        m_socket = client;
        return client != -1;
    }
    bool Connect(const std::string& name) {
        const sockaddr_un address = Address("/tmp/" + name);
        const auto* any = reinterpret_cast<const sockaddr*>(&address);
        return connect(m_socket, any, sizeof address) == 0;
    }

    void SendRaw(std::uint32_t length, const std::string& bytes) {
        send(m_socket, &length, sizeof length, MSG_NOSIGNAL);
        send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    // The claimed length is that of the payload if it isn't given.
    void Send(char type, const std::string& payload, int claimed = -1) {
        // A claimed length changes only the header inside the cipher; the frame's own length stays
        // true, so the other end still reads a whole frame.
        const std::size_t length = claimed < 0 ? payload.size() : static_cast<unsigned>(claimed);
        std::string plain(1, type);
        for (int shift = 24; shift >= 0; shift -= 8)
            plain += static_cast<char>(length >> shift);
        plain += payload;
        // Type, length and payload are filled up to whole blocks: "1234" makes 1 + 4 + 4 = 9
        // bytes, which become 16.
        plain.resize((plain.size() + 7) / 8 * 8, '\0');
        const std::string frame = PeerCipher(plain, true, m_chain);
        m_chain = frame.substr(frame.size() - 8);
        SendRaw(static_cast<std::uint32_t>(frame.size()), frame);
    }

    // The whole message with its padding; empty at the end of the connection.
    std::string Receive() {
        std::uint32_t length = 0;
        if (recv(m_socket, &length, sizeof length, MSG_WAITALL) != sizeof length)
            return {};
        std::string frame(length, '\0');
        if (recv(m_socket, frame.data(), length, MSG_WAITALL) != static_cast<ssize_t>(length))
            return {};
        const std::string plain = PeerCipher(frame, false, m_chain);
        // Only after deciphering, which still needs the previous chaining value.
        m_chain = frame.substr(frame.size() - 8);
        return plain;
    }

private:
    static sockaddr_un Address(const std::string& path) {
        sockaddr_un address = {};
        address.sun_family = AF_UNIX;
        // One byte less than the array holds, so a long path is cut and the zero from the
        // initialisation still ends it.
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        return address;
    }

    int m_socket;
    std::string m_path;
    std::string m_chain = std::string(8, '\1');
};

} // namespace test
