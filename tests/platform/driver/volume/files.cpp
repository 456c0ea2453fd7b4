#include <doctest/doctest.h>

#include "platform/driver/channel/request_log.h"
#include "platform/driver/memory_library.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;

namespace {

OpenParameters At(std::u16string path, uint16_t disposition = CreateDisposition::kOpen,
                  uint32_t options = 0) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = Access::kReadWrite | Access::kDelete;
  parameters.disposition = disposition;
  parameters.options = options;
  return parameters;
}

int Make(MemoryLibrary& library, std::u16string path, uint32_t options = 0) {
  VolumeFile file;
  return library.client.Open(At(std::move(path), CreateDisposition::kCreate, options), &file);
}

std::vector<std::u16string> NamesIn(MemoryLibrary& library, std::u16string folder) {
  VolumeFile file;
  DirectoryEntries entries;
  CHECK(library.client.Open(At(std::move(folder)), &file) == 0);
  CHECK(file.List(u"*", &entries) == 0);
  std::vector<std::u16string> names;
  for (DirectoryEntry& entry : entries) names.push_back(entry.name);
  return names;
}

using Names = std::vector<std::u16string>;

}  // namespace

TEST_CASE("a file is made, written, read and deleted, each step one request") {
  MemoryLibrary library;
  VolumeFile file;
  const std::vector<uint8_t> text = {'t', 'e', 'x', 't'};
  std::vector<uint8_t> read(10);
  uint32_t count;
  RequestLog log;
  CHECK(library.client.Open(At(u"\\a"), &file) == SystemError::kFileNotFound);
  REQUIRE(library.client.Open(At(u"\\a", CreateDisposition::kOpenIf), &file) == 0);
  CHECK(file.Write(2, text, &count) == 0);
  CHECK(count == 4);
  CHECK(file.Read(0, read, &count) == 0);
  CHECK(count == 6);
  CHECK(read[2] == 't');
  CHECK(file.Read(6, read, &count) == SystemError::kEndOfFile);
  CHECK(file.Delete() == 0);
  VolumeFile late;
  CHECK(library.client.Open(At(u"\\a"), &late) == 303);
  file.Close();
  CHECK(library.client.Open(At(u"\\a"), &file) == SystemError::kFileNotFound);

  std::vector<RequestType> types;
  for (const LoggedRequest& request : log.Take()) types.push_back(request.type);
  using enum RequestType;
  CHECK(types == std::vector{kInfo, kInfo, kCreate, kWrite, kRead, kDeleteCheck, kCleanup, kClose, kInfo});
  library.Stop();
  CHECK(library.open_records == 0);
  CHECK(library.faults == 0);
}

TEST_CASE("dispositions and share modes decide before the library is asked") {
  MemoryLibrary library;
  CHECK(Make(library, u"\\folder", CreateOption::kDirectory) == 0);
  CHECK(Make(library, u"\\file") == 0);
  CHECK(Make(library, u"\\file") == SystemError::kFileExists);
  VolumeFile first, second;
  OpenParameters exclusive = At(u"\\file");
  exclusive.share = ShareMode::kRead;
  REQUIRE(library.client.Open(std::move(exclusive), &first) == 0);

  struct {
    const char16_t* path;
    uint16_t disposition;
    uint32_t options;
    int error;
  } cases[] = {
      {u"\\file", CreateDisposition::kOpen, 0, SystemError::kSharingViolation},
      {u"\\file", CreateDisposition::kOpen, CreateOption::kDirectory, SystemError::kDirectoryNameInvalid},
      {u"\\folder", CreateDisposition::kOpen, CreateOption::kNotDirectory, SystemError::kAccessDenied},
      {u"\\folder", CreateDisposition::kOverwriteIf, 0, SystemError::kAccessDenied},
      {u"\\none", CreateDisposition::kOverwrite, 0, SystemError::kFileNotFound},
  };
  RequestLog log;
  for (auto& c : cases) {
    CAPTURE(c.error);
    CHECK(library.client.Open(At(c.path, c.disposition, c.options), &second) == c.error);
  }
  for (const LoggedRequest& request : log.Take()) CHECK(request.type == RequestType::kInfo);
}

TEST_CASE("a rename replaces only when it may, and brings the old file back when it fails") {
  MemoryLibrary library;
  VolumeFile file, target;
  for (const char16_t* path : {u"\\a", u"\\b"}) CHECK(Make(library, path) == 0);
  CHECK(Make(library, u"\\full", CreateOption::kDirectory) == 0);
  CHECK(Make(library, u"\\full\\c") == 0);

  REQUIRE(library.client.Open(At(u"\\a"), &file) == 0);
  CHECK(file.Rename(u"\\b", false) == SystemError::kAlreadyExists);
  CHECK(file.Rename(u"\\full", true) == SystemError::kDirectoryNotEmpty);
  library.before = [](RequestType type, Record& record) {
    bool is_last_step = type == RequestType::kRename && record.GetPointer(Field::kBuffer)[2] == 'b';
    static int calls = 0;
    return is_last_step && calls++ == 0 ? int{SystemError::kDiskFull} : -1;
  };
  CHECK(file.Rename(u"\\b", true) == SystemError::kDiskFull);
  CHECK(NamesIn(library, u"\\") == Names{u"a", u"b", u"full"});

  REQUIRE(library.client.Open(At(u"\\b"), &target) == 0);  // also while somebody has it open
  CHECK(file.Rename(u"\\b", true) == 0);
  CHECK(NamesIn(library, u"\\") == Names{u"b", u"full"});
  uint32_t count;
  CHECK(target.Write(0, std::vector<uint8_t>(3), &count) == 0);
  CHECK(file.size() == 0);
  target.Close();

  VolumeFile folder;
  REQUIRE(library.client.Open(At(u"\\full"), &folder) == 0);
  REQUIRE(library.client.Open(At(u"\\full\\c"), &target) == 0);
  CHECK(folder.Rename(u"\\full\\into\\itself", false) == SystemError::kInvalidParameter);
  CHECK(folder.Rename(u"\\moved", false) == 0);  // with what is open in it
  CHECK(target.Write(0, std::vector<uint8_t>(3), &count) == 0);
  VolumeFile again;
  CHECK(library.client.Open(At(u"\\moved\\c"), &again) == 0);
  CHECK(again.size() == 3);
  CHECK(folder.Delete() == SystemError::kDirectoryNotEmpty);
  CHECK(library.faults == 0);
}

TEST_CASE("a write that fails after it moved the end takes the end back") {
  MemoryLibrary library;
  VolumeFile file;
  uint32_t count;
  REQUIRE(library.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  CHECK(file.Write(0, std::vector<uint8_t>(10), &count) == 0);
  library.before = [](RequestType type, Record& record) {
    if (type != RequestType::kWrite) return -1;
    record.Set(8, 3u);  // of the bytes only some were written
    record.Set(12, 1u);
    record.Set(20, 0u);
    return 0;
  };
  CHECK(file.Write(10, std::vector<uint8_t>(10), &count) == 0);
  CHECK(count == 3);
  CHECK(file.size() == 13);
  NamedInformation information;
  CHECK(library.client.GetInformation(u"\\a", &information) == 0);
  CHECK(information.information.size == 13);
}

TEST_CASE("a file that another program makes longer while it is being opened keeps what was written") {
  MemoryLibrary library;
  REQUIRE(Make(library, u"\\a") == 0);
  std::atomic<int> looks{0};
  library.before = [&](RequestType type, Record& record) {
    if (type != RequestType::kInfo || looks++ > 0) return -1;
    reinterpret_cast<FileInformation*>(record.Get<uint64_t>(80))->attributes = FileAttributeBit::kNormal;
    record.Set(92, uint16_t{0});
    std::thread([&] {  // the answer above is old before it is given
      VolumeFile file;
      uint32_t count;
      CHECK(library.client.Open(At(u"\\a"), &file) == 0);
      CHECK(file.Write(0, std::vector<uint8_t>(100), &count) == 0);
    })
        .join();
    return 0;
  };
  VolumeFile file;
  uint32_t count;
  REQUIRE(library.client.Open(At(u"\\a"), &file) == 0);
  CHECK(file.Write(0, std::vector<uint8_t>(10), &count) == 0);
  CHECK(file.size() == 100);
}

TEST_CASE("a program gets its answer in time, and the request ends when the worker comes back") {
  MemoryLibrary::Settings settings;
  settings.time_limit = 50;
  MemoryLibrary library(settings);
  auto in_the_end = [](auto call) {  // a busy machine misses so short a limit
    int error = call();
    while (error == SystemError::kTimeout) error = call();
    return error;
  };
  VolumeFile file;
  REQUIRE(in_the_end([&] { return library.client.Open(At(u"\\a", CreateDisposition::kOpenIf), &file); }) ==
          0);
  Event may_go_on(EventReset::kManual);
  library.before = [&](RequestType type, Record&) {
    if (type == RequestType::kSize) may_go_on.Wait();
    return -1;
  };
  CHECK(file.SetSize(100) == SystemError::kTimeout);
  may_go_on.Set();
  uint32_t count;
  std::vector<uint8_t> bytes(100);
  // After the late answer, as the order at the file wants it.
  CHECK(in_the_end([&] { return file.Read(0, bytes, &count); }) == 0);
  CHECK(count == 100);
}

TEST_CASE("without the medium every call fails, also one that waits") {
  MemoryLibrary library;
  VolumeFile file;
  REQUIRE(library.client.Open(At(u"\\a", CreateDisposition::kCreate), &file) == 0);
  CHECK(library.storage.device.Send(0x90018, {}) == SystemError::kAccessDenied);
  Event is_served(EventReset::kManual), may_go_on(EventReset::kManual);
  library.before = [&](RequestType type, Record&) {
    if (type != RequestType::kFlush) return -1;
    is_served.Set();
    may_go_on.Wait();
    return 0;
  };
  std::thread program([&] { CHECK(file.Flush() == SystemError::kOperationAborted); });
  is_served.Wait();
  library.RemoveMedium();
  program.join();
  may_go_on.Set();
  CHECK(file.Flush() == SystemError::kOperationAborted);
  CHECK(library.client.Connect(library.storage.id) == SystemError::kNotReady);
}
