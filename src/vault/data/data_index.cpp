#include "vault/data/data_index.h"

#include <algorithm>
#include <vector>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

struct Damage {
  enum : uint16_t { kModule = 8, kNotADataPage = 2163, kBadIndex = 2133, kNotADataRoot = 1379 };
};

// Works on one index within a transaction. Levels count from 0, the leaves, up; a file of one page has none.
class Editor {
 public:
  Editor(VaultTx& tx, DataIndex* index)
      : tx_(tx), index_(*index), page_size_(VaultTxPageSize(tx)), fan_out_(IndexFanOut(page_size_)) {}

  [[nodiscard]] int Grow(uint32_t page_count, uint32_t first_needed);
  [[nodiscard]] int Shrink(uint32_t page_count);
  [[nodiscard]] int OpenLeaf(uint32_t number, PageAccess access, PageHold* leaf);
  [[nodiscard]] int FindPlace(uint32_t number, PageHold* leaf, uint32_t* place);
  [[nodiscard]] int Write(uint32_t number, const DataPage& data);
  [[nodiscard]] int Drop(const IndexPage& leaf, uint32_t entry);

  IndexPage View(const PageHold& page) const { return IndexPage(*page, page_size_); }

 private:
  uint32_t Levels(uint64_t page_count) const {
    uint32_t levels = 0;
    for (uint64_t covered = 1; covered < page_count; covered *= fan_out_) ++levels;
    return levels;
  }
  // Data pages below an entry of that level.
  uint64_t Below(uint32_t level) const {
    uint64_t pages = 1;
    for (; level > 0; --level) pages *= fan_out_;
    return pages;
  }
  uint8_t TypeByte(uint8_t type) const { return index_.plain ? type | PageType::kPlain : type; }

  [[nodiscard]] int Open(uint32_t number, uint32_t level, PageAccess access, PageHold* page);
  [[nodiscard]] int AddIndexPage(uint32_t level, uint32_t first, uint32_t owner, PageHold* page);
  [[nodiscard]] int AddLevel();
  [[nodiscard]] int OpenEdge(PageHold* leaf);
  [[nodiscard]] int PrepareEdge(PageHold* leaf);
  [[nodiscard]] int Append(uint32_t holes, const std::vector<uint32_t>& numbers, size_t* appended);
  [[nodiscard]] int Free(uint32_t number, uint32_t level);
  [[nodiscard]] int PrepareToFree(uint32_t number, uint32_t level);
  [[nodiscard]] int PrepareToTrim(uint32_t number, uint32_t level, uint64_t kept);
  [[nodiscard]] int Trim(uint32_t number, uint32_t level, uint64_t kept);
  [[nodiscard]] int RemoveLevel();
  [[nodiscard]] int TakeIntoTransaction(uint32_t number);
  [[nodiscard]] int Release(uint32_t number);
  [[nodiscard]] int WriteJournaled(uint32_t number, const DataPage& data);
  [[nodiscard]] int WritePast(uint32_t number, const DataPage& data);
  [[nodiscard]] int Name(uint32_t leaf, uint32_t entry, uint32_t number);

  void Describe(PageView page, uint32_t number, uint32_t owner) const {
    page.SetTypeByte(TypeByte(PageType::kData));
    page.SetOwner(owner);
    page.Set(DataOffset::kNumber, number);
    page.Set<uint8_t>(DataOffset::kGroup, 1);
  }
  void Fill(PageView page, const DataPage& data) const {
    uint8_t* end = std::copy(data.bytes.begin(), data.bytes.end(), page.bytes() + DataOffset::kBytes);
    std::fill(end, page.bytes() + page_size_, uint8_t{0});
    page.Set(DataOffset::kMethod, data.method);
    page.Set(DataOffset::kGroup, data.group);
    page.Set(DataOffset::kUsed, static_cast<uint16_t>(data.used != 0 ? data.used : data.bytes.size()));
  }

  VaultTx& tx_;
  DataIndex& index_;
  const uint32_t page_size_;
  const uint32_t fan_out_;
  uint32_t prepared_ = 0;  // index pages
  uint32_t freed_ = 0;
};

int Editor::Open(uint32_t number, uint32_t level, PageAccess access, PageHold* page) {
  if (number == 0) return VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, number);
  int error =
      access == PageAccess::kRead ? VaultTxGetPage(tx_, number, page) : VaultTxChangePage(tx_, number, page);
  if (error != 0) return error;
  const IndexPage index = View(*page);
  const bool is_good = (*page)->Type() == (level == 0 ? PageType::kDataLeaf : PageType::kDataIndex) &&
                       index.Level() == level && index.Used() <= fan_out_;
  return is_good ? 0 : VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, number);
}

int Editor::OpenLeaf(uint32_t number, PageAccess access, PageHold* leaf) {
  uint32_t page = index_.root;
  for (uint32_t level = Levels(index_.pages) - 1;; --level) {
    // Inner pages change only with the number of pages.
    if (int error = Open(page, level, level == 0 ? access : PageAccess::kRead, leaf)) return error;
    const uint32_t entry = static_cast<uint32_t>(number / Below(level) % fan_out_);
    if (entry >= View(*leaf).Used())
      return VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, page);
    if (level == 0) return 0;
    page = View(*leaf).Number(entry);
  }
}

int Editor::AddIndexPage(uint32_t level, uint32_t first, uint32_t owner, PageHold* page) {
  const uint8_t type = level == 0 ? PageType::kDataLeaf : PageType::kDataIndex;
  if (int error = VaultTxNewPage(tx_, TypeByte(type), page)) return error;
  (*page)->SetOwner(owner);
  (*page)->Set(IndexOffset::kFirst, first);
  (*page)->Set(IndexOffset::kLevel, static_cast<uint16_t>(level));
  return 0;
}

// Where a data page is; 0 where the file has a hole. The leaf stays for the next one.
int Editor::FindPlace(uint32_t number, PageHold* leaf, uint32_t* place) {
  *place = number == 0 && index_.pages == 1 ? index_.root : 0;
  if (number >= index_.pages || index_.pages == 1) return 0;
  const uint32_t entry = number % fan_out_;
  if (!*leaf || View(*leaf).First() != number - entry)
    if (int error = OpenLeaf(number, PageAccess::kRead, leaf)) return error;
  const IndexPage view = View(*leaf);
  if (IsWritten(view.State(entry))) *place = view.Number(entry);
  return 0;
}

// The old root becomes the first entry of a new one.
int Editor::AddLevel() {
  const uint32_t old_root = index_.root;
  PageHold root;
  if (int error = AddIndexPage(Levels(index_.pages), 0, index_.owner, &root)) return error;
  const uint32_t number = root.number();
  if (int error = VaultTxSetPageOwner(tx_, old_root, number)) {
    const int failed = VaultTxFreePage(tx_, std::move(root));
    return failed != 0 ? failed : error;
  }
  View(root).Set(0, old_root, EntryState::kStored);  // not before: it would go with the page
  View(root).SetUsed(1);
  index_.root = number;
  return 0;
}

// The leaf for the next page. A missing one is made, with those above it.
int Editor::OpenEdge(PageHold* leaf) {
  const uint32_t next = index_.pages;
  const uint32_t levels = Levels(uint64_t{next} + 1);
  uint32_t page = index_.root;
  for (uint32_t level = levels - 1;; --level) {
    if (int error = Open(page, level, level == 0 ? PageAccess::kChange : PageAccess::kRead, leaf))
      return error;
    if (level == 0) return 0;
    const uint32_t entry = static_cast<uint32_t>(next / Below(level) % fan_out_);
    if (entry > View(*leaf).Used()) return VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, page);
    if (entry == View(*leaf).Used()) {
      leaf->Release();
      if (int error = VaultTxChangePage(tx_, page, leaf)) return error;
      const IndexPage index = View(*leaf);
      PageHold child;
      if (int error = AddIndexPage(level - 1, next, leaf->home(), &child)) return error;
      index.Set(entry, child.number(), EntryState::kStored);
      index.SetUsed(entry + 1);
    }
    page = View(*leaf).Number(entry);
  }
}

int Editor::PrepareEdge(PageHold* leaf) {
  const uint32_t levels = Levels(uint64_t{index_.pages} + 1);
  const bool is_higher = levels > Levels(index_.pages);
  if (is_higher)
    if (int error = AddLevel()) return error;
  const int error = OpenEdge(leaf);
  if (error == 0) return 0;
  leaf->Release();
  if (int failed = Trim(index_.root, levels - 1, index_.pages)) return failed;
  if (is_higher)
    if (int failed = RemoveLevel()) return failed;
  return error;
}

int Editor::Append(uint32_t holes, const std::vector<uint32_t>& numbers, size_t* appended) {
  while (holes > 0 || *appended < numbers.size()) {
    PageHold page;
    if (int error = PrepareEdge(&page)) return error;
    const IndexPage leaf = View(page);
    for (uint32_t entry = index_.pages % fan_out_;
         entry < fan_out_ && (holes > 0 || *appended < numbers.size()); ++entry) {
      // What a shorter file left here still has to be freed with this transaction.
      if (const uint32_t left = leaf.Number(entry)) {
        const int error = IsCommitted(leaf.State(entry)) ? Release(left) : VaultTxGiveBackPages(tx_, {left});
        if (error != 0) return error;
      }
      leaf.SetUsed(entry + 1);
      ++index_.pages;
      if (holes > 0) {
        leaf.Set(entry, 0, EntryState::kNone);
        --holes;
        continue;
      }
      leaf.Set(entry, numbers[(*appended)++], EntryState::kReserved);
      ++index_.held;
    }
  }
  return 0;
}

int Editor::Grow(uint32_t page_count, uint32_t first_needed) {
  constexpr uint32_t kMostLeaves = 4096;  // that holes may take: who writes further out needs room for all
  const uint32_t before = index_.pages;
  if (before == 0) {
    PageHold page;
    if (int error = VaultTxNewPage(tx_, TypeByte(PageType::kData), &page)) return error;
    Describe(*page, 0, index_.owner);
    index_.root = page.number();
    index_.pages = index_.held = 1;
  }
  uint32_t holes = first_needed > index_.pages ? first_needed - index_.pages : 0;
  if (holes / fan_out_ > kMostLeaves) holes = 0;
  std::vector<uint32_t> numbers;
  size_t appended = 0;
  int error = VaultTxAllocatePages(tx_, page_count - index_.pages - holes, &numbers);
  if (error == 0) error = Append(holes, numbers, &appended);
  if (error == 0) return 0;
  numbers.erase(numbers.begin(), numbers.begin() + static_cast<ptrdiff_t>(appended));
  if (int failed = VaultTxGiveBackPages(tx_, numbers)) return failed;
  if (int failed = Shrink(before)) return failed;
  return error;
}

// Frees what is below an index page, and the page. Its data pages go with a leaf when the transaction commits,
// but for those that the transaction has changed itself.
int Editor::Free(uint32_t number, uint32_t level) {
  // A crafted index names a page many times, on each level again.
  if (++freed_ > VaultTxPageCount(tx_))
    return VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, number);
  PageHold page;
  if (int error = Open(number, level, PageAccess::kRead, &page)) return error;
  const IndexPage index = View(page);
  for (uint32_t i = 0; i < index.Used(); ++i) {
    if (level > 0) {
      if (int error = Free(index.Number(i), level - 1)) return error;
    } else if (HasPage(index.State(i))) {
      index_.held -= std::min(index_.held, 1u);
      if (VaultTxHasChanged(tx_, index.Number(i)))
        if (int error = Release(index.Number(i))) return error;
    }
  }
  page.Release();
  return Release(number);
}

int Editor::Release(uint32_t number) {
  PageHold page;
  if (int error = VaultTxAcquirePage(tx_, number, PageAccess::kChange, &page)) return error;
  return VaultTxFreePage(tx_, std::move(page));
}

int Editor::Drop(const IndexPage& leaf, uint32_t entry) {
  const uint32_t number = leaf.Number(entry);
  const uint8_t state = leaf.State(entry);
  if (HasPage(state)) index_.held -= std::min(index_.held, 1u);
  if (number == 0 || !VaultTxHasChanged(tx_, number)) {
    leaf.Set(entry, number, state & EntryState::kCommitted);
    return 0;
  }
  leaf.Set(entry, 0, EntryState::kNone);
  return Release(number);
}

// Waits for the commits that have changed these pages, and finds the room to free them. A disk that refuses either would
// end Free halfway.
int Editor::PrepareToFree(uint32_t number, uint32_t level) {
  if (++prepared_ > VaultTxPageCount(tx_))
    return VaultTxReportDamage(tx_, Damage::kModule, Damage::kBadIndex, number);
  PageHold page;
  if (int error = Open(number, level, PageAccess::kRead, &page)) return error;
  for (uint32_t i = 0; level > 0 && i < View(page).Used(); ++i)
    if (int error = PrepareToFree(View(page).Number(i), level - 1)) return error;
  page.Release();
  if (int error = VaultTxAcquirePage(tx_, number, PageAccess::kChange, &page)) return error;
  return VaultTxPrepareToFree(tx_, &page);
}

// Copies what Trim will change, and prepares what it will free. A full disk may have no room for that, and then nothing may have
// changed.
int Editor::PrepareToTrim(uint32_t number, uint32_t level, uint64_t kept) {
  PageHold page;
  if (int error = Open(number, level, PageAccess::kChange, &page)) return error;
  const uint64_t below = Below(level);
  for (auto i = static_cast<uint32_t>((kept + below - 1) / below); level > 0 && i < View(page).Used(); ++i)
    if (int error = PrepareToFree(View(page).Number(i), level - 1)) return error;
  if (kept % below == 0) return 0;
  const uint32_t last = View(page).Number(static_cast<uint32_t>(kept / below));
  page.Release();
  return PrepareToTrim(last, level - 1, kept % below);
}

// Leaves the first pages of those that an index page covers: at least one.
int Editor::Trim(uint32_t number, uint32_t level, uint64_t kept) {
  PageHold page;
  if (int error = Open(number, level, PageAccess::kChange, &page)) return error;
  const IndexPage index = View(page);
  const uint64_t below = Below(level);
  const uint32_t entries = static_cast<uint32_t>((kept + below - 1) / below);
  for (uint32_t i = index.Used(); i-- > entries;) {
    if (level == 0) {
      if (int error = Drop(index, i)) return error;
    } else {
      if (int error = Free(index.Number(i), level - 1)) return error;
      index.Set(i, 0, EntryState::kNone);
    }
    index.SetUsed(i);
  }
  if (kept % below == 0) return 0;  // what is below stays as it is
  const uint32_t last = index.Number(entries - 1);
  page.Release();
  return Trim(last, level - 1, kept % below);
}

// A data page that was written past the journal is no page of the transaction's yet.
int Editor::TakeIntoTransaction(uint32_t number) {
  PageHold page;
  if (int error = VaultTxGetPage(tx_, number, &page)) return error;
  const std::vector<uint8_t> bytes(page->bytes() + DataOffset::kNumber, page->bytes() + page_size_);
  page.Release();
  if (int error = VaultTxNewPage(tx_, TypeByte(PageType::kData), &page, number)) return error;
  std::copy(bytes.begin(), bytes.end(), page->bytes() + DataOffset::kNumber);
  return 0;
}

int Editor::RemoveLevel() {
  PageHold page;
  const uint32_t old_root = index_.root;
  if (int error = VaultTxChangePage(tx_, old_root, &page)) return error;
  const IndexPage root = View(page);
  const uint32_t child = root.Number(0);
  const uint8_t state = root.State(0);
  if (root.Level() == 0) {
    if (!HasPage(state)) return VaultTxReportDamage(tx_, Damage::kModule, Damage::kNotADataRoot, child);
    if (state == EntryState::kReserved) {
      PageHold zeros;
      if (int error = VaultTxNewPage(tx_, TypeByte(PageType::kData), &zeros, child)) return error;
      Describe(*zeros, 0, index_.owner);
    } else if (!IsCommitted(state) && !VaultTxHasChanged(tx_, child)) {
      if (int error = TakeIntoTransaction(child)) return error;
    }
  }
  root.Set(0, 0, EntryState::kNone);  // or it would go with the page
  root.SetUsed(0);
  if (int error = VaultTxFreePage(tx_, std::move(page))) return error;
  index_.root = child;
  return 0;
}

int Editor::Shrink(uint32_t page_count) {
  const uint32_t levels = Levels(index_.pages);
  if (page_count == 0) {
    if (levels > 0)
      if (int error = PrepareToFree(index_.root, levels - 1)) return error;
    if (int error = levels == 0 ? Release(index_.root) : Free(index_.root, levels - 1)) return error;
    index_.root = index_.pages = index_.held = 0;
    return 0;
  }
  if (page_count >= index_.pages) return 0;
  if (int error = PrepareToTrim(index_.root, levels - 1, page_count)) return error;
  if (int error = Trim(index_.root, levels - 1, page_count)) return error;
  index_.pages = page_count;
  for (uint32_t left = levels; left > Levels(page_count); --left)
    if (int error = RemoveLevel()) return error;
  return 0;
}

int Editor::Write(uint32_t number, const DataPage& data) {
  if (index_.pages > 1) return index_.journaled ? WriteJournaled(number, data) : WritePast(number, data);
  PageHold page;
  if (int error = VaultTxChangePage(tx_, index_.root, &page)) return error;
  if (page->Type() != PageType::kData)
    return VaultTxReportDamage(tx_, Damage::kModule, Damage::kNotADataPage, index_.root);
  Fill(*page, data);
  return 0;
}

int Editor::WriteJournaled(uint32_t number, const DataPage& data) {
  PageHold leaf_page, page;
  if (int error = OpenLeaf(number, PageAccess::kChange, &leaf_page)) return error;
  const IndexPage leaf = View(leaf_page);
  const uint32_t entry = number % fan_out_, old_page = leaf.Number(entry);
  const uint8_t state = leaf.State(entry);
  if (IsWritten(state)) {
    if (int error = VaultTxChangePage(tx_, old_page, &page)) return error;
  } else {
    const bool is_free = old_page != 0 && !IsCommitted(state);
    if (old_page != 0 && !is_free)
      if (int error = Release(old_page)) return error;
    if (int error = VaultTxNewPage(tx_, TypeByte(PageType::kData), &page, is_free ? old_page : 0))
      return error;
    if (!HasPage(state)) ++index_.held;
    leaf.Set(entry, page.number(), EntryState::kWritten);
  }
  Describe(*page, number, leaf_page.home());
  Fill(*page, data);
  return 0;
}

// Past the journal, in place of what the entry has. The page comes before the leaf's copy: that may be of the reserve, which
// would be missing on a full disk when somebody deletes.
int Editor::WritePast(uint32_t number, const DataPage& data) {
  PageHold leaf_page, page;
  if (int error = OpenLeaf(number, PageAccess::kRead, &leaf_page)) return error;
  const uint32_t leaf = leaf_page.home(), entry = number % fan_out_;
  const uint32_t old_page = View(leaf_page).Number(entry);
  const uint8_t state = View(leaf_page).State(entry);
  leaf_page.Release();
  if (IsWritten(state) && VaultTxHasChanged(tx_, old_page)) {
    if (int error = VaultTxChangePage(tx_, old_page, &page)) return error;
    Describe(*page, number, leaf);
    Fill(*page, data);
    return 0;
  }
  std::vector<uint32_t> fresh;
  bool is_in_place = false;
  if (old_page == 0 || IsCommitted(state)) {
    const int error = VaultTxAllocatePages(tx_, 1, &fresh);
    is_in_place = error == VaultError::kVaultFull && IsWritten(state);  // no other room is left for it
    if (error != 0 && !is_in_place) return error;
  }
  const uint32_t place = fresh.empty() ? old_page : fresh[0];
  if (int error = VaultTxFillPage(tx_, place, &page)) return error;
  Describe(*page, number, leaf);
  Fill(*page, data);
  if (is_in_place) return VaultTxWritePage(tx_, old_page);
  if (state == EntryState::kWritten) return 0;
  page.Release();
  const int error = Name(leaf, entry, place);
  if (error == 0) return 0;
  const int failed = VaultTxGiveBackPages(tx_, fresh);
  return failed != 0 ? failed : error;
}

// Has the leaf name a page that was written past the journal, and frees what it named before.
int Editor::Name(uint32_t leaf, uint32_t entry, uint32_t number) {
  PageHold page;
  if (int error = VaultTxChangePage(tx_, leaf, &page)) return error;
  const uint32_t old_page = View(page).Number(entry);
  if (old_page != 0 && old_page != number)
    if (int error = Release(old_page)) return error;
  if (!HasPage(View(page).State(entry))) ++index_.held;
  View(page).Set(entry, number, EntryState::kWritten);
  return 0;
}

// False when the index is in memory, or its place tells nothing of its pages. A file that was written in one go lies right
// before it.
bool GuessPlace(VaultTx& tx, const DataIndex& index, uint32_t number, size_t count, uint32_t* place) {
  const bool has_one_leaf = index.pages > 1 && index.pages <= IndexFanOut(VaultTxPageSize(tx));
  if (!has_one_leaf || index.root <= index.pages) return false;
  *place = index.root - index.pages + number;
  return VaultTxGuess(tx, index.root, {*place, static_cast<uint32_t>(count)});
}

}  // namespace

int VaultDataSetSize(VaultTx& tx, DataIndex* index, uint32_t page_count, uint32_t first_needed) {
  if (page_count == UINT32_MAX) return VaultError::kInvalidParameter;
  if (page_count > index->pages) return Editor(tx, index).Grow(page_count, first_needed);
  return page_count < index->pages ? Editor(tx, index).Shrink(page_count) : 0;
}

int VaultDataMapPage(VaultTx& tx, const DataIndex& index, uint32_t number, PageHold* page) {
  page->Release();
  DataIndex copy = index;
  uint32_t place = 0;
  {
    PageHold leaf;
    if (int error = Editor(tx, &copy).FindPlace(number, &leaf, &place)) return error;
  }
  if (place == 0) return 0;
  if (int error = VaultTxGetPage(tx, place, page)) return error;
  if ((*page)->Type() == PageType::kData) return 0;
  page->Release();
  return VaultTxReportDamage(tx, Damage::kModule, Damage::kNotADataPage, place);
}

int VaultDataReadPast(VaultTx& tx, const DataIndex& index, uint64_t offset, std::span<uint8_t> out,
                      size_t* count, KnownPlaces* places) {
  const uint32_t page_bytes = DataBytes(VaultTxPageSize(tx));
  const auto first_page = static_cast<uint32_t>(offset / page_bytes);
  const auto first = static_cast<uint32_t>(offset % page_bytes);
  uint32_t guess = 0;
  const bool is_guessed =
      GuessPlace(tx, index, first_page, (first + out.size() + page_bytes - 1) / page_bytes, &guess);
  std::vector<std::span<uint8_t>> parts;
  uint32_t run = 0;
  {
    DataIndex copy = index;
    Editor editor(tx, &copy);
    PageHold leaf;
    size_t most = page_bytes - first;
    for (uint32_t number = first_page; !out.empty(); ++number) {
      uint32_t place = 0;
      if (int error = editor.FindPlace(number, &leaf, &place)) return error;
      if (parts.empty()) run = place;
      if (place == 0 || place != run + parts.size()) break;
      parts.push_back(out.first(std::min(out.size(), most)));
      out = out.subspan(parts.back().size());
      most = page_bytes;
    }
  }
  if (is_guessed) VaultTxJudgeGuess(tx, run == guess);
  const size_t read = VaultTxReadPast(tx, run, first, parts);
  if (read > 0) places->Add(first_page, run, static_cast<uint32_t>(read));
  *count = 0;
  for (size_t i = 0; i < read; ++i) *count += parts[i].size();
  return 0;
}

int VaultDataWritePage(VaultTx& tx, DataIndex* index, uint32_t number, const DataPage& data) {
  return Editor(tx, index).Write(number, data);
}

int VaultDataDropPage(VaultTx& tx, DataIndex* index, uint32_t number) {
  if (number == 0 || number >= index->pages) return VaultError::kInvalidParameter;
  Editor editor(tx, index);
  PageHold leaf;
  if (int error = editor.OpenLeaf(number, PageAccess::kChange, &leaf)) return error;
  const IndexPage view = editor.View(leaf);
  return editor.Drop(view, number % view.fan_out());
}

}  // namespace tarn::vault
