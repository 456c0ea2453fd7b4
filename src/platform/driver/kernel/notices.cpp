#include "platform/driver/kernel/notices.h"

#include "platform/driver/kernel/call.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

int KernelNotices::Start() {
  thread_ = Thread::Start(0, [this] { Run(); });
  return thread_ ? 0 : GetLastError();
}

void KernelNotices::Add(const Change& change) {
  Push({change.path, (change.action & ChangeAction::kMask) != ChangeAction::kDataChanged});
  if (!change.new_path.empty()) Push({change.new_path});
}

void KernelNotices::AddAll() {
  Push({});
}

void KernelNotices::Push(Notice notice) {
  std::lock_guard lock(mutex_);
  if (!notices_.empty() && notices_.back() == notice) return;
  notices_.push_back(std::move(notice));
  changed_.notify_one();
}

void KernelNotices::Cancel() {
  std::lock_guard lock(mutex_);
  is_over_ = true;
  changed_.notify_one();
}

void KernelNotices::Stop() {
  Cancel();
  thread_.reset();
}

void KernelNotices::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return is_over_ || !notices_.empty(); });
    if (is_over_) return;
    const Notice notice = std::move(notices_.front());
    notices_.pop_front();
    lock.unlock();
    Send(notice);
    lock.lock();
  }
}

// What the kernel doesn't know needs no notice; but it may keep that a name is missing.
void KernelNotices::Send(const Notice& notice) {
  const std::u16string& path = notice.path;
  if (path.empty())
    for (uint64_t node : nodes_.All()) fuse_lowlevel_notify_inval_inode(session_, node, 0, 0);
  const uint64_t node = path.empty() ? 0 : nodes_.FindNode(path);
  nodes_.SetOwner(node, {});
  if (node != 0) fuse_lowlevel_notify_inval_inode(session_, node, 0, 0);
  if (!notice.is_name || path.empty()) return;
  uint64_t folder = nodes_.FindNode(FolderOf(path));
  std::string name = HostName(NameOf(path));
  if (folder == 0 || name.empty()) return;
  fuse_lowlevel_notify_inval_inode(session_, folder, 0, 0);
  fuse_lowlevel_notify_inval_entry(session_, folder, name.c_str(), name.size());
}

}  // namespace tarn::platform::driver
