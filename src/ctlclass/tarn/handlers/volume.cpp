// TarnCore: requests of the volume itself, and the threads that serve it.
#include <algorithm>

#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "netlib/base/component/thread_data_registry.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

int TarnCore::Mount() {
  volume_.SetMounted(true);
  int status = HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireMount(result_code); }).status;
  if (status != 0) volume_.SetMounted(false);
  return status;
}

void TarnCore::Unmount() {
  int status = HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireUnmount(result_code); }).status;
  volume_.SetMounted(false);
  platform::SetLastError(status);
}

int TarnCore::WorkerThreadCreation() {
  // Without it the thread's errors would outlive the thread.
  ThreadDataRegistry* registry = ThreadDataRegistry::Instance();
  if (registry != nullptr && !registry->IsUsable()) return 1;
  return HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireWorkerThreadCreation(result_code); })
      .status;
}

void TarnCore::WorkerThreadTermination() {
  HandleEvent(nullptr, [&](int32_t*) { events_.FireWorkerThreadTermination(); });
}

int TarnCore::GetVolumeSize(uint64_t* total_sectors, uint64_t* free_sectors) {
  int64_t total = 0, available = 0;
  Outcome outcome = HandleEvent(
      nullptr, [&](int32_t* result_code) { events_.FireGetVolumeSize(&total, &available, result_code); });
  if (outcome.status != 0) return outcome.status;
  *total_sectors = static_cast<uint64_t>(std::max<int64_t>(total, 0));
  *free_sectors = static_cast<uint64_t>(std::max<int64_t>(available, 0));
  return 0;
}

int TarnCore::GetVolumeLabel(std::u16string* label) {
  constexpr int kMostCharacters = 32;
  char16_t buffer[kMostCharacters + 1] = {};
  TarnEventText text = {buffer, kMostCharacters, 0};
  Outcome outcome =
      HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireGetVolumeLabel(&text, result_code); });
  if (outcome.status == 0) label->assign(buffer, text.length);
  return outcome.status;
}

int TarnCore::SetVolumeLabel(std::u16string_view label) {
  std::u16string text(label);
  return HandleEvent(nullptr,
                     [&](int32_t* result_code) { events_.FireSetVolumeLabel(text.c_str(), result_code); })
      .status;
}

int TarnCore::GetVolumeId(uint32_t* id) {
  int32_t answer = 0;
  Outcome outcome =
      HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireGetVolumeId(&answer, result_code); });
  if (outcome.status == 0) *id = static_cast<uint32_t>(answer);
  return outcome.status;
}

int TarnCore::FlushFile(TarnFileRecord* record) {
  if (record == nullptr)
    return HandleEvent(nullptr, [&](int32_t* result_code) { events_.FireFlushFile({}, result_code); }).status;
  TarnFile* file = FileOf(*record);
  if (int error = CheckOpen(file, nullptr, DriverError::kNoOpenHandle)) return error;
  int status = HandleFileEvent(*file, nullptr, [&](TarnEventFile* about, int32_t* result_code) {
                 events_.FireFlushFile(*about, result_code);
               }).status;
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status;
}

}  // namespace tarn
