// Lets large files go to the remote by turns. Over a slow line all that are sent side by side arrive at the very end, or never if it
// breaks off before, and whoever works on the remote waits behind them. So two go at a time, and with each that arrives within
// seconds one more. What is much smaller than those on their way doesn't wait for them, and of those that wait the last goes
// first: what somebody saves meanwhile is there before a thousand photos.
//
//   Turns turns([&](const std::string& path) { return files.SendNow(path); });
//   if (!turns.Begin(path, position, size)) return EAGAIN;  // that is called when it is its turn
//   …
//   if (error != 0 || is_last) turns.End(path, error == 0);
//
// Any thread may call.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

class Turns {
 public:
  using Send = std::function<int(const std::string& path)>;  // 0 if it begins, or an errno
  explicit Turns(Send send)
      : send_(std::move(send)), sending_([this](const std::stop_token& end) { SendWaiting(end); }) {}

  bool Begin(const std::string& path, int64_t position, int64_t size);  // for each piece
  void End(const std::string& path, bool has_arrived);
  bool IsWaiting(const std::string& path);

 private:
  struct File {
    int64_t size;
    std::chrono::nanoseconds since;
  };
  static constexpr int kLeast = 2;
  bool MayGo(int64_t size);
  void SendWaiting(const std::stop_token& end);

  const Send send_;
  std::mutex mutex_;  // guards all below but the thread
  std::condition_variable_any changed_;
  std::map<std::string, File> on_their_way_;  // with their last piece
  std::map<std::string, File> waiting_;
  int at_once_ = kLeast;
  std::jthread sending_;
};
