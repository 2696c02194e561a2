/*
 * Ties a card in a reader's slot to a driver and undoes it again, and hands slot queries on to the
 * reader's own operations. Connecting builds a card record with its CardConnection, asks the
 * reader to connect the slot, then copies the ATR and looks for a driver that takes the card. The
 * connection holds what the steps share: reader, slot, mutex, driver and a private copy of the
 * driver's operations. Disconnecting runs in reverse order: the driver finishes while the reader
 * is still connected, then the reader lets go, and the memory is freed last.
 */
#include <algorithm>
#include <memory>

#include "P15ASN1Codec/Unused/card-internal.h"
#include "P15ASN1Codec/Unused/pkcs1.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

// Frees memory only: it neither calls the driver's finish nor disconnects the reader, so callers
// do that first, while the connection can still be read. It also takes a card that is half set up,
// one without a mutex for instance.
void FreeCard(cc_card* card) {
    cc_free_apps(card);
    CardConnection* const connection = card->connection;
    cc_file_free(connection->efDir);
    std::free(connection->driverData);
    std::free(connection->algorithms);
    if (connection->mutex)
        cc_mutex_destroy(card->context, connection->mutex);
    // Wiping the connection removes its magic and the copied function pointers before the memory
    // goes back.
    cc_mem_clear(connection, sizeof *connection);
    std::free(connection);
    std::free(card);
}
using OwnedCard = std::unique_ptr<cc_card, CodecDeleter<FreeCard>>;

// Null when either record can't be had; the card alone is then freed by hand, because FreeCard
// needs a connection.
OwnedCard NewCard(CodecContext* context) {
    cc_card* const card = NewRecord<cc_card>();
    auto* const connection = card ? NewRecord<CardConnection>() : nullptr;
    if (!connection) {
        std::free(card);
        return nullptr;
    }
    card->context = context;
    // -1 tells that the application list was never read. WriteTransparentDir refuses to write
    // then, while 0 is a list that was read and is empty.
    card->applicationCount = -1;
    card->connection = connection;
    connection->magic = kCardMagic;
    return OwnedCard(card);
}

void DisconnectReader(const CardConnection& connection) {
    if (connection.reader->operations->disconnect)
        connection.reader->operations->disconnect(connection.reader, connection.slot);
}

// The table is copied by value, so a change to this card's operations leaves the driver's table
// and other cards alone. A driver without a table gets an empty one, which is why callers test
// each operation before the call.
void UseDriver(CardConnection& connection, CardDriver* driver) {
    connection.driver = driver;
    connection.operations = driver->operations ? *driver->operations : CardOperations();
}

bool MatchesAtr(cc_card& card, CardDriver* driver) {
    return _cc_match_atr(&card, driver->atrs, &card.connection->type) >= 0;
}

// The driver must be installed before it is asked, since its match operation is given nothing but
// the card. A refusal leaves it installed; StartDriver puts the chosen one in its place
// afterwards.
bool AcceptsCard(cc_card& card, CardDriver* driver) {
    CardConnection& connection = *card.connection;
    UseDriver(connection, driver);
    return connection.operations.match && connection.operations.match(&card) > 0;
}

// A forced driver is taken even if its ATR list doesn't match.
CardDriver* FindDriver(cc_card& card) {
    const CodecContext* const context = card.context;
    if (context->forcedDriver) {
        MatchesAtr(card, context->forcedDriver); // for the type
        return context->forcedDriver;
    }
    // Two full rounds: the ATR lists of all drivers come before the first match operation. If
    // driver 0 would accept the card by its match, but driver 1 lists the ATR, driver 1 is taken.
    for (const auto takes : {MatchesAtr, AcceptsCard})
        for (std::size_t i = 0; i < context->driverCount; ++i)
            if (takes(card, context->drivers[i]))
                return context->drivers[i];
    return nullptr;
}

// Needs the connection's slot to be set and the reader connected. On an error the caller has to
// disconnect the reader.
int StartDriver(cc_card& card) {
    CardConnection& connection = *card.connection;
    // The length is cut to kMaxAtr, as the copy goes into an array of the connection. It has to be
    // there before FindDriver, whose matchers get at it through the card.
    connection.atrLength = std::min(connection.slot->atrLength, kMaxAtr);
    std::copy_n(connection.slot->atr, connection.atrLength, connection.atr);
    int result = _cc_parse_atr(card.context, connection.slot);
    if (result < 0)
        return result;
    CardDriver* const driver = FindDriver(card);
    if (!driver)
        return CC_ERROR_INVALID_CARD;
    // Needed even after AcceptsCard has installed the driver, because a match by ATR or a forced
    // driver installs nothing.
    UseDriver(connection, driver);
    result = connection.operations.init ? connection.operations.init(&card) : 0;
    // A positive answer from init counts as success and becomes 0; errors are negative and pass
    // through.
    return std::min(result, 0);
}

} // namespace

// On success the caller owns the card and gives it back with cc_disconnect_card. The card only
// borrows the reader and its slot record, so both have to outlive it. On failure after the
// argument check, the output is null.
int cc_connect_card(ReaderRecord* reader, int slot, cc_card** out) {
    if (!reader || !out)
        return CC_ERROR_INVALID_ARGUMENTS;
    *out = nullptr;
    if (!reader->operations || !reader->operations->connect)
        return CC_ERROR_NOT_SUPPORTED;
    SlotRecord* const slotRecord = _cc_get_slot_info(reader, slot);
    if (!slotRecord)
        return CC_ERROR_SLOT_NOT_FOUND;

    // From here on every early return frees the card through its owner.
    OwnedCard card = NewCard(reader->context);
    if (!card)
        return CC_ERROR_OUT_OF_MEMORY;
    CardConnection& connection = *card->connection;
    connection.reader = reader;
    connection.slot = slotRecord;
    int result = cc_mutex_create(card->context, &connection.mutex);
    if (result < 0)
        return result;
    result = reader->operations->connect(reader, slotRecord);
    if (result < 0)
        return result;
    result = StartDriver(*card);
    if (result < 0) {
        // The owner's FreeCard doesn't disconnect, so this has to happen before the return
        // destroys the connection.
        DisconnectReader(connection);
        return result;
    }
    *out = card.release();
    return 0;
}

// Refused while the card is locked, that is, while lockCount isn't 0. The result of finish is
// ignored: the card is gone afterwards in either case.
int cc_disconnect_card(cc_card* card) {
    if (!cc_card_valid(card) || card->connection->lockCount != 0)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (card->connection->operations.finish)
        card->connection->operations.finish(card);
    DisconnectReader(*card->connection);
    FreeCard(card);
    return 0;
}

// --- Algorithms ----------------------------------------------------------------------------------

int _cc_card_add_algorithm(cc_card* card, const CardAlgorithm* algorithm) {
    if (!card || !card->connection || !algorithm)
        return CC_ERROR_INVALID_ARGUMENTS;
    CardConnection& connection = *card->connection;
    return AppendToArray(connection.algorithms, connection.algorithmCount, *algorithm)
               ? 0
               : CC_ERROR_OUT_OF_MEMORY;
}

int _cc_card_add_rsa_alg(cc_card* card, unsigned keyLength, unsigned long flags) {
    const CardAlgorithm algorithm{ALGORITHM_RSA, keyLength, flags};
    return _cc_card_add_algorithm(card, &algorithm);
}

// Only an exact key length matches; of several entries with the same length the first one added
// wins. The result points into the connection's array, so it can't be used after the card is
// freed.
const CardAlgorithm* _cc_card_find_rsa_alg(const cc_card* card, unsigned keyLength) {
    for (std::size_t i = 0; card->connection && i < card->connection->algorithmCount; ++i) {
        const CardAlgorithm& algorithm = card->connection->algorithms[i];
        if (algorithm.algorithm == ALGORITHM_RSA && algorithm.keyLength == keyLength)
            return &algorithm;
    }
    return nullptr;
}

// --- Slots ---------------------------------------------------------------------------------------

SlotRecord* _cc_get_slot_info(ReaderRecord* reader, int slot) {
    // With a slotCount of 2, slots 0 and 1 are known, while 2 and -1 give null.
    const bool known = reader && slot >= 0 && static_cast<std::size_t>(slot) < reader->slotCount;
    return known ? reader->slots + slot : nullptr;
}

int cc_detect_card_presence(ReaderRecord* reader, int slot) {
    if (!reader)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (!reader->operations || !reader->operations->detect_card_presence)
        return CC_ERROR_NOT_SUPPORTED;
    SlotRecord* const slotRecord = _cc_get_slot_info(reader, slot);
    return slotRecord ? reader->operations->detect_card_presence(reader, slotRecord)
                      : CC_ERROR_SLOT_NOT_FOUND;
}

// All readers are served by the operations of the first one, so they should belong to the same
// kind of reader. Nothing is waited for unless every slot is known; a null reader further on
// counts as an unknown slot.
int cc_wait_for_event(ReaderRecord** readers, const int* slots, std::size_t count, unsigned events,
                      int* reader, unsigned* event, int timeout) {
    if (!readers || !slots || count == 0 || count > kMaxSlots || !readers[0])
        return CC_ERROR_INVALID_ARGUMENTS;
    const ReaderOperations* const operations = readers[0]->operations;
    if (!operations || !operations->wait_for_event)
        return CC_ERROR_NOT_SUPPORTED;
    // The array has a fixed size, which is why a count above kMaxSlots is turned away first.
    SlotRecord* slotRecords[kMaxSlots];
    for (std::size_t i = 0; i < count; ++i) {
        slotRecords[i] = _cc_get_slot_info(readers[i], slots[i]);
        if (!slotRecords[i])
            return CC_ERROR_SLOT_NOT_FOUND;
    }
    return operations->wait_for_event(readers, slotRecords, count, events, reader, event, timeout);
}
