// Where pages of a file's data are in the container, as far as somebody has looked: the next one to read them needn't go
// through the index. Of a large file it remembers those that were read last.
#pragma once

#include <cstdint>
#include <vector>

namespace tarn::vault {

class KnownPlaces {
 public:
  // `count` pages of the data lie side by side.
  void Add(uint32_t number, uint32_t place, uint32_t count);
  uint32_t Find(uint32_t number) const;  // 0: not known
  void Clear() { pages_.clear(); }

 private:
  struct Page {
    uint32_t number = 0;
    uint32_t place = 0;
  };

  std::vector<Page> pages_;  // each at its number, modulo the size, which is a power of two
};

}  // namespace tarn::vault
