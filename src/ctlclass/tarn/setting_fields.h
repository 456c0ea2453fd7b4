// A setting that is one field of TarnSettings, for the tables of `Config` and of the properties: until when it may change,
// how the driver learns of it, and which values it takes.
//
//   TarnField<&TarnSettings::metadata_cache_size, TarnGuard::kNone, SendMetadataCacheSize, Positive>
#pragma once

#include <type_traits>

#include "ctlclass/tarn/tarn_core.h"
#include "platform/errors.h"

namespace tarn {

using TarnAccepts = bool (*)(const TarnSettings& settings, int64_t value);

constexpr bool Positive(const TarnSettings&, int64_t value) {
  return value > 0;
}
constexpr bool NotNegative(const TarnSettings&, int64_t value) {
  return value >= 0;
}
template <int64_t kLowest, int64_t kHighest>
constexpr bool Between(const TarnSettings&, int64_t value) {
  return value >= kLowest && value <= kHighest;
}

template <auto kField, TarnGuard kGuard = TarnGuard::kNone, TarnSettingSend kSend = nullptr,
          TarnAccepts kAccepts = nullptr>
struct TarnField {
  using Value = std::remove_reference_t<decltype(std::declval<TarnSettings&>().*kField)>;

  static Value Get(TarnCore& core) { return core.Settings().*kField; }
  static int Set(TarnCore& core, int64_t value) {
    if (int error = core.CheckGuard(kGuard)) return error;
    if (kAccepts != nullptr && !kAccepts(core.Settings(), value))
      return core.SetErrorFromSystem(platform::SystemError::kInvalidParameter);
    return core.ChangeSetting(kGuard, kSend, [value](TarnSettings& settings) {
      if constexpr (std::is_same_v<Value, bool>)
        settings.*kField = value != 0;
      else
        settings.*kField = static_cast<Value>(value);
    });
  }
};

}  // namespace tarn
