// Does many alike things that wait for the disk or the backend, up to eight at a time.
//
//   int error = RunSideBySide(blocks.size(), [&](size_t i) { return blocks[i]->Save(); });
//
// Returns the first failure, by the order of numbers, after everything was tried. The calling thread works too, alone when
// there is no memory for others, and holds no lock of a cache.
#pragma once

#include <cstddef>

#include "netlib/base/function_ref.h"

namespace tarn {

int RunSideBySide(size_t count, FunctionRef<int(size_t number)> work);

}  // namespace tarn
