// A tree of settings in memory: blocks that hold comments, lists of values, and further blocks.
//
// Texts and lists that are added are copied; the tree owns all that is in it. Keys are compared
// whatever their case. Functions that find something answer null when it isn't there.
#pragma once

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

extern "C" {

ConfigurationContext* ccconf_new(const char* name);
void ccconf_free(ConfigurationContext* context);

// Below the root when the block is null.
ConfigurationBlock* ccconf_find_block(const ConfigurationContext* context,
                                      const ConfigurationBlock* block, const char* name);
// An array that ends with null, which the caller frees; with a sub-name (may be null) only the
// blocks that have it.
ConfigurationBlock** ccconf_find_blocks(const ConfigurationContext* context,
                                        const ConfigurationBlock* block, const char* name,
                                        const char* subName);
const ConfigurationList* ccconf_find_list(const ConfigurationBlock* block, const char* key);

const char* ccconf_get_str(const ConfigurationBlock* block, const char* key, const char* ifMissing);
int ccconf_get_int(const ConfigurationBlock* block, const char* key, int ifMissing);
int ccconf_get_bool(const ConfigurationBlock* block, const char* key, int ifMissing);
}
