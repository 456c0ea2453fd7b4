#include <fcntl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "cache/program.h"
#include "platform/files/faults.h"

using namespace tarn::test;

namespace {

const std::u16string kRest = u"/rest";

// Takes the room that the cache is to find later.
void Fill(tarn::vault::VaultStorage& vault, const std::string& piece) {
  std::unique_ptr<tarn::vault::VaultStream> rest;
  REQUIRE(vault.OpenFile(kRest, {}, &rest) == 0);
  int32_t written = 0;
  for (int i = 0; i < 4; ++i)
    REQUIRE(rest->Write(piece.data(), static_cast<int32_t>(piece.size()), &written) == 0);
}

std::atomic<bool> is_full{false};  // for files outside the container
std::atomic<bool> has_no_room{false};
std::atomic<int> refusal{0};  // of all bytes

Failure Save(Program& program, const std::string& name) {
  constexpr int64_t kBegins = 1, kLater = 30, kUnused = 0;
  return program.Do(TarnCache_Method_FlushFile, {Address(name), kBegins, kLater, kUnused});
}

}  // namespace

extern "C" int fallocate(int file, int mode, off_t offset, off_t length) {  // the library's calls come here
  if (is_full && mode == FALLOC_FL_KEEP_SIZE) return errno = ENOSPC, -1;
  if (has_no_room && (mode & FALLOC_FL_PUNCH_HOLE) == 0) return errno = ENOSPC, -1;
  return static_cast<int>(syscall(SYS_fallocate, file, mode, offset, length));
}

extern "C" ssize_t pwrite(int file, const void* bytes, size_t count, off_t position) {
  if (refusal != 0) return errno = refusal, -1;
  return syscall(SYS_pwrite64, file, bytes, count, position);
}

TEST_CASE("without space calls fail and nothing is lost; with space again everything goes on") {
  constexpr int64_t kPiece = 1 << 20;
  constexpr int32_t kLimit = 8;
  Program program;
  const std::string old_text(100'000, 'a');
  program.Open("kept", 0);
  program.Write("kept", 0, old_text);
  program.Close("kept");

  tarn::vault::VaultStorage& vault = program.Vault();
  const std::string piece(kPiece, 'b');
  Fill(vault, piece);
  REQUIRE(vault.SetSizeRange(0, kLimit * kPiece) == 0);
  program.Open("large", 0);
  int64_t size = 0, found = 0;
  while (program.cache().WriteFile("large", size, piece.data(), kPiece).empty()) {
    size += kPiece;
    REQUIRE(size <= kLimit * kPiece);
  }
  CHECK(program.cache().GetSize("large", &found) == "");
  CHECK(found == size);
  CHECK(program.Read("large", 0, size) == std::string(static_cast<size_t>(size), 'b'));
  program.Open("kept");
  CHECK(program.ReadAll("kept") == old_text);
  program.Close("kept");

  REQUIRE(vault.DeleteFile(kRest) == 0);
  CHECK(program.Do(TarnCache_Method_ResetErrors, {Address("large")}) == "");
  program.Write("large", size, piece);
  CHECK(program.Flush("large") == "");
  program.Close("large");
  CHECK(program.Stored("large") == std::string(static_cast<size_t>(size + kPiece), 'b'));
  program.Restart();
  program.Open("kept");
  CHECK(program.ReadAll("kept") == old_text);
  program.Close("kept");
}

TEST_CASE("a block that can't be saved is told of, though the next one could") {
  constexpr int64_t kBlock = 64 << 20, kRoom = 10 << 20;
  Program program({{TarnCache_Property_ReadBlockSize, kBlock}, {TarnCache_Property_WriteBlockSize, kBlock}},
                  "StoreDataInFiles=True");
  program.Open("file", 2 * kBlock);
  program.Write("file", kRoom, "lost");
  program.Write("file", kBlock, "kept");
  program.Resize("file", 2 * kBlock + 1, true);  // which is saved with the last block

  const auto begin_flush = [&] {
    constexpr int64_t kBegins = 1, kLater = 30, kUnused = 0;
    return program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegins, kLater, kUnused});
  };
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old = {};
  REQUIRE(getrlimit(RLIMIT_FSIZE, &old) == 0);
  const rlimit less{kRoom, old.rlim_max};
  REQUIRE(setrlimit(RLIMIT_FSIZE, &less) == 0);
  CHECK(begin_flush() != "");
  REQUIRE(setrlimit(RLIMIT_FSIZE, &old) == 0);
  CHECK(begin_flush() == "");
  CHECK(program.Read("file", kBlock, 4) == "kept");
  program.Close("file");
}

TEST_CASE("a write that finds no room outside the container leaves the file as it was") {
  constexpr int64_t kBlock = 1 << 20, kStart = kBlock - 4;
  Program program({}, "StoreDataInFiles=True");
  REQUIRE(program.OpenLocal("file", 2 * kBlock) == "");
  const auto write = [&] { return program.cache().WriteFile("file", kStart, "new text", 8); };
  {
    tarn::platform::FailingFileChange no_folder(0);
    CHECK(write().starts_with("0x70"));
  }
  program.Write("file", kStart, "old ");
  is_full = true;  // the first block has its room
  CHECK(write().starts_with("0x70"));
  is_full = false;
  CHECK(program.Read("file", kStart, 8) == std::string("old \0\0\0\0", 8));
  program.Close("file");
  program.Open("file");
  CHECK(program.Read("file", kStart, 8) == std::string("old \0\0\0\0", 8));
  program.Close("file");
}

TEST_CASE("what a full disk has refused doesn't happen later, when there is room again") {
  constexpr int64_t kNothing = 0, kZeros = 0;
  const std::string name = "file";
  struct {
    int32_t method;
    std::vector<int64_t> parameters;
  } cases[] = {
      {TarnCache_Method_SetFileSize, {Address(name), Address(&kNothing), kZeros}},
      {TarnCache_Method_ChangeFileId, {Address(name), Address("other")}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.method);
    Program program({{TarnCache_Property_Offline, 1}});
    program.Open(name, 0);
    program.Write(name, 0, "kept");
    CHECK(Save(program, name) == "");
    refusal = ENOSPC;
    CHECK(program.Do(c.method, c.parameters) != "");
    refusal = 0;
    CHECK(Save(program, name) == "");
    program.Open("next", 0);
    program.Close("next");
    REQUIRE(program.Vault().FinishCommits() == 0);
    program.Crash();
    REQUIRE(program.cache().HasFile(name));
    program.Open(name);
    CHECK(program.ReadAll(name) == "kept");
    program.Close(name);
  }
}

TEST_CASE("changes that find no room leave others enough to delete") {
  constexpr int64_t kPiece = 150000;
  constexpr int kFiles = 8;
  Program program({{TarnCache_Property_Offline, 1}});
  const auto name = [](int i) { return std::to_string(i); };
  for (int i = 0; i < kFiles; ++i) {
    program.Open(name(i), 0);
    program.Write(name(i), 0, std::string(kPiece, 'a'));
    CHECK(Save(program, name(i)) == "");
  }
  program.Close(name(0));
  has_no_room = true;
  std::unique_ptr<tarn::vault::VaultStream> rest;
  REQUIRE(program.Vault().OpenFile(kRest, {}, &rest) == 0);
  const std::string piece(1 << 16, 'b');
  int32_t written = 0;
  while (rest->Write(piece.data(), 1 << 16, &written) == 0) {
  }
  for (int i = 1; i < kFiles; ++i) {
    program.Write(name(i), 0, "new");
    CHECK(Save(program, name(i)) != "");
  }
  CHECK(program.Do(TarnCache_Method_DeleteFile, {Address(name(0))}) == "");
  has_no_room = false;
  for (int i = 1; i < kFiles; ++i) program.Close(name(i));
}

TEST_CASE("after a flush that the disk has refused the next one doesn't only say that all is safe") {
  for (const bool is_new : {false, true}) {
    CAPTURE(is_new);
    const std::string name = "file";
    Program program({{TarnCache_Property_Offline, 1}});
    program.Open(name, 0);
    if (!is_new) program.Write(name, 0, "older");
    CHECK(Save(program, name) == "");
    program.Write(name, 0, "newer");
    refusal = EIO;
    has_no_room = is_new;  // nor can the container grow
    CHECK(Save(program, name) != "");
    refusal = 0;
    has_no_room = false;
    CHECK(Save(program, name) == "");
    program.Crash();
    program.Open(name);
    CHECK(program.ReadAll(name) == "newer");
    program.Close(name);
  }
}

TEST_CASE("a file that the disk refused to purge can be read and written") {
  const std::string name = "file", text(100'000, 'a');  // which has pages of its own
  Program program;
  program.Open(name, 0);
  program.Write(name, 0, text);
  CHECK(program.Flush(name) == "");
  program.Close(name);
  program.Restart();
  program.Open(name);
  refusal = EIO;
  CHECK(program.Do(TarnCache_Method_PurgeFile, {Address(name)}) != "");
  refusal = 0;
  CHECK(program.ReadAll(name) == text);
  program.Write(name, 0, "b");
  CHECK(program.Flush(name) == "");
  CHECK(program.Stored(name) == 'b' + text.substr(1));
  program.Close(name);
}

TEST_CASE("what the disk refuses to keep isn't sent to the backend either") {
  const std::string name = "file", older = "older";
  Program program;
  program.Store(name, older);
  program.Open(name, 5);
  CHECK(program.ReadAll(name) == older);
  program.Close(name);
  program.Open(name);
  program.Write(name, 0, "newer");
  refusal = EIO;
  CHECK(program.Flush(name) != "");
  refusal = 0;
  program.Crash();
  program.Open(name);
  CHECK(program.ReadAll(name) == program.Stored(name));
  program.Close(name);
}
