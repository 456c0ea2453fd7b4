// How a long operation on a container tells how far it is, and is told to stop.
#pragma once

#include <cstdint>
#include <functional>

namespace tarn::vault {

struct VaultProgress {
  // Number of what is being done, as the application sees it.
  enum Operation : uint32_t {
    kRepairRecount = 5,
    kEncrypt = 12,
    kDecrypt = 13,
    kCompact = 14,
    kSetSize = 15,
    kCompactRecount = 16,
  };

  uint32_t operation = 0;
  std::function<void(uint32_t operation, uint32_t done, uint32_t total, bool* cancel)> report;

  // False when the application wants to stop.
  bool Tell(uint32_t done, uint32_t total) const {
    bool cancel = false;
    if (report) report(operation, done, total, &cancel);
    return !cancel;
  }
};

}  // namespace tarn::vault
