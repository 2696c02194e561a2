/*
 * Runs binding, searching and reading against a card that exists only as a map from paths to
 * octets. The fixture writes that card with the library's own encoders, and SelectFile and
 * ReadBinary serve it to the code under test. Tests damage or replace files in the map, before
 * binding or after it, since directory files are read only when objects are first asked for. The
 * last part checks EnvelopedData against messages made by OpenSSL and needs no card.
 */
#include "P15ASN1Codec/Unused/binding.h"

#include <gtest/gtest.h>
#include <openssl/cms.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Der.h"
#include "P15ASN1Codec/Unused/card.h"
#include "P15ASN1Codec/Unused/configuration.h"
#include "P15ASN1Codec/Unused/path-text.h"
#include "TestCertificate.h"

namespace {

using test::Bytes;
using test::Owned;

Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

template <class Octets>
Bytes ToBytes(const Octets& octets) {
    return Bytes(octets.data(), octets.data() + octets.size());
}
Bytes ToBytes(const DerRecord& der) {
    return Bytes(der.value, der.value + der.length);
}

P15Path Path(const char* text) {
    P15Path path;
    EXPECT_EQ(cc_format_path(text, &path), 0);
    return path;
}

P15Id Id(const char* hex) {
    P15Id id;
    EXPECT_EQ(cc_pkcs15_format_id(hex, &id), 0);
    return id;
}

// The terminating zero isn't copied: the label of a new object must be zeroed and longer than the
// text.
cc_pkcs15_object Labelled(const char* label) {
    cc_pkcs15_object object;
    std::copy_n(label, std::strlen(label), object.label);
    return object;
}

Bytes MakeCertificate() {
    const test::Key key(EVP_EC_gen("P-256"));
    const auto certificate = test::MakeCertificate({key.get()});
    return test::FromHex(test::WrittenByOpenSsl(certificate.get(), i2d_X509));
}

// --- A card in memory ----------------------------------------------------------------------------

const std::string kApplication = "3f005015";
// SelectFile turns this name into the path above, as a card does when an application is selected
// by its name.
const char* const kApplicationName = "a000000063504b43532d3135";

// The whole state of the card. A test can copy it, damage the original and assign the copy back to
// get an intact card again.
struct Files {
    std::map<std::string, Bytes> contents; // by path; those of directories are empty
    std::string selected;
};

Files& FilesOf(cc_card* card) {
    return *static_cast<Files*>(card->connection->driverData);
}

// Stands for the card's SELECT. A file identifier is appended to the path selected last: after
// 3f005015, the identifier 4401 leads to 3f0050154401. Other paths are looked up as they are.
int SelectFile(cc_card* card, const P15Path* path, FileRecord** out) {
    Files& files = FilesOf(card);
    std::string name = cc_print_path(path);
    if (path->type == PATH_FILE_ID)
        name = files.selected + name;
    else if (name == kApplicationName)
        name = kApplication;
    const auto file = files.contents.find(name);
    if (file == files.contents.end())
        return CC_ERROR_FILE_NOT_FOUND;
    // Set only once the file is found, so a failed selection leaves the former one in force.
    // Directories get the same kind of record as files, with size 0.
    files.selected = name;
    *out = cc_file_new();
    (*out)->type = kWorkingEf;
    (*out)->efStructure = kTransparentEf;
    (*out)->size = file->second.size();
    return 0;
}

// Reads from the file selected last. At most the rest of the file is given: of five octets, a
// request for ten at index 3 gets two. An index right at the end gives 0, one behind it an error.
int ReadBinary(cc_card* card, unsigned index, std::uint8_t* out, std::size_t length,
               unsigned long) {
    const Files& files = FilesOf(card);
    const Bytes& content = files.contents.at(files.selected);
    if (index > content.size())
        return CC_ERROR_INVALID_ARGUMENTS;
    length = std::min(length, content.size() - index);
    std::copy_n(content.data() + index, length, out);
    return static_cast<int>(length);
}

class BindingTest : public testing::Test {
protected:
    // The card works on m_files itself through driverData, so a test can change files while a card
    // is bound. Only the two operations that reading needs are replaced.
    BindingTest() {
        m_connection.operations.select_file = SelectFile;
        m_connection.operations.read_binary = ReadBinary;
        m_connection.driverData = &m_files;
        m_card.context = &m_context;
        m_card.connection = &m_connection;
        m_card.applicationCount = -1;
        WriteCard();
    }
    // The list of applications and the record of the directory file hang on the card and its
    // connection, not on the bound card, so they are freed here.
    ~BindingTest() override {
        cc_free_apps(&m_card);
        cc_file_free(m_connection.efDir);
    }

    // The name is a path below the application, and the empty one is the application's directory.
    // A file that isn't there yet is created.
    Bytes& File(const std::string& name) { return m_files.contents[kApplication + name]; }

    // Builds the objects in memory and encodes them into files. The tests thus read back what the
    // encoders wrote, except for the files given as DER below.
    void WriteCard() {
        const BoundP15Card card(cc_pkcs15_card_new());
        // The directories must exist before AddObjects, or each object would land in a directory
        // with the made-up path of synthetic.cpp. Private keys get 4401, the next types the
        // following numbers.
        for (int type :
             {DF_PRIVATE_KEYS, DF_PUBLIC_KEYS, DF_CERTIFICATES, DF_DATA_OBJECTS, DF_AUTH_OBJECTS}) {
            const P15Path path = Path(("i440" + std::to_string(type + 1)).c_str());
            cc_pkcs15_add_df(card.get(), type, &path, nullptr);
        }
        AddObjects(card.get());

        // Without this entry, selecting the application's directory would fail.
        File("") = {};
        OwnedOctets content;
        EXPECT_EQ(cc_pkcs15_encode_odf(nullptr, card.get(), content.Out(), content.OutLength()), 0);
        // The octets of 00 behind the content stand for the unused rest of a file, at which a
        // parser has to stop. The directory files below get one for the same reason.
        File("5031") = ToBytes(content) + Bytes(20);
        for (DfRecord* df = card->dfList; df; df = df->next) {
            EXPECT_EQ(
                cc_pkcs15_encode_df(nullptr, card.get(), df, content.Out(), content.OutLength()),
                0);
            File(cc_print_path(&df->path)) = ToBytes(content) + Bytes(1);
        }
        // Version, serial number, label and flags. The flags are a bit string with 6 unused bits,
        // so 40 sets its second bit, which the first test expects as TOKEN_LOGIN_REQUIRED.
        File("5032") = Der("30(02(00) 04(0102) 80('Tok') 03(0640))");
        // The file is ten octets longer than its certificate, so a reader has to cut it to the
        // encoded length.
        File("4500") = m_certificate + Bytes(10);
        File("4501") = Der("0102030405");
        // An RSA public key with the modulus 0x23 and the exponent 3.
        File("4502") = Der("30(02(23) 02(03))");
        // The private value 0x85 needs a leading 00, or DER would make it negative. ReadsKeys
        // expects that octet again after encoding.
        File("4503") = Der("02(0085)");
    }

    // The tests' expectations rest on these identifiers, usages and references. The records are
    // reused from object to object, so what isn't set again carries over to the next.
    void AddObjects(P15CardRecord* card) {
        KeyInfoRecord key;
        key.id = Id("01");
        key.usage = 0x4;
        key.keyReference = 1;
        key.path = Path("i4503");
        cc_pkcs15_object object = Labelled("sign");
        cc_pkcs15syn_add_rsa_prkey(card, &object, &key);
        key.id = Id("02");
        key.usage = 0x2;
        key.keyReference = 2;
        // Makes this key readable, while "sign" before it keeps the default and is refused. The
        // path is still that of "sign", so a search by path finds both.
        key.native = 0;
        object = Labelled("decrypt");
        // There is no helper for DSA keys, so the general function is called, and the access flags
        // stay 0.
        cc_pkcs15syn_object_add(card, OBJECT_PRIVATE_DSA_KEY, &object, &key);
        // The public key keeps the identifier 02 and the usage 0x2 of "decrypt", so searches for
        // either can find both.
        key.path = Path("i4502");
        object = Labelled("public");
        cc_pkcs15syn_add_rsa_pubkey(card, &object, &key);

        CertInfoRecord certificate;
        certificate.id = Id("01");
        certificate.path = Path("i4500");
        object = Labelled("certificate");
        cc_pkcs15syn_add_x509_cert(card, &object, &certificate);
        certificate.id = Id("03");
        // An empty path with a value makes a certificate that is stored in the directory file
        // itself. The value only points to m_certificate; adding the object makes a copy of it.
        certificate.path = {};
        certificate.value = {m_certificate.data(), m_certificate.size()};
        object = Labelled("direct");
        cc_pkcs15syn_add_x509_cert(card, &object, &certificate);

        DataObjectInfoRecord data;
        cc_format_oid(&data.applicationId, "1.2.3");
        // Index 1 and count 3 select the middle of the five octets in 4501.
        data.path = Path("i4501");
        data.path.index = 1;
        data.path.count = 3;
        object = Labelled("data");
        cc_pkcs15syn_add_data_object(card, &object, &data);

        PinInfoRecord pin;
        pin.authId = Id("01");
        pin.reference = 1;
        object = Labelled("PIN");
        cc_pkcs15syn_add_pin_obj(card, &object, &pin);
        // The identifier 02 and the reference 2 are also those of "decrypt", which lets a search
        // show that it crosses classes.
        pin.authId = Id("02");
        pin.reference = 2;
        pin.flags = PIN_SO;
        object = Labelled("SO PIN");
        cc_pkcs15syn_add_pin_obj(card, &object, &pin);
    }

    // Binds and checks what holds for each outcome: a card is returned exactly on success, and no
    // lock on the connection is left, also after an error.
    BoundP15Card Bind(int expected = 0) {
        P15CardRecord* card = nullptr;
        EXPECT_EQ(cc_pkcs15_bind(&m_card, &card), expected);
        EXPECT_EQ(card != nullptr, expected == 0);
        EXPECT_EQ(m_connection.lockCount, 0);
        return BoundP15Card(card);
    }

    Bytes m_certificate = MakeCertificate();
    Files m_files;
    CodecContext m_context;
    CardConnection m_connection;
    cc_card m_card;
};

// --- Binding -------------------------------------------------------------------------------------

TEST_F(BindingTest, FindsTheApplication) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    EXPECT_STREQ(card->bound->info.label, "Tok");
    EXPECT_STREQ(card->bound->info.serialNumber, "0102");
    // The file has version 0, and the library counts from 1.
    EXPECT_EQ(card->bound->info.version, 1);
    EXPECT_EQ(card->bound->info.flags, unsigned{TOKEN_LOGIN_REQUIRED});
    // Without an array for the results, the call only counts: PIN and SO PIN.
    EXPECT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_CLASS_AUTH, nullptr, 0), 2);
}

TEST_F(BindingTest, FollowsTheApplicationsEntry) {
    // The application by its name only; TokenInfo elsewhere, and a file of free space.
    m_files.contents["3f002f00"] =
        Der("61(4F(A000000063504B43532D3135) 73(A0(04(3F004600)) A1(04(3F0050155033))))");
    // The copy must be made before the file is removed. After that, the label can only come from
    // the place that the entry names.
    m_files.contents["3f004600"] = File("5032");
    m_files.contents.erase(kApplication + "5032");
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    EXPECT_STREQ(card->bound->info.label, "Tok");
    EXPECT_STREQ(cc_print_path(&card->bound->unusedSpace->path), "3f0050155033");
    // The entry names no other object directory, so the one at 5031 must still be used.
    EXPECT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_CLASS_CERTIFICATE, nullptr, 0), 2);
}

TEST_F(BindingTest, RefusesDamagedCards) {
    // An empty file name stands for the application's directory. In the fourth row a whole entry
    // comes before a cut one, which must not be enough to accept the card. The last row has a
    // version but nothing after it.
    const struct {
        const char* file;
        const char* content; // null: there is no such file
        int result;
    } kRows[] = {{"", nullptr, CC_ERROR_FILE_NOT_FOUND},
                 {"5031", nullptr, CC_ERROR_FILE_NOT_FOUND},
                 {"5031", "A0", CC_ERROR_PKCS15_APP_NOT_FOUND},
                 {"5031", "A006300404024401 A0063004", CC_ERROR_PKCS15_APP_NOT_FOUND},
                 {"5032", "3000", CC_ERROR_PKCS15_APP_NOT_FOUND},
                 {"5032", "3003020100", CC_ERROR_ASN1_OBJECT_NOT_FOUND}};
    const Files whole = m_files;
    for (const auto& row : kRows) {
        SCOPED_TRACE(std::string(row.file) + " " + (row.content ? row.content : "none"));
        // Each row starts from the whole card, or the damage of the rows before would decide the
        // result.
        m_files = whole;
        if (row.content)
            File(row.file) = Der(row.content);
        else
            m_files.contents.erase(kApplication + row.file);
        Bind(row.result);
    }
}

// Walks through the settings step by step, each step changing one thing, so the order of the calls
// matters.
TEST_F(BindingTest, TakesACardWithoutDirectoryWhereSettingsSaySo) {
    const Owned<ConfigurationContext, ccconf_free> settings(ccconf_new(nullptr));
    ConfigurationList name{const_cast<char*>("pkcs15"), nullptr};
    ConfigurationBlock* const pkcs15 =
        ccconf_block_add(settings.get(), nullptr, "framework", &name);
    m_context.configuration = settings.get();
    m_context.blocks = &settings->root;
    m_context.blockCount = 1;
    const Files whole = m_files;
    m_files.contents.clear();
    Bind(CC_ERROR_FILE_NOT_FOUND);
    // The block may be empty: that it exists is enough for a card without any files to be
    // accepted.
    ccconf_block_add(settings.get(), pkcs15, "synthesize", nullptr);
    EXPECT_TRUE(Bind());

    m_files = whole;
    // With the files back, the directory is preferred although synthesis is allowed.
    EXPECT_STREQ(Bind()->bound->info.label, "Tok");
    ccconf_put_bool(pkcs15, "try_synthesis_first", 1);
    // A synthesized card has no label, which shows that the directory wasn't used even though it
    // is there.
    EXPECT_EQ(Bind()->bound->info.label, nullptr);
    // This setting overrides the other: synthesis stays off although it should be tried first.
    ccconf_put_bool(pkcs15, "enable_pkcs15_synthesis", 0);
    EXPECT_STREQ(Bind()->bound->info.label, "Tok");
}

// --- Objects -------------------------------------------------------------------------------------

TEST_F(BindingTest, SearchesObjects) {
    const P15Id id = Id("01");
    const P15Path path = Path("i4503");
    ObjectIdRecord application;
    cc_format_oid(&application, "1.2.3");
    // Makes a search key from the classes and a function that sets the other criteria; those left
    // alone don't restrict the search.
    const auto key = [](unsigned classes, auto set) {
        SearchKey made;
        made.classes = classes;
        set(made);
        return made;
    };
    // The classes are a set of bits: 0x02 for private keys, 0x04 for public keys, 0x40 for PINs,
    // and 0x76 for all classes on this card. The expected labels are in the order of the
    // directories and of the objects in them, so the order of the results is tested as well. An
    // identifier also matches the authId of a PIN, which is why "PIN" is found with 01.
    const struct {
        SearchKey key;
        const char* found;
    } kRows[] = {
        {key(0x76, [](SearchKey&) {}), "sign,decrypt,public,certificate,direct,data,PIN,SO PIN,"},
        {key(0x76, [&](SearchKey& k) { k.id = &id; }), "sign,certificate,PIN,"},
        {key(0x76, [&](SearchKey& k) { k.applicationId = &application; }), "data,"},
        {key(0x76, [&](SearchKey& k) { k.path = &path; }), "sign,decrypt,"},
        {key(0x02, [](SearchKey& k) { k.type = OBJECT_PRIVATE_DSA_KEY; }), "decrypt,"},
        {key(0x06, [](SearchKey& k) { k.usageMask = k.usage = 0x3; }), "decrypt,public,"},
        {key(0x40, [](SearchKey& k) { k.flagsMask = PIN_SO; }), "PIN,"},
        {key(0x42,
             [](SearchKey& k) {
                 // References are compared only with this set, since 0 can be a reference, too. A
                 // key and a PIN with the reference 2 are found across both classes.
                 k.matchReference = 1;
                 k.reference = 2;
             }),
         "decrypt,SO PIN,"},
    };
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    for (const auto& row : kRows) {
        // Room for more than the eight objects of the card, so one found too many would show in
        // the labels.
        cc_pkcs15_object* found[10];
        const int count = cc_pkcs15_search_objects(card.get(), &row.key, found, std::size(found));
        ASSERT_GE(count, 0);
        std::string labels;
        for (int i = 0; i < count; ++i)
            labels += std::string(found[i]->label) + ",";
        EXPECT_EQ(labels, row.found);
        // Counting alone must give the same number as filling the array.
        EXPECT_EQ(cc_pkcs15_search_objects(card.get(), &row.key, nullptr, 0), count);
    }
    SearchKey unknown;
    // 0x02 is a known class, but 0x08 isn't among those above; one unknown bit makes the whole
    // search fail instead of being passed over.
    unknown.classes = 0x0A;
    EXPECT_EQ(cc_pkcs15_search_objects(card.get(), &unknown, nullptr, 0),
              CC_ERROR_INVALID_ARGUMENTS);
}

TEST_F(BindingTest, FindsTheFirstObject) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    const P15Id id = Id("02");
    cc_pkcs15_object* found = nullptr;
    EXPECT_EQ(cc_pkcs15_find_pin_by_auth_id(card.get(), &id, &found), 0);
    EXPECT_STREQ(found->label, "SO PIN");
    EXPECT_EQ(cc_pkcs15_find_prkey_by_id_usage(card.get(), &id, 0x2, &found), 0);
    EXPECT_STREQ(found->label, "decrypt");
    // Identifier and usage must both fit: only "sign" has the usage 0x4, and its identifier is 01.
    EXPECT_EQ(cc_pkcs15_find_prkey_by_id_usage(card.get(), &id, 0x4, &found),
              CC_ERROR_REQUESTED_OBJECT_NOT_FOUND);
    // The certificates have 01 and 03, so an object of another class with 02 mustn't be returned.
    EXPECT_EQ(cc_pkcs15_find_cert_by_id(card.get(), &id, &found),
              CC_ERROR_REQUESTED_OBJECT_NOT_FOUND);
    EXPECT_EQ(cc_pkcs15_find_so_pin(card.get(), &found), 0);
    EXPECT_STREQ(found->label, "SO PIN");
    // A null identifier matches any data object, and the first one is taken.
    EXPECT_EQ(cc_pkcs15_find_data_object_by_app_oid(card.get(), nullptr, &found), 0);
    EXPECT_STREQ(found->label, "data");
}

// An entry that the library can't interpret must survive reading and writing, or rewriting a
// directory would lose it.
TEST_F(BindingTest, KeepsUnknownEntriesOfADirectoryFile) {
    const Bytes unknown = Der("A5(02(01))");
    const Bytes known = File("4401");
    // The last octet of the file is the 00 added by WriteCard. It is cut off, because the entry
    // behind it would otherwise lie after the end of the content.
    const Bytes entries = unknown + Bytes(known.begin(), known.end() - 1) + unknown;
    // Filler of FF has to end the list just as 00 does.
    File("4401") = entries + Bytes(5, 0xFF);
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    // This reads the file. Encoding before it would find no entries to write.
    EXPECT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_CLASS_PRIVATE_KEY, nullptr, 0), 2);
    OwnedOctets content;
    ASSERT_EQ(
        cc_pkcs15_encode_df(nullptr, card.get(), card->dfList, content.Out(), content.OutLength()),
        0);
    // Equal octet by octet: the unknown entries are back in their places before and after the
    // keys, without the filler.
    EXPECT_EQ(ToBytes(content), entries);
}

TEST_F(BindingTest, ListsNothingOfADamagedDirectoryFile) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    const Bytes whole = File("4401");
    // Takes away the closing 00 and two octets of the last entry. The entry before it is still
    // whole.
    File("4401").resize(whole.size() - 3);
    EXPECT_LT(cc_pkcs15_get_objects(card.get(), OBJECT_CLASS_PRIVATE_KEY, nullptr, 0), 0);
    // The whole entry isn't kept either: a file gives all its objects or none.
    EXPECT_EQ(card->objects, nullptr);
    File("4401") = whole;
    // The failure isn't remembered, so a later call reads the file again. Objects left from the
    // first attempt would make the count larger than 2.
    EXPECT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_CLASS_PRIVATE_KEY, nullptr, 0), 2);
}

// --- What objects stand for ----------------------------------------------------------------------

TEST_F(BindingTest, ReadsCertificates) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    cc_pkcs15_object* found[2];
    // One certificate is in a file and the other in the directory itself; both ways must give the
    // same octets.
    ASSERT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_X509_CERTIFICATE, found, 2), 2);
    for (cc_pkcs15_object* object : found) {
        CertificateRecord* read = nullptr;
        const auto* const info = static_cast<const CertInfoRecord*>(object->data);
        ASSERT_EQ(cc_pkcs15_read_certificate(card.get(), info, &read), 0) << object->label;
        const Owned<CertificateRecord, cc_pkcs15_free_certificate> certificate(read);
        EXPECT_EQ(ToBytes(certificate->der), m_certificate);
        // The serial number keeps the 00 that DER puts before 0xC1.
        EXPECT_EQ(ToBytes(certificate->serial), Der("00C1"));
    }
    // The first one found is the one in the file. With 50 octets left, its outer length points
    // past the end, and the caller's pointer must stay null.
    File("4500").resize(50);
    CertificateRecord* read = nullptr;
    EXPECT_EQ(cc_pkcs15_read_certificate(card.get(),
                                         static_cast<const CertInfoRecord*>(found[0]->data), &read),
              CC_ERROR_INVALID_ASN1_OBJECT);
    EXPECT_EQ(read, nullptr);
}

TEST_F(BindingTest, ReadsAPartOfAFile) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    cc_pkcs15_object* found = nullptr;
    ASSERT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_DATA, &found, 1), 1);
    // This is the card's own record; the changes to its path below apply to each later read.
    auto& info = *static_cast<DataObjectInfoRecord*>(found->data);
    DataObjectRecord* read = nullptr;
    ASSERT_EQ(cc_pkcs15_read_data_object(card.get(), &info, &read), 0);
    const Owned<DataObjectRecord, cc_pkcs15_free_data_object> data(read);
    EXPECT_EQ(ToBytes(data->data), Der("020304"));

    // The file has five octets: 3 and 3 end one too far, and 6 starts behind the end even with
    // nothing to read. In the last pair the sum of both overflows an int and could look like a
    // small end if it were added without care.
    const std::pair<int, int> kOutside[] = {{3, 3}, {6, 0}, {-1, 2}, {0, -2}, {1, 0x7FFFFFFF}};
    for (const auto& [index, count] : kOutside) {
        info.path.index = index;
        info.path.count = count;
        EXPECT_EQ(cc_pkcs15_read_data_object(card.get(), &info, &read),
                  CC_ERROR_INVALID_ASN1_OBJECT)
            << index << " " << count;
    }
}

TEST_F(BindingTest, ReadsKeys) {
    const BoundP15Card card = Bind();
    ASSERT_TRUE(card);
    cc_pkcs15_object* found = nullptr;
    ASSERT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_PUBLIC_RSA_KEY, &found, 1), 1);
    PublicKeyRecord* readPublic = nullptr;
    ASSERT_EQ(cc_pkcs15_read_pubkey(card.get(), found, &readPublic), 0);
    const Owned<PublicKeyRecord, cc_pkcs15_free_pubkey> publicKey(readPublic);
    EXPECT_EQ(ToBytes(publicKey->numbers[0]), Bytes{0x23});

    PrivateKeyRecord* readPrivate = nullptr;
    ASSERT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_PRIVATE_RSA_KEY, &found, 1), 1);
    // "sign" is a native key and must be refused before its file is read, although its path leads
    // to a readable one.
    EXPECT_EQ(cc_pkcs15_read_prkey(card.get(), found, nullptr, &readPrivate), CC_ERROR_NOT_ALLOWED);
    // The usual access flags were filled in when the key was added, then written to the directory
    // file and read back.
    EXPECT_EQ(static_cast<KeyInfoRecord*>(found->data)->accessFlags, 0x1Du);
    ASSERT_EQ(cc_pkcs15_get_objects(card.get(), OBJECT_PRIVATE_DSA_KEY, &found, 1), 1);
    ASSERT_EQ(cc_pkcs15_read_prkey(card.get(), found, nullptr, &readPrivate), 0);
    const Owned<PrivateKeyRecord, cc_pkcs15_free_prkey> privateKey(readPrivate);
    OwnedOctets encoded;
    ASSERT_EQ(cc_pkcs15_encode_prkey(nullptr, privateKey.get(), encoded.Out(), encoded.OutLength()),
              0);
    // Decoding and encoding must give the same octets, with the 00 before 0x85.
    EXPECT_EQ(ToBytes(encoded), File("4503"));

    // Changes the card's record so that the same key now counts as protected; the result then
    // depends only on whether a passphrase is given.
    static_cast<KeyInfoRecord*>(found->data)->path.type = PATH_PROTECTED;
    EXPECT_EQ(cc_pkcs15_read_prkey(card.get(), found, nullptr, &readPrivate),
              CC_ERROR_PASSPHRASE_REQUIRED);
    EXPECT_EQ(cc_pkcs15_read_prkey(card.get(), found, "secret", &readPrivate),
              CC_ERROR_NOT_SUPPORTED);
}

// --- Encrypted data ------------------------------------------------------------------------------

using OwnedEnvelopedData = OwnedRecord<EnvelopedDataRecord, cc_pkcs15_clear_enveloped_data>;
using OwnedCms = Owned<CMS_ContentInfo, CMS_ContentInfo_free>;

// The EnvelopedData of a message for one recipient with the identifier "key".
Bytes MakeEnvelopedData() {
    std::uint8_t text[] = {1, 2, 3};
    const Owned<BIO, BIO_free> in(BIO_new_mem_buf(text, sizeof text));
    // CMS_PARTIAL leaves the message open, so that the recipient can be added before CMS_final
    // encrypts the text.
    const OwnedCms cms(CMS_encrypt(nullptr, nullptr, EVP_des_ede3_cbc(), CMS_PARTIAL));
    // The key and its identifier pass to the message, which frees them; they must be allocated by
    // OpenSSL and not be local arrays.
    CMS_add0_recipient_key(cms.get(), NID_undef, static_cast<std::uint8_t*>(OPENSSL_zalloc(16)), 16,
                           static_cast<std::uint8_t*>(OPENSSL_memdup("key", 3)), 3, nullptr,
                           nullptr, nullptr);
    EXPECT_EQ(CMS_final(cms.get(), in.get(), nullptr, CMS_BINARY), 1);
    // The first call only measures. The second writes and moves its pointer, so it gets a copy of
    // the pointer.
    Bytes der(static_cast<std::size_t>(i2d_CMS_ContentInfo(cms.get(), nullptr)));
    std::uint8_t* out = der.data();
    i2d_CMS_ContentInfo(cms.get(), &out);

    std::size_t left = 0;
    std::size_t length = 0;
    // Takes off the ContentInfo around the data: into the SEQUENCE, past the object identifier,
    // then into the context tag 0. What is left is the whole EnvelopedData element, which the
    // decoder expects.
    const std::uint8_t* data =
        cc_asn1_verify_tag(nullptr, der.data(), der.size(), asn::ASN1_TAG_SEQUENCE, &left);
    cc_asn1_skip_tag(nullptr, &data, &left, 6, &length);
    data = cc_asn1_verify_tag(nullptr, data, left, asn::ASN1_CONTEXT | asn::ASN1_CONSTRUCTED | 0,
                              &length);
    return Bytes(data, data + length);
}

TEST(EnvelopedDataTest, GoesRound) {
    const Bytes made = MakeEnvelopedData();
    OwnedEnvelopedData enveloped;
    ASSERT_EQ(cc_pkcs15_decode_enveloped_data(nullptr, &enveloped, made.data(), made.size()), 0);
    EXPECT_EQ(ToBytes(enveloped.keyId), Der("'key'"));
    // The content key of 3DES has 24 octets, and AES key wrap adds 8. The three octets of text are
    // padded to one block of 8.
    EXPECT_EQ(enveloped.key.length, 32u);
    EXPECT_EQ(enveloped.contentEncryption.algorithm, ALGORITHM_3DES);
    EXPECT_EQ(enveloped.content.length, 8u);

    OwnedOctets encoded;
    // The key wrap algorithm can be read but not written, so encoding must fail rather than leave
    // its parameters out.
    EXPECT_EQ(
        cc_pkcs15_encode_enveloped_data(nullptr, &enveloped, encoded.Out(), encoded.OutLength()),
        CC_ERROR_INVALID_ARGUMENTS)
        << "the parameters of an unknown algorithm aren't known";
    // Puts a known algorithm in its place so that encoding works. Nothing is decrypted after this,
    // so it needn't fit the key.
    enveloped.keyEncryption = AlgorithmIdRecord();
    enveloped.keyEncryption.algorithm = ALGORITHM_RSA;
    ASSERT_EQ(
        cc_pkcs15_encode_enveloped_data(nullptr, &enveloped, encoded.Out(), encoded.OutLength()),
        0);
    // Puts the ContentInfo back around the data, since OpenSSL reads only the complete message.
    const Bytes message =
        Der("30(06(2A864886F70D010703) A0(" + test::ToHex(ToBytes(encoded)) + "))");
    const std::uint8_t* data = message.data();
    const OwnedCms cms(d2i_CMS_ContentInfo(nullptr, &data, static_cast<long>(message.size())));
    ASSERT_TRUE(cms);
    CMS_RecipientInfo* const recipient =
        sk_CMS_RecipientInfo_value(CMS_get0_RecipientInfos(cms.get()), 0);
    ASN1_OCTET_STRING* id = nullptr;
    ASSERT_EQ(CMS_RecipientInfo_kekri_get0_id(recipient, nullptr, &id, nullptr, nullptr, nullptr),
              1);
    // OpenSSL finds the same identifier, so the recipient was written at the right place and not
    // only in a form that our own decoder accepts.
    EXPECT_EQ(Bytes(id->data, id->data + id->length), Der("'key'"));

    // Each shorter length cuts the message somewhere else, and each must be refused. The same
    // record is used throughout, so decoding also has to cope with one that was filled before.
    for (std::size_t length = 1; length < made.size(); ++length)
        EXPECT_LT(cc_pkcs15_decode_enveloped_data(nullptr, &enveloped, made.data(), length), 0);
}

} // namespace
