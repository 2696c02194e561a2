// How the readers and the applications on their cards become slots.
#include "CardTracker/CardState.h"
#include "DialogBridge/Dialogs/LoggingConsent.h"
#include "Platform/log_output.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/SharingException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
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

// Tells the applications of a card apart.
SCU::AID NameOf(const CApplicationInfo& application, const SCU::AID& applet) {
    return application.aid.empty() ? SCU::AID(VC::ByteVector(applet) += application.path)
                                   : application.aid;
}

} // namespace

CK_RV CTokFactory::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* list, CK_ULONG* count) {
    if (count == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    if (!m_managers)
        return CKR_HOST_MEMORY;
    ReadCardsAnew();
    constexpr std::chrono::milliseconds kPatience(1500);
    const auto now = std::chrono::steady_clock::now();
    const bool isKnown = m_listTime != std::chrono::steady_clock::time_point();
    if (!isKnown || m_isCardExpected || now - m_listTime >= m_listLifetime) {
        m_isCardExpected = false;
        UpdateSlots();
        m_listTime = now;
    }
    if (!isKnown) // the user may have been asked meanwhile
        m_firstListTime = std::chrono::steady_clock::now();
    if (m_isCardExpected && now - m_firstListTime < kPatience)
        return TOK_RESULT(CKR_CARD_BUSY);

    std::vector<CK_SLOT_ID> slots;
    for (const auto& [id, first] : m_slots) {
        if (first->getIsVirtualSlot())
            continue;
        for (const CTokInterface* token : TokensOf(ReaderOf(*first))) {
            if (!tokenPresent || HasCard(*token))
                slots.push_back(token->getSlotID());
        }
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
    for (const std::string& reader : readers)
        UpdateReader(reader);
}

// Takes in what has happened to the reader and its card. Its slots stay, unless another card has
// come.
void CTokFactory::FollowReader(const std::string& reader) {
    const SCU::Patience patience(SCU::Patience::Moment); // its slot is there without a token
    getTokAdmin().processCardEvents(reader);
    if (IsConnectionBroken(reader)) {
        TOK_TRACE("Detected a broken connection on reader:'%s'", VC::VisibleText(reader).c_str());
        getTokAdmin().processBrokenCard(reader);
    }
    const std::vector<CTokInterface*> tokens = TokensOf(reader);
    if (!tokens.empty() && HasCard(*tokens.front()))
        IdentifyCard(*tokens.front());
}

// Another process, the system's sleep or a new PC/SC service may have ended it.
bool CTokFactory::IsConnectionBroken(const std::string& reader) {
    const std::vector<CTokInterface*> tokens = TokensOf(reader);
    return std::any_of(tokens.begin(), tokens.end(), [](CTokInterface* token) {
        return token->IsSessionOpen() && !token->IsCardConnectionValid();
    });
}

void CTokFactory::UpdateReader(const std::string& reader) try {
    if (TokensOf(reader).empty()) {
        std::unique_ptr<CTokInterface> token = NewToken();
        CTokInterface::PCSCStatus status;
        g_cardTracker->GetCardStatus(reader, status);
        token->setStatus(status);
        if (HasCard(*token)) // it came before this program, which won't hear of that
            doLogging();
        Add(std::move(token));
    }
    FollowReader(reader);
    for (const CTokInterface* token : TokensOf(reader)) {
        if (token->getIsVirtualSlot() && !HasCard(*token))
            Remove(*token);
    }
} catch (const SCU::SCardCommException&) {
    // The reader has gone since they were listed.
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

void CTokFactory::IdentifyCard(CTokInterface& token) {
    const bool isUnknown = token.getIsNew() || !token.isApplicationInitialized();
    if (isUnknown && token.getIsTokenRecognized() && SCU::SCUFactory::AreReadersEnabled())
        FindApplications(token);
}

// Looks again the next time when the card can't be had now, as another program keeps it.
void CTokFactory::FindApplications(CTokInterface& token) try {
    if (!IsSupported(token) || !token.OpenSession(nullptr)) {
        token.setIsTokenRecognized(false);
        return;
    }
    const CTokTransaction transaction(token);
    if (!transaction)
        return;
    std::list<SCU::AID> applets;
    token.GetSupportedApplets(applets);
    for (const SCU::AID& applet : applets) {
        ApplicationList applications;
        token.setApplet(applet);
        if (token.GetSupportedApplications(applet, applications) != CKR_OK)
            continue;
        if (HasApplications(token, applet, applications)) {
            token.setIsNew(false);
            return;
        }
        // Others on the card may not be for us.
        while (!applications.empty() && !TakeApplication(token, applet, *applications.front()))
            applications.pop_front();
        if (applications.empty())
            continue;
        applications.pop_front();
        AddApplications(token, applet, std::move(applications));
        return;
    }
    token.CloseSession();
    token.setIsTokenRecognized(applets.empty());
} catch (const SCU::SharingException&) {
    throw; // which is not "no card"
} catch (const SCU::SCardCommException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
    m_isCardExpected = m_isCardExpected || e.GetReturnCode() == SCARD_E_TIMEOUT;
} catch (const VC::CardFrameworkException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
}

// Whether the reader's slots have taken in the card already. Users may be logged in there.
bool CTokFactory::HasApplications(const CTokInterface& first, const SCU::AID& applet,
                                  const ApplicationList& applications) {
    const std::vector<CTokInterface*> tokens = TokensOf(ReaderOf(first));
    return std::equal(tokens.begin(), tokens.end(), applications.begin(), applications.end(),
                      [&](const CTokInterface* token, const auto& application) {
                          return token->isApplicationInitialized() &&
                                 token->getAID() == NameOf(*application, applet);
                      });
}

bool CTokFactory::TakeApplication(CTokInterface& token, const SCU::AID& applet,
                                  const CApplicationInfo& application) {
    token.setAID(NameOf(application, applet));
    token.setApplicationInfo(application);
    if (token.InitializeApplication() != CKR_OK)
        return false;
    token.identity(); // by which a card that comes in its place is told from it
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

// Without room the token goes.
void CTokFactory::Add(std::unique_ptr<CTokInterface> token) {
    for (CK_SLOT_ID id = 0; id < kSlots; ++id) {
        if (m_slots.count(id) != 0)
            continue;
        token->setSlotID(id);
        m_slots[id] = std::move(token);
        return;
    }
}

void CTokFactory::Remove(const CTokInterface& token) {
    m_slots.erase(token.getSlotID());
}
