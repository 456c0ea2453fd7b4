// A folder as the slow and unreliable place that a cache stands before: it answers as it is told to. Names are paths below
// it, and none leads out of it. Results are 0 or an errno. Any thread may call anything.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "../shared/beneath.h"

enum class Answers { kWell, kWithErrors, kInPart, kNever };

// What the folder has of a file. It differs when somebody else has changed it.
struct Version {
  int64_t size = -1;  // -1: there is none
  int64_t time = 0;   // nanoseconds since 1970
  bool operator==(const Version&) const = default;
};

class Backend {
 public:
  explicit Backend(const char* folder) : folder_(folder) {}
  bool IsThere() const { return folder_.IsOpen(); }

  void Behave(Answers answers, int delay);  // milliseconds for each call

  int Look(const std::string& name, Version* version);
  // Fewer bytes at the file's end.
  int Read(const std::string& name, int64_t position, char* buffer, int64_t count, int64_t* read);
  // The file has this size afterwards, and is on the disk.
  int Write(const std::string& name, int64_t file_size, int64_t position, const char* bytes, int64_t count,
            int64_t* written, Version* version);
  int Remove(const std::string& name);

 private:
  int Begin() const;  // waits, or fails, as it was told
  int64_t Cut(int64_t count) const { return answers_ == Answers::kInPart ? count / 2 : count; }

  const Beneath folder_;
  std::atomic<Answers> answers_{Answers::kWell};
  std::atomic<int> delay_{0};
};
