// What an open may bring back besides its result.
#include "tarnapi/routing.h"

#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "tarnapi/storage.h"

using namespace tarn;
using platform::SystemError;

namespace {

// A file that the calling thread is just opening.
struct Opening {
  Opening() { TarnCurrent().creating = &result; }
  ~Opening() {
    TarnCurrent() = {};
    platform::CloseDevice(result.routed_handle);
  }

  TarnStorage storage{TarnCallbackSet(), 0};
  TarnFileRecord file{storage};
  TarnCreateResult result;
};

const std::u16string kRunningProgram = u"/proc/self/exe";  // nobody may open it for writing

}  // namespace

TEST_CASE("an open is routed once, and says how") {
  struct {
    int32_t given;
    uint32_t kept;
  } rows[] = {{0x20, 0xE0}, {0x1, 0x1}, {0x400, 0x4E0}};
  for (auto& row : rows) {
    Opening opening;
    uint32_t flags = 0;
    CHECK_FALSE(TarnGetRoutingFlags(&flags));
    CHECK(TarnRouteToFile(opening.file, kRunningProgram, row.given));
    CHECK(TarnGetRoutingFlags(&flags));
    CHECK(flags == row.kept);
    CHECK_FALSE(TarnRouteToFile(opening.file, kRunningProgram, row.given));
    CHECK(platform::GetLastError() == DriverError::kNotInitialized);
  }
}

TEST_CASE("the driver is told of a file only as it is first opened") {
  const TarnFileInformation information = {.size = 5};
  Opening opening;
  CHECK(TarnSetRouteData(opening.file, information));
  CHECK(opening.result.information == information);
  opening.result.information = {};

  auto refusal = [&] { return ErrorUnless(TarnSetRouteData(opening.file, information)); };
  opening.file.is_root = true;
  CHECK(refusal() == SystemError::kInvalidParameter);
  opening.file.is_root = false;
  opening.file.open_count = 1;
  CHECK(refusal() == SystemError::kBusy);
  opening.file.open_count = 0;
  REQUIRE(TarnRouteToFile(opening.file, kRunningProgram, 0));
  CHECK(refusal() == DriverError::kNotInitialized);
  TarnCurrent() = {};
  CHECK(refusal() == DriverError::kNotInitialized);
  CHECK_FALSE(opening.result.HasInformation());
}
