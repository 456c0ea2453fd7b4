// The pages that a transaction journaled, and what making them the container's contents takes. A commit does it
// once its slot is on the disk; recovery does the same from the slot alone, as often as it is interrupted.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "vault/pages/page_types.h"

namespace tarn::vault {

struct JournaledPage {
  uint32_t number = 0;
  uint8_t state = PageState::kNone;
  uint8_t type = PageType::kNone;
  uint32_t link = 0;  // of a copied page its copy, of a moved one its new location
};

// Tells the layers that keep page numbers in memory that a page has moved.
using PageMovedHook = std::function<void(uint8_t type, uint32_t from, uint32_t to)>;

// Has a page name this one as its owner.
[[nodiscard]] int NameOwner(CommitWork& work, uint32_t number, uint32_t owner);

// The pages that it changes are in `work`, for the caller to write.
[[nodiscard]] int ApplyJournal(CommitWork& work, const PageTypes& types,
                               const std::vector<JournaledPage>& pages, const PageMovedHook& moved);

}  // namespace tarn::vault
