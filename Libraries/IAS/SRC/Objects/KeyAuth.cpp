/*
 * Proves a secret key by challenge and response, in one direction or the other. For the
 * administrator's key a caller takes getChallenge(), enciphers it and hands the cryptogram to
 * verify() or change(); change() then tries the new key by the same round. Commands with the key
 * go through InFolder(), so the folder is selected again after whatever was asked or sent before.
 * m_isVerified keeps the outcome of the last attempt.
 */
#include "IAS/SRC/Objects/KeyAuth.h"

#include "CoreLib/numeric_cast.h"
#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/CommandClass.h"
#include "IAS/SRC/Commands/SentOnce.h"
#include "IAS/SRC/Scu/SymmetricCrypto.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

constexpr int kBlock = 8; // of the cipher, and so the length of a challenge

// Takes the whole 63xx range: 0x63C2 >> 8 is 0x63, whereas 0x6985 gives 0x69 and doesn't count
// here.
bool IsRefusedKey(const SCU::IsoException& refusal) {
    return refusal.sw12() >> 8 == 0x63;
}

[[noreturn]] void RefuseFunction(const char* text = VC::ExcFunctionNotAllowed) {
    throw VC::CardFrameworkException(text);
}

} // namespace

// ---- What both have in common ----

template <typename Interface>
KeyAuth<Interface>::KeyAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key)
    : AuthObject<Interface>(card, handle),
      m_keyReference(numeric_cast<unsigned char>(CardReference(key.keyReference()))) {}

template <typename Interface>
std::vector<std::shared_ptr<IAuth>> KeyAuth<Interface>::unblockAuth() const {
    RefuseFunction();
}

template <typename Interface>
void KeyAuth<Interface>::unblock(const ByteVector&, const ByteVector&) {
    RefuseFunction();
}

template <typename Interface>
void KeyAuth<Interface>::unblock(const ByteVector&) {
    RefuseFunction();
}

template <typename Interface>
CCard& KeyAuth<Interface>::InFolder() const {
    this->m_record.SelectFolder();
    return this->m_record.card().ciaCard();
}

// The member templates are defined in this file, so both kinds in use must be instantiated here
// for others to link.
template class KeyAuth<IExtAuth>;
template class KeyAuth<IAuth>;

// ---- The administrator's key ----

VlmExtAuth::VlmExtAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key)
    : KeyAuth(card, handle, key),
      m_toUpdate(VlmCard::scOfObject(key, CCioAccessControlRule::Update)),
      m_toUse(VlmCard::scOfObject(key, CCioAccessControlRule::Execute)) {}

void VlmExtAuth::verify(const ByteVector& cryptogram) {
    constexpr int kWrongCryptogram = 0x6985;
    // Cleared before anything can throw, so that a failed attempt doesn't leave an earlier success
    // standing.
    m_isVerified = false;
    Require(!cryptogram.empty(), VC::ExcIllegalParameter);
    CCard& card = InFolder();
    const SentOnce once(card);
    try {
        card.externalAuthenticate(0x00, m_keyReference, cryptogram);
    } catch (const SCU::IsoException& refusal) {
        if (refusal.sw12() == kWrongCryptogram)
            throw SCU::IsoException(StatusWord::WrongSecret, refusal.GetDebugMessage());
        throw;
    }
    m_isVerified = true;
}

void VlmExtAuth::change(const ByteVector& cryptogram, const ByteVector& newKey) {
    constexpr unsigned long kKeyObject = 0xA5;
    constexpr unsigned long kKeyValue = 0xDF29;
    const int length = newKey.size();
    Require(length == kBlock || length == 2 * kBlock || length == 3 * kBlock,
            VC::ExcIllegalParameter);
    // Comes first because the card may forget the challenge once other commands arrive;
    // establishing the condition may ask the user.
    verify(cryptogram);
    m_record.card().establishSC(cia(), m_toUpdate, false);
    // A 16-byte key gives DF 29 10 and the key, 19 bytes, and around them A5 13, 21 bytes in all.
    const CBerTlv object(kKeyObject, CBerTlv(kKeyValue, newKey).octet());
    InFolder().putData(0x00, 0xFF, object.octet(), true);
    CheckNewKey(newKey);
}

// The card has the new key already. So only that it doesn't know it is a failure: who hears of
// another one would go on with the old key.
void VlmExtAuth::CheckNewKey(const ByteVector& key) {
    try {
        IASSCU::CDESKey cipher;
        cipher.SetKey(key);
        // The challenge is exactly one cipher block, so it needs no padding.
        verify(cipher.Encrypt(getChallenge(), IASSCU::CDESKey::Cbc, IASSCU::CDESKey::NoPadding));
    } catch (const SCU::IsoException& refusal) {
        if (IsRefusedKey(refusal))
            throw;
        SCU_TRACE(WARNING, "no proof of the new key: " << std::hex << refusal.sw12());
    } catch (...) {
        SCU_TRACE(WARNING, "no proof of the new key");
    }
}

// Asks the card by an authentication without data. Success and 63xx settle the answer; after
// another refusal the last known one stands.
bool VlmExtAuth::isVerified() {
    CCard& card = InFolder();
    try {
        card.externalAuthenticate(0x00, m_keyReference, CCard::nodata);
        m_isVerified = true;
    } catch (const SCU::IsoException& refusal) {
        if (IsRefusedKey(refusal))
            m_isVerified = false;
    }
    return m_isVerified;
}

bool VlmExtAuth::logout() {
    constexpr unsigned char kReset = 0xFF;
    // Forgotten even when the card can't be told, in which case the caller gets false.
    m_isVerified = false;
    try {
        InFolder().externalAuthenticate(kReset, m_keyReference, CCard::nodata);
        return true;
    } catch (...) {
        return false;
    }
}

void VlmExtAuth::invalidate() {
    RefuseFunction(VC::ExcIllegalParameter);
}

std::string VlmExtAuth::algOID() const {
    return "1 2 840 113549 3 7";
}

ByteVector VlmExtAuth::iv() const {
    return ByteVector("0000000000000000");
}

ByteVector VlmExtAuth::getChallenge() {
    // Done before the folder is selected, since others may select something else while the user is
    // asked.
    m_record.card().establishSC(cia(), m_toUse, false);
    CCard& card = InFolder();
    const CommandClass proprietary(card, true);
    const ByteVector challenge = card.getChallenge(0x00, kBlock);
    Require(challenge.size() == kBlock);
    return challenge;
}

// ---- The card's own proof ----

void VlmIntAuth::verify(const ByteVector& challenge) {
    m_isVerified = false;
    Require(!challenge.empty(), VC::ExcIllegalParameter);
    InFolder().internalAuthenticate(0x00, m_keyReference, challenge, 0);
    // Reached only when the card has answered; isVerified() returns this flag without asking the
    // card again.
    m_isVerified = true;
}

void VlmIntAuth::change(const ByteVector&, const ByteVector&) {
    RefuseFunction();
}

bool VlmIntAuth::logout() {
    RefuseFunction();
}

void VlmIntAuth::invalidate() {
    RefuseFunction();
}

} // namespace IAS
