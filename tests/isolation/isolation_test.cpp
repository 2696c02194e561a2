// Libraries that carry the same code must not share its statics, and must leave the process when
// closed.
#include "OwnMachine.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

// What token modules export for programs that look for it.
constexpr const char* kExports[] = {"SoftPinEntryForUnix",
                                    "PopUpSecureUserEntryForUnix",
                                    "ShowMessageBox",
                                    "ShowMessageBoxWithLabel",
                                    "CancelDialogUnix",
                                    "LoadTranslations",
                                    "PopUpBioScanForUnix",
                                    "BioDlgPopUp",
                                    "BioDlgUpdate",
                                    "BioDlgClose",
                                    "GetSelectedBioUnit",
                                    "BioDlgGetSelectedFinger",
                                    "BioModelessMsg",
                                    "SpeAttach",
                                    "SpeDetach",
                                    "SpeIsSpe",
                                    "SpeGetSCardStatus",
                                    "SpeGetCapabilities",
                                    "SpeSetLocale",
                                    "SpeLoadString",
                                    "SpeDirectVerifyPin",
                                    "SpeDirectChangePin",
                                    "SpeDirectReplacePin",
                                    "SpeStartVerifyPin",
                                    "SpeStartChangePin",
                                    "SpeStartReplacePin",
                                    "SpeGetKeyPressed",
                                    "SpeFinish",
                                    "SpeAbort",
                                    "InitLocalization",
                                    "EndLocalization",
                                    "TranslateResourceText",
                                    "TranslateText",
                                    "GetResourceText",
                                    "doLogging",
                                    "askPermissionToLog",
                                    "setGDPRComplianceState",
                                    "deleteLogMemory",
                                    "PopUpPINDialog",
                                    "MessageBox",
                                    "PopUpSecureUserEntry",
                                    "CancelDialog",
                                    "VxCardListCards",
                                    "VxCardFreeMemory",
                                    "ConvHex"};

TEST(Isolation, EachLibraryHasItsOwnStaticsAndUnloads) {
    const test::OwnMachine machine;
    std::vector<void*> libraries;
    std::vector<const void*> statics;
    for (const char* path : {PROBES}) {
        // RTLD_GLOBAL is the hardest case: a host may load a module that way.
        void* library = dlopen(path, RTLD_NOW | RTLD_GLOBAL);
        ASSERT_NE(library, nullptr) << dlerror();
        libraries.push_back(library);
        statics.push_back(reinterpret_cast<const void* (*)()>(dlsym(library, "ProbeStatics"))());

        for (const char* name : kExports)
            EXPECT_NE(dlsym(library, name), nullptr) << name;

        const auto use = reinterpret_cast<int (*)(const char*)>(dlsym(library, "ProbeUse"));
        int semaphore = -1;
        std::thread([&] { semaphore = use("isolation test"); }).join();
        EXPECT_NE(semaphore, -1);
        EXPECT_EQ(use("isolation test"), semaphore);
    }
    EXPECT_NE(statics[0], statics[1]);

    for (void* library : libraries)
        EXPECT_EQ(dlclose(library), 0);
    for (const char* path : {PROBES})
        EXPECT_EQ(dlopen(path, RTLD_NOW | RTLD_NOLOAD), nullptr) << path << " stays in the process";
}

} // namespace
