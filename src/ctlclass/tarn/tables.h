// The virtual volume's properties and methods by their numbers. The FUSE component shows some of them too.
#pragma once

#include <algorithm>
#include <span>

#include "ctlclass/frame/item_tables.h"

namespace tarn {

std::span<const PropertyRow> TarnPropertyRows();
std::span<const MethodRow> TarnMethodRows();

// One of them; the number has to be in the list.
inline const PropertyRow& TarnPropertyRow(int32_t number) {
  return *std::ranges::find(TarnPropertyRows(), number, &PropertyRow::number);
}
inline const MethodRow& TarnMethodRow(int32_t number) {
  return *std::ranges::find(TarnMethodRows(), number, &MethodRow::number);
}

}  // namespace tarn
