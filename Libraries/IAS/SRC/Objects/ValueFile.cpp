/*
 * Turns the value field of a card record into a path, and describes, creates, writes or deletes
 * the file there. The path is settled when the object is made. An empty one stands for no file:
 * Parameters() and Delete() then send nothing to the card, while Create() and Write() need a real
 * path.
 */
#include "IAS/SRC/Objects/ValueFile.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/Commands/CardException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

namespace IAS {

using VC::ByteVector;

ValueFile::ValueFile(VlmCard& card, const CCioObjectValue& value, const CCiaPath& folder)
    : m_card(card) {
    if (value.type() != CCioObjectValue::Indirect)
        return;
    const CCiaPath path(value.value());
    if (!path.efidOrPath().empty())
        m_path = folder + path;
}

CCioObjectValue ValueFile::Reference(const CCiaPath& folder) const {
    CCioObjectValue value;
    value.setType(CCioObjectValue::Indirect);
    // Without a file there is no folder to take off, so the empty path is encoded as it is.
    value.setValue((IsNone() ? m_path : m_path - folder).encode());
    return value;
}

std::optional<CFileControlParameters> ValueFile::Parameters() const {
    if (IsNone())
        return std::nullopt;
    CFileControlParameters parameters;
    try {
        m_card.selectEF(m_path, &parameters);
    } catch (const SCU::IsoException& e) {
        // Only a status that means a missing file becomes an empty result; any other failure still
        // reaches the caller.
        if (!StatusWord::IsMissing(e.sw12()))
            throw;
        return std::nullopt;
    }
    return parameters;
}

CFileControlParameters ValueFile::ParametersLike(const CFileControlParameters& parameters) {
    using Parameters = CFileControlParameters;
    const auto contact = parameters.securityAttributesCompact(Parameters::Contact);
    const auto contactless = parameters.securityAttributesCompact(Parameters::Contactless);
    // Without them everybody might read the other file.
    VC::Require(!contact.empty() || !contactless.empty(), VC::ExcFormatNotSupported);
    Parameters similar(Parameters::TransparentEF);
    similar.setSecurityAttributesCompact(contact, contactless, false);
    return similar;
}

void ValueFile::Create(const ByteVector& content, const CFileControlParameters& parameters) const {
    try {
        m_card.createFile(m_path, content, parameters);
    } catch (const SCU::IsoException& e) {
        // ValueObject::CreateFile and VlmDataObject::Move recognise a full card by this message,
        // so other failures have to pass unchanged.
        VC::Require(e.sw12() != StatusWord::NoSpace, VC::ExcCardFull);
        throw;
    }
}

void ValueFile::Write(const ByteVector& content) const {
    m_card.getSharedFile(m_path, false)->write(content);
}

void ValueFile::Delete() const {
    VC::Require(!IsPart(), VC::ExcActionProhibited);
    if (!IsNone())
        m_card.deleteFile(m_path);
}

void ValueFile::Discard() const noexcept {
    try {
        Delete();
    } catch (...) {
        SCU_TRACE(WARNING, "a file without an object stays on the card");
    }
}

} // namespace IAS
