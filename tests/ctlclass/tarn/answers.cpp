// What an application answers, as programs on a mounted folder get it.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "ctlclass/tarn/mounted.h"
#include "platform/files/temp_folder.h"

namespace {

// A volume in either style whose only file, "file", can't be opened: `answer` says why.
struct Refusing {
  static constexpr const char* kProduct = "{2E9C1B7F-64D3-4A05-8F1E-B3A7D5C86012}";

  tarn::platform::TempFolder folder;
  std::atomic<int32_t> answer{0};

  static bool HasMounted(int error) {
    if (error != 0) MESSAGE("no mount here: " << error);
    return error == 0;
  }
  int Open(const char* name = "file", int flags = O_RDONLY) {
    int file = open(folder.Host(name).c_str(), flags, 0666);
    int error = file < 0 ? errno : 0;
    if (file >= 0) close(file);
    return error;
  }
};

struct RefusingTarn : Refusing {
  Volume volume{&OnEvent, this};

  bool Mount() { return HasMounted(volume.Mount(kProduct, folder.Host().c_str())); }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* self = reinterpret_cast<RefusingTarn*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    const bool is_open = event_id == TARN_Event_OpenFile || event_id == TARN_Event_CreateFile;
    if (!is_open && event_id != TARN_Event_GetFileInfo) return 0;
    std::string_view name = event.Text(0);
    if (is_open && name != "\\") event.Answer(self->answer);
    if (is_open) return 0;
    const bool exists = name == "\\" || name == "\\file";
    event.Set(TARN_GetFileInfo_FileExists, exists);
    if (!exists) event.Answer(-ENOENT);
    event.Int64(TARN_GetFileInfo_Attributes) = name == "\\" ? TARN_Attribute_Folder : TARN_Attribute_Normal;
    return 0;
  }
};

struct RefusingFuse : Refusing {
  std::atomic<int> opens_to_read{0};  // alone
  void* volume = TarnConnect_FUSE_Create(&OnEvent, Address(this), nullptr, 0);

  bool Mount() {
    REQUIRE(Call(FUSE_Method_Initialize, kProduct) == 0);
    return HasMounted(Call(FUSE_Method_Mount, folder.Host().c_str()));
  }
  ~RefusingFuse() { TarnConnect_FUSE_Destroy(volume); }

  int Call(int32_t method, const char* text) {
    int64_t values[] = {Address(text)};
    return TarnConnect_FUSE_Do(volume, method, 1, values, nullptr, nullptr);
  }

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* self = reinterpret_cast<RefusingFuse*>(static_cast<intptr_t>(user_data));
    Event event(count, values, lengths);
    if (event_id == FUSE_Event_Open) {
      self->opens_to_read += (event.Int(FUSE_Open_Flags) & O_ACCMODE) == O_RDONLY;
      event.Answer(self->answer);
    }
    if (event_id != FUSE_Event_GetAttr) return 0;
    std::string_view name = event.Text(FUSE_GetAttr_Path);
    if (name == "/file")
      event.Set(FUSE_GetAttr_Mode, 0100644);
    else if (name != "/")
      event.Answer(-ENOENT);
    return 0;
  }
};

}  // namespace

TEST_CASE("an error becomes the errno that the header promises") {
  constexpr struct {
    int32_t answer;
    int error;
  } kCases[] = {
      {TarnConnect_Error_InvalidFunction, EOPNOTSUPP},
      {TarnConnect_Error_PathNotFound, ENOENT},
      {TarnConnect_Error_AccessDenied, EACCES},
      {TarnConnect_Error_NotEnoughMemory, ENOMEM},
      {TarnConnect_Error_WriteProtected, EROFS},
      {TarnConnect_Error_SharingViolation, EBUSY},
      {TarnConnect_Error_LockViolation, EAGAIN},
      {TarnConnect_Error_NotSupported, EOPNOTSUPP},
      {TarnConnect_Error_InvalidParameter, EINVAL},
      {TarnConnect_Error_DiskFull, ENOSPC},
      {TarnConnect_Error_InvalidName, EINVAL},
      {TarnConnect_Error_DirectoryNotEmpty, ENOTEMPTY},
      {TarnConnect_Error_Busy, EBUSY},
      {TarnConnect_Error_AlreadyExists, EEXIST},
      {TarnConnect_Error_NameTooLong, ENAMETOOLONG},
      {TarnConnect_Error_NotADirectory, ENOTDIR},
      {TarnConnect_Error_IoDevice, EIO},
      {TarnConnect_Error_PrivilegeNotHeld, EPERM},
      {TarnConnect_Error_Timeout, ETIMEDOUT},
      {4321, EIO},
      {-ENOSYS, EOPNOTSUPP},
      {0, 0},
  };
  RefusingTarn refusing;
  if (!refusing.Mount()) return;
  for (const auto& c : kCases) {
    CAPTURE(c.answer);
    refusing.answer = c.answer;
    CHECK(refusing.Open() == c.error);
  }
}

TEST_CASE("a negative errno reaches the program, in both styles") {
  RefusingTarn tarn;
  RefusingFuse fuse;
  if (!tarn.Mount() || !fuse.Mount()) return;
  for (int error : {EPERM, EIO, ENOMEM, EACCES, EBUSY, EEXIST, EINVAL, ENOSPC, EROFS, ENOTEMPTY, ENAMETOOLONG,
                    EDQUOT, ETIMEDOUT}) {
    CAPTURE(error);
    tarn.answer = fuse.answer = -error;
    CHECK(tarn.Open() == error);
    CHECK(fuse.Open() == error);
  }
  tarn.answer = -ENOSPC;
  CHECK(tarn.Open("missing") == ENOENT);
  CHECK(tarn.Open("missing", O_RDWR | O_CREAT) == ENOSPC);  // the name is free
}

TEST_CASE("who may only read a file opens it for that, but not one that has just been replaced") {
  RefusingFuse volume;
  if (!volume.Mount()) return;
  for (const auto& [error, opens] : {std::pair(EACCES, 1), std::pair(ESTALE, 0)}) {
    volume.opens_to_read = 0;
    volume.answer = -error;
    CHECK(volume.Open() == error);
    CHECK(volume.opens_to_read == opens);
  }
}
