// A token module that needs no card reader: its cards are files with OpenSSL keys. Tests pull the
// strings here; the module obeys at its next call, in every process that has it loaded.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>
#include <vector>

namespace test {

class TestModule {
public:
    // The slots that the module reports, numbered from 1.
    struct Slot {
        std::string reader;
        std::string application; // empty for the reader itself
        std::string card;        // the serial number; empty without a card
        bool isRecognized = true;
    };

    static constexpr char kPin[] = "123456";     // of a new card's user
    static constexpr char kSoPin[] = "87654321"; // and of its security officer

    // The vendor parameter that every card keeps, of any length.
    static constexpr CK_ULONG kParameter = 1;

    // Adds a module of its own to the configuration at that root: one reader with a card. The
    // directory's other files are left alone, but for "p11mux/conf", which is made when missing.
    explicit TestModule(const std::string& configurationRoot, const std::string& name = "test");

    // One that no other card has.
    static std::string NewSerialNumber();

    // What is plugged in. A serial number that is new gets a new card: an RSA key of 2048 bits and
    // an EC key on P-256, each with its certificate (labels "RSA key" and "EC key").
    void SetSlots(const std::vector<Slot>& slots);

    // The next calls of a function, such as "TOK_Sign", take so long, or answer this instead of
    // doing their work; 0 ends it.
    void Delay(const std::string& function, int milliseconds);
    void Answer(const std::string& function, CK_RV rv);

    // Where the module's library, its settings and its cards are.
    const std::string& Directory() const { return m_directory; }

private:
    std::string m_directory;
};

} // namespace test
