// The cache's properties and methods by their numbers.
#pragma once

#include <span>

#include "cache/core.h"
#include "ctlclass/frame/item_tables.h"

namespace tarn {

inline TarnCacheCore& TarnCacheCoreOf(ComponentBase& core) {
  return static_cast<TarnCacheCore&>(core);
}

std::span<const PropertyRow> TarnCachePropertyRows();
std::span<const MethodRow> TarnCacheMethodRows();

}  // namespace tarn
