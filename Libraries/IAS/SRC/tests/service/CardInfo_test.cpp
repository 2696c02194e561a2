// What an opened card tells of itself, and how its changes are recorded on it.
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Card/VlmSecurityHandler.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "OpenedCard.h"
#include "Tlv.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

namespace {

using IAS::CTransaction;
using IAS::VlmCard;
using test::Bytes;
using test::FailureOf;
using test::FromHex;
using test::VectorOf;
using VC::ByteVector;
using Info = test::CardInformation;
using Answer = test::FileCard::Answer;
using Command = test::FileCard::Command;

class CardInfoTest : public test::OpenedCardTest {
protected:
    // Changes what the application says of itself.
    void ChangeInfo(const std::function<void(IAS::CCiaInfoFile&)>& change) {
        IAS::CCiaInfoFile info;
        info.load(VectorOf(m_card->File(Info::kCardInfo)));
        change(info);
        Bytes content = test::BytesOf(info);
        content.resize(1024);
        m_card->AddFile(Info::kCardInfo, content);
        m_card->ProtectFromChanges(Info::kCardInfo, test::IasCard::kPin);
    }

    // The value of that tag in the record of the last change, as the card has it.
    std::string Recorded(std::uint32_t tag) const {
        Bytes file = m_card->File(Info::kLastUpdate);
        while (!file.empty() && file.front() != 0) {
            const test::Tlv object = test::TakeTlv(file);
            if (object.tag == tag)
                return test::ToHex(object.value);
        }
        return "";
    }
};

constexpr std::uint32_t kTime = 0x18;
constexpr std::uint32_t kFlags = 0xc0;

TEST_F(CardInfoTest, TellsWhatStandsOnTheCard) {
    ChangeInfo([](auto& info) {
        info.setSerialNumber(ByteVector("01ABFF"));
        info.setCardflags(4);
        auto algorithms = info.supportedAlgorithms();
        algorithms.resize(7);
        info.setSupportedAlgorithms(algorithms);
    });
    const auto card = Open();
    const CTransaction transaction(*card);
    EXPECT_EQ(card->label(0), "Test card");
    EXPECT_EQ(card->manufacturer(0), "Test maker");
    EXPECT_EQ(card->serialNumberASCII(0), "01ABFF");
    EXPECT_FALSE(card->isReadOnly(0));
    EXPECT_FALSE(card->isLoginRequired(0));
    EXPECT_TRUE(card->isPublicReadOnly(0));
    for (const int cia : {-1, 1})
        EXPECT_THROW(card->label(cia), std::out_of_range);

    using namespace IAS;
    const std::set<CryptoOperation> supported = card->supportedCardFunctions(0);
    const std::pair<CryptoOperation, bool> kCases[] = {
        {RsaPkcsSign, true},  {RsaPkcsMd5, true}, {RsaPkcsSha256, true}, {RsaPkcsSha384, false},
        {RsaGenerate, true},  {RsaPss, true},     {EcGenerate, true},    {Ecdsa, true},
        {EcdsaSha512, false}, {EcdhDerive, true},
    };
    for (const auto& [operation, isSupported] : kCases) {
        EXPECT_EQ(card->supportedCardFunction(0, operation), isSupported) << operation;
        EXPECT_EQ(supported.count(operation), isSupported) << operation;
    }
    EXPECT_TRUE(card->supportedCardFunction(0, RandomNumbers));
}

TEST_F(CardInfoTest, TakesLabels) {
    const auto card = Open();
    const auto other = Open();
    const auto labelOf = [](const VlmCard& each) {
        const CTransaction transaction(each);
        return each.label(0);
    };
    const auto set = [&](const std::string& label) {
        return FailureOf([&] {
            const CTransaction transaction(*card);
            card->label(0, label);
        });
    };
    ASSERT_EQ(labelOf(*other), "Test card");
    const std::string longLabel(200, 'x');
    const std::pair<std::string, std::string> kCases[] = {{"Zo\u00eb's card   ", "Zo\u00eb's card"},
                                                          {longLabel, longLabel},
                                                          {"  a b", "  a b"},
                                                          {"   ", ""}};
    for (const auto& [label, expected] : kCases) {
        EXPECT_EQ(set(label), "");
        for (const VlmCard* const each : {card.get(), other.get()})
            EXPECT_EQ(labelOf(*each), expected);
        EXPECT_EQ(labelOf(*Open()), expected);
    }

    // What is refused leaves everything as it was, also when it is half written.
    ASSERT_EQ(set("Mine"), "");
    const Bytes before = m_card->File(Info::kCardInfo);
    EXPECT_EQ(set(std::string(1024, 'x')), VC::ExcCardFull);
    IAS::VlmSecurityHandler nobody;
    card->registerSecurityHandler(&nobody);
    EXPECT_EQ(set("Yours"), VC::ExcNoAccess);
    card->registerSecurityHandler(&m_handler);
    for (const int refused : {0, 1}) {
        m_interference->Refuse({0xd6}, refused);
        EXPECT_NE(set(longLabel + "longer than it was"), "");
        EXPECT_EQ(m_card->File(Info::kCardInfo), before);
        EXPECT_EQ(labelOf(*card), "Mine");
    }

    ChangeInfo([](auto& info) { info.setCardflags(1); });
    card->cardCache()->clear();
    EXPECT_EQ(set("Yours"), VC::ExcAttributeReadOnly);
}

TEST_F(CardInfoTest, CountsChangesOnTheCard) {
    const auto card = Open();
    const auto changeObject = [&] { card->label(0, card->label(0) + "."); };
    const auto changePin = [&] {
        const IAS::ObjectHandle pin = card->authenticationFromId(0, ByteVector("AD01"));
        card->updateRecord<IAS::CCioAuthentication>(pin,
                                                    *card->getRecord<IAS::CCioAuthentication>(pin));
    };
    const std::string longFlags(2 * 60, '7');
    const struct {
        std::string flags, afterObject, afterPin;
    } kCases[] = {
        {"0000ff00ffff", "000000010000", "000100010000"},
        {"07ffffff010099", "07ff0000020099", "07000000020099"},
        {longFlags, "7777787778" + longFlags.substr(10), "7778787778" + longFlags.substr(10)},
        {"", "", ""},
    };
    for (const auto& [flags, afterObject, afterPin] : kCases) {
        {
            const CTransaction transaction(*card);
            card->setCardCf(ByteVector(flags.c_str()));
            EXPECT_EQ(Recorded(kFlags), flags);
            const std::string time = Recorded(kTime);
            EXPECT_EQ(time.size(), 2 * std::string("20261225120000.000Z").size());
            changeObject();
            EXPECT_NE(Recorded(kTime), time);
            EXPECT_EQ(Recorded(kFlags), afterObject);
            changePin();
            EXPECT_EQ(Recorded(kFlags), afterPin);
            EXPECT_EQ(card->cardCf(), ByteVector(afterPin.c_str()));
            EXPECT_EQ(VC::AsByteVector(card->lastUpdate()), ByteVector(Recorded(kTime).c_str()));
        }
        const auto opened = Open();
        const CTransaction transaction(*opened);
        EXPECT_EQ(opened->cardCf(), ByteVector(afterPin.c_str()));
    }
    const CTransaction transaction(*card);
    card->setCardCf(ByteVector("000000000000"));
    card->autoUpdateCardCf(false);
    changeObject();
    EXPECT_EQ(Recorded(kFlags), "000000000000");
    EXPECT_EQ(FailureOf([&] { card->setCardCf(ByteVector("0102030405")); }),
              VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { card->setCardCf(ByteVector(0x01, 1024)); }), VC::ExcFail);
}

TEST_F(CardInfoTest, ReadsAnyRecordOfChanges) {
    const struct {
        const char* file;
        const char* flags;
        const char* time; // null when there isn't exactly one
    } kCases[] = {
        {"18 03 313233 c0 06 010203040506 00 00", "010203040506", "123"},
        {"18 03 313233 c0 01 01 c0 01 02 00", "", "123"},
        {"18 03 313233 c0 7f 01", "", "123"},
        {"c0 01 07 00 18 03 313233", "07", nullptr},
        {"18 01 31 18 01 32 00", "", nullptr},
        {"18", "", nullptr},
        {"00 00", "", nullptr},
    };
    for (const auto& [file, flags, time] : kCases) {
        m_card->AddFile(Info::kLastUpdate, FromHex(file));
        const auto card = Open();
        const CTransaction transaction(*card);
        EXPECT_EQ(card->cardCf(), ByteVector(flags)) << file;
        std::string found;
        EXPECT_EQ(FailureOf([&] { found = card->lastUpdate(); }), time ? "" : VC::ExcFail) << file;
        EXPECT_EQ(found, time ? time : "") << file;
    }
}

// Others learn of a change although the card can't record it.
TEST_F(CardInfoTest, TellsOfChangesWithoutARecord) {
    Info information;
    information.lastUpdate = Info::LastUpdate::Impossible;
    information.PutOn(*m_card);
    const auto card = Open();
    const auto other = Open();
    const auto change = [&](const char* label) {
        const CTransaction transaction(*card);
        card->label(0, label);
    };
    for (const char* const label : {"One", "Two"}) {
        change(label);
        const CTransaction transaction(*other);
        EXPECT_EQ(other->label(0), label);
    }
    const CTransaction transaction(*card);
    EXPECT_EQ(FailureOf([&] { card->setCardCf(ByteVector()); }), VC::ExcFail);
}

TEST_F(CardInfoTest, AsksForFreeMemoryAfterChanges) {
    const auto card = Open();
    const auto other = Open();
    const CTransaction transaction(*card);
    const std::pair<const char*, int> kCases[] = {
        {"df35 02 8000", 0x8000}, {"df35 01 80", -1}, {"df35 03 010203", -1},
        {"df35 82", -1},          {"", -1},
    };
    for (const auto& [answer, size] : kCases) {
        m_interference->Set([data = FromHex(answer)](const Command& command) {
            const bool isAsked = command.p1 == 0xdf && command.p2 == 0x35;
            return isAsked ? std::optional(Answer{0x9000, data}) : std::nullopt;
        });
        other->updateMarker(IAS::ObjectsMarker);
        m_inserted->ClearLog();
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(card->freeMemory(), size) << answer;
        EXPECT_EQ(Commands("ca"), 1) << answer;
    }
}

// Cards may want to be asked for exactly what they have.
TEST_F(CardInfoTest, KnowsItsSessionPin) {
    const struct {
        const char* answer;
        int pin;
    } kCases[] = {
        {"70 04 df2a0181", 0x81},
        {"70 08 df390101 df2a0182", 0x82},
        {"70 05 df2a020181", 0},
        {"70 04 df2a01", 0},
        {"70 00", 0},
        {"", 0},
    };
    for (const auto& [answer, pin] : kCases) {
        m_interference->Set(
            [data = FromHex(answer)](const Command& command) -> std::optional<Answer> {
                if (command.p1 != 0xdf || command.p2 != 0xa5)
                    return std::nullopt;
                if (data.empty())
                    return Answer{0x6a88};
                if (command.expected != data.size())
                    return Answer{static_cast<std::uint16_t>(0x6c00 | data.size())};
                return Answer{0x9000, data};
            });
        const auto card = Open();
        const CTransaction transaction(*card);
        card->sessionPinSupported(1);
        m_inserted->ClearLog();
        for (const int reference : {0, 0x81, 0x82})
            EXPECT_EQ(card->sessionPinSupported(static_cast<unsigned char>(reference)),
                      reference != 0 && reference == pin)
                << answer;
        EXPECT_EQ(Commands(), 0);
    }
}

TEST_F(CardInfoTest, TellsWhatConditionsTake) {
    using Condition = IAS::CCioSecurityCondition;
    const auto user = [](const char* authId) {
        Condition condition;
        condition.setAuthId(ByteVector(authId));
        return condition;
    };
    const auto card = Open();
    const CTransaction transaction(*card);
    // The unblocking PIN and the finger protect each other.
    const auto protect = [&](const char* authId, const char* by) {
        const IAS::ObjectHandle handle = card->authenticationFromId(0, ByteVector(authId));
        const auto record = card->getRecord<IAS::CCioAuthentication>(handle)->clone();
        record->setAccessControlRules(
            {IAS::CCioAccessControlRule(IAS::CCioAccessControlRule::Execute, user(by))});
        card->updateRecord<IAS::CCioAuthentication>(handle, *record);
    };
    protect("AD00", "AD02");
    protect("AD02", "AD00");

    Condition channel;
    IAS::CCioAuthReference reference;
    reference.setAuthMethod(1);
    channel.setAuthReference(reference);
    Condition either;
    either.setOr({user("AD01"), channel});
    Condition all;
    all.setAnd({either, user("AD03")});
    const std::pair<Condition, int> kCases[] = {
        {IAS::scFree(), 0},
        {IAS::scForbidden(), 0},
        {user("AD01"), VlmCard::NeedsPin},
        {user("AD02"), VlmCard::NeedsFinger | VlmCard::NeedsPin},
        {user("AD09"), 0},
        {either, VlmCard::NeedsPin | VlmCard::NeedsAuthReference},
        {all, VlmCard::NeedsPin | VlmCard::NeedsAuthReference | VlmCard::NeedsExternalAuth},
    };
    for (const auto& [condition, types] : kCases)
        EXPECT_EQ(card->authTypesOfSC(0, condition), types);
    EXPECT_EQ(FailureOf([&] { card->authenticationFromId(0, ByteVector("AD09")); }), VC::ExcFail);
}

} // namespace
