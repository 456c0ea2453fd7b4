// Storages as the library makes and asks them, on the stand-in's bus.
#include "storlib/storages.h"

#include <doctest/doctest.h>

#include "drvsuplib/misc/text.h"
#include "platform/driver/bus/bus.h"
#include "platform/errors.h"
#include "platform/system/notices.h"
#include "platform/system/registry.h"
#include "storlib/mounting_points.h"
#include "storlib/storage_requests.h"

using namespace tarn;
using platform::SystemError;

namespace {

struct OnTheBus {
  uint32_t id = kNoStorage;

  explicit OnTheBus(const StorLibStorage& storage = {}) {
    platform::Guid bus;
    REQUIRE(StringToGuidW(platform::driver::BusGuidText(), &bus));
    StorLibSetBusGuid(bus);
    REQUIRE(StorLibCreateStorage(storage, &id));
  }
  ~OnTheBus() { (void)StorLibDeleteStorage(id, true); }
};

uint32_t Characteristics(const OnTheBus& storage) {
  uint32_t words = 0;
  CHECK(StorLibQuery(storage.id, StorLibControl::kCharacteristics, &words));
  return words;
}

}  // namespace

TEST_CASE("what a storage may be") {
  OnTheBus first;
  uint32_t id;
  for (uint16_t sector_size : {0, 500, 4608})
    CHECK_FALSE(StorLibCreateStorage({.sector_size = sector_size, .guid = {}, .name = {}}, &id));
  for (uint16_t type : {0, 6}) CHECK_FALSE(StorLibCreateStorage({.type = type, .guid = {}, .name = {}}, &id));
  CHECK(platform::GetLastError() == SystemError::kInvalidParameter);
}

TEST_CASE("one characteristic is for newer systems only") {
  constexpr std::u16string_view kVersion = u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";
  platform::TestRegistry registry(platform::TestRegistry::Machine::kFresh);
  const StorLibStorage silent = {.type = kSilentType, .flags = 0x100, .guid = {}, .name = {}};
  CHECK(Characteristics(OnTheBus(silent)) == 0);
  for (auto [release, expected] : {std::pair{u"1909", 0u}, {u"2004", 0x80000u}}) {
    REQUIRE(platform::RegistryWrite(kVersion, u"ReleaseId", platform::RegistryText(release)) == 0);
    CHECK(Characteristics(OnTheBus(silent)) == expected);
  }
}

TEST_CASE("a storage is opened through any of its names, and asked while the caller goes on") {
  OnTheBus storage;
  REQUIRE(StorLibAddMountingPoint(storage.id, 0, {}, u"Y:", nullptr));
  platform::DeviceHandle device = StorLibOpenDeviceByName(u"\\\\.\\Y:", kStorageAccess, false);
  uint32_t index = kNoStorage;
  CHECK(platform::DeviceIoControl(device, StorLibControl::kStorageIndex, nullptr, 0, &index, sizeof index));
  CHECK(index == storage.id);
  platform::CloseDevice(device);
  CHECK(StorLibOpenDeviceByName(u"\\\\.\\X:", kStorageAccess, false) == platform::kNoDevice);

  index = kNoStorage;
  platform::Event answered(platform::EventReset::kManual);
  platform::IoStatus status = {7, 0};
  std::span<uint8_t> output(reinterpret_cast<uint8_t*>(&index), sizeof index);
  CHECK(StorLibQueryStorageStatus(storage.id, {.code = StorLibControl::kStorageIndex,
                                               .input = {},
                                               .output = output,
                                               .completed = [&](const platform::IoStatus& result) {
                                                 status = result;
                                                 answered.Set();
                                               }}) == SystemError::kIoPending);
  REQUIRE(answered.Wait(60'000));
  CHECK(status.status == 0);
  CHECK(status.returned == sizeof index);
  CHECK(index == storage.id);
}

TEST_CASE("a storage keeps a list of files") {
  OnTheBus storage;
  std::vector<uint8_t> answer;
  REQUIRE(StorLibSendFileNameToStorage(storage.id, u"a", true));
  REQUIRE(StorLibIoctl242060(storage.id, &answer));
  CHECK(answer == std::vector<uint8_t>{8, 0, 0, 0, 'a', 0, 0, 0});
  CHECK(StorLibSendFileNameToStorage(storage.id, u"a", false));
  CHECK_FALSE(StorLibSendFileNameToStorage(storage.id, u"a", false));
  REQUIRE(StorLibIoctl242078(storage.id, &answer));
  CHECK(answer.size() == 4);
}
