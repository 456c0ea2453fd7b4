// Files in a container beside plain files on the same disk, with the same promise: what a call has written is on the
// disk when it returns.
//
//   bench_container_files [folder on the disk to measure]

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "vault/handle/files.h"
#include "vault/handle/handle_state.h"
#include "vault/handle/keys.h"

using namespace tarn::vault;

namespace {

using Clock = std::chrono::steady_clock;
using Bytes = std::vector<uint8_t>;

void Check(const char* what, int error) {
  if (error == 0) return;
  std::fprintf(stderr, "%s: %d\n", what, error);
  std::exit(1);
}

struct Kind {
  const char* name;
  uint32_t page_size;  // 0 = plain files
  uint8_t cipher;
};
constexpr Kind kKinds[] = {
    {"plain files", 0, 0}, {"64 KiB pages", 65536, 0}, {"encrypted", 65536, 2}, {"4 KiB pages", 4096, 0}};

// Somewhere to put files, of either sort.
class Store {
 public:
  Store(const std::filesystem::path& folder, const Kind& kind) : folder_(folder / "bench") {
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directory(folder_);
    if (kind.page_size == 0) return;
    const uint8_t password[] = {'p', 'w'};
    Check("create",
          VaultCreate({.name = (folder_ / "box").u16string(), .page_size = kind.page_size}, {}, &handle_));
    Check("encrypt", VaultSetEncryption(*handle_, kind.cipher, password));
  }
  ~Store() {
    if (handle_ != nullptr) Check("close", VaultCloseAndFree(std::move(handle_)));
    std::filesystem::remove_all(folder_);
  }

  void Write(int number, const Bytes& bytes) {
    const std::string name = std::to_string(number);
    if (handle_ == nullptr) {
      const int file = open((folder_ / name).c_str(), O_RDWR | O_CREAT, 0666);
      if (write(file, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size()))
        Check("write", errno);
      Check("flush", fsync(file));
      close(file);
      return;
    }
    StreamOwner stream;
    size_t count = 0;
    Check("make", VaultOpenFileByPath(*handle_, std::u16string(name.begin(), name.end()),
                                      {.overwrite = true, .made_at_flush = true}, &stream));
    Check("write", VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count));
    Check("close", VaultStreamClose(std::move(stream)));
  }

  // Runs the work on one open file, with functions that read and write there.
  using Access = std::function<void(uint64_t offset, Bytes& bytes)>;
  void Use(int number, const std::function<void(const Access& read, const Access& write)>& work) {
    const std::string name = std::to_string(number);
    if (handle_ == nullptr) {
      const int file = open((folder_ / name).c_str(), O_RDWR);
      work(
          [&](uint64_t at, Bytes& bytes) {
            Check("read", pread(file, bytes.data(), bytes.size(), static_cast<off_t>(at)) < 0);
          },
          [&](uint64_t at, Bytes& bytes) {
            Check("write", pwrite(file, bytes.data(), bytes.size(), static_cast<off_t>(at)) < 0);
            Check("flush", fdatasync(file));
          });
      close(file);
      return;
    }
    StreamOwner stream;
    size_t count = 0;
    Check("open",
          VaultOpenFileEx(*handle_, std::u16string(name.begin(), name.end()), {.writes = true}, {}, &stream));
    work(
        [&](uint64_t at, Bytes& bytes) {
          Check("read", VaultStreamReadAt(*stream, at, bytes.data(), bytes.size(), &count));
        },
        [&](uint64_t at, Bytes& bytes) {
          Check("write", VaultStreamWriteAt(*stream, at, bytes.data(), bytes.size(), &count));
          Check("flush", VaultStreamFlush(*stream));
        });
    Check("close", VaultStreamClose(std::move(stream)));
  }

 private:
  const std::filesystem::path folder_;
  HandleOwner handle_;
};

double Seconds(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - start).count();
}

}  // namespace

int main(int argc, char** argv) {
  const std::filesystem::path folder = argc > 1 ? argv[1] : ".";
  constexpr int kLargeFiles = 128, kSmallFiles = 300, kChanges = 200;
  std::printf("%-14s %12s %12s %12s %12s %12s\n", "", "1 MiB files", "64 KiB reads", "overwrites",
              "4 KiB files", "by 8 threads");
  std::printf("%-14s %12s %12s %12s %12s %12s\n", "", "MB/s", "MB/s", "1/s", "1/s", "1/s");
  for (const Kind& kind : kKinds) {
    Store store(folder, kind);
    Bytes large(1 << 20), block(64 << 10), small(4 << 10);
    for (size_t i = 0; i < large.size(); ++i) large[i] = static_cast<uint8_t>(i * i >> 7);
    const double writing = Seconds([&] {
      for (int i = 0; i < kLargeFiles; ++i) store.Write(i, large);
    });
    double reading = 0, changing = 0;
    store.Use(0, [&](const auto& read, const auto& write) {
      reading = Seconds([&] {
        for (int i = 0; i < 2000; ++i) read(static_cast<uint64_t>(i * 7 % 16) << 16, block);
      });
      changing = Seconds([&] {
        for (int i = 0; i < kChanges; ++i) {
          block[0] = static_cast<uint8_t>(i);
          write(static_cast<uint64_t>(i * 7 % 16) << 16, block);
        }
      });
    });
    const double making = Seconds([&] {
      for (int i = 0; i < kSmallFiles; ++i) store.Write(1000 + i, small);
    });
    const double together = Seconds([&] {
      std::vector<std::thread> threads;
      for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
          for (int i = 0; i < kSmallFiles / 4; ++i) store.Write(10000 * (thread + 1) + i, small);
        });
      for (std::thread& thread : threads) thread.join();
    });
    std::printf("%-14s %12.0f %12.0f %12.0f %12.0f %12.0f\n", kind.name, kLargeFiles * 1.048576 / writing,
                2000 * 0.065536 / reading, kChanges / changing, kSmallFiles / making,
                kSmallFiles * 2 / together);
  }
}
