// The files of a token's card, read and written whatever PIN or channel that takes.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedCache.h"
#include "TokenPKCS15/Classes/EntryFile.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <functional>
#include <optional>

// Why a card refuses a command: it wants the PIN, or the channel.
constexpr unsigned short kNeedsPin = 0x6982;

// An elementary file, and what is known of it.
class CEFInfo {
public:
    CEFInfo() = default;
    // Without 3F00 at the start it is put there.
    explicit CEFInfo(const VC::ByteVectorBase& path);

    const VC::ByteVector& getPath() const { return m_path; }
    VC::ByteVector getShortPath() const; // below the master file, as commands take it

    int getFileSize() const { return m_fileSize; } // -1 until it was selected
    bool getIsPrivate() const { return m_isPrivate; }
    bool getIsWriteProtected() const { return m_isWriteProtected; }
    bool getHasBeenRead() const { return m_hasBeenRead; }
    void setHasBeenRead(bool hasBeenRead) { m_hasBeenRead = hasBeenRead; }
    // Whether the card said so when the file was last selected.
    bool getIsMissing() const { return m_isMissing; }
    void setIsMissing(bool isMissing) { m_isMissing = isMissing; }

    // Takes over what the card tells when the file is selected. False when that isn't enough.
    bool TakeControlInformation(const VC::ByteVectorBase& information);

private:
    VC::ByteVector m_path;
    int m_fileSize = -1;
    bool m_isPrivate = false;        // reading takes a PIN
    bool m_isWriteProtected = false; // who may read it can't change it
    bool m_hasBeenRead = false;
    bool m_isMissing = false;
};

// How commands are protected on their way to the card.
constexpr SCU::SecurityLevel kPlain = 0;
constexpr SCU::SecurityLevel kWithMac = 1;
constexpr SCU::SecurityLevel kEncrypted = 2; // with a MAC, too

// Protects the commands of a card unit in that way while it lives.
class Protected {
public:
    Protected(CardObject& card, SCU::SecurityLevel level)
        : m_card(card), m_before(card.GetSecurityLevel()) {
        m_card.SetSecurityLevel(level);
    }
    ~Protected() { m_card.SetSecurityLevel(m_before); }
    Protected(const Protected&) = delete;
    Protected& operator=(const Protected&) = delete;

private:
    CardObject& m_card;
    const SCU::SecurityLevel m_before;
};

// For who selects another applet: brings the card unit back to the application, where its users
// left it. The card has forgotten their PINs then.
class OtherApplet {
public:
    explicit OtherApplet(CardObject& card)
        : m_card(card), m_state(card.GetState()), m_aid(card.GetAID()), m_plain(card, kPlain) {}
    ~OtherApplet();
    OtherApplet(const OtherApplet&) = delete;
    OtherApplet& operator=(const OtherApplet&) = delete;

private:
    CardObject& m_card;
    const SCU::SCUState m_state;
    const SCU::AID m_aid;
    const Protected m_plain;
};

// Used within a transaction of the token. All take over what the card tells of the file. They
// answer CKR_DEVICE_ERROR when there is no such file or a command is refused, and
// CKR_USER_NOT_LOGGED_IN when that is for want of a login, or for a private file while the user
// isn't logged in: the card may still know the PIN that another program has sent. They may throw
// what the card unit throws.
class CardFiles {
public:
    static constexpr int kLongestWrite = SCU::s_BlockSize; // with one command

    // Both outlive it. `presentPin` lets the card have the user's PIN again, and tells whether that
    // was done: then the command is sent once more.
    CardFiles(CTokInterface& token, std::function<bool()> presentPin)
        : m_token(token), m_presentPin(std::move(presentPin)) {}

    // Nothing is written any more while it lives, once others could have the card: that happens
    // when the user is asked for his PIN, and what was read until then may be out of date.
    class Unpaused {
    public:
        explicit Unpaused(CardFiles& files) : m_files(files) {
            m_files.m_pauses = m_files.m_token.pauses();
        }
        ~Unpaused() { m_files.m_pauses.reset(); }
        Unpaused(const Unpaused&) = delete;
        Unpaused& operator=(const Unpaused&) = delete;

    private:
        CardFiles& m_files;
    };
    bool MayWrite() const { return !m_pauses || *m_pauses == m_token.pauses(); }

    // Whether the user would have to log in for his private files.
    bool NeedsLogin() const;
    // The answer for a command that the card has refused.
    CK_RV RefusalOf(const SCU::ResponseApdu& response) const;

    // Throws when there is none any more.
    CardObject& Card() const;

    // Only asks what the card tells of the file.
    CK_RV Select(CEFInfo& file);
    CK_RV ReadFullEF(CEFInfo& file, VC::ByteVector& content);
    // A file with elements one behind another, up to their end. What follows may be missing: there
    // are zeros instead.
    CK_RV ReadEntries(CEFInfo& file, VC::ByteVector& content);
    // Without a length (-1) up to the end of the file.
    CK_RV ReadEFPart(CEFInfo& file, int offset, int length, VC::ByteVector& content);

    // With a command for each kLongestWrite bytes. Those before a refused one are done.
    CK_RV UpdateEFPart(const CEFInfo& file, int offset, const VC::ByteVectorBase& data);
    // Gives `work` the file's elements as the card has them, to change them.
    CK_RV ChangeEntries(CEFInfo& file, const std::function<CK_RV(EntryFile&)>& work,
                        const VC::ByteVector& headOfGap = VC::ByteVector());

private:
    CK_RV Read(const CEFInfo& file, int offset, int length, VC::ByteVector& content);

    CTokInterface& m_token;
    const std::function<bool()> m_presentPin;
    std::optional<unsigned> m_pauses; // until the change that is going on
};
