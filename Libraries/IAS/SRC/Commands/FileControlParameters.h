// What a card tells of a file when it is selected, and is told to create one.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Commands/SecurityAttributeCompact.h"

#include <vector>

namespace IAS {

// All values are absent at first: numbers are 0, byte strings and lists empty. Failures are
// VC::CardFrameworkExceptions and leave the object as it was; setters throw "Illegal parameter in
// function call." for a value that no card could be told.
class CFileControlParameters {
public:
    enum CommunicationMode : int { Contact = 0, Contactless = 1 };
    enum FileType : int { OtherFile = 0, DF = 2, TransparentEF = 3 };
    enum State : int {
        NoInformation = 0,
        Creation = 1,
        Initialisation = 2,
        Activated = 3,
        Deactivated = 4,
        Terminated = 5,
        OtherState = 6,
    };
    using SecurityAttributes = std::vector<CSecurityAttributeCompact>;

    // The short identifier of a file that says it has none.
    static constexpr unsigned char noShortFileID = 0xFF;

    CFileControlParameters() = default;
    // Throws "An unknown error occurred." for OtherFile.
    explicit CFileControlParameters(FileType type);
    // Read the answer of a SELECT: an FCP template, or an FCI template with or without one. Throw
    // "Error encountered while decoding format." for what is none, and what
    // CSecurityAttributeCompact throws.
    explicit CFileControlParameters(const VC::ByteVector& bytes) { *this = bytes; }
    CFileControlParameters& operator=(const VC::ByteVector& bytes);
    // The FCP template, as CREATE FILE takes it.
    operator VC::ByteVector() const;

    FileType type() const;
    State state() const;

    // In bytes, up to 65535. A card gives the size without its structural information, the size
    // with it, or both; size() prefers the first.
    int size() const { return m_sizeExclStruct != 0 ? m_sizeExclStruct : m_sizeInclStruct; }
    int sizeExclStruct() const { return m_sizeExclStruct; }
    int sizeInclStruct() const { return m_sizeInclStruct; }
    void setSize(int size) { setSizeExclStruct(size); }
    void setSizeExclStruct(int size);
    void setSizeInclStruct(int size);

    // Setters take no bytes, or 2 for the identifier, 1 for the short one, 5 to 16 for the name.
    // The identifier and name that a card gave may have any length.
    const VC::ByteVector& fileIdentifier() const { return m_fileIdentifier; }
    const VC::ByteVector& shortFileIdentifier() const { return m_shortFileIdentifier; }
    const VC::ByteVector& dfName() const { return m_dfName; }
    void setFileIdentifier(const VC::ByteVector& bytes);
    void setShortFileIdentifier(const VC::ByteVector& bytes);
    void setDfName(const VC::ByteVector& bytes);

    const VC::ByteVector& proprietaryBerTlvData() const { return m_proprietaryBerTlvData; }
    const VC::ByteVector& proprietaryNonBerTlvData() const { return m_proprietaryNonBerTlvData; }
    void setProprietaryBerTlvData(const VC::ByteVector& bytes) { m_proprietaryBerTlvData = bytes; }
    void setProprietaryNonBerTlvData(const VC::ByteVector& bytes) {
        m_proprietaryNonBerTlvData = bytes;
    }

    // Throws "Illegal parameter in function call." for another mode.
    SecurityAttributes securityAttributesCompact(CommunicationMode mode) const;
    // Set the attributes of both modes; those not given become empty. inA1 wraps them in a template
    // of their own, as some cards want it.
    void setSecurityAttributesCompact(const SecurityAttributes& contact,
                                      const SecurityAttributes& contactless, bool inA1);
    void setSecurityAttributesCompact(const SecurityAttributes& contact, bool inA1);
    void setSecurityAttributeCompact(const CSecurityAttributeCompact& contact, bool inA1);
    // Whether nobody reads the file without a PIN or the like. True also when the card doesn't
    // tell.
    bool isPrivate() const;

private:
    static constexpr unsigned char kNoDescriptor = 0xFF;

    unsigned char m_descriptor = kNoDescriptor;
    unsigned char m_lifeCycle = 0;
    int m_sizeExclStruct = 0;
    int m_sizeInclStruct = 0;
    VC::ByteVector m_fileIdentifier;
    VC::ByteVector m_shortFileIdentifier;
    VC::ByteVector m_dfName;
    VC::ByteVector m_proprietaryBerTlvData;
    VC::ByteVector m_proprietaryNonBerTlvData;
    SecurityAttributes m_contact;
    SecurityAttributes m_contactless;
    bool m_inA1 = false;
};

} // namespace IAS
