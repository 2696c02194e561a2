// One PIN on the card, as the commands for it need it, whether it is typed in or comes from the
// reader's own keys.
#pragma once

#include "IAS/SRC/Objects/UserSecret.h"

namespace IAS {

class StoredPin : public UserSecret {
public:
    enum SetTimeOfLastChangeOption { KeepTime, ClearTime, SetToNow };

    using UserSecret::UserSecret;

    // See AuthRecord::Current.
    const CCioPasswordAuth& Record() const { return CurrentAs<CCioPasswordAuth>(); }
    int Flags() const override { return Record().pwdFlags(); }
    unsigned char Reference() const override { return InCommands(Record().pwdReference()); }

    // To be called before any command that carries the PIN: sees to the condition for that access,
    // which may ask the user, makes sure of the channel, tells others that tries may change, and
    // selects the PIN's folder.
    void Prepare(int accessMode) const;
    // The same for commands that cost no try.
    void PrepareWithoutTry(int accessMode) const;

    // Throws what a status word of a PIN command, or of the reader, means; nothing for 9000.
    void processPinResult(unsigned short status) const;
    // The number of the rule that the card rejected a PIN for last; 0 for none.
    unsigned char lastError() const;

    // Notes in the record whether the user has a PIN of his own, and since when. Never throws:
    // false when it can't be written.
    bool updateCio(bool isInitialized, SetTimeOfLastChangeOption option) const;

private:
    void CheckChannel() const;
};

} // namespace IAS
