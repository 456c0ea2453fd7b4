#include "urqlib/worker.h"

#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"

namespace tarn {

namespace {

thread_local UrqWorker* current_worker = nullptr;

}  // namespace

UrqWorker* CurrentWorker() {
  return current_worker;
}
void SetCurrentWorker(UrqWorker* worker) {
  current_worker = worker;
}

UrqWorker::~UrqWorker() {
  platform::CloseDevice(device);
  ReleaseResults();
}

bool UrqWorker::Register(platform::DeviceHandle pool_device, uint32_t thread_id) {
  return platform::DeviceIoControl(pool_device, UrqControl::kRegisterThread, &thread_id, sizeof thread_id,
                                   &device, sizeof device);
}

bool UrqWorker::Fetch(size_t block_size) {
  bool fetched =
      platform::DeviceIoControl(device, UrqControl::kFetch, block.data(), static_cast<uint32_t>(block_size));
  int error = platform::GetLastError();
  ReleaseResults();
  platform::SetLastError(error);
  return fetched;
}

void UrqWorker::SetStatus(uint32_t status) {
  StoreLittle(block.data() + UrqBlock::kStatus, status);
}

void UrqWorker::ReleaseResults() {
  result_buffers.clear();
  for (platform::DeviceHandle handle : handles_to_close) platform::CloseDevice(handle);
  handles_to_close.clear();
}

}  // namespace tarn
