// What the lock owners of one client, which are one machine's programs, hold. A client may have several connections; its locks
// stand with the first one, which stays for them when it has ended: they live by the client's lease (RFC 7530, 9.5). To the
// application a connection is one: it can't say what they may not do to each other. So it is asked only for a lock that no other
// owner forbids, and hears only of what none of them holds any longer.
//
//   if (auto other = locks.FindOther(file, owner, range, is_exclusive)) …      // denied; else the application decides
//   locks.Add(file, open, owner, id, range, is_exclusive);
//
// As with fcntl, what an owner locks takes the place of what it had there, by whichever open. Ranges are valid ones of LOCK.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "nfs/state/handles.h"
#include "nfs/wire/args.h"

namespace tarn::nfs {

struct LockOwner {
  uint64_t client_id = 0;
  std::string name;
  bool operator==(const LockOwner&) const = default;
};

struct HeldLock {
  LockOwner owner;
  LockRange range;
  bool is_exclusive = false;
};

struct FreeRange {
  int32_t connection_id = 0;
  FilePtr file;
  LockRange range;
};

class NfsLocks {
 public:
  NfsLocks(int32_t connection_id, uint32_t connection_uid)
      : connection_id_(connection_id), connection_uid_(connection_uid) {}

  int32_t ConnectionId() const { return connection_id_; }
  uint32_t ConnectionUid() const { return connection_uid_; }
  bool IsUsed() const { return !lockers_.empty(); }  // a client may come with one of the ids
  bool HasAny() const { return count_ > lockers_.size(); }

  // Whom a lock's id stands for. Some clients send none for their only owner: then it is the one named last. One that has ended
  // stands for itself: an unlock may come after its file's close.
  LockOwner OwnerOf(const FilePtr& file, const StateId& id) const;
  // By which the owner has locked before in this open; null: it hasn't.
  const StateId* FindId(const FilePtr& file, const StateId& open, const LockOwner& owner) const;
  // Whether the owner has all of it already. Some ask again for what they keep.
  bool Holds(const FilePtr& file, const LockOwner& owner, const LockRange& range, bool is_exclusive) const;
  // The lock of another owner that is in the way.
  std::optional<HeldLock> FindOther(const FilePtr& file, const LockOwner& owner, const LockRange& range,
                                    bool is_exclusive) const;

  // Nobody needs more: a client could fill the server's memory, and keep it busy, as one unlock can free all between a file's
  // locks. An unlock may leave two parts of a lock, and must work also when no more locks are granted.
  bool MayLock(const FilePtr& file) const { return HasRoom(file, 1); }
  bool MayUnlock(const FilePtr& file) const { return HasRoom(file, 2); }
  void Add(const FilePtr& file, const StateId& open, const LockOwner& owner, const StateId& id,
           const LockRange& range, bool is_exclusive);

  // Each returns what none of them holds now.
  std::vector<FreeRange> Remove(const FilePtr& file, const LockOwner& owner, const LockRange& range);
  std::vector<FreeRange> Close(const FilePtr& file, const StateId& open);
  // Forgets an owner that is gone. False, and it stays, while it holds a lock.
  bool Release(const LockOwner& owner);

 private:
  static constexpr size_t kMost = 0x10000, kMostOfFile = 0x2000;

  struct Span {
    uint64_t first = 0;
    uint64_t last = 0;
    bool is_exclusive = false;

    bool Meets(const Span& other) const { return first <= other.last && other.first <= last; }
  };
  // An owner in an open of a file, which a lock's id stands for.
  struct Locker {
    FilePtr file;
    StateId open;
    LockOwner owner;
    StateId id;
    std::vector<Span> held;
  };
  using Lockers = std::unordered_multimap<const NfsFileHandle*, Locker>;

  static Span SpanOf(const LockRange& range, bool is_exclusive);
  static LockRange RangeOf(const Span& span);

  bool HasRoom(const FilePtr& file, size_t times) const;
  void Cut(const FilePtr& file, const LockOwner& owner, const Span& span);
  std::vector<FreeRange> FindFree(const FilePtr& file, const Span& span) const;
  template <typename Matches>
  std::vector<FreeRange> Forget(Lockers::iterator next, Lockers::iterator end, Matches matches);

  const int32_t connection_id_;
  const uint32_t connection_uid_;
  Lockers lockers_;
  LockOwner latest_;
  size_t count_ = 0;  // of lockers and what they hold
};

}  // namespace tarn::nfs
