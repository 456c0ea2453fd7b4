#include "platform/driver/kernel/helper.h"

#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>

#include "platform/error_words.h"
#include "platform/errors.h"
#include "platform/system/child_process.h"

namespace tarn::platform::driver {

namespace {

constexpr const char* kProgram = "/usr/bin/fusermount3";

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

int CheckHelper() {
  return access(kProgram, X_OK) == 0 ? 0 : ErrorFromErrno(errno);
}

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

}  // namespace tarn::platform::driver
