// A string of bytes of any length in linked pages: the records of an entry, the rest of a long name, a link's
// target. Every page but the last is full. The first one names its owner, the others the page before them.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "vault/pages/transaction.h"

namespace tarn::vault {

struct ChainOffset {
  enum : uint32_t { kUsed = 28, kFirstRecord = 30, kBytes = kPageHeaderSize };
};

struct PageChain {
  uint8_t type = PageType::kNone;  // the whole type byte; pages are checked for its low bits
  uint32_t owner = 0;              // 0 = not checked
  uint32_t first = 0;              // 0 = no page yet
};

// Called for each page of a chain that is written, with its place in the chain. A page that it wants to change
// further is writable if `is_written`.
using ChainPageHook = std::function<int(PageHold& page, uint32_t index, bool is_written)>;

// Makes the chain hold exactly these bytes. Pages that hold theirs already are left alone; without bytes the chain
// ends. The length of a page's part is rounded up to the granularity.
[[nodiscard]] int VaultChainWrite(VaultTx& tx, PageChain* chain, std::span<const uint8_t> bytes,
                                  uint32_t granularity = 1, const ChainPageHook& placed = {});

// Puts the chain's bytes behind those in the buffer, and their pages' numbers into the list if there is one.
[[nodiscard]] int VaultChainRead(VaultTx& tx, const PageChain& chain, std::vector<uint8_t>* bytes,
                                 std::vector<uint32_t>* pages = nullptr);

[[nodiscard]] int VaultChainFree(VaultTx& tx, PageChain* chain);

// Reads one page of a chain. `before` is the page before it, or the owner for the first one; 0 is not checked.
[[nodiscard]] int VaultChainReadPage(VaultTx& tx, uint8_t type, uint32_t before, uint32_t number,
                                     PageHold* page);

}  // namespace tarn::vault
