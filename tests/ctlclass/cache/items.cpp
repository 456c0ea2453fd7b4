// The cache's properties and settings as the application uses them.
#include <doctest/doctest.h>

#include <memory>
#include <string>

#include "ctlclass/cache/tarn_cache.h"
#include "platform/files/temp_folder.h"

using namespace tarn;

namespace {

struct Cache {
  TarnCache object{{}};

  int64_t Get(int32_t property) {
    int64_t value = 0;
    const int64_t number = object.Get(property, 0, &value);
    return number ? number : value;
  }
  int Set(int32_t property, int64_t value) { return object.Set(property, value); }
  int SetText(int32_t property, const char* text) { return object.Set(property, event::AddressOf(text)); }
  std::string Text(int32_t property) {
    return reinterpret_cast<const char*>(object.Get(property, 0, nullptr));
  }
  std::string Error() { return object.Core().LastErrorText(); }
  std::string Config(const char* setting) {
    const char* answer = "";
    const int error = object.Core().ConfigText(setting, &answer);
    return error ? std::to_string(error) : answer;
  }
};

constexpr int kOpen = 0x48000001, kInvalid = 0x48000004;

}  // namespace

TEST_CASE("properties begin with their defaults, keep what they can, and refuse the rest") {
  struct {
    int32_t property;
    int64_t first, good, kept, bad;
  } cases[] = {
      {TarnCache_Property_AutoFlush, 1, 0, 0, -1},
      {TarnCache_Property_StorageSizeLimit, 0, 7, 7, -1},
      {TarnCache_Property_CloseFlushDelay, 30, 0, 0, -1},
      {TarnCache_Property_FlushAfterSize, 1, 2, 2, -1},
      {TarnCache_Property_FlushAfterTime, 30, 2, 2, -1},
      {TarnCache_Property_FlushPolicy, 2, 4, 4, 5},
      {TarnCache_Property_CacheMode, 0, 3, 3, -1},
      {TarnCache_Property_PurgeDelay, 30, 2, 2, -1},
      {TarnCache_Property_PurgeUnusedAfter, 2592000, 2, 2, -1},
      {TarnCache_Property_PurgeOnClose, 3, 1, 1, 4},
      {TarnCache_Property_ReadBlockSize, 1048576, 0x6400000, 0x6400000, 0x6400001},
      {TarnCache_Property_WriteBlockSize, 1048576, 0, 0, -1},
      {TarnCache_Property_ReadingCapabilities, 0x418, 0x10, 0x818, -1},
      {TarnCache_Property_WritingCapabilities, 0x2428, 0x2, 0x1802, -1},
      {TarnCache_Property_ResizingCapabilities, 0x13, 0x33, 0x13, -1},
      {TarnCache_Property_SerializationMode, 3, 4, 4, 5},
  };
  Cache cache;
  for (auto& c : cases) {
    CAPTURE(c.property);
    CHECK(cache.Get(c.property) == c.first);
    CHECK(cache.Set(c.property, c.good) == 0);
    CHECK(cache.Get(c.property) == c.kept);
    if (c.property == TarnCache_Property_AutoFlush || c.property == TarnCache_Property_CacheMode) continue;
    CHECK(cache.Set(c.property, c.bad) == kInvalid);
    CHECK(cache.Error().starts_with("The value "));
    CHECK(cache.Get(c.property) == c.kept);
  }
  const int64_t limit = int64_t{1} << 40, negative = -1;
  CHECK(cache.Set(TarnCache_Property_FileDataSizeLimit, event::AddressOf(&limit)) == 0);
  CHECK(cache.Set(TarnCache_Property_FileDataSizeLimit, event::AddressOf(&negative)) == kInvalid);
  CHECK(cache.Get(TarnCache_Property_FileDataSizeLimit) == limit);
}

TEST_CASE("an open cache lets only those settings change that it can follow") {
  const platform::TempFolder temp;
  Cache cache;
  CHECK(cache.SetText(TarnCache_Property_CacheName, "box") == 0);
  CHECK(cache.SetText(TarnCache_Property_Location, temp.Host().c_str()) == 0);
  REQUIRE(cache.object.Core().OpenCache(u"", true) == 0);
  CHECK(cache.Config("BlockSize") == "1048576");
  CHECK(cache.Get(TarnCache_Property_Active) == 1);
  CHECK(cache.SetText(TarnCache_Property_CacheName, "other") == kOpen);
  CHECK(cache.Error() == "Cannot perform the operation on the active cache");
  CHECK(cache.Text(TarnCache_Property_CacheName) == "box");
  CHECK(cache.SetText(TarnCache_Property_Location, "/\xC3\xBC") == 0);
  CHECK(cache.Text(TarnCache_Property_Location) == "/\xC3\xBC");
  CHECK(cache.Set(TarnCache_Property_FlushPolicy, 9) == kOpen);
  CHECK(cache.Set(TarnCache_Property_Offline, 1) == 0);
  CHECK(cache.Config("JournalingMode=2") == std::to_string(kOpen));
  CHECK(cache.object.Core().CloseCache(FlushMode::kNone, PurgeMode::kNone) == 0);
  CHECK(cache.Get(TarnCache_Property_Active) == 0);
  CHECK(cache.Set(TarnCache_Property_Active, 1) == -1);
  CHECK(cache.Get(TarnCache_Property_HasUnflushedData) == 0);
  CHECK(cache.object.Core().LastErrorCode() == 0x48000002);
}

TEST_CASE("settings without a property have names") {
  struct {
    const char *ask, *first, *set, *answer, *then;
  } cases[] = {
      {"JournalingMode", "1", "JournalingMode=3", "1207959556", "1"},
      {"MaxReaderThreadsPerFile", "4", "MaxReaderThreadsPerFile=0", "1207959556", "4"},
      {"statsrefreshinterval", "100", "StatsRefreshInterval=0", "", "0"},
      {"StoreDataInFiles", "False", "StoreDataInFiles=yes", "", "True"},
      {"BlockSize", "0", "BlockSize=5", "", "0"},
      {"GetVaultObject", "0", "GetVaultObject=5", "", "0"},
      {"LogLevel", "0", "LogLevel=4", "", "4"},
      {"Nothing", "-1", "Nothing=1", "-1", "-1"},
  };
  Cache cache;
  for (auto& c : cases) {
    CAPTURE(c.ask);
    CHECK(cache.Config(c.ask) == c.first);
    CHECK(cache.Config(c.set) == c.answer);
    CHECK(cache.Config(c.ask) == c.then);
  }
  CHECK(cache.Config("LogLevel=0").empty());  // it is the process's
}
