// What the driver asks for becomes FUSE-style operations, and their answers the driver's.
#include <doctest/doctest.h>

#include <cstring>

#include "ctlclass/fuse/application.h"
#include "platform/errors.h"
#include "platform/system/process.h"

using namespace tarn;
using platform::SystemError;

namespace {

// The first is the other two together: 0x120089 | 0x120116 = 0x12019F.
constexpr int32_t kReadWrite = 0x12019F, kReadOnly = 0x120089, kWriteOnly = 0x120116;

TarnEventFile File(const char16_t* name, int64_t context = 0) {
  return {name, 0, 0, context, 0};
}

}  // namespace

TEST_CASE("a file lives from its creation to its close") {
  FuseApplication application;
  TarnEvents& requests = application.Requests();
  std::string written;
  // The check on the path runs for every event, so the name has to arrive as UTF-8 each time, with
  // U+00FC as the bytes C3 BC.
  application.answer = [&](int32_t id, int64_t* v) {
    CHECK(std::string(At(v[0])) == "/d/\xC3\xBC.txt");
    switch (id) {
      case FUSE_Event_Create:
        // A regular file that its owner may read and write: octal 0100600. The 77 stored next is
        // the application's own value for the file; writing and releasing must bring it back.
        CHECK(v[1] == (0x8000 | 0x100 | 0x80));
        *At<int64_t>(v[2]) = 77;
        break;
      case FUSE_Event_Write:
        CHECK(*At<int64_t>(v[1]) == 77);
        CHECK(*At<int64_t>(v[3]) == 5);
        // The application takes only 3 of the 4 bytes. The request has to pass this on as a count
        // of 3 and not as an error.
        written.assign(At(v[4]), 3);  // of 4
        v[6] = 3;
        break;
      case FUSE_Event_Read:
        std::memcpy(At<char>(v[2]), "abc", 3);
        v[5] = 3;
        break;
      case FUSE_Event_Release:
        CHECK(*At<int64_t>(v[1]) == 77);
        // The 0x8002 that a read-write open gets in the table of opens below, with 0x100 added.
        CHECK(v[2] == (0x8000 | 0x100 | 0x2));
    }
    return 0;
  };
  TarnEventFile file = File(u"\\d\\\u00FC.txt");
  TarnEvents::Open open = {kReadWrite, 0x20, 0, 2, kReadWrite};
  int32_t result = -1;
  requests.FireCreateFile(&file, &open, &result);
  CHECK(result == 0);
  // The requests that follow are for this open file, so there is no use in going on without a
  // context.
  REQUIRE(file.file_context != 0);

  int64_t count = 0;
  char buffer[8] = {};
  requests.FireWriteFile(&file, 5, "wxyz", 4, &count, &result);
  CHECK(result == 0);
  CHECK(count == 3);
  CHECK(written == "wxy");
  requests.FireReadFile(&file, 0, buffer, 8, &count, &result);
  CHECK(result == 0);
  CHECK(std::string(buffer, count) == "abc");
  requests.FireSetAllocationSize(&file, 0,
                                 &result);  // an overwrite's first step; there is nothing to allocate
  requests.FireSetAllocationSize(&file, 4096, &result);
  requests.FireSetFileSize(&file, 10, &result);
  requests.FireFlushFile(file, &result);
  requests.FireCloseFile(&file, 0, &result);
  CHECK(result == 0);
  CHECK(file.file_context == 0);
  // Two allocation requests but one FAllocate: a size of 0 raises no event. Flushing the file
  // raises FSync, while closing it raises Flush and then Release.
  CHECK(application.TakeEvents() ==
        std::vector<int32_t>{FUSE_Event_Create, FUSE_Event_Write, FUSE_Event_Read, FUSE_Event_FAllocate,
                             FUSE_Event_Truncate, FUSE_Event_FSync, FUSE_Event_Flush, FUSE_Event_Release});
}

TEST_CASE("a file runs with no other's rights before it is its owner's") {
  // The 06000 part lets a program run with the rights of its file's owner and group. Until the
  // file is given to its owner these are the creating process's, so the bits may be there from the
  // start only if both user and group are its own already. For another user or another group the
  // file is made with 0755.
  constexpr uint32_t kMode = 06755, kUser = 4321;
  const uint32_t self = platform::GetCurrentUserId(), group = platform::GetCurrentGroupId();
  const struct {
    platform::FileOwner owner;
    int64_t first_mode;
  } cases[] = {{{kMode, self, group}, kMode}, {{kMode, kUser, group}, 0755}, {{kMode, self, kUser}, 0755}};
  for (const auto& c : cases) {
    CAPTURE(c.owner.user);
    FuseApplication application;
    int64_t mode = 0;
    application.answer = [&](int32_t id, const int64_t* v) {
      // The mask drops the file's type and keeps the permissions with the set-ID bits.
      if (id == FUSE_Event_Create) mode = v[FUSE_Create_Mode] & 07777;
      return 0;
    };
    TarnEvents::Open open = {};
    open.owner = c.owner;
    TarnEventFile file = {u"\\a"};
    int32_t result = 0;
    application.Requests().FireCreateFile(&file, &open, &result);
    CHECK(result == 0);
    CHECK(mode == c.first_mode);
    application.Requests().FireCloseFile(&file, 0, &result);
  }
}

TEST_CASE("what can't be given to its maker just now isn't made; where nothing is ever given away, it is") {
  constexpr int kNoRoom = -28, kNeverKept = -38;
  // An answer of -28 undoes the creation and becomes the request's error: a file is released
  // before it is unlinked, a folder is removed with RmDir. After -38 the file stays and the
  // request succeeds.
  const struct {
    int answer, error;
    int64_t attributes;
    std::vector<int32_t> events;
  } cases[] = {
      {kNoRoom, kNoRoom, 0x80, {FUSE_Event_Create, FUSE_Event_Chown, FUSE_Event_Release, FUSE_Event_Unlink}},
      {kNoRoom, kNoRoom, 0x10, {FUSE_Event_MkDir, FUSE_Event_Chown, FUSE_Event_RmDir}},
      {kNeverKept, 0, 0x80, {FUSE_Event_Create, FUSE_Event_Chown}},
  };
  for (const auto& c : cases) {
    CAPTURE(c.answer);
    FuseApplication application;
    application.answer = [&](int32_t id, int64_t* v) {
      if (id == FUSE_Event_Chown) v[FUSE_Chown_Result] = c.answer;
      return 0;
    };
    TarnEvents::Open open = {};
    open.attributes = static_cast<int32_t>(c.attributes);
    open.owner = platform::FileOwner{0600, 4321, 4321};
    TarnEventFile file = {u"\\a"};
    int32_t result = 0;
    application.Requests().FireCreateFile(&file, &open, &result);
    CHECK(result == c.error);
    // Looked at before the close, whose own events would otherwise be in the list.
    CHECK(application.TakeEvents() == c.events);
    application.Requests().FireCloseFile(&file, 0, &result);
  }
}

TEST_CASE("opens tell how the file is used, and keep the application's values for the next one") {
  // The access decides the lowest bits: 0 to read, 1 to write, 2 for both. An access of 0x80,
  // which asks for neither, opens as if to read.
  struct {
    int32_t access;
    int32_t flags;
  } cases[] = {{kReadOnly, 0x8000}, {kWriteOnly, 0x8001}, {kReadWrite, 0x8002}, {0x80, 0x8000}};
  for (auto& c : cases) {
    CAPTURE(c.access);
    FuseApplication application;
    int opens = 0;
    application.answer = [&](int32_t id, int64_t* v) {
      if (id != FUSE_Event_Open) return 0;
      CHECK(v[1] == c.flags);
      // The handler changes both values at the first open and expects them at the second: 0 and 0
      // the first time, then 1 and 5.
      CHECK(v[2] == opens);
      CHECK(*At<int64_t>(v[5]) == opens * 5);
      v[2] = 1;
      *At<int64_t>(v[5]) = 5;
      ++opens;
      return 0;
    };
    TarnEventFile file = File(u"\\a");
    TarnEvents::Open open = {c.access, 0x80, 0, 1, c.access};
    int32_t result = 0;
    application.Requests().FireOpenFile(&file, &open, &result);
    application.Requests().FireOpenFile(&file, &open, &result);
    CHECK(result == 0);
    // Two opens take two closes. The context has to outlive the first one and is cleared by the
    // second.
    application.Requests().FireCloseFile(&file, 0, &result);
    CHECK(file.file_context != 0);
    application.Requests().FireCloseFile(&file, 0, &result);
    CHECK(file.file_context == 0);
  }
}

TEST_CASE("a failed creation or open leaves nothing behind") {
  FuseApplication application;
  // Each event has its result in another place: Create in parameter 3, Open in 6, MkDir in 2.
  application.answer = [](int32_t id, int64_t* v) {
    if (id == FUSE_Event_Create) v[3] = -17;
    if (id == FUSE_Event_Open) v[6] = -13;
    if (id == FUSE_Event_MkDir) v[2] = -28;
    return 0;
  };
  TarnEventFile file = File(u"\\a");
  TarnEvents::Open open = {kReadWrite, 0, 0, 2, kReadWrite};
  int32_t result = 0;
  application.Requests().FireCreateFile(&file, &open, &result);
  CHECK(result == SystemError::kAlreadyExists);
  application.Requests().FireOpenFile(&file, &open, &result);
  CHECK(result == SystemError::kAccessDenied);
  // With this attribute the same request makes a folder and raises MkDir in place of Create.
  open.attributes = 0x10;
  application.Requests().FireCreateFile(&file, &open, &result);
  // -17 and -13 were turned into system errors above; -28 reaches the caller as it is, and is also
  // kept as the last error with its text.
  CHECK(result == -28);
  CHECK(application.Object().Core().LastErrorCode() == -28);
  CHECK(std::string(application.Object().Core().LastErrorText()) == "The disk is full.");
  CHECK(file.file_context == 0);
}

TEST_CASE("a handler that fails its event fails the request, whatever its result says") {
  FuseApplication application;
  // Every event but Error fails by its return value, while the result parameters stay untouched.
  // The returned number has to win over them.
  application.answer = [](int32_t id, int64_t*) { return id == FUSE_Event_Error ? 0 : 1117; };
  TarnEventFile file = File(u"\\a");
  int64_t count = 0;
  int32_t result = 0;
  application.Requests().FireWriteFile(&file, 0, "x", 1, &count, &result);
  CHECK(result == 1117);
  CHECK(count == 0);
  application.Requests().FireDeleteFile(&file, &result);
  CHECK(result == 1117);
}

TEST_CASE("there are no named streams") {
  FuseApplication application;
  // One name with a stream for all the requests. Creating, opening and reading fail, the question
  // for information finds nothing, and deleting succeeds without doing anything. The application
  // hears of none of them, as the last check shows.
  TarnEventFile file = File(u"\\a:s");
  TarnEvents::Open open = {kReadWrite, 0, 0, 2, kReadWrite};
  TarnEvents::Information information;
  int64_t count = 0;
  int32_t result = 0;
  application.Requests().FireCreateFile(&file, &open, &result);
  CHECK(result == SystemError::kInvalidParameter);
  application.Requests().FireOpenFile(&file, &open, &result);
  CHECK(result == SystemError::kInvalidParameter);
  application.Requests().FireReadFile(&file, 0, nullptr, 0, &count, &result);
  CHECK(result == SystemError::kUnsupportedType);
  application.Requests().FireGetFileInfo(file.name, 0, &information, &result);
  CHECK(result == 0);
  CHECK(information.exists == 0);
  application.Requests().FireDeleteFile(&file, &result);
  CHECK(result == 0);
  CHECK(application.events.empty());
}

TEST_CASE("attributes travel both ways") {
  // 0x8000 is a file and 0x4000 a folder; 0x180 lets the owner read and write, 0x100 only read.
  // Without the owner's right to write, the read-only attribute 0x1 appears: alone for a file, and
  // added to a folder's 0x10 as 0x11.
  struct {
    int32_t mode;
    uint32_t attributes;
  } cases[] = {{0x8000 | 0x180, 0x80}, {0x8000 | 0x100, 0x1}, {0x4000 | 0x180, 0x10}, {0x4000 | 0x100, 0x11}};
  for (auto& c : cases) {
    CAPTURE(c.mode);
    FuseApplication application;
    application.answer = [&](int32_t, int64_t* v) {
      *At<int64_t>(v[2]) = 65537;
      v[3] = c.mode;
      *At<int64_t>(v[7]) = 1000;
      // Each time gets its parameter's number as its value, so that two mixed up would show.
      // Parameter 10 serves for both creation and change.
      for (int i = 8; i < 11; ++i) *At<int64_t>(v[i]) = i;
      return 0;
    };
    TarnEvents::Information information;
    int32_t result = -1;
    application.Requests().FireGetFileInfo(u"\\a", 0, &information, &result);
    CHECK(result == 0);
    CHECK(information.exists == 1);
    CHECK(information.attributes == c.attributes);
    CHECK(information.file_id == 65537);
    CHECK(information.size == 1000);
    CHECK(information.times.last_access == 8);
    CHECK(information.times.last_write == 9);
    CHECK(information.times.creation == 10);
    CHECK(information.times.change == 10);
  }

  // Read-only takes the right to write from all: 0664 becomes 0444. Lifting it gives that right
  // back to the owner alone: 0454 becomes 0654. A file that is writable already gets no Chmod, and
  // attributes of 0 ask for no change, even where the file is read-only.
  struct {
    int64_t attributes;
    int32_t mode_before;
    int32_t mode;  // 0: not asked for
  } changes[] = {{0x21, 0100664, 0100444}, {0x80, 0100454, 0100654}, {0x80, 0100600, 0}, {0, 0100400, 0}};
  for (auto& c : changes) {
    CAPTURE(c.attributes);
    FuseApplication application;
    int64_t mode = 0;
    application.answer = [&](int32_t id, int64_t* v) {
      if (id == FUSE_Event_GetAttr) v[3] = c.mode_before;
      if (id == FUSE_Event_Chmod) mode = v[2];
      // Of the four times in the request the second and the third reach the application; a time of
      // 0 is passed on as 0.
      if (id == FUSE_Event_UTime) CHECK(*At<int64_t>(v[2]) == 22);
      if (id == FUSE_Event_UTime) CHECK(*At<int64_t>(v[3]) == 0);
      return 0;
    };
    TarnEventFile file = File(u"\\a");
    int32_t result = -1;
    application.Requests().FireSetFileAttributes(&file, {11, 22, 0, 44}, c.attributes, 6, &result);
    CHECK(result == 0);
    CHECK(mode == c.mode);
  }
}

TEST_CASE("names are looked up, deleted and moved") {
  FuseApplication application;
  application.answer = [](int32_t id, int64_t* v) {
    // "/d" is the only folder, with mode 0x41ED, octal 040755. It is also the one that Access
    // refuses.
    const bool is_folder = std::string(At(v[0])) == "/d";
    if (id == FUSE_Event_Access) v[2] = is_folder ? -13 : 0;
    if (id == FUSE_Event_GetAttr) v[3] = is_folder ? 0x41ED : 0x81A4;
    if (id == FUSE_Event_GetAttr && std::string(At(v[0])) == "/gone") v[11] = -2;
    if (id == FUSE_Event_Rename) CHECK(std::string(At(v[1])) == "/e/f");
    return 0;
  };
  TarnEvents& requests = application.Requests();
  TarnEventFile folder = File(u"\\d"), file = File(u"\\a"), gone = File(u"\\gone");
  int32_t can_be_deleted = 1, result = -1;
  requests.FireCanFileBeDeleted(&folder, &can_be_deleted, &result);
  CHECK(can_be_deleted == 0);
  CHECK(result == SystemError::kAccessDenied);
  requests.FireCanFileBeDeleted(&file, &can_be_deleted, &result);
  CHECK(can_be_deleted == 1);
  CHECK(result == 0);
  // Drops the events of the two questions above, so that the list below holds only the deletions
  // and the move.
  application.events.clear();

  requests.FireDeleteFile(&folder, &result);
  requests.FireDeleteFile(&file, &result);
  CHECK(result == 0);
  requests.FireDeleteFile(&gone, &result);
  CHECK(result == SystemError::kFileNotFound);
  requests.FireRenameOrMoveFile(&file, u"\\e\\f", true, &result);
  CHECK(result == 0);
  // A deletion first asks for the attributes, to choose between RmDir and Unlink. The third
  // GetAttr is the one for "/gone": it fails, so no deletion follows it. The move raises Rename
  // without asking first.
  CHECK(application.TakeEvents() == std::vector<int32_t>{FUSE_Event_GetAttr, FUSE_Event_RmDir,
                                                         FUSE_Event_GetAttr, FUSE_Event_Unlink,
                                                         FUSE_Event_GetAttr, FUSE_Event_Rename});
  requests.FireRenameOrMoveFile(&file, u"\\e:f", true, &result);
  CHECK(result == SystemError::kInvalidName);

  TarnEvents::Information information;
  // Not finding a file is no error when only its information is wanted, unlike when it is to be
  // deleted.
  requests.FireGetFileInfo(u"\\gone", 0, &information, &result);
  CHECK(result == 0);
  CHECK(information.exists == 0);
}

TEST_CASE("a file gets only a free name, unless the application knows no flags") {
  FuseApplication application;
  TarnEventFile file = File(u"\\a");
  for (const int32_t answer : {-17, -22}) {
    std::vector<int64_t> flags;
    int32_t result = -1;
    application.answer = [&](int32_t, int64_t* v) {
      flags.push_back(v[FUSE_Rename_Flags]);
      // Only a rename with flags is refused; one without them succeeds. So for -22 the second try,
      // with flags of 0, decides the request, while -17 is final and there is no second try.
      v[FUSE_Rename_Result] = v[FUSE_Rename_Flags] != 0 ? answer : 0;
      return 0;
    };
    application.Requests().FireRenameOrMoveFile(&file, u"\\e\\f", false, &result);
    const bool is_known = answer == -17;
    CHECK(result == (is_known ? SystemError::kAlreadyExists : 0));
    CHECK(flags == (is_known ? std::vector<int64_t>{1} : std::vector<int64_t>{1, 0}));
  }
}

TEST_CASE("the volume answers for its size and label, and refuses a new one") {
  FuseApplication application;
  application.answer = [](int32_t id, int64_t* v) {
    if (id == FUSE_Event_StatFS) {
      *At<int64_t>(v[1]) = 4096;
      *At<int64_t>(v[2]) = int64_t{1} << 40;
      *At<int64_t>(v[3]) = 3;
    }
    return 0;
  };
  TarnEvents& requests = application.Requests();
  int64_t total = 0, available = 0;
  int32_t result = -1;
  requests.FireGetVolumeSize(&total, &available, &result);
  CHECK(result == 0);
  // The sizes come out in units of 512 bytes: a block of 4096 is 8 of them, so 2^40 blocks give
  // 2^43, and 3 available ones give 24.
  CHECK(total == int64_t{1} << 43);
  CHECK(available == 24);

  CHECK(application.Set("WindowsVolumeLabel=Caf\xC3\xA9") == 0);
  CHECK(application.Ask("WindowsVolumeLabel") == "Caf\xC3\xA9");
  char16_t buffer[4] = {};
  // The label has four letters but there is room for 3, so it is cut. The fourth unit of the
  // buffer stays 0 and ends the text.
  TarnEventText label = {buffer, 3, 0};
  requests.FireGetVolumeLabel(&label, &result);
  CHECK(label.length == 3);
  CHECK(std::u16string(buffer) == u"Caf");
  requests.FireSetVolumeLabel(u"other", &result);
  CHECK(result == SystemError::kNotSupported);
}

TEST_CASE("ranges are locked and unlocked") {
  // An exclusive lock is of type 1, a shared one of type 0, and unlocking of type 2. The command
  // is 6 if the lock must be had at once and 7 otherwise, also for unlocking.
  struct {
    bool unlocks;
    int32_t exclusive, at_once;
    int32_t type, command;
  } cases[] = {{false, 1, 0, 1, 7}, {false, 0, 1, 0, 6}, {true, 0, 0, 2, 7}};
  for (auto& c : cases) {
    CAPTURE(c.type);
    FuseApplication application;
    application.answer = [&](int32_t id, int64_t* v) {
      CHECK(id == FUSE_Event_Lock);
      CHECK(v[2] == c.type);
      CHECK(*At<int64_t>(v[3]) == 100);
      CHECK(*At<int64_t>(v[4]) == 8);
      CHECK(v[5] == c.command);
      // Refuses each request, to see that the application's answer gets through from unlocking as
      // well as from locking.
      v[8] = -16;
      return 0;
    };
    TarnEventFile file = File(u"\\a");
    TarnEvents::Lock lock = {100, 8, 0, c.exclusive, c.at_once};
    int32_t result = 0;
    if (c.unlocks)
      application.Requests().FireUnlockFile(&file, lock, &result);
    else
      application.Requests().FireLockFile(&file, lock, &result);
    CHECK(result == SystemError::kBusy);
  }
}

TEST_CASE("what has no operation does not seem done") {
  FuseApplication application;
  TarnEventFile file = File(u"\\a");
  TarnEvents::Control control;
  // Both start as 0, so a request that left its result alone would look like a success and fail
  // the checks.
  int32_t zeroed = 0, controlled = 0;
  application.Requests().FireZeroizeFileRange(&file, 0, 10, &zeroed);
  application.Requests().FireFsctl(file, &control, &controlled);
  CHECK(zeroed == SystemError::kInvalidFunction);
  CHECK(controlled == SystemError::kInvalidFunction);
}
