// What stands in the key store, below mkh.h: signed text with a record for each key.
#pragma once

#include "Platform/ini.h"

#include <optional>
#include <string>
#include <vector>

namespace VC {

// Positions in a record and what stands there.
namespace key_record {
constexpr int kIv = 2;
constexpr int kIvLength = 16;
constexpr int kKeySize = 20; // of the key itself: 16, 24 or 32
constexpr int kWrappedLength = 22;
constexpr int kWrapped = 23; // the key, enciphered with AES-256-CBC
constexpr int kWrappedBytes = 32;
constexpr int kLength = kWrapped + kWrappedBytes; // more may follow
} // namespace key_record

bool IsKeySize(int size);

// The path of a file beside the configured token module, or in /usr/lib/VellumClient when the
// module's settings name no directory. Empty when the module has no settings.
std::string KeyStorePath(const char* name);

// 0 when the signature of the text is valid and -1 when it isn't; 1 when it is no number the public
// key applies to.
int CheckKeyStore(const ini& store);

// Nothing when the section has no "key.value", and an empty record when that isn't a proper one.
std::optional<std::vector<unsigned char>> FindKeyRecord(const ini& store, const char* section);

} // namespace VC
