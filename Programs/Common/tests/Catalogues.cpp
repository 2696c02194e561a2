/*
 * Checks that texts marked for translation in the code have entries in the catalogues.
 * CheckCatalogues gathers them from a program's directory and from Common, joins the two
 * catalogues of the same file name, and compares. Code and catalogues are searched as plain text,
 * so a text has to be a single literal right behind its mark.
 */
#include "Catalogues.h"

#include "TestSupport.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <vector>

namespace test {

namespace {

// What stands between these two, wherever they are.
std::vector<std::string> AllBetween(const std::string& text, const std::string& begin,
                                    const std::string& end) {
    std::vector<std::string> found;
    for (std::size_t at = text.find(begin); at != std::string::npos; at = text.find(begin, at)) {
        at += begin.size();
        // Where the end is missing, this takes all the rest.
        found.push_back(text.substr(at, text.find(end, at) - at));
    }
    return found;
}

// Joins the placeholders in their order: "%1 of %2" gives "%1%2". A translation that swaps them
// therefore counts as different.
std::string Conversions(const std::string& text) {
    std::string found;
    for (std::size_t at = text.find('%'); at != std::string::npos; at = text.find('%', at + 2))
        found += text.substr(at, 2);
    return found;
}

std::vector<std::string> TextsInCode(const std::string& directory) {
    std::vector<std::string> texts;
    // Doesn't go into subdirectories, so the texts of tests there aren't asked for.
    for (const auto& file : std::filesystem::directory_iterator(directory)) {
        const std::string extension = file.path().extension();
        if (extension != ".cpp" && extension != ".h")
            continue;
        for (const char* mark : {"tr(\"", "QT_TR_NOOP(\""}) {
            const auto found = AllBetween(ReadFile(file.path()), mark, "\"");
            texts.insert(texts.end(), found.begin(), found.end());
        }
    }
    return texts;
}

} // namespace

Texts ReadCatalogue(const std::string& file, const std::string& context) {
    std::string text = ReadFile(file);
    // Reads from the name of the context to the end of the file. If the name isn't found, substr
    // throws.
    if (!context.empty())
        text = text.substr(text.find("<name>" + context));
    const auto sources = AllBetween(text, "<source>", "</source>");
    const auto translations = AllBetween(text, "<translation>", "</translation>");
    // An entry marked as unfinished has an attribute in its translation tag, so it isn't found,
    // and the numbers differ.
    EXPECT_EQ(sources.size(), translations.size());
    Texts texts;
    for (std::size_t i = 0; i < sources.size() && i < translations.size(); ++i)
        texts[sources[i]] = translations[i];
    return texts;
}

void CheckCatalogues(const std::string& program) {
    auto texts = TextsInCode(program);
    const auto commonTexts = TextsInCode(program + "/../Common");
    EXPECT_FALSE(texts.empty());
    EXPECT_FALSE(commonTexts.empty());
    texts.insert(texts.end(), commonTexts.begin(), commonTexts.end());
    for (const auto& file : std::filesystem::directory_iterator(program + "/translations")) {
        SCOPED_TRACE(file.path());
        Texts translations = ReadCatalogue(file.path());
        // An English text that is in both keeps the translation from the program's own catalogue.
        translations.merge(
            ReadCatalogue(program + "/../Common/translations/" + file.path().filename().string()));
        for (const std::string& text : texts)
            EXPECT_EQ(translations.count(text), 1u) << text;
        for (const auto& [english, translated] : translations) {
            EXPECT_EQ(Conversions(english), Conversions(translated)) << english;
            EXPECT_FALSE(translated.empty()) << english;
        }
    }
}

} // namespace test
