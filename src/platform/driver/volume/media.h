// What the library says about the file system on a medium when it creates one.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/driver/tasks/control_call.h"

namespace tarn::platform::driver {

// Bits of the first feature word. A request whose bit is clear is never sent.
struct Feature {
  enum : uint32_t {
    kNamedStreams = 0x1,
    kSecurity = 0x2,
    kProcessRestrictions = 0x4,
    kShortNames = 0x8,
    kFileIds = 0x10,
    kFlush = 0x20,
    kValidLength = 0x400,
    kHardLinks = 0x800,
    kCreateHardLink = 0x1000,
    kFsControl = 0x4000,
    kQuotas = 0x40000,
    kObjectIds = 0x80000,
    kDeviceControl = 0x100000,
    kWritesMoveEnd = 0x400000,  // else the library sets a new end first
    kReparsePoints = 0x800000,
    kLocks = 0x1000000,
    kReadPastEnd = 0x8000000,
    kOffload = 0x20000000,
  };
};

// Bits of the second one.
struct MoreFeature {
  enum : uint32_t {
    kEarlyClose = 0x1,
    kUnlockAll = 0x10,
    kRanges = 0x40,
    kEas = 0x1000,
    kMoreRanges = 0x2000
  };
};

struct Media {
  std::chrono::milliseconds time_limit{0};  // for one request; 0 is none
  uint32_t longest_name = 0;                // in bytes, as is the next
  uint32_t longest_path = 0;
  uint32_t cluster_size = 0;
  uint32_t features = 0;
  uint32_t more_features = 0;
  std::u16string file_system;

  bool Has(uint32_t feature) const { return (features & feature) != 0; }
  bool HasMore(uint32_t feature) const { return (more_features & feature) != 0; }
};

[[nodiscard]] int ReadMedia(const ControlCall& call, Media* media);

}  // namespace tarn::platform::driver
