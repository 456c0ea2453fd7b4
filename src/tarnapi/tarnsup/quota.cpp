// Disk quotas of users, who are known by their security identifiers. These requests name a handle and no file.
#include <algorithm>
#include <utility>

#include "platform/system/security.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct QuotaField {
  enum : size_t { kHandle = 8, kHasAnswer = 16 };
};

constexpr int64_t kRemoves = -2;  // in place of the quota used

struct Question {
  enum : size_t { kSingle = 4, kRestart = 5, kStartSid = 8, kListLength = 16, kList = 24 };
};
struct ListedSid {
  enum : size_t { kNext = 0, kLength = 4, kSid = 8 };
};
struct QuotaEntry {
  enum : size_t { kNext = 0, kSidLength = 4, kUsed = 16, kThreshold = 24, kLimit = 32, kSid = 40 };
};
struct Defaults {
  enum : size_t { kThreshold = 24, kLimit = 32, kFlags = 40 };
};

// The answer's entries, each with the distance to the next.
class QuotaEntries {
 public:
  explicit QuotaEntries(std::span<uint8_t> room) : room_(room) {}

  size_t Size() const { return used_; }
  bool IsFull() const { return room_.size() - used_ < QuotaEntry::kSid; }

  bool Add(std::span<const uint8_t> sid, const TarnQuota& quota) {
    const size_t size = QuotaEntry::kSid + sid.size();
    if (room_.size() - used_ < size) return false;
    const size_t end = std::min((used_ + size + 7) & ~size_t{7}, room_.size());
    uint8_t* entry = &room_[used_];
    std::fill_n(entry, end - used_, uint8_t{0});
    StoreLittle(entry + QuotaEntry::kSidLength, static_cast<uint32_t>(sid.size()));
    StoreLittle(entry + QuotaEntry::kUsed, quota.used);
    StoreLittle(entry + QuotaEntry::kThreshold, quota.threshold);
    StoreLittle(entry + QuotaEntry::kLimit, quota.limit);
    std::copy(sid.begin(), sid.end(), entry + QuotaEntry::kSid);
    if (used_ > 0) StoreLittle(&room_[last_], static_cast<uint32_t>(used_ - last_));
    last_ = std::exchange(used_, end);
    return true;
  }

 private:
  const std::span<uint8_t> room_;
  size_t last_ = 0;
  size_t used_ = 0;
};

std::span<const uint8_t> ValidSid(std::span<const uint8_t> bytes) {
  return bytes.first(platform::GetLengthSid(bytes));
}

// One request's way through the application's quotas.
class QuotaListing {
 public:
  QuotaListing(TarnStorage& storage, TarnHandleRecord& handle, std::span<uint8_t> room, bool single)
      : storage_(storage), handle_(handle), answer_(room), is_single_(single) {}

  size_t Size() const { return answer_.Size(); }

  // Who has no quota gets an entry of zeros.
  int List(std::span<const uint8_t> sids) {
    for (;;) {
      if (sids.size() < ListedSid::kSid) return SystemError::kInvalidParameter;
      const size_t length = LoadLittle<uint32_t>(&sids[ListedSid::kLength]);
      if (length > sids.size() - ListedSid::kSid) return SystemError::kInvalidParameter;
      TarnQuotaQuery query;
      query.sid = ValidSid(sids.subspan(ListedSid::kSid, length));
      if (query.sid.empty()) return SystemError::kInvalidParameter;
      if (int status = Ask(&query)) return status;
      if (!answer_.Add(query.sid, query.found ? query.quota : TarnQuota()) || is_single_) return 0;
      const size_t next = LoadLittle<uint32_t>(&sids[ListedSid::kNext]);
      if (next == 0) return 0;
      if (next > sids.size()) return SystemError::kInvalidParameter;
      sids = sids.subspan(next);
    }
  }

  int Find(std::span<const uint8_t> sid, uint32_t* index) {
    for (*index = 0;; ++*index) {
      TarnQuotaQuery query;
      query.index = *index;
      int status = Ask(&query);
      if (!query.found) return SystemError::kInvalidData;
      if (status != 0) return status;
      if (platform::EqualSid(query.found_sid, sid)) return 0;
    }
  }

  int ListFrom(uint32_t index) {
    handle_.next_quota = index;
    while (!answer_.IsFull()) {
      TarnQuotaQuery query;
      query.index = index;
      int status = Ask(&query);
      if (status != 0 || !query.found) return status;
      std::span<const uint8_t> sid = ValidSid(query.found_sid);
      if (sid.empty()) return SystemError::kInvalidParameter;
      if (!answer_.Add(sid, query.quota)) return 0;
      handle_.next_quota = ++index;
      if (is_single_) return 0;
    }
    return 0;
  }

 private:
  int Ask(TarnQuotaQuery* query) {
    ServingRequest serving({});
    return storage_.Callbacks().QueryQuotas(handle_, query);
  }

  TarnStorage& storage_;
  TarnHandleRecord& handle_;
  QuotaEntries answer_;
  const bool is_single_;
};

int Answer(QuotaListing* listing, const TarnHandleRecord& handle, const uint8_t* question) {
  if (uint32_t length = LoadLittle<uint32_t>(question + Question::kListLength))
    return listing->List({question + Question::kList, length});
  uint32_t index = question[Question::kRestart] ? 0 : handle.next_quota.load();
  if (uint32_t start = LoadLittle<uint32_t>(question + Question::kStartSid))
    if (int error = listing->Find({question + start, TarnQuotaQuery::kMostSidBytes}, &index)) return error;
  return listing->ListFrom(index);
}

// Both kinds of question about users are there or neither.
int CheckQuotas(const TarnStorage& storage, const TarnHandleRecord* handle) {
  if (int error = CheckHandle(handle)) return error;
  return CheckEntry(storage, TarnEntry::kQuotas);
}

}  // namespace

int TarnSupQueryQuotas(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  auto* handle = record.Pointer<TarnHandleRecord>(QuotaField::kHandle);
  if (int error = CheckQuotas(storage, handle)) return error;
  const uint8_t* question = record.Pointer<const uint8_t>(RequestField::kBuffer);
  QuotaListing listing(
      storage, *handle,
      {record.Pointer<uint8_t>(RequestField::kMoreBuffer), record.Get<uint32_t>(RequestField::kMoreBytes)},
      question[Question::kSingle] != 0);
  if (int error = Answer(&listing, *handle, question)) return error;
  if (listing.Size() == 0) return SystemError::kNoMoreFiles;
  record.Set(QuotaField::kHasAnswer, uint8_t{1});
  record.Set(RequestField::kMoreBytes, static_cast<uint32_t>(listing.Size()));
  return 0;
}

int TarnSupSetQuotas(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  auto* handle = record.Pointer<TarnHandleRecord>(QuotaField::kHandle);
  if (int error = CheckQuotas(storage, handle)) return error;
  const uint8_t* entry = record.Pointer<const uint8_t>(RequestField::kBuffer);
  for (;;) {
    const TarnQuota quota = {LoadLittle<int64_t>(entry + QuotaEntry::kUsed),
                             LoadLittle<int64_t>(entry + QuotaEntry::kThreshold),
                             LoadLittle<int64_t>(entry + QuotaEntry::kLimit)};
    auto sid = ValidSid({entry + QuotaEntry::kSid, LoadLittle<uint32_t>(entry + QuotaEntry::kSidLength)});
    if (sid.empty()) return SystemError::kInvalidParameter;
    const bool removes = quota.used == kRemoves;
    ServingRequest serving({});
    bool found = false;
    if (int status = storage.Callbacks().SetQuotas(*handle, sid, quota, removes, &found)) return status;
    if (removes && !found) return DriverError::kNoMatch;
    const uint32_t next = LoadLittle<uint32_t>(entry + QuotaEntry::kNext);
    if (next == 0) return 0;
    entry += next;
  }
}

int TarnSupSetDefaultQuotaInfo(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckHandle(record.Pointer<TarnHandleRecord>(QuotaField::kHandle))) return error;
  const uint8_t* block = record.Pointer<const uint8_t>(RequestField::kBuffer);
  ServingRequest serving({});
  return storage.Callbacks().SetDefaultQuotaInfo({LoadLittle<int64_t>(block + Defaults::kThreshold),
                                                  LoadLittle<int64_t>(block + Defaults::kLimit),
                                                  LoadLittle<uint32_t>(block + Defaults::kFlags)});
}

int TarnSupGetDefaultQuotaInfo(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckHandle(record.Pointer<TarnHandleRecord>(QuotaField::kHandle))) return error;
  uint8_t* block = record.Pointer<uint8_t>(RequestField::kBuffer);
  StoreLittle(block, uint64_t{0});
  TarnDefaultQuota quota = {LoadLittle<int64_t>(block + Defaults::kThreshold),
                            LoadLittle<int64_t>(block + Defaults::kLimit),
                            LoadLittle<uint32_t>(block + Defaults::kFlags)};
  ServingRequest serving({});
  if (int error = storage.Callbacks().GetDefaultQuotaInfo(&quota)) return error;
  StoreLittle(block + Defaults::kThreshold, quota.threshold);
  StoreLittle(block + Defaults::kLimit, quota.limit);
  StoreLittle(block + Defaults::kFlags, quota.flags);
  return 0;
}

}  // namespace tarn
