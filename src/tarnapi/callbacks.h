// What a component answers for its volume. The request thunks (tarnsup) call these, on worker threads, several at once.
// Each returns a platform error, 0 for success. Entries that a component may leave out are called only when the set names
// them; the driver is told at the mount which there are.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/system/security.h"
#include "tarnapi/file_information.h"
#include "tarnapi/open_files.h"

namespace tarn {

// The optional entries, as bits of TarnCallbackSet::entries.
struct TarnEntry {
  enum : uint64_t {
    kCleanupFile = 1ull << 0,
    kIsDirectoryEmpty = 1ull << 1,
    kNamedStreams = 1ull << 2,
    kSetFileSecurity = 1ull << 3,
    kGetFileSecurity = 1ull << 4,
    kFileNameByFileId = 1ull << 5,
    kFlushFile = 1ull << 6,
    kSetValidDataLength = 1ull << 7,
    kEnumerateHardLinks = 1ull << 8,
    kCreateHardLink = 1ull << 9,
    kFsctl = 1ull << 10,
    kIoctl = 1ull << 11,
    kQuotas = 1ull << 12,
    kGetObjectId = 1ull << 13,
    kSetObjectId = 1ull << 14,
    kReparsePoints = 1ull << 15,
    kLocks = 1ull << 16,
    kOffload = 1ull << 17,
    kExtendedAttributes = 1ull << 18,
    kAllocatedRanges = 1ull << 19,
    kCompressionInfo = 1ull << 20,
    kZeroizeFileRange = 1ull << 21,
  };
};

// Capability bits of the set that the request layer itself reads; the mount hands all of them to the driver.
struct TarnCapability {
  enum : uint32_t {
    kProcessRestrictions = 0x1,
    kShortNames = 0x2,
    kOpenFlags = 0x10,
    kNoSizeEventOnWrite = 0x800,
    kReparsePoints = 0x1000,
    kExtendedAttributes = 0x20000000,
  };
};

struct TarnLock {
  bool is_whole = false;  // an unlock of everything that the key, or with key 0 anybody, has locked
  int64_t offset = 0;
  int64_t length = 0;
  uint32_t key = 0;
  bool is_exclusive = false;
  bool fails_immediately = false;
};

struct TarnStream {
  std::u16string name;
  int64_t size = 0;
  int64_t allocation_size = 0;
};

struct TarnHardLink {
  int64_t parent_id = 0;  // the folder's
  std::u16string name;
};

// A control code's buffers, which the library only passes on.
struct TarnControlCall {
  uint32_t code = 0;
  const void* input = nullptr;
  uint32_t input_size = 0;
  void* output = nullptr;
  uint32_t output_size = 0;
  uint32_t returned = 0;
};

// A copy that the application makes itself: the source's read answers a token, which the target's write brings.
struct TarnOffload {
  static constexpr size_t kTokenSize = 512, kMostIdBytes = 504;

  int64_t file_offset = 0;
  int64_t copy_length = 0;
  int64_t transfer_offset = 0;
  int64_t transfer_length = 0;
  uint32_t time_to_live = 0;
  uint32_t flags = 0;
  uint32_t token_type = 0;
  uint32_t id_length = 0;
  uint8_t id[kMostIdBytes] = {};
};

struct TarnOpenRequest {
  std::u16string_view name;  // the path on the volume
  uint32_t desired_access = 0;
  uint32_t attributes = 0;  // the file's, with the open flags above them
  uint32_t share_access = 0;
  uint32_t disposition = 0;
  uint32_t effective_access = 0;
  std::optional<platform::FileOwner> owner = {};  // of a new file
};

// Extended attributes that a program wants to read; their layout is its own.
struct TarnEaQuery {
  void* buffer = nullptr;
  uint32_t size = 0;
  bool single = false;
  const void* list = nullptr;  // the names, or null for all
  uint32_t list_size = 0;
  uint32_t index = 0;  // of the first
  bool restart = false;
};

// What a user may store on the volume.
struct TarnQuota {
  int64_t used = 0;
  int64_t threshold = 0;
  int64_t limit = 0;
};

struct TarnDefaultQuota {
  int64_t threshold = 0;
  int64_t limit = 0;
  uint32_t flags = 0;
};

// Asks for the quota of a user, or for the one at a place in the list, which also answers whose it is.
struct TarnQuotaQuery {
  static constexpr int kMostSidBytes = 68;

  std::span<const uint8_t> sid;  // empty: by index
  uint32_t index = 0xFFFFFFFF;
  int32_t found = 0;
  TarnQuota quota;
  uint8_t found_sid[kMostSidBytes] = {};
};

class TarnCallbacks {
 public:
  virtual ~TarnCallbacks() = default;

  virtual int Mount() = 0;
  virtual void Unmount() = 0;
  virtual int WorkerThreadCreation() = 0;
  virtual void WorkerThreadTermination() = 0;

  virtual int GetVolumeSize(uint64_t* total_sectors, uint64_t* free_sectors) = 0;
  virtual int GetVolumeLabel(std::u16string* label) = 0;
  virtual int SetVolumeLabel(std::u16string_view label) = 0;
  virtual int GetVolumeId(uint32_t* id) = 0;
  virtual int FlushFile(TarnFileRecord* file) = 0;  // null: the whole volume

  // `open_flags` go to the driver. The file's and the handle's context are set when the open succeeds.
  virtual int CreateFile(TarnHandleRecord& handle, const TarnOpenRequest& request, uint32_t* open_flags) = 0;
  virtual int OpenFile(TarnHandleRecord& handle, const TarnOpenRequest& request, uint32_t* open_flags) = 0;
  virtual int CleanupFile(TarnHandleRecord& handle) = 0;
  virtual int CloseFile(TarnHandleRecord& handle, bool delete_file) = 0;

  // Requests on an open file may come without a handle: the driver's own.
  virtual int ReadFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, void* buffer,
                       uint32_t count, uint64_t* read) = 0;
  virtual int WriteFile(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t position, const void* data,
                        uint32_t count, uint64_t* written) = 0;
  virtual int SetFileSize(TarnFileRecord& file, TarnHandleRecord* handle, const uint64_t* allocation_size,
                          const uint64_t* end_of_file) = 0;
  virtual int SetValidDataLength(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t length) = 0;
  // Times of 0 and attributes of 0 stay as they are.
  virtual int SetFileAttributes(TarnFileRecord& file, TarnHandleRecord* handle, const int64_t (&times)[4],
                                uint32_t attributes, uint32_t origin) = 0;

  // `length` is that of the whole descriptor, also with kInsufficientBuffer. `parts` says which are meant.
  virtual int GetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts, void* buffer,
                              uint32_t size, uint32_t* length) = 0;
  virtual int SetFileSecurity(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t parts,
                              const void* descriptor, uint32_t length) = 0;
  virtual int SetEa(TarnFileRecord& file, TarnHandleRecord* handle, const void* eas, uint32_t length) = 0;
  virtual int QueryEa(TarnFileRecord& file, TarnHandleRecord* handle, const TarnEaQuery& query,
                      uint32_t* returned) = 0;

  virtual int QueryQuotas(TarnHandleRecord& handle, TarnQuotaQuery* query) = 0;
  virtual int SetQuotas(TarnHandleRecord& handle, std::span<const uint8_t> sid, const TarnQuota& quota,
                        bool removes, bool* found) = 0;
  virtual int SetDefaultQuotaInfo(const TarnDefaultQuota& quota) = 0;
  virtual int GetDefaultQuotaInfo(TarnDefaultQuota* quota) = 0;

  struct NameRequest {
    bool wants_real_name = false;
    bool wants_short_name = false;
    bool wants_ea_size = true;
    uint32_t real_name_capacity = 0;  // in characters
    std::u16string real_name;
    std::u16string short_name;
    std::optional<platform::FileOwner> owner;  // told by applications that keep files with their owners
  };
  virtual int GetFileInfo(std::u16string_view name, NameRequest* names, TarnFileInformation* information) = 0;

  // `below` are the open files in a folder, which move along.
  virtual int RenameOrMoveFile(TarnHandleRecord& handle, std::u16string_view new_name,
                               std::span<TarnFileRecord* const> below, bool replaces) = 0;
  // The file has lost its name without the application's being asked: events have this one from now on. If that was found when the
  // application had renamed another one in its place, and opened that, it is closed. True then.
  virtual bool ChangeName(TarnFileRecord& file, std::u16string_view new_name, bool is_after_rename) = 0;
  virtual int CanFileBeDeleted(TarnHandleRecord& handle) = 0;
  virtual int IsDirectoryEmpty(TarnHandleRecord& handle) = 0;

  struct DirectoryRequest {
    std::u16string_view mask;
    bool restart = false;
    bool on_disk_only = false;
    uint32_t requested_info = 0;
    uint32_t name_capacity = 0;  // in bytes
    bool wants_short_name = false;
    // The answer. With kMoreData the name is the one that did not fit; it comes again with the next request.
    std::u16string name;
    std::u16string short_name;
    TarnFileInformation information;
  };
  virtual int EnumerateDirectory(TarnHandleRecord& handle, DirectoryRequest* request) = 0;

  // The next one: kFileNotFound or kNoMoreFiles after the last. kInsufficientBuffer when the name, with a colon ahead,
  // needs more than `room` bytes; the list begins again then.
  virtual int EnumerateNamedStreams(TarnHandleRecord& handle, uint32_t room, TarnStream* stream) = 0;
  virtual int EnumerateHardLinks(TarnHandleRecord& handle, std::vector<TarnHardLink>* links) = 0;
  virtual int CreateHardLink(TarnHandleRecord& handle, std::u16string_view link_name) = 0;
  virtual int GetFileNameByFileId(uint64_t file_id, std::u16string* path) = 0;
  virtual int LockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) = 0;
  virtual int UnlockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) = 0;
  virtual int Fsctl(TarnFileRecord* file, TarnHandleRecord* handle, TarnControlCall* call) = 0;
  virtual int Ioctl(const std::u16string& name, TarnControlCall* call) = 0;
  virtual int SetObjectId(uint8_t* id, uint8_t* extended) = 0;
  virtual int GetObjectId(uint8_t* id, uint8_t* extended) = 0;
  // `length` is the buffer's size and becomes that of the data, also with kMoreData.
  virtual int GetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, void* buffer,
                              uint32_t* length) = 0;
  virtual int GetReparsePointByName(std::u16string_view name, void* buffer, uint32_t* length) = 0;
  virtual int SetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t tag, const void* data,
                              uint32_t length) = 0;
  virtual int DeleteReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, const void* data,
                                 uint32_t length) = 0;
  virtual int OffloadReadFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) = 0;
  virtual int OffloadWriteFile(TarnFileRecord& file, TarnHandleRecord* handle, TarnOffload* offload) = 0;
  virtual int QueryAllocatedRanges(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset,
                                   int64_t length, TarnControlCall* ranges) = 0;
  virtual int QueryCompressionInfo(TarnFileRecord& file, TarnHandleRecord* handle, uint64_t* information) = 0;
  virtual int ZeroizeFileRange(TarnFileRecord& file, TarnHandleRecord* handle, int64_t offset,
                               int64_t length) = 0;
};

struct TarnCallbackSet {
  TarnCallbacks* callbacks = nullptr;
  uint64_t entries = 0;              // TarnEntry
  uint32_t capabilities = 0;         // TarnCapability and others that only the driver reads
  uint32_t max_read_block_size = 0;  // 0: no limit
  uint32_t max_write_block_size = 0;
  uint32_t cluster_size = 0;  // 0: the sector size

  bool Has(uint64_t entry) const { return (entries & entry) == entry; }
};

}  // namespace tarn
