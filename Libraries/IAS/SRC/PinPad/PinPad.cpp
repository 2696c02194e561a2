/*
 * Drives card readers with a keypad of their own through PC/SC control codes, so that the user
 * types the PIN at the reader and the host gets back a status word. Discovery comes first: it
 * reads the reader's feature list, then settles its kind and the width of its display, and the
 * later calls depend on these. Language and texts are set next, since loaded messages carry the
 * language. Entering, changing or replacing a PIN then builds a block of fixed fields with the
 * card command behind it and sends it under the control code that the reader named for the
 * feature.
 */
#include "IAS/SRC/PinPad/PinPad.h"

#include "CoreLib/ByteVector.h"
#include "CoreLib/numeric_cast.h"

#include <reader.h>
#include <winscard.h>

#include <algorithm>
#include <array>
#include <stdexcept>

using VC::ByteVector;

namespace {

// The kind is the index into _readerAttr, so both must keep the same order.
enum ReaderKind { OneLine, WithDisplay, XiSign, Ordinary };

constexpr char kModelWithMemory[] = "VexTwRC2";
constexpr char kXiSignName[] = "XIRING XI-SIGN USB V2";
constexpr char kApplication[] = "Vexaro Access Client";

constexpr DWORD kWriteMemory = SCARD_CTL_CODE(2048);
constexpr DWORD kAskModel = SCARD_CTL_CODE(2049);

// Text i starts at 2 + (i - 1) * 16: text 3 at 34, and text 10 at 146, which still fits the
// one-byte offset of LoadMemory.
constexpr std::size_t kSlotSize = 16;
constexpr std::size_t kSlots = 10;
constexpr int kSlotsStart = 2; // in the message memory, behind its mark "ML"

// Keeps the length of a text within the single byte that LoadMessage has for it.
constexpr std::size_t kLongestText = 200;
constexpr unsigned kHighestMessage = 254;

constexpr unsigned char kAsciiFromTheLeft = 0x82; // with offsets in bytes
constexpr unsigned char kOnValidationKey = 0x02;

constexpr unsigned short kTimeOut = 0x6400;
constexpr unsigned short kPinsDiffer = 0x6402;
constexpr unsigned short kWrongParameters = 0x6B80;
// EnterPin's own value for an entry without an answer from the card; getSCardStatus then tells
// more.
constexpr unsigned short kNoStatusWord = 0xFFFF;

// What the reader asks the user for, as the fields of PIN_MODIFY_STRUCTURE want it.
struct Questions {
    unsigned char confirmPin;
    unsigned char count;
    unsigned char messages[3];
};
// The new PIN is asked for twice, under messages 1 and 2. The last 0 just fills the place that a
// count of 2 leaves over.
constexpr Questions kNewPin = {0x01, 2, {1, 2, 0}};
// The old PIN is asked for first, under message 0, which is why the count and the bits of
// confirmPin differ from kNewPin.
constexpr Questions kOldAndNewPin = {0x03, 3, {0, 1, 2}};

struct Answer {
    long code;
    ByteVector bytes; // none after a failure
};

ByteVector ToBytes(const std::string& text) {
    return ByteVector(reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<long>(text.size()));
}

// compare stops at the end of a short text, which then simply differs. Names of readers need this
// test because PC/SC puts numbers behind them.
bool StartsWith(const std::string& text, const std::string& start) {
    return text.compare(0, start.size(), start) == 0;
}

// Fills up with blanks or cuts, so that the texts behind stay at their offsets: "Enter PIN" gets 7
// blanks.
std::string Slot(std::string text) {
    text.resize(kSlotSize, ' ');
    return text;
}

// The fields, the length of the command as four bytes, the lowest first, and the command.
template <int Size>
ByteVector Structure(const unsigned char (&fields)[Size], const unsigned char (&apdu)[256]) {
    constexpr int kHeader = 5;
    // The fifth byte of the command counts its data: 8 bytes of data make a length of 13. The sum
    // must fit one byte, so 250 bytes of data are the most.
    const auto length = numeric_cast<unsigned char>(apdu[4] + kHeader);
    ByteVector structure(fields, Size);
    structure.Append(length);
    // Adds the three high bytes of the length, so 13 becomes 0D 00 00 00.
    structure.resize(Size + 4, 0);
    structure.AppendAtByteBuffer(apdu, length);
    return structure;
}

} // namespace

namespace IASSCU {

// What is known about one reader. It borrows the card handle: it reconnects it after a reset but
// doesn't close it.
class CPinPad::Private {
public:
    explicit Private(long card) : m_card(card) {}

    bool Discover();
    bool LoadMemory(int offset, const std::string& bytes);
    bool LoadMessage(unsigned index, const std::string& text);
    ByteVector ModifyStructure(const unsigned char (&apdu)[256], std::uint64_t oldOffset,
                               std::uint64_t newOffset, unsigned char minLength,
                               unsigned char maxLength, const Questions& questions) const;
    unsigned short EnterPin(int feature, const ByteVector& structure);

    // A control code of 0 means that the reader didn't offer the feature. The tag isn't checked
    // against the size of the array, so callers pass the FEATURE_ constants up to the display
    // properties.
    bool Has(int feature) const { return m_features[feature] != 0; }

    struct ReaderAttr {
        int minPinLength;
        int maxPinLength;
    };
    static constexpr ReaderAttr _readerAttr[] = {{4, 8}, {1, 16}, {1, 12}, {1, 8}}; // by kind

    ReaderKind m_kind = Ordinary;
    // US English until setLocale is called.
    unsigned char m_language[2] = {0x04, 0x09}; // unlike other numbers the high byte first
    // Set when an entry ends without a status word; a later success doesn't clear it.
    long m_lastStatus = 0;

private:
    void ReadFeatures();
    ReaderKind FindKind();
    std::size_t FindDisplayChars();
    long CardStatus(std::string* reader = nullptr) const;
    bool RenewAfterReset();
    Answer ControlOnce(DWORD code, const ByteVector& input);
    Answer Control(DWORD code, const ByteVector& input);

    const SCARDHANDLE m_card;
    std::array<DWORD, FEATURE_IFD_DISPLAY_PROPERTIES + 1> m_features{}; // control codes by tag
    std::size_t m_displayChars = kLongestText;
};

bool CPinPad::Private::Discover() {
    // Must come first, as the two searches below look features up. When it fails, the list stays
    // empty and the reader counts as one without a PIN pad.
    ReadFeatures();
    if (!Has(FEATURE_VERIFY_PIN_DIRECT) || !Has(FEATURE_MODIFY_PIN_DIRECT))
        return false;
    m_kind = FindKind();
    m_displayChars = FindDisplayChars();
    return true;
}

void CPinPad::Private::ReadFeatures() {
    constexpr int kEntry = 6;
    const ByteVector list = Control(CM_IOCTL_GET_FEATURE_REQUEST, ByteVector(0)).bytes;
    // An entry is a tag, the length 4 and a control code. An incomplete entry at the end is left
    // out.
    for (int i = 0; i + kEntry <= list.size(); i += kEntry) {
        const unsigned char* entry = list.begin() + i;
        // Also keeps unknown high tags from writing behind the array.
        if (entry[0] >= m_features.size() || entry[1] != 4)
            continue;
        // The high byte comes first: 42 33 00 06 is 0x42330006. The bytes are widened before the
        // shift, as 24 places could otherwise reach the sign of an int.
        m_features[entry[0]] =
            DWORD{entry[2]} << 24 | DWORD{entry[3]} << 16 | DWORD{entry[4]} << 8 | entry[5];
    }
}

ReaderKind CPinPad::Private::FindKind() {
    const ByteVector model = Control(kAskModel, ByteVector("8401070000000000")).bytes;
    // A reader that doesn't know the question gives no bytes, which match nothing, and is then
    // judged by its name. The size is taken without the closing zero of the literal.
    if (model.substr(0, sizeof kModelWithMemory - 1) == ToBytes(kModelWithMemory))
        return Has(FEATURE_IFD_DISPLAY_PROPERTIES) ? WithDisplay : OneLine;
    std::string name;
    CardStatus(&name);
    return StartsWith(name, kXiSignName) ? XiSign : Ordinary;
}

std::size_t CPinPad::Private::FindDisplayChars() {
    if (!Has(FEATURE_IFD_DISPLAY_PROPERTIES))
        return kLongestText;
    const ByteVector display =
        Control(m_features[FEATURE_IFD_DISPLAY_PROPERTIES], ByteVector(0)).bytes;
    if (display.size() < 4)
        return kLongestText;
    // The width has its low byte first: 10 00 means 16 characters.
    return std::min<std::size_t>(display[0] | display[1] << 8, kLongestText);
}

long CPinPad::Private::CardStatus(std::string* reader) const {
    // The buffer is zeroed and one byte longer than PC/SC is told, so the name ends properly even
    // when the call fails; it is empty then.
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

// After another program has reset the card, calls on the handle fail until it is reconnected. True
// means that this was the cause and is mended, so that a repeat makes sense. The card is left as
// it is, to avoid another reset.
bool CPinPad::Private::RenewAfterReset() {
    DWORD protocol = 0;
    return CardStatus() == SCARD_W_RESET_CARD &&
           SCardReconnect(m_card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1,
                          SCARD_LEAVE_CARD, &protocol) == SCARD_S_SUCCESS;
}

Answer CPinPad::Private::ControlOnce(DWORD code, const ByteVector& input) {
    unsigned char answer[255] = {};
    DWORD length = 0;
    const long result = SCardControl(m_card, code, input.begin(), static_cast<DWORD>(input.size()),
                                     answer, sizeof answer, &length);
    // A length beyond the buffer can't be used, so the answer counts as empty.
    if (result != SCARD_S_SUCCESS || length > sizeof answer)
        length = 0;
    return {result, ByteVector(answer, static_cast<long>(length))};
}

// Repeats a command once, and only after a reset. This suits questions and texts, which do no harm
// when sent twice; PIN entry goes through ControlOnce instead.
Answer CPinPad::Private::Control(DWORD code, const ByteVector& input) {
    Answer answer = ControlOnce(code, input);
    if (answer.code == SCARD_S_SUCCESS || !RenewAfterReset())
        return answer;
    return ControlOnce(code, input);
}

bool CPinPad::Private::LoadMemory(int offset, const std::string& bytes) {
    ByteVector command("B2A0");
    command.Append(static_cast<unsigned char>(offset));
    command += ToBytes(bytes);
    return Control(kWriteMemory, command).code == SCARD_S_SUCCESS;
}

bool CPinPad::Private::LoadMessage(unsigned index, const std::string& text) {
    constexpr int kApplicationSize = 32;
    // An empty text counts as a failure here, so loadStrings skips those before it calls.
    if (!Has(FEATURE_SET_SPE_MESSAGE) || index > kHighestMessage || text.empty())
        return false;
    const std::string shown = text.substr(0, m_displayChars);
    ByteVector message = ToBytes(kApplication);
    message.resize(kApplicationSize, 0);
    message.Append(static_cast<unsigned char>(index - 1)); // readers count from 0
    message.AppendAtByteBuffer(m_language, sizeof m_language);
    message.Append(static_cast<unsigned char>(shown.size()));
    message += ToBytes(shown);
    return Control(m_features[FEATURE_SET_SPE_MESSAGE], message).code == SCARD_S_SUCCESS;
}

ByteVector CPinPad::Private::ModifyStructure(const unsigned char (&apdu)[256],
                                             std::uint64_t oldOffset, std::uint64_t newOffset,
                                             unsigned char minLength, unsigned char maxLength,
                                             const Questions& questions) const {
    // Byte by byte in the order of PIN_MODIFY_STRUCTURE. The first maxLength is the size of the
    // PIN block. The second forms a 16-bit number with minLength, low byte first: 4 to 8 digits
    // are 08 04, that is 0x0408.
    const unsigned char fields[] = {
        0, // time-outs: the reader's
        0,
        kAsciiFromTheLeft,
        maxLength,
        0,
        numeric_cast<unsigned char>(oldOffset),
        numeric_cast<unsigned char>(newOffset),
        maxLength,
        minLength,
        questions.confirmPin,
        kOnValidationKey,
        questions.count,
        m_language[0],
        m_language[1],
        questions.messages[0],
        questions.messages[1],
        questions.messages[2],
        0, // prologue of the protocol T=1
        0,
        0,
    };
    return Structure(fields, apdu);
}

unsigned short CPinPad::Private::EnterPin(int feature, const ByteVector& structure) {
    // Sent without the repeat of Control, which would ask the user for the PIN again.
    const Answer answer = ControlOnce(m_features[feature], structure);
    const int size = answer.bytes.size();
    // The status word is the last two bytes, whatever stands before them: 90 00 gives 0x9000.
    if (size >= 2)
        return static_cast<unsigned short>(answer.bytes[size - 2] << 8 | answer.bytes[size - 1]);
    // The service hands the driver's codes on as 32 bits, without their sign.
    if (static_cast<std::int32_t>(answer.code) == -1 && m_kind == XiSign)
        return kTimeOut;
    // Read at once, so that getSCardStatus can tell a removed or reset card from trouble in the
    // reader.
    m_lastStatus = CardStatus();
    return kNoStatusWord;
}

CPinPad::CPinPad(long card) : m_private(std::make_unique<Private>(card)) {
    if (!m_private->Discover())
        throw std::runtime_error("Not PC/SC PIN pad reader");
}

CPinPad::~CPinPad() = default;

// Runs the whole discovery on a temporary object, with its control calls to the reader. A handle
// that doesn't work gives false, not an exception.
bool CPinPad::isPinPad(long card) {
    return Private(card).Discover();
}

int CPinPad::minPinLength() const {
    return Private::_readerAttr[m_private->m_kind].minPinLength;
}

int CPinPad::maxPinLength() const {
    return Private::_readerAttr[m_private->m_kind].maxPinLength;
}

// 0x040C becomes 04 0C. Messages loaded before keep the language they were sent with.
void CPinPad::setLocale(unsigned short langId) {
    m_private->m_language[0] = static_cast<unsigned char>(langId >> 8);
    m_private->m_language[1] = static_cast<unsigned char>(langId);
}

long CPinPad::getSCardStatus() const {
    return m_private->m_lastStatus;
}

bool CPinPad::loadStrings(const std::vector<std::string>& texts) {
    // These readers get everything in one write: the mark and up to ten slots. Text 0 has no slot,
    // and an empty text becomes a blank one so that the next keeps its place.
    if (m_private->m_kind == OneLine || m_private->m_kind == WithDisplay) {
        std::string memory = "ML";
        for (std::size_t i = 1; i < texts.size() && i <= kSlots; ++i)
            memory += Slot(texts[i]);
        return m_private->LoadMemory(0, memory);
    }
    if (!m_private->Has(FEATURE_SET_SPE_MESSAGE))
        return false;
    // Stops at the first text the reader refuses; those before it stay loaded.
    for (unsigned i = 0; i < texts.size() && i <= kHighestMessage; ++i) {
        if (!texts[i].empty() && !m_private->LoadMessage(i, texts[i]))
            return false;
    }
    return true;
}

bool CPinPad::loadString(MessageIndex index, const std::string& text) {
    // WithDisplay also takes this way, although loadStrings writes to its memory.
    if (m_private->m_kind != OneLine)
        return m_private->LoadMessage(index, text);
    if (index < 1 || index > kSlots)
        return false;
    const int offset = kSlotsStart + static_cast<int>((index - 1) * kSlotSize);
    return m_private->LoadMemory(offset, Slot(text));
}

unsigned short CPinPad::verifyPin(const VerifyPinTemplate& command) {
    // The offset of the PIN goes into bits 3 to 6, so it can be 15 at most: 5 becomes 0x28, and
    // with the format 0xAA.
    const auto place = static_cast<unsigned char>((command.pinOffset & 0x0F) << 3);
    const unsigned char fields[] = {
        0, // time-outs: the reader's
        0,
        static_cast<unsigned char>(kAsciiFromTheLeft | place),
        command.maxLength,
        0,
        command.maxLength,
        command.minLength,
        kOnValidationKey,
        1, // message, the one at 0
        m_private->m_language[0],
        m_private->m_language[1],
        0,
        0, // prologue of the protocol T=1
        0,
        0,
    };
    const unsigned short sw =
        m_private->EnterPin(FEATURE_VERIFY_PIN_DIRECT, Structure(fields, command.apdu));
    // With a single PIN there is nothing to differ from, so the reader's code for it is passed on
    // as wrong parameters.
    return sw == kPinsDiffer ? kWrongParameters : sw;
}

unsigned short CPinPad::changePin(const ChangePinTemplate& command) {
    // The old offset is 0 because kNewPin doesn't ask for the old PIN.
    return m_private->EnterPin(FEATURE_MODIFY_PIN_DIRECT,
                               m_private->ModifyStructure(command.apdu, 0, command.newPinOffset,
                                                          command.minLength, command.maxLength,
                                                          kNewPin));
}

unsigned short CPinPad::replacePin(const ReplacePinTemplate& command) {
    return m_private->EnterPin(FEATURE_MODIFY_PIN_DIRECT,
                               m_private->ModifyStructure(command.apdu, command.oldPinOffset,
                                                          command.newPinOffset, command.minLength,
                                                          command.maxLength, kOldAndNewPin));
}

} // namespace IASSCU
