/*
 * Keeps a string of bytes in singly linked pages that are changed through a transaction. Writing
 * walks the old pages and the new bytes side by side: matching pages stay untouched, others are
 * rewritten, new ones are appended when the old run out, and old ones left over are cut off and
 * freed. Every walk hands the page it came from to VaultChainReadPage, which checks owner, type
 * and fill before the link is followed. Writing and freeing change `first` in the caller's
 * PageChain, so whoever stores that has to store it again afterwards.
 */
#include "vault/pages/page_chain.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

// `kLength` stands for a fill that doesn't suit the link as well as for an empty or odd one in a
// name chain.
struct ChainDamage {
  enum : uint8_t { kModule = 15 };
  enum : uint16_t { kOwner = 42, kType = 48, kLength = 56, kLoop = 57 };
};

uint32_t PageBytes(const VaultTx& tx) {
  return VaultTxPageSize(tx) - kPageHeaderSize;
}

// With `before` 0 the page becomes the chain's first and names its owner. Otherwise it names the
// page before it, whose link is then set to it.
int AppendPage(VaultTx& tx, PageChain* chain, uint32_t before, PageHold* page) {
  if (int error = VaultTxNewPage(tx, chain->type, page)) return error;
  (*page)->SetOwner(before != 0 ? before : chain->owner);
  const uint32_t number = page->number();
  if (before == 0) {
    chain->first = number;
    return 0;
  }
  PageHold last;
  if (int error = VaultTxChangePage(tx, before, &last)) return error;
  last->Set(PageOffset::kNext, number);
  return 0;
}

int FreeFrom(VaultTx& tx, uint8_t type, uint32_t before, uint32_t number) {
  while (number != 0) {
    PageHold page;
    if (int error = VaultChainReadPage(tx, type, before, number, &page)) return error;
    // Taken before the page is freed, since nothing else leads to the rest of the chain.
    const uint32_t next = page->Get<uint32_t>(PageOffset::kNext);
    page.Release();
    if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, &page)) return error;
    if (int error = VaultTxFreePage(tx, std::move(page))) return error;
    before = number;
    number = next;
  }
  return 0;
}

bool Holds(const PageHold& page, std::span<const uint8_t> bytes, uint32_t used) {
  return page->Get<uint16_t>(ChainOffset::kUsed) == used &&
         std::memcmp(page->bytes() + ChainOffset::kBytes, bytes.data(), bytes.size()) == 0;
}

}  // namespace

int VaultChainReadPage(VaultTx& tx, uint8_t type, uint32_t before, uint32_t number, PageHold* page) {
  if (int error = VaultTxAcquirePage(tx, number, PageAccess::kRead, page)) return error;
  const uint32_t used = (*page)->Get<uint16_t>(ChainOffset::kUsed);
  const uint32_t next = (*page)->Get<uint32_t>(PageOffset::kNext);
  const uint32_t most = PageBytes(tx);
  uint16_t fault = 0;
  if (before != 0 && VaultTxPageOwner(tx, *page) != before) fault = ChainDamage::kOwner;
  if (fault == 0 && (*page)->Type() != (type & PageType::kMask)) fault = ChainDamage::kType;
  // Only a full page may have a successor. With room for 4000 bytes, 4000 used go with any link,
  // 3999 only with link 0, and 4001 are refused.
  if (fault == 0 && used != most && (used > most || next != 0)) fault = ChainDamage::kLength;
  // A name would compare as shorter than itself, and a listing never get past it.
  if (fault == 0 && type == PageType::kNameChain && (used == 0 || used % 2 != 0))
    fault = ChainDamage::kLength;
  if (fault == 0) return 0;
  page->Release();
  return VaultTxReportDamage(tx, ChainDamage::kModule, fault, number);
}

int VaultChainWrite(VaultTx& tx, PageChain* chain, std::span<const uint8_t> bytes, uint32_t granularity,
                    const ChainPageHook& placed) {
  uint32_t number = chain->first;
  uint32_t before = 0;
  for (uint32_t index = 0; !bytes.empty(); ++index) {
    PageHold page;
    bool is_written = number == 0;
    if (is_written) {
      if (int error = AppendPage(tx, chain, before, &page)) return error;
      number = page.number();
    } else if (int error =
                   VaultChainReadPage(tx, chain->type, before != 0 ? before : chain->owner, number, &page)) {
      return error;
    }
    const uint32_t next = page->Get<uint32_t>(PageOffset::kNext);
    const std::span<const uint8_t> part = bytes.first(std::min<size_t>(bytes.size(), PageBytes(tx)));
    // With a granularity of 8, 13 bytes count as (13 + 7) / 8 * 8 = 16. The granularity must not
    // be 0 and has to divide a page's room, or a full page would round up past it and be refused
    // when read.
    const uint32_t used = static_cast<uint32_t>((part.size() + granularity - 1) / granularity * granularity);
    if (!is_written && !Holds(page, part, used)) {
      page.Release();
      if (int error = VaultTxChangePage(tx, number, &page)) return error;
      is_written = true;
    }
    if (is_written) {
      uint8_t* to = page->bytes() + ChainOffset::kBytes;
      std::memcpy(to, part.data(), part.size());
      // The padding counted in `used` thus reads as zeros, and nothing of a longer earlier part
      // stays behind.
      std::memset(to + part.size(), 0, PageBytes(tx) - part.size());
      page->Set(ChainOffset::kUsed, static_cast<uint16_t>(used));
    }
    if (placed)
      if (int error = placed(page, index, is_written)) return error;
    page.Release();
    bytes = bytes.subspan(part.size());
    before = number;
    number = next;
  }
  // All bytes are placed, and `number` is the first old page that they didn't need.
  if (number == 0) return 0;
  if (before == 0) {
    chain->first = 0;
  } else {
    PageHold last;
    if (int error = VaultTxChangePage(tx, before, &last)) return error;
    // The last page may be partly filled now, which VaultChainReadPage refuses as long as a link
    // follows.
    last->Set(PageOffset::kNext, uint32_t{0});
  }
  return FreeFrom(tx, chain->type, before != 0 ? before : chain->owner, number);
}

int VaultChainRead(VaultTx& tx, const PageChain& chain, std::vector<uint8_t>* bytes,
                   std::vector<uint32_t>* pages) {
  uint32_t before = chain.owner;
  for (uint32_t number = chain.first; number != 0;) {
    PageHold page;
    if (int error = VaultChainReadPage(tx, chain.type, before, number, &page)) return error;
    const uint8_t* from = page->bytes() + ChainOffset::kBytes;
    // This is the rounded length: 13 bytes written with a granularity of 8 come back as 16. After
    // an error, the parts of earlier pages stay in the buffer.
    bytes->insert(bytes->end(), from, from + page->Get<uint16_t>(ChainOffset::kUsed));
    if (pages != nullptr) pages->push_back(number);
    before = number;
    number = page->Get<uint32_t>(PageOffset::kNext);
    // Only the first page can come again: every other one names a single page before it.
    if (number == chain.first)
      return VaultTxReportDamage(tx, ChainDamage::kModule, ChainDamage::kLoop, number);
  }
  return 0;
}

int VaultChainFree(VaultTx& tx, PageChain* chain) {
  // The chain is empty from here on, even if freeing fails halfway.
  const uint32_t first = std::exchange(chain->first, 0);
  return FreeFrom(tx, chain->type, chain->owner, first);
}

}  // namespace tarn::vault
