// Data travels in blocks of at most the component's size. The driver hears how far it came, and why it came no further.
#include <algorithm>

#include "drvsuplib/misc/log.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"
#include "urqlib/current_request.h"

namespace tarn {

using platform::EventType;
using platform::SystemError;

namespace {

struct ReadField {
  enum : size_t { kPosition = 24, kCount = 32 };
};
struct WriteField {
  enum : size_t {
    kPosition = 24,
    kExtends = 32,
    kSetsAllocation = 33,
    kAllocationUnit = 36,
    // On the way back, over the file's address and the handle's.
    kWritten = 8,
    kHasExtended = 12,
    kStatus = 20,
  };
};

struct Moved {
  uint32_t count = 0;
  int status = 0;
};

// What the event log says of a handler that failed, and of one that claims more bytes than it was given.
struct Complaints {
  const char* failed;
  std::string (*too_many)(uint32_t block, uint32_t claimed);
};
constexpr Complaints kOfReads = {
    "%d", [](uint32_t block, uint32_t claimed) { return DsLogFormat("%d, %d", block, claimed); }};
constexpr Complaints kOfWrites = {
    "WriteCB callback returned error code %d", [](uint32_t block, uint32_t claimed) {
      return DsLogFormat("WriteCB callback returned BytesWritten %d more than BytesToWrite %d", claimed,
                         block);
    }};

void RestartClock(const TarnStorage& storage) {
  if (storage.Timeout() != 0) (void)UrqResetTimeout(storage.Timeout());
}

// `move` handles one block: position, offset in the buffer, length; it answers how much of it went through.
template <typename Move>
Moved MoveInBlocks(const TarnStorage& storage, const Complaints& complaints, uint64_t position,
                   uint32_t count, uint32_t block_size, Move move) {
  Moved moved;
  if (block_size == 0) block_size = ~0u;
  while (moved.count < count) {
    if (moved.count > 0) RestartClock(storage);
    const uint32_t block = std::min(count - moved.count, block_size);
    uint64_t done = 0;
    int status = move(position + moved.count, moved.count, block, &done);
    const bool is_too_many = status == 0 && done > block;
    if (status != 0 || is_too_many) {
      DsLogWrite(EventType::kError, is_too_many ? complaints.too_many(block, static_cast<uint32_t>(done))
                                                : DsLogFormat(complaints.failed, status));
      moved.status = is_too_many ? int{DriverError::kGeneralFailure} : status;
      return moved;
    }
    moved.count += static_cast<uint32_t>(done);
    if (done < block) {
      DsLogWrite(EventType::kInformation, DsLogFormat("%d, %d", block, static_cast<uint32_t>(done)));
      return moved;
    }
  }
  return moved;
}

// With the write, the file grows to hold it first.
int ExtendFor(TarnStorage& storage, const RequestRecord& record, uint64_t end) {
  bool sets_allocation = record.Get<uint8_t>(WriteField::kSetsAllocation) != 0;
  uint32_t unit = record.Get<uint32_t>(WriteField::kAllocationUnit);
  uint64_t allocation = unit == 0 ? end : (end + unit - 1) & ~uint64_t{unit - 1};
  int status = storage.Callbacks().SetFileSize(*record.File(), record.Handle(),
                                               sets_allocation ? &allocation : nullptr, &end);
  if (status == 0) RestartClock(storage);
  return status;
}

}  // namespace

int TarnSupRead(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckRecords(file, handle)) return error;
  ServingRequest serving({file, handle});
  uint8_t* buffer = record.Pointer<uint8_t>(RequestField::kBuffer);
  Moved moved = MoveInBlocks(
      storage, kOfReads, record.Get<uint64_t>(ReadField::kPosition), record.Get<uint32_t>(ReadField::kCount),
      storage.max_read_block, [&](uint64_t position, uint32_t offset, uint32_t count, uint64_t* read) {
        return storage.Callbacks().ReadFile(*file, handle, position, buffer + offset, count, read);
      });
  record.Set(RequestField::kBytes, moved.count);
  return moved.status;
}

int TarnSupWrite(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckRecords(file, handle)) return error;
  ServingRequest serving({file, handle});
  const uint64_t position = record.Get<uint64_t>(WriteField::kPosition);
  const uint32_t count = record.Get<uint32_t>(RequestField::kBytes);
  const uint8_t* data = record.Pointer<const uint8_t>(RequestField::kBuffer);
  const bool extends = record.Get<uint8_t>(WriteField::kExtends) != 0 &&
                       !(storage.Set().capabilities & TarnCapability::kNoSizeEventOnWrite);
  if (extends)
    if (int error = ExtendFor(storage, record, position + count)) return error;
  Moved moved =
      MoveInBlocks(storage, kOfWrites, position, count, storage.max_write_block,
                   [&](uint64_t at, uint32_t offset, uint32_t length, uint64_t* written) {
                     return storage.Callbacks().WriteFile(*file, handle, at, data + offset, length, written);
                   });
  record.Set(WriteField::kWritten, moved.count);
  record.Set(WriteField::kHasExtended, uint32_t{extends});
  record.Set(WriteField::kStatus, static_cast<uint32_t>(moved.status));
  return 0;
}

}  // namespace tarn
