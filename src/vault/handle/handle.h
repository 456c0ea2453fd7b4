// One open container: made, formatted or opened, asked about, and closed. Everything else that the engine does
// takes a handle first.
//
//   HandleOwner handle;
//   if (int error = VaultOpen({.name = u"C:\\data\\box"}, &handle)) return error;
//   ...
//   return VaultCloseAndFree(std::move(handle));       // an error means that the last changes may be missing
//
// Any number of threads use an open handle. Formatting, opening and closing are the owner's alone.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "vault/base/header_page.h"
#include "vault/base/progress.h"
#include "vault/io/callback_io.h"
#include "vault/io/part_files.h"
#include "vault/io/vault_io.h"
#include "vault/pages/transaction.h"

namespace tarn::vault {

struct VaultHandle;
struct DeleteHandle {
  void operator()(VaultHandle* handle) const;
};
// Closes what was left open; who wants to know whether that went well calls VaultCloseAndFree.
using HandleOwner = std::unique_ptr<VaultHandle, DeleteHandle>;

struct VaultOptions {
  int name_case = 0;  // other values than 0 to 2 count as 1
  bool journaling = true;
  bool full_journaling = false;  // the file data too
  char16_t separator = 0;        // 0 = the backslash
  bool update_access_time = false;
  bool os_caching = true;
  bool allow_moving_streams = false;
  bool owner_only = false;  // nobody else may open what is made in a single file
};

struct FormatRequest {
  std::u16string name = {};
  bool overwrite = false;
  uint32_t page_size = 0;
  uint64_t part_size = 0;     // bytes of one part file; 0 = a single file
  uint32_t name_limit = 0;    // units of a name inside a directory key; 0 = by the page size
  std::u16string label = {};  // empty = the default one
  bool recognition = false;   // write a file-system recognition record before the header
  // What else makes the container. In files, the one that it replaces stays until that has succeeded.
  std::function<int(VaultHandle& handle)> prepare = {};
};

struct OpenRequest {
  std::u16string name = {};
  bool read_only = false;
};

// What VaultGetInfo's state word says besides the header's own flags in its low 16 bits.
struct VaultState {
  enum : uint32_t {
    kReadOnly = 0x10000,
    kCaseSensitive = 0x20000,
    kFullJournaling = 0x40000,
    kUpdateAccessTime = 0x80000,
    kOsCaching = 0x100000,
    kAccessible = 0x200000,
    kSpaceQuery = 0x400000,
    kCaseInsensitiveLookup = 0x800000,
    kJournaling = 0x2000000,
  };
};

struct VaultInfo {
  uint32_t page_size = 0;
  uint32_t part_size = 0;  // bytes
  uint32_t random_value = 0;
  uint32_t state = 0;
  uint32_t name_limit = 0;
  uint8_t encryption_mode = 0;
  char16_t separator = 0;
  uint64_t last_write = 0;
  std::u16string label = {};
};

// A handle without a container, to be given its place and then formatted or opened.
HandleOwner VaultCreateHandle(const VaultOptions& options);

void VaultUseFileIo(VaultHandle& handle);
void VaultUseSplitIo(VaultHandle& handle, uint32_t part_size, PartNamer namer = NumberedPartName);
[[nodiscard]] int VaultUseMemoryIo(VaultHandle& handle, uint32_t page_size);
void VaultSetCallbacks(VaultHandle& handle, const VaultUserIoCallbacks& callbacks);
void VaultUseIo(VaultHandle& handle, std::unique_ptr<VaultIo> io);

[[nodiscard]] int VaultFormat(VaultHandle& handle, const FormatRequest& request);
[[nodiscard]] int VaultOpenHandle(VaultHandle& handle, const OpenRequest& request);

// No transaction may be left. The handle stays and can be given another place. An error means that changes may be
// missing on the disk; the container then looks as after a crash, and the next open recovers what was committed.
[[nodiscard]] int VaultClose(VaultHandle& handle);
[[nodiscard]] int VaultCloseAndFree(HandleOwner handle);

// The whole way in one call, for containers in files and behind callbacks. On an error no handle is left.
[[nodiscard]] int VaultCreate(const FormatRequest& request, const VaultOptions& options, HandleOwner* handle);
[[nodiscard]] int VaultCreateCallbacks(const FormatRequest& request, const VaultOptions& options,
                                       const VaultUserIoCallbacks& callbacks, HandleOwner* handle);
[[nodiscard]] int VaultOpen(const OpenRequest& request, const VaultOptions& options, HandleOwner* handle);
[[nodiscard]] int VaultOpenCallbacks(const OpenRequest& request, const VaultOptions& options,
                                     const VaultUserIoCallbacks& callbacks, HandleOwner* handle);

// Makes a container that keeps this size, replacing what has its name, and closes it again.
[[nodiscard]] int VaultFormatFixedSize(const FormatRequest& request, uint64_t size,
                                       const VaultProgress& progress,
                                       const VaultUserIoCallbacks* callbacks = nullptr);

// A container in memory: read from a disk file, or empty when the request names none.
[[nodiscard]] int VaultOpenMemory(const FormatRequest& request, const VaultOptions& options,
                                  HandleOwner* handle);
// Writes it to a disk file, replacing what has that name only when all is written. For the owner alone, as the container
// is closed for it. Without `final` it is opened anew: files that were open stay closed, and an encrypted one wants its
// password again.
[[nodiscard]] int VaultSaveMemory(VaultHandle& handle, const std::u16string& file, bool final);

// 0 means that there is a container, and what is written in its header.
[[nodiscard]] int VaultCheckFile(const std::u16string& name, VaultInfo* info);
[[nodiscard]] int VaultCheckFileCallbacks(const std::u16string& name, const VaultUserIoCallbacks& callbacks,
                                          VaultInfo* info);

[[nodiscard]] int VaultGetInfo(VaultHandle& handle, VaultInfo* info);
// The error after which an open container keeps no more changes, until it is opened anew. 0 = none.
[[nodiscard]] int VaultGetFailure(VaultHandle& handle);
uint32_t VaultGetStateFlags(VaultHandle& handle);

// Runs the work in a transaction of its own.
[[nodiscard]] int VaultRunInTransaction(VaultHandle& handle, const std::function<int(VaultTx&)>& work);

}  // namespace tarn::vault
