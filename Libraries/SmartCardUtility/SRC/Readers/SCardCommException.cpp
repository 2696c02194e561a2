#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include "Platform/format_text.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <winscard.h>

namespace SCU {

namespace {

std::string Message(const char* name, const char* words, long code) {
    return VC::FormatText("%s%s0x%.8X", name, words, static_cast<unsigned>(code));
}

} // namespace

SCardCommException::SCardCommException(const std::string& message, long code, FRAMEWORK_ID id)
    : CardFrameworkException(message.c_str()), m_code(code), m_id(id) {
    SCU_TRACE(ERROR, "PCSCException error code = 0x" << std::hex << code);
}

SCardCommException::SCardCommException(FRAMEWORK_ID id, long code, const char* name)
    : SCardCommException(Message(name, ". Error code = ", code), code, id) {}

SCardCommException::SCardCommException(long code)
    : SCardCommException(Message("SCardCommException", " with error code = ", code), code,
                         FrameworkNone) {}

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
