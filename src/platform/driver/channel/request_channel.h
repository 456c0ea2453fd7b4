// The road between a volume and the library's workers. Tasks send requests; each worker hands back the one it served and
// takes the next, first in, first out. A task goes on on the worker that brings its answer, before that worker can free
// the results.
//
//   int status = co_await channel->Send(request);
//
// Any thread may call anything here.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <coroutine>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/driver/channel/request.h"
#include "platform/driver/channel/request_source.h"
#include "platform/driver/tasks/control_call.h"
#include "platform/threads/thread.h"

namespace tarn::platform::driver {

class Worker;

class RequestChannel : public std::enable_shared_from_this<RequestChannel> {
 public:
  // A program whose request takes longer than the limit gets kTimeout; 0 is no limit.
  explicit RequestChannel(std::chrono::milliseconds time_limit) : time_limit_(time_limit) {}
  ~RequestChannel();

  class Sending {
   public:
    Sending(RequestChannel& channel, Request& request) : channel_(channel), request_(request) {}
    bool await_ready() const noexcept { return false; }
    template <typename Promise>
    bool await_suspend(std::coroutine_handle<Promise> sender) {
      request_.call_ = sender.promise().call;
      request_.sender_ = sender;
      return channel_.Push(request_);
    }
    int await_resume() const noexcept { return request_.status_; }

   private:
    RequestChannel& channel_;
    Request& request_;
  };
  Sending Send(Request& request) { return Sending(*this, request); }

  [[nodiscard]] int Start();  // before all else; an error number when the machine has no thread left

  // The device that the library's pool gets: workers register there. `closed` is told when the library closes it.
  std::shared_ptr<Device> OpenPoolDevice(std::function<void()> closed);
  std::shared_ptr<Worker> Register();  // null once the channel has ended

  // Nothing more is handed out. Programs that wait get kOperationAborted at once; requests in workers' hands live on
  // until those come back.
  void End();

  // As many workers as were busy lately, and one more, then wait at the source itself; the others at the queue. Who is alone
  // waits at both, and is called back from a source for that.
  void AddSource(std::shared_ptr<RequestSource> source);
  void RemoveSource(const RequestSource& source);
  int ReadersOf(const RequestSource& source);  // workers that wait there

  // Whether the calling thread is serving one of this channel's requests: waiting for another would be waiting for itself.
  bool IsServedByThisThread() const;

 private:
  friend class Worker;
  using TimePoint = std::chrono::steady_clock::time_point;

  bool Push(Request& request);  // false when it can't be served: the status says why
  int Fetch(Worker& worker, std::span<uint8_t> block);
  int AwaitRequest(Worker& worker, std::span<uint8_t> block);
  bool WaitAtQueue(std::unique_lock<std::mutex>& lock,
                   const TimePoint* deadline);  // false when the time is over
  struct Source;
  using SourcePtr = std::shared_ptr<Source>;
  SourcePtr SourceInNeed();  // where the next idle worker should wait; null: at the queue
  void ServeSource(SourcePtr source, std::unique_lock<std::mutex>& lock);  // ends without the lock
  void CallToSources();  // one who waits at the queue looks again where it is needed
  void WakeOne();
  void WakeAll();
  void Leave(Worker& worker);
  Request* TakeQueue();
  static void Fail(Request* requests, int error);  // the first of a queue
  void WatchTime();

  const std::chrono::milliseconds time_limit_;

  struct Source {
    const std::shared_ptr<RequestSource> source;
    std::atomic<int> readers{0};  // that wait there; begun with the mutex
  };
  SourcePtr Find(const RequestSource& source) const;

  std::mutex mutex_;  // guards all below
  std::condition_variable has_work_;
  std::condition_variable is_over_;  // for the thread that watches the time
  Request* first_ = nullptr;
  Request** end_ = &first_;
  int idle_workers_ = 0;    // at the queue
  double busy_lately_ = 0;  // the most workers at once, less with each request since
  std::vector<SourcePtr> sources_;
  uint32_t source_changes_ = 0;
  int wake_up_ = -1;  // an event that wakes the worker which waits for the queue and for sources
  bool is_polling_ = false;
  std::vector<Worker*> workers_;
  bool has_ended_ = false;
  std::unique_ptr<Thread> clock_;
};

}  // namespace tarn::platform::driver
