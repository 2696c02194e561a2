/*
 * Reads checked records out of a signed store and makes new ones. A look-up loads the store,
 * checks its signature and copies the record found to the heap; MKH_get_key puts that copy into a
 * keyValueStruct, from which the small accessors read. MKH_encrypt_key goes the other way and
 * fills a fresh record through Wrap.
 */
#include "Platform/Unused/mkh_records.h"

#include "CryptoTools/crypto_openssl.h"
#include "Platform/key_record.h"
#include "Platform/mkh.h"

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <new>

namespace {

using namespace VC::key_record;

// Zeros that the caller of this unit ends with free().
unsigned char* Allocate(int length) {
    return static_cast<unsigned char*>(calloc(static_cast<std::size_t>(length), 1));
}

// The wipe needs the length, so it comes before the reset. The reset leaves an empty structure,
// which may be released again or filled anew.
void ReleaseRecord(keyValueStruct& key) {
    if (key.record != nullptr)
        SYS_CLEAN(key.record, static_cast<std::size_t>(key.length));
    free(key.record);
    key = {};
}

// A byte of the record, 0 without one.
int At(const keyValueStruct& key, int position) {
    return position < key.length ? static_cast<unsigned char>(key.record[position]) : 0;
}

// Writes the record of a key, which is the first `keySize` of 32 bytes.
bool Wrap(const unsigned char* bytes, int keySize, unsigned char* record) {
    // Each part is a digit, a length byte and its value: 2 + 16 bytes for the IV, 2 + 1 for the
    // key size and 2 + 32 for the enciphered key make 55. All 32 bytes are enciphered even for a
    // shorter key, so only the size byte tells where the key ends.
    crypto::SecretBytes<32> wrappingKey;
    record[0] = '1';
    record[1] = kIvLength;
    record[18] = '2';
    record[19] = 1;
    record[kKeySize] = static_cast<unsigned char>(keySize);
    record[21] = '3';
    record[kWrappedLength] = kWrappedBytes;
    // The order matters: the cipher reads the IV that SYS_RAND has just put into the record.
    return MKH_get_wrapping_key(wrappingKey) && SYS_RAND(record + kIv, kIvLength) == 0 &&
           SYS_AES_cbc(bytes, kWrappedBytes, record + kWrapped, record + kIv, wrappingKey.bytes,
                       sizeof wrappingKey.bytes, 1) == 0;
}

} // namespace

int vericnf(const char* path) {
    try {
        ini store;
        return store.load(path) == 0 ? VC::CheckKeyStore(store) : 1;
    } catch (const std::exception&) {
        return 1;
    }
}

int get_key(const char* path, const char* section, char** record, int* length, void*) {
    *record = nullptr;
    *length = 0;
    try {
        ini store;
        if (section == nullptr || store.load(path) != 0 || VC::CheckKeyStore(store) != 0)
            return -1;
        const auto bytes = VC::FindKeyRecord(store, section);
        if (!bytes)
            return 0;
        // The section has a value, but not a proper record: the answer is 1 with *record still
        // NULL.
        if (bytes->empty())
            return 1;
        const int size = static_cast<int>(bytes->size());
        *record = reinterpret_cast<char*>(Allocate(size));
        if (*record == nullptr)
            return -1;
        std::copy(bytes->begin(), bytes->end(), *record);
        *length = size;
        return 1;
    } catch (const std::exception&) {
        return -1;
    }
}

int MKH_get_key_in_path(const char* path, const char* section, char** record, int* length,
                        void* unused) {
    return get_key(path, section, record, length, unused);
}

keyValueStruct* MKH_create_key_struct(void) {
    return new (std::nothrow) keyValueStruct;
}

void MKH_free(keyValueStruct* key) {
    if (key != nullptr)
        ReleaseRecord(*key);
    delete key;
}

int MKH_get_key(const char* section, keyValueStruct* key, int* length, void* unused) {
    // get_key overwrites the pointer, so the old record must go first or it would leak. A failed
    // look-up therefore leaves the structure empty.
    ReleaseRecord(*key);
    *length = 0;
    try {
        const int result = get_key(VC::KeyStorePath("keys.conf").c_str(), section, &key->record,
                                   &key->length, unused);
        *length = key->length;
        return result;
    } catch (const std::exception&) {
        return -1;
    }
}

bool MKH_check_key_valid(const keyValueStruct& key) {
    return key.record != nullptr;
}

int MKH_get_key_size(const keyValueStruct& key) {
    return At(key, kKeySize);
}

int MKH_get_key_length(const keyValueStruct& key) {
    return At(key, kWrappedLength);
}

int MKH_update_variable(unsigned char** destination, const keyValueStruct& key, int position,
                        int length) {
    // Subtracting avoids an overflow: position 1 with length INT_MAX is compared with 54 for a
    // record of 55 bytes, where a sum would exceed the range of int.
    if (position < 0 || length < 0 || position > key.length || length > key.length - position)
        return -1;
    std::copy_n(key.record + position, length, *destination);
    return 0;
}

void MKH_encrypt_key(unsigned char** key, int* size) {
    // Both inputs are saved first, because *key and *size also carry the results.
    const unsigned char* const bytes = *key;
    const int keySize = *size;
    *size = 0;
    if (!VC::IsKeySize(keySize)) {
        *key = keySize > 0 ? Allocate(keySize) : nullptr;
        return;
    }
    *key = Allocate(kLength);
    if (*key != nullptr && Wrap(bytes, keySize, *key)) {
        *size = kLength;
        return;
    }
    free(*key);
    *key = nullptr;
}
