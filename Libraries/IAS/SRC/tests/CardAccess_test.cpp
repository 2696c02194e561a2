/*
 * Checks which PACE protocol and curve are chosen from a card's offers, and how the file with
 * these offers is read. The first two tests build the entries as DER, join them in a set and
 * compare the choice as one line of text. The last one plays prepared answers of a card and
 * compares the commands that were sent and the number of bytes read.
 */
#include "IAS/SRC/Channels/CardAccess.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using IAS::CBerTlv;
using test::FailureOf;
using test::ScriptedTerminal;
using VC::ByteVector;

constexpr int kNone = -1;

ByteVector Joined(const std::vector<ByteVector>& parts) {
    ByteVector bytes;
    for (const ByteVector& part : parts)
        bytes += part;
    return bytes;
}

// kNone leaves the element out, as the parameter number is optional.
ByteVector Number(int n) {
    return n == kNone ? ByteVector() : VC::CInteger(n).Octet();
}

// The last arcs of a PACE protocol: "4 2".
ByteVector Protocol(const std::string& arcs) {
    return VC::CObjectIdentifier("0 4 0 127 0 7 2 2 4 " + arcs).Octet();
}

// Version 2 is the one that can be chosen; a case below passes 1 to have its entry ignored.
ByteVector Pace(const std::string& arcs, int parameterId, int version = 2) {
    return CBerTlv(0x30, Joined({Protocol(arcs), Number(version), Number(parameterId)}));
}

// The curve is one that brainpool published: "7" is brainpoolP256r1.
ByteVector Curve(const std::string& curve, int parameterId) {
    // The protocol ends after the mapping, without an arc for the cipher. That makes the entry a
    // description of a curve to which others refer by parameterId.
    const ByteVector algorithm = VC::CObjectIdentifier("1 2 840 10045 2 1").Octet();
    const ByteVector name = VC::CObjectIdentifier("1 3 36 3 3 2 8 1 1 " + curve).Octet();
    return CBerTlv(0x30, Joined({Protocol("2"), CBerTlv(0x30, Joined({algorithm, name})),
                                 Number(parameterId)}));
}

std::string Choice(const std::vector<ByteVector>& entries) {
    std::string choice;
    const std::string failure = FailureOf([&] {
        const IAS::PACEInfo info = IAS::ChoosePaceInfo(CBerTlv(0x31, Joined(entries)));
        // The 20 characters cut off are the common beginning "0 4 0 127 0 7 2 2 4 ", so "4 2"
        // remains.
        choice =
            std::to_string(info.index) + ": " + info.protocol.substr(20) + " on " + info.curveOid;
    });
    return failure.empty() ? choice : failure;
}

TEST(CardAccessTest, ChoosesProtocolAndCurve) {
    const std::string p256 = "1 2 840 10045 3 1 7";
    const std::string brainpool = "1 3 36 3 3 2 8 1 1 ";
    // Mapping 4 is preferred to 2 wherever it stands, but a standardized curve counts more than
    // the mapping: with 4 2 on the card's curve 40 and 2 1 on number 12, the latter wins. Among
    // equals the first is taken. Without a number, a sole curve is used, or the first of several
    // that have none; curves numbered 1 and 2 leave the choice open, which fails.
    const struct {
        const char* name;
        std::vector<ByteVector> entries;
        // The index counts usable protocols only. Curve entries don't count, nor do old versions:
        // the second entry of "old version" has the index 0.
        std::string choice;
    } cases[] = {
        {"integrated mapping", {Pace("2 2", 13), Pace("4 2", 12)}, "1: 4 2 on " + p256},
        {"standardized curve",
         {Curve("7", 40), Pace("4 2", 40), Pace("2 1", 12)},
         "1: 2 1 on " + p256},
        {"of equals the first", {Pace("2 2", 13), Pace("2 2", 12)}, "0: 2 2 on " + brainpool + "7"},
        {"old version", {Pace("4 2", 13, 1), Pace("2 2", 12)}, "0: 2 2 on " + p256},
        {"only curve", {Curve("7", 40), Pace("2 2", kNone)}, "0: 2 2 on " + brainpool + "7"},
        {"first curve with a number",
         {Curve("7", kNone), Curve("11", kNone), Pace("2 2", kNone)},
         "0: 2 2 on " + brainpool + "7"},
        {"own curve in place of a standardized one",
         {Curve("11", 12), Pace("2 2", 12)},
         "0: 2 2 on " + brainpool + "11"},
        {"one of two curves", {Curve("7", 1), Curve("11", 2), Pace("2 2", kNone)}, VC::ExcFail},
        {"group without a curve", {Pace("1 2", 0), Pace("2 2", 0)}, VC::ExcFail},
        {"number that doesn't fit", {Pace("2 2", 0x10000)}, VC::ExcFail},
        {"nothing", {}, VC::ExcFail},
        {"no entry", {ByteVector("0201 00")}, VC::ExcFormatDecodingError},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Choice(c.entries), c.choice);
    }
}

TEST(CardAccessTest, TakesExplicitCurvesOfOneKind) {
    // The identifier of a prime field; the one ending in 02 stands for a binary field.
    const char* const prime = "06072A8648CE3D0101";
    // An octet string with an uncompressed point: 04, then x = 5 and y = 1. The refused variants
    // begin with 02, lack y, or have the tag of an integer.
    const char* const base = "0403040501";
    const char* const cofactor = "020101";
    const struct {
        const char* name;
        const char* field;
        const char* base;
        const char* cofactor;
        // Ends after "on " in the usable case, since a curve given by its numbers has no object
        // identifier.
        std::string choice;
    } cases[] = {
        {"usable", prime, base, cofactor, "0: 2 2 on "},
        {"binary field", "06072A8648CE3D0102", base, cofactor, VC::ExcFail},
        {"compressed base", prime, "0403020501", cofactor, VC::ExcFail},
        {"short base", prime, "04020405", cofactor, VC::ExcFail},
        {"base of another type", prime, "0203040501", cofactor, VC::ExcBERMandatoryDataMissing},
        {"no cofactor", prime, base, "", VC::ExcFail},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A tiny curve, y² = x³ + 2x + 2 modulo 17 with a base of order 19. The base lies on it:
        // 125 + 10 + 2 = 137 = 8 · 17 + 1, and y² is 1.
        const ByteVector parameters = CBerTlv(
            0x30, Joined({Number(1), CBerTlv(0x30, Joined({ByteVector(c.field), Number(17)})),
                          ByteVector("3006 040102 040102"), ByteVector(c.base), Number(19),
                          ByteVector(c.cofactor)}));
        const ByteVector algorithm =
            CBerTlv(0x30, Joined({ByteVector("06072A8648CE3D0201"), parameters}));
        const ByteVector curve = CBerTlv(0x30, Joined({Protocol("2"), algorithm}));
        // Neither entry has a parameter number, so the protocol can only use this curve.
        EXPECT_EQ(Choice({curve, Pace("2 2", kNone)}), c.choice);
    }
}

std::string Answer(int size, const char* status) {
    return test::Hex(ByteVector(0x11, size)) + status;
}

TEST(CardAccessTest, IsReadToItsEnd) {
    // Each read starts where the bytes so far end: after 100 bytes the offset is 0064. An empty
    // answer ends the file, and so does 6B00, which must not count as a failure. 6C2C gives the
    // length that is left, 2C or 44; the same offset is read again with it, and 256 + 44 = 300
    // bytes are complete without another command.
    const struct {
        const char* name;
        std::deque<std::string> answers;
        int size;
        std::vector<std::string> lastCommands;
    } cases[] = {
        {"empty answer", {Answer(100, "9000"), "9000"}, 100, {"00B00000 256", "00B00064 256"}},
        {"end refused", {Answer(256, "9000"), "6B00"}, 256, {"00B00000 256", "00B00100 256"}},
        {"length corrected",
         {Answer(256, "9000"), "6C2C", Answer(44, "9000")},
         300,
         {"00B00000 256", "00B00100 256", "00B00100 44"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ScriptedTerminal terminal;
        terminal.answers = c.answers;
        EXPECT_EQ(IAS::ReadCardAccess(IAS::CCard(terminal)).size(), c.size);
        EXPECT_EQ(terminal.Sent(), c.lastCommands);
    }

    ScriptedTerminal terminal;
    // A card that goes on answering must not keep the loop running. It stops at 0x10000 bytes,
    // which are 256 answers of 256.
    terminal.otherwise = Answer(256, "9000");
    EXPECT_EQ(IAS::ReadCardAccess(IAS::CCard(terminal)).size(), 0x10000);
}

} // namespace
