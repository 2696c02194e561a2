/*
 * Checks how the general information of a card is read from DER, changed and written back, first
 * in memory and then through a file on a simulated card. One helper builds the whole structure
 * from hex text, so the same text serves as input and as expected result. Loading fills the
 * object, setters change single members, and the conversion to bytes encodes them and reports what
 * cannot be written. The last test covers the entry for the last update, which is read in five
 * forms.
 */
#include "IAS/SRC/CardFiles/CiaInfoFile.h"

#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/CardTerminal.h"
#include "RecordText.h"

#include <gtest/gtest.h>

namespace {

using IAS::CCiaInfoFile;
using IAS::CCiaLastUpdate;
using test::Hex;
using test::Outcome;
using test::Sequence;
using test::Text;
using test::Wrapped;
using VC::ByteVector;

// The conversion to ByteVector does the encoding and throws when a member cannot be written, so
// failures are tested by calling this inside Outcome.
std::string Encoded(const CCiaInfoFile& file) {
    return Text(ByteVector(file));
}

// A GeneralizedTime in DER: tag 18, length 0f, then the 15 characters 20261225120000Z.
const char kTime[] = "180f 323032363132323531323030 3030 5a";

// With every member. `unknown` stands in all structures, too.
std::string Info(const std::string& label, const std::string& unknown = "") {
    const std::string lastUpdate = Text(Hex(kTime));
    // The label is passed as a whole element: 800142 is a label with the byte 42, and an empty
    // string leaves the element out. Sequence and Wrapped work out the enclosing lengths, which
    // change with both arguments.
    return Sequence(
        "020101 0402aabb 0c0143" + label + "03020640" +
        Sequence(Sequence("020101 06022a03 0401aa" + unknown) + Sequence("020102" + unknown)) +
        Wrapped("a1", "800110 860120" + unknown) +
        Wrapped("a2", Sequence("020103 020140 0500 03020780 06022a04 020105" + unknown)) +
        "8301cc 8401dd" + Wrapped("a5", lastUpdate) + "13026465" + "a607 06022a03 0c0161" +
        unknown);
}

TEST(CiaInfoFileTest, ReadsAndWritesAllMembers) {
    CCiaInfoFile read;
    // The bytes 00ffff after the structure must be ignored, as its own length tells where it ends.
    read.load(Hex(Info("800142") + "00ffff"));
    const std::vector<CCiaInfoFile::SecurityEnvironmentInfo> environments = read.seInfo();
    const std::vector<CCiaInfoFile::AlgorithmInfo> algorithms = read.supportedAlgorithms();
    ASSERT_EQ(environments.size(), 2U);
    ASSERT_EQ(algorithms.size(), 1U);
    // The bit string 0640 has 6 unused bits, and 40 sets its second bit from the left. Bit 1 is
    // set, which gives 2.
    EXPECT_EQ(read.cardflags(), 2);
    // The tag carries the index: 80 01 10 becomes {0, 16} and 86 01 20 becomes {6, 32}.
    EXPECT_EQ(read.recordInfo(), (CCiaInfoFile::RecordLengths{{0, 16}, {6, 32}}));
    EXPECT_EQ(read.profileIndication(), (CCiaInfoFile::Profiles{{0, "1 2 3"}, {1, "a"}}));

    CCiaInfoFile file;
    // A new object has version -1 and no flags. It can be encoded, but load refuses that version.
    EXPECT_EQ(Encoded(file), "30060201ff030100");
    file.setVersion(read.version());
    file.setSerialNumber(read.serialNumber());
    file.setManufacturerID(read.manufacturerID());
    file.setLabel(read.label());
    file.setCardflags(read.cardflags());
    std::vector<CCiaInfoFile::SecurityEnvironmentInfo> newEnvironments(2);
    newEnvironments[0].se = *environments[0].se;
    newEnvironments[0].owner = *environments[0].owner;
    newEnvironments[0].aid = *environments[0].aid;
    newEnvironments[1].se = *environments[1].se;
    file.setSeInfo(newEnvironments);
    file.setRecordInfo(read.recordInfo());
    CCiaInfoFile::AlgorithmInfo algorithm;
    algorithm.reference = *algorithms[0].reference;
    algorithm.algorithm = *algorithms[0].algorithm;
    file.setSupportedAlgorithms({algorithm});
    // The setter takes an algorithm that lacks mandatory members, and the gap shows only when the
    // file is encoded.
    EXPECT_EQ(Outcome([&] { Encoded(file); }), VC::ExcBEREmptyOctet);
    algorithm.parameters = *algorithms[0].parameters;
    algorithm.supportedOperations = *algorithms[0].supportedOperations;
    algorithm.objId = *algorithms[0].objId;
    algorithm.algRef = *algorithms[0].algRef;
    file.setSupportedAlgorithms({algorithm});
    file.setIssuerId(read.issuerId());
    file.setHolderId(read.holderId());
    file.setLastUpdate(read.lastUpdate());
    file.setPreferredLanguage(read.preferredLanguage());
    file.setProfileIndication(read.profileIndication());
    EXPECT_EQ(Encoded(file), Info("800142"));

    // Index 6 was written above, but 7 is refused, again not by the setter but while encoding.
    file.setRecordInfo({{7, 1}});
    EXPECT_EQ(Outcome([&] { Encoded(file); }), VC::ExcIllegalParameter);
    // The bad record lengths must go first, or they could cause the next failure instead of the
    // profile of kind 2.
    file.setRecordInfo({});
    file.setProfileIndication({{2, "a"}});
    EXPECT_EQ(Outcome([&] { Encoded(file); }), VC::ExcIllegalParameter);
}

TEST(CiaInfoFileTest, ChangesNothingButTheLabel) {
    const auto card = std::make_shared<test::IasCard>();
    // Pads the content with zeros to the 200 bytes of the file, so a comparison also covers what
    // stands behind the information.
    const auto content = [](const std::string& info) {
        test::Bytes bytes = test::FromHex(info);
        bytes.resize(200);
        return bytes;
    };
    const std::string unknown = "df7f0155";
    card->AddFile("2f10", content(Info("800142", unknown)));
    test::CardTerminal terminal(card);
    IAS::CCiaCard commands(terminal);
    CCiaInfoFile file(commands, {ByteVector(), ByteVector("2f10")}, nullptr);
    file.load();
    file.setLabel(Hex("4344"));
    file.update();
    // The label grew by one byte, so all that follows it has moved and the outer length has
    // changed, while the unknown elements are still in their places.
    EXPECT_EQ(card->File("2f10"), content(Info("80024344", unknown)));

    std::vector<CCiaInfoFile::SecurityEnvironmentInfo> environments = file.seInfo();
    // This is the value already there. The list is set anew without a change, and the unknown
    // elements in its entries must survive that.
    environments[0].se = 1;
    file.setSeInfo(environments);
    file.setLabel(ByteVector());
    file.update();
    // Without the label the information is four bytes shorter, and the bytes left over at its old
    // end must be zero again.
    EXPECT_EQ(card->File("2f10"), content(Info("", unknown)));
}

TEST(CiaInfoFileTest, RefusesWhatItCannotRead) {
    // Versions 0 and 1 can be read, but 2 and -1 cannot. The other failures come from missing
    // flags, a constructed label, a profile of an unknown kind and a last update in none of the
    // known forms.
    const struct {
        const char* members;
        const char* result;
    } cases[] = {
        {"020100 03020640", "done"},
        {"020102 03020640", VC::ExcFormatNotSupported},
        {"0201ff 03020640", VC::ExcFormatNotSupported},
        {"020100", VC::ExcBERMandatoryDataMissing},
        {"020100 a003040142 03020640", VC::ExcFormatDecodingError},
        {"020100 03020640 a603 020101", VC::ExcFormatDecodingError},
        {"020100 03020640 a603 800101", VC::ExcFormatDecodingError},
        {"020100 03020640 a503 020101", VC::ExcIllegalParameter},
    };
    for (const auto& c : cases) {
        CCiaInfoFile file;
        file.load(Hex(Info("800142")));
        const std::string info = Sequence(c.members);
        const std::string result = Outcome([&] { file.load(Hex(info)); });
        EXPECT_EQ(result, c.result);
        // A refused load must leave the members of the earlier one untouched, and a successful one
        // must leave nothing of them.
        EXPECT_EQ(Encoded(file), result == "done" ? info : Info("800142"));
    }
}

TEST(CiaInfoFileTest, TellsWhenItWasUpdated) {
    const struct {
        const char* der;
        int type;
    } cases[] = {{kTime, 1}, {"300404024401", 2}, {"130161", 3}, {"160161", 4}, {"a3020500", 5}};
    for (const auto& c : cases) {
        const CCiaLastUpdate update(Hex(c.der));
        EXPECT_EQ(update.type(), c.type);
        EXPECT_EQ(update.encode(), Hex(c.der));
        // The getters for the time and the path fail unless the entry has just that form.
        EXPECT_EQ(Outcome([&] { return update.generalizedTime(); }),
                  c.type == 1 ? "20261225120000Z" : VC::ExcFail);
        EXPECT_EQ(Outcome([&] { return Text(update.path().efidOrPath()); }),
                  c.type == 2 ? "4401" : VC::ExcFail);
    }
    CCiaLastUpdate update;
    update.setPath({ByteVector(), ByteVector("4401")});
    EXPECT_EQ(Outcome([&] { update.setGeneralizedTime("20261225"); }), VC::ExcIllegalParameter);
    // The refused time, a date without hours, has not replaced the path.
    EXPECT_EQ(Text(update.encode()), "300404024401");
    update.setGeneralizedTime("20261225120000Z");
    EXPECT_EQ(update.encode(), Hex(kTime));
    EXPECT_EQ(update.type(), CCiaLastUpdate::GeneralizedTime);
}

} // namespace
