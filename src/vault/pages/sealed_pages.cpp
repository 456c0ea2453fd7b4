/*
 * Computes the checksums by which a seal knows a page again, and checks pages against them. A
 * journaled page that its own commit changes is judged by the bytes it has once settled, so a
 * commit cut short in it makes no difference; for others the checksum stored in the page serves.
 * Data pages get a separate checksum that leaves out part of the header.
 */
#include "vault/pages/sealed_pages.h"

#include <cstring>
#include <vector>

#include "netlib/crypto/primitives/crc32.h"

namespace tarn::vault {

namespace {

// A commit changes such a page when it is applied, and a crash may have caught it there.
const VaultPageTypeDescriptor* FindSettler(const PageTypes& types, PageView page) {
  const VaultPageTypeDescriptor* const type = types[page.Type()];
  const bool is_changed = type != nullptr && (type->masks().commit >> PageState::kNew & 1) != 0;
  return is_changed && page.State() == PageState::kNew ? type : nullptr;
}

uint32_t SettledChecksum(const VaultPageTypeDescriptor& type, PageView page, uint32_t page_size) {
  std::vector<uint8_t> bytes(page.bytes(), page.bytes() + page_size);
  // Settles a scratch copy, so the page itself stays as it is.
  type.Settle(PageView(bytes.data()));
  return ~crypto::Crc32(~0u, bytes.data() + PageOffset::kGeneration, page_size - PageOffset::kGeneration);
}

}  // namespace

uint32_t JournaledChecksum(const PageTypes& types, PageView page, uint32_t page_size) {
  const VaultPageTypeDescriptor* const type = FindSettler(types, page);
  return type != nullptr ? SettledChecksum(*type, page, page_size) : page.Checksum();
}

bool MatchesJournaled(const PageTypes& types, PageView page, uint32_t page_size, uint32_t checksum) {
  if (const VaultPageTypeDescriptor* const type = FindSettler(types, page))
    return SettledChecksum(*type, page, page_size) == checksum;
  return page.Checksum() == checksum && IsPageIntact(page, page_size);
}

uint32_t DataChecksum(PageView page, uint32_t page_size) {
  // Whatever is not copied in here, such as generation and link, counts as zero and may differ
  // without changing the result.
  uint8_t header[kPageHeaderSize] = {};
  PageView(header).SetTypeByte(page.TypeByte());
  PageView(header).SetOwner(page.Owner());
  std::memcpy(header + PageOffset::kNext, page.bytes() + PageOffset::kNext,
              kPageHeaderSize - PageOffset::kNext);
  // This result is passed on uninverted, so the two calls together give the CRC of one unbroken
  // page.
  const uint32_t state = crypto::Crc32(~0u, header, kPageHeaderSize);
  return ~crypto::Crc32(state, page.bytes() + kPageHeaderSize, page_size - kPageHeaderSize);
}

// Its first sector may be an older one with the same bytes, but for the page's own checksum.
bool MatchesData(PageView page, uint32_t page_size, uint32_t checksum) {
  return DataChecksum(page, page_size) == checksum && IsPageIntact(page, page_size);
}

}  // namespace tarn::vault
