// Whatever a program calls, in whatever order: it gets an answer.
#include <doctest/doctest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "tarnconnect.h"

namespace {

constexpr int kShutDown = TARN_Method_ShutdownSystem;  // of the machine
constexpr int kHighest = 60, kMostParameters = 30;

struct Family {
  const char* name;
  decltype(&TarnConnect_TARN_Create) create;
  decltype(&TarnConnect_TARN_Destroy) destroy;
  decltype(&TarnConnect_TARN_CheckIndex) check_index;
  decltype(&TarnConnect_TARN_Get) get;
  decltype(&TarnConnect_TARN_Set) set;
  decltype(&TarnConnect_TARN_Do) call;
  decltype(&TarnConnect_TARN_GetLastError) last_error;
  decltype(&TarnConnect_TARN_GetLastErrorCode) last_error_code;
  decltype(&TarnConnect_TARN_SetLastErrorAndCode) set_last_error;
  decltype(&TarnConnect_TARN_SetEventErrorAndCode) set_event_error;
};
#define FAMILY(Name)                                                                                   \
  {                                                                                                    \
#Name, TarnConnect_##Name##_Create, TarnConnect_##Name##_Destroy, TarnConnect_##Name##_CheckIndex, \
        TarnConnect_##Name##_Get, TarnConnect_##Name##_Set, TarnConnect_##Name##_Do,                   \
        TarnConnect_##Name##_GetLastError, TarnConnect_##Name##_GetLastErrorCode,                      \
        TarnConnect_##Name##_SetLastErrorAndCode, TarnConnect_##Name##_SetEventErrorAndCode            \
  }
constexpr Family kFamilies[] = {FAMILY(TARN), FAMILY(FUSE), FAMILY(TarnCache), FAMILY(NFS)};

// Arrays that end behind the answer: the sanitizer sees who reads or writes further.
void DoWithArrays(const Family& family, void* object, int method, int count) {
  const auto room = static_cast<size_t>(std::max(count, 0)) + 1;
  std::vector<int64_t> values(room);
  std::vector<int32_t> lengths(room);
  int64_t result = 0;
  family.call(object, method, count, values.data(), lengths.data(), &result);
  family.call(object, method, count, nullptr, nullptr, nullptr);
  family.call(object, method, count, values.data(), nullptr, nullptr);
}

void CallEverything(const Family& family, void* object) {
  for (int offset : {0, TarnConnect_Utf16}) {
    for (int number = 0; number <= kHighest; ++number) {
      int64_t result = 0;
      for (int index : {-1, 0, 1, kHighest}) {
        family.get(object, number + offset, index, 0, &result);
        family.get(object, number + offset, index, 0, nullptr);
        family.check_index(object, number, index);
      }
      family.set(object, number + offset, 0, 0, 0);
      if (number == kShutDown && family.call == TarnConnect_TARN_Do) continue;
      for (int count = -1; count <= kMostParameters; ++count)
        DoWithArrays(family, object, number + offset, count);
    }
    DoWithArrays(family, object, TarnConnect_Method_ConvertToUnicode, 2);
    for (int count = -1; count <= 3; ++count)
      family.call(object, TarnConnect_Method_ConvertToUnicode, count, nullptr, nullptr, nullptr);
  }
  family.set_last_error(object, 1, nullptr);
  family.set_event_error(object, 1, nullptr);
}

}  // namespace

TEST_CASE("every call ends in an answer") {
  for (const Family& family : kFamilies) {
    CAPTURE(family.name);
    CallEverything(family, nullptr);
    void* object = family.create(nullptr, 0, nullptr, 0);
    REQUIRE(object != nullptr);
    CallEverything(family, object);
    CHECK(family.destroy(object) == 0);
  }
  // The same with a volume, which the calls unmount and mount again.
  void* object = TarnConnect_TARN_Create(nullptr, 0, nullptr, 0);
  int64_t values[] = {reinterpret_cast<intptr_t>("{5B1E7D90-2C4F-4A86-93D7-E0F8A6B1C254}"), 0};
  CHECK(TarnConnect_TARN_Do(object, TARN_Method_Initialize, 1, values, nullptr, nullptr) == 0);
  CHECK(TarnConnect_TARN_Do(object, TARN_Method_CreateStorage, 0, nullptr, nullptr, nullptr) == 0);
  values[0] = 0;
  CHECK(TarnConnect_TARN_Do(object, TARN_Method_MountMedia, 1, values, nullptr, nullptr) == 0);
  CallEverything(kFamilies[0], object);
  CHECK(TarnConnect_TARN_Destroy(object) == 0);
  for (int operation = 0; operation <= 510; ++operation) {
    TarnConnect_Stream(nullptr, operation, nullptr, nullptr);
    TarnConnect_EvtStr(nullptr, operation, nullptr, operation % 3);
  }
}
