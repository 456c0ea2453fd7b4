// What the next restart is still to do with a file (platform/system/pending_renames.h). An installer looks here first, or an
// older order would undo its work. Paths are compared ignoring case. Functions return false with the last error set.
#pragma once

#include <string>

namespace tarn {

// Takes away what was to be moved to the path, or deleted there.
[[nodiscard]] bool DsRemovePendingMoveOperations(const std::u16string& path);

struct PendingReplacement {
  bool is_pending = false;
  std::u16string source;  // what will lie there; empty when the file is to go
};
[[nodiscard]] bool DsFindPendingReplacement(const std::u16string& path, PendingReplacement* found);

// Makes every operation on the path void, and deletes the files that were to come there.
[[nodiscard]] bool DsCancelPendingOperations(const std::u16string& path);

}  // namespace tarn
