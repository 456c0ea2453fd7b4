/*
 * Lets settings be read and changed by name, hands out copies of what the core knows, and carries
 * the cache's events to the application. State is copied under mutex_, so a caller works on
 * without the lock. Events go the other way: a GuardedFire method has Guarded run the handler,
 * which turns exceptions and event errors into one status and records a failure as a storage
 * error. GuardedFireStatus joins both paths: it stores the report, then tells the application.
 */
#include "cache/core.h"

#include "cache/base/errors.h"
#include "cache/base/event_scope.h"
#include "cache/base/without_throwing.h"
#include "cache/setting_fields.h"
#include "netlib/base/component/setting_table.h"
#include "netlib/base/errors.h"
#include "platform/errors.h"
#include "tarnconnect.h"

namespace tarn {

using S = CacheSettings;

namespace {

template <auto kField, CacheRange kRange = AnyValue>
constexpr SettingRow<TarnCacheCore> Field(std::string_view name) {
  using Rule = CacheField<kField, kRange>;
  constexpr bool kIsBool = std::is_same_v<typename Rule::Value, bool>;
  return {name,
          [](TarnCacheCore& core, const ConfigSetting& setting) {
            return Rule::Set(core, kIsBool ? setting.GetBool() : setting.GetInt());
          },
          [](TarnCacheCore& core, const ConfigSetting&) { return SettingText(Rule::Get(core)); }};
}

// Of the open cache; it can't be set, and that is no failure.
template <auto kNumberOf>
constexpr SettingRow<TarnCacheCore> OfOpenCache(std::string_view name) {
  return {name, [](TarnCacheCore&, const ConfigSetting&) { return 0; },
          [](TarnCacheCore& core, const ConfigSetting&) {
            // The shared pointer keeps the engine alive while the number is read, even if another
            // thread closes the cache meanwhile.
            const auto engine = core.Engine();
            return SettingText(engine != nullptr ? kNumberOf(engine->cache()) : 0);
          }};
}
int64_t BlockSizeOf(OpenCache& cache) {
  return cache.block_size;
}
int64_t VaultObjectOf(OpenCache& cache) {
  return reinterpret_cast<int64_t>(&cache.vault);
}

}  // namespace

int TarnCacheCore::Config(ConfigSetting& setting, const char** result) {
  static constexpr SettingRow<TarnCacheCore> kRows[] = {
      Field<&S::journaling_mode, UpTo<2>>("JournalingMode"),
      Field<&S::max_reader_threads_per_file, Positive>("MaxReaderThreadsPerFile"),
      Field<&S::stats_refresh_interval, NotNegative>("StatsRefreshInterval"),
      Field<&S::store_data_in_files>("StoreDataInFiles"),
      OfOpenCache<BlockSizeOf>("BlockSize"),
      OfOpenCache<VaultObjectOf>("GetVaultObject"),
      {"LogLevel",
       [](TarnCacheCore&, const ConfigSetting& level) { return SetCacheLogLevel(level.GetInt()), 0; },
       [](TarnCacheCore&, const ConfigSetting&) { return SettingText(CacheLogLevel()); }},
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  return ComponentBase::Config(setting, result);
}

// What it knows

CacheSettings TarnCacheCore::Settings() const {
  std::lock_guard lock(mutex_);
  return settings_;
}

bool TarnCacheCore::IsOpen() const {
  std::lock_guard lock(mutex_);
  return is_open_;
}
std::shared_ptr<CacheEngine> TarnCacheCore::Engine() const {
  std::shared_lock lock(mutex_);  // by every call
  return engine_;
}
void TarnCacheCore::PassOnSettings() {
  // While the cache is being opened there is no engine yet; SetOpen calls this again once there is
  // one, and so brings it changes made meanwhile.
  if (engine_ == nullptr) return;
  engine_->cache().auto_flush = settings_.auto_flush;
  engine_->cache().backend.SetOffline(settings_.offline);
}
int TarnCacheCore::RefuseWhileOpen() {
  return SetError(CacheError::kCacheOpen, "Cannot perform the operation on the active cache");
}
int TarnCacheCore::RefuseWhileClosed() {
  return SetError(CacheError::kCacheNotOpen, "Cannot perform the operation on the inactive cache");
}

CacheStatistics TarnCacheCore::Statistics() const {
  std::lock_guard lock(mutex_);
  return statistics_;
}
CacheActivity TarnCacheCore::Activity() const {
  std::lock_guard lock(mutex_);
  return activity_;
}

// Events

template <typename Fire>
int TarnCacheCore::Guarded(Fire fire) {
  // A handler that calls the cache may have set its error already: the event that comes of the call leaves it.
  const bool is_nested = CacheEventScope::IsInEventOf(this);
  // Kept because ClearEventError below would wipe it. Say an outer handler left 5 and the inner
  // one sets 7: this call reports 7, and the outer event finds its 5 again.
  const int outer_error = is_nested ? EventErrorCode() : 0;
  const std::string outer_text = is_nested ? EventErrorText() : "";
  CacheEventScope scope(this);
  // Stays in force unless the handler returns and its error is read, so anything thrown counts as
  // an internal error.
  int status = platform::SystemError::kInternalError;
  try {
    ClearEventError();
    fire();
    status = EventErrorCode();
  } catch (ETarnConnectError* error) {
    // It is thrown as a pointer, so whoever catches it must delete it.
    delete error;
  } catch (...) {
  }
  if (is_nested) SetEventError(outer_error, outer_text.c_str());
  if (status == Error::kRefused) status = platform::SystemError::kInternalError;
  return status == 0 ? 0 : SetStorageError(status);
}

int TarnCacheCore::GuardedFireReadData(const BackendTransfer& transfer, int32_t* transferred,
                                       int32_t* result_code) {
  // The handler writes to a local count, so that a failed event leaves the caller's number alone;
  // result_code is passed straight through.
  int32_t count = 0;
  int status = Guarded([&] { events_.FireReadData(transfer, &count, result_code); });
  if (status == 0) *transferred = count;
  return status;
}

int TarnCacheCore::GuardedFireWriteData(const BackendTransfer& transfer, int32_t* transferred,
                                        int32_t* result_code) {
  int32_t count = 0;
  int status = Guarded([&] { events_.FireWriteData(transfer, &count, result_code); });
  if (status == 0) *transferred = count;
  return status;
}

void TarnCacheCore::GuardedFireBeforeFlush(const char16_t* file_id, int64_t file_context,
                                           int64_t last_unload_time, int32_t* postpone_seconds) {
  // A failure is recorded by Guarded but not returned; postpone_seconds keeps what the handler
  // wrote before it failed.
  Guarded([&] { events_.FireBeforeFlush(file_id, file_context, last_unload_time, postpone_seconds); });
}

void TarnCacheCore::GuardedFireBeforePurge(const char16_t* file_id, int64_t file_context,
                                           int64_t last_unload_time, int32_t* postpone_seconds) {
  Guarded([&] { events_.FireBeforePurge(file_id, file_context, last_unload_time, postpone_seconds); });
}

void TarnCacheCore::GuardedFireStartCleanup() {
  Guarded([&] { events_.FireStartCleanup(); });
}
void TarnCacheCore::GuardedFireEndCleanup() {
  Guarded([&] { events_.FireEndCleanup(); });
}

void TarnCacheCore::GuardedFireStatus(const CacheStatistics& statistics, const CacheActivity& activity) {
  {
    // Stored before the event, so a handler that asks for the statistics gets these; the lock ends
    // first, because those getters take it too.
    std::lock_guard lock(mutex_);
    statistics_ = statistics;
    activity_.operation = activity.operation;
    // A report without a file keeps the last one: after "a" and then an empty id, the activity
    // names "a" with the new operation.
    if (!activity.file_id.empty()) activity_.file_id = activity.file_id;
  }
  Guarded([&] { events_.FireStatus(statistics, activity); });
}

void TarnCacheCore::GuardedFireProgress(int32_t operation, int64_t done, int64_t total, int32_t* stop) {
  Guarded([&] { events_.FireProgress(operation, done, total, stop); });
}

void TarnCacheCore::OnCacheLog(int level, const char16_t* line) {
  // Guarded catches what a handler throws, but it copies the outer error text before its try, and
  // that can throw as well.
  const auto log = [&] { return Guarded([&] { events_.FireLog(level, line); }); };
  (void)WithoutThrowing(log);  // destructors of locks log
}

}  // namespace tarn
