#include "tarnapi/snapshot.h"

#include <vector>

#include "drvsuplib/misc/log.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "storlib/bus.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kHeader = 16;
constexpr uint32_t kMostNameBytes = 0xFFF8;  // the driver counts them in 16 bits

uint32_t RoundUp(uint32_t bytes) {
  return (bytes + 7) & ~7u;
}

}  // namespace

bool TarnCreateOpenedFilesSnapshot(uint32_t storage, platform::DeviceHandle* snapshot) {
  platform::DeviceHandle device = StorLibOpenStorageDevice(storage);
  if (device == platform::kNoDevice) return false;
  if (!platform::DeviceIoControl(device, TarnControl::kTakeSnapshot, nullptr, 0)) {
    DsLogCallFailure("DeviceIoControl");
    platform::CloseDevice(device);
    return false;
  }
  *snapshot = device;
  return true;
}

bool TarnGetOpenedFileCount(platform::DeviceHandle snapshot, TarnSnapshotSize* size) {
  if (platform::DeviceIoControl(snapshot, TarnControl::kSnapshotSize, nullptr, 0, size, sizeof *size))
    return true;
  DsLogCallFailure("DeviceIoControl");
  return false;
}

bool TarnGetNextOpenedFileInformation(platform::DeviceHandle snapshot, TarnOpenedFile* file) {
  constexpr uint32_t kFirstCapacity = 520;
  uint32_t first = kFirstCapacity, second = kFirstCapacity;
  for (bool is_second_try = false;; is_second_try = true) {
    uint32_t capacities = first << 16 | second;
    std::vector<uint8_t> answer(kHeader + RoundUp(first) + RoundUp(second));
    bool sent =
        platform::DeviceIoControl(snapshot, TarnControl::kNextSnapshotEntry, &capacities, sizeof capacities,
                                  answer.data(), static_cast<uint32_t>(answer.size()));
    auto first_bytes = LoadLittle<uint32_t>(&answer[8]), second_bytes = LoadLittle<uint32_t>(&answer[12]);
    bool fits = first_bytes <= first && second_bytes <= second;
    if (sent && fits) {
      file->value = LoadLittle<uint32_t>(&answer[0]);
      file->flag = LoadLittle<uint32_t>(&answer[4]) != 0;
      file->name = LoadText(&answer[kHeader], first_bytes);
      file->second_name = LoadText(&answer[kHeader + RoundUp(first_bytes)], second_bytes);
      return true;
    }
    int error = sent ? int{SystemError::kMoreData} : platform::GetLastError();
    bool is_larger = first_bytes <= kMostNameBytes && second_bytes <= kMostNameBytes;
    if (error != SystemError::kMoreData || is_second_try || !is_larger) {
      if (error != SystemError::kEndOfFile) DsLogCallFailure("DeviceIoControl", error);
      platform::SetLastError(error);
      return false;
    }
    if (first_bytes >= first) first = first_bytes + sizeof(char16_t);
    if (second_bytes >= second) second = second_bytes + sizeof(char16_t);
  }
}

}  // namespace tarn
