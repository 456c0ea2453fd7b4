// Tells the kernel to forget what it keeps about files that changed behind its back. It has threads of its own: the kernel
// may hold such a notice up until a request at the same folder is answered, as long as that takes. Then another thread goes on
// with the next ones: nobody who may no longer read a file elsewhere goes on doing so meanwhile.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/driver/kernel/nodes.h"
#include "platform/driver/volume/volume.h"
#include "platform/threads/thread.h"

struct fuse_session;

namespace tarn::platform::driver {

class KernelNotices {
 public:
  KernelNotices(fuse_session* session, KernelNodes& nodes, std::string folder, std::u16string_view separators)
      : session_(session), nodes_(nodes), folder_(std::move(folder)), separators_(separators) {}
  ~KernelNotices() { Stop(); }

  [[nodiscard]] int Start();       // an error number when the machine has no thread left
  void Add(const Change& change);  // for everything, when there is no memory for one more
  // … of a file, all of it if `size` is 0; the result is for AwaitData()
  uint64_t AddData(uint64_t node, uint64_t begin, uint64_t size);
  void AddMissing();                // names that the kernel takes for missing
  void AddAll();                    // … and status and data of all files that it knows
  bool IsSending();                 // or about to
  bool AwaitSent();                 // all until now; false when the kernel holds them up
  void AwaitData(uint64_t number);  // for who has still to answer a write to the file
  void Cancel();                    // all that aren't sent yet
  void Stop();                      // ends only once the kernel answers, or its device is closed
  bool HasStopped() const { return running_ == 0; }

 private:
  enum class Scope { kNone, kMissing, kAll };
  enum class Stale { kData, kFile, kName, kFolders };  // each with those before it
  struct Notice {
    std::u16string path;
    Stale stale = Stale::kName;
    uint64_t node = 0;             // in place of a path
    uint64_t begin = 0, size = 0;  // of its data
    bool operator==(const Notice&) const = default;
  };
  using Clock = std::chrono::steady_clock;
  struct OnItsWay {
    uint64_t number;  // by which it was added
    Clock::time_point begun;
  };

  uint64_t Push(std::u16string_view path, Stale stale, uint64_t node = 0, uint64_t begin = 0,
                uint64_t size = 0);
  void Widen(Scope scope);
  uint64_t SentCount() const;  // how many were sent, with all before them
  bool IsSent(uint64_t number) const;
  // A busy machine may take long to begin with it: that doesn't count.
  bool IsHeldUp(uint64_t number, Clock::duration longest) const;
  int StartThread();
  void Run();
  void SendNext(std::unique_lock<std::mutex>& lock);
  void Send(const Notice& notice);
  void SendName(uint64_t folder, std::u16string path);
  void Send(Scope scope);

  fuse_session* const session_;
  KernelNodes& nodes_;
  const std::string folder_;
  const std::u16string_view separators_;  // see HostName()
  std::mutex mutex_;                      // guards all below up to sending_
  std::condition_variable changed_, sent_;
  std::deque<Notice> notices_;
  uint64_t added_count_ = 0;
  std::vector<OnItsWay> on_their_way_;
  uint64_t begun_count_ = 0, turn_ = 0;  // `turn_` is of who sends now, and 0 when he's held up
  uint64_t held_up_ = 0;                 // for which somebody last waited in vain
  Clock::time_point paid_at_;            // for waits in vain: see AwaitSent()
  Scope scope_ = Scope::kNone;           // of what is to be forgotten without being named here
  bool is_over_ = false;
  std::vector<std::unique_ptr<Thread>> threads_;
  size_t sending_ = 0;  // threads that do, or are held up

  std::once_flag is_folder_known_;
  std::atomic<int> running_{0};
};

}  // namespace tarn::platform::driver
