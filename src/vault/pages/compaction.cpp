#include "vault/pages/compaction.h"

#include <algorithm>

#include "vault/errors.h"
#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

struct MoveDamage {
  enum : uint8_t { kModule = 29 };
  enum : uint16_t { kOwner = 1036, kReference = 1050 };
};

class Compaction {
 public:
  Compaction(VaultTxManager& manager, const CompactionRequest& request)
      : manager_(manager),
        request_(request),
        capacity_(VaultCacheCapacity(manager.cache)),
        next_(VaultBitmapCounts(manager.bitmap).total),
        top_(next_),
        free_place_(VaultBitmapCounts(manager.bitmap).first_page) {}

  [[nodiscard]] int Run() {
    if (int error = VaultTxManagerFinishCommits(manager_)) return error;
    // Only now, so that it includes what others have deleted before they had to wait.
    target_ = request_.target.value_or(VaultCompactionTarget(manager_.bitmap));
    while (!is_done_) {
      TxOwner tx;
      if (int error = VaultTxBeginInPause(manager_, &tx)) return error;
      const int error = MoveSome(*tx);
      if (int failed = VaultTxEnd(std::move(tx), error)) return failed;
    }
    if (int error = VaultTxManagerFinishCommits(manager_)) return error;
    uint32_t last = 0;
    if (int error = VaultBitmapFindLastUsed(manager_.bitmap, &last)) return error;
    const uint32_t count = std::max(last + 1, target_);
    if (count < VaultBitmapCounts(manager_.bitmap).total)
      if (int error = VaultBitmapResize(manager_.bitmap, count)) return error;
    if (is_cancelled_) return VaultError::kInterrupted;
    request_.progress.Tell(top_ - target_, top_ - target_);
    return 0;
  }

 private:
  // As many as the cache can hold with all that has to change for them.
  [[nodiscard]] int MoveSome(VaultTx& tx) {
    uint32_t held = 0;
    while (!is_done_ && held < capacity_ / 2) {
      uint32_t number = 0;
      if (int error = FindNext(&number)) return error;
      if (is_done_) return 0;
      if (int error = Move(tx, number, &held)) return error;
    }
    return 0;
  }

  // The highest page in use that has a free one below it.
  [[nodiscard]] int FindNext(uint32_t* number) {
    for (is_done_ = true; --next_ >= target_ && next_ > free_place_;) {
      PageUse use;
      if (VaultBitmapPageFor(manager_.bitmap, next_) == next_) continue;
      if (int error = VaultBitmapGetPageState(manager_.bitmap, next_, &use)) return error;
      if (use != PageUse{.committed = true}) continue;
      if (int error = FindPlace()) return error;
      if (free_place_ >= next_ || IsCancelled()) return 0;
      is_done_ = false;
      *number = next_;
      return 0;
    }
    return 0;
  }

  [[nodiscard]] int FindPlace() {
    const BitmapCounts counts = VaultBitmapCounts(manager_.bitmap);
    if (counts.free <= counts.reserve) free_place_ = next_;  // taking one would make the container longer
    while (free_place_ < next_) {
      PageUse use;
      if (VaultBitmapPageFor(manager_.bitmap, free_place_) != free_place_)
        if (int error = VaultBitmapGetPageState(manager_.bitmap, free_place_, &use)) return error;
      if (VaultBitmapPageFor(manager_.bitmap, free_place_) != free_place_ && use == PageUse{} &&
          !VaultBitmapKeeps(manager_.bitmap, free_place_))
        return 0;
      ++free_place_;
    }
    return 0;
  }

  bool IsCancelled() {
    if (!request_.progress.Tell(top_ - next_, top_ - target_)) is_cancelled_ = true;
    VaultTxManager::Lock lock(manager_.mutex);
    if (request_.yields && manager_.waits_to_begin > 0) is_cancelled_ = true;
    return is_cancelled_;
  }

  [[nodiscard]] int Move(VaultTx& tx, uint32_t number, uint32_t* held) {
    uint32_t position = 0;
    {
      PageHold page;
      if (int error = VaultTxGetPage(tx, number, &page)) return error;
      PageHold owner;
      if (int error = VaultTxGetPage(tx, page->Owner(), &owner)) return error;
      const VaultPageTypeDescriptor* type = manager_.settings.types[owner->Type()];
      if (type == nullptr || !type->FindReference(*owner, number, page->Type(), &position))
        return VaultTxReportDamage(tx, MoveDamage::kModule, MoveDamage::kOwner, number);
      if (int error = CheckReferences(tx, number, *page, held)) return error;
    }
    uint32_t place = 0;
    return VaultTxMovePage(tx, number, position, &place);
  }

  // The commit will name the new place in all of them.
  [[nodiscard]] int CheckReferences(VaultTx& tx, uint32_t number, PageView page, uint32_t* held) {
    const VaultPageTypeDescriptor* type = manager_.settings.types[page.Type()];
    *held += 2;
    if (type == nullptr) return 0;
    for (const PageReference& reference : type->ListReferences(page)) {
      PageHold below;
      if (int error = VaultTxGetPage(tx, reference.number, &below)) return error;
      if (below->Owner() != number || !IsOfKind(below->Type(), reference.kind))
        return VaultTxReportDamage(tx, MoveDamage::kModule, MoveDamage::kReference, reference.number);
      ++*held;
    }
    return 0;
  }

  VaultTxManager& manager_;
  const CompactionRequest& request_;
  const uint32_t capacity_;
  uint32_t target_ = 0;
  uint32_t next_;
  const uint32_t top_;
  uint32_t free_place_;
  bool is_done_ = false;
  bool is_cancelled_ = false;
};

}  // namespace

bool VaultMayShrink(const BitmapCounts& counts) {
  return counts.maximum > counts.minimum || (counts.maximum == 0 && counts.minimum == 0);
}

uint32_t VaultCompactionTarget(VaultBitmap& bitmap) {
  const BitmapCounts counts = VaultBitmapCounts(bitmap);
  uint32_t free = counts.free > counts.reserve ? counts.free - counts.reserve : 0;
  uint32_t last = counts.total - 1;
  for (;;) {  // whole groups go with the page that describes them
    const uint32_t in_group = last - VaultBitmapPageFor(bitmap, last);
    if (in_group > free || last <= in_group + 1) break;
    free -= in_group;
    last -= in_group + 1;
  }
  return std::max({counts.minimum, last - free + 1, counts.first_page + 2});
}

int VaultCompactTo(VaultTxManager& manager, const CompactionRequest& request) {
  if (manager.container.read_only()) return VaultError::kReadOnly;
  if (int error = VaultTxManagerPause(manager, request.yields)) return error;
  struct Pause {
    VaultTxManager& manager;
    ~Pause() { VaultTxManagerResume(manager); }
  } const pause{manager};
  return Compaction(manager, request).Run();
}

}  // namespace tarn::vault
