// The readers of the machine and what is in them, without a question to the PC/SC service.
#pragma once

#include "CardTracker/CardTracker.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace VC {
class OwnDialogs;
}

// Another number for each card in a reader, which all processes have in common: how the PC/SC
// service counts what happens there, below a number for the start of the service.
inline std::uint32_t InsertionOf(const SCU::PCSCWrapper::PCSCStatus& status) {
    return static_cast<std::uint32_t>(status.dwState >> 16);
}

// Readers that the settings "ExcludedReaders" name aren't there. Any thread may ask. For a reader
// that isn't known the questions throw SCU::PCSCException. CardMoved tells two cards apart by their
// states here also when the service or the reader has come anew between them.
//
// When a card goes, it ends what any process remembers of it, its PINs above all, and the dialog
// that the call which uses the card may have open.
class CP15CardTracker : private CCardTracker {
public:
    using PCSCStatus = SCU::PCSCWrapper::PCSCStatus;

    CP15CardTracker();
    ~CP15CardTracker() override { stop(); }

    // Knows the readers when it returns, if the service is there.
    void start();
    // The caller holds no lock that a callback takes. Afterwards there are no readers.
    void stop();

    void GetCurrentReaderList(SCU::StringList& list) const;
    void GetCardStatus(const std::string& reader, PCSCStatus& status);
    // The same, with SCARD_STATE_ATRMATCH when the card is one that the module supports.
    void LocateCard(const std::string& reader, PCSCStatus& status);
    // The same with a state of the card, SCARD_ABSENT to SCARD_SPECIFIC. Once after the reader has
    // come anew it asks the caller to see for himself whether his connection to the card is still
    // good: that question waits while another program keeps the card.
    void GetReaderState(const std::string& reader, PCSCStatus& status, bool& refresh);

    // The reader whose card the running call uses, and the call's dialogs; null between the calls.
    void setReaderInUse(const std::string& reader, VC::OwnDialogs* dialogs);

private:
    struct Record {
        PCSCStatus status;
        unsigned long arrival;    // the upper half of its states
        bool hasJustCome = false; // since the start
    };

    void onCardInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onCardUpdate(const std::string& reader, SCARD_READERSTATE state) override;
    void onCardRemoval(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderInsertion(const std::string& reader, SCARD_READERSTATE state) override;
    void onReaderRemoval(const std::string& reader) override;

    void Take(const CReaderList& readers);
    unsigned long NewArrival();
    unsigned long Update(const std::string& reader, const SCARD_READERSTATE& state);
    Record* Find(const std::string& reader); // or null
    Record& Get(const std::string& reader);

    const SCU::StringList m_supportedCards;
    mutable std::mutex m_lock; // nobody waits for anything else while holding it
    std::vector<Record> m_records;
    std::uint16_t m_arrivals = 0;
    std::mutex m_useLock; // kept while the dialogs are closed, which may take a second
    std::string m_readerInUse;
    VC::OwnDialogs* m_dialogs = nullptr;
};

// From TOK_Initialize to TOK_Finalize.
extern CP15CardTracker* g_cardTracker;
