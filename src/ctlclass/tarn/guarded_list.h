// A list that the application's threads and the storage's own ones share. Elements are handed out as copies.
#pragma once

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

namespace tarn {

template <typename T>
class GuardedList {
 public:
  int32_t Count() const {
    std::lock_guard lock(mutex_);
    return static_cast<int32_t>(items_.size());
  }

  bool Get(int32_t index, T* item) const {
    std::lock_guard lock(mutex_);
    if (index < 0 || static_cast<size_t>(index) >= items_.size()) return false;
    *item = items_[index];
    return true;
  }

  std::vector<T> All() const {
    std::lock_guard lock(mutex_);
    return items_;
  }

  void Add(T item) {
    std::lock_guard lock(mutex_);
    items_.push_back(std::move(item));
  }

  void Replace(std::vector<T> items) {
    std::lock_guard lock(mutex_);
    items_ = std::move(items);
  }

  template <typename Matches>
  void RemoveFirst(Matches matches) {
    std::lock_guard lock(mutex_);
    auto found = std::find_if(items_.begin(), items_.end(), matches);
    if (found != items_.end()) items_.erase(found);
  }

 private:
  mutable std::mutex mutex_;  // guards items_
  std::vector<T> items_;
};

}  // namespace tarn
