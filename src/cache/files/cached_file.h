// One file of an open cache, under the id that the application gave it. It exists as long as the cache knows the id. Its
// blocks are in memory while it is open, and after that until what was changed is written back.
//
//   if (int error = file->Open(context)) return error;
//   OperationCount::Pass use = file->Use();
//   if (!use) return CacheError::kFileNotOpen;           // closing waits until the pass ends
//   …
//   return file->Close({.flush = FlushMode::kSynchronous});
//
// Whoever opens, closes or deletes a file waits until nobody else does; in one of its events that would be for ever.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "cache/base/operation_count.h"
#include "cache/blocks/file_blocks.h"
#include "cache/blocks/file_properties.h"
#include "cache/files/reader.h"
#include "cache/files/writer.h"
#include "netlib/base/function_ref.h"

namespace tarn {

// As the interface numbers them.
enum class FlushMode { kAsynchronous = 0, kNone = 1, kSynchronous = 2 };  // of a close
enum class PurgeMode { kAfterDelay = 0, kNone = 1, kAtOnce = 2 };
enum class FlushCall { kWait = 0, kStart = 1, kQuery = 2 };
enum class FlushStatus { kNothingToFlush = 0, kHasChanges = 1, kFlushing = 2, kFlushed = 3 };

struct FileClosing {
  IdCount since = kAnyId;
  FlushMode flush = FlushMode::kNone;
  uint64_t delay = 0;  // seconds, of the flush
  PurgeMode purge = PurgeMode::kNone;
  bool is_for_all = false;  // whoever has it open
};

struct FileDeletion {
  IdCount since = kAnyId;
  std::function<bool()> may_go =
      nullptr;  // asked when nobody can open it any more; kInvalidContext if it says no
  // Frees the id, before anybody hears that the file is gone: he may want it for another one.
  std::function<void(const std::u16string& id)> forget = nullptr;
};

// What the control task goes by, all of one moment.
struct FileFacts {
  bool is_open = false;
  bool is_pinned = false;
  bool waits_to_flush = false;   // closed, and still in memory, since its close asked for a flush
  bool waits_to_unload = false;  // the same, since unloading failed or nothing is left to write
  int64_t last_unload = 0;       // seconds since 1970; now, while the file is in memory
  int64_t purge_after = 0;
};

class CachedFile : public Savable, public std::enable_shared_from_this<CachedFile> {
 public:
  // `folder` is where the container keeps it, or will. The properties of a new file are saved when it is opened.
  CachedFile(OpenCache& cache, std::u16string folder, FileProperties properties, bool is_new);

  OpenCache& cache() { return cache_; }
  FileBlocks& blocks() { return blocks_; }
  FileReader& reader() { return reader_; }
  FileWriter& writer() { return writer_; }
  const std::u16string& folder() const { return folder_->path; }

  std::u16string Id() const;
  // Tells whether it had the same id all the time: another file may have had that in between. Odd while it gets another one.
  IdCount IdChanges() const { return id_changes_; }
  // Right as long as the caller holds the save, file or writer lock.
  bool IsMeant(IdCount since) const { return since == kAnyId || since == id_changes_; }
  int64_t Context() const;
  int64_t Size() const { return size_; }
  bool IsLocal() const { return folder_->is_local; }
  bool PassesThrough() const;  // nothing of it is kept
  bool IsPinned() const;
  bool IsOpen() const;
  bool IsDeleted() const;
  // For the backend, in one piece; 0: the cache's own block size (settings.h). Values below 1 change nothing.
  int32_t ReadBlockSize() const { return read_block_size_; }
  int32_t WriteBlockSize() const { return write_block_size_; }
  void SetBlockSizes(int32_t read, int32_t write);

  // Whether the backend lacks something: a changed byte, zeros, or a piece on its way. Also while nobody can know.
  bool HasUnsavedChanges();

  // For a task, which may let go of the file last: the cache ends after it.
  std::shared_ptr<CachedFile> HoldForTask();

  // Opening and closing. kFileNotFound for a file that was deleted meanwhile: its id may be another's by now.
  [[nodiscard]] int Open(int64_t context, IdCount since = kAnyId);
  // When the last close returns 0, all changes are in the container or at the backend. The file is closed in any case.
  [[nodiscard]] int Close(const FileClosing& closing);
  // For the end of the cache: closes it for all, and has nothing in memory afterwards.
  [[nodiscard]] int End(FlushMode flush, PurgeMode purge);

  // For whoever works on an open file; false for a closed one.
  OperationCount::Pass Use() { return OperationCount::Pass(uses_); }

  [[nodiscard]] int Flush(FlushCall call, uint64_t delay_seconds, FlushStatus* status);  // of an open file
  // A closed file that is still in memory: tries once more to write back, or to unload it.
  [[nodiscard]] int GoOn();

  [[nodiscard]] int Purge(IdCount since);  // drops what is here, if the backend has all of it
  [[nodiscard]] int DropUnchanged(size_t limit, size_t* dropped);  // as FileBlocks, of an open file
  [[nodiscard]] int Delete(const FileDeletion& deletion);          // with everything in the container

  [[nodiscard]] int SetPinned(bool is_pinned, IdCount since);

  // Another id, for the engine. The lock is held for all of it; who has to know how it ends waits for that. The container has the
  // id first. Between the last two no call takes effect that has found the file by either.
  std::unique_lock<std::mutex> HoldSaves() { return std::unique_lock(save_mutex_); }
  void AwaitIdChange() { std::lock_guard saving(save_mutex_); }
  [[nodiscard]] int SaveId(const std::u16string& id);
  void BeginIdChange();
  void EndIdChange(std::u16string* id);

  // For the control task.
  FileFacts Facts() const;
  uint64_t LastWriteTick() const { return last_write_tick_; }
  void NoteWrite();
  std::atomic<uint64_t> flush_postponed_until{0};  // tick
  std::atomic<int64_t> purge_postponed_until{0};   // seconds since 1970

  // The backend, asked for this file. No lock is held meanwhile. A call without a buffer only carries its flags. It is told the
  // file's size as it is when its turn comes, or as `size` says then. kCancelled, and nobody is asked, when the file has got another
  // id by then.
  [[nodiscard]] int ReadFromBackend(int64_t position, std::span<uint8_t> buffer, int32_t flags,
                                    int32_t* transferred, int32_t* result_code, IdCount since = kAnyId);
  [[nodiscard]] int WriteToBackend(int64_t position, std::span<const uint8_t> bytes, int32_t flags,
                                   int32_t* transferred, int32_t* result_code, IdCount since = kAnyId,
                                   const std::function<int64_t()>& size = nullptr);
  // Who keeps others from writing until the backend has something takes his turn there first: a handler that writes has it
  // already, and they would wait for each other.
  [[nodiscard]] int HoldTurnToWrite(std::unique_lock<BackendMutex>* turn);
  // A call of one of them, and the same again when the id has changed meanwhile: nobody knows which file it has met.
  template <typename Call>
  [[nodiscard]] int UnderOneId(const Call& call) {
    for (;;) {
      const IdCount changes = id_changes_;
      const int error = call();
      if (id_changes_ == changes) return error;
    }
  }

  // For the writer, with its lock held. The new size is in the container a few seconds later, or after Save.
  void SetSize(int64_t size);
  void AnnounceSize(int64_t size);  // to the backend alone, until SetSize: nobody reads what isn't there yet
  // The other way round, without a lock: a crash must not leave a size whose end the backend has already cut off. `cut` follows
  // before the file can get another id.
  [[nodiscard]] int SaveSmallerSize(int64_t size, IdCount since, FunctionRef<int()> cut);
  // Of a failed save in the background: the next write, flush and close of the file return it.
  int TakeSaveError() { return folder_->save_error.exchange(0); }

  // The blocks, then size and zeros as they were before: no crash leaves a size whose bytes are missing.
  [[nodiscard]] int Save() override;
  [[nodiscard]] int SaveBytes();  // but not what can wait: a full disk has no room for it
  // What the backend has, or gets next: a crash must not leave the cache with older bytes, which it would send again. Without
  // room it gets that all the same, since the saver goes on trying, and says so. An error is the container's that can't keep it.
  [[nodiscard]] int SaveSent(FileRange piece);
  [[nodiscard]] int SaveSent() { return ErrorOfSent(Save()); }  // all of the file
  // For the same reason, before the backend is given other bytes where zeros were sent.
  [[nodiscard]] int SaveZeros();
  // When the backend's tail counts again after a cut: a crash would have the backend cut it off.
  [[nodiscard]] int SaveUncut();
  // With the saves held, before a tag or another id, which may tell of the new size: alone after a crash, it would have the next
  // change cut the backend's file.
  [[nodiscard]] int SaveNewSize();
  void NoteFailedSave(int error) override { folder_->save_error = error; }

 private:
  enum class State { kClosed, kOpening, kOpen, kClosing, kDeleting, kDeleted };
  // Why a closed file is still in memory.
  enum class Waiting { kForNothing, kForFlush, kForUnload };

  // With the lock held:
  void AwaitRest(CacheLock& lock);
  void SetState(State state);
  void StopWatching();
  bool MayHaveChanges() const;
  bool FindUnsavedChanges();

  // While the file opens, closes or is deleted, and without locks:
  [[nodiscard]] int Load();
  [[nodiscard]] int Unload(KeepBlocks keep);
  [[nodiscard]] int CloseLast(const FileClosing& closing);
  [[nodiscard]] int FlushAndClose(const FileClosing& closing, KeepBlocks keep);
  [[nodiscard]] int DeleteData(const FileDeletion& deletion);

  std::optional<BackendTransfer> MakeTransfer(std::u16string* id, FileRange range, const void* bytes,
                                              int32_t flags, IdCount since) const;
  bool WritesBack() const;
  [[nodiscard]] int UnloadAfterFlush(uint64_t closing_number);

  // With the save lock held, and an error when memory runs out:
  [[nodiscard]] int SaveAll(bool was_cut = false);
  // With these values for what changes elsewhere.
  struct Changing {
    int64_t size;
    FileRange zeros;
    bool was_cut;
  };
  [[nodiscard]] int SaveProperties(const Changing& now, const SaveBefore& save_before);
  [[nodiscard]] int ErrorOfSent(int save_error);
  [[nodiscard]] int SaveAsBefore();  // with size and zeros as they were saved last
  // After a failed save: what a full disk had no room for stays in the container's memory, and comes with its next commit.
  void TakeBack();

  OpenCache& cache_;
  const BlockFolderPtr folder_;
  std::atomic<int64_t> size_to_save_;
  std::atomic<int32_t> read_block_size_;
  std::atomic<int32_t> write_block_size_;
  std::atomic<uint64_t> last_write_tick_{0};
  std::atomic<IdCount> id_changes_{0};
  std::atomic<int64_t> size_;  // changes under the writer's lock
  BackendFile backend_file_;   // its size is the same, or what the file is growing to
  OperationCount uses_;

  // Taken before any of the cache's locks, and held while the container works: of two saves the later one counts.
  std::mutex save_mutex_;  // guards the next three
  FileProperties saved_;
  bool is_stored_;  // the container has the folder,
  bool is_safe_;    // and a crash leaves it there as it was saved

  mutable CacheMutex mutex_{LockPlace::kFile};  // guards all below
  std::condition_variable state_changed_;
  State state_ = State::kClosed;
  int open_count_ = 0;
  int64_t context_ = 0;
  FileProperties properties_;  // the size stands above, and the zeros are the blocks'
  bool is_loaded_ = false;
  Waiting waiting_ = Waiting::kForNothing;
  KeepBlocks keep_ = KeepBlocks::kAll;  // once it needn't wait any more
  uint64_t closing_number_ = 0;
  bool are_changes_known_ = false;  // of a file that is not in memory
  bool had_changes_ = false;        // before it began to load or to go

  FileBlocks blocks_;
  FileReader reader_;
  FileWriter writer_;
};

}  // namespace tarn
