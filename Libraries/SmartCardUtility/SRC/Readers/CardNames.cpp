/*
 * Turns the text of "atr.cnf" into card types and compares ATRs with them bit by bit.
 * ReadCardTypes parses the file anew at each call. IsCardMatchAtr asks FindCardTypes instead,
 * which keeps the usable entries of a name in g_atrCache; a name without any isn't stored, so the
 * next question reads the file again.
 */
#include "SmartCardUtility/SRC/Readers/CardNames.h"

#include "Platform/config_file.h"
#include "Platform/hex.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/ProcessCache.h"

#include <algorithm>
#include <sstream>

namespace SCU {

namespace {

ProcessCache<std::vector<CardType>> g_atrCache;
const FreeAtUnload s_free(g_atrCache);

// People copy an ATR as it is shown to them, with blanks between the bytes.
std::optional<VC::ByteVector> FromHex(std::string digits) {
    digits.erase(std::remove(digits.begin(), digits.end(), ' '), digits.end());
    VC::ByteVector bytes;
    bytes.resize(static_cast<int>(digits.size() / 2), 0);
    // An odd count means half a byte: "3B 9" leaves the three digits "3B9" and gives nothing.
    if (digits.size() % 2 != 0 || !VC::DecodeHex(digits, bytes.begin()))
        return std::nullopt;
    return bytes;
}

std::vector<CardType> ParseCardTypes(const std::string& text) {
    std::vector<CardType> types;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // getline cuts at the line feed only. The carriage return of a Windows line end would
        // become part of the name or spoil the digits.
        if (!line.empty() && line.back() == '\r')
            line.pop_back();
        // The first ": " separates, so a value may contain another one. ATR and ATRMASK lines
        // ahead of the first Card belong to no entry and are skipped.
        const std::size_t colon = line.find(": ");
        if (colon == line.npos)
            continue;
        const std::string key = line.substr(0, colon);
        const std::string value = line.substr(colon + 2);
        if (key == "Card")
            types.push_back({value, {}, {}});
        else if (key == "ATR" && !types.empty())
            types.back().atr = FromHex(value);
        else if (key == "ATRMASK" && !types.empty())
            types.back().mask = FromHex(value);
    }
    return types;
}

std::vector<CardType> FindCardTypes(const std::string& name) {
    if (auto known = g_atrCache.Find(name))
        return *known;
    std::vector<CardType> types = ReadCardTypes().value_or(std::vector<CardType>());
    const auto isOther = [&](const CardType& each) {
        return each.name != name || !each.IsUsable();
    };
    // Entries that aren't usable must go here, because IsCardMatchAtr reads the mask of what is
    // left without asking whether there is one.
    types.erase(std::remove_if(types.begin(), types.end(), isOther), types.end());
    if (types.empty())
        return types;
    SCU_TRACE(DEBUG, "Found ATRMASK for : " << name);
    g_atrCache.Store(name, types);
    return types;
}

} // namespace

bool CardType::FitsStartOf(const VC::ByteVectorBase& cardAtr) const {
    if (!IsUsable() || mask->size() > cardAtr.size())
        return false;
    // Equal lengths of atr and mask make each index valid in all three. With the bytes 3B and mask
    // F0, a card's 3F differs by 04, which the mask drops, and fits; 4B differs by 70 and doesn't.
    for (int i = 0; i < mask->size(); ++i)
        if (((cardAtr[i] ^ (*atr)[i]) & (*mask)[i]) != 0)
            return false;
    return true;
}

std::optional<std::vector<CardType>> ReadCardTypes() {
    // Tells a file that can't be opened, which gives nothing, from one without entries, which
    // gives an empty list.
    if (!VC::ConfigHandle(SYS_ConfigOpen("atr.cnf")))
        return std::nullopt;
    // The searches of a settings file can't tell which card a line belongs to.
    std::vector<CardType> types;
    VC::OpenCheckedConfig("atr.cnf", [&](const std::string& text) {
        types = ParseCardTypes(text);
        return true;
    });
    return types;
}

bool IsCardMatchAtr(const StringList& cardNames, const VC::ByteVectorBase& atr) {
    const auto fits = [&](const CardType& type) {
        return type.mask->size() == atr.size() && type.FitsStartOf(atr);
    };
    const bool matches =
        std::any_of(cardNames.begin(), cardNames.end(), [&](const std::string& name) {
            const auto types = FindCardTypes(name);
            return std::any_of(types.begin(), types.end(), fits);
        });
    SCU_TRACE(DEBUG, "IsCardMatchAtr End with " << (matches ? "TRUE" : "FALSE"));
    return matches;
}

} // namespace SCU
