// What the bitmap looks at when a page is read or written.

#include <zlib.h>

#include <array>
#include <cstring>
#include <vector>

#include "netlib/crypto/primitives/crc32.h"
#include "vault/pages/bitmap_state.h"

namespace tarn::vault {

namespace {

constexpr uint8_t kMagic[8] = {'-', 'V', 'r', 'a', 's', 'k', '6', '-'};
constexpr uint32_t kUncheckedPage = 4031;  // stands in place of a checksum on pages that have none

// How a checksum goes on over so many pieces of zeros.
struct ZeroPieces {
  ZeroPieces() {
    const std::vector<uint8_t> zeros(kLargestPage);
    for (size_t count = 0; count < checksums.size(); ++count) {
      checksums[count] = ~crypto::Crc32(~0u, zeros.data(), count * kPieceSize);
      steps[count] = crc32_combine_gen(static_cast<z_off_t>(count * kPieceSize));
    }
  }
  std::array<uint32_t, kLargestPage / kPieceSize> checksums = {};
  std::array<uLong, kLargestPage / kPieceSize> steps = {};
};

// Most large pages end with zeros, which are looked at much faster than they are summed up.
uint32_t Checksum(const uint8_t* bytes, size_t length) {
  static const ZeroPieces kZeros;
  size_t pieces = 0;
  if (length > kLargePage / 2)
    while ((pieces + 1) * kPieceSize < length &&
           IsZero(bytes + length - (pieces + 1) * kPieceSize, kPieceSize))
      ++pieces;
  const uint32_t checksum = ~crypto::Crc32(~0u, bytes, length - pieces * kPieceSize);
  if (pieces == 0) return checksum;
  return static_cast<uint32_t>(crc32_combine_op(checksum, kZeros.checksums[pieces], kZeros.steps[pieces]));
}

// The second bits of an earlier mount.
void DropUncommitted(PageView page, uint32_t page_size) {
  uint32_t array = (page_size - kPageHeaderSize) / 2;
  std::memset(page.bytes() + BitmapOffset::kBits + array, 0, array);
  page.Set<uint32_t>(BitmapOffset::kUncommitted, 0);
}

// A crash tears bitmap pages, since they are changed in place. The committed bits of a torn one are right but
// for those that a replayed commit sets again; one that never arrived describes no committed page yet.
bool Mend(const VaultBitmap& bitmap, PageView page) {
  if (IsZero(page.bytes(), kSectorSize))
    bitmap.MakeBitmapPage(page);
  else if (bitmap.LooksLikeBitmapPage(page))
    DropUncommitted(page, bitmap.page_size);
  else
    return false;
  return true;
}

}  // namespace

bool IsPageIntact(PageView page, uint32_t page_size) {
  const uint32_t stored = page.Checksum();
  if (stored == kUncheckedPage) return true;
  page.Set<uint32_t>(PageOffset::kChecksum, 0);
  bool intact =
      stored == Checksum(page.bytes(), page_size) || stored == Checksum(page.bytes() + 4, page_size - 4);
  page.Set(PageOffset::kChecksum, stored);
  return intact;
}

bool VaultBitmap::LooksLikeBitmapPage(PageView page) const {
  return page.TypeByte() == PageType::kBitmap &&
         page.bytes()[BitmapOffset::kSizeLog] == std::countr_zero(page_size) &&
         std::memcmp(page.bytes() + BitmapOffset::kMagic, kMagic, sizeof kMagic) == 0;
}

int VaultBitmap::AfterLoad(uint32_t number, PageView page, Change* change) {
  if (!IsPageIntact(page, page_size)) {
    bool accepted = may_be_torn && (IsBitmapPage(number) ? Mend(*this, page) : may_be_torn(number));
    if (!accepted) return container.ReportDamage(BitmapDamage::kModule, BitmapDamage::kBadChecksum, number);
    *change = Change::kAllMustBeWritten;
  }
  if (page.Generation() != 0 && page.Generation() != generation) {
    Change stale = Change::kHeader;
    if (IsBitmapPage(number)) {
      DropUncommitted(page, page_size);
      stale = Change::kAll;
    } else if (stale_hook) {
      if (int error = stale_hook(page, &stale)) return error;
    }
    *change = std::max(*change, stale);
  }
  if (page.Generation() != generation) *change = std::max(*change, Change::kHeader);
  page.SetGeneration(generation);
  return 0;
}

void VaultBitmap::BeforeWrite(PageView page) {
  page.Set<uint32_t>(PageOffset::kChecksum, 0);
  page.Set(PageOffset::kChecksum, Checksum(page.bytes(), page_size));
}

void VaultBitmap::MakeBitmapPage(PageView page) const {
  std::memset(page.bytes(), 0, page_size);
  page.SetGeneration(generation);
  page.SetTypeByte(PageType::kBitmap);
  page.bytes()[BitmapOffset::kSizeLog] = static_cast<uint8_t>(std::countr_zero(page_size));
  std::memcpy(page.bytes() + BitmapOffset::kMagic, kMagic, sizeof kMagic);
}

}  // namespace tarn::vault
