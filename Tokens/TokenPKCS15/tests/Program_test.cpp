/*
 * Signs a message with the card's private key through the library and has OpenSSL check the result
 * against the test key, so the library doesn't vouch for itself. The key must be hidden until the
 * user logs in and is looked up again afterwards.
 */
#include "P15Program.h"

#include "CardKeys.h"

#include <openssl/evp.h>

using namespace test;

namespace {

class SigningProgramTest : public P15ProgramTest {};

bool IsSignatureOf(const Bytes& signature, const Bytes& message) {
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(),
                                                                     EVP_MD_CTX_free);
    EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha1(), nullptr, TestRsaKey().get());
    return EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) == 1;
}

} // namespace

TEST_F(SigningProgramTest, SignsWithTheKeyOnTheCard) {
    m_library.Start();
    const Session session(m_library, m_library.Slots().front());
    // Handle 0 means no match, as PKCS #11 gives it to no object.
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "Signing key"), 0u);
    session.LogIn(kPin);
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "Signing key");
    ASSERT_NE(key, 0u);
    const Bytes message = {'l', 'e', 't', 't', 'e', 'r'};
    EXPECT_TRUE(
        IsSignatureOf(session.Sign({CKM_SHA1_RSA_PKCS, nullptr, 0}, key, message), message));
}
