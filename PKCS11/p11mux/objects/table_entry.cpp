#include "p11mux/objects/table_entry.h"

namespace {

std::unique_ptr<CP11Object> MakeObject(CK_OBJECT_CLASS objectClass,
                                       std::optional<CK_KEY_TYPE> keyType) {
    switch (objectClass) {
    case CKO_DATA:
        return std::make_unique<CP11Data>();
    case CKO_CERTIFICATE:
        return std::make_unique<CP11X509Certificate>();
    case CKO_PUBLIC_KEY:
        if (keyType == CKK_EC)
            return std::make_unique<CP11EcPublicKey>();
        return std::make_unique<CP11RsaPublicKey>();
    case CKO_PRIVATE_KEY:
        if (keyType == CKK_EC)
            return std::make_unique<CP11EcPrivateKey>();
        return std::make_unique<CP11RsaPrivateKey>();
    case CKO_SECRET_KEY:
        return std::make_unique<CP11SecretKey>();
    default:
        return std::make_unique<CP11Vendor>();
    }
}

} // namespace

CTableEntry::CTableEntry(CK_OBJECT_CLASS itsClass, std::optional<CK_KEY_TYPE> keyType)
    : objectClass(itsClass), object(MakeObject(itsClass, keyType)) {}
