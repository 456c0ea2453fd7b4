// Where tasks keep their variables. When the machine has no more memory a reserve is left, so that what has begun can be
// undone, and files can be closed. Any thread may call.
#pragma once

#include <cstddef>

namespace tarn::platform::driver {

void* TakeTaskMemory(size_t size) noexcept;  // null when the reserve is used up as well
void GiveBackTaskMemory(void* memory) noexcept;

}  // namespace tarn::platform::driver
