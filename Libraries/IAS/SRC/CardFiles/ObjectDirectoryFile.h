// EF.OD: where an application of the card has its directory files.
#pragma once

#include "IAS/SRC/CardFiles/CiaFile.h"
#include "IAS/SRC/CardFiles/ElementList.h"

#include <utility>
#include <vector>

namespace IAS {

// Load the list before it is changed: what update() writes takes the place of the file's content.
// Entries that hold their objects themselves aren't in the list, but stay in the file.
//
// Failures are those of CCiaFile, and "Error encountered while decoding format." and the texts of
// CDerOctet for a file that isn't such a list; the list then stays as it was.
class CObjectDirectoryFile : public CCiaFile {
public:
    using CCiaFile::CCiaFile;

    // The kind of objects in each file, as the standard numbers them, and its path as it is given
    // there.
    std::vector<std::pair<int, CCiaPath>>& cioFiles() { return m_files; }
    const std::vector<std::pair<int, CCiaPath>>& cioFiles() const { return m_files; }

    void load() { load(readDirectory()); }
    void load(const VC::ByteVector& bytes);
    operator VC::ByteVector() const;
    // Fills the rest of the window, so that no old entry is left there.
    void update() { write(VC::ByteVector(*this), 0x00); }

private:
    std::vector<std::pair<int, CCiaPath>> m_files;
    CElementList m_read;
};

} // namespace IAS
