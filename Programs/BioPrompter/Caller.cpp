#include "Caller.h"

#include "Record.h"

#include <algorithm>
#include <cstring>

namespace prompter {

namespace {

template <typename Function>
void InMainThread(Function function) {
    QMetaObject::invokeMethod(QCoreApplication::instance(), function, Qt::QueuedConnection);
}

} // namespace

void Caller::processMessage(unsigned char type, const unsigned char* payload, unsigned length) {
    if (type == VC::BioInit || type == VC::BioUpdate) {
        const BIODLG_DATA data = ReadRecord(payload, length);
        InMainThread([this, data, type] { Show(data, type == VC::BioInit); });
    } else if (type == VC::BioClose) {
        int code = 0;
        std::memcpy(&code, payload, std::min<std::size_t>(length, sizeof code));
        InMainThread([this, code] { Close(code); });
    }
}

void Caller::SecureSocketDisconnected() {
    InMainThread([] { QCoreApplication::quit(); });
}

// A window that the user has closed stays closed.
void Caller::Show(const BIODLG_DATA& data, bool isFirst) {
    if (m_window) {
        m_window->Show(data);
    } else if (isFirst) {
        m_window = NewWindow<FingerWindow>(data, m_socket);
        m_window->show();
    }
}

void Caller::Close(int code) {
    m_socket.encryptWrite(VC::BioExit, reinterpret_cast<const unsigned char*>(&code), sizeof code);
    m_window.reset();
}

} // namespace prompter
