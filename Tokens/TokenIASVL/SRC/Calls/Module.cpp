// What happens when the library is loaded and unloaded.
#include "Platform/VexLoggerFactory.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "TokenIASVL/SRC/Errors/Log.h"

#include <utility>

namespace TokenIAS {

namespace {

__attribute__((constructor)) void _init_TokenIAS() {
    g_pLoggerIASLog = CVexLoggerFactory::CreateVexLogger("LOG", "TokenIASVL");
}

// Programs may end without TOK_Finalize and with threads that still run: what these use stays.
__attribute__((destructor)) void _fini_TokenIAS() {
    SCU::SCUFactory::releaseIt();
    CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerIASLog, nullptr));
}

} // namespace

} // namespace TokenIAS
