// The readers of the machine and their states, in the form in which PC/SC waits for changes.
#pragma once

#include <winscard.h>

#include <string>
#include <vector>

class CReaderList {
public:
    CReaderList();
    CReaderList(const CReaderList& other);
    CReaderList& operator=(const CReaderList& other);

    // Replaces the list with the usable readers that the service knows now. A failure leaves no
    // readers; its code goes to `result` or, without that, is thrown as os_error. Having no reader
    // is no failure.
    const std::vector<std::string>& findReaders(long context, long* result = nullptr);

    std::size_t size() const { return m_names.size(); }
    bool empty() const { return m_names.empty(); }
    const std::string& operator[](std::size_t i) const { return m_names[i]; }
    const std::vector<std::string>& readers() const { return m_names; }

    // size() + 1 records, for SCardGetStatusChange: the one of reader i at i, then that of the
    // pseudo-reader. They hold until the list is changed.
    SCARD_READERSTATE* readerStates() { return m_states.data(); }
    const SCARD_READERSTATE* readerStates() const { return m_states.data(); }

    void clear(); // the record of the pseudo-reader stays as it is

    // Takes the readers of the other list out of this one.
    CReaderList& operator-=(const CReaderList& other);

    // The same names, in any order.
    bool operator==(const CReaderList& other) const;
    bool operator!=(const CReaderList& other) const { return !(*this == other); }

private:
    long Query(long context);
    bool Contains(const std::string& name) const;
    template <typename Condition>
    void RemoveIf(Condition isUnwanted);
    void PointToNames();

    std::vector<std::string> m_names;
    std::vector<SCARD_READERSTATE> m_states;
};

inline CReaderList operator-(CReaderList a, const CReaderList& b) {
    return a -= b;
}

// The usable readers with their states; none while the service doesn't answer, as for context 0.
CReaderList CurrentReaders();
CReaderList CurrentReaders(long context);

// Whether the settings "ExcludedReaders" name the reader, with whatever value: it is left alone.
bool IsExcludedReader(const std::string& reader);
