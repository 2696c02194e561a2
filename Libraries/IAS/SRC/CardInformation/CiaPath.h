// Where something lies on a card: a file, a window in one, or an object with a tag; in the master
// file or in an application (the Path of ISO/IEC 7816-15).
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

// A plain value. Failures are VC::CardFrameworkExceptions and leave it as it was: "Illegal
// parameter in function call." for a value that can't be set or a path that can't be selected, "An
// unknown error occurred." for an operation that the path has no answer to.
//
// efidOrPath is a run of file identifiers of two bytes, from the master file on when it begins with
// 3F00. A single byte behind them tells how a card selects it, as P1 does; operations on paths
// understand it and leave it out of what they give.
class CCiaPath {
public:
    enum ObjectReferenceType : int {
        ByContents = 0, // one of the others, as the fields are set
        Efid = 1,
        TagRef = 2,
        AppFileRef = 3,
        AppTagRef = 4,
    };

    CCiaPath() = default;
    explicit CCiaPath(ObjectReferenceType type) : m_type(type) {}
    CCiaPath(const VC::ByteVector& aid, const VC::ByteVector& efidOrPath)
        : m_aid(aid), m_efidOrPath(efidOrPath) {}
    CCiaPath(const VC::ByteVector& aid, const VC::ByteVector& efidOrPath,
             const VC::ByteVector& tag); // which mustn't be empty
    // Reads an element. Its type is fixed then. Throws "Error encountered while decoding format."
    // and the texts of CDerOctet and CStructure.
    explicit CCiaPath(const VC::ByteVector& der);
    VC::ByteVector encode() const;
    // From the identifiers in hexadecimal digits: "3F002F00".
    static CCiaPath ofFile(const char* path) { return {VC::ByteVector(), VC::ByteVector(path)}; }

    bool isNull() const; // whatever the window is
    int type() const;
    VC::ByteVector aid() const { return m_aid; }
    VC::ByteVector efidOrPath() const { return m_efidOrPath; }
    VC::ByteVector tag() const { return m_tag; }
    // The window; -1 when there is none. It is written only when both are set.
    int index() const { return m_index; }
    int length() const { return m_length; }

    // A path of a fixed type takes an application or a tag only if that type has one.
    void setAid(const VC::ByteVector& aid);
    void setTag(const VC::ByteVector& tag);
    void setEfidOrPath(const VC::ByteVector& path) { m_efidOrPath = path; }
    void setIndex(int index) { m_index = index; }
    void setLength(int length) { m_length = length; }

    bool isAbsolute() const;
    CCiaPath parent() const;    // the folder, without a window
    VC::ByteVector fid() const; // the last file identifier

    // The other path as seen from this one: an absolute one replaces it, any other is appended. An
    // identifier that ends the one and begins the other is taken once. The window is the other's.
    CCiaPath& operator+=(const CCiaPath& right);
    CCiaPath operator+(const CCiaPath& right) const { return CCiaPath(*this) += right; }
    // What leads from the absolute path `prefix` to this one, or this one when it isn't below that.
    CCiaPath& operator-=(const CCiaPath& prefix);
    CCiaPath operator-(const CCiaPath& prefix) const { return CCiaPath(*this) -= prefix; }

    // Compare all fields as they are.
    bool operator==(const CCiaPath& other) const;
    bool operator!=(const CCiaPath& other) const { return !(*this == other); }

private:
    bool IsFile() const { return type() == Efid || type() == AppFileRef; }
    CCiaPath Regularized() const;

    int m_type = ByContents;
    VC::ByteVector m_aid;
    VC::ByteVector m_efidOrPath;
    VC::ByteVector m_tag;
    int m_index = -1;
    int m_length = -1;
};

} // namespace IAS
