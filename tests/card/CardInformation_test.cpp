/*
 * Checks the files that CardInformation puts on a test card, and the commands the card then
 * answers. The parameterised tests read the files back through IssuedCard, which hands their bytes
 * to Parse and follows the object directory to its lists of records. From these records the tests
 * go on to the files, certificates and keys they name. The other tests send the card a table of
 * commands and compare each answer. There the order matters, since an exchange builds on the
 * selected file, the PINs given and the files created by those before it.
 */
#include "CardInformation.h"

#include <gtest/gtest.h>
#include <openssl/asn1.h>
#include <openssl/x509.h>

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <vector>

using test::Bytes;
using test::CardInformation;
using test::FromHex;
using test::IasCard;
using test::ToHex;

namespace {

// An element as OpenSSL reads it.
struct Element {
    int tag;
    int tagClass;
    // The whole element with its tag and length, while value has only the contents. Both are
    // copies, so an element doesn't depend on the bytes it was parsed from.
    Bytes der;
    Bytes value;
    // Filled for constructed elements only; a primitive one has none.
    std::vector<Element> members;

    bool Is(int universalTag) const { return tagClass == V_ASN1_UNIVERSAL && tag == universalTag; }
    bool IsContext(int number) const {
        return tagClass == V_ASN1_CONTEXT_SPECIFIC && tag == number;
    }
    // Looks at direct members only and gives the first match, or null. The pointer goes into
    // members, so it is valid only as long as this element is.
    const Element* Find(int universalTag) const {
        const auto found = std::find_if(members.begin(), members.end(), [=](const Element& member) {
            return member.Is(universalTag);
        });
        return found == members.end() ? nullptr : &*found;
    }
    // Itself and all within it.
    template <typename Visitor>
    void Visit(const Visitor& visitor) const {
        visitor(*this);
        for (const Element& member : members)
            member.Visit(visitor);
    }
};

// Decodes the value and encodes it again: OpenSSL reads some encodings that DER forbids but writes
// the proper one. For example, 04 81 01 00 has a needlessly long length and comes back as 04 01
// 00, so it is refused.
bool IsProperValue(const Bytes& der) {
    const unsigned char* next = der.data();
    const std::unique_ptr<ASN1_TYPE, decltype(&ASN1_TYPE_free)> value(
        d2i_ASN1_TYPE(nullptr, &next, static_cast<long>(der.size())), ASN1_TYPE_free);
    if (!value)
        return false;
    // Starting from null makes i2d_ASN1_TYPE allocate the buffer, which therefore has to be freed
    // here.
    unsigned char* again = nullptr;
    const int length = i2d_ASN1_TYPE(value.get(), &again);
    const Bytes written(again, again + length);
    OPENSSL_free(again);
    return written == der;
}

// Up to the filler where there may be one.
std::vector<Element> Parse(const Bytes& bytes, std::optional<unsigned char> filler = {}) {
    std::vector<Element> elements;
    const unsigned char* next = bytes.data();
    const unsigned char* const end = next + bytes.size();
    while (next != end) {
        // An empty optional equals no byte, so without a filler everything must belong to an
        // element. With one, all bytes from the first filler to the end have to be filler too, or
        // data behind a gap would go unnoticed.
        if (*next == filler) {
            EXPECT_EQ(end - next, std::count(next, end, *filler));
            break;
        }
        const unsigned char* const start = next;
        long length = 0;
        Element element;
        const int kind =
            ASN1_get_object(&next, &length, &element.tag, &element.tagClass, end - next);
        // OpenSSL sets 0x80 for a bad header and also for a length that goes beyond the end, so
        // the copy below stays within the bytes. The other case is a constructed element of
        // indefinite length, which BER allows but DER doesn't.
        if ((kind & 0x80) != 0 || kind == (V_ASN1_CONSTRUCTED | 1))
            throw std::invalid_argument("not DER: " + ToHex(bytes));
        element.value.assign(next, next + length);
        next += length;
        element.der.assign(start, next);
        // The contents are parsed without a filler, since that may only follow the outermost
        // elements. A primitive element with a context tag isn't checked, because its tag doesn't
        // tell the type of its value.
        if ((kind & V_ASN1_CONSTRUCTED) != 0)
            element.members = Parse(element.value);
        else if (element.tagClass == V_ASN1_UNIVERSAL && !IsProperValue(element.der))
            throw std::invalid_argument("not a proper value: " + ToHex(element.der));
        elements.push_back(element);
    }
    return elements;
}

// A newly issued card with the given information on it. The card is made by the member's
// initializer, so it is there when the constructor's body writes to it.
class IssuedCard {
public:
    explicit IssuedCard(const CardInformation& information) : m_filler(information.filler) {
        information.PutOn(*m_card);
    }

    std::vector<Element> Records(const std::string& path) const {
        return Parse(m_card->File(path), m_filler);
    }

    // Those of the list that the object directory has under that number.
    std::vector<Element> List(int choice) const {
        // The loop keeps the returned records alive until it ends, so path may refer into them.
        // Only the first entry with the number counts.
        for (const Element& entry : Records(CardInformation::kObjectDirectory)) {
            if (!entry.IsContext(choice))
                continue;
            const std::vector<Element>& path = entry.members.at(0).members;
            const Bytes file = FileAt(path.at(0).value);
            // A path is a file identifier alone, which means the whole file, or is followed by an
            // offset and a length. With offset 16 and length 32, bytes 16 to 47 are parsed.
            if (path.size() == 1)
                return Parse(file, m_filler);
            const auto start = file.begin() + Number(path.at(1));
            return Parse({start, start + Number(path.at(2))}, m_filler);
        }
        throw std::invalid_argument("no such list");
    }

    // In the application.
    Bytes FileAt(const Bytes& id) const { return m_card->File("5015" + ToHex(id)); }

    // Reads the contents as an unsigned big-endian number: 01 00 gives 1, then 1 << 8 | 0 = 256.
    // The tag isn't looked at, so numbers with a context tag can be read as well.
    static long Number(const Element& element) {
        long number = 0;
        for (const unsigned char byte : element.value)
            number = number << 8 | byte;
        return number;
    }

private:
    std::shared_ptr<IasCard> m_card = IasCard::Issued();
    unsigned char m_filler;
};

// The attributes that all objects have, those of the kind, those of the type.
const Element& Common(const Element& record) {
    return record.members.at(0);
}
const Element& OfKind(const Element& record) {
    return record.members.at(1);
}
// Takes the last member and not the third, so it doesn't matter whether a record has something
// between the attributes of its kind and these. The result refers into the record, which must
// outlive it.
const Element& OfType(const Element& record) {
    EXPECT_TRUE(record.members.back().IsContext(1));
    return record.members.back().members.at(0);
}

} // namespace

class CardInformationTest : public testing::TestWithParam<CardInformation> {};

// Both TEST_P below run for each of these, so a layout added here is covered by both.
INSTANTIATE_TEST_SUITE_P(Layouts, CardInformationTest,
                         testing::Values(CardInformation{}, CardInformation{0xff},
                                         CardInformation{0x00, true}, CardInformation{0xff, true}));

// Collects the identifiers of the authentication objects first, because the records of all lists
// may refer to them. Then every reference has to lead to such an object or to a file with
// contents.
TEST_P(CardInformationTest, NamesOnlyWhatIsThere) {
    // The context tags of the directory's entries. 8 is among them, so the authentication objects'
    // own records are checked too.
    constexpr int kLists[] = {0, 1, 3, 4, 7, 8};
    const IssuedCard card(GetParam());
    std::set<Bytes> authentication;
    for (const Element& record : card.List(8))
        EXPECT_TRUE(authentication.insert(OfKind(record).members.at(0).value).second);
    EXPECT_EQ(4U, authentication.size());

    for (const int list : kLists) {
        const std::vector<Element> records = card.List(list);
        EXPECT_FALSE(records.empty()) << list;
        for (const Element& record : records) {
            SCOPED_TRACE(ToHex(record.der));
            Common(record).Visit([&](const Element& element) {
                const bool isId = element.Is(V_ASN1_OCTET_STRING);
                EXPECT_TRUE(!isId || authentication.count(element.value) == 1);
            });
            OfType(record).Visit([&](const Element& element) {
                // Identifiers of keys have one byte.
                const Element* const path = element.Find(V_ASN1_OCTET_STRING);
                // Find sees direct members only, but Visit calls this for every element, so a path
                // is found at any depth. Its two bytes are a file identifier.
                if (path != nullptr && path->value.size() == 2) {
                    EXPECT_FALSE(card.FileAt(path->value).empty());
                }
            });
        }
    }
    EXPECT_EQ(1U, card.Records(CardInformation::kApplications).size());
    EXPECT_EQ(1U, card.Records(CardInformation::kCardInfo).size());
    EXPECT_EQ(4U, card.Records(CardInformation::kKeyContainers).size());
}

// Goes from each certificate by its identifier to a key reference, and from that to the key pair
// that the card should hold there.
TEST_P(CardInformationTest, TiesCertificatesToKeys) {
    const IssuedCard card(GetParam());
    std::map<Bytes, long> references;
    for (const int list : {0, 1})
        for (const Element& key : card.List(list)) {
            const Element& attributes = OfKind(key);
            const long reference = IssuedCard::Number(*attributes.Find(V_ASN1_INTEGER));
            // emplace leaves an entry that is already there, so this compares with the reference
            // seen first. If list 0 gives an identifier reference 1 and list 1 gives it 2, the map
            // keeps 1 and the check fails.
            EXPECT_EQ(reference,
                      references.emplace(attributes.members.at(0).value, reference).first->second);
        }
    const std::vector<Element> certificates = card.List(4);
    EXPECT_EQ(references.size(), certificates.size());
    for (const Element& record : certificates) {
        const Bytes der = card.FileAt(OfType(record).members.at(0).members.at(0).value);
        const unsigned char* next = der.data();
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(
            d2i_X509(nullptr, &next, static_cast<long>(der.size())), X509_free);
        ASSERT_TRUE(certificate);
        // Throws if no key has the certificate's identifier. Together with the equal counts above,
        // this catches certificates without keys.
        const long reference = references.at(OfKind(record).members.at(0).value);
        const test::Key key =
            reference == IasCard::kRsaKey ? test::TestRsaKey() : test::TestEcKey();
        // The first check compares the public key in the certificate with the key pair, the second
        // verifies the signature, which the same key has made.
        EXPECT_EQ(1, X509_check_private_key(certificate.get(), key.get()));
        EXPECT_EQ(1, X509_verify(certificate.get(), key.get()));
    }
}

TEST(CardInformation, IsChangedWithThePin) {
    // The same update gets 6982 before the PIN and 9000 after it. It writes the byte 30 that the
    // file starts with already, so it changes nothing.
    constexpr const char* kExchanges[][2] = {
        {"00a40904045015440400", "6216 80020800 820101 83024404 880120 8a0105 8c03031100 9000"},
        {"00b0000001", "309000"},
        {"00d600000130", "6982"},
        {"00d7440406 540100 530130", "6982"},
        {"002000010431323334", "9000"},
        {"00d600000130", "9000"},
        // The environments that the conditions of files and the card information name
        {"00cb00ff05 7b03800101 00", "7b03800101 a406950108830101 9000"},
        {"00cb00ff05 7b03800102 00", "7b03800102 a406950108830102 9000"},
        {"00200002083132333435363738", "9000"},
        {"00cadfa500", "7004df2a0181 9000"},
    };
    CardInformation information;
    // Comes back in the last exchange as the value of the object df2a.
    information.sessionPin = 0x81;
    const auto card = IasCard::Issued();
    information.PutOn(*card);
    // The expected answer goes through FromHex and ToHex, so that the spaces in the table don't
    // count.
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), ToHex(card->Process(FromHex(command)))) << command;
}

TEST(CardInformation, HasRoomForMoreFiles) {
    // The free space starts at 0x8000 bytes: a file of 0x8001 gets 6a84, and one of 4 leaves
    // 0x7ffc. Deleting that file brings back 0x8000. The new file can be written after the PIN but
    // not read, and the identifier b001 is taken already.
    constexpr const char* kExchanges[][2] = {
        {"00a4040c0a e828bd080f0154455354", "9000"},
        {"00e0000015 6213 81020004 820101 8302b003 8c065b11111111ff", "6982"},
        {"002000010431323334", "9000"},
        {"00e0000015 6213 81028001 820101 8302b003 8c065b11111111ff", "6a84"},
        {"00e0000015 6213 81020004 820101 8302b001 8c065b11111111ff", "6a89"},
        {"00e0000015 6213 81020004 820101 8302b003 8c065b11111111ff", "9000"},
        {"00cadf3505", "df3502 7ffc 9000"},
        {"00d600000401020304", "9000"},
        {"00b0000004", "6982"},
        {"00a4020402b003 00", "6219 80020004 820101 8302b003 880118 8a0105 8c065b11111111ff 9000"},
        {"00e40000", "9000"},
        {"00cadf3505", "df350280009000"},
        {"00a4020402b003", "6a82"},
        {"00a4020c024404", "9000"},
        {"00e40000", "6982"}, // a directory file
    };
    const auto card = IasCard::Issued();
    CardInformation().PutOn(*card);
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), ToHex(card->Process(FromHex(command)))) << command;
}

TEST(CardInformation, KeepsApplicationsApart) {
    // Environment 01 names reference 03 here, where the first application has 01. So the PIN given
    // at the start doesn't allow signing or updating after the change of application, and 6982
    // stays until PIN 03 is given. The file selected last refuses its update although both PINs
    // were given before.
    constexpr const char* kExchanges[][2] = {
        {"002000010431323334", "9000"},
        {"002241b606 800142 840101", "9000"},
        {"00cb00ff0a b603830101 7f49020600 00", "6a88"},
        {"00a4040c0c e828bd080f025345434f4e44", "9000"},
        {"002a9e9a02 0102 00", "6985"}, // the first one's key isn't chosen here
        {"00cb00ff05 7b03800101 00", "7b03800101 a406950108830103 9000"},
        {"00cb00ff05 7b03800103 00", "6a88"},
        {"00cb00ff0a b603830101 7f49020600 00", "b603830101 7f490a06082a8648ce3d030107 9000"},
        {"002241b606 800144 840101", "9000"},
        {"002a9e9a02 0102 00", "6982"},
        {"00a4020c025034", "9000"},
        {"00d600000130", "6982"},
        {"002000030434333231", "9000"},
        {"00d600000130", "9000"},
        {"00a4080c020002", "9000"},
        {"00b0000001", "189000"},
        {"00d600000118", "6982"},
    };
    CardInformation information;
    information.hasSecondApplication = true;
    information.lastUpdate = CardInformation::LastUpdate::Impossible;
    const auto card = IasCard::Issued();
    information.PutOn(*card);
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), ToHex(card->Process(FromHex(command)))) << command;
}
