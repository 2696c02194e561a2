/*
 * Checks how application templates are parsed and how an update puts them back into the file 2f00
 * of a simulated card. The second test loads the file, edits the templates in place and updates,
 * then compares the content on the card. A second load between the two edits makes the written
 * state the new starting point.
 */
#include "IAS/SRC/CardFiles/ApplicationDirectoryFile.h"

#include "CoreLib/tests/DerText.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/CardTerminal.h"

#include <gtest/gtest.h>

namespace {

using IAS::CApplicationDirectoryFile;
using IAS::CApplicationTemplate;
using test::Hex;
using test::Outcome;
using test::Text;

TEST(ApplicationDirectoryFileTest, ReadsTemplates) {
    // The fields are joined by spaces, which remain where one is absent. Written templates have a
    // fixed order, with unknown objects such as 5f50 at the end. A tag that occurs twice is
    // refused, even if both are empty.
    const struct {
        const char* bytes;
        const char* fields; // or the failure
        const char* written = nullptr;
    } cases[] = {
        {"610c 4f07f0010203040506 500141", "f0010203040506 41   "},
        {"6110 73020400 530151 510150 50014f 4f0122", "22 4f 50 51 73020400",
         "6110 4f0122 50014f 510150 530151 73020400"},
        {"6107 5f500133 4f0122", "22    ", "6107 4f0122 5f500133"},
        {"6106 4f0122 4f0122", VC::ExcFormatDecodingError},
        {"6104 4f00 4f00", VC::ExcFormatDecodingError},
        {"6203 4f0122", VC::ExcFormatDecodingError},
    };
    for (const auto& c : cases) {
        const std::string fields = Outcome([&] {
            const CApplicationTemplate t(Hex(c.bytes));
            EXPECT_EQ(t.encode(), Hex(c.written != nullptr ? c.written : c.bytes));
            return Text(t.aid()) + " " + Text(t.label()) + " " + Text(t.path()) + " " +
                   Text(t.discretionaryDONonBerTlv()) + " " + Text(t.discretionaryDOBerTlv());
        });
        EXPECT_EQ(fields, c.fields);
    }
}

TEST(ApplicationDirectoryFileTest, KeepsWhatIsNotChanged) {
    const std::string first = "6107 5f500133 4f0122";
    const std::string other = "62030102ff";
    const auto card = std::make_shared<test::IasCard>();
    const auto expectFile = [&](const std::string& elements) {
        test::Bytes content = test::FromHex(elements);
        // Brings the expected content to the size of the file, 9 + 5 + 5 + 23 = 42 bytes, so that
        // what lies behind the elements is compared too.
        content.resize(42);
        EXPECT_EQ(test::ToHex(card->File("2f00")), test::ToHex(content));
    };
    card->AddFile("2f00", test::FromHex(first + other + "6103 4f0144" + std::string(46, 'f')));
    test::CardTerminal terminal(card);
    IAS::CCiaCard commands(terminal);
    CApplicationDirectoryFile file(commands, {VC::ByteVector(), VC::ByteVector("2f00")});
    file.load();
    auto& templates = file.applicationTemplates();
    ASSERT_EQ(templates.size(), 2U);
    templates[1].setLabel(Hex("41"));
    templates[1].setDiscretionaryDOBerTlv(Hex("30020400"));
    file.update();
    // The first template wasn't touched and keeps its unusual order, 5f50 before 4f. The second
    // grows from 3 to 10 bytes, and the foreign object 62 moves behind the templates.
    expectFile(first + "610a 4f0144 500141 73020400" + other);

    file.load();
    // The first template in these bytes is good, the second isn't. Neither may replace what was
    // loaded, as the next lines go on with the old templates through the same reference.
    EXPECT_EQ(Outcome([&] { file.load(Hex("61034f0155 6106 4f0122 4f0122")); }),
              VC::ExcFormatDecodingError);
    templates[0].setLabel(Hex("42"));
    templates.pop_back();
    file.update();
    // Once changed, the first template is written in the fixed order, and the removed one is gone
    // from the file.
    expectFile("610a 4f0122 500142 5f500133" + other);
}

} // namespace
