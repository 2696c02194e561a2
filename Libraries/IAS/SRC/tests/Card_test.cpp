/*
 * Tests CCard against a terminal that gives prepared answers and notes the commands as text. A
 * test fills the answers, calls the card and compares the commands with Sent(), which also empties
 * the list for the next case. The text has the header, then the data or their length in brackets,
 * then the expected length of the answer, where 0 means none. The first tests use plain commands,
 * then come reading and writing of files, and the last ones put a TestChannel in between, whose
 * protection shows as a byte EE.
 */
#include "IAS/SRC/Commands/Card.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/SentOnce.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/TestChannel.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

using IAS::CCard;
using IAS::CCardCommand;
using test::FailureOf;
using test::Hex;
using test::ScriptedTerminal;
using test::StatusOf;
using test::TestChannel;
using VC::ByteVector;
using Texts = ScriptedTerminal::Texts;

using Byte = unsigned char;
using Fid = unsigned short;

// The text for n bytes, so twice as many characters: Bytes(256) has 512.
std::string Bytes(int n, const char* byte = "11") {
    std::string text;
    while (n-- > 0)
        text += byte;
    return text;
}

class CardTest : public testing::Test {
protected:
    // Declared before the card, which is built with it.
    ScriptedTerminal terminal;
    CCard card{terminal};
};

TEST_F(CardTest, BuildsCommands) {
    const ByteVector data("AABB");
    const struct {
        std::function<void()> call;
        const char* sent;
    } cases[] = {
        {[&] { card.createFile(1, 2, data); }, "00E00102 AABB 0"},
        {[&] { card.deleteFile(1, 2); }, "00E40102 0"},
        {[&] { card.activateFile(1, 2); }, "00440102 0"},
        {[&] { card.deactivateFile(1, 2); }, "00040102 0"},
        {[&] { card.terminateDF(1, 2); }, "00E60102 0"},
        {[&] { card.terminateEF(1, 2); }, "00E80102 0"},
        {[&] { card.manageSecurityEnvironment(1, 2, data); }, "00220102 AABB 0"},
        {[&] { card.verify(2, data); }, "00200002 AABB 0"},
        {[&] { card.verify(1, 2, data, true); }, "00210102 AABB 0"},
        {[&] { card.externalAuthenticate(1, 2, data); }, "00820102 AABB 0"},
        {[&] { card.performSecurityOperation(1, 2, data); }, "002A0102 AABB 0"},
        {[&] { card.performSecurityOperation(1, 2, data, 0); }, "002A0102 AABB 256"},
        {[&] { card.changeReferenceData(1, 2, data, false); }, "00240102 AABB 0"},
        {[&] { card.changeReferenceData(1, 2, data, true); }, "00250102 AABB 0"},
        {[&] { card.resetRetryCounter(1, 2, data, true); }, "002D0102 AABB 0"},
        {[&] { card.putData(1, 2, data, false); }, "00DA0102 AABB 0"},
        {[&] { card.putData(true, 1, 2, data); }, "00DB0102 AABB 0"},
        {[&] { card.getStatus(1, 2, data, false); }, "80F20102 AABB 256"},
        {[&] { card.select(1, 2, data); }, "00A40102 AABB 256"},
        {[&] { card.getData(1, 2, data, true); }, "00CB0102 AABB 256"},
        {[&] { card.getData(false, 1, 2, data); }, "00CA0102 AABB 256"},
        {[&] { card.getData(1, 2, 5, false); }, "00CA0102 5"},
        {[&] { card.getData(true, 1, 2, 5); }, "00CB0102 5"},
        {[&] { card.generateAsymmetricKeyPair(1, 2, data, true); }, "00470102 AABB 256"},
        {[&] { card.getChallenge(1, 8); }, "00840100 8"},
        {[&] { card.getChallenge(1, 2, 8); }, "00840102 8"},
        {[&] { card.internalAuthenticate(1, 2, data, 9); }, "00880102 AABB 9"},
        {[&] { card.mutualAuthenticate(1, 2, data, 9); }, "00820102 AABB 9"},
        {[&] { card.generalAuthenticate(1, 2, data, 9, false); }, "00860102 AABB 9"},
        {[&] { card.generalAuthenticate(1, 2, data, 9, true); }, "00870102 AABB 9"},
        {[&] { card.manageChannel(0x80, 1); }, "00708001 0"},
        {[&] { card.manageChannel(0, 0); }, "00700000 1"},
    };
    for (const auto& c : cases) {
        c.call();
        // Sent() must be empty again after each case, or the commands of earlier rows would show
        // up here.
        EXPECT_EQ(terminal.Sent(), Texts{c.sent});
    }
    terminal.answers = {"029000"};
    // With both arguments 0 the card is asked for one byte, which is the number of the channel it
    // opened.
    EXPECT_EQ(Hex(card.manageChannel(0, 0)), "02");
}

TEST_F(CardTest, MarksTheClass) {
    card.setLogicalChannel(2);
    card.setProprietaryClass(true);
    terminal.answers = {"6102", "AABB9000"};
    EXPECT_EQ(Hex(card.getData(1, 2, 0, false)), "AABB");
    // Class 82 is the proprietary bit 80 with channel 2. The command that fetches the rest keeps
    // the channel but drops the proprietary bit.
    EXPECT_EQ(terminal.Sent(), (Texts{"82CA0102 256", "02C00000 2"}));
    EXPECT_EQ(FailureOf([&] { card.setLogicalChannel(4); }), VC::ExcIllegalParameter);

    // A copy shares the terminal but starts with channel 0 and without the proprietary bit. An
    // assignment keeps the channel that the target had, so the second command below goes out with
    // class 01.
    CCard copy(card);
    copy.getChallenge(0, 8);
    copy.setLogicalChannel(1);
    copy = card;
    copy.getChallenge(0, 8);
    EXPECT_EQ(terminal.Sent(), (Texts{"00840000 8", "01840000 8"}));
    // A card that was made without a terminal refuses to send.
    EXPECT_EQ(FailureOf([] { CCard().getChallenge(0, 8); }), VC::ExcFail);
}

TEST_F(CardTest, ChainsLongData) {
    const ByteVector data(0x11, 600);
    terminal.answers = {"9000", "6105", "AA9000"};
    EXPECT_EQ(Hex(card.performSecurityOperation(1, 2, data, 7)), "AA");
    // 600 = 255 + 255 + 90. Bit 10 of the class marks the parts before the last, and just the last
    // one asks for an answer. The 6105 for the second part isn't fetched, so no other command gets
    // into the chain.
    EXPECT_EQ(terminal.Sent(), (Texts{"102A0102 (255) 0", "102A0102 (255) 0", "002A0102 (90) 7"}));

    terminal.answers = {"9000", "6883"};
    EXPECT_EQ(StatusOf([&] { card.putData(1, 2, data, false); }), 0x6883);
    // The refused second part ends the chain, and the third is never sent.
    EXPECT_EQ(terminal.Sent().size(), 2U);

    // Who chains commands himself marks them.
    card.sendReceive(CCardCommand(0x10, 0x86, 0, 0, ByteVector("7C00")));
    // Bit 10 from the caller stays as it is, and this single command isn't taken apart.
    EXPECT_EQ(terminal.Sent(), Texts{"10860000 7C00 256"});
}

TEST_F(CardTest, CollectsAnnouncedAnswers) {
    // 61xx announces xx bytes, where 00 stands for 256, and the card fetches them until another
    // status comes. The announced 240 bytes of 61F0 are cut to the 231 that the reader takes. A
    // fetch that brings no data is an error, whatever its status, since the loop might otherwise
    // go on for ever.
    const struct {
        std::deque<std::string> answers;
        const char* otherwise;
        int maxReceiveSize;
        std::string result; // or the failure
        Texts sent;
    } cases[] = {
        {{"AA6102", "BB6100", "CC9000"}, "", 256, "AABBCC", {"00C00000 2", "00C00000 256"}},
        {{"61F0", "BB9000"}, "", 231, "BB", {"00C00000 231"}},
        {{"6110", "6F00"}, "", 256, "IsoException", {"00C00000 16"}},
        {{"6110", "9000"}, "", 256, VC::ExcFormatDecodingError, {"00C00000 16"}},
        {{}, "6110", 256, VC::ExcFormatDecodingError, {"00C00000 16"}},
    };
    for (const auto& c : cases) {
        terminal.answers = c.answers;
        terminal.otherwise = c.otherwise;
        terminal.setMaxReceiveSize(c.maxReceiveSize);
        std::string result;
        const std::string failure =
            FailureOf([&] { result = Hex(card.sendReceive(CCardCommand(0, 0xCA, 0, 0)).data); });
        // One of the two is empty: the result if the call failed, the failure if it didn't.
        EXPECT_EQ(result + failure, c.result);
        const Texts sent = terminal.Sent();
        // The first command is the one that all rows share, so just the fetches are compared.
        EXPECT_EQ(Texts(sent.begin() + 1, sent.end()), c.sent);
    }
    terminal.otherwise = Bytes(256) + "6100";
    terminal.setMaxReceiveSize(256);
    EXPECT_EQ(FailureOf([&] { card.getChallenge(0, 8); }), VC::ExcFormatDecodingError);
    // The card always has more. The first answer and 256 fetched ones make 257 * 256 = 65792
    // bytes, the first sum above 65536, and there it gives up.
    EXPECT_EQ(terminal.Sent().size(), 257U);
}

TEST_F(CardTest, ReadsFiles) {
    // Plain reads go on until the length is reached, and end early at a short answer or at 6B00
    // after a first part. Bytes beyond what was asked are cut off. A short identifier goes into P1
    // with bit 80, so 5 becomes 85. Places from 0x8000 on, a file identifier, or an offset above
    // 255 with a short identifier need the odd instruction B1, which carries the offset in an
    // object 54.
    const struct {
        std::function<ByteVector()> read;
        std::deque<std::string> answers;
        std::string content;
        Texts sent;
    } cases[] = {
        {[&] { return card.readBinary(0, 300); },
         {Bytes(256) + "9000", Bytes(44) + "9000"},
         Bytes(300),
         {"00B00000 256", "00B00100 44"}},
        {[&] { return card.readBinary(0, 300); }, {"AABB9000"}, "AABB", {"00B00000 256"}},
        {[&] { return card.readBinary(Byte{5}, 10, 1); }, {"AABB9000"}, "AA", {"00B0850A 1"}},
        {[&] { return card.readBinary(0, 300); },
         {Bytes(256) + "9000", "6B00"},
         Bytes(256),
         {"00B00000 256", "00B00100 44"}},
        // The odd instruction, from cards that answer with the bytes alone.
        {[&] { return card.readBinary(Fid{0x1234}, 0, 2); },
         {"AABB9000"},
         "AABB",
         {"00B11234 54020000 2"}},
        {[&] { return card.readBinary(Byte{5}, 300, 2); },
         {"AABB9000"},
         "AABB",
         {"00B10005 5402012C 2"}},
        {[&] { return card.readBinary(0x8000, 258); },
         {Bytes(256) + "9000", "53009000"},
         Bytes(256) + "5300",
         {"00B10000 54028000 256", "00B10000 54028100 2"}},
        // The same, in an object.
        {[&] { return card.readBinary(0x8000, 5); },
         {"5303AABBCC9000", "5302DDEE9000"},
         "AABBCCDDEE",
         {"00B10000 54028000 5", "00B10000 54028003 4"}},
        {[&] { return card.readBinary(0x8000, 9); },
         {"5303AABBCC9000"},
         "AABBCC",
         {"00B10000 54028000 9"}},
        {[&] { return card.readBinary(0x8000, 130); },
         {"537F" + Bytes(127) + "9000", "5303AABBCC9000"},
         Bytes(127) + "AABBCC",
         {"00B10000 54028000 129", "00B10000 5402807F 5"}},
        {[&] { return card.readBinary(Fid{0x1234}, 0, 1); },
         {"53009000", "5301AA9000"},
         "AA",
         {"00B11234 54020000 2", "00B11234 54020000 3"}},
        // As long as it would be with a header of 4 bytes.
        {[&] { return card.readBinary(0x8000, 253); },
         {"5381F9" + Bytes(249) + "9000", "5304AABBCCDD9000"},
         Bytes(249) + "AABBCCDD",
         {"00B10000 54028000 253", "00B10000 540280F9 6"}},
    };
    // In answers wrapped in an object 53 the header takes part of the length. Of 5 bytes the first
    // answer brings 3, so the next command asks for the missing 2 and 2 more for the header, which
    // is 4. For 130 bytes the first command asks for 129, a header of 2 and 127 bytes of content,
    // and the next for 3 + 2 = 5.
    for (const auto& c : cases) {
        terminal.answers = c.answers;
        EXPECT_EQ(Hex(c.read()), c.content);
        EXPECT_EQ(terminal.Sent(), c.sent);
    }
}

TEST_F(CardTest, EndOfFileInAChannelMayBeForged) {
    test::TestChannel forgeable;
    card.setSecureMessageHandler(&forgeable);
    card.smon();
    terminal.answers = {"EE" + Bytes(255) + "9000", "6B00"};
    // Without a channel 6B00 after a first part is the end of the file. Here the status came
    // without protection, so somebody else might have cut the file, and it is reported as an
    // error.
    EXPECT_EQ(StatusOf([&] { card.readBinary(0, 300); }), 0x6B00);
}

TEST_F(CardTest, ReadsAsMuchAsTheReaderTakes) {
    terminal.setMaxReceiveSize(231);
    terminal.answers = {Bytes(231) + "9000", Bytes(69) + "9000"};
    EXPECT_EQ(card.readBinary(0, 300).size(), 300);
    // The second command starts at E7 = 231, where the first answer ended, and asks for the
    // remaining 69.
    EXPECT_EQ(terminal.Sent(), (Texts{"00B00000 231", "00B000E7 69"}));
}

// By long commands: one for a file, and for objects in it not what follows them.
class LongReadTest : public CardTest {
protected:
    // Lets the terminal take commands that ask for more than 256 bytes, on which the expected
    // lengths of these tests rest.
    LongReadTest() { terminal.setExtendedLengthSupport(true); }

    // The commands without what they have in common.
    Texts Sent() {
        Texts commands = terminal.Sent();
        for (std::string& command : commands)
            command.erase(0, std::string("00B0").size());
        return commands;
    }
};

TEST_F(LongReadTest, BringsAFileAtOnceIfTheCardCan) {
    // A short answer isn't the end of the file yet: after 2000 bytes a second command goes on at
    // 07D0. If the card refuses the exact length with 6C00 or 6700, or answers 6282 without data,
    // the read is repeated with 65536. In the row with 6282 just 2900 bytes come, so one more
    // command at 0B54 = 2900 asks for the missing 100 until 6B00 ends it.
    const struct {
        std::deque<std::string> answers;
        Texts commands;
    } cases[] = {
        {{Bytes(3000) + "9000"}, {"0000 3000"}},
        // The card sends less at a time, or has less than it says.
        {{Bytes(2000) + "9000", Bytes(1000) + "9000"}, {"0000 3000", "07D0 1000"}},
        {{"6282", Bytes(2900) + "9000", "6B00"}, {"0000 3000", "0000 65536", "0B54 100"}},
        {{"6C00", Bytes(3000) + "9000"}, {"0000 3000", "0000 65536"}},
        {{"6700", Bytes(3000) + "9000"}, {"0000 3000", "0000 65536"}},
    };
    for (const auto& c : cases) {
        terminal.answers = c.answers;
        EXPECT_GE(card.readBinary(0, 3000).size(), 2900);
        EXPECT_EQ(Sent(), c.commands);
    }
}

TEST_F(LongReadTest, LeavesOutWhatFollowsTheObjects) {
    // 4 bytes of header and 0x400 = 1024 of content, so 1028 in all.
    const std::string object = "30820400" + Bytes(1024);
    // A first part is read to see how long the objects are: the usual length, or without one 256
    // of 1000 and 1000 of 4000 bytes. If the object goes on, the second command asks for exactly
    // the rest and one byte more, here 1028 - 64 + 1 = 965. Where no object can be made out, it
    // asks for the whole rest, 4000 - 64 = 3936.
    const struct {
        int length;
        int usualLength;
        std::deque<std::string> answers;
        Texts commands;
        int size;
    } cases[] = {
        {1000, 0, {"300301020300" + Bytes(250, "00") + "9000"}, {"0000 256"}, 5},
        {4000, 0, {"300301020300" + Bytes(994, "00") + "9000"}, {"0000 1000"}, 5},
        {4000, 64, {"300301020300" + Bytes(58, "00") + "9000"}, {"0000 64"}, 5},
        // What the object lacks, and a byte that may end them all.
        {4000,
         64,
         {object.substr(0, 128) + "9000", object.substr(128) + "009000"},
         {"0000 64", "0040 965"},
         1028},
        // It ends where the part ends, and so does the file, though it says otherwise.
        {1000, 64, {"303E" + Bytes(62) + "9000", "6B00"}, {"0000 64", "0040 256"}, 64},
        // No object, as in a file that is filled with bytes FF.
        {4000,
         64,
         {"30030102" + Bytes(60, "FF") + "9000", Bytes(3936, "FF") + "9000"},
         {"0000 64", "0040 3936"},
         4000},
    };
    for (const auto& c : cases) {
        terminal.answers = c.answers;
        EXPECT_EQ(card.readTLV(c.length, c.usualLength).size(), c.size);
        EXPECT_EQ(Sent(), c.commands);
    }
}

TEST_F(CardTest, RefusesOddAnswers) {
    const auto read = [&] { card.readBinary(0x8000, 5); };
    // The first answer comes in an object 53, so the second must too, and DD can't begin one.
    terminal.answers = {"5303AABBCC9000", "DDEEFF009000"};
    EXPECT_EQ(FailureOf(read), VC::ExcFormatDecodingError);
    // Objects without a byte end the file, however long they are.
    card.setReadBufferSize(2);
    terminal.otherwise = "5381009000";
    read();
    // 538100 is an empty object in a longer form. Empty answers must end the reading soon and not
    // lead to endless attempts.
    EXPECT_LE(terminal.Sent().size(), 4U);
}

TEST_F(CardTest, ReadsObjectsUpToTheirEnd) {
    // 260 bytes, 4 more than one short answer holds, so the object is cut by the first command.
    const std::string object = "04820100" + Bytes(256);
    // Objects are collected until a byte 00 stands where a tag should be. Bytes FF between them
    // are kept, and what follows the 00 is dropped. An object that is cut off by the end of the
    // file is returned as far as it goes, and one that is longer than the given maximum is cut
    // there, as 3010 is after 5 bytes.
    const struct {
        int maxLength;
        std::deque<std::string> answers;
        std::string content; // or the failure
        size_t commands;
    } cases[] = {
        {500, {"300301020300009000"}, "3003010203", 1},
        {500, {"0000000000009000"}, "", 1},
        {500, {"FFFF300101FFA00102FF00039000"}, "FFFF300101FFA00102FF", 1},
        {500, {"9000"}, "", 1},
        {500, {object.substr(0, 512) + "9000", "11111111800105009000"}, object + "800105", 2},
        {500, {"30039000", "0102039000", "009000"}, "3003010203", 3},
        {500, {"3003019000", "9000"}, "300301", 2},
        {500, {"0481FD" + Bytes(253) + "9000", "6B00"}, "0481FD" + Bytes(253), 2},
        {5, {"3010010203049000"}, "3010010203", 1},
        {0, {}, VC::ExcIllegalParameter, 0},
    };
    for (const auto& c : cases) {
        terminal.answers = c.answers;
        std::string content;
        const std::string failure = FailureOf([&] { content = Hex(card.readTLV(c.maxLength)); });
        EXPECT_EQ(content + failure, c.content);
        EXPECT_EQ(terminal.Sent().size(), c.commands);
    }
    terminal.otherwise = "0483FFFFFF" + Bytes(251) + "9000";
    EXPECT_EQ(FailureOf([&] { card.readTLV(0xFFFF); }), VC::ExcFail);
    // The object claims 0xFFFFFF bytes, and each answer brings 256. After 128 commands the offset
    // is 0x8000, and there it fails instead of going on.
    EXPECT_EQ(terminal.Sent().size(), 128U);
}

TEST_F(CardTest, WritesFiles) {
    const ByteVector data("AABB");
    // With the odd instruction the offset and the header use up room. At 0x8000 the first part has
    // 4 bytes of offset object, 3 of header and 248 of data, which makes 255; the remaining 52
    // bytes need 6 more, so 58. For erasing, -1 means up to the end of the file, so no end is
    // sent. With a file identifier both places move into objects 54, and a start of 0 is left out
    // unless an end follows.
    const struct {
        std::function<void()> write;
        Texts sent;
    } cases[] = {
        {[&] { card.updateBinary(0x100, ByteVector(0x11, 300)); },
         {"00D60100 (255) 0", "00D601FF (45) 0"}},
        {[&] { card.updateBinary(0x8000, ByteVector(0x11, 300)); },
         {"00D70000 (255) 0", "00D70000 (58) 0"}},
        {[&] { card.updateBinary(Fid{0x2F01}, 5, data); }, {"00D72F01 540200055202AABB 0"}},
        {[&] { card.updateBinary(Byte{30}, 5, data); }, {"00D69E05 AABB 0"}},
        {[&] { card.eraseBinary(0, -1); }, {"000E0000 0"}},
        {[&] { card.eraseBinary(3, 9); }, {"000E0003 54020009 0"}},
        {[&] { card.eraseBinary(Byte{30}, 3, -1); }, {"000E9E03 0"}},
        {[&] { card.eraseBinary(Fid{0x2F01}, 0, -1); }, {"000F2F01 0"}},
        {[&] { card.eraseBinary(Fid{0x2F01}, 3, -1); }, {"000F2F01 54020003 0"}},
        {[&] { card.eraseBinary(Fid{0x2F01}, 0, 9); }, {"000F2F01 5402000054020009 0"}},
    };
    for (const auto& c : cases) {
        c.write();
        EXPECT_EQ(terminal.Sent(), c.sent);
    }
    terminal.setMaxSendSize(231);
    card.updateBinary(0, ByteVector(0x11, 300));
    card.updateBinary(0x8000, ByteVector(0x11, 300));
    // The same sum with 231: 4 + 3 + 224 in the first part at 0x8000, then 76 + 6 = 82.
    EXPECT_EQ(terminal.Sent(), (Texts{"00D60000 (231) 0", "00D600E7 (69) 0", "00D70000 (231) 0",
                                      "00D70000 (82) 0"}));
}

TEST_F(CardTest, RefusesPlacesThatNoFileHas) {
    const ByteVector data("AA");
    // Short identifiers go from 1 to 30, and the file identifier 31 is refused as well, since with
    // the odd instruction a value this small stands for a short one. Offsets must fit into 16
    // bits, and one that doesn't gives another failure than a senseless argument.
    const struct {
        std::function<void()> call;
        const char* failure;
    } cases[] = {
        {[&] { card.readBinary(-1, 1); }, VC::ExcIllegalParameter},
        {[&] { card.readBinary(0, 0); }, VC::ExcIllegalParameter},
        {[&] { card.readBinary(0x10000, 1); }, VC::ExcFail},
        {[&] { card.readBinary(Fid{31}, 0, 1); }, VC::ExcIllegalParameter},
        {[&] { card.readBinary(Byte{31}, 0, 1); }, VC::ExcIllegalParameter},
        {[&] { card.readBinary(Byte{0}, 0, 1); }, VC::ExcIllegalParameter},
        {[&] { card.updateBinary(0, ByteVector()); }, VC::ExcIllegalParameter},
        {[&] { card.updateBinary(0x10000, data); }, VC::ExcFail},
        {[&] { card.eraseBinary(0, -2); }, VC::ExcIllegalParameter},
        {[&] { card.eraseBinary(0, 0x10000); }, VC::ExcFail},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FailureOf(c.call), c.failure);
    // Refused before anything goes to the card.
    EXPECT_EQ(terminal.Sent(), Texts{});
}

class ProtectedCardTest : public CardTest {
protected:
    ProtectedCardTest() {
        // The handler has to be set first, because smon() is refused without one.
        card.setSecureMessageHandler(&channel);
        card.smon();
    }

    TestChannel channel;
};

TEST_F(ProtectedCardTest, ProtectsCommands) {
    using Flag = TestChannel::Flag;
    // Protected commands get 08 in the class, or 0C if the header is covered too; with channel 1
    // that makes 0D. A proprietary class 80 becomes 84, or 8C with the flag for it. A selection by
    // name, P1 = 4, may stay plain, but not one with P1 = 2. If the answer is protected, it gets
    // longer, so 256 is asked for instead of 7.
    const struct {
        int flags;
        CCardCommand command;
        const char* sent;
    } cases[] = {
        {Flag::CommandMac | Flag::HeaderInMac, {0x01, 0xCA, 1, 2}, "0DCA0102 EE 7"},
        {Flag::CommandMac, {0x01, 0xCA, 1, 2}, "09CA0102 EE 7"},
        {Flag::CommandMac | Flag::HeaderInMac, {0x80, 0xCA, 1, 2}, "84CA0102 EE 7"},
        {Flag::CommandMac | Flag::HeaderInMac | Flag::InterindustryClass,
         {0x80, 0xCA, 1, 2},
         "8CCA0102 EE 7"},
        {Flag::HeaderInMac, {0x00, 0xCA, 1, 2}, "00CA0102 7"},
        {Flag::CommandMac | Flag::PlainSelectByName, {0x00, 0xA4, 4, 0}, "00A40400 7"},
        {Flag::CommandMac | Flag::PlainSelectByName, {0x00, 0xA4, 2, 0}, "08A40200 EE 7"},
        {Flag::CommandMac | Flag::ResponseMac, {0x00, 0xCA, 1, 2}, "08CA0102 EE 256"},
    };
    for (const auto& c : cases) {
        channel.setFlags(c.flags);
        card.sendReceive(c.command, 7);
        EXPECT_EQ(terminal.Sent(), Texts{c.sent});
    }
}

TEST_F(ProtectedCardTest, ProtectsChainsAsAWholeOrPartByPart) {
    const ByteVector data(0x11, 300);
    terminal.answers = {"9000", "EEAA9000"};
    EXPECT_EQ(Hex(card.performSecurityOperation(1, 2, data, 0)), "AA");
    // Protected as a whole: 300 bytes and the EE are 301, sent as 255 and 46. The answer is
    // expected and checked just once, at the end.
    EXPECT_EQ(terminal.Sent(), (Texts{"1C2A0102 (255) 0", "0C2A0102 (46) 256"}));

    // Here the channel has to see the answers to all parts.
    channel.setFlags(channel.flags() | TestChannel::ProtectParts);
    channel.decoded = 0;
    terminal.answers = {"6100", "EE9000", "EEAA9000"};
    EXPECT_EQ(Hex(card.performSecurityOperation(1, 2, data, 0)), "AA");
    // Protected part by part: the EE takes a byte of each, so 254 bytes go first and 46 + 1 = 47
    // follow. Each part has an answer of its own, which is fetched and checked before the next
    // part.
    EXPECT_EQ(terminal.Sent(), (Texts{"1C2A0102 (255) 256", "00C00000 256", "0C2A0102 (47) 256"}));
    EXPECT_EQ(channel.decoded, 2);

    terminal.answers = {"6A80"};
    EXPECT_EQ(StatusOf([&] { card.putData(1, 2, data, false); }), 0x6A80);
    // The error for the first part ends the chain here too.
    EXPECT_EQ(terminal.Sent().size(), 1U);

    // A card may tell any limit.
    terminal.setMaxSendSize(1);
    // The EE alone fills a part of one byte, so no data would ever be sent, and the call has to
    // refuse.
    EXPECT_EQ(FailureOf([&] { card.putData(1, 2, data, false); }), VC::ExcIllegalParameter);
}

TEST_F(ProtectedCardTest, ChecksAnswers) {
    using Flag = TestChannel::Flag;
    const int older = Flag::CommandMac | Flag::ResponseMac;
    // An answer with data must carry the EE, also if it comes in two pieces, which are joined
    // before the check. A bare 9000 passes unless the status is protected as well. A bare error
    // like 6A82 is reported as what it is, and without a protected command no protected status is
    // asked for.
    const struct {
        int flags;
        std::deque<std::string> answers;
        std::string result; // or the failure
    } cases[] = {
        {older, {"EEAA9000"}, "AA"},
        {older, {"AA9000"}, VC::ExcMessageIntegrityError},
        {older, {"EE6102", "AA9000"}, "AA"},
        {older, {"6102", "AABB9000"}, VC::ExcMessageIntegrityError},
        {older, {"9000"}, ""},
        {older | Flag::ProtectedStatus, {"9000"}, VC::ExcMessageIntegrityError},
        {older | Flag::ProtectedStatus, {"EE9000"}, ""},
        {older | Flag::ProtectedStatus, {"6A82"}, "IsoException"},
        {Flag::ResponseMac | Flag::ProtectedStatus, {"9000"}, ""},
        {Flag::CommandMac, {"AA9000"}, "AA"},
    };
    for (const auto& c : cases) {
        channel.setFlags(c.flags);
        terminal.answers = c.answers;
        std::string result;
        const std::string failure = FailureOf([&] { result = Hex(card.getChallenge(0, 8)); });
        EXPECT_EQ(result + failure, c.result);
    }
    // Nobody answers for a command that went out as it was.
    channel.setFlags(older | Flag::ProtectedStatus | Flag::PlainSelectByName);
    card.select(4, 0, ByteVector("A0"));
}

TEST_F(ProtectedCardTest, LeavesRoomForTheProtection) {
    terminal.answers = {"EE" + Bytes(255) + "9000", "EE" + Bytes(45) + "9000"};
    EXPECT_EQ(card.readBinary(0, 300).size(), 300);
    card.updateBinary(0, ByteVector(0x11, 255));
    // The EE counts in both directions. 255 bytes come with the first read, so the next starts at
    // 00FF, and 254 bytes go out with the first write, so the next starts at 00FE.
    EXPECT_EQ(terminal.Sent(), (Texts{"0CB00000 EE 256", "0CB000FF EE 256", "0CD60000 (255) 256",
                                      "0CD600FE EE11 256"}));
}

TEST_F(ProtectedCardTest, OpensADroppedChannelOnce) {
    // 6988 says that the card has dropped the channel. The middle command is the one with which
    // the TestChannel opens itself again, and then the same command is repeated.
    const Texts again{"0C200001 EE12 256", "00840000 8", "0C200001 EE12 256"};
    const auto verify = [&] { card.verify(1, ByteVector("12")); };
    terminal.answers = {"6988"};
    verify();
    EXPECT_EQ(terminal.Sent(), again);

    terminal.answers = {"6988", "9000", "6988"};
    // A second 6988 isn't answered by a third attempt, which might go on without end, but
    // reported.
    EXPECT_EQ(StatusOf(verify), 0x6988);
    EXPECT_EQ(terminal.Sent(), again);
    EXPECT_TRUE(card.sm());

    // The card still knows the channel, or the channel isn't to be opened again.
    terminal.answers = {"EE6982", "6983", "6988"};
    EXPECT_EQ(StatusOf(verify), 0x6982);
    EXPECT_EQ(StatusOf(verify), 0x6983);
    // While this object exists the command isn't sent a second time, not even after 6988.
    const IAS::SentOnce once(card);
    EXPECT_EQ(StatusOf(verify), 0x6988);
    EXPECT_EQ(terminal.Sent().size(), 3U);
}

TEST_F(ProtectedCardTest, SendsNothingInTheClearWhenTheChannelFails) {
    const auto verify = [&] { card.verify(1, ByteVector("12")); };
    channel.isActive = false;
    for (int i = 0; i < 2; ++i) {
        terminal.answers = {"6300"};
        EXPECT_EQ(StatusOf(verify), 0x6300);
        // The opening failed, so the PIN must not follow, neither protected nor plain.
        EXPECT_EQ(terminal.Sent(), Texts{"00840000 8"});
        EXPECT_FALSE(card.sm());
        // The failure has turned protection off; it is turned on again to show that a second
        // attempt ends the same way.
        card.smon();
    }
    channel.opens = false;
    for (int i = 0; i < 2; ++i) {
        // Now the opening command succeeds, but the channel isn't active after it, which must
        // count as a failure too.
        EXPECT_EQ(FailureOf(verify), VC::ExcFail);
        EXPECT_EQ(terminal.Sent(), Texts{"00840000 8"});
        EXPECT_FALSE(card.sm());
        card.smon();
    }
    // Not open when the command is repeated.
    channel.isActive = true;
    terminal.answers = {"6988"};
    EXPECT_EQ(FailureOf(verify), VC::ExcFail);
    // The protected command and the attempt to open the channel; the repetition isn't sent without
    // it.
    EXPECT_EQ(terminal.Sent().size(), 2U);
    channel.opens = true;
    verify();
    // There was no smon() in between: after the failed repetition protection is still on, so this
    // command opens the channel first.
    EXPECT_EQ(terminal.Sent(), (Texts{"00840000 8", "0C200001 EE12 256"}));
}

TEST_F(ProtectedCardTest, OpensTheChannelWhenTold) {
    card.smoff();
    card.establishSecureMessaging();
    EXPECT_TRUE(card.sm());
    channel.opens = false;
    card.establishSecureMessaging();
    // A channel that doesn't open leaves protection off, here without an exception.
    EXPECT_FALSE(card.sm());
    EXPECT_EQ(terminal.Sent(), (Texts{"00840000 8", "00840000 8"}));

    card.smon();
    card.setSecureMessageHandler(nullptr);
    // Taking the handler away turns protection off as well, since nobody could apply it.
    EXPECT_FALSE(card.sm());
    EXPECT_EQ(FailureOf([&] { card.smon(); }), VC::ExcIllegalParameter);
    card.establishSecureMessaging();
    // Without a handler there is nothing to open, and the call just returns.
    EXPECT_EQ(terminal.Sent(), Texts{});
}

} // namespace
