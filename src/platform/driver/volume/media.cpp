#include "platform/driver/volume/media.h"

#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct MediaRecord {
  enum : uint32_t {
    kTimeLimit = 0,
    kLongestName = 4,
    kLongestPath = 6,
    kClusterSize = 8,
    kFeatures = 12,
    kMoreFeatures = 16,
    kNameBytes = 20,
    kName = 22,
    kSize = 44,
    kMostNameBytes = 20,
  };
};

}  // namespace

int ReadMedia(const ControlCall& call, Media* media) {
  if (call.input.size() != MediaRecord::kSize) return SystemError::kInvalidParameter;
  auto name_bytes = call.Input<uint16_t>(MediaRecord::kNameBytes);
  if (name_bytes > MediaRecord::kMostNameBytes || name_bytes % 2 != 0) return SystemError::kInvalidParameter;
  media->time_limit = std::chrono::milliseconds(call.Input<uint32_t>(MediaRecord::kTimeLimit));
  media->longest_name = call.Input<uint16_t>(MediaRecord::kLongestName);
  media->longest_path = call.Input<uint16_t>(MediaRecord::kLongestPath);
  media->cluster_size = call.Input<uint32_t>(MediaRecord::kClusterSize);
  media->features = call.Input<uint32_t>(MediaRecord::kFeatures);
  media->more_features = call.Input<uint32_t>(MediaRecord::kMoreFeatures);
  media->file_system.resize(name_bytes / 2);
  std::memcpy(media->file_system.data(), call.input.data() + MediaRecord::kName, name_bytes);
  return 0;
}

}  // namespace tarn::platform::driver
