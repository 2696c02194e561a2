// Where on a card there is room for new values and keys.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <list>
#include <optional>
#include <vector>

constexpr int kLongestFile = 0xFFFF;
constexpr int kReach = 0x8000; // commands get no further, and so values don't

// Keeps what a card says of a part of a file within the longest one.
void Limit(SFileReference& area);

// A free part of a file or, without a path, a free place for a key.
struct CUnusedSpace {
    SFileReference area;
    unsigned char authId = 0; // the PIN that protects it; 0 for what all can read
    unsigned char keyReference = 0;
    // Given back, but its value may still be there, and even the entry that has it.
    bool isToWipe = false;

    bool isKeyPlace() const { return area.path.empty() && keyReference != 0; }
    int end() const { return area.offset + area.length; }
};

// In the order of the card's file.
class CEFUnusedSpace {
public:
    const std::list<CUnusedSpace>& getUnusedSpaceList() const { return m_spaces; }

    // Together with what it touches, unless only one of them is to be wiped.
    void addUnusedSpace(CUnusedSpace space);
    // What isn't free stays as it is.
    void removeUnusedSpace(const CUnusedSpace& used);
    // The first room for so many bytes; it stays in the list.
    std::optional<CUnusedSpace> findUnusedSpace(bool isPrivate, int size) const;
    // The smallest free part of a file of which the list has others.
    std::optional<CUnusedSpace> takeSmallest();
    std::vector<CUnusedSpace> takeSpacesToWipe();
    bool hasSpacesToWipe() const;

    // False for a file that is damaged: what stands before that is in the list.
    bool Decode(const VC::ByteVectorBase& content);
    VC::ByteVector Encode() const;

private:
    std::list<CUnusedSpace> m_spaces;
};
