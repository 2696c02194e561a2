// What a module tells of the card in a slot, so that nothing meant for one card reaches the next.
#include "CardInformation.h"
#include "IasInstallation.h"
#include "OthersConnection.h"
#include "P15Information.h"
#include "P15Installation.h"
#include "PcscService.h"
#include "TestSupport.h"
#include "TokenModule/token_module.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <vector>

using namespace test;

namespace {

#define TOK(function) m_module.Find<decltype(TOK_##function)>("TOK_" #function)

bool IsSameCard(const DEVICE_STATUS& one, const DEVICE_STATUS& other) {
    return one.DeviceID == other.DeviceID && one.EventsCounter == other.EventsCounter;
}

class DeviceStatusTest : public testing::TestWithParam<const char*> {
protected:
    DeviceStatusTest() {
        CK_VERSION version;
        EXPECT_EQ(TOK(Initialize)(&version), CKR_OK);
    }
    ~DeviceStatusTest() override { EXPECT_EQ(TOK(Finalize)(nullptr), CKR_OK); }

    static bool IsIas() { return GetParam() == std::string("Ias"); }

    static std::shared_ptr<CardType> NewCard(std::uint8_t number = 1) {
        if (IsIas()) {
            const auto card = IasCard::Issued();
            CardInformation().PutOn(*card);
            card->AddFile(CardInformation::kSerialNumber, Bytes(8, number));
            return card;
        }
        const auto card = KestrelCard::Issued();
        P15Information().PutOn(*card);
        card->SetSerialNumber(Bytes(8, number));
        return card;
    }

    std::vector<CK_SLOT_ID> Slots() const {
        std::vector<CK_SLOT_ID> slots(15);
        CK_ULONG count = slots.size();
        EXPECT_EQ(TOK(GetSlotList)(CK_TRUE, slots.data(), &count), CKR_OK);
        slots.resize(count);
        return slots;
    }
    // Of the only card, once it is there.
    DEVICE_STATUS Status() {
        EXPECT_TRUE(Becomes([this] { return Slots().size() == 1; }));
        m_slot = Slots().at(0);
        DEVICE_STATUS status = {};
        EXPECT_EQ(TOK(GetDeviceStatus)(m_slot, &status), CKR_OK);
        return status;
    }
    CK_RV LogIn() const {
        CK_BYTE pin[] = {'1', '2', '3', '4'};
        return TOK(Login)(m_slot, CKU_USER, pin, sizeof pin);
    }

    const TempDir m_settings;
    const IasInstallation m_iasInstallation{m_settings.Path(), IAS_TOKEN_LIBRARY};
    const P15Installation m_p15Installation{m_settings.Path(), P15_TOKEN_LIBRARY};
    PcscService m_service;
    std::optional<InsertedCard> m_inserted{NewCard()};
    const LoadedLibrary m_module{IsIas() ? IAS_TOKEN_LIBRARY : P15_TOKEN_LIBRARY};
    CK_SLOT_ID m_slot = 0;
};

INSTANTIATE_TEST_SUITE_P(, DeviceStatusTest, testing::Values("Ias", "P15"),
                         [](const auto& card) { return std::string(card.param); });

} // namespace

TEST_P(DeviceStatusTest, MechanismsAreThoseOfACard) {
    const auto list = [this] {
        CK_ULONG count = 0;
        return TOK(GetMechanismList)(m_slot, nullptr, &count);
    };
    const auto info = [this] {
        CK_MECHANISM_INFO known = {};
        return TOK(GetMechanismInfo)(m_slot, CKM_RSA_PKCS, &known);
    };
    Status();
    EXPECT_EQ(list(), CKR_OK);
    EXPECT_EQ(info(), CKR_OK);
    m_inserted.reset();
    EXPECT_EQ(list(), CKR_TOKEN_NOT_PRESENT);
    EXPECT_EQ(info(), CKR_TOKEN_NOT_PRESENT);
    struct UnknownCard : CardType {
        Bytes Atr() const override { return FromHex("3b00"); }
        Bytes Process(const Bytes&) override { return FromHex("6d00"); }
    };
    m_inserted.emplace(std::make_shared<UnknownCard>());
    for (int look = 0; look < 10; ++look) { // the module may take its time to see it
        EXPECT_EQ(list(), CKR_TOKEN_NOT_PRESENT);
        EXPECT_EQ(info(), CKR_TOKEN_NOT_PRESENT);
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
    }
}

TEST_P(DeviceStatusTest, IsTheSameWhateverOthersDoToTheCard) {
    const DEVICE_STATUS before = Status();
    EXPECT_NE(before.DeviceID, 0U);
    for (const DWORD how : {SCARD_LEAVE_CARD, SCARD_RESET_CARD, SCARD_UNPOWER_CARD}) {
        SCOPED_TRACE(how);
        {
            const OthersConnection other(SCARD_SHARE_SHARED);
            DWORD protocol = 0;
            EXPECT_EQ(
                SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY, how, &protocol),
                0);
        }
        EXPECT_TRUE(IsSameCard(Status(), before));
        EXPECT_EQ(LogIn(), CKR_OK);
        EXPECT_TRUE(IsSameCard(Status(), before));
    }
}

TEST_P(DeviceStatusTest, IsAnotherForEachInsertion) {
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"put back",
         [this] {
             m_inserted.reset();
             m_inserted.emplace(NewCard());
         }},
        {"new service",
         [this] {
             m_service.Stop();
             m_service.Start();
         }},
        {"other reader",
         [this] {
             m_inserted.reset();
             m_service.PlugReader();
             m_inserted.emplace(NewCard(), PcscService::kPluggedReader);
         }},
        // The service counts its cards anew.
        {"the same reader with another card",
         [this] {
             EXPECT_EQ(TOK(Close)(m_slot), CKR_OK);
             m_inserted.reset();
             m_service.UnplugReader();
             // The module sees that within a second. It isn't asked meanwhile: a call would show it
             // that the card is gone, and it is to tell the next one from it by itself.
             std::this_thread::sleep_for(std::chrono::seconds(2));
             m_service.PlugReader();
             m_inserted.emplace(NewCard(2), PcscService::kPluggedReader);
         }},
    };
    DEVICE_STATUS before = Status();
    for (const auto& [name, happens] : cases) {
        SCOPED_TRACE(name);
        happens();
        DEVICE_STATUS status = {};
        EXPECT_TRUE(Becomes([&] { return !IsSameCard(status = Status(), before); }));
        EXPECT_EQ(LogIn(), CKR_OK);
        EXPECT_TRUE(IsSameCard(Status(), status));
        before = status;
    }
}

TEST_P(DeviceStatusTest, SessionsDontGoOnWithACardThatNobodyWasToldOf) {
    Status();
    m_inserted.reset();
    m_inserted.emplace(NewCard(2));
    for (int i = 0; i < 20; ++i) {
        EXPECT_NE(LogIn(), CKR_OK);
        CK_OBJECT_HANDLE object = 0;
        EXPECT_NE(TOK(FindObject)(m_slot, &object, nullptr, nullptr), CKR_OK);
    }
    constexpr std::size_t kWithoutPin = 10; // digits: it only asks for the tries
    for (const std::string& command : m_inserted->Log())
        EXPECT_TRUE(command.substr(2, 2) != "20" || command.find(' ') <= kWithoutPin) << command;
    EXPECT_TRUE(Becomes([this] {
        Status();
        return LogIn() == CKR_OK;
    }));
}
