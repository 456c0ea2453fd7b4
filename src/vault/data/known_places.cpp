#include "vault/data/known_places.h"

#include <algorithm>
#include <bit>

namespace tarn::vault {

namespace {

constexpr size_t kMost = 1 << 16;

}  // namespace

void KnownPlaces::Add(uint32_t number, uint32_t place, uint32_t count) {
  if (const size_t needed = std::min(size_t{number} + count, kMost); needed > pages_.size()) {
    std::vector<Page> more(std::bit_ceil(needed));
    for (const Page& page : pages_)
      if (page.place != 0) more[page.number % more.size()] = page;
    pages_ = std::move(more);
  }
  for (uint32_t i = 0; i < count; ++i) pages_[(number + i) % pages_.size()] = {number + i, place + i};
}

uint32_t KnownPlaces::Find(uint32_t number) const {
  if (pages_.empty()) return 0;
  const Page& page = pages_[number % pages_.size()];
  return page.number == number ? page.place : 0;
}

}  // namespace tarn::vault
