/*
 * Pads the code with zeros to eight upper-case hexadecimal digits.
 */
#include "CardTracker/os_error.h"

#include "Platform/format_text.h"

std::string os_error::as_string(unsigned long code) {
    return VC::FormatText("Operating system error: %08lX", code);
}
