#include "TokenPKCS15/TokenGeneric/Classes/PinPad.h"

#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <reader.h>

#include <algorithm>
#include <cctype>
#include <string_view>

namespace {

using SCU::CommandApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr unsigned long kFirmware = SCARD_CTL_CODE(2048);
constexpr unsigned long kAttributes = SCARD_CTL_CODE(2049);
constexpr unsigned long kKeyboardVerify = 0x312028;

struct Feature {
    int tag;
    unsigned long PinPad::Features::*code;
};
constexpr Feature kFeatures[] = {
    {FEATURE_VERIFY_PIN_DIRECT, &PinPad::Features::verifyDirect},
    {FEATURE_VERIFY_PIN_START, &PinPad::Features::verifyStart},
    {FEATURE_VERIFY_PIN_FINISH, &PinPad::Features::verifyFinish},
    {FEATURE_MODIFY_PIN_DIRECT, &PinPad::Features::modifyDirect},
    {FEATURE_MODIFY_PIN_START, &PinPad::Features::modifyStart},
    {FEATURE_MODIFY_PIN_FINISH, &PinPad::Features::modifyFinish},
    {FEATURE_GET_KEY_PRESSED, &PinPad::Features::getKeyPressed},
    {FEATURE_SET_SPE_MESSAGE, &PinPad::Features::setSpeMessage},
    {FEATURE_IFD_PIN_PROPERTIES, &PinPad::Features::ifdPinProperties},
};

ByteVector Ask(CardObject& card, unsigned long code, const ByteVectorBase& input) {
    SCU::ResponseApdu response;
    card.SendReaderCommand(code, CommandApdu(input), response);
    return response.GetBytes();
}

// Entries of a tag, a length and a value; a code has its highest byte first.
PinPad::Features ReadFeatures(const ByteVector& list) {
    constexpr int kHeader = 2;
    constexpr int kCode = 4;
    PinPad::Features features;
    for (int i = 0; i + kHeader <= list.size() && i + kHeader + list[i + 1] <= list.size();
         i += kHeader + list[i + 1]) {
        const unsigned char* const value = list.begin() + i + kHeader;
        for (const Feature& feature : kFeatures) {
            if (feature.tag == list[i] && list[i + 1] >= kCode)
                features.*feature.code = static_cast<unsigned long>(value[0]) << 24 |
                                         static_cast<unsigned long>(value[1]) << 16 |
                                         static_cast<unsigned long>(value[2]) << 8 | value[3];
        }
    }
    return features;
}

bool IsConnected(CardObject& card) try {
    CardObject::PCSCStatus status;
    card.GetCardStatus(status);
    return true;
} catch (const VC::CardFrameworkException&) {
    return false;
}

bool StartsWith(std::string_view text, std::string_view start) {
    return text.substr(0, start.size()) == start;
}

// A reader tells it as "VexTwRC2-V2.00-GL08": the number counts the versions of one model.
PinPad::Version VersionOf(const ByteVector& answer) {
    constexpr std::size_t kNumber = 17;
    constexpr int kLastWithShortPins = 8;
    const std::string_view text(reinterpret_cast<const char*>(answer.begin()),
                                static_cast<std::size_t>(answer.size()));
    if (StartsWith(text, "VexTwRC2-V2.00-GL")) {
        int number = 0;
        for (const char digit : text.substr(kNumber, 2)) {
            if (std::isdigit(static_cast<unsigned char>(digit)) == 0)
                break;
            number = number * 10 + (digit - '0');
        }
        return number <= kLastWithShortPins ? PinPad::Version::ShortPins
                                            : PinPad::Version::LongPins;
    }
    if (StartsWith(text, "VexTwRC2-V2.10-GL") || StartsWith(text, "VexTwTP2-V2.10-GL"))
        return PinPad::Version::LongPins;
    if (StartsWith(text, "VexKB") && text.size() >= 9 && text.substr(7, 2) == "-V")
        return PinPad::Version::Keyboard;
    return PinPad::Version::Unknown;
}

int BufferLengthOf(PinPad::Version version) {
    switch (version) {
    case PinPad::Version::ShortPins:
        return 16;
    case PinPad::Version::LongPins:
        return 32;
    default:
        return -1;
    }
}

// ---- Texts ----

struct Message {
    std::string_view forUser;
    std::string_view forSo;
};
constexpr Message kEnter = {"Enter User PIN", "Enter SO PIN"};
constexpr Message kNew = {"New User PIN", "New SO PIN"};
constexpr Message kConfirm = {"Confirm User PIN", "Confirm SO PIN"};
constexpr std::string_view kAnswers[] = {"PIN OK",         "Incorrect PIN", "Time Out",
                                         "* retries left", "Insert Card",   "Card Error",
                                         "Locked card"};

// In the places of the reader's memory for them.
std::array<std::string_view, 10> TextsFor(PinPad::Action action) {
    using Action = PinPad::Action;
    const bool isSo = action == Action::VerifySo || action == Action::ChangeSo;
    // The security officer unblocks the user's PIN with his own.
    const bool entersSo = isSo || action == Action::UnblockUser;
    std::array<std::string_view, 10> texts{entersSo ? kEnter.forSo : kEnter.forUser,
                                           isSo ? kNew.forSo : kNew.forUser,
                                           isSo ? kConfirm.forSo : kConfirm.forUser};
    std::copy(std::begin(kAnswers), std::end(kAnswers), texts.begin() + 3);
    return texts;
}

} // namespace

// ---- What the reader can do ----

bool PinPad::IsThere(CardObject* card) {
    if (m_state == State::NotAsked && card != nullptr && card->IsOpen(true)) {
        if (Detect(*card))
            m_state = State::Present;
        else if (IsConnected(*card))
            m_state = State::Missing;
    }
    return m_state == State::Present;
}

bool PinPad::Detect(CardObject& card) {
    try {
        if (HasFeatures(card))
            return true;
    } catch (const VC::CardFrameworkException&) {
        // Some readers know only questions of their own.
    }
    return IsKeyboard(card);
}

bool PinPad::HasFeatures(CardObject& card) {
    m_features = ReadFeatures(Ask(card, CM_IOCTL_GET_FEATURE_REQUEST, {}));
    const bool hasSteps = (m_features.verifyStart != 0 && m_features.verifyFinish != 0) ||
                          (m_features.modifyStart != 0 && m_features.modifyFinish != 0);
    if (m_features.verifyDirect == 0 && m_features.modifyDirect == 0 && !hasSteps)
        return false;
    if (m_features.ifdPinProperties != 0)
        Ask(card, m_features.ifdPinProperties, ByteVector::Zeros(8));
    m_timeouts = SCU::ReadPinPadTimeouts();
    try {
        m_version = VersionOf(Ask(card, kAttributes, ByteVector("84010700")));
    } catch (const VC::CardFrameworkException&) {
        m_version = Version::Unknown;
    }
    m_bufferLength = BufferLengthOf(m_version);
    if (m_version == Version::Keyboard) // one that announces its features is like the others
        m_version = Version::LongPins;
    return true;
}

bool PinPad::IsKeyboard(CardObject& card) try {
    m_features = {};
    if (VersionOf(Ask(card, kFirmware, ByteVector("02"))) != Version::Keyboard)
        return false;
    m_version = Version::Keyboard;
    m_features.verifyDirect = kKeyboardVerify;
    return true;
} catch (const VC::CardFrameworkException&) {
    return false;
}

bool PinPad::Takes(int pinLength) const {
    return m_bufferLength < 0 || pinLength <= m_bufferLength;
}

// ---- Its display ----

bool PinPad::setSpeMessage(CardObject& card, Action action) const try {
    constexpr int kOwner = 32; // its name, which is empty
    if (m_state != State::Present || m_features.setSpeMessage == 0)
        return TOK_ANSWER(false);
    unsigned char place = 0;
    for (const std::string_view text : TextsFor(action)) {
        auto message = ByteVector::Zeros(kOwner);
        message.Append(place++);
        message.Append(static_cast<unsigned short>(0)); // no language
        message.Append(static_cast<unsigned char>(text.size()));
        message.AppendAtByteBuffer(reinterpret_cast<const unsigned char*>(text.data()),
                                   static_cast<int>(text.size()));
        Ask(card, m_features.setSpeMessage, message);
    }
    return TOK_ANSWER(true);
} catch (const VC::CardFrameworkException&) {
    return TOK_ANSWER(false);
}
