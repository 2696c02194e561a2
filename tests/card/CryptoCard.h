// A card with private keys and data objects, and with channels that protect its commands.
#pragma once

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

// What cards of several kinds have in common. Beside what a FileCard does it understands GET and
// PUT DATA, MANAGE SECURITY ENVIRONMENT (SET and RESTORE), PERFORM SECURITY OPERATION (HASH,
// COMPUTE DIGITAL SIGNATURE, DECIPHER), INTERNAL AUTHENTICATE, GET RESPONSE and GENERATE ASYMMETRIC
// KEY PAIR. Any command may come in a chain, with lengths of either kind, and through a channel.
class CryptoCard : public FileCard {
public:
    // The application in that folder gets keys and security environments of its own, and those set
    // from now on belong to it. They may have the names of others. All applications without have
    // the first ones.
    void BeginApplication(const std::string& path);

    // A private key and its public one, which GET DATA reads.
    void AddKey(std::uint8_t reference, const Key& key,
                std::optional<std::uint8_t> pinReference = std::nullopt);
    // A place without a key, for one of the same type and size. Terminals write a pair to it with
    // PUT DATA, number by number, or let the card make one. All that needs the PIN, as the key
    // does. The keys that the card makes from now on are those of a new card.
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
    void DemandChannelForChanges(const std::string& path);
    void DemandChannelForKey(std::uint8_t reference);

    // Takes part in the card's commands from now on; the first one that knows a command answers it.
    void AddHandshake(std::shared_ptr<Handshake> handshake);
    // With a terminal that is known. Puts an end to the one before. A command that isn't right ends
    // it, too.
    void OpenChannel(const SecureChannel& channel);
    bool HasChannel() const;

protected:
    // Where the kinds differ.
    struct Manner {
        // For a protected command that isn't right, which ends the channel.
        std::uint16_t brokenChannel = 0x6988;
        // Answers have data also when the command has no Le.
        bool answersUnasked = false;
        // An empty container tells how long a key that the card makes has to be.
        bool knowsKeySizes = false;
        // Only the signature needs what the key demands, not the digest for it.
        bool digestsForAnybody = false;
    };
    explicit CryptoCard(const std::string& atr) : CryptoCard(atr, Manner()) {}
    CryptoCard(const std::string& atr, const Manner& manner) : FileCard(atr), m_manner(manner) {}

    Answer Handle(const Command& command) override;
    Bytes Execute(const Command& command) override;
    void ForgetSession() override;

    // The answer when the command belongs to a handshake. For Execute, before all others.
    std::optional<Bytes> ShakeHands(const Command& command);
    virtual Answer RunProtected(const Command& command);
    // Whether the terminal at the end of the channel has proven what it is.
    bool IsTerminalKnown() const { return m_isTerminalKnown; }
    // Execute may replace it: the answer still goes through the one of the command.
    std::shared_ptr<SecureChannel> m_channel;

    // What SELECT says of a file's conditions. They name the security environment with the number
    // of the PIN.
    static Bytes AttributesOf(const Entry& file);

    // Data objects by their names, as SetData has them, in the application that is selected.
    const Bytes* FindData(const Bytes& name) const;
    Bytes DataOf(const Bytes& name) const; // throws when there is none
    void ReplaceData(const Bytes& name, const Bytes& content);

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

    std::optional<Command> Join(const Command& part);
    Answer Run(const Command& part);
    Answer Send(const Command& command);

    Bytes Select(const Command& command);
    Bytes GetData(const Command& command) const;
    Bytes PutData(const Command& command);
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

    const Manner m_manner;
    bool m_isTerminalKnown = false;
    std::vector<std::shared_ptr<Handshake>> m_handshakes;
    std::vector<std::string> m_applications = {""}; // those with objects of their own
    std::map<KeyPlace, PrivateKey> m_keys;
    std::size_t m_madeKeys = 0;
    std::map<DataPlace, Bytes> m_data;
    std::map<std::uint8_t, Bytes> m_environment; // the content of each template
    std::optional<Bytes> m_digest;
    Bytes m_message;                // what the card has to digest, up to now
    std::optional<Command> m_chain; // its parts up to now
    std::optional<Answer> m_answer; // what GET RESPONSE still has to fetch
};

} // namespace test
