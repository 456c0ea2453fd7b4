// The component's properties, settings and methods.
#include <doctest/doctest.h>

#include "ctlclass/fuse/application.h"
#include "netlib/base/errors.h"
#include "platform/errors.h"

using namespace tarn;
using platform::SystemError;

TEST_CASE("settings start as documented and reach the volume") {
  struct {
    const char* name;
    const char* value;
    const char* other;
  } cases[] = {
      {"Timeout", "30000", "500"},
      {"MetadataCacheEnabled", "True", "False"},
      {"NonExistentFilesCacheEnabled", "True", "False"},
      {"AsyncMountingPointNotifications", "True", "False"},
      {"AuthenticationId", "0", "3"},
      {"StorageCharacteristics", "16", "1"},
      {"StorageType", "0", "1"},
      {"FireSetFileSizeOnWrite", "False", "True"},  // the volume's own
      {"FastRenameMove", "True", "False"},
      {"CodePage", "0", "65001"},
  };
  FuseApplication application;
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(application.Ask(c.name) == c.value);
    CHECK(application.Set((std::string(c.name) + "=" + c.other).c_str()) == 0);
    CHECK(application.Ask(c.name) == c.other);
  }
  CHECK(application.Core().Settings().metadata_cache_enabled == false);
  CHECK(application.Object().Core().GetCodePage() == 65001);
  CHECK(application.Set("Colour=red") == Error::kRefused);
  CHECK(application.Ask("LastError") == "Unknown config setting.");
  CHECK(application.Set("AllInMainThread=True") == SystemError::kInvalidParameter);
  CHECK(application.Set("OmitEventFilenames=True") == SystemError::kInvalidParameter);
}

TEST_CASE("properties") {
  FuseApplication application;
  FUSE& fuse = application.Object();
  CHECK(fuse.Get(FUSE_Property_SerializeEvents, 0, nullptr) == 0);
  CHECK(fuse.Set(FUSE_Property_SerializeEvents, 1) == 0);
  CHECK(fuse.Set(FUSE_Property_SerializeEvents, 2) ==
        SystemError::kInvalidParameter);  // nobody would dispatch
  CHECK(fuse.Get(FUSE_Property_SerializeEvents, 0, nullptr) == 1);
  CHECK(fuse.Get(FUSE_Property_StorageCharacteristics, 0, nullptr) == 16);
  int64_t value = int64_t{5} << 40, read = 0;
  CHECK(fuse.Set(FUSE_Property_UserValue64, event::AddressOf(&value)) == 0);
  CHECK(fuse.Get(FUSE_Property_UserValue64, 0, &read) == 0);
  CHECK(read == value);

  CHECK(application.Do(FUSE_Method_AddDeniedProcess, {event::AddressOf("vi"), 0, 1, 0x1F}) == 0);
  CHECK(application.Do(FUSE_Method_AddGrantedProcess, {event::AddressOf(""), 12, 1, 0}) == 0);
  CHECK(fuse.Get(FUSE_Property_AccessDeniedProcessCount, 0, nullptr) == 1);
  CHECK(fuse.Get(FUSE_Property_AccessDeniedProcessAccessMask, 0, nullptr) == 0x1F);
  CHECK(std::string(At(fuse.Get(FUSE_Property_AccessDeniedProcessName, 0, nullptr))) == "vi");
  CHECK(fuse.Get(FUSE_Property_AccessGrantedProcessId, 0, nullptr) == 12);
  CHECK(fuse.Get(FUSE_Property_AccessDeniedProcessId, 1, nullptr) == 0);
  CHECK(fuse.Core().LastErrorCode() == Error::kBadRange);
  CHECK(application.Do(FUSE_Method_RemoveDeniedProcess, {event::AddressOf("vi"), 0}) == 0);
  CHECK(fuse.Get(FUSE_Property_AccessDeniedProcessCount, 0, nullptr) == 0);
}

TEST_CASE("file times and Unix times") {
  FuseApplication application;
  int64_t epoch = 116444736000000000, time = epoch + 15'000'001, zero = 0, result = -1;
  CHECK(application.Do(FUSE_Method_FileTimeToUnixTime, {event::AddressOf(&epoch)}, &result) == 0);
  CHECK(result == 0);
  CHECK(application.Do(FUSE_Method_FileTimeToNanoseconds, {event::AddressOf(&time)}) == 0);
  CHECK(application.last_answer == 500'000'100);
  CHECK(application.Do(FUSE_Method_UnixTimeToFileTime, {event::AddressOf(&zero), 100}, &result) == 0);
  CHECK(result == epoch + 1);
}

TEST_CASE("names that can't be mounting points") {
  struct {
    const char* name;
    int error;
  } cases[] = {{"X", 22}, {"abc", 87}, {"C:/x", 87}, {"C:\\", 87}};
  FuseApplication application;
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(application.Do(FUSE_Method_Mount, {event::AddressOf(c.name)}) == c.error);
    CHECK(*application.Object().Core().LastErrorText() != 0);
  }
}
