// Cards that another program has for itself.
//
// While it does, most calls of the PC/SC service wait for the end of its transaction, however long
// that takes, and nothing ends such a wait. What uses these functions first waits no longer than it
// wants to.
#pragma once

#include <winscard.h>

#include <string>

namespace SCU {

enum class CardCondition {
    Ready,     // a transaction can begin at once, and the card was neither reset nor pulled
    Busy,      // another program has it for itself
    Disturbed, // none of these, or the reader can't tell
};
// At this moment; never Busy for 0, which is no card.
CardCondition ConditionOf(SCARDHANDLE card);

// How long the thread waits for such cards while the object lives: usually as long as for a lock.
// Who only looks whether there is a card that he could use has but a moment.
class Patience {
public:
    enum Length { Moment, Usual };

    explicit Patience(Length length);
    ~Patience();
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

private:
    const Length m_before;
};

// Returns when no other program has the card for itself. Throws PCSCException SCARD_E_TIMEOUT when
// the thread's patience is at its end.
void AwaitCard(SCARDHANDLE card);

struct CardConnection {
    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
    DWORD protocol = 0;
};

// Connects within the given context, as SCardConnect does and with its codes; SCARD_E_TIMEOUT as
// AwaitCard does. The attempt then goes on by itself, and the next call takes what has become of
// it: so the context may be another one afterwards, or gone.
long ConnectToCard(CardConnection& connection, const std::string& reader, DWORD shareMode,
                   DWORD protocols);

} // namespace SCU
