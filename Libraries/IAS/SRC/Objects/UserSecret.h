// What PINs and fingers have in common: the card counts their tries, and others can unblock them.
#pragma once

#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Objects/AuthRecord.h"
#include "IAS/SRC/SharedState/MarkedNumber.h"

#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace IAS {

class UserSecret : public AuthRecord {
public:
    using AuthRecord::AuthRecord;
    virtual ~UserSecret() = default;

    // What the record says: CCioAuthentication's flags, and the number that commands name it by.
    virtual int Flags() const = 0;
    virtual unsigned char Reference() const = 0;
    bool Has(int flag) const { return (Flags() & flag) != 0; }

    // The card's data object about it. The first asks the card each time and throws what it
    // refuses. The second asks only after tries may have changed, and is empty when the card
    // doesn't tell.
    VC::ByteVector ReadDataObject() const;
    VC::ByteVector DataObject() const;
    // The card's bytes about its state, of any length: the first one are the tries that are left.
    // Empty when the card doesn't tell.
    VC::ByteVector State() const;
    int RemainingTries() const; // -1 when unknown
    int ShownTries() const;     // see IPin
    std::vector<std::shared_ptr<IAuth>> UnblockAuth() const;

    // Sees to it that what follows goes through the air by a channel. False when there can't be
    // one.
    bool SecureAir() const;

    // See IAuth. `odd` is the odd form of the instruction.
    bool AskVerified(bool odd);
    bool Logout(bool odd);
    void SetVerified(bool isVerified);

    // Gives random values of that length to `verify` until the card blocks it.
    static void Block(int length, const std::function<void(const VC::ByteVector&)>& verify);

protected:
    // The number in a record as commands have it. Throws "The data format is not supported." for
    // none.
    static unsigned char InCommands(int reference);

private:
    MarkedNumber SharedTries() const;
    std::pair<unsigned, unsigned long> Now() const;

    mutable VC::ByteVector m_dataObject;
    mutable unsigned m_triesMarker = 0; // when that was read
    bool m_isVerified = false;
    // When the card said so: the transaction, and how many commands had been sent.
    std::pair<unsigned, unsigned long> m_verifiedAt{0, 0};
};

// Sends VERIFY. Cards tell a wrong length apart from a wrong value; callers hear of 6300 for both.
template <typename Commands>
auto Verifying(const Commands& commands) {
    try {
        return commands();
    } catch (const SCU::IsoException& refusal) {
        if (refusal.sw12() == StatusWord::WrongLength)
            throw SCU::IsoException(StatusWord::WrongSecret, "IsoException");
        throw;
    }
}

// Throws ImpossiblePin for a value that the PIN can't have.
void RequirePossible(const IPin& pin, const VC::ByteVector& value);
// The value as the PIN's commands carry it: filled up, if the PIN wants that.
VC::ByteVector PaddedPin(const IPin& pin, const VC::ByteVector& value);
// The same for a PIN that authorises what follows it in the command. Throws ImpossiblePin, and "The
// PIN length is out of bounds." for a value that would reach into that.
VC::ByteVector LeadingPin(const IPin& pin, const VC::ByteVector& value);
// Calls `send` for a command with that value and a new PIN behind it. Without padding the card
// can't tell where the value ends: of a wrong one it might take a part for the right one, and the
// rest for the new PIN. So it is asked about the value alone before, and throws if that is wrong.
void SendConfirmed(IPin& pin, const VC::ByteVector& value, const std::function<void()>& send);

// What RESET RETRY COUNTER carries.
enum ResetMode : unsigned char {
    WithValueAndNewPin = 0x00,
    WithValue = 0x01,
    WithNewPin = 0x10,
    WithNothing = 0x11,
};
// What it carries of the value of a PIN or a key. Throws "The attempted function is not allowed."
// for null and for what can't unblock anything.
VC::ByteVector UnblockingData(const IAuth* authentication, const VC::ByteVector& value);

// Interface is IPin or IBio.
template <typename Interface, typename Record>
class UserSecretObject : public AuthObject<Interface, Record> {
public:
    bool isInitialized() const override { return m_record.Has(CCioAuthentication::Initialized); }
    bool unblockAllowed() const override {
        return !m_record.Has(CCioAuthentication::UnblockDisabled);
    }
    CCioSecurityCondition unblockProtection() const override {
        return m_record.Condition(kAttributeAccess);
    }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override {
        return m_record.UnblockAuth();
    }
    int remainingTries() const override { return m_record.RemainingTries(); }

protected:
    using AuthObject<Interface, Record>::AuthObject;
    using AuthObject<Interface, Record>::m_record;
};

} // namespace IAS
