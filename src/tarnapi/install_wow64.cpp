#include "tarnapi/install_wow64.h"

#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/cabinet.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/privileges.h"
#include "drvsuplib/record_text.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/system/child_process.h"
#include "platform/system/random.h"
#include "tarnapi/install.h"

namespace tarn {

using platform::SystemError;

namespace {

struct RequestRecord {
  enum : size_t {
    kInstall = 0,
    kFlags = 4,
    kCabinetLength = 8,
    kDirectoryLength = 10,
    kProductLength = 12,
    kHasBus = 14,
    kModules = 16,
    kTexts = 20,
  };
};

bool FailStep(const char* step, int error) {
  DsLogCallFailure(step, error);
  return Fail(error);
}

// A folder of its own, deleted with all that is in it.
class PrivateFolder {
 public:
  ~PrivateFolder() {
    const int error = platform::GetLastError();
    if (!path_.empty()) (void)!DsDeleteDirectoryRecursively(path_);
    platform::SetLastError(error);
  }
  const std::u16string& path() const { return path_; }

  bool Create() {
    const std::u16string temporary = DsGetTempDirectory();
    if (temporary.empty()) return FailStep("GetTempPath", platform::GetLastError());
    uint16_t number = 0;
    if (!platform::RandomBytes(&number, sizeof number))
      return FailStep("GetTempFileName", SystemError::kInternalError);
    const std::string digits = std::to_string(number);
    const std::u16string path = temporary + u"\\trn" + std::u16string(digits.begin(), digits.end()) + u".tmp";
    if (int error = DsCreateDirectoryWithLimitedAccess(path)) return Fail(error);
    path_ = path;
    return true;
  }

 private:
  std::u16string path_;
};

// The length in bytes with the terminator; 0 for no text. False when it doesn't fit.
bool StoreLength(uint8_t* to, const std::u16string& text) {
  const size_t length = text.empty() ? 0 : (text.size() + 1) * sizeof(char16_t);
  if (length > UINT16_MAX) return false;
  StoreLittle(to, static_cast<uint16_t>(length));
  return true;
}

bool MakeRecord(const TarnHelperRequest& request, std::vector<uint8_t>* record) {
  constexpr size_t kTerminators = 3;
  const size_t characters = request.cabinet.size() + request.directory.size() + request.product_guid.size();
  record->assign(RequestRecord::kTexts + (characters + kTerminators) * sizeof(char16_t), 0);
  uint8_t* bytes = record->data();
  StoreLittle(bytes + RequestRecord::kInstall, uint32_t{request.install});
  StoreLittle(bytes + RequestRecord::kFlags, request.flags);
  if (!StoreLength(bytes + RequestRecord::kCabinetLength, request.cabinet) ||
      !StoreLength(bytes + RequestRecord::kDirectoryLength, request.directory) ||
      !StoreLength(bytes + RequestRecord::kProductLength, request.product_guid))
    return Fail(SystemError::kInvalidParameter);
  StoreLittle(bytes + RequestRecord::kHasBus, static_cast<uint16_t>((request.modules & kBusModule) != 0));
  StoreLittle(bytes + RequestRecord::kModules, request.modules);
  uint8_t* text = bytes + RequestRecord::kTexts;
  for (const std::u16string* each : {&request.cabinet, &request.directory, &request.product_guid}) {
    if (each->empty()) continue;
    StoreText(text, *each);
    text += (each->size() + 1) * sizeof(char16_t);
  }
  return true;
}

bool RunHelper(const std::u16string& program, const std::vector<uint8_t>& record, uint32_t* restart) {
  platform::ChildProcess helper;
  uint32_t answer = 0, exit_code = 0;
  size_t read = 0;
  std::string host_program;
  if (int error = platform::HostPath(program.c_str(), &host_program)) return Fail(error);
  if (int error = helper.CreatePipes()) return FailStep("CreatePipe", error);
  if (int error = helper.Start(host_program, {}, platform::ChildEnvironment::kOurs))
    return FailStep("CreateProcess", error);
  if (int error = helper.Write(record.data(), record.size())) return FailStep("WriteFile", error);
  helper.CloseInput();
  if (helper.Read(&answer, sizeof answer, &read) == 0 && read == sizeof answer) *restart |= answer;
  // What else it has to say is for nobody, but ending it for that would pass for a failure.
  for (char more[4096]; read > 0 && helper.Read(more, sizeof more, &read) == 0;) {
  }
  if (helper.Wait(&exit_code) != 0) return FailStep("WaitForSingleObject", SystemError::kInternalError);
  return exit_code == 0 || Fail(static_cast<int>(exit_code));
}

}  // namespace

bool TarnInstallWow64(const TarnHelperRequest& request, uint32_t* restart) {
  std::vector<uint8_t> record;
  PrivateFolder folder;
  if (!DsFileExists(request.cabinet)) return Fail(SystemError::kFileNotFound);
  if (!DsDoesUserHaveAdminRights()) return Fail(SystemError::kPrivilegeNotHeld);
  if (!MakeRecord(request, &record) || !folder.Create()) return false;
  const bool checks = !(request.flags & TarnInstallFlag::kSkipSignerCheck);
  if (!DsExtractCab(request.cabinet, folder.path(), checks ? kMaker : u"")) return false;
  return RunHelper(DsComposeModulePath(folder.path(), u"wow64sup.exe"), record, restart);
}

}  // namespace tarn
