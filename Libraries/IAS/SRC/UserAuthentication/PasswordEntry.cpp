/*
 * Asks the user for the passwords that a card wants and has the verifier check them, with boxes
 * for another try. takeTurn sets up a cancellation, a watch on the reader and the user's turn, and
 * then hands the caller a function that runs one Request per password. While the user is asked, or
 * the turn is awaited, the card's transaction is stopped so that others can use it. Removal of the
 * card and cancel both end the waiting through the same Cancellation.
 */
#include "IAS/SRC/UserAuthentication/PasswordEntry.h"

#include "CardTracker/CardRemovalTracker.h"
#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/UserAuthentication/UserDialog.h"
#include "IAS/SRC/UserAuthentication/UserTurn.h"
#include "IAS/SRC/Values/Mrz.h"

#include <winscard.h>

#include <algorithm>
#include <cstring>
#include <cwchar>
#include <iterator>
#include <string>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::DialogResult;
using VC::Require;
using VC::Secret;
using VC::TextId;
using VC::TextOf;
using Type = IPasswordVerifier::Type;

struct Kind {
    Type type;
    TextId title;
    TextId prompt;
    TextId refusal;
    Secret window; // in which it is entered
};
constexpr Kind kKinds[] = {
    {Type::Mrz, TextId::PaceTitle, TextId::EnterMrz, TextId::WrongMrz, Secret::Mrz},
    {Type::Can, TextId::PaceTitle, TextId::EnterCan, TextId::WrongCan, Secret::Can},
    {Type::Pin, TextId::PaceTitle, TextId::EnterPinOfCard, TextId::WrongPin, Secret::Pin},
    {Type::PinAfterCan, TextId::PaceTitle, TextId::EnterPinAfterCan, TextId::WrongPin,
     Secret::PinAfterCan},
    {Type::Csd, TextId::CsdTitle, TextId::EnterCsd, TextId::WrongCsd, Secret::Csd},
    {Type::TransportPin, TextId::TransportPinTitle, TextId::EnterTransportPin,
     TextId::VerificationFailed, Secret::Pin},
};

// The result points into the table, which lives as long as the program, so Request may keep the
// reference. A type without a row fails here, before the user sees a window.
const Kind& KindOf(Type type) {
    const auto* const kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                          [&](const Kind& each) { return each.type == type; });
    Require(kind != std::end(kKinds));
    return *kind;
}

class RemovalWatch : public CCardRemovalTracker {
public:
    RemovalWatch(const std::string& reader, Cancellation& cancellation)
        : CCardRemovalTracker(reader), m_cancellation(cancellation) {
        // Started in the body, when m_cancellation is set, and stopped in this class's own
        // destructor, while it still is.
        start();
    }
    ~RemovalWatch() override { stop(); }

protected:
    void onCardRemoval(long result) override {
        // A watch that was called off is no removal; without this test, stopping it could cancel
        // with the wrong reason.
        if (result != SCARD_E_CANCELLED)
            m_cancellation.Cancel(CUserAuthentication::CardRemoved);
    }

private:
    Cancellation& m_cancellation;
};

ByteVector PasswordIn(const VC::Entry& entry, Type type) {
    const auto& [first, second, third] = entry.secrets;
    if (type != Type::Mrz)
        return BytesOf(first);
    // The number of lines tells the format: two lines are read as Id3, three as Id1.
    return third.empty() ? getDataFromId3MRZ(BytesOf(first), BytesOf(second))
                         : getDataFromId1MRZ(BytesOf(first), BytesOf(second), BytesOf(third));
}

std::wstring TextWith(TextId id, int number) {
    wchar_t text[VC::kLongestText + 1] = {};
    // The text itself is the format, so it needs one conversion for an int and no other, and must
    // end in a null character.
    std::swprintf(text, std::size(text), TextOf(id).data(), number);
    return text;
}

// Lets others have the card meanwhile. After a failure the verifier's owner takes it back.
template <typename Wait>
auto WithoutCard(IPasswordVerifier& verifier, const Wait& wait) {
    verifier.stopTransaction();
    auto result = wait();
    verifier.startTransaction();
    return result;
}

// One password that the card wants, from the first question to the last.
class Request {
public:
    Request(IPasswordVerifier& verifier, Type type, Cancellation& cancellation,
            const UserTurn& turn)
        : m_verifier(verifier), m_kind(KindOf(type)), m_cancellation(cancellation), m_turn(turn) {}

    void Run();

private:
    // Giving up an optional password counts as Refused, too. Blocked comes from the verifier's
    // exception alone.
    enum class Outcome { Accepted, Refused, Blocked };

    VC::Entry Ask();
    Outcome Try(const ByteVector& password);
    int TransportPinTries();
    void OfferRetry(Outcome outcome);

    IPasswordVerifier& m_verifier;
    const Kind& m_kind;
    Cancellation& m_cancellation;
    const UserTurn& m_turn;
};

void Request::Run() {
    // This kind is asked for once: giving up or a wrong PIN simply returns, and no retry is
    // offered. The others repeat until the card accepts or something throws.
    const bool isOptional = m_kind.type == Type::PinAfterCan;
    for (;;) {
        const VC::Entry entry = WithoutCard(m_verifier, [this] { return Ask(); });
        const bool hasGivenUp = HasGivenUp(entry.result);
        Require(!hasGivenUp || isOptional, VC::ExcCancelledByUser);
        Require(hasGivenUp || entry.result == DialogResult::Done);
        // Whoever has given up entered nothing to try, so the card isn't asked.
        const Outcome outcome = hasGivenUp ? Outcome::Refused : Try(PasswordIn(entry, m_kind.type));
        if (outcome == Outcome::Accepted || isOptional)
            return;
        OfferRetry(outcome);
    }
}

VC::Entry Request::Ask() {
    VC::LoadTranslation();
    // Lives until the answer is there, so the window is announced to the turn for just that time.
    const UserTurn::Window window(m_turn);
    return ShowToUser(m_cancellation, [this] {
        return VC::AskForSecret(m_kind.window, {TextOf(m_kind.title), TextOf(m_kind.prompt),
                                                TextOf(TextId::Ok), TextOf(TextId::Cancel)});
    });
}

Request::Outcome Request::Try(const ByteVector& password) {
    try {
        const bool isAccepted =
            !password.empty() && m_verifier.verifyPassword(m_kind.type, password);
        return isAccepted ? Outcome::Accepted : Outcome::Refused;
    } catch (const VC::CardFrameworkException& e) {
        // The exceptions share one class, so only the message tells a blocked password from other
        // failures, which go on to the caller.
        if (std::strcmp(e.GetDebugMessage(), VC::ExcAuthMechBlocked) != 0)
            throw;
        return Outcome::Blocked;
    }
}

// The number of tries comes with the status word of the failure. Without a number there, and also
// when the query doesn't fail, the answer is 0, which OfferRetry takes as blocked.
int Request::TransportPinTries() {
    try {
        m_verifier.checkTransportPinStatus();
    } catch (const SCU::IsoException& e) {
        return StatusWord::TriesLeft(e.sw12()).value_or(0);
    }
    return 0;
}

// Throws unless the user wants to try again.
void Request::OfferRetry(Outcome outcome) {
    const bool isTransportPin = m_kind.type == Type::TransportPin;
    const int tries = isTransportPin ? TransportPinTries() : 0;
    // For a transport PIN the count decides and not the outcome. With 2 tries left the box shows
    // the refusal, then the line with the 2, and offers a retry; with 0 it only asks to be
    // confirmed.
    const bool isBlocked = isTransportPin ? tries == 0 : outcome == Outcome::Blocked;

    const TextId reason = !isBlocked       ? m_kind.refusal
                          : isTransportPin ? TextId::PinBlocked
                                           : TextId::PinSuspended;
    std::wstring text(TextOf(reason));
    text += L'\n';
    if (!isBlocked)
        text += isTransportPin ? TextWith(TextId::TriesLeft, tries)
                               : std::wstring(TextOf(TextId::TryAgain));
    const DialogResult answer = WithoutCard(m_verifier, [&] {
        return AskInBox(m_cancellation, text, isBlocked ? VC::ConfirmStyle : VC::RetryStyle);
    });
    // Nothing helps but to take the card out.
    Require(!isBlocked || answer != DialogResult::Done, VC::ExcCardRemoved);
    // Any answer but Retry ends the request, so returning from here means that Run asks again.
    Require(answer == DialogResult::Retry, VC::ExcCancelledByUser);
}

} // namespace

// What `cancel` ends.
class PasswordEntry::Call {
public:
    // Flag and set are handled under one lock: either this call sees an earlier cancel and starts
    // out cancelled, or a later cancel finds it in the set.
    explicit Call(PasswordEntry& entry) : m_entry(entry) {
        const std::lock_guard hold(m_entry.m_mutex);
        if (m_entry.m_isCancelled)
            cancellation.Cancel(CUserAuthentication::SessionEnded);
        m_entry.m_calls.insert(this);
    }
    ~Call() {
        // Taking the lock makes a running cancel finish first, so it can't reach a call that is
        // already destroyed.
        const std::lock_guard hold(m_entry.m_mutex);
        m_entry.m_calls.erase(this);
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    Cancellation cancellation;

private:
    PasswordEntry& m_entry;
};

void PasswordEntry::takeTurn(IPasswordVerifier& verifier, const Use& use) {
    constexpr std::chrono::seconds kLongestWait(30);
    // The order matters: turn and watch are destroyed before the call, whose cancellation both
    // refer to.
    Call call(*this);
    Cancellation& cancellation = call.cancellation;
    const RemovalWatch watch(verifier.reader(), cancellation);
    // The card is free while other turns are awaited, for which 30 seconds are allowed.
    const UserTurn turn = WithoutCard(
        verifier, [&] { return UserTurn(".vex.ias.lock.status", kLongestWait, cancellation); });
    // One turn spans everything that the caller asks for, for instance a Can and then a
    // PinAfterCan.
    use([&](Type type) { Request(verifier, type, cancellation, turn).Run(); });
}

// What the waits run at their end runs under m_mutex here, so it must not begin or end a Call.
void PasswordEntry::cancel() {
    const std::lock_guard hold(m_mutex);
    m_isCancelled = true;
    for (Call* call : m_calls)
        call->cancellation.Cancel(CUserAuthentication::SessionEnded);
}

} // namespace IAS
