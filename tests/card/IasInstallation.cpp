#include "IasInstallation.h"

#include "CardNames.h"
#include "IasCard.h"

namespace test {

IasInstallation::IasInstallation(const std::string& directory, const std::string& module)
    : m_path("VC_PATH", directory), m_systemPath("VC_SYSTEM_PATH", directory) {
    const std::string section = directory + "/SCU/SCUIasVellumV4/";
    WriteFile(directory + "/p11mux/conf", "");
    WriteFile(directory + "/p11mux/ias/conf", "Name: " + module + "\nType: IAS cards\nState: 1\n");
    NameCards(directory);
    WriteFile(section + "conf", "");
    WriteFile(section + "SupportedSmartCards/conf", "Card: Contacts\n");
    WriteFile(section + "SupportedCardsCL/conf", "Card: Contactless\n");
    WriteFile(section + "SupportedAIDs/conf", "");
    WriteFile(section + "SupportedAIDs/" + IasCard::Applet() + "/conf", "");
}

} // namespace test
