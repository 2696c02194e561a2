// The card is pulled after any command of any change, and nobody loses anything.
#include "CoreLib/ByteVectorUtils.h"
#include "CutStep.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "KeyNumbers.h"
#include "OpenedCard.h"
#include "VectorOf.h"

#include <algorithm>
#include <functional>
#include <ostream>
#include <set>
#include <string>

namespace {

using IAS::CTransaction;
using IAS::VlmCard;
using VC::ByteVector;
using Info = test::CardInformation;

constexpr IAS::AccessClass kAccesses[] = {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE};
// Update, create and delete files, and write and make keys.
const test::Bytes kChanges = {0xD6, 0xD7, 0xE0, 0xE4, 0xDB, 0x46, 0x47};
constexpr char kMade[] = "made";

using Lists = std::vector<std::shared_ptr<IAS::ICardObject>>;

// The order is fixed: public before private, and within these certificates, data, public keys,
// private keys. ChangeOne relies on it when it takes the same place in the lists of two programs
// for the same object.
Lists AllObjects(VlmCard& card) {
    Lists all;
    // Generic, so that it takes whatever pointers an enumeration returns; insert converts them to
    // ICardObject.
    const auto add = [&](const auto& objects) {
        all.insert(all.end(), objects.begin(), objects.end());
    };
    for (const IAS::AccessClass access : kAccesses) {
        add(card.enumCertificates(0, access));
        add(card.enumDataObjects(0, access));
        add(card.enumPublicKeys(0, access));
        add(card.enumPrivateKeys(0, access));
    }
    return all;
}

// Type and label must both fit: "RSA key" is the label of a private and of a public key, and Type
// picks between them. If there is none, std::out_of_range flies past the test's catch of
// CardFrameworkException, so a missing object isn't taken for a refused command.
template <typename Type>
std::shared_ptr<Type> Find(VlmCard& card, const std::string& label) {
    for (const auto& object : AllObjects(card)) {
        auto found = std::dynamic_pointer_cast<Type>(object);
        if (found != nullptr && found->label() == label)
            return found;
    }
    throw std::out_of_range(label);
}

// The word in front keeps the two halves of a pair apart, which can share label and modulus. The
// casts are tried in turn, and the last is to a reference: an object of no kind listed here throws
// std::bad_cast instead of getting a wrong description.
std::string ValueOf(const IAS::ICardObject& object) {
    if (const auto* const certificate = dynamic_cast<const IAS::ICertificate*>(&object))
        return "certificate " + test::Hex(certificate->value());
    if (const auto* const data = dynamic_cast<const IAS::IDataObject*>(&object))
        return "data " + test::Hex(data->value());
    if (const auto* const key = dynamic_cast<const IAS::IPrivateRsaKey*>(&object))
        return "private " + test::Hex(key->value().modulus);
    if (const auto* const key = dynamic_cast<const IAS::IPrivateEcKey*>(&object))
        return "private " + test::Hex(key->value().x);
    if (const auto* const key = dynamic_cast<const IAS::IPublicRsaKey*>(&object))
        return "public " + test::Hex(key->value().modulus);
    return "public " + test::Hex(dynamic_cast<const IAS::IPublicEcKey&>(object).value().x);
}

struct Change {
    const char* name;
    std::function<void(VlmCard&)> make;
    // The longest ones are tried in two tests, each of which leaves out every other command.
    int firstCut = 0;
    // Multiplied by test::kCutStep. If that is 1, AllGoEven is cut off after 0, 2, 4 commands and
    // AllGoOdd after 1, 3, 5.
    int cutStep = 1;
};

// GoogleTest finds this by its name and prints the change with it, instead of the bytes of the
// struct.
void PrintTo(const Change& change, std::ostream* out) {
    *out << change.name;
}

// The lambda keeps the bare pointers, so the texts must outlive the test: literals, or a string
// that is never changed, such as kLongName.
template <typename Type>
Change Renaming(const char* name, const char* label, const char* newLabel) {
    return {name, [=](VlmCard& card) {
                const auto object = Find<Type>(card, label);
                object->beginUpdate();
                object->label(newLabel);
                object->endUpdate();
            }};
}

template <typename Type>
Change Deleting(const char* name, const char* label) {
    return {name, [=](VlmCard& card) { Find<Type>(card, label)->destroy(); }};
}

// The stage sets what is special to the object while the update is open. Object has to be named in
// the call, as it can't be deduced from a lambda passed as a std::function.
template <typename Object>
void Create(const std::shared_ptr<Object>& object, const std::function<void(Object&)>& stage) {
    object->beginUpdate();
    object->label(kMade);
    stage(*object);
    object->endUpdate();
}

// Shared by the two ways to get a private key: the stage either hands over a value or lets a pair
// be generated. The cast to a reference throws if the new key isn't an elliptic one.
void CreateKey(VlmCard& card, const std::function<void(IAS::IPrivateEcKey&)>& stage) {
    Create<IAS::IPrivateKey>(card.createPrivateKey(0, 1, 1, IAS::EcKeyType), [&](auto& key) {
        key.sign(true);
        key.derive(true);
        key.subject(ByteVector("3000"));
        stage(dynamic_cast<IAS::IPrivateEcKey&>(key));
    });
}

// Must stand before kCases, whose initialisation takes its c_str(); within a file, such objects
// are initialised from top to bottom.
const std::string kLongName(230, 'n');

const Change kCases[] = {
    Renaming<IAS::IPrivateKey>("PrivateKeyGrows", "RSA key", "Signature key"),
    Renaming<IAS::IPrivateKey>("PrivateKeyShrinks", "RSA key", "Mail"),
    Renaming<IAS::IPrivateKey>("PrivateKeyGetsALongName", "RSA key", kLongName.c_str()),
    Deleting<IAS::IPrivateKey>("PrivateKeyGoes", "RSA key"),
    {"PrivateKeyComes",
     [](VlmCard& card) {
         CreateKey(card, [](IAS::IPrivateEcKey& key) {
             key.value(test::EcBlobOf(test::LoadKey("other-ec.pem")));
         });
     }},
    {"PairIsMade",
     [](VlmCard& card) {
         // The values differ in each run, which is why Described shortens those of objects named
         // kMade.
         CreateKey(card, [](IAS::IPrivateEcKey& key) { key.generateKeyPair(test::kCurve); });
     }},
    Renaming<IAS::IPublicKey>("PublicKeyGrows", "RSA key", "Signature key"),
    Deleting<IAS::IPublicKey>("PublicKeyGoes", "RSA key"),
    {"PublicKeyComes",
     [](VlmCard& card) {
         Create<IAS::IPublicKey>(card.createPublicKey(0, 0, 1, IAS::EcKeyType), [](auto& key) {
             key.verify(true);
             dynamic_cast<IAS::IPublicEcKey&>(key).value(
                 test::EcBlobOf(test::LoadKey("other-ec.pem")));
         });
     }},
    Renaming<IAS::ICertificate>("CertificateGrows", "RSA key certificate", "The one for my mail"),
    Renaming<IAS::ICertificate>("CertificateShrinks", "RSA key certificate", "Mail"),
    Deleting<IAS::ICertificate>("CertificateGoes", "RSA key certificate"),
    {"CertificateComes",
     [](VlmCard& card) {
         const ByteVector value = Find<IAS::ICertificate>(card, "RSA key certificate")->value();
         Create<IAS::ICertificate>(card.createCertificate(0, 0, 1),
                                   [&](auto& certificate) { certificate.value(value); });
     }},
    Renaming<IAS::IDataObject>("DataGrow", "Public data", "Data for everybody"),
    Deleting<IAS::IDataObject>("DataGo", "Public data"),
    {"DataCome",
     [](VlmCard& card) {
         // 600 bytes are more than the 255 that a short command can carry.
         Create<IAS::IDataObject>(card.createDataObject(0, 1, 1),
                                  [](auto& data) { data.value(ByteVector(0x5A, 600)); });
     }},
    {"LabelGrows", [](VlmCard& card) { card.label(0, "The new name of the test card"); }},
    {"LabelShrinks", [](VlmCard& card) { card.label(0, "New"); }},
    {"AllGoEven", [](VlmCard& card) { card.initCard(0); }, 0, 2},
    {"AllGoOdd", [](VlmCard& card) { card.initCard(0); }, 1, 2},
};

class CutOffTest : public test::OpenedCardTest, public testing::WithParamInterface<Change> {
protected:
    using Objects = std::multiset<std::string>;

    // Their names and values, and the card's own name.
    static Objects All(VlmCard& card) {
        // The test also calls this while its own transaction is open, so transactions have to
        // nest.
        const CTransaction transaction(card);
        Objects all = Described(AllObjects(card));
        all.insert("card " + card.label(0));
        return all;
    }
    // An object becomes "label: value", so a lost object, a lost name and a damaged value all show
    // up as a difference between two sets. Of a new object only the kind is left, as in "made:
    // priv", because a generated key is another one each time.
    static Objects Described(const Lists& objects) {
        Objects described;
        for (const auto& object : objects) {
            const std::string value = ValueOf(*object);
            const bool isNew = object->label() == kMade;
            described.insert(object->label() + ": " + (isNew ? value.substr(0, 4) : value));
        }
        return described;
    }
    static Objects Common(const Objects& one, const Objects& other) {
        Objects common;
        std::set_intersection(one.begin(), one.end(), other.begin(), other.end(),
                              std::inserter(common, common.end()));
        return common;
    }
    // Counts matter: an object that is in one set twice and in the other once is not included.
    static bool Includes(const Objects& all, const Objects& some) {
        return std::includes(all.begin(), all.end(), some.begin(), some.end());
    }

    // Keys with the names of their holders, which don't fit into one command.
    void InsertNewCard() {
        Exchange(IssuedCard());
        // Runs over m_lists, not kLists, because the first card is made before MakeLists has
        // filled it.
        for (std::size_t i = 0; i < m_lists.size(); ++i) {
            m_card->AddFile(kLists[i], m_lists[i]);
            m_card->ProtectFromChanges(kLists[i], test::IasCard::kPin);
        }
        // The values can be deleted, and each has a certificate of its own.
        for (const char* const file : {Info::kRsaCertificate, Info::kEcCertificate}) {
            // Does nothing after the first call, so all later cards get the certificates of the
            // first one.
            m_certificates.emplace(file, m_card->File(file));
            m_card->AddFile(file, m_certificates.at(file));
            m_card->SetAttributes(file, test::FromHex("5b 11111111 00"));
        }
        m_card->AddHandshake(m_interference);
    }
    // Lets the library write the long names once and keeps the resulting files for the cards to
    // come. It needs an inserted card and may be called once only: a second call would make
    // m_lists longer than kLists, which InsertNewCard reads with the same index.
    void MakeLists() {
        const auto card = Open();
        const CTransaction transaction(*card);
        const auto setSubject = [](auto& key) {
            // The last byte of the header is the length, 0xF0 or 240, and as many bytes follow:
            // 243 in all.
            ByteVector name("3081F0");
            name += ByteVector(0x01, 0xF0);
            key.beginUpdate();
            key.subject(name);
            key.endUpdate();
        };
        setSubject(*Find<IAS::IPrivateKey>(*card, "EC key"));
        setSubject(*Find<IAS::IPublicKey>(*card, "EC key"));
        for (const char* const list : kLists)
            m_lists.push_back(m_card->File(list));
    }

    // One of the objects is renamed or deleted, and nothing else, as all programs see it: also
    // those that still have the objects from before.
    void ChangeOne(VlmCard& card, int number) {
        // Opened before the change, so that it has seen the old state and must notice the new one.
        const auto other = Open();
        const Objects before = All(*other);
        std::vector<Lists> known;
        for (VlmCard* const program : {&card, other.get()}) {
            const CTransaction transaction(*program);
            known.push_back(AllObjects(*program));
        }
        if (known[0].empty())
            return;
        // Neighbouring numbers share a place, and the lowest bit chooses between deleting and
        // renaming. With six objects, 21 gives 10 % 6, the object at 4, which is renamed. The
        // return above keeps this from dividing by zero.
        const std::size_t place = static_cast<std::size_t>(number / 2) % known[0].size();
        Objects after = before;
        {
            const CTransaction transaction(card);
            IAS::ICardObject& object = *known[0][place];
            // Erases through an iterator, as erasing by value would take all equal entries. It
            // comes before the change, while the object still has its old description.
            after.erase(after.find(*Described({known[0][place]}).begin()));
            if (number % 2 == 0) {
                object.destroy();
                for (Lists& objects : known)
                    objects.erase(objects.begin() + static_cast<std::ptrdiff_t>(place));
            } else {
                object.beginUpdate();
                object.label("Renamed");
                object.endUpdate();
                // Described anew, not put together from the old text: a "made" object shows its
                // whole value once it has another name.
                after.merge(Described({known[0][place]}));
            }
        }
        EXPECT_EQ(All(card), after);
        EXPECT_EQ(All(*other), after);
        EXPECT_EQ(All(*Open()), after);
        // The lists of known objects don't contain the card's own name.
        after.erase(after.find("card " + card.label(0)));
        for (std::size_t program = 0; program < known.size(); ++program) {
            VlmCard& its = program == 0 ? card : *other;
            const CTransaction transaction(its);
            EXPECT_EQ(Described(known[program]), after);
        }
    }

    // A change of each list that changes nothing.
    static void TouchLists(VlmCard& card) {
        const CTransaction transaction(card);
        const auto touch = [](const auto& objects) {
            if (objects.empty())
                return;
            objects.front()->beginUpdate();
            objects.front()->endUpdate();
        };
        touch(card.enumCertificates(0, IAS::ACCESS_PUBLIC));
        touch(card.enumDataObjects(0, IAS::ACCESS_PUBLIC));
        touch(card.enumPublicKeys(0, IAS::ACCESS_PUBLIC));
        touch(card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE));
        card.deleteUnnamedFiles(0);
        // The first call may find files that the cut left behind; it must leave nothing for the
        // second.
        EXPECT_EQ(card.deleteUnnamedFiles(0), 0);
    }

    static constexpr const char* kLists[] = {Info::kPrivateKeys, Info::kPublicKeys};
    std::vector<test::Bytes> m_lists;
    std::map<std::string, test::Bytes> m_certificates;
};

TEST_P(CutOffTest, NothingIsLost) {
    InsertNewCard();
    MakeLists();
    const Objects before = All(*Open());
    {
        const auto card = Open();
        const CTransaction transaction(*card);
        GetParam().make(*card);
    }
    const Objects after = All(*Open());
    // A change without effect would make all comparisons below pass.
    EXPECT_NE(before, after);
    Objects both;
    // The union takes the higher count of each entry, not the sum. If A becomes A2 beside an
    // unchanged B, both is {A, A2, B} and staying is {B}.
    std::set_union(before.begin(), before.end(), after.begin(), after.end(),
                   std::inserter(both, both.end()));
    const Objects staying = Common(before, after);

    bool isCutOff = true;
    Objects seen; // by the process whose change it was, when the card answers again
    // Each round takes a new card and lets more commands pass, until the change gets through
    // without a refusal. That last round is checked too.
    for (int n = GetParam().firstCut; isCutOff; n += GetParam().cutStep * test::kCutStep) {
        SCOPED_TRACE(testing::Message() << "after " << n << " commands");
        InsertNewCard();
        {
            const auto card = Open();
            const CTransaction transaction(*card);
            // Set after the card has been opened, so that the count starts with the change itself.
            m_interference->RefuseAllFrom(kChanges, n);
            try {
                GetParam().make(*card);
            } catch (const VC::CardFrameworkException&) {
            }
            isCutOff = m_interference->HasRefused();
            m_interference->Stop();
            // Read with the objects and whatever the process remembers from the failed change; a
            // process that starts afresh must see the same.
            seen = All(*card);
        }
        // The assignment below builds the new InsertedCard before it destroys the old one, so the
        // old one is pulled first. m_card stays, and with it what was written.
        m_inserted->Pull();
        m_inserted = std::make_unique<test::InsertedCard>(m_card);
        const auto card = Open();
        const Objects left = All(*card);
        EXPECT_EQ(left, seen);
        EXPECT_TRUE(Includes(left, staying));
        EXPECT_TRUE(Includes(both, left)); // nothing is there twice
        // Something that was to be changed is there in one form or the other.
        if (before.size() - staying.size() <= 1) {
            // Includes alone would accept a renamed object that is there under both names.
            EXPECT_TRUE(left == before || left == after);
        }

        constexpr int kNextObject = 7; // ever another one, renamed or deleted in turn
        ChangeOne(*card, kNextObject * n);
        const Objects changed = All(*card);
        TouchLists(*card);
        EXPECT_EQ(All(*card), changed);
        if (HasFailure())
            break;
    }
}

// The names become parts of test names, so they must be unique and consist of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Changes, CutOffTest, testing::ValuesIn(kCases),
                         [](const auto& test) { return test.param.name; });

} // namespace
