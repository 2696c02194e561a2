// Stands for what isn't written yet. Goes when the last object is.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"

#include <stdexcept>

namespace test::unfinished {

using namespace IAS;

class UnfinishedPin : public IAS::IPin {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    bool isInitialized() const override { throw std::logic_error("unfinished"); }
    bool changeAllowed() const override { throw std::logic_error("unfinished"); }
    bool unblockAllowed() const override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector authId() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition unblockProtection() const override {
        throw std::logic_error("unfinished");
    }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override {
        throw std::logic_error("unfinished");
    }
    int remainingTries() const override { throw std::logic_error("unfinished"); }
    void verify(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void change(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    bool isVerified() override { throw std::logic_error("unfinished"); }
    void invalidate() override { throw std::logic_error("unfinished"); }
    bool isUsed() const override { throw std::logic_error("unfinished"); }
    void setUsed(bool) override { throw std::logic_error("unfinished"); }
    int pwdFlags() const override { throw std::logic_error("unfinished"); }
    int pwdReference() const override { throw std::logic_error("unfinished"); }
    int format() const override { throw std::logic_error("unfinished"); }
    int minPinLength() const override { throw std::logic_error("unfinished"); }
    int storedPinLength() const override { throw std::logic_error("unfinished"); }
    int maxPinLength() const override { throw std::logic_error("unfinished"); }
    bool needsPadding() const override { throw std::logic_error("unfinished"); }
    unsigned char paddingCharacter() const override { throw std::logic_error("unfinished"); }
    Date timeOfLastChange() const override { throw std::logic_error("unfinished"); }
    bool clearTimeOfLastChange() override { throw std::logic_error("unfinished"); }
    bool isUsingSignPin() const override { throw std::logic_error("unfinished"); }
    bool checkPin(const VC::ByteVector&, const VC::ByteVector&) const override {
        throw std::logic_error("unfinished");
    }
    PinPolicyData getPinPolicyData() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector genRandomPin() const override { throw std::logic_error("unfinished"); }
    unsigned char lastError() const override { throw std::logic_error("unfinished"); }
    bool sessionPinSupported() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector getSessionPin(const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void verifySessionPin(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    bool speSupported() const override { throw std::logic_error("unfinished"); }
    void verifySpe() override { throw std::logic_error("unfinished"); }
    VC::ByteVector getSessionPinSpe() override { throw std::logic_error("unfinished"); }
    void changeSpe(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void unblockSpe(UnblockOptions, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    bool SoftSpeSupported() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector genPermutations() override { throw std::logic_error("unfinished"); }
};

class UnfinishedBio : public IAS::IBio {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    bool isInitialized() const override { throw std::logic_error("unfinished"); }
    bool changeAllowed() const override { throw std::logic_error("unfinished"); }
    bool unblockAllowed() const override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector authId() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition unblockProtection() const override {
        throw std::logic_error("unfinished");
    }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override {
        throw std::logic_error("unfinished");
    }
    int remainingTries() const override { throw std::logic_error("unfinished"); }
    void verify(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void change(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    bool isVerified() override { throw std::logic_error("unfinished"); }
    void invalidate() override { throw std::logic_error("unfinished"); }
    bool isUsed() const override { throw std::logic_error("unfinished"); }
    void setUsed(bool) override { throw std::logic_error("unfinished"); }
    int bioFlags() const override { throw std::logic_error("unfinished"); }
    int bioReference() const override { throw std::logic_error("unfinished"); }
    bool isLegacyBio() const override { throw std::logic_error("unfinished"); }
    std::pair<Side, Finger> finger() const override { throw std::logic_error("unfinished"); }
    Side eye() const override { throw std::logic_error("unfinished"); }
    unsigned char GetBioFingerReference() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector GetBioReferencesFor1ToN() const override {
        throw std::logic_error("unfinished");
    }
    void GetFingerIndexesFor1ToN(std::vector<int>&) const override {
        throw std::logic_error("unfinished");
    }
    void getBITInfo(int&, int&) const override { throw std::logic_error("unfinished"); }
    Date timeOfLastChange() const override { throw std::logic_error("unfinished"); }
};

class UnfinishedExtAuth : public IAS::IExtAuth {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    bool isInitialized() const override { throw std::logic_error("unfinished"); }
    bool changeAllowed() const override { throw std::logic_error("unfinished"); }
    bool unblockAllowed() const override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector authId() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition unblockProtection() const override {
        throw std::logic_error("unfinished");
    }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override {
        throw std::logic_error("unfinished");
    }
    int remainingTries() const override { throw std::logic_error("unfinished"); }
    void verify(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void change(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    bool isVerified() override { throw std::logic_error("unfinished"); }
    void invalidate() override { throw std::logic_error("unfinished"); }
    bool isUsed() const override { throw std::logic_error("unfinished"); }
    void setUsed(bool) override { throw std::logic_error("unfinished"); }
    std::string algOID() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector iv() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector getChallenge() override { throw std::logic_error("unfinished"); }
};

class UnfinishedAuth : public IAS::IAuth {
public:
    ICard& card() const override { throw std::logic_error("unfinished"); }
    int cia() const override { throw std::logic_error("unfinished"); }
    bool isInitialized() const override { throw std::logic_error("unfinished"); }
    bool changeAllowed() const override { throw std::logic_error("unfinished"); }
    bool unblockAllowed() const override { throw std::logic_error("unfinished"); }
    std::string label() const override { throw std::logic_error("unfinished"); }
    VC::ByteVector authId() const override { throw std::logic_error("unfinished"); }
    CCioSecurityCondition unblockProtection() const override {
        throw std::logic_error("unfinished");
    }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override {
        throw std::logic_error("unfinished");
    }
    int remainingTries() const override { throw std::logic_error("unfinished"); }
    void verify(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    void change(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&, const VC::ByteVector&) override {
        throw std::logic_error("unfinished");
    }
    void unblock(const VC::ByteVector&) override { throw std::logic_error("unfinished"); }
    bool isVerified() override { throw std::logic_error("unfinished"); }
    void invalidate() override { throw std::logic_error("unfinished"); }
    bool isUsed() const override { throw std::logic_error("unfinished"); }
    void setUsed(bool) override { throw std::logic_error("unfinished"); }
};

} // namespace test::unfinished
