// A process whose volume keeps its files in a folder is killed while a program replaces one of them.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <grp.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <random>

#include "memory_drive/event.h"
#include "memory_drive/volume.h"
#include "platform/files/temp_folder.h"

namespace fs = std::filesystem;

namespace {

// The least that an application does which keeps files in a folder of the machine. An open file's context is its
// descriptor plus one.
class FolderFiles {
 public:
  explicit FolderFiles(std::string root) : root_(std::move(root)) {}

  // Carries an event out on the folder and returns its result code, 0 or access denied, which
  // Drive::OnEvent puts into the event. Events without a case count as successful.
  int Answer(int32_t event_id, Event& event) {
    struct stat status;
    switch (event_id) {
      case TARN_Event_GetVolumeSize:
        event.Int64(TARN_GetVolumeSize_TotalSectors) = event.Int64(TARN_GetVolumeSize_AvailableSectors) =
            1 << 20;
        return 0;
      case TARN_Event_GetFileInfo:
        // A missing file isn't an error: FileExists is simply not set.
        if (stat(PathOf(event, 0).c_str(), &status) != 0) return 0;
        event.Set(TARN_GetFileInfo_FileExists, 1);
        event.Int64(TARN_GetFileInfo_Size) = status.st_size;
        event.Int64(TARN_GetFileInfo_Attributes) = S_ISDIR(status.st_mode) ? 0x10 : 0x80;
        return 0;
      case TARN_Event_CreateFile:
        return Open(event, TARN_CreateFile_FileContext, O_RDWR | O_CREAT | O_EXCL);
      case TARN_Event_OpenFile:
        // A context that isn't 0 means the file is open already, and all its handles share that
        // one descriptor.
        if (event.Int(TARN_OpenFile_FileContext) != 0) return 0;
        // The system refuses to open a folder for writing, so it gets a descriptor for reading
        // only.
        return Open(event, TARN_OpenFile_FileContext, fs::is_directory(PathOf(event, 0)) ? O_RDONLY : O_RDWR);
      case TARN_Event_CloseFile:
        return Result(close(Descriptor(event, TARN_CloseFile_FileContext)));
      case TARN_Event_SetFileSize:
        return Result(
            ftruncate(Descriptor(event, TARN_SetFileSize_FileContext), event.Int64(TARN_SetFileSize_Size)));
      case TARN_Event_WriteFile:
        event.Int64(TARN_WriteFile_BytesWritten) =
            pwrite(Descriptor(event, TARN_WriteFile_FileContext), event.Buffer(TARN_WriteFile_Buffer),
                   event.Int64(TARN_WriteFile_BytesToWrite), event.Int64(TARN_WriteFile_Position));
        return 0;
      case TARN_Event_CanFileBeDeleted:
        event.Set(TARN_CanFileBeDeleted_CanBeDeleted, 1);
        return 0;
      case TARN_Event_DeleteFile:
        return Result(unlink(PathOf(event, 0).c_str()));
      case TARN_Event_RenameOrMoveFile:
        // The system puts the new file in the old one's place in one step, on which the test of
        // replaced files relies.
        return Result(rename(PathOf(event, 0).c_str(), PathOf(event, 1).c_str()));
      default:
        return 0;
    }
  }

 private:
  static int Result(int returned) { return returned < 0 ? int{TarnConnect_Error_AccessDenied} : 0; }

  // Paths come with backslashes, the first one leading, so the root needs no slash at its end: for
  // the root /tmp/served, \b becomes /tmp/served/b.
  std::string PathOf(const Event& event, int i) const {
    std::string path = event.Text(i);
    std::replace(path.begin(), path.end(), '\\', '/');
    return root_ + path;
  }
  int Open(Event& event, int context, int flags) {
    const int descriptor = open(PathOf(event, 0).c_str(), flags | O_CLOEXEC, 0644);
    // A failed open returns -1, which makes the context 0 again, the mark of a file that isn't
    // open; descriptor 0 is kept as 1.
    event.Set(context, descriptor + 1);
    return Result(descriptor);
  }
  static int Descriptor(Event& event, int context) { return static_cast<int>(event.Int(context)) - 1; }

  const std::string root_;
};

// Files whose look-up is never answered; in one the drive breaks down.
constexpr std::string_view kNever = "\\never", kBreakDown = "\\abort";

// The volume comes last because it is given the address of this object: files and ready are set
// before it exists, and it goes before them. The address also means that a Drive can't be moved.
struct Drive {
  FolderFiles files;
  int ready;  // where others learn of it
  Volume volume{&OnEvent, this};

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    Event event(count, values, lengths);
    Drive& drive = *reinterpret_cast<Drive*>(static_cast<intptr_t>(user_data));
    // Only a look-up of file information is checked for the special names; other events get an
    // empty name, which matches neither.
    const std::string_view name = event_id == TARN_Event_GetFileInfo ? event.Text(0) : "";
    if (name == kNever || name == kBreakDown) {
      // A drive that looks up such a file itself is stuck in its own open call and never gets to
      // the write in StartDrive, so the byte that says it has mounted is sent from here. The
      // negation uses the result, as a plain cast to void doesn't satisfy GCC.
      static_cast<void>(!write(drive.ready, "r", 1));
      if (name == kBreakDown) abort();
      // A handled signal ends one pause, so it is repeated.
      for (;;) pause();
    }
    // Unmount and Error events, and those without values, get no result code written into them.
    const bool has_result = event_id != TARN_Event_Unmount && event_id != TARN_Event_Error && count > 0;
    const int error = drive.files.Answer(event_id, event);
    if (has_result && error != 0) event.Answer(error);
    return 0;
  }
};

// The drive's process, which has mounted when this returns; 0 where that isn't possible. It may open a file of its own.
pid_t StartDrive(const std::string& served, const std::string& at, const char* own_file = nullptr) {
  int ready[2];
  REQUIRE(pipe(ready) == 0);
  const pid_t drive = fork();
  if (drive == 0) {
    signal(SIGABRT, SIG_DFL);  // not the tests' handler
    Drive own{FolderFiles(served), ready[1]};
    const bool is_there = own.volume.Mount("{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}", at.c_str()) == 0;
    // This open comes back as events to the same process. For /never it doesn't return, and the
    // drive waits for itself.
    if (own_file != nullptr) open((at + own_file).c_str(), O_RDWR);
    if (is_there) static_cast<void>(!write(ready[1], "r", 1));
    // Keeps the volume served until a signal ends the process.
    if (is_there) pause();
    // Leaves without the exit handlers and buffered output that the fork copied from the test
    // program.
    _exit(0);
  }
  // With this end closed, the read below returns 0 when the drive dies without a word. Kept open,
  // it would make the read wait for ever.
  close(ready[1]);
  char byte;
  const bool has_mounted = read(ready[0], &byte, 1) == 1;
  close(ready[0]);
  // A drive that couldn't mount has ended by itself, or is about to, and is collected here.
  if (!has_mounted) waitpid(drive, nullptr, 0);
  return has_mounted ? drive : 0;
}

// A killed drive's folder is freed a moment later, and can't be deleted before.
void AwaitFree(const fs::path& at) {
  struct statvfs status;
  // ENOTCONN is how a FUSE folder answers when its process is gone. Success or another error ends
  // the loop.
  while (statvfs(at.c_str(), &status) != 0 && errno == ENOTCONN) {
    umount2(at.c_str(), MNT_DETACH);  // nobody else does it without fusermount3
    usleep(1000);
  }
}

// Whether one ends that waits for itself: where the machine doesn't show connections, an ordinary user's stays for ever.
bool CanBeFreed() {
  constexpr long kConnections = 0x65735543;
  struct statfs status;
  // Root needs no more than the device. For others the type is compared, because the folder for
  // connections is there even when nothing is mounted on it.
  return access("/dev/fuse", R_OK | W_OK) == 0 &&
         (geteuid() == 0 ||
          (statfs("/sys/fs/fuse/connections", &status) == 0 && status.f_type == kConnections));
}

// Its end, awaited for a while; false when it hangs.
bool HasEnded(pid_t process) {
  pid_t ended = 0;
  // Ten thousand tries, a millisecond apart, make at least ten seconds. waitpid gives 0 while the
  // process runs; its number ends the loop with true and an error with false.
  for (int i = 0; i < 10'000 && (ended = waitpid(process, nullptr, WNOHANG)) == 0; ++i) usleep(1000);
  return ended == process;
}

// Replaces b until the drive is gone. Each content is one letter, again and again.
[[noreturn]] void ReplaceForever(const std::string& at, const std::string& served) {
  struct stat here, there;
  // Going into the folder ties the names a and b to this mount. When the drive is gone they fail,
  // and aren't created in the bare folder below it.
  if (chdir(at.c_str()) != 0 || stat(".", &here) != 0 || stat(served.c_str(), &there) != 0) _exit(0);
  if (here.st_dev == there.st_dev) _exit(0);  // the drive is gone already
  for (int i = 0;; ++i) {
    // In round 27, for example, the text is 1,027 times the letter b, so a mixture of two rounds
    // shows by its letters.
    const std::string text(1000 + i % 500, static_cast<char>('a' + i % 26));
    const int file = open("a", O_CREAT | O_WRONLY | O_TRUNC, 0644);
    if (file < 0 || write(file, text.data(), text.size()) != std::ssize(text)) _exit(0);
    // The new file is complete and closed before it takes the place of b. Failing is the expected
    // end here, so it exits with 0.
    if (close(file) != 0 || rename("a", "b") != 0) _exit(0);
  }
}

// On a machine that lets him mount, and shows connections: here only this process and what it starts sees one.
void BecomeOrdinaryUser(const std::string& device) {
  constexpr uid_t kNobody = 65534;
  // EBUSY means that the connections are mounted there already, which is as good.
  const auto show_connections = [] {
    return mount("none", "/sys/fs/fuse/connections", "fusectl", 0, nullptr) == 0 || errno == EBUSY;
  };
  // The order matters: the mounts are made private before any is added, so none reaches the rest
  // of the machine. Groups are dropped before the user, because afterwards the right to do so is
  // gone.
  const bool is_done = access("/etc/mtab", F_OK) == 0 &&  // else fusermount3 unmounts only for root
                       unshare(CLONE_NEWNS) == 0 &&
                       mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 && show_connections() &&
                       mknod(device.c_str(), S_IFCHR, makedev(10, 229)) == 0 &&
                       chmod(device.c_str(), 0666) == 0 &&
                       mount(device.c_str(), "/dev/fuse", nullptr, MS_BIND, nullptr) == 0 &&
                       setgroups(0, nullptr) == 0 && setgid(kNobody) == 0 && setuid(kNobody) == 0;
  // Runs in a forked child, where 0 lets the test pass on a machine that doesn't allow this.
  if (!is_done) _exit(0);
}

}  // namespace

TEST_CASE("an ordinary user's folder is free after his drive was killed, even while it waited for itself") {
  if (geteuid() != 0 || access("/dev/fuse", F_OK) != 0) return;
  tarn::platform::TempFolder folder;
  const std::string served = folder.Host("served"), at = folder.Host("at"), device = folder.Host("device");
  for (const std::string& path : {served, at}) fs::create_directory(path);
  // The user that the child becomes has to own the folders, to mount on one and write in the
  // other.
  for (const std::string& path : {folder.Host(""), served, at}) CHECK(chown(path.c_str(), 65534, 65534) == 0);
  const pid_t user = fork();
  if (user == 0) {
    BecomeOrdinaryUser(device);
    const pid_t drive = StartDrive(served, at, "/never");
    if (drive == 0) _exit(0);
    struct stat known;
    if (stat(at.c_str(), &known) != 0) _exit(1);  // the kernel answers that itself for a while
    kill(drive, SIGKILL);
    if (!HasEnded(drive)) _exit(1);
    struct statvfs status;
    int error = -1;
    // Waits at least twenty seconds. Unlike AwaitFree it doesn't unmount, since the folder has to
    // come free without the test's help.
    for (int i = 0; i < 20'000 && (error = statvfs(at.c_str(), &status)) != 0; ++i) usleep(1000);
    _exit(error != 0);
  }
  int result = 0;
  waitpid(user, &result, 0);
  // Anything but a normal exit with 0 fails, also a child that was ended by a signal.
  CHECK(result == 0);
}

TEST_CASE("a drive that took the folder of one that hung stays when that one is killed") {
  if (access("/dev/fuse", R_OK | W_OK) != 0) return;
  tarn::platform::TempFolder folder;
  const std::string served = folder.Host("served"), at = folder.Host("at");
  for (const std::string& path : {served, at}) fs::create_directory(path);
  std::ofstream(served + "/b") << "text";
  prctl(PR_SET_CHILD_SUBREAPER, 1);  // what waits beside a drive and outlives it is ours to await
  const pid_t hung = StartDrive(served, at);
  if (hung == 0) return;
  // Stopped, the first drive neither answers nor cleans up, so its folder is detached from outside
  // for the next one.
  kill(hung, SIGSTOP);
  REQUIRE(std::system(("fusermount3 -u -z " + at).c_str()) == 0);
  const pid_t next = StartDrive(served, at);
  CHECK(next != 0);
  kill(hung, SIGKILL);
  CHECK(HasEnded(hung));
  // Collects the process left over from the hung drive. Only when it is done can the check below
  // show that it didn't unmount the next drive's folder.
  CHECK(waitpid(-1, nullptr, 0) > 0);
  prctl(PR_SET_CHILD_SUBREAPER, 0);
  CHECK(fs::exists(at + "/b"));
  if (next != 0) {
    kill(next, SIGKILL);
    waitpid(next, nullptr, 0);
  }
  AwaitFree(at);
}

TEST_CASE("a drive ends that has a file of its own open") {
  if (!CanBeFreed()) return;
  tarn::platform::TempFolder folder;
  const std::string served = folder.Host("served"), at = folder.Host("at");
  fs::create_directory(served);
  fs::create_directory(at);
  std::ofstream(served + "/b") << "text";
  const pid_t drive = StartDrive(served, at, "/b");
  if (drive == 0) return;
  kill(drive, SIGKILL);
  const bool has_ended = HasEnded(drive);
  CHECK(has_ended);
  // Forcing breaks the connection off, so a process stuck in a request to itself can end and not
  // outlast the test.
  if (!has_ended) umount2(at.c_str(), MNT_FORCE | MNT_DETACH);
  AwaitFree(at);
}

TEST_CASE("a drive that waits for itself ends when it is killed or breaks down") {
  if (!CanBeFreed()) return;
  for (const char* file : {"/never", "/abort"}) {
    CAPTURE(file);
    tarn::platform::TempFolder folder;
    const std::string served = folder.Host("served"), at = folder.Host("at");
    for (const std::string& path : {served, at}) fs::create_directory(path);
    const pid_t drive = StartDrive(served, at, file);
    if (drive == 0) return;
    // The other file makes the drive abort by itself, so no signal is sent for it.
    if (file == std::string_view("/never")) kill(drive, SIGKILL);
    const bool has_ended = HasEnded(drive);
    CHECK(has_ended);
    if (!has_ended) umount2(at.c_str(), MNT_FORCE | MNT_DETACH);
    AwaitFree(at);
  }
}

TEST_CASE("a file that is replaced while the drive is killed is the old one or the new one") {
  if (access("/dev/fuse", R_OK | W_OK) != 0) return;
  const char* rounds = std::getenv("TARN_KILLS");
  tarn::platform::TempFolder folder;
  const fs::path served = folder.Host("served"), at = folder.Host("at");
  fs::create_directory(served);
  fs::create_directory(at);
  std::ofstream(served / "b") << std::string(1000, 'z');
  std::minstd_rand dice(1);
  for (int i = rounds ? std::atoi(rounds) : 10; i > 0; --i) {
    const pid_t drive = StartDrive(served, at);
    if (drive == 0) return;
    const pid_t program = fork();
    // Doesn't return, so the child can't run on into the rest of the test.
    if (program == 0) ReplaceForever(at, served);
    // Between 5 and just under 55 milliseconds, so the kill hits different steps of a replacement.
    // The fixed seed repeats the same waits.
    usleep(5000 + dice() % 50000);
    kill(drive, SIGKILL);
    waitpid(drive, nullptr, 0);
    // Its calls fail once the drive is dead, so it ends by itself. Both have to be gone before the
    // files are looked at.
    waitpid(program, nullptr, 0);
    std::ifstream file(served / "b");
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    CHECK(text.size() >= 1000);
    // Together with the size this finds a shortened file and one mixed from two contents. The z of
    // the start and the letters of the loop pass alike.
    CHECK(text.find_first_not_of(text.substr(0, 1)) == text.npos);
    // The kill may come before the rename, so an a can be left over, but no other name.
    for (const fs::directory_entry& entry : fs::directory_iterator(served))
      CHECK((entry.path().filename() == "a" || entry.path().filename() == "b"));
  }
  AwaitFree(at);
}
