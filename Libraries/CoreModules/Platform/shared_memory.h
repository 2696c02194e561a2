// Named memory that processes share, with an optional cipher for the secrets in it.
//
// An object lives as long as a process has a handle on it. What killed processes leave of one is
// removed by the next that looks for it. Its data start as zeros and have no lock of their own:
// callers guard them with a named semaphore. Other processes write the data: copy fields out and
// check them.
//
// The system removes what a user's processes share when that user logs out, though some of them may
// go on. They must not go on with memory that later processes don't find. So whoever keeps a handle
// asks SYS_shm_is_current each time before it uses the data, and attaches anew when it isn't.
#pragma once

extern "C" {

struct SYS_ShmHandle;

// Who shares an object. Every process must name the same choice for the same object.
enum SYS_ShmAccess {
    // The processes of one user; two users have two objects of that name. No other user can read
    // them or keep them from being made.
    SYS_SHM_PRIVATE,
    // All users of the machine, who can all read, change and shorten it, and keep it from the
    // others: never put a secret there, and do without it when it can't be had.
    SYS_SHM_ALL_USERS,
};

// Makes the object with that many bytes of data. When it exists already it is attached as it is,
// and made longer if it is too short. NULL when the system refuses, and for an object of all users
// when one of them holds its name. The handle is the caller's until SYS_shm_delete, or until the
// program exits.
SYS_ShmHandle* SYS_shm_create(const char* name, int length, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// Attaches an existing object; NULL when there is none.
SYS_ShmHandle* SYS_shm_get(const char* name, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// 1 when the object exists and SYS_shm_get could attach it, else 0.
int SYS_shm_exist(const char* name, SYS_ShmAccess access = SYS_SHM_PRIVATE);

// 1 while the handle's object is the one that other processes find under its name, and is as long
// as it was. Else 0: the data are out of date. 0 also in a forked child, which has no part in the
// object until it attaches itself.
int SYS_shm_is_current(const SYS_ShmHandle* handle);

// The data of a private object, valid until SYS_shm_delete and not at an aligned address. NULL for
// an object of all users: memory that another user can shorten would end the process that looks at
// it. SYS_shm_read and SYS_shm_write reach its data.
void* SYS_shm_open(SYS_ShmHandle* handle);

// How many bytes of data the handle gives access to; 0 for a NULL handle.
int SYS_shm_length(const SYS_ShmHandle* handle);

// Copy bytes out of the data of any object, and into them. 0, or -1 when that isn't possible as a
// whole, because they lie outside of the handle's length or somebody has shortened the object.
int SYS_shm_read(const SYS_ShmHandle* handle, int offset, void* buffer, int length);
int SYS_shm_write(const SYS_ShmHandle* handle, int offset, const void* data, int length);

// Reserves a part of the data for the handle until it is deleted or its process ends; only one
// handle can have it. It tells who owns the part and keeps nobody from writing there. 0, or -1 when
// another handle has it.
int SYS_shm_claim(const SYS_ShmHandle* handle, int offset, int length);

// 1 while another handle has reserved any of the part, else 0.
int SYS_shm_is_claimed(const SYS_ShmHandle* handle, int offset, int length);

// The offset of a byte in the part that another handle has reserved, not always the first; -1 when
// there is none.
int SYS_shm_find_claim(const SYS_ShmHandle* handle, int offset, int length);

// 1 for a handle with data, else 0.
int SYS_is_shm_valid(const SYS_ShmHandle* handle);

// Detaches and frees the handle, in every case; the last one of all processes removes the object. A
// handle that came with a fork doesn't count, so the child leaves the parent's object in place.
// 0, or -1 for a NULL handle or when the object couldn't be given back properly.
int SYS_shm_delete(SYS_ShmHandle* handle);

// Enciphers or deciphers the buffer in place with a key that belongs to the object: every process
// attached to it has the same, and nobody can have it once the last of them has ended. The length
// is a multiple of 16. 0, or another value on failure, also for an object of all users and in a
// forked child.
int SYS_shm_encrypt(const SYS_ShmHandle* handle, void* buffer, int length);
int SYS_shm_decrypt(const SYS_ShmHandle* handle, void* buffer, int length);
}
