#include "IAS/SRC/Unused/PinPad.h"

#include "SmartCardUtility/SRC/Readers/PinPadReader.h"

#include <stdexcept>

using SCU::PinPadModel;
using SCU::PinQuestions;

namespace {

constexpr SCU::PinPadProfile kProfile = {
    "Vexaro Access Client", 1, {{{"XIRING XI-SIGN USB V2", PinPadModel::XiSign}}}};

} // namespace

namespace IASSCU {

class CPinPad::Private {
public:
    explicit Private(long card) : reader(card, kProfile) {}

    template <typename Template>
    SCU::PinEntry Entry(const Template& command) const {
        return {SCU::CommandIn(command.apdu), command.minLength, command.maxLength, language, {}};
    }
    unsigned short EnterPin(int feature, const VC::ByteVector& structure);

    SCU::PinPadReader reader;
    unsigned short language = 0x0409;
    long lastStatus = 0;
};

unsigned short CPinPad::Private::EnterPin(int feature, const VC::ByteVector& structure) {
    const int sw = reader.EnterPin(feature, structure);
    if (sw == -1)
        lastStatus = reader.CardStatus();
    return static_cast<unsigned short>(sw);
}

CPinPad::CPinPad(long card) : m_private(std::make_unique<Private>(card)) {
    if (!m_private->reader.IsPinPad())
        throw std::runtime_error("Not PC/SC PIN pad reader");
}

CPinPad::~CPinPad() = default;

bool CPinPad::isPinPad(long card) {
    return SCU::PinPadReader(card, kProfile).IsPinPad();
}

int CPinPad::minPinLength() const {
    return m_private->reader.PinLengths().minPinLength;
}

int CPinPad::maxPinLength() const {
    return m_private->reader.PinLengths().maxPinLength;
}

void CPinPad::setLocale(unsigned short langId) {
    m_private->language = langId;
}

long CPinPad::getSCardStatus() const {
    return m_private->lastStatus;
}

bool CPinPad::loadStrings(const std::vector<std::string>& texts) {
    constexpr std::size_t kMostTexts = 255;
    SCU::PinPadReader& reader = m_private->reader;
    if (reader.Model() == PinPadModel::OneLine || reader.Model() == PinPadModel::WithDisplay)
        return reader.LoadSlots(texts);
    if (!reader.Has(FEATURE_SET_SPE_MESSAGE))
        return false;
    for (unsigned i = 0; i < texts.size() && i < kMostTexts; ++i) {
        if (!texts[i].empty() && !reader.LoadMessage(i, m_private->language, texts[i]))
            return false;
    }
    return true;
}

bool CPinPad::loadString(MessageIndex index, const std::string& text) {
    SCU::PinPadReader& reader = m_private->reader;
    return reader.Model() == PinPadModel::OneLine
               ? reader.LoadSlot(index, text)
               : reader.LoadMessage(index, m_private->language, text);
}

unsigned short CPinPad::verifyPin(const VerifyPinTemplate& command) {
    return m_private->EnterPin(
        FEATURE_VERIFY_PIN_DIRECT,
        SCU::PinVerifyStructure(m_private->Entry(command), command.pinOffset));
}

unsigned short CPinPad::changePin(const ChangePinTemplate& command) {
    return m_private->EnterPin(FEATURE_MODIFY_PIN_DIRECT,
                               SCU::PinModifyStructure(m_private->Entry(command), 0,
                                                       command.newPinOffset, PinQuestions::NewPin));
}

unsigned short CPinPad::replacePin(const ReplacePinTemplate& command) {
    return m_private->EnterPin(FEATURE_MODIFY_PIN_DIRECT,
                               SCU::PinModifyStructure(m_private->Entry(command),
                                                       command.oldPinOffset, command.newPinOffset,
                                                       PinQuestions::OldAndNewPin));
}

} // namespace IASSCU
