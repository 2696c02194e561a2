#include "P15ASN1Codec/Unused/configuration.h"

#include <strings.h>

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

using OwnedContext = std::unique_ptr<ConfigurationContext, CodecDeleter<ccconf_free>>;
using OwnedBlock = std::unique_ptr<ConfigurationBlock, CodecDeleter<ccconf_block_destroy>>;
using OwnedItem = std::unique_ptr<ConfigurationItem, CodecDeleter<ccconf_item_destroy>>;
using OwnedList = std::unique_ptr<ConfigurationList, CodecDeleter<ccconf_list_destroy>>;

bool IsSame(const char* a, const char* b) {
    return a && b && strcasecmp(a, b) == 0;
}

// False without memory. There may be no text.
bool CopyTo(char*& copy, const char* text) {
    copy = text ? CopyText(text, std::strlen(text)) : nullptr;
    return copy || !text;
}

template <class Block>
Block* OrRoot(const ConfigurationContext* context, Block* block) {
    return !block && context ? context->root : block;
}

const ConfigurationItem* FirstItem(const ConfigurationBlock* block) {
    return block ? block->items : nullptr;
}

// The item or one behind it.
template <class Item>
Item* FindItem(Item* item, int type, const char* key) {
    while (item && (item->type != type || !IsSame(item->key, key)))
        item = item->next;
    return item;
}

bool SetValue(ConfigurationItem& item, const void* value) {
    switch (item.type) {
    case CONFIGURATION_COMMENT:
        return CopyTo(item.comment, static_cast<const char*>(value));
    case CONFIGURATION_BLOCK:
        item.block = ccconf_block_copy(static_cast<const ConfigurationBlock*>(value));
        return item.block;
    case CONFIGURATION_VALUE:
        item.list = ccconf_list_copy(static_cast<const ConfigurationList*>(value));
        return item.list || !value;
    default:
        return false;
    }
}

OwnedItem NewItem(int type, const char* key, const void* value) {
    OwnedItem item(NewRecord<ConfigurationItem>());
    if (!item)
        return nullptr;
    item->type = type;
    return CopyTo(item->key, key) && SetValue(*item, value) ? std::move(item) : nullptr;
}

const void* ValueOf(const ConfigurationItem& item) {
    switch (item.type) {
    case CONFIGURATION_COMMENT:
        return item.comment;
    case CONFIGURATION_BLOCK:
        return item.block;
    default:
        return item.list;
    }
}

void RemoveValues(ConfigurationBlock& block, const char* key) {
    ConfigurationItem** place = &block.items;
    while (ConfigurationItem* const found = FindItem(*place, CONFIGURATION_VALUE, key)) {
        while (*place != found)
            place = &(*place)->next;
        *place = std::exchange(found->next, nullptr);
        ccconf_item_destroy(found);
    }
}

// --- Tables of settings --------------------------------------------------------------------------

// 0 when the entry can be used.
int CheckEntry(const ConfigurationEntry& entry, bool found) {
    if (entry.type < CONFIGURATION_ENTRY_BLOCK || entry.type > CONFIGURATION_ENTRY_STRING ||
        (entry.type > CONFIGURATION_ENTRY_STRINGS && entry.type < CONFIGURATION_ENTRY_BOOLEAN)) {
        std::fprintf(stderr, "invalid configuration type: %d\n", entry.type);
        return 1;
    }
    if (!found && (entry.flags & CONFIGURATION_ENTRY_MANDATORY) != 0) {
        std::fprintf(stderr, "mandatory configuration entry '%s' not found\n", entry.name);
        return 1;
    }
    return 0;
}

void Print(const ConfigurationContext* context, const ConfigurationEntry& entry) {
    if (!context || !context->debug)
        return;
    if (entry.type == CONFIGURATION_ENTRY_STRING)
        std::printf("%s = %s\n", entry.name, *static_cast<char**>(entry.value));
    else if (entry.type == CONFIGURATION_ENTRY_INTEGER || entry.type == CONFIGURATION_ENTRY_BOOLEAN)
        std::printf("%s = %i\n", entry.name, *static_cast<int*>(entry.value));
}

int ReadBlocks(ConfigurationContext* context, ConfigurationBlock* block,
               const ConfigurationEntry& entry) {
    const std::unique_ptr<ConfigurationBlock*, CodecDeleter<std::free>> found(
        ccconf_find_blocks(context, block, entry.name, nullptr));
    if (!found)
        return CC_ERROR_OUT_OF_MEMORY;
    int result = 0;
    for (ConfigurationBlock** next = found.get(); *next && result == 0; ++next)
        result = entry.handler(context, *next, &entry);
    return result;
}

int ReadEntry(ConfigurationContext* context, ConfigurationBlock* block,
              const ConfigurationEntry& entry) {
    switch (entry.type) {
    case CONFIGURATION_ENTRY_BLOCK:
        return ReadBlocks(context, block, entry);
    case CONFIGURATION_ENTRY_LIST:
        return entry.handler(context, block, &entry);
    case CONFIGURATION_ENTRY_STRINGS: {
        OwnedList copy(ccconf_list_copy(ccconf_find_list(block, entry.name)));
        if (!copy)
            return CC_ERROR_OUT_OF_MEMORY;
        ccconf_list_destroy(
            std::exchange(*static_cast<ConfigurationList**>(entry.value), copy.release()));
        return 0;
    }
    case CONFIGURATION_ENTRY_BOOLEAN:
        *static_cast<int*>(entry.value) = ccconf_get_bool(block, entry.name, 0);
        return 0;
    case CONFIGURATION_ENTRY_INTEGER:
        *static_cast<int*>(entry.value) = ccconf_get_int(block, entry.name, 0);
        return 0;
    default: {
        char* copy;
        if (!CopyTo(copy, ccconf_get_str(block, entry.name, "")))
            return CC_ERROR_OUT_OF_MEMORY;
        std::free(std::exchange(*static_cast<char**>(entry.value), copy));
        return 0;
    }
    }
}

int WriteBlock(ConfigurationContext* context, ConfigurationBlock* block,
               const ConfigurationEntry& entry) {
    ConfigurationBlock* const added = ccconf_block_add(context, block, entry.name, nullptr);
    return added ? entry.handler(context, added, &entry) : CC_ERROR_OUT_OF_MEMORY;
}

int WriteEntry(ConfigurationContext* context, ConfigurationBlock* block,
               const ConfigurationEntry& entry) {
    if (entry.type == CONFIGURATION_ENTRY_BLOCK)
        return WriteBlock(context, block, entry);
    RemoveValues(*block, entry.name);
    switch (entry.type) {
    case CONFIGURATION_ENTRY_LIST:
        return entry.handler(context, block, &entry);
    case CONFIGURATION_ENTRY_STRINGS:
        return ccconf_item_add(context, block, nullptr, CONFIGURATION_VALUE, entry.name,
                               *static_cast<ConfigurationList**>(entry.value))
                   ? 0
                   : CC_ERROR_OUT_OF_MEMORY;
    case CONFIGURATION_ENTRY_BOOLEAN:
        return ccconf_put_bool(block, entry.name, *static_cast<int*>(entry.value));
    case CONFIGURATION_ENTRY_INTEGER:
        return ccconf_put_int(block, entry.name, *static_cast<int*>(entry.value));
    default:
        return ccconf_put_str(block, entry.name, *static_cast<char**>(entry.value));
    }
}

} // namespace

// --- Trees ---------------------------------------------------------------------------------------

ConfigurationContext* ccconf_new(const char* name) {
    OwnedContext context(NewRecord<ConfigurationContext>());
    if (!context || !CopyTo(context->name, name))
        return nullptr;
    context->root = NewRecord<ConfigurationBlock>();
    return context->root ? context.release() : nullptr;
}

void ccconf_free(ConfigurationContext* context) {
    if (!context)
        return;
    ccconf_block_destroy(context->root);
    std::free(context->name);
    std::free(context);
}

ConfigurationBlock* ccconf_find_block(const ConfigurationContext* context,
                                      const ConfigurationBlock* block, const char* name) {
    const ConfigurationItem* const found =
        FindItem(FirstItem(OrRoot(context, block)), CONFIGURATION_BLOCK, name);
    return found ? found->block : nullptr;
}

ConfigurationBlock** ccconf_find_blocks(const ConfigurationContext* context,
                                        const ConfigurationBlock* block, const char* name,
                                        const char* subName) {
    const ConfigurationItem* const first = FirstItem(OrRoot(context, block));
    std::size_t count = 1;
    for (const ConfigurationItem* item = first; item; item = item->next)
        ++count;
    auto** const found =
        static_cast<ConfigurationBlock**>(std::calloc(count, sizeof(ConfigurationBlock*)));
    if (!found)
        return nullptr;
    ConfigurationBlock** end = found;
    for (const ConfigurationItem* item = FindItem(first, CONFIGURATION_BLOCK, name); item;
         item = FindItem(item->next, CONFIGURATION_BLOCK, name)) {
        const ConfigurationList* const names = item->block->names;
        if (!subName || (names && IsSame(names->value, subName)))
            *end++ = item->block;
    }
    return found;
}

const ConfigurationList* ccconf_find_list(const ConfigurationBlock* block, const char* key) {
    const ConfigurationItem* const found = FindItem(FirstItem(block), CONFIGURATION_VALUE, key);
    return found ? found->list : nullptr;
}

const char* ccconf_get_str(const ConfigurationBlock* block, const char* key,
                           const char* ifMissing) {
    const ConfigurationList* const list = ccconf_find_list(block, key);
    return list ? list->value : ifMissing;
}

int ccconf_get_int(const ConfigurationBlock* block, const char* key, int ifMissing) {
    const char* const text = ccconf_get_str(block, key, nullptr);
    return text ? static_cast<int>(std::strtol(text, nullptr, 0)) : ifMissing;
}

int ccconf_get_bool(const ConfigurationBlock* block, const char* key, int ifMissing) {
    const char* const text = ccconf_get_str(block, key, nullptr);
    return text ? *text != 0 && std::strchr("TtYy", *text) != nullptr : ifMissing;
}

int ccconf_put_str(ConfigurationBlock* block, const char* key, const char* value) {
    if (!block || !key || !value)
        return CC_ERROR_INVALID_ARGUMENTS;
    const ConfigurationList list{const_cast<char*>(value), nullptr};
    return ccconf_item_add(nullptr, block, nullptr, CONFIGURATION_VALUE, key, &list)
               ? 0
               : CC_ERROR_OUT_OF_MEMORY;
}

int ccconf_put_int(ConfigurationBlock* block, const char* key, int value) {
    char text[16];
    std::snprintf(text, sizeof text, "%i", value);
    return ccconf_put_str(block, key, text);
}

int ccconf_put_bool(ConfigurationBlock* block, const char* key, int value) {
    return ccconf_put_str(block, key, value ? "true" : "false");
}

ConfigurationItem* ccconf_item_add(ConfigurationContext* context, ConfigurationBlock* block,
                                   ConfigurationItem*, int type, const char* key,
                                   const void* value) {
    block = OrRoot(context, block);
    if (!block)
        return nullptr;
    OwnedItem added = NewItem(type, key, value);
    if (!added)
        return nullptr;
    if (type == CONFIGURATION_VALUE)
        if (ConfigurationItem* const known = FindItem(block->items, type, key)) {
            ConfigurationList** end = &known->list;
            while (*end)
                end = &(*end)->next;
            *end = std::exchange(added->list, nullptr);
            return known;
        }
    ConfigurationItem** end = &block->items;
    while (*end)
        end = &(*end)->next;
    return *end = added.release();
}

ConfigurationBlock* ccconf_block_add(ConfigurationContext* context, ConfigurationBlock* block,
                                     const char* key, const ConfigurationList* names) {
    const ConfigurationBlock empty{const_cast<ConfigurationList*>(names), nullptr};
    const ConfigurationItem* const added =
        ccconf_item_add(context, block, nullptr, CONFIGURATION_BLOCK, key, &empty);
    return added ? added->block : nullptr;
}

ConfigurationItem* ccconf_item_copy(const ConfigurationItem* item) {
    OwnedItem first;
    for (ConfigurationItem* last = nullptr; item; item = item->next) {
        OwnedItem copy = NewItem(item->type, item->key, ValueOf(*item));
        if (!copy)
            return nullptr;
        ConfigurationItem* const next = copy.get();
        if (last)
            last->next = copy.release();
        else
            first = std::move(copy);
        last = next;
    }
    return first.release();
}

void ccconf_item_destroy(ConfigurationItem* item) {
    while (item) {
        std::free(item->key);
        std::free(item->comment);
        ccconf_block_destroy(item->block);
        ccconf_list_destroy(item->list);
        std::free(std::exchange(item, item->next));
    }
}

ConfigurationBlock* ccconf_block_copy(const ConfigurationBlock* block) {
    OwnedBlock copy(block ? NewRecord<ConfigurationBlock>() : nullptr);
    if (!copy)
        return nullptr;
    copy->names = ccconf_list_copy(block->names);
    copy->items = ccconf_item_copy(block->items);
    const bool whole = (copy->names || !block->names) && (copy->items || !block->items);
    return whole ? copy.release() : nullptr;
}

void ccconf_block_destroy(ConfigurationBlock* block) {
    if (!block)
        return;
    ccconf_list_destroy(block->names);
    ccconf_item_destroy(block->items);
    std::free(block);
}

// --- Lists of values -----------------------------------------------------------------------------

ConfigurationList* ccconf_list_add(ConfigurationList** list, const char* value) {
    OwnedList added(NewRecord<ConfigurationList>());
    if (!added || !value || !CopyTo(added->value, value))
        return nullptr;
    while (*list)
        list = &(*list)->next;
    return *list = added.release();
}

ConfigurationList* ccconf_list_copy(const ConfigurationList* list) {
    ConfigurationList* copy = nullptr;
    for (ConfigurationList** end = &copy; list; list = list->next, end = &(*end)->next)
        if (!ccconf_list_add(end, list->value)) {
            ccconf_list_destroy(copy);
            return nullptr;
        }
    return copy;
}

void ccconf_list_destroy(ConfigurationList* list) {
    while (list) {
        std::free(list->value);
        std::free(std::exchange(list, list->next));
    }
}

std::size_t ccconf_list_array_length(const ConfigurationList* list) {
    std::size_t count = 0;
    for (; list; list = list->next)
        ++count;
    return count;
}

std::size_t ccconf_list_strings_length(const ConfigurationList* list) {
    std::size_t length = 0;
    for (; list; list = list->next)
        length += std::strlen(list->value) + 1;
    return length;
}

const char** ccconf_list_toarray(const ConfigurationList* list) {
    auto** const values = static_cast<const char**>(
        std::calloc(ccconf_list_array_length(list) + 1, sizeof(const char*)));
    if (!values)
        return nullptr;
    for (const char** end = values; list; list = list->next)
        *end++ = list->value;
    return values;
}

char* ccconf_list_strdup(const ConfigurationList* list, const char* separator) {
    try {
        std::string text;
        for (; list; list = list->next) {
            text += list->value;
            if (list->next && separator)
                text += separator;
        }
        return CopyText(text.data(), text.size());
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// --- Tables of settings --------------------------------------------------------------------------

int ccconf_parse_entries(ConfigurationContext* context, ConfigurationBlock* block,
                         ConfigurationEntry* table) {
    block = OrRoot(context, block);
    if (!table)
        return 1;
    for (ConfigurationEntry* entry = table; entry->name; ++entry) {
        entry->flags &= ~CONFIGURATION_ENTRY_PRESENT;
        const bool found = entry->type == CONFIGURATION_ENTRY_BLOCK
                               ? ccconf_find_block(context, block, entry->name) != nullptr
                               : ccconf_find_list(block, entry->name) != nullptr;
        if (const int result = CheckEntry(*entry, found))
            return result;
        if (!found)
            continue;
        if (const int result = ReadEntry(context, block, *entry))
            return result;
        entry->flags |= CONFIGURATION_ENTRY_PRESENT;
        Print(context, *entry);
    }
    return 0;
}

int ccconf_write_entries(ConfigurationContext* context, ConfigurationBlock* block,
                         const ConfigurationEntry* table) {
    block = OrRoot(context, block);
    if (!table || !block)
        return 1;
    for (const ConfigurationEntry* entry = table; entry->name; ++entry) {
        const bool present = (entry->flags & CONFIGURATION_ENTRY_PRESENT) != 0;
        if (const int result = CheckEntry(*entry, present))
            return result;
        if (!present)
            continue;
        if (const int result = WriteEntry(context, block, *entry))
            return result;
        Print(context, *entry);
    }
    return 0;
}
