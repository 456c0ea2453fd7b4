// What the transactions have to know of the contents of pages. The layers above, who own the page types, tell
// it through one descriptor for each type; a type without one needs nothing.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <set>
#include <vector>

#include "vault/pages/bitmap.h"
#include "vault/pages/page_cache.h"

namespace tarn::vault {

struct PageReference {
  uint32_t number = 0;
  uint8_t kind = 0;  // the page type that the page has to have, or a class of types
};

// A kind of reference from here on stands for several page types.
inline constexpr uint8_t kAnyDataPage = 16;  // data pages and both kinds of their index pages
bool IsOfKind(uint8_t page_type, uint8_t kind);

// A commit or rollback, as the handlers of page types see it.
struct CommitWork {
  VaultPageCache& cache;
  VaultBitmap& bitmap;
  bool is_replay = false;
  // Whether a running transaction has changed the page itself and will see to it.
  std::function<bool(uint32_t number)> is_held = {};
  std::vector<uint32_t> changed_pages = {};  // have to be written before the slot is cleared
  std::set<uint32_t> bitmap_pages = {};      // have to be written with the applied pages
  std::vector<uint32_t> new_data = {};     // pages that the journal says nothing of, and that it newly names
  std::vector<uint32_t> free_at_end = {};  // given back once no slot names the commit any more

  // Changes the use of a page, and remembers its bitmap page if the disk has to know.
  [[nodiscard]] int SetUse(uint32_t number, PageUse use);
  // Has the page written with the applied ones, before the slot is cleared.
  [[nodiscard]] int Write(const PageHold& page);
};

class VaultPageTypeDescriptor {
 public:
  virtual ~VaultPageTypeDescriptor() = default;

  // States in which a page's handler runs: bit s stands for state s.
  struct Masks {
    uint32_t pre_commit = 0;
    uint32_t commit = 0;
    uint32_t rollback = 0;
  };
  virtual Masks masks() const { return {}; }

  // Before anything is written for the commit: pages written past the journal have to reach the disk with it.
  [[nodiscard]] virtual int PreCommit(CommitWork&, const PageHold&) { return 0; }
  // While the slot names the commit. Everything that the page governs changes here, or the change is torn by a
  // crash; pages that it gives up go to `free_at_end`. Runs again when the commit is replayed.
  [[nodiscard]] virtual int Commit(CommitWork&, const PageHold&, uint8_t /*state*/) { return 0; }
  [[nodiscard]] virtual int Rollback(CommitWork&, const PageHold&) { return 0; }

  // Has a new page look as a commit leaves it, however much of that has happened already.
  virtual void Settle(PageView) const {}

  // The pages that a page refers to, and the places of the references in it.
  virtual std::vector<PageReference> ListReferences(PageView) const { return {}; }
  virtual bool FindReference(PageView, uint32_t /*number*/, uint8_t /*kind*/, uint32_t* /*position*/) const {
    return false;
  }
  virtual void ReplaceReference(PageView, uint32_t /*position*/, uint32_t /*from*/, uint32_t /*to*/) const {}

  // A page that an earlier mount left. What was committed has to stay as it is: a change made here is written in
  // place later, where a power cut can tear it. Tells whether it made one.
  virtual bool FixStale(PageView) const { return false; }
};

// By page type. The descriptors live as long as the container is open.
using PageTypes = std::array<VaultPageTypeDescriptor*, 16>;

// What every page of an earlier mount needs: working copies become empty, states are forgotten.
int FixStalePage(const PageTypes& types, uint32_t page_size, PageView page, PageCheck::Change* change);

}  // namespace tarn::vault
