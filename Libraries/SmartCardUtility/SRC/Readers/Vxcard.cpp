#include "SmartCardUtility/SRC/Readers/Vxcard.h"

#include "Platform/hex.h"
#include "SmartCardUtility/SRC/Readers/CardNames.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <algorithm>
#include <bitset>
#include <cstdlib>
#include <cstring>
#include <exception>

namespace {

// The length that the ATR itself declares (ISO 7816-3), but at most `limit`. No byte is read that
// the bytes before it haven't announced, nor one that can't change the answer.
int AtrLength(const unsigned char* atr, int limit) {
    limit = std::min(limit, MAX_ATR_SIZE);
    const int historicalBytes = atr[1] & 0x0F;
    bool hasCheckByte = false;
    int length = 2;
    for (int indicator = 1;;) { // T0, then TD1, TD2...
        length += static_cast<int>(std::bitset<4>(atr[indicator] >> 4).count());
        const bool isFollowed = (atr[indicator] & 0x80) != 0;
        if (!isFollowed || length + historicalBytes >= limit)
            break;
        indicator = length - 1;
        hasCheckByte |= (atr[indicator] & 0x0F) != 0; // every protocol but T=0
    }
    return std::min(length + historicalBytes + (hasCheckByte ? 1 : 0), limit);
}

bool Fits(const SCU::CardType& type, const unsigned char* atr) {
    return type.IsUsable() &&
           type.FitsStartOf(VC::ByteVectorBase(atr, AtrLength(atr, type.mask->size())));
}

} // namespace

long VxCardListCards(SCARDCONTEXT, const unsigned char* atr, const void*, unsigned long,
                     char** cards, unsigned long* length) try {
    if (atr == nullptr || cards == nullptr || length == nullptr)
        return SCARD_E_INVALID_PARAMETER;
    const auto types = SCU::ReadCardTypes();
    if (!types)
        return SCARD_F_INTERNAL_ERROR;
    if (types->empty())
        return SCARD_S_SUCCESS;

    SCU::StringList names;
    const auto type = std::find_if(types->begin(), types->end(),
                                   [&](const SCU::CardType& each) { return Fits(each, atr); });
    if (type != types->end())
        names.AddString(type->name);
    const std::string text = names.ToMultiString();
    void* buffer = std::realloc(*cards, text.size());
    if (buffer == nullptr)
        return SCARD_E_NO_MEMORY;
    std::memcpy(buffer, text.data(), text.size());
    *cards = static_cast<char*>(buffer);
    *length = text.size();
    return SCARD_S_SUCCESS;
} catch (const std::exception&) {
    return SCARD_F_INTERNAL_ERROR;
}

long VxCardFreeMemory(SCARDCONTEXT, void* memory) {
    std::free(memory);
    return SCARD_S_SUCCESS;
}

void ConvHex(unsigned char* text, int size) {
    if (text == nullptr || size < 1)
        return;
    const char* digits = reinterpret_cast<const char*>(text);
    VC::DecodeHex({digits, strnlen(digits, static_cast<std::size_t>(size))}, text);
}
