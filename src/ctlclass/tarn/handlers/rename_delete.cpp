// TarnCore: names change and files go.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "tarnapi/notifications.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int32_t kOpenExisting = 1;

void MarkClosed(TarnHandle& handle) {
  handle.was_cleaned_before_rename = handle.is_cleanup_raised;
  handle.is_cleanup_raised = handle.is_close_raised = handle.is_invalidated = true;
  handle.context = 0;
}

void MarkOpen(TarnHandle& handle) {
  handle.is_invalidated = handle.is_close_raised = false;
  handle.is_cleanup_raised = handle.was_cleaned_before_rename;
  handle.was_cleaned_before_rename = false;
}

}  // namespace

// A rename finds the file closed, unless the application can do without that. It sees one open file, or each handle with
// FireAllOpenCloseEvents.
void TarnCore::CloseForRename(TarnFile& file) {
  const bool fires_all = settings_.fire_all_open_close_events;
  bool is_closed = false;
  for (const auto& handle : file.handles) {
    if (handle->is_deferred || handle->is_invalidated) continue;
    if (!is_closed && (fires_all || !handle->is_cleanup_raised)) {
      if (!handle->is_cleanup_raised)
        HandleFileEvent(file, handle.get(), [&](TarnEventFile* about, int32_t* result_code) {
          events_.FireCleanupFile(about, result_code);
        });
      if (!handle->is_close_raised) RaiseClose(file, *handle, false);
      is_closed = !fires_all;
    }
    MarkClosed(*handle);
  }
  file.context = 0;
}

void TarnCore::ReopenAfterRename(TarnFile& file) {
  const bool fires_all = settings_.fire_all_open_close_events;
  for (size_t i = 0; i < file.handles.size(); ++i) {
    TarnHandle& handle = *file.handles[i];
    if (handle.is_deferred) continue;
    // The file is there: what made it at first would empty it now.
    TarnEvents::Open open = handle.open;
    open.create_disposition = kOpenExisting;
    Outcome outcome = HandleFileEvent(file, &handle, [&](TarnEventFile* about, int32_t* result_code) {
      events_.FireOpenFile(about, &open, result_code);
    });
    if (outcome.status != 0) continue;
    if (!fires_all) {
      for (const auto& other : file.handles)
        if (!other->is_deferred && other->is_invalidated) MarkOpen(*other);
      return;
    }
    MarkOpen(handle);
    if (handle.is_cleanup_raised)
      HandleFileEvent(file, &handle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireCleanupFile(about, result_code);
      });
  }
}

int TarnCore::RenameOrMoveFile(TarnHandleRecord& record, std::u16string_view new_name,
                               std::span<TarnFileRecord* const> below, bool replaces) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  std::vector<TarnFile*> moving = {file};
  for (const TarnFileRecord* each : below)
    if (TarnFile* inside = FileOf(*each)) moving.push_back(inside);

  const bool is_closed = !settings_.fast_rename_move;
  if (is_closed)
    for (TarnFile* each : moving) CloseForRename(*each);
  const std::u16string name(new_name);
  int status = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
                 events_.FireRenameOrMoveFile(about, name.c_str(), replaces, result_code);
               }).status;
  const size_t old_length = file->name.size();
  if (status == 0)
    for (TarnFile* each : moving) each->name.replace(0, old_length, name);
  if (is_closed) {
    for (TarnFile* each : moving) {
      ReopenAfterRename(*each);
      if (!IsOpenThere(*each)) NotifyDriver(TarnChange::kModified, each->name);
    }
    if (!IsOpenThere(*file)) return status;
  }
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status;
}

bool TarnCore::ChangeName(TarnFileRecord& record, std::u16string_view new_name, bool is_after_rename) {
  TarnFile* file = FileOf(record);
  if (file == nullptr) return false;
  const bool is_reopened = is_after_rename && !settings_.fast_rename_move;
  if (is_reopened) CloseForRename(*file);
  file->name = new_name;
  return is_reopened;
}

int TarnCore::CanFileBeDeleted(TarnHandleRecord& record) {
  TarnFile* file = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (file == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  int32_t can_be_deleted = 0;
  int status = HandleFileEvent(*file, handle, [&](TarnEventFile* about, int32_t* result_code) {
                 events_.FireCanFileBeDeleted(about, &can_be_deleted, result_code);
               }).status;
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status == 0 && can_be_deleted == 0 ? SystemError::kAccessDenied : status;
}

int TarnCore::IsDirectoryEmpty(TarnHandleRecord& record) {
  TarnFile* directory = FileOf(record.file);
  if (int error = CheckOpen(directory, nullptr, DriverError::kNoOpenHandle)) return error;
  int32_t is_empty = 1;
  int status = HandleFileEvent(*directory, nullptr,
                               [&](TarnEventFile* about, int32_t* result_code) {
                                 events_.FireIsDirectoryEmpty(about, &is_empty, result_code);
                               },
                               {SystemError::kDirectoryNotEmpty})
                   .status;
  if (status == SystemError::kFileInvalid) CheckStaleFile(directory->name);
  return status == 0 && is_empty != 0 ? 0 : SystemError::kDirectoryNotEmpty;
}

}  // namespace tarn
