// The page store of an open container: built when it is formatted or opened, and taken down when it closes.
#pragma once

#include <memory>

#include "vault/pages/transaction.h"

namespace tarn::vault {

struct MountRequest {
  HeaderPage header;
  uint32_t header_page = 0;
  bool read_only = false;
  bool journaling = true;
  PageTypes page_types = {};
  PageMovedHook page_moved = {};
  PageCipherPtr cipher = nullptr;  // an encrypted container without one waits for its key
};

// Each member uses those above it.
struct VaultMount {
  std::unique_ptr<VaultIo> overlay;  // catches what the replay for a read-only look writes
  std::unique_ptr<VaultContainer> container;
  BitmapOwner bitmap;
  PageCacheOwner cache;
  TxManagerOwner transactions;
  PageTypes page_types = {};
  bool accessible = true;  // false while an encrypted container waits for its key: nothing in it may change
  PageCipherPtr cipher;

  // Recovers a container that was not closed, and marks it as open on the disk before anything else is written.
  [[nodiscard]] int Start(VaultIo& io, const MountRequest& request);

  // Everything on the disk and the open marker cleared; or, after an error, left for the next open to recover.
  [[nodiscard]] int Stop();

 private:
  [[nodiscard]] int MarkOpen();
  [[nodiscard]] int ReplayAside(VaultIo& io, const MountRequest& request, uint32_t page_count);
};

}  // namespace tarn::vault
