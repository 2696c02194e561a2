// The lock that keeps the module's calls apart.
#pragma once

#include <mutex>

// Recursive: the thread that holds it may lock it again.
using CTokCriticalSection = std::recursive_mutex;
