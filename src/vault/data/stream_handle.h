// An open file or alternate stream: a position in data that all its handles share, and what its user may do with it.
// Any thread may use a handle, until one closes it.
//
// Errors of all calls: kFileClosed when the container was closed, kCorrupted for good once any handle of the same
// data met it.
#pragma once

#include <memory>

#include "vault/data/open_file.h"

namespace tarn::vault {

struct StreamRights {
  bool reads = true;
  bool writes = false;
  bool shares_reading = true;  // whoever opens the data later may read it
  bool shares_writing = true;
};

class VaultStreamHandle;
struct CloseStream {
  void operator()(VaultStreamHandle* handle) const;
};
// Closes what is left open; who wants to know whether the last changes were kept calls VaultStreamClose.
using StreamOwner = std::unique_ptr<VaultStreamHandle, CloseStream>;

struct StreamRequest {
  EntryRef entry = {};
  EntryRef file = {};  // that an alternate stream belongs to
  FileDataSettings settings = {};
  StreamRights rights = {};
  Password password = {};
  Password other_password = {};  // tried when the first one doesn't fit
  std::u16string name = {};      // by which the application is asked for a password
};

// kSharingViolation when another handle keeps others out. An encrypted file takes its key from the passwords, from
// the keys that are kept, or from the application if that answers for passwords. Without one its data stays closed
// until somebody unlocks it, which holds for all its handles. A wrong password is kInvalidPassword, also then.
[[nodiscard]] int VaultStreamCreate(StreamRequest request, StreamOwner* handle);

// The last handle has the data written back. An error means that it was not, and that it is lost.
[[nodiscard]] int VaultStreamClose(StreamOwner handle);

// What the stream is open on.
VaultEntryNode& VaultStreamEntry(VaultStreamHandle& handle);

// Everything is on the disk when this returns 0. Else it stays in memory, and the next flush tries again.
[[nodiscard]] int VaultStreamFlush(VaultStreamHandle& handle);

// From the position on, which moves by what was transferred. kSeekBeyondEnd at the end of the data; behind the end,
// writing fills the gap with zeros.
[[nodiscard]] int VaultStreamRead(VaultStreamHandle& handle, void* buffer, size_t length, size_t* count);
[[nodiscard]] int VaultStreamWrite(VaultStreamHandle& handle, const void* data, size_t length, size_t* count);
[[nodiscard]] int VaultStreamReadAt(VaultStreamHandle& handle, uint64_t offset, void* buffer, size_t length,
                                    size_t* count);
[[nodiscard]] int VaultStreamWriteAt(VaultStreamHandle& handle, uint64_t offset, const void* data,
                                     size_t length, size_t* count);

enum class SeekFrom : int { kStart = 0, kPosition = 1, kEnd = 2 };
[[nodiscard]] int VaultStreamSeek(VaultStreamHandle& handle, int64_t offset, SeekFrom from,
                                  uint64_t* position = nullptr);
[[nodiscard]] int VaultStreamGetPosition(VaultStreamHandle& handle, uint64_t* position);
[[nodiscard]] int VaultStreamAtEnd(VaultStreamHandle& handle, bool* at_end);

[[nodiscard]] int VaultStreamGetSize(VaultStreamHandle& handle, uint64_t* size);
[[nodiscard]] int VaultStreamAllocatedSize(VaultStreamHandle& handle, uint64_t* size);
[[nodiscard]] int VaultStreamSetSize(VaultStreamHandle& handle, uint64_t size);
// Only room for a larger size, until the next flush.
[[nodiscard]] int VaultStreamSetSizeAlt(VaultStreamHandle& handle, uint64_t size);
[[nodiscard]] int VaultStreamTruncate(VaultStreamHandle& handle);  // at the position

// Write all data anew.
[[nodiscard]] int VaultStreamSetCompression(VaultStreamHandle& handle, const CompressionRecord& compression);
[[nodiscard]] int VaultStreamSetEncryption(VaultStreamHandle& handle, uint8_t mode, Password password);
// Keeps the key for later openings, too: for the next one, or for some time.
[[nodiscard]] int VaultStreamUnlock(VaultStreamHandle& handle, Password password);
[[nodiscard]] int VaultStreamKeepKey(VaultStreamHandle& handle, uint32_t seconds);

// Flushes the data together with tags and whole alternate streams of its file, in one transaction: after a power cut
// all of it is there or nothing; but for data that was on the disk before, as after a flush or a compaction, which writes
// back what is open. When it fails, the data stays in memory and the call can be made again.
struct SavedTag {
  uint16_t tag = 0;
  std::span<const uint8_t> bytes = {};
  bool is_deleted = false;
};
struct SavedStream {
  std::u16string_view name = {};
  std::span<const uint8_t> bytes = {};
  bool is_deleted = false;
};
// `more` changes others in the same transaction, with the tree locked.
[[nodiscard]] int VaultStreamSave(VaultStreamHandle& handle, std::span<const SavedTag> tags,
                                  std::span<const SavedStream> streams, const TreeWork& more = {});

}  // namespace tarn::vault
