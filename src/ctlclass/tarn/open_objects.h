// The core's side of an open file and of a handle on it; TarnFileRecord and TarnHandleRecord point here.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "ctlclass/tarn/tarn_events.h"
#include "tarnapi/callbacks.h"

namespace tarn {

struct TarnFile;

// A directory's listing as the application goes through it.
struct TarnHandleListing {
  int64_t context = 0;  // the application's
  bool is_open = false;
  bool found_any = false;  // since it began
  std::u16string request_mask;
  std::u16string mask;       // as the application sees it
  std::u16string name_room;  // for the next name
  // A found entry whose name did not fit.
  bool has_pending = false;
  TarnCallbacks::DirectoryRequest pending;
};

struct TarnHandle {
  TarnHandle(TarnFile& of, TarnHandleRecord& at) : file(of), record(&at) {}

  TarnFile& file;
  TarnHandleRecord* record;  // null once the driver has closed it and only the application's close is left
  std::atomic<int64_t> context{0};
  TarnEvents::Open open = {};
  uint32_t creator_process_id = 0;  // the record may be gone when somebody asks
  uint32_t creator_thread_id = 0;
  TarnHandleListing listing;
  struct Quotas {
    std::atomic<int64_t> context{0};  // the application's
    std::atomic<bool> is_open{false};
  } quotas;
  struct Streams {
    int64_t context = 0;  // the application's
    bool is_open = false;
    bool found_any = false;
  } streams;

  bool is_invalidated = false;  // a rename has closed it for the application
  bool is_deferred = false;     // its CloseFile waits for the file's other handles
  bool is_close_raised = false;
  bool is_cleanup_raised = false;
  bool was_cleaned_before_rename = false;
};

struct TarnFile {
  TarnFile(std::u16string_view path, TarnFileRecord& at) : name(path), record(at) {}

  std::u16string name;  // the path on the volume
  TarnFileRecord& record;
  std::atomic<int64_t> context{0};
  uint32_t granted_access = 0;
  uint32_t open_count = 0;  // opens that the application has seen and not yet seen closed
  std::vector<std::unique_ptr<TarnHandle>> handles;
};

// Whether the application has the file open. It has not after a rename that couldn't open it again.
inline bool IsOpenThere(const TarnFile& file) {
  return std::ranges::any_of(
      file.handles, [](const auto& handle) { return handle->is_deferred || !handle->is_invalidated; });
}

inline TarnFile* FileOf(const TarnFileRecord& record) {
  return static_cast<TarnFile*>(record.context);
}
inline TarnHandle* HandleOf(const TarnHandleRecord* record) {
  return record ? static_cast<TarnHandle*>(record->context) : nullptr;
}

}  // namespace tarn
