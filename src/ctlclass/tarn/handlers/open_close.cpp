// TarnCore: files are created, opened, cleaned up and closed.
#include <algorithm>

#include "ctlclass/tarn/handlers/information.h"
#include "ctlclass/tarn/tarn_core.h"
#include "platform/errors.h"
#include "tarnapi/routing.h"
#include "tarnapi/storage.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kCacheModeWithOpenFlags = 1;
constexpr uint32_t kWriteData = 2;  // of a file's access

std::unique_ptr<TarnHandle> MakeHandle(TarnFile& file, TarnHandleRecord& record,
                                       const TarnOpenRequest& request) {
  auto handle = std::make_unique<TarnHandle>(file, record);
  handle->open = {static_cast<int32_t>(request.desired_access),
                  static_cast<int32_t>(request.attributes),
                  static_cast<int32_t>(request.share_access),
                  static_cast<int32_t>(request.disposition),
                  static_cast<int32_t>(request.effective_access),
                  /* open flags */ 0,
                  request.owner};
  handle->creator_process_id = record.creator_process_id;
  handle->creator_thread_id = record.creator_thread_id;
  return handle;
}

// The driver serves the handle alone: nothing more of it comes here.
bool IsRoutedInFull() {
  return TarnCurrent().creating != nullptr && TarnCurrent().creating->IsRoutedInFull();
}

// Which handles of a file the application sees.
struct HandleCounts {
  int invalidated = 0;
  int deferred = 0;
  int active = 0;
};

HandleCounts Count(const TarnFile& file) {
  HandleCounts counts;
  for (const auto& handle : file.handles)
    ++(handle->is_invalidated ? counts.invalidated : handle->is_deferred ? counts.deferred : counts.active);
  return counts;
}

void Remove(TarnFile& file, const TarnHandle* handle) {
  std::erase_if(file.handles, [&](const auto& each) { return each.get() == handle; });
}

void KeepFirst(int* status, int next) {
  if (*status == 0) *status = next;
}

}  // namespace

int TarnCore::RaiseOpen(void (TarnEvents::*fire)(TarnEventFile*, TarnEvents::Open*, int32_t*), TarnFile& file,
                        TarnHandle& handle, uint32_t* open_flags) {
  Outcome outcome = HandleFileEvent(file, &handle, [&](TarnEventFile* about, int32_t* result_code) {
    (events_.*fire)(about, &handle.open, result_code);
  });
  if (settings_.file_cache_mode != kCacheModeWithOpenFlags || !outcome.has_answers)
    handle.open.open_flags = 0;
  *open_flags = static_cast<uint32_t>(handle.open.open_flags);
  return outcome.status;
}

int TarnCore::CreateFile(TarnHandleRecord& record, const TarnOpenRequest& request, uint32_t* open_flags) {
  TarnFileRecord& at = record.file;
  std::unique_ptr<TarnFile> made;
  if (at.context == nullptr) made = std::make_unique<TarnFile>(request.name, at);
  TarnFile& file = made ? *made : *FileOf(at);
  std::unique_ptr<TarnHandle> handle = MakeHandle(file, record, request);
  file.handles.reserve(file.handles.size() + 1);  // what the application has opened is kept, come what may
  int status = RaiseOpen(&TarnEvents::FireCreateFile, file, *handle, open_flags);
  if (status != 0 || IsRoutedInFull()) return status;
  file.granted_access = request.desired_access;
  ++file.open_count;
  record.context = handle.get();
  file.handles.push_back(std::move(handle));
  if (made) at.context = made.release();
  return 0;
}

int TarnCore::OpenFile(TarnHandleRecord& record, const TarnOpenRequest& request, uint32_t* open_flags) {
  TarnFileRecord& at = record.file;
  const bool was_open = at.open_count > 0;
  std::unique_ptr<TarnFile> made;
  if (at.context == nullptr) made = std::make_unique<TarnFile>(request.name, at);
  TarnFile& file = made ? *made : *FileOf(at);
  std::unique_ptr<TarnHandle> handle = MakeHandle(file, record, request);
  file.handles.reserve(file.handles.size() + 1);
  at.context = &file;
  const bool is_seen = !IsOpenThere(file) || settings_.fire_all_open_close_events;
  const bool needs_more = request.desired_access & ~file.granted_access & kWriteData;
  int status = 0;
  if (is_seen)
    status = RaiseOpen(&TarnEvents::FireOpenFile, file, *handle, open_flags);
  else if (needs_more)
    status = RaiseOpen(&TarnEvents::FireOpenForMore, file, *handle, open_flags);
  if (is_seen && status == 0 && !was_open && settings_.update_file_metadata_on_open)
    status = SupplyInformation(file, *handle);

  if (status == 0 && !IsRoutedInFull()) {
    if (is_seen) ++file.open_count;
    file.granted_access |= request.desired_access;
    record.context = handle.get();
    file.handles.push_back(std::move(handle));
    (void)made.release();
    return 0;
  }
  if (made) at.context = nullptr;
  if (status == SystemError::kFileInvalid && was_open) CheckStaleFile(file.name);
  return status;
}

// Hands the driver what it would ask next. A file that turns out not to be there is closed again.
int TarnCore::SupplyInformation(TarnFile& file, TarnHandle& handle) {
  std::u16string name(settings_.max_file_name_length + 1, 0);
  char16_t short_name[13] = {};
  TarnEvents::Information found;
  found.exists = 1;
  found.name = {name.data(), static_cast<int32_t>(name.size()), 0};
  found.short_name = {short_name, 12, 0};
  int32_t wanted = RequestedInfo::kTimes | RequestedInfo::kSizes | RequestedInfo::kAttributes;
  if (settings_.use_reparse_points) wanted |= RequestedInfo::kReparseTag;
  if (settings_.use_file_ids) wanted |= RequestedInfo::kFileId;
  int status = HandleEvent(&file, [&](int32_t* result_code) {
                 events_.FireGetFileInfo(file.name.c_str(), wanted, &found, result_code);
               }).status;
  if (status == 0 && found.exists != 0) {
    TarnFileInformation information = InformationFromEvent(found, settings_.use_reparse_points);
    information.link_count = 1;
    information.ea_size = TarnFileInformation::kNoEaSize;
    (void)TarnSetRouteData(file.record, information);  // a refusal leaves the driver to ask
    return 0;
  }
  HandleFileEvent(file, &handle, [&](TarnEventFile* about, int32_t* result_code) {
    events_.FireCleanupFile(about, result_code);
  });
  RaiseClose(file, handle, false);
  return status ? status : SystemError::kFileNotFound;
}

int TarnCore::RaiseClose(TarnFile& file, TarnHandle& handle, bool pending_deletion) {
  return HandleFileEvent(file, &handle,
                         [&](TarnEventFile* about, int32_t* result_code) {
                           events_.FireCloseFile(about, pending_deletion, result_code);
                         })
      .status;
}

int TarnCore::CleanupFile(TarnHandleRecord& record) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr || handle->is_cleanup_raised) return 0;
  handle->is_cleanup_raised = true;
  const uint32_t uncleaned = record.file.uncleaned_count;
  int status = 0;
  if (uncleaned == 1 || settings_.fire_all_open_close_events)
    status = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
               events_.FireCleanupFile(about, result_code);
             }).status;
  platform::SetLastError(status);
  if (status == SystemError::kFileInvalid && uncleaned > 1) CheckStaleFile(file->name);
  return status;
}

int TarnCore::CloseEnumeration(TarnFile& file, TarnHandle& handle) {
  if (!handle.listing.is_open) return 0;
  Outcome outcome = HandleFileEvent(file, nullptr, [&](TarnEventFile* about, int32_t* result_code) {
    events_.FireCloseDirectoryEnumeration(about, handle.listing.context, result_code);
  });
  if (outcome.has_answers) {
    handle.listing.is_open = false;
    handle.listing.context = 0;
  }
  return outcome.status;
}

int TarnCore::CloseFile(TarnHandleRecord& record, bool delete_file) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr) return 0;
  const bool is_last = record.file.open_count == 1;
  const bool fires_all = settings_.fire_all_open_close_events;
  int status = CloseEnumeration(*file, *handle);
  if (settings_.use_named_streams && handle->streams.is_open) CloseStreams(*file, *handle);
  KeepFirst(&status, CloseQuotas(*file, *handle));

  // While a rename has other handles closed for the application, it keeps this one, the last that it sees.
  HandleCounts counts = Count(*file);
  if (!handle->is_invalidated && counts.invalidated > 0 && counts.active == 1 && counts.deferred == 0)
    handle->is_deferred = true;
  if (!handle->is_deferred && ((is_last && counts.deferred == 0) || fires_all)) {
    if (file->open_count > 0) --file->open_count;
    if (!handle->is_close_raised)
      KeepFirst(&status, RaiseClose(*file, *handle, delete_file && counts.deferred == 0));
  }
  record.context = nullptr;
  handle->record = nullptr;
  if (!handle->is_deferred) Remove(*file, handle);

  counts = Count(*file);
  for (; counts.invalidated == 0 && counts.deferred > 0; --counts.deferred) {
    TarnHandle* deferred = std::find_if(file->handles.begin(), file->handles.end(), [](const auto& each) {
                             return each->is_deferred;
                           })->get();
    if ((is_last && counts.deferred == 1) || fires_all) {
      if (file->open_count > 0) --file->open_count;
      KeepFirst(&status, RaiseClose(*file, *deferred, delete_file && counts.deferred == 1));
    }
    Remove(*file, deferred);
  }
  if (delete_file)
    KeepFirst(&status, HandleFileEvent(*file, nullptr, [&](TarnEventFile* about, int32_t* result_code) {
                         events_.FireDeleteFile(about, result_code);
                       }).status);
  platform::SetLastError(status);
  if (status != 0) SetErrorFromSystem(status);
  if (status == SystemError::kFileInvalid && counts.active > 0) CheckStaleFile(file->name);
  if (is_last) {
    record.file.context = nullptr;
    delete file;
  }
  return status;
}

}  // namespace tarn
