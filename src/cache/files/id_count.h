// How often a file had got another id when it was found by the one that it has. A call by id passes that on to where it takes
// effect. If the file has got another one by then, it does nothing and returns kOtherId: somebody else may have the id now.
#pragma once

#include <cstdint>

namespace tarn {

using IdCount = uint64_t;
constexpr IdCount kAnyId = UINT64_MAX;  // that file is meant, whatever its id
constexpr int kOtherId = 0x480000FF;    // never leaves the engine

}  // namespace tarn
