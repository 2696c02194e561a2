#include <algorithm>
#include <memory>

#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/card-internal.h"
#include "P15ASN1Codec/owners.h"
#include "P15ASN1Codec/pkcs1.h"

namespace {

void FreeCard(cc_card* card) {
    cc_free_apps(card);
    cc_file_free(card->efDir);
    std::free(card->operations);
    std::free(card->driverData);
    std::free(card->algorithms);
    if (card->mutex)
        cc_mutex_destroy(card->context, card->mutex);
    cc_mem_clear(card, sizeof *card);
    std::free(card);
}

void DisconnectReader(const cc_card& card) {
    if (card.reader->operations->disconnect)
        card.reader->operations->disconnect(card.reader, card.slot);
}

void UseDriver(cc_card& card, CardDriver* driver) {
    card.driver = driver;
    *card.operations = driver->operations ? *driver->operations : CardOperations();
}

bool MatchesAtr(cc_card& card, CardDriver* driver) {
    return _cc_match_atr(&card, driver->atrs, &card.type) >= 0;
}

bool AcceptsCard(cc_card& card, CardDriver* driver) {
    UseDriver(card, driver);
    return card.operations->match && card.operations->match(&card) > 0;
}

CardDriver* FindDriver(cc_card& card) {
    const CodecContext* const context = card.context;
    if (context->forcedDriver) {
        MatchesAtr(card, context->forcedDriver); // for the type
        return context->forcedDriver;
    }
    for (const auto takes : {MatchesAtr, AcceptsCard})
        for (std::size_t i = 0; i < context->driverCount; ++i)
            if (takes(card, context->drivers[i]))
                return context->drivers[i];
    return nullptr;
}

int StartDriver(cc_card& card) {
    card.atrLength = std::min(card.slot->atrLength, kMaxAtr);
    std::copy_n(card.slot->atr, card.atrLength, card.atr);
    int result = _cc_parse_atr(card.context, card.slot);
    if (result < 0)
        return result;
    CardDriver* const driver = FindDriver(card);
    if (!driver)
        return CC_ERROR_INVALID_CARD;
    UseDriver(card, driver);
    result = card.operations->init ? card.operations->init(&card) : 0;
    return std::min(result, 0);
}

} // namespace

int cc_connect_card(ReaderRecord* reader, int slot, cc_card** out) {
    if (!reader || !out)
        return CC_ERROR_INVALID_ARGUMENTS;
    *out = nullptr;
    if (!reader->operations || !reader->operations->connect)
        return CC_ERROR_NOT_SUPPORTED;
    SlotRecord* const slotRecord = _cc_get_slot_info(reader, slot);
    if (!slotRecord)
        return CC_ERROR_SLOT_NOT_FOUND;

    std::unique_ptr<cc_card, CodecDeleter<FreeCard>> card(NewRecord<cc_card>());
    if (!card)
        return CC_ERROR_OUT_OF_MEMORY;
    card->context = reader->context;
    card->reader = reader;
    card->slot = slotRecord;
    card->applicationCount = -1;
    card->magic = kCardMagic;
    card->operations = NewRecord<CardOperations>();
    if (!card->operations)
        return CC_ERROR_OUT_OF_MEMORY;
    int result = cc_mutex_create(card->context, &card->mutex);
    if (result < 0)
        return result;
    result = reader->operations->connect(reader, slotRecord);
    if (result < 0)
        return result;
    result = StartDriver(*card);
    if (result < 0) {
        DisconnectReader(*card);
        return result;
    }
    *out = card.release();
    return 0;
}

int cc_disconnect_card(cc_card* card) {
    if (!cc_card_valid(card) || card->lockCount != 0)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (card->operations->finish)
        card->operations->finish(card);
    DisconnectReader(*card);
    FreeCard(card);
    return 0;
}

// --- Algorithms ----------------------------------------------------------------------------------

int _cc_card_add_algorithm(cc_card* card, const CardAlgorithm* algorithm) {
    if (!card || !algorithm)
        return CC_ERROR_INVALID_ARGUMENTS;
    return AppendToArray(card->algorithms, card->algorithmCount, *algorithm)
               ? 0
               : CC_ERROR_OUT_OF_MEMORY;
}

int _cc_card_add_rsa_alg(cc_card* card, unsigned keyLength, unsigned long flags) {
    const CardAlgorithm algorithm{ALGORITHM_RSA, keyLength, flags};
    return _cc_card_add_algorithm(card, &algorithm);
}

const CardAlgorithm* _cc_card_find_rsa_alg(const cc_card* card, unsigned keyLength) {
    for (std::size_t i = 0; i < card->algorithmCount; ++i) {
        const CardAlgorithm& algorithm = card->algorithms[i];
        if (algorithm.algorithm == ALGORITHM_RSA && algorithm.keyLength == keyLength)
            return &algorithm;
    }
    return nullptr;
}

// --- Slots ---------------------------------------------------------------------------------------

SlotRecord* _cc_get_slot_info(ReaderRecord* reader, int slot) {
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

int cc_wait_for_event(ReaderRecord** readers, const int* slots, std::size_t count, unsigned events,
                      int* reader, unsigned* event, int timeout) {
    if (!readers || !slots || count == 0 || count > kMaxSlots || !readers[0])
        return CC_ERROR_INVALID_ARGUMENTS;
    const ReaderOperations* const operations = readers[0]->operations;
    if (!operations || !operations->wait_for_event)
        return CC_ERROR_NOT_SUPPORTED;
    SlotRecord* slotRecords[kMaxSlots];
    for (std::size_t i = 0; i < count; ++i) {
        slotRecords[i] = _cc_get_slot_info(readers[i], slots[i]);
        if (!slotRecords[i])
            return CC_ERROR_SLOT_NOT_FOUND;
    }
    return operations->wait_for_event(readers, slotRecords, count, events, reader, event, timeout);
}
