// The pages of one file's data, by their number in it. A file of one page has no index: its root is that page.
//
// Changes belong to the transaction; whoever ends it well stores root and counts in the entry's records.
#pragma once

#include <cstdint>
#include <span>

#include "vault/data/data_pages.h"
#include "vault/data/known_places.h"
#include "vault/pages/transaction.h"

namespace tarn::vault {

struct DataIndex {
  uint32_t root = 0;       // 0 = no pages
  uint32_t pages = 0;      // that the file counts
  uint32_t held = 0;       // and that it has: the others are holes
  uint32_t owner = 0;      // the record page that names the root, as far as it is known
  bool plain = false;      // never encrypted with the container
  bool journaled = false;  // the data goes through the journal, too

  bool operator==(const DataIndex&) const = default;
};

// New pages are there, and read as zeros; those before `first_needed` are holes, unless that is too far away. After an error
// the file has as many pages as before.
[[nodiscard]] int VaultDataSetSize(VaultTx& tx, DataIndex* index, uint32_t page_count,
                                   uint32_t first_needed = 0);

// No page where the file has a hole.
[[nodiscard]] int VaultDataMapPage(VaultTx& tx, const DataIndex& index, uint32_t number, PageHold* page);

// Reads past the cache what lies side by side in the container from there on. Nothing where a page has to come from the
// cache, or is missing. `places` learns what could be read.
[[nodiscard]] int VaultDataReadPast(VaultTx& tx, const DataIndex& index, uint64_t offset,
                                    std::span<uint8_t> out, size_t* count, KnownPlaces* places);

struct DataPage {
  std::span<const uint8_t> bytes = {};  // the rest of the page is zeros
  uint32_t used = 0;                    // how many of them count; 0 = all
  uint8_t method = 0;                   // how the group that begins here is compressed
  uint8_t group = 1;                    // the pages that its bytes are worth
};
[[nodiscard]] int VaultDataWritePage(VaultTx& tx, DataIndex* index, uint32_t number, const DataPage& data);

// Makes a hole; not of the first page.
[[nodiscard]] int VaultDataDropPage(VaultTx& tx, DataIndex* index, uint32_t number);

}  // namespace tarn::vault
