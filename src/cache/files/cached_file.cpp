// What a cached file is and keeps; file_life.cpp has how it is opened, closed, written back and deleted.
#include "cache/files/cached_file.h"

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"
#include "platform/clock/times.h"

namespace tarn {
namespace {

BlockFolderPtr MakeFolder(OpenCache& cache, std::u16string path, bool is_local) {
  const CacheSettings& settings = cache.settings;
  return std::make_shared<BlockFolder>(cache.vault, std::move(path), cache.block_size, is_local,
                                       cache.has_data_files ? settings.location : u"");
}

}  // namespace

CachedFile::CachedFile(OpenCache& cache, std::u16string folder, FileProperties properties, bool is_new)
    : cache_(cache),
      folder_(MakeFolder(cache, std::move(folder), properties.is_local)),
      size_to_save_(properties.size),
      read_block_size_(cache.settings.read_block_size),
      write_block_size_(cache.settings.write_block_size),
      saved_(properties),
      is_stored_(!is_new),
      is_safe_(!is_new),
      properties_(std::move(properties)),
      blocks_(cache, folder_),
      reader_(*this),
      writer_(*this) {
  backend_file_.size = size_ = saved_.size;
  if (saved_.was_cut && !IsLocal()) writer_.TellSize();
}

std::u16string CachedFile::Id() const {
  CacheLock lock(mutex_);
  return properties_.id;
}
int64_t CachedFile::Context() const {
  CacheLock lock(mutex_);
  return context_;
}
bool CachedFile::PassesThrough() const {
  return !IsLocal() && cache_.settings.cache_mode == CacheMode::kPassThrough;
}
bool CachedFile::IsPinned() const {
  CacheLock lock(mutex_);
  return properties_.is_pinned;
}
bool CachedFile::IsOpen() const {
  CacheLock lock(mutex_);
  return state_ == State::kOpen;
}
bool CachedFile::IsDeleted() const {
  CacheLock lock(mutex_);
  return state_ == State::kDeleted;
}
FileFacts CachedFile::Facts() const {
  CacheLock lock(mutex_);
  const bool waits = state_ == State::kClosed && waiting_ != Waiting::kForNothing;
  const bool waits_to_flush = waits && waiting_ == Waiting::kForFlush && writer_.HasChanges();
  return {.is_open = state_ == State::kOpen,
          .is_pinned = properties_.is_pinned,
          .waits_to_flush = waits_to_flush,
          .waits_to_unload = waits && !waits_to_flush,
          .last_unload = is_loaded_ ? SecondsSince1970() : properties_.last_unload,
          .purge_after = properties_.purge_after};
}

void CachedFile::NoteWrite() {
  last_write_tick_ = platform::GetTickCount64();
}

void CachedFile::SetBlockSizes(int32_t read, int32_t write) {
  if (read > 0) read_block_size_ = read;
  if (write > 0) write_block_size_ = write;
}

bool CachedFile::HasUnsavedChanges() {
  if (IsLocal()) return false;
  CacheLock lock(mutex_);
  return FindUnsavedChanges();
}

bool CachedFile::FindUnsavedChanges() {
  if (is_loaded_) return writer_.HasChanges() || blocks_.ChangedBytes() > 0;
  if (state_ != State::kClosed && state_ != State::kDeleted) return had_changes_;
  if (!are_changes_known_) are_changes_known_ = blocks_.CountStored(Size(), properties_.zeros) == 0;
  return MayHaveChanges();
}

bool CachedFile::MayHaveChanges() const {
  return !are_changes_known_ || blocks_.ChangedBytes() > 0 || writer_.TellsSize();
}

std::shared_ptr<CachedFile> CachedFile::HoldForTask() {
  auto pass = std::make_shared<OperationCount::Pass>(cache_.tasks);
  return {this, [file = shared_from_this(), pass = std::move(pass)](CachedFile*) mutable {
            file.reset();
            pass.reset();
          }};
}

// The backend

std::optional<BackendTransfer> CachedFile::MakeTransfer(std::u16string* id, FileRange range,
                                                        const void* bytes, int32_t flags,
                                                        IdCount since) const {
  CacheLock lock(mutex_);
  if (!IsMeant(since)) return std::nullopt;
  *id = properties_.id;
  return BackendTransfer{.file_id = id->c_str(),
                         .file_context = context_,
                         .file_size = backend_file_.size,
                         .position = range.start,
                         .buffer = const_cast<void*>(bytes),
                         .count = static_cast<int32_t>(range.length()),
                         .flags = flags};
}

int CachedFile::ReadFromBackend(int64_t position, std::span<uint8_t> buffer, int32_t flags,
                                int32_t* transferred, int32_t* result_code, IdCount since) {
  std::u16string id = Id();
  const FileRange range{position, position + static_cast<int64_t>(buffer.size())};
  cache_.activity.Record(CacheActivity::kReading, id);
  const auto transfer = [&] { return MakeTransfer(&id, range, buffer.data(), flags, since); };
  return cache_.backend.Read(transfer, backend_file_, transferred, result_code);
}

int CachedFile::WriteToBackend(int64_t position, std::span<const uint8_t> bytes, int32_t flags,
                               int32_t* transferred, int32_t* result_code, IdCount since,
                               const std::function<int64_t()>& size) {
  std::u16string id = Id();
  const FileRange range{position, position + static_cast<int64_t>(bytes.size())};
  cache_.activity.Record(CacheActivity::kWriting, id);
  const auto transfer = [&] {
    std::optional<BackendTransfer> made = MakeTransfer(&id, range, bytes.data(), flags, since);
    if (made && size) made->file_size = size();
    return made;
  };
  const int error = cache_.backend.Write(transfer, backend_file_, transferred, result_code);
  reader_.NotifyRenewed(range);  // also after a failure the backend may have any part of it
  return error;
}

int CachedFile::HoldTurnToWrite(std::unique_lock<BackendMutex>* turn) {
  if (cache_.backend.IsOffline()) {  // an event may hang until then
    CacheLog(LogLevel::kDetails, "OnWriteData: cache is offline");
    return CacheError::kOffline;
  }
  if (int error = ErrorOfSent(0)) return error;
  *turn = cache_.backend.HoldTurn(backend_file_, false);
  return 0;
}

// Saving

void CachedFile::SetSize(int64_t size) {
  backend_file_.size = size_ = size_to_save_ = size;
  cache_.saver.NoteUse(shared_from_this(), CacheUse::kWritten);
}

void CachedFile::AnnounceSize(int64_t size) {
  backend_file_.size = size;
}

int CachedFile::SaveSmallerSize(int64_t size, IdCount since, FunctionRef<int()> cut) {
  std::lock_guard saving(save_mutex_);
  if (!IsMeant(since)) return kOtherId;
  size_to_save_ = size;
  const int error = SaveAll(true);
  if (error == 0) return cut();
  size_to_save_ = Size();
  TakeBack();
  return error;
}

void CachedFile::TakeBack() {
  is_safe_ = false;
  if (SaveAsBefore() != 0) cache_.saver.NoteUse(shared_from_this(), CacheUse::kWritten);
}

int CachedFile::SaveAsBefore() {
  return SaveProperties({saved_.size, saved_.zeros, saved_.was_cut},
                        [](const vault::TreeWork&) { return 0; });
}

int CachedFile::Save() {
  std::lock_guard saving(save_mutex_);
  bool is_loaded = false;
  {
    CacheLock lock(mutex_);
    is_loaded = is_loaded_;
  }
  if (is_loaded) return SaveAll();
  return is_safe_ ? 0 : SaveAsBefore();  // while it loads nobody knows its zeros
}

int CachedFile::SaveZeros() {
  std::lock_guard saving(save_mutex_);
  return saved_.zeros == blocks_.Zeros() ? 0 : SaveAll();
}

int CachedFile::SaveBytes() {
  std::lock_guard saving(save_mutex_);
  const bool can_wait = is_safe_ && saved_.size == Size() && saved_.zeros == blocks_.Zeros();
  return can_wait ? blocks_.Save() : SaveAll();
}

int CachedFile::SaveSent(FileRange piece) {
  std::lock_guard saving(save_mutex_);
  return ErrorOfSent(blocks_.HasUnsavedBytes(piece) || saved_.size != Size() ? SaveAll() : 0);
}

int CachedFile::SaveUncut() {
  std::lock_guard saving(save_mutex_);
  return saved_.was_cut ? SaveNewSize() : 0;
}

int CachedFile::SaveNewSize() {
  {
    CacheLock lock(mutex_);
    if (!is_loaded_) return 0;
  }
  return saved_.size == size_to_save_ ? 0 : ErrorOfSent(SaveAll());
}

int CachedFile::ErrorOfSent(int save_error) {
  // One that has failed keeps nothing any more, whatever this save has said.
  if (int error = cache_.vault.GetFailure()) return VaultToCacheError(error);
  return HasFoundNoRoom(save_error) ? 0 : save_error;
}

int CachedFile::SaveAll(bool was_cut) {
  // In this order: whoever makes the file longer sets the zeros before its size.
  const int64_t size = size_to_save_;
  const FileRange zeros = blocks_.Zeros();
  return SaveProperties({size, zeros, was_cut || writer_.TellsSize()},
                        [this](const vault::TreeWork& more) { return blocks_.Save(more); });
}

int CachedFile::SaveProperties(const Changing& now, const SaveBefore& save_before) {
  return WithoutThrowing([&] {
    FileProperties next;
    {
      CacheLock lock(mutex_);
      next = properties_;
    }
    next.size = now.size;
    next.zeros = now.zeros;
    next.was_cut = now.was_cut;
    if (!is_stored_ || (next == saved_ && is_safe_)) return save_before({});
    const bool can_wait = is_safe_ && next.CanReplaceLater(saved_);
    const vault::Safe safe = can_wait ? vault::Safe::kLater : vault::Safe::kNow;
    if (int error = SaveFileProperties(cache_.vault, folder(), next, safe, save_before)) return error;
    if (can_wait) cache_.saver.NoteUse(cache_.late_changes, CacheUse::kWritten);
    saved_ = std::move(next);
    is_safe_ = true;
    return 0;
  });
}

int CachedFile::SetPinned(bool is_pinned, IdCount since) {
  std::lock_guard saving(save_mutex_);
  {
    CacheLock lock(mutex_);
    if (!IsMeant(since)) return kOtherId;
    if (state_ == State::kDeleted) return CacheError::kFileNotFound;
    properties_.is_pinned = is_pinned;
    if (!is_pinned) cache_.watched.NoteDue(properties_.purge_after);
  }
  return SaveAsBefore();
}

int CachedFile::SaveId(const std::u16string& id) {
  {
    CacheLock lock(mutex_);
    const bool is_made =  // else somebody is about to
        state_ != State::kClosed || properties_.last_unload != FileProperties::kNeverUnloaded;
    if (state_ == State::kDeleted || !is_made) return CacheError::kFileNotFound;
  }
  if (!is_stored_) return 0;
  if (int error = SaveNewSize()) return error;
  const int error = WithoutThrowing([&] {
    FileProperties next = saved_;
    next.id = id;
    if (int failure = SaveFileProperties(cache_.vault, folder(), next, vault::Safe::kNow)) return failure;
    saved_ = std::move(next);
    return 0;
  });
  if (error != 0) TakeBack();
  return error;
}

void CachedFile::BeginIdChange() {
  writer_.WithLock([this] { ++id_changes_; });
}

void CachedFile::EndIdChange(std::u16string* id) {
  CacheLock lock(mutex_);
  properties_.id.swap(*id);
  ++id_changes_;
}

}  // namespace tarn
