// Who may use what on a card, as its files, records and security environments say it.
#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "IAS/SRC/tests/Installation.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "OpenedCard.h"
#include "Tlv.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

using Condition = IAS::CCioSecurityCondition;
using Info = test::CardInformation;
using test::Bytes;

std::string Text(const Condition& condition);

std::string Text(const char* name, const std::vector<Condition>& parts) {
    std::string text = name;
    for (const Condition& part : parts)
        text += (&part == parts.data() ? "(" : ", ") + Text(part);
    return text + ")";
}

// "any(AD01, channel 1)"
std::string Text(const Condition& condition) {
    switch (condition.type()) {
    case Condition::None:
        return "never";
    case Condition::Always:
        return "always";
    case Condition::AuthId:
        return test::Hex(condition.authId());
    case Condition::AuthReference: {
        const IAS::CCioAuthReference reference = condition.authReference();
        return (reference.authMethod() == 1 ? "channel " : "terminal ") +
               std::to_string(reference.seIdentifier());
    }
    case Condition::Not:
        return Text("not", {condition.notSc()});
    case Condition::And:
        return Text("all", condition.andSc());
    default:
        return Text("any", condition.orSc());
    }
}

Condition User(const char* authId) {
    Condition condition;
    condition.setAuthId(VC::ByteVector(authId));
    return condition;
}

// A file that needs this to be read, and can't be changed.
IAS::CFileControlParameters FileFor(unsigned char scb) {
    IAS::CSecurityAttributeCompact attribute;
    attribute.setSecurityConditionByte(IAS::kReadFile, scb);
    IAS::CFileControlParameters file(IAS::CFileControlParameters::TransparentEF);
    file.setSecurityAttributeCompact(attribute, false);
    return file;
}

class CiaTest : public test::OpenedCardTest {
protected:
    // Keys by their references, for the user's authentication.
    void SetEnvironment(int number, const Bytes& references) {
        Bytes content;
        for (const std::uint8_t reference : references)
            test::Append(content, {0xa4, 0x06, 0x95, 0x01, 0x08, 0x83, 0x01, reference});
        m_card->SetData("7b0380010" + test::ToHex({static_cast<std::uint8_t>(number)}).substr(1),
                        content);
    }

    void ListEnvironments(const std::vector<int>& numbers) {
        IAS::CCiaInfoFile info;
        info.load(test::VectorOf(m_card->File(Info::kCardInfo)));
        std::vector<IAS::CCiaInfoFile::SecurityEnvironmentInfo> list(numbers.size());
        for (std::size_t i = 0; i < list.size(); ++i)
            list[i].se = numbers[i];
        info.setSeInfo(list);
        m_card->AddFile(Info::kCardInfo, test::BytesOf(info));
    }
};

TEST_F(CiaTest, TranslatesConditionsOfFiles) {
    SetEnvironment(3, {1, 2});
    SetEnvironment(4, {1, 9});
    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    const struct {
        unsigned char scb;
        const char* condition;
        IAS::ProtectionClass protection;
    } kCases[] = {
        {0x00, "always", IAS::PROT_FREE},
        {0xff, "never", IAS::PROT_FORBIDDEN},
        {0x10, "never", IAS::PROT_FORBIDDEN},
        {0x01, "never", IAS::PROT_FORBIDDEN},
        {0x81, "never", IAS::PROT_FORBIDDEN},
        {0x11, "AD01", 1},
        {0x91, "AD01", 1},
        {0x12, "AD00", 2},
        {0x41, "channel 1", IAS::PROT_FREE},
        {0x51, "any(AD01, channel 1)", IAS::PROT_FREE},
        {0xd1, "all(AD01, channel 1)", 1},
        {0x21, "terminal 1", IAS::PROT_FORBIDDEN},
        {0x61, "any(terminal 1, channel 1)", IAS::PROT_FREE},
        {0xe1, "all(terminal 1, channel 1)", IAS::PROT_FORBIDDEN},
        {0xf1, "all(AD01, terminal 1, channel 1)", IAS::PROT_FORBIDDEN},
        {0x13, "any(AD00, AD01)", 3},
        {0xd3, "all(channel 3, any(AD00, AD01))", 3},
        // Nobody has key 9, and there are no environments 5 and 15.
        {0x14, "never", IAS::PROT_FORBIDDEN},
        {0xd5, "never", IAS::PROT_FORBIDDEN},
        {0x1f, "never", IAS::PROT_FORBIDDEN},
        {0x4f, "channel 15", IAS::PROT_FREE},
        {0x2f, "terminal 15", IAS::PROT_FORBIDDEN},
    };
    for (const auto& [scb, expected, protection] : kCases) {
        IAS::CFileControlParameters file = FileFor(scb);
        const Condition condition = card->fcpToSC(0, file, IAS::kReadFile);
        EXPECT_EQ(Text(condition), expected) << int{scb};
        EXPECT_EQ(card->protFromSC(0, condition), protection) << int{scb};
        EXPECT_EQ(Text(card->fcpToSC(0, file, IAS::kUpdateFile)), "never");

        auto attributes = file.securityAttributesCompact(IAS::CFileControlParameters::Contact);
        attributes.push_back(attributes.front());
        file.setSecurityAttributesCompact(attributes, false);
        EXPECT_EQ(Text(card->fcpToSC(0, file, IAS::kReadFile)), "never");
    }
    Condition negated;
    negated.setNot(User("AD01"));
    EXPECT_EQ(card->protFromSC(0, negated), IAS::PROT_FORBIDDEN);
    EXPECT_EQ(card->protFromSC(0, User("AD02")), IAS::PROT_OTHER);
}

// The user's PIN has reference 1, the unblocking PIN 2, the finger 5, the administrator's key 6.
// Cards may number both alike, and keys are read only when somebody asks for them.
TEST_F(CiaTest, TakesNoKeyForAPin) {
    Bytes keys = m_card->File(Info::kSecretKeys);
    const Bytes reference = {0x02, 0x01, 0x06};
    const auto place = std::search(keys.begin(), keys.end(), reference.begin(), reference.end());
    ASSERT_NE(place, keys.end());
    place[2] = test::IasCard::kPin;
    m_card->AddFile(Info::kSecretKeys, keys);

    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    const auto condition = [&] { return Text(card->fcpToSC(0, FileFor(0x11), IAS::kReadFile)); };
    EXPECT_EQ(condition(), "AD01");
    EXPECT_EQ(card->enumAuth(0).size(), 4U);
    EXPECT_EQ(condition(), "AD01");
}

TEST_F(CiaTest, GivesEnvironmentsTheirClasses) {
    const auto card = Open();
    const struct {
        std::vector<Bytes> references; // of environments 1, 2...
        std::vector<int> listed;
        std::string classes;
    } kCases[] = {
        {{{1}, {1}}, {1, 2}, " 1:AD01 100:AD01"},
        {{{1}, {2}}, {1, 2}, " 1:AD01 2:AD00"},
        {{{1}, {6}}, {1, 2}, " 1:AD01 2:AD03"},
        {{{1}, {2}, {1, 2}, {5}}, {1, 2, 3, 4}, " 1:AD01 2:AD00 3:any(AD00, AD01) 100:AD02"},
        {{{1}, {2}, {1}, {5}}, {1, 2, 3, 4}, " 1:AD01 2:AD00 100:AD01 101:AD02"},
        {{{1}, {5}, {1, 5}}, {1, 2, 3}, " 1:AD01 100:AD02 101:any(AD01, AD02)"},
        {{{1}, {2}}, {1, 2, 300, 14, 0}, " 1:AD01 2:AD00"},
    };
    for (const auto& [references, listed, expected] : kCases) {
        for (std::size_t i = 0; i < references.size(); ++i)
            SetEnvironment(static_cast<int>(i) + 1, references[i]);
        ListEnvironments(listed);
        card->cardCache()->clear();
        const IAS::CTransaction transaction(*card);
        card->enumAuth(0);
        std::string classes;
        for (const int protection : {1, 2, 3, 100, 101, 102}) {
            const std::string condition = Text(card->scFromProt(0, protection));
            if (condition != "never")
                classes += " " + std::to_string(protection) + ":" + condition;
        }
        EXPECT_EQ(classes, expected);
    }
}

TEST(CiaRecordTest, SaysWhatItAllows) {
    using Rule = IAS::CCioAccessControlRule;
    IAS::CCioX509Certificate plain;
    IAS::CCioX509Certificate own;
    own.setFlags(IAS::CCioObject::Private | IAS::CCioObject::Modifiable);
    own.setAuthIdReference(VC::ByteVector("AD01"));
    IAS::CCioX509Certificate ruled(own);
    ruled.setAccessControlRules(
        {Rule(Rule::Read, IAS::scFree()), Rule(Rule::Read | Rule::Update, User("AD02"))});
    IAS::CCioPasswordAuth pin;
    IAS::CCioPasswordAuth protectedPin;
    protectedPin.setPwdFlags(IAS::CCioAuthentication::IntegrityProtected);
    const struct {
        const IAS::CCioObject& object;
        int access;
        const char* condition;
    } kCases[] = {
        {plain, Rule::Read, "always"},
        {plain, Rule::Update, "never"},
        {plain, Rule::Execute, "never"},
        {own, Rule::Read, "AD01"},
        {own, Rule::Delete, "AD01"},
        {own, IAS::kSignAccess, "AD01"},
        {own, IAS::kInternalAuthAccess, "never"},
        {own, Rule::Read | Rule::Update, "never"},
        {ruled, Rule::Read, "always"},
        {ruled, Rule::Update, "AD02"},
        {ruled, Rule::Delete, "never"},
        {pin, Rule::Execute, "always"},
        {pin, Rule::Read, "never"},
        {protectedPin, Rule::Update, "channel 0"},
    };
    for (const auto& [object, access, expected] : kCases)
        EXPECT_EQ(Text(IAS::VlmCard::scOfObject(object, access)), expected)
            << expected << " " << access;
}

// Without a user.
TEST_F(CiaTest, MeetsOnlyWhatNeedsNobody) {
    const auto card = Open(false);
    const IAS::CTransaction transaction(*card);
    const Condition always = IAS::scFree();
    const Condition user = User("AD01");
    IAS::CCioAuthReference reference;
    reference.setAuthMethod(4);
    reference.setSeIdentifier(1);
    Condition authentication;
    authentication.setAuthReference(reference);
    const auto combined = [](auto combine, const std::vector<Condition>& parts) {
        Condition condition;
        (condition.*combine)(parts);
        return condition;
    };
    Condition negated;
    negated.setNot(user);
    const struct {
        Condition condition;
        bool isMet;
    } kCases[] = {
        {always, true},
        {user, false},
        {negated, false},
        {IAS::scForbidden(), false},
        {authentication, false},
        {combined(&Condition::setAnd, {always, always}), true},
        {combined(&Condition::setAnd, {always, user}), false},
        {combined(&Condition::setOr, {user, authentication}), false},
        {combined(&Condition::setOr, {authentication, always}), true},
    };
    for (const auto& [condition, isMet] : kCases) {
        std::string failure;
        try {
            card->establishSC(0, condition, false);
        } catch (const VC::CardFrameworkException& exception) {
            failure = exception.GetDebugMessage();
        }
        EXPECT_EQ(failure, isMet ? "" : VC::ExcNoAccess) << Text(condition);
    }
}

TEST_F(CiaTest, DoesWithoutWhatCantBeRead) {
    // No keys for the administrator; no list of public keys, and one of certificates that is none.
    m_card->AddFile(Info::kSecretKeys, Bytes(16));
    m_card->AddFile(Info::kCertificates, {0x30, 0x82, 0x01});
    Bytes directory = m_card->File(Info::kObjectDirectory);
    const Bytes publicKeys = {0x44, 0x05};
    const auto place =
        std::search(directory.begin(), directory.end(), publicKeys.begin(), publicKeys.end());
    ASSERT_NE(place, directory.end());
    place[1] = 0x55;
    m_card->AddFile(Info::kObjectDirectory, directory);

    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    EXPECT_EQ(card->enumAuth(0).size(), 3U);
    EXPECT_EQ(card->enumPrivateKeys(0, IAS::ACCESS_PRIVATE).size(), 2U);
    EXPECT_TRUE(card->enumPublicKeys(0, IAS::ACCESS_PUBLIC).empty());
    EXPECT_THROW(card->enumCertificates(0, IAS::ACCESS_PUBLIC), VC::CardFrameworkException);
}

// The environments name the key that this installation has.
class KnownInstallationTest : public test::OpenedCardTest {
protected:
    KnownInstallationTest() : OpenedCardTest(IssuedCard(Information())) {}

    void SetUp() override {
        if (!test::CanSignStores())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_installation.AddKey("v4_3des_1", Bytes(16, 0x31));
    }

    static Info Information() {
        Info information;
        information.terminalKey = {0x83, 0x01, 0x01};
        return information;
    }

    test::Installation m_installation;
};

TEST_F(KnownInstallationTest, MeetsConditionsByItself) {
    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    for (const auto& [scb, protection] : std::map<int, IAS::ProtectionClass>{
             {0x21, IAS::PROT_FREE}, {0x61, IAS::PROT_FREE}, {0xe1, IAS::PROT_FREE}, {0xf1, 1}}) {
        const auto file = FileFor(static_cast<unsigned char>(scb));
        EXPECT_EQ(card->protFromSC(0, card->fcpToSC(0, file, IAS::kReadFile)), protection) << scb;
    }
    IAS::CFileControlParameters created(IAS::CFileControlParameters::TransparentEF);
    card->makeFileParams(0, IAS::PROT_FREE, false, IAS::kUserRole, true, created);
    EXPECT_NE(test::Hex(VC::ByteVector(created)).find("8C065BF1F1F1F100"), std::string::npos);
}

// Environments of the same number name other PINs in the second one.
class TwoApplicationsTest : public test::OpenedCardTest {
protected:
    TwoApplicationsTest() : OpenedCardTest(CardWithTwoApplications()) {}
};

TEST_F(TwoApplicationsTest, HaveEnvironmentsOfTheirOwn) {
    const auto first = Open();
    const auto second = Open();
    for (IAS::VlmCard* const card : {first.get(), second.get()}) {
        const IAS::CTransaction transaction(*card);
        ASSERT_EQ(card->numCia(), 2);
        for (const int cia : {1, 0}) {
            card->enumAuth(cia);
            EXPECT_EQ(Text(card->scFromProt(cia, IAS::kUserRole)), "AD01") << cia;
            EXPECT_EQ(card->getRoleAuth(cia, IAS::kUserRole).size(), 1U) << cia;
        }
    }
}

TEST_F(TwoApplicationsTest, TheOneWithTheGlobalPinIsTheDefault) {
    const char kAuthentication[] = "50164409";
    const auto defaultCia = [this] {
        const auto card = Open();
        const IAS::CTransaction transaction(*card);
        return card->defaultCia();
    };
    EXPECT_EQ(defaultCia(), 0);
    Bytes records = m_card->File(kAuthentication);
    const Bytes reference = {0x80, 0x01, Info::kSecondPin};
    const auto place =
        std::search(records.begin(), records.end(), reference.begin(), reference.end());
    ASSERT_NE(place, records.end());
    place[2] = 0x11;
    m_card->AddFile(kAuthentication, records);
    Exchange(m_card);
    EXPECT_EQ(defaultCia(), 1);
}

TEST_F(TwoApplicationsTest, DoWithoutEachOther) {
    m_card->AddFile("50165032", {0x30, 0x82, 0x01});
    const auto card = Open();
    const IAS::CTransaction transaction(*card);
    EXPECT_EQ(card->enumCertificates(0, IAS::ACCESS_PUBLIC).size(), 2U);
    EXPECT_THROW(card->enumCertificates(1, IAS::ACCESS_PUBLIC), VC::CardFrameworkException);
}

TEST_F(CiaTest, ReadsNothingThatAnotherHasRead) {
    const auto first = Open();
    const auto second = Open();
    const auto list = [this](IAS::VlmCard& card) {
        m_inserted->ClearLog();
        const IAS::CTransaction transaction(card);
        EXPECT_EQ(card.enumAuth(0).size(), 4U);
        EXPECT_EQ(card.enumCertificates(0, IAS::ACCESS_PUBLIC).size(), 2U);
        return Commands("b0");
    };
    EXPECT_GT(list(*first), 0);
    EXPECT_EQ(list(*second), 0);
    EXPECT_EQ(Commands("cb"), 0);

    // After a change of a PIN the rest is still known.
    const auto pin = [](IAS::VlmCard& card) {
        return card.authenticationFromId(0, VC::ByteVector("AD01"));
    };
    const auto changed = [&] {
        const IAS::CTransaction transaction(*first);
        auto record = first->getRecord<IAS::CCioAuthentication>(pin(*first))->clone();
        record->setLabel(VC::ByteVector("41"));
        first->updateRecord<IAS::CCioAuthentication>(pin(*first), *record);
    };
    const auto known = [&] {
        const IAS::CTransaction transaction(*second);
        return second->enumCertificates(0, IAS::ACCESS_PUBLIC).front();
    };
    const auto before = known();
    changed();
    EXPECT_EQ(known(), before);
    const IAS::CTransaction transaction(*second);
    EXPECT_EQ(second->getRecord<IAS::CCioAuthentication>(pin(*second))->label(),
              VC::ByteVector("41"));
}

} // namespace
