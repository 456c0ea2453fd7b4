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

class Turn;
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

  [[nodiscard]] int
  Start();  // before all else; an error number when the machine has no thread or open file left

  // The device that the library's pool gets: workers register there. `closed` is told when the library closes it.
  std::shared_ptr<Device> OpenPoolDevice(std::function<void()> closed);
  [[nodiscard]] int Register(
      std::shared_ptr<Worker>* worker);  // kOperationAborted once the channel has ended

  // Nothing more is handed out. Programs that wait get kOperationAborted at once; requests in workers' hands live on
  // until those come back.
  void End();

  // Every worker then hears of the source's requests, too. An error number when the machine can't have them listen.
  [[nodiscard]] int AddSource(std::shared_ptr<RequestSource> source);
  void RemoveSource(const RequestSource& source);

  // Whether the calling thread is serving one of this channel's requests: waiting for another would be waiting for itself.
  bool IsServedByThisThread() const;

  // Whether the thread handles an event of somebody who has taken that turn, or one that such a handler has caused: whoever
  // waits for the turn on its behalf waits for himself.
  bool IsInTurn(uint32_t thread, const Turn& turn);

 private:
  friend class Worker;
  using TimePoint = std::chrono::steady_clock::time_point;

  bool Push(Request& request);  // false when it can't be served: the status says why
  int Fetch(Worker& worker, std::span<uint8_t> block);
  int AwaitRequest(Worker& worker, std::span<uint8_t> block);

  // Each worker waits for all sources and for the queue at once. A request wakes one who waits; when nobody does, all see it who
  // come next. So none is missed as long as nobody keeps to himself what he was woken for: he notes it all down as due, takes
  // one thing, and wakes another when more is due.
  struct Source {
    const std::shared_ptr<RequestSource> source;  // null: the queue
    int due = 0;                                  // requests in the queue, or looks at the source
  };
  using SourcePtr = std::shared_ptr<Source>;
  // Null when nothing is. They take turns. Who has just come looks at an only source in any case: while many programs ask,
  // their next request is there. And at any while the queue has more: nobody may find the time to wait for the others.
  SourcePtr TakeDue(bool has_just_come);

  // The pool grows whenever all are busy for a moment, and more workers than processors take quick requests from each other. So
  // the spare ones sleep while anybody listens, and who goes to work and leaves nobody there calls one. When more are at work
  // than there are processors, they wait for something: then all listen, as calling one for each request would take longer.
  bool CanSleep(const Worker& worker) const;
  void CallSpare();

  bool Listen(const Worker& worker,
              const TimePoint* deadline);  // notes what is due; false when the time is over
  void ReceiveFrom(const SourcePtr& source);
  int LetHear(const Worker& worker, const Source& source) const;  // an error number
  void CallBack(Worker& worker) const;                            // the one that waits
  void Leave(Worker& worker);
  Request* TakeQueue();
  static void Fail(Request* requests, int error);  // the first of a queue
  void WatchTime();

  const std::chrono::milliseconds time_limit_;
  int more_is_due_ = -1;  // an event that wakes one worker whenever it is written; always readable

  std::mutex mutex_;                 // guards all below
  std::condition_variable is_over_;  // for the thread that watches the time
  size_t listeners_ = 0;             // workers that wait, or are about to note what came
  std::vector<Worker*> sleepers_;    // spare workers that nobody has called yet
  Request* first_ = nullptr;
  Request** end_ = &first_;
  const SourcePtr queue_ = std::make_shared<Source>();
  std::vector<SourcePtr> sources_ = {queue_};  // who had his turn last is at the end
  std::vector<Worker*> workers_;
  bool has_ended_ = false;
  std::unique_ptr<Thread> clock_;
};

}  // namespace tarn::platform::driver
