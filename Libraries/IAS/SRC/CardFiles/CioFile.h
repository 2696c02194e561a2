// The directory files of a card: lists of its keys, certificates, data objects and ways to
// authenticate.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/CardInformation/CioObject.h"

#include <memory>
#include <vector>

namespace IAS {

// A list is loaded, changed in memory and written back as a whole. Records keep their numbers, from
// 0 on in the order of the file, and so do those that this program can't read: they have no object,
// and are written as they were, like all that weren't changed. The same goes for what a change has
// left that was cut off; see ListRewriting.h.
//
// Failures are those of CCiaFile, and "Error encountered while decoding format." and the texts of
// CDerOctet for a file that isn't such a list; the list then stays as it was.
class CCioFile : public CCiaFile {
public:
    using CCiaFile::CCiaFile;

    virtual void load() = 0;    // reads the window
    virtual void loadTLV() = 0; // reads no further than the list goes
    // Write the list and fill the window behind it.
    virtual void update() = 0; // with FF
    virtual void update(unsigned char pad) = 0;
    // The records as they were read, whatever has changed.
    virtual VC::ByteVector source() const = 0;

protected:
    // The tag of a record in the file, as CCioObjectFactory numbers it.
    static int ChoiceOf(const VC::ByteVector& element);
    // The record under that tag.
    static VC::ByteVector Tagged(const VC::ByteVector& record, int choice);
};

template <typename Kind>
class CCryptoInfoObjectFile : public CCioFile {
public:
    using CCioFile::CCioFile;
    // Forgets the file's cached content, too, so that the next one reads the card.
    ~CCryptoInfoObjectFile() override;
    CCryptoInfoObjectFile(const CCryptoInfoObjectFile&) = delete;
    CCryptoInfoObjectFile& operator=(const CCryptoInfoObjectFile&) = delete;

    void load() override { LoadFromCard(read()); }
    void loadTLV() override { LoadFromCard(readTLV()); }
    void load(const VC::ByteVector& bytes);
    void update() override { update(0xFF); }
    void update(unsigned char pad) override { write(VC::ByteVector(*this), pad); }
    operator VC::ByteVector() const;
    VC::ByteVector source() const override;

    int count() const { return static_cast<int>(m_records.size()); }
    // False for what a change has left there.
    bool isRecord(int number) const { return At(number).isRecord; }
    // Null for one that this program can't read, too. Throws std::out_of_range, like all that take
    // a number. The object belongs to the list; changes to it are written with the list.
    Kind* object(int number) { return At(number).object.get(); }
    const Kind* object(int number) const { return At(number).object.get(); }

    // Take a copy of the object.
    void append(const Kind& object) {
        m_records.push_back({VC::ByteVector(), object.clone(), true});
    }
    void replace(int number, const Kind& object);
    void remove(int number);

private:
    struct Record {
        VC::ByteVector source; // as it was read, or empty
        std::unique_ptr<Kind> object;
        bool isRecord;
    };

    void LoadFromCard(const VC::ByteVector& bytes);
    void TraceUnreadable(const VC::ByteVector& bytes) const;
    static bool CanRead(const VC::ByteVector& element);
    static Record Read(const VC::ByteVector& element);
    static VC::ByteVector Write(const Record& record);
    Record& At(int number) { return m_records.at(static_cast<std::size_t>(number)); }
    const Record& At(int number) const { return m_records.at(static_cast<std::size_t>(number)); }

    std::vector<Record> m_records;
    bool m_isDamaged = false; // the file, when it was last loaded
};

} // namespace IAS
