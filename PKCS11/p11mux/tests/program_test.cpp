// What programs get from the library, with cards whose keys and results OpenSSL can check.
#include "OpenSslPeer.h"
#include "OwnMachine.h"
#include "Program.h"
#include "Soon.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>
#include <openssl/x509.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <future>
#include <thread>

namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;
using test::Bytes;
using test::ChildProcess;
using test::Handle;
using test::Library;
using test::ProgramTest;
using test::Session;
using test::TestModule;
using test::ToDer;

using Key = Handle<EVP_PKEY, EVP_PKEY_free>;

// Takes the left side by value, so a chain of additions goes on with one result and leaves its
// operands as they were.
Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// An RSA key of 2048 bits or one on P-256.
Key ReadPublicKey(const Session& session, const std::string& label) {
    const CK_OBJECT_HANDLE object = session.Find(CKO_PUBLIC_KEY, label);
    Bytes info;
    // The first byte is enough on a little-endian machine: CKK_RSA is 0 and CKK_EC is 3. An empty
    // answer makes at() throw instead of choosing a wrong branch.
    if (session.Read(object, CKA_KEY_TYPE).at(0) == CKK_RSA) {
        // The text around the modulus has fixed lengths in it, so only a key of the size named
        // above fits. The exponent comes from this text and isn't read from the card.
        info = test::FromHex("30820122300d06092a864886f70d01010105000382010f003082010a0282010100") +
               session.Read(object, CKA_MODULUS) + test::FromHex("0203010001");
    } else {
        // The point stands in an OCTET STRING, which becomes a BIT STRING.
        Bytes point = session.Read(object, CKA_EC_POINT);
        // Drops the tag and the length of the OCTET STRING, one byte each: 67 bytes become the 65
        // of an uncompressed point on P-256.
        point.erase(point.begin(), point.begin() + 2);
        info = test::FromHex("3059301306072a8648ce3d020106082a8648ce3d030107034200") + point;
    }
    // d2i_PUBKEY moves the pointer it is given, so it gets a variable of its own.
    const unsigned char* start = info.data();
    return Key(d2i_PUBKEY(nullptr, &start, static_cast<long>(info.size())));
}

// With SHA-256. The padding is OpenSSL's, and 0 for ECDSA.
bool IsSignature(const Bytes& signature, const Bytes& message, const Key& key, int padding = 0) {
    // PKCS #11 gives an ECDSA signature as two numbers of equal length side by side, while OpenSSL
    // expects them in DER.
    const Bytes encoded = padding == 0 ? ToDer(signature) : signature;
    const Handle<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    // Belongs to the context and is freed with it, so it must not get a handle of its own.
    EVP_PKEY_CTX* parameters = nullptr;
    EVP_DigestVerifyInit(context.get(), &parameters, EVP_sha256(), nullptr, key.get());
    if (padding != 0)
        EVP_PKEY_CTX_set_rsa_padding(parameters, padding);
    // OpenSSL answers 1 for a good signature, 0 for a bad one and possibly a negative number for
    // an error. Comparing with 1 keeps an error from passing for true.
    return EVP_DigestVerify(context.get(), encoded.data(), encoded.size(), message.data(),
                            message.size()) == 1;
}

// On P-256. Gives the private key.
CK_OBJECT_HANDLE MakeKeyPair(const Library& library, const Session& session, std::string label) {
    Bytes curve = test::FromHex("06082a8648ce3d030107");
    CK_BBOOL yes = CK_TRUE;
    // CKA_TOKEN puts both keys on the card, where other sessions and processes can find them.
    CK_ATTRIBUTE attributes[] = {{CKA_TOKEN, &yes, sizeof yes},
                                 {CKA_LABEL, label.data(), label.size()},
                                 {CKA_EC_PARAMS, curve.data(), curve.size()}};
    CK_MECHANISM mechanism = {CKM_EC_KEY_PAIR_GEN, nullptr, 0};
    CK_OBJECT_HANDLE publicKey = 0, privateKey = 0;
    // The private key gets only the first two attributes. The curve goes with the public key's
    // template, and the token takes it from there for both.
    EXPECT_EQ(library->C_GenerateKeyPair(session, &mechanism, attributes, 3, attributes, 2,
                                         &publicKey, &privateKey),
              CKR_OK);
    return privateKey;
}

TEST_F(ProgramTest, SignsWhatOpenSslVerifies) {
    const Bytes message(100, 'm');
    Bytes digest(SHA256_DIGEST_LENGTH);
    SHA256(message.data(), message.size(), digest.data());
    // CKM_RSA_PKCS pads what it is given without hashing it, so the caller must put the digest
    // into its DigestInfo first.
    const Bytes digestInfo = test::FromHex("3031300d060960864801650304020105000420") + digest;
    // The salt is as long as the SHA-256 digest, 32 bytes.
    CK_RSA_PKCS_PSS_PARAMS pss = {CKM_SHA256, CKG_MGF1_SHA256, 32};
    // Mechanisms that hash by themselves get the message, the others its digest. OpenSSL checks
    // both kinds against the message, so a digest that was hashed twice would be noticed.
    const struct {
        CK_MECHANISM mechanism;
        const char* key;
        int padding;
        Bytes data;
    } cases[] = {
        {{CKM_RSA_PKCS, nullptr, 0}, "RSA key", RSA_PKCS1_PADDING, digestInfo},
        {{CKM_SHA256_RSA_PKCS, nullptr, 0}, "RSA key", RSA_PKCS1_PADDING, message},
        {{CKM_RSA_PKCS_PSS, &pss, sizeof pss}, "RSA key", RSA_PKCS1_PSS_PADDING, digest},
        {{CKM_SHA256_RSA_PKCS_PSS, &pss, sizeof pss}, "RSA key", RSA_PKCS1_PSS_PADDING, message},
        {{CKM_ECDSA, nullptr, 0}, "EC key", 0, digest},
        {{CKM_ECDSA_SHA256, nullptr, 0}, "EC key", 0, message},
    };
    const Session session(m_library);
    session.LogIn();
    // Copies each case, because the library wants a mechanism it may write to and the last step
    // changes the data.
    for (auto [mechanism, label, padding, data] : cases) {
        SCOPED_TRACE(mechanism.mechanism);
        const Key key = ReadPublicKey(session, label);
        const CK_OBJECT_HANDLE privateKey = session.Find(CKO_PRIVATE_KEY, label);
        // An RSA signature is as long as the modulus, 2048 bits or 256 bytes. One on P-256 has two
        // numbers of 32 bytes.
        const CK_ULONG size = padding != 0 ? 256 : 64;
        Bytes signature(size);

        CK_ULONG length = 0;
        ASSERT_EQ(m_library->C_SignInit(session, &mechanism, privateKey), CKR_OK);
        // Asking for the length with a null buffer doesn't end the operation, so the calls below
        // need no new C_SignInit.
        EXPECT_EQ(m_library->C_Sign(session, data.data(), data.size(), nullptr, &length), CKR_OK);
        // Compares first and then takes one off, so the next call offers 255 bytes for 256, or 63
        // for 64. It must refuse, put the right length back and leave the operation open.
        EXPECT_EQ(length--, size);
        EXPECT_EQ(m_library->C_Sign(session, data.data(), data.size(), signature.data(), &length),
                  CKR_BUFFER_TOO_SMALL);
        EXPECT_EQ(length, size);
        EXPECT_EQ(m_library->C_Sign(session, data.data(), data.size(), signature.data(), &length),
                  CKR_OK);
        EXPECT_TRUE(IsSignature(signature, message, key, padding));

        // In parts, and checked by the library as well.
        ASSERT_EQ(m_library->C_SignInit(session, &mechanism, privateKey), CKR_OK);
        // The shortest data is the digest of 32 bytes, which is split into 10 and 22.
        EXPECT_EQ(m_library->C_SignUpdate(session, data.data(), 10), CKR_OK);
        EXPECT_EQ(m_library->C_SignUpdate(session, data.data() + 10, data.size() - 10), CKR_OK);
        // The length still holds the full size from the call before, which matches the buffer.
        EXPECT_EQ(m_library->C_SignFinal(session, signature.data(), &length), CKR_OK);
        EXPECT_TRUE(IsSignature(signature, message, key, padding));
        const CK_OBJECT_HANDLE publicKey = session.Find(CKO_PUBLIC_KEY, label);
        for (const CK_RV expected : {CKR_OK, CKR_SIGNATURE_INVALID}) {
            // A check ends its operation whether it succeeds or not, so each round needs a new
            // one.
            ASSERT_EQ(m_library->C_VerifyInit(session, &mechanism, publicKey), CKR_OK);
            EXPECT_EQ(m_library->C_Verify(session, data.data(), data.size(), signature.data(),
                                          signature.size()),
                      expected);
            // Alters the last byte after the good round, so the same signature has to fail in the
            // next.
            ++data.back();
        }
    }
}

TEST_F(ProgramTest, DecryptsWhatOpenSslEncrypts) {
    // SHA-1 is what OpenSSL uses for OAEP unless told otherwise, so the encryption below needs no
    // further settings.
    CK_RSA_PKCS_OAEP_PARAMS oaep = {CKM_SHA_1, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED, nullptr, 0};
    const struct {
        CK_MECHANISM mechanism;
        int padding;
    } cases[] = {{{CKM_RSA_PKCS, nullptr, 0}, RSA_PKCS1_PADDING},
                 {{CKM_RSA_PKCS_OAEP, &oaep, sizeof oaep}, RSA_PKCS1_OAEP_PADDING}};
    const Session session(m_library);
    session.LogIn();
    const Key key = ReadPublicKey(session, "RSA key");
    for (auto [mechanism, padding] : cases) {
        SCOPED_TRACE(mechanism.mechanism);
        const Bytes message(32, 'm');
        // The output has exactly the size of the message, which shows that the library doesn't ask
        // for room for the padding.
        Bytes data(256), output(message.size());
        const Handle<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(key.get(), nullptr));
        EVP_PKEY_encrypt_init(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
        // Goes in as the room in the buffer and comes back as the length of the result.
        std::size_t size = data.size();
        ASSERT_EQ(
            EVP_PKEY_encrypt(context.get(), data.data(), &size, message.data(), message.size()), 1);

        CK_ULONG length = 0;
        const auto decrypt = [&](CK_BYTE* to) {
            return m_library->C_Decrypt(session, data.data(), data.size(), to, &length);
        };
        ASSERT_EQ(
            m_library->C_DecryptInit(session, &mechanism, session.Find(CKO_PRIVATE_KEY, "RSA key")),
            CKR_OK);
        EXPECT_EQ(decrypt(nullptr), CKR_OK);
        // The length of the message is known only once the padding is removed, so the answer to a
        // null buffer may be larger than needed.
        EXPECT_GE(length, message.size());
        // One byte short: 31 for a message of 32. The refused call corrects the length and must
        // leave the operation open for the next one.
        length = message.size() - 1;
        EXPECT_EQ(decrypt(output.data()), CKR_BUFFER_TOO_SMALL);
        EXPECT_EQ(length, message.size());
        EXPECT_EQ(decrypt(output.data()), CKR_OK);
        EXPECT_EQ(output, message);
    }
}

TEST_F(ProgramTest, SeesWhatAnotherProcessDoesToTheCard) {
    // The child is started before the parent opens its session, and it starts the library for
    // itself, as another program would.
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        m_library.Start();
        const Session session(m_library);
        session.LogIn();
        // Makes the child look at the card before the key exists, so finding it later means that
        // it learned of the change.
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "new"), 0U);
        parent.Report('s');

        parent.Wait(); // for a new key
        const Bytes message(32, 'm');
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "new");
        EXPECT_TRUE(IsSignature(session.Sign({CKM_ECDSA_SHA256, nullptr, 0}, key, message), message,
                                ReadPublicKey(session, "new")));
        parent.Report('n');

        parent.Wait(); // for another label
        // The handle from before the change is used on purpose: it must show the new label, and
        // the search after it must give the same handle.
        EXPECT_EQ(session.Read(key, CKA_LABEL), Bytes(3, 'l'));
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "lll"), key);
        parent.Report('l');

        parent.Wait(); // for the key's end
        CK_MECHANISM mechanism = {CKM_ECDSA, nullptr, 0};
        // The key is used before any new search, so the library has to notice by itself that it is
        // gone.
        EXPECT_EQ(m_library->C_SignInit(session, &mechanism, key), CKR_KEY_HANDLE_INVALID);
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "lll"), 0U);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        // Failed expectations stay in the child's memory, so its exit code has to carry them to
        // the parent's Join.
        return HasFailure() ? 1 : 0;
    });
    const Session session(m_library);
    session.LogIn();
    // The pair may be made only after the child's first search, or that search would already find
    // it.
    EXPECT_EQ(other.Next(), 's');
    const CK_OBJECT_HANDLE key = MakeKeyPair(m_library, session, "new");
    other.Tell();
    EXPECT_EQ(other.Next(), 'n');
    char label[] = "lll";
    CK_ATTRIBUTE change = {CKA_LABEL, label, 3};
    // The label changes only after the child has signed, as its search went by the old one.
    EXPECT_EQ(m_library->C_SetAttributeValue(session, key, &change, 1), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Next(), 'l');
    EXPECT_EQ(m_library->C_DestroyObject(session, key), CKR_OK);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ProgramTest, KeepsItsKeysWhenAnotherProcessChangesTheCard) {
    const Session session(m_library);
    session.LogIn();
    // The new key takes the place of the first, but is the last on the card.
    EXPECT_NE(session.Find(CKO_PRIVATE_KEY, "EC key"), 0U);
    EXPECT_EQ(m_library->C_DestroyObject(session, session.Find(CKO_PRIVATE_KEY, "RSA key")),
              CKR_OK);
    const CK_OBJECT_HANDLE key = MakeKeyPair(m_library, session, "new");
    // The child's key changes the card behind the back of the parent, which holds a handle from
    // before.
    ChildProcess other([&](const ChildProcess::Parent&) {
        m_library.Start();
        const Session own(m_library);
        own.LogIn();
        MakeKeyPair(m_library, own, "other");
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Join(), 0);

    // This search makes the parent take up the changed card before the old handle is used.
    EXPECT_NE(session.Find(CKO_PRIVATE_KEY, "other"), 0U);
    const Bytes message(32, 'm');
    // A handle that had slipped to another key would still give a signature without an error. Only
    // checking it against the public key of "new" shows that the right key signed.
    EXPECT_TRUE(IsSignature(session.Sign({CKM_ECDSA_SHA256, nullptr, 0}, key, message), message,
                            ReadPublicKey(session, "new")));
}

TEST_F(ProgramTest, KeysOfACardThatWasInitialisedLeaveRoomForNewOnes) {
    const Session session(m_library);
    session.LogIn();
    constexpr int kPlaces = 15;
    // Makes 13 pairs, for i from 2 to 14, which with the two on the card fill the 15 places.
    for (int i = 2; i < kPlaces; ++i) // two are on the card
        MakeKeyPair(m_library, session, "old");
    // A search without a match goes through all the keys, so this session knows every one of them
    // before the card is wiped.
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "none"), 0U);
    ChildProcess other([&](const ChildProcess::Parent&) {
        m_library.Start();
        // C_InitToken takes a label of exactly 32 characters without a terminating zero.
        std::string pin = TestModule::kSoPin, label(32, 'n');
        EXPECT_EQ(m_library->C_InitToken(1, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size(),
                                         reinterpret_cast<CK_BYTE*>(label.data())),
                  CKR_OK);
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Join(), 0);
    // No search comes before this, so making the pair must itself discover that the old keys have
    // given up their places.
    const CK_OBJECT_HANDLE key = MakeKeyPair(m_library, session, "new");
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "new"), key);
    EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "old"), 0U);
}

TEST_F(ProgramTest, ThreadsSignWithTheirOwnKeys) {
    // In PKCS #11 a login holds for all sessions of a program with the token and ends with the
    // last of them. This one stays open so that the threads, whose sessions come and go, remain
    // logged in.
    const Session first(m_library);
    first.LogIn();
    const auto work = [&](int number) {
        // Each thread needs its own session, since a session has only one signature under way at a
        // time.
        const Session session(m_library);
        const std::string label = "key " + std::to_string(number);
        const CK_OBJECT_HANDLE privateKey = MakeKeyPair(m_library, session, label);
        const Key key = ReadPublicKey(session, label);
        // Every round signs another message, so a result that got to the wrong call would fail the
        // check.
        for (unsigned char i = 0; i < 20; ++i) {
            const Bytes message(32, i);
            EXPECT_TRUE(IsSignature(
                session.Sign({CKM_ECDSA_SHA256, nullptr, 0}, privateKey, message), message, key));
        }
    };
    std::vector<std::future<void>> threads;
    for (int i = 0; i < 4; ++i)
        threads.push_back(std::async(std::launch::async, work, i));
    // Waits for all threads before the sessions and the lambda they use go out of scope, and
    // passes on an exception from any of them.
    for (std::future<void>& thread : threads)
        thread.get();
}

// ---- Cards and readers ----

TEST_F(ProgramTest, AnotherCardEndsWaitsAndSessions) {
    CK_SLOT_ID slot = 0;
    // Nothing has changed yet, so the event that is reported later can only come from the new
    // card.
    EXPECT_EQ(m_library->C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr), CKR_NO_EVENT);
    const Session before(m_library);
    before.LogIn();
    CK_MECHANISM mechanism = {CKM_ECDSA_SHA256, nullptr, 0};
    // Leaves a signature under way, which must not be finished with the card that comes next.
    ASSERT_EQ(m_library->C_SignInit(before, &mechanism, before.Find(CKO_PRIVATE_KEY, "EC key")),
              CKR_OK);

    // The other thread writes to slot, so it may be read only after get().
    auto wait = std::async(std::launch::async,
                           [&] { return m_library->C_WaitForSlotEvent(0, &slot, nullptr); });
    // The reader stays the same and only the serial number differs, which is how another card is
    // told from the old one.
    m_module.SetSlots({{"Test reader test", "", TestModule::NewSerialNumber()}});
    EXPECT_EQ(wait.get(), CKR_OK);
    EXPECT_EQ(slot, 1U);

    const Session after(m_library);
    Bytes message(32, 'm'), signature(64);
    CK_ULONG length = signature.size();
    // The session ended with its card, even though a card with a key of the same name is there
    // now.
    EXPECT_EQ(m_library->C_Sign(before, message.data(), message.size(), signature.data(), &length),
              CKR_SESSION_HANDLE_INVALID);
    // The login went with the old card, so the private key is hidden until the new session logs
    // in.
    EXPECT_EQ(after.Find(CKO_PRIVATE_KEY, "EC key"), 0U) << "without a login";
    after.LogIn();
    EXPECT_TRUE(IsSignature(after.Sign(mechanism, after.Find(CKO_PRIVATE_KEY, "EC key"), message),
                            message, ReadPublicKey(after, "EC key")));
}

TEST_F(ProgramTest, MechanismsGoWithTheCard) {
    const auto ask = [&] {
        CK_ULONG count = 0;
        CK_MECHANISM_INFO info = {};
        const CK_RV rv = m_library->C_GetMechanismList(1, nullptr, &count);
        // Both questions must get the same answer, whether a card is there or not.
        EXPECT_EQ(m_library->C_GetMechanismInfo(1, CKM_RSA_PKCS, &info), rv);
        return rv;
    };
    EXPECT_EQ(ask(), CKR_OK);
    // An empty serial number stands for a reader without a card.
    m_module.SetSlots({{"Test reader test", "", ""}});
    EXPECT_EQ(ask(), CKR_TOKEN_NOT_PRESENT);
}

TEST_F(ProgramTest, OffersSlotsAsTheMergeModeSays) {
    TestModule second(m_root.Path(), "z"); // modules are in the order of their names
    const std::string card = TestModule::NewSerialNumber();
    // All slots with a card have the same serial number, so they show one card through two
    // modules. The slot marked false gives no session, which is why it lacks the "+" in the first
    // case and gives way to the other module's in the merged ones.
    m_module.SetSlots({{"Card reader", "Sign", card}, {"Card reader", "Auth", card, false}});
    second.SetSlots({{"Card reader", "Auth", card}, {"Other", "", ""}});
    const struct {
        const char* mode;
        std::vector<std::string> slots; // with a "+" when a session can be had
    } cases[] = {
        {"NoMerge", {"Card reader+", "Card reader", "Card reader+", "Other"}},
        {"RealMerge", {"Card reader+", "Card reader+", "Other"}},
        {"VirtualMerge", {"Card reader - Sign+", "Card reader - Auth+", "Other"}},
    };
    for (const auto& [mode, expected] : cases) {
        SCOPED_TRACE(mode);
        test::WriteFile(m_root / "p11mux/conf", "MergeMode: " + std::string(mode) + "\n");
        // The library reads the mode when it starts, so the file must be written before this
        // restart.
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        m_library.Start();
        std::vector<std::string> slots;
        for (const CK_SLOT_ID slot : m_library.Slots()) {
            CK_SLOT_INFO info = {};
            EXPECT_EQ(m_library->C_GetSlotInfo(slot, &info), CKR_OK);
            // The description has a fixed width, is filled up with blanks and doesn't end with a
            // zero, so it is taken whole and trimmed. If it were all blanks, npos + 1 would be 0
            // and the text empty.
            std::string text(std::begin(info.slotDescription), std::end(info.slotDescription));
            text.resize(text.find_last_not_of(' ') + 1);
            CK_SESSION_HANDLE session = 0;
            // The session isn't closed here; the C_Finalize of the next round ends it.
            const bool isUsable = m_library->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr,
                                                           nullptr, &session) == CKR_OK;
            slots.push_back(text + (isUsable ? "+" : ""));
        }
        EXPECT_EQ(slots, expected);
    }
}

// Any user can shorten what all share, and the system removes it when the user who made it logs
// out.
TEST_F(ProgramTest, KeysOutlastTheTableThatProcessesShare) {
    const Session session(m_library);
    session.LogIn();
    const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, "RSA key");
    for (const bool isRemoved : {false, true}) {
        // The files are listed anew in each round, and there must be exactly one again after the
        // first has been spoiled.
        const std::vector<std::string> tables = test::SharedMemoryFiles();
        ASSERT_EQ(tables.size(), 1U);
        // Removing a file takes only its name away, while those who have it mapped keep the
        // memory. Shortening it to 0 leaves the mapping without pages, and touching it would end
        // the program with SIGBUS.
        if (isRemoved)
            std::filesystem::remove(tables[0]);
        else
            std::filesystem::resize_file(tables[0], 0);
        // The key is used without a new search, so the handle itself has to outlast the loss of
        // the table. The search that follows must give the same handle again.
        EXPECT_EQ(session.Sign({CKM_SHA256_RSA_PKCS, nullptr, 0}, key, Bytes(10)).size(), 256U);
        EXPECT_EQ(session.Find(CKO_PRIVATE_KEY, "RSA key"), key);
    }
}

// ---- Calls that take longer than locks on the machine last ----

// Keeps locks of its own, apart from those of the machine's other programs.
class ShortLocks {
protected:
    // The tests below count on locks that last a second, so calls of several seconds outlive them.
    // The file is written once the members exist, as it needs the directory.
    ShortLocks() { test::WriteFile(m_directory / "sem.cnf", "TimeOutDelay : 1\n"); }

    const test::OwnMachine m_machine;
    const test::TempDir m_directory;
    // Must stand after the directory whose path it takes. It is also undone first, so the variable
    // never names a directory that is already removed.
    const test::ScopedEnv m_environment{"VC_SYSTEM_PATH", m_directory.Path()};
};

// The order of the bases matters: ShortLocks sets the environment before ProgramTest is built, so
// whatever that starts finds the short locks.
class LongCallTest : ShortLocks, public ProgramTest {
protected:
    void SetUp() override {
        ProgramTest::SetUp();
        SKIP_UNLESS_OWN(m_machine);
    }
};

TEST_F(LongCallTest, LeavesThreadsAndProcessesApart) {
    constexpr int kCalls = 20;
    const auto call = [&] {
        CK_TOKEN_INFO info;
        EXPECT_EQ(m_library->C_GetTokenInfo(1, &info), CKR_OK);
    };
    ChildProcess other([&](const ChildProcess::Parent& parent) {
        m_library.Start();
        // The child calls once while the parent's login is running and 20 times in the part that
        // is timed. It reports before each round, so the second 'r' also means that the first
        // round is over.
        for (const int calls : {1, kCalls}) {
            parent.Report('r');
            parent.Wait();
            for (int i = 0; i < calls; ++i)
                call();
        }
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    const Session session(m_library);
    // The login takes two seconds, twice as long as a lock lasts, so others may take the lock for
    // abandoned while the call is still running.
    m_module.Delay("TOK_Login", 2000);
    auto login = std::async(std::launch::async, [&] { session.LogIn(); });
    // Gives the login time to get into the module before the others try.
    std::this_thread::sleep_for(milliseconds(200));
    EXPECT_EQ(other.Next(), 'r');
    other.Tell();
    call();
    EXPECT_EQ(other.Next(), 'r');
    login.get();

    constexpr milliseconds delay(20);
    m_module.Delay("TOK_GetTokenInfo", delay.count());
    const auto start = steady_clock::now();
    other.Tell();
    for (int i = 0; i < kCalls; ++i)
        call();
    EXPECT_EQ(other.Join(), 0);
    // With 20 calls in each process and 20 ms for each, the whole takes at least 800 ms if they
    // follow one another. A shorter time means that two calls were in the module at once.
    EXPECT_GE(steady_clock::now() - start, 2 * kCalls * delay);
}

// As with Ctrl-Z, or in a debugger.
TEST_F(LongCallTest, AStoppedProgramHoldsUpOthersOnce) {
    // Long enough for the child to be stopped in the midst of a call.
    m_module.Delay("TOK_GetTokenInfo", 5000);
    const ChildProcess stopped([&](const ChildProcess::Parent& parent) {
        m_library.Start();
        // The signal has to come from a second thread, since the first is held up in the slow
        // call. SIGSTOP stops the whole process with whatever locks it holds.
        std::thread([&] {
            std::this_thread::sleep_for(milliseconds(100));
            parent.Report('s');
            raise(SIGSTOP);
        }).detach();
        const Session session(m_library);
        return 0;
    });
    EXPECT_EQ(stopped.Next(), 's');
    // From here on the parent's own calls are quick, so the time measured below is time spent
    // waiting for the stopped program.
    m_module.Delay("TOK_GetTokenInfo", 0);
    const auto start = steady_clock::now();
    for (int i = 0; i < 20; ++i) // each would wait a second
        const Session session(m_library);
    // Waiting a second in each of the 20 rounds would add up to 20 seconds. The library may wait
    // for the stopped program once but must not do so again for every call.
    EXPECT_LT(steady_clock::now() - start, test::kSoon);
}

} // namespace
