#include "vault/handle/page_types.h"

#include <algorithm>

#include "vault/data/data_pages.h"
#include "vault/pages/page_chain.h"
#include "vault/records/entry_records.h"

namespace tarn::vault {

namespace {

// A page type whose references can all be listed with their places.
class ListedReferences : public VaultPageTypeDescriptor {
 public:
  struct Place {
    uint32_t position = 0;
    PageReference reference;
  };
  virtual std::vector<Place> ListPlaces(PageView page) const = 0;

  std::vector<PageReference> ListReferences(PageView page) const override {
    std::vector<PageReference> references;
    for (const Place& place : ListPlaces(page)) references.push_back(place.reference);
    return references;
  }

  bool FindReference(PageView page, uint32_t number, uint8_t kind, uint32_t* position) const override {
    for (const Place& place : ListPlaces(page)) {
      if (place.reference.number != number || !IsOfKind(kind, place.reference.kind)) continue;
      *position = place.position;
      return true;
    }
    return false;
  }
};

// Long names and long targets.
class ChainPages : public ListedReferences {
 public:
  std::vector<Place> ListPlaces(PageView page) const override {
    const uint32_t next = page.Get<uint32_t>(PageOffset::kNext);
    if (next == 0) return {};
    return {{0, {next, page.Type()}}};
  }
  void ReplaceReference(PageView page, uint32_t, uint32_t, uint32_t to) const override {
    page.Set(PageOffset::kNext, to);
  }
};

// Position 0 is the next page, k the k-th reference among the records that begin in the page.
class RecordPages : public ListedReferences {
 public:
  explicit RecordPages(uint32_t page_size) : page_size_(page_size) {}

  std::vector<Place> ListPlaces(PageView page) const override {
    std::vector<Place> places;
    const uint32_t next = page.Get<uint32_t>(PageOffset::kNext);
    if (next != 0) places.push_back({0, {next, PageType::kRecords}});
    uint32_t position = 0;
    for (uint32_t record : ListRecords(page)) {
      const uint32_t number = page.Get<uint32_t>(record + 4);
      ++position;
      if (number != 0) places.push_back({position, {number, KindOf(page.Get<uint16_t>(record + 2))}});
    }
    return places;
  }

  void ReplaceReference(PageView page, uint32_t position, uint32_t, uint32_t to) const override {
    if (position == 0) return page.Set(PageOffset::kNext, to);
    const std::vector<uint32_t> records = ListRecords(page);
    if (position <= records.size()) page.Set(records[position - 1] + 4, to);
  }

 private:
  // The offsets of those that refer to a page.
  std::vector<uint32_t> ListRecords(PageView page) const {
    std::vector<uint32_t> records;
    const uint32_t end =
        std::min<uint32_t>(ChainOffset::kBytes + page.Get<uint16_t>(ChainOffset::kUsed), page_size_);
    for (uint32_t at = ChainOffset::kBytes + page.Get<uint16_t>(ChainOffset::kFirstRecord); at + 8 <= end;) {
      const uint32_t length = page.Get<uint16_t>(at);
      const uint16_t tag = page.Get<uint16_t>(at + 2);
      if (tag >= RecordTag::kFirstReference && tag <= RecordTag::kLastReference && length == 8)
        records.push_back(at);
      at += std::max<uint32_t>((length + 7) / 8 * 8, 8);
    }
    return records;
  }

  static uint8_t KindOf(uint16_t tag) {
    if (tag == RecordTag::kNameTree) return PageType::kDirectory;
    if (tag == RecordTag::kDataRoot) return kAnyDataPage;
    return tag == RecordTag::kTargetChain ? PageType::kValueChain : PageType::kNone;
  }

  const uint32_t page_size_;
};

// With M keys: positions up to M are children, then M entries, then M chains of long names.
class NodePages : public ListedReferences {
 public:
  explicit NodePages(const VaultTreeDescriptor& names) : names_(names) {}

  std::vector<Place> ListPlaces(PageView page) const override {
    std::vector<Place> places;
    auto add = [&](uint32_t position, uint8_t kind) {
      const uint32_t number = page.Get<uint32_t>(OffsetOf(position));
      if (number != 0) places.push_back({position, {number, kind}});
    };
    const uint32_t count = std::min<uint32_t>(page.Get<uint16_t>(TreeOffset::kCount), names_.max_keys);
    for (uint32_t i = 0; i <= count; ++i) add(i, PageType::kDirectory);
    for (uint32_t i = 0; i < count; ++i) {
      add(names_.max_keys + 1 + i, PageType::kRecords);
      add(2 * names_.max_keys + 1 + i, PageType::kNameChain);
    }
    return places;
  }

  void ReplaceReference(PageView page, uint32_t position, uint32_t, uint32_t to) const override {
    if (position <= 3 * names_.max_keys) page.Set(OffsetOf(position), to);
  }

 private:
  uint32_t OffsetOf(uint32_t position) const {
    const uint32_t most = names_.max_keys;
    if (position <= most) return names_.ChildAt(position);
    if (position <= 2 * most) return names_.KeyAt(position - most - 1) + KeyOffset::kEntry;
    return names_.KeyAt(position - 2 * most - 1) + KeyOffset::kChain;
  }

  const VaultTreeDescriptor names_;
};

}  // namespace

PageDescriptors DescribePages(const VaultTreeDescriptor& names) {
  PageDescriptors types;
  types.Add(PageType::kRecords, std::make_unique<RecordPages>(names.page_size));
  types.Add(PageType::kDirectory, std::make_unique<NodePages>(names));
  types.Add(PageType::kNameChain, std::make_unique<ChainPages>());
  types.Add(PageType::kValueChain, std::make_unique<ChainPages>());
  types.Add(PageType::kDataLeaf, DescribeDataLeaves(names.page_size));
  types.Add(PageType::kDataIndex, DescribeDataIndexes(names.page_size));
  return types;
}

}  // namespace tarn::vault
