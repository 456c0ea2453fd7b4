// Every piece of memory that the library takes while programs use a volume is refused once.
#include <sys/statvfs.h>

#include <atomic>
#include <set>

#include "at_folder.h"
#include "refused_memory.h"

using namespace tarn::test;
namespace fs = std::filesystem;

namespace {

// The kernel may learn a little later what has become of a call that failed.
std::set<std::string> NamesIn(const fs::path& folder) {
  std::set<std::string> names;
  std::error_code error;
  for (int i = 0; i < 5000; ++i, usleep(1000)) {
    names.clear();
    for (fs::recursive_directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
      names.insert(at->path());
    if (!error) return names;
  }
  FAIL(error.message());
  return names;
}

// What programs do, up to the first call that fails.
class Program {
 public:
  explicit Program(const fs::path& folder) : folder_(folder) {}
  ~Program() { CloseAll(); }

  int Run() {
    const fs::path d = folder_ / "d", a = d / "a", b = d / "b", c = d / "c", e = folder_ / "e";
    struct stat status;
    struct statvfs size;
    char text[4];
    const auto steps = {
        std::function([&] { return mkdir(d.c_str(), 0755); }),
        std::function([&] { return Open(a, O_CREAT | O_RDWR); }),
        std::function([&] { return Done(write(files_.back(), "old", 3), 3); }),
        std::function([&] { return fsync(files_.back()); }),
        std::function([&] { return rename(a.c_str(), b.c_str()); }),
        std::function([&] { return fstat(files_.back(), &status); }),
        std::function([&] { return Open(c, O_CREAT | O_RDWR); }),
        std::function([&] { return Done(write(files_.back(), "new", 3), 3); }),
        std::function([&] { return ftruncate(files_.back(), 2); }),
        std::function([&] { return rename(c.c_str(), b.c_str()); }),  // over a file that is open
        std::function([&] { return fstat(files_.front(), &status); }),
        std::function([&] { return Done(pread(files_.front(), text, 3, 0), 3); }),
        std::function([&] { return rename(d.c_str(), e.c_str()); }),
        std::function([&] { return Open(e / "b", O_RDONLY); }),
        std::function([&] { return List(e); }),
        std::function([&] { return access((e / "missing").c_str(), F_OK) == 0 || errno == ENOENT ? 0 : -1; }),
        std::function([&] { return statvfs(e.c_str(), &size); }),
        std::function([&] { return unlink((e / "b").c_str()); }),  // open as well
        std::function([&] { return rmdir(e.c_str()); }),
    };
    for (const auto& step : steps) {
      ++steps_;
      if (step() != 0) return errno;
    }
    return 0;
  }
  int steps() const { return steps_; }
  void CloseAll() {
    for (int file : files_) close(file);
    files_.clear();
  }

 private:
  static int Done(ssize_t count, ssize_t wanted) { return count == wanted ? 0 : -1; }
  int Open(const fs::path& path, int flags) {
    const int file = open(path.c_str(), flags, 0644);
    if (file >= 0) files_.push_back(file);
    return file >= 0 ? 0 : -1;
  }
  static int List(const fs::path& path) {
    std::error_code error;
    for (fs::directory_iterator at(path, error), end; !error && at != end;) at.increment(error);
    errno = error.value();
    return error ? -1 : 0;
  }

  const fs::path folder_;
  std::vector<int> files_;
  int steps_ = 0;
};

// Counts what the application has open.
struct Counted : MountingPoint {
  std::atomic<int> open_count{0};
  MemoryFiles files{volume};
  Volume volume{&OnEvent, this};

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* const counted = reinterpret_cast<Counted*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    const int32_t result = [&] {
      const OwnMemory application;
      return counted->files.Handle(event_id, event);
    }();
    const bool opens = event_id == TARN_Event_CreateFile || event_id == TARN_Event_OpenFile;
    if (opens && event.Answered() == 0) ++counted->open_count;
    if (event_id == TARN_Event_CloseFile) --counted->open_count;
    return result;
  }
};

}  // namespace

TEST_CASE("a call for which there is no memory fails alone, and leaves nothing behind") {
  const OwnMemory own;
  Counted mounted;
  fs::create_directory(mounted.at);
  if (int error = mounted.volume.Mount(Mounted::kProduct, mounted.at.c_str())) {
    MESSAGE("no mount here: " << error);
    return;
  }
  int failed = 0;
  bool is_refused = true;
  for (int i = 1; is_refused; ++i) {
    CAPTURE(i);
    Program program(mounted.at);
    until_refusal = i;
    const int error = program.Run();
    is_refused = until_refusal.exchange(0) <= 0;
    CAPTURE(program.steps());
    CAPTURE(error);
    CHECK((error == 0 || error == ENOMEM));
    failed += error != 0;

    // What is there stays so when the files are closed.
    const std::set<std::string> names = NamesIn(mounted.at);
    program.CloseAll();
    for (int wait = 0; wait < 5000 && mounted.open_count > 0; ++wait) usleep(1000);
    REQUIRE(mounted.open_count == 0);
    CHECK(NamesIn(mounted.at) == names);
    CHECK(IsSoon([&] {  // until then the kernel misses a file that a refused call has made
      std::error_code ignored;
      for (const auto& entry : fs::directory_iterator(mounted.at)) fs::remove_all(entry, ignored);
      return fs::is_empty(mounted.at);
    }));
    REQUIRE(Program(mounted.at).Run() == 0);
  }
  CHECK(failed > 0);
}
