// The memory drive beside a plain libfuse3 program that keeps its files in memory in the same way, both without the
// kernel's cache: bench_volume. Ratios above 1 mean that the volume is faster.
#define FUSE_USE_VERSION 35
#include <fcntl.h>
#include <fuse3/fuse.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "memory_drive/memory_files.h"

namespace {

// The plain program

struct PlainFile {
  std::shared_mutex mutex;
  std::vector<char> content;
};
std::shared_mutex plain_mutex;
std::map<std::string, std::shared_ptr<PlainFile>> plain_files;

std::shared_ptr<PlainFile> FindPlain(const char* path) {
  std::shared_lock lock(plain_mutex);
  auto found = plain_files.find(path);
  return found == plain_files.end() ? nullptr : found->second;
}
PlainFile& Opened(const fuse_file_info* info) {
  return **reinterpret_cast<std::shared_ptr<PlainFile>*>(info->fh);
}

int OpenPlain(const char* path, fuse_file_info* info) {
  std::shared_ptr<PlainFile> file = FindPlain(path);
  if (file == nullptr) return -ENOENT;
  info->fh = reinterpret_cast<uintptr_t>(new std::shared_ptr<PlainFile>(std::move(file)));
  info->direct_io = 1;
  return 0;
}

fuse_operations PlainOperations() {
  fuse_operations ops = {};
  ops.getattr = [](const char* path, struct stat* status, fuse_file_info*) {
    status->st_nlink = 1;
    if (std::strcmp(path, "/") == 0) return status->st_mode = S_IFDIR | 0755, 0;
    std::shared_ptr<PlainFile> file = FindPlain(path);
    if (file == nullptr) return -ENOENT;
    std::shared_lock lock(file->mutex);
    status->st_mode = S_IFREG | 0755;
    status->st_size = static_cast<off_t>(file->content.size());
    return 0;
  };
  ops.create = [](const char* path, mode_t, fuse_file_info* info) {
    {
      std::unique_lock lock(plain_mutex);
      plain_files.try_emplace(path, std::make_shared<PlainFile>());
    }
    return OpenPlain(path, info);
  };
  ops.open = OpenPlain;
  ops.release = [](const char*, fuse_file_info* info) {
    delete reinterpret_cast<std::shared_ptr<PlainFile>*>(info->fh);
    return 0;
  };
  ops.read = [](const char*, char* bytes, size_t count, off_t offset, fuse_file_info* info) {
    PlainFile& file = Opened(info);
    std::shared_lock lock(file.mutex);
    size_t size = file.content.size(), start = std::min<size_t>(offset, size);
    count = std::min(count, size - start);
    std::memcpy(bytes, file.content.data() + start, count);
    return static_cast<int>(count);
  };
  ops.write = [](const char*, const char* bytes, size_t count, off_t offset, fuse_file_info* info) {
    PlainFile& file = Opened(info);
    std::unique_lock lock(file.mutex);
    if (file.content.size() < offset + count) file.content.resize(offset + count);
    std::memcpy(file.content.data() + offset, bytes, count);
    return static_cast<int>(count);
  };
  ops.unlink = [](const char* path) {
    std::unique_lock lock(plain_mutex);
    return plain_files.erase(path) ? 0 : -ENOENT;
  };
  ops.readdir = [](const char*, void* buffer, fuse_fill_dir_t fill, off_t, fuse_file_info*,
                   fuse_readdir_flags) {
    std::shared_lock lock(plain_mutex);
    for (const auto& [path, file] : plain_files) fill(buffer, path.c_str() + 1, nullptr, 0, {});
    return 0;
  };
  return ops;
}

void ServePlain(const char* folder) {
  char name[] = "plain", foreground[] = "-f";
  char* arguments[] = {name, foreground, const_cast<char*>(folder)};
  fuse_operations ops = PlainOperations();
  _exit(fuse_main(3, arguments, &ops, nullptr));
}

// The volume

struct Drive {
  MemoryFiles files{volume};
  Volume volume{&OnEvent, this};

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* drive = reinterpret_cast<Drive*>(static_cast<intptr_t>(user_data));
    return drive->files.Handle(event_id, Event(count, values, lengths));
  }
};

void ServeVolume(const char* folder) {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  {
    Drive drive;
    TarnConnect_TARN_Set(drive.volume.Object(), TARN_Property_FileCacheMode, 0, 0, 0);
    if (int error = drive.volume.Mount("{0B6F5D4C-2A17-4E8B-9C3D-7F1E5A2B8D60}", folder)) _exit(error);
    int signal = 0;
    sigwait(&signals, &signal);
  }
  _exit(0);
}

// What both do

using Result = std::pair<const char*, double>;  // so many in a second

double PerSecond(double count, const std::function<void()>& work) {
  auto start = std::chrono::steady_clock::now();
  work();
  return count / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Require(bool done, const char* what) {
  if (done) return;
  std::perror(what);
  std::exit(1);
}

double RandomReads(const std::string& path, int threads) {
  constexpr size_t kBlock = 4096, kBlocks = 16384;
  constexpr int kReads = 40000;
  return PerSecond(kReads, [&] {
    std::vector<std::thread> readers;
    for (int t = 0; t < threads; ++t)
      readers.emplace_back([&, t] {
        int file = open(path.c_str(), O_RDONLY);
        Require(file >= 0, "open");
        std::minstd_rand dice(t + 1);
        char block[kBlock];
        for (int i = 0; i < kReads / threads; ++i)
          Require(pread(file, block, kBlock, dice() % kBlocks * kBlock) == kBlock, "read");
        close(file);
      });
    for (std::thread& reader : readers) reader.join();
  });
}

std::vector<Result> Measure(const std::string& folder) {
  constexpr int kMegabytes = 256, kFiles = 10000;
  const std::string large = folder + "/large";
  std::vector<char> block(1 << 20, 'x');
  std::vector<Result> results;
  int file = open(large.c_str(), O_CREAT | O_RDWR, 0600);
  Require(file >= 0, "create");
  auto move = [&](auto call) {
    return PerSecond(kMegabytes, [&] {
      for (int i = 0; i < kMegabytes; ++i)
        Require(call(file, block.data(), block.size(), off_t{i} << 20) == ssize_t(block.size()), "move");
    });
  };
  results.emplace_back("MiB written", move(pwrite));
  results.emplace_back("MiB read", move(pread));
  close(file);
  results.emplace_back("4 KiB reads, 1 thread", RandomReads(large, 1));
  results.emplace_back("4 KiB reads, 8 threads", RandomReads(large, 8));
  auto path = [&](int i) { return folder + "/f" + std::to_string(i); };
  results.emplace_back("files created", PerSecond(kFiles, [&] {
                         for (int i = 0; i < kFiles; ++i)
                           close(open(path(i).c_str(), O_CREAT | O_WRONLY, 0600));
                       }));
  results.emplace_back("names listed", PerSecond(kFiles, [&] {
                         auto names = std::filesystem::directory_iterator(folder);
                         Require(std::distance(begin(names), end(names)) == kFiles + 1, "list");
                       }));
  results.emplace_back("files deleted", PerSecond(kFiles, [&] {
                         for (int i = 0; i < kFiles; ++i) unlink(path(i).c_str());
                       }));
  return results;
}

std::vector<Result> Run(void (*serve)(const char*)) {
  char folder[] = "/tmp/bench_volume_XXXXXX";
  Require(mkdtemp(folder) != nullptr, "mkdtemp");
  struct stat before, now;
  stat(folder, &before);
  pid_t server = fork();
  if (server == 0) serve(folder);
  do usleep(100000);
  while (stat(folder, &now) == 0 && now.st_dev == before.st_dev && waitpid(server, nullptr, WNOHANG) == 0);
  Require(now.st_dev != before.st_dev, "mount");
  std::vector<Result> results = Measure(folder);
  kill(server, SIGINT);
  waitpid(server, nullptr, 0);
  rmdir(folder);
  return results;
}

}  // namespace

int main() {
  std::vector<Result> plain = Run(ServePlain), volume = Run(ServeVolume);
  std::printf("%-24s %12s %12s %8s\n", "in a second", "volume", "plain", "ratio");
  for (size_t i = 0; i < plain.size(); ++i)
    std::printf("%-24s %12.0f %12.0f %8.2f\n", plain[i].first, volume[i].second, plain[i].second,
                volume[i].second / plain[i].second);
}
