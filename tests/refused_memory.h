// Memory that runs out when a test says so. This replaces `new` in the whole program, so one of its files can include it.
//
//   until_refusal = 5;  // the fifth piece from now on
//   const int error = Work();
//   const bool was_refused = until_refusal.exchange(0) <= 0;
#pragma once

#include <atomic>
#include <cstdlib>
#include <new>
#include <utility>

namespace tarn::test {

inline std::atomic<int> until_refusal{0};
inline thread_local bool has_own_memory = false;

// What the thread takes meanwhile is neither counted nor refused.
struct OwnMemory {
  ~OwnMemory() { has_own_memory = had; }
  const bool had = std::exchange(has_own_memory, true);
};

inline void* Take(size_t size) {
  const bool counts = until_refusal > 0 && !has_own_memory;
  return counts && --until_refusal == 0 ? nullptr : std::malloc(size);
}

inline void* TakeOrThrow(size_t size) {
  if (void* memory = Take(size)) return memory;
  throw std::bad_alloc();
}

}  // namespace tarn::test

#pragma GCC diagnostic ignored "-Wmismatched-new-delete"  // g++ sees free() where it has inlined them

void* operator new(size_t size) {
  return tarn::test::TakeOrThrow(size);
}
void* operator new[](size_t size) {
  return tarn::test::TakeOrThrow(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return tarn::test::Take(size);
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return tarn::test::Take(size);
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete[](void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}
void operator delete[](void* memory, size_t) noexcept {
  std::free(memory);
}
void operator delete(void* memory, const std::nothrow_t&) noexcept {
  std::free(memory);
}
void operator delete[](void* memory, const std::nothrow_t&) noexcept {
  std::free(memory);
}
