/*
 * Opens and closes the cache and keeps the dictionary from file ids to files. Open checks the
 * settings, opens the container, loads the files from its folders, and starts the saver and the
 * control before it admits calls. Close goes the other way: it shuts out calls, stops the control,
 * ends the files side by side, and closes the container last. Opening fills the dictionary without
 * lock_, since no call is admitted yet; later, Files copies the pointers out under it, so that
 * callers can work on files without it.
 */
#include "cache/engine.h"

#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/side_by_side.h"
#include "cache/blocks/file_folder.h"
#include "cache/blocks/storage_file.h"
#include "platform/text/ascii.h"
#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn {
namespace {

// Shorter ids first: most differ in length, and the order is nobody's.
template <char16_t (*kFold)(char16_t)>
bool IsBefore(const std::u16string& a, const std::u16string& b) {
  // Both ids must be folded alike, or the dictionary loses its order. In lower case, "Ab" and "aB"
  // are one key, since neither is before the other; "b" goes before "aa".
  if (a.size() != b.size()) return a.size() < b.size();
  return std::ranges::lexicographical_compare(a, b, {}, kFold, kFold);
}
char16_t AsItIs16(char16_t unit) {
  return unit;
}
// Only A to Z change, as in 'A' + 32 = 'a'. Other letters, such as É and é, stay different ids
// even in a cache that ignores case.
char16_t InLowerCase(char16_t unit) {
  return unit >= u'A' && unit <= u'Z' ? static_cast<char16_t>(unit + (u'a' - u'A')) : unit;
}

void Note(int* first_error, int error) {
  if (*first_error == 0) *first_error = error;
}

}  // namespace

// The order here is provisional: the maps need a comparison to exist, and LoadFiles replaces both
// once it is told about case.
CacheEngine::CacheEngine(const CacheSettings& settings, CacheCallbacks& callbacks)
    : cache_(settings, callbacks), files_(IsBefore<InLowerCase>), claimed_(IsBefore<InLowerCase>) {}

CacheEngine::~CacheEngine() {
  if (is_open_) (void)Close(FlushMode::kNone, PurgeMode::kNone);
}

// Opening

int CacheEngine::CheckSettings(const std::u16string& key) const {
  const CacheSettings& s = cache_.settings;
  if (s.cache_name.empty()) {
    CacheLog(LogLevel::kErrors, "Cache name is required");
    return CacheError::kPropertyNotSet;
  }
  if (s.location.empty()) {
    CacheLog(LogLevel::kErrors, "Cache location is required");
    return CacheError::kPropertyNotSet;
  }
  CacheLog(LogLevel::kDetails, "Reading capabilities: %x, read block size: %d", s.reading_capabilities,
           s.read_block_size);
  CacheLog(LogLevel::kDetails, "Writing capabilities: %x, write block size: %d", s.writing_capabilities,
           s.write_block_size);
  CacheLog(LogLevel::kDetails, "SetSize capabilities for open file: %x, for closed file: %x",
           NormalizeResizingCapabilities(0), s.resizing_capabilities);
  // Every bit of a mask must be set: reading capabilities of 0x8 leave 0x8, not 0x808, and are
  // refused.
  constexpr int32_t kExactReads = 0x808, kExactWrites = 0x2808;
  const char* refusal = nullptr;
  if (s.cache_mode == CacheMode::kPassThrough && ((s.reading_capabilities & kExactReads) != kExactReads ||
                                                  (s.writing_capabilities & kExactWrites) != kExactWrites))
    refusal = "Invalid reading or writing capabilities for cache passthrough mode";
  if (s.serialization_mode == 4 && s.max_reader_threads_per_file < 1)
    refusal = "Invalid max reader threads per file value";
  // Here 0x8 must be set and 0x100 clear, so 0x108 is refused although it has 0x8.
  if (s.serialization_mode == 4 && (s.reading_capabilities & 0x108) != 0x8)
    refusal = "Invalid reading capabilities for 'Per-file, reading concurrent' serialization mode";
  if (s.store_data_in_files && !key.empty())
    refusal = "Data in files can't be encrypted";  // it would lie in clear beside the encrypted container
  if (refusal == nullptr) return 0;
  CacheLog(LogLevel::kErrors, refusal);
  return CacheError::kNotSupported;
}

int CacheEngine::Open(const std::u16string& key, bool is_case_sensitive) {
  CacheLog(LogLevel::kProgress, "Opening");
  if (int error = CheckSettings(key)) return error;
  if (int error = PrepareStorageLocation(cache_.settings)) return error;
  // Set before the container opens, because LoadFile gives this time to files that were never
  // unloaded.
  opened_ = SecondsSince1970();
  cache_.tasks.Open();
  int error = OpenContainer(key, is_case_sensitive);
  if (error == 0) error = cache_.saver.Start();
  if (error == 0) error = control_.Start();
  if (error != 0) {
    // Close does nothing until is_open_ is set, so the files and the container are let go here.
    cache_.saver.Stop();
    files_.clear();
    if (cache_.vault.IsOpen()) (void)cache_.vault.Close();  // the error that led here is the one to report
    return error;
  }
  calls_.Open();
  is_open_ = true;
  CacheLog(LogLevel::kDetails, "Ready");
  CacheLog(LogLevel::kDetails, "Read block size: %d", cache_.settings.read_block_size);
  CacheLog(LogLevel::kDetails, "Write block size: %d", cache_.settings.write_block_size);
  return 0;
}

int CacheEngine::OpenContainer(const std::u16string& key, bool is_case_sensitive) {
  StoredCache found;
  if (int error = OpenStorage(cache_.vault, cache_.settings, key, &found)) return error;
  cache_.block_size = found.block_size;
  cache_.has_data_files = found.has_data_files;
  if (int error = LoadFiles(is_case_sensitive)) return error;
  if (!found.has_other_form) return 0;
  // The container has another form than the settings ask for. It is kept as it is if even one file
  // is still needed, otherwise emptied and made anew; the files had to be loaded first to tell.
  if (HasNeededFiles()) {
    if (found.lacks_encryption)
      CacheLog(LogLevel::kErrors, "Cache encryption requested, but existing storage file is not encrypted.");
    return 0;
  }
  if (int error = DropAllFiles()) return error;
  if (int error = RecreateStorage(cache_.vault, cache_.settings, key, &found)) return error;
  cache_.block_size = found.block_size;
  cache_.has_data_files = found.has_data_files;
  return 0;
}

int CacheEngine::LoadFiles(bool is_case_sensitive) {
  CacheLog(LogLevel::kProgress, "Enumerating existing files in the storage");
  files_ = FileMap(is_case_sensitive ? IsBefore<AsItIs16> : IsBefore<InLowerCase>);
  claimed_ = FileMap(files_.key_comp());
  CacheLog(LogLevel::kDetails, "Files dictionary created; searching for files");
  std::vector<std::u16string> folders;  // what is wrong with one may change what is found
  {
    vault::VaultFindState state;
    bool found = false;
    int error = cache_.vault.FindFirst(u"/*", vault::EntryAttribute::kDirectory, vault::FindFlag::kName,
                                       &state, &found);
    for (; error == 0 && found; error = cache_.vault.FindNext(&state, &found))
      folders.push_back(u'/' + state.data.name);
    if (error != 0) return VaultToCacheError(error);
  }
  // Each call writes only to its own slot, so this needs no lock; the map is filled afterwards by
  // one thread.
  std::vector<FilePtr> files(folders.size());
  if (int error = RunSideBySide(folders.size(), [&](size_t i) { return LoadFile(folders[i], &files[i]); }))
    return error;
  for (FilePtr& file : files) {
    if (file == nullptr) continue;
    std::u16string id = file->Id();
    CacheLog(LogLevel::kDetails, "Added '%s' to the filelist", id);
    files_[std::move(id)] = std::move(file);
  }
  CacheLog(LogLevel::kProgress, folders.empty() ? "No files found" : "Files enumerated");
  return 0;
}

int CacheEngine::LoadFile(const std::u16string& folder, FilePtr* file) {
  CacheLog(LogLevel::kDetails, "Found '%s'", folder);
  FileProperties properties;
  const int error = LoadFileProperties(cache_.vault, folder, &properties);
  if (error != 0) CacheLog(LogLevel::kDetails, "Failed to load '%s' from the cache storage", folder);
  // A folder whose properties aren't found is deleted, one with invalid properties is passed over
  // with file left null, and any other error is returned.
  if (error == CacheError::kFileNotFound) return DeleteFileFolder(cache_, folder);
  if (error == CacheError::kInvalidValue) return 0;  // it stays, and nobody knows it
  if (error != 0) return error;
  // It was open when the program ended.
  if (properties.last_unload == FileProperties::kNeverUnloaded) properties.last_unload = opened_;
  if (!properties.is_pinned) cache_.watched.NoteDue(properties.purge_after);
  *file = std::make_shared<CachedFile>(cache_, folder, std::move(properties), false);
  return 0;
}

// False for an empty dictionary, so a container without files can be recreated.
bool CacheEngine::HasNeededFiles() {
  return std::ranges::any_of(
      files_, [](const auto& entry) { return entry.second->IsLocal() || entry.second->HasUnsavedChanges(); });
}

int CacheEngine::DropAllFiles() {
  const auto files = std::exchange(files_, FileMap(files_.key_comp()));
  if (!cache_.has_data_files) return 0;  // they go with the container
  for (const auto& [id, file] : files)
    if (int error = file->Delete({})) return error;
  return 0;
}

// Closing

int CacheEngine::Close(FlushMode flush, PurgeMode purge) {
  CacheLog(LogLevel::kDetails, "Closing");
  if (!is_open_) {
    CacheLog(LogLevel::kWarnings, "Cache not opened");
    return 0;
  }
  is_open_ = false;
  // Calls end before anything is taken down, which is what lets files_ be walked below without
  // being changed.
  calls_.Close();
  // This may be an older failure of the background work; coming first, it is the one that Close
  // returns, though the later steps still run.
  int first_error = control_.Stop();
  CacheLog(LogLevel::kDetails, "Closing files");
  auto next = files_.begin();  // nobody else adds or removes any by now, and a copy would need memory
  const auto end_next = [&](size_t) {
    FilePtr file;
    {
      // The lock guards the shared iterator; End runs outside it, so files can end at the same
      // time. One call per file keeps next inside the map.
      CacheWriteLock hold(lock_);
      file = (next++)->second;
    }
    return file->End(flush, purge);
  };
  Note(&first_error, RunSideBySide(files_.size(), end_next));
  cache_.saver.Stop();
  cache_.tasks.Close();
  files_.clear();
  CacheLog(LogLevel::kDetails, "Closing the storage");
  Note(&first_error, VaultToCacheError(cache_.vault.Close()));
  CacheLog(LogLevel::kDetails, "Storage closed");
  CacheLog(LogLevel::kDetails, "Closed");
  return first_error;
}

// The dictionary

std::vector<CacheEngine::FilePtr> CacheEngine::Files() const {
  std::vector<FilePtr> files;
  CacheReadLock hold(lock_);
  files.reserve(files_.size());
  for (const auto& [id, file] : files_) files.push_back(file);
  return files;
}

std::vector<CacheEngine::FilePtr> CacheEngine::FilesInMemory() const {
  std::vector<std::pair<std::u16string, FilePtr>> files;
  // Each id is fetched once and then sorted by the dictionary's own comparison, so the order is
  // that of Files.
  for (FilePtr& file : cache_.watched.Files()) files.emplace_back(file->Id(), file);
  std::ranges::sort(files, files_.key_comp(), &std::pair<std::u16string, FilePtr>::first);
  std::vector<FilePtr> sorted;
  for (auto& [id, file] : files) sorted.push_back(std::move(file));
  return sorted;
}

int CacheEngine::DeleteFile(const FilePtr& file, const std::function<bool()>& may_go, IdCount since) {
  // Delete can take the file out of the dictionary through this, which DropAllFiles needn't offer,
  // as its map is emptied already. It holds references, so it is good only during the call.
  const auto forget = [&](const std::u16string& id) { Forget(id, file); };
  return file->Delete({.since = since, .may_go = may_go, .forget = forget});
}

}  // namespace tarn
