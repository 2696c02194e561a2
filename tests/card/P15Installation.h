// The settings and keys of a machine whose programs use the PKCS #15 test card through the PKCS#11
// library. For those that link TestKeyStore.
#pragma once

#include "CardNames.h"
#include "InstalledKeys.h"
#include "KestrelCard.h"
#include "TestSupport.h"

#include <string>

namespace test {

// Only for this process and those that it starts, from the construction to the end of the object.
// The directory is made, and stays. Without keys of its own, in a build that can't sign stores, the
// card can be read, but not be written.
class P15Installation {
public:
    // `module` is the path of the token module.
    P15Installation(const std::string& directory, const std::string& module)
        : m_path("VC_PATH", directory), m_module(module), m_directory(directory) {
        const std::string unit = directory + "/SCU/SCUKestrelV2/";
        WriteFile(directory + "/p11mux/conf", "");
        Configure("");
        NameCards(directory);
        WriteFile(unit + "SupportedSmartCards/conf", "Card: Kestrel\n");
        WriteFile(unit + "SupportedAIDs/conf", "");
        WriteFile(unit + "SupportedAIDs/" + KestrelCard::Applet() + "/conf", "");
        if (CanSignStores())
            m_keys.AddKey("v3_3des_1", FromHex(KestrelCard::kMasterKey));
    }

    // More lines for the module's own settings.
    void Configure(const std::string& lines) const {
        WriteFile(m_directory + "/p11mux/PKCS11_v2.01_-_PKCS15_Module/conf",
                  "Name: " + m_module + "\nType: PKCS#15 cards\nState: 1\n" + lines);
    }

    // Another one whose programs use the card, too. Only root can do that.
    void AddUser(uid_t user) const {
        m_keys.AddUser(user);
        EXPECT_EQ(chmod(m_directory.c_str(), 0755), 0);
    }

private:
    const ScopedEnv m_path;
    const std::string m_module;
    const std::string m_directory;
    InstalledKeys m_keys;
};

} // namespace test
