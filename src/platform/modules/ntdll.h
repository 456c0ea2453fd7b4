// The system's native functions, as far as something here stands behind them; drvsuplib/ntdll.h calls them. Results are
// statuses of their own, which RtlNtStatusToDosError turns into the usual error numbers.
#pragma once

#include <cstdint>
#include <span>

#include "platform/clock/times.h"
#include "platform/modules/devices.h"
#include "platform/system/entry_point.h"

namespace tarn::platform {

using NtStatus = uint32_t;
struct NativeStatus {
  enum : NtStatus { kPending = 0x103, kUnsuccessful = 0xC0000001, kOfError = 0xC0070000 };
};

// Counted texts: lengths are in bytes, without a terminator.
template <typename Unit>
struct CountedText {
  uint16_t length = 0;
  uint16_t capacity = 0;
  Unit* text = nullptr;
};
using UnicodeString = CountedText<char16_t>;
using AnsiString = CountedText<char>;

struct ObjectAttributes {
  uint32_t size = sizeof(ObjectAttributes);
  DeviceHandle root = 0;
  const UnicodeString* name = nullptr;
  uint32_t attributes = 0;
  const void* security = nullptr;
  const void* quality = nullptr;
};
constexpr uint32_t kIgnoreCase = 0x40;

struct IoStatus {
  NtStatus status = 0;
  uint64_t returned = 0;
};
using IoCompletion = void(void* context, IoStatus* status, uint32_t reserved);

struct SystemVersion {
  uint32_t size = sizeof(SystemVersion);
  uint32_t major = 0;
  uint32_t minor = 0;
  uint32_t build = 0;
  uint32_t platform = 0;
  char16_t service_pack[128] = {};
};

void RtlInitUnicodeString(UnicodeString* text, const char16_t* from);
int32_t RtlCompareUnicodeString(const UnicodeString* a, const UnicodeString* b, uint8_t ignore_case);
NtStatus RtlGetVersion(SystemVersion* version);
void RtlGetNtVersionNumbers(uint32_t* major, uint32_t* minor, uint32_t* build);
uint32_t RtlNtStatusToDosError(NtStatus status);
void NtQuerySystemTime(FileTime* now);

NtStatus NtOpenFile(DeviceHandle* file, uint32_t access, const ObjectAttributes* object, IoStatus* status,
                    uint32_t share, uint32_t options);
NtStatus NtClose(DeviceHandle file);

// Of the links, those of drives: "\DosDevices\Z:". `needed` may be null.
NtStatus NtOpenSymbolicLinkObject(DeviceHandle* link, uint32_t access, const ObjectAttributes* object);
NtStatus NtQuerySymbolicLinkObject(DeviceHandle link, UnicodeString* target, uint32_t* needed);

// Returns kPending unless it fails. Once the device has answered, the status is filled in, the event is set, and
// `completed` runs on a thread of its own; until then the buffers have to stay.
NtStatus NtDeviceIoControlFile(DeviceHandle file, DeviceHandle event, IoCompletion* completed, void* context,
                               IoStatus* status, uint32_t code, void* input, uint32_t input_size,
                               void* output, uint32_t output_size);

std::span<const EntryPoint> NtdllEntryPoints();

}  // namespace tarn::platform
