// A function of a system library that this machine may lack. It is looked up at each call; while it is missing, the call
// does nothing and returns what the second argument of its type says.
//
//   constexpr SystemFunction<NtStatus(DeviceHandle), kUnsuccessful> NtdllClose{"ntdll.dll", "NtClose"};
//   if (NtdllClose) …
//
// A library that is loaded and unloaded has its functions in a LoadedModule.
#pragma once

#include <type_traits>

#include "platform/modules/modules.h"

namespace tarn::platform {

template <typename Signature, auto kWhenMissing = 0>
class SystemFunction;

template <typename Result, typename... Arguments, auto kWhenMissing>
class SystemFunction<Result(Arguments...), kWhenMissing> {
 public:
  constexpr SystemFunction(const char* module, const char* name) : module_(module), name_(name) {}

  explicit operator bool() const { return Find() != nullptr; }

  Result operator()(Arguments... arguments) const {
    auto* function = reinterpret_cast<Result (*)(Arguments...)>(Find());
    if constexpr (std::is_void_v<Result>) {
      if (function != nullptr) function(arguments...);
    } else {
      return function != nullptr ? function(arguments...) : static_cast<Result>(kWhenMissing);
    }
  }

 private:
  AnyFunction* Find() const { return FindSystemFunction(module_, name_); }

  const char* module_;
  const char* name_;
};

}  // namespace tarn::platform
