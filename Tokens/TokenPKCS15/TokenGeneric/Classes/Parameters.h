// The numbers of TOK_GetParam and TOK_SetParam, as programs know them.
#pragma once

#include <p11-kit/pkcs11.h>

enum TokenParameter : CK_ULONG {
    TOKPARAM_PIN_TO_BE_CHANGED = 5,
    TOKPARAM_UNBLOCK_FINGERPRINTS = 6,
    TOKPARAM_IGNORED_8 = 8, // may be set, and does nothing; also below
    TOKPARAM_IGNORED_9 = 9,
    TOKPARAM_ALWAYS_0 = 10,
    TOKPARAM_ALWAYS_8 = 11,
    TOKPARAM_SECURE_PIN_INFO = 12,
    TOKPARAM_TOKEN_EXT_INFO = 13,
    TOKPARAM_USER_PIN_TRIES = 14,
    TOKPARAM_SO_PIN_TRIES = 15,
    TOKPARAM_SUSPEND = 16, // every process reads its cards anew, and the readers seem empty
    TOKPARAM_RESUME = 17,
    TOKPARAM_LOCK = 20, // keeps other programs from the card until as many unlocks
    TOKPARAM_UNLOCK = 21,
    TOKPARAM_BIO_FINGERS = 33,
    TOKPARAM_IGNORED_34 = 34,
    TOKPARAM_BIO_FINGERS_BLOCKED = 35,
    TOKPARAM_FILE_DATA = 45, // what the next two have found
    TOKPARAM_SELECT_PATH = 46,
    TOKPARAM_READ_FILE = 47,
};
