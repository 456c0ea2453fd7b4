/*
 * Keeps written pages in a map by offset and answers reads from it or else from the container
 * below, which no write reaches; creating, opening and resizing are refused with kReadOnly.
 */
#include "vault/io/overlay_io.h"

#include <cstring>

#include "vault/errors.h"

namespace tarn::vault {

int OverlayIo::Create(const std::u16string&, bool) {
  return VaultError::kReadOnly;
}

int OverlayIo::Open(const std::u16string&, bool*) {
  return VaultError::kReadOnly;
}

int OverlayIo::SetSize(uint64_t) {
  return VaultError::kReadOnly;
}

int OverlayIo::Read(uint64_t offset, void* buffer, uint32_t length) {
  std::unique_lock lock(lock_);
  auto page = pages_.find(offset);
  if (page == pages_.end()) {
    // The map isn't needed any more, so a slow read below holds up nobody else.
    lock.unlock();
    return below_->Read(offset, buffer, length);
  }
  // A read that starts at a caught page must end within it.
  if (length > page->second.size()) return VaultError::kInvalidParameter;
  std::memcpy(buffer, page->second.data(), length);
  return 0;
}

int OverlayIo::Write(uint64_t offset, const void* data, uint32_t length) {
  if (length != page_size_ || offset % page_size_ != 0) return VaultError::kInvalidParameter;
  const auto* bytes = static_cast<const uint8_t*>(data);
  std::lock_guard lock(lock_);
  pages_[offset].assign(bytes, bytes + length);
  return 0;
}

}  // namespace tarn::vault
