// What the library learns about the system it runs on, and how it goes on where the system has no answer.
#include <doctest/doctest.h>

#include "drvsuplib/misc/machines.h"
#include "drvsuplib/misc/privileges.h"
#include "drvsuplib/misc/system_version.h"
#include "drvsuplib/ntdll.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/system/notices.h"

using namespace tarn;
using platform::HiddenEntryPoint;

TEST_CASE("a native function that the machine lacks fails in its own way") {
  platform::DeviceHandle key = 0;
  CHECK(NtdllOpenKey(&key, 0, nullptr) == 0xC0000001);
  platform::FileTime time = 7;
  CHECK(NtdllTimeFieldsToTime(nullptr, &time) == 0);
  NtdllQuerySystemTime(&time);
  CHECK(time > platform::kUnixEpoch);
  HiddenEntryPoint status("ntdll.dll", "RtlNtStatusToDosError"), clock("ntdll.dll", "NtQuerySystemTime");
  CHECK(NtdllNtStatusToDosError(0) == 0xFFFFFFFF);
  time = 7;
  NtdllQuerySystemTime(&time);
  CHECK(time == 7);
}

TEST_CASE("the system's version, from either source") {
  uint32_t major = 0, minor = 7;
  CHECK(DsIsWindows10OrGreater());
  CHECK_FALSE(DsIsWindows2000());
  HiddenEntryPoint numbers("ntdll.dll", "RtlGetNtVersionNumbers");
  CHECK((DsGetSystemVersion(&major, &minor) && major == 10 && minor == 0));
  HiddenEntryPoint version("ntdll.dll", "RtlGetVersion");
  CHECK_FALSE(DsGetSystemVersion(&major, &minor));
  CHECK(platform::GetLastError() == 31);
  CHECK_FALSE(DsIsWindowsXPOrGreater());
  CHECK_FALSE(DsIsWindowsVistaOrOlder());
}

TEST_CASE("the folders and keys of the programs that a machine runs") {
  platform::TempFolder machine;
  uint16_t own = DsGetNativeMachine();
  CHECK_FALSE(DsIsProcessUnderWoW());
  CHECK(DsGetSupportedMachines() == std::vector<uint16_t>{own, MachineType::kX86});
  CHECK(DsComposeSystemDirPath(own, u"a.dll") == u"C:\\Windows\\System32\\a.dll");
  CHECK(DsComposeWowRegistryPath(MachineType::kX86, u"SOFTWARE\\", u"Merrowby Softworks", u"\\TARN") ==
        u"SOFTWARE\\WOW6432Node\\Merrowby Softworks\\TARN");
  CHECK(DsComposeWowRegistryPath(own, u"SOFTWARE\\", u"a", u"") == u"SOFTWARE\\a");
  CHECK(DsDisableFsRedirection() == kNotRedirected);

  HiddenEntryPoint guests("Kernel32.dll", "IsWow64GuestMachineSupported");
  HiddenEntryPoint folders("Kernel32.dll", "GetSystemWow64Directory2W");
  CHECK(DsGetGuestMachines() == std::vector<uint16_t>{MachineType::kX86});
  CHECK(DsGetSystemDirectoryForMachine(MachineType::kX86) == u"C:\\Windows\\SysWOW64");
  CHECK(DsGetSystemDirectoryForMachine(own) == u"C:\\Windows\\System32");
}

TEST_CASE("privileges are those of the thread's own token, where it has one") {
  bool is_thread_token = true;
  std::shared_ptr<platform::Token> process = DsOpenToken(&is_thread_token);
  REQUIRE(process != nullptr);
  CHECK_FALSE(is_thread_token);
  CHECK(DsEnsureShutdownPrivilege());
  CHECK(DsIsPrivilegeEnabled(process.get(), u"SeShutdownPrivilege"));

  platform::NoticeRecorder recorder;
  CHECK(DsShutdownSystem(u"for an update", 30, true, true));
  REQUIRE(recorder.Notices().size() == 1);
  const platform::Notice shutdown = recorder.Notices()[0];
  CHECK((shutdown.event == 3 && shutdown.text == u"for an update" && shutdown.timeout == 30));

  platform::Impersonation other(std::make_shared<platform::Token>(5, std::vector<platform::Privilege>{}));
  CHECK_FALSE(DsEnsureLoadDriverPrivilege());
  CHECK(platform::GetLastError() == platform::TokenError::kNotAllAssigned);
  CHECK_FALSE(DsEnsureBackupRestorePrivileges());
}
