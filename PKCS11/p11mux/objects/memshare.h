// What processes that use one token tell each other: which objects have changed, and who is logged
// in.
#pragma once

#include <p11-kit/pkcs11.h>

#include <sys/types.h>

#include <chrono>
#include <string>

struct SYS_ShmHandle;

// How current this process's copy of an object is.
constexpr unsigned char kObjectCurrent = 0;
constexpr unsigned char kObjectChanged = 1; // read it again
constexpr unsigned char kObjectStale = 2;   // it may be gone; don't trust the copy

// Who is logged in to the token through this process.
constexpr unsigned char kNobodyLoggedIn = 1;
constexpr unsigned char kUserLoggedIn = 2;
constexpr unsigned char kSecurityOfficerLoggedIn = 4;

// What CSharedMemory::GetLastInternalCode answers; applications see it as a device error.
enum SharedMemoryError : CK_ULONG {
    kTableBadArgument = 0x1000001,
    kTableNotCreated = 0x1000002,
    kTableNotAttached = 0x1000005,
    kTableFull = 0x1000006, // 128 users
    kTableNotReleased = 0x1000008,
};

// Names a token: processes with the same texts share a table. A text ends at its first zero byte
// and counts up to the given length, blanks included.
struct SHARED_MEMORY_DESCRIPTOR {
    std::string slotDescription; // 64
    std::string slotExtra;       // 19
    std::string serialNumber;    // 16
    std::string tokenExtra;      // 47
};

// A process's part in the table of a token. Operations answer CKR_OK, or CKR_FUNCTION_FAILED and
// leave the reason in GetLastInternalCode. The caller sees to it that no two threads or processes
// are in the operations on object indexes at a time.
//
// All users of the machine can write the table and shorten it, and the system removes it when the
// user who made it logs out. Operations then fail as without a table, until RenewTable. While one
// of them keeps it from the others, or there are 128 processes in it, those that come have one with
// the same user's alone.
//
// After a fork the child isn't attached until it calls InitializeTable itself.
class CSharedMemory {
public:
    explicit CSharedMemory(const SHARED_MEMORY_DESCRIPTOR& descriptor);
    ~CSharedMemory(); // detaches
    CSharedMemory(const CSharedMemory&) = delete;
    CSharedMemory& operator=(const CSharedMemory&) = delete;

    // Attaches, with all objects stale and nobody logged in.
    CK_RV InitializeTable();

    // Detaches, also when it answers a failure; CKR_OK when nothing was attached.
    CK_RV FreeTable();

    // Attaches again, with the same login and sessions, when the table isn't the one of the other
    // processes any more. True then: all indexes are void.
    bool RenewTable();

    // Makes all objects stale for this process.
    CK_RV RefreshTable();

    // The index, 0 to 1151, under which this process knows the token module's object; -1 when it
    // doesn't.
    int GetObjectIndex(CK_OBJECT_HANDLE object) const;

    // Whether the index, from an earlier answer, is still this object's. Much quicker. True also
    // when somebody has shortened the table, so that nobody can tell.
    bool HasObjectIndex(int index, CK_OBJECT_HANDLE object) const;

    // Gives an object that GetObjectIndex doesn't know its index: the one that other processes have
    // for it, else a new one. -1 when there is no room.
    int FindFreeObjectIndex(CK_OBJECT_HANDLE object);

    // Reading the state makes the object current: act on it.
    CK_RV GetObjectModifiedState(int index, unsigned char* state);

    // Tells the other processes that this one has written the object (kObjectChanged) or destroyed
    // it (kObjectStale), which gives the index back.
    CK_RV SetObjectModifiedState(int index, unsigned char state);

    CK_RV GetLoggedState(unsigned char* state);
    CK_RV SetLoggedState(unsigned char state);

    // Count this process's read-only sessions, modulo 256.
    CK_RV SetROSessionOpened();
    CK_RV SetROSessionClosed();
    CK_RV GetROSessionCounter(unsigned char* count);

    // The SharedMemoryError of the last failure; 0 before the first.
    CK_ULONG GetLastInternalCode() const { return m_lastInternalCode; }

private:
    struct Header;
    struct Entry;
    struct Block;

    CK_RV Attach();
    CK_RV Join(bool isPrivate);
    bool IsForAllAgain();
    CK_RV Detach();
    bool ClaimBlock();
    bool OwnsBlock() const;
    int ChooseIndex(CK_OBJECT_HANDLE object) const;
    CK_RV WriteHeader(const Header& header);
    CK_RV Fail(SharedMemoryError reason);

    template <typename Value>
    bool Read(int offset, Value* value) const;
    template <typename Value>
    bool Write(int offset, const Value& value) const;
    template <typename Visit>
    void ForEachUsedBlock(Visit visit) const;

    std::string m_name;
    SYS_ShmHandle* m_segment = nullptr;
    int m_ownBlock = -1; // where it starts
    bool m_isPrivate = false;
    std::chrono::steady_clock::time_point m_nextLook; // whether it still has to be
    pid_t m_process = 0;                              // that attached
    unsigned char m_loggedState = kNobodyLoggedIn;
    unsigned char m_readOnlySessions = 0;
    CK_ULONG m_lastInternalCode = 0;
};
