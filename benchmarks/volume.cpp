// The memory drive beside a plain libfuse3 program that keeps its files in memory in the same way, both without the
// kernel's cache: bench_volume. Ratios above 1 mean that the volume is faster.
#define FUSE_USE_VERSION 35
#include <fcntl.h>
#include <fuse3/fuse.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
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

constexpr size_t kFiles = 10000;  // that are there from the start

// The plain program

struct PlainFile {
  // Guards the content only, while plain_mutex guards the map. No operation holds both at once, so
  // they can't block each other.
  std::shared_mutex mutex;
  std::vector<char> content;
};
std::shared_mutex plain_mutex;
std::map<std::string, std::shared_ptr<PlainFile>> plain_files;

// Returns a share in the file and not a bare pointer, so the file stays alive if it is deleted
// once the lock is released.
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
  // The handle owns this share until release deletes it. An open file can therefore be read and
  // written after its name is gone.
  info->fh = reinterpret_cast<uintptr_t>(new std::shared_ptr<PlainFile>(std::move(file)));
  // Has the kernel pass reads and writes on to this program instead of answering them from its
  // cache.
  info->direct_io = 1;
  return 0;
}

fuse_operations PlainOperations() {
  fuse_operations ops = {};
  ops.getattr = [](const char* path, struct stat* status, fuse_file_info*) {
    status->st_nlink = 1;
    // The comma sets the mode and then returns 0, for success.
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
      // The lock ends with this block because OpenPlain takes the same mutex again, which would
      // block forever. A name that exists keeps its file.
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
    // Limits the read to what is there: with 100 bytes, a read at 90 gets 10, and one at 200
    // starts at 100 and gets 0.
    size_t size = file.content.size(), start = std::min<size_t>(offset, size);
    count = std::min(count, size - start);
    std::memcpy(bytes, file.content.data() + start, count);
    return static_cast<int>(count);
  };
  ops.write = [](const char*, const char* bytes, size_t count, off_t offset, fuse_file_info* info) {
    PlainFile& file = Opened(info);
    std::unique_lock lock(file.mutex);
    // Writing past the end makes the file longer, with zeros in the gap: 10 bytes at 4096 make a
    // size of 4106.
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
    // Skips the slash at the front, so "/f12" is listed as "f12". An offset of 0 hands over the
    // whole listing in one go.
    for (const auto& [path, file] : plain_files) fill(buffer, path.c_str() + 1, nullptr, 0, {});
    return 0;
  };
  return ops;
}

void ServePlain(const char* folder) {
  // In the foreground the process keeps the number that fork gave to Served, which needs it for
  // the signal and the wait.
  char name[] = "plain", foreground[] = "-f", checked[] = "-odefault_permissions";
  char* arguments[] = {name, foreground, checked, const_cast<char*>(folder)};
  fuse_operations ops = PlainOperations();
  // Nothing is mounted yet, so no other thread can touch the map and no lock is needed.
  for (size_t i = 0; i < kFiles; ++i) plain_files["/f" + std::to_string(i)] = std::make_shared<PlainFile>();
  _exit(fuse_main(4, arguments, &ops, nullptr));
}

// The volume

struct Drive {
  // Declared before the volume and so destroyed after it: events that still come while the volume
  // ends find the files there.
  MemoryFiles files{volume};
  Volume volume{&OnEvent, this};

  // Creates a file by calling the handlers directly, with arrays laid out like those of a real
  // event. This works before anything is mounted.
  void MakeFile(const std::string& path) {
    // The array reaches as far as the result code. The first value is the address of the path, and
    // the others start at zero.
    int64_t values[TARN_CreateFile_ResultCode + 1] = {reinterpret_cast<intptr_t>(path.c_str())};
    int32_t lengths[std::size(values)] = {};
    files.Handle(TARN_Event_CreateFile, Event(std::size(values), values, lengths));
    // Creating leaves the file's context in its own place in the array. Closing expects it in
    // another.
    values[TARN_CloseFile_FileContext] = values[TARN_CreateFile_FileContext];
    files.Handle(TARN_Event_CloseFile, Event(std::size(values), values, lengths));
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    // The number is the address of the Drive that was given to the volume when it was made.
    auto* drive = reinterpret_cast<Drive*>(static_cast<intptr_t>(user_data));
    return drive->files.Handle(event_id, Event(count, values, lengths));
  }
};

void ServeVolume(const char* folder) {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  // Threads inherit this mask, so it is set before the drive can start some. The signal then stays
  // pending for sigwait below and doesn't end the process.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  {
    Drive drive;
    // The names begin with a backslash here and with a slash in the plain program. Both folders
    // show f0 to f9999.
    for (size_t i = 0; i < kFiles; ++i) drive.MakeFile("\\f" + std::to_string(i));
    TarnConnect_TARN_Set(drive.volume.Object(), TARN_Property_FileCacheMode, 0, 0, 0);
    if (int error = drive.volume.Mount("{0B6F5D4C-2A17-4E8B-9C3D-7F1E5A2B8D60}", folder)) _exit(error);
    int signal = 0;
    // The block ends after this, so that the drive's destructor runs. The _exit below would skip
    // it.
    sigwait(&signals, &signal);
  }
  _exit(0);
}

// What both do

void Require(bool done, const char* what) {
  if (done) return;
  std::perror(what);
  std::exit(1);
}

constexpr size_t kMegabytes = 256;

// The direction is a template argument, so one loop both writes and reads. Reading needs the file
// that writing has left.
template <ssize_t kMove(int, char*, size_t, off_t)>
int MoveMegabytes(const std::string& folder) {
  static std::vector<char> block(1 << 20, 'x');
  int file = open((folder + "/large").c_str(), O_CREAT | O_RDWR, 0600);
  Require(file >= 0, "create");
  for (size_t i = 0; i < kMegabytes; ++i)
    Require(kMove(file, block.data(), block.size(), off_t(i) << 20) == ssize_t(block.size()), "move");
  close(file);
  return kMegabytes;
}

// The threads share a fixed number of reads: 8 of them do 5000 each, and 1 does 40000. The result
// is the same count either way.
template <int kThreads>
int ReadBlocks(const std::string& folder) {
  // 256 MiB hold 65536 blocks. The file must have been written in full, as a shorter read ends the
  // program.
  constexpr size_t kBlock = 4096, kBlocks = (kMegabytes << 20) / kBlock;
  constexpr int kReads = 40000;
  std::vector<std::thread> readers;
  for (int t = 0; t < kThreads; ++t)
    readers.emplace_back([&, t] {
      int file = open((folder + "/large").c_str(), O_RDONLY);
      Require(file >= 0, "open");
      // Fixed seeds give both drives the same sequence of blocks. They start at 1 because this
      // generator treats 0 like 1, which would make two threads read the same.
      std::minstd_rand dice(t + 1);
      char block[kBlock];
      for (int i = 0; i < kReads / kThreads; ++i)
        Require(pread(file, block, kBlock, off_t(dice() % kBlocks * kBlock)) == kBlock, "read");
      close(file);
    });
  for (std::thread& reader : readers) reader.join();
  return kReads;
}

std::string SmallFile(const std::string& folder, size_t i) {
  return folder + "/f" + std::to_string(i);
}

int CreateFiles(const std::string& folder) {
  for (size_t i = 0; i < kFiles; ++i) close(open(SmallFile(folder, i).c_str(), O_CREAT | O_WRONLY, 0600));
  return kFiles;
}

int ListFiles(const std::string& folder) {
  auto names = std::filesystem::directory_iterator(folder);
  // The count must match exactly, so this has to run before the file "large" is made, which would
  // make it 10001.
  Require(std::distance(begin(names), end(names)) == kFiles, "list");
  return kFiles;
}

int ListWithStatus(const std::string& folder) {
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    Require(exists(symlink_status(entry.path())), "stat");
  return kFiles;
}

int DeleteFiles(const std::string& folder) {
  for (size_t i = 0; i < kFiles; ++i) unlink(SmallFile(folder, i).c_str());
  return kFiles;
}

// The order is part of the measurement: listing needs the first files alone, deleting needs them
// still there, reading needs the large file, and creating comes after the names are free.
constexpr struct {
  const char* what;
  int (*work)(const std::string& folder);  // answers how many
} kMeasures[] = {
    {"names listed with stat", ListWithStatus},  // which nobody has seen yet
    {"names listed again", ListFiles},
    {"files deleted", DeleteFiles},
    {"MiB written", MoveMegabytes<[](int f, char* b, size_t n, off_t at) { return pwrite(f, b, n, at); }>},
    {"MiB read", MoveMegabytes<[](int f, char* b, size_t n, off_t at) { return pread(f, b, n, at); }>},
    {"4 KiB reads, 1 thread", ReadBlocks<1>},
    {"4 KiB reads, 8 threads", ReadBlocks<8>},
    {"files created", CreateFiles},
};

// The result's unit is that of the count: files, MiB or reads.
double PerSecond(int (*work)(const std::string&), const std::string& folder) {
  auto start = std::chrono::steady_clock::now();
  int count = work(folder);
  return count / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// A folder that another program serves: this one, started again.
class Served {
 public:
  // Starts this program again with a kind and a folder, and returns when the folder is mounted.
  explicit Served(const char* kind) {
    Require(mkdtemp(folder.data()) != nullptr, "mkdtemp");
    struct stat before, now;
    // The device number of the empty folder, read before the child can mount on it. A different
    // number later shows that the mount is there.
    stat(folder.c_str(), &before);
    server_ = fork();
    if (server_ == 0) {
      execl("/proc/self/exe", "bench_volume", kind, folder.c_str(), nullptr);
      _exit(1);
    }
    do usleep(100000);
    // Goes on while the folder can be read, is still on the old device and the child lives. A
    // child that failed to mount thus ends the wait, and the check below reports it.
    while (stat(folder.c_str(), &now) == 0 && now.st_dev == before.st_dev &&
           waitpid(server_, nullptr, WNOHANG) == 0);
    Require(now.st_dev != before.st_dev, "mount");
  }
  ~Served() {
    kill(server_, SIGINT);
    // The folder can be removed only when nothing is mounted on it, so the server has to end
    // first.
    waitpid(server_, nullptr, 0);
    rmdir(folder.c_str());
  }

  // mkdtemp replaces the X's in place, so this holds the real name afterwards.
  std::string folder = "/tmp/bench_volume_XXXXXX";

 private:
  pid_t server_;
};

// Takes a copy, since nth_element reorders the values. Of five it returns the third smallest.
double Median(std::vector<double> values) {
  std::ranges::nth_element(values, values.begin() + values.size() / 2);
  return values[values.size() / 2];
}

}  // namespace

// By turns, since other programs' load comes and goes.
int main(int argc, char** argv) {
  constexpr int kRounds = 5;
  constexpr int kToServe = 3;
  // Three arguments are the program's name, the kind and the folder, as Served passes them. Both
  // functions end the process themselves, so the code below runs in the first process only.
  if (argc == kToServe) (std::strcmp(argv[1], "plain") == 0 ? ServePlain : ServeVolume)(argv[2]);
  constexpr size_t kCount = std::size(kMeasures);
  std::vector<double> plain_speeds[kCount], volume_speeds[kCount], ratios[kCount];
  for (int round = 0; round < kRounds; ++round) {
    // New servers in each round start with the same files, and the kernel hasn't seen their names
    // yet.
    Served plain("plain"), volume("volume");
    for (size_t i = 0; i < kCount; ++i) {
      plain_speeds[i].push_back(PerSecond(kMeasures[i].work, plain.folder));
      volume_speeds[i].push_back(PerSecond(kMeasures[i].work, volume.folder));
      // The two speeds were measured right after each other, so load on the machine affects both
      // alike. The median of these ratios may differ from the ratio of the two medians printed
      // beside it.
      ratios[i].push_back(volume_speeds[i].back() / plain_speeds[i].back());
    }
  }
  std::printf("%-24s %12s %12s %8s\n", "in a second", "volume", "plain", "ratio");
  for (size_t i = 0; i < kCount; ++i)
    std::printf("%-24s %12.0f %12.0f %8.2f\n", kMeasures[i].what, Median(volume_speeds[i]),
                Median(plain_speeds[i]), Median(ratios[i]));
}
