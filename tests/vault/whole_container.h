// Reads all folders of a container, and checks that its pages hang together: each is reached once, from the page
// that it names as its owner, and the bitmap knows of no others.
#pragma once

#include <map>
#include <string>

#include "vault/paths/path_walk.h"
#include "vault/reference_fs.h"

namespace tarn::vault::test {

// Walks depth first and calls itself for each entry found, without asking first whether the entry
// is a folder. Stops at the first error and returns it; what was listed until then stays in the
// listing.
inline int ListFolder(VaultHandle& handle, VaultTx& tx, uint32_t folder, const std::string& path,
                      Listing* listing) {
  std::vector<FoundName> names;
  // Only gathers entries and names, so records are loaded and deeper folders entered after the
  // listing of this one has ended.
  const auto add = [&names](uint32_t entry, const std::u16string& name, bool*) {
    names.push_back({entry, name});
    return 0;
  };
  if (int error = VaultDirList(*handle.entries, tx, folder, {}, add)) return error;
  for (const FoundName& found : names) {
    EntryRecords records;
    if (int failed = EntryRecords::Load(tx, found.entry, &records)) return failed;
    const uint32_t attributes = records.Header().attributes;
    std::u16string target;
    // An entry that has the attribute but turns out not to be a link is no error here: it is
    // listed all the same.
    if ((attributes & EntryAttribute::kSymbolicLink) != 0)
      if (int failed = VaultLinkGetTarget(tx, found.entry, &target);
          failed != 0 && failed != VaultError::kNotALink)
        return failed;
    // The root passes an empty path, so keys start with a slash: "b" inside "a" becomes "/a/b".
    const std::string whole = path + "/" + Narrow(found.name);
    (*listing)[whole] = std::to_string(attributes) + Narrow(target);
    if (int failed = ListFolder(handle, tx, found.entry, whole, listing)) return failed;
  }
  return 0;
}

inline int ListContainer(VaultHandle& handle, Listing* listing) {
  listing->clear();
  return VaultReadTree(handle,
                       [&](VaultTx& tx) { return ListFolder(handle, tx, RootPage(handle), "", listing); });
}

// The first fault; empty when there is none. No transaction may run.
inline std::string FindPageFault(VaultHandle& handle) {
  VaultMount& mount = *handle.mount;
  // The bitmap's committed state is compared below, so pending commits have to be finished before
  // the walk.
  if (int error = VaultTxManagerFinishCommits(*mount.transactions))
    return "commits can't end: " + std::to_string(error);
  // Maps each page reached to the page that refers to it. The root has no such page; its 0 is a
  // filler, and the owner check skips it.
  std::map<uint32_t, uint32_t> owners{{RootPage(handle), 0}};
  std::vector<uint32_t> waiting{RootPage(handle)};
  while (!waiting.empty()) {
    const uint32_t number = waiting.back();
    waiting.pop_back();
    PageHold page;
    if (int error = VaultCacheGetPage(*mount.cache, number, &page))
      return "page " + std::to_string(number) + " can't be read: " + std::to_string(error);
    if (number != RootPage(handle) && page->Owner() != owners[number])
      return "page " + std::to_string(number) + " of type " + std::to_string(page->Type()) + " names " +
             std::to_string(page->Owner()) + " as owner, not " + std::to_string(owners[number]);
    const VaultPageTypeDescriptor* type = mount.page_types[page->Type()];
    // A page of a type without a descriptor counts as reached, but nothing is followed from it.
    if (type == nullptr) continue;
    for (const PageReference& reference : type->ListReferences(*page)) {
      // A second reference to a page fails here, which also ends cycles. If root 5 refers to 8 and
      // 9, 9 is read first; should it refer to 8 too, page 8 is reported as used twice.
      if (!owners.emplace(reference.number, number).second)
        return "page " + std::to_string(reference.number) + " is used twice";
      waiting.push_back(reference.number);
    }
  }
  const BitmapCounts counts = VaultBitmapCounts(*mount.bitmap);
  // With first page 0 and total 4, pages 1, 2 and 3 are compared.
  for (uint32_t number = counts.first_page + 1; number < counts.total; ++number) {
    if (VaultBitmapPageFor(*mount.bitmap, number) == number) continue;
    PageUse use;
    if (int error = VaultBitmapGetPageState(*mount.bitmap, number, &use))
      return "the bitmap can't be read: " + std::to_string(error);
    // Works both ways: a committed page that the walk missed is leaked, and a reached page must be
    // committed.
    if (use != PageUse{.committed = owners.contains(number)})
      return "page " + std::to_string(number) + (use.committed ? " is leaked" : " is named but not in use");
  }
  return {};
}

}  // namespace tarn::vault::test
