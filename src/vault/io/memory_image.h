// A container in memory, in large pieces that cost nothing until they are written to.
#pragma once

#include <cstdlib>
#include <functional>
#include <memory>
#include <vector>

#include "vault/base/os.h"
#include "vault/base/rw_lock.h"
#include "vault/io/vault_io.h"

namespace tarn::vault {

inline constexpr uint32_t kMemoryChunk = 16 << 20;

class VaultMemoryImage : public VaultIo {
 public:
  // kInvalidParameter when pages would lie across two chunks.
  [[nodiscard]] static int Create(uint32_t page_size, uint32_t chunk_size,
                                  std::unique_ptr<VaultMemoryImage>* image);

  [[nodiscard]] int Load(const std::u16string& file);
  // Replaces a file of that name once all is written; on an error it stays, and so does the image.
  [[nodiscard]] int Save(const std::u16string& file);

  int Create(const std::u16string&, bool) override { return 0; }
  int Open(const std::u16string&, bool*) override { return 0; }
  int Close() override { return 0; }
  int Flush() override { return 0; }
  int GetSize(uint64_t* size) override;
  int SetSize(uint64_t size) override;
  int Read(uint64_t offset, void* buffer, uint32_t length) override;
  int Write(uint64_t offset, const void* data, uint32_t length) override;

 private:
  struct FreeChunk {
    void operator()(uint8_t* chunk) const { std::free(chunk); }
  };

  explicit VaultMemoryImage(uint32_t chunk_size) : chunk_size_(chunk_size) {}

  // Shows the bytes piece by piece: a run of pages can lie in more than one chunk. `done` counts those shown before.
  using Visitor = std::function<void(uint8_t* bytes, uint32_t done, uint32_t length)>;
  [[nodiscard]] int Visit(uint64_t offset, uint32_t length, const Visitor& visitor);

  const uint32_t chunk_size_;
  VaultRwLock lock_;  // guards the size and which chunks there are, not their bytes
  std::vector<std::unique_ptr<uint8_t, FreeChunk>> chunks_;
  uint64_t size_ = 0;
};

}  // namespace tarn::vault
