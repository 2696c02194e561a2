// What the library adds to the mechanisms of a token.
#pragma once

#include <p11-kit/pkcs11.h>

#include <vector>

// Appends the mechanisms that every slot has, where they are missing.
void AddSoftwareMechanisms(std::vector<CK_MECHANISM_TYPE>* list);

// Adds what the library itself does with the mechanism. False when that is nothing.
bool AddSoftwareCapabilities(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);
