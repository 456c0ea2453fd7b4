#include "ctlclass/nfs/tables.h"

namespace tarn {

std::span<const PropertyRow> NfsPropertyRows() {
  return {};
}

std::span<const MethodRow> NfsMethodRows() {
  return {};
}

}  // namespace tarn
