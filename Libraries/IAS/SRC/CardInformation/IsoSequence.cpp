#include "IAS/SRC/CardInformation/IsoSequence.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

namespace IASSCU {

namespace {

using namespace VC::Asn1;
using VC::ByteVector;

enum DefaultValue { None, Zero, True, False };

struct Member {
    const char* name;
    MemberTag tag;
    unsigned long flags = 0;
    DefaultValue defaultValue = None;
};

struct Layout {
    ISOSequences type;
    std::initializer_list<Member> members;
};

constexpr Layout kLayouts[] = {
    {IsoKeyUsageConstraints,
     {
         {"keyUsageConstraintsFlag", BitString},
         {"refOID", ObjectIdentifier, Optional},
     }},
    {IsoDirRecord,
     {
         {"aid", Application(15), Implicit},
         {"label", Application(16), Implicit | Optional},
         {"path", Application(17)},
         {"ddo", Application(19), Implicit | Optional},
     }},
    {IsoCioDdo,
     {
         {"providerId", ObjectIdentifier, Optional},
         {"odfPath", Sequence, Optional},
         {"ciaInfoPath", Context(0), Implicit | Optional},
         {"aid", Application(15), Implicit | Optional},
         {"securityFileOrObject", Sequence, Optional},
     }},
    {IsoCommonAuthenticationObjectAttributes,
     {
         {"authId", OctetString, Optional},
         {"authReference", Integer, Optional},
         {"seIdentifier", Context(0), Implicit | Optional},
     }},
    {IsoPasswordAttributes,
     {
         {"pwdFlags", BitString},
         {"pwdType", Enumerated},
         {"minLength", Integer},
         {"storedLength", Integer},
         {"maxLength", Integer, Optional},
         {"pwdReference", Context(0), Implicit, Zero},
         {"padChar", OctetString, Optional},
         {"lastPasswordChange", GeneralizedTime, Optional},
         {"path", Sequence, Optional},
         {"verifDataHistoryLength", Context(1), Implicit | Optional},
         {"cioSecurityId", Context(2), Implicit | Optional},
     }},
    {IsoBiometricAttributes,
     {
         {"bioFlags", BitString},
         {"templateId", Any},
         {"bioType", Any, Optional},
         {"bioReference", Integer, 0, Zero},
         {"lastChange", GeneralizedTime, Optional},
         {"path", Sequence, Optional},
     }},
    {IsoFingerPrint,
     {
         {"hand", Enumerated},
         {"finger", Enumerated},
     }},
    {IsoIrisScan,
     {
         {"eye", Enumerated},
     }},
    {IsoAuthKeyAttributes,
     {
         {"derivedKey", Boolean, 0, True},
         {"authKeyId", OctetString},
     }},
    {IsoCertBasedAuthenticationAttributes,
     {
         {"cha", OctetString},
         {"cioSecurityId", Integer, Optional},
     }},
    {IsoCiaInfo,
     {
         {"version", Integer},
         {"serialNumber", OctetString, Optional},
         {"manufacturerID", Utf8String, Optional},
         {"label", Context(0), Implicit | Optional},
         {"cardflags", BitString},
         {"seInfo", Sequence, Optional},
         {"recordInfo", Context(1), Implicit | Optional},
         {"supportedAlgorithms", Context(2), Implicit | Optional},
         {"issuerId", Context(3), Implicit | Optional},
         {"holderId", Context(4), Implicit | Optional},
         {"lastUpdate", Context(5), Explicit | Optional},
         {"preferredLanguage", PrintableString, Optional},
         {"profileIndication", Context(6), Implicit | Optional},
     }},
    {IsoAlgorithmInfo,
     {
         {"reference", Integer},
         {"algorithm", Integer},
         {"parameters", Any},
         {"supportedOperations", BitString},
         {"objId", ObjectIdentifier},
         {"algRef", Integer, Optional},
     }},
    {IsoSecurityEnvironmentInfo,
     {
         {"se", Integer},
         {"owner", ObjectIdentifier, Optional},
         {"aid", OctetString, Optional},
     }},
    {IsoCredentialIdentifier,
     {
         {"idType", Integer},
         {"idValue", Any},
     }},
    {IsoCommonDataContainerObjectAttributes,
     {
         {"applicationName", Utf8String, Optional},
         {"applicationOID", ObjectIdentifier, Optional},
         {"iD", OctetString, Optional},
     }},
    {IsoIssuerAndSerialNumber,
     {
         {"issuer", Sequence},
         {"serialNumber", Integer},
     }},
    {IsoX509CertificateAttributes,
     {
         {"value", Any},
         {"subject", Sequence, Optional},
         {"issuer", Context(0), Implicit | Optional},
         {"serialNumber", Integer, Optional},
     }},
    {IsoX509AttributeCertificateAttributes,
     {
         {"value", Any},
         {"issuer", Sequence, Optional},
         {"serialNumber", Integer, Optional},
         {"attrTypes", Context(0), Implicit | Optional},
     }},
    {IsoDomainParameters,
     {
         {"p", Integer},
         {"g", Integer},
         {"q", Integer},
         {"j", Integer, Optional},
         {"validationParms", Sequence, Optional},
     }},
    {IsoValidationParms,
     {
         {"seed", BitString},
         {"pgenCounter", Integer},
     }},
    {IsoRsaPublicKey,
     {
         {"modulus", Integer},
         {"publicExponent", Integer},
     }},
    {IsoUsage,
     {
         {"keyUsage", BitString, Optional},
         {"extKeyUsage", Sequence, Optional},
     }},
    {IsoPath,
     {
         {"objectRef", Any},
         {"index", Integer, Optional},
         {"length", Context(0), Implicit | Optional},
     }},
    {IsoPathTagRef,
     {
         {"tag", OctetString},
         {"efidOrPath", OctetString, Optional},
     }},
    {IsoPathAppFileRef,
     {
         {"aid", Application(15), Implicit},
         {"efidOrPath", OctetString},
     }},
    {IsoPathAppTagRef,
     {
         {"aid", Application(15), Implicit},
         {"tag", OctetString},
         {"efidOrPath", OctetString, Optional},
     }},
    {IsoCio,
     {
         {"commonObjectAttributes", Sequence},
         {"classAttributes", Sequence, Optional},
         {"subClassAttributes", Context(0), Explicit | Optional},
         {"typeAttributes", Context(1), Explicit},
     }},
    {IsoCommonObjectAttributes,
     {
         {"label", Utf8String, Optional},
         {"flags", BitString, Optional},
         {"authId", OctetString, Optional},
         {"userConsent", Integer, Optional},
         {"accessControlRules", Sequence, Optional},
     }},
    {IsoCommonCertificateAttributes,
     {
         {"iD", OctetString},
         {"authority", Boolean, 0, False},
         {"identifier", Sequence, Optional},
         {"certHash", Context(0), Implicit | Optional},
         {"trustedUsage", Context(1), Implicit | Optional},
         {"identifiers", Context(2), Implicit | Optional},
         {"validity", Context(4), Implicit | Optional},
     }},
    {IsoValueAttributes,
     {
         {"value", Any},
     }},
    {IsoCommonKeyAttributes,
     {
         {"iD", OctetString},
         {"usage", BitString},
         {"native", Boolean, 0, True},
         {"accessFlags", BitString, Optional},
         {"keyReference", Integer, Optional},
         {"startDate", GeneralizedTime, Optional},
         {"endDate", Context(0), Implicit | Optional},
         {"algReference", Context(1), Implicit | Optional},
     }},
    {IsoCommonPrivateKeyAttributes,
     {
         {"name", Sequence, Optional},
         {"keyIdentifiers", Context(0), Implicit | Optional},
         {"generalName", Context(1), Implicit | Optional},
         {"keyUsageConstraints", Context(2), Implicit | Optional},
     }},
    {IsoCommonPublicKeyAttributes,
     {
         {"name", Sequence, Optional},
         {"trustedUsage", Context(0), Implicit | Optional},
         {"generalName", Context(1), Implicit | Optional},
         {"keyIdentifiers", Context(2), Implicit | Optional},
     }},
    {IsoCommonSecretKeyAttributes,
     {
         {"keyLen", Integer, Optional},
     }},
    {IsoPrivateEcKeyAttributes,
     {
         {"value", Sequence},
         {"keyInfo", Any, Optional},
     }},
    {IsoPublicEcKeyAttributes,
     {
         {"value", Any},
         {"keyInfo", Any, Optional},
     }},
    {IsoPathKeyAttributes,
     {
         {"value", Sequence},
         {"keyInfo", Any, Optional},
     }},
    {IsoObjectKeyAttributes,
     {
         {"value", Any},
         {"keyInfo", Any, Optional},
     }},
    {IsoPrivateRsaKeyAttributes,
     {
         {"value", Sequence},
         {"modulusLength", Integer},
         {"keyInfo", Any, Optional},
     }},
    {IsoPublicRsaKeyAttributes,
     {
         {"value", Any},
         {"modulusLength", Integer},
         {"keyInfo", Any, Optional},
     }},
    {IsoGenericSecretKeyAttributes,
     {
         {"value", Any},
     }},
    {IsoAccessControlRule,
     {
         {"accessMode", BitString},
         {"securityCondition", Any},
         {"communicationMode", BitString, Optional},
         {"lifeCycleStatus", Enumerated, Optional},
         {"verifLimitDates", Sequence, Optional},
     }},
    {IsoAuthReference,
     {
         {"authMethod", BitString},
         {"seIdentifier", Integer, Optional},
     }},
    {IsoValidity,
     {
         {"notBefore", Any},
         {"notAfter", Any},
     }},
    {IsoRecordInfo,
     {
         {"oDRecordLength", Context(0), Implicit | Optional},
         {"prKDRecordLength", Context(1), Implicit | Optional},
         {"puKDRecordLength", Context(2), Implicit | Optional},
         {"sKDRecordLength", Context(3), Implicit | Optional},
         {"cDRecordLength", Context(4), Implicit | Optional},
         {"dCODRecordLength", Context(5), Implicit | Optional},
         {"aODRecordLength", Context(6), Implicit | Optional},
     }},
    {IsoKeyInfo,
     {
         {"parameters", Any},
         {"operations", BitString, Optional},
     }},
    {IsoAlgorithmIdentifier,
     {
         {"algorithm", ObjectIdentifier},
         {"parameters", Any, Optional},
     }},
    {IsoDigestInfo,
     {
         {"digestAlgorithm", Sequence},
         {"digest", OctetString},
     }},
    {IsoEcParameters,
     {
         {"version", Integer},
         {"fieldID", Sequence},
         {"curve", Sequence},
         {"base", OctetString},
         {"order", Integer},
         {"cofactor", Integer, Optional},
     }},
    {IsoCurve,
     {
         {"a", OctetString},
         {"b", OctetString},
         {"seed", BitString, Optional},
     }},
    {IsoFieldId,
     {
         {"fieldType", ObjectIdentifier},
         {"parameters", Any},
     }},
    {IsoBiometricTemplateEntry,
     {
         {"maxBITLength", Integer, Optional},
         {"biometricInformationTemplate", OctetString},
     }},
    {IsoVerifLimitDates,
     {
         {"startDate", GeneralizedTime, Optional},
         {"endDate", Context(0), Implicit | Optional},
     }},
    {IsoSecurityFileOrObject,
     {
         {"label", Utf8String, Optional},
         {"communicationMode", BitString, Optional},
         {"fileOrObjectPath", Sequence},
         {"cioSecurityId", Integer, Optional},
         {"protocol", ObjectIdentifier, Optional},
         {"index", Context(0), Implicit | Optional},
         {"precondition", Context(1), Implicit | Optional},
     }},
    {IsoInternalAuthenticationAttributes,
     {
         {"cioSecurityId", Integer, Optional},
         {"authKeyAttributes", Sequence},
     }},
};

const VC::CDerOctet* Element(DefaultValue value) {
    switch (value) {
    case Zero:
        return &VC::CInteger::IsZero;
    case True:
        return &VC::CBoolean::IsTrue;
    case False:
        return &VC::CBoolean::IsFalse;
    default:
        return nullptr;
    }
}

constexpr int kFlags = 32;

} // namespace

void DefineMembers(VC::CSequence& sequence, int type) {
    const Layout* layout = std::find_if(std::begin(kLayouts), std::end(kLayouts),
                                        [&](const Layout& l) { return l.type == type; });
    VC::Require(layout != std::end(kLayouts), VC::ExcIllegalParameter);
    for (const Member& member : layout->members)
        sequence.Define(member.name, member.tag, member.flags, Element(member.defaultValue));
}

int bitstringToFlags(const VC::CBitString& bits) {
    unsigned flags = 0;
    for (int i = 0; i < kFlags; ++i)
        flags |= static_cast<unsigned>(bits.IsSet(i)) << i;
    return static_cast<int>(flags);
}

VC::CBitString flagsToBitstring(int flags) {
    VC::CBitString bits;
    for (int i = 0; i < kFlags; ++i) {
        if ((static_cast<unsigned>(flags) >> i & 1) != 0)
            bits.Set(i, true);
    }
    return bits;
}

std::vector<ByteVector> getConcatinatedOctets(const ByteVector& file) {
    std::vector<ByteVector> elements;
    int end = 0;
    while (true) {
        const int start = IAS::CBerTlv::nextObject(file, end, IAS::CBerTlv::Zeros::AreSkipped);
        if (start == file.size())
            return elements;
        elements.push_back(VC::CDerOctet(VC::ByteVectorBase(start, file)).Octet());
        end = start + elements.back().size();
    }
}

} // namespace IASSCU
