/*
 * Routes the PKCS#11 calls of a session to the one operation it may run, held in m_operation.
 * Begin creates a signature, cipher or digest operation and stores it only if its Init succeeds.
 * Continue serves the later calls: it checks the kind, resumes the operation and calls the method
 * that the caller names. It takes the operation out of m_operation meanwhile and puts it back only
 * if it goes on, so one that has finished or failed is destroyed on return.
 */
#include "p11mux/crypto/cryptomanager.h"

#include "p11mux/base/step_log.h"
#include "p11mux/crypto/crypto_operation.h"

#include <utility>

namespace {

using Running = std::unique_ptr<SessionOperation>;

template <typename Operation>
CK_RV Begin(Running& running, SlotState& slot, OperationKind kind, const CK_MECHANISM* mechanism,
            CK_OBJECT_HANDLE key) {
    // This also guards the dereference of mechanism below. A refused start leaves the running
    // operation as it was.
    CK_RV rv = CheckStart(running.get(), mechanism);
    if (rv != CKR_OK)
        return rv;
    // What is left here is at most an exhausted operation. If the new Init fails, the session has
    // none at all.
    running.reset();
    auto operation = std::make_unique<Operation>(slot, kind);
    rv = operation->Init(*mechanism, key);
    // After a failure the new operation is destroyed on return, and its destructor gives up the
    // module if it held it.
    if (rv == CKR_OK)
        running = std::move(operation);
    return LOGGED(rv);
}

// Makes the next call of the running operation, which is of a class that goes with its kind.
template <typename Operation, typename... Arguments>
CK_RV Continue(Running& running, OperationKind kind, CK_RV (Operation::*call)(Arguments...),
               Arguments... arguments) {
    if (running == nullptr)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    // A call of the wrong kind costs nothing: SignUpdate during a digest is refused, and the
    // digest can go on.
    if (running->Kind() != kind)
        return LOGGED(CKR_OPERATION_ACTIVE);
    Running operation = std::move(running); // an exception ends it too
    CK_RV rv = operation->Resume();
    // The cast isn't checked at run time. It holds because Begin and Continue are given the same
    // class for the same kind, so a new pair of methods must keep to that. Arguments is deduced
    // from the method and from the values, and both must agree exactly: a bool parameter takes
    // true, not 1.
    if (rv == CKR_OK)
        rv = (static_cast<Operation&>(*operation).*call)(arguments...);
    // The first test keeps an operation whose method didn't set m_goesOn, as when the module
    // itself found the buffer too small.
    if (rv == CKR_BUFFER_TOO_SMALL || operation->GoesOn())
        running = std::move(operation);
    return rv;
}

} // namespace

CCryptoManager::CCryptoManager(SlotState& slot) : m_slot(slot) {}

// Defined here because the header only declares SessionOperation, and unique_ptr needs the
// complete class to delete it.
CCryptoManager::~CCryptoManager() = default;

CK_RV CCryptoManager::ReclaimModule() {
    // Continue has the same test, but Kind() is called on the operation before Continue begins.
    if (m_operation == nullptr)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    return Continue(m_operation, m_operation->Kind(), &SessionOperation::ReclaimModule);
}

// ---- Signatures ----

CK_RV CCryptoManager::SignInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    // Signing, verifying and their recovering forms share one class; the kind passed here selects
    // the usage attribute, the key class and the module's function.
    return Begin<SignatureOperation>(m_operation, m_slot, kSign, mechanism, key);
}

CK_RV CCryptoManager::Sign(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                           CK_ULONG* signatureLength) {
    return Continue(m_operation, kSign, &SignatureOperation::Sign, data, length, signature,
                    signatureLength);
}

CK_RV CCryptoManager::SignUpdate(CK_BYTE* part, CK_ULONG length) {
    // Collect serves VerifyUpdate as well, and the kind given here keeps the two apart.
    return Continue(m_operation, kSign, &SignatureOperation::Collect, part, length);
}

CK_RV CCryptoManager::SignFinal(CK_BYTE* signature, CK_ULONG* signatureLength) {
    return Continue(m_operation, kSign, &SignatureOperation::SignFinal, signature, signatureLength);
}

CK_RV CCryptoManager::SignRecoverInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Begin<SignatureOperation>(m_operation, m_slot, kSignRecover, mechanism, key);
}

CK_RV CCryptoManager::SignRecover(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                                  CK_ULONG* signatureLength) {
    // The same method as for Sign. After SignInit this call gets CKR_OPERATION_ACTIVE, because the
    // kinds differ although the class is the same.
    return Continue(m_operation, kSignRecover, &SignatureOperation::Sign, data, length, signature,
                    signatureLength);
}

CK_RV CCryptoManager::VerifyInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Begin<SignatureOperation>(m_operation, m_slot, kVerify, mechanism, key);
}

CK_RV CCryptoManager::Verify(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                             CK_ULONG signatureLength) {
    return Continue(m_operation, kVerify, &SignatureOperation::Verify, data, length, signature,
                    signatureLength);
}

CK_RV CCryptoManager::VerifyUpdate(CK_BYTE* part, CK_ULONG length) {
    return Continue(m_operation, kVerify, &SignatureOperation::Collect, part, length);
}

CK_RV CCryptoManager::VerifyFinal(CK_BYTE* signature, CK_ULONG signatureLength) {
    return Continue(m_operation, kVerify, &SignatureOperation::VerifyFinal, signature,
                    signatureLength);
}

CK_RV CCryptoManager::VerifyRecoverInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Begin<SignatureOperation>(m_operation, m_slot, kVerifyRecover, mechanism, key);
}

CK_RV CCryptoManager::VerifyRecover(CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                                    CK_ULONG* dataLength) {
    // The signature is the input here and the data the output, so the order is the reverse of
    // Verify.
    return Continue(m_operation, kVerifyRecover, &SignatureOperation::VerifyRecover, signature,
                    length, data, dataLength);
}

// ---- Ciphers ----

CK_RV CCryptoManager::EncryptInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Begin<CipherOperation>(m_operation, m_slot, kEncrypt, mechanism, key);
}

CK_RV CCryptoManager::Encrypt(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                              CK_ULONG* outputLength) {
    // The last argument tells Update that this is the whole message, so no Final follows.
    return Continue(m_operation, kEncrypt, &CipherOperation::Update, data, length, output,
                    outputLength, true);
}

CK_RV CCryptoManager::EncryptUpdate(CK_BYTE* part, CK_ULONG length, CK_BYTE* output,
                                    CK_ULONG* outputLength) {
    // With false more input may come, and EncryptFinal has to finish the operation.
    return Continue(m_operation, kEncrypt, &CipherOperation::Update, part, length, output,
                    outputLength, false);
}

CK_RV CCryptoManager::EncryptFinal(CK_BYTE* output, CK_ULONG* outputLength) {
    return Continue(m_operation, kEncrypt, &CipherOperation::Final, output, outputLength);
}

CK_RV CCryptoManager::DecryptInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Begin<CipherOperation>(m_operation, m_slot, kDecrypt, mechanism, key);
}

CK_RV CCryptoManager::Decrypt(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                              CK_ULONG* outputLength) {
    // Deciphering uses the same methods as enciphering; the operation knows its direction from the
    // kind it was created with.
    return Continue(m_operation, kDecrypt, &CipherOperation::Update, data, length, output,
                    outputLength, true);
}

CK_RV CCryptoManager::DecryptUpdate(CK_BYTE* part, CK_ULONG length, CK_BYTE* output,
                                    CK_ULONG* outputLength) {
    return Continue(m_operation, kDecrypt, &CipherOperation::Update, part, length, output,
                    outputLength, false);
}

CK_RV CCryptoManager::DecryptFinal(CK_BYTE* output, CK_ULONG* outputLength) {
    return Continue(m_operation, kDecrypt, &CipherOperation::Final, output, outputLength);
}

// ---- Digests ----

CK_RV CCryptoManager::DigestInit(CK_MECHANISM* mechanism) {
    // The key handle 0 is never looked up: the digest's Init ignores it, and Resume skips the key
    // for this kind.
    return Begin<DigestOperation>(m_operation, m_slot, kDigest, mechanism, 0);
}

CK_RV CCryptoManager::Digest(CK_BYTE* data, CK_ULONG length, CK_BYTE* digest,
                             CK_ULONG* digestLength) {
    // After a DigestUpdate this fails and also ends the operation, since nothing sets m_goesOn on
    // that path.
    return Continue(m_operation, kDigest, &DigestOperation::Digest, data, length, digest,
                    digestLength);
}

CK_RV CCryptoManager::DigestUpdate(CK_BYTE* part, CK_ULONG length) {
    return Continue(m_operation, kDigest, &DigestOperation::Update, part, length);
}

CK_RV CCryptoManager::DigestFinal(CK_BYTE* digest, CK_ULONG* digestLength) {
    return Continue(m_operation, kDigest, &DigestOperation::Final, digest, digestLength);
}
