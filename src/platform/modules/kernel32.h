// The system's answers about processor kinds, for programs of one kind on a machine of another. They are looked up at run
// time (system_function.h), since older machines lack them.
#pragma once

#include <cstdint>
#include <span>

#include "platform/system/entry_point.h"

namespace tarn::platform {

struct MachineType {
  enum : uint16_t { kNone = 0, kX86 = 0x14C, kItanium = 0x200, kX64 = 0x8664, kArm64 = 0xAA64 };
};

// What this library is built for, and so what the machine is: no program of another kind can load it.
#if defined(__aarch64__)
constexpr uint16_t kOwnMachine = MachineType::kArm64;
#else
constexpr uint16_t kOwnMachine = MachineType::kX64;
#endif

constexpr uint64_t kThisProcess = ~uint64_t{0};

// The guest's kind is kNone for a process of the machine's own kind. False on failure, as for all of these.
int32_t IsWow64Process2(uint64_t process, uint16_t* guest, uint16_t* native);
int32_t IsWow64Process(uint64_t process, int32_t* is_guest);
int32_t IsWow64GuestMachineSupported(uint16_t machine, int32_t* is_supported);  // 0 on success

// Both fail for programs of the machine's own kind: their folders are never redirected.
int32_t Wow64DisableWow64FsRedirection(uint64_t* previous);
int32_t Wow64RevertWow64FsRedirection(uint64_t previous);

// The length without the terminator, or the size needed when the text doesn't fit. 0 on failure.
uint32_t GetSystemWow64Directory2W(char16_t* text, uint32_t size, uint16_t machine);
uint32_t GetSystemDirectoryW(char16_t* text, uint32_t size);
uint32_t GetWindowsDirectoryW(char16_t* text, uint32_t size);

std::span<const EntryPoint> Kernel32EntryPoints();

// For tests: while this lives, the machine is of this kind, and the program a guest on it.
class ForeignMachine {
 public:
  explicit ForeignMachine(uint16_t machine);
  ~ForeignMachine();
  ForeignMachine(const ForeignMachine&) = delete;
  ForeignMachine& operator=(const ForeignMachine&) = delete;
};

}  // namespace tarn::platform
