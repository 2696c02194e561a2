/*
 * Runs a CSlot against a fake module that the tests steer through its status, serial number,
 * mechanisms and prepared answers, and whose list of calls they read afterwards. The fake is one
 * object shared by all tests, so the fixture resets it. Sessions are opened through the slot and
 * looked up again by handle; the look-up also makes the slot notice what has happened to the
 * token. What other processes are told about the sessions is read back from shared memory.
 */
#include "p11mux/slots/slot.h"

#include "FakeToken.h"
#include "Platform/shared_memory.h"
#include "p11mux/base/settings.h"
#include "p11mux/slots/session.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace {

using test::FakeToken;

// Both sets carry CKF_SERIAL_SESSION because OpenSession refuses flags without it, as
// RefusesSessions shows.
constexpr CK_FLAGS kReadOnly = CKF_SERIAL_SESSION;
constexpr CK_FLAGS kReadWrite = CKF_SERIAL_SESSION | CKF_RW_SESSION;

class SlotTest : public testing::Test {
protected:
    // m_token is a reference, so this overwrites the shared fake. The members are made before this
    // body runs: m_slot is built while the fake still holds what the test before has left, and the
    // reset comes before a test uses the slot.
    SlotTest() {
        m_token = {};
        m_token.serialNumber = m_firstCard;
    }

    CK_SESSION_HANDLE Open(CK_FLAGS flags = kReadWrite) {
        CK_SESSION_HANDLE handle = 0;
        EXPECT_EQ(m_slot->OpenSession(flags, &handle), CKR_OK);
        return handle;
    }
    // The low 16 bits of a handle tell the session's place, counted in steps of 0x10 from 0x10 to
    // 0xFFF0, which makes 4095 places. The lowest four bits are ignored in a look-up, and the bits
    // above the place tell a new session from an older one in the same place.
    static CK_SESSION_HANDLE PlaceOf(CK_SESSION_HANDLE handle) { return handle & 0xFFFF; }
    // Gives null for every failure, so a missing token looks the same here as an unknown handle.
    CSession* Find(CK_SESSION_HANDLE handle) {
        CSession* session = nullptr;
        return m_slot->FindSession(handle, &session) == CKR_OK ? session : nullptr;
    }
    // The handle must belong to an open session, since the result of Find is used directly. The
    // same holds for Login.
    CK_STATE StateOf(CK_SESSION_HANDLE handle) {
        CK_SESSION_INFO info{};
        EXPECT_EQ(Find(handle)->GetSessionInfo(&info), CKR_OK);
        return info.state;
    }
    CK_RV Login(CK_SESSION_HANDLE handle, CK_USER_TYPE user) {
        CK_UTF8CHAR pin[] = "1234";
        return Find(handle)->Login(user, pin, 4);
    }

    std::ptrdiff_t Calls(const std::string& function) const {
        return std::count(m_token.calls.begin(), m_token.calls.end(), function);
    }

    // Both parts are padded to fixed widths, 64 for the reader and 16 for the card, and must match
    // what the slot makes of the fake's names to the last blank.
    static std::string TableName(std::string card) {
        std::string reader = "Fake reader";
        reader.resize(64, ' ');
        card.resize(16, ' ');
        return "SMOT_" + reader + "--" + card + "-";
    }
    // What the process tells others about its sessions on the card: who is logged in, and the
    // number of read-only sessions. Empty without a table.
    static std::vector<int> Shared(const std::string& card) {
        SYS_ShmHandle* segment = SYS_shm_get(TableName(card).c_str(), SYS_SHM_ALL_USERS);
        if (segment == nullptr)
            return {};
        unsigned char header[2] = {};
        SYS_shm_read(segment, 0, header, sizeof header);
        SYS_shm_delete(segment);
        return {header[0], header[1]};
    }

    // The process id keeps test programs that run at the same time apart, because the serial
    // number is part of the table's name.
    const std::string m_firstCard = "A" + std::to_string(getpid());
    const std::string m_secondCard = "B" + std::to_string(getpid());
    FakeToken& m_token = FakeToken::Instance();
    std::unique_ptr<CSlot> m_slot = std::make_unique<CSlot>(7, FakeToken::Module());
};

TEST_F(SlotTest, FindsSessionsByTheirHandles) {
    const CK_SESSION_HANDLE first = Open(), second = Open();
    EXPECT_EQ(PlaceOf(first), 0x10u);
    EXPECT_EQ(PlaceOf(second), 0x20u);
    EXPECT_NE(Find(first | 1), nullptr);
    EXPECT_EQ(Find(first | 0xF), Find(first));
    EXPECT_NE(Find(second | 0xF), Find(first));

    m_token.calls.clear();
    // In turn: place 0 twice, which is never given out, place 0x30, which is still free, the right
    // place with other upper bits, a bit beyond the lower 32, and all bits set.
    for (const CK_SESSION_HANDLE handle :
         {0x0ul, 0xFul, first + 0x20, first ^ 0x10000, first | 1ul << 32, ~0ul}) {
        EXPECT_EQ(Find(handle), nullptr) << handle;
        EXPECT_EQ(m_slot->CloseSession(handle), CKR_SESSION_HANDLE_INVALID) << handle;
    }
    // Bad handles are turned away before the module is asked anything.
    EXPECT_TRUE(m_token.calls.empty());

    EXPECT_EQ(m_slot->CloseSession(first | 1), CKR_OK);
    EXPECT_EQ(Find(first), nullptr);
    // Fills all places. The one that first had is free again and must be taken before 0xFFF0 is
    // reached, or the next call would still find room.
    while (PlaceOf(Open()) != 0xFFF0) {
    }
    CK_SESSION_HANDLE handle = 0;
    EXPECT_EQ(m_slot->OpenSession(kReadWrite, &handle), CKR_SESSION_COUNT);
    EXPECT_EQ(m_slot->CloseAllSessions(), CKR_OK);
    EXPECT_EQ(PlaceOf(Open()), 0x10u);
}

TEST_F(SlotTest, RefusesSessions) {
    CK_SESSION_HANDLE handle = 0;
    EXPECT_EQ(m_slot->OpenSession(kReadWrite, nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_slot->OpenSession(CKF_RW_SESSION, &handle), CKR_SESSION_PARALLEL_NOT_SUPPORTED);
    // An error while the token's data is read must come back from OpenSession unchanged.
    m_token.answers["GetTokenInfo"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(m_slot->OpenSession(kReadWrite, &handle), CKR_DEVICE_ERROR);
    m_token.answers.clear();
    m_token.status.bTokenPresent = CK_FALSE;
    EXPECT_EQ(m_slot->OpenSession(kReadWrite, &handle), CKR_TOKEN_NOT_PRESENT);
    m_token.status.bTokenPresent = CK_TRUE;

    ASSERT_EQ(Login(Open(), CKU_SO), CKR_OK);
    EXPECT_EQ(m_slot->OpenSession(kReadOnly, &handle), CKR_SESSION_READ_WRITE_SO_EXISTS);
    // A new read-write session takes part in the login that another session has made.
    EXPECT_EQ(StateOf(Open()), CKS_RW_SO_FUNCTIONS);
}

TEST_F(SlotTest, EndsTheLoginWithTheLastSession) {
    const CK_SESSION_HANDLE first = Open(), second = Open(kReadOnly);
    ASSERT_EQ(Login(first, CKU_USER), CKR_OK);
    CK_OBJECT_CLASS dataClass = CKO_DATA;
    CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &dataClass, sizeof dataClass}};
    CK_OBJECT_HANDLE object = 0;
    ASSERT_EQ(Find(first)->CreateObject(attributes, 1, &object), CKR_OK);
    // Only the second session is read-only, so the table counts 1 although two are open.
    EXPECT_EQ(Shared(m_firstCard), (std::vector<int>{kUserLoggedIn, 1}));
    CK_TOKEN_INFO info;
    ASSERT_EQ(m_slot->GetTokenInfo(&info), CKR_OK);
    EXPECT_EQ(info.ulSessionCount, 2u);
    EXPECT_EQ(info.ulRwSessionCount, 1u);

    EXPECT_EQ(m_slot->CloseSession(second), CKR_OK);
    EXPECT_EQ(Shared(m_firstCard), (std::vector<int>{kUserLoggedIn, 0}));
    EXPECT_EQ(m_slot->CloseSession(first), CKR_OK);
    EXPECT_EQ(Shared(m_firstCard), (std::vector<int>{kNobodyLoggedIn, 0}));
    const CK_SESSION_HANDLE next = Open();
    EXPECT_EQ(StateOf(next), CKS_RW_PUBLIC_SESSION);
    CK_ULONG size = 0;
    // The object belonged to the session that created it, so its handle must not work in the next
    // one.
    EXPECT_EQ(Find(next)->GetObjectSize(object, &size), CKR_OBJECT_HANDLE_INVALID);
    // The slot ends the login by itself when the last session closes, without a Logout call to the
    // module.
    EXPECT_EQ(Calls("Logout"), 0);
}

TEST_F(SlotTest, EndsTheLoginThatTheModuleHasEnded) {
    const CK_SESSION_HANDLE first = Open(), second = Open();
    ASSERT_EQ(Login(first, CKU_USER), CKR_OK);
    EXPECT_EQ(StateOf(second), CKS_RW_USER_FUNCTIONS);
    m_token.status.bUserLogged = CK_FALSE;
    // The failing answer shows that the login ends in the slot even when the module refuses the
    // call.
    m_token.answers["Logout"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(StateOf(first), CKS_RW_PUBLIC_SESSION);
    EXPECT_EQ(StateOf(second), CKS_RW_PUBLIC_SESSION);
    // The login belongs to the slot and not to a session, so one call does for both.
    EXPECT_EQ(Calls("Logout"), 1);
}

TEST_F(SlotTest, NoticesWhatHappensToTheToken) {
    struct Case {
        const char* what;
        // Starts with the last event and whether a token is present. Of the last two numbers the
        // fifth identifies the card and the sixth changes with its content: from 5, 1 to 5, 2 the
        // session stays but its objects are forgotten, while 6, 1 closes it. With 0 as the fifth,
        // the sixth is not compared.
        DEVICE_STATUS status;
        bool isSessionOpen;
        bool isObjectKnown;
        DEVICE_EVENT event;
    };
    const Case cases[] = {
        {"nothing", {0, 1, 0, 0, 5, 1}, true, true, kNoEvent},
        {"removal", {CKF_EVENT_CARD_REMOVAL, 0, 0, 1, 5, 1}, false, false, kCardEvent},
        {"unreported removal", {0, 0, 0, 0, 0, 0}, false, false, kCardEvent},
        {"another card", {CKF_EVENT_CARD_INSERTION, 1, 0, 1, 0, 0}, false, false, kCardEvent},
        {"reader plugged in again",
         {CKF_EVENT_READER_PLUG, 1, 0, 0, 5, 1},
         false,
         false,
         kReaderPlugged},
        {"reader unplugged",
         {CKF_EVENT_READER_UNPLUG, 0, 0, 1, 5, 1},
         false,
         false,
         kReaderUnplugged},
        {"unreported change", {0, 1, 0, 0, 5, 2}, true, false, kCardEvent},
        {"unreported other card", {0, 1, 0, 0, 6, 1}, false, false, kCardEvent},
        {"no identity", {0, 1, 0, 0, 0, 2}, true, true, kNoEvent},
    };
    for (const Case& change : cases) {
        SCOPED_TRACE(change.what);
        m_token = {};
        m_token.serialNumber = m_firstCard;
        // Every case starts from the same card, numbered 5, 1, and from a new slot, so that no
        // event or session is left from the case before.
        m_token.status = {CKF_EVENT_CARD_INSERTION, 1, 0, 1, 5, 1};
        const CK_OBJECT_CLASS dataClass = CKO_DATA;
        m_token.Add({{CKA_CLASS, {reinterpret_cast<const char*>(&dataClass), sizeof dataClass}}});
        m_slot = std::make_unique<CSlot>(7, FakeToken::Module());

        const CK_SESSION_HANDLE handle = Open();
        DEVICE_EVENT event = kNoEvent;
        // Takes the event of the insertion away, so that only the change below can cause another.
        EXPECT_EQ(m_slot->GetDeviceStatus(&event), CKR_OK);
        EXPECT_EQ(event, kCardEvent);
        CK_OBJECT_HANDLE object = 0;
        CK_ULONG count = 0;
        // The search gives the session a handle for the object, which is what the change may make
        // invalid.
        ASSERT_EQ(Find(handle)->FindObjectsInit(nullptr, 0), CKR_OK);
        ASSERT_EQ(Find(handle)->FindObjects(&object, 1, &count), CKR_OK);
        ASSERT_EQ(count, 1u);

        m_token.status = change.status;
        // The look-up comes before the status query on purpose: an event that it discovers must be
        // kept for GetDeviceStatus.
        CSession* session = Find(handle);
        EXPECT_EQ(session != nullptr, change.isSessionOpen);
        if (session != nullptr) {
            // A known handle gets past the look-up and ends at the size, which is not supported.
            // An unknown one fails earlier.
            const CK_RV found =
                change.isObjectKnown ? CKR_FUNCTION_NOT_SUPPORTED : CKR_OBJECT_HANDLE_INVALID;
            EXPECT_EQ(session->GetObjectSize(object, &count), found);
        }
        // An event is told once and the second query gives none. It is filled in even when the
        // answer is CKR_TOKEN_NOT_PRESENT.
        for (const DEVICE_EVENT expected : {change.event, kNoEvent}) {
            EXPECT_EQ(m_slot->GetDeviceStatus(&event),
                      change.status.bTokenPresent ? CKR_OK : CKR_TOKEN_NOT_PRESENT);
            EXPECT_EQ(event, expected);
        }
    }
}

TEST_F(SlotTest, PreparesOperationsAnewWhenTheModuleNumbersItsSlotsAnew) {
    CCryptoManager& crypto = Find(Open())->Crypto();
    CK_MECHANISM mechanism{CKM_MD2, nullptr, 0}; // for the module only
    ASSERT_EQ(crypto.DigestInit(&mechanism), CKR_OK);
    // The operation was started under slot 7. The slot has to start it again under 8 before the
    // digest, hence two calls of DigestInit below.
    m_slot->SetSlotID(8);
    CK_BYTE digest[16];
    CK_ULONG length = sizeof digest;
    EXPECT_EQ(crypto.Digest(nullptr, 0, digest, &length), CKR_OK);
    EXPECT_EQ(Calls("DigestInit"), 2);
}

TEST_F(SlotTest, KeepsThePlacesOfSessionsThatEndedWithTheirToken) {
    const CK_SESSION_HANDLE old = Open(kReadOnly);
    m_token.status.bTokenPresent = CK_FALSE;
    // This look-up lets the slot notice the removal. Without it the token would be back before
    // anyone had asked.
    EXPECT_EQ(Find(old), nullptr);
    m_token.status.bTokenPresent = CK_TRUE;
    EXPECT_EQ(Find(old), nullptr);
    // The ended session still holds 0x10 until its owner closes it, so the new one gets 0x20.
    EXPECT_EQ(PlaceOf(Open()), 0x20u);
    EXPECT_EQ(m_slot->CloseSession(old), CKR_OK);
    EXPECT_EQ(m_slot->CloseSession(old), CKR_SESSION_HANDLE_INVALID);
    const CK_SESSION_HANDLE next = Open();
    EXPECT_EQ(PlaceOf(next), PlaceOf(old));
    // The place is the same but the upper bits differ, so the old handle does not reach the new
    // session.
    EXPECT_EQ(Find(old), nullptr);

    // Without a token the answer is another one, but the place is free again.
    m_token.status.bTokenPresent = CK_FALSE;
    EXPECT_EQ(m_slot->CloseSession(next), CKR_SESSION_HANDLE_INVALID);
    m_token.status.bTokenPresent = CK_TRUE;
    EXPECT_EQ(PlaceOf(Open()), PlaceOf(old));

    m_token.status.bTokenPresent = CK_FALSE;
    // Makes the slot notice the removal first, and shows that the event may be left out.
    // CloseAllSessions must then free the ended sessions' places too, or the next session would
    // get 0x30 and not 0x10.
    EXPECT_EQ(m_slot->GetDeviceStatus(nullptr), CKR_TOKEN_NOT_PRESENT);
    EXPECT_EQ(m_slot->CloseAllSessions(), CKR_OK);
    m_token.status.bTokenPresent = CK_TRUE;
    EXPECT_EQ(PlaceOf(Open()), PlaceOf(old));
}

TEST_F(SlotTest, ForgetsTheCardBefore) {
    m_token.mechanisms[CKM_RSA_PKCS_PSS] = {};
    const CK_SESSION_HANDLE old = Open(kReadOnly);
    CK_MECHANISM_INFO info;
    ASSERT_EQ(m_slot->GetMechanismInfo(CKM_RSA_PKCS_PSS, &info), CKR_OK);
    ASSERT_EQ(Login(old, CKU_USER), CKR_OK);

    m_token.serialNumber = m_secondCard;
    m_token.mechanisms.clear();
    m_token.status.LastEvent = CKF_EVENT_CARD_INSERTION;
    // The user's login was for the first card and must not pass to the second. As this session is
    // read-write, the new table counts 0.
    EXPECT_EQ(StateOf(Open()), CKS_RW_PUBLIC_SESSION);
    EXPECT_EQ(Shared(m_firstCard), std::vector<int>());
    EXPECT_EQ(Shared(m_secondCard), (std::vector<int>{kNobodyLoggedIn, 0}));
    // The answer for the first card must not be remembered for the second.
    EXPECT_EQ(m_slot->GetMechanismInfo(CKM_RSA_PKCS_PSS, &info), CKR_MECHANISM_INVALID);
}

TEST_F(SlotTest, JudgesTheModulesAnswerToAStatusQuery) {
    // An hour in milliseconds: within it Open and Find share a single query.
    g_settings.deviceStatusTimeout = 3600 * 1000;
    const CK_SESSION_HANDLE handle = Open();
    EXPECT_NE(Find(handle), nullptr);
    EXPECT_EQ(Calls("GetDeviceStatus"), 1);

    // With this value the changed answers below are seen at once.
    g_settings.deviceStatusTimeout = -1;
    m_token.answers["GetDeviceStatus"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(m_slot->GetDeviceStatus(nullptr), CKR_DEVICE_ERROR);
    // The error hides the session but does not end it: the same handle works again further down.
    EXPECT_EQ(Find(handle), nullptr);
    // A token that the module does not recognise still counts as present.
    m_token.answers["GetDeviceStatus"] = CKR_TOKEN_NOT_RECOGNIZED;
    EXPECT_EQ(m_slot->GetDeviceStatus(nullptr), CKR_OK);
    EXPECT_NE(Find(handle), nullptr);
    m_token.answers["GetDeviceStatus"] = CKR_DEVICE_REMOVED;
    m_token.status = {};
    EXPECT_EQ(m_slot->GetDeviceStatus(nullptr), CKR_TOKEN_NOT_PRESENT);
}

TEST_F(SlotTest, AddsItsMechanismsToTheModules) {
    CK_ULONG count = 0;
    EXPECT_EQ(m_slot->GetMechanismList(nullptr, nullptr), CKR_ARGUMENTS_BAD);
    m_token.answers["GetMechanismList"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(m_slot->GetMechanismList(nullptr, &count), CKR_DEVICE_ERROR);
    m_token.answers.clear();

    m_token.mechanisms = {
        {CKM_SHA_1, {}}, {CKM_AES_KEY_GEN, {8, 8, CKF_HW}}, {0x80000001, {1, 2, 3}}};
    EXPECT_EQ(m_slot->GetMechanismList(nullptr, &count), CKR_OK);
    EXPECT_EQ(count, 9u);
    std::vector<CK_MECHANISM_TYPE> list(count);
    // One too few for the nine. The call must fail and put the needed number back.
    count = 8;
    EXPECT_EQ(m_slot->GetMechanismList(list.data(), &count), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, 9u);
    EXPECT_EQ(m_slot->GetMechanismList(list.data(), &count), CKR_OK);
    // The module's three mechanisms come first and in their order, then the six that the slot
    // adds.
    EXPECT_EQ(list, (std::vector<CK_MECHANISM_TYPE>{CKM_SHA_1, CKM_AES_KEY_GEN, 0x80000001,
                                                    CKM_RSA_PKCS, CKM_SHA224, CKM_SHA256,
                                                    CKM_SHA384, CKM_SHA512, CKM_MD5}));

    struct Case {
        CK_MECHANISM_TYPE type;
        CK_RV rv;
        CK_MECHANISM_INFO info;
    };
    constexpr CK_ULONG unknown = CK_UNAVAILABLE_INFORMATION;
    // For the AES key generation the slot replaces the module's sizes 8 and 8 by 16 and 32 and
    // adds a flag to CKF_HW. A type that it does not know passes unchanged.
    const Case cases[] = {
        {CKM_AES_KEY_GEN, CKR_OK, {16, 32, CKF_HW | CKF_GENERATE}},
        {0x80000001, CKR_OK, {1, 2, 3}},
        {CKM_RSA_PKCS, CKR_OK, {unknown, unknown, 0x2210B}},
        {CKM_AES_CBC, CKR_MECHANISM_INVALID, {unknown, unknown, 0}},
    };
    for (const Case& mechanism : cases) {
        // Left without values on purpose of the last case: the fields must be written even when
        // the mechanism is invalid.
        CK_MECHANISM_INFO info;
        EXPECT_EQ(m_slot->GetMechanismInfo(mechanism.type, &info), mechanism.rv);
        EXPECT_EQ(info.ulMinKeySize, mechanism.info.ulMinKeySize) << mechanism.type;
        EXPECT_EQ(info.ulMaxKeySize, mechanism.info.ulMaxKeySize) << mechanism.type;
        EXPECT_EQ(info.flags, mechanism.info.flags) << mechanism.type;
    }
}

TEST_F(SlotTest, InitialisesATokenWithoutSessions) {
    CK_UTF8CHAR label[32] = {};
    const CK_SESSION_HANDLE handle = Open();
    EXPECT_EQ(m_slot->InitToken(nullptr, 0, label), CKR_SESSION_EXISTS);
    EXPECT_EQ(m_slot->CloseSession(handle), CKR_OK);
    EXPECT_EQ(m_slot->InitToken(nullptr, 0, nullptr), CKR_ARGUMENTS_BAD);
    // Both refusals, for the open session and for the missing label, come before the module is
    // called.
    EXPECT_EQ(Calls("InitToken"), 0);
    EXPECT_EQ(m_slot->InitToken(nullptr, 0, label), CKR_OK);
    EXPECT_NE(Find(Open()), nullptr);
}

} // namespace
