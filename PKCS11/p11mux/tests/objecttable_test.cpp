/*
 * Drives an object table against a fake token module that logs its calls, fails on demand and
 * keeps its objects in a map that the tests read and change directly. Most tests use m_table,
 * which is tied to that module and to a table in shared memory; m_sessionObjects has neither. A
 * new object needs two calls in order, the check of its template and then the insertion, because
 * the table holds the checked template in between. Reads, updates and removals act on the current
 * object, which must be chosen by its handle first. Comparing the log shows needless trips to the
 * card as well as wrong answers.
 */
#include "p11mux/objects/objtable.h"

#include "FakeToken.h"
#include "TestSupport.h"
#include "p11mux/objects/memshare.h"
#include "p11mux/objects/object_search.h"
#include "p11mux/objects/objects.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

namespace {

using test::FakeToken;
using Handles = std::vector<CK_OBJECT_HANDLE>;
using Calls = std::vector<std::string>;

// Gives the bytes of the number as they lie in memory, which is how PKCS #11 passes numeric
// attributes. The length is given explicitly, so zero bytes stay: Number(0) is sizeof(CK_ULONG)
// zero bytes and not an empty string.
std::string Number(CK_ULONG number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}
const std::string kTrue("\1", 1);
// Without the length the literal would be read as a C string, end at its first byte and give an
// empty value instead of one zero byte.
const std::string kFalse("\0", 1);

// A template as applications give it.
class Template {
public:
    using Entry = std::pair<CK_ATTRIBUTE_TYPE, std::string>;
    // The attributes are built from the strings in m_entries and not from the parameter, whose
    // strings end with the constructor's caller. The loop variable isn't const because
    // CK_ATTRIBUTE wants a pointer to writable data.
    Template(std::initializer_list<Entry> entries) : m_entries(entries) {
        for (Entry& entry : m_entries)
            m_attributes.push_back({entry.first, entry.second.data(), entry.second.size()});
    }
    // A copy would hold pointers into the strings of the object it was copied from. Tests can
    // still pass a braced list for a Template parameter, since it is built in place.
    Template(const Template&) = delete;
    Template& operator=(const Template&) = delete;
    CK_ATTRIBUTE* Data() { return m_attributes.data(); }
    CK_ULONG Count() const { return m_attributes.size(); }

private:
    std::vector<Entry> m_entries;
    // Points into the strings of m_entries, so neither those strings nor the vector that holds
    // them may change after construction.
    std::vector<CK_ATTRIBUTE> m_attributes;
};

// The value is made from the label, so a test can tell whose value it got: Certificate("a") has
// "DER of a". It isn't private and is therefore found without a login.
FakeToken::Object Certificate(const std::string& label) {
    return {{CKA_CLASS, Number(CKO_CERTIFICATE)},
            {CKA_TOKEN, kTrue},
            {CKA_PRIVATE, kFalse},
            {CKA_LABEL, label},
            {CKA_VALUE, "DER of " + label}};
}

// Differs from a certificate above all in CKA_PRIVATE: the table shows it only while access is
// granted with SetTableAccess(true).
FakeToken::Object PrivateKey(const std::string& label) {
    return {{CKA_CLASS, Number(CKO_PRIVATE_KEY)},
            {CKA_KEY_TYPE, Number(CKK_RSA)},
            {CKA_TOKEN, kTrue},
            {CKA_PRIVATE, kTrue},
            {CKA_LABEL, label}};
}

// The order of the members counts: the shared memory is made from the descriptor, and m_table gets
// a pointer to the shared memory. They are destroyed in reverse, so the table never outlives what
// it points to.
class ObjectTableTest : public testing::Test {
protected:
    // The fake is one instance for the whole program, so what an earlier test left in it is wiped
    // here. Access is granted to m_table only; tests that need private objects in m_sessionObjects
    // grant it themselves.
    ObjectTableTest() {
        m_token = {};
        m_shared->InitializeTable();
        m_table.SetTableAccess(true);
    }

    // Inserts only if the check of the template passed, and otherwise gives the answer of the
    // check and leaves the handle alone. Objects made here belong to owner 0; the test of a
    // session's end passes owners of its own.
    CK_RV Insert(CObjectTable& table, Template attributes, CK_OBJECT_HANDLE* handle,
                 CK_BYTE mode = CP11Object::kCreate, bool isReadWrite = true) {
        const CK_RV rv = table.CheckObjectTemplate(attributes.Data(), attributes.Count(), 0);
        return rv == CKR_OK ? table.InsertObject(handle, mode, isReadWrite) : rv;
    }

    // Runs a search to its end, which is CKR_OK with handle 0. A failure ends the loop too and
    // looks like an empty rest, so tests of failures call RetrieveObject themselves.
    static Handles Rest(CObjectTable& table, ObjectSearch& search) {
        Handles found;
        CK_OBJECT_HANDLE handle = 0;
        while (table.RetrieveObject(search, &handle) == CKR_OK && handle != 0)
            found.push_back(handle);
        return found;
    }
    // Runs a whole search with a state of its own. An empty template matches every object that the
    // table shows at the moment.
    static Handles Find(CObjectTable& table, Template attributes) {
        ObjectSearch search;
        EXPECT_EQ(table.SetFindTemplate(attributes.Data(), attributes.Count(), &search), CKR_OK);
        return Rest(table, search);
    }

    // What C_GetAttributeValue answers; "rv" and the number for a failure.
    static std::string Read(CObjectTable& table, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE_TYPE type,
                            std::size_t capacity = 100) {
        // Choosing the object, checking the login and reading follow each other, and the first
        // failure skips the rest. The object stays current afterwards even if access was refused,
        // and some tests go on with it.
        CK_RV rv = table.SetObjectHandle(handle);
        if (rv == CKR_OK)
            rv = table.CheckCurrentAccess();
        // The filler shows up in the result if the table reports a longer value than it wrote.
        std::string value(capacity, '?');
        CK_ATTRIBUTE attribute{type, value.data(), value.size()};
        if (rv == CKR_OK)
            rv = table.GetObjectAttributes(&attribute, 1, 0);
        // A value is cut to the length that the table reported: "mail" is the first 4 of 100
        // bytes. A refusal for want of a login gives "rv 257".
        return rv == CKR_OK ? value.substr(0, attribute.ulValueLen) : "rv " + std::to_string(rv);
    }

    // Empties the log while returning it, so the next check sees only what was called since.
    Calls TakeCalls() { return std::exchange(m_token.calls, {}); }

    FakeToken& m_token = FakeToken::Instance();
    // The process number keeps test programs that run side by side apart. It is fixed here, so a
    // child process that starts later still uses its parent's number and meets it in the same
    // table.
    SHARED_MEMORY_DESCRIPTOR m_descriptor{"object table test", "", std::to_string(getpid()), ""};
    std::unique_ptr<CSharedMemory> m_shared = std::make_unique<CSharedMemory>(m_descriptor);
    CObjectTable m_table{7, FakeToken::Module(), m_shared.get()};
    // Without a module, objects exist in this table alone, as those of a session do.
    CObjectTable m_sessionObjects{7, nullptr, nullptr};
};

// ---- New objects ----

TEST_F(ObjectTableTest, PlacesObjectsByTheirKind) {
    // Inserts an object and keeps the part of the handle that tells its place. If the insertion
    // fails, the handle stays 0 and the comparison fails as well.
    const auto handleOf = [&](CObjectTable& table, Template::Entry first, Template::Entry second) {
        CK_OBJECT_HANDLE handle = 0;
        EXPECT_EQ(Insert(table, {first, second}, &handle), CKR_OK);
        return handle & 0xFFFF0000; // the rest is the table's number
    };
    const Template::Entry data{CKA_CLASS, Number(CKO_DATA)}, token{CKA_TOKEN, kTrue};
    // The same kind of object gets 0x00020000 in the token's table and 0x80020000 in the one for
    // session objects, so the handles of the two tables can't be confused.
    EXPECT_EQ(handleOf(m_table, data, token), 0x00020000u);
    EXPECT_EQ(handleOf(m_sessionObjects, data, {CKA_LABEL, "x"}), 0x80020000u);
    m_sessionObjects.SetTableAccess(true);
    EXPECT_EQ(handleOf(m_sessionObjects, data, {CKA_PRIVATE, kTrue}), 0x813E0000u);
    EXPECT_EQ(handleOf(m_sessionObjects, {CKA_CLASS, Number(0x80000123)}, {CKA_PRIVATE, kTrue}),
              0x813F0000u);

    for (int i = 0; i < 15; ++i)
        m_token.Add(Certificate(std::to_string(i)));
    EXPECT_EQ(Find(m_table, {{CKA_CLASS, Number(CKO_CERTIFICATE)}}).front(), 0x01020000u);
    // The sixteenth certificate must not be dropped: the search below has to return all 16.
    m_token.Add(Certificate("one too many"));
    EXPECT_EQ(Find(m_table, {{CKA_CLASS, Number(CKO_CERTIFICATE)}}).size(), 16u);
    // The data object from the start still holds 0x00020000, so the next one gets a new handle.
    EXPECT_EQ(handleOf(m_table, data, token), 0x00040000u);
}

TEST_F(ObjectTableTest, RefusesTemplatesItCantActOn) {
    char byte = 1;
    const std::string aes = Number(CKK_AES), rsa = Number(CKK_RSA);
    const std::string privateKey = Number(CKO_PRIVATE_KEY);
    struct Case {
        std::vector<CK_ATTRIBUTE> attributes;
        CK_RV answer;
    };
    // Keeps only a pointer to the string, so it must be given named strings that live as long as
    // the cases, never the temporary that Number() returns.
    const auto of = [](CK_ATTRIBUTE_TYPE type, const std::string& value) {
        return CK_ATTRIBUTE{type, const_cast<char*>(value.data()), value.size()};
    };
    const std::string reserved = Number(5), dh = Number(CKK_X9_42_DH);
    // A null pointer is refused when a length comes with it, but an empty boolean passes. The
    // order of attributes matters: a private key class followed by an AES key type is
    // inconsistent, while the same two the other way round are accepted.
    const Case cases[] = {
        {{{CKA_CLASS, &byte, 1}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_CLASS, nullptr, 0}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_KEY_TYPE, &byte, 1}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_TOKEN, nullptr, 1}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{of(CKA_PRIVATE, aes)}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_LABEL, nullptr, 4}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_TOKEN, nullptr, 0}, {CKA_PRIVATE, &byte, 0}}, CKR_OK}, // empty counts as false
        {{of(CKA_CLASS, reserved)}, CKR_TEMPLATE_INCONSISTENT},
        {{of(CKA_CLASS, privateKey), of(CKA_KEY_TYPE, aes)}, CKR_KEY_TYPE_INCONSISTENT},
        {{of(CKA_CLASS, privateKey), of(CKA_KEY_TYPE, rsa)}, CKR_OK},
        {{of(CKA_KEY_TYPE, aes), of(CKA_CLASS, privateKey)}, CKR_OK},
        {{of(CKA_KEY_TYPE, dh)}, CKR_KEY_TYPE_INCONSISTENT},
    };
    for (const Case& test : cases) {
        // The difference of the pointers is the index of the case. It works because the loop
        // variable refers to the array's own element; with a copy it would mean nothing.
        SCOPED_TRACE(&test - cases);
        ObjectSearch search;
        const CK_ATTRIBUTE* attributes = test.attributes.data();
        EXPECT_EQ(m_table.CheckObjectTemplate(attributes, test.attributes.size(), 0), test.answer);
        // Searches must judge a template just as the check for new objects does.
        EXPECT_EQ(m_table.SetFindTemplate(attributes, test.attributes.size(), &search),
                  test.answer);
    }
}

TEST_F(ObjectTableTest, MakesTokenObjectsInTheModule) {
    CK_OBJECT_HANDLE handle = 0;
    const auto insert = [&](bool isReadWrite = true) {
        return Insert(m_table,
                      {{CKA_CLASS, Number(CKO_DATA)}, {CKA_TOKEN, kTrue}, {CKA_VALUE, "v"}},
                      &handle, CP11Object::kCreate, isReadWrite);
    };
    // A module that can't write objects is reported as a fault of the template, while other
    // failures, such as the one that follows, reach the caller unchanged.
    m_token.answers["WriteObject"] = CKR_FUNCTION_NOT_SUPPORTED;
    EXPECT_EQ(insert(), CKR_TEMPLATE_INCONSISTENT);
    m_token.answers["WriteObject"] = CKR_DEVICE_MEMORY;
    EXPECT_EQ(insert(), CKR_DEVICE_MEMORY);
    EXPECT_TRUE(m_token.objects.empty());
    m_token.answers.clear();
    TakeCalls();
    // The session's right to write is checked before the module is asked, hence the empty log.
    EXPECT_EQ(insert(false), CKR_SESSION_READ_ONLY);
    EXPECT_EQ(TakeCalls(), Calls());

    EXPECT_EQ(insert(), CKR_OK);
    EXPECT_EQ(handle, 0x00020000u); // the refused ones left no trace
    EXPECT_EQ(m_token.objects.begin()->second[CKA_VALUE], "v");
    // The module hands the new object out like any other: it is still one object.
    EXPECT_EQ(Find(m_table, {}), Handles{handle});
    // The first search may have taken the object from the module a second time. A duplicate made
    // on that way would show here.
    EXPECT_EQ(Find(m_table, {}), Handles{handle});

    // CleanObject removes the object from the token too, not only from the table, and its handle
    // is invalid from then on.
    EXPECT_EQ(m_table.CleanObject(&handle), CKR_OK);
    EXPECT_TRUE(m_token.objects.empty());
    EXPECT_EQ(m_table.SetObjectHandle(0x00020000), CKR_OBJECT_HANDLE_INVALID);
}

TEST_F(ObjectTableTest, LeavesSecretNumbersToTheToken) {
    CK_OBJECT_HANDLE handle = 0;
    // With CKA_SENSITIVE false and CKA_EXTRACTABLE true, PKCS #11 lets the exponent be read, so
    // the empty answer below isn't owed to these two attributes.
    ASSERT_EQ(Insert(m_table,
                     {{CKA_CLASS, Number(CKO_PRIVATE_KEY)},
                      {CKA_KEY_TYPE, Number(CKK_RSA)},
                      {CKA_TOKEN, kTrue},
                      {CKA_SENSITIVE, kFalse},
                      {CKA_EXTRACTABLE, kTrue},
                      {CKA_MODULUS, "n"},
                      {CKA_PRIVATE_EXPONENT, "d"}},
                     &handle),
              CKR_OK);
    EXPECT_EQ(m_token.objects.begin()->second[CKA_PRIVATE_EXPONENT], "d");
    // Once the fake has lost the exponent, a non-empty answer could only come from a copy that the
    // table kept.
    m_token.objects.begin()->second.erase(CKA_PRIVATE_EXPONENT); // no card gives it out
    EXPECT_EQ(Read(m_table, handle, CKA_PRIVATE_EXPONENT), "");
    EXPECT_EQ(Read(m_table, handle, CKA_MODULUS), "n");
}

TEST_F(ObjectTableTest, FindsNewObjectsByWhatTheCardAdded) {
    CK_OBJECT_HANDLE handle = 0;
    ASSERT_EQ(Insert(m_table, {{CKA_CLASS, Number(CKO_DATA)}, {CKA_TOKEN, kTrue}}, &handle),
              CKR_OK);
    // The attribute appears on the card after the insertion, so the table finds it only if it asks
    // the module and doesn't rely on the template it was given.
    m_token.objects[1][CKA_OBJECT_ID] = "id";
    EXPECT_EQ(Find(m_table, {{CKA_OBJECT_ID, "id"}}), Handles{handle});
}

TEST_F(ObjectTableTest, CompletesTheTemplatesOfNewKeys) {
    struct Case {
        CK_OBJECT_CLASS objectClass;
        CK_MECHANISM_TYPE mechanism;
        CK_RV answer;
        // CK_UNAVAILABLE_INFORMATION stands for a mechanism that doesn't settle the type of the
        // key, as with a derivation.
        CK_KEY_TYPE keyType;
    };
    const Case cases[] = {
        {CKO_PUBLIC_KEY, CKM_RSA_PKCS_KEY_PAIR_GEN, CKR_OK, CKK_RSA},
        {CKO_PRIVATE_KEY, CKM_EC_KEY_PAIR_GEN, CKR_OK, CKK_EC},
        {CKO_PUBLIC_KEY, CKM_AES_KEY_GEN, CKR_MECHANISM_INVALID, 0},
        {CKO_SECRET_KEY, CKM_DES3_KEY_GEN, CKR_OK, CKK_DES3},
        {CKO_SECRET_KEY, CKM_ECDH1_DERIVE, CKR_OK, CK_UNAVAILABLE_INFORMATION},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        Template label{{CKA_LABEL, "new"}};
        CK_MECHANISM mechanism{test.mechanism, nullptr, 0};
        // Every round starts with a new check, so the template that was refused in one case
        // doesn't reach the next. Completing works on the checked template and must come before
        // the insertion.
        ASSERT_EQ(m_sessionObjects.CheckObjectTemplate(label.Data(), 1, 3), CKR_OK);
        ASSERT_EQ(m_sessionObjects.CompleteObjectTemplate(test.objectClass, &mechanism),
                  test.answer);
        if (test.answer != CKR_OK)
            continue;
        CK_OBJECT_HANDLE handle = 0;
        ASSERT_EQ(m_sessionObjects.InsertObject(&handle, CP11Object::kStore, false), CKR_OK);
        m_sessionObjects.SetTableAccess(true);
        EXPECT_EQ(Read(m_sessionObjects, handle, CKA_CLASS), Number(test.objectClass));
        // A key type that the mechanism left open reads as empty and not as an error. The check
        // after this relies on that difference too: an attribute foreign to the key gives a text
        // with "rv", which isn't empty.
        EXPECT_EQ(Read(m_sessionObjects, handle, CKA_KEY_TYPE),
                  test.keyType == CK_UNAVAILABLE_INFORMATION ? "" : Number(test.keyType));
        // Only the rules of EC keys know this attribute.
        EXPECT_EQ(Read(m_sessionObjects, handle, CKA_EC_PARAMS).empty(), test.keyType == CKK_EC);
    }
    EXPECT_EQ(m_sessionObjects.CompleteObjectTemplate(CKO_DATA, nullptr),
              CKR_TEMPLATE_INCONSISTENT);
}

TEST_F(ObjectTableTest, AsksTheModuleNothingBetweenTheObjectsOfANewPair) {
    m_token.Add(PrivateKey("old"));
    // Lets the table take the old key from the module first, so that its calls don't appear in the
    // log of the new pair.
    Find(m_table, {});
    TakeCalls();
    CK_MECHANISM mechanism{CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
    CK_OBJECT_HANDLE handle = 0;
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        Template attributes{{CKA_TOKEN, kTrue}};
        ASSERT_EQ(m_table.CheckObjectTemplate(attributes.Data(), 1, 0), CKR_OK);
        ASSERT_EQ(m_table.CompleteObjectTemplate(objectClass, &mechanism), CKR_OK);
        ASSERT_EQ(m_table.InsertObject(&handle, CP11Object::kStore, true), CKR_OK);
        ASSERT_EQ(m_table.SetCurrentObject(handle), CKR_OK);
    }
    // One write for each key and nothing else: neither the second insertion nor the choice of the
    // current object may start a search or a read.
    EXPECT_EQ(TakeCalls(), (Calls{"WriteObject", "WriteObject"}));
    CK_OBJECT_HANDLE tokenObject = 0;
    EXPECT_EQ(m_table.GetCurrentObjectHandle(&tokenObject), CKR_OK);
    // This is the module's own handle and not the table's: the old key is 1, the public key 2 and
    // the private key 3.
    EXPECT_EQ(tokenObject, 3u);
}

// ---- Attributes ----

TEST_F(ObjectTableTest, ReadsAttributesWhenTheyAreAskedFor) {
    // Marks the value as one that isn't read along with the others when the object is found.
    m_token.large = {CKA_VALUE};
    m_token.Add(Certificate("mail"));
    const CK_OBJECT_HANDLE handle = Find(m_table, {}).at(0);
    TakeCalls();
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "mail");
    EXPECT_EQ(TakeCalls(), Calls());
    // The buffer of 3 bytes is too small for the 11 bytes of "DER of mail". This read and the next
    // cost two module calls together, so the value is fetched once and kept.
    EXPECT_EQ(Read(m_table, handle, CKA_VALUE, 3), "rv " + std::to_string(CKR_BUFFER_TOO_SMALL));
    EXPECT_EQ(Read(m_table, handle, CKA_VALUE), "DER of mail");
    EXPECT_EQ(TakeCalls(), (Calls{"ReadObject", "ReadObject"})); // its length, its value
    EXPECT_EQ(Read(m_table, handle, CKA_URL), "");               // the module has none

    // Every attribute is answered, whatever became of the one before it.
    std::string label(10, '?');
    // The first buffer is too small, the second attribute doesn't belong to certificates, and only
    // the third can be filled. The return code tells of the first failure, so callers must look at
    // each length.
    CK_ATTRIBUTE attributes[] = {{CKA_VALUE, label.data(), 1},
                                 {CKA_MODULUS, nullptr, 0},
                                 {CKA_LABEL, label.data(), label.size()}};
    EXPECT_EQ(m_table.GetObjectAttributes(attributes, 3, 0), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(attributes[1].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    EXPECT_EQ(label.substr(0, attributes[2].ulValueLen), "mail");
}

TEST_F(ObjectTableTest, ChangesCardAndCopyTogether) {
    m_token.Add(Certificate("old"));
    const CK_OBJECT_HANDLE handle = Find(m_table, {}).at(0);
    const auto update = [&](Template attributes, bool isReadWrite = true) {
        EXPECT_EQ(m_table.SetObjectHandle(handle), CKR_OK);
        return m_table.UpdateObjectAttributes(attributes.Data(), attributes.Count(), isReadWrite);
    };
    TakeCalls();
    EXPECT_EQ(update({{CKA_LABEL, "new"}}, false), CKR_SESSION_READ_ONLY);
    // One attribute that can't be changed refuses the whole template. The empty log shows that
    // this is settled before anything is written, so the label isn't changed halfway.
    EXPECT_EQ(update({{CKA_LABEL, "new"}, {CKA_VALUE, "x"}}), CKR_ATTRIBUTE_READ_ONLY);
    EXPECT_EQ(TakeCalls(), Calls());
    m_token.answers["WriteObject"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(update({{CKA_LABEL, "new"}}), CKR_DEVICE_ERROR);
    // The table's copy may change only after the card has accepted the write, or the two would
    // differ from here on.
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "old");
    m_token.answers.clear();
    EXPECT_EQ(update({{CKA_LABEL, "new"}}), CKR_OK);
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "new");
    EXPECT_EQ(m_token.objects[1][CKA_LABEL], "new");
}

TEST_F(ObjectTableTest, PrivateObjectsNeedTheLogin) {
    m_token.Add(PrivateKey("signature"));
    const CK_OBJECT_HANDLE handle = Find(m_table, {}).at(0);
    m_table.SetTableAccess(false);
    const std::string refused = "rv " + std::to_string(CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), refused);
    // Acts on the key that Read made current before it was refused.
    EXPECT_EQ(m_table.RemoveObject(true), CKR_USER_NOT_LOGGED_IN);
    Template label{{CKA_LABEL, "x"}};
    EXPECT_EQ(m_table.UpdateObjectAttributes(label.Data(), 1, true), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(Find(m_table, {}), Handles());
    EXPECT_EQ(Find(m_table, {{CKA_PRIVATE, kTrue}}), Handles());

    // The card denies the object now, which must not lose it.
    CSharedMemory other(m_descriptor);
    other.InitializeTable();
    // A second user of the same shared table plays another process that reports a change, which
    // makes m_table read the object again.
    other.SetObjectModifiedState(other.FindFreeObjectIndex(1), kObjectChanged);
    m_token.answers["ReadObject"] = CKR_OBJECT_HANDLE_INVALID;
    // The missing login must be reported, although the module would now call the handle invalid.
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), refused);
    m_table.SetTableAccess(true);
    // Access alone doesn't bring the object back while the module refuses to read it. Its entry
    // has to stay, since the same handle is expected once the module answers again.
    EXPECT_EQ(Find(m_table, {}), Handles());
    m_token.answers.clear();
    EXPECT_EQ(Find(m_table, {}), Handles{handle});
}

TEST_F(ObjectTableTest, KeysThatTheCardLostLeaveTheirPlaces) {
    constexpr CK_ULONG kPlaces = 15;
    for (CK_ULONG i = 0; i < kPlaces; ++i)
        m_token.Add(PrivateKey("old"));
    ASSERT_EQ(Find(m_table, {}).size(), kPlaces);
    EXPECT_FALSE(m_table.HasRoomFor(CKO_PRIVATE_KEY));
    m_token.objects.clear();
    // The shared table is the way to learn of a change; emptying the fake alone tells m_table
    // nothing.
    m_shared->RefreshTable();
    m_table.SetTableAccess(false);
    EXPECT_FALSE(m_table.HasRoomFor(CKO_PRIVATE_KEY)) << "they may be hidden only";
    m_table.SetTableAccess(true);
    // With access granted, keys that the module no longer knows are really gone, and their places
    // can be given away.
    EXPECT_TRUE(m_table.HasRoomFor(CKO_PRIVATE_KEY));
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(Find(m_table, {}), Handles());
    // The searches before this may still have dealt with the lost keys. From now on a search costs
    // a single FindObject and no reads.
    TakeCalls();
    EXPECT_EQ(Find(m_table, {}), Handles());
    EXPECT_EQ(TakeCalls(), Calls{"FindObject"}) << "and are forgotten";
}

TEST_F(ObjectTableTest, RemovesObjects) {
    FakeToken::Object fixed = Certificate("fixed");
    // The object itself forbids its removal, which is answered even though the session may write.
    fixed[CKA_DESTROYABLE] = kFalse;
    m_token.Add(fixed);
    m_token.Add(Certificate("old"));
    const Handles found = Find(m_table, {});
    ASSERT_EQ(found.size(), 2u);
    m_table.SetObjectHandle(found[0]);
    EXPECT_EQ(m_table.RemoveObject(true), CKR_ACTION_PROHIBITED);
    m_table.SetObjectHandle(found[1]);
    EXPECT_EQ(m_table.RemoveObject(false), CKR_SESSION_READ_ONLY);
    m_token.answers["DestroyObject"] = CKR_DEVICE_ERROR;
    EXPECT_EQ(m_table.RemoveObject(true), CKR_DEVICE_ERROR);
    m_token.answers.clear();
    // The object is still current after the failed attempt, so the removal can be repeated without
    // choosing it again.
    EXPECT_EQ(m_table.RemoveObject(true), CKR_OK);
    EXPECT_EQ(m_token.objects.count(2), 0u);
    EXPECT_EQ(m_table.SetObjectHandle(found[1]), CKR_OBJECT_HANDLE_INVALID);
    for (CK_OBJECT_HANDLE next = 7; next < 7 + 30; ++next) { // until all places were taken twice
        // The fake gets a handle that it hasn't handed out before, so the next search takes the
        // certificate for a new object.
        m_token.objects[next] = Certificate("new");
        const Handles left = Find(m_table, {{CKA_LABEL, "new"}});
        ASSERT_EQ(left.size(), 1u);
        EXPECT_EQ(m_table.SetObjectHandle(found[1]), CKR_OBJECT_HANDLE_INVALID)
            << "who still has it must not get another object";
        m_table.SetObjectHandle(left[0]);
        EXPECT_EQ(m_table.RemoveObject(true), CKR_OK);
    }

    // The end of a session takes its own objects only.
    CK_OBJECT_HANDLE handles[2] = {};
    Template data{{CKA_CLASS, Number(CKO_DATA)}};
    for (const CK_SESSION_HANDLE owner : {0x10, 0x20}) {
        m_sessionObjects.CheckObjectTemplate(data.Data(), 1, owner);
        // The division turns the owners into indexes: 0x10 / 0x20 is 0 and 0x20 / 0x20 is 1.
        m_sessionObjects.InsertObject(&handles[owner / 0x20], CP11Object::kCreate, false);
    }
    m_sessionObjects.CleanTable(0x10);
    EXPECT_EQ(Find(m_sessionObjects, {}), Handles{handles[1]});
}

// ---- Searches ----

TEST_F(ObjectTableTest, SessionsSearchSideBySide) {
    m_token.Add(Certificate("a"));
    m_token.Add(PrivateKey("b"));
    m_token.Add(Certificate("c"));
    m_token.Add(PrivateKey("d"));
    const auto labels = [&](const Handles& handles) {
        std::string text;
        for (const CK_OBJECT_HANDLE handle : handles)
            text += Read(m_table, handle, CKA_LABEL);
        return text;
    };

    Template certificates{{CKA_CLASS, Number(CKO_CERTIFICATE)}};
    Template keyB{{CKA_LABEL, "b"}};
    ObjectSearch first, second, third;
    // All three searches start while the table is still empty, so none has a head start and each
    // must learn of the objects as they come in.
    m_table.SetFindTemplate(certificates.Data(), 1, &first);
    m_table.SetFindTemplate(keyB.Data(), 1, &second);
    m_table.SetFindTemplate(nullptr, 0, &third);
    CK_OBJECT_HANDLE handle = 0;
    ASSERT_EQ(m_table.RetrieveObject(first, &handle), CKR_OK);
    EXPECT_EQ(labels({handle}), "a");
    // The others see what the first has taken from the module, and it sees what they take.
    EXPECT_EQ(labels(Rest(m_table, second)), "b");
    // The second search ran to its end and so went past c, which must not cost the first one its
    // match.
    EXPECT_EQ(labels(Rest(m_table, first)), "c");
    EXPECT_EQ(labels(Rest(m_table, third)), "abcd");
    TakeCalls();
    // Certificates have lower handles than private keys, so a and c come before b and d, although
    // the module has them in the order a, b, c, d.
    EXPECT_EQ(labels(Find(m_table, {})), "acbd"); // all here: by their places
    EXPECT_EQ(TakeCalls(), Calls{"FindObject"});
}

TEST_F(ObjectTableTest, ARefreshDuringASearchLosesNothing) {
    m_token.Add(Certificate("a"));
    const Handles found = Find(m_table, {});
    ObjectSearch search;
    m_table.SetFindTemplate(nullptr, 0, &search);
    CK_OBJECT_HANDLE handle = 0;
    m_table.RetrieveObject(search, &handle);
    // The fake hands each object out once until this list is cleared, so the next search meets the
    // same certificate again.
    m_token.handedOut.clear(); // the module reads the card anew
    m_shared->RefreshTable();
    // The search has returned the certificate already and must not return it twice after the
    // refresh.
    EXPECT_EQ(Rest(m_table, search), Handles());
    EXPECT_EQ(Find(m_table, {}), found);

    // When only the search makes it look at the card.
    m_token.objects[1][CKA_LABEL] = "b";
    m_token.handedOut.clear();
    // No refresh was announced this time. The table must renew its copy when the module hands the
    // object out again, and must keep the handle.
    EXPECT_EQ(Find(m_table, {{CKA_LABEL, "b"}}), found);
}

TEST_F(ObjectTableTest, ComparesValuesThatWereNotReadYet) {
    m_token.large = {CKA_VALUE};
    m_token.Add(Certificate("a"));
    m_token.Add(Certificate("b"));
    // A value that hasn't been read yet must not pass for an empty one.
    EXPECT_EQ(Find(m_table, {{CKA_VALUE, ""}}).size(), 0u);
    EXPECT_EQ(Find(m_table, {{CKA_VALUE, "DER of b"}}).size(), 1u);
    TakeCalls();
    EXPECT_EQ(Find(m_table, {{CKA_VALUE, "DER of a"}}).size(), 1u);
    // The values were read for the searches before and kept, so no ReadObject follows.
    EXPECT_EQ(TakeCalls(), Calls{"FindObject"});
}

// Neither is it taken for an empty one, nor does it keep others from being found.
TEST_F(ObjectTableTest, AsksAgainForWhatCouldNotBeRead) {
    m_token.large = {CKA_VALUE};
    for (const char* const label : {"a", "b"}) {
        FakeToken::Object certificate = Certificate(label);
        certificate[CKA_ISSUER] = "issuer";
        m_token.Add(certificate);
    }
    // Each pair names an object by its handle at the module and an attribute that can't be read
    // from it.
    m_token.unreadable = {{1, CKA_ISSUER}, {1, CKA_VALUE}};
    const Handles all = Find(m_table, {});
    ASSERT_EQ(all.size(), 2u);
    // The object whose issuer is unknown is left out, but the search goes on and finds the other.
    EXPECT_EQ(Find(m_table, {{CKA_ISSUER, "issuer"}}), Handles{all[1]});
    EXPECT_EQ(Find(m_table, {{CKA_VALUE, "DER of b"}}), Handles{all[1]});
    const std::string failed = "rv " + std::to_string(CKR_FUNCTION_FAILED);
    EXPECT_EQ(Read(m_table, all[0], CKA_ISSUER), failed);
    std::string label(10, '?');
    CK_ATTRIBUTE attributes[] = {{CKA_VALUE, nullptr, 0}, {CKA_LABEL, label.data(), label.size()}};
    // The object is still current from the read above. The failure of its value must not keep the
    // label from being filled in.
    EXPECT_EQ(m_table.GetObjectAttributes(attributes, 2, 0), CKR_FUNCTION_FAILED);
    EXPECT_EQ(attributes[0].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    EXPECT_EQ(label.substr(0, attributes[1].ulValueLen), "a");

    m_token.unreadable.clear();
    // The failure wasn't stored as an answer: both certificates match as soon as the module can
    // read them.
    EXPECT_EQ(Find(m_table, {{CKA_ISSUER, "issuer"}}), all);
    EXPECT_EQ(Read(m_table, all[0], CKA_VALUE), "DER of a");
}

TEST_F(ObjectTableTest, ShowsObjectsWithAttributesThatItDoesntKnow) {
    // A modulus doesn't belong to a secret key. Such an attribute is no reason to hide an object
    // that is on the card.
    m_token.Add({{CKA_CLASS, Number(CKO_SECRET_KEY)},
                 {CKA_KEY_TYPE, Number(0x40)},
                 {CKA_TRUSTED, kTrue},
                 {CKA_MODULUS, "?"}});
    const Handles found = Find(m_table, {{CKA_CLASS, Number(CKO_SECRET_KEY)}});
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(Read(m_table, found[0], CKA_TRUSTED), kTrue);
}

TEST_F(ObjectTableTest, VendorObjectsAreFoundWhetherPrivateOrNot) {
    m_sessionObjects.SetTableAccess(true);
    CK_OBJECT_HANDLE hidden = 0, open = 0;
    const Template::Entry vendorClass{CKA_CLASS, Number(CKO_VENDOR_DEFINED)};
    Insert(m_sessionObjects, {vendorClass, {CKA_PRIVATE, kTrue}}, &hidden);
    Insert(m_sessionObjects, {vendorClass, {CKA_PRIVATE, kFalse}}, &open);
    // The private object was made first but is listed last, so the order comes from the places and
    // not from the time of creation.
    EXPECT_EQ(Find(m_sessionObjects, {vendorClass}), (Handles{open, hidden}));
    m_sessionObjects.SetTableAccess(false);
    EXPECT_EQ(Find(m_sessionObjects, {vendorClass}), Handles{open});
}

TEST_F(ObjectTableTest, ACardFailureIsNoEmptyResult) {
    m_token.Add(Certificate("a"));
    struct Case {
        const char* function;
        CK_RV fails;
        CK_RV answer;
    };
    // Failures of the device reach the caller, while others, such as CKR_PIN_EXPIRED, just end the
    // search as if nothing more were there.
    for (const Case& test : {Case{"FindObject", CKR_DEVICE_REMOVED, CKR_DEVICE_REMOVED},
                             Case{"FindObject", CKR_PIN_EXPIRED, CKR_OK},
                             Case{"ReadObject", CKR_DEVICE_ERROR, CKR_DEVICE_ERROR},
                             Case{"ReadObject", CKR_GENERAL_ERROR, CKR_OK}}) {
        SCOPED_TRACE(test.fails);
        m_token.answers = {{test.function, test.fails}};
        ObjectSearch search;
        // Any value but 0 will do: it shows that the handle is set to 0 even when the call fails.
        CK_OBJECT_HANDLE handle = 99;
        m_table.SetFindTemplate(nullptr, 0, &search);
        EXPECT_EQ(m_table.RetrieveObject(search, &handle), test.answer);
        EXPECT_EQ(handle, 0u);
    }
    // The module won't hand it out again: it was kept in mind.
    m_token.answers.clear();
    EXPECT_EQ(Find(m_table, {}).size(), 1u);

    CObjectTable noModule(7, nullptr, nullptr);
    EXPECT_EQ(Find(noModule, {}), Handles());
}

// ---- Other processes ----

TEST_F(ObjectTableTest, SeesWhatAnotherProcessDoes) {
    m_token.Add(Certificate("old"));
    const CK_OBJECT_HANDLE handle = Find(m_table, {}).at(0);
    test::ChildProcess other([this](const test::ChildProcess::Parent& test) {
        CSharedMemory shared(m_descriptor);
        shared.InitializeTable();
        CObjectTable table(7, FakeToken::Module(), &shared);
        // The child has its own copy of the fake and so must make it hand out the certificate
        // again for its new table.
        m_token.handedOut.clear();
        const Handles found = Find(table, {});
        Template label{{CKA_LABEL, "new"}};
        table.SetObjectHandle(found.at(0));
        // The results travel as characters because a failed expectation in the child wouldn't be
        // seen by the parent.
        test.Report(table.UpdateObjectAttributes(label.Data(), 1, true) == CKR_OK ? '+' : '-');
        test.Wait();
        test.Report(table.RemoveObject(true) == CKR_OK ? '+' : '-');
        // Keeps the child and its shared memory alive until the parent has made its last checks.
        test.Wait();
        return 0;
    });
    ASSERT_EQ(other.Next(), '+');
    // The child changed only its own copy of the fake, so the parent's copy is changed by hand.
    // This must wait for the report, after which the news is in the shared table.
    m_token.objects[1][CKA_LABEL] = "new"; // it is the same card
    m_token.objects[1][CKA_VALUE] = "";
    // A search for a free place must not use the news up.
    CK_OBJECT_HANDLE data = 0;
    Insert(m_table, {{CKA_CLASS, Number(CKO_CERTIFICATE)}, {CKA_TOKEN, kTrue}}, &data,
           CP11Object::kStore);
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "new");
    EXPECT_EQ(Read(m_table, handle, CKA_VALUE), "");
    TakeCalls();
    // The news has been used by now, so the read is answered from the copy without a call.
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "new");
    EXPECT_EQ(TakeCalls(), Calls());

    other.Tell();
    ASSERT_EQ(other.Next(), '+');
    // The fake on this side still has the certificate, so only the shared table can have told of
    // the removal.
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "rv " + std::to_string(CKR_OBJECT_HANDLE_INVALID));
    EXPECT_EQ(Find(m_table, {{CKA_LABEL, "new"}}).size(), 1u) << "only the module knows";
    m_token.objects.clear();
    m_shared->RefreshTable();
    EXPECT_EQ(Find(m_table, {{CKA_LABEL, "new"}}), Handles());
    EXPECT_EQ(Read(m_table, handle, CKA_LABEL), "rv " + std::to_string(CKR_OBJECT_HANDLE_INVALID));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ObjectTableTest, HandlesOutlastAChangeOfTheCard) {
    m_token.Add(Certificate("first"));
    m_token.Add(Certificate("second"));
    const Handles handles = Find(m_table, {});
    m_token.objects.erase(1);
    m_token.handedOut.clear(); // the module reads the card anew
    m_shared->RefreshTable();
    // Neither a new object nor a search gives a handle to another object.
    CK_OBJECT_HANDLE created = 0;
    // The first certificate has left a gap, and the new one must not be reached through the handle
    // that belonged to it.
    Insert(m_table, {{CKA_CLASS, Number(CKO_CERTIFICATE)}, {CKA_TOKEN, kTrue}}, &created,
           CP11Object::kStore);
    Find(m_table, {});
    EXPECT_EQ(Read(m_table, handles.at(1), CKA_LABEL), "second");
    EXPECT_EQ(m_table.SetObjectHandle(handles.at(0)), CKR_OBJECT_HANDLE_INVALID);
    // Without an owner, the call drops every object from the table, even one that is still on the
    // card.
    m_table.CleanTable();
    EXPECT_EQ(m_table.SetObjectHandle(handles.at(1)), CKR_OBJECT_HANDLE_INVALID);
}

} // namespace
