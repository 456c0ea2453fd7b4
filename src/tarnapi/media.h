// Mounting: media go into a storage, and the volume answers. Functions return false with the last error set.
#pragma once

#include <functional>
#include <string_view>

#include "tarnapi/storage.h"

namespace tarn {

struct TarnMountOptions {
  TarnCallbackSet set;
  UrqPoolOptions pool;
  uint32_t timeout = 0;            // of a request, in milliseconds; 0 or at least 3000
  uint16_t max_name_length = 260;  // in characters
  uint16_t max_path_length = 32767;
  std::u16string_view file_system_name;  // at most 10 characters
  // A caller-driven pool, as soon as it has one: its owner has to serve requests for the mount to end.
  std::function<void(UrqWorkerPool&)> pool_created;
  std::u16string_view storage_name_prefix;
};

// When an older bus made the storage it is made anew: the id may change, also when the mount fails then (kNoStorage when
// there is none any more). After a failure no worker is left and nothing is in the storage.
[[nodiscard]] bool TarnMountMedia(uint32_t* id, const TarnMountOptions& options);
[[nodiscard]] bool TarnRemoveMedia(uint32_t id, bool force);

}  // namespace tarn
