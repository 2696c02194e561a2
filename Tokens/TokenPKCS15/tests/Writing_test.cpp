// Programs write, change and delete objects, also while the card stops answering.
#include "CutStep.h"
#include "Der.h"
#include "OpenSsl.h"
#include "OwnMachine.h"
#include "P15Program.h"
#include "RsaNumbers.h"
#include "Stop.h"
#include "Tlv.h"
#include "TokenModule/token_module.h"
#include "p11mux/tests/Attributes.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>

using namespace test;
using Info = P15Information;

namespace {

// ---- What programs write ----

const Bytes kExponent = {1, 0, 1};

// The tests call this once to store a certificate and again for the value they expect to read, so
// the same holder has to give the same bytes. Where the code writes ::Der, it means another
// function, which builds bytes from a text notation.
Bytes Der(const char* holder) {
    return DerOf(NewCertificate(holder, 7, TestRsaKey()));
}

// CKA_TOKEN makes it an object of the card; without it PKCS #11 creates a session object that is
// gone when the session ends.
Attributes NewObject(CK_OBJECT_CLASS objectClass, const char* label) {
    return {{CKA_CLASS, objectClass}, {CKA_TOKEN, true}, {CKA_LABEL, label}};
}

// The label is also the certificate's holder, so a test can compute the expected value from the
// label alone. CKA_VALUE has to stay the last attribute, because a test replaces it through
// back().
Attributes CertificateTemplate(const char* label) {
    return NewObject(CKO_CERTIFICATE, label) + Attributes{{CKA_CERTIFICATE_TYPE, CKC_X_509},
                                                          {CKA_SUBJECT, Bytes{0x30, 0}},
                                                          {CKA_VALUE, Der(label)}};
}

Attributes DataTemplate(const char* label, const Bytes& value, bool isPrivate = false) {
    return NewObject(CKO_DATA, label) + Attributes{{CKA_PRIVATE, isPrivate}, {CKA_VALUE, value}};
}

// Goes through the table of RSA numbers and takes the modulus and the public exponent for either
// half, the others only for a private key. The numbers stand at the end, so a test gets an
// incomplete key by dropping the last attribute.
Attributes KeyTemplate(const Key& key, CK_OBJECT_CLASS objectClass, const char* label) {
    Attributes numbers = NewObject(objectClass, label) + Attributes{{CKA_KEY_TYPE, CKK_RSA}};
    for (const auto& [type, name] : kRsaNumbers) {
        const bool isPublic = type == CKA_MODULUS || type == CKA_PUBLIC_EXPONENT;
        if (isPublic || objectClass == CKO_PRIVATE_KEY)
            numbers.emplace_back(type, Parameter(key, name));
    }
    return numbers;
}

// ---- The program ----

// Refuses all commands after so many that change something. Whatever it reads meanwhile, the card
// is as it was then.
class Stop : public Handshake {
public:
    // The budget counts changes that still succeed: After(0) refuses the first one, and
    // After(INT_MAX) lets the card answer again.
    void After(int changes) { m_left = changes; }
    // True only once a command was really refused. If a write needs 5 changes, After(5) leaves the
    // counter at 0 and the write counts as complete; After(4) brings it to -1.
    bool HasRefused() const { return m_left < 0; }

    // A reset doesn't give the card its answers back. Tests have to call After(INT_MAX) before
    // they put the card in again.
    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        // Instruction bytes of the commands that use up the budget. Others pass uncounted until
        // the first refusal.
        constexpr std::uint8_t kChanges[] = {0x24, 0x2c, 0x46, 0xd6, 0xda, 0xdb};
        const bool isChange =
            std::find(std::begin(kChanges), std::end(kChanges), command.ins) != std::end(kChanges);
        // The order of the conditions matters. Reads don't touch the counter, and after a refusal
        // nothing does, so it stays at -1. With After(1) the first change passes and leaves 0, the
        // second is refused, and from then on reads are refused too.
        if (!HasRefused() && (!isChange || m_left-- > 0))
            return std::nullopt;
        return FileCard::Answer{0x6581};
    }

private:
    std::atomic<int> m_left{INT_MAX};
};

// Keeps one program open on the card, logged in. The helpers return the PKCS #11 result instead of
// checking it, so that tests can expect refusals and cut writes short. They are public and const
// because the steps at the end of the file call them from outside through a const reference.
class WritingTest : public P15ProgramTest {
public:
    WritingTest() { Begin(); }

    // Serves also to begin again after C_Finalize, and in child processes that need a library of
    // their own. The library has to start first, since the session takes its slot from it.
    void Begin() {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        m_session->LogIn(kPin);
    }

    // The attributes are taken by value because the C interface wants pointers to memory that
    // isn't const. The copy has to live until the call returns. A handle that the caller doesn't
    // want still needs a place to go.
    CK_RV Create(Attributes attributes, CK_OBJECT_HANDLE* object = nullptr) const {
        CK_OBJECT_HANDLE ignored = 0;
        auto pointers = Template(attributes);
        return m_library->C_CreateObject(*m_session, pointers.data(), pointers.size(),
                                         object != nullptr ? object : &ignored);
    }
    CK_RV Change(CK_OBJECT_HANDLE object, Attributes attributes) const {
        auto pointers = Template(attributes);
        return m_library->C_SetAttributeValue(*m_session, object, pointers.data(), pointers.size());
    }
    // Find gives 0 when there is no such object, which PKCS #11 keeps as an invalid handle. A
    // missing object therefore shows as an error and not as a successful deletion.
    CK_RV Delete(CK_OBJECT_CLASS objectClass, const char* label) const {
        return m_library->C_DestroyObject(*m_session, m_session->Find(objectClass, label));
    }
    CK_RV Generate(const char* label) const { return GeneratePair(*m_session, label); }

    // PKCS #11 wants a label of exactly 32 characters, filled with blanks and without a final
    // zero. It also wants no open session on the token, so callers close all sessions first.
    CK_RV InitToken(const char* name) const {
        std::string pin = kAdministratorPin;
        std::string label = name;
        label.resize(32, ' ');
        return m_library->C_InitToken(m_library.Slots().front(),
                                      reinterpret_cast<CK_BYTE*>(pin.data()), pin.size(),
                                      reinterpret_cast<CK_BYTE*>(label.data()));
    }
    // Needs no login, which the tests use when they can't know whether the old or the new PIN is
    // valid. The strings are copies because C_SetPIN takes pointers to memory that isn't const.
    CK_RV ChangePin(std::string from, std::string to) const {
        return m_library->C_SetPIN(*m_session, reinterpret_cast<CK_BYTE*>(from.data()), from.size(),
                                   reinterpret_cast<CK_BYTE*>(to.data()), to.size());
    }
    // Empty means zeros over the whole length of the lists and of the files with values, so that
    // nothing of the old user can be read. In addition the whole file of public values has to be
    // reported as free.
    void CheckIsEmpty() const {
        for (const char* const list :
             {Info::kPrivateKeys, Info::kPublicKeys, Info::kCertificates, Info::kPublicData,
              Info::kPrivateData, Info::kPublicValues, Info::kPrivateValues}) {
            const Bytes content = m_card->File(list);
            EXPECT_EQ(content, Bytes(content.size())) << list;
        }
        EXPECT_EQ(FreeSpace(), m_card->File(Info::kPublicValues).size());
    }

    // Tells only of the room for public values. That for private ones is a separate number, which
    // CheckRoom adds.
    CK_ULONG FreeSpace() const {
        CK_TOKEN_INFO info{};
        EXPECT_EQ(m_library->C_GetTokenInfo(m_library.Slots().front(), &info), CKR_OK);
        return info.ulFreePublicMemory;
    }

    // What the card lists.
    std::map<std::string, Bytes> Lists() const {
        // Leaves out the values and the list of free space. Equal results before and after a call
        // mean that no entry came, went or changed, not that the free space is the same.
        std::map<std::string, Bytes> lists;
        for (const char* const list : {Info::kPrivateKeys, Info::kPublicKeys, Info::kCertificates,
                                       Info::kPublicData, Info::kPrivateData})
            lists[list] = m_card->File(list);
        return lists;
    }

    std::optional<Session> m_session;
};

class SharedRoomTest : public WritingTest {
protected:
    void ShareWith(uid_t user);
};

// Another process deletes one of three new certificates and changes a data object while this
// program stays open with what it already knows. This program must then count the free space
// rightly, store beside what is there now, and read back both its own objects and the changed one.
void SharedRoomTest::ShareWith(uid_t user) {
    const auto data = [this] { return m_session->Find(CKO_DATA, "Public data"); };
    const Bytes before = m_session->Read(data(), CKA_VALUE);
    // Has the length of the old value, so that the change doesn't move the count of free bytes.
    // Only the certificates do.
    const Bytes changed(before.size(), 'c');
    // Waits until this program has stored its certificates before it opens the card. The second
    // Wait keeps the process and its session open while this program looks at the result.
    const auto changeCard = [&](const ChildProcess::Parent& parent) {
        parent.Wait();
        Begin();
        const bool isDone = Delete(CKO_CERTIFICATE, "Two") == CKR_OK &&
                            Change(data(), {{CKA_VALUE, changed}}) == CKR_OK;
        // Here '-' means that both changes worked. In the tests with several computers the same
        // sign means a failure.
        parent.Report(isDone ? '-' : '?');
        parent.Wait();
        return 0;
    };
    const ChildProcess other(changeCard, user);
    // Taken before the three certificates are stored. Once "Two" is deleted, only the sizes of
    // "One" and "Three" are missing from it.
    CK_ULONG free = FreeSpace();
    for (const char* const label : {"One", "Two", "Three"})
        EXPECT_EQ(Create(CertificateTemplate(label)), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Next(), '-');
    EXPECT_EQ(FreeSpace(), free - Der("One").size() - Der("Three").size());
    // A fresh process looks at the card before this one does. Even if it brings something up to
    // date that programs share, this program still has to notice that its own knowledge is old.
    ChildProcess firstToNotice([this](const ChildProcess::Parent&) {
        Begin();
        return m_session->Find(CKO_CERTIFICATE, "Two") == 0 ? 0 : 1;
    });
    EXPECT_EQ(firstToNotice.Join(), 0);
    // The first write since the change. If it relied on the old picture of the card, it could
    // overwrite values or bring "Two" back into the list, which the checks below would show.
    EXPECT_EQ(Create(CertificateTemplate("Another")), CKR_OK);
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Two"), 0u);
    EXPECT_EQ(m_session->Read(data(), CKA_VALUE), changed);
    for (const char* const label : {"One", "Three", "Another"}) {
        EXPECT_EQ(m_session->Read(m_session->Find(CKO_CERTIFICATE, label), CKA_VALUE), Der(label));
        free -= Der(label).size();
    }
    EXPECT_EQ(FreeSpace(), free);
}

TEST_F(SharedRoomTest, StaysRightWithAnotherProgram) {
    ShareWith(0);
}

TEST_F(SharedRoomTest, StaysRightWithAnotherUser) {
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    m_installation.AddUser(kNobody);
    ShareWith(kNobody);
}

// From now on nothing on the card tells of what he writes.
TEST_F(SharedRoomTest, StaysRightWithAnotherUserWhenTheMarkerIsLocked) {
    SKIP_WITHOUT_ROOT();
    constexpr uid_t kNobody = 65534;
    m_installation.AddUser(kNobody);
    // This is the file of the marker, which ComputersTest calls kMarker.
    m_card->ForbidChanges("0002");
    ShareWith(kNobody);
}

class OtherUsersTest : public WritingTest {
protected:
    // A skip in SetUp keeps the body of the test from running, which one in a helper wouldn't do.
    void SetUp() override {
        SKIP_WITHOUT_ROOT();
        m_installation.AddUser(kNobody);
    }
    // The work runs in a process with a library of its own, so it finds objects by label and not
    // by the handles of this program. Failed expectations there don't reach this process by
    // themselves; the exit code carries them over.
    void LetAnotherUser(const std::function<void()>& work) {
        ChildProcess other(
            [&](const ChildProcess::Parent&) {
                Begin();
                work();
                return HasFailure() ? 1 : 0;
            },
            kNobody);
        EXPECT_EQ(other.Join(), 0);
    }
    // Verifies the signature against the test key, so a handle that has come to mean another key
    // fails here even if signing works.
    bool CanSign(CK_OBJECT_HANDLE key) const {
        const Bytes message(20, 'm');
        return IsRsaSignature(TestRsaKey(), nullptr, message,
                              m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, key, message));
    }

private:
    static constexpr uid_t kNobody = 65534;
};

TEST_F(OtherUsersTest, HandlesStayWithTheirObjects) {
    // References into a std::map stay valid while others are added, so each handle can be written
    // directly into its place.
    std::map<std::string, CK_OBJECT_HANDLE> objects;
    for (const char* const label : {"One", "Two", "Three"})
        EXPECT_EQ(Create(CertificateTemplate(label), &objects[label]), CKR_OK);
    for (const char* const label : {"first", "second", "third"})
        EXPECT_EQ(Create(DataTemplate(label, Bytes{'1'}, true), &objects[label]), CKR_OK);
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    // Reads each certificate once before the other user comes. Whatever the library remembers of
    // them is then old when the checks below run.
    for (const char* const label : {"One", "Two", "Three"})
        m_session->Read(objects[label], CKA_VALUE);
    // Deleting "One" can move the entries behind it, and the longer labels change the length of
    // two others. A handle that meant a position in a list would now lead to a wrong object.
    LetAnotherUser([&] {
        EXPECT_EQ(Delete(CKO_CERTIFICATE, "One"), CKR_OK);
        for (const CK_OBJECT_CLASS each : {CKO_CERTIFICATE, CKO_PRIVATE_KEY}) {
            const char* const label = each == CKO_CERTIFICATE ? "Two" : "Signing key";
            EXPECT_EQ(Change(m_session->Find(each, label), {{CKA_LABEL, "Much longer"}}), CKR_OK);
        }
    });
    EXPECT_TRUE(CanSign(key));
    // The object has another label now and still has to be found under the handle it had before.
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "Much longer"), key);
    EXPECT_EQ(m_session->Read(objects["Three"], CKA_VALUE), Der("Three"));
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Much longer"), objects["Two"]);
    // The handle of the deleted object has to stay invalid, and mustn't pass to the entry that
    // took its place.
    EXPECT_EQ(Change(objects["One"], {{CKA_LABEL, "x"}}), CKR_OBJECT_HANDLE_INVALID);

    // The same once more for private objects, which change while this program is logged out and
    // can't see them.
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    LetAnotherUser([&] {
        EXPECT_EQ(Delete(CKO_DATA, "first"), CKR_OK);
        EXPECT_EQ(Change(m_session->Find(CKO_DATA, "second"), {{CKA_VALUE, "new"}}), CKR_OK);
    });
    // A search while only public objects are visible. The handles of the private ones have to
    // survive it until the next login.
    EXPECT_EQ(m_session->Find(CKO_CERTIFICATE, "Three"), objects["Three"]);
    m_session->LogIn(kPin);
    EXPECT_EQ(m_session->Read(objects["third"], CKA_VALUE), Bytes{'1'});
    EXPECT_EQ(m_session->Read(objects["second"], CKA_VALUE), (Bytes{'n', 'e', 'w'}));
    EXPECT_EQ(Change(objects["first"], {{CKA_LABEL, "x"}}), CKR_OBJECT_HANDLE_INVALID);
    EXPECT_TRUE(CanSign(key));
}

// They are in the places of the old ones, and described by the same bytes.
TEST_F(OtherUsersTest, NewObjectsDontGetTheHandlesOfOldOnes) {
    EXPECT_EQ(Generate("Key"), CKR_OK);
    CK_OBJECT_HANDLE oldCertificate = 0;
    EXPECT_EQ(Create(CertificateTemplate("Old"), &oldCertificate), CKR_OK);
    const CK_OBJECT_HANDLE old = m_session->Find(CKO_PRIVATE_KEY, "Key");
    // The card has two places for keys: one belongs to the signing key, the other to "Key". The
    // third pair therefore finds none.
    EXPECT_EQ(Generate("No place"), CKR_DEVICE_MEMORY); // which forgets none of them
    const auto lists = Lists();
    Attributes renewed = CertificateTemplate("Old");
    // Replaces CKA_VALUE, the last attribute. The label and everything else that the list could
    // show stay the same; only the certificate itself differs.
    renewed.back().value = DerOf(NewCertificate("Old", 8, TestRsaKey()));
    LetAnotherUser([&] {
        EXPECT_EQ(Delete(CKO_PRIVATE_KEY, "Key"), CKR_OK);
        EXPECT_EQ(Delete(CKO_PUBLIC_KEY, "Key"), CKR_OK);
        EXPECT_EQ(Generate("Key"), CKR_OK);
        EXPECT_EQ(Delete(CKO_CERTIFICATE, "Old"), CKR_OK);
        EXPECT_EQ(Create(renewed), CKR_OK);
    });
    // Checks the premise of the test. If the lists differed, new handles would be no surprise.
    EXPECT_EQ(Lists(), lists);
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, old), CKR_KEY_HANDLE_INVALID);
    const CK_OBJECT_HANDLE made = m_session->Find(CKO_PRIVATE_KEY, "Key");
    EXPECT_NE(made, old);
    // The new key has to work, not just have a new handle. 256 bytes is the length of a signature
    // with 2048 bits.
    EXPECT_EQ(m_session->Sign(mechanism, made, Bytes(20, 'm')).size(), 256u);
    EXPECT_NE(m_session->Find(CKO_CERTIFICATE, "Old"), oldCertificate);
}

// ---- Other computers ----

// The card takes only so many markers.
class WornMemory : public Handshake {
public:
    // The number of markers that can still be written: 0 refuses the first, 2 lets two pass and
    // refuses the third.
    explicit WornMemory(int markers) : m_left(markers) {}

    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::size_t kLength = 32;
        constexpr std::size_t kEndOfTime = 18;
        // Recognises a marker by its form: a write of exactly 32 bytes with 'Z' at index 18. The
        // length has to be compared first, or a shorter command would be read beyond its end.
        const bool isMarker = command.ins == 0xd6 && command.data.size() == kLength &&
                              command.data[kEndOfTime] == 'Z';
        // Only markers use up the counter, and other commands go on working after a refusal. That
        // is the difference from Stop, which then refuses everything.
        return isMarker && m_left-- <= 0 ? std::optional(FileCard::Answer{0x6581}) : std::nullopt;
    }

private:
    int m_left;
};

// Two computers take turns with the card. On each a program stays open, and sees nothing of what
// happens on the other one. Or it is one computer, where a program in a container shares nothing
// with others but the card service: then nobody pulls the card.
class ComputersTest : public WritingTest {
protected:
    ComputersTest() {
        // Ends what the base class has begun, so that each test decides which process opens the
        // card and when.
        m_library->C_Finalize(nullptr);
        std::filesystem::copy(m_settings.Path(), m_withoutCache.Path(),
                              std::filesystem::copy_options::recursive);
        // Overwrites the copied file, so that the two sets of settings differ only in the cache.
        WriteFile(m_withoutCache / "SCU/conf", "CacheEnabled: false\n");
    }
    void SetUp() override { SKIP_WITHOUT_ANOTHER_COMPUTER(); }

    // Nothing is lost when each stores something in its turn.
    void TakeTurns(const std::string& firstSettings, const std::string& secondSettings,
                   bool isPulled) {
        // Both processes live through all turns. With five turns the first one has turns 0, 2 and
        // 4, the second one 1 and 3.
        ChildProcess computers[] = {Computer(0, firstSettings, isPulled),
                                    Computer(1, secondSettings, isPulled)};
        for (int turn = 0; turn < kTurns; ++turn) {
            ChildProcess& computer = computers[turn % 2];
            // Wakes the process that was halted after its last turn; on its first turn this does
            // nothing. Without it, Next would wait for an answer that can't come.
            kill(computer.Pid(), SIGCONT);
            computer.Tell();
            ASSERT_EQ(computer.Next(), '+') << "turn " << turn;
            if (!isPulled)
                continue;
            // The program is halted before the card leaves, so it can't watch what happens until
            // its next turn. The qualified name means the function, not the class Stop of this
            // file.
            test::Stop(computer);
            Pull();
            Insert();
        }
    }

    const TempDir m_withoutCache; // the settings of such a computer

private:
    static constexpr int kTurns = 5;

    ChildProcess Computer(int first, const std::string& settings, bool isPulled) {
        return ChildProcess([=](const ChildProcess::Parent& parent) {
            // Set in the child and before Begin, so that only the library of this process uses
            // these settings.
            const ScopedEnv path("VC_PATH", settings);
            EXPECT_TRUE(MoveToAnotherComputer());
            for (int turn = first;; turn += 2) {
                parent.Wait();
                // The first turn opens the card. After that a pulled card has to be opened again,
                // while a program in a container goes on with its old session and must discover
                // the changes of the other one itself.
                if (turn == first)
                    Begin();
                else if (isPulled)
                    TakeCardAgain();
                // Throws away the events so far. Otherwise TakeCardAgain could take an old one for
                // the return of the card.
                m_library.Events(); // from now on
                StoreBeside(turn);
                parent.Report(HasFailure() ? '-' : '+');
            }
            return 0;
        });
    }
    // Waits for an event first, because the library may still report the old token as present
    // before it has noticed the pull. Sessions end when a token is removed, so a new one has to
    // log in again.
    void TakeCardAgain() {
        EXPECT_TRUE(Becomes([this] { return !m_library.Events().empty(); }));
        EXPECT_TRUE(Becomes([this] { return m_library.HasToken(); }));
        m_session.emplace(m_library);
        m_session->LogIn(kPin);
    }
    // What was stored in the turns before is still there, and found.
    void StoreBeside(int turn) const {
        const auto label = [](int number) { return "Turn " + std::to_string(number); };
        // 100 bytes with the number of the turn, so that a value in the wrong place is recognised.
        // Turn 3 reads back the values 0 to 3, two of which the other computer wrote.
        const auto value = [](int number) { return Bytes(100, static_cast<std::uint8_t>(number)); };
        // The result isn't needed. The search makes the program look at its objects before it
        // writes.
        m_session->Find(CKO_DATA, "Public data");
        EXPECT_EQ(Create(DataTemplate(label(turn).c_str(), value(turn))), CKR_OK);
        for (int i = 0; i <= turn; ++i)
            EXPECT_EQ(m_session->Read(m_session->Find(CKO_DATA, label(i)), CKA_VALUE), value(i));
    }
};

TEST_F(ComputersTest, StoreBesideEachOther) {
    constexpr const char* kMarker = "0002";
    const std::string usual = m_settings.Path();
    // Each case has its own state of the marker. isPulled is false where both programs use the
    // card in turn without anybody pulling it.
    const struct {
        const char* marker;
        std::function<void()> prepare;
        std::string secondSettings;
        bool isPulled = true;
    } cases[] = {
        {"good", [] {}, usual},
        {"good, and one computer has no cache", [] {}, m_withoutCache.Path()},
        {"good, for a container", [] {}, usual, false},
        {"read-only", [&] { m_card->ForbidChanges(kMarker); }, usual},
        {"read-only, for a container", [&] { m_card->ForbidChanges(kMarker); }, usual, false},
        {"none", [&] { m_card->SetWarning(kMarker, 0x6a82); }, usual},
        {"worn out", [&] { m_card->AddHandshake(std::make_shared<WornMemory>(0)); }, usual},
        {"wears out", [&] { m_card->AddHandshake(std::make_shared<WornMemory>(2)); }, usual},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.marker);
        // Each case gets a fresh card. It has to be in m_card before prepare runs, because prepare
        // changes whatever card is there, and it is prepared before it goes into the reader.
        Pull();
        m_card = IssuedCard();
        c.prepare();
        Insert();
        TakeTurns(usual, c.secondSettings, c.isPulled);
    }
}

// A program in a container has seen the old key, and there is another one in its place now.
TEST_F(ComputersTest, NoKeyIsUsedOrDeletedForAnother) {
    const struct {
        bool hasMarker;
        bool isDeleted;
    } cases[] = {{true, false}, {true, true}, {false, false}};
    for (const auto& [hasMarker, isDeleted] : cases) {
        SCOPED_TRACE(hasMarker);
        SCOPED_TRACE(isDeleted);
        // The card isn't renewed between the cases, so its marker stays locked from here on. The
        // case without a marker therefore has to be the last one.
        if (!hasMarker)
            m_card->ForbidChanges("0002");
        // The process is created before this one begins, so it takes over no running library.
        // isDeleted gets a new name in the capture because C++17 doesn't let a lambda capture a
        // structured binding directly.
        ChildProcess container([&, mustDelete = isDeleted](const ChildProcess::Parent& parent) {
            EXPECT_TRUE(MoveToAnotherComputer());
            parent.Wait();
            Begin();
            CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
            const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Old");
            // Signing once makes sure that the program really knows and has used the old key
            // before it is replaced.
            EXPECT_FALSE(m_session->Sign(mechanism, key, {1}).empty());
            parent.Report(HasFailure() ? '-' : '+');
            parent.Wait();
            if (mustDelete) {
                // Even a program that has just asked for attributes under the old handle mustn't
                // delete the key that is there now.
                m_session->Read(key, CKA_MODULUS);
                EXPECT_NE(m_library->C_DestroyObject(*m_session, key), CKR_OK);
                return HasFailure() ? 1 : 0;
            }
            CK_BYTE bytes[256] = {'m'};
            CK_ULONG length = sizeof bytes;
            // It doesn't matter which of the two calls refuses, as long as no signature is made
            // with the new key. If the first one refuses, the second isn't called.
            EXPECT_TRUE(m_library->C_SignInit(*m_session, &mechanism, key) != CKR_OK ||
                        m_library->C_Sign(*m_session, bytes, 1, bytes, &length) != CKR_OK);
            return HasFailure() ? 1 : 0;
        });
        Begin();
        EXPECT_EQ(Generate("Old"), CKR_OK);
        container.Tell();
        EXPECT_EQ(container.Next(), '+');
        // Both halves have to go, or "New" would find no place: the signing key keeps the other
        // one.
        for (const CK_OBJECT_CLASS each : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
            EXPECT_EQ(Delete(each, "Old"), CKR_OK);
        EXPECT_EQ(Generate("New"), CKR_OK);
        container.Tell();
        EXPECT_EQ(container.Join(), 0);
        // Proves that the container has deleted nothing of the new pair, and frees the place for
        // the next case.
        for (const CK_OBJECT_CLASS each : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
            EXPECT_EQ(Delete(each, "New"), CKR_OK);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    }
}

// ---- Templates ----

TEST_F(WritingTest, ImportsPairsInAnyOrder) {
    const Key key = LoadKey("other-rsa.pem");
    const Bytes message(20, 'm');
    // A private key can also come alone, without its public half.
    const std::vector<CK_OBJECT_CLASS> orders[] = {
        {CKO_PRIVATE_KEY}, {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}, {CKO_PRIVATE_KEY, CKO_PUBLIC_KEY}};
    for (const auto& order : orders) {
        SCOPED_TRACE(&order - orders);
        for (const CK_OBJECT_CLASS half : order)
            EXPECT_EQ(Create(KeyTemplate(key, half, "Import")), CKR_OK);
        const CK_OBJECT_HANDLE object = m_session->Find(CKO_PRIVATE_KEY, "Import");
        // The template doesn't mention CKA_PRIVATE, but a private key has to be private all the
        // same.
        EXPECT_EQ(m_session->Read(object, CKA_PRIVATE), Bytes{1});
        EXPECT_TRUE(IsRsaSignature(key, nullptr, message,
                                   m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, object, message)));
        // The import took the last place, even when only a private key was stored. The refused
        // pair mustn't leave a public half behind.
        EXPECT_EQ(Generate("No place"), CKR_DEVICE_MEMORY);
        EXPECT_EQ(m_session->Find(CKO_PUBLIC_KEY, "No place"), 0u);
        for (const CK_OBJECT_CLASS half : order)
            EXPECT_EQ(Delete(half, "Import"), CKR_OK);
    }
}

TEST_F(WritingTest, RefusedTemplatesLeaveNothing) {
    const Attributes key = KeyTemplate(LoadKey("other-rsa.pem"), CKO_PRIVATE_KEY, "Key");
    // The first case drops the last number of the key. The others are complete but can't be kept:
    // a key or value that doesn't fit, or an identifier that can't be encoded.
    const struct {
        const char* what;
        Attributes attributes;
        CK_RV rv;
    } cases[] = {
        {"half a key", {key.begin(), key.end() - 1}, CKR_TEMPLATE_INCOMPLETE},
        {"short key", KeyTemplate(NewRsaKey(), CKO_PRIVATE_KEY, "Key"), CKR_DEVICE_MEMORY},
        {"long value", DataTemplate("Data", Bytes(9000, 1)), CKR_DEVICE_MEMORY},
        {"long private value", DataTemplate("Data", Bytes(9000, 1), true), CKR_DEVICE_MEMORY},
        {"name that isn't one", DataTemplate("Data", {1}) + Attributes{{CKA_OBJECT_ID, "x"}},
         CKR_ATTRIBUTE_VALUE_INVALID},
    };
    const auto before = Lists();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        EXPECT_EQ(Create(each.attributes), each.rv);
        EXPECT_EQ(Lists(), before);
    }
}

TEST_F(WritingTest, FullListCostsNothing) {
    CK_ULONG count = 0;
    CK_RV rv = CKR_OK;
    const CK_ULONG free = FreeSpace();
    const auto label = [](CK_ULONG i) { return "Data " + std::to_string(i); };
    // Values of 3 bytes fill the list long before the space for values. If 100 objects fit, rv is
    // still CKR_OK and the next check fails.
    for (; rv == CKR_OK && count < 100; ++count)
        rv = Create(DataTemplate(label(count).c_str(), Bytes(3, 'a' + count)));
    EXPECT_EQ(rv, CKR_DEVICE_MEMORY);
    // The loop also counted the refused object, and the decrement takes it out for the rest of the
    // test. If the object with number 20 is refused, count is 21 here, becomes 20, and 60 bytes
    // have to be gone.
    EXPECT_EQ(FreeSpace(), free - 3 * --count);
    for (CK_ULONG i = 0; i < count; ++i)
        EXPECT_EQ(m_session->Read(m_session->Find(CKO_DATA, label(i)), CKA_VALUE),
                  Bytes(3, 'a' + i));
    // Removing one entry from the middle has to make room for another. The number of objects is
    // the same afterwards, and so is the free space.
    EXPECT_EQ(Delete(CKO_DATA, label(count / 2).c_str()), CKR_OK);
    EXPECT_EQ(Create(DataTemplate("New", Bytes(3, 1))), CKR_OK);
    EXPECT_EQ(FreeSpace(), free - 3 * count);
}

// The changes add up on one card. None touches a label, so each object is still found after the
// changes before it.
TEST_F(WritingTest, ChangesWhatTheCardCanKeep) {
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        Attribute change;
    } cases[] = {
        {CKO_PRIVATE_KEY, "Signing key", {CKA_ID, "new"}},
        {CKO_PRIVATE_KEY, "Signing key", {CKA_UNWRAP, false}},
        {CKO_PRIVATE_KEY, "Signing key", {CKA_SUBJECT, "with its certificate"}}, // as NSS does
        {CKO_PUBLIC_KEY, "Signing key", {CKA_ID, ""}},
        {CKO_PUBLIC_KEY, "Signing key", {CKA_VERIFY, true}},
        {CKO_CERTIFICATE, "Signing certificate", {CKA_ID, "new"}},
        {CKO_DATA, "Public data", {CKA_APPLICATION, "new"}},
        {CKO_DATA, "Public data", {CKA_OBJECT_ID, FromHex("06032a0304")}},
        {CKO_DATA, "Private data", {CKA_VALUE, ""}},
        {CKO_DATA, "Private data", {CKA_VALUE, "new"}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        const CK_OBJECT_HANDLE object = m_session->Find(each.objectClass, each.label);
        EXPECT_EQ(Change(object, {each.change}), CKR_OK);
        EXPECT_EQ(m_session->Read(object, each.change.type), each.change.value);
    }
}

// Another program may have written such entries.
TEST_F(WritingTest, KeepsWhatTwoEntriesHave) {
    // The files are changed behind the library's back, so it is stopped first and begins again
    // afterwards.
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    for (const char* const list : {Info::kCertificates, Info::kPrivateKeys}) {
        Bytes entries = m_card->File(list);
        // The second byte of a DER entry is its length if that is below 128, and two more bytes
        // are the tag and the length itself. An entry that begins with 30 2d has 45 + 2 = 47
        // bytes.
        const std::size_t length = entries[1] + 2u;
        // Puts a copy of the first entry directly behind it, over whatever was there. One letter
        // of the copy's label is then changed, so that the tests can tell the two apart while both
        // name the same value or key.
        std::copy_n(entries.begin(), length, entries.begin() + static_cast<long>(length));
        *std::find(entries.begin() + static_cast<long>(length), entries.end(), 'S') = 's';
        m_card->AddFile(list, entries);
    }
    // With another marker, nothing remembered from before can pass for the present state of the
    // card.
    m_card->AddFile("0002", Bytes(32, 1));
    Begin();
    const CK_ULONG free = FreeSpace();
    // One of two entries for the same value goes. The value has to stay, so the free space doesn't
    // grow.
    EXPECT_EQ(Delete(CKO_CERTIFICATE, "Signing certificate"), CKR_OK);
    EXPECT_EQ(Delete(CKO_PRIVATE_KEY, "signing key"), CKR_OK);
    EXPECT_EQ(FreeSpace(), free);
    // Takes the second place for keys. The first one still belongs to the remaining private key,
    // even after its public half is deleted below, so one more pair finds no place.
    EXPECT_EQ(Generate("Other place"), CKR_OK);
    EXPECT_EQ(Delete(CKO_PUBLIC_KEY, "Signing key"), CKR_OK);
    EXPECT_EQ(Generate("No place"), CKR_DEVICE_MEMORY);
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    EXPECT_EQ(m_session->Read(key, CKA_MODULUS), Parameter(TestRsaKey(), OSSL_PKEY_PARAM_RSA_N));
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "signing certificate");
    EXPECT_EQ(m_session->Read(certificate, CKA_VALUE), P15Certificate());
    // This is the last entry for the certificate, so now its bytes become free.
    EXPECT_EQ(Delete(CKO_CERTIFICATE, "signing certificate"), CKR_OK);
    EXPECT_EQ(FreeSpace(), free + P15Certificate().size());
}

// Where nobody else can have a use for it.
TEST_F(WritingTest, APairThatWasNeverFinishedGivesItsPlaceToTheNextOne) {
    // Builds the entry of a public key without a private one. Only the attributes differ between
    // the cases.
    const auto publicKey = [](const std::string& attributes) {
        return "30(30(0c('Half') 03(0640)) 30(" + attributes +
               "02(02)) a1(30(30(04(3f005015)) 02(0800))))";
    };
    // The two bit strings together mark a half that was generated here. In the case with only the
    // first one, the place has to be kept.
    const std::string madeHere = "03(0102) 03(0338)";
    // The place is given away only for a single half pair whose identifier no certificate shares.
    // It is kept as well when the private keys aren't fully understood or can't be read, since one
    // of them might belong to the half.
    const struct {
        const char* what;
        const char* list;
        std::string first; // entries in it
        CK_RV rv;
    } cases[] = {
        {"half a pair", Info::kPublicKeys, publicKey("04(99)" + madeHere), CKR_OK},
        {"without an identifier", Info::kPublicKeys, publicKey("04()" + madeHere), CKR_OK},
        {"stored by a program", Info::kPublicKeys, publicKey("04(99) 03(0102)"), CKR_DEVICE_MEMORY},
        {"with a certificate", Info::kPublicKeys, publicKey("04(45)" + madeHere),
         CKR_DEVICE_MEMORY},
        {"twice", Info::kPublicKeys,
         publicKey("04(99)" + madeHere) + publicKey("04(98)" + madeHere), CKR_DEVICE_MEMORY},
        {"beside a private key of another kind", Info::kPrivateKeys, "a0(0c('Other'))",
         CKR_DEVICE_MEMORY},
        {"beside private keys that can't be read", Info::kObjectDirectory,
         "a0(30(04(3f0050154419)))", CKR_DEVICE_ERROR},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        P15Information().PutOn(*m_card);
        // A list that only the administrator's PIN opens. It is put on the card in each case, but
        // only the last case names it in the directory.
        m_card->AddFile("50154419", Bytes(300));
        m_card->Protect("50154419", KestrelCard::kAdministratorPin);
        // Puts entries in front and cuts as many bytes from the end, so the file keeps its length.
        // This needs unused bytes at the end of the list.
        const auto addFirst = [this](const char* list, const std::string& entries) {
            const Bytes first = ::Der(entries);
            Bytes content = m_card->File(list);
            content.insert(content.begin(), first.begin(), first.end());
            content.resize(content.size() - first.size());
            m_card->AddFile(list, content);
        };
        addFirst(each.list, each.first);
        // These cases add their entry to another list, so the half pair itself still has to be
        // added. It is the one of the first case, which would be given away if it stood alone.
        if (each.list != Info::kPublicKeys)
            addFirst(Info::kPublicKeys, cases[0].first);
        Begin();
        const auto before = Lists();
        EXPECT_EQ(Generate("Whole"), each.rv);
        const bool isTaken = each.rv == CKR_OK;
        // Either the place is reused and the old half is gone, or nothing in the lists has
        // changed.
        EXPECT_EQ(Lists() == before, !isTaken);
        EXPECT_EQ(m_session->Find(CKO_PUBLIC_KEY, "Half") == 0, isTaken);
    }
}

// Between the halves of a pair others can have the card.
TEST_F(WritingTest, APairIsNotFinishedWithTheKeyOfAnotherOne) {
    // Uses the module below the PKCS #11 library directly, because there the halves of a pair are
    // written in two calls and another program can come between them.
    const LoadedLibrary module(P15_TOKEN_LIBRARY);
    CK_SLOT_ID slot = 0;
    CK_ULONG one = 1;
    EXPECT_EQ(module.Find<decltype(TOK_GetSlotList)>("TOK_GetSlotList")(CK_TRUE, &slot, &one),
              CKR_OK);
    const auto write = [&](Attributes half) {
        auto pointers = Template(half);
        CK_OBJECT_HANDLE object = 0;
        return module.Find<decltype(TOK_WriteObject)>("TOK_WriteObject")(
            slot, &object, pointers.data(), pointers.size());
    };
    // Gives the number of bits but no modulus, so the card has to generate the key.
    EXPECT_EQ(write(NewObject(CKO_PUBLIC_KEY, "Own") +
                    Attributes{{CKA_MODULUS_BITS, 2048UL}, {CKA_PUBLIC_EXPONENT, kExponent}}),
              CKR_OK);
    // The signing key has one place, so the other process can only get that of the unfinished
    // pair.
    ChildProcess other([&](const ChildProcess::Parent&) {
        Begin();
        return Generate("Other") == CKR_OK ? 0 : 1;
    });
    EXPECT_EQ(other.Join(), 0);
    // The place now holds the key of "Other". Finishing "Own" would describe that key under a
    // wrong name.
    EXPECT_EQ(write(NewObject(CKO_PRIVATE_KEY, "Own")), CKR_DEVICE_MEMORY);
}

// A card may say that a list has values, or room for them.
TEST_F(WritingTest, PutsNoValuesIntoLists) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    const auto addFirst = [this](const char* list, const std::string& entry) {
        const Bytes first = ::Der(entry);
        Bytes entries = m_card->File(list);
        entries.insert(entries.begin(), first.begin(), first.end());
        entries.resize(entries.size() - first.size());
        m_card->AddFile(list, entries);
    };
    // The path of a list. The entry below is a data object whose value would be this list, so
    // deleting the object mustn't clear or free it.
    const std::string itself = "30(04(3f0050154414))";
    addFirst(Info::kPublicData, "30(30(0c('Itself') 03(0640)) 30(0c('Test')) a1(" + itself + "))");
    // Claims 1500 free bytes (05dc) in a file that is a list.
    addFirst(Info::kUnusedSpace, "30(30(04(3f0050154413) 02(00) 80(05dc)))");
    // Another name of the file in which the certificate is.
    addFirst(Info::kUnusedSpace, "30(30(04(50154301) 02(00) 80(0100)))");
    Begin();
    // Deletion has to succeed although the bytes it points to aren't really a value.
    EXPECT_EQ(Delete(CKO_DATA, "Itself"), CKR_OK);
    // 200 bytes would fit into either of the wrong records, with their 1500 and 256 bytes. If one
    // of them were used, a list or the certificate would be damaged, which the checks below would
    // show.
    EXPECT_EQ(Create(DataTemplate("New", Bytes(200, 1))), CKR_OK);
    for (const char* const label : {"Public data", "New"})
        EXPECT_NE(m_session->Find(CKO_DATA, label), 0U);
    const CK_OBJECT_HANDLE certificate = m_session->Find(CKO_CERTIFICATE, "Signing certificate");
    EXPECT_EQ(m_session->Read(certificate, CKA_VALUE), P15Certificate());
}

// As other programs write it.
TEST_F(WritingTest, StoresWhateverTheListOfFreeSpaceSays) {
    // Each record comes first in the list, so it is the first one a search for room meets. None of
    // them can be used for every value, and storing has to go on to the next.
    const struct {
        const char* what;
        const char* first;
    } cases[] = {
        {"behind the end", "30(30(04(3f0050154301) 02(2100) 80(0500)))"},
        {"no such file", "30(30(04(3f0050154399) 02(00) 80(0500)))"},
        {"private, but without its PIN", "30(30(04(3f0050154302) 02(1000) 80(0500)))"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        P15Information().PutOn(*m_card);
        Bytes list = m_card->File(Info::kUnusedSpace);
        const Bytes first = ::Der(each.first);
        list.insert(list.begin(), first.begin(), first.end());
        list.resize(list.size() - first.size());
        m_card->AddFile(Info::kUnusedSpace, list);
        Begin();
        for (const bool isPrivate : {false, true})
            EXPECT_EQ(Create(DataTemplate(isPrivate ? "Private" : "Public", {1, 2}, isPrivate)),
                      CKR_OK);
        // The public value has to be readable without a login. It wouldn't be if it had been put
        // into room that only the PIN opens.
        EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
        EXPECT_EQ(m_session->Read(m_session->Find(CKO_DATA, "Public"), CKA_VALUE), (Bytes{1, 2}));
    }
}

TEST_F(WritingTest, LeavesWhatNobodyMayChange) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_card->ForbidChanges(Info::kCertificates);
    Begin();
    const CK_OBJECT_HANDLE object = m_session->Find(CKO_CERTIFICATE, "Signing certificate");
    // The three calls are refused with different codes, as each PKCS #11 function has its own way
    // to say it. None may leave a trace in the lists.
    const auto before = Lists();
    EXPECT_EQ(Change(object, {{CKA_LABEL, "new"}}), CKR_TOKEN_WRITE_PROTECTED);
    EXPECT_EQ(m_library->C_DestroyObject(*m_session, object), CKR_ACTION_PROHIBITED);
    EXPECT_EQ(Create(CertificateTemplate("New")), CKR_TEMPLATE_INCONSISTENT);
    EXPECT_EQ(Lists(), before);
}

// At the end of a desktop session the system takes away what its user's programs share.
TEST_F(WritingTest, AsksForTheLoginThatIsNoLongerKnown) {
    const std::pair<const char*, std::function<CK_RV()>> cases[] = {
        {"private data", [this] { return Create(DataTemplate("private", {1}, true)); }},
        {"public data", [this] { return Create(DataTemplate("public", {1})); }},
        {"key pair", [this] { return Generate("key"); }},
    };
    // Removes the shared memory in which the programs keep the login. The session of this program
    // stays open and doesn't know of it.
    const auto endDesktopSession = [] {
        for (const std::string& file : SharedMemoryFiles())
            unlink(file.c_str());
    };
    for (const auto& [name, write] : cases) {
        SCOPED_TRACE(name);
        endDesktopSession();
        // Public data is refused too, since writing to the card needs the PIN. The same call has
        // to work once the program has logged in again.
        EXPECT_EQ(write(), CKR_USER_NOT_LOGGED_IN);
        m_session->LogIn(kPin);
        EXPECT_EQ(write(), CKR_OK);
    }
    endDesktopSession();
    // Private objects have to be hidden again, not shown from what the program remembers.
    EXPECT_EQ(m_session->Find(CKO_DATA, "private"), 0U);
    m_session->LogIn(kPin);
    EXPECT_NE(m_session->Find(CKO_DATA, "private"), 0U);
}

TEST_F(WritingTest, EmptiesTheCard) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    // InitToken gives the user this PIN, with which ChangePin below can set a new one. The setting
    // is changed while the library is stopped, so the next start finds it.
    m_installation.Configure("DefaultUserPin: 4321\n");
    Begin();
    EXPECT_EQ(Create(DataTemplate("New", Bytes(300, 1))), CKR_OK);
    // Also of what it has lost.
    const std::size_t size = m_card->File(Info::kUnusedSpace).size();
    // A record that names no usable room, filled up to the old length of the list. The free space
    // is thereby lost, and emptying the card has to find it again.
    Bytes nothing = ::Der("30(30(04(3f00)))");
    nothing.resize(size);
    m_card->AddFile(Info::kUnusedSpace, nothing);
    // Fills the private values, so that zeros afterwards prove that the whole file was cleared.
    m_card->AddFile(Info::kPrivateValues, Bytes(m_card->File(Info::kPrivateValues).size(), 'p'));
    EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
    EXPECT_EQ(InitToken("Empty"), CKR_OK);
    CheckIsEmpty();
    m_session.emplace(m_library);
    EXPECT_EQ(ChangePin("4321", kPin), CKR_OK);
    m_session->LogIn(kPin);
    // Two pairs fit only if both places for keys are free, including that of the old signing key.
    for (const char* const key : {"First key", "Second key"})
        EXPECT_EQ(Generate(key), CKR_OK);
}

// It may have its value where nobody knows.
TEST_F(WritingTest, LeavesEntriesOfOtherKindsWhenItEmptiesTheCard) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_installation.Configure("DefaultUserPin: 4321\n");
    const Bytes unknown = ::Der("a1(0c('Another kind'))");
    Bytes entries = m_card->File(Info::kPublicData);
    entries.insert(entries.begin(), unknown.begin(), unknown.end());
    entries.resize(entries.size() - unknown.size());
    m_card->AddFile(Info::kPublicData, entries);
    // These bytes belong to no known object and aren't listed as free. They could be the value of
    // the unknown entry.
    constexpr std::size_t kTaken = 100;
    Bytes values = m_card->File(Info::kPublicValues);
    std::fill(values.end() - kTaken, values.end(), 'v');
    m_card->AddFile(Info::kPublicValues, values);
    // The certificate and the 6 bytes of "Public data" come first. The record written below says
    // that everything is free from there up to the 100 bytes at the end.
    const std::size_t used = P15Certificate().size() + 6;
    Bytes list = ::Der("30(30(04(3f0050154301) 02(" + ToHex(BigEndian(used, 2)) + ") 80(" +
                       ToHex(BigEndian(values.size() - kTaken - used, 2)) + ")))");
    list.resize(m_card->File(Info::kUnusedSpace).size());
    m_card->AddFile(Info::kUnusedSpace, list);
    Begin();
    EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
    EXPECT_EQ(InitToken("Empty"), CKR_OK);
    // Only the unknown entry may remain, at the beginning of an otherwise empty list.
    entries.assign(entries.size(), 0);
    std::copy(unknown.begin(), unknown.end(), entries.begin());
    EXPECT_EQ(m_card->File(Info::kPublicData), entries);
    // Everything else is cleared, while the 100 bytes stay as they are and aren't counted as free.
    std::fill(values.begin(), values.end() - kTaken, 0);
    EXPECT_EQ(m_card->File(Info::kPublicValues), values);
    EXPECT_EQ(FreeSpace(), values.size() - kTaken);
}

// Commands reach only its beginning.
TEST_F(WritingTest, CountsTheRoomInALargeFileThatValuesCanUse) {
    constexpr std::size_t kSize = 60000;
    // An offset in these commands has 15 bits, so 32768 bytes can be reached.
    constexpr std::size_t kReach = 0x8000;
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    Bytes values = m_card->File(Info::kPublicValues);
    values.resize(kSize);
    m_card->AddFile(Info::kPublicValues, values);
    const std::size_t used = P15Certificate().size() + 6;
    // The length gets three bytes because a DER integer has a sign. 60000 less the used bytes
    // would have its highest bit set in two bytes and so be negative; a leading zero avoids that.
    Bytes list = ::Der("30(30(04(3f0050154301) 02(" + ToHex(BigEndian(used, 2)) + ") 80(" +
                       ToHex(BigEndian(kSize - used, 3)) + ")))");
    list.resize(m_card->File(Info::kUnusedSpace).size());
    m_card->AddFile(Info::kUnusedSpace, list);
    Begin();
    // With 1000 bytes used, 31768 would be free and not the 59000 that the list claims. The next
    // value takes exactly this much, and then not even one byte more fits.
    EXPECT_EQ(FreeSpace(), kReach - used);
    EXPECT_EQ(Create(DataTemplate("All of it", Bytes(kReach - used, 'a'))), CKR_OK);
    EXPECT_EQ(FreeSpace(), 0U);
    EXPECT_EQ(Create(DataTemplate("More", {1})), CKR_DEVICE_MEMORY);
}

TEST_F(WritingTest, ListsThatAreOnlyNamedAreEmpty) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_installation.Configure("DefaultUserPin: 4321\n");
    std::string missing;
    // One name for each of four kinds of lists, all of the same file, which isn't on the card.
    for (const char* const kind : {"a0", "a1", "a4", "a7"})
        missing += kind + std::string("(30(04(3f0050154499)))");
    const Bytes names = ::Der(missing);
    Bytes directory = m_card->File(Info::kObjectDirectory);
    // The directory grows here instead of losing its end, so the real lists are still named,
    // behind the missing ones. New entries have to go into those.
    directory.insert(directory.begin(), names.begin(), names.end());
    m_card->AddFile(Info::kObjectDirectory, directory);
    Begin();
    EXPECT_EQ(Create(CertificateTemplate("New")), CKR_OK);
    EXPECT_EQ(Generate("New"), CKR_OK);
    EXPECT_EQ(Delete(CKO_CERTIFICATE, "New"), CKR_OK);
    EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
    EXPECT_EQ(InitToken("Empty"), CKR_OK);
    CheckIsEmpty();
}

TEST_F(WritingTest, ShortListOfFreeSpaceLosesNone) {
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    Bytes list = m_card->File(Info::kUnusedSpace);
    // Leaves room for only a few records, fewer than the holes made below would need.
    list.resize(128);
    m_card->AddFile(Info::kUnusedSpace, list);
    Begin();
    const CK_ULONG free = FreeSpace();
    std::vector<std::string> labels;
    for (int i = 0; i < 10; ++i) {
        labels.push_back("Data " + std::to_string(i));
        // Each value has another length, from 100 to 109 bytes, so the holes differ too.
        EXPECT_EQ(Create(DataTemplate(labels.back().c_str(), Bytes(100 + i, 1))), CKR_OK);
    }
    // Deletes every second object first, which leaves five holes between values still in use, and
    // then the others, whose bytes join the holes. Space that found no place in the short list
    // meanwhile has to come back.
    for (const int first : {0, 1}) {
        for (std::size_t i = first; i < labels.size(); i += 2) {
            EXPECT_EQ(Delete(CKO_DATA, labels[i].c_str()), CKR_OK);
            EXPECT_EQ(m_session->Find(CKO_DATA, labels[i]), 0U);
        }
    }
    // One value as long as all the free space fits only if the pieces have been joined again and
    // none was lost.
    EXPECT_EQ(Create(DataTemplate("All of it", Bytes(free, 1))), CKR_OK);
    EXPECT_EQ(m_session->Read(m_session->Find(CKO_DATA, "Public data"), CKA_VALUE).size(), 6U);
}

// ---- The card stops answering ----

using Contents = std::multimap<std::string, Bytes>; // by class and label

// The card is as it was when the test began, and stops answering after so many commands.
class BrokenWriteTest : public WritingTest {
protected:
    // The files that BeginAnew writes back. A file that a test changes and that isn't here would
    // carry its state from one cut into the next.
    static constexpr const char* kLists[] = {
        Info::kUnusedSpace, Info::kPrivateKeys,   Info::kPublicKeys,   Info::kCertificates,
        Info::kPublicData,  Info::kPrivateData,   Info::kPublicValues, Info::kPrivateValues,
        Info::kCardInfo,    Info::kAuthentication};

    // The victim has a neighbour stored after it, so damage beyond its own bytes is noticed. The
    // card gets the stop last, after its initial state is kept.
    void SetUp() override {
        for (const char* const label : {"Victim", "Last"}) {
            EXPECT_EQ(Create(CertificateTemplate(label)), CKR_OK);
            EXPECT_EQ(Create(DataTemplate(label, ValueOf(label))), CKR_OK);
        }
        KeepCard();
        m_card->AddHandshake(m_stop);
    }
    // Has to be called again when a test changes the state from which its cuts begin.
    void KeepCard() {
        for (const char* const list : kLists)
            m_files[list] = m_card->File(list);
        m_objects = Objects();
    }
    static Bytes ValueOf(const char* label) {
        return Bytes(300, static_cast<std::uint8_t>(*label));
    }

    // Writes the kept files, the PIN and both keys directly onto the card, then puts it in again
    // so that the library reads it afresh. An earlier cut may have changed any of these.
    void BeginAnew() {
        for (const auto& [path, content] : m_files)
            m_card->AddFile(path, content);
        // Gives the card another marker each time. With the same one, the library could take lists
        // it remembers from the last cut for current ones.
        m_card->AddFile("0002", Bytes(32, ++m_marker));
        m_card->SetPin(KestrelCard::kPin, "1234\xff\xff\xff\xff", "12345678");
        m_card->AddKey(KestrelCard::kRsaKey, TestRsaKey(), KestrelCard::kPin);
        m_card->AddKeyContainer(KestrelCard::kEmptyKey, TestRsaKey(), KestrelCard::kPin);
        PutBack();
    }
    // Waits until the library has noticed the missing card before it returns. A quick exchange
    // could go unseen, and the library would go on with its old knowledge.
    void PutBack() {
        Pull();
        EXPECT_TRUE(Becomes([this] { return !HasCard(); }));
        Insert();
        EXPECT_TRUE(Becomes([this] { return HasCard(); }));
        m_session.emplace(m_library, m_library.Slots().front());
        // Tests in which the PIN may be the old or the new one turn this off and log in
        // themselves.
        if (m_logsIn)
            m_session->LogIn(kPin);
    }
    bool HasCard() const {
        CK_SLOT_INFO info{};
        EXPECT_EQ(m_library->C_GetSlotInfo(m_library.Slots().front(), &info), CKR_OK);
        return (info.flags & CKF_TOKEN_PRESENT) != 0;
    }

    // Describes all visible objects by the digit of their class and their label: "0Victim" is a
    // data object, "3Signing key" a private key. Keys are compared by their modulus. Two objects
    // with the same name both stay, as this is a multimap.
    Contents Objects() const {
        Contents contents;
        for (CK_OBJECT_CLASS objectClass :
             {CKO_DATA, CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
            CK_ATTRIBUTE wanted = {CKA_CLASS, &objectClass, sizeof objectClass};
            CK_OBJECT_HANDLE found[40];
            CK_ULONG count = 0;
            EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, &wanted, 1), CKR_OK);
            EXPECT_EQ(m_library->C_FindObjects(*m_session, found, std::size(found), &count),
                      CKR_OK);
            EXPECT_EQ(m_library->C_FindObjectsFinal(*m_session), CKR_OK);
            // PKCS #11 numbers data 0, certificates 1, public keys 2 and private keys 3.
            const bool isKey = objectClass > CKO_CERTIFICATE;
            for (CK_ULONG i = 0; i < count; ++i)
                contents.emplace(std::to_string(objectClass) + TextOf(found[i]),
                                 Read(found[i], isKey ? CKA_MODULUS : CKA_VALUE));
        }
        return contents;
    }
    std::string TextOf(CK_OBJECT_HANDLE object) const {
        const Bytes label = Read(object, CKA_LABEL);
        return {label.begin(), label.end()};
    }
    // Empty when it can't be read.
    Bytes Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type) const {
        // Large enough for the values here, the longest of which has 7000 bytes. After a cut an
        // object may be unreadable; that gives an empty value, which the comparison then reports,
        // and doesn't end the test here.
        Bytes value(8000);
        CK_ATTRIBUTE attribute = {type, value.data(), value.size()};
        const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &attribute, 1);
        value.resize(rv == CKR_OK ? attribute.ulValueLen : 0);
        return value;
    }

    // Removes what occurs in the second argument with the same name and value. An empty value
    // there matches any: {"2New", {}} removes the public key "New" whatever its modulus, which
    // nobody can know before it is generated. An object with the right name but a damaged value
    // stays in the result.
    static Contents Without(Contents all, const Contents& some) {
        for (auto each = all.begin(); each != all.end();) {
            const auto [begin, end] = some.equal_range(each->first);
            const bool isOne = std::any_of(begin, end, [&](const auto& other) {
                return other.second.empty() || other.second == each->second;
            });
            each = isOne ? all.erase(each) : std::next(each);
        }
        return all;
    }

    // A multiset, so an object listed twice doesn't pass for one.
    static std::multiset<std::string> NamesOf(const Contents& contents) {
        std::multiset<std::string> names;
        for (const auto& each : contents)
            names.insert(each.first);
        return names;
    }

    // Whatever is free, or taken for free, has something else afterwards.
    void FillUp(Contents& expected) {
        const struct {
            const char* label;
            std::size_t size;
            bool isPrivate;
        } fillers[] = {{"Small", 250, false}, {"Large", 3000, false}, {"Private", 7000, true}};
        for (const auto& each : fillers) {
            const Bytes value(each.size, 'f');
            EXPECT_EQ(Create(DataTemplate(each.label, value, each.isPrivate)), CKR_OK);
            expected.emplace("0" + std::string(each.label), value);
        }
    }

    // Looks for the last 50 bytes, so a value counts as still there even if its beginning has been
    // overwritten. The value needs at least 50 bytes.
    bool IsOnCard(const Bytes& value) const {
        const Bytes end(value.end() - 50, value.end());
        return Contains(m_card->File(Info::kPublicValues), end) ||
               Contains(m_card->File(Info::kPrivateValues), end);
    }
    static bool Contains(const Bytes& file, const Bytes& part) {
        return std::search(file.begin(), file.end(), part.begin(), part.end()) != file.end();
    }

    // What the other objects don't have can be used again.
    void CheckRoom(const Contents& others) {
        // Starts with the full size of both files and subtracts the values of the objects that
        // stay; keys take nothing from them. After the rest is deleted, exactly this much has to
        // be free. With no others, that is everything.
        CK_ULONG room = m_card->File(Info::kPublicValues).size() +
                        m_card->File(Info::kPrivateValues).size() + m_otherRoom;
        for (const auto& [name, value] : others)
            room -= IsKey(name) ? 0 : value.size();
        const Contents all = Objects();
        for (const auto& [name, value] : Without(all, others))
            EXPECT_EQ(Delete(ClassOf(name), name.c_str() + 1), CKR_OK);
        CK_TOKEN_INFO info{};
        EXPECT_EQ(m_library->C_GetTokenInfo(m_library.Slots().front(), &info), CKR_OK);
        EXPECT_EQ(info.ulFreePublicMemory + info.ulFreePrivateMemory, room);
    }
    // Deletes whatever keys are left, also single halves, and then needs both places. It removes
    // the signing key too, so it comes last in a cut.
    void CheckKeyPlaces() {
        for (const auto& [name, value] : Objects())
            EXPECT_TRUE(!IsKey(name) || Delete(ClassOf(name), name.c_str() + 1) == CKR_OK);
        for (const char* const key : {"First key", "Second key"})
            EXPECT_EQ(Generate(key), CKR_OK);
    }
    static CK_OBJECT_CLASS ClassOf(const std::string& name) {
        return static_cast<CK_OBJECT_CLASS>(name[0] - '0');
    }
    static bool IsKey(const std::string& name) { return ClassOf(name) > CKO_CERTIFICATE; }

    // Shared with the card, which asks it about each command while the test sets its budget.
    const std::shared_ptr<Stop> m_stop = std::make_shared<Stop>();
    std::map<std::string, Bytes> m_files;
    Contents m_objects;
    std::uint8_t m_marker = 0; // of the card's last change
    bool m_logsIn = true;
    // Free bytes that the card lists outside the two files for values.
    CK_ULONG m_otherRoom = 0;
};

TEST_F(BrokenWriteTest, ChangedPinIsTheOldOrTheNewOne) {
    P15Information information;
    information.hasChangedPin = false;
    const auto unchanged = IssuedCard(information);
    // Takes this file from a card whose PIN hasn't been changed yet, so each cut begins with a
    // first change.
    m_files[Info::kAuthentication] = unchanged->File(Info::kAuthentication);
    m_logsIn = false;
    bool isWhole = false;
    // Cuts the write after 0 changes, then after more and more, until it gets through without a
    // refusal. The other tests of this kind go the same way.
    for (int changes = 0; !isWhole && !HasFailure(); changes += test::kCutStep) {
        SCOPED_TRACE(changes);
        BeginAnew();
        m_stop->After(changes);
        const CK_RV rv = ChangePin(kPin, "5678");
        isWhole = !m_stop->HasRefused();
        // Only a cut may make the call fail. A cut call may still report success, if what it
        // missed wasn't essential.
        EXPECT_TRUE(rv == CKR_OK || !isWhole) << rv;
        // The card has to answer again before it is put back, as the reset alone doesn't end the
        // refusal.
        m_stop->After(INT_MAX);
        PutBack();
        // The new PIN is already valid after the first change, whatever the cut prevented later.
        // Only with no change at all is it the old one.
        const char* const pin = changes == 0 ? kPin : "5678";
        EXPECT_EQ(ChangePin(pin, "2468"), CKR_OK); // without it nobody can log in
        m_session->LogIn("2468");
        EXPECT_EQ(Objects(), m_objects);
    }
}

// Who is given the card may go on with it, or begin again.
TEST_F(BrokenWriteTest, HalfAnEmptyCardIsAWholeOne) {
    for (const char* const label : {"Victim", "Last"})
        EXPECT_EQ(Delete(CKO_CERTIFICATE, label), CKR_OK);
    KeepCard();
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_installation.Configure("DefaultUserPin: 4321\n");
    std::string algorithms;
    // Each of these has 5 bytes, so 250 bytes stand behind the name. A name longer than 'Test
    // card' has to move them all.
    for (int i = 0; i < 50; ++i)
        algorithms += "30(02(01))";
    Bytes info =
        ::Der("30(02(00) 04(0102030405060708) 0c('Test maker') 80('Test card') 03(0560) 30(" +
              algorithms + ") 13('en'))");
    info.resize(512);
    m_files[Info::kCardInfo] = info;
    m_logsIn = false;
    m_library.Start();
    bool isWhole = false;
    for (int changes = 0; !isWhole && !HasFailure(); changes += test::kCutStep) {
        SCOPED_TRACE(changes);
        BeginAnew();
        EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
        m_stop->After(changes);
        const CK_RV rv = InitToken("Much longer than before");
        isWhole = !m_stop->HasRefused();
        EXPECT_TRUE(rv == CKR_OK || !isWhole) << rv;
        m_stop->After(INT_MAX);
        PutBack();
        // For even cuts the card is emptied once more, as if somebody began again. For odd ones
        // the test goes on with the card just as the cut left it.
        if (changes % 2 == 0) {
            EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
            EXPECT_EQ(InitToken("New"), CKR_OK);
            CheckIsEmpty();
            m_session.emplace(m_library, m_library.Slots().front());
        }
        // Fails if the user's PIN is still the old one, which is kPin itself. So kPin is valid
        // afterwards in both cases.
        const bool isNew = ChangePin("4321", kPin) == CKR_OK;
        // The old PIN may remain only when the cut came before the fifth change.
        EXPECT_TRUE(isNew || changes < 5);
        m_session->LogIn(kPin);
        // Old objects may still be there, but only whole ones: a damaged or unknown object would
        // remain in the difference.
        EXPECT_EQ(Without(Objects(), m_objects), Contents());
        CheckRoom({});
        // With single steps these are the cuts 1, 9, 17 and so on. All are odd, so the card wasn't
        // emptied a second time.
        if (changes % 8 == 1)
            CheckKeyPlaces();
    }
}

// The card's list may have no room for it, or have lost it before.
TEST_F(BrokenWriteTest, HalfAValueHidesNoFreeSpace) {
    // "Rest" takes all that remains. Deleting it and "Small" leaves two separate pieces: a hole of
    // 50 bytes before "Between" and the end of the file.
    for (const char* const label : {"Small", "Between"})
        EXPECT_EQ(Create(DataTemplate(label, Bytes(50, 'd'))), CKR_OK);
    EXPECT_EQ(Create(DataTemplate("Rest", Bytes(FreeSpace(), 'r'))), CKR_OK);
    for (const char* const label : {"Small", "Rest"})
        EXPECT_EQ(Delete(CKO_DATA, label), CKR_OK);
    KeepCard();
    const std::size_t size = m_card->File(Info::kPublicValues).size();
    // Without its zeros the list is exactly as long as its records, so it has no room for one
    // more.
    Bytes full = m_card->File(Info::kUnusedSpace);
    while (full.back() == 0)
        full.pop_back();
    Bytes nothing = ::Der("30(30(04(3f00)))");
    nothing.resize(full.size());
    // Once the list is full, once it knows of no free space although there is some.
    for (const Bytes& list : {full, nothing}) {
        m_files[Info::kUnusedSpace] = list;
        bool isWhole = false;
        for (int changes = 0; !isWhole && !HasFailure(); changes += test::kCutStep) {
            SCOPED_TRACE((list == full ? "full " : "nothing ") + std::to_string(changes));
            BeginAnew();
            m_stop->After(changes);
            // Takes 40 of the 50 bytes in the hole, or another place. The result isn't checked,
            // since both are right when the write is cut.
            Create(DataTemplate("New", Bytes(40, 'n')));
            isWhole = !m_stop->HasRefused();
            m_stop->After(INT_MAX);
            PutBack();
            for (const auto& [name, value] : Objects())
                EXPECT_TRUE(IsKey(name) || Delete(ClassOf(name), name.c_str() + 1) == CKR_OK);
            // Needs the whole file in one piece. A single byte lost by the cut write would make it
            // fail.
            EXPECT_EQ(Create(DataTemplate("All of it", Bytes(size, 'a'))), CKR_OK);
        }
    }
}

TEST_F(BrokenWriteTest, HalfAPairKeepsNoPlace) {
    bool isWhole = false;
    for (int changes = 0; !isWhole && !HasFailure(); changes += test::kCutStep) {
        SCOPED_TRACE(changes);
        BeginAnew();
        m_stop->After(changes);
        Generate("First");
        isWhole = !m_stop->HasRefused();
        m_stop->After(INT_MAX);
        PutBack();
        // The pair counts as made once its private key is listed. Otherwise what is left of it has
        // to give its place to "Second".
        const bool isThere = m_session->Find(CKO_PRIVATE_KEY, "First") != 0;
        EXPECT_EQ(Generate("Second"), isThere ? CKR_DEVICE_MEMORY : CKR_OK);
        const char* const label = isThere ? "First" : "Second";
        const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, label);
        EXPECT_FALSE(m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, key, {1}).empty());
        // Both halves have to describe the same key, or the public one would belong to an attempt
        // that was cut.
        EXPECT_EQ(m_session->Read(key, CKA_MODULUS),
                  m_session->Read(m_session->Find(CKO_PUBLIC_KEY, label), CKA_MODULUS));
        EXPECT_EQ(m_session->Find(CKO_PUBLIC_KEY, isThere ? "Second" : "First"), 0U);
    }
}

// What can't be read may be the old user's.
TEST_F(BrokenWriteTest, ACardThatCantBeReadIsNotEmpty) {
    // Refuses a single read at the beginning of a file, the one after so many others, and lets all
    // later ones pass. So it acts like a passing fault and not like a card that is gone.
    struct Refusal : Handshake {
        int left = INT_MAX;
        void Reset() override {}
        std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
            const bool isBeginning = command.ins == 0xb0 && command.p1 == 0 && command.p2 == 0;
            // Counted only for such reads. With left = 2, two pass, the third is refused as left
            // is 0, and then the counter is negative.
            return isBeginning && left-- == 0 ? std::optional(FileCard::Answer{0x6f00})
                                              : std::nullopt;
        }
    };
    const auto refusal = std::make_shared<Refusal>();
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    m_installation.Configure("DefaultUserPin: 4321\n");
    m_card->AddHandshake(refusal);
    m_library.Start();
    int failures = 0;
    bool isWhole = false;
    for (int files = 0; !isWhole && !HasFailure(); files += test::kCutStep) {
        SCOPED_TRACE(files);
        refusal->left = INT_MAX;
        BeginAnew();
        EXPECT_EQ(m_library->C_CloseAllSessions(m_library.Slots().front()), CKR_OK);
        refusal->left = files;
        const CK_RV rv = InitToken("Empty");
        // Not negative means that the refusal was never reached, so the files have all been tried.
        isWhole = refusal->left >= 0;
        failures += rv != CKR_OK ? 1 : 0;
        refusal->left = INT_MAX;
        // A success has to be a real one, also when a read was refused on the way: nothing old may
        // be left on the card.
        if (rv == CKR_OK)
            CheckIsEmpty();
    }
    // If no attempt had failed, the refusals would have missed the reads that matter and the test
    // would prove nothing.
    EXPECT_GT(failures, 0);
}

struct Step {
    // GoogleTest calls this to print the parameter. Otherwise it would print the bytes of the
    // structure.
    friend void PrintTo(const Step& step, std::ostream* out) { *out << step.name; }

    const char* name;
    std::function<CK_RV(const WritingTest&)> run;
    Contents before; // the objects that it changes. Without a value any will do
    Contents after;
    // What may be left when a step consists of two writes and only the first one succeeded. It
    // copies the member before, so it has to be declared after it.
    Contents between = before;
};

class BrokenStepTest : public BrokenWriteTest, public testing::WithParamInterface<Step> {
protected:
    void TryEachCut();
};

// Cuts the step after each possible number of changes. Each time the objects have to be in one of
// the permitted states, the others untouched, old values cleared, and all the room usable again.
void BrokenStepTest::TryEachCut() {
    const auto& [name, run, before, after, between] = GetParam();
    Contents touched = before;
    touched.insert(after.begin(), after.end());
    // Everything the step has no business with, whether it is cut or not.
    const Contents others = Without(m_objects, touched);
    bool isWhole = false;
    for (int changes = 0; !isWhole && !HasFailure(); changes += test::kCutStep) {
        SCOPED_TRACE(changes);
        BeginAnew();
        m_stop->After(changes);
        const CK_RV rv = run(*this);
        isWhole = !m_stop->HasRefused();
        EXPECT_TRUE(rv == CKR_OK || !isWhole) << rv;
        m_stop->After(INT_MAX);
        PutBack();

        const Contents left = Objects();
        // Also finds half-written values: an object that has a permitted name but neither its old
        // nor its new value stays in the difference.
        EXPECT_EQ(Without(left, touched), others);
        const auto names = NamesOf(Without(left, others));
        // A complete step has to end in its last state. A cut one may also show the first or the
        // one between, but no mixture such as both the old and the new object.
        EXPECT_TRUE(names == NamesOf(after) ||
                    (!isWhole && (names == NamesOf(before) || names == NamesOf(between))))
            << testing::PrintToString(names);

        Contents expected = left;
        // Overwrites what is taken for free before the objects are read again, so an object whose
        // bytes are also listed as free is damaged now and not later in use.
        FillUp(expected);
        EXPECT_EQ(Objects(), expected);
        for (const auto& [key, value] : before) {
            // A value that no object has any more mustn't remain readable on the card. Keys are
            // left out, as their numbers aren't compared with the files for values.
            const bool isThere =
                std::any_of(left.begin(), left.end(),
                            [&, &value = value](const auto& each) { return each.second == value; });
            EXPECT_TRUE(isThere || IsKey(key) || !IsOnCard(value)) << key;
        }
        // From here on the checks delete objects, so they have to follow the comparisons.
        CheckRoom(others);
        if (std::any_of(touched.begin(), touched.end(),
                        [](const auto& each) { return IsKey(each.first); }))
            CheckKeyPlaces();
    }
}

TEST_P(BrokenStepTest, LosesNothing) {
    TryEachCut();
}

// That of free space, so that it takes several commands.
using LongListTest = BrokenStepTest;

TEST_P(LongListTest, LosesNothing) {
    constexpr const char* kOtherValues = "50154303";
    constexpr int kPieces = 20;
    m_card->AddFile(kOtherValues, Bytes(1000));
    // Changes the kept content, not the card. BeginAnew writes it there before each cut.
    Bytes& list = m_files[Info::kUnusedSpace];
    const std::size_t size = list.size();
    // Removes the padding, so that more records can follow directly. It relies on the last record
    // not ending with a zero.
    while (list.back() == 0)
        list.pop_back();
    for (int i = 0; i < kPieces; ++i) {
        // Single free bytes at the offsets 1, 6, 11 up to 96. They don't touch, so they can't be
        // joined into fewer records, and the offsets stay below 128 and fit into one byte.
        const Bytes record = ::Der("30(30(04(3f00" + std::string(kOtherValues) + ") 02(" +
                                   ToHex({static_cast<std::uint8_t>(5 * i + 1)}) + ") 80(01)))");
        list.insert(list.end(), record.begin(), record.end());
    }
    list.resize(size);
    // One byte for each record, which the card reports as free in addition to the two usual files.
    m_otherRoom = kPieces;
    TryEachCut();
}

// The value of "Victim" has 300 bytes, so this one doesn't fit into its old place, while the 60
// bytes below do.
const Bytes kLonger(700, 'n');
const Bytes kShorter(60, 's');
// Has to stand before the steps that copy it, since such constants are initialised in the order of
// the file.
const Bytes kModulus = Parameter(TestRsaKey(), OSSL_PKEY_PARAM_RSA_N);

// Defined by itself because both suites at the end use it.
const Step kNoData = {"NoData",
                      [](const WritingTest& test) { return test.Delete(CKO_DATA, "Victim"); },
                      {{"0Victim", Bytes(300, 'V')}},
                      {}};

// Each step names the objects it changes, as they are before and after, by the digit of the class
// and the label. An empty value stands for a key whose modulus doesn't matter. The two steps that
// make pairs also permit the public key alone.
const Step kSteps[] = {
    {"NewCertificate",
     [](const WritingTest& test) { return test.Create(CertificateTemplate("New")); },
     {},
     {{"1New", Der("New")}}},
    {"NewPrivateData",
     [](const WritingTest& test) { return test.Create(DataTemplate("New", kLonger, true)); },
     {},
     {{"0New", kLonger}}},
    {"LongerValue",
     [](const WritingTest& test) {
         return test.Change(test.m_session->Find(CKO_DATA, "Victim"), {{CKA_VALUE, kLonger}});
     },
     {{"0Victim", Bytes(300, 'V')}},
     {{"0Victim", kLonger}}},
    {"ShorterValue",
     [](const WritingTest& test) {
         // Changes the label and the value in one call, so a cut may leave both old or both new,
         // but not one of each.
         return test.Change(test.m_session->Find(CKO_DATA, "Victim"),
                            {{CKA_LABEL, "v"}, {CKA_VALUE, kShorter}});
     },
     {{"0Victim", Bytes(300, 'V')}},
     {{"0v", kShorter}}},
    {"LongerLabel",
     [](const WritingTest& test) {
         // Only the entry changes. The certificate is the same before and after, so it has to stay
         // readable at each cut.
         return test.Change(test.m_session->Find(CKO_CERTIFICATE, "Victim"),
                            {{CKA_LABEL, "Longer label"}});
     },
     {{"1Victim", Der("Victim")}},
     {{"1Longer label", Der("Victim")}}},
    {"LongerLabelOfKey",
     [](const WritingTest& test) {
         return test.Change(test.m_session->Find(CKO_PRIVATE_KEY, "Signing key"),
                            {{CKA_LABEL, "Longer label"}});
     },
     {{"3Signing key", kModulus}},
     {{"3Longer label", kModulus}}},
    {"NewPair",
     [](const WritingTest& test) { return test.Generate("New"); },
     {},
     {{"2New", {}}, {"3New", {}}},
     {{"2New", {}}}},
    {"ImportedKey",
     [](const WritingTest& test) {
         const Key key = LoadKey("other-rsa.pem");
         // The public half goes first, so a cut between the two calls leaves it alone, which is
         // the state between. An error there ends the step.
         const CK_RV rv = test.Create(KeyTemplate(key, CKO_PUBLIC_KEY, "New"));
         return rv == CKR_OK ? test.Create(KeyTemplate(key, CKO_PRIVATE_KEY, "New")) : rv;
     },
     {},
     {{"2New", {}}, {"3New", {}}},
     {{"2New", {}}}},
    {"NoCertificate",
     [](const WritingTest& test) { return test.Delete(CKO_CERTIFICATE, "Victim"); },
     {{"1Victim", Der("Victim")}},
     {}},
    kNoData,
    {"NoPrivateKey",
     [](const WritingTest& test) { return test.Delete(CKO_PRIVATE_KEY, "Signing key"); },
     {{"3Signing key", kModulus}},
     {}},
    {"NoPublicKey",
     [](const WritingTest& test) { return test.Delete(CKO_PUBLIC_KEY, "Signing key"); },
     {{"2Signing key", kModulus}},
     {}},
};

// Names the tests after their steps. GoogleTest wants such names to be unique in a suite and made
// of letters and digits.
const auto kNameOfStep = [](const auto& step) { return step.param.name; };
INSTANTIATE_TEST_SUITE_P(, BrokenStepTest, testing::ValuesIn(kSteps), kNameOfStep);
INSTANTIATE_TEST_SUITE_P(, LongListTest, testing::Values(kNoData), kNameOfStep);

} // namespace
