// The core of the cache component: its settings, what it knows of the open cache, and the way of every event to the
// application. Any thread may call.
//
//   core.SetOpen(true);                          // from here on settings refuse to change
//   CacheSettings settings = core.Settings();    // … and this copy is the open cache's
//   core.Receive();                              // the process's log lines come to this component
#pragma once

#include <mutex>
#include <utility>

#include "cache/cache_events.h"
#include "cache/log.h"
#include "cache/settings.h"
#include "netlib/base/component/component_base.h"

namespace tarn {

enum class SettingTime { kWhileClosed, kAlways };

class TarnCacheCore : public ComponentBase, public CacheCallbacks, public CacheLogReceiver {
 public:
  explicit TarnCacheCore(CacheEvents& events) : events_(events) {}
  ~TarnCacheCore() override { StopReceiving(); }

  CacheEvents& Events() { return events_; }
  int Config(ConfigSetting& setting, const char** result) override;

  CacheSettings Settings() const;
  template <auto kField, typename Value>
  int Set(SettingTime time, Value value) {
    std::unique_lock lock(mutex_);
    if (is_open_ && time == SettingTime::kWhileClosed) return lock.unlock(), RefuseWhileOpen();
    settings_.*kField = std::move(value);
    return 0;
  }

  bool IsOpen() const;
  void SetOpen(bool is_open);
  int RefuseWhileOpen();  // the error, which is also the thread's last
  int RefuseWhileClosed();

  // As they were reported last.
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

  CacheEvents& events_;
  mutable std::mutex mutex_;  // guards all below
  CacheSettings settings_;
  bool is_open_ = false;
  CacheStatistics statistics_;
  CacheActivity activity_;
};

}  // namespace tarn
