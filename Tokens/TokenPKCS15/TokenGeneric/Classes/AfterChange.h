// For what follows once the card has done what a call is for.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <exception>

// A failure is only logged. The caller would take it for one of the change, and the user would lose
// tries with a PIN that the card doesn't have any more.
template <typename Steps>
void AfterChange(const Steps& steps) {
    try {
        steps();
    } catch (const VC::CardFrameworkException& failure) {
        TOK_ERROR(failure.GetDebugMessage(), 0);
    } catch (const std::exception& failure) {
        TOK_ERROR(failure.what(), 0);
    }
}
