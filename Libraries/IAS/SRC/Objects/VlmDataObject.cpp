/*
 * Stores data objects as a record and, unless the value is empty, a file for the value. Staged
 * changes reach the card in endUpdate(), which writes only the record, removes the value or
 * replaces it. A replacement goes into a new file if possible, so that the old value survives a
 * failure, and otherwise over the old one with a copy at hand to restore. Files that the card came
 * with keep their places, and their own access conditions count instead of those in the record.
 */
#include "IAS/SRC/Objects/VlmDataObject.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Values/Hex.h"

#include <cstring>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// The identifier of a file that the card came with, D001 to D008; no bytes for others.
ByteVector FixedNumber(const CCioOpaqueDO& record) {
    const CCioObjectValue value = record.value();
    if (value.type() != CCioObjectValue::Indirect)
        return ByteVector();
    const CCiaPath path(value.value());
    // Both bytes of the identifier are looked at below, so shorter paths are turned away first.
    if (path.efidOrPath().size() < 2)
        return ByteVector();
    const ByteVector number = path.fid();
    const bool isFixed = number[0] == 0xD0 && number[1] >= 0x01 && number[1] <= 0x08;
    return isFixed ? number : ByteVector();
}

bool IsFixed(const CCioOpaqueDO& record) {
    return !FixedNumber(record).empty();
}

} // namespace

VlmDataObject::VlmDataObject(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
    : ValueObject(card, cia, read, update) {}

VlmDataObject::VlmDataObject(VlmCard& card, const ObjectHandle& handle)
    : ValueObject(card, handle) {
    LearnConditions();
    LearnClasses();
}

void VlmDataObject::LearnConditions() {
    if (!IsFixed(Record()))
        return;
    const auto parameters = File().Parameters();
    // Without the file m_fileConditions stays empty, and securityCondition() goes by the record's
    // rules.
    if (!parameters)
        return;
    constexpr int kDeleteFile = 0x40;
    const auto conditionOf = [&](int access) {
        return m_record.card().fcpToSC(cia(), *parameters, access);
    };
    m_fileConditions = {{Rule::Read, conditionOf(kReadFile)},
                        {Rule::Update, conditionOf(kUpdateFile)},
                        {Rule::Delete, conditionOf(kDeleteFile)}};
}

CCioSecurityCondition VlmDataObject::securityCondition(int accessMode) const {
    if (m_fileConditions.empty())
        return ValueObject::securityCondition(accessMode);
    const auto found = m_fileConditions.find(accessMode);
    // Once the file's conditions are known, a mode other than reading, updating and deleting is
    // forbidden; the record isn't asked.
    return found != m_fileConditions.end() ? found->second : scForbidden();
}

// ---- Changes ----

void VlmDataObject::endUpdate() {
    const Changes changes = TakeStaged();
    CCioOpaqueDO& record = *changes.record;
    if (!m_record.IsOnCard())
        return Create(record, changes.value.value_or(ByteVector()));

    Establish(securityCondition(Rule::Update));
    // Another process may have moved the value since the staging began.
    const CCioOpaqueDO& current = Record();
    // If the value moved from one file to another meanwhile, the staged record still has the old
    // path, and writing it would make the record point to the wrong file.
    if (record.typeAttributes() != current.typeAttributes()) {
        record.setValue(current.value());
        record.setAccessControlRules(current.accessControlRules());
    }
    // A value that was never set leaves the file alone, while one that was set to nothing removes
    // it.
    if (!changes.value)
        WriteRecord(record);
    else if (changes.value->empty())
        RemoveValue(record);
    else
        ReplaceValue(record, *changes.value);
}

void VlmDataObject::WriteRecord(const CCioOpaqueDO& record) {
    m_record.CheckChanged(record);
    m_record.Update(record);
}

void VlmDataObject::RemoveValue(CCioOpaqueDO& record) {
    // Fetched before the record changes, as File() goes by the current record. The file goes last:
    // a failure in between leaves an unused file, not a record that names a missing one.
    const ValueFile file = File();
    record.setValue(ValueFile(m_record.card(), CCiaPath()).Reference(CCiaPath()));
    WriteRecord(record);
    file.Discard();
}

void VlmDataObject::ReplaceValue(CCioOpaqueDO& record, const ByteVector& value) {
    const ValueFile file = File();
    const auto parameters = file.Parameters();
    const bool isFixed = IsFixed(record);
    if (!parameters) {
        const CFileControlParameters fresh = ParametersFor(record);
        Prepare(record);
        // A file that the card came with is made again under its own identifier; others get a free
        // one.
        return PutInto(isFixed ? file : NewFile(), value, fresh, record);
    }
    const bool hasSameLength = !file.IsPart() && parameters->size() == value.size();
    if (isFixed && hasSameLength)
        return Overwrite(value, *parameters, nullptr);
    // A short value of the same length with an unchanged record is written in place, which saves a
    // new file. Going from 100 bytes to 120 is never such a case, so it is moved if the file isn't
    // fixed and a new one may be created.
    const bool isOneCommand =
        hasSameLength && value.size() <= kOneCommand && record.encode() == Record().encode();
    const bool canMove = !isFixed && !isOneCommand && CanCreate();
    // Move() returns false only for a full card; the old file is still intact then, and
    // overwriting it is the way left.
    if (canMove && Move(value, *parameters, record))
        return file.Discard();
    m_record.CheckChanged(record);
    Overwrite(value, *parameters, &record);
}

// For PutInto. A new file is chosen afterwards, when nobody is asked any more.
void VlmDataObject::Prepare(const CCioOpaqueDO& record) const {
    EstablishCreation();
    m_record.Prepare(m_record.handle().file, record);
}

// Makes the file, and then lets the record name it.
void VlmDataObject::PutInto(const ValueFile& file, const ByteVector& value,
                            const CFileControlParameters& parameters, CCioOpaqueDO& record) {
    // The record names the file before it is checked, so the check sees its final form. It comes
    // before CreateFile so that a refused record leaves no file behind.
    record.setValue(file.Reference(m_record.Folder()));
    m_record.CheckChanged(record);
    CreateFile(file, value, parameters);
    try {
        m_record.Update(record);
    } catch (...) {
        // The card may have taken the record all the same.
        const bool isUnused =
            Succeeds([&] { Require(Record().value().encode() != record.value().encode()); });
        // False also when the record couldn't be read back: the file then stays, because the
        // record may name it.
        if (isUnused)
            file.Discard();
        throw;
    }
}

// Whether there is room for both values at a time; the old one stays until the new one counts.
bool VlmDataObject::Move(const ByteVector& value, const CFileControlParameters& parameters,
                         CCioOpaqueDO record) {
    try {
        Prepare(record);
        // `record` is a copy, so the new path set in here doesn't reach the caller, who still
        // needs the old one if this returns false.
        PutInto(NewFile(), value, ValueFile::ParametersLike(parameters), record);
        return true;
    } catch (const VC::CardFrameworkException& e) {
        if (std::strcmp(e.GetDebugMessage(), VC::ExcCardFull) != 0)
            throw;
        return false;
    }
}

// Puts the value in the place of the old one, which comes back when anything fails.
void VlmDataObject::Overwrite(const ByteVector& value, const CFileControlParameters& parameters,
                              const CCioOpaqueDO* record) {
    // Read before anything is touched, as it is the only copy to restore from.
    const ByteVector before = ReadValue();
    const ValueFile file = File();
    // Write() needs the same length. A value of 200 bytes replaced by one of 150 therefore means
    // deleting the file and creating it again under the same path.
    const bool needsNewFile = before.size() != value.size();
    CFileControlParameters similar;
    const auto put = [&](const ByteVector& content) {
        if (needsNewFile)
            file.Create(content, similar);
        else
            file.Write(content);
    };
    if (needsNewFile) {
        // What can be refused is settled while the old file still exists.
        similar = ValueFile::ParametersLike(parameters);
        EstablishCreation();
    }
    try {
        if (needsNewFile)
            file.Delete();
        put(value);
        if (record != nullptr)
            m_record.Update(*record);
    } catch (...) {
        // A new file may already stand in the old one's place, so it has to go before the old
        // content can be created there again.
        try {
            if (needsNewFile)
                file.Discard();
            put(before);
        } catch (...) { // the first failure tells more
        }
        // The inner handler has ended, so this rethrows the first failure and not one from
        // restoring.
        throw;
    }
    if (record == nullptr)
        TellOthers();
}

// Of a change that no list shows: this user's processes, and those of others, who compare the
// record of the last change.
void VlmDataObject::TellOthers() const {
    VlmCard& card = m_record.card();
    card.updateMarker(ObjectsMarker);
    // A failure is ignored here, since the new value is already in its file.
    Succeeds([&] { card.setCardCf(card.cardCf()); });
}

// ---- Attributes ----

void VlmDataObject::application(const std::string& name) {
    Staged().setApplicationName(VC::AsByteVector(name));
}

void VlmDataObject::oid(const ByteVector& der) {
    CCioOpaqueDO& record = Staged();
    if (der.empty())
        return record.setApplicationOID("");
    std::string text;
    const bool isOne = Succeeds([&] {
        text = VC::CObjectIdentifier(VC::CDerOctet(der));
        Require(VC::CObjectIdentifier(text).Octet() == der);
    });
    Require(isOne, VC::ExcIllegalParameter);
    record.setApplicationOID(text);
}

std::string VlmDataObject::application() const {
    const ByteVector name = Record().applicationName();
    // A nameless object in a file that the card came with is called by the file's identifier in
    // hexadecimal.
    return VC::AsString(name.empty() ? VC::AsByteVector(ByteVectorToHex(FixedNumber(Record())))
                                     : name);
}

ByteVector VlmDataObject::oid() const {
    const std::string text = Record().applicationOID();
    return text.empty() ? ByteVector() : VC::CObjectIdentifier(text).Octet();
}

bool VlmDataObject::modifiable() const {
    // For such a file the answer follows from the class learnt from its conditions, not from what
    // the record claims; priv() does the same for reading.
    return IsFixed(Record()) ? m_update == PROT_FREE : ValueObject::modifiable();
}

bool VlmDataObject::priv() const {
    return IsFixed(Record()) ? m_read != PROT_FREE : ValueObject::priv();
}

} // namespace IAS
