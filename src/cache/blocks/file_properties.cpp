/*
 * Turns the properties of a cached file into tags of its folder and back. One table, kNumberTags,
 * ties each number to its tag and serves saving, loading and IsPropertyTag alike. Save builds the
 * list of tags and leaves the writing to the function it is given: onto an existing folder, within
 * another save, or together with a new folder. Loading starts from the same defaults that saving
 * compares with, so a missing tag and a default value mean the same.
 */
#include "cache/blocks/file_properties.h"

#include <algorithm>
#include <array>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/dates.h"
#include "vault/errors.h"

namespace tarn {
namespace {

using vault::FileTag;
using vault::TagBytes;

constexpr uint16_t kIdTag = FileProperties::kIdTag, kSizeTag = 0x8001;
constexpr int64_t kNoZeros = -1;

// What the container has of a range: its last byte, or nothing.
struct StoredZeros {
  int64_t start = kNoZeros;
  int64_t last = kNoZeros;
};

// All are int64_t, whatever their type in FileProperties, so that one table can reach them. The
// initial values are what a missing tag stands for; changing one changes the meaning of folders
// already stored.
struct Numbers {
  int64_t size = kNoZeros;  // never missing in a whole folder
  int64_t is_local = 0;
  int64_t is_pinned = 0;
  int64_t was_cut = 0;
  int64_t last_unload = FileProperties::kNeverUnloaded;
  int64_t purge_after = FileProperties::kNeverPurged;
  StoredZeros zeros = {};
};

// `of` returns a reference, so the same entry reads the number for saving and sets it in loading.
struct NumberTag {
  uint16_t tag;
  int64_t& (*of)(Numbers& numbers);
};

// Has to stay in rising order of tags: loading asks for the tags from the id up to the last entry
// here, and a higher one further up would not be found.
constexpr NumberTag kNumberTags[] = {
    {kSizeTag, [](Numbers& n) -> int64_t& { return n.size; }},
    {0x8002, [](Numbers& n) -> int64_t& { return n.is_local; }},
    {0x8003, [](Numbers& n) -> int64_t& { return n.is_pinned; }},
    {0x8005, [](Numbers& n) -> int64_t& { return n.was_cut; }},
    {0x8010, [](Numbers& n) -> int64_t& { return n.last_unload; }},
    {0x8011, [](Numbers& n) -> int64_t& { return n.purge_after; }},
    {0x8020, [](Numbers& n) -> int64_t& { return n.zeros.start; }},
    {0x8021, [](Numbers& n) -> int64_t& { return n.zeros.last; }},
};

template <typename Store>
int Save(const FileProperties& properties, const std::u16string& folder, const Store& store) {
  CacheLog(LogLevel::kProgress, "\tsaving properties for file %s (internal id %s)", properties.id, folder);
  // Filled by position, so the order has to be that of the members of Numbers.
  Numbers numbers{properties.size,    properties.is_local,    properties.is_pinned,
                  properties.was_cut, properties.last_unload, properties.purge_after};
  // The end is exclusive here and inclusive in the container: 100-200 is stored as 100 and 199.
  if (!properties.zeros.IsEmpty()) numbers.zeros = {properties.zeros.start, properties.zeros.end - 1};

  // The id goes in as UTF-16, low byte first, on any machine: "ab" becomes 61 00 62 00.
  std::vector<uint8_t> id(properties.id.size() * sizeof(char16_t));
  for (size_t i = 0; i < properties.id.size(); ++i)
    StoreLittle(id.data() + i * sizeof(char16_t), properties.id[i]);
  Numbers missing;
  std::array<std::array<uint8_t, sizeof(int64_t)>, std::size(kNumberTags)> values;
  std::vector<FileTag> tags = {{kIdTag, id}};
  for (size_t i = 0; i < std::size(kNumberTags); ++i) {
    const int64_t value = kNumberTags[i].of(numbers);
    StoreLittle(values[i].data(), value);
    // The flag marks a number that equals its default. An unpinned file has 0 there and is
    // flagged; a size of 0 is not, since the default is -1 and loading needs the size.
    tags.push_back({kNumberTags[i].tag, values[i], value == kNumberTags[i].of(missing)});
  }
  const int error = store(tags);
  if (error == 0) CacheLog(LogLevel::kProgress, "\tproperties saved");
  return VaultToCacheError(error);
}

}  // namespace

int64_t SecondsSince1970() {
  return GetUnixTimeMillis() / 1000;
}

// Takes over what may differ and then compares the rest. New times never stand in the way.
// `was_cut` may go from true to false, but a file that is cut now and wasn't when saved gives
// false.
bool FileProperties::CanReplaceLater(const FileProperties& saved) const {
  FileProperties same = saved;
  same.last_unload = last_unload;
  same.purge_after = purge_after;
  if (!was_cut) same.was_cut = false;
  return same == *this;
}

bool IsPropertyTag(uint16_t tag) {
  return tag == kIdTag ||
         std::ranges::any_of(kNumberTags, [tag](const NumberTag& n) { return n.tag == tag; });
}

int LoadFileProperties(vault::VaultStorage& vault, const std::u16string& folder, FileProperties* properties) {
  CacheLog(LogLevel::kProgress, "\tloading properties for file: %s", folder);
  // Filled on the side, so that `*properties` is left untouched by a failure.
  FileProperties loaded;
  Numbers numbers;
  bool has_id = false, is_malformed = false;
  const int error =
      vault::VaultTagIterate(*vault.handle(), folder, kIdTag, kNumberTags[std::size(kNumberTags) - 1].tag,
                             [&](uint16_t tag, TagBytes value) {
                               if (tag == kIdTag) {
                                 has_id = true;
                                 // An odd number of bytes is no UTF-16. The loop below still stays
                                 // inside of the value, and the error is returned after the
                                 // iteration.
                                 is_malformed |= value.empty() || value.size() % sizeof(char16_t) != 0;
                                 for (size_t at = 0; at + 1 < value.size(); at += sizeof(char16_t))
                                   loaded.id += LoadLittle<char16_t>(value.data() + at);
                               }
                               for (const NumberTag& number : kNumberTags) {
                                 if (number.tag != tag) continue;
                                 // Each number takes exactly eight bytes. A tag in between that
                                 // the table doesn't have is passed over.
                                 if (value.size() == sizeof(int64_t))
                                   number.of(numbers) = LoadLittle<int64_t>(value.data());
                                 else
                                   is_malformed = true;
                               }
                               return 0;
                             });
  if (error != 0) return VaultToCacheError(error);
  // Asked before the other checks: DeleteFileFolder removes the id first, so a folder without one
  // is no file any more, whatever else is in it.
  if (!has_id) {
    CacheLog(LogLevel::kErrors, "Failed to get a file ID or it is empty");
    return CacheError::kFileNotFound;
  }
  // A missing size is still -1 and fails here. Zeros need both ends or neither: a start of 5
  // without a last byte is malformed. INT64_MAX as the last byte would overflow when 1 is added
  // below.
  if (is_malformed || numbers.size < 0 || (numbers.zeros.start < 0) != (numbers.zeros.last < 0) ||
      numbers.zeros.last < numbers.zeros.start || numbers.zeros.last == INT64_MAX) {
    CacheLog(LogLevel::kErrors, "Failed to get a file size");
    return CacheError::kInvalidValue;
  }

  loaded.size = numbers.size;
  loaded.is_local = numbers.is_local != 0;
  loaded.is_pinned = numbers.is_pinned != 0;
  loaded.was_cut = numbers.was_cut != 0;
  loaded.last_unload = numbers.last_unload;
  loaded.purge_after = numbers.purge_after;
  if (numbers.zeros.start >= 0) loaded.zeros = {numbers.zeros.start, numbers.zeros.last + 1};
  CacheLog(LogLevel::kProgress, "\t\tFile ID: %s", loaded.id);
  CacheLog(LogLevel::kProgress, "\t\tis local file: %d", loaded.is_local);
  CacheLog(LogLevel::kProgress, "\t\tis pinned file: %d", loaded.is_pinned);
  CacheLog(LogLevel::kProgress, "\t\tfile size: %d", loaded.size);
  // Logged as stored: -1 when there are no zeros, and the last byte rather than the end.
  CacheLog(LogLevel::kDetails, "Loaded zeroized data, start offset: %d", numbers.zeros.start);
  CacheLog(LogLevel::kDetails, "Loaded zeroized data, end offset: %d", numbers.zeros.last);
  CacheLog(LogLevel::kDetails, "Loaded last use time: %d", loaded.last_unload);
  CacheLog(LogLevel::kDetails, "Loaded purge after time: %d", loaded.purge_after);
  *properties = std::move(loaded);
  return 0;
}

int SaveFileProperties(vault::VaultStorage& vault, const std::u16string& folder,
                       const FileProperties& properties, vault::Safe safe) {
  return Save(properties, folder,
              [&](std::span<const FileTag> tags) { return vault.SetFileTags(folder, tags, safe); });
}

// Offers the tags to `save_before`, which can write them along with its own changes. If it
// succeeds without running the change, as FileBlocks::Save does when no block needs saving, the
// tags are written on their own.
int SaveFileProperties(vault::VaultStorage& vault, const std::u16string& folder,
                       const FileProperties& properties, vault::Safe safe, const SaveBefore& save_before) {
  return Save(properties, folder, [&](std::span<const FileTag> tags) {
    bool is_taken = false;
    const int error = save_before([&, change = vault.TagChange(folder, tags)](vault::VaultTx& tx) {
      // Set before the change runs, since from here on its outcome is in what `save_before`
      // returns.
      is_taken = true;
      return change(tx);
    });
    // After an error nothing more is written, taken or not.
    return error != 0 || is_taken ? error : vault.SetFileTags(folder, tags, safe);
  });
}

int CreateFileFolder(vault::VaultStorage& vault, const std::u16string& folder,
                     const FileProperties& properties, vault::Safe safe) {
  CacheLog(LogLevel::kProgress, "\tcreating file directory: %s", folder);
  // The tags go into the call that makes the folder, so no second write is needed to give it its
  // id.
  return Save(properties, folder, [&](std::span<const FileTag> tags) {
    return vault::VaultCreateDirectory(*vault.handle(), folder, {}, tags, safe);
  });
}

}  // namespace tarn
