// The virtual volume's properties and methods by their numbers. The FUSE component shows some of them too.
#pragma once

#include <span>

#include "ctlclass/frame/item_tables.h"

namespace tarn {

std::span<const PropertyRow> TarnPropertyRows();
std::span<const MethodRow> TarnMethodRows();

}  // namespace tarn
