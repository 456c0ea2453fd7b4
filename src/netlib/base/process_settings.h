// The settings that hold for the whole process: whichever object changes one, all see it.
#pragma once

#include <atomic>

namespace tarn {

struct ProcessSettings {
  static inline std::atomic<bool> zero_memory{false};             // strings wipe what they let go
  static inline std::atomic<bool> use_fips_compliant_api{false};  // ciphers and hashes come from the platform
  static inline std::atomic<bool> allow_3des_in_fips{false};
};

}  // namespace tarn
