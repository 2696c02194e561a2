// One BER-TLV data object of an IAS card's commands, answers and files.
#pragma once

#include "CoreLib/ByteVector.h"

#include <vector>

namespace IAS {

// A tag and a value; a constructed object's value is the encodings of its children, one behind the
// other. An object made without a tag is null: it is written as no bytes.
//
// Bytes from a card may hold anything. What can't be read throws VC::CardFrameworkException
// "Error encountered while decoding format."; no bytes at all, and other arguments that make no
// sense, "Illegal parameter in function call."; an operation that doesn't fit the object, such as
// any but isNull, clear and octet on a null one, "An unknown error occurred.". A failed call leaves
// the object as it was.
class CBerTlv {
public:
    // How many constructed objects may lie within each other in split and merge.
    static constexpr int kMaxDepth = 32;

    CBerTlv() = default;
    // The tag is the number that its bytes make: 0x5F20.
    CBerTlv(unsigned long tag, const VC::ByteVectorBase& value);
    // A value of n zero bytes.
    CBerTlv(unsigned long tag, int n);
    // Reads the first object; bytes behind it don't matter.
    explicit CBerTlv(const VC::ByteVector& bytes);
    // The same for cards that write a length of 128 to 255 as that one byte; it is read so when it
    // fits the whole input. Later assignments of bytes are read alike, unless mode is 0.
    CBerTlv(const VC::ByteVector& bytes, int mode);
    CBerTlv& operator=(const VC::ByteVector& bytes);

    bool isNull() const { return m_isNull; }
    unsigned long tag() const;
    VC::ByteVector data() const;
    bool constructed() const;
    int tagClass() const; // 0 universal, 1 application, 2 context-specific, 3 private
    void setData(const VC::ByteVectorBase& value);
    void clear() { m_value.clear(); } // the value only

    // The value of a primitive object as a big-endian number of 1, 2, or 1 to 8 bytes.
    unsigned char asByte() const;
    unsigned short asShort() const;
    unsigned long asNumber() const;
    void setByte(unsigned char value);
    void setShort(unsigned short value);
    void setNumber(unsigned long value); // the low 32 bits, in as few bytes as they take

    // Appends a child to a constructed object: an encoding as it stands, or an object.
    void addSubTlv(const VC::ByteVectorBase& encoding);
    void addSubTlv(const CBerTlv& child);
    CBerTlv& operator<<(const VC::ByteVectorBase& encoding);
    CBerTlv& operator<<(const CBerTlv& child);

    // The direct children. A last one that is longer than what is there has the rest. Asked for one
    // child, the answer is null when there is none; several are an error.
    std::vector<CBerTlv> getSubTlvs() const;
    std::vector<CBerTlv> getSubTlvs(unsigned long tag) const;
    CBerTlv getSubTlv(unsigned long tag) const;

    // The same for objects that stand in plain bytes; bytes 00 and FF between them are skipped.
    static std::vector<CBerTlv> getSubTlvs(const VC::ByteVectorBase& bytes);
    static std::vector<CBerTlv> getSubTlvs(unsigned long tag, const VC::ByteVectorBase& bytes);
    static CBerTlv getSubTlv(unsigned long tag, const VC::ByteVectorBase& bytes);

    // How many bytes the object at that offset says it has, which may be more than there are; -1
    // when its tag or length isn't complete or can't be read. Never throws.
    static int getBerTlvSize(const VC::ByteVectorBase& bytes, unsigned long offset);
    // What a byte 00 in the place of an object means. Most files end there, and what follows was
    // deleted. In EF.DIR and EF.OD, and in answers, more may follow.
    enum class Zeros { EndObjects, AreSkipped };
    // Where the next object in a file begins, from the end of the last one on. Other programs leave
    // bytes FF between objects. There is none where the bytes end, or the file by a byte 00.
    static int nextObject(const VC::ByteVectorBase& bytes, int offset,
                          Zeros zeros = Zeros::EndObjects);
    // Where the last whole object ends that can be reached so from that offset on.
    static int endOfObjects(const VC::ByteVectorBase& bytes, int offset = 0);
    // The encodings of the objects in such a directory, up to one that isn't whole. None of these
    // throws.
    static std::vector<VC::ByteVector> objectsInFile(const VC::ByteVector& file);
    static int tagClass(unsigned long tag);
    static bool constructed(unsigned long tag);

    VC::ByteVector octet() const;
    operator VC::ByteVector() const { return octet(); }

    // Separates a constructed object's content into the tags and lengths of all levels and the
    // values of the primitive objects; merge puts them together again as this object's content. It
    // refuses values that are left over.
    void split(VC::ByteVector& headers, VC::ByteVector& values) const;
    void merge(const VC::ByteVectorBase& headers, const VC::ByteVectorBase& values);

private:
    void Decode(const VC::ByteVector& bytes, bool isLenient);
    void RequireForm(bool isConstructed) const;

    bool m_isNull = true;
    int m_mode = 0;
    unsigned long m_tag = 0;
    VC::ByteVector m_value;
};

} // namespace IAS
