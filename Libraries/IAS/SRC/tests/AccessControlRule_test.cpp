// Who may do what: read, written and put together.
#include "IAS/SRC/CardInformation/AccessControlRule.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using IAS::CCioAccessControlRule;
using IAS::CCioReference;
using IAS::CCioSecurityCondition;
using test::Hex;
using test::Outcome;
using test::Text;

// Written as an octet string: AuthId("22") encodes to 040122.
CCioSecurityCondition AuthId(const char* id) {
    CCioSecurityCondition condition;
    condition.setAuthId(Hex(id));
    return condition;
}

// Decodes and encodes again. If either throws, the result is the text of the exception, so one
// expected string can stand for success or failure.
template <typename Value>
std::string Rewritten(const std::string& der) {
    return Outcome([&] { return Text(Value(Hex(der)).encode()); });
}

TEST(AccessControlRuleTest, ReferencesAreNumbersOrNone) {
    CCioReference reference;
    EXPECT_EQ(reference.getValue(), -1);
    EXPECT_EQ(Text(reference.encode()), "0000");
    // Zero is a value and has to be told apart from an empty reference, which reads as -1.
    reference = 0;
    EXPECT_FALSE(reference.isEmpty());
    EXPECT_EQ(Text(reference.encode()), "020100");
    // The tag 80 is accepted but written back as 02. Content is kept as it came: 0200 reads as 0
    // and still has no content afterwards, and 80000000 is written again although getValue can't
    // return it. So the range matters only when the number is asked for.
    const struct {
        const char* der;
        const char* value;
        const char* written;
    } cases[] = {
        {"800105", "5", "020105"},
        {"0200", "0", "0200"},
        {"02020080", "128", "02020080"},
        {"02048000 0000", VC::ExcBERDataOverflow, "020480000000"},
        {"810105", VC::ExcFormatNotSupported, VC::ExcFormatNotSupported},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Outcome([&] { return std::to_string(CCioReference(Hex(c.der)).getValue()); }),
                  c.value);
        EXPECT_EQ(Rewritten<CCioReference>(c.der), c.written);
    }
}

TEST(AccessControlRuleTest, ConditionsAreReadAndWritten) {
    // Starts with the condition "always" and wraps it 15 times in a0. The length is that of the
    // text halved, as two digits make a byte: 0500, a0020500, a004a0020500. One more level, in
    // tooDeep, is refused.
    std::string deep = "0500";
    for (int i = 0; i < 15; ++i)
        deep = "a0" + Text(VC::CDerOctet::LengthOctets(deep.size() / 2)) + deep;
    const std::string tooDeep = "a0" + Text(VC::CDerOctet::LengthOctets(deep.size() / 2)) + deep;
    // Without a failure the bytes must come back unchanged. The tag a0 negates exactly one
    // condition, so a00405000500 with two is refused; a1 joins several, so a1020500 with one is
    // refused.
    const struct {
        std::string der;
        const char* failure = nullptr;
    } cases[] = {
        {"0500"},
        {"040111"},
        {"3007030207 80020102"},
        {"a0020500"},
        {"a106040122040111"}, // in the order of the card
        {"a2050500040111"},
        {deep},
        {tooDeep, VC::ExcFormatDecodingError},
        {"a00405000500", VC::ExcFormatDecodingError},
        {"a1020500", VC::ExcFormatDecodingError},
        {"a3020500", VC::ExcFormatDecodingError},
        {"020105", VC::ExcFormatDecodingError},
        {"3003020102", VC::ExcBERMandatoryDataMissing},
    };
    // Going through Hex and Text removes the spaces that group the digits.
    for (const auto& c : cases)
        EXPECT_EQ(Rewritten<CCioSecurityCondition>(c.der),
                  c.failure != nullptr ? c.failure : Text(Hex(c.der)));
}

TEST(AccessControlRuleTest, ConditionsAreCombined) {
    CCioSecurityCondition always;
    always.setAlways();
    CCioSecurityCondition condition;
    // Setting a combination arranges its parts: given as 22, 11 and always, they are written as
    // always, 11, 22. Decoding, in contrast, keeps the order found.
    condition.setOr({AuthId("22"), AuthId("11"), always});
    EXPECT_EQ(Text(condition.encode()), "a2080500040111040122");
    EXPECT_EQ(condition.orSc().size(), 3U);
    // A refused call must leave the object alone: it is still the Or from before.
    EXPECT_EQ(Outcome([&] { condition.setAnd({always}); }), VC::ExcIllegalParameter);
    EXPECT_EQ(condition.type(), CCioSecurityCondition::Or);
    EXPECT_EQ(Outcome([&] { condition.andSc(); }), VC::ExcFail);
    EXPECT_EQ(Outcome([&] { always.notSc(); }), VC::ExcFail);
    // The argument is the very object that is changed, so the old Or must survive until it has
    // become the operand.
    condition.setNot(condition);
    EXPECT_EQ(Text(condition.notSc().encode()), "a2080500040111040122");
}

TEST(AccessControlRuleTest, RulesAreReadAndWritten) {
    const std::string date = "180f" + Text(Hex("323032363132323531323030 30305a"));
    const struct {
        std::string der;
        // Empty when the rule is written as it was read. An empty sequence 3000 at the end is
        // dropped, which shortens the rule from 9 to 7 bytes.
        std::string written = "";
    } cases[] = {
        {"3007030207 80040101"},
        {"300e0302078004010103020640 0a0105"},
        {"301a0302078004010130 11" + date},
        {"30130302078004010130 0a1808 3230323631323235"}, // a day only
        {"3009030207800401013000", "300703020780040101"},
        {"3003030100", VC::ExcBERMandatoryDataMissing},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Rewritten<CCioAccessControlRule>(c.der),
                  c.written.empty() ? Text(Hex(c.der)) : c.written);
    CCioAccessControlRule rule(CCioAccessControlRule::Read, AuthId("01"));
    EXPECT_EQ(Text(rule.encode()), "300703020780040101");
    rule.setEndDate("20261225120000Z");
    EXPECT_EQ(rule.startDate(), "");
    // The end date has the tag 80 in place of 18, so the first four digits of date are cut off and
    // 800f is put before the same 15 characters.
    EXPECT_EQ(Text(rule.encode()), "301a030207800401013011800f" + date.substr(4));
    EXPECT_EQ(Outcome([] { CCioAccessControlRule().encode(); }), VC::ExcBEREmptyOctet);
}

} // namespace
