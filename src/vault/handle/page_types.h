// What the transactions have to know of each type of page: which pages it refers to, and where. With that they move
// pages and recover commits.
#pragma once

#include <memory>
#include <vector>

#include "vault/names/name_tree.h"
#include "vault/pages/page_types.h"

namespace tarn::vault {

// The descriptors of all types, to be kept as long as the container is open.
struct PageDescriptors {
  std::vector<std::unique_ptr<VaultPageTypeDescriptor>> owned;
  PageTypes by_type = {};

  void Add(uint8_t type, std::unique_ptr<VaultPageTypeDescriptor> descriptor) {
    by_type.at(type) = descriptor.get();
    owned.push_back(std::move(descriptor));
  }
};

PageDescriptors DescribePages(const VaultTreeDescriptor& names);

}  // namespace tarn::vault
