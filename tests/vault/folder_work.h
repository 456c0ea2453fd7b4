// Random work on the folders of a container and of the reference file system.
#pragma once

#include "vault/crash_store.h"
#include "vault/paths/paths.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

// Applies one random operation at a time to a container and to a ReferenceFs, and tells in words
// where their results differ. Operate rolls the paths and the kind of work, runs it on both sides
// and hands the two codes to Compare. Only the codes are compared here; a caller who wants to
// compare the trees gets the other one through reference(). The rolls come from one seeded Dice,
// so the same seed and counts repeat the same work.
class FolderWork {
 public:
  // Of so many names for folders and for other entries.
  FolderWork(uint64_t seed, uint32_t folders, uint32_t names)
      : dice_(seed), folders_(folders), names_(names) {}

  ReferenceFs& reference() { return reference_; }

  // One operation on both. Empty when they agree on its result.
  std::string Operate(VaultHandle& handle) {
    const Names path = RollPath();
    const std::u16string text = JoinNames(path);
    // Of the 12 values, 0 to 2 make a file, 3 and 4 a folder, 5 a link, 6 to 8 delete and 9 to 11
    // move. Paths may lack a parent or name something that exists, so errors have to agree as well
    // as successes.
    const uint32_t kind = dice_.Roll(12);
    if (kind < 3) return Compare("create", path, Create(handle, text), reference_.Create(path, kFile));
    if (kind < 5) {
      const Names folder = RollFolder();
      return Compare("folder", folder, VaultCreateDirectory(handle, JoinNames(folder), {}),
                     reference_.Create(folder, EntryAttribute::kDirectory));
    }
    if (kind < 6) {
      const std::u16string target(1 + dice_.Roll(3) * 400, u't');
      return Compare("link", path, VaultCreateLink(handle, text, target, {}),
                     reference_.Create(path, EntryAttribute::kSymbolicLink, target));
    }
    if (kind < 9) {
      const Names old = dice_.Roll(4) == 0 ? RollFolder() : path;
      return Compare("delete", old, VaultDeleteFile(handle, JoinNames(old)), reference_.Delete(old));
    }
    const bool replace = dice_.Coin();
    const bool moves_folder = dice_.Roll(3) == 0;
    // Rolled into locals, since C++ leaves the order in which arguments are evaluated open and the
    // sequence of rolls must not depend on it.
    const Names from = moves_folder ? RollFolder() : path;
    const Names to = moves_folder ? RollFolder() : RollPath();
    return Compare("move", from, VaultMoveFile(handle, JoinNames(from), JoinNames(to), replace, false),
                   reference_.Move(from, to, replace));
  }

 private:
  static constexpr uint32_t kFile = EntryAttribute::kFile;

  // Makes an empty file entry within one change of the tree, without opening a stream.
  static int Create(VaultHandle& handle, std::u16string_view path) {
    return VaultChangeTree(handle, [&](VaultTx& tx) {
      uint32_t entry = 0;
      return VaultCreateEntry(handle, tx, path, {.attributes = kFile}, &entry);
    });
  }

  static std::string Compare(const char* what, const Names& path, int result, int expected) {
    if (result == expected) return {};
    return std::string(what) + " " + Narrow(JoinNames(path)) + " gives " + std::to_string(result) + ", not " +
           std::to_string(expected);
  }

  Names RollFolder() {
    Names path;
    for (uint32_t depth = 1 + dice_.Roll(3); depth > 0; --depth)
      path.push_back(u"folder" + Digits(dice_.Roll(folders_)));
    return path;
  }

  // Every third name is so long that it goes on outside its folder's pages.
  Names RollPath() {
    Names path;
    if (dice_.Coin()) path = RollFolder();
    const uint32_t number = dice_.Roll(names_);
    // The number alone decides the length, so the same name can come up again: 3 gives 20 + 21 =
    // 41 units of filling, 4 gives none, and 87 wraps round to 20 + 9 = 29.
    const std::u16string filling(number % 3 == 0 ? 20 + number * 7 % 600 : 0, u'x');
    path.push_back(filling + u"Name" + Digits(number));
    return path;
  }

  static std::u16string Digits(uint32_t number) {
    const std::string digits = std::to_string(number);
    return {digits.begin(), digits.end()};
  }

  Dice dice_;
  const uint32_t folders_;
  const uint32_t names_;
  ReferenceFs reference_;
};

}  // namespace tarn::vault::test
