// A list of small values or pointers that several threads may share. Every operation is one step under
// the list's lock; whoever needs several steps, or walks the elements, holds the lock meanwhile:
//
//   SyncPtrList<CacheBlock*> open_blocks{Locking::kOwn};
//   open_blocks.Add(block);
//   auto hold = open_blocks.Lock();
//   for (CacheBlock* open : open_blocks.Elements()) open->Touch();
//
// The list owns its elements as far as their type does: one of std::unique_ptr deletes what leaves it.
// That happens after the operation released the lock, so a destructor may use the list itself.
#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <span>
#include <utility>
#include <vector>

#include "netlib/base/containers/optional_lock.h"

namespace tarn {

// A sorted list keeps its elements in ascending order and never holds two equal ones.
enum class Order { kAsAdded, kSorted };

template <class T, class Less = std::less<>>
class SyncPtrList {
 public:
  explicit SyncPtrList(Locking locking = Locking::kNone, Order order = Order::kAsAdded, Less less = {})
      : lock_(locking), order_(order), less_(std::move(less)) {}

  // At the end, or at its place in a sorted list, which refuses (false) an element that it has already.
  bool Add(T element);

  // Before the element at the index; a sorted list chooses the place itself. An index below 0 or above the
  // count does nothing.
  void InsertAt(int index, T element);

  // The index of the first element that equals the key, or -1. The key may be of any type that Less
  // compares with elements.
  template <class Key>
  int Find(const Key& key) const;

  // Removing what is not there does nothing; neither does a range that is not wholly in the list.
  void RemoveAt(int index) { TakeAt(index); }
  void RemoveRange(int first, int count);
  template <class Key>
  void RemoveKey(const Key& key) {
    TakeKey(key);
  }
  void RemoveAll();

  // Remove an element and hand it over; an empty one when there is none.
  T TakeAt(int index);
  template <class Key>
  T TakeKey(const Key& key);

  int Count() const;

  [[nodiscard]] OptionalLock::Hold Lock() const { return lock_.Take(); }

  // For use under Lock(), until the list changes. Whoever changes elements of a sorted list keeps the
  // order.
  std::span<T> Elements() { return elements_; }
  std::span<const T> Elements() const { return elements_; }

 private:
  OptionalLock lock_;
  const Order order_;
  const Less less_;
  std::vector<T> elements_;
};

template <class T, class Less>
bool SyncPtrList<T, Less>::Add(T element) {
  auto hold = Lock();
  auto place = elements_.end();
  if (order_ == Order::kSorted) {
    place = std::lower_bound(elements_.begin(), elements_.end(), element, std::cref(less_));
    if (place != elements_.end() && !less_(element, *place)) return false;
  }
  elements_.insert(place, std::move(element));
  return true;
}

template <class T, class Less>
void SyncPtrList<T, Less>::InsertAt(int index, T element) {
  auto hold = Lock();
  if (order_ == Order::kSorted) {
    Add(std::move(element));
  } else if (index >= 0 && index <= Count()) {
    elements_.insert(elements_.begin() + index, std::move(element));
  }
}

template <class T, class Less>
template <class Key>
int SyncPtrList<T, Less>::Find(const Key& key) const {
  auto hold = Lock();
  auto equals = [&](const T& element) { return !less_(element, key) && !less_(key, element); };
  auto found = elements_.end();
  if (order_ == Order::kSorted) {
    found = std::lower_bound(elements_.begin(), elements_.end(), key, std::cref(less_));
    if (found != elements_.end() && !equals(*found)) found = elements_.end();
  } else {
    found = std::find_if(elements_.begin(), elements_.end(), equals);
  }
  return found == elements_.end() ? -1 : static_cast<int>(found - elements_.begin());
}

template <class T, class Less>
void SyncPtrList<T, Less>::RemoveRange(int first, int count) {
  std::vector<T> removed;  // outlives the hold
  auto hold = Lock();
  if (first < 0 || count < 0 || count > Count() - first) return;
  auto begin = elements_.begin() + first;
  removed.assign(std::move_iterator(begin), std::move_iterator(begin + count));
  elements_.erase(begin, begin + count);
}

template <class T, class Less>
void SyncPtrList<T, Less>::RemoveAll() {
  std::vector<T> removed;  // outlives the hold
  auto hold = Lock();
  removed.swap(elements_);
}

template <class T, class Less>
T SyncPtrList<T, Less>::TakeAt(int index) {
  auto hold = Lock();
  if (index < 0 || index >= Count()) return T{};
  T taken = std::move(elements_[index]);
  elements_.erase(elements_.begin() + index);
  return taken;
}

template <class T, class Less>
template <class Key>
T SyncPtrList<T, Less>::TakeKey(const Key& key) {
  auto hold = Lock();
  return TakeAt(Find(key));
}

template <class T, class Less>
int SyncPtrList<T, Less>::Count() const {
  auto hold = Lock();
  return static_cast<int>(elements_.size());
}

}  // namespace tarn
