/*
 * Answers questions about processor kinds and the system's folders, with the process itself
 * reported as native. The one piece of shared state is native_machine, which IsWow64Process2 hands
 * out and ForeignMachine changes for its lifetime; the other answers worked out here don't depend
 * on it. Callers reach the functions directly or by name through the table from
 * Kernel32EntryPoints.
 */
#include "platform/modules/kernel32.h"

#include <atomic>
#include <string_view>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/modules/environment.h"
#include "platform/modules/text_answer.h"

namespace tarn::platform {

namespace {

std::atomic<uint16_t> native_machine{kOwnMachine};

}  // namespace

int32_t IsWow64Process2(uint64_t, uint16_t* guest, uint16_t* native) {
  *guest = MachineType::kNone;
  *native = native_machine;
  return 1;
}

int32_t IsWow64Process(uint64_t, int32_t* is_guest) {
  *is_guest = 0;
  return 1;
}

int32_t IsWow64GuestMachineSupported(uint16_t machine, int32_t* is_supported) {
  *is_supported = machine == MachineType::kX86;
  return 0;
}

int32_t Wow64DisableWow64FsRedirection(uint64_t*) {
  SetLastError(SystemError::kInvalidFunction);
  return 0;
}

int32_t Wow64RevertWow64FsRedirection(uint64_t) {
  SetLastError(SystemError::kInvalidFunction);
  return 0;
}

// Only kX86 gets a folder of its own. With C:\Windows as the Windows directory, 0x14C gives
// C:\Windows\SysWOW64, and any other number, known or not, gives C:\Windows\System32.
uint32_t GetSystemWow64Directory2W(char16_t* text, uint32_t size, uint16_t machine) {
  return AnswerWithText(
      Machine::Current().WindowsDirectory() + (machine == MachineType::kX86 ? u"\\SysWOW64" : u"\\System32"),
      text, size);
}

uint32_t GetSystemDirectoryW(char16_t* text, uint32_t size) {
  return AnswerWithText(Machine::Current().WindowsDirectory() + u"\\System32", text, size);
}

uint32_t GetWindowsDirectoryW(char16_t* text, uint32_t size) {
  return AnswerWithText(Machine::Current().WindowsDirectory(), text, size);
}

// The array is static, so the span stays valid after the return. GetSystemDirectoryW and
// GetWindowsDirectoryW have no row: a lookup by name misses them.
std::span<const EntryPoint> Kernel32EntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<IsWow64Process2>("IsWow64Process2"),
      EntryPointOf<IsWow64Process>("IsWow64Process"),
      EntryPointOf<IsWow64GuestMachineSupported>("IsWow64GuestMachineSupported"),
      EntryPointOf<Wow64DisableWow64FsRedirection>("Wow64DisableWow64FsRedirection"),
      EntryPointOf<Wow64RevertWow64FsRedirection>("Wow64RevertWow64FsRedirection"),
      EntryPointOf<GetSystemWow64Directory2W>("GetSystemWow64Directory2W"),
      EntryPointOf<GetTempPath2W>("GetTempPath2W"),
  };
  return kEntryPoints;
}

ForeignMachine::ForeignMachine(uint16_t machine) {
  native_machine = machine;
}

// Goes back to kOwnMachine, not to the value before, so these objects must not be nested.
ForeignMachine::~ForeignMachine() {
  native_machine = kOwnMachine;
}

}  // namespace tarn::platform
