/*
 * Checks what CLogger writes: a frame around each call, nothing without a configuration, and no
 * secret values. The fixture sets up a log for p11mux, and the tests read its text back through
 * m_log. An add_track with a name opens a call and one with a null name closes it, which adds the
 * result and the times. The last test sends a fresh RSA key through get_template and searches the
 * log for its parts.
 */
#include "p11mux/base/logger.h"

#include "CoreLib/CardFrameworkException.h"
#include "TestLog.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <memory>
#include <vector>

namespace {

using test::Bytes;

class CallTracer : public test::LogTest {
protected:
    CallTracer() : LogTest("p11mux") {}
};

TEST_F(CallTracer, FramesEachCallWithNameResultAndTime) {
    CLogger tracer;
    EXPECT_TRUE(tracer.IsLoggerEnabled());
    // The configured limit lies between the two: 3 is still logged, 4 isn't.
    EXPECT_TRUE(tracer.IsLoggerPriority(3));
    EXPECT_FALSE(tracer.IsLoggerPriority(4));
    tracer.add_track("C_Test", CKR_OK, "-->\n   pArg = 1\n");
    tracer.add_track(nullptr, CKR_NO_EVENT, "<--\n   NO OUTPUT\n");
    try {
        // Thrown for its log entry alone, which the end of the expected text asks for.
        throw VC::CardFrameworkException(VC::ExcFail);
    } catch (const VC::CardFrameworkException&) {
    }

    // A star stands for text that varies, such as times and line positions; the backslashes keep
    // brackets literal.
    const std::string line = "\n0000??:INFO    :\\[*\\] \\[logger.cpp@*";
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_TRUE(test::Matches(
        m_log->Text(),
        "*" + line +
            "(CLogger())\\] \n\n"
            "DYNAMIC LOADING OF KESTREL CRYPTOKI LIBRARIES: PKCS#11 v2.1\n"
            "Calling DLL Name: " +
            program + "\nCalling Module Name: P11muxLoggerTest\n\n" + line +
            "(add_track())\\] \nC_Test_P11muxLoggerTest\n(-->\n   pArg = 1\n)\n" + line +
            "(add_track())\\] \n(<--\n   NO OUTPUT\n)\n"
            "   -> 0x0008 = CKR_NO_EVENT - No slot's event.\n"
            "   Command execution time: * (ms)\n   Total commands execution time: * (s)\n\n"
            "\n*" +
            VC::ExcFail + "*")); // the shared libraries log here too
}

TEST_F(CallTracer, IsSilentWithoutConfiguration) {
    // Has to be in place before the tracer is made.
    const test::ScopedEnv elsewhere("VC_PATH", m_log->Root() / "nothing");
    CLogger tracer;
    EXPECT_FALSE(tracer.IsLoggerEnabled());
    EXPECT_FALSE(tracer.IsLoggerPriority(0));
    tracer.add_track("C_Test", CKR_OK, "-->\n");
}

// The big numbers of a fresh RSA key, as attributes hold them.
Bytes Number(const EVP_PKEY* key, const char* name) {
    // Given a null pointer, OpenSSL allocates the number, which the caller must free.
    BIGNUM* number = nullptr;
    EVP_PKEY_get_bn_param(key, name, &number);
    // Counts no leading zero bytes, so a part can be shorter than its nominal length. BN_bn2bin
    // checks no length, so the buffer must have its size first.
    Bytes bytes(static_cast<std::size_t>(BN_num_bytes(number)));
    BN_bn2bin(number, bytes.data());
    BN_clear_free(number);
    return bytes;
}

TEST_F(CallTracer, LeavesNoSecretInTheLog) {
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key(EVP_RSA_gen(1024), EVP_PKEY_free);
    Bytes modulus = Number(key.get(), OSSL_PKEY_PARAM_RSA_N);
    Bytes secrets[] = {
        Number(key.get(), OSSL_PKEY_PARAM_RSA_D),
        Number(key.get(), OSSL_PKEY_PARAM_RSA_FACTOR1),
        Number(key.get(), OSSL_PKEY_PARAM_RSA_FACTOR2),
        Number(key.get(), OSSL_PKEY_PARAM_RSA_EXPONENT1),
        Number(key.get(), OSSL_PKEY_PARAM_RSA_EXPONENT2),
        Number(key.get(), OSSL_PKEY_PARAM_RSA_COEFFICIENT1),
        {'p', 'l', 'a', 'i', 'n', 't', 'e', 'x', 't', '!'},
    };
    // Goes by position with secrets: types[6], CKA_VALUE, belongs to the plaintext.
    constexpr CK_ATTRIBUTE_TYPE types[] = {
        CKA_PRIVATE_EXPONENT, CKA_PRIME_1,     CKA_PRIME_2, CKA_EXPONENT_1,
        CKA_EXPONENT_2,       CKA_COEFFICIENT, CKA_VALUE};
    // The attributes point into modulus and secrets, which must stay alive and unmoved until the
    // template is traced.
    std::vector<CK_ATTRIBUTE> attributes = {{CKA_MODULUS, modulus.data(), modulus.size()}};
    for (std::size_t i = 0; i < std::size(secrets); ++i)
        attributes.push_back({types[i], secrets[i].data(), secrets[i].size()});
    const Bytes& plaintext = secrets[6];

    CLogger tracer;
    tracer.add_track("C_Test", CKR_OK,
                     "-->" + tracer.get_template(attributes.data(), attributes.size()) +
                         std::string(tracer.get_secret_value(plaintext.data())));
    std::string log = m_log->Text();
    // Looks for the readable characters; the loop below looks for hex digits.
    EXPECT_EQ(log.find(std::string(plaintext.begin(), plaintext.end())), log.npos);
    std::transform(log.begin(), log.end(), log.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    // Also shows that the log holds values as plain hex, without which the searches below would
    // find nothing in any case.
    EXPECT_NE(log.find(test::ToHex(modulus)), log.npos) << "public values stay visible";
    for (const Bytes& secret : secrets)
        EXPECT_EQ(log.find(test::ToHex(secret)), log.npos);
}

} // namespace
