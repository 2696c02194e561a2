// Users and their PINs.
#include "OpenSsl.h"
#include "OthersConnection.h"
#include "P15Program.h"
#include "TappedCard.h"
#include "TokenModule/extensions.h"
#include "p11mux/tests/Attributes.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <future>
#include <string>
#include <vector>

using namespace test;

namespace {

// PKCS#11 takes PINs and labels through pointers that aren't const, hence the cast. The result
// points into the string, which must live until the call is over; a temporary made in the same
// expression does. The length has to be passed separately.
CK_BYTE* Text(const std::string& text) {
    return reinterpret_cast<CK_BYTE*>(const_cast<char*>(text.data()));
}

// Wraps the PIN functions of PKCS#11 around one session and returns their codes unchanged, so that
// a test can compare them. What the library reports is checked against the card itself: its log of
// commands, its authentication file and its tries.
class PinsTest : public P15ProgramTest {
protected:
    // The configuration is written here, before a test starts the library. The setting has ten
    // digits, while the tests expect a newly initialized token to have the PIN "9876", the first
    // four of them.
    explicit PinsTest(const P15Information& information = {})
        : P15ProgramTest(IssuedCard(information)) {
        m_installation.Configure("DefaultUserPin: 9876543210\n");
    }

    CK_RV LogIn(const std::string& pin, CK_USER_TYPE user = CKU_USER) {
        return m_library->C_Login(OpenSession(), user, Text(pin), pin.size());
    }
    // C_SetPIN changes the PIN of whoever is logged in, and the normal user's if nobody is. So
    // this helper also changes the administrator's PIN after a login as CKU_SO.
    CK_RV ChangePin(const std::string& before, const std::string& after) {
        return m_library->C_SetPIN(OpenSession(), Text(before), before.size(), Text(after),
                                   after.size());
    }
    // PKCS#11 allows this only while the administrator is logged in, so log in with CKU_SO first.
    CK_RV InitPin(const std::string& pin) {
        return m_library->C_InitPIN(OpenSession(), Text(pin), pin.size());
    }
    // The program's only one.
    CK_SESSION_HANDLE OpenSession() {
        // Opened at first use. Whoever ends the session in another way, by C_CloseAllSessions or
        // by pulling the card, must reset m_session too, or the next call would use a handle that
        // is no longer valid.
        if (!m_session)
            m_session.emplace(m_library);
        return *m_session;
    }
    void LogOut() { EXPECT_EQ(m_library->C_Logout(OpenSession()), CKR_OK); }

    CK_ULONG Tries() const {
        CK_ULONG tries = 0;
        CK_ULONG length = sizeof tries;
        // An extension that isn't in the PKCS#11 function list, so it is looked up by its name.
        const auto get = m_library.Find<CK_RV(CK_SLOT_ID, CK_ULONG, CK_ULONG*, CK_BYTE*)>(
            "C_VEX_GetSpecificParam");
        EXPECT_EQ(get(1, TOKPARAM_USER_PIN_TRIES, &length, reinterpret_cast<CK_BYTE*>(&tries)),
                  CKR_OK);
        return tries;
    }
    CK_FLAGS Flags() const {
        CK_TOKEN_INFO info{};
        EXPECT_EQ(m_library->C_GetTokenInfo(1, &info), CKR_OK);
        // Other token flags are masked out, so tests can compare the result with ==, which also
        // proves that the flags they don't name are unset.
        return info.flags & (CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED |
                             CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_TO_BE_CHANGED);
    }
    // Processes know cards by their chips.
    std::shared_ptr<KestrelCard> OtherCard() {
        auto card = IssuedCard();
        // The counter makes the sixth byte 1 for the first card, 2 for the second and so on. With
        // equal numbers, what is remembered of one card would be taken for the other's.
        card->SetChipNumber({0x61, 0x23, 1, 2, 3, ++m_cards, 0x42, 0x17});
        return card;
    }
    void Exchange(std::shared_ptr<KestrelCard> card) {
        const auto hasToken = [this] {
            CK_TOKEN_INFO info{};
            return m_library->C_GetTokenInfo(1, &info) == CKR_OK;
        };
        Pull();
        // The library has to notice the empty reader before the next card goes in; otherwise the
        // test could go on with what it knew of the old card. The session ended with that card, so
        // it is dropped as well.
        EXPECT_TRUE(Becomes([&] { return !hasToken(); }));
        m_session.reset();
        m_card = std::move(card);
        Insert();
        EXPECT_TRUE(Becomes(hasToken));
    }

    // Commands that have a PIN for the card to compare.
    long Verifications() const {
        const std::vector<std::string> log = m_inserted->Log();
        // A line starts with the command in hex, so characters 2 and 3 are the instruction, 20 for
        // VERIFY. Four header bytes and one length byte make 10 characters. "00200081 ..." has its
        // space at 8 and only asks for the tries; a command with eight bytes of PIN has it at 26
        // and counts.
        return std::count_if(log.begin(), log.end(), [](const std::string& line) {
            constexpr std::size_t kWithoutData = 10;
            return line.substr(2, 2) == "20" && line.find(' ') > kWithoutData;
        });
    }
    // Read from the card object, not through the library, so it shows what was really written.
    Bytes PinFile() const { return m_card->File(P15Information::kAuthentication); }
    // Needs an open session, as it doesn't open one. One byte is signed, and the same buffer takes
    // the signature, which has 256 bytes for a 2048-bit key. If the key isn't visible, the handle
    // is 0 and the error of C_SignInit is returned.
    CK_RV Sign() {
        CK_MECHANISM mechanism = {CKM_SHA1_RSA_PKCS, nullptr, 0};
        Bytes data(256);
        CK_ULONG length = data.size();
        const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
        const CK_RV rv = m_library->C_SignInit(*m_session, &mechanism, key);
        return rv != CKR_OK ? rv
                            : m_library->C_Sign(*m_session, data.data(), 1, data.data(), &length);
    }

    std::optional<Session> m_session;

private:
    std::uint8_t m_cards = 0;
};

// A card whose user still has the PIN that it was issued with. Kind() is static because the base
// class needs its result before this object exists.
struct IssuedUnchanged : PinsTest {
    IssuedUnchanged() : PinsTest(Kind()) {}
    static P15Information Kind() {
        P15Information information;
        information.hasChangedPin = false;
        return information;
    }
};

} // namespace

// Counts down from three: the first wrong PIN leaves 2 tries, the second sets the flag for the
// final try, and the third is answered with CKR_PIN_LOCKED instead of CKR_PIN_INCORRECT.
TEST_F(PinsTest, EachCardHasTriesOfItsOwn) {
    m_library.Start();
    EXPECT_EQ(LogIn("9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Tries(), 2U);
    EXPECT_EQ(LogIn("9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_FINAL_TRY);
    EXPECT_EQ(LogIn("9999"), CKR_PIN_LOCKED);
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_LOCKED);
    m_inserted->ClearLog();
    // Even the right PIN is refused now, and without asking the card to compare it.
    EXPECT_EQ(LogIn(kPin), CKR_PIN_LOCKED);
    EXPECT_EQ(Verifications(), 0);

    const auto locked = m_card;
    Exchange(OtherCard());
    EXPECT_EQ(Tries(), 3U);
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    EXPECT_EQ(Tries(), 3U);

    // The locked card must still be locked when it returns, although another card was used
    // successfully in between. The administrator then sets a new PIN, which has to have 4 to 8
    // digits: 3 and 9 are out of range.
    Exchange(locked);
    EXPECT_EQ(Tries(), 0U);
    EXPECT_EQ(LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    EXPECT_EQ(InitPin("123"), CKR_PIN_LEN_RANGE);
    EXPECT_EQ(InitPin("123456789"), CKR_PIN_LEN_RANGE);
    EXPECT_EQ(InitPin("2468"), CKR_OK);
    LogOut();
    EXPECT_EQ(LogIn("2468"), CKR_OK);
}

TEST_F(PinsTest, ChangesPins) {
    m_library.Start();
    EXPECT_EQ(ChangePin("9999", "2468"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Tries(), 2U);
    m_inserted->ClearLog();
    for (const char* const pin : {"123", "123456789"})
        EXPECT_EQ(ChangePin(kPin, pin), CKR_PIN_LEN_RANGE);
    // The length of the new PIN is checked before anything is sent, so a bad one costs no try and
    // leaves the old PIN in place.
    EXPECT_EQ(Commands(), 0);
    EXPECT_EQ(ChangePin(kPin, "24680"), CKR_OK);
    EXPECT_EQ(LogIn("24680"), CKR_OK);
    LogOut();

    EXPECT_EQ(LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    // Seven digits would do for a user's PIN, but not for the administrator's.
    EXPECT_EQ(ChangePin(kAdministratorPin, "1234567"), CKR_PIN_LEN_RANGE);
    EXPECT_EQ(ChangePin(kAdministratorPin, "87654321"), CKR_OK);
    LogOut();
    EXPECT_EQ(LogIn("87654321", CKU_SO), CKR_OK);
}

// As somebody types them who thinks that he is in another window.
TEST_F(PinsTest, WhatCannotBeRightCostsNothing) {
    m_library.Start();
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    m_inserted->ClearLog();
    // Letters, too few digits and too many: none of these can be the present PIN, so the answer is
    // the one for a wrong PIN, but the card gets no command at all.
    for (const char* const pin : {"abcd", "12", "1234567890123"})
        EXPECT_EQ(ChangePin(pin, "2468"), CKR_PIN_INCORRECT) << pin;
    EXPECT_EQ(ChangePin(kPin, "abcd"), CKR_PIN_INVALID); // nobody could log in with it
    EXPECT_EQ(Commands(), 0);
    LogOut();
    for (const char* const pin : {"abcd", "12", "1234567890123"})
        EXPECT_EQ(LogIn(pin), CKR_PIN_INCORRECT) << pin;
    // Has the right length for the administrator's PIN, so it is the letters that give it away.
    EXPECT_EQ(LogIn("abcdefgh", CKU_SO), CKR_PIN_INCORRECT);
    EXPECT_EQ(Verifications(), 0);
    // Neither the flag for the final try nor the one for a locked PIN is set, which they would be
    // had the card counted these attempts.
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    EXPECT_EQ(LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    EXPECT_EQ(InitPin("abcd"), CKR_PIN_INVALID);
    // C_InitToken fails while a session is open, so the sessions are closed first.
    m_library->C_CloseAllSessions(1);
    m_session.reset();
    m_inserted->ClearLog();
    // PKCS#11 labels have exactly 32 bytes and no terminating zero.
    const std::string label(32, 'a');
    EXPECT_EQ(m_library->C_InitToken(1, Text("abcdefgh"), 8, Text(label)), CKR_PIN_INCORRECT);
    EXPECT_EQ(Verifications(), 0);
}

TEST_F(IssuedUnchanged, ThePinMayBeShorterThanThoseThatUsersChoose) {
    // Two digits and six bytes ff fill the eight bytes that the card compares. As long as the PIN
    // is the issued one, "12" must be accepted as the old PIN. After the change it is too short to
    // be right, and is refused without asking the card.
    m_card->SetPin(KestrelCard::kPin, "12\xff\xff\xff\xff\xff\xff", kAdministratorPin);
    m_library.Start();
    EXPECT_EQ(ChangePin("12", "2468"), CKR_OK);
    m_inserted->ClearLog();
    EXPECT_EQ(LogIn("12"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Verifications(), 0);
}

TEST_F(IssuedUnchanged, OneFlagTellsThatThePinIsTheUsersOwn) {
    const Bytes unchanged = PinFile();
    Bytes changed = unchanged;
    // A DER bit string: tag 03, three bytes of content, five unused bits, then the flags 04 00.
    // Setting 08 makes the first flag byte 0c, which is bit 4 counted from the left. The rest of
    // the file must stay byte for byte the same.
    const Bytes flags = FromHex("0303050400");
    const auto place = std::search(changed.begin(), changed.end(), flags.begin(), flags.end());
    ASSERT_NE(place, changed.end());
    place[3] |= 0x08;
    place[2] = 0x05;

    m_library.Start();
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | CKF_USER_PIN_TO_BE_CHANGED);
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    // The login succeeds with the issued PIN, but the key can't be used until the user has chosen
    // a PIN of his own.
    EXPECT_EQ(Sign(), CKR_USER_PIN_NOT_INITIALIZED);
    EXPECT_EQ(ChangePin(kPin, "2468"), CKR_OK);
    EXPECT_EQ(Sign(), CKR_OK);
    LogOut();
    EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED);
    EXPECT_EQ(PinFile(), changed);
    CK_BYTE mustBeChanged = 0; // as it is
    const auto set =
        m_library.Find<CK_RV(CK_SLOT_ID, CK_ULONG, CK_ULONG, CK_BYTE*)>("C_VEX_SetSpecificParam");
    EXPECT_EQ(set(1, TOKPARAM_PIN_TO_BE_CHANGED, 1, &mustBeChanged), CKR_OK);
    EXPECT_EQ(LogIn("2468"), CKR_OK);
    m_library->C_CloseAllSessions(1);
    m_session.reset();

    const std::string pin = kAdministratorPin;
    const std::string label(32, 'a');
    EXPECT_EQ(m_library->C_InitToken(1, Text(pin), pin.size(), Text(label)), CKR_OK);
    // Initializing the token takes the mark back, so the file is again what it was at issue. Here
    // even the login is refused with the new token's PIN, and C_SetPIN has to work without one.
    EXPECT_EQ(PinFile(), unchanged);
    EXPECT_EQ(LogIn("9876"), CKR_USER_PIN_NOT_INITIALIZED);
    EXPECT_EQ(ChangePin("9876", "1357"), CKR_OK);
    EXPECT_EQ(LogIn("1357"), CKR_OK);
}

// Everybody may know the PIN that the token gets.
TEST_F(PinsTest, ANewTokenIsNoneUntilItsUserMustChangeThePin) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    // Initialization fails when it can't write the file that says that the PIN must be changed.
    // The old key must be gone by then, and the known PIN must not open the half-made token.
    m_card->ForbidChanges(P15Information::kAuthentication);
    m_library.Start();
    const std::string pin = kAdministratorPin;
    const std::string label(32, 'a');
    EXPECT_NE(m_library->C_InitToken(1, Text(pin), pin.size(), Text(label)), CKR_OK);
    OpenSession();
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "Signing key"), 0U);
    EXPECT_EQ(LogIn("9876"), CKR_USER_PIN_NOT_INITIALIZED);
}

// Only the mark that the PIN is the user's own takes a key.
TEST_F(IssuedUnchanged, AComputerWithoutKeysForcesNobodyToChangeThePinAgain) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    const std::string keys = std::string(std::getenv("VC_SYSTEM_PATH")) + "/lib/keys.conf";
    // Hides the keys from the library. The mark can't be written to the card then, so the computer
    // has to remember that the PIN was changed.
    std::filesystem::rename(keys, keys + ".later");
    const Bytes unchanged = PinFile();
    // Unlike on a computer with keys, signing must work here even while the PIN is still to be
    // changed.
    const auto use = [&](const char* pin, CK_FLAGS flags) {
        EXPECT_EQ(Flags(), CKF_USER_PIN_INITIALIZED | flags);
        EXPECT_EQ(LogIn(pin), CKR_OK);
        EXPECT_EQ(Sign(), CKR_OK);
        LogOut();
    };
    // Made before the library starts in this process, and told to go on only after the PIN was
    // changed. It shows that another process learns of the change too. Its failed expectations
    // don't reach this process, so they are passed on as the exit code.
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        parent.Wait();
        m_library.Start();
        use("2468", 0);
        m_library->C_Finalize(nullptr);
        return HasFailure() ? 1 : 0;
    });
    m_library.Start();
    use(kPin, CKF_USER_PIN_TO_BE_CHANGED);
    EXPECT_EQ(ChangePin(kPin, "2468"), CKR_OK);
    use("2468", 0);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(PinFile(), unchanged);

    std::filesystem::rename(keys + ".later", keys);
    // With the keys back, an ordinary use of the card is enough to write the mark that was
    // missing.
    use("2468", 0);
    EXPECT_NE(PinFile(), unchanged);
}

// Another program resets the card; then somebody whom this system doesn't hear of changes the PIN,
// and leaves one try.
TEST_F(PinsTest, WhatIsRememberedNeverTakesTheLastTry) {
    m_library.Start();
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    {
        const OthersConnection other(SCARD_SHARE_SHARED);
        DWORD protocol = 0;
        // A reset makes the card forget that the PIN was verified. The library has to present it
        // again by itself, which is the one verification expected below.
        EXPECT_EQ(SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY,
                                 SCARD_RESET_CARD, &protocol),
                  0);
    }
    m_inserted->ClearLog();
    EXPECT_EQ(Sign(), CKR_OK);
    EXPECT_EQ(Verifications(), 1);
    // The remembered PIN is the old one now. With one try left, sending it would lock the card, so
    // signing has to fail without a comparison; with none left there is nothing to gain by it.
    for (const int tries : {1, 0}) {
        m_card->SetPin(KestrelCard::kPin, "2468\xff\xff\xff\xff", kAdministratorPin, tries);
        m_inserted->ClearLog();
        EXPECT_NE(Sign(), CKR_OK);
        EXPECT_EQ(Verifications(), 0) << tries;
    }
}

namespace {

// Of the same user (0), or of another one, who doesn't share what is remembered.
class MistypedElsewhereTest : public PinsTest, public testing::WithParamInterface<uid_t> {
protected:
    static constexpr uid_t kNobody = 65534;

    // The parameter is the user that the other process runs as. 0 needs no preparation; for
    // another user the test must run as root, and the installation has to know him.
    void SetUp() override {
        if (GetParam() == 0)
            return;
        SKIP_WITHOUT_ROOT();
        m_installation.AddUser(kNobody);
    }

    bool IsLoggedIn() {
        CK_SESSION_INFO info = {};
        EXPECT_EQ(m_library->C_GetSessionInfo(OpenSession(), &info), CKR_OK);
        return info.state == CKS_RW_USER_FUNCTIONS;
    }
    // Each time that it is told.
    int Mistype(const ChildProcess::Parent& parent) {
        parent.Wait();
        m_library.Start();
        // Takes turns between a wrong login and a wrong change of the PIN, one for each Tell() of
        // the parent. It reports 'w' if the PIN was refused, nobody is logged in here and the
        // private key can't be seen, else '?'. The loop has no end of its own.
        for (bool isLogin = true;; isLogin = !isLogin) {
            const CK_RV rv = isLogin ? LogIn("9999") : ChangePin("9999", "2468");
            const bool isOut = rv == CKR_PIN_INCORRECT && !IsLoggedIn() &&
                               m_session->Find(CKO_PRIVATE_KEY, "Signing key") == 0;
            parent.Report(isOut ? 'w' : '?');
            parent.Wait();
        }
    }

    // The ciphertext is decrypted in place. The return code alone matters here, so the plain text
    // isn't compared.
    CK_RV Decrypt() {
        CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
        Bytes data = EncryptFor(TestRsaKey(), {1});
        CK_ULONG length = data.size();
        const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
        const CK_RV rv = m_library->C_DecryptInit(*m_session, &mechanism, key);
        return rv != CKR_OK ? rv
                            : m_library->C_Decrypt(*m_session, data.data(), data.size(),
                                                   data.data(), &length);
    }
    // A private object is invisible without a login, so one that is missing or empty is reported
    // as an error.
    CK_RV Read() {
        const CK_OBJECT_HANDLE object = m_session->Find(CKO_DATA, "Private data");
        return object != 0 && !m_session->Read(object, CKA_VALUE).empty() ? CKR_OK
                                                                          : CKR_GENERAL_ERROR;
    }
    // Leaves a private object named "new" on the card, which Delete() looks for. So it has to run
    // first.
    CK_RV Create() {
        Attributes data = {{CKA_CLASS, CKO_DATA},
                           {CKA_TOKEN, true},
                           {CKA_PRIVATE, true},
                           {CKA_LABEL, "new"},
                           {CKA_VALUE, Bytes(10)}};
        auto pointers = Template(data);
        CK_OBJECT_HANDLE object = 0;
        return m_library->C_CreateObject(*m_session, pointers.data(), pointers.size(), &object);
    }
    CK_RV Delete() {
        return m_library->C_DestroyObject(*m_session, m_session->Find(CKO_DATA, "new"));
    }

    const LoadedLibrary m_module{P15_TOKEN_LIBRARY}; // which others may not be able to read
};
// 65534 is kNobody, which is protected and can't be named here.
INSTANTIATE_TEST_SUITE_P(, MistypedElsewhereTest, testing::Values(0, 65534));

} // namespace

TEST_P(MistypedElsewhereTest, TakesNothingFromWhoIsLoggedIn) {
    // The other process is made before the library starts in this one, and starts its own when it
    // is first told.
    const ChildProcess other([this](const auto& parent) { return Mistype(parent); }, GetParam());
    const auto mistype = [&] {
        // Waits until the wrong PIN has been refused, then clears the log, so that only the
        // commands of the next use are counted.
        other.Tell();
        EXPECT_EQ(other.Next(), 'w');
        m_inserted->ClearLog();
    };
    const std::pair<const char*, std::function<CK_RV()>> uses[] = {
        {"read", [this] { return Read(); }},
        {"sign", [this] { return Sign(); }},
        {"decrypt", [this] { return Decrypt(); }},
        {"create", [this] { return Create(); }},
        {"generate", [this] { return GeneratePair(*m_session, "pair"); }},
        {"delete", [this] { return Delete(); }},
    };
    m_library.Start();
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    // Each mistake takes a try and ends the login on the card: 3 become 2. The use that follows
    // must present the PIN once and succeed, which restores the tries. Otherwise six mistakes
    // would have locked the card long before the end.
    for (const auto& [name, use] : uses) {
        SCOPED_TRACE(name);
        mistype();
        EXPECT_EQ(use(), CKR_OK);
        EXPECT_EQ(Verifications(), 1);
        EXPECT_TRUE(IsLoggedIn());
    }

    // The last try is for who knows the PIN.
    mistype();
    mistype();
    EXPECT_EQ(Sign(), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(Verifications(), 0);
    EXPECT_FALSE(IsLoggedIn());
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    EXPECT_EQ(Sign(), CKR_OK);
}

// How else cards describe their PINs.
TEST_F(PinsTest, ReadsOtherDescriptions) {
    const struct {
        const char* name;
        const char* before;
        const char* after;
        CK_RV wrong;
        CK_RV right;
    } cases[] = {
        {"reference with a sign", "80020081", "8002ff81", CKR_PIN_INCORRECT, CKR_OK},
        // Without a PIN in it the command would only ask, and the card says yes.
        {"no stored length", "020104020108", "020104020100", CKR_PIN_INVALID, CKR_PIN_INVALID},
    };
    m_library.Start();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const auto card = OtherCard();
        std::string file = ToHex(card->File(P15Information::kAuthentication));
        const std::size_t place = file.find(each.before);
        // Without this a changed test card would silently be tested with its usual description.
        ASSERT_NE(place, file.npos);
        file.replace(place, std::string(each.before).size(), each.after);
        card->AddFile(P15Information::kAuthentication, FromHex(file));
        Exchange(card);
        OpenSession();
        // The card itself is given the right PIN, "1234" filled up with ff. From now on it answers
        // a VERIFY without data with 9000, which the library must not take for a successful login.
        EXPECT_EQ(m_card->Process(FromHex("0020008108 31323334ffffffff")), FromHex("9000"));
        EXPECT_EQ(LogIn("9999"), each.wrong);
        EXPECT_EQ(LogIn(kPin), each.right);
    }
}

namespace {

// Runs its tests with cards that want PIN commands with a MAC, or encrypted. GetParam() is static,
// so Kind() can use it before the object exists.
class ProtectedPinsTest : public PinsTest,
                          public testing::WithParamInterface<P15Information::Protection> {
protected:
    ProtectedPinsTest() : PinsTest(Kind()) {}
    static P15Information Kind() {
        P15Information information;
        information.pinProtection = GetParam();
        return information;
    }
};

} // namespace

TEST_P(ProtectedPinsTest, TravelThroughTheChannel) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    m_library.Start();
    EXPECT_EQ(LogIn("9999"), CKR_PIN_INCORRECT);
    EXPECT_EQ(Tries(), 2U);
    EXPECT_EQ(ChangePin(kPin, "2468"), CKR_OK);
    EXPECT_EQ(LogIn("2468"), CKR_OK);
    LogOut();
    EXPECT_EQ(LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    EXPECT_EQ(InitPin("1357"), CKR_OK);

    int commands = 0;
    // Class 0c marks a command in the secure channel, 00 a plain one. The instructions verify,
    // change and unblock the PIN with reference 81. No line may contain "9999", "2468" or "1357",
    // which are 39393939, 32343638 and 31333537 in hex.
    for (const std::string& line : m_inserted->Log()) {
        for (const std::string instruction : {"200081", "240081", "2c0081"}) {
            commands += line.substr(0, 8) == "0c" + instruction;
            EXPECT_NE(line.substr(0, 8), "00" + instruction);
        }
        for (const char* const pin : {"39393939", "32343638", "31333537"})
            EXPECT_EQ(line.find(pin), line.npos);
    }
    EXPECT_GT(commands, 5);
}

// Somebody between card and reader keeps a command back, and answers in the card's place.
TEST_P(ProtectedPinsTest, CountOnlyWhenTheCardHasGotThem) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    // The card has to leave the reader before the same card goes in again behind the tap.
    m_inserted.reset();
    const auto tapped = std::make_shared<TappedCard>(m_card);
    m_inserted = std::make_unique<InsertedCard>(tapped);
    m_library.Start();
    const auto answerFor = [&](std::uint8_t instruction, const std::function<CK_RV()>& call) {
        tapped->SetTap([=](CardType& card, const Bytes& command) {
            constexpr std::size_t kWithoutPin = 25;
            // Protected commands have data even when they only ask for the tries, so the length
            // tells which ones carry a PIN. These are answered with a bare 9000 and don't reach
            // the card; others pass through.
            const bool hasPin = command[0] == 0x0c && command.size() > kWithoutPin;
            return hasPin && command[1] == instruction ? FromHex("9000") : card.Process(command);
        });
        const CK_RV rv = call();
        tapped->SetTap(nullptr);
        return rv;
    };
    // The 9000 lacks the protection that an answer in the channel has, so it must count neither as
    // success nor as a wrong PIN.
    EXPECT_EQ(answerFor(0x20, [this] { return LogIn("9999"); }), CKR_DEVICE_ERROR);
    EXPECT_EQ(answerFor(0x24, [this] { return ChangePin(kPin, "2468"); }), CKR_DEVICE_ERROR);
    // The card never got the change, so the old PIN must still be valid. The same goes for the
    // unblocking below.
    EXPECT_EQ(LogIn(kPin), CKR_OK);
    LogOut();
    EXPECT_EQ(LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    EXPECT_EQ(answerFor(0x2c, [this] { return InitPin("1357"); }), CKR_DEVICE_ERROR);
    LogOut();
    EXPECT_EQ(LogIn(kPin), CKR_OK);
}

INSTANTIATE_TEST_SUITE_P(Each, ProtectedPinsTest,
                         testing::Values(P15Information::Protection::Mac,
                                         P15Information::Protection::Encryption));

namespace {

// What becomes of a card right after it has taken a new PIN.
enum class Fate { LosesAnswer, SaysItFailed, RefusesTheRest, IsPulled };
// The instruction is the one that brings the new PIN: 0x24 when the user changes it, 0x2c when the
// administrator sets it.
struct Change {
    const char* name;
    std::uint8_t instruction;
    Fate fate;
};

struct ChangedPinTest : PinsTest, testing::WithParamInterface<Change> {
    void Tap() {
        m_inserted.reset();
        m_inserted = std::make_unique<InsertedCard>(m_tapped);
        // Commands go to the card as usual until it has taken the new PIN; from then on the fate
        // decides.
        m_tapped->SetTap([this](CardType& card, const Bytes& command) {
            if (m_isChanged && GetParam().fate == Fate::RefusesTheRest)
                return FromHex("6f00");
            if (m_isChanged && GetParam().fate == Fate::IsPulled) {
                // The first command after the change starts the pulling, on another thread because
                // this one stays in the command meanwhile. It waits for m_isOver, so the card
                // doesn't answer before it is gone.
                if (!m_pull.valid())
                    m_pull = std::async(std::launch::async, [this] { Pull(); });
                Becomes([this] { return m_isOver.load(); });
            }
            const Bytes answer = card.Process(command);
            if (command[1] != GetParam().instruction || m_isChanged)
                return answer;
            // The card has really taken the PIN, whatever the library is told next: a single byte
            // 90 where a status has two, or 6581, which means that memory failed.
            EXPECT_EQ(answer, FromHex("9000"));
            m_isChanged = true;
            return GetParam().fate == Fate::LosesAnswer    ? Bytes{0x90}
                   : GetParam().fate == Fate::SaysItFailed ? FromHex("6581")
                                                           : answer;
        });
    }

    const std::shared_ptr<TappedCard> m_tapped = std::make_shared<TappedCard>(m_card);
    // Atomic, since the tap and the test may run on different threads.
    std::atomic<bool> m_isChanged{false};
    std::atomic<bool> m_isOver{false};
    std::future<void> m_pull;
};

} // namespace

// Else the user would lose his tries with the old one.
TEST_P(ChangedPinTest, IsNoFailure) {
    Tap();
    m_library.Start();
    const bool isChange = GetParam().instruction == 0x24;
    EXPECT_EQ(isChange ? LogIn(kPin) : LogIn(kAdministratorPin, CKU_SO), CKR_OK);
    // Success is expected for every fate, because the new PIN is already the valid one.
    EXPECT_EQ(isChange ? ChangePin(kPin, "2468") : InitPin("2468"), CKR_OK);
    EXPECT_TRUE(m_isChanged);
    // Lets a waiting command end. The pull must be finished before Exchange() pulls the card
    // itself.
    m_isOver = true;
    if (m_pull.valid())
        m_pull.get();
    m_tapped->SetTap(nullptr);
    // Puts the same card back without the tap, so the login shows which PIN it really has.
    Exchange(m_card);
    EXPECT_EQ(LogIn("2468"), CKR_OK);
}

INSTANTIATE_TEST_SUITE_P(
    , ChangedPinTest,
    testing::Values(Change{"LostAnswer", 0x24, Fate::LosesAnswer},
                    Change{"WrongAnswer", 0x24, Fate::SaysItFailed},
                    Change{"Refusals", 0x24, Fate::RefusesTheRest},
                    Change{"Pulled", 0x24, Fate::IsPulled},
                    Change{"UnblockedWithLostAnswer", 0x2c, Fate::LosesAnswer},
                    Change{"UnblockedWithWrongAnswer", 0x2c, Fate::SaysItFailed},
                    Change{"UnblockedWithRefusals", 0x2c, Fate::RefusesTheRest},
                    Change{"UnblockedAndPulled", 0x2c, Fate::IsPulled}),
    [](const auto& change) { return std::string(change.param.name); });
