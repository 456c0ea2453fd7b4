#include "vault/base/header_page.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "vault/base/os.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr char kMagic[] = "-Vrask6-";
constexpr uint32_t kMagicSize = 8;
constexpr uint32_t kOldestReader = 0x06000000;

struct RecognitionField {
  enum : uint32_t { kName = 3, kZeros = 11, kIdentifier = 16, kLength = 20, kChecksum = 22, kHeaderAt = 24 };
};
constexpr uint16_t kRecognitionLength = 24;

bool HoldsMagic(const uint8_t* bytes) {
  return std::memcmp(bytes, kMagic, kMagicSize) == 0;
}

}  // namespace

void HeaderPage::SetSlot(uint32_t index, uint32_t page) {
  Set32(HeaderOffset::kSlots + 4 * index, page);
  bool has_commits = false;
  for (uint32_t i = 0; i < kSlotCount; ++i) has_commits |= Slot(i) != 0;
  SetNeeded(kCopiesNameHomes, has_commits);
}

void HeaderPage::SetNeeded(uint32_t mark, bool is_needed) {
  const uint32_t version = Get32(HeaderOffset::kVersionNeeded) & ~mark;
  Set32(HeaderOffset::kVersionNeeded, version | (is_needed ? mark : 0));
}

void HeaderPage::ForgetCommits() {
  for (uint32_t i = 0; i < kSlotCount; ++i) SetSlot(i, 0);
  SetNeeded(kSealedCommits, false);
  Set(HeaderOffset::kSealsOver, uint64_t{0});
  if (HasSeals(size())) std::memset(bytes() + HeaderOffset::kSeals, 0, kSealCount * kSealSize);
}

int VaultCheckPageSize(uint32_t page_size) {
  bool valid = std::has_single_bit(page_size) && page_size >= kSmallestPage && page_size <= kLargestPage;
  return valid ? 0 : VaultError::kInvalidParameter;
}

int VaultNameLengthForPageSize(uint32_t page_size, uint32_t* units) {
  constexpr uint32_t kFewestKeys = 4;
  if (*units > 0 && *units < 4) return VaultError::kInvalidParameter;
  if (*units > page_size) return VaultError::kInvalidParameter;
  uint32_t key = *units != 0         ? (*units + 4) * 2
                 : page_size <= 512  ? 64
                 : page_size <= 1024 ? 72
                 : page_size <= 2048 ? 96
                                     : 136;
  uint32_t keys = (page_size - 36) / (key + 4);
  if (keys < kFewestKeys) return VaultError::kInvalidParameter;
  key = (page_size - kPageHeaderSize - 4 * (keys + 1)) / keys;
  *units = (key - 8) / 2;
  return 0;
}

int VaultWriteHeader(const HeaderRequest& request, HeaderPage* header) {
  uint32_t name_limit = request.name_limit;
  if (int error = VaultNameLengthForPageSize(request.page_size, &name_limit)) return error;
  HeaderPage page(request.page_size);
  std::memcpy(page.bytes() + HeaderOffset::kMagic, kMagic, kMagicSize);
  std::memcpy(page.bytes() + request.page_size - kMagicSize, kMagic, kMagicSize);
  page.Set32(HeaderOffset::kFormatVersion, kFormatVersion);
  page.Set32(HeaderOffset::kVersionNeeded, kOldestReader);
  // The random value and, right behind it, the identifier: both are salts.
  if (int error = VaultRandomBytes(page.bytes() + HeaderOffset::kRandomValue, 4 + 16)) return error;
  page.Set32(HeaderOffset::kPageSize, request.page_size);
  page.Set32(HeaderOffset::kPartPages, request.part_pages);
  page.Set32(HeaderOffset::kBitmapDistance, 1);
  page.Set32(HeaderOffset::kSearchStart, request.header_page + 1);
  page.Set32(HeaderOffset::kHighestUsed, request.header_page + 1);
  page.Set(HeaderOffset::kNameLimit, static_cast<uint16_t>(name_limit));
  page.Set(HeaderOffset::kLastWrite, VaultNow());
  SetHeaderLabel(&page, request.label, kLabelUnits);
  *header = std::move(page);
  return 0;
}

int VaultCheckHeader(const HeaderPage& header, bool full) {
  if (header.size() < kSmallestPage || !HoldsMagic(header.bytes())) return VaultError::kNotAVault;
  if ((header.Get32(HeaderOffset::kVersionNeeded) & ~(kCopiesNameHomes | kSealedCommits)) > kFormatVersion)
    return VaultError::kNewerFormat;
  if (VaultCheckPageSize(header.Get32(HeaderOffset::kPageSize)) != 0) return VaultError::kNotAVault;
  if (!full) return 0;
  uint32_t name_limit = header.Get<uint16_t>(HeaderOffset::kNameLimit);
  bool fits = header.Get32(HeaderOffset::kPageSize) == header.size() &&
              HoldsMagic(header.bytes() + header.size() - kMagicSize) &&
              header.Get32(HeaderOffset::kBitmapDistance) >= 1 && name_limit > 0 &&
              VaultNameLengthForPageSize(header.size(), &name_limit) == 0;
  return fits ? 0 : VaultError::kNotAVault;
}

void SetHeaderLabel(HeaderPage* header, std::u16string_view label, uint32_t most_units) {
  uint8_t* field = header->bytes() + HeaderOffset::kLabel;
  std::memset(field, 0, 2 * kLabelUnits);
  std::memcpy(field, label.data(), 2 * std::min<size_t>(label.size(), most_units));
}

VaultRecognitionRecord VaultInitRecognitionRecord(uint32_t page_size) {
  VaultRecognitionRecord record;
  std::memcpy(record.bytes + RecognitionField::kName, "Vrask6", 6);
  std::memcpy(record.bytes + RecognitionField::kIdentifier, "FSRS", 4);
  StoreLittle(record.bytes + RecognitionField::kLength, kRecognitionLength);
  StoreLittle(record.bytes + RecognitionField::kHeaderAt, static_cast<uint16_t>(page_size));
  StoreLittle(record.bytes + RecognitionField::kChecksum, VaultRecognitionChecksum(record));
  return record;
}

bool VaultCheckRecognitionRecord(const VaultRecognitionRecord& record) {
  static constexpr uint8_t kZeros[5] = {};
  const uint8_t* bytes = record.bytes;
  return std::memcmp(bytes + RecognitionField::kZeros, kZeros, sizeof kZeros) == 0 &&
         LoadLittle<uint16_t>(bytes + RecognitionField::kLength) == kRecognitionLength &&
         std::memcmp(bytes + RecognitionField::kIdentifier, "FSRS", 4) == 0 &&
         std::memcmp(bytes + RecognitionField::kName, "Vrask6", 6) == 0 &&
         LoadLittle<uint16_t>(bytes + RecognitionField::kChecksum) == VaultRecognitionChecksum(record) &&
         record.HeaderAt() != 0;
}

uint16_t VaultRecognitionChecksum(const VaultRecognitionRecord& record) {
  uint16_t length = LoadLittle<uint16_t>(record.bytes + RecognitionField::kLength);
  uint16_t sum = 0;
  for (uint32_t i = 3; i < length && i < kRecognitionSize; ++i) {
    if (i == RecognitionField::kChecksum || i == RecognitionField::kChecksum + 1) continue;
    sum = static_cast<uint16_t>(std::rotr(sum, 1) + record.bytes[i]);
  }
  return sum;
}

}  // namespace tarn::vault
