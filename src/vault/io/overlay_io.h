// Catches the writes to a container in memory, page by page, and leaves what lies below untouched.
#pragma once

#include <mutex>
#include <unordered_map>
#include <vector>

#include "vault/io/vault_io.h"

namespace tarn::vault {

// Takes whole pages, and keeps the size that the container below has.
class OverlayIo : public VaultIo {
 public:
  OverlayIo(VaultIo* below, uint32_t page_size) : below_(below), page_size_(page_size) {}

  int Create(const std::u16string& name, bool overwrite) override;
  int Open(const std::u16string& name, bool* read_only) override;
  int Close() override { return 0; }
  int Flush() override { return 0; }
  int GetSize(uint64_t* size) override { return below_->GetSize(size); }
  int SetSize(uint64_t size) override;
  int Read(uint64_t offset, void* buffer, uint32_t length) override;
  int Write(uint64_t offset, const void* data, uint32_t length) override;
  bool WholePagesOnly() const override { return true; }

 private:
  VaultIo* const below_;
  const uint32_t page_size_;
  std::mutex lock_;  // guards pages_
  std::unordered_map<uint64_t, std::vector<uint8_t>> pages_;
};

}  // namespace tarn::vault
