// The volume's settings and what its methods do beside the mount.
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "at_folder.h"
#include "platform/errors.h"
#include "platform/system/event_log.h"
#include "platform/system/notices.h"

using namespace tarn::platform::driver;
using tarn::platform::NoticeRecorder;
using tarn::platform::SystemError;

namespace {

int Config(Mounted& mounted, const char* setting) {
  return mounted.volume.Call(TARN_Method_Config, {Address(setting)});
}

std::string_view Ask(Mounted& mounted, const char* setting) {
  int64_t values[2] = {Address(setting)};
  int32_t lengths[2] = {};
  TarnConnect_TARN_Do(mounted.volume.Object(), TARN_Method_Config, 1, values, lengths, nullptr);
  return TarnConnect_Text(values[1]);
}

int64_t Get(Mounted& mounted, int32_t property, int32_t index = 0) {
  return TarnConnect_TARN_Get(mounted.volume.Object(), property, index, 0, nullptr);
}
std::string_view GetText(Mounted& mounted, int32_t property, int32_t index = 0) {
  return reinterpret_cast<const char*>(static_cast<intptr_t>(Get(mounted, property, index)));
}

}  // namespace

TEST_CASE("settings take what they can hold, and stay while the volume needs them") {
  struct Row {
    const char* setting;
    int before;   // a storage exists
    int mounted;  // while the volume is mounted
  };
  constexpr Row kRows[] = {
      {"SectorSize=4096", 0, 1230},
      {"SectorSize=4608", 87, 1230},
      {"ClusterSize=1000", 87, 1230},
      {"CacheDuringLockPurge=-1", 87, 1230},
      {"ForceFileCloseDelay=499", 87, 1230},
      {"LockRetryInterval=100", 0, 1230},
      {"DockerContainerId=0123456789ab", 50, 1230},
      {"StorageNamePrefix=a\\b", 87, 1230},
      {"UnusedMetadataLifetime=0", 87, 87},
      {"UnusedMetadataLifetime=5", 0, 0},
      {"MaxReadBlockSize=-1", 87, 87},
      {"MaxReadBlockSize=4096", 0, 0},
      {"FileCachePolicyWriteThrough=True", 0, 0},
      {"VolumeGuidName", 614, 0},
      {"Nonsense=1", -1, -1},
  };
  Mounted mounted;
  for (const Row& row : kRows) {
    CAPTURE(std::string(row.setting));
    CHECK(Config(mounted, row.setting) == row.before);
  }
  CHECK(Ask(mounted, "ClusterSize") == "4096");
  CHECK(Ask(mounted, "ForceFileClose") == "True");
  mounted.Mount();
  for (const Row& row : kRows) {
    CAPTURE(std::string(row.setting));
    CHECK(Config(mounted, row.setting) == row.mounted);
  }
  CHECK(Ask(mounted, "VolumeGuidName").starts_with("Volume{"));
}

TEST_CASE("properties read as they are kept") {
  Mounted mounted;
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_StorageGUID, 0, Address(""), 0) == 0);
  CHECK(GetText(mounted, TARN_Property_StorageGUID) == "{00000000-0000-0000-0000-000000000000}");
  CHECK(mounted.volume.Call(TARN_Method_AddDeniedProcess, {Address("someone"), 0, 1, -1}) == 0);
  CHECK(Get(mounted, TARN_Property_AccessDeniedProcessAccessMask) == -1);
}

TEST_CASE("failures are written to the machine's log when the application wants them there") {
  tarn::platform::EventLogRecorder recorder;
  Mounted mounted;
  mounted.Mount();
  CHECK(Ask(mounted, "LoggingEnabled") == "False");
  CHECK(Config(mounted, "LoggingEnabled=True") == 0);
  CHECK(Ask(mounted, "LoggingEnabled") == "True");
  CHECK(mounted.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);
  CHECK(mounted.volume.Call(TARN_Method_MountMedia, {2999}) == 1292);
  CHECK(Config(mounted, "LoggingEnabled=False") == 0);
  REQUIRE_FALSE(recorder.Entries().empty());
  CHECK(recorder.Entries().back().message.find("1292") != std::string::npos);
}

TEST_CASE("a volume has names for programs, some of them shares") {
  NoticeRecorder recorder;
  Mounted mounted;
  mounted.Mount();
  int64_t session = 0;
  constexpr int64_t kFreeLetter = 0x40000000, kNetwork = 0x40000, kReadOnlyShare = 0x4, kOther = 0x10;
  auto add = [&](const char* name, int64_t flags) {
    return mounted.volume.Call(TARN_Method_AddMountingPoint, {Address(name), flags, Address(&session)});
  };
  CHECK(add("", kFreeLetter) == 0);
  CHECK(GetText(mounted, TARN_Property_MountingPointName, 1) == "D:");
  CHECK(recorder.Notices().back().unit_mask == 1u << 3);
  CHECK(add(";;data", kNetwork | kReadOnlyShare) == 0);
  CHECK(GetText(mounted, TARN_Property_MountingPointName, 2).ends_with(";data"));
  auto is_share = [](const auto& notice) {
    return notice.kind == tarn::platform::NoticeKind::kShareAdded && notice.text == u"data";
  };
  CHECK(std::ranges::count_if(recorder.Notices(), is_share) == 1);
  CHECK(add(";;data", kNetwork | kReadOnlyShare | kOther) == SystemError::kInvalidParameter);
  CHECK(add("a;b", kNetwork) == SystemError::kInvalidParameter);
  CHECK(add("Q:", 0) == SystemError::kAlreadyExists);
  CHECK(mounted.volume.Call(TARN_Method_RemoveMountingPoint, {2, Address(""), 0, Address(&session)}) == 0);
  CHECK(Get(mounted, TARN_Property_MountingPointCount) == 2);
  CHECK(mounted.volume.Call(TARN_Method_RemoveMountingPoint, {5, Address(""), 0, Address(&session)}) ==
        SystemError::kInvalidParameter);
}

TEST_CASE("who can't mount hears what is missing") {
  Mounted mounted;
  const std::string root = std::filesystem::temp_directory_path();
  const struct {
    std::string name;
    const char* text;
  } rows[] = {
      {"x",
       "A mounting point is the absolute path of an empty folder, as /mnt/x, or a drive's letter, as Z:."},
      {root + "/not there", "The folder to mount at is not there."},
      {"/proc/self/status", "What is to be mounted at is not a folder."},
      {root + "/a\\b", "Nothing can be mounted at a path with any of \\ : * ? \" < > | in it."},
  };
  mounted.Mount();
  for (const auto& row : rows) {
    CAPTURE(row.name);
    CHECK(mounted.volume.Call(TARN_Method_AddMountingPoint, {Address(row.name.c_str()), 0, 0}) == 87);
    CHECK(std::string(mounted.volume.ErrorText()) == row.text);
  }
}

TEST_CASE("a change behind the volume's back reaches those who keep its names") {
  Mounted mounted;
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_MaxFileNameLength, 0, INT32_MAX, 0) == 0);
  mounted.Mount();
  std::vector<VolumeFile> files(20);
  for (size_t i = 0; i < files.size(); ++i) {
    std::u16string path = u"\\f" + std::u16string(1, static_cast<char16_t>(u'a' + i));
    REQUIRE(mounted.client.Open(At(path, CreateDisposition::kCreate), &files[i]) == 0);
  }
  std::vector<Change> changes;
  uint64_t watcher =
      mounted.client.volume()->AddWatcher([&](const Change& change) { changes.push_back(change); });
  constexpr int64_t kModified = 3, kRenamed = 7, kAtOnce = 1;
  auto notify = [&](const char* name, int64_t action, const char* new_name = "") {
    return mounted.volume.Call(TARN_Method_NotifyDirectoryChange,
                               {Address(name), action, Address(new_name), kAtOnce});
  };
  CHECK(notify("/f*", kModified) == 0);
  CHECK(changes.size() == 20);
  CHECK(notify("/x*", kModified) == 161);
  CHECK(notify("/a", kRenamed, "/b") == 0);
  CHECK(changes.back().new_path == u"\\b");
  CHECK(notify("/a*", kRenamed, "/b") == SystemError::kInvalidParameter);
  CHECK(notify("a", kModified) == SystemError::kInvalidParameter);
  mounted.client.volume()->RemoveWatcher(watcher);
}

TEST_CASE("a name that programs missed is there once the application has told of it") {
  AtFolder mounted;
  if (!mounted.Mount()) return;
  REQUIRE(mounted.client.Connect(std::u16string(mounted.at.begin(), mounted.at.end())) == 0);
  auto is_there = [&](const std::string& name) { return std::filesystem::exists(mounted / name.c_str()); };
  auto make = [&](const std::string& name) {  // without the kernel's knowledge
    VolumeFile file;
    REQUIRE(mounted.client.Open(
                At(u"\\" + std::u16string(name.begin(), name.end()), CreateDisposition::kCreate), &file) ==
            0);
  };
  auto tell = [&](const std::string& name) {
    constexpr int64_t kAdded = 1, kAtOnce = 1;
    const std::string path = "/" + name;
    int64_t values[] = {Address(path.c_str()), kAdded, Address(""), kAtOnce, 0};
    int32_t lengths[5] = {};
    CHECK(TarnConnect_TARN_Do(mounted.volume.Object(), TARN_Method_NotifyDirectoryChange, 4, values, lengths,
                              nullptr) == 0);
    return values[4] != 0;
  };
  for (const std::string name : {"a", "b", "c", "d", "e", "f"}) {
    CHECK_FALSE(is_there(name));
    make(name);
    const bool has_arrived = tell(name);  // a busy machine may take too long
    CHECK((is_there(name) || !has_arrived));
  }

  // The kernel holds it up until a request at the same folder is answered.
  CHECK_FALSE(is_there("last"));
  make("last");
  std::promise<void> asked, answer;
  mounted.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_GetFileInfo || std::string(event.Text(0)) != "\\slow") return false;
    asked.set_value();
    answer.get_future().wait();
    mounted.on_event = nullptr;
    return false;
  };
  auto slow = std::async(std::launch::async, [&] { return is_there("slow"); });
  asked.get_future().wait();
  CHECK_FALSE(tell("last"));
  answer.set_value();
  CHECK_FALSE(slow.get());
  CHECK(IsSoon([&] { return is_there("last"); }));
}

TEST_CASE("what is open is listed; a file of the machine may stand behind one of the volume") {
  const std::string real = "/tmp/tarn_routed_" + std::to_string(getpid());
  std::ofstream(real) << "from the machine";
  Mounted mounted;
  mounted.on_event = [&](int32_t id, Event& event) {
    if (id != TARN_Event_CreateFile || std::string(event.Text(0)) != "\\routed") return false;
    int64_t file = event.Int64(6);
    CHECK(mounted.volume.Call(TARN_Method_RouteToFile, {Address(&file), Address(real.c_str()), 0}) == 0);
    return true;  // no other event comes for it
  };
  mounted.Mount();
  VolumeFile file;
  REQUIRE(mounted.client.Open(At(u"\\routed", CreateDisposition::kCreate), &file) == 0);
  std::vector<uint8_t> bytes(40);
  uint32_t count = 0;
  CHECK(file.Read(0, bytes, &count) == 0);
  CHECK(std::string(bytes.begin(), bytes.begin() + count) == "from the machine");
  VolumeFile other;
  REQUIRE(mounted.client.Open(At(u"\\other", CreateDisposition::kCreate), &other) == 0);
  CHECK(mounted.volume.Call(TARN_Method_CloseOpenedFilesSnapshot, {}) == SystemError::kInvalidHandle);
  CHECK(mounted.volume.Call(TARN_Method_CreateOpenedFilesSnapshot, {}) == 0);
  std::vector<std::string> names;
  for (int i = 0; i < Get(mounted, TARN_Property_OpenFileCount); ++i)
    names.emplace_back(GetText(mounted, TARN_Property_OpenFileName, i));
  CHECK(std::ranges::count(names, "\\other") == 1);
  CHECK(mounted.volume.Call(TARN_Method_CloseOpenedFilesSnapshot, {}) == 0);
  std::remove(real.c_str());
}

TEST_CASE("the application's own thread serves the volume") {
  Mounted mounted;
  std::thread::id served_by;
  mounted.on_event = [&](int32_t id, Event&) {
    if (id == TARN_Event_CreateFile) served_by = std::this_thread::get_id();
    return false;
  };
  constexpr int64_t kOnThisThread = 2;
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_SerializeEvents, 0, kOnThisThread, 0) ==
        0);
  mounted.Mount();
  std::atomic<int> error{-1};
  std::thread program([&, client = mounted.client]() mutable {
    VolumeFile file;
    int result = client.Open(At(u"\\a", CreateDisposition::kCreate), &file);
    file.Close();
    error = result;
  });
  while (error == -1) CHECK(mounted.volume.Call(TARN_Method_DispatchDriverRequests, {}) == 0);
  program.join();
  CHECK(error == 0);
  CHECK(served_by == std::this_thread::get_id());
}

TEST_CASE("processes are granted and denied the volume") {
  Mounted mounted;
  auto deny = [&](const char* name, int64_t id) {
    return mounted.volume.Call(TARN_Method_AddDeniedProcess, {Address(name), id, 1, 3});
  };
  CHECK(TarnConnect_TARN_Set(mounted.volume.Object(), TARN_Property_ProcessRestrictionsEnabled, 0, 1, 0) ==
        0);
  mounted.Mount();
  VolumeFile file;
  CHECK(deny("someone", getpid()) == SystemError::kInvalidParameter);
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  struct {
    std::string name;
    int64_t id;
  } rows[] = {{"", getpid()}, {program, 0}, {program.substr(program.rfind('/') + 1), 0}};
  for (auto& row : rows) {
    CAPTURE(row.name);
    CHECK(deny(row.name.c_str(), row.id) == 0);
    CHECK(Get(mounted, TARN_Property_AccessDeniedProcessId) == row.id);
    CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kOpenIf), &file) == SystemError::kAccessDenied);
    CHECK(mounted.volume.Call(TARN_Method_RemoveDeniedProcess, {Address(row.name.c_str()), row.id}) == 0);
    CHECK(mounted.client.Open(At(u"\\a", CreateDisposition::kOpenIf), &file) == 0);
  }
}
