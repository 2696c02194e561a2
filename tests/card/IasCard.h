// An IAS ECC card: files, PINs, keys that sign and decipher, and channels that protect its
// commands.
#pragma once

#include "Applets.h"
#include "CryptoCard.h"

#include <memory>
#include <string>
#include <vector>

namespace test {

// Beside what a CryptoCard does it understands READ and UPDATE BINARY with odd instructions, CREATE
// and DELETE FILE, and tells which applet is selected. What SELECT says of a file's conditions is
// what holds.
class IasCard : public CryptoCard {
public:
    // Over the contactless interface files want a channel, whatever else they want.
    enum class Interface { Contact, Contactless };
    static constexpr const char* kContactAtr = "3b8f8001804f0ca0000003060300030000000068";
    static constexpr const char* kContactlessAtr = "3b888001494153207465737464";

    explicit IasCard(Interface interface = Interface::Contact);

    // A card as its holder has it. The application with the name kApplication lies in 5015, and in
    // it are the files 4401 with 4096 bytes, 4402, which needs the PIN, and 4403, which needs a
    // channel. The keys are those of CardKeys.h; both need the PIN.
    static std::shared_ptr<IasCard> Issued(Interface interface = Interface::Contact);
    // Applets by their names: that with all these files, and one that has nothing.
    static std::string Applet() { return ToHex(Applets::Ias()); }
    static std::string OtherApplet() { return ToHex(Applets::Other()); }
    static constexpr const char* kApplication = "e828bd080f0154455354";
    static constexpr std::uint8_t kPin = 1; // "1234", or "12345678" to unblock it
    static constexpr std::uint8_t kRsaKey = 1;
    static constexpr std::uint8_t kEcKey = 2;

    // What SELECT says of the file, and what holds: compact attributes, see CompactAttributes.h. A
    // condition for the user or the terminal means the keys that its environment names, which is a
    // data object: "7b03800101". Conditions over the contactless interface are the same with a
    // channel where none are given. Without this a file has those of Protect and DemandChannel,
    // which name the environment with the number of the PIN, and can't be deleted.
    void SetAttributes(const std::string& path, const Bytes& contact,
                       const Bytes& contactless = {});
    // For files that are still to be created; at first 32 KB.
    void SetFreeMemory(std::uint16_t size);

    // SELECT refuses the applet with 6982 until it comes through a channel. See also
    // PaceHandshake::Guard.
    void DemandChannelForApplet();
    // SELECT refuses the applet with 6985 until VERIFY (class 80, instruction 32) brings this.
    void DemandCsd(const Bytes& csd);
    // SELECT refuses the master file with 6d00 until this PIN was verified once.
    void SetTransportPin(const std::string& pin);
    static constexpr std::uint8_t kTransportPin = 0x11;

protected:
    Bytes Execute(const Command& command) override;
    void ForgetSession() override;
    Bytes ControlInformation(const Bytes& id, const Entry& entry) const override;

private:
    Bytes ContactlessAttributesOf(const Entry& file) const;
    void CheckAccess(const Entry& file, bool isChange, const Command& command) const override;
    void CheckAttributes(const Entry& file, std::uint8_t access, const Command& command) const;
    bool IsMet(std::uint8_t condition, const Command& command) const;
    std::vector<std::uint8_t> KeysIn(std::uint8_t environment, std::uint8_t usage) const;

    void CheckApplet(const Command& command) const;
    Bytes Select(const Command& command);
    Bytes TellApplet(std::size_t expected) const;
    Bytes Verify(const Command& command);
    Bytes VerifyCsd(const Command& command);

    Bytes Create(const Command& command);
    Bytes Delete(const Command& command);
    Bytes ReadBinary(const Command& command);
    Bytes ReadObject(const Command& command);
    Bytes UpdateObject(const Command& command);

    const Interface m_interface;
    Applets m_applets;
    bool m_isInTransport = false;
};

} // namespace test
