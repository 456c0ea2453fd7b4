// Requests of the volume itself, and flushing.
#include <algorithm>

#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

namespace {

struct VolumeSizeField {
  enum : size_t { kTotal = 8, kFree = 16 };
};
struct LabelField {
  enum : size_t { kWantsLabel = 4, kId = 8 };
};

}  // namespace

int TarnSupVolumeSize(TarnStorage& storage, uint8_t* bytes) {
  constexpr uint64_t kSmallestVolume = 16;
  RequestRecord record(bytes);
  ServingRequest serving({});
  uint64_t total = 0, available = 0;
  if (int error = storage.Callbacks().GetVolumeSize(&total, &available)) return error;
  total = std::max(total, kSmallestVolume);
  record.Set(VolumeSizeField::kTotal, total);
  record.Set(VolumeSizeField::kFree, std::min(available, total));
  return 0;
}

int TarnSupVolumeLabel(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  ServingRequest serving({});
  bool wants_label = record.Get<uint32_t>(LabelField::kWantsLabel) != 0;
  if (wants_label) {
    std::u16string label;
    if (int error = storage.Callbacks().GetVolumeLabel(&label)) return error;
    std::copy(label.begin(), label.end(), record.Pointer<char16_t>(RequestField::kBuffer));
    record.Set(RequestField::kBytes, static_cast<uint32_t>(label.size() * sizeof(char16_t)));
  }
  uint32_t id = 0;
  if (int error = storage.Callbacks().GetVolumeId(&id)) return error;
  record.Set(LabelField::kId, id);
  return 0;
}

int TarnSupSetVolumeLabel(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  ServingRequest serving({});
  return storage.Callbacks().SetVolumeLabel(record.Text(RequestField::kBytes, RequestField::kBuffer));
}

int TarnSupFlush(TarnStorage& storage, uint8_t* bytes) {
  TarnFileRecord* file = RequestRecord(bytes).File();
  if (file != nullptr && file->open_count == 0) return platform::SystemError::kFileInvalid;
  return storage.Set().Has(TarnEntry::kFlushFile) ? storage.Callbacks().FlushFile(file) : 0;
}

}  // namespace tarn
