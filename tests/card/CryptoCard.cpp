/*
 * Answers card commands with keys, data objects and secure channels on top of a file system.
 * Handle sends GET RESPONSE straight to Send and protected commands to RunProtected for
 * unwrapping; the plain or inner command reaches Run, which joins chains and calls Execute. The
 * answer waits in m_answer until Send has handed it out in pieces. Using a key takes two steps:
 * ManageEnvironment stores a template by its tag, then CurrentKey finds the key through it. The
 * setup methods lock m_mutex and put keys into the application begun last, while commands look in
 * the selected one.
 */
#include "CryptoCard.h"

#include "CompactAttributes.h"
#include "Tlv.h"
#include "WrittenKeys.h"

#include <algorithm>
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
    // What follows the reference within the template comes first, then what follows the template.
    // b6 03 83 01 01 7f 49 ... gives tag b6, reference 83 01 01 and a rest that starts with 7f 49.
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
    // Such names are kept apart for each application, others are shared. The name mustn't be
    // empty, as front() reads it.
    return name.front() == kSignature || name.front() == kEnvironment;
}

Bytes TagOf(const FileCard::Command& command) {
    return command.p1 == 0 ? Bytes{command.p2} : Bytes{command.p1, command.p2};
}

// Proprietary commands may have a bit of their own for it.
bool IsProtected(const FileCard::Command& command) {
    constexpr std::uint8_t kProprietary = 0x80;
    constexpr std::uint8_t kProprietaryProtected = 0x84;
    // Class 0c is protected, and so is 84. Class 04 is not: Handle refuses it with 6882.
    return (command.cla & kProtected) == kProtected ||
           (command.cla & (kProprietary | kProtected)) == kProprietaryProtected;
}

} // namespace

void CryptoCard::BeginApplication(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_applications.push_back(path);
}

void CryptoCard::AddKey(std::uint8_t reference, const Key& key,
                        std::optional<std::uint8_t> pinReference) {
    // Comes before the lock because SetPublicKey takes the same mutex, which one thread can't lock
    // twice.
    SetPublicKey(kSignature, reference, PublicKeyObjects(key));
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys[{m_applications.back(), reference}] = {key, {pinReference}};
}

void CryptoCard::AddKeyContainer(std::uint8_t reference, const Key& kind,
                                 std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    // With no key to copy it from, kind has to be given; PutKeyPart and MakeKeyPair take from it
    // what fits here. The PIN guards both use and change.
    m_keys[{m_applications.back(), reference}] = {nullptr, {pinReference}, {pinReference}, kind};
    m_data[NewPlaceOf(NameOfKey(kPublicHalf, reference))] = {};
    m_madeKeys = 0;
}

void CryptoCard::ProtectKeyFromChanges(std::uint8_t reference, std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.at({m_applications.back(), reference}).toChange.pin = pinReference;
}

void CryptoCard::DemandPinEachTime(std::uint8_t reference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    // The key must have a PIN, since Sign reads it from the condition without asking.
    m_keys.at({m_applications.back(), reference}).needsPinEachTime = true;
}

void CryptoCard::SetPublicKey(std::uint8_t tag, std::uint8_t reference, const Bytes& objects) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_data[NewPlaceOf(Encode(tag, Encode(0x83, {reference})))] = Encode(0x7f49, objects);
}

void CryptoCard::SetData(const std::string& name, const Bytes& content) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_data[NewPlaceOf(FromHex(name))] = content;
}

void CryptoCard::DemandChannel(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    Entry& file = EntryAt(path);
    file.toRead.isChannelNeeded = file.toChange.isChannelNeeded = true;
}

void CryptoCard::DemandChannelForChanges(const std::string& path) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    EntryAt(path).toChange.isChannelNeeded = true;
}

void CryptoCard::DemandChannelForKey(std::uint8_t reference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.at({m_applications.back(), reference}).condition.isChannelNeeded = true;
}

void CryptoCard::AddHandshake(std::shared_ptr<Handshake> handshake) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_handshakes.push_back(std::move(handshake));
}

void CryptoCard::OpenChannel(const SecureChannel& channel) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_channel = std::make_shared<SecureChannel>(channel);
    m_isTerminalKnown = true;
}

bool CryptoCard::HasChannel() const {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return m_channel != nullptr;
}

// Ends what a terminal has under way, such as its channel, handshakes, digest and chain. Keys and
// data objects stay, with the changes that commands have made.
void CryptoCard::ForgetSession() {
    FileCard::ForgetSession();
    for (const auto& handshake : m_handshakes)
        handshake->Reset();
    m_channel.reset();
    m_environment.clear();
    m_digest.reset();
    m_message.clear();
    m_chain.reset();
    m_answer.reset();
}

Bytes CryptoCard::AttributesOf(const Entry& file) {
    const auto byteOf = [](const Condition& condition) -> std::uint8_t {
        const auto& [pin, isChannelNeeded, isNever] = condition;
        if (isNever)
            return ConditionByte::Never;
        if (!pin && !isChannelNeeded)
            return ConditionByte::Always;
        // PIN 1 alone gives 11, a channel alone 41 and both together d1, where the All bit demands
        // the two at once. Without a PIN the environment number is 1.
        return (pin ? ConditionByte::User | (*pin & ConditionByte::Environment) : 0x01) |
               (isChannelNeeded ? ConditionByte::Channel : 0) |
               (pin && isChannelNeeded ? ConditionByte::All : 0);
    };
    // Update has the higher access bit, so its condition comes before that of reading. Attributes
    // set on the file itself take precedence.
    return file.attributes.value_or(
        Bytes{Access::Read | Access::Update, byteOf(file.toChange), byteOf(file.toRead)});
}

// ---- From the reader to Execute and back ----

CryptoCard::Answer CryptoCard::Handle(const Command& part) {
    Require((part.cla & kLogicalChannel) == 0, 0x6881);
    // Stands before the reset below, which would throw away the very data that GET RESPONSE
    // fetches.
    if (part.ins == 0xc0) {
        Require(m_answer.has_value(), 0x6985);
        return Send(part);
    }
    m_answer.reset();
    if (!IsProtected(part)) {
        Require((part.cla & kProtected) == 0, 0x6882);
        // A plain command that the channel doesn't allow ends the channel but is still carried
        // out, now without it.
        if (m_channel && !m_channel->Allows(part))
            m_channel.reset();
        m_answer = Run(part);
        return Send(part);
    }
    // Either each part of a chain is protected, and Run joins the parts after unwrapping, or the
    // chain is protected as a whole, and its parts must be joined before.
    const bool isWhole = m_channel && m_channel->HasProtectedParts();
    const std::optional<Command> command = isWhole ? part : Join(part);
    if (!command)
        return {0x9000};
    m_answer = RunProtected(*command);
    return Send(part);
}

// The whole command once its last part is there.
std::optional<CryptoCard::Command> CryptoCard::Join(const Command& part) {
    // There the bit tells that the authentication goes on: each command has an answer.
    constexpr std::uint8_t kGeneralAuthenticate = 0x86;
    if (part.ins == kGeneralAuthenticate)
        return part;
    // What must be equal in all parts. The chain bit is off by then, so 10 db 3f ff and the last
    // part's 00 db 3f ff belong together.
    const auto header = [](const Command& command) {
        return std::tuple(command.cla, command.ins, command.p1, command.p2, command.cameByChannel);
    };
    Command whole = part;
    whole.cla &= static_cast<std::uint8_t>(~kChained);
    // The stored chain is taken out before the check, so a part that doesn't fit also drops the
    // parts before it.
    if (const auto before = std::exchange(m_chain, std::nullopt)) {
        Require(header(*before) == header(whole), 0x6883);
        whole.data = before->data;
        whole.cameInParts = true;
        Append(whole.data, part.data);
    }
    if ((part.cla & kChained) == 0)
        return whole;
    m_chain = whole;
    return std::nullopt;
}

// Turns failures into answers here, so that RunProtected can wrap them, too. If
// std::invalid_argument got out, RunProtected would take a malformed command for a broken channel
// and end it. A part with more to come gets 9000 and no data.
CryptoCard::Answer CryptoCard::Run(const Command& part) {
    try {
        const std::optional<Command> command = Join(part);
        return {0x9000, command ? Execute(*command) : Bytes()};
    } catch (const Failure& failure) {
        return failure;
    } catch (const std::invalid_argument&) {
        return {0x6a80};
    }
}

CryptoCard::Answer CryptoCard::RunProtected(const Command& command) {
    // This copy keeps the channel alive until the answer is wrapped, even when the command
    // replaces m_channel.
    const std::shared_ptr<SecureChannel> channel = m_channel;
    try {
        if (!channel)
            throw std::invalid_argument("no channel");
        Command inner = channel->Unwrap(command);
        // Execute takes only class 00. A chain bit stays: 1c becomes 10, which Join in Run still
        // needs.
        inner.cla &= static_cast<std::uint8_t>(~kProtected);
        return channel->Wrap(Run(inner), inner);
    } catch (const std::invalid_argument&) {
        m_channel.reset();
        throw Failure{m_manner.brokenChannel};
    }
}

// As much of the answer as the terminal takes now.
CryptoCard::Answer CryptoCard::Send(const Command& command) {
    const bool isUnasked = command.expected == 0 && m_manner.answersUnasked;
    // A command without Le has 0 here. By default it gets no data yet, only 61xx as a hint to
    // fetch them; with answersUnasked it gets up to 256 bytes at once.
    const std::size_t expected = isUnasked ? 256 : command.expected;
    Answer part = {m_answer->status, Slice(m_answer->data, 0, expected)};
    const std::size_t left = m_answer->data.size() - part.data.size();
    if (left == 0) {
        m_answer.reset();
        return part;
    }
    m_answer->data = Slice(m_answer->data, part.data.size(), left);
    // 600 bytes, with 256 expected each time, go out as 256 with 6100, 256 with 6158 and 88 with
    // the answer's own status. After the first piece 344 are left, too many for one byte, so it
    // says 00.
    part.status = static_cast<std::uint16_t>(0x6100 | (left > 0xff ? 0 : left));
    return part;
}

std::optional<Bytes> CryptoCard::ShakeHands(const Command& command) {
    for (const auto& handshake : m_handshakes) {
        const std::optional<Answer> answer = handshake->Execute(command);
        if (!answer)
            continue;
        // The channel is taken over before the status is looked at. An error is thrown, since the
        // return value has room only for data; nullopt means that no handshake knew the command.
        if (const auto channel = handshake->TakeChannel()) {
            m_channel = std::make_shared<SecureChannel>(*channel);
            m_isTerminalKnown = handshake->IsTerminalKnown();
        }
        if (answer->status != 0x9000)
            throw Failure{*answer};
        return answer->data;
    }
    return std::nullopt;
}

Bytes CryptoCard::Execute(const Command& command) {
    Require(command.cla == 0, 0x6e00);
    switch (command.ins) {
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
    case 0xca:
    case 0xcb:
        return GetData(command);
    case 0xda:
    case 0xdb:
        return PutData(command);
    default:
        return FileCard::Execute(command);
    }
}

// ---- Data objects ----

// Another application knows nothing of the keys that were chosen in this one.
Bytes CryptoCard::Select(const Command& command) {
    const std::string before = Application();
    const Bytes answer = FileCard::Execute(command);
    // Folders that aren't in m_applications count as the first application, so a move between them
    // keeps the environment.
    if (Application() != before)
        m_environment.clear();
    return answer;
}

const std::string& CryptoCard::Application() const {
    // Only the application's own folder matches, not one within it. The list starts with an empty
    // path and never shrinks, so front() exists.
    const auto found = std::find(m_applications.begin(), m_applications.end(), FolderPath());
    return found == m_applications.end() ? m_applications.front() : *found;
}

CryptoCard::DataPlace CryptoCard::PlaceOf(const Bytes& name) const {
    return {IsOfApplication(name) ? Application() : "", name};
}

CryptoCard::DataPlace CryptoCard::NewPlaceOf(const Bytes& name) const {
    return {IsOfApplication(name) ? m_applications.back() : "", name};
}

const Bytes* CryptoCard::FindData(const Bytes& name) const {
    const auto found = m_data.find(PlaceOf(name));
    return found != m_data.end() ? &found->second : nullptr;
}

void CryptoCard::ReplaceData(const Bytes& name, const Bytes& content) {
    m_data[PlaceOf(name)] = content;
}

Bytes CryptoCard::DataOf(const Bytes& name) const {
    const auto found = m_data.find(PlaceOf(name));
    // A PIN's name ends with its reference: a0 03 83 01 01 asks for PIN 1. Such an object exists
    // as soon as the PIN does, even without content.
    const std::optional<int> tries =
        name.front() == kPinObject ? TriesLeft(name.back()) : std::nullopt;
    Require(found != m_data.end() || tries, 0x6a88);
    const Bytes content = found != m_data.end() ? found->second : Bytes();
    if (!tries)
        return content;
    // The first byte is always the current number of tries, whatever is stored there. With nothing
    // stored and 3 tries left, the state is 03 00 00 00.
    Bytes state = ValueOf(kPinState, content);
    state.resize(std::max<std::size_t>(state.size(), 4));
    state.front() = static_cast<std::uint8_t>(*tries);
    return Merge(content, Encode(kPinState, state));
}

Bytes CryptoCard::GetData(const Command& command) const {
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
    // A PIN's answer is one a0 template with the reference and the objects in it. For other names
    // the objects follow the template: b6 03 83 01 01 7f 49 ...
    const bool isWithin = wanted.tag == kPinObject;
    Bytes answer = isWithin ? wanted.reference : wanted.Name();
    Append(answer, picked);
    return isWithin ? Encode(wanted.tag, answer) : answer;
}

Bytes CryptoCard::PutData(const Command& command) {
    const unsigned place = command.p1 << 8 | command.p2;
    if (command.ins == 0xda) {
        // Called for its failure alone: PUT DATA replaces objects but makes no new ones, so an
        // unknown tag gets 6a88.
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
        // Key halves go their own way, since private numbers are kept in the container and not in
        // m_data, where GET DATA reads. The reference 84 01 02 means half 84 of key 2.
        if (changed.tag == kSignature) {
            PutKeyPart(changed.reference.front(), changed.reference.back(), changed.rest, command);
            return {};
        }
        m_data[PlaceOf(changed.Name())] = Merge(DataOf(changed.Name()), changed.rest);
    }
    return {};
}

// ---- Key pairs ----

CryptoCard::PrivateKey& CryptoCard::ContainerOf(std::uint8_t reference, const Command& command) {
    const auto found = m_keys.find({Application(), reference});
    Require(found != m_keys.end(), 0x6a88);
    Check(found->second.toChange, command);
    return found->second;
}

// The card has a key again when all parts of both halves fit.
void CryptoCard::PutKeyPart(std::uint8_t half, std::uint8_t reference, const Bytes& part,
                            const Command& command) {
    constexpr std::uint32_t kPrivateParts = 0x7f48;
    constexpr std::uint32_t kPublicParts = 0x7f49;
    PrivateKey& container = ContainerOf(reference, command);
    const bool isPrivate = half == kPrivateHalf;
    Bytes& publicKey = m_data[PlaceOf(NameOfKey(kPublicHalf, reference))];
    const Bytes update = ValueOf(isPrivate ? kPrivateParts : kPublicParts, part);
    const Bytes merged =
        Merge(isPrivate ? container.parts : ValueOf(kPublicParts, publicKey), update);
    // Nothing is stored before this check, so a refused part leaves both halves as they were. The
    // curve is looked up in the merged parts, since a single part may come without it.
    Require(!update.empty() && CanBePartsOf(container.kind, update, ValueOf(0x06, merged)), 0x6a80);
    if (isPrivate)
        container.parts = merged;
    else
        publicKey = Encode(kPublicParts, merged);
    // Tried after each part. Until the halves fit, key is null and KeyOf answers 6a88, so a pair
    // that is half written can't be used.
    container.key = KeyFrom(container.parts, ValueOf(kPublicParts, publicKey));
    if (container.key != nullptr) // without the zeros that terminals write in front
        publicKey = Encode(
            kPublicParts, Merge(ValueOf(kPublicParts, publicKey), PublicKeyObjects(container.key)));
}

// Of the size and on the curve of the pair that was there before.
Bytes CryptoCard::MakeKeyPair(const Command& command) {
    Require(command.p1 == 0x02, 0x6a86);
    PrivateKey& container = ContainerOf(command.p2, command);
    Bytes& publicKey = m_data[PlaceOf(NameOfKey(kPublicHalf, command.p2))];
    const Bytes before = ValueOf(0x7f49, publicKey);
    if (EVP_PKEY_get_base_id(container.kind.get()) == EVP_PKEY_RSA) {
        const Bytes exponent = ValueOf(0x82, ValueOf(0x7f49, command.data));
        // The length comes from kind or, on other cards, from the stored modulus: 256 bytes in 81
        // give 2048 bits. There an empty container gives 0 and is refused with 6985.
        const std::size_t bits = m_manner.knowsKeySizes ? EVP_PKEY_get_bits(container.kind.get())
                                                        : 8 * ValueOf(0x81, before).size();
        Require(bits != 0, 0x6985);
        container.key = MakeRsaKey(bits, exponent, m_madeKeys++);
    } else {
        Require(!before.empty(), 0x6985);
        container.key = MakeEcKey(ValueOf(0x06, before));
    }
    // Numbers written earlier belong to the old pair; if they stayed, the next PUT DATA would mix
    // them with new ones.
    container.parts.clear();
    publicKey = Encode(0x7f49, Merge(before, PublicKeyObjects(container.key)));
    return {};
}

// ---- Use of keys ----

Bytes CryptoCard::ManageEnvironment(const Command& command) {
    // Only the low half of P1 counts: 41 and 81 both set a template, and f3 restores a stored
    // environment.
    switch (command.p1 & 0x0f) {
    case 0x01:
        // KeyOf is called for its checks alone, so a template with an unknown key or an unfit
        // algorithm is refused before it replaces the old one. One for authentication is checked
        // only when it's used.
        if (command.p2 == kSignature || command.p2 == kConfidentiality)
            KeyOf(command.p2, command.data);
        m_environment[command.p2] = command.data;
        break;
    case 0x03: {
        const Bytes name = Encode(0x7b, Encode(0x80, {command.p2}));
        // Read before the old templates are cleared, so asking for an environment that doesn't
        // exist leaves them in place.
        const std::vector<Tlv> templates = ReadTlvs(DataOf(name));
        m_environment.clear();
        for (const Tlv& object : templates)
            m_environment[static_cast<std::uint8_t>(object.tag)] = object.value;
        break;
    }
    default:
        throw Failure{0x6a86};
    }
    // A digest begun under the old settings mustn't be signed under the new ones.
    m_digest.reset();
    m_message.clear();
    return {};
}

CryptoCard::KeyUse CryptoCard::KeyOf(std::uint8_t tag, const Bytes& environment) const {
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

CryptoCard::KeyUse CryptoCard::CurrentKey(std::uint8_t tag, const Command& command) const {
    const auto environment = m_environment.find(tag);
    Require(environment != m_environment.end(), 0x6985);
    // Looks the key up anew for each use, as PUT DATA or MakeKeyPair may have changed or emptied
    // its container since the template was set.
    const KeyUse use = KeyOf(tag, environment->second);
    const bool isDigest = command.ins == 0x2a && command.p1 == 0x90;
    if (!isDigest || !m_manner.digestsForAnybody)
        Check(use.key.condition, command);
    return use;
}

Bytes CryptoCard::PerformOperation(const Command& command) {
    constexpr std::size_t kDigestBlock = 64;
    switch (command.p1 << 8 | command.p2) {
    case 0x9080:
        CurrentKey(kSignature, command);
        Require(command.data.size() == kDigestBlock, 0x6700);
        Append(m_message, command.data);
        return {};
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

// A digest, what the terminal has of it and the rest of the message, or only that rest when the
// card has the blocks before.
Bytes CryptoCard::TakeDigest(const Command& command) {
    const KeyUse use = CurrentKey(kSignature, command);
    const std::vector<Tlv> objects = ReadTlvs(command.data);
    // Empties m_message whichever form follows, so blocks of one message can't get into the next.
    const Bytes message = std::exchange(m_message, {});
    // An 80 alone is the end of the message: with two blocks collected and 10 bytes in it, 138
    // bytes are digested.
    if (objects.size() == 1 && objects.front().tag == 0x80) {
        m_digest = use.algorithm.Digest(Joined({message, objects.front().value}));
        return {};
    }
    // Otherwise 90 comes first: alone it's the finished digest, with an 80 behind it the state to
    // go on from with the last bytes.
    Require(!objects.empty() && objects.size() <= 2 && objects.front().tag == 0x90 &&
                objects.back().tag == (objects.size() == 1 ? 0x90 : 0x80),
            0x6a80);
    const Bytes& digest = objects.front().value;
    m_digest =
        objects.size() == 1 ? digest : use.algorithm.FinishDigest(digest, objects.back().value);
    return {};
}

Bytes CryptoCard::Sign(const Command& command) {
    const KeyUse use = CurrentKey(kSignature, command);
    // A digest counts for one signature. It's taken out even when the command brings data of its
    // own, which are then signed instead.
    const std::optional<Bytes> before = std::exchange(m_digest, std::nullopt);
    Require(before || !command.data.empty(), 0x6985);
    // Stands after CurrentKey, which still needs the PIN, and before the signature, so the PIN is
    // used up even if signing fails.
    if (use.key.needsPinEachTime)
        ForgetVerified(*use.key.condition.pin);
    return use.algorithm.Sign(use.key.key, command.data.empty() ? *before : command.data);
}

Bytes CryptoCard::Authenticate(const Command& command) {
    const KeyUse use = CurrentKey(kAuthentication, command);
    Require(!command.data.empty(), 0x6700);
    return use.algorithm.Sign(use.key.key, command.data);
}

// The first byte tells what follows: a cryptogram of RSA, or a point of the key's curve.
Bytes CryptoCard::Decipher(const Command& command) {
    const KeyUse use = CurrentKey(kConfidentiality, command);
    const bool isRsa = EVP_PKEY_get_base_id(use.key.key.get()) == EVP_PKEY_RSA;
    Require(!command.data.empty() && command.data.front() == (isRsa ? 0x81 : 0x00), 0x6a80);
    // The first byte goes off: 81 and 256 bytes of cryptogram leave the 256.
    return use.algorithm.Decipher(use.key.key, Slice(command.data, 1, command.data.size()));
}

} // namespace test
