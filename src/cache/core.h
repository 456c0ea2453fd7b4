// The core of the cache component: its settings, what it knows of the open cache, and the way of every event to the
// application. Any thread may call.
//
//   if (int error = core.OpenCache(key, is_case_sensitive)) return error;
//   if (const std::shared_ptr<CacheEngine> engine = core.Engine()) error = engine->DeleteFile(id);
//   …
//   return core.CloseCache(FlushMode::kNone, PurgeMode::kNone);
//
// Opening, closing, deleting and repairing exclude each other, and are refused in an event of the cache with
// kInvalidContext.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "cache/base/log.h"
#include "cache/base/settings.h"
#include "cache/cache_events.h"
#include "cache/engine.h"
#include "netlib/base/component/component_base.h"
#include "netlib/base/function_ref.h"

namespace tarn {

enum class SettingTime { kWhileClosed, kAlways };

class TarnCacheCore : public ComponentBase, public CacheCallbacks, public CacheLogReceiver {
 public:
  explicit TarnCacheCore(CacheEvents& events) : events_(events) {}
  ~TarnCacheCore() override;

  CacheEvents& Events() { return events_; }
  int Config(ConfigSetting& setting, const char** result) override;

  CacheSettings Settings() const;
  template <auto kField, typename Value>
  int Set(SettingTime time, Value value) {
    std::unique_lock lock(mutex_);
    if (is_open_ && time == SettingTime::kWhileClosed) return lock.unlock(), RefuseWhileOpen();
    settings_.*kField = std::move(value);
    PassOnSettings();
    return 0;
  }

  // While it is open, and from the first moment of opening, most settings refuse to change.
  bool IsOpen() const;
  std::shared_ptr<CacheEngine> Engine() const;  // null without an open cache; it may close during the call

  int OpenCache(const std::u16string& key, bool is_case_sensitive);
  int CloseCache(FlushMode flush, PurgeMode purge);
  int DeleteCache();  // open or not
  int CheckAndRepair(const std::u16string& key, bool may_recreate);
  int RefuseWhileOpen();  // the error, which is also the thread's last
  int RefuseWhileClosed();

  // Lists of file ids, each with the place of its next one.
  int64_t StartEnumeration(std::vector<std::u16string> ids);  // the handle; kNoEnumeration without any
  // `is_end` ends the list, too. Error::kRefused for a handle that there isn't.
  int GetNextEnumerated(int64_t handle, std::u16string* id, bool* is_end);
  int CloseEnumeration(int64_t handle);
  static constexpr int64_t kNoEnumeration = -1;

  // As they were reported last.
  int RefreshStatistics();
  CacheStatistics Statistics() const;
  CacheActivity Activity() const;

  int GuardedFireReadData(const BackendTransfer& transfer, int32_t* transferred,
                          int32_t* result_code) override;
  int GuardedFireWriteData(const BackendTransfer& transfer, int32_t* transferred,
                           int32_t* result_code) override;
  void GuardedFireBeforeFlush(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                              int32_t* postpone_seconds) override;
  void GuardedFireBeforePurge(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                              int32_t* postpone_seconds) override;
  void GuardedFireStartCleanup() override;
  void GuardedFireEndCleanup() override;
  void GuardedFireStatus(const CacheStatistics& statistics, const CacheActivity& activity) override;
  void GuardedFireProgress(int32_t operation, int64_t done, int64_t total, int32_t* stop) override;

 private:
  void OnCacheLog(int level, const char16_t* line) override;
  template <typename Fire>
  int Guarded(Fire fire);
  int WhileNobodyElse(FunctionRef<int()> work);
  int CheckPlace();       // that the settings say where the cache is
  void PassOnSettings();  // those that count at once; with the lock held
  void SetOpen(bool is_open, std::shared_ptr<CacheEngine> engine);

  struct Enumeration {
    std::vector<std::u16string> ids;
    size_t next = 0;
  };

  CacheEvents& events_;
  std::mutex opening_mutex_;          // held by who opens, closes, deletes or repairs
  mutable vault::VaultRwLock mutex_;  // guards all below
  CacheSettings settings_;
  bool is_open_ = false;
  std::shared_ptr<CacheEngine> engine_;
  std::map<int64_t, Enumeration> enumerations_;
  int64_t next_enumeration_ = 1;
  CacheStatistics statistics_;
  CacheActivity activity_;
};

}  // namespace tarn
