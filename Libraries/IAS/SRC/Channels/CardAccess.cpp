#include "IAS/SRC/Channels/CardAccess.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/numeric_cast.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Scu/Pace.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>
#include <vector>

namespace IAS {

namespace {

using namespace VC::Asn1;
using IASSCU::CISOSequence;
using SCU::CPace;
using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;

constexpr int kNoParameterId = -1;

template <int Type>
CISOSequence<Type> Read(const CDerOctet& element) {
    CISOSequence<Type> sequence(element);
    sequence.Setup();
    sequence.Decode();
    return sequence;
}

ByteVector OctetStringIn(const CDerOctet& element) {
    return VC::CUniversalOctet<false, OctetString.number>(element).Data();
}

ByteVector NumberIn(const CDerOctet& element) {
    return VC::CInteger(element).UnsignedValue();
}

// What an entry is about, if it is about PACE on elliptic curves.
enum Subject { Other, Curve, Protocol };

Subject SubjectOf(const std::string& oid) {
    CPace::Mapping mapping{};
    CPace::AsymCipher asymCipher{};
    CPace::SymCipher symCipher{};
    if (!CPace::getPaceParam(oid, mapping, asymCipher, symCipher) || asymCipher != CPace::Ecdh)
        return Other;
    return symCipher == CPace::NoCipher ? Curve : Protocol;
}

std::string ProtocolOf(const SecurityInfo& info) {
    return VC::CObjectIdentifier(info.Member("protocol"));
}

int ParameterIdOf(const SecurityInfo& info) {
    const CDerOctet& id = info.Member("optionalData");
    return id == CDerOctet::null ? kNoParameterId : VC::CInteger(id);
}

// A curve that the file itself describes.
struct OwnCurve {
    DomainParamSource source;
    CDerOctet parameters;
};
using OwnCurves = std::map<int, OwnCurve>; // by parameter number

void AddCurve(const SecurityInfo& info, OwnCurves& curves) {
    const int parameterId = ParameterIdOf(info);
    const auto algorithm = Read<IASSCU::IsoAlgorithmIdentifier>(info.Member("requiredData"));
    const std::string oid = VC::CObjectIdentifier(algorithm.Member("algorithm"));
    const CDerOctet& parameters = algorithm.Member("parameters");
    const auto is = [&](MemberTag tag, bool isConstructed) {
        return parameters.Class() == tag.tagClass && parameters.TagNumber() == tag.number &&
               parameters.Constructed() == isConstructed;
    };
    if (oid != VC::OID_ecPublicKey)
        return;
    if (is(Sequence, true))
        curves.emplace(parameterId, OwnCurve{ExplicitParameters, parameters});
    else if (is(ObjectIdentifier, false))
        curves.emplace(parameterId, OwnCurve{NamedCurve, parameters});
}

// Null when the file has no such curve. An entry without a number means the only one there is.
const OwnCurve* CurveFor(int parameterId, const OwnCurves& curves) {
    if (parameterId == kNoParameterId)
        return curves.size() == 1 ? &curves.begin()->second : nullptr;
    const auto curve = curves.find(parameterId);
    return curve != curves.end() ? &curve->second : nullptr;
}

std::vector<PACEInfo> UsableProtocols(const std::vector<SecurityInfo>& infos,
                                      const OwnCurves& curves) {
    constexpr int kLeastVersion = 2;
    std::vector<PACEInfo> usable;
    int index = 0;
    for (const SecurityInfo& info : infos) {
        PACEInfo pace;
        pace.protocol = ProtocolOf(info);
        if (SubjectOf(pace.protocol) != Protocol ||
            VC::CInteger(info.Member("requiredData")) < kLeastVersion)
            continue;
        pace.index = index++;
        pace.parameterId = ParameterIdOf(info);
        if (const OwnCurve* curve = CurveFor(pace.parameterId, curves))
            pace.paramSource = curve->source;
        else if (CPace::getEcOid(pace.parameterId).empty())
            continue;
        usable.push_back(std::move(pace));
    }
    return usable;
}

void ReadExplicitCurve(const CDerOctet& parameters, PACEInfo& pace) {
    const auto domain = Read<IASSCU::IsoEcParameters>(parameters);
    const auto field = Read<IASSCU::IsoFieldId>(domain.Member("fieldID"));
    const auto curve = Read<IASSCU::IsoCurve>(domain.Member("curve"));
    const std::string fieldType = VC::CObjectIdentifier(field.Member("fieldType"));
    Require(fieldType == VC::OID_primeField);
    pace.p = NumberIn(field.Member("parameters"));
    pace.a = OctetStringIn(curve.Member("a"));
    pace.b = OctetStringIn(curve.Member("b"));

    const ByteVector base = OctetStringIn(domain.Member("base"));
    Require(base.size() % 2 == 1 && base[0] == kUncompressed);
    const int size = base.size() / 2;
    pace.gx = base.substr(1, size);
    pace.gy = base.substr(1 + size, size);

    pace.order = NumberIn(domain.Member("order"));
    const CDerOctet& cofactor = domain.Member("cofactor");
    Require(cofactor != CDerOctet::null);
    pace.cofactor = numeric_cast<unsigned>(static_cast<int>(VC::CInteger(cofactor)));
}

void SetCurve(PACEInfo& pace, const OwnCurves& curves) {
    if (pace.paramSource == Standardized) {
        pace.curveOid = CPace::getEcOid(pace.parameterId);
        return;
    }
    const OwnCurve* curve = CurveFor(pace.parameterId, curves);
    Require(curve != nullptr);
    if (pace.paramSource == NamedCurve)
        pace.curveOid = VC::CObjectIdentifier(curve->parameters);
    else
        ReadExplicitCurve(curve->parameters, pace);
}

// The protocols from the most preferred one on.
int RankOf(const std::string& protocol) {
    static constexpr const char* kRanking[] = {
        "0 4 0 127 0 7 2 2 4 4 2", "0 4 0 127 0 7 2 2 4 2 2", "0 4 0 127 0 7 2 2 4 4 3",
        "0 4 0 127 0 7 2 2 4 2 3", "0 4 0 127 0 7 2 2 4 4 4", "0 4 0 127 0 7 2 2 4 2 4",
        "0 4 0 127 0 7 2 2 4 4 1", "0 4 0 127 0 7 2 2 4 2 1"};
    const auto* rank = std::find(std::begin(kRanking), std::end(kRanking), protocol);
    Require(rank != std::end(kRanking));
    return static_cast<int>(rank - kRanking);
}

} // namespace

bool lessThan(const PACEInfo& a, const PACEInfo& b) {
    return std::make_tuple(a.paramSource, RankOf(a.protocol), a.index) <
           std::make_tuple(b.paramSource, RankOf(b.protocol), b.index);
}

SecurityInfo::SecurityInfo(const CDerOctet& element) : CSequence(element) {
    Define("protocol", ObjectIdentifier);
    Define("requiredData", Any);
    Define("optionalData", Any, Optional);
    Decode();
}

PACEInfo ChoosePaceInfo(const ByteVector& cardAccess) {
    const VC::CSetOf file{CDerOctet(cardAccess)};
    std::vector<SecurityInfo> infos;
    for (const CDerOctet* element : file.SubOctetList())
        infos.emplace_back(*element);

    OwnCurves curves;
    for (const SecurityInfo& info : infos) {
        if (SubjectOf(ProtocolOf(info)) == Curve)
            AddCurve(info, curves);
    }
    const std::vector<PACEInfo> usable = UsableProtocols(infos, curves);
    Require(!usable.empty());
    PACEInfo preferred = *std::min_element(usable.begin(), usable.end(), lessThan);
    SetCurve(preferred, curves);
    return preferred;
}

ByteVector ReadCardAccess(const CCard& card) {
    constexpr int kMostBytes = 0x10000;
    constexpr int kMostInPart = 256;
    // Through a channel this much fits one command. With more of them a refusal of the last one
    // would cost what the others brought.
    const int partSize = card.sm() ? std::min(card.readBufferSize(), 128) : kMostInPart;
    ByteVector file;
    try {
        while (file.size() < kMostBytes) {
            const ByteVector part = card.readBinary(file.size(), partSize);
            if (part.empty())
                break;
            file += part;
        }
    } catch (const SCU::IsoException& e) {
        if (const auto left = StatusWord::RightLength(e.sw12()))
            file += card.readBinary(file.size(), *left != 0 ? *left : kMostInPart);
        else if (e.sw12() != StatusWord::OffsetOutsideFile)
            throw;
    }
    return file;
}

} // namespace IAS
