#include <doctest/doctest.h>

#include "platform/driver/bus/storage.h"
#include "platform/driver/memory_library.h"
#include "platform/driver/tasks/control_log.h"
#include "platform/system/process.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;

namespace {

OpenParameters At(std::u16string path, uint16_t disposition = CreateDisposition::kOpenIf) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = Access::kReadWrite;
  parameters.disposition = disposition;
  return parameters;
}

Bytes Text(uint32_t first, std::u16string_view text) {
  return Bytes().Add(first).Add(static_cast<uint32_t>(text.size() * 2)).Add(text);
}

}  // namespace

TEST_CASE("a denied process opens nothing unless it is granted too, while restrictions are on") {
  constexpr uint32_t kGrantById = 0x92108, kDenyById = 0x92128, kDeniedByPlace = 0x9213C, kRestrict = 0x920F8;
  MemoryLibrary library;
  const Opened& device = library.storage.device;
  VolumeFile file;
  Bytes self = Bytes().Add(1u).Add(GetCurrentProcessId());
  CHECK(device.Send(kDenyById, self) == 0);
  CHECK(library.client.Open(At(u"\\a"), &file) == 0);
  CHECK(device.Send(kRestrict, Bytes().Add(4u)) == 0);
  CHECK(library.client.Open(At(u"\\a"), &file) == SystemError::kAccessDenied);
  uint64_t rule = device.Ask<uint64_t>(kDeniedByPlace, Bytes().Add(uint16_t{0}));
  CHECK(static_cast<uint32_t>(rule / 0x100000000) == GetCurrentProcessId());
  CHECK(device.Send(kDeniedByPlace, Bytes().Add(uint16_t{1})) == SystemError::kEndOfFile);
  CHECK(device.Send(kGrantById, self) == 0);
  CHECK(library.client.Open(At(u"\\a"), &file) == 0);
}

TEST_CASE("a snapshot lists what was open, and an entry that doesn't fit stays") {
  constexpr uint32_t kTake = 0x92170, kCount = 0x92304, kNext = 0x92308, kRoom = 400;
  MemoryLibrary library;
  VolumeFile file;
  REQUIRE(library.client.Open(At(u"\\name"), &file) == 0);
  const Opened& device = library.storage.device;
  CHECK(device.Send(kTake, {}) == 0);
  file.Close();
  Bytes answer;
  answer.resize(12);
  CHECK(device.Send(kCount, {}, &answer) == 0);
  CHECK(answer[4] == 1);
  answer.resize(16);
  CHECK(device.Send(kNext, Bytes().Add(0u), &answer) == SystemError::kMoreData);
  CHECK(answer[8] == 10);  // the path's length
  answer.resize(16 + 2 * kRoom);
  CHECK(device.Send(kNext, Bytes().Add(kRoom << 16 | kRoom), &answer) == 0);
  CHECK(answer[16] == '\\');
  CHECK(device.Send(kNext, Bytes().Add(kRoom << 16 | kRoom), &answer) == SystemError::kEndOfFile);
}

TEST_CASE(
    "a file that changed behind the driver's back is asked about again, also when a worker's notice is "
    "refused") {
  constexpr uint32_t kNotify = 0x920E4;
  MemoryLibrary library;
  VolumeFile file;
  REQUIRE(library.client.Open(At(u"\\a"), &file) == 0);
  int answer_of_worker = 0;
  std::atomic<uint64_t> size{50};
  library.before = [&](RequestType type, Record& record) {
    if (type == RequestType::kInfo) {
      reinterpret_cast<FileInformation*>(record.Get<uint64_t>(80))->size = size;
      record.Set(92, uint16_t{0});
      return 0;
    }
    if (type == RequestType::kFlush) size = 70;
    if (type == RequestType::kFlush)
      answer_of_worker = library.storage.device.Send(kNotify, Text(ChangeAction::kDataChanged, u"\\a"));
    return -1;
  };
  uint32_t count;
  std::vector<uint8_t> bytes(10);
  CHECK(file.Read(0, bytes, &count) == SystemError::kEndOfFile);
  CHECK(library.storage.device.Send(kNotify, Text(ChangeAction::kDataChanged, u"\\b\r\n\\a")) == 0);
  CHECK(file.Read(0, bytes, &count) == 0);
  CHECK(file.size() == 50);
  CHECK(file.Flush() == 0);
  CHECK(answer_of_worker == SystemError::kAccessDenied);
  CHECK(file.Read(60, bytes, &count) == 0);
  CHECK(file.size() == 70);
}

TEST_CASE("tests make a control code fail and see what was sent") {
  MemoryLibrary library;
  ControlLog log;
  log.FailNext(0x92150, 1237);
  CHECK(library.storage.device.Send(0x92150, Bytes().Add(5u)) == 1237);
  CHECK(library.storage.device.Send(0x92150, Bytes().Add(6u)) == 0);
  CHECK(log.Count(0x92150) == 2);
  CHECK(FindStorage(library.storage.id)->settings.Find(0x92150) == Bytes().Add(6u));
}
