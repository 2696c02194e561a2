// Lets a user's processes open a card one after the other.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Applet/IPasswordVerifier.h"
#include "Platform/semaphore.h"

#include <functional>
#include <string>
#include <utility>

namespace IAS {

// Is taken within the card's transaction, and never waited for without it. Who can't have it goes
// on all the same: the transaction keeps most others away.
class OpeningLock {
public:
    explicit OpeningLock(const std::string& name) : m_semaphore(SYS_SemaphoreInit(name.c_str())) {}
    ~OpeningLock() { Release(); }
    OpeningLock(const OpeningLock&) = delete;
    OpeningLock& operator=(const OpeningLock&) = delete;

    void Take() { m_isHeld = SYS_SemaphoreLock(m_semaphore) == 0; }
    void Release() {
        if (m_isHeld)
            SYS_SemaphoreUnLock(m_semaphore);
        m_isHeld = false;
    }
    bool isHeld() const { return m_isHeld; }

    // For the lifetime of the object.
    class Hold {
    public:
        explicit Hold(OpeningLock& lock) : m_lock(lock) { m_lock.Take(); }
        ~Hold() { m_lock.Release(); }
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        OpeningLock& m_lock;
    };

private:
    const int m_semaphore;
    bool m_isHeld = false;
};

// Asks for passwords without keeping others from the card: while a dialog gives up the transaction,
// it gives up the lock, too.
class PasswordsWhileOpening : public IPasswordEntry {
public:
    // `hasChannel` tells whether processes share one to the card.
    PasswordsWhileOpening(IPasswordEntry& passwords, OpeningLock& lock,
                          std::function<bool()> hasChannel)
        : m_passwords(passwords), m_lock(lock), m_hasChannel(std::move(hasChannel)) {}

    // Throws "The data format is not supported." when another process has opened a channel
    // meanwhile: who begins anew goes on in that, and needs no password.
    void takeTurn(IPasswordVerifier& verifier, const Use& use) override {
        if (!m_lock.isHeld())
            return m_passwords.takeTurn(verifier, use);
        Verifier unlocking(verifier, m_lock);
        const bool hadChannel = m_hasChannel();
        m_passwords.takeTurn(unlocking, [&](const Ask& ask) {
            VC::Require(hadChannel || !m_hasChannel(), VC::ExcFormatNotSupported);
            use(ask);
        });
    }

private:
    class Verifier : public IPasswordVerifier {
    public:
        Verifier(IPasswordVerifier& verifier, OpeningLock& lock)
            : m_verifier(verifier), m_lock(lock) {}

        bool verifyPassword(Type type, const VC::ByteVector& password) override {
            return m_verifier.verifyPassword(type, password);
        }
        std::string reader() const override { return m_verifier.reader(); }
        void startTransaction() override {
            m_verifier.startTransaction();
            m_lock.Take();
        }
        void stopTransaction() override {
            m_lock.Release();
            m_verifier.stopTransaction();
        }
        bool connectionExists() override { return m_verifier.connectionExists(); }
        bool checkTransportPinStatus() override { return m_verifier.checkTransportPinStatus(); }

    private:
        IPasswordVerifier& m_verifier;
        OpeningLock& m_lock;
    };

    IPasswordEntry& m_passwords;
    OpeningLock& m_lock;
    const std::function<bool()> m_hasChannel;
};

} // namespace IAS
