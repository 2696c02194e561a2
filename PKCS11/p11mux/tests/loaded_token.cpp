// A token module that leaves its answers to the test program.
#include "TokenModule/token_module.h"

#include <dlfcn.h>

extern "C" CK_RV AnswerForModule(const char* path, const char* function, CK_VERSION* version);

static CK_RV Ask(const char* function, CK_VERSION* version) {
    Dl_info self = {};
    dladdr(reinterpret_cast<void*>(&Ask), &self);
    return AnswerForModule(self.dli_fname, function, version);
}

CK_RV TOK_Initialize(CK_VERSION* version) {
    return Ask("TOK_Initialize", version);
}
CK_RV TOK_Finalize(void*) {
    return Ask("TOK_Finalize", nullptr);
}
