// Other names for two functions of config_file.h.
#pragma once

#include "Platform/config_file.h"

extern "C" {

inline SYS_ConfigHandle* SYS_ConfigOpen32bit64bit(const char* name) {
    return SYS_ConfigOpen(name);
}
inline SYS_ConfigHandle* SYS_ConfigOpenForWrite32bit64bit(const char* name) {
    return SYS_ConfigOpenForWrite(name);
}

} // extern "C"
