// Certificates and data objects: their attributes, and that no value is ever lost.
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "OpenedCard.h"
#include "TestSupport.h"
#include "VectorOf.h"

#include <functional>
#include <set>
#include <stdexcept>

namespace {

using IAS::CTransaction;
using IAS::VlmCard;
using VC::ByteVector;
using Info = test::CardInformation;

constexpr char kData[] = "Public data";
constexpr char kDataInRecord[] = "Data in the record";
// Its last two bytes are the D003 that AddContainers() puts into the path and that the tests
// expect as the application; change them together.
constexpr char kFixedFile[] = "5015d003";
constexpr char kFixed[] = "Fixed";

// The fill byte comes first in the constructor and the count second: Bytes(4, 1) is 01010101.
ByteVector Bytes(int size, unsigned char byte = 0x5A) {
    return ByteVector(byte, size);
}

class ValueObjectsTest : public test::OpenedCardTest {
protected:
    using Objects = std::set<std::string>;
    using Change = std::function<void(VlmCard&)>;

    // Searches the public objects before the private ones and returns the first with that label. A
    // missing one throws std::out_of_range, which Try() doesn't catch, so a wrong label can't pass
    // for a refused change.
    static std::shared_ptr<IAS::IDataObject> Data(VlmCard& card, const std::string& label) {
        for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE}) {
            for (const auto& object : card.enumDataObjects(0, access)) {
                if (object->label() == label)
                    return object;
            }
        }
        throw std::out_of_range(label);
    }
    static std::shared_ptr<IAS::ICertificate> Certificate(VlmCard& card, std::size_t number) {
        return card.enumCertificates(0, IAS::ACCESS_PUBLIC).at(number);
    }

    // The object is looked up by its old label. Value and label are staged between beginUpdate()
    // and endUpdate(), so both belong to one update; an empty newLabel leaves the label alone.
    static void SetValue(VlmCard& card, const std::string& label, const ByteVector& value,
                         const std::string& newLabel = "") {
        const auto data = Data(card, label);
        data->beginUpdate();
        data->value(value);
        if (!newLabel.empty())
            data->label(newLabel);
        data->endUpdate();
    }
    static Change SettingValue(const char* label, const ByteVector& value,
                               const char* newLabel = "") {
        // Captures copies, as the change runs later and several times. Of the labels only the
        // pointers are copied, so they must be literals or live as long.
        return [=](VlmCard& card) { SetValue(card, label, value, newLabel); };
    }
    static void CreateData(VlmCard& card, const ByteVector& value) {
        const auto data = card.createDataObject(0, IAS::kUserRole, IAS::kUserRole);
        data->beginUpdate();
        data->label("new");
        data->value(value);
        data->endUpdate();
    }

    // The labels and values of all.
    static Objects All(VlmCard& card) {
        const CTransaction transaction(card);
        // A set makes the order of enumeration irrelevant. A container over the file 1, 2, 3, 4
        // appears as "Fixed 01020304", so a change to either label or value shows.
        Objects all;
        // Generic, because certificates and data objects come as lists of different types.
        const auto add = [&](const auto& objects) {
            for (const auto& object : objects)
                all.insert(object->label() + " " + test::Hex(object->value()));
        };
        for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE}) {
            add(card.enumCertificates(0, access));
            add(card.enumDataObjects(0, access));
        }
        return all;
    }

    void InsertNewCard() {
        // Each card has another signature in it.
        const test::Bytes certificate = m_card->File(Info::kEcCertificate);
        // Replaces m_card, so the certificate has to be taken from the old card before this and
        // put on the new one after it. Otherwise the contents of two cards could not be compared.
        Exchange(IssuedCard());
        m_card->AddFile(Info::kEcCertificate, certificate);
        m_card->SetAttributes(Info::kEcCertificate, test::FromHex("5b 11111111 00"));
        AddFixedContainer("43 000000");
        m_card->AddHandshake(m_interference);
    }

    // A container as cards come with them, with that file.
    void AddFixedContainer(const char* attributes) const {
        AddContainers(attributes, {{kFixed, -1, -1}});
    }
    struct Container {
        const char* label;
        // Counted from 0: with the file 1, 2, 3, 4, an index of 2 and a length of 2 mean the bytes
        // 3 and 4.
        int index; // where its value begins in the file; -1 when it has the whole one
        int length;
    };
    // Appends records to the card's own list of data containers, then creates the one file they
    // all point to. The attributes are those of that file, not of the records.
    void AddContainers(const char* attributes, const std::vector<Container>& containers) const {
        IAS::CCryptoInfoObjectFile<IAS::CCioDataContainer> list;
        list.load(test::VectorOf(m_card->File(Info::kDataContainers)));
        for (const Container& container : containers) {
            IAS::CCiaPath path(ByteVector(), ByteVector("D003"));
            path.setIndex(container.index);
            path.setLength(container.length);
            IAS::CCioObjectValue value;
            // The record holds only the path to the value, which stays in the file.
            value.setType(IAS::CCioObjectValue::Indirect);
            value.setValue(path.encode());
            IAS::CCioOpaqueDO record;
            record.setLabel(VC::AsByteVector(container.label));
            // The flag is set whatever the file's attributes say.
            // FixedContainersOfTheUserCantBeChanged shows that the flag alone doesn't make an
            // object modifiable.
            record.setFlags(IAS::CCioObject::Modifiable);
            record.setValue(value);
            list.append(record);
        }
        test::Bytes content = test::BytesOf(ByteVector(list));
        // Pads the list with zeros to the file's former size. The records must fit into it, as a
        // longer list would be cut off here.
        content.resize(m_card->File(Info::kDataContainers).size());
        m_card->AddFile(Info::kDataContainers, content);
        m_card->ProtectFromChanges(Info::kDataContainers, test::IasCard::kPin);
        m_card->AddFile(kFixedFile, {1, 2, 3, 4});
        m_card->SetAttributes(kFixedFile, test::FromHex(attributes));
    }
};

// ---- Failures ----

const test::Bytes kChanges = {0xD6, 0xE0, 0xE4}; // update, create and delete files

// Makes one of the changes, and yet refuses it.
class LyingCard : public test::CardType {
public:
    // Wraps the real card and passes everything on to it; only the answer to one chosen change is
    // replaced.
    explicit LyingCard(std::shared_ptr<test::IasCard> card) : m_card(std::move(card)) {}

    // Counts changes from 0. With n = 2, two changes are answered truthfully, the third is made
    // but answered with 6F00, and m_left ends at -1.
    void LieAbout(int n) { m_left = n; }
    // Also true before LieAbout() was called, so it means something only after a run that set a
    // number. It stays false if the run made too few changes to reach that number.
    bool HasLied() const { return m_left < 0; }

    test::Bytes Atr() const override { return m_card->Atr(); }
    void Reset() override { m_card->Reset(); }
    test::Bytes Process(const test::Bytes& command) override {
        // The card carries out the command before the answer is chosen, so a change that is
        // reported as failed has still been made.
        const test::Bytes answer = m_card->Process(command);
        const bool isChange = std::count(kChanges.begin(), kChanges.end(), command.at(1)) != 0;
        // The order of the conditions matters: commands that aren't changes don't touch the count,
        // and once it is below 0 it isn't lowered any further.
        return isChange && m_left >= 0 && m_left-- == 0 ? test::Bytes{0x6F, 0x00} : answer;
    }

private:
    const std::shared_ptr<test::IasCard> m_card;
    std::atomic<int> m_left{-1};
};

// Needed as a constant because the suite is instantiated outside the test that holds the table.
// The static_assert there keeps the two equal.
constexpr int kFailingChanges = 11;

class FailingCardTest : public ValueObjectsTest, public testing::WithParamInterface<int> {
protected:
    struct Outcome {
        Objects objects;
        // The change returned without a CardFrameworkException, whatever the card holds now.
        bool isDone;
        // At least one command was refused in this run; when it is false, the loops have gone past
        // the last change.
        bool hasRefused;
    };
    // What a new card holds after the change, once it was pulled and put back.
    Outcome Try(
        const Change& change, const std::function<void()>& fail = [] {}) {
        // A new card for every run, so nothing that an earlier failure left behind can influence
        // the next result.
        InsertNewCard();
        m_inserted->Pull();
        m_liar = std::make_shared<LyingCard>(m_card);
        m_inserted = std::make_unique<test::InsertedCard>(m_liar);
        Outcome outcome{};
        {
            const auto card = Open();
            // Reads every object first, so the change meets objects whose values are already known
            // to this process.
            All(*card);
            const CTransaction transaction(*card);
            // Armed only now, so that the numbering of changes begins with the change under test
            // and not with opening the card.
            fail();
            try {
                change(*card);
                outcome.isDone = true;
            } catch (const VC::CardFrameworkException&) {
            }
            // Asked before Stop(), and Stop() comes before the card is closed, so that only the
            // change itself meets refusals.
            outcome.hasRefused = m_interference->HasRefused();
            m_interference->Stop();
        }
        m_inserted->Pull();
        m_inserted = std::make_unique<test::InsertedCard>(m_card);
        // Read through a new connection and without the liar in between, so the result is what the
        // card really holds and not what the first connection remembered.
        outcome.objects = All(*Open());
        return outcome;
    }

    std::shared_ptr<LyingCard> m_liar;
};

TEST_P(FailingCardTest, EveryObjectStaysWhole) {
    const struct {
        const char* name;
        Change change;
        // False where the old and the new value can't be on the card together. It chooses the
        // failures tried below: such cases are lied to, the others have the card stop for good.
        bool hasRoomForBoth = true;
    } cases[] = {
        {"enlarging", SettingValue(kData, Bytes(300), "changed")},
        {"replacing", SettingValue(kData, Bytes(4), "changed")},
        {"replacing in place", SettingValue(kData, Bytes(4))},
        {"emptying", SettingValue(kData, ByteVector())},
        {"moving out of the record", SettingValue(kDataInRecord, Bytes(5))},
        {"creating data", [](VlmCard& card) { CreateData(card, Bytes(300)); }},
        {"creating a certificate",
         [](VlmCard& card) {
             const auto certificate = card.createCertificate(0, IAS::PROT_FREE, IAS::kUserRole);
             certificate->beginUpdate();
             certificate->label("new");
             certificate->value(Certificate(card, 0)->value());
             certificate->endUpdate();
         }},
        {"deleting data", [](VlmCard& card) { Data(card, kData)->destroy(); }},
        {"deleting a certificate", [](VlmCard& card) { Certificate(card, 0)->destroy(); }},
        {"enlarging a fixed one", SettingValue(kFixed, Bytes(300)), false},
        {"enlarging without room",
         [this](VlmCard& card) {
             // One byte less than the new value needs, so the old value has to make way before the
             // new one fits. It is set within the change because each run has a new card.
             m_card->SetFreeMemory(299);
             SetValue(card, kData, Bytes(300));
         },
         false},
    };
    const Objects before = Try([](VlmCard&) {}).objects;
    static_assert(std::size(cases) == kFailingChanges);
    const auto& c = cases[GetParam()];
    SCOPED_TRACE(c.name);
    const Outcome done = Try(c.change);
    EXPECT_TRUE(done.isDone);
    // Guards the comparisons that follow: if the change had no visible effect, old and new could
    // not be told apart.
    EXPECT_NE(done.objects, before);
    // Starts with hasRefused set so that the loop runs at least once.
    Outcome outcome{{}, false, true};
    // Ends with the first run in which nothing was refused. A change of three commands gives
    // refusals for n = 0, 1 and 2, and the run with n = 3 goes through undisturbed.
    for (int n = 0; outcome.hasRefused; ++n) {
        SCOPED_TRACE(testing::Message() << "refuses change " << n);
        outcome = Try(c.change, [&] { m_interference->Refuse(kChanges, n); });
        // After a single refusal, the card must match what the caller was told: the new state if
        // the change returned, the old one if it threw.
        EXPECT_EQ(outcome.objects, outcome.isDone ? done.objects : before);
    }
    bool hasLied = !c.hasRoomForBoth;
    for (int n = 0; hasLied; ++n) {
        SCOPED_TRACE(testing::Message() << "lies about change " << n);
        outcome = Try(c.change, [&] { m_liar->LieAbout(n); });
        hasLied = m_liar->HasLied();
        // Less strict than above: a reported failure may leave either state. The old state after a
        // reported success is not accepted, nor is a mixture, as both are then compared with the
        // new state.
        const bool isOld = !outcome.isDone && outcome.objects == before;
        EXPECT_EQ(outcome.objects, isOld ? before : done.objects);
    }
    outcome.hasRefused = c.hasRoomForBoth;
    for (int n = 0; outcome.hasRefused; ++n) {
        SCOPED_TRACE(testing::Message() << "stops at change " << n);
        // From this change on, no further one gets through, so nothing can be put right by later
        // commands in the same session.
        outcome = Try(c.change, [&] { m_interference->RefuseAllFrom(kChanges, n); });
        const bool isOld = !outcome.isDone && outcome.objects == before;
        EXPECT_EQ(outcome.objects, isOld ? before : done.objects);
    }
}

// The parameter is the index into the table of cases, 0 to 10.
INSTANTIATE_TEST_SUITE_P(Changes, FailingCardTest, testing::Range(0, kFailingChanges));

TEST_F(ValueObjectsTest, ValuesThatDontFitChangeNothing) {
    InsertNewCard();
    const auto card = Open();
    const auto before = All(*card);
    // Limited only after the contents were read for comparison. 100 is too little for any of the
    // 300-byte values below.
    m_card->SetFreeMemory(100);
    const CTransaction transaction(*card);
    for (const Change& change : {SettingValue(kData, Bytes(300)), SettingValue(kFixed, Bytes(300)),
                                 SettingValue(kDataInRecord, Bytes(300)),
                                 Change([](VlmCard& c) { CreateData(c, Bytes(300)); })})
        EXPECT_EQ(test::FailureOf([&] { change(*card); }), VC::ExcCardFull);
    EXPECT_EQ(All(*card), before);
}

// ---- Other processes ----

TEST_F(ValueObjectsTest, OthersSeeNewValues) {
    InsertNewCard();
    const char* const kLabels[] = {kData, kFixed, "Private data"};
    // The first value is as long as the one on the card, and the third as long as the second, so a
    // new value can't be recognised by its length alone.
    const ByteVector values[] = {Bytes(4, 1), Bytes(300, 2), Bytes(300, 3), ByteVector()};
    test::ChildProcess other([&](const test::ChildProcess::Parent& parent) {
        const auto card = Open();
        std::vector<std::shared_ptr<IAS::IDataObject>> objects;
        {
            const CTransaction transaction(*card);
            for (const char* label : kLabels) {
                // The other process keeps these objects and reads their values once. It later asks
                // the same objects again, so an outdated remembered value would be noticed.
                objects.push_back(Data(*card, label));
                EXPECT_EQ(objects.back()->value().size(), 4);
            }
        }
        for (const ByteVector& value : values) {
            // The two processes take turns: the report says that this one is ready, and it then
            // waits until the new values are written before it reads.
            parent.Report('.');
            parent.Wait();
            const CTransaction transaction(*card);
            for (const auto& object : objects)
                EXPECT_EQ(test::Hex(object->value()), test::Hex(value)) << object->label();
        }
        // Failed expectations here are unknown to the parent's test, so they are passed on as the
        // exit code that Join() returns.
        return HasFailure() ? 1 : 0;
    });
    const auto card = Open();
    for (const ByteVector& value : values) {
        // Nothing is written until the other process has finished reading the previous values.
        ASSERT_EQ(other.Next(), '.');
        const CTransaction transaction(*card);
        for (const char* label : kLabels)
            SetValue(*card, label, value);
        other.Tell();
    }
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ValueObjectsTest, PrivateValuesGoWithTheLogin) {
    const auto card = Open(false);
    card->registerSecurityHandler(nullptr); // the card decides
    const CTransaction transaction(*card);
    const auto data = Data(*card, "Private data");
    const auto pin = card->getAuth(0, ByteVector("AD01"));
    pin->verify(VC::AsByteVector("1234"));
    EXPECT_EQ(data->value(), ByteVector("44556677"));
    pin->logout();
    // The value was read successfully just before, but after the logout the object must not answer
    // from memory.
    EXPECT_EQ(test::FailureOf([&] { data->value(); }), "IsoException");
}

// What is staged must not bring back a file that has gone meanwhile.
TEST_F(ValueObjectsTest, StagedLabelKeepsTheValueOfOthers) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const auto data = Data(*card, kData);
    data->beginUpdate();
    data->label("changed");
    // A second object for the same handle, so its update goes past the first one, which still has
    // a label staged.
    const auto other = m_objects.dataObject(*card, data->objHandle());
    other->beginUpdate();
    other->value(Bytes(20));
    other->endUpdate();
    // Writes the label only. Had it written back the whole record as it was at beginUpdate(), it
    // would point to the old value again.
    data->endUpdate();
    EXPECT_EQ(test::Hex(Data(*card, "changed")->value()), test::Hex(Bytes(20)));
}

// ---- Certificates ----

TEST_F(ValueObjectsTest, CertificatesTellWhatStandsInThem) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const auto known = Certificate(*card, 0);
    const auto certificate = card->createCertificate(0, IAS::PROT_FREE, IAS::kUserRole);
    certificate->destroy();
    EXPECT_EQ(test::FailureOf([&] { certificate->handle(); }), VC::ExcIllegalParameter);
    EXPECT_EQ(test::FailureOf([&] { certificate->label("new"); }), VC::ExcAttributeReadOnly);
    m_inserted->ClearLog();
    certificate->beginUpdate();
    // A certificate without a value can't be stored. This is found before a command is sent, and
    // the failed endUpdate() still ends the update, so the label is read-only again.
    EXPECT_EQ(test::FailureOf([&] { certificate->endUpdate(); }), VC::ExcObjectNotFound);
    EXPECT_EQ(Commands(), 0);
    EXPECT_EQ(test::FailureOf([&] { certificate->label("new"); }), VC::ExcAttributeReadOnly);

    const auto dateOf = [](const char* text) { return IAS::Date().fromBER(text); };
    certificate->beginUpdate();
    // The subject given here differs from the one inside the certificate. After storing, the
    // certificate's own subject is returned, while the identifier stays as set.
    certificate->iD(ByteVector("0102"));
    certificate->subject(ByteVector("3000"));
    certificate->startDate(dateOf("20240101000000Z"));
    certificate->endDate(dateOf("20250101000000Z"));
    ByteVector padded = known->value();
    // Two bytes beyond the end of the certificate; the stored value must come back without them.
    padded += ByteVector("0000");
    certificate->value(padded);
    certificate->endUpdate();

    // The card already has two certificates, so the new one is number 2. The enumeration has to
    // return the very object that was created, not a second one for the same record.
    const auto stored = Certificate(*card, 2);
    EXPECT_EQ(stored, certificate);
    EXPECT_EQ(certificate->value(), known->value());
    m_inserted->ClearLog();
    EXPECT_EQ(certificate->subject(), known->subject());
    EXPECT_EQ(Commands(), Commands("20")); // values are read once
    EXPECT_EQ(certificate->issuer(), known->issuer());
    // 02 is the DER tag of an INTEGER: the serial number is returned with its tag and length.
    EXPECT_EQ(certificate->serialNumber().substr(0, 1), ByteVector("02"));
    EXPECT_EQ(test::Hex(certificate->iD()), "0102");
    EXPECT_EQ(certificate->startDate().year, 2024);
    EXPECT_EQ(certificate->endDate().year, 2025);
    EXPECT_FALSE(certificate->priv());
    EXPECT_TRUE(certificate->modifiable());
    EXPECT_EQ(certificate->protectionClass(1), IAS::PROT_FREE);
    EXPECT_EQ(certificate->protectionClass(2), IAS::kUserRole);
    EXPECT_EQ(test::FailureOf([&] { certificate->protectionClass(4); }), VC::ExcIllegalParameter);

    certificate->beginUpdate();
    // Once stored, a certificate's value is fixed, even inside an update; its label and identifier
    // can still be changed.
    EXPECT_EQ(test::FailureOf([&] { certificate->value(padded); }), VC::ExcAttributeReadOnly);
    EXPECT_EQ(test::FailureOf([&] { certificate->modifiable(false); }), VC::ExcAttributeReadOnly);
    certificate->label("lost");
    // Beginning again discards what was staged, so the label "lost" is not written, and only the
    // identifier changes.
    certificate->beginUpdate();
    certificate->iD(ByteVector("03"));
    certificate->endUpdate();
    EXPECT_EQ(certificate->label(), "");
    EXPECT_EQ(test::Hex(certificate->iD()), "03");

    certificate->destroy();
    EXPECT_EQ(card->enumCertificates(0, IAS::ACCESS_PUBLIC).size(), 2U);
    EXPECT_EQ(test::FailureOf([&] { certificate->label(); }), VC::ExcFail);
}

// Some records lack the zero in front of a high bit.
TEST_F(ValueObjectsTest, SerialNumbersAreNegativeOnlyWhereTheirCertificatesSaySo) {
    // In DER, 128 is 02020080 and -128 is 020180, as a leading bit of 1 means a negative number.
    // Both records say 020180, so only the certificate can decide. The order must be that of the
    // records on the card.
    const struct {
        const char* file;
        long number;
        const char* shown;
    } cases[] = {{Info::kRsaCertificate, 0x80, "02020080"},
                 {Info::kEcCertificate, -0x80, "020180"}};
    IAS::CCryptoInfoObjectFile<IAS::CCioCertificate> list;
    list.load(test::VectorOf(m_card->File(Info::kCertificates)));
    for (int i = 0; i < list.count(); ++i) {
        // This is a copy, so the change takes effect only through replace(). A record of another
        // type would throw std::bad_cast.
        auto record = dynamic_cast<IAS::CCioX509Certificate&>(*list.object(i));
        record.setSerialNumber(ByteVector("020180"));
        list.replace(i, record);
        m_card->AddFile(cases[i].file, test::DerOf(test::NewCertificate("Holder", cases[i].number,
                                                                        test::TestEcKey())));
    }
    test::Bytes content = test::BytesOf(ByteVector(list));
    content.resize(m_card->File(Info::kCertificates).size());
    m_card->AddFile(Info::kCertificates, content);
    // Opened only after the files were exchanged, so nothing of the former contents can have been
    // read.
    const auto card = Open();
    const CTransaction transaction(*card);
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(test::Hex(Certificate(*card, i)->serialNumber()), cases[i].shown);
}

// ---- Data ----

TEST_F(ValueObjectsTest, DataKeepsItsAttributes) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const auto data = card->createDataObject(0, IAS::kUserRole, IAS::kUserRole);
    data->beginUpdate();
    data->application("Program");
    data->label("Empty");
    data->oid(ByteVector("06032A0304"));
    // Accepted is 06, the length 03 and exactly three bytes. These have another tag, too few
    // bytes, one too many, another tag again, and no content at all. The refusals leave the value
    // staged above in place.
    for (const char* wrong : {"0402", "06032A", "06032A030400", "0403010203", "0600"})
        EXPECT_EQ(test::FailureOf([&] { data->oid(ByteVector(wrong)); }), VC::ExcIllegalParameter)
            << wrong;
    m_inserted->ClearLog();
    data->endUpdate();
    // An empty value needs no file of its own, so storing the object must not create one.
    EXPECT_EQ(Commands("e0"), 0);
    EXPECT_EQ(data->application(), "Program");
    EXPECT_EQ(test::Hex(data->oid()), "06032A0304");
    EXPECT_TRUE(data->priv());
    EXPECT_TRUE(data->value().empty());
    EXPECT_EQ(Data(*card, "Empty"), data);
    EXPECT_EQ(test::Hex(Data(*card, kData)->oid()), "0603883701");

    data->beginUpdate();
    // An empty vector removes the identifier, unlike "0600", which is refused as malformed.
    data->oid(ByteVector());
    data->value(ByteVector("0102"));
    data->endUpdate();
    EXPECT_TRUE(data->oid().empty());
    EXPECT_EQ(test::Hex(data->value()), "0102");
}

TEST_F(ValueObjectsTest, FixedContainersGoByTheirFiles) {
    AddFixedContainer("43 000000");
    const auto card = Open();
    const CTransaction transaction(*card);
    const auto data = Data(*card, kFixed);
    EXPECT_EQ(data->application(), "D003");
    EXPECT_TRUE(data->modifiable());
    EXPECT_FALSE(data->priv());

    // Four bytes fit the file exactly. The next SetValue() still finds the object as kFixed, so
    // the label given here wasn't stored; with five bytes the new label is.
    SetValue(*card, kFixed, Bytes(4), "lost");
    EXPECT_EQ(test::VectorOf(m_card->File(kFixedFile)), Bytes(4));
    SetValue(*card, kFixed, Bytes(5), "kept");
    EXPECT_EQ(test::VectorOf(m_card->File(kFixedFile)), Bytes(5));
    EXPECT_EQ(Data(*card, "kept")->application(), "D003");
}

TEST_F(ValueObjectsTest, ValuesInOneFileDontGoTogether) {
    // "a" has the bytes 1 and 2 of the file and "b" has 3 and 4, so destroying "a" must leave the
    // file as it is.
    AddContainers("5b 11111111 00", {{"a", 0, 2}, {"b", 2, 2}});
    const auto card = Open();
    const CTransaction transaction(*card);
    Data(*card, "a")->destroy();
    EXPECT_EQ(m_card->File(kFixedFile), (test::Bytes{1, 2, 3, 4}));
    // The call is itself the check, as Data() throws if "b" has gone.
    Data(*card, "b");
}

TEST_F(ValueObjectsTest, FixedContainersOfTheUserCantBeChanged) {
    AddFixedContainer("03 1111");
    const auto card = Open();
    const CTransaction transaction(*card);
    const auto data = Data(*card, kFixed);
    EXPECT_FALSE(data->modifiable());
    EXPECT_TRUE(data->priv());
    // Destroying is judged apart from modifying: this object can be removed, although an update
    // can't even begin.
    EXPECT_TRUE(data->destroyable());
    EXPECT_EQ(test::FailureOf([&] { data->beginUpdate(); }), VC::ExcAttributeReadOnly);
    EXPECT_EQ(data->securityCondition(8).type(), IAS::CCioSecurityCondition::None);
}

} // namespace
