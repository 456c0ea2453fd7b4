// The remote of a drive fails now and then.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <tarnconnect.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <vector>

#include "folder_drive/served_folder.h"
#include "platform/files/temp_folder.h"
#include "remote_drive/drive.h"
#include "remote_drive/known_folder.h"
#include "shared/whole_files.h"

namespace {

namespace fs = std::filesystem;

// A folder that is served a second time, where one kind of event can fail.
struct FailingFolder {
  static constexpr int32_t kNone = -1;

  // The order of the members counts: the paths come from this folder, the served folder needs the
  // source, and the volume, which is given this object's address, is made last.
  tarn::platform::TempFolder folder;
  const std::string source = folder.Host("source"), at = folder.Host("at");
  const bool is_made = fs::create_directory(source) && fs::create_directory(at);
  ServedFolder served{source};
  std::string failing_path;  // or any; set before the event
  std::atomic<int32_t> failing_event = kNone;
  std::string saved_path;           // by somebody else
  std::atomic<int> asks_until = 0;  // for that, before he does
  std::mutex looking;               // guards the next one, also while it is called
  std::function<void()> on_look;
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(this), nullptr, 0);

  // Runs before the members go, so the volume is destroyed while what OnEvent uses still exists.
  ~FailingFolder() { TarnConnect_FUSE_Destroy(volume); }

  // Returns false where the system lets nobody mount, and the tests then end early without
  // failing. The last setting comes after the shared ones, so it can change one of them; the
  // default just repeats the first.
  bool Mount(const char* last_setting = ServedFolder::kSettings[0]) {
    served.SetVolume(volume);
    REQUIRE(Call(FUSE_Method_Initialize, "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E054}") == 0);
    for (const char* setting : ServedFolder::kSettings) REQUIRE(Call(FUSE_Method_Config, setting) == 0);
    REQUIRE(Call(FUSE_Method_Config, last_setting) == 0);
    const int error = access("/dev/fuse", R_OK | W_OK) != 0 ? errno : Call(FUSE_Method_Mount, at.c_str());
    if (error != 0) MESSAGE("no mount here: " << error);
    return error == 0;
  }

  int Call(int32_t method, const char* text) {
    int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
    int32_t lengths[2] = {};
    return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
  }

  // Waits for a call that is still running. Once this returns, the old function is no longer in
  // use, and what it refers to may go.
  void SetOnLook(const std::function<void()>& call) {
    const std::lock_guard lock(looking);
    on_look = call;
  }
  void Look() {  // not for what on_look itself does
    // What on_look does can ask the volume for attributes again. Those events find the mutex taken
    // and go on without a call; if they waited, on_look would wait for itself.
    const std::unique_lock lock(looking, std::try_to_lock);
    if (lock.owns_lock() && on_look != nullptr) on_look();
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* self = reinterpret_cast<FailingFolder*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    const std::string& path = self->failing_path;
    // An empty path lets the chosen event fail for every file. The error travels in the event's
    // answer, while the function itself still returns 0.
    if (event_id == self->failing_event && (path.empty() || path == event.Text(0)))
      event.Answer(-EIO);
    else
      self->served.Handle(event_id, event);
    // The event has been answered by now, so the one that brings the count to 0 still tells how
    // things were before the save. With 2, the first question about that path leaves 1 and the
    // second writes the file. At 0 it stays quiet, and other paths don't count.
    if (event_id == FUSE_Event_GetAttr && self->asks_until > 0 && self->saved_path == event.Text(0) &&
        --self->asks_until == 0)
      std::ofstream(self->source + self->saved_path) << "theirs";
    if (event_id == FUSE_Event_GetAttr) self->Look();
    return 0;
  }
};

}  // namespace

TEST_CASE("a remote that fails while the drive looks at it for the first time is known later") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  tarn::platform::TempFolder place;
  fs::create_directory(place.Host("names"));
  KnownFolder folder(remote.at.c_str(), place.Host(), false);
  // The first Find can't make its file on the remote; the second has to make up for that.
  remote.failing_event = FUSE_Event_Create;
  folder.Find();
  remote.failing_event = FailingFolder::kNone;
  folder.Find();
  CHECK(folder.IsThere());
  fs::create_directory(place.Host("names/new"));
  KnownFolder next(remote.at.c_str(), place.Host(), false);
  // Now a new object looks at a remote that is known already but can't be listed. It still has to
  // find it, and the single file at the end shows that no second mark was made.
  remote.failing_event = FUSE_Event_ReadDir;
  next.Find();
  CHECK(next.IsThere());
  CHECK(std::distance(fs::directory_iterator(remote.source), {}) == 1);  // the hidden file
}

TEST_CASE("a remote that can't say what it has of a file doesn't make that somebody else's") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  std::ofstream(remote.source + "/letter") << "old";
  struct stat status;
  REQUIRE(stat((remote.at + "/letter").c_str(), &status) == 0);
  KnownVersions known{VersionOf(status), VersionOf(status)};
  const Beneath files(remote.at.c_str());
  WholeFiles whole_files(files);
  REQUIRE(whole_files.Send("/letter", 0, "newer", 5) == 0);
  remote.failing_path = "/letter";
  remote.failing_event = FUSE_Event_GetAttr;
  // The error has to come back as it is. Taken for a changed version, it would make the file look
  // like somebody else's and leave a second one.
  CHECK(whole_files.Complete("/letter", status, &known) == EIO);
  remote.failing_event = FailingFolder::kNone;
  // The same call works once the remote answers again, so the failure hasn't cost the bytes that
  // were sent.
  CHECK(whole_files.Complete("/letter", status, &known) == 0);
  CHECK(whole_files.Replace("/letter", known) == 0);
  CHECK(std::distance(fs::directory_iterator(remote.source), {}) == 1);
}

TEST_CASE("what others have just saved stays, also while the system remembers the file as it was") {
  FailingFolder remote;
  if (!remote.Mount("MetadataCacheEnabled=True")) return;
  const std::string letter = remote.at + "/letter";
  std::ofstream(remote.source + "/letter") << "old";
  struct stat status;
  REQUIRE(stat(letter.c_str(), &status) == 0);
  KnownVersions known{VersionOf(status), VersionOf(status)};
  // Written to the source directly, past the mount, so the system doesn't hear of it.
  std::ofstream(remote.source + "/letter") << "theirs";
  REQUIRE(stat(letter.c_str(), &status) == 0);
  // Makes sure that the test tests something: the mount still reports the version of \"old\", 3
  // bytes, though the source has the 6 of \"theirs\".
  REQUIRE(VersionOf(status) == known.there);
  const Beneath files(remote.at.c_str());
  WholeFiles whole_files(files);
  REQUIRE(whole_files.Send("/letter", 0, "ours", 4) == 0);
  CHECK(whole_files.Complete("/letter", status, &known) == 0);
  CHECK(whole_files.Replace("/letter", known) == 0);
  // The 4 bytes are \"ours\", which got the name. The second file in the source is what the others
  // saved, kept under another name.
  CHECK(fs::file_size(letter) == 4);
  CHECK(std::distance(fs::directory_iterator(remote.source), {}) == 2);
}

TEST_CASE("two who save the same name within one second, at the same length, leave both") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  const std::string letter = remote.source + "/letter";
  std::ofstream(letter) << "old";
  struct stat status;
  REQUIRE(stat(letter.c_str(), &status) == 0);
  KnownVersions known{VersionOf(status), VersionOf(status)};
  const Beneath files(remote.at.c_str());
  WholeFiles whole_files(files);
  REQUIRE(whole_files.Send("/letter", 0, "ours", 4) == 0);
  REQUIRE(whole_files.Complete("/letter", status, &known) == 0);
  std::ofstream(letter) << "hers";
  // \"hers\" is as long as \"ours\", 4 bytes, and gets the times from the status that Complete was
  // given too. Length and time of change are thus no help in telling them apart.
  const timespec times[] = {status.st_atim, status.st_mtim};
  REQUIRE(utimensat(AT_FDCWD, letter.c_str(), times, 0) == 0);
  CHECK(whole_files.Replace("/letter", known) == 0);
  CHECK(std::distance(fs::directory_iterator(remote.source), {}) == 2);
}

TEST_CASE("what others save under a name stays, whenever they do while a file gets that") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  const Beneath files(remote.at.c_str());
  // Each round lets the others save one question later, so that their file turns up at different
  // steps of the renaming. Questions that Find asks count as well.
  for (int i = 1; i <= 4; ++i) {
    CAPTURE(i);
    const fs::path folder = remote.source + "/" + std::to_string(i);
    fs::create_directory(folder);
    std::ofstream(folder / "letter~") << "old";
    remote.saved_path = "/" + std::to_string(i) + "/letter";
    // Set after the path, since OnEvent looks at the path only while this is above 0.
    remote.asks_until = i;
    const Place letter = files.Find(remote.saved_path);
    CHECK(RenameKnown(letter.folder.Get(), "letter~", letter, {}) == 0);
    // If fewer than i questions were asked, nobody has saved anything and there is just one file.
    // Otherwise both must be there.
    if (remote.asks_until == 0) CHECK(std::distance(fs::directory_iterator(folder), {}) == 2);
    // 3 bytes are \"old\", the file that was renamed; \"theirs\" would have 6.
    CHECK(fs::file_size(folder / "letter") == 3);
  }
}

TEST_CASE("what is given up while the remote fails goes from there later") {
  FailingFolder remote;
  if (!remote.Mount()) return;
  const Beneath files(remote.at.c_str());
  WholeFiles whole_files(files);
  const auto count = [&] { return std::distance(fs::directory_iterator(remote.source), {}); };
  REQUIRE(whole_files.Send("/film", 0, "half", 4) == 0);
  // A file that is still being sent is no leftover and has to survive this.
  whole_files.DeleteLeftovers("/");
  CHECK(count() == 1);
  remote.failing_event = FUSE_Event_Rename;  // which the open file would get a hidden name by
  whole_files.GiveUp("/film");
  remote.failing_event = FailingFolder::kNone;
  CHECK(count() == 1);
  // The same call as before now deletes the file, because it was given up in between.
  whole_files.DeleteLeftovers("/");
  // Waits 1000 times 10 ms at most, which is 10 seconds.
  for (int i = 0; i < 1000 && count() > 0; ++i) usleep(10'000);  // the volume may just be closing it
  CHECK(count() == 0);
}

TEST_CASE("a file that is just being made isn't there as an empty one") {
  const tarn::platform::TempFolder place, folder;
  FailingFolder names;
  if (!names.Mount()) return;
  // The drive reaches its names through the mount, so its own work on them raises the events that
  // on_look hangs on.
  fs::create_directory_symlink(names.at, place.Host("names"));
  Remote remote(folder.Host().c_str(), place.Host(), true, 0);
  RemoteDrive drive(remote, place.Host(), "");
  REQUIRE(drive.Open() == "");
  const auto send = [&](int32_t event_id, std::vector<int64_t> values) {
    std::vector<int32_t> lengths(values.size());
    const auto count = static_cast<int32_t>(values.size());
    drive.OnVolumeEvent(event_id, Event(count, values.data(), lengths.data()));
    // The last slot is the one for the answer, which is why the calls below end with a 0.
    return values.back();
  };
  constexpr int64_t kMode = 0600;
  int64_t handle = 0;
  // Has the drive look after its remote in the very middle of the Create below, whenever it asks
  // for attributes among the names.
  names.SetOnLook([&] { drive.KeepInTouch(); });
  CHECK(send(FUSE_Event_Create, {Address("/letter"), kMode, Address(&handle), 0}) == 0);
  // Has to happen before the drive goes, as the function refers to it.
  names.SetOnLook(nullptr);
  CHECK_FALSE(fs::exists(folder.Host("letter")));
  CHECK(send(FUSE_Event_Release, {Address("/letter"), Address(&handle), 0, 0}) == 0);
  CHECK(drive.Close() == "");
}
