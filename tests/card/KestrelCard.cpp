#include "KestrelCard.h"

#include "Ciphers.h"
#include "Tlv.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace test {

namespace {

const Bytes kProduction = {0x9f, 0x7f};

// What terminals select to learn whether it's a Corvane card.
constexpr const char* kCorvaneSystem = "a0000001444d554c544f53";

bool AsksForProduction(const FileCard::Command& command) {
    return command.ins == 0xca && Bytes{command.p1, command.p2} == kProduction;
}

} // namespace

KestrelCard::KestrelCard(Model model)
    : CryptoCard(kAtr, {0x6982, true, true, true}), m_model(model) {
    m_profile.hidesTries = false;
    m_profile.dialect = SecureChannel::kKestrel;
    m_authentication = std::make_shared<SymmetricAuthentication>(m_profile);
    AddHandshake(m_authentication);
    m_masterKey = FromHex(kMasterKey);
    SetSerialNumber(FromHex("0102030405060708"));
    SetChipNumber(FromHex("6123 0a0b0c0d 4217"));
}

std::shared_ptr<KestrelCard> KestrelCard::Issued(Model model) {
    Bytes counted(800);
    for (std::size_t i = 0; i < counted.size(); ++i)
        counted[i] = static_cast<std::uint8_t>(i ^ i >> 8);

    auto card = std::make_shared<KestrelCard>(model);
    card->AddFile("0002", Bytes(32));
    card->AddFile("50154401", counted);
    card->AddFile("50154402", FromHex("0102030405"));
    card->AddFile("50154403", FromHex("0102030405"));
    card->SetPin(kPin, "1234", "12345678");
    card->SetPin(kAdministratorPin, "12345678", "12345678");
    card->Protect("50154402", kPin);
    card->DemandChannel("50154403");
    card->AddKey(kRsaKey, TestRsaKey(), kPin);
    card->AddKeyContainer(kEmptyKey, TestRsaKey(), kPin);
    card->SetData("df30", FromHex("76322e30")); // "v2.0"
    card->SetData("df31", FromHex("20200131"));
    card->SetData("7b03800101", FromHex("a406 950108 830181"));
    // Terminals expect the tries that are left behind four bytes of conditions.
    for (const char* pin : {"a003830181", "a003830182"})
        card->SetData(pin, FromHex("8c0403000000"));
    return card;
}

void KestrelCard::SetMasterKey(const Bytes& key, std::uint8_t reference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_masterKey = key;
    m_profile.keyReference = reference;
    DeriveKeys();
}

void KestrelCard::SetSerialNumber(const Bytes& number) {
    AddFile("0001", number);
    ForbidChanges("0001");
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_serialNumber = number;
    DeriveKeys();
}

void KestrelCard::SetChipNumber(const Bytes& number, bool hasTag) {
    Bytes production(42, 0x11);
    std::copy(number.begin(), number.end(), production.begin() + 10);
    const std::lock_guard<std::mutex> lock(m_mutex);
    ReplaceData(kProduction, production);
    m_hasProductionTag = hasTag;
    m_profile.serialNumber = number;
    m_authentication->SetProfile(m_profile);
}

void KestrelCard::ForbidChanges(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    EntryAt(path).toChange.isNever = true;
}

void KestrelCard::AddFinger(std::uint8_t reference, const Bytes& sample) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_fingers[reference] = {sample};
}

void KestrelCard::LeaveBare(Bare answers) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_profile.dialect->bareAnswers = answers;
    m_authentication->SetProfile(m_profile);
}

void KestrelCard::SpoilNextAnswer() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_spoilsAnswer = true;
}

void KestrelCard::RefuseAuthentication(std::uint16_t status) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_authentication->Refuse(status);
}

void KestrelCard::Misbehave(SymmetricAuthentication::Fault fault) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_authentication->Misbehave(fault);
}

void KestrelCard::DeriveKeys() {
    constexpr std::size_t kHalf = 8;
    const Bytes swapped = Joined({Slice(m_masterKey, kHalf, kHalf), Slice(m_masterKey, 0, kHalf)});
    const auto derive = [&](const Bytes& number) {
        return Joined({Encrypt(Cipher::TripleDes, m_masterKey, Bytes(kHalf), number),
                       Encrypt(Cipher::TripleDes, swapped, Bytes(kHalf), number)});
    };
    m_profile.encryptionKey = derive(m_serialNumber);
    m_profile.macKey = derive({m_serialNumber.rbegin(), m_serialNumber.rend()});
    m_authentication->SetProfile(m_profile);
}

void KestrelCard::ForgetSession() {
    CryptoCard::ForgetSession();
    m_selected = Selected::CardManager;
}

KestrelCard::Answer KestrelCard::Handle(const Command& command) {
    constexpr std::uint8_t kProtected = 0x0c;
    Require(m_model == Model::Corvane || !command.hasExtendedLengths, 0x6700);
    Require(m_selected == Selected::Applet || (command.cla & kProtected) == 0, 0x6e00);
    return CryptoCard::Handle(command);
}

KestrelCard::Answer KestrelCard::RunProtected(const Command& command) {
    Answer answer = CryptoCard::RunProtected(command);
    if (std::exchange(m_spoilsAnswer, false) && !answer.data.empty())
        answer.data.back() ^= 1;
    return answer;
}

Bytes KestrelCard::Execute(const Command& command) {
    if (command.cla == 0 && command.ins == 0xa4)
        return Select(command);
    if (m_selected == Selected::Fingers)
        return CompareFinger(command);
    if (m_selected != Selected::Applet)
        return ManageCard(command);
    if (AsksForProduction(command))
        return TellProduction();
    if (const std::optional<Bytes> answer = ShakeHands(command))
        return *answer;
    if (command.cla == 0x80 && command.ins == 0x84)
        return Random(command.expected);
    Require(command.cla != 0x80 || command.ins != 0x82, 0x6985); // nobody has begun a handshake
    switch (command.cla == 0 ? command.ins : 0) {
    case 0x0e:
        return Erase(command);
    case 0x22: {
        const bool isForHandshake = command.p1 == 0x41 && command.p2 == 0xa4;
        Require(!isForHandshake, 0x6a88); // it would have answered
        return CryptoCard::Execute(command);
    }
    case 0x2a:
        return PerformOperation(command);
    case 0x46:
        return MakeKeyPair(command);
    case 0xda:
    case 0xdb:
        return PutData(command);
    default:
        return CryptoCard::Execute(command);
    }
}

// ---- Applets ----

Bytes KestrelCard::Select(const Command& command) {
    const bool isTried = command.p1 == 0 && command.data == FromHex(kCorvaneSystem);
    if (isTried && m_model == Model::Corvane) {
        ForgetSession();
        m_selected = Selected::System;
        return {};
    }
    if (command.p1 == 0x04)
        return SelectByName(command);
    Require(m_selected == Selected::Applet, 0x6a82);
    return CryptoCard::Execute(command);
}

Bytes KestrelCard::SelectByName(const Command& command) {
    const bool isApplet = command.data == FromHex(Applet());
    const Bytes manager = FromHex(CardManager());
    const bool isForFingers = !m_fingers.empty() && command.data == FromHex(FingerApplet());
    Require(isApplet || isForFingers || command.data.empty() || command.data == manager, 0x6a82);
    ForgetSession();
    if (isForFingers) {
        m_selected = Selected::Fingers;
        return {};
    }
    SetVerified(kCommonPin, std::exchange(m_hasSeenFinger, false));
    if (!isApplet)
        return (command.p2 & 0x0c) == 0x0c ? Bytes() : Encode(0x6f, Encode(0x84, manager));
    m_selected = Selected::Applet;
    Command masterFile = command;
    masterFile.p1 = 0;
    masterFile.data.clear();
    return CryptoCard::Execute(masterFile);
}

Bytes KestrelCard::ManageCard(const Command& command) const {
    Require(command.cla == 0x80, 0x6e00);
    if (AsksForProduction(command))
        return TellProduction();
    Require(m_selected == Selected::System && command.ins == 0, 0x6d00);
    return Bytes(command.expected);
}

Bytes KestrelCard::CompareFinger(const Command& command) {
    constexpr std::uint8_t kUnblockingCode = 0xa2;
    if (command.ins == 0xcb) {
        Require(command.data == FromHex("5c027f61"), 0x6a88);
        return FromHex("7f6111 7f6003 830101 7f6008 a106 b104 81020a50");
    }
    if (command.ins == 0x20) {
        const std::string code(command.data.begin(), command.data.end());
        Require(command.p2 == kUnblockingCode && code == "12345678", 0x63c2);
        for (auto& [reference, finger] : m_fingers)
            finger.triesLeft = 3;
        return {};
    }
    Require(command.ins == 0x21, 0x6d00);
    const auto found = m_fingers.find(command.p2);
    Require(found != m_fingers.end(), 0x6a88);
    Finger& finger = found->second;
    Require(finger.triesLeft > 0, 0x6983);
    m_hasSeenFinger =
        !command.data.empty() && ValueOf(0x81, ValueOf(0x7f2e, command.data)) == finger.sample;
    if (!m_hasSeenFinger && !command.data.empty())
        --finger.triesLeft;
    Require(m_hasSeenFinger, static_cast<std::uint16_t>(0x63c0 | finger.triesLeft));
    finger.triesLeft = 3;
    return {};
}

Bytes KestrelCard::TellProduction() const {
    const Bytes data = DataOf(kProduction);
    return m_hasProductionTag ? Encode(0x9f7f, data) : data;
}

// ---- Files ----

Bytes KestrelCard::ControlInformation(const Bytes& id, const Entry& entry) const {
    return Joined({FileCard::ControlInformation(id, entry), Encode(0x8c, AttributesOf(entry))});
}

// Up to the offset that the data give, or to the end.
Bytes KestrelCard::Erase(const Command& command) {
    const auto [content, start] = Target(command);
    const std::size_t end = command.data.empty() ? content.size() : NumberIn(command.data);
    Require(start <= end && end <= content.size(), 0x6a80);
    std::fill(content.begin() + start, content.begin() + end, 0);
    return {};
}

// ---- Keys ----

Bytes KestrelCard::PerformOperation(Command command) {
    // Terminals write the length of what is to be signed as one byte, also from 128 on.
    constexpr std::size_t kHeader = 2;
    constexpr std::uint8_t kDigest = 0x90;
    const Bytes& data = command.data;
    const bool takesDigest = command.p1 == 0x90 && command.p2 == 0xa0;
    if (takesDigest && data.size() >= kHeader + 0x80 && data[0] == kDigest &&
        data[1] == data.size() - kHeader)
        command.data = Encode(kDigest, Slice(data, kHeader, data.size()));
    return CryptoCard::Execute(command);
}

Bytes KestrelCard::PutData(Command command) {
    constexpr std::uint8_t kStaticKeys = 0x83;
    constexpr std::uint8_t kAuthentication = 0xa4;
    constexpr std::uint8_t kSignature = 0xb6;
    Require(command.cameByChannel, 0x6982);
    Require(!command.data.empty(), 0x6a80);
    if (command.data.front() == kStaticKeys)
        return PutStaticKeys(command.data);
    // The same keys, whatever they are for.
    if (command.data.front() == kAuthentication)
        command.data.front() = kSignature;
    return CryptoCard::Execute(command);
}

Bytes KestrelCard::PutStaticKeys(const Bytes& data) {
    constexpr std::size_t kLength = 16;
    const Bytes encryptionKey = ValueOf(0xdf23, data);
    const Bytes macKey = ValueOf(0xdf24, data);
    Require(ValueOf(0x83, data) == Bytes{m_profile.keyReference}, 0x6a88);
    Require(encryptionKey.size() == kLength && macKey.size() == kLength, 0x6a80);
    m_profile.encryptionKey = encryptionKey;
    m_profile.macKey = macKey;
    m_authentication->SetProfile(m_profile);
    return {};
}

Bytes KestrelCard::MakeKeyPair(const Command& command) {
    Require(command.cameByChannel, 0x6982);
    CryptoCard::Execute(command);
    return DataOf(Encode(0xb6, Encode(0x83, {command.p2})));
}

} // namespace test
