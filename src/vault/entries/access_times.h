// When the entries of a container were last looked at, kept in memory: a look costs no write of its own, and a crash
// no more than these times.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "vault/records/entry_records.h"

namespace tarn::vault {

// Any thread may call anything here. An entry that goes or gets another number has to be reported while nobody can
// look at it.
class AccessTimes {
 public:
  explicit AccessTimes(bool are_kept) : are_kept_(are_kept) {}

  void Note(uint32_t entry);
  void Forget(uint32_t entry);
  void Renumber(uint32_t from, uint32_t to);

  void ShowIn(EntryRecords* records) const;
  bool AreThere() const;
  bool AreMany() const;

  // Puts all of them into their entries.
  [[nodiscard]] int Write(VaultTx& tx);

 private:
  const bool are_kept_;
  mutable std::mutex lock_;  // guards the times
  std::unordered_map<uint32_t, uint64_t> times_;
};

}  // namespace tarn::vault
