// How the core opens and closes its cache, and what only the core remembers of it.
#include "cache/base/errors.h"
#include "cache/base/event_scope.h"
#include "cache/base/without_throwing.h"
#include "cache/core.h"
#include "cache/maintenance.h"
#include "netlib/base/errors.h"

namespace tarn {

TarnCacheCore::~TarnCacheCore() {
  (void)CloseCache(FlushMode::kNone, PurgeMode::kNone);
  // Last, so that the lines the engine logs while it closes still reach this component.
  StopReceiving();
}

int TarnCacheCore::WhileNobodyElse(FunctionRef<int()> work) {
  // Checked before the lock: the work that holds the mutex can itself raise events, and a handler
  // that waited for the mutex would keep that work from ending.
  if (CacheEventScope::IsInEventOf(this)) return SetStorageError(CacheError::kInvalidContext);
  std::lock_guard lock(opening_mutex_);
  return work();
}

void TarnCacheCore::SetOpen(bool is_open, std::shared_ptr<CacheEngine> engine) {
  std::lock_guard lock(mutex_);  // the engine that was there goes after it
  is_open_ = is_open;
  // The old engine moves into the parameter, which outlives the lock. Its destructor may close the
  // cache and log, and a handler of that log line may call getters that need mutex_.
  engine_.swap(engine);
  PassOnSettings();
}

int TarnCacheCore::CheckPlace() {
  const CacheSettings settings = Settings();
  if (settings.location.empty()) return SetError(CacheError::kPropertyNotSet, "Location not set.");
  if (settings.cache_name.empty()) return SetError(CacheError::kPropertyNotSet, "Cache name not set.");
  return 0;
}

int TarnCacheCore::OpenCache(const std::u16string& key, bool is_case_sensitive) {
  return WhileNobodyElse([&] {
    if (IsOpen()) return RefuseWhileOpen();
    SetOpen(true, nullptr);  // from here on the settings stay
    std::shared_ptr<CacheEngine> engine;
    // Exceptions become errors here, so that the second SetOpen is reached. Otherwise is_open_
    // would stay true without an engine, and OpenCache would refuse as open while CloseCache
    // refuses as closed.
    const int error = WithoutThrowing([&] {
      if (int failure = CheckPlace()) return failure;
      Receive();  // the process's log lines come to this component
      engine = std::make_shared<CacheEngine>(Settings(), *this);
      const int failure = engine->Open(key, is_case_sensitive);
      return failure == 0 ? 0 : SetStorageError(failure);
    });
    SetOpen(error == 0, error == 0 ? std::move(engine) : nullptr);
    return error;
  });
}

int TarnCacheCore::CloseCache(FlushMode flush, PurgeMode purge) {
  return WhileNobodyElse([&] {
    const auto engine = Engine();
    if (engine == nullptr) return RefuseWhileClosed();
    // The engine stays in place until it has closed, so most settings are refused until then;
    // afterwards the core counts as closed even if closing failed.
    const int error = engine->Close(flush, purge);
    SetOpen(false, nullptr);
    return error == 0 ? 0 : WithoutThrowing([&] { return SetStorageError(error); });  // for destructors
  });
}

int TarnCacheCore::DeleteCache() {
  return WhileNobodyElse([&] {
    auto engine = Engine();
    if (engine == nullptr) {
      if (int error = CheckPlace()) return error;
      Receive();
      engine = std::make_shared<CacheEngine>(Settings(), *this);
    }
    const int error = DeleteStorage(*engine);
    if (!engine->IsOpen()) SetOpen(false, nullptr);
    return error == 0 ? 0 : SetStorageError(error);
  });
}

int TarnCacheCore::CheckAndRepair(const std::u16string& key, bool may_recreate) {
  return WhileNobodyElse([&] {
    if (IsOpen()) return RefuseWhileOpen();
    if (int error = CheckPlace()) return error;
    Receive();
    const int error = CheckStorage(Settings(), key, may_recreate);
    return error == 0 ? 0 : SetStorageError(error);
  });
}

int TarnCacheCore::RefreshStatistics() {
  const auto engine = Engine();
  if (engine == nullptr) return RefuseWhileClosed();
  CacheStatistics statistics;
  if (int error = engine->GetStatistics(&statistics)) return SetStorageError(error);
  std::lock_guard lock(mutex_);
  statistics_ = statistics;
  return 0;
}

// Enumerations

int64_t TarnCacheCore::StartEnumeration(std::vector<std::u16string> ids) {
  if (ids.empty()) return kNoEnumeration;
  std::lock_guard lock(mutex_);
  // Handles count up from 1 and aren't reused, so none equals kNoEnumeration, and an old handle
  // never finds a later list.
  const int64_t handle = next_enumeration_++;
  enumerations_[handle].ids = std::move(ids);
  return handle;
}

int TarnCacheCore::GetNextEnumerated(int64_t handle, std::u16string* id, bool* is_end) {
  if (handle == kNoEnumeration) return SetStorageError(CacheError::kInvalidValue);
  std::lock_guard lock(mutex_);
  const auto found = enumerations_.find(handle);
  if (found == enumerations_.end()) return Error::kRefused;
  Enumeration& list = found->second;
  *is_end = list.next == list.ids.size();
  // The end takes a call of its own: with two ids, the first two calls return one each, the third
  // sets is_end, leaves id alone and erases the list, and a fourth gets kRefused.
  if (*is_end)
    enumerations_.erase(found);
  else
    *id = std::move(list.ids[list.next++]);
  return 0;
}

int TarnCacheCore::CloseEnumeration(int64_t handle) {
  if (handle == kNoEnumeration) return SetStorageError(CacheError::kInvalidValue);
  std::lock_guard lock(mutex_);
  // Erasing an unknown handle does nothing, so closing a list that was read to its end succeeds
  // too.
  enumerations_.erase(handle);
  return 0;
}

}  // namespace tarn
