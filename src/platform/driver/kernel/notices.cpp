#include "platform/driver/kernel/notices.h"

#include "platform/driver/kernel/call.h"

namespace tarn::platform::driver {

KernelNotices::KernelNotices(fuse_session* session, KernelNodes& nodes)
    : session_(session), nodes_(nodes), thread_([this] { Run(); }) {}

void KernelNotices::Add(const Change& change) {
  std::lock_guard lock(mutex_);
  paths_.push_back(change.path);
  if (!change.new_path.empty()) paths_.push_back(change.new_path);
  changed_.notify_one();
}

void KernelNotices::Stop() {
  {
    std::lock_guard lock(mutex_);
    is_over_ = true;
    changed_.notify_one();
  }
  if (thread_.joinable()) thread_.join();
}

void KernelNotices::Run() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return is_over_ || !paths_.empty(); });
    if (is_over_) return;
    std::u16string path = std::move(paths_.front());
    paths_.pop_front();
    lock.unlock();
    Send(path);
    lock.lock();
  }
}

// What the kernel doesn't know needs no notice; but it may keep that a name is missing.
void KernelNotices::Send(const std::u16string& path) {
  uint64_t node = nodes_.FindNode(path);
  nodes_.SetOwner(node, {});
  if (node != 0) fuse_lowlevel_notify_inval_inode(session_, node, 0, 0);
  uint64_t folder = nodes_.FindNode(FolderOf(path));
  std::string name = HostName(NameOf(path));
  if (folder == 0 || name.empty()) return;
  fuse_lowlevel_notify_inval_inode(session_, folder, 0, 0);
  fuse_lowlevel_notify_inval_entry(session_, folder, name.c_str(), name.size());
}

}  // namespace tarn::platform::driver
