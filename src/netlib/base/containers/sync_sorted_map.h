// A map from keys to values that several threads may share; ordered by key, one value for each. Every
// operation is one step under the map's lock; whoever needs several steps holds the lock meanwhile:
//
//   SyncSortedMap<int64_t, std::unique_ptr<CacheBlock>> blocks{Locking::kOwn};
//   blocks.InsertPair(start, std::move(block));
//   CacheBlock* found = blocks.Lookup(start).get();
//   for (auto hold = blocks.Lock(); auto& [key, block] : blocks.Pairs()) block->Flush();
//
// The map owns its values as far as their type does. A removed one is destroyed after the operation
// released the lock.
#pragma once

#include <functional>
#include <map>
#include <utility>

#include "netlib/base/containers/optional_lock.h"

namespace tarn {

template <class K, class V, class Less = std::less<>>
class SyncSortedMap {
 public:
  explicit SyncSortedMap(Locking locking = Locking::kNone, Less less = {})
      : lock_(locking), pairs_(std::move(less)) {}

  // False, and the old value stays, when the key is present.
  bool InsertPair(K key, V value);

  // Inserts the value, or replaces the old one in place. True when the key is new.
  bool Store(K key, V value);

  // The key's value, or an empty one (0, null) when it has none. It stays at its address until the key is
  // removed; whether it may be read without the lock is the callers' agreement.
  template <class Key>
  const V& Lookup(const Key& key) const;

  // Remove the key, if it is there. TakeKey hands its value over, an empty one when it had none.
  template <class Key>
  void RemoveKey(const Key& key) {
    TakeKey(key);
  }
  template <class Key>
  V TakeKey(const Key& key);
  void RemoveAll();

  int Count() const;

  [[nodiscard]] OptionalLock::Hold Lock() const { return lock_.Take(); }

  // For use under Lock().
  const std::map<K, V, Less>& Pairs() const { return pairs_; }

 private:
  OptionalLock lock_;
  std::map<K, V, Less> pairs_;
  const V none_{};
};

template <class K, class V, class Less>
bool SyncSortedMap<K, V, Less>::InsertPair(K key, V value) {
  auto hold = Lock();
  return pairs_.try_emplace(std::move(key), std::move(value)).second;
}

template <class K, class V, class Less>
bool SyncSortedMap<K, V, Less>::Store(K key, V value) {
  auto hold = Lock();
  auto [pair, is_new] = pairs_.try_emplace(std::move(key));
  std::swap(pair->second, value);  // the old value outlives the hold
  return is_new;
}

template <class K, class V, class Less>
template <class Key>
const V& SyncSortedMap<K, V, Less>::Lookup(const Key& key) const {
  auto hold = Lock();
  auto found = pairs_.find(key);
  return found == pairs_.end() ? none_ : found->second;
}

template <class K, class V, class Less>
template <class Key>
V SyncSortedMap<K, V, Less>::TakeKey(const Key& key) {
  auto hold = Lock();
  auto found = pairs_.find(key);
  if (found == pairs_.end()) return V{};
  V taken = std::move(found->second);
  pairs_.erase(found);
  return taken;
}

template <class K, class V, class Less>
void SyncSortedMap<K, V, Less>::RemoveAll() {
  std::map<K, V, Less> removed(pairs_.key_comp());  // outlives the hold
  auto hold = Lock();
  removed.swap(pairs_);
}

template <class K, class V, class Less>
int SyncSortedMap<K, V, Less>::Count() const {
  auto hold = Lock();
  return static_cast<int>(pairs_.size());
}

}  // namespace tarn
