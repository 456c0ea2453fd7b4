// Who may do what with a mounted file.
#include <sys/xattr.h>

#include <algorithm>
#include <atomic>
#include <string_view>
#include <thread>

#include "at_folder.h"
#include "platform/system/security.h"

using namespace tarn;

namespace {

constexpr unsigned kUser = 4321, kOther = 4322;

// Gives 0 on failure as well, so callers compare it with permissions that aren't 0.
unsigned ModeOf(const std::string& path) {
  struct stat status = {};
  return stat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

// The answer of an application whose files have other permissions than the volume's sample keeps.
bool AnswerOwner(Event& event, unsigned mode) {
  // Owner and group are both 0, so for kUser the last digit of the mode decides: 0644 lets him
  // read and 0600 doesn't.
  const platform::OwnerDescriptor descriptor = platform::MakeSecurityDescriptor({mode, 0, 0});
  std::ranges::copy(descriptor, event.Buffer(TARN_GetFileSecurity_SecurityDescriptor));
  event.Set(TARN_GetFileSecurity_DescriptorLength, static_cast<int64_t>(descriptor.size()));
  return true;
}

// 0, or an error. It has been told already when this returns, unless the kernel holds it up.
int32_t TellOf(AtFolder& volume, const char* path, int64_t action, const char* new_path = "") {
  constexpr int64_t kSynchronous = 1;
  return volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                            {Address(path), action, Address(new_path), kSynchronous});
}

constexpr int64_t kRemoved = 2, kModified = 3, kRenamed = 7;

}  // namespace

TEST_CASE("a file whose owner can't be read just now isn't everybody's") {
  AtFolder volume;
  std::atomic<bool> fails{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_GetFileSecurity || !fails) return false;
    event.Answer(TarnConnect_Error_AccessDenied);
    return true;
  };
  if (geteuid() != 0 || !volume.Mount()) return;
  REQUIRE(TryOpen(volume / "private", O_CREAT | O_WRONLY, 0600) == 0);
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);  // what was known is forgotten
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  // Only now, when nothing is remembered, so that the answer must come from the failing event.
  fails = true;
  struct stat status;
  CHECK(stat((volume / "private").c_str(), &status) == -1);
  // The application's refusal has to reach the program, and not some permissions made up in its
  // place.
  CHECK(errno == EACCES);
  fails = false;
  // The failure mustn't be remembered either: once the owner can be read, the real permissions are
  // back.
  CHECK(ModeOf(volume / "private") == 0600);
}

TEST_CASE("a permission that is taken behind the volume counts once the kernel asks again") {
  // Once without and once with the volume's metadata cache.
  for (const bool is_kept : {false, true}) {
    CAPTURE(is_kept);
    AtFolder volume;
    std::atomic<unsigned> mode{0644};
    volume.on_event = [&](int32_t event_id, Event& event) {
      if (event_id != TARN_Event_GetFileSecurity || std::string_view(event.Text(0)) != "\\file") return false;
      return AnswerOwner(event, mode);
    };
    if (geteuid() != 0 || !volume.Mount()) return;
    const auto lifetime = Address("UnusedMetadataLifetime=50");
    REQUIRE(volume.volume.Call(TARN_Method_Config, {lifetime}) == 0);
    TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MetadataCacheEnabled, 0, is_kept, 0);
    const std::string file = volume / "file";
    REQUIRE(TryOpen(file, O_CREAT | O_WRONLY, mode) == 0);
    // He gets in first, so that the old permission is known when it is taken away.
    AsUser(kUser, [&] { CHECK(IsSoon([&] { return TryOpen(file, O_RDONLY) == 0; })); });
    mode = 0600;
    // Nobody tells the volume of the change here. The attempts are repeated until it is noticed.
    AsUser(kUser, [&] { CHECK(IsSoon([&] { return TryOpen(file, O_RDONLY) == EACCES; })); });
  }
}

TEST_CASE(
    "what is added to an open file behind the volume is seen once that is told, also where files have "
    "owners") {
  AtFolder volume;
  std::atomic<int64_t> added{0};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_GetFileSecurity) return AnswerOwner(event, 0755);
    if (event_id != TARN_Event_GetFileInfo || std::string_view(event.Text(0)) != "\\file") return false;
    // The sample files fill in the size they have, 4, to which the 96 are then added to make the
    // 100 that are checked.
    volume.files.Handle(event_id, event);
    event.Int64(TARN_GetFileInfo_Size) += added;
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "file") << "text";
  // Stays open to the end of the test, so the new size has to reach a file that is in use.
  const std::ifstream opened(volume / "file");
  added = 96;
  CHECK(TellOf(volume, "\\file", kModified) == 0);
  CHECK(std::filesystem::file_size(volume / "file") == 100);
}

TEST_CASE("a permission that is taken behind the volume counts for the name of which that was told") {
  AtFolder volume;
  std::atomic<unsigned> mode{0644};
  volume.on_event = [&](int32_t event_id, Event& event) {
    // Leaves the root alone and answers for every other name, so both names of the file change
    // together.
    if (event_id != TARN_Event_GetFileSecurity || std::string_view(event.Text(0)) == "\\") return false;
    return AnswerOwner(event, mode);
  };
  if (geteuid() != 0 || !volume.Mount({TARN_Property_UseHardLinks})) return;
  REQUIRE(TryOpen(volume / "file", O_CREAT | O_WRONLY, mode) == 0);
  std::filesystem::create_hard_link(volume / "file", volume / "other");
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);  // what was known is forgotten
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  // After the remount the file is first found by this name, while the change is told of the other.
  AsUser(kUser, [&] { CHECK(TryOpen(volume / "other", O_RDONLY) == 0); });
  // Before the notice, so that whoever asks because of it gets the new answer.
  mode = 0600;
  CHECK(TellOf(volume, "\\file", kModified) == 0);
  AsUser(kUser, [&] { CHECK(TryOpen(volume / "file", O_RDONLY) == EACCES); });
}

TEST_CASE("a permission that is taken behind the volume counts where an open file was moved to") {
  AtFolder volume;
  std::atomic<unsigned> mode{0644};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_GetFileSecurity || std::string_view(event.Text(0)) == "\\") return false;
    return AnswerOwner(event, mode);
  };
  if (geteuid() != 0 || !volume.Mount()) return;
  const int opened = open((volume / "one").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, mode.load());
  // The first two parameters are the old name and the new one. The event goes straight to the
  // sample files, so the move takes place without the mount's knowledge until it is told.
  int64_t values[6] = {Address("\\one"), Address("\\two")};
  int32_t lengths[6] = {};
  volume.files.Handle(TARN_Event_RenameOrMoveFile, Event(6, values, lengths));
  CHECK(TellOf(volume, "\\one", kRenamed, "\\two") == 0);
  struct stat status;
  // The open file has to have survived the move before its permissions are changed.
  CHECK(fstat(opened, &status) == 0);
  mode = 0600;
  // Names the new place only, and must still reach the file that was opened by the old one.
  CHECK(TellOf(volume, "\\two", kModified) == 0);
  AsUser(kUser, [&] { CHECK(TryOpen(volume / "two", O_RDONLY) == EACCES); });
  close(opened);
}

TEST_CASE("a permission that is taken behind the volume counts while something is made in another folder") {
  AtFolder volume;
  std::atomic<unsigned> mode{0644};
  // Hold the creation up: the handler raises is_making and stays until may_end. Waiting on an
  // atomic returns at once if the value has changed already, so it doesn't matter who comes first.
  std::atomic<bool> is_making{false}, may_end{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    const auto is_of = [&](int32_t id, const char* path) {
      return event_id == id && std::string_view(event.Text(0)) == path;
    };
    if (is_of(TARN_Event_CreateFile, "\\busy\\new")) {
      is_making = true;
      is_making.notify_one();
      may_end.wait(false);
    }
    // The descriptor is written only if the event and the path both match, as the second half
    // isn't evaluated otherwise.
    return is_of(TARN_Event_GetFileSecurity, "\\file") && AnswerOwner(event, mode);
  };
  if (geteuid() != 0 || !volume.Mount()) return;
  REQUIRE(TryOpen(volume / "file", O_CREAT | O_WRONLY, mode) == 0);
  REQUIRE(mkdir((volume / "busy").c_str(), 0755) == 0);
  // Makes the old permission known before it is taken.
  AsUser(kUser, [&] { CHECK(TryOpen(volume / "file", O_RDONLY) == 0); });
  std::thread maker([&] { CHECK(TryOpen(volume / "busy/new", O_CREAT | O_WRONLY) == 0); });
  is_making.wait(false);
  // Concerns the folder in which the creation is still going on. The next notice, of a file
  // elsewhere, mustn't have to wait behind it.
  CHECK(TellOf(volume, "\\busy\\old", kRemoved) == 0);  // the kernel holds that up
  mode = 0600;
  CHECK(TellOf(volume, "\\file", kModified) == 0);
  AsUser(kUser, [&] { CHECK(IsSoon([&] { return TryOpen(volume / "file", O_RDONLY) == EACCES; })); });
  // Needed before the join, since the maker can't end while its handler waits.
  may_end = true;
  may_end.notify_one();
  maker.join();
}

TEST_CASE(
    "a permission that is taken by a name which came behind the volume counts for the file's first one") {
  AtFolder volume;
  std::atomic<unsigned> mode{0644};
  volume.on_event = [&](int32_t event_id, Event& event) {
    const std::string_view name = event_id == TARN_Event_GetFileInfo ? event.Text(0) : "";
    if (event_id == TARN_Event_GetFileSecurity && std::string_view(event.Text(0)) != "\\")
      return AnswerOwner(event, mode);
    if (name != "\\link") return false;
    // The sample keeps nothing called \link, so the question is turned into one for \file. What
    // that fills in is then corrected to two names, with "link" as this one's own.
    event.Set(TARN_GetFileInfo_FileName, Address("\\file"));
    volume.files.Handle(event_id, event);
    event.Set(TARN_GetFileInfo_HardLinkCount, 2);
    event.SetText(TARN_GetFileInfo_RealFileName, "link");
    return true;
  };
  if (geteuid() != 0 || !volume.Mount({TARN_Property_UseHardLinks})) return;
  REQUIRE(TryOpen(volume / "file", O_CREAT | O_WRONLY, mode) == 0);
  AsUser(kUser, [&] { CHECK(TryOpen(volume / "file", O_RDONLY) == 0); });
  mode = 0600;
  // The mount hasn't met this name before. It has to find out that it belongs to a file known as
  // \file, and drop what it knows of that.
  CHECK(TellOf(volume, "\\link", kModified) == 0);
  AsUser(kUser, [&] { CHECK(IsSoon([&] { return TryOpen(volume / "file", O_RDONLY) == EACCES; })); });
}

TEST_CASE("a file that can't be written can't be by who has it open to read either") {
  AtFolder volume;
  std::atomic<bool> is_written{true};
  volume.on_event = [&](int32_t event_id, Event& event) {
    constexpr int64_t kWriteData = 2;
    // Refuses an open that asks for writing, whatever else it asks for, and lets reading through.
    const bool is_refused = event_id == TARN_Event_OpenFile && !is_written &&
                            (event.Int(TARN_OpenFile_DesiredAccess) & kWriteData) != 0;
    if (is_refused) event.Answer(TarnConnect_Error_AccessDenied);
    return is_refused;
  };
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  std::ofstream(file) << "text";
  is_written = false;
  // The writer above may still be closing, so the refusal is waited for before the test relies on
  // it.
  REQUIRE(IsSoon([&] { return TryOpen(file, O_RDWR) == EACCES; }));
  const int reader = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  REQUIRE(reader >= 0);
  // While the reader has the file open, neither an open for writing nor a truncation may pass by
  // way of his handle.
  CHECK(TryOpen(file, O_RDWR) == EACCES);
  CHECK(truncate(file.c_str(), 0) == -1);
  CHECK(ReadAll(file) == "text");
  close(reader);
  is_written = true;
  CHECK(IsSoon([&] { return TryOpen(file, O_RDWR) == 0; }));
}

TEST_CASE("a file whose every open is routed still has an owner, and can be changed and deleted") {
  AtFolder volume;
  const std::string real = volume.folder.Host("real"), file = volume / "file";
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_OpenFile || std::string_view(event.Text(0)) != "\\file") return false;
    // The address of the event's own field, so that the call can put the reference to the real
    // file there. If routing fails, the handler returns false.
    const int64_t file_ref = Address(&event.Int64(TARN_OpenFile_FileRef));
    return volume.volume.Call(TARN_Method_RouteToFile, {file_ref, Address(real.c_str()), 0}) == 0;
  };
  if (!volume.Mount()) return;
  REQUIRE(TryOpen(file, O_CREAT | O_WRONLY, 0640) == 0);
  REQUIRE(volume.volume.Call(TARN_Method_UnmountMedia, {1}) == 0);  // what was known is forgotten
  REQUIRE(volume.volume.Call(TARN_Method_MountMedia, {0}) == 0);
  // Made only now, after the file in the volume, so the permissions checked next can't have been
  // taken from it at creation.
  std::ofstream(real) << "real";
  CHECK(ModeOf(file) == 0640);
  CHECK(ReadAll(file) == "real");
  CHECK(chmod(file.c_str(), 0600) == 0);
  CHECK(unlink(file.c_str()) == 0);
}

TEST_CASE("a second folder lets others in, also while files come in the first") {
  // Several times, as it depends on how the two folders' work happens to overlap.
  for (int i = 0; i < 5; ++i) {
    AtFolder volume;
    const std::string other = volume.folder.Host("other");
    if (geteuid() != 0 || !volume.Mount()) return;
    REQUIRE(volume.MountAgain(other));
    REQUIRE(TryOpen(volume / "file", O_CREAT | O_WRONLY) == 0);
    AsUser(kUser, [&] { CHECK(access((other + "/file").c_str(), F_OK) == 0); });
  }
}

TEST_CASE("only its owner may change a file's descriptor, and give it to nobody") {
  AtFolder volume;
  if (geteuid() != 0 || !volume.Mount({TARN_Property_UseExtendedAttributes})) return;
  const std::string file = volume / "file";
  REQUIRE(TryOpen(file, O_CREAT | O_WRONLY) == 0);
  REQUIRE(chown(file.c_str(), kUser, kUser) == 0);
  // Everybody may write the file's contents, so what is refused below is refused for want of
  // ownership and not of write permission.
  REQUIRE(chmod(file.c_str(), 0666) == 0);
  // A stranger may change nothing. The owner may change the mode but give away neither owner nor
  // group. The superuser may do both, and comes last because the file then belongs to kOther.
  struct {
    unsigned user;
    platform::FileOwner given;
    int error;
  } cases[] = {
      {kOther, {0600, kOther, kOther}, EPERM}, {kUser, {0600, kOther, kUser}, EPERM},
      {kUser, {0600, kUser, kOther}, EPERM},   {kUser, {0640, kUser, kUser}, 0},
      {0, {0604, kOther, kOther}, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.user);
    CAPTURE(c.given.user);
    const platform::OwnerDescriptor descriptor = platform::MakeSecurityDescriptor(c.given);
    int error = 0;
    AsUser(c.user, [&] {
      if (setxattr(file.c_str(), "user.tarn.security", descriptor.data(), descriptor.size(), 0) != 0)
        error = errno;
    });
    CHECK(error == c.error);
    // Compared without waiting. After a refusal there is nothing to compare, as the file keeps
    // what it had.
    if (error == 0) CHECK(ModeOf(file) == c.given.mode);  // the kernel knows at once
  }
  CHECK(setxattr(file.c_str(), "user.tarn.security", "", 0, 0) == -1);  // it would be everybody's
}

TEST_CASE("a program is known by its process, whichever of its threads asks") {
  AtFolder volume;
  std::atomic<int64_t> asking{0};
  volume.on_event = [&](int32_t event_id, Event&) {
    int64_t values[1] = {};
    int32_t lengths[1] = {};
    // Asked within the event, on its thread, as the question is about the program that caused it.
    if (event_id == TARN_Event_CreateFile)
      TarnConnect_TARN_Do(volume.volume.Object(), TARN_Method_GetOriginatorProcessId, 0, values, lengths,
                          nullptr);
    if (event_id == TARN_Event_CreateFile) asking = values[0];
    return false;
  };
  if (!volume.Mount()) return;
  auto try_open = [&] {
    int error = 0;
    // A thread of its own has another thread ID than the process, so only an answer that names the
    // process equals getpid().
    std::thread([&] { error = TryOpen(volume / "file", O_CREAT | O_RDWR, 0666); }).join();
    return error;
  };
  CHECK(try_open() == 0);
  CHECK(asking == getpid());
  // Bars this very process, and the thread that then tries must be barred with it.
  CHECK(volume.volume.Call(TARN_Method_AddDeniedProcess, {0, getpid(), 1, -1}) == 0);
  CHECK(TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_ProcessRestrictionsEnabled, 0, 1, 0) == 0);
  CHECK(try_open() == EACCES);
}

TEST_CASE("an application that is asked to change a file's owner may change others itself") {
  constexpr int kFiles = 300;
  AtFolder volume;
  if (!volume.Mount()) return;
  const auto name = [&](int i) { return volume / std::to_string(i).c_str(); };
  // Up to and including kFiles: file 0 for the request from outside, and 300 for the handler.
  for (int i = 0; i <= kFiles; ++i) REQUIRE(TryOpen(name(i), O_CREAT | O_WRONLY, 0600) == 0);
  std::atomic<bool> is_first{true};
  volume.on_event = [&](int32_t event_id, Event&) {
    // Each inner chmod raises the same event again. Only the first goes round the loop, or every
    // one would start 300 more.
    if (event_id == TARN_Event_SetFileSecurity && is_first.exchange(false))
      for (int i = 1; i <= kFiles; ++i) CHECK(chmod(name(i).c_str(), 0640) == 0);
    return false;
  };
  // Returns once the handler has done its 300 changes, each of which needs an answer while this
  // request is still open.
  CHECK(chmod(name(0).c_str(), 0640) == 0);
}
