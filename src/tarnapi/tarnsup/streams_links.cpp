// A file's streams and hard links, in the layouts that the driver hands on to programs, and its path by its id.
#include <algorithm>

#include "drvsuplib/record_text.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct NameByIdField {
  enum : size_t { kFileId = 8 };
};

constexpr size_t kStreamHeader = 24, kLinksHeader = 8, kLinkHeader = 20;

void WriteStream(uint8_t* entry, const TarnStream& stream) {
  StoreLittle(entry, uint32_t{0});
  StoreLittle(entry + 4, static_cast<uint32_t>(stream.name.size() * sizeof(char16_t)));
  StoreLittle(entry + 8, stream.size);
  StoreLittle(entry + 16, stream.allocation_size);
  StoreText(entry + kStreamHeader, stream.name);
}

}  // namespace

int TarnSupEnumerateStreams(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckHandle(handle)) return error;
  if (int error = CheckEntry(storage, TarnEntry::kNamedStreams)) return error;
  ServingRequest serving({&handle->file, handle});
  const size_t size = record.Get<uint32_t>(RequestField::kBytes);
  uint8_t* const answer = record.Pointer<uint8_t>(RequestField::kBuffer);
  size_t at = 0, end = 0, previous = 0;
  int status = 0;
  while (status == 0) {
    size_t room = size > at + kStreamHeader ? size - at - kStreamHeader : 0;
    TarnStream stream;
    status = storage.Callbacks().EnumerateNamedStreams(*handle, static_cast<uint32_t>(room), &stream);
    if (status != 0) break;
    WriteStream(answer + at, stream);
    if (at > 0) StoreLittle(answer + previous, static_cast<uint32_t>(at - previous));
    previous = at;
    end = at + kStreamHeader + stream.name.size() * sizeof(char16_t);
    at = (end + 7) & ~size_t{7};
  }
  if (status == SystemError::kInsufficientBuffer) status = SystemError::kMoreData;
  if (status == SystemError::kFileNotFound || status == SystemError::kNoMoreFiles) status = 0;
  bool has_answer = status == 0 || status == SystemError::kMoreData;
  record.Set(RequestField::kBytes, static_cast<uint32_t>(has_answer ? end : 0));
  return status;
}

// Those that don't fit are only counted, and shorter ones behind them still come.
int TarnSupEnumerateHardLinks(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckHandle(handle)) return error;
  if (int error = CheckEntry(storage, TarnEntry::kEnumerateHardLinks)) return error;
  const size_t size = record.Get<uint32_t>(RequestField::kBytes);
  if (size < kLinksHeader) {
    record.Set(RequestField::kBytes, uint32_t{0});
    return SystemError::kMoreData;
  }
  ServingRequest serving({&handle->file, handle});
  std::vector<TarnHardLink> links;
  if (int error = storage.Callbacks().EnumerateHardLinks(*handle, &links)) {
    // There was room for every name: the program can't help with a larger buffer.
    const bool wants_room = error == SystemError::kInsufficientBuffer || error == SystemError::kMoreData;
    return wants_room ? int{SystemError::kInvalidData} : error;
  }
  uint8_t* const answer = record.Pointer<uint8_t>(RequestField::kBuffer);
  size_t needed = kLinksHeader, at = kLinksHeader, previous = 0;
  uint32_t count = 0;
  for (const TarnHardLink& link : links) {
    size_t entry_size = kLinkHeader + (link.name.size() + 1) * sizeof(char16_t);
    needed += entry_size;
    if (entry_size > size - at) continue;
    StoreLittle(answer + at, uint32_t{0});
    StoreLittle(answer + at + 8, link.parent_id);
    StoreLittle(answer + at + 16, static_cast<uint32_t>(link.name.size()));
    StoreText(answer + at + kLinkHeader, std::u16string_view(link.name.c_str(), link.name.size() + 1));
    if (count++ > 0) StoreLittle(answer + previous, static_cast<uint32_t>(at - previous));
    previous = at;
    at += entry_size;
  }
  StoreLittle(answer, static_cast<uint32_t>(needed));
  StoreLittle(answer + 4, count);
  record.Set(RequestField::kBytes, static_cast<uint32_t>(at));
  return 0;
}

int TarnSupCreateHardLink(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckHandle(handle)) return error;
  if (int error = CheckEntry(storage, TarnEntry::kCreateHardLink)) return error;
  ServingRequest serving({&handle->file, handle});
  return storage.Callbacks().CreateHardLink(*handle, record.Name());
}

int TarnSupGetFileNameByFileId(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckEntry(storage, TarnEntry::kFileNameByFileId)) return error;
  uint8_t* const answer = record.Pointer<uint8_t>(RequestField::kBuffer);
  const size_t room = record.Get<uint16_t>(RequestField::kBytes);
  if (room >= sizeof(char16_t)) StoreLittle(answer, char16_t{0});  // until there is a path
  ServingRequest serving({});
  std::u16string path;
  if (int error =
          storage.Callbacks().GetFileNameByFileId(record.Get<uint64_t>(NameByIdField::kFileId), &path))
    return error;
  const size_t path_bytes = path.size() * sizeof(char16_t);
  if (path_bytes > room) return SystemError::kMoreData;
  StoreText(answer, path);
  record.Set(RequestField::kBytes, static_cast<uint32_t>(path_bytes));
  return 0;
}

}  // namespace tarn
