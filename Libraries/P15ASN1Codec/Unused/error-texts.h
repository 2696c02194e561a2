// The texts for the numbers of errors.h.
#pragma once

extern "C" {

// A constant text; the sign doesn't matter. "Unknown error" for numbers that have none.
const char* cc_strerror(int code);
}
