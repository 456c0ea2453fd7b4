// A family's properties and methods as tables, one row each. What all families do alike with them (number ranges,
// encodings, errors) is ExportedObject's.
//
//   constexpr PropertyRow kProperties[] = {
//       {TARN_Property_FileCacheMode, PropertyKind::kNumber, Reads<&TarnCore::FileCacheMode>,
//        Writes<&TarnCore::SetFileCacheMode>},
//   };
//   constexpr MethodRow kMethods[] = {{TARN_Method_MountMedia, "int", &MountMedia}};
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

#include "ctlclass/frame/event_parameters.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

enum class PropertyKind {
  kNumber,  // 32 bits and flags
  kInt64,
  kText,  // UTF-16 in the core
};

// A property that is a list: whether it has an element now, and what is said of an index outside.
struct ListRow {
  bool (*has)(ComponentBase& core, int32_t index);
  const char* out_of_bounds;
};

// A text travels as the address of its UTF-16 form, an int64 as its value.
struct PropertyRow {
  int32_t number;
  PropertyKind kind;
  int64_t (*read)(ComponentBase& core, int32_t index);
  int (*write)(ComponentBase& core, int64_t value) = nullptr;  // null: read only
  const ListRow* list = nullptr;
};

// The parameters of one call of a method, and where it puts its answers.
class MethodCall {
 public:
  virtual ~MethodCall() = default;

  int32_t Int(int i) const { return static_cast<int32_t>(values_[i]); }
  template <typename T>
  T* Address(int i) const {
    return reinterpret_cast<T*>(static_cast<intptr_t>(values_[i]));
  }
  int32_t Length(int i) const { return lengths_[i]; }  // of a buffer
  // Only for the slots that the method's row marks as texts; never null.
  virtual const char16_t* Text(int i) const = 0;

  void SetInt(int i, int64_t value) { values_[i] = value; }
  void SetBytes(int i, const void* bytes, int32_t size) {
    values_[i] = event::AddressOf(bytes);
    lengths_[i] = size;
  }
  [[nodiscard]] virtual int SetText(int i, const char16_t* text) = 0;  // null stays null
  [[nodiscard]] int SetResult(int64_t value);  // kRefused when the caller has no place for it

 protected:
  MethodCall(int64_t* values, int32_t* lengths, int64_t* result)
      : values_(values), lengths_(lengths), result_(result) {}

  int64_t* values_;
  int32_t* lengths_;  // may be null where the method's row has no buffer
  int64_t* result_;
};

// What a method takes and answers, in the words of the public header: "text int int64* -> bool".
struct MethodParameters {
  int32_t inputs = 0;
  uint32_t texts = 0;       // bit i: input i is a text
  bool answers = false;     // in the slot behind the inputs, where an int64 never is
  bool has_buffer = false;  // given or answered

  consteval MethodParameters(const char* list) {
    std::string_view words = list;
    bool are_answers = false;
    while (!words.empty()) {
      std::string_view word = words.substr(0, words.find(' '));
      words.remove_prefix(std::min(words.size(), word.size() + 1));
      has_buffer = has_buffer || word == "buffer";
      if (word == "->")
        are_answers = true;
      else if (are_answers)
        answers = word != "int64";
      else
        texts |= uint32_t{word == "text"} << inputs++;
    }
  }
};

struct MethodRow {
  int32_t number;
  MethodParameters parameters;
  int (*run)(ComponentBase& core, MethodCall& call);
};

// Members of a core as the functions of a row.
namespace item_detail {
template <typename Core>
int64_t ToSlot(Core value) {
  if constexpr (std::is_pointer_v<Core>)
    return event::AddressOf(value);
  else
    return static_cast<int64_t>(value);
}
template <typename Value>
Value FromSlot(int64_t value) {
  if constexpr (std::is_pointer_v<Value>)
    return reinterpret_cast<Value>(static_cast<intptr_t>(value));
  else
    return static_cast<Value>(value);
}
template <auto Member>
struct Row;
template <typename Core, typename Value, Value (Core::*Member)() const>
struct Row<Member> {
  static int64_t Read(ComponentBase& core, int32_t) { return ToSlot((static_cast<Core&>(core).*Member)()); }
};
template <typename Core, typename Value, Value (Core::*Member)(int) const>
struct Row<Member> {
  static int64_t Read(ComponentBase& core, int32_t index) {
    return ToSlot((static_cast<Core&>(core).*Member)(index));
  }
};
template <typename Core, typename Value, int (Core::*Member)(Value)>
struct Row<Member> {
  static int Write(ComponentBase& core, int64_t value) {
    return (static_cast<Core&>(core).*Member)(FromSlot<Value>(value));
  }
};
}  // namespace item_detail

template <auto Member>
constexpr auto Reads = &item_detail::Row<Member>::Read;
template <auto Member>
constexpr auto Writes = &item_detail::Row<Member>::Write;

}  // namespace tarn
