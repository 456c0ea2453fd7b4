// A disk that remembers what was done to it, and shows what a power cut at any moment could leave of that.
//
// A 512-byte sector arrives whole or not at all. Between two flushes any of them may arrive, in any order.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/errors.h"
#include "vault/io/vault_io.h"

namespace tarn::vault::test {

struct DiskEvent {
  enum Kind { kWrite, kSize, kFlush, kFailedFlush } kind;
  uint64_t offset = 0;  // of a size change the size, of a flush how many events had happened when it began
  std::vector<uint8_t> bytes = {};
};

using DiskBytes = std::vector<uint8_t>;
constexpr uint64_t kSector = 512;

// Numbers that look random and are the same for the same seed.
class Dice {
 public:
  explicit Dice(uint64_t seed) : state_(seed * 0x9E3779B97F4A7C15) {}
  uint32_t Roll(uint32_t sides) { return static_cast<uint32_t>((Next() >> 32) * sides >> 32); }
  bool Coin() { return (Next() >> 40 & 1) != 0; }

 private:
  uint64_t Next() {
    uint64_t mixed = state_ += 0x9E3779B97F4A7C15;
    mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
    mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
    return mixed ^ mixed >> 31;
  }
  uint64_t state_;
};

// Makes one call fail, or all from there on. Counted are the kinds of calls that can fail.
struct DiskFault {
  static constexpr size_t kNever = SIZE_MAX;
  size_t call = kNever;
  bool forever = false;
  int error = platform::SystemError::kIoDevice;
  bool writes = true;
  bool sizes = true;
  bool flushes = true;
};

class CrashDisk {
 public:
  explicit CrashDisk(DiskBytes bytes = {}) : now_(std::move(bytes)), at_start_(now_) {}

  // What a killed process leaves: the next one reads the unflushed events too, but a power cut takes them.
  CrashDisk(DiskBytes durable, const std::vector<DiskEvent>& unflushed) : CrashDisk(std::move(durable)) {
    for (const DiskEvent& event : unflushed)
      (void)(event.kind == DiskEvent::kSize
                 ? SetSize(event.offset)
                 : Write(event.offset, event.bytes.data(), static_cast<uint32_t>(event.bytes.size())));
  }

  // All events can still be read, but only sizes are on the disk. A flush that covers nothing stands for them.
  void LoseUnflushed() {
    at_start_.resize(now_.size());
    log_ = {{DiskEvent::kFlush}};
  }

  // Forgets the past: cuts are made from here on.
  void StartLog() {
    std::lock_guard lock(lock_);
    at_start_ = now_;
    log_.clear();
    calls_ = 0;
  }
  void SetFault(const DiskFault& fault) {
    std::lock_guard lock(lock_);
    fault_ = fault;
    calls_ = 0;
  }
  size_t EventCount() {
    std::lock_guard lock(lock_);
    return log_.size();
  }
  size_t CallCount() {
    std::lock_guard lock(lock_);
    return calls_;
  }
  const std::vector<DiskEvent>& log() const { return log_; }
  const DiskBytes& at_start() const { return at_start_; }
  const DiskBytes& now() const { return now_; }

  int Write(uint64_t offset, const void* data, uint32_t length) {
    std::lock_guard lock(lock_);
    if (int error = Fault(DiskEvent::kWrite)) return error;
    const auto* bytes = static_cast<const uint8_t*>(data);
    if (offset + length > now_.size()) now_.resize(offset + length);
    std::copy_n(bytes, length, now_.begin() + static_cast<ptrdiff_t>(offset));
    log_.push_back({DiskEvent::kWrite, offset, {bytes, bytes + length}});
    return 0;
  }
  int SetSize(uint64_t size) {
    std::lock_guard lock(lock_);
    if (int error = Fault(DiskEvent::kSize)) return error;
    now_.resize(size);
    log_.push_back({DiskEvent::kSize, size});
    return 0;
  }
  // Covers what had happened when it began; others go on writing meanwhile.
  int Flush() {
    std::unique_lock lock(lock_);
    const int error = Fault(DiskEvent::kFlush);
    const size_t begin = log_.size();
    lock.unlock();
    std::this_thread::sleep_for(flush_time_);
    lock.lock();
    log_.push_back({error == 0 ? DiskEvent::kFlush : DiskEvent::kFailedFlush, begin});
    return error;
  }
  void SetFlushTime(std::chrono::microseconds time) { flush_time_ = time; }
  void SetReadTime(std::chrono::microseconds time) { read_time_ = time; }  // of each buffer of several
  std::chrono::microseconds ReadTime() const { return read_time_; }
  int Read(uint64_t offset, void* buffer, uint32_t length) {
    std::lock_guard lock(lock_);
    if (offset + length > now_.size()) return platform::SystemError::kEndOfFile;
    std::memcpy(buffer, now_.data() + offset, length);
    return 0;
  }
  uint64_t Size() {
    std::lock_guard lock(lock_);
    return now_.size();
  }

 private:
  int Fault(DiskEvent::Kind kind) {
    const bool can_fail = kind == DiskEvent::kWrite  ? fault_.writes
                          : kind == DiskEvent::kSize ? fault_.sizes
                                                     : fault_.flushes;
    if (!can_fail) return 0;
    size_t call = calls_++;
    bool fails = call == fault_.call || (fault_.forever && call > fault_.call);
    return fails ? fault_.error : 0;
  }

  std::mutex lock_;
  DiskBytes now_;  // what a read sees, whether it would survive or not
  DiskBytes at_start_;
  std::vector<DiskEvent> log_;
  DiskFault fault_;
  size_t calls_ = 0;
  std::chrono::microseconds flush_time_{0};
  std::chrono::microseconds read_time_{0};
};

// The disk as a container's store. The disk outlives the handle.
class CrashStore : public VaultIo {
 public:
  explicit CrashStore(std::shared_ptr<CrashDisk> disk) : disk_(std::move(disk)) {}

  int Create(const std::u16string&, bool) override { return disk_->SetSize(0); }
  int Open(const std::u16string&, bool*) override { return 0; }
  int Close() override { return 0; }
  int Flush() override { return disk_->Flush(); }
  int GetSize(uint64_t* size) override {
    *size = disk_->Size();
    return 0;
  }
  int SetSize(uint64_t size) override { return disk_->SetSize(size); }
  bool Lengthen(uint64_t size) override { return disk_->SetSize(size) == 0; }
  int Read(uint64_t offset, void* buffer, uint32_t length) override {
    return disk_->Read(offset, buffer, length);
  }
  bool TryRead(uint64_t offset, std::span<const std::span<uint8_t>> buffers) override {
    for (const std::span<uint8_t>& buffer : buffers) {
      if (disk_->ReadTime().count() > 0) std::this_thread::sleep_for(disk_->ReadTime());
      if (disk_->Read(offset, buffer.data(), static_cast<uint32_t>(buffer.size())) != 0) return false;
      offset += buffer.size();
    }
    return true;
  }
  int Write(uint64_t offset, const void* data, uint32_t length) override {
    return disk_->Write(offset, data, length);
  }
  bool MakeHole(uint64_t offset, uint64_t length) override {
    return disk_->Write(offset, DiskBytes(length).data(), static_cast<uint32_t>(length)) == 0;
  }

 private:
  std::shared_ptr<CrashDisk> disk_;
};

// What a cut leaves of the events since the last flush.
enum class Leftover {
  kEverything,
  kNothing,
  kTornLastWrite,
  kSizesOnly,
  kWritesOnly,
  kSomeSectors,  // by the seed; from here on every further value is another seed
};

// Walks along a disk's log and makes the images of cuts there.
class PowerCuts {
 public:
  explicit PowerCuts(const CrashDisk& disk) : log_(disk.log()), durable_(disk.at_start()) {}

  // The power fails when this many events have happened. Only forward.
  void MoveTo(size_t event_count) {
    for (; next_ < event_count; ++next_) {
      const DiskEvent& event = log_[next_];
      if (event.kind != DiskEvent::kFlush && event.kind != DiskEvent::kFailedFlush) continue;
      // After a failed flush the system believes that everything is on the disk. Sizes are its own affair: it
      // does not lose them.
      const bool failed = event.kind == DiskEvent::kFailedFlush;
      durable_ = Apply(durable_, flushed_, event.offset, failed ? SomeSectors(next_) : Leftover::kEverything,
                       failed);
      flushed_ = event.offset;
    }
  }

  // Sectors and sizes that can still get lost.
  size_t PendingCount() const {
    size_t count = 0;
    for (size_t i = flushed_; i < next_; ++i)
      count += log_[i].kind == DiskEvent::kWrite ? (log_[i].bytes.size() + kSector - 1) / kSector
                                                 : log_[i].kind == DiskEvent::kSize;
    return count;
  }

  // The process is killed, and the power stays on. What it had not flushed can be lost for good, although it can be read:
  // a flush may have failed, or the next process doesn't know of a file that it has to flush.
  std::shared_ptr<CrashDisk> AfterKill(bool is_lost) const {
    std::vector<DiskEvent> unflushed;
    for (size_t i = flushed_; i < next_; ++i)
      if (log_[i].kind == DiskEvent::kWrite || log_[i].kind == DiskEvent::kSize) unflushed.push_back(log_[i]);
    auto disk = std::make_shared<CrashDisk>(durable_, unflushed);
    if (is_lost) disk->LoseUnflushed();
    return disk;
  }

  DiskBytes Image(Leftover leftover) const { return Apply(durable_, flushed_, next_, leftover); }

  static Leftover SomeSectors(size_t seed) {
    return static_cast<Leftover>(static_cast<int>(Leftover::kSomeSectors) + static_cast<int>(seed % 1000000));
  }

 private:
  DiskBytes Apply(DiskBytes image, size_t first, size_t end, Leftover leftover,
                  bool sizes_stay = false) const {
    if (leftover == Leftover::kNothing) return image;
    const bool is_random = leftover >= Leftover::kSomeSectors;
    Dice dice(static_cast<uint64_t>(leftover) << 32 | end);
    const bool keeps_sizes = sizes_stay || (is_random ? dice.Coin() : leftover != Leftover::kWritesOnly);
    const bool may_extend = is_random ? dice.Coin() : true;
    const bool loses_one = is_random && dice.Coin();  // else half of them
    size_t until_lost = loses_one ? dice.Roll(static_cast<uint32_t>(PendingCount())) : 0;
    size_t last_write = end;
    while (last_write > first && log_[last_write - 1].kind != DiskEvent::kWrite) --last_write;
    for (size_t i = first; i < end; ++i) {
      const DiskEvent& event = log_[i];
      if (event.kind == DiskEvent::kSize && keeps_sizes) image.resize(event.offset);
      if (event.kind != DiskEvent::kWrite || leftover == Leftover::kSizesOnly) continue;
      const bool is_torn = leftover == Leftover::kTornLastWrite && i + 1 == last_write;
      for (uint64_t at = 0; at < event.bytes.size(); at += kSector) {
        if (is_torn && at >= event.bytes.size() / 2) break;
        if (loses_one ? until_lost-- == 0 : is_random && dice.Coin()) continue;
        PutSector(event, at, may_extend, &image);
      }
    }
    return image;
  }

  static void PutSector(const DiskEvent& event, uint64_t at, bool may_extend, DiskBytes* image) {
    uint64_t length = std::min<uint64_t>(kSector, event.bytes.size() - at);
    if (event.offset + at + length > image->size()) {
      if (!may_extend) return;
      image->resize(event.offset + at + length);
    }
    std::copy_n(event.bytes.begin() + static_cast<ptrdiff_t>(at), length,
                image->begin() + static_cast<ptrdiff_t>(event.offset + at));
  }

  const std::vector<DiskEvent>& log_;
  DiskBytes durable_;
  size_t flushed_ = 0;  // events before this one can't be lost any more
  size_t next_ = 0;
};

}  // namespace tarn::vault::test
