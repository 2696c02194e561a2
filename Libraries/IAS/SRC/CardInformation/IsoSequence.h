// The layouts of the ASN.1 structures in the files of an IAS card (ISO/IEC 7816-15), and in the
// domain parameters of keys.
#pragma once

#include "CoreLib/DerUniversal.h"

#include <vector>

namespace IASSCU {

// The types by their numbers, which don't change.
enum ISOSequences : int {
    IsoKeyUsageConstraints = 0,
    IsoDirRecord,
    IsoCioDdo,
    IsoCommonAuthenticationObjectAttributes,
    IsoPasswordAttributes,
    IsoBiometricAttributes,
    IsoFingerPrint,
    IsoIrisScan,
    IsoAuthKeyAttributes,
    IsoCertBasedAuthenticationAttributes,
    IsoCiaInfo,
    IsoAlgorithmInfo,
    IsoSecurityEnvironmentInfo,
    IsoCredentialIdentifier,
    IsoCommonDataContainerObjectAttributes,
    IsoIssuerAndSerialNumber,
    IsoX509CertificateAttributes,
    IsoX509AttributeCertificateAttributes,
    IsoDomainParameters,
    IsoValidationParms,
    IsoRsaPublicKey,
    IsoUsage,
    IsoPath,
    IsoPathTagRef,
    IsoPathAppFileRef,
    IsoPathAppTagRef,
    IsoCio,
    IsoCommonObjectAttributes,
    IsoCommonCertificateAttributes,
    IsoValueAttributes,
    IsoCommonKeyAttributes,
    IsoCommonPrivateKeyAttributes,
    IsoCommonPublicKeyAttributes,
    IsoCommonSecretKeyAttributes,
    IsoPrivateEcKeyAttributes,
    IsoPublicEcKeyAttributes,
    IsoPathKeyAttributes,
    IsoObjectKeyAttributes,
    IsoPrivateRsaKeyAttributes,
    IsoPublicRsaKeyAttributes,
    IsoGenericSecretKeyAttributes,
    IsoAccessControlRule,
    IsoAuthReference,
    IsoValidity,
    IsoRecordInfo,
    IsoKeyInfo,
    IsoAlgorithmIdentifier,
    IsoDigestInfo = 49,
    IsoEcParameters,
    IsoCurve,
    IsoFieldId,
    IsoBiometricTemplateEntry,
    IsoVerifLimitDates,
    IsoSecurityFileOrObject,
    IsoInternalAuthenticationAttributes,
};

// Gives the sequence the members of that type; their names are those of the standard.
void DefineMembers(VC::CSequence& sequence, int type);

// One structure of a type, to be read or written as VC::CStructure tells. Call Setup once, before
// anything else. Lists, and the tags that a structure has within another one, are its user's
// matter.
template <int Type, VC::TagClass OuterClass = VC::TagClass::Universal, unsigned long OuterTag = 16>
class CISOSequence : public VC::CSequence {
public:
    CISOSequence() { Tag(OuterClass, OuterTag); }
    // Also takes an element under another class, as IMPLICIT tagging leaves it.
    explicit CISOSequence(const VC::CDerOctet& element) : CSequence(element) {}

    void Setup() { DefineMembers(*this, Type); }
};

// Named bits as the bits of a number: bit 0 is its lowest one. Bits above 31 are left out.
int bitstringToFlags(const VC::CBitString& bits);
VC::CBitString flagsToBitstring(int flags);

// The elements in a file, each with its tag and length. Bytes 00 and FF around them are skipped.
// Throws what VC::CDerOctet does for what isn't one.
std::vector<VC::ByteVector> getConcatinatedOctets(const VC::ByteVector& file);

} // namespace IASSCU
