#include "vault/pages/container.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "platform/errors.h"
#include "vault/base/os.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

std::atomic<BarrierPoint> dropped_point = BarrierPoint::kNone;

struct Damage {
  enum : uint32_t { kPage = 0, kKind = 4, kModule = 5, kLocation = 6, kSize = 8 };
};
constexpr uint8_t kThisModule = 20;
constexpr uint16_t kBeyondEnd = 1;
constexpr uint32_t kLargestWrite = 64 << 10;

uint32_t PiecesOf(const PagePart& part) {
  return (1u << (part.first + part.length) / kPieceSize) - (1u << part.first / kPieceSize);
}

// Calls it with the ends of each run of pieces until it returns an error.
int ForEachRun(uint32_t pieces, const std::function<int(uint32_t first, uint32_t end)>& visit) {
  while (pieces != 0) {
    const auto first = static_cast<uint32_t>(std::countr_zero(pieces));
    const uint32_t end = first + static_cast<uint32_t>(std::countr_one(pieces >> first));
    if (int error = visit(first, end)) return error;
    pieces &= ~0u << end;
  }
  return 0;
}

}  // namespace

void DropBarriersForTest(BarrierPoint point) {
  dropped_point = point;
}

int VaultContainer::ReadPage(uint32_t number, uint8_t* bytes) {
  if (number >= page_count_) return ReportDamage(kThisModule, kBeyondEnd, number);
  if (int error = io_->Read(uint64_t{number} * page_size_, bytes, page_size_)) return error;
  return Decrypt(number, bytes);
}

int VaultContainer::ReadPages(uint32_t number, std::span<uint8_t* const> pages) {
  std::vector<std::span<uint8_t>> buffers;
  for (uint8_t* bytes : pages) buffers.emplace_back(bytes, page_size_);
  if (number + pages.size() > page_count_ || !io_->TryRead(uint64_t{number} * page_size_, buffers))
    return PageStore::ReadPages(number, pages);
  for (uint8_t* bytes : pages)
    if (int error = Decrypt(number++, bytes)) return error;
  return 0;
}

int VaultContainer::Decrypt(uint32_t number, uint8_t* bytes) {
  if (!is_encrypted_ || VaultPageCipher::IsPlain(bytes)) return 0;
  return cipher_ != nullptr ? cipher_->Decrypt(number, {bytes, page_size_})
                            : int{VaultError::kInvalidPassword};
}

void VaultContainer::WillRead(uint32_t number, uint32_t count) {
  constexpr uint64_t kMostBytes = 2 << 20;  // who reads more finds the system reading ahead
  io_->WillRead(uint64_t{number} * page_size_, std::min(uint64_t{count} * page_size_, kMostBytes));
}

bool VaultContainer::TryReadContents(uint32_t number, uint32_t first,
                                     std::span<const std::span<uint8_t>> parts) {
  if (is_encrypted_ || number + parts.size() > page_count_) return false;
  uint8_t header[kPageHeaderSize];
  std::vector<std::span<uint8_t>> buffers;
  for (const std::span<uint8_t>& part : parts) {
    if (!buffers.empty()) buffers.push_back(header);
    buffers.push_back(part);
  }
  return io_->TryRead(uint64_t{number} * page_size_ + kPageHeaderSize + first, buffers);
}

int VaultContainer::WriteParts(const std::vector<PagePart>& parts) {
  if (read_only_) return VaultError::kReadOnly;
  auto place = [this](const PagePart& part) { return uint64_t{part.number} * page_size_ + part.first; };
  for (size_t first = 0, end = 0; first < parts.size(); first = end) {
    uint32_t length = 0;
    do {
      length += parts[end++].length;
    } while (!io_->WholePagesOnly() && !recovers_ && end < parts.size() &&
             place(parts[first]) + length == place(parts[end]) &&
             length + parts[end].length <= kLargestWrite);
    if (failure_ != 0) return failure_;
    if (int error = WriteRun(&parts[first], end - first, length)) return error;
  }
  return 0;
}

// Neighbours go in one call: for small pages the calls cost more than the copying.
int VaultContainer::WriteRun(const PagePart* parts, size_t count, uint32_t length) {
  const uint32_t last = parts[count - 1].number;
  for (uint32_t from = zeros_from_; from <= last && !zeros_from_.compare_exchange_weak(from, last + 1);)
    continue;
  const uint64_t offset = uint64_t{parts->number} * page_size_ + parts->first;
  if (is_encrypted_) return WriteEncrypted(parts, count, length);
  const auto lacks_room = [this](const PagePart& part) { return LacksRoom(part.number, PiecesOf(part)); };
  if (std::any_of(parts, parts + count, lacks_room)) {
    for (const PagePart* part = parts; part < parts + count; ++part)
      if (int error = WriteWithHoles(*part)) return error;
    return 0;
  }
  if (count == 1) return io_->Write(offset, parts->page + parts->first, length);
  std::vector<uint8_t> bytes;
  bytes.reserve(length);
  for (const PagePart* part = parts; part < parts + count; ++part)
    bytes.insert(bytes.end(), part->page + part->first, part->page + part->first + part->length);
  return io_->Write(offset, bytes.data(), length);
}

int VaultContainer::WriteWithHoles(const PagePart& part) {
  const uint32_t has = RoomOf(part.number).has;
  const auto write = [&](uint32_t first, uint32_t end) {
    const uint32_t place = first * kPieceSize;
    const int error =
        io_->Write(uint64_t{part.number} * page_size_ + place, part.page + place, (end - first) * kPieceSize);
    SetRoom(part.number, part.number + 1, (1u << end) - (1u << first),
            error == 0 ? Room::kHas : Room::kMayHave);
    return error;
  };
  const uint32_t begin = part.first / kPieceSize, end = (part.first + part.length) / kPieceSize;
  const bool may_have_holes =
      (recovers_ || allows_trimming_) && IsTrimmedType(part.page[PageOffset::kType] & PageType::kMask);
  // The next who deletes something on a full disk needs the room of working copies.
  const bool is_copy = (part.page[PageOffset::kState] & PageState::kCopy) != 0;
  if (!may_have_holes || (recovers_ && is_copy))
    if (const int error = write(begin, end); !may_have_holes || error != platform::SystemError::kDiskFull)
      return error;
  const auto is_hole = [&](uint32_t piece) {
    return (has >> piece & 1) == 0 && IsZero(part.page + piece * kPieceSize, kPieceSize);
  };
  for (uint32_t first = begin, next = begin; first < end; first = next) {
    const bool makes_hole = is_hole(first);
    do ++next;
    while (next < end && is_hole(next) == makes_hole);
    if (makes_hole) {
      if (MakeHole(part.number, first, next)) continue;
      next = first + 1;  // on a full disk some of it may be a hole already
      if (MakeHole(part.number, first, next)) continue;
    }
    if (int error = write(first, next)) return error;
  }
  return 0;
}

int VaultContainer::WriteEncrypted(const PagePart* parts, size_t count, uint32_t length) {
  std::vector<uint8_t> bytes;
  bytes.reserve(length);
  std::vector<uint8_t> page;
  for (const PagePart* part = parts; part < parts + count; ++part) {
    const uint32_t end = TakesWholePagesOnly() ? page_size_ : part->first + part->length;
    page.assign(part->page, part->page + end);
    if (!VaultPageCipher::IsPlain(page.data())) {
      if (cipher_ == nullptr) return VaultError::kInvalidPassword;
      if (int error = cipher_->Encrypt(part->number, page)) return error;
    }
    bytes.insert(bytes.end(), page.begin() + part->first, page.begin() + part->first + part->length);
  }
  return io_->Write(uint64_t{parts->number} * page_size_ + parts->first, bytes.data(), length);
}

int VaultContainer::SetPageCount(uint32_t count) {
  if (read_only_) return VaultError::kReadOnly;
  if (failure_ != 0) return failure_;
  uint64_t size = 0;  // may be more than the pages that count
  if (int error = io_->GetSize(&size)) return error;
  if (int error = io_->SetSize(uint64_t{count} * page_size_)) return error;
  NoteNewPages(size, count, kAllRoom);
  return 0;
}

int VaultContainer::AddSmallPages(uint32_t count) {
  static constexpr uint8_t kZeros[std::bit_width(kSmallRoom) * kPieceSize] = {};
  if (read_only_) return VaultError::kReadOnly;
  if (failure_ != 0) return failure_;
  uint64_t size = 0;
  if (int error = io_->GetSize(&size)) return error;
  const uint32_t first = page_count_, end = first + count;
  if (size != uint64_t{first} * page_size_ || !io_->Lengthen(uint64_t{end} * page_size_))
    return SetPageCount(end);
  for (uint32_t number = first; number < end; ++number)
    if (int error = io_->Write(uint64_t{number} * page_size_, kZeros, sizeof kZeros)) {
      const int failed = io_->SetSize(size);
      return failed != 0 ? failed : error;
    }
  NoteNewPages(size, end, kSmallRoom);
  return 0;
}

void VaultContainer::NoteNewPages(uint64_t old_size, uint32_t count, uint32_t pieces) {
  const uint32_t end = static_cast<uint32_t>((old_size + page_size_ - 1) / page_size_);
  if (zeros_from_ > std::min(count, end)) zeros_from_ = count > end ? end : UINT32_MAX;
  {
    std::lock_guard lock(room_lock_);
    room_.resize(std::min<size_t>({room_.size(), end, count}));
  }
  SetRoom(end, count, kAllRoom & ~pieces, Room::kLacks);
  SetRoom(end, count, pieces, Room::kHas);
  page_count_ = count;
}

int VaultContainer::FillWithZeros(uint32_t first, uint32_t end) {
  const std::vector<uint8_t> zeros(std::max(kLargestWrite, page_size_));
  const uint32_t at_once = static_cast<uint32_t>(zeros.size()) / page_size_;
  for (; first < end; first += at_once) {
    const uint32_t count = std::min(at_once, end - first);
    if (int error = io_->Write(uint64_t{first} * page_size_, zeros.data(), count * page_size_)) return error;
  }
  return 0;
}

bool VaultContainer::MakeHole(uint32_t number, uint32_t first_piece, uint32_t end_piece) {
  const uint32_t pieces = (1u << end_piece) - (1u << first_piece);
  if ((pieces & ~RoomOf(number).lacks) == 0) return true;
  SetRoom(number, number + 1, pieces, Room::kLacks);  // before somebody relies on it
  const uint64_t offset = uint64_t{number} * page_size_ + uint64_t{first_piece} * kPieceSize;
  if (io_->MakeHole(offset, uint64_t{end_piece - first_piece} * kPieceSize)) return true;
  SetRoom(number, number + 1, pieces, Room::kMayHave);
  can_trim_ = false;
  return false;
}

void VaultContainer::TrimPage(uint32_t number, uint32_t used_pieces) {
  const uint32_t holes = PiecesOfPage() & ~(used_pieces | kSmallRoom | RoomOf(number).lacks);
  (void)ForEachRun(holes, [&](uint32_t first, uint32_t end) { return MakeHole(number, first, end) ? 0 : 1; });
}

void VaultContainer::EmptyPage(uint32_t number) {
  (void)MakeHole(number, 0, page_size_ / kPieceSize);
}

bool VaultContainer::LacksRoom(uint32_t number, uint32_t pieces) {
  return page_size_ >= kLargePage && (pieces & PiecesOfPage() & ~RoomOf(number).has) != 0;
}

bool VaultContainer::MayHaveRoom(uint32_t number, uint32_t but) {
  return (PiecesOfPage() & ~(RoomOf(number).lacks | but)) != 0;
}

int VaultContainer::ReservePages(uint32_t first, uint32_t count) {
  const int error = io_->Reserve(uint64_t{first} * page_size_, uint64_t{count} * page_size_);
  if (error == 0)
    SetRoom(first, first + count, kAllRoom, Room::kHas);
  else
    for (uint32_t number = first; number < first + count; ++number) GiveBackPieces(number, kAllRoom);
  return error;
}

int VaultContainer::ReservePieces(uint32_t number, uint32_t pieces) {
  if (!LacksRoom(number, pieces)) return 0;
  return ForEachRun(pieces & PiecesOfPage() & ~RoomOf(number).has, [&](uint32_t first, uint32_t end) {
    const uint32_t run = (1u << end) - (1u << first);
    const uint64_t offset = uint64_t{number} * page_size_ + uint64_t{first} * kPieceSize;
    const int error = io_->Reserve(offset, uint64_t{end - first} * kPieceSize);
    if (error == 0)
      NoteRoom(number, run);
    else
      GiveBackPieces(number, run);
    return error;
  });
}

// Whoever fails to reserve may have got some of it.
void VaultContainer::GiveBackPieces(uint32_t number, uint32_t pieces) {
  (void)ForEachRun(pieces & RoomOf(number).lacks, [&](uint32_t first, uint32_t end) {
    const uint64_t offset = uint64_t{number} * page_size_ + uint64_t{first} * kPieceSize;
    return io_->MakeHole(offset, uint64_t{end - first} * kPieceSize) ? 0 : 1;
  });
}

void VaultContainer::NoteRoom(uint32_t number, uint32_t pieces) {
  SetRoom(number, number + 1, pieces, Room::kHas);
}

VaultContainer::PageRoom VaultContainer::RoomOf(uint32_t number) {
  std::lock_guard lock(room_lock_);
  return number < room_.size() ? room_[number] : PageRoom();
}

void VaultContainer::SetRoom(uint32_t first, uint32_t end, uint32_t pieces, Room room) {
  if (page_size_ < kLargePage || first >= end) return;
  const auto known = static_cast<uint16_t>(pieces & PiecesOfPage());
  std::lock_guard lock(room_lock_);
  if (end > room_.size()) room_.resize(end);
  for (uint32_t number = first; number < end; ++number) {
    PageRoom& page = room_[number];
    if (room == Room::kHas) page.has |= known;
    if (room == Room::kLacks) page.has = static_cast<uint16_t>(page.has & ~known), page.lacks |= known;
    if (room != Room::kLacks) page.lacks = static_cast<uint16_t>(page.lacks & ~known);
  }
}

HeaderPage VaultContainer::Header() {
  std::lock_guard lock(header_lock_);
  return header_;
}

void VaultContainer::ChangeHeader(const std::function<void(HeaderPage&)>& change) {
  std::lock_guard lock(header_lock_);
  change(header_);
}

int VaultContainer::WriteHeader(const std::function<void(HeaderPage&)>& change, uint64_t* ticket) {
  if (read_only_) return VaultError::kReadOnly;
  std::lock_guard lock(header_lock_);
  if (failure_ != 0) return failure_;
  change(header_);
  header_.Set(HeaderOffset::kLastWrite, VaultNow());
  const bool had_seals = std::exchange(has_seals_, HoldsSeals(header_));
  const bool forgets_seals = had_seals && !has_seals_ && HasSeals(page_size_);
  if (int error =
          WriteHeaderBytes(0, forgets_seals ? HeaderOffset::kSeals + kSealCount * kSealSize : kSectorSize))
    return error;
  if (ticket != nullptr) *ticket = BarrierTicket();
  return 0;
}

int VaultContainer::WriteHeaderBytes(uint32_t first, uint32_t end) {
  if (io_->WholePagesOnly()) first = 0, end = page_size_;
  return io_->Write(uint64_t{header_page_} * page_size_ + first, header_.bytes() + first, end - first);
}

int VaultContainer::WriteSeal(const Seal& seal, uint64_t* ticket) {
  std::lock_guard lock(header_lock_);
  if (failure_ != 0) return failure_;
  const bool is_announced = (header_.Get32(HeaderOffset::kVersionNeeded) & kSealedCommits) != 0;
  header_.SetNeeded(kSealedCommits, true);
  StoreSeal(seal, &header_);
  has_seals_ = true;
  if (!is_announced)
    if (int error = WriteHeaderBytes(0, kSectorSize)) return error;
  const uint32_t place = SealPlace(seal.number);
  if (int error = WriteHeaderBytes(place, place + kSealSize)) return error;
  *ticket = BarrierTicket();
  return 0;
}

int VaultContainer::ReportDamage(uint8_t module, uint16_t location, uint32_t page) {
  if (silent_) return VaultError::kCorrupted;
  std::lock_guard lock(header_lock_);
  header_.Set32(HeaderOffset::kFlags, header_.Get32(HeaderOffset::kFlags) | kFlagDamaged);
  for (uint32_t i = 0; i < kDamageCount; ++i) {
    uint32_t record = HeaderOffset::kDamage + i * Damage::kSize;
    if (header_.Get<uint16_t>(record + Damage::kKind) != 0) continue;
    header_.Set32(record + Damage::kPage, page);
    header_.Set<uint8_t>(record + Damage::kModule, module);
    header_.Set<uint16_t>(record + Damage::kLocation, location);
    break;
  }
  return VaultError::kCorrupted;
}

uint64_t VaultContainer::BarrierTicket() {
  std::lock_guard lock(barrier_lock_);
  return barriers_begun_ + 1;
}

bool VaultContainer::IsCovered(uint64_t ticket, BarrierPoint point) {
  if (point == dropped_point) return true;
  std::lock_guard lock(barrier_lock_);
  return barriers_done_ >= ticket;
}

int VaultContainer::Wait(uint64_t ticket, BarrierPoint point, bool will_write) {
  std::unique_lock lock(barrier_lock_);
  if (will_write) will_write_.push_back(ticket);
  while (failure_ == 0 && barriers_done_ < ticket && point != dropped_point) {
    if (barrier_running_ || writing_ > 0) {
      barrier_changed_.wait(lock);
      continue;
    }
    barrier_running_ = true;
    uint64_t number = ++barriers_begun_;
    lock.unlock();
    int error = io_->Flush();
    lock.lock();
    barrier_running_ = false;
    if (error == 0)
      barriers_done_ = number;
    else
      Latch(error);  // before the others wake: they would flush again, and succeed
    writing_ += static_cast<uint32_t>(
        std::erase_if(will_write_, [number](uint64_t waits_for) { return waits_for <= number; }));
    barrier_changed_.notify_all();
    if (error == 0) continue;
    lock.unlock();
    return Fail(error);
  }
  // Nobody's flush has counted it yet: it came too late for one, or for a failed container.
  if (auto place = std::find(will_write_.begin(), will_write_.end(), ticket);
      will_write && place != will_write_.end()) {
    will_write_.erase(place);
    ++writing_;
  }
  return failure_;
}

void VaultContainer::EndWriteAfterBarrier() {
  std::lock_guard lock(barrier_lock_);
  if (--writing_ == 0) barrier_changed_.notify_one();  // to begin the flush that all who wait need
}

void VaultContainer::Latch(int error) {
  int none = 0;
  failure_.compare_exchange_strong(none, error);
}

int VaultContainer::Fail(int error) {
  Latch(error);
  {
    std::lock_guard lock(barrier_lock_);
    barrier_changed_.notify_all();
  }
  if (failure_hook_) failure_hook_();
  return failure_;
}

}  // namespace tarn::vault
