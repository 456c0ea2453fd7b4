// The seal of a small commit. Its journaled pages and the seal, which says how each of them looks, reach the disk by one
// barrier, in any order: after a crash the pages tell whether the commit had come that far.
//
// Sealed commits come one after another. The next one's seal stands beside the last one's, and takes the place of the one
// before that. So of two seals only the newer may never have counted. When the pages of the older one don't match it, the
// newer one counts and has changed them: that happens only when all that the older one did is in place.
#pragma once

#include <cstdint>
#include <vector>

#include "vault/base/header_page.h"

namespace tarn::vault {

struct SealedPage {
  uint32_t number = 0;
  uint32_t checksum = 0;
};

struct Seal {
  uint64_t number = 0;     // of the commit, from 1 since the container was opened
  uint32_t journaled = 0;  // the first of the pages; the others are data that these newly name
  std::vector<SealedPage> pages;
};

inline constexpr uint32_t kSealHeaderSize = 24;
inline constexpr size_t kMostSealedPages = (kSealSize - kSealHeaderSize) / 8;

// Where it lies in the header page.
uint32_t SealPlace(uint64_t number);
void StoreSeal(const Seal& seal, HeaderPage* header);

// Those that are whole and may be needed, the older one first.
std::vector<Seal> ReadSeals(const HeaderPage& header);
bool HoldsSeals(const HeaderPage& header);  // of any kind

}  // namespace tarn::vault
