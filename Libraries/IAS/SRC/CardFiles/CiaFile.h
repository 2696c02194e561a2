// A transparent file of an IAS card, read and written with as few commands as its cache allows.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"
#include "IAS/SRC/Commands/FileControlParameters.h"

#include <memory>

namespace IAS {

class CCiaCard;

// So many bytes any card takes in one command, also through a channel: it writes all or none.
constexpr int kOneCommand = 200;

// Reading and writing act on a window in the file: the one that the path gave, or the whole file.
//
// Used by one thread at a time, within a card transaction of its caller. The card must outlive the
// object, and so must a cache that was given to it. Failures are those of the card's commands, or
// VC::CardFrameworkExceptions: "An unknown error occurred." for a file that isn't open, and "Card
// file is full." before anything is sent.
class CCiaFile {
public:
    // Keeps what is known of files, each under a key of its own. Its content may be only the start
    // of a file. The operations that give a bool answer false for a key without an entry.
    class ICache {
    public:
        virtual ~ICache() = default;
        // Starts an entry anew, without content.
        virtual void create(const VC::ByteVector& key, const CFileControlParameters& fcp) = 0;
        virtual bool putData(const VC::ByteVector& key, const VC::ByteVector& data) = 0;
        virtual bool getFcp(const VC::ByteVector& key, CFileControlParameters& fcp) const = 0;
        virtual bool getData(const VC::ByteVector& key, VC::ByteVector& data) const = 0;
        virtual void purge(const VC::ByteVector& key) = 0;
    };

    CCiaFile() = default; // not open
    CCiaFile(CCiaCard& card, const CCiaPath& path) { open(card, path); }
    // With caching. Without a cache of the caller's the object has its own for one file.
    CCiaFile(CCiaCard& card, const CCiaPath& path, ICache* cache);
    // A copy is open on the same file; the object's own cache isn't copied.
    CCiaFile(const CCiaFile& other) : m_file(other.m_file) {}
    CCiaFile& operator=(const CCiaFile& other);
    virtual ~CCiaFile() = default;

    // Throws "File type not consistent with usage." for another kind of file. What was open stays
    // so when it fails. Sends nothing for a file that the cache knows.
    void open(CCiaCard& card, const CCiaPath& path);

    int size() const { return m_file.fcp.size(); } // of the whole file
    CCiaPath path() const { return m_file.path; }  // with the window as it is now
    CFileControlParameters fileControlParameters() const { return m_file.fcp; }
    // Throws "Illegal parameter in function call." for a window that isn't in the file.
    void setCursor(int index, int length);

    void enableCaching(bool on);
    void setCacheProvider(ICache* cache);
    void clearCache(); // forgets this file

    VC::ByteVector read();
    // The BER-TLV objects at the start of the window in which the file was opened, up to the first
    // byte 00 in the place of one, and bytes 00 up to its end. That becomes the window again.
    VC::ByteVector readTLV();
    // About how many bytes these objects mostly have, if somebody knows: it spares commands.
    void setUsualLength(int length) { m_file.usualLength = length; }
    // The same window of a file in which bytes 00 and FF may stand between the objects, as it is on
    // the card. What follows the last one may be left out.
    VC::ByteVector readDirectory();

    // Writes at the start of the window, whose length becomes that of the data. Of a file whose
    // content is known only the bytes that differ are sent.
    void write(const VC::ByteVector& data);
    // Fills the rest of the window, too, which the data must fit into.
    void write(const VC::ByteVector& data, unsigned char pad);

private:
    class InternalCache;
    class SelectedCard;
    struct Window {
        int index = 0;
        int length = 0;
    };
    struct File {
        CCiaCard* card = nullptr;
        CCiaPath path;
        Window opened;
        CFileControlParameters fcp;
        VC::ByteVector key;
        bool isCaching = false;
        ICache* provider = nullptr;
        int usualLength = 0; // unknown
    };

    void SetWindow(Window window);
    Window CurrentWindow() const { return {m_file.path.index(), m_file.path.length()}; }
    ICache& Cache();
    VC::ByteVector CachedImage();
    VC::ByteVector ReadObjects(int length);
    VC::ByteVector FetchObjects(int length) const;
    void Complete(VC::ByteVector& image, int end);
    void WriteDifferences(const VC::ByteVector& data, const VC::ByteVector& old);

    File m_file;
    std::shared_ptr<InternalCache> m_ownCache;
};

} // namespace IAS
