#include "vault/entries/awaited_files.h"

#include <algorithm>

#include "vault/names/name_keys.h"

namespace tarn::vault {

namespace {

std::u16string Folded(std::u16string_view name) {
  std::u16string folded(name);
  std::transform(folded.begin(), folded.end(), folded.begin(), VaultFoldCase);
  return folded;
}

}  // namespace

void AwaitedFiles::Add(uint32_t number, AwaitedFile file) {
  names_[{file.folder, Folded(file.name)}] = number;
  files_[number] = std::move(file);
}

std::optional<AwaitedFile> AwaitedFiles::Take(uint32_t number) {
  auto file = files_.extract(number);
  if (file.empty()) return std::nullopt;
  names_.erase({file.mapped().folder, Folded(file.mapped().name)});
  return std::move(file.mapped());
}

std::optional<uint32_t> AwaitedFiles::Find(uint32_t folder, std::optional<std::u16string_view> name) const {
  if (files_.empty()) return std::nullopt;
  const auto found = name ? names_.find({folder, Folded(*name)}) : names_.lower_bound({folder, {}});
  if (found == names_.end() || found->first.first != folder) return std::nullopt;
  return found->second;
}

void AwaitedFiles::Renumber(uint32_t from, uint32_t to) {
  while (const std::optional<uint32_t> number = Find(from, {})) {
    AwaitedFile file = *Take(*number);
    file.folder = to;
    Add(*number, std::move(file));
  }
}

}  // namespace tarn::vault
