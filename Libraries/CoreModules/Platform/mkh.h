// Reads symmetric keys from the signed key store, the file "keys.conf".
//
// The store holds each key as a record, enciphered under a wrapping key that every user who needs
// it has in a private file. keystore.md tells how to make both. Functions may be called from any
// thread.
#pragma once

#include "CryptoTools/SecretBytes.h"

class ini;

// The 32 bytes under which all records are enciphered, for whoever wraps or unwraps one.
//
// They come from the settings file "keystore/<effective user id>" in VC::SystemConfigPath, key
// "WrappingKey", 32 hexadecimal digits: those 16 bytes, then the same in reverse order. False when
// the setting is missing or malformed, or when the file isn't a regular one that belongs to that
// user and gives nobody else any permission.
bool MKH_get_wrapping_key(crypto::SecretBytes<32>& key);

// The entries of another file that lies beside the system's key store and is signed like it. None
// when it can't be read or its signature is wrong.
ini MKH_load_signed(const char* name);

// The deciphered key of a section in "keys.conf" as it was loaded. Empty when there is no proper
// record, or no wrapping key for this user.
crypto::SecretVector MKH_find_key(const ini& store, const char* section);
