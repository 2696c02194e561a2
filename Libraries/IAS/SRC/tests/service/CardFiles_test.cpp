// What a card tells of itself, found from its list of applications on, and changed.
#include "CardInformation.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/CardFiles/ApplicationDirectoryFile.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/CardFiles/ObjectDirectoryFile.h"
#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/CardInformation/CioCertificate.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"
#include "IAS/SRC/CardInformation/CioPrivateKey.h"
#include "IAS/SRC/CardInformation/CioPublicKey.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"
#include "IAS/SRC/CardInformation/DiscretionaryDO.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "PcscService.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <tuple>
#include <vector>

namespace {

using IAS::CCiaPath;
using IAS::CCryptoInfoObjectFile;
using test::IasCard;
using test::InsertedCard;
using test::PcscService;
using test::VectorOf;
using VC::ByteVector;
using Info = test::CardInformation;
using Texts = std::vector<std::string>;

template <typename Kind>
Texts LabelsIn(const CCryptoInfoObjectFile<Kind>& file) {
    Texts labels;
    for (int i = 0; i < file.count(); ++i)
        labels.push_back(file.object(i) != nullptr ? VC::AsString(file.object(i)->label()) : "?");
    return labels;
}

// What stands behind the last record, and whether two lists share a file.
class CardFilesTest : public testing::TestWithParam<std::tuple<std::uint8_t, bool>> {
protected:
    CardFilesTest() : m_card(Card()), m_inserted(m_card) {}

    static std::shared_ptr<IasCard> Card() {
        auto card = IasCard::Issued();
        const auto [filler, hasSharedFile] = GetParam();
        Info{filler, hasSharedFile}.PutOn(*card);
        return card;
    }

    template <typename Kind>
    Texts Labels(const CCiaPath& path) {
        CCryptoInfoObjectFile<Kind> file(m_ias, path, nullptr);
        file.loadTLV();
        return LabelsIn(file);
    }

    // Where the only application has its directory files, by their kinds.
    std::vector<std::pair<int, CCiaPath>> FindFiles() {
        IAS::CApplicationDirectoryFile applications(m_ias, {ByteVector(), ByteVector("2F00")});
        applications.load();
        EXPECT_EQ(applications.applicationTemplates().size(), 1U);
        const IAS::CApplicationTemplate& application = applications.applicationTemplates().front();
        EXPECT_EQ(VC::AsString(application.label()), "Test");
        const IAS::CCioDiscretionaryDO places(application.discretionaryDOBerTlv());
        const CCiaPath folder(places.aid(), ByteVector());

        IAS::CCiaInfoFile info(m_ias, folder + places.ciaInfoPath());
        info.load();
        EXPECT_EQ(VC::AsString(info.label()), "Test card");
        EXPECT_EQ(info.supportedAlgorithms().size(), 23U);
        EXPECT_EQ(info.lastUpdate().generalizedTime(), "20240229120000Z");

        IAS::CObjectDirectoryFile directory(m_ias, folder + places.odfPath());
        directory.load();
        auto files = directory.cioFiles();
        for (auto& file : files)
            file.second = folder + file.second;
        return files;
    }

    // The length and data of each command that changed a file, and its answer.
    Texts Updates() const {
        Texts updates;
        for (const std::string& command : m_inserted.Log()) {
            if (command.substr(2, 2) == "d6")
                updates.push_back(command.substr(8));
        }
        return updates;
    }

    PcscService m_service;
    std::shared_ptr<IasCard> m_card;
    InsertedCard m_inserted;
    IAS::CIasTerminal m_terminal{PcscService::kReader, false};
    IAS::CCiaCard m_ias{m_terminal};
};

INSTANTIATE_TEST_SUITE_P(, CardFilesTest,
                         testing::Values(std::tuple(0x00, false), std::tuple(0xFF, true)));

TEST_P(CardFilesTest, TellWhatTheCardHolds) {
    const IAS::CTransaction transaction(m_terminal);
    const auto files = FindFiles();
    ASSERT_EQ(files.size(), 6U);
    EXPECT_EQ(Labels<IAS::CCioPrivateKey>(files[0].second), (Texts{"RSA key", "EC key"}));
    EXPECT_EQ(Labels<IAS::CCioPublicKey>(files[1].second), (Texts{"RSA key", "EC key"}));
    EXPECT_EQ(Labels<IAS::CCioSecretKey>(files[2].second), Texts{"Administrator key"});
    EXPECT_EQ(Labels<IAS::CCioCertificate>(files[3].second),
              (Texts{"RSA key certificate", "EC key certificate"}));
    EXPECT_EQ(Labels<IAS::CCioDataContainer>(files[4].second),
              (Texts{"Public data", "Private data", "Data in the record"}));
    EXPECT_EQ(Labels<IAS::CCioAuthentication>(files[5].second),
              (Texts{"User PIN", "Unblocking PIN", "Finger", "Administrator"}));
}

TEST_P(CardFilesTest, AreChangedByTheBytesThatDiffer) {
    const auto [filler, hasSharedFile] = GetParam();
    const IAS::CTransaction transaction(m_terminal);
    const CCiaPath path = FindFiles().at(4).second;
    const char* const place = hasSharedFile ? Info::kCertificates : Info::kDataContainers;
    m_ias.verify(IasCard::kPin, ByteVector("31323334"));
    CCryptoInfoObjectFile<IAS::CCioDataContainer> file(m_ias, path, nullptr);
    file.loadTLV();
    m_inserted.ClearLog();

    std::string content = VC::AsString(VectorOf(m_card->File(place)));
    file.update(filler);
    EXPECT_EQ(VC::AsString(VectorOf(m_card->File(place))), content);
    EXPECT_EQ(Updates(), Texts());
    file.object(0)->setLabel(VC::AsByteVector("public Data"));
    file.update(filler);
    content.replace(content.find("Public data"), 11, "public Data");
    EXPECT_EQ(VC::AsString(VectorOf(m_card->File(place))), content);
    EXPECT_EQ(Updates(), Texts{"087075626c69632044 -> 9000"});
}

} // namespace
