// Loads shared libraries and finds their entry points.
#pragma once

extern "C" {

// All answer 0 for success and -1 for failure. The caller keeps the library's handle in a slot of
// its own, which is NULL while no library is loaded.

// Loads the library at `path`; the dynamic loader searches for a path without "/". Flags are those
// of dlopen, and 0 means that every symbol is resolved now. The slot is NULL after a failure.
int SYS_dyn_LoadLibraryEx(void** library, const char* path, int flags);
int SYS_dyn_LoadLibrary(void** library, const char* path);

// Unloads the library and clears the slot, also when unloading fails.
int SYS_dyn_CloseLibrary(void** library);

// Finds the entry point called "_" and the name, else the one called by the plain name. `address`
// is NULL after a failure. Names longer than 254 characters are not found.
int SYS_dyn_GetAddress(void** library, void** address, const char* name);

} // extern "C"
