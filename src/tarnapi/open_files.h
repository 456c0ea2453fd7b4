// The library's records of what is open on a storage. The driver keeps their addresses and hands them back with every
// request; the component keeps objects of its own behind `context`.
//
// The driver sends whatever changes a file's handles (open, clean-up, close, rename) one at a time for each file, so that
// a record needs no lock of its own; the counts and lists below are guarded by the storage's mutex.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "tarnapi/file_information.h"

namespace tarn {

class TarnStorage;
struct TarnFileRecord;

// What a handle keeps of its directory listing between two requests.
struct TarnListing {
  struct Entry {
    std::u16string name;
    std::u16string short_name;
    TarnFileInformation information;
  };

  std::u16string mask;
  bool has_mask = false;
  int final_status = 0;  // how it ended
  bool dot_pending = false;
  bool dot_dot_pending = false;
  std::vector<Entry> entries;  // of the last request; those from `taken` on are to come again
  size_t taken = 0;
  uint32_t entries_class = 0;         // what they were asked for: another class needs more of each
  std::unique_ptr<uint8_t[]> buffer;  // the answer that the driver reads
  size_t buffer_size = 0;
};

struct TarnHandleRecord {
  explicit TarnHandleRecord(TarnFileRecord& of) : file(of) {}

  TarnFileRecord& file;
  void* context = nullptr;  // the core's TarnHandle
  TarnListing listing;
  uint32_t creator_process_id = 0;
  uint32_t creator_thread_id = 0;
  std::atomic<uint32_t> next_quota{0};  // where the next listing of quotas goes on
  bool is_cleaned_up = false;
  bool is_closed_early = false;  // a final close comes for it
};

struct TarnFileRecord {
  explicit TarnFileRecord(TarnStorage& on) : storage(on) {}

  TarnStorage& storage;
  void* context = nullptr;  // the core's TarnFile
  std::vector<std::unique_ptr<TarnHandleRecord>> handles;
  uint32_t uncleaned_count = 0;
  uint32_t open_count = 0;  // 0: every request is answered with kFileInvalid
  uint32_t kept_count = 0;  // closed early
  uint16_t attributes = 0;
  bool is_root = false;
  std::list<TarnFileRecord>::iterator place;  // among the storage's
};

}  // namespace tarn
