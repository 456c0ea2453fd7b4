#include "netlib/crypto/cng/entry_points.h"

#include <map>
#include <mutex>
#include <string>

namespace tarn::crypto {

namespace {

std::atomic<bool> are_loaded = false;

// Never destroyed: threads may outlive the static objects when the process ends.
struct State {
  CngEntryPoints sets;
  std::mutex mutex;  // guards loading and unloading, and the providers
  std::map<std::pair<std::u16string, uint32_t>, platform::CryptoHandle> providers;
};

State& TheState() {
  static auto* state = new State;
  return *state;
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
  State& state = TheState();
  if (are_loaded) return state.sets;
  std::lock_guard lock(state.mutex);
  if (are_loaded) return state.sets;
  state.sets.bcrypt.Load();
  state.sets.ncrypt.Load();
  state.sets.random.Load();
  are_loaded = true;
  return state.sets;
}

int CngOpenProvider(const char16_t* algorithm, uint32_t flags, platform::CryptoHandle* provider) {
  CngBcryptSet& bcrypt = Cng().bcrypt;
  State& state = TheState();
  std::lock_guard lock(state.mutex);
  platform::CryptoHandle& kept = state.providers[{algorithm, flags}];
  if (kept == 0)
    if (int error = bcrypt.OpenAlgorithmProvider(&kept, algorithm, nullptr, flags)) return error;
  *provider = kept;
  return 0;
}

void CngUnloadAll() {
  State& state = TheState();
  std::lock_guard lock(state.mutex);
  for (const auto& [name, provider] : state.providers)
    if (provider != 0) state.sets.bcrypt.CloseAlgorithmProvider(provider, 0);
  state.providers.clear();
  state.sets.bcrypt.Unload();
  state.sets.ncrypt.Unload();
  state.sets.random.Unload();
  are_loaded = false;
}

}  // namespace tarn::crypto
