// One opened card as all processes of the user share it: its applet, its secure channel, and
// what tells that somebody has changed it.
#pragma once

#include "IAS/SRC/Applet/DeviceAuth.h"
#include "IAS/SRC/Applet/VlmCiaCard.h"
#include "IAS/SRC/Applet/VlmTerminal.h"
#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/Card/OpeningLock.h"
#include "IAS/SRC/CardFiles/ApplicationDirectoryFile.h"
#include "IAS/SRC/SharedState/CardCache.h"
#include "IAS/SRC/SharedState/CiaFileCache.h"
#include "IAS/SRC/SharedState/ObjectTable.h"
#include "SmartCardUtility/SRC/SharedState/CardUse.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace IAS {

class ResumedChannel;

// Used by one thread at a time, within card transactions. References that it gives hold as long as
// it does, but for those to files.
class SharedSession {
public:
    // Opens the card, or joins the processes that have. May ask for passwords. Throws "The data
    // format is not supported." for a card without an application of this kind, and what else
    // keeps the card from being read.
    SharedSession(std::shared_ptr<VlmTerminal> terminal, const std::vector<VC::ByteVector>& aids,
                  bool isContactless, IPasswordEntry& passwords);
    ~SharedSession();
    SharedSession(const SharedSession&) = delete;
    SharedSession& operator=(const SharedSession&) = delete;

    VlmTerminal& terminal() const { return *m_terminal; }
    VlmCiaCard& card() { return m_card; }
    VlmAppletSelector& selector() { return *m_selector; }
    const std::shared_ptr<CCardCache>& cache() const { return m_cache; }
    CCiaFile::ICache& fileCache() { return *m_fileCache; }
    // To change it, or to name objects.
    CObjectTable& objectTable() {
        m_places.clear();
        return *m_objectTable;
    }
    // Where the table has the identifier's object. Throws like CObjectTable::location.
    struct Place {
        int cia;
        int file;
        int entry;
    };
    Place PlaceOf(const VC::ByteVector& identifier);

    bool isContactless() const { return m_isContactless; }
    // The card's applications that hold card information; at least one.
    const std::vector<CApplicationTemplate>& applications() const { return m_applications; }
    const VC::ByteVector& serialNumber() const { return m_serialNumber; }
    const VC::ByteVector& iccSerialNumber(); // 8 bytes, asked of the card once
    std::pair<int, int> firmwareVersion();   // -1, -1 when the card doesn't tell

    // The beginning and the end of each outermost transaction. The first tells what others have
    // changed since the last one; its caller forgets what it knew of that. Throws "Card removed."
    // when there is another card in the reader.
    struct Changes {
        bool ofObjects = false;
        bool ofAuthentications = false;
    };
    Changes Begin();
    void End();
    // The same for a CTransaction::Look, which has no transaction yet: false when Begin might have
    // something to tell, and for a card whose commands go through a channel.
    bool BeginLook();
    void EndLook();
    // When a transaction has begun meanwhile: false when others have had the card since. It gets no
    // command before Begin then.
    bool Resume();

    // Tells the other processes of a change of this one's, which Begin doesn't report then.
    void Announce(MarkerCounter counter);
    // As those of the cache. Within a transaction nobody else counts changes of objects.
    unsigned marker(MarkerCounter counter) const;
    unsigned updateMarker(MarkerCounter counter);
    // The record of the last change, as objects one behind the other, and its file. After writing
    // the file the writer says what it has written.
    const VC::ByteVector& lastUpdate() const { return m_lastUpdate; }
    std::shared_ptr<CCiaFile> LastUpdateFile();
    VC::ByteVector readLastUpdate();
    void LastUpdateWritten(const VC::ByteVector& record);
    // Whether it is another one than this process knows, as only the card tells.
    bool IsLastUpdateNew();
    // For a change that the record can't tell of: other users on this computer learn of it, too.
    void LastUpdateNotWritten();

    // Protects the commands that follow by a channel, or no longer. Throws what keeps the channel
    // from being opened.
    void secureMessaging(bool on);
    // Ends all that was verified on the card. Its applet is selected again, which may open the
    // channel anew.
    void ResetCard();
    // By which reference the card's environments name this installation's key; null without one.
    const CBerTlv& deviceAuthKeyReference() const { return m_deviceAuth.keyReference; }

    // The card's condition for that access to a file over this interface; kNever when it has none.
    unsigned char ConditionOf(const CFileControlParameters& fcp, int access) const;
    // The file objects that all of this process share, by path. With useCardCache, at the first
    // request, other processes get the file's content, too: only for what everybody may read.
    std::shared_ptr<CCiaFile> getSharedFile(const CCiaPath& path, bool useCardCache);
    // After the file has been deleted or written by other means.
    void ForgetFile(const CCiaPath& path);
    // For changes by others that the record of the last change doesn't tell of: forgets the content
    // of all files, also for the other processes. All of them, this one too, learn of a change of
    // objects when their next transaction begins.
    void ForgetContents();
    // Forgets all files, and that the channel had to do without this installation's keys.
    void Reset();

private:
    static constexpr char kSerialNumber[] = "3F000001"; // its file

    // What tells whether others have had the card: who used it last, and which of all cards it is
    // that were put into the reader.
    struct Use {
        VC::ByteVector user;
        VC::ByteVector insertion;

        bool operator!=(const Use& other) const {
            return user != other.user || insertion != other.insertion;
        }
    };

    // What a card tells of itself, and changes no more than its files; by its key in the cache.
    enum Fact : unsigned char { ChipNumber, Firmware, NoTransportPin, DeviceAuthEntries };
    // Asks the card, unless it has told another process. `ask` gives nothing when the card may
    // answer otherwise the next time.
    using Question = std::function<std::optional<VC::ByteVector>()>;
    VC::ByteVector AskOnce(Fact fact, const Question& ask);
    std::pair<int, int> AskFirmwareVersion();

    void Open(const std::vector<VC::ByteVector>& aids);
    bool JoinOthers(const Use& use);
    bool JoinSelection(const std::vector<VC::ByteVector>& aids);
    std::optional<VC::ByteVector> ReadDeviceAuthEntries();
    std::unique_ptr<ResumedChannel> SelectApplet(const std::vector<VC::ByteVector>& aids);
    std::unique_ptr<ResumedChannel> ResumeChannel(const std::vector<VC::ByteVector>& aids);
    void PrepareChannel(bool isResumed);
    void EndForgottenChannel();
    bool LastUpdateNeedsChannel();
    bool SetUpLengths();
    void ReadApplications();

    void CheckCard();
    bool IsAsLeft(const CCardCache::Traces& traces) const;
    bool HasNoChannel(const CCardCache::Traces& traces) const;
    Use CurrentUse();
    Use RememberedUse() const;
    Use UseFrom(const CBerTlv& use) const;
    void Remember(const Use& use);
    bool JoinLastUpdate();
    void RefreshLastUpdate();
    bool IsLastChangeKnown() const;
    void RememberLastChange();
    void ForgetUntold();
    void ClearCache();

    void Authenticate();
    void AdoptChannel();
    VC::ByteVector SharedChannel() const;
    void TakeOverChannel(const VC::ByteVector& state);
    void PublishChannel();

    std::shared_ptr<VlmTerminal> m_terminal;
    VlmCiaCard m_card;
    const bool m_isContactless;
    std::shared_ptr<CCardCache> m_cache;
    OpeningLock m_openingLock;
    PasswordsWhileOpening m_passwords;
    std::shared_ptr<VlmAppletSelector> m_selector;
    std::vector<CApplicationTemplate> m_applications;
    VC::ByteVector m_serialNumber;
    VC::ByteVector m_iccSerialNumber;
    std::pair<int, int> m_firmwareVersion{-1, -1};
    VC::ByteVector m_lastUpdate;
    DeviceAuth m_deviceAuth;
    bool m_isDeviceRefused = false;
    bool m_needsChannel = false; // for all commands

    SCU::CardUse m_use;
    VC::ByteVector m_insertion;
    unsigned m_resetCount = 0; // of the terminal, when the card was known to be this one
    unsigned m_objectsMarker = 0;
    unsigned m_authenticationsMarker = 0;
    bool m_isOutdated = false;             // until the end of the transaction
    bool m_isObjectsMarkerCurrent = false; // while a transaction or a look lasts
    bool m_isChannelShared = true;         // false when the others know that there is none

    // Files use the cache, and so go before it.
    std::unique_ptr<CCiaFileCache> m_fileCache;
    std::unique_ptr<CObjectTable> m_objectTable;
    std::map<VC::ByteVector, Place> m_places; // in the table, until somebody changes something
    std::map<VC::ByteVector, std::shared_ptr<CCiaFile>> m_files;
};

} // namespace IAS
