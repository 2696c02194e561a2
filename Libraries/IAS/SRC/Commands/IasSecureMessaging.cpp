#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/numeric_cast.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Scu/CMac.h"
#include "IAS/SRC/Scu/Random.h"

#include <algorithm>
#include <optional>

namespace IAS {

namespace {

using IASSCU::CSymmetricKey;

using Protection = CSecureMessaging;
using Channel = CIasSecureMessaging;

constexpr int kOwnersFlags = 0x3F;

// Tags of data objects. In a channel with MACs data and lengths have the odd tags next to these:
// those are what a MAC covers.
enum Object : unsigned long {
    kPlainData = 0x80,
    kCryptogram = 0x84,
    kPaddedCryptogram = 0x86, // behind a byte that tells the padding
    kMac = 0x8E,
    kExpectedLength = 0x96,
    kStatus = 0x99,
};
constexpr unsigned char kIso9797Indicator = 1;

// Which flags the versions 0 to 3 have, each with triple DES and with AES.
constexpr struct {
    int flag;
    bool isSet[8];
} kPresets[] = {
    {Protection::NoLeWithData, {0, 0, 0, 0, 1, 0, 0, 0}},
    {Protection::HeaderInMac, {1, 1, 1, 1, 1, 1, 1, 1}},
    {Protection::ProtectParts, {0, 0, 1, 1, 0, 0, 0, 0}},
    {Protection::OddInsPlainCryptogram, {0, 0, 1, 1, 0, 1, 1, 1}},
    {Protection::InterindustryClass, {0, 0, 0, 0, 1, 1, 1, 1}},
    {Protection::CounterVector, {0, 0, 0, 0, 0, 1, 0, 1}},
    {Protection::PlainSelectByName, {1, 1, 1, 1, 1, 1, 0, 0}},
    {Protection::ProtectedStatus, {0, 0, 0, 0, 1, 1, 1, 1}},
    {Protection::HeaderBlockAlways, {0, 0, 0, 0, 1, 0, 0, 0}},
};

using VC::Require;

bool IsKeySize(int algorithm, int size) {
    return size == 16 || (algorithm == Channel::Aes && (size == 24 || size == 32));
}

bool IsData(unsigned long tag) {
    const unsigned long even = tag & ~1UL;
    return even == kPlainData || even == kCryptogram || even == kPaddedCryptogram;
}

// The data in a data object, which may be enciphered.
VC::ByteVector ValueOf(const CBerTlv& object) {
    VC::ByteVector value = object.data();
    if ((object.tag() & ~1UL) != kPaddedCryptogram)
        return value;
    Require(value.size() >= 9 && value[0] == kIso9797Indicator, VC::ExcFormatDecodingError);
    value.erase(0, 0);
    return value;
}

VC::ByteVector LengthValue(unsigned long length) {
    constexpr unsigned long kLongest = 65536;
    Require(length <= kLongest, VC::ExcIllegalParameter);
    VC::ByteVector value;
    if (length <= 256)
        value.Append(static_cast<unsigned char>(length));
    else
        value.Append(static_cast<unsigned short>(length));
    return value;
}

// The encodings of the objects in an answer, as the card wrote them.
std::vector<VC::ByteVector> ObjectsIn(const VC::ByteVector& bytes) {
    std::vector<VC::ByteVector> objects;
    for (int start = 0; start < bytes.size();) {
        if (bytes[start] == 0) { // filler
            ++start;
            continue;
        }
        const int size = CBerTlv::getBerTlvSize(bytes, start);
        Require(size > 0 && size <= bytes.size() - start, VC::ExcFormatDecodingError);
        objects.emplace_back(VC::ByteVectorBase(bytes.begin() + start, size));
        start += size;
    }
    return objects;
}

// A saved channel: a byte each for the version, the algorithm and the key size, the counter, both
// keys. The highest bit of the first byte tells of AES MACs that are sent whole; without it MACs
// have 8 bytes.
constexpr unsigned char kWholeMac = 0x80;
constexpr int kRecordHead = 3;

struct Record {
    VC::ByteVectorBase head;
    VC::ByteVectorBase ssc;
    VC::ByteVectorBase kenc;
    VC::ByteVectorBase kmac;
};

std::optional<Record> ReadRecord(const VC::ByteVector& bytes) {
    if (bytes.size() < kRecordHead)
        return std::nullopt;
    const int algorithm = bytes[1];
    const int keySize = bytes[2];
    const int sscSize = algorithm == Channel::Aes ? 16 : 8;
    if (algorithm > Channel::Aes || !IsKeySize(algorithm, keySize) ||
        ((bytes[0] & kWholeMac) != 0 && algorithm != Channel::Aes) ||
        bytes.size() != kRecordHead + sscSize + 2 * keySize)
        return std::nullopt;
    const unsigned char* const ssc = bytes.begin() + kRecordHead;
    const unsigned char* const keys = ssc + sscSize;
    return Record{
        {bytes.begin(), kRecordHead}, {ssc, sscSize}, {keys, keySize}, {keys + keySize, keySize}};
}

} // namespace

// ---- Set-up ----

void CIasSecureMessaging::setIasVersion(IasVersion version) {
    resumeIasVersion(version);
    m_chosenVersion = version;
}

void CIasSecureMessaging::resumeIasVersion(IasVersion version) {
    Require((version != Version2 && version != Version3) || m_kenc != nullptr,
            VC::ExcIllegalParameter);
    m_version = version;
    if (version < Version0 || version > Version3)
        return;
    const int column = 2 * version + (m_algorithm == Aes ? 1 : 0);
    for (const auto& preset : kPresets)
        m_flags = preset.isSet[column] ? m_flags | preset.flag : m_flags & ~preset.flag;
    if (version != Version2)
        m_flags &= ~WrapEmptyData;
}

void CIasSecureMessaging::setSessKeyAlgo(SymmetricAlgorithm algorithm, int keySize) {
    Require((algorithm == TripleDes || algorithm == Aes) && IsKeySize(algorithm, keySize),
            VC::ExcIllegalParameter);
    m_keySize = keySize;
    if (algorithm == m_algorithm)
        return;
    if (algorithm == Aes) {
        m_kenc = std::make_unique<IASSCU::CAESKey>();
        m_kmac = std::make_unique<IASSCU::CAESKey>();
        m_retailMac.reset();
    } else {
        m_kenc = std::make_unique<IASSCU::CDESKey>();
        m_kmac.reset();
        m_retailMac = std::make_unique<IASSCU::CMac9797>();
    }
    m_algorithm = algorithm;
    resumeIasVersion(m_version);
}

void CIasSecureMessaging::setSessionKeys(const VC::ByteVector& kenc, const VC::ByteVector& kmac) {
    Require(kenc.size() == m_keySize && kmac.size() == m_keySize, VC::ExcIllegalParameter);
    Require(m_kenc != nullptr, VC::ExcFail);
    if (m_retailMac)
        m_retailMac->setKey(kmac);
    else
        m_kmac->SetKey(kmac);
    m_kenc->SetKey(kenc);
    VC::ByteVector keys = VC::ByteVector::WithRoom(2 * m_keySize);
    keys += kenc;
    keys += kmac;
    m_sessionKeys.put(keys);
}

void CIasSecureMessaging::deriveSessionKeys(const VC::ByteVector& secret,
                                            VC::CDigest::Algorithm digest) {
    const auto derive = [&](unsigned long use) {
        VC::ByteVector input = VC::ByteVector::WithRoom(secret.size() + 4);
        input += secret;
        input.Append(use);
        return VC::ByteVector(VC::CDigest(digest, input)).substr(0, m_keySize);
    };
    setSessionKeys(derive(1), derive(2));
}

void CIasSecureMessaging::setSsc(const VC::ByteVector& ssc) {
    Require(m_kenc != nullptr, VC::ExcFunctionNotAllowed);
    Require(ssc.size() == m_kenc->BlockLength(), VC::ExcIllegalParameter);
    m_ssc = ssc;
}

void CIasSecureMessaging::setSnIcc(const VC::ByteVector& serialNumber) {
    Require(serialNumber.size() >= 8, VC::ExcIllegalParameter);
    m_snIcc = serialNumber;
}

void CIasSecureMessaging::setSnIfd(const VC::ByteVector& serialNumber) {
    Require(serialNumber.size() >= 8, VC::ExcIllegalParameter);
    m_snIfd = serialNumber;
}

void CIasSecureMessaging::setKeyDerivationAlg(VC::CDigest::Algorithm digest) {
    Require(digest == VC::CDigest::SHA1 || digest == VC::CDigest::SHA256, VC::ExcIllegalParameter);
    m_keyDerivationAlg = digest;
}

void CIasSecureMessaging::setFlags(int flags) {
    m_flags = (m_flags & ~kOwnersFlags) | (flags & kOwnersFlags);
}

bool CIasSecureMessaging::interruptible() const {
    return m_version == Version2 && m_algorithm == TripleDes;
}

int CIasSecureMessaging::Overhead(int macFlag, int encryptionFlag) const {
    const int block = m_kenc->BlockLength();
    return 6 + (Has(macFlag) ? block + 2 : 0) + (Has(encryptionFlag) ? block + 1 : 0);
}

int CIasSecureMessaging::commandOverhead() const {
    return m_kenc ? Overhead(CommandMac, CommandEncryption) : 0;
}

int CIasSecureMessaging::responseOverhead() const {
    return m_kenc ? 1 + Overhead(ResponseMac, ResponseEncryption) : 0;
}

// ---- Commands and answers ----

unsigned long CIasSecureMessaging::Tag(unsigned long even) const {
    return Has(CommandMac) ? even + 1 : even;
}

void CIasSecureMessaging::CountUp() {
    for (int i = m_ssc.size() - 1; i >= 0 && ++m_ssc[i] == 0; --i)
        ;
}

VC::ByteVector CIasSecureMessaging::InitialVector() const {
    return Has(CounterVector) ? m_kenc->Encrypt(m_ssc, CSymmetricKey::Ecb, CSymmetricKey::NoPadding)
                              : VC::ByteVector::Zeros(m_kenc->BlockLength());
}

VC::ByteVector CIasSecureMessaging::Mac(const VC::ByteVector& data) const {
    VC::ByteVector mac;
    if (m_retailMac) {
        mac = m_retailMac->mac(m_retailMac->des(m_ssc, true), data);
    } else {
        VC::ByteVector input = VC::ByteVector::WithRoom(m_ssc.size() + data.size());
        input += m_ssc;
        input += data;
        mac = IASSCU::CMac(*m_kmac, IASSCU::AddPadding(input, CSymmetricKey::Iso9797Padding,
                                                       m_kmac->BlockLength()));
    }
    Require(m_macLength <= mac.size(), VC::ExcFail);
    return m_macLength > 0 ? mac.substr(0, m_macLength) : mac;
}

VC::ByteVector CIasSecureMessaging::DataObject(const CCardCommand& command) const {
    if (!Has(CommandEncryption))
        return CBerTlv(Tag(kPlainData), command.data);
    const VC::ByteVector cryptogram = m_kenc->Encrypt(
        command.data, CSymmetricKey::Cbc, CSymmetricKey::Iso9797Padding, InitialVector());
    if (command.ins % 2 != 0 && Has(OddInsPlainCryptogram))
        return CBerTlv(Tag(kCryptogram), cryptogram);
    VC::ByteVector value = VC::ByteVector::WithRoom(1 + cryptogram.size());
    value.Append(kIso9797Indicator);
    value += cryptogram;
    return CBerTlv(Tag(kPaddedCryptogram), value);
}

VC::ByteVector CIasSecureMessaging::MacInput(const CCardCommand& command,
                                             const VC::ByteVector& objects) const {
    if (!Has(HeaderInMac))
        return objects;
    VC::ByteVector input = CCardCommand(command.cla, command.ins, command.p1, command.p2);
    if (objects.empty() && !Has(HeaderBlockAlways))
        return input;
    input = IASSCU::AddPadding(input, CSymmetricKey::Iso9797Padding, m_kenc->BlockLength());
    input += objects;
    return input;
}

CCardCommand CIasSecureMessaging::encode(const CCardCommand& command, unsigned long le) {
    Require(m_kenc != nullptr, VC::ExcFunctionNotAllowed);
    if (!Has(CommandMac) && !Has(CommandEncryption))
        return command;
    const bool hasData = !command.data.empty() || Has(WrapEmptyData);
    CBerTlv expected;
    if (le != 0 && !(hasData && Has(NoLeWithData)))
        expected = CBerTlv(Tag(kExpectedLength), LengthValue(le));

    if (Has(CommandMac) || (hasData && Has(CounterVector)))
        CountUp();
    CCardCommand result = command;
    result.data = hasData ? DataObject(command) : VC::ByteVector();
    result.data += expected.octet();
    if (Has(CommandMac))
        result.data += CBerTlv(kMac, Mac(MacInput(command, result.data))).octet();
    return result;
}

// What an answer brings. It is deciphered only after its MAC was checked, or else errors of the
// padding would tell about the plain text.
struct CIasSecureMessaging::Payload {
    VC::ByteVector value;
    VC::ByteVector vector;
    bool isCiphered = false;
};

CIasSecureMessaging::Payload CIasSecureMessaging::Verify(const CCardResponse& response) {
    Payload payload;
    VC::ByteVector covered = VC::ByteVector::WithRoom(response.data.size());
    bool isCounted = false;
    bool isVerified = false;
    for (const VC::ByteVector& encoding : ObjectsIn(response.data)) {
        Require(!isVerified, VC::ExcFormatDecodingError);
        const CBerTlv object(encoding);
        const unsigned long tag = object.tag();
        const bool isCovered = tag % 2 != 0;
        if (tag == kMac) {
            if (!isCounted)
                CountUp();
            Require(IASSCU::IsSameMac(object.data(), Mac(covered)), VC::ExcMessageIntegrityError);
            isVerified = true;
        } else if (tag == kStatus) {
            Require(object.asShort() == response.sw, VC::ExcMessageIntegrityError);
        } else if (IsData(tag)) {
            Require(isCovered || !Has(CommandMac), VC::ExcMessageIntegrityError);
            payload = {ValueOf(object), VC::ByteVector(), (tag & ~1UL) != kPlainData};
            if (payload.isCiphered && Has(CounterVector)) {
                CountUp();
                isCounted = true;
            }
            payload.vector = InitialVector();
        }
        if (isCovered)
            covered += encoding;
    }
    Require(isVerified || !Has(CommandMac), VC::ExcMessageIntegrityError);
    return payload;
}

CCardResponse CIasSecureMessaging::decode(const CCardResponse& response) {
    Require(m_kenc != nullptr, VC::ExcFunctionNotAllowed);
    const Payload payload = Verify(response);
    if (!payload.isCiphered)
        return {response.sw, payload.value};
    return {response.sw, m_kenc->Decrypt(payload.value, CSymmetricKey::Cbc,
                                         CSymmetricKey::Iso9797Padding, payload.vector)};
}

// ---- The channel in another process ----

VC::ByteVector CIasSecureMessaging::save() const {
    const VC::ByteVector keys = m_sessionKeys.get();
    const bool isWholeMac = m_algorithm == Aes && (m_macLength <= 0 || m_macLength == 16);
    VC::ByteVector record = VC::ByteVector::WithRoom(kRecordHead + m_ssc.size() + keys.size());
    record.Append(static_cast<unsigned char>(numeric_cast<unsigned char>(m_version) |
                                             (isWholeMac ? kWholeMac : 0)));
    record.Append(numeric_cast<unsigned char>(m_algorithm));
    record.Append(numeric_cast<unsigned char>(m_keySize));
    record += m_ssc;
    record += keys;
    return record;
}

void CIasSecureMessaging::restore(const VC::ByteVector& record) {
    if (const std::optional<Record> state = ReadRecord(record)) {
        setSessKeyAlgo(static_cast<SymmetricAlgorithm>(state->head[1]), state->head[2]);
        resumeIasVersion(static_cast<IasVersion>(state->head[0] & ~kWholeMac));
        setMacLength((state->head[0] & kWholeMac) != 0 ? 16 : 8);
        setSessionKeys(state->kenc, state->kmac);
        setSsc(state->ssc);
    } else {
        // Nobody knows these, so what is still sent stays secret.
        Require(m_kenc != nullptr, VC::ExcFail);
        setSessionKeys(IASSCU::GenerateRandom(m_keySize), IASSCU::GenerateRandom(m_keySize));
        setSsc(IASSCU::GenerateRandom(m_kenc->BlockLength()));
    }
    setActive(true);
}

void CIasSecureMessaging::compareState(const VC::ByteVector& a, const VC::ByteVector& b,
                                       bool& sameKeys, bool& aAhead) {
    const std::optional<Record> first = ReadRecord(a);
    const std::optional<Record> second = ReadRecord(b);
    sameKeys = first && second && first->head == second->head && first->kenc == second->kenc &&
               first->kmac == second->kmac;
    aAhead = sameKeys && first->ssc > second->ssc;
}

} // namespace IAS
