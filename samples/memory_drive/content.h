// A file's bytes, in pieces: a file that is far longer than what was written of it takes little memory. All of them
// together take half of the machine's at most, or of what the process may have.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

class Content {
 public:
  Content() = default;
  ~Content() { Resize(0); }
  Content(const Content&) = delete;
  Content& operator=(const Content&) = delete;

  uint64_t size() const { return size_; }
  void Resize(uint64_t size);  // what is new is zeros
  void Read(uint64_t position, char* bytes, size_t count) const;
  bool Write(uint64_t position, const char* bytes, size_t count);  // false when there is no room

  static int64_t Room();  // for all files
  static int64_t Used() { return used_; }

 private:
  uint64_t size_ = 0;
  std::map<uint64_t, std::vector<char>> pieces_;  // zeros behind the end of each, and where there is none
  static inline std::atomic<int64_t> used_{0};
};
