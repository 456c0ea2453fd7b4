// How a cached file is opened, closed, written back, purged and deleted. While it is in a state between open and closed,
// one thread works on it without locks, and whoever wants another state waits.
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/settings.h"
#include "cache/base/without_throwing.h"
#include "cache/blocks/file_folder.h"
#include "cache/files/cached_file.h"

namespace tarn {
namespace {

// The first failure counts, and everything is done nevertheless.
void Note(int* first_error, int error) {
  if (*first_error == 0) *first_error = error;
}

}  // namespace

void CachedFile::AwaitRest(CacheLock& lock) {
  lock.Wait(state_changed_, [this] {
    return state_ == State::kClosed || state_ == State::kOpen || state_ == State::kDeleted;
  });
}

void CachedFile::SetState(State state) {
  state_ = state;
  state_changed_.notify_all();
}

bool CachedFile::WritesBack() const {
  const int32_t mode = cache_.settings.cache_mode;
  return !IsLocal() && mode != CacheMode::kNeverFlush && mode != CacheMode::kPassThrough;
}

// Opening

int CachedFile::Open(int64_t context, IdCount since) {
  bool is_loaded = false, is_new = false;
  {
    CacheLock lock(mutex_);
    CacheLog(LogLevel::kProgress, "Opening file %s", properties_.id);
    AwaitRest(lock);
    if (!IsMeant(since)) return kOtherId;
    if (state_ == State::kDeleted) return CacheError::kFileNotFound;
    if (state_ == State::kOpen) return ++open_count_, 0;
    is_new = properties_.last_unload == FileProperties::kNeverUnloaded;
    had_changes_ = MayHaveChanges();
    state_ = State::kOpening;
    context_ = context;
    waiting_ = Waiting::kForNothing;
    ++closing_number_;
    is_loaded = is_loaded_;
  }
  const int error = is_loaded ? 0 : WithoutThrowing([this] { return Load(); });
  // Then the cache forgets it, and whoever waits for it makes another one.
  if (error != 0 && is_new) (void)DeleteData({});
  CacheLock lock(mutex_);
  if (error == 0) {
    is_loaded_ = true;
    open_count_ = 1;
    properties_.last_unload = FileProperties::kNeverUnloaded;
    properties_.purge_after = FileProperties::kNeverPurged;
    uses_.Open();
    CacheLog(LogLevel::kProgress, "Ready");
  } else {
    are_changes_known_ = false;  // only some were counted
    if (state_ == State::kDeleted) return error;
  }
  SetState(error == 0 ? State::kOpen : State::kClosed);
  return error;
}

int CachedFile::Load() {
  FileRange zeros;
  {
    std::lock_guard saving(save_mutex_);
    if (!is_stored_) {
      {
        CacheLock lock(mutex_);
        saved_ = properties_;
      }
      saved_.size = Size();
      // Its first save makes it safe. One with data outside the container would leave that there for ever.
      is_safe_ = cache_.has_data_files;
      const vault::Safe safe = is_safe_ ? vault::Safe::kNow : vault::Safe::kLater;
      if (int error = CreateFileFolder(cache_.vault, folder(), saved_, safe)) return error;
      if (!is_safe_) cache_.saver.NoteUse(cache_.late_changes, CacheUse::kWritten);
      is_stored_ = true;
    }
    zeros = saved_.zeros;
  }
  if (int error = blocks_.Load(Size(), zeros)) return error;
  if (!IsLocal() && !PassesThrough()) writer_.QueueChanges();
  cache_.watched.Add(shared_from_this());
  return 0;
}

// Writing back

int CachedFile::Flush(FlushCall call, uint64_t delay_seconds, FlushStatus* status) {
  *status = FlushStatus::kNothingToFlush;
  const int save_error = call == FlushCall::kQuery ? 0 : Save();  // safe here, whenever the backend gets it
  if (IsLocal()) {
    CacheLog(LogLevel::kProgress, "File %s is local file -> can't flush", Id());
    return save_error;
  }
  if (!WritesBack()) {
    CacheLog(LogLevel::kProgress, "Passthrough or mirror or shadow mode -> can't flush");
    return save_error;
  }
  if (!writer_.HasChanges()) {
    CacheLog(LogLevel::kProgress, "File %s has no changed data -> nothing to flush", Id());
    return save_error;
  }
  if (call == FlushCall::kQuery) {
    const bool is_running = writer_.IsRunning();
    *status = is_running ? FlushStatus::kFlushing : FlushStatus::kHasChanges;
    CacheLog(LogLevel::kProgress,
             is_running ? "File %s is being flushed already" : "File %s has changed data to be flushed",
             Id());
    return 0;
  }
  if (delay_seconds == 0 && cache_.backend.IsOffline()) {
    CacheLog(LogLevel::kProgress, "Cache offlne -> can't flush");
    *status = FlushStatus::kHasChanges;
    return CacheError::kOffline;
  }
  if (int error = writer_.Error()) return error;
  if (int error = cache_.backend.StickyError()) return error;
  *status = FlushStatus::kFlushing;
  if (call == FlushCall::kStart) {
    const int error = writer_.Start(delay_seconds);
    return error != 0 ? error : save_error;
  }
  const int error = writer_.StartAndWait(delay_seconds);
  if (error == 0) {
    CacheLog(LogLevel::kProgress, "\tdata flushed");
    *status = FlushStatus::kFlushed;
  } else {
    CacheLog(LogLevel::kErrors, "Flushing failed: %d", error);
  }
  return error;
}

// Closing

int CachedFile::Close(const FileClosing& closing) {
  CacheLog(LogLevel::kProgress, "Closing");
  std::optional<OperationCount::Pass> use;
  {
    CacheLock lock(mutex_);
    AwaitRest(lock);
    if (!IsMeant(closing.since)) return kOtherId;
    if (state_ != State::kOpen) {
      CacheLog(LogLevel::kErrors, "File '%s' is already closed", properties_.id);
      return CacheError::kFileNotOpen;
    }
    if (open_count_ > 1 && !closing.is_for_all) {
      --open_count_;
      use.emplace(uses_);
    } else {
      open_count_ = 0;
      ++closing_number_;
      state_ = State::kClosing;
    }
  }
  int error = TakeSaveError();
  if (!use) {
    Note(&error, CloseLast(closing));
  } else if (closing.flush != FlushMode::kNone) {
    FlushStatus status;
    const bool waits = closing.flush == FlushMode::kSynchronous;
    Note(&error, Flush(waits ? FlushCall::kWait : FlushCall::kStart, closing.delay, &status));
  }
  CacheLog(LogLevel::kProgress, "Closed");
  return error;
}

int CachedFile::CloseLast(const FileClosing& closing) {
  uses_.Close();
  int first_error = 0;
  if (PassesThrough()) {
    Note(&first_error, WithoutThrowing([this] { return reader_.EndPassThrough(); }));
    Note(&first_error, WithoutThrowing([this] { return writer_.EndPassThrough(); }));
  }
  KeepBlocks keep = KeepBlocks::kAll;
  {
    const int64_t now = SecondsSince1970();
    const int32_t purge_delay = cache_.settings.purge_delay;
    CacheLock lock(mutex_);
    properties_.last_unload = now;
    if (!properties_.is_pinned) {
      const bool is_delayed = closing.purge == PurgeMode::kAfterDelay && purge_delay > 0;
      if (is_delayed) properties_.purge_after = now + purge_delay;
      if (!is_delayed && closing.purge != PurgeMode::kNone) keep = KeepBlocks::kIfChanged;
    }
  }
  const bool flushes = closing.flush != FlushMode::kNone && WritesBack();
  Note(&first_error, flushes && writer_.HasChanges() ? FlushAndClose(closing, keep) : Unload(keep));
  return first_error;
}

// The blocks stay in memory until the backend has all changes; the container has them before that.
int CachedFile::FlushAndClose(const FileClosing& closing, KeepBlocks keep) {
  uint64_t number = 0;
  {
    CacheLock lock(mutex_);
    keep_ = keep;
    waiting_ = Waiting::kForFlush;
    number = closing_number_;
  }
  FlushStatus status = FlushStatus::kNothingToFlush;
  int error = 0;
  if (closing.flush == FlushMode::kSynchronous) {
    error = WithoutThrowing([&] { return Flush(FlushCall::kWait, closing.delay, &status); });
    if (error == 0) return Unload(keep);
    (void)Save();  // else the block saver tells the next one who asks
  } else {
    error = Save();
  }
  writer_.SetPostFlushAction([number](CachedFile& file) { (void)file.UnloadAfterFlush(number); });
  if (closing.flush == FlushMode::kAsynchronous)
    Note(&error, WithoutThrowing([&] { return Flush(FlushCall::kStart, closing.delay, &status); }));
  {
    CacheLock lock(mutex_);
    SetState(State::kClosed);
  }
  (void)UnloadAfterFlush(number);  // it may have ended before the action was there
  return error;
}

// Unless the file was opened since, or has something to write again.
int CachedFile::UnloadAfterFlush(uint64_t closing_number) {
  KeepBlocks keep = KeepBlocks::kAll;
  {
    CacheLock lock(mutex_);
    AwaitRest(lock);
    if (state_ != State::kClosed || !is_loaded_ || closing_number_ != closing_number) return 0;
    if (waiting_ == Waiting::kForFlush && (writer_.HasChanges() || writer_.IsRunning())) return 0;
    keep = keep_;
    state_ = State::kClosing;
  }
  return Unload(keep);
}

int CachedFile::GoOn() {
  uint64_t number = 0;
  {
    CacheLock lock(mutex_);
    if (state_ != State::kClosed || waiting_ == Waiting::kForNothing) return 0;
    number = closing_number_;
    if (waiting_ == Waiting::kForFlush && writer_.HasChanges()) {
      if (int error = writer_.Error()) return error;
      return writer_.Start(0);
    }
  }
  return UnloadAfterFlush(number);
}

int CachedFile::Unload(KeepBlocks keep) {
  writer_.SetPostFlushAction(nullptr);
  writer_.Stop();
  reader_.Stop();
  int unload_error = 0, folder_error = 0;
  {
    std::lock_guard saving(save_mutex_);
    // Also what is zeros: blocks that go would be that again.
    unload_error = SaveAll();
    if (unload_error == 0) unload_error = WithoutThrowing([&] { return blocks_.Unload(keep); });
    const bool is_empty =
        keep == KeepBlocks::kIfChanged && !IsLocal() && blocks_.ChangedBytes() == 0 && !writer_.TellsSize();
    bool is_deleted = false;
    if (unload_error == 0 && is_empty)
      folder_error = WithoutThrowing([&] { return DeleteEmptyFileFolder(cache_, folder(), &is_deleted); });
    if (is_deleted) is_stored_ = false;
  }
  if (!IsLocal() && blocks_.ChangedBytes() > 0) CacheLog(LogLevel::kWarnings, "File is ORPHAN");
  CacheLock lock(mutex_);
  is_loaded_ = unload_error != 0;
  if (!is_loaded_) StopWatching();
  waiting_ = is_loaded_ ? Waiting::kForUnload : Waiting::kForNothing;
  keep_ = keep;
  properties_.zeros = blocks_.Zeros();  // for a folder that is made again
  are_changes_known_ = true;
  SetState(State::kClosed);
  return unload_error != 0 ? unload_error : folder_error;
}

void CachedFile::StopWatching() {
  cache_.watched.Remove(*this);
  if (!properties_.is_pinned) cache_.watched.NoteDue(properties_.purge_after);
}

int CachedFile::End(FlushMode flush, PurgeMode purge) {
  int first_error = 0;
  if (flush == FlushMode::kAsynchronous)
    flush = FlushMode::kNone;  // what would begin now waits in the container
  if (!IsOpen() && flush == FlushMode::kSynchronous && WritesBack())
    Note(&first_error, WithoutThrowing([this] { return HasUnsavedChanges() ? Open(Context()) : 0; }));
  if (IsOpen()) Note(&first_error, Close({.flush = flush, .purge = purge, .is_for_all = true}));
  {
    CacheLock lock(mutex_);
    AwaitRest(lock);
    if (state_ == State::kDeleted || !is_loaded_) return first_error;
    state_ = State::kClosing;
  }
  Note(&first_error, Unload(purge == PurgeMode::kAtOnce ? KeepBlocks::kChangedBlocks : KeepBlocks::kAll));
  return first_error;
}

// Dropping

int CachedFile::Purge(IdCount since) {
  if (IsLocal()) return 0;
  bool is_loaded = false;
  for (;;) {
    if (OperationCount::Pass use = Use()) {
      if (HasUnsavedChanges()) return 0;
      reader_.NotifyRange({0, Size()});  // others may have changed the file since the backend was asked
      size_t dropped = 0;
      return DropUnchanged(0, &dropped);
    }
    CacheLock lock(mutex_);
    lock.Wait(state_changed_, [this] { return state_ != State::kOpening; });  // until then nobody can know
    if (FindUnsavedChanges()) return 0;  // the event that this is called in may be what a close waits for
    if (!IsMeant(since)) return kOtherId;
    if (state_ == State::kDeleted) return 0;
    if (state_ != State::kClosed) {
      AwaitRest(lock);
      continue;
    }
    is_loaded = is_loaded_;
    had_changes_ = false;
    state_ = State::kClosing;
    break;
  }
  if (const int error = is_loaded ? 0 : WithoutThrowing([this] { return Load(); })) {
    CacheLock lock(mutex_);
    are_changes_known_ = false;
    SetState(State::kClosed);
    return error;
  }
  return Unload(KeepBlocks::kIfChanged);
}

int CachedFile::DropUnchanged(size_t limit, size_t* dropped) {
  std::lock_guard saving(save_mutex_);
  *dropped = 0;
  // What writing back has found here it must still find later: the backend may have lost it by then.
  return writer_.DoBetween([&] {
    if (saved_.zeros != blocks_.Zeros())  // blocks that go would be zeros again
      if (int error = SaveAll()) return error;
    return blocks_.DropUnchanged(limit, dropped);
  });
}

int CachedFile::Delete(const FileDeletion& deletion) {
  if (deletion.may_go != nullptr) (void)HasUnsavedChanges();  // counts them: nobody can while the blocks go
  {
    CacheLock lock(mutex_);
    AwaitRest(lock);
    if (!IsMeant(deletion.since)) return kOtherId;
    if (state_ == State::kDeleted) return CacheError::kFileNotFound;
    if (state_ == State::kOpen) {
      CacheLog(LogLevel::kErrors, "'%s' is open. Close the file before deleting it", properties_.id);
      return CacheError::kBadFileState;
    }
    had_changes_ = MayHaveChanges();
    state_ = State::kDeleting;
  }
  const int error = WithoutThrowing([&] {
    const bool goes = deletion.may_go == nullptr || deletion.may_go();
    return goes ? DeleteData(deletion) : int{CacheError::kInvalidContext};
  });
  if (error == 0) return 0;
  {
    CacheLock lock(mutex_);
    SetState(State::kClosed);
  }
  if (error == kOtherId) (void)GoOn();  // with what its close asked for
  return error;
}

int CachedFile::DeleteData(const FileDeletion& deletion) {
  writer_.SetPostFlushAction(nullptr);
  writer_.Stop();
  reader_.Stop();
  // Who pins it or gives it another id does so before, or finds it deleted.
  std::lock_guard saving(save_mutex_);
  if (!IsMeant(deletion.since)) return kOtherId;
  if (deletion.may_go != nullptr && !deletion.may_go()) return CacheError::kInvalidContext;
  const int error = WithoutThrowing([this] {
    return DeleteFileFolder(cache_, folder(),
                            [this] { return blocks_.Unload(KeepBlocks::kNothing, vault::Safe::kLater); });
  });
  if (error == 0 || FileFolderExists(cache_, folder(), &is_stored_) != 0) is_stored_ = false;
  if (error == 0 && deletion.forget != nullptr)
    deletion.forget(properties_.id);  // it keeps that while nothing is saved
  CacheLock lock(mutex_);
  is_loaded_ = false;
  cache_.watched.Remove(*this);
  waiting_ = Waiting::kForNothing;
  are_changes_known_ = false;
  folder_->totals.Reset();
  saved_ = {};      // who opens what is left of it saves the properties again,
  is_safe_ = true;  // and nobody before
  if (error == 0) SetState(State::kDeleted);
  return error;
}

}  // namespace tarn
