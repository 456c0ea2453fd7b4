// What the crypto functions pass around: mostly keys, or made from keys. So the bytes are wiped before their memory is
// given back.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/system/memory.h"

namespace tarn::platform {

template <typename T>
struct WipingAllocator : std::allocator<T> {
  void deallocate(T* memory, size_t count) {
    WipeMemory(memory, count * sizeof(T));
    std::allocator<T>::deallocate(memory, count);
  }
};

using KeyBytes = std::vector<uint8_t, WipingAllocator<uint8_t>>;

}  // namespace tarn::platform
