// Which part of a shared table belongs to which card.
//
// Each process counts slots in its own way. So the parts go by what is in the slots, and what one
// process learnt of a card never reaches another card.
#pragma once

#include "TokenPKCS15/TokenGeneric/HelperClasses/SharedTable.h"

#include <array>
#include <cstdint>
#include <string>

// One application of the card in a reader, from the card's insertion to its removal.
struct CardIdentity {
    using Hash = std::array<unsigned char, 7>;
    static Hash HashOf(const std::string& text);

    Hash reader{};
    Hash application{};
    std::uint32_t insertion = 0; // see InsertionOf
    Hash card{};                 // whatever the application

    bool IsEmpty() const { return reader == Hash{}; } // of no card
    bool operator==(const CardIdentity& other) const {
        return reader == other.reader && application == other.application &&
               insertion == other.insertion;
    }
};

// A table of 16 blocks. The members are offsets in a block: where it has its card's identity.
struct CardBlocks {
    static constexpr int kCount = 16;

    int length;
    int kept; // so many bytes at the start of a block aren't its card's
    int reader;
    int application;
    int insertion;

    // Give the block's offset in the table, or -1. The second one gives a card without a block a
    // free one, or that of a card that was in the reader before, with zeros in it.
    int Find(const SharedTable::Hold& table, const CardIdentity& card) const;
    int FindOrTake(SharedTable::Hold& table, const CardIdentity& card, bool* isNew = nullptr) const;

    // Clears and frees the blocks of the cards that were in the reader up to that insertion; false
    // when there are none.
    bool Forget(SharedTable::Hold& table, const CardIdentity::Hash& inReader,
                std::uint32_t upTo) const;

private:
    CardIdentity OwnerOf(const SharedTable::Hold& table, int block) const;
    void Free(SharedTable::Hold& table, int block) const;
    template <typename Condition>
    int FindWhere(const SharedTable::Hold& table, Condition condition) const;
};
