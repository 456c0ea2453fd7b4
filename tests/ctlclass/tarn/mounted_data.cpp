// What programs read and write of a mounted file when not all is well.
#include <linux/aio_abi.h>
#include <sys/mman.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <string_view>
#include <thread>
#include <vector>

#include "at_folder.h"

namespace {

// Writes through a shared mapping, and answers what msync() says. Another process does it: one that ends with changed pages
// of its own volume would wait for itself.
int WriteMapped(const std::string& path, size_t size) {
  // The child answers through its exit code, 0 or the errno. It leaves with _exit() so that no
  // destructor of the test runs there, which would act on the parent's volume.
  const pid_t program = fork();
  if (program == 0) {
    const int file = open(path.c_str(), O_RDWR);
    void* const bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (bytes == MAP_FAILED) _exit(errno);
    std::memset(bytes, 'm', size);
    _exit(msync(bytes, size, MS_SYNC) == 0 ? 0 : errno);
  }
  int status = 0;
  waitpid(program, &status, 0);
  return WEXITSTATUS(status);
}

// A file whose time the kernel heard before it was written once more. So at the next look it forgets the page.
struct PageWithNewTime : AtFolder {
  static constexpr size_t kSize = 4096;
  // Stays -1 until Make() has opened the file, so the destructor closes nothing if the volume
  // couldn't be mounted.
  int file = -1;

  bool Make() {
    if (!Mount()) return false;
    const std::string path = *this / "file";
    file = open(path.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    REQUIRE(Write('a'));
    // This look tells the kernel the file's time. It has to stay between the writes, for the
    // second one makes that time an old one.
    CHECK(std::filesystem::file_size(path) == kSize);
    REQUIRE(Write('b'));
    return true;
  }
  ~PageWithNewTime() {
    if (file >= 0) close(file);
  }

  bool Write(char byte) const {
    return pwrite(file, std::string(kSize, byte).data(), kSize, 0) == ssize_t{kSize};
  }
  char Read() const {
    char byte = 0;
    // A failed read and the end of the file both give '-', which no test writes.
    return pread(file, &byte, 1, 0) == 1 ? byte : '-';
  }
};

}  // namespace

TEST_CASE("a failure in a later block is one, not the end of the file") {
  // kBad is 73 blocks of 4096 bytes, so the failure begins with a block, far behind the first one
  // that is read.
  constexpr int64_t kSize = 1 << 20, kBad = 299'008;
  AtFolder volume;
  for (const char* setting : {"MaxReadBlockSize=4096", "MaxWriteBlockSize=4096"})
    REQUIRE(volume.volume.Call(TARN_Method_Config, {Address(setting)}) == 0);
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  std::ofstream(file) << std::string(kSize, 'x');
  std::atomic<int32_t> failing{TARN_Event_ReadFile};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_WriteFile) {  // it may take less than it gets
      // Takes at most 1000 bytes at a time, so that the volume has to come again with the rest of
      // what it was given.
      int64_t& wanted = event.Int64(TARN_WriteFile_BytesToWrite);
      wanted = std::min<int64_t>(wanted, 1000);
    }
    if (event_id != failing || event.Int64(TARN_ReadFile_Position) < kBad) return false;
    event.Answer(TarnConnect_Error_IoDevice);
    return true;
  };
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);  // nothing is kept
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  std::string read(kSize, ' ');
  const int input = open(file.c_str(), O_RDONLY);
  ssize_t count, all = 0;
  while ((count = ::read(input, &read[all], 65536)) > 0) all += count;
  // The loop ends with 0 or -1. A 0 would tell the program that the file is merely shorter, and it
  // would take a part for the whole.
  CHECK(count == -1);
  close(input);

  failing = TARN_Event_WriteFile;
  CHECK(WriteMapped(file, kSize) == EIO);
  // Ends before kBad, so it has to succeed: the failure just before mustn't stick to the file.
  CHECK(WriteMapped(file, 100'000) == 0);
  volume.on_event = nullptr;
  // The inner parentheses keep the test library from taking the comparison apart and printing both
  // long texts.
  CHECK((ReadAll(file).substr(0, 100'000) == std::string(100'000, 'm')));
}

TEST_CASE("an unmount waits for what programs have written through mappings") {
  constexpr int64_t kSize = 4 << 20;
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  std::ofstream(file) << std::string(kSize, 'x');
  int ready[2];
  REQUIRE(pipe(ready) == 0);
  const pid_t program = fork();
  if (program == 0) {
    const int mapped = open(file.c_str(), O_RDWR);
    void* const bytes = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, mapped, 0);
    if (bytes != MAP_FAILED) std::memset(bytes, 'm', kSize);
    static_cast<void>(!write(ready[1], "r", 1));
    // The child keeps its changed pages and asks nobody to write them, so what arrives below is
    // what the unmount brings about.
    for (;;) pause();
  }
  char byte;
  // Waits until the child has changed its pages, for the unmount is to meet them unwritten.
  CHECK(read(ready[0], &byte, 1) == 1);
  std::atomic<int64_t> written{0};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_WriteFile) return false;
    // Slows the writes down, so that an unmount that doesn't wait would be back long before the
    // sum is complete.
    usleep(1000);
    written += event.Int64(TARN_WriteFile_BytesToWrite);
    return false;
  };
  CHECK(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);
  CHECK(written == kSize);
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  close(ready[0]);
  close(ready[1]);
}

TEST_CASE("programs that write one file after the other while the volume is unmounted lose none") {
  // Both ways are tried twice, since it depends on the timing what the unmount interrupts.
  for (int force : {0, 1, 0, 1}) {
    CAPTURE(force);
    AtFolder volume;
    volume.on_event = [](int32_t event_id, Event&) {
      if (event_id == TARN_Event_WriteFile) usleep(5000);
      return false;
    };
    if (!volume.Mount()) return;
    const int root =
        open(volume.at.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);  // also once it is out of sight
    std::atomic<int> begun{0}, lost{0};
    std::atomic<bool> is_over{false};
    auto write_file = [&] {
      const std::string name = std::to_string(++begun);
      const int file = openat(root, name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0644);
      // A program ends here once no more files can be made. That is no loss: what counts is a file
      // that could be made and then not be written.
      if (file < 0) return false;
      if (write(file, "text", 4) != 4) ++lost;
      close(file);
      return true;
    };
    std::vector<std::thread> programs;
    for (int i = 0; i < 2; ++i)
      programs.emplace_back([&] {
        while (!is_over && write_file()) continue;
      });
    while (begun < 50) std::this_thread::yield();
    CHECK(volume.volume.Call(TARN_Method_UnmountMedia, {force}) == 0);
    is_over = true;
    for (std::thread& program : programs) program.join();
    close(root);
    CHECK(lost == 0);
  }
}

TEST_CASE("a file that is routed to another reads and grows as that one") {
  AtFolder volume;
  const std::string real = volume.folder.Host("real"), file = volume / "file";
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_OpenFile || std::string_view(event.Text(0)) != "\\file") return false;
    volume.files.Handle(event_id, event);
    // The usual handler has opened its own file by now. RouteToFile gets the address of that
    // reference along with the real path, and from then on the real file is read and written.
    const int64_t file_ref = Address(&event.Int64(TARN_OpenFile_FileRef));
    CHECK(volume.volume.Call(TARN_Method_RouteToFile, {file_ref, Address(real.c_str()), 0x20}) == 0);
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(file) << "twelve bytes";
  // The size is to be learned anew with the next open, so nobody may have the file open while the
  // real one changes.
  volume.AwaitClosed();
  const std::string text = "The real file has more than the volume knows of.";
  std::ofstream(real) << text;
  // The volume was told of 12 bytes, and the real text is longer. A read that went by the known
  // size would stop after 12.
  CHECK(ReadAll(file) == text);
  volume.AwaitClosed();
  std::ofstream(file, std::ios::app) << "!";
  CHECK(ReadAll(real) == text + "!");
  volume.AwaitClosed();
  std::ofstream(real) << "others";
  const int opened = open(file.c_str(), O_RDONLY);
  struct stat status = {};
  CHECK(fstat(opened, &status) == 0);
  CHECK(status.st_size == 6);
  const void* const bytes = mmap(nullptr, 6, PROT_READ, MAP_PRIVATE, opened, 0);
  REQUIRE(bytes != MAP_FAILED);
  CHECK(std::string(static_cast<const char*>(bytes), 6) == "others");
  CHECK(unlink(file.c_str()) == 0);
  CHECK(fstat(opened, &status) == 0);
  // Without a name the open file still has to have the size of the real one.
  CHECK(status.st_size == 6);
  close(opened);
}

TEST_CASE("what a program adds to a routed file is there for others, whom the application serves itself") {
  AtFolder volume;
  const std::string real = volume.folder.Host("real"), file = volume / "file";
  std::atomic<bool> is_routed{true};
  volume.on_event = [&](int32_t event_id, Event& event) {
    const bool is_asked = event_id == TARN_Event_GetFileInfo || event_id == TARN_Event_OpenFile ||
                          event_id == TARN_Event_ReadFile;
    if (!is_asked || std::string_view(event.Text(0)) != "\\file") return false;
    // The first open of the file is routed, and exchange() leaves the later ones to the
    // application, which answers from the same real file.
    if (event_id == TARN_Event_OpenFile && is_routed.exchange(false)) {
      const int64_t file_ref = Address(&event.Int64(TARN_OpenFile_FileRef));
      return volume.volume.Call(TARN_Method_RouteToFile, {file_ref, Address(real.c_str()), 0}) == 0;
    }
    volume.files.Handle(event_id, event);
    const std::string text = ReadAll(real);
    if (event_id == TARN_Event_GetFileInfo)
      event.Int64(TARN_GetFileInfo_Size) = static_cast<int64_t>(text.size());
    // BytesRead is what copy() could give. Asked for 9 bytes of "text" it is 4, which tells the
    // reader where the file ends.
    if (event_id == TARN_Event_ReadFile)
      event.Int64(TARN_ReadFile_BytesRead) =
          static_cast<int64_t>(text.copy(reinterpret_cast<char*>(event.Buffer(TARN_ReadFile_Buffer)),
                                         static_cast<size_t>(event.Int64(TARN_ReadFile_BytesToRead)),
                                         static_cast<size_t>(event.Int64(TARN_ReadFile_Position))));
    return true;
  };
  if (!volume.Mount()) return;
  // mknod() makes the file without opening it, so the one routed open is left for the descriptor
  // below.
  REQUIRE(mknod(file.c_str(), S_IFREG | 0600, 0) == 0);
  std::ofstream(real) << "text";
  const int routed = open(file.c_str(), O_RDWR | O_APPEND | O_CLOEXEC);
  const int served = open(file.c_str(), O_RDWR | O_CLOEXEC);
  char text[10] = "";
  CHECK(pread(served, text, 9, 0) == 4);
  CHECK(write(routed, " more", 5) == 5);
  // The read before may have left 4 bytes and that size in memory. The append came through the
  // other descriptor, and has to be seen here all the same.
  CHECK(pread(served, text, 9, 0) == 9);
  CHECK(std::string(text) == "text more");
  for (const int opened : {routed, served}) close(opened);
}

TEST_CASE("a file that a program names as the volume does deleted ones is as any other") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string folder = volume / "folder", hidden = folder + "/.tarn-deleted-0123456789abcdef";
  mkdir(folder.c_str(), 0755);
  std::ofstream(folder + "/file") << "text";
  // As a volume does that serves this one's files.
  REQUIRE(rename((folder + "/file").c_str(), hidden.c_str()) == 0);
  CHECK(ReadAll(hidden) == "text");
  // The name looks like that of a file deleted while open, but this one was put there by a
  // program, so the folder has to show it and rmdir() has to refuse.
  CHECK_FALSE(std::filesystem::is_empty(folder));
  const int open_file = open(hidden.c_str(), O_RDONLY);
  CHECK(rmdir(folder.c_str()) == -1);
  CHECK(ReadAll(hidden) == "text");
  CHECK(unlink(hidden.c_str()) == 0);
  // Now the file is deleted and still open: the folder looks empty, and the descriptor reads on
  // until it is closed.
  CHECK(std::filesystem::is_empty(folder));
  char text[4];
  CHECK(read(open_file, text, 4) == 4);
  close(open_file);
  CHECK(rmdir(folder.c_str()) == 0);
}

TEST_CASE("who looks at a file while it is written doesn't bring the old bytes back") {
  PageWithNewTime page;
  if (!page.Make()) return;
  // The first tells that the write has reached the application, the second lets it go on. A
  // promise can be kept once, so the handler counts on a single write event.
  std::promise<void> asked, answer;
  page.on_event = [&](int32_t event_id, Event&) {
    if (event_id != TARN_Event_WriteFile) return false;
    asked.set_value();
    answer.get_future().wait();
    return false;
  };
  std::future<bool> writing = std::async(std::launch::async, [&] { return page.Write('c'); });
  asked.get_future().wait();
  // It has another time now: the kernel forgets the new bytes, and reads.
  std::future<char> looking = std::async(std::launch::async, [&] { return page.Read(); });
  // Gives the read time to arrive in the middle of the write. It isn't awaited to its end, since
  // it may itself wait for the write, which goes on only after the next line.
  looking.wait_for(std::chrono::milliseconds(200));
  answer.set_value();
  CHECK(writing.get());
  CHECK(looking.get() == 'c');
  // Looks at the kernel's own page, where the old byte could have come back even if the read
  // returned the new one.
  const void* const bytes = mmap(nullptr, page.kSize, PROT_READ, MAP_SHARED, page.file, 0);
  REQUIRE(bytes != MAP_FAILED);
  CHECK(*static_cast<const char*>(bytes) == 'c');
}

TEST_CASE("an application can look at a file while it writes that") {
  PageWithNewTime page;
  if (!page.Make()) return;
  char seen = '-';
  page.on_event = [&](int32_t event_id, Event&) {
    // Reads from within the write's event. If a read waited for the write to be over, neither
    // would end.
    if (event_id == TARN_Event_WriteFile) seen = page.Read();
    return false;
  };
  CHECK(page.Write('c'));
  // Either the old or the new byte will do here; what matters is that the read came back with one.
  CHECK(seen != '-');
  CHECK(page.Read() == 'c');
  // The handler uses `seen`, which goes before the volume does, and closing the file may still
  // bring events.
  page.on_event = nullptr;
}

TEST_CASE("what is written to a file that has been replaced stays in its mappings") {
  PageWithNewTime page;
  if (!page.Make()) return;
  const std::string next = page / "next";
  std::ofstream(next) << "next";
  // The open file loses its name to the other one and lives on through its descriptor alone.
  REQUIRE(rename(next.c_str(), (page / "file").c_str()) == 0);
  struct stat unused;
  REQUIRE(fstat(page.file, &unused) == 0);  // with its new time
  REQUIRE(page.Write('b'));
  page.on_event = [&](int32_t event_id, Event&) {
    if (event_id == TARN_Event_WriteFile) CHECK(page.Read() == 'b');  // the kernel keeps that
    return false;
  };
  CHECK(page.Write('c'));
  page.on_event = nullptr;
  void* const bytes = mmap(nullptr, page.kSize, PROT_READ, MAP_SHARED, page.file, 0);
  REQUIRE(bytes != MAP_FAILED);
  // volatile makes each round look at the memory again. The new byte may take its time, up to 1000
  // rounds of 10 ms.
  const auto* const byte = static_cast<const volatile char*>(bytes);
  for (int i = 0; i < 1000 && *byte != 'c'; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  CHECK(*byte == 'c');
  munmap(bytes, page.kSize);
}

TEST_CASE(
    "a file that is changed with write() and through a mapping stays in memory while others look at it") {
  PageWithNewTime page;
  if (!page.Make()) return;
  // Changes the file once through a mapping, so that both ways of writing have been used before
  // anything is counted.
  REQUIRE(WriteMapped(page / "file", page.kSize) == 0);
  std::atomic<int> reads{0};
  page.on_event = [&](int32_t event_id, Event&) {
    if (event_id == TARN_Event_ReadFile) ++reads;
    return false;
  };
  auto look = [&] {
    struct stat status = {};
    CHECK(fstat(page.file, &status) == 0);
    return status;
  };
  auto is_kept = [&] {
    const int before = reads;
    CHECK(page.Write('c'));
    // Asks for the file's time between the write and the read, as this is where the kernel could
    // decide to forget the page.
    look();
    CHECK(page.Read() == 'c');
    return reads == before;
  };
  CHECK(IsSoon(is_kept));
  // What write() puts behind a cut becomes zeros if the kernel forgets the page then.
  auto is_kept_after_cut = [&] {
    // One byte is left of the file. The mapping still covers a whole page, but only its first byte
    // belongs to the file, and that is the one that Read() looks at.
    CHECK(ftruncate(page.file, 1) == 0);
    CHECK(WriteMapped(page / "file", page.kSize) == 0);
    const int before = reads;
    look();
    CHECK(page.Read() == 'm');
    return reads == before;
  };
  CHECK(IsSoon(is_kept_after_cut));
  auto shows_last_write = [&] {
    // Equal times of content and status mean that the last write is what the file shows, not an
    // older time that the kernel had.
    const struct stat status = look();
    return status.st_mtim.tv_sec == status.st_ctim.tv_sec && status.st_mtim.tv_nsec == status.st_ctim.tv_nsec;
  };
  CHECK(IsSoon(shows_last_write));
  CHECK(page.Write('d'));
  const timespec times[] = {{1, 0}, {1, 0}};
  // Comes right after a write, whose own time mustn't win over the one that the program sets.
  CHECK(futimens(page.file, times) == 0);
  CHECK(look().st_mtim.tv_sec == 1);
  page.on_event = nullptr;
}

TEST_CASE("what is written of a mapping is nobody's, for others may have changed it") {
  AtFolder volume;
  // -1 is neither a process nor 0, so the checks also show that there was an event at all.
  std::atomic<int64_t> asking{-1};
  volume.on_event = [&](int32_t event_id, Event&) {
    int64_t values[1] = {};
    int32_t lengths[1] = {};
    if (event_id != TARN_Event_WriteFile) return false;
    CHECK(TarnConnect_TARN_Do(volume.volume.Object(), TARN_Method_GetOriginatorProcessId, 0, values, lengths,
                              nullptr) == 0);
    asking = values[0];
    return false;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "file") << "text";
  CHECK(asking == getpid());
  CHECK(WriteMapped(volume / "file", 4) == 0);
  // Another process changed the page, but neither its number nor that of the test may be given,
  // since the kernel can't tell who did it.
  CHECK(asking == 0);
}

TEST_CASE("what a program may still have in a mapping is no hole") {
  AtFolder volume;
  // Taken as answered without naming a range, so as far as the application says, the whole file is
  // a hole.
  volume.on_event = [](int32_t event_id, Event&) { return event_id == TARN_Event_QueryAllocatedRanges; };
  if (!volume.Mount({TARN_Property_CapabilityBit23})) return;
  const std::string file = volume / "file";
  const int changing = open(file.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  REQUIRE(ftruncate(changing, 8192) == 0);
  const int copying = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  // While somebody has the file open for writing, that answer isn't passed on: there is data at
  // 100, and the first hole is at the end, 8192.
  CHECK(lseek(copying, 100, SEEK_DATA) == 100);
  CHECK(lseek(copying, 100, SEEK_HOLE) == 8192);
  close(changing);
  // With the writer gone the application's answer counts, and lseek() fails because no data
  // follows.
  CHECK(IsSoon([&] { return lseek(copying, 100, SEEK_DATA) == -1; }));
  close(copying);
}

TEST_CASE("a read with O_DIRECT doesn't wait for who writes there") {
  constexpr size_t kPage = 4096;
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  std::ofstream(file) << std::string(kPage, 'a');
  const int reader = open(file.c_str(), O_RDONLY | O_DIRECT | O_CLOEXEC);
  // O_DIRECT may ask for memory that is aligned to the block, and being static it is there as long
  // as the read on the other thread needs it.
  alignas(kPage) static char bytes[kPage];
  std::future<ssize_t> reading;
  bool is_read = false;
  volume.on_event = [&](int32_t event_id, Event&) {
    if (event_id != TARN_Event_WriteFile) return false;
    reading = std::async(std::launch::async, [reader] { return pread(reader, bytes, kPage, 0); });
    // The wait has an end, so a read that does wait for the writer makes the test fail and not
    // hang: the event returns, and both calls finish.
    is_read = reading.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
    return false;
  };
  const int writer = open(file.c_str(), O_WRONLY | O_CLOEXEC);
  CHECK(pwrite(writer, "b", 1, 0) == 1);
  CHECK(is_read);
  CHECK(reading.get() == ssize_t{kPage});
  close(writer);
  close(reader);
}

TEST_CASE("a long text that is appended with O_DIRECT stays in its order") {
  constexpr size_t kPiece = 1 << 20;  // as the kernel cuts it
  constexpr int kRounds = 20;
  AtFolder volume;
  if (!volume.Mount()) return;
  std::string text;
  // Every piece has its own letter, so pieces that arrive in the wrong order show in the
  // comparison.
  for (const char letter : {'a', 'b', 'c', 'd'}) text.append(kPiece, letter);
  const std::string file = volume / "file";
  // Whether pieces overtake each other is a matter of timing, so one good round would prove
  // little. O_TRUNC starts each from an empty file.
  for (int i = 0; i < kRounds; ++i) {
    const int appending =
        open(file.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_APPEND | O_DIRECT | O_CLOEXEC, 0600);
    REQUIRE(write(appending, text.data(), text.size()) == std::ssize(text));
    close(appending);
    REQUIRE((ReadAll(file) == text));
  }
}

TEST_CASE("reads that take long don't hold up those of other files") {
  constexpr int kMost = 12;              // that the kernel sends ahead unless told otherwise
  const std::string text(100'000, 'a');  // short files aren't read ahead
  std::promise<void> is_read;
  std::atomic<int> waiting{0}, given_up{0};
  std::vector<std::thread> programs;
  AtFolder volume;
  if (!volume.Mount()) return;
  auto name_slow = [&](int i) { return volume / "slow" + std::to_string(i); };
  // Makes 13 slow files, one more than the kernel sends ahead, so that the quick one finds no room
  // if the slow ones hold it.
  for (int i = 0; i <= kMost; ++i) std::ofstream(name_slow(i)) << text;
  std::ofstream(volume / "quick") << text;
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);  // what was kept is forgotten
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  // The shared future lets many reads wait for the same promise. Each slow one waits until the
  // quick file has been read, or gives up after 10 seconds.
  volume.on_event = [&, is_read = is_read.get_future().share()](int32_t event_id, Event& event) {
    constexpr std::chrono::seconds kLongest(10);
    if (event_id != TARN_Event_ReadFile || std::string_view(event.Text(0)) == "\\quick") return false;
    ++waiting;
    if (is_read.wait_for(kLongest) != std::future_status::ready) ++given_up;
    return false;
  };
  for (int i = 0; i <= kMost; ++i) programs.emplace_back([&, i] { CHECK(ReadAll(name_slow(i)) == text); });
  // The quick file is read only after at least 12 reads are stuck in the application, else it
  // might simply have come first.
  CHECK(IsSoon([&] { return waiting >= kMost; }));
  CHECK(ReadAll(volume / "quick") == text);
  is_read.set_value();
  for (std::thread& program : programs) program.join();
  // Had one given up, the quick file could have been read thanks to that, and its check would mean
  // nothing.
  CHECK(given_up.load() == 0);
}

TEST_CASE("what was read of a file costs who writes there its pages only once") {
  constexpr size_t kPage = 4096;
  AtFolder volume;
  if (!volume.Mount()) return;
  const int opened = open((volume / "file").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  const std::string text(kPage, 'a');
  auto write_all = [&] { return pwrite(opened, text.data(), kPage, 0) == ssize_t{kPage}; };
  REQUIRE(write_all());
  std::atomic<int> reads{0};
  volume.on_event = [&](int32_t event_id, Event&) {
    if (event_id == TARN_Event_ReadFile) ++reads;
    return false;
  };
  // Drops the page that the write left, so that the next read has to come from the application.
  // That is the one read that the test allows.
  posix_fadvise(opened, 0, 0, POSIX_FADV_DONTNEED);
  char byte = 0;
  std::thread([&] { CHECK(pread(opened, &byte, 1, 0) == 1); }).join();
  CHECK(reads.load() == 1);
  REQUIRE(write_all());
  // On a busy machine the kernel hears late that it has to forget them, but not after what it is told next.
  constexpr int64_t kChanged = 3, kSynchronous = 1;
  CHECK(IsSoon([&] {
    return volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                              {Address("\\other"), kChanged, Address(""), kSynchronous}) == 0;
  }));
  // The write before may have cost the page, because it was read in between. This one has to stay
  // in memory, so that the mapping below needs no further read.
  REQUIRE(write_all());
  void* const bytes = mmap(nullptr, kPage, PROT_READ, MAP_SHARED, opened, 0);
  REQUIRE(bytes != MAP_FAILED);
  CHECK(*static_cast<const volatile char*>(bytes) == 'a');
  CHECK(reads.load() == 1);
  munmap(bytes, kPage);
  close(opened);
}

TEST_CASE("what the kernel has kept is forgotten when that is switched off") {
  std::atomic<bool> has_changed{false};
  AtFolder volume;  // goes first: events may still come
  if (!volume.Mount()) return;
  const std::string folder = volume / "folder", file = volume / "file", inside = folder + "/inside";
  auto is_there = [](const std::string& path) { return access(path.c_str(), F_OK) == 0; };
  mkdir(folder.c_str(), 0700);
  std::ofstream(inside) << "text";
  std::ofstream(file) << "old";
  volume.on_event = [&](int32_t event_id, Event& event) {  // another way to the same files changes them
    if (!has_changed) return false;
    const bool is_question = event_id == TARN_Event_GetFileInfo;
    if (!is_question && event_id != TARN_Event_ReadFile) return false;
    volume.files.Handle(event_id, event);
    // The new text is as long as the old one, so the size doesn't give the change away.
    if (event_id == TARN_Event_ReadFile) std::memcpy(event.Buffer(TARN_ReadFile_Buffer), "new", 3);
    if (is_question && std::string_view(event.Text(TARN_GetFileInfo_FileName)).ends_with("folder"))
      event.Set(TARN_GetFileInfo_FileExists, 0);
    return true;
  };
  const int open_file = open(file.c_str(), O_RDONLY);
  char text[4] = "";
  auto read = [&] { return pread(open_file, text, 3, 0) == 3 ? std::string(text) : std::string(); };
  auto switch_off = [&](int property) {
    REQUIRE(TarnConnect_TARN_Set(volume.volume.Object(), property, 0, 0, 0) == 0);
  };

  CHECK(is_there(folder));
  CHECK(read() == "old");
  has_changed = true;
  CHECK(is_there(folder));
  // The application already answers otherwise, so this shows that the kernel has the old answers
  // and that the switches below are what ends them.
  CHECK(read() == "old");
  switch_off(TARN_Property_FileCacheMode);
  CHECK(IsSoon([&] { return read() == "new"; }));
  switch_off(TARN_Property_MetadataCacheEnabled);
  CHECK(IsSoon([&] { return !is_there(folder); }));
  CHECK(IsSoon([&] {  // it is kept as missing once all is forgotten
    has_changed = true;
    const bool is_missing = !is_there(folder);
    has_changed = false;
    // The folder is reported as missing for the first look and as there for the second. If both
    // find it missing, the kernel has kept the absence.
    return is_missing && !is_there(folder);
  }));
  switch_off(TARN_Property_NonExistentFilesCacheEnabled);
  CHECK(IsSoon([&] { return is_there(folder); }));
  close(open_file);
}

TEST_CASE("a program knows where it is, whatever the kernel is told to forget") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string folder = volume / "folder";
  auto tell_of_new = [&](const char* path) {  // once all before it has been told
    constexpr int64_t kAdded = 1, kSynchronous = 1;
    REQUIRE(volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                               {Address(path), kAdded, Address(""), kSynchronous}) == 0);
  };
  std::ofstream(volume / "file") << "text";      // by its name the volume is known to tell case apart
  CHECK_FALSE(std::filesystem::exists(folder));  // so the kernel keeps that it is missing
  mkdir(folder.c_str(), 0700);
  const int inside = open(folder.c_str(), O_PATH | O_CLOEXEC);
  // The link shows the path under which the kernel knows the folder. Once it has dropped the name
  // of a folder in use, it adds " (deleted)" to that.
  auto where = [&] { return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(inside)); };
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_NonExistentFilesCacheEnabled, 0, 0, 0);
  tell_of_new("/other");
  CHECK(IsSoon([&] { return where() == folder; }));
  // Word of a new file makes the kernel forget what it has of that name. Here the name is that of
  // a folder which somebody is in.
  tell_of_new("/folder");
  CHECK(IsSoon([&] { return where() == folder; }));
  close(inside);
}

TEST_CASE(
    "what the application has added to an open file stays when a program writes past the end that it knew") {
  constexpr int64_t kGrown = 5000;
  AtFolder volume;
  std::atomic<bool> has_grown{false}, is_cut{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    // A size below 5000 would cut off what the application has added. SetFileSize is the event by
    // which that would happen.
    if (event_id == TARN_Event_SetFileSize && has_grown)
      is_cut = is_cut || event.Int64(TARN_SetFileSize_Size) < kGrown;
    if (event_id != TARN_Event_GetFileInfo || !has_grown) return false;
    volume.files.Handle(event_id, event);
    event.Int64(TARN_GetFileInfo_Size) = kGrown;
    return true;
  };
  if (!volume.Mount()) return;
  REQUIRE(volume.volume.Call(TARN_Method_Config, {Address("UnusedMetadataLifetime=1000")}) == 0);
  const int file = open((volume / "file").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  CHECK(write(file, "old", 3) == 3);
  has_grown = true;
  // The volume knew an end at 3, and this write ends at 6. Setting the size to 6 would look like
  // growth to it, but would cut the file from 5000.
  CHECK(write(file, "new", 3) == 3);
  close(file);
  CHECK_FALSE(is_cut);
}

TEST_CASE("what was made is found also when the application can't tell what it is like just then") {
  AtFolder volume;
  if (!volume.Mount({TARN_Property_UseHardLinks})) return;
  const std::string another = volume / "another";  // so that the volume tells names apart by their case
  std::ofstream(another) << "text";
  std::atomic<const char*> made{""};  // others are asked about at any time
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_CreateFile) made = "\\file";
    if (event_id == TARN_Event_CreateHardLink) made = "\\linked";
    // Just the first question about what was made a moment ago fails. `made` is emptied with it,
    // so later ones get the true answer.
    if (event_id != TARN_Event_GetFileInfo || event.Text(TARN_GetFileInfo_FileName) != std::string_view(made))
      return false;
    made = "";
    event.Answer(TarnConnect_Error_DiskFull);
    return true;
  };
  const std::string file = volume / "file", linked = volume / "linked";
  // Looks for both names while they are missing, so that the kernel may keep that. It would be
  // wrong after the calls below, which fail although the files are made.
  for (const std::string& name : {file, linked}) CHECK(TryOpen(name, O_RDONLY) == ENOENT);
  CHECK(TryOpen(file, O_CREAT | O_EXCL | O_WRONLY, 0600) != 0);
  CHECK(link(another.c_str(), linked.c_str()) != 0);
  for (const std::string& name : {file, linked}) CHECK(IsSoon([&] { return TryOpen(name, O_RDONLY) == 0; }));
}

TEST_CASE("nobody reads what the application has refused to write") {
  AtFolder volume;
  std::atomic<bool> is_full{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_WriteFile || !is_full) return false;
    event.Answer(TarnConnect_Error_DiskFull);
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "file") << "old";
  is_full = true;
  const int file = open((volume / "file").c_str(), O_RDWR | O_CLOEXEC);
  CHECK(ReadAll(volume / "file") == "old");  // the kernel has it
  CHECK(pwrite(file, "new", 3, 0) == -1);
  // The kernel may have taken the new bytes into its page before the application refused them, and
  // they mustn't stay there.
  CHECK(ReadAll(volume / "file") == "old");
  close(file);
}

TEST_CASE(
    "nobody reads what was left out of a write, also while another page of the file is changed in a "
    "mapping") {
  constexpr int64_t kPage = 4096, kPages = 128, kWritten = 4 * kPage;
  constexpr int kRounds = 20;
  AtFolder volume;
  volume.on_event = [&](int32_t event_id, Event& event) {
    // Of the 16 pages that the program writes from the second page on, the application takes 4.
    // Writes at other places, such as that of the mapped page, go through whole.
    if (event_id == TARN_Event_WriteFile && event.Int64(TARN_WriteFile_Position) == kPage)
      event.Int64(TARN_WriteFile_BytesToWrite) = kWritten;
    return false;
  };
  if (!volume.Mount()) return;
  const std::string path = volume / "file", next(4 * kWritten, 'n');
  std::ofstream(path) << std::string(kPages * kPage, 'o');
  std::string left(3 * kWritten, ' ');
  const pid_t program = fork();
  if (program == 0) {
    const int file = open(path.c_str(), O_RDWR);
    void* const bytes = mmap(nullptr, kPages * kPage, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    bool is_right = bytes != MAP_FAILED;
    for (int i = 0; is_right && i < kRounds; ++i) {
      // Changes the last page through the mapping, another byte in each round, so that the file
      // has an unwritten page whenever the short write comes.
      static_cast<char*>(bytes)[(kPages - 1) * kPage + i] = 'm';
      // pwrite() has to answer 16384 of 65536 bytes. The 12 pages behind those were offered and
      // not taken, so they must still read 'o'.
      is_right = pwrite(file, next.data(), next.size(), kPage) == kWritten &&
                 pread(file, left.data(), left.size(), kPage + kWritten) == std::ssize(left) &&
                 std::ranges::count(left, 'o') == std::ssize(left);
    }
    _exit(is_right ? 0 : 1);
  }
  int status = 0;
  waitpid(program, &status, 0);
  CHECK(WEXITSTATUS(status) == 0);
}

TEST_CASE("a write that a program gave up waiting for doesn't end on top of its next one") {
  AtFolder volume;
  std::atomic<bool> has_given_up{false}, has_next{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_WriteFile) return false;
    const std::string_view text(event.Buffer(TARN_WriteFile_Buffer), 3);
    if (text == "new") has_next = true;
    if (text != "old") return false;
    // Holds the old write back until the program has gone on, then gives the next one 200 ms to
    // overtake it. If that happens, the pause lets the new text be written first, and the old
    // would end on top.
    CHECK(IsSoon([&] { return has_given_up.load(); }));
    for (int i = 0; i < 200 && !has_next; ++i) usleep(1000);
    if (has_next) usleep(100'000);  // that one is over first
    return false;
  };
  if (!volume.Mount()) return;
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);
  // Mounted anew with 3000 where other cases pass 0, so that a write gives up with ETIMEDOUT while
  // the application still holds it.
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {3000}) == 0);
  const int file = open((volume / "file").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  REQUIRE(pwrite(file, "...", 3, 0) == 3);
  CHECK(pwrite(file, "old", 3, 0) == -1);
  CHECK(errno == ETIMEDOUT);
  has_given_up = true;
  CHECK(pwrite(file, "new", 3, 0) == 3);
  close(file);
  CHECK(ReadAll(volume / "file") == "new");
}

// Of each file that is `text`, as if somebody had changed it behind the volume.
static bool IsRead(int32_t event_id, Event& event, std::string_view text) {
  if (event_id != TARN_Event_ReadFile) return false;
  text.copy(event.Buffer(TARN_ReadFile_Buffer), text.size());
  // The texts have three bytes like the "..." that the tests write first, so what is read fits the
  // size that the application tells.
  event.Int64(TARN_ReadFile_BytesRead) = std::ssize(text);
  return true;
}

TEST_CASE("who opens a file reads what was changed behind the volume without a new time") {
  AtFolder volume;
  std::atomic<const char*> text{"old"};
  volume.on_event = [&](int32_t event_id, Event& event) { return IsRead(event_id, event, text.load()); };
  if (!volume.Mount()) return;
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MetadataCacheEnabled, 0, 0, 0);
  std::ofstream(volume / "file") << "...";
  CHECK(ReadAll(volume / "file") == "old");
  // Keeps the file open, so that the kernel has a reason to hold on to what was read. Opening it
  // again has to bring the new text even so, with size and time unchanged.
  const int reader = open((volume / "file").c_str(), O_RDONLY | O_CLOEXEC);
  text = "new";
  CHECK(ReadAll(volume / "file") == "new");
  close(reader);
}

TEST_CASE("what a killed program may have left in the kernel, and never written, is read anew") {
  AtFolder volume;
  std::atomic<const char*> text{"old"};
  volume.on_event = [&](int32_t event_id, Event& event) { return IsRead(event_id, event, text.load()); };
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  std::ofstream(file) << "...";
  const int kept = open(file.c_str(), O_RDWR | O_CLOEXEC);
  int ready[2];
  REQUIRE(pipe(ready) == 0);
  const pid_t program = fork();
  if (program == 0) {
    (void)!open(file.c_str(), O_RDWR);
    (void)!write(ready[1], "r", 1);
    for (;;) pause();
  }
  char bytes[3];
  const auto reads = [&](std::string_view wanted) {
    return pread(kept, bytes, sizeof bytes, 0) == 3 && std::string_view(bytes, 3) == wanted;
  };
  CHECK(read(ready[0], bytes, 1) == 1);
  CHECK(reads("old"));
  text = "new";
  // The child still has the file open, and the kernel answers from its pages. So the new text
  // further down is due to the child's end.
  CHECK(reads("old"));
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  CHECK(IsSoon([&] { return reads("new"); }));
  for (const int opened : {kept, ready[0], ready[1]}) close(opened);
}

// As databases write: the answer comes when it is done.
static int64_t WriteLater(int file, const char* text) {
  aio_context_t context = 0;
  iocb write = {};
  // io_submit() takes an array of pointers, here with one request. The offset stays 0 from the
  // initializer, so each call writes at the start of the file.
  iocb* all[] = {&write};
  io_event done = {};
  write.aio_fildes = static_cast<uint32_t>(file);
  write.aio_lio_opcode = IOCB_CMD_PWRITE;
  write.aio_buf = reinterpret_cast<uintptr_t>(text);
  write.aio_nbytes = std::strlen(text);
  syscall(SYS_io_setup, 1, &context);
  syscall(SYS_io_submit, context, 1, all);
  syscall(SYS_io_getevents, context, 1, 1, &done, nullptr);
  syscall(SYS_io_destroy, context);
  // Holds the count of bytes or a negative errno, so callers can check for failure with < 0 as
  // they do for write().
  return done.res;
}

TEST_CASE("what is written with O_DSYNC is on the disk when that is done") {
  struct {
    int is_kept, flags;
    int64_t (*write)(int file, const char* text);
  } cases[] = {
      {0, 0, [](int file, const char* text) -> int64_t { return write(file, text, std::strlen(text)); }},
      {1, 0, [](int file, const char* text) -> int64_t { return write(file, text, std::strlen(text)); }},
      {1, O_DIRECT, &WriteLater},
  };
  for (const auto& c : cases) {
    CAPTURE(c.is_kept);
    CAPTURE(c.flags);
    AtFolder volume;
    std::atomic<int> flushes{0};
    volume.on_event = [&](int32_t event_id, Event& event) {
      if (event_id != TARN_Event_FlushFile) return false;
      // The first flush succeeds and the next one fails. The second write has to report that,
      // which it can only do if it waits for its flush.
      if (++flushes > 1) event.Answer(TarnConnect_Error_DiskFull);
      return true;
    };
    TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_FileCacheMode, 0, c.is_kept, 0);
    if (!volume.Mount()) return;
    std::ofstream(volume / "file") << "text";
    const int file = open((volume / "file").c_str(), O_WRONLY | O_DSYNC | O_CLOEXEC | c.flags);
    CHECK(c.write(file, "one") == 3);
    // Exactly one by the time that the write is done: the stream above, opened without O_DSYNC,
    // has caused none.
    CHECK(flushes == 1);
    CHECK(c.write(file, "two") < 0);
    close(file);
  }
}

TEST_CASE("who appends after the application has told of a longer file does so at its new end") {
  AtFolder volume;
  constexpr int64_t kAdded = 100, kChanged = 3;
  std::atomic<bool> is_longer{false};
  std::atomic<int64_t> written_at{-1};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_WriteFile) written_at = event.Int64(TARN_WriteFile_Position);
    if (event_id != TARN_Event_GetFileInfo || !is_longer || std::string_view(event.Text(0)) != "\\file")
      return false;
    volume.files.Handle(event_id, event);
    event.Int64(TARN_GetFileInfo_Size) = kAdded;
    return true;
  };
  if (!volume.Mount()) return;
  const int file = open((volume / "file").c_str(), O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600);
  CHECK(write(file, "text", 4) == 4);
  is_longer = true;
  // Not awaited, so the append that follows may not rely on the kernel having heard already.
  CHECK(volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                           {Address("\\file"), kChanged, Address(""), 0}) == 0);
  CHECK(write(file, "more", 4) == 4);
  // The program itself has written 4 bytes. Going by those, the text would land at 4, in the
  // middle of what the application has now.
  CHECK(written_at == kAdded);
  close(file);
}

TEST_CASE("a file whose size the application knows only while it is open is read whole") {
  constexpr int64_t kChanged = 3, kSynchronous = 1;
  AtFolder volume;
  std::atomic<bool> is_open{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_OpenFile) is_open = true;
    if (event_id == TARN_Event_CloseFile) is_open = false;
    // While the file is closed its size is said to be 2, and while it is open the true 4 is told.
    if (event_id != TARN_Event_GetFileInfo || is_open || std::string_view(event.Text(0)) != "\\file")
      return false;
    volume.files.Handle(event_id, event);
    event.Int64(TARN_GetFileInfo_Size) = 2;  // a guess
    return true;
  };
  REQUIRE(volume.volume.Call(TARN_Method_Config, {Address("UpdateFileMetadataOnOpen=True")}) == 0);
  if (!volume.Mount()) return;
  std::ofstream(volume / "file") << "text";
  for (int i = 0; i < 2; ++i) {  // the second time its owner is known, and nobody opens it for that
    CHECK(volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                             {Address("\\file"), kChanged, Address(""), kSynchronous}) == 0);
    // Makes the kernel learn the guess before the file is opened. If it were kept, the read below
    // would end after "te".
    CHECK(std::filesystem::exists(volume / "file"));
    CHECK(ReadAll(volume / "file") == "text");
  }
}

TEST_CASE("a name that has U+F03A, as Windows' disks keep a colon, is found under what its folder lists") {
  AtFolder volume;
  if (!volume.Mount()) return;
  std::ofstream(volume / "a\uF03Ab") << "text";
  // The file is opened by the very path that the listing gave. If the character came back as a
  // plain colon, that path would have to lead to the file too.
  for (const auto& entry : std::filesystem::directory_iterator(volume.at))
    CHECK(ReadAll(entry.path()) == "text");
}
