// What a card object implements to hear of the transactions on its card.
#pragma once

namespace IAS {

class CIasTerminal;

class CTransactedObject {
public:
    // Called within the outermost transaction, first and last: commands may be sent. A failed
    // beginning ends the transaction; what the end throws is ignored.
    virtual void onBeginTransaction() const = 0;
    virtual void onEndTransaction() const = 0;

    // For a CTransaction::Look. The first tells whether what is known of the card needs no
    // transaction to be true; the second, when one has begun after all, whether it still is. The
    // last one follows when none has begun. No commands may be sent.
    virtual bool onBeginLook() const { return false; }
    virtual bool onResume() const { return false; }
    virtual void onEndLook() const {}

    virtual CIasTerminal& terminal() const = 0;

    // Another number than before: there was a transaction in between. Never 0.
    unsigned transactionCount() const { return m_transactionCount; }
    void incrementTransactionCount() const {
        if (++m_transactionCount == 0)
            m_transactionCount = 1;
    }

protected:
    CTransactedObject() = default;
    CTransactedObject(const CTransactedObject&) = default;
    CTransactedObject& operator=(const CTransactedObject&) = default;
    ~CTransactedObject() = default;

private:
    mutable unsigned m_transactionCount = 1;
};

} // namespace IAS
