#include "platform/driver/kernel/helper.h"

#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>

#include "platform/error_words.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

constexpr const char* kProgram = "/usr/bin/fusermount3";

// fusermount3 offers to wait itself, but looks into the folder before it frees it, as the superuser, who sees nothing of what
// another user mounts for himself; and it would free the folder of the next volume there. Only a dead one has no file system
// to ask; its attributes the kernel still knows.
// A log-out or a service's end signals all processes, and the folder is to be freed after that.
constexpr const char* kGuard = R"(trap '' HUP INT QUIT TERM
cd /
read -r order
case $order in
  unmount) ;;
  leave) exit ;;
  *) ! /usr/bin/stat -f -- "$0" >/dev/null 2>&1 || exit ;;
esac
exec /usr/bin/fusermount3 -u -q -z -- "$0")";

std::string ReadAll(ChildProcess& program) {
  std::string text(4096, '\0');
  size_t read = 0;
  static_cast<void>(program.Read(text.data(), text.size(), &read));
  text.resize(read);
  while (text.ends_with('\n')) text.pop_back();
  return text;
}

// The superuser, as whom the program works, sees nothing of what another user mounts for himself.
bool IsInPrivateDrive(const std::string& folder, const std::string& words) {
  constexpr long kFuse = 0x65735546;
  struct statfs status;
  return words.ends_with("Permission denied") && statfs(folder.c_str(), &status) == 0 &&
         status.f_type == kFuse;
}

}  // namespace

int MountByHelper(const std::string& folder, const std::string& options, int* device) {
  ChildProcess program;
  if (int error = program.CreatePipes()) return error;
  program.AddVariable("_FUSE_COMMFD=0");  // where it sends the device
  if (int error = program.Start(kProgram, {"-o", options, "--", folder}))
    return FailWithWords(SystemError::kAccessDenied, std::string(kProgram) + ": " + ErrorMessage(error));
  *device = program.ReceiveFile();
  if (*device >= 0) return 0;
  std::string words = ReadAll(program);
  if (IsInPrivateDrive(folder, words))
    words += ". Nothing can be mounted inside a drive that only its owner sees.";
  return FailWithWords(SystemError::kAccessDenied, words);
}

void UnmountByHelper(const std::string& folder) {
  ChildProcess program;
  static_cast<void>(program.Start(kProgram, {"-u", "-q", "-z", "--", folder}));
}

int FolderGuard::Start(const std::string& folder) {
  if (access(kProgram, X_OK) != 0) return ErrorFromErrno(errno);
  int error = program_.CreatePipes();
  if (error == 0) error = program_.StartOnItsOwn("/bin/sh", {"-c", kGuard, folder});
  is_there_ = error == 0;
  return error;
}

bool FolderGuard::Unmount() {
  return End("unmount\n");
}

void FolderGuard::Dismiss() {
  End("leave\n");
}

bool FolderGuard::End(std::string_view order) {
  if (!std::exchange(is_there_, false) || program_.Write(order.data(), order.size()) != 0) return false;
  ReadAll(program_);  // until it has ended
  return true;
}

}  // namespace tarn::platform::driver
