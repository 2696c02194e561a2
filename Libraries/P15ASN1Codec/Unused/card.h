// The way to a card for callers that have a driver for it: each function hands its arguments to the
// operation of the same purpose in the card's table.
//
// Results are numbers of octets, 0, or a negative number of errors.h. An operation that the table
// lacks is CC_ERROR_NOT_SUPPORTED, and so is all that needs a connection for a card without one.
#pragma once

#include "P15ASN1Codec/Unused/file.h"
#include "P15ASN1Codec/asn1-algorithm.h"
#include "P15ASN1Codec/dir.h"

struct ConfigurationBlock;
struct ConfigurationContext;
struct ReaderRecord;

constexpr std::size_t kMaxAtr = 33;
constexpr std::size_t kMaxSlots = 64;
constexpr std::size_t kMaxPin = 256;
constexpr unsigned kCardMagic = 0x27182818;

// --- Commands ------------------------------------------------------------------------------------

struct ApduRecord {
    int commandCase = 0;
    int cla = 0;
    int ins = 0;
    int p1 = 0;
    int p2 = 0;
    std::size_t lc = 0;
    std::size_t le = 0;
    const std::uint8_t* data = nullptr;
    std::size_t dataLength = 0;
    std::uint8_t* response = nullptr;
    std::size_t responseLength = 0;
    unsigned sw1 = 0;
    unsigned sw2 = 0;
};

enum PinCommandType : int {
    PIN_COMMAND_VERIFY = 0,
    PIN_COMMAND_CHANGE = 1,
    PIN_COMMAND_UNBLOCK = 2
};
enum PinCommandFlag : unsigned { PIN_COMMAND_USE_PINPAD = 0x1, PIN_COMMAND_NEEDS_PADDING = 0x2 };
enum PinEncoding : int { PIN_ENCODING_ASCII = 0, PIN_ENCODING_BCD = 1, PIN_ENCODING_GLP = 2 };

// A PIN, or the reader's prompt for it. Nothing here is owned.
struct PinInput {
    const char* prompt = nullptr;
    const std::uint8_t* data = nullptr;
    std::size_t length = 0;
    std::size_t minLength = 0;
    std::size_t maxLength = 0; // 0: no limit
    PinEncoding encoding = PIN_ENCODING_ASCII;
    std::size_t padLength = 0;
    std::uint8_t padChar = 0;
};

constexpr unsigned kPinMethod = 1; // what the card calls a card holder's PIN

struct PinCommand {
    PinCommandType command = PIN_COMMAND_VERIFY;
    unsigned flags = 0;
    unsigned pinType = 0; // the authentication method
    int pinReference = 0;
    PinInput pin1;
    PinInput pin2; // the new PIN
};

// As the driver defines it.
struct SecurityEnvironment;

// --- Drivers and readers -------------------------------------------------------------------------

struct CardOperations {
    int (*match)(cc_card*) = nullptr; // positive when the driver knows the card
    int (*init)(cc_card*) = nullptr;
    int (*finish)(cc_card*) = nullptr;
    int (*select_file)(cc_card*, const P15Path*, FileRecord**) = nullptr;
    int (*read_binary)(cc_card*, unsigned, std::uint8_t*, std::size_t, unsigned long) = nullptr;
    int (*write_binary)(cc_card*, unsigned, const std::uint8_t*, std::size_t,
                        unsigned long) = nullptr;
    int (*update_binary)(cc_card*, unsigned, const std::uint8_t*, std::size_t,
                         unsigned long) = nullptr;
    int (*read_record)(cc_card*, unsigned, std::uint8_t*, std::size_t, unsigned long) = nullptr;
    int (*write_record)(cc_card*, unsigned, const std::uint8_t*, std::size_t,
                        unsigned long) = nullptr;
    int (*append_record)(cc_card*, const std::uint8_t*, std::size_t, unsigned long) = nullptr;
    int (*update_record)(cc_card*, unsigned, const std::uint8_t*, std::size_t,
                         unsigned long) = nullptr;
    int (*delete_record)(cc_card*, unsigned) = nullptr;
    int (*list_files)(cc_card*, std::uint8_t*, std::size_t) = nullptr;
    int (*create_file)(cc_card*, FileRecord*) = nullptr;
    int (*delete_file)(cc_card*, const P15Path*) = nullptr;
    int (*get_data)(cc_card*, unsigned, std::uint8_t*, std::size_t) = nullptr;
    int (*put_data)(cc_card*, unsigned, const std::uint8_t*, std::size_t) = nullptr;
    int (*get_challenge)(cc_card*, std::uint8_t*, std::size_t) = nullptr;
    int (*check_sw)(cc_card*, unsigned, unsigned) = nullptr;
    int (*card_ctl)(cc_card*, unsigned long, void*) = nullptr;
    int (*set_security_env)(cc_card*, const SecurityEnvironment*, int) = nullptr;
    int (*restore_security_env)(cc_card*, int) = nullptr;
    int (*decipher)(cc_card*, const std::uint8_t*, std::size_t, std::uint8_t*,
                    std::size_t) = nullptr;
    int (*compute_signature)(cc_card*, const std::uint8_t*, std::size_t, std::uint8_t*,
                             std::size_t) = nullptr;
    int (*logout)(cc_card*) = nullptr;
    // Either the first, or the three others; `triesLeft` may be null.
    int (*pin_cmd)(cc_card*, PinCommand*, int* triesLeft) = nullptr;
    int (*verify)(cc_card*, unsigned type, int reference, const std::uint8_t* pin, std::size_t,
                  int* triesLeft) = nullptr;
    int (*change_reference_data)(cc_card*, unsigned type, int reference, const std::uint8_t* old,
                                 std::size_t, const std::uint8_t* pin, std::size_t,
                                 int* triesLeft) = nullptr;
    int (*reset_retry_counter)(cc_card*, unsigned type, int reference, const std::uint8_t* puk,
                               std::size_t, const std::uint8_t* pin, std::size_t) = nullptr;
};

// An answer to reset in hexadecimal digits with ":" between the octets.
struct AtrEntry {
    const char* atr = nullptr; // null ends a table
    const char* mask = nullptr;
    const char* name = nullptr;
    int type = 0;
    unsigned long flags = 0;
    ConfigurationBlock* block = nullptr; // not owned
};

struct CardDriver {
    const CardOperations* operations = nullptr;
    AtrEntry* atrs = nullptr; // owned: those of _cc_add_atr
    std::size_t atrCount = 0;
};

struct SlotRecord {
    int id = 0;
    unsigned long flags = 0;
    std::uint8_t atr[kMaxAtr] = {};
    std::size_t atrLength = 0;
    // What _cc_parse_atr found.
    const std::uint8_t* historicalBytes = nullptr; // within `atr`
    std::size_t historicalLength = 0;
    int fi = 0;           // this and the next two are 0 for reserved codes
    int maxFrequency = 0; // in kHz
    int di = 0;
    int extraGuardTime = 0;
    unsigned supportedProtocols = 0; // bit n: T=n
    unsigned defaultProtocol = 0;    // its bit
};

enum SlotFlag : unsigned long { SLOT_HAS_PINPAD = 0x1 };

struct ReaderOperations {
    int (*connect)(ReaderRecord*, SlotRecord*) = nullptr;
    int (*disconnect)(ReaderRecord*, SlotRecord*) = nullptr;
    int (*lock)(ReaderRecord*, SlotRecord*) = nullptr;
    int (*unlock)(ReaderRecord*, SlotRecord*) = nullptr;
    int (*detect_card_presence)(ReaderRecord*, SlotRecord*) = nullptr;
    int (*wait_for_event)(ReaderRecord**, SlotRecord**, std::size_t, unsigned events, int* reader,
                          unsigned* event, int timeout) = nullptr;
};

struct ReaderRecord {
    CodecContext* context = nullptr;
    const ReaderOperations* operations = nullptr;
    SlotRecord* slots = nullptr;
    std::size_t slotCount = 0;
};

// Locks and threads as the program has them; each may be null.
struct ThreadOperations {
    int (*create_mutex)(void** mutex) = nullptr;
    int (*lock_mutex)(void* mutex) = nullptr;
    int (*unlock_mutex)(void* mutex) = nullptr;
    int (*destroy_mutex)(void* mutex) = nullptr;
    unsigned long (*thread_id)(void) = nullptr;
};

// What callers give to every function. Nothing here is owned.
struct CodecContext {
    int debug = 0;
    int suppressErrors = 0;
    ConfigurationContext* configuration = nullptr;
    ConfigurationBlock* const* blocks = nullptr;
    std::size_t blockCount = 0;
    CardDriver* forcedDriver = nullptr;
    CardDriver* const* drivers = nullptr;
    std::size_t driverCount = 0;
    const ThreadOperations* threads = nullptr;
};

struct CardAlgorithm {
    unsigned algorithm = 0; // an AlgorithmNumber
    unsigned keyLength = 0;
    unsigned long flags = 0;
};

// What a card has beside its applications.
struct CardConnection {
    FileRecord* efDir = nullptr; // owned
    ReaderRecord* reader = nullptr;
    SlotRecord* slot = nullptr;
    int type = 0;
    int cla = 0;
    std::size_t maxSendSize = 0; // 0: no limit
    std::size_t maxReceiveSize = 0;
    std::uint8_t atr[kMaxAtr] = {};
    std::size_t atrLength = 0;
    CardOperations operations;
    CardDriver* driver = nullptr;
    void* driverData = nullptr;          // malloc memory, freed with the card
    CardAlgorithm* algorithms = nullptr; // owned
    std::size_t algorithmCount = 0;
    int lockCount = 0;
    P15Path currentPath;
    void* mutex = nullptr;
    unsigned magic = 0; // kCardMagic while it is connected
};

extern "C" {

// --- Files ---------------------------------------------------------------------------------------

// `file` (may be null) gets a description that the caller frees.
int cc_select_file(cc_card* card, const P15Path* path, FileRecord** file);
// Data that are too long for one command go in pieces, under the card's lock.
int cc_read_binary(cc_card* card, unsigned index, std::uint8_t* data, std::size_t length,
                   unsigned long flags);
int cc_write_binary(cc_card* card, unsigned index, const std::uint8_t* data, std::size_t length,
                    unsigned long flags);
int cc_update_binary(cc_card* card, unsigned index, const std::uint8_t* data, std::size_t length,
                     unsigned long flags);
int cc_read_record(cc_card* card, unsigned number, std::uint8_t* data, std::size_t length,
                   unsigned long flags);
int cc_write_record(cc_card* card, unsigned number, const std::uint8_t* data, std::size_t length,
                    unsigned long flags);
int cc_append_record(cc_card* card, const std::uint8_t* data, std::size_t length,
                     unsigned long flags);
int cc_update_record(cc_card* card, unsigned number, const std::uint8_t* data, std::size_t length,
                     unsigned long flags);
int cc_delete_record(cc_card* card, unsigned number);
int cc_list_files(cc_card* card, std::uint8_t* data, std::size_t length);
int cc_create_file(cc_card* card, FileRecord* file);
int cc_delete_file(cc_card* card, const P15Path* path);
int cc_get_data(cc_card* card, unsigned tag, std::uint8_t* data, std::size_t length);
int cc_put_data(cc_card* card, unsigned tag, const std::uint8_t* data, std::size_t length);
int cc_get_challenge(cc_card* card, std::uint8_t* data, std::size_t length);
int cc_check_sw(cc_card* card, unsigned sw1, unsigned sw2);
int cc_card_ctl(cc_card* card, unsigned long command, void* arg);
void cc_format_apdu(cc_card* card, ApduRecord* apdu, int commandCase, int ins, int p1, int p2);

// --- Keys and PINs -------------------------------------------------------------------------------

int cc_set_security_env(cc_card* card, const SecurityEnvironment* environment, int number);
int cc_restore_security_env(cc_card* card, int number);
int cc_decipher(cc_card* card, const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                std::size_t outLength);
int cc_compute_signature(cc_card* card, const std::uint8_t* data, std::size_t length,
                         std::uint8_t* out, std::size_t outLength);
int cc_logout(cc_card* card);
int cc_pin_cmd(cc_card* card, PinCommand* command, int* triesLeft);
int cc_verify(cc_card* card, unsigned type, int reference, const std::uint8_t* pin,
              std::size_t length, int* triesLeft);
int cc_change_reference_data(cc_card* card, unsigned type, int reference, const std::uint8_t* old,
                             std::size_t oldLength, const std::uint8_t* pin, std::size_t length,
                             int* triesLeft);
int cc_reset_retry_counter(cc_card* card, unsigned type, int reference, const std::uint8_t* puk,
                           std::size_t pukLength, const std::uint8_t* pin, std::size_t length);
// The PIN as it goes to the card, with `pad` filled up to its length there: the octets written.
// PIN_ENCODING_GLP is a whole block of 8 octets. The caller clears them after use.
int cc_build_pin(std::uint8_t* out, std::size_t size, const PinInput* pin, int pad);

// PINs of the card's directory. `triesLeft` of the record is kept up to date where the card tells
// it. With a reader that has a PIN pad, the user types there, and what is given here isn't used.
int cc_pkcs15_verify_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* pin,
                         std::size_t length);
int cc_pkcs15_change_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* old,
                         std::size_t oldLength, const std::uint8_t* pin, std::size_t length);
// The PUK's lengths and form are those of the PIN object that the directory names for it, or else
// of the PIN.
int cc_pkcs15_unblock_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* puk,
                          std::size_t pukLength, const std::uint8_t* pin, std::size_t length);

// --- Life and locks of a card --------------------------------------------------------------------

// Takes the context's forced driver, or one whose table has the card's answer to reset, or one
// whose `match` accepts the card. CC_ERROR_INVALID_CARD when there is none.
int cc_connect_card(ReaderRecord* reader, int slot, cc_card** card);
// Frees the card. One that is locked is refused.
int cc_disconnect_card(cc_card* card);
int cc_card_valid(const cc_card* card);
// Counted: as many unlocks as locks. The last unlock logs out of the card: callers that verify a
// PIN hold a lock until they are done.
int cc_lock(cc_card* card);
int cc_unlock(cc_card* card);

int _cc_card_add_algorithm(cc_card* card, const CardAlgorithm* algorithm);
int _cc_card_add_rsa_alg(cc_card* card, unsigned keyLength, unsigned long flags);
const CardAlgorithm* _cc_card_find_rsa_alg(const cc_card* card, unsigned keyLength);

// Null when the reader has no such slot.
SlotRecord* _cc_get_slot_info(ReaderRecord* reader, int slot);
int cc_detect_card_presence(ReaderRecord* reader, int slot);
// For slots `slots[i]` of `readers[i]`, which have the same kind of reader. At most kMaxSlots.
int cc_wait_for_event(ReaderRecord** readers, const int* slots, std::size_t count, unsigned events,
                      int* reader, unsigned* event, int timeout);

void cc_ctx_suppress_errors_on(CodecContext* context);
void cc_ctx_suppress_errors_off(CodecContext* context);
int cc_mutex_create(const CodecContext* context, void** mutex);
int cc_mutex_lock(const CodecContext* context, void* mutex);
int cc_mutex_unlock(const CodecContext* context, void* mutex);
int cc_mutex_destroy(const CodecContext* context, void* mutex);
unsigned long cc_thread_id(const CodecContext* context);

// --- Answers to reset ----------------------------------------------------------------------------

// Fills the slot's values from its `atr`.
int _cc_parse_atr(CodecContext* context, SlotRecord* slot);
// The index of the first entry that matches, or -1.
int match_atr_table(CodecContext* context, const AtrEntry* table, const std::uint8_t* atr,
                    std::size_t length);
// The same, and the entry's card type.
int _cc_match_atr(cc_card* card, const AtrEntry* table, int* type);
// That of the first entry that matches, of one driver, or of all when it is null.
ConfigurationBlock* _cc_match_atr_block(CodecContext* context, const CardDriver* driver,
                                        const std::uint8_t* atr, std::size_t length);
// Copies the entry with its texts.
int _cc_add_atr(CodecContext* context, CardDriver* driver, const AtrEntry* entry);
void _cc_free_atr(CodecContext* context, CardDriver* driver);
// 1 when the configuration tells one, as a bit; raw is bit 12.
int _cc_check_forced_protocol(CodecContext* context, const std::uint8_t* atr, std::size_t length,
                              unsigned* protocol);
// In the context's blocks: the last one, or with priority the first.
ConfigurationBlock* cc_get_conf_block(CodecContext* context, const char* name, const char* name2,
                                      int priority);
}
