// A tree of settings in memory: blocks that hold comments, lists of values, and further blocks.
//
// What is added is copied; the tree owns all that is in it. Keys are compared whatever their case.
// Functions that find something answer null when it isn't there, those that make something when
// there is no memory. Numbers that tell an error are those of errors.h.
#pragma once

#include <cstddef>

struct ConfigurationList;
struct ConfigurationItem;

enum ConfigurationItemType : int {
    CONFIGURATION_COMMENT = 0,
    CONFIGURATION_BLOCK = 1,
    CONFIGURATION_VALUE = 2,
};

struct ConfigurationBlock {
    ConfigurationList* names = nullptr; // of the block and its kind
    ConfigurationItem* items = nullptr;
};

struct ConfigurationList {
    char* value = nullptr;
    ConfigurationList* next = nullptr;
};

struct ConfigurationItem {
    int type = CONFIGURATION_COMMENT;
    char* key = nullptr;
    // The one of the item's type.
    char* comment = nullptr;
    ConfigurationBlock* block = nullptr;
    ConfigurationList* list = nullptr;
    ConfigurationItem* next = nullptr;
};

struct ConfigurationContext {
    char* name = nullptr; // of the source, may be null
    int debug = 0;        // the entry walkers print what they do
    ConfigurationBlock* root = nullptr;
};

struct ConfigurationEntry;

// For a block: called with each block of the name when reading, and with a new one to fill when
// writing. For a list: called with the block that has it, or gets it. A result other than 0 ends
// the walk.
using ConfigurationHandler = int (*)(ConfigurationContext* context, ConfigurationBlock* block,
                                     const ConfigurationEntry* entry);

enum ConfigurationEntryType : int {
    CONFIGURATION_ENTRY_BLOCK = 1, // by the handler
    CONFIGURATION_ENTRY_LIST = 2,  // by the handler
    // The value's variable is:
    CONFIGURATION_ENTRY_STRINGS = 3,  // ConfigurationList*
    CONFIGURATION_ENTRY_BOOLEAN = 11, // int
    CONFIGURATION_ENTRY_INTEGER = 12, // int
    CONFIGURATION_ENTRY_STRING = 13,  // char*, malloc memory
};

enum ConfigurationEntryFlag : unsigned {
    CONFIGURATION_ENTRY_MANDATORY = 0x1,
    CONFIGURATION_ENTRY_PRESENT = 0x2, // reading sets or clears it; writing takes only these
};

// A table of these, ended by one without a name, ties settings to variables.
struct ConfigurationEntry {
    const char* name = nullptr;
    int type = 0;
    unsigned flags = 0;
    void* value = nullptr; // the variable
    ConfigurationHandler handler = nullptr;
    void* arg = nullptr; // for the handler
};

extern "C" {

// --- Trees ---------------------------------------------------------------------------------------

ConfigurationContext* ccconf_new(const char* name);
void ccconf_free(ConfigurationContext* context);

// Functions with a context take its root when the block is null.

// The first one of that name.
ConfigurationBlock* ccconf_find_block(const ConfigurationContext* context,
                                      const ConfigurationBlock* block, const char* name);
// An array that ends with null, which the caller frees; with a sub-name (may be null) only the
// blocks whose first name it is.
ConfigurationBlock** ccconf_find_blocks(const ConfigurationContext* context,
                                        const ConfigurationBlock* block, const char* name,
                                        const char* subName);
const ConfigurationList* ccconf_find_list(const ConfigurationBlock* block, const char* key);

// The first value of the key's list.
const char* ccconf_get_str(const ConfigurationBlock* block, const char* key, const char* ifMissing);
// Also hexadecimal after 0x, and octal after 0.
int ccconf_get_int(const ConfigurationBlock* block, const char* key, int ifMissing);
// True for what begins like "true" or "yes".
int ccconf_get_bool(const ConfigurationBlock* block, const char* key, int ifMissing);

// Each appends to the key's list. 0 or an error.
int ccconf_put_str(ConfigurationBlock* block, const char* key, const char* value);
int ccconf_put_int(ConfigurationBlock* block, const char* key, int value);
int ccconf_put_bool(ConfigurationBlock* block, const char* key, int value);

// Appends to the block, and hands out what stands in the tree. The value is a text, a
// ConfigurationBlock or a ConfigurationList, by the type. Values go to the list that the key has
// already. `item` isn't used.
ConfigurationItem* ccconf_item_add(ConfigurationContext* context, ConfigurationBlock* block,
                                   ConfigurationItem* item, int type, const char* key,
                                   const void* value);
// An empty block; `names` may be null.
ConfigurationBlock* ccconf_block_add(ConfigurationContext* context, ConfigurationBlock* block,
                                     const char* key, const ConfigurationList* names);

// With all that is below, and the items that follow. Copies that stand in no tree are the caller's
// to destroy. Null is allowed.
ConfigurationItem* ccconf_item_copy(const ConfigurationItem* item);
void ccconf_item_destroy(ConfigurationItem* item);
ConfigurationBlock* ccconf_block_copy(const ConfigurationBlock* block);
void ccconf_block_destroy(ConfigurationBlock* block);

// --- Lists of values -----------------------------------------------------------------------------

// An empty list is null.

// The new element.
ConfigurationList* ccconf_list_add(ConfigurationList** list, const char* value);
ConfigurationList* ccconf_list_copy(const ConfigurationList* list);
void ccconf_list_destroy(ConfigurationList* list);
std::size_t ccconf_list_array_length(const ConfigurationList* list);
// Of all texts with their terminators.
std::size_t ccconf_list_strings_length(const ConfigurationList* list);
// An array that ends with null, which the caller frees; the texts stay the list's.
const char** ccconf_list_toarray(const ConfigurationList* list);
// One text, which the caller frees.
char* ccconf_list_strdup(const ConfigurationList* list, const char* separator);

// --- Tables of settings --------------------------------------------------------------------------

// Both end with 1 for no table, a mandatory entry that is missing, or an unknown type, and tell it
// on the standard error output; else with 0, an error, or what a handler answered.

// Variables of entries that are missing stay as they are. Texts and lists that are replaced are
// freed; the new ones are the caller's.
int ccconf_parse_entries(ConfigurationContext* context, ConfigurationBlock* block,
                         ConfigurationEntry* table);
// Replaces the values that a key has. Blocks are added.
int ccconf_write_entries(ConfigurationContext* context, ConfigurationBlock* block,
                         const ConfigurationEntry* table);
}
