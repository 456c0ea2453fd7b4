#include "platform/driver/kernel/conversions.h"

#include <algorithm>
#include <cerrno>

#include "platform/clock/times.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/text/text.h"

namespace tarn::platform::driver {

int ErrnoOf(int error) {
  constexpr int kNoRoomOnDisk = 39;  // applications know it beside kDiskFull
  constexpr struct {
    int error;
    int number;
  } kErrors[] = {
      {SystemError::kFileNotFound, ENOENT},
      {SystemError::kPathNotFound, ENOENT},
      {OpenError::kDeletePending, ENOENT},
      {SystemError::kAccessDenied, EACCES},
      {kNotPermitted, EPERM},
      {SystemError::kWriteProtected, EROFS},
      {SystemError::kSharingViolation, EBUSY},
      {SystemError::kBusy, EBUSY},
      {SystemError::kLockViolation, EAGAIN},
      {kNoRoomOnDisk, ENOSPC},
      {SystemError::kDiskFull, ENOSPC},
      {SystemError::kFileExists, EEXIST},
      {SystemError::kAlreadyExists, EEXIST},
      {SystemError::kInvalidParameter, EINVAL},
      {SystemError::kInvalidName, EINVAL},
      {SystemError::kDirectoryNotEmpty, ENOTEMPTY},
      {SystemError::kInvalidFunction, EOPNOTSUPP},
      {SystemError::kNotSupported, EOPNOTSUPP},
      {SystemError::kNameTooLong, ENAMETOOLONG},
      {SystemError::kOutOfMemory, ENOMEM},
      {SystemError::kNotEnoughMemory, ENOMEM},
      {OpenError::kDismounted, ENODEV},
      {SystemError::kNotReady, ENODEV},
      {SystemError::kTimeout, ETIMEDOUT},
      {SystemError::kDirectoryNameInvalid, ENOTDIR},
  };
  if (error == 0) return 0;
  if (error == kNeverOffered) return ENOSYS;
  // Of an application it means this one call. The kernel would take all later ones for done, fsync among them, and use
  // files that nobody has opened.
  if (error == -ENOSYS) return EOPNOTSUPP;
  constexpr int kMostErrno = 4095;
  if (error < 0 && error >= -kMostErrno) return -error;  // an application's own, unmapped
  auto found = std::ranges::find(kErrors, error, [](const auto& row) { return row.error; });
  return found == std::end(kErrors) ? EIO : found->number;
}

timespec ToTimespec(uint64_t time) {
  constexpr uint64_t kLatest = INT64_MAX;  // what applications count with
  auto ticks = static_cast<int64_t>(std::min(time, kLatest)) - static_cast<int64_t>(kUnixEpoch);
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond);
  if (time == 0) return {};
  int64_t seconds = ticks / kPerSecond - (ticks % kPerSecond < 0);
  return {seconds, (ticks - seconds * kPerSecond) * 100};
}

uint64_t FromTimespec(const timespec& time) {
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond),
                 kEpoch = static_cast<int64_t>(kUnixEpoch);
  constexpr int64_t kFirst = -kEpoch / kPerSecond, kLast = (INT64_MAX - kEpoch) / kPerSecond - 1;
  const int64_t ticks =
      kEpoch + std::clamp<int64_t>(time.tv_sec, kFirst, kLast) * kPerSecond + time.tv_nsec / 100;
  return static_cast<uint64_t>(std::max<int64_t>(ticks, 1));  // 0 would leave a file's time as it is
}

std::u16string_view SeparatorsOf(const Media& media) {
  return media.Has(Feature::kNamedStreams) ? u"\\:" : u"\\";
}

std::string HostName(std::u16string_view name, std::u16string_view separators) {
  std::u16string own(name);
  ShowSeparators(&own, separators);
  return HostText(own);
}

std::string HostText(std::u16string_view name) {
  std::string text(name.size() * 3, '\0');
  int length = WideCharToMultiByte(CodePage::kUtf8, name.data(), static_cast<int>(name.size()), text.data(),
                                   static_cast<int>(text.size()), ConvertOption::kReplaceInvalid);
  text.resize(static_cast<size_t>(std::max(length, 0)));
  return text;
}

}  // namespace tarn::platform::driver
