// A setting that is one field of CacheSettings, for the tables of `Config` and of the properties: when it may change, and
// which values it takes.
//
//   CacheField<&CacheSettings::flush_policy, UpTo<4>>::Set(core, 5)           // kInvalidValue
#pragma once

#include <cstdint>
#include <type_traits>

#include "cache/base/errors.h"
#include "cache/core.h"

namespace tarn {

// Why a value isn't taken; null for one that is.
using CacheRange = const char* (*)(int64_t value);

constexpr const char* AnyValue(int64_t) {
  return nullptr;
}
constexpr const char* NotNegative(int64_t value) {
  return value >= 0 ? nullptr : "The value must be greater or equal to 0";
}
constexpr const char* Positive(int64_t value) {
  return value > 0 ? nullptr : "The value must be greater than 0";
}
constexpr const char* UpToBlockSize(int64_t value) {
  return value > 100 << 20 ? "The value is too large" : NotNegative(value);
}
template <int64_t kHighest>
constexpr const char* UpTo(int64_t value) {
  return value >= 0 && value <= kHighest ? nullptr : "The value is out of range";
}

constexpr int32_t AsItIs(int32_t value) {
  return value;
}

template <auto kField, CacheRange kRange = AnyValue, SettingTime kTime = SettingTime::kWhileClosed,
          int32_t (*kNormalize)(int32_t) = AsItIs>
struct CacheField {
  using Value = std::remove_reference_t<decltype(std::declval<CacheSettings&>().*kField)>;

  static Value Get(const TarnCacheCore& core) { return core.Settings().*kField; }
  static int Set(TarnCacheCore& core, int64_t value) {
    if (kTime == SettingTime::kWhileClosed && core.IsOpen()) return core.RefuseWhileOpen();
    if (const char* refusal = kRange(value)) return core.SetError(CacheError::kInvalidValue, refusal);
    if constexpr (std::is_same_v<Value, bool>)
      return core.Set<kField>(kTime, value != 0);
    else if constexpr (std::is_same_v<Value, int32_t>)
      return core.Set<kField>(kTime, kNormalize(static_cast<int32_t>(value)));
    else
      return core.Set<kField>(kTime, value);
  }
};

}  // namespace tarn
