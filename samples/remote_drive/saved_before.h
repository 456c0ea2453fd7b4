// What programs have saved last. Who deletes something may have put there what was in it, as "gzip" does, and the remote hears of that at
// once, but of what was saved some seconds later: if the drive ended in between, the others would have neither. Any thread may call.
//
//   saved.NoteWriter(path, program);                     // has opened it to write
//   for (const std::string& path : saved.Take(program, is_written)) …   // is to arrive before it deletes something
//
// Each file is waited for once, and only by its own session: the shell, too, writes by one program and deletes by the next.
#pragma once

#include <sys/types.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "../shared/now.h"

class SavedBefore {
 public:
  void NoteWriter(const std::string& path, pid_t program) {
    const std::lock_guard lock(mutex_);
    if (written_.size() >= kMost) written_.clear();
    written_[path] = {getsid(program), program};
  }
  void NoteRenamed(const std::string& from, const std::string& to) {  // with what is below
    const std::lock_guard lock(mutex_);
    const std::string below = from + "/";
    for (auto at = written_.lower_bound(from); at != written_.end() && at->first.starts_with(from);) {
      const auto next = std::next(at);
      if (at->first == from || at->first.starts_with(below)) {
        auto moved = written_.extract(at);
        written_.insert_or_assign(to + moved.key().substr(from.size()), moved.mapped());
      }
      at = next;
    }
  }
  // It makes anew what it has deleted, as "tar" and "git checkout" do with many files: none of these waits for the one before.
  void NoteRemaker(pid_t program) {
    const std::lock_guard lock(mutex_);
    if (remakers_.size() >= kMost) remakers_.clear();
    remakers_[program] = Now();
  }
  using IsWritten = std::function<bool(const std::string& path, pid_t writer)>;
  std::vector<std::string> Take(pid_t program, const IsWritten& is_written) {
    std::vector<std::string> taken;
    const std::lock_guard lock(mutex_);
    const auto remade = remakers_.find(program);
    if (remade != remakers_.end() && Now() < remade->second + kGoesOn) return taken;
    std::erase_if(written_, [&, session = getsid(program)](const auto& written) {
      const bool is_taken =
          written.second.session == session && is_written(written.first, written.second.program);
      if (is_taken) taken.push_back(written.first);
      return is_taken;
    });
    return taken;
  }

 private:
  static constexpr size_t kMost = 10'000;
  static constexpr std::chrono::seconds kGoesOn{5};

  std::mutex mutex_;
  struct Writer {
    pid_t session = 0, program = 0;
  };
  std::map<std::string, Writer> written_;
  std::map<pid_t, std::chrono::nanoseconds> remakers_;  // and when last
};
