// The cache's properties by their numbers.
#pragma once

#include <span>

#include "ctlclass/frame/item_tables.h"

namespace tarn {

std::span<const PropertyRow> TarnCachePropertyRows();

}  // namespace tarn
