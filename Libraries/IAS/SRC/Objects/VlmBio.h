// Fingers and eyes that the card compares itself.
#pragma once

#include "IAS/SRC/Objects/UserSecret.h"

namespace IAS {

// Gives the general steps of UserSecret the flags and the reference of a biometric record. It
// reads them from the current record at each call and keeps no copy of its own.
class StoredTemplate : public UserSecret {
public:
    using UserSecret::UserSecret;

    // See AuthRecord::Current.
    const CCioBiometricAuth& Record() const { return CurrentAs<CCioBiometricAuth>(); }
    int Flags() const override { return Record().bioFlags(); }
    // This is the form for commands; VlmBio::bioReference() converts the same field with
    // CardReference() instead.
    unsigned char Reference() const override { return InCommands(Record().bioReference()); }
};

// Stands for the record that the handle names; the card outlives it. IAuth and IBio tell what the
// operations do.
class VlmBio : public UserSecretObject<IBio, StoredTemplate> {
public:
    VlmBio(VlmCard& card, const ObjectHandle& handle) : UserSecretObject(card, handle) {}

    int type() const override { return Bio; }
    // Agrees with change(), which throws whatever it is given.
    bool changeAllowed() const override { return false; }
    void verify(const VC::ByteVector& value) override;
    using IBio::verify;
    void change(const VC::ByteVector& oldValue, const VC::ByteVector& newValue) override;
    void unblock(const VC::ByteVector& unblockingValue, const VC::ByteVector& newValue) override;
    void unblock(const VC::ByteVector& newValue) override;
    bool isVerified() override { return m_record.AskVerified(true); }
    bool logout() override { return m_record.Logout(true); }
    void invalidate() override;

    int bioType() const override;
    int bioFlags() const override { return m_record.Flags(); }
    int bioReference() const override;
    bool isLegacyBio() const override;
    // finger() and eye() read different alternatives of one biometric type, so ask bioType() first
    // which of them the record holds.
    std::pair<Side, Finger> finger() const override;
    Side eye() const override;
    unsigned char GetBioFingerReference() const override;
    VC::ByteVector GetBioReferencesFor1ToN() const override;
    // Appends to the vector without clearing it, and skips entries that aren't fingers.
    void GetFingerIndexesFor1ToN(std::vector<int>& indexes) const override;
    void getBITInfo(int& first, int& second) const override;
    Date timeOfLastChange() const override;
};

} // namespace IAS
