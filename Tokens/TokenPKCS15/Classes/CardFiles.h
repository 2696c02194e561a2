// The files of a token's card, read and written whatever PIN or channel that takes.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedCache.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <functional>

// An elementary file, and what is known of it.
class CEFInfo {
public:
    CEFInfo() = default;
    // Without 3F00 at the start it is put there.
    explicit CEFInfo(const VC::ByteVectorBase& path);

    const VC::ByteVector& getPath() const { return m_path; }
    VC::ByteVector getShortPath() const; // below the master file, as commands take it

    int getFileSize() const { return m_fileSize; } // -1 until it was read
    bool getIsPrivate() const { return m_isPrivate; }
    bool getIsWriteProtected() const { return m_isWriteProtected; }
    bool getHasBeenRead() const { return m_hasBeenRead; }
    void setHasBeenRead(bool hasBeenRead) { m_hasBeenRead = hasBeenRead; }

    // Takes over what the card tells when the file is selected. False when that isn't enough.
    bool TakeControlInformation(const VC::ByteVectorBase& information);

private:
    VC::ByteVector m_path{0};
    int m_fileSize = -1;
    bool m_isPrivate = false;        // reading takes a PIN
    bool m_isWriteProtected = false; // who may read it can't change it
    bool m_hasBeenRead = false;
};

// Used within a transaction of the token. May throw what the card unit throws.
class CardFiles {
public:
    static constexpr int kLongestWrite = SCU::s_BlockSize; // with one command

    // Both outlive it. `presentPin` lets the card have the user's PIN again, if that is remembered:
    // then the command is sent once more.
    CardFiles(CTokInterface& token, std::function<void()> presentPin)
        : m_token(token), m_presentPin(std::move(presentPin)) {}

    // All of it. CKR_DEVICE_ERROR when there is no such file, and CKR_FUNCTION_FAILED when it can't
    // be read.
    CK_RV ReadFullEF(CEFInfo& file, VC::ByteVector& content);
    // In commands of that length. CKR_DEVICE_ERROR when the card refuses one; those before are
    // done.
    CK_RV UpdateEFPart(const CEFInfo& file, int offset, const VC::ByteVectorBase& data);

private:
    CTokInterface& m_token;
    const std::function<void()> m_presentPin;
};
