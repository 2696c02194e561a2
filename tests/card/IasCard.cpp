/*
 * Answers commands as a card with the IAS applet, on top of the files, PINs and keys of its base.
 * Execute offers each command to the handshake first, then checks its class and the selected
 * applet, and at last handles it here or passes it to CryptoCard. Access to files comes down to
 * CheckAttributes, which picks the attributes for the card's interface and lets IsMet weigh their
 * condition byte against verified PINs, channel and terminal. Refusals are thrown as status words.
 * The setters lock m_mutex themselves, while the code that runs for a command finds it held.
 */
#include "IasCard.h"

#include "CompactAttributes.h"
#include "Tlv.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

namespace test {

namespace {

constexpr std::uint8_t kAuthentication = 0xa4; // a template of a security environment
// The tag under which the free memory is kept as a data object of two bytes. Create and Delete
// keep it up to date.
const Bytes kFreeMemory = {0xdf, 0x35};

} // namespace

// The ATR is chosen by the parameter, as m_interface isn't initialized yet when the base is
// constructed.
IasCard::IasCard(Interface interface)
    : CryptoCard(interface == Interface::Contact ? kContactAtr : kContactlessAtr),
      m_interface(interface) {
    SetFreeMemory(0x8000);
}

std::shared_ptr<IasCard> IasCard::Issued(Interface interface) {
    const Bytes limits = FromHex("0202ffff 0202ffff 020101");
    Bytes application = Encode(0x4f, FromHex(kApplication));
    Append(application, FromHex("5004 54657374 5102 5015"));
    Bytes counted(4096);
    // The shift binds tighter than the exclusive or. Offset 0x0000 holds 00 and 0x0100 holds 01,
    // so blocks of 256 bytes differ and a read from the wrong one is noticed.
    for (std::size_t i = 0; i < counted.size(); ++i)
        counted[i] = static_cast<std::uint8_t>(i ^ i >> 8);

    auto card = std::make_shared<IasCard>(interface);
    card->AddFile("2f00", Encode(0x61, application));
    card->AddFile("2f01", Encode(0x7f66, limits));
    card->AddApplication("5015", FromHex(kApplication));
    card->AddFile("50154401", counted);
    // These two have the same content and differ in what they demand: the first the PIN, the
    // second a channel. The file before them is free to read.
    card->AddFile("50154402", FromHex("0102030405"));
    card->AddFile("50154403", FromHex("0102030405"));
    card->SetPin(kPin, "1234", "12345678");
    card->Protect("50154402", kPin);
    card->DemandChannel("50154403");
    card->AddKey(kRsaKey, TestRsaKey(), kPin);
    card->AddKey(kEcKey, TestEcKey(), kPin);
    card->SetData("7f66", limits);
    // Security environment 1, in the form that KeysIn looks up: usage 08, a PIN, with reference 1.
    card->SetData("7b03800101", FromHex("a406 950108 830101"));
    return card;
}

// On a contactless card, empty contactless attributes are replaced by the contact ones with a
// channel added. On a contact card they stay empty and are only reported.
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
    ReplaceData(kFreeMemory, BigEndian(size, 2));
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

// The lock is taken only after SetPin, which is a public setter itself: a std::mutex must not be
// locked twice by one thread. The PIN is its own unblocking code.
void IasCard::SetTransportPin(const std::string& pin) {
    SetPin(kTransportPin, pin, pin);
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isInTransport = true;
}

// m_isInTransport stays as it is: a reset neither ends the transport state nor brings it back.
void IasCard::ForgetSession() {
    CryptoCard::ForgetSession();
    m_applets.Reset();
}

Bytes IasCard::Execute(const Command& command) {
    // This comes before the check of the class, because commands of a protocol may have
    // proprietary classes, and before the check of the applet.
    if (const std::optional<Bytes> answer = ShakeHands(command))
        return *answer;
    // It has to stand before the next check, which refuses any class but 00 with 6e00.
    if (command.cla == 0x80 && command.ins == 0x32)
        return VerifyCsd(command);
    Require(command.cla == 0, 0x6e00);
    CheckApplet(command);
    switch (command.ins) {
    case 0x20:
    case 0x21:
        return Verify(command);
    case 0xa4:
        return Select(command);
    case 0xa6:
        return TellApplet(command.expected);
    case 0xb0:
        return ReadBinary(command);
    case 0xb1:
        return ReadObject(command);
    case 0xd7:
        return UpdateObject(command);
    case 0xe0:
        return Create(command);
    case 0xe4:
        return Delete(command);
    default:
        return CryptoCard::Execute(command);
    }
}

// ---- Applets ----

// Of a card whose applet isn't selected terminals can ask only what gets them there.
void IasCard::CheckApplet(const Command& command) const {
    const auto isOneOf = [&](std::initializer_list<std::uint8_t> instructions) {
        return std::count(instructions.begin(), instructions.end(), command.ins) != 0;
    };
    // With the top bit of P1 set, READ BINARY names a file by its short identifier, and otherwise
    // gives an offset in the selected file. So 00b00000 passes without the applet, but 00b08100
    // gets 6d00.
    const bool readsSelected = command.ins == 0xb0 && command.p1 < 0x80;
    Require(m_applets.IsIasSelected() || readsSelected || isOneOf({0x20, 0x82, 0x86, 0xa4, 0xa6}),
            0x6d00);
}

Bytes IasCard::Select(const Command& command) {
    const Bytes& name = command.data;
    if (command.p1 != 0x04) {
        const bool isMasterFile = name.empty() || name == FromHex("3f00");
        // In transport the master file can't be selected this way until Verify has seen the
        // transport PIN.
        Require(!isMasterFile || !m_isInTransport, 0x6d00);
        Require(isMasterFile || m_applets.IsIasSelected() || name == FromHex("011c"), 0x6a82);
        return CryptoCard::Execute(command);
    }
    // Some channels leave selection by name unprotected.
    const std::uint16_t status = m_applets.Check(name, m_channel != nullptr);
    Require(status == 0x9000, status);
    Command selection = command;
    // These names have no folder of their own to go to, so the base is asked for the master file
    // instead. Other names reach it unchanged.
    if (name.empty() || name == Applets::Ias() || name == Applets::Other()) {
        selection.p1 = 0;
        selection.data.clear();
    }
    const Bytes answer = CryptoCard::Execute(selection);
    // Only now, since the base throws when it fails and the applet selected before then stays.
    m_applets.Select(name);
    return answer;
}

// The length asked for must be exact. For a name of 16 bytes the answer has 24, and any other
// length, even 256, gets 6c18, which tells the right one. Only 65536 is taken as well.
Bytes IasCard::TellApplet(std::size_t expected) const {
    Require(!m_applets.Selected().empty(), 0x6a88);
    const Bytes answer = Joined({Bytes(8), m_applets.Selected()});
    constexpr std::size_t kAnyByChannel = 65536;
    Require(expected == answer.size() || expected == kAnyByChannel, 0x6c00 | answer.size());
    return answer;
}

Bytes IasCard::Verify(const Command& command) {
    const Bytes answer = CryptoCard::Execute(command);
    // A wrong PIN throws before this line. Once the flag is cleared it stays so, even when the
    // PIN's verification is forgotten later.
    m_isInTransport = m_isInTransport && !IsVerified(kTransportPin);
    return answer;
}

Bytes IasCard::VerifyCsd(const Command& command) {
    const std::uint16_t status = m_applets.VerifyCsd(command.data);
    Require(status == 0x9000, status);
    return {};
}

// ---- What files allow ----

Bytes IasCard::ContactlessAttributesOf(const Entry& file) const {
    const bool areOwn = file.attributes || m_interface == Interface::Contact;
    return areOwn ? file.contactlessAttributes : WithChannel(AttributesOf(file));
}

void IasCard::CheckAccess(const Entry& file, bool isChange, const Command& command) const {
    CheckAttributes(file, isChange ? Access::Update : Access::Read, command);
}

// Contactless attributes go first on a contactless card, and the contact ones apply where there
// are none, as for a file that Create made without 9c.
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
    // Always goes first, or the test for environment 0 could refuse it. Any other condition needs
    // an environment, which names the keys that count.
    if (condition == ConditionByte::Always)
        return true;
    if (condition == ConditionByte::Never || environment == 0)
        return false;
    // One verified PIN of those that the environment names is enough.
    const auto hasUser = [&] {
        const std::vector<std::uint8_t> pins = KeysIn(environment, kKnowledge);
        return std::any_of(pins.begin(), pins.end(), [&](auto pin) { return IsVerified(pin); });
    };
    const auto hasTerminal = [&] {
        return command.cameByChannel && IsTerminalKnown() &&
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
    // Say the condition names user and channel, and the PIN is verified but the command came in
    // plain: one of two parts is met. That suffices without the All bit and fails with it.
    return (condition & ConditionByte::All) != 0 ? met == std::ptrdiff_t(parts.size()) : met != 0;
}

// The references of the keys or PINs that the environment names for that use.
std::vector<std::uint8_t> IasCard::KeysIn(std::uint8_t environment, std::uint8_t usage) const {
    std::vector<std::uint8_t> keys;
    // Environment 1 is looked up as 7b03800101. If the card has no such data, the list stays empty
    // and no user or terminal can meet the condition.
    const Bytes* const templates = FindData(Encode(0x7b, Encode(0x80, {environment})));
    if (templates == nullptr)
        return keys;
    for (const Tlv& object : ReadTlvs(*templates)) {
        const Bytes qualifier = ValueOf(0x95, object.value);
        // The reference is the last byte of the template's last object, so that object must come
        // at the end. From a406 950108 830101 usage 08 gets 1, and usage 80 gets nothing.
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
    // The short identifier is the low five bits of the last byte, moved to the top: 4401 gives 08,
    // 4402 gives 10.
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
    // The exact size in 80 is preferred to the one in 81. Only a plain binary file that isn't
    // empty can be made.
    const Bytes exactSize = ValueOf(0x80, information);
    const std::size_t size = NumberIn(exactSize.empty() ? ValueOf(0x81, information) : exactSize);
    Require(ValueOf(0x82, information) == Bytes{0x01} && size != 0, 0x6a80);
    const std::size_t free = NumberIn(DataOf(kFreeMemory));
    Require(size <= free, 0x6a84);
    Entry& file = CreateFile(ValueOf(0x83, information));
    file.content.resize(size);
    // Set even when the command has no 8c, which marks the attributes as the file's own for
    // ContactlessAttributesOf.
    file.attributes = ValueOf(0x8c, information);
    file.contactlessAttributes = ValueOf(0x9c, information);
    // The size was compared with the free memory above, so this can't fall below zero: 0x8000 less
    // 0x100 leaves 0x7f00. Coming last, it charges nothing for a file that was refused.
    ReplaceData(kFreeMemory, BigEndian(free - size, 2));
    return {};
}

Bytes IasCard::Delete(const Command& command) {
    Require(command.data.empty(), 0x6a80);
    // This refers to the entry itself, so its size must be read before DeleteSelectedFile removes
    // it. Both the file and its folder have to allow the deletion.
    const Entry& file = SelectedFile();
    CheckAttributes(file, Access::Delete, command);
    CheckAttributes(Folder(), Access::DeleteWithin, command);
    const std::size_t free = NumberIn(DataOf(kFreeMemory)) + file.content.size();
    // The data object has two bytes, so a larger sum is cut: 0xff00 and 0x200 give 0xffff.
    ReplaceData(kFreeMemory, BigEndian(std::min<std::size_t>(free, 0xffff), 2));
    DeleteSelectedFile();
    return {};
}

// The end of a file is no reason for a warning here.
Bytes IasCard::ReadBinary(const Command& command) {
    try {
        return CryptoCard::Execute(command);
    } catch (const Failure& failure) {
        if (failure.status != 0x6282)
            throw;
        // The failure carries the bytes up to the end of the file. Returned normally, they are
        // answered with 9000.
        return failure.data;
    }
}

Bytes IasCard::ReadObject(const Command& command) {
    // An empty object, 5300, takes two bytes.
    constexpr std::size_t kSmallestObject = 2;
    Require(command.expected >= kSmallestObject, 0x6700);
    const std::size_t offset = NumberIn(ValueOf(0x54, command.data));
    const Bytes& content = Open(command.p1 << 8 | command.p2, offset, command);
    Bytes part = Slice(content, offset, command.expected);
    const std::size_t length = Encode(0x53, part).size();
    // The limit covers the object's tag and length, too. For 10 bytes expected, 10 of content
    // would make 12, so two are dropped. Around 128 the length field itself shrinks, and the
    // answer may be one byte shorter than allowed: 130 expected gives 129.
    if (length > command.expected)
        part.resize(part.size() - (length - command.expected));
    return Encode(0x53, part);
}

Bytes IasCard::UpdateObject(const Command& command) {
    const std::vector<Tlv> objects = ReadTlvs(command.data);
    // Exactly two objects in this order: the offset, then the data in 52 or 53.
    Require(objects.size() == 2 && objects[0].tag == 0x54 &&
                (objects[1].tag == 0x52 || objects[1].tag == 0x53),
            0x6a80);
    const std::size_t offset = NumberIn(objects[0].value);
    // Open gets the offset to check where the command begins, and Write to place the data there.
    Write(objects[1].value, Open(command.p1 << 8 | command.p2, offset, command), offset);
    return {};
}

} // namespace test
