#include "platform/driver/kernel/page_order.h"

#include <doctest/doctest.h>

using namespace tarn::platform::driver;

TEST_CASE("reads wait for writes of the same bytes, and a write knows of others' that were before it") {
  using Call = PageOrder::Call;
  using Kind = PageOrder::Kind;
  constexpr uint64_t kNode = 7;
  constexpr uint32_t kReader = 1, kWriter = 2;
  PageOrder order;
  {
    Call reading(order, Kind::kRead, {kNode, 0, 100, kReader});
    Call elsewhere(order, Kind::kWrite, {kNode + 1, 0, 100, kWriter});
    Call behind(order, Kind::kWrite, {kNode, 100, 200, kWriter});
    CHECK(reading.MayBegin());
    {
      Call writing(order, Kind::kWrite, {kNode, 50, 60, kWriter});
      CHECK(reading.IsOvertaken());
      CHECK_FALSE(reading.MayBegin());
      CHECK_FALSE(writing.IsOvertaken());
      CHECK(reading.MayBegin());  // the write's answer may have to wait for it
    }
    CHECK_FALSE(reading.IsOvertaken());
    Call later(order, Kind::kWrite, {kNode, 99, 100, kWriter});
    CHECK(later.IsOvertaken());  // the kernel may not have the answer yet
  }
  CHECK(Call(order, Kind::kWrite, {kNode, 99, 100, kWriter}).IsOvertaken());
  CHECK_FALSE(Call(order, Kind::kWrite, {kNode, 99, 100, kReader}).IsOvertaken());  // it had its answer first
  CHECK_FALSE(Call(order, Kind::kWrite, {kNode, 100, 200, kWriter}).IsOvertaken());
}
