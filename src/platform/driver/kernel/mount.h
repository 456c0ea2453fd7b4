// A folder in which the kernel shows a volume to every program. The kernel's requests become the file calls of
// file_calls.h, on the library's own workers: they read them themselves.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/driver/channel/request_source.h"
#include "platform/driver/kernel/folder_readers.h"
#include "platform/driver/kernel/listing.h"
#include "platform/driver/kernel/mounted_folder.h"
#include "platform/driver/kernel/nodes.h"
#include "platform/driver/kernel/page_order.h"
#include "platform/driver/kernel/told_times.h"
#include "platform/driver/volume/file_calls.h"
#include "platform/driver/volume/volume.h"

struct fuse_session;

namespace tarn::platform::driver {

// What the kernel reads of an open folder. A request may live on after the folder was closed.
struct FolderReading : std::enable_shared_from_this<FolderReading> {
  std::atomic<uint8_t> is_abandoned{0};  // the program has been killed
  std::atomic<uint32_t> steps{0};        // requests begun, and listings ended
  std::mutex mutex;                      // guards names
  std::shared_ptr<const KernelListing> names;
};

// What the kernel has open.
struct KernelFile {
  std::shared_ptr<OpenHandle> handle;
  std::shared_ptr<FolderReading> reading;  // of a folder
  std::list<KernelFile>::iterator place;
};

// Whether a mounting point is a folder, and not a drive's letter or a network name.
bool IsFolderLink(std::u16string_view link);

class KernelMount : public Mount, public RequestSource, public std::enable_shared_from_this<KernelMount> {
 public:
  // An error number as MountedFolder's. `unmounted` is called when somebody has unmounted it by hand.
  [[nodiscard]] static int Create(const std::shared_ptr<Volume>& volume, const std::u16string& link,
                                  Visitors visitors, std::function<void()> unmounted);

  KernelMount(const std::shared_ptr<Volume>& volume, std::u16string link, std::function<void()> unmounted);
  ~KernelMount() override;

  const std::u16string& link() const override { return link_; }
  void Detach() override;
  void WriteBack() override;
  bool IsInUse() const override { return !has_gone_ && !has_ended_; }
  void Follow(const Change& change) override;
  void ForgetAll() override;
  bool HasForgotten() override;
  void End() override;

  Came Receive() override;
  void Serve() override;
  int descriptor() const override;

  std::shared_ptr<Volume> volume() const { return volume_.lock(); }
  bool has_ended() const { return has_ended_; }
  uint32_t owner() const { return owner_; }
  uint32_t group() const { return group_; }

  KernelNodes nodes;
  FolderReaders readers;
  PageOrder page_order;
  ToldTimes told_times{nodes};

  // The kernel looks a name up just before it is made: that it was free need not be asked twice.
  void RememberFree(const std::u16string& path, uint32_t changes);
  std::optional<uint32_t> FindFree(const std::u16string& path);

  // The kernel is about to take a name for missing. False when it must not keep that.
  bool KeepMissing(uint64_t folder, std::u16string_view name);

  // A thread that can't have a file by what the kernel knows asks once more, by the name. It isn't sent back twice.
  void SendBack(uint32_t thread) { sent_back_[thread % sent_back_.size()] = thread; }
  bool WasSentBack(uint32_t thread) const { return sent_back_[thread % sent_back_.size()] == thread; }
  void EndSentBack(uint32_t thread) {
    sent_back_[thread % sent_back_.size()].compare_exchange_strong(thread, 0);
  }

  bool IsForgetting();                // what it has been told to, or some of it
  void ForgetStatus(uint64_t node);   // the kernel asks again for size and times
  void Forget(const Change& change);  // … and for everything that this may have touched, a little later
  // Of a file's data alone. Who waits for it does so only until the kernel holds it up.
  void ForgetData(uint64_t node, bool waits, uint64_t begin = 0, uint64_t size = 0);

  // Files that the kernel will release; or not, when the volume goes first.
  KernelFile* Keep(std::shared_ptr<OpenHandle> handle);
  std::shared_ptr<OpenHandle> TakeBack(KernelFile* file);

  // Lives while a write of the kernel's is served.
  class Writing {
   public:
    Writing(KernelMount& mount, const PageOrder::Range& range, bool is_page)
        : mount_(mount),
          call_(mount.page_order, PageOrder::Kind::kWrite, range),
          has_all_pages_(mount.told_times.NoteWrite(range.node, is_page)) {
      ++mount.writes_begun_;
      ++mount.writes_open_;
    }
    ~Writing() { --mount_.writes_open_; }
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;
    bool IsBehindAnother() { return call_.IsBehindWrite(); }
    // Nothing is where the kernel has forgotten nothing.
    bool IsOvertaken() { return call_.IsOvertaken() && !has_all_pages_; }
    void EndReads() { call_.EndReads(); }

   private:
    KernelMount& mount_;
    PageOrder::Call call_;
    const bool has_all_pages_;
  };

 private:
  int Attach(const std::string& folder, Visitors visitors);
  bool KeepsPages(uint64_t node);  // in the kernel, for programs that have it open
  // The application tells of a file by a name that nobody has looked at. It may be known by another one.
  void FollowByOtherName(const Change& change);
  void WriteBackUnseen();
  void AnswerTheRest();

  const std::weak_ptr<Volume> volume_;
  const std::u16string link_;
  const std::function<void()> unmounted_;
  const uint32_t owner_;
  const uint32_t group_;
  MountedFolder folder_;
  fuse_session* session_ = nullptr;
  std::atomic<bool> is_detached_{false};
  std::atomic<bool> has_ended_{false};
  std::atomic<bool> has_gone_{false};  // nobody can use it any more
  std::atomic<uint64_t> writes_begun_{0};
  std::atomic<int> writes_open_{0};

  std::shared_ptr<class KernelNotices> notices_;
  uint64_t watcher_ = 0;

  struct FreeName {
    std::u16string path;
    uint32_t changes = 0;
  };
  std::mutex names_mutex_;  // guards free_names_
  std::array<FreeName, 64> free_names_;

  std::array<std::atomic<uint32_t>, 1024> sent_back_{};

  std::mutex mutex_;  // guards files_
  std::list<KernelFile> files_;
};

using MountPtr = std::shared_ptr<KernelMount>;

}  // namespace tarn::platform::driver
