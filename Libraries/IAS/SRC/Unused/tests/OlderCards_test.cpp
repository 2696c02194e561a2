#include "IAS/SRC/Unused/IasCard.h"
#include "IAS/SRC/Unused/KeyStorage.h"
#include "IAS/SRC/Unused/Protection.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/CardInformation/AccessControlRule.h"
#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"

#include <gtest/gtest.h>

#include <deque>
#include <initializer_list>

namespace {

using IAS::CCioSecurityCondition;
using IAS::CSecurityAttributeCompact;
using test::FailureOf;
using VC::ByteVector;
using Texts = test::ScriptedTerminal::Texts;

TEST(Protection, OfFilesIsThatOfTheWeakestAttribute) {
    const struct {
        std::initializer_list<const char*>
            attributes; // only the first bit of access has a condition
        int protection;
        bool isAllowed; // by the first attribute
    } cases[] = {
        {{"0100"}, 0, true},          {{"0110"}, 1, true},
        {{"0120"}, 4, false},         {{"0190"}, 1, true},
        {{"0180"}, 0, true},          {{"01B0"}, 4, false},
        {{"01D0"}, 4, false},         {{"01FF"}, 4, false},
        {{"0200"}, 5, false},         {{}, 5, false},
        {{"0120", "0110"}, 1, false}, {{"0200", "0120"}, 4, false},
        {{"0110", "0100"}, 0, true},
    };
    for (const auto& c : cases) {
        IAS::CFileControlParameters::SecurityAttributes attributes;
        for (const char* attribute : c.attributes)
            attributes.emplace_back(ByteVector(attribute));
        IAS::CFileControlParameters fcp;
        fcp.setSecurityAttributesCompact(attributes, false);
        EXPECT_EQ(protectionMechanism(fcp, 1), c.protection);
        if (!attributes.empty()) {
            EXPECT_EQ(accessModeAllowed(1, attributes[0]), c.isAllowed) << *c.attributes.begin();
        }
    }
}

TEST(Protection, OfObjectsCombinesConditions) {
    const ByteVector pin("01");
    const CCioSecurityCondition never;
    CCioSecurityCondition always, user, other, reference, negated;
    always.setAlways();
    user.setAuthId(pin);
    other.setAuthId(ByteVector("02"));
    reference.setAuthReference(IAS::CCioAuthReference());
    negated.setNot(user);
    const struct {
        std::vector<CCioSecurityCondition> conditions;
        int all;
        int any;
    } cases[] = {
        {{always, user}, 1, 0},        {{user, other}, 4, 1},      {{user, user}, 1, 1},
        {{never, user}, -1, -1},       {{never, negated}, -1, -1}, {{negated, user}, 5, 1},
        {{reference, always}, 4, 0},   {{other, reference}, 4, 4}, {{negated, negated}, 5, 5},
        {{always, user, other}, 4, 0},
    };
    for (const auto& c : cases) {
        CCioSecurityCondition all, any;
        all.setAnd(c.conditions);
        any.setOr(c.conditions);
        EXPECT_EQ(protectionMechanism(all, pin), c.all) << &c - cases;
        EXPECT_EQ(protectionMechanism(any, pin), c.any) << &c - cases;
    }
    CCioSecurityCondition nobody;
    nobody.setAuthId(ByteVector());
    EXPECT_EQ(protectionMechanism(nobody, ByteVector()), IAS::OtherCondition);
}

class KeyStorage : public testing::Test {
protected:
    // All answers but 9000 at the end, and what was sent until then.
    template <typename Call>
    Texts Sent(int iasVersion, const std::deque<std::string>& answers, const Call& call) {
        terminal.answers = answers;
        card.onBeginTransaction();
        IAS::CIasCard iasCard(card, iasVersion);
        failure = FailureOf([&] { call(iasCard); });
        return terminal.Sent();
    }

    test::ScriptedTerminal terminal;
    IAS::CCiaCard card{terminal};
    IAS::CCiaPath path{ByteVector("A000000001"), ByteVector()};
    std::string failure;
};

TEST_F(KeyStorage, WritesKeysInPiecesOrWhole) {
    IAS::RsaPrivateKeyBlob key;
    key.p = ByteVector("01");
    key.q = ByteVector("02");
    key.qInv = ByteVector("03");
    key.dP = ByteVector("04");
    const auto store = [&](IAS::CIasCard& to) { IAS::storeKeySDO(to, path, key, 5); };
    EXPECT_EQ(Sent(2, {}, store), Texts{}) << "incomplete";

    key.dQ = ByteVector("05");
    EXPECT_EQ(Sent(2, {}, store),
              (Texts{"00DB3FFF FF9005067F4803920101 0", "00DB3FFF FF9005067F4803930102 0",
                     "00DB3FFF FF9005067F4803940103 0", "00DB3FFF FF9005067F4803950104 0",
                     "00DB3FFF FF9005067F4803960105 0"}));
    EXPECT_EQ(failure, "");

    key = {};
    key.modulus = ByteVector("AA");
    key.publicExponent = ByteVector("03");
    EXPECT_EQ(Sent(1, {"9000", "6A80"}, store),
              (Texts{"00DB3FFF 700ABFA005067F49038101AA 0", "00DB3FFF 700ABFA005067F4903820103 0",
                     "00DB3FFF 700DBFA005097F49068101AA820103 0"}));
    EXPECT_EQ(failure, "");
    Sent(1, {"6A80", "6A80"}, store);
    EXPECT_EQ(failure, "IsoException");
}

TEST_F(KeyStorage, HasTheCardMakeKeys) {
    const std::string request = "00CB3FFF 4D04FF900580 256";
    const struct {
        int iasVersion;
        const char* exponent;
        const char* putStatus;
        const char* sdo;
        const char* generate; // or the failure
    } cases[] = {
        {1, "03", "9000", nullptr, "00470000 7003BF9005 256"},
        {2, "03", "9000", "FF9005067F4803800112", "00460200 B603840185 256"},
        {2, "03", "9000", "FF9005067F480380011A", "00460200 B803840185 256"},
        {2, "00010001", "6A80", "FF9005067F4803800102", "00460200 A403840185 256"},
        {2, "03", "9000", "FF90", "00460200 A403840185 256"},
        {2, "03", "9000", "FF9005067F4803800113", VC::ExcFail},
        {2, "03", "6A80", nullptr, VC::ExcIllegalParameter},
    };
    for (const auto& c : cases) {
        std::deque<std::string> answers{c.putStatus};
        if (c.sdo != nullptr) {
            answers.push_back("9000"); // to the selection of the folder
            answers.push_back(std::string(c.sdo) + "9000");
        }
        const Texts sent = Sent(c.iasVersion, answers, [&](IAS::CIasCard& to) {
            IAS::generateAKP(to, path, ByteVector(c.exponent), 5);
        });
        EXPECT_EQ(failure.empty() ? sent.back() : failure, c.generate);
        if (c.sdo != nullptr) {
            EXPECT_EQ(sent.at(2), request);
        }
    }
}

TEST_F(KeyStorage, RemembersDataObjects) {
    IAS::CIasCard iasCard(card, 1);
    const auto read = [&](int reference) {
        return test::Hex(iasCard.getCachedSDO(path, IAS::CIasCard::PublicKeySdo, reference));
    };
    terminal.answers = {"9000", "7005BFA00501AA9000", "7005BFA00601BB9000", "7005BFA00501CC9000"};
    EXPECT_EQ(read(5), "BFA00501AA");
    EXPECT_EQ(terminal.Sent().back(), "00CB3FFF 4D067004BFA00580 256");
    EXPECT_EQ(read(6), "BFA00601BB");
    EXPECT_EQ(read(5), "BFA00501AA");
    iasCard.clearCachedSDO(path, IAS::CIasCard::PublicKeySdo, 5);
    EXPECT_EQ(read(5), "BFA00501CC");
    EXPECT_EQ(read(6), "BFA00601BB");
    for (const auto& [sdoClass, reference] : {std::pair(128, 1), {-1, 1}, {16, 0}, {16, 32}})
        EXPECT_EQ(FailureOf([&, c = sdoClass, r = reference] { iasCard.sdoTag(c, r); }),
                  VC::ExcFail);
}

} // namespace
