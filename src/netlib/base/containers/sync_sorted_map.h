// A map from keys to values that several threads may share; ordered by key, one value for each. Every
// operation is one step under the map's lock; whoever needs several steps holds the lock meanwhile:
//
//   SyncSortedMap<int64_t, std::unique_ptr<CacheBlock>> blocks{Locking::kOwn};
//   blocks.InsertPair(start, std::move(block));
//   CacheBlock* found = blocks.Lookup(start).get();
//   for (auto hold = blocks.Lock(); auto& [key, value] : blocks.Pairs()) (*value)->Flush();
//
// The map owns its values as far as their type does. A removed one is destroyed after the operation
// released the lock.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <utility>

#include "netlib/base/containers/sync_ptr_list.h"

namespace tarn {

template <class K, class V, class Less = std::less<>>
class SyncSortedMap {
 public:
  // The value stays at its address while other pairs come and go.
  struct Pair {
    K key;
    std::unique_ptr<V> value;
  };

  explicit SyncSortedMap(Locking locking = Locking::kNone, Less less = {})
      : pairs_(locking, Order::kSorted, ByKey{std::move(less)}) {}

  // False, and the old value stays, when the key is present.
  bool InsertPair(K key, V value);

  // Inserts the value, or replaces the old one in place. True when the key is new.
  bool Store(K key, V value);

  // The key's value, or an empty one (0, null) when it has none. The reference stays valid until the key
  // is removed; whether the value may still be read without the lock is the callers' agreement.
  template <class Key>
  const V& Lookup(const Key& key) const;

  // Removing what is not there does nothing.
  template <class Key>
  void RemoveKey(const Key& key) {
    pairs_.RemoveKey(key);
  }
  void RemoveAt(int index) { pairs_.RemoveAt(index); }
  void RemoveAll() { pairs_.RemoveAll(); }

  // Removes the key and hands its value over; an empty one when it has none.
  template <class Key>
  V TakeKey(const Key& key);

  // The place of the key in Pairs(), or -1.
  template <class Key>
  int IndexOf(const Key& key) const {
    return pairs_.Find(key);
  }
  int Count() const { return pairs_.Count(); }

  [[nodiscard]] OptionalLock::Hold Lock() const { return pairs_.Lock(); }

  // In the order of their keys; for use under Lock(), until a pair is inserted or removed.
  std::span<const Pair> Pairs() const { return pairs_.Elements(); }

 private:
  struct ByKey {
    Less less;

    static const K& KeyOf(const Pair& pair) { return pair.key; }
    template <class Key>
    static const Key& KeyOf(const Key& key) {
      return key;
    }
    template <class A, class B>
    bool operator()(const A& a, const B& b) const {
      return less(KeyOf(a), KeyOf(b));
    }
  };

  SyncPtrList<Pair, ByKey> pairs_;
  const V none_{};
};

template <class K, class V, class Less>
bool SyncSortedMap<K, V, Less>::InsertPair(K key, V value) {
  return pairs_.Add({std::move(key), std::make_unique<V>(std::move(value))});
}

template <class K, class V, class Less>
bool SyncSortedMap<K, V, Less>::Store(K key, V value) {
  auto hold = Lock();
  int index = IndexOf(key);
  if (index < 0) return InsertPair(std::move(key), std::move(value));
  std::swap(*Pairs()[index].value, value);
  hold = {};  // the old value is destroyed without the lock
  return false;
}

template <class K, class V, class Less>
template <class Key>
const V& SyncSortedMap<K, V, Less>::Lookup(const Key& key) const {
  auto hold = Lock();
  int index = IndexOf(key);
  return index < 0 ? none_ : *Pairs()[index].value;
}

template <class K, class V, class Less>
template <class Key>
V SyncSortedMap<K, V, Less>::TakeKey(const Key& key) {
  Pair taken = pairs_.TakeKey(key);
  return taken.value ? std::move(*taken.value) : V{};
}

}  // namespace tarn
