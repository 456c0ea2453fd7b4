// What a name leads to, and what an open file is told to change of itself.
#include <algorithm>

#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"
#include "urqlib/current_request.h"

namespace tarn {

using platform::SystemError;

namespace {

struct InformationField {
  enum : size_t {
    kFlags = 8,
    kAnswer = 80,
    kName = 88,
    kNameBytes = 92,
    kShortName = 104,
    kShortNameBytes = 108,
    kReparseBytes = 124,
    kReparseBuffer = 128,
    kOwner = 136,
  };
};
struct AttributesField {
  enum : size_t { kOrigin = 24 };
};
struct SizeField {
  enum : size_t { kEndOfFile = 24, kAllocation = 32 };
};
struct ValidLengthField {
  enum : size_t { kLength = 24 };
};
struct IsEmptyField {
  enum : size_t { kIsAboutToGo = 24 };
};

constexpr uint64_t kUnchanged = ~uint64_t{0};
constexpr uint16_t kLibraryBuffer = 4;  // the answer lies in memory of ours

struct InformationFlag {
  enum : uint32_t { kStartsAsDirectory = 0x2, kStartsAsFile = 0x4, kNoEaSize = 0x8 };
};

// A name that comes back: mode, capacity in bytes and buffer stand at fixed distances. Cut to what fits.
int ReturnName(RequestRecord* record, size_t mode_offset, const std::u16string& name) {
  const size_t length_offset = mode_offset + 4, buffer_offset = mode_offset + 8;
  uint16_t capacity = record->Get<uint16_t>(length_offset);
  if (capacity == 0) return 0;
  if (record->Get<uint16_t>(mode_offset) == kLibraryBuffer) {
    uint8_t* buffer = UrqThreadBufferAlloc(capacity);
    if (buffer == nullptr) return platform::GetLastError();
    record->SetPointer(buffer_offset, buffer);
  }
  char16_t* buffer = record->Pointer<char16_t>(buffer_offset);
  size_t count = std::min<size_t>(name.size(), capacity / sizeof(char16_t));
  std::copy_n(name.begin(), count, buffer);
  if (count < capacity / sizeof(char16_t)) buffer[count] = 0;
  record->Set(length_offset, static_cast<uint16_t>(count * sizeof(char16_t)));
  return 0;
}

// Four numbers, for a driver that offers room: whether there is an owner, the permission bits, the user, the group.
void ReturnOwner(RequestRecord* record, const std::optional<platform::FileOwner>& owner) {
  uint8_t* answer = record->Pointer<uint8_t>(InformationField::kOwner);
  if (answer == nullptr || !owner) return;
  const uint32_t numbers[] = {1, owner->mode, owner->user, owner->group};
  for (uint32_t number : numbers) {
    StoreLittle(answer, number);
    answer += sizeof number;
  }
}

constexpr uint32_t kWithReparseData = 5;  // the record's version

// Older drivers only want the tag, and that when the component has not given it.
int ReturnReparseData(TarnStorage& storage, RequestRecord* record, TarnFileInformation* information) {
  const bool wants_data = record->Version() >= kWithReparseData;
  if (!wants_data && information->reparse_tag != 0) return 0;
  uint8_t tag_only[32] = {};
  uint32_t length =
      wants_data ? record->Get<uint32_t>(InformationField::kReparseBytes) : uint32_t{sizeof tag_only};
  const uint32_t size = length;
  uint8_t* buffer = wants_data ? UrqThreadBufferAlloc(std::max<size_t>(length, sizeof tag_only)) : tag_only;
  if (buffer == nullptr) return platform::GetLastError();
  if (wants_data) record->SetPointer(InformationField::kReparseBuffer, buffer);
  if (!storage.Set().Has(TarnEntry::kReparsePoints)) return SystemError::kNotSupported;
  int status = storage.Callbacks().GetReparsePointByName(record->Name(), buffer, &length);
  if (status == 0 && length > size) status = SystemError::kMoreData;
  if (status != 0 && status != SystemError::kMoreData) return status;
  length = std::min(length, size);
  if (information->reparse_tag == 0 && length >= sizeof(uint32_t))
    information->reparse_tag = LoadLittle<uint32_t>(buffer);
  if (!wants_data) return 0;
  record->Set(InformationField::kReparseBytes, length);
  return status;
}

}  // namespace

int TarnSupGetInformation(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  ServingRequest serving({});
  const uint32_t flags = record.Get<uint32_t>(InformationField::kFlags);
  TarnCallbacks::NameRequest names;
  names.wants_ea_size = !(flags & InformationFlag::kNoEaSize);
  if (record.Version() >= 3) {
    names.real_name_capacity = record.Get<uint16_t>(InformationField::kNameBytes) / sizeof(char16_t);
    names.wants_real_name = names.real_name_capacity > 0;
  }
  names.wants_short_name =
      record.Version() >= 4 && record.Get<uint16_t>(InformationField::kShortNameBytes) > 0;

  TarnFileInformation information;
  if (flags & InformationFlag::kStartsAsDirectory)
    information.attributes = FileAttribute::kDirectory;
  else if (flags & InformationFlag::kStartsAsFile)
    information.attributes = FileAttribute::kNormal;
  information.link_count = 1;
  if (int error = storage.Callbacks().GetFileInfo(record.Name(), &names, &information)) return error;
  if (record.Version() >= 3)
    if (int error = ReturnName(&record, InformationField::kName, names.real_name)) return error;
  if (record.Version() >= 4)
    if (int error = ReturnName(&record, InformationField::kShortName, names.short_name)) return error;

  bool is_reparse_point = (information.attributes & FileAttribute::kReparsePoint) &&
                          (storage.Set().capabilities & TarnCapability::kReparsePoints);
  int status = is_reparse_point ? ReturnReparseData(storage, &record, &information) : 0;
  if (!is_reparse_point) {
    information.attributes &= ~FileAttribute::kReparsePoint;
    information.reparse_tag = 0;
    if (record.Version() >= kWithReparseData) record.Set(InformationField::kReparseBytes, uint32_t{0});
  }
  *record.Pointer<TarnFileInformation>(InformationField::kAnswer) = information;
  if (record.Version() >= kWithReparseData) ReturnOwner(&record, names.owner);
  return status;
}

int TarnSupSetAttributes(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (file == nullptr) return 0;
  if (handle != nullptr && handle->is_closed_early) return SystemError::kOperationAborted;
  const uint8_t* basic = record.Pointer<const uint8_t>(RequestField::kBuffer);
  int64_t times[4];
  bool sets_time = false;
  for (int i = 0; i < 4; ++i) {
    times[i] = std::max<int64_t>(LoadLittle<int64_t>(basic + i * sizeof(int64_t)), 0);
    sets_time = sets_time || times[i] > 0;
  }
  const uint32_t attributes = LoadLittle<uint32_t>(basic + sizeof times);
  if (!sets_time && (attributes == 0 || attributes == file->attributes)) return 0;
  ServingRequest serving({file, handle});
  int status = storage.Callbacks().SetFileAttributes(*file, handle, times, attributes,
                                                     record.Get<uint32_t>(AttributesField::kOrigin));
  if (status == 0 && attributes != 0) file->attributes = static_cast<uint16_t>(attributes);
  return status;
}

int TarnSupSetSize(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckRecords(file, handle)) return error;
  const uint64_t size = record.Get<uint64_t>(SizeField::kEndOfFile),
                 allocation = record.Get<uint64_t>(SizeField::kAllocation);
  ServingRequest serving({file, handle});
  return storage.Callbacks().SetFileSize(*file, handle, allocation == kUnchanged ? nullptr : &allocation,
                                         size == kUnchanged ? nullptr : &size);
}

int TarnSupSetValidDataLength(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckRecords(file, handle)) return error;
  if (!storage.Set().Has(TarnEntry::kSetValidDataLength)) return SystemError::kNotSupported;
  ServingRequest serving({file, handle});
  return storage.Callbacks().SetValidDataLength(*file, handle,
                                                record.Get<uint64_t>(ValidLengthField::kLength));
}

int TarnSupRename(TarnStorage& storage, uint8_t* bytes) {
  constexpr uint32_t kWithOpenFiles = 5;  // older drivers rename no folder with any in it
  enum : uint16_t { kInEventsAlone = 1, kIsAnother = 2, kToFreeName = 3 };  // subtypes
  constexpr size_t kIsClosed = 24;
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckHandle(handle)) return error;
  ServingRequest serving({&handle->file, handle});
  if (record.Subtype() == kInEventsAlone || record.Subtype() == kIsAnother) {
    const bool is_closed =
        storage.Callbacks().ChangeName(handle->file, record.Name(), record.Subtype() == kIsAnother);
    record.Set(kIsClosed, uint32_t{is_closed});
    return 0;
  }
  std::span<TarnFileRecord* const> below;
  if (record.Version() >= kWithOpenFiles)
    below = {record.Pointer<TarnFileRecord* const>(RequestField::kMoreBuffer),
             record.Get<uint32_t>(RequestField::kMoreBytes) / sizeof(TarnFileRecord*)};
  return storage.Callbacks().RenameOrMoveFile(*handle, record.Name(), below, record.Subtype() != kToFreeName);
}

int TarnSupCanBeDeleted(TarnStorage& storage, uint8_t* bytes) {
  TarnHandleRecord* handle = RequestRecord(bytes).Handle();
  if (int error = CheckHandle(handle)) return error;
  ServingRequest serving({&handle->file, handle});
  return storage.Callbacks().CanFileBeDeleted(*handle);
}

int TarnSupIsDirectoryEmpty(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckHandle(handle)) return error;
  const bool is_about_to_go = record.Get<uint64_t>(IsEmptyField::kIsAboutToGo) != 0;
  ServingRequest serving({&handle->file, handle});
  int status =
      storage.Set().Has(TarnEntry::kIsDirectoryEmpty) ? storage.Callbacks().IsDirectoryEmpty(*handle) : 0;
  return status == 0 && is_about_to_go ? storage.Callbacks().CanFileBeDeleted(*handle) : status;
}

}  // namespace tarn
