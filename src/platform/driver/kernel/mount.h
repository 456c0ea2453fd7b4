// A folder in which the kernel shows a volume to every program. The kernel's requests become the file calls of
// file_calls.h, on the library's own workers: they read them themselves.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "platform/driver/channel/request_source.h"
#include "platform/driver/kernel/nodes.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/driver/volume/volume.h"

struct fuse_session;

namespace tarn::platform::driver {

// What the kernel has open.
struct KernelFile {
  std::shared_ptr<OpenHandle> handle;
  DirectoryEntries entries;  // of a folder, as they were when its listing began
};

// Whether a mounting point is a folder, and not a drive's letter or a network name.
bool IsFolderLink(std::u16string_view link);

class KernelMount : public Mount, public RequestSource, public std::enable_shared_from_this<KernelMount> {
 public:
  // An error number when the folder isn't there or empty, or the user may not mount. `unmounted` is called when somebody
  // has unmounted it by hand.
  [[nodiscard]] static int Create(const std::shared_ptr<Volume>& volume, const std::u16string& link,
                                  std::function<void()> unmounted);

  KernelMount(const std::shared_ptr<Volume>& volume, std::u16string link, std::function<void()> unmounted);
  ~KernelMount() override;

  const std::u16string& link() const override { return link_; }
  void Detach() override;
  void End() override;

  bool Receive() override;
  void Serve() override;
  int descriptor() const override;

  std::shared_ptr<Volume> volume() const { return volume_.lock(); }
  bool has_ended() const { return has_ended_; }
  uint32_t owner() const { return owner_; }
  uint32_t group() const { return group_; }

  KernelNodes nodes;

  // Files that the kernel will release; or not, when the volume goes first.
  void Keep(KernelFile* file);
  std::unique_ptr<KernelFile> TakeBack(KernelFile* file);

 private:
  int Attach(const std::string& folder);

  const std::weak_ptr<Volume> volume_;
  const std::u16string link_;
  const std::function<void()> unmounted_;
  const uint32_t owner_;
  const uint32_t group_;
  std::string folder_;
  fuse_session* session_ = nullptr;
  int root_ =
      -1;  // reaches the mount when it is out of sight, to wake workers that wait for its next request
  std::atomic<bool> is_detached_{false};
  std::atomic<bool> has_ended_{false};

  std::shared_ptr<class KernelNotices> notices_;
  uint64_t watcher_ = 0;

  std::mutex mutex_;  // guards files_
  std::unordered_set<KernelFile*> files_;
};

}  // namespace tarn::platform::driver
