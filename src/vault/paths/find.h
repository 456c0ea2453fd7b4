// What the entries of a container are, one by one or folder by folder.
//
//   VaultFindState found;
//   int error = VaultFindFirst(handle, u"folder/*.txt", 0, FindFlag::kSizes, &found);
//   for (; error == 0; error = VaultFindNext(handle, &found)) Show(found.data);
//   return error == VaultError::kNoMoreFiles ? 0 : error;
//
// One thread at a time uses a search. The folders that it is in can't be deleted meanwhile.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "vault/data/stream_handle.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

// What is wanted of each entry; its name always is.
struct FindFlag {
  enum : uint32_t {
    kName = 0x1,
    kFullPath = 0x2,
    kAttributes = 0x4,  // with mode, owner, group, encryption and compression
    kSizes = 0x8,
    kSpaceUsed = 0x10,
    kTimes = 0x20,
    kLinkTarget = 0x40,
    kNarrow = 0x100,  // the texts that are asked for in the system's ANSI code page, too
    kDots = 0x1000,   // "." and ".." first, but not in the root
    kRecursive = 0x2000,
    kIgnoreCase = 0x4000,  // of masks, where names are told apart by it
  };
};

inline constexpr uint32_t kAnyAttributes = 0x7FFFFFFF;

struct VaultSearchData {
  std::u16string full_path = {};
  std::u16string name = {};
  std::string narrow_full_path = {};
  std::string narrow_name = {};
  std::string narrow_link_target = {};
  uint32_t id = 0;
  uint32_t attributes = 0;
  uint32_t mode = 0;
  uint32_t owner = 0;
  uint32_t group = 0;
  uint64_t created = 0;
  uint64_t modified = 0;
  uint64_t accessed = 0;
  uint64_t changed = 0;
  uint64_t fifth_time = 0;
  std::u16string link_target = {};
  uint64_t size = 0;
  uint64_t allocated_size = 0;
  uint64_t stored_size = 0;
  uint64_t space_used = 0;
  uint8_t encryption = 0;
  uint8_t compression_method = 0;
  uint8_t compression_level = 0;
  uint8_t compression_unit = 0;
};

class VaultSearch;
struct CloseSearch {
  void operator()(VaultSearch* search) const;
};

struct VaultFindState {
  std::unique_ptr<VaultSearch, CloseSearch> search;
  VaultSearchData data;
};

// The path ends in a mask, or is that of one entry. Those with any of the attributes are found; 0 = files and
// streams. kNoMoreFiles when there is none.
[[nodiscard]] int VaultFindFirst(VaultHandle& handle, std::u16string_view path, uint32_t attributes,
                                 uint32_t flags, VaultFindState* state);

// Everything in a folder.
[[nodiscard]] int VaultFindAll(VaultHandle& handle, std::u16string_view folder, uint32_t flags,
                               VaultFindState* state);

// What a query selects in a folder, such as: Size > 1000 and Owner = 'me'. search/query.h has the language, and its
// errors.
[[nodiscard]] int VaultFindFirstEx(VaultHandle& handle, std::u16string_view folder, std::u16string_view query,
                                   uint32_t flags, VaultFindState* state);

// kFileClosed when the container was closed since the search began.
[[nodiscard]] int VaultFindNext(VaultHandle& handle, VaultFindState* state);
void VaultFindClose(VaultFindState* state);

// The alternate streams of an open file. Neither this nor the one below looks for names or paths: kInvalidParameter
// for flags that want them.
[[nodiscard]] int VaultStreamFindStreams(VaultHandle& handle, VaultStreamHandle& stream, uint32_t flags,
                                         VaultFindState* state);
// What an open file is itself, with its unwritten changes.
[[nodiscard]] int VaultFileQueryInfo(VaultHandle& handle, VaultStreamHandle& stream, uint32_t flags,
                                     VaultSearchData* data);

// One entry. Only what the flags ask for is filled in.
[[nodiscard]] int VaultGetEntryInfo(VaultHandle& handle, std::u16string_view path, uint32_t flags,
                                    bool follow_link, VaultSearchData* data);

}  // namespace tarn::vault
