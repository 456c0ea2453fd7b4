#include "storlib/storage_requests.h"

#include <memory>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/nt_path.h"
#include "drvsuplib/ntdll.h"
#include "drvsuplib/record_text.h"
#include "storlib/bus.h"

namespace tarn {

using platform::SystemError;

namespace {

// The first four bytes say how much there is.
bool ReadAll(uint32_t storage, uint32_t code, std::vector<uint8_t>* answer) {
  std::vector<uint8_t> bytes(sizeof(uint32_t));
  uint32_t returned = 0;
  while (!StorLibStorageDeviceIoControl(storage, code, nullptr, 0, bytes.data(),
                                        static_cast<uint32_t>(bytes.size()), &returned)) {
    auto needed = LoadLittle<uint32_t>(bytes.data());
    if (platform::GetLastError() != SystemError::kMoreData || needed <= bytes.size()) return false;
    bytes.assign(needed, 0);
  }
  bytes.resize(returned);
  *answer = std::move(bytes);
  return true;
}

struct PendingRequest {
  platform::DeviceHandle device;
  IoStatus status;
  std::function<void(const IoStatus&)> completed;
};

void OnCompleted(void* context, IoStatus*, uint32_t) {
  std::unique_ptr<PendingRequest> pending(static_cast<PendingRequest*>(context));
  NtdllClose(pending->device);
  if (pending->completed) pending->completed(pending->status);
}

}  // namespace

bool StorLibIoctl242060(uint32_t storage, std::vector<uint8_t>* answer) {
  return ReadAll(storage, 0x242060, answer);
}

bool StorLibIoctl242068(uint32_t storage, std::vector<uint8_t>* answer) {
  return ReadAll(storage, 0x242068, answer);
}

bool StorLibIoctl242078(uint32_t storage, std::vector<uint8_t>* answer) {
  return ReadAll(storage, 0x242078, answer);
}

bool StorLibSendFileNameToStorage(uint32_t storage, const std::u16string& name, bool add) {
  std::u16string sent = name.find(u'\\') == name.npos ? name : StorLibResolveFileName(name);
  if (sent.empty()) return false;
  std::vector<uint8_t> bytes(sent.size() * sizeof(char16_t));
  StoreText(bytes.data(), sent);
  uint32_t code = add ? StorLibControl::kAddFileName : StorLibControl::kRemoveFileName;
  return StorLibStorageDeviceIoControl(storage, code, bytes.data(), static_cast<uint32_t>(bytes.size()));
}

int StorLibQueryStorageStatus(uint32_t storage, StorLibRequest request) {
  platform::DeviceHandle device = StorLibOpenStorageDevice(storage, kStorageAccess, true);
  if (device == platform::kNoDevice) return platform::GetLastError();
  auto pending = std::make_unique<PendingRequest>(PendingRequest{device, {}, std::move(request.completed)});
  NtStatus status = NtdllDeviceIoControlFile(
      device, request.event, OnCompleted, pending.get(), &pending->status, request.code, request.input.data(),
      static_cast<uint32_t>(request.input.size()), request.output.data(),
      static_cast<uint32_t>(request.output.size()));
  if (status == platform::NativeStatus::kPending) {
    (void)pending.release();  // OnCompleted has it, or had it
    return SystemError::kIoPending;
  }
  NtdllClose(device);
  return static_cast<int>(NtdllNtStatusToDosError(status));
}

}  // namespace tarn
