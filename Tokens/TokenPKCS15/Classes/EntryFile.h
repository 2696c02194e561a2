// A file of a card with DER elements one behind another, such as a directory of objects. Changes it
// so that the card has all other elements whole after each single command, whatever ends the work
// there.
//
// An element that is removed becomes a gap at first: one of the same size that says nothing. Then
// those behind it move up, one by one. A new one comes behind the last.
#pragma once

#include "CoreLib/ByteVector.h"

#include <p11-kit/pkcs11.h>

#include <functional>
#include <utility>
#include <vector>

// The size of the element at the start, with its tag and length; 0 when it isn't whole.
int SizeOfElement(const VC::ByteVectorBase& data);

// Whether no more elements follow. Cards fill the rest of a file with either.
inline bool IsPadding(unsigned char tag) {
    return tag == 0x00 || tag == 0xFF;
}

class EntryFile {
public:
    // Writes the bytes with one command; what it answers but CKR_OK ends the change.
    using Write = std::function<CK_RV(int offset, const VC::ByteVectorBase& bytes)>;

    struct Entry {
        int offset;
        int length;
        int original; // where it was when this object was made; -1 for a new one
        bool isGap;   // left by a change that was broken off
    };

    // `content` is as long as the file. What stands behind the last element doesn't matter.
    // `headOfGap` is what a gap has before its filling: elements that let readers of such a file
    // pass it over. One command takes at least 32 bytes.
    EntryFile(VC::ByteVector content, int longestWrite, Write write,
              VC::ByteVector headOfGap = VC::ByteVector());
    // A file that is only read.
    explicit EntryFile(VC::ByteVector content) : EntryFile(std::move(content), 0, nullptr) {}

    // As the card has them. Changes may bring them into another order.
    const std::vector<Entry>& Entries() const { return m_entries; }
    VC::ByteVectorBase At(const Entry& entry) const;
    int Used() const;                              // where the last entry ends
    bool IsDamaged() const { return m_isDamaged; } // nobody knows what follows
    // Neither a gap, nor the first one of two that are the same, nor one that another has replaced:
    // a change that was broken off may have left any of them, and the next one removes it.
    bool IsCurrent(const Entry& entry) const;
    // The content, with gaps in place of what isn't current.
    VC::ByteVector CurrentContent() const;

    // CKR_DEVICE_MEMORY without room, and CKR_DEVICE_ERROR for a file that is damaged, or hasn't
    // such an element: nothing is written then. Else they answer what the last command did. After a
    // failure other readers may find an element that was replaced beside the new one, which comes
    // later.
    CK_RV Append(const VC::ByteVectorBase& element);
    CK_RV Replace(int offset, const VC::ByteVectorBase& element);
    CK_RV Remove(int offset);
    // All elements at once. Also CKR_DEVICE_MEMORY when one command can't take what is to change.
    CK_RV ReplaceAll(const VC::ByteVectorBase& elements);
    // Ends what changes that were broken off have left, as all changes do. Not for damaged files.
    CK_RV CloseGaps();

private:
    using Position = std::vector<Entry>::iterator;

    void TakeEntries();
    bool TakeEntry(int offset);
    bool IsGap(int offset, int length) const;
    Position Find(int offset);
    bool IsSame(const Entry& a, const Entry& b) const;
    bool IsReplaced(const Entry& entry) const;
    VC::ByteVector HeadOfGap(int length) const;
    VC::ByteVector MarkFor(const Entry& replaced) const;

    CK_RV Put(int offset, const VC::ByteVectorBase& bytes);
    CK_RV PutLastFirst(int offset, const VC::ByteVectorBase& bytes);
    CK_RV Add(const VC::ByteVectorBase& element, int original,
              const VC::ByteVectorBase& gapBefore = VC::ByteVector());
    CK_RV RemoveDoubles(const Entry& entry);
    CK_RV MakeGap(Position entry);
    CK_RV MoveBehind(Position gap);
    CK_RV MoveToEnd(Position entry);
    CK_RV Wipe(Position last);

    VC::ByteVector m_content;
    const int m_longestWrite;
    const Write m_write;
    const VC::ByteVector m_headOfGap;
    std::vector<Entry> m_entries;
    bool m_isDamaged = false;
};
