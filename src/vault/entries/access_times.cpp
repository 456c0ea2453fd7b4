#include "vault/entries/access_times.h"

#include <utility>

#include "vault/base/os.h"

namespace tarn::vault {

namespace {

constexpr size_t kMany = 256;

void Raise(uint64_t time, EntryRecords* records) {
  EntryHeader header = records->Header();
  if (time <= header.accessed) return;
  header.accessed = time;
  records->SetHeader(header);
}

}  // namespace

void AccessTimes::Note(uint32_t entry) {
  if (!are_kept_) return;
  const uint64_t now = VaultNow();
  std::lock_guard lock(lock_);
  times_[entry] = now;
}

void AccessTimes::Forget(uint32_t entry) {
  if (!are_kept_) return;
  std::lock_guard lock(lock_);
  times_.erase(entry);
}

void AccessTimes::Renumber(uint32_t from, uint32_t to) {
  if (!are_kept_) return;
  std::lock_guard lock(lock_);
  auto time = times_.extract(from);
  if (time.empty()) return;
  time.key() = to;
  times_.insert(std::move(time));
}

void AccessTimes::ShowIn(EntryRecords* records) const {
  if (!are_kept_) return;
  std::lock_guard lock(lock_);
  const auto time = times_.find(records->entry());
  if (time != times_.end()) Raise(time->second, records);
}

bool AccessTimes::AreThere() const {
  std::lock_guard lock(lock_);
  return !times_.empty();
}

bool AccessTimes::AreMany() const {
  if (!are_kept_) return false;
  std::lock_guard lock(lock_);
  return times_.size() >= kMany;
}

int AccessTimes::Write(VaultTx& tx) {
  std::unordered_map<uint32_t, uint64_t> times;
  {
    std::lock_guard lock(lock_);
    times.swap(times_);
  }
  for (const auto& [entry, time] : times) {
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    Raise(time, &records);
    if (int error = records.Save(tx)) return error;
  }
  return 0;
}

}  // namespace tarn::vault
