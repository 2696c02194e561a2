/*
 * Finds out what a reader with its own keys can do, builds the PC/SC structures for entering PINs
 * and exchanges them with the reader through SCardControl. The constructor reads the feature list
 * first, because the model, the display size and the later requests depend on the control codes in
 * it. Questions and texts go through Control, which may reconnect and repeat them, while the steps
 * of a PIN entry go through ControlOnce. Both leave the state of the connection in m_lastStatus.
 */
#include "SmartCardUtility/SRC/Readers/PinPadReader.h"

#include "CoreLib/numeric_cast.h"
#include "Platform/config_file.h"

#include <algorithm>

using VC::ByteVector;
using VC::ByteVectorBase;

namespace SCU {

namespace {

constexpr std::string_view kModelWithMemory = "VexTwRC2";

constexpr DWORD kWriteMemory = SCARD_CTL_CODE(2048);
constexpr DWORD kAskModel = SCARD_CTL_CODE(2049);

constexpr std::size_t kSlotSize = 16;
constexpr unsigned kSlots = 10;
constexpr std::string_view kMemoryMark = "ML"; // before the slots

constexpr std::size_t kLongestText = 200;
constexpr unsigned kHighestMessage = 254;

constexpr unsigned char kAsciiFromTheLeft = 0x82; // with offsets in bytes

constexpr int kTimeOut = 0x6400;
constexpr int kPinsDiffer = 0x6402;
constexpr int kWrongParameters = 0x6B80;

// The questions as the fields of PIN_MODIFY_STRUCTURE.
struct QuestionFields {
    unsigned char confirmPin;
    unsigned char count;
    unsigned char messages[3];
};
// In confirmPin, bit 0 has the new PIN entered twice and bit 1 asks for the old one too. The
// messages number the caller's texts: 0 for the old PIN, 1 for the new one, 2 for its repetition.
// Without the old PIN only 1 and 2 are used, and the last 0 is filler.
constexpr QuestionFields kNewPin = {0x01, 2, {1, 2, 0}};
constexpr QuestionFields kOldAndNewPin = {0x03, 3, {0, 1, 2}};

ByteVector ToBytes(std::string_view text) {
    return ByteVector(reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<long>(text.size()));
}

bool StartsWith(std::string_view text, std::string_view start) {
    return text.substr(0, start.size()) == start;
}

// The fixed size keeps the slots behind it in place: a text of 20 characters loses its last 4, and
// "PIN" gets 13 spaces.
std::string Slot(std::string_view text) {
    std::string slot(text.substr(0, kSlotSize));
    slot.resize(kSlotSize, ' ');
    return slot;
}

// Unlike other numbers the language has its high byte first.
unsigned char HighByte(unsigned short language) {
    return static_cast<unsigned char>(language >> 8);
}
unsigned char LowByte(unsigned short language) {
    return static_cast<unsigned char>(language);
}

// The fields, the length of the command as four bytes, the lowest first, and the command.
template <int Size>
ByteVector Structure(const unsigned char (&fields)[Size], const ByteVectorBase& command) {
    ByteVector structure(fields, Size);
    // A command of 13 bytes gives 0D 00 00 00.
    for (int bits = 0; bits < 32; bits += 8)
        structure.Append(static_cast<unsigned char>(command.size() >> bits));
    return structure += command;
}

} // namespace

PinPadTimeouts ReadPinPadTimeouts() {
    const VC::ConfigHandle settings(SYS_ConfigOpen(VC::SystemConfigPath("p11mux/").c_str()));
    return {static_cast<unsigned char>(VC::ConfigInt(settings.get(), "Timeout1")),
            static_cast<unsigned char>(VC::ConfigInt(settings.get(), "Timeout2"))};
}

ByteVectorBase CommandIn(const unsigned char (&apdu)[256]) {
    constexpr int kHeader = 5;
    // The byte at 4 is Lc: with 8 bytes of data the command has 13 bytes. The result points into
    // the caller's buffer, which has to live as long as the result is used.
    return {apdu, numeric_cast<unsigned char>(apdu[4] + kHeader)};
}

ByteVector PinVerifyStructure(const PinEntry& entry, std::uint64_t offset) {
    // The place of the PIN shares a byte with the format and takes bits 3 to 6 of it. Offset 5
    // becomes 0x28, and together with 0x82 the field is 0xAA.
    const auto place = static_cast<unsigned char>((offset & 0x0F) << 3);
    const unsigned char fields[] = {
        entry.timeouts[0],
        entry.timeouts[1],
        static_cast<unsigned char>(kAsciiFromTheLeft | place),
        entry.placeLength,
        0,
        entry.maxLength,
        entry.minLength,
        entry.endsWith,
        entry.texts != PinTexts::OfReader, // messages, the one at 0
        HighByte(entry.language),
        LowByte(entry.language),
        0,
        0, // prologue of the protocol T=1
        0,
        0,
    };
    return Structure(fields, entry.command);
}

ByteVector PinModifyStructure(const PinEntry& entry, std::uint64_t oldOffset,
                              std::uint64_t newOffset, PinQuestions questions) {
    // Here both offsets have bytes of their own, so the place bits in the format stay 0.
    const QuestionFields& asked = questions == PinQuestions::NewPin ? kNewPin : kOldAndNewPin;
    // With PinTexts::First the indexes are all 0, so that the first text stands for each question,
    // though the count still says 2 or 3. With PinTexts::OfReader the count is 0 as well.
    const auto message = [&](int question) -> unsigned char {
        return entry.texts == PinTexts::Each ? asked.messages[question] : 0;
    };
    const unsigned char fields[] = {
        entry.timeouts[0],
        entry.timeouts[1],
        kAsciiFromTheLeft,
        entry.placeLength,
        0,
        numeric_cast<unsigned char>(oldOffset),
        numeric_cast<unsigned char>(newOffset),
        entry.maxLength,
        entry.minLength,
        asked.confirmPin,
        entry.endsWith,
        entry.texts != PinTexts::OfReader ? asked.count : static_cast<unsigned char>(0),
        HighByte(entry.language),
        LowByte(entry.language),
        message(0),
        message(1),
        message(2),
        0, // prologue of the protocol T=1
        0,
        0,
    };
    return Structure(fields, entry.command);
}

// PinLengths uses the value of PinPadModel as the index, so the order must follow that enum:
// OneLine takes 4 to 8, XiSign 1 to 12. A new model needs its pair at the same position.
constexpr PinPadReader::ReaderAttr PinPadReader::_readerAttr[] = {
    {1, 8}, {4, 8}, {1, 16}, {1, 12}}; // by model

PinPadReader::PinPadReader(long card, const PinPadProfile& profile)
    : m_card(card), m_profile(profile) {
    ReadFeatures();
    if (!IsPinPad())
        return;
    // Has to come before FindDisplayChars, which looks at m_model when the reader doesn't describe
    // its display.
    m_model = FindModel();
    m_displayChars = FindDisplayChars();
}

void PinPadReader::ReadFeatures() {
    constexpr int kEntry = 6;
    const ByteVector list = Control(CM_IOCTL_GET_FEATURE_REQUEST, ByteVector()).bytes;
    // An entry is a tag, the length 4 and a control code with its highest byte first: 06 04 42 33
    // 00 06 stores 0x42330006 under tag 6. Unknown tags and other lengths are skipped, as is an
    // incomplete entry at the end. After a failed request the list is empty, and the reader counts
    // as having no features.
    for (int i = 0; i + kEntry <= list.size(); i += kEntry) {
        const unsigned char* entry = list.begin() + i;
        if (entry[0] >= m_features.size() || entry[1] != 4)
            continue;
        m_features[entry[0]] =
            DWORD{entry[2]} << 24 | DWORD{entry[3]} << 16 | DWORD{entry[4]} << 8 | entry[5];
    }
}

PinPadModel PinPadReader::FindModel() {
    const ByteVector model = Control(kAskModel, ByteVector("8401070000000000")).bytes;
    // The model that names itself here comes with and without a display, and the display feature
    // tells which. Only other readers are looked up by name.
    if (model.substr(0, kModelWithMemory.size()) == ToBytes(kModelWithMemory))
        return Has(FEATURE_IFD_DISPLAY_PROPERTIES) ? PinPadModel::WithDisplay
                                                   : PinPadModel::OneLine;
    std::string name;
    ReadStatus(&name);
    for (const auto& known : m_profile.models) {
        // An empty start would match any name, so the unused entries of the profile must be passed
        // over. The first match wins.
        if (!known.nameStart.empty() && StartsWith(name, known.nameStart))
            return known.model;
    }
    return PinPadModel::Ordinary;
}

std::size_t PinPadReader::FindDisplayChars() {
    if (!Has(FEATURE_IFD_DISPLAY_PROPERTIES))
        return m_model == PinPadModel::OneLine ? kSlotSize : kLongestText;
    const ByteVector display = Ask(FEATURE_IFD_DISPLAY_PROPERTIES).bytes;
    if (display.size() < 4)
        return kLongestText;
    // The first two bytes are the number of characters, the low byte first: 20 00 gives 32, while
    // 00 01 would be 256 and is cut to 200. This limit also lets the length of a text fit into the
    // single byte that LoadMessage has for it.
    return std::min<std::size_t>(display[0] | display[1] << 8, kLongestText);
}

bool PinPadReader::IsPinPad() const {
    return Has(FEATURE_VERIFY_PIN_DIRECT) && Has(FEATURE_MODIFY_PIN_DIRECT);
}

const PinPadReader::ReaderAttr& PinPadReader::PinLengths() const {
    return _readerAttr[static_cast<int>(m_model)];
}

PinPadReader::Answer PinPadReader::Ask(int feature) {
    // A feature that the reader lacks has the control code 0, so callers check Has first, as
    // FindDisplayChars does.
    return Control(m_features[feature], ByteVector());
}

bool PinPadReader::LoadMessage(unsigned index, unsigned short language, std::string_view text) {
    constexpr int kApplicationSize = 32;
    if (!Has(FEATURE_SET_SPE_MESSAGE) || index > kHighestMessage || text.empty())
        return false;
    const std::string_view shown = text.substr(0, m_displayChars);
    ByteVector message = ToBytes(m_profile.application);
    // The owner's name fills a field of fixed size, since the index, the language and the length
    // are expected right behind it.
    message.resize(kApplicationSize, 0);
    // The reader counts from its own first text: with firstText 10, index 12 is sent as 2.
    message.Append(static_cast<unsigned char>(index - m_profile.firstText));
    message.Append(HighByte(language));
    message.Append(LowByte(language));
    message.Append(static_cast<unsigned char>(shown.size()));
    message += ToBytes(shown);
    return Control(m_features[FEATURE_SET_SPE_MESSAGE], message).code == SCARD_S_SUCCESS;
}

bool PinPadReader::LoadSlot(unsigned index, std::string_view text) {
    // An index below firstText wraps round to a huge number, so the one comparison with kSlots
    // refuses it too. Slot 3 starts at 2 + 3 * 16 = 50, behind the mark.
    const unsigned slot = index - m_profile.firstText;
    return slot < kSlots &&
           WriteMemory(static_cast<int>(kMemoryMark.size() + slot * kSlotSize), Slot(text));
}

bool PinPadReader::LoadSlots(const std::vector<std::string>& texts) {
    std::string memory(kMemoryMark);
    // Indexes before firstText aren't meant for the reader, and those beyond the tenth slot have
    // no room. With fewer texts the remaining slots aren't written. Unlike LoadSlot this also
    // writes the mark.
    const std::size_t end = std::min<std::size_t>(texts.size(), m_profile.firstText + kSlots);
    for (std::size_t i = m_profile.firstText; i < end; ++i)
        memory += Slot(texts[i]);
    return WriteMemory(0, memory);
}

bool PinPadReader::WriteMemory(int offset, std::string_view bytes) {
    ByteVector command("B2A0");
    // One byte is enough for the offset, as the mark and ten slots end at 162.
    command.Append(static_cast<unsigned char>(offset));
    command += ToBytes(bytes);
    return Control(kWriteMemory, command).code == SCARD_S_SUCCESS;
}

PinPadReader::Answer PinPadReader::Send(int feature, const ByteVector& input) {
    return ControlOnce(m_features[feature], input);
}

int PinPadReader::EnterPin(int feature, const ByteVector& input) {
    const Answer answer = Send(feature, input);
    const int size = answer.bytes.size();
    if (size >= 2) {
        // The status word is the last two bytes, whatever precedes them: 90 00 gives 0x9000.
        const int sw = answer.bytes[size - 2] << 8 | answer.bytes[size - 1];
        // A verification asks for one PIN only, so there is nothing that could differ, and 0x6402
        // is passed on as wrong parameters.
        const bool isVerified =
            feature == FEATURE_VERIFY_PIN_DIRECT || feature == FEATURE_VERIFY_PIN_FINISH;
        return isVerified && sw == kPinsDiffer ? kWrongParameters : sw;
    }
    // The service hands the driver's codes on as 32 bits, without their sign.
    const bool isTimeOut =
        static_cast<std::int32_t>(answer.code) == -1 && m_model == PinPadModel::XiSign;
    // A code of 0xFFFFFFFF is -1 as 32 bits, but on this model alone it counts as a time-out;
    // otherwise the caller gets -1.
    return isTimeOut ? kTimeOut : -1;
}

long PinPadReader::ReadStatus(std::string* reader) const {
    // The extra zero byte ends the name even if the full length is used, and the zeros leave it
    // empty if nothing is written.
    char name[MAX_READERNAME + 1] = {};
    DWORD nameLength = MAX_READERNAME;
    DWORD state = 0;
    DWORD protocol = 0;
    BYTE atr[MAX_ATR_SIZE];
    DWORD atrLength = sizeof atr;
    const long code = SCardStatus(m_card, name, &nameLength, &state, &protocol, atr, &atrLength);
    if (reader)
        *reader = name;
    return code;
}

PinPadReader::Answer PinPadReader::ControlOnce(DWORD code, const ByteVector& input) {
    unsigned char answer[255] = {};
    DWORD length = 0;
    const long result = SCardControl(m_card, code, input.begin(), static_cast<DWORD>(input.size()),
                                     answer, sizeof answer, &length);
    // The code of a failed SCardControl may be the driver's own, so the connection itself is asked
    // whether the card was reset. Control relies on this.
    m_lastStatus = result == SCARD_S_SUCCESS ? SCARD_S_SUCCESS : CardStatus();
    if (result != SCARD_S_SUCCESS || length > sizeof answer)
        length = 0;
    return {result, ByteVector(answer, static_cast<long>(length))};
}

PinPadReader::Answer PinPadReader::Control(DWORD code, const ByteVector& input) {
    Answer answer = ControlOnce(code, input);
    DWORD protocol = 0;
    // Only a reset is worth a second try, and only one is made. SCARD_LEAVE_CARD keeps the
    // reconnection from resetting the card again. If it fails, the first answer is returned and
    // m_lastStatus still tells of the reset; otherwise the repeated exchange replaces both.
    if (m_lastStatus != SCARD_W_RESET_CARD ||
        SCardReconnect(m_card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1,
                       SCARD_LEAVE_CARD, &protocol) != SCARD_S_SUCCESS)
        return answer;
    return ControlOnce(code, input);
}

} // namespace SCU
