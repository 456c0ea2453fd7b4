// A library whose functions are looked up at run time, with one member for each:
//
//   struct RandomFunctions : LoadedModule {
//     RandomFunctions() : LoadedModule("Bcrypt.dll") {}
//     LoadedFunction<BCryptGenRandom, CryptoStatus::kFailed> GenRandom{this, "BCryptGenRandom"};
//   };
//
// A function may be called at any time: while it is missing, the call does nothing and returns what the second
// argument of its type says. Loading and unloading are for one thread at a time, calls for any.
#pragma once

#include <atomic>

#include "platform/modules/modules.h"

namespace tarn::platform {

class LoadedModule;

class LoadedAddress {
 public:
  LoadedAddress(LoadedModule* module, const char* name);
  LoadedAddress(const LoadedAddress&) = delete;
  LoadedAddress& operator=(const LoadedAddress&) = delete;

  explicit operator bool() const { return address_ != nullptr; }

 protected:
  std::atomic<AnyFunction*> address_ = nullptr;

 private:
  friend LoadedModule;

  const char* name_;
  LoadedAddress* next_;  // of the same module
};

template <auto kFunction, auto kWhenMissing>
class LoadedFunction;

// kFunction gives the type only; what is called is what the module has under this name.
template <typename Result, typename... Arguments, Result (*kFunction)(Arguments...), auto kWhenMissing>
class LoadedFunction<kFunction, kWhenMissing> : public LoadedAddress {
 public:
  using LoadedAddress::LoadedAddress;

  Result operator()(Arguments... arguments) const {
    AnyFunction* address = address_;
    if (address == nullptr) return kWhenMissing;
    return reinterpret_cast<Result (*)(Arguments...)>(address)(arguments...);
  }
};

class LoadedModule {
 public:
  explicit LoadedModule(const char* name) : name_(name) {}
  LoadedModule(const LoadedModule&) = delete;
  LoadedModule& operator=(const LoadedModule&) = delete;

  // Does nothing when it is loaded already. False: there is no such library, and its functions are missing.
  bool Load();
  void Unload();

 private:
  friend LoadedAddress;

  const char* name_;
  Module* module_ = nullptr;
  LoadedAddress* first_ = nullptr;
};

}  // namespace tarn::platform
