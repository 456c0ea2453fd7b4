// An array that owns its elements. It copies in what it is given, and an element stays at its address
// while others come and go. One thread at a time.
//
//   PtrArray<KerberosTicket> tickets;
//   if (int error = tickets.InsertAt(0, ticket)) return error;
//   for (const KerberosTicket& held : tickets.Elements()) …
#pragma once

#include <algorithm>
#include <memory>
#include <ranges>
#include <vector>

#include "netlib/base/errors.h"
#include "netlib/base/out_of_memory.h"

namespace tarn {

template <class T>
class PtrArray {
 public:
  PtrArray() = default;
  PtrArray(PtrArray&&) noexcept = default;
  PtrArray& operator=(PtrArray&&) noexcept = default;

  int Count() const { return static_cast<int>(elements_.size()); }

  // Null outside the array.
  T* GetAt(int index) { return Contains(index) ? elements_[index].get() : nullptr; }
  const T* GetAt(int index) const { return Contains(index) ? elements_[index].get() : nullptr; }

  auto Elements() {
    return std::views::transform(elements_, [](auto& element) -> T& { return *element; });
  }
  auto Elements() const {
    return std::views::transform(elements_, [](auto& element) -> const T& { return *element; });
  }

  // An index behind the last element appends; a negative one is refused with Error::kRefused.
  [[nodiscard]] int InsertAt(int index, const T& source);

  // A new element at the end; null when memory runs out.
  T* AddNew();

  // New elements are empty, a negative count is 0. When memory runs out the array stays as it is.
  [[nodiscard]] int SetCount(int count);

  void RemoveAt(int index);  // does nothing outside the array
  void Clear() { elements_.clear(); }

 private:
  bool Contains(int index) const { return index >= 0 && index < Count(); }

  std::vector<std::unique_ptr<T>> elements_;
};

template <class T>
int PtrArray<T>::InsertAt(int index, const T& source) {
  if (index < 0) return Error::kRefused;
  return CatchOutOfMemory([&] {
    elements_.insert(elements_.begin() + std::min(index, Count()), std::make_unique<T>(source));
    return 0;
  });
}

template <class T>
T* PtrArray<T>::AddNew() {
  return SetCount(Count() + 1) == 0 ? elements_.back().get() : nullptr;
}

template <class T>
int PtrArray<T>::SetCount(int count) {
  const size_t wanted = std::max(count, 0), old = elements_.size();
  if (wanted <= old) {
    elements_.resize(wanted);
    return 0;
  }
  int result = CatchOutOfMemory([&] {
    while (elements_.size() < wanted) elements_.push_back(std::make_unique<T>());
    return 0;
  });
  if (result != 0) elements_.resize(old);
  return result;
}

template <class T>
void PtrArray<T>::RemoveAt(int index) {
  if (Contains(index)) elements_.erase(elements_.begin() + index);
}

}  // namespace tarn
