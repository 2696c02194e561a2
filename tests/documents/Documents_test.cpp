// What the documents about signed files tell to do, done as it stands there.
#include "Platform/VexLoggerFactory.h"
#include "Platform/ini.h"
#include "Platform/mkh.h"
#include "SignedStore.h"
#include "TestLog.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>

namespace {

constexpr char kLogging[] = "Libraries/CoreModules/Platform/logging.md";
constexpr char kKeyStore[] = "Libraries/CoreModules/Platform/keystore.md";
constexpr char kCredentials[] = "Libraries/IAS/SRC/Applet/credentials.md";

// The project's folder, as far as the commands need it, and a machine with an installation.
class Documents : public testing::Test {
protected:
    void SetUp() override {
        // A skip in SetUp also keeps the test's body from running.
        if (!test::TestLog::IsPossible() || !test::CanSignStores())
            GTEST_SKIP() << "the private keys belong to somebody else";
        // The keys that this build trusts are there already.
        std::filesystem::copy(LOGGER_PRIVATE_KEY, m_root / "logging.pem");
        std::filesystem::copy(KEYSTORE_PRIVATE_KEY, m_root / "keystore.pem");
        // The commands name their files relative to the project's folder, and Run starts them in
        // m_root.
        std::filesystem::create_symlink(PROJECT "/Libraries", m_root / "Libraries");
        // A project that enables no language compiles nothing. Configuring it is enough to run the
        // functions that make the key headers, and the empty keys.cpp only gives the target a
        // source.
        test::WriteFile(m_root / "CMakeLists.txt",
                        "cmake_minimum_required(VERSION 3.25)\n"
                        "project(Keys NONE)\n"
                        "include(\"" PROJECT "/cmake/SigningKeys.cmake\")\n"
                        "add_library(Keys OBJECT keys.cpp)\n"
                        "vc_embed_signature_key(Keys logger)\n"
                        "vc_embed_signature_key(Keys keystore)\n");
        test::WriteFile(m_root / "keys.cpp", "");
        test::WriteFile(m_root / "lib/module.so", "");
        test::WriteFile(m_root / "log/other.log", "");
        test::WriteFile(m_root / "etc/p11mux/PKCS11_v2.01_-_PKCS15_Module/conf",
                        "Name: " + m_root / "lib/module.so\n");
        // What a card issuer gives.
        Run("openssl genrsa -out rsa.pem 2048\n"
            "openssl rsa -in rsa.pem -pubout -out rsa-public.pem\n"
            "openssl ecparam -name prime256v1 -genkey -out ec.pem\n"
            "openssl ec -in ec.pem -pubout -out ec-public.pem\n"
            "echo bytes | tee rsa-certificate rsa-holder > ec-certificate\n");
    }

    void Run(const std::string& commands, const std::string& input = {}) const {
        // Without these options bash would return the status of the last command alone, and an
        // earlier failure would go unseen. The umask takes all rights from others, so whatever
        // rights the test finds later were given by the documents' own commands.
        const std::string asRoot = "set -euo pipefail; umask 077; PATH+=:/usr/sbin\n";
        test::WriteFile(m_root / "commands", asRoot + commands);
        // What a command would ask for at the terminal comes from this file, and the line break
        // stands for the Enter key.
        test::WriteFile(m_root / "input", input + "\n");
        const std::string script =
            "cd " + m_root.Path() + " && bash commands < input > output 2>&1";
        EXPECT_EQ(std::system(script.c_str()), 0) << test::ReadFile(m_root / "output") << commands;
    }

    // All indented lines, for this user and the machine of the test.
    void Follow(const std::string& document, const std::string& input = {}) const {
        // Lines that are indented by four spaces are the commands. They run as one script, so a
        // variable that is set in one block holds in the next.
        std::istringstream text(test::ReadFile(std::string(PROJECT "/") + document));
        std::string commands;
        for (std::string line; std::getline(text, line);)
            if (line.compare(0, 4, "    ") == 0)
                commands += line.substr(4) + "\n";
        // Turns the places and names of the documents into those of the test:
        // /etc/VellumClient/LOG/conf becomes etc/LOG/conf below m_root, and alice becomes whoever
        // runs the test.
        for (const auto& [from, to] :
             {std::pair("/etc/VellumClient", m_root / "etc"),
              std::pair("/usr/lib/VellumClient", m_root / "lib"),
              std::pair("/var/log", m_root / "log"), std::pair("alice", std::string("$(id -un)")),
              std::pair("smartcard", std::string("$(id -gn)"))})
            commands = test::Replace(commands, from, to);
        Run(commands, input);
    }

    // Only the last three permission bits: mode 0644 gives S_IROTH, and 0622 gives S_IWOTH.
    mode_t RightsOfOthers(const std::string& file) const {
        struct stat status = {};
        EXPECT_EQ(stat((m_root / file).c_str(), &status), 0) << file;
        return status.st_mode & S_IRWXO;
    }

    // Must stay before the two variables below, which are initialised with its path.
    const test::TempDir m_root;
    const test::ScopedEnv m_path{"VC_PATH", m_root / "etc"};
    const test::ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_root / "etc"};
};

} // namespace

TEST_F(Documents, WorkOneAfterTheOtherAndAgain) {
    // Two different keys, so that the second round can't pass with what the first has left behind.
    const std::string keys[] = {"00112233445566778899aabbccddeeff",
                                "ffeeddccbbaa99887766554433221100"};
    std::string log;
    for (const std::string& key : keys) {
        Follow(kLogging);
        Follow(kKeyStore, key);
        Follow(kCredentials);

        LogConfigurator::SetUserConsent(true, true, true);
        IVexLogger* const logger = CVexLoggerFactory::CreateVexLogger("LOG", "p11mux");
        ASSERT_NE(logger, nullptr);
        logger->vex_log_msg(VEX_LOG_ERROR, "with the key %s", key.c_str());
        CVexLoggerFactory::DestroyVexLogger(logger);
        // The former contents move to before and the new ones to log. In the first round before is
        // empty and the comparison holds by itself; in the second it shows that following the
        // documents again has kept the old lines.
        const std::string before = std::exchange(log, test::ReadFile(m_root / "log/p11mux.log"));
        EXPECT_EQ(log.compare(0, before.size(), before), 0);
        EXPECT_NE(log.find(key), log.npos);
        // Others may add to the log but not read it, whereas the files below can be read by others
        // and not changed.
        EXPECT_EQ(RightsOfOthers("log/p11mux.log"), S_IWOTH);
        for (const char* file : {"etc/LOG/conf", "etc/LOG/p11mux/conf", "lib/keys.conf"})
            EXPECT_EQ(RightsOfOthers(file), S_IROTH) << file;

        // The key must be that of this round, read from the signed store that the commands have
        // just made.
        const crypto::SecretVector found = MKH_find_key(MKH_load_signed("keys.conf"), "v3_3des_1");
        EXPECT_EQ(test::ToHex(found.data(), found.size()), key);
        EXPECT_FALSE(MKH_load_signed("credentials.conf").value("card_p256", "point.1").empty());
    }
    // The header that was made in the test must equal the one of this build. As it is derived from
    // the private key, this shows that following the documents twice has left the existing signing
    // keys as they were.
    const auto header = [](const std::string& keysOfBuild, const std::string& name) {
        return test::ReadFile(keysOfBuild + "/include/" + name + "_signature_key.h");
    };
    const std::string made = m_root / "build/signature-keys";
    // The build keeps its include folder beside the private key, so the key's path leads to the
    // header.
    const auto folder = [](const char* key) {
        return std::filesystem::path(key).parent_path().string();
    };
    EXPECT_EQ(header(made, "logger"), header(folder(LOGGER_PRIVATE_KEY), "logger"));
    EXPECT_EQ(header(made, "keystore"), header(folder(KEYSTORE_PRIVATE_KEY), "keystore"));
}
