#include "IAS/SRC/Applet/DeviceAuth.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Applet/CardKeys.h"
#include "IAS/SRC/Applet/Credentials.h"
#include "IAS/SRC/Applet/DeviceAuthEntry.h"
#include "IAS/SRC/Applet/SmDualAuth.h"
#include "IAS/SRC/Applet/VlmAsymmetricAuth.h"
#include "IAS/SRC/Applet/VlmEcAsymmetricAuth.h"
#include "IAS/SRC/Channels/SmSymmetricAuth.h"
#include "IAS/SRC/Commands/Failures.h"
#include "Platform/ini.h"
#include "Platform/mkh.h"

#include <algorithm>

namespace IAS {

namespace {

using VC::ByteVector;

constexpr char kTerminalNumber[] = VC_TERMINAL_NUMBER;
static_assert(sizeof kTerminalNumber == 2 * kSerialNumberSize + 1,
              "VC_TERMINAL_NUMBER: 16 hexadecimal digits");

constexpr unsigned long kHolderRole = 0x5F4C;

constexpr char kRsaAuthentication[] = "1 3 36 7 2 1 2";
constexpr char kEcAuthentication[] = "1 3 132 1 12";

struct SymmetricAlgorithm {
    const char* oid;
    const char* name; // in the key store
    bool isAes;
};
constexpr SymmetricAlgorithm kSymmetricAlgorithms[] = {
    {"1 2 840 113549 3 7", "3des", false},
    {"2 16 840 1 101 3 4 1 2", "aes128", true},
    {"2 16 840 1 101 3 4 1 22", "aes192", true},
    {"2 16 840 1 101 3 4 1 42", "aes256", true},
};

// Of an installation without keys for the card: it can't open a channel, but go on with one.
class CNoDeviceAuth : public CIasSecureMessaging {
public:
    void establish(CCard&) override { throw VC::CardFrameworkException(VC::ExcNoAccess); }
    bool active() const override { return m_isActive; }
    void reset() override { m_isActive = false; }
    void setActive(bool active) override { m_isActive = active; }

    ByteVector save() const override {
        return m_isActive ? CIasSecureMessaging::save() : ByteVector();
    }
    void restore(const ByteVector& record) override {
        if (record.empty())
            reset();
        else
            CIasSecureMessaging::restore(record);
    }

private:
    bool m_isActive = false;
};

template <typename T>
std::unique_ptr<VlmSmDualAuth<T>> NewChannel(const DeviceAuthCard& card) {
    auto channel = std::make_unique<VlmSmDualAuth<T>>(card.selector);
    channel->setFlags(CSecureMessaging::kProtection | CSecureMessaging::Reestablish);
    return channel;
}

template <typename T>
std::unique_ptr<VlmSmDualAuth<T>> NewVersion2Channel(const DeviceAuthCard& card) {
    auto channel = NewChannel<T>(card);
    channel->setIasVersion(CIasSecureMessaging::Version2);
    channel->setSnIfd(ifdSn());
    channel->setSnIcc(card.iccSerialNumber());
    return channel;
}

// ---- With a key that terminal and card share ----

// The key of all cards. Empty when the installation doesn't have it, or not for this user.
ByteVector getSecureMessageKeys(const ini& store, const char* algorithm, int keyRef) {
    const std::string section = std::string("v4_") + algorithm + "_" + std::to_string(keyRef);
    const crypto::SecretVector key = MKH_find_key(store, section.c_str());
    return ByteVector(key.data(), static_cast<long>(key.size()), 0);
}

DeviceAuth deviceAuthSymmetric(const DeviceAuthCard& card, const ini& keys,
                               const SymmetricAlgorithm& algorithm, unsigned char keyRef) {
    const ByteVector master = getSecureMessageKeys(keys, algorithm.name, keyRef);
    if (master.empty())
        return {};
    ByteVector macKey;
    ByteVector encryptionKey;
    CSmSymmetricAuth::diverifyKeys(algorithm.isAes ? CSmSymmetricAuth::DiversifyAes
                                                   : CSmSymmetricAuth::DiversifyTripleDes,
                                   master, card.serialNumber, macKey, encryptionKey);
    auto channel = NewVersion2Channel<CSmSymmetricAuth>(card);
    channel->setKeyDerivationAlg(algorithm.isAes ? VC::CDigest::SHA256 : VC::CDigest::SHA1);
    channel->setInstalledKey(keyRef, macKey, encryptionKey,
                             algorithm.isAes ? CIasSecureMessaging::Aes
                                             : CIasSecureMessaging::TripleDes);
    return {std::move(channel), CBerTlv(ByteObject(0x83, keyRef))};
}

// ---- With certificates ----

DeviceAuth deviceAuthRSA(const DeviceAuthCard& card, const VlmDeviceAuth::AsymmetricRef& ref) {
    const RsaIfdCredentials own = getRsaIfdCredentials(ref.certAuth);
    auto channel = NewVersion2Channel<VlmAsymmetricAuth>(card);
    const auto group = [&](unsigned char tag) {
        return ReadKeyObject(card.card, kKeyAgreement, ref.refPrivateKey, tag);
    };
    const ByteVector p = group(0x86);
    const ByteVector q = group(0x87);
    const ByteVector g = group(0x88);
    channel->setDhParameters(ref.refPrivateKey, p, g, q);
    channel->setIfdParameters(ref.refIfdCaKey, own.digest, {{own.holderData, own.certificate}},
                              own.key);
    channel->setIccParameters(ref.refIccKey, iccRsaPuKeys());
    return {std::move(channel), CBerTlv(own.holderData).getSubTlv(kHolderRole)};
}

DeviceAuth deviceAuthEC(const DeviceAuthCard& card, const VlmDeviceAuth::AsymmetricRef& ref) {
    const EcIfdCredentials own = getEcIfdCredentials(ref.certAuth);
    auto channel = NewVersion2Channel<VlmEcAsymmetricAuth>(card);
    channel->setEcParameters(ref.refPrivateKey,
                             ReadCurve(card.card, kKeyAgreement, ref.refPrivateKey));
    channel->setIfdParameters(ref.refIfdCaKey, own.digest, {own.certificate}, own.key);
    channel->setIccParameters(ref.refIccKey, iccEcPuKeys());
    return {std::move(channel), CBerTlv(own.certificate).getSubTlv(kHolderRole)};
}

// ---- The choice ----

DeviceAuth FromEntry(const DeviceAuthCard& card, const ini& keys, const VlmDeviceAuth& entry) {
    const std::string oid = entry.algorithm();
    if (oid == kRsaAuthentication)
        return deviceAuthRSA(card, entry.asymmetricRef());
    if (oid == kEcAuthentication)
        return deviceAuthEC(card, entry.asymmetricRef());
    for (const SymmetricAlgorithm& algorithm : kSymmetricAlgorithms) {
        if (oid == algorithm.oid)
            return deviceAuthSymmetric(card, keys, algorithm, entry.symmetricRef());
    }
    return {};
}

// For a card that doesn't tell: the first key that there is.
DeviceAuth FromKeyStore(const DeviceAuthCard& card, const ini& keys) {
    constexpr int kLastReference = 254;
    DeviceAuth found;
    for (int keyRef = 1; keyRef <= kLastReference; ++keyRef) {
        for (const SymmetricAlgorithm& algorithm : kSymmetricAlgorithms) {
            const auto take = [&] {
                found =
                    deviceAuthSymmetric(card, keys, algorithm, static_cast<unsigned char>(keyRef));
            };
            if (Succeeds(take) && found.channel)
                return found;
        }
    }
    return found;
}

// Without a channel when there are no keys for the card.
DeviceAuth deviceAuth(const DeviceAuthCard& card) {
    const ini keys = MKH_load_signed("keys.conf");
    if (keys.text().empty() && !hasCredentials())
        return {};
    std::vector<ByteVector> entries = CBerTlv::objectsInFile(card.entries());
    if (entries.empty())
        return FromKeyStore(card, keys);
    if (card.firstEntry > 0 && card.firstEntry < static_cast<int>(entries.size())) {
        const auto first = entries.begin() + card.firstEntry;
        std::rotate(entries.begin(), first, first + 1);
    }
    DeviceAuth found;
    for (const ByteVector& entry : entries) {
        if (Succeeds([&] { found = FromEntry(card, keys, VlmDeviceAuth(entry)); }) && found.channel)
            return found;
    }
    return found;
}

} // namespace

ByteVector ifdSn() {
    return ByteVector(kTerminalNumber);
}

DeviceAuth MakeDeviceAuth(const DeviceAuthCard& card) {
    DeviceAuth found = deviceAuth(card);
    if (!found.channel)
        found.channel = NewChannel<CNoDeviceAuth>(card);
    return found;
}

} // namespace IAS
