// The forms that names of volumes and files take on the way to the driver.
#include <doctest/doctest.h>

#include <string>

#include "drvsuplib/misc/nt_path.h"
#include "platform/errors.h"
#include "storlib/bus.h"
#include "storlib/drives.h"
#include "storlib/links.h"
#include "storlib/mounting_points.h"

using namespace tarn;

TEST_CASE("what may name a mounting point") {
  struct Row {
    const char16_t* name;
    bool strict, lenient;
  };
  constexpr Row kRows[] = {
      {u"Z:", true, true}, {u"Z:\\a", false, true}, {u"Z:a", false, false}, {u"1:", false, false},
      {u"", false, false}, {u"/mnt/x", true, true}, {u"a?b", false, false},
  };
  for (const Row& row : kRows) {
    CHECK(StorLibIsValidMountingPointName(row.name, true) == row.strict);
    CHECK(StorLibIsValidMountingPointName(row.name, false) == row.lenient);
  }
}

TEST_CASE("a listed name has the flags that it was added with") {
  using Mounting = StorLibMounting;
  struct Row {
    uint32_t link, mounting;
  };
  constexpr Row kRows[] = {
      {0, Mounting::kSymbolicLink},
      {0x1, Mounting::kSymbolicLink | Mounting::kSession},
      {0x100, Mounting::kMountManager},
      {0x412, Mounting::kNetwork | Mounting::kReadOnlyShare | Mounting::kOtherServer},
  };
  for (const Row& row : kRows) CHECK(StorLibMountingFlagsOf(row.link) == row.mounting);
}

TEST_CASE("a network name has three parts") {
  StorLibNetworkName parts;
  CHECK_FALSE(StorLibSplitNetworkName(u"a;b", &parts));
  REQUIRE(StorLibSplitNetworkName(u"Z:;;data;x", &parts));
  CHECK(parts.drive == u"Z:");
  CHECK(parts.server.empty());
  CHECK(parts.share == u"data;x");
}

TEST_CASE("paths as the kernel names them") {
  CHECK(StorLibMakeNtPath(u"\\\\?\\C:\\x") == u"\\??\\C:\\x");
  CHECK(StorLibMakeNtPath(u"\\\\server\\share") == u"\\Device\\Mup\\server\\share");
  std::u16string device = StorLibResolveFileName(u"C:\\");
  REQUIRE(!device.empty());
  CHECK(DsGetDosFilePathFromNtPath(device) == u"C:\\");
  CHECK(DsGetDosFilePathFromNtPath(device.substr(0, device.size() - 1) + u"2\\x").empty());
  CHECK(StorLibResolveFileName(u"C:\\no such file").empty());
  CHECK(platform::GetLastError() == platform::SystemError::kFileNotFound);
}
