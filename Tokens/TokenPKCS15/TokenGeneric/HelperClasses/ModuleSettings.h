// Where the module's own settings are, for SYS_ConfigOpen.
#pragma once

constexpr char kModuleSettings[] = "p11mux/PKCS11_v2.01_-_PKCS15_Module";
