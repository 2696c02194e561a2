#include "TokenPKCS15/TokenGeneric/Classes/CardBlocks.h"

#include "CryptoTools/crypto_openssl.h"

#include <algorithm>

CardIdentity::Hash CardIdentity::HashOf(const std::string& text) {
    unsigned char digest[32] = {};
    SYS_SHA256(text.data(), text.size(), digest);
    Hash hash;
    std::copy_n(digest, hash.size(), hash.begin());
    return hash;
}

CardIdentity CardBlocks::OwnerOf(const SharedTable::Hold& table, int block) const {
    return {table.Read<CardIdentity::Hash>(block + reader),
            table.Read<CardIdentity::Hash>(block + application),
            table.Read<std::uint32_t>(block + insertion)};
}

template <typename Condition>
int CardBlocks::FindWhere(const SharedTable::Hold& table, Condition condition) const {
    for (int block = 0; block < kCount * length; block += length) {
        if (condition(OwnerOf(table, block)))
            return block;
    }
    return -1;
}

int CardBlocks::Find(const SharedTable::Hold& table, const CardIdentity& card) const {
    if (card.IsEmpty())
        return -1;
    return FindWhere(table, [&](const CardIdentity& owner) { return owner == card; });
}

int CardBlocks::FindOrTake(SharedTable::Hold& table, const CardIdentity& card, bool* isNew) const {
    int block = Find(table, card);
    if (isNew != nullptr)
        *isNew = block < 0;
    if (block >= 0 || card.IsEmpty())
        return block;
    block = FindWhere(table, [](const CardIdentity& owner) { return owner.IsEmpty(); });
    if (block < 0)
        block = FindWhere(table, [&](const CardIdentity& owner) {
            return owner.reader == card.reader && owner.insertion != card.insertion;
        });
    if (block < 0)
        return -1;
    Free(table, block);
    table.Write(block + application, card.application);
    table.Write(block + insertion, card.insertion);
    table.Write(block + reader, card.reader); // the last one: whoever dies before leaves it free
    return block;
}

void CardBlocks::Free(SharedTable::Hold& table, int block) const {
    table.Clear(block + kept, length - kept);
}

bool CardBlocks::Forget(SharedTable::Hold& table, const CardIdentity::Hash& inReader,
                        std::uint32_t upTo) const {
    // The service's numbers have 16 bits and start again at 0. Above them is its start: who has
    // missed that tells nothing of the cards that came since.
    constexpr std::uint16_t kHalf = 0x8000;
    bool isAny = false;
    for (int block = 0; block < kCount * length; block += length) {
        const CardIdentity owner = OwnerOf(table, block);
        if (owner.reader == inReader && owner.insertion >> 16 == upTo >> 16 &&
            static_cast<std::uint16_t>(upTo - owner.insertion) < kHalf) {
            Free(table, block);
            isAny = true;
        }
    }
    return isAny;
}
