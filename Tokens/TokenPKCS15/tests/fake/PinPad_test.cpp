// Users who enter their PINs on the keys of the reader.
#include "OwnMachine.h"
#include "P15Information.h"
#include "P15Installation.h"
#include "PinPadWithCard.h"
#include "TokenPKCS15/Classes/tokinterface_PKCS15.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

#include <dlfcn.h>

namespace {

using namespace test;
using VC::ByteVector;

// Drives the PKCS#15 token against a fake reader with its own keys and a simulated card. A test
// writes its settings, calls Start to open a session, queues in m_entries what the user will type,
// and calls the token through the short helpers. Each typed PIN is taken from the front of that
// queue, and an empty queue counts as a user who cancels. Tests look at the orders the reader
// received, at the return codes and remaining tries, and at how many entries are left, which tells
// how often the user was asked.
constexpr unsigned char kUser = KestrelCard::kPin;
constexpr unsigned char kSo = KestrelCard::kAdministratorPin;

// An empty PIN tells the token that the user types it on the reader; a filled one comes from the
// program.
const ByteVector kNothing;

// Nobody follows what happens in the readers.
struct LoneToken : CTokenInterface_PKCS15 {
    // Accepts the card whatever ATR it gives.
    bool IsATRValid() override { return true; }
};

class PinPadTest : public PinPadWithCard {
protected:
    PinPadTest() { P15Information().PutOn(*m_card); }
    // The token has to go while the factory still exists. Left to the members' own destruction, it
    // would outlive Release, because members are destroyed after this body.
    ~PinPadTest() override {
        m_token.reset();
        CTokFactory::Release();
    }

    // A reader with these features.
    void Start(const std::string& features = kDirect, const std::string& model = "") {
        // Reader, card and settings must be in place before the factory and the token are set up,
        // so tests write their settings before they call this. A failed ASSERT in here leaves only
        // this method, not the test.
        SetReader(features, Hex(model));
        PutIn(m_card);
        CTokFactory::getInstance().Initialize(nullptr);
        m_token = std::make_unique<LoneToken>();
        CTokInterface::PCSCStatus status;
        status.strReader = kReader;
        m_token->setStatus(status);
        m_token->setApplet(SCU::AID(KestrelCard::Applet().c_str()));
        ASSERT_TRUE(m_token->OpenSession(nullptr));
        CApplicationInfo application;
        application.path = ByteVector("5015");
        m_token->setApplicationInfo(application);
        ASSERT_EQ(m_token->InitializeApplication(), CKR_OK);
    }

    CK_RV Verify(unsigned char pin) { return m_token->VerifyPin(kNothing, pin, m_tries); }
    CK_RV Change(unsigned char pin, const ByteVector& old = kNothing) {
        return m_token->ChangePin(old, kNothing, pin, m_tries);
    }
    // With so empty, both the unblocking PIN and the new PIN are typed on the reader.
    CK_RV Unblock(const ByteVector& so = kNothing) {
        return m_token->UnblockPin(so, kNothing, kUser, m_tries);
    }
    // Tells whether the login still works by using the private key: it searches for the key and
    // signs 20 zero bytes, the length of a SHA-1 digest.
    CK_RV Sign() {
        constexpr CK_ULONG kSha1 = 0x12;
        const CK_OBJECT_CLASS privateKey = CKO_PRIVATE_KEY;
        m_token->BeginSearch();
        CK_OBJECT_HANDLE key = 0;
        EXPECT_EQ(m_token->FindObject(key, &privateKey, nullptr), CKR_OK);
        // The search succeeds even if it finds nothing, and the handle then stays 0. Returning
        // here keeps the line below from dereferencing an object that was not found.
        if (key == 0)
            return CKR_USER_NOT_LOGGED_IN;
        CK_BYTE signature[256] = {};
        CK_ULONG length = sizeof signature;
        return m_token->Sign(*m_token->GetObjectFromHandle(key), {key, kSha1, CKM_SHA1_RSA_PKCS},
                             ByteVector::Zeros(20), signature, &length);
    }
    // What the reader got first, without the blanks with which tests write it.
    void ExpectOrder(const std::string& expected) {
        // Only the first order is compared, because a change can be followed by a second order
        // that verifies the new PIN. Clearing the rest makes the next call start with an empty
        // list.
        ASSERT_FALSE(m_orders.empty());
        EXPECT_EQ(m_orders.front(), ToHex(FromHex(expected)));
        m_orders.clear();
    }

    const OwnMachine m_machine;
    // The order of these members matters: the two below use this path when they are constructed,
    // and they are destroyed before the directory is.
    const TempDir m_settings;
    const P15Installation m_installation{m_settings.Path(), ""};
    const ScopedEnv m_systemPath{"VC_SYSTEM_PATH", m_settings.Path()};
    const std::shared_ptr<KestrelCard> m_card = KestrelCard::Issued();
    std::unique_ptr<CTokenInterface_PKCS15> m_token;
    CK_ULONG m_tries = 0;
};

// Eight bytes of ff fill one PIN field. Orders that change or unblock carry two such fields.
const std::string kPadding = "ffffffffffffffff";

} // namespace

TEST_F(PinPadTest, TellsTheReaderHowToAsk) {
    WriteFile(m_settings / "p11mux/conf", "Timeout1: 30\nTimeout2: 15\n");
    Start(kDirect + kMessages);
    // No entries are queued, so nobody types a PIN here and the result is ignored; only the order
    // counts.
    Verify(kUser);
    // 1e and 0f are the timeouts 30 and 15. 0804 is a little-endian word with the longest PIN, 8,
    // first and the shortest, 4, after it. 0d is the length of the APDU: 5 bytes of header and 8
    // of PIN field.
    ExpectOrder("1e0f 82 08 00 0804 02 01 0409 00 000000 0d000000 0020008108" + kPadding);
    Verify(kSo);
    // The administrator's PIN has the reference 82 instead of 81 and must have exactly 8 digits.
    ExpectOrder("1e0f 82 08 00 0808 02 01 0409 00 000000 0d000000 0020008208" + kPadding);
    Change(kUser);
    // 0008 gives the offsets of the old and the new PIN in the data. The 03 after the lengths has
    // the reader ask for the old PIN and have the new one repeated. 15 is 21 bytes, 5 of header
    // and two fields of 8.
    ExpectOrder("1e0f 82 08 00 0008 0804 03 02 03 0409 000000 000000 15000000 0024008110" +
                kPadding + kPadding);
    Change(kSo, ByteVector("3132333435363738"));
    // The old PIN is already in the data, so the 03 becomes 01, which only has the new PIN
    // repeated, and one message fewer is shown.
    ExpectOrder("1e0f 82 08 00 0008 0808 01 02 02 0409 000000 000000 15000000 0024008210"
                "3132333435363738" +
                kPadding);
    // What is too long stays in its field.
    Change(kUser, ByteVector("313233343536373839"));
    ExpectOrder("1e0f 82 08 00 0008 0804 01 02 02 0409 000000 000000 15000000 0024008110"
                "3132333435363738" +
                kPadding);
    Unblock();
    ExpectOrder("1e0f 82 08 00 0008 0808 03 02 03 0409 000000 000000 15000000 002c008110" +
                kPadding + kPadding);
    // The driver stays loaded until dlclose. A failed check in ExpectOrder returns only from
    // there, so dlclose is still reached.
    void* const driver = dlopen(PIN_PAD_DRIVER, RTLD_NOW); // found by its name from now on
    ASSERT_NE(driver, nullptr);
    Unblock(ByteVector("3132333435363738"));
    // Two things differ from the unblocking before: the driver is loaded and the unblocking PIN is
    // given. The shortest PIN is now 5 instead of 8.
    ExpectOrder("1e0f 82 08 00 0008 0805 01 02 02 0409 000000 000000 15000000 002c008110"
                "3132333435363738" +
                kPadding);
    dlclose(driver);
}

TEST_F(PinPadTest, SettingsOfTheCardCount) {
    const std::string unit = "SCU/SCUKestrelV2/";
    // 1030 is 0x0406, a shortest PIN of 4 and a longest of 6, which the order below carries as
    // 0604. The condition is set in both files, and the 3 of the card's own file wins over the 2
    // of the unit.
    WriteFile(m_settings / (unit + "conf"),
              "PinpadUserExtraDigit: 1030\nPinpadUserEntryValidationCondition: 2\n");
    WriteFile(m_settings / (unit + "SupportedSmartCards/Kestrel/Testcard/conf"),
              "PinpadUserEntryValidationCondition: 3\n");
    Start();
    Change(kUser);
    // Without kMessages among the features the number of messages is 00, and without configured
    // timeouts both are 00.
    ExpectOrder("0000 82 06 00 0008 0604 03 03 00 0409 000000 000000 15000000 0024008110" +
                kPadding + kPadding);
}

TEST_F(PinPadTest, TheCardGetsWhatTheUserEnters) {
    Start();
    m_entries = {"9999"};
    EXPECT_EQ(Verify(kUser), CKR_PIN_INCORRECT);
    EXPECT_EQ(m_tries, 2U);
    // The queue is empty now, so the user cancels. The card was not asked, and the tries are
    // unknown rather than still 2.
    EXPECT_EQ(Verify(kUser), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(m_tries, kUnknownTries);
    m_entries = {"1234", "2468", "2468"}; // the last one verifies the new PIN
    EXPECT_EQ(Change(kUser), CKR_OK);
    EXPECT_TRUE(m_entries.empty());
    m_entries = {"9999", "1357"};
    EXPECT_EQ(Change(kUser), CKR_PIN_INCORRECT);
    // This is 2 again and not 1, because the successful change before gave the card its full
    // number of tries back.
    EXPECT_EQ(m_tries, 2U);
    EXPECT_EQ(Change(kUser), CKR_FUNCTION_CANCELED);
    // The third entry is the unblocking PIN again, whereas a change ends with the new PIN. That
    // 1357 has become the user's PIN shows in the Verify below.
    m_entries = {"12345678", "1357", "12345678"};
    EXPECT_EQ(Unblock(), CKR_OK);
    m_entries = {"1357"};
    EXPECT_EQ(Verify(kUser), CKR_OK);
}

// The card has forgotten who is logged in.
TEST_F(PinPadTest, AsksAgainAfterAWrongPinOnly) {
    // The user is asked until a PIN is right, he cancels, or three were wrong. In the second case
    // 9999 fails twice and 1234 succeeds, so nothing is left; in the fourth the third 9999 ends it
    // and 1234 stays. RepeatCheckPIN: 0 stops after the first wrong one.
    const struct {
        const char* settings;
        std::vector<std::string> entries;
        CK_RV rv;
        std::size_t left;
    } cases[] = {
        {"", {"1234", "1234"}, CKR_OK, 1},
        {"", {"9999", "9999", "1234"}, CKR_OK, 0},
        {"", {"9999"}, CKR_USER_NOT_LOGGED_IN, 0}, // and then he cancels
        {"", {"9999", "9999", "9999", "1234"}, CKR_USER_NOT_LOGGED_IN, 1},
        {"RepeatCheckPIN: 0\n", {"9999", "1234"}, CKR_USER_NOT_LOGGED_IN, 1},
    };
    for (const auto& each : cases) {
        // Wrong entries use up tries, so each case starts with a fresh PIN, padded with ff to 8
        // bytes as the reader sends it.
        m_card->SetPin(kUser, "1234\xff\xff\xff\xff", "12345678");
        m_installation.Configure(std::string("PINGui: 0\n") + each.settings);
        Start();
        // The token believes the user is logged in while the card knows nothing of it, so reading
        // the file has to bring about a new login.
        m_token->setIsLoggedElement(CKU_USER, true);
        m_entries = each.entries;
        ByteVector content;
        EXPECT_EQ(m_token->ReadFullEF(ByteVector("50154402"), content), each.rv);
        EXPECT_EQ(m_entries.size(), each.left);
    }
}

// One that has just changed his PIN has entered the new one, too. What somebody mistypes on the
// reader takes nothing from who is logged in.
TEST_F(PinPadTest, AsksOnlyForWhatTheCardDoesNotHave) {
    Start();
    CTokAdmin& admin = CTokFactory::getInstance().getTokAdmin();
    m_entries = {"1234"};
    EXPECT_EQ(admin.Login(*m_token, CKU_USER, kNothing), CKR_OK);
    EXPECT_EQ(Sign(), CKR_OK);
    m_entries = {"1234", "2468", "2468"};
    EXPECT_EQ(admin.SetPIN(*m_token, CKU_USER, kNothing, kNothing), CKR_OK);
    EXPECT_TRUE(m_entries.empty());
    EXPECT_EQ(Sign(), CKR_OK);

    // 32343638 is 2468 in ASCII, given by the program, so the reader is not needed and the queue
    // stays empty.
    EXPECT_EQ(admin.Login(*m_token, CKU_USER, ByteVector("32343638")), CKR_OK);
    m_entries = {"9999"};
    EXPECT_EQ(admin.Login(*m_token, CKU_USER, kNothing), CKR_PIN_INCORRECT);
    // Nothing is queued, so this can succeed only without asking the user again.
    EXPECT_EQ(Sign(), CKR_OK);
    m_entries = {"9999", "1357", "1357"};
    EXPECT_EQ(admin.SetPIN(*m_token, CKU_USER, kNothing, kNothing), CKR_PIN_INCORRECT);
    EXPECT_EQ(Sign(), CKR_OK);
}

// With that setting the reader's word is good enough while a PIN is changed.
TEST_F(PinPadTest, TrustsChangesWhereThatIsSet) {
    m_installation.Configure("IS_NPLX: 1\n");
    Start();
    m_entries = {"1234", "2468", "2468"};
    EXPECT_EQ(Change(kUser), CKR_OK);
    // The reader's answer replaces the check of the new PIN, so the second 2468 is left over. The
    // Verify below takes it and shows that the card really has the new PIN.
    EXPECT_EQ(m_entries.size(), 1U);
    EXPECT_EQ(Verify(kUser), CKR_OK);
    EXPECT_TRUE(m_entries.empty());
    EXPECT_EQ(Verify(kUser), CKR_FUNCTION_CANCELED);
}

// In which the reader lets the program follow the keys.
TEST_F(PinPadTest, EntersInSteps) {
    constexpr DWORD kStart = 1;
    constexpr DWORD kFinish = 2;
    constexpr DWORD kChangeStart = 3;
    constexpr DWORD kChangeFinish = 4;
    constexpr DWORD kKey = 5;
    // Each feature is a tag, the length 4 and a control code with its high byte first: 01 04
    // 00000001 makes 1 the code that starts a verification.
    Start("010400000001 020400000002 030400000003 040400000004 050400000005");
    Bytes order;
    Bytes keys;
    bool isBroken = false;
    // The copy must be taken before the replacement, which passes on codes it does not handle;
    // otherwise it would call itself. Start has to run first so that the reader's features are
    // answered as usual.
    const auto control = g_scard.Control;
    g_scard.Control = [&](SCARDHANDLE handle, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                          DWORD outLength, DWORD* returned) -> LONG {
        const auto* const bytes = static_cast<const BYTE*>(in);
        auto* const answer = static_cast<BYTE*>(out);
        if (code == kStart || code == kChangeStart) {
            // The order arrives only with the start, so it is kept until the finish, where the
            // card gets the PIN.
            order.assign(bytes, bytes + length);
            return Give({0x90, 0x00}, answer, returned);
        }
        if (code == kKey) {
            // Each poll takes one key from the front. Once they run out, the answer is 0x40, and
            // nothing is erased from the empty list.
            const Bytes key = {keys.empty() ? BYTE{0x40} : keys.front()};
            keys.erase(keys.begin(), keys.begin() + (keys.empty() ? 0 : 1));
            return Give(key, answer, returned);
        }
        if (code != kFinish && code != kChangeFinish)
            return control(handle, code, in, length, out, outLength, returned);
        if (isBroken)
            return kBroken;
        return Give(Enter(*m_card, code == kFinish ? kVerifyPin : kModifyPin, order), answer,
                    returned);
    };

    // Polling goes on through 0x2b and 0x00 and ends with 0x0d, so the last 0x2b must remain.
    keys = {0x2b, 0x00, 0x2b, 0x0d, 0x2b};
    m_entries = {"1234"};
    EXPECT_EQ(Verify(kUser), CKR_OK);
    EXPECT_EQ(keys, Bytes{0x2b});
    // One 0x0d ends a verification, as above. The change itself therefore takes three, for the old
    // PIN, the new one and its repetition, and the fourth belongs to the verification that
    // follows.
    keys = {0x0d, 0x0d, 0x0d, 0x0d, 0x2b};
    m_entries = {"1234", "2468", "2468"};
    EXPECT_EQ(Change(kUser), CKR_OK);
    EXPECT_EQ(keys, Bytes{0x2b});
    keys = {0x1b, 0x2b};
    EXPECT_EQ(Verify(kUser), CKR_FUNCTION_CANCELED);
    EXPECT_EQ(keys, Bytes{0x2b});
    isBroken = true; // what the reader said at the start is no login
    EXPECT_EQ(Verify(kUser), CKR_DEVICE_ERROR);
}

TEST_F(PinPadTest, KnowsTheAnswersOfReaders) {
    const struct {
        const char* answer;
        CK_RV verified;
        CK_RV changed;
    } cases[] = {
        {"6400", CKR_FUNCTION_CANCELED, CKR_FUNCTION_CANCELED},
        {"6401", CKR_FUNCTION_CANCELED, CKR_FUNCTION_CANCELED},
        {"ffff", CKR_FUNCTION_CANCELED, CKR_FUNCTION_CANCELED},
        {"6402", CKR_FUNCTION_CANCELED, CKR_PIN_INCORRECT}, // not the same again
        {"6300", CKR_PIN_LOCKED, CKR_PIN_LOCKED},
        {"6983", CKR_PIN_LOCKED, CKR_PIN_LOCKED},
        {"6a80", CKR_DEVICE_ERROR, CKR_FUNCTION_FAILED},
        {"", CKR_DEVICE_ERROR, CKR_FUNCTION_FAILED},
    };
    Start();
    std::string reply;
    const auto control = g_scard.Control;
    g_scard.Control = [&](SCARDHANDLE handle, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                          DWORD outLength, DWORD* returned) -> LONG {
        // Entries are answered here without reaching the card, so the cases use up no tries and do
        // not affect each other. The reply is captured by reference and changes with each case.
        const bool isEntry = code == kVerifyPin || code == kModifyPin;
        return isEntry ? Give(FromHex(reply), static_cast<BYTE*>(out), returned)
                       : control(handle, code, in, length, out, outLength, returned);
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.answer);
        reply = each.answer;
        EXPECT_EQ(Verify(kUser), each.verified);
        EXPECT_EQ(Change(kUser), each.changed);
        EXPECT_EQ(Unblock(), each.changed);
    }
}

// Readers have room for so many bytes.
TEST_F(PinPadTest, TellsWhichPinsTheReaderTakes) {
    for (const char* const model : {"", "VexTwRC2-V2.00-GL08"}) {
        SCOPED_TRACE(model);
        Start(kDirect, model);
        CK_SECURE_PIN_INFO info{};
        EXPECT_TRUE(m_token->GetSecurePinInfo(info));
        // The structure is compared as 11 raw bytes, so a changed field order, size or padding
        // fails here too. It starts zeroed, which gives bytes that are not filled in a known
        // value.
        EXPECT_EQ(ToHex(reinterpret_cast<const unsigned char*>(&info), sizeof info),
                  "0101000101000100000000");
    }
}
