/*
 * Checks how the directory file is decoded into numbered paths and how it is written back after a
 * change. The first test hands bytes straight to load() and compares the listed entries or the
 * failure. The second runs load(), a change of cioFiles() and update() on a simulated card, then
 * compares the card's bytes and loads once more. Entries without a path matter to both: they stay
 * out of the list but not out of the file.
 */
#include "IAS/SRC/CardFiles/ObjectDirectoryFile.h"

#include "CoreLib/tests/DerText.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/CardTerminal.h"

#include <gtest/gtest.h>

namespace {

using IAS::CCiaPath;
using IAS::CObjectDirectoryFile;
using test::FromHex;
using test::Hex;
using test::Outcome;
using test::Text;
using VC::ByteVector;

std::string Entries(const CObjectDirectoryFile& file) {
    std::string text;
    for (const auto& [number, path] : file.cioFiles())
        text += std::to_string(number) + " " + Text(path.efidOrPath()) + " ";
    return text;
}

TEST(ObjectDirectoryFileTest, ReadsEntries) {
    // The number comes from the tag: a8 gives 8, and bf2a, with its second tag byte, gives 0x2a =
    // 42. Bytes 00 and ff between entries are filler. An entry that holds objects instead of a
    // path, like a004a0023000, is passed over, but two paths in one entry are refused.
    const struct {
        const char* bytes;
        const char* entries; // or the failure
    } cases[] = {
        {"a806300404024401 000000", "8 4401 "},
        {"ff a806300404024401 ff00 a004a0023000 a18107 30050403 3f0001 ffff", "8 4401 1 3f0001 "},
        {"bf2a06300404024401", "42 4401 "},
        {"ffffff", ""},
        {"a304a1020500", VC::ExcFormatDecodingError},
        {"300404024401", VC::ExcFormatDecodingError},
        {"a80c300404024401300404024401", VC::ExcFormatDecodingError},
        {"a8063004040244", VC::ExcBERInconsistentDataLength},
    };
    for (const auto& c : cases) {
        CObjectDirectoryFile file;
        // The list starts with one entry, to show that a good load replaces it, even by nothing
        // for ffffff, and that a failed one leaves it alone.
        const std::vector before(1, std::pair(7, CCiaPath()));
        file.cioFiles() = before;
        const std::string failure = Outcome([&] { file.load(Hex(c.bytes)); });
        EXPECT_EQ(failure == "done" ? Entries(file) : failure, c.entries);
        EXPECT_EQ(failure == "done", file.cioFiles() != before);
    }
}

// One entry with an element that only its writer knows, one whose objects are in it, and one with a
// length of another form.
const char kKeys[] = "a009 3007 04024401 130141";
// It has no path, so the list has two items for three entries, and the indices used below don't
// count it.
const char kOwnObjects[] = "a104a0023000";
// The length 6 is written as 81 06, so encoding the entry anew would lose a byte.
const char kCertificates[] = "a48106300404024402";

TEST(ObjectDirectoryFileTest, KeepsWhatIsNotChanged) {
    const std::string keys = Text(Hex(kKeys));
    const std::string rest = std::string(kOwnObjects) + kCertificates;
    const CCiaPath path(ByteVector(), ByteVector("4403"));
    const std::string added = "a806300404024403";
    using Files = std::vector<std::pair<int, CCiaPath>>;
    const struct {
        void (*change)(Files& files, const CCiaPath& path);
        std::string written;
    } cases[] = {
        {[](Files&, const CCiaPath&) {}, keys + rest},
        {[](Files& files, const CCiaPath& p) { files.emplace_back(8, p); }, keys + rest + added},
        {[](Files& files, const CCiaPath& p) { files.emplace(files.begin(), 8, p); },
         added + keys + rest},
        {[](Files& files, const CCiaPath&) { files.erase(files.begin()); }, rest},
        {[](Files& files, const CCiaPath& p) {
             // The new entry replaces kCertificates. kOwnObjects stood before that one and now
             // comes last.
             files[1] = {8, p};
         },
         keys + added + kOwnObjects},
        {[](Files& files, const CCiaPath&) { std::swap(files[0], files[1]); }, rest + keys},
        {[](Files& files, const CCiaPath&) { files.clear(); }, kOwnObjects},
    };
    for (const auto& c : cases) {
        const auto card = std::make_shared<test::IasCard>();
        // 11 bytes of keys, one ff, 15 bytes of the rest and nine ff fill the window of 36. The
        // aaaa and bbbb lie outside it and must survive.
        card->AddFile("2f10", FromHex("aaaa" + keys + "ff" + rest + "ffffffffffffffffff bbbb"));
        test::CardTerminal terminal(card);
        IAS::CCiaCard commands(terminal);
        CCiaPath window(ByteVector(), ByteVector("2f10"));
        window.setIndex(2);
        window.setLength(36);
        CObjectDirectoryFile file(commands, window, nullptr);
        file.load();
        c.change(file.cioFiles(), path);
        file.update();
        test::Bytes content = FromHex("aaaa" + c.written);
        // 2 + 36 = 38, so zeros are expected wherever the entries leave room in the window, and
        // the old ff filler is gone.
        content.resize(38);
        content.insert(content.end(), 2, 0xBB);
        EXPECT_EQ(test::ToHex(card->File("2f10")), test::ToHex(content));
        // After update() the list must already be what a fresh load gives.
        const std::string entries = Entries(file);
        file.load();
        EXPECT_EQ(Entries(file), entries);
    }
}

} // namespace
