#include <doctest/doctest.h>

#include "netlib/base/component/component_base.h"
#include "refused_memory.h"

using namespace tarn;

TEST_CASE(
    "without memory for its thread's first error a call still fails, and no failed event counts as a "
    "success") {
  ComponentBase component;
  test::until_refusal = 1;
  const int error = component.SetError(5, "no");
  bool is_thrown = false;
  test::until_refusal = 1;
  try {
    component.SetEventError(5, "no");
  } catch (const std::bad_alloc&) {
    is_thrown = true;
  }
  CHECK(error == 5);
  CHECK(is_thrown);
}
