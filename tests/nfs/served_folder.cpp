// A served folder and programs that nobody here wrote: libnfs' tools and its file functions.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <thread>

// After the system's headers, which it needs.
#include <nfsc/libnfs.h>

#include "nfs_folder/served_tree.h"

namespace {

namespace fs = std::filesystem;

std::string TextOf(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
  reinterpret_cast<ServedTree*>(user_data)->Handle(event_id, Event(count, values, lengths));
  return 0;
}

// A process that serves a folder until it is killed. The second one gets the port of the first.
class Server {
 public:
  explicit Server(const fs::path& folder) : folder_(folder) { Start(); }
  ~Server() { Kill(); }

  void Start() {
    int ports[2];
    REQUIRE(pipe(ports) == 0);
    child_ = fork();
    REQUIRE(child_ >= 0);
    if (child_ == 0) Serve(ports[1]);
    close(ports[1]);
    REQUIRE(read(ports[0], &port_, sizeof port_) == sizeof port_);
    close(ports[0]);
    REQUIRE(port_ > 0);
  }
  void Kill() {
    if (child_ > 0) kill(child_, SIGKILL), waitpid(child_, nullptr, 0);
    child_ = -1;
  }

  // libnfs takes the last part for a file, and what stands before it for the folder to mount.
  std::string Url(const std::string& path) const {
    return "nfs://127.0.0.1" + path + "?version=4&nfsport=" + std::to_string(port_);
  }

 private:
  [[noreturn]] void Serve(int ports) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // also when the test ends by a fault
    auto* tree = new ServedTree(folder_.c_str());
    void* server = TarnConnect_NFS_Create(&OnEvent, reinterpret_cast<intptr_t>(tree), nullptr, 0);
    tree->SetServer(server);
    TarnConnect_NFS_Set(server, NFS_Property_LocalPort, 0, port_, 0);
    int64_t values[2] = {};
    int32_t lengths[2] = {};
    int port = TarnConnect_NFS_Do(server, NFS_Method_StartListening, 0, values, lengths, nullptr)
                   ? -1
                   : static_cast<int>(TarnConnect_NFS_Get(server, NFS_Property_LocalPort, 0, 0, nullptr));
    if (write(ports, &port, sizeof port) != sizeof port) _exit(1);
    const auto serve = [server] {
      int64_t nothing = 0;
      int32_t no_length = 0;
      for (;;) TarnConnect_NFS_Do(server, NFS_Method_DoEvents, 0, &nothing, &no_length, nullptr);
    };
    std::thread(serve).detach();  // they take turns
    serve();
    _exit(0);
  }

  const fs::path folder_;
  int port_ = 0;
  pid_t child_ = -1;
};

std::string Run(const std::string& command) {
  std::string output;
  std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen((command + " 2>&1").c_str(), "r"), &pclose);
  std::array<char, 4096> buffer;
  while (size_t count = fread(buffer.data(), 1, buffer.size(), pipe.get()))
    output.append(buffer.data(), count);
  return output;
}

struct Folder {
  fs::path path = fs::temp_directory_path() / ("tarn_nfs_" + std::to_string(getpid()));
  Folder() { fs::create_directories(path / "dir"); }
  ~Folder() { fs::remove_all(path); }
};

// A client of the file functions, with a folder of the server's as its root.
struct Mounted {
  explicit Mounted(const Server& server, const char* folder = "/dir") : context(nfs_init_context()) {
    nfs_url* url = nfs_parse_url_dir(context, server.Url(folder).c_str());
    REQUIRE(url != nullptr);
    REQUIRE(nfs_mount(context, url->server, url->path) == 0);
    nfs_destroy_url(url);
  }
  ~Mounted() { nfs_destroy_context(context); }
  nfs_context* context;
};

int64_t AddressOf(const void* value) {
  return reinterpret_cast<intptr_t>(value);
}

// The status that an event gets; the last value has room for it.
int Answer(ServedTree& tree, int32_t id, std::vector<int64_t> values) {
  std::vector<int32_t> lengths(values.size());
  const Event event(static_cast<int32_t>(values.size()), values.data(), lengths.data());
  tree.Handle(id, event);
  return event.Answered();
}

}  // namespace

TEST_CASE("libnfs' tools list a folder and copy its files, which its functions write") {
  Folder folder;
  std::string data(100'000'000, '\0');
  std::mt19937_64 random(1);
  for (size_t i = 0; i + 8 <= data.size(); i += 8) {
    const uint64_t value = random();
    std::memcpy(&data[i], &value, sizeof value);
  }
  std::ofstream(folder.path / "dir" / "large") << data;
  Server server(folder.path);
  const std::string listing = Run("nfs-ls '" + server.Url("/dir") + "'");
  CHECK(listing.find("100000000 large") != listing.npos);
  const fs::path copy = folder.path / "copy";
  CHECK(Run("nfs-cp '" + server.Url("/dir/large") + "' " + copy.string()) == "copied 100000000 bytes\n");
  CHECK(TextOf(copy) == data);

  Mounted client(server);
  nfsfh* file = nullptr;
  REQUIRE(nfs_creat(client.context, "/up", 0640, &file) == 0);
  constexpr size_t kPiece = 3000;  // the longest that libnfs packs
  data.resize(3'000'000);
  for (size_t at = 0; at < data.size(); at += kPiece)
    REQUIRE(nfs_write(client.context, file, kPiece, &data[at]) == kPiece);
  CHECK(nfs_close(client.context, file) == 0);
  CHECK(nfs_chmod(client.context, "/up", 0640) == 0);
  CHECK(TextOf(folder.path / "dir" / "up") == data);
  CHECK(fs::status(folder.path / "dir" / "up").permissions() == static_cast<fs::perms>(0640));
}

TEST_CASE("a team's folder stays one when a client changes its permissions") {
  Folder folder;
  ServedTree tree(folder.path.c_str());
  fs::permissions(folder.path / "dir", static_cast<fs::perms>(03775));
  REQUIRE(Answer(tree, NFS_Event_Chmod, {0, AddressOf("/dir"), 0, 0750, 0}) == 0);
  CHECK(fs::status(folder.path / "dir").permissions() == static_cast<fs::perms>(03750));
}

TEST_CASE("who may write a file may say that it was used now, though it isn't his") {
  constexpr uid_t kNobody = 65534;
  constexpr int64_t kUnixEpoch = 116'444'736'000'000'000, kTicks = 10'000'000;
  Folder folder;
  std::ofstream(folder.path / "dir" / "file");
  fs::permissions(folder.path / "dir" / "file", static_cast<fs::perms>(0666));
  ServedTree tree(folder.path.c_str());
  if (seteuid(kNobody) != 0) return;  // that takes root
  const auto touch = [&](int64_t time) {
    const int64_t ticks = kUnixEpoch + time * kTicks;
    return Answer(tree, NFS_Event_UTime,
                  {0, AddressOf("/dir/file"), 0, AddressOf(&ticks), AddressOf(&ticks), 0});
  };
  const int now = touch(std::time(nullptr)), earlier = touch(1000);
  REQUIRE(seteuid(0) == 0);
  CHECK(now == 0);
  CHECK(earlier == NFS_Status_NotPermitted);
}

TEST_CASE("what a client only reads can be run meanwhile, until one writes to it") {
  Folder folder;
  const fs::path tool = folder.path / "dir" / "tool";
  fs::copy_file("/bin/true", tool);
  Server server(folder.path);
  Mounted client(server);
  nfsfh *reader = nullptr, *writer = nullptr;
  REQUIRE(nfs_open(client.context, "/tool", O_RDONLY, &reader) == 0);
  CHECK(Run(tool) == "");
  REQUIRE(nfs_open(client.context, "/tool", O_RDWR, &writer) == 0);
  CHECK(nfs_write(client.context, writer, 1, "x") == 1);
  CHECK(nfs_lockf(client.context, writer, NFS4_F_TLOCK, 1) == 0);
  CHECK(Run(tool) != "");
  CHECK(nfs_close(client.context, reader) == 0);
  CHECK(nfs_close(client.context, writer) == 0);
}

TEST_CASE("nobody else can write to a file that was made read-only while somebody writes to it") {
  constexpr uid_t kNobody = 65534;
  Folder folder;
  const fs::path file = folder.path / "dir" / "file";
  std::ofstream(file) << "final";
  if (chown(file.c_str(), kNobody, kNobody) != 0 || seteuid(kNobody) != 0) return;  // that takes root
  ServedTree tree(folder.path.c_str());
  std::vector<int64_t> values = {0, AddressOf("/dir/file"), 2, 0, 0, 0, 0, 0};
  std::vector<int32_t> lengths(values.size());
  const Event open(static_cast<int32_t>(values.size()), values.data(), lengths.data());
  tree.Handle(NFS_Event_Open, open);
  const int first = open.Answered();
  fs::permissions(file, static_cast<fs::perms>(0444));
  tree.Handle(NFS_Event_Open, open);
  REQUIRE(seteuid(0) == 0);
  CHECK(first == 0);
  CHECK(open.Answered() == NFS_Status_AccessDenied);
}

TEST_CASE("clients can run programs, and no other files") {
  Folder folder;
  std::ofstream(folder.path / "dir" / "file") << "echo run";
  ServedTree tree(folder.path.c_str());
  for (const auto& [mode, rights] : {std::pair{0644, 63 - 32}, {0755, 63}}) {
    fs::permissions(folder.path / "dir" / "file", static_cast<fs::perms>(mode));
    int64_t values[] = {0, AddressOf("/dir/file"), 63, 63, 0};
    int32_t lengths[std::size(values)] = {};
    tree.Handle(NFS_Event_Access, Event(std::size(values), values, lengths));
    CHECK(values[NFS_Access_Access] == rights);
  }
}

TEST_CASE("a name that isn't UTF-8 hides no other") {
  Folder folder;
  for (int i = 0; i < 20; ++i) std::ofstream(folder.path / "dir" / std::to_string(i));
  std::ofstream(folder.path / "dir" / "a\xE9");
  Server server(folder.path);
  const std::string listing = Run("nfs-ls '" + server.Url("/dir") + "'");
  CHECK(std::count(listing.begin(), listing.end(), '\n') == 20);
}

// Or programs take files of two disks for one.
TEST_CASE("disks that are mounted below a served folder have ids of their own") {
  struct stat proc, sys;
  REQUIRE((stat("/proc", &proc) == 0 && stat("/sys", &sys) == 0));
  REQUIRE(proc.st_ino == sys.st_ino);
  Server server("/");
  Mounted client(server, "/");
  nfs_stat_64 served_proc, served_sys;
  REQUIRE(nfs_stat64(client.context, "/proc", &served_proc) == 0);
  REQUIRE(nfs_stat64(client.context, "/sys", &served_sys) == 0);
  CHECK(served_proc.nfs_ino != served_sys.nfs_ino);
}

TEST_CASE("no link leads out of a served folder") {
  Folder folder;
  fs::create_directory_symlink("/", folder.path / "dir" / "out");
  std::ofstream(folder.path / "dir" / "file") << "x";
  const Beneath files((folder.path / "dir").c_str());
  CHECK(files.Open("/file", O_RDONLY).IsOpen());
  CHECK(files.Find("/out").folder.IsOpen());  // the link itself
  for (const char* path : {"/out", "/out/etc/passwd", "/../dir/file", "/out/../file"}) {
    CAPTURE(path);
    CHECK_FALSE(files.Open(path, O_RDONLY).IsOpen());
  }
  CHECK_FALSE(files.Find("/out/new").folder.IsOpen());
  CHECK_FALSE(files.Find("/../new").folder.IsOpen());
}

TEST_CASE("what nobody has open is used only if it is a file, and nobody waits for a pipe or a lease") {
  Folder folder;
  std::ofstream(folder.path / "file");
  fs::create_symlink("file", folder.path / "link");
  REQUIRE(mkfifo((folder.path / "pipe").c_str(), 0600) == 0);
  const Descriptor pipe(open((folder.path / "pipe").c_str(), O_RDWR));  // or a fault would hang the test
  const Descriptor leased(open((folder.path / "leased").c_str(), O_RDWR | O_CREAT, 0600));
  signal(SIGIO, SIG_IGN);  // which tells that somebody waits for the lease's end
  const bool has_leases = fcntl(leased.Get(), F_SETLEASE, F_WRLCK) == 0;  // the file system
  ServedTree tree(folder.path.c_str());
  struct {
    const char* path;
    int status;
  } cases[] = {
      {"/file", 0},      {"/dir", EISDIR}, {"/link", EINVAL},
      {"/pipe", EINVAL}, {"/no", ENOENT},  {"/leased", has_leases ? 10008 : 0},
  };
  for (auto& c : cases) {
    constexpr int64_t kWriteLock = 2;
    int64_t offset = 0, length = 1;
    char byte;
    std::pair<int32_t, std::vector<int64_t>> questions[] = {
        {NFS_Event_Lock, {1, AddressOf(c.path), 0, kWriteLock, AddressOf(&offset), AddressOf(&length), 1, 0}},
        {NFS_Event_Open, {1, AddressOf(c.path), 1, 0, 0, 0, 0, 0}},
        {NFS_Event_Read, {1, AddressOf(c.path), 0, AddressOf(&byte), 1, AddressOf(&offset), 0, 0}},
        {NFS_Event_Truncate, {1, AddressOf(c.path), 0, AddressOf(&offset), 0}},
    };
    for (const auto& [id, values] : questions) {
      CAPTURE(c.path);
      CAPTURE(id);
      CHECK(Answer(tree, id, values) == c.status);
    }
  }
}

TEST_CASE("a file that is made just before a client's isn't taken for a new one") {
  Folder folder;
  ServedTree tree(folder.path.c_str());
  const int64_t lock = AddressOf("/lock");
  const auto look = [&] { return Answer(tree, NFS_Event_Lookup, {1, lock, lock, 0}); };
  const auto make = [&] { return Answer(tree, NFS_Event_Open, {1, lock, 3, 0, 0, 1, 0, 0}); };
  CHECK(look() == ENOENT);
  std::ofstream(folder.path / "lock");
  CHECK(make() == EEXIST);
  CHECK(look() == 0);
  CHECK(make() == 0);
  fs::remove(folder.path / "lock");
  CHECK(make() == EEXIST);  // a new one's permissions would never be set
  CHECK(look() == ENOENT);
  CHECK(make() == 0);
}

TEST_CASE("what is meant for a file never happens to one that takes its name after the server has asked") {
  Folder folder;
  std::ofstream(folder.path / "file");
  ServedTree tree(folder.path.c_str());
  const int64_t path = AddressOf("/file");
  int64_t file_id = 0, time = 0, offset = 0;
  char byte = 'x';
  const std::pair<int32_t, std::vector<int64_t>> uses[] = {
      {NFS_Event_Read, {1, path, 0, AddressOf(&byte), 1, AddressOf(&offset), 0, 0}},
      {NFS_Event_Write, {1, path, 0, AddressOf(&offset), AddressOf(&byte), 1, 0, 0}},
      {NFS_Event_Truncate, {1, path, 0, AddressOf(&offset), 0}},
      {NFS_Event_Chmod, {1, path, 0, 0600, 0}},
      {NFS_Event_Chown, {1, path, 0, AddressOf(""), AddressOf(""), 0}},
      {NFS_Event_UTime, {1, path, 0, AddressOf(&time), AddressOf(&time), 0}},
  };
  for (const auto& [id, values] : uses) {
    CAPTURE(id);
    const auto ask = [&] {
      const int64_t other = AddressOf(&time);
      return Answer(tree, NFS_Event_GetAttr,
                    {1, path, 0, AddressOf(&file_id), 0, 0, 0, 0, other, other, other, other, 0, 0});
    };
    std::ofstream(folder.path / "next") << "new";
    CHECK(ask() == 0);
    fs::rename(folder.path / "next", folder.path / "file");
    CHECK(Answer(tree, id, values) == NFS_Status_Stale);
    CHECK(TextOf(folder.path / "file") == "new");
    CHECK(ask() == 0);
    CHECK(Answer(tree, id, values) == 0);
  }
}

// A new one gets its permissions when it is open.
TEST_CASE("permissions and times of an open file are never set on one that has taken its name") {
  Folder folder;
  ServedTree tree(folder.path.c_str());
  const int64_t path = AddressOf("/file");
  int64_t open[] = {1, path, 3, 0, 0, 1, 0, 0};
  int32_t lengths[std::size(open)] = {};
  CHECK(Answer(tree, NFS_Event_Lookup, {1, path, path, 0}) == ENOENT);
  tree.Handle(NFS_Event_Open, Event(std::size(open), open, lengths));
  const int64_t context = open[NFS_Open_FileContext];
  REQUIRE(context != 0);
  fs::rename(folder.path / "file", folder.path / "moved");
  std::ofstream(folder.path / "file");
  fs::permissions(folder.path / "file", fs::perms::owner_all);
  int64_t time = 116'444'736'000'000'000 + 10'000'000;
  CHECK(Answer(tree, NFS_Event_Chmod, {1, path, context, 0640, 0}) == 0);
  CHECK(Answer(tree, NFS_Event_UTime, {1, path, context, AddressOf(&time), AddressOf(&time), 0}) == 0);
  struct stat moved, other;
  REQUIRE(stat((folder.path / "moved").c_str(), &moved) == 0);
  REQUIRE(stat((folder.path / "file").c_str(), &other) == 0);
  CHECK((moved.st_mode & 0777) == 0640);
  CHECK(moved.st_mtime == 1);
  CHECK((other.st_mode & 0777) == 0700);
  CHECK(other.st_mtime > 1);
}

TEST_CASE(
    "what a client does in a folder never happens in one that takes its place after the server has asked") {
  Folder folder;
  std::ofstream(folder.path / "file");
  const auto make = [&](const char* name) {
    fs::create_directories(folder.path / name / "sub");
    std::ofstream(folder.path / name / "file") << "new";
  };
  make("dir");
  ServedTree tree(folder.path.c_str());
  const int64_t dir = AddressOf("/dir"), file = AddressOf("/dir/file"), sub = AddressOf("/dir/sub"),
                added = AddressOf("/dir/added"), other = AddressOf("/file"), name = AddressOf("added");
  int64_t number = 0;
  const std::pair<int32_t, std::vector<int64_t>> uses[] = {
      {NFS_Event_Unlink, {1, file, 0}},
      {NFS_Event_RmDir, {1, sub, 0}},
      {NFS_Event_MkDir, {1, added, 0}},
      {NFS_Event_CreateLink, {1, added, name, name, 0, 0, 0}},
      {NFS_Event_Rename, {1, file, AddressOf("/out"), 0}},
      {NFS_Event_Rename, {1, other, file, 0}},
      {NFS_Event_Open, {1, file, 3, 0, 0, 0, 0, 0}},
      {NFS_Event_Open, {1, added, 3, 0, 0, 1, 0, 0}},
      {NFS_Event_ReadDir, {1, 0, dir, AddressOf(&number), 0}},
      {NFS_Event_Chmod, {1, dir, 0, 0777, 0}},
  };
  for (const auto& [id, values] : uses) {
    CAPTURE(id);
    const int64_t any = AddressOf(&number);
    CHECK(Answer(tree, NFS_Event_GetAttr, {1, dir, 0, any, 0, 0, 0, 0, any, any, any, any, 0, 0}) == 0);
    number = 0;
    if (id == NFS_Event_Open) (void)Answer(tree, NFS_Event_Lookup, {1, name, values[1], 0});
    fs::rename(folder.path / "dir", folder.path / "former");
    make("dir");
    fs::permissions(folder.path / "dir", fs::perms::owner_all);
    CHECK(Answer(tree, id, values) == NFS_Status_Stale);
    CHECK(TextOf(folder.path / "dir" / "file") == "new");
    CHECK(fs::exists(folder.path / "dir" / "sub"));
    CHECK_FALSE(fs::exists(fs::symlink_status(folder.path / "dir" / "added")));
    CHECK(fs::status(folder.path / "dir").permissions() == fs::perms::owner_all);
    fs::remove_all(folder.path / "former");
  }
}

TEST_CASE("after a restart in the middle of writing nothing lands in another file") {
  Folder folder;
  Server server(folder.path);
  Mounted client(server);
  nfsfh* file = nullptr;
  REQUIRE(nfs_creat(client.context, "/file", 0600, &file) == 0);
  REQUIRE(nfs_write(client.context, file, 3, "old") == 3);

  server.Kill();
  const fs::path path = folder.path / "dir" / "file";
  fs::rename(path, folder.path / "dir" / "moved");
  std::ofstream(path) << "new";
  server.Start();
  CHECK(nfs_write(client.context, file, 4, "late") < 0);
  nfs_close(client.context, file);
  CHECK(TextOf(path) == "new");
  CHECK(TextOf(folder.path / "dir" / "moved") == "old");
}
