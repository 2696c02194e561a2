// The diagnostic log of the module for IAS cards: component "TokenIASVL" of the signed logger
// settings.
#pragma once

#include "Platform/IVexLogger.h"

namespace TokenIAS {

// Made when the library is loaded and ended when it is unloaded. Null without settings for it.
extern IVexLogger* g_pLoggerIASLog;

// Whether anything that is written to it goes anywhere.
bool IsLogging();

// The part of a path behind the last slash.
const char* FileNameOf(const char* path);

} // namespace TokenIAS
