/*
 * Turns the pages that a transaction journaled into the container's contents. ApplyJournal builds
 * an Apply for a single run, which first collects where pages moved and then walks the journal in
 * order: a page gets new use bits or the contents of its copy, then, if it moved, corrected
 * references, and last its type's handler. A replay adds a second walk that renews owners. Changed
 * pages go to CommitWork, and the first error ends the run with the earlier changes left there.
 */
#include "vault/pages/apply.h"

#include <unordered_map>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

struct OwnerDamage {
  enum : uint8_t { kModule = 28 };
  enum : uint16_t { kWrongType = 1124 };
};

class Apply {
 public:
  Apply(CommitWork& work, const PageTypes& types, const std::vector<JournaledPage>& pages,
        const PageMovedHook& moved)
      : work_(work), types_(types), pages_(pages), moved_hook_(moved) {
    // Both maps are complete before the first page is applied, so a page finds the new place of an
    // owner or child that comes later in the journal.
    for (const JournaledPage& page : pages)
      if (page.state == PageState::kMovedFrom) new_place_[page.number] = page.link;
    for (auto [from, to] : new_place_) old_place_[to] = from;
  }

  [[nodiscard]] int Run() {
    for (const JournaledPage& page : pages_)
      if (int error = ApplyPage(page)) return error;
    // A second walk, since Adopt reads the references out of the home page, which has them only
    // once CopyHome has run.
    for (const JournaledPage& page : pages_)
      if (work_.is_replay && (page.state == PageState::kNew || page.state == PageState::kCopied))
        if (int error = Adopt(page.number)) return error;
    return 0;
  }

 private:
  [[nodiscard]] int ApplyPage(const JournaledPage& page) {
    int error = 0;
    // A freed page becomes uncommitted, not free, so that it isn't given out while the commit is
    // still being applied.
    if (IsFreedByCommit(page.state))
      error = work_.SetUse(page.number, {.uncommitted = true});
    else if (page.state == PageState::kCopied)
      error = CopyHome(page);
    else
      error = work_.SetUse(page.number, {.committed = true});
    if (error == 0 && page.state == PageState::kMovedTo) error = Redirect(page.number);
    return error != 0 ? error : RunHandler(page);
  }

  // The home may be in a journal itself, if the transaction before has made it: a replay has to find its way.
  [[nodiscard]] int CopyHome(const JournaledPage& page) {
    PageHold home;
    PageHold copy;
    if (int error = VaultCacheGetPage(work_.cache, page.number, &home)) return error;
    if (int error = VaultCacheGetPage(work_.cache, page.link, &copy)) return error;
    if (int error = VaultCacheCopyPage(home, copy)) return error;
    return work_.Write(home);
  }

  // Everything that names the old place names the new one, and what the page refers to has the new owner.
  [[nodiscard]] int Redirect(uint32_t number) {
    auto old_place = old_place_.find(number);
    if (old_place == old_place_.end()) return VaultError::kCorrupted;
    PageHold page;
    if (int error = VaultCacheGetPage(work_.cache, number, &page)) return error;
    if (int error = ReplaceInOwner(*page, old_place->second, number)) return error;
    if (moved_hook_) moved_hook_(page->Type(), old_place->second, number);
    const VaultPageTypeDescriptor* type = types_[page->Type()];
    if (type == nullptr) return 0;
    for (const PageReference& reference : type->ListReferences(*page))
      if (int error = SetOwner(reference, number)) return error;
    return 0;
  }

  // Works whichever of the two comes first in the journal. Say page 40 moves to 12 and its owner
  // 50 to 13. If 12 is applied first, CurrentPlace turns owner 50 into 13, where 40 is replaced
  // with 12. If 13 is first, SetOwner has already put 13 into page 12, and CurrentPlace leaves it
  // as it is.
  [[nodiscard]] int ReplaceInOwner(PageView page, uint32_t from, uint32_t to) {
    PageHold owner;
    if (int error = VaultCacheGetPage(work_.cache, CurrentPlace(page.Owner()), &owner)) return error;
    const VaultPageTypeDescriptor* type = types_[owner->Type()];
    if (type == nullptr) return VaultError::kCorrupted;
    // The position is stored one-based: 5 stands for reference 4.
    type->ReplaceReference(*owner, page.Get<uint16_t>(PageOffset::kPosition) - 1u, from, to);
    if (int error = VaultCacheMarkUsedDirty(owner)) return error;
    return work_.Write(owner);
  }

  // The commit knew which of them had another owner; a replay asks all.
  [[nodiscard]] int Adopt(uint32_t number) {
    // The references outlive the hold: the page is let go before NameOwner fetches the others.
    std::vector<PageReference> references;
    {
      PageHold page;
      if (int error = VaultCacheGetPage(work_.cache, number, &page)) return error;
      const VaultPageTypeDescriptor* type = types_[page->Type()];
      if (type == nullptr || page->Get<uint16_t>(PageOffset::kPosition) != kAdoptsPages) return 0;
      references = type->ListReferences(*page);
    }
    for (const PageReference& reference : references)
      if (int error = NameOwner(work_, reference.number, number)) return error;
    return 0;
  }

  [[nodiscard]] int SetOwner(const PageReference& reference, uint32_t owner) {
    PageHold page;
    if (int error = VaultCacheGetPage(work_.cache, CurrentPlace(reference.number), &page)) return error;
    // Checked before the header changes, so a reference that leads to a page of the wrong kind
    // overwrites nothing.
    if (!IsOfKind(page->Type(), reference.kind))
      return VaultBitmapContainer(work_.bitmap)
          .ReportDamage(OwnerDamage::kModule, OwnerDamage::kWrongType, page.number());
    page->SetOwner(owner);
    if (int error = VaultCacheMarkRangeDirty(page, 0, kPageHeaderSize)) return error;
    return work_.Write(page);
  }

  [[nodiscard]] int RunHandler(const JournaledPage& journaled) {
    VaultPageTypeDescriptor* type = types_[journaled.type & PageType::kMask];
    // The mask has a bit for each state: state 3 asks for bit 3. The journaled type decides, so a
    // page that no handler wants isn't fetched.
    if (type == nullptr || (type->masks().commit >> journaled.state & 1) == 0) return 0;
    PageHold page;
    if (int error = VaultCacheGetPage(work_.cache, journaled.number, &page)) return error;
    if (int error = type->Commit(work_, page, journaled.state)) return error;
    return work_.Write(page);
  }

  uint32_t CurrentPlace(uint32_t number) const {
    auto moved = new_place_.find(number);
    return moved == new_place_.end() ? number : moved->second;
  }

  CommitWork& work_;
  const PageTypes& types_;
  const std::vector<JournaledPage>& pages_;
  const PageMovedHook& moved_hook_;
  std::unordered_map<uint32_t, uint32_t> new_place_;
  std::unordered_map<uint32_t, uint32_t> old_place_;
};

}  // namespace

// Marks only the header dirty, since nothing else changes. Unlike SetOwner it takes the number as
// it is, with no look at moves or kinds.
int NameOwner(CommitWork& work, uint32_t number, uint32_t owner) {
  PageHold page;
  if (int error = VaultCacheGetPage(work.cache, number, &page)) return error;
  page->SetOwner(owner);
  if (int error = VaultCacheMarkRangeDirty(page, 0, kPageHeaderSize)) return error;
  return work.Write(page);
}

int ApplyJournal(CommitWork& work, const PageTypes& types, const std::vector<JournaledPage>& pages,
                 const PageMovedHook& moved) {
  return Apply(work, types, pages, moved).Run();
}

}  // namespace tarn::vault
