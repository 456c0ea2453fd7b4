#include "vault/pages/container.h"

#include <algorithm>
#include <utility>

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
  const uint8_t type = parts->page[PageOffset::kType] & PageType::kMask;
  if (recovers_ && page_size_ >= kLargePage && IsTrimmedType(type)) return WriteRecovered(*parts);
  if (count == 1) return io_->Write(offset, parts->page + parts->first, length);
  std::vector<uint8_t> bytes;
  bytes.reserve(length);
  for (const PagePart* part = parts; part < parts + count; ++part)
    bytes.insert(bytes.end(), part->page + part->first, part->page + part->first + part->length);
  return io_->Write(offset, bytes.data(), length);
}

int VaultContainer::WriteRecovered(const PagePart& page) {
  for (uint32_t first = 0, end = 0; first < page_size_; first = end) {
    const bool is_hole = IsZero(page.page + first, kPieceSize);
    do end += kPieceSize;
    while (end < page_size_ && IsZero(page.page + end, kPieceSize) == is_hole);
    const uint64_t offset = uint64_t{page.number} * page_size_ + first;
    if (is_hole && io_->MakeHole(offset, end - first)) continue;
    if (int error = io_->Write(offset, page.page + first, end - first)) return error;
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
  const uint32_t end = static_cast<uint32_t>((size + page_size_ - 1) / page_size_);
  if (zeros_from_ > std::min(count, end)) zeros_from_ = count > end ? end : UINT32_MAX;
  NoteRoom(end, count);
  page_count_ = count;
  return 0;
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

void VaultContainer::TrimPage(uint32_t number, uint32_t used_pieces) {
  const uint32_t end = page_size_ / kPieceSize;
  for (uint32_t piece = 0; piece < end; ++piece) {
    const uint32_t first = piece;
    while (piece < end && (used_pieces >> piece & 1) == 0) ++piece;
    if (piece == first) continue;
    {
      std::lock_guard lock(room_lock_);
      if (number < have_room_.size()) have_room_[number] = false;
    }
    const uint64_t offset = uint64_t{number} * page_size_ + uint64_t{first} * kPieceSize;
    if (!io_->MakeHole(offset, uint64_t{piece - first} * kPieceSize)) allows_trimming_ = false;
  }
}

bool VaultContainer::LacksRoom(uint32_t number) {
  if (page_size_ < kLargePage) return false;
  std::lock_guard lock(room_lock_);
  return number >= have_room_.size() || !have_room_[number];
}

int VaultContainer::ReservePages(uint32_t first, uint32_t count) {
  if (int error = io_->Reserve(uint64_t{first} * page_size_, uint64_t{count} * page_size_)) return error;
  NoteRoom(first, first + count);
  return 0;
}

void VaultContainer::NoteRoom(uint32_t first, uint32_t end) {
  if (page_size_ < kLargePage || first >= end) return;
  std::lock_guard lock(room_lock_);
  if (end > have_room_.size()) have_room_.resize(end);
  std::fill(have_room_.begin() + first, have_room_.begin() + end, true);
}

int VaultContainer::ReservePieces(uint32_t number, uint32_t pieces) {
  for (uint32_t piece = 0; pieces >> piece != 0; ++piece)
    if ((pieces >> piece & 1) != 0)
      if (int error = io_->Reserve(uint64_t{number} * page_size_ + piece * kPieceSize, kPieceSize))
        return error;
  return 0;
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
