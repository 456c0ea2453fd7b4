// A mounted volume whose application serves a folder of the machine: the whole road, in both directions.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/fsuid.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "folder_drive/served_folder.h"
#include "netlib/base/function_ref.h"
#include "platform/driver/bus/volume_client.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;
namespace fs = std::filesystem;

namespace {

// A served folder, mounted as "Q:" with a client connected to it. The volume is created with the
// address of this object and comes after the members that OnEvent uses, so these exist before an
// event can arrive. The destructor destroys the volume first, while they are still there.
struct Mounted {
  static constexpr const char* kProduct = "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E053}";

  TempFolder folder;
  // The value isn't needed: the member is here to make the folder before ServedFolder is given its
  // path.
  const bool is_made = fs::create_directory(folder.Host("served"));
  ServedFolder served{folder.Host("served")};
  std::atomic<bool> is_read_only{false};
  using Others = std::function<void(int32_t event_id, ::Event& event)>;
  // Lets events pass without taking the mutex while no callback is set. It is only a hint: OnEvent
  // looks at `others` again under the lock, since it may have been cleared in between.
  std::atomic<bool> has_others{false};
  std::mutex others_mutex;  // guards the next one
  Others others;
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(this), nullptr, 0);
  VolumeClient client;

  Mounted() {
    served.SetVolume(volume);
    served.ExpectRenames();
    REQUIRE(Call(FUSE_Method_Initialize, kProduct) == 0);
    // Settings come before mounting, as a mounted volume refuses several of them.
    for (const char* setting : ServedFolder::kSettings) REQUIRE(Call(FUSE_Method_Config, setting) == 0);
    REQUIRE_MESSAGE(Call(FUSE_Method_Mount, "Q:") == 0, std::string(TarnConnect_FUSE_GetLastError(volume)));
    REQUIRE(client.Connect(u"Q:") == 0);
  }
  ~Mounted() { TarnConnect_FUSE_Destroy(volume); }

  // What they do just before an event is served, until the next call.
  void SetOthers(Others now) {
    // OnEvent holds this mutex while it runs the callback. So once SetOthers(nullptr) returns no
    // callback is running, and what it had captured by reference may go. A callback that called
    // SetOthers would wait for itself.
    std::lock_guard lock(others_mutex);
    others = std::move(now);
    has_others = others != nullptr;
  }

  int Call(int32_t method, const char* text = nullptr) {
    int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
    int32_t lengths[2] = {};
    return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* mounted = reinterpret_cast<Mounted*>(static_cast<intptr_t>(user_data));
    ::Event event(count, values, lengths);
    // Only an open that asks to write counts, so reading goes on while is_read_only is set.
    const bool writes = event_id == FUSE_Event_Open && (event.Int(FUSE_Open_Flags) & O_ACCMODE) != O_RDONLY;
    if (mounted->has_others) {
      // Held for the callback only and released before the event is served: callbacks run one at a
      // time, but events can be served side by side.
      std::lock_guard lock(mounted->others_mutex);
      if (mounted->others != nullptr) mounted->others(event_id, event);
    }
    if (writes && mounted->is_read_only)
      event.Answer(-EACCES);
    else
      mounted->served.Handle(event_id, event);
    return 0;
  }

  int Open(const std::string& path, uint16_t disposition, VolumeFile* file, uint32_t options = 0,
           uint32_t access = Access::kReadWrite | Access::kDelete) {
    OpenParameters parameters;
    // Paths on the volume start with a backslash, so an empty one becomes the root. The text is
    // read as UTF-8 and turned into UTF-16.
    parameters.path = fs::path("\\" + path).u16string();
    parameters.access = access;
    parameters.disposition = disposition;
    parameters.options = options;
    return client.Open(std::move(parameters), file);
  }
};

// Maps each path below the root to its file's text. Folders get a fixed text, so that an empty
// folder and an empty file don't compare equal.
std::map<std::string, std::string> Contents(const fs::path& root) {
  std::map<std::string, std::string> contents;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root)) {
    std::string& text = contents[fs::relative(entry.path(), root).string()];
    if (entry.is_directory()) {
      text = "(folder)";
      continue;
    }
    std::ifstream file(entry.path());
    text.assign(std::istreambuf_iterator<char>(file), {});
  }
  return contents;
}

// The same change on the volume and, where it succeeded there, on an ordinary folder.
class Twins {
 public:
  // The seed decides the whole sequence of changes, so the number in a failed check is enough to
  // repeat it.
  explicit Twins(unsigned seed) : random_(seed) { fs::create_directory(other_); }

  void Step() {
    const std::string name = Name();
    // The kind is kept in a member because Agree notes it as done only if the change succeeded.
    switch (kind_ = Below(kKinds)) {
      case 0:
        return Agree(mounted_.Open(name, CreateDisposition::kCreate, &file_, CreateOption::kDirectory),
                     [&] { return fs::create_directory(other_ / name); });
      case 1:
        return Write(name);
      case 2:
        return Resize(name);
      case 3:
        return Rename(name, Name());
      default:
        return Delete(name);
    }
  }

  // Whether every kind of change came about.
  bool HasDoneAll() const { return done_.size() == kKinds; }

  void Compare() { CHECK(Contents(mounted_.folder.Host("served")) == Contents(other_)); }

 private:
  static constexpr int kKinds = 5;

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  // Five names only, "a" to "e", so that changes keep meeting files and folders left by earlier
  // ones.
  std::string Name() { return std::string(1, static_cast<char>('a' + Below(5))); }

  // The file is closed before the folder is changed and compared, so that whatever waits for its
  // close has happened. A change that the volume refused isn't repeated on the other side; if it
  // had an effect all the same, Compare finds it.
  void Agree(int error, tarn::FunctionRef<bool()> change) {
    file_.Close();
    if (error != 0) return;
    CHECK(change());
    done_.insert(kind_);
  }

  void Write(const std::string& name) {
    const bool empties = Below(2);
    if (mounted_.Open(name, empties ? CreateDisposition::kOverwriteIf : CreateDisposition::kOpenIf, &file_,
                      CreateOption::kNotDirectory) != 0)
      return;
    // Between 1 and 5000 bytes at a position up to 5999. Where that lies past the end, both sides
    // must show the same gap of zeros.
    const std::string text(1 + Below(5000), static_cast<char>('0' + Below(10)));
    const int position = Below(6000);
    uint32_t count = 0;
    Agree(file_.Write(position, {reinterpret_cast<const uint8_t*>(text.data()), text.size()}, &count), [&] {
      // Makes the file if it is missing, which the stream below wouldn't do. Opening it to append
      // keeps what is in it, as kOpenIf does, while trunc matches kOverwriteIf.
      std::ofstream(other_ / name, empties ? std::ios::trunc : std::ios::app).close();
      std::fstream other(other_ / name, std::ios::in | std::ios::out);
      other.seekp(position).write(text.data(), static_cast<std::streamsize>(text.size()));
      return count == text.size() && other.good();
    });
  }

  void Resize(const std::string& name) {
    if (mounted_.Open(name, CreateDisposition::kOpen, &file_, CreateOption::kNotDirectory) != 0) return;
    const int size = Below(8000);
    // fs::resize_file returns nothing and throws if it fails, so the comma supplies the answer.
    Agree(file_.SetSize(size), [&] { return fs::resize_file(other_ / name, size), true; });
  }

  void Rename(const std::string& from, const std::string& to) {
    if (from == to || mounted_.Open(from, CreateDisposition::kOpen, &file_) != 0) return;
    const bool replace = Below(2);
    // One time in three the target lies inside the folder `to`, under the old name: "a" goes to
    // "b\a". That fails if "b" is no folder.
    const std::string target = Below(3) ? to : to + "\\" + from;
    std::string host_target = target;
    std::replace(host_target.begin(), host_target.end(), '\\', '/');
    Agree(file_.Rename(fs::path("\\" + target).u16string(), replace), [&] {
      // A rename on the host can't put a file in a folder's place or the other way round, so what
      // the volume has replaced is removed here first.
      fs::remove(other_ / host_target);  // of the other kind, too
      return fs::rename(other_ / from, other_ / host_target), true;
    });
  }

  void Delete(const std::string& name) {
    if (mounted_.Open(name, CreateDisposition::kOpen, &file_) != 0) return;
    Agree(file_.Delete(), [&] { return fs::remove(other_ / name); });
  }

  Mounted mounted_;
  // Lies next to the served folder and not in it, or it would show up in the volume's own
  // contents.
  const fs::path other_ = mounted_.folder.Host("other");
  VolumeFile file_;
  std::mt19937 random_;
  int kind_ = 0;
  std::set<int> done_;
};

}  // namespace

TEST_CASE("who may write by now does so, though others have the file open for reading") {
  Mounted mounted;
  std::ofstream(mounted.folder.Host("served/file")) << "old";
  // Refuses the first writer while the reader is let in. Later the file is still open for reading,
  // yet the application must be asked again for the right to write, and neither the old refusal
  // nor the reader's handle may stand in for it.
  mounted.is_read_only = true;
  VolumeFile reader, writer;
  REQUIRE(mounted.Open("file", CreateDisposition::kOpen, &reader, 0, Access::kRead) == 0);
  CHECK(mounted.Open("file", CreateDisposition::kOpen, &writer) == SystemError::kAccessDenied);
  mounted.is_read_only = false;
  REQUIRE(mounted.Open("file", CreateDisposition::kOpen, &writer) == 0);
  uint8_t text[] = {'n', 'e', 'w'};
  uint32_t count = 0;
  CHECK(writer.Write(0, text, &count) == 0);
  // Clears the byte, so that the 'n' checked below must have come from the reader.
  text[0] = 0;
  CHECK(reader.Read(0, text, &count) == 0);
  CHECK(text[0] == 'n');
}

TEST_CASE("no link leads out of a served folder") {
  Mounted mounted;
  fs::create_directory(mounted.folder.Host("other"));
  std::ofstream(mounted.folder.Host("other/file")) << "text";
  // The link leads to a folder beside the served one. Neither a look at a file behind it nor the
  // making of one may succeed, and the last check makes sure that the refused creation left
  // nothing there.
  fs::create_symlink(mounted.folder.Host("other"), mounted.folder.Host("served/link"));
  NamedInformation found;
  CHECK(mounted.client.GetInformation(u"\\link\\file", &found) != 0);
  VolumeFile file;
  CHECK(mounted.Open("link\\new", CreateDisposition::kCreate, &file) != 0);
  CHECK_FALSE(fs::exists(mounted.folder.Host("other/new")));
}

TEST_CASE("what happens on the volume happens in the folder") {
  for (unsigned seed : {1u, 2u, 3u}) {
    CAPTURE(seed);
    Twins twins(seed);
    for (int i = 0; i < 400; ++i) {
      CAPTURE(i);
      twins.Step();
      // Comparing reads both trees whole, so it is done every 20 steps; a difference then comes
      // from one of the steps since the last comparison.
      if (i % 20 == 0) twins.Compare();
    }
    twins.Compare();
    // Without this the test would also pass if the volume refused every change of some kind.
    CHECK(twins.HasDoneAll());
  }
}

TEST_CASE("a folder that changes beside the volume") {
  Mounted mounted;
  const fs::path served = mounted.folder.Host("served");
  VolumeFile file, root;
  std::ofstream(served / "log") << "one";
  REQUIRE(mounted.Open("log", CreateDisposition::kOpen, &file) == 0);
  // The file is open on the volume since it had 3 bytes. The read must return all 7, so the length
  // from the open may not limit it.
  std::ofstream(served / "log", std::ios::app) << " two";
  std::vector<uint8_t> read(20);
  uint32_t count = 0;
  CHECK(file.Read(0, read, &count) == 0);
  CHECK(std::string(read.begin(), read.begin() + count) == "one two");

  // What the volume doesn't show can't be replaced through it.
  fs::create_symlink("elsewhere", served / "link");
  // The link leads nowhere, so a look through it finds no file. Yet its name is taken, and even a
  // rename that may replace has to fail and leave it there.
  CHECK(file.Rename(u"\\link", true) == SystemError::kAlreadyExists);
  CHECK(fs::is_symlink(served / "link"));

  std::ofstream(served / "not UTF-8 \xE9").close();
  DirectoryEntries entries;
  REQUIRE(mounted.Open("", CreateDisposition::kOpen, &root, CreateOption::kDirectory) == 0);
  CHECK(root.List(u"*", &entries) == 0);
  // Three names are in the folder: the log, the link and the one that isn't UTF-8. The link is the
  // one that isn't shown.
  CHECK(entries.size() == 2);
}

TEST_CASE("what can't be looked at is listed: a backup would delete its copy") {
  Mounted mounted;
  const std::string share = mounted.folder.Host("served/share");
  fs::create_directory(share);
  // A FUSE mount needs a program at the other end of this descriptor. With the descriptor closed,
  // nobody answers for the share, and asking for its attributes fails. Where mounting isn't
  // allowed, it stays a plain folder and the listing is checked with that.
  const int device = open("/dev/fuse", O_RDWR | O_CLOEXEC);
  const std::string options = "rootmode=40000,user_id=0,group_id=0,fd=" + std::to_string(device);
  const bool is_mounted = mount("share", share.c_str(), "fuse", 0, options.c_str()) == 0;
  close(device);  // whose program has died
  VolumeFile root;
  DirectoryEntries entries;
  REQUIRE(mounted.Open("", CreateDisposition::kOpen, &root, CreateOption::kDirectory) == 0);
  CHECK(root.List(u"*", &entries) == 0);
  CHECK(entries.size() == 1);
  // Detached so that the temporary folder can be removed afterwards.
  if (is_mounted) CHECK(umount2(share.c_str(), MNT_DETACH) == 0);
}

TEST_CASE("a mounted volume keeps its settings, and goes with files still open") {
  Mounted mounted;
  // One volume is mounted in one place at a time. After Unmount the same object can be mounted
  // again, under another letter, as the end of this test does.
  CHECK(mounted.Call(FUSE_Method_Mount, "R:") != 0);
  for (const char* setting : {"Timeout=5", "MetadataCacheEnabled=False", "StorageType=1"}) {
    CAPTURE(setting);
    CHECK(mounted.Call(FUSE_Method_Config, setting) == SystemError::kActiveConnections);
    CHECK(std::string(TarnConnect_FUSE_GetLastError(mounted.volume)) == "Storage is Active");
  }
  // Both stay open across the unmounting, which must succeed all the same. They are declared after
  // the volume and so are closed before it is destroyed.
  VolumeFile file, directory;
  REQUIRE(mounted.Open("a", CreateDisposition::kCreate, &file) == 0);
  REQUIRE(mounted.Open("", CreateDisposition::kOpen, &directory, CreateOption::kDirectory) == 0);
  CHECK(mounted.Call(FUSE_Method_Unmount) == 0);
  CHECK(mounted.client.Connect(u"Q:") != 0);
  CHECK(mounted.Call(FUSE_Method_Unmount) != 0);
  CHECK(mounted.Call(FUSE_Method_Mount, "R:") == 0);
  CHECK(mounted.client.Connect(u"R:") == 0);
}

TEST_CASE("a folder of the machine shows the volume") {
  // Without the device there is nothing to test, and the test passes.
  if (access("/dev/fuse", R_OK | W_OK) != 0) return;
  Mounted mounted;
  // The constructor has mounted the volume as "Q:", which has to end before it can go to a folder.
  REQUIRE(mounted.Call(FUSE_Method_Unmount) == 0);
  const fs::path at = mounted.folder.Host("at");
  fs::create_directory(at);
  if (int error = mounted.Call(FUSE_Method_Mount, at.c_str())) {
    MESSAGE("no mount here: " << error);
    return;
  }
  std::ofstream(at / "a") << "text";
  // A colon and a backslash are ordinary letters in a name on this side, though in the volume's
  // paths one marks a stream and the other parts folders. The name must reach the served folder
  // unchanged.
  std::ofstream(at / "b:\\c") << "more";
  CHECK(Contents(mounted.folder.Host("served")) == Contents(at));
  CHECK(fs::exists(mounted.folder.Host("served/b:\\c")));
  // Only root may give a file away. It comes before chmod because a change of owner can clear the
  // set-ID bits, and 02640 has one.
  if (geteuid() == 0) CHECK(chown((at / "a").c_str(), 12, 34) == 0);
  CHECK(chmod((at / "a").c_str(), 02640) == 0);
  for (const fs::path& path : {at / "a", fs::path(mounted.folder.Host("served/a"))}) {
    struct stat owned = {};
    CHECK(stat(path.c_str(), &owned) == 0);
    CHECK((owned.st_mode & 07777) == 02640);
    if (geteuid() == 0) CHECK(owned.st_gid == 34);
  }
  CHECK(fs::file_size(at / "a") == 4);
  const int open_file = open((at / "a").c_str(), O_RDWR);
  std::ofstream(mounted.folder.Host("served/a"), std::ios::app) << " and more";
  // The file has grown from 4 to 13 bytes beside the volume. Reserving its first 6 must not set
  // the length to 6, which could happen if the volume went by the 4 it knew.
  CHECK(posix_fallocate(open_file, 0, 6) == 0);
  CHECK(fs::file_size(mounted.folder.Host("served/a")) == 13);
  constexpr off_t kRoom = 1 << 20;
  struct stat status = {};
  CHECK(posix_fallocate(open_file, 0, kRoom) == 0);
  CHECK(stat(mounted.folder.Host("served/a").c_str(), &status) == 0);
  CHECK(status.st_size == kRoom);
  // st_blocks counts units of 512 bytes, so 1 MiB needs at least 2048 of them. A file that was
  // only made longer would have fewer.
  CHECK(status.st_blocks * 512 >= kRoom);  // there, not a hole
  close(open_file);
  CHECK(mounted.Call(FUSE_Method_Unmount) == 0);
  // With the mount gone the folder itself is seen again: nothing was written into it instead of
  // into the volume.
  CHECK(fs::is_empty(at));
}

namespace {

// The volume in a folder of the machine, whose files are also changed where they are served from.
struct BesideFolder : Mounted {
  // The same files by two ways: `at` goes through the volume, while `beside` changes them without
  // its knowledge.
  const fs::path at = folder.Host("at"), beside = folder.Host("served");

  bool IsMounted() {  // false where the machine lets nobody mount
    // Ends the mount as "Q:" that the base class made. Tests call this first and give up if it
    // returns false.
    REQUIRE(Call(FUSE_Method_Unmount) == 0);
    fs::create_directory(at);
    fs::permissions(folder.Host(""), fs::perms::all);  // others look in, too
    return access("/dev/fuse", R_OK | W_OK) == 0 && Call(FUSE_Method_Mount, at.c_str()) == 0;
  }
  // Mounts again with the setting changed, since a mounted volume refuses it. From then on the
  // system may use names and attributes that it has heard without asking again.
  void MountKeepingNames() {
    REQUIRE(Call(FUSE_Method_Unmount) == 0);
    REQUIRE(Call(FUSE_Method_Config, "MetadataCacheEnabled=True") == 0);
    REQUIRE(Call(FUSE_Method_Mount, at.c_str()) == 0);
  }
  void Put(const char* name, const std::string& text, mode_t mode) {
    // Written under another name and then renamed, so that an existing file is replaced by a
    // different one and not overwritten. The mode is set before the file gets its name, whatever
    // the umask was. No test may keep a file called "new" here.
    std::ofstream(beside / "new") << text;
    chmod((beside / "new").c_str(), mode);
    fs::rename(beside / "new", beside / name);
  }
  // Hides the base class's Open: this one takes the system's flags and goes through the mounted
  // folder.
  int Open(const char* name, int flags) { return open((at / name).c_str(), flags | O_CLOEXEC); }
};

std::string ReadOpen(int file) {
  // Reads at most 100 bytes from the start and leaves the file's position alone. An error gives an
  // empty text, just as an empty file does.
  std::string text(100, 0);
  text.resize(static_cast<size_t>(std::max<ssize_t>(pread(file, text.data(), text.size(), 0), 0)));
  return text;
}

}  // namespace

TEST_CASE("another file under an open one's name is another file, also when the volume had no part in that") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  const fs::path file = volume.beside / "file", other = volume.beside / "other";
  struct {
    const char* what;
    std::function<void()> change;
  } cases[] = {
      {"replaced", [&] { volume.Put("file", "the new one", 0666); }},
      {"moved away", [&] { fs::rename(file, other), volume.Put("file", "the new one", 0666); }},
      {"deleted", [&] { fs::remove(file); }},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    // Only the owner may open the old file, while the new one is open to all. If the volume took
    // one for the other, the second open would fail or show the wrong text.
    volume.Put("file", "root's own", 0600);
    const int old = volume.Open("file", O_RDWR);
    c.change();
    // Changes the user for file access in this thread only, and only if the test runs as root. It
    // is set back before the checks on the old file.
    setfsuid(geteuid() == 0 ? 4321 : geteuid());  // the old one is none of his business
    const int next = volume.Open("file", O_RDWR);
    // Where the file was only deleted, the open must fail; a new one is then made under the name
    // further down.
    CHECK((next >= 0) == fs::exists(file));
    if (next >= 0) CHECK(ReadOpen(next) == "the new one");
    if (next >= 0) CHECK(pwrite(next, "his", 3, 0) == 3);
    setfsuid(geteuid());
    if (next < 0) std::ofstream(volume.at / "file") << "his new one";
    CHECK(ReadOpen(old) == "root's own");
    CHECK(pwrite(old, "ROOT", 4, 0) == 4);
    // "root's own" has 10 bytes and "the new one" 11, so the length tells which file the old
    // handle still means.
    CHECK(lseek(old, 0, SEEK_END) == 10);
    close(next);
    close(old);
    CHECK(Contents(volume.beside)["file"].starts_with("his"));
    // Only one of the changes leaves a second file, and it is removed before the next round.
    if (fs::remove(other)) CHECK(std::string(c.what) == "moved away");
  }
  CHECK(Contents(volume.beside).size() == 1);
}

TEST_CASE("a folder that others rename just before it is listed doesn't pass for an empty one") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  fs::create_directory(volume.beside / "old");
  std::ofstream(volume.beside / "old/file") << "text";
  volume.SetOthers([&](int32_t id, ::Event&) {
    std::error_code ignored;  // it is asked more than once
    // Runs when the request has arrived but isn't served yet. After the first time there is no
    // "old" to rename, hence the ignored error.
    if (id == FUSE_Event_ReadDir) fs::rename(volume.beside / "old", volume.beside / "new", ignored);
  });
  std::error_code error;
  fs::directory_iterator list(volume.at / "old", error);
  // An empty listing without an error would look like an empty folder, which a program might then
  // delete.
  CHECK(error.value() == ESTALE);
  volume.SetOthers(nullptr);
}

TEST_CASE("an append goes to the end that a file has when others make it longer beside the volume") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  volume.Put("log", "", 0600);
  int log = volume.Open("log", O_RDWR | O_APPEND);
  std::string all, name = "log";
  // The first round renames the file to its own name, which changes nothing; the next two move it
  // while it stays open.
  for (const char* next : {"log", "log.1", "log.2"}) {  // where nobody has looked for it
    fs::rename(volume.beside / name, volume.beside / next);
    name = next;
    std::ofstream(volume.beside / name, std::ios::app) << "beside ";
    // The text appended beside the volume has made the file longer than the system knows. A write
    // at the known end would land on "beside ".
    CHECK(write(log, "here ", 5) == 5);
    CHECK(ReadOpen(log) == (all += "beside here "));
  }
  // Now the file is shorter than known: 6 bytes are left of it, "beside". An append at the old end
  // would leave a gap of zeros before " here".
  fs::resize_file(volume.beside / name, 6);
  CHECK(write(log, " here", 5) == 5);
  close(log);
  CHECK(Contents(volume.beside)[name] == "beside here");

  // Where the system may keep what it hears, the application has it forget that.
  volume.MountKeepingNames();
  volume.Put("log", "", 0600);
  log = volume.Open("log", O_WRONLY | O_APPEND);
  // Each round sets a shorter lifetime than the one before, after the file has grown. Without that
  // call the system could still hold the old length and write over "told ".
  for (const char* shorter : {"UnusedMetadataLifetime=9999", "UnusedMetadataLifetime=9998"}) {
    std::ofstream(volume.beside / "log", std::ios::app) << "told ";
    CHECK(volume.Call(FUSE_Method_Config, shorter) == 0);
    CHECK(write(log, "here ", 5) == 5);
  }
  close(log);
  CHECK(Contents(volume.beside)["log"] == "told here told here ");
}

TEST_CASE(
    "what is saved by a name that others have freed beside the volume doesn't go with the file that had it") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  volume.MountKeepingNames();
  volume.Put("letter", "old", 0600);
  const int old = volume.Open("letter", O_RDONLY);
  // The system may still know this name as the old file. The setting makes it forget; otherwise
  // the save below could empty and fill the deleted file, and the new text would be lost with it.
  fs::remove(volume.beside / "letter");
  CHECK(volume.Call(FUSE_Method_Config, "UnusedMetadataLifetime=9999") == 0);
  std::ofstream(volume.at / "letter") << "new";
  CHECK(ReadOpen(old) == "old");
  close(old);
  CHECK(Contents(volume.beside)["letter"] == "new");
}

TEST_CASE(
    "who has a deleted file open keeps it when its folder goes beside the volume, and so can a new one") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  fs::create_directory(volume.at / "folder");
  std::ofstream(volume.at / "folder/file") << "one";
  // A second name for the same file, which keeps its data within reach after the folder has gone,
  // so that the end of the test can look at it.
  fs::create_hard_link(volume.beside / "folder/file", volume.beside / "other");
  const int file = volume.Open("folder/file", O_RDWR);
  // Deleted through the volume while still open, so the volume has to go on serving it without a
  // name.
  fs::remove(volume.at / "folder/file");
  for (int i = 0; i < 2; ++i) {
    fs::remove_all(volume.beside / "folder");
    CHECK(ReadOpen(file) == "one");
    CHECK(ftruncate(file, 3) == 0);
    fs::create_directory(volume.beside / "folder");
    // The new folder has nothing in it. That the deleted file once lay in a folder of this name
    // may not make it seem full.
    CHECK(fs::remove(volume.at / "folder"));
    std::ifstream(volume.at / "other").get();
  }
  close(file);
  // What remains is the second name with its text, and nothing that the volume put aside for the
  // open file.
  CHECK(Contents(volume.beside) == std::map<std::string, std::string>{{"other", "one"}});
}

TEST_CASE(
    "an open file that was moved behind the volume stays one when another folder comes to its old place") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  for (const char* folder : {"old", "other"}) {
    fs::create_directory(volume.at / folder);
    std::ofstream(volume.at / folder / "file") << folder;
  }
  const int file = volume.Open("old/file", O_RDONLY), other = volume.Open("other/file", O_RDONLY);
  // The first rename happens beside the volume and the second through it. After both, the path
  // "old/file" that `file` was opened by belongs to the other file.
  fs::rename(volume.beside / "old", volume.beside / "new");
  fs::rename(volume.at / "other", volume.at / "old");
  const int again = volume.Open("new/file", O_RDONLY);
  struct stat status = {}, same = {};
  CHECK(fstat(file, &status) == 0);
  CHECK(fstat(again, &same) == 0);
  // Opened by its new path, the moved file must have the number that the old handle shows: it is
  // one file and not two.
  CHECK(status.st_ino == same.st_ino);
  CHECK(ReadOpen(file) == "old");
  CHECK(ReadOpen(other) == "other");
  for (int opened : {file, other, again}) close(opened);
}

TEST_CASE(
    "a document that somebody has open and another one saves is there, whatever happens beside the volume") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  const fs::path folder = volume.beside / "folder", moved = volume.beside / "moved";
  // `change` happens just before the save is carried out; `file` is then where the document must
  // be found, with `text` in it.
  const struct {
    const char* what;
    std::function<void()> change;
    fs::path file;
    const char* text;
  } cases[] = {
      {"its folder is moved", [&] { fs::rename(folder, moved); }, moved / "file", "old"},
      {"the new one is deleted", [&] { fs::remove(folder / "new"); }, folder / "file", "old"},
      {"and somebody else saves it",
       [&] { volume.Put("folder/file", "hers", 0600), fs::remove(folder / "new"); }, folder / "file", "hers"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    fs::create_directory(folder);
    for (const char* name : {"file", "new"}) std::ofstream(folder / name) << (*name == 'f' ? "old" : "new");
    const int viewer = volume.Open("folder/file", O_RDONLY);
    bool is_first = true;
    volume.SetOthers([&](int32_t event_id, ::Event& event) {
      // Waits for the rename onto the document. Other renames, such as one that puts the open file
      // aside, go by untouched.
      if (event_id != FUSE_Event_Rename || event.Text(FUSE_Rename_NewPath) != std::string("/folder/file"))
        return;
      // The change is made once, even if the rename is asked for again.
      if (std::exchange(is_first, false)) c.change();
    });
    // In each case the file to be saved has left its place by now, so the rename fails. By then
    // the old document must not have been given up: it is still there for its viewer and under its
    // name.
    CHECK(rename((volume.at / "folder/new").c_str(), (volume.at / "folder/file").c_str()) == -1);
    volume.SetOthers(nullptr);
    CHECK(ReadOpen(viewer) == "old");
    close(viewer);
    std::string saved;
    std::ifstream(c.file) >> saved;
    CHECK(saved == c.text);
  }

  // As a volume does that serves this one's files.
  std::ofstream(volume.at / "file") << "text";
  fs::rename(volume.at / "file", volume.at / ".tarn-replaced-0123456789abcdef");
  CHECK_FALSE(fs::exists(volume.beside / "file"));
}

namespace {

// As a container's own files are. False where the machine lets nobody mount.
bool MountOverlay(TempFolder& folder, const fs::path& at) {
  std::string options;
  // Gives "lowerdir=...,upperdir=...,workdir=...". Overlay wants the last two on one file system,
  // which they are as neighbours in the temporary folder.
  for (const char* layer : {"lowerdir", "upperdir", "workdir"}) {
    fs::create_directory(folder.Host(layer));
    options += (options.empty() ? "" : ",") + std::string(layer) + "=" + folder.Host(layer);
  }
  return mount("overlay", at.c_str(), "overlay", 0, options.c_str()) == 0;
}

}  // namespace

TEST_CASE("who works in a folder that is replaced beside the volume doesn't change the new one") {
  enum How { kRenamed, kMadeAnew, kMadeAnewOnOverlay };
  for (const How how : {kRenamed, kMadeAnew, kMadeAnewOnOverlay}) {
    CAPTURE(how);
    BesideFolder volume;
    if (!volume.IsMounted()) return;
    const fs::path disk = volume.beside / "disk";
    fs::create_directory(disk);
    // The overlay comes last in the loop, so where it can't be mounted the other two ways have
    // been tested already.
    if (how == kMadeAnewOnOverlay && !MountOverlay(volume.folder, disk)) return;
    for (const char* name : {"site", "next"}) {
      fs::create_directories(disk / name / "inside");
      for (const char* file : {"file", "inside/file"}) std::ofstream(disk / name / file) << name;
    }
    // Every change below goes through this handle and not through a path, so it is meant for the
    // folder that was there when it was opened.
    const int site = volume.Open("disk/site", O_RDONLY | O_DIRECTORY);
    const int file = openat(site, "file", O_RDONLY | O_CLOEXEC);
    if (how == kRenamed) {
      fs::rename(disk / "site", disk / "old");
      fs::rename(disk / "next", disk / "site");
    } else {  // most disks give it the old one's number
      fs::remove_all(disk / "site");
      fs::copy(disk / "next", disk / "site", fs::copy_options::recursive);
    }
    const auto before = Contents(volume.beside);
    // The new folder has the same names in it, so each of these could succeed if the volume went
    // by the path. The third would empty a file of the new folder.
    const std::function<int()> changes[] = {
        [&] { return unlinkat(site, "file", 0); },
        [&] { return unlinkat(site, "inside/file", 0); },
        [&] { return openat(site, "file", O_WRONLY | O_TRUNC | O_CLOEXEC); },
        [&] { return mkdirat(site, "new", 0700); },
    };
    usleep(10'000);  // the system asks for a folder once in each of its clock's steps
    for (const auto& change : changes) {
      errno = 0;
      CHECK(change() == -1);
      CHECK(errno == ESTALE);
    }
    CHECK(Contents(volume.beside) == before);
    CHECK(Contents(volume.at) == before);
    // The file that was opened before goes on showing its own text, even where it has been deleted
    // since.
    CHECK(ReadOpen(file) == "site");
    // Closed before the overlay under them is taken away.
    for (const int opened : {site, file}) close(opened);
    if (how == kMadeAnewOnOverlay) CHECK(umount2(disk.c_str(), MNT_DETACH) == 0);
  }
}

TEST_CASE(
    "a file that is deleted and made anew beside the volume is another one") {  // most disks give it the old one's number
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  ino_t last = 0;
  for (const char* text : {"old", "new"}) {
    fs::remove(volume.beside / "file");
    std::ofstream(volume.beside / "file") << text;
    usleep(10'000);
    struct stat status;
    REQUIRE(stat((volume.at / "file").c_str(), &status) == 0);
    // Keeps this round's number for the next one; the first is only compared with 0.
    CHECK(std::exchange(last, status.st_ino) != status.st_ino);
  }
}

TEST_CASE("who has a file open goes on with it when another file takes its folder's name beside the volume") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  fs::create_directory(volume.beside / "notes");
  std::ofstream(volume.beside / "notes" / "file") << "text";
  const int file = volume.Open("notes/file", O_RDONLY);
  fs::rename(volume.beside / "notes", volume.beside / "old");
  // The name of the folder is now a file's, so "notes/file" no longer leads anywhere. The read
  // can't depend on that path.
  std::ofstream(volume.beside / "notes") << "other";
  usleep(10'000);
  CHECK(ReadOpen(file) == "text");
  close(file);
}

TEST_CASE("who makes a file just when another one takes its name beside the volume is alone with his own") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  bool is_made = false;
  volume.SetOthers([&](int32_t event_id, ::Event&) {
    // Acts at the first GetAttr after a Create, when the new file exists and the volume asks for
    // its attributes. The other file has taken the name by then. Create is noted after this line,
    // so it can't set this off itself.
    if (event_id == FUSE_Event_GetAttr && std::exchange(is_made, false)) volume.Put("file", "theirs", 0666);
    is_made = is_made || event_id == FUSE_Event_Create;
  });
  const int own = volume.Open("file", O_RDWR | O_CREAT);
  volume.SetOthers(nullptr);
  usleep(10'000);
  const int other = volume.Open("file", O_RDWR);
  // Both handles were opened by the same name. What is written to the first must not reach the
  // file behind the second.
  CHECK(write(own, "mine", 4) == 4);
  CHECK(ReadOpen(other) == "theirs");
  for (const int opened : {own, other}) close(opened);
}

TEST_CASE("of two who delete a name, one on the volume and one beside it, one hears that he did") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  const fs::path file = volume.beside / "file", linked = volume.beside / "linked";
  // A file that is open is not unlinked at once but renamed first, so the second case acts on
  // Rename. In the third the deletion is carried out and the same file then comes back by its
  // other link; the program that deleted it must hear of success, though a look at the name finds
  // the same number.
  const struct {
    const char* what;
    int32_t event;
    std::function<void()> change;
    int error;
  } cases[] = {
      {"deleted", FUSE_Event_Unlink, [&] { fs::remove(file); }, ENOENT},
      {"moved while open", FUSE_Event_Rename, [&] { fs::rename(file, linked); }, ENOENT},
      // A disk gives a deleted file's number to the next one.
      {"made anew", FUSE_Event_Unlink, [&] { fs::create_hard_link(file, linked); }, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    std::ofstream(file).close();
    const int opened = c.event == FUSE_Event_Rename ? volume.Open("file", O_RDONLY) : -1;
    volume.SetOthers([&](int32_t event_id, ::Event&) {
      if (event_id == c.event) c.change();
      // Brings the file back under its name as soon as the volume looks, to tempt it into a wrong
      // answer.
      if (event_id == FUSE_Event_GetAttr && fs::exists(linked)) fs::rename(linked, file);
    });
    // errno is compared in place of the return value. A successful call needn't touch it, so it
    // has to be 0 beforehand.
    errno = 0;
    unlink((volume.at / "file").c_str());
    CHECK(errno == c.error);
    volume.SetOthers(nullptr);
    close(opened);
    fs::remove(file);
  }
}

TEST_CASE("a folder that takes an open file's name beside the volume doesn't go in place of that") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  const fs::path file = volume.beside / "file", folder = volume.beside / "folder";
  const struct {
    const char* what;
    std::function<int(const fs::path& at)> change;
  } cases[] = {
      {"deleted", [](const fs::path& at) { return unlink((at / "file").c_str()); }},
      {"replaced", [](const fs::path& at) { return rename((at / "new").c_str(), (at / "file").c_str()); }}};
  for (const auto& c : cases) {
    CAPTURE(c.what);
    fs::create_directory(folder);
    for (const fs::path& each : {file, volume.beside / "new", folder / "letter"})
      std::ofstream(each) << "text";
    // The file is kept open because only then do both changes begin with a rename that puts it
    // aside.
    const int opened = volume.Open("file", O_RDONLY);
    bool is_first = true;
    volume.SetOthers([&](int32_t event_id, ::Event&) {
      // The event is tested first, so that one of another kind doesn't use up the only turn.
      if (event_id != FUSE_Event_Rename || !std::exchange(is_first, false)) return;
      // Between the request and its service the file leaves and a folder with a letter in it takes
      // its name. A rename by path would now put that folder aside as if it were the file.
      fs::rename(file, volume.beside / "old");
      fs::rename(folder, file);
    });
    CHECK(c.change(volume.at) == -1);
    volume.SetOthers(nullptr);
    close(opened);
    // Had the folder been put aside for the file, the letter would have gone with it.
    CHECK(fs::exists(file / "letter"));
    fs::remove_all(file);
  }
}

TEST_CASE("no file has the number that another one had when the volume was mounted before") {
  BesideFolder volume;
  if (!volume.IsMounted()) return;
  struct stat first = {}, next = {};
  for (const char* name : {"first", "next"}) std::ofstream(volume.beside / name).close();
  // Only "first" is looked at in this mount and only "next" in the following one. If numbers were
  // given out from the same start each time, both would get the same.
  CHECK(stat((volume.at / "first").c_str(), &first) == 0);
  REQUIRE(volume.Call(FUSE_Method_Unmount) == 0);
  REQUIRE(volume.Call(FUSE_Method_Mount, volume.at.c_str()) == 0);
  CHECK(stat((volume.at / "next").c_str(), &next) == 0);
  CHECK(first.st_ino != next.st_ino);
  CHECK(next.st_ino < uint64_t{1} << 53);  // JavaScript takes greater ones for the same
}

TEST_CASE("a file that is replaced is always there, and leaves nothing behind") {
  if (access("/dev/fuse", R_OK | W_OK) != 0) return;
  Mounted mounted;
  REQUIRE(mounted.Call(FUSE_Method_Unmount) == 0);
  const fs::path at = mounted.folder.Host("at"), served = mounted.folder.Host("served");
  fs::create_directory(at);
  if (int error = mounted.Call(FUSE_Method_Mount, at.c_str())) {
    MESSAGE("no mount here: " << error);
    return;
  }
  auto write = [&](const char* name, int length) { std::ofstream(at / name) << std::string(length, 'x'); };
  write("b", 10);
  std::atomic<bool> is_over{false};
  // `missing` counts the times when the name led to no usable file, and `mixed` those when the
  // length and the bytes didn't belong to the same file.
  std::atomic<int> missing{0}, mixed{0};
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i)
    readers.emplace_back([&] {
      while (!is_over) {
        const int file = open((at / "b").c_str(), O_RDONLY);
        struct stat status;
        // More than the longest file of 59 bytes, so that one read returns a file whole.
        char bytes[100];
        if (file < 0 || fstat(file, &status) != 0)
          ++missing;
        else if (read(file, bytes, sizeof bytes) != status.st_size)
          ++mixed;
        close(file);
      }
    });
  for (int i = 0; i < 300; ++i) {
    // Each round has another length than the one before, or a mix of the old file and the new
    // couldn't be told.
    write("a", 10 + i % 50);
    fs::rename(at / "a", at / "b");
  }
  is_over = true;
  for (std::thread& reader : readers) reader.join();
  CHECK(missing == 0);
  CHECK(mixed == 0);

  // What a killed process left is not shown, and goes with its folder; a file of the user's is no such thing.
  fs::create_directory(at / "folder");
  std::ofstream(served / "folder/.tarn-deleted-0123456789abcdef").close();
  // Too short an ending for a leftover of the volume's own, so this one must be shown and kept.
  std::ofstream(served / ".tarn-deleted-1") << "mine";
  write("folder/open", 5);
  std::ifstream open_file(at / "folder/open");
  // Removed while open: the folder must look empty and be removable at once, though the file is
  // still read further down.
  fs::remove(at / "folder/open");
  CHECK(fs::is_empty(at / "folder"));
  CHECK(fs::remove(at / "folder"));
  std::string text;
  open_file >> text;
  CHECK(text.size() == 5);
  open_file.close();
  // The last round, 299, wrote 10 + 299 % 50 = 59 letters.
  CHECK(Contents(at) == std::map<std::string, std::string>{{".tarn-deleted-1", "mine"},
                                                           {"b", "xxxxxxxxxx" + std::string(49, 'x')}});
  CHECK(mounted.Call(FUSE_Method_Unmount) == 0);
  // Looks past the volume, which wouldn't show its own leftovers: only the two files may be there.
  CHECK(Contents(served).size() == 2);
}

TEST_CASE("an open file serves its program while others move and delete it") {
  if (access("/dev/fuse", R_OK | W_OK) != 0) return;
  Mounted mounted;
  REQUIRE(mounted.Call(FUSE_Method_Unmount) == 0);
  const fs::path at = mounted.folder.Host("at"), moved = at / "moved";
  fs::create_directory(at);
  if (int error = mounted.Call(FUSE_Method_Mount, at.c_str())) {
    MESSAGE("no mount here: " << error);
    return;
  }
  std::atomic<bool> is_over{false};
  std::thread others([&] {
    std::error_code missing;
    while (!is_over) {
      // Either call may find nothing to act on, which is why both take an error code.
      fs::rename(at / "a", moved, missing);
      fs::remove(at / "a", missing);
    }
  });
  int failures = 0;
  for (int i = 0; i < 1000; ++i) {
    const int file = open((at / "a").c_str(), O_CREAT | O_RDWR, 0600);
    struct stat status;
    // Whatever has become of the name, each step through the open handle must succeed. A failed
    // open counts too, since writing to its -1 fails.
    failures += write(file, "text", 4) != 4 || fstat(file, &status) != 0 || ftruncate(file, 2) != 0;
    close(file);
  }
  is_over = true;
  others.join();
  CHECK(failures == 0);

  // Who appends to a file does so at the end of the one that he opened, or of the one that replaced it.
  is_over = false;
  others = std::thread([&] {
    for (int i = 0; !is_over; ++i) {
      // The length alternates between 5000 and 10 bytes, so that an append at the end of the wrong
      // file shows: one at 5000 in the short file leaves zeros.
      std::ofstream(at / "new") << std::string(i % 2 ? 10 : 5000, 'x');
      fs::rename(at / "new", at / "a");
    }
  });
  int holes = 0;
  for (int i = 0; i < 1000; ++i) {
    const int file = open((at / "a").c_str(), O_CREAT | O_RDWR | O_APPEND, 0600);
    // Enough for the longer file of 5000 bytes and all of the 1000 that this loop can add.
    char bytes[6000];
    failures += write(file, "x", 1) != 1;
    const ssize_t count = pread(file, bytes, sizeof bytes, 0);
    // The programs write no zeros themselves, so one that is read comes from a gap. If the read
    // failed, the range is empty.
    holes += std::count(bytes, bytes + std::max<ssize_t>(count, 0), 0) > 0;
    close(file);
  }
  is_over = true;
  others.join();
  CHECK(failures == 0);
  CHECK(holes == 0);
  CHECK(mounted.Call(FUSE_Method_Unmount) == 0);
}

TEST_CASE("many programs at once") {
  Mounted mounted;
  std::vector<std::thread> programs;
  // Each program has a file name of its own, so the others can't be the reason for a failure.
  for (int i = 0; i < 6; ++i)
    programs.emplace_back([&mounted, name = std::to_string(i)] {
      for (int round = 0; round < 20; ++round) {
        VolumeFile file;
        std::vector<uint8_t> bytes(5000, static_cast<uint8_t>(round)), read(bytes.size());
        uint32_t count = 0;
        // kCreate fails if the name is taken, so from the second round on this also checks that
        // the deletion before it was complete.
        CHECK(mounted.Open(name, CreateDisposition::kCreate, &file) == 0);
        CHECK(file.Write(0, bytes, &count) == 0);
        CHECK(file.Read(0, read, &count) == 0);
        CHECK(read == bytes);
        DirectoryEntries entries;
        VolumeFile root;
        CHECK(mounted.Open("", CreateDisposition::kOpen, &root, CreateOption::kDirectory) == 0);
        // Only the success counts: what is listed depends on the files that the other programs
        // have at that moment.
        CHECK(root.List(u"*", &entries) == 0);
        CHECK(file.Delete() == 0);
      }
    });
  for (std::thread& program : programs) program.join();
  CHECK(fs::is_empty(mounted.folder.Host("served")));
}

TEST_CASE("the volume goes while programs use it") {
  // The pauses let the unmounting meet the programs at different points, from their very first
  // open to the midst of their work.
  for (int milliseconds : {0, 3, 10, 30}) {
    Mounted mounted;
    std::vector<std::thread> programs;
    for (int i = 0; i < 4; ++i)
      programs.emplace_back([&mounted, name = std::to_string(i)] {
        // Only an error ends the loop, so each program has to hear of the volume's end from one of
        // its calls. If one were left waiting, the join below would never return.
        for (int error = 0; error == 0;) {
          VolumeFile file, root;
          DirectoryEntries entries;
          uint32_t count = 0;
          error = mounted.Open(name, CreateDisposition::kOpenIf, &file);
          if (error == 0) error = file.Write(0, std::vector<uint8_t>(100), &count);
          if (error == 0) error = mounted.Open("", CreateDisposition::kOpen, &root, CreateOption::kDirectory);
          if (error == 0) error = root.List(u"*", &entries);
        }
      });
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    CHECK(mounted.Call(FUSE_Method_Unmount) == 0);
    // The programs use the volume by reference and have to be done before it is destroyed at the
    // end of the round.
    for (std::thread& program : programs) program.join();
  }
}
