#include <algorithm>

#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/Unused/card-internal.h"

namespace {

constexpr std::size_t kPinBlock = 8;
constexpr std::size_t kMaxBlockDigits = 12;
constexpr std::uint8_t kPinBlockFormat = 0x20;

PinInput Input(const std::uint8_t* pin, std::size_t length) {
    PinInput input;
    input.data = pin;
    input.length = length;
    return input;
}

PinCommand Command(PinCommandType command, unsigned type, int reference, const PinInput& pin1,
                   const PinInput& pin2 = {}) {
    return {command, 0, type, reference, pin1, pin2};
}

bool IsDigit(std::uint8_t octet) {
    return octet >= '0' && octet <= '9';
}

// --- PINs of the card's directory ----------------------------------------------------------------

struct Prompt {
    const char* pin;
    const char* soPin;
};

constexpr Prompt kPrompt{"Please enter PIN", "Please enter SO PIN"};
constexpr Prompt kNewPrompt{"Please enter new PIN", "Please enter new SO PIN"};
constexpr Prompt kPukPrompt{"Please enter PUK", "Please enter PUK"};

bool HasPinPad(const cc_card* card) {
    const SlotRecord* const slot = card && card->connection ? card->connection->slot : nullptr;
    return slot && (slot->flags & SLOT_HAS_PINPAD) != 0;
}

// Gives the input the form that the directory tells. `input` has the PIN.
int Prepare(PinInput& input, const PinInfoRecord* info, const Prompt& prompt, bool pinPad) {
    if (!info || info->magic != kPinMagic)
        return CC_ERROR_OBJECT_NOT_FOUND;
    if (info->storedLength > kMaxPin)
        return CC_ERROR_BUFFER_TOO_SMALL;
    input.minLength = info->minLength;
    input.maxLength = info->maxLength != 0 ? info->maxLength : kMaxPin;
    input.encoding = info->type == PIN_BCD ? PIN_ENCODING_BCD : PIN_ENCODING_ASCII;
    input.padLength = info->storedLength;
    input.padChar = info->padChar;
    if (pinPad) {
        input.prompt = (info->flags & PIN_SO) != 0 ? prompt.soPin : prompt.pin;
        input.data = nullptr;
        input.length = 0;
        return 0;
    }
    if (input.length < input.minLength || input.length > input.maxLength)
        return CC_ERROR_INVALID_PIN_LENGTH;
    return input.data ? 0 : CC_ERROR_INVALID_ARGUMENTS;
}

int Send(cc_card* card, PinInfoRecord& info, PinCommand& command) {
    command.pinType = kPinMethod;
    command.pinReference = info.reference;
    if (HasPinPad(card))
        command.flags |= PIN_COMMAND_USE_PINPAD;
    if ((info.flags & PIN_NEEDS_PADDING) != 0)
        command.flags |= PIN_COMMAND_NEEDS_PADDING;

    const CardLock lock(card);
    if (lock.Result() < 0)
        return lock.Result();
    if (info.path.length != 0) {
        const int result = cc_select_file(card, &info.path, nullptr);
        if (result < 0)
            return result;
    }
    // Unblocking, a card tells the tries of the PUK.
    return cc_pin_cmd(card, &command,
                      command.command == PIN_COMMAND_UNBLOCK ? nullptr : &info.triesLeft);
}

// The record of the PUK: the PIN that protects the PIN's own object. The PIN's when there is none.
int FindPuk(P15CardRecord* card, const PinInfoRecord* info, const PinInfoRecord*& puk) {
    puk = info;
    cc_pkcs15_object* object = nullptr;
    int result = cc_pkcs15_find_pin_by_auth_id(card, &info->authId, &object);
    if (result == 0 && object->authId.length != 0)
        result = cc_pkcs15_find_pin_by_auth_id(card, &object->authId, &object);
    if (result == 0)
        puk = static_cast<const PinInfoRecord*>(object->data);
    return result == CC_ERROR_REQUESTED_OBJECT_NOT_FOUND ? 0 : result;
}

} // namespace

int cc_pin_cmd(cc_card* card, PinCommand* command, int* triesLeft) {
    if (!card || !command)
        return CC_ERROR_INVALID_ARGUMENTS;
    if (card->connection && card->connection->operations.pin_cmd)
        return card->connection->operations.pin_cmd(card, command, triesLeft);
    if ((command->flags & PIN_COMMAND_USE_PINPAD) != 0)
        return CC_ERROR_NOT_SUPPORTED;
    const PinInput& pin1 = command->pin1;
    const PinInput& pin2 = command->pin2;
    switch (command->command) {
    case PIN_COMMAND_VERIFY:
        return Forward(&CardOperations::verify, card, command->pinType, command->pinReference,
                       pin1.data, pin1.length, triesLeft);
    case PIN_COMMAND_CHANGE:
        return Forward(&CardOperations::change_reference_data, card, command->pinType,
                       command->pinReference, pin1.data, pin1.length, pin2.data, pin2.length,
                       triesLeft);
    case PIN_COMMAND_UNBLOCK:
        return Forward(&CardOperations::reset_retry_counter, card, command->pinType,
                       command->pinReference, pin1.data, pin1.length, pin2.data, pin2.length);
    }
    return CC_ERROR_NOT_SUPPORTED;
}

int cc_verify(cc_card* card, unsigned type, int reference, const std::uint8_t* pin,
              std::size_t length, int* triesLeft) {
    PinCommand command = Command(PIN_COMMAND_VERIFY, type, reference, Input(pin, length));
    return cc_pin_cmd(card, &command, triesLeft);
}

int cc_change_reference_data(cc_card* card, unsigned type, int reference, const std::uint8_t* old,
                             std::size_t oldLength, const std::uint8_t* pin, std::size_t length,
                             int* triesLeft) {
    PinCommand command =
        Command(PIN_COMMAND_CHANGE, type, reference, Input(old, oldLength), Input(pin, length));
    return cc_pin_cmd(card, &command, triesLeft);
}

int cc_reset_retry_counter(cc_card* card, unsigned type, int reference, const std::uint8_t* puk,
                           std::size_t pukLength, const std::uint8_t* pin, std::size_t length) {
    PinCommand command =
        Command(PIN_COMMAND_UNBLOCK, type, reference, Input(puk, pukLength), Input(pin, length));
    return cc_pin_cmd(card, &command, nullptr);
}

int cc_build_pin(std::uint8_t* out, std::size_t size, const PinInput* pin, int pad) {
    if (!out || !pin || (pin->maxLength != 0 && pin->length > pin->maxLength))
        return CC_ERROR_INVALID_ARGUMENTS;
    const bool ascii = pin->encoding == PIN_ENCODING_ASCII;
    const bool block = pin->encoding == PIN_ENCODING_GLP;
    if ((block && pin->length > kMaxBlockDigits) ||
        (!ascii && !std::all_of(pin->data, pin->data + pin->length, IsDigit)))
        return CC_ERROR_INVALID_ARGUMENTS;

    const std::size_t used = ascii ? pin->length : block ? kPinBlock : (pin->length + 1) / 2;
    const std::size_t written = pad ? std::max(used, pin->padLength) : used;
    if (written > size)
        return CC_ERROR_BUFFER_TOO_SMALL;
    std::fill_n(out, written, pin->padChar);
    if (ascii) {
        std::copy_n(pin->data, pin->length, out);
        return static_cast<int>(written);
    }
    std::uint8_t* digits = out;
    if (block) {
        std::fill_n(out, kPinBlock, std::uint8_t{0xFF});
        *digits++ = static_cast<std::uint8_t>(kPinBlockFormat | pin->length);
    }
    // The half that an odd number of digits leaves keeps the padding.
    for (std::size_t i = 0; i < pin->length; ++i) {
        const unsigned digit = pin->data[i] - unsigned{'0'};
        std::uint8_t& octet = digits[i / 2];
        octet = static_cast<std::uint8_t>(i % 2 == 0 ? digit << 4 | (octet & 0x0F)
                                                     : (octet & 0xF0) | digit);
    }
    return static_cast<int>(written);
}

int cc_pkcs15_verify_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* pin,
                         std::size_t length) {
    PinCommand command = Command(PIN_COMMAND_VERIFY, 0, 0, Input(pin, length));
    const int result = Prepare(command.pin1, info, kPrompt, HasPinPad(card->card));
    return result < 0 ? result : Send(card->card, *info, command);
}

int cc_pkcs15_change_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* old,
                         std::size_t oldLength, const std::uint8_t* pin, std::size_t length) {
    PinCommand command =
        Command(PIN_COMMAND_CHANGE, 0, 0, Input(old, oldLength), Input(pin, length));
    int result = Prepare(command.pin1, info, kPrompt, HasPinPad(card->card));
    if (result == 0)
        result = Prepare(command.pin2, info, kNewPrompt, HasPinPad(card->card));
    return result < 0 ? result : Send(card->card, *info, command);
}

int cc_pkcs15_unblock_pin(P15CardRecord* card, PinInfoRecord* info, const std::uint8_t* puk,
                          std::size_t pukLength, const std::uint8_t* pin, std::size_t length) {
    PinCommand command =
        Command(PIN_COMMAND_UNBLOCK, 0, 0, Input(puk, pukLength), Input(pin, length));
    int result = Prepare(command.pin2, info, kNewPrompt, HasPinPad(card->card));
    const PinInfoRecord* pukInfo = nullptr;
    if (result == 0)
        result = FindPuk(card, info, pukInfo);
    if (result == 0)
        result = Prepare(command.pin1, pukInfo, kPukPrompt, HasPinPad(card->card));
    return result < 0 ? result : Send(card->card, *info, command);
}
