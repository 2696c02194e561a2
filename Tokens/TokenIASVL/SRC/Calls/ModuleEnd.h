// What other libraries started for this module and must end before it is gone.
#pragma once

namespace TokenIAS {

// After the last card was given up: the windows that are still open, and what the process shares
// with others. All is made again when it is needed.
void EndDialogs();

} // namespace TokenIAS
