/*
 * Keeps one fixed table of libraries and finds modules and functions in it by name. A Module
 * pointer is the address of a table entry, so it stays valid until the process ends, and loading
 * or freeing merely moves a counter. The test classes work on the same entries: they swap a
 * module's rows, set its hidden flag, or set the switch of a single function, and undo that when
 * they end.
 */
#include "platform/modules/modules.h"

#include <strings.h>

#include <cstdlib>
#include <span>

#include "platform/certstore/entry_points.h"
#include "platform/crypto/entry_points.h"
#include "platform/errors.h"
#include "platform/modules/kernel32.h"
#include "platform/modules/ntdll.h"
#include "platform/modules/shell32.h"
#include "platform/security/packages.h"
#include "platform/setup/devices.h"
#include "platform/sockets/netinfo.h"
#include "platform/sockets/qwave.h"
#include "platform/sockets/wpcap.h"
#include "platform/system/entry_point.h"

namespace tarn::platform {

struct Module {
  std::string_view name;
  std::span<const EntryPoint> entry_points;
  std::atomic<int> loads = 0;
  std::atomic<bool> hidden = false;
};

namespace {

// A library with an empty table is known by name but fails to load, until a ScriptedModule gives
// it functions.
std::span<Module> Modules() {
  static Module modules[] = {
      {"Advapi32.dll", Advapi32EntryPoints()},
      {"Bcrypt.dll", BcryptEntryPoints()},
      {"Crypt32.dll", Crypt32EntryPoints()},
      {"iphlpapi.dll", IphlpapiEntryPoints()},
      {"Kernel32.dll", Kernel32EntryPoints()},
      {"Ncrypt.dll", NcryptEntryPoints()},
      {"newdev.dll", NewdevEntryPoints()},
      {"ntdll.dll", NtdllEntryPoints()},
      {"qwave.dll", QwaveEntryPoints()},
      {"secur32.dll", Secur32EntryPoints()},
      {"setupapi.dll", SetupapiEntryPoints()},
      {"shell32.dll", Shell32EntryPoints()},
      {"winhttp.dll", {}},
      {"wininet.dll", {}},
      {"wpcap.dll", WpcapEntryPoints()},
  };
  return modules;
}

// The sizes are compared first, so "Bcrypt" doesn't match "Bcrypt.dll", and strncasecmp stays
// within a name that has no terminator.
Module* FindModule(std::string_view name) {
  for (Module& module : Modules())
    if (name.size() == module.name.size() && !strncasecmp(name.data(), module.name.data(), name.size()))
      return &module;
  return nullptr;
}

const EntryPoint* FindRow(const Module& module, std::string_view name) {
  for (const EntryPoint& row : module.entry_points)
    if (row.name == name) return &row;
  return nullptr;
}

Module& KnownModule(std::string_view name) {
  Module* module = FindModule(name);
  if (module == nullptr) std::abort();
  return *module;
}

EntryPointSwitch& KnownSwitch(std::string_view module, std::string_view name) {
  const EntryPoint* row = FindRow(KnownModule(module), name);
  if (row == nullptr) std::abort();
  return *row->state;
}

}  // namespace

Module* LoadModule(std::string_view name) {
  Module* module = FindModule(name);
  if (module == nullptr || module->hidden || module->entry_points.empty()) {
    SetLastError(SystemError::kModuleNotFound);
    return nullptr;
  }
  ++module->loads;
  return module;
}

// Neither the load count nor the module's hidden flag matters here: a pointer obtained before the
// module was hidden still finds functions.
AnyFunction* FindEntryPoint(Module* module, std::string_view name) {
  const EntryPoint* row = module != nullptr ? FindRow(*module, name) : nullptr;
  if (row == nullptr || row->state->hidden) {
    SetLastError(SystemError::kProcedureNotFound);
    return nullptr;
  }
  return row->function();
}

bool FreeModule(Module* module) {
  if (module == nullptr) return false;
  int loads = module->loads;
  // A failed exchange puts the current count into loads, and the loop checks it again. When two
  // threads free a module with one load, one takes it from 1 to 0 and the other gets false; a
  // plain decrement would leave -1.
  while (loads > 0)
    if (module->loads.compare_exchange_weak(loads, loads - 1)) return true;
  return false;
}

// An unknown module name aborts, while an unknown or hidden function gives null.
AnyFunction* FindSystemFunction(std::string_view module, std::string_view name) {
  const EntryPoint* row = FindRow(KnownModule(module), name);
  return row != nullptr && !row->state->hidden ? row->function() : nullptr;
}

ScriptedModule::ScriptedModule(std::string_view name, std::span<const EntryPoint> functions)
    : module_(KnownModule(name)) {
  module_.entry_points = functions;
}

// Leaves the table empty instead of bringing back earlier rows, so this is for libraries that
// start without any.
ScriptedModule::~ScriptedModule() {
  module_.entry_points = {};
}

HiddenModule::HiddenModule(std::string_view name) : module_(KnownModule(name)) {
  module_.hidden = true;
}

HiddenModule::~HiddenModule() {
  module_.hidden = false;
}

HiddenEntryPoint::HiddenEntryPoint(std::string_view module, std::string_view name)
    : switch_(KnownSwitch(module, name)) {
  switch_.hidden = true;
}

HiddenEntryPoint::~HiddenEntryPoint() {
  switch_.hidden = false;
}

ForcedResult::ForcedResult(std::string_view module, std::string_view name, int result)
    : switch_(KnownSwitch(module, name)) {
  // The result is in place before the flag goes up, so the switch isn't turned on with the result
  // of an earlier object.
  switch_.result = result;
  switch_.forced = true;
}

// Clears the flag whatever it was before. Of two objects for one function, the first to end
// switches off both.
ForcedResult::~ForcedResult() {
  switch_.forced = false;
}

int CallCount(std::string_view module, std::string_view name) {
  return KnownSwitch(module, name).calls;
}

int LoadCount(std::string_view module) {
  return KnownModule(module).loads;
}

}  // namespace tarn::platform
