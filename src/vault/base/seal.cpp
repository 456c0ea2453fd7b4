#include "vault/base/seal.h"

#include <algorithm>

#include "netlib/crypto/primitives/crc32.h"

namespace tarn::vault {

namespace {

struct SealOffset {
  enum : uint32_t {
    kChecksum = 0,
    kOpenMarker = 4,
    kNumber = 8,
    kCount = 16,
    kJournaled = 20,
    kPages = kSealHeaderSize
  };
};

uint32_t Checksum(const uint8_t* bytes, size_t length) {
  return ~crypto::Crc32(~0u, bytes, length);
}

}  // namespace

uint32_t SealPlace(uint64_t number) {
  return HeaderOffset::kSeals + static_cast<uint32_t>(number % kSealCount) * kSealSize;
}

void StoreSeal(const Seal& seal, HeaderPage* header) {
  uint8_t* const bytes = header->bytes() + SealPlace(seal.number);
  std::fill_n(bytes, kSealSize, uint8_t{0});
  StoreLittle(bytes + SealOffset::kOpenMarker, header->Get32(HeaderOffset::kOpenMarker));
  StoreLittle(bytes + SealOffset::kNumber, seal.number);
  StoreLittle(bytes + SealOffset::kCount, static_cast<uint32_t>(seal.pages.size()));
  StoreLittle(bytes + SealOffset::kJournaled, seal.journaled);
  uint8_t* place = bytes + SealOffset::kPages;
  for (const SealedPage& page : seal.pages) {
    StoreLittle(place, page.number);
    StoreLittle(place + 4, page.checksum);
    place += 8;
  }
  StoreLittle(bytes + SealOffset::kChecksum, Checksum(bytes + 4, kSealSize - 4));
}

std::vector<Seal> ReadSeals(const HeaderPage& header) {
  std::vector<Seal> seals;
  if (!HasSeals(header.size())) return seals;
  for (uint64_t i = 0; i < kSealCount; ++i) {
    const uint8_t* const bytes = header.bytes() + SealPlace(i);
    Seal seal{.number = LoadLittle<uint64_t>(bytes + SealOffset::kNumber),
              .journaled = LoadLittle<uint32_t>(bytes + SealOffset::kJournaled),
              .pages = {}};
    const uint32_t count = LoadLittle<uint32_t>(bytes + SealOffset::kCount);
    const bool may_count =
        LoadLittle<uint32_t>(bytes + SealOffset::kChecksum) == Checksum(bytes + 4, kSealSize - 4) &&
        LoadLittle<uint32_t>(bytes + SealOffset::kOpenMarker) == header.Get32(HeaderOffset::kOpenMarker) &&
        seal.number > header.Get<uint64_t>(HeaderOffset::kSealsOver) && count <= kMostSealedPages &&
        seal.journaled <= count;
    if (!may_count) continue;
    for (const uint8_t* place = bytes + SealOffset::kPages; seal.pages.size() < count; place += 8)
      seal.pages.push_back({LoadLittle<uint32_t>(place), LoadLittle<uint32_t>(place + 4)});
    seals.push_back(std::move(seal));
  }
  std::sort(seals.begin(), seals.end(), [](const Seal& a, const Seal& b) { return a.number < b.number; });
  return seals;
}

bool HoldsSeals(const HeaderPage& header) {
  return HasSeals(header.size()) && !IsZero(header.bytes() + HeaderOffset::kSeals, kSealCount * kSealSize);
}

}  // namespace tarn::vault
