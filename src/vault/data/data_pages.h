// How the data of a file lies in pages. Data pages are numbered within their file; index pages map the numbers to
// pages of the container, many to a page, in as many levels as it takes.
//
// An index page is journaled, the data pages that it newly names need not be: they are written before the journal,
// become part of the container with the index page, and are free again if that never happens. A data page that was
// committed is never changed in place, so a power cut can't tear it.
#pragma once

#include <memory>

#include "vault/pages/page_types.h"

namespace tarn::vault {

struct DataOffset {
  enum : uint32_t { kNumber = 24, kMethod = 28, kGroup = 29, kUsed = 30, kBytes = kPageHeaderSize };
};
constexpr uint32_t DataBytes(uint32_t page_size) {
  return page_size - kPageHeaderSize;
}

struct IndexOffset {
  enum : uint32_t { kFirst = 24, kLevel = 28, kUsed = 30, kEntries = kPageHeaderSize };
};
constexpr uint32_t IndexFanOut(uint32_t page_size) {
  return (8 * page_size - 256) / 36;
}

// What an index page knows of a page. The upper half is what the running transaction makes of it, the lower half
// says whether the container has it already.
struct EntryState {
  enum : uint8_t { kNone = 0, kReserved = 4, kWritten = 12, kCommitted = 3, kStored = kWritten | kCommitted };
};
constexpr bool HasPage(uint8_t state) {
  return state >> 2 == 1 || state >> 2 == 3;
}
constexpr bool IsWritten(uint8_t state) {
  return state >> 2 == EntryState::kWritten >> 2;
}
constexpr bool IsCommitted(uint8_t state) {
  return (state & EntryState::kCommitted) != 0;
}

class IndexPage {
 public:
  IndexPage(PageView page, uint32_t page_size) : page_(page), fan_out_(IndexFanOut(page_size)) {}

  uint32_t fan_out() const { return fan_out_; }
  uint32_t First() const { return page_.Get<uint32_t>(IndexOffset::kFirst); }
  uint32_t Level() const { return page_.Get<uint16_t>(IndexOffset::kLevel); }
  uint32_t Used() const { return page_.Get<uint16_t>(IndexOffset::kUsed); }
  void SetUsed(uint32_t used) const { page_.Set(IndexOffset::kUsed, static_cast<uint16_t>(used)); }

  uint32_t Number(uint32_t entry) const { return page_.Get<uint32_t>(NumberAt(entry)); }
  uint8_t State(uint32_t entry) const { return States(entry) >> (4 * (entry % 8)) & 15; }
  uint32_t States(uint32_t entry) const {
    return page_.Get<uint32_t>(StateAt(entry));
  }  // of it and 7 neighbours
  void Set(uint32_t entry, uint32_t number, uint8_t state) const;

  uint32_t NumberAt(uint32_t entry) const { return IndexOffset::kEntries + 4 * entry; }
  uint32_t StateAt(uint32_t entry) const { return IndexOffset::kEntries + 4 * fan_out_ + entry / 8 * 4; }

  uint8_t ChildType() const;

 private:
  PageView page_;
  uint32_t fan_out_;
};

// What the transactions have to know of both kinds of index pages.
std::unique_ptr<VaultPageTypeDescriptor> DescribeDataLeaves(uint32_t page_size);
std::unique_ptr<VaultPageTypeDescriptor> DescribeDataIndexes(uint32_t page_size);

}  // namespace tarn::vault
