/*
 * Tests the test tools themselves: the simulated reader service through the real PC/SC calls, and
 * FileCard by handing it commands directly. NewCard gives every test a fresh card, because PIN
 * tries, file contents and selection change as commands arrive. Where a service is needed, it's
 * created before the cards, and so outlives them.
 */
#include "FileCard.h"
#include "PcscService.h"

#include <gtest/gtest.h>
#include <winscard.h>

using test::Bytes;
using test::FileCard;
using test::FromHex;
using test::InsertedCard;
using test::PcscService;
using test::ToHex;

namespace {

// PIN 1 is 1234 with two tries, and 87654321 unblocks it. The exchanges below count on these
// values and on the file of 300 bytes.
std::shared_ptr<FileCard> NewCard() {
    auto card = std::make_shared<FileCard>();
    card->AddFile("2f00", FromHex("0102030405"));
    card->AddFile("50154401", Bytes(300, 0xaa));
    card->AddApplication("5015", FromHex("a000000063504b43532d3135"));
    card->SetPin(1, "1234", "87654321", 2);
    return card;
}

// Can't be copied, as two owners would release the same context twice.
class Context {
public:
    Context() { SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &m_value); }
    ~Context() { SCardReleaseContext(m_value); }
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;
    operator SCARDCONTEXT() const { return m_value; }

private:
    SCARDCONTEXT m_value = 0;
};

// The state of a reader, 0 when there is no such reader.
DWORD StateOf(const char* reader) {
    const Context context;
    SCARD_READERSTATE state = {};
    state.szReader = reader;
    // With a timeout of 0 it doesn't wait for a change. For an unknown reader neither of the two
    // flags below is set, which makes the result 0.
    SCardGetStatusChange(context, 0, &state, 1);
    return state.dwEventState & (SCARD_STATE_PRESENT | SCARD_STATE_EMPTY);
}

} // namespace

TEST(PcscService, PassesCommandsToTheCard) {
    const PcscService service;
    InsertedCard card(NewCard());
    const Context context;
    SCARDHANDLE handle;
    DWORD protocol;
    ASSERT_EQ(SCARD_S_SUCCESS, SCardConnect(context, PcscService::kReader, SCARD_SHARE_SHARED,
                                            SCARD_PROTOCOL_T1, &handle, &protocol));
    const Bytes command = FromHex("00a4000c022f00");
    Bytes answer(10);
    // Goes in as the room in the buffer and comes back as the size of the answer, which the buffer
    // is then cut to.
    DWORD length = answer.size();
    ASSERT_EQ(SCARD_S_SUCCESS, SCardTransmit(handle, SCARD_PCI_T1, command.data(), command.size(),
                                             nullptr, answer.data(), &length));
    answer.resize(length);
    EXPECT_EQ("9000", ToHex(answer));
    EXPECT_EQ("00a4000c022f00 -> 9000", card.Log().back());

    // Without this the log would still hold the SELECT and not just the reset.
    card.ClearLog();
    ASSERT_EQ(SCARD_S_SUCCESS, SCardReconnect(handle, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1,
                                              SCARD_RESET_CARD, &protocol));
    EXPECT_EQ(std::vector<std::string>{"reset"}, card.Log());

    // With the card gone the same command must fail; which error it is stays open.
    card.Pull();
    length = answer.size();
    EXPECT_NE(SCARD_S_SUCCESS, SCardTransmit(handle, SCARD_PCI_T1, command.data(), command.size(),
                                             nullptr, answer.data(), &length));
}

TEST(PcscService, ShowsWhatTheTestDoes) {
    PcscService service;
    InsertedCard first(NewCard());
    EXPECT_EQ(SCARD_STATE_PRESENT, StateOf(PcscService::kReader));
    EXPECT_EQ(SCARD_STATE_EMPTY, StateOf(PcscService::kSecondReader));
    EXPECT_EQ(0, StateOf(PcscService::kPluggedReader));

    service.PlugReader();
    InsertedCard second(NewCard(), PcscService::kPluggedReader);
    EXPECT_EQ(SCARD_STATE_PRESENT, StateOf(PcscService::kPluggedReader));

    // Stopping hides the readers, but the cards stay in them: after the start both are there again
    // without being inserted anew.
    service.Stop();
    EXPECT_EQ(0, StateOf(PcscService::kReader));
    service.Start();
    EXPECT_EQ(SCARD_STATE_PRESENT, StateOf(PcscService::kReader));
    EXPECT_EQ(SCARD_STATE_PRESENT, StateOf(PcscService::kPluggedReader));

    service.UnplugReader();
    EXPECT_EQ(0, StateOf(PcscService::kPluggedReader));
    // A reader without a card is empty, while one that was unplugged is unknown.
    first.Pull();
    EXPECT_EQ(SCARD_STATE_EMPTY, StateOf(PcscService::kReader));
}

TEST(FileCard, AnswersAsTheStandardSays) {
    // Offset 0128 is 296, so four of the 300 bytes are left: asking for five gives them with 6282,
    // asking for 00, as many as there are, gives 9000. Offset 012c is 300 and outside. Four bytes
    // written at 0129 would end at 301, hence 6a84. After the PIN has become 9999, two wrong tries
    // use it up, and even the right one gets 6983 until the unblocking code sets 1111.
    constexpr const char* kExchanges[][2] = {
        // SELECT
        {"00a40000022f0000", "6f0b810200058201018302 2f00 9000"},
        {"00a40004022f0000", "620b810200058201018302 2f00 9000"},
        {"00a4000c022f01", "6a82"},
        {"00a4010c022f00", "6a82"},
        {"00a4020c022f00", "9000"},
        {"00a4080c0450154401", "9000"},
        {"00a4040005a00000006300", "6f15 820138 83025015 840ca000000063504b43532d3135 9000"},
        {"00a4000c024401", "9000"},
        // READ BINARY: the file has 300 bytes
        {"00b0012803", "aaaaaa9000"},
        {"00b0012804", "aaaaaaaa9000"},
        {"00b0012805", "aaaaaaaa6282"},
        {"00b0012800", "aaaaaaaa9000"},
        {"00b00128000000", "aaaaaaaa9000"},
        {"00b0012c01", "6b00"},
        {"00b0812801", "aa9000"},
        {"00b0820001", "6a82"},
        {"00b00000", "6700"},
        // UPDATE BINARY
        {"00d601280401020304", "9000"},
        {"00d601290401020304", "6a84"},
        {"00b0012800", "010203049000"},
        // VERIFY, CHANGE REFERENCE DATA and RESET RETRY COUNTER
        {"00200001", "63c2"},
        {"00200002", "6a88"},
        {"00200001053132333435", "63c1"},
        {"002000010431323334", "9000"},
        {"00200001", "9000"},
        {"0024000108 31323334 39393939", "9000"},
        {"002000010431323334", "63c1"},
        {"002000010431323334", "63c0"},
        {"002000010439393939", "6983"},
        {"002c00010c 3837363534333231 31313131", "9000"},
        {"002000010431313131", "9000"},
        // Broken or unknown ones
        {"00a4", "6700"},
        {"00a4000c052f00", "6700"},
        {"00a4000c00ffff2f00", "6700"},
        {"0084000008", "6d00"},
        {"80a4000c022f00", "6e00"},
    };
    // One card for the whole table: each line builds on the selection, contents and PIN tries that
    // the ones before it left, so their order matters.
    const auto card = NewCard();
    // The expected answer goes through FromHex and ToHex too, which removes the spaces that are
    // there for reading.
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), ToHex(card->Process(FromHex(command)))) << command;
}

TEST(FileCard, ProtectsAFileUntilTheNextReset) {
    const auto card = NewCard();
    card->Protect("2f00", 1);
    // Selects the file each time, so that the answer depends on the PIN alone and not on what was
    // selected before.
    const auto read = [&] {
        card->Process(FromHex("00a4000c022f00"));
        return ToHex(card->Process(FromHex("00b0000001")));
    };
    EXPECT_EQ("6982", read());
    card->Process(FromHex("002000010431323334"));
    EXPECT_EQ("019000", read());
    // The reset takes back the verified PIN, so the file that could just be read is closed again.
    card->Reset();
    EXPECT_EQ("6982", read());
}
