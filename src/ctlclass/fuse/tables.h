// The FUSE component's properties and methods by their numbers.
#pragma once

#include <span>

#include "ctlclass/frame/item_tables.h"

namespace tarn {

std::span<const PropertyRow> FusePropertyRows();
std::span<const MethodRow> FuseMethodRows();

}  // namespace tarn
