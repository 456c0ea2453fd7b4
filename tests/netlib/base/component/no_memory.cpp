#include <doctest/doctest.h>

#include <cstdlib>
#include <new>

#include "netlib/base/component/component_base.h"

using namespace tarn;

namespace {
thread_local bool has_memory = true;
}  // namespace

void* operator new(size_t size) {
  void* memory = has_memory ? std::malloc(size) : nullptr;
  return memory != nullptr ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

TEST_CASE(
    "without memory for its thread's first error a call still fails, and no failed event counts as a "
    "success") {
  ComponentBase component;
  has_memory = false;
  const int error = component.SetError(5, "no");
  bool is_thrown = false;
  try {
    component.SetEventError(5, "no");
  } catch (const std::bad_alloc&) {
    is_thrown = true;
  }
  has_memory = true;
  CHECK(error == 5);
  CHECK(is_thrown);
}
