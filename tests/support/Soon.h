#pragma once

#include <chrono>

namespace test {

// Longer than anything takes on a busy machine that ends by itself, and shorter than what waits for
// its limit.
constexpr std::chrono::seconds kSoon(15);

} // namespace test
