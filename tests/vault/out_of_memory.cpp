// Every piece of memory that the engine takes while a container is open is refused once.
#include "refused_memory.h"
#include "vault/base/without_throwing.h"
#include "vault/content_cuts.h"
#include "vault/file_box.h"
#include "vault/handle/compaction.h"
#include "vault/paths/files.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

using tarn::test::OwnMemory;
using tarn::test::until_refusal;

class DiskWithMemory : public CrashStore {
 public:
  using CrashStore::CrashStore;
  int SetSize(uint64_t size) override {
    const OwnMemory own;
    return CrashStore::SetSize(size);
  }
  bool Lengthen(uint64_t size) override {
    const OwnMemory own;
    return CrashStore::Lengthen(size);
  }
  int Write(uint64_t offset, const void* data, uint32_t length) override {
    const OwnMemory own;
    return CrashStore::Write(offset, data, length);
  }
  int Flush() override {
    const OwnMemory own;
    return CrashStore::Flush();
  }
  bool MakeHole(uint64_t offset, uint64_t length) override {
    const OwnMemory own;
    return CrashStore::MakeHole(offset, length);
  }
};

int Write(VaultStreamHandle& stream, const Bytes& bytes) {
  size_t count = 0;
  return VaultStreamWriteAt(stream, 0, bytes.data(), bytes.size(), &count);
}

int Change(VaultHandle& handle, const Bytes& bytes, bool* is_safe) {
  StreamOwner kept, other;
  if (int error = VaultOpenFileEx(handle, u"kept", {.writes = true}, {}, &kept)) return error;
  if (int error = Write(*kept, bytes)) return error;
  if (int error = VaultStreamFlush(*kept)) return error;
  *is_safe = true;
  if (int error = VaultOpenFileByPath(handle, u"other", {}, &other)) return error;
  if (int error = Write(*other, bytes)) return error;
  if (int error = VaultStreamClose(std::move(other))) return error;
  if (int error = VaultDeleteFile(handle, u"old")) return error;
  bool is_done = false;
  if (int error = VaultCompact(handle, &is_done)) return error;
  return VaultDeleteFile(handle, u"other");
}

// What programs do, up to the first call that fails.
int Work(const DiskPtr& disk, const Bytes& bytes, bool* is_safe) {
  HandleOwner handle = VaultCreateHandle({});
  VaultUseIo(*handle, std::make_unique<DiskWithMemory>(disk));
  if (int error = VaultOpenHandle(*handle, {})) return error;
  const int error = Change(*handle, bytes, is_safe);
  const int closed = VaultCloseAndFree(std::move(handle));
  return error != 0 ? error : closed;
}

DiskBytes MakeDisk(uint32_t page_size, const Bytes& bytes) {
  const auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, page_size, &handle) == 0);
  for (const char16_t* name : {u"kept", u"old"}) {
    StreamOwner stream;
    REQUIRE(VaultOpenFileByPath(*handle, name, {}, &stream) == 0);
    REQUIRE(Write(*stream, bytes) == 0);
  }
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  return disk->now();
}

}  // namespace

TEST_CASE("memory that runs out is an error, and loses nothing that was safe") {
  constexpr uint32_t kPageSize = 512;
  const Bytes before(20 * kPageSize, 'b'), after(30 * kPageSize, 'a');
  const DiskBytes made = MakeDisk(kPageSize, before);
  bool is_over = false;
  for (int refused = 1; !is_over; ++refused) {
    CAPTURE(refused);
    const auto disk = std::make_shared<CrashDisk>(made);
    bool is_safe = false;
    until_refusal = refused;
    const int error = WithoutThrowing([&] { return Work(disk, after, &is_safe); });
    is_over = until_refusal.exchange(0) > 0;
    CHECK((error == 0 || error == VaultError::kOutOfMemory));
    if (is_over) CHECK(error == 0);

    HandleOwner handle;
    REQUIRE(OpenOnDisk(disk, &handle) == 0);
    CHECK(FindPageFault(*handle) == "");
    StreamOwner kept;
    Bytes bytes;
    REQUIRE(VaultOpenFileEx(*handle, u"kept", {}, {}, &kept) == 0);
    REQUIRE(ReadAll(*kept, &bytes) == 0);
    CHECK((bytes == after || (bytes == before && !is_safe)));
  }
}

}  // namespace tarn::vault::test
