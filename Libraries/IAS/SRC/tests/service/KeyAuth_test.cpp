// Who proves to a card that he knows its administrator's key, and gives it another one.
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Objects/KeyAuth.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "OpenedCard.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

using IAS::IExtAuth;
using test::AdministratorKey;
using test::Bytes;
using test::FailureOf;
using test::FromHex;
using test::StatusOf;
using test::VectorOf;
using VC::ByteVector;

const ByteVector kNothing;

class KeyAuthTest : public test::OpenedCardTest {
protected:
    // Gives null if the card's entry isn't an external authentication.
    static std::shared_ptr<IExtAuth> Administrator(const IAS::VlmCard& card) {
        return std::dynamic_pointer_cast<IExtAuth>(card.getAuth(0, ByteVector("AD03")));
    }
    // Asks the card for a new challenge each time, so it sends a command itself, and the answer
    // belongs to that challenge.
    static ByteVector Answer(IExtAuth& administrator, const Bytes& key) {
        const Bytes challenge = test::BytesOf(administrator.getChallenge());
        return VectorOf(AdministratorKey::Answer(key, challenge));
    }

    const Bytes m_key = FromHex(kAdministratorKey);
    // The members below depend on each other in this order: the card is opened, its transaction
    // begun, the administrator looked up. The transaction then lasts for the whole test.
    const std::unique_ptr<IAS::VlmCard> m_opened = Open();
    const IAS::CTransaction m_transaction{*m_opened};
    const std::shared_ptr<IExtAuth> m_auth = Administrator(*m_opened);
};

TEST_F(KeyAuthTest, AuthenticatesTheAdministrator) {
    EXPECT_EQ(m_auth->label(), "Administrator");
    EXPECT_EQ(m_auth->algOID(), "1 2 840 113549 3 7");
    EXPECT_FALSE(m_auth->isVerified());

    m_auth->verify(Answer(*m_auth, m_key));
    EXPECT_TRUE(m_auth->isVerified());
    const ByteVector wrong = Answer(*m_auth, Bytes(16, 0x31));
    EXPECT_EQ(StatusOf([&] { m_auth->verify(wrong); }), 0x6300);
    // A failed attempt also takes away the state that the successful one before had given.
    EXPECT_FALSE(m_auth->isVerified());
    EXPECT_EQ(m_administrator->TriesLeft(), AdministratorKey::kTries - 1);

    m_auth->verify(Answer(*m_auth, m_key));
    EXPECT_TRUE(m_auth->logout());
    EXPECT_FALSE(m_auth->isVerified());
    m_interference->Refuse({0x82}, 0);
    // A refused logout is reported by the result, not by an exception.
    EXPECT_FALSE(m_auth->logout());
}

TEST_F(KeyAuthTest, LeavesTheClassOfCommandsAsItWas) {
    m_interference->Refuse({0x84}, 0);
    EXPECT_EQ(StatusOf([&] { m_auth->getChallenge(); }), 0x6581);
    // The setting must be put back even when an exception leaves getChallenge.
    EXPECT_FALSE(m_opened->ciaCard().proprietaryClass());
}

// Goes through the three lengths of key, each time proving the old key to set the next. Afterwards
// the old one must be refused.
TEST_F(KeyAuthTest, ChangesTheKey) {
    Bytes before = m_key;
    for (const std::size_t size : {8, 24, 16}) {
        Bytes next(size);
        for (std::size_t i = 0; i < size; ++i)
            next[i] = static_cast<unsigned char>(0x10 * i + size);
        m_auth->change(Answer(*m_auth, before), VectorOf(next));
        EXPECT_TRUE(m_auth->isVerified());
        EXPECT_EQ(StatusOf([&] { m_auth->verify(Answer(*m_auth, before)); }), 0x6300);
        before = next;
    }
}

TEST_F(KeyAuthTest, ReportsAFailureOnlyWhenTheCardDoesNotKnowTheNewKey) {
    const struct {
        // The command to refuse, and which one of its kind, counted from 0. For 0x82, number 0
        // proves the old key and number 1 comes after the new one has been written. A status of
        // 0x9000 means that nothing was thrown.
        Bytes instruction;
        int which;
        std::uint16_t status;
        int expected;
        bool isChanged;
    } cases[] = {
        {{0xdb}, 0, 0x6581, 0x6581, false},
        {{0x84}, 0, 0x6581, 0x9000, true},
        {{0x82}, 1, 0x6581, 0x9000, true},
        {{0x82}, 1, 0x6985, 0x6300, true},
    };
    Bytes key = m_key;
    for (const auto& each : cases) {
        // Adding 2 changes more than the lowest bit, which DES ignores in each byte of a key; a
        // difference of 1 might give the same key again.
        const Bytes next(16, static_cast<unsigned char>(key[0] + 2));
        // Made before the refusal is set, so that its own request for a challenge isn't the one
        // refused.
        const ByteVector answer = Answer(*m_auth, key);
        m_interference->Refuse(each.instruction, each.which, each.status);
        EXPECT_EQ(StatusOf([&] { m_auth->change(answer, VectorOf(next)); }), each.expected);
        EXPECT_TRUE(m_interference->HasRefused());
        if (each.isChanged)
            key = next;
        // Shows which key the card really has, whatever change has reported.
        EXPECT_NO_THROW(m_auth->verify(Answer(*m_auth, key)));
    }
}

TEST_F(KeyAuthTest, SendsNothingThatCannotBeRight) {
    IAS::CCioAlgIndependentKey key;
    key.setKeyReference(AdministratorKey::kReference);
    IAS::VlmIntAuth internal(*m_opened, m_opened->authenticationFromId(0, ByteVector("AD03")), key);
    // Comes after the objects have been made, so the count below covers only the calls that must
    // fail before sending anything.
    m_inserted->ClearLog();
    for (IAS::IAuth* const auth :
         {static_cast<IAS::IAuth*>(m_auth.get()), static_cast<IAS::IAuth*>(&internal)}) {
        EXPECT_EQ(FailureOf([&] { auth->verify(kNothing); }), VC::ExcIllegalParameter);
        EXPECT_EQ(FailureOf([&] { auth->unblock(kNothing); }), VC::ExcFunctionNotAllowed);
    }
    // None of these is a length that ChangesTheKey uses: 8, 16 or 24 bytes.
    for (const int size : {0, 7, 32})
        EXPECT_EQ(FailureOf([&] { m_auth->change(ByteVector("01"), ByteVector(0x31, size)); }),
                  VC::ExcIllegalParameter);
    EXPECT_EQ(Commands(), 0);
}

TEST_F(KeyAuthTest, LetsTheCardProveItself) {
    IAS::CCioAlgIndependentKey key;
    key.setKeyReference(AdministratorKey::kReference);
    IAS::VlmIntAuth internal(*m_opened, m_opened->authenticationFromId(0, ByteVector("AD03")), key);
    EXPECT_FALSE(internal.isVerified());
    internal.verify(ByteVector("0102030405060708"));
    EXPECT_TRUE(internal.isVerified());
    m_interference->Refuse({0x88}, 0, 0x6300);
    EXPECT_EQ(StatusOf([&] { internal.verify(ByteVector("0102030405060708")); }), 0x6300);
    // A failed proof resets what the earlier success had set.
    EXPECT_FALSE(internal.isVerified());
}

} // namespace
