// How many commands further on a test breaks off its next try, or by how much fewer tries it makes.
// The sanitizers watch the code, and needn't see it end after every command.
#pragma once

namespace test {

#ifdef __SANITIZE_ADDRESS__
constexpr int kCutStep = 4;
#else
constexpr int kCutStep = 1;
#endif

} // namespace test
