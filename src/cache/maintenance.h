// What is done with the container of a cache that is closed, or is closed for it.
#pragma once

#include <string>

#include "cache/engine.h"

namespace tarn {

// Closes the cache, if it is open, and deletes all that it has on the disk. Nothing is deleted when that can't be found out.
[[nodiscard]] int DeleteStorage(CacheEngine& engine);

// kRecreated when it was beyond repair, and an empty one has taken its place.
[[nodiscard]] int CheckStorage(const CacheSettings& settings, const std::u16string& key, bool may_recreate);

}  // namespace tarn
