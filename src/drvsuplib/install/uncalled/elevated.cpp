#include "drvsuplib/install/uncalled/elevated.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "drvsuplib/misc/system_version.h"
#include "platform/modules/shell32.h"
#include "platform/modules/system_function.h"

namespace tarn {

namespace {

constexpr const char16_t* kMailslot = u"\\\\.\\mailslot\\{2089BA1C-E070-4244-BECD-D3061E246BC4}";
constexpr platform::SystemFunction<decltype(platform::ShellExecuteExW)> kShellExecute("shell32.dll",
                                                                                      "ShellExecuteExW");

}  // namespace

bool RunRegSvr32Process(const std::u16string& parameters, uint32_t* result) {
  constexpr uint32_t kKeepProcess = 0x40;
  constexpr int32_t kNormalWindow = 1;
  const std::u16string program = DsComposeSystemDirPath(DsGetNativeMachine(), u"regsvr32.exe");
  platform::ShellExecuteInfo info = {.options = kKeepProcess,
                                     .verb = DsIsWindowsVistaOrGreater() ? u"runas" : u"open",
                                     .file = program.c_str(),
                                     .parameters = parameters.c_str(),
                                     .show = kNormalWindow};
  platform::Mailslot answer(kMailslot);
  FsRedirectionOff off;
  if (!kShellExecute(&info)) {
    const int error = platform::GetLastError();
    DsLogWrite(platform::EventType::kError,
               DsLogFormat("\"%S\", \"%S\", %d", program.c_str(), parameters.c_str(), error));
    return Fail(error);
  }
  if (answer.Read(result)) return true;
  DsLogWrite(platform::EventType::kError, DsLogFormat("%d, %d", 0, platform::GetLastError()));
  *result = info.exit_code;
  return true;
}

bool DsSetHelperDllInstallResult(uint32_t result) {
  const int error = platform::WriteMailslot(kMailslot, result);
  if (error != 0) DsLogCallFailure("CreateFile", error);
  return error == 0;
}

}  // namespace tarn
