#include "vault/data/data_pages.h"

#include <algorithm>

namespace tarn::vault {

namespace {

constexpr uint32_t kStates(std::initializer_list<uint8_t> states) {
  uint32_t mask = 0;
  for (uint8_t state : states) mask |= 1u << state;
  return mask;
}

class IndexPages : public VaultPageTypeDescriptor {
 public:
  explicit IndexPages(uint32_t page_size) : page_size_(page_size) {}

  std::vector<PageReference> ListReferences(PageView page) const override {
    const IndexPage index(page, page_size_);
    std::vector<PageReference> references;
    for (uint32_t i = 0; i < Count(index); ++i)
      if (index.Number(i) != 0) references.push_back({index.Number(i), index.ChildType()});
    return references;
  }

  bool FindReference(PageView page, uint32_t number, uint8_t kind, uint32_t* position) const override {
    const IndexPage index(page, page_size_);
    for (uint32_t i = 0; i < Count(index); ++i) {
      if (index.Number(i) != number) continue;
      *position = i;
      return IsOfKind(index.ChildType(), kind);
    }
    return false;
  }

  void ReplaceReference(PageView page, uint32_t position, uint32_t from, uint32_t to) const override {
    const IndexPage index(page, page_size_);
    if (position < index.fan_out() && index.Number(position) == from)
      index.Set(position, to, index.State(position));
  }

 protected:
  static uint32_t Count(const IndexPage& index) { return std::min(index.Used(), index.fan_out()); }

  const uint32_t page_size_;
};

class LeafPages : public IndexPages {
 public:
  using IndexPages::IndexPages;

  Masks masks() const override {
    return {.pre_commit = kStates({PageState::kNew, PageState::kCopy}),
            .commit = kStates({PageState::kNew, PageState::kReleased, PageState::kNewReleased,
                               PageState::kCopied, PageState::kCopyReleased}),
            .rollback = kStates(
                {PageState::kNew, PageState::kNewReleased, PageState::kCopy, PageState::kCopyReleased})};
  }

  // The journal says nothing of data pages: what the index newly names has to be on the disk before a slot names
  // the index.
  int PreCommit(CommitWork& work, const PageHold& page) override {
    const IndexPage leaf(*page, page_size_);
    std::vector<uint32_t> numbers;
    for (uint32_t i = 0; i < Count(leaf); ++i) {
      if (leaf.States(i) == kAllStored) {
        i |= 7;
        continue;
      }
      const uint8_t state = leaf.State(i);
      if (!HasPage(state) || IsCommitted(state)) continue;
      if (state == EntryState::kReserved)
        if (int error = WriteZeros(work, page, i)) return error;
      numbers.push_back(leaf.Number(i));
      work.new_data.push_back(leaf.Number(i));
      if (numbers.size() < kPagesAtOnce) continue;
      if (int error = VaultCacheFlushPages(work.cache, std::move(numbers))) return error;
      numbers.clear();
    }
    return VaultCacheFlushPages(work.cache, std::move(numbers));
  }

  int Commit(CommitWork& work, const PageHold& page, uint8_t page_state) override {
    const IndexPage leaf(*page, page_size_);
    const bool is_kept = (page_state & PageState::kReleased) == 0;
    for (uint32_t i = 0; i < leaf.fan_out(); ++i) {
      // A replay may find an index that says so already, and a bitmap that doesn't.
      if (is_kept && !work.is_replay && leaf.States(i) == kAllStored) {
        i |= 7;
        continue;
      }
      const uint32_t number = leaf.Number(i);
      const uint8_t state = leaf.State(i);
      if (number == 0 && state == EntryState::kNone) continue;
      const bool stays = is_kept && number != 0 && HasPage(state);
      if (number != 0 && (!stays || !IsCommitted(state) || work.is_replay))
        if (int error = SettlePage(work, number, stays)) return error;
      if (!is_kept || (stays && state == EntryState::kStored)) continue;
      leaf.Set(i, stays ? number : 0, stays ? EntryState::kStored : EntryState::kNone);
      if (int error = VaultCacheMarkRangeDirty(page, leaf.NumberAt(i), 4)) return error;
      if (int error = VaultCacheMarkRangeDirty(page, leaf.StateAt(i), 4)) return error;
    }
    return 0;
  }

  void Settle(PageView page) const override {
    const IndexPage leaf(page, page_size_);
    for (uint32_t i = 0; i < leaf.fan_out(); ++i) {
      const bool stays = leaf.Number(i) != 0 && HasPage(leaf.State(i));
      leaf.Set(i, stays ? leaf.Number(i) : 0, stays ? EntryState::kStored : EntryState::kNone);
    }
  }

  int Rollback(CommitWork& work, const PageHold& page) override {
    const IndexPage leaf(*page, page_size_);
    for (uint32_t i = 0; i < leaf.fan_out(); ++i) {
      const uint32_t number = leaf.Number(i);
      if (number != 0 && !IsCommitted(leaf.State(i)) && !work.is_held(number))
        work.free_at_end.push_back(number);
    }
    return 0;
  }

  bool FixStale(PageView page) const override {
    const IndexPage leaf(page, page_size_);
    bool has_changed = false;
    for (uint32_t i = 0; i < leaf.fan_out(); ++i) {
      const uint32_t number = leaf.Number(i);
      const uint8_t state = leaf.State(i);
      const bool is_stored = number != 0 && IsCommitted(state);
      if (is_stored ? state == EntryState::kStored : number == 0 && state == EntryState::kNone) continue;
      leaf.Set(i, is_stored ? number : 0, is_stored ? EntryState::kStored : EntryState::kNone);
      has_changed = true;
    }
    return has_changed;
  }

 private:
  static constexpr uint32_t kAllStored = 0xFFFFFFFF;
  static constexpr size_t kPagesAtOnce = 64;

  // Room that was asked for and never written to.
  static int WriteZeros(CommitWork& work, const PageHold& leaf, uint32_t entry) {
    const uint32_t number = leaf->Get<uint32_t>(IndexOffset::kEntries + 4 * entry);
    PageHold page;
    if (int error = VaultCacheNewPage(work.cache, number, &page)) return error;
    page->SetTypeByte((leaf->TypeByte() & PageType::kPlain) | PageType::kData);
    page->SetOwner(leaf.home());
    page->Set(DataOffset::kNumber, leaf->Get<uint32_t>(IndexOffset::kFirst) + entry);
    page->Set<uint8_t>(DataOffset::kGroup, 1);
    return 0;
  }

  // A page that the transaction has changed itself is its own affair.
  static int SettlePage(CommitWork& work, uint32_t number, bool stays) {
    if (work.is_held(number)) return 0;
    if (stays) return work.SetUse(number, {.committed = true});
    work.free_at_end.push_back(number);
    return work.SetUse(number, {.uncommitted = true});
  }
};

}  // namespace

void IndexPage::Set(uint32_t entry, uint32_t number, uint8_t state) const {
  const uint32_t shift = 4 * (entry % 8);
  page_.Set(NumberAt(entry), number);
  page_.Set(StateAt(entry), (States(entry) & ~(15u << shift)) | uint32_t{state} << shift);
}

uint8_t IndexPage::ChildType() const {
  return Level() == 0 ? PageType::kData : Level() == 1 ? PageType::kDataLeaf : PageType::kDataIndex;
}

std::unique_ptr<VaultPageTypeDescriptor> DescribeDataLeaves(uint32_t page_size) {
  return std::make_unique<LeafPages>(page_size);
}

std::unique_ptr<VaultPageTypeDescriptor> DescribeDataIndexes(uint32_t page_size) {
  return std::make_unique<IndexPages>(page_size);
}

}  // namespace tarn::vault
