// The libraries that are looked up at run time: load one by its name (in any case), find its functions,
// free it. What the platform has of a library's functions stands in a table, see entry_point.h; a
// function that it doesn't have is missing, and the caller goes on without it. Any thread may call.
//
//   Module* bcrypt = LoadModule("Bcrypt.dll");
//   auto random = reinterpret_cast<decltype(&BCryptGenRandom)>(FindEntryPoint(bcrypt, "BCryptGenRandom"));
//   FreeModule(bcrypt);
#pragma once

#include <span>
#include <string_view>

#include "platform/system/entry_point.h"

namespace tarn::platform {

struct Module;

// Null when there is no such module; the last error is then kModuleNotFound. Each load needs its free.
Module* LoadModule(std::string_view name);

// Null, and kProcedureNotFound, when the module lacks the function.
AnyFunction* FindEntryPoint(Module* module, std::string_view name);

// False for a module that is not loaded.
bool FreeModule(Module* module);

// Of a library that every process has loaded. Null when the machine lacks it; leaves the last error as it was.
AnyFunction* FindSystemFunction(std::string_view module, std::string_view name);

// For tests. What a class does lasts as long as its object; what was found before a module or a
// function was hidden keeps working. Names that the table doesn't know end the test.

// Gives functions to a library that this machine lacks.
class ScriptedModule {
 public:
  ScriptedModule(std::string_view name, std::span<const EntryPoint> functions);
  ~ScriptedModule();
  ScriptedModule(const ScriptedModule&) = delete;
  ScriptedModule& operator=(const ScriptedModule&) = delete;

 private:
  Module& module_;
};

class HiddenModule {
 public:
  explicit HiddenModule(std::string_view name);
  ~HiddenModule();
  HiddenModule(const HiddenModule&) = delete;
  HiddenModule& operator=(const HiddenModule&) = delete;

 private:
  Module& module_;
};

class HiddenEntryPoint {
 public:
  HiddenEntryPoint(std::string_view module, std::string_view name);
  ~HiddenEntryPoint();
  HiddenEntryPoint(const HiddenEntryPoint&) = delete;
  HiddenEntryPoint& operator=(const HiddenEntryPoint&) = delete;

 private:
  EntryPointSwitch& switch_;
};

// Every call returns this result and does nothing.
class ForcedResult {
 public:
  ForcedResult(std::string_view module, std::string_view name, int result);
  ~ForcedResult();
  ForcedResult(const ForcedResult&) = delete;
  ForcedResult& operator=(const ForcedResult&) = delete;

 private:
  EntryPointSwitch& switch_;
};

// How often the function was called through the table since the process began.
int CallCount(std::string_view module, std::string_view name);

// How many loads of the module wait for their free.
int LoadCount(std::string_view module);

}  // namespace tarn::platform
