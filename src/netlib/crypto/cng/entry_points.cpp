#include "netlib/crypto/cng/entry_points.h"

#include <mutex>

namespace tarn::crypto {

namespace {

std::mutex sets_mutex;  // loading and unloading
std::atomic<bool> are_loaded = false;

// Never destroyed: threads may outlive the static objects when the process ends.
CngEntryPoints& Sets() {
  static auto* sets = new CngEntryPoints;
  return *sets;
}

}  // namespace

void CngRandomSet::Load() {
  if (advapi32.Load()) bcrypt.Load();
}

void CngRandomSet::Unload() {
  advapi32.Unload();
  bcrypt.Unload();
}

CngEntryPoints& Cng() {
  CngEntryPoints& sets = Sets();
  if (are_loaded) return sets;
  std::lock_guard lock(sets_mutex);
  if (are_loaded) return sets;
  sets.random.Load();
  are_loaded = true;
  return sets;
}

void CngUnloadAll() {
  std::lock_guard lock(sets_mutex);
  Sets().random.Unload();
  are_loaded = false;
}

}  // namespace tarn::crypto
