// Objects on the card, and keys, for several programs at a time.
#include "CardKeys.h"
#include "OpenSsl.h"
#include "SmallCards.h"
#include "TokenModule/token_module.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <map>
#include <tuple>

using namespace test;

namespace {

// A label starts at byte 4 of its record and has the remaining 28 bytes to itself. The small card
// holds "signing" in record 0, "other" in record 1 and "note" in record 2, and the tests that look
// at the card by record number depend on this order.
constexpr char kObjects[] = "50154404"; // records of 32 bytes, with the key's reference at 3
constexpr std::size_t kRecord = 32;
constexpr unsigned char kOtherKey = 3;

// Its key "other" is a pair of its own.
std::shared_ptr<KestrelCard> CardWithTwoKeys(const std::string& serialNumber = "0102030405060708") {
    // On the plain card both key entries can work with one key pair. Here byte 3 of record 1,
    // which is byte 32 + 3 = 35 of the file, is pointed at the added key, so a signature made with
    // the wrong entry's key can be told from the right one.
    const std::shared_ptr<KestrelCard> card = SmallCard(serialNumber);
    card->AddKey(kOtherKey, LoadKey("other-rsa.pem"), KestrelCard::kPin);
    Bytes objects = card->File(kObjects);
    objects[kRecord + 3] = kOtherKey;
    card->AddFile(kObjects, objects);
    return card;
}

// Breaks down in the midst of a change, after so many commands that write.
class FailingCard : public CardType {
public:
    explicit FailingCard(std::shared_ptr<CardType> card) : m_card(std::move(card)) {}
    // The counter goes down with each UPDATE BINARY, and the one that finds it at 0 is refused.
    // After FailAfter(1) the first write passes (1 to 0), the second gets 6581 (0 to -1), and
    // later ones pass again. It starts at -1, so nothing fails until a test asks for it.
    void FailAfter(int writes) { m_writesLeft = writes; }

    Bytes Atr() const override { return m_card->Atr(); }
    void Reset() override { m_card->Reset(); }
    Bytes Process(const Bytes& command) override {
        // The instruction is the second byte, hence the check of the size. Because of the &&
        // below, commands that don't write leave the counter alone.
        const bool isWrite = command.size() > 1 && command[1] == 0xd6;
        return isWrite && m_writesLeft-- == 0 ? FromHex("6581") : m_card->Process(command);
    }

private:
    const std::shared_ptr<CardType> m_card;
    std::atomic<int> m_writesLeft{-1};
};

// A program that uses the module directly.
class Module {
public:
    // m_file is a member with an initializer, so the library is loaded before this body runs, and
    // it is unloaded after the destructor has called Finalize. The methods work with slot 0, so a
    // test has to insert its card before it makes a Module.
    Module() {
        CK_VERSION version;
        EXPECT_EQ(TOK(m_file, Initialize)(&version), CKR_OK);
        std::vector<CK_SLOT_ID> slots(16);
        CK_ULONG count = slots.size();
        EXPECT_EQ(TOK(m_file, GetSlotList)(CK_FALSE, slots.data(), &count), CKR_OK);
        Status();
    }
    ~Module() { TOK(m_file, Finalize)(nullptr); }
    Module(const Module&) = delete;
    Module& operator=(const Module&) = delete;

    CK_RV LogIn(std::string pin = "1234") const {
        return TOK(m_file, Login)(0, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size());
    }
    CK_RV LogOut() const { return TOK(m_file, Logout)(0); }

    // As a library does before its calls.
    DEVICE_STATUS Status() const {
        DEVICE_STATUS status = {};
        EXPECT_EQ(TOK(m_file, GetDeviceStatus)(0, &status), CKR_OK);
        return status;
    }
    void AwaitNewCard() const { test::AwaitNewCard(m_file); }

    // All that weren't handed out yet, by their labels.
    std::map<std::string, CK_OBJECT_HANDLE> Find() const {
        std::map<std::string, CK_OBJECT_HANDLE> found;
        // The handle goes in and out: the module replaces it with the next object's, and 0 marks
        // the end. No class is given, so keys and data come in one search. What an earlier search
        // gave is left out, so a test has to keep the handles it still needs.
        for (CK_OBJECT_HANDLE handle = 0;;) {
            EXPECT_EQ(TOK(m_file, FindObject)(0, &handle, nullptr, nullptr), CKR_OK);
            if (handle == 0)
                return found;
            // The map is keyed by label, so two objects with the same label, or one object that is
            // given twice, fail here.
            EXPECT_TRUE(found.emplace(Label(handle), handle).second);
        }
    }

    // The count goes in and out, while room is the number of entries the array can hold. A count
    // of 0 asks for whatever attributes the object has; otherwise the types already in the array
    // are looked up. The default of 51 matches the arrays the tests pass.
    CK_RV Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes, CK_ULONG& count,
               CK_ULONG room = 51) const {
        return TOK(m_file, ReadObject)(0, object, attributes, &count, room);
    }
    // A failure comes back as text too, so a test can compare either outcome in one line. No label
    // can be mistaken for another one's failure as long as none begins with "failed: ".
    std::string Label(CK_OBJECT_HANDLE object) const {
        char text[64];
        CK_ATTRIBUTE label = {CKA_LABEL, text, sizeof text};
        CK_ULONG count = 1;
        const CK_RV rv = Read(object, &label, count, 1);
        return rv == CKR_OK ? std::string(text, label.ulValueLen) : "failed: " + std::to_string(rv);
    }

    // A handle of 0 makes a public entry and gets its handle.
    CK_RV Write(CK_OBJECT_HANDLE& object, std::string label) const {
        CK_OBJECT_CLASS data = CKO_DATA;
        // The label has to stay in front: a change passes a count of 1 and so leaves out the
        // class, which is given just when the entry is made.
        CK_ATTRIBUTE attributes[] = {{CKA_LABEL, label.data(), label.size()},
                                     {CKA_CLASS, &data, sizeof data}};
        return TOK(m_file, WriteObject)(0, &object, attributes, object == 0 ? 2 : 1);
    }
    CK_RV Destroy(CK_OBJECT_HANDLE object) const { return TOK(m_file, DestroyObject)(0, object); }

    // The function is looked up by name and called with the type of TOK_SignInit, so the name
    // passed has to be that of a function with the same parameters.
    CK_RV Prepare(const char* init, CK_OBJECT_HANDLE key,
                  CK_MECHANISM_TYPE type = CKM_SHA256_RSA_PKCS) const {
        CK_MECHANISM mechanism = {type, nullptr, 0};
        return m_file.Find<decltype(TOK_SignInit)>(init)(0, &mechanism, key, nullptr, 0);
    }
    CK_RV Sign(Bytes data = Bytes(10)) const {
        Bytes signature(256);
        CK_ULONG length = signature.size();
        return TOK(m_file, Sign)(0, data.data(), data.size(), signature.data(), &length);
    }

    const LoadedLibrary m_file{SMALL_TOKEN_LIBRARY};
};

class ObjectsTest : public SmallCardTest {
protected:
    void Insert(const std::shared_ptr<CardType>& card) {
        // The old card has to leave the reader first. The assignment alone would build the new
        // InsertedCard while the old one was still there.
        m_inserted.reset();
        m_inserted = std::make_unique<InsertedCard>(card);
    }
    // Reads the card's file directly, past the module and whatever it remembers. Record 2, for
    // example, has its label at 2 * 32 + 4 = 68. The text ends at the first zero byte, so this
    // suits labels shorter than 28 bytes; a full one would run on into the next record.
    std::string LabelOnCard(std::size_t record) const {
        const Bytes file = m_card->File(kObjects);
        return reinterpret_cast<const char*>(file.data() + record * kRecord + 4);
    }
};

// With programs of another user, to whom nothing is told here.
class ObjectsOfOthersTest : public ObjectsTest {
protected:
    static constexpr uid_t kNobody = 65534;

    // Only root can start a child as another user. That user must also be able to enter the
    // directory the test works in, so it is opened for reading and searching, but not for writing.
    void SetUp() override {
        SKIP_WITHOUT_ROOT();
        ASSERT_EQ(chmod(getenv("VC_PATH"), 0755), 0);
    }

    const LoadedLibrary m_module{SMALL_TOKEN_LIBRARY}; // which they may not be able to read
};

// ---- Keys ----

struct Signer {
    Session session;
    const char* label;
    Key key;
    // Stays 0 until the logins are done, as private keys can't be found before.
    CK_OBJECT_HANDLE handle = 0;
};

// All are prepared before the first one signs.
int CountRightSignatures(const Library& library, std::vector<Signer>& signers) {
    Bytes message(100, 'a');
    CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    int right = 0;
    // This loop must stay apart from the one below. With four operations prepared at a time, a key
    // that was kept once per process or per card would be overwritten by the last C_SignInit, and
    // the earlier signers' signatures would not fit their own keys.
    for (const Signer& signer : signers)
        EXPECT_EQ(library->C_SignInit(signer.session, &mechanism, signer.handle), CKR_OK);
    for (const Signer& signer : signers) {
        Bytes signature(256);
        CK_ULONG length = signature.size();
        EXPECT_EQ(library->C_Sign(signer.session, message.data(), message.size(), signature.data(),
                                  &length),
                  CKR_OK);
        // Adds 1 for a signature that fits this signer's own public key, and 0 for one made with
        // another key.
        right += IsRsaSignature(signer.key, EVP_sha256(), Digest(EVP_sha256(), message), signature);
    }
    return right;
}

// Two cards with two keys make four signers, so ten rounds give 40 right signatures in each of two
// processes that work at the same time.
TEST_F(ObjectsTest, EachSessionSignsWithItsOwnKey) {
    Insert(CardWithTwoKeys());
    const InsertedCard second(CardWithTwoKeys("1112131415161718"), PcscService::kSecondReader);
    constexpr int kRounds = 10;
    const auto run = [&] {
        m_library.Start();
        const std::vector<CK_SLOT_ID> slots = m_library.Slots();
        std::vector<Signer> signers;
        for (const CK_SLOT_ID slot : {slots.at(0), slots.at(1)}) {
            signers.push_back({Session(m_library, slot), "signing", TestRsaKey()});
            // One login per card is enough: it holds for the other sessions that the process has
            // with the same token, so the session for "other" doesn't log in itself.
            signers.back().session.LogIn("1234");
            signers.push_back({Session(m_library, slot), "other", LoadKey("other-rsa.pem")});
        }
        for (Signer& signer : signers)
            signer.handle = signer.session.Find(CKO_PRIVATE_KEY, signer.label);
        int right = 0;
        for (int i = 0; i < kRounds; ++i)
            right += CountRightSignatures(m_library, signers);
        return right;
    };
    // The child is made before this process starts the library, so both start it for themselves
    // and neither inherits a running one.
    ChildProcess other([&](const ChildProcess::Parent&) { return run(); });
    EXPECT_EQ(run(), 4 * kRounds);
    EXPECT_EQ(other.Join(), 4 * kRounds);
}

TEST_F(ObjectsTest, FailedInitLeavesNothingPrepared) {
    const Module module;
    ASSERT_EQ(module.LogIn(), CKR_OK);
    const CK_OBJECT_HANDLE key = module.Find()["signing"];
    EXPECT_EQ(module.Sign(), CKR_OPERATION_NOT_INITIALIZED);
    // Two ways to fail: a known key with a mechanism that isn't offered, and a good mechanism with
    // a handle that doesn't exist. Each follows a successful init and signature with the same key,
    // so a Sign that still worked afterwards would be using something left over from before.
    for (const auto& [badKey, mechanism, failure] :
         {std::tuple{key, CKM_SHA1_RSA_PKCS, CKR_MECHANISM_INVALID},
          std::tuple{key + 1000, CKM_RSA_PKCS, CKR_OBJECT_HANDLE_INVALID}}) {
        ASSERT_EQ(module.Prepare("TOK_SignInit", key), CKR_OK);
        EXPECT_EQ(module.Sign(), CKR_OK);
        EXPECT_EQ(module.Prepare("TOK_SignInit", badKey, mechanism), failure);
        EXPECT_EQ(module.Sign(), CKR_OPERATION_NOT_INITIALIZED);
    }
}

// ---- Objects ----

TEST_F(ObjectsTest, SearchesGiveEachObjectOnce) {
    const Module module;
    // The two private keys are held back until the login, and then come as new objects. "note"
    // isn't repeated with them.
    EXPECT_EQ(module.Find().size(), 1U); // "note"
    EXPECT_EQ(module.Find().size(), 0U);
    ASSERT_EQ(module.LogIn(), CKR_OK);
    const auto keys = module.Find();
    EXPECT_EQ(keys.size(), 2U);
    EXPECT_EQ(module.Find().size(), 0U);

    ASSERT_EQ(module.LogOut(), CKR_OK);
    CK_ATTRIBUTE attributes[51] = {};
    CK_ULONG count = 0;
    // After the logout the handle is still known, so the answer is that a login is missing and not
    // that the handle is invalid.
    EXPECT_EQ(module.Read(keys.at("signing"), attributes, count), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(module.Destroy(keys.at("signing")), CKR_USER_NOT_LOGGED_IN);

    // The same card put back counts as a new one: the search starts over, and without a login it
    // finds "note" alone.
    Insert(m_card);
    module.AwaitNewCard();
    EXPECT_EQ(module.Find().size(), 1U);
}

TEST_F(ObjectsTest, ReadsAttributes) {
    const Module module;
    ASSERT_EQ(module.LogIn(), CKR_OK);
    const CK_OBJECT_HANDLE key = module.Find()["signing"];
    // Find has made the module read the objects. From here on the attributes must come from
    // memory, which the empty log further down confirms.
    m_inserted->ClearLog();

    CK_ATTRIBUTE list[51] = {};
    CK_ULONG count = 0;
    // Room for 7 entries is one too few for the 8 of this key. The count still tells how many are
    // needed, and must go back to 0 before the next call, or it would be taken for a request for 8
    // given types.
    EXPECT_EQ(module.Read(key, list, count, 7), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, 8U);
    count = 0;
    ASSERT_EQ(module.Read(key, list, count), CKR_OK);
    std::vector<Bytes> values;
    // The first read left the lengths with null pointers; this gives each entry a buffer of its
    // length for the second read. The pointers survive when the outer vector grows, because moving
    // a Bytes keeps its heap block.
    for (CK_ATTRIBUTE* each = list; each != list + count; ++each)
        each->pValue = values.emplace_back(each->ulValueLen).data();
    ASSERT_EQ(module.Read(key, list, count), CKR_OK);
    EXPECT_EQ(values.at(3), Bytes({'s', 'i', 'g', 'n', 'i', 'n', 'g'}));
    EXPECT_EQ(list[7].type, CKA_MODULUS);
    EXPECT_EQ(list[7].ulValueLen, 256U);
    EXPECT_EQ(m_inserted->Log(), std::vector<std::string>());

    char room[300];
    // A null pointer asks for the length. A buffer that is too small fails but still reports the
    // length needed: 7 for "signing", 256 for the modulus. For the private prime the null pointer
    // is refused, while a buffer gives success with a length of 0, so nothing of the secret comes
    // out.
    const struct {
        CK_ATTRIBUTE attribute;
        CK_RV result;
        CK_ULONG length;
    } cases[] = {
        {{CKA_LABEL, nullptr, 0}, CKR_OK, 7},
        {{CKA_LABEL, room, 7}, CKR_OK, 7},
        {{CKA_LABEL, room, 6}, CKR_ARGUMENTS_BAD, 7},
        {{CKA_MODULUS, room, 0}, CKR_ARGUMENTS_BAD, 256},
        {{CKA_PRIME_1, nullptr, 0}, CKR_ATTRIBUTE_TYPE_INVALID, 0},
        {{CKA_PRIME_1, room, sizeof room}, CKR_OK, 0},
    };
    for (const auto& each : cases) {
        CK_ATTRIBUTE attribute = each.attribute;
        count = 1;
        EXPECT_EQ(module.Read(key, &attribute, count, 1), each.result) << attribute.type;
        EXPECT_EQ(attribute.ulValueLen, each.length) << attribute.type;
    }
}

TEST_F(ObjectsTest, WritesLabelsOfAnyLength) {
    const Module module;
    CK_OBJECT_HANDLE object = 0;
    // 28 bytes fill the record up to its end with no zero behind them. The first round makes the
    // entry and the others change it; going from 28 to 1 and to 0 would show any rest of the
    // longer label.
    for (const std::size_t length : {28, 1, 0, 27}) {
        const std::string label(length, 'x');
        EXPECT_EQ(module.Write(object, label), CKR_OK);
        EXPECT_EQ(module.Label(object), label);
    }
    // A length without a buffer, and the largest length there is, which would wrap around if
    // something were added to it before the check.
    CK_ATTRIBUTE lengths[] = {{CKA_LABEL, nullptr, 4}, {CKA_LABEL, &object, CK_ULONG(-1)}};
    for (CK_ATTRIBUTE& attribute : lengths)
        EXPECT_EQ(TOK(module.m_file, WriteObject)(0, &object, &attribute, 1),
                  CKR_ATTRIBUTE_VALUE_INVALID);
}

TEST_F(ObjectsTest, ProcessesSeeEachOthersChanges) {
    // Makes an entry, changes it, and deletes another one.
    ChildProcess other([](const ChildProcess::Parent& parent) {
        // The child waits until the parent has found its objects, so the parent holds a handle for
        // "note" before anything changes.
        parent.Wait();
        const Module module;
        const CK_OBJECT_HANDLE note = module.Find()["note"];
        CK_OBJECT_HANDLE made = 0;
        bool isGood = module.Write(made, "made") == CKR_OK;
        parent.Report('m');
        parent.Wait();
        isGood &= module.Write(made, "changed") == CKR_OK && module.Destroy(note) == CKR_OK;
        parent.Report('c');
        parent.Wait();
        return isGood &&
                       module.Label(made) == "failed: " + std::to_string(CKR_OBJECT_HANDLE_INVALID)
                   ? 0
                   : 1;
    });
    const Module module;
    CK_OBJECT_HANDLE note = module.Find()["note"];
    other.Tell();
    ASSERT_EQ(other.Next(), 'm');
    // Only the new entry appears. It lies in record 3, behind "note", until the child deletes that
    // one and it moves up to record 2.
    const auto found = module.Find();
    ASSERT_EQ(found.size(), 1U);
    CK_OBJECT_HANDLE made = found.at("made");
    other.Tell();
    ASSERT_EQ(other.Next(), 'c');
    EXPECT_EQ(module.Label(made), "changed");
    // Record 2 now holds the other entry. The old handle must fail and not write to whatever has
    // taken its place.
    EXPECT_EQ(module.Write(note, "note"), CKR_OBJECT_HANDLE_INVALID);
    EXPECT_EQ(module.Write(made, "mine"), CKR_OK);
    EXPECT_EQ(LabelOnCard(2), "mine"); // where "note" was
    // The child looks for this deletion at the end: its own handle must then be invalid as well.
    EXPECT_EQ(module.Destroy(made), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

// The child deletes record 0 twice: first "signing", then "other", which has moved there. "note"
// thus goes from record 2 to 1 and then to 0, and the parent's handle has to follow it both times.
TEST_F(ObjectsOfOthersTest, HandlesGoWhereTheyHaveMovedObjects) {
    ChildProcess other(
        [](const ChildProcess::Parent& parent) {
            parent.Wait();
            const Module module;
            bool isGood = module.LogIn() == CKR_OK;
            auto objects = module.Find();
            for (const char* label : {"signing", "other"}) {
                isGood &= module.Destroy(objects[label]) == CKR_OK;
                parent.Report('d');
                parent.Wait();
            }
            return isGood ? 0 : 1;
        },
        kNobody);
    const Module module;
    ASSERT_EQ(module.LogIn(), CKR_OK);
    auto objects = module.Find();
    other.Tell();
    ASSERT_EQ(other.Next(), 'd');
    EXPECT_EQ(module.Write(objects["note"], "mine"), CKR_OK);
    EXPECT_EQ(LabelOnCard(1), "mine");
    EXPECT_EQ(module.Write(objects["signing"], "mine"), CKR_OBJECT_HANDLE_INVALID);
    // The module has had to read the objects again, and a library that asks for the status must be
    // told so.
    EXPECT_TRUE(module.Status().bCacheRefreshed);
    other.Tell();
    ASSERT_EQ(other.Next(), 'd');
    EXPECT_EQ(module.Destroy(objects["other"]), CKR_OBJECT_HANDLE_INVALID);
    EXPECT_EQ(LabelOnCard(0), "mine");
    CK_OBJECT_HANDLE made = 0;
    // The remaining entry is in record 0, so the new one goes to record 1.
    EXPECT_EQ(module.Write(made, "made"), CKR_OK);
    EXPECT_EQ(LabelOnCard(1), "made");
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ObjectsOfOthersTest, WhatTheyHaveMovedIsThereOnce) {
    ChildProcess stranger(
        [](const ChildProcess::Parent& parent) {
            parent.Wait();
            const Module module;
            return module.LogIn() == CKR_OK && module.Destroy(module.Find()["signing"]) == CKR_OK
                       ? 0
                       : 1;
        },
        kNobody);
    // Makes the first one look at the card again.
    ChildProcess friendly([](const ChildProcess::Parent& parent) {
        parent.Wait();
        const Module module;
        CK_OBJECT_HANDLE made = 0;
        return module.Write(made, "made") == CKR_OK ? 0 : 1;
    });
    // Before the changes this process is given "signing", "other" and "note". The last two move up
    // when the stranger deletes the first. They must keep their handles and not turn up as new
    // objects, so the later search finds "made" alone.
    const Module module;
    ASSERT_EQ(module.LogIn(), CKR_OK);
    auto before = module.Find();
    for (ChildProcess* other : {&stranger, &friendly}) {
        // Each child is finished before the next one begins, so the second one writes to a card
        // whose records have already moved.
        other->Tell();
        ASSERT_EQ(other->Join(), 0);
    }
    const auto found = module.Find();
    EXPECT_EQ(found.size(), 1U);
    EXPECT_EQ(found.count("made"), 1U);
    EXPECT_EQ(module.Label(before["note"]), "note");
    EXPECT_EQ(module.Label(before["signing"]),
              "failed: " + std::to_string(CKR_OBJECT_HANDLE_INVALID));
}

TEST_F(ObjectsTest, SeesWhatAFailedWriteHasLeft) {
    const auto card = std::make_shared<FailingCard>(m_card);
    Insert(card);
    const Module module;
    ASSERT_EQ(module.LogIn(), CKR_OK);
    std::vector<CK_OBJECT_HANDLE> made(3);
    for (CK_OBJECT_HANDLE& each : made)
        ASSERT_EQ(module.Write(each, "made " + std::to_string(&each - made.data())), CKR_OK);
    // The three handles that Write returned don't count as given by a search, so these entries are
    // found here too: 3 + 3 = 6.
    auto objects = module.Find();
    EXPECT_EQ(objects.size(), 6U);

    // Half of those behind the first one have moved up by then.
    card->FailAfter(1);
    // The first write moves records 1 to 4 up by one, and the second, for the last record, is
    // refused. "made 1" is therefore in records 3 and 4, and "made 2" is still in 5. The module
    // can't go by what it meant to write and has to read the card again.
    EXPECT_EQ(module.Destroy(objects["signing"]), CKR_DEVICE_ERROR);
    EXPECT_TRUE(module.Status().bCacheRefreshed);
    const std::string order[] = {"other", "note", "made 0", "made 1", "made 1", "made 2"};
    for (std::size_t i = 0; i < std::size(order); ++i)
        EXPECT_EQ(LabelOnCard(i), order[i]);
    EXPECT_EQ(module.Label(objects["made 2"]), "made 2"); // it has stayed
    EXPECT_NE(module.Label(objects["signing"]), "signing");
    EXPECT_EQ(module.Write(objects["made 2"], "mine"), CKR_OK);
    EXPECT_EQ(LabelOnCard(5), "mine");
}

// ---- The token ----

TEST_F(ObjectsTest, TellsOfTheToken) {
    constexpr CK_FLAGS usual =
        CKF_TOKEN_INITIALIZED | CKF_LOGIN_REQUIRED | CKF_USER_PIN_INITIALIZED;
    // One try left sets the flag for the final try, none left the one for a locked PIN, separately
    // for the user and the security officer. Where no login is required, the user's 0 tries set
    // neither.
    const struct {
        const char* settings;
        int userTries;
        int soTries;
        CK_FLAGS flags;
    } cases[] = {
        {"", 3, 3, usual},
        {"", 1, 3, usual | CKF_USER_PIN_FINAL_TRY},
        {"", 0, 1, usual | CKF_USER_PIN_LOCKED | CKF_SO_PIN_FINAL_TRY},
        {"", 3, 0, usual | CKF_SO_PIN_LOCKED},
        {"IsWriteProtected: 1\nIsPRNG: 1\n", 3, 3, usual | CKF_WRITE_PROTECTED | CKF_RNG},
        {"IsLoginRequired: 0\n", 0, 3, CKF_TOKEN_INITIALIZED | CKF_USER_PIN_INITIALIZED},
    };
    const Module module;
    for (const auto& each : cases) {
        m_installation.Configure(each.settings);
        m_card->SetPin(KestrelCard::kPin, "1234", "12345678", each.userTries);
        m_card->SetPin(KestrelCard::kAdministratorPin, "12345678", "12345678", each.soTries);
        // The card is put in anew so that the module reads it again, with the settings and
        // counters of this case.
        Insert(m_card);
        module.AwaitNewCard();
        CK_TOKEN_INFO info = {};
        CK_BYTE name[49] = {};
        ASSERT_EQ(TOK(module.m_file, GetTokenInfo)(0, &info, name), CKR_OK);
        EXPECT_EQ(info.flags, each.flags);
        // The label has 32 characters, filled up with blanks and without a zero at the end: 11 of
        // text and 21 blanks.
        EXPECT_EQ(std::string(std::begin(info.label), std::end(info.label)),
                  "Small token" + std::string(21, ' '));
        EXPECT_STREQ(reinterpret_cast<const char*>(name), "F0 4B 45 53 54 52 45 4C 56 32 01 ");
    }

    // Programs ask often.
    m_installation.Configure("");
    m_card->SetPin(KestrelCard::kPin, "1234", "12345678");
    Insert(m_card);
    module.AwaitNewCard();
    ASSERT_EQ(module.LogIn(), CKR_OK);
    // The first call may ask the card. The second one has to be answered without any command.
    for (const bool isFirst : {true, false}) {
        m_inserted->ClearLog();
        CK_TOKEN_INFO info = {};
        CK_BYTE name[49] = {};
        EXPECT_EQ(TOK(module.m_file, GetTokenInfo)(0, &info, name), CKR_OK);
        EXPECT_TRUE(isFirst || m_inserted->Log().empty());
    }

    // With room for one the call fails but sets the count to the 2 that are needed; with room for
    // three it brings the count down to 2.
    CK_MECHANISM_TYPE list[3];
    CK_ULONG count = 1;
    EXPECT_EQ(TOK(module.m_file, GetMechanismList)(0, list, &count), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, 2U);
    count = 3;
    EXPECT_EQ(TOK(module.m_file, GetMechanismList)(0, list, &count), CKR_OK);
    EXPECT_EQ(count, 2U);
}

} // namespace
