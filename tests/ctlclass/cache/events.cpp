// The cache's questions as the application gets them, and what its answers become.
#include <doctest/doctest.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>

#include "ctlclass/cache/tarn_cache.h"

using namespace tarn;

namespace {

struct Application {
  std::function<int(int32_t id, int32_t count, int64_t* values)> answer;
  std::unique_ptr<TarnCache> cache;

  explicit Application(int32_t options = 0) {
    cache = std::make_unique<TarnCache>(ObjectOptions{&OnEvent, event::AddressOf(this), options});
    const char* text;
    REQUIRE(cache->Core().ConfigText("CodePage=65001", &text) == 0);
  }
  TarnCacheCore& Core() { return cache->Core(); }

  static int32_t OnEvent(int64_t user_data, int32_t id, int32_t count, int64_t* values, int32_t*) {
    auto& self = *reinterpret_cast<Application*>(user_data);
    return self.answer ? self.answer(id, count, values) : 0;
  }
};

template <typename T>
T* At(int64_t value) {
  return reinterpret_cast<T*>(static_cast<intptr_t>(value));
}

constexpr char16_t kId[] = u"\xFC";
const BackendTransfer kTransfer = {kId, 77, 1 << 20, int64_t{5} << 32, nullptr, 4096, 0x10};

}  // namespace

TEST_CASE("each event has its number, its slots and its file, in both forms of texts") {
  int32_t number = 1;
  struct {
    int32_t id, count, text;
    std::function<void(CacheCallbacks&)> raise;
  } cases[] = {
      {1, 4, 0, [&](CacheCallbacks& c) { c.GuardedFireBeforeFlush(kId, 77, 5, &number); }},
      {2, 4, 0, [&](CacheCallbacks& c) { c.GuardedFireBeforePurge(kId, 77, 5, &number); }},
      {3, 0, -1, [&](CacheCallbacks& c) { c.GuardedFireEndCleanup(); }},
      {6, 4, -1, [&](CacheCallbacks& c) { c.GuardedFireProgress(1, 2, -1, &number); }},
      {7, 9, 0, [&](CacheCallbacks& c) { c.GuardedFireReadData(kTransfer, &number, &number); }},
      {8, 0, -1, [&](CacheCallbacks& c) { c.GuardedFireStartCleanup(); }},
      {9, 6, 5,
       [&](CacheCallbacks& c) {
         c.GuardedFireStatus({1, 2, 3, 4}, {5, kId});
       }},
      {10, 9, 0, [&](CacheCallbacks& c) { c.GuardedFireWriteData(kTransfer, &number, &number); }},
  };
  for (int32_t options : {0, int32_t{TarnConnect_Utf16Events}}) {
    Application application(options);
    for (auto& c : cases) {
      CAPTURE(c.id);
      int times = 0;
      application.answer = [&](int32_t id, int32_t count, int64_t* v) {
        ++times;
        CHECK(id == c.id);
        CHECK(count == c.count);
        if (c.text < 0) return 0;
        if (options)
          CHECK(std::u16string(At<char16_t>(v[c.text])) == kId);
        else
          CHECK(std::string(At<char>(v[c.text])) == "\xC3\xBC");
        return 0;
      };
      c.raise(application.Core());
      CHECK(times == 1);
    }
    CHECK(application.Core().Statistics().unflushed_file_count == 4);
    CHECK(application.Core().Activity().file_id == kId);
  }
}

TEST_CASE("a read is what its handler made of it") {
  Application application;
  void* object = static_cast<ExportedObject*>(application.cache.get());
  struct {
    const char* what;
    std::function<int(int64_t*)> answer;
    int status, bytes, result;
  } cases[] = {
      {"done", [](int64_t*) { return 0; }, 0, 4096, 0x81},
      {"an error", [&](int64_t*) { return TarnConnect_TarnCache_SetEventErrorAndCode(object, 5, "no"), 0; },
       5, -7, 0x81},
      {"returned", [](int64_t*) { return 6; }, 6, -7, 0x81},
      {"unknown", [](int64_t*) { return -1; }, 1359, -7, 0x81},
      {"thrown", [](int64_t*) -> int { throw std::runtime_error("lost"); }, 1359, -7, 0},
      {"an event inside",
       [&](int64_t*) {
         TarnConnect_TarnCache_SetEventErrorAndCode(object, 5, "no");
         application.Core().GuardedFireStartCleanup();
         return 0;
       },
       5, -7, 0x81},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    application.answer = [&](int32_t id, int32_t, int64_t* v) {
      if (id != TarnCache_Event_ReadData) return 0;
      CHECK(*At<int64_t>(v[TarnCache_ReadData_Position]) == kTransfer.position);
      CHECK(v[TarnCache_ReadData_FileContext] == 77);
      CHECK(v[TarnCache_ReadData_FileSize] == 1 << 20);
      v[TarnCache_ReadData_BytesRead] = 4096;
      v[TarnCache_ReadData_ResultCode] = 0x81;
      return c.answer(v);
    };
    int32_t bytes = -7, result = 0;
    CHECK(application.Core().GuardedFireReadData(kTransfer, &bytes, &result) == c.status);
    CHECK(bytes == c.bytes);
    CHECK(result == c.result);
    if (c.status) CHECK(application.Core().LastErrorCode() == c.status);
  }
}

TEST_CASE("log lines of the process reach the component that receives, and end with it") {
  Application first, second;
  std::string line;
  second.answer = [&](int32_t id, int32_t, int64_t* v) {
    CHECK(id == TarnCache_Event_Log);
    line = std::to_string(v[0]) + At<char>(v[1]);
    return 0;
  };
  const char* text;
  CHECK(first.Core().ConfigText("LogLevel=2", &text) == 0);
  first.Core().Receive();
  second.Core().Receive();
  CacheLog(LogLevel::kWarnings, "'%s' not found", kId);
  CHECK(line == "2'\xC3\xBC' not found");
  second.cache.reset();
  CacheLog(LogLevel::kErrors, "nobody hears this");
  SetCacheLogLevel(LogLevel::kNothing);
}
