// What a seal (base/seal.h) says of a page.
#pragma once

#include <cstdint>

#include "vault/pages/page_types.h"

namespace tarn::vault {

// Of a journaled page as it was written; and whether a page is still that, but for what its own commit makes of it.
uint32_t JournaledChecksum(const PageTypes& types, PageView page, uint32_t page_size);
bool MatchesJournaled(const PageTypes& types, PageView page, uint32_t page_size, uint32_t checksum);

// Of a data page, without what a later commit that frees it notes in its header long before it counts.
uint32_t DataChecksum(PageView page, uint32_t page_size);
bool MatchesData(PageView page, uint32_t page_size, uint32_t checksum);

}  // namespace tarn::vault
