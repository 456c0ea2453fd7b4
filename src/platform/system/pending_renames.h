// What the machine moves and deletes at its next restart: the registry's list "PendingFileRenameOperations", pairs of a
// source and a target. Paths in it begin with "\??\", targets that replace a file with "!\??\"; an empty target deletes the
// source.
//
//   PendingRenames list;
//   if (int error = list.Read()) return error;                 // without the registry's value it is empty
//   list.pairs.push_back({u"\\??\\C:\\a.tmp", u""});
//   return list.Write();
//
// Functions return an error number and leave it as the thread's last error.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tarn::platform {

struct PendingRename {
  std::u16string source;
  std::u16string target;
};

struct PendingRenames {
  std::vector<PendingRename> pairs;
  std::vector<uint8_t> rest;  // what other programs left behind the last whole pair; it is written back

  [[nodiscard]] int Read();
  [[nodiscard]] int Write() const;
};

// MoveFile, which with kDelayUntilRestart adds to the list instead. `to` may then be null: the file is deleted.
[[nodiscard]] int MoveFileEx(const char16_t* from, const char16_t* to, unsigned options);

// A restart's part in it: everything in its order, failures ignored; the list is gone then.
void RunPendingRenames();

}  // namespace tarn::platform
