#include "platform/driver/bus/medium_codes.h"

#include <thread>

#include "platform/driver/bus/links.h"
#include "platform/driver/kernel/mount.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kCreateMedium = 0x242004,
    kInsertMedium = 0x242008,
    kRemoveMedium = 0x24200C,
    kLock = 0x90018,
    kDismount = 0x90020,
    kPrepareRemoval = 0x93FFC,
  };
};

// The volume is there once the library has told its size and its label.
Task<int> AskFirstQuestions(VolumePtr volume) {
  Outcome<ByteCount> size = co_await GetVolumeSize(volume);
  if (size.error != 0) co_return size.error;
  Outcome<VolumeLabel> label = co_await GetVolumeLabel(volume);
  if (label.error == 0) volume->is_mounted = true;
  co_return label.error;
}

// The handle on which a medium is inserted.
class MediumDevice : public DriverDevice {
 public:
  MediumDevice(std::shared_ptr<Storage> storage, VolumePtr volume)
      : storage_(std::move(storage)), volume_(std::move(volume)) {}

 protected:
  int Control(ControlCall& call) override {
    constexpr std::chrono::milliseconds kLongest{60'000};
    if (call.code != Code::kInsertMedium) return SystemError::kInvalidFunction;
    auto answer = std::make_shared<BlockingCall<int>>();
    Start(AskFirstQuestions(volume_), answer);
    std::chrono::milliseconds limit = volume_->media.time_limit;
    int error = answer->WaitFor(limit.count() > 0 ? limit : kLongest, SystemError::kTimeout);
    if (error != 0) return error;
    for (const Link& link : LinksOf(storage_->index()))
      if (IsFolderLink(link.name) && error == 0) error = storage_->ShowIn(link);
    return error;
  }

 private:
  const std::shared_ptr<Storage> storage_;
  const VolumePtr volume_;
};

int CreateMedium(ControlCall& call, Storage& storage) {
  Media media;
  if (call.output.size() < 2 * sizeof(DeviceHandle)) return SystemError::kInvalidParameter;
  if (int error = ReadMedia(call, &media)) return error;
  if (int error = storage.CreateMedium(std::move(media))) return error;
  VolumePtr volume = storage.volume();
  volume->rules.SetEnabled(volume->media.Has(Feature::kProcessRestrictions));
  call.Answer(AddDevice(volume->channel->OpenPoolDevice([volume] { volume->End(); })));
  return call.Answer(AddDevice(std::make_shared<MediumDevice>(storage.shared_from_this(), volume)));
}

int Dismount(const VolumePtr& volume) {
  constexpr std::chrono::milliseconds kLongest{
      5'000};  // a library that doesn't answer loses its medium all the same
  const bool can_wait = !volume->channel->IsServedByThisThread();
  volume->EndListings();
  if (can_wait) volume->WriteBack();  // the lock may have failed before it did
  volume->is_dismounted = true;
  auto closed = std::make_shared<BlockingCall<int>>();
  Start(CloseDeleted(volume), closed);
  return can_wait ? closed->WaitFor(kLongest, SystemError::kTimeout) : 0;
}

}  // namespace

MediumLock::~MediumLock() {
  if (volume_ != nullptr) volume_->holds_opens = false;
}

// Closes may be on their way from the kernel, and programs write their files to the end. Those that open one after the other
// are held up in the second half of the time.
int MediumLock::Take(const std::shared_ptr<Volume>& volume) {
  constexpr int kAttempts = 100;
  const bool can_wait = !volume->channel->IsServedByThisThread();
  volume_ = volume;
  for (int i = 0; volume->HasListings() && can_wait; ++i) {
    volume->holds_opens = i == kAttempts;
    if (i == kAttempts) return SystemError::kAccessDenied;  // their end may never come
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  if (can_wait) volume->WriteBack();
  for (int i = 0;; ++i) {
    const bool is_free = volume->files.All().empty();
    volume->holds_opens = is_free || i >= kAttempts / 2;
    if (is_free && volume->opens_under_way == 0 && volume->files.All().empty()) return 0;
    if (i == kAttempts || (!is_free && !volume->had_mounts)) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  volume->holds_opens = true;
  if (can_wait) volume->WriteBack();
  return SystemError::kAccessDenied;
}

bool ControlMedium(ControlCall& call, Storage& storage, MediumLock* lock, int* error) {
  if (call.code == Code::kCreateMedium) {
    *error = CreateMedium(call, storage);
    return true;
  }
  if (call.code == Code::kRemoveMedium) {
    *error = storage.RemoveMedium();
    return true;
  }
  if (call.code != Code::kLock && call.code != Code::kDismount && call.code != Code::kPrepareRemoval)
    return false;
  VolumePtr volume = storage.volume();
  *error = volume == nullptr              ? int{SystemError::kBadCommand}
           : call.code == Code::kLock     ? lock->Take(volume)
           : call.code == Code::kDismount ? Dismount(volume)
                                          : 0;
  return true;
}

}  // namespace tarn::platform::driver
