// The state of the card in a reader, as all processes of the user see it: what is selected, and the
// keys of the secure channel.
#pragma once

#include "CoreLib/ByteVector.h"
#include "Platform/semaphore.h"
#include "SmartCardUtility/SRC/SharedState/CardUse.h"
#include "SmartCardUtility/SRC/Values/AID.h"
#include "SmartCardUtility/SRC/Values/SCUState.h"

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

struct SYS_ShmHandle;

namespace SCU {

class CacheManager;
struct SharedContextRecord;

// Comes from ContextStore. Each operation is one step for all threads and processes. On an invalid
// context nothing is stored, and what is read is empty or 0; a context is invalid once its process
// has left it, in a forked child until the child opens it itself, and while the system refuses the
// lock. Everything starts as zeros, and becomes zeros again when a process invalidates the context,
// and when the system has removed it because the user logged out.
class SharedContext {
public:
    static SharedContext DefaultContext; // always invalid

    // Makes one step of all that the thread does with contexts, and with their store, while it
    // lives. Meanwhile nothing is sent to a card, nor is the cache of card files used.
    class Step {
    public:
        Step();
        ~Step();
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;
        explicit operator bool() const { return m_isHeld; } // false when the system refuses

    private:
        friend class SharedContext;
        static thread_local int t_depth;
        static std::uint64_t s_last; // counts them; for who holds one

        std::optional<VC::SemaphoreHold> m_hold; // of the outermost one
        bool m_isHeld;
    };

    // An invalid context. The name is for traces and must outlive it.
    explicit constexpr SharedContext(const char* name) : m_name(name) {}
    ~SharedContext();
    SharedContext(const SharedContext&) = delete;
    SharedContext& operator=(const SharedContext&) = delete;

    // The connections of all processes to the card. Adding one gives the new number: 1 tells that
    // there was no card session before. ContextStore takes them back.
    std::uint16_t GetRefCount() const;
    std::uint16_t AddRefCount();

    // Another number for each card session, from its first connection to its end. 0 for none.
    std::uint64_t GetSession() const;

    // To be called first in every card transaction. False when a process of another user has used
    // the card since this user's last transaction: then what is selected and the secure channel are
    // forgotten, and only State_Connected is left of the state. The applet's identifier stays, for
    // selecting it again.
    bool TakeCard();

    // The same for who only looks, at any time. Changes nothing.
    bool IsCardAsLeft() const;

    // The cache of card files, of the same user as the context, also when the process has become
    // another one. Null for an invalid context.
    std::shared_ptr<CacheManager> GetFiles() const;

    SCUState GetState() const;
    void SetState(SCUState state) { ChangeState(0, state); }
    // Drops all bits but those to keep, then sets those to add.
    void ChangeState(SCUState keep, SCUState add);

    // An identifier of more than 32 bytes is stored as none.
    AID GetAppletID() const;
    void SetAppletID(const AID& aid);

    // Another number whenever the card's files may not be any more what the user's processes have
    // read: whoever keeps something of them reads it anew then. Holds while the state has
    // State_LastUpdateVerified; 0 without it.
    std::uint64_t GetEdition() const;
    void RenewEdition();
    // Does the same before each writing, as the process may end right after it. Who tells all
    // others of a change in another way puts the other two around it, within one card transaction:
    // then the edition from before goes on.
    void NoteWriting();
    void BeginChange();
    void EndChange();
    // What the card has instead of the last marker, when somebody else may have changed its files.
    // The edition goes on if it is the same; an empty one proves nothing.
    void FollowMarker(const VC::ByteVector& marker);
    // The one that the edition goes by; empty when there is none. Of a longer one the first 32
    // bytes are stored.
    VC::ByteVector GetMarker() const;
    void SetMarker(const VC::ByteVectorBase& marker);

    // The path of the selected file: at most 4 bytes, and it ends before a byte FF. Empty when the
    // file isn't known, which is also what a longer path is stored as.
    VC::ByteVector GetSharedPath() const;
    void SetSharedPath(const VC::ByteVectorBase& path);

    // 8 bytes each, and 16 for a key. Of a longer value the first bytes are stored, and a shorter
    // one is filled up with zeros.
    VC::ByteVector GetCardSerialNumber() const;
    VC::ByteVector GetChipSerialNumber() const;
    VC::ByteVector GetCardIdentifier() const;
    VC::ByteVector GetSessionKeyEnc() const;
    VC::ByteVector GetSessionKeyMac() const;
    VC::ByteVector GetSSC() const;
    void SetCardSerialNumber(const VC::ByteVectorBase& value);
    void SetChipSerialNumber(const VC::ByteVectorBase& value);
    void SetCardIdentifier(const VC::ByteVectorBase& value);
    void SetSessionKeyEnc(const VC::ByteVectorBase& value);
    void SetSessionKeyMac(const VC::ByteVectorBase& value);
    void SetSSC(const VC::ByteVectorBase& value);

    // Whether the card wants lengths of several bytes in its commands.
    bool HasExtendedLength() const;
    void SetExtendedLength(bool isExtended);

    // The reader's count of cards that came and went, when the session was last looked at. Another
    // count: the card was pulled and put back since.
    std::uint16_t GetInsertion() const;
    void SetInsertion(std::uint16_t insertion);

    // Whether protected answers prove that the card gets the commands in the secure channel.
    // Whoever begins a channel sets this back to the first one.
    enum class Proof : std::uint8_t {
        Complete, // the last command had one
        Pending,  // it had none, or not yet
        Always,   // a status word alone was protected: all that follow must be, too
    };
    Proof GetProof() const;
    void SetProof(Proof proof);

    // Not 0 after a mutual authentication that failed.
    std::uint8_t GetMutualAuthTryLeft() const;
    void SetMutualAuthTryLeft(std::uint8_t tries);
    void ResetMutualAuthTryLeft();
    // What stands for the key with which it did: 8 bytes.
    VC::ByteVector GetRefusedKey() const;
    void SetRefusedKey(const VC::ByteVectorBase& value);

private:
    friend class ContextStore;

    // The lock of the store and all records; -1 when the system refuses it. Not recursive.
    static int Semaphore();

    // `operation` is the letter that stands for the caller in traces.
    template <typename Use>
    bool Access(char operation, Use use, int value = 0) const;
    template <std::size_t Size>
    VC::ByteVector Get(char operation, unsigned char (SharedContextRecord::*field)[Size]) const;
    template <std::size_t Size>
    void Set(char operation, unsigned char (SharedContextRecord::*field)[Size],
             const VC::ByteVectorBase& value);
    void TraceInvalid(char operation, int value) const;

    // For the store, which holds the lock. All but the first four need a valid context.
    bool IsValid() const;
    void Follow() const; // learns what others, and the system, have done to the memory
    void Attach();       // throws SharingException
    void Detach();
    std::uint16_t ConnectionCount() const;
    std::uint16_t OwnCount() const;
    void ReleaseRefCount();
    void ResetRefCount(); // wipes the record
    void Leave();         // gives back what is still counted, and detaches

    const char* m_name;
    mutable SYS_ShmHandle* m_hCxtShm = nullptr;
    mutable SharedContextRecord* m_pCxtAdrs = nullptr;
    mutable std::uint64_t m_followed = 0; // the last step that did
    pid_t m_process = 0;                  // a forked child has no part in its parent's connections
    mutable std::uint64_t m_session = 0;  // to which the next two belong
    mutable unsigned m_localConnections = 0; // opened by this process in the store
    mutable std::uint16_t m_ownCount = 0;    // added by this process to the count of all
    mutable std::unique_ptr<CardUse> m_cardUse;
    std::shared_ptr<CacheManager> m_files;
};

} // namespace SCU
