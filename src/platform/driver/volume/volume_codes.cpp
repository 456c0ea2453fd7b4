#include "platform/driver/volume/volume_codes.h"

#include <algorithm>

#include "platform/driver/volume/file_calls.h"
#include "platform/errors.h"
#include "platform/system/volume_signature.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kSignal = 0x920D0,
    kNotifyPath = 0x920E4,
    kRestrictions = 0x920F8,
    kNamesOff = 0x92148,
    kNamesLifetime = 0x92150,
    kMissingNamesOff = 0x92164,
    kTakeSnapshot = 0x92170,
    kCountSnapshot = 0x92304,
    kNextInSnapshot = 0x92308,
    kGetSignature = 0x92314,
    kGetCacheMode = 0x9232C,
    kCacheOff = 0x92334,
    kCacheInLibrary = 0x92338,
    kCacheMode2 = 0x9233C,
    kCacheMode1 = 0x92340,
    kReadBlockSize = 0x92384,
    kWriteBlockSize = 0x92388,
    kPassFile = 0x92394,
    kSwitch = 0x92398,
    kLockRetry = 0x923D4,
    kNotifyRange = 0x923D8,
  };
};

// Kept. What isn't about the kernel's caches has no effect here: this driver has none of its own.
constexpr uint32_t kStored[] = {0x92148, 0x9214C, 0x92150, 0x92164, 0x92168, 0x92320,
                                0x92324, 0x92378, 0x923A0, 0x923C8, 0x923CC, 0x923D0};

int AnswerSignature(ControlCall& call, const Volume* volume) {
  if (volume == nullptr || !volume->is_mounted) return SystemError::kInvalidFunction;
  return call.Answer(kVolumeSignature, sizeof kVolumeSignature - 1);
}

// A worker that waited for the library would wait for itself.
int SetBlockSize(const ControlCall& call, Volume& volume) {
  Query query{RequestType::kFsControl, call.code, Buffer(call.input), 0};
  auto answer = std::make_shared<BlockingCall<Outcome<Answer>>>();
  Start(AskVolume(volume.shared_from_this(), std::move(query), {}), answer);
  return volume.channel->IsServedByThisThread() ? 0 : answer->Wait().error;
}

// Several paths are joined by line ends; for a renamed file they are its old and its new one.
std::vector<Change> ReadChanges(uint32_t action, std::u16string_view paths) {
  constexpr std::u16string_view kBetween = u"\r\n";
  std::vector<std::u16string> all;
  for (size_t end; !paths.empty(); paths.remove_prefix(std::min(paths.size(), end + kBetween.size()))) {
    end = std::min(paths.find(kBetween), paths.size());
    all.emplace_back(paths.substr(0, end));
  }
  if ((action & ChangeAction::kMask) == ChangeAction::kRenamed && all.size() == 2)
    return {{action, all[0], all[1]}};
  std::vector<Change> changes;
  for (std::u16string& path : all) changes.push_back({action, std::move(path), {}});
  return changes;
}

// Who wants an answer hears whether the kernel has forgotten all that by now, and waits a little for it.
int Notify(ControlCall& call, Volume& volume) {
  struct PathRecord {
    enum : uint32_t { kAction = 0, kBytes = 4, kPath = 8 };
  };
  struct RangeRecord {
    enum : uint32_t { kBytes = 16, kPath = 20 };
  };
  bool is_range = call.code == Code::kNotifyRange;
  uint32_t length_at = is_range ? uint32_t{RangeRecord::kBytes} : uint32_t{PathRecord::kBytes};
  uint32_t path_at = is_range ? uint32_t{RangeRecord::kPath} : uint32_t{PathRecord::kPath};
  if (call.input.size() < path_at) return SystemError::kInvalidParameter;
  auto bytes = call.Input<uint32_t>(length_at);
  if (bytes == 0 || bytes % 2 != 0 || bytes > call.input.size() - path_at)
    return SystemError::kInvalidParameter;
  std::u16string paths(bytes / 2, u'\0');
  std::memcpy(paths.data(), call.input.data() + path_at, bytes);
  uint32_t action =
      is_range ? uint32_t{ChangeAction::kDataChanged} : call.Input<uint32_t>(PathRecord::kAction);
  const std::vector<Change> changes = ReadChanges(action, paths);
  if (volume.channel->IsServedByThisThread()) {
    volume.Doubt(changes);
    return SystemError::kAccessDenied;  // the library sends it again later
  }
  volume.Notify(changes);
  return call.output.empty() ? 0 : call.Answer(uint32_t{volume.HasForgotten()});
}

int SetCacheMode(const ControlCall& call, StorageSettings& settings) {
  if (call.code == Code::kCacheInLibrary) {
    if (call.input.size() < sizeof(uint64_t)) return SystemError::kInvalidParameter;
    if (int error = settings.cache_memory.Connect(call.Input<uint64_t>())) return error;
  }
  settings.set_cache_mode(call.code == Code::kCacheOff         ? 0
                          : call.code == Code::kCacheMode1     ? 1
                          : call.code == Code::kCacheInLibrary ? 3
                                                               : 2);
  return 0;
}

// The handle is the caller's and closed soon, so the file behind it is kept.
int PassFile(const ControlCall& call, StorageSettings& settings) {
  constexpr uint32_t kSize = 16;
  if (call.input.size() < kSize) return SystemError::kInvalidParameter;
  std::shared_ptr<File> file = FileOfHandle(call.Input<uint64_t>());
  if (file == nullptr) return SystemError::kInvalidHandle;
  settings.passed_file = std::move(file);
  return 0;
}

// How long the kernel may keep names and attributes. What it has been told before it would keep for as long as it was told. An
// application that changes files behind the volume, and can't tell which, makes that shorter.
void SetKeeping(const ControlCall& call, Volume& volume) {
  const auto value = call.Input<uint32_t>();
  bool keeps_less = false;
  if (call.code == Code::kNamesOff) keeps_less = volume.keeps_names.exchange(value == 0) && value != 0;
  if (call.code == Code::kNamesLifetime) keeps_less = volume.names_lifetime.exchange(value) > value;
  if (call.code == Code::kMissingNamesOff)
    keeps_less = volume.keeps_missing_names.exchange(value == 0) && value != 0;
  if (!keeps_less) return;
  volume.has_told_changes = true;
  for (const std::shared_ptr<OpenFile>& file : volume.files.AllBelow(u"\\")) file->is_stale = true;
  volume.ForgetAll();
}

int ControlMounted(ControlCall& call, Volume& volume, StorageSettings& settings, Snapshot& snapshot) {
  int error;
  if (volume.rules.Control(call, &error)) return error;
  if (std::ranges::find(kStored, call.code) != std::end(kStored)) {
    settings.Store(call.code, call.input);
    if (call.input.size() >= sizeof(uint32_t)) SetKeeping(call, volume);
    return 0;
  }
  switch (call.code) {
    case Code::kSignal:
      return volume.channel->IsServedByThisThread() ? SystemError::kAccessDenied : 0;
    case Code::kNotifyPath:
    case Code::kNotifyRange:
      return Notify(call, volume);
    case Code::kTakeSnapshot:
      return snapshot.Take(volume);
    case Code::kCountSnapshot:
      return snapshot.AnswerCount(call);
    case Code::kNextInSnapshot:
      return snapshot.AnswerNext(call);
    case Code::kGetCacheMode:
      return call.Answer(settings.cache_mode());
    case Code::kCacheOff:
    case Code::kCacheInLibrary:
    case Code::kCacheMode1:
    case Code::kCacheMode2:
      if (int failure = SetCacheMode(call, settings)) return failure;
      if (volume.cache_mode.exchange(settings.cache_mode()) != 0 && volume.cache_mode == 0)
        volume.ForgetAll();
      return 0;
  }
  if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidFunction;
  switch (call.code) {
    case Code::kRestrictions:
      settings.Store(call.code, call.input);
      volume.rules.SetEnabled(call.Input<uint32_t>() != 0);
      return 0;
    case Code::kLockRetry:
      settings.Store(call.code, call.input);
      volume.lock_retry_milliseconds = call.Input<uint32_t>();
      return 0;
    case Code::kReadBlockSize:
    case Code::kWriteBlockSize:
      return SetBlockSize(call, volume);
  }
  return SystemError::kInvalidFunction;
}

}  // namespace

void StorageSettings::Store(uint32_t code, std::span<const uint8_t> value) {
  std::lock_guard lock(mutex_);
  values_[code].assign(value.begin(), value.end());
}

std::vector<uint8_t> StorageSettings::Find(uint32_t code) const {
  std::lock_guard lock(mutex_);
  auto found = values_.find(code);
  return found == values_.end() ? std::vector<uint8_t>() : found->second;
}

int ControlVolume(ControlCall& call, Volume* volume, StorageSettings& settings, Snapshot& snapshot) {
  if (call.code == Code::kGetSignature) return AnswerSignature(call, volume);
  if (call.code == Code::kSwitch || call.code == Code::kPassFile) {
    int error = call.code == Code::kPassFile ? PassFile(call, settings) : 0;
    if (error == 0) settings.Store(call.code, call.input);
    return error;
  }
  return volume ? ControlMounted(call, *volume, settings, snapshot) : SystemError::kNotReady;
}

}  // namespace tarn::platform::driver
