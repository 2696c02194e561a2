#include "Platform/dyn.h"

#include <dlfcn.h>

#include <array>
#include <cstdio>

int SYS_dyn_LoadLibraryEx(void** library, const char* path, int flags) {
    // Without a path the loader would answer the running program itself.
    *library = path != nullptr ? dlopen(path, flags != 0 ? flags : RTLD_NOW) : nullptr;
    return *library != nullptr ? 0 : -1;
}

int SYS_dyn_LoadLibrary(void** library, const char* path) {
    return SYS_dyn_LoadLibraryEx(library, path, 0);
}

int SYS_dyn_CloseLibrary(void** library) {
    if (*library == nullptr)
        return -1;
    const int result = dlclose(*library);
    *library = nullptr;
    return result == 0 ? 0 : -1;
}

int SYS_dyn_GetAddress(void** library, void** address, const char* name) {
    *address = nullptr;
    // A search without a library would go through everything the process has loaded.
    if (*library == nullptr)
        return -1;
    std::array<char, 256> decorated;
    const int length = snprintf(decorated.data(), decorated.size(), "_%s", name);
    if (length < 0 || static_cast<unsigned>(length) >= decorated.size())
        return -1;
    *address = dlsym(*library, decorated.data());
    if (*address == nullptr)
        *address = dlsym(*library, name);
    return *address != nullptr ? 0 : -1;
}
