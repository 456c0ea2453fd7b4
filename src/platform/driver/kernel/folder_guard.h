// A program that waits beside this process, and frees the folder of its volume when that ends in whatever way.
//
// A process that dies while one of its threads waits for an answer of its own volume would stay for ever: the kernel ends no
// such wait as long as the volume's device is open, and that thread has it open. So the guard cuts the volume off then.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/threads/thread.h"

namespace tarn::platform {
class ChildProcess;
}

namespace tarn::platform::driver {

class FolderGuard {
 public:
  FolderGuard() = default;
  ~FolderGuard() { Dismiss(); }
  FolderGuard(const FolderGuard&) = delete;
  FolderGuard& operator=(const FolderGuard&) = delete;

  // Before the folder is mounted: a process that can't start it couldn't start fusermount3 at its end either.
  [[nodiscard]] int Start(const std::string& folder);
  void Watch(unsigned connection);  // the kernel's number for what is mounted there

  bool Unmount();       // by the guard, which needs no new process for it. False when it has gone
  void CutOff();        // what is connected answers nobody any more: the kernel ends all waits
  void ForgetFolder();  // leaves it as it is from now on
  void Dismiss();

 private:
  void Run(const std::string& folder);
  void Serve(ChildProcess& program, std::unique_lock<std::mutex>& lock);
  bool Order(std::string_view order);

  std::unique_ptr<Thread> thread_;
  int process_ = 0;  // that has the thread

  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  std::optional<int> start_error_;  // once it is known
  bool is_there_ = false;
  std::string order_;  // until it is carried out
  bool is_obeyed_ = false;
};

}  // namespace tarn::platform::driver
