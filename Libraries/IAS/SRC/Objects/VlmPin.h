// The PINs on a card.
#pragma once

#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Objects/PinPadEntry.h"
#include "IAS/SRC/Objects/StoredPin.h"
#include "SmartCardUtility/SRC/Values/PinForm.h"

#include <functional>

namespace IAS {

// Stands for the record that the handle names; the card outlives it. IAuth and IPin tell what the
// operations do.
class VlmPin : public UserSecretObject<IPin, StoredPin> {
public:
    // The PIN pad entry is given the base class's record, which is constructed before it.
    VlmPin(VlmCard& card, const ObjectHandle& handle);

    int type() const override { return Pin; }
    bool changeAllowed() const override;
    void verify(const VC::ByteVector& pin) override;
    void verify(const VC::ByteVector& pin, bool proprietaryClass) override;
    // Takes both values in one command, so the old PIN needn't be verified beforehand. Afterwards
    // the new one is verified if possible.
    void change(const VC::ByteVector& oldPin, const VC::ByteVector& newPin) override;
    // The value belongs to the object that the record names as the one that permits unblocking: a
    // PIN, or the answer of a key. The new PIN may be empty if the card has rules of its own.
    void unblock(const VC::ByteVector& unblockingValue, const VC::ByteVector& newPin) override;
    // Sends no unblocking value, so the right to unblock has to come from an authentication that
    // the card already knows.
    void unblock(const VC::ByteVector& newPin) override;
    bool isVerified() override;
    bool logout() override;
    void invalidate() override;

    int shownTries() const override { return m_record.ShownTries(); }
    int pwdFlags() const override { return m_record.Flags(); }
    int pwdReference() const override;
    int format() const override { return m_record.Record().pwdType(); }
    int minPinLength() const override { return m_record.Record().minLength(); }
    int storedPinLength() const override { return m_record.Record().storedLength(); }
    int maxPinLength() const override { return m_record.Record().maxLength(); }
    bool needsPadding() const override { return m_record.Has(CCioAuthentication::NeedsPadding); }
    unsigned char paddingCharacter() const override { return m_record.Record().padChar(); }
    Date timeOfLastChange() const override;
    bool clearTimeOfLastChange() override;
    bool isUsingSignPin() const override { return card().isUsingSignPin(); }

    // Although const, it may make the card object forget authentications, to look again before it
    // says no.
    bool canBe(const VC::ByteVector& pin) const override;
    bool checkPin(const VC::ByteVector& oldPin, const VC::ByteVector& newPin) const override;
    // Doesn't throw when the rules can't be read.
    PinPolicyData getPinPolicyData() const override;
    VC::ByteVector genRandomPin() const override;
    unsigned char lastError() const override { return m_record.lastError(); }

    bool sessionPinSupported() const override;
    VC::ByteVector getSessionPin(const VC::ByteVector& pin) override;
    void verifySessionPin(const VC::ByteVector& sessionPin) override;

    bool speSupported() const override { return m_pinPad.speSupported(); }
    void verifySpe() override { m_pinPad.verifySpe(); }
    VC::ByteVector getSessionPinSpe() override { return m_pinPad.getSessionPinSpe(); }
    void changeSpe(const VC::ByteVector& oldPin) override;
    void unblockSpe(UnblockOptions options, const VC::ByteVector& unblockingPin) override {
        m_pinPad.unblockSpe(options, unblockingPin);
    }
    bool SoftSpeSupported() const override { return m_pinPad.SoftSpeSupported(); }
    VC::ByteVector genPermutations() override { return m_pinPad.genPermutations(); }

private:
    SCU::PinForm Form() const;
    // Looks at the record and then at the card's rules, without forgetting anything; canBe calls
    // it once or twice.
    bool IsAllowed(const VC::ByteVector& pin) const;
    void CheckNewPin(const VC::ByteVector& newPin) const;
    // Costs a try when the PIN is wrong, so callers with few tries left have to count them first.
    void Try(const VC::ByteVector& pin);
    void Present(unsigned char mode, const VC::ByteVector& pin);
    using Command = void (CCard::*)(unsigned char p1, unsigned char p2, const VC::ByteVector& data,
                                    bool odd);
    // Without isDone an uncertain outcome is treated as a failure.
    void Send(int accessMode, Command command, unsigned char p1, const VC::ByteVector& data,
              const std::function<bool()>& isDone = nullptr);
    bool IsChanged(const VC::ByteVector& oldPin, const VC::ByteVector& newPin);
    // Repeats the unblocking command with the very same mode and data.
    bool IsUnblockedNow(const IPin& unblocking, unsigned char mode, const VC::ByteVector& data);
    void DescribeNewPin(const VC::ByteVector& newPin, StoredPin::SetTimeOfLastChangeOption time);

    // Mutable because const methods such as speSupported use it, and that attaches the reader's
    // keys.
    mutable PinPadEntry m_pinPad;
};

} // namespace IAS
