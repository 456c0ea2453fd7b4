#include "cache/salvage.h"

#include <algorithm>
#include <map>

#include "cache/block.h"
#include "cache/errors.h"
#include "cache/file_properties.h"
#include "cache/log.h"
#include "vault/base/dates.h"

namespace tarn {
namespace {

using vault::LostData;
using LostByEntry = std::multimap<uint32_t, LostData>;

struct Found {
  std::u16string name;
  uint32_t entry = 0;
};

int FindAll(vault::VaultStorage& vault, const std::u16string& mask, uint32_t attributes,
            std::vector<Found>* all) {
  vault::VaultFindState state;
  bool is_found = false;
  int error = vault.FindFirst(mask, attributes, vault::FindFlag::kName, &state, &is_found);
  for (; error == 0 && is_found; error = vault.FindNext(&state, &is_found))
    all->push_back({state.data.name, state.data.entry});
  return VaultToCacheError(error);
}

// The repair makes a folder of a block that is lost but for its masks.
int DeleteFolders(vault::VaultStorage& vault, const std::u16string& folder) {
  std::vector<Found> folders;
  if (int error = FindAll(vault, folder + u"/*", vault::EntryAttribute::kDirectory, &folders)) return error;
  for (const Found& found : folders) {
    const std::u16string path = folder + u'/' + found.name;
    if (int error = DeleteFolders(vault, path)) return error;
    std::vector<Found> files;
    if (int error = FindAll(vault, path + u"/*", 0, &files)) return error;
    for (const Found& file : files)
      if (int error = vault.DeleteFile(path + u'/' + file.name)) return VaultToCacheError(error);
    if (int error = vault.DeleteFile(path)) return VaultToCacheError(error);
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: block %s", folder, found.name);
  }
  return 0;
}

int DropLost(CacheBlock& block, const LostData& lost) {
  // Whichever marks are gone, no change may count as written back.
  if (lost.in_stream)
    return block.MarkChanged(block.start(), static_cast<int32_t>(block.end() - block.start()));
  const auto size = static_cast<uint64_t>(block.end() - block.start());
  const uint64_t first = std::min(lost.offset, size), count = std::min(lost.length, size - first);
  const int64_t start = block.start() + static_cast<int64_t>(first);
  return block.Drop(start, start + static_cast<int64_t>(count));
}

int MendBlock(const BlockFolderPtr& folder, const Found& found, const LostByEntry& lost) {
  std::unique_ptr<CacheBlock> block;
  const int error = CacheBlock::OpenByName(folder, found.name, &block);
  if (error == CacheError::kInvalidValue) return 0;  // opening the file removes it
  if (error == CacheError::kCorrupted) {
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: block %s", folder->path, found.name);
    return StoredBlock(*folder, found.name).Delete();
  }
  if (error != 0) return error;
  const auto [first, last] = lost.equal_range(found.entry);
  for (auto at = first; at != last; ++at) {
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: %d bytes in block %s", folder->path,
             at->second.length, found.name);
    if (int failed = DropLost(*block, at->second)) return failed;
  }
  return block->CloseStream();
}

}  // namespace

int DropLostData(vault::VaultStorage& vault, const CacheSettings& settings, const StoredCache& found,
                 const std::vector<LostData>& lost) {
  LostByEntry by_entry;
  for (const LostData& data : lost) by_entry.emplace(data.entry, data);
  std::vector<Found> files;
  if (int error = FindAll(vault, u"/*", vault::EntryAttribute::kDirectory, &files)) return error;
  for (const Found& file : files) {
    const std::u16string path = u'/' + file.name;
    if (int error = DeleteFolders(vault, path)) return error;
    FileProperties properties;
    if (LoadFileProperties(vault, path, &properties) != 0)
      continue;  // opening the cache decides what becomes of it
    const auto folder = std::make_shared<BlockFolder>(vault, path, found.block_size, properties.is_local,
                                                      found.has_data_files ? settings.location : u"");
    std::vector<Found> blocks;
    if (int error = FindAll(vault, path + u"/*", 0, &blocks)) return error;
    for (const Found& block : blocks)
      if (int error = MendBlock(folder, block, by_entry)) return error;
  }
  return 0;
}

}  // namespace tarn
