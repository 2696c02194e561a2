// A PKCS #15 card with the Kestrel V2 applet.
#pragma once

#include "CryptoCard.h"
#include "SymmetricAuthentication.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace test {

// Beside what a CryptoCard does it understands ERASE BINARY, and opens a channel with MUTUAL
// AUTHENTICATE. After a reset its card manager is selected, which knows SELECT and the card's
// production data only. Selecting an applet ends the channel and forgets PINs. PUT DATA and
// GENERATE ASYMMETRIC KEY PAIR must come through the channel.
//
// SELECT ends with a file's conditions for changing and reading it: 00, ff for never, 11 for the
// PIN 81, 41 for the channel.
class KestrelCard : public CryptoCard {
public:
    // Corvane cards answer what terminals try them with, and take extended lengths.
    enum class Model { Usual, Corvane };
    static constexpr const char* kAtr = "3b8880014b455354524c56327a";

    explicit KestrelCard(Model model = Model::Usual);

    // A card as its holder has it. Below the master file lie 0001 with the serial number and 0002,
    // the marker of the last update; in 5015 are 4401 with 800 bytes, 4402, which needs the PIN,
    // and 4403, which needs the channel. The keys need the PIN, too.
    static std::shared_ptr<KestrelCard> Issued(Model model = Model::Usual);
    // Names of the applet and of the card manager.
    static std::string Applet() { return "f04b45535452454c5632"; }
    static std::string CardManager() { return "a000000151000000"; }
    static constexpr std::uint8_t kPin = 0x81;              // "1234"
    static constexpr std::uint8_t kAdministratorPin = 0x82; // "12345678", which unblocks the other
    static constexpr std::uint8_t kRsaKey = 1;              // that of CardKeys.h
    static constexpr std::uint8_t kEmptyKey = 2;            // a place for one with 2048 bits

    // The keys of the handshake come from these 16 bytes and the serial number. Terminals name them
    // with the reference.
    static constexpr const char* kMasterKey = "404142434445464748494a4b4c4d4e4f";
    void SetMasterKey(const Bytes& key, std::uint8_t reference = 1);
    // 8 bytes, also for the file 0001.
    void SetSerialNumber(const Bytes& number);
    // The chip's 8 bytes in the production data: its date, number and batch, each of which may be
    // blank. Some cards give these data without their tag.
    void SetChipNumber(const Bytes& number, bool hasTag = true);

    void ForbidChanges(const std::string& path);

    // With the first one the card has another applet, which compares fingers. One that it knows
    // counts as the user's PIN of all applications, once the other applet is selected again.
    // "12345678" unblocks them. Their information template has the numbers 10 and 80.
    static std::string FingerApplet() { return "f04b45535452454c4d4f43"; }
    static constexpr std::uint8_t kCommonPin = 0x01;
    void AddFinger(std::uint8_t reference, const Bytes& sample);

    // Which answers without data have no MAC in the channels from now on.
    using Bare = SecureChannel::Dialect::Bare;
    void LeaveBare(Bare answers);
    // The next protected answer has a wrong MAC.
    void SpoilNextAnswer();
    // What MUTUAL AUTHENTICATE answers from now on; 9000 ends that.
    void RefuseAuthentication(std::uint16_t status);
    // How it does its part of the handshake from now on.
    void Misbehave(SymmetricAuthentication::Fault fault);

protected:
    Answer Handle(const Command& command) override;
    Bytes Execute(const Command& command) override;
    void ForgetSession() override;
    Answer RunProtected(const Command& command) override;
    Bytes ControlInformation(const Bytes& id, const Entry& entry) const override;

private:
    enum class Selected { CardManager, System, Applet, Fingers };
    struct Finger {
        Bytes sample;
        int triesLeft = 3;
    };

    void DeriveKeys();
    Bytes Select(const Command& command);
    Bytes SelectByName(const Command& command);
    Bytes ManageCard(const Command& command) const;
    Bytes CompareFinger(const Command& command);
    Bytes TellProduction() const;
    Bytes Erase(const Command& command);
    Bytes PerformOperation(Command command);
    Bytes PutData(Command command);
    Bytes PutStaticKeys(const Bytes& data);
    Bytes MakeKeyPair(const Command& command);

    const Model m_model;
    Selected m_selected = Selected::CardManager;
    Bytes m_masterKey;
    Bytes m_serialNumber;
    bool m_hasProductionTag = true;
    SymmetricAuthentication::Profile m_profile;
    std::shared_ptr<SymmetricAuthentication> m_authentication;
    bool m_spoilsAnswer = false;
    std::map<std::uint8_t, Finger> m_fingers;
    bool m_hasSeenFinger = false;
};

} // namespace test
