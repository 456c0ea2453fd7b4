// One device of the storage bus: what it was created with, its links, and the volume on its medium. It exists until the
// bus deletes it; handles that are still open then answer kNoSuchDevice.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "platform/driver/bus/links.h"
#include "platform/driver/tasks/control_call.h"
#include "platform/driver/volume/volume.h"
#include "platform/driver/volume/volume_codes.h"
#include "platform/system/guid.h"
#include "platform/threads/events.h"

namespace tarn::platform::driver {

struct StorageProperties {
  uint32_t device_type = 0;
  uint16_t characteristics = 0;
  uint16_t more_characteristics = 0;
  uint32_t sector_size = 0;
  Guid guid = {};
  std::vector<uint8_t> data;
  std::u16string name;
};

class Storage : public std::enable_shared_from_this<Storage> {
 public:
  Storage(uint32_t index, StorageProperties properties);

  std::shared_ptr<Device> Open();

  uint32_t index() const { return index_; }
  const StorageProperties& properties() const { return properties_; }
  std::u16string VolumeName() const { return u"Volume" + StringFromGUID2(volume_guid_); }
  std::u16string DeviceName() const;  // as the kernel has it

  // Its user has taken it out: the event tells the library, which removes medium and storage.
  void Eject() { ejection_->Set(); }
  const std::shared_ptr<Event>& ejection() const { return ejection_; }

  // The device is no more, before or without its deletion.
  void Vanish();
  bool HasVanished() const { return has_vanished_; }

  // The volume on the medium; null without one.
  std::shared_ptr<Volume> volume() const;
  bool HasMedium() const { return volume() != nullptr; }
  [[nodiscard]] int CreateMedium(Media media);  // kBusy when there is one
  [[nodiscard]] int RemoveMedium();             // kBadCommand when there is none

  // Lets every program see the volume in this folder. Unmounting it there by hand ejects a removable storage.
  [[nodiscard]] int ShowIn(const Link& link);

  // Where the process itself finds the volume that has a drive's letter: a folder of its own, made when it is first asked
  // for. Empty when there is no volume, or nothing can be mounted.
  std::string OwnFolder();

  // Files that somebody has named to the storage; they change nothing.
  [[nodiscard]] int ChangeFileNames(const std::u16string& name, bool add);
  std::u16string FileNames() const;  // each with its terminator

  StorageSettings settings;

 private:
  const uint32_t index_;
  const StorageProperties properties_;
  const Guid volume_guid_;  // the storage's own, or one made for it
  const std::shared_ptr<Event> ejection_ = std::make_shared<Event>(EventReset::kManual);
  std::atomic<bool> has_vanished_{false};

  mutable std::mutex mutex_;  // guards what follows
  std::shared_ptr<Volume> volume_;
  std::set<std::u16string> file_names_;

  std::mutex own_folder_mutex_;  // guards own_folder_
  std::string own_folder_;
};

}  // namespace tarn::platform::driver
