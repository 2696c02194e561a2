// The library that has started the program: it says what the window shows and when it closes.
#pragma once

#include "Common/Process.h"
#include "DialogBridge/Protocol/SecureSocket.h"
#include "FingerWindow.h"

#include <functional>
#include <memory>
#include <string>

namespace prompter {

// Belongs to the main thread, whose event loop ends when the library has gone.
class Caller : private VC::util::ISecureSocketProcessor, private VC::util::ISecureSocketListener {
public:
    explicit Caller(const std::string& socket) : m_socket(socket, *this, this) {}

    // Waits for the library; false when it doesn't come.
    bool Accept() { return m_socket.startAccept(Starter()); }

private:
    void processMessage(unsigned char type, const unsigned char* payload, unsigned length) override;
    void SecureSocketDisconnected() override;

    void Show(const BIODLG_DATA& data, bool isFirst);
    void Close(int code);

    VC::util::SecureSocketServer m_socket;
    std::unique_ptr<FingerWindow> m_window;
};

} // namespace prompter
