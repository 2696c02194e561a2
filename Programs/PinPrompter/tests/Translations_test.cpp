#include "Catalogues.h"
#include "DialogBridge/Dialogs/StringTable.h"
#include "Prompter.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <codecvt>
#include <filesystem>
#include <locale>

namespace {

std::u32string Wide(const std::string& text) {
    return std::wstring_convert<std::codecvt_utf8<char32_t>, char32_t>().from_bytes(text);
}

} // namespace

TEST(Translations, AreThoseOfTheUsersLanguage) {
    const test::Texts german = test::ReadCatalogue(SOURCES "/translations/de.ts", "QMessageBox");
    const struct {
        const char* language;
        const char* locale;
        bool isGerman;
    } cases[] = {{"", "de_AT.UTF-8", true},
                 {"xx:de", "en_US.UTF-8", true},
                 {"en:de", "de_DE.UTF-8", false},
                 {"", "C", false}};
    for (const auto& item : cases) {
        SCOPED_TRACE(std::string(item.language) + " " + item.locale);
        const test::ScopedEnv language("LANGUAGE", item.language);
        const test::ScopedEnv locale("LC_ALL", item.locale);
        Prompter prompter({"TRANSLATE"});
        const Connection connection(kControl, prompter.Pid());
        const std::string ready("server_ready", 13);
        connection.Send(std::string("client_ready", 13));
        EXPECT_EQ(connection.Receive(26), ready + ready);
        std::string requests = AsBytes(U"");
        std::string answers = AsBytes(U"");
        for (const auto& [english, translated] : german) {
            requests += AsBytes(Wide(english));
            answers += AsBytes(Wide(item.isGerman ? translated : english));
        }
        requests += AsBytes(U"no such text \u20AC");
        answers += AsBytes(U"no such text \u20AC");
        connection.Send(requests);
        EXPECT_TRUE(connection.Receive(answers.size()) == answers);
        connection.Send(std::string("finished", 9));
        EXPECT_EQ(prompter.Join(), 0);
    }
}

TEST(Translations, AreCompleteAndFitTheirPlaces) {
    test::CheckCatalogues(SOURCES);
    for (const auto& file : std::filesystem::directory_iterator(SOURCES "/translations")) {
        SCOPED_TRACE(file.path());
        const test::Texts texts = test::ReadCatalogue(file.path(), "QMessageBox");
        for (const VC::ResourceText& text : VC::kStringTable) {
            const std::wstring english = text.english;
            EXPECT_EQ(texts.count({english.begin(), english.end()}), 1u) << text.english;
        }
        for (const auto& [english, translated] : texts)
            EXPECT_LE(Wide(translated).size(), 255u) << english;
    }
}
