// A program that uses small cards through the PKCS#11 library and this module.
#pragma once

#include "KestrelCard.h"
#include "PcscService.h"
#include "TokenModule/token_module.h"
#include "p11mux/tests/Program.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>

namespace test {

// A function of the module itself, which a LoadedLibrary has: TOK(module, Logout)(slot).
#define TOK(module, name) (module).Find<decltype(TOK_##name)>("TOK_" #name)

// The module learns of cards a moment after the service. Fails the test when none comes.
inline void AwaitNewCard(const LoadedLibrary& module, CK_SLOT_ID slot = 0) {
    bool isNew = false;
    EXPECT_TRUE(Becomes([&] {
        DEVICE_STATUS status = {};
        EXPECT_EQ(TOK(module, GetDeviceStatus)(slot, &status), CKR_OK);
        isNew |= status.LastEvent != 0;
        return isNew && status.bTokenPresent != 0;
    }));
}

// A card with a key "signing" for signatures, a key "other" with the same pair, and a public entry
// "note". SmallToken.h tells how they stand on it.
inline std::shared_ptr<KestrelCard> SmallCard(const std::string& serialNumber = "0102030405060708",
                                              const std::string& pin = "1234") {
    const auto record = [](const char* start, std::string label) {
        Bytes bytes = FromHex(start);
        label.resize(28);
        bytes.insert(bytes.end(), label.begin(), label.end());
        return bytes;
    };
    Bytes objects;
    for (const Bytes& each :
         {record("30030101", "signing"), record("30030101", "other"), record("30000000", "note")})
        objects.insert(objects.end(), each.begin(), each.end());
    objects.resize(512);
    auto card = KestrelCard::Issued();
    card->AddFile("50154404", objects);
    card->AddFile("50154405", {0});
    card->SetSerialNumber(FromHex(serialNumber));
    card->SetChipNumber(FromHex(serialNumber)); // by which processes keep the card's files
    card->SetPin(KestrelCard::kPin, pin, "12345678");
    return card;
}

// Settings for programs that use such cards.
class SmallInstallation {
public:
    SmallInstallation() {
        const std::string applets = m_settings / "SCU/SCUKestrelV2/SupportedAIDs/";
        WriteFile(applets + "conf", "");
        WriteFile(applets + KestrelCard::Applet() + "/conf", "");
        WriteFile(m_settings / "p11mux/conf", "");
        Configure("");
    }
    // More lines for the module's own settings.
    void Configure(const std::string& lines) const {
        WriteFile(m_settings / "p11mux/PKCS11_v2.01_-_PKCS15_Module/conf",
                  "Name: " SMALL_TOKEN_LIBRARY "\nType: card\nState: 1\n" + lines);
    }
    // Also while programs run: none of them finds half a file.
    void Exclude(const std::string& reader) {
        m_excluded += reader + ": 1\n";
        const std::string next = m_settings / "next";
        WriteFile(next, m_excluded);
        std::filesystem::rename(next, m_settings / "ExcludedReaders");
    }
    // A program for the dialogs, which creates a file when it opens a window and stays open.
    std::string AddPrompter() const {
        const std::string prompter = m_settings / "bin/PinPrompter";
        const std::string window = m_settings / "window";
        WriteFile(m_settings / "libconf", "usr: " + m_settings.Path() + "\n");
        WriteFile(prompter, "#!/bin/sh\ntouch " + window + "\nexec sleep 100\n");
        chmod(prompter.c_str(), 0755);
        return window;
    }

private:
    const TempDir m_settings;
    const ScopedEnv m_path{"VC_PATH", m_settings.Path()};
    const ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    std::string m_excluded;
};

class SmallCardTest : public testing::Test {
protected:
    // Not every library can be unloaded, and at the exit the service has gone.
    ~SmallCardTest() override { m_library->C_Finalize(nullptr); }

    SmallInstallation m_installation;
    PcscService m_service;
    std::shared_ptr<KestrelCard> m_card = SmallCard();
    std::unique_ptr<InsertedCard> m_inserted = std::make_unique<InsertedCard>(m_card);
    Library m_library; // not started yet
};

} // namespace test
