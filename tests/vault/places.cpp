// Containers in files, parts, memory and callbacks: made, closed and opened again, and what stands in their way.

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "vault/page_forest.h"

namespace tarn::vault::test {

namespace {

using platform::SystemError;
using platform::TempFolder;

void WriteText(const std::string& path, const std::string& text) {
  std::ofstream(path) << text;
}

std::string ReadText(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

int Create(const std::u16string& name, uint64_t part_size, bool overwrite) {
  HandleOwner handle;
  FormatRequest request{.name = name, .overwrite = overwrite, .page_size = 512, .part_size = part_size};
  if (int error = VaultCreate(request, {}, &handle)) return error;
  if (int error = VaultBitmapResize(*handle->mount->bitmap, 40)) return error;
  return VaultCloseAndFree(std::move(handle));
}

// Puts something into a container and sees whether it is still there when it was closed and opened.
void UseAndReopen(HandleOwner handle, const std::function<int(HandleOwner*)>& open) {
  const uint32_t page_size = handle->mount->container->page_size();
  PageForest forest(*handle);
  REQUIRE(forest.AddGroup() == 0);
  REQUIRE(forest.Add(0, 5, 30) == 0);
  REQUIRE(forest.Write(0, 10, 5, 6) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  REQUIRE(open(&handle) == 0);
  CHECK(handle->mount->container->page_size() == page_size);
  PageForest again(*handle);
  Forest found;
  std::string fault;
  REQUIRE(again.Read(&found, &fault) == 0);
  REQUIRE(again.CheckBitmap(&fault) == 0);
  CHECK(fault == "");
  CHECK(found.at(0).at(9) == 5);
  CHECK(found.at(0).at(10) == 6);
  REQUIRE(again.Remove(0, 20) == 0);
  CHECK(VaultCloseAndFree(std::move(handle)) == 0);
}

}  // namespace

TEST_CASE("a container in files opens as it was closed") {
  struct {
    uint32_t page_size;
    uint64_t part_size;
    bool recognition;
  } cases[] = {
      {512, 0, false},    {4096, 0, true},
      {65536, 0, true},  // the record makes way for the header there
      {512, 4096, false}, {4096, 81920, false},
  };
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(row.part_size);
    TempFolder folder;
    const std::u16string name = folder.Wide("box");
    FormatRequest request{.name = name, .page_size = row.page_size, .part_size = row.part_size};
    request.recognition = row.recognition;
    HandleOwner handle;
    REQUIRE(VaultCreate(request, {}, &handle) == 0);
    UseAndReopen(std::move(handle),
                 [&](HandleOwner* opened) { return VaultOpen({.name = name}, {}, opened); });
    CHECK(std::filesystem::exists(folder.Host("box1")) == (row.part_size != 0));
  }
}

TEST_CASE("making a container costs no other file") {
  TempFolder folder;
  const std::u16string name = folder.Wide("box");
  WriteText(folder.Host("box1"), "mine");
  REQUIRE(Create(name, 0, false) == 0);
  CHECK(ReadText(folder.Host("box1")) == "mine");

  CHECK(Create(name, 0, false) == SystemError::kFileExists);
  CHECK(Create(name, 4096, true) == SystemError::kFileExists);  // the second part has no place
  CHECK(ReadText(folder.Host("box1")) == "mine");

  std::filesystem::remove(folder.Host("box1"));
  REQUIRE(Create(name, 4096, true) == 0);
  CHECK(std::filesystem::exists(folder.Host("box4")));
  WriteText(folder.Host("box5"), "mine too");
  REQUIRE(Create(name, 0, true) == 0);
  CHECK_FALSE(std::filesystem::exists(folder.Host("box1")));
  CHECK(ReadText(folder.Host("box5")) == "mine too");

  HandleOwner handle;
  REQUIRE(VaultOpen({.name = name}, {}, &handle) == 0);
  CHECK(Create(name, 0, true) == SystemError::kLockViolation);
  HandleOwner other;
  CHECK(VaultOpen({.name = name}, {}, &other) == SystemError::kLockViolation);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder.Host()))
    names.push_back(entry.path().filename());
  std::sort(names.begin(), names.end());
  CHECK(names == std::vector<std::string>{"box", "box5"});
}

TEST_CASE("what is no whole container is refused") {
  TempFolder folder;
  const std::u16string name = folder.Wide("box");
  for (uint64_t part_size : {100u, 1000u})
    CHECK(Create(name, part_size, true) == VaultError::kInvalidParameter);
  HandleOwner handle;
  CHECK(VaultOpen({.name = name}, {}, &handle) == SystemError::kFileNotFound);
  WriteText(folder.Host("box"), "short");
  CHECK(VaultOpen({.name = name}, {}, &handle) == VaultError::kNotAVault);
  WriteText(folder.Host("box"), std::string(5000, 'x'));
  CHECK(VaultOpen({.name = name}, {}, &handle) == VaultError::kNotAVault);

  REQUIRE(Create(name, 0, true) == 0);
  VaultInfo info;
  REQUIRE(VaultCheckFile(name, &info) == 0);
  CHECK(info.page_size == 512);
  CHECK(info.name_limit == 28);
  CHECK(info.label == u"Tarn Storage");
  std::filesystem::resize_file(folder.Host("box"), 30 * 512);
  CHECK(VaultOpen({.name = name}, {}, &handle) == VaultError::kCorrupted);
  CHECK(VaultOpen({.name = name, .read_only = true}, {}, &handle) == 0);
  CHECK(VaultRunInTransaction(*handle, [](VaultTx& tx) {
          PageHold page;
          return VaultTxNewPage(tx, PageType::kData, &page);
        }) == VaultError::kReadOnly);
}

TEST_CASE("a container in memory is saved and loaded") {
  TempFolder folder;
  const std::u16string name = folder.Wide("box");
  HandleOwner handle;
  REQUIRE(VaultOpenMemory({.page_size = 4096}, {}, &handle) == 0);
  PageForest forest(*handle);
  REQUIRE(forest.AddGroup() == 0);
  REQUIRE(forest.Add(0, 3, 2) == 0);
  CHECK(VaultSaveMemory(*handle, folder.Wide("missing/box"), false) == SystemError::kPathNotFound);
  REQUIRE(VaultSaveMemory(*handle, name, false) == 0);
  REQUIRE(forest.Add(0, 4) == 0);  // the image goes on
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);

  REQUIRE(VaultOpenMemory({.name = name, .page_size = 4096}, {}, &handle) == 0);
  Forest found;
  std::string fault;
  REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
  CHECK(found == Forest{{3, 3}});
}

// A byte store of an application.
struct UserStore {
  std::string bytes;
  int64_t handle = 17;
  uint8_t read_only = 0;
  int open_count = 0;

  static UserStore& Of(void* context) { return *static_cast<UserStore*>(context); }

  VaultUserIoCallbacks Callbacks() {
    VaultUserIoCallbacks callbacks{.context = this};
    callbacks.create = [](void* context, const char16_t*, int64_t* file, bool) {
      Of(context).bytes.clear();
      *file = Of(context).handle;
      ++Of(context).open_count;
      return 0;
    };
    callbacks.open = [](void* context, const char16_t*, int64_t* file, uint8_t* only_reads) {
      *file = Of(context).handle;
      *only_reads |= Of(context).read_only;
      ++Of(context).open_count;
      return 0;
    };
    callbacks.close = [](void* context, int64_t* file) {
      --Of(context).open_count;
      *file = -1;
      return 0;
    };
    callbacks.flush = [](void*, int64_t) { return 0; };
    callbacks.get_size = [](void* context, int64_t, uint64_t* size) {
      *size = Of(context).bytes.size();
      return 0;
    };
    callbacks.set_size = [](void* context, int64_t, uint64_t size) {
      Of(context).bytes.resize(size);
      return 0;
    };
    callbacks.read = [](void* context, int64_t, uint64_t offset, void* buffer, uint32_t count) {
      Of(context).bytes.copy(static_cast<char*>(buffer), count, offset);
      return 0;
    };
    callbacks.write = [](void* context, int64_t, uint64_t offset, const void* data, uint32_t count) {
      Of(context).bytes.replace(offset, count, static_cast<const char*>(data), count);
      return 0;
    };
    return callbacks;
  }
};

TEST_CASE("a container lives in an application's byte store") {
  UserStore store;
  HandleOwner handle;
  REQUIRE(VaultCreateCallbacks({.page_size = 512}, {}, store.Callbacks(), &handle) == 0);
  UseAndReopen(std::move(handle),
               [&](HandleOwner* opened) { return VaultOpenCallbacks({}, {}, store.Callbacks(), opened); });
  CHECK(store.open_count == 0);

  store.read_only = 1;
  REQUIRE(VaultOpenCallbacks({}, {}, store.Callbacks(), &handle) == 0);
  CHECK(PageForest(*handle).AddGroup() == VaultError::kReadOnly);
  handle.reset();

  store.handle = -1;
  CHECK(VaultCreateCallbacks({.page_size = 512}, {}, store.Callbacks(), &handle) ==
        VaultError::kCallbackFailed);
  CHECK(VaultOpenCallbacks({}, {}, store.Callbacks(), &handle) == VaultError::kCallbackFailed);
}

}  // namespace tarn::vault::test
