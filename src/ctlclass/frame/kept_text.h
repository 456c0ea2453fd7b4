// Texts that have to last until the frame has copied them for the application, though the object goes on meanwhile.
#pragma once

#include <string>
#include <utility>

#include "ctlclass/frame/event_parameters.h"
#include "netlib/base/containers/locked_slot_table.h"

namespace tarn {

// The text's address, as a property's value.
inline int64_t KeepText(std::u16string text) {
  static auto& kept = *new LockedSlotTable;
  return event::AddressOf(kept.Add(std::move(text)).c_str());
}

}  // namespace tarn
