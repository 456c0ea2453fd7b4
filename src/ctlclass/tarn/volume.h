// A component's storage from its creation to its deletion: the mount, the names that lead to it, the rules for
// processes, the list of open files, and what the driver is told of changes.
//
// Application threads call these, as the methods of the same names describe. Results are error codes; what needs a text
// of its own has it recorded with the core. Whatever has to wait for requests runs through the owner thread.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "ctlclass/tarn/guarded_list.h"
#include "ctlclass/tarn/owner_thread.h"
#include "platform/modules/devices.h"
#include "storlib/bus.h"
#include "storlib/links.h"
#include "tarnapi/rules.h"
#include "tarnapi/snapshot.h"

namespace tarn {

class TarnCore;

struct TarnMountingPoint {
  uint64_t session = 0;
  uint32_t flags = 0;
  std::u16string name;
};

// For who gives something else.
inline constexpr const char* kWhatMountingPointsAre =
    "A mounting point is the absolute path of an empty folder, as /mnt/x, or a drive's letter, as Z:.";

struct TarnProcessRule {
  TarnRuleEffect effect;
  uint32_t process_id = 0;
  std::u16string process_name;  // empty for a rule by id
};

class TarnVolume {
 public:
  explicit TarnVolume(TarnCore& core) : core_(core) {}

  uint32_t StorageId() const { return storage_; }  // kNoStorage without one
  bool HasStorage() const { return storage_ != kNoStorage; }
  bool IsMounted() const { return is_mounted_; }
  void SetMounted(bool mounted) { is_mounted_ = mounted; }  // by the callbacks of the mount

  int Initialize(const std::u16string& product_guid);
  int CreateStorage();
  int MountMedia(uint32_t timeout);
  int UnmountMedia(bool force);
  int DeleteStorage(bool force);
  // For the owner's destructor: afterwards no thread of the storage's is left.
  void Close();

  int AddMountingPoint(std::u16string_view name, uint32_t flags, uint64_t session);
  int RemoveMountingPoint(int32_t index, std::u16string_view name, uint32_t flags, uint64_t session);

  int AddProcessRule(TarnRuleList list, const TarnProcessRule& rule);
  int RemoveProcessRule(TarnRuleList list, std::u16string_view process_name, uint32_t process_id);
  int SendAllProcessRules();

  int CreateOpenedFilesSnapshot();
  int CloseOpenedFilesSnapshot();
  int GetSnapshotSize(TarnSnapshotSize* size);

  int NotifyDirectoryChange(const std::u16string& name, uint32_t action, const std::u16string& new_name,
                            bool synchronous, bool* sent);
  int NotifyFileRange(const std::u16string& name, int64_t first, int64_t second, bool synchronous);

  const GuardedList<TarnMountingPoint>& MountingPoints() const { return mounting_points_; }
  const GuardedList<TarnProcessRule>& Rules(TarnRuleList list) const { return rules_[ListIndex(list)]; }
  const GuardedList<TarnOpenedFile>& OpenFiles() const { return open_files_; }
  OwnerThread& Owner() { return owner_; }
  const OwnerThread& Owner() const { return owner_; }

 private:
  struct EjectionWatch;

  static size_t ListIndex(TarnRuleList list) { return list == TarnRuleList::kDenied ? 1 : 0; }
  static void OnEjected(EjectionWatch& watch, uint32_t serial);

  int CreateNow();
  int MountNow(uint32_t timeout);
  int DeleteNow(bool force, bool ignore_errors);
  int DeleteWithLock(bool force, bool ignore_errors);
  // False when the storage that was ejected is gone already; another one may be there.
  bool DeleteEjected(uint32_t serial, int32_t* result);
  void WatchStorage(uint32_t storage);
  void TakeOverStorage(uint32_t storage);
  void EndWatch();

  int ApplyRule(TarnRuleList list, const TarnProcessRule& rule);
  int ExpandMask(const std::u16string& name, uint32_t action, bool synchronous);
  int SendPath(uint32_t action, const std::u16string& path, bool synchronous);

  TarnCore& core_;
  OwnerThread owner_;
  std::mutex road_;              // one creation, mount, removal or deletion at a time; guards storage_serial_
  uint32_t storage_serial_ = 0;  // the driver gives a storage's id again, this counts on
  std::atomic<uint32_t> storage_{kNoStorage};
  std::atomic<bool> is_mounted_{false};
  std::shared_ptr<EjectionWatch> watch_;

  GuardedList<TarnMountingPoint> mounting_points_;
  GuardedList<TarnProcessRule> rules_[2];
  std::mutex snapshot_mutex_;  // guards snapshot_
  platform::DeviceHandle snapshot_ = platform::kNoDevice;
  GuardedList<TarnOpenedFile> open_files_;
};

}  // namespace tarn
