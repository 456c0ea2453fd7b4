/*
 * Puts native-style functions on top of the platform's devices, events and error numbers. Failures
 * travel as statuses that carry the error number in their low half, and RtlNtStatusToDosError
 * takes it out again. Files and symbolic links share one kind of handle: a link is a Device that
 * holds its target, so NtClose ends either. Device requests run on a thread of their own and
 * report through the caller's IoStatus, event and callback.
 */
#include "platform/modules/ntdll.h"

#include <algorithm>
#include <string>

#include "platform/errors.h"
#include "platform/modules/volumes.h"
#include "platform/system/device.h"
#include "platform/text/ascii.h"
#include "platform/threads/thread.h"

namespace tarn::platform {

namespace {

constexpr uint32_t kMajorVersion = 10, kMinorVersion = 0, kBuild = 22631, kPlatform = 2;

// Error 2 becomes 0xC0070002. The cast keeps the number out of the upper half, which marks the
// status as one of these.
NtStatus StatusOf(int error) {
  return NativeStatus::kOfError | static_cast<uint16_t>(error);
}

NtStatus StatusOfLastError() {
  return StatusOf(GetLastError());
}

std::u16string_view ViewOf(const UnicodeString& text) {
  return {text.text, text.length / sizeof(char16_t)};
}

class SymbolicLink final : public Device {
 public:
  int Control(uint32_t, std::span<uint8_t>, std::span<uint8_t>, uint32_t*) override {
    return SystemError::kInvalidFunction;
  }

  std::u16string target;
};

}  // namespace

void RtlInitUnicodeString(UnicodeString* text, const char16_t* from) {
  // The most that fits 16-bit byte counts: 0x7FFE units are 65532 bytes, and 65534 with the
  // terminator. One unit more would make the capacity 65536, which wraps to 0. Longer text is cut
  // in length, and the characters are not copied, so they must outlive the result.
  constexpr size_t kMostUnits = 0x7FFE;
  size_t units = from == nullptr ? 0 : std::min(std::u16string_view(from).size(), kMostUnits);
  text->length = static_cast<uint16_t>(units * sizeof(char16_t));
  text->capacity = from == nullptr ? uint16_t{0} : static_cast<uint16_t>(text->length + sizeof(char16_t));
  text->text = const_cast<char16_t*>(from);
}

int32_t RtlCompareUnicodeString(const UnicodeString* a, const UnicodeString* b, uint8_t ignore_case) {
  std::u16string_view first = ViewOf(*a), second = ViewOf(*b);
  // Differences are taken in 32 bits, so they keep their sign.
  auto fold = [&](char16_t unit) { return int32_t{ignore_case ? ToLowerAscii(unit) : unit}; };
  for (size_t i = 0; i < std::min(first.size(), second.size()); ++i)
    if (int32_t difference = fold(first[i]) - fold(second[i])) return difference;
  // Equal as far as the shorter one goes, so the shorter sorts first: "ab" against "abcd" gives 4
  // - 8 = -4, in bytes.
  return a->length - b->length;
}

NtStatus RtlGetVersion(SystemVersion* version) {
  RtlGetNtVersionNumbers(&version->major, &version->minor, &version->build);
  version->platform = kPlatform;
  return 0;
}

void RtlGetNtVersionNumbers(uint32_t* major, uint32_t* minor, uint32_t* build) {
  *major = kMajorVersion;
  *minor = kMinorVersion;
  *build = kBuild;
}

uint32_t RtlNtStatusToDosError(NtStatus status) {
  constexpr uint32_t kNoEquivalent = 317, kGeneralFailure = 31;
  if (status == NativeStatus::kPending) return SystemError::kIoPending;
  if (status == NativeStatus::kUnsuccessful) return kGeneralFailure;
  // 0xC0070002 has the upper half of kOfError and gives back 2. A status of 0 stays 0, and what
  // matches nothing here becomes 317.
  bool is_error = (status & 0xFFFF0000) == NativeStatus::kOfError;
  return status == 0 || is_error ? status & 0xFFFF : kNoEquivalent;
}

void NtQuerySystemTime(FileTime* now) {
  *now = GetSystemTimeAsFileTime();
}

NtStatus NtOpenFile(DeviceHandle* file, uint32_t, const ObjectAttributes* object, IoStatus* status, uint32_t,
                    uint32_t) {
  *file = OpenDevice(std::u16string(ViewOf(*object->name)).c_str());
  status->status = *file == kNoDevice ? StatusOfLastError() : 0;
  return status->status;
}

NtStatus NtClose(DeviceHandle file) {
  CloseDevice(file);
  return 0;
}

NtStatus NtOpenSymbolicLinkObject(DeviceHandle* link, uint32_t, const ObjectAttributes* object) {
  constexpr std::u16string_view kDrives = u"\\DosDevices\\";
  std::u16string_view name = ViewOf(*object->name);
  if (!name.starts_with(kDrives)) return StatusOf(SystemError::kFileNotFound);
  auto opened = std::make_shared<SymbolicLink>();
  // The prefix is cut off, so "\DosDevices\Z:" asks for "Z:". The target is looked up now, and
  // later queries return this stored text. On failure, link is not written.
  if (int error = QueryDosDevice(name.substr(kDrives.size()), &opened->target)) return StatusOf(error);
  *link = AddDevice(std::move(opened));
  return 0;
}

NtStatus NtQuerySymbolicLinkObject(DeviceHandle link, UnicodeString* target, uint32_t* needed) {
  // A handle of some other kind of device fails the cast and counts as invalid.
  auto opened = std::dynamic_pointer_cast<SymbolicLink>(DeviceOfHandle(link));
  if (opened == nullptr) return StatusOf(SystemError::kInvalidHandle);
  size_t size = opened->target.size() * sizeof(char16_t);
  // Set before the size check, so a caller whose buffer is too small learns how many bytes to
  // bring. No terminator is counted or written.
  if (needed != nullptr) *needed = static_cast<uint32_t>(size);
  if (size > target->capacity) return StatusOf(SystemError::kInsufficientBuffer);
  std::ranges::copy(opened->target, target->text);
  target->length = static_cast<uint16_t>(size);
  return 0;
}

NtStatus NtDeviceIoControlFile(DeviceHandle file, DeviceHandle event, IoCompletion* completed, void* context,
                               IoStatus* status, uint32_t code, void* input, uint32_t input_size,
                               void* output, uint32_t output_size) {
  // Resolved before the thread starts; the shared pointer keeps the event alive even if its handle
  // is closed meanwhile.
  std::shared_ptr<Event> answered = EventOfHandle(event);
  // Must come before the thread starts, or it could overwrite the final status of a quick request.
  status->status = NativeStatus::kPending;
  bool started = RunOnThreadOfItsOwn([=] {
    uint32_t returned = 0;
    bool done = DeviceIoControl(file, code, input, input_size, output, output_size, &returned);
    status->returned = returned;
    // The last error belongs to the thread, so it has to be read here and not by the caller.
    status->status = done ? 0 : StatusOfLastError();
    // Set only after both status fields are filled in, since a waiter may read them at once. The
    // callback comes last.
    if (answered != nullptr) answered->Set();
    if (completed != nullptr) completed(context, status, 0);
  });
  return started ? NtStatus{NativeStatus::kPending} : StatusOfLastError();
}

std::span<const EntryPoint> NtdllEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<RtlInitUnicodeString>("RtlInitUnicodeString"),
      EntryPointOf<RtlCompareUnicodeString>("RtlCompareUnicodeString"),
      EntryPointOf<RtlGetVersion>("RtlGetVersion"),
      EntryPointOf<RtlGetNtVersionNumbers>("RtlGetNtVersionNumbers"),
      EntryPointOf<RtlNtStatusToDosError>("RtlNtStatusToDosError"),
      EntryPointOf<NtQuerySystemTime>("NtQuerySystemTime"),
      EntryPointOf<NtOpenFile>("NtOpenFile"),
      EntryPointOf<NtClose>("NtClose"),
      EntryPointOf<NtOpenSymbolicLinkObject>("NtOpenSymbolicLinkObject"),
      EntryPointOf<NtQuerySymbolicLinkObject>("NtQuerySymbolicLinkObject"),
      EntryPointOf<NtDeviceIoControlFile>("NtDeviceIoControlFile"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
