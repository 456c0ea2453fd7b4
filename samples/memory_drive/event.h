// An event's parameters, by the names of their slots: event.Text(TARN_ReadFile_FileName).
#pragma once

#include <tarnconnect.h>

#include <algorithm>
#include <cstring>
#include <string_view>

// A text, number or buffer as a method's parameter.
inline int64_t Address(const void* value) {
  return reinterpret_cast<intptr_t>(value);
}

class Event {
 public:
  Event(int32_t count, int64_t* values, int32_t* lengths)
      : count_(count), values_(values), lengths_(lengths) {}

  const char* Text(int i) const { return Address<const char>(i); }
  int64_t Int(int i) const { return values_[i]; }  // int, bool, context
  void Set(int i, int64_t value) { values_[i] = value; }
  int64_t& Int64(int i) const { return *Address<int64_t>(i); }
  char* Buffer(int i) const { return Address<char>(i); }
  int32_t Length(int i) const { return lengths_[i]; }

  void SetText(int i, std::string_view text) {  // text&
    size_t length = std::min<size_t>(text.size(), lengths_[i]);
    std::memcpy(Buffer(i), text.data(), length);
    lengths_[i] = static_cast<int32_t>(length);
  }

  // The result: the last parameter of nearly every event.
  void Answer(int error) { values_[count_ - 1] = error; }
  int Answered() const { return static_cast<int>(values_[count_ - 1]); }

 private:
  template <typename T>
  T* Address(int i) const {
    return reinterpret_cast<T*>(static_cast<intptr_t>(values_[i]));
  }

  int32_t count_;
  int64_t* values_;
  int32_t* lengths_;
};
