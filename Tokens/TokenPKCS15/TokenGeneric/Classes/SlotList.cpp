// How the readers and the applications on their cards become slots.
#include "CardTracker/CardState.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <utility>

namespace {

const std::string& ReaderOf(const CTokInterface& token) {
    return token.getStatus().strReader;
}

bool HasCard(const CTokInterface& token) {
    return HasUsableCard(token.getStatus().dwState);
}

} // namespace

CK_RV CTokFactory::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* list, CK_ULONG* count) {
    if (count == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    if (!m_managers)
        return CKR_HOST_MEMORY;
    ReadCardsAnew();
    const auto now = std::chrono::steady_clock::now();
    const bool isKnown = m_listTime != std::chrono::steady_clock::time_point();
    if (!isKnown || now - m_listTime >= m_listLifetime) {
        UpdateSlots();
        m_listTime = now;
    }

    std::vector<CK_SLOT_ID> slots;
    for (const auto& [id, token] : m_slots) {
        if (!tokenPresent || HasCard(*token))
            slots.push_back(id);
    }
    const CK_ULONG room = std::exchange(*count, slots.size());
    if (list == nullptr)
        return TOK_RESULT(CKR_OK);
    if (room < slots.size())
        return TOK_RESULT(CKR_BUFFER_TOO_SMALL);
    std::copy(slots.begin(), slots.end(), list);
    return TOK_RESULT(CKR_OK);
}

// ---- Readers ----

void CTokFactory::UpdateSlots() {
    SCU::StringList readers;
    g_cardTracker->GetCurrentReaderList(readers);
    m_sessions.UpdateSharedReaderList(readers);
    for (auto next = m_slots.begin(); next != m_slots.end();) {
        const auto slot = next++;
        if (!readers.ContainsString(ReaderOf(*slot->second)))
            m_slots.erase(slot);
    }
    CheckConnections();
    for (const std::string& reader : readers) {
        getTokAdmin().processCardEvents(reader);
        UpdateReader(reader);
    }
}

// Another process, or the system's sleep, may have ended them.
void CTokFactory::CheckConnections() {
    std::vector<std::string> broken;
    for (const auto& [id, token] : m_slots) {
        if (token->IsSessionOpen() && !token->IsCardConnectionValid())
            broken.push_back(ReaderOf(*token));
    }
    broken.erase(std::unique(broken.begin(), broken.end()), broken.end());
    for (const std::string& reader : broken) {
        TOK_TRACE("Detected a broken connection on reader:'%s'", reader.c_str());
        getTokAdmin().processBrokenCard(reader);
    }
}

void CTokFactory::UpdateReader(const std::string& reader) {
    std::vector<CTokInterface*> tokens = TokensOf(reader);
    if (tokens.empty()) {
        std::unique_ptr<CTokInterface> token = NewToken();
        CTokInterface::PCSCStatus status;
        g_cardTracker->GetCardStatus(reader, status);
        token->setStatus(status);
        tokens = {Add(std::move(token))};
        if (tokens.front() == nullptr)
            return; // there are too many
    }
    CTokInterface& first = *tokens.front();
    if (!HasCard(first)) {
        for (std::size_t i = 1; i < tokens.size(); ++i)
            Remove(*tokens[i]);
        return;
    }
    const bool isUnknown = first.getIsNew() || !first.isApplicationInitialized();
    if (isUnknown && first.getIsTokenRecognized() && SCU::SCUFactory::AreReadersEnabled())
        FindApplications(first);
}

// ---- Applications ----

bool CTokFactory::IsSupported(CTokInterface& token) {
    SCU::StringList cards;
    token.GetSupportedSmartCards(cards);
    if (cards.GetCount() == 0)
        return true;
    CTokInterface::PCSCStatus status;
    g_cardTracker->LocateCard(ReaderOf(token), status);
    return (status.dwState & SCARD_STATE_ATRMATCH) != 0;
}

// Looks again with the next list when the card can't be had now, as another program keeps it.
void CTokFactory::FindApplications(CTokInterface& token) try {
    if (!IsSupported(token)) {
        token.setIsTokenRecognized(false);
        return;
    }
    if (!token.OpenSession(nullptr))
        return;
    std::list<SCU::AID> applets;
    token.GetSupportedApplets(applets);
    for (const SCU::AID& applet : applets) {
        ApplicationList applications;
        token.setApplet(applet);
        if (token.GetSupportedApplications(applet, applications) != CKR_OK || applications.empty())
            continue;
        token.setIsVirtualSlot(false);
        if (!TakeApplication(token, applet, *applications.front()))
            continue;
        applications.pop_front();
        AddApplications(token, applet, std::move(applications));
        return;
    }
    token.CloseSession();
    token.setIsTokenRecognized(applets.empty());
} catch (const VC::CardFrameworkException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
}

bool CTokFactory::TakeApplication(CTokInterface& token, const SCU::AID& applet,
                                  const CApplicationInfo& application) {
    token.setAID(application.aid.empty() ? applet : application.aid);
    token.setApplicationInfo(application);
    if (token.InitializeApplication() != CKR_OK)
        return false;
    token.setIsTokenRecognized(true);
    token.setIsNew(false);
    return true;
}

// The reader's further slots. Those of the card before have gone, or have taken in this one.
void CTokFactory::AddApplications(CTokInterface& first, const SCU::AID& applet,
                                  ApplicationList others) {
    for (const CTokInterface* token : TokensOf(ReaderOf(first))) {
        if (token != &first)
            Remove(*token);
    }
    for (const std::unique_ptr<CApplicationInfo>& application : others) {
        std::unique_ptr<CTokInterface> token = NewToken();
        token->setStatus(first.getStatus());
        token->setIsVirtualSlot(true);
        token->setIsApplicationsRetrieved(true);
        if (!token->OpenSession(&first)) {
            TOK_ERROR("OpenSession failed on a virtual slot", 0);
            continue;
        }
        token->setApplet(applet);
        if (TakeApplication(*token, applet, *application))
            Add(std::move(token));
    }
}

// ---- The table ----

// The reader's own slot comes first.
std::vector<CTokInterface*> CTokFactory::TokensOf(const std::string& reader) {
    std::vector<CTokInterface*> tokens;
    for (const auto& [id, token] : m_slots) {
        if (ReaderOf(*token) == reader)
            tokens.push_back(token.get());
    }
    std::stable_partition(tokens.begin(), tokens.end(),
                          [](const CTokInterface* token) { return !token->getIsVirtualSlot(); });
    return tokens;
}

CTokInterface* CTokFactory::Add(std::unique_ptr<CTokInterface> token) {
    for (CK_SLOT_ID id = 0; id < kSlots; ++id) {
        if (m_slots.count(id) != 0)
            continue;
        token->setSlotID(id);
        return (m_slots[id] = std::move(token)).get();
    }
    return nullptr;
}

void CTokFactory::Remove(const CTokInterface& token) {
    m_slots.erase(token.getSlotID());
}
