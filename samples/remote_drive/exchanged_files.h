// What programs go on with although others have put another file in its place: who reads or runs it would else end in the middle of the
// new one. The cache has such a file by an id of its own until it is closed, and nothing can be written to it. Any thread may call.
//
//   int error = exchanged.Exchange(path, there, tell);         // while a program has it open
//
//   const std::string id = exchanged.IdOf(path, descriptor);   // for the cache's methods
//   if (!exchanged.Close(descriptor)) files.Close(path);
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "local_files.h"

class ExchangedFiles {
 public:
  explicit ExchangedFiles(LocalFiles& files) : files_(files) {}

  // As LocalFiles::Follow. The next ones to open the file have the remote's.
  int Exchange(const std::string& path, const struct stat& there, const std::function<void()>& tell);
  // Of what was opened by that path, with its descriptor here, also one with O_PATH: the path itself unless it was exchanged.
  std::string IdOf(const std::string& path, int descriptor);
  // In place of LocalFiles::Close, before the descriptor is closed; false for a file that wasn't exchanged.
  bool Close(int descriptor);

 private:
  void DeleteClosed();

  struct Exchanged {
    std::string id;
    Descriptor file;  // as long as it is open, no other gets its number
  };

  LocalFiles& files_;
  std::atomic<bool> has_any_ = false;     // usually nobody needs the lock
  std::mutex mutex_;                      // guards the next one; held while the cache changes an id
  std::map<ino_t, Exchanged> exchanged_;  // by the numbers here
};
