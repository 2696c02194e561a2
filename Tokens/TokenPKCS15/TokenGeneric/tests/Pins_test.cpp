// Who logs in to which card, and what that costs. Cards count wrong PINs, so each one is seen.
#include "SmallCards.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <winscard.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

using namespace test;

namespace {

constexpr char kSoPin[] = "12345678";

// Commands with a PIN in them that the card has refused.
long WrongPins(const InsertedCard& card) {
    // A log line is the command in hex, a blank, and the answer behind an arrow. Its first four
    // digits are class and instruction: VERIFY, CHANGE REFERENCE DATA or RESET RETRY COUNTER. Ten
    // digits are the five bytes of the header, so "0020" with nothing more only asks for the state
    // of a PIN, costs no try and isn't counted.
    const std::vector<std::string> log = card.Log();
    return std::count_if(log.begin(), log.end(), [](const std::string& line) {
        const std::string command = line.substr(0, line.find(' '));
        const std::string instruction = command.substr(0, 4);
        constexpr std::size_t kWithoutData = 10;
        return (instruction == "0020" || instruction == "0024" || instruction == "002c") &&
               command.size() > kWithoutData && line.find("-> 9000") == std::string::npos;
    });
}

// As another program does: the card forgets who is logged in.
void ResetCard(const std::string& reader) {
    // Uses a connection of its own, shared with the module's. Disconnecting with a reset makes the
    // card forget its logins, so the module's next use of a private key needs the PIN again.
    SCARDCONTEXT context = 0;
    SCARDHANDLE card = 0;
    DWORD protocol = 0;
    EXPECT_EQ(SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context), 0);
    EXPECT_EQ(SCardConnect(context, reader.c_str(), SCARD_SHARE_SHARED,
                           SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, &card, &protocol),
              0);
    EXPECT_EQ(SCardDisconnect(card, SCARD_RESET_CARD), 0);
    EXPECT_EQ(SCardReleaseContext(context), 0);
}

// The service tells each process in its own time what happens in the readers.
template <typename Condition>
void WaitUntil(Condition condition) {
    // A failed assertion leaves this function but not its caller, so callers go on and the failure
    // shows up through HasFailure or at the end of the test.
    ASSERT_TRUE(Becomes(condition));
}

// ---- Several processes ----

class ProcessesTest : public SmallCardTest {
protected:
    // Finds its card, logs in, resets it, and signs; again each time it is told.
    int UseCard(const ChildProcess::Parent& parent, const std::string& serialNumber,
                const std::string& pin) {
        m_library.Start();
        // The loop has no end of its own; a test stops the process or lets it wait. One report is
        // sent per round, and one word from the parent starts the next. Since HasFailure stays
        // true, a process that has failed once reports 'F' from then on.
        while (true) {
            CK_SLOT_ID slot = 0;
            WaitUntil([&] { return LogIn(serialNumber, pin, slot); });
            SignAfterRelog(slot);
            parent.Report(HasFailure() ? 'F' : 'K');
            parent.Wait();
        }
    }

private:
    bool LogIn(const std::string& serialNumber, std::string pin, CK_SLOT_ID& slot) {
        for (const CK_SLOT_ID each : m_library.Slots()) {
            CK_TOKEN_INFO info{};
            CK_SESSION_HANDLE session = 0;
            // The serial number is compared before the PIN is used, so a card in an unexpected
            // slot is passed over without costing it a try. The field has no zero at its end,
            // hence the comparison by the length of the wanted number. A slot whose card has just
            // gone fails here too, and WaitUntil tries again.
            if (m_library->C_GetTokenInfo(each, &info) != CKR_OK ||
                !std::equal(serialNumber.begin(), serialNumber.end(), info.serialNumber) ||
                m_library->C_OpenSession(each, CKF_SERIAL_SESSION, nullptr, nullptr, &session) !=
                    CKR_OK)
                continue;
            slot = each;
            return m_library->C_Login(session, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()),
                                      pin.size()) == CKR_OK;
        }
        return false;
    }

    std::string ReaderOf(CK_SLOT_ID slot) {
        CK_SLOT_INFO info{};
        EXPECT_EQ(m_library->C_GetSlotInfo(slot, &info), CKR_OK);
        const std::string name(std::begin(info.slotDescription), std::end(info.slotDescription));
        // The description is padded with blanks to a fixed length, while PC/SC needs the exact
        // name. Cutting it to the length of kReader requires the readers' names to be equally
        // long.
        return name.substr(0, std::string(PcscService::kReader).size());
    }

    void SignAfterRelog(CK_SLOT_ID slot) {
        const Session session(m_library, slot);
        // The key is looked up before the reset, so the signature alone has to cope with a card
        // that has forgotten the login.
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "signing");
        ResetCard(ReaderOf(slot));
        EXPECT_FALSE(session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, Bytes(9)).empty());
        // Closing the last session also logs out, so the C_Login of the next round starts from a
        // clean state.
        EXPECT_EQ(m_library->C_CloseAllSessions(slot), CKR_OK);
    }
};

// The two cards have different PINs, so a PIN that goes to the wrong card is refused and shows up
// in the count. That must not happen while the processes number their slots differently, when the
// cards change readers, or after a process has died.
TEST_F(ProcessesTest, LogInToTheirOwnCards) {
    m_installation.Configure("Applications: 2\n");
    const std::string first = "0102030405060708";
    const std::string second = "1112131415161718";
    const auto otherCard = SmallCard(second, "87654321");
    // The first process must meet the second card alone, so that card comes first in its count of
    // slots. The other process starts with both cards present and may count them differently.
    m_inserted.reset();
    auto other = std::make_unique<InsertedCard>(otherCard, PcscService::kSecondReader);
    const auto expectNoWrongPins = [&] {
        EXPECT_EQ(WrongPins(*m_inserted), 0);
        EXPECT_EQ(WrongPins(*other), 0);
    };

    // Each counts the slots in the order in which it has met the cards.
    ChildProcess early([&](const auto& parent) { return UseCard(parent, second, "87654321"); });
    EXPECT_EQ(early.Next(), 'K');
    m_inserted = std::make_unique<InsertedCard>(m_card);
    ChildProcess late([&](const auto& parent) { return UseCard(parent, first, "1234"); });
    EXPECT_EQ(late.Next(), 'K');
    for (ChildProcess* process : {&early, &late, &early}) {
        process->Tell();
        EXPECT_EQ(process->Next(), 'K');
    }
    expectNoWrongPins();

    // The cards change places.
    m_inserted.reset();
    other.reset();
    m_inserted = std::make_unique<InsertedCard>(otherCard);
    other = std::make_unique<InsertedCard>(m_card, PcscService::kSecondReader);
    for (ChildProcess* process : {&early, &late}) {
        process->Tell();
        EXPECT_EQ(process->Next(), 'K');
    }
    expectNoWrongPins();

    // The killed process can't give back what it shares with the others. A new one with the same
    // card, and the one that is still running, must get along with what it left.
    early.Kill();
    ChildProcess next([&](const auto& parent) { return UseCard(parent, second, "87654321"); });
    EXPECT_EQ(next.Next(), 'K');
    late.Tell();
    EXPECT_EQ(late.Next(), 'K');
    expectNoWrongPins();
}

// ---- One process ----

class PinsTest : public SmallCardTest {
protected:
    // The settings are written before a test calls Start. Configure puts the default PIN in front
    // of a test's own lines; where a new token takes its PIN from there, the tests log in with
    // "9876", the first four of the ten digits.
    PinsTest() { Configure(""); }
    ~PinsTest() override { TOK(m_module, Finalize)(nullptr); }

    void Configure(const std::string& lines) const {
        m_installation.Configure("DefaultUserPin: 9876543210\n" + lines);
    }

    // The slot is 0.
    void Start() const {
        // Children call this themselves after they have been told to go on, so each process
        // initializes the module for itself. The wait is needed because the card isn't known at
        // once.
        EXPECT_EQ(TOK(m_module, Initialize)(nullptr), CKR_OK);
        WaitForCards(1);
    }
    void WaitForCards(CK_ULONG expected) const {
        WaitUntil([&] {
            CK_ULONG count = 0;
            // With 1 the slots that hold a card are counted, and without a buffer just the number
            // is returned.
            TOK(m_module, GetSlotList)(1, nullptr, &count);
            return count == expected;
        });
    }
    void PutBack() {
        m_inserted.reset();
        // Without this wait the card could be back before its absence was noticed, and the test
        // would not show what a removal does.
        WaitForCards(0);
        m_inserted = std::make_unique<InsertedCard>(m_card);
        WaitForCards(1);
    }

    CK_RV LogIn(CK_USER_TYPE user, std::string pin) const {
        return TOK(m_module, Login)(0, user, Text(pin), pin.size());
    }
    CK_RV LogOut() const { return TOK(m_module, Logout)(0); }
    CK_RV InitPin(std::string pin) const {
        return TOK(m_module, InitPIN)(0, Text(pin), pin.size());
    }
    CK_RV SetPin(CK_USER_TYPE user, std::string oldPin, std::string newPin) const {
        return TOK(m_module, SetPIN)(0, user, Text(oldPin), oldPin.size(), Text(newPin),
                                     newPin.size());
    }
    CK_RV InitToken(std::string soPin) const {
        // The label is a field of 32 characters without a zero at the end, so no length is passed
        // with it.
        std::string label(32, 'a');
        return TOK(m_module, InitToken)(0, Text(soPin), soPin.size(), Text(label));
    }
    CK_RV Get(CK_ULONG id, CK_ULONG& length, CK_BYTE* value) const {
        return TOK(m_module, GetParam)(0, id, &length, value);
    }
    CK_RV Set(CK_ULONG id, CK_ULONG length, CK_BYTE* value) const {
        return TOK(m_module, SetParam)(0, id, length, value);
    }
    CK_RV Set(CK_ULONG id, const std::string& hex) const {
        Bytes value = FromHex(hex);
        return Set(id, value.size(), value.data());
    }
    // The value is a CK_ULONG in the byte order of the machine, so it can be read straight into a
    // variable.
    CK_ULONG Tries(CK_ULONG id) const {
        CK_ULONG tries = 0;
        CK_ULONG length = sizeof tries;
        EXPECT_EQ(Get(id, length, reinterpret_cast<CK_BYTE*>(&tries)), CKR_OK);
        return tries;
    }

    // Shows whether the module still has a PIN that works: the reset card wants it again before it
    // signs. The result is the first failure of SignInit or Sign.
    CK_RV SignAfterRelog() const {
        ResetCard(PcscService::kReader);
        CK_OBJECT_CLASS objectClass = CKO_PRIVATE_KEY;
        CK_OBJECT_HANDLE found = 0; // told once
        TOK(m_module, FindObject)(0, &found, &objectClass, nullptr);
        // A search gives an object once, so later calls get 0 and use the handle from before.
        // After the card has been put back the key is found anew and the handle replaced.
        if (found != 0)
            m_key = found;
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        CK_RV rv = TOK(m_module, SignInit)(0, &mechanism, m_key, nullptr, 0);
        Bytes signature(256);
        CK_ULONG length = signature.size();
        // Signs the first 9 bytes of the buffer that also takes the signature, so input and output
        // overlap.
        if (rv == CKR_OK)
            rv = TOK(m_module, Sign)(0, signature.data(), 9, signature.data(), &length);
        return rv;
    }

    long WrongPins() const { return ::WrongPins(*m_inserted); }

    const LoadedLibrary m_module{SMALL_TOKEN_LIBRARY};
    mutable CK_OBJECT_HANDLE m_key = 0; // that has signed

private:
    static CK_BYTE* Text(std::string& text) {
        // An empty text becomes a null pointer, which the module takes for a PIN that nobody
        // entered.
        return text.empty() ? nullptr : reinterpret_cast<CK_BYTE*>(text.data());
    }
};

TEST_F(PinsTest, WrongPinCostsOneTry) {
    Start();
    EXPECT_EQ(LogIn(CKU_USER, "9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(CKU_USER, ""), CKR_FUNCTION_CANCELED);
    // Of three tries one is gone: the wrong PIN went to the card, the empty one didn't.
    EXPECT_EQ(Tries(TOKPARAM_USER_PIN_TRIES), 2U);
    EXPECT_EQ(WrongPins(), 1);

    // What somebody doesn't enter, or mistypes for a new PIN, takes nothing from who is logged in.
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    EXPECT_EQ(LogIn(CKU_USER, ""), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(SetPin(CKU_USER, "9999", "4321"), CKR_PIN_INCORRECT);
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    EXPECT_EQ(WrongPins(), 2);

    // The signature above sent the right PIN, which set the counter back to 3. These two attempts
    // leave 1, and the first in the loop uses that up and gets CKR_PIN_LOCKED. The other two must
    // not reach the card, so the total is 2 + 3 = 5.
    EXPECT_EQ(LogIn(CKU_USER, "9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(CKU_USER, "9999"), CKR_PIN_INCORRECT);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(LogIn(CKU_USER, "9999"), CKR_PIN_LOCKED);
    EXPECT_EQ(WrongPins(), 5);
}

// By a process that doesn't share what is remembered.
TEST_F(PinsTest, PinThatAnotherUserChangedIsSentOnce) {
    Start();
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    // Changes the card directly, so no process is told. The first signature sends the remembered
    // "1234" and is refused; the next two must fail without sending it again.
    m_card->SetPin(KestrelCard::kPin, "4321", "newcode8");
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(WrongPins(), 1);
    EXPECT_EQ(LogIn(CKU_USER, "4321"), CKR_OK);

    EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
    // The change above also replaced the code that resetting the user's PIN needs, but not the
    // security officer's own PIN. He can therefore log in, while the reset is refused once, after
    // which his login counts as gone.
    EXPECT_EQ(InitPin("5555"), CKR_PIN_INCORRECT);
    EXPECT_EQ(InitPin("5555"), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(SignAfterRelog(), CKR_OK); // the user's PIN is still the same
    EXPECT_EQ(WrongPins(), 2);
}

TEST_F(PinsTest, PinThatAnotherProcessChangedIsKnown) {
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        parent.Wait();
        Start();
        // The change is made through the module, in contrast to one made on the card directly. The
        // process that logged in with the old PIN has to learn the new one from it and sign
        // without a refusal.
        EXPECT_EQ(SetPin(CKU_USER, "1234", "4321"), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    Start();
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    EXPECT_EQ(WrongPins(), 0);
}

TEST_F(PinsTest, SecurityOfficerSetsThePinWhileLoggedIn) {
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        parent.Wait();
        Start();
        EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
        EXPECT_EQ(SetPin(CKU_SO, kSoPin, "87654321"), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    Start();
    EXPECT_EQ(InitPin("4321"), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
    // An entry that is cancelled leaves the security officer logged in, so the next InitPin works.
    EXPECT_EQ(LogIn(CKU_SO, ""), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(InitPin("4321"), CKR_OK);
    EXPECT_EQ(LogIn(CKU_USER, "4321"), CKR_OK);

    // One logout ends both logins, the user's and the security officer's.
    EXPECT_EQ(LogOut(), CKR_OK);
    EXPECT_EQ(InitPin("5555"), CKR_USER_NOT_LOGGED_IN);

    EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    // The other process has replaced the security officer's PIN. The login of this one ends with
    // that, and the old PIN must not be tried on the card, as the count of 0 shows.
    EXPECT_EQ(InitPin("5555"), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(WrongPins(), 0);

    EXPECT_EQ(LogIn(CKU_SO, "87654321"), CKR_OK);
    // Taking the card out ends the login, even though the same card comes back.
    PutBack();
    EXPECT_EQ(InitPin("5555"), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(WrongPins(), 0);
}

TEST_F(PinsTest, AnotherCardDoesNotGetThePin) {
    // Each call either brings a PIN along or would use a remembered one. As the other card's PINs
    // are all different, a single one that is sent would be counted.
    const std::function<CK_RV()> calls[] = {
        [&] { return LogIn(CKU_USER, "1234"); },
        [&] { return LogIn(CKU_SO, kSoPin); },
        [&] { return SetPin(CKU_USER, "1234", "4321"); },
        [&] { return InitPin("4321"); },
        [&] { return InitToken(kSoPin); },
        [&] { return SignAfterRelog(); },
    };
    Start();
    for (std::size_t i = 0; i < std::size(calls); ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
        EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
        EXPECT_EQ(SignAfterRelog(), CKR_OK);
        m_inserted.reset();
        const auto other = SmallCard("1112131415161718", "8888");
        other->SetPin(KestrelCard::kAdministratorPin, "77777777", "77777777");
        // There is deliberately no wait for the module to notice the change: the call itself has
        // to find out that this is another card before it sends a PIN.
        m_inserted = std::make_unique<InsertedCard>(other);
        EXPECT_NE(calls[i](), CKR_OK);
        EXPECT_EQ(WrongPins(), 0);
        PutBack();
    }
}

// The card has taken the new PIN, but not the note that the user has one.
TEST_F(PinsTest, PinOfAChangeThatFailedIsNotSent) {
    Start();
    // This is the file with the flag that the PIN is still to be changed. It can't be written, so
    // the change of the PIN succeeds on the card and the call fails after it.
    m_card->ForbidChanges("50154405");
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    // It is unclear to the module which PIN holds now, so it must forget the old one and not
    // remember the new one. The login with "4321" below shows that the card did take it.
    EXPECT_EQ(SetPin(CKU_USER, "1234", "4321"), CKR_DEVICE_ERROR);
    EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);

    EXPECT_EQ(LogIn(CKU_USER, "4321"), CKR_OK);
    EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
    EXPECT_EQ(InitPin("5555"), CKR_DEVICE_ERROR);
    EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);

    EXPECT_EQ(LogIn(CKU_USER, "5555"), CKR_OK);
    // The same with the default PIN: the call fails, but the card already answers to "9876".
    EXPECT_EQ(InitToken(kSoPin), CKR_FUNCTION_FAILED);
    EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(LogIn(CKU_USER, "9876"), CKR_OK);
    EXPECT_EQ(WrongPins(), 0);
}

// Answers commands with a PIN as the test says.
class OddCard : public CardType {
public:
    explicit OddCard(std::shared_ptr<CardType> card) : m_card(std::move(card)) {}
    Bytes Atr() const override { return m_card->Atr(); }
    void Reset() override { m_card->Reset(); }
    Bytes Process(const Bytes& command) override {
        constexpr std::size_t kWithoutData = 5;
        // Read once, so that the check and the answer use the same value even if the test changes
        // it in between.
        const std::uint16_t status = m_status;
        // Only a VERIFY that carries a PIN gets the chosen status, and the real card doesn't see
        // it, so its counter stays as it is. Questions without data and the other instructions go
        // through.
        if (status == 0 || command[1] != 0x20 || command.size() <= kWithoutData) {
            const Bytes answer = m_card->Process(command);
            if (command[1] == 0x24 && m_afterChange)
                m_afterChange();
            return answer;
        }
        return {static_cast<std::uint8_t>(status >> 8), static_cast<std::uint8_t>(status)};
    }

    std::atomic<std::uint16_t> m_status{0};
    // Not atomic, unlike the status, so it has to be set before the card is inserted.
    std::function<void()> m_afterChange; // before the answer to CHANGE REFERENCE DATA

private:
    const std::shared_ptr<CardType> m_card;
};

TEST_F(PinsTest, PinIsNotSentAgainHoweverTheCardRefusesIt) {
    m_inserted.reset();
    const auto card = std::make_shared<OddCard>(m_card);
    m_inserted = std::make_unique<InsertedCard>(card);
    Start();
    // The refusals differ in whether they tell the number of tries left, a blocked PIN, or just an
    // error. The module must not decide by the status whether a remembered PIN is worth another
    // try.
    for (const std::uint16_t status :
         {0x63C2, 0x63C0, 0x6300, 0x6982, 0x6983, 0x6984, 0x6985, 0x6F00}) {
        SCOPED_TRACE(status);
        card->m_status = 0;
        EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
        card->m_status = status;
        EXPECT_NE(LogIn(CKU_USER, "9999"), CKR_OK);
        card->m_status = 0;
        EXPECT_EQ(SignAfterRelog(), CKR_OK); // that was another one
        // Drops the refused "9999", so the count below covers the remembered PIN alone. It is sent
        // with the first of the three signatures and not again.
        m_inserted->ClearLog();
        card->m_status = status;
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);
        EXPECT_EQ(WrongPins(), 1);
    }
}

TEST_F(PinsTest, PinOfAChangeWhoseProcessDiedIsNotSent) {
    m_inserted.reset();
    const auto card = std::make_shared<OddCard>(m_card);
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        parent.Wait();
        Start();
        SetPin(CKU_USER, "1234", "4321");
        return 0;
    });
    // Runs when the card has already changed the PIN but hasn't answered yet. The process dies
    // without learning the result, and so can't tell the others about it.
    card->m_afterChange = [&] { other.Kill(); };
    m_inserted = std::make_unique<InsertedCard>(card);
    Start();
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    other.Tell();
    // The child reports nothing, so 0 here means that it has ended.
    EXPECT_EQ(other.Next(), 0);
    // The card now has "4321" and this process remembers "1234". It must notice that a change was
    // begun and not finished, and not try the old PIN; the count stays 0.
    EXPECT_EQ(SignAfterRelog(), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(WrongPins(), 0);
    EXPECT_EQ(LogIn(CKU_USER, "4321"), CKR_OK);
}

// Of those who have logged in with the old one, only the first finds out on the card.
TEST_F(PinsTest, SecurityOfficersPinIsRefusedOnce) {
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        parent.Wait();
        Start();
        EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
        parent.Report('K');
        parent.Wait();
        EXPECT_EQ(InitPin("5555"), CKR_USER_NOT_LOGGED_IN);
        return HasFailure() ? 1 : 0;
    });
    Start();
    other.Tell();
    EXPECT_EQ(other.Next(), 'K');
    EXPECT_EQ(LogIn(CKU_SO, kSoPin), CKR_OK);
    // As the change is made on the card directly, nobody is warned. This process pays for the
    // discovery with one refused command, and the child, which logged in with the same PIN, must
    // then fail without another one.
    m_card->SetPin(KestrelCard::kPin, "4321", "newcode8");
    EXPECT_EQ(InitPin("5555"), CKR_PIN_INCORRECT);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(WrongPins(), 1);
}

// The card still knows his PIN.
TEST_F(PinsTest, KeyDoesNotWorkForWhoHasLoggedOut) {
    Start();
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    // Not just a check: this call finds the key and stores its handle in m_key, which the lambda
    // below uses.
    EXPECT_EQ(SignAfterRelog(), CKR_OK);
    CK_BYTE data[256] = {1};
    CK_ULONG length = sizeof data;
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    const auto prepare = [&] {
        return TOK(m_module, DecryptInit)(0, &mechanism, m_key, nullptr, 0);
    };
    EXPECT_EQ(prepare(), CKR_OK);
    EXPECT_EQ(LogOut(), CKR_OK);
    // The operation was prepared before the logout, and the card itself would still carry it out.
    // The module therefore has to check the login again at this step and not just when a key is
    // prepared.
    EXPECT_EQ(TOK(m_module, Decrypt)(0, data, sizeof data, data, &length, CK_TRUE),
              CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(prepare(), CKR_USER_NOT_LOGGED_IN);
}

// ---- New tokens ----

TEST_F(SmallCardTest, ProgramPreparesACardForItsUser) {
    m_installation.Configure("DefaultUserPin: 9876543210\n");
    const auto bytes = [](const char* text) {
        return reinterpret_cast<CK_BYTE*>(const_cast<char*>(text));
    };
    m_library.Start();
    const CK_SLOT_ID slot = m_library.Slots().at(0);
    {
        const Session session(m_library, slot);
        session.LogIn("1234");
        EXPECT_NE(session.Find(CKO_PRIVATE_KEY, "signing"), 0U);
        // C_InitToken is refused as long as a session with the token is open.
        EXPECT_EQ(m_library->C_CloseSession(session), CKR_OK);
    }
    EXPECT_EQ(m_library->C_InitToken(slot, bytes(kSoPin), 8, bytes(std::string(32, ' ').c_str())),
              CKR_OK);
    const Session session(m_library, slot);
    EXPECT_EQ(session.Find(CKO_DATA, "note"), 0U);
    // This is the right PIN of the new token, but it has to be replaced first, so the login is
    // refused with a reason of its own and no try is lost.
    EXPECT_EQ(m_library->C_Login(session, CKU_USER, bytes("9876"), 4),
              CKR_USER_PIN_NOT_INITIALIZED);
    EXPECT_EQ(m_library->C_Login(session, CKU_SO, bytes(kSoPin), 8), CKR_OK);
    EXPECT_EQ(m_library->C_InitPIN(session, bytes("4321"), 4), CKR_OK);
    // C_SetPIN changes the PIN of whoever is logged in: here the security officer's, and further
    // down the user's.
    EXPECT_EQ(m_library->C_SetPIN(session, bytes(kSoPin), 8, bytes("87654321"), 8), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    session.LogIn("4321");
    EXPECT_EQ(m_library->C_SetPIN(session, bytes("4321"), 4, bytes("5555"), 4), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(session), CKR_OK);
    session.LogIn("5555");
    EXPECT_EQ(WrongPins(*m_inserted), 0);
}

TEST_F(PinsTest, TokenThatIsNotInitialisedStaysAsItWas) {
    Start();
    // The default PIN is checked before the card is touched: "123" is too short and "12a4" isn't a
    // number. In the last case alone a PIN reaches the card. The login and signature after each
    // case show that the old PIN and the key are still there.
    const struct {
        std::string settings;
        std::string soPin;
        CK_RV rv;
        int wrongPins;
    } cases[] = {
        {"DefaultUserPin: 123\n", kSoPin, CKR_FUNCTION_FAILED, 0},
        {"DefaultUserPin: 12a4\n", kSoPin, CKR_FUNCTION_FAILED, 0},
        {"DefaultUserPin: 1111\nIsWriteProtected: 1\n", kSoPin, CKR_TOKEN_WRITE_PROTECTED, 0},
        {"DefaultUserPin: 1111\n", "", CKR_PIN_INVALID, 0},
        {"DefaultUserPin: 1111\n", "99999999", CKR_PIN_INCORRECT, 1},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.settings + each.soPin);
        m_inserted->ClearLog();
        // Written while the module is running, so the settings have to be read again for the call.
        // The fixture's own default PIN is not added here, as each case brings its own.
        m_installation.Configure(each.settings);
        EXPECT_EQ(InitToken(each.soPin), each.rv);
        EXPECT_EQ(WrongPins(), each.wrongPins);
        EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
        EXPECT_EQ(SignAfterRelog(), CKR_OK);
        EXPECT_EQ(LogOut(), CKR_OK);
    }
}

TEST_F(PinsTest, UserOfANewTokenChangesHisPin) {
    Start();
    const auto mustBeChanged = [&] {
        // Starts with a value that is neither 0 nor 1, so a call that reports success without
        // writing anything is noticed.
        CK_BYTE flag = 9;
        CK_ULONG length = 1;
        EXPECT_EQ(Get(TOKPARAM_PIN_TO_BE_CHANGED, length, &flag), CKR_OK);
        return static_cast<int>(flag);
    };
    EXPECT_EQ(mustBeChanged(), 0);
    EXPECT_EQ(InitToken(kSoPin), CKR_OK);
    EXPECT_EQ(mustBeChanged(), 1);
    // The new token has no objects: the file is 16 records of 32 zero bytes.
    EXPECT_EQ(m_card->File("50154404"), Bytes(512));
    EXPECT_EQ(InitPin("4321"), CKR_USER_NOT_LOGGED_IN);
    // The default PIN can't be used to log in, but it is accepted as the old PIN of a change, and
    // that change clears the flag.
    EXPECT_EQ(LogIn(CKU_USER, "9876"), CKR_USER_PIN_NOT_INITIALIZED);
    EXPECT_EQ(SetPin(CKU_USER, "9876", "4321"), CKR_OK);
    EXPECT_EQ(mustBeChanged(), 0);
    EXPECT_EQ(LogIn(CKU_USER, "4321"), CKR_OK);

    EXPECT_EQ(Set(TOKPARAM_PIN_TO_BE_CHANGED, "01"), CKR_OK);
    EXPECT_EQ(mustBeChanged(), 1);
    EXPECT_EQ(Set(TOKPARAM_PIN_TO_BE_CHANGED, "00"), CKR_OK);
    EXPECT_EQ(mustBeChanged(), 0);
    EXPECT_EQ(WrongPins(), 0);
}

// ---- Settings by number ----

TEST_F(PinsTest, ParametersFitTheCallersBuffer) {
    Configure("Fingers: 1\n");
    Start();
    // The path follows after a leading byte here, while TOKPARAM_READ_FILE takes it alone. The
    // file read in the next line is what TOKPARAM_FILE_DATA gives back in the table.
    EXPECT_EQ(Set(TOKPARAM_SELECT_PATH, "0050154405"), CKR_OK);
    EXPECT_EQ(Set(TOKPARAM_READ_FILE, "50154401"), CKR_OK);
    // The start is hex text and may cover less than the value: for the 552 bytes of the extended
    // info it has 84 digits, so the first 42 bytes are compared.
    const struct {
        CK_ULONG id;
        CK_ULONG length;
        std::string start;
    } cases[] = {
        {TOKPARAM_PIN_TO_BE_CHANGED, 1, "00"},
        {TOKPARAM_ALWAYS_0, 1, "00"},
        {TOKPARAM_ALWAYS_8, 8, "08"},
        {TOKPARAM_SECURE_PIN_INFO, 11, "0000000000000000000000"},
        {TOKPARAM_TOKEN_EXT_INFO, 552,
         "0021" + std::string(60, '0') +
             "2000000000000000"
             "0008"},
        {TOKPARAM_USER_PIN_TRIES, 8, "0300000000000000"},
        {TOKPARAM_SO_PIN_TRIES, 8, "0300000000000000"},
        {TOKPARAM_BIO_FINGERS, 3, "010500"},
        {TOKPARAM_BIO_FINGERS_BLOCKED, 1, "04"},
        {TOKPARAM_FILE_DATA, 512, "00010203"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.id);
        EXPECT_EQ(Get(each.id, *std::make_unique<CK_ULONG>(9), nullptr), CKR_ARGUMENTS_BAD);
        // Nothing, one byte too few, and just enough. For values of one byte the first two are the
        // same. The needed length must be reported in each case, also when the call fails.
        for (const CK_ULONG room : {CK_ULONG{0}, each.length - 1, each.length}) {
            // The block has exactly the size that is passed, so a memory checker sees a write past
            // its end. For a size of 0 the pointer is still not null, which keeps this apart from
            // the call without a buffer above.
            const auto buffer = std::make_unique<CK_BYTE[]>(room); // nothing may go behind it
            CK_ULONG length = room;
            EXPECT_EQ(Get(each.id, length, buffer.get()),
                      room == each.length ? CKR_OK : CKR_BUFFER_TOO_SMALL);
            EXPECT_EQ(length, each.length);
            if (room == each.length) {
                EXPECT_EQ(ToHex(buffer.get(), each.start.size() / 2), each.start);
            }
        }
    }
}

TEST_F(PinsTest, ParametersThatAreWrongChangeNothing) {
    Start();
    CK_BYTE value[2] = {};
    // A wrong length and a missing value have their own results, and these differ between the
    // parameters. The ignored one succeeds even with a length and no value.
    const struct {
        CK_ULONG id;
        CK_ULONG length;
        CK_BYTE* value;
        CK_RV rv;
    } cases[] = {
        {TOKPARAM_PIN_TO_BE_CHANGED, 0, value, CKR_DATA_LEN_RANGE},
        {TOKPARAM_PIN_TO_BE_CHANGED, 2, value, CKR_DATA_LEN_RANGE},
        {TOKPARAM_PIN_TO_BE_CHANGED, 1, nullptr, CKR_DATA_INVALID},
        {TOKPARAM_UNBLOCK_FINGERPRINTS, 5, nullptr, CKR_DATA_INVALID},
        {TOKPARAM_SELECT_PATH, 5, nullptr, CKR_ARGUMENTS_BAD},
        {TOKPARAM_SELECT_PATH, 0, value, CKR_ARGUMENTS_BAD},
        {TOKPARAM_READ_FILE, 5, nullptr, CKR_OPERATION_NOT_INITIALIZED},
        {TOKPARAM_FILE_DATA, 1, value, CKR_FUNCTION_NOT_SUPPORTED},
        {TOKPARAM_IGNORED_8, 5, nullptr, CKR_OK},
    };
    for (const auto& each : cases)
        EXPECT_EQ(Set(each.id, each.length, each.value), each.rv) << each.id;
    CK_ULONG length = sizeof value;
    EXPECT_EQ(Get(TOKPARAM_FILE_DATA, length, value), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(Set(TOKPARAM_READ_FILE, "50154402"), CKR_DEVICE_ERROR); // needs the PIN
    // The failed read must not leave a part of the file, or an empty one, to be fetched.
    EXPECT_EQ(Get(TOKPARAM_FILE_DATA, length, value), CKR_OPERATION_NOT_INITIALIZED);
    EXPECT_EQ(LogIn(CKU_USER, "1234"), CKR_OK);
    EXPECT_EQ(Set(TOKPARAM_READ_FILE, "50154401"), CKR_OK);
    // What was read while somebody was logged in must not be handed out after the logout, even
    // though this file can be read without a PIN.
    EXPECT_EQ(LogOut(), CKR_OK);
    EXPECT_EQ(Get(TOKPARAM_FILE_DATA, length, value), CKR_OPERATION_NOT_INITIALIZED);
    // An empty path is the master file.
    EXPECT_EQ(Set(TOKPARAM_SELECT_PATH, "01"), CKR_OK);

    Configure("IsWriteProtected: 1\n");
    EXPECT_EQ(Set(TOKPARAM_PIN_TO_BE_CHANGED, "01"), CKR_TOKEN_WRITE_PROTECTED);
    // Looks at the card itself: the file with the flag still holds its single zero byte.
    EXPECT_EQ(m_card->File("50154405"), Bytes(1));
}

} // namespace
