// An IAS ECC card: files, PINs, keys that sign and decipher, and channels that protect its
// commands.
#pragma once

#include "Applets.h"
#include "CardKeys.h"
#include "FileCard.h"
#include "Handshake.h"
#include "SecureChannel.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace test {

// Beside what a FileCard does it understands READ and UPDATE BINARY with odd instructions, GET and
// PUT DATA, MANAGE SECURITY ENVIRONMENT (SET and RESTORE), PERFORM SECURITY OPERATION (HASH,
// COMPUTE DIGITAL SIGNATURE, DECIPHER), INTERNAL AUTHENTICATE, GET RESPONSE, GENERATE
// ASYMMETRIC KEY PAIR, CREATE and DELETE FILE, and tells which applet is selected. Any command may
// come in a chain, with lengths of either kind, and through a channel. What SELECT says of a file's
// conditions is what holds.
class IasCard : public FileCard {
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

    // The application in that folder gets keys and security environments of its own, and those set
    // from now on belong to it. They may have the names of others. All applications without have
    // the first ones.
    void BeginApplication(const std::string& path);

    // A private key and its public one, which GET DATA reads.
    void AddKey(std::uint8_t reference, const Key& key,
                std::optional<std::uint8_t> pinReference = std::nullopt);
    // A place without a key, for one of the same type and size. Terminals write a pair to it with
    // PUT DATA, number by number, or let the card make one. All that needs the PIN, as the key
    // does.
    void AddKeyContainer(std::uint8_t reference, const Key& kind, std::uint8_t pinReference);
    // Only with the PIN can terminals put another pair in its place.
    void ProtectKeyFromChanges(std::uint8_t reference, std::uint8_t pinReference);
    // Its PIN counts for one signature, and must be verified again for the next one.
    void DemandPinEachTime(std::uint8_t reference);
    // A data object for GET and PUT DATA. Its name is what commands name it with: "df30" from the
    // parameters, "b603830101" or "7b03800101" from the start of the data, "70" for all those
    // within such a template. The content are the objects in it or, after a name of the second
    // kind, those that follow it. A PIN's, "a003830101", has the tries that are left by itself.
    void SetData(const std::string& name, const Bytes& content);

    // What GET DATA reads of the public key, or the group, that a template with that tag names.
    void SetPublicKey(std::uint8_t tag, std::uint8_t reference, const Bytes& objects);

    // The file or the key can be used only through a channel.
    void DemandChannel(const std::string& path);
    void DemandChannelForKey(std::uint8_t reference);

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

    // Takes part in the card's commands from now on; the first one that knows a command answers it.
    void AddHandshake(std::shared_ptr<Handshake> handshake);
    // With a terminal that is known. Puts an end to the one before. A command that isn't right ends
    // it, too.
    void OpenChannel(const SecureChannel& channel);
    bool HasChannel() const;

    void Reset() override;

protected:
    Answer Handle(const Command& command) override;
    Bytes Execute(const Command& command) override;
    Bytes ControlInformation(const Bytes& id, const Entry& entry) const override;

    // Execute may replace it: the answer still goes through the one of the command.
    std::shared_ptr<SecureChannel> m_channel;

private:
    struct PrivateKey {
        Key key; // null in an empty container
        Condition condition;
        Condition toChange = {};
        Key kind = key;
        Bytes parts = {}; // of the private half, as far as a terminal has written them
        bool needsPinEachTime = false;
    };
    // The folder of the application, empty for what all have, and the name there.
    using DataPlace = std::pair<std::string, Bytes>;
    using KeyPlace = std::pair<std::string, std::uint8_t>;
    struct KeyUse {
        const PrivateKey& key;
        CardAlgorithm algorithm;
    };

    static Bytes AttributesOf(const Entry& file);
    Bytes ContactlessAttributesOf(const Entry& file) const;
    void CheckAccess(const Entry& file, bool isChange, const Command& command) const override;
    void CheckAttributes(const Entry& file, std::uint8_t access, const Command& command) const;
    bool IsMet(std::uint8_t condition, const Command& command) const;
    std::vector<std::uint8_t> KeysIn(std::uint8_t environment, std::uint8_t usage) const;

    std::optional<Answer> ShakeHands(const Command& command);
    std::optional<Command> Join(const Command& part);
    Answer Run(const Command& part);
    Answer RunProtected(const Command& command);
    Answer Send(std::size_t expected);

    void CheckApplet(const Command& command) const;
    Bytes Select(const Command& command);
    Bytes SelectFile(const Command& command);
    Bytes TellApplet(std::size_t expected) const;
    Bytes Verify(const Command& command);
    Bytes VerifyCsd(const Command& command);

    Bytes Create(const Command& command);
    Bytes Delete(const Command& command);
    Bytes ReadBinary(const Command& command);
    Bytes ReadObject(const Command& command);
    Bytes UpdateObject(const Command& command);
    Bytes GetData(const Command& command) const;
    Bytes PutData(const Command& command);
    Bytes DataOf(const Bytes& name) const;
    const std::string& Application() const;
    DataPlace PlaceOf(const Bytes& name) const;
    DataPlace NewPlaceOf(const Bytes& name) const;

    PrivateKey& ContainerOf(std::uint8_t reference, const Command& command);
    void PutKeyPart(std::uint8_t half, std::uint8_t reference, const Bytes& part,
                    const Command& command);
    Bytes MakeKeyPair(const Command& command);

    Bytes ManageEnvironment(const Command& command);
    KeyUse KeyOf(std::uint8_t tag, const Bytes& environment) const;
    KeyUse CurrentKey(std::uint8_t tag, const Command& command) const;
    Bytes PerformOperation(const Command& command);
    Bytes TakeDigest(const Command& command);
    Bytes Sign(const Command& command);
    Bytes Authenticate(const Command& command);
    Bytes Decipher(const Command& command);

    const Interface m_interface;
    Applets m_applets;
    bool m_isInTransport = false;
    bool m_isTerminalKnown = false; // at the end of the channel
    std::vector<std::shared_ptr<Handshake>> m_handshakes;
    std::vector<std::string> m_applications = {""}; // those with objects of their own
    std::map<KeyPlace, PrivateKey> m_keys;
    std::size_t m_madeKeys = 0;
    std::map<DataPlace, Bytes> m_data;
    std::map<std::uint8_t, Bytes> m_environment; // the content of each template
    std::optional<Bytes> m_digest;
    std::optional<Command> m_chain; // its parts up to now
    std::optional<Answer> m_answer; // what GET RESPONSE still has to fetch
};

} // namespace test
