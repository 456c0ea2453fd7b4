#include "vault/data/stream_handle.h"

#include <optional>
#include <utility>

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/entries/directory.h"
#include "vault/errors.h"
#include "vault/records/named_tag.h"

namespace tarn::vault {

class VaultStreamHandle {
 public:
  explicit VaultStreamHandle(StreamRequest request)
      : file(std::move(request.file)),
        entry(std::move(request.entry)),
        settings(request.settings),
        rights(request.rights),
        name(std::move(request.name)) {}

  EntryRef file;
  EntryRef entry;  // goes first
  const FileDataSettings settings;
  const StreamRights rights;
  const std::u16string name;
  uint64_t position = 0;  // the data's lock guards it
};

namespace {

// Runs the work on the data of the handle, which is locked meanwhile.
int WithData(VaultStreamHandle& handle, const std::function<int(OpenFile&)>& work) {
  EntryOperation operation(*handle.entry->table);
  if (int error = operation.error()) return error;
  for (;;) {
    std::unique_lock<std::recursive_mutex> lock;
    OpenFile* file = nullptr;
    if (int error = OpenFile::Enter(handle.entry, handle.settings, &lock, &file)) return error;
    const int error = work(*file);
    if (error == VaultError::kCorrupted) file->damage = error;
    if (error != VaultError::kPagesMoved) return error;
  }
}

bool CanAskPassword(const VaultStreamHandle& handle) {
  return handle.settings.crypt->file_password != nullptr && !handle.name.empty();
}

// Unlocks the data with what the application answers; kInvalidPassword when it has none that fits. No lock is held while
// it is asked; a second question about the same data is kSharingViolation.
int AskPassword(VaultStreamHandle& handle) {
  constexpr int kMostRounds = 100;
  const VaultCryptHooks& hooks = *handle.settings.crypt;
  if (!CanAskPassword(handle)) return VaultError::kInvalidPassword;
  if (int error = WithData(handle, [](OpenFile& file) {
        return std::exchange(file.asks_password, true) ? int{VaultError::kSharingViolation} : 0;
      }))
    return error;
  std::vector<uint8_t> answer(512);
  int error = VaultError::kInvalidPassword;
  bool is_over = false;
  for (int round = 0; round < kMostRounds && !is_over; ++round) {
    std::fill(answer.begin(), answer.end(), uint8_t{0});
    uint32_t size = static_cast<uint32_t>(answer.size());
    uint32_t seconds = 0;
    const int answered =
        hooks.file_password(hooks.context, handle.name.c_str(), answer.data(), &size, &seconds);
    if (answered == VaultError::kBufferTooSmall) {
      VaultWipeMemory(answer.data(), answer.size());
      answer.resize(size > answer.size() ? size : answer.size() + 512);
      continue;
    }
    is_over = answered != 0;
    if (is_over) error = answered;
    if (is_over || size == 0 || size > answer.size()) continue;
    error = WithData(handle, [&](OpenFile& file) {
      const int failed = file.data().Unlock(std::span(answer).first(size));
      if (failed == 0 && seconds != 0) file.data().KeepKey(seconds);
      return failed;
    });
    is_over = error != VaultError::kInvalidPassword;
  }
  VaultWipeMemory(answer.data(), answer.size());
  (void)WithData(handle, [](OpenFile& file) { return file.asks_password = false, 0; });
  return error;
}

// Runs work that needs the data's key, and asks for it if need be.
int WithKey(VaultStreamHandle& handle, const std::function<int(OpenFile&)>& work) {
  const int error = WithData(handle, work);
  if (error != VaultError::kInvalidPassword) return error;
  if (int failed = AskPassword(handle)) return failed;
  return WithData(handle, work);
}

int Change(VaultStreamHandle& handle, const OpenFile::Work& work) {
  if (!handle.rights.writes) return VaultError::kAccessDenied;
  return WithKey(handle, [&](OpenFile& file) { return file.Change(work); });
}

// What needs no transaction. The container stays open while the data is locked and there.
bool TryReadFrom(VaultStreamHandle& handle, std::optional<uint64_t> offset, std::span<uint8_t> out,
                 size_t* count) {
  std::lock_guard lock(handle.entry->data_lock);
  auto* file = static_cast<OpenFile*>(handle.entry->data.get());
  if (file == nullptr || !file->TryRead(offset.value_or(handle.position), out, count)) return false;
  if (!offset) handle.position += *count;
  return true;
}

// Without an offset at the position, which then moves.
int ReadFrom(VaultStreamHandle& handle, std::optional<uint64_t> offset, void* buffer, size_t length,
             size_t* count) {
  *count = 0;
  if (!handle.rights.reads) return VaultError::kAccessDenied;
  if (TryReadFrom(handle, offset, {static_cast<uint8_t*>(buffer), length}, count)) return 0;
  return WithKey(handle, [&](OpenFile& file) {
    return file.Look([&](FileData& data, VaultTx& tx) {
      const int error =
          data.Read(tx, offset.value_or(handle.position), {static_cast<uint8_t*>(buffer), length}, count);
      if (!offset) handle.position += *count;
      if (*count != 0 && !file.IsAwaited()) handle.entry->table->access_times.Note(handle.entry->entry);
      return error;
    });
  });
}

int WriteTo(VaultStreamHandle& handle, std::optional<uint64_t> offset, const void* bytes, size_t length,
            size_t* count) {
  *count = 0;
  return Change(handle, [&](FileData& data, VaultTx& tx) {
    const std::span<const uint8_t> written(static_cast<const uint8_t*>(bytes), length);
    if (int error = data.Write(tx, offset.value_or(handle.position), written)) return error;
    *count = length;
    if (!offset) handle.position += length;
    return 0;
  });
}

// Gives a stream that nobody has open these bytes and no others.
int SaveStream(VaultStreamHandle& handle, VaultTx& tx, const SavedStream& stream) {
  VaultEntryTable& table = *handle.entry->table;
  const uint32_t file = handle.entry->entry;
  FoundName found;
  int error = VaultDirLookup(table, tx, file, stream.name, &found);
  if (stream.is_deleted)
    return error == 0                           ? VaultDirDelete(table, tx, file, found.name)
           : error == VaultError::kFileNotFound ? 0
                                                : error;
  if (error == VaultError::kFileNotFound)
    error = VaultDirCreateEntry(
        table, tx, file, stream.name,
        {.attributes = EntryAttribute::kFile | EntryAttribute::kStream, .mode = 0100777}, &found.entry);
  else if (error == 0 && VaultEntryIsOpen(table, found.entry))
    return VaultError::kSharingViolation;
  if (error != 0) return error;
  EntryRecords records;
  if (int failed = EntryRecords::Load(tx, found.entry, &records)) return failed;
  FileData data(handle.settings);
  if (int failed = data.Load(records)) return failed;
  if (int failed = data.SetSize(tx, stream.bytes.size())) return failed;
  if (int failed = data.Write(tx, 0, stream.bytes)) return failed;
  if (int failed = data.Settle(tx, records)) return failed;
  if (int failed = data.Store(&records)) return failed;
  return records.Save(tx);
}

int SaveTag(const SavedTag& tag, EntryRecords* records) {
  if (tag.is_deleted && tag.tag < RecordTag::kFirstOfEngine) {
    records->Delete(tag.tag);
    return 0;
  }
  if (int error = VaultCheckUserTag(tag.tag, tag.bytes)) return error;
  return records->Set(tag.tag, tag.bytes);
}

int Close(VaultStreamHandle& handle) {
  const EntryRef& entry = handle.entry;
  bool is_last = false;
  {
    std::lock_guard lock(entry->data_lock);
    auto* file = static_cast<OpenFile*>(entry->data.get());
    if (file == nullptr) return 0;  // the container was closed and has written it back
    file->deny_reading -= !handle.rights.shares_reading;
    file->deny_writing -= !handle.rights.shares_writing;
    is_last = --file->handles == 0;
    file->closing += is_last;
  }
  if (!is_last) return 0;
  const int error = VaultFileFlush(entry, handle.settings);
  std::lock_guard lock(entry->data_lock);
  auto* file = static_cast<OpenFile*>(entry->data.get());
  // Somebody may have opened it meanwhile, written and closed it too, and is still to write that back.
  if (file != nullptr && --file->closing == 0 && file->handles == 0) entry->data.reset();
  return error == VaultError::kFileClosed ? 0 : error;
}

}  // namespace

void CloseStream::operator()(VaultStreamHandle* handle) const {
  (void)WithoutThrowing([handle] { return Close(*handle); });
  delete handle;
}

int VaultStreamCreate(StreamRequest request, StreamOwner* handle) {
  const Password passwords[] = {request.password, request.other_password};
  auto made = std::make_unique<VaultStreamHandle>(std::move(request));
  const StreamRights& rights = made->rights;
  bool may_use_key = false;  // who gives a password has to know it, even when others have unlocked the data
  const int error = WithData(*made, [&](OpenFile& file) {
    if ((rights.reads && file.deny_reading > 0) || (rights.writes && file.deny_writing > 0))
      return int{VaultError::kSharingViolation};
    FileData& data = file.data();
    may_use_key = !data.NeedsKey() && passwords[0].empty();
    for (Password password : passwords) {
      if (may_use_key || password.empty()) continue;
      const int unlocked = data.Unlock(password);
      if (unlocked != 0 && unlocked != VaultError::kInvalidPassword) return unlocked;
      may_use_key = unlocked == 0;
    }
    if (!may_use_key) may_use_key = data.UnlockFromCache();
    file.deny_reading += !rights.shares_reading;
    file.deny_writing += !rights.shares_writing;
    ++file.handles;
    return 0;
  });
  if (error != 0) return error;
  StreamOwner opened(made.release());
  if (!may_use_key && (CanAskPassword(*opened) || !passwords[0].empty()))
    if (int failed = AskPassword(*opened)) return failed;
  *handle = std::move(opened);
  return 0;
}

int VaultStreamClose(StreamOwner handle) {
  std::unique_ptr<VaultStreamHandle> closed(handle.release());
  const int error = Close(*closed);
  const int released = VaultEntryRelease(std::move(closed->entry));
  return error != 0 ? error : released;
}

int VaultStreamFlush(VaultStreamHandle& handle) {
  return VaultFileFlush(handle.entry, handle.settings);
}

int VaultStreamRead(VaultStreamHandle& handle, void* buffer, size_t length, size_t* count) {
  return ReadFrom(handle, std::nullopt, buffer, length, count);
}

int VaultStreamWrite(VaultStreamHandle& handle, const void* data, size_t length, size_t* count) {
  return WriteTo(handle, std::nullopt, data, length, count);
}

int VaultStreamReadAt(VaultStreamHandle& handle, uint64_t offset, void* buffer, size_t length,
                      size_t* count) {
  return ReadFrom(handle, offset, buffer, length, count);
}

int VaultStreamWriteAt(VaultStreamHandle& handle, uint64_t offset, const void* data, size_t length,
                       size_t* count) {
  return WriteTo(handle, offset, data, length, count);
}

int VaultStreamSeek(VaultStreamHandle& handle, int64_t offset, SeekFrom from, uint64_t* position) {
  return WithData(handle, [&](OpenFile& file) {
    const uint64_t distance = static_cast<uint64_t>(offset);
    if (from == SeekFrom::kStart) handle.position = distance;
    if (from == SeekFrom::kPosition) handle.position += distance;
    if (from == SeekFrom::kEnd) handle.position = file.data().size() + distance;
    if (position != nullptr) *position = handle.position;
    return 0;
  });
}

int VaultStreamGetPosition(VaultStreamHandle& handle, uint64_t* position) {
  return VaultStreamSeek(handle, 0, SeekFrom::kPosition, position);
}

int VaultStreamAtEnd(VaultStreamHandle& handle, bool* at_end) {
  return WithData(handle, [&](OpenFile& file) {
    *at_end = handle.position >= file.data().size();
    return 0;
  });
}

int VaultStreamGetSize(VaultStreamHandle& handle, uint64_t* size) {
  return WithData(handle, [size](OpenFile& file) {
    *size = file.data().size();
    return 0;
  });
}

int VaultStreamAllocatedSize(VaultStreamHandle& handle, uint64_t* size) {
  return WithData(handle, [size](OpenFile& file) {
    *size = file.data().AllocatedSize();
    return 0;
  });
}

int VaultStreamSetSize(VaultStreamHandle& handle, uint64_t size) {
  return Change(handle, [size](FileData& data, VaultTx& tx) { return data.SetSize(tx, size); });
}

int VaultStreamSetSizeAlt(VaultStreamHandle& handle, uint64_t size) {
  return Change(handle, [size](FileData& data, VaultTx& tx) { return data.Reserve(tx, size); });
}

int VaultStreamTruncate(VaultStreamHandle& handle) {
  return Change(handle, [&](FileData& data, VaultTx& tx) { return data.SetSize(tx, handle.position); });
}

int VaultStreamSetCompression(VaultStreamHandle& handle, const CompressionRecord& compression) {
  return WithData(handle, [&](OpenFile& file) {
    return file.Change([&](FileData& data, VaultTx& tx) { return data.SetCompression(tx, compression); });
  });
}

int VaultStreamSetEncryption(VaultStreamHandle& handle, uint8_t mode, Password password) {
  return WithData(handle, [&](OpenFile& file) {
    return file.Change([&](FileData& data, VaultTx& tx) { return data.SetEncryption(tx, mode, password); });
  });
}

VaultEntryNode& VaultStreamEntry(VaultStreamHandle& handle) {
  return *handle.entry;
}

int VaultStreamUnlock(VaultStreamHandle& handle, Password password) {
  return WithData(handle, [&](OpenFile& file) { return file.data().Unlock(password); });
}

int VaultStreamKeepKey(VaultStreamHandle& handle, uint32_t seconds) {
  return WithData(handle, [&](OpenFile& file) {
    if (file.data().NeedsKey()) return int{VaultError::kInvalidPassword};
    file.data().KeepKey(seconds);
    return 0;
  });
}

int VaultStreamSave(VaultStreamHandle& handle, std::span<const SavedTag> tags,
                    std::span<const SavedStream> streams, const TreeWork& more) {
  EntryChanges changes;
  changes.others = [&](VaultTx& tx) {
    for (const SavedStream& stream : streams)
      if (int error = SaveStream(handle, tx, stream)) return error;
    return more ? more(tx) : 0;
  };
  changes.own = [&](EntryRecords* records) {
    for (const SavedTag& tag : tags)
      if (int error = SaveTag(tag, records)) return error;
    return 0;
  };
  return VaultFileFlush(handle.entry, handle.settings, &changes);
}

}  // namespace tarn::vault
