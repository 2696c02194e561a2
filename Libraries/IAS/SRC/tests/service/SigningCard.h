// What tests of signatures share.
#pragma once

#include "CoreLib/Digest.h"
#include "OpenedCard.h"

#include <openssl/evp.h>

#include <string>

namespace test {

// The hashes that cards know.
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

// Verifies the PIN when the card hasn't it.
class CarefulHandler : public IAS::ISecurityHandler {
public:
    bool establish(IAS::ICard& card, int cia, const IAS::CCioSecurityCondition& condition,
                   bool) override {
        if (IsAlways(condition)) // as that of the PIN itself
            return true;
        const auto pin = card.getAuth(cia, VC::ByteVector("AD01"));
        if (!pin->isVerified()) {
            pin->verify(VC::ByteVector("31323334"));
            ++timesVerified;
        }
        return true;
    }

    int timesVerified = 0;
};

class SigningCardTest : public OpenedCardTest {
protected:
    using OpenedCardTest::OpenedCardTest;

    // What the card was asked since the last call: the instructions with what they are for.
    std::string Commands() {
        std::string commands;
        for (const std::string& command : m_inserted->Log())
            if (command != "reset")
                commands += command.substr(2, 6) + " ";
        m_inserted->ClearLog();
        return commands;
    }
};

} // namespace test
