// The calls of the interface that work on one file, by its id.
#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"
#include "cache/blocks/file_folder.h"
#include "cache/engine.h"
#include "vault/errors.h"

namespace tarn {
namespace {

constexpr int64_t kWholeFile = -1;  // as a prefetch size; as a file size: the one that is stored

int RefuseNegative(const char16_t* parameter) {
  CacheLog(LogLevel::kErrors, "The value of the '%s' parameter must be greater or equal to 0", parameter);
  return CacheError::kInvalidValue;
}

int CheckPrefetch(int64_t prefetch_size, int64_t file_size) {
  if (prefetch_size == kWholeFile || prefetch_size == 0) return 0;
  if (prefetch_size > 0 && prefetch_size <= file_size) return 0;
  CacheLog(LogLevel::kErrors,
           "Value of '%s' must be PREFETCH_NOTHING, or PREFETCH_ALL, or in the range between 1 and %d",
           u"PrefetchSize", file_size);
  return CacheError::kInvalidValue;
}

template <typename Byte>
int CheckTransfer(const FileTransfer<Byte>& transfer) {
  const auto buffer_size = static_cast<int64_t>(transfer.buffer.size());
  if (transfer.position < 0) return RefuseNegative(u"Position");
  if (transfer.index < 0 || transfer.index >= buffer_size) {
    CacheLog(LogLevel::kErrors, "Value of the '%s' parameter must be in range 0 to %d", u"Index",
             buffer_size - 1);
    return CacheError::kInvalidValue;
  }
  if (transfer.count < 0) return RefuseNegative(u"Count");
  if (transfer.count > buffer_size - transfer.index) {
    CacheLog(LogLevel::kErrors,
             "Data of size %d at offset %d overlap the upper buffer boundary:", transfer.count,
             transfer.index);
    CacheLog(LogLevel::kErrors, "\tbuffer size is %d", buffer_size);
    return CacheError::kInvalidValue;
  }
  if (transfer.count > INT64_MAX - transfer.position) {
    CacheLog(LogLevel::kErrors, "No file is that long");
    return CacheError::kInvalidValue;
  }
  return 0;
}

template <typename Byte>
std::span<Byte> BytesOf(const FileTransfer<Byte>& transfer) {
  return transfer.buffer.subspan(static_cast<size_t>(transfer.index), static_cast<size_t>(transfer.count));
}

// Says how a call ended.
int Tell(int error, const char* done, const char* failed) {
  if (error == 0)
    CacheLog(LogLevel::kDetails, done);
  else if (error != kOtherId)  // which is no end
    CacheLog(LogLevel::kWarnings, failed, error);
  return error;
}

}  // namespace

template <typename Work>
int CacheEngine::WithFile(const std::u16string& id, int error_if_absent, const Work& work) {
  if (id.empty()) {
    CacheLog(LogLevel::kErrors, "Empty File Id");
    return CacheError::kInvalidValue;
  }
  const OperationCount::Pass call(calls_);
  if (!call) {
    CacheLog(LogLevel::kErrors, "Cache not opened");
    return CacheError::kCacheNotOpen;
  }
  for (;;) {
    const FoundFile file = Find(id);
    if (file.ptr == nullptr) break;
    if (const int error = work(file); error != kOtherId) return error;
  }
  CacheLog(LogLevel::kErrors, "'%s' not found", id);
  return error_if_absent;
}

template <typename Work>
int CacheEngine::WithOpenFile(const std::u16string& id, int error_if_absent, const Work& work) {
  return WithFile(id, error_if_absent, [&](const FoundFile& file) {
    const OperationCount::Pass use = file->Use();
    if (use) return work(file);
    if (file.Told(0) != 0) return kOtherId;
    CacheLog(LogLevel::kErrors, "'%s' is not open.", id);
    return int{CacheError::kFileNotOpen};
  });
}

// Opening and closing

int CacheEngine::OpenFile(const std::u16string& id, const FileOpening& opening) {
  CacheLog(LogLevel::kDetails, "Opening file '%s' (size = %d)", id, opening.size);
  if (id.empty()) {
    CacheLog(LogLevel::kErrors, "Empty File Id");
    return CacheError::kInvalidValue;
  }
  if (opening.size < kWholeFile) return RefuseNegative(u"FileSize");
  const OperationCount::Pass call(calls_);
  if (!call) {
    CacheLog(LogLevel::kErrors, "Cache not opened");
    return CacheError::kCacheNotOpen;
  }
  for (;;)
    if (const int error = OpenNow(id, opening); error != kOtherId) return error;
}

int CacheEngine::OpenNow(const std::u16string& id, const FileOpening& opening) {
  FoundFile file;
  if (int error = FindOrAdd(id, opening, &file)) return error;
  if (int error = file->Open(opening.context, file.since)) {
    if (file->IsDeleted()) Forget(id, file.ptr);  // by others, or as there is nothing of a new one
    return error == CacheError::kFileNotFound ? kOtherId : error;
  }
  const int error = OpenFound(file, opening);
  if (error != kOtherId) return error;
  // Nobody has asked for it under the id that it has now.
  const FlushMode flush = cache_.auto_flush ? FlushMode::kAsynchronous : FlushMode::kNone;
  (void)file->Close({.flush = flush, .delay = static_cast<uint64_t>(cache_.settings.close_flush_delay)});
  return kOtherId;
}

int CacheEngine::FindOrAdd(const std::u16string& id, const FileOpening& opening, FoundFile* file) {
  *file = Find(id);
  const bool exists = file->ptr != nullptr;
  if (!exists && opening.size == kWholeFile) return RefuseNegative(u"FileSize");
  const int64_t size = opening.size == kWholeFile ? file->ptr->Size() : opening.size;
  if (int error = CheckPrefetch(opening.prefetch_size, size)) return error;
  if (exists) {
    CacheLog(LogLevel::kProgress, "File alrady exists");
    return 0;
  }
  CacheLog(LogLevel::kDetails, "New file is being created");
  FileProperties properties{.id = id, .size = size, .is_local = opening.is_local};
  if (opening.is_local) properties.zeros = {0, size};
  file->ptr = std::make_shared<CachedFile>(cache_, NewFileFolder(), std::move(properties), true);
  if (int error = Add(id, file->ptr)) return error;
  CacheLog(LogLevel::kDetails, "File added");
  return 0;
}

// It stays open, whatever comes of this.
int CacheEngine::OpenFound(const FoundFile& file, const FileOpening& opening) {
  const OperationCount::Pass use = file->Use();
  if (!use) return 0;  // somebody closed it for all
  file->SetBlockSizes(opening.read_block_size, opening.write_block_size);
  if (opening.size != kWholeFile)
    if (int error = file->writer().Resize(opening.size, !file->IsLocal(), file.since)) return error;
  if (opening.prefetch_size == 0) return 0;
  if (file->IsLocal() || cache_.settings.cache_mode == CacheMode::kPassThrough) {
    CacheLog(LogLevel::kErrors,
             file->IsLocal() ? "File '%s' is a local file, can not prefetch data"
                             : "Passthrough mode is enabled, can not prefetch data",
             file->Id());
    return CacheError::kInvalidContext;
  }
  const int64_t size = file->Size();
  file->reader().Prefetch(
      {0, opening.prefetch_size == kWholeFile ? size : std::min(opening.prefetch_size, size)});
  return 0;
}

int CacheEngine::CloseFile(const std::u16string& id) {
  const CacheSettings& settings = cache_.settings;
  FlushMode flush = FlushMode::kNone;
  if (cache_.auto_flush)
    flush = settings.close_flush_delay > 0 ? FlushMode::kAsynchronous : FlushMode::kSynchronous;
  PurgeMode purge = PurgeMode::kNone;
  if (settings.purge_on_close == 1)
    purge = settings.purge_delay > 0 ? PurgeMode::kAfterDelay : PurgeMode::kAtOnce;
  return CloseFile(id, flush, purge);
}

int CacheEngine::CloseFile(const std::u16string& id, FlushMode flush, PurgeMode purge) {
  CacheLog(LogLevel::kDetails, "Closing '%s'", id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const auto delay =
        static_cast<uint64_t>(flush == FlushMode::kAsynchronous ? cache_.settings.close_flush_delay : 0);
    const int error = file->Close({.since = file.since, .flush = flush, .delay = delay, .purge = purge});
    if (error == 0)
      CacheLog(LogLevel::kProgress, "'%s' has been closed", id);
    else if (error != kOtherId)
      CacheLog(LogLevel::kWarnings, "'%s' has NOT been closed due to error %d", id, error);
    return error;
  });
}

int CacheEngine::DeleteFile(const std::u16string& id) {
  CacheLog(LogLevel::kDetails, "Deleting '%s'", id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const int error = DeleteFile(file.ptr, nullptr, file.since);
    if (error == 0)
      CacheLog(LogLevel::kDetails, "'%s' has been deleted", id);
    else if (error != kOtherId)
      CacheLog(LogLevel::kWarnings, "'%s' has NOT been deleted due to error %d", id, error);
    return error;
  });
}

int CacheEngine::PurgeFile(const std::u16string& id) {
  CacheLog(LogLevel::kDetails, "Purge '%s'", id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    return Tell(file->Purge(file.since), "File has been purged", "File has NOT been purged due to error %d");
  });
}

int CacheEngine::FlushFile(const std::u16string& id, FlushCall call, int32_t delay, FlushStatus* status) {
  CacheLog(LogLevel::kDetails, "Flushing '%s'", id);
  return WithOpenFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    int error = call == FlushCall::kQuery ? 0 : file->TakeSaveError();
    if (error == 0) error = file->Flush(call, static_cast<uint64_t>(std::max(delay, 0)), status);
    if (error != 0)
      CacheLog(LogLevel::kWarnings, "'%s' NOT flushed (error %d)", id, error);
    else
      CacheLog(LogLevel::kDetails, "'%s' flushed (result = %d)", id, static_cast<int>(*status));
    return error;
  });
}

// Reading and writing

int CacheEngine::ReadFile(const std::u16string& id, const FileTransfer<uint8_t>& transfer,
                          bool* is_complete) {
  CacheLog(LogLevel::kDetails, "Reading from '%s'", id);
  CacheLog(LogLevel::kDetails, "%d bytes at position %d", transfer.count, transfer.position);
  if (int error = CheckTransfer(transfer)) return error;
  return WithOpenFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    const int64_t position = transfer.position, size = file->Size();
    if (file.Told(0) != 0) return kOtherId;
    if (position != 0 && position >= size) {
      CacheLog(LogLevel::kErrors, "Value of the '%s' parameter must be in range between 0 and %d",
               u"Position", size - 1);
      return int{CacheError::kInvalidValue};
    }
    if (transfer.count > size - position) {
      CacheLog(LogLevel::kErrors, "Cannot read %d bytes from position %d", transfer.count, position);
      CacheLog(LogLevel::kErrors, "\tthe file contains only %d bytes", size);
      return int{CacheError::kInvalidValue};
    }
    cache_.activity.Record(CacheActivity::kReading, id);
    const int error = file->reader().Read(position, BytesOf(transfer), file.since, is_complete);
    CacheLog(LogLevel::kDetails, "Read result: %d", !*is_complete);
    return error;
  });
}

int CacheEngine::WriteFile(const std::u16string& id, const FileTransfer<const uint8_t>& transfer) {
  CacheLog(LogLevel::kDetails, "Writing to '%s'", id);
  CacheLog(LogLevel::kDetails, "%d bytes at position %d", transfer.count, transfer.position);
  if (int error = CheckTransfer(transfer)) return error;
  return WithOpenFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    cache_.activity.Record(CacheActivity::kWriting, id);
    file->NoteWrite();  // or its first bytes would pass for old ones, which are due
    const int error = file->writer().Write(transfer.position, BytesOf(transfer), file.since);
    file->NoteWrite();
    CacheLog(LogLevel::kDetails, "Write result: %d", error != 0);
    return error;
  });
}

int CacheEngine::TouchFile(const std::u16string& id, int64_t position, int32_t size, bool flushes) {
  CacheLog(LogLevel::kDetails, "Touching '%s'", id);
  if (position < 0) return RefuseNegative(u"Position");
  return WithOpenFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const int64_t file_size = file->Size();
    const FileRange range{position, size < file_size - position ? position + size : file_size};
    int error = 0;
    if (size > 0 && !range.IsEmpty() && !file->PassesThrough()) {
      if (!file->IsLocal()) file->reader().Prefetch(range);
      error = file->writer().AddChangedRange(range, file.since);
      file->NoteWrite();
    }
    FlushStatus status;
    if (error == 0 && flushes) error = file->Flush(FlushCall::kWait, 0, &status);
    return Tell(error, "File has been touched", "File has NOT been touched due to error %d");
  });
}

// What a file is

int CacheEngine::FileExists(const std::u16string& id, bool* exists) {
  CacheLog(LogLevel::kDetails, "Checking if '%s' exists", id);
  *exists = false;
  const int error =
      WithFile(id, CacheError::kFileNotFound, [&](const FoundFile&) { return *exists = true, 0; });
  return error == CacheError::kFileNotFound ? 0 : error;
}

int CacheEngine::GetFilePinned(const std::u16string& id, bool* is_pinned) {
  CacheLog(LogLevel::kDetails, "Retrieving file pinned state of '%s'", id);
  return WithFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    *is_pinned = file->IsPinned();
    CacheLog(LogLevel::kDetails, "'%s' has pinned state %d", id, *is_pinned);
    return file.Told(0);
  });
}

int CacheEngine::SetFilePinned(const std::u16string& id, bool is_pinned) {
  CacheLog(LogLevel::kDetails, "Setting '%s' pinned state to '%d'", id, is_pinned);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    return Tell(file->SetPinned(is_pinned, file.since), "File pinned state has been updated",
                "File pinned state has NOT been updated due to error %d");
  });
}

int CacheEngine::GetFileSize(const std::u16string& id, int64_t* size) {
  CacheLog(LogLevel::kDetails, "Retrieving file size of '%s'", id);
  return WithFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    *size = file->Size();
    CacheLog(LogLevel::kDetails, "'%s' has size of %d bytes", id, *size);
    return file.Told(0);
  });
}

int CacheEngine::SetFileSize(const std::u16string& id, int64_t size, int32_t read_block_size,
                             int32_t write_block_size, bool keeps_tail) {
  CacheLog(LogLevel::kDetails, "Setting '%s' size to '%d'", id, size);
  if (size < 0) return RefuseNegative(u"FileSize");
  return WithOpenFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    file->SetBlockSizes(read_block_size, write_block_size);
    const int error = file->writer().Resize(size, keeps_tail, file.since);
    file->NoteWrite();
    return Tell(error, "File size has been updated", "File size has NOT been updated due to error %d");
  });
}

int CacheEngine::GetFileStatus(const std::u16string& id, int32_t query, bool* answer) {
  CacheLog(LogLevel::kDetails, "Retrieving file status of '%s'", id);
  return WithFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    const bool has_backend = !file->IsLocal(),
               is_kept = cache_.settings.cache_mode != CacheMode::kPassThrough;
    switch (query) {
      case 1:
        *answer = has_backend && is_kept && file->HasUnsavedChanges();
        break;
      case 2:
        *answer = has_backend && is_kept && !file->HasUnsavedChanges();
        break;
      case 3:
        *answer = file->IsLocal();
        break;
      case 4:
        *answer = has_backend && file->HasUnsavedChanges();
        break;
      case 5:
        *answer = file->IsOpen();
        break;
      default:
        *answer = false;
    }
    CacheLog(LogLevel::kDetails, "'%s' has status %x", id, *answer);
    return file.Told(0);
  });
}

int CacheEngine::ChangeFileId(const std::u16string& id, const std::u16string& new_id) {
  CacheLog(LogLevel::kDetails, "Changing file ID from '%s' to '%s'", id, new_id);
  if (new_id.empty()) return CacheError::kInvalidValue;
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    return Tell(GiveId(file, id, new_id), "File ID has been changed",
                "File ID has NOT been changed due to error %d");
  });
}

int CacheEngine::ResetErrors(const std::u16string& id) {
  control_.ResetError();
  if (id.empty()) {
    cache_.backend.ResetError();
    CacheLog(LogLevel::kProgress, "Backend error has been reset");
    return 0;
  }
  CacheLog(LogLevel::kProgress, "Resetting errors of '%s'", id);
  return WithFile(id, CacheError::kInvalidContext, [&](const FoundFile& file) {
    file->reader().ResetError();
    file->writer().ResetError();
    (void)file->TakeSaveError();
    CacheLog(LogLevel::kProgress, "Errors for file '%s' reset", id);
    return 0;
  });
}

// Tags

int CacheEngine::FileTagExists(const std::u16string& id, uint16_t tag, bool* exists) {
  CacheLog(LogLevel::kDetails, "Checking if file tag '%d' exists for file '%s'", tag, id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    return file.Told(VaultToCacheError(cache_.vault.FileTagExists(file->folder(), tag, exists)));
  });
}

int CacheEngine::GetFileTag(const std::u16string& id, uint16_t tag, std::vector<uint8_t>* value) {
  CacheLog(LogLevel::kDetails, "Retrieving file tag '%d' for file '%s'", tag, id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const int error = VaultToCacheError(cache_.vault.GetFileTag(file->folder(), tag, value));
    return Tell(file.Told(error), "File tag's value retrieved successfully",
                "File tag's value has NOT been retrieved due to error %d");
  });
}

int CacheEngine::GetFileTagSize(const std::u16string& id, uint16_t tag, uint32_t* size) {
  CacheLog(LogLevel::kDetails, "Get size of file tag '%d' for file '%s'", tag, id);
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    *size = 0;
    int error = cache_.vault.GetFileTagSize(file->folder(), tag, size);
    if (error == vault::VaultError::kTagNotFound) error = 0;
    if (error != 0)
      CacheLog(LogLevel::kWarnings, "File tag get size failed with error %d", error);
    else
      CacheLog(LogLevel::kDetails, "File tag size: %d", *size);
    return file.Told(VaultToCacheError(error));
  });
}

int CacheEngine::SetFileTag(const std::u16string& id, uint16_t tag, std::span<const uint8_t> value) {
  CacheLog(LogLevel::kDetails, "Updating file tag '%d' for file '%s'", tag, id);
  if (IsPropertyTag(tag)) return CacheError::kInvalidValue;
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const auto saving = file->HoldSaves();
    if (int error = file.Told(0)) return error;
    if (int error = file->SaveNewSize()) return error;
    return Tell(VaultToCacheError(cache_.vault.SetFileTag(file->folder(), tag, value)),
                "File tag has been updated", "File tag has NOT been updated due to error %d");
  });
}

int CacheEngine::DeleteFileTag(const std::u16string& id, uint16_t tag) {
  CacheLog(LogLevel::kDetails, "Deleting file tag '%d' for file '%s'", tag, id);
  if (IsPropertyTag(tag)) return CacheError::kInvalidValue;
  return WithFile(id, CacheError::kFileNotFound, [&](const FoundFile& file) {
    const auto saving = file->HoldSaves();
    if (int error = file.Told(0)) return error;
    if (int error = file->SaveNewSize()) return error;
    return Tell(VaultToCacheError(cache_.vault.DeleteFileTag(file->folder(), tag)),
                "File tag has been deleted", "File tag has NOT been deleted due to error %d");
  });
}

}  // namespace tarn
