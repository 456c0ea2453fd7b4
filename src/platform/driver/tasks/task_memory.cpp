/*
 * Takes task memory from the heap, or from a fixed reserve when that fails; the address alone
 * tells where it goes back.
 */
#include "platform/driver/tasks/task_memory.h"

#include <array>
#include <atomic>
#include <new>

namespace tarn::platform::driver {

namespace {

constexpr size_t kBlocks = 128, kBlockSize = 8192;  // more than any task takes

struct Block {
  alignas(std::max_align_t) std::byte bytes[kBlockSize];
};
std::array<Block, kBlocks> reserve;  // costs nothing before it is used
std::array<std::atomic<bool>, kBlocks> is_taken;

}  // namespace

void* TakeTaskMemory(size_t size) noexcept {
  if (void* memory = ::operator new(size, std::nothrow)) return memory;
  // A size above one block skips the reserve. The exchange gives a block to one thread only.
  for (size_t i = 0; i < kBlocks && size <= kBlockSize; ++i)
    if (!is_taken[i].exchange(true)) return &reserve[i];
  return nullptr;
}

void GiveBackTaskMemory(void* memory) noexcept {
  const auto address = reinterpret_cast<uintptr_t>(memory), start = reinterpret_cast<uintptr_t>(&reserve);
  // An address below the reserve wraps to a huge number, so one comparison checks both ends.
  if (address - start < sizeof reserve)
    is_taken[(address - start) / kBlockSize] = false;
  else
    ::operator delete(memory);
}

}  // namespace tarn::platform::driver
