/*
 * Opens the container file of a cache, and makes it first when there is none. OpenStorage sets the
 * vault up, has Create write a new file if needed, and then passes old and new ones alike through
 * OpenExisting, which checks the tags on the root folder and fills in StoredCache. Data lost in a
 * repair is dropped before the caller gets the vault. RecreateStorage deletes the file and goes
 * the same way again.
 */
#include "cache/blocks/storage_file.h"

#include <array>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/blocks/salvage.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "vault/errors.h"

namespace tarn {
namespace {

using vault::StorageMode;
using vault::StorageSettings;
using vault::VaultError;
using vault::VaultStorage;

constexpr uint32_t kPageSize = 65536, kLongestInlineName = 16;
constexpr uint8_t kEncryption = 2;
constexpr uint32_t kCompactDelay = 5000;  // milliseconds of rest: nobody who saves a block waits for that
constexpr vault::CompressionRecord kCompression = {.method = vault::CompressionMethod::kUsual};
constexpr char16_t kSeparator[] = u"/";

// These tags are on the root folder, so their numbers may be the same as those on a file's folder,
// where 0x8000 is the id. The root also carries kLostTag, whose number must stay free here.
constexpr uint16_t kBlockSizeTag = 0x8000, kMagicTag = 0x8001, kVersionTag = 0x8002, kDataFilesTag = 0x8003;
constexpr int64_t kMagic = 0x43E2889E, kVersion = 1;

vault::Journaling JournalingOf(const CacheSettings& settings) {
  // A plain cast: the numbers of the setting have to be those of the vault's enumeration.
  return static_cast<vault::Journaling>(settings.journaling_mode);
}

int WrongKey() {
  CacheLog(LogLevel::kErrors, "Wrong encryption key for the cache");
  return CacheError::kWrongKey;
}

int CreateFolders(const std::u16string& folder) {
  for (size_t end = 0; end < folder.size();) {
    // Starting one further on skips a leading separator: "/a/b" gives "/a" and then "/a/b". When
    // no separator is left, the minimum turns `npos` into the whole length.
    end = std::min(folder.find_first_of(u"/\\", end + 1), folder.size());
    unsigned attributes = 0;
    const std::u16string part = folder.substr(0, end);
    if (platform::GetFileAttributes(part.c_str(), &attributes) == 0) continue;
    const int error = platform::CreateDirectory(part.c_str());
    // Somebody else may have made the folder since the look at its attributes, and that is as
    // good.
    if (error != 0 && error != platform::SystemError::kAlreadyExists) return error;
  }
  return 0;
}

// Only what opens with the key and has all three tags is a cache.
int OpenExisting(VaultStorage& vault, const CacheSettings& settings, const std::u16string& key,
                 StoredCache* found) {
  bool is_valid = false;
  if (int error = vault.IsValidVault(&is_valid)) return VaultToCacheError(error);
  if (!is_valid) {
    CacheLog(LogLevel::kErrors, "Storage file '%s' exists but is not a valid cache vault",
             vault.settings().file);
    return CacheError::kStorageFailed;
  }
  if (int error = vault.Open(StorageMode::kOpenExisting, JournalingOf(settings)))
    return error == VaultError::kInvalidPassword ? WrongKey() : VaultToCacheError(error);
  // A wrong key can show at opening or here, and both end in the same error.
  if (int error = vault.CheckPassword(key, &is_valid)) return VaultToCacheError(error);
  if (!is_valid) return WrongKey();

  CacheLog(LogLevel::kDetails, "opened; getting block size");
  int64_t block_size = 0, magic = 0, version = 0;
  const struct {
    uint16_t tag;
    int64_t* value;
    const char* obtained;
    const char* is_missing;
  } tags[] = {
      {kBlockSizeTag, &block_size, "Obtained block size = %d", "Failed to get block size from the storage"},
      {kMagicTag, &magic, "Obtained cache magic number: %x",
       "Failed to get cache magic number from the storage"},
      {kVersionTag, &version, "Obtained cache format version: %d",
       "Failed to get cache format version from the storage"},
  };
  for (const auto& tag : tags) {
    std::vector<uint8_t> bytes;
    const int error = vault.GetFileTag(kSeparator, tag.tag, &bytes);
    // An error in reading is passed on as what it is; only a tag that is absent or has the wrong
    // length makes the file count as no cache.
    if (error != 0 && error != VaultError::kTagNotFound) return VaultToCacheError(error);
    if (error != 0 || bytes.size() != sizeof(int64_t)) {
      CacheLog(LogLevel::kErrors, tag.is_missing);
      return CacheError::kStorageFailed;
    }
    *tag.value = LoadLittle<int64_t>(bytes.data());
    CacheLog(LogLevel::kDetails, tag.obtained, *tag.value);
  }
  if (magic != kMagic)
    CacheLog(LogLevel::kErrors, "Invalid cache magic number in the existing cache storage");
  if (version != kVersion)
    CacheLog(LogLevel::kErrors, "Invalid cache format version in the existing cache storage");
  // Checked on all 64 bits, before the cast below could cut the number down to one that looks
  // possible.
  const bool is_possible = block_size > 0 && block_size <= INT32_MAX;
  if (magic != kMagic || version != kVersion || !is_possible) return CacheError::kStorageFailed;

  found->block_size = static_cast<int32_t>(block_size);
  // Another block size is no reason to refuse the file. The stored size is the one handed out, and
  // the difference only shows in `has_other_form`.
  const bool has_other_size = block_size != ComputeBlockSize(settings);
  if (has_other_size) CacheLog(LogLevel::kErrors, "Invalid block size in the existing cache storage");
  // ConfigureStorage sets a mode other than 0 when there is a key, so a 0 here comes from the
  // container that was opened. The opposite case, an encrypted container and no key, isn't noted.
  found->lacks_encryption = !key.empty() && vault.settings().encryption_mode == 0;

  std::vector<uint8_t> data_files;
  const int error = vault.GetFileTag(kSeparator, kDataFilesTag, &data_files);
  if (error != 0 && error != VaultError::kTagNotFound) return VaultToCacheError(error);
  found->has_data_files = data_files.size() == sizeof(int64_t)
                              ? LoadLittle<int64_t>(data_files.data()) != 0
                              : settings.store_data_in_files;  // as older ones were made
  const bool has_other_place = found->has_data_files != settings.store_data_in_files;
  if (has_other_place) CacheLog(LogLevel::kWarnings, "The existing cache keeps its data in another place");
  // Tells the caller that the cache works but differs from what the settings would make now.
  found->has_other_form = has_other_size || has_other_place || found->lacks_encryption;
  return 0;
}

// Under another name until it is complete: a file without its tags would be refused for ever.
int Create(VaultStorage& vault, const CacheSettings& settings, const std::u16string& key) {
  const std::u16string name = StorageFileName(settings), new_name = name + u".new";
  CacheLog(LogLevel::kProgress, "Storage file '%s' doesn't exist; creating a new storage file", name);
  // Points the vault at the temporary name; ConfigureStorage at the end points it back.
  vault.Set<&StorageSettings::file>(new_name);
  int error = vault.Open(StorageMode::kCreateAlways, JournalingOf(settings));
  if (error != 0) {
    CacheLog(LogLevel::kErrors, "Failed to open the cache storage '%s'. Error %d was reported", name, error);
    return VaultToCacheError(error);
  }
  const int64_t block_size = ComputeBlockSize(settings);
  CacheLog(LogLevel::kDetails, "Storage created; setting block size of %d", block_size);
  CacheLog(LogLevel::kDetails, "Setting cache magic number to %x and cache format version to %d", kMagic,
           kVersion);
  // The order has to match that of the tags below, which take their bytes by index. Each number is
  // stored with 8 bytes, the length that OpenExisting insists on.
  const int64_t numbers[] = {block_size, kMagic, kVersion, settings.store_data_in_files};
  std::array<std::array<uint8_t, sizeof(int64_t)>, std::size(numbers)> bytes;
  for (size_t i = 0; i < std::size(numbers); ++i) StoreLittle(bytes[i].data(), numbers[i]);
  const vault::FileTag tags[] = {
      {kBlockSizeTag, bytes[0]}, {kMagicTag, bytes[1]}, {kVersionTag, bytes[2]}, {kDataFilesTag, bytes[3]}};
  error = vault.SetFileTags(kSeparator, tags);
  // Closes even when the tags failed, since the file can't be moved or deleted properly while the
  // vault holds it. The earlier error is the one kept.
  const int close_error = vault.Close();
  if (error == 0) error = close_error;
  // Moved only after a close without error, so the final name never stands for a file whose tags
  // weren't written. Flushing the folder then makes the new name last through a crash.
  if (error == 0) error = platform::MoveFile(new_name.c_str(), name.c_str());
  if (error == 0) error = platform::FlushFolderOf(name.c_str());
  if (error != 0) (void)platform::DeleteFile(new_name.c_str());
  // Needed after success and failure alike: the vault still has the temporary name, and
  // OpenExisting is to open the final one.
  ConfigureStorage(vault, settings, key);
  return VaultToCacheError(error);
}

}  // namespace

std::u16string StorageFileName(const CacheSettings& settings) {
  return settings.location + kSeparator + settings.cache_name;
}

int PrepareStorageLocation(const CacheSettings& settings) {
  constexpr char kFailed[] = "Error %d happened when trying to use %s as a base location for cache files";
  const std::u16string& location = settings.location;
  CacheLog(LogLevel::kProgress, "GetStorageFileName using the specified location '%s'", location);
  unsigned attributes = 0;
  int error = platform::GetFileAttributes(location.c_str(), &attributes);
  // A folder that exists is taken as it is. Any error in asking for the attributes, not just a
  // missing folder, leads to the attempt to create it below.
  if (error == 0 && (attributes & platform::FileAttribute::kDirectory) != 0) return 0;
  if (error == 0) {
    CacheLog(LogLevel::kErrors, "'%s' already exists and is not a directory; can't use it for cache files.",
             location);
    error = CacheError::kLocationIsFile;
  } else {
    error = CreateFolders(location);
  }
  if (error != 0) CacheLog(LogLevel::kErrors, kFailed, error, location);
  return error;
}

// Has to run before the vault is opened or asked whether it exists, since it also sets the file
// name. Create calls it a second time to undo its change of that name.
void ConfigureStorage(VaultStorage& vault, const CacheSettings& settings, const std::u16string& key) {
  vault.Set<&StorageSettings::file>(StorageFileName(settings));
  vault.Set<&StorageSettings::page_size>(kPageSize);
  vault.Set<&StorageSettings::separator>(kSeparator[0]);
  vault.Set<&StorageSettings::max_inline_name>(kLongestInlineName);
  vault.Set<&StorageSettings::compact_delay>(kCompactDelay);
  vault.Set<&StorageSettings::owner_only>(true);  // among what it holds are others' private files
  // An empty key means no encryption, so key and mode always change together here.
  vault.Set<&StorageSettings::encryption_mode>(key.empty() ? uint8_t{0} : kEncryption);
  (void)vault.SetPassword(key);
  // Any value but 0 turns on the same method; the number itself makes no difference.
  vault.Set<&StorageSettings::file_compression>(settings.data_compression != 0 ? kCompression
                                                                               : vault::CompressionRecord{});
}

int OpenStorage(VaultStorage& vault, const CacheSettings& settings, const std::u16string& key,
                StoredCache* found) {
  CacheLog(LogLevel::kDetails, "Opening storage: %s", StorageFileName(settings));
  ConfigureStorage(vault, settings, key);
  // Create leaves the vault closed, so a new file is opened by the same call as an old one and its
  // tags are read back.
  if (!vault.Exists())
    if (int error = Create(vault, settings, key)) return error;
  int error = OpenExisting(vault, settings, key, found);
  // Needs the block size and the place of the data, which OpenExisting has just found out.
  if (error == 0) error = DropLostData(vault, settings, *found);
  // A failure after opening, such as a missing tag, would otherwise leave the vault open for a
  // caller who was told that it isn't.
  if (error != 0 && vault.IsOpen()) (void)vault.Close();  // the error that led here is the one to report
  return error;
}

int RecreateStorage(VaultStorage& vault, const CacheSettings& settings, const std::u16string& key,
                    StoredCache* made) {
  CacheLog(LogLevel::kProgress,
           "Deleting the storage because the encryption key is different (the previous one is lost)");
  // The vault has to let go of the file before it is deleted; if closing fails, the file stays.
  if (int error = vault.Close()) return VaultToCacheError(error);
  const std::u16string file = StorageFileName(settings);
  if (int error = platform::DeleteFile(file.c_str())) {
    CacheLog(LogLevel::kErrors,
             "Failed to delete the file '%s', which was to be replaced with the cache storage. Error %d was "
             "reported",
             file, error);
    return error;
  }
  // With the file gone, this takes the way through Create and makes an empty cache with the new
  // key.
  return OpenStorage(vault, settings, key, made);
}

}  // namespace tarn
