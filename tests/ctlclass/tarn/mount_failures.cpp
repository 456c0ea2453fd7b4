// Mounts that end on their way, or have to begin again.
#include "mounted.h"
#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/control_device.h"
#include "platform/driver/bus/storage.h"
#include "platform/driver/tasks/control_log.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "storlib/storages.h"

using tarn::platform::ShortPauses;
using tarn::platform::SystemError;
using namespace tarn::platform::driver;

namespace {

constexpr uint32_t kInsertMedia = 0x242008;
constexpr int kStorageOfOlderBus = 1237;

int64_t Get(Mounted& mounted, int32_t property) {
  return TarnConnect_TARN_Get(mounted.volume.Object(), property, 0, 0, nullptr);
}

}  // namespace

TEST_CASE("a mount that fails on its way leaves nothing behind") {
  struct Row {
    const char* step;
    uint32_t code;
    int error;
    int times;
    int result;
  };
  constexpr Row kRows[] = {
      {"media", 0x242004, 8, 1, 8},
      {"workers", 0x222018, 8, 1, 8},
      {"insertion", kInsertMedia, 1117, 1, 1117},
      {"storage of an older bus, twice", kInsertMedia, kStorageOfOlderBus, 2, 1359},
      {"volume's signature", 0x92314, 1, 10, 1005},
      {"first setting", 0x92148, 21, 11, 21},
      {"a later setting", 0x923D0, 87, 1, 87},
  };
  ShortPauses pauses;
  for (const Row& row : kRows) {
    CAPTURE(std::string(row.step));
    Mounted mounted;
    int mounts = 0;
    mounted.on_event = [&](int32_t id, Event&) {
      if (id == TARN_Event_Mount) ++mounts;
      if (id == TARN_Event_Unmount) --mounts;
      return false;
    };
    {
      ControlLog log;
      log.FailNext(row.code, row.error, row.times);
      CHECK(mounted.volume.Mount(Mounted::kProduct, "Q:") == row.result);
    }
    CHECK(std::string(mounted.volume.ErrorText()) != "");
    CHECK(mounts == 0);
    CHECK(Get(mounted, TARN_Property_Active) == 0);
    CHECK_FALSE(AllStorages().front()->HasMedium());
    CHECK(mounted.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  }
}

TEST_CASE("a storage of an older bus is made anew, with all that it had") {
  Mounted mounted;
  const char* guid = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
  int64_t session = 0;
  REQUIRE(mounted.volume.Call(TARN_Method_Initialize, {Address(Mounted::kProduct)}) == 0);
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_StorageGUID, 0, Address(guid), 0) == 0);
  CHECK(mounted.volume.Call(TARN_Method_Config, {Address("SectorSize=4096")}) == 0);
  CHECK(mounted.volume.Call(TARN_Method_Config, {Address("StorageNamePrefix=mine")}) == 0);
  uint32_t others = 0;  // whose place the new one takes
  REQUIRE(tarn::StorLibCreateStorage({}, &others));
  REQUIRE(mounted.volume.Call(TARN_Method_CreateStorage, {}) == 0);
  CHECK(mounted.volume.Call(TARN_Method_AddMountingPoint, {Address("Q:"), 0, Address(&session)}) == 0);
  const StorageProperties before = AllStorages().back()->properties();
  REQUIRE(tarn::StorLibDeleteStorage(others, true));

  ControlLog log;
  log.FailNext(kInsertMedia, kStorageOfOlderBus);
  CHECK(mounted.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  REQUIRE(AllStorages().size() == 1);
  const StorageProperties& after = AllStorages().front()->properties();
  CHECK(AllStorages().front()->index() == others);
  CHECK(after.guid == before.guid);
  CHECK(after.sector_size == before.sector_size);
  CHECK(after.name == u"mine");
  CHECK(mounted.client.Connect(u"Q:") == 0);
  VolumeFile file;
  CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  file.Close();
  CHECK(mounted.volume.Call(TARN_Method_DeleteStorage, {1}) == 0);
  CHECK(AllStorages().empty());
}

TEST_CASE("a volume that nobody would serve is not mounted") {
  constexpr int64_t kOnOwnThread = 2;
  Mounted mounted;
  REQUIRE(mounted.volume.Call(TARN_Method_Initialize, {Address(Mounted::kProduct)}) == 0);
  REQUIRE(mounted.volume.Call(TARN_Method_CreateStorage, {}) == 0);
  // The storage is there already: no thread becomes the one that serves it.
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_SerializeEvents, 0, kOnOwnThread, 0) ==
        0);
  CHECK(mounted.volume.Call(TARN_Method_MountMedia, {3000}) == SystemError::kInvalidParameter);
}

TEST_CASE("the driver has to be there, and not too old") {
  const DriverState before = GetDriverState();
  DriverState old = before;
  old.version = 0x00180000'234A0000;
  SetDriverState(old);
  Mounted mounted;
  auto initialize = [&](const char* product) {
    return mounted.volume.Call(TARN_Method_Initialize, {Address(product)});
  };
  CHECK(initialize("") == 588);
  CHECK(std::string(mounted.volume.ErrorText()) == "The driver is not installed.");
  CHECK(initialize(Mounted::kProduct) == 340);
  CHECK(mounted.volume.Call(TARN_Method_Config, {Address("SkipDriverVersionCheck=True")}) == 0);
  CHECK(initialize(Mounted::kProduct) == 0);
  SetDriverState(before);
}
