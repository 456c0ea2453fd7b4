// A small structure in a container's pages that tells whether anything was lost: the root page lists groups, a
// group lists data pages, and each data page is full of one number. Every change is one transaction.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/pages/transaction.h"

namespace tarn::vault::test {

// What the data pages of each group hold.
using Forest = std::vector<std::vector<uint32_t>>;

// Behind what the root folder has in its page.
struct ListOffset {
  // Root and group pages share this layout, so one reader serves both: the count comes first, then
  // four bytes for each entry. Entry 2, the third one, is at kEntries + 8.
  enum : uint32_t { kCount = kPageHeaderSize + 128, kEntries = kCount + 4 };
};

// What the transactions must know of the lists to move the pages in them.
class ListPages : public VaultPageTypeDescriptor {
 public:
  // The type is that of the pages a list names, not of the list page itself.
  explicit ListPages(uint8_t entry_type) : entry_type_(entry_type) {}

  std::vector<PageReference> ListReferences(PageView page) const override {
    std::vector<PageReference> references;
    for (uint32_t i = 0; i < Count(page); ++i)
      references.push_back({page.Get<uint32_t>(ListOffset::kEntries + 4 * i), entry_type_});
    return references;
  }
  // On success the position is the entry's index, which ReplaceReference takes back. The type
  // isn't compared, because all entries of one list have the same.
  bool FindReference(PageView page, uint32_t number, uint8_t, uint32_t* position) const override {
    for (*position = 0; *position < Count(page); ++*position)
      if (page.Get<uint32_t>(ListOffset::kEntries + 4 * *position) == number) return true;
    return false;
  }
  void ReplaceReference(PageView page, uint32_t position, uint32_t, uint32_t to) const override {
    page.Set(ListOffset::kEntries + 4 * position, to);
  }

 private:
  // What any page can hold, should the count be wrong.
  static uint32_t Count(PageView page) {
    // Taken from the smallest page size, so the loops above stay inside a page of whatever size.
    // There is no way to return an error from here, so a wrong count is cut down instead.
    constexpr uint32_t kMost = (kSmallestPage - ListOffset::kEntries) / 4;
    return std::min(page.Get<uint32_t>(ListOffset::kCount), kMost);
  }

  const uint8_t entry_type_;
};

inline PageTypes ForestPageTypes() {
  // The table holds bare pointers to these, so they must live on after the function returns. Page
  // types without a descriptor stay null, which Move checks for.
  static ListPages root(PageType::kValueChain);
  static ListPages group(PageType::kData);
  PageTypes types = {};
  types[PageType::kRecords] = &root;
  types[PageType::kValueChain] = &group;
  return types;
}

// Add, Write and Remove are one transaction each; their counterparts ending in "In" work in a
// transaction of the caller, so that several changes can share one. An error halfway isn't undone
// here: the caller has to end the transaction with it. The handle must outlive the forest.
class PageForest {
 public:
  explicit PageForest(VaultHandle& handle)
      : handle_(handle), page_size_(handle.mount->container->page_size()) {}

  // List takes a larger count for damage. Append doesn't look at this limit, so whoever adds
  // entries has to stay within it.
  uint32_t MostEntries() const { return (page_size_ - kEntries) / 4; }

  int AddGroup() {
    return Run([this](VaultTx& tx) {
      PageHold root;
      if (int error = Change(tx, RootPage(handle_), &root)) return error;
      PageHold group;
      if (int error = VaultTxNewPage(tx, PageType::kValueChain, &group)) return error;
      // The owner leads from a page back to the list that names it, and Move relies on it to find
      // the entry. The group's count isn't set, so an empty group depends on a new page having
      // zero there.
      group->SetOwner(root.home());
      Append(*root, group.number());
      return 0;
    });
  }

  // Adds that many pages with this number in them.
  int Add(uint32_t group, uint32_t value, uint32_t count = 1) {
    return Run([=, this](VaultTx& tx) { return AddIn(tx, group, value, count); });
  }

  int AddIn(VaultTx& tx, uint32_t group, uint32_t value, uint32_t count) {
    PageHold list;
    if (int error = ChangeGroup(tx, group, &list)) return error;
    for (uint32_t i = 0; i < count; ++i) {
      PageHold page;
      if (int error = VaultTxNewPage(tx, PageType::kData, &page)) return error;
      page->SetOwner(list.home());
      Fill(*page, value);
      Append(*list, page.number());
    }
    return 0;
  }

  // Writes the number into the pages [first, first + count) of a group.
  int Write(uint32_t group, uint32_t first, uint32_t count, uint32_t value) {
    return Run([=, this](VaultTx& tx) { return WriteIn(tx, group, first, count, value); });
  }

  int WriteIn(VaultTx& tx, uint32_t group, uint32_t first, uint32_t count, uint32_t value) {
    std::vector<uint32_t> pages;
    if (int error = ListGroup(tx, group, &pages)) return error;
    // Checked before the first page changes, so a range that doesn't fit leaves the group as it
    // was. With four pages, first 3 and count 1 pass, while first 3 and count 2 give 5 and fail.
    if (first + count > pages.size()) return VaultError::kCorrupted;
    for (uint32_t i = first; i < first + count; ++i) {
      PageHold page;
      if (int error = Change(tx, pages.at(i), &page)) return error;
      Fill(*page, value);
    }
    return 0;
  }

  int IncrementIn(VaultTx& tx, uint32_t group, uint32_t index) {
    std::vector<uint32_t> pages;
    if (int error = ListGroup(tx, group, &pages)) return error;
    PageHold page;
    if (int error = Change(tx, pages.at(index), &page)) return error;
    // Any word would do, as the whole page has the same number. It is read after the page was
    // acquired for changing, so the new number builds on what this transaction holds.
    Fill(*page, page->Get<uint32_t>(kEntries) + 1);
    return 0;
  }

  // Frees the last pages of a group.
  int Remove(uint32_t group, uint32_t count) {
    return Run([=, this](VaultTx& tx) { return RemoveIn(tx, group, count); });
  }

  int RemoveIn(VaultTx& tx, uint32_t group, uint32_t count) {
    PageHold list;
    if (int error = ChangeGroup(tx, group, &list)) return error;
    for (uint32_t i = 0; i < count; ++i) {
      // Takes entries from the end, so the others keep their index. With five entries the page at
      // index 4 is freed and the count becomes 4; the old entry stays behind the count until
      // Append overwrites it. The caller asks for no more pages than the group has.
      uint32_t last = list->Get<uint32_t>(kCount) - 1;
      PageHold page;
      if (int error =
              VaultTxAcquirePage(tx, list->Get<uint32_t>(kEntries + 4 * last), PageAccess::kChange, &page))
        return error;
      if (int error = VaultTxFreePage(tx, std::move(page))) return error;
      list->Set(kCount, last);
    }
    return 0;
  }

  // Moves the highest pages into the free ones below, and cuts off what is then free at the end.
  int Compact(uint32_t most_pages) {
    VaultMount& mount = *handle_.mount;
    // Finished commits can still hold pages. Ending them first lets MoveDown see those places as
    // free.
    if (int error = VaultTxManagerFinishCommits(*mount.transactions)) return error;
    if (int error = Run([&](VaultTx& tx) { return MoveDown(tx, most_pages); })) return error;
    uint32_t last = 0;
    if (int error = VaultBitmapFindLastUsed(*mount.bitmap, &last)) return error;
    // Page numbers start at 0: if page 11 is the last in use, 12 pages remain.
    return VaultBitmapResize(*mount.bitmap, last + 1);
  }

  // Reads everything and checks that the bitmap agrees with it: no page lost, none in use that nothing names.
  int Read(Forest* forest, std::string* fault) {
    // No list names the root, so it is put in by hand. An entry that points back to it then counts
    // as used twice.
    std::set<uint32_t> used{RootPage(handle_)};
    TxOwner tx;
    if (int error = VaultTxBegin(*handle_.mount->transactions, &tx)) return error;
    std::vector<uint32_t> groups;
    if (int error = List(*tx, RootPage(handle_), &groups)) return error;
    forest->clear();
    for (uint32_t group : groups) {
      std::vector<uint32_t> pages;
      if (int error = List(*tx, group, &pages)) return error;
      // Damage goes into the fault and reading continues, so the last fault found is the one
      // reported. The return value is for pages that can't be read. Without damage the string
      // isn't touched, so the caller passes an empty one.
      if (!used.insert(group).second) *fault = "a group page is used twice";
      forest->emplace_back();
      for (uint32_t number : pages) {
        PageHold page;
        if (int error = VaultTxAcquirePage(*tx, number, PageAccess::kRead, &page)) return error;
        if (!used.insert(number).second) *fault = "page " + std::to_string(number) + " is used twice";
        if (!IsFull(*page)) *fault = "page " + std::to_string(number) + " is mixed";
        forest->back().push_back(page->Get<uint32_t>(kEntries));
      }
    }
    return 0;
  }

  // Only when no commit waits for its end: compares the bitmap with what is reachable.
  int CheckBitmap(std::string* fault) {
    std::set<uint32_t> used{RootPage(handle_)};
    TxOwner tx;
    if (int error = VaultTxBegin(*handle_.mount->transactions, &tx)) return error;
    std::vector<uint32_t> groups;
    if (int error = List(*tx, RootPage(handle_), &groups)) return error;
    for (uint32_t group : groups) {
      std::vector<uint32_t> pages;
      if (int error = List(*tx, group, &pages)) return error;
      used.insert(group);
      used.insert(pages.begin(), pages.end());
    }
    VaultBitmap& bitmap = *handle_.mount->bitmap;
    const BitmapCounts counts = VaultBitmapCounts(bitmap);
    uint32_t free = 0;
    for (uint32_t number = counts.first_page + 1; number < counts.total; ++number) {
      // A bitmap page is its own bitmap page. It has no state to ask for, and no list names it.
      if (VaultBitmapPageFor(bitmap, number) == number) continue;
      PageUse use;
      if (int error = VaultBitmapGetPageState(bitmap, number, &use)) return error;
      free += use == PageUse{};
      // A page that is named must be committed and nothing else, and any other must be entirely
      // free. A commit that still waits would leave pages in states between these.
      if (use != PageUse{.committed = used.contains(number)})
        *fault =
            "page " + std::to_string(number) + (use.committed ? " is leaked" : " is named but not in use");
    }
    // The bitmap keeps a running count; this compares it with the pages just counted one by one.
    if (free != counts.free)
      *fault = "the free pages are " + std::to_string(free) + ", not " + std::to_string(counts.free);
    return 0;
  }

 private:
  static constexpr uint32_t kCount = ListOffset::kCount;
  static constexpr uint32_t kEntries = ListOffset::kEntries;

  // Two positions approach each other: one goes down over pages in use, the other up over free
  // places. With 5 and 7 free and 11 and 12 in use, 12 is matched with 5 and 11 with 7. Starting
  // at the root keeps the root itself where it is.
  int MoveDown(VaultTx& tx, uint32_t most_pages) {
    VaultBitmap& bitmap = *handle_.mount->bitmap;
    const uint32_t total = VaultBitmapCounts(bitmap).total;
    uint32_t free_place = RootPage(handle_);
    for (uint32_t number = total - 1; most_pages > 0 && number > free_place; --number) {
      PageUse use;
      if (VaultBitmapPageFor(bitmap, number) == number) continue;
      if (int error = VaultBitmapGetPageState(bitmap, number, &use)) return error;
      if (use != PageUse{.committed = true}) continue;
      // The start value only has to differ from a free page. Skipping a bitmap page tests the
      // state from before again, which wasn't free, so the search continues. The place found isn't
      // handed to Move; it proves that there is room below.
      for (use = {true, true}; use != PageUse{} && ++free_place < number;) {
        if (VaultBitmapPageFor(bitmap, free_place) == free_place) continue;
        if (int error = VaultBitmapGetPageState(bitmap, free_place, &use)) return error;
      }
      if (free_place >= number) return 0;
      if (int error = Move(tx, number)) return error;
      --most_pages;
    }
    return 0;
  }

  int Move(VaultTx& tx, uint32_t number) {
    PageHold page;
    if (int error = VaultTxGetPage(tx, number, &page)) return error;
    PageHold owner;
    if (int error = VaultTxGetPage(tx, page->Owner(), &owner)) return error;
    uint32_t position = 0;
    // The owner's type decides how its references are laid out. An owner without a descriptor, or
    // one that doesn't name this page, means that the two disagree.
    const VaultPageTypeDescriptor* type = handle_.page_types[owner->Type()];
    if (type == nullptr || !type->FindReference(*owner, number, page->Type(), &position))
      return VaultError::kCorrupted;
    // From here on the number and the position are enough, so both holds are given back before the
    // transaction moves the page.
    page.Release();
    owner.Release();
    uint32_t place = 0;
    return VaultTxMovePage(tx, number, position, &place);
  }

  int Run(const std::function<int(VaultTx&)>& work) { return VaultRunInTransaction(handle_, work); }

  // Making a page writable takes the hold by pointer and may put another page into it. Callers
  // therefore write through the hold and don't go back to the number they passed.
  static int Change(VaultTx& tx, uint32_t number, PageHold* page) {
    if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, page)) return error;
    return VaultTxMakeWritable(tx, page);
  }

  // The group is an index into the root's list, not a page number. The root is only read, so
  // changing a group doesn't claim the root for a change.
  int ChangeGroup(VaultTx& tx, uint32_t group, PageHold* page) {
    std::vector<uint32_t> groups;
    if (int error = List(tx, RootPage(handle_), &groups)) return error;
    return group < groups.size() ? Change(tx, groups[group], page) : int{VaultError::kCorrupted};
  }

  int ListGroup(VaultTx& tx, uint32_t group, std::vector<uint32_t>* pages) {
    std::vector<uint32_t> groups;
    if (int error = List(tx, RootPage(handle_), &groups)) return error;
    return group < groups.size() ? List(tx, groups[group], pages) : int{VaultError::kCorrupted};
  }

  int List(VaultTx& tx, uint32_t number, std::vector<uint32_t>* entries) {
    PageHold page;
    if (int error = VaultTxAcquirePage(tx, number, PageAccess::kRead, &page)) return error;
    uint32_t count = page->Get<uint32_t>(kCount);
    // Comes before the loop, so a damaged count can't lead it past the end of the page.
    if (count > MostEntries()) return VaultError::kCorrupted;
    entries->clear();
    for (uint32_t i = 0; i < count; ++i) entries->push_back(page->Get<uint32_t>(kEntries + 4 * i));
    return 0;
  }

  static void Append(PageView list, uint32_t entry) {
    uint32_t count = list.Get<uint32_t>(kCount);
    list.Set(kEntries + 4 * count, entry);
    list.Set(kCount, count + 1);
  }

  // Starts right behind the header, so the bytes where a list would have its count are filled too.
  // IsFull goes over the same range, and a page made of two different writes shows as mixed.
  void Fill(PageView page, uint32_t value) const {
    for (uint32_t at = kPageHeaderSize; at < page_size_; at += 4) page.Set(at, value);
  }

  bool IsFull(PageView page) const {
    for (uint32_t at = kPageHeaderSize; at < page_size_; at += 4)
      if (page.Get<uint32_t>(at) != page.Get<uint32_t>(kPageHeaderSize)) return false;
    return true;
  }

  VaultHandle& handle_;
  const uint32_t page_size_;
};

}  // namespace tarn::vault::test
