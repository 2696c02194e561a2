#include "IAS/SRC/Applet/Credentials.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/CardInformation/Members.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "Platform/config_file.h"
#include "Platform/hex.h"
#include "Platform/ini.h"
#include "Platform/mkh.h"

#include <fstream>
#include <iterator>

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::CDigest;
using VC::Require;

namespace {

constexpr unsigned long kAuthorityTag = 0x42;
constexpr unsigned long kSignatureTag = 0x5F37;

// In the order in which they are looked through.
constexpr struct {
    const char* name;
    CDigest::Algorithm digest;
} kRsaKeys[] = {
    {"1024", CDigest::SHA1},
    {"1536", CDigest::SHA256},
    {"2048", CDigest::SHA256},
};
constexpr struct {
    const char* name;
    CDigest::Algorithm digest;
    const char* curve;
} kEcKeys[] = {
    {"p224", CDigest::SHA224, "1 3 132 0 33"},
    {"p256", CDigest::SHA256, "1 2 840 10045 3 1 7"},
    {"p384", CDigest::SHA384, "1 3 132 0 34"},
    {"p521", CDigest::SHA512, "1 3 132 0 35"},
};

// One section of the installation's file. A line there has room for less than a certificate, so
// values come in numbered pieces.
class Section {
public:
    Section(const ini& file, const char* kind, const char* name)
        : m_file(file), m_name(std::string(kind) + name) {}

    ByteVector Value(const std::string& key) const {
        ByteVector value;
        for (int piece = 1;; ++piece) {
            const std::string_view digits = m_file.value(m_name, key + "." + std::to_string(piece));
            if (digits.empty())
                return value;
            ByteVector bytes;
            bytes.resize(static_cast<int>(digits.size() / 2), 0);
            Require(digits.size() % 2 == 0 && VC::DecodeHex(digits, bytes.begin()),
                    VC::ExcFormatDecodingError);
            value += bytes;
        }
    }

private:
    const ini& m_file;
    std::string m_name;
};

ini Installed() {
    return MKH_load_signed("credentials.conf");
}

bool IsIssuedBy(const ByteVector& authority, const ByteVector& certificate) {
    if (certificate.empty())
        return false;
    const CBerTlv reference = CBerTlv(certificate).getSubTlv(kAuthorityTag);
    return !reference.isNull() && reference.data() == authority;
}

// Private numbers stand masked in the file. The mask comes from the public key, so it keeps them
// from being found by their form, and from nobody who can read the file.
class Mask {
public:
    Mask(const ByteVector& publicValue, int length) {
        constexpr int kOffsets = 16;
        Require(length > 0 && publicValue.size() >= length + kOffsets, VC::ExcFormatDecodingError);
        m_bytes = publicValue.substr(publicValue[publicValue.size() - 1] % kOffsets, length);
        m_bytes[0] = 0;
        m_bytes[length - 1] = 0;
        m_bytes.reverse();
    }

    ByteVector Remove(ByteVector number) const {
        for (int i = 0; i < number.size(); ++i)
            number[i] ^= m_bytes[i % m_bytes.size()];
        return number;
    }

private:
    ByteVector m_bytes;
};

RsaPrivateKeyBlob RsaKey(const Section& section) {
    RsaPrivateKeyBlob key;
    key.modulus = section.Value("modulus");
    key.publicExponent = section.Value("publicExponent");
    const Mask mask(key.modulus, key.modulus.size() / 2);
    key.privateExponent = mask.Remove(section.Value("privateExponent"));
    key.p = mask.Remove(section.Value("p"));
    key.q = mask.Remove(section.Value("q"));
    key.dP = mask.Remove(section.Value("dP"));
    key.dQ = mask.Remove(section.Value("dQ"));
    key.qInv = mask.Remove(section.Value("qInv"));
    return key;
}

EcPrivateKeyBlob EcKey(const Section& section, const char* curve) {
    EcPrivateKeyBlob key;
    key.curve = VC::AsByteVector(curve);
    key.x = section.Value("x");
    key.y = section.Value("y");
    const ByteVector masked = section.Value("d");
    key.d = Mask(ByteVector(key.x) += key.y, masked.size()).Remove(masked);
    return key;
}

// The contents of a certificate are its body, whose bytes are what is signed, and the signature.
ByteVector WithSignature(const ByteVector& certificate, const ByteVector& signature) {
    ByteVector contents = certificate.substr(0, CBerTlv::getBerTlvSize(certificate, 0));
    return contents += CBerTlv(kSignatureTag, signature).octet();
}

ByteVector SignatureFile() {
    const std::string settings = VC::SystemConfigPath("p11mux/PKCS11_v2.20_-_IAS_V4_Module");
    const VC::ConfigHandle config(SYS_ConfigOpen(settings.c_str()));
    std::string path = VC::ConfigText(config.get(), "Name");
    path.resize(path.rfind('/') + 1);
    if (path.empty()) // the current directory must not count
        path = "/usr/local/lib/VellumClient/";
    std::ifstream file(path + ".sig", std::ios::binary);
    return VC::AsByteVector({std::istreambuf_iterator<char>(file), {}});
}

// The first element with that first byte; none when there is no such element.
ByteVector Find(const std::vector<ByteVector>& elements, unsigned char tag) {
    for (const ByteVector& element : elements) {
        if (element[0] == tag)
            return element;
    }
    return ByteVector();
}

// Empty unless the file is whole.
ByteVector InstalledSignatures() {
    try {
        const std::vector<ByteVector> elements = IASSCU::getConcatinatedOctets(SignatureFile());
        const ByteVector signatures = Find(elements, 0x30);
        const ByteVector digest = Find(elements, 0x04);
        if (!digest.empty() && CDerOctet(digest).Data() == CDigest(CDigest::SHA256, signatures))
            return signatures;
    } catch (const VC::CardFrameworkException&) {
        // Certificates keep their own signatures.
    }
    return ByteVector();
}

} // namespace

bool hasCredentials() {
    return !Installed().text().empty();
}

std::vector<std::pair<std::string, ByteVector>> iccEcPuKeys() {
    const ini file = Installed();
    std::vector<std::pair<std::string, ByteVector>> keys;
    for (const auto& type : kEcKeys) {
        const ByteVector point = Section(file, "card_", type.name).Value("point");
        if (!point.empty())
            keys.emplace_back(type.curve, point);
    }
    return keys;
}

std::vector<std::pair<ByteVector, ByteVector>> iccRsaPuKeys() {
    const ini file = Installed();
    std::vector<std::pair<ByteVector, ByteVector>> keys;
    for (const auto& type : kRsaKeys) {
        const Section section(file, "card_", type.name);
        const ByteVector modulus = section.Value("modulus");
        if (!modulus.empty())
            keys.emplace_back(modulus, section.Value("publicExponent"));
    }
    return keys;
}

RsaIfdCredentials getRsaIfdCredentials(const ByteVector& authority) {
    const ini file = Installed();
    for (const auto& type : kRsaKeys) {
        const Section section(file, "terminal_", type.name);
        const ByteVector certificate = section.Value("certificate");
        if (IsIssuedBy(authority, certificate))
            return {type.digest, certificate, section.Value("holder"), RsaKey(section)};
    }
    throw VC::CardFrameworkException(VC::ExcIllegalParameter);
}

EcIfdCredentials getEcIfdCredentials(const ByteVector& authority) {
    const ini file = Installed();
    for (const auto& type : kEcKeys) {
        const Section section(file, "terminal_", type.name);
        const ByteVector certificate = section.Value("certificate");
        if (!IsIssuedBy(authority, certificate))
            continue;
        const ByteVector signature = getSignature(type.name, "ec");
        return {type.digest,
                signature.empty() ? certificate : WithSignature(certificate, signature),
                EcKey(section, type.curve)};
    }
    throw VC::CardFrameworkException(VC::ExcIllegalParameter);
}

ByteVector getSignature(const std::string& key, const std::string& kind) {
    const ByteVector signatures = InstalledSignatures();
    if (signatures.empty())
        return ByteVector();
    VC::CSequence kinds{CDerOctet(signatures)};
    kinds.Define("ecSignature", VC::Asn1::Context(0), VC::Asn1::Implicit);
    kinds.Define("rsaSignature", VC::Asn1::Context(1), VC::Asn1::Implicit);
    kinds.Decode();

    VC::CSequence keys{kinds.Member(kind + "Signature")};
    const auto define = [&](const auto& types) {
        for (const auto& type : types)
            keys.Define(std::string(type.name) + "_signature", VC::Asn1::Any);
    };
    kind == "ec" ? define(kEcKeys) : define(kRsaKeys);
    keys.Decode();
    return IASSCU::As::Octets::Read(keys.Member(key + "_signature"));
}

} // namespace IAS
