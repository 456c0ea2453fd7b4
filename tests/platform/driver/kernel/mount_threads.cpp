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

#include "platform/driver/kernel/calls.h"
#include "platform/driver/kernel/mount.h"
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
    is_there = AddFolder();
    folder = folders.front();
    if (!is_there) MESSAGE("no mount here: " << GetLastError());
  }
  ~Mounted() {
    library.Stop();
    std::error_code ignored;
    for (const fs::path& each : folders) fs::remove(each, ignored);
  }

  bool AddFolder() {
    const std::string name = "tarn-mount-" + std::to_string(getpid()) + "-" + std::to_string(folders.size());
    folders.push_back(fs::temp_directory_path() / name);
    fs::create_directory(folders.back());
    return library.storage.device.Send(0x242030, LinkRecord(folders.back().u16string())) == 0;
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
  std::vector<fs::path> folders;
  fs::path folder;  // the first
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

TEST_CASE("what is mounted in a volume's place while programs still use that stays when it ends") {
  Mounted mounted;
  if (!mounted.is_there || geteuid() != 0) return;
  const char* const folder = mounted.folder.c_str();
  const std::ofstream open_file(mounted.folder / "a");
  REQUIRE(umount2(folder, MNT_DETACH) == 0);
  REQUIRE(mount("other", folder, "tmpfs", 0, nullptr) == 0);
  mounted.library.Stop();
  CHECK(umount2(folder, MNT_DETACH) == 0);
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

TEST_CASE("a worker that still looks for requests when the volume ends says nothing on the terminal") {
  static std::atomic<int> complaints{0};
  Mounted mounted;
  if (!mounted.is_there) return;
  const auto mount = std::dynamic_pointer_cast<KernelMount>(
      mounted.library.client.volume()->FindMount(mounted.folder.u16string()));
  REQUIRE(mount != nullptr);
  fuse_set_log_func([](fuse_log_level, const char*, va_list) { ++complaints; });
  mounted.library.Stop();
  CHECK(mount->Receive() == RequestSource::Came::kEnd);
  fuse_set_log_func(nullptr);
  CHECK(complaints == 0);
}

TEST_CASE("as many programs are served at once as there are workers, wherever they come from") {
  const int many =
      static_cast<int>(std::max(std::thread::hardware_concurrency(), 4u)) + 4;  // some sleep at times
  struct {
    int threads, folders, outside, inside;  // programs; inside of the library's process
  } cases[] = {{2, 1, 2, 0}, {2, 1, 1, 1}, {2, 1, 0, 2},       {4, 1, 0, 2},
               {3, 3, 3, 0}, {4, 2, 2, 2}, {many, 1, many, 0}, {many, 2, many - 2, 2}};
  for (auto& c : cases) {
    CAPTURE(c.threads);
    CAPTURE(c.inside);
    // Each is answered only when all others have come too: nobody may keep a wake-up to himself.
    const int together = c.outside + c.inside;
    std::atomic<bool> has_begun{false}, is_over{false};
    std::atomic<int> came{0};
    Mounted mounted(c.threads, [&](RequestType type, const Record&) {
      if (!has_begun || type != RequestType::kVolumeSize) return -1;
      const int last = (came++ / together + 1) * together;
      while (came < last && !is_over) std::this_thread::yield();
      return -1;
    });
    if (!mounted.is_there) return;
    while (mounted.folders.size() < static_cast<size_t>(c.folders)) REQUIRE(mounted.AddFolder());
    for (const fs::path& folder : mounted.folders) CHECK(fs::space(folder).capacity > 0);
    has_begun = true;

    std::counting_semaphore<> ended(0);
    std::vector<std::thread> programs;
    for (int i = 0; i < together; ++i)
      programs.emplace_back([&, i] {
        ByteCount size;
        for (int n = 0; n < 500 && !is_over; ++n)
          if (i < c.outside)
            CHECK(fs::space(mounted.folders[i % c.folders]).capacity > 0);
          else
            CHECK(mounted.library.client.GetSize(&size) == 0);
        ended.release();
      });
    for (int i = 0; i < together && !is_over; ++i) is_over = !ended.try_acquire_for(std::chrono::minutes(1));
    CHECK_FALSE(is_over);
    for (std::thread& program : programs) program.join();
  }
}

TEST_CASE("a lone worker serves each of several folders, also while others keep it busy") {
  Mounted mounted(1, [](RequestType, const Record&) {  // the others have always asked again meanwhile
    usleep(1000);
    return -1;
  });
  if (!mounted.is_there) return;
  REQUIRE(mounted.AddFolder());
  REQUIRE(mounted.AddFolder());
  for (const fs::path& quiet : mounted.folders) {
    std::atomic<int> calls{0};
    std::atomic<bool> is_answered{false}, gives_up{false};
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    std::vector<std::thread> programs;
    for (int i = 0; i < 12; ++i)
      programs.emplace_back([&, is_inside = i % 4 == 0, busy = mounted.folders[i % 3]] {
        ByteCount size;
        for (; (is_inside || busy != quiet) && !is_answered && !gives_up; ++calls) {
          if (is_inside)
            CHECK(mounted.library.client.GetSize(&size) == 0);
          else
            static_cast<void>(fs::space(busy));
          if (std::chrono::steady_clock::now() > end) gives_up = true;
        }
      });
    while (calls < 50) std::this_thread::yield();
    CHECK(fs::space(quiet).capacity > 0);
    is_answered = true;
    for (std::thread& program : programs) program.join();
    CHECK_FALSE(gives_up);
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

TEST_CASE("a change that its program has given up on doesn't come later, over what others have saved") {
  constexpr uint32_t kTimeLimit = 500;
  const struct {
    std::u16string_view looked_up;
    int (*change)(const char* file, const char* other);
  } cases[] = {{u"\\file", [](const char* file, const char*) { return unlink(file); }},
               {u"\\file", [](const char* file, const char*) { return truncate(file, 0); }},
               {u"\\other", [](const char* file, const char* other) { return rename(other, file); }}};
  for (const auto& c : cases) {
    CAPTURE(&c - cases);
    std::atomic<bool> waits{false}, goes_on{false};
    Mounted mounted(
        4,
        [&](RequestType type, const Record& record) {
          const bool is_looked_up =
              type == RequestType::kInfo &&
              reinterpret_cast<const char16_t*>(record.GetPointer(Field::kBuffer)) == c.looked_up;
          if (is_looked_up && waits.exchange(false))
            while (!goes_on) usleep(1000);
          return -1;
        },
        kTimeLimit);
    if (!mounted.is_there) return;
    const fs::path file = mounted.folder / "file", other = mounted.folder / "other";
    for (const fs::path& path : {file, other}) std::ofstream(path) << "old";
    for (const fs::path& path : {file, other}) CHECK(fs::exists(path));
    while (mounted.library.open_records > 0) usleep(1000);  // or nobody has to look the name up
    waits = true;
    CHECK(c.change(file.c_str(), other.c_str()) == -1);
    CHECK(errno == ETIMEDOUT);
    std::ofstream(file) << "new";
    goes_on = true;
    for (int i = 0; i < 200 && ReadAll(file) == "new"; ++i) usleep(1000);
    CHECK(ReadAll(file) == "new");
  }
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
      CHECK(nodes.AddFile(node, file));
    }
    is_over = true;
  });
  int missing = 0;
  while (!is_over)
    for (const auto& file : nodes.FindFiles(node)) missing += file == nullptr;
  program.join();
  CHECK(missing == 0);
}
