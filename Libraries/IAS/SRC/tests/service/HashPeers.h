// The hashes that keys sign, and what OpenSSL calls them.
#pragma once

#include "CoreLib/Digest.h"

#include <openssl/evp.h>

namespace test {

// In the order of the card's operations.
const struct HashPeer {
    VC::CDigest::Algorithm algorithm;
    const EVP_MD* (*peer)();
    const char* infoPrefix; // of the DigestInfo
} kHashes[] = {
    {VC::CDigest::SHA1, EVP_sha1, "3021300906052b0e03021a05000414"},
    {VC::CDigest::SHA224, EVP_sha224, "302d300d06096086480165030402040500041c"},
    {VC::CDigest::SHA256, EVP_sha256, "3031300d060960864801650304020105000420"},
    {VC::CDigest::SHA384, EVP_sha384, "3041300d060960864801650304020205000430"},
    {VC::CDigest::SHA512, EVP_sha512, "3051300d060960864801650304020305000440"},
};

} // namespace test
