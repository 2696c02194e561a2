// What the functions of the codec answer when they fail: negative numbers, each with a text.
#pragma once

enum CodecError : int {
    CC_ERROR_SLOT_NOT_FOUND = -1102,

    CC_ERROR_FILE_NOT_FOUND = -1201,
    CC_ERROR_RECORD_NOT_FOUND = -1202,
    CC_ERROR_NOT_ALLOWED = -1209,
    CC_ERROR_INVALID_CARD = -1210,

    CC_ERROR_INVALID_ARGUMENTS = -1300,
    CC_ERROR_BUFFER_TOO_SMALL = -1303,
    CC_ERROR_INVALID_PIN_LENGTH = -1304,

    CC_ERROR_INTERNAL = -1400,
    CC_ERROR_INVALID_ASN1_OBJECT = -1401,
    CC_ERROR_ASN1_OBJECT_NOT_FOUND = -1402,
    CC_ERROR_ASN1_END_OF_CONTENTS = -1403,
    CC_ERROR_OUT_OF_MEMORY = -1404,
    CC_ERROR_OBJECT_NOT_FOUND = -1406,
    CC_ERROR_REQUESTED_OBJECT_NOT_FOUND = -1407,
    CC_ERROR_NOT_SUPPORTED = -1408,
    CC_ERROR_PASSPHRASE_REQUIRED = -1409,
    CC_ERROR_WRONG_PADDING = -1412,
    CC_ERROR_WRONG_CARD = -1413,

    CC_ERROR_PKCS15_APP_NOT_FOUND = -1901,
};

extern "C" {

// A constant text; the sign doesn't matter. "Unknown error" for numbers that have none.
const char* cc_strerror(int code);
}
