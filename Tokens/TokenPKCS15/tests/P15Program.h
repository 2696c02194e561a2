// A program that uses the PKCS#15 test card through the PKCS#11 library and this module.
#pragma once

#include "P15Information.h"
#include "P15Installation.h"
#include "p11mux/tests/Attributes.h"
#include "p11mux/tests/ProgramWithCard.h"

#include <memory>
#include <utility>

namespace test {

// Puts a PKCS#15 card before the program and names the library to load for it. The card has its
// files before the base class gets it, so a test that needs another layout passes a card of its
// own to the second constructor.
class P15ProgramTest : public ProgramWithCard<KestrelCard, P15Installation> {
protected:
    P15ProgramTest() : P15ProgramTest(IssuedCard()) {}
    explicit P15ProgramTest(std::shared_ptr<KestrelCard> card)
        : ProgramWithCard(std::move(card), P15_TOKEN_LIBRARY) {}

    static std::shared_ptr<KestrelCard> IssuedCard(const P15Information& information = {}) {
        auto card = KestrelCard::Issued();
        information.PutOn(*card);
        return card;
    }

    // Makes both keys token objects, so they outlive the session. The exponent bytes 1, 0, 1 are
    // big-endian for 0x010001, which is 65537. The two handles are dropped: a caller gets the
    // return code and has to find the keys by their label.
    CK_RV GeneratePair(const Session& session, const char* label) const {
        Attributes publicKey = {{CKA_TOKEN, true},
                                {CKA_LABEL, label},
                                {CKA_MODULUS_BITS, 2048UL},
                                {CKA_PUBLIC_EXPONENT, Bytes{1, 0, 1}}};
        Attributes privateKey = {{CKA_TOKEN, true}, {CKA_LABEL, label}};
        auto publicTemplate = Template(publicKey);
        auto privateTemplate = Template(privateKey);
        CK_MECHANISM mechanism = {CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
        CK_OBJECT_HANDLE pair[2] = {};
        return m_library->C_GenerateKeyPair(session, &mechanism, publicTemplate.data(),
                                            publicTemplate.size(), privateTemplate.data(),
                                            privateTemplate.size(), &pair[0], &pair[1]);
    }
};

} // namespace test
