// Who has read or saved which file, for the drive's next start: the programs go on meanwhile, and may still save what they have made of it.
//
//   readers.Add(path, program);
//   readers.AddMove(folder, new_folder);
//   …
//   for (const NotedReaders::Note& note : readers.List()) …
//   readers.Forget();                                         // once the machine has been started: none of them still runs
//
// Called by one thread at a time.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "../shared/beneath.h"

class NotedReaders {
 public:
  static constexpr pid_t kOthers = 0;  // as the program: what somebody else has saved has come

  // `place` is the folder for all that is kept.
  explicit NotedReaders(const std::string& place) : file_(place + "/readers") {}

  void Add(const std::string& path, pid_t program);
  void AddMove(const std::string& from, const std::string& to);  // with all that is in it
  void Forget() const;                                           // before the first one is added

  struct Note {
    pid_t program = kOthers;
    std::chrono::nanoseconds since_start{};  // Now()
    std::chrono::nanoseconds time{};         // since 1970
    std::string path;
  };
  std::vector<Note> List() const;  // of programs that still run, the oldest first

 private:
  static constexpr pid_t kMoves = -1;  // as the program: the path is the older one and the newer one

  std::string Earlier() const { return file_ + ".old"; }

  const std::string file_;
  Descriptor opened_;
  int64_t size_ = 0;
};
