// Files that their folders do not name yet: the first flush of their data makes them, all in one transaction. Whoever asks
// for such a name or for all names of the folder has that happen first, so nobody can tell.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "vault/records/entry_records.h"

namespace tarn::vault {

struct AwaitedFile {
  uint32_t folder = 0;
  std::u16string name;
  EntryHeader header;
};

// By the numbers of their nodes. The table's lock guards them.
class AwaitedFiles {
 public:
  void Add(uint32_t number, AwaitedFile file);
  std::optional<AwaitedFile> Take(uint32_t number);
  bool Has(uint32_t number) const { return files_.contains(number); }
  size_t size() const { return files_.size(); }

  // One that has this name in whatever case, or without a name any of the folder.
  std::optional<uint32_t> Find(uint32_t folder, std::optional<std::u16string_view> name) const;

  // The folder has another number now.
  void Renumber(uint32_t from, uint32_t to);

 private:
  std::unordered_map<uint32_t, AwaitedFile> files_;
  std::map<std::pair<uint32_t, std::u16string>, uint32_t> names_;  // by folder and small letters
};

}  // namespace tarn::vault
