// The first page of a container: what kind it is, how it is laid out, and which commits are under way.
// What changes while the container is open lies in the first sector, so that a header write arrives whole or not
// at all; behind it are only the seals of small commits (base/seal.h), which tell by themselves whether they are whole.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "netlib/base/bytes/endian.h"
#include "vault/base/page.h"

namespace tarn::vault {

struct HeaderOffset {
  enum : uint32_t {
    kMagic = 0,
    kFormatVersion = 8,
    kVersionNeeded = 12,
    kPageSize = 16,
    kPartPages = 20,
    kBitmapDistance = 24,
    kFreePages = 28,
    kTotalPages = 32,
    kMaximumPages = 36,
    kSearchStart = 40,
    kHighestUsed = 44,
    kFlags = 48,
    kMinimumPages = 52,
    kOpenMarker = 56,  // 0 after a clean close
    kRandomValue = 60,
    kIdentifier = 64,
    kPasswordHash = 80,
    kEncryptionMode = 112,
    kNameLimit = 116,
    kTreeHeight = 118,
    kSealsOver = 120,  // number of the last sealed commit that needs its seal no more
    kLastWrite = 128,
    kLabel = 160,
    kSlots = 416,  // first pages of the journal chains of commits that count but are not finished
    kDamage = 448,
    kSeals = 512,  // in pages that have room for them
  };
};

inline constexpr uint32_t kSlotCount = 8;
inline constexpr uint32_t kSealCount = 2;  // they take turns
inline constexpr uint32_t kSealSize = 1536;
constexpr bool HasSeals(uint32_t page_size) {
  return page_size >= 4096;
}
inline constexpr uint32_t kDamageCount = 7;
inline constexpr uint32_t kLabelUnits = 128;
inline constexpr uint32_t kFlagDamaged = 2;
inline constexpr uint32_t kFormatVersion = 0x06000017;
// In the version needed, while slots name commits whose copies name their homes themselves: readers that know only
// homes that name their copies refuse the container instead of dropping what was committed.
inline constexpr uint32_t kCopiesNameHomes = 0x00800000;
inline constexpr uint32_t kSealedCommits = 0x00400000;  // the same, while there is a seal that may count
inline constexpr std::u16string_view kDefaultLabel = u"Tarn Storage";

class HeaderPage {
 public:
  explicit HeaderPage(uint32_t page_size = 0) : bytes_(page_size) {}

  template <typename Integer>
  Integer Get(uint32_t offset) const {
    return LoadLittle<Integer>(bytes_.data() + offset);
  }
  template <typename Integer>
  void Set(uint32_t offset, Integer value) {
    StoreLittle(bytes_.data() + offset, value);
  }
  uint32_t Get32(uint32_t offset) const { return Get<uint32_t>(offset); }
  void Set32(uint32_t offset, uint32_t value) { Set<uint32_t>(offset, value); }

  uint32_t Slot(uint32_t index) const { return Get32(HeaderOffset::kSlots + 4 * index); }
  void SetSlot(uint32_t index, uint32_t page);
  void SetNeeded(uint32_t mark, bool is_needed);  // in the version needed
  // No slot names a commit any more, and no seal.
  void ForgetCommits();
  bool IsEncrypted() const { return bytes_[HeaderOffset::kEncryptionMode] != 0; }

  // Free pages that only changes of the directory tree may use up.
  uint32_t Reserve() const {
    uint32_t height = Get<uint16_t>(HeaderOffset::kTreeHeight);
    return height == 0 ? 2 : 2 * height + 1;
  }

  uint8_t* bytes() { return bytes_.data(); }
  const uint8_t* bytes() const { return bytes_.data(); }
  uint32_t size() const { return static_cast<uint32_t>(bytes_.size()); }

 private:
  std::vector<uint8_t> bytes_;
};

[[nodiscard]] int VaultCheckPageSize(uint32_t page_size);

// How many units of a name stay inside a directory key. 0 asks for what suits the page size.
[[nodiscard]] int VaultNameLengthForPageSize(uint32_t page_size, uint32_t* units);

struct HeaderRequest {
  uint32_t page_size = 0;
  uint32_t header_page = 0;
  uint32_t part_pages = 0;  // 0 = one file
  uint32_t name_limit = 0;  // 0 = by the page size
  std::u16string_view label = kDefaultLabel;
};

// Fills a header for a new container.
[[nodiscard]] int VaultWriteHeader(const HeaderRequest& request, HeaderPage* header);

// Whether this is a container that this engine reads; the full check also wants the page size in use.
[[nodiscard]] int VaultCheckHeader(const HeaderPage& header, bool full);

// Cuts the label to what fits and fills the rest with zeros.
void SetHeaderLabel(HeaderPage* header, std::u16string_view label, uint32_t most_units);

// The record that lets a system recognise the container as a volume it need not mount. 26 bytes at byte 0,
// before the header.
inline constexpr uint32_t kRecognitionSize = 26;
struct VaultRecognitionRecord {
  uint8_t bytes[kRecognitionSize] = {};
  uint16_t HeaderAt() const { return LoadLittle<uint16_t>(bytes + 24); }
};
VaultRecognitionRecord VaultInitRecognitionRecord(uint32_t page_size);
bool VaultCheckRecognitionRecord(const VaultRecognitionRecord& record);
uint16_t VaultRecognitionChecksum(const VaultRecognitionRecord& record);

}  // namespace tarn::vault
