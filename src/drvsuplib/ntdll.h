// The system's native functions under the names that the modules on the road to the driver use. Machines differ in which
// ones they have, and this one has only those that somebody calls (platform/modules/ntdll.h). A missing one does nothing and
// fails: with kUnsuccessful, or with what stands behind its type.
//
//   platform::FileTime now = 0;
//   NtdllQuerySystemTime(&now);
#pragma once

#include "platform/modules/ntdll.h"
#include "platform/modules/system_function.h"

namespace tarn {

constexpr platform::NtStatus kUnsuccessful = platform::NativeStatus::kUnsuccessful;

template <typename Signature, auto kWhenMissing = kUnsuccessful>
struct NtdllFunction : platform::SystemFunction<Signature, kWhenMissing> {
  constexpr explicit NtdllFunction(const char* name)
      : platform::SystemFunction<Signature, kWhenMissing>("ntdll.dll", name) {}
};

using platform::AnsiString;
using platform::FileTime;
using platform::IoCompletion;
using platform::IoStatus;
using platform::NtStatus;
using platform::SystemVersion;
using platform::UnicodeString;
using NtHandle = platform::DeviceHandle;
using NtObject = const platform::ObjectAttributes;

struct NtTimeFields {
  int16_t year, month, day, hour, minute, second, millisecond, day_of_week;
};

struct NtBitmap {
  uint32_t size;  // in bits
  uint32_t* bits;
};

// Texts.
constexpr NtdllFunction<void(UnicodeString*, const char16_t*)> NtdllInitUnicodeString("RtlInitUnicodeString");
constexpr NtdllFunction<void(AnsiString*, const char*)> NtdllInitAnsiString("RtlInitAnsiString");
constexpr NtdllFunction<NtStatus(UnicodeString*, const AnsiString*, uint8_t allocate)>
    NtdllAnsiStringToUnicodeString("RtlAnsiStringToUnicodeString");
constexpr NtdllFunction<NtStatus(AnsiString*, const UnicodeString*, uint8_t allocate)>
    NtdllUnicodeStringToAnsiString("RtlUnicodeStringToAnsiString");
constexpr NtdllFunction<void(UnicodeString*)> NtdllFreeUnicodeString("RtlFreeUnicodeString");
constexpr NtdllFunction<int32_t(const UnicodeString*, const UnicodeString*, uint8_t ignore_case)>
    NtdllCompareUnicodeString("RtlCompareUnicodeString");

// The system and its clock.
constexpr NtdllFunction<NtStatus(SystemVersion*)> NtdllGetVersion("RtlGetVersion");
constexpr NtdllFunction<void(uint32_t* major, uint32_t* minor, uint32_t* build)> NtdllGetNtVersionNumbers(
    "RtlGetNtVersionNumbers");
constexpr NtdllFunction<void(FileTime*)> NtdllQuerySystemTime("NtQuerySystemTime");
constexpr NtdllFunction<uint8_t(const NtTimeFields*, FileTime*), uint8_t{0}> NtdllTimeFieldsToTime(
    "RtlTimeFieldsToTime");
constexpr NtdllFunction<void(const FileTime*, NtTimeFields*)> NtdllTimeToTimeFields("RtlTimeToTimeFields");
constexpr NtdllFunction<uint32_t(NtStatus), uint32_t{0xFFFFFFFF}> NtdllNtStatusToDosError(
    "RtlNtStatusToDosError");

// Files and devices.
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*, IoStatus*, const int64_t* allocation,
                                 uint32_t attributes, uint32_t share, uint32_t disposition, uint32_t options,
                                 const void* ea, uint32_t ea_size)>
    NtdllCreateFile("NtCreateFile");
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*, IoStatus*, uint32_t share,
                                 uint32_t options)>
    NtdllOpenFile("NtOpenFile");
constexpr NtdllFunction<NtStatus(NtHandle)> NtdllClose("NtClose");
constexpr NtdllFunction<NtStatus(NtHandle, NtHandle event, IoCompletion*, void* context, IoStatus*, void* to,
                                 uint32_t size, const int64_t* position, const uint32_t* key)>
    NtdllReadFile("NtReadFile");
constexpr NtdllFunction<NtStatus(NtHandle, NtHandle event, IoCompletion*, void* context, IoStatus*,
                                 const void* from, uint32_t size, const int64_t* position,
                                 const uint32_t* key)>
    NtdllWriteFile("NtWriteFile");
constexpr NtdllFunction<NtStatus(NtHandle, NtHandle event, IoCompletion*, void* context, IoStatus*,
                                 uint32_t code, void* input, uint32_t input_size, void* output,
                                 uint32_t output_size)>
    NtdllDeviceIoControlFile("NtDeviceIoControlFile");
constexpr NtdllFunction<NtStatus(NtHandle, IoStatus*, void* to, uint32_t size, uint32_t kind)>
    NtdllQueryVolumeInformationFile("NtQueryVolumeInformationFile");
constexpr NtdllFunction<NtStatus(NtHandle, IoStatus*, void* to, uint32_t size, uint32_t kind)>
    NtdllQueryInformationFile("NtQueryInformationFile");
constexpr NtdllFunction<NtStatus(NtHandle, IoStatus*, const void* from, uint32_t size, uint32_t kind)>
    NtdllSetInformationFile("NtSetInformationFile");
constexpr NtdllFunction<NtStatus(NtHandle, NtHandle event, IoCompletion*, void* context, IoStatus*, void* to,
                                 uint32_t size, uint32_t kind, uint8_t single, const UnicodeString* mask,
                                 uint8_t restart)>
    NtdllQueryDirectoryFile("NtQueryDirectoryFile");

// Other objects.
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*)> NtdllCreateDirectoryObject(
    "NtCreateDirectoryObject");
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*)> NtdllOpenSymbolicLinkObject(
    "NtOpenSymbolicLinkObject");
constexpr NtdllFunction<NtStatus(NtHandle, UnicodeString* target, uint32_t* needed)>
    NtdllQuerySymbolicLinkObject("NtQuerySymbolicLinkObject");
constexpr NtdllFunction<NtStatus(NtHandle, uint32_t kind, void* to, uint32_t size, uint32_t* needed)>
    NtdllQueryObject("NtQueryObject");
constexpr NtdllFunction<NtStatus(NtHandle, uint32_t parts, void* to, uint32_t size, uint32_t* needed)>
    NtdllQuerySecurityObject("NtQuerySecurityObject");
constexpr NtdllFunction<NtStatus(NtHandle, uint32_t parts, const void* descriptor)> NtdllSetSecurityObject(
    "NtSetSecurityObject");
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*)> NtdllOpenKey("NtOpenKey");
constexpr NtdllFunction<NtStatus(NtHandle, uint32_t kind, void* to, uint32_t size, uint32_t* needed)>
    NtdllQueryKey("NtQueryKey");
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*)> NtdllOpenEvent("ZwOpenEvent");
constexpr NtdllFunction<NtStatus(NtHandle*, uint32_t access, NtObject*, uint32_t kind, uint8_t signalled)>
    NtdllCreateEvent("ZwCreateEvent");

// Bitmaps.
constexpr NtdllFunction<void(NtBitmap*, uint32_t* bits, uint32_t size)> NtdllInitializeBitMap(
    "RtlInitializeBitMap");
constexpr NtdllFunction<void(NtBitmap*)> NtdllClearAllBits("RtlClearAllBits");
constexpr NtdllFunction<void(NtBitmap*, uint32_t from, uint32_t count)> NtdllClearBits("RtlClearBits");

}  // namespace tarn
