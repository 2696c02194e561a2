// Gives out the records of the key store as they are, and wraps keys for it.
//
// Functions may be called from any thread, but a keyValueStruct is used by one thread at a time.
// Every look-up reads the file once, checks its signature and uses only what was checked.
#pragma once

// The place of a record: 55 bytes or more. The IV is the 16 bytes at position 2, the enciphered key
// (AES-256-CBC) the 32 bytes at position 23; the key is the first MKH_get_key_size bytes of those.
struct keyValueStruct {
    char* record = nullptr;
    int length = 0;
};

// Checks the signature of a key store: 0 when it is valid and -1 when it isn't; 1 when the file
// can't be read or the signature is no number the public key applies to.
int vericnf(const char* path);

// Looks for the record of a section. 1 when the section has a "key.value", 0 when not, -1 when the
// store can't be read or its signature is wrong. *record is NULL and *length 0 unless the value is
// a proper record; the caller ends it with free().
int get_key(const char* path, const char* section, char** record, int* length, void* /*unused*/);

extern "C" {

// get_key under another name.
int MKH_get_key_in_path(const char* path, const char* section, char** record, int* length,
                        void* /*unused*/);

// An empty structure for MKH_get_key, ended with MKH_free; NULL when memory is short.
keyValueStruct* MKH_create_key_struct(void);

// Wipes and frees the record and the structure, which may be NULL.
void MKH_free(keyValueStruct* key);

// get_key in the system's key store, which lies beside the configured token module, or in
// /usr/lib/VellumClient when the module's settings name no directory. The structure owns the
// record, in place of the one it had.
int MKH_get_key(const char* section, keyValueStruct* key, int* length, void* /*unused*/);

// Whether the structure holds a record. Without one the numbers below are 0.
bool MKH_check_key_valid(const keyValueStruct& key);
int MKH_get_key_size(const keyValueStruct& key);   // of the key itself: 16, 24 or 32
int MKH_get_key_length(const keyValueStruct& key); // of the enciphered key: 32

// Copies bytes of the record to *destination: 0, or -1 and no copy when the record has no such
// bytes.
int MKH_update_variable(unsigned char** destination, const keyValueStruct& key, int position,
                        int length);

// Makes a record. *key brings 32 bytes, of which the first *size (16, 24 or 32) are the key, and
// receives the record, with its length in *size; the caller still owns the old bytes, and ends the
// record with free().
//
// *size is 0 after a failure. Then *key is NULL when there is no wrapping key or the system
// refuses, and for any other size a block of that many zeros, which the caller frees.
void MKH_encrypt_key(unsigned char** key, int* size);

} // extern "C"
