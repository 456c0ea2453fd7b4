#include "drvsuplib/misc/machines.h"

#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/modules/system_function.h"

namespace tarn {

namespace {

using platform::SystemFunction;

constexpr const char* kKernel = "Kernel32.dll";
constexpr SystemFunction<decltype(platform::IsWow64Process2)> kIsWow64Process2(kKernel, "IsWow64Process2");
constexpr SystemFunction<decltype(platform::IsWow64Process)> kIsWow64Process(kKernel, "IsWow64Process");
constexpr SystemFunction<decltype(platform::IsWow64GuestMachineSupported)> kIsGuestSupported(
    kKernel, "IsWow64GuestMachineSupported");
constexpr SystemFunction<decltype(platform::Wow64DisableWow64FsRedirection)> kDisableRedirection(
    kKernel, "Wow64DisableWow64FsRedirection");
constexpr SystemFunction<decltype(platform::Wow64RevertWow64FsRedirection)> kRevertRedirection(
    kKernel, "Wow64RevertWow64FsRedirection");
constexpr SystemFunction<decltype(platform::GetSystemWow64Directory2W)> kGetDirectoryOfMachine(
    kKernel, "GetSystemWow64Directory2W");

constexpr size_t kPathCapacity = 260;

template <typename Query>
std::u16string ReadPath(Query query) {
  std::u16string path(kPathCapacity, u'\0');
  uint32_t length = query(path.data(), kPathCapacity);
  path.resize(length < kPathCapacity ? length : 0);
  return path;
}

}  // namespace

bool DsIsWow64Process2(uint16_t* process, uint16_t* native) {
  *process = platform::kOwnMachine;
  *native = platform::kOwnMachine;
  uint16_t guest;
  return !kIsWow64Process2 || kIsWow64Process2(platform::kThisProcess, &guest, native);
}

bool DsIsProcessUnderWoW() {
  uint16_t process, native;
  if (DsIsWow64Process2(&process, &native)) return process != native;
  DsLogCallFailure("DsIsWow64Process2");
  return false;
}

bool DsIsWow64Process() {
  int32_t is_guest = 0;
  return kIsWow64Process(platform::kThisProcess, &is_guest) && is_guest;
}

uint16_t DsGetProcessMachine() {
  return platform::kOwnMachine;
}

uint16_t DsGetNativeMachine() {
  uint16_t process, native;
  return DsIsWow64Process2(&process, &native) ? native : platform::kOwnMachine;
}

bool DsIs64BitOs() {
  uint16_t native = DsGetNativeMachine();
  return native == MachineType::kX64 || native == MachineType::kArm64;
}

std::vector<uint16_t> DsGetSupportedMachines() {
  std::vector<uint16_t> machines = {DsGetNativeMachine()};
  for (uint16_t guest : DsGetGuestMachines()) machines.push_back(guest);
  return machines;
}

std::vector<uint16_t> DsGetGuestMachines() {
  if (!kIsGuestSupported)
    return DsIs64BitOs() ? std::vector<uint16_t>{MachineType::kX86} : std::vector<uint16_t>{};
  std::vector<uint16_t> guests;
  for (uint16_t machine :
       {MachineType::kX86, MachineType::kItanium, MachineType::kX64, MachineType::kArm64}) {
    int32_t is_supported = 0;
    if (kIsGuestSupported(machine, &is_supported) == 0 && is_supported) guests.push_back(machine);
  }
  return guests;
}

std::u16string DsGetWindowsDirectory() {
  return ReadPath(platform::GetWindowsDirectoryW);
}

std::u16string DsGetSystemDirectoryForMachine(uint16_t machine) {
  if (kGetDirectoryOfMachine)
    return ReadPath([=](char16_t* to, uint32_t size) { return kGetDirectoryOfMachine(to, size, machine); });
  if (!DsIs64BitOs() || machine == DsGetNativeMachine()) return ReadPath(platform::GetSystemDirectoryW);
  return DsGetWindowsDirectory() + (machine == MachineType::kX86 ? u"\\SysWOW64" : u"\\System32");
}

std::u16string DsComposeSystemDirPath(uint16_t machine, std::u16string_view name) {
  std::u16string path = DsGetSystemDirectoryForMachine(machine);
  return path.empty() ? path : path + u"\\" + std::u16string(name);
}

std::u16string DsComposeWowRegistryPath(uint16_t machine, std::u16string_view root, std::u16string_view key,
                                        std::u16string_view name) {
  std::u16string path(root);
  if (machine == MachineType::kX86 && machine != DsGetNativeMachine()) path += u"WOW6432Node\\";
  return path.append(key).append(name);
}

uint64_t DsDisableFsRedirection() {
  uint64_t previous = kNotRedirected;
  if (!DsIsProcessUnderWoW() || !kDisableRedirection(&previous)) return kNotRedirected;
  return previous;
}

void DsRevertFsRedirection(uint64_t previous) {
  if (previous != kNotRedirected && DsIsProcessUnderWoW()) kRevertRedirection(previous);
}

FsRedirectionOff::~FsRedirectionOff() {
  const int error = platform::GetLastError();
  DsRevertFsRedirection(previous_);
  platform::SetLastError(error);
}

}  // namespace tarn
