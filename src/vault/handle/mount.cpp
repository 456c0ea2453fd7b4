#include "vault/handle/mount.h"

#include "vault/base/seal.h"
#include "vault/errors.h"
#include "vault/io/overlay_io.h"
#include "vault/pages/compaction.h"
#include "vault/pages/recovery.h"

namespace tarn::vault {

namespace {

bool HasCommits(const HeaderPage& header) {
  for (uint32_t i = 0; i < kSlotCount; ++i)
    if (header.Slot(i) != 0) return true;
  return !ReadSeals(header).empty();
}

// Percent of free pages from which on a container is worth compacting; one of a fixed size never is.
uint32_t CompactionThreshold(const BitmapCounts& counts, bool read_only) {
  return read_only || !VaultMayShrink(counts) ? 0 : 25;
}

// The last page describes nothing when it is a bitmap page: a crash can leave a container so.
uint32_t WithoutLoneBitmapPage(uint64_t page_count, uint32_t first_bitmap_page, uint32_t page_size) {
  uint64_t group = 4 * (uint64_t{page_size} - kPageHeaderSize) + 1;
  if (page_count > first_bitmap_page + 1 && (page_count - 1 - first_bitmap_page) % group == 0) --page_count;
  return static_cast<uint32_t>(page_count);
}

}  // namespace

int VaultMount::Start(VaultIo& io, const MountRequest& request) {
  const HeaderPage& header = request.header;
  uint64_t size = 0;
  if (int error = io.GetSize(&size)) return error;
  const uint64_t first_bitmap_page =
      uint64_t{request.header_page} + header.Get32(HeaderOffset::kBitmapDistance);
  const uint64_t pages_on_disk = size / header.size();
  if (pages_on_disk > MostPages(header.size()) || first_bitmap_page > pages_on_disk)
    return VaultError::kNotAVault;
  const uint32_t page_count =
      WithoutLoneBitmapPage(pages_on_disk, static_cast<uint32_t>(first_bitmap_page), header.size());

  const bool was_closed = header.Get32(HeaderOffset::kOpenMarker) == 0;
  const bool is_cut = was_closed && page_count < header.Get32(HeaderOffset::kTotalPages);
  if (is_cut && !request.read_only) return VaultError::kCorrupted;

  cipher = request.cipher;
  accessible = !header.IsEncrypted() || cipher != nullptr;
  page_types = request.page_types;
  const bool replays_aside = request.read_only && accessible && !was_closed && HasCommits(header);
  if (!replays_aside || ReplayAside(io, request, page_count) != 0) {
    overlay.reset();
    container = std::make_unique<VaultContainer>(&io, header, request.header_page, page_count,
                                                 request.read_only, cipher);
  }
  if (!request.read_only && accessible)
    if (int error = was_closed ? MarkOpen() : VaultRecover(*container, page_types)) return error;

  container->AllowTrimming(request.journaling);
  const uint32_t marker = request.read_only ? 0 : container->Header().Get32(HeaderOffset::kOpenMarker);
  bitmap = VaultBitmapStart(*container, marker);
  const PageCacheSettings settings{.page_size = header.size(),
                                   .capacity = UsualCacheCapacity(header.size()),
                                   .read_only = request.read_only || !accessible};
  cache = VaultCacheStart(settings, container.get(), VaultBitmapCheck(*bitmap));
  VaultBitmapSetCache(*bitmap, cache.get());
  transactions = VaultTxManagerStart(
      *container, *bitmap, *cache,
      {.journaling = request.journaling,
       .types = page_types,
       .page_moved = request.page_moved,
       .compaction_threshold = CompactionThreshold(VaultBitmapCounts(*bitmap), request.read_only)});
  return 0;
}

int VaultMount::MarkOpen() {
  uint32_t marker = 0;
  if (int error = DrawOpenMarker(0, &marker)) return error;
  if (int error = container->WriteHeader([marker](HeaderPage& header) {
        header.Set32(HeaderOffset::kOpenMarker, marker);
        header.ForgetCommits();
      }))
    return error;
  return container->Barrier(BarrierPoint::kNewMarker);
}

// A look at a container that crashed shows what was committed, without touching the file. Where that fails, what
// the file holds is shown: it may be the last way to it.
int VaultMount::ReplayAside(VaultIo& io, const MountRequest& request, uint32_t page_count) {
  overlay = std::make_unique<OverlayIo>(&io, request.header.size());
  VaultContainer replayed(overlay.get(), request.header, request.header_page, page_count, false, cipher);
  replayed.SilenceDamage(true);
  if (int error = VaultReplay(replayed, page_types)) return error;
  container = std::make_unique<VaultContainer>(overlay.get(), request.header, request.header_page, page_count,
                                               true, cipher);
  return 0;
}

int VaultMount::Stop() {
  if (container == nullptr || container->read_only() || !accessible) return 0;
  if (transactions == nullptr) return container->failure();
  if (int error = VaultTxManagerFinishCommits(*transactions)) return error;
  if (VaultTxManagerActive(*transactions) != 0) return VaultError::kTransactionsActive;
  if (int error = VaultCacheFlushAll(*cache)) return error;
  VaultTxManagerTrimPages(*transactions);
  if (int error = container->Barrier(BarrierPoint::kClosedPages)) return error;
  const BitmapCounts counts = VaultBitmapCounts(*bitmap);
  if (int error = container->WriteHeader([&counts](HeaderPage& header) {
        StoreBitmapCounts(counts, &header);
        header.Set32(HeaderOffset::kOpenMarker, 0);
        header.ForgetCommits();
      }))
    return error;
  return container->Barrier(BarrierPoint::kClosedHeader);
}

}  // namespace tarn::vault
