// The process's side of the driver, and one mounted storage: its callbacks, what is open on it, and how its requests are
// served.
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "storlib/storages.h"
#include "tarnapi/callbacks.h"
#include "urqlib/pool.h"

namespace tarn {

// Finds the driver that is installed for the product. To be called before anything else, from one thread; again for
// another product. kDriverNotInstalled when there is none.
[[nodiscard]] bool TarnInitialize(const char16_t* product_guid);

struct TarnStorageOptions {
  uint32_t type = 0;  // 0 to 3
  uint32_t characteristics = 0;
  uint16_t sector_size = 512;
  std::optional<platform::Guid> guid;
  std::u16string name_prefix;
};
[[nodiscard]] bool TarnCreateStorage(const TarnStorageOptions& options, uint32_t* id);
// Stops a pool that still serves the storage, then takes it off the bus.
[[nodiscard]] bool TarnDeleteStorage(uint32_t id, bool asynchronous);
uint32_t TarnGetStorageType(uint32_t id);             // 65535 on failure
uint32_t TarnGetStorageCharacteristics(uint32_t id);  // kNoStorageFlags on failure

// Which pool serves a storage.
void TarnRememberPool(uint32_t id, UrqWorkerPoolPtr pool);
void TarnStopPool(uint32_t id);

// An open that is being served: the application may answer more than the callback does.
struct TarnCreateResult {
  uint64_t routed_handle = platform::kNoDevice;
  uint32_t routing_flags = 0;
  bool is_question = false;  // of the driver, about the file: a real one has no answer
  TarnFileInformation information;

  // Any of these: some requests of a routed file stay with the application.
  static constexpr uint32_t kServedHere = 0x03EEEEE0;
  bool IsRouted() const { return routed_handle != platform::kNoDevice; }
  bool IsRoutedInFull() const { return IsRouted() && !(routing_flags & kServedHere); }
  bool HasInformation() const { return information != TarnFileInformation(); }
};

// The request that the calling thread serves; all null for a request of the volume, and outside of one.
struct TarnCurrentRequest {
  TarnFileRecord* file = nullptr;
  TarnHandleRecord* handle = nullptr;
  TarnCreateResult* creating = nullptr;
};
TarnCurrentRequest& TarnCurrent();

class TarnStorage final : public UrqService {
 public:
  TarnStorage(const TarnCallbackSet& set, uint32_t timeout);
  ~TarnStorage() override;  // tells the component of the unmount, when it knew of the mount

  const TarnCallbackSet& Set() const { return set_; }
  TarnCallbacks& Callbacks() const { return *set_.callbacks; }
  uint32_t Timeout() const { return timeout_; }  // of a request, in milliseconds; 0: none

  // The pool's reference: it goes with the last worker.
  void HoldFor(std::shared_ptr<TarnStorage> self) { held_by_pool_ = std::move(self); }
  void SetMounted(bool mounted) { is_mounted_ = mounted; }

  // Records of open files. A handle is counted by AddHandle and leaves its file by CloseHandle.
  TarnFileRecord& NewFile();
  TarnHandleRecord& NewHandle(TarnFileRecord& file);
  void CountOpen(TarnHandleRecord& handle);
  void FreeHandle(TarnHandleRecord& handle);  // and its file with the last one

  int ThreadInitializing() override;
  int HandleRequest(uint8_t* record) override;
  void ThreadTerminating() override;
  void LastThreadTerminating() override;

  std::mutex& Mutex() { return mutex_; }

  // The component may change them while the volume is mounted. 0: no limit.
  std::atomic<uint32_t> max_read_block;
  std::atomic<uint32_t> max_write_block;

 private:
  void CloseAllFiles();

  const TarnCallbackSet set_;
  const uint32_t timeout_;
  bool is_mounted_ = false;
  std::shared_ptr<TarnStorage> held_by_pool_;
  std::mutex mutex_;  // guards files_ and the counts and lists in the records; not held while a callback runs
  std::list<TarnFileRecord> files_;
};

}  // namespace tarn
