#include "platform/driver/bus/storage.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/medium_codes.h"
#include "platform/driver/kernel/mount.h"
#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/files/paths.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kGetEjectionEvent = 0x242014,
    kGetType = 0x242018,
    kGetCharacteristics = 0x24201C,
    kGetSectorSize = 0x242020,
    kGetGuid = 0x242024,
    kCreateMountingPoint = 0x242030,
    kCreateLink = 0x242034,
    kDeleteLink = 0x242038,
    kCountLinks = 0x24203C,
    kGetLink = 0x242040,
    kGetIndex = 0x242044,
    kGetBusGuid = 0x242048,
    kGetBusNumber = 0x24204C,
    kKeep = 0x242054,
    kGetFileNames = 0x242060,
    kGetMoreFileNames = 0x242068,
    kAddFileName = 0x24206C,
    kRemoveFileName = 0x242070,
    kGetAllFileNames = 0x242078,
    kGetVolumeName = 0x242088,
  };
};

// A link query: the logon session, the silo, and, for one link, its place.
struct LinkQuery {
  enum : uint32_t { kSession = 0, kSilo = 8, kIndex = 24, kCountSize = 24, kSize = 28 };
};

std::string FolderOfDrive(char letter) {
  const char16_t drive[] = {static_cast<char16_t>(letter), u':', 0};
  uint32_t index;
  std::u16string_view unused;
  const std::shared_ptr<Storage> storage = FindLink(drive, &index, &unused) ? FindStorage(index) : nullptr;
  return storage ? storage->OwnFolder() : std::string();
}

class StorageDevice : public DriverDevice {
 public:
  explicit StorageDevice(std::shared_ptr<Storage> storage) : storage_(std::move(storage)) {}

  int Control(ControlCall& call) override {
    if (storage_->HasVanished()) return SystemError::kNoSuchDevice;
    const StorageProperties& properties = storage_->properties();
    switch (call.code) {
      case Code::kGetEjectionEvent:
        return call.Answer(AddEventHandle(storage_->ejection()));
      case Code::kGetType:
        return call.Answer(static_cast<uint16_t>(properties.device_type));
      case Code::kGetCharacteristics:
        return call.Answer(uint32_t{properties.characteristics} | uint32_t{properties.more_characteristics}
                                                                      << 16);
      case Code::kGetSectorSize:
        return call.Answer(static_cast<uint16_t>(properties.sector_size));
      case Code::kGetGuid:
        return call.Answer(properties.guid);
      case Code::kGetIndex:
        return call.Answer(storage_->index());
      case Code::kGetBusGuid:
        return AnswerBusGuid(call);
      case Code::kGetBusNumber:
        return call.Answer(uint32_t{0});
      case Code::kKeep:
        return Keep(call);
      case Code::kGetVolumeName:
        return AnswerLink(call, {.name = storage_->VolumeName()});
      case Code::kAddFileName:
      case Code::kRemoveFileName:
        return ChangeFileNames(call);
      case Code::kGetFileNames:
      case Code::kGetMoreFileNames:
      case Code::kGetAllFileNames:
        return AnswerFileNames(call);
      case Code::kCreateMountingPoint:
      case Code::kCreateLink:
        return CreateLink(call);
      case Code::kDeleteLink:
        return DeleteLink(call);
      case Code::kCountLinks:
      case Code::kGetLink:
        return QueryLinks(call);
    }
    int error;
    if (ControlMedium(call, *storage_, &lock_, &error)) return error;
    return ControlVolume(call, storage_->volume().get(), storage_->settings, snapshot_);
  }

 private:
  static int AnswerBusGuid(ControlCall& call) {
    Guid guid = {};
    CLSIDFromString(BusGuidText(), &guid);
    return call.Answer(guid);
  }

  int Keep(ControlCall& call) {
    if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
    return call.Answer(call.Input<uint32_t>() ? AddDevice(storage_->Open()) : DeviceHandle{0});
  }

  int ChangeFileNames(const ControlCall& call) {
    std::u16string name(call.input.size() / sizeof(char16_t), u'\0');
    std::memcpy(name.data(), call.input.data(), name.size() * sizeof(char16_t));
    if (name.empty()) return SystemError::kInvalidParameter;
    return storage_->ChangeFileNames(name, call.code == Code::kAddFileName);
  }

  // The size of everything, then the names, each with its terminator.
  int AnswerFileNames(ControlCall& call) {
    std::u16string names = storage_->FileNames();
    auto size = static_cast<uint32_t>(sizeof(uint32_t) + names.size() * sizeof(char16_t));
    int error = call.Answer(size);
    return error ? error : call.Answer(names.data(), names.size() * sizeof(char16_t));
  }

  int CreateLink(const ControlCall& call) {
    Link link;
    if (int error = ReadLink(call, &link)) return error;
    if (call.code == Code::kCreateMountingPoint) link.flags = LinkFlag::kMountManager;
    if (int error = AddLink(storage_->index(), link)) return error;
    if (!DriveOfLink(link.name).empty()) Machine::SetVolumeFinder(&FolderOfDrive);
    std::shared_ptr<Volume> volume = storage_->volume();
    bool shows = volume != nullptr && volume->is_mounted && IsFolderLink(link.name);
    int error = shows ? storage_->ShowIn(link) : 0;
    uint32_t unused;
    if (error != 0) static_cast<void>(RemoveLink(storage_->index(), link, &unused));
    return error;
  }

  int DeleteLink(ControlCall& call) {
    Link link;
    if (int error = ReadLink(call, &link)) return error;
    uint32_t flags;
    if (int error = RemoveLink(storage_->index(), link, &flags)) return error;
    std::shared_ptr<Volume> volume = storage_->volume();
    if (std::shared_ptr<Mount> mount = volume ? volume->FindMount(link.name) : nullptr) mount->Detach();
    call.Answer(flags);  // the link is gone, whether or not the caller wants to know
    return 0;
  }

  int QueryLinks(ControlCall& call) {
    bool is_count = call.code == Code::kCountLinks;
    if (call.input.size() < (is_count ? LinkQuery::kCountSize : LinkQuery::kSize))
      return SystemError::kInvalidParameter;
    std::vector<Link> links = VisibleLinksOf(storage_->index(), call.Input<uint64_t>(LinkQuery::kSession),
                                             call.Input<Guid>(LinkQuery::kSilo));
    if (is_count) return call.Answer(static_cast<uint32_t>(links.size()));
    auto index = call.Input<uint32_t>(LinkQuery::kIndex);
    if (index >= links.size()) return SystemError::kPastTheLast;
    return AnswerLink(call, links[index]);
  }

  const std::shared_ptr<Storage> storage_;
  Snapshot snapshot_;
  MediumLock lock_;
};

}  // namespace

Storage::Storage(uint32_t index, StorageProperties properties)
    : index_(index),
      properties_(std::move(properties)),
      volume_guid_(properties_.guid == Guid{} ? CoCreateGuid() : properties_.guid) {}

std::u16string Storage::DeviceName() const {
  std::string digits = std::to_string(index_);
  return u"\\Device\\TarnVolume" + std::u16string(digits.begin(), digits.end());
}

std::shared_ptr<Device> Storage::Open() {
  return std::make_shared<StorageDevice>(shared_from_this());
}

void Storage::Vanish() {
  has_vanished_ = true;
  RemoveLinksOf(index_);
  static_cast<void>(RemoveMedium());  // there may be none
}

int Storage::ChangeFileNames(const std::u16string& name, bool add) {
  std::lock_guard lock(mutex_);
  if (add) file_names_.insert(name);
  return add || file_names_.erase(name) ? 0 : SystemError::kFileNotFound;
}

std::u16string Storage::FileNames() const {
  std::lock_guard lock(mutex_);
  std::u16string all;
  for (const std::u16string& name : file_names_) all.append(name).push_back(u'\0');
  return all;
}

std::shared_ptr<Volume> Storage::volume() const {
  std::lock_guard lock(mutex_);
  return volume_;
}

int Storage::CreateMedium(Media media) {
  std::lock_guard lock(mutex_);
  if (volume_ != nullptr) return SystemError::kBusy;
  auto volume = std::make_shared<Volume>(index_, properties_.sector_size, std::move(media));
  if (int error = volume->channel->Start()) return error;
  volume->cache_mode = settings.cache_mode();  // set for a medium before, it isn't sent again
  volume_ = std::move(volume);
  return 0;
}

int Storage::RemoveMedium() {
  std::shared_ptr<Volume> volume;
  {
    std::lock_guard lock(mutex_);
    volume = std::exchange(volume_, nullptr);
  }
  if (volume == nullptr) return SystemError::kBadCommand;
  volume->End();
  std::lock_guard lock(own_folder_mutex_);
  if (!own_folder_.empty()) rmdir(own_folder_.c_str());
  own_folder_.clear();
  return 0;
}

std::string Storage::OwnFolder() {
  std::lock_guard lock(own_folder_mutex_);
  const std::shared_ptr<Volume> volume = this->volume();
  if (!own_folder_.empty() || volume == nullptr || !volume->is_mounted) return own_folder_;
  std::error_code missing;
  std::filesystem::path temporary = std::filesystem::temp_directory_path(missing);
  std::u16string name;
  if (missing || WideFromHost(temporary, &name) != 0) temporary = "/tmp";
  std::string folder = temporary / "tarnconnect-XXXXXX";
  if (mkdtemp(folder.data()) == nullptr || WideFromHost(folder, &name) != 0) return {};
  if (ShowIn({.flags = LinkFlag::kSession, .name = name}) == 0)
    own_folder_ = folder;
  else
    rmdir(folder.c_str());
  return own_folder_;
}

int Storage::ShowIn(const Link& link) {
  constexpr uint16_t kRemovable = 1;
  std::shared_ptr<Volume> volume = this->volume();
  if (volume == nullptr) return SystemError::kBadCommand;
  Visitors visitors = link.flags & LinkFlag::kSession ? Visitors::kOwnUser : Visitors::kEverybody;
  return KernelMount::Create(volume, link.name, visitors, [weak = weak_from_this(), link] {
    std::shared_ptr<Storage> storage = weak.lock();
    if (storage == nullptr) return;
    uint32_t unused;
    static_cast<void>(RemoveLink(storage->index(), link, &unused));  // the folder can be added again
    if (storage->properties().characteristics & kRemovable) storage->Eject();
  });
}

}  // namespace tarn::platform::driver
