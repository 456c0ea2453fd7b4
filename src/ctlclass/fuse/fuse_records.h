// What FUSE-style operations are told and answer about files.
#pragma once

#include <cstdint>

namespace tarn {

struct FuseMode {
  enum : int32_t {
    kWritable = 0x80,  // for the owner
    kReadable = 0x100,
    kUsual = 0755,
    kPermissions = 07777,
    kDirectory = 0x4000,
    kFile = 0x8000
  };
};

struct FuseOpenFlag {
  enum : int32_t {
    kWriteOnly = 0x1,
    kReadWrite = 0x2,
    kRandomAccess = 0x10,
    kSequentialScan = 0x20,
    kTemporary = 0x40,
    kCreate = 0x100,
    kFile = 0x8000,
  };
};

// Times are file times.
struct FuseStat {
  int64_t inode = 0;
  int32_t mode = 0;
  int32_t user = 0;
  int32_t group = 0;
  int32_t link_count = 1;
  int64_t size = 0;
  int64_t access_time = 0;
  int64_t modification_time = 0;
  int64_t change_time = 0;
};

struct FuseVolumeSize {
  int64_t block_size = 0;
  int64_t total_blocks = 0;
  int64_t free_blocks = 0;
  int64_t available_blocks = 0;
  int64_t total_files = 0;
  int64_t free_files = 0;
  int32_t max_filename_length = 0;
};

// An open file, as long as somebody has it open.
struct FuseFile {
  int32_t open_flags = 0;
  int32_t option_bit0 = 0;  // the application's, for its later opens
  int32_t option_bit1 = 0;
  int32_t option_bit3 = 0;
  int64_t handle = 0;  // the application's
  bool is_directory = false;
  uint32_t open_count = 0;
  bool has_owner = false;  // just made, with the owner that it is to have
};

struct FuseLock {
  enum : int32_t { kShared = 0, kExclusive = 1, kUnlock = 2 };
  enum : int32_t { kTryOnce = 6, kWait = 7 };

  int32_t type = kShared;
  int32_t command = kTryOnce;
  int64_t start = 0;
  int64_t length = 0;
};

}  // namespace tarn
