// The machine's containers, as a component lists them: their ids by which mounting points are made in them.
#pragma once

#include <cstdint>
#include <vector>

#include "netlib/base/text/wide_string.h"

namespace tarn {

struct ContainerEntry {
  WideString guid;  // without braces
  WideString name;

  int SetGuid(const uint8_t* bytes) { return guid.NewGuid(bytes), 0; }  // 16 of them, or null for a new one
  int SetName(const char16_t* text) { return name.Assign(text, true), 0; }
};

// All of them; inside a container that one alone. A platform error leaves the list empty.
[[nodiscard]] int CollectContainers(std::vector<ContainerEntry>* containers);

}  // namespace tarn
