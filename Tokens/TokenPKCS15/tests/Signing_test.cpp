// What programs do with the keys on the card.
#include "OpenSsl.h"
#include "OthersConnection.h"
#include "P15Program.h"
#include "Tlv.h"

#include <string>

using namespace test;

namespace {

// Each test starts logged in, with the handle of the signing key at hand. The session is optional
// because it needs a started library and so can't be made in the initializer list. As a member of
// the derived class it is also destroyed before the library of the base.
class KeyUse : public P15ProgramTest {
protected:
    KeyUse() : P15ProgramTest(NewCard()) {
        m_library.Start();
        m_session.emplace(m_library, m_library.Slots().front());
        m_session->LogIn(kPin);
        m_key = m_session->Find(CKO_PRIVATE_KEY, "Signing key");
        EXPECT_NE(m_key, 0U);
    }
    // Static, as it runs before the base class is constructed.
    static std::shared_ptr<KestrelCard> NewCard() {
        auto card = IssuedCard();
        card->SetData("df30", FromHex("76332e31")); // "v3.1", from which on there is SHA-256
        return card;
    }

    // Returns the bare code and leaves the length to the caller, to test the rules for buffers,
    // which the Sign of Session hides. The data come by value since C_Sign takes a pointer that
    // isn't const.
    CK_RV Sign(Bytes data, CK_BYTE* signature, CK_ULONG* length) {
        return m_library->C_Sign(*m_session, data.data(), data.size(), signature, length);
    }
    CK_RV Decrypt(Bytes cryptogram, CK_BYTE* text, CK_ULONG* length) {
        return m_library->C_Decrypt(*m_session, cryptogram.data(), cryptogram.size(), text, length);
    }

    std::optional<Session> m_session;
    CK_OBJECT_HANDLE m_key = 0;
    CK_MECHANISM m_pkcs1 = {CKM_RSA_PKCS, nullptr, 0};
};

} // namespace

TEST_F(KeyUse, SignsByEachMechanism) {
    const Bytes message = {'l', 'e', 't', 't', 'e', 'r'};
    // Builds a DigestInfo: the header names the algorithm and ends with the digest's length. For
    // SHA-1 that is 14, or 20 bytes, which with the 15 of the header make 35.
    const auto wrapped = [&](const char* header, const EVP_MD* algorithm) {
        return Joined({FromHex(header), Digest(algorithm, message)});
    };
    const struct {
        CK_MECHANISM_TYPE mechanism;
        const EVP_MD* algorithm; // null for data that are signed as they stand
        Bytes data;
    } cases[] = {
        {CKM_MD5_RSA_PKCS, EVP_md5(), message},
        {CKM_SHA1_RSA_PKCS, EVP_sha1(), message},
        {CKM_SHA256_RSA_PKCS, EVP_sha256(), message},
        {CKM_SHA256_RSA_PKCS, EVP_sha256(), Bytes(100000, 'x')},
        {CKM_SHA1_RSA_PKCS, EVP_sha1(), {}},
        // What a program has made of a digest
        {CKM_RSA_PKCS, nullptr, wrapped("3021300906052b0e03021a05000414", EVP_sha1())},
        {CKM_RSA_PKCS, nullptr, wrapped("3031300d060960864801650304020105000420", EVP_sha256())},
        {CKM_RSA_PKCS, nullptr, wrapped("3051300d060960864801650304020305000440", EVP_sha512())},
        {CKM_RSA_PKCS, nullptr, message},
        {CKM_RSA_PKCS, nullptr, Bytes(245, 'x')},
    };
    for (const auto& each : cases) {
        const Bytes signature = m_session->Sign({each.mechanism, nullptr, 0}, m_key, each.data);
        const Bytes signedData =
            each.algorithm != nullptr ? Digest(each.algorithm, each.data) : each.data;
        // The index of the case is printed on failure, as the data would say little.
        EXPECT_TRUE(IsRsaSignature(TestRsaKey(), each.algorithm, signedData, signature))
            << &each - cases;
    }
}

// Each costs as much as a good part of what the library does for a signature.
TEST_F(KeyUse, SignsWithFewLocks) {
    // In C_SignInit and C_Sign: the library's own, one for the card's session, one for the PINs,
    // and one for the number of the card's last change.
    constexpr int kMost = 2 * (1 + 1 + 1 + 1);
    // Not counted, since a first signature may do work that later ones are spared.
    m_session->Sign(m_pkcs1, m_key, {1});
    const int before = TakenLocks();
    m_session->Sign(m_pkcs1, m_key, {1});
    EXPECT_LE(TakenLocks() - before, kMost);
}

TEST_F(KeyUse, AsksTheCardOnlyToSign) {
    m_session->Sign(m_pkcs1, m_key, {1});
    ASSERT_EQ(m_library->C_SignInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    m_inserted->ClearLog();
    Bytes signature(256);
    CK_ULONG length = 0;
    // A null buffer asks for the length, and one that is too small gets it with the error. Neither
    // ends the operation, so the one C_SignInit serves all three calls. The second sets the length
    // from 255 to 256, which the third then uses as its room.
    EXPECT_EQ(Sign({1}, nullptr, &length), CKR_OK);
    EXPECT_EQ(length, 256U);
    length = 255;
    EXPECT_EQ(Sign({1}, signature.data(), &length), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(length, 256U);
    // Both answers must come without the card, so that asking for the length doesn't cost a
    // signature.
    EXPECT_EQ(Commands(), 0);
    EXPECT_EQ(Sign({1}, signature.data(), &length), CKR_OK);
    EXPECT_EQ(Commands(), 3);
}

TEST_F(KeyUse, Decrypts) {
    const Bytes secret = {'s', 'e', 'c', 'r', 'e', 't'};
    Bytes text(256);
    CK_ULONG length = 0;
    ASSERT_EQ(m_library->C_DecryptInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    const Bytes cryptogram = EncryptFor(TestRsaKey(), secret);
    EXPECT_EQ(Decrypt(cryptogram, nullptr, &length), CKR_OK);
    // The length told for a null buffer may be an upper bound, as the true one is known only after
    // decrypting.
    EXPECT_GE(length, secret.size());
    length = secret.size() - 1;
    EXPECT_EQ(Decrypt(cryptogram, text.data(), &length), CKR_BUFFER_TOO_SMALL);
    // With room for 5 the call fails but tells the exact length, 6, and the next call succeeds
    // with just that, without a new C_DecryptInit.
    EXPECT_EQ(length, secret.size());
    EXPECT_EQ(Decrypt(cryptogram, text.data(), &length), CKR_OK);
    text.resize(length);
    EXPECT_EQ(text, secret);

    ASSERT_EQ(m_library->C_DecryptInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    // These bytes weren't made by encrypting padded data, so what comes out has no valid padding.
    EXPECT_EQ(Decrypt(Bytes(256, 1), text.data(), &length), CKR_ENCRYPTED_DATA_INVALID);
}

TEST_F(KeyUse, EndsWithTheLogin) {
    Bytes out(256);
    CK_ULONG length = out.size();
    ASSERT_EQ(m_library->C_SignInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    // An operation begun under the login must not outlive it, although C_SignInit had already
    // accepted the key.
    EXPECT_EQ(Sign({1}, out.data(), &length), CKR_USER_NOT_LOGGED_IN);

    m_session->LogIn(kPin);
    ASSERT_EQ(m_library->C_DecryptInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    EXPECT_EQ(m_library->C_Logout(*m_session), CKR_OK);
    m_inserted->ClearLog();
    EXPECT_EQ(Decrypt(EncryptFor(TestRsaKey(), {1}), out.data(), &length), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(m_library->C_SignInit(*m_session, &m_pkcs1, m_key), CKR_USER_NOT_LOGGED_IN);
    // The log was cleared after the logout, so the library must have refused by itself. The old
    // key handle is answered with the missing login, not as an invalid handle.
    EXPECT_EQ(Commands(), 0);
}

TEST_F(KeyUse, GoesOnWhenOthersMadeTheCardForgetThePin) {
    const auto reset = [] {
        OthersConnection other(SCARD_SHARE_SHARED);
        DWORD protocol = 0;
        SCardReconnect(other.card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY, SCARD_RESET_CARD,
                       &protocol);
    };
    const auto selectAnotherApplet = [] {
        const OthersConnection other(SCARD_SHARE_SHARED);
        const Bytes select = FromHex("00a4040008" + std::string(KestrelCard::CardManager()));
        BYTE answer[258];
        DWORD length = sizeof answer;
        EXPECT_EQ(SCardTransmit(other.card, SCARD_PCI_T1, select.data(), select.size(), nullptr,
                                answer, &length),
                  0);
    };
    const Bytes text = {'t', 'e', 'x', 't'};
    // The two lambdas have different types; std::function gives them one, as the list needs. Each
    // disturbs the card twice, once before signing and once before decrypting, since either has to
    // restore the PIN by itself.
    for (const std::function<void()>& disturb :
         {std::function<void()>(reset), std::function<void()>(selectAnotherApplet)}) {
        disturb();
        EXPECT_TRUE(
            IsRsaSignature(TestRsaKey(), nullptr, text, m_session->Sign(m_pkcs1, m_key, text)));
        disturb();
        Bytes out(256);
        CK_ULONG length = out.size();
        EXPECT_EQ(m_library->C_DecryptInit(*m_session, &m_pkcs1, m_key), CKR_OK);
        EXPECT_EQ(Decrypt(EncryptFor(TestRsaKey(), text), out.data(), &length), CKR_OK);
    }

    // One that has changed meanwhile costs a single try, and the login.
    m_card->SetPin(KestrelCard::kPin, "9999\xff\xff\xff\xff", "12345678");
    // Until the reset the card would still count the old PIN as given, and the change would go
    // unnoticed.
    reset();
    Bytes out(256);
    CK_ULONG length = out.size();
    m_inserted->ClearLog();
    // Still succeeds, as the library learns of the new PIN when it next gives the card the old
    // one, which is in C_Sign. After that the login is gone, and the second C_SignInit fails.
    EXPECT_EQ(m_library->C_SignInit(*m_session, &m_pkcs1, m_key), CKR_OK);
    EXPECT_EQ(Sign(text, out.data(), &length), CKR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(m_library->C_SignInit(*m_session, &m_pkcs1, m_key), CKR_USER_NOT_LOGGED_IN);
    const std::vector<std::string> log = m_inserted->Log();
    EXPECT_EQ(
        std::count_if(log.begin(), log.end(),
                      [](const std::string& each) { return each.rfind("0020008108", 0) == 0; }),
        1);
}
