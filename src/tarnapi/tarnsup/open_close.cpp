// Files are opened and closed. The driver keeps the addresses of the records that are made here.
#include <algorithm>
#include <utility>

#include "drvsuplib/errors.h"
#include "drvsuplib/ntdll.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"
#include "urqlib/current_request.h"

namespace tarn {

using platform::SystemError;

namespace {

struct CreateField {
  enum : size_t {
    kOptions = 16,
    kAccess = 20,
    kShare = 24,
    kDisposition = 26,
    kAttributes = 28,
    kWithheldAccess = 30,
    kAllocation = 32,
    kCreator = 96,
    kInformationBytes = 108,
    kInformation = 112,
    kEaBytes = 124,
    kEas = 128,
    kIsQuestion = 136,
    // On the way back, over some of the above.
    kFile = 8,
    kHandle = 16,
    kRoutedHandle = 24,
    kRoutingFlags = 32,
    kOpenFlags = 36,
  };
};
struct CloseField {
  enum : size_t { kAllocation = 24, kDeletes = 32 };
};

constexpr uint16_t kFile = 2, kEarlyClose = 3;  // subtypes; 1 is the volume, which the component never opens
constexpr uint64_t kNone = ~uint64_t{0};

struct Disposition {
  enum : uint16_t { kSupersede = 0, kOpen = 1, kCreate = 2, kOpenIf = 3, kOverwrite = 4, kOverwriteIf = 5 };
};

bool Empties(uint16_t disposition) {
  return disposition == Disposition::kSupersede || disposition == Disposition::kOverwrite ||
         disposition == Disposition::kOverwriteIf;
}

// Requests of a routed file that stay with the application.
struct RoutingFlag {
  enum : uint32_t {
    kSetSecurity = 0x400,
    kSetAttributes = 0x2000,
    kSetSize = 0x4000,
    kSetEa = 0x1000000,
    kIsRouted = 0x80000000
  };
};

// The creation options that the application sees above the attributes.
struct OptionRow {
  uint32_t option;
  uint32_t flag;
};
constexpr OptionRow kOptions[] = {
    {0x2, 0x80000000},    {0x4, 0x08000000},    {0x800, 0x10000000},    {0x8, 0x20000000},
    {0x1000, 0x04000000}, {0x4000, 0x02000000}, {0x400000, 0x00100000}, {0x200000, 0x00200000},
};

uint32_t AttributesWithFlags(const TarnStorage& storage, const RequestRecord& record) {
  uint32_t attributes = record.Get<uint16_t>(CreateField::kAttributes);
  if (!(storage.Set().capabilities & TarnCapability::kOpenFlags)) return attributes;
  for (const OptionRow& row : kOptions)
    if (record.Get<uint32_t>(CreateField::kOptions) & row.option) attributes |= row.flag;
  return attributes;
}

// A program that knows no extended attributes must not open a file that has some.
int CheckEa(TarnStorage& storage, const RequestRecord& record) {
  constexpr uint32_t kNoEaKnowledge = 0x200;
  if (!(storage.Set().capabilities & TarnCapability::kExtendedAttributes)) return 0;
  if (!(record.Get<uint32_t>(CreateField::kOptions) & kNoEaKnowledge)) return 0;
  TarnCallbacks::NameRequest names;
  TarnFileInformation information;
  int status = storage.Callbacks().GetFileInfo(record.Name(), &names, &information);
  if (status == SystemError::kFileNotFound) return 0;  // it is being made
  if (status != 0) return status;
  bool has_some = information.ea_size != 0 && information.ea_size != TarnFileInformation::kNoEaSize;
  return has_some ? SystemError::kAccessDenied : 0;
}

uint16_t FirstAttributes(uint32_t attributes) {
  constexpr uint16_t kNormal = FileAttribute::kNormal;
  uint16_t low = static_cast<uint16_t>(attributes);
  return low == 0 ? kNormal : static_cast<uint16_t>(low & ~kNormal);
}

// What the application told of a file that it has just opened.
void CompleteInformation(TarnFileRecord& file, TarnFileInformation* information) {
  uint32_t attributes = information->attributes & ~(FileAttribute::kNormal | FileAttribute::kDirectory);
  if (file.attributes & FileAttribute::kDirectory) attributes |= FileAttribute::kDirectory;
  if (attributes == 0) attributes = FileAttribute::kNormal;
  information->attributes = attributes;
  file.attributes = static_cast<uint16_t>(attributes);
  information->allocation_size = std::max(information->size, information->allocation_size);
}

int ApplySize(TarnStorage& storage, TarnHandleRecord& handle, uint16_t disposition, uint64_t allocation,
              TarnCreateResult* created) {
  TarnFileInformation& information = created->information;
  const bool has_information = created->HasInformation();
  if (Empties(disposition)) {
    const uint64_t nothing = 0;
    if (has_information) information.size = information.allocation_size = 0;
    return storage.Callbacks().SetFileSize(handle.file, &handle, &allocation, &nothing);
  }
  bool grows = static_cast<int64_t>(allocation) > (has_information ? information.allocation_size : 0);
  if (!grows) return 0;
  if (has_information) information.allocation_size = static_cast<int64_t>(allocation);
  return storage.Callbacks().SetFileSize(handle.file, &handle, &allocation, nullptr);
}

std::optional<platform::FileOwner> OwnerOfNewFile(const RequestRecord& record) {
  const uint32_t length = record.Version() >= 2 ? record.Get<uint32_t>(RequestField::kMoreBytes) : 0;
  platform::FileOwner owner;
  if (length == 0 || platform::ReadFileOwner(
                         {record.Pointer<const uint8_t>(RequestField::kMoreBuffer), length}, &owner) != 0)
    return {};
  return owner;
}

int ApplySecurity(TarnStorage& storage, TarnHandleRecord& handle, const RequestRecord& record) {
  const uint32_t length = record.Version() >= 2 ? record.Get<uint32_t>(RequestField::kMoreBytes) : 0;
  if (length == 0 || !storage.Set().Has(TarnEntry::kSetFileSecurity)) return 0;
  return TarnSetWholeSecurity(storage, handle,
                              {record.Pointer<const uint8_t>(RequestField::kMoreBuffer), length});
}

int ApplyEa(TarnStorage& storage, TarnHandleRecord& handle, const RequestRecord& record) {
  const uint32_t length = record.Version() >= 5 ? record.Get<uint32_t>(CreateField::kEaBytes) : 0;
  if (length == 0) return 0;
  return storage.Callbacks().SetEa(handle.file, &handle, record.Pointer<const void>(CreateField::kEas),
                                   length);
}

int ApplyAttributes(TarnStorage& storage, TarnHandleRecord& handle, uint32_t attributes,
                    TarnCreateResult* created) {
  FileTime time = 0;
  NtdllQuerySystemTime(&time);
  const auto now = static_cast<int64_t>(time);
  if (created->HasInformation()) created->information.last_write_time = now;
  constexpr uint32_t kByTheDriver = 0;
  return storage.Callbacks().SetFileAttributes(handle.file, &handle, {0, now, now, 0}, attributes,
                                               kByTheDriver);
}

void WriteAnswer(RequestRecord* record, TarnHandleRecord* handle, const TarnCreateResult& created,
                 uint32_t open_flags) {
  record->SetPointer(CreateField::kFile, handle ? &handle->file : nullptr);
  record->SetPointer(CreateField::kHandle, handle);
  record->Set(CreateField::kRoutedHandle, created.IsRouted() ? created.routed_handle : uint64_t{0});
  record->Set(CreateField::kRoutingFlags,
              created.IsRouted() ? created.routing_flags | RoutingFlag::kIsRouted : 0u);
  record->Set(CreateField::kOpenFlags, open_flags);
  if (record->Version() < 4 || record->Get<uint32_t>(CreateField::kInformationBytes) == 0) return;
  const bool has_information = created.HasInformation();
  if (has_information) *record->Pointer<TarnFileInformation>(CreateField::kInformation) = created.information;
  record->Set(CreateField::kInformationBytes,
              has_information ? static_cast<uint32_t>(sizeof(TarnFileInformation)) : 0u);
}

// A step without memory fails as any other does, so that what came before it is undone.
template <typename Step>
int Try(Step step) {
  try {
    return step();
  } catch (const std::bad_alloc&) {
    return SystemError::kNotEnoughMemory;
  }
}

int OpenFile(TarnStorage& storage, RequestRecord record) {
  if (int error = CheckEa(storage, record)) return error;
  const uint16_t disposition = record.Get<uint16_t>(CreateField::kDisposition);
  const uint64_t allocation = record.Get<uint64_t>(CreateField::kAllocation);
  TarnOpenRequest request = {record.Name(),
                             record.Get<uint32_t>(CreateField::kAccess),
                             AttributesWithFlags(storage, record),
                             record.Get<uint16_t>(CreateField::kShare),
                             disposition,
                             record.Get<uint32_t>(CreateField::kAccess) &
                                 ~(uint32_t{record.Get<uint16_t>(CreateField::kWithheldAccess)} << 1)};
  if (disposition == Disposition::kCreate) {
    request.effective_access = request.desired_access;
    request.owner = OwnerOfNewFile(record);
  }

  TarnFileRecord* open_file = record.File();
  TarnFileRecord& file = open_file ? *open_file : storage.NewFile();
  if (open_file == nullptr) {
    file.attributes = FirstAttributes(request.attributes);
    file.is_root = request.name == u"\\";
  }
  TarnHandleRecord& handle = storage.NewHandle(file);
  if (const uint32_t* creator =
          record.Version() >= 3 ? record.Pointer<const uint32_t>(CreateField::kCreator) : nullptr) {
    handle.creator_process_id = creator[0];
    handle.creator_thread_id = creator[1];
  }

  TarnCreateResult created;
  created.is_question = record.Get<uint32_t>(CreateField::kIsQuestion) != 0;
  ServingRequest serving({&file, &handle, &created});
  uint32_t open_flags = 0;
  int status = Try([&] {
    if (disposition == Disposition::kCreate)
      return storage.Callbacks().CreateFile(handle, request, &open_flags);
    if (disposition <= Disposition::kOverwriteIf)
      return storage.Callbacks().OpenFile(handle, request, &open_flags);
    return 0;
  });
  if (created.IsRouted()) UrqCloseAfterFetch(created.routed_handle);
  if (status != 0 || created.IsRoutedInFull()) {
    storage.FreeHandle(handle);
    if (status == 0) WriteAnswer(&record, nullptr, created, open_flags);
    return status;
  }

  if (file.open_count == 0 && !created.IsRouted() && created.HasInformation())
    CompleteInformation(file, &created.information);
  storage.CountOpen(handle);
  auto stays_here = [&](uint32_t flag) { return !created.IsRouted() || (created.routing_flags & flag); };
  status = Try([&] {
    int error = 0;
    if (stays_here(RoutingFlag::kSetSize))
      error = ApplySize(storage, handle, disposition, allocation, &created);
    if (error == 0 && stays_here(RoutingFlag::kSetSecurity)) error = ApplySecurity(storage, handle, record);
    if (error == 0 && stays_here(RoutingFlag::kSetEa)) error = ApplyEa(storage, handle, record);
    if (error == 0 && Empties(disposition) && stays_here(RoutingFlag::kSetAttributes))
      error = ApplyAttributes(storage, handle, request.attributes, &created);
    return error;
  });
  if (status == 0) {
    WriteAnswer(&record, &handle, created, open_flags);
    return 0;
  }
  TarnCleanUpHandle(storage, handle);  // what was made goes again
  TarnCloseHandle(storage, handle, disposition == Disposition::kCreate);
  storage.FreeHandle(handle);
  return status;
}

}  // namespace

int TarnSupCreateGroup(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  return record.Subtype() == kFile ? OpenFile(storage, record) : SystemError::kInvalidFunction;
}

void TarnCleanUpHandle(TarnStorage& storage, TarnHandleRecord& handle) {
  handle.is_cleaned_up = true;
  if (storage.Set().Has(TarnEntry::kCleanupFile)) {
    ServingRequest serving({&handle.file, &handle});
    storage.Callbacks().CleanupFile(handle);
  }
  std::lock_guard lock(storage.Mutex());
  --handle.file.uncleaned_count;
}

int TarnCloseHandle(TarnStorage& storage, TarnHandleRecord& handle, bool delete_file) {
  ServingRequest serving({&handle.file, &handle});
  const int error = storage.Callbacks().CloseFile(handle, delete_file && handle.file.open_count == 1);
  std::lock_guard lock(storage.Mutex());
  --handle.file.open_count;
  return error;
}

int TarnSupCleanupGroup(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (record.Subtype() != kFile) return SystemError::kInvalidFunction;
  TarnCleanUpHandle(storage, *record.Handle());
  return 0;
}

int TarnSupCloseGroup(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  const bool is_early = record.Subtype() == kEarlyClose;
  if (record.Subtype() != kFile && !is_early) return SystemError::kInvalidFunction;
  TarnHandleRecord& handle = *record.Handle();
  int error = 0;  // of a deletion; nobody hears of any other
  if (!handle.is_closed_early) {
    const uint64_t allocation = record.Get<uint64_t>(CloseField::kAllocation);
    if (allocation != kNone) {
      ServingRequest serving({&handle.file, &handle});
      storage.Callbacks().SetFileSize(handle.file, &handle, &allocation, nullptr);
    }
    const bool deletes = record.Get<uint32_t>(CloseField::kDeletes) != 0;
    const int result = TarnCloseHandle(storage, handle, deletes);
    if (deletes) error = result;
  }
  if (is_early) {
    std::lock_guard lock(storage.Mutex());
    if (!std::exchange(handle.is_closed_early, true)) ++handle.file.kept_count;
    return error;
  }
  if (handle.is_closed_early) {
    std::lock_guard lock(storage.Mutex());
    --handle.file.kept_count;
  }
  storage.FreeHandle(handle);
  return error;
}

}  // namespace tarn
