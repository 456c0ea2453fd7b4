// What the layers of the page store share of one open container: its pages on the disk, its header page, the
// barriers that make writes durable, and the error after which nothing may be written any more.
//
// Any thread may call anything here. The header's lock is taken inside all others but the cache's.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "vault/base/header_page.h"
#include "vault/base/seal.h"
#include "vault/io/vault_io.h"
#include "vault/pages/page_cache.h"
#include "vault/pages/page_cipher.h"

namespace tarn::vault {

// What a barrier is for. Tests drop one kind at a time and must then see data lost.
enum class BarrierPoint : int {
  kNone,
  kNewContainer,     // all of a container that was just made
  kJournal,          // the journaled pages, before a slot names them
  kSlot,             // the slot: from here on a commit counts
  kApplied,          // the applied pages, before the slot is cleared
  kSlotCleared,      // the cleared slot, before its pages are used again
  kTakenOver,        // what a crashed process left, before recovery relies on it
  kClosedPages,      // all pages, before the header says that the container was closed
  kClosedHeader,     // that header
  kRecoveredPages,   // all that recovery wrote, before the header forgets the slots
  kRecoveredHeader,  // that header, before anything else is written
  kNewMarker,        // the open marker after a clean close, before anything else is written
};

void DropBarriersForTest(BarrierPoint point);

using PageCipherPtr = std::shared_ptr<const VaultPageCipher>;

// Pieces of a page, a bit for each, as in VaultCacheUsedPieces.
inline constexpr uint32_t kAllRoom = 0xFFFF;
inline constexpr uint32_t kSmallRoom = 3;  // enough for the records of a file with 4 KiB in them

class VaultContainer : public PageStore {
 public:
  // Without a cipher the pages of an encrypted container are kInvalidPassword.
  VaultContainer(VaultIo* io, HeaderPage header, uint32_t header_page, uint32_t page_count, bool read_only,
                 PageCipherPtr cipher = nullptr)
      : io_(io),
        cipher_(std::move(cipher)),
        is_encrypted_(header.IsEncrypted()),
        header_(std::move(header)),
        header_page_(header_page),
        page_size_(header_.size()),
        page_count_(page_count),
        read_only_(read_only) {}

  uint32_t page_size() const { return page_size_; }
  uint32_t header_page() const { return header_page_; }
  uint32_t page_count() const { return page_count_; }
  bool read_only() const { return read_only_; }

  // From now on pages are read and written so. Nobody does either meanwhile.
  void SetCipher(PageCipherPtr cipher) {
    zeros_from_ = UINT32_MAX;
    room_.clear();
    is_encrypted_ = cipher != nullptr;
    cipher_ = std::move(cipher);
  }

  // A page beyond the end is damage: something refers to it.
  int ReadPage(uint32_t number, uint8_t* bytes) override;
  int ReadPages(uint32_t number, std::span<uint8_t* const> pages) override;
  void WillRead(uint32_t number, uint32_t count) override;
  bool TryReadContents(uint32_t number, uint32_t first, std::span<const std::span<uint8_t>> parts) override;
  int WriteParts(const std::vector<PagePart>& parts) override;
  bool HoldsZeros(uint32_t number) const override { return !is_encrypted_ && number >= zeros_from_; }
  bool Encrypts() const override { return is_encrypted_; }
  bool TakesWholePagesOnly() const override {
    return io_->WholePagesOnly() || (cipher_ != nullptr && cipher_->WholePagesOnly());
  }

  // Makes the container longer or shorter. New pages have all their room on the disk.
  [[nodiscard]] int SetPageCount(uint32_t count);
  // Adds pages with kSmallRoom, where the store can. That is written already: the next flush then takes much less time.
  [[nodiscard]] int AddSmallPages(uint32_t count);

  // Most of a large page with records or names is empty, and needs no room on the disk: zeros are written only where there
  // is some. Before a commit counts, its pages and their homes get room for all that they use, or it gets kDiskFull. The
  // bitmap sees to it that who deletes finds some (VaultBitmapAllocate).
  void AllowTrimming(bool allows) { allows_trimming_ = allows && !io_->WholePagesOnly(); }
  bool Trims() const { return allows_trimming_ && can_trim_ && page_size_ >= kLargePage && !is_encrypted_; }
  void TrimPage(uint32_t number, uint32_t used_pieces);
  void EmptyPage(uint32_t number);                              // which nobody uses
  bool LacksRoom(uint32_t number, uint32_t pieces = kAllRoom);  // as far as it is known
  bool MayHaveRoom(uint32_t number, uint32_t but = 0);          // for other pieces than these
  [[nodiscard]] int ReservePages(uint32_t first, uint32_t count);
  [[nodiscard]] int ReservePieces(uint32_t number, uint32_t pieces);
  void NoteRoom(uint32_t number, uint32_t pieces);  // that it has, as who has read it knows
  // A recovery writes whole pages, and has to on a full disk, too.
  void SetRecovers(bool recovers) { recovers_ = recovers && !io_->WholePagesOnly(); }

  // Writes the pages from one number up to another, which nobody uses yet.
  [[nodiscard]] int FillWithZeros(uint32_t first, uint32_t end);

  // A copy of the header as it is now.
  HeaderPage Header();
  // Changes the header in memory; the next write of it carries the change.
  void ChangeHeader(const std::function<void(HeaderPage&)>& change);
  // Changes the header and writes it. `ticket` names the barrier that will cover the write.
  [[nodiscard]] int WriteHeader(const std::function<void(HeaderPage&)>& change, uint64_t* ticket = nullptr);

  // Puts a commit's seal into the header page.
  [[nodiscard]] int WriteSeal(const Seal& seal, uint64_t* ticket);

  // Notes in the header that a page was found damaged. Returns kCorrupted, for the caller to pass on.
  int ReportDamage(uint8_t module, uint16_t location, uint32_t page);
  void SilenceDamage(bool silent) { silent_ = silent; }

  // Barriers are shared: one flush serves all whose writes had ended when it began. A ticket is the number of
  // the first flush that covers everything written until now.
  uint64_t BarrierTicket();
  bool IsCovered(uint64_t ticket, BarrierPoint point);
  // Returns when that flush has ended, and runs it if nobody does. Its failure is final for the container:
  // nobody knows what it dropped, and the next one would succeed without it.
  [[nodiscard]] int WaitForBarrier(uint64_t ticket, BarrierPoint point) { return Wait(ticket, point, false); }
  [[nodiscard]] int Barrier(BarrierPoint point) { return WaitForBarrier(BarrierTicket(), point); }

  // For who will write a little at once and then need another barrier: the next flush waits for that. Without it
  // each of several threads would come just too late for the flush that the others begin.
  [[nodiscard]] int BarrierBeforeWrite(BarrierPoint point) { return Wait(BarrierTicket(), point, true); }
  void EndWriteAfterBarrier();

  // The error after which the container is left as it is on the disk, for the next open to recover. 0 = none.
  int failure() const { return failure_; }
  int Fail(int error);
  void Latch(int error);  // the same, but who waits hears nothing yet: under any lock
  // Called without a lock whenever somebody learns of the failure, to wake those who wait for something else.
  void SetFailureHook(std::function<void()> hook) { failure_hook_ = std::move(hook); }

 private:
  [[nodiscard]] int Decrypt(uint32_t number, uint8_t* bytes);
  [[nodiscard]] int WriteHeaderBytes(uint32_t first, uint32_t end);
  [[nodiscard]] int WriteRun(const PagePart* parts, size_t count, uint32_t length);
  struct PageRoom {
    uint16_t has = 0;
    uint16_t lacks = 0;
  };
  enum class Room { kHas, kMayHave, kLacks };
  uint32_t PiecesOfPage() const { return (1u << page_size_ / kPieceSize) - 1; }
  PageRoom RoomOf(uint32_t number);
  void SetRoom(uint32_t first, uint32_t end, uint32_t pieces, Room room);
  void NoteNewPages(uint64_t old_size, uint32_t count, uint32_t pieces);
  bool MakeHole(uint32_t number, uint32_t first_piece, uint32_t end_piece);
  void GiveBackPieces(uint32_t number, uint32_t pieces);
  [[nodiscard]] int WriteWithHoles(const PagePart& part);
  [[nodiscard]] int WriteEncrypted(const PagePart* parts, size_t count, uint32_t length);
  [[nodiscard]] int Wait(uint64_t ticket, BarrierPoint point, bool will_write);

  VaultIo* const io_;
  PageCipherPtr cipher_;
  bool is_encrypted_;

  std::mutex header_lock_;  // guards header_ and keeps its writes in order
  HeaderPage header_;
  bool has_seals_ = true;  // in the page on the disk, as far as it is known

  const uint32_t header_page_;
  const uint32_t page_size_;
  std::atomic<uint32_t> page_count_;
  std::atomic<uint32_t> zeros_from_ = UINT32_MAX;  // behind all that was written since the container grew
  const bool read_only_;
  std::atomic<bool> allows_trimming_ = false;
  std::atomic<bool> can_trim_ = true;  // until the store refuses; pages may have holes even then
  std::atomic<bool> recovers_ = false;

  std::mutex room_lock_;        // guards the next
  std::vector<PageRoom> room_;  // of large pages, as far as it is known
  std::atomic<bool> silent_ = false;
  std::atomic<int> failure_ = 0;
  std::function<void()> failure_hook_;

  std::mutex barrier_lock_;  // guards all below
  std::condition_variable barrier_changed_;
  uint64_t barriers_begun_ = 0;
  uint64_t barriers_done_ = 0;
  bool barrier_running_ = false;
  std::vector<uint64_t> will_write_;  // tickets of those who wait and will write at once
  uint32_t writing_ = 0;              // those of them whose barrier has ended
};

}  // namespace tarn::vault
