/*
 * Walks through the files and blocks of an open container and turns what a repair lost back into
 * missing bytes. DropLostData does so when the root folder has the lost tag, DropMissingData when
 * the cache has data files; both leave the walk to MendFiles, which hands each block to MendBlock.
 * Tags are deleted after the work they stand for, so a walk that was interrupted can be made
 * again.
 */
#include "cache/blocks/salvage.h"

#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/blocks/block.h"
#include "cache/blocks/file_properties.h"
#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn {
namespace {

using vault::LostData;
using vault::VaultError;
using Names = std::vector<std::u16string>;

constexpr char16_t kRoot[] = u"/";

// Gathers the names before the caller acts on them, so that no search is under way while entries
// are deleted. Names are appended, and those found before an error stay in the list.
int FindAll(vault::VaultStorage& vault, const std::u16string& mask, uint32_t attributes, Names* all) {
  vault::VaultFindState state;
  bool is_found = false;
  int error = vault.FindFirst(mask, attributes, vault::FindFlag::kName, &state, &is_found);
  for (; error == 0 && is_found; error = vault.FindNext(&state, &is_found)) all->push_back(state.data.name);
  return VaultToCacheError(error);
}

// The repair makes a folder of a block that is lost but for its masks.
int DeleteFolders(vault::VaultStorage& vault, const std::u16string& folder) {
  Names folders;
  if (int error = FindAll(vault, folder + u"/*", vault::EntryAttribute::kDirectory, &folders)) return error;
  for (const std::u16string& name : folders) {
    const std::u16string path = folder + u'/' + name;
    // Goes down first: what is inside a folder is deleted before the folder itself.
    if (int error = DeleteFolders(vault, path)) return error;
    Names files;
    if (int error = FindAll(vault, path + u"/*", 0, &files)) return error;
    for (const std::u16string& file : files)
      if (int error = vault.DeleteFile(path + u'/' + file)) return VaultToCacheError(error);
    if (int error = vault.DeleteFile(path)) return VaultToCacheError(error);
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: block %s", folder, name);
  }
  return 0;
}

int DropLost(CacheBlock& block, const LostData& lost) {
  // Whichever marks are gone, no change may count as written back.
  if (lost.length == 0)
    return block.MarkChanged(block.start(), static_cast<int32_t>(block.end() - block.start()));
  const auto size = static_cast<uint64_t>(block.end() - block.start());
  // Cuts the loss at the block's end without adding offset and length, which could overflow. In a
  // block of 65536 bytes, offset 65000 with length 1000 gives 536 bytes; an offset beyond the end
  // gives none.
  const uint64_t first = std::min(lost.offset, size), count = std::min(lost.length, size - first);
  const int64_t start = block.start() + static_cast<int64_t>(first);
  return block.Drop(start, start + static_cast<int64_t>(count));
}

int LoadLost(vault::VaultStorage& vault, const std::u16string& path, std::vector<LostData>* lost) {
  std::vector<uint8_t> tag;
  const int error = vault.GetFileTag(path, kLostTag, &tag);
  if (error == 0) *lost = vault::VaultReadLostTag(tag);
  // A block without the tag lost nothing: `lost` stays as it was, and that is no error.
  return error == VaultError::kTagNotFound ? 0 : VaultToCacheError(error);
}

int MendBlock(const BlockFolderPtr& folder, const std::u16string& name) {
  const std::u16string path = folder->path + u'/' + name;
  std::vector<LostData> lost;
  // Read before the block is opened, so that an error here leaves the block untouched.
  if (int error = LoadLost(folder->vault, path, &lost)) return error;
  std::unique_ptr<CacheBlock> block;
  const int error = CacheBlock::OpenByName(folder, name, &block);
  if (error == CacheError::kInvalidValue) return 0;  // opening the file removes it
  if (error == CacheError::kCorrupted) {
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: block %s", folder->path, name);
    // A block that can't be read is deleted whole, and the walk goes on with the next one.
    return StoredBlock(*folder, name).Delete();
  }
  if (error != 0 || lost.empty()) return error;
  for (const LostData& data : lost) {
    CacheLog(LogLevel::kErrors, "Lost a part of file %s: %d bytes in block %s", folder->path, data.length,
             name);
    if (int failed = DropLost(*block, data)) return failed;
  }
  // The stream is closed before the tag goes. If closing fails, or a crash comes between the two,
  // the tag is still there and the same ranges are dropped again.
  if (int failed = block->CloseStream()) return failed;
  const int deleted = folder->vault.DeleteFileTag(path, kLostTag);
  return deleted == VaultError::kFileNotFound ? 0 : VaultToCacheError(deleted);  // nothing of it was left
}

int MendFiles(vault::VaultStorage& vault, const CacheSettings& settings, const StoredCache& found,
              bool with_local) {
  Names files;
  if (int error = FindAll(vault, u"/*", vault::EntryAttribute::kDirectory, &files)) return error;
  for (const std::u16string& file : files) {
    const std::u16string path = u'/' + file;
    // Comes before the properties are read, so folders in the place of blocks go even when the
    // file itself is skipped below.
    if (int error = DeleteFolders(vault, path)) return error;
    FileProperties properties;
    if (LoadFileProperties(vault, path, &properties) != 0)
      continue;  // opening the cache decides what becomes of it
    // A local file has no backend that could be asked again for what is missing.
    if (properties.is_local && !with_local) continue;
    const auto folder = std::make_shared<BlockFolder>(vault, path, found.block_size, properties.is_local,
                                                      found.has_data_files ? settings.location : u"");
    Names blocks;
    if (int error = FindAll(vault, path + u"/*", 0, &blocks)) return error;
    for (const std::u16string& block : blocks)
      if (int error = MendBlock(folder, block)) return error;
  }
  return 0;
}

}  // namespace

int DropLostData(vault::VaultStorage& vault, const CacheSettings& settings, const StoredCache& found) {
  bool has_lost = false;
  if (int error = vault.FileTagExists(kRoot, kLostTag, &has_lost)) return VaultToCacheError(error);
  if (!has_lost) return 0;
  // Checked only once the tag is found: the tag together with a corrupted container means that the
  // repair has to be finished first.
  if (vault.IsCorrupted()) return CacheError::kCorrupted;
  if (int error = MendFiles(vault, settings, found, true)) return error;
  // The root's tag goes last. After an error or a crash before this, the next opening walks
  // through everything again, and blocks already mended have no tag left.
  return VaultToCacheError(vault.DeleteFileTag(kRoot, kLostTag));
}

int DropMissingData(vault::VaultStorage& vault, const CacheSettings& settings, const StoredCache& found) {
  // Doesn't look for the root's tag, since data files can disappear without a repair having noted
  // it.
  return found.has_data_files ? MendFiles(vault, settings, found, false) : 0;
}

}  // namespace tarn
