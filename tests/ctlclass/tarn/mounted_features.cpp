// What programs of the machine reach of a mounted volume's features.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <future>
#include <thread>

#include "at_folder.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/files/paths.h"

using namespace tarn;

namespace {

// Keeps the extended attributes of one file, each as it came, and notes what is zeroed.
struct KernelVolume : AtFolder {
  // Built from the base, which is complete before this member is initialised.
  const std::string file = *this / "file";
  // Filed under the name, with the whole entry, header and all, as the value. The map's order
  // matters too: its last key is how Answer knows which entry ends the chain.
  std::map<std::string, std::string> attributes;
  // Offset and length of the latest zeroing event alone, as each one replaces the pair.
  std::vector<int64_t> zeroed;
  std::atomic<int> questions{0};  // for the attributes

  // The handler is in place before the volume is mounted, so that no event finds it missing. False
  // means that nothing could be mounted, on which the tests return without a failure. The file is
  // written through the mount, so it exists with 4 bytes once this returns true.
  bool Mount() {
    on_event = [this](int32_t event_id, Event& event) { return Answer(event_id, event); };
    if (!AtFolder::Mount({TARN_Property_UseExtendedAttributes, TARN_Property_CapabilityBit23})) return false;
    std::ofstream(file) << "text";
    return true;
  }

  // An entry has its name's length in byte 5, its value's length in bytes 6 and 7 with the low
  // byte first, and its name from byte 8. Returns true for the three events that are answered
  // here, and false for others.
  bool Answer(int32_t event_id, Event& event) {
    constexpr size_t kNameBytes = 5, kValueBytes = 6, kName = 8;
    if (event_id == TARN_Event_ZeroizeFileRange) {
      zeroed = {event.Int64(1), event.Int64(2)};
      return true;
    }
    if (event_id == TARN_Event_SetEa) {
      const std::string ea(event.Buffer(1), event.Int(2));
      // The length byte is read as unsigned, or a name of more than 127 characters would give a
      // huge count where char is signed.
      const std::string name = ea.substr(kName, static_cast<uint8_t>(ea[kNameBytes]));
      attributes[name] = ea;
      // A value length of 0 asks for removal. Storing first and erasing then spares a case of its
      // own, and a name that wasn't there does no harm.
      if (LoadLittle<uint16_t>(&ea[kValueBytes]) == 0) attributes.erase(name);
      return true;
    }
    if (event_id != TARN_Event_QueryEa) return false;
    ++questions;
    std::string all;
    for (const auto& [name, ea] : attributes) {
      const size_t start = all.size();
      all += ea;
      // Rounds up to a multiple of 4, so that the next entry starts aligned: 17 bytes become 20,
      // and 20 stay 20.
      all.resize((all.size() + 3) & ~size_t{3});
      // An entry's first four bytes tell how far away the next one starts, padding included. The
      // last entry has none after it and keeps the bytes that it came with.
      if (name != attributes.rbegin()->first)
        StoreLittle(&all[start], static_cast<uint32_t>(all.size() - start));
    }
    // Copies no more than the buffer holds, while the length reported next is that of the whole
    // list, so a buffer that was too small can be told from one that sufficed.
    all.copy(event.Buffer(1), event.Int(2));
    event.Set(8, std::ssize(all));
    return true;
  }
};

}  // namespace

TEST_CASE("a mounted file's attributes may be many and long") {
  // The most that the two length bytes of an entry can express. Three such values make a list of
  // more than 196,000 bytes.
  constexpr size_t kLongest = 65535;
  KernelVolume volume;
  if (!volume.Mount()) return;
  const char* file = volume.file.c_str();
  const std::string value(kLongest, 'v');
  // XATTR_CREATE refuses a name that exists, so each success also shows that the name wasn't taken
  // for one of those before it.
  for (const char* name : {"user.a", "user.b", "user.c"})
    CHECK(setxattr(file, name, value.data(), value.size(), XATTR_CREATE) == 0);
  std::string read(kLongest, ' ');
  CHECK(getxattr(file, "user.c", read.data(), read.size()) == std::ssize(value));
  CHECK((read == value));  // too long to be printed
  CHECK(removexattr(file, "user.b") == 0);
  char names[100];
  // Names come one after the other, each with its null: two times 6 + 1 are the 14 bytes compared
  // below. A failure gives -1, which is raised to 0 there, as it would be an enormous length
  // otherwise.
  const ssize_t length = listxattr(file, names, sizeof names);
  CHECK(std::string(names, std::max<ssize_t>(length, 0)) == std::string("user.a\0user.c\0", 14));
  // Differs from "user.c" by case alone. The long value has to be there still after this, so the
  // two mustn't be taken for one.
  CHECK(setxattr(file, "user.C", "x", 1, 0) == 0);
  CHECK(getxattr(file, "user.c", read.data(), read.size()) == std::ssize(value));
  // Nothing is left of this name behind its prefix, which is an error and not an attribute without
  // a name.
  CHECK(setxattr(file, "user.", "x", 1, 0) == -1);
  CHECK(errno == EINVAL);
  // Set back here, since the calls above have asked as well and only the write below is to be
  // counted.
  volume.questions = 0;
  std::ofstream(file) << "text";  // for which the kernel looks for attributes of its own
  CHECK(volume.questions == 0);
}

TEST_CASE("zeroing behind a mounted file's end makes it longer, unless it is to keep its size") {
  KernelVolume volume;
  if (!volume.Mount()) return;
  const int file = open(volume.file.c_str(), O_RDWR);
  // The file has 4 bytes and the range goes from 2 to 12. The case that lengthens the file comes
  // last, because all of them work on the same one and a size of 12 would spoil the others.
  struct {
    int mode;
    off_t size;
  } cases[] = {
      {FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 4},
      {FALLOC_FL_ZERO_RANGE | FALLOC_FL_KEEP_SIZE, 4},
      {FALLOC_FL_ZERO_RANGE, 12},
  };
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    // Otherwise the pair from the case before would pass for this one's event.
    volume.zeroed.clear();
    CHECK(fallocate(file, c.mode, 2, 10) == 0);
    CHECK(volume.zeroed == std::vector<int64_t>{2, 10});
    struct stat status = {};
    CHECK(fstat(file, &status) == 0);
    CHECK(status.st_size == c.size);
  }
  close(file);
}

TEST_CASE("a mounted file belongs to who made it, and keeps owner and permissions") {
  KernelVolume volume;
  // Giving files to others takes the superuser, so for anybody else the test ends before it mounts
  // anything.
  if (geteuid() != 0 || !volume.Mount()) return;
  const char* file = volume.file.c_str();
  const std::string folder = volume.folder.Host("at/folder"), inner = folder + "/inner";
  struct stat status = {};
  // Permissions with the set-ID and sticky bits, then owner and group. The type bits are masked
  // off, so folders and files compare alike.
  auto see = [&](const std::string& path) {
    CHECK(stat(path.c_str(), &status) == 0);
    return std::vector<unsigned>{status.st_mode & 07777u, status.st_uid, status.st_gid};
  };
  // Takes 027 away from what is asked for: 0777 becomes 0750 for the folder, and 0666 becomes 0640
  // for the file in it. It holds for the whole process and is therefore put back below.
  const mode_t mask = umask(027);
  CHECK(mkdir(folder.c_str(), 0777) == 0);
  CHECK(see(folder) == std::vector<unsigned>{0750, 0, 0});
  CHECK(chown(folder.c_str(), 12, 34) == 0);
  // The leading 2 is the set-group-ID bit. With it a new file gets the folder's group, 34, while
  // its owner is still the one who makes it, 0.
  CHECK(chmod(folder.c_str(), 02775) == 0);
  close(open(inner.c_str(), O_CREAT | O_WRONLY, 0666));
  CHECK(see(inner) == std::vector<unsigned>{0640, 0, 34});  // the folder passes its group on
  umask(mask);

  CHECK(chown(file, 5, 6) == 0);
  CHECK(chmod(file, 0400) == 0);
  CHECK(see(file) == std::vector<unsigned>{0400, 5, 6});
  const int open_file = open(file, O_RDWR);  // the superuser may
  CHECK(open_file >= 0);
  close(open_file);
  // Replaces a file that had 0640, 0 and 34, so the check after it tells whether the moved file
  // brought its own values or took over those of the name.
  std::filesystem::rename(file, inner);
  CHECK(see(inner) == std::vector<unsigned>{0400, 5, 6});
}

TEST_CASE("a mounted file that is open counts the names that it still has") {
  KernelVolume volume;
  if (!volume.Mount()) return;
  const std::string other = volume.folder.Host("at/other");
  const int file = open(volume.file.c_str(), O_RDWR);
  CHECK(link(volume.file.c_str(), other.c_str()) == 0);
  // A second handle, opened by the other name, so that the file is open through both when they are
  // deleted.
  const int same = open(other.c_str(), O_RDWR);
  struct stat status = {};
  // Each round compares with the count just before it, 2 to 1 and then 1 to 0, and asks through
  // the handle, as the names go.
  for (const std::string& name : {volume.file, other}) {
    CHECK(fstat(file, &status) == 0);
    const nlink_t names = status.st_nlink;
    CHECK(unlink(name.c_str()) == 0);
    CHECK(fstat(file, &status) == 0);
    CHECK(status.st_nlink == names - 1);
  }
  CHECK(status.st_nlink == 0);
  close(same);
  // No name leads to the file any more, so this has to work through the one handle that is left.
  CHECK(fchmod(file, 0640) == 0);
  close(file);
}

TEST_CASE("only one program is the first to make an attribute, also in two folders") {
  KernelVolume volume;
  if (!volume.Mount()) return;
  const std::string other = volume.folder.Host("other");
  std::filesystem::create_directory(other);
  int64_t session = 0;
  REQUIRE(volume.volume.Call(TARN_Method_AddMountingPoint, {Address(other.c_str()), 0, Address(&session)}) ==
          0);
  // Replaces the handler that Mount has set but passes everything on to Answer. The pause lies
  // between asking whether the attribute exists and making it, and is long enough for both
  // programs to find none if nothing keeps them apart.
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_QueryEa) usleep(100'000);  // the other one looks, too, if he may
    return volume.Answer(event_id, event);
  };
  auto make = [](const std::string& file) {
    return setxattr(file.c_str(), "user.first", "x", 1, XATTR_CREATE) == 0;
  };
  std::future<bool> here = std::async(std::launch::async, make, volume.file),
                    there = std::async(std::launch::async, make, other + "/file");
  // Unequal means exactly one success. Both failing would be as wrong as both succeeding.
  CHECK(here.get() != there.get());
}

TEST_CASE("a deleted file that is open can be looked at while its folder goes") {
  // The two sides wait for each other: moved says that the folder's move has been carried out,
  // missed that a look at the file has since found nothing.
  std::promise<void> moved, missed;
  std::atomic<bool> is_moved{false};
  KernelVolume volume;  // goes first: events may still come
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MetadataCacheEnabled, 0, 0, 0);
  if (!volume.Mount()) return;
  const std::string folder = volume.folder.Host("at/folder"), name = folder + "/file";
  CHECK(mkdir(folder.c_str(), 0700) == 0);
  const int file = open(name.c_str(), O_CREAT | O_RDWR, 0600);
  CHECK(unlink(name.c_str()) == 0);
  // Lets the sample files do the work first and then returns true, so that it can pause between
  // the move itself and the moment when the driver hears of it. That gap is what the test is
  // about.
  volume.on_event = [&](int32_t id, Event& event) {
    const bool is_moving = id == TARN_Event_RenameOrMoveFile;
    if (!is_moving && id != TARN_Event_GetFileInfo) return false;
    volume.files.Handle(id, event);
    if (is_moving) {
      // Set before the promise, so that the look which the main thread starts on it finds the flag
      // up. The wait has a limit, so a look that never comes fails the check and doesn't hang the
      // test.
      is_moved = true;
      moved.set_value();
      CHECK(missed.get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready);
    } else if (event.Int(TARN_GetFileInfo_FileExists) == 0 && is_moved.exchange(false)) {
      // A promise can be kept once only. The exchange lowers the flag, so further looks that find
      // nothing don't get here.
      missed.set_value();
    }
    return true;
  };
  // On its own thread, since rmdir doesn't return while the handler waits for the fstat that this
  // thread has yet to make.
  std::thread remover([&] { CHECK(rmdir(folder.c_str()) == 0); });
  moved.get_future().wait();
  struct stat status = {};
  CHECK(fstat(file, &status) == 0);
  remover.join();
  close(file);
}

TEST_CASE("a mounted file has the nearest time that can be kept") {
  KernelVolume volume;
  if (!volume.Mount()) return;
  constexpr time_t kFirst = -11'644'473'600, kLast = 910'692'730'084;  // 1601 and 30828
  // One second before 1970 and 1970 itself are ordinary times, and 1 << 33 no longer fits 32 bits.
  // The last two lie far outside the range and are moved to its nearer end.
  const struct {
    time_t asked, kept;
  } cases[] = {{-1, -1}, {0, 0}, {1LL << 33, 1LL << 33}, {1LL << 60, kLast}, {-(1LL << 60), kFirst}};
  for (const auto& c : cases) {
    CAPTURE(c.asked);
    const timespec times[] = {{c.asked, 0}, {c.asked, 0}};
    CHECK(utimensat(AT_FDCWD, volume.file.c_str(), times, 0) == 0);
    struct stat status = {};
    CHECK(stat(volume.file.c_str(), &status) == 0);
    CHECK(status.st_mtim.tv_sec == c.kept);
  }
  // Different values for access and change, which would show if they were swapped or one were used
  // for both.
  const timespec apart[] = {{1000, 0}, {2000, 0}};
  struct stat both = {};
  CHECK(utimensat(AT_FDCWD, volume.file.c_str(), apart, 0) == 0);
  CHECK(stat(volume.file.c_str(), &both) == 0);
  CHECK(both.st_atim.tv_sec == 1000);
  CHECK(both.st_mtim.tv_sec == 2000);
  std::string text;
  // The access time, 1000, is older than the change, 2000, which is when Linux renews it on
  // reading even if it otherwise saves itself the trouble.
  std::ifstream(volume.file) >> text;
  struct stat status = {};
  CHECK(stat(volume.file.c_str(), &status) == 0);
  CHECK(status.st_atim.tv_sec > status.st_mtim.tv_sec);  // it was read since it was changed
}

TEST_CASE("pipes, sockets and devices can be made, and stay what they are") {
  KernelVolume volume;
  if (geteuid() != 0 || !volume.Mount()) return;
  // With no bits masked, the mode that is asked for can be compared as a whole, type included.
  const mode_t mask = umask(0);
  // The last minor number, 70000, doesn't fit 16 bits, so it comes back right only if more of it
  // is kept.
  const struct {
    mode_t mode;
    dev_t device;
  } cases[] = {{S_IFIFO | 0640, 0},
               {S_IFSOCK | 0700, 0},
               {S_IFCHR | 0666, makedev(1, 3)},
               {S_IFBLK | 0600, makedev(259, 70000)}};
  const std::string made = volume.folder.Host("at/made"), moved = volume.folder.Host("at/moved");
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    CHECK(mknod(made.c_str(), c.mode, c.device) == 0);
    // Each rename replaces what the case before has left, so one object remains in the end: the
    // block device.
    CHECK(rename(made.c_str(), moved.c_str()) == 0);
    struct stat status = {};
    CHECK(lstat(moved.c_str(), &status) == 0);
    CHECK(status.st_mode == c.mode);
    CHECK(status.st_rdev == c.device);
  }
  umask(mask);
  const std::string pipe = volume.folder.Host("at/pipe");
  struct stat status = {};
  CHECK(mkfifo(pipe.c_str(), 0600) == 0);
  // Open for both directions, as Linux would otherwise hold the call up until somebody opened the
  // other end.
  const int end = open(pipe.c_str(), O_RDWR);
  CHECK(unlink(pipe.c_str()) == 0);
  CHECK(fstat(end, &status) == 0);  // many programs do so first
  CHECK(S_ISFIFO(status.st_mode));
  close(end);
  // The listing has to give the type as well. Only the moved name, left by the last case, may be a
  // block device, and the plain text file may not.
  for (const auto& entry : std::filesystem::directory_iterator(volume.at))
    CHECK(entry.is_block_file() == (entry.path() == moved));
}

TEST_CASE("the library's own paths find a volume under its drive's letter") {
  std::string path;
  {
    Mounted mounted;
    mounted.Mount();  // at Q:
    // Without this device there is no mount to look for, and the test ends quietly.
    if (access("/dev/fuse", R_OK | W_OK) != 0) return;
    REQUIRE(platform::HostPath(u"Q:\\new", &path) == 0);
    std::ofstream(path) << "text";
    CHECK(std::filesystem::file_size(path) == 4);
    // Neither the letter nor the name is written as before, and both must still be found.
    CHECK(platform::HostPath(u"q:\\NEW", &path) == 0);
  }
  // The volume went with the block above, and its letter must have gone with it, just as the
  // folder in which it was mounted.
  CHECK(platform::HostPath(u"Q:\\new", &path) == platform::SystemError::kInvalidDrive);
  CHECK_FALSE(std::filesystem::exists(std::filesystem::path(path).parent_path()));
}

TEST_CASE("a program hears why its file wasn't deleted") {
  constexpr int kDiskFull = 112;
  KernelVolume volume;
  if (!volume.Mount()) return;
  const std::string file = volume.folder.Host("at/new");
  CHECK(mknod(file.c_str(), S_IFREG | 0600, 0) == 0);  // one that was written may still be closing
  // Refuses deletions with the application's own error and leaves other events alone.
  volume.on_event = [](int32_t id, Event& event) {
    if (id == TARN_Event_DeleteFile) event.Answer(kDiskFull);
    return id == TARN_Event_DeleteFile;
  };
  CHECK(unlink(file.c_str()) == -1);
  CHECK(errno == ENOSPC);
  // The refusal must have left the file and its name as they were, or this second attempt would
  // find nothing.
  volume.on_event = nullptr;
  CHECK(unlink(file.c_str()) == 0);
}

TEST_CASE("programs see a volume's own limits") {
  KernelVolume volume;
  const char* const clusters = "ClusterSize=4096";
  REQUIRE(volume.volume.Call(TARN_Method_Config, {Address(clusters)}) == 0);
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MaxFileNameLength, 0, 10, 0);
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MaxFilePathLength, 0, 15, 0);
  if (!volume.Mount()) return;
  struct statvfs status = {};
  CHECK(statvfs(volume.at.c_str(), &status) == 0);
  CHECK(status.f_bsize == 4096);
  CHECK(status.f_namemax == 10);
  // Exactly the 10 characters that a name may have. With "/123" the path in the volume has 1 + 10
  // + 1 + 3 = 15, which is just allowed. Below, "/1234" makes it 16, and the added "a" makes a
  // name of 11.
  const std::string folder = volume.at + "/0123456789";
  CHECK(mkdir(folder.c_str(), 0700) == 0);
  CHECK(mkdir((folder + "/123").c_str(), 0700) == 0);
  for (const std::string& path : {folder + "/1234", volume.at + "/0123456789a"}) {
    CHECK(mkdir(path.c_str(), 0700) == -1);
    CHECK(errno == ENAMETOOLONG);
  }
}
