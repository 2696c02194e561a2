// What the processes of a user know of the PINs of the cards in the readers: the PINs themselves,
// enciphered, and how often they may still be wrong.
//
// It belongs to a card's stay in a reader. What was learnt of one card never reaches another one,
// and who pulls the card takes it along.
#pragma once

#include "CoreLib/ByteVector.h"
#include "TokenPKCS15/TokenGeneric/Classes/CardBlocks.h"

#include <p11-kit/pkcs11.h>

#include <cstdint>
#include <optional>
#include <string>

constexpr CK_ULONG kUnknownTries = ~CK_ULONG{0};

struct PinState {
    CK_ULONG triesLeft = kUnknownTries;
    bool lastVerifyOk = false;
    // No longer the one that the card came with. Nothing when nobody has stored that since the card
    // was inserted, or since the system took away the table: the card knows.
    std::optional<bool> isInitialized;
    // The user has changed it, and the card still says that he hasn't.
    bool isMarkMissing = false;
    std::uint64_t freshness = 0; // counts its values
};

// For one thread at a time. PINs go by the references that the card has for them, from 1 on.
//
// Writing answers CKR_GENERAL_ERROR when the system gives no memory to share, and CKR_HOST_MEMORY
// when there is no room: for a card's 17th PIN, or for one of more than kLongestPin bytes.
class PinCache {
public:
    static constexpr int kLongestPin = 511;
    static constexpr int kLongestSealed = 495;

    PinCache();

    // Nothing for a PIN that nobody has written about.
    std::optional<PinState> Get(const CardIdentity& card, unsigned char pinRef);

    // Empty when there is none.
    VC::ByteVector GetPin(const CardIdentity& card, unsigned char pinRef);
    CK_RV StorePin(const CardIdentity& card, unsigned char pinRef, const VC::ByteVectorBase& pin);

    // After a verification, or a question for the tries.
    CK_RV StoreTries(const CardIdentity& card, unsigned char pinRef, bool verified, CK_ULONG tries);
    CK_RV StoreInitialized(const CardIdentity& card, unsigned char pinRef, bool isInitialized);
    // It is initialized, and the mark is missing until StoreInitialized.
    CK_RV StoreMarkMissing(const CardIdentity& card, unsigned char pinRef);
    // The PIN has another value now. CKR_GENERAL_ERROR also for one that nobody has written about.
    CK_RV IncrementFreshness(const CardIdentity& card, unsigned char pinRef);

    // The PIN, the tries and whether it was right. What else is known of it stays.
    void DeletePin(const CardIdentity& card, unsigned char pinRef);
    void DeleteAllPins(const CardIdentity& card);
    // All of it, for the cards that were in the reader up to that insertion.
    void ForgetCards(const std::string& reader, std::uint32_t insertion);

    // Another secret in the way in which the cache keeps PINs, for who keeps it himself. Empty when
    // it is longer than kLongestSealed, or when the system has taken away the table meanwhile.
    VC::ByteVector Seal(const VC::ByteVectorBase& secret);
    VC::ByteVector Open(const VC::ByteVector& sealed);

private:
    template <typename Work>
    CK_RV OnEntry(const CardIdentity& card, unsigned char pinRef, bool mayTake, Work work);

    SharedTable m_table;
};
