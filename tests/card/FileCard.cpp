/*
 * Simulates a card with files and PINs. Process parses the bytes of a command, has it carried out
 * and appends the status to the answer; errors travel up to it as a thrown Failure. Files live in
 * a map whose key is the path from the master file in hexadecimal digits, so a folder's path is
 * the start of the paths inside it. The selected folder and file, and the verified PINs, last from
 * command to command until Reset. The public methods that touch this state lock the mutex, while
 * the helpers rely on a caller that holds it.
 */
#include "FileCard.h"

#include "Ciphers.h"
#include "Tlv.h"

#include <algorithm>
#include <stdexcept>

namespace test {

namespace {

constexpr std::size_t kIdDigits = 4;
constexpr const char* kMasterFile = "3f00";

// Two bytes, the higher first: 01 02 is 258. Throws if the bytes end before.
std::size_t Number(const Bytes& bytes, std::size_t offset) {
    return bytes.at(offset) << 8 | bytes.at(offset + 1);
}

// Decides which condition of a file Open checks: the one for changes or the one for reading.
bool IsUpdate(const FileCard::Command& command) {
    return command.ins == 0xd6 || command.ins == 0xd7 || command.ins == 0x0e;
}

// Makes upper and lower case equal, as paths are compared as text: "3F00" becomes "3f00". The
// empty path, which is the master file, stays empty.
std::string Normal(const std::string& path) {
    const std::string digits = ToHex(FromHex(path));
    if (digits.size() % kIdDigits != 0)
        throw std::invalid_argument("not a path of files: " + path);
    return digits;
}

// "50001234" gives "5000", and that gives the empty path. The master file is its own folder.
std::string FolderOf(const std::string& path) {
    return path.substr(0, path.size() - std::min(path.size(), kIdDigits));
}

std::string IdOf(const std::string& path) {
    return path.empty() ? kMasterFile : path.substr(path.size() - kIdDigits);
}

} // namespace

// The master file exists from the start, so the empty path is always a folder that can be
// selected.
FileCard::FileCard(const std::string& atr) : m_atr(FromHex(atr)) {
    m_files[""].isFolder = true;
}

FileCard::Entry& FileCard::Add(const std::string& path) {
    // Makes every folder above the path: for "50001234" both "5000" and the master file. The entry
    // itself isn't marked as a folder; AddApplication does that.
    for (std::string folder = path; !folder.empty();) {
        folder = FolderOf(folder);
        m_files[folder].isFolder = true;
    }
    return m_files[path];
}

void FileCard::AddFile(const std::string& path, const Bytes& content) {
    // ControlInformation tells the size in two bytes, so a longer file couldn't be described.
    if (content.size() > 0xffff)
        throw std::invalid_argument("too long for a card's file");
    const std::lock_guard<std::mutex> lock(m_mutex);
    Add(Normal(path)).content = content;
}

void FileCard::AddApplication(const std::string& path, const Bytes& name) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    Entry& folder = Add(Normal(path));
    folder.isFolder = true;
    folder.name = name;
}

// Throws for a path that wasn't added, so files come before their warnings and conditions. Doesn't
// lock, as its callers already hold the mutex.
FileCard::Entry& FileCard::EntryAt(const std::string& path) {
    return m_files.at(Normal(path));
}

Bytes FileCard::File(const std::string& path) const {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return m_files.at(Normal(path)).content;
}

void FileCard::SetControlInformation(const std::string& path, const Bytes& information) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    EntryAt(path).information = information;
}

void FileCard::SetWarning(const std::string& path, std::uint16_t status) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    EntryAt(path).warning = status;
}

void FileCard::SetPin(std::uint8_t reference, const std::string& pin,
                      const std::string& unblockingCode, int tries) {
    // A PIN of the master file is found from each folder that has none with the same reference.
    SetLocalPin("", reference, pin, unblockingCode, tries);
}

void FileCard::SetLocalPin(const std::string& folder, std::uint8_t reference,
                           const std::string& pin, const std::string& unblockingCode, int tries) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    // Replaces a PIN already there as a whole, with its counter and what was verified. The PIN and
    // its unblocking code start with the same number of tries, counted separately.
    m_pins[{Normal(folder), reference}] = {{pin, tries, tries}, {unblockingCode, tries, tries}};
}

void FileCard::Protect(const std::string& path, std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    Entry& file = EntryAt(path);
    file.toRead.pin = file.toChange.pin = pinReference;
}

void FileCard::ProtectFromChanges(const std::string& path, std::uint8_t pinReference) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    EntryAt(path).toChange.pin = pinReference;
}

Bytes FileCard::Atr() const {
    return m_atr;
}

void FileCard::Reset() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    ForgetSession();
}

// Doesn't lock, because Reset already holds the mutex and locking it twice isn't allowed. The
// counters of tries stay, so a reset doesn't unblock a PIN.
void FileCard::ForgetSession() {
    m_folder.clear();
    m_file.reset();
    for (auto& [place, pin] : m_pins) {
        pin.isVerified = false;
        pin.sessionPin.clear();
    }
}

FileCard::Command FileCard::Parse(const Bytes& bytes) {
    Require(bytes.size() >= 4, 0x6700);
    Command command = {bytes[0], bytes[1], bytes[2], bytes[3], {}, 0};
    const std::size_t rest = bytes.size() - 4;
    if (rest == 0)
        return command;
    // A zero in fifth place starts lengths of two bytes, but only if more follows. 00b0000000 is a
    // short command that expects 256 bytes; 00b00000000000 is an extended one that expects 65536.
    const bool isExtended = rest > 1 && bytes[4] == 0;
    command.hasExtendedLengths = isExtended;
    const std::size_t width = isExtended ? 2 : 1;
    const std::size_t start = isExtended ? 5 : 4;
    const auto lengthAt = [&](std::size_t offset) {
        return isExtended ? Number(bytes, offset) : bytes.at(offset);
    };
    const auto expectedAt = [&](std::size_t offset) {
        const std::size_t length = lengthAt(offset);
        return length != 0 ? length : isExtended ? 65536 : 256;
    };
    Require(bytes.size() >= start + width, 0x6700);
    // A length with nothing behind it is the expected one, not that of data.
    if (bytes.size() == start + width) {
        command.expected = expectedAt(start);
        return command;
    }
    const std::size_t data = start + width;
    const std::size_t end = data + lengthAt(start);
    // Data of length zero is refused, and what follows the data must be nothing or one more length
    // of the same width. In 00d6000002aabb the data starts at 5 and ends at 7, where the command
    // ends too.
    Require(end > data && (bytes.size() == end || bytes.size() == end + width), 0x6700);
    command.data.assign(bytes.begin() + data, bytes.begin() + end);
    if (bytes.size() > end)
        command.expected = expectedAt(end);
    return command;
}

Bytes FileCard::Process(const Bytes& bytes) {
    // Held for the whole command, so another thread never sees it half done.
    const std::lock_guard<std::mutex> lock(m_mutex);
    Answer answer;
    try {
        answer = Handle(Parse(bytes));
    } catch (const Failure& failure) {
        // A failure can carry data as well, as in ReadBinary at the end of a file. Other
        // exceptions aren't turned into a status and reach the caller.
        answer = failure;
    }
    answer.data.push_back(static_cast<std::uint8_t>(answer.status >> 8));
    answer.data.push_back(static_cast<std::uint8_t>(answer.status));
    return answer.data;
}

Bytes FileCard::Execute(const Command& command) {
    Require(command.cla == 0, 0x6e00);
    switch (command.ins) {
    case 0x20:
    case 0x21:
        return Verify(command);
    case 0x24:
        return ReplacePin(command, &Pin::pin);
    case 0x2c:
    case 0x2d:
        return ResetCounter(command);
    case 0xa4:
        return Select(command);
    case 0xb0:
        return ReadBinary(command);
    case 0xd6:
        return UpdateBinary(command);
    default:
        throw Failure{0x6d00};
    }
}

// Works out the path that a selection means. For some kinds of selection the path may not exist;
// Select checks that afterwards.
std::string FileCard::Find(const Command& select) const {
    const std::string id = ToHex(select.data);
    const auto has = [this](const std::string& path) { return m_files.count(path) != 0; };
    switch (select.p1) {
    case 0x00:
        if (id.empty() || id == kMasterFile)
            return "";
        // Looks in the current folder first, then next to it. In "5000", the identifier 1234 means
        // "50001234" if that exists, otherwise "1234".
        return has(m_folder + id) ? m_folder + id : FolderOf(m_folder) + id;
    case 0x01:
    case 0x02:
        // 1 takes only a folder, 2 only a file; the wrong kind counts as not found.
        Require(has(m_folder + id) && m_files.at(m_folder + id).isFolder == (select.p1 == 1),
                0x6a82);
        return m_folder + id;
    case 0x04:
        // The start of a name is enough. If several fit, the one with the first path in the map's
        // order wins; an empty name fits none.
        for (const auto& [path, entry] : m_files)
            if (!id.empty() && ToHex(entry.name).rfind(id, 0) == 0)
                return path;
        throw Failure{0x6a82};
    // 0x08 takes a path from the master file, 0x09 one from the current folder.
    case 0x08:
        return id;
    case 0x09:
        return m_folder + id;
    default:
        throw Failure{0x6a86};
    }
}

Bytes FileCard::Select(const Command& command) {
    const std::string path = Find(command);
    const auto found = m_files.find(path);
    Require(found != m_files.end(), 0x6a82);
    const Entry& entry = found->second;
    // Selecting a file also makes its folder the current one, so that later identifiers are looked
    // up beside it. A selected folder leaves no file selected.
    m_folder = entry.isFolder ? path : FolderOf(path);
    m_file = entry.isFolder ? std::nullopt : std::optional(path);

    // Comes after the selection has changed: with a warning the file is selected all the same, but
    // its control information isn't sent.
    Require(entry.warning == 0x9000, entry.warning);
    constexpr std::uint8_t kKind = 0x0c;
    // With both bits set the terminal wants no information; with only 0x04 it gets the template
    // 62, otherwise 6f. Information set by a test is sent as it is, without a template around it.
    if ((command.p2 & kKind) == kKind)
        return {};
    if (entry.information)
        return *entry.information;
    return Encode((command.p2 & kKind) == 0x04 ? 0x62 : 0x6f,
                  ControlInformation(FromHex(IdOf(path)), entry));
}

Bytes FileCard::ControlInformation(const Bytes& id, const Entry& entry) const {
    Bytes information;
    if (!entry.isFolder)
        Append(information, Encode(0x81, BigEndian(entry.content.size(), 2)));
    Append(information, Encode(0x82, {static_cast<std::uint8_t>(entry.isFolder ? 0x38 : 0x01)}));
    Append(information, Encode(0x83, id));
    if (!entry.name.empty())
        Append(information, Encode(0x84, entry.name));
    return information;
}

// Finds the file a command works on and checks access before giving out its content. Identifier 0
// stands for the file already selected.
Bytes& FileCard::Open(unsigned id, std::size_t offset, const Command& command) {
    constexpr unsigned kMaxShortId = 0x1f;
    if (id != 0) {
        const auto found = std::find_if(m_files.begin(), m_files.end(), [&](const auto& file) {
            // Only files directly in the current folder count, not those in folders below it.
            if (file.second.isFolder || FolderOf(file.first) != m_folder)
                return false;
            // Up to 0x1f only the last five bits are compared, so 1 finds the file 0101; a larger
            // identifier must be equal as a whole.
            const unsigned own = std::stoul(IdOf(file.first), nullptr, 16);
            return id == (id <= kMaxShortId ? own & kMaxShortId : own);
        });
        Require(found != m_files.end(), 0x6a82);
        // The file becomes the selected one even if the access or the offset is refused next.
        m_file = found->first;
    }
    CheckAccess(SelectedFile(), IsUpdate(command), command);
    Entry& file = m_files.at(*m_file);
    // The start is allowed even in an empty file; any other offset must lie before the end. Write
    // and ReadBinary subtract it from the size and rely on this.
    Require(offset == 0 || offset < file.content.size(), 0x6b00);
    return file.content;
}

void FileCard::CheckAccess(const Entry& file, bool isChange, const Command& command) const {
    Check(isChange ? file.toChange : file.toRead, command);
}

const FileCard::Entry& FileCard::SelectedFile() const {
    Require(m_file.has_value(), 0x6986);
    return m_files.at(*m_file);
}

FileCard::Entry& FileCard::CreateFile(const Bytes& id) {
    // Each byte makes two digits, so the identifier must have two bytes.
    Require(id.size() * 2 == kIdDigits, 0x6a80);
    // Inserts only if the path is free, so an existing file is neither emptied nor selected.
    const auto [file, isNew] = m_files.try_emplace(m_folder + ToHex(id));
    Require(isNew, 0x6a89);
    m_file = file->first;
    return file->second;
}

void FileCard::DeleteSelectedFile() {
    // Called for its check: without a selected file it fails before the optional is read.
    SelectedFile();
    m_files.erase(*std::exchange(m_file, std::nullopt));
}

void FileCard::Write(const Bytes& data, Bytes& content, std::size_t offset) {
    // A file doesn't grow: writing 3 bytes at offset 6 of 8 is refused, and nothing is written.
    Require(data.size() <= content.size() - offset, 0x6a84);
    std::copy(data.begin(), data.end(), content.begin() + offset);
}

std::pair<Bytes&, std::size_t> FileCard::Target(const Command& command) {
    // The highest bit of P1 says that its last five bits name a file and P2 alone is the offset.
    // 81 10 means file 1 from 16 on; 01 10 means the selected file from 272 on.
    const bool hasShortId = (command.p1 & 0x80) != 0;
    const std::size_t offset = hasShortId ? command.p2 : command.p1 << 8 | command.p2;
    return {Open(hasShortId ? command.p1 & 0x1f : 0, offset, command), offset};
}

Bytes FileCard::ReadBinary(const Command& command) {
    Require(command.data.empty() && command.expected != 0, 0x6700);
    const auto [content, offset] = Target(command);
    const std::size_t length = std::min(command.expected, content.size() - offset);
    const auto start = content.begin() + offset;
    Bytes data(start, start + length);
    // Fewer bytes than asked for is a warning that carries the data, unless the terminal asked for
    // all there is.
    if (length < command.expected && !command.WantsAll())
        throw Failure{0x6282, data};
    return data;
}

Bytes FileCard::UpdateBinary(const Command& command) {
    // The content is a reference into the map, so Write changes the file itself.
    const auto [content, offset] = Target(command);
    Write(command.data, content, offset);
    return {};
}

// All parts of a condition must hold, and each gives the same status, so the terminal doesn't
// learn which one failed.
void FileCard::Check(const Condition& condition, const Command& command) const {
    Require(!condition.isNever, 0x6982);
    Require(!condition.isChannelNeeded || command.cameByChannel, 0x6982);
    Require(!condition.pin || IsVerified(*condition.pin), 0x6982);
}

// A PIN of the current folder hides that of the master file with the same reference. Folders in
// between aren't searched, so selecting another folder can change which PIN a reference means.
const FileCard::Pin* FileCard::FindPin(std::uint8_t reference) const {
    auto pin = m_pins.find({m_folder, reference});
    if (pin == m_pins.end())
        pin = m_pins.find({"", reference});
    return pin != m_pins.end() ? &pin->second : nullptr;
}

bool FileCard::IsVerified(std::uint8_t pinReference) const {
    const Pin* const pin = FindPin(pinReference);
    return pin != nullptr && pin->isVerified;
}

void FileCard::SetVerified(std::uint8_t pinReference, bool isVerified) {
    // FindPin is const to serve reading methods too; this method isn't, so the PIN may be changed.
    // An unknown reference does nothing.
    if (const Pin* const pin = FindPin(pinReference))
        const_cast<Pin*>(pin)->isVerified = isVerified;
}

std::optional<int> FileCard::TriesLeft(std::uint8_t pinReference) const {
    const Pin* const pin = FindPin(pinReference);
    return pin == nullptr ? std::nullopt : std::optional(pin->pin.triesLeft);
}

void FileCard::Secret::Check(const std::string& given) {
    // After the last try even the right value is refused. Until then a wrong one costs a try, and
    // the status tells how many are left: with 3 left it becomes 2, hence 63c2. A right one
    // restores them all.
    Require(triesLeft > 0, 0x6983);
    if (given != value) {
        --triesLeft;
        throw Failure{static_cast<std::uint16_t>(0x63c0 | triesLeft)};
    }
    triesLeft = tries;
}

FileCard::Pin& FileCard::PinOf(const Command& command) {
    const Pin* const pin = FindPin(command.p2);
    Require(pin != nullptr, 0x6a88);
    return const_cast<Pin&>(*pin);
}

Bytes FileCard::Verify(const Command& command) {
    Pin& pin = PinOf(command);
    // 0xff takes the verification back, and needs no PIN for it.
    if (command.p1 == 0xff) {
        pin.isVerified = false;
        return {};
    }
    if (command.p1 != 0)
        return VerifyForSession(command, pin);
    if (command.data.empty()) {
        // Without data it only asks: success if already verified, otherwise the tries left,
        // without using one up.
        Require(pin.isVerified, pin.pin.triesLeft == 0 ? 0x6983 : 0x63c0 | pin.pin.triesLeft);
        return {};
    }
    // Cleared first, as Check throws for a wrong PIN: a failed try also ends an earlier
    // verification.
    pin.isVerified = false;
    pin.pin.Check({command.data.begin(), command.data.end()});
    pin.isVerified = true;
    return {};
}

// A terminal that names its challenge again gets the session PIN for the PIN.
Bytes FileCard::VerifyForSession(const Command& command, Pin& pin) {
    // The steps build on each other: 0xfb sets a challenge, 0xfc checks the PIN and makes a
    // session PIN, 0xfd gives that out for the same challenge, and 0xfe verifies with it.
    switch (command.p1) {
    case 0xfb:
        pin.challenge = command.data;
        pin.sessionPin.clear();
        return {};
    case 0xfc:
        Require(!pin.challenge.empty(), 0x6985);
        // A right PIN only leads to a session PIN; it doesn't count as verified before 0xfe.
        pin.pin.Check({command.data.begin(), command.data.end()});
        pin.sessionPin = Random(8);
        return {};
    case 0xfd:
        Require(!pin.sessionPin.empty() && command.data == pin.challenge, 0x6985);
        return pin.sessionPin;
    case 0xfe:
        // A wrong session PIN uses up no try, but ends an earlier verification.
        pin.isVerified = !pin.sessionPin.empty() && command.data == pin.sessionPin;
        Require(pin.isVerified, 0x6982);
        return {};
    default:
        throw Failure{0x6a86};
    }
}

// The command carries the secret that allows it, then the new PIN.
Bytes FileCard::ReplacePin(const Command& command, Secret Pin::*allowedBy) {
    Pin& pin = PinOf(command);
    Secret& permission = pin.*allowedBy;
    Require(command.p1 == 0, 0x6a86);
    const std::string data(command.data.begin(), command.data.end());
    // The stored secret's length tells where the new PIN starts: with "1234" stored, "12345678"
    // sets "5678". The data must be longer, so the new PIN can't be empty.
    Require(data.size() > permission.value.size(), 0x6700);
    // Throws before anything but the secret's own counter has changed, so a wrong secret leaves
    // the PIN as it was.
    permission.Check(data.substr(0, permission.value.size()));
    pin.pin.value = data.substr(permission.value.size());
    // When the unblocking code gave the permission, this is what frees a blocked PIN.
    pin.pin.triesLeft = pin.pin.tries;
    return {};
}

// Without the code it takes another PIN with the value of that code, verified before.
Bytes FileCard::ResetCounter(const Command& command) {
    constexpr std::uint8_t kWithoutNewPin = 0x01;
    constexpr std::uint8_t kWithoutCode = 0x10;
    // With P1 at 0 the command carries both the code and the new PIN, just as ReplacePin expects.
    if (command.p1 == 0)
        return ReplacePin(command, &Pin::unblockingCode);
    Require((command.p1 & ~(kWithoutNewPin | kWithoutCode)) == 0, 0x6a86);
    Pin& pin = PinOf(command);
    const std::string data(command.data.begin(), command.data.end());
    const bool hasNewPin = (command.p1 & kWithoutNewPin) == 0;
    // With 0x01 the data is the code alone, and a wrong one costs a try of the code, not of the
    // PIN. With 0x10 it is the new PIN alone.
    if ((command.p1 & kWithoutCode) == 0)
        pin.unblockingCode.Check(data);
    else
        Require(std::any_of(m_pins.begin(), m_pins.end(),
                            [&](const auto& other) {
                                // The search covers the PINs of all folders, not just the current
                                // one.
                                return other.second.isVerified &&
                                       other.second.pin.value == pin.unblockingCode.value;
                            }),
                0x6982);
    // Comes before the change, so a missing new PIN leaves the old one and its counter as they
    // were.
    Require(!hasNewPin || !data.empty(), 0x6700);
    if (hasNewPin)
        pin.pin.value = data;
    pin.pin.triesLeft = pin.pin.tries;
    return {};
}

} // namespace test
