// The NFS server's properties and methods by their numbers.
#pragma once

#include <span>

#include "ctlclass/frame/item_tables.h"

namespace tarn {

std::span<const PropertyRow> NfsPropertyRows();
std::span<const MethodRow> NfsMethodRows();

}  // namespace tarn
