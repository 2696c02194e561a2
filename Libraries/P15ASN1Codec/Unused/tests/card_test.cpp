#include "P15ASN1Codec/Unused/card.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "P15ASN1Codec/Unused/configuration.h"
#include "P15ASN1Codec/Unused/path-text.h"
#include "P15ASN1Codec/owners.h"

namespace {

using Octets = std::vector<std::uint8_t>;

const std::uint8_t* Bytes(const char* text) {
    return reinterpret_cast<const std::uint8_t*>(text);
}

// What happens to the reader and the card, in order.
std::vector<std::string> g_events;

int Note(const std::string& event, int result = 0) {
    g_events.push_back(event);
    return result;
}

std::string Describe(const PinInput& input) {
    if (input.prompt)
        return input.prompt;
    std::uint8_t block[kMaxPin];
    const int length = cc_build_pin(block, sizeof block, &input, 1);
    char text[64] = "?";
    if (length >= 0)
        cc_bin_to_hex(block, static_cast<std::size_t>(length), text, sizeof text, 0);
    return text;
}

const ReaderOperations kReader = {
    [](ReaderRecord*, SlotRecord*) { return Note("connect"); },
    [](ReaderRecord*, SlotRecord*) { return Note("disconnect"); },
    [](ReaderRecord*, SlotRecord*) { return Note("lock"); },
    [](ReaderRecord*, SlotRecord*) { return Note("unlock"); },
    [](ReaderRecord*, SlotRecord* slot) { return slot->id; },
    [](ReaderRecord**, SlotRecord** slots, std::size_t count, unsigned, int*, unsigned*, int) {
        return slots[count - 1]->id;
    },
};

CardOperations PinOperations() {
    CardOperations operations;
    operations.select_file = [](cc_card*, const P15Path* path, FileRecord**) {
        return Note(std::string("select ") + cc_print_path(path));
    };
    operations.pin_cmd = [](cc_card*, PinCommand* command, int* triesLeft) {
        if (triesLeft)
            *triesLeft = 2;
        return Note(std::to_string(command->command) + " " + std::to_string(command->pinReference) +
                    " " + Describe(command->pin1) + " " + Describe(command->pin2));
    };
    return operations;
}

class CardTest : public testing::Test {
protected:
    CardTest() {
        g_events.clear();
        SetAtr({0x3B, 0x02, 0x14, 0x50});
        m_slots[1].id = 7;
        m_reader = {&m_context, &kReader, m_slots, 2};
        m_context.drivers = m_drivers;
        m_context.driverCount = 2;
    }
    ~CardTest() override {
        cc_disconnect_card(m_card);
        for (CardDriver* driver : m_drivers)
            _cc_free_atr(&m_context, driver);
    }

    void SetAtr(const Octets& atr) {
        std::copy(atr.begin(), atr.end(), m_slots[0].atr);
        m_slots[0].atrLength = atr.size();
    }
    void Connect(const CardOperations& operations) {
        m_first.operations = &operations;
        m_context.forcedDriver = &m_first;
        ASSERT_EQ(cc_connect_card(&m_reader, 0, &m_card), 0);
        g_events.clear();
    }

    CodecContext m_context;
    SlotRecord m_slots[2];
    ReaderRecord m_reader;
    CardDriver m_first, m_second;
    CardDriver* m_drivers[2] = {&m_first, &m_second};
    cc_card* m_card = nullptr;
};

TEST_F(CardTest, ConnectsByTheFirstDriverThatKnowsTheCard) {
    EXPECT_EQ(cc_connect_card(nullptr, 0, &m_card), CC_ERROR_INVALID_ARGUMENTS);
    EXPECT_EQ(cc_connect_card(&m_reader, 2, &m_card), CC_ERROR_SLOT_NOT_FOUND);
    EXPECT_EQ(cc_connect_card(&m_reader, 0, &m_card), CC_ERROR_INVALID_CARD);
    EXPECT_EQ(g_events, (std::vector<std::string>{"connect", "disconnect"}));

    CardOperations matching;
    matching.match = [](cc_card*) { return 1; };
    matching.init = [](cc_card* card) {
        card->connection->driverData = std::malloc(1);
        return _cc_card_add_rsa_alg(card, 2048, 3);
    };
    m_first.operations = &matching;
    ASSERT_EQ(cc_connect_card(&m_reader, 0, &m_card), 0);
    EXPECT_EQ(m_card->connection->driver, &m_first);
    EXPECT_EQ(_cc_card_find_rsa_alg(m_card, 2048)->flags, 3u);
    EXPECT_EQ(_cc_card_find_rsa_alg(m_card, 1024), nullptr);
    ASSERT_EQ(cc_disconnect_card(m_card), 0);

    AtrEntry entry;
    entry.atr = "3b:02:14:00";
    entry.mask = "FF:FF:FF:00";
    entry.type = 12;
    ASSERT_EQ(_cc_add_atr(&m_context, &m_second, &entry), 0);
    ASSERT_EQ(cc_connect_card(&m_reader, 0, &m_card), 0);
    EXPECT_EQ(m_card->connection->driver, &m_second);
    EXPECT_EQ(m_card->connection->type, 12);
    EXPECT_EQ(cc_get_challenge(m_card, nullptr, 0), CC_ERROR_NOT_SUPPORTED);
}

TEST_F(CardTest, ReadsAnswersToReset) {
    const struct {
        Octets atr;
        int result;
        int fi, di, guardTime;
        unsigned protocols, defaultProtocol;
        std::size_t historical;
    } kRows[] = {
        {{0x3B, 0x02, 0x14, 0x50}, 0, 372, 1, 0, 1, 1, 2},
        {{0x3F, 0xD1, 0x96, 0xFF, 0x81, 0x31, 0xFE, 0x55, 0x1F, 0x41}, 0, 512, 32, 255, 2, 2, 1},
        {{0x3B, 0x80, 0x80, 0x01, 0x01}, 0, 372, 1, 0, 3, 1, 0},
        {{0x3B, 0x03, 0x14, 0x50}, CC_ERROR_INTERNAL, 0, 0, 0, 0, 0, 0},
        {{0x3B, 0x80}, CC_ERROR_INTERNAL, 0, 0, 0, 0, 0, 0},
        {{0x3C, 0x00}, CC_ERROR_INTERNAL, 0, 0, 0, 0, 0, 0},
        {{}, CC_ERROR_INTERNAL, 0, 0, 0, 0, 0, 0},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(testing::PrintToString(row.atr));
        SetAtr(row.atr);
        SlotRecord& slot = m_slots[0];
        ASSERT_EQ(_cc_parse_atr(&m_context, &slot), row.result);
        if (row.result < 0)
            continue;
        EXPECT_EQ(slot.fi, row.fi);
        EXPECT_EQ(slot.di, row.di);
        EXPECT_EQ(slot.extraGuardTime, row.guardTime);
        EXPECT_EQ(slot.supportedProtocols, row.protocols);
        EXPECT_EQ(slot.defaultProtocol, row.defaultProtocol);
        EXPECT_EQ(slot.historicalLength, row.historical);
    }
}

TEST_F(CardTest, TakesTheProtocolFromTheConfiguration) {
    const std::unique_ptr<ConfigurationContext, CodecDeleter<ccconf_free>> configuration(
        ccconf_new(nullptr));
    m_context.configuration = configuration.get();
    m_context.blocks = &configuration->root;
    m_context.blockCount = 1;
    ConfigurationBlock* const first =
        ccconf_block_add(configuration.get(), nullptr, "atr", nullptr);
    AtrEntry entry;
    entry.atr = "3B:02";
    entry.block = ccconf_block_add(configuration.get(), nullptr, "atr", nullptr);
    EXPECT_EQ(cc_get_conf_block(&m_context, "atr", nullptr, 1), first);
    EXPECT_EQ(cc_get_conf_block(&m_context, "atr", nullptr, 0), entry.block);

    const Octets atr = {0x3B, 0x02};
    unsigned protocol = 0;
    _cc_add_atr(&m_context, &m_second, &entry);
    EXPECT_EQ(_cc_check_forced_protocol(&m_context, atr.data(), atr.size(), &protocol), 0);
    ccconf_put_str(entry.block, "force_protocol", "raw");
    EXPECT_EQ(_cc_check_forced_protocol(&m_context, atr.data(), atr.size(), &protocol), 1);
    EXPECT_EQ(protocol, 4096u);
}

TEST_F(CardTest, AsksTheReaderForCards) {
    ReaderRecord* readers[] = {&m_reader, &m_reader};
    const int slots[] = {0, 1}, wrong[] = {0, -1};
    EXPECT_EQ(cc_detect_card_presence(&m_reader, 1), 7);
    EXPECT_EQ(cc_detect_card_presence(&m_reader, 2), CC_ERROR_SLOT_NOT_FOUND);
    EXPECT_EQ(cc_wait_for_event(readers, slots, 2, 0, nullptr, nullptr, 0), 7);
    EXPECT_EQ(cc_wait_for_event(readers, wrong, 2, 0, nullptr, nullptr, 0),
              CC_ERROR_SLOT_NOT_FOUND);
}

TEST_F(CardTest, ReadsInPiecesUnderOneLockAndLogsOutAtItsEnd) {
    CardOperations operations;
    operations.read_binary = [](cc_card*, unsigned index, std::uint8_t*, std::size_t length,
                                unsigned long) {
        Note(std::to_string(index) + "+" + std::to_string(length));
        return index == 4 ? 1 : static_cast<int>(length); // a short piece
    };
    operations.logout = [](cc_card* card) {
        Note("logout");
        return cc_lock(card) + cc_unlock(card);
    };
    Connect(operations);
    m_card->connection->maxReceiveSize = 4;
    std::uint8_t data[10];
    EXPECT_EQ(cc_read_binary(m_card, 0, data, sizeof data, 0), 10);
    EXPECT_EQ(g_events,
              (std::vector<std::string>{"lock", "0+4", "4+4", "5+4", "9+1", "logout", "unlock"}));
    EXPECT_EQ(cc_unlock(m_card), CC_ERROR_INVALID_ARGUMENTS);
}

TEST(PinTest, BuildsWhatTheCardGets) {
    const struct {
        const char* pin;
        PinEncoding encoding;
        std::size_t maxLength, padLength;
        int pad, result;
        const char* hex;
    } kRows[] = {
        {"1234", PIN_ENCODING_ASCII, 0, 6, 0, 4, "31323334"},
        {"1234", PIN_ENCODING_ASCII, 4, 6, 1, 6, "31323334eeee"},
        {"12345", PIN_ENCODING_BCD, 0, 4, 1, 4, "12345eee"},
        {"12345", PIN_ENCODING_GLP, 0, 8, 1, 8, "2512345fffffffff"},
        {"123456789012", PIN_ENCODING_GLP, 0, 0, 0, 8, "2c123456789012ff"},
        {"1234567890123", PIN_ENCODING_GLP, 0, 0, 0, CC_ERROR_INVALID_ARGUMENTS, ""},
        {"12a4", PIN_ENCODING_BCD, 0, 0, 0, CC_ERROR_INVALID_ARGUMENTS, ""},
        {"12345", PIN_ENCODING_ASCII, 4, 0, 0, CC_ERROR_INVALID_ARGUMENTS, ""},
        {"1234", PIN_ENCODING_ASCII, 0, 9, 1, CC_ERROR_BUFFER_TOO_SMALL, ""},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.pin);
        PinInput input;
        input.data = Bytes(row.pin);
        input.length = std::string(row.pin).size();
        input.maxLength = row.maxLength;
        input.encoding = row.encoding;
        input.padLength = row.padLength;
        input.padChar = 0xEE;
        std::uint8_t out[8];
        const int result = cc_build_pin(out, sizeof out, &input, row.pad);
        ASSERT_EQ(result, row.result);
        char hex[17] = "";
        if (result > 0)
            cc_bin_to_hex(out, static_cast<std::size_t>(result), hex, sizeof hex, 0);
        EXPECT_STREQ(hex, row.hex);
    }
}

class DirectoryPinTest : public CardTest {
protected:
    DirectoryPinTest() {
        m_operations = PinOperations();
        Connect(m_operations);
        m_p15.card = m_card;
        for (PinInfoRecord* info : {&m_pin, &m_puk}) {
            info->type = PIN_ASCII_NUMERIC;
            info->minLength = 4;
        }
        m_pin.authId.length = m_puk.authId.length = 1;
        m_pin.maxLength = 6;
        m_pin.reference = 3;
        cc_format_path("3F00", &m_pin.path);
        m_puk.authId.value[0] = 9;
        m_puk.type = PIN_BCD;

        m_pinObject.type = m_pukObject.type = OBJECT_PIN;
        m_pinObject.data = &m_pin;
        m_pinObject.authId = m_puk.authId;
        m_pukObject.data = &m_puk;
        m_pinObject.next = &m_pukObject;
        m_p15.objects = &m_pinObject;
    }

    CardOperations m_operations;
    P15CardRecord m_p15;
    PinInfoRecord m_pin, m_puk;
    cc_pkcs15_object m_pinObject, m_pukObject;
};

TEST_F(DirectoryPinTest, SendsPinsInTheFormOfTheDirectory) {
    EXPECT_EQ(cc_pkcs15_verify_pin(&m_p15, &m_pin, Bytes("1234"), 4), 0);
    EXPECT_EQ(g_events,
              (std::vector<std::string>{"lock", "select 3f00", "0 3 31323334 ", "unlock"}));
    EXPECT_EQ(m_pin.triesLeft, 2);
    EXPECT_EQ(cc_pkcs15_change_pin(&m_p15, &m_pin, Bytes("1234"), 4, Bytes("56789"), 5), 0);
    EXPECT_EQ(g_events[6], "1 3 31323334 3536373839");
    EXPECT_EQ(cc_pkcs15_unblock_pin(&m_p15, &m_pin, Bytes("12345678"), 8, Bytes("1234"), 4), 0);
    EXPECT_EQ(g_events[10], "2 3 12345678 31323334");
}

TEST_F(DirectoryPinTest, LeavesTypingToAPinPad) {
    m_slots[0].flags = SLOT_HAS_PINPAD;
    m_pin.flags = PIN_SO;
    EXPECT_EQ(cc_pkcs15_change_pin(&m_p15, &m_pin, nullptr, 0, nullptr, 0), 0);
    EXPECT_EQ(g_events[2], "1 3 Please enter SO PIN Please enter new SO PIN");
}

TEST_F(DirectoryPinTest, RefusesWrongPinsBeforeTheCardSeesThem) {
    EXPECT_EQ(cc_pkcs15_verify_pin(&m_p15, &m_pin, Bytes("123"), 3), CC_ERROR_INVALID_PIN_LENGTH);
    EXPECT_EQ(cc_pkcs15_change_pin(&m_p15, &m_pin, Bytes("1234"), 4, Bytes("1234567"), 7),
              CC_ERROR_INVALID_PIN_LENGTH);
    m_pin.storedLength = 257;
    EXPECT_EQ(cc_pkcs15_verify_pin(&m_p15, &m_pin, Bytes("1234"), 4), CC_ERROR_BUFFER_TOO_SMALL);
    m_pin.magic = 0;
    EXPECT_EQ(cc_pkcs15_verify_pin(&m_p15, &m_pin, Bytes("1234"), 4), CC_ERROR_OBJECT_NOT_FOUND);
    EXPECT_TRUE(g_events.empty());
}

TEST_F(CardTest, HandsPinsToSingleOperationsWithoutAPinCommand) {
    CardOperations operations;
    operations.verify = [](cc_card*, unsigned, int reference, const std::uint8_t*, std::size_t,
                           int*) { return reference; };
    Connect(operations);
    EXPECT_EQ(cc_verify(m_card, 1, 5, Bytes("1234"), 4, nullptr), 5);
    EXPECT_EQ(cc_reset_retry_counter(m_card, 1, 5, Bytes("1"), 1, Bytes("2"), 1),
              CC_ERROR_NOT_SUPPORTED);
    PinCommand command;
    command.flags = PIN_COMMAND_USE_PINPAD;
    EXPECT_EQ(cc_pin_cmd(m_card, &command, nullptr), CC_ERROR_NOT_SUPPORTED);
}

} // namespace
