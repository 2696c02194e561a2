// Certificates that several processes store on a card and delete, whatever the card refuses.
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "CutStep.h"
#include "DespiteReset.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/tests/CardBytes.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "OpenedCard.h"
#include "TestSupport.h"
#include "VectorOf.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace {

using IAS::CCioX509Certificate;
using IAS::CTransaction;
using IAS::ObjectHandle;
using IAS::VlmCard;
using VC::ByteVector;
using Info = test::CardInformation;
using Texts = std::vector<std::string>;

// The two labels that a card lists before a test changes anything, in this order. The tests
// compare whole lists, so the order counts too.
const char kRsa[] = "RSA key certificate";
const char kEc[] = "EC key certificate";

// Only these instructions are refused by the interference, so what a refused change has left can
// still be read.
const test::Bytes kChanges = {0xD6, 0xE0, 0xE4}; // update, create and delete files

class StoredObjectsTest : public test::OpenedCardTest {
protected:
    // Everything happens in one transaction, and the certificate takes shape between beginUpdate
    // and endUpdate. Each certificate gets the same ID, so the tests tell them apart by label
    // alone. The value is size bytes of 0x30.
    static void Store(VlmCard& card, const std::string& label, int size = 300) {
        const CTransaction transaction(card);
        const auto certificate = card.createCertificate(0, IAS::PROT_FREE, IAS::kUserRole);
        certificate->beginUpdate();
        certificate->label(label);
        certificate->iD(ByteVector("01"));
        certificate->value(ByteVector(0x30, size));
        certificate->endUpdate();
    }

    // Destroys each public certificate with this label, so two of the same name both go. If none
    // has it, nothing happens and nothing fails.
    static void Delete(VlmCard& card, const std::string& label) {
        const CTransaction transaction(card);
        for (const auto& object : card.enumCertificates(0, IAS::ACCESS_PUBLIC)) {
            if (object->label() == label)
                object->destroy();
        }
    }

    // Looks the record up by its handle, so it fails if the record is gone. Callers hold a
    // transaction around it.
    static std::string LabelOf(VlmCard& card, const ObjectHandle& handle) {
        return VC::AsString(card.getRecord<IAS::CCioCertificate>(handle)->label());
    }

    // Takes each label by way of the object's handle, not from the object itself, so a handle that
    // leads to the wrong record shows up here as well.
    static Texts Labels(VlmCard& card) {
        const CTransaction transaction(card);
        Texts labels;
        for (const auto& object : card.enumCertificates(0, IAS::ACCESS_PUBLIC))
            labels.push_back(LabelOf(card, object->objHandle()));
        return labels;
    }

    // What stands in the file.
    Texts LabelsOnCard() const {
        // Parses the bytes the simulated card holds, past VlmCard and whatever it remembers.
        // Compared with Labels, this shows whether a process and the card agree.
        IAS::CCryptoInfoObjectFile<IAS::CCioCertificate> list;
        const ByteVector file = test::VectorOf(m_card->File(Info::kCertificates));
        // The file can be longer than its records, so only the part up to the end of the objects
        // is parsed.
        list.load(file.substr(0, IAS::CBerTlv::endOfObjects(file)));
        Texts labels;
        // A record that yields no object keeps its place as "?", so the remains of a change are
        // visible and the positions stay right.
        for (int i = 0; i < list.count(); ++i)
            labels.push_back(list.object(i) != nullptr ? VC::AsString(list.object(i)->label())
                                                       : "?");
        return labels;
    }
};

// Whether the card refuses to record changes.
class SeveralProcessesTest : public StoredObjectsTest, public testing::WithParamInterface<bool> {};

// Child and parent take turns, each with a card object opened before the other's changes. The
// parent stores "first", the child stores "second" and keeps four handles, then the parent deletes
// the EC certificate and the child tries the handles.
TEST_P(SeveralProcessesTest, SeeWhatOthersChange) {
    if (GetParam())
        m_card->SetAttributes(Info::kLastUpdate, test::FromHex("03 ff 00"));
    test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        const auto card = Open();
        EXPECT_EQ(Labels(*card), (Texts{kRsa, kEc}));
        parent.Report('1');
        parent.Wait();
        // This card object listed two certificates before the parent stored a third. An answer
        // from memory would lack "first".
        EXPECT_EQ(Labels(*card), (Texts{kRsa, kEc, "first"}));
        Store(*card, "second");
        std::vector<ObjectHandle> handles;
        for (const auto& object : card->enumCertificates(0, IAS::ACCESS_PUBLIC))
            handles.push_back(object->objHandle());
        parent.Report('2');
        parent.Wait();
        const CTransaction transaction(*card);
        EXPECT_EQ(handles.size(), 4U);
        EXPECT_EQ(LabelOf(*card, handles[0]), kRsa);
        // The deleted record was the second of four. Its handle must fail rather than lead to a
        // neighbour, while handles 2 and 3 must still find "first" and "second".
        EXPECT_EQ(test::FailureOf([&] { card->getRecord<IAS::CCioCertificate>(handles[1]); }),
                  VC::ExcFail);
        EXPECT_EQ(LabelOf(*card, handles[2]), "first");
        EXPECT_EQ(LabelOf(*card, handles[3]), "second");
        // Expectations that fail in the child are counted in its own process, so the exit code has
        // to carry them to Join.
        return HasFailure() ? 1 : 0;
    });
    ASSERT_EQ(other.Next(), '1');
    auto card = Open();
    Store(*card, "first");
    other.Tell();
    ASSERT_EQ(other.Next(), '2');
    EXPECT_EQ(Labels(*card), (Texts{kRsa, kEc, "first", "second"}));
    Delete(*card, kEc);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);

    card.reset();
    // The same card goes in again, and a newly opened one must list the same. The new InsertedCard
    // is built before the old one is destroyed, so the old one is pulled first.
    m_inserted->Pull();
    m_inserted = std::make_unique<test::InsertedCard>(m_card);
    EXPECT_EQ(Labels(*Open()), (Texts{kRsa, "first", "second"}));
}

INSTANTIATE_TEST_SUITE_P(RefusedRecords, SeveralProcessesTest, testing::Bool());

// Round n refuses the changing command number n, counted from 0, until a round ends with nothing
// refused. After each round the list must be wholly old or wholly new, both for the process and in
// the file.
TEST_F(StoredObjectsTest, ListsAreRightWhateverTheCardRefuses) {
    const auto card = Open();
    const Texts before = {kRsa, kEc};
    const Texts after = {kRsa, kEc, "new"};
    // A file that a refused store left behind would take up a path, and the next free one would
    // then differ from that of the start.
    const auto freePath = [&] {
        const CTransaction transaction(*card);
        return card->getFreeFilePath(0, 0xB0);
    };
    const IAS::CCiaPath free = freePath();
    const auto expect = [&](const Texts& labels) {
        EXPECT_EQ(Labels(*card), labels);
        EXPECT_EQ(LabelsOnCard(), labels);
    };
    bool hasRefused = true;
    for (int n = 0; hasRefused; ++n) {
        SCOPED_TRACE(testing::Message() << "command " << n);
        m_interference->Refuse(kChanges, n);
        // Success is asked apart from refusal, as a store may get over a refused command. Either
        // way the list has to match the outcome that was reported.
        const bool isStored = test::StatusOf([&] { Store(*card, "new"); }) == 0x9000;
        hasRefused = m_interference->HasRefused();
        // HasRefused is read before the interference stops. The checks and the cleaning up come
        // after that, so that none of their own commands is refused.
        m_interference->Stop();
        expect(isStored ? after : before);
        if (isStored)
            Delete(*card, "new");
        expect(before);
        EXPECT_TRUE(freePath() == free);
    }
    hasRefused = true;
    for (int n = 0; hasRefused; ++n) {
        SCOPED_TRACE(testing::Message() << "command " << n << " of deleting");
        m_interference->Refuse(kChanges, n);
        const bool isDeleted = test::StatusOf([&] { Delete(*card, kRsa); }) == 0x9000;
        hasRefused = m_interference->HasRefused();
        m_interference->Stop();
        expect(isDeleted ? Texts{kEc} : before);
        // The certificate is gone now, so another round would have nothing to delete. The loop
        // ends here even if a command was refused on the way.
        if (isDeleted)
            break;
    }
}

TEST_F(StoredObjectsTest, FilesOfObjectsOfOtherKindsStay) {
    test::Bytes list = test::FromHex("300630040402b005");
    // Zeros fill the list up to the size the file had before, so only its content changes.
    list.resize(m_card->File(Info::kSecretKeys).size());
    m_card->AddFile(Info::kSecretKeys, list);
    // The list of secret keys above refers to b005 but not to b006. Otherwise the two files are
    // alike.
    for (const char* const file : {"5015b005", "5015b006"}) {
        m_card->AddFile(file, test::Bytes(100));
        m_card->SetAttributes(file, test::FromHex("5b 11111111 00"));
    }
    const auto card = Open();
    Store(*card, "new"); // with the user's PIN, which reading all lists takes
    const CTransaction transaction(*card);
    // A count of 1 with b005 still there means that only the file no list refers to has gone.
    EXPECT_EQ(card->deleteUnnamedFiles(0), 1);
    EXPECT_EQ(m_card->File("5015b005").size(), 100);
}

TEST_F(StoredObjectsTest, KilledProcessesLoseNothing) {
    using Clock = std::chrono::steady_clock;
    // A step of 1 gives 51 rounds, as the loop runs from 0 to kKills inclusive, and a step of 5
    // gives 11. kKills must stay above 0, because the sleep is divided by it.
    constexpr int kKills = 50 / test::kCutStep;
    constexpr int kValueSize = 10;
    // The first record gets another length, which moves the others.
    const auto work = [this](int length) {
        const auto card = Open();
        {
            const CTransaction transaction(*card);
            const ObjectHandle first =
                card->enumCertificates(0, IAS::ACCESS_PUBLIC).at(0)->objHandle();
            // The change is made on a copy of the record and reaches the card only through
            // updateRecord.
            const auto record = card->getRecord<IAS::CCioCertificate>(first)->clone();
            record->setLabel(VC::AsByteVector(std::string(length, 'a')));
            card->updateRecord<IAS::CCioCertificate>(first, *record);
        }
        Store(*card, "new", kValueSize);
        Delete(*card, "new");
    };
    // This process empties the card, stores four certificates and then does the work once. The
    // time between its two reports is how long one undisturbed run takes.
    test::ChildProcess preparing([&](const test::ChildProcess::Parent& parent) {
        const auto card = Open();
        card->initCard(0);
        for (const char* label : {"a", "b", "c", "d"})
            Store(*card, label, kValueSize);
        parent.Report('1');
        work(1);
        parent.Report('2');
        return 0;
    });
    ASSERT_EQ(preparing.Next(), '1');
    const auto start = Clock::now();
    ASSERT_EQ(preparing.Next(), '2');
    const Clock::duration runTime = Clock::now() - start;
    ASSERT_EQ(preparing.Join(), 0);

    // Report sends a single character, so the count travels as one. A process killed in a
    // transaction can leave the card reset for the others, hence DespiteReset.
    const auto countOn = [](VlmCard& card) {
        return static_cast<char>(test::DespiteReset([&] { return Labels(card).size(); }));
    };
    const test::ChildProcess staying([&](const test::ChildProcess::Parent& parent) {
        // One card object lives through all the kills. It reports once at the start and then once
        // for each Tell, so what it remembers is tested against every later state.
        for (const auto card = Open();; parent.Wait())
            parent.Report(countOn(*card));
        return 0;
    });
    EXPECT_EQ(staying.Next(), 4);
    for (int i = 0; i <= kKills; ++i) {
        SCOPED_TRACE(i);
        test::ChildProcess next([&](const test::ChildProcess::Parent& parent) {
            {
                const auto card = Open();
                parent.Report(countOn(*card));
                parent.Wait();
                if (i % 3 == 0) // now and then the work begins without what processes share
                    card->cardCache()->clear();
            }
            // The lengths go 1, 8, 15, 22, 29, 6 and so on, each with i % 7 added: round 3 begins
            // with labels of 4, 11 and 18 letters. The process works until it is killed.
            for (int length = 1;; length = (length + 7) % 30)
                work(length + i % 7);
            return 0;
        });
        const int count = next.Next();
        staying.Tell();
        // The process that has stayed and the one that has just opened the card must count alike
        // after the previous kill.
        EXPECT_EQ(staying.Next(), count);
        Texts found = LabelsOnCard();
        // Remains of a change, which the next one removes.
        found.erase(std::remove(found.begin(), found.end(), "?"), found.end());
        EXPECT_EQ(found.size(), count);
        ASSERT_GE(found.size(), 4U);
        // The kill may have left any number of a's in the first label, and a "new" at the end.
        // Cutting "aaaa" to "a" and the list to four entries leaves what must never be lost.
        found.at(0).resize(1);
        found.resize(4);
        EXPECT_EQ(found, (Texts{"a", "b", "c", "d"}));

        next.Tell();
        // The kills spread evenly over one run: with 50 kills, round 0 strikes at once, round 25
        // after half the time and round 50 after all of it.
        std::this_thread::sleep_for(runTime * i / kKills);
        next.Kill();
    }
    const auto card = Open();
    test::DespiteReset([&] { Store(*card, "e"); });
    // A "?" still standing in the file would make the two lists differ, so this store must also
    // have cleared the remains of the last kill.
    EXPECT_EQ(LabelsOnCard(), Labels(*card));
}

TEST_F(StoredObjectsTest, FullCardStaysAsItWas) {
    const auto card = Open();
    m_card->SetFreeMemory(200);
    // The value alone takes 300 bytes and only 200 are free.
    EXPECT_EQ(test::FailureOf([&] { Store(*card, "large"); }), VC::ExcCardFull);
    EXPECT_EQ(Labels(*card), (Texts{kRsa, kEc}));

    m_card->SetFreeMemory(0x7000);
    std::string failure;
    Texts labels = {kRsa, kEc};
    while (failure.empty()) {
        // With the log cleared before each attempt, it holds only the commands of the failed one
        // when the loop ends.
        m_inserted->ClearLog();
        failure = test::FailureOf([&] { Store(*card, std::to_string(labels.size())); });
        if (failure.empty())
            labels.push_back(std::to_string(labels.size()));
    }
    EXPECT_EQ(failure, VC::ExcCardFull);
    // The lack of room must be noticed before anything is created or written, not by running into
    // it halfway.
    EXPECT_EQ(Commands("e0") + Commands("d6"), 0);
    EXPECT_GE(labels.size(), 4U);
    EXPECT_EQ(Labels(*card), labels);
    EXPECT_EQ(LabelsOnCard(), labels);

    // What a deletion has left that was cut off is room for another one.
    m_interference->RefuseAllFrom(kChanges, 1);
    test::FailureOf([&] { Delete(*card, kEc); });
    m_interference->Stop();
    labels.erase(labels.begin() + 1);
    EXPECT_EQ(Labels(*card), labels);
    // The label has 32 characters. The card is still full, so this certificate fits only if the
    // room of the cut-off deletion is used again.
    labels.emplace_back("a longer name for it, " + std::string(10, '.'));
    Store(*card, labels.back());
    EXPECT_EQ(Labels(*Open()), labels);
}

// Another user's process may have no way to tell.
TEST_F(StoredObjectsTest, WritesOverWhatStandsOnTheCardNow) {
    const auto card = Open();
    std::vector<ObjectHandle> handles;
    {
        const CTransaction transaction(*card);
        for (const auto& object : card->enumCertificates(0, IAS::ACCESS_PUBLIC))
            handles.push_back(object->objHandle());
    }
    // The first record is taken out of the file directly, with nothing recorded as an update, so
    // the opened card isn't told that its list is outdated.
    IAS::CCryptoInfoObjectFile<IAS::CCioCertificate> list;
    list.load(test::VectorOf(m_card->File(Info::kCertificates)));
    list.remove(0);
    test::Bytes content = test::BytesOf(ByteVector(list));
    content.resize(m_card->File(Info::kCertificates).size());
    m_card->AddFile(Info::kCertificates, content);
    // The protection is set after AddFile, since that is what puts the file there.
    m_card->ProtectFromChanges(Info::kCertificates, test::IasCard::kPin);

    {
        const CTransaction transaction(*card);
        // The EC certificate is now the first record. The old handle must fail instead of deleting
        // it.
        EXPECT_EQ(test::FailureOf([&] { card->deleteRecord<IAS::CCioCertificate>(handles.at(0)); }),
                  VC::ExcFail);
    }
    // Writing back the remembered list would bring the RSA certificate back. The new record has to
    // join what the file holds now.
    Store(*card, "new");
    EXPECT_EQ(LabelsOnCard(), (Texts{kEc, "new"}));
    EXPECT_EQ(Labels(*card), (Texts{kEc, "new"}));
}

// Some programs leave it in the place of what they have deleted.
TEST_F(StoredObjectsTest, FillerBetweenRecordsHidesNothing) {
    const auto all = [this] {
        const auto card = Open();
        const CTransaction transaction(*card);
        // Only the first two characters of the last update are compared, as storing and deleting
        // may change the rest.
        Texts labels = {card->lastUpdate().substr(0, 2)};
        for (const auto& authentication : card->enumAuth(0))
            labels.push_back(test::Hex(authentication->authId()));
        for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE}) {
            // Generic, because each kind of object comes in a list of its own type.
            const auto add = [&](const auto& objects) {
                for (const auto& object : objects)
                    labels.push_back(object->label());
            };
            add(card->enumCertificates(0, access));
            add(card->enumDataObjects(0, access));
            add(card->enumPublicKeys(0, access));
            add(card->enumPrivateKeys(0, access));
        }
        return labels;
    };
    const Texts before = all();
    for (const int length : {1, 2, 5, 40}) {
        SCOPED_TRACE(length);
        // Each length starts with another card, so the filler doesn't pile up.
        Exchange(IssuedCard());
        for (const char* const file :
             {Info::kCertificates, Info::kPrivateKeys, Info::kPublicKeys, Info::kDataContainers,
              Info::kAuthentication, Info::kObjectDirectory, Info::kApplications,
              Info::kLastUpdate}) {
            const test::Bytes content = m_card->File(file);
            ByteVector filled;
            for (const ByteVector& object : IAS::CBerTlv::objectsInFile(test::VectorOf(content))) {
                // Filler goes before each object, the first included. With length 2 a file reads
                // FF FF, object, FF FF, object.
                filled += ByteVector(0xFF, length);
                filled += object;
            }
            // The file keeps its size at least, and grows if the filler needs more, so no object
            // is cut off.
            filled.resize(std::max<int>(filled.size(), static_cast<int>(content.size())), 0x00);
            m_card->AddFile(file, test::BytesOf(filled));
            m_card->ProtectFromChanges(file, test::IasCard::kPin);
        }
        EXPECT_EQ(all(), before);
        const auto card = Open();
        Store(*card, "new");
        {
            const CTransaction transaction(*card);
            for (const auto& key : card->enumPrivateKeys(0, IAS::ACCESS_PRIVATE)) {
                key->beginUpdate();
                // Setting the same label writes the key's record again without changing what is
                // listed, so the file of private keys goes through an update among filler too.
                key->label(key->label());
                key->endUpdate();
            }
        }
        Delete(*card, "new");
        EXPECT_EQ(all(), before);
    }
}

TEST_F(StoredObjectsTest, WhateverStandsOnTheCardNothingIsLost) {
    const char* const kFiles[] = {Info::kCertificates,   Info::kObjectDirectory, Info::kCardInfo,
                                  Info::kAuthentication, Info::kApplications,    Info::kPrivateKeys,
                                  Info::kCertificates,   Info::kDataContainers,  Info::kLastUpdate};
    const auto known = Open();
    test::CardBytes random;
    int stored = 0;
    // Stores and deletes one certificate and expects the others to stay as they were listed at the
    // start. An exception on the way leaves the round uncounted.
    const auto use = [&] {
        const auto card = Open();
        Texts labels = Labels(*card);
        {
            const CTransaction transaction(*card);
            card->enumKeyPairSDO(0);
            card->enumDataObjects(-1, IAS::ACCESS_PRIVATE);
        }
        Store(*card, "new", 10);
        labels.emplace_back("new");
        EXPECT_EQ(Labels(*Open()), labels);
        Delete(*card, "new");
        labels.pop_back();
        EXPECT_EQ(Labels(*card), labels);
        ++stored;
    };
    // Three passes over nine entries. The certificates stand there twice and so get 6 of the 27
    // rounds.
    for (int i = 0; i < 27; ++i) {
        const char* const file = kFiles[i % std::size(kFiles)];
        SCOPED_TRACE(testing::Message() << i << " " << file);
        const test::Bytes before = m_card->File(file);
        // Searches backwards for the last byte that isn't zero, and base() points just behind it:
        // 30 01 05 00 00 becomes 30 01 05. A file of zeros gives empty content.
        const auto end = std::find_if(before.rbegin(), before.rend(), [](int b) { return b != 0; });
        ByteVector content = test::VectorOf({before.begin(), end.base()});
        if (i == 0) { // as no process leaves it
            while (content.size() < 1900)
                content += ByteVector("0400");
        } else {
            content = random.Mutated(content);
        }
        test::Bytes changed = test::BytesOf(content);
        changed.resize(before.size());
        m_card->AddFile(file, changed);
        m_card->ProtectFromChanges(file, test::IasCard::kPin);
        // The file was changed past the processes, so what they share about it has to go.
        known->cardCache()->clear();
        m_inserted->ClearLog();
        try {
            use();
        } catch (const VC::CardFrameworkException&) { // it can't be used
        }
        // Whatever the file holds, the work must stay bounded and not go round in circles.
        EXPECT_LT(Commands(), 300);
        m_card->AddFile(file, before);
        m_card->ProtectFromChanges(file, test::IasCard::kPin);
    }
    // If nearly every round ended in an exception, the loop would prove little, so at least nine
    // must have run to the end.
    EXPECT_GT(stored, 8);
}

TEST_F(StoredObjectsTest, NewObjectsGetTheNearestFileAndItsConditions) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const int file =
        card->fileForNewRecord<IAS::CCioCertificate>(0, IAS::PROT_FREE, IAS::kUserRole);
    EXPECT_EQ(card->fileForNewRecord<IAS::CCioCertificate>(0, IAS::kUserRole, IAS::kUserRole),
              file);
    EXPECT_EQ(card->fileForNewRecord<IAS::CCioCertificate>(0, IAS::PROT_ANY, IAS::PROT_ANY), file);
    // No file suits this pair of conditions, and that is reported like a full card.
    EXPECT_EQ(test::FailureOf([&] { card->fileForNewRecord<IAS::CCioCertificate>(0, 1, 2); }),
              VC::ExcCardFull);

    const struct {
        IAS::ProtectionClass read, update;
        bool byChannel;
        const char* attributes;
    } cases[] = {
        {0, 1, false, "8C065B1111111100"},
        // This installation has no key for a channel.
        {1, 1, true, "8C065B1111111111"},
        {0, 2, true, "8C065B1212121200"},
        {-1, 0, false, "8C065B00000000FF"},
    };
    for (const auto& c : cases) {
        IAS::CFileControlParameters fcp(IAS::CFileControlParameters::TransparentEF);
        const auto conditions = card->makeFileParams(0, c.read, false, c.update, c.byChannel, fcp);
        const std::string bytes = test::Hex(ByteVector(fcp));
        EXPECT_NE(bytes.find(c.attributes), std::string::npos) << bytes;
        // The conditions must also translate back: the third case puts 2 in for updating and has
        // to get 2 out again.
        EXPECT_EQ(card->protFromSC(0, conditions.update), c.update);
        EXPECT_EQ(card->protFromSC(0, conditions.read), c.read);
    }
}

TEST_F(StoredObjectsTest, ReadsValuesWhereverTheyStand) {
    const auto card = Open();
    const CTransaction transaction(*card);
    Texts values;
    for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE}) {
        for (const auto& object : card->enumDataObjects(0, access)) {
            const ObjectHandle handle = object->objHandle();
            // The cast to a reference throws if the record is of another kind, so the test fails
            // instead of reading something else.
            const auto& record = dynamic_cast<const IAS::CCioOpaqueDO&>(
                *card->getRecord<IAS::CCioDataContainer>(handle));
            values.push_back(test::Hex(card->getObjectValue(
                0, card->cioFilePath(0, handle.file).parent(), record.value(),
                VlmCard::scOfObject(record, IAS::CCioAccessControlRule::Read))));
        }
    }
    EXPECT_EQ(values, (Texts{"00112233", "0403010203", "44556677"}));
}

TEST_F(StoredObjectsTest, DeletesTheFileOfAValue) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const ObjectHandle handle = card->enumCertificates(0, IAS::ACCESS_PUBLIC).at(0)->objHandle();
    const IAS::CCiaPath folder = card->cioFilePath(0, handle.file).parent();
    const auto record = card->getRecord<IAS::CCioCertificate>(handle)->clone();
    const IAS::CCioObjectValue value =
        dynamic_cast<const IAS::CCioX509Certificate&>(*record).value();
    // The condition for deleting comes from the record itself and has to be met before
    // deleteObjectValue is called.
    card->establishSC(0, VlmCard::scOfObject(*record, IAS::CCioAccessControlRule::Delete), false);
    for (int i = 0; i < 2; ++i) { // what isn't there any more is no failure
        card->deleteObjectValue(folder, value);
        EXPECT_EQ(test::StatusOf([&] { card->getObjectValue(0, folder, value, IAS::scFree()); }),
                  0x6A82);
    }
}

TEST_F(StoredObjectsTest, InitialisingDeletesAllItCanAndReportsTheRest) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const std::size_t authentications = card->enumAuth(0).size();
    const auto objects = [&] {
        std::size_t count = 0;
        for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE})
            count += card->enumCertificates(0, access).size() +
                     card->enumDataObjects(-1, access).size() +
                     card->enumPrivateKeys(0, access).size() +
                     card->enumPublicKeys(-1, access).size();
        return count;
    };
    // With at least seven objects at first, the one left below shows that initialising went on
    // after the refusal.
    EXPECT_GT(objects(), 6U);
    m_interference->Refuse(kChanges, 0);
    // Only the first changing command is refused. The others still run, and the status of the
    // refused one is reported all the same.
    EXPECT_EQ(test::StatusOf([&] { card->initCard(0); }), 0x6581);
    EXPECT_EQ(Labels(*card), Texts{kRsa});
    EXPECT_EQ(objects(), 1U);
    card->initCard(0);
    EXPECT_EQ(objects(), 0U);
    // The authentication objects must survive both runs, or nobody could log in to the card any
    // more.
    EXPECT_EQ(card->enumAuth(0).size(), authentications);
}

} // namespace
