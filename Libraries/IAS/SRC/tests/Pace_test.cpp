/*
 * Checks the key derivation, the two mappings and the MAC of PACE against published values, and
 * how the integrated mapping treats unusual input. A mapping changes the generator inside the
 * curve object it is given, so the tests read the generator back to see the result. In the generic
 * run the order matters: decrypt the nonce, agree on a point, map, then make the second key pair
 * on the new generator and derive the session keys from its secret.
 */
#include "IAS/SRC/Scu/Pace.h"

#include "CoreLib/tests/FailureOf.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Scu/SymmetricCrypto.h"

#include <gtest/gtest.h>

namespace {

using SCU::CPace;
using test::FailureOf;
using VC::ByteVector;
using VC::CEcCrypto;

// The call returns all parameters at once, but only the generator is changed by a mapping.
CEcCrypto::Point GeneratorOf(const CEcCrypto& curve) {
    ByteVector p, a, b, order;
    CEcCrypto::Point generator;
    unsigned long cofactor = 0;
    curve.GetParameters(p, a, b, generator.first, generator.second, order, cofactor);
    return generator;
}

// The whole worked example of ICAO Doc 9303-11 for AES-128 on brainpoolP256r1.
TEST(PaceTest, PublishedGenericMapping) {
    const ByteVector password("7EA9CEE32A926D7B602F8EFFDD5C93FACAC20300");
    // The last argument selects the purpose of the key: 3 is for deciphering the nonce, and
    // further down 1 is for enciphering and 2 for the MAC.
    const ByteVector nonceKey = CPace::kdf(CPace::Aes128, password, 3);
    EXPECT_EQ(nonceKey, ByteVector("89DED1B26624EC1E634C1989302849DD"));
    IASSCU::CAESKey key;
    key.SetKey(nonceKey);
    // The nonce is exactly one AES block, so there is no padding to remove.
    const ByteVector nonce =
        key.Decrypt(ByteVector("95A3A016522EE98D01E76CB6B98B42C3"), IASSCU::CSymmetricKey::Cbc,
                    IASSCU::CSymmetricKey::NoPadding);
    EXPECT_EQ(nonce, ByteVector("3F00C4D39D153F2B2A214A078D899B22"));

    CEcCrypto curve;
    curve.SetParameters(CPace::getEcOid(13));
    curve.SetPrivateKey(
        ByteVector("7F4EF07B9EA82FD78AD689B38D0BC78CF21F249D953BC46F4C6E19259C010F99"), true);
    CEcCrypto card;
    card.SetParameters(CPace::getEcOid(13));
    card.SetPublicKey(
        ByteVector("824FBA91C9CBE26BEF53A0EBE7342A3BF178CEA9F45DE0B70AA601651FBA3F57"),
        ByteVector("30D8C879AAA9C9F73991E61B58F4D52EB87A0A0C709A49DC63719363CCD13C54"));
    // The new generator is the nonce times the old one, plus the point agreed on with the first
    // key pairs.
    CPace::doEcdhGenericMapping(curve, nonce, curve.ComputeKey(card));
    EXPECT_EQ(GeneratorOf(curve).first,
              ByteVector("8CED63C91426D4F0EB1435E7CB1D74A46723A0AF21C89634F65A9AE87A9265E2"));
    EXPECT_EQ(GeneratorOf(curve).second,
              ByteVector("8C879506743F8611AC33645C5B985C80B5F09A0B83407C1B6A4D857AE76FE522"));

    // This key has to be set after the mapping, because its public point is a multiple of the
    // generator. With the old generator the x below would be another.
    curve.SetPrivateKey(
        ByteVector("A73FB703AC1436A18E0CFA5ABB3F7BEC7A070E7A6788486BEE230C4A22762595"), true);
    CEcCrypto::Point terminal;
    curve.GetPublicKey(terminal.first, terminal.second);
    EXPECT_EQ(terminal.first,
              ByteVector("2DB7A64C0355044EC9DF190514C625CBA2CEA48754887122F3A5EF0D5EDD301C"));
    const ByteVector cardX("9E880F842905B8B3181F7AF7CAA9F0EFB743847F44A306D2D28C1D9EC65DF6DB");
    const ByteVector cardY("7764B22277A2EDDC3C265A9F018F9CB852E111B768B326904B59A0193776F094");
    // Only the card's point is replaced. It lies on the same curve, so the card object can keep
    // the old generator.
    card.SetPublicKey(cardX, cardY);
    const ByteVector secret = curve.ComputeKey(card, 1000);
    EXPECT_EQ(secret,
              ByteVector("28768D20701247DAE81804C9E780EDE582A9996DB4A315020B2733197DB84925"));
    EXPECT_EQ(CPace::kdf(CPace::Aes128, secret, 1), ByteVector("F5488F58075A59A8119F1C36D13A9F8A"));
    const ByteVector macKey = CPace::kdf(CPace::Aes128, secret, 2);
    EXPECT_EQ(macKey, ByteVector("FE251C7858B356B24514B3BD5F4297D1"));

    CPace pace;
    // The 16 bytes suit both ciphers. The second call must replace the cipher too, or the MAC
    // below would be that of Triple DES.
    pace.setMacKey(CPace::TripleDes, macKey);
    pace.setMacKey(CPace::Aes128, macKey);
    // Length 4F is 79: 2 + 10 for the object identifier and 2 + 65 for the point, which is 04
    // followed by x and y of 32 bytes each.
    ByteVector object("7F494F060A04007F000702020402028641 04");
    object += cardX;
    object += cardY;
    EXPECT_EQ(pace.mac(object), ByteVector("C2B0BD78D94BA866"));
}

// The worked example for integrated mapping.
TEST(PaceTest, PublishedIntegratedMapping) {
    CEcCrypto curve;
    curve.SetParameters(VC::OID_brainpoolP256r1);
    // This mapping needs no key agreement, just the two nonces.
    CPace::doEcdhIntegratedMapping(curve, CPace::Aes128,
                                   ByteVector("2923BE84E16CD6AE529049F1F1BBE9EB"),
                                   ByteVector("5DD4CBFC96F5453B130D890A1CDBAE32"));
    EXPECT_EQ(GeneratorOf(curve).first,
              ByteVector("8E82D31559ED0FDE92A4D0498ADD3C23BABA94FB77691E31E90AEA77FB17D427"));
    EXPECT_EQ(GeneratorOf(curve).second,
              ByteVector("4C1AE14BD0C3DBAC0C871B7F3608169364437CA30AC243A089D3F266C1E60FAD"));
}

// Only points of the generator's own group are generators.
TEST(PaceTest, IntegratedMappingStaysInASubgroup) {
    CEcCrypto curve;
    // A tiny curve with cofactor 2: it has 2 * 0x8003 = 0x10006 points, and half of them lie
    // outside the generator's group.
    curve.SetParameters(CEcCrypto::Prime, ByteVector("FFC7"), ByteVector("FFC4"),
                        ByteVector("0015"), ByteVector("509D"), ByteVector("29E6"),
                        ByteVector("8003"), 2);
    // A mapping that ignored the cofactor would miss the group for about every second nonce, so 19
    // of them would hardly all pass by luck.
    for (unsigned char nonce = 1; nonce < 20; ++nonce)
        EXPECT_EQ(FailureOf([&] {
                      CPace::doEcdhIntegratedMapping(curve, CPace::Aes128, ByteVector(nonce, 16),
                                                     ByteVector(0x22, 16));
                  }),
                  "");
}

TEST(PaceTest, RefusesWhatIntegratedMappingCantUse) {
    // The mapping takes a square root in a way that needs a prime of 3 modulo 4, and that of P-224
    // is 1 modulo 4. The terminal's nonce serves as a cipher key, so 16 bytes are enough for
    // Aes128 but not for Aes256.
    const struct {
        const char* name;
        int curve;
        CPace::SymCipher cipher;
        int size; // of the terminal's nonce
    } cases[] = {{"prime of P-224", 10, CPace::Aes128, 16},
                 {"short nonce", 12, CPace::Aes256, 16},
                 {"no cipher", 12, CPace::NoCipher, 16}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CEcCrypto curve;
        curve.SetParameters(CPace::getEcOid(c.curve));
        const CEcCrypto::Point before = GeneratorOf(curve);
        EXPECT_EQ(FailureOf([&] {
                      CPace::doEcdhIntegratedMapping(curve, c.cipher, ByteVector(0x11, 16),
                                                     ByteVector(0x22, c.size));
                  }),
                  VC::ExcIllegalParameter);
        // A refused mapping must leave the curve as it was.
        EXPECT_EQ(GeneratorOf(curve), before);
    }
}

} // namespace
