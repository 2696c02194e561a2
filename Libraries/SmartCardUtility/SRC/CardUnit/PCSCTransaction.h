// Keeps other programs away from a card for the lifetime of an object.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SmartCardComm.h"

#include <exception>

namespace SCU {

class PCSCTransaction {
public:
    // When the reader refuses, a warning is logged and the work goes on: each of its commands then
    // locks the card for itself. Other failures are thrown.
    explicit PCSCTransaction(SmartCardComm& comm);
    ~PCSCTransaction();
    PCSCTransaction(const PCSCTransaction&) = delete;
    PCSCTransaction& operator=(const PCSCTransaction&) = delete;

    // For work that can't do without: throws what the reader refused with.
    void Require() const;

private:
    SmartCardComm& m_rComm;
    std::exception_ptr m_refusal;
};

} // namespace SCU
