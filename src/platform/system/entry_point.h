// How the platform offers a module's functions: a table with a row for each, named in modules.cpp.
//
//   constexpr EntryPoint kEntryPoints[] = {
//       EntryPointOf<BCryptGenRandom>("BCryptGenRandom"),
//   };
#pragma once

#include <atomic>
#include <string_view>
#include <type_traits>

namespace tarn::platform {

using AnyFunction = void();

// What tests see and set of one function.
struct EntryPointSwitch {
  std::atomic<int> calls = 0;
  std::atomic<bool> hidden = false;
  std::atomic<bool> forced = false;
  std::atomic<int> result = 0;
};

struct EntryPoint {
  std::string_view name;
  AnyFunction* (*function)();
  EntryPointSwitch* state;
};

// Stands before the function: counts the call and lets a test answer in its place.
template <auto kFunction>
struct SwitchedFunction;

template <typename Result, typename... Arguments, Result (*kFunction)(Arguments...)>
struct SwitchedFunction<kFunction> {
  static inline constinit EntryPointSwitch state;

  static Result Call(Arguments... arguments) {
    ++state.calls;
    if (!state.forced) return kFunction(arguments...);
    if constexpr (std::is_pointer_v<Result>) {
      return nullptr;
    } else {
      return static_cast<Result>(state.result);
    }
  }

  static AnyFunction* Address() { return reinterpret_cast<AnyFunction*>(&Call); }
};

template <auto kFunction>
constexpr EntryPoint EntryPointOf(std::string_view name) {
  return {name, &SwitchedFunction<kFunction>::Address, &SwitchedFunction<kFunction>::state};
}

}  // namespace tarn::platform
