// What programs can do with the files of a volume, each call as a task that sends the requests it takes. Results are
// the platform's error numbers. Paths begin with "\".
//
// A handle stays open until Close(), whoever drops it. Calls on one handle may run side by side.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/clock/times.h"
#include "platform/driver/channel/request.h"
#include "platform/driver/tasks/buffer.h"
#include "platform/driver/tasks/call.h"
#include "platform/driver/tasks/task.h"
#include "platform/driver/volume/open_files.h"
#include "platform/driver/volume/volume.h"
#include "platform/system/security.h"

namespace tarn::platform::driver {

using VolumePtr = std::shared_ptr<Volume>;
using HandlePtr = std::shared_ptr<OpenHandle>;

struct NamedInformation {
  FileInformation information;
  std::u16string path;      // in the application's spelling
  bool is_spelled = false;  // it has told the name
  std::u16string short_name;
  Buffer reparse_data;
  std::optional<FileOwner> owner;  // where the application tells it with the rest
};

// What a look-up has just told, when Volume::ChangesAt() answered this.
struct KnownFile {
  NamedInformation information;
  uint32_t changes = 0;
};

// Whether a path still is the one that is meant: folders above it may be renamed at any time. A call that is given one answers
// kPathHasMoved when it is not, and has done nothing.
using PathCheck = std::function<bool()>;
constexpr int kPathHasMoved = -6000;
// Whether the program may delete or replace what has been opened for that. Who asks holds its turn.
using DeletionCheck = std::function<Task<int>(HandlePtr handle)>;

struct CreateDisposition {
  enum : uint16_t { kSupersede = 0, kOpen, kCreate, kOpenIf, kOverwrite, kOverwriteIf };
};

struct CreateOption {
  enum : uint32_t { kDirectory = 0x1, kNotDirectory = 0x40, kDeleteOnClose = 0x1000 };
};

struct OpenParameters {
  std::u16string path;
  uint32_t access = Access::kRead;
  uint32_t share = ShareMode::kAll;
  uint16_t disposition = CreateDisposition::kOpen;
  uint32_t options = 0;
  uint16_t attributes = 0;  // of a new file
  uint64_t allocation_size = 0;
  Buffer security;  // a self-relative descriptor for a new file
  Buffer eas;
  std::optional<uint32_t> free_at;  // the path was free when Volume::ChangesAt() answered this
  std::optional<KnownFile> known;   // spares a look-up
  PathCheck is_right;
  bool is_by_node = false;         // the kernel means a file that it knows, even if that has no name any more
  bool ignores_read_only = false;  // it has checked the owner's permission bits
  bool is_question = false;        // nobody reads or writes through it: it must not lead to a real file
};

struct Times {  // 0 leaves one as it is
  uint64_t creation = 0;
  uint64_t last_access = 0;
  uint64_t last_write = 0;
  uint64_t change = 0;
};

struct DirectoryEntry {
  std::u16string name;
  std::u16string short_name;
  FileInformation information;  // without links
};
using DirectoryEntries = std::deque<DirectoryEntry>;  // thousands of them, which never move

struct ByteCount {
  uint64_t total = 0;
  uint64_t free = 0;
};

struct VolumeLabel {
  std::u16string label;
  uint32_t serial_number = 0;
};

struct LockRequest {
  ByteRange range;
  uint32_t key = 0;
  bool exclusive = true;
  bool fail_at_once = true;
};

// What only an open answers.
struct OpenError {
  enum : int { kDeletePending = 303, kDismounted = 1005 };
};

// A look-up by name; kFileNotFound for one that is missing.
Task<Outcome<NamedInformation>> GetInformation(VolumePtr volume, std::u16string path);
Task<Outcome<HandlePtr>> Open(VolumePtr volume, OpenParameters parameters);
Task<int> Close(HandlePtr handle);
Task<int> Undo(Outcome<HandlePtr> opened);  // the program had left before its file was open
Task<int> CloseDeleted(VolumePtr volume);   // all handles of files that are to go with their last close
// The program has closed it, but it stays known to the library: what the driver does with idle files.
Task<int> CloseEarly(HandlePtr handle);

Task<Outcome<Buffer>> Read(HandlePtr handle, uint64_t position, uint32_t count);  // kEndOfFile at the end
constexpr uint64_t kAtEnd = ~uint64_t{0};
Task<Outcome<uint32_t>> Write(HandlePtr handle, uint64_t position, Buffer data);  // also kAtEnd
Task<int> SetSize(HandlePtr handle, uint64_t size);
Task<int> SetAttributes(HandlePtr handle, Times times, uint32_t attributes);  // 0 leaves the attributes
Task<int> SetValidLength(HandlePtr handle, uint64_t length);
Task<int> Flush(HandlePtr handle);
Task<int> FlushVolume(VolumePtr volume);

Task<Outcome<DirectoryEntries>> List(HandlePtr handle, std::u16string mask);  // without "." and ".."
// `moved` is told before anybody can look the new name up. What is open in a folder moves along.
Task<int> Rename(HandlePtr handle, std::u16string path, bool replace, std::function<void()> moved = {},
                 PathCheck is_right = {}, DeletionCheck may_replace = {});
Task<int> Delete(HandlePtr handle);  // with the last close; nobody can open it from here on
// As other systems delete: the name is free at once, also while others have the file open; they are kept from it until
// `removed` was told.
Task<int> Remove(VolumePtr volume, std::u16string path, bool is_folder, std::function<void()> removed,
                 PathCheck is_right, DeletionCheck may_delete = {});
Task<int> CreateLink(HandlePtr handle, std::u16string path, PathCheck is_right = {});

Task<Outcome<ByteCount>> GetVolumeSize(VolumePtr volume);  // in bytes
Task<Outcome<VolumeLabel>> GetVolumeLabel(VolumePtr volume);
Task<int> SetVolumeLabel(VolumePtr volume, std::u16string label);
Task<Outcome<std::u16string>> GetNameById(VolumePtr volume, uint64_t id);

Task<int> Lock(HandlePtr handle, LockRequest lock);  // kLockViolation
Task<int> Unlock(HandlePtr handle, ByteRange range, uint32_t key);

// The requests that carry at most one buffer each way: streams, links, control codes, security, quotas, object ids,
// reparse points, offload, EAs, ranges, compression. Buffers have the layouts of the library's records.
struct Query {
  RequestType type;
  uint32_t code = 0;  // the control code, the parts of a descriptor, or the first EA's index
  Buffer input{};
  uint32_t answer_size = 0;  // room for the answer
};
struct Answer {
  Buffer bytes;
  uint64_t number = 0;  // the size that an answer needs which didn't fit; or all that there is to say
};
Task<Outcome<Answer>> Ask(HandlePtr handle, Query query);
Task<Outcome<Answer>> AskVolume(VolumePtr volume, Query query,
                                std::u16string device);  // control codes, without a file
Task<int> ZeroRange(HandlePtr handle, ByteRange range);

}  // namespace tarn::platform::driver
