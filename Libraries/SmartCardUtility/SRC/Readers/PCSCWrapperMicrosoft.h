// The ordinary access to readers and cards, through the machine's PC/SC library (pcsc-lite).
#pragma once

#include "SmartCardUtility/SRC/Readers/ApduTrace.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"

#include <unistd.h>
#include <winscard.h>

namespace SCU {

// A context and a connection stay with the process that made them: after a fork the child's object
// is detached, whatever it does.
class PCSCWrapperMicrosoft : public PCSCWrapper {
public:
    PCSCWrapperMicrosoft() = default;
    ~PCSCWrapperMicrosoft() override;
    PCSCWrapperMicrosoft(const PCSCWrapperMicrosoft&) = delete;
    PCSCWrapperMicrosoft& operator=(const PCSCWrapperMicrosoft&) = delete;

    long AttachByReader(const std::string& reader, unsigned long shareMode,
                        unsigned long preferredProtocols) override;
    long AttachByReader(long context, const std::string& reader, unsigned long shareMode,
                        unsigned long preferredProtocols) override;
    void AttachByHandle(long cardHandle, bool owned, bool forbidReconnect) override;
    void AttachByHandle(long cardHandle, long context, unsigned long shareMode,
                        unsigned long activeProtocol, bool owned, bool forbidReconnect) override;
    void Detach(bool release) override;
    bool isOwned() const override { return m_owned; }
    long GetCardHandle() const override { return IsInherited() ? 0 : m_card; }
    long GetCardContext() const override { return IsInherited() ? 0 : m_context; }
    unsigned long GetActiveProtocol() const override { return m_activeProtocol; }
    void Transmit(const VC::ByteVector& command, VC::ByteVector& response,
                  int maxResponseLength) override;
    void Control(unsigned long controlCode, const VC::ByteVector& input, VC::ByteVector& output,
                 int maxOutputLength) override;
    void BeginTransaction() override;
    void EndTransaction() override;
    void WarmReset() override;
    void ColdReset() override;
    void Reconnect() override;
    bool IsForbidReconnect() const override { return m_forbidReconnect; }
    void SetForbidReconnect(bool forbid) override { m_forbidReconnect = forbid; }
    void Status(PCSCStatus& status) override;
    std::string GetSmartCardName() override;
    long GetReaderList(StringList& list) override;
    void GetReaderStatusChange(PCSCStatus& status) override;
    void LocateCards(const StringList& cardNames, PCSCStatus& status) override;
    bool GetReaderStatusChange(const std::list<PCSCStatus>& in, std::list<PCSCStatus>& out,
                               int timeoutMs) override;
    long GetTransmitCount(unsigned long&) override { return 0; }

    // Makes sure that there is a context which the service still knows.
    void EstablishContext();

private:
    bool IsInherited() const { return m_process != getpid(); }
    void LeaveToParent();
    void CheckIfDetached();
    void Connect(const std::string& reader, unsigned long shareMode,
                 unsigned long preferredProtocols);
    void Renew(const char* operation, unsigned long howToLeaveCard);
    template <typename Call>
    void CallCard(const char* operation, const char* name, Call call);

    SCARDCONTEXT m_context = 0;
    SCARDHANDLE m_card = 0;
    pid_t m_process = getpid(); // to which the context and the card belong
    unsigned long m_shareMode = 0;
    unsigned long m_activeProtocol = 0;
    int m_transactions = 0; // begun and not ended, also by the owner of the handle
    bool m_owned = true;
    bool m_forbidReconnect = false;
    ApduTrace m_apduTrace;
};

} // namespace SCU
