// One element of a DER or BER structure: what card files, keys and certificates are read and
// written with.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "CoreLib/ByteVector.h"

namespace VC {

enum class TagClass { Any = -1, Universal, Application, Context, Private };

// A tag with contents, which are bytes or, in a constructed element, further elements. Bytes that
// were read are written back as they were, whatever length form they use; elements that were
// changed, and those around them, are written as DER. Elements nested more than 64 deep aren't
// read, so functions may follow a structure by recursion.
//
// Failures are CardFrameworkExceptions with the ExcBER texts; a failed change changes nothing.
// Memory that held contents is overwritten with zeros when it is given back. An element needs a
// lock of its owner when threads share it, even for reading; its copies and the constants don't.
class CDerOctet {
public:
    // The empty element 00 00, which stands for an absent one. Usable at any time, even while the
    // process ends.
    static const CDerOctet& null;

    CDerOctet() : CDerOctet(TagClass::Universal, false, 0) {}
    CDerOctet(TagClass c, bool constructed, unsigned long number);
    explicit CDerOctet(const ByteVectorBase& bytes) { Decode(bytes); }
    CDerOctet(const CDerOctet& other) : m_element(other.Copy()) {}
    CDerOctet& operator=(const CDerOctet& other);
    virtual ~CDerOctet() = default;

    // Reads the first element of the bytes and ignores what follows it.
    void Decode(const ByteVectorBase& bytes);

    TagClass Class() const noexcept { return m_element.tagClass; }
    bool Constructed() const noexcept { return m_element.constructed; }
    unsigned long TagNumber() const noexcept { return m_element.number; }
    // Whether the element, or one in it, was changed since it was read or copied.
    bool Modified() const noexcept { return m_modified; }

    ByteVector Octet() const; // the whole encoding
    ByteVector Data() const;  // the contents
    // The elements in a constructed one. They belong to it and stay until it is changed itself;
    // changing one of them changes the encoding of this element too.
    std::vector<CDerOctet*> SubOctetList() const;
    // Reads the elements in a constructed one ahead of their first use.
    void Expand() const;

    void Tag(TagClass c, unsigned long number);
    void Data(const ByteVectorBase& contents); // only for a primitive element
    void Clear();                              // removes the contents

    // Put a copy of an element into a constructed one: at the end; before the first greater
    // encoding, as a SET OF is ordered; before the first greater tag, as a SET is.
    void InsertLast(const CDerOctet& o);
    void InsertAscending(const CDerOctet& o);
    void InsertByTag(const CDerOctet& o);

    static ByteVector IdentOctets(TagClass c, bool constructed, unsigned long number);
    static ByteVector LengthOctets(unsigned long length);
    // The tag and the length of an element that takes `size` bytes with them, up to 65,539: for
    // some sizes the length is written longer than it need be. Below 2 they take more than that.
    static ByteVector HeaderFor(unsigned char tag, int size);

    // Compare the bytes of the encodings; a prefix is the smaller one.
    bool operator==(const CDerOctet& other) const { return Compare(other) == 0; }
    bool operator!=(const CDerOctet& other) const { return Compare(other) != 0; }
    bool operator<(const CDerOctet& other) const { return Compare(other) < 0; }
    bool operator<=(const CDerOctet& other) const { return Compare(other) <= 0; }
    bool operator>(const CDerOctet& other) const { return Compare(other) > 0; }
    bool operator>=(const CDerOctet& other) const { return Compare(other) >= 0; }

protected:
    // For a DerConstant.
    constexpr explicit CDerOctet(const unsigned char* encoding) noexcept
        : m_element{TagClass::Universal, false,        encoding[0], 2,
                    encoding[1],         encoding + 2, nullptr} {}

    // Throws ExcFormatDecodingError unless the element has that form and, when it is universal, one
    // of the two tag numbers.
    void Require(bool constructed, unsigned long number, unsigned long alternative) const;
    void Require(bool constructed, unsigned long number) const {
        Require(constructed, number, number);
    }

    // The contents of a primitive element, without a copy.
    ByteVectorBase Contents() const noexcept { return {m_element.contents, m_element.size}; }

private:
    template <typename T>
    friend union DerConstant;
    class Writer;

    // What was read, and the memory it lies in. Elements share the memory of the one around them.
    struct Element {
        TagClass tagClass;
        bool constructed;
        unsigned long number;
        int headerSize;
        int size;
        const unsigned char* contents;
        std::shared_ptr<const ByteVector> memory;

        const char* Read(const ByteVectorBase& bytes);
        int TotalSize() const noexcept { return headerSize + size; }
    };
    using Children = std::vector<std::unique_ptr<CDerOctet>>;

    CDerOctet(Element element, const CDerOctet* parent)
        : m_element(std::move(element)), m_parent(parent) {}

    static Element Decoded(ByteVector bytes);
    static bool IsNestedWithin(int levels, ByteVectorBase contents);
    Element Copy() const;
    void Replace(Element element);
    int Compare(const CDerOctet& other) const;
    void Touch() const noexcept;
    template <typename Precedes>
    void InsertBefore(const CDerOctet& o, Precedes precedes);
    template <typename Find>
    void Insert(const CDerOctet& o, Find findPosition);
    ByteVectorBase Encoding() const noexcept;
    void Write(Writer& writer) const;
    void WriteContents(Writer& writer) const;

    Element m_element;
    mutable std::unique_ptr<Children> m_children; // null until they are asked for
    const CDerOctet* m_parent = nullptr;
    mutable bool m_modified = false;
};

// Holds an element of the libraries that needs no code to be made and is never destroyed. It is
// primitive and universal, and its encoding, which must stay, has two bytes before the contents.
template <typename T>
union DerConstant {
    constexpr explicit DerConstant(const unsigned char* encoding) noexcept : element(encoding) {}
    ~DerConstant() {}

    T element;
};

} // namespace VC
