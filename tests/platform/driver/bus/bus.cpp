#include "platform/driver/bus/bus.h"

#include <doctest/doctest.h>

#include <memory>

#include "platform/driver/bus/storage.h"
#include "platform/driver/test_storage.h"
#include "platform/errors.h"
#include "platform/modules/devices.h"
#include "platform/system/registry.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;

namespace {

Bytes LinkRecord(uint32_t flags, std::u16string_view name, uint64_t session = 0) {
  Bytes record;
  record.Add(flags).Add(static_cast<uint32_t>(name.size() * 2)).Zeros(16).Add(uint64_t{7}).Add(session);
  return record.Add(name);
}

}  // namespace

TEST_CASE("devices are found by their names, on a machine with the driver") {
  for (const char16_t* path : {u"\\\\.\\tarn24", u"\\\\?\\{4AADC6C1-6064-436D-8DD1-287536212007}#tarn24"}) {
    Opened device{OpenDevice(path)};
    CHECK(device.handle != kNoDevice);
  }
  Opened control{OpenDevice(u"\\\\.\\tarn24")};
  CHECK(control.Ask<uint64_t>(0x92010) == 0x00180000'234B0000);
  CHECK(control.Send(0x1234, {}) == SystemError::kInvalidFunction);

  TestRegistry bare;
  CHECK(OpenDevice(u"\\\\.\\tarn24") == kNoDevice);
  CHECK(GetLastError() == SystemError::kFileNotFound);
}

TEST_CASE("a storage has the lowest free index and keeps what it was created with") {
  TestStorage first;
  auto second = std::make_unique<TestStorage>();
  TestStorage third;
  uint32_t free_index = second->id;
  second.reset();
  CHECK(first.bus.Ask<uint32_t>(0x2A200C) == 2);
  CHECK(first.bus.Ask<uint32_t>(0x2A2010, Bytes().Add(1u)) == third.id);
  CHECK(first.bus.Send(0x2A2010, Bytes().Add(2u)) == SystemError::kPastTheLast);
  CHECK(first.bus.Send(0x2A2008, Bytes().Add(free_index)) == SystemError::kNoSuchDevice);
  CHECK(TestStorage().id == free_index);

  CHECK(first.device.Ask<uint16_t>(0x242018) == 7);
  CHECK(first.device.Ask<uint32_t>(0x24201C) == 0x00040001);
  CHECK(first.device.Ask<uint16_t>(0x242020) == 512);
  CHECK(first.device.Ask<uint32_t>(0x242044) == first.id);

  Bytes too_long = Creation(u"A");
  too_long.Zeros(2);
  CHECK(first.bus.Send(0x2A2004, too_long) == SystemError::kInvalidParameter);
}

TEST_CASE("links are names of the whole machine, and visible to their session") {
  TestStorage storage, other;
  constexpr uint32_t kCreate = 0x242034, kDelete = 0x242038, kCount = 0x24203C, kGet = 0x242040;
  CHECK(storage.device.Send(kCreate, LinkRecord(0, u"X:")) == 0);
  CHECK(other.device.Send(kCreate, LinkRecord(0, u"x:")) == SystemError::kAlreadyExists);
  CHECK(other.device.Send(kCreate, LinkRecord(0, u"C:")) == SystemError::kAlreadyExists);
  CHECK(storage.device.Send(kCreate, LinkRecord(1, u"Y:", 5)) == 0);

  auto query = [](uint64_t session) { return Bytes().Add(session).Zeros(16); };
  CHECK(storage.device.Ask<uint32_t>(kCount, query(5)) == 2);
  CHECK(storage.device.Ask<uint32_t>(kCount, query(6)) == 1);

  Bytes answer;
  answer.resize(44);  // the header and a drive's name: nobody offers room for a terminator
  CHECK(storage.device.Send(kGet, query(5).Add(0u), &answer) == 0);
  CHECK(answer.size() == 44);
  CHECK(answer[40] == 'X');
  answer.resize(42);
  CHECK(storage.device.Send(kGet, query(5).Add(0u), &answer) == SystemError::kMoreData);
  CHECK(answer.size() == 40);
  CHECK(answer[4] == 4);
  CHECK(storage.device.Send(kGet, query(5).Add(2u), &answer) == SystemError::kPastTheLast);

  Opened by_name{OpenDevice(u"\\??\\X:")};
  CHECK(by_name.Ask<uint32_t>(0x242044) == storage.id);
  CHECK(storage.device.Send(kDelete, LinkRecord(0, u"Z:")) == SystemError::kFileNotFound);
  CHECK(storage.device.Ask<uint32_t>(kDelete, LinkRecord(1, u"Y:", 5)) == 1);
  CHECK(storage.device.Send(kDelete, LinkRecord(0, u"X:")) == 0);
  CHECK(OpenDevice(u"\\??\\X:") == kNoDevice);

  CHECK(storage.device.Send(kCreate, LinkRecord(0, u"/a")) == 0);
  CHECK(other.device.Send(kCreate, LinkRecord(0, u"/a/b")) == 0);  // inside the first one's volume
  Opened inner{OpenDevice(u"/a/b")};
  CHECK(inner.Ask<uint32_t>(0x242044) == other.id);
}

TEST_CASE("an ejection signals its event; a device that is gone answers nothing") {
  TestStorage storage;
  auto handle = storage.device.Ask<DeviceHandle>(0x242014);
  std::shared_ptr<Event> ejection = EventOfHandle(handle);
  REQUIRE(ejection != nullptr);
  CloseDevice(handle);
  CHECK(EventOfHandle(handle) == nullptr);
  CHECK_FALSE(ejection->Wait(0));
  FindStorage(storage.id)->Eject();
  CHECK(ejection->Wait(0));
  FindStorage(storage.id)->Vanish();
  CHECK(storage.device.Send(0x242044, {}) == SystemError::kNoSuchDevice);
  CHECK(storage.bus.Send(0x2A2008, Bytes().Add(storage.id)) == SystemError::kNoSuchDevice);
}
