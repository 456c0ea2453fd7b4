// The memory that the driver borrows for its file cache.
#include <cstring>

#include "mounted.h"
#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/storage.h"

using namespace tarn::platform::driver;

// Borrows straight from the storage's CacheMemory and checks what it gives against the size set in
// UserModeFileCacheSize. Both tests set that size before they mount and switch the cache mode
// afterwards.
TEST_CASE("the driver borrows memory while the volume's cache is in the application") {
  Mounted mounted;
  void* volume = mounted.volume.Object();
  CHECK(mounted.volume.Call(TARN_Method_Config, {Address("UserModeFileCacheSize=0x20000")}) == 0);
  mounted.Mount();
  CHECK(TarnConnect_TARN_Set(volume, TARN_Property_FileCacheMode, 0, 3, 0) == 0);
  CacheMemory& memory = AllStorages().front()->settings.cache_memory;
  constexpr uint32_t kHalf = 0x10000;
  uint64_t first = memory.Borrow(kHalf), second = memory.Borrow(kHalf);
  REQUIRE(first != 0);
  REQUIRE(second != 0);
  CHECK(memory.Borrow(kHalf) == 0);
  std::memset(reinterpret_cast<void*>(first), 1, kHalf);
  memory.Return(first, kHalf);
  // The second half is still lent, so only the one just returned can come back, and it has to be
  // zeroed although it was filled with ones.
  first = memory.Borrow(kHalf);
  REQUIRE(first != 0);
  CHECK(*reinterpret_cast<uint8_t*>(first) == 0);
  CHECK(TarnConnect_TARN_Set(volume, TARN_Property_FileCacheMode, 0, 1, 0) == 0);
}

TEST_CASE("a volume whose device is gone leaves the memory to the next one") {
  struct {
    const char* setting;
    uint32_t bytes;
  } rows[] = {{"UserModeFileCacheSize=0x10000", 0x10000}, {"UserModeFileCacheSize=0x20000", 0x20000}};
  for (auto& row : rows) {
    Mounted mounted;
    CHECK(mounted.volume.Call(TARN_Method_Config, {Address(row.setting)}) == 0);
    mounted.Mount();
    CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_FileCacheMode, 0, 3, 0) == 0);
    const std::shared_ptr<Storage> storage = AllStorages().front();
    CHECK(storage->settings.cache_memory.Borrow(row.bytes) != 0);
    // The memory is still lent here. If it weren't given up, the next row, which borrows all
    // 0x20000 bytes, couldn't have them.
    storage->Vanish();
  }
}
