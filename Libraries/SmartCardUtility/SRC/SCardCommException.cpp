#include "SmartCardUtility/SRC/SCardCommException.h"

#include "Platform/format_text.h"
#include "SmartCardUtility/SRC/Log.h"

#include <winscard.h>

namespace SCU {

namespace {

void TraceCode(long code) {
    SCU_TRACE(ERROR, "PCSCException error code = 0x" << std::hex << code);
}

std::string Message(const char* name, const char* words, long code) {
    return VC::FormatText("%s%s0x%.8X", name, words, static_cast<unsigned>(code));
}

} // namespace

SCardCommException::SCardCommException(FRAMEWORK_ID id, long code, const char* name)
    : CardFrameworkException(Message(name, ". Error code = ", code).c_str()), m_code(code),
      m_id(id) {
    TraceCode(code);
}

SCardCommException::SCardCommException(long code)
    : CardFrameworkException(Message("SCardCommException", " with error code = ", code).c_str()),
      m_code(code), m_id(FrameworkNone) {
    TraceCode(code);
}

void ThrowIfFailed(long code) {
    switch (code) {
    case SCARD_S_SUCCESS:
        return;
    case SCARD_E_NO_SERVICE:
    case SCARD_E_SERVICE_STOPPED:
    case SCARD_W_UNPOWERED_CARD:
    case SCARD_W_RESET_CARD:
        throw PCSCResetException(code);
    default:
        throw PCSCException(code);
    }
}

} // namespace SCU
