#include "TraceText/call_table.h"

#include "Platform/format_text.h"

#include <cstring>

std::string ArgumentLines(const TracedCall& call, TraceForm::Lines TraceForm::*time,
                          const char* margin) {
    std::string text;
    const CK_ULONG* values = call.values;
    for (const TracedArgument& argument : call.text.arguments) {
        if (argument.label == nullptr)
            break;
        if (const TraceForm::Lines lines = argument.form->*time; lines != nullptr) {
            const bool isAligned = std::strchr(argument.label, '=') == nullptr;
            const int width = isAligned ? call.text.labelWidth : 0;
            text += lines(
                {VC::FormatText("%s%-*s%s", margin, width, argument.label, isAligned ? " = " : ""),
                 values, call.rv, call.isPrivate});
        }
        ++values;
    }
    return text;
}
