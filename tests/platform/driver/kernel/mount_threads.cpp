#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <semaphore>
#include <thread>

#include "platform/driver/kernel/nodes.h"
#include "platform/driver/memory_library.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;
namespace fs = std::filesystem;

namespace {

// A folder in which the kernel shows the library's files; without the device there is nothing to test.
struct Mounted {
  explicit Mounted(int threads = 4, std::function<int(RequestType, Record&)> before = {},
                   uint32_t time_limit = 0)
      : library(Settings(threads, std::move(before), time_limit)) {
    folder = fs::temp_directory_path() / ("tarn-mount-" + std::to_string(getpid()));
    fs::create_directory(folder);
    std::u16string link = folder.u16string();
    is_there = library.storage.device.Send(0x242030, LinkRecord(link)) == 0;
    if (!is_there) MESSAGE("no mount here: " << GetLastError());
  }
  ~Mounted() {
    library.Stop();
    std::error_code ignored;
    fs::remove(folder, ignored);
  }

  static MemoryLibrary::Settings Settings(int threads, std::function<int(RequestType, Record&)> before,
                                          uint32_t time_limit) {
    MemoryLibrary::Settings settings;
    settings.time_limit = time_limit;
    settings.threads = threads;
    settings.before = std::move(before);
    return settings;
  }
  static Bytes LinkRecord(std::u16string_view name) {
    return Bytes().Add(0u).Add(static_cast<uint32_t>(name.size() * 2)).Zeros(32).Add(name);
  }

  MemoryLibrary library;
  fs::path folder;
  bool is_there;
};

std::string ReadAll(const fs::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("programs use the volume as any other folder") {
  for (int threads : {1, 4}) {
    Mounted mounted(threads);
    if (!mounted.is_there) return;
    const fs::path& folder = mounted.folder;
    std::ofstream(folder / "a.txt") << "text";
    CHECK(ReadAll(folder / "a.txt") == "text");
    CHECK(fs::file_size(folder / "a.txt") == 4);
    CHECK_FALSE(fs::exists(folder / "b.txt"));
    fs::rename(folder / "a.txt", folder / "b.txt");
    CHECK_FALSE(fs::exists(folder / "a.txt"));

    std::ifstream open_file(folder / "b.txt");
    CHECK(fs::remove(folder / "b.txt"));  // still readable for who has it open
    std::string text;
    open_file >> text;
    CHECK(text == "text");
    CHECK(fs::is_empty(folder));
    open_file.close();
    CHECK_THROWS(fs::create_directory(folder / "a\xFF"));  // no text
    CHECK_FALSE(fs::exists(folder / "a\xFF"));
    CHECK(fs::create_directory(folder / "a\\b:c"));
    for (const auto& entry : fs::directory_iterator(folder)) CHECK(entry.path().filename() == "a\\b:c");
  }
}

TEST_CASE("a folder that was unmounted by hand can be added again") {
  Mounted mounted;
  if (!mounted.is_there || geteuid() != 0) return;
  std::ofstream(mounted.folder / "a") << "text";
  int error = 0;
  for (int i = 0; i < 1000 && (error = umount2(mounted.folder.c_str(), 0)) != 0; ++i) usleep(1000);
  CHECK(error == 0);
  const Bytes link = Mounted::LinkRecord(mounted.folder.u16string());
  for (int i = 0; i < 60'000 && (error = mounted.library.storage.device.Send(0x242030, link)) != 0; ++i)
    usleep(1000);  // the driver hears of it later: a mount namespace that began meanwhile has it, too
  CHECK(error == 0);
  CHECK(ReadAll(mounted.folder / "a") == "text");
}

TEST_CASE("the volume goes while programs use it") {
  Mounted mounted;
  if (!mounted.is_there) return;
  std::vector<std::thread> programs;
  std::atomic<bool> is_over{false};
  int open_file = open((mounted.folder / "open").c_str(), O_CREAT | O_RDWR, 0644);
  CHECK(open_file >= 0);
  for (int i = 0; i < 3; ++i)
    programs.emplace_back([&, i] {
      fs::path path = mounted.folder / std::to_string(i);
      while (!is_over) {
        std::ofstream(path) << "text";
        std::error_code ignored;
        fs::remove(path, ignored);
      }
    });
  while (mounted.library.served < 500) std::this_thread::yield();
  mounted.library.Stop();
  is_over = true;
  for (std::thread& program : programs) program.join();
  CHECK(write(open_file, "a", 1) == -1);
  close(open_file);
  CHECK(mounted.library.faults == 0);
}

TEST_CASE("two programs are served at once, wherever they come from") {
  struct {
    int threads;
    bool first_is_inside, second_is_inside;  // of the library's process
  } cases[] = {{2, false, false}, {2, false, true}, {2, true, true}, {4, true, true}};
  for (auto& c : cases) {
    CAPTURE(c.threads);
    CAPTURE(c.second_is_inside);
    // Each is answered only when the other one has come too.
    std::binary_semaphore came[2] = {std::binary_semaphore(0), std::binary_semaphore(0)};
    std::atomic<int> count{-1}, met{0};  // the first question is the mount's own
    Mounted mounted(c.threads, [&](RequestType type, const Record&) {
      int index = type == RequestType::kVolumeSize ? count++ : -1;
      if (index < 0) return -1;
      came[index].release();
      met += came[1 - index].try_acquire_for(std::chrono::seconds(20));
      return -1;
    });
    if (!mounted.is_there) return;
    auto ask = [&](bool is_inside) {
      ByteCount size;
      if (is_inside)
        CHECK(mounted.library.client.GetSize(&size) == 0);
      else
        CHECK(fs::space(mounted.folder).capacity > 0);
    };
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    std::thread other([&] { ask(c.first_is_inside); });
    ask(c.second_is_inside);
    other.join();
    CHECK(met == 2);
  }
}

TEST_CASE("what a program has given up on is seen once it has happened") {
  constexpr uint32_t kTimeLimit = 200;
  std::atomic<int> waiting_for{-1};
  Mounted mounted(
      4,
      [&](RequestType type, const Record&) {
        while (static_cast<int>(type) == waiting_for) usleep(1000);
        return -1;
      },
      kTimeLimit);
  if (!mounted.is_there) return;
  const fs::path made = mounted.folder / "made", moved = mounted.folder / "moved";
  auto give_up = [&](RequestType type, auto call) {
    waiting_for = static_cast<int>(type);
    CHECK(call() == -1);
    CHECK(errno == ETIMEDOUT);
    waiting_for = -1;
  };
  auto is_soon = [](const fs::path& path, bool is_there) {
    for (int i = 0; i < 5000 && fs::exists(path) != is_there; ++i) usleep(1000);
    return fs::exists(path) == is_there;
  };
  CHECK_FALSE(fs::exists(made));
  give_up(RequestType::kCreate, [&] { return mkdir(made.c_str(), 0777); });
  CHECK(is_soon(made, true));
  CHECK_FALSE(fs::exists(moved));
  give_up(RequestType::kRename, [&] { return rename(made.c_str(), moved.c_str()); });
  CHECK(is_soon(made, false));
  CHECK(is_soon(moved, true));
  give_up(RequestType::kClose, [&] { return rmdir(moved.c_str()); });
  CHECK(is_soon(moved, false));
}

TEST_CASE("a file that is closed while its node is asked for what is open isn't named any more") {
  KernelNodes nodes;
  const uint64_t node = nodes.Remember(KernelNodes::kRoot, u"a", 0, false);
  OpenHandle handle;
  std::atomic<bool> is_over{false};
  std::thread program([&] {
    for (int i = 0; i < 200'000; ++i) {
      auto file = std::make_shared<OpenFile>(u"\\a");
      file->handles.push_back(&handle);
      nodes.AddFile(node, file);
    }
    is_over = true;
  });
  int missing = 0;
  while (!is_over)
    for (const auto& file : nodes.FindFiles(node)) missing += file == nullptr;
  program.join();
  CHECK(missing == 0);
}
