#include "vault/paths/find.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/errors.h"
#include "vault/base/dates.h"
#include "vault/base/text.h"
#include "vault/data/data_pages.h"
#include "vault/errors.h"
#include "vault/names/name_keys.h"
#include "vault/paths/path_walk.h"
#include "vault/search/query.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kUsualAttributes = EntryAttribute::kFile | EntryAttribute::kStream;
constexpr uint32_t kNotForStreams = FindFlag::kName | FindFlag::kFullPath | FindFlag::kLinkTarget |
                                    FindFlag::kNarrow | FindFlag::kDots | FindFlag::kRecursive;
constexpr uint32_t kUnit = 32;  // in which small data grows

uint32_t IndexPages(uint32_t page_size, uint32_t data_pages) {
  const uint32_t fan_out = IndexFanOut(page_size);
  uint32_t total = 0;
  for (uint32_t count = data_pages; count > 1;) {
    count = (count + fan_out - 1) / fan_out;
    total += count;
  }
  return total;
}

void FillSizes(const SizeRecord& size, uint32_t page_size, VaultSearchData* data) {
  data->size = size.size;
  if (size.inline_length != 0) {
    data->stored_size = size.inline_length;
    data->allocated_size =
        size.inline_length < size.size ? (size.size + kUnit - 1) / kUnit * kUnit : size.inline_length;
    return;
  }
  data->allocated_size = uint64_t{size.pages} * (page_size - kPageHeaderSize);
  data->stored_size = uint64_t{size.held_pages} * (page_size - kPageHeaderSize);
}

struct Named {
  uint32_t entry = 0;
  std::u16string name;
  std::u16string folder;  // whole path
};

int Fill(VaultHandle& handle, VaultTx& tx, const Named& named, const EntryRecords& records, uint32_t flags,
         VaultSearchData* data) {
  const EntryHeader header = records.Header();
  const uint32_t page_size = VaultTxPageSize(tx);
  VaultSearchData filled{.name = named.name};
  if ((flags & FindFlag::kFullPath) != 0)
    filled.full_path = named.folder + handle.options.separator + named.name;
  if ((flags & FindFlag::kAttributes) != 0) {
    const CompressionRecord compression = records.Compression();
    filled.attributes = header.attributes;
    filled.mode = header.mode;
    filled.owner = header.owner;
    filled.group = header.group;
    filled.encryption = records.Encryption().algorithm;
    filled.compression_method = compression.method;
    filled.compression_level = compression.level;
    filled.compression_unit = compression.unit;
  }
  if ((flags & (FindFlag::kAttributes | FindFlag::kTimes | FindFlag::kLinkTarget)) != 0)
    filled.id = header.id;
  if ((flags & (FindFlag::kAttributes | FindFlag::kTimes)) != 0) filled.created = header.created;
  if ((flags & FindFlag::kTimes) != 0) {
    filled.modified = header.modified;
    filled.accessed = header.accessed;
    filled.changed = header.changed;
    filled.fifth_time = header.fifth_time;
  }
  if ((flags & FindFlag::kSizes) != 0) FillSizes(records.Size(), page_size, &filled);
  if ((flags & FindFlag::kSpaceUsed) != 0) {
    uint32_t pages = 0;
    if (int error = VaultEntryCountPages(*handle.entries, tx, named.entry, &pages)) return error;
    const SizeRecord size = records.Size();
    if (size.inline_length == 0) pages += size.pages + IndexPages(page_size, size.pages);
    filled.space_used = uint64_t{pages} * page_size;
  }
  if ((flags & FindFlag::kLinkTarget) != 0 && (header.attributes & EntryAttribute::kSymbolicLink) != 0) {
    const int error = VaultLinkGetTarget(tx, named.entry, &filled.link_target);
    if (error != 0 && error != VaultError::kNotALink) return error;  // a damaged one leads nowhere
  }
  if ((flags & FindFlag::kNarrow) != 0) {
    if (int error = VaultWideToAnsi(filled.full_path, &filled.narrow_full_path)) return error;
    if (int error = VaultWideToAnsi(filled.name, &filled.narrow_name)) return error;
    if (int error = VaultWideToAnsi(filled.link_target, &filled.narrow_link_target)) return error;
  }
  *data = std::move(filled);
  return 0;
}

int Fill(VaultHandle& handle, VaultTx& tx, const Named& named, uint32_t flags, VaultSearchData* data) {
  EntryRecords records;
  if (int error = VaultEntryRead(*handle.entries, tx, named.entry, &records)) return error;
  return Fill(handle, tx, named, records, flags, data);
}

bool HasAny(uint32_t attributes, uint32_t wanted) {
  return wanted == kAnyAttributes || (attributes & (wanted != 0 ? wanted : kUsualAttributes)) != 0;
}

}  // namespace

class VaultSearch {
 public:
  VaultSearch(VaultHandle& handle, uint32_t flags) : handle_(handle), table_(handle.entries), flags_(flags) {}

  void SetMask(std::u16string_view mask, uint32_t attributes) {
    mask_ = mask;
    attributes_ = attributes;
    exact_case_ = table_->settings.name_case == NameCase::kExact && (flags_ & FindFlag::kIgnoreCase) == 0;
    if ((flags_ & FindFlag::kRecursive) != 0) return;
    size_t length = 0;
    VaultHasWildcards(mask, &length);
    // Of names that differ only in case the one in capitals comes first, and the part that a key holds decides alone.
    prefix_ = mask.substr(0, std::min<size_t>(length, table_->settings.names.inline_units));
    for (char16_t& unit : prefix_)
      if (unit >= u'a' && unit <= u'z') unit = static_cast<char16_t>(unit - (u'a' - u'A'));
  }

  void SetQuery(VaultQuery query) { query_ = std::move(query); }

  void Begin(uint32_t folder, std::u16string_view path, uint32_t above) {
    table_->access_times.Note(folder);
    frames_.push_back({VaultEntryOpenNode(*table_, folder), std::u16string(path), {}, prefix_, {}});
    if ((flags_ & FindFlag::kDots) == 0 || folder == table_->settings.root) return;
    frames_.back().above = VaultEntryOpenNode(*table_, above);
    frames_.back().dots = 2;
  }

  bool BelongsTo(const VaultHandle& handle) const { return handle.entries == table_; }

  // Looking can only fail so because somebody's new file finds no room. The others are there all the same.
  bool GoesOnWithout(int error) {
    const bool is_full = error == VaultError::kVaultFull || error == platform::SystemError::kDiskFull;
    return is_full && std::exchange(awaited_, AwaitedNames::kPassedOver) == AwaitedNames::kMadeFirst;
  }

  // The caller holds the tree lock. Folders that are done stay open in `done`, to be let go without it.
  [[nodiscard]] int Next(VaultTx& tx, VaultSearchData* data, std::vector<EntryRef>* done) {
    while (!frames_.empty()) {
      Named named;
      const int error = Step(tx, &named);
      if (error == VaultError::kNoMoreFiles) {
        done->push_back(std::move(frames_.back().folder));
        done->push_back(std::move(frames_.back().above));
        frames_.pop_back();
        continue;
      }
      if (error != 0) return error;
      EntryRecords records;
      if (int failed = VaultEntryRead(*table_, tx, named.entry, &records)) return failed;
      const uint32_t attributes = records.Header().attributes;
      const bool is_dots = named.name == u"." || named.name == u"..";
      const uint32_t folder = frames_.back().folder->entry;
      if ((flags_ & FindFlag::kRecursive) != 0 && !is_dots &&
          (attributes & EntryAttribute::kDirectory) != 0) {
        if (!CanBeBelow(tx, named.entry)) return VaultError::kCorrupted;
        Begin(named.entry, named.folder + handle_.options.separator + named.name, folder);
      }
      bool is_selected = Matches(named.name, attributes);
      if (is_selected && query_) is_selected = AskQuery(tx, named, records);
      if (is_selected) return Fill(handle_, tx, named, records, flags_, data);
    }
    return VaultError::kNoMoreFiles;
  }

 private:
  struct Frame {
    EntryRef folder;
    std::u16string path;
    EntryRef above;                // for the dots
    std::u16string last;           // name, or where the search begins
    std::vector<FoundName> ahead;  // the names behind it, the last one first, as they were
    std::pair<uint64_t, uint64_t> seen_at = {};
    bool has_begun = false;
    int dots = 0;
  };

  // Names are ordered without their case first, so all that begin alike stand together.
  bool HasPrefix(const std::u16string& name) const {
    const size_t length = std::min(prefix_.size(), name.size() + 1);
    return VaultCompareNames(prefix_.c_str(), name.c_str(), length, false) == 0;
  }

  // Many names cost little more than one. They are good as long as nobody has changed any folder, or moved pages.
  [[nodiscard]] int LookAhead(VaultTx& tx, Frame* frame) {
    const size_t most = frame->has_begun ? 256 : 8;  // many want only the first
    const std::pair<uint64_t, uint64_t> now(table_->tree_lock.Writes(), table_->moved_pages);
    if (!frame->ahead.empty() && frame->seen_at == now) return 0;
    frame->ahead.clear();
    frame->seen_at = now;
    const auto add = [&, frame](uint32_t entry, const std::u16string& name, bool* stop) {
      frame->ahead.push_back({entry, name});
      *stop = frame->ahead.size() == most || !HasPrefix(name);
      return 0;
    };
    const int error =
        VaultDirList(*table_, tx, frame->folder->entry, frame->last, add, !frame->has_begun, awaited_);
    std::reverse(frame->ahead.begin(), frame->ahead.end());
    return error != 0 || !frame->ahead.empty() ? error : int{VaultError::kNoMoreFiles};
  }

  // A crafted container's folders can be inside each other, or have many names.
  bool CanBeBelow(const VaultTx& tx, uint32_t folder) {
    return ++below_ <= VaultTxPageCount(tx) &&
           std::none_of(frames_.begin(), frames_.end(),
                        [folder](const Frame& frame) { return frame.folder->entry == folder; });
  }

  [[nodiscard]] int Step(VaultTx& tx, Named* named) {
    Frame& frame = frames_.back();
    named->folder = frame.path;
    if (frame.dots > 0) {
      const bool is_self = frame.dots-- == 2;
      named->entry = is_self ? frame.folder->entry.load() : frame.above->entry.load();
      named->name = is_self ? u"." : u"..";
      return 0;
    }
    if (int error = LookAhead(tx, &frame)) return error;
    FoundName found = std::move(frame.ahead.back());
    frame.ahead.pop_back();
    if (!HasPrefix(found.name)) return VaultError::kNoMoreFiles;
    frame.has_begun = true;
    frame.last = found.name;
    named->entry = found.entry;
    named->name = std::move(found.name);
    return 0;
  }

  bool Matches(std::u16string_view name, uint32_t attributes) const {
    return mask_.empty() || (HasAny(attributes, attributes_) && VaultMatchMask(name, mask_, exact_case_));
  }

  bool AskQuery(VaultTx& tx, const Named& named, const EntryRecords& records) {
    const auto get_target = [&](std::u16string* target) {
      return VaultLinkGetTarget(tx, named.entry, target);
    };
    return VaultQueryMatches(*query_,
                             {named.name, named.folder, handle_.options.separator, records, get_target});
  }

  VaultHandle& handle_;
  const EntryTablePtr table_;
  const uint32_t flags_;
  std::u16string mask_;    // empty: everything
  std::u16string prefix_;  // in capitals
  uint32_t attributes_ = kAnyAttributes;
  bool exact_case_ = false;
  std::optional<VaultQuery> query_;
  std::vector<Frame> frames_;
  uint32_t below_ = 0;  // folders that it went down into
  AwaitedNames awaited_ = AwaitedNames::kMadeFirst;
};

void CloseSearch::operator()(VaultSearch* search) const {
  delete search;
}

namespace {

int Resume(VaultHandle& handle, VaultFindState* state) {
  std::vector<EntryRef> done;
  int error = 0;
  do {
    error = VaultReadTree(handle, [&](VaultTx& tx) { return state->search->Next(tx, &state->data, &done); });
  } while (state->search->GoesOnWithout(error));
  if (error != 0) VaultFindClose(state);
  return error;
}

}  // namespace

int VaultFindFirst(VaultHandle& handle, std::u16string_view path, uint32_t attributes, uint32_t flags,
                   VaultFindState* state) {
  *state = {};
  const int error = VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath place;
    if (int failed = VaultResolvePath(handle, tx, path, LastName::kParent, &place)) return failed;
    if (VaultHasWildcards(place.name)) {
      state->search.reset(new VaultSearch(handle, flags));
      state->search->SetMask(place.name, attributes);
      const uint32_t above = place.above.size() > 1 ? place.above[place.above.size() - 2] : place.entry;
      state->search->Begin(place.entry, place.folder, above);
      return 0;
    }
    FoundName found;
    const int missing = VaultDirLookup(*handle.entries, tx, place.entry, place.name, &found);
    if (missing != 0) return missing == VaultError::kFileNotFound ? int{VaultError::kNoMoreFiles} : missing;
    EntryRecords records;
    if (int failed = VaultEntryRead(*handle.entries, tx, found.entry, &records)) return failed;
    if (!HasAny(records.Header().attributes, attributes)) return int{VaultError::kNoMoreFiles};
    return Fill(handle, tx, {found.entry, found.name, place.folder}, records, flags, &state->data);
  });
  return error != 0 || state->search == nullptr ? error : Resume(handle, state);
}

namespace {

int FindIn(VaultHandle& handle, std::u16string_view folder, std::optional<VaultQuery> query, uint32_t flags,
           VaultFindState* state) {
  *state = {};
  const int error = VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath place;
    if (int failed = VaultResolvePath(handle, tx, folder, LastName::kTarget, &place)) return failed;
    const bool is_root = place.above.empty();
    state->search.reset(new VaultSearch(handle, flags));
    if (query) state->search->SetQuery(*query);
    state->search->Begin(place.entry, is_root ? u"" : place.folder + handle.options.separator + place.name,
                         is_root ? place.entry : place.above.back());
    return 0;
  });
  return error != 0 ? error : Resume(handle, state);
}

}  // namespace

int VaultFindAll(VaultHandle& handle, std::u16string_view folder, uint32_t flags, VaultFindState* state) {
  return FindIn(handle, folder, {}, flags, state);
}

int VaultFindFirstEx(VaultHandle& handle, std::u16string_view folder, std::u16string_view query,
                     uint32_t flags, VaultFindState* state) {
  *state = {};
  VaultQuery parsed;
  if (int error = VaultQueryParse(query, &parsed)) return error;
  return FindIn(handle, folder, std::move(parsed), flags, state);
}

int VaultFindNext(VaultHandle& handle, VaultFindState* state) {
  if (state->search == nullptr) return VaultError::kNoMoreFiles;
  if (handle.is_open && state->search->BelongsTo(handle)) return Resume(handle, state);
  VaultFindClose(state);
  return VaultError::kFileClosed;
}

void VaultFindClose(VaultFindState* state) {
  state->search.reset();
}

int VaultStreamFindStreams(VaultHandle& handle, VaultStreamHandle& stream, uint32_t flags,
                           VaultFindState* state) {
  *state = {};
  if ((flags & kNotForStreams) != 0) return VaultError::kInvalidParameter;
  const int error = VaultReadTree(handle, [&](VaultTx&) {
    if (int failed = VaultCheckAwaited(*handle.entries, VaultStreamEntry(stream))) return failed;
    const uint32_t file = VaultStreamEntry(stream).entry;
    state->search.reset(new VaultSearch(handle, flags));
    state->search->Begin(file, u"", file);
    return 0;
  });
  return error != 0 ? error : Resume(handle, state);
}

int VaultFileQueryInfo(VaultHandle& handle, VaultStreamHandle& stream, uint32_t flags,
                       VaultSearchData* data) {
  if ((flags & kNotForStreams) != 0) return VaultError::kInvalidParameter;
  return VaultReadTree(handle, [&](VaultTx& tx) {
    if (int error = VaultCheckAwaited(*handle.entries, VaultStreamEntry(stream))) return error;
    return Fill(handle, tx, {VaultStreamEntry(stream).entry, {}, {}}, flags, data);
  });
}

int VaultGetEntryInfo(VaultHandle& handle, std::u16string_view path, uint32_t flags, bool follow_link,
                      VaultSearchData* data) {
  if ((flags & (FindFlag::kDots | FindFlag::kRecursive)) != 0) return VaultError::kInvalidParameter;
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath found;
    const LastName last = follow_link ? LastName::kTarget : LastName::kEntry;
    if (int error = VaultResolvePath(handle, tx, path, last, &found)) return error;
    return Fill(handle, tx, {found.entry, found.name, found.folder}, flags, data);
  });
}

}  // namespace tarn::vault
