// Keeps other programs away from an IAS card for the lifetime of the object.
#pragma once

#include "IAS/SRC/Commands/IasTerminal.h"
#include "IAS/SRC/Commands/TransactedObject.h"

namespace IAS {

// Transactions on one terminal may lie within each other, and any thread may end them: the card is
// free when the last one has gone. Threads of one process aren't kept apart; their callers do that.
// A thread that has a transaction must not begin one on another terminal of the same reader: it
// would wait for itself.
//
// A transaction that is `lockOnly` holds the terminal's named lock, and the card itself only from
// the first command on; without a named lock it throws VC::CardFrameworkException "An unknown error
// occurred.". Without the argument it is lockOnly where the terminal has such a lock.
//
// Work that mostly needs no command, and may be done twice, can be a `Look` while the card's
// SCU::CardCondition is Ready: if the object knows that nobody has changed anything, it has the
// card itself only from the first command on. Should somebody have had the card meanwhile, or have
// it for too long, no command is sent and all fail: `look` of the terminal then tells that the work
// was in vain, whatever it has come to. It is to be done again without a look.
//
// A constructor that throws leaves nothing taken. The end never fails. A card that is pulled is
// free for other programs when it is back: the next command throws then, and only what is sent
// after the terminal has connected again has the card for itself. In a forked child the objects of
// the parent do nothing.
class CTransaction {
public:
    struct Look {};

    explicit CTransaction(CIasTerminal& terminal)
        : CTransaction(terminal, terminal.sync() != nullptr) {}
    CTransaction(CIasTerminal& terminal, bool lockOnly)
        : CTransaction(terminal, nullptr, lockOnly ? LockOnly : AtOnce) {}
    // On the terminal of the object, which hears of it when this is the outermost transaction.
    explicit CTransaction(const CTransactedObject& object)
        : CTransaction(object, object.terminal().sync() != nullptr) {}
    CTransaction(const CTransactedObject& object, bool lockOnly)
        : CTransaction(object.terminal(), &object, lockOnly ? LockOnly : AtOnce) {}
    CTransaction(const CTransactedObject& object, Look)
        : CTransaction(object.terminal(), &object, WhenNeeded) {}
    explicit CTransaction(const CTransactedObject* object) : CTransaction(*object) {}
    CTransaction(const CTransactedObject* object, bool lockOnly)
        : CTransaction(*object, lockOnly) {}
    ~CTransaction();
    CTransaction(const CTransaction&) = delete;
    CTransaction& operator=(const CTransaction&) = delete;

private:
    enum Start { AtOnce, LockOnly, WhenNeeded }; // when it has the card itself

    CTransaction(CIasTerminal& terminal, const CTransactedObject* object, Start start);
    void Begin(const CTransactedObject* object, Start start);
    void BeginOnCard();
    void End();

    CIasTerminal& m_terminal;
    const CTransactedObject* m_begunObject = nullptr; // that heard of the beginning
};

} // namespace IAS
