#include <strings.h>

#include <algorithm>
#include <cstring>

#include "P15ASN1Codec/Unused/card-internal.h"
#include "P15ASN1Codec/Unused/configuration.h"
#include "P15ASN1Codec/asn1-internal.h"

namespace {

constexpr unsigned kRawProtocol = 12;
constexpr unsigned kNoProtocol = 15; // announces interface octets for all protocols

// By the halves of TA1.
constexpr struct {
    int fi;
    int maxFrequency;
} kClocks[16] = {{372, 4000},   {372, 5000},   {558, 6000},   {744, 8000},
                 {1116, 12000}, {1488, 16000}, {1860, 20000}, {0, 0},
                 {0, 0},        {512, 5000},   {768, 7500},   {1024, 10000},
                 {1536, 15000}, {2048, 20000}, {0, 0},        {0, 0}};
constexpr int kRates[16] = {0, 1, 2, 4, 8, 16, 32, 64, 12, 20};
constexpr std::uint8_t kDefaultTa1 = 0x11;

class AtrReader {
public:
    explicit AtrReader(const SlotRecord& slot)
        : m_next(slot.atr), m_end(slot.atr + std::min(slot.atrLength, kMaxAtr)) {}

    std::size_t Left() const { return static_cast<std::size_t>(m_end - m_next); }
    const std::uint8_t* Position() const { return m_next; }
    // False at the end.
    bool Next(std::uint8_t& octet) {
        if (m_next == m_end)
            return false;
        octet = *m_next++;
        return true;
    }

private:
    const std::uint8_t* m_next;
    const std::uint8_t* m_end;
};

void AddProtocol(SlotRecord& slot, unsigned protocol) {
    if (protocol == kNoProtocol)
        return;
    slot.supportedProtocols |= 1u << protocol;
    if (slot.defaultProtocol == 0)
        slot.defaultProtocol = 1u << protocol;
}

// Groups of up to four octets. The upper half of the octet before a group tells which it has.
bool ReadInterfaceOctets(AtrReader& atr, SlotRecord& slot, std::uint8_t announcement) {
    std::uint8_t ta1 = kDefaultTa1;
    std::uint8_t guardTime = 0;
    for (bool first = true; announcement >> 4 != 0; first = false) {
        std::uint8_t group[4] = {};
        for (unsigned i = 0; i < 4; ++i)
            if ((announcement >> (4 + i) & 1) != 0 && !atr.Next(group[i]))
                return false;
        if (first && (announcement & 0x10) != 0)
            ta1 = group[0];
        if (first)
            guardTime = group[2];
        if ((announcement & 0x80) != 0)
            AddProtocol(slot, group[3] & 0x0F);
        announcement = group[3];
    }
    if (slot.supportedProtocols == 0)
        AddProtocol(slot, 0);
    slot.fi = kClocks[ta1 >> 4].fi;
    slot.maxFrequency = kClocks[ta1 >> 4].maxFrequency;
    slot.di = kRates[ta1 & 0x0F];
    slot.extraGuardTime = guardTime;
    return true;
}

// `text` is the answer to reset in the form of the entries.
bool Matches(const AtrEntry& entry, const char* text, const std::uint8_t* atr, std::size_t length) {
    if (std::strlen(entry.atr) != std::strlen(text))
        return false;
    if (strcasecmp(entry.atr, text) == 0)
        return true;
    std::uint8_t wanted[kMaxAtr], mask[kMaxAtr];
    std::size_t wantedLength = sizeof wanted, maskLength = sizeof mask;
    if (!entry.mask || cc_hex_to_bin(entry.atr, wanted, &wantedLength) < 0 ||
        cc_hex_to_bin(entry.mask, mask, &maskLength) < 0 || wantedLength != length ||
        maskLength != length)
        return false;
    for (std::size_t i = 0; i < length; ++i)
        if ((atr[i] & mask[i]) != wanted[i])
            return false;
    return true;
}

void FreeTexts(const AtrEntry& entry) {
    for (const char* text : {entry.atr, entry.mask, entry.name})
        std::free(const_cast<char*>(text));
}

} // namespace

int _cc_parse_atr(CodecContext*, SlotRecord* slot) {
    AtrReader atr(*slot);
    slot->historicalBytes = nullptr;
    slot->historicalLength = 0;
    slot->supportedProtocols = slot->defaultProtocol = 0;
    std::uint8_t convention, format;
    if (!atr.Next(convention) || (convention != 0x3B && convention != 0x3F) || !atr.Next(format) ||
        !ReadInterfaceOctets(atr, *slot, format))
        return CC_ERROR_INTERNAL;
    const std::size_t historicalLength = format & 0x0F;
    if (historicalLength > atr.Left())
        return CC_ERROR_INTERNAL;
    slot->historicalBytes = atr.Position();
    slot->historicalLength = historicalLength;
    return 0;
}

int match_atr_table(CodecContext*, const AtrEntry* table, const std::uint8_t* atr,
                    std::size_t length) {
    char text[3 * kMaxAtr];
    if (!table || !atr || cc_bin_to_hex(atr, length, text, sizeof text, ':') < 0)
        return -1;
    for (int i = 0; table[i].atr; ++i)
        if (Matches(table[i], text, atr, length))
            return i;
    return -1;
}

int _cc_match_atr(cc_card* card, const AtrEntry* table, int* type) {
    const CardConnection* const connection = card->connection;
    if (!connection)
        return -1;
    const int index = match_atr_table(card->context, table, connection->atr, connection->atrLength);
    if (index >= 0 && type)
        *type = table[index].type;
    return index;
}

ConfigurationBlock* _cc_match_atr_block(CodecContext* context, const CardDriver* driver,
                                        const std::uint8_t* atr, std::size_t length) {
    if (driver) {
        const int index = match_atr_table(context, driver->atrs, atr, length);
        return index < 0 ? nullptr : driver->atrs[index].block;
    }
    for (std::size_t i = 0; context && i < context->driverCount; ++i)
        if (match_atr_table(context, context->drivers[i]->atrs, atr, length) >= 0)
            return _cc_match_atr_block(context, context->drivers[i], atr, length);
    return nullptr;
}

int _cc_add_atr(CodecContext*, CardDriver* driver, const AtrEntry* entry) {
    if (!driver || !entry || !entry->atr)
        return CC_ERROR_INVALID_ARGUMENTS;
    AtrEntry copy = *entry;
    bool copied = true;
    for (const char* AtrEntry::*text : {&AtrEntry::atr, &AtrEntry::mask, &AtrEntry::name})
        if (const char* const source = entry->*text) {
            copy.*text = CopyText(source, std::strlen(source));
            copied = copied && copy.*text;
        }
    if (copied && AppendToArray(driver->atrs, driver->atrCount, copy))
        return 0;
    FreeTexts(copy);
    return CC_ERROR_OUT_OF_MEMORY;
}

void _cc_free_atr(CodecContext*, CardDriver* driver) {
    for (std::size_t i = 0; i < driver->atrCount; ++i)
        FreeTexts(driver->atrs[i]);
    std::free(driver->atrs);
    driver->atrs = nullptr;
    driver->atrCount = 0;
}

int _cc_check_forced_protocol(CodecContext* context, const std::uint8_t* atr, std::size_t length,
                              unsigned* protocol) {
    static constexpr struct {
        const char* name;
        unsigned protocol;
    } kProtocols[] = {{"t0", 0}, {"t1", 1}, {"raw", kRawProtocol}};
    const char* const forced =
        ccconf_get_str(_cc_match_atr_block(context, nullptr, atr, length), "force_protocol", "");
    for (const auto& known : kProtocols)
        if (strcasecmp(forced, known.name) == 0) {
            *protocol = 1u << known.protocol;
            return 1;
        }
    return 0;
}

ConfigurationBlock* cc_get_conf_block(CodecContext* context, const char* name, const char* name2,
                                      int priority) {
    ConfigurationBlock* found = nullptr;
    for (std::size_t i = 0; context && i < context->blockCount; ++i) {
        ConfigurationBlock** const blocks =
            ccconf_find_blocks(context->configuration, context->blocks[i], name, name2);
        for (ConfigurationBlock** next = blocks; next && *next && !(found && priority); ++next)
            found = *next;
        std::free(blocks);
    }
    return found;
}
