// One thread of the library that serves requests: the device behind its handle. It answers what the library asks about
// the program whose request is in hand.
#pragma once

#include "platform/driver/channel/request_channel.h"
#include "platform/driver/tasks/control_call.h"

namespace tarn::platform::driver {

class Worker : public DriverDevice {
 public:
  explicit Worker(std::shared_ptr<RequestChannel> channel);
  ~Worker() override;

  void OnClose() override { channel_->Leave(*this); }

 protected:
  int Control(ControlCall& call) override;

 private:
  friend class RequestChannel;

  int AnswerOriginator(ControlCall& call);
  int ResetTime(const ControlCall& call);
  bool FindOriginator(Originator* originator);

  const std::shared_ptr<RequestChannel> channel_;
  const int calls_;                 // an epoll set by which it hears of requests
  bool is_spare_ = false;           // listens only when nobody else does; set before its thread comes
  std::condition_variable called_;  // to listen; with the channel's lock
  std::atomic<uint32_t> thread_{0};

  std::mutex mutex_;            // guards both below; taken after the channel's
  Request* request_ = nullptr;  // the one in hand
  bool has_left_ = false;       // gets no more
};

}  // namespace tarn::platform::driver
