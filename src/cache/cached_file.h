// One file of an open cache, under the id that the application gave it. It exists as long as the cache knows the id; its
// blocks are in memory only while it is open.
//
//   OperationCount::Pass use = file->Use();
//   if (!use) return CacheError::kFileNotOpen;           // closing waits until the pass ends
//   return file->writer().Write(position, bytes, &is_complete);
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>

#include "cache/file_blocks.h"
#include "cache/file_properties.h"
#include "cache/operation_count.h"
#include "cache/reader.h"
#include "cache/writer.h"

namespace tarn {

// As `FlushMode` and `PurgeMode` of the interface.
enum class FlushMode { kAsynchronous = 0, kNone = 1, kSynchronous = 2 };
enum class PurgeMode { kAfterDelay = 0, kNone = 1, kAtOnce = 2 };

class CachedFile : public Savable, public std::enable_shared_from_this<CachedFile> {
 public:
  // `folder` is where the container keeps it.
  CachedFile(OpenCache& cache, std::u16string folder, FileProperties properties);

  OpenCache& cache() { return cache_; }
  FileBlocks& blocks() { return blocks_; }
  FileReader& reader() { return reader_; }
  FileWriter& writer() { return writer_; }
  const std::u16string& folder() const { return folder_->path; }

  std::u16string Id() const;
  int64_t Size() const { return size_; }
  bool IsLocal() const { return folder_->is_local; }
  // 0: the cache's own block size (settings.h).
  int32_t ReadBlockSize() const { return read_block_size_; }
  int32_t WriteBlockSize() const { return write_block_size_; }

  // For whoever works on an open file; false for a closed one.
  OperationCount::Pass Use() { return OperationCount::Pass(uses_); }

  // The backend, asked for this file. No lock is held meanwhile. A call without a buffer only carries its flags.
  [[nodiscard]] int ReadFromBackend(int64_t position, std::span<uint8_t> buffer, int32_t flags,
                                    int32_t* transferred, int32_t* result_code);
  [[nodiscard]] int WriteToBackend(int64_t position, std::span<const uint8_t> bytes, int32_t flags,
                                   int32_t* transferred, int32_t* result_code);

  // For the writer, with its lock held. The new size is in the container a few seconds later, or after Save.
  void SetSize(int64_t size);
  // Of a failed save in the background: the next write, flush and close of the file return it.
  int TakeSaveError() { return folder_->save_error.exchange(0); }

  // The blocks, then size and zeros as they were before: no crash leaves a size whose bytes are missing.
  [[nodiscard]] int Save() override;
  void NoteFailedSave(int error) override { folder_->save_error = error; }

 private:
  enum class State { kClosed, kOpening, kOpen, kClosing, kDeleting };

  OpenCache& cache_;
  const BlockFolderPtr folder_;
  std::atomic<int64_t> size_;  // changes under the writer's lock
  std::atomic<int32_t> read_block_size_{0};
  std::atomic<int32_t> write_block_size_{0};
  BackendMutex backend_mutex_;
  OperationCount uses_;

  mutable CacheMutex mutex_{LockPlace::kFile};  // guards all below
  std::condition_variable state_changed_;
  State state_ = State::kClosed;
  int open_count_ = 0;
  int64_t context_ = 0;
  FileProperties properties_;  // as they were saved last; the size and the zeros are kept elsewhere

  FileBlocks blocks_;
  FileReader reader_;
  FileWriter writer_;
};

}  // namespace tarn
