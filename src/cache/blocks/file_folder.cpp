/*
 * Names, finds and deletes the folders that the container has for cached files. DeleteFileFolder
 * works in a fixed order: the id tag, the caller's `end_use`, the blocks, the folder itself, and
 * last the files beside the container if the cache has such. DeleteEmptyFileFolder is the careful
 * counterpart, which removes nothing but an empty folder.
 */
#include "cache/blocks/file_folder.h"

#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/blocks/file_properties.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/files/search.h"
#include "platform/system/guid.h"
#include "vault/errors.h"

namespace tarn {
namespace {

using platform::SystemError;
using vault::VaultError;

// The test for ASCII has to come before the cast, which would cut U+0141 down to 0x41, the digit
// A.
bool IsBlockName(const std::u16string& name) {
  return !name.empty() && std::ranges::all_of(name, [](char16_t unit) {
    return unit < 0x80 && HexDigitValue(static_cast<char>(unit)) >= 0;
  });
}

// What lies beside the container (`StoreDataInFiles`).
int DeleteDataFolder(const std::u16string& folder) {
  // A missing folder is a success. Otherwise all files with block names are tried and the first
  // failure is kept. Other files and directories are left alone, and RemoveDirectory then fails
  // because of them.
  int first_error = 0;
  platform::FindHandle search;
  platform::FindData entry;
  int error = platform::FindFirstFile((folder + u"/*").c_str(), &search, &entry);
  if (error == SystemError::kPathNotFound || error == SystemError::kFileNotFound) return 0;
  for (; error == 0; error = platform::FindNextFile(search, &entry)) {
    const bool is_file = (entry.attributes & platform::FileAttribute::kDirectory) == 0;
    if (!is_file || !IsBlockName(entry.name)) continue;
    const int failure = platform::DeleteFile((folder + u'/' + entry.name).c_str());
    if (first_error == 0) first_error = failure;
  }
  if (first_error != 0) return first_error;
  // kNoMoreFiles is the regular end of the search; anything else means that it broke off, and the
  // folder stays.
  return error == SystemError::kNoMoreFiles ? platform::RemoveDirectory(folder.c_str()) : error;
}

int FindBlocks(OpenCache& cache, const std::u16string& folder, std::vector<std::u16string>* names) {
  vault::VaultFindState state;
  bool found = false;
  int error = cache.vault.FindFirst(folder + u"/*", 0, vault::FindFlag::kName, &state, &found);
  for (; error == 0 && found; error = cache.vault.FindNext(&state, &found)) names->push_back(state.data.name);
  return error;
}

}  // namespace

std::u16string NewFileFolder() {
  const std::u16string in_braces = platform::StringFromGUID2(platform::CoCreateGuid());
  // Drops the braces: 38 characters become 36, with a slash in front.
  return u'/' + in_braces.substr(1, in_braces.size() - 2);
}

int FileFolderExists(OpenCache& cache, const std::u16string& folder, bool* exists) {
  return VaultToCacheError(cache.vault.FileExists(folder, exists));
}

int DeleteFileFolder(OpenCache& cache, const std::u16string& folder, const std::function<int()>& end_use) {
  CacheLog(LogLevel::kProgress, "Deleting file data");
  bool exists = false;
  if (int error = FileFolderExists(cache, folder, &exists)) return error;
  if (!exists) CacheLog(LogLevel::kProgress, "\tnothing to delete");
  if (exists) {
    const int error = cache.vault.DeleteFileTag(folder, FileProperties::kIdTag);
    // Without the tag there is nothing left to do in this step, as when an earlier deletion
    // stopped halfway.
    if (error != 0 && error != VaultError::kTagNotFound) return VaultToCacheError(error);
  }
  // Runs also when the folder doesn't exist. If it fails, the blocks stay, but the id is already
  // gone.
  if (end_use != nullptr)
    if (int error = end_use()) return error;
  if (exists) {
    // All names are collected first, so that the search doesn't run over a folder that is being
    // emptied.
    std::vector<std::u16string> names;
    if (int failure = FindBlocks(cache, folder, &names)) return VaultToCacheError(failure);
    if (!names.empty()) CacheLog(LogLevel::kDetails, "\tdeleting blocks in '%s'", folder);
    for (const std::u16string& name : names) {
      CacheLog(LogLevel::kProgress, "deleting %s", name);
      const int failure = cache.vault.DeleteFile(folder + u'/' + name, vault::Safe::kLater);
      // Only logged: a block that stays keeps the folder from being deleted, and that is what the
      // caller is told.
      if (failure != 0) CacheLog(LogLevel::kErrors, "Failed to delete file %s. Reason: %d", name, failure);
    }
    if (!names.empty()) CacheLog(LogLevel::kDetails, "\tblocks deleted");
    // Deletions with kLater aren't waited for, so the saver has to hear that there is something to
    // write, even if the folder can't go.
    cache.saver.NoteUse(cache.late_changes, CacheUse::kWritten);
    if (cache.vault.DeleteFile(folder, vault::Safe::kLater) != 0) {
      CacheLog(LogLevel::kErrors, "Directory '%s' for file '%s' is not empty", folder, folder);
      return CacheError::kBlocksNotDeleted;
    }
    CacheLog(LogLevel::kProgress, "File data deleted");
  }
  // Reached without a folder in the container too, so that files left beside it still go.
  return cache.has_data_files ? DeleteDataFolder(cache.settings.location + folder) : 0;
}

int DeleteEmptyFileFolder(OpenCache& cache, const std::u16string& folder, bool* is_deleted) {
  *is_deleted = false;
  CacheLog(LogLevel::kDetails, "\tdeleting directory %s", folder);
  bool exists = false, is_empty = false;
  if (int error = FileFolderExists(cache, folder, &exists)) return error;
  if (exists)
    if (int error = cache.vault.CheckDirectoryEntries(folder, &is_empty)) return VaultToCacheError(error);
  if (!exists) CacheLog(LogLevel::kDetails, "\t\tdirectory doesn't exist");
  if (exists && !is_empty) CacheLog(LogLevel::kWarnings, "\t\tdirectory is not empty");
  // `is_empty` stays false for a folder that doesn't exist, so nothing is deleted then.
  if (is_empty)
    if (int error = cache.vault.DeleteFile(folder)) {
      CacheLog(LogLevel::kErrors, "Failed to delete directory: %d", error);
      return VaultToCacheError(error);
    }
  if (is_empty) CacheLog(LogLevel::kDetails, "\tdirectory deleted");
  *is_deleted = !exists || is_empty;
  return 0;
}

}  // namespace tarn
