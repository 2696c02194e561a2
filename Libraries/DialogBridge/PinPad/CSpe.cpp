#include "DialogBridge/PinPad/CSpe.h"

#include "SmartCardUtility/SRC/Readers/PinPadReader.h"

#include <algorithm>
#include <atomic>
#include <initializer_list>
#include <stdexcept>
#include <utility>

using SCU::PinPadModel;
using SCU::PinQuestions;
using VC::ByteVector;

namespace {

constexpr SCU::PinPadProfile kProfile = {
    "Vexaro Atrium Client",
    0,
    {{{"XIRING XI-SIGN USB V2", PinPadModel::XiSign},
      {"Pellmar VexPC Pinpad", PinPadModel::WithDisplay},
      {"Vexaro Terminal NRX77000", PinPadModel::WithDisplay}}}};

constexpr int kHeader = 5; // of a command, before its data
constexpr int kMostData = 250;
constexpr unsigned kHighestVerifyOffset = 15;

std::atomic<unsigned short> usLocale = 0x0409;

void Require(bool condition, const char* otherwise) {
    if (!condition)
        throw std::runtime_error(otherwise);
}

// A PIN beside its place would reach the card as a wrong one, which the card counts.
void RequireInData(const unsigned char (&apdu)[256], unsigned offset, unsigned length) {
    Require(apdu[4] <= kMostData && offset < apdu[4] && length <= apdu[4] - offset,
            "PIN outside the data");
}

template <typename Template>
SCU::PinEntry Entry(const Template& command) {
    return {SCU::CommandIn(command.apdu), command.minLength, command.maxLength, usLocale,
            SCU::ReadPinPadTimeouts()};
}

ByteVector Structure(const SpeVerifyPinTemplate& command) {
    Require(command.pinOffset <= kHighestVerifyOffset, "PIN offset too high");
    RequireInData(command.apdu, command.pinOffset, command.maxLength);
    return SCU::PinVerifyStructure(Entry(command), command.pinOffset);
}

// The longest new PIN may well exceed the data: the limit also holds for the old one.
ByteVector Structure(const SpeChangePinTemplate& command) {
    RequireInData(command.apdu, command.newPinOffset, 1);
    return SCU::PinModifyStructure(Entry(command), 0, command.newPinOffset, PinQuestions::NewPin);
}

ByteVector Structure(const SpeReplacePinTemplate& command) {
    RequireInData(command.apdu, command.oldPinOffset, 1);
    RequireInData(command.apdu, command.newPinOffset, 1);
    const unsigned char* data = command.apdu + kHeader;
    const bool isOldMissing = data[command.oldPinOffset] == data[command.newPinOffset];
    return SCU::PinModifyStructure(Entry(command), command.oldPinOffset, command.newPinOffset,
                                   isOldMissing ? PinQuestions::OldAndNewPin
                                                : PinQuestions::NewPin);
}

} // namespace

class CSpe::Private {
public:
    explicit Private(long card);

    bool HasAll(std::initializer_list<int> features) const;
    void Start(int start, int finish, const ByteVector& structure);

    SCU::PinPadReader reader;
    int minPinLength = -1;
    int maxPinLength = -1;
    int finishFeature = 0; // of the started entry

private:
    void ReadPinLengths();
};

CSpe::Private::Private(long card) : reader(card, kProfile) {
    Require(reader.IsPinPad(), "Not PC/SC PIN pad reader");
    if (reader.Has(FEATURE_GET_TLV_PROPERTIES))
        ReadPinLengths();
    if (minPinLength == -1)
        minPinLength = reader.PinLengths().minPinLength;
    if (maxPinLength == -1)
        maxPinLength = reader.PinLengths().maxPinLength;
}

void CSpe::Private::ReadPinLengths() {
    constexpr int kMinPinSize = 6;
    constexpr int kMaxPinSize = 7;
    const ByteVector list = reader.Ask(FEATURE_GET_TLV_PROPERTIES).bytes;
    for (int i = 0; i + 2 < list.size(); i += 2 + list[i + 1]) {
        if (list[i + 1] != 1)
            continue;
        if (list[i] == kMinPinSize)
            minPinLength = list[i + 2];
        if (list[i] == kMaxPinSize)
            maxPinLength = list[i + 2];
    }
}

bool CSpe::Private::HasAll(std::initializer_list<int> features) const {
    return std::all_of(features.begin(), features.end(),
                       [this](int feature) { return reader.Has(feature); });
}

void CSpe::Private::Start(int start, int finish, const ByteVector& structure) {
    Require(HasAll({start, finish}), "Unsupported feature");
    finishFeature = 0;
    Require(reader.Send(start, structure).code == SCARD_S_SUCCESS, "SCardControl failed");
    finishFeature = finish;
}

CSpe::CSpe(long card) : m_private(std::make_unique<Private>(card)) {}

CSpe::~CSpe() = default;

bool CSpe::isSpe(long card) {
    return SCU::PinPadReader(card, kProfile).IsPinPad();
}

void CSpe::setLocale(unsigned short language) {
    usLocale = language;
}

long CSpe::getSCardStatus() const {
    return m_private->reader.LastStatus();
}

SpeCapabilities CSpe::getCapabilities() const {
    const bool hasStartFinish = m_private->HasAll(
        {FEATURE_VERIFY_PIN_START, FEATURE_VERIFY_PIN_FINISH, FEATURE_MODIFY_PIN_START,
         FEATURE_MODIFY_PIN_FINISH, FEATURE_GET_KEY_PRESSED});
    return {static_cast<std::uint32_t>(m_private->minPinLength),
            static_cast<std::uint32_t>(m_private->maxPinLength), 1, hasStartFinish,
            m_private->reader.Has(FEATURE_ABORT)};
}

bool CSpe::loadString(int index, const char* text) {
    SCU::PinPadReader& reader = m_private->reader;
    const auto number = static_cast<unsigned>(index);
    if (reader.Has(FEATURE_SET_SPE_MESSAGE))
        return reader.LoadMessage(number, usLocale, text);
    const bool hasMemory =
        reader.Model() == PinPadModel::OneLine || reader.Model() == PinPadModel::WithDisplay;
    return hasMemory && reader.LoadSlot(number, text);
}

int CSpe::directVerifyPin(const SpeVerifyPinTemplate& command) {
    return m_private->reader.EnterPin(FEATURE_VERIFY_PIN_DIRECT, Structure(command));
}

int CSpe::directChangePin(const SpeChangePinTemplate& command) {
    return m_private->reader.EnterPin(FEATURE_MODIFY_PIN_DIRECT, Structure(command));
}

int CSpe::directReplacePin(const SpeReplacePinTemplate& command) {
    return m_private->reader.EnterPin(FEATURE_MODIFY_PIN_DIRECT, Structure(command));
}

void CSpe::startVerifyPin(const SpeVerifyPinTemplate& command) {
    m_private->Start(FEATURE_VERIFY_PIN_START, FEATURE_VERIFY_PIN_FINISH, Structure(command));
}

void CSpe::startChangePin(const SpeChangePinTemplate& command) {
    m_private->Start(FEATURE_MODIFY_PIN_START, FEATURE_MODIFY_PIN_FINISH, Structure(command));
}

void CSpe::startReplacePin(const SpeReplacePinTemplate& command) {
    m_private->Start(FEATURE_MODIFY_PIN_START, FEATURE_MODIFY_PIN_FINISH, Structure(command));
}

int CSpe::getKeyPressed() {
    Require(m_private->reader.Has(FEATURE_GET_KEY_PRESSED), "Unsupported feature");
    if (m_private->finishFeature == 0)
        return 0;
    const auto answer = m_private->reader.Send(FEATURE_GET_KEY_PRESSED, ByteVector());
    Require(answer.code == SCARD_S_SUCCESS, "SCardControl failed");
    Require(!answer.bytes.empty(), "Missing data");
    return answer.bytes[answer.bytes.size() - 1];
}

int CSpe::finish() {
    Require(m_private->finishFeature != 0, "No active operation");
    return m_private->reader.EnterPin(std::exchange(m_private->finishFeature, 0), ByteVector());
}

int CSpe::abort() {
    Require(m_private->reader.Has(FEATURE_ABORT), "Unsupported feature");
    return m_private->reader.EnterPin(FEATURE_ABORT, ByteVector());
}
