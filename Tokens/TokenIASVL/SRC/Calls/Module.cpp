// What happens when the library is loaded and unloaded.
#include "Platform/VexLoggerFactory.h"
#include "Platform/thread.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "TokenIASVL/SRC/Errors/Log.h"
#include "TokenModule/token_module.h"

#include <utility>

namespace TokenIAS {

namespace {

__attribute__((constructor)) void _init_TokenIAS() {
    g_pLoggerIASLog = CVexLoggerFactory::CreateVexLogger("LOG", "TokenIASVL");
}

// Programs may unload the module without TOK_Finalize. They may also end without it, and with
// threads that still run: what these use stays.
__attribute__((destructor)) void _fini_TokenIAS() {
    if (VC::BeginUnload()) {
        TOK_Finalize(nullptr);
        CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerIASLog, nullptr));
    }
    SCU::SCUFactory::releaseIt();
}

} // namespace

} // namespace TokenIAS
