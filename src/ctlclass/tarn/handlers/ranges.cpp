// TarnCore: ranges of a file's data that are copied, listed or zeroed without passing through.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"

namespace tarn {

namespace {

TarnEvents::Offload EventOffload(TarnOffload* offload) {
  TarnEvents::Offload event;
  event.file_offset = offload->file_offset;
  event.copy_length = offload->copy_length;
  event.transfer_offset = offload->transfer_offset;
  event.time_to_live = static_cast<int32_t>(offload->time_to_live);
  event.token_type = static_cast<int32_t>(offload->token_type);
  event.token_id = offload->id;
  event.token_id_capacity = TarnOffload::kMostIdBytes;
  event.token_id_length = static_cast<int32_t>(offload->id_length);
  return event;
}

void TakeAnswer(const TarnEvents::Offload& event, TarnOffload* offload) {
  offload->transfer_length = event.transfer_length;
  offload->token_type = static_cast<uint32_t>(event.token_type);
  offload->id_length = static_cast<uint32_t>(event.token_id_length);
  offload->flags = static_cast<uint32_t>(event.flags);
}

}  // namespace

int TarnCore::OffloadReadFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) {
  TarnEvents::Offload event = EventOffload(offload);
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireOffloadReadFile(about, &event, result_code);
      });
  TakeAnswer(event, offload);
  return status;
}

int TarnCore::OffloadWriteFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) {
  TarnEvents::Offload event = EventOffload(offload);
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireOffloadWriteFile(about, &event, result_code);
      });
  TakeAnswer(event, offload);
  return status;
}

int TarnCore::QueryAllocatedRanges(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset,
                                   int64_t length, TarnControlCall* ranges) {
  ranges->returned = 0;
  if (!FiresRanges()) return 0;
  TarnEvents::Control event;
  event.output = ranges->output;
  event.output_length = static_cast<int32_t>(ranges->output_size);
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireQueryAllocatedRanges(about, offset, length, &event, result_code);
      });
  return CutAnswer(status, event.bytes_returned, ranges->output_size, &ranges->returned);
}

int TarnCore::QueryCompressionInfo(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t* information) {
  if (!FiresRanges()) return 0;
  auto value = static_cast<int64_t>(*information);
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireQueryCompressionInfo(about, &value, result_code);
      });
  *information = static_cast<uint64_t>(value);
  return status;
}

int TarnCore::ZeroizeFileRange(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset,
                               int64_t length) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireZeroizeFileRange(about, offset, length, result_code);
                     });
}

}  // namespace tarn
