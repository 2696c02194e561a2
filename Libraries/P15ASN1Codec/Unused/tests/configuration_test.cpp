/*
 * Checks a configuration store that keeps text values under keys in nested blocks, reads them back
 * as numbers, truth values or joined lists, and moves them to and from C variables by way of
 * tables. The tests put values into the root block, or into blocks added to the context, and read
 * them through the same C interface. Strings, arrays and lists that the calls hand out are
 * released by the tests, while blocks inside the context go with it.
 */
#include "P15ASN1Codec/Unused/configuration.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "P15ASN1Codec/errors.h"
#include "P15ASN1Codec/owners.h"

namespace {

// Each test gets a new fixture from GoogleTest and so a new context, so keys put by one test are
// never seen by another.
class ConfigurationTest : public testing::Test {
protected:
    ConfigurationBlock& Root() { return *m_context->root; }

    std::unique_ptr<ConfigurationContext, CodecDeleter<ccconf_free>> m_context{ccconf_new("test")};
};

using OwnedText = std::unique_ptr<char, CodecDeleter<std::free>>;

// The default 7 differs from every expected value, so a 0 shows that the key was found and its
// text gave 0. "010" is read as octal and gives 8, and "on" is not among the words for true.
TEST_F(ConfigurationTest, ReadsValuesByTheirForm) {
    const struct {
        const char* text;
        int number;
        int truth;
    } kRows[] = {{"0x1F", 31, 0}, {"010", 8, 0}, {"-12", -12, 0}, {"Yes", 0, 1},
                 {"true", 0, 1},  {"on", 0, 0},  {"", 0, 0}};
    for (const auto& row : kRows) {
        // The text doubles as its own key, so no row adds to the list of another.
        ASSERT_EQ(ccconf_put_str(&Root(), row.text, row.text), 0);
        EXPECT_EQ(ccconf_get_int(&Root(), row.text, 7), row.number) << row.text;
        EXPECT_EQ(ccconf_get_bool(&Root(), row.text, 7), row.truth) << row.text;
    }
    // The default comes back for a key that is absent, and also when there is no block at all.
    EXPECT_EQ(ccconf_get_int(&Root(), "none", 7), 7);
    EXPECT_EQ(ccconf_get_bool(nullptr, "none", 7), 7);
}

// Keys are compared without regard to case, so both puts land in one list, in the order they were
// made.
TEST_F(ConfigurationTest, JoinsTheValuesOfAKey) {
    ccconf_put_bool(&Root(), "Key", 1);
    ccconf_put_int(&Root(), "kEY", -5);
    const ConfigurationList* const list = ccconf_find_list(&Root(), "key");
    EXPECT_EQ(ccconf_list_array_length(list), 2u);
    // Each value counts with its terminator: "true" gives 5 and "-5" gives 3, together 8.
    EXPECT_EQ(ccconf_list_strings_length(list), 8u);
    EXPECT_STREQ(OwnedText(ccconf_list_strdup(list, ", ")).get(), "true, -5");
    // Only the array itself is freed. Its elements are the list's own strings, as the comparison
    // of pointers below shows, and a null pointer ends it.
    const std::unique_ptr<const char*, void (*)(const char**)> array(
        ccconf_list_toarray(list), [](const char** values) { std::free(values); });
    EXPECT_EQ(array.get()[1], list->next->value);
    EXPECT_EQ(array.get()[2], nullptr);
}

TEST_F(ConfigurationTest, FindsBlocksAndCopiesThemWhole) {
    ConfigurationList* names = nullptr;
    ccconf_list_add(&names, "One");
    ConfigurationBlock* const one = ccconf_block_add(m_context.get(), nullptr, "Reader", names);
    // The block must hold names of its own, because this list is gone before "one" is looked up
    // below.
    ccconf_list_destroy(names);
    ccconf_put_str(ccconf_block_add(nullptr, one, "inner", nullptr), "key", "value");
    ccconf_item_add(nullptr, one, nullptr, CONFIGURATION_COMMENT, nullptr, "# text");
    ccconf_block_add(m_context.get(), nullptr, "reader", nullptr);

    // Frees the array of matches but not the blocks, which stay in the context. The owner is a
    // temporary that lives to the end of the statement using it.
    const auto find = [&](const char* subName) {
        return std::unique_ptr<ConfigurationBlock*, CodecDeleter<std::free>>(
            ccconf_find_blocks(m_context.get(), nullptr, "reader", subName));
    };
    // Two blocks match here, and the one added first is returned.
    EXPECT_EQ(ccconf_find_block(m_context.get(), nullptr, "READER"), one);
    EXPECT_NE(find(nullptr).get()[1], nullptr);
    EXPECT_EQ(find("one").get()[0], one);
    EXPECT_EQ(find("one").get()[1], nullptr);

    const std::unique_ptr<ConfigurationBlock, CodecDeleter<ccconf_block_destroy>> copy(
        ccconf_block_copy(one));
    EXPECT_STREQ(copy->names->value, "One");
    EXPECT_STREQ(ccconf_get_str(ccconf_find_block(nullptr, copy.get(), "inner"), "key", ""),
                 "value");
    EXPECT_STREQ(copy->items->next->comment, "# text");
}

// Serves both directions and tells them apart by whether "number" is there. Writing finds none and
// stores the sum, 5; parsing finds it and adds 5 to the sum, which makes 10.
int HandleNumbers(ConfigurationContext*, ConfigurationBlock* block,
                  const ConfigurationEntry* entry) {
    auto& sum = *static_cast<int*>(entry->arg);
    if (const ConfigurationList* const list = ccconf_find_list(block, "number")) {
        sum += std::atoi(list->value);
        return 0;
    }
    return ccconf_put_int(block, "number", sum);
}

TEST_F(ConfigurationTest, TablesGoRound) {
    int truth = 1, number = 42, sum = 5;
    char* text = nullptr;
    ConfigurationList* list = nullptr;
    ccconf_list_add(&list, "a");
    ccconf_list_add(&list, "b");
    // The empty entry ends the table. "text" lacks the flag CONFIGURATION_ENTRY_PRESENT and is
    // therefore not written.
    ConfigurationEntry table[] = {
        {"block", CONFIGURATION_ENTRY_BLOCK, CONFIGURATION_ENTRY_PRESENT, nullptr, HandleNumbers,
         &sum},
        {"list", CONFIGURATION_ENTRY_STRINGS, CONFIGURATION_ENTRY_PRESENT, &list},
        {"truth", CONFIGURATION_ENTRY_BOOLEAN, CONFIGURATION_ENTRY_PRESENT, &truth},
        {"value", CONFIGURATION_ENTRY_INTEGER, CONFIGURATION_ENTRY_PRESENT, &number},
        {"text", CONFIGURATION_ENTRY_STRING, 0, &text},
        {},
    };
    ccconf_put_int(&Root(), "value", 1); // replaced
    ASSERT_EQ(ccconf_write_entries(m_context.get(), nullptr, table), 0);
    EXPECT_EQ(ccconf_find_list(&Root(), "text"), nullptr);
    ccconf_put_str(&Root(), "text", "new");

    // Cleared so that the expected values can only come from parsing. The list keeps its "a" and
    // "b" and must still read "ab" afterwards, not "abab".
    truth = number = 0;
    ASSERT_EQ(ccconf_parse_entries(m_context.get(), nullptr, table), 0);
    EXPECT_EQ(sum, 10);
    EXPECT_EQ(truth, 1);
    EXPECT_EQ(number, 42);
    EXPECT_STREQ(OwnedText(text).get(), "new");
    EXPECT_STREQ(OwnedText(ccconf_list_strdup(list, "")).get(), "ab");
    ccconf_list_destroy(list);
}

TEST_F(ConfigurationTest, TablesTellWhatIsWrong) {
    int number = 0;
    ConfigurationEntry missing[] = {
        {"none", CONFIGURATION_ENTRY_INTEGER, CONFIGURATION_ENTRY_MANDATORY, &number}, {}};
    ConfigurationEntry unknown[] = {{"key", 99, 0, &number}, {}};
    // The key exists, so the second table fails over its type 99 and not over a missing entry.
    ccconf_put_int(&Root(), "key", 1);
    const struct {
        ConfigurationEntry* table;
        const char* message;
    } kRows[] = {{missing, "mandatory configuration entry 'none' not found\n"},
                 {unknown, "invalid configuration type: 99\n"},
                 {nullptr, ""}};
    for (const auto& row : kRows) {
        // Captured anew for each row, so a message is compared without those of earlier rows. A
        // missing table fails with no message.
        testing::internal::CaptureStderr();
        EXPECT_EQ(ccconf_parse_entries(m_context.get(), nullptr, row.table), 1);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), row.message);
    }
}

} // namespace
