// A card with files and PINs, as ISO 7816-4 describes them.
#pragma once

#include "CardType.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace test {

// Understands SELECT (by identifier, by path, by application name), READ and UPDATE BINARY, VERIFY,
// CHANGE REFERENCE DATA and RESET RETRY COUNTER; a PIN can be had for a session, and what is
// compared in templates, as fingers are, is a PIN, too. Paths are those from the master file,
// without it, in hexadecimal: "50154401". Kinds of cards derive from it and add commands.
class FileCard : public CardType {
public:
    explicit FileCard(const std::string& atr = "3b8f8001804f0ca0000003060300030000000068");

    // Its folders are made too.
    void AddFile(const std::string& path, const Bytes& content);
    // A folder that can be selected by this name as well.
    void AddApplication(const std::string& path, const Bytes& name);
    // The file's content now.
    Bytes File(const std::string& path) const;
    // What SELECT answers for that file instead of its usual control information.
    void SetControlInformation(const std::string& path, const Bytes& information);
    // SELECT answers only this status word, though it selects the file: a warning.
    void SetWarning(const std::string& path, std::uint16_t status);
    // The bytes of the PIN and of the code as the commands carry them, padding included.
    void SetPin(std::uint8_t reference, const std::string& pin, const std::string& unblockingCode,
                int tries = 3);
    // One that commands find only while that folder is selected. It hides a PIN with the same
    // reference that is everywhere.
    void SetLocalPin(const std::string& folder, std::uint8_t reference, const std::string& pin,
                     const std::string& unblockingCode, int tries = 3);
    // The file can be read and changed only after this PIN.
    void Protect(const std::string& path, std::uint8_t pinReference);
    // Only changing it needs the PIN.
    void ProtectFromChanges(const std::string& path, std::uint8_t pinReference);

    Bytes Atr() const override;
    void Reset() override;
    Bytes Process(const Bytes& command) final;

    struct Command {
        std::uint8_t cla;
        std::uint8_t ins;
        std::uint8_t p1;
        std::uint8_t p2;
        Bytes data;
        std::size_t expected; // how many bytes the answer may have; 0 when the command has no Le
        bool cameByChannel = false;
        bool hasExtendedLengths = false;
        bool cameInParts = false;

        // Whether the answer is to have all there is.
        bool WantsAll() const { return expected == 256 || expected == 65536; }
    };

    struct Answer {
        std::uint16_t status = 0x9000;
        Bytes data = {};
    };

protected:
    // Thrown to answer a status word other than 9000.
    struct Failure : Answer {};
    static void Require(bool condition, std::uint16_t status) {
        if (!condition)
            throw Failure{status};
    }

    // The way of a command to Execute and back. A derived card puts in what happens to commands
    // whatever they ask for. m_mutex is held.
    virtual Answer Handle(const Command& command) { return {0x9000, Execute(command)}; }

    // The data to answer with 9000. A derived card handles the commands that it adds or changes and
    // leaves the others to its base. m_mutex is held.
    virtual Bytes Execute(const Command& command);

    // All that a reset ends. A derived card adds what it has. m_mutex is held.
    virtual void ForgetSession();

    // What a command needs to be allowed.
    struct Condition {
        std::optional<std::uint8_t> pin;
        bool isChannelNeeded = false;
        bool isNever = false;
    };
    void Check(const Condition& condition, const Command& command) const;
    bool IsVerified(std::uint8_t pinReference) const;
    void ForgetVerified(std::uint8_t pinReference) { SetVerified(pinReference, false); }
    void SetVerified(std::uint8_t pinReference, bool isVerified);

    struct Entry {
        bool isFolder = false;
        Bytes content;
        Bytes name;
        std::optional<Bytes> information;
        std::uint16_t warning = 0x9000;
        Condition toRead = {};
        Condition toChange = {};
        // Compact security attributes that a derived card has in place of the conditions.
        std::optional<Bytes> attributes = std::nullopt;
        Bytes contactlessAttributes = {};
    };
    Entry& EntryAt(const std::string& path); // which must be there
    // Throws when the command may not read, or not change, the file.
    virtual void CheckAccess(const Entry& file, bool isChange, const Command& command) const;

    const std::string& FolderPath() const { return m_folder; } // of the selected one
    const Entry& Folder() const { return m_files.at(m_folder); }
    const Entry& SelectedFile() const;
    // A file in the selected folder, which is selected then. Its identifier has two bytes.
    Entry& CreateFile(const Bytes& id);
    void DeleteSelectedFile();

    // What SELECT answers within its template.
    virtual Bytes ControlInformation(const Bytes& id, const Entry& entry) const;

    // The content of a file: the selected one for 0, else that with the short or the full
    // identifier, which is selected then. The offset is one that a command may begin at.
    Bytes& Open(unsigned id, std::size_t offset, const Command& command);
    // The file that commands for binary files mean with their parameters, and where in it.
    std::pair<Bytes&, std::size_t> Target(const Command& command);
    static void Write(const Bytes& data, Bytes& content, std::size_t offset);

    // Nothing for a PIN that the card doesn't have.
    std::optional<int> TriesLeft(std::uint8_t pinReference) const;

    // Guards what a command and the test may touch at the same time.
    mutable std::mutex m_mutex;

private:
    struct Secret {
        std::string value;
        int tries;
        int triesLeft;

        // Counts a wrong one and throws.
        void Check(const std::string& given);
    };
    struct Pin {
        Secret pin;
        Secret unblockingCode;
        bool isVerified = false;
        Bytes challenge = {}; // for a session PIN
        Bytes sessionPin = {};
    };

    static Command Parse(const Bytes& bytes);
    Entry& Add(const std::string& path);
    std::string Find(const Command& select) const;
    const Pin* FindPin(std::uint8_t reference) const;
    Pin& PinOf(const Command& command);

    Bytes Select(const Command& command);
    Bytes ReadBinary(const Command& command);
    Bytes UpdateBinary(const Command& command);
    Bytes Verify(const Command& command);
    Bytes VerifyForSession(const Command& command, Pin& pin);
    Bytes ReplacePin(const Command& command, Secret Pin::*allowedBy);
    Bytes ResetCounter(const Command& command);

    const Bytes m_atr;
    std::map<std::string, Entry> m_files;
    std::map<std::pair<std::string, std::uint8_t>, Pin>
        m_pins; // by folder; those without are global
    std::string m_folder;
    std::optional<std::string> m_file;
};

} // namespace test
