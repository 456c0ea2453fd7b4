// Copies that the application makes itself, and ranges of a file that are listed or zeroed.
#include <algorithm>

#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct RangesField {
  enum : size_t { kReturned = 24 };
};
struct CompressionField {
  enum : size_t { kInformation = 24 };
};
struct ZeroizeField {
  enum : size_t { kOffset = 24, kLength = 32 };
};

// The token in a copy's block: its type, the length of its id, the id.
struct Token {
  static constexpr size_t kIdLength = 6, kId = 8;
};
struct OffloadAnswer {
  static constexpr uint32_t kReadSize = 528, kWriteSize = 16;
  static constexpr size_t kToken = 16;
};

}  // namespace

int TarnSupOffloadReadFile(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  if (int error = CheckEntry(storage, TarnEntry::kOffload)) return error;
  record.Set(RequestField::kBytes, uint32_t{0});
  uint8_t* block = record.Pointer<uint8_t>(RequestField::kBuffer);
  TarnOffload offload;
  offload.time_to_live = LoadLittle<uint32_t>(block + 8);
  offload.file_offset = LoadLittle<int64_t>(block + 16);
  offload.copy_length = LoadLittle<int64_t>(block + 24);
  ServingRequest serving({record.File(), record.Handle()});
  if (int error = storage.Callbacks().OffloadReadFile(*record.File(), record.Handle(), &offload))
    return error;
  if (offload.id_length > TarnOffload::kMostIdBytes) return DriverError::kGeneralFailure;
  uint8_t* token = block + OffloadAnswer::kToken;
  std::fill_n(token, TarnOffload::kTokenSize, uint8_t{0});
  StoreLittle(block, OffloadAnswer::kReadSize);
  StoreLittle(block + 4, offload.flags);
  StoreLittle(block + 8, offload.transfer_length);
  StoreLittle(token, offload.token_type);
  StoreLittle(token + Token::kIdLength, static_cast<uint16_t>(offload.id_length));
  std::copy(std::begin(offload.id), std::end(offload.id), token + Token::kId);
  record.Set(RequestField::kBytes, OffloadAnswer::kReadSize);
  return 0;
}

int TarnSupOffloadWriteFile(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  if (int error = CheckEntry(storage, TarnEntry::kOffload)) return error;
  record.Set(RequestField::kBytes, uint32_t{0});
  uint8_t* block = record.Pointer<uint8_t>(RequestField::kBuffer);
  const uint8_t* token = block + 32;
  TarnOffload offload;
  offload.file_offset = LoadLittle<int64_t>(block + 8);
  offload.copy_length = LoadLittle<int64_t>(block + 16);
  offload.transfer_offset = LoadLittle<int64_t>(block + 24);
  offload.token_type = LoadLittle<uint32_t>(token);
  offload.id_length = LoadLittle<uint16_t>(token + Token::kIdLength);
  if (offload.id_length > TarnOffload::kMostIdBytes) return SystemError::kInvalidParameter;
  std::copy_n(token + Token::kId, offload.id_length, offload.id);
  ServingRequest serving({record.File(), record.Handle()});
  if (int error = storage.Callbacks().OffloadWriteFile(*record.File(), record.Handle(), &offload))
    return error;
  StoreLittle(block, OffloadAnswer::kWriteSize);
  StoreLittle(block + 4, offload.flags);
  StoreLittle(block + 8, offload.transfer_length);
  record.Set(RequestField::kBytes, OffloadAnswer::kWriteSize);
  return 0;
}

int TarnSupQueryAllocatedRanges(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  const uint8_t* range = record.Pointer<const uint8_t>(RequestField::kBuffer);
  TarnControlCall ranges;
  ranges.output = record.Pointer<void>(RequestField::kMoreBuffer);
  ranges.output_size = record.Get<uint32_t>(RequestField::kMoreBytes);
  ServingRequest serving({record.File(), record.Handle()});
  int status = storage.Callbacks().QueryAllocatedRanges(
      *record.File(), record.Handle(), LoadLittle<int64_t>(range), LoadLittle<int64_t>(range + 8), &ranges);
  record.Set(RangesField::kReturned, ranges.returned);
  return status;
}

int TarnSupQueryCompressionInfo(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  uint64_t information = 0;
  ServingRequest serving({record.File(), record.Handle()});
  int status = storage.Callbacks().QueryCompressionInfo(*record.File(), record.Handle(), &information);
  record.Set(CompressionField::kInformation, information);
  return status;
}

int TarnSupZeroizeFileRange(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().ZeroizeFileRange(*record.File(), record.Handle(),
                                              record.Get<int64_t>(ZeroizeField::kOffset),
                                              record.Get<int64_t>(ZeroizeField::kLength));
}

}  // namespace tarn
