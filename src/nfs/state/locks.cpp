#include "nfs/state/locks.h"

#include <algorithm>
#include <ranges>

namespace tarn::nfs {

namespace {

constexpr uint64_t kLastByte = INT64_MAX;  // of any file
constexpr uint64_t kToTheEnd = UINT64_MAX;

auto OfFile(auto& lockers, const FilePtr& file) {
  auto [first, last] = lockers.equal_range(file.get());
  return std::ranges::subrange(first, last) | std::views::values;
}

}  // namespace

NfsLocks::Span NfsLocks::SpanOf(const LockRange& range, bool is_exclusive) {
  const bool has_end = range.length <= kLastByte - range.offset;
  return {range.offset, has_end ? range.offset + range.length - 1 : kLastByte, is_exclusive};
}

LockRange NfsLocks::RangeOf(const Span& span) {
  return {span.first, span.last == kLastByte ? kToTheEnd : span.last - span.first + 1};
}

LockOwner NfsLocks::OwnerOf(const FilePtr& file, const StateId& id) const {
  for (const Locker& locker : OfFile(lockers_, file))
    if (locker.id.other == id.other) return locker.owner;
  return id.IsAll(0) ? latest_ : LockOwner{0, std::string(id.other.begin(), id.other.end())};
}

const StateId* NfsLocks::FindId(const FilePtr& file, const StateId& open, const LockOwner& owner) const {
  for (const Locker& locker : OfFile(lockers_, file))
    if (locker.open.other == open.other && locker.owner == owner) return &locker.id;
  return nullptr;
}

bool NfsLocks::Holds(const FilePtr& file, const LockOwner& owner, const LockRange& range,
                     bool is_exclusive) const {
  const Span wanted = SpanOf(range, is_exclusive);
  for (const Locker& locker : OfFile(lockers_, file))
    for (const Span& held : locker.held)
      if (locker.owner == owner && held.first <= wanted.first && wanted.last <= held.last &&
          held.is_exclusive >= is_exclusive)
        return true;
  return false;
}

std::optional<HeldLock> NfsLocks::FindOther(const FilePtr& file, const LockOwner& owner,
                                            const LockRange& range, bool is_exclusive) const {
  const Span wanted = SpanOf(range, is_exclusive);
  for (const Locker& locker : OfFile(lockers_, file)) {
    if (locker.owner == owner) continue;
    for (const Span& held : locker.held)
      if (held.Meets(wanted) && (held.is_exclusive || is_exclusive))
        return HeldLock{locker.owner, RangeOf(held), held.is_exclusive};
  }
  return std::nullopt;
}

bool NfsLocks::HasRoom(const FilePtr& file, size_t times) const {
  size_t held = 0;
  for (const Locker& locker : OfFile(lockers_, file)) held += locker.held.size();
  return held < times * kMostOfFile && count_ < times * kMost;
}

void NfsLocks::Add(const FilePtr& file, const StateId& open, const LockOwner& owner, const StateId& id,
                   const LockRange& range, bool is_exclusive) {
  const Span added = SpanOf(range, is_exclusive);
  Cut(file, owner, added);
  latest_ = owner;
  Locker* own = nullptr;
  for (Locker& locker : OfFile(lockers_, file))
    if (locker.id.other == id.other) own = &locker;
  if (own == nullptr) {
    own = &lockers_.emplace(file.get(), Locker{file, open, owner, id, {}})->second;
    ++count_;
  }
  own->id = id;
  own->held.push_back(added);
  ++count_;
}

void NfsLocks::Cut(const FilePtr& file, const LockOwner& owner, const Span& span) {
  for (Locker& locker : OfFile(lockers_, file)) {
    if (locker.owner != owner) continue;
    std::vector<Span> left;
    count_ -= std::erase_if(locker.held, [&](const Span& held) {
      if (!held.Meets(span)) return false;
      if (held.first < span.first) left.push_back({held.first, span.first - 1, held.is_exclusive});
      if (held.last > span.last) left.push_back({span.last + 1, held.last, held.is_exclusive});
      return true;
    });
    count_ += left.size();
    locker.held.insert(locker.held.end(), left.begin(), left.end());
  }
}

std::vector<FreeRange> NfsLocks::Remove(const FilePtr& file, const LockOwner& owner, const LockRange& range) {
  const Span span = SpanOf(range, false);
  Cut(file, owner, span);
  return FindFree(file, span);
}

std::vector<FreeRange> NfsLocks::FindFree(const FilePtr& file, const Span& span) const {
  std::vector<Span> held;
  for (const Locker& locker : OfFile(lockers_, file))
    std::ranges::copy_if(locker.held, std::back_inserter(held),
                         [&](const Span& other) { return other.Meets(span); });
  std::ranges::sort(held, {}, &Span::first);
  std::vector<FreeRange> free;
  uint64_t next = span.first;
  for (const Span& other : held) {
    if (other.first > next) free.push_back({connection_id_, file, RangeOf({next, other.first - 1})});
    next = std::max(next, other.last + 1);
  }
  if (next <= span.last) free.push_back({connection_id_, file, RangeOf({next, span.last})});
  return free;
}

// Ends

template <typename Matches>
std::vector<FreeRange> NfsLocks::Forget(Lockers::iterator next, Lockers::iterator end, Matches matches) {
  std::vector<FilePtr> files;
  while (next != end) {
    const Locker& locker = next->second;
    if (!matches(locker)) {
      ++next;
      continue;
    }
    const bool is_listed = !files.empty() && files.back() == locker.file;  // a file's stand together
    if (!locker.held.empty() && !is_listed) files.push_back(locker.file);
    count_ -= 1 + locker.held.size();
    next = lockers_.erase(next);
  }
  std::vector<FreeRange> free;
  for (const FilePtr& file : files)
    std::ranges::move(FindFree(file, {0, kLastByte}), std::back_inserter(free));
  return free;
}

std::vector<FreeRange> NfsLocks::Close(const FilePtr& file, const StateId& open) {
  auto [first, last] = lockers_.equal_range(file.get());
  return Forget(first, last, [&](const Locker& locker) { return locker.open.other == open.other; });
}

bool NfsLocks::Release(const LockOwner& owner) {
  const auto is_own = [&](const Locker& locker) { return locker.owner == owner; };
  for (const Locker& locker : lockers_ | std::views::values)
    if (is_own(locker) && !locker.held.empty()) return false;
  (void)Forget(lockers_.begin(), lockers_.end(), is_own);
  return true;
}

}  // namespace tarn::nfs
