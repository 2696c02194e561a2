#include "DialogBridge/Dialogs/StringTable.h"
#include "Prompter.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <codecvt>
#include <filesystem>
#include <locale>
#include <map>

namespace {

using Texts = std::map<std::string, std::string>; // English and translated

// What stands between these two, wherever they are.
std::vector<std::string> AllBetween(const std::string& text, const std::string& begin,
                                    const std::string& end) {
    std::vector<std::string> found;
    for (std::size_t at = text.find(begin); at != std::string::npos; at = text.find(begin, at)) {
        at += begin.size();
        found.push_back(text.substr(at, text.find(end, at) - at));
    }
    return found;
}

std::string Conversions(const std::string& text) {
    std::string found;
    for (std::size_t at = text.find('%'); at != std::string::npos; at = text.find('%', at + 2))
        found += text.substr(at, 2);
    return found;
}

// Those of one context, or of all.
Texts ReadCatalogue(const std::string& file, const std::string& context = {}) {
    std::string text = test::ReadFile(file);
    if (!context.empty())
        text = text.substr(text.find("<name>" + context));
    const auto sources = AllBetween(text, "<source>", "</source>");
    const auto translations = AllBetween(text, "<translation>", "</translation>");
    EXPECT_EQ(sources.size(), translations.size());
    Texts texts;
    for (std::size_t i = 0; i < sources.size() && i < translations.size(); ++i)
        texts[sources[i]] = translations[i];
    return texts;
}

std::u32string Wide(const std::string& text) {
    return std::wstring_convert<std::codecvt_utf8<char32_t>, char32_t>().from_bytes(text);
}

} // namespace

TEST(Translations, AreThoseOfTheUsersLanguage) {
    const Texts german = ReadCatalogue(SOURCES "/translations/de.ts", "QMessageBox");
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
    std::string code;
    for (const auto& file : std::filesystem::directory_iterator(SOURCES)) {
        if (file.path().extension() == ".cpp")
            code += test::ReadFile(file.path());
    }
    const auto ownTexts = AllBetween(code, "tr(\"", "\"");
    EXPECT_FALSE(ownTexts.empty());
    for (const auto& file : std::filesystem::directory_iterator(SOURCES "/translations")) {
        SCOPED_TRACE(file.path());
        const Texts texts = ReadCatalogue(file.path());
        for (const std::string& text : ownTexts)
            EXPECT_EQ(texts.count(text), 1u) << text;
        const Texts libraryTexts = ReadCatalogue(file.path(), "QMessageBox");
        for (const VC::ResourceText& text : VC::kStringTable) {
            const std::wstring english = text.english;
            EXPECT_EQ(libraryTexts.count({english.begin(), english.end()}), 1u) << text.id;
        }
        for (const auto& [english, translated] : texts) {
            EXPECT_EQ(Conversions(english), Conversions(translated)) << english;
            EXPECT_LE(Wide(translated).size(), 255u) << english;
            EXPECT_FALSE(translated.empty()) << english;
        }
    }
}
