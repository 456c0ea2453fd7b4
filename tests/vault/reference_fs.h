// A file system in memory that does what a container should do, for random work on both.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn::vault::test {

using Names = std::vector<std::u16string>;

inline std::u16string JoinNames(const Names& names) {
  std::u16string path;
  for (const std::u16string& name : names) path += u'/' + name;
  return path;
}

inline std::string Narrow(std::u16string_view text) {
  return {text.begin(), text.end()};
}

// One line for each entry, in any order: what is compared.
using Listing = std::map<std::string, std::string>;

class ReferenceFs {
 public:
  ReferenceFs() { root_.attributes = EntryAttribute::kDirectory; }

  int Create(const Names& path, uint32_t attributes, const std::u16string& target = {}) {
    Entry* folder = nullptr;
    if (int error = FindFolder(path, &folder)) return error;
    auto [place, is_new] = folder->entries.try_emplace(path.back());
    if (!is_new) {
      if ((attributes & place->second->attributes & EntryAttribute::kSymbolicLink) == 0)
        return VaultError::kNameExists;
      place->second->target = target;
      return 0;
    }
    place->second = std::make_unique<Entry>();
    place->second->attributes = attributes;
    place->second->target = target;
    return 0;
  }

  int Delete(const Names& path) {
    Entry* folder = nullptr;
    if (int error = FindFolder(path, &folder)) return error;
    auto found = folder->entries.find(path.back());
    if (found == folder->entries.end()) return VaultError::kFileNotFound;
    if (!found->second->entries.empty()) return VaultError::kDirectoryNotEmpty;
    folder->entries.erase(found);
    return 0;
  }

  int Move(const Names& path, const Names& new_path, bool replace) {
    Entry* from = nullptr;
    Entry* to = nullptr;
    if (int error = FindFolder(path, &from)) return error;
    if (int error = FindFolder(new_path, &to)) return error;
    auto found = from->entries.find(path.back());
    if (found == from->entries.end()) return VaultError::kFileNotFound;
    if (Contains(*found->second, to)) return VaultError::kSharingViolation;
    auto old = to->entries.find(new_path.back());
    if (old != to->entries.end()) {
      if (old == found) return 0;
      if (!replace) return VaultError::kNameExists;
      if (!old->second->entries.empty()) return VaultError::kDirectoryNotEmpty;
    }
    std::unique_ptr<Entry> moved = std::move(found->second);
    from->entries.erase(found);
    to->entries[new_path.back()] = std::move(moved);
    return 0;
  }

  Listing List() const {
    Listing listing;
    List(root_, "", &listing);
    return listing;
  }

 private:
  struct Entry {
    uint32_t attributes = 0;
    std::u16string target;
    std::map<std::u16string, std::unique_ptr<Entry>> entries;
  };

  int FindFolder(const Names& path, Entry** folder) {
    *folder = &root_;
    for (size_t i = 0; i + 1 < path.size(); ++i) {
      auto found = (*folder)->entries.find(path[i]);
      if (found == (*folder)->entries.end()) return VaultError::kPathNotFound;
      *folder = found->second.get();
      if (((*folder)->attributes & EntryAttribute::kDirectory) == 0) return VaultError::kPathNotFound;
    }
    return 0;
  }

  static bool Contains(const Entry& above, const Entry* entry) {
    if (&above == entry) return true;
    for (const auto& [name, below] : above.entries)
      if (Contains(*below, entry)) return true;
    return false;
  }

  static void List(const Entry& folder, const std::string& path, Listing* listing) {
    for (const auto& [name, entry] : folder.entries) {
      const std::string whole = path + "/" + Narrow(name);
      (*listing)[whole] = std::to_string(entry->attributes) + Narrow(entry->target);
      List(*entry, whole, listing);
    }
  }

  Entry root_;
};

}  // namespace tarn::vault::test
