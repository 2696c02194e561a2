// A card's end of a secure-messaging channel.
#pragma once

#include "Ciphers.h"
#include "FileCard.h"

#include <openssl/evp.h>

namespace test {

// Every command and every answer moves its counter on: they must go through it in their order.
class SecureChannel {
public:
    using Cipher = test::Cipher;

    // How a kind of cards speaks.
    struct Dialect {
        Cipher cipher;
        // A command's header fills a block of its own also when the MAC covers nothing else.
        bool hasHeaderBlockAlways;
        // A command with data has an object for the expected length, too. Else its answer may have
        // any length.
        bool hasLengthBesideData;
        // Commands and answers with an odd instruction have their cryptogram without the byte for
        // its padding.
        bool hasBareCryptograms;
        // Ciphers start from the enciphered counter, not from zeros.
        bool hasCounterInVectors;
        // Each part of a chain is a protected command, and has a protected answer.
        bool hasProtectedParts;
        // Unprotected commands may come between, or at least a SELECT by name; others end the
        // channel.
        bool allowsPlainCommands;
        bool allowsPlainSelection;
        std::size_t macLength = 8;
        // Answers have their data in plain and no object for the status word; those to parts of a
        // decryption aren't protected at all.
        bool hasPlainAnswers = false;
        // Beside a cryptogram the MAC covers the expected length of the protected answer.
        bool coversWholeLength = false;
        // Which answers without data aren't protected, nor counted.
        enum class Bare { None, Failures, All } bareAnswers = Bare::None;
    };
    static const Dialect kVersion0TripleDes;
    static const Dialect kVersion0Aes;
    static const Dialect kVersion1TripleDes;
    static const Dialect kVersion1Aes;
    static const Dialect kVersion2TripleDes;
    static const Dialect kVersion2Aes;
    static const Dialect kVersion3TripleDes;
    static const Dialect kVersion3Aes;
    static const Dialect kKestrel;
    static Dialect DialectOf(int version, Cipher cipher); // versions are 0 to 3

    // Keys of 16 bytes, for AES also of 24 or 32; the counter is as long as the cipher's block.
    // Throws std::invalid_argument for others.
    SecureChannel(const Dialect& dialect, const Bytes& encryptionKey, const Bytes& macKey,
                  const Bytes& counter);

    // With keys derived from what card and terminal agreed on.
    static SecureChannel FromSecret(const Dialect& dialect, const Bytes& secret,
                                    const EVP_MD* digest, std::size_t keyLength,
                                    const Bytes& counter);

    // Whether a terminal says with the command what it is going to protect, as it does with
    // versions 0 and 1.
    static bool IsAnnounced(const FileCard::Command& command);

    bool HasProtectedParts() const { return m_dialect.hasProtectedParts; }

    // The command that a protected one holds. Throws std::invalid_argument when it isn't the
    // terminal's next one; the channel can't be used any more then.
    FileCard::Command Unwrap(const FileCard::Command& command);
    // The answer to that command as it is sent.
    FileCard::Answer Wrap(const FileCard::Answer& answer, const FileCard::Command& command);

    // Whether the channel outlasts that command, which isn't protected.
    bool Allows(const FileCard::Command& command) const;

private:
    std::uint32_t CryptogramTag(std::uint8_t ins) const;
    void Count();
    Bytes Vector() const;
    Bytes Encrypt(Bytes data) const;
    Bytes Decrypt(const Bytes& cryptogram) const;
    Bytes Mac(const Bytes& data) const;

    Dialect m_dialect;
    Bytes m_encryptionKey;
    Bytes m_macKey;
    Bytes m_counter;
};

} // namespace test
