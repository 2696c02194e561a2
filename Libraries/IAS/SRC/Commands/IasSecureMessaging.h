// The protection of commands and answers in a channel to an IAS card.
#pragma once

#include "CoreLib/Digest.h"
#include "IAS/SRC/Commands/SecureMessaging.h"
#include "IAS/SRC/Scu/Mac9797.h"
#include "IAS/SRC/Scu/SecureContainer.h"

#include <memory>

namespace IAS {

// Who opens a channel derives from this, chooses algorithm and version, proves itself to the card,
// and then sets the session keys and the counter.
//
// Failures are VC::CardFrameworkExceptions. Arguments that make no sense throw "Illegal parameter
// in function call." and change nothing; encode, decode and setSsc before an algorithm is chosen
// throw "The attempted function is not allowed.". After a failed encode or decode the counter may
// have moved on.
class CIasSecureMessaging : public CSecureMessaging {
public:
    enum SymmetricAlgorithm : int {
        NoAlgorithm = -1,
        TripleDes = 0, // two keys, with the retail MAC
        Aes = 1,       // with CMAC
    };
    // The generations of cards: each protects commands in its own way.
    enum IasVersion : int { Version0, Version1, Version2, Version3 };

    // Sets the flags from NoLeWithData on as this version does with the algorithm, and clears
    // WrapEmptyData for all but Version2: owners set their flags before. Versions 2 and 3 need an
    // algorithm first; another one sets the flags anew.
    void setIasVersion(IasVersion version);
    // A restored channel has the version of its record; the one that was set is what the owner
    // opens channels with.
    IasVersion iasVersion() const { return m_version; }
    IasVersion chosenVersion() const { return m_chosenVersion; }
    // Speaks as that version does, and leaves the owner's choice as it is.
    void resumeIasVersion(IasVersion version);
    // Keys of 16 bytes; with Aes also 24 or 32. A new algorithm needs new keys and a new counter.
    void setSessKeyAlgo(SymmetricAlgorithm algorithm, int keySize);
    SymmetricAlgorithm sessionKeyAlg() const { return m_algorithm; }
    void setSessionKeySize(int size) { m_keySize = size; } // isn't checked before there are keys
    int sessionKeySize() const { return m_keySize; }
    // How many bytes of a MAC are sent; 0 for all.
    void setMacLength(int length) { m_macLength = length; }

    // Both as long as the session key size says.
    void setSessionKeys(const VC::ByteVector& kenc, const VC::ByteVector& kmac);
    // Makes them from what the terminal and the card agreed on.
    void deriveSessionKeys(const VC::ByteVector& secret, VC::CDigest::Algorithm digest);
    // The counter of commands and answers, as long as a block of the cipher.
    void setSsc(const VC::ByteVector& ssc);

    // Notes for those who open the channel: the serial numbers of the card and the terminal, 8
    // bytes or more, and the digest for deriveSessionKeys, SHA-1 (as it is at first) or SHA-256.
    void setSnIcc(const VC::ByteVector& serialNumber);
    VC::ByteVector snIcc() const { return m_snIcc; }
    void setSnIfd(const VC::ByteVector& serialNumber);
    VC::ByteVector snIfd() const { return m_snIfd; }
    void setKeyDerivationAlg(VC::CDigest::Algorithm digest);
    VC::CDigest::Algorithm keyDerivationAlg() const { return m_keyDerivationAlg; }

    void setFlags(int flags) override;
    int flags() const override { return m_flags; }
    bool interruptible() const override;
    CCardCommand encode(const CCardCommand& command, unsigned long le) override;
    CCardResponse decode(const CCardResponse& response) override;
    int commandOverhead() const override;
    int responseOverhead() const override;

    // Throws std::underflow_error before an algorithm is chosen.
    VC::ByteVector save() const override;
    // Goes on with the saved channel, under the owner's flags of this one. After a record that
    // can't be used the channel counts as active, too, but the card refuses its commands; without
    // an algorithm that throws "An unknown error occurred.".
    void restore(const VC::ByteVector& record) override;
    // Whether two records are of the same channel, and then, whether a is the later one. Both are
    // false for what isn't a record.
    static void compareState(const VC::ByteVector& a, const VC::ByteVector& b, bool& sameKeys,
                             bool& aAhead);

    // Says whether the channel is open, without a word to the card.
    virtual void setActive(bool active) = 0;

private:
    struct Payload;

    bool Has(int flags) const { return (m_flags & flags) == flags; }
    unsigned long Tag(unsigned long even) const;
    void CountUp();
    VC::ByteVector InitialVector() const;
    VC::ByteVector Mac(const VC::ByteVector& data) const;
    VC::ByteVector DataObject(const CCardCommand& command) const;
    VC::ByteVector MacInput(const CCardCommand& command, const VC::ByteVector& objects) const;
    Payload Verify(const CCardResponse& response);
    int Overhead(int macFlag, int encryptionFlag) const;

    int m_flags = 0;
    IasVersion m_version = Version0;
    IasVersion m_chosenVersion = Version0;
    SymmetricAlgorithm m_algorithm = NoAlgorithm;
    int m_keySize = 0;
    int m_macLength = 0;
    VC::ByteVector m_snIcc;
    VC::ByteVector m_snIfd;
    VC::CDigest::Algorithm m_keyDerivationAlg = VC::CDigest::SHA1;

    std::unique_ptr<IASSCU::CSymmetricKey> m_kenc; // there with an algorithm
    std::unique_ptr<IASSCU::CSymmetricKey> m_kmac; // with Aes
    std::unique_ptr<IASSCU::CMac9797> m_retailMac; // with TripleDes
    IASSCU::CSecureContainer m_sessionKeys;        // both, for save
    VC::ByteVector m_ssc;
};

} // namespace IAS
