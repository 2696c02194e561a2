/*
 * Checks the attribute rules of the CP11Object classes: which templates a new object accepts in
 * each mode, which later changes it allows, and what reads and searches answer. Small helpers turn
 * templates of owned strings into raw CK_ATTRIBUTE arrays, pass them to the object and bring the
 * result back as a comparable Answer. The larger tests are tables whose rows run one after
 * another, mostly on a fresh object that is first filled in kStore mode and then exercised.
 * SCOPED_TRACE names the row in a failure, since the assertions themselves sit in a shared loop.
 */
#include "p11mux/objects/objects.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

// Owns the bytes that a CK_ATTRIBUTE merely points to. A std::string also carries zero bytes and
// empty values.
struct Attribute {
    CK_ATTRIBUTE_TYPE type;
    std::string value;
};
using Attributes = std::vector<Attribute>;

// The explicit length matters: without it "\0" would end at its first byte and give an empty
// string instead of one zero byte.
const std::string yes("\1", 1);
const std::string no("\0", 1);

// Copies the number's memory, so the result has the platform's byte order and sizeof(CK_ULONG)
// bytes, the form in which PKCS #11 passes numbers.
std::string Number(CK_ULONG number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

std::string Bytes(std::size_t length) {
    return std::string(length, 'k');
}

Attribute KeyType(CK_KEY_TYPE type) {
    return {CKA_KEY_TYPE, Number(type)};
}

// The result borrows its pointers from the strings in attributes, which must therefore outlive it
// and stay unmodified. Set, Update and Matches keep to this by using the array only while their
// argument is alive. The const_cast is needed because pValue is not a pointer to const, even for
// input.
std::vector<CK_ATTRIBUTE> Template(const Attributes& attributes) {
    std::vector<CK_ATTRIBUTE> result;
    for (const Attribute& attribute : attributes)
        result.push_back(
            {attribute.type, const_cast<char*>(attribute.value.data()), attribute.value.size()});
    return result;
}

// The default mode, kStore, takes partial templates, which is how the tests prepare an object. The
// rules on complete and consistent templates show up with kCreate, kGenerate and kUnwrap.
CK_RV Set(CP11Object& object, const Attributes& attributes, CK_BYTE mode = CP11Object::kStore) {
    const auto raw = Template(attributes);
    return object.SetObjectAttributes(raw.data(), raw.size(), mode);
}

CK_RV Update(CP11Object& object, const Attributes& attributes) {
    const auto raw = Template(attributes);
    return object.UpdateObjectAttributes(raw.data(), raw.size());
}

// Folds each failure into false, so a differing value, a type the class lacks and a hidden value
// look alike here. Tests that need the code or the index call MatchObjectAttributes directly.
bool Matches(const CP11Object& object, const Attributes& attributes) {
    const auto raw = Template(attributes);
    return object.MatchObjectAttributes(raw.data(), raw.size(), nullptr) == CKR_OK;
}

// Result of one read. A refusal has an empty value, so rv is what tells it from a successful read
// of an empty attribute.
struct Answer {
    CK_RV rv;
    std::string value;

    bool operator==(const Answer& other) const { return rv == other.rv && value == other.value; }
};

Answer Answered(const std::string& value) {
    return {CKR_OK, value};
}
Answer Refused(CK_RV rv) {
    return {rv, ""};
}

// GoogleTest uses this operator to print an Answer in a failed comparison. The code appears in
// hex, and PrintToString escapes bytes that are not printable.
std::ostream& operator<<(std::ostream& out, const Answer& answer) {
    return out << std::hex << answer.rv << " " << testing::PrintToString(answer.value);
}

// Asks for the length first, as applications do.
Answer Get(const CP11Object& object, CK_ATTRIBUTE_TYPE type, CK_ULONG flags = 0) {
    // A null pValue asks for the length alone, which comes back in ulValueLen.
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    const CK_RV rv = object.GetObjectAttributes(&attribute, 1, flags);
    if (rv != CKR_OK) {
        // A failed read must also mark the length as unavailable, not just return an error,
        // because callers with several attributes can tell in no other way which of them failed.
        EXPECT_EQ(attribute.ulValueLen, CK_UNAVAILABLE_INFORMATION);
        return Refused(rv);
    }
    // The buffer has exactly the reported length. The filler shows up in the comparison if the
    // second call leaves bytes unwritten.
    std::string value(attribute.ulValueLen, '?');
    attribute.pValue = value.data();
    EXPECT_EQ(object.GetObjectAttributes(&attribute, 1, flags), CKR_OK);
    EXPECT_EQ(attribute.ulValueLen, value.size());
    return Answered(value);
}

using Maker = std::unique_ptr<CP11Object> (*)();

// Wraps construction in a plain function, so a table row can hold a class as a pointer and build a
// new object on each call. The object is later deleted through CP11Object, which therefore needs a
// virtual destructor.
template <typename Class>
std::unique_ptr<CP11Object> New() {
    return std::make_unique<Class>();
}

constexpr Maker data = New<CP11Data>;
constexpr Maker certificate = New<CP11X509Certificate>;
constexpr Maker secretKey = New<CP11SecretKey>;
constexpr Maker rsaPublic = New<CP11RsaPublicKey>;
constexpr Maker ecPublic = New<CP11EcPublicKey>;
constexpr Maker rsaPrivate = New<CP11RsaPrivateKey>;
constexpr Maker ecPrivate = New<CP11EcPrivateKey>;
constexpr Maker vendor = New<CP11Vendor>;

// Short names for modes and return codes keep each table row on one line.
constexpr CK_BYTE create = CP11Object::kCreate;
constexpr CK_BYTE generate = CP11Object::kGenerate;
constexpr CK_BYTE unwrap = CP11Object::kUnwrap;

constexpr CK_RV ok = CKR_OK;
constexpr CK_RV inconsistent = CKR_TEMPLATE_INCONSISTENT;
constexpr CK_RV incomplete = CKR_TEMPLATE_INCOMPLETE;
constexpr CK_RV badValue = CKR_ATTRIBUTE_VALUE_INVALID;
constexpr CK_RV badType = CKR_ATTRIBUTE_TYPE_INVALID;
constexpr CK_RV readOnly = CKR_ATTRIBUTE_READ_ONLY;
constexpr CK_RV prohibited = CKR_ACTION_PROHIBITED;

// The rows also fix which error wins. CKA_VALUE_LEN beside a value is read-only for AES, but an
// invalid type for DES3, whose size is fixed. That holds even when the length stands before the
// key type, so the verdict cannot depend on the order of the template.
TEST(ObjectsTest, NewObjectsFollowTheRulesOfTheirClass) {
    const Attribute aes = KeyType(CKK_AES);
    const Attribute des3 = KeyType(CKK_DES3);
    const Attribute generic = KeyType(CKK_GENERIC_SECRET);
    const Attribute rsa = KeyType(CKK_RSA);
    const Attribute ec = KeyType(CKK_EC);
    const Attribute value{CKA_VALUE, Bytes(24)}; // for AES and DES3
    const Attribute length{CKA_VALUE_LEN, Number(24)};
    const Attribute modulus{CKA_MODULUS, "n"};
    const Attribute modulusBits{CKA_MODULUS_BITS, Number(2048)};
    const Attribute exponent{CKA_PUBLIC_EXPONENT, "e"};
    const Attribute privateExp{CKA_PRIVATE_EXPONENT, "d"};
    const Attribute neverExtractable{CKA_NEVER_EXTRACTABLE, yes};
    const Attribute curve{CKA_EC_PARAMS, "curve"};
    const Attribute point{CKA_EC_POINT, "point"};
    const Attribute x509{CKA_CERTIFICATE_TYPE, Number(CKC_X_509)};
    // Drops four bytes of the number. With an 8-byte CK_ULONG, 4 remain, and a number of the wrong
    // size must be refused as a bad value.
    const Attribute shortX509{CKA_CERTIFICATE_TYPE, x509.value.substr(4)};
    const Attribute subject{CKA_SUBJECT, "subject"};

    // In secret key rows a missing key type is a bad value, while a missing value or length for
    // AES is an incomplete template. Public and private keys report missing parts as inconsistent
    // instead.
    const struct {
        int line;
        Maker make;
        CK_BYTE mode;
        CK_RV expected;
        Attributes attributes; // CKA_CLASS is added
    } cases[] = {
        {__LINE__, data, create, ok, {}},
        {__LINE__, data, create, badType, {{CKA_ID, "1"}}},

        {__LINE__, certificate, create, ok, {x509, subject, value}},
        {__LINE__, certificate, create, inconsistent, {x509, value}},
        {__LINE__, certificate, create, badValue, {x509, subject, {CKA_VALUE, ""}}},
        {__LINE__, certificate, create, badValue, {shortX509, subject, value}},

        {__LINE__, secretKey, create, ok, {aes, value}},
        {__LINE__, secretKey, create, ok, {generic, {CKA_VALUE, ""}}},
        {__LINE__, secretKey, create, incomplete, {aes}},
        {__LINE__, secretKey, create, badValue, {value}},
        {__LINE__, secretKey, create, badValue, {aes, {CKA_VALUE, Bytes(20)}}},
        {__LINE__, secretKey, create, readOnly, {aes, value, length}},
        {__LINE__, secretKey, create, badType, {des3, value, length}},
        {__LINE__, secretKey, create, badType, {length, des3, value}},
        {__LINE__, secretKey, create, badType, {aes, value, {CKA_CHECK_VALUE, "abc"}}},
        {__LINE__, secretKey, create, readOnly, {aes, value, {CKA_ALWAYS_SENSITIVE, yes}}},
        {__LINE__, secretKey, create, readOnly, {aes, value, {CKA_LOCAL, no}}},
        {__LINE__, secretKey, create, readOnly, {aes, value, {CKA_KEY_GEN_MECHANISM, "m"}}},
        {__LINE__, secretKey, generate, ok, {des3}},
        {__LINE__, secretKey, generate, ok, {generic, {CKA_VALUE_LEN, Number(0)}}},
        {__LINE__, secretKey, generate, incomplete, {aes}},
        {__LINE__, secretKey, generate, badValue, {generic, {CKA_VALUE_LEN, Bytes(4)}}},
        {__LINE__, secretKey, generate, inconsistent, {aes, length, value}},
        {__LINE__, secretKey, unwrap, ok, {aes}},
        {__LINE__, secretKey, unwrap, inconsistent, {aes, value}},

        {__LINE__, rsaPublic, create, ok, {rsa, modulus, exponent}},
        {__LINE__, rsaPublic, create, inconsistent, {rsa, modulus}},
        {__LINE__, rsaPublic, create, inconsistent, {rsa, modulus, exponent, modulusBits}},
        {__LINE__, rsaPublic, create, inconsistent, {modulus, exponent}},
        {__LINE__, rsaPublic, generate, ok, {modulusBits, exponent}},
        {__LINE__, rsaPublic, generate, inconsistent, {modulusBits}},
        {__LINE__, rsaPublic, generate, inconsistent, {modulusBits, exponent, modulus}},
        {__LINE__, rsaPublic, unwrap, ok, {rsa}},
        {__LINE__, rsaPublic, unwrap, inconsistent, {rsa, exponent}},

        {__LINE__, ecPublic, create, ok, {ec, curve, point}},
        {__LINE__, ecPublic, create, inconsistent, {ec, curve}},
        {__LINE__, ecPublic, generate, ok, {curve}},
        {__LINE__, ecPublic, generate, inconsistent, {curve, point}},
        {__LINE__, ecPublic, unwrap, ok, {ec, point}},

        {__LINE__, rsaPrivate, create, ok, {rsa, modulus, privateExp}},
        {__LINE__, rsaPrivate, create, inconsistent, {rsa, modulus}},
        {__LINE__, rsaPrivate, create, badType, {rsa, modulus, privateExp, modulusBits}},
        {__LINE__, rsaPrivate, create, inconsistent, {rsa, modulus, privateExp, neverExtractable}},
        {__LINE__, rsaPrivate, generate, ok, {}},
        {__LINE__, rsaPrivate, generate, inconsistent, {modulus}},
        {__LINE__, rsaPrivate, unwrap, inconsistent, {rsa, {CKA_COEFFICIENT, "q"}}},

        {__LINE__, ecPrivate, create, ok, {ec, curve, value}},
        {__LINE__, ecPrivate, create, inconsistent, {ec, value}},
        {__LINE__, ecPrivate, create, inconsistent, {ec, curve, value, {CKA_PUK_EC_POINT, "p"}}},
        {__LINE__, ecPrivate, generate, inconsistent, {curve}},

        {__LINE__, vendor, create, ok, {value, {CKA_ID, "1"}}},
    };
    // Each row runs twice, on separate objects, because a first attempt may leave values behind
    // that would change the outcome of the second.
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        // Without a class, a good template becomes incomplete, while a bad one keeps its own
        // error. A missing CKA_CLASS must thus not hide another fault in the template.
        EXPECT_EQ(Set(*test.make(), test.attributes, test.mode),
                  test.expected == ok ? incomplete : test.expected)
            << "without CKA_CLASS";
        Attributes all = test.attributes;
        // CKO_DATA is given even to keys and certificates. The rows that expect success therefore
        // hold only while the class value is not compared with the C++ class of the object.
        all.push_back({CKA_CLASS, Number(CKO_DATA)});
        EXPECT_EQ(Set(*test.make(), all, test.mode), test.expected);
    }
}

// A change is judged against what is stored or, if nothing is, against the default. Setting
// CKA_SENSITIVE to no works on an empty secret key, whose default is no, but is refused on an
// empty private key, whose default is yes. A CKA_MODIFIABLE byte of 2 blocks changes just as no
// does.
TEST(ObjectsTest, ChangesFollowTheRulesOfTheClass) {
    const Attribute sensitive{CKA_SENSITIVE, yes};
    const Attribute notSensitive{CKA_SENSITIVE, no};
    const Attribute extractable{CKA_EXTRACTABLE, yes};
    const Attribute notExtractable{CKA_EXTRACTABLE, no};

    const struct {
        int line;
        Maker make;
        Attributes before;
        Attribute change;
        CK_RV expected;
    } cases[] = {
        {__LINE__, data, {}, {CKA_VALUE, "new"}, ok},
        {__LINE__, data, {}, {CKA_TOKEN, yes}, readOnly},
        {__LINE__, data, {}, {CKA_ID, "1"}, badType},
        {__LINE__, data, {}, {CKA_VENDOR_DEFINED, "new"}, ok},
        {__LINE__, data, {{CKA_MODIFIABLE, no}}, {CKA_LABEL, "new"}, prohibited},
        {__LINE__, data, {{CKA_MODIFIABLE, "\2"}}, {CKA_LABEL, "new"}, prohibited},
        {__LINE__, certificate, {}, {CKA_ID, "new"}, ok},
        {__LINE__, certificate, {{CKA_SUBJECT, "old"}}, {CKA_SUBJECT, "new"}, readOnly},
        {__LINE__, rsaPublic, {}, {CKA_TRUSTED, yes}, ok},
        {__LINE__, rsaPublic, {}, {CKA_MODULUS, "new"}, readOnly},
        {__LINE__, ecPrivate, {}, {CKA_PUK_EC_POINT, "new"}, readOnly},
        {__LINE__, vendor, {}, {CKA_CLASS, "new"}, readOnly},
        {__LINE__, vendor, {}, {CKA_VALUE, "new"}, ok},

        {__LINE__, secretKey, {}, {CKA_CHECK_VALUE, "new"}, ok},
        {__LINE__, secretKey, {}, {CKA_VALUE, "new"}, readOnly},
        {__LINE__, secretKey, {}, {CKA_VALUE_LEN, "new"}, readOnly},
        {__LINE__, secretKey, {KeyType(CKK_DES)}, {CKA_VALUE_LEN, "new"}, badType},

        // A key never becomes less protected.
        {__LINE__, secretKey, {}, sensitive, ok},
        {__LINE__, secretKey, {}, notSensitive, ok},
        {__LINE__, secretKey, {sensitive}, notSensitive, readOnly},
        {__LINE__, secretKey, {}, extractable, ok},
        {__LINE__, secretKey, {notExtractable}, extractable, readOnly},
        {__LINE__, rsaPrivate, {}, notSensitive, readOnly},
        {__LINE__, rsaPrivate, {notSensitive}, notSensitive, ok},
        {__LINE__, rsaPrivate, {}, extractable, readOnly},
        {__LINE__, rsaPrivate, {extractable}, notExtractable, ok},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        const auto object = test.make();
        ASSERT_EQ(Set(*object, test.before), CKR_OK);
        // Read before the update, so that a refused change can be shown to leave the answer as it
        // was. For a type the class lacks, that answer is itself an error and must stay the same
        // error.
        const Answer old = Get(*object, test.change.type);
        EXPECT_EQ(Update(*object, {test.change}), test.expected);
        EXPECT_EQ(Get(*object, test.change.type),
                  test.expected == ok ? Answered(test.change.value) : old);
    }
}

// Updates are applied in order and stop at the first refusal, without undoing earlier ones. Here
// the label changes, CKA_TOKEN is refused and CKA_VALUE is not reached. A caller that wants all or
// nothing must save the values first and put them back.
TEST(ObjectsTest, ARefusedChangeKeepsThoseBeforeItUntilTheValuesArePutBack) {
    CP11Data object;
    ASSERT_EQ(Set(object, {{CKA_LABEL, "old"}}), CKR_OK);
    // Must be taken before the update, as it is the only record of the old label.
    const CP11Object::Values before = object.GetValues();
    EXPECT_EQ(Update(object, {{CKA_LABEL, "changed"}, {CKA_TOKEN, yes}, {CKA_VALUE, "v"}}),
              CKR_ATTRIBUTE_READ_ONLY);
    EXPECT_EQ(Get(object, CKA_LABEL), Answered("changed"));
    EXPECT_EQ(Get(object, CKA_VALUE), Answered(""));
    object.SetValues(before);
    EXPECT_EQ(Get(object, CKA_LABEL), Answered("old"));
}

// A known attribute that is not stored is answered with its default, and a type foreign to the
// class with an error. The default of CKA_PRIVATE depends on the stored class: yes for
// CKO_PRIVATE_KEY, otherwise no in these rows. The one-byte class "\3" has the number of
// CKO_PRIVATE_KEY but not the size of a CK_ULONG, so it does not count as one.
TEST(ObjectsTest, AbsentAttributesHaveDefaults) {
    const struct {
        int line;
        Maker make;
        Attributes stored;
        CK_ATTRIBUTE_TYPE type;
        Answer expected;
    } cases[] = {
        {__LINE__, data, {}, CKA_CLASS, Answered("")},
        {__LINE__, data, {}, CKA_DESTROYABLE, Answered(yes)},
        {__LINE__, data, {}, CKA_VENDOR_DEFINED, Answered("")},
        {__LINE__, data, {}, CKA_MODULUS, Refused(badType)},
        {__LINE__, data, {{CKA_CLASS, Number(CKO_DATA)}}, CKA_PRIVATE, Answered(no)},
        {__LINE__, data, {{CKA_CLASS, Number(CKO_PRIVATE_KEY)}}, CKA_PRIVATE, Answered(yes)},
        {__LINE__, data, {{CKA_CLASS, "\3"}}, CKA_PRIVATE, Answered(no)},
        {__LINE__, secretKey, {}, CKA_KEY_GEN_MECHANISM, Answered(Number(~0UL))},
        {__LINE__, secretKey, {}, CKA_VALUE_LEN, Refused(badType)},
        {__LINE__, secretKey, {}, CKA_SENSITIVE, Answered(no)},
        {__LINE__, rsaPrivate, {}, CKA_SENSITIVE, Answered(yes)},
        {__LINE__, rsaPrivate, {}, CKA_EXTRACTABLE, Answered(no)},
        {__LINE__, rsaPrivate, {}, CKA_MODULUS_BITS, Refused(badType)},
        {__LINE__, rsaPublic, {}, CKA_MODULUS_BITS, Answered("")},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        const auto object = test.make();
        ASSERT_EQ(Set(*object, test.stored), CKR_OK);
        EXPECT_EQ(Get(*object, test.type), test.expected);
        // IsTrue has no way to report an error, so it must give false for refused, empty and
        // non-boolean answers alike.
        EXPECT_EQ(object->IsTrue(test.type), test.expected.value == yes);
    }

    // Malformed booleans: an empty value falls back to the default, which is yes for
    // CKA_MODIFIABLE, and a CKA_PRIVATE byte of 2 counts as true.
    CP11Data object;
    ASSERT_EQ(Set(object, {{CKA_MODIFIABLE, ""}, {CKA_PRIVATE, "\2"}}), CKR_OK);
    EXPECT_TRUE(object.IsTrue(CKA_MODIFIABLE));
    EXPECT_TRUE(object.IsTrue(CKA_PRIVATE));
}

// One failing attribute must not stop the rest from being answered. The label needs 5 bytes but
// gets 4, the modulus does not belong to a data object, and CKA_COPYABLE is still filled in. The
// return code is that of the label, the first to fail.
TEST(ObjectsTest, AnswersEveryAttributeAndReturnsTheFirstFailure) {
    CP11Data object;
    ASSERT_EQ(Set(object, {{CKA_LABEL, "label"}}), CKR_OK);
    char label[4] = "...";
    // Starts as neither CK_TRUE nor CK_FALSE, so the check below proves that the object wrote to
    // it.
    CK_BBOOL copyable = 9;
    CK_ATTRIBUTE attributes[] = {
        {CKA_LABEL, label, sizeof label}, {CKA_MODULUS, nullptr, 0}, {CKA_COPYABLE, &copyable, 1}};
    EXPECT_EQ(object.GetObjectAttributes(attributes, 3, 0), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(attributes[0].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    // A buffer that is too small stays untouched and does not receive a truncated value.
    EXPECT_STREQ(label, "...");
    EXPECT_EQ(attributes[1].ulValueLen, CK_UNAVAILABLE_INFORMATION);
    EXPECT_EQ(copyable, CK_FALSE);
}

// Though the default of CKA_SENSITIVE reads as no, an undeclared flag keeps the value hidden; a
// stored no is required. A byte of 2 in either flag counts on the protective side: as sensitive,
// or as not extractable.
TEST(ObjectsTest, ASecretKeyShowsItsValueOnlyWhenItIsDeclaredNotSensitive) {
    const std::string value = "0123456789abcdef";
    const struct {
        int line;
        Attributes flags;
        bool isShown;
    } cases[] = {
        {__LINE__, {}, false},
        {__LINE__, {{CKA_SENSITIVE, yes}}, false},
        {__LINE__, {{CKA_SENSITIVE, "\2"}}, false},
        {__LINE__, {{CKA_SENSITIVE, no}}, true},
        {__LINE__, {{CKA_SENSITIVE, no}, {CKA_EXTRACTABLE, no}}, false},
        {__LINE__, {{CKA_SENSITIVE, no}, {CKA_EXTRACTABLE, "\2"}}, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        CP11SecretKey key;
        ASSERT_EQ(Set(key, test.flags), CKR_OK);
        // With no value stored, even an internal read fails. An empty stored value is different
        // and reads back as empty, as the end of the loop shows.
        EXPECT_EQ(Get(key, CKA_VALUE, CP11Object::kInternalRead).rv, CKR_FUNCTION_FAILED);
        ASSERT_EQ(Set(key, {{CKA_VALUE, value}}), CKR_OK);
        EXPECT_EQ(Get(key, CKA_VALUE),
                  test.isShown ? Answered(value) : Refused(CKR_ATTRIBUTE_SENSITIVE));
        // kInternalRead returns the value whatever the flags say, so its result must not be passed
        // on to an application as it is.
        EXPECT_EQ(Get(key, CKA_VALUE, CP11Object::kInternalRead), Answered(value));
        // A search for the right value fails while the value is hidden. Otherwise an application
        // could confirm a guess without being allowed to read the key.
        EXPECT_EQ(Matches(key, {{CKA_VALUE, value}}), test.isShown);
        // Differs in the last byte alone, so a comparison that stopped early would be noticed.
        EXPECT_FALSE(Matches(key, {{CKA_VALUE, "0123456789abcdeF"}}));

        // The stored bytes must not contain the key in plain form. Code that uses GetValues
        // therefore cannot take the CKA_VALUE entry for the key itself.
        for (const auto& stored : key.GetValues())
            EXPECT_EQ(std::string(stored.bytes.begin(), stored.bytes.end()).find("01234567"),
                      std::string::npos);

        ASSERT_EQ(Set(key, {{CKA_VALUE, ""}}), CKR_OK);
        EXPECT_EQ(Get(key, CKA_VALUE, CP11Object::kInternalRead), Answered(""));
    }
}

// The defaults are sensitive and not extractable, so both flags have to be set the other way
// before the exponent is shown. Changing just one of them is not enough.
TEST(ObjectsTest, APrivateKeyShowsItsSecretsOnlyWhenItIsExtractableAndNotSensitive) {
    const Attributes material = {{CKA_MODULUS, "n"}, {CKA_PRIVATE_EXPONENT, "d"}};
    const struct {
        int line;
        Attributes flags;
        Answer expected;
    } cases[] = {
        {__LINE__, {}, Refused(CKR_ATTRIBUTE_SENSITIVE)},
        {__LINE__, {{CKA_SENSITIVE, no}}, Refused(CKR_ATTRIBUTE_SENSITIVE)},
        {__LINE__, {{CKA_EXTRACTABLE, yes}}, Refused(CKR_ATTRIBUTE_SENSITIVE)},
        {__LINE__, {{CKA_SENSITIVE, no}, {CKA_EXTRACTABLE, yes}}, Answered("d")},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        CP11RsaPrivateKey key;
        ASSERT_EQ(Set(key, material), CKR_OK);
        ASSERT_EQ(Set(key, test.flags), CKR_OK);
        EXPECT_EQ(Get(key, CKA_PRIVATE_EXPONENT), test.expected);
        // Unlike for a secret key, kInternalRead does not get past the flags here.
        EXPECT_EQ(Get(key, CKA_PRIVATE_EXPONENT, CP11Object::kInternalRead), test.expected);
        EXPECT_EQ(Get(key, CKA_MODULUS), Answered("n"));
    }
}

// The length of a created key is derived from its value: 24 bytes give a CKA_VALUE_LEN of 24. An
// unwrapped key has no value yet, so asking for its length is an error and not zero. CKA_LOCAL is
// set for the generated key but not for the created one.
TEST(ObjectsTest, NewSecretKeysGetTheAttributesThatFollow) {
    const Attribute keyClass{CKA_CLASS, Number(CKO_SECRET_KEY)};
    const Attribute aes = KeyType(CKK_AES);

    CP11SecretKey created;
    ASSERT_EQ(Set(created, {keyClass, aes, {CKA_VALUE, Bytes(24)}}, create), CKR_OK);
    EXPECT_EQ(Get(created, CKA_VALUE_LEN), Answered(Number(24)));
    EXPECT_FALSE(created.IsTrue(CKA_LOCAL));

    CP11SecretKey generated;
    ASSERT_EQ(Set(generated, {keyClass, aes, {CKA_VALUE_LEN, Number(32)}}, generate), CKR_OK);
    EXPECT_TRUE(generated.IsTrue(CKA_LOCAL));

    CP11SecretKey unwrapped;
    ASSERT_EQ(Set(unwrapped, {keyClass, aes}, unwrap), CKR_OK);
    EXPECT_EQ(Get(unwrapped, CKA_VALUE_LEN).rv, CKR_ATTRIBUTE_TYPE_INVALID);
}

// A created key is sensitive by default, yet it existed outside before, so it cannot claim to have
// been protected from the start. A generated key can, unless its template opens it.
TEST(ObjectsTest, OnlyPrivateKeysMadeHereWereAlwaysProtected) {
    const Attributes common = {{CKA_CLASS, Number(CKO_PRIVATE_KEY)}, KeyType(CKK_RSA)};
    const Attributes material = {{CKA_MODULUS, "n"}, {CKA_PRIVATE_EXPONENT, "d"}};
    const Attributes open = {{CKA_SENSITIVE, no}, {CKA_EXTRACTABLE, yes}};
    const struct {
        CK_BYTE mode;
        Attributes attributes;
        bool isProtected;
    } cases[] = {{create, material, false}, {generate, {}, true}, {generate, open, false}};
    for (const auto& test : cases) {
        // The subtraction gives the row's index. It needs test to be a reference into cases; with
        // a copy, the pointers would belong to different objects.
        SCOPED_TRACE(&test - cases);
        CP11RsaPrivateKey key;
        // Stored beforehand in kStore mode, so the second call finds the class and key type
        // already there. Values that are present count towards a complete template.
        ASSERT_EQ(Set(key, common), CKR_OK);
        ASSERT_EQ(Set(key, test.attributes, test.mode), CKR_OK);
        EXPECT_EQ(key.IsTrue(CKA_ALWAYS_SENSITIVE), test.isProtected);
        EXPECT_EQ(key.IsTrue(CKA_NEVER_EXTRACTABLE), test.isProtected);
    }
}

// The same type is refused in kCreate mode and accepted in kStore mode, where the value is kept as
// given, even "t" for a boolean.
TEST(ObjectsTest, TokensMayReportWhatApplicationsCannotGive) {
    CP11SecretKey key;
    for (const CK_ATTRIBUTE_TYPE type : {CKA_CHECK_VALUE, CKA_TRUSTED, CKA_WRAP_WITH_TRUSTED,
                                         CKA_WRAP_TEMPLATE, CKA_UNWRAP_TEMPLATE}) {
        EXPECT_EQ(Set(key, {{type, "t"}}, create), CKR_ATTRIBUTE_TYPE_INVALID);
        EXPECT_EQ(Set(key, {{type, "t"}}), CKR_OK);
        EXPECT_EQ(Get(key, type), Answered("t"));
    }
    // kStore still refuses types that do not belong to the class.
    EXPECT_EQ(Set(key, {{CKA_MODULUS, "n"}}), CKR_ATTRIBUTE_TYPE_INVALID);
}

// KeySize gives the length for types that have a single one and 0 for the rest, so 0 does not mean
// that a type is unknown. ValidKeySize decides whether a length fits. The invalid lengths sit
// mostly just outside the limits, such as 129 for RC2, while CKK_RSA and an unknown type accept
// none of those tried.
TEST(ObjectsTest, SecretKeyLengths) {
    const struct {
        CK_KEY_TYPE type;
        CK_ULONG fixed;
        std::vector<CK_ULONG> valid;
        std::vector<CK_ULONG> invalid;
    } cases[] = {
        {CKK_DES3, 24, {24}, {0, 16, 23, 25}},
        {CKK_SKIPJACK, 12, {12}, {11}},
        {CKK_JUNIPER, 40, {40}, {39}},
        {CKK_GENERIC_SECRET, 0, {0, 1, 1000000}, {}},
        {CKK_RC2, 0, {1, 128}, {0, 129}},
        {CKK_RC4, 0, {1, 256}, {0, 257}},
        {CKK_CAST128, 0, {1, 16}, {0, 17}},
        {CKK_RC5, 0, {0, 255}, {256}},
        {CKK_AES, 0, {16, 24, 32}, {0, 8, 20, 40}},
        {CKK_RSA, 0, {}, {0, 16}},
        {CK_UNAVAILABLE_INFORMATION, 0, {}, {0, 16}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.type);
        EXPECT_EQ(CP11SecretKey::KeySize(test.type), test.fixed);
        for (const CK_ULONG length : test.valid)
            EXPECT_TRUE(CP11SecretKey::ValidKeySize(test.type, length)) << length;
        for (const CK_ULONG length : test.invalid)
            EXPECT_FALSE(CP11SecretKey::ValidKeySize(test.type, length)) << length;
    }
}

// A data object has places for 6 vendor-defined types beyond the attributes it knows.
TEST(ObjectsTest, ObjectsTakeALimitedNumberOfUnknownTypes) {
    CP11Data common;
    CP11Vendor anyType;
    for (CK_ULONG i = 0; i < 6; ++i) {
        EXPECT_EQ(Set(common, {{CKA_VENDOR_DEFINED + i, "v"}}), CKR_OK);
        EXPECT_EQ(Set(anyType, {{CKA_VENDOR_DEFINED + i, "v"}}), CKR_OK);
    }
    EXPECT_EQ(Set(common, {{CKA_VENDOR_DEFINED + 6, "v"}}), CKR_DEVICE_MEMORY);
    // The refused type reads like one that was never stored, so the error of the Set is the only
    // sign that the value was lost.
    EXPECT_EQ(Get(common, CKA_VENDOR_DEFINED + 6), Answered(""));
    // A type that already has a place can be overwritten when the object is full, even with a
    // longer value.
    EXPECT_EQ(Set(common, {{CKA_VENDOR_DEFINED, "longer"}}), CKR_OK);
    EXPECT_EQ(Get(common, CKA_VENDOR_DEFINED), Answered("longer"));

    // A vendor object has 51 more places, for types of both sorts.
    for (CK_ULONG i = 0; i < 50; ++i)
        EXPECT_EQ(Set(anyType, {{CKA_MODULUS + i, "v"}}), CKR_OK);
    // The 50 types above and this one use up the 51 places, so the next two new types are refused.
    EXPECT_EQ(Set(anyType, {{CKA_VENDOR_DEFINED + 6, "seventh"}}), CKR_OK);
    EXPECT_EQ(Get(anyType, CKA_VENDOR_DEFINED + 6), Answered("seventh"));
    EXPECT_EQ(Set(anyType, {{CKA_VENDOR_DEFINED + 7, "v"}}), CKR_DEVICE_MEMORY);
    EXPECT_EQ(Set(anyType, {{CKA_VALUE, "v"}}), CKR_DEVICE_MEMORY);
    // Works on the full object because CKA_MODULUS already has its place and CKA_LABEL does not
    // take up one of the limited places.
    EXPECT_EQ(Update(anyType, {{CKA_MODULUS, "new"}, {CKA_LABEL, "new"}}), CKR_OK);
}

// Trailing zero bytes are ignored for CKA_LABEL and CKA_APPLICATION but count for CKA_VALUE: the
// stored 7-byte label matches both "label" and an 8-byte form, but not the prefix "lab". Defaults
// can be searched for as well. A vendor-defined type that is not stored does not match an empty
// value, although reading it gives one.
TEST(ObjectsTest, SearchesCompareValuesAndDefaults) {
    const Attributes stored = {{CKA_LABEL, std::string("label\0\0", 7)},
                               {CKA_APPLICATION, "application"},
                               {CKA_VALUE, "value"},
                               {CKA_VENDOR_DEFINED, ""}};
    CP11Data object;
    ASSERT_EQ(Set(object, stored), CKR_OK);
    const struct {
        int line;
        Attribute wanted;
        bool matches;
    } cases[] = {
        {__LINE__, {CKA_LABEL, "label"}, true},
        {__LINE__, {CKA_LABEL, std::string("label\0\0\0", 8)}, true},
        {__LINE__, {CKA_LABEL, "lab"}, false},
        {__LINE__, {CKA_APPLICATION, std::string("application\0", 12)}, true},
        {__LINE__, {CKA_VALUE, "value"}, true},
        {__LINE__, {CKA_VALUE, std::string("value\0", 6)}, false},
        {__LINE__, {CKA_VALUE, ""}, false},
        {__LINE__, {CKA_OBJECT_ID, ""}, true},
        {__LINE__, {CKA_MODIFIABLE, yes}, true},
        {__LINE__, {CKA_MODIFIABLE, no}, false},
        {__LINE__, {CKA_VENDOR_DEFINED, ""}, true},
        {__LINE__, {CKA_VENDOR_DEFINED + 1, ""}, false},
        {__LINE__, {CKA_MODULUS, ""}, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        EXPECT_EQ(Matches(object, {test.wanted}), test.matches);
    }

    // An empty template sets no condition, so it matches.
    EXPECT_TRUE(Matches(object, {}));
    // The second and third attributes both fail. The code and the index must belong to the second,
    // the first that does not match.
    const Attributes search = {{CKA_LABEL, "label"}, {CKA_VALUE, "other"}, {CKA_ID, "1"}};
    const auto wanted = Template(search);
    CK_ULONG index = 9;
    EXPECT_EQ(object.MatchObjectAttributes(wanted.data(), wanted.size(), &index),
              CKR_ATTRIBUTE_VALUE_INVALID);
    EXPECT_EQ(index, 1u);
}

// A serial number is normally a DER integer: tag 2, a length, then the bytes. A positive number
// whose first byte is 0x80 or more needs a zero in front, which the old form lacks. So 2 1 80 and
// 2 2 0 80 match in both directions, while 2 2 1 80 is another number. Bytes whose length field
// does not fit, or that lack the header, get no such tolerance and have to be equal.
TEST(ObjectsTest, SerialNumbersAreFoundInTheirOldFormToo) {
    const struct {
        int line;
        std::string stored, wanted;
        bool matches;
    } cases[] = {
        {__LINE__, {"\2\1\x80", 3}, {"\2\2\0\x80", 4}, true},
        {__LINE__, {"\2\2\0\x80", 4}, {"\2\1\x80", 3}, true},
        {__LINE__, {"\2\1\x80", 3}, {"\2\2\1\x80", 4}, false},
        {__LINE__, {"\2\1\x80", 3}, {"\2\3\0\x80", 4}, false}, // no number
        {__LINE__, {"\2\1\x80", 3}, "\x80", false},
        {__LINE__, {"\0\x80", 2}, "\x80", false},
        {__LINE__, {"\2\1\0", 3}, "", false},
        {__LINE__, "bare", "bare", true},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.line);
        CP11X509Certificate object;
        ASSERT_EQ(Set(object, {{CKA_SERIAL_NUMBER, test.stored}, {CKA_ID, test.stored}}), CKR_OK);
        EXPECT_EQ(Matches(object, {{CKA_SERIAL_NUMBER, test.wanted}}), test.matches);
        // CKA_ID holds the same bytes and serves as the control: the tolerance must not reach
        // other attributes, which match only when equal.
        EXPECT_EQ(Matches(object, {{CKA_ID, test.wanted}}), test.stored == test.wanted);
    }
}

// Covers a null pointer with a length, and a length of CK_UNAVAILABLE_INFORMATION with a valid
// pointer. The second must be refused before any copy, since that length is the largest CK_ULONG
// and the buffer holds one byte.
TEST(ObjectsTest, RefusesLengthsWithoutAValue) {
    CP11Data object;
    char byte = 0;
    for (const CK_ATTRIBUTE broken : {CK_ATTRIBUTE{CKA_LABEL, nullptr, 1},
                                      CK_ATTRIBUTE{CKA_LABEL, &byte, CK_UNAVAILABLE_INFORMATION}}) {
        EXPECT_EQ(object.SetObjectAttributes(&broken, 1, CP11Object::kStore),
                  CKR_ATTRIBUTE_VALUE_INVALID);
        EXPECT_EQ(object.UpdateObjectAttributes(&broken, 1), CKR_ATTRIBUTE_VALUE_INVALID);
        EXPECT_EQ(object.MatchObjectAttributes(&broken, 1, nullptr), CKR_ATTRIBUTE_VALUE_INVALID);
    }
    // None of the refused calls may leave an entry behind, not even an empty label.
    EXPECT_TRUE(object.GetValues().empty());
}

} // namespace
