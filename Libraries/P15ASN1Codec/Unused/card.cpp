#include "P15ASN1Codec/Unused/card.h"

#include <algorithm>

#include "P15ASN1Codec/Unused/card-internal.h"

namespace {

template <class Argument>
int RunThreadOperation(const CodecContext* context, int (*ThreadOperations::*operation)(Argument),
                       Argument mutex) {
    if (!context)
        return CC_ERROR_INVALID_ARGUMENTS;
    const bool known = context->threads && context->threads->*operation;
    return known ? (context->threads->*operation)(mutex) : 0;
}

// A card without a reader, or a reader without the operation, needs none.
int RunReaderOperation(const CardConnection& connection,
                       int (*ReaderOperations::*operation)(ReaderRecord*, SlotRecord*)) {
    ReaderRecord* const reader = connection.reader;
    const bool known = reader && reader->operations && reader->operations->*operation;
    return known ? (reader->operations->*operation)(reader, connection.slot) : 0;
}

int LockMutex(cc_card* card) {
    return cc_mutex_lock(card->context, card->connection->mutex);
}
int UnlockMutex(cc_card* card) {
    return cc_mutex_unlock(card->context, card->connection->mutex);
}
using MutexLock = ScopedLock<LockMutex, UnlockMutex>;

// In pieces of at most `limit` octets (0: no limit). The octets transferred.
template <class Octet>
int Transfer(int (*CardOperations::*operation)(cc_card*, unsigned, Octet*, std::size_t,
                                               unsigned long),
             std::size_t CardConnection::*limit, cc_card* card, unsigned index, Octet* data,
             std::size_t length, unsigned long flags) {
    if (!card)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (length == 0)
        return 0;
    const std::size_t piece = card->connection ? card->connection->*limit : 0;
    if (piece == 0 || length <= piece)
        return Forward(operation, card, index, data, length, flags);

    const CardLock lock(card);
    if (lock.Result() < 0)
        return lock.Result();
    std::size_t done = 0;
    while (done < length) {
        const int count = Forward(operation, card, index + static_cast<unsigned>(done), data + done,
                                  std::min(piece, length - done), flags);
        if (count < 0)
            return count;
        if (count == 0)
            break;
        done += static_cast<std::size_t>(count);
    }
    return static_cast<int>(done);
}

// Two octets for each file, and the master file only at the start.
bool IsFilePath(const P15Path& path) {
    if (path.length % 2 != 0)
        return false;
    for (std::size_t i = 2; i < path.length; i += 2)
        if (path.value[i] == 0x3F && path.value[i + 1] == 0x00)
            return false;
    return true;
}

} // namespace

// --- Files ---------------------------------------------------------------------------------------

int cc_select_file(cc_card* card, const P15Path* path, FileRecord** file) {
    if (!path || path->length > sizeof path->value || (path->type == PATH && !IsFilePath(*path)))
        return CC_ERROR_INVALID_ARGUMENTS;
    const int result = Forward(&CardOperations::select_file, card, path, file);
    if (result == 0 && file && *file)
        (*file)->path = *path;
    return result;
}

int cc_read_binary(cc_card* card, unsigned index, std::uint8_t* data, std::size_t length,
                   unsigned long flags) {
    return Transfer(&CardOperations::read_binary, &CardConnection::maxReceiveSize, card, index,
                    data, length, flags);
}

int cc_write_binary(cc_card* card, unsigned index, const std::uint8_t* data, std::size_t length,
                    unsigned long flags) {
    return Transfer(&CardOperations::write_binary, &CardConnection::maxSendSize, card, index, data,
                    length, flags);
}

int cc_update_binary(cc_card* card, unsigned index, const std::uint8_t* data, std::size_t length,
                     unsigned long flags) {
    return Transfer(&CardOperations::update_binary, &CardConnection::maxSendSize, card, index, data,
                    length, flags);
}

int cc_read_record(cc_card* card, unsigned number, std::uint8_t* data, std::size_t length,
                   unsigned long flags) {
    return Forward(&CardOperations::read_record, card, number, data, length, flags);
}

int cc_write_record(cc_card* card, unsigned number, const std::uint8_t* data, std::size_t length,
                    unsigned long flags) {
    return Forward(&CardOperations::write_record, card, number, data, length, flags);
}

int cc_append_record(cc_card* card, const std::uint8_t* data, std::size_t length,
                     unsigned long flags) {
    return Forward(&CardOperations::append_record, card, data, length, flags);
}

int cc_update_record(cc_card* card, unsigned number, const std::uint8_t* data, std::size_t length,
                     unsigned long flags) {
    return Forward(&CardOperations::update_record, card, number, data, length, flags);
}

int cc_delete_record(cc_card* card, unsigned number) {
    return Forward(&CardOperations::delete_record, card, number);
}

int cc_list_files(cc_card* card, std::uint8_t* data, std::size_t length) {
    return Forward(&CardOperations::list_files, card, data, length);
}

int cc_create_file(cc_card* card, FileRecord* file) {
    return Forward(&CardOperations::create_file, card, file);
}

int cc_delete_file(cc_card* card, const P15Path* path) {
    return Forward(&CardOperations::delete_file, card, path);
}

int cc_get_data(cc_card* card, unsigned tag, std::uint8_t* data, std::size_t length) {
    return Forward(&CardOperations::get_data, card, tag, data, length);
}

int cc_put_data(cc_card* card, unsigned tag, const std::uint8_t* data, std::size_t length) {
    return Forward(&CardOperations::put_data, card, tag, data, length);
}

int cc_get_challenge(cc_card* card, std::uint8_t* data, std::size_t length) {
    return Forward(&CardOperations::get_challenge, card, data, length);
}

int cc_check_sw(cc_card* card, unsigned sw1, unsigned sw2) {
    return Forward(&CardOperations::check_sw, card, sw1, sw2);
}

int cc_card_ctl(cc_card* card, unsigned long command, void* arg) {
    return Forward(&CardOperations::card_ctl, card, command, arg);
}

void cc_format_apdu(cc_card* card, ApduRecord* apdu, int commandCase, int ins, int p1, int p2) {
    *apdu = ApduRecord();
    apdu->commandCase = commandCase;
    apdu->cla = card->connection ? card->connection->cla : 0;
    apdu->ins = ins;
    apdu->p1 = p1;
    apdu->p2 = p2;
}

// --- Keys and PINs -------------------------------------------------------------------------------

int cc_set_security_env(cc_card* card, const SecurityEnvironment* environment, int number) {
    return Forward(&CardOperations::set_security_env, card, environment, number);
}

int cc_restore_security_env(cc_card* card, int number) {
    return Forward(&CardOperations::restore_security_env, card, number);
}

int cc_decipher(cc_card* card, const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                std::size_t outLength) {
    return Forward(&CardOperations::decipher, card, data, length, out, outLength);
}

int cc_compute_signature(cc_card* card, const std::uint8_t* data, std::size_t length,
                         std::uint8_t* out, std::size_t outLength) {
    return Forward(&CardOperations::compute_signature, card, data, length, out, outLength);
}

int cc_logout(cc_card* card) {
    const int result = Forward(&CardOperations::logout, card);
    return result == CC_ERROR_NOT_SUPPORTED ? 0 : result;
}

// --- Locks ---------------------------------------------------------------------------------------

int cc_card_valid(const cc_card* card) {
    return card && card->connection && card->connection->magic == kCardMagic;
}

void cc_ctx_suppress_errors_on(CodecContext* context) {
    if (context)
        ++context->suppressErrors;
}

void cc_ctx_suppress_errors_off(CodecContext* context) {
    if (context)
        --context->suppressErrors;
}

int cc_mutex_create(const CodecContext* context, void** mutex) {
    return RunThreadOperation(context, &ThreadOperations::create_mutex, mutex);
}

int cc_mutex_lock(const CodecContext* context, void* mutex) {
    return RunThreadOperation(context, &ThreadOperations::lock_mutex, mutex);
}

int cc_mutex_unlock(const CodecContext* context, void* mutex) {
    return RunThreadOperation(context, &ThreadOperations::unlock_mutex, mutex);
}

int cc_mutex_destroy(const CodecContext* context, void* mutex) {
    return RunThreadOperation(context, &ThreadOperations::destroy_mutex, mutex);
}

unsigned long cc_thread_id(const CodecContext* context) {
    const bool known = context && context->threads && context->threads->thread_id;
    return known ? context->threads->thread_id() : 0;
}

int cc_lock(cc_card* card) {
    if (!card)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (!card->connection)
        return CC_ERROR_NOT_SUPPORTED;
    const MutexLock mutex(card);
    if (mutex.Result() < 0)
        return mutex.Result();
    CardConnection& connection = *card->connection;
    if (connection.lockCount == 0) {
        const int result = RunReaderOperation(connection, &ReaderOperations::lock);
        if (result < 0)
            return result;
    }
    ++connection.lockCount;
    return 0;
}

int cc_unlock(cc_card* card) {
    if (!card || !card->connection)
        return CC_ERROR_INVALID_ARGUMENTS;
    CardConnection& connection = *card->connection;
    {
        const MutexLock mutex(card);
        if (mutex.Result() < 0)
            return mutex.Result();
        if (connection.lockCount == 0)
            return CC_ERROR_INVALID_ARGUMENTS;
        if (connection.lockCount > 1) {
            --connection.lockCount;
            return 0;
        }
    }
    // A driver's logout may ask for the lock itself. So the mutex is free, and the lock still held.
    cc_logout(card);
    const MutexLock mutex(card);
    if (mutex.Result() < 0)
        return mutex.Result();
    // Another thread may have taken the lock meanwhile.
    if (--connection.lockCount != 0)
        return 0;
    connection.currentPath = P15Path();
    return std::min(RunReaderOperation(connection, &ReaderOperations::unlock), 0);
}
