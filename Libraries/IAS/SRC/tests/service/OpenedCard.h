// A card in a reader, and card objects that have it open.
#pragma once

#include "CardInformation.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "PcscService.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace test {

// Stands for a record on the card, and has no state of its own.
template <typename Interface, int Type>
class RecordedAuth : public Interface {
public:
    RecordedAuth(IAS::VlmCard& card, const IAS::ObjectHandle& handle)
        : m_card(card), m_handle(handle) {}

    int type() const override { return Type; }
    IAS::CCioSecurityCondition verifyProtection() const override {
        return IAS::VlmCard::scOfObject(*m_card.getAuthentication(m_handle),
                                        IAS::CCioAccessControlRule::Execute);
    }
    bool logout() override { return true; }

protected:
    IAS::VlmCard& m_card;
    const IAS::ObjectHandle m_handle;
};

class RecordedBio : public RecordedAuth<IAS::IBio, IAS::IAuth::Bio> {
public:
    using RecordedAuth::RecordedAuth;
    int bioType() const override { return OneFinger; }
};

// One of the other objects. Those without a handle aren't on the card.
template <typename Interface, void (IAS::VlmCard::*Delete)(const IAS::ObjectHandle&),
          std::vector<std::shared_ptr<Interface>>& (IAS::VlmCard::*List)(int, IAS::AccessClass)>
class RecordedObject : public Interface {
public:
    explicit RecordedObject(IAS::VlmCard& card,
                            const IAS::ObjectHandle& handle = IAS::ObjectHandle::none)
        : m_card(card), m_handle(handle) {}

    IAS::ObjectHandle objHandle() const override { return m_handle; }
    void destroy() override {
        (m_card.*Delete)(m_handle);
        std::shared_ptr<Interface> self;
        for (const IAS::AccessClass access : {IAS::ACCESS_PUBLIC, IAS::ACCESS_PRIVATE}) {
            auto& list = (m_card.*List)(m_handle.cia, access);
            const auto place = std::find_if(
                list.begin(), list.end(), [this](const auto& each) { return each.get() == this; });
            if (place == list.end())
                continue;
            self = *place;
            list.erase(place);
        }
    }

private:
    IAS::VlmCard& m_card;
    const IAS::ObjectHandle m_handle;
};

class RecordedObjects : public IAS::ICardObjects {
    using Card = IAS::VlmCard;
    using Handle = IAS::ObjectHandle;
    using Prot = IAS::ProtectionClass;
    using Certificate =
        RecordedObject<IAS::ICertificate, &Card::deleteCertificate, &Card::certificates>;
    using DataObject =
        RecordedObject<IAS::IDataObject, &Card::deleteDataContainer, &Card::dataObjects>;
    using PublicKey = RecordedObject<IAS::IPublicKey, &Card::deletePublicKey, &Card::publicKeys>;
    using PrivateKey =
        RecordedObject<IAS::IPrivateKey, &Card::deletePrivateKey, &Card::privateKeys>;

    template <int Type>
    using Auth = RecordedAuth<IAS::IAuth, Type>;

public:
    std::shared_ptr<IAS::IAuth> pin(Card& card, const Handle& handle) override {
        return std::make_shared<Auth<IAS::IAuth::Pin>>(card, handle);
    }
    std::shared_ptr<IAS::IAuth> bio(Card& card, const Handle& handle) override {
        return std::make_shared<RecordedBio>(card, handle);
    }
    std::shared_ptr<IAS::IAuth> extAuth(Card& card, const Handle& handle,
                                        const IAS::CCioSecretKey&) override {
        return std::make_shared<Auth<IAS::IAuth::ExternalAuth>>(card, handle);
    }
    std::shared_ptr<IAS::IAuth> intAuth(Card& card, const Handle& handle,
                                        const IAS::CCioSecretKey&) override {
        return std::make_shared<Auth<IAS::IAuth::InternalAuth>>(card, handle);
    }

    std::shared_ptr<IAS::ICertificate> certificate(Card& card, const Handle& handle) override {
        return std::make_shared<Certificate>(card, handle);
    }
    std::shared_ptr<IAS::IDataObject> dataObject(Card& card, const Handle& handle) override {
        return std::make_shared<DataObject>(card, handle);
    }
    std::shared_ptr<IAS::IPublicKey> publicKey(Card& card, const Handle& handle) override {
        return std::make_shared<PublicKey>(card, handle);
    }
    std::shared_ptr<IAS::IPrivateKey> privateKey(Card& card, const Handle& handle) override {
        return std::make_shared<PrivateKey>(card, handle);
    }

    std::shared_ptr<IAS::ICertificate> newCertificate(Card& card, int, Prot, Prot) override {
        return std::make_shared<Certificate>(card);
    }
    std::shared_ptr<IAS::IDataObject> newDataObject(Card& card, int, Prot, Prot) override {
        return std::make_shared<DataObject>(card);
    }
    std::shared_ptr<IAS::IPublicKey> newPublicKey(Card& card, int, Prot, Prot,
                                                  IAS::AsymKeyType) override {
        return std::make_shared<PublicKey>(card);
    }
    std::shared_ptr<IAS::IPrivateKey> newPrivateKey(Card& card, int, Prot, Prot,
                                                    IAS::AsymKeyType) override {
        return std::make_shared<PrivateKey>(card);
    }
};

// A user who knows some passwords, enters each once when it is asked for, and then gives up.
class TestUser : public IAS::IPasswordEntry {
public:
    using Verifier = IAS::IPasswordVerifier;

    std::map<Verifier::Type, VC::ByteVector> passwords;
    int timesAsked = 0;

    void verifyPassword(Verifier& verifier, Verifier::Type type) override {
        ++timesAsked;
        const auto password = passwords.find(type);
        if (password == passwords.end() || !verifier.verifyPassword(type, password->second))
            throw VC::CardFrameworkException(VC::ExcCancelledByUser);
    }
};

// Verifies the user's PIN for every condition, whatever it says.
class PinHandler : public IAS::ISecurityHandler {
public:
    bool establish(IAS::ICard& card, int, const IAS::CCioSecurityCondition&, bool) override {
        card.ciaCard().verify(IasCard::kPin, VC::ByteVector("31323334"));
        return true;
    }
};

// The machine's service with the issued card and all its information. Other processes are made by
// ChildProcess, before this one opens a card; they open it anew.
class OpenedCardTest : public testing::Test {
protected:
    explicit OpenedCardTest(std::shared_ptr<IasCard> card = IssuedCard())
        : m_card(std::move(card)), m_inserted(std::make_unique<InsertedCard>(m_card)) {}

    static std::shared_ptr<IasCard> IssuedCard() {
        auto card = IasCard::Issued();
        CardInformation().PutOn(*card);
        return card;
    }

    // Pulls the card and puts that one into the reader.
    void Exchange(std::shared_ptr<IasCard> card) {
        m_inserted->Pull();
        m_card = std::move(card);
        m_inserted = std::make_unique<InsertedCard>(m_card);
    }

    // As this process sees it; with a PIN for all that needs one if `hasPin`.
    std::unique_ptr<IAS::VlmCard> Open(bool hasPin = true, bool isContactless = false) {
        auto card = std::make_unique<IAS::VlmCard>(
            PcscService::kReader, std::vector{VC::ByteVector(IasCard::Applet().c_str())},
            isContactless, true, IAS::CardServices{m_objects, m_user});
        if (hasPin)
            card->registerSecurityHandler(&m_handler);
        return card;
    }

    // How many commands of that instruction the card got since the log was cleared; of all without
    // one.
    int Commands(const std::string& ins = "") const {
        const std::vector<std::string> log = m_inserted->Log();
        return static_cast<int>(std::count_if(log.begin(), log.end(), [&](const auto& command) {
            return command != "reset" && (ins.empty() || command.substr(2, 2) == ins);
        }));
    }

    PcscService m_service;
    std::shared_ptr<IasCard> m_card;
    std::unique_ptr<InsertedCard> m_inserted;
    RecordedObjects m_objects;
    TestUser m_user;
    PinHandler m_handler;
};

} // namespace test
