// Which kinds of programs this machine runs, and where the system keeps the files of each.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/modules/kernel32.h"

namespace tarn {

using platform::MachineType;

[[nodiscard]] bool DsIsWow64Process2(uint16_t* process, uint16_t* native);
bool DsIsProcessUnderWoW();  // a program of another kind than the machine's own
bool DsIsWow64Process();     // the same, asked in the older way
uint16_t DsGetProcessMachine();
uint16_t DsGetNativeMachine();
bool DsIs64BitOs();

std::vector<uint16_t> DsGetSupportedMachines();  // the machine's own kind first
std::vector<uint16_t> DsGetGuestMachines();      // the others

// Empty on failure.
std::u16string DsGetWindowsDirectory();
std::u16string DsGetSystemDirectoryForMachine(uint16_t machine);
std::u16string DsComposeSystemDirPath(uint16_t machine, std::u16string_view name);  // of a file in there

// The three parts together; after the first one comes the key below which guests have theirs.
std::u16string DsComposeWowRegistryPath(uint16_t machine, std::u16string_view root, std::u16string_view key,
                                        std::u16string_view name);

// For a guest, the system's folder is another one than it names. Between these two calls it isn't, on this thread.
constexpr uint64_t kNotRedirected = ~uint64_t{0};
uint64_t DsDisableFsRedirection();  // what to hand to the other one
void DsRevertFsRedirection(uint64_t previous);

// The same for a scope, which keeps the last error as it was at its end.
class FsRedirectionOff {
 public:
  FsRedirectionOff() : previous_(DsDisableFsRedirection()) {}
  ~FsRedirectionOff();
  FsRedirectionOff(const FsRedirectionOff&) = delete;
  FsRedirectionOff& operator=(const FsRedirectionOff&) = delete;

 private:
  const uint64_t previous_;
};

}  // namespace tarn
