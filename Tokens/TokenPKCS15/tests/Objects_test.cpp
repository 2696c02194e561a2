// What programs see of the objects on the card, whoever has put them there.
#include "Der.h"
#include "OpenSsl.h"
#include "OthersConnection.h"
#include "P15Program.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <dlfcn.h>
#include <openssl/core_names.h>
#include <openssl/x509.h>
#include <sys/sem.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <functional>
#include <set>
#include <utility>

using namespace test;

// ---- What the libraries ask of the system ----

template <typename Function>
static Function* Next(const char* name) {
    // Finds the definition that comes after this program's own, which is the real one. Callers
    // pass __func__, which fits because the functions below have C names.
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

static int g_transactions = 0;
// Kept for each thread, as another thread's lock doesn't matter to whoever is about to take one.
thread_local static int g_held = 0;                     // transactions and locks
// Runs only on the thread that has set it, so a thread of the library can't set off what a test
// has planned for its own call.
thread_local static std::function<void()> g_beforeLock; // that is taken while nothing is held
static std::function<void()> g_beforeStatus;            // of the card
static std::atomic<bool> g_isTrackerLate = false;       // what has happened is told later

#pragma GCC visibility push(default)
extern "C" {

// The library's calls come here as well, since the symbol is visible and the program is searched
// first. Only transactions that were really begun count.
LONG SCardBeginTransaction(SCARDHANDLE card) {
    const LONG result = Next<decltype(SCardBeginTransaction)>(__func__)(card);
    g_transactions += result == SCARD_S_SUCCESS ? 1 : 0;
    g_held += result == SCARD_S_SUCCESS ? 1 : 0;
    return result;
}

LONG SCardEndTransaction(SCARDHANDLE card, DWORD disposition) {
    const LONG result = Next<decltype(SCardEndTransaction)>(__func__)(card, disposition);
    g_held -= result == SCARD_S_SUCCESS ? 1 : 0;
    return result;
}

LONG SCardStatus(SCARDHANDLE card, char* reader, DWORD* readerLength, DWORD* state, DWORD* protocol,
                 BYTE* atr, DWORD* atrLength) {
    // Not tied to a thread: whichever one asks for the status runs this first.
    if (g_beforeStatus)
        g_beforeStatus();
    return Next<decltype(SCardStatus)>(__func__)(card, reader, readerLength, state, protocol, atr,
                                                 atrLength);
}

LONG SCardGetStatusChange(SCARDCONTEXT context, DWORD timeout, SCARD_READERSTATE* readers,
                          DWORD count) {
    const LONG result =
        Next<decltype(SCardGetStatusChange)>(__func__)(context, timeout, readers, count);
    // The real answer is there already and is only held back, for as long as the flag is set.
    // Calls without a timeout pass, as they only ask for the present state.
    while (timeout != 0 && g_isTrackerLate)
        usleep(1000);
    return result;
}

// Locks are taken by this one, and given back by the next.
int semtimedop(int semaphores, sembuf* operations, std::size_t count, const timespec* time) {
    // Only for the outermost lock. While this thread holds a transaction or a lock, a hook that
    // waits for another program could wait forever, as that program may need the same one.
    if (g_held == 0 && g_beforeLock)
        g_beforeLock();
    const int result = Next<decltype(semtimedop)>(__func__)(semaphores, operations, count, time);
    g_held += result == 0 ? 1 : 0;
    return result;
}

int semop(int semaphores, sembuf* operations, std::size_t count) {
    const int result = Next<decltype(semop)>(__func__)(semaphores, operations, count);
    // Only an operation with a negative number gives a lock back. A call that failed has changed
    // nothing.
    g_held -= result == 0 && operations->sem_op < 0 ? 1 : 0;
    return result;
}
}
#pragma GCC visibility pop

namespace {

using Info = P15Information;
using Labels = std::multiset<std::string>;

// Numbers in attributes have the byte order of the machine, so the memory of the number is what
// C_GetAttributeValue gives.
Bytes Number(CK_ULONG number) {
    Bytes bytes(sizeof number);
    std::memcpy(bytes.data(), &number, sizeof number);
    return bytes;
}

// Takes the subject out as DER, which is the form CKA_SUBJECT has. d2i_X509 moves the pointer it
// gets, hence the copy in next. i2d_X509_NAME allocates the output because der is null, and it is
// freed once it is copied.
Bytes SubjectOf(const Bytes& certificate) {
    const unsigned char* next = certificate.data();
    const std::unique_ptr<X509, void (*)(X509*)> parsed(
        d2i_X509(nullptr, &next, static_cast<long>(certificate.size())), X509_free);
    unsigned char* der = nullptr;
    const int length = i2d_X509_NAME(X509_get_subject_name(parsed.get()), &der);
    const Bytes subject(der, der + length);
    OPENSSL_free(der);
    return subject;
}

class ObjectsTest : public P15ProgramTest {
protected:
    // Starts the library and opens a session on the first slot. Without the login only public
    // objects are to be seen.
    void Begin(bool isLoggedIn = true) {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        if (isLoggedIn)
            m_session->LogIn(kPin);
    }

    // A whole search with at most 30 results. It has to be closed with C_FindObjectsFinal, as a
    // session can have only one search at a time. An empty list of attributes finds everything.
    std::vector<CK_OBJECT_HANDLE> Find(std::vector<CK_ATTRIBUTE> wanted) const {
        std::vector<CK_OBJECT_HANDLE> found(30);
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, wanted.data(), wanted.size()), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjects(*m_session, found.data(), found.size(), &count), CKR_OK);
        EXPECT_EQ(m_library->C_FindObjectsFinal(*m_session), CKR_OK);
        found.resize(count);
        return found;
    }
    // Without those that turn out to be gone.
    Labels Find(CK_OBJECT_CLASS objectClass) const {
        Labels labels;
        for (const CK_OBJECT_HANDLE object :
             Find({{CKA_CLASS, &objectClass, sizeof objectClass}})) {
            char text[300];
            CK_ATTRIBUTE label = {CKA_LABEL, text, sizeof text};
            const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &label, 1);
            // An object that was deleted since the search is left out. With any other error it is
            // counted with an empty label, so that the comparison in the test fails visibly.
            if (rv != CKR_OBJECT_HANDLE_INVALID)
                labels.emplace(text, rv == CKR_OK ? label.ulValueLen : 0);
        }
        return labels;
    }

    // Replaces the start of a file on the card. What follows is padding.
    void Write(const char* path, const std::string& elements, std::uint8_t padding = 0) const {
        // The file keeps its size, as on a card where only the content changes. What the elements
        // don't fill gets the padding byte.
        Bytes content = Der(elements);
        content.resize(m_card->File(path).size(), padding);
        m_card->AddFile(path, content);
    }

    // Optional because a session needs a library that is already started, which Begin does.
    std::optional<Session> m_session;
};

// Lets the card read no file any further than the lists go, or none at all.
struct Fault : Handshake {
    // Ends the fault without taking the handshake away, and can be set back to false to let it
    // return.
    bool isOver = false;
    bool isForLists = false;

    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::uint8_t kReadFile = 0xb0;
        // The two parameters are the place to read from. Lists are read from the start of their
        // files, so by default they pass and values further in are refused.
        const bool isForValue = command.p1 != 0 || command.p2 != 0;
        const bool isRefused = command.ins == kReadFile && (isForLists || isForValue);
        // An empty result leaves the command to the card itself.
        return isRefused && !isOver ? std::optional(FileCard::Answer{0x6f00}) : std::nullopt;
    }
};

// Lets the card refuse the first question for a public key.
class Refusal : public Handshake {
public:
    void Reset() override {}
    std::optional<FileCard::Answer> Execute(const FileCard::Command& command) override {
        constexpr std::uint8_t kGetData = 0xcb;
        // The order counts: exchange runs only for the right kind of command, so others before it
        // don't use up the one refusal. The second question goes through to the card.
        const bool isRefused = command.ins == kGetData && !std::exchange(m_isOver, true);
        return isRefused ? std::optional(FileCard::Answer{0x6982}) : std::nullopt;
    }

private:
    bool m_isOver = false;
};

// Builds one entry of a data list in the notation that Der reads. Unless another value is given,
// it points to the file 4301 below 3f00 and 5015.
std::string Data(const std::string& label, const std::string& value = "30(04(3f0050154301))") {
    return "30(30(0c('" + label + "') 03(0640)) 30(0c('Test')) a1(" + value + "))";
}
// The identifier 45 is the one that the signing key has, too. The value is either a path or the
// certificate itself.
std::string Certificate(const std::string& label, const std::string& value) {
    return "30(30(0c('" + label + "') 03(0640)) 30(04(45)) a1(30(" + value + ")))";
}

// ---- Attributes ----

TEST_F(ObjectsTest, KeysAndCertificatesHaveTheirAttributes) {
    Begin();
    const Bytes certificate = P15Certificate();
    const Bytes subject = SubjectOf(certificate);

    // The module tells these only to who asks for them.
    CK_OBJECT_CLASS keys = CKO_PRIVATE_KEY;
    // As long as a real modulus of 2048 bits, so a search that compared only lengths would find
    // the key by mistake.
    Bytes name = subject, otherModulus(256, 0xab);
    const CK_ATTRIBUTE isKey = {CKA_CLASS, &keys, sizeof keys};
    // Both searches name an attribute that isn't in the key's own entry as such. The right subject
    // has to find the key and the wrong modulus must find nothing.
    EXPECT_EQ(Find({isKey, {CKA_SUBJECT, name.data(), name.size()}}).size(), 1U);
    EXPECT_EQ(Find({isKey, {CKA_MODULUS, otherModulus.data(), otherModulus.size()}}).size(), 0U);

    const Bytes yes = {CK_TRUE}, no = {CK_FALSE};
    // Expected values as raw bytes. The public exponent 65537 is 1, 0, 1 there, with the highest
    // byte first, while plain numbers go through Number.
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        std::vector<std::pair<CK_ATTRIBUTE_TYPE, Bytes>> attributes;
    } objects[] = {
        {CKO_PRIVATE_KEY,
         "Signing key",
         {{CKA_PRIVATE, yes},
          {CKA_SENSITIVE, yes},
          {CKA_EXTRACTABLE, no},
          {CKA_SIGN, yes},
          {CKA_DECRYPT, yes},
          {CKA_DERIVE, no},
          {CKA_ALWAYS_AUTHENTICATE, no},
          {CKA_VC, no},
          {CKA_ID, {0x45}},
          {CKA_KEY_TYPE, Number(CKK_RSA)},
          {CKA_PUBLIC_EXPONENT, {1, 0, 1}},
          {CKA_SUBJECT, subject}}},
        {CKO_PUBLIC_KEY,
         "Signing key",
         {{CKA_PRIVATE, no},
          {CKA_VERIFY, yes},
          {CKA_MODULUS_BITS, Number(2048)},
          {CKA_PUBLIC_EXPONENT, {1, 0, 1}},
          {CKA_SUBJECT, subject}}},
        {CKO_CERTIFICATE,
         "Signing certificate",
         {{CKA_ID, {0x45}},
          {CKA_SUBJECT, subject},
          {CKA_TRUSTED, no},
          {CKA_SERIAL_NUMBER, {2, 1, 0x45}},
          {CKA_NAME_HASH_ALGORITHM, Number(CKM_SHA_1)},
          {CKA_VALUE, certificate}}},
    };
    for (const auto& object : objects) {
        const CK_OBJECT_HANDLE handle = m_session->Find(object.objectClass, object.label);
        for (const auto& [type, value] : object.attributes)
            EXPECT_EQ(m_session->Read(handle, type), value) << object.label << ' ' << type;
    }
}

TEST_F(ObjectsTest, AnUnreadableValueIsNoEmptyOne) {
    // Added before the start, so the values can't have been read earlier. The lists still load,
    // which is why the objects are found in both rounds.
    const auto fault = std::make_shared<Fault>();
    m_card->AddHandshake(fault);
    Begin();
    const struct {
        CK_OBJECT_CLASS objectClass;
        const char* label;
        CK_ATTRIBUTE_TYPE type;
    } cases[] = {
        {CKO_DATA, "Public data", CKA_VALUE},
        {CKO_CERTIFICATE, "Signing certificate", CKA_VALUE},
        {CKO_CERTIFICATE, "Signing certificate", CKA_ISSUER},
        {CKO_PRIVATE_KEY, "Signing key", CKA_SUBJECT},
    };
    // The first round runs with the fault and the second without. The second also shows that a
    // failed attempt isn't remembered as the value.
    for (const CK_RV rv : {CKR_FUNCTION_FAILED, CKR_OK}) {
        for (const auto& each : cases) {
            SCOPED_TRACE(each.label + std::to_string(each.type));
            const CK_OBJECT_HANDLE object = m_session->Find(each.objectClass, each.label);
            Bytes value(2000);
            CK_ATTRIBUTE attribute = {each.type, value.data(), value.size()};
            EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, object, &attribute, 1), rv);
            // A length of 0 would tell the program that the value exists and is empty. This holds
            // for the failed calls as well.
            EXPECT_NE(attribute.ulValueLen, 0U);
        }
        fault->isOver = true;
    }
}

TEST_F(ObjectsTest, ListsAreReadOnceTheCardGivesThem) {
    Begin();
    const auto fault = std::make_shared<Fault>();
    // Now reading fails from the start of a file, so whole lists are missing.
    fault->isForLists = true;
    m_card->AddHandshake(fault);
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels());
    // The card works just long enough for the list of private keys. That of the certificates stays
    // unread.
    fault->isOver = true;
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    fault->isOver = false;
    CK_ATTRIBUTE subject = {CKA_SUBJECT, nullptr, 0}; // which a certificate tells
    // The subject comes from the certificate that belongs to the key. As its list can't be read,
    // the answer has to be an error and not a missing subject.
    EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, key, &subject, 1), CKR_FUNCTION_FAILED);
    fault->isOver = true;
    // Neither the empty result nor the error from before may stick: both questions are put again
    // and succeed.
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels{"Signing certificate"});
    EXPECT_EQ(m_session->Read(key, CKA_SUBJECT), SubjectOf(P15Certificate()));
}

TEST_F(ObjectsTest, ListsAreThereThoughAnotherProgramHasSelectedItsApplet) {
    Begin();
    const OthersConnection other(SCARD_SHARE_SHARED);
    // Selects the card manager by its name of 8 bytes. From then on the card no longer answers for
    // the applet that the library had selected.
    const Bytes select = FromHex("00a4040008" + KestrelCard::CardManager() + "00");
    BYTE answer[300];
    DWORD length = sizeof answer;
    EXPECT_EQ(SCardTransmit(other.card, SCARD_PCI_T1, select.data(), select.size(), nullptr, answer,
                            &length),
              0);
    // The lists are first asked for after that, so the library has to notice and select its own
    // applet again before it reads.
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels{"Signing key"});
}

TEST_F(ObjectsTest, KeysForSignaturesThatBindSign) {
    // The usage 03(060040) leaves out the last 6 bits and sets only bit 9, which is
    // non-repudiation in PKCS #15. Such a key has to be offered for signing although the bit for
    // plain signatures isn't set, and not for decryption.
    Write(Info::kPrivateKeys,
          "30(30(0c('Binding key') 03(06c0) 04(01)) 30(04(45) 03(060040) 02(01))"
          "a1(30(30(04(3f005015)) 02(0800))))");
    Begin();
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Binding key");
    EXPECT_EQ(m_session->Read(key, CKA_SIGN), Bytes{CK_TRUE});
    EXPECT_EQ(m_session->Read(key, CKA_DECRYPT), Bytes{CK_FALSE});
}

// ---- Files ----

TEST_F(ObjectsTest, FindsWhatIsPublicWhileFilesBeforeItArePrivate) {
    const auto file = [](const char* path) { return "30(04(3f00" + std::string(path) + "))"; };
    // The public data comes behind files that can't be read without a login, and behind one that
    // the standard layout lacks. The search must not stop at any of them.
    Write(Info::kObjectDirectory, "a2(" + file("50154419") + ") a0(" + file(Info::kPrivateKeys) +
                                      ") a7(" + file(Info::kPrivateData) + ") a7(" +
                                      file("50154418") + ") a7(" + file(Info::kPublicData) +
                                      ") a8(" + file(Info::kAuthentication) + ")");
    Begin(false);
    const Labels publicData = {"Public data"}, all = {"Private data", "Public data"};
    EXPECT_EQ(Find(CKO_DATA), publicData);
    EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels());
    // The second round shows that the logout has really hidden the private objects and that
    // another login brings them back.
    for (int i = 0; i < 2; ++i) {
        m_session->LogIn(kPin);
        EXPECT_EQ(Find(CKO_DATA), all);
        EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels{"Signing key"});
        EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
        EXPECT_EQ(Find(CKO_DATA), publicData);
        EXPECT_EQ(Find(CKO_PRIVATE_KEY), Labels());
    }
}

TEST_F(ObjectsTest, FindsWhatIsGoodInDamagedFiles) {
    // 238 bytes are read at once: one entry ends there.
    std::string fills;
    // The label grows by one letter until the encoded entry has 238 bytes. Length fields can grow
    // as well and jump over that number, hence the check that follows.
    for (std::string label; Der(fills).size() < 238; label += 'x')
        fills = Data(label);
    ASSERT_EQ(Der(fills).size(), 238U);
    const std::string whole = Data("whole"), last = Data("last");
    // The counts tell where reading goes on. An entry that is bad inside is skipped, as its length
    // still leads to the next one. If the length itself is wrong, the next one can't be found:
    // only what came before is left, as in the case with 30847fffffff.
    const struct {
        const char* name;
        std::string content;
        std::uint8_t padding;
        std::size_t count;
    } cases[] = {
        {"nothing", "", 0, 0},
        {"only filling", "", 0xff, 0},
        {"filled with ff", whole + last, 0xff, 2},
        {"an entry up to where a command ends", fills + last, 0, 2},
        {"an entry across it", whole + fills + last, 0, 3},
        {"an entry of something else", whole + "30(30(0c('bad')) 04(00))" + last, 0, 2},
        {"an empty entry", whole + "30()" + last, 0, 2},
        {"a length that is too large", whole + "30847fffffff" + last, 0, 1},
        {"an entry that goes beyond the file", whole + "30827fff" + last, 0, 1},
    };
    const Bytes before = m_card->File(Info::kPublicData);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // The file changes while the card is out, so the library sees a newly inserted card and
        // can't go by what it knew of the last one.
        Pull();
        Write(Info::kPublicData, each.content, each.padding);
        Insert();
        Begin(false);
        EXPECT_EQ(Find(CKO_DATA).size(), each.count);
        // The damage is in the file for data, and the certificate has to be found regardless.
        EXPECT_EQ(Find(CKO_CERTIFICATE).size(), 1U);
        // Ends the library, so that Begin can start it afresh for the next case.
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    }
}

TEST_F(ObjectsTest, ReadsCertificatesWhereverTheyAre) {
    const Bytes certificate = P15Certificate();
    m_card->AddFile("50154310", certificate);
    Bytes longer = certificate;
    // The certificate is followed by 0xff up to 5000 bytes. The value that is read has to end
    // where the certificate does.
    longer.resize(5000, 0xff);
    m_card->AddFile("50154311", longer);
    // Four entries: a file that fits, one that is longer, one that doesn't exist, and a
    // certificate that is in the list itself.
    Write(Info::kCertificates, Certificate("whole file", "30(04(3f0050154310))") +
                                   Certificate("longer file", "30(04(3f0050154311))") +
                                   Certificate("no file", "30(04(3f0050154312))") +
                                   Certificate("entry", "a0(" + ToHex(certificate) + ")"));
    Begin(false);
    for (const char* label : {"whole file", "longer file", "entry"}) {
        const CK_OBJECT_HANDLE object = m_session->Find(CKO_CERTIFICATE, label);
        EXPECT_EQ(m_session->Read(object, CKA_VALUE), certificate) << label;
    }
    CK_ATTRIBUTE value = {CKA_VALUE, nullptr, 0};
    // Its entry is good, so the object is found by its label. Only reading the value fails.
    const CK_OBJECT_HANDLE object = m_session->Find(CKO_CERTIFICATE, "no file");
    EXPECT_EQ(m_library->C_GetAttributeValue(*m_session, object, &value, 1), CKR_FUNCTION_FAILED);
}

TEST_F(ObjectsTest, KeysAreFoundAfterMoreDataThanThereIsRoomFor) {
    std::string data;
    // Find returns at most 30 of these, so the test asks only whether there are any and not how
    // many.
    for (int i = 0; i < 130; ++i)
        data += Data("data " + std::to_string(i));
    m_card->AddFile(Info::kPublicData, Der(data));
    Begin();
    EXPECT_FALSE(Find(CKO_DATA).empty());
    // After the table has been filled with data the key still has to get a handle, and one that
    // works: 256 bytes are a signature of 2048 bits.
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    EXPECT_EQ(m_session->Sign({CKM_RSA_PKCS, nullptr, 0}, key, {1}).size(), 256U);
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels{"Signing certificate"});
    // Whatever had to make room for the key and the certificate, data can be found again.
    EXPECT_FALSE(Find(CKO_DATA).empty());
}

// ---- Others who use the card ----

class ObjectsOfOthersTest : public ObjectsTest, public testing::WithParamInterface<uid_t> {
protected:
    static constexpr uid_t kNobody = 65534;

    void SetUp() override {
        // Nothing to prepare if the other program belongs to the same user.
        if (GetParam() == 0)
            return;
        // A process can't become another user without root, so the test is skipped then.
        SKIP_WITHOUT_ROOT();
        m_installation.AddUser(kNobody);
    }

    // The strings are copies because an attribute takes a pointer to data that isn't const. With
    // CKA_TOKEN the object goes onto the card and not just into the session, so other programs can
    // see it.
    CK_RV Create(std::string label, std::string value, CK_BBOOL isPrivate = CK_FALSE) const {
        CK_OBJECT_CLASS objectClass = CKO_DATA;
        CK_BBOOL yes = CK_TRUE;
        CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &objectClass, sizeof objectClass},
                                     {CKA_TOKEN, &yes, sizeof yes},
                                     {CKA_PRIVATE, &isPrivate, sizeof isPrivate},
                                     {CKA_LABEL, label.data(), label.size()},
                                     {CKA_VALUE, value.data(), value.size()}};
        CK_OBJECT_HANDLE object = 0;
        return m_library->C_CreateObject(*m_session, attributes, std::size(attributes), &object);
    }
    CK_RV Delete(const char* label) const {
        return m_library->C_DestroyObject(*m_session, m_session->Find(CKO_DATA, label));
    }
    // An error becomes a text of its own, so it can't be mistaken for an empty value in a
    // comparison.
    std::string Value(CK_OBJECT_HANDLE object) const {
        Bytes bytes(100);
        CK_ATTRIBUTE value = {CKA_VALUE, bytes.data(), bytes.size()};
        const CK_RV rv = m_library->C_GetAttributeValue(*m_session, object, &value, 1);
        return rv == CKR_OK ? std::string(bytes.begin(), bytes.begin() + value.ulValueLen)
                            : "failed";
    }

    const LoadedLibrary m_module{P15_TOKEN_LIBRARY}; // which they may not be able to read
};
INSTANTIATE_TEST_SUITE_P(, ObjectsOfOthersTest, testing::Values(0, 65534));

// The other program is one of this user (0), or another user's.
TEST_P(ObjectsOfOthersTest, AreAsTheCardHasThem) {
    // The process is made before this one starts the library, as neither may go on with a state
    // that it got from the other. It does its work in two steps and waits to be told before each.
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            parent.Wait();
            Begin();
            bool isGood = Create("first", "1st") == CKR_OK && Create("second", "2nd") == CKR_OK;
            parent.Report('+');
            parent.Wait();
            // What is new has the place that was free.
            isGood &= Delete("first") == CKR_OK && Create("third", "3rd") == CKR_OK;
            parent.Report('-');
            parent.Wait();
            return isGood ? 0 : 1;
        },
        GetParam());
    Begin();
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    // Kept to the end, where the same key must still have the same handle in spite of all the
    // changes to the data.
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    other.Tell();
    ASSERT_EQ(other.Next(), '+');
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "first", "second"}));
    const CK_OBJECT_HANDLE first = m_session->Find(CKO_DATA, "first");
    other.Tell();
    ASSERT_EQ(other.Next(), '-');
    // The place of the first object now has the third one. The old handle must fail and not lead
    // to the newcomer.
    EXPECT_EQ(Value(first), "failed");
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "second", "third"}));
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "second")), "2nd");
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "third")), "3rd");
    EXPECT_EQ(m_session->Find(CKO_PRIVATE_KEY, "Signing key"), key);
    // Now this program deletes, in a list that the other one has changed. The third object must
    // not be hit or moved by that.
    EXPECT_EQ(Delete("second"), CKR_OK);
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data", "third"}));
    EXPECT_EQ(Value(m_session->Find(CKO_DATA, "third")), "3rd");
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

// Nobody could look at the private ones when they were changed.
TEST_P(ObjectsOfOthersTest, PrivateOnesAreReadAnewAfterTheLogin) {
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            parent.Wait();
            Begin();
            // Both steps change private objects only, one going and one coming.
            const bool isGood =
                Delete("Private data") == CKR_OK && Create("New data", "new", CK_TRUE) == CKR_OK;
            parent.Report('+');
            parent.Wait();
            return isGood ? 0 : 1;
        },
        GetParam());
    // The private data is read once and known before the other program changes it. The logout then
    // takes away the view of it.
    Begin();
    EXPECT_EQ(Find(CKO_DATA), (Labels{"Private data", "Public data"}));
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    other.Tell();
    ASSERT_EQ(other.Next(), '+');
    // Without the login the new private object mustn't be visible. Nor can this program find out
    // yet what it is.
    EXPECT_EQ(Find(CKO_DATA), Labels{"Public data"});
    m_session->LogIn(kPin);
    // The new list has to replace the old one, and it is allowed some time for that.
    EXPECT_TRUE(Becomes([&] { return Find(CKO_DATA) == Labels{"New data", "Public data"}; }));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

// ---- Calls that need nothing of the card ----

// A program that uses the module without the library, whose lock keeps a user's programs apart.
class LookTest : public ObjectsOfOthersTest {
protected:
    void SetUp() override {
        ObjectsOfOthersTest::SetUp();
        if (IsSkipped())
            return;
        m_card->AddFile("0002", Bytes(32, 1)); // somebody has written to the card
        CK_ULONG count = 1;
        // The module is called directly here, so there is no session and no PKCS #11 library in
        // front of it.
        EXPECT_EQ(Call<decltype(TOK_Initialize)>("TOK_Initialize", nullptr), CKR_OK);
        EXPECT_EQ(Call<decltype(TOK_GetSlotList)>("TOK_GetSlotList", CK_TRUE, &m_slot, &count),
                  CKR_OK);
        // Keeps one object for the tests and goes through the rest. From then on FindNext returns
        // something only when an object has been added.
        m_data = FindNext();
        while (FindNext() != 0) {
        }
    }
    void TearDown() override {
        // Comes before the last call, which may take locks: the hook refers to variables of the
        // test, and those are gone by now if the test ended early.
        g_beforeLock = nullptr;
        Call<decltype(TOK_Finalize)>("TOK_Finalize", nullptr);
    }

    template <typename Function, typename... Arguments>
    CK_RV Call(const char* name, Arguments... arguments) const {
        // The type has to be given by the caller, since a symbol that is looked up by name has
        // none.
        return m_module.Find<Function>(name)(arguments...);
    }
    // Data that wasn't found before, or 0.
    CK_OBJECT_HANDLE FindNext() const {
        CK_OBJECT_CLASS data = CKO_DATA;
        CK_OBJECT_HANDLE object = 0;
        EXPECT_EQ(Call<decltype(TOK_FindObject)>("TOK_FindObject", m_slot, &object, &data, nullptr),
                  CKR_OK);
        return object;
    }
    CK_RV Read(CK_OBJECT_HANDLE object, std::string& value) const {
        value.resize(100);
        CK_ATTRIBUTE attribute = {CKA_VALUE, value.data(), value.size()};
        CK_ULONG count = 1;
        const CK_RV rv =
            Call<decltype(TOK_ReadObject)>("TOK_ReadObject", m_slot, object, &attribute, &count, 1);
        // The buffer of 100 bytes is cut to what was read, or to nothing after an error, so
        // nothing of an earlier read is left in it.
        value.resize(rv == CKR_OK ? attribute.ulValueLen : 0);
        return rv;
    }

    // No real slot, so a call that didn't fill it in would be noticed.
    CK_SLOT_ID m_slot = 99;
    CK_OBJECT_HANDLE m_data = 0;
};
INSTANTIATE_TEST_SUITE_P(, LookTest, testing::Values(0, 65534));

// The other program puts a new object in its place, at each moment of the call once.
TEST_P(LookTest, AValueIsNeverThatOfAnotherObject) {
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            parent.Wait();
            // Begin runs once. Each round creates the old object, waits, puts the new one in its
            // place, waits again, and clears up before the next.
            for (Begin();; Delete("new")) {
                parent.Report(Create("old", "old") == CKR_OK ? '+' : 'f');
                parent.Wait();
                const bool isDone = Delete("old") == CKR_OK && Create("new", "new") == CKR_OK;
                parent.Report(isDone ? '-' : 'f');
                parent.Wait();
            }
            // The loop has no end; the line only makes the lambda return an int.
            return 0;
        },
        GetParam());
    // Counts at which lock the other program steps in. If a read takes three, moments 0 to 2 each
    // have an exchange and moment 3 has none, which ends the loop.
    int moment = 0;
    for (bool isOver = false; !isOver; ++moment) {
        SCOPED_TRACE(moment);
        other.Tell();
        ASSERT_EQ(other.Next(), '+');
        // The old object that was just created is the only one not found before, so this is its
        // handle. It is taken before the hook is set, as the locks of the search don't count.
        const CK_OBJECT_HANDLE object = FindNext();
        int left = moment;
        g_beforeLock = [&] {
            // Goes down with each lock and lets only the one through that finds 0. Afterwards it
            // is negative, which tells that the exchange has happened.
            if (left-- != 0)
                return;
            // This thread holds nothing at this point, so the other program can get the card and
            // finish while the read waits here.
            other.Tell();
            EXPECT_EQ(other.Next(), '-');
        };
        std::string value;
        const CK_RV rv = Read(object, value);
        g_beforeLock = nullptr;
        // Either the old value or an error is right, but never the value of the new object.
        EXPECT_EQ(value, rv == CKR_OK ? "old" : "");
        isOver = left >= 0;
    }
    // Three moments with an exchange and one without bring the count to 4. Less would mean that
    // the hook was hardly reached and the test proved nothing.
    EXPECT_GT(moment, 3);
}

class LookAfterTest : public LookTest {};
INSTANTIATE_TEST_SUITE_P(, LookAfterTest, testing::Values(65534));

TEST_P(LookAfterTest, NoticesWhatHasHappened) {
    // A second connection resets the card, which the module can only learn from the system.
    const auto reset = [] {
        const OthersConnection other(SCARD_SHARE_SHARED);
        DWORD protocol = 0;
        EXPECT_EQ(SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY,
                                 SCARD_RESET_CARD, &protocol),
                  0);
    };
    const auto letAnotherUser = [this] {
        ChildProcess other(
            [this](const ChildProcess::Parent&) {
                // Without a login, so this user sees just the public object.
                Begin(false);
                return Find(CKO_DATA).size() == 1 ? 0 : 1;
            },
            kNobody);
        EXPECT_EQ(other.Join(), 0);
    };
    const auto logOut = [] {
        for (const std::string& file : SharedMemoryFiles())
            std::filesystem::remove(file);
    };
    // The order matters: the card is pulled last, since the other cases need it in the reader.
    const struct {
        const char* name;
        std::function<void()> happen;
        CK_RV rv;
    } cases[] = {
        {"a reset", reset, CKR_OK},
        {"another user", letAnotherUser, CKR_OK},
        {"the end of what programs share", logOut, CKR_OBJECT_HANDLE_INVALID},
        {"no card", [this] { Pull(); }, CKR_TOKEN_NOT_PRESENT},
    };
    std::string value;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // After the shared files were removed the old handle is worth nothing, and the object has
        // to be found again under a new one.
        if (Read(m_data, value) != CKR_OK)
            m_data = FindNext();
        // Brings everything up to date, so the next read can do without the card. That one is
        // measured.
        Read(m_data, value);
        g_transactions = 0;
        EXPECT_EQ(Read(m_data, value), CKR_OK);
        EXPECT_EQ(g_transactions, 0);
        {
            const OthersConnection other(SCARD_SHARE_SHARED);
            EXPECT_EQ(SCardBeginTransaction(other.card), 0);
            // The value is known, and still the read reports a busy card while another program has
            // it, as that program may be changing it.
            EXPECT_EQ(Read(m_data, value), CKR_CARD_BUSY);
            EXPECT_EQ(SCardEndTransaction(other.card, SCARD_LEAVE_CARD), 0);
        }
        each.happen();
        // Set back again because the transaction that the test itself began was counted, too.
        g_transactions = 0;
        EXPECT_EQ(Read(m_data, value), each.rv);
        // After a change the module has to go to the card once more before it answers. Only if the
        // card is gone there is nothing to begin a transaction with.
        EXPECT_EQ(g_transactions != 0, each.rv != CKR_TOKEN_NOT_PRESENT);
    }
    Insert();
    EXPECT_NE(Read(m_data, value), CKR_OK) << "it may be another one";
}

TEST_F(ObjectsTest, PublicKeysMayNeedTheChannel) {
    if (!CanSignStores())
        GTEST_SKIP() << "this build has keys of its own";
    // The first question for the key is refused with 6982, which means that the security
    // conditions aren't met. The module has to ask again in a way that the card accepts.
    m_card->AddHandshake(std::make_shared<Refusal>());
    // With no certificate to take it from, the modulus can only come from the card.
    Write(Info::kCertificates, "");
    Begin();
    EXPECT_EQ(m_session->Read(m_session->Find(CKO_PUBLIC_KEY, "Signing key"), CKA_MODULUS),
              Parameter(TestRsaKey(), OSSL_PKEY_PARAM_RSA_N));
    const std::vector<std::string> log = m_inserted->Log();
    EXPECT_TRUE(std::any_of(log.begin(), log.end(), [](const std::string& each) {
        // True if the command starts with these digits. The class 0c stands for secure messaging,
        // so this is the question that was put again through the channel.
        return each.rfind("0ccb00ff", 0) == 0;
    }));
}

// ---- Cards that come back ----

TEST_F(ObjectsTest, AreAllFoundOnACardThatWasPutBackUnnoticed) {
    Begin();
    EXPECT_EQ(Find(CKO_CERTIFICATE), Labels{"Signing certificate"});
    CK_OBJECT_CLASS data = CKO_DATA;
    CK_ATTRIBUTE wanted = {CKA_CLASS, &data, sizeof data};
    CK_OBJECT_HANDLE found[9];
    CK_ULONG count = 0;
    // The search begins while the first card is in and the user logged in. The rest of it comes
    // after the exchange.
    EXPECT_EQ(m_library->C_FindObjectsInit(*m_session, &wanted, 1), CKR_OK);
    // From here on the library isn't told that the card went and came back. It has to find out by
    // itself in the next call.
    g_isTrackerLate = true;
    Pull();
    Insert();
    EXPECT_EQ(m_library->C_FindObjects(*m_session, found, std::size(found), &count),
              CKR_DEVICE_REMOVED)
        << "its user isn't logged in any more";
    // The new session has no login, so the private data has to be missing although it is on the
    // card.
    m_session.emplace(m_library);
    EXPECT_EQ(Find(CKO_DATA), Labels{"Public data"});
    // Lets go of the thread that waits in SCardGetStatusChange, which would otherwise never return
    // and keep the library from ending.
    g_isTrackerLate = false;
}

// As when another program notices only now that a card was pulled.
TEST_F(ObjectsTest, AreThereThoughTheSessionOfAllProgramsEndsMeanwhile) {
    bool isOver = false;
    for (int moment = 0; !isOver; ++moment) {
        SCOPED_TRACE(moment);
        // Works like the moments of the locks, but counts questions for the status. With two of
        // them, moments 0 and 1 remove the files and moment 2 finds the end.
        int left = moment;
        g_beforeStatus = [&] {
            if (left-- == 0)
                for (const std::string& file : SharedMemoryFiles())
                    std::filesystem::remove(file);
        };
        m_library.Start();
        // The start must get over the loss wherever it falls, and the slot has to show its token
        // in the end.
        EXPECT_TRUE(Becomes([this] { return m_library.HasToken(m_library.Slots().front()); }));
        // Cleared before left is looked at, so that no thread changes the number afterwards.
        g_beforeStatus = nullptr;
        isOver = left >= 0;
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    }
}

// ---- Speed ----

TEST_F(ObjectsTest, AsksTheCardOnlyForWhatIsWanted) {
    // Made before the library is started here, and asleep until this program has read its lists.
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        parent.Wait();
        Begin(false);
        Find(CKO_CERTIFICATE);
        parent.Report('+');
        parent.Wait();
        return 0;
    });
    Begin(false);
    m_inserted->ClearLog();
    EXPECT_EQ(Find(CKO_PUBLIC_KEY).size(), 1U);
    EXPECT_EQ(Commands(), 2); // its list
    m_session->Read(m_session->Find(CKO_PUBLIC_KEY, "Signing key"), CKA_MODULUS);
    // The count goes on from the 2 before, so finding the key again costs nothing and its modulus
    // takes two commands.
    EXPECT_EQ(Commands(), 4);
    EXPECT_EQ(Find(CKO_CERTIFICATE).size(), 1U);
    m_inserted->ClearLog();
    Find(CKO_CERTIFICATE);
    Find(CKO_PUBLIC_KEY);
    // Lists that were read once are answered without the card.
    EXPECT_EQ(Commands(), 0);
    other.Tell();
    EXPECT_EQ(other.Next(), '+');
    // The list of certificates was read by this program, and the other one takes it from what they
    // share. It only has to make sure that the same card is meant.
    EXPECT_EQ(Commands(), 2); // which card it is
}

// Each makes the others wait.
TEST_F(ObjectsTest, TakesTheCardOnlyForCommands) {
    constexpr int kObjects = 8;
    constexpr int kFiles = 6; // that have to be read
    // Without any attribute a search matches every object.
    const std::vector<CK_ATTRIBUTE> kAll;
    std::string data;
    for (int i = 0; i < kObjects; ++i)
        data += Data(std::string("data ") + static_cast<char>('a' + i));
    Write(Info::kPublicData, data);
    m_card->AddFile("0002", Bytes(32, 1));
    Begin(false);
    g_transactions = 0;
    EXPECT_GT(Find(kAll).size(), std::size_t{kObjects});
    // At most one transaction for each file, however many objects are in it. Eight data objects in
    // one file must not take the card eight times.
    EXPECT_LE(g_transactions, kFiles);

    // Logging in and signing change what is known of the card. Both are done before the counting,
    // so their transactions don't disturb it.
    m_session->LogIn(kPin);
    const CK_OBJECT_HANDLE key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    m_session->Sign(mechanism, key, {1});
    const auto look = [&] {
        CK_TOKEN_INFO token = {};
        CK_SESSION_INFO session = {};
        EXPECT_GT(Find(kAll).size(), std::size_t{kObjects});
        EXPECT_EQ(m_session->Read(key, CKA_ID).empty(), false);
        EXPECT_EQ(m_library->C_GetTokenInfo(1, &token), CKR_OK);
        EXPECT_EQ(m_library->C_GetSessionInfo(*m_session, &session), CKR_OK);
    };
    // The first round may still read what the login has opened up. The second has to manage
    // without a single transaction.
    look();
    g_transactions = 0;
    look();
    // Only prepares the signature, for which the card isn't needed yet.
    EXPECT_EQ(m_library->C_SignInit(*m_session, &mechanism, key), CKR_OK);
    EXPECT_EQ(g_transactions, 0);
}

} // namespace
