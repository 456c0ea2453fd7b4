#include "platform/system/notices.h"

#include <algorithm>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

std::mutex recorder_mutex;  // guards recorder, and keeps it while a notice goes in
NoticeRecorder* recorder = nullptr;

std::mutex shares_mutex;  // guards Shares()
std::vector<Share>& Shares() {
  static auto& shares = *new std::vector<Share>;
  return shares;
}

}  // namespace

void Record(Notice notice) {
  std::lock_guard lock(recorder_mutex);
  if (recorder == nullptr) return;
  std::lock_guard notices_lock(recorder->mutex_);
  recorder->notices_.push_back(std::move(notice));
}

void BroadcastDeviceChange(uint32_t event, uint32_t unit_mask) {
  Record({NoticeKind::kDriveBroadcast, event, unit_mask, {}});
}

void SHChangeNotify(uint32_t event, std::u16string_view path) {
  Record({NoticeKind::kShell, event, 0, std::u16string(path)});
}

int NetShareAdd(const Share& share) {
  std::lock_guard lock(shares_mutex);
  if (std::ranges::any_of(Shares(), [&](const Share& other) { return other.name == share.name; }))
    return FailWith(kShareExists);
  Shares().push_back(share);
  Record({NoticeKind::kShareAdded, 0, 0, share.name});
  return 0;
}

int NetShareDel(std::u16string_view name) {
  std::lock_guard lock(shares_mutex);
  if (std::erase_if(Shares(), [&](const Share& share) { return share.name == name; }) == 0)
    return FailWith(kNoSuchShare);
  Record({NoticeKind::kShareDeleted, 0, 0, std::u16string(name)});
  return 0;
}

void InitiateSystemShutdown(const Shutdown& shutdown) {
  const uint32_t options = shutdown.restart + 2 * shutdown.force;
  Record({NoticeKind::kShutdown, options, 0, std::u16string(shutdown.message), shutdown.timeout});
}

NoticeRecorder::NoticeRecorder() {
  std::lock_guard lock(recorder_mutex);
  recorder = this;
}

NoticeRecorder::~NoticeRecorder() {
  std::lock_guard lock(recorder_mutex);
  recorder = nullptr;
}

std::vector<Notice> NoticeRecorder::Notices() const {
  std::lock_guard lock(mutex_);
  return notices_;
}

}  // namespace tarn::platform
