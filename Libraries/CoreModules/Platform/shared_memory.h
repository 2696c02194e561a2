// Named memory that processes share, with an optional cipher for the secrets in it.
//
// An object lives as long as a handle on it is open in any process; a process that ends without
// SYS_shm_delete leaves it in place until the system restarts. Its data start as zeros and have no
// lock of their own: callers guard them with a named semaphore. The data don't start at an aligned
// address, and other processes write them: copy fields out and check them.
#pragma once

extern "C" {

struct SYS_ShmHandle;

// Who shares an object. Every process must name the same choice for the same object.
enum SYS_ShmAccess {
    // The processes of one user; two users have two objects of that name. No other user can read
    // them.
    SYS_SHM_PRIVATE,
    // All users of the machine, who can all read and change it: never put a secret there.
    SYS_SHM_ALL_USERS,
};

// Makes the object with that many bytes of data. When it exists already it is attached as it is,
// and made longer if it is too short. NULL when the system refuses, when no random bytes can be
// had, or when another user put an object in its place. The handle is the caller's until
// SYS_shm_delete.
SYS_ShmHandle* SYS_shm_create(const char* name, int length, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// Attaches an existing object; NULL when there is none.
SYS_ShmHandle* SYS_shm_get(const char* name, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// 1 when the object exists and SYS_shm_get could attach it, else 0.
int SYS_shm_exist(const char* name, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// The data of the object, valid until SYS_shm_delete; NULL for a NULL handle.
void* SYS_shm_open(SYS_ShmHandle* handle);

// How many bytes of data the handle gives access to; 0 for a NULL handle.
int SYS_shm_length(const SYS_ShmHandle* handle);

// Copies the first bytes of an object's data without attaching to it, for a small state that is
// read all the time: it costs no lock, and the object goes when the others leave it. How many bytes
// there were, at most `length`; -1 when SYS_shm_get could not attach the object.
int SYS_shm_read(const char* name, void* buffer, int length,
                 SYS_ShmAccess access = SYS_SHM_PRIVATE);

// 1 for a handle with data, else 0.
int SYS_is_shm_valid(const SYS_ShmHandle* handle);

// Does nothing, answers 0: the data stay mapped until SYS_shm_delete.
int SYS_shm_close(void* data);

// Detaches and frees the handle, in every case; the last one of all processes removes the object. A
// handle that came with a fork doesn't count, so the child leaves the parent's object in place.
// 0, or -1 for a NULL handle or when the object couldn't be given back properly.
int SYS_shm_delete(SYS_ShmHandle* handle);

// Enciphers or deciphers the buffer in place with a key that belongs to the object: every process
// attached to it has the same. The length is a multiple of 16. 0, or another value on failure.
int SYS_shm_encrypt(const SYS_ShmHandle* handle, void* buffer, int length);
int SYS_shm_decrypt(const SYS_ShmHandle* handle, void* buffer, int length);

// A copy of the name, unchanged; the caller frees it with free().
char* SYS_shm_unique_name(const char* name);

// Does nothing, answers 0.
int SYS_shm_reset_env(void);
}
