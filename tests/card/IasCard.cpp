#include "IasCard.h"

#include "CompactAttributes.h"
#include "Tlv.h"
#include "WrittenKeys.h"

#include <algorithm>
#include <initializer_list>
#include <stdexcept>
#include <tuple>
#include <utility>

namespace test {

namespace {

// Bits of a command's class.
constexpr std::uint8_t kLogicalChannel = 0x03;
constexpr std::uint8_t kProtected = 0x0c;
constexpr std::uint8_t kChained = 0x10;

// Control reference templates, as a security environment has them.
constexpr std::uint8_t kAuthentication = 0xa4;
constexpr std::uint8_t kSignature = 0xb6;
constexpr std::uint8_t kConfidentiality = 0xb8;

constexpr std::uint32_t kPinObject = 0xa0;
constexpr std::uint32_t kPinState = 0xdf21;
const Bytes kDataObjects = {0x70};
const Bytes kFreeMemory = {0xdf, 0x35};
constexpr unsigned kTemplateName = 0xdfa5; // no tag, but the name of a whole template

// How commands say which data object they mean: with a template that begins with a reference.
// Behind that, within the template or after it, stands what they want with the object.
struct NamedData {
    std::uint32_t tag;
    Bytes reference;
    Bytes rest;

    Bytes Name() const { return Encode(tag, reference); }
};

NamedData SplitName(Bytes data) {
    Tlv object = TakeTlv(data);
    const Tlv reference = TakeTlv(object.value);
    Append(object.value, data);
    return {object.tag, Encode(reference.tag, reference.value), object.value};
}

// The halves of a key pair have names of their own.
constexpr std::uint8_t kPublicHalf = 0x83;
constexpr std::uint8_t kPrivateHalf = 0x84;

Bytes NameOfKey(std::uint8_t half, std::uint8_t reference) {
    return Encode(kSignature, Encode(half, {reference}));
}

bool IsOfApplication(const Bytes& name) {
    constexpr std::uint8_t kEnvironment = 0x7b;
    return name.front() == kSignature || name.front() == kEnvironment;
}

Bytes Slice(const Bytes& bytes, std::size_t offset, std::size_t length) {
    const auto start = bytes.begin() + offset;
    return {start, start + std::min(length, bytes.size() - offset)};
}

Bytes TagOf(const FileCard::Command& command) {
    return command.p1 == 0 ? Bytes{command.p2} : Bytes{command.p1, command.p2};
}

// Proprietary commands may have a bit of their own for it.
bool IsProtected(const FileCard::Command& command) {
    constexpr std::uint8_t kProprietary = 0x80;
    constexpr std::uint8_t kProprietaryProtected = 0x84;
    return (command.cla & kProtected) == kProtected ||
           (command.cla & (kProprietary | kProtected)) == kProprietaryProtected;
}

} // namespace

IasCard::IasCard(Interface interface)
    : FileCard(interface == Interface::Contact ? kContactAtr : kContactlessAtr),
      m_interface(interface) {
    SetFreeMemory(0x8000);
}

std::shared_ptr<IasCard> IasCard::Issued(Interface interface) {
    const Bytes limits = FromHex("0202ffff 0202ffff 020101");
    Bytes application = Encode(0x4f, FromHex(kApplication));
    Append(application, FromHex("5004 54657374 5102 5015"));
    Bytes counted(4096);
    for (std::size_t i = 0; i < counted.size(); ++i)
        counted[i] = static_cast<std::uint8_t>(i ^ i >> 8);

    auto card = std::make_shared<IasCard>(interface);
    card->AddFile("2f00", Encode(0x61, application));
    card->AddFile("2f01", Encode(0x7f66, limits));
    card->AddApplication("5015", FromHex(kApplication));
    card->AddFile("50154401", counted);
    card->AddFile("50154402", FromHex("0102030405"));
    card->AddFile("50154403", FromHex("0102030405"));
    card->SetPin(kPin, "1234", "12345678");
    card->Protect("50154402", kPin);
    card->DemandChannel("50154403");
    card->AddKey(kRsaKey, TestRsaKey(), kPin);
    card->AddKey(kEcKey, TestEcKey(), kPin);
    card->SetData("7f66", limits);
    card->SetData("7b03800101", FromHex("a406 950108 830101"));
    return card;
}

void IasCard::BeginApplication(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_applications.push_back(path);
}

void IasCard::AddKey(std::uint8_t reference, const Key& key,
                     std::optional<std::uint8_t> pinReference) {
    SetPublicKey(kSignature, reference, PublicKeyObjects(key));
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys[{m_applications.back(), reference}] = {key, {pinReference}};
}

void IasCard::AddKeyContainer(std::uint8_t reference, const Key& kind, std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys[{m_applications.back(), reference}] = {nullptr, {pinReference}, {pinReference}, kind};
    m_data[NewPlaceOf(NameOfKey(kPublicHalf, reference))] = {};
}

void IasCard::ProtectKeyFromChanges(std::uint8_t reference, std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.at({m_applications.back(), reference}).toChange.pin = pinReference;
}

void IasCard::DemandPinEachTime(std::uint8_t reference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.at({m_applications.back(), reference}).needsPinEachTime = true;
}

void IasCard::SetPublicKey(std::uint8_t tag, std::uint8_t reference, const Bytes& objects) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_data[NewPlaceOf(Encode(tag, Encode(0x83, {reference})))] = Encode(0x7f49, objects);
}

void IasCard::SetData(const std::string& name, const Bytes& content) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_data[NewPlaceOf(FromHex(name))] = content;
}

void IasCard::DemandChannel(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    Entry& file = EntryAt(path);
    file.toRead.isChannelNeeded = file.toChange.isChannelNeeded = true;
}

void IasCard::DemandChannelForKey(std::uint8_t reference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.at({m_applications.back(), reference}).condition.isChannelNeeded = true;
}

void IasCard::SetAttributes(const std::string& path, const Bytes& contact,
                            const Bytes& contactless) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    Entry& file = EntryAt(path);
    file.attributes = contact;
    const bool isContactless = m_interface == Interface::Contactless;
    file.contactlessAttributes =
        isContactless && contactless.empty() ? WithChannel(contact) : contactless;
}

void IasCard::SetFreeMemory(std::uint16_t size) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_data[NewPlaceOf(kFreeMemory)] = BigEndian(size, 2);
}

void IasCard::DemandChannelForApplet() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_applets.DemandChannel();
    m_applets.Reset();
}

void IasCard::DemandCsd(const Bytes& csd) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_applets.DemandCsd(csd);
    m_applets.Reset();
}

void IasCard::SetTransportPin(const std::string& pin) {
    SetPin(kTransportPin, pin, pin);
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isInTransport = true;
}

void IasCard::AddHandshake(std::shared_ptr<Handshake> handshake) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_handshakes.push_back(std::move(handshake));
}

void IasCard::OpenChannel(const SecureChannel& channel) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_channel = std::make_shared<SecureChannel>(channel);
    m_isTerminalKnown = true;
}

bool IasCard::HasChannel() const {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return m_channel != nullptr;
}

void IasCard::Reset() {
    FileCard::Reset();
    const std::lock_guard<std::mutex> lock(m_mutex);
    for (const auto& handshake : m_handshakes)
        handshake->Reset();
    m_applets.Reset();
    m_channel.reset();
    m_environment.clear();
    m_digest.reset();
    m_chain.reset();
    m_answer.reset();
}

// ---- From the reader to Execute and back ----

IasCard::Answer IasCard::Handle(const Command& part) {
    Require((part.cla & kLogicalChannel) == 0, 0x6881);
    if (part.ins == 0xc0) {
        Require(m_answer.has_value(), 0x6985);
        return Send(part.expected);
    }
    m_answer.reset();
    if (!IsProtected(part)) {
        Require((part.cla & kProtected) == 0, 0x6882);
        if (m_channel && !m_channel->Allows(part))
            m_channel.reset();
        m_answer = Run(part);
        return Send(part.expected);
    }
    const bool isWhole = m_channel && m_channel->HasProtectedParts();
    const std::optional<Command> command = isWhole ? part : Join(part);
    if (!command)
        return {0x9000};
    m_answer = RunProtected(*command);
    return Send(part.expected);
}

// The whole command once its last part is there.
std::optional<IasCard::Command> IasCard::Join(const Command& part) {
    // There the bit tells that the authentication goes on: each command has an answer.
    constexpr std::uint8_t kGeneralAuthenticate = 0x86;
    if (part.ins == kGeneralAuthenticate)
        return part;
    const auto header = [](const Command& command) {
        return std::tuple(command.cla, command.ins, command.p1, command.p2, command.cameByChannel);
    };
    Command whole = part;
    whole.cla &= static_cast<std::uint8_t>(~kChained);
    if (const auto before = std::exchange(m_chain, std::nullopt)) {
        Require(header(*before) == header(whole), 0x6883);
        whole.data = before->data;
        Append(whole.data, part.data);
    }
    if ((part.cla & kChained) == 0)
        return whole;
    m_chain = whole;
    return std::nullopt;
}

IasCard::Answer IasCard::Run(const Command& part) {
    try {
        const std::optional<Command> command = Join(part);
        return {0x9000, command ? Execute(*command) : Bytes()};
    } catch (const Failure& failure) {
        return failure;
    } catch (const std::invalid_argument&) {
        return {0x6a80};
    }
}

IasCard::Answer IasCard::RunProtected(const Command& command) {
    const std::shared_ptr<SecureChannel> channel = m_channel;
    try {
        if (!channel)
            throw std::invalid_argument("no channel");
        Command inner = channel->Unwrap(command);
        inner.cla &= static_cast<std::uint8_t>(~kProtected);
        return channel->Wrap(Run(inner), inner);
    } catch (const std::invalid_argument&) {
        m_channel.reset();
        throw Failure{0x6988};
    }
}

// As much of the answer as the terminal takes now.
IasCard::Answer IasCard::Send(std::size_t expected) {
    Answer part = {m_answer->status, Slice(m_answer->data, 0, expected)};
    const std::size_t left = m_answer->data.size() - part.data.size();
    if (left == 0) {
        m_answer.reset();
        return part;
    }
    m_answer->data = Slice(m_answer->data, part.data.size(), left);
    part.status = static_cast<std::uint16_t>(0x6100 | (left > 0xff ? 0 : left));
    return part;
}

std::optional<IasCard::Answer> IasCard::ShakeHands(const Command& command) {
    for (const auto& handshake : m_handshakes) {
        const std::optional<Answer> answer = handshake->Execute(command);
        if (!answer)
            continue;
        if (const auto channel = handshake->TakeChannel()) {
            m_channel = std::make_shared<SecureChannel>(*channel);
            m_isTerminalKnown = handshake->IsTerminalKnown();
        }
        return answer;
    }
    return std::nullopt;
}

Bytes IasCard::Execute(const Command& command) {
    if (const std::optional<Answer> answer = ShakeHands(command)) {
        if (answer->status != 0x9000)
            throw Failure{*answer};
        return answer->data;
    }
    if (command.cla == 0x80 && command.ins == 0x32)
        return VerifyCsd(command);
    Require(command.cla == 0, 0x6e00);
    CheckApplet(command);
    switch (command.ins) {
    case 0x20:
    case 0x21:
        return Verify(command);
    case 0x22:
        return ManageEnvironment(command);
    case 0x2a:
        return PerformOperation(command);
    case 0x46:
        return MakeKeyPair(command);
    case 0x82:
    case 0x86:
        throw Failure{0x6985}; // parts of a handshake that nobody has begun
    case 0x88:
        return Authenticate(command);
    case 0xa4:
        return Select(command);
    case 0xa6:
        return TellApplet(command.expected);
    case 0xb0:
        return ReadBinary(command);
    case 0xb1:
        return ReadObject(command);
    case 0xca:
    case 0xcb:
        return GetData(command);
    case 0xd7:
        return UpdateObject(command);
    case 0xda:
    case 0xdb:
        return PutData(command);
    case 0xe0:
        return Create(command);
    case 0xe4:
        return Delete(command);
    default:
        return FileCard::Execute(command);
    }
}

// ---- Applets ----

// Of a card whose applet isn't selected terminals can ask only what gets them there.
void IasCard::CheckApplet(const Command& command) const {
    const auto isOneOf = [&](std::initializer_list<std::uint8_t> instructions) {
        return std::count(instructions.begin(), instructions.end(), command.ins) != 0;
    };
    const bool readsSelected = command.ins == 0xb0 && command.p1 < 0x80;
    Require(m_applets.IsIasSelected() || readsSelected || isOneOf({0x20, 0x82, 0x86, 0xa4, 0xa6}),
            0x6d00);
}

Bytes IasCard::Select(const Command& command) {
    const Bytes& name = command.data;
    if (command.p1 != 0x04) {
        const bool isMasterFile = name.empty() || name == FromHex("3f00");
        Require(!isMasterFile || !m_isInTransport, 0x6d00);
        Require(isMasterFile || m_applets.IsIasSelected() || name == FromHex("011c"), 0x6a82);
        return SelectFile(command);
    }
    // Some channels leave selection by name unprotected.
    const std::uint16_t status = m_applets.Check(name, m_channel != nullptr);
    Require(status == 0x9000, status);
    Command selection = command;
    if (name.empty() || name == Applets::Ias() || name == Applets::Other()) {
        selection.p1 = 0;
        selection.data.clear();
    }
    const Bytes answer = SelectFile(selection);
    m_applets.Select(name);
    return answer;
}

// Another application knows nothing of the keys that were chosen in this one.
Bytes IasCard::SelectFile(const Command& command) {
    const std::string before = Application();
    const Bytes answer = FileCard::Execute(command);
    if (Application() != before)
        m_environment.clear();
    return answer;
}

Bytes IasCard::TellApplet(std::size_t expected) const {
    Require(!m_applets.Selected().empty(), 0x6a88);
    const Bytes answer = Joined({Bytes(8), m_applets.Selected()});
    constexpr std::size_t kAnyByChannel = 65536;
    Require(expected == answer.size() || expected == kAnyByChannel, 0x6c00 | answer.size());
    return answer;
}

Bytes IasCard::Verify(const Command& command) {
    const Bytes answer = FileCard::Execute(command);
    m_isInTransport = m_isInTransport && !IsVerified(kTransportPin);
    return answer;
}

Bytes IasCard::VerifyCsd(const Command& command) {
    const std::uint16_t status = m_applets.VerifyCsd(command.data);
    Require(status == 0x9000, status);
    return {};
}

// ---- What files allow ----

Bytes IasCard::AttributesOf(const Entry& file) {
    // They name the security environment with the number of the PIN.
    const auto byteOf = [](const Condition& condition) -> std::uint8_t {
        const auto& [pin, isChannelNeeded] = condition;
        if (!pin && !isChannelNeeded)
            return ConditionByte::Always;
        return (pin ? ConditionByte::User | (*pin & ConditionByte::Environment) : 0x01) |
               (isChannelNeeded ? ConditionByte::Channel : 0) |
               (pin && isChannelNeeded ? ConditionByte::All : 0);
    };
    return file.attributes.value_or(
        Bytes{Access::Read | Access::Update, byteOf(file.toChange), byteOf(file.toRead)});
}

Bytes IasCard::ContactlessAttributesOf(const Entry& file) const {
    const bool areOwn = file.attributes || m_interface == Interface::Contact;
    return areOwn ? file.contactlessAttributes : WithChannel(AttributesOf(file));
}

void IasCard::CheckAccess(const Entry& file, bool isChange, const Command& command) const {
    CheckAttributes(file, isChange ? Access::Update : Access::Read, command);
}

void IasCard::CheckAttributes(const Entry& file, std::uint8_t access,
                              const Command& command) const {
    Bytes attributes;
    if (m_interface == Interface::Contactless)
        attributes = ContactlessAttributesOf(file);
    if (attributes.empty())
        attributes = AttributesOf(file);
    Require(IsMet(ConditionOf(attributes, access), command), 0x6982);
}

bool IasCard::IsMet(std::uint8_t condition, const Command& command) const {
    constexpr std::uint8_t kKnowledge = 0x08;
    constexpr std::uint8_t kExternalAuthentication = 0x80;
    const std::uint8_t environment = condition & ConditionByte::Environment;
    if (condition == ConditionByte::Always)
        return true;
    if (condition == ConditionByte::Never || environment == 0)
        return false;
    const auto hasUser = [&] {
        const std::vector<std::uint8_t> pins = KeysIn(environment, kKnowledge);
        return std::any_of(pins.begin(), pins.end(), [&](auto pin) { return IsVerified(pin); });
    };
    const auto hasTerminal = [&] {
        return command.cameByChannel && m_isTerminalKnown &&
               !KeysIn(environment, kExternalAuthentication).empty();
    };
    std::vector<bool> parts;
    if ((condition & ConditionByte::User) != 0)
        parts.push_back(hasUser());
    if ((condition & ConditionByte::Terminal) != 0)
        parts.push_back(hasTerminal());
    if ((condition & ConditionByte::Channel) != 0)
        parts.push_back(command.cameByChannel);
    const auto met = std::count(parts.begin(), parts.end(), true);
    return (condition & ConditionByte::All) != 0 ? met == std::ptrdiff_t(parts.size()) : met != 0;
}

// The references of the keys or PINs that the environment names for that use.
std::vector<std::uint8_t> IasCard::KeysIn(std::uint8_t environment, std::uint8_t usage) const {
    std::vector<std::uint8_t> keys;
    const auto found = m_data.find(PlaceOf(Encode(0x7b, Encode(0x80, {environment}))));
    if (found == m_data.end())
        return keys;
    for (const Tlv& object : ReadTlvs(found->second)) {
        const Bytes qualifier = ValueOf(0x95, object.value);
        if (object.tag == kAuthentication && !qualifier.empty() && (qualifier[0] & usage) != 0)
            keys.push_back(ReadTlvs(object.value).back().value.back());
    }
    return keys;
}

// ---- Files ----

Bytes IasCard::ControlInformation(const Bytes& id, const Entry& entry) const {
    Bytes information;
    if (!entry.isFolder)
        Append(information, Encode(0x80, BigEndian(entry.content.size(), 2)));
    Append(information, Encode(0x82, {static_cast<std::uint8_t>(entry.isFolder ? 0x38 : 0x01)}));
    Append(information, Encode(0x83, id));
    if (!entry.isFolder)
        Append(information, Encode(0x88, {static_cast<std::uint8_t>(id.back() << 3)}));
    Append(information, FromHex("8a0105"));
    const Bytes contact = AttributesOf(entry);
    if (!contact.empty())
        Append(information, Encode(0x8c, contact));
    const Bytes contactless = ContactlessAttributesOf(entry);
    if (!contactless.empty())
        Append(information, Encode(0x9c, contactless));
    if (!entry.name.empty())
        Append(information, Encode(0x84, entry.name));
    return information;
}

Bytes IasCard::Create(const Command& command) {
    CheckAttributes(Folder(), Access::CreateWithin, command);
    const Bytes information = ValueOf(0x62, command.data);
    const Bytes exactSize = ValueOf(0x80, information);
    const std::size_t size = NumberIn(exactSize.empty() ? ValueOf(0x81, information) : exactSize);
    Require(ValueOf(0x82, information) == Bytes{0x01} && size != 0, 0x6a80);
    const std::size_t free = NumberIn(m_data.at(PlaceOf(kFreeMemory)));
    Require(size <= free, 0x6a84);
    Entry& file = CreateFile(ValueOf(0x83, information));
    file.content.resize(size);
    file.attributes = ValueOf(0x8c, information);
    file.contactlessAttributes = ValueOf(0x9c, information);
    m_data[PlaceOf(kFreeMemory)] = BigEndian(free - size, 2);
    return {};
}

Bytes IasCard::Delete(const Command& command) {
    Require(command.data.empty(), 0x6a80);
    const Entry& file = SelectedFile();
    CheckAttributes(file, Access::Delete, command);
    CheckAttributes(Folder(), Access::DeleteWithin, command);
    const std::size_t free = NumberIn(m_data.at(PlaceOf(kFreeMemory))) + file.content.size();
    m_data[PlaceOf(kFreeMemory)] = BigEndian(std::min<std::size_t>(free, 0xffff), 2);
    DeleteSelectedFile();
    return {};
}

// The end of a file is no reason for a warning here.
Bytes IasCard::ReadBinary(const Command& command) {
    try {
        return FileCard::Execute(command);
    } catch (const Failure& failure) {
        if (failure.status != 0x6282)
            throw;
        return failure.data;
    }
}

Bytes IasCard::ReadObject(const Command& command) {
    constexpr std::size_t kSmallestObject = 2;
    Require(command.expected >= kSmallestObject, 0x6700);
    const std::size_t offset = NumberIn(ValueOf(0x54, command.data));
    const Bytes& content = Open(command.p1 << 8 | command.p2, offset, command);
    Bytes part = Slice(content, offset, command.expected);
    const std::size_t length = Encode(0x53, part).size();
    if (length > command.expected)
        part.resize(part.size() - (length - command.expected));
    return Encode(0x53, part);
}

Bytes IasCard::UpdateObject(const Command& command) {
    const std::vector<Tlv> objects = ReadTlvs(command.data);
    Require(objects.size() == 2 && objects[0].tag == 0x54 &&
                (objects[1].tag == 0x52 || objects[1].tag == 0x53),
            0x6a80);
    const std::size_t offset = NumberIn(objects[0].value);
    Write(objects[1].value, Open(command.p1 << 8 | command.p2, offset, command), offset);
    return {};
}

// ---- Data objects ----

const std::string& IasCard::Application() const {
    const auto found = std::find(m_applications.begin(), m_applications.end(), FolderPath());
    return found == m_applications.end() ? m_applications.front() : *found;
}

IasCard::DataPlace IasCard::PlaceOf(const Bytes& name) const {
    return {IsOfApplication(name) ? Application() : "", name};
}

IasCard::DataPlace IasCard::NewPlaceOf(const Bytes& name) const {
    return {IsOfApplication(name) ? m_applications.back() : "", name};
}

Bytes IasCard::DataOf(const Bytes& name) const {
    const auto found = m_data.find(PlaceOf(name));
    const std::optional<int> tries =
        name.front() == kPinObject ? TriesLeft(name.back()) : std::nullopt;
    Require(found != m_data.end() || tries, 0x6a88);
    const Bytes content = found != m_data.end() ? found->second : Bytes();
    if (!tries)
        return content;
    Bytes state = ValueOf(kPinState, content);
    state.resize(std::max<std::size_t>(state.size(), 4));
    state.front() = static_cast<std::uint8_t>(*tries);
    return Merge(content, Encode(kPinState, state));
}

Bytes IasCard::GetData(const Command& command) const {
    const unsigned place = command.p1 << 8 | command.p2;
    if (command.ins == 0xca) {
        const Bytes content = DataOf(TagOf(command));
        return place == kTemplateName ? content : Encode(place, content);
    }
    if (place == 0x3fff) {
        const Bytes objects = Encode(kDataObjects.front(), DataOf(kDataObjects));
        const Bytes picked = Pick(objects, ValueOf(0x4d, command.data));
        Require(!picked.empty(), 0x6a88);
        return picked;
    }
    Require(place == 0x00ff, 0x6a86);
    const NamedData wanted = SplitName(command.data);
    const Bytes content = DataOf(wanted.Name());
    const Bytes picked = wanted.rest.empty() ? content : Pick(content, wanted.rest);
    Require(!picked.empty(), 0x6a88);
    const bool isWithin = wanted.tag == kPinObject;
    Bytes answer = isWithin ? wanted.reference : wanted.Name();
    Append(answer, picked);
    return isWithin ? Encode(wanted.tag, answer) : answer;
}

Bytes IasCard::PutData(const Command& command) {
    const unsigned place = command.p1 << 8 | command.p2;
    if (command.ins == 0xda) {
        DataOf(TagOf(command));
        m_data[PlaceOf(TagOf(command))] = command.data;
    } else if (place == 0x3fff) {
        const bool isWrapped =
            !command.data.empty() && command.data.front() == kDataObjects.front();
        const Bytes update = isWrapped ? ValueOf(kDataObjects.front(), command.data) : command.data;
        m_data[PlaceOf(kDataObjects)] = Merge(DataOf(kDataObjects), update);
    } else {
        Require(place == 0x00ff, 0x6a86);
        const NamedData changed = SplitName(command.data);
        if (changed.tag == kSignature) {
            PutKeyPart(changed.reference.front(), changed.reference.back(), changed.rest, command);
            return {};
        }
        m_data[PlaceOf(changed.Name())] = Merge(DataOf(changed.Name()), changed.rest);
    }
    return {};
}

// ---- Key pairs ----

IasCard::PrivateKey& IasCard::ContainerOf(std::uint8_t reference, const Command& command) {
    const auto found = m_keys.find({Application(), reference});
    Require(found != m_keys.end(), 0x6a88);
    Check(found->second.toChange, command);
    return found->second;
}

// The card has a key again when all parts of both halves fit.
void IasCard::PutKeyPart(std::uint8_t half, std::uint8_t reference, const Bytes& part,
                         const Command& command) {
    constexpr std::uint32_t kPrivateParts = 0x7f48;
    constexpr std::uint32_t kPublicParts = 0x7f49;
    PrivateKey& container = ContainerOf(reference, command);
    const bool isPrivate = half == kPrivateHalf;
    Bytes& publicKey = m_data[PlaceOf(NameOfKey(kPublicHalf, reference))];
    const Bytes update = ValueOf(isPrivate ? kPrivateParts : kPublicParts, part);
    const Bytes merged =
        Merge(isPrivate ? container.parts : ValueOf(kPublicParts, publicKey), update);
    Require(!update.empty() && CanBePartsOf(container.kind, update, ValueOf(0x06, merged)), 0x6a80);
    if (isPrivate)
        container.parts = merged;
    else
        publicKey = Encode(kPublicParts, merged);
    container.key = KeyFrom(container.parts, ValueOf(kPublicParts, publicKey));
}

// Of the size and on the curve of the pair that was there before.
Bytes IasCard::MakeKeyPair(const Command& command) {
    Require(command.p1 == 0x02, 0x6a86);
    PrivateKey& container = ContainerOf(command.p2, command);
    Bytes& publicKey = m_data[PlaceOf(NameOfKey(kPublicHalf, command.p2))];
    const Bytes before = ValueOf(0x7f49, publicKey);
    if (EVP_PKEY_get_base_id(container.kind.get()) == EVP_PKEY_RSA) {
        const Bytes exponent = ValueOf(0x82, ValueOf(0x7f49, command.data));
        const std::size_t bits = 8 * ValueOf(0x81, before).size();
        Require(bits != 0, 0x6985);
        container.key = MakeRsaKey(bits, exponent, m_madeKeys++);
    } else {
        Require(!before.empty(), 0x6985);
        container.key = MakeEcKey(ValueOf(0x06, before));
    }
    container.parts.clear();
    publicKey = Encode(0x7f49, Merge(before, PublicKeyObjects(container.key)));
    return {};
}

// ---- Use of keys ----

Bytes IasCard::ManageEnvironment(const Command& command) {
    switch (command.p1 & 0x0f) {
    case 0x01:
        if (command.p2 == kSignature || command.p2 == kConfidentiality)
            KeyOf(command.p2, command.data);
        m_environment[command.p2] = command.data;
        break;
    case 0x03: {
        const Bytes name = Encode(0x7b, Encode(0x80, {command.p2}));
        const std::vector<Tlv> templates = ReadTlvs(DataOf(name));
        m_environment.clear();
        for (const Tlv& object : templates)
            m_environment[static_cast<std::uint8_t>(object.tag)] = object.value;
        break;
    }
    default:
        throw Failure{0x6a86};
    }
    m_digest.reset();
    return {};
}

IasCard::KeyUse IasCard::KeyOf(std::uint8_t tag, const Bytes& environment) const {
    const Bytes reference = ValueOf(0x84, environment);
    const Bytes algorithm = ValueOf(0x80, environment);
    Require(reference.size() == 1 && algorithm.size() == 1, 0x6a80);
    const auto found = m_keys.find({Application(), reference.front()});
    Require(found != m_keys.end() && found->second.key, 0x6a88);
    const KeyUse use = {found->second, CardAlgorithm(algorithm.front())};
    Require(use.algorithm.Fits(use.key.key) && use.algorithm.Signs() == (tag != kConfidentiality),
            0x6a80);
    return use;
}

IasCard::KeyUse IasCard::CurrentKey(std::uint8_t tag, const Command& command) const {
    const auto environment = m_environment.find(tag);
    Require(environment != m_environment.end(), 0x6985);
    const KeyUse use = KeyOf(tag, environment->second);
    Check(use.key.condition, command);
    return use;
}

Bytes IasCard::PerformOperation(const Command& command) {
    switch (command.p1 << 8 | command.p2) {
    case 0x90a0:
        return TakeDigest(command);
    case 0x9e9a:
        return Sign(command);
    case 0x8086:
        return Decipher(command);
    default:
        throw Failure{0x6a86};
    }
}

// A digest, or what the terminal has of it and the rest of the message.
Bytes IasCard::TakeDigest(const Command& command) {
    const KeyUse use = CurrentKey(kSignature, command);
    const std::vector<Tlv> objects = ReadTlvs(command.data);
    Require(!objects.empty() && objects.size() <= 2 && objects.front().tag == 0x90 &&
                objects.back().tag == (objects.size() == 1 ? 0x90 : 0x80),
            0x6a80);
    const Bytes& digest = objects.front().value;
    m_digest =
        objects.size() == 1 ? digest : use.algorithm.FinishDigest(digest, objects.back().value);
    return {};
}

Bytes IasCard::Sign(const Command& command) {
    const KeyUse use = CurrentKey(kSignature, command);
    const std::optional<Bytes> before = std::exchange(m_digest, std::nullopt);
    Require(before || !command.data.empty(), 0x6985);
    if (use.key.needsPinEachTime)
        ForgetVerified(*use.key.condition.pin);
    return use.algorithm.Sign(use.key.key, command.data.empty() ? *before : command.data);
}

Bytes IasCard::Authenticate(const Command& command) {
    const KeyUse use = CurrentKey(kAuthentication, command);
    Require(!command.data.empty(), 0x6700);
    return use.algorithm.Sign(use.key.key, command.data);
}

// The first byte tells what follows: a cryptogram of RSA, or a point of the key's curve.
Bytes IasCard::Decipher(const Command& command) {
    const KeyUse use = CurrentKey(kConfidentiality, command);
    const bool isRsa = EVP_PKEY_get_base_id(use.key.key.get()) == EVP_PKEY_RSA;
    Require(!command.data.empty() && command.data.front() == (isRsa ? 0x81 : 0x00), 0x6a80);
    return use.algorithm.Decipher(use.key.key, Slice(command.data, 1, command.data.size()));
}

} // namespace test
