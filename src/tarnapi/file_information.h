// What the driver wants to know of a file: the 72-byte record that it and the library exchange.
#pragma once

#include <cstdint>

namespace tarn {

struct TarnFileInformation {
  int64_t creation_time = 0;
  int64_t last_access_time = 0;
  int64_t last_write_time = 0;
  int64_t change_time = 0;
  int64_t size = 0;
  int64_t allocation_size = 0;
  int64_t file_id = 0;
  uint32_t attributes = 0;
  uint32_t link_count = 0;
  uint32_t reparse_tag = 0;
  uint32_t ea_size = 0;  // kNoEaSize: not given

  static constexpr uint32_t kNoEaSize = 0xFFFFFFFF;
  bool operator==(const TarnFileInformation&) const = default;
};
static_assert(sizeof(TarnFileInformation) == 72);

struct FileAttribute {
  enum : uint32_t {
    kReadOnly = 0x1,
    kDirectory = 0x10,
    kArchive = 0x20,
    kNormal = 0x80,
    kReparsePoint = 0x400,
  };
};

// The fields that an event is asked for.
struct RequestedInfo {
  enum : uint32_t {
    kTimes = 0x4,
    kSizes = 0x8,
    kAttributes = 0x10,
    kFileId = 0x20,
    kRealName = 0x40,
    kReparseTag = 0x80,
    kShortName = 0x200,
    kEaSize = 0x400,
  };
};

}  // namespace tarn
