// TarnVolume: from the storage's creation to its end.
#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "ctlclass/tarn/capabilities.h"
#include "ctlclass/tarn/setting_sends.h"
#include "ctlclass/tarn/tarn_core.h"
#include "ctlclass/tarn/volume.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "storlib/mounting_points.h"
#include "tarnapi/control.h"
#include "tarnapi/installed.h"
#include "tarnapi/media.h"

namespace tarn {

using platform::SystemError;

// What an ejection's thread holds on to: the volume may go while it is on its way.
struct TarnVolume::EjectionWatch {
  std::mutex mutex;  // guards all below
  std::condition_variable changed;
  TarnVolume* volume;                    // null once it is going
  std::vector<std::thread::id> runners;  // that are on their way through it
};

namespace {

UrqPoolOptions PoolOptions(const TarnSettings& settings, const OwnerThread& owner) {
  constexpr int kOnOwnerThread = 2;
  UrqPoolOptions options;
  if (settings.serialize_events == kOnOwnerThread) {
    options.mode = UrqMode::kCallerDriven;
    options.owner_thread_id = owner.id();
    return options;
  }
  bool is_serial = settings.serialize_events >= 1;
  options.minimum = is_serial ? 1 : settings.min_worker_thread_count;
  options.maximum = is_serial ? 1 : settings.max_worker_thread_count;
  options.stack_size = settings.worker_initial_stack_size;
  return options;
}

}  // namespace

int TarnVolume::Initialize(const std::u16string& product_guid) {
  constexpr uint64_t kOldestDriver = 0x180000'234B0000;
  constexpr int kDriverTooOld = 340;
  if (HasStorage()) return core_.RefuseActive();
  TarnModuleStatus status;
  if (!TarnGetModuleStatus(product_guid, kDriverModule, &status) || !status.is_installed)
    return DriverError::kDriverNotInstalled;
  if (!core_.Settings().skip_driver_version_check && status.version < kOldestDriver) return kDriverTooOld;
  return TarnInitialize(product_guid.c_str()) ? 0 : platform::GetLastError();
}

int TarnVolume::CreateStorage() {
  if (core_.IsInEvent()) return SystemError::kBusy;
  if (TarnServiceName().empty())
    return core_.SetError(SystemError::kNotReady, "Initialize has to be called first.");
  const int error = owner_.Run([this] { return CreateNow(); });
  const bool is_second = error == DriverError::kNotInitialized;
  return is_second ? core_.SetError(error, "The object has its volume already.") : error;
}

int TarnVolume::CreateNow() {
  constexpr uint32_t kForSearchIndexer = 0x100;
  std::lock_guard road(road_);
  if (HasStorage()) return DriverError::kNotInitialized;
  const TarnSettings& settings = core_.Settings();
  TarnStorageOptions options;
  options.type = static_cast<uint32_t>(settings.storage_type);
  options.characteristics = static_cast<uint32_t>(settings.storage_characteristics);
  if (settings.support_search_indexer) options.characteristics |= kForSearchIndexer;
  options.sector_size = static_cast<uint16_t>(settings.sector_size);
  if (settings.storage_guid != platform::Guid{}) options.guid = settings.storage_guid;
  options.name_prefix = settings.storage_name_prefix;
  uint32_t storage = kNoStorage;
  if (!TarnCreateStorage(options, &storage)) return platform::GetLastError();
  mounting_points_.Replace({});  // one may have come while the last storage went
  storage_ = storage;
  WatchStorage(storage);
  return 0;
}

void TarnVolume::WatchStorage(uint32_t storage) {
  if (watch_ == nullptr) {
    watch_ = std::make_shared<EjectionWatch>();
    watch_->volume = this;
  }
  // A storage that can't be watched or kept still works.
  (void)StorLibStartNotificationThread(
      storage, [watch = watch_, serial = ++storage_serial_](uint32_t) { OnEjected(*watch, serial); });
  (void)StorLibNotifyStorage(storage, true);
}

// The mount had to make the storage anew, or lost it.
void TarnVolume::TakeOverStorage(uint32_t storage) {
  storage_ = storage;
  if (storage == kNoStorage) return mounting_points_.Replace({});
  WatchStorage(storage);
  for (const TarnMountingPoint& point : mounting_points_.All())
    (void)StorLibAddMountingPoint(storage, point.flags, {std::nullopt, point.session}, point.name, nullptr);
}

int TarnVolume::MountMedia(uint32_t timeout) {
  if (!HasStorage()) return core_.RefuseInactive();
  if (IsMounted()) return core_.RefuseActive();
  if (core_.IsInEvent()) return SystemError::kBusy;
  return owner_.Run([=, this] { return MountNow(timeout); });
}

int TarnVolume::MountNow(uint32_t timeout) {
  std::lock_guard road(road_);
  if (!HasStorage()) return DriverError::kStorageNotActive;
  if (IsMounted()) return SystemError::kActiveConnections;
  const TarnSettings& settings = core_.Settings();
  TarnMountOptions options;
  options.set = MakeCallbackSet(core_, settings);
  options.pool = PoolOptions(settings, owner_);
  if (options.pool.mode == UrqMode::kCallerDriven && !owner_.IsOn())
    return SystemError::kInvalidParameter;  // nobody would answer the volume's first requests
  options.timeout = timeout;
  options.max_name_length = static_cast<uint16_t>(settings.max_file_name_length);
  options.max_path_length = static_cast<uint16_t>(settings.max_file_path_length);
  options.file_system_name = settings.file_system_name;
  if (options.pool.mode == UrqMode::kCallerDriven)
    options.pool_created = [this](UrqWorkerPool& pool) { owner_.SetPool(&pool); };
  options.storage_name_prefix = settings.storage_name_prefix;

  const uint32_t before = storage_;
  uint32_t storage = before;
  int error = TarnMountMedia(&storage, options) ? 0 : platform::GetLastError();
  if (storage != before) TakeOverStorage(storage);
  if (error == 0 && !SendSettingsAfterMount(storage, settings)) error = platform::GetLastError();
  if (error == 0 && settings.process_restrictions_enabled) error = SendAllProcessRules();
  if (error == 0) return 0;
  if (IsMounted()) (void)TarnRemoveMedia(storage, true);
  is_mounted_ = false;
  return error;
}

int TarnVolume::UnmountMedia(bool force) {
  constexpr int kSpecialType = 3, kRemovable = 0x10;
  const TarnSettings& settings = core_.Settings();
  if (!HasStorage()) return core_.RefuseInactive();
  if (settings.storage_type == kSpecialType && !(settings.storage_characteristics & kRemovable))
    return SystemError::kAccessDenied;
  if (core_.IsInEvent()) return SystemError::kBusy;
  return owner_.Run([=, this] {
    std::lock_guard road(road_);
    if (!TarnRemoveMedia(storage_, force)) return platform::GetLastError();
    is_mounted_ = false;
    return 0;
  });
}

int TarnVolume::DeleteStorage(bool force) {
  if (core_.IsInEvent()) return SystemError::kBusy;
  return owner_.Run([=, this] { return DeleteNow(force, false); });
}

int TarnVolume::DeleteNow(bool force, bool ignore_errors) {
  std::lock_guard road(road_);
  return DeleteWithLock(force, ignore_errors);
}

int TarnVolume::DeleteWithLock(bool force, bool ignore_errors) {
  const uint32_t storage = storage_;
  if (storage == kNoStorage) return 0;
  if (!force && mounting_points_.Count() > 0) return SystemError::kAccessDenied;
  if (IsMounted() && !TarnRemoveMedia(storage, force) && !ignore_errors &&
      platform::GetLastError() == SystemError::kAccessDenied)
    return SystemError::kAccessDenied;
  (void)CloseOpenedFilesSnapshot();
  is_mounted_ = false;

  std::vector<TarnMountingPoint> points = mounting_points_.All();
  mounting_points_.Replace({});
  for (auto point = points.rbegin(); point != points.rend(); ++point)
    (void)StorLibDeleteMountingPoint(storage, point->flags | StorLibMounting::kAsynchronous,
                                     {std::nullopt, point->session}, point->name);

  bool asynchronous = core_.Settings().async_delete_storage_notifications;
  if (!TarnDeleteStorage(storage, asynchronous) && !ignore_errors &&
      platform::GetLastError() != DriverError::kNoSuchDevice)
    return platform::GetLastError();
  storage_ = kNoStorage;
  return 0;
}

bool TarnVolume::DeleteEjected(uint32_t serial, int32_t* result) {
  std::lock_guard road(road_);
  if (!HasStorage() || storage_serial_ != serial) return false;
  *result = DeleteWithLock(true, true);
  return true;
}

void TarnVolume::OnEjected(EjectionWatch& watch, uint32_t serial) {
  TarnVolume* volume;
  {
    std::lock_guard lock(watch.mutex);
    volume = watch.volume;
    if (volume == nullptr) return;
    watch.runners.push_back(std::this_thread::get_id());
  }
  int32_t result = 0;
  if (volume->DeleteEjected(serial, &result))
    volume->core_.RaiseEjected(&result, [&watch] {
      std::lock_guard lock(watch.mutex);
      return watch.volume == nullptr;
    });
  std::lock_guard lock(watch.mutex);
  std::erase(watch.runners, std::this_thread::get_id());
  watch.changed.notify_all();
}

void TarnVolume::EndWatch() {
  if (watch_ == nullptr) return;
  constexpr auto kBetweenDispatches = std::chrono::milliseconds(50);
  std::unique_lock lock(watch_->mutex);
  watch_->volume = nullptr;
  // The event's own handler may destroy the volume: nobody waits for himself.
  auto is_other = [](std::thread::id runner) { return runner != std::this_thread::get_id(); };
  while (std::ranges::any_of(watch_->runners, is_other)) {
    watch_->changed.wait_for(lock, kBetweenDispatches);
    if (!owner_.IsOn()) continue;
    lock.unlock();
    owner_.Dispatch();
    lock.lock();
  }
}

void TarnVolume::Close() {
  EndWatch();
  int error = owner_.Run([this] { return DeleteNow(true, true); });
  platform::SetLastError(error);
}

}  // namespace tarn
